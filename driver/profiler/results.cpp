/*
 * Keeps what was found out about shaders in the shader cache and brings it back for new records.
 * Each kind of result has a fixed struct that is copied byte for byte, so the order and sizes of
 * its members are the stored format, which the asserts pin. Storing and finding share StorageKey,
 * which puts the consumer into the name, so that one shader can have an entry for each. An entry
 * of the wrong size or with an impossible mode leaves the record as it was.
 */
#include "driver/profiler/results.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <optional>
#include <utility>

namespace Profiler {
namespace {

// --- the files' own forms ------------------------------------------------------------------------------------------

template <size_t modes>
struct StoredOutcome {
    static constexpr size_t kModes = modes;

    uint32_t frame = 0;
    float share = 0;
    std::array<float, modes> means{};
    std::array<float, modes> deviations{};
    std::array<uint32_t, modes> frames{};
    uint32_t chosen = kNoMode;
    uint32_t natural = kNoMode;

    StoredOutcome() = default;
    explicit StoredOutcome(const Outcome& outcome)
        : frame(outcome.frame), share(outcome.share), chosen(outcome.decision.mode), natural(outcome.trial.natural) {
        // The trial must have an entry for each mode stored here. One without frames keeps its
        // zeros, and SpreadOf gets no empty list.
        for (size_t mode = 0; mode < modes; ++mode) {
            const std::vector<uint64_t>& measured = outcome.trial.modes[mode].frames;
            if (measured.empty()) continue;
            const Spread spread = SpreadOf(measured);
            means[mode] = spread.mean;
            deviations[mode] = spread.deviation;
            frames[mode] = static_cast<uint32_t>(measured.size());
        }
    }
};

struct StoredWidth {
    Consumer consumer{};
    uint32_t reserved = 0;
    uint64_t hash = 0;
    uint64_t extra = 0;
    StoredOutcome<3> outcome;
    uint8_t compilerNote = 0;
    // Named, so that no unset bytes get into the cache.
    std::array<uint8_t, 3> padding{};
};
// 24 bytes come before the outcome. In it, frame, share and three arrays of 12 bytes take 44,
// which puts chosen at 68.
static_assert(sizeof(StoredWidth) == 80 && offsetof(StoredWidth, outcome.chosen) == 68);

struct StoredStencil {
    Consumer consumer{};
    uint32_t reserved = 0;
    uint64_t extra = 0;
    StoredOutcome<2> outcome;
};
static_assert(sizeof(StoredStencil) == 56 && offsetof(StoredStencil, outcome.chosen) == 48);

struct StoredFrameTime {
    Consumer consumer{};
    uint32_t reserved = 0;
    uint64_t hash = 0;
    FrameTime time;
    uint32_t isKnown = 1;
    uint32_t padding = 0;
};
static_assert(sizeof(StoredFrameTime) == 40 && offsetof(StoredFrameTime, time) == 16);

template <class Stored>
std::optional<Stored> Find(const ShaderCacheHandle& cache, const ShaderRecord& shader, Consumer consumer) {
    ShaderCache::Buffer found;
    if (!cache.FindShader(StorageKey(shader.key, consumer), found) || found.GetSize() != sizeof(Stored)) return {};
    return ShaderCache::ReadRecord<Stored>(found.Bytes());
}

template <class Stored>
void Store(const ShaderCacheHandle& cache, const ShaderRecord& shader, const Stored& record) {
    ShaderCache::Buffer buffer(sizeof record);
    std::memcpy(buffer.GetData(), &record, sizeof record);
    // The name comes from record.consumer, so whoever fills a record has to set it.
    cache.StoreShader(StorageKey(shader.key, record.consumer), std::move(buffer));
}

template <class Stored>
std::optional<Stored> FindOutcome(const ShaderCacheHandle& cache, Consumer consumer, const ShaderRecord& shader) {
    auto stored = Find<Stored>(cache, shader, consumer);
    // The larger of the two checks both: with two modes, chosen 1 and natural 2 are refused, since
    // 2 >= 2. Decide thus gets no stored mode that is out of range.
    if (stored && std::max(stored->outcome.chosen, stored->outcome.natural) >= stored->outcome.kModes) stored.reset();
    return stored;
}

}  // namespace

ShaderCache::Key StorageKey(const Key& shader, Consumer consumer) {
    struct Name {
        Key shader;
        Consumer consumer;
    };
    // The name is made from the struct's bytes. If Key or Consumer changed in size, entries stored
    // earlier would no longer be found.
    static_assert(sizeof(Name) == 52);
    const Name name{shader, consumer};
    return {&name, sizeof name};
}

void StoreOutcome(const ShaderCacheHandle& cache, Consumer consumer, const ShaderRecord& shader,
                  const Outcome& outcome) {
    // All other consumers share the form with three modes. LoadOutcome must split them the same
    // way, or the sizes would not match.
    if (consumer == Consumer::Stencil)
        return Store(
            cache, shader,
            StoredStencil{.consumer = consumer, .extra = shader.key.extra, .outcome = StoredOutcome<2>(outcome)});
    Store(cache, shader,
          StoredWidth{.consumer = consumer,
                      .hash = shader.key.hash64.value,
                      .extra = shader.key.extra,
                      .outcome = StoredOutcome<3>(outcome),
                      .compilerNote = shader.compilerNote});
}

void LoadOutcome(const ShaderCacheHandle& cache, Consumer consumer, ShaderRecord& shader) {
    if (consumer == Consumer::Stencil) {
        if (const auto stored = FindOutcome<StoredStencil>(cache, consumer, shader))
            shader.Decide(stored->outcome.chosen, consumer);
    } else if (const auto stored = FindOutcome<StoredWidth>(cache, consumer, shader)) {
        // Only the decision and the note come back. Means, deviations and frame counts are not
        // read into the record.
        shader.Decide(stored->outcome.chosen, consumer);
        shader.compilerNote = stored->compilerNote != 0;
    }
}

void StoreFrameTime(const ShaderCacheHandle& cache, const ShaderRecord& shader) {
    Store(cache, shader,
          StoredFrameTime{
              .consumer = Consumer::FrameTimes, .hash = shader.key.hash64.value, .time = shader.times.frameTime});
}

void LoadFrameTime(const ShaderCacheHandle& cache, ShaderRecord& shader) {
    const auto stored = Find<StoredFrameTime>(cache, shader, Consumer::FrameTimes);
    if (!stored) return;
    shader.times.frameTime = stored->time;
    shader.times.isKnown = true;
    // With the time known, this consumer has nothing left to measure, as in RecordTable::Rank.
    shader.DropInterest(Consumer::FrameTimes);
}

}  // namespace Profiler
