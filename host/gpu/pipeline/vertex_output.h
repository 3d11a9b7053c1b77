// What the last stage before the rasterizer leaves in its vertices.
#pragma once

#include "host/gpu/commands/state_codes.h"
#include "host/gpu/context.h"

namespace host {

struct VertexOutput {
    uint32_t firstAttribute = 0;    // slot
    uint32_t clips = 0, culls = 0;  // masks of the eight distances
};

inline VertexOutput LastVertexOutput(const GpuContext& gpu) {
    struct Stage {
        uint16_t code;
        uint8_t enable, output;  // dwords
    };
    constexpr Stage kStages[] = {{code::kGs, 7, 9}, {code::kDs, 7, 8}, {code::kVs, 7, 8}};
    for (const auto& [code, enable, output] : kStages) {
        const CommandDwords command = gpu.RememberedOrZero(code);
        if (!(command[enable] & 1)) continue;
        return {Bits(command[output], 26, 21) * 2, Bits(command[output], 15, 8), Bits(command[output], 7, 0)};
    }
    return {.firstAttribute = 2};
}

}  // namespace host
