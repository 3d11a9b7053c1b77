// The device functions that create and destroy shaders.
#include "driver/applications/shader_values.h"
#include "driver/core/bindings/bindings.h"
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/extensions/extensions.h"
#include "driver/core/shaders/compile_traits.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/linked_pipelines.h"
#include "driver/core/shaders/profiler_link.h"
#include "driver/core/shaders/shader_object.h"
#include "driver/core/shaders/stages/known_bindings.h"
#include "driver/core/shaders/stream_output_state.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>

namespace CORE {
namespace {

using StageSignatures = D3D11_1DDIARG_STAGE_IO_SIGNATURES;
using TessellationSignatures = D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES;

// The patch constants stay null and zero, so that all stages can go on with one type. Null
// signatures give an empty structure; callers that must tell the two apart pass a null pointer on
// instead of its address.
TessellationSignatures WithoutPatch(const StageSignatures* signatures) {
    if (!signatures) return {};
    return {.pInputSignature = signatures->pInputSignature,
            .NumInputSignatureEntries = signatures->NumInputSignatureEntries,
            .pOutputSignature = signatures->pOutputSignature,
            .NumOutputSignatureEntries = signatures->NumOutputSignatureEntries};
}

// Where the thread isn't needed for it, a first program in haste only costs time.
bool BeginsInHaste(const Device& device, Stage stage) {
    return stage == Stage::Pixel && !device.tool && device.compiler->scheduler;
}

// In front of all others come only better programs for what is drawn, and what a profile wants there.
uint32_t PriorityOf(const Device& device, const ShaderObject& shader) {
    if (device.info.Has(adapter_info::kCompilesInKnownOrder)) return ShaderValues::CompilePriorityOf(shader.codeHash);
    // The number is cut off below kFront, which is kept for jobs such as those of AskForBetter:
    // should Next() ever return kFront, the shader gets kFront - 1.
    return std::min(device.compiler->priorities.Next(), WorkQueue::kFront - 1);
}

// False when this thread made the program, whatever became of it.
bool StartFirstProgram(Device& device, ShaderObject& shader) {
    using enum CompileOptions::Effort;
    // Each look into the cache replaces `program`, and a miss leaves the last one there to be
    // compiled: the Quick one for a shader that begins in haste, the Full one for others.
    auto& program = shader.program;
    const auto isCached = [&](CompileOptions::Effort effort) {
        program = std::make_unique<ShaderVariant>(shader, CompileOptions{.effort = effort}, ShaderVariant::Role::First);
        return program->LookUp();
    };
    bool found = isCached(Full);
    // Has to come before the Quick attempt. The profiler takes the key of its record from
    // `program`, and this way it is that of the Full one, however the shader begins.
    if (ProfilerLink* const profiler = ProfilerOf(device)) profiler->ShaderCreated(shader);
    found = found || (BeginsInHaste(device, shader.stage) && isCached(Quick));
    const bool isOwn = shader.request && shader.request->isOwnProgram;
    // The exchange lets just one thread see false for a stage, even if several create shaders at
    // once. A shader found in the cache doesn't touch the flag, as the exchange isn't reached.
    const bool isFirst = !found && !device.compiler->hasCompiled[static_cast<uint32_t>(shader.stage)].exchange(true);
    // Only a miss may go to the queue. What was found, the driver's own programs and, for stages
    // with firstHere, the first one to be compiled are finished on this thread.
    if (!found && !isOwn && !(isFirst && CompileTraitsOf(shader.stage).firstHere))
        return SubmitCompileJob(device, *program, PriorityOf(device, shader));
    RunCompileJob(device, *program);
    return false;
}

// Expects that the handle already holds null, and fills it only at the very end. On each earlier
// return the unique_ptr destroys the shader, and its destructor cancels a job that is still under
// way.
void CreateShader(Device& device, D3D10DDI_HSHADER hShader, Stage stage, const ShaderSource& source, ErrorSite site) {
    auto shader = std::make_unique<ShaderObject>(device, stage, source);
    // Must be there before StartFirstProgram, which looks at the request, as does the profiler.
    if (stage == Stage::Pixel) shader->request = TakeShaderRequest(device);
    // A failure can be reported here only if this thread made the program. For a queued one the
    // result isn't known yet; HasProgram deals with it when the shader is used.
    if (!StartFirstProgram(device, *shader) && !shader->program->IsDone())
        return ReportError(device, shader->program->Result(), site);
    if (NameIfAsked(device, shader.get(), shader->registration, site)) PutObject(hShader.pDrvPrivate, shader.release());
}

void CreateShader(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader, Stage stage, const UINT* code,
                  const TessellationSignatures* signatures) {
    Device& device = DeviceFrom(hDevice);
    // Comes first, so that the handle holds null whichever check or step fails later.
    PutObject<ShaderObject>(hShader.pDrvPrivate, nullptr);
    const ErrorSite site = CompileTraitsOf(stage).site;
    if (!IsCodeOf(stage, code)) return ReportError(device, kErrNullArgument, site);
    CreateShader(device, hShader, stage, {.code = code, .signatures = signatures}, site);
}

void CreateShader(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader, Stage stage, const UINT* code,
                  const StageSignatures* signatures) {
    // `all` lives only until this call returns, so nothing may keep the pointer to it beyond the
    // creation. Without signatures a null pointer goes on, not an empty structure.
    const TessellationSignatures all = WithoutPatch(signatures);
    CreateShader(hDevice, hShader, stage, code, signatures ? &all : nullptr);
}

// Only what has been bound is known there. A shader that couldn't be created never was, and other threads than the
// device's may create it.
void ForgetShader(Device& device, const ShaderObject& shader) {
    // These three hold on to shaders by pointer or record, so they have to let go before the
    // shader is deleted.
    if (auto& pipelines = device.compiler->pipelines) pipelines->Forget(shader);
    if (ProfilerLink* const profiler = ProfilerOf(device)) profiler->ShaderDestroyed(shader);
    // `known` refers to the stage's own pointer. It is cleared only if it belongs to this shader;
    // bindings of another one that is bound by now stay.
    if (KnownBindings*& known = device.bindings.At(shader.stage).known; known && known->IsOf(&shader)) known = nullptr;
}

// Nobody who draws waits for a compile.
bool EndShader(Device& device, DeviceObject& object) {
    auto& shader = static_cast<ShaderObject&>(object);
    // While a compile is pending, nothing is forgotten or freed, and the shader stays whole for a
    // later attempt. Only the call that returns true deletes it.
    if (!shader.EndCompiles()) return false;
    ForgetShader(device, shader);
    delete &shader;
    return true;
}

}  // namespace

void DDI_CALL CreateVertexShader(D3D10DDI_HDEVICE hDevice, const UINT* pShaderCode, D3D10DDI_HSHADER hShader,
                                 RuntimeHandle, const StageSignatures* pStageSigs) {
    CreateShader(hDevice, hShader, Stage::Vertex, pShaderCode, pStageSigs);
}

void DDI_CALL CreateGeometryShader(D3D10DDI_HDEVICE hDevice, const UINT* pShaderCode, D3D10DDI_HSHADER hShader,
                                   RuntimeHandle, const StageSignatures* pStageSigs) {
    CreateShader(hDevice, hShader, Stage::Geometry, pShaderCode, pStageSigs);
}

void DDI_CALL CreatePixelShader(D3D10DDI_HDEVICE hDevice, const UINT* pShaderCode, D3D10DDI_HSHADER hShader,
                                RuntimeHandle, const StageSignatures* pStageSigs) {
    CreateShader(hDevice, hShader, Stage::Pixel, pShaderCode, pStageSigs);
}

// Hull and domain shaders hand their signatures on as they are, patch constants included, and so
// don't go through WithoutPatch.
void DDI_CALL CreateHullShader(D3D10DDI_HDEVICE hDevice, const UINT* pShaderCode, D3D10DDI_HSHADER hShader,
                               RuntimeHandle, const TessellationSignatures* pTessSigs) {
    CreateShader(hDevice, hShader, Stage::Hull, pShaderCode, pTessSigs);
}

void DDI_CALL CreateDomainShader(D3D10DDI_HDEVICE hDevice, const UINT* pShaderCode, D3D10DDI_HSHADER hShader,
                                 RuntimeHandle, const TessellationSignatures* pTessSigs) {
    CreateShader(hDevice, hShader, Stage::Domain, pShaderCode, pTessSigs);
}

void DDI_CALL CreateComputeShader(D3D10DDI_HDEVICE hDevice, const UINT* pShaderCode, D3D10DDI_HSHADER hShader,
                                  RuntimeHandle) {
    // The cast picks the overload. A bare nullptr would fit both kinds of signatures and be
    // ambiguous.
    CreateShader(hDevice, hShader, Stage::Compute, pShaderCode, static_cast<const StageSignatures*>(nullptr));
}

// Without tokens, the vertices of the stage before are written as they are.
void DDI_CALL CreateGeometryShaderWithStreamOutput(D3D10DDI_HDEVICE hDevice,
                                                   const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT* pCreateGSSO,
                                                   D3D10DDI_HSHADER hShader, RuntimeHandle,
                                                   const StageSignatures* pStageSigs) {
    Device& device = DeviceFrom(hDevice);
    constexpr ErrorSite kSite = ErrorSite::GeometryShaderStreamOutput;
    PutObject<ShaderObject>(hShader.pDrvPrivate, nullptr);
    if (!pCreateGSSO) return ReportError(device, kErrNullArgument, kSite);
    // Checked before anything in the structure is used; a null structure and an unusable one give
    // different errors.
    if (!IsUsable(*pCreateGSSO)) return ReportError(device, E_INVALIDARG, kSite);
    const UINT* const code = pCreateGSSO->pShaderCode;
    // Null code is valid here and skips the check, which is why this function doesn't go through
    // the common overload. ShaderObject then takes the pass-through version and a hash of 0.
    if (code && !IsCodeOf(Stage::Geometry, code)) return ReportError(device, kErrNullArgument, kSite);

    const TessellationSignatures signatures = WithoutPatch(pStageSigs);
    CreateShader(device, hShader, Stage::Geometry,
                 {.code = code, .signatures = pStageSigs ? &signatures : nullptr, .streamOutput = pCreateGSSO}, kSite);
}

void DDI_CALL DestroyShader(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader) {
    // Has to happen first, since ReleaseObject may delete the shader through EndShader.
    ShaderFrom(hShader)->registration.Leave();
    ReleaseObject(hDevice, hShader.pDrvPrivate, EndShader);
}

// Tools find a shader's debug information in its container.
void DDI_CALL AssignDebugBinary(D3D10DDI_HDEVICE, D3D10DDI_HSHADER, UINT, const void*) {}

}  // namespace CORE
