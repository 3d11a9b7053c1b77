/*
 * Remembers the samplers and views at the slots that a shader's program names, and notices when
 * they become different. Watch starts this for a stage, then NoteSamplers and NoteViews compare
 * what is newly set with what was stored. A difference sets haveChanged_, which marks the shader
 * of a graphics stage for the next draw, while dispatches ask for it themselves. AddTo puts the
 * lists with their hashes into the wish for a variant and clears the mark.
 */
#include "driver/core/shaders/stages/known_bindings.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/device/device.h"
#include "driver/core/resources/views/views.h"
#include "driver/core/shaders/shader_object.h"
#include "driver/core/shaders/stages/bound_compute.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/stage_traits.h"

#include <algorithm>
#include <bit>

namespace CORE {
namespace {

using ViewWords = decltype(BoundView::state);

// Stands for a view that was bound before anybody watched. No surface state is like that.
constexpr ViewWords kUnknown = {~0u, ~0u, ~0u, ~0u, ~0u, ~0u, ~0u, ~0u};

// Equal textures have equal words, in whatever memory and beside whatever auxiliary surface.
ViewWords WordsOf(const SurfaceState& state) {
    // Starts from zeros and takes over only the fields named below. Views that differ in anything
    // else look equal here, so a variant mustn't rely on a field that isn't in these lists.
    SurfaceState known{.dwords = {}};
    known.SetFormat(state.Format());
    known.Take<surface::kType, surface::kArray, surface::kCubeFaces, surface::kSampleCode, surface::kMinimumLod>(state);
    known.Take<surface::kWidth, surface::kHeight, surface::kDepth, surface::kTargetExtent>(state);
    known.Take<surface::kFirstSlice, surface::kFirstLevel, surface::kLevel>(state);
    known.Take<surface::kRedFrom, surface::kGreenFrom, surface::kBlueFrom, surface::kAlphaFrom>(state);
    ViewWords words;
    std::copy_n(known.dwords.begin(), words.size(), words.begin());
    return words;
}

template <class Bound>
void AddSlots(uint32_t slots, uint32_t first, std::vector<Bound>& list) {
    // Each round takes the lowest set bit and clears it, so slots are listed in rising order. View
    // masks come in words of 32 slots: bits 3 and 5 of word 1 have first = 32 and give the slots
    // 35 and 37.
    for (; slots != 0; slots &= slots - 1) list.push_back({first + std::countr_zero(slots), {}});
}

}  // namespace

KnownBindings::KnownBindings(const ShaderObject& shader, const CompiledProgram& program) : shader_(shader) {
    AddSlots(program.specializedSamplers, 0, samplers_);
    for (uint32_t i = 0; i < program.specializedViews.size(); ++i)
        AddSlots(program.specializedViews[i], 32 * i, views_);
}

bool KnownBindings::AreNamed(const CompiledProgram& program) {
    return program.specializedSamplers != 0 ||
           std::ranges::any_of(program.specializedViews, [](uint32_t slots) { return slots != 0; });
}

void KnownBindings::Watch(Device& device) {
    StageBindings& bindings = device.bindings.At(shader_.stage);
    // If this object was watching already, the set functions have kept it up to date. Otherwise
    // bindings may have changed unseen, and everything has to be taken anew.
    if (std::exchange(bindings.known, this) == this) return;
    bindings.watchesViews = true;
    haveChanged_ = true;
    TakeSamplers(bindings);
    for (BoundView& one : views_) {
        // The samplers' records can be read from the stage, but of a view there is only a table
        // entry. An empty slot is known at once and gets the same words that NoteViews finds for a
        // null view; a used one stays unknown until its view is sent again.
        const bool isBound = bindings.table[kFirstResourceIndex + one.slot] != 0;
        one.state = isBound ? kUnknown : WordsOf({});
        // Has the views sent again, so that NoteViews can replace the unknown words. For compute,
        // recording the shader has marked them already.
        if (isBound && shader_.stage != Stage::Compute)
            device.marks.stateDirty |= AllOf(TraitsOf(shader_.stage).resources);
    }
}

void KnownBindings::TakeSamplers(const StageBindings& bindings) {
    for (BoundSampler& one : samplers_) {
        const SamplerRecord::Ready& record = bindings.samplers[one.slot].record;
        // Stores the new record and compares it with the old one in one step. The |= keeps a
        // change that an earlier sampler or view has found.
        haveChanged_ |= std::exchange(one.state, record) != record;
    }
}

void KnownBindings::TakeView(uint32_t slot, const SurfaceState& state) {
    const auto one = std::ranges::find(views_, slot, &BoundView::slot);
    // Slots that the program doesn't name can't make it unfit, so they are ignored.
    if (one == views_.end()) return;
    const ViewWords words = WordsOf(state);
    haveChanged_ |= std::exchange(one->state, words) != words;
}

void KnownBindings::AddTo(VariantWish& wish) {
    haveChanged_ = false;
    wish.options.samplers = samplers_;
    wish.key.samplers = HashOfList(wish.options.samplers);
    // With even one unknown view, the wish goes without views and asks only for what is certain.
    // Clearing the mark above loses nothing: the missing view differs from kUnknown when it
    // arrives and sets the mark again.
    if (std::ranges::find(views_, kUnknown, &BoundView::state) != views_.end()) return;
    wish.options.views = views_;
    wish.key.views = HashOfList(wish.options.views);
}

// --- for the set functions -------------------------------------------------------------------------------------------

bool AreBindingsDue(const Device& device, Stage stage) {
    const StageTraits& traits = TraitsOf(stage);
    return device.marks.stateDirty & (AllOf(traits.samplers) | AllOf(traits.resources));
}

namespace {

// Null when the stage has another shader now.
KnownBindings* WatchedBy(Device& device, Stage stage) {
    KnownBindings*& known = device.bindings.At(stage).known;
    const ShaderObject* const shader =
        stage == Stage::Compute ? device.compute.shader : device.shaders.At(stage).shader;
    if (!known->IsOf(shader)) known = nullptr;
    return known;
}

// Once all that the draw needs is there. Dispatches look for themselves.
void AskForProgram(Device& device, Stage stage, const KnownBindings& known) {
    // If samplers and views are both to be sent, the first of them doesn't ask yet, because a
    // program chosen then might be out of date after the second.
    if (stage != Stage::Compute && known.HaveChanged() && !AreBindingsDue(device, stage))
        device.marks.stateDirty |= MaskOf(TraitsOf(stage).shader);
}

}  // namespace

void NoteSamplers(Device& device, Stage stage) {
    KnownBindings* const known = WatchedBy(device, stage);
    if (!known) return;
    known->TakeSamplers(device.bindings.At(stage));
    AskForProgram(device, stage, *known);
}

void NoteViews(Device& device, Stage stage, uint32_t firstSlot, std::span<const D3D10DDI_HSHADERRESOURCEVIEW> views) {
    KnownBindings* const known = WatchedBy(device, stage);
    if (!known) return;
    for (uint32_t i = 0; i < views.size(); ++i) {
        const auto* const view = ViewFrom<ShaderResourceView>(views[i]);
        // A view that is null or has no resource is taken as an empty surface state, so that it
        // equals an unbound slot.
        known->TakeView(firstSlot + i, view && ResourceFrom(view->hResource) ? view->surfaceState : SurfaceState());
    }
    AskForProgram(device, stage, *known);
}

}  // namespace CORE
