#include "driver/shadercache/shader_records.h"

#include <algorithm>

namespace Profiler {

std::string Key::ToString() const {
    return ShaderCache::Key::ToString() + ":" + ShaderCache::Hash64{extra}.ToString();
}

Key Key::FromString(const std::string& text) {
    const size_t colon = text.find(':');
    Key key{ShaderCache::Key::FromString(std::string_view(text).substr(0, colon)), 0};
    if (colon != std::string::npos) key.extra = std::stoull(text.substr(colon + 1), nullptr, 16);
    return key;
}

}  // namespace Profiler

void CacheKeyRecord::SetFromText(std::string_view text) {
    buffer.Reset(static_cast<uint32_t>(text.size()));
    std::ranges::copy(std::as_bytes(std::span(text)), buffer.Bytes().begin());
    key = ShaderCache::Key(text.data(), text.size());
}
