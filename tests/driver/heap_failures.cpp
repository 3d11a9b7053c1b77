#include "tests/driver/heap_failures.h"

#include "host/runtime/driver_module.h"

#include <dlfcn.h>

#include <atomic>
#include <cstdlib>
#include <new>
#include <string_view>

namespace {

constexpr uint32_t kNever = UINT32_MAX;
std::atomic<uint32_t> allocationsLeft = kNever;

bool IsDriver(const void* code) {
    Dl_info info;
    return dladdr(code, &info) && std::string_view(info.dli_fname).ends_with(host::kDriverFile);
}

void* Allocate(std::size_t size, std::size_t alignment, const void* caller) {
    if (allocationsLeft != kNever && IsDriver(caller)) {
        if (allocationsLeft == 0) return nullptr;
        --allocationsLeft;
    }
    return std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
}

void* OrThrow(void* memory) {
    return memory ? memory : throw std::bad_alloc();
}

constexpr std::size_t kUsual = __STDCPP_DEFAULT_NEW_ALIGNMENT__;

}  // namespace

DriverHeapEnds::DriverHeapEnds(uint32_t nth) {
    allocationsLeft = nth - 1;
}
DriverHeapEnds::~DriverHeapEnds() {
    allocationsLeft = kNever;
}
bool DriverHeapEnds::HasStruck() const {
    return allocationsLeft == 0;
}

// The driver's module finds these before those of the standard library.
void* operator new(std::size_t size) {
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
