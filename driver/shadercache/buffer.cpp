/*
 * Holds bytes together with the way to release them, so that a caller's memory and its own are
 * handled alike.
 */
#include "driver/shadercache/buffer.h"

#include <algorithm>
#include <utility>

namespace ShaderCache {

Buffer::Buffer(const Buffer& other) : Buffer(other.size_) {
    std::ranges::copy(other.Bytes(), data_.get());
}

Buffer::Buffer(Buffer&& other) noexcept : data_(std::move(other.data_)), size_(std::exchange(other.size_, 0)) {}

// The argument is already a separate buffer, copied or moved, so assigning a buffer to itself
// keeps its bytes.
Buffer& Buffer::operator=(Buffer other) noexcept {
    data_ = std::move(other.data_);
    size_ = std::exchange(other.size_, 0);
    return *this;
}

void Buffer::Reset(uint32_t size, void* data, ReleaseRoutine release) {
    auto* bytes = static_cast<std::byte*>(data);
    if (bytes == nullptr) {
        bytes = size == 0 ? nullptr : new std::byte[size];
        // The caller's routine is meant for the caller's memory, not for bytes allocated here.
        release = {};
    }
    data_ = std::unique_ptr<std::byte[], Release>(bytes, Release{std::move(release)});
    size_ = size;
}

void Buffer::Resize(uint32_t size) {
    if (size > size_) {
        Buffer grown(size);
        // The copy returns where the old bytes end, and only the rest is zeroed.
        std::ranges::fill(std::ranges::copy(Bytes(), grown.data_.get()).out, grown.data_.get() + size, std::byte{});
        *this = std::move(grown);
    } else {
        // Wiped before size_ shrinks, while Bytes() still covers the tail. The allocation itself
        // stays as it is.
        std::ranges::fill(Bytes().subspan(size), std::byte{});
        size_ = size;
    }
}

bool operator==(const Buffer& a, const Buffer& b) {
    return std::ranges::equal(a.Bytes(), b.Bytes());
}

}  // namespace ShaderCache
