// What every GPU command has: its dwords. A command is a value with named fields; only its Dwords() knows the bits.
#pragma once

#include "driver/common/bit_fields.h"
#include "driver/core/gpu_address.h"
#include "driver/core/stage.h"

#include <array>
#include <bit>
#include <concepts>
#include <utility>

namespace CORE {

template <class Command>
concept Encodable = requires(const Command& command) {
    command.Dwords().size();
};

// Bytes that these commands take, for the sum that a device function asks room for. A list's head and its entries
// count each by itself: SizeOf<VertexBuffers> + count * SizeOf<VertexBuffer>.
template <Encodable... Commands>
inline constexpr uint32_t SizeOf = (0u + ... + uint32_t{sizeof(std::declval<const Commands&>().Dwords())});

// Proves an encoding at compile time, dword by dword.
template <Encodable Command, std::convertible_to<uint32_t>... Expected>
consteval bool Encodes(const Command& command, Expected... expected) {
    return command.Dwords() == std::array<uint32_t, sizeof...(Expected)>{static_cast<uint32_t>(expected)...};
}

// Commands that exist once for each graphics stage differ in the sub-opcode alone. Tables are in Stage order.
using StageOpcodes = std::array<uint8_t, kGraphicsStages>;

constexpr uint32_t HeaderFor(Stage stage, uint32_t header, const StageOpcodes& opcodes) {
    return header | Bits<23, 16>(opcodes[static_cast<uint32_t>(stage)]);
}

constexpr uint32_t FloatBits(float value) {
    return std::bit_cast<uint32_t>(value);
}

}  // namespace CORE
