/*
 * Puts off copies of whole textures, and keeps the contents of a texture elsewhere while a layer
 * changes it. LetCopyWait hangs one shared WaitingCopy on both textures, so that it can be found
 * from either, after it has dropped or carried out what waited there before. KeepContents copies a
 * texture to another place and notes that place in the texture's waiting clear, and
 * GiveContentsBack ends this. Both ways mark the outputs and the groups that a texture is bound to
 * as dirty, so that they are looked at again.
 */
#include "driver/core/passes/copies/waiting_copies.h"

#include "driver/core/device/device.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/passes/copies/region_copy.h"
#include "driver/core/resources/waiting_work.h"
#include "kernel_driver/products.h"

namespace CORE {
namespace {

bool MayAwaitCopies(const Resource& resource) {
    constexpr uint32_t kNeverMisc = D3D10_DDI_RESOURCE_MISC_SHARED | D3D11_DDI_RESOURCE_MISC_DRAWINDIRECT_ARGS |
                                    D3D11_1DDI_RESOURCE_MISC_RESTRICTED_CONTENT | D3DWDDM1_3DDI_RESOURCE_MISC_TILED |
                                    D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL;
    constexpr uint32_t kNeverBinds = D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_INDEX_BUFFER |
                                     D3D10_DDI_BIND_CONSTANT_BUFFER | D3D10_DDI_BIND_STREAM_OUTPUT;
    constexpr uint32_t kBinds = D3D10_DDI_BIND_SHADER_RESOURCE | D3D10_DDI_BIND_RENDER_TARGET |
                                D3D10_DDI_BIND_DEPTH_STENCIL | D3D11_DDI_BIND_UNORDERED_ACCESS;
    const ResourceDesc& desc = resource.desc;
    return !desc.Has(kNeverMisc) && !desc.Binds(kNeverBinds) && desc.Binds(kBinds) &&
           resource.mappedSubresources == 0 && !HasOwnMemory(resource);
}

// Only a copy that replaces everything makes the one before it superfluous.
bool MayWait(const Resource& to, const Resource& from) {
    const auto shapeOf = [](const ResourceDesc& desc) {
        return std::tuple(desc.mip0.TexelWidth, desc.mip0.TexelHeight, desc.mip0.TexelDepth, desc.mipLevels,
                          desc.arraySize);
    };
    return &to != &from && shapeOf(to.desc) == shapeOf(from.desc) && MayAwaitCopies(to) && MayAwaitCopies(from);
}

}  // namespace

bool IsWorthWaiting(const Device& device, const Resource& to, const Resource& from) {
    const bool isStaging = to.desc.usage == D3D10_DDI_USAGE_STAGING || from.desc.usage == D3D10_DDI_USAGE_STAGING;
    // A copy that waits is made later, when another predicate may be set, so none waits while
    // predication is on.
    return isStaging && !device.predicationEnabled && products::kHoldCopies.Has(device.traits.productFamily);
}

bool LetCopyWait(Device& device, Resource& to, Resource& from) {
    if (!MayWait(to, from)) return false;
    // Holds both textures by reference, so the copy has to be carried out or forgotten before
    // either of them goes.
    const auto copy = [&to, &from](Device& user) { return CopyResource(user, to, from); };
    const auto waiting = std::make_shared<WaitingCopy>(copy, to);  // nothing has changed yet if there is no heap
    const std::shared_ptr<WaitingCopy> earlier = to.waitingCopy;
    // The new copy replaces all that the earlier one would write. This holds only if both have the
    // same destination: with B to C waiting, a copy from A to B must not drop it, since C still
    // needs the old contents of B. The loop below carries that one out first.
    if (earlier && earlier->IsWaiting() && &earlier->destination == &to) earlier->Forget();
    for (Resource* const resource : {&from, &to})
        if (resource->waitingCopy && Failed(CarryOutCopy(device, *resource))) return true;
    if (IsCopied(to) || IsCopied(from)) return false;  // each can have one copy that may have to wait

    to.waitingCopy = from.waitingCopy = waiting;
    device.marks.stateDirty |= MaskOf(StateGroup::Outputs) | to.boundMask | from.boundMask;
    return true;
}

// --- contents that are kept ------------------------------------------------------------------------------------------

bool KeepContents(Device& device, Resource& texture, Resource& place) {
    WaitingClear* const waiting = texture.waitingClear.get();
    if (!waiting) return false;
    // The contents are already kept. Another copy would replace them with what the layer has drawn
    // since.
    if (waiting->HoldsContents() && waiting->busy) return true;
    if (!place.waitingClear) place.waitingClear = std::make_unique<WaitingClear>();
    place.waitingClear->keptFor = &texture;
    if (Failed(CopyResource(device, place, texture))) return false;
    // Noted only after the copy has been recorded, so that a failure leaves the texture's waiting
    // clear as it was.
    waiting->clear.Change(device.commands.journal) = KeptContents{&place};
    return waiting->busy = true;
}

// Others look at a texture that is shared without asking.
bool GiveContentsBack(Device& device, Resource& texture, GivenBackTo whom) {
    WaitingClear* const waiting = texture.waitingClear.get();
    if (!waiting) return false;
    // The texture stays busy only if nobody gets it back and its contents do lie elsewhere.
    waiting->busy = waiting->HoldsContents() && whom == GivenBackTo::Nobody;
    device.marks.stateDirty |= MaskOf(StateGroup::Outputs) | texture.boundMask;
    if (whom == GivenBackTo::Everybody && texture.desc.IsShared()) CarryOutClear(device, texture);
    // Tells whether the contents are still in the other place, also after the clear was carried
    // out for a shared texture.
    return waiting->HoldsContents();
}

}  // namespace CORE
