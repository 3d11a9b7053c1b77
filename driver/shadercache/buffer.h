// The bytes of a compiled shader, on their way into the cache or out of it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>

namespace ShaderCache {

class Buffer {
public:
    using ReleaseRoutine = std::function<void(void*)>;

    Buffer() = default;
    explicit Buffer(uint32_t size) { Reset(size); }
    Buffer(void* data, uint32_t size, ReleaseRoutine release) { Reset(size, data, std::move(release)); }
    Buffer(const Buffer& other);
    Buffer(Buffer&& other) noexcept;
    Buffer& operator=(Buffer other) noexcept;

    // Adopts the data, which go back through the release routine; without data, takes memory of its own, not cleared.
    void Reset(uint32_t size, void* data = nullptr, ReleaseRoutine release = {});
    void Resize(uint32_t size);  // keeps what fits and clears the rest

    void* GetData() { return data_.get(); }
    const void* GetData() const { return data_.get(); }
    uint32_t GetSize() const { return size_; }
    std::span<std::byte> Bytes() { return {data_.get(), size_}; }
    std::span<const std::byte> Bytes() const { return {data_.get(), size_}; }

    friend bool operator==(const Buffer& a, const Buffer& b);

private:
    struct Release {
        ReleaseRoutine routine;
        void operator()(std::byte* data) const { routine ? routine(data) : delete[] data; }
    };
    std::unique_ptr<std::byte[], Release> data_;
    uint32_t size_ = 0;
};

}  // namespace ShaderCache
