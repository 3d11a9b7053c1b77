// Memory behind which nobody may read or write.
#pragma once

#include <sys/mman.h>

#include <cstddef>
#include <cstring>

class LastBytes {
public:
    LastBytes() { mprotect(pages_ + kPage, kPage, PROT_NONE); }
    ~LastBytes() { munmap(pages_, 2 * kPage); }
    LastBytes(const LastBytes&) = delete;

    const void* Put(const void* bytes, size_t size) { return std::memcpy(pages_ + kPage - size, bytes, size); }

private:
    static constexpr size_t kPage = 4096;
    std::byte* const pages_ =
        static_cast<std::byte*>(mmap(nullptr, 2 * kPage, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
};
