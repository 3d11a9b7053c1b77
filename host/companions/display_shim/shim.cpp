// Shows pictures as negatives, so that anybody sees that the shim is there.
#include "ddi/shader_assembler.h"
#include "host/companions/display_shim/shim_control.h"

#include <string_view>
#include <utility>

#define EXPORTED extern "C" __attribute__((visibility("default")))

namespace host {
namespace {

ShimControl control;

// Each thread starts at its own ID and steps by 64 in both directions, so thread (5, 3) takes x =
// 5, 69, 133 and so on in rows 3, 67, 131. Both loops test against the size before they touch a
// pixel, so threads beyond a small picture's edge write nothing. Only xyz become 1 - color; alpha
// is stored as it was loaded.
constexpr std::string_view kNegative = R"(
    cs_5_0
    dcl_resource_texture2d (float,float,float,float) t0
    dcl_uav_typed_texture2d (float,float,float,float) u0
    dcl_input vThreadID.xy
    dcl_thread_group 16, 16, 1
    resinfo_uint size.xy, l(0), t0
    mov pixel.y, vThreadID.y
    mov pixel.zw, l(0)
    loop
        uge isOutside.x, pixel.y, size.y
        breakc_nz isOutside.x
        mov pixel.x, vThreadID.x
        loop
            uge isOutside.x, pixel.x, size.x
            breakc_nz isOutside.x
            ld color, pixel, t0
            add color.xyz, -color.xyzx, l(1.0, 1.0, 1.0, 0.0)
            store_uav_typed u0.xyzw, pixel, color
            iadd pixel.x, pixel.x, l(64)
        endloop
        iadd pixel.y, pixel.y, l(64)
    endloop
    ret
)";
// Four groups of 16 threads make 64, which must match the step in the shader: a lower product
// leaves gaps, a higher one writes pixels twice.
constexpr UINT kGroups = 4;  // in both directions; each thread has every 64th pixel

// The library's part of a device leads to its shader.
std::byte*& MemoryOf(ShimDevice& device) {
    // The reference leads into the device itself, so assigning to it stores the pointer there. The
    // bytes must have room and alignment for one.
    return *reinterpret_cast<std::byte**>(device.ofLibrary.data());
}

void CallWrongly(const ShimDevice& device) {
    for (uint32_t i = 0; i < control.wrongCalls; ++i) device.functions->pfnQueryEnd(device.hDevice, {});
}

}  // namespace
}  // namespace host

using host::control;

EXPORTED host::ShimControl* ShimControlOfFile() {
    return &control;
}

EXPORTED int32_t DDI_CALL DPPShimDLLCheckPluginDLL() {
    // The call is noted before a throw, so it shows in the list even when no answer comes.
    control.calls.emplace_back("CheckPluginDLL");
    if (control.throws) throw 1;
    return control.check;
}

EXPORTED int32_t DDI_CALL DPPShimDLLInitialize() {
    control.calls.emplace_back("Initialize");
    return control.initialization;
}

EXPORTED void DDI_CALL DPPShimDLLUnInitialize() {
    control.calls.emplace_back("UnInitialize");
    if (control.throws) throw 1;
}

EXPORTED int32_t DDI_CALL DPPShimDLLCreateNotification(ShimCreation* creation) {
    control.calls.emplace_back("CreateNotification");
    if (control.throws) throw 1;
    if (control.creation != 0) return control.creation;
    ShimDevice& device = *creation->device;
    const AssembledShader shader = AssembleShader(host::kNegative);
    const D3D11_1DDIARG_STAGE_IO_SIGNATURES none{};
    // The driver builds its shader in memory that the caller provides, so the size is asked first,
    // and the handle for the creation is simply that memory.
    const SIZE_T bytes = device.functions->pfnCalcPrivateShaderSize(device.hDevice, shader.Code(), &none);
    auto& memory = host::MemoryOf(device);
    memory = new std::byte[bytes];
    device.functions->pfnCreateComputeShader(device.hDevice, shader.Code(), {memory}, nullptr);
    host::CallWrongly(device);
    return 0;
}

EXPORTED void DDI_CALL DPPShimDLLDestroyIntermediateResources(ShimDevice* device) {
    control.calls.emplace_back("DestroyIntermediateResources");
    // Taking the pointer out leaves null behind, so a repeated call destroys nothing twice. The
    // shader must be destroyed before its memory is freed, and both happen before a throw.
    std::byte* const memory = std::exchange(host::MemoryOf(*device), nullptr);
    if (memory) device->functions->pfnDestroyShader(device->hDevice, {memory});
    delete[] memory;
    if (control.throws) throw 1;
}

// What is bound stands in the device first: the driver may ask for it at once.
EXPORTED int32_t DDI_CALL DPPShimDLLPresentNotification(ShimPresent* present) {
    control.calls.emplace_back("PresentNotification");
    // The callback runs before the answer is read, so it can still change control.present.
    control.whilePresenting();
    if (control.present != 0) return control.present;
    ShimDevice& device = *present->device;
    device.shader = {host::MemoryOf(device)};
    device.resources = {{device.surfaces->pictureView}, 1};
    device.accessed = {{device.surfaces->resultAccess}, 1};
    const D3D11DDI_DEVICEFUNCS& functions = *device.functions;
    host::CallWrongly(device);
    functions.pfnCsSetShader(device.hDevice, device.shader);
    functions.pfnCsSetShaderResources(device.hDevice, 0, 1, device.resources.handles.data());
    functions.pfnCsSetUnorderedAccessViews(device.hDevice, 0, 1, device.accessed.handles.data(), nullptr);
    functions.pfnDispatch(device.hDevice, host::kGroups, host::kGroups, 1);
    return 0;
}
