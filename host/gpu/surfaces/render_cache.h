// What has been drawn and not yet flushed: the sampler would read what lay there before.
#pragma once

#include <algorithm>
#include <cstdint>
#include <vector>

namespace host {

class RenderCache {
public:
    struct Bytes {
        uint64_t begin, end;
        friend bool operator==(const Bytes&, const Bytes&) = default;
    };

    void Note(Bytes drawn) {
        if (drawn_.empty() || drawn_.back() != drawn) drawn_.push_back(drawn);
    }
    bool Holds(Bytes bytes) const {
        return std::ranges::any_of(
            drawn_, [&](const Bytes& drawn) { return drawn.begin < bytes.end && bytes.begin < drawn.end; });
    }
    void Flush() { drawn_.clear(); }

private:
    std::vector<Bytes> drawn_;
};

}  // namespace host
