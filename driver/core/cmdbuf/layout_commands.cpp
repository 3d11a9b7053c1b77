// The surface-layout library keeps tables of its own in GPU memory, and changes them in the order of the device's work:
// through these functions, which write one command each.
#include "driver/core/cmdbuf/layout_commands.h"

#include "driver/adapter/adapter.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/hardware/commands/pipe_control.h"

#include <span>

namespace CORE {
namespace {

constexpr uint32_t kAnswer = 1;  // always: failures go to the runtime
constexpr uint32_t kEnoughRoom = 1024;

// True means that the bytes may be written now. The quick way spares the call to MakeRoom, but
// only while 1024 bytes or more are left: with 900 left, a request for 16 goes to MakeRoom
// although it would fit.
bool MakeSpace(Device& device, uint32_t bytes) {
    const bool isThere = std::max(bytes, kEnoughRoom) <= device.commands.stream.Room();
    if (isThere) Promise(device.commands, {.commands = bytes});
    return isThere || Succeeded(MakeRoom(device, {.commands = bytes}));
}

template <Encodable... Commands>
uint32_t WriteCommands(void* device, const Commands&... commands) {
    Device& owner = *static_cast<Device*>(device);
    // Commands passed together are written together or not at all; the caller gets the same answer
    // either way.
    if (MakeSpace(owner, SizeOf<Commands...>)) owner.commands.stream.Write(commands...);
    return kAnswer;
}

// Gives a 48-bit address, rounded down to the alignment, which has to be a power of two. Low
// 0x1237, high 0x10002 and alignment 8 give 0x200001230.
constexpr GpuAddress AddressFrom(uint32_t low, uint32_t high, uint32_t alignment) {
    return GpuAddress{high & 0xFFFF} << 32 | (low & ~(alignment - 1));
}

// Registers are named by fewer bits than the command has.
constexpr Register RegisterFrom(uint32_t offset) {
    // Both masks drop the two lowest bits, so 0x2007 becomes 0x2004; the second also drops bits 23
    // and up.
    return Register{offset & ByFamily(0xFFFFFFFCu, 0x007FFFFCu)};
}

uint32_t DDI_CALL EnsureLibrarySpace(void* device) {
    Device& owner = *static_cast<Device*>(device);
    if (!MakeSpace(owner, 2 * kBarrierBytes)) return kAnswer;
    EmitBarrier(owner, Barrier::FullCacheFlush);
    EmitBarrier(owner, Barrier::ReadCacheInvalidate);
    // The barriers have used some of the room, so it is asked for again; a request for 0 bytes
    // still checks for 1024.
    MakeSpace(owner, 0);
    return kAnswer;
}

uint32_t DDI_CALL StoreDwordsByGpu(void* device, uint32_t count, uint32_t addressLow, uint32_t addressHigh,
                                   const uint32_t* values) {
    constexpr uint32_t kMostAtOnce = 512;  // the command's length field has ten bits
    CommandStream& stream = static_cast<Device*>(device)->commands.stream;
    GpuAddress address = AddressFrom(addressLow, addressHigh, sizeof(uint32_t));
    // 1300 values go out as 512, 512 and 276, with the address moving on by 2048 bytes after each
    // full part. Room is asked for part by part, and a count of 0 writes nothing.
    for (std::span rest(values, count); !rest.empty();) {
        const auto part = rest.first(std::min<size_t>(rest.size(), kMostAtOnce));
        if (!MakeSpace(*static_cast<Device*>(device), SizeOf<MiStoreDwords> + part.size_bytes() + SizeOf<MiNoop>))
            return kAnswer;
        stream.Write(MiStoreDwords{static_cast<uint32_t>(part.size()), address});
        stream.WriteReady(part);
        if (part.size() == 1) stream.Write(MiNoop{});  // no store takes less than five dwords
        address += part.size_bytes();
        rest = rest.subspan(part.size());
    }
    return kAnswer;
}

// Serves table entries as well. The halves are joined into one store: high 1 and low 2 write
// 0x100000002.
uint32_t DDI_CALL StoreQword(void* device, uint32_t addressLow, uint32_t addressHigh, uint32_t low, uint32_t high) {
    return WriteCommands(
        device, MiStoreQword{AddressFrom(addressLow, addressHigh, sizeof(uint64_t)), uint64_t{high} << 32 | low});
}

uint32_t DDI_CALL CopyDword(void* device, uint32_t destinationLow, uint32_t destinationHigh, uint32_t sourceLow,
                            uint32_t sourceHigh) {
    return WriteCommands(device, MiCopyMemMem{AddressFrom(destinationLow, destinationHigh, sizeof(uint32_t)),
                                              AddressFrom(sourceLow, sourceHigh, sizeof(uint32_t))});
}

uint32_t DDI_CALL LoadRegisters(void* device, uint32_t value0, uint32_t value1, uint32_t register0,
                                uint32_t register1) {
    return WriteCommands(device, MiLoadRegisterImm{RegisterFrom(register0), value0},
                         MiLoadRegisterImm{RegisterFrom(register1), value1});
}

// What follows has to find the new tables, so it goes to another batch.
uint32_t DDI_CALL FlushTlb(void* device, uint32_t) {
    Device& owner = *static_cast<Device*>(device);
    if (!MakeSpace(owner, SizeOf<PipeControl>)) return kAnswer;
    // The stall lets earlier work finish with the old translations before they are dropped.
    owner.commands.stream.Write(PipeControl{CsStall | TlbInvalidate});
    FlushDevice(owner);
    return kAnswer;
}

}  // namespace

HRESULT AttachToLayoutLibrary(Device& device) {
    constexpr LayoutCommandCallbacks kCallbacks = {
        .ensureSpace = EnsureLibrarySpace,
        .storeDwords = StoreDwordsByGpu,
        .storeQword = StoreQword,
        .storeTableEntry = StoreQword,
        .flushTlb = FlushTlb,
        .copyMemory = CopyDword,
        .loadRegisters = LoadRegisters,
    };
    // The callbacks cast their first argument back to Device, so what is handed over here has to
    // be a pointer to one, and the device has to stay in place while the library may call.
    device.commands.layoutDevice = device.adapter.layouts->AttachDevice(&device, kCallbacks);
    return device.commands.layoutDevice ? S_OK : E_FAIL;
}

}  // namespace CORE
