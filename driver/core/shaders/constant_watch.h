// Finds out, while an application draws the first frames with a shader, which of the constants that decide its branches
// keep their values. Only those are worth programs that have them compiled in.
#pragma once

#include "companions/shader_compiler.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>
#include <vector>

namespace CORE {

struct ConstantRules {
    uint32_t frames = 8;            // after which it is decided
    uint32_t framesWithValue = 5;   // that a value needs among them,
    uint32_t calmFrames = 5;        // and those in which the constant changes rarely
    size_t mostCombinations = 12;   // of values: with more of them, none is worth a program
    uint32_t mostLooks = ~0u;       // in a frame, once it is decided
    uint32_t leastSaving = kNever;  // instructions that knowing the constant spares

    static constexpr uint32_t kNever = ~0u;
};

class ConstantWatch {
public:
    ConstantWatch(const ConstantRules& rules, std::span<const WatchedConstant> constants);

    // The slots of the buffers that it looks at; none once nothing is worth it.
    uint32_t Slots() const;
    bool HasSeen(uint32_t frame) const { return frame == frame_; }

    // For every draw that may have other constants than the one before: those that it shall have compiled in. `valueOf`
    // a constant is nothing where the CPU can't know it.
    template <class ValueOf>
    std::span<const KnownConstant> Look(uint32_t frame, const ValueOf& valueOf) {
        Begin(frame);
        for (Watched& watched : watched_) {
            const std::optional<uint32_t> value = valueOf(watched.buffer, watched.dword);
            if (!value) continue;
            if (!isDecided_)
                watched.Note(*value, frame);
            else if (watched.Has(*value))
                known_.push_back({watched.buffer, watched.dword, *value});
        }
        return Finish();
    }
    // For whoever looks again for the same draw: frames are judged by their draws.
    void TakeLookBack() { --looks_; }

private:
    struct Value {
        uint32_t value, lastFrame, frames;
    };
    struct Watched {
        uint32_t buffer, dword;
        std::array<Value, 5> values{};
        size_t valueCount = 0;  // more than there is room for: it has too many
        uint32_t lastValue = 0;
        bool hasValue = false;  // in this frame
        uint32_t changes = 0;   // in this frame
        uint32_t calmFrames = 0;

        std::span<const Value> Values() const { return std::span(values).first(std::min(valueCount, values.size())); }
        bool Has(uint32_t value) const { return std::ranges::count(Values(), value, &Value::value) != 0; }
        void Note(uint32_t value, uint32_t frame);
        void EndFrame(uint32_t looks);
        bool Decide(const ConstantRules& rules);
    };

    void Begin(uint32_t frame);
    void EndFrame();
    std::span<const KnownConstant> Finish();
    void GiveUp() { watched_.clear(); }

    const ConstantRules rules_;
    std::vector<Watched> watched_;
    std::vector<KnownConstant> known_;
    std::vector<uint64_t> combinations_;  // hashes of those that were known together
    uint32_t frame_ = ~0u;
    uint32_t looks_ = 0;  // in this frame
    uint32_t frames_ = 0;
    bool isDecided_ = false;
};

}  // namespace CORE
