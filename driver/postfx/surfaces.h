// What an effect keeps beside each surface that may be shown. Any thread may create surfaces while others are shown.
#pragma once

#include "ddi/types.h"

#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace postfx {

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
