/*
 * Runs loads, stores, atomics, counters and size queries on surfaces and shared memory, one lane
 * after the other. ReachMemory picks the work by the instruction's op; typed accesses go through a
 * SurfaceView by texel, the others through Reached, which turns a lane's address into a span of
 * bytes. That span may be short or empty, so reads behind the end give zero and writes there
 * vanish. A load with texture access would be treated as bytes here, so it has to go to
 * ReadTexture instead.
 */
#include "host/gpu/cores/memory_access.h"

#include "host/gpu/cores/core.h"
#include "host/gpu/cores/stage_resources.h"
#include "host/gpu/pipeline/sample_positions.h"
#include "host/shader_code/resource_info.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace host {
namespace {

using isa::Access;
using isa::Dimension;
using isa::Op;
using isa::Type;

// --- bytes -----------------------------------------------------------------------------------------------------------

// What one lane reaches of a raw or structured buffer, or of shared memory: whole dwords from its address on.
std::span<std::byte> Reached(StageResources& resources, const SurfaceStep& step, uint32_t lane) {
    const isa::Surface& surface = step.instruction.surface;
    // Held in 64 bits, so that an index times the stride can't wrap.
    uint64_t at = (*step.from[0][0])[lane];
    // Called only when the access isn't Shared, so shared memory opens no surface. Whatever isn't
    // a load, atomics included, asks for the bytes to write.
    const auto ofSurface = [&] {
        const SurfaceView& view = resources.SurfaceAt(step.entry[lane]);
        return step.instruction.op == Op::Load ? view.Bytes() : view.BytesToWrite();
    };
    std::span<std::byte> bytes = surface.access == Access::Shared ? step.shared : ofSurface();
    if (surface.access == Access::Structured) {
        const uint32_t inside = (*step.from[1][0])[lane];
        // A stride of zero ends here as well, before the division below.
        if (inside >= surface.stride) return {};
        // An incomplete last element doesn't count: 100 bytes with a stride of 12 end at 96. Index
        // 2 with offset 4 then becomes address 28.
        bytes = bytes.first(bytes.size() / surface.stride * surface.stride);
        at = at * surface.stride + inside;
    }
    // Addresses round down to a whole dword: 7 becomes 4.
    at &= ~uint64_t{3};
    return at < bytes.size() ? bytes.subspan(at) : std::span<std::byte>();
}

// Tests each dword by itself, so a load across the end keeps what is there: of 10 bytes, dwords 0
// and 1 are read and dword 2 is zero. An empty span gives zeros.
uint32_t DwordAt(std::span<const std::byte> bytes, size_t index) {
    uint32_t value = 0;
    if (bytes.size() >= 4 * index + 4) std::memcpy(&value, &bytes[4 * index], 4);
    return value;
}

// The same test as in DwordAt, but a dword that doesn't fit is dropped.
void SetDword(std::span<std::byte> bytes, size_t index, uint32_t value) {
    if (bytes.size() >= 4 * index + 4) std::memcpy(&bytes[4 * index], &value, 4);
}

// --- texels ----------------------------------------------------------------------------------------------------------

SurfaceView::Place TexelOf(const SurfaceStep& step, uint32_t lane) {
    const auto at = [&](uint32_t i) { return static_cast<int32_t>((*step.from[0][i])[lane]); };
    switch (step.instruction.surface.dimension) {
        // The second coordinate is the layer, which a Place holds in z, so y stays zero.
        case Dimension::Texture1DArray:
            return {at(0), 0, at(1)};
        case Dimension::Texture2D:
            return {at(0), at(1), 0};
        case Dimension::Texture2DArray:
        case Dimension::Texture3D:
        case Dimension::TextureCube:
        case Dimension::TextureCubeArray:
            return {at(0), at(1), at(2)};
        default:
            return {at(0), 0, 0};
    }
}

// --- instructions ----------------------------------------------------------------------------------------------------

Color Loaded(StageResources& resources, const SurfaceStep& step, uint32_t lane) {
    if (step.instruction.surface.access == Access::Typed)
        return resources.SurfaceAt(step.entry[lane]).Read(TexelOf(step, lane));
    const std::span<const std::byte> bytes = Reached(resources, step, lane);
    return {DwordAt(bytes, 0), DwordAt(bytes, 1), DwordAt(bytes, 2), DwordAt(bytes, 3)};
}

void Store(StageResources& resources, const SurfaceStep& step, uint32_t lane) {
    const Color value = step.From(2, lane);
    if (step.instruction.surface.access == Access::Typed)
        return resources.SurfaceAt(step.entry[lane]).Write(TexelOf(step, lane), value);
    const std::span<std::byte> bytes = Reached(resources, step, lane);
    // For stores, the components are a mask of one bit each, not the swizzle of two bits each that
    // SurfaceStep::Set reads. Mask 0101 writes dwords 0 and 2 at their own places and leaves dword
    // 1 as it was.
    for (uint32_t i = 0; i < 4; ++i)
        if (step.instruction.surface.components >> i & 1) SetDword(bytes, i, value[i]);
}

// Computes the new value and touches no memory. The type matters only for minimum and maximum:
// with 0xFFFFFFFF before and 1 as the value, the minimum stays 0xFFFFFFFF for Int, where it means
// -1, and becomes 1 otherwise. A failed comparison returns the old value, which the caller then
// writes back unchanged.
uint32_t Combined(const isa::Instruction& instruction, uint32_t before, uint32_t value, uint32_t expected) {
    const bool isSigned = instruction.type == Type::Int;
    const bool isLess = isSigned ? static_cast<int32_t>(value) < static_cast<int32_t>(before) : value < before;
    switch (instruction.op) {
        case Op::AtomicAnd:
            return before & value;
        case Op::AtomicOr:
            return before | value;
        case Op::AtomicXor:
            return before ^ value;
        case Op::AtomicAdd:
            return before + value;
        case Op::AtomicMinimum:
            return isLess ? value : before;
        case Op::AtomicMaximum:
            return isLess ? before : value;
        case Op::AtomicCompareExchange:
            return before == expected ? value : before;
        default:
            return value;
    }
}

// Returns what was there before the change. Lanes come one after the other, so two lanes that add
// 1 to the same 5 get 5 and 6 and leave 7.
uint32_t Exchanged(StageResources& resources, const SurfaceStep& step, uint32_t lane) {
    const isa::Instruction& instruction = step.instruction;
    const uint32_t value = (*step.from[2][0])[lane], expected = (*step.from[3][0])[lane];
    if (instruction.surface.access == Access::Typed) {
        SurfaceView& surface = resources.SurfaceAt(step.entry[lane]);
        const SurfaceView::Place place = TexelOf(step, lane);
        // Matches the path over bytes below, where an address behind the end also reads zero and
        // writes nothing.
        if (!surface.Has(place)) return 0;
        const uint32_t before = surface.ReadTexel(place)[0];
        surface.WriteTexel(place, {Combined(instruction, before, value, expected)});
        return before;
    }
    const std::span<std::byte> bytes = Reached(resources, step, lane);
    const uint32_t before = DwordAt(bytes, 0);
    SetDword(bytes, 0, Combined(instruction, before, value, expected));
    return before;
}

Color InfoOf(const SurfaceStep& step, const SurfaceView& surface, uint32_t lane) {
    const uint32_t level = (*step.from[0][0])[lane];
    // A level that the surface doesn't have gets a default Size instead of a call to SizeOf;
    // slices and levels are still passed on.
    const auto [width, height, depth] = level < surface.Levels() ? surface.SizeOf(level) : SurfaceView::Size{};
    const isa::Instruction& instruction = step.instruction;
    return isa::ResourceInfoOf(instruction.surface.dimension, instruction.type, instruction.detail,
                               {width, height, depth, surface.Slices(), surface.Levels()});
}

// The unit depends on the access: elements for structured buffers, bytes for raw ones, otherwise
// the width of level 0. So 100 bytes with a stride of 12 count as 8 elements.
uint32_t BufferSize(const SurfaceStep& step, SurfaceView& surface) {
    const auto bytes = static_cast<uint32_t>(surface.Bytes().size());
    const isa::Surface& described = step.instruction.surface;
    if (described.access == Access::Structured) return described.stride ? bytes / described.stride : 0;
    return described.access == Access::Raw || surface.IsNull() ? bytes : surface.SizeOf(0).width;
}

uint32_t SamplesOf(StageResources& resources, const StageWork& work, const SurfaceStep& step, uint32_t lane) {
    // A target's samples come from the work itself, so the lane's entry isn't looked up.
    if (step.instruction.surface.access == Access::Target) return work.TargetSamples();
    const SurfaceView& surface = resources.SurfaceAt(step.entry[lane]);
    return surface.IsNull() ? 0 : surface.Samples();
}

}  // namespace

bool ReachMemory(StageResources& resources, const StageWork& work, const SurfaceStep& step) {
    const isa::Instruction& instruction = step.instruction;
    const Op op = instruction.op;
    // Relies on the order of Op: all between Load and CounterDown belongs here, and an op added
    // between them without a case of its own would run as an atomic.
    if (op < Op::Load || op > Op::CounterDown) return false;
    for (Lanes& component : step.second.components) component.Fill(~0u);  // all of it lies in mapped memory

    ForEachBit(step.lanes, [&](uint32_t lane) {
        const bool writes = step.writers >> lane & 1;
        const auto surface = [&]() -> SurfaceView& { return resources.SurfaceAt(step.entry[lane]); };
        switch (op) {
            case Op::Load:
                return step.Set(lane, Loaded(resources, step, lane));
            case Op::Store:
                if (writes) Store(resources, step, lane);
                return;
            case Op::ResourceInfo:
                return step.Set(lane, InfoOf(step, surface(), lane));
            case Op::BufferInfo:
                return step.Set(lane, {BufferSize(step, surface())});
            case Op::SampleCount: {
                const uint32_t count = SamplesOf(resources, work, step, lane);
                const bool isFloat = instruction.type == Type::Float;
                return step.Set(lane, {isFloat ? std::bit_cast<uint32_t>(static_cast<float>(count)) : count});
            }
            case Op::SamplePosition: {
                const auto [x, y] =
                    StandardSamplePosition(SamplesOf(resources, work, step, lane), (*step.from[0][0])[lane]);
                return step.Set(lane, {std::bit_cast<uint32_t>(x), std::bit_cast<uint32_t>(y)});
            }
            case Op::CounterUp:
            case Op::CounterDown: {
                // Without the right to write, or on a null surface, the lane's destination keeps
                // its old value.
                if (!writes || surface().IsNull()) return;
                uint32_t& counter = surface().Counter();
                // Up returns the value before, down the value after the change, so both name the
                // same slot: at 3, up gives 3 and leaves 4, then down gives 3 and leaves 3.
                const uint32_t value = op == Op::CounterUp ? counter++ : --counter;
                for (Lanes& component : step.to.components) component[lane] = value;
                return;
            }
            default: {
                // A lane that may not write gets zero, and its memory isn't even read.
                const uint32_t before = writes ? Exchanged(resources, step, lane) : 0;
                for (Lanes& component : step.to.components) component[lane] = before;
            }
        }
    });
    return true;
}

}  // namespace host
