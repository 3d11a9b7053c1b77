// Which parts of constant buffers a program finds in its registers: neighbouring vectors are one piece, so that a draw
// copies pieces.
#pragma once

#include "companions/shader_compiler.h"

#include <vector>

namespace CORE {

inline constexpr uint32_t kVectorBytes = 16;

struct ConstantPiece {
    uint32_t slot;
    uint32_t offset;  // bytes, from where the bound part begins
    uint32_t size;    // bytes, whole vectors
};

struct ConstantPieces {
    ConstantPieces() = default;
    explicit ConstantPieces(std::span<const PushedVector> vectors) : bytes(vectors.size() * kVectorBytes) {
        for (const PushedVector vector : vectors) {
            slots |= 1u << vector.slot;
            const uint32_t offset = vector.vector * kVectorBytes;
            if (!pieces.empty() && pieces.back().slot == vector.slot &&
                pieces.back().offset + pieces.back().size == offset)
                pieces.back().size += kVectorBytes;
            else
                pieces.push_back({vector.slot, offset, kVectorBytes});
        }
    }

    std::vector<ConstantPiece> pieces;
    uint32_t bytes = 0;  // of all
    uint32_t slots = 0;  // that they come from
};

}  // namespace CORE
