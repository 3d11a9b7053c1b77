// What has been written and can't be read yet. Writes wait in a cache until it is flushed; the sampler goes on showing
// what lay there before until its own cache is invalidated as well.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <span>
#include <vector>

namespace host {

class RenderCache {
public:
    struct Bytes {
        uint64_t begin, end;
        friend bool operator==(const Bytes&, const Bytes&) = default;
    };
    // Each has a cache of its own.
    enum class Writer : uint8_t { Target, Depth, Kernel };
    enum class State : uint8_t { Readable, Unflushed, Stale };

    void Note(Writer writer, Bytes written) {
        Add(unflushed_[static_cast<size_t>(writer)], written);
        if (writer == Writer::Kernel) Add(stores_, written, earlierStores_);
    }
    State Of(Bytes bytes) const {
        const bool isUnflushed = std::ranges::any_of(unflushed_, [&](const auto& all) { return Holds(all, bytes); });
        return isUnflushed ? State::Unflushed : Holds(stale_, bytes) ? State::Stale : State::Readable;
    }
    // Whether another writer may still write over it, or has what this one would have to see.
    bool IsContested(Writer writer, Bytes bytes) const {
        for (size_t i = 0; i < unflushed_.size(); ++i)
            if (i != static_cast<size_t>(writer) && Holds(unflushed_[i], bytes)) return true;
        return false;
    }
    void Flush(Writer writer) {
        std::vector<Bytes>& unflushed = unflushed_[static_cast<size_t>(writer)];
        stale_.insert(stale_.end(), unflushed.begin(), unflushed.end());
        unflushed.clear();
    }
    void Invalidate() { stale_.clear(); }

    // Kernels run beside those of earlier work, until something waits for that.
    void BeginWork() { earlierStores_ = stores_.size(); }
    void WaitForWork() {
        stores_.clear();
        earlierStores_ = 0;
    }
    bool IsBeingStored(Bytes bytes) const { return Holds(std::span(stores_).first(earlierStores_), bytes); }

private:
    // Most is written again and again.
    static void Add(std::vector<Bytes>& all, Bytes written, size_t first = 0) {
        if (all.size() == first || all.back() != written) all.push_back(written);
    }
    static bool Holds(std::span<const Bytes> all, Bytes bytes) {
        return std::ranges::any_of(all,
                                   [&](const Bytes& one) { return one.begin < bytes.end && bytes.begin < one.end; });
    }

    std::array<std::vector<Bytes>, 3> unflushed_;
    std::vector<Bytes> stale_;
    std::vector<Bytes> stores_;  // of kernels, since something waited for them
    size_t earlierStores_ = 0;   // so many of them by others than those that run now
};

}  // namespace host
