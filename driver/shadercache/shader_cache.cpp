#include "driver/shadercache/shader_cache.h"

#include "driver/shadercache/cache_folder.h"
#include "driver/shadercache/file_backed_cache.h"
#include "platform/process.h"

#include <map>
#include <mutex>
#include <new>
#include <utility>

using ShaderCache::ShaderCacheFileBacked;

namespace {

// One cache for each device and client, for as long as anybody holds it.
struct ShaderCacheRegistry {
    std::mutex mutex;
    std::map<std::pair<ShaderCache::DeviceIdentifier, ApiClient>, std::weak_ptr<ShaderCacheFileBacked>> caches;
};

ShaderCacheRegistry& Registry() {
    static ShaderCacheRegistry registry;
    return registry;
}

std::shared_ptr<ShaderCacheFileBacked> OpenCache(const ShaderCache::DeviceIdentifier& device, ApiClient client,
                                                 const std::u16string& application, const ShaderCacheSettings& settings,
                                                 std::u16string folder) {
    if (folder.empty()) folder = ShaderCache::FindCacheFolder().value_or(u"");
    if (folder.empty()) return nullptr;
    auto cache = std::make_shared<ShaderCacheFileBacked>(device, settings);
    return cache->Open(folder, ShaderCache::CacheFileName(device, client, application)) ? cache : nullptr;
}

}  // namespace

void ShaderCacheHandle::Open(const ShaderCache::DeviceIdentifier& device, ApiClient client,
                             const std::u16string& application, const ShaderCacheSettings& settings,
                             const std::u16string& folder) {
    if (platform::IsLocalSystem()) return;  // no user whose files these would be
    ShaderCache::Attempt([&] {
        const std::scoped_lock lock(Registry().mutex);
        auto& shared = Registry().caches[{device, client}];
        cache_ = shared.lock();
        if (!cache_) shared = cache_ = OpenCache(device, client, application, settings, folder);
        queuesCommands_ = settings.queueCommands;
        return true;
    });
}

void ShaderCacheHandle::Release() {
    cache_.reset();
}

bool ShaderCacheHandle::IsCacheUsable() const {
    return cache_ && cache_->IsAvailable();
}

bool ShaderCacheHandle::FindShader(const ShaderCache::Key& key, ShaderCache::Buffer& out) const {
    return cache_ && ShaderCache::Attempt([&] { return cache_->Find(key, out); });
}

// Without heap nobody hears of the result, which nobody needs.
template <class Command>
std::future<bool> ShaderCacheHandle::Send(Command command) const try {
    if (!cache_) return ShaderCache::ReadyFuture(false);
    return queuesCommands_ ? cache_->Queue(std::move(command))
                           : ShaderCache::ReadyFuture(ShaderCache::Attempt(command));
} catch (const std::bad_alloc&) {
    return {};
}

std::future<bool> ShaderCacheHandle::StoreShader(const ShaderCache::Key& key, ShaderCache::Buffer blob) const {
    return Send([cache = cache_.get(), key, blob = std::move(blob)] { return cache->Store(key, blob); });
}

std::future<bool> ShaderCacheHandle::MarkForEviction(const ShaderCache::Key& key) const {
    return Send([cache = cache_.get(), key] { return cache->MarkForEviction(key); });
}

std::future<bool> ShaderCacheHandle::QueueForUpdate(const ShaderCache::Key& key) const {
    return Send([cache = cache_.get(), key] { return cache->QueueForUpdate(key); });
}

std::future<bool> ShaderCacheHandle::MarkForUpdate() const {
    return Send([cache = cache_.get()] { return cache->MarkForUpdate(); });
}
