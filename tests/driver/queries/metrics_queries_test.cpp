// What performance tools get of the GPU, through the metrics library.
#include "companions/performance_tool.h"
#include "host/companions/metrics/results.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/device_test.h"
#include "tests/drawing.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class ToolQueries : public testing::TestWithParam<Family> {
protected:
    ToolQueries() {
        drawing.SetShaders(kPassPosition, kWhitePixels);
        drawing.SetVertices({{-1, 1}, {1, 1}, {-1, -1}});
    }

    D3D10DDI_HQUERY Create(ToolCounter counter) {
        return device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY{static_cast<uint32_t>(counter)}});
    }

    // Null while there is none.
    template <class Data>
    Data* DataOf(D3D10DDI_HQUERY query) {
        uint64_t address = 0;
        device.QueryGetData(query, &address, sizeof address, 0);
        return reinterpret_cast<Data*>(address);
    }

    uint32_t LiveQueries(ToolCounter counter) {
        UINT active = 99;
        device.CheckCounter(D3D10DDI_QUERY{static_cast<uint32_t>(counter)}, nullptr, &active, nullptr, nullptr, nullptr,
                            nullptr, nullptr, nullptr);
        return active;
    }

    // What the GPU saw last of markers and overrides.
    host::CounterResults Look() {
        device.QueryBegin(looker);
        device.QueryEnd(looker);
        return *DataOf<host::CounterResults>(looker);
    }

    host::Adapter adapter{InfoWith(GetParam(), {adapter_info::kMetricsLayer})};
    host::Device device{adapter};
    Drawing drawing{device, 16, 16};
    D3D10DDI_HQUERY looker = Create(ToolCounter::Counters2);
};
ON_BOTH_FAMILIES(ToolQueries);

TEST_P(ToolQueries, MeasureWhatIsDrawnBetweenBeginAndEnd) {
    const auto counters = Create(ToolCounter::Counters1), times = Create(ToolCounter::Timestamps);
    const auto samples = device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSION});
    for (const uint64_t draws : {3, 1}) {
        device.Draw(3, 0);
        for (const auto query : {times, counters, samples}) device.QueryBegin(query);
        for (uint64_t i = 0; i < draws; ++i) {
            device.Draw(3, 0);
            device.Flush(0, 0);
        }
        for (const auto query : {counters, times, samples}) device.QueryEnd(query);
        device.Draw(3, 0);

        const auto* const results = DataOf<host::CounterResults>(counters);
        ASSERT_TRUE(results);
        EXPECT_EQ(results->vertices, 3 * draws);
        EXPECT_EQ(results->vertexShaders, 3 * draws);
        EXPECT_GT(results->ticks, 0u);
        const auto* const interval = DataOf<host::TimestampResults>(times);
        ASSERT_TRUE(interval);
        EXPECT_GT(interval->end, interval->begin);
        EXPECT_GT(interval->end - interval->begin, results->ticks) << "which were measured inside";

        uint64_t count = 0;
        device.QueryGetData(samples, &count, sizeof count, 0);
        EXPECT_EQ(count, 120 * draws) << "other queries are as always";
    }
}

TEST_P(ToolQueries, WaitForTheGpuButNotForWhatIsLost) {
    const auto counters = Create(ToolCounter::CountersDynamic);
    device.QueryBegin(counters);
    device.Draw(3, 0);
    device.QueryEnd(counters);
    uint64_t address = 0;
    device.QueryGetData(counters, &address, sizeof address, D3D10_DDI_GET_DATA_DO_NOT_FLUSH);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(DXGI_DDI_ERR_WASSTILLDRAWING));
    EXPECT_EQ(address, 0u);

    adapter.kernel.FailAnyCall(1, E_FAIL);
    const auto* const results = DataOf<host::CounterResults>(counters);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_FAIL));
    ASSERT_TRUE(results);
    EXPECT_EQ(results->vertices, 0u);
}

TEST_P(ToolQueries, WriteTheMarkersOfTheTool) {
    device.bearsAllErrors = true;
    const auto stream = Create(ToolCounter::Markers);
    for (const uint32_t value : {0x00, 0x80, 0x100}) {
        device.QueryEnd(stream);
        EXPECT_EQ(Look().marker, value);
    }

    auto& markers = *DataOf<ToolMarkers>(stream);
    markers.count = 2;
    markers.markers[1].kind = ToolMarker::Kind::Extended;
    markers.markers[1].extended = {.fields = {1, 2, 3, 4, 5}, .value = 77, .advances = false};
    for (int times = 0; times < 2; ++times) {
        device.QueryEnd(stream);
        EXPECT_EQ(Look().marker, 77u);
        EXPECT_EQ(Look().markerFields, 15u);
    }
    EXPECT_EQ(markers.markers[0].plain.value, 0x280u);

    markers.count = 65;
    device.QueryEnd(stream);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument));
}

TEST_P(ToolQueries, OverrideWhileTheyAreBegun) {
    const auto override = Create(ToolCounter::Overrides);
    const uint32_t bytes = GetParam() == Family::Kin9 ? 264 : 520;
    EXPECT_EQ(*DataOf<uint32_t>(override), bytes);
    EXPECT_FALSE(Look().isOverridden);
    device.QueryBegin(override);
    EXPECT_TRUE(Look().isOverridden);
    device.QueryEnd(override);
    EXPECT_FALSE(Look().isOverridden);
}

TEST_P(ToolQueries, AreCountedWhileTheyLive) {
    D3D10DDI_COUNTER_INFO info{};
    device.CheckCounterInfo(&info);
    EXPECT_EQ(info.LastDeviceDependentCounter, static_cast<uint32_t>(ToolCounter::SamplingMode));
    EXPECT_EQ(info.NumSimultaneousCounters, 50000u);

    const auto first = Create(ToolCounter::Counters1), second = Create(ToolCounter::Counters1);
    EXPECT_EQ(LiveQueries(ToolCounter::Counters1), 2u);
    device.Destroy(first);
    device.Flush(0, 0);
    EXPECT_EQ(LiveQueries(ToolCounter::Counters1), 1u);
    device.Destroy(second);

    // Some counters are only described.
    for (const ToolCounter counter : {ToolCounter::KernelDump, ToolCounter::KernelInstrumentation,
                                      ToolCounter::DeviceInformation, ToolCounter::PixelRate}) {
        Create(counter);
        EXPECT_THAT(device.TakeErrors(), ElementsAre(D3DERR_NOTAVAILABLE));
        EXPECT_EQ(LiveQueries(counter), 0u);
    }
    // Others can be asked, and say nothing.
    for (const ToolCounter counter : {ToolCounter::NullHardware, ToolCounter::SamplingMode}) {
        const auto query = Create(counter);
        device.QueryBegin(query);
        device.QueryEnd(query);
        EXPECT_EQ(DataOf<void>(query), nullptr);
        EXPECT_EQ(LiveQueries(counter), 1u);
    }

    WithEachCallFailing(adapter.kernel, E_OUTOFMEMORY, [&] {
        const uint32_t before = LiveQueries(ToolCounter::Counters1);
        const auto query = Create(ToolCounter::Counters1);
        EXPECT_EQ(device.TakeErrors().empty(), query.pDrvPrivate != nullptr);
        EXPECT_EQ(LiveQueries(ToolCounter::Counters1), before + (query.pDrvPrivate != nullptr));
        if (query.pDrvPrivate) device.Destroy(query);
    });
}

}  // namespace
