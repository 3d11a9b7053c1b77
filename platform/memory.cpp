#include "platform/memory.h"

#include <cinttypes>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <string>

namespace platform {
namespace {

// In the order in which a range's line names them.
enum class Right { Read, Write };

std::span<const std::byte> RangeAround(const void* address, Right right) {
    const uint64_t place = reinterpret_cast<uintptr_t>(address);
    uint64_t begin = 0, end = 0;  // of the last ranges without a gap between them
    std::ifstream ranges("/proc/self/maps");
    for (std::string line; std::getline(ranges, line);) {
        uint64_t first = 0, last = 0;
        char allowed[2] = {};
        if (std::sscanf(line.c_str(), "%" SCNx64 "-%" SCNx64 " %c%c", &first, &last, &allowed[0], &allowed[1]) != 4 ||
            allowed[static_cast<size_t>(right)] == '-')
            continue;
        if (first != end) {
            if (begin <= place && place < end) break;
            begin = first;
        }
        end = last;
    }
    if (place < begin || place >= end) return {};
    return {reinterpret_cast<const std::byte*>(static_cast<uintptr_t>(begin)), static_cast<size_t>(end - begin)};
}

bool Allows(Right right, const void* address, uint64_t size) {
    const std::span<const std::byte> range = RangeAround(address, right);
    return !range.empty() &&
           size <= static_cast<size_t>(range.data() + range.size() - static_cast<const std::byte*>(address));
}

}  // namespace

std::span<const std::byte> ReadableAround(const void* address) {
    return RangeAround(address, Right::Read);
}

bool IsReadable(const void* address, uint64_t size) {
    return Allows(Right::Read, address, size);
}

bool IsWritable(const void* address, uint64_t size) {
    return Allows(Right::Write, address, size);
}

}  // namespace platform
