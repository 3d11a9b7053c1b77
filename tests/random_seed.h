// Random tests take another seed each time, and print it. SEED in the environment repeats a run.
#pragma once

#include <cstdint>
#include <cstdlib>
#include <random>
#include <string>

inline uint32_t RandomSeed() {
    const char* const wanted = std::getenv("SEED");
    return wanted ? static_cast<uint32_t>(std::stoul(wanted)) : std::random_device()();
}
