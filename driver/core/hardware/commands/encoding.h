// What every GPU command and state record has: its dwords. It is a value with named fields; only its Dwords() knows
// the bits.
#pragma once

#include "driver/common/bit_fields.h"
#include "driver/core/hardware/gpu_address.h"
#include "driver/core/stage.h"

#include <array>
#include <bit>
#include <concepts>
#include <utility>

namespace CORE {

template <class Command>
concept Encodable = requires(const Command& command) { command.Dwords().size(); };

// Bytes that these commands take, for the sum that a device function asks room for. A list's head and its entries
// count each by itself: SizeOf<VertexBuffers> + count * SizeOf<VertexBuffer>.
template <Encodable... Commands>
inline constexpr uint32_t SizeOf = (0u + ... + uint32_t{sizeof(std::declval<const Commands&>().Dwords())});

// Records in the dynamic-state heap lie at multiples of it, but for those that say otherwise.
inline constexpr uint32_t kStateAlignment = 64;

// Proves an encoding at compile time, dword by dword.
template <Encodable Command, std::convertible_to<uint32_t>... Expected>
consteval bool Encodes(const Command& command, Expected... expected) {
    return command.Dwords() == std::array<uint32_t, sizeof...(Expected)>{static_cast<uint32_t>(expected)...};
}

// Commands that exist once for each graphics stage differ in the sub-opcode alone. Tables are in Stage order.
using StageOpcodes = std::array<uint8_t, kGraphicsStages>;

template <StageOpcodes Opcodes>
constexpr uint32_t HeaderFor(Stage stage, uint32_t header) {
    return header | Bits<23, 16>(Opcodes[static_cast<uint32_t>(stage)]);
}

// Packs one small value for each of 32 elements, element 0 lowest.
template <uint32_t Width>
constexpr std::array<uint32_t, Width> PackElements(const std::array<uint8_t, 32>& values) {
    constexpr uint32_t kPerDword = 32 / Width;
    std::array<uint32_t, Width> packed{};
    for (uint32_t i = 0; i < values.size(); ++i) {
        packed[i / kPerDword] |= Bits<Width - 1, 0>(values[i]) << i % kPerDword * Width;
    }
    return packed;
}
static_assert(PackElements<4>({0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 7}) ==
              std::array<uint32_t, 4>{0x76543210, 0xFEDCBA98, 7, 0});

constexpr uint32_t FloatBits(float value) {
    return std::bit_cast<uint32_t>(value);
}

// Sample counts travel as their logarithm; what is no sample count of this GPU counts as 1.
constexpr uint32_t SampleCode(uint32_t samples) {
    return samples <= 16 && (samples & (samples - 1)) == 0 ? std::bit_width(samples >> 1) : 0;
}

// Scratch memory travels as n for 2^n KiB a thread; sizes between are rounded up.
constexpr uint32_t ScratchCode(uint32_t bytesPerThread) {
    return bytesPerThread <= 1024 ? 0 : std::bit_width(bytesPerThread - 1) - 10;
}
static_assert(ScratchCode(0) == 0 && ScratchCode(1024) == 0 && ScratchCode(2048) == 1 && ScratchCode(65536) == 6);

// How many lanes of a kernel run together.
enum class Simd : uint8_t { k8 = 0, k16 = 1, k32 = 2 };
constexpr uint32_t LanesOf(Simd simd) {
    return 8u << static_cast<uint32_t>(simd);
}

}  // namespace CORE
