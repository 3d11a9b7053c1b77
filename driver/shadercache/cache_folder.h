// Where cache files lie and what they are called.
#pragma once

#include "driver/shadercache/shader_cache.h"

#include <optional>
#include <string>

namespace ShaderCache {

// The user's folder for all cache files; nothing without one.
std::optional<std::u16string> FindCacheFolder();

// Each device, application and client has a file of its own.
std::u16string CacheFileName(const DeviceIdentifier& device, ApiClient client, const std::u16string& application);

// Removes the files that were used longest ago when all together take too much, except those that are in use.
// False when they still take too much afterwards.
bool PruneCacheFolder(const std::u16string& folder);

}  // namespace ShaderCache
