// What is bound at the slots that a shader's own program names, in the words that the GPU gets: those that say what is
// there, and not where or how it lies in memory. Programs can be compiled for that.
//
// The set functions keep it up to date while the shader is bound. What is new marks the shader, so that each draw runs
// a program that was made for what the draw has.
#pragma once

#include "companions/shader_compiler.h"
#include "driver/core/hardware/records/surface_state.h"
#include "driver/core/stage.h"

#include <span>
#include <vector>

namespace CORE {

struct Device;
struct ShaderObject;
struct StageBindings;
struct VariantWish;

class KnownBindings {
public:
    KnownBindings(const ShaderObject& shader, const CompiledProgram& program);
    static bool AreNamed(const CompiledProgram& program);

    // For a stage that has the shader now, maybe after others.
    void Watch(Device& device);
    bool IsOf(const ShaderObject* shader) const { return shader == &shader_; }

    // For the set functions.
    void TakeSamplers(const StageBindings& bindings);
    void TakeView(uint32_t slot, const SurfaceState& state);

    // Whether nobody has asked yet for a program that suits what is bound now.
    bool HaveChanged() const { return haveChanged_; }
    void AskAgain() { haveChanged_ = true; }
    void AddTo(VariantWish& wish);

private:
    const ShaderObject& shader_;
    std::vector<BoundSampler> samplers_;
    std::vector<BoundView> views_;
    bool haveChanged_ = true;
};

// For the set functions of a stage whose bindings are watched, once they have sent something.
void NoteSamplers(Device& device, Stage stage);
void NoteViews(Device& device, Stage stage, uint32_t firstSlot, std::span<const D3D10DDI_HSHADERRESOURCEVIEW> views);

// Whether some of what is bound to a graphics stage has still to be sent for the next draw.
bool AreBindingsDue(const Device& device, Stage stage);

}  // namespace CORE
