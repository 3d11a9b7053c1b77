// Memory, registers, predicates and what a pipe control writes.
#include "host/gpu/commands/execute.h"
#include "host/gpu/context.h"
#include "host/placement/address_space.h"

#include <algorithm>
#include <cstring>

namespace host {
namespace {

// The order matters: each value is what bits 15 to 14 of a pipe control's dword 1 hold, so
// kWriteTimestamp has to stay 3.
enum PostSync : uint32_t { kWriteNothing, kWriteImmediate, kWriteDepthCount, kWriteTimestamp };

// The dword goes into the refusal, so that it points at the part of the command that named the
// register.
const RegisterInfo& KnownRegister(const GpuContext& gpu, uint32_t offset, uint32_t dword) {
    const RegisterInfo* found = FindRegister(offset, gpu.core);
    if (!found) throw Refusal{"register " + Hex(offset) + " is none that this family's batches use", dword};
    return *found;
}

// A masked register takes its new bits from the value's low half and, from the high half, which of
// them may change. If it holds 0x6, writing 0x00030001 gives mask 0x3, keeps 0x4 and sets 0x1,
// which makes 0x5.
void WriteRegister(GpuContext& gpu, uint32_t offset, uint32_t value, uint32_t dword) {
    if (KnownRegister(gpu, offset, dword).masked) {
        const uint32_t mask = value >> 16;
        value = (gpu.registers.Get(offset) & ~mask) | (value & mask);
    }
    gpu.registers.Set(offset, value);
}

// A bit of the command says whether its address lies in the global address space.
void CheckAddressSpace(CommandDwords command, uint32_t dword, int bit, MemoryUsage access) {
    const bool wanted = IsGlobalAddress(access);
    if (Bits(command[dword], bit, bit) == wanted) return;
    throw Refusal{"bit " + std::to_string(bit) + " has to be " + std::to_string(wanted) +
                      ", the address space that the layout library gives for access " +
                      std::to_string(static_cast<int>(access)),
                  dword};
}

// Commands are ahead of the pipeline until they wait for it.
uint32_t LoadBehindWork(const GpuContext& gpu, uint64_t address, uint32_t dword) {
    // The list holds addresses of qwords, multiples of 8, while a load may want either half.
    // Rounding down makes a load from 0x1004 find the write to 0x1000.
    if (std::ranges::count(gpu.valuesOnTheirWay, address & ~uint64_t{7}))
        throw Refusal{"reads a value that the pipeline may have yet to write, since no CS stall came after it", dword};
    return gpu.Load<uint32_t>(address, dword);
}

}  // namespace

void StoreData(GpuContext& gpu, CommandDwords command) {
    const uint64_t address = AddressIn(command, 1, 2);
    // The header and two address dwords come first; everything after them is data, so the
    // command's length decides how much is stored.
    const CommandDwords data = command.subspan(3);
    const bool qword = Bits(command[0], 21, 21);
    if (Bits(command[0], 10, 10)) CheckAddressSpace(command, 0, 22, MemoryUsage::RegisterLoad);  // a clear colour
    if (qword && data.size() != 2) throw Refusal{"a qword store carries two dwords of data"};
    if (qword && address % 8) throw Refusal{"a qword store needs an address that is a multiple of 8", 1};
    // A batch may store into itself.
    std::memmove(gpu.At(address, data.size_bytes(), 1).data(), data.data(), data.size_bytes());
}

// Moves one dword, from the address in dwords 3 and 4 to that in 1 and 2. The load runs before the
// store, so a refused read leaves the destination as it was.
void CopyMemory(GpuContext& gpu, CommandDwords command) {
    for (const int bit : {21, 22}) CheckAddressSpace(command, 0, bit, MemoryUsage::MemoryCopy);
    gpu.Store(AddressIn(command, 1, 2), LoadBehindWork(gpu, AddressIn(command, 3, 2), 3), 1);
}

void LoadRegisterImmediate(GpuContext& gpu, CommandDwords command) {
    WriteRegister(gpu, command[1], command[2], 1);
}

void LoadRegister(GpuContext& gpu, CommandDwords command) {
    CheckAddressSpace(command, 0, 22, MemoryUsage::RegisterLoad);
    WriteRegister(gpu, command[1], LoadBehindWork(gpu, AddressIn(command, 2, 2), 2), 1);
}

void StoreRegister(GpuContext& gpu, CommandDwords command) {
    CheckAddressSpace(command, 0, 22, MemoryUsage::RegisterStore);
    // Called for its check alone: an unknown register is refused before anything reaches memory.
    KnownRegister(gpu, command[1], 1);
    gpu.Store(AddressIn(command, 2, 2), gpu.registers.Get(command[1]), 2);
}

// Switches obedience on or off and leaves the predicate's value as it is.
void SetPredicate(GpuContext& gpu, CommandDwords command) {
    const uint32_t mode = Bits(command[0], 1, 0);
    if (mode != 0 && mode != 3) throw Refusal{"mode 3 obeys the predicate, 0 stops that; there is no other"};
    gpu.obeysPredicate = mode == 3;
}

void EvaluatePredicate(GpuContext& gpu, CommandDwords command) {
    enum Load { kKeep = 0, kLoad = 2, kLoadInverted = 3 };
    enum Combine { kSet = 0, kAnd = 1, kOr = 2 };
    enum Compare { kSourcesEqual = 2, kDeltasEqual = 3 };
    const uint32_t load = Bits(command[0], 7, 6);
    const uint32_t combine = Bits(command[0], 4, 3);
    const uint32_t compare = Bits(command[0], 1, 0);
    if (load == 1 || combine > kOr || compare < kSourcesEqual) throw Refusal{"no such load, combination or comparison"};

    const uint64_t source0 = gpu.registers.GetWide(reg::kPredicateSource0);
    const uint64_t source1 = gpu.registers.GetWide(reg::kPredicateSource1);
    // Deltas compare how far each source moved since the last evaluation. After 10 and 100,
    // sources 15 and 105 both moved by 5, so they count as equal although they differ. Unsigned
    // subtraction keeps this right when a counter wraps.
    const bool equal =
        compare == kSourcesEqual ? source0 == source1 : source0 - gpu.previousSource0 == source1 - gpu.previousSource1;
    // This has to follow the comparison, or both deltas would be 0 and always match. It happens
    // for every load and comparison, even kKeep, so a later delta can build on this command.
    gpu.previousSource0 = source0;
    gpu.previousSource1 = source1;

    const bool before = gpu.Predicate();
    const bool result = combine == kSet ? equal : combine == kAnd ? before && equal : before || equal;
    // The inversion applies to the combined result, not to the comparison: a true predicate, kAnd
    // and unequal sources give false, which kLoadInverted stores as 1.
    if (load != kKeep) gpu.registers.Set(reg::kPredicateResult, load == kLoad ? result : !result);
}

void ControlPipe(GpuContext& gpu, CommandDwords command) {
    const uint32_t flags = command[1];
    const uint32_t write = Bits(flags, 15, 14);
    constexpr uint32_t kRenderTargetFlush = 0x1000, kDepthCacheFlush = 0x1, kDataFlush = 0x20,
                       kTextureInvalidate = 0x400, kCsStall = 0x100000;
    if (flags & kRenderTargetFlush) gpu.renderCache.Flush(RenderCache::Writer::Target);
    if (flags & kDepthCacheFlush) gpu.renderCache.Flush(RenderCache::Writer::Depth);
    if (flags & kDataFlush) gpu.renderCache.Flush(RenderCache::Writer::Kernel);
    if (flags & kTextureInvalidate) gpu.renderCache.Invalidate();
    // Clearing comes before this command's own write is listed, so a stall settles the writes of
    // earlier commands, and LoadBehindWork accepts their addresses again.
    if (flags & kCsStall) {
        gpu.renderCache.WaitForWork();
        gpu.valuesOnTheirWay.clear();
    }
    // Without a write the address dwords go unread, and bit 24 is judged by family instead of by
    // address space.
    if (write == kWriteNothing) {
        // The address type of no write: Kin11 gives the bit another meaning.
        const bool needsMark = Bits(flags, 20, 20) || Bits(flags, 2, 2), marked = Bits(flags, 24, 24);
        if (gpu.family == Family::Kin11 && needsMark && !marked)
            throw Refusal{"Kin11 sets bit 24 beside a CS stall and a state invalidate", 1};
        if (gpu.family == Family::Kin9 && marked) throw Refusal{"bit 24 without a write belongs to Kin11", 1};
        return;
    }
    CheckAddressSpace(command, 1, 24, MemoryUsage::PostSyncWrite);
    const uint64_t address = AddressIn(command, 2, 2);
    // The stored value is a qword, and LoadBehindWork finds it in the list only under an address
    // that is a multiple of 8.
    if (address % 8) throw Refusal{"a write after the flush needs an address that is a multiple of 8", 2};
    // Dword 4 is the low half: 1 there and 2 in dword 5 give 0x200000001. Widening before the
    // shift keeps the high half.
    const uint64_t value = write == kWriteImmediate    ? command[4] | uint64_t{command[5]} << 32
                           : write == kWriteDepthCount ? gpu.depthCount
                                                       : gpu.clock;
    gpu.Store(address, value, 2);
    // With a stall in the same command the value counts as arrived. Otherwise loads from this
    // qword are refused until a later pipe control stalls.
    if (!(flags & kCsStall)) gpu.valuesOnTheirWay.push_back(address);
}

}  // namespace host
