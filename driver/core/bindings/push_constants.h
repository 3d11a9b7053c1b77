// The constants that a stage finds in its registers: the driver's own, the program's, and vectors of bound constant
// buffers, in this order. Binding a program says what it wants; a draw lays it out.
#pragma once

#include "driver/core/shaders/stages/constant_pieces.h"
#include "driver/core/stage.h"

#include <array>
#include <span>

namespace CORE {

struct Device;
struct SpaceNeed;

// Of the bound program. What it spans has to live for as long as that is bound. Whoever changes it marks the stage in
// StateMarks::driverConstantsDirty, or for the vectors in cbRangesDirty.
struct PushedConstants {
    bool hasSampleCount = false;    // the driver's own, of the targets: in a register for itself
    std::span<const uint32_t> own;  // whole registers of 32 bytes

    std::span<const PushedVector> vectors;   // as the GPU gathers them,
    const ConstantPieces* pieces = nullptr;  // and as the CPU copies them; null: none

    // Of the pixel stage.
    uint64_t describedUavs = 0;  // slots whose UavParameters follow
    bool needsAny = false;       // the program must not run without constants

    bool areOnlyCopied = false;  // vectors, and nothing else of all this

    uint32_t VectorBytes() const { return pieces ? pieces->bytes : 0; }
    uint32_t VectorSlots() const { return pieces ? pieces->slots : 0; }  // of the constant buffers that they come from
};

// For draws (draw_bindings.h). Vectors are copied by the CPU, unless the GPU gathers them itself: PrepareConstants
// comes first. The need is that of whatever buffers are bound.
SpaceNeed PushConstantNeed(const Device& device, Stage stage);
template <Stage stage>
void EmitPushConstants(Device& device);

// The same for a stage some of whose vectors the GPU has still to write: it copies these itself, if there aren't more.
uint32_t MostLateBytes(const Device& device);
inline constexpr uint32_t kLateConstantBytes = 2304;  // of commands, beside the other need
void EmitLateConstants(Device& device, Stage stage);

}  // namespace CORE
