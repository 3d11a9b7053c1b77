// Bound state comes again from the runtime, through whatever the live table holds.
#include "driver/core/cmdbuf/command_buffer.h"
#include "driver/core/device/runtime_link.h"
#include "tests/core/core_test.h"

#include <utility>
#include <vector>

namespace CORE {
namespace {

using testing::Each;
using testing::IsEmpty;
using testing::Not;

// Pairs each state group with the one device function that has to be called to get it back. The
// test compares the slot with what was really called, so a wrong pair here fails just like a wrong
// pair in the driver.
constexpr std::pair<StateGroup, uint32_t> kSlots[] = {
    {StateGroup::VsConstants, DeviceSlot::VsSetConstantBuffers},
    {StateGroup::PsResources, DeviceSlot::PsSetShaderResources},
    {StateGroup::PsShader, DeviceSlot::PsSetShader},
    {StateGroup::PsSamplers, DeviceSlot::PsSetSamplers},
    {StateGroup::VsShader, DeviceSlot::VsSetShader},
    {StateGroup::PsConstants, DeviceSlot::PsSetConstantBuffers},
    {StateGroup::InputLayout, DeviceSlot::IaSetInputLayout},
    {StateGroup::VertexBuffers, DeviceSlot::IaSetVertexBuffers},
    {StateGroup::IndexBuffer, DeviceSlot::IaSetIndexBuffer},
    {StateGroup::GsConstants, DeviceSlot::GsSetConstantBuffers},
    {StateGroup::GsShader, DeviceSlot::GsSetShader},
    {StateGroup::Topology, DeviceSlot::IaSetTopology},
    {StateGroup::VsResources, DeviceSlot::VsSetShaderResources},
    {StateGroup::VsSamplers, DeviceSlot::VsSetSamplers},
    {StateGroup::GsResources, DeviceSlot::GsSetShaderResources},
    {StateGroup::GsSamplers, DeviceSlot::GsSetSamplers},
    {StateGroup::Outputs, DeviceSlot::SetRenderTargets},
    {StateGroup::Blend, DeviceSlot::SetBlendState},
    {StateGroup::DepthStencil, DeviceSlot::SetDepthStencilState},
    {StateGroup::Rasterizer, DeviceSlot::SetRasterizerState},
    {StateGroup::StreamOutput, DeviceSlot::SoSetTargets},
    {StateGroup::Viewports, DeviceSlot::SetViewports},
    {StateGroup::Scissors, DeviceSlot::SetScissorRects},
    {StateGroup::HsResources, DeviceSlot::HsSetShaderResources},
    {StateGroup::HsShader, DeviceSlot::HsSetShader},
    {StateGroup::HsSamplers, DeviceSlot::HsSetSamplers},
    {StateGroup::HsConstants, DeviceSlot::HsSetConstantBuffers},
    {StateGroup::DsResources, DeviceSlot::DsSetShaderResources},
    {StateGroup::DsShader, DeviceSlot::DsSetShader},
    {StateGroup::DsSamplers, DeviceSlot::DsSetSamplers},
    {StateGroup::DsConstants, DeviceSlot::DsSetConstantBuffers},
    {StateGroup::CsShader, DeviceSlot::CsSetShader},
    {StateGroup::CsResources, DeviceSlot::CsSetShaderResources},
    {StateGroup::CsSamplers, DeviceSlot::CsSetSamplers},
    {StateGroup::CsConstants, DeviceSlot::CsSetConstantBuffers},
    {StateGroup::CsUavs, DeviceSlot::CsSetUnorderedAccessViews},
};

std::vector<uint32_t> calledSlots;
StateGroup sentGroup{};
bool flushesMeanwhile = false;

// Does what every set function does at its end.
template <uint32_t slot, class Function>
struct SetFunction;
// Takes the type of a table entry apart, so that one template fits functions with different
// results and arguments. The slot is a template parameter so that each entry gets a function that
// knows its own number.
template <uint32_t slot, class Result, class... Arguments>
struct SetFunction<slot, Result(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...)> {
    static Result DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments...) {
        calledSlots.push_back(slot);
        // The flush comes before the mark, so the state that is reported as sent belongs to a
        // batch that is already over. EvenEmpty is needed because nothing may have been written
        // yet.
        if (flushesMeanwhile) FlushDevice(DeviceFrom(hDevice), FlushFlags::EvenEmpty);
        DeviceFrom(hDevice).marks.Sent(sentGroup);
        return Result();
    }
};

class SUITE(StateRefresh) : public CoreTest {};

TEST_F(SUITE(StateRefresh), GoesOnUntilABatchHasTheState) {
    D3D11DDI_DEVICEFUNCS& functions = *device.tables.functions;
    const D3D11DDI_DEVICEFUNCS before = functions;
// Replaces the entries of the live table itself, not of a copy, because the refresh has to go
// through whatever stands there.
#define DEVICE_FUNCTION(slot, name, ...) functions.pfn##name = SetFunction<slot, decltype(functions.pfn##name)>::Call;
#include "ddi/device_functions.def"

    for (const auto& [group, slot] : kSlots) {
        for (const bool flushes : {false, true}) {
            SCOPED_TRACE(testing::Message() << "slot " << slot << (flushes ? " with a flush" : ""));
            calledSlots.clear();
            sentGroup = group;
            flushesMeanwhile = flushes;
            // A run without a flush clears the group's bit, so everything is marked again before
            // each run.
            core.marks.stateDirty = kAllState;
            ResendState(core, group);
            // Each is also true of an empty list, so it needs this line beside it.
            EXPECT_THAT(calledSlots, Not(IsEmpty()));
            EXPECT_THAT(calledSlots, Each(slot));
            // With a flush in each call no attempt can succeed. ResendState must still return, and
            // the group has to stay dirty for a later try.
            EXPECT_EQ((core.marks.stateDirty & MaskOf(group)) != 0, flushes);
            EXPECT_FALSE(core.marks.refreshActive || core.marks.flushedDuringRefresh);
        }
    }
    // Put back before the fixture closes the device, which may call through this table.
    functions = before;
}

}  // namespace
}  // namespace CORE
