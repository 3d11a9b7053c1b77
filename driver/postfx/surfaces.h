// What an effect keeps beside each surface that may be shown. Any thread may create surfaces while others are shown.
#pragma once

#include "ddi/resource_records.h"

#include <algorithm>
#include <map>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

namespace postfx {

// Misc flags of surfaces that nothing unprotected may be copied from.
inline constexpr UINT kProtectedContents =
    D3D11_1DDI_RESOURCE_MISC_RESTRICTED_CONTENT | kResourceMiscProtected | kResourceMisc40000;

// Whose colours go beyond 1.
inline bool IsFloat(DXGI_FORMAT format) {
    constexpr DXGI_FORMAT kFormats[] = {DXGI_FORMAT_R32G32B32A32_FLOAT, DXGI_FORMAT_R32G32B32_FLOAT,
                                        DXGI_FORMAT_R16G16B16A16_FLOAT, DXGI_FORMAT_R32G32_FLOAT,
                                        DXGI_FORMAT_R11G11B10_FLOAT,    DXGI_FORMAT_R16G16_FLOAT,
                                        DXGI_FORMAT_R32_FLOAT,          DXGI_FORMAT_R16_FLOAT};
    return std::ranges::count(kFormats, format) != 0;
}

template <class Companion>
class Surfaces {
public:
    void Add(D3D10DDI_HRESOURCE surface, std::unique_ptr<Companion> companion) {
        const std::scoped_lock lock(mutex_);
        companions_.insert_or_assign(surface.pDrvPrivate, std::move(companion));
    }

    // Null for a surface without one. It stays as long as its surface.
    Companion* Find(D3D10DDI_HRESOURCE surface) {
        const std::scoped_lock lock(mutex_);
        const auto found = companions_.find(surface.pDrvPrivate);
        return found == companions_.end() ? nullptr : found->second.get();
    }

    std::unique_ptr<Companion> Take(D3D10DDI_HRESOURCE surface) {
        const std::scoped_lock lock(mutex_);
        auto node = companions_.extract(surface.pDrvPrivate);
        return node ? std::move(node.mapped()) : nullptr;
    }

    // Every surface gets the companion of the next one, as it gets the memory.
    void Rotate(std::span<const D3D10DDI_HRESOURCE> surfaces) {
        const std::scoped_lock lock(mutex_);
        const auto has = [&](D3D10DDI_HRESOURCE surface) { return companions_.contains(surface.pDrvPrivate); };
        if (!std::ranges::all_of(surfaces, has)) return;
        for (size_t i = 1; i < surfaces.size(); ++i)
            std::swap(companions_[surfaces[i - 1].pDrvPrivate], companions_[surfaces[i].pDrvPrivate]);
    }

    void Clear() {
        const std::scoped_lock lock(mutex_);
        companions_.clear();
    }

    // Keeps one for a while that has no surface any more: the display may still show what belongs to it.
    void Retire(std::unique_ptr<Companion> companion) {
        const std::scoped_lock lock(mutex_);
        retired_.push_back(std::move(companion));
    }
    void RetireAll() {
        const std::scoped_lock lock(mutex_);
        for (auto& [surface, companion] : companions_) retired_.push_back(std::move(companion));
        companions_.clear();
    }
    void DestroyRetired() {
        std::vector<std::unique_ptr<Companion>> retired;
        const std::scoped_lock lock(mutex_);
        retired.swap(retired_);
    }

private:
    std::mutex mutex_;
    std::map<void*, std::unique_ptr<Companion>> companions_;
    std::vector<std::unique_ptr<Companion>> retired_;
};

}  // namespace postfx
