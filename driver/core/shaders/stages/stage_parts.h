// What each graphics stage does in its own way. Choosing and binding programs is the same for all of them.
#pragma once

#include "driver/core/hardware/commands/geometry_stages.h"
#include "driver/core/hardware/commands/stream_output.h"
#include "driver/core/shaders/shader_object.h"

#include <algorithm>
#include <span>

namespace CORE {

struct Device;

// Fills the commands of a program one after another.
class CommandWriter {
public:
    constexpr explicit CommandWriter(uint32_t* place) : next_(place) {}

    template <Encodable... Commands>
    constexpr void Write(const Commands&... commands) {
        ((next_ = std::ranges::copy(commands.Dwords(), next_).out), ...);
    }

private:
    uint32_t* next_;
};

// Several commands as one array.
template <Encodable... Commands>
constexpr auto Join(const Commands&... commands) {
    std::array<uint32_t, SizeOf<Commands...> / sizeof(uint32_t)> dwords{};
    static_assert(sizeof dwords <= sizeof(StageCommands));
    CommandWriter(dwords.data()).Write(commands...);
    return dwords;
}

// What makes a better program than the shader's own, for the state that is bound now.
struct VariantWish {
    VariantKey key;
    CompileOptions options;
};
inline VariantWish WishFor(std::span<const KnownConstant> constants) {
    return {.key = {.constants = HashOfList(constants)}, .options = {.constants = constants}};
}

struct StageParts {
    std::span<const uint32_t> unbound;  // the commands of a stage that is off; a program's are as many
    uint32_t scratchAt;                 // which of their dwords says where the scratch memory lies

    // And which of them where a kernel does; 0 for one that doesn't run.
    uint32_t (*kernelAt)(const PlacedProgram& program, uint32_t kernel);

    // For PrepareCommands, on any thread.
    void (*prepare)(const Device& device, const PlacedProgram& program, CommandWriter commands);

    // Tells other groups of state what they have to know of the program that was chosen. Null: the stage is off.
    void (*note)(Device& device, const CompiledProgram* program);

    // Adds the options of a variant that depend on other groups of state.
    void (*fit)(const Device& device, const CompiledProgram& program, VariantWish& wish);

    // How many may run at once, each with its own scratch memory.
    uint64_t (*threads)(const Device& device, const CompiledProgram& program);
};

// In Stage order.
extern const std::array<const StageParts*, kGraphicsStages> kStageParts;
inline const StageParts& PartsOf(Stage stage) {
    return *kStageParts[static_cast<size_t>(stage)];
}
extern const StageParts kPixelParts, kVertexParts, kGeometryParts, kHullParts, kDomainParts;

// Pixel stages of some adapters hang without any constants.
bool PixelsNeedConstants(const Device& device);

// A geometry program's output may be drawn as rectangles while other state allows it. Says whether that has changed.
bool FitRectangles(const Device& device, PlacedProgram& program);

// Some adapters forget the hull stage after each draw, and want it again for the next one. The caller has made room.
bool RepeatsHullStage(const Device& device);
void RepeatHullStage(Device& device);

// What a shader writes to buffers, with or without a program. The caller has made room.
inline constexpr uint32_t kStreamOutputBytes =
    SizeOf<StreamOutput, StreamOutputDeclarations> + 128 * SizeOf<StreamOutputRow>;
void WriteStreamOutput(Device& device, const ShaderObject* shader);

// --- what the stages before the rasterizer have in common ----------------------------------------------------------

template <uint32_t first, uint32_t second = 0>
uint32_t KernelAt(const PlacedProgram&, uint32_t kernel) {
    return kernel < 2 ? std::array{first, second}[kernel] : 0;
}

StageProgram StageProgramOf(const Device& device, const PlacedProgram& program, const VertexInput& input);
StageOutput StageOutputOf(const VertexOutput& output);
uint64_t ThreadsOf(const Device& device, const CompiledProgram& program);

}  // namespace CORE
