/*
 * Builds the tables through which calls pass the metrics layer in both directions. Inward calls
 * find the next layer's table in the device's block; callbacks find the block in the registry, by
 * the runtime's handle. A shader's memory begins with a prefix that holds the hash of its code, so
 * shader handles are moved past it on their way inward. Setting a shader copies its hash and both
 * of its addresses into the block. Deferred contexts get a block and a table of their own, and
 * destroying a device or context ends its block.
 */
#include "driver/layers/metrics/device_functions.h"

#include "driver/common/exceptions.h"
#include "driver/layers/forwarding.h"
#include "driver/layers/metrics/device_block.h"
#include "driver/layers/metrics/shader_hash.h"

namespace {

using Device = D3D11DDI_DEVICEFUNCS;
using Context = D3D11DDI_CONTEXTFUNCS;

// Begins the memory that the runtime keeps for a shader. The next layer's part comes behind it.
struct ShaderPrefix {
    // Written as 0. With the hash it makes the prefix 8 bytes long, so the next layer's part keeps
    // an alignment of 8: memory at 0x1000 gives it 0x1008.
    uint32_t reserved;
    uint32_t hash;
};
void* Behind(void* memory) {
    // Null must stay null, because a null handle unbinds a shader; moved by 8 it would look like a
    // real one.
    return memory ? static_cast<ShaderPrefix*>(memory) + 1 : nullptr;
}

struct ToNextLayer : PassesArguments {
    using PassesArguments::Translated;
    // Applies to shader handles alone. The using declaration above is needed because this overload
    // would otherwise hide the inherited ones, which take care of the other argument types.
    static D3D10DDI_HSHADER Translated(D3D10DDI_HSHADER shader) { return {Behind(shader.pDrvPrivate)}; }
};
struct ToNextDevice : ToNextLayer {
    static const Device* TableFor(D3D10DDI_HDEVICE hDevice) { return &MetricsBlockOf(hDevice).functions; }
};
struct ToNextContext : ToNextLayer {
    static const Context* TableFor(D3D10DDI_HDEVICE hDevice) { return &MetricsBlockOf(hDevice).contextFunctions; }
};
struct ToNextDxgi {
    static const DXGI_DDI_BASE_FUNCTIONS* TableFor(D3D10DDI_HDEVICE hDevice) {
        return &MetricsBlockOf(hDevice).dxgiFunctions;
    }
};

// --- shaders -------------------------------------------------------------------------------------------------------

// The next layer needs its own memory, and it needs it twice.
template <class Way, auto entry, class = decltype(entry)>
struct ShaderSize;
template <class Way, auto entry, class Table, class... Arguments>
struct ShaderSize<Way, entry, SIZE_T (DDI_CALL* Table::*)(Arguments...)> {
    static SIZE_T DDI_CALL Call(Arguments... arguments) {
        // If the next layer asks for 100 bytes, the runtime is told 2 * 100 + 8 = 208.
        return 2 * Passed<Way, entry>::Call(arguments...) + sizeof(ShaderPrefix);
    }
};

const UINT* CodeOf(const UINT* code) {
    return code;
}
// With stream output the code comes inside a structure; the overloads let one CreateShader hash
// both forms.
const UINT* CodeOf(const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT* creation) {
    return creation->pShaderCode;
}

template <class Way, auto entry, class = decltype(entry)>
struct CreateShader;
template <class Way, auto entry, class Table, class Code, class... Signatures>
struct CreateShader<Way, entry,
                    void (DDI_CALL* Table::*)(D3D10DDI_HDEVICE, const Code*, D3D10DDI_HSHADER, RuntimeHandle,
                                              Signatures...)> {
    static void DDI_CALL Call(D3D10DDI_HDEVICE hDevice, const Code* code, D3D10DDI_HSHADER hShader,
                              RuntimeHandle hRTShader, Signatures... signatures) {
        // Passed moves hShader behind the prefix, so the next layer builds its shader there. The
        // prefix itself is then filled in at the address that the runtime knows, where SetShader
        // reads the hash.
        Passed<Way, entry>::Call(hDevice, code, hShader, Behind(hRTShader), signatures...);
        *static_cast<ShaderPrefix*>(hShader.pDrvPrivate) = {0, ShaderBytecodeHash32(CodeOf(code))};
    }
};

template <class Way, auto entry, uint32_t stage, class = decltype(entry)>
struct SetShader;
template <class Way, auto entry, uint32_t stage, class Table, class... Interfaces>
struct SetShader<Way, entry, stage, void (DDI_CALL* Table::*)(D3D10DDI_HDEVICE, D3D10DDI_HSHADER, Interfaces...)> {
    static void DDI_CALL Call(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader, Interfaces... interfaces) {
        Passed<Way, entry>::Call(hDevice, hShader, interfaces...);
        void* const handle = hShader.pDrvPrivate;
        BoundShaderRecord& shaders = MetricsBlockOf(hDevice).shaders;
        shaders.inner[stage] = Behind(handle);
        shaders.handle[stage] = handle;
        // A null handle has no prefix to read. Unbinding thus leaves null, null and 0 for the
        // stage.
        shaders.hash[stage] = handle ? static_cast<const ShaderPrefix*>(handle)->hash : 0;
    }
};

// --- devices and contexts ------------------------------------------------------------------------------------------

// The next layer changes entries of its table while the runtime calls it, and that table stays where it is.
template <class Way>
void DDI_CALL RelocateDeviceFuncs(D3D10DDI_HDEVICE hDevice, Device*) {
    // The address from the runtime is dropped: the next layer's table lies in the block, not in
    // the runtime's memory, so the next layer is told the place that it already has.
    MetricsDeviceBlock& block = MetricsBlockOf(hDevice);
    Way::TableFor(hDevice)->pfnRelocateDeviceFuncs(hDevice, &block.functions);
}

template <class Way>
void DDI_CALL DestroyDevice(D3D10DDI_HDEVICE hDevice) {
    // Declared first so that it ends last: the block stays registered while the next layer
    // destroys its device, and callbacks made meanwhile still find it. The library is closed
    // before that, while the next layer's device still exists. The memory is the runtime's, so
    // only the destructor runs.
    const OwnedMetricsBlock block(&MetricsBlockOf(hDevice));
    block->CloseLibrary();
    Way::TableFor(hDevice)->pfnDestroyDevice(hDevice);
}

template <class Way>
SIZE_T DDI_CALL CalcPrivateDeferredContextSize(D3D10DDI_HDEVICE hDevice, const void* arguments) {
    return Way::TableFor(hDevice)->pfnCalcPrivateDeferredContextSize(hDevice, arguments) + kMetricsPrivateBytes;
}

template <class Way, auto entry>
HRESULT DDI_CALL CreateDeferredContext(D3D10DDI_HDEVICE hDevice,
                                       const D3D11DDIARG_CREATEDEFERREDCONTEXT* arguments) try {
    // Asks the next layer itself, without this layer's addition, to learn where its memory ends.
    // With the context at 0x1000 and a size of 0x208, the block goes to 0x1210, the next multiple
    // of 16.
    const SIZE_T size = Way::TableFor(hDevice)->pfnCalcPrivateDeferredContextSize(hDevice, &arguments->Flags);
    OwnedMetricsBlock block = AddMetricsBlock(arguments->hDrvContext, size, *arguments);
    std::memcpy(arguments->p11ContextFuncs, &kMetricsContextFunctions, kContextFunctionCount * sizeof(void*));
    const auto callbacks = Merge(kMetricsCoreLayerCallbacks, block->runtime.coreLayer);
    // A copy, so that the runtime's arguments stay as they are while the next layer writes its
    // functions into the block. The copy and the callbacks live only until this function returns.
    D3D11DDIARG_CREATEDEFERREDCONTEXT next = *arguments;
    next.p11ContextFuncs = &block->contextFunctions;
    next.p11UMCallbacks = &callbacks;
    const HRESULT hr = (Way::TableFor(hDevice)->*entry)(hDevice, &next);
    // On success the block stays in the context's memory until DestroyDevice takes it up again. On
    // failure, or after an exception, its owner unregisters and destroys it.
    if (Succeeded(hr)) block.release();
    return hr;
} catch (...) {
    return ResultOfException();
}

template <class Way>
SIZE_T DDI_CALL CalcDeferredContextHandleSize(D3D10DDI_HDEVICE hDevice, UINT handleType, void* object) {
    constexpr UINT kShader = 4;
    // Only a shader's object begins with the prefix, so other objects go on unmoved.
    return Way::TableFor(hDevice)->pfnCalcDeferredContextHandleSize(hDevice, handleType,
                                                                    handleType == kShader ? Behind(object) : object);
}

// -------------------------------------------------------------------------------------------------------------------

template <class Way, class Functions>
constexpr Functions FunctionsOf() {
    // Every entry starts as one that passes the call on; those that need more are replaced below.
    // This serves both tables, as entries are named through Functions.
    Functions functions = DeviceFunctionsThrough<Way, Functions>();
// The comma appears only if a stage follows: PsSetShader becomes SetShader<Way,
// &Functions::pfnPsSetShader, 0>, while CreateHullShader gets no third argument.
#define TAKE(name, Wrapper, ...) \
    functions.pfn##name = Wrapper<Way, &Functions::pfn##name __VA_OPT__(, ) __VA_ARGS__>::Call
    TAKE(CalcPrivateShaderSize, ShaderSize);
    TAKE(CalcPrivateGeometryShaderWithStreamOutput, ShaderSize);
    TAKE(CalcPrivateTessellationShaderSize, ShaderSize);
    TAKE(CreateVertexShader, CreateShader);
    TAKE(CreateGeometryShader, CreateShader);
    TAKE(CreatePixelShader, CreateShader);
    TAKE(CreateGeometryShaderWithStreamOutput, CreateShader);
    TAKE(CreateHullShader, CreateShader);
    TAKE(CreateDomainShader, CreateShader);
    TAKE(CreateComputeShader, CreateShader);
    // The last number is the index into BoundShaderRecord and must keep its order. The variants
    // with interfaces use the same indices, so either way of setting a shader replaces the other's
    // record.
    TAKE(PsSetShader, SetShader, 0);
    TAKE(VsSetShader, SetShader, 1);
    TAKE(GsSetShader, SetShader, 2);
    TAKE(HsSetShader, SetShader, 3);
    TAKE(DsSetShader, SetShader, 4);
    TAKE(CsSetShader, SetShader, 5);
    TAKE(PsSetShaderWithIfaces, SetShader, 0);
    TAKE(VsSetShaderWithIfaces, SetShader, 1);
    TAKE(GsSetShaderWithIfaces, SetShader, 2);
    TAKE(HsSetShaderWithIfaces, SetShader, 3);
    TAKE(DsSetShaderWithIfaces, SetShader, 4);
    TAKE(CsSetShaderWithIfaces, SetShader, 5);
#undef TAKE
    functions.pfnRelocateDeviceFuncs = RelocateDeviceFuncs<Way>;
    functions.pfnDestroyDevice = DestroyDevice<Way>;
    functions.pfnCalcPrivateDeferredContextSize = CalcPrivateDeferredContextSize<Way>;
    functions.pfnCreateDeferredContext = CreateDeferredContext<Way, &Functions::pfnCreateDeferredContext>;
    functions.pfnRecycleCreateDeferredContext = CreateDeferredContext<Way, &Functions::pfnRecycleCreateDeferredContext>;
    functions.pfnCalcDeferredContextHandleSize = CalcDeferredContextHandleSize<Way>;
    return functions;
}

// --- outward -------------------------------------------------------------------------------------------------------

template <const MetricsDeviceBlock* (*find)(RuntimeHandle), auto table>
struct ToRuntime : PassesArguments {
    // The find inside decltype is not evaluated. The one lookup is in the body, and an unknown
    // handle gives a null table.
    static auto TableFor(RuntimeHandle handle) -> decltype(&(find(handle)->runtime.*table)) {
        const MetricsDeviceBlock* const block = find(handle);
        return block ? &(block->runtime.*table) : nullptr;
    }
};
using Registry = MetricsDeviceRegistry;

// Comes with the adapter, not with the device.
HRESULT DDI_CALL Escape(RuntimeHandle hRTAdapter, D3DDDICB_ESCAPE* escape) {
    // The newest device of the adapter supplies the function. It is called after the registry's
    // mutex has been released, so it may lead back to the registry.
    const auto send = Registry::FindEscape(hRTAdapter);
    return send ? send(hRTAdapter, escape) : E_INVALIDARG;
}

}  // namespace

// The header's extern declarations give these constants external linkage; constexpr alone would
// keep them inside this file.
constexpr D3D11DDI_DEVICEFUNCS kMetricsDeviceFunctions = FunctionsOf<ToNextDevice, Device>();
constexpr D3D11DDI_CONTEXTFUNCS kMetricsContextFunctions = FunctionsOf<ToNextContext, Context>();
constexpr DXGI_DDI_BASE_FUNCTIONS kMetricsDxgiFunctions = DxgiFunctionsThrough<ToNextDxgi>();

constexpr D3DDDI_DEVICECALLBACKS kMetricsKernelCallbacks = [] {
    auto callbacks = KernelCallbacksThrough<ToRuntime<Registry::FindByRuntimeDevice, &RuntimeCallbacks::kernel>>();
    // The other entries look for a device's handle, and an adapter's handle would not be found
    // that way.
    callbacks.pfnEscapeCb = Escape;
    return callbacks;
}();
constexpr DXGI_DDI_BASE_CALLBACKS kMetricsDxgiCallbacks =
    DxgiCallbacksThrough<ToRuntime<Registry::FindByRuntimeDevice, &RuntimeCallbacks::dxgi>>();
// Searched by the core layer's handle because contexts have no other, so this works for them as
// well as for devices.
constexpr D3D11DDI_CORELAYER_DEVICECALLBACKS kMetricsCoreLayerCallbacks =
    CoreLayerCallbacksThrough<ToRuntime<Registry::FindByCoreLayer, &RuntimeCallbacks::coreLayer>>();
