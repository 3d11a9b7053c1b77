#include "platform/memory.h"

#include <cinttypes>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <string>

namespace platform {

std::span<const std::byte> ReadableAround(const void* address) {
    const uint64_t place = reinterpret_cast<uintptr_t>(address);
    uint64_t begin = 0, end = 0;  // of the last ranges without a gap between them
    std::ifstream ranges("/proc/self/maps");
    for (std::string line; std::getline(ranges, line);) {
        uint64_t first = 0, last = 0;
        char read = '-';
        if (std::sscanf(line.c_str(), "%" SCNx64 "-%" SCNx64 " %c", &first, &last, &read) != 3 || read != 'r') continue;
        if (first != end) {
            if (begin <= place && place < end) break;
            begin = first;
        }
        end = last;
    }
    if (place < begin || place >= end) return {};
    return {reinterpret_cast<const std::byte*>(static_cast<uintptr_t>(begin)), static_cast<size_t>(end - begin)};
}

}  // namespace platform
