/*
 * Shares out the memory for vertices and patches among the vertex, hull, domain and geometry
 * stages. A program's slots are rounded up to units of 64 bytes, and the entries a stage needs at
 * least are rounded up to pieces of 8 KiB. DivideVertexSpace reads the slots from device.shaders,
 * so these have to be current before it runs, and it clears urbDirty when the commands are
 * written.
 */
#include "driver/core/shaders/stages/vertex_space.h"

#include "driver/core/device/device.h"
#include "driver/core/shaders/shader_object.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

constexpr std::array kSharers = {Stage::Vertex, Stage::Hull, Stage::Domain, Stage::Geometry};

// Entries are counted in 64 bytes, shares in pieces of 8 KiB.
constexpr uint32_t kSlotsOfUnit = 4;
constexpr uint32_t kUnitsOfPiece = 128;
constexpr uint32_t kPushConstantPieces = 4;  // come first
constexpr uint32_t kDefaultPieces = 64;
constexpr uint32_t kEntriesStep = 8;
constexpr uint32_t kMostEntries = 0xFFF8;

uint32_t SlotsOf(const CompiledHullProgram& program) {
    return program.outputControlPoints * program.controlPointSlots + program.patchConstantSlots;
}

uint32_t SlotsOf(const CompiledGeometryProgram& program) {
    // Output that isn't static takes two more slots for its counts. With a control data size of 1
    // and 4 vertices of 3 slots, that makes 2 + 12 + 2 = 16.
    const uint32_t counts = program.staticOutput ? 0 : 2;
    return 2 * program.controlDataSize + program.maximumVertices * program.vertexSlots + counts;
}

uint32_t UnitsFor(uint32_t slots) {
    // 5 slots need 2 units. 0 stays 0, which marks a stage that is off.
    return (slots + kSlotsOfUnit - 1) / kSlotsOfUnit;
}

uint32_t PiecesFor(uint32_t entries, uint32_t entrySize) {
    return (entries * entrySize + kUnitsOfPiece - 1) / kUnitsOfPiece;
}

}  // namespace

uint32_t VertexSlotsOf(const CompiledProgram& program) {
    switch (Stage{static_cast<uint8_t>(program.stage)}) {
        case Stage::Vertex:
            return static_cast<const CompiledVertexProgram&>(program).output.slots;
        case Stage::Domain:
            return static_cast<const CompiledDomainProgram&>(program).output.slots;
        case Stage::Hull:
            return SlotsOf(static_cast<const CompiledHullProgram&>(program));
        case Stage::Geometry:
            return SlotsOf(static_cast<const CompiledGeometryProgram&>(program));
        default:
            return 0;
    }
}

// Some adapters want small entries of the geometry stage to be set up again whenever such a program comes or goes.
bool ChangesVertexSpace(const Device& device, Stage stage, uint32_t slotsBefore, uint32_t slots) {
    constexpr uint32_t kMostSmallSlots = 30;
    const auto isSmall = [](uint32_t entry) { return entry != 0 && entry <= kMostSmallSlots; };
    // Going from 5 to 8 slots changes nothing, as both take 2 units, but 9 slots take 3.
    if (UnitsFor(slotsBefore) != UnitsFor(slots)) return true;
    return kFamily == Family::Kin9 && stage == Stage::Geometry && (isSmall(slotsBefore) || isSmall(slots)) &&
           device.info.Has(adapter_info::kResendsSmallVertexEntries);
}

// Each stage gets what it can't do without, and an equal part of the rest.
void DivideVertexSpace(Device& device) {
    const BoundShaders& shaders = device.shaders;
    const uint32_t given = device.info.Get(adapter_info::kVertexSpacePieces);
    uint32_t rest = (given ? given : kDefaultPieces) - kPushConstantPieces;
    uint32_t sharers = 0;
    for (const Stage stage : kSharers) {
        const uint32_t least = PiecesFor(kEntriesStep, UnitsFor(shaders.At(stage).vertexSlots));
        // The minimum keeps the unsigned rest from wrapping when the least shares want more than
        // there is.
        rest -= std::min(rest, least);
        sharers += least != 0;
    }

    uint32_t start = kPushConstantPieces;
    for (const Stage stage : kSharers) {
        const uint32_t entrySize = UnitsFor(shaders.At(stage).vertexSlots);
        // Past this check neither division below can be by zero: the entry has a size, and the
        // stage was therefore counted among the sharers.
        if (entrySize == 0) {
            device.commands.stream.Write(UrbAllocation{.stage = stage, .start = start});
            continue;
        }
        const uint32_t pieces = PiecesFor(kEntriesStep, entrySize) + rest / sharers;
        // Rounded down to a multiple of 8, which kMostEntries is too. With 64 pieces and entries
        // of 3 and 4 units in two stages, 58 pieces are left to share, each stage gets 1 + 29 =
        // 30, and they hold 1280 and 960 entries. What rest / sharers leaves over stays unused.
        const uint32_t entries = std::min(pieces * kUnitsOfPiece / entrySize & ~(kEntriesStep - 1), kMostEntries);
        device.commands.stream.Write(UrbAllocation{stage, start, entrySize, entries});
        start += pieces;
    }
    device.marks.urbDirty = 0;
}

}  // namespace CORE
