#include "host/runtime/handle_memory.h"

#include <algorithm>

namespace host {

// The block ends where the object ends, so that the address checks of the debug build see every byte beyond.
HandleMemory::HandleMemory(size_t size, size_t misalignment)
    : memory_(new std::byte[misalignment + size], {misalignment + size}), address_(memory_.get() + misalignment) {
    static_assert(__STDCPP_DEFAULT_NEW_ALIGNMENT__ >= kWantedAlignment);
    std::fill_n(memory_.get(), misalignment + size, std::byte{0xCD});
}

void HandleMemory::Overwrite::operator()(std::byte* memory) const {
    std::fill_n(memory, size, std::byte{0xDF});
    asm volatile("" : : "r"(memory) : "memory");  // or the compiler would leave that out
    delete[] memory;
}

}  // namespace host
