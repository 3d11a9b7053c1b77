// What shader creation keeps beside a shader, so that the cache, the profiler and the profile layer know it again.
#pragma once

#include "driver/shadercache/buffer.h"
#include "driver/shadercache/keys.h"

#include <cstdint>
#include <string>
#include <string_view>

namespace Profiler {

// A shader's key with a value of the profiler's own, by which equality doesn't ask.
struct Key : ShaderCache::Key {
    uint64_t extra = 0;

    std::string ToString() const;  // the key, ":" and the value in 16 digits

    // Throws std::invalid_argument or std::out_of_range for a text that is no key; without ":" the value is 0.
    static Key FromString(const std::string& text);
};
static_assert(sizeof(Key) == 48);

}  // namespace Profiler

// The bytes that identify a shader, and their key. The driver makes keys without keeping the bytes.
struct CacheKeyRecord {
    ShaderCache::Buffer buffer;
    ShaderCache::Key key;

    void SetFromText(std::string_view text);
};

// What an application's profile may ask for a single shader. None does yet.
struct AppShaderOverride {
    uint8_t forcedSimdWidth = 0;  // 0: the compiler's choice
    uint32_t active = 1;
    uint8_t markC = 0;
    uint8_t titleListed = 0;
    uint8_t simplePushConstants = 0;
    uint32_t slotCount = 0;
    const uint32_t* slots = nullptr;
};
static_assert(sizeof(AppShaderOverride) == 20);
