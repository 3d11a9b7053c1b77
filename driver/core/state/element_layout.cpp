/*
 * Turns input element descriptions into one ready fetch command per vertex register, and on
 * binding sends those that the bound vertex shader reads. Creation files the elements by register
 * number, so their order in the description doesn't matter for different registers. Binding walks
 * the register mask from the facts and closes the gaps, which is why a change of that mask marks
 * this group. Registers that no element fills keep kMissingElement, and a null layout acts as one
 * made up of those alone.
 */
#include "driver/core/state/element_layout.h"

#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/resources/formats/format_table.h"
#include "driver/core/state/pipeline_facts.h"
#include "driver/core/state/state_creation.h"

#include <bit>
#include <span>

namespace CORE {
namespace {

constexpr uint32_t kVertexBufferSlots = 32;
// The limit itself is allowed: an offset of 2047 passes, while 2048 makes creation fail.
constexpr uint32_t kLargestOffset = 2047;

// What a format leaves out is 0, but 1 in the last component.
std::array<ElementComponent, 4> ComponentsOf(const FormatInfo& format) {
    // The filled-in 1 has to match the type the shader reads, as integer 1 and float 1.0 have
    // different bits.
    const bool isInteger = format.type == ChannelType::Uint || format.type == ChannelType::Sint;
    std::array components = {ElementComponent::Zero, ElementComponent::Zero, ElementComponent::Zero,
                             isInteger ? ElementComponent::OneInteger : ElementComponent::OneFloat};
    // Two float channels give source, source, 0, 1.0. With four channels nothing of the defaults
    // is left.
    std::fill_n(components.begin(), format.ChannelCount(), ElementComponent::FromSource);
    return components;
}

// If two elements name the same register, the later one wins.
HRESULT TranslateLayout(Device&, const D3D10DDIARG_CREATEELEMENTLAYOUT& given, ElementLayout& layout) {
    for (const D3D10DDIARG_INPUT_ELEMENT_DESC& element : std::span(given.pVertexElements, given.NumElements)) {
        const FormatInfo& format = FormatOf(element.Format);
        // InputRegister indexes the array below, so it has to be checked before the write. A
        // format without channels has nothing to fetch and is refused as well.
        if (element.InputRegister >= kVertexRegisters || element.InputSlot >= kVertexBufferSlots ||
            element.AlignedByteOffset > kLargestOffset || format.ChannelCount() == 0)
            return E_INVALIDARG;
        layout.registers[element.InputRegister] = {
            .source = VertexElement{.valid = true,
                                    .buffer = element.InputSlot,
                                    .format = format.surfaceFormat,
                                    .offset = element.AlignedByteOffset,
                                    .components = ComponentsOf(format)}
                          .Dwords(),
            .perInstance = element.InputSlotClass == D3D10_DDI_INPUT_PER_INSTANCE_DATA,
            .stepRate = element.InstanceDataStepRate,
        };
    }
    return S_OK;
}

// The worst case, a shader that reads all 32 registers, since room is reserved before they are
// counted.
constexpr SpaceNeed kLayoutNeed{.commands =
                                    SizeOf<VertexElements> + kVertexRegisters * SizeOf<VertexElement, VfInstancing>};

}  // namespace

void DDI_CALL CreateElementLayout(D3D10DDI_HDEVICE hDevice, const D3D10DDIARG_CREATEELEMENTLAYOUT* pCreateLayout,
                                  D3D10DDI_HELEMENTLAYOUT hLayout, RuntimeHandle) {
    CreateStateObject<ElementLayout>(hDevice, pCreateLayout, hLayout.pDrvPrivate, ErrorSite::ElementLayout,
                                     TranslateLayout);
}

void DDI_CALL DestroyElementLayout(D3D10DDI_HDEVICE hDevice, D3D10DDI_HELEMENTLAYOUT hLayout) {
    ReleaseObject<ElementLayout>(hDevice, hLayout.pDrvPrivate);
}

// The hardware counts the elements that it fetches: one for each register that the vertex shader reads, without gaps.
void DDI_CALL IaSetInputLayout(D3D10DDI_HDEVICE hDevice, D3D10DDI_HELEMENTLAYOUT hElementLayout) {
    static constexpr ElementLayout kEmpty;
    Device& device = DeviceFrom(hDevice);
    if (Failed(BeginGraphicsCall(device, kLayoutNeed))) return;

    const ElementLayout* const bound = ElementLayoutFrom(hElementLayout);
    const ElementLayout& layout = bound ? *bound : kEmpty;
    // Only the first count pointers are ever set; the loops below must not go past them.
    std::array<const ElementLayout::Element*, kVertexRegisters> fetched;
    uint32_t count = 0;
    // Each round takes the lowest set bit and clears it: 0b1010 yields registers 1 and 3 and a
    // count of 2. A mask of 0 is raised to 1, so register 0 is fetched.
    for (uint32_t left = std::max(device.facts.vertexRegisters.Get(), 1u); left != 0; left &= left - 1)
        fetched[count++] = &layout.registers[std::countr_zero(left)];  // there is no list without elements

    CommandStream& stream = device.commands.stream;
    stream.Write(VertexElements{count});
    // The elements belong to the header just written, which announces their count, so nothing may
    // come between.
    for (uint32_t i = 0; i < count; ++i) stream.WriteReady(fetched[i]->source);
    // Instancing goes by position in the list, not by register: with the mask 0b1010, register 3
    // is element 1.
    for (uint32_t i = 0; i < count; ++i) stream.Write(VfInstancing{i, fetched[i]->perInstance, fetched[i]->stepRate});
    NoteSent(device, StateGroup::InputLayout);
}

}  // namespace CORE
