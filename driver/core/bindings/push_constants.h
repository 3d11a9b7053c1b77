// The constants that a stage finds in its registers: the driver's own, the program's, and vectors of bound constant
// buffers, in this order. Binding a program says what it wants; a draw lays it out.
#pragma once

#include "companions/shader_compiler.h"
#include "driver/core/stage.h"

#include <array>
#include <span>

namespace CORE {

struct Device;
struct SpaceNeed;

// Of the bound program. What it spans has to live for as long as that is bound. Whoever changes it marks the stage in
// StateMarks::driverConstantsDirty, or for the vectors in cbRangesDirty.
struct PushedConstants {
    std::array<uint32_t, 8> driver{};       // one register, if the program wants any of it
    uint32_t driverCount = 0;               // dwords
    std::span<const uint32_t> own;          // whole registers of 32 bytes
    std::span<const PushedVector> vectors;  // SetVectors
    uint32_t vectorSlots = 0;               // of the constant buffers that they come from

    // Of the pixel stage.
    uint64_t describedUavs = 0;  // slots whose UavParameters follow
    bool needsAny = false;       // the program must not run without constants

    void SetVectors(std::span<const PushedVector> all) {
        vectors = all;
        vectorSlots = 0;
        for (const PushedVector vector : all) vectorSlots |= 1u << vector.slot;
    }
};

// For each draw, after the constant buffers have been sent, and before room is made: vectors are copied by the CPU,
// unless the GPU gathers them itself, and the CPU may have to wait for the GPU to write them.
HRESULT PreparePushConstants(Device& device);

// The need is that of the same moment.
SpaceNeed PushConstantNeed(const Device& device);
void EmitPushConstants(Device& device);

}  // namespace CORE
