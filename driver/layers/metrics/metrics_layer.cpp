// The metrics layer opens the metrics library for each device, and knows the shaders that performance tools ask about:
// every call passes, and shaders leave their traces.
#include "driver/layers/base/layer.h"
#include "driver/layers/metrics/metrics_device.h"
#include "driver/layers/metrics/shader_hash.h"

namespace {

// Tells the templates of the layer base what they need of this layer: the type of its device, the
// word that leads to it, sizes and tables.
struct MetricsLayer {
    using Device = MetricsDevice;
    static constexpr auto kWord = &LayerWords::metrics;
    static constexpr Layer kPlace = Layer::Metrics;

    static SIZE_T Bytes(const Adapter&);
    static D3D11DDI_DEVICEFUNCS Functions(const Device&);
    static DXGI_DDI_BASE_FUNCTIONS DxgiFunctions(const Device&);
    static RuntimeCallbacks Callbacks(const Device&);

    // A deferred context gets a MetricsDevice of its own, so it needs as much memory as a device.
    static constexpr SIZE_T kContextBytes = kMetricsPrivateBytes;
    static const D3D11DDI_CONTEXTFUNCS kContextFunctions;
};

// Begins the memory that the runtime keeps for a shader. The next layer's part comes behind it.
struct ShaderPrefix {
    // Keeps the prefix at eight bytes, so what lies behind it stays aligned to eight if the memory
    // was.
    uint32_t reserved;
    uint32_t hash;
};
// Null stays null: a stage without a shader must not reach the next layer as address 8.
void* Behind(void* memory) {
    return memory ? static_cast<ShaderPrefix*>(memory) + 1 : nullptr;
}

// Handles are translated by their type. The using line brings in the base's overloads for all
// others, which the one for shaders would otherwise hide.
struct NextHandles : PassesArguments {
    using PassesArguments::Translated;
    static D3D10DDI_HSHADER Translated(D3D10DDI_HSHADER shader) { return {Behind(shader.pDrvPrivate)}; }
};
using NextDevice = ToNextDevice<MetricsLayer, NextHandles>;
using NextContext = ToNextContext<MetricsLayer, NextHandles>;

// --- shaders -------------------------------------------------------------------------------------------------------

// The next layer needs its own memory, and it needs it twice.
template <class Way, auto entry, class = decltype(entry)>
struct ShaderSize;
// Takes the type of the table's entry apart, so that Call has just the signature that the entry
// needs. If the next layer asks for 100 bytes, the runtime is told 2 * 100 + 8 = 208.
template <class Way, auto entry, class Table, class... Arguments>
struct ShaderSize<Way, entry, SIZE_T (DDI_CALL* Table::*)(Arguments...)> {
    static SIZE_T DDI_CALL Call(Arguments... arguments) {
        return 2 * Passed<Way, entry>::Call(arguments...) + sizeof(ShaderPrefix);
    }
};

const UINT* CodeOf(const UINT* code) {
    return code;
}
// This creation has the code inside a structure. Null gives null, which hashes to 0.
const UINT* CodeOf(const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT* creation) {
    return creation ? creation->pShaderCode : nullptr;
}

template <class Way, auto entry, class = decltype(entry)>
struct CreateShader;
template <class Way, auto entry, class Table, class Code, class... Signatures>
struct CreateShader<Way, entry,
                    void (DDI_CALL* Table::*)(D3D10DDI_HDEVICE, const Code*, D3D10DDI_HSHADER, RuntimeHandle,
                                              Signatures...)> {
    static void DDI_CALL Call(D3D10DDI_HDEVICE hDevice, const Code* code, D3D10DDI_HSHADER hShader,
                              RuntimeHandle hRTShader, Signatures... signatures) {
        // The shader's handle goes in as the runtime knows it, since the way translates it by
        // type. The prefix lies before the next layer's part, so filling it afterwards overwrites
        // nothing there.
        Passed<Way, entry>::Call(hDevice, code, hShader, Behind(hRTShader), signatures...);
        *static_cast<ShaderPrefix*>(hShader.pDrvPrivate) = {0, ShaderBytecodeHash32(CodeOf(code))};
    }
};

template <class Way, auto entry, uint32_t stage, class = decltype(entry)>
struct SetShader;
template <class Way, auto entry, uint32_t stage, class Table, class... Interfaces>
struct SetShader<Way, entry, stage, void (DDI_CALL* Table::*)(D3D10DDI_HDEVICE, D3D10DDI_HSHADER, Interfaces...)> {
    // Notes the shader once the next layer has been told. The hash was computed at creation and is
    // only read from the prefix here, so a binding costs little. A null handle clears the stage's
    // three entries.
    static void DDI_CALL Call(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader, Interfaces... interfaces) {
        Passed<Way, entry>::Call(hDevice, hShader, interfaces...);
        void* const handle = hShader.pDrvPrivate;
        BoundShaderRecord& shaders = MetricsDeviceOf(hDevice).shaders;
        shaders.inner[stage] = Behind(handle);
        shaders.handle[stage] = handle;
        shaders.hash[stage] = handle ? static_cast<const ShaderPrefix*>(handle)->hash : 0;
    }
};

template <class Way>
SIZE_T DDI_CALL CalcDeferredContextHandleSize(D3D10DDI_HDEVICE hDevice, UINT handleType, void* object) {
    // The object comes without a type to translate it by, so shaders are picked out by handleType.
    // Other objects have no prefix and pass as they are.
    constexpr UINT kShader = 4;
    return Way::TableFor(hDevice)->pfnCalcDeferredContextHandleSize(hDevice, handleType,
                                                                    handleType == kShader ? Behind(object) : object);
}

// -------------------------------------------------------------------------------------------------------------------

template <class Way, class Functions>
constexpr Functions FunctionsOf() {
    Functions functions = DeviceFunctionsThrough<Way, Functions>();
// The name serves both as the entry to replace and as the one that the wrapper passes on to, so
// the two can't differ. The comma before the stage appears only where one is given.
#define TAKE(name, Wrapper, ...) \
    functions.pfn##name = Wrapper<Way, &Functions::pfn##name __VA_OPT__(, ) __VA_ARGS__>::Call
    // The three sizes belong together with the seven creations below: these write a prefix, and
    // without room for it the next layer's part would run past the end of the memory.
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
    // The numbers index the arrays of BoundShaderRecord and must keep its order, from 0 for pixel
    // to 5 for compute.
    TAKE(PsSetShader, SetShader, 0);
    TAKE(VsSetShader, SetShader, 1);
    TAKE(GsSetShader, SetShader, 2);
    TAKE(HsSetShader, SetShader, 3);
    TAKE(DsSetShader, SetShader, 4);
    TAKE(CsSetShader, SetShader, 5);
    // These bring interfaces along but bind to the same stages, so both ways of binding write the
    // same entries.
    TAKE(PsSetShaderWithIfaces, SetShader, 0);
    TAKE(VsSetShaderWithIfaces, SetShader, 1);
    TAKE(GsSetShaderWithIfaces, SetShader, 2);
    TAKE(HsSetShaderWithIfaces, SetShader, 3);
    TAKE(DsSetShaderWithIfaces, SetShader, 4);
    TAKE(CsSetShaderWithIfaces, SetShader, 5);
#undef TAKE
    functions.pfnCalcDeferredContextHandleSize = CalcDeferredContextHandleSize<Way>;
    TakeContexts<MetricsLayer, Way>(functions);
    return functions;
}

// --- outward -------------------------------------------------------------------------------------------------------

struct ToRuntimesCoreLayer : PassesArguments {
    static const D3D11DDI_CORELAYER_DEVICECALLBACKS* TableFor(RuntimeHandle hRTCoreLayer) {
        return ToCoreLayer<MetricsLayer>::TableFor(hRTCoreLayer);
    }
};
template <auto table>
struct ToRuntime : PassesArguments {
    static auto TableFor(RuntimeHandle hRTDevice) {
        const MetricsDevice* const device = metrics_registry::FindByRuntimeDevice(hRTDevice);
        return device ? &(device->runtime.*table) : nullptr;
    }
};

// Comes with the adapter, not with the device.
HRESULT DDI_CALL Escape(RuntimeHandle hRTAdapter, D3DDDICB_ESCAPE* escape) {
    const auto send = metrics_registry::FindEscape(hRTAdapter);
    return send ? send(hRTAdapter, escape) : E_INVALIDARG;
}

constexpr D3D11DDI_DEVICEFUNCS kDeviceFunctions = FunctionsOf<NextDevice, D3D11DDI_DEVICEFUNCS>();
constexpr DXGI_DDI_BASE_FUNCTIONS kDxgiFunctions = DxgiFunctionsThrough<ToNextDxgi<MetricsLayer>>();

constexpr RuntimeCallbacks kCallbacks = [] {
    RuntimeCallbacks callbacks;
    callbacks.kernel = KernelCallbacksThrough<ToRuntime<&RuntimeCallbacks::kernel>>();
    // Must follow the line above, which fills the whole table: the entry from there would look for
    // a device by a handle that names an adapter.
    callbacks.kernel.pfnEscapeCb = Escape;
    callbacks.coreLayer = CoreLayerCallbacksThrough<ToRuntimesCoreLayer>();
    callbacks.dxgi = DxgiCallbacksThrough<ToRuntime<&RuntimeCallbacks::dxgi>>();
    return callbacks;
}();

}  // namespace

// Defined out here because FunctionsOf comes after MetricsLayer and uses it as a complete type.
constexpr D3D11DDI_CONTEXTFUNCS MetricsLayer::kContextFunctions = FunctionsOf<NextContext, D3D11DDI_CONTEXTFUNCS>();

SIZE_T MetricsLayer::Bytes(const Adapter&) {
    return kMetricsPrivateBytes;
}
D3D11DDI_DEVICEFUNCS MetricsLayer::Functions(const Device&) {
    return kDeviceFunctions;
}
DXGI_DDI_BASE_FUNCTIONS MetricsLayer::DxgiFunctions(const Device&) {
    return kDxgiFunctions;
}
RuntimeCallbacks MetricsLayer::Callbacks(const Device&) {
    return kCallbacks;
}
void InstallMetricsLayer(Adapter&, D3D10_2DDI_ADAPTERFUNCS& functions) {
    InstallLayer<MetricsLayer>(functions);
}
