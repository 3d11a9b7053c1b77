// What has been written and can't be read yet. Writes wait in a cache until it is flushed; the sampler goes on showing
// what lay there before until its own cache is invalidated as well.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <vector>

namespace host {

class RenderCache {
public:
    struct Bytes {
        uint64_t begin, end;
        friend bool operator==(const Bytes&, const Bytes&) = default;
    };
    // Targets with depth and stencil, and what kernels store, are flushed apart.
    enum class Writer : uint8_t { Target, Kernel };
    enum class State : uint8_t { Readable, Unflushed, Stale };

    void Note(Writer writer, Bytes written) {
        std::vector<Bytes>& unflushed = unflushed_[static_cast<size_t>(writer)];
        if (unflushed.empty() || unflushed.back() != written) unflushed.push_back(written);
    }
    State Of(Bytes bytes) const {
        return Holds(unflushed_[0], bytes) || Holds(unflushed_[1], bytes) ? State::Unflushed
               : Holds(stale_, bytes)                                     ? State::Stale
                                                                          : State::Readable;
    }
    // Whether what the other one has written there may still come over what this one is about to write.
    bool IsContested(Writer writer, Bytes bytes) const {
        return Holds(unflushed_[writer == Writer::Target ? 1 : 0], bytes);
    }
    void Flush(Writer writer) {
        std::vector<Bytes>& unflushed = unflushed_[static_cast<size_t>(writer)];
        stale_.insert(stale_.end(), unflushed.begin(), unflushed.end());
        unflushed.clear();
    }
    void Invalidate() { stale_.clear(); }

private:
    static bool Holds(const std::vector<Bytes>& all, Bytes bytes) {
        return std::ranges::any_of(all,
                                   [&](const Bytes& one) { return one.begin < bytes.end && bytes.begin < one.end; });
    }

    std::array<std::vector<Bytes>, 2> unflushed_;
    std::vector<Bytes> stale_;
};

}  // namespace host
