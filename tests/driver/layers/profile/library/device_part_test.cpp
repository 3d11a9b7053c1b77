// A profile library takes part in devices: it has memory there, and hooks in front of their functions.
#include "driver/common/hash.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/layers/profile/library/installed_profiles.h"

#include <algorithm>
#include <bit>
#include <string>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// What the hooks know and have seen.
host::ProfileControl* library = nullptr;
std::vector<std::string> seen;

// One that answers always the same.
template <class... Arguments>
void* Hook(uint32_t(DDI_CALL* function)(Arguments...)) {
    return std::bit_cast<void*>(function);
}

uint32_t DDI_CALL WatchDraw(D3D10DDI_HDEVICE, UINT, UINT) {
    seen.push_back("draw");
    return 0x100;
}
uint32_t DDI_CALL TakeIndexedDraw(D3D10DDI_HDEVICE, UINT, UINT, INT) {
    seen.push_back("indexed draw");
    return 1;
}
uint32_t DDI_CALL ClearToGreen(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRENDERTARGETVIEW hView, const FLOAT*) {
    library->creation.p11DeviceFuncs->pfnClearRenderTargetView(hDevice, hView, kGreen.data());
    return 1;
}
uint32_t DDI_CALL WatchPresent(DXGI_DDI_ARG_PRESENT*) {
    seen.push_back("present");
    return 1;
}
uint32_t DDI_CALL CountErrors(void* device, HRESULT) {
    auto& count = *reinterpret_cast<uint32_t*>(static_cast<std::byte*>(device) + library->device.area);
    seen.push_back("error " + std::to_string(++count));
    return 1;
}
uint32_t DDI_CALL WatchMove(D3D10DDI_HDEVICE, D3D11DDI_DEVICEFUNCS*) {
    seen.push_back("move");
    return 1;
}

class LibraryInDevices : public testing::TestWithParam<Family> {
protected:
    LibraryInDevices() {
        seen.clear();
        library = &host::Install(ForGame());
        library->deviceBytes = 17;
        library->deviceHooks[6] = Hook(TakeIndexedDraw);
        library->deviceHooks[7] = Hook(WatchDraw);
        library->deviceHooks[44] = Hook(ClearToGreen);
        library->deviceHooks[58] = Hook(WatchMove);
        library->dxgiHooks[0] = Hook(WatchPresent);
        library->coreLayerHooks[0] = Hook(CountErrors);
    }

    const ProfileMachine machine;
};
ON_BOTH_FAMILIES(LibraryInDevices);

TEST_P(LibraryInDevices, ChangesTheirFrames) {
    host::Adapter adapter(GetParam());
    host::Device device(adapter);
    Drawing drawing(device, 2, 2);
    drawing.SetShaders(kPassExtra, kExtraIsColor);
    device.ClearRenderTargetView(drawing.view, kRed.data());
    drawing.SetRectangle(-1, 1, 1, 0, 0, kRed);
    device.Draw(6, 0);
    drawing.SetRectangle(-1, 1, 1, -1);
    device.DrawIndexed(6, 0, 0);
    EXPECT_EQ(drawing.Picture(), (Pixels{kRedTexel, kRedTexel, kGreenTexel, kGreenTexel}));
    device.dxgi.Present({});
    device.MoveFunctions();
    EXPECT_THAT(seen, ElementsAre("draw", "indexed draw", "present", "move"));

    seen.clear();
    device.kernel.Remove();
    device.Finish();
    EXPECT_THAT(device.TakeErrors(), testing::Contains(D3DDDIERR_DEVICEREMOVED));
    EXPECT_EQ(seen.at(0), "error 1");
}

TEST_P(LibraryInDevices, HasItsMemoryAtOnePlace) {
    host::Adapter adapter(GetParam());
    uint32_t place = 0;
    for (const size_t misalignment : {0, 4, 8, 12}) {
        const host::Device device(adapter, {.misalignment = misalignment});
        const auto* const memory = static_cast<const std::byte*>(library->creation.hDrvDevice.pDrvPrivate);
        const std::byte* const area = memory + library->device.area;
        if (place == 0) place = library->device.area;
        EXPECT_EQ(library->device.area, place);
        EXPECT_TRUE(std::all_of(area, area + 32, [](std::byte byte) { return byte == std::byte{0}; }));

        const auto& header = *reinterpret_cast<const ProfileDeviceHeader*>(area - sizeof(ProfileDeviceHeader));
        EXPECT_EQ(header.device, memory);
        EXPECT_EQ(header.deviceFunctions, library->creation.p11DeviceFuncs);
        EXPECT_EQ(header.dxgiFunctions, library->creation.DXGIBaseDDI.pDXGIDDIBaseFunctions);
        EXPECT_EQ(header.coreLayerCallbacks, library->creation.p11UMCallbacks);
    }
}

// One refusal ends the hooks of all the process's devices, but no parameters.
TEST_P(LibraryInDevices, MayRefuseThem) {
    host::Adapter adapter(GetParam()), other(GetParam());
    host::Device device(adapter);
    device.Draw(0, 0);
    EXPECT_THAT(seen, ElementsAre("draw"));

    library->instead["RedOde10DLLGetModifiedDriverBaseFunctions"] = [](ProfileRequest&) { return 1; };
    const host::Device refused(adapter);
    device.Draw(0, 0);
    EXPECT_THAT(seen, ElementsAre("draw"));

    library->calls.clear();
    const host::Device third(other);
    EXPECT_THAT(library->calls, testing::Each("RedOde10DLLGetParams"));
    EXPECT_EQ(library->calls.size(), 4u);
}

// It is asked after the layers that keep buffers mapped have their part of the device.
TEST_P(LibraryInDevices, HasBusyConstantsMovedInTheFirstOneToo) {
    constexpr ProfileParameter kMoveBusyConstants{0x5C4A2C29579CD969, 1};
    library->parameters[ProfileCategory::ApplicationWorkarounds] = {kMoveBusyConstants};
    const SwitchedOn everyFrame("QueuedFrames", ~0u);
    host::Adapter adapter(InfoWith(GetParam(), {adapter_info::kThreadingLayer}));
    host::Device device(adapter);
    const auto constants = device.Create(host::Buffer{.size = 8192, .bind = kConstants, .usage = kDynamic});
    const auto copy = device.Create(host::Buffer{.size = 8192, .bind = kVertices});
    const auto map = [&] {
        const void* const place = device.Map(constants, D3D10_DDI_MAP_WRITE_NOOVERWRITE).pData;
        device.Unmap(constants);
        return place;
    };
    const void* const first = map();
    device.ResourceCopy(copy, constants);
    EXPECT_NE(map(), first);
}

TEST_P(LibraryInDevices, MayAskForWidthsThatNoShaderHas) {
    const AssembledShader shader = AssembleShader(kExtraIsColor);
    const uint64_t hash = HashDwords64({shader.Code(), shader.Code()[1]});
    for (const uint64_t lanes : {8, 32, 64, 255}) {
        library->parameters[ProfileCategory::Shaders] = {{hash, lanes}};
        host::Adapter adapter(GetParam());
        host::Device device(adapter);
        Drawing drawing(device, 2, 2);
        drawing.SetShaders(kPassExtra, kExtraIsColor);
        drawing.SetRectangle(-1, 1, 1, -1, 0, kRed);
        device.Draw(6, 0);
        EXPECT_THAT(drawing.Picture(), testing::Each(kRedTexel)) << lanes << " lanes";
    }
}

}  // namespace
