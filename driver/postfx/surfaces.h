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
    // What fill(companion) has made is there until the thread that draws destroys it, even if this fails halfway on
    // another one. Nobody finds it unless fill says that it is of use.
    void Add(D3D10DDI_HRESOURCE surface, std::unique_ptr<Companion> companion, auto fill) {
        Companion& filled = *companion;
        Place* place = nullptr;
        {
            const std::scoped_lock lock(mutex_);
            place = &places_[surface.pDrvPrivate];
            place->companion = std::move(companion);
        }
        const bool isOfUse = fill(filled);
        const std::scoped_lock lock(mutex_);
        place->isOfUse = isOfUse;
    }

    // Null for a surface without one. It stays as long as its surface.
    Companion* Find(D3D10DDI_HRESOURCE surface) {
        const std::scoped_lock lock(mutex_);
        const auto found = places_.find(surface.pDrvPrivate);
        return found != places_.end() && found->second.isOfUse ? found->second.companion.get() : nullptr;
    }

    std::unique_ptr<Companion> Take(D3D10DDI_HRESOURCE surface) {
        const std::scoped_lock lock(mutex_);
        auto node = places_.extract(surface.pDrvPrivate);
        return node ? std::move(node.mapped().companion) : nullptr;
    }

    // Every surface gets the companion of the next one, as it gets the memory.
    void Rotate(std::span<const D3D10DDI_HRESOURCE> surfaces) {
        const std::scoped_lock lock(mutex_);
        for (size_t i = 1; i < surfaces.size(); ++i) {
            void* const keys[] = {surfaces[i - 1].pDrvPrivate, surfaces[i].pDrvPrivate};
            auto one = places_.extract(keys[0]), other = places_.extract(keys[1]);
            if (one) one.key() = keys[1];
            if (other) other.key() = keys[0];
            places_.insert(std::move(one));
            places_.insert(std::move(other));
        }
    }

    void Clear() {
        const std::scoped_lock lock(mutex_);
        places_.clear();
    }

    // Keeps one for a while that has no surface any more: the display may still show what belongs to it.
    void Retire(std::unique_ptr<Companion> companion) {
        const std::scoped_lock lock(mutex_);
        retired_.push_back(std::move(companion));
    }
    // But for those that are still being filled.
    void RetireAll() {
        const std::scoped_lock lock(mutex_);
        for (auto next = places_.begin(); next != places_.end();) {
            const auto entry = next++;
            if (!entry->second.isOfUse) continue;
            retired_.push_back(std::move(entry->second.companion));
            places_.erase(entry);
        }
    }
    void DestroyRetired() {
        std::vector<std::unique_ptr<Companion>> retired;
        const std::scoped_lock lock(mutex_);
        retired.swap(retired_);
    }

private:
    struct Place {
        std::unique_ptr<Companion> companion;
        bool isOfUse = false;
    };

    std::mutex mutex_;
    std::map<void*, Place> places_;
    std::vector<std::unique_ptr<Companion>> retired_;
};

}  // namespace postfx
