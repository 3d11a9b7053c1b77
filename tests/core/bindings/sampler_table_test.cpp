// The table of samplers that a stage gets: whole, whatever single calls said.
#include "driver/core/bindings/bindings.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/state/state_objects.h"
#include "tests/core/core_test.h"

namespace CORE {
namespace {

class SUITE(SamplerTables) : public CoreTest {
protected:
    using Record = SamplerRecord::Ready;

    // As a draw has them sent.
    std::vector<Record> Table(size_t slots) {
        core.live.Send(core, StateGroup::PsSamplers);
        EXPECT_EQ(stream.next[-2], SamplerStatePointers{Stage::Pixel}.Dwords()[0]);
        std::vector<Record> records(slots);
        std::memcpy(records.data(), core.commands.dynamicHeap.cpu + stream.next[-1], slots * sizeof(Record));
        return records;
    }
    D3D10DDI_HSAMPLER CreateSampler(float minimumLod, bool hasBorder = false) {
        D3D10_DDI_SAMPLER_DESC sampler = host::kDefaultSampler;
        sampler.MinLOD = minimumLod;
        if (hasBorder) sampler.AddressU = D3D10_DDI_TEXTURE_ADDRESS_BORDER;
        for (uint32_t i = 0; i < 4; ++i) sampler.BorderColor[i] = static_cast<float>(i + 1);
        return device.Create(sampler);
    }
};

TEST_F(SUITE(SamplerTables), KeepSlotsThatACallLeavesOut) {
    const Record unbound = UnboundSampler(Stage::Pixel);
    const std::array samplers = {CreateSampler(1), CreateSampler(2), CreateSampler(3)};
    const auto recordOf = [&](int i) { return SamplerFrom(samplers[i])->record; };
    device.PsSetSamplers(0, 2, samplers.data());
    device.PsSetSamplers(4, 1, &samplers[2]);
    EXPECT_THAT(Table(8), testing::ElementsAre(recordOf(0), recordOf(1), unbound, unbound, recordOf(2), unbound,
                                               unbound, unbound));
    device.Destroy(samplers[0]);
    device.PsSetSamplers(kSamplerSlots, 1, &samplers[1]);  // there is no such slot
    EXPECT_THAT(Table(4), testing::ElementsAre(unbound, recordOf(1), unbound, unbound));
}

TEST_F(SUITE(SamplerTables), BringBorderColours) {
    const auto sampler = CreateSampler(0, true);
    device.PsSetSamplers(0, 1, &sampler);
    const uint32_t border = GetBits<23, 6>(Table(1)[0][2]) * 64;
    std::array<float, 4> color;
    std::memcpy(color.data(), core.commands.dynamicHeap.cpu + border, sizeof color);
    EXPECT_THAT(color, testing::ElementsAre(1, 2, 3, 4));
}

}  // namespace
}  // namespace CORE
