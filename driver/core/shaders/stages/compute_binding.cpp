/*
 * Puts compute programs into the device's compute state, in two steps. Setting a shader, once the
 * recorded call runs, picks a program, copies its commands, places its scratch memory and fills
 * its table entries. Before a dispatch, FitComputeProgram and then FitToGroups may exchange that
 * program for another one of the same shader. All three paths end in BindProgram, which leaves
 * device.compute.program null when nothing can run.
 */
#include "driver/core/shaders/stages/compute_binding.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/compute_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/tool_link.h"
#include "driver/core/shaders/constant_watch.h"
#include "driver/core/shaders/profiler_link.h"
#include "driver/core/shaders/shader_object.h"
#include "driver/core/shaders/stages/bound_compute.h"
#include "driver/core/shaders/stages/known_bindings.h"
#include "driver/core/shaders/stages/known_constants.h"
#include "driver/core/shaders/stages/program_data.h"
#include "driver/core/shaders/stages/scratch.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/shaders/widths.h"

namespace CORE {
namespace {

// Null when the shader can't run; failures are reported.
PlacedProgram* TakeProgram(Device& device, ShaderObject& shader, PlacedProgram* program, ComputeCommands& commands) {
    constexpr uint32_t kScratchAt = 1;
    if (!program || !program->compiled->HasKernel()) return nullptr;
    if (shader.tuned) FitWidth(device, shader, *program);
    // Comes after FitWidth, so that the commands are made from the program as that leaves it, and
    // before PlaceScratch, which is given dword 1 of this copy: the copy lacks the place of the
    // scratch memory until then.
    commands = ComputeCommandsOf(device, *program);
    const uint64_t scratch = ComputeScratchOf(device.info, program->compiled->scratchPerThread).size;
    return Failed(PlaceScratch(device, shader.scratch, scratch, &commands.threads[kScratchAt])) ? nullptr : program;
}

// False when making room has lost what was set before.
bool BindProgram(Device& device, PlacedProgram* chosen, const ClassInstances* instances) {
    BoundCompute& compute = device.compute;
    // Cleared first, so that each early return below leaves no program bound instead of the former
    // one.
    compute.program = nullptr;
    PlacedProgram* const program = TakeProgram(device, *compute.shader, chosen, compute.commands);
    // A shader that can't run is no reason to repeat the state, so this counts as true; callers
    // see the difference in the null compute.program.
    if (!program) return true;
    if (device.tool) device.tool->BeforeBinding();
    // Room for all that follows is made before the first table entry is put. On false, nothing of
    // this program has been entered and compute.program is still null.
    if (!BeginComputeCall(device, ProgramDataNeed(program))) return false;
    if (device.tool) {
        constexpr uint32_t kKernelAt = 0;
        SetTableEntry(device, Stage::Compute, kToolBufferIndex,
                      PutToolBuffer(device, program->toolValues[0], compute.commands.descriptor[kKernelAt]));
    }
    SetTableEntry(device, Stage::Compute, kImmediateConstantsIndex, PutImmediateConstants(device, program));
    // SetComputeShader carries the binding table over from the former shader, so the entry is set
    // to 0 when there are no instances, or it would still point to older data.
    SetTableEntry(device, Stage::Compute, kInterfaceDataIndex,
                  instances ? PutInterfaceData(device, Stage::Compute, program, *instances) : 0);
    LogKernels(device, Stage::Compute, *program);
    // Set only now that the commands and table entries belong to this program.
    compute.program = program;
    compute.constantsBatch = 0;
    return true;
}

// Dispatches that can be fused gain more by that. Data of interfaces is laid out for one program.
bool CanVary(const ShaderObject& shader) {
    // Judges by the shader's own program and not by a variant, so a caller has to know first that
    // there is one. Both callers test for null before they ask.
    const auto& own = shader.program->program.As<CompiledComputeProgram>();
    return (shader.constantWatch || shader.knownBindings) && own.fusing == CompiledComputeProgram::Fusing::No &&
           own.interfaceDataSize == 0;
}

// The one for what is bound is chosen by the dispatch.
PlacedProgram* FindProgram(Device& device, ShaderObject& shader) {
    PlacedProgram* const own = WaitForProgram(device, shader);
    // Null is passed on for BindProgram to handle. A program that already has its width needs no
    // variant here.
    if (!own || HasItsWidth(shader)) return own;
    VariantWish wish;
    AddWidth(shader, wish);
    // FitComputeProgram makes its own wish before the dispatch, with the width in it, so that
    // selecting a variant for the width alone would be wasted.
    if (CanVary(shader)) return own;
    SelectVariant(device, shader, wish.key, wish.options);
    return SelectedProgram(shader);
}

void SetComputeShader(Device& device, D3D10DDI_HSHADER hShader, std::span<const UINT> interfaces,
                      std::span<const D3D11DDIARG_POINTERDATA> pointers) {
    BoundCompute& compute = device.compute;
    // The right side is built from the old values before the assignment replaces them. Only the
    // two tables and the integers live on; everything else starts from its defaults, including the
    // program and canVary.
    compute = {.shader = ShaderFrom(hShader),
               .samplerTable = compute.samplerTable,
               .integers = compute.integers,
               .bindingTable = compute.bindingTable};
    if (ProfilerLink* const profiler = ProfilerOf(device)) profiler->ShaderBound(Stage::Compute, compute.shader);
    if (!compute.shader) return;
    const ClassInstances instances{static_cast<UINT>(interfaces.size()), interfaces.data(), pointers.data()};
    PlacedProgram* const program = FindProgram(device, *compute.shader);
    if (!BindProgram(device, program, interfaces.empty() ? nullptr : &instances)) return;
    // The null test comes first because CanVary reads the compiled program. Bindings are watched
    // only for shaders that can vary, as nobody else would use what is noted.
    compute.canVary = program && CanVary(*compute.shader);
    if (compute.canVary && compute.shader->knownBindings) compute.shader->knownBindings->Watch(device);
    device.bindings.At(Stage::Compute).changedConstants = ~0u;  // they may have been others when it was bound last
}

// Whoever wants to know the views has to see them sent after the shader.
bool MayKnowBindings(const ShaderObject* shader) {
    // Until compiling is done, nobody can tell whether the program names any bindings, so that an
    // unfinished shader counts as one that may.
    return shader && (!shader->program->IsDone() || shader->knownBindings);
}

// The shader is bound when SetComputeShader runs as a recorded call. Marking the resources here
// gets the views sent again behind it, where a watcher that has just started can see them.
void Record(Device& device, D3D10DDI_HSHADER hShader, std::span<const UINT> interfaces,
            std::span<const D3D11DDIARG_POINTERDATA> pointers) {
    RecordedBindings* const now = RecordForDispatch<SetComputeShader>(device, hShader, interfaces, pointers);
    if (now) now->shader = LastingHandle(hShader);
    if (MayKnowBindings(ShaderFrom(hShader))) device.marks.stateDirty |= MaskOf(StateGroup::CsResources);
}

// Whether constants may be worth another program now than at the last look.
bool MayKnowOthers(const Device& device, const ShaderObject& shader, uint32_t changedSlots) {
    // Without a watch there is nothing to look at. With one, a changed slot counts only if it is
    // watched: changes 0b0101 and watched slots 0b0100 share slot 2. A frame that the watch hasn't
    // seen yet is reason enough even without changes.
    const ConstantWatch* const watch = shader.constantWatch.get();
    return watch && (changedSlots & watch->Slots() || !watch->HasSeen(device.frames.number));
}

}  // namespace

bool FitComputeProgram(Device& device) {
    ShaderObject& shader = *device.compute.shader;
    KnownBindings* const known = shader.knownBindings.get();
    // Read and cleared in one step, so that a change leads to one look and not to one for each
    // later dispatch. SetComputeShader sets all bits again.
    const uint32_t changed = std::exchange(device.bindings.At(Stage::Compute).changedConstants, 0);
    // Any one reason will do: constants, watched bindings, a variant still pending or a width that
    // is due. Without one, the bound program stays and the dispatch goes on at once.
    const bool isOther = MayKnowOthers(device, shader, changed) || (known && known->HaveChanged()) ||
                         shader.variants.isPending || (shader.tuned && IsWidthDue(shader));
    if (!isOther) return true;
    VariantWish wish = WishFor(LookAtConstants(device, shader));
    if (shader.tuned) AddWidth(shader, wish);
    // This also clears the mark that the bindings have changed, so the wish has to be used and not
    // dropped.
    if (known) known->AddTo(wish);
    if (!SelectVariant(device, shader, wish.key, wish.options)) return true;
    // No instances are passed, because CanVary turns down programs with interface data.
    return BindProgram(device, SelectedProgram(shader), nullptr);
}

bool FitToGroups(Device& device, bool areCountedByGpu) {
    ShaderObject& shader = *device.compute.shader;
    PlacedProgram* program = SelectedProgram(shader);
    if (areCountedByGpu && program && ScalesGroups(*program)) program = &shader.unscaled->program;
    // Binds again only when the choice differs from what is bound. Dispatches of one kind in a row
    // cost nothing here, while each switch between the scaled and the unscaled program binds anew.
    return program == device.compute.program || BindProgram(device, program, nullptr);
}

void DDI_CALL CsSetShader(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader) {
    Record(DeviceFrom(hDevice), hShader, {}, {});
}

void DDI_CALL CsSetShaderWithIfaces(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader, UINT numClassInstances,
                                    const UINT* pIfaces, const D3D11DDIARG_POINTERDATA* pPointerData) {
    // If either array is missing, both spans are empty and the shader is bound as one without
    // instances.
    const size_t count = pIfaces && pPointerData ? numClassInstances : 0;
    Record(DeviceFrom(hDevice), hShader, std::span(pIfaces, count), std::span(pPointerData, count));
}

}  // namespace CORE
