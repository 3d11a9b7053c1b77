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

constexpr std::pair<StateGroup, uint32_t> kSlots[] = {
    {StateGroup::VsConstants, 1},   {StateGroup::PsResources, 2},    {StateGroup::PsShader, 3},
    {StateGroup::PsSamplers, 4},    {StateGroup::VsShader, 5},       {StateGroup::PsConstants, 13},
    {StateGroup::InputLayout, 14},  {StateGroup::VertexBuffers, 15}, {StateGroup::IndexBuffer, 16},
    {StateGroup::GsConstants, 21},  {StateGroup::GsShader, 22},      {StateGroup::Topology, 23},
    {StateGroup::VsResources, 26},  {StateGroup::VsSamplers, 27},    {StateGroup::GsResources, 28},
    {StateGroup::GsSamplers, 29},   {StateGroup::Outputs, 30},       {StateGroup::Blend, 33},
    {StateGroup::DepthStencil, 34}, {StateGroup::Rasterizer, 35},    {StateGroup::StreamOutput, 40},
    {StateGroup::Viewports, 42},    {StateGroup::Scissors, 43},      {StateGroup::HsResources, 106},
    {StateGroup::HsShader, 107},    {StateGroup::HsSamplers, 108},   {StateGroup::HsConstants, 109},
    {StateGroup::DsResources, 110}, {StateGroup::DsShader, 111},     {StateGroup::DsSamplers, 112},
    {StateGroup::DsConstants, 113}, {StateGroup::CsShader, 132},     {StateGroup::CsResources, 133},
    {StateGroup::CsSamplers, 134},  {StateGroup::CsConstants, 135},  {StateGroup::CsUavs, 141}};

std::vector<uint32_t> calledSlots;
StateGroup sentGroup{};
bool flushesMeanwhile = false;

// Does what every set function does at its end.
template <uint32_t slot, class Function>
struct SetFunction;
template <uint32_t slot, class Result, class... Arguments>
struct SetFunction<slot, Result(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...)> {
    static Result DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments...) {
        calledSlots.push_back(slot);
        if (flushesMeanwhile) FlushDevice(DeviceFrom(hDevice), FlushFlags::EvenEmpty);
        DeviceFrom(hDevice).marks.Sent(sentGroup);
        return Result();
    }
};

class SUITE(StateRefresh) : public CoreTest {};

TEST_F(SUITE(StateRefresh), GoesOnUntilABatchHasTheState) {
    D3D11DDI_DEVICEFUNCS& functions = *device.tables.functions;
    const D3D11DDI_DEVICEFUNCS before = functions;
#define DEVICE_FUNCTION(slot, name, ...) functions.pfn##name = SetFunction<slot, decltype(functions.pfn##name)>::Call;
#include "ddi/device_functions.def"

    for (const auto& [group, slot] : kSlots) {
        for (const bool flushes : {false, true}) {
            SCOPED_TRACE(testing::Message() << "slot " << slot << (flushes ? " with a flush" : ""));
            calledSlots.clear();
            sentGroup = group;
            flushesMeanwhile = flushes;
            core.marks.stateDirty = kAllState;
            ResendState(core, group);
            EXPECT_THAT(calledSlots, Not(IsEmpty()));
            EXPECT_THAT(calledSlots, Each(slot));
            EXPECT_EQ((core.marks.stateDirty & MaskOf(group)) != 0, flushes);
            EXPECT_FALSE(core.marks.refreshActive || core.marks.flushedDuringRefresh);
        }
    }
    functions = before;
}

}  // namespace
}  // namespace CORE
