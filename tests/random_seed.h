// Random tests take another seed each time, and print it, even when they don't come to their end. SEED in the
// environment repeats a run.
#pragma once

#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>

inline uint32_t RandomSeed() {
    const char* const wanted = std::getenv("SEED");
    const uint32_t seed = wanted ? static_cast<uint32_t>(std::stoul(wanted)) : std::random_device()();
    std::printf("SEED=%u\n", seed);
    std::fflush(stdout);
    return seed;
}
