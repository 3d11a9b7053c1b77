// The table of samplers that a stage gets: whole, whatever single calls said.
#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/shaders/stages/bound_compute.h"
#include "driver/core/state/state_objects.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

namespace CORE {
namespace {

// Has the pixel stage's samplers sent and reads the table back from the dynamic heap, so the tests
// compare what the GPU would read and not what the driver noted.
class SUITE(SamplerTables) : public CoreTest {
protected:
    using Record = SamplerRecord::Ready;

    // As a draw has them sent.
    std::vector<Record> Table(size_t slots) {
        // The pointer command is then the last thing in the stream: its header, followed by the
        // table's offset in the heap.
        core.live.Send(core, StateGroup::PsSamplers);
        EXPECT_EQ(stream.next[-2], SamplerStatePointers{Stage::Pixel}.Dwords()[0]);
        std::vector<Record> records(slots);
        std::memcpy(records.data(), core.commands.dynamicHeap.cpu + stream.next[-1], slots * sizeof(Record));
        return records;
    }
    // Different minimum levels give samplers records that can be told apart. The border colour is
    // 1, 2, 3, 4 and matters only with the border address mode.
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
    // Reads the sampler object itself, so it can be called only while that sampler exists.
    const auto recordOf = [&](int i) { return SamplerFrom(samplers[i])->record; };
    device.PsSetSamplers(0, 2, samplers.data());
    // Slots 2 and 3 are in neither call and have to hold the record for unbound samplers.
    device.PsSetSamplers(4, 1, &samplers[2]);
    EXPECT_THAT(Table(8), testing::ElementsAre(recordOf(0), recordOf(1), unbound, unbound, recordOf(2), unbound,
                                               unbound, unbound));
    // The sampler is still bound in slot 0, which has to fall back to the unbound record.
    device.Destroy(samplers[0]);
    device.PsSetSamplers(kSamplerSlots, 1, &samplers[1]);  // there is no such slot
    EXPECT_THAT(Table(4), testing::ElementsAre(unbound, recordOf(1), unbound, unbound));
}

TEST_F(SUITE(SamplerTables), BringBorderColours) {
    const auto sampler = CreateSampler(0, true);
    device.PsSetSamplers(0, 1, &sampler);
    // Bits 6 to 23 of the third dword hold the colour's place in the heap in units of 64 bytes, so
    // 5 there means byte 320.
    const uint32_t border = GetBits<23, 6>(Table(1)[0][2]) * 64;
    std::array<float, 4> color;
    std::memcpy(color.data(), core.commands.dynamicHeap.cpu + border, sizeof color);
    EXPECT_THAT(color, testing::ElementsAre(1, 2, 3, 4));
}

// Some sample integers there, with whatever filter is at hand.
TEST(SUITE(ComputeSamplers), TakeTheNearestInteger) {
    OpenedDevice opened(InfoWith(kFamily, {adapter_info::kNearestIntegerSamples}));
    host::Device& device = opened.device;
    const auto viewOf = [&](DXGI_FORMAT format) {
        return device.Create(
            host::ShaderResourceView{device.Create(host::Texture{.format = format, .bind = kSampled})});
    };
    // The two views differ only in format: one is read as normalized numbers, the other as
    // integers.
    const std::array views = {viewOf(DXGI_FORMAT_R8G8B8A8_UNORM), viewOf(DXGI_FORMAT_R8G8B8A8_UINT)};
    std::vector<D3D10DDI_HSAMPLER> samplers(13, device.Create(host::kDefaultSampler));
    const SamplerRecord::Ready linear = SamplerFrom(samplers[0])->record;
    // Binds the view, dispatches and returns the record in slot 12. Slot 11 holds the same sampler
    // and has to stay as it was, whatever the view.
    const auto recordsWith = [&](D3D10DDI_HSHADERRESOURCEVIEW view) {
        device.CsSetShaderResources(5, 1, &view);
        device.Dispatch(1, 1, 1);
        // The dispatch is only recorded at first, and the table is there once the calls are
        // replayed.
        ReplayRecordedCalls(opened.core);
        std::array<SamplerRecord::Ready, 13> records;
        std::memcpy(&records, opened.core.commands.dynamicHeap.cpu + opened.core.compute.samplerTable, sizeof records);
        EXPECT_EQ(records[11], linear);
        return records[12];
    };
    // Set just once, so the table has to follow a change of the view alone.
    device.CsSetSamplers(0, 13, samplers.data());
    EXPECT_EQ(recordsWith(views[0]), linear);
    SamplerRecord::Ready nearest = linear;
    // Clears bits 14 to 21 and sets bit 20; the rest of the record has to stay the same.
    nearest[0] = (nearest[0] & 0xFFC03FFF) | 0x100000;
    EXPECT_EQ(recordsWith(views[1]), nearest);
    // With the first view back, the sampler's own record has to return.
    EXPECT_EQ(recordsWith(views[0]), linear);
}

}  // namespace
}  // namespace CORE
