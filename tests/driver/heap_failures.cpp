/*
 * Replaces the test program's global operator new and delete so that chosen allocations made for
 * the driver fail while everybody else's go on. Each operator new passes its return address to
 * Allocate, which asks whom the memory is for only while a failure is planned, then counts it in
 * the plan for all threads and in the calling thread's own. The header's classes fill in these
 * plans and reset them.
 */
#include "tests/driver/heap_failures.h"

#include "companions/shader_compiler.h"
#include "host/runtime/driver_module.h"

#include <dlfcn.h>
#include <link.h>
#include <unwind.h>

#include <atomic>
#include <cstdlib>
#include <new>
#include <string_view>

namespace {

struct Plan {
    std::atomic<uint32_t> allocations = 0;  // since the last failure was planned
    std::atomic<uint32_t> failing = 0;      // the number of the first that fails; 0: none is counted
    std::atomic<bool> lasts = false;

    bool Strikes() {
        if (failing == 0) return false;
        // One atomic step gives each thread its own number, so racing threads can't both be the
        // nth.
        const uint32_t number = ++allocations;
        return lasts ? number >= failing : number == failing;
    }
};
Plan ofAll;
thread_local Plan ofThread;

// The libraries that others call in between allocate for their caller.
enum class Owner { Driver, Library, Other };

Owner OwnerOf(void* code) {
    dl_find_object found;
    if (_dl_find_object(code, &found) != 0) return Owner::Other;
    const std::string_view file = found.dlfo_link_map->l_name;
    if (file.ends_with(host::kDriverFile) || file.ends_with(kShaderCompilerLibrary)) return Owner::Driver;
    const bool isLibrary = file.find("/libstdc++") != file.npos || file.find("/libplatform") != file.npos;
    return isLibrary ? Owner::Library : Owner::Other;
}

struct Search {
    bool inLibrary = false;
    // Stays so if the walk meets nobody else, and then the allocation isn't the driver's.
    Owner caller = Owner::Library;
};

// Whoever called the libraries that the innermost frames but this file's belong to.
_Unwind_Reason_Code LookAt(_Unwind_Context* frame, void* argument) {
    Search& search = *static_cast<Search*>(argument);
    const Owner owner = OwnerOf(reinterpret_cast<void*>(_Unwind_GetIP(frame)));
    if (owner == Owner::Library) search.inLibrary = true;
    // Frames ahead of the first library are passed over: with operator new, libstdc++ and the
    // driver on the stack, the third ends the walk.
    if (owner == Owner::Library || !search.inLibrary) return _URC_NO_REASON;
    search.caller = owner;
    return _URC_END_OF_STACK;
}

bool IsForDriver(void* caller) {
    const Owner owner = OwnerOf(caller);
    if (owner != Owner::Library) return owner == Owner::Driver;
    Search search;
    _Unwind_Backtrace(LookAt, &search);
    return search.caller == Owner::Driver;
}

void* Allocate(std::size_t size, std::size_t alignment, void* caller) {
    const bool isCounted = ofAll.failing != 0 || ofThread.failing != 0;
    // The owner is asked first, so that strangers use up no number. What the first plan strikes,
    // the second doesn't count.
    if (isCounted && IsForDriver(caller) && (ofAll.Strikes() || ofThread.Strikes())) return nullptr;
    // The size is rounded up to a multiple of the alignment: 20 bytes at 16 become 35 / 16 * 16 =
    // 32.
    return std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
}

void* OrThrow(void* memory) {
    return memory ? memory : throw std::bad_alloc();
}

constexpr std::size_t kUsual = __STDCPP_DEFAULT_NEW_ALIGNMENT__;

}  // namespace

HeapFailure::HeapFailure(uint32_t nth, bool lasts) {
    ofAll.allocations = 0;
    ofAll.lasts = lasts;
    // Set last, since a number other than 0 starts the counting on every thread.
    ofAll.failing = nth;
}
HeapFailure::~HeapFailure() {
    ofAll.failing = 0;
}
bool HeapFailure::HasStruck() const {
    return ofAll.allocations >= ofAll.failing;
}
uint32_t HeapFailure::Allocations() const {
    return ofAll.allocations;
}

ThreadsAllocationFails::ThreadsAllocationFails(uint32_t nth) {
    ofThread.allocations = 0;
    ofThread.failing = nth;
}
ThreadsAllocationFails::~ThreadsAllocationFails() {
    ofThread.failing = 0;
}

// The driver's module finds these before those of the standard library.
void* operator new(std::size_t size) {
    // Taken here, because within Allocate the return address would lie in this file.
    return OrThrow(Allocate(size, kUsual, __builtin_return_address(0)));
}
void* operator new(std::size_t size, std::align_val_t alignment) {
    return OrThrow(Allocate(size, static_cast<std::size_t>(alignment), __builtin_return_address(0)));
}
void* operator new(std::size_t size, const std::nothrow_t&) noexcept {
    return Allocate(size, kUsual, __builtin_return_address(0));
}
void operator delete(void* memory) noexcept {
    std::free(memory);
}
void operator delete(void* memory, std::size_t) noexcept {
    std::free(memory);
}
void operator delete(void* memory, std::align_val_t) noexcept {
    std::free(memory);
}
void operator delete(void* memory, std::size_t, std::align_val_t) noexcept {
    std::free(memory);
}
