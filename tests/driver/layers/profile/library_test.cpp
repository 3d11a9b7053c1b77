// What the layer makes of the profile library's hooks.
#include "ddi/shader_assembler.h"
#include "driver/layers/profile/library/hooks.h"
#include "driver/layers/profile/wrappers/resource_block.h"
#include "tests/driver/layers/profile/profiled_device.h"

#include <bit>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Hooks whose answers are the test's.
class LibraryHooks : public testing::Test {
protected:
    ~LibraryHooks() override { profileHooks.Clear(); }

    template <class... Arguments>
    static uint32_t DDI_CALL Hook(Arguments... arguments) {
        seen = {std::bit_cast<uint32_t>(arguments)...};
        return answer;
    }
    template <class... Arguments>
    static void Install(std::atomic<void*>& entry) {
        entry = std::bit_cast<void*>(&Hook<Arguments...>);
    }
    template <class Result, class... Arguments>
    static void Install(Result (DDI_CALL* D3D11DDI_DEVICEFUNCS::*entry)(Arguments...)) {
        const uint32_t slot = PlaceOf(entry);
        Install<Arguments...>(profileHooks.device[slot < DeviceSlot::RelocateDeviceFuncs ? slot : slot + 3]);
    }
    static std::vector<uint32_t> TakeSeen() { return std::exchange(seen, {}); }

    static constexpr Profile kWithLibrary{App::None, {Feature::ProfileLibrary}};
    static constexpr uint32_t kFailure = 0xFFFFFFF0;  // as bytes it would end before it begins
    static inline uint32_t answer;
    static inline std::vector<uint32_t> seen;
};

uint32_t WordOf(const void* address) {
    return reinterpret_cast<uintptr_t>(address);
}

TEST_F(LibraryHooks, TakeCallsOverByTheLowByteOfTheirAnswers) {
    ProfiledDevice device(kWithLibrary);
    Install(&D3D11DDI_DEVICEFUNCS::pfnDraw);
    Install(&D3D11DDI_DEVICEFUNCS::pfnFlush);
    for (const uint32_t each : {0u, 0x100u, 1u}) {
        answer = each;
        device.functions.pfnDraw(device.hDevice, 3, 4);
        EXPECT_THAT(TakeSeen(), ElementsAre(WordOf(device.hDevice.pDrvPrivate), 3, 4));
        EXPECT_EQ(device.TakeCalls().size(), each == 1 ? 0 : 1) << each;
        device.functions.pfnFlush(device.hDevice, 0, 0);
        EXPECT_EQ(device.TakeCalls().size(), 1) << "it is only told of these";
    }
    Install<D3D10DDI_HDEVICE, const void*, uint32_t>(profileHooks.device[92 + 3]);
    answer = 10;
    EXPECT_EQ(device.functions.pfnCalcPrivateQuerySize(device.hDevice, nullptr), 30);
    EXPECT_THAT(TakeSeen(), ElementsAre(WordOf(device.hDevice.pDrvPrivate), 0, 20));
    answer = kFailure;
    EXPECT_EQ(device.functions.pfnCalcPrivateQuerySize(device.hDevice, nullptr), 20);
}

TEST_F(LibraryHooks, OnlyWatchWhereATitleHasItsWay) {
    answer = 1;
    Install(&D3D11DDI_DEVICEFUNCS::pfnClearRenderTargetView);
    Install(&D3D11DDI_DEVICEFUNCS::pfnDynamicConstantBufferUnmap);
    constexpr std::array<FLOAT, 4> kColor{};
    ProfiledDevice game({App::FarCry3, {Feature::ProfileLibrary}});
    game.functions.pfnClearRenderTargetView(game.hDevice, {}, kColor.data());
    EXPECT_EQ(game.TakeCalls().size(), 1);
    game.functions.pfnDynamicConstantBufferUnmap(game.hDevice, {}, 0);
    EXPECT_THAT(game.TakeCalls(), IsEmpty());
}

TEST_F(LibraryHooks, TakeCallsOverThatTheLayerOnlyNotes) {
    answer = 1;
    Install(&D3D11DDI_DEVICEFUNCS::pfnPsSetShaderResources);
    Install(&D3D11DDI_DEVICEFUNCS::pfnSetPredication);
    ProfiledDevice game({App::XCom2, {Feature::ProfileLibrary}});
    game.functions.pfnPsSetShaderResources(game.hDevice, 0, 0, nullptr);
    EXPECT_EQ(game.TakeCalls().size(), 1) << "its passes go by these";
    game.functions.pfnSetPredication(game.hDevice, {}, FALSE);
    EXPECT_THAT(game.TakeCalls(), IsEmpty());
}

TEST_F(LibraryHooks, SeeCallbacksWithTheDevicesMemory) {
    ProfiledDevice device(kWithLibrary);
    Install<void*, UINT, UINT>(profileHooks.coreLayer[1]);
    Install<void*, HRESULT>(profileHooks.coreLayer[0]);
    answer = 0;
    device.callbacks.pfnStateVsConstBufCb(device.hCoreLayer, 2, 3);
    EXPECT_THAT(TakeSeen(), ElementsAre(WordOf(device.hDevice.pDrvPrivate), 2, 3));
    EXPECT_THAT(device.TakeCalls(), ElementsAre(NotedCall{"callback", {1, WordOf(&device), 2, 3}}));
    answer = 1;
    device.callbacks.pfnStateVsConstBufCb(device.hCoreLayer, 2, 3);
    EXPECT_THAT(device.TakeCalls(), IsEmpty());
    device.callbacks.pfnSetErrorCb(device.hCoreLayer, E_FAIL);
    EXPECT_EQ(device.TakeCalls().size(), 1) << "errors always reach the runtime";
}

TEST_F(LibraryHooks, MayRefuseDirectFlips) {
    ProfiledDevice device({App::None, {Feature::ProfileLibrary, Feature::Sharpening}});
    profileHooks.device[153 + 3] =
        std::bit_cast<void*>(+[](D3D10DDI_HDEVICE, D3D10DDI_HRESOURCE, D3D10DDI_HRESOURCE, UINT, BOOL* isSupported)
                                  DDI_CALL -> uint32_t { return *isSupported = answer, 0; });
    for (const BOOL each : {FALSE, TRUE}) {
        answer = each;
        BOOL isSupported = 2;
        device.TakeCalls();
        device.functions.pfnCheckDirectFlipSupport(device.hDevice, {}, {}, 0, &isSupported);
        EXPECT_EQ(isSupported, each);
        EXPECT_EQ(device.TakeCalls().size(), each);
    }
}

TEST_F(LibraryHooks, KnowTheDeviceOfACacheSession) {
    ProfiledDevice device(kWithLibrary);
    Install<void*, UINT, UINT, UINT, UINT, UINT>(profileHooks.coreLayer[42]);
    answer = 1;
    ObjectMemory<D3D11DDI_HSHADERCACHESESSION> session(
        device.functions.pfnCalcPrivateShaderCacheSessionSize(device.hDevice));
    EXPECT_EQ(device.functions.pfnCreateShaderCacheSession(device.hDevice, session, &answer), S_OK);
    const auto created = device.TakeCalls();
    ASSERT_EQ(created.size(), 1);
    const auto hSession = reinterpret_cast<RuntimeHandle>(created[0].words[1]);
    device.callbacks.pfnShaderCache42Cb(hSession, 1, 2, 3, 4, 5);
    EXPECT_THAT(TakeSeen(), ElementsAre(WordOf(hSession), 1, 2, 3, 4, 5));
    EXPECT_THAT(device.TakeCalls(), ElementsAre(NotedCall{"callback", {42, WordOf(&answer), 1, 2, 3, 4, 5}}));
}

TEST_F(LibraryHooks, AreToldOfTheDevicesFunctionsAndItsEnd) {
    Install<D3D10DDI_HDEVICE, void*>(profileHooks.device[DeviceSlot::RelocateDeviceFuncs + 2]);
    Install<D3D10DDI_HDEVICE>(profileHooks.device[DeviceSlot::DestroyDevice + 3]);
    D3D11DDI_DEVICEFUNCS newPlace;
    uint32_t memory;
    {
        ProfiledDevice device(kWithLibrary, kInterface23);
        memory = WordOf(device.hDevice.pDrvPrivate);
        device.functions.pfnRelocateDeviceFuncs(device.hDevice, &newPlace);
        EXPECT_THAT(TakeSeen(), ElementsAre(memory, WordOf(&newPlace)));
    }
    EXPECT_THAT(TakeSeen(), ElementsAre(memory));
}

// One that takes the creation over draws with something else, and has room for that beside the driver's part.
TEST_F(LibraryHooks, KeepTheShadersThatTheyMake) {
    ProfiledDevice device({App::None, {Feature::ProfileLibrary, Feature::SharedShaders}});
    Install(&D3D11DDI_DEVICEFUNCS::pfnCreatePixelShader);
    Install(&D3D11DDI_DEVICEFUNCS::pfnPsSetShader);
    Install(&D3D11DDI_DEVICEFUNCS::pfnDestroyShader);
    answer = 1;
    const AssembledShader code = AssembleShader("ps_4_0\n ret\n");
    ObjectMemory<D3D10DDI_HSHADER> shader(
        device.functions.pfnCalcPrivateShaderSize(device.hDevice, code.Code(), nullptr));
    device.functions.pfnCreatePixelShader(device.hDevice, code.Code(), shader, nullptr, nullptr);
    const std::vector<uint32_t> creation = TakeSeen();
    ASSERT_EQ(creation.size(), 5) << "and not of its end";
    device.functions.pfnPsSetShader(device.hDevice, shader);
    EXPECT_THAT(TakeSeen(), ElementsAre(creation[0], creation[2]));
    device.functions.pfnDestroyShader(device.hDevice, shader);
    EXPECT_THAT(TakeSeen(), ElementsAre(creation[0], creation[2]));
    EXPECT_THAT(device.TakeCalls(), IsEmpty());
}

// --- resources -----------------------------------------------------------------------------------------------------

TEST_F(LibraryHooks, HaveRoomBesideResources) {
    ProfiledDevice device(kWithLibrary);
    Install<D3D10DDI_HDEVICE, const void*, uint32_t>(profileHooks.device[DeviceSlot::CalcPrivateResourceSize + 3]);
    const D3D11DDIARG_CREATERESOURCE creation{};
    for (const uint32_t each : {13u, kFailure}) {
        answer = each;
        const SIZE_T bytes = device.functions.pfnCalcPrivateResourceSize(device.hDevice, &creation);
        ObjectMemory<D3D10DDI_HRESOURCE> resource(bytes);
        device.functions.pfnCreateResource(device.hDevice, &creation, resource, nullptr);
        EXPECT_THAT(TakeSeen(), ElementsAre(WordOf(device.hDevice.pDrvPrivate), WordOf(&creation), 84));
        ResourceBlock* const block = BlockOf(device.Layer(), resource);
        ASSERT_TRUE(block);
        EXPECT_EQ(WordOf(block) % 16, 0);
        *reinterpret_cast<uint32_t*>(reinterpret_cast<std::byte*>(block) + kLibraryPartAt) = 1;  // is always there
        device.functions.pfnDestroyResource(device.hDevice, resource);
    }
}

// One that takes the creation over may make nothing.
TEST_F(LibraryHooks, MayMakeNoResource) {
    ProfiledDevice device(kWithLibrary);
    Install(&D3D11DDI_DEVICEFUNCS::pfnCreateResource);
    answer = 1;
    const D3D11DDIARG_CREATERESOURCE creation{};
    ObjectMemory<D3D10DDI_HRESOURCE> resource(40);
    device.functions.pfnCreateResource(device.hDevice, &creation, resource, nullptr);
    EXPECT_THAT(device.TakeCalls(), IsEmpty());
    EXPECT_EQ(BlockOf(device.Layer(), resource), nullptr);
    device.functions.pfnDestroyResource(device.hDevice, resource);
}

}  // namespace
