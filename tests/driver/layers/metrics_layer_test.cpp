// The metrics layer lets every call pass, and remembers shaders by their code.
#include "driver/adapter/adapter.h"
#include "driver/layers/metrics/metrics_device.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"

#include <algorithm>

namespace {

using testing::Contains;
using testing::ElementsAre;

// --- with a core behind it -----------------------------------------------------------------------------------------

class LayeredDevices : public testing::TestWithParam<Family> {};
ON_BOTH_FAMILIES(LayeredDevices);

// Another device of the other family stands beside the drawing one for the whole test, and a
// second one comes and goes on the same adapter, so the layer has to keep several devices apart
// while the first still draws as expected.
TEST_P(LayeredDevices, DrawAsOthersDo) {
    const Family other = GetParam() == Family::Kin9 ? Family::Kin11 : Family::Kin9;
    host::Adapter adapter(InfoWith(GetParam(), {adapter_info::kMetricsLayer}));
    host::Adapter othersAdapter(InfoWith(other, {adapter_info::kMetricsLayer}));
    host::Device device(adapter), neighbour(othersAdapter);
    Drawing drawing(device, 4, 4);
    // The rectangle spans x from -1 to 0, the left half of the target. Of the 4 texels in a row it
    // covers 2, so a row reads green, green, red, red.
    drawing.SetRectangle(-1, 1, 0, -1, 0, kGreen);
    const Pixels half = {kGreenTexel, kGreenTexel, kRedTexel, kRedTexel};
    const auto expectHalf = [&] {
        device.ClearRenderTargetView(drawing.view, kRed.data());
        device.Draw(6, 0);
        const Pixels picture = drawing.Picture();
        EXPECT_EQ(Pixels(picture.begin(), picture.begin() + 4), half);
    };
    {
        // This device draws and is destroyed while the first lives on. What the layer keeps for
        // the first must outlast that, which the draws below show.
        host::Device second(adapter);
        Drawing(second, 4, 4).Picture();
    }
    drawing.SetShaders(kPassExtra, kExtraIsColor);
    expectHalf();
    device.MoveFunctions();
    // The shaders are set again after MoveFunctions, so both setting them and drawing go through
    // whatever functions are in force by then.
    drawing.SetShaders(kPassExtra, kExtraIsColor);
    expectHalf();

    device.bearsAllErrors = true;
    uintptr_t memory[8] = {};
    // With bearsAllErrors set, the error can be taken and compared. A missing creation argument
    // must give exactly one error, so the layer may neither swallow it nor add one of its own.
    device.CreateGeometryShaderWithStreamOutput(nullptr, {memory}, nullptr, nullptr);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument));

    device.kernel.Remove();
    device.Finish();
    // Other errors may come along with the removal, hence Contains and not ElementsAre.
    EXPECT_THAT(device.TakeErrors(), Contains(D3DDDIERR_DEVICEREMOVED));
}

// --- alone ---------------------------------------------------------------------------------------------------------

constexpr HRESULT kAnswer = 7;

// A function that does nothing else.
template <auto answer, class Result, class... Arguments>
Result DDI_CALL JustAnswer(Arguments...) {
    return answer;
}
// Result and Arguments are deduced from the type of the function pointer, so a caller names only
// the answer. Answer<kAnswer>(kernel.pfnEvictCb) puts in a function with the signature of that
// callback which returns 7. As 7 is not S_OK, a result of 7 shows that the call has come through
// to this end.
template <auto answer, class Result, class... Arguments>
void Answer(Result(DDI_CALL*& function)(Arguments...)) {
    function = JustAnswer<answer, Result, Arguments...>;
}

// What the layer forwards to: it keeps what it gets.
struct NextLayer {
    // The three sizes differ, so a test can tell from a sum whose size the layer has added to:
    // 1000 + 1584 for a device, 600 + 1584 for a context, 2 * 20 + 8 for a shader.
    static constexpr SIZE_T kDeviceBytes = 1000, kContextBytes = 600, kShaderBytes = 20;
    // Returned by CreateDevice and by CreateContext. Both fill in their tables before they return
    // it, so with E_FAIL the layer meets a failure after the tables have been written.
    static inline HRESULT result = S_OK;
    // Copies of the tables that the layer hands down, not pointers to them, so that tests can call
    // back long after the creation arguments are gone. Each new device overwrites those of the one
    // before.
    static inline D3DDDI_DEVICECALLBACKS kernel;
    static inline D3D11DDI_CORELAYER_DEVICECALLBACKS coreLayer, contextsCoreLayer;
    static inline std::vector<const void*> shaders;

    // Fills in only the few functions that the tests call. The others stay null as they were in
    // the table of the Object, which lets a test check that the layer offers no function that the
    // next layer lacks.
    static HRESULT DDI_CALL CreateDevice(D3D10DDI_HADAPTER, D3D11DDIARG_CREATEDEVICE* arguments) {
        kernel = *arguments->pKTCallbacks;
        coreLayer = *arguments->p11UMCallbacks;
        D3D11DDI_DEVICEFUNCS& functions = *arguments->p11DeviceFuncs;
        functions.pfnDestroyDevice = [](D3D10DDI_HDEVICE) DDI_CALL {};
        Answer<kShaderBytes>(functions.pfnCalcPrivateShaderSize);
        functions.pfnCreateVertexShader = CreateShader;
        functions.pfnVsSetShader = SetShader;
        Answer<kContextBytes>(functions.pfnCalcPrivateDeferredContextSize);
        functions.pfnCreateDeferredContext = CreateContext;
        return result;
    }
    // Creation and binding both append to one list, so a shader that is created and bound once
    // leaves two entries, equal if the layer shifts the handle by the same amount both times.
    static void DDI_CALL CreateShader(D3D10DDI_HDEVICE, const UINT*, D3D10DDI_HSHADER hShader, RuntimeHandle,
                                      const D3D11_1DDIARG_STAGE_IO_SIGNATURES*) {
        shaders.push_back(hShader.pDrvPrivate);
    }
    static void DDI_CALL SetShader(D3D10DDI_HDEVICE, D3D10DDI_HSHADER hShader) {
        shaders.push_back(hShader.pDrvPrivate);
    }

    static HRESULT DDI_CALL CreateContext(D3D10DDI_HDEVICE, const D3D11DDIARG_CREATEDEFERREDCONTEXT* arguments) {
        contextsCoreLayer = *arguments->p11UMCallbacks;
        arguments->p11ContextFuncs->pfnDestroyDevice = [](D3D10DDI_HDEVICE) DDI_CALL {};
        arguments->p11ContextFuncs->pfnVsSetConstantBuffers = SetConstantBuffers;
        return result;
    }
    // Keeps the count alone and never reads the array, so a test may pass null for it.
    static void DDI_CALL SetConstantBuffers(D3D10DDI_HDEVICE, UINT, UINT count, const D3D10DDI_HRESOURCE*) {
        constantBuffers = count;
    }
    static inline UINT constantBuffers = 0;
};

class MetricsLayer : public testing::Test {
protected:
    // The memory and tables of one device or deferred context. The 1584 bytes are what the layer
    // takes on top of the next layer's size; a context needs 600 + 1584 = 2184 of the 2584 bytes.
    // Handles point into the object, so it must stay where it is while its device lives.
    struct Object {
        D3D10DDI_HDEVICE Handle() { return {memory.data()}; }
        alignas(16) std::array<std::byte, NextLayer::kDeviceBytes + 1584> memory{};
        D3D11DDI_DEVICEFUNCS functions{};
        DXGI_DDI_BASE_FUNCTIONS dxgiFunctions{};
    };

    // What NextLayer keeps is static and outlives a test, so its result and shaders are reset
    // here. The order below matters: the next layer's functions go into the adapter first, then
    // InstallMetricsLayer changes the table that the tests call.
    MetricsLayer() {
        NextLayer::result = S_OK;
        NextLayer::shaders.clear();
        // The same pointer is the hAdapter of SendEscape, which is how an escape can be matched to
        // this adapter.
        adapter.info.Set(adapter_info::kRuntimeAdapter, this);
        Answer<NextLayer::kDeviceBytes>(functions.pfnCalcPrivateDeviceSize);
        functions.pfnCreateDevice = NextLayer::CreateDevice;
        adapter.layers[static_cast<size_t>(Layer::Metrics)] = functions;
        InstallMetricsLayer(adapter, functions);

        // Just these two kernel callbacks exist. All others stay null, and the layer must hand
        // them down as null.
        Answer<kAnswer>(kernel.pfnEvictCb);
        Answer<kAnswer>(kernel.pfnEscapeCb);
        coreLayer.pfnSetErrorCb = [](RuntimeHandle handle, HRESULT) DDI_CALL { reporter = handle; };
    }

    // The runtime's device handle is the address of the object and the core layer's is that of its
    // function table. They differ, so a callback that looks for one among the other would not find
    // its device.
    HRESULT Create(Object& object) {
        D3D11DDIARG_CREATEDEVICE create{.hRTDevice = &object,
                                        .Interface = kInterface27,
                                        .pKTCallbacks = &kernel,
                                        .p11DeviceFuncs = &object.functions,
                                        .hDrvDevice = object.Handle(),
                                        .DXGIBaseDDI = {&dxgi, &object.dxgiFunctions},
                                        .hRTCoreLayer = &object.functions,
                                        .p11UMCallbacks = &coreLayer};
        return functions.pfnCreateDevice({&adapter}, &create);
    }
    HRESULT SendEscape() {
        D3DDDICB_ESCAPE escape{};
        return NextLayer::kernel.pfnEscapeCb(this, &escape);
    }

    Adapter adapter;
    D3D10_2DDI_ADAPTERFUNCS functions{};
    D3DDDI_DEVICECALLBACKS kernel{};
    D3D11DDI_CORELAYER_DEVICECALLBACKS coreLayer{};
    DXGI_DDI_BASE_CALLBACKS dxgi{};
    static inline RuntimeHandle reporter;
};

// The next layer's callbacks get a runtime handle and nothing else, so the layer has to find the
// device from that handle, and must turn away handles that belong to none.
TEST_F(MetricsLayer, LeadsCallbacksToTheirDevice) {
    EXPECT_EQ(functions.pfnCalcPrivateDeviceSize({&adapter}, nullptr), NextLayer::kDeviceBytes + 1584);
    Object first, second;
    ASSERT_EQ(Create(first), S_OK);
    ASSERT_EQ(Create(second), S_OK);
    EXPECT_EQ(first.functions.pfnDraw, nullptr) << "the next layer can't";
    EXPECT_EQ(NextLayer::kernel.pfnLock2Cb, nullptr) << "the runtime can't";

    D3DDDICB_EVICT evict{};
    // The table was kept when the second device was created, but the call names the first. The
    // handle decides which device is meant, not the table that the call came through.
    EXPECT_EQ(NextLayer::kernel.pfnEvictCb(&first, &evict), kAnswer);
    EXPECT_EQ(NextLayer::kernel.pfnEvictCb(&evict, &evict), E_INVALIDARG) << "nobody's device";
    NextLayer::coreLayer.pfnSetErrorCb(&second.functions, E_FAIL);
    // This handle belongs to no device, so the call must end in the layer. Had it gone further,
    // the reporter would now be &evict.
    NextLayer::coreLayer.pfnSetErrorCb(&evict, E_FAIL);
    EXPECT_EQ(reporter, &second.functions);

    // Escapes name the adapter, whose other device goes on.
    second.functions.pfnDestroyDevice(second.Handle());
    EXPECT_EQ(SendEscape(), kAnswer);
    first.functions.pfnDestroyDevice(first.Handle());
    EXPECT_EQ(SendEscape(), E_INVALIDARG);

    NextLayer::result = E_FAIL;
    // No other device is alive by now, so an escape could be answered only through the one that
    // failed.
    EXPECT_EQ(Create(first), E_FAIL);
    EXPECT_EQ(SendEscape(), E_INVALIDARG) << "a device that failed is forgotten";
}

// Creates and binds one shader per case, then compares the record of bound shaders with what has
// reached the next layer.
TEST_F(MetricsLayer, RemembersShadersByTheirCode) {
    Object device;
    ASSERT_EQ(Create(device), S_OK);
    const D3D10DDI_HDEVICE hDevice = device.Handle();
    // 2 * 20 + 8 = 48 bytes, which is why the shader memory below has 12 words of 4 bytes.
    EXPECT_EQ(device.functions.pfnCalcPrivateShaderSize(hDevice, nullptr, nullptr), 2 * NextLayer::kShaderBytes + 8);

    const BoundShaderRecord& bound = MetricsDeviceOf(hDevice).shaders;
    constexpr uint32_t kVertexStage = 1;
    // The second word states the length in words. It is right in the cases with 2 and 3, while 0
    // is less than what is there and must still give a hash. The empty vector is passed as a null
    // pointer and has the hash 0.
    const std::pair<std::vector<UINT>, uint32_t> cases[] = {
        {{0x00010050, 0}, 0xB5C0FBCF},
        {{0x00010050, 2}, 0xBC18A637},
        {{0x00010050, 3, 0x12345678}, 0x751EBC4F},
        {{}, 0},
    };
    for (const auto& [code, hash] : cases) {
        std::array<uint32_t, 12> memory{};
        const D3D10DDI_HSHADER shader{memory.data()};
        device.functions.pfnCreateVertexShader(hDevice, code.empty() ? nullptr : code.data(), shader, nullptr, nullptr);
        device.functions.pfnVsSetShader(hDevice, shader);
        EXPECT_EQ(bound.hash[kVertexStage], hash);
        EXPECT_EQ(bound.handle[kVertexStage], memory.data());
        // The layer's own part comes first and takes 8 bytes, or two words, so the next layer's
        // handle begins at memory[2].
        EXPECT_EQ(bound.inner[kVertexStage], &memory[2]);
        EXPECT_THAT(std::exchange(NextLayer::shaders, {}), ElementsAre(&memory[2], &memory[2]));
    }
    // Unbinding must reach the next layer as a null handle. Adding the 8 bytes regardless would
    // turn it into a pointer to nothing.
    device.functions.pfnVsSetShader(hDevice, {});
    EXPECT_EQ(bound.handle[kVertexStage], nullptr);
    EXPECT_THAT(NextLayer::shaders, ElementsAre(nullptr));
    device.functions.pfnDestroyDevice(hDevice);
}

TEST_F(MetricsLayer, StandsBetweenDeferredContextsToo) {
    Object device, context;
    ASSERT_EQ(Create(device), S_OK);
    EXPECT_EQ(device.functions.pfnCalcPrivateDeferredContextSize(device.Handle(), nullptr),
              NextLayer::kContextBytes + 1584);

    D3D11DDI_CONTEXTFUNCS contextFunctions{};
    // The core layer's handle is the context itself here, unlike for a device, where it is the
    // function table. The reporter below is compared with it.
    const D3D11DDIARG_CREATEDEFERREDCONTEXT create{&contextFunctions, context.Handle(), &context, &coreLayer, 0};
    ASSERT_EQ(device.functions.pfnCreateDeferredContext(device.Handle(), &create), S_OK);
    contextFunctions.pfnVsSetConstantBuffers(context.Handle(), 0, 5, nullptr);
    EXPECT_EQ(NextLayer::constantBuffers, 5u);
    NextLayer::contextsCoreLayer.pfnSetErrorCb(&context, E_FAIL);
    EXPECT_EQ(reporter, &context);
    contextFunctions.pfnDestroyDevice(context.Handle());
    // The handle is no longer known at this point. The reporter holds the same value already, so
    // nothing is compared and the call has only to return.
    NextLayer::contextsCoreLayer.pfnSetErrorCb(&context, E_FAIL);

    // A failure of the next layer must come back to the caller unchanged. The memory of the
    // destroyed context serves again for this attempt.
    NextLayer::result = E_FAIL;
    EXPECT_EQ(device.functions.pfnCreateDeferredContext(device.Handle(), &create), E_FAIL);
    device.functions.pfnDestroyDevice(device.Handle());
}

}  // namespace
