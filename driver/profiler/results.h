// What the profiler keeps on disk for the next run. Each consumer has a record of its own for each shader.
#pragma once

#include "driver/profiler/shader_record.h"
#include "driver/shadercache/shader_cache.h"

namespace Profiler {

ShaderCache::Key StorageKey(const Key& shader, Consumer consumer);

struct Outcome {
    Trial trial;
    Decision decision;
    float share = 0;
    uint32_t frame = 0;  // when it was decided
};
void StoreOutcome(const ShaderCacheHandle& cache, Consumer consumer, const ShaderRecord& shader,
                  const Outcome& outcome);

// Decides the shader as another run has found out. What no experiment can have stored is passed over.
void LoadOutcome(const ShaderCacheHandle& cache, Consumer consumer, ShaderRecord& shader);

void StoreFrameTime(const ShaderCacheHandle& cache, const ShaderRecord& shader);
void LoadFrameTime(const ShaderCacheHandle& cache, ShaderRecord& shader);

}  // namespace Profiler
