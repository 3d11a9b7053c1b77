/*
 * Swaps the memory records of two matching textures on the CPU, in place of a copy by the GPU.
 * MoveTexels rules out pairs that can't trade, then settles what is recorded or waiting while both
 * still have their old memory. Only then does MemoryExchanges swap them and note itself in the
 * batch's journal, so that a refusal can undo it.
 */
#include "driver/core/resources/memory_exchange.h"

#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/device/device.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/passes/pass_in_force.h"

#include <algorithm>
#include <cstring>

namespace CORE {
namespace {

// The runtime takes memory back with the resource for which it was made.
bool MayGiveMemory(const Resource& resource) {
    const GpuAllocation& memory = resource.main;
    // With memory per array slice, `main` is empty and the first test fails. If mapped, the CPU
    // would go on writing to what is now the other's memory.
    return memory.hAllocation && !memory.belongsToResource && !resource.desc.IsBuffer() && !resource.depth &&
           resource.desc.usage == D3D10_DDI_USAGE_DEFAULT && resource.mappedSubresources == 0 && !KeepsMemory(resource);
}

// The library lays equal requests out alike.
bool AreAlike(const Resource& one, const Resource& other) {
    return one.desc.format == other.desc.format && !one.auxRecord == !other.auxRecord &&
           std::memcmp(&one.Layout().request, &other.Layout().request, sizeof(LayoutRequest)) == 0;
}

// All that is known of the memory goes with it.
void Exchange(Device& device, Resource& one, Resource& other) {
    std::swap(one.main, other.main);
    std::swap(one.auxRecord, other.auxRecord);
    std::swap(one.readFormat, other.readFormat);
    std::swap(one.onlyTexel, other.onlyTexel);
    device.marks.stateDirty |= one.boundMask | other.boundMask;
    device.lastPass.waitedFor = {};
}

}  // namespace

void MemoryExchanges::Make(Resource& one, Resource& other) {
    made_.emplace_back(&one, &other);
    device_.commands.journal.Note(*this);
    Exchange(device_, one, other);
}

bool MemoryExchanges::Has(const Resource& resource) const {
    return std::ranges::any_of(made_,
                               [&](const auto& pair) { return pair.first == &resource || pair.second == &resource; });
}

void MemoryExchanges::TakeBack() {
    // Newest first, since a texture may be in several pairs: after A with B and then B with C,
    // only undoing B with C first gives all three their own.
    for (; !made_.empty(); made_.pop_back()) Exchange(device_, *made_.back().first, *made_.back().second);
}

bool MoveTexels(Device& device, Resource& to, Resource& from) {
    if (&to == &from || device.predicationEnabled || !MayGiveMemory(to) || !MayGiveMemory(from) || !AreAlike(to, from))
        return false;
    ReplayRecordedCalls(device);
    // A clear left waiting stays with its resource, and would later wipe the texels just moved
    // into `to`.
    for (Resource* const resource : {&from, &to})
        if (Failed(PrepareResourceForUse(device, *resource))) return false;
    if (!device.exchanges) device.exchanges = std::make_unique<MemoryExchanges>(device);
    device.exchanges->Make(to, from);
    return true;
}

}  // namespace CORE
