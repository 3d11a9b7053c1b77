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

// The bytes that identify a shader, and their key.
struct CacheKeyRecord {
    ShaderCache::Buffer buffer;
    ShaderCache::Key key;

    void SetFromText(std::string_view text);
};

// What an application's profile asks for a single shader; the profile layer overwrites the whole record.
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

// What the core tells the profiler of a pixel shader. Modes: 0 is 32 lanes, 1 is 16, 2 is 8, 3 is none.
struct SimdShaderInfo {
    Profiler::Key key;
    bool ready = false;
    uint32_t naturalMode = 3;
    uint32_t currentMode = 3;
    float frameTimeShare = 0;
    uint32_t frameTimeState = 2;  // 0 known, 1 being measured, 2 not measured
    uint32_t minMode = 3;
    uint32_t stencilPmaMode = 2;
    uint32_t pendingStencilPmaMode = 2;
    bool recompileFlag = false;

    // No shader any more; how far frame times and the pending stencil mode have come stays.
    void Reset();
};
