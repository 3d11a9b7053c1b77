#include "driver/shadercache/shader_cache.h"

namespace ShaderCache {
class FileBackedCache {};
}  // namespace ShaderCache

namespace {

std::future<bool> Ready(bool result) {
    std::promise<bool> promise;
    promise.set_value(result);
    return promise.get_future();
}

}  // namespace

void ShaderCacheHandle::Open(const ShaderCache::DeviceIdentifier&, ApiClient, const std::u16string&,
                             const ShaderCacheSettings&) {}
void ShaderCacheHandle::Release() {
    cache_.reset();
}

bool ShaderCacheHandle::IsCacheUsable() const {
    return false;
}
bool ShaderCacheHandle::FindShader(const ShaderCache::Key&, ShaderCache::Buffer&) const {
    return false;
}
std::future<bool> ShaderCacheHandle::StoreShader(const ShaderCache::Key&, ShaderCache::Buffer) const {
    return Ready(false);
}
std::future<bool> ShaderCacheHandle::MarkForEviction(const ShaderCache::Key&) const {
    return Ready(false);
}
std::future<bool> ShaderCacheHandle::QueueForUpdate(const ShaderCache::Key&) const {
    return Ready(false);
}
std::future<bool> ShaderCacheHandle::MarkForUpdate() const {
    return Ready(false);
}
