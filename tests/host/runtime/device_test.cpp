#include "host/runtime/device.h"

#include "tests/faults.h"
#include "tests/host/runtime/fake_driver.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <vector>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// What the driver saw.
D3D11DDI_DEVICEFUNCS* functions;  // where the runtime last said that they are
std::vector<D3D10DDI_HSHADERRESOURCEVIEW> views;
std::vector<UINT> classInstances;
std::vector<void*> queries;
HRESULT creationError;  // what it reports when it creates a query

void DDI_CALL SetViews(D3D10DDI_HDEVICE, UINT start, UINT count, const D3D10DDI_HSHADERRESOURCEVIEW* all) {
    views.resize(start);
    views.insert(views.end(), all, all + count);
}

void DDI_CALL SetShader(D3D10DDI_HDEVICE, D3D10DDI_HSHADER) {
    classInstances.clear();
}

void DDI_CALL SetShaderWithInterfaces(D3D10DDI_HDEVICE, D3D10DDI_HSHADER, UINT count, const UINT* interfaces,
                                      const D3D11DDIARG_POINTERDATA*) {
    classInstances.assign(interfaces, interfaces + count);
}

constexpr SIZE_T kQuerySize = 20;
void DDI_CALL CreateQuery(D3D10DDI_HDEVICE, const D3D10DDIARG_CREATEQUERY*, D3D10DDI_HQUERY query, RuntimeHandle) {
    std::memset(query.pDrvPrivate, 0, kQuerySize);
    queries.push_back(query.pDrvPrivate);
    const D3D11DDIARG_CREATEDEVICE& device = FakeDriver::device;
    if (Failed(creationError)) device.p11UMCallbacks->pfnSetErrorCb(device.hRTCoreLayer, creationError);
}

void FillFunctions(D3D11DDI_DEVICEFUNCS& table) {
    functions = &table;
    table.pfnRelocateDeviceFuncs = [](D3D10DDI_HDEVICE, D3D11DDI_DEVICEFUNCS* moved) DDI_CALL { functions = moved; };
    table.pfnPsSetShaderResources = SetViews;
    table.pfnPsSetShader = SetShader;
    table.pfnPsSetShaderWithIfaces = SetShaderWithInterfaces;
    table.pfnCalcPrivateQuerySize = [](D3D10DDI_HDEVICE, const D3D10DDIARG_CREATEQUERY*)
                                        DDI_CALL { return kQuerySize; };
    table.pfnCreateQuery = CreateQuery;
    table.pfnDestroyQuery = [](D3D10DDI_HDEVICE, D3D10DDI_HQUERY) DDI_CALL {};
}

class HostDevice : public testing::Test {
protected:
    HostDevice() {
        FakeDriver::fillFunctions = FillFunctions;
        views.clear();
        queries.clear();
        creationError = S_OK;
        device.emplace(adapter);
    }

    host::Adapter adapter{host::DefaultAdapterInfo(Family::Kin9), FakeDriver::Open};
    static const D3D11DDI_CORELAYER_DEVICECALLBACKS& Callbacks() { return *FakeDriver::device.p11UMCallbacks; }
    std::optional<host::Device> device;
};

TEST_F(HostDevice, SendsBoundStateAgainThroughTheLiveTable) {
    int first, third;
    const std::array<D3D10DDI_HSHADERRESOURCEVIEW, 3> bound = {{{&first}, {}, {&third}}};
    device->PsSetShaderResources(0, 3, bound.data());

    static int viaNewEntry;
    viaNewEntry = 0;
    device->MoveFunctions();
    functions->pfnPsSetShaderResources = [](D3D10DDI_HDEVICE hDevice, UINT start, UINT count,
                                            const D3D10DDI_HSHADERRESOURCEVIEW* all) DDI_CALL {
        ++viaNewEntry;
        SetViews(hDevice, start, count, all);
    };
    views.clear();
    Callbacks().pfnStatePsSrvCb(FakeDriver::device.hRTCoreLayer, 0, kAllSlots);
    EXPECT_EQ(viaNewEntry, 1);
    EXPECT_THAT(views, testing::ElementsAreArray(bound));
}

TEST_F(HostDevice, RemembersWhetherAShaderWasBoundWithClassInstances) {
    const std::array<UINT, 2> interfaces = {7, 8};
    const std::array<D3D11DDIARG_POINTERDATA, 2> data{};
    device->PsSetShader({});
    device->PsSetShaderWithIfaces({}, 2, interfaces.data(), data.data());
    classInstances.clear();
    Callbacks().pfnStatePsShaderCb(FakeDriver::device.hRTCoreLayer);
    EXPECT_THAT(classInstances, ElementsAre(7, 8));
    device->PsSetShader({});
    Callbacks().pfnStatePsShaderCb(FakeDriver::device.hRTCoreLayer);
    EXPECT_TRUE(classInstances.empty());
}

TEST_F(HostDevice, GivesObjectsMemoryAtEveryAlignment) {
    for (int i = 0; i < 4; ++i) device->Create(D3D10DDIARG_CREATEQUERY{});
    std::vector<uintptr_t> offsets;
    for (void* query : queries) offsets.push_back(reinterpret_cast<uintptr_t>(query) % 16);
    EXPECT_THAT(offsets, testing::UnorderedElementsAre(0, 4, 8, 12));
}

TEST_F(HostDevice, ReturnsNoObjectThatFailedAndKeepsTheError) {
    creationError = E_OUTOFMEMORY;
    EXPECT_EQ(device->Create(D3D10DDIARG_CREATEQUERY{}).pDrvPrivate, nullptr);
    EXPECT_THAT(device->TakeErrors(), ElementsAre(E_OUTOFMEMORY));

    device->Create(D3D10DDIARG_CREATEQUERY{});
    const host::ExpectFaults faults;
    device.reset();
    EXPECT_THAT(faults.texts, ElementsAre(HasSubstr("nobody expected: E_OUTOFMEMORY")));
}

TEST_F(HostDevice, NamesTheFunctionThatTheDriverLacks) {
    const host::ExpectFaults faults;
    device->Draw(3, 0);
    EXPECT_THAT(faults.texts, ElementsAre(HasSubstr("pfnDraw (slot 7 is null)")));
}

}  // namespace
