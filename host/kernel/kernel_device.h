// One device at the kernel driver: what the driver asks for through the kernel-thunk callbacks, and what it left
// behind.
#pragma once

#include "ddi/kernel_callbacks.h"
#include "host/kernel/handed_out.h"
#include "host/kernel/kernel.h"
#include "host/kernel/memory.h"
#include "host/kernel/memory_manager.h"
#include "host/kernel/presentation.h"
#include "host/kernel/scheduler.h"

#include <atomic>
#include <cstddef>
#include <functional>
#include <iosfwd>
#include <span>
#include <vector>

namespace host {

// What a device holds at the kernel driver. Locks and addresses end with their allocation.
struct Holdings {
    size_t resources = 0;
    size_t allocations = 0;
    size_t addresses = 0;
    size_t locks = 0;
    size_t fences = 0;
    size_t pagingQueues = 0;
    size_t contexts = 0;
    friend bool operator==(const Holdings&, const Holdings&) = default;
};
std::ostream& operator<<(std::ostream& out, const Holdings& holdings);

class KernelDevice : public HandedOut<KernelDevice> {
public:
    explicit KernelDevice(Kernel& kernel);
    ~KernelDevice();  // reports what the driver still holds

    // What the runtime hands to the driver with this object's handle.
    static const D3DDDI_DEVICECALLBACKS kCallbacks;
    static const DXGI_DDI_BASE_CALLBACKS kDxgiCallbacks;

    // --- for tests -------------------------------------------------------------------------------------------------

    Holdings Held() const;
    // Runs what was submitted, as far as it can go.
    void RunGpu();
    // As after a fault: every fence shows all ones, and the driver can only wait and release.
    void Remove();
    // What was presented since the last call, and what presenting answers from now on.
    std::vector<Present> TakePresents();
    void SetPresentResult(HRESULT result);
    // Registers and statistics of the first context; null before there is one.
    Gpu* FirstGpu() { return scheduler_.FirstGpu(); }

    // --- for the runtime -------------------------------------------------------------------------------------------

    // Has the driver carry out what it was called for so far. Set by the runtime for as long as there is a device.
    std::function<void()> catchUp;

    // Whether the driver may only be passing on what was refused to it.
    bool HasRefusedWith(HRESULT result) const;

    // For the core layer, which makes contexts for the driver.
    HRESULT CreateContext(D3DDDICB_CREATECONTEXTVIRTUAL* arguments);

    // The memory that a resource has now, and any. Null where there is none.
    std::shared_ptr<Storage> MemoryOf(RuntimeHandle resource) const;
    std::shared_ptr<Storage> MemoryOf(D3DKMT_HANDLE allocation) const;
    // What the kernel driver keeps of a shared resource, for another device that opens it.
    MemoryManager::SharedMemory Share(RuntimeHandle resource) const;
    std::vector<D3DKMT_HANDLE> Open(const MemoryManager::SharedMemory& memory, RuntimeHandle resource);
    // When the driver couldn't open it.
    void Close(RuntimeHandle resource);
    // The memory of each resource goes to the one before, that of the first to the last.
    void Rotate(std::span<const RuntimeHandle> resources);
    // The driver may keep the memory for a while.
    void NoteDestroyed(RuntimeHandle resource);

private:
    friend struct KernelEntry;

    // A callback that takes a context. It is a fault where the thread that draws doesn't make it, or makes another one.
    class ContextCall;

    std::unique_lock<std::mutex> LockAfterCatchUp() const;

    Kernel& kernel_;
    KernelState& state_;
    AddressSpace addresses_;
    Scheduler scheduler_;
    MemoryManager memory_;
    std::atomic<uint32_t> contextCalls_ = 0;  // that are going on
    std::vector<Present> presents_;
    HRESULT presentResult_ = S_OK;
};

}  // namespace host
