/*
 * Translates stream output declarations into the rows, strides and read lengths of the commands.
 * IsUsable has to accept the arguments before EncodeStreamOutput sees them, because their stream
 * numbers index arrays there without another check. SourceOf finds the place of each register,
 * which differs between a geometry program's own output and vertices passed on from the previous
 * stage.
 */
#include "driver/core/shaders/stream_output_state.h"

#include <algorithm>

namespace CORE {
namespace {

using Entry = D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY;
using StreamSource = CompiledGeometryProgram::StreamSource;

constexpr size_t kMostEntries = 128;        // of a stream
constexpr uint32_t kHole = UINT32_MAX;      // as a register: nothing is written, the buffer only advances
constexpr uint32_t kNoStream = UINT32_MAX;  // is rasterized

// Where the registers of a vertex begin, in slots.
constexpr uint32_t kProgramRegisters = 2;
constexpr uint32_t kPassedRegisters = 4;
constexpr uint32_t kPassedPosition = 1;

uint32_t PositionRegister(const ShaderSource& source) {
    constexpr UINT kPosition = 1;
    if (!source.signatures) return kHole;
    const std::span entries(source.signatures->pOutputSignature, source.signatures->NumOutputSignatureEntries);
    const auto found = std::ranges::find(entries, kPosition, &D3D11_1DDIARG_SIGNATURE_ENTRY::SystemValue);
    // kHole also says that there is no position. It can't match a real register in SourceOf, where
    // holes are dealt with first.
    return found == entries.end() ? kHole : found->Register;
}

StreamSource SourceOf(const Entry& entry, size_t index, const CompiledGeometryProgram* program, uint32_t position) {
    // A hole names the slot just before the registers, 1 or 3, so it never makes the read longer
    // than register 0 would.
    if (entry.RegisterIndex == kHole) return {(program ? kProgramRegisters : kPassedRegisters) - 1, entry.RegisterMask};
    if (program) {
        // The program's list follows the order of the declarations. Entries beyond its end go by
        // register instead, so that register 3 lies in slot 5.
        if (index < program->streamOutput.size()) return program->streamOutput[index];
        return {entry.RegisterIndex + kProgramRegisters, entry.RegisterMask};
    }
    const bool isPosition = entry.RegisterIndex == position;
    // Position lies ahead of the other registers: it is read from slot 1, while register 2 is read
    // from slot 6.
    return {isPosition ? kPassedPosition : entry.RegisterIndex + kPassedRegisters, entry.RegisterMask};
}

}  // namespace

bool IsUsable(const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT& arguments) {
    if (arguments.NumEntries > 0 && !arguments.pOutputStreamDecl) return false;
    std::array<size_t, kOutputStreams> entries{};
    return std::ranges::all_of(std::span(arguments.pOutputStreamDecl, arguments.NumEntries), [&](const Entry& entry) {
        // The stream is checked before it indexes the counters. The 129th entry of one stream is
        // refused.
        return entry.Stream < kOutputStreams && entry.OutputSlot < kOutputBuffers &&
               ++entries[entry.Stream] <= kMostEntries;
    });
}

std::unique_ptr<StreamOutputState> EncodeStreamOutput(const ShaderSource& source,
                                                      const CompiledGeometryProgram* program) {
    if (!source.streamOutput) return nullptr;
    const auto& arguments = *source.streamOutput;
    auto state = std::make_unique<StreamOutputState>();
    auto& [output, declarations, rows] = *state;

    const uint32_t position = PositionRegister(source);
    std::array<uint32_t, kOutputStreams> lastSlots{};
    for (size_t i = 0; i < arguments.NumEntries; ++i) {
        const Entry& entry = arguments.pOutputStreamDecl[i];
        const auto [slot, mask] = SourceOf(entry, i, program, position);
        // Each stream counts its rows from 0, so one row can hold a declaration of every stream.
        // Entries for streams 0, 0, 1 land in rows 0, 1, 0, and only two rows are made.
        const uint32_t row = declarations.counts[entry.Stream]++;
        if (row == rows.size()) rows.emplace_back();
        rows[row].streams[entry.Stream] = {entry.OutputSlot, entry.RegisterIndex == kHole, slot, mask};
        declarations.buffersOfStream[entry.Stream] |= 1u << entry.OutputSlot;
        lastSlots[entry.Stream] = std::max(lastSlots[entry.Stream], slot);
    }
    declarations.rows = static_cast<uint32_t>(rows.size());

    // With no entries, rasterizing stays on even if no stream is named for it.
    output = {.enabled = !rows.empty(),
              .renderingDisabled = !rows.empty() && arguments.RasterizedStream == kNoStream,
              .renderedStream = arguments.RasterizedStream,
              .statistics = true};
    // Lengths are in pairs of slots, rounded up: a last slot of 4 or 5 gives 3. A stream without
    // entries gets 1.
    std::ranges::transform(lastSlots, output.readLengths.begin(), [](uint32_t slot) { return (slot + 2) / 2; });
    if (arguments.BufferStridesInBytes)
        std::copy_n(arguments.BufferStridesInBytes, std::min(arguments.NumStrides, kOutputBuffers),
                    output.strides.begin());
    return state;
}

}  // namespace CORE
