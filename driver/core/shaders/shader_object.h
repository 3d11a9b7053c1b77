// Shaders as the driver keeps them: what the runtime gave, and the programs that were made of it.
#pragma once

#include "companions/shader_compiler.h"
#include "driver/core/device/handles.h"
#include "driver/core/hardware/records/surface_state.h"
#include "driver/core/memory/gpu_allocation.h"
#include "driver/core/shaders/compile_job.h"
#include "driver/core/shaders/stages/stage_commands.h"
#include "driver/core/stage.h"
#include "driver/shadercache/keys.h"

#include <memory>
#include <optional>
#include <vector>

namespace CORE {

struct ShaderObject;
struct ShaderSourceCopy;
struct StreamOutputState;

// Data of a program that its kernels read through the binding table. Without memory there is none.
struct ProgramData {
    GpuAllocation memory;
    SurfaceState surface;  // lacks the address
};

// A program whose kernels lie in GPU memory, ready to be bound.
struct PlacedProgram {
    const CompiledProgram* compiled = nullptr;  // null: nothing to run
    GpuAllocation* memory = nullptr;            // of the kernels; stages that were compiled together share it
    std::array<uint32_t, 3> offsets{};          // of each kernel in there, multiples of 64
    ProgramData immediateConstants;
    ProgramData interfaceData;  // written when the shader is bound with class instances
    StageCommands commands;
    uint64_t toolValue = 0;  // by which an instrumentation tool knows the kernels that it has replaced

    explicit operator bool() const { return compiled != nullptr; }

    // The program of a stage that the caller knows.
    template <class Program>
    const Program& As() const {
        return static_cast<const Program&>(*compiled);
    }
};

// The driver's copies of all that compile options point to.
struct OwnedOptions {
    CompileOptions options;
    std::vector<KnownConstant> constants;
    std::vector<BoundSampler> samplers;
    std::vector<BoundView> views;

    OwnedOptions() = default;
    explicit OwnedOptions(const CompileOptions& other);
    OwnedOptions(const OwnedOptions&) = delete;
    OwnedOptions& operator=(const OwnedOptions&) = delete;
};

// A shader compiled with one set of options.
struct ShaderVariant final : CompileJob {
    ShaderVariant(ShaderObject& shader, const CompileOptions& options);
    ~ShaderVariant();

    ShaderObject& shader;
    const OwnedOptions options;
    std::optional<ShaderCache::Key> key;  // of the cache; nothing: it isn't kept there
    bool cacheKnowsUse = false;           // once a run is enough

    // Only for whoever has found the job done.
    GpuAllocation kernels;
    PlacedProgram program;

private:
    HRESULT Compile(Device& device) override;
};

// What a variant is made for. Whatever is 0 leaves the program as it is, and all 0 is the shader's own program.
struct VariantKey {
    uint64_t constants = 0;  // hashes of the three lists in the options
    uint64_t samplers = 0;
    uint64_t views = 0;
    uint32_t targetClasses = 0;  // 4 bits each
    uint16_t sampleMode = 0;
    uint16_t vertexOption = 0;
    float tessellationScale = 0;

    friend bool operator==(const VariantKey&, const VariantKey&) = default;
};

struct VariantSet {
    static constexpr size_t kMost = 32;

    struct Entry {
        VariantKey key;
        std::unique_ptr<ShaderVariant> variant;
    };
    std::vector<Entry> entries;
    VariantKey currentKey;
    ShaderVariant* current = nullptr;  // null: the shader's own program
};

// Memory of the threads that run a shader. It grows when a program that needs more is bound.
struct ScratchMemory {
    GpuAllocation memory;
    uint32_t bytesPerThread = 0;
};

struct alignas(16) ShaderObject {
    explicit ShaderObject(Stage stage);
    ~ShaderObject();

    const Stage stage;
    uint32_t versionToken = 0;
    uint64_t codeHash = 0;  // by which the application profile layer knows the shader

    std::unique_ptr<ShaderSourceCopy> source;  // null once no other program will be made of it
    ShaderVariant program;
    std::unique_ptr<ShaderVariant> thorough;  // pixel: `program` was compiled in haste, and this takes its time
    VariantSet variants;
    bool failureReported = false;

    ScratchMemory scratch;
    std::unique_ptr<StreamOutputState> streamOutput;  // null: none was declared
};

inline ShaderObject* ShaderFrom(D3D10DDI_HSHADER handle) {
    return ObjectIn<ShaderObject>(handle.pDrvPrivate);
}

// --- for binding, on the device's thread ---------------------------------------------------------------------------

// Makes sure that the shader has a program, which may mean compiling it here. Null when there is none: the stage counts
// as unbound. A compile that failed is reported by the first call.
//
// Stream output without a geometry program is such a shader too, and still has its `streamOutput`.
PlacedProgram* WaitForProgram(Device& device, ShaderObject& shader);

// Chooses the program that fits what is bound, after WaitForProgram. One that doesn't exist yet is asked for, and the
// shader's own serves until it is there; nobody waits. Says whether the choice has changed.
bool SelectVariant(Device& device, ShaderObject& shader, const VariantKey& key, const CompileOptions& options);

// The program that was chosen last; null as above. It stays in place until the next call of one of the two others.
PlacedProgram* SelectedProgram(ShaderObject& shader);

}  // namespace CORE
