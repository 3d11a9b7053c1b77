/*
 * Connects a device with its profiler in both directions. Shaders come in at ShaderCreated, which
 * attaches a record to tune by, and leave at ShaderDestroyed; the profiler in turn gets GPU
 * timestamps from here and has state marked dirty when it wants another choice. Times go through
 * the command batch and are read back later by polling a fence. A shader without a record runs in
 * its natural mode.
 */
#include "driver/core/shaders/profiler_link.h"

#include "driver/applications/shader_values.h"
#include "driver/applications/stencil_shaders.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/batch.h"
#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/shaders/shader_object.h"
#include "kernel_driver/adapter_fields.h"

#include <new>
#include <utility>

namespace CORE {
namespace {

// One 64-bit slot that the GPU fills. Zero means that nothing was written, so Issue has to clear
// the slot before the command is emitted, and Read trusts it only once the batch of that command
// is over.
class GpuTimestamp final : public Profiler::Timestamp {
public:
    GpuTimestamp(Device& device, GpuAllocation& memory, uint32_t offset)
        : device_(device), memory_(memory), offset_(offset) {}

    void Issue() override {
        std::memset(Place(), 0, sizeof(uint64_t));  // and so it stays if the batch is refused
        EmitTimestampWrite(device_, memory_, offset_);
        fence_ = device_.commands.batchFence;
    }
    State Read(uint64_t& ticks) override {
        // Pending asks the caller to come again. Once the fence has passed, a slot that is still
        // zero won't change any more, which makes the time Lost.
        if (IsPending(device_, fence_)) return State::Pending;
        std::memcpy(&ticks, Place(), sizeof ticks);
        return ticks ? State::Written : State::Lost;
    }

private:
    std::byte* Place() const { return memory_.cpuAddress + offset_; }

    Device& device_;
    GpuAllocation& memory_;
    const uint32_t offset_;
    uint64_t fence_ = 0;
};

// Widths other than a shader's own have to be compiled, and nobody shall wait for that.
Profiler::Settings SettingsOf(const Device& device) {
    const bool compiles = !device.traits.noExtraThreads;
    return {.tunesPixelWidths = compiles,
            .tunesStencil = kFamily == Family::Kin9,
            .tunesComputeWidths = compiles,
            .timestampFrequency = device.info.Get(adapter_info::kTimestampFrequency)};
}

// Of a shader that the profiler leaves alone.
uint32_t NaturalStencilMode(const Device& device, const ShaderObject& shader) {
    // A profile with a list of stencil shaders decides by code hash, even against the general rule
    // for the GPU, which counts only where there is no such list.
    const StencilShaders* const known = device.shaderValues ? device.shaderValues->stencil : nullptr;
    const bool gains = known ? known->Gains(shader.codeHash) : OptimisesAllStencil(device.info);
    return gains ? kStencilOptimised : 0;
}

}  // namespace

ProfilerLink::ProfilerLink(Device& device, const Profiler::Settings& settings, ShaderCacheHandle cache)
    : device_(device), profiler_(*this, settings, std::move(cache)) {}

// --- shaders ---------------------------------------------------------------------------------------------------------

void ProfilerLink::ShaderCreated(ShaderObject& shader) {
    // KindOf takes whatever isn't a pixel shader for a compute shader, so other stages must stop
    // here.
    if (shader.stage != Stage::Pixel && shader.stage != Stage::Compute) return;
    if (shader.widths) return;                                   // the application's profile knows better
    if (shader.request && shader.request->isOwnProgram) return;  // others with its code would share its record
    ShaderCache::Key key = shader.program->Key();
    // A default key stands for none. Programs without one would all share a record, so the key is
    // made from the stage, the code and the options.
    if (key == ShaderCache::Key()) key = CacheKeyOf(shader.stage, shader.source->Get(), shader.program->Options());
    shader.tuned.reset(new (std::nothrow)
                           Profiler::TunedShader{.kind = KindOf(shader.stage), .key = {key, shader.codeHash}});
    if (!shader.tuned) return;
    profiler_.ShaderCreated(*shader.tuned);
    // Whoever finds `tuned` set may therefore count on a record behind it.
    if (!shader.tuned->width.record) return shader.tuned.reset();  // no memory
    shader.tuned->stencil.natural = NaturalStencilMode(device_, shader);
}

void ProfilerLink::ShaderDestroyed(const ShaderObject& shader) {
    if (shader.tuned) profiler_.ShaderDestroyed(*shader.tuned);
}

// Switches no program itself: the dirty group has the shader's state looked at again, and the
// choice is made then.
void ProfilerLink::ChooseAgain(Profiler::TunedShader& shader) {
    device_.marks.stateDirty |= MaskOf(shader.kind == Kind::Pixel ? StateGroup::PsShader : StateGroup::CsShader);
}

uint32_t ProfilerLink::TakeOverStencil() {
    return OptimisesAllStencil(device_.info) ? kStencilOptimised : 0;
}

// --- time ------------------------------------------------------------------------------------------------------------

std::unique_ptr<Profiler::Timestamp> ProfilerLink::CreateTimestamp() {
    constexpr uint32_t kBufferBytes = 4096;
    if (timestamps_.empty() || usedBytes_ == kBufferBytes) {
        auto buffer = std::make_unique<GpuAllocation>();
        if (Failed(CreateHeapMemory(device_, AllocationKind::DataBlob, kBufferBytes, *buffer))) return nullptr;
        timestamps_.push_back(std::move(buffer));
        usedBytes_ = 0;
    }
    // Slots are handed out in steps of 8 bytes and not taken back, 512 to a buffer: the last one
    // gets offset 4088 and leaves usedBytes_ at 4096, on which the next call makes a new buffer.
    // Buffers are held by pointer because each GpuTimestamp keeps a reference to its own, which
    // must survive the growth of the vector.
    const uint32_t offset = std::exchange(usedBytes_, usedBytes_ + sizeof(uint64_t));
    return std::make_unique<GpuTimestamp>(device_, *timestamps_.back(), offset);
}

void ProfilerLink::EndFrame() {
    // If the device is gone or there is no room for the commands, the profiler doesn't hear of
    // this frame's end.
    if (device_.removed || Failed(EnsureSpace(device_, {.commands = kProfiledCallBytes}))) return;
    profiler_.FrameEnded();
    if (kFamily == Family::Kin9 && WantsCalls(Stage::Pixel))
        device_.marks.stateDirty |= MaskOf(StateGroup::PsShader);  // binding it again, FollowStencil is called
    device_.draws.next = {};                                       // it may want to know of draws now, or no longer
}

uint32_t StencilModeOf(const Device& device, const ShaderObject& shader) {
    return shader.tuned ? shader.tuned->stencil.Wanted() : NaturalStencilMode(device, shader);
}

bool OptimisesAllStencil(const AdapterInfo& info) {
    return info.Has(adapter_info::kOptimisesStencil) && !info.Has(adapter_info::kChoosesStencilShaders);
}

// When there is nothing to tune, the pointer stays null, and callers have to test what ProfilerOf
// gives them.
void OpenProfiler(Device& device, ShaderCacheHandle cache) {
    const Profiler::Settings settings = SettingsOf(device);
    if (settings.WantsProfiler())
        device.queries.profiler = std::make_unique<ProfilerLink>(device, settings, std::move(cache));
}

}  // namespace CORE
