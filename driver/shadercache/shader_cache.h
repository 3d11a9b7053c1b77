// Compiled shaders on disk: found again by the next run and by other processes.
#pragma once

#include "driver/shadercache/buffer.h"
#include "driver/shadercache/keys.h"
#include "driver/shadercache/shader_records.h"

#include <cstdint>
#include <future>
#include <memory>
#include <string>

namespace ShaderCache {
class ShaderCacheFileBacked;
}

enum class ApiClient : uint32_t { Profiler = 0, D3D11 = 1, Vulkan = 2, D3D12 = 3 };

struct ShaderCacheSettings {
    enum class Eviction : uint8_t { None = 0, LeastRecentlyUsed = 1, Random = 2 };
    enum class Store : uint8_t { Compressed = 0, Raw = 1, MemoryOnly = 2 };

    bool queueCommands = false;              // stores and hints run on the cache's own thread, not on the caller's
    uint32_t maximumCacheSize = 0x10000000;  // bytes, of the file as well as of what a process keeps of it in memory
    Eviction eviction = Eviction::None;
    Store store = Store::Compressed;
    uint64_t compilerBuild = 0;   // of the library that the shaders come from (platform::Module)
    bool checkBuildStamp = true;  // a file that another build of the driver or the library wrote starts anew
    bool statistics = false;      // written to a file when the cache closes
};

// A device's hold on its cache, which all devices of the process with the same identity and client share. The first one
// decides about its settings, except that each may queue its commands or not. A handle that could not open one answers
// false to everything, at once.
class ShaderCacheHandle {
public:
    // The application is the executable's file name without folder and extension. Without a folder, files lie in the
    // user's own.
    void Open(const ShaderCache::DeviceIdentifier& device, ApiClient client, const std::u16string& application,
              const ShaderCacheSettings& settings, const std::u16string& folder = {});
    void Release();

    bool IsCacheUsable() const;  // worth asking before a key is built

    bool FindShader(const ShaderCache::Key& key, ShaderCache::Buffer& out) const;

    // Nobody needs to wait for these futures, or to keep them.
    std::future<bool> StoreShader(const ShaderCache::Key& key, ShaderCache::Buffer blob) const;
    std::future<bool> MarkForEviction(const ShaderCache::Key& key) const;
    // The shader was used. Once is enough for a run: a shader that is bound again and again remembers that it said so.
    std::future<bool> QueueForUpdate(const ShaderCache::Key& key) const;
    // Writes to the file which shaders were used and evicted; closing the cache does it, too.
    std::future<bool> MarkForUpdate() const;

private:
    template <class Command>
    std::future<bool> Send(Command command) const;

    std::shared_ptr<ShaderCache::ShaderCacheFileBacked> cache_;
    bool queuesCommands_ = false;
};
