// What a stage finds in its registers, as the CPU copies it there.
#include "driver/core/bindings/push_constants.h"
#include "driver/core/bindings/bindings.h"
#include "driver/core/bindings/constant_buffers.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/constants.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/resources/resource.h"
#include "tests/core/core_test.h"

#include <numeric>

namespace CORE {
namespace {

class SUITE(PushConstants) : public CoreTest {
protected:
    static constexpr Stage kStage = Stage::Vertex;
    static constexpr uint32_t kDwords = 64;

    // As a draw does it. The registers of the stage's first buffer.
    std::vector<uint32_t> Registers() {
        core.live.Send(core, StateGroup::VsConstants);
        core.marks.cbRangesDirty = MaskOf(kStage);
        core.marks.driverConstantsDirty = 0;
        EXPECT_EQ(PrepareConstants(core, MaskOf(kStage)), S_OK);
        core.live.Send(core, StateGroup::VsConstants);  // waiting may have taken a flush
        core.marks.cbRangesDirty = MaskOf(kStage);
        core.marks.driverConstantsDirty = 0;
        EXPECT_EQ(EnsureSpace(core, PushConstantNeed(core, kStage)), S_OK);
        EmitPushConstants<kStage>(core);
        const uint32_t* const command = stream.next - 11;
        EXPECT_EQ(command[0] & 0xFFFF00FF, CORE::PushConstants{kStage}.Dwords()[0]);
        std::vector<uint32_t> registers((command[1] & 0xFFFF) * kConstantRegisterBytes / sizeof(uint32_t));
        std::memcpy(registers.data(), core.commands.dynamicHeap.cpu + command[3], registers.size() * sizeof(uint32_t));
        return registers;
    }

    PushedConstants& pushed = core.bindings.At(kStage).pushed;
};

TEST_F(SUITE(PushConstants), ComeInTheirOrder) {
    std::array<uint32_t, kDwords> contents;
    std::iota(contents.begin(), contents.end(), 100);
    const auto buffer =
        device.Create(host::Buffer{.size = sizeof contents, .bind = D3D10_DDI_BIND_CONSTANT_BUFFER}, contents.data());
    const UINT first = 2, count = 4;
    device.VsSetConstantBuffers(3, 1, &buffer, &first, &count);

    constexpr std::array<uint32_t, 8> kOwn = {1, 2, 3, 4, 5, 6, 7, 8};
    constexpr PushedVector kVectors[] = {{3, 3}, {3, 4}, {5, 0}, {3, 0}};  // the second and third lead nowhere
    core.bindings.outputs.samples = 4;
    pushed.hasSampleCount = true;
    pushed.own = kOwn;
    const ConstantPieces pieces(kVectors);
    pushed.vectors = kVectors;
    pushed.pieces = &pieces;
    std::vector<uint32_t> expected = {4, 0, 0, 0, 0, 0, 0, 0, 1, 2, 3, 4, 5, 6, 7, 8, 120, 121, 122, 123};
    expected.resize(28);
    for (uint32_t i = 0; i < 4; ++i) expected.push_back(108 + i);
    EXPECT_EQ(Registers(), expected);

    pushed = {};
    EXPECT_THAT(Registers(), testing::IsEmpty());
}

// The buffer's contents are on their way through the GPU.
TEST_F(SUITE(PushConstants), WaitForWhatTheGpuWrites) {
    adapter.kernel.SetGpuPace(host::Pace::Late);
    const auto buffer = device.Create(host::Buffer{.size = 64, .bind = D3D10_DDI_BIND_CONSTANT_BUFFER});
    device.VsSetConstantBuffers(0, 1, &buffer, nullptr, nullptr);
    constexpr PushedVector kVector[] = {{0, 0}};
    const ConstantPieces pieces(kVector);
    pushed.vectors = kVector;
    pushed.pieces = &pieces;
    for (uint32_t value = 1; value < 4; ++value) {
        GpuAllocation& memory = ResourceFrom(buffer)->main;
        PromiseAll();
        ReferenceAllocation(core, memory, true);
        stream.Write(MiStoreQword{AddressOf(memory), value, IsGlobalAddress(core, MemoryUsage::FenceStore)});
        EXPECT_EQ(Registers()[0], value);
    }
}

}  // namespace
}  // namespace CORE
