// What applications ask the GPU afterwards, and work that depends on the answer.
#include "kernel_driver/adapter_fields.h"
#include "platform/played/clock.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"

#include <optional>

namespace {

using testing::Each;
using testing::ElementsAre;

class Queries : public DeviceTest {
protected:
    static constexpr UINT kSize = 16;
    static constexpr uint64_t kSamples = 120;  // of the one triangle

    Queries() {
        drawing.SetShaders(kPassPosition, kWhitePixels);
        drawing.SetVertices({{-1, 1}, {1, 1}, {-1, -1}});
    }

    D3D10DDI_HQUERY Begin(uint32_t kind) {
        const D3D10DDI_HQUERY query = device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY{kind}});
        device.QueryBegin(query);
        return query;
    }

    // Nothing while the GPU still draws.
    template <class Result>
    std::optional<Result> Ask(D3D10DDI_HQUERY query, UINT flags = 0) {
        Result result{};
        device.QueryGetData(query, &result, sizeof result, flags);
        const std::vector<HRESULT> errors = device.TakeErrors();
        if (errors.empty()) return result;
        EXPECT_THAT(errors, ElementsAre(DXGI_DDI_ERR_WASSTILLDRAWING));
        return std::nullopt;
    }
    template <class Result = uint64_t>
    Result Wait(D3D10DDI_HQUERY query) {
        for (int times = 0; times < 100; ++times)
            if (const auto result = Ask<Result>(query)) return *result;
        ADD_FAILURE() << "no answer";
        return {};
    }

    Drawing drawing{device, kSize, kSize};
};
ON_BOTH_FAMILIES(Queries);

TEST_P(Queries, CountWhatIsDrawnBetweenBeginAndEnd) {
    const auto whole = Begin(D3D10DDI_QUERY_OCCLUSION);
    device.Draw(3, 0);
    device.Flush(0, 0);
    const auto part = Begin(D3D10DDI_QUERY_OCCLUSION);
    const auto statistics = Begin(D3D11DDI_QUERY_PIPELINESTATS), older = Begin(D3D10DDI_QUERY_PIPELINESTATS);
    device.Draw(3, 0);
    device.Flush(0, 0);
    device.Draw(3, 0);
    device.QueryEnd(part);
    for (const auto query : {statistics, older}) device.QueryEnd(query);
    device.Draw(3, 0);
    device.QueryEnd(whole);
    EXPECT_EQ(Wait(whole), 4 * kSamples);
    EXPECT_EQ(Wait(part), 2 * kSamples);

    // Vertices, primitives, vertex shader, geometry shader, its primitives, clipper, its primitives.
    const auto counts = Wait<std::array<uint64_t, 11>>(statistics);
    EXPECT_THAT(std::vector(counts.begin(), counts.begin() + 7), ElementsAre(6, 2, 6, 0, 0, 2, 2));
    EXPECT_GE(counts[7], 2 * kSamples);
    EXPECT_THAT(std::vector(counts.begin() + 8, counts.end()), Each(0));
    EXPECT_TRUE(std::ranges::equal(Wait<std::array<uint64_t, 8>>(older), std::span(counts).first(8)));

    // A query serves again, and gives as much of its result as there is room for.
    device.QueryBegin(part);
    device.Draw(3, 0);
    device.QueryEnd(part);
    EXPECT_EQ(Wait(part), kSamples);
    uint32_t half = 7;
    device.QueryGetData(part, &half, sizeof half, 0);
    EXPECT_EQ(half, kSamples);
}

TEST_P(Queries, AnswerWhenTheGpuHasPassedTheirEnd) {
    const auto event = device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_EVENT});
    device.QueryEnd(event);
    EXPECT_FALSE(Ask<BOOL>(event, D3D10_DDI_GET_DATA_DO_NOT_FLUSH)) << "nobody has submitted it";
    EXPECT_EQ(Wait<BOOL>(event), TRUE);

    // The GPU runs only while somebody waits for it, and so for those who ask without pause.
    adapter.kernel.SetGpuPace(host::Pace::Late);
    platform::FreezeClock();
    device.QueryEnd(event);
    EXPECT_EQ(Wait<BOOL>(event), TRUE);
    platform::ReleaseClock();

    // What a lost batch would have counted is nothing, and nobody waits for it.
    const auto samples = Begin(D3D10DDI_QUERY_OCCLUSION);
    device.Draw(3, 0);
    device.QueryEnd(samples);
    adapter.kernel.FailAnyCall(1, E_FAIL);
    uint64_t result = 7;
    device.QueryGetData(samples, &result, sizeof result, 0);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_FAIL));
    EXPECT_EQ(result, 0u);
}

// What was begun in a lost batch has measured nothing, and a predicate that was lost holds no more.
TEST_P(Queries, SurviveRefusedBatches) {
    device.Draw(3, 0);
    const auto samples = Begin(D3D10DDI_QUERY_OCCLUSION), statistics = Begin(D3D10DDI_QUERY_PIPELINESTATS);
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_FAIL);
    device.Flush(0, 0);
    for (const auto query : {samples, statistics}) device.QueryEnd(query);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_FAIL));
    EXPECT_EQ(Wait(samples), 0u);
    EXPECT_THAT((Wait<std::array<uint64_t, 8>>(statistics)), Each(0u));

    const auto hidden = Begin(D3D10DDI_QUERY_OCCLUSIONPREDICATE);
    device.QueryEnd(hidden);
    device.Finish();
    device.SetPredication(hidden, FALSE);
    device.Draw(3, 0);
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_FAIL);
    EXPECT_EQ(device.dxgi.ResolveSharedResource({.hResource = drawing.target}), E_FAIL);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_FAIL));
    device.ClearRenderTargetView(drawing.view, kGreen.data());
    EXPECT_THAT(drawing.Picture(), Each(kGreenTexel));
}

// Without its end, a predicate has counted nothing.
TEST_P(Queries, DecideWhatTheyAnswerWhenTheirEndIsRefused) {
    for (const BOOL value : {FALSE, TRUE}) {
        device.Draw(3, 0);
        const auto query = Begin(D3D10DDI_QUERY_OCCLUSIONPREDICATE);
        device.Draw(3, 0);
        device.Flush(0, 0);
        device.QueryEnd(query);
        adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_FAIL);
        device.Flush(0, 0);
        EXPECT_THAT(device.TakeErrors(), ElementsAre(E_FAIL));
        EXPECT_EQ(Wait<BOOL>(query), FALSE);

        device.ClearRenderTargetView(drawing.view, kRed.data());
        device.SetPredication(query, value);
        device.Draw(3, 0);
        device.SetPredication({}, FALSE);
        EXPECT_EQ(drawing.Picture().front() != kRedTexel, value == TRUE) << value;
    }
}

TEST_P(Queries, TellTheTime) {
    struct Clock {
        uint64_t frequency;
        BOOL disjoint, reserved;
    };
    const auto clock = Begin(D3D10DDI_QUERY_TIMESTAMPDISJOINT);
    const auto first = Begin(D3D10DDI_QUERY_TIMESTAMP), second = Begin(D3D10DDI_QUERY_TIMESTAMP);
    device.QueryEnd(first);
    device.Draw(3, 0);
    device.Flush(0, 0);
    device.QueryEnd(second);
    device.QueryEnd(clock);
    const auto [frequency, disjoint, reserved] = Wait<Clock>(clock);
    EXPECT_EQ(disjoint | reserved, FALSE);
    EXPECT_EQ(frequency, host::kTimestampFrequency);
    EXPECT_GT(Wait(second), Wait(first));
}

// Work is left out when the query's result is the predicate's value.
TEST_P(Queries, DecideWhetherWorkIsDone) {
    device.bearsAllErrors = true;
    const auto other = device.Create(host::Texture{.width = kSize, .height = kSize, .bind = kTarget | kSampled});
    const auto otherView = device.Create(host::RenderTargetView{other});
    device.ClearRenderTargetView(otherView, kGreen.data());
    const std::function<void()> works[] = {
        [&] { device.Draw(3, 0); },
        [&] { device.ClearRenderTargetView(drawing.view, kGreen.data()); },
        [&] { device.ResourceCopy(drawing.target, other); },
    };
    for (const auto& work : works) {
        for (const bool isVisible : {false, true}) {
            for (const BOOL value : {FALSE, TRUE}) {
                SCOPED_TRACE("work " + std::to_string(&work - works) + (isVisible ? ", visible" : ", hidden") +
                             ", value " + std::to_string(value));
                const auto query = Begin(D3D10DDI_QUERY_OCCLUSIONPREDICATE);
                if (isVisible) device.Draw(3, 0);
                device.QueryEnd(query);
                device.ClearRenderTargetView(drawing.view, kRed.data());
                device.SetPredication(query, value);
                work();
                device.SetPredication({}, FALSE);
                EXPECT_EQ(drawing.Picture().front() != kRedTexel, isVisible != (value == TRUE));
                EXPECT_EQ(Wait<BOOL>(query), isVisible);
            }
        }
    }
    device.SetPredication(Begin(D3D10DDI_QUERY_OCCLUSION), TRUE);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument)) << "this is no predicate";
}

TEST_P(Queries, OfferTheCountersOfTheFamily) {
    D3D10DDI_COUNTER_INFO info{};
    device.CheckCounterInfo(&info);
    const uint32_t last = GetParam() == Family::Kin9 ? kQueryDeviceInformation : kQueryPixelRateCounter;
    EXPECT_EQ(info.LastDeviceDependentCounter, last);

    // Whoever has less room than a text needs gets its beginning, and hears how long it is.
    std::array<char, 6> name{};
    std::array<char, 50> units{}, description{};
    UINT type = 0, active = 9, nameLength = 6, unitsLength = 50, descriptionLength = 0;
    device.CheckCounter(kQueryDeviceInformation, &type, &active, name.data(), &nameLength, units.data(), &unitsLength,
                        description.data(), &descriptionLength);
    EXPECT_THAT(device.TakeErrors(), testing::IsEmpty());
    EXPECT_THAT(std::tuple(type, active, nameLength, unitsLength, descriptionLength),
                testing::Eq(std::tuple(3u, 0u, 25u, 50u, 10u)));
    EXPECT_STREQ(name.data(), "Kalvo");
    EXPECT_STREQ(units.data(), "Size 24");
    EXPECT_STREQ(description.data(), "");

    device.CheckCounter(D3D10DDI_QUERY{kQueryPixelRateCounter + 1}, &type, &active, nullptr, &nameLength, nullptr,
                        &unitsLength, nullptr, &descriptionLength);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(DXGI_DDI_ERR_UNSUPPORTED));
    EXPECT_EQ(nameLength + unitsLength + descriptionLength, 0u);

    // Its query gives the way to what the adapter says of itself.
    const uint32_t* const words = reinterpret_cast<const uint32_t*>(Wait(Begin(kQueryDeviceInformation)));
    EXPECT_EQ(words[2], host::DefaultAdapterInfo(GetParam()).Get(adapter_info::kProductFamily));
}

}  // namespace
