// Shaders as the driver keeps them: what the runtime gave, and the programs that were made of it.
#pragma once

#include "driver/common/hash.h"
#include "driver/core/device/handles.h"
#include "driver/core/extensions/object_registry.h"
#include "driver/core/shaders/compiler/compile_job.h"
#include "driver/core/shaders/placed_program.h"
#include "driver/core/shaders/shader_source.h"
#include "driver/core/stage.h"

#include <memory>
#include <optional>
#include <vector>

namespace Profiler {
struct TunedShader;
}

namespace CORE {

class ConstantWatch;
class KnownBindings;
struct ShaderObject;
struct StreamOutputState;

// The driver's copies of all that compile options point to.
class OwnedOptions {
public:
    explicit OwnedOptions(const CompileOptions& other);
    OwnedOptions(const OwnedOptions&) = delete;
    OwnedOptions& operator=(const OwnedOptions&) = delete;

    const CompileOptions& Get() const { return options_; }

private:
    std::vector<KnownConstant> constants_;
    std::vector<BoundSampler> samplers_;
    std::vector<BoundView> views_;
    std::optional<ShaderRequest> request_;
    CompileOptions options_;
};

// A shader compiled with one set of options.
class ShaderVariant final : public CompileJob {
public:
    enum class Role : bool { Further, First };

    // A shader's first program tells the shader what it needs from then on.
    ShaderVariant(ShaderObject& owner, const CompileOptions& options, Role role = Role::Further);
    ~ShaderVariant();

    const CompileOptions& Options() const { return options_.Get(); }
    ShaderCache::Key Key() const { return key_.value_or(ShaderCache::Key()); }
    bool IsThorough() const;   // of a job that is done: more effort would gain nothing
    bool LacksMemory() const;  // of one that has failed: it may succeed another time

    // Only for whoever has found the job done. It is empty when the shader has nothing to run.
    PlacedProgram program;

    bool IsWanted() const override;
    bool LookUp() override;

    // Once a run is enough.
    void TellCacheOfUse();
    void EvictFromCache();

private:
    HRESULT Compile(Device& device) override;
    HRESULT CompileSource(Device& device);
    void Store(Device& device);

    ShaderObject& shader_;
    const Role role_;
    const OwnedOptions options_;
    // Full as well where the compiler has refused less.
    CompileOptions::Effort effort_ = Options().effort;
    std::shared_ptr<const ShaderSourceCopy> source_;  // until it is compiled
    std::optional<ShaderCache::Key> key_;             // nothing: the program isn't kept in the cache
    bool isRefused_ = false;                          // it can't have a program
    bool cacheKnowsUse_ = false;
    OwnedProgram compiled_;
    GpuAllocation kernels_;
};

// What a variant is made for. Whatever is 0 leaves the program as it is, and all 0 is the shader's own program.
struct VariantKey {
    uint64_t constants = 0;  // hashes of the three lists in the options
    uint64_t samplers = 0;
    uint64_t views = 0;
    uint32_t targetClasses = 0;  // 4 bits each
    uint32_t widths = 0;
    uint16_t sampleMode = 0;
    uint16_t vertexOption = 0;
    float tessellationScale = 0;

    friend bool operator==(const VariantKey&, const VariantKey&) = default;
};

// One of the hashes: 0 for an empty list.
template <class Known>
uint64_t HashOfList(std::span<const Known> list) {
    return list.empty() ? 0 : HashDwordsIn(std::as_bytes(list)) | 1;
}

struct VariantSet {
    static constexpr size_t kMost = 32;

    struct Entry {
        VariantKey key;
        std::unique_ptr<ShaderVariant> variant;
    };
    std::vector<Entry> entries;
    VariantKey wantedKey;  // what was asked for last
    VariantKey currentKey;
    ShaderVariant* current = nullptr;  // null: the shader's own program
    bool isPending = false;            // what was asked for last may be there at the next draw
};

struct alignas(16) ShaderObject : DeviceObject {
    ShaderObject(Device& owner, Stage itsStage, const ShaderSource& itsSource);
    ~ShaderObject();

    Device& device;
    const Stage stage;
    const uint32_t versionToken;
    const uint64_t codeHash;  // by which the application profile layer knows the shader
    const uint32_t widths;    // LaneWidth bits that the layer wants of all its programs, or 0

    std::shared_ptr<const ShaderSourceCopy> source;  // null once no other program will be made of it
    const std::vector<std::byte> debugInfo;          // while an instrumentation tool is attached
    std::unique_ptr<ShaderVariant> program;
    std::unique_ptr<ShaderVariant> better;    // takes the place of `program` when it is done
    std::unique_ptr<ShaderVariant> unscaled;  // compute: the one before a `program` that scales its groups
    VariantSet variants;
    std::unique_ptr<ConstantWatch> constantWatch;  // while constants may be worth another program
    std::unique_ptr<KnownBindings> knownBindings;  // null: no program is made for what is bound
    std::unique_ptr<Profiler::TunedShader> tuned;  // pixel and compute shaders of profiled devices
    PlacedProgram* lasting = nullptr;  // the shader's own, when nothing that lies in the shader may replace it
    std::atomic<bool> refusalLogged = false;
    std::unique_ptr<const ShaderRequest> request;  // null: the application has none

    GpuAllocation scratch;  // of the threads that run it: binding makes it, and lets it grow when a program needs more
    std::unique_ptr<StreamOutputState> streamOutput;  // null: none was declared
    Registration registration;

    // For a shader that was released: whether no thread compiles it any more.
    bool EndCompiles();

    // On the thread that has compiled `program`, before the job is done.
    void OnFirstProgram(const CompiledProgram* compiled);

    // Nothing is worth another program.
    void EndConstantWatch();

    // Unless it may be compiled once more.
    void DropSource(const CompiledProgram* compiled);
};

// Whether the next look may find a program that this one hasn't.
bool MayGetProgram(const ShaderObject& shader);

inline ShaderObject* ShaderFrom(D3D10DDI_HSHADER handle) {
    return ObjectIn<ShaderObject>(handle.pDrvPrivate);
}

// --- for binding, on the device's thread ---------------------------------------------------------------------------

// Makes sure that the shader has a program, which may mean compiling it here. Null when there is none: the stage counts
// as unbound. A compile that failed is reported by the first call.
//
// Stream output without a geometry program is such a shader too, and still has its `streamOutput`.
PlacedProgram* WaitForProgram(Device& device, ShaderObject& shader);

// The best one that the shader gets by itself, for whoever only looks at it: what is bound stays. Null as above.
const PlacedProgram* WaitForBestProgram(Device& device, ShaderObject& shader);

// Chooses the program that fits what is bound, after WaitForProgram. One that doesn't exist yet is asked for, and the
// shader's own serves until it is there; nobody waits. Says whether the choice has changed.
bool SelectVariant(Device& device, ShaderObject& shader, const VariantKey& key, const CompileOptions& options);

// The program that was chosen last; null as above. It stays in place until the next call of one of the two others.
PlacedProgram* SelectedProgram(ShaderObject& shader);

}  // namespace CORE
