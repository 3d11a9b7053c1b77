/*
 * Runs the host's device against a fake driver made of the small functions here, which write what
 * they receive into globals for the tests to read. Creating a device calls FillFunctions through
 * FakeDriver, so a test that needs other functions sets FakeDriver::fillFunctions and then creates
 * the device again. A test calls the device, the device calls the fake functions, and these call
 * back through the tables in FakeDriver::device. The globals outlive a test, so the fixture clears
 * views, queries and creationError before it creates its device.
 */
#include "host/runtime/device.h"

#include "companions/surface_layout.h"
#include "tests/faults.h"
#include "tests/host/runtime/fake_driver.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <map>
#include <vector>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// What the driver saw.
D3D11DDI_DEVICEFUNCS* functions;  // where the runtime last said that they are
std::vector<D3D10DDI_HSHADERRESOURCEVIEW> views;
D3D10DDI_HSHADER boundShader;
std::vector<UINT> classInstances;
// From a device's private memory to the runtime's handle for it. FakeDriver::device describes one
// device at a time, which isn't enough for a test with two.
std::map<void*, RuntimeHandle> runtimeDevices;
std::vector<void*> queries;
HRESULT creationError;  // what it reports when it creates a query

void DDI_CALL SetViews(D3D10DDI_HDEVICE, UINT start, UINT count, const D3D10DDI_HSHADERRESOURCEVIEW* all) {
    // Keeps the slots below start and drops those from start on, so the vector ends with the last
    // slot that this call set.
    views.resize(start);
    views.insert(views.end(), all, all + count);
}

void DDI_CALL SetShader(D3D10DDI_HDEVICE, D3D10DDI_HSHADER shader) {
    boundShader = shader;
    // Leaves no instances behind, so that a test can tell this entry from the one with interfaces.
    classInstances.clear();
}

void DDI_CALL SetShaderWithInterfaces(D3D10DDI_HDEVICE, D3D10DDI_HSHADER shader, UINT count, const UINT* interfaces,
                                      const D3D11DDIARG_POINTERDATA*) {
    boundShader = shader;
    classInstances.assign(interfaces, interfaces + count);
}

// Four more than a multiple of 16, which lets the alignment test see every offset that is a
// multiple of 4.
constexpr SIZE_T kQuerySize = 20;
void DDI_CALL CreateQuery(D3D10DDI_HDEVICE, const D3D10DDIARG_CREATEQUERY*, D3D10DDI_HQUERY query, RuntimeHandle) {
    // Touches all the bytes that were asked for, so memory that is too small has a chance to show.
    std::memset(query.pDrvPrivate, 0, kQuerySize);
    queries.push_back(query.pDrvPrivate);
    const D3D11DDIARG_CREATEDEVICE& device = FakeDriver::device;
    // The function returns nothing, so an error can reach the runtime only through this callback,
    // in the middle of the creation.
    if (Failed(creationError)) device.p11UMCallbacks->pfnSetErrorCb(device.hRTCoreLayer, creationError);
}

// Resources are buffers, and their private memory holds nothing but the name that they are given back by.
RuntimeHandle& NameOf(D3D10DDI_HRESOURCE resource) {
    return *static_cast<RuntimeHandle*>(resource.pDrvPrivate);
}

constexpr uint32_t kResourceData = 0x5A5A;  // what the driver keeps with every resource
void DDI_CALL CreateResource(D3D10DDI_HDEVICE, const D3D11DDIARG_CREATERESOURCE* resource, D3D10DDI_HRESOURCE handle,
                             RuntimeHandle hRTResource) {
    // For a buffer the width is its size in bytes, and the layout below becomes a single row of
    // that length.
    const UINT size = resource->pMipInfoList->TexelWidth;
    SurfaceLayout layout;
    layout.request.width = layout.rowPitch = layout.mainSize = size;
    layout.sliceRows = 1;
    layout.pageSize = host::kPageSize;
    D3DDDI_ALLOCATIONINFO info{.pPrivateDriverData = &layout, .PrivateDriverDataSize = sizeof layout};
    // Passing the resource's name ties the allocation to it. DestroyResource can then free by name
    // and doesn't have to keep the allocation's handle.
    D3DDDICB_ALLOCATE allocate{&kResourceData, sizeof kResourceData, hRTResource, 0, 1, &info};
    const D3D11DDIARG_CREATEDEVICE& device = FakeDriver::device;
    device.pKTCallbacks->pfnAllocateCb(device.hRTDevice, &allocate);
    D3DDDICB_LOCK2 lock{.hAllocation = info.hAllocation};
    device.pKTCallbacks->pfnLock2Cb(device.hRTDevice, &lock);
    // Initial data is required here: the pointer is used without a check, and the tests pass a
    // value with every buffer.
    std::memcpy(lock.pData, resource->pInitialDataUP->pSysMem, size);
    NameOf(handle) = hRTResource;
}

uint32_t openedData;
void DDI_CALL OpenResource(D3D10DDI_HDEVICE, const D3D10DDIARG_OPENRESOURCE* open, D3D10DDI_HRESOURCE handle,
                           RuntimeHandle hRTResource) {
    // Opening allocates nothing. The driver gets back the data that it attached at creation, and
    // keeps the new name for the later release.
    std::memcpy(&openedData, open->pPrivateDriverData, sizeof openedData);
    NameOf(handle) = hRTResource;
}

void DDI_CALL DestroyResource(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE handle) {
    const D3DDDICB_DEALLOCATE2 deallocate{.hResource = NameOf(handle)};
    // The device is looked up by its private memory, because the resource may belong to another
    // device than the one created last.
    FakeDriver::device.pKTCallbacks->pfnDeallocate2Cb(runtimeDevices[hDevice.pDrvPrivate], &deallocate);
}

void FillFunctions(D3D11DDI_DEVICEFUNCS& table) {
    runtimeDevices[FakeDriver::device.hDrvDevice.pDrvPrivate] = FakeDriver::device.hRTDevice;
    // The relocation entry below updates this pointer when the table moves, so tests that change
    // an entry through it change the live table.
    functions = &table;
    table.pfnRelocateDeviceFuncs = [](D3D10DDI_HDEVICE, D3D11DDI_DEVICEFUNCS* moved) DDI_CALL { functions = moved; };
    table.pfnPsSetShaderResources = SetViews;
    table.pfnPsSetShader = SetShader;
    table.pfnPsSetShaderWithIfaces = SetShaderWithInterfaces;
    table.pfnCalcPrivateQuerySize = [](D3D10DDI_HDEVICE, const D3D10DDIARG_CREATEQUERY*)
                                        DDI_CALL { return kQuerySize; };
    table.pfnCreateQuery = CreateQuery;
    table.pfnCalcPrivateResourceSize = [](D3D10DDI_HDEVICE, const D3D11DDIARG_CREATERESOURCE*)
                                           DDI_CALL -> SIZE_T { return sizeof(RuntimeHandle); };
    table.pfnCalcPrivateOpenedResourceSize = [](D3D10DDI_HDEVICE, const D3D10DDIARG_OPENRESOURCE*)
                                                 DDI_CALL -> SIZE_T { return sizeof(RuntimeHandle); };
    table.pfnCreateResource = CreateResource;
    table.pfnOpenResource = OpenResource;
    table.pfnDestroyResource = DestroyResource;
    table.pfnDestroyQuery = [](D3D10DDI_HDEVICE, D3D10DDI_HQUERY) DDI_CALL {};
}

class HostDevice : public testing::Test {
protected:
    HostDevice() {
        // Has to come before the device is created, since that is when the table gets filled.
        FakeDriver::fillFunctions = FillFunctions;
        views.clear();
        queries.clear();
        creationError = S_OK;
        device.emplace(adapter);
    }

    // Declared before the device, which uses it, and so destroyed after it.
    host::Adapter adapter{host::DefaultAdapterInfo(Family::Kin9), FakeDriver::Open};
    // Read anew at every call, because a test may have replaced the device and with it the
    // callbacks.
    static const D3D11DDI_CORELAYER_DEVICECALLBACKS& Callbacks() { return *FakeDriver::device.p11UMCallbacks; }
    std::optional<host::Device> device;
};

TEST_F(HostDevice, SendsBoundStateAgainThroughTheLiveTable) {
    int first, third;
    // The empty slot in the middle has to come back as well, or the third view would move to slot
    // 1.
    const std::array<D3D10DDI_HSHADERRESOURCEVIEW, 3> bound = {{{&first}, {}, {&third}}};
    device->PsSetShaderResources(0, 3, bound.data());

    // Static, because a function without captures has to count in it; set to 0 for a test that is
    // run repeatedly.
    static int viaNewEntry;
    viaNewEntry = 0;
    device->MoveFunctions();
    // Replaces the entry after the move. Only a device that calls through the moved table gets
    // here, and the count of 1 proves it.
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
    // Removes what the binding itself recorded, so 7 and 8 can only come from the callback.
    classInstances.clear();
    Callbacks().pfnStatePsShaderCb(FakeDriver::device.hRTCoreLayer);
    EXPECT_THAT(classInstances, ElementsAre(7, 8));
    device->PsSetShader({});
    Callbacks().pfnStatePsShaderCb(FakeDriver::device.hRTCoreLayer);
    EXPECT_TRUE(classInstances.empty());
}

// Queries serve as shaders here, since only the address of their private memory matters.
// Destroying the former one must leave the current one bound; destroying the current one binds
// null.
TEST_F(HostDevice, UnbindsOnlyWhatIsStillBoundWhenItIsDestroyed) {
    const D3D10DDI_HQUERY former = device->Create(D3D10DDIARG_CREATEQUERY{});
    const D3D10DDI_HQUERY current = device->Create(D3D10DDIARG_CREATEQUERY{});
    const UINT interface = 7;
    const D3D11DDIARG_POINTERDATA data{};
    device->PsSetShader({former.pDrvPrivate});
    device->PsSetShaderWithIfaces({current.pDrvPrivate}, 1, &interface, &data);
    device->Destroy(former);
    EXPECT_EQ(boundShader.pDrvPrivate, current.pDrvPrivate);
    device->Destroy(current);
    EXPECT_EQ(boundShader.pDrvPrivate, nullptr);
}

// Four objects in a row must lie at 0, 4, 8 and 12 beyond a multiple of 16. A driver that relies
// on more than 4 bytes of alignment is thus found out.
TEST_F(HostDevice, GivesObjectsMemoryAtEveryAlignment) {
    for (int i = 0; i < 4; ++i) device->Create(D3D10DDIARG_CREATEQUERY{});
    std::vector<uintptr_t> offsets;
    for (void* query : queries) offsets.push_back(reinterpret_cast<uintptr_t>(query) % 16);
    EXPECT_THAT(offsets, testing::UnorderedElementsAre(0, 4, 8, 12));
}

TEST_F(HostDevice, ReturnsNoObjectThatFailedAndKeepsTheError) {
    creationError = E_OUTOFMEMORY;
    EXPECT_EQ(device->Create(D3D10DDIARG_CREATEQUERY{}).pDrvPrivate, nullptr);
    // Taking the errors marks them as expected. The second failure below isn't taken, so the
    // device reports it when it is destroyed.
    EXPECT_THAT(device->TakeErrors(), ElementsAre(E_OUTOFMEMORY));

    device->Create(D3D10DDIARG_CREATEQUERY{});
    const host::ExpectFaults faults;
    device.reset();
    EXPECT_THAT(faults.texts, ElementsAre(HasSubstr("nobody expected: E_OUTOFMEMORY")));
}

TEST_F(HostDevice, GivesEveryBufferTheMemoryOfTheNextOneAfterAFlip) {
    // The driver's part does nothing but succeed, so the new order seen below comes from the host.
    FakeDriver::device.DXGIBaseDDI.pDXGIDDIBaseFunctions->pfnRotateResourceIdentities =
        [](DXGI_DDI_ARG_ROTATE_RESOURCE_IDENTITIES*) DDI_CALL { return S_OK; };
    std::vector<D3D10DDI_HRESOURCE> buffers;
    for (const uint32_t value : {1, 2, 3}) buffers.push_back(device->Create(host::Buffer{.size = 4}, &value));
    EXPECT_EQ(device->Rotate(buffers), S_OK);
    // The buffers held 1, 2 and 3. After the rotation the first has the memory of the second, and
    // the last that of the first. The front is erased in each step to reach the next.
    for (const uint32_t value : {2, 3, 1}) {
        EXPECT_THAT(device->Contents(buffers.front()), ElementsAre(value));
        buffers.erase(buffers.begin());
    }
}

TEST_F(HostDevice, OpensTheMemoryOfAnother) {
    const uint32_t value = 42;
    const D3D10DDI_HRESOURCE shared =
        device->Create(host::Buffer{.size = 4, .misc = D3D10_DDI_RESOURCE_MISC_SHARED}, &value);
    host::Device other(adapter);
    const D3D10DDI_HRESOURCE opened = other.Open(*device, shared);
    EXPECT_EQ(openedData, kResourceData);
    // The first device gives its resource up before the content is read, so the memory has to live
    // on for the one that opened it.
    device->Destroy(shared);
    EXPECT_THAT(other.Contents(opened), ElementsAre(value));
}

TEST_F(HostDevice, CreatesAndDestroysByTheFunctionsThatItGotFirst) {
    // The entries are cleared in the live table after the device was made. That creation still
    // works shows that the device uses the functions it got at the start.
    functions->pfnCreateQuery = nullptr;
    functions->pfnDestroyQuery = nullptr;
    device->Destroy(device->Create(D3D10DDIARG_CREATEQUERY{}));
    EXPECT_EQ(queries.size(), 1);
}

TEST_F(HostDevice, KeepsTheContextFromWhoeverCreatesObjects) {
    // Static, so that the functions below can reach it without captures.
    static RuntimeHandle hRTAdapter;
    hRTAdapter = adapter.kernel.Handle();
    FakeDriver::fillFunctions = [](D3D11DDI_DEVICEFUNCS& table) {
        FillFunctions(table);
        table.pfnCreateQuery = [](D3D10DDI_HDEVICE hDevice, const D3D10DDIARG_CREATEQUERY* creation,
                                  D3D10DDI_HQUERY query, RuntimeHandle hRTQuery) DDI_CALL {
            CreateQuery(hDevice, creation, query, hRTQuery);
            // The escape is sent from inside a creation, which any thread may do, while the call
            // is one that needs the context. The host has to report it.
            D3DDDICB_ESCAPE escape{.hDevice = FakeDriver::device.hRTDevice};
            FakeDriver::device.pKTCallbacks->pfnEscapeCb(hRTAdapter, &escape);
        };
    };
    // The fixture's device has the old table; only a new one is filled by the function set above.
    device.emplace(adapter);
    const host::ExpectFaults faults;
    device->Create(D3D10DDIARG_CREATEQUERY{});
    EXPECT_THAT(faults.texts, ElementsAre(HasSubstr("pfnEscapeCb comes from where any thread")));
}

// This driver keeps the memory when a resource is destroyed and frees it later by name. The name
// must stay valid until then and must not pass to the second resource, or freeing the first would
// take the memory of the second.
TEST_F(HostDevice, LetsTheDriverFreeMemoryByTheNameOfADestroyedResource) {
    static RuntimeHandle name;
    FakeDriver::fillFunctions = [](D3D11DDI_DEVICEFUNCS& table) {
        FillFunctions(table);
        table.pfnCreateResource = [](D3D10DDI_HDEVICE hDevice, const D3D11DDIARG_CREATERESOURCE* resource,
                                     D3D10DDI_HRESOURCE handle, RuntimeHandle hRTResource)
                                      DDI_CALL { CreateResource(hDevice, resource, handle, name = hRTResource); };
        table.pfnDestroyResource = [](D3D10DDI_HDEVICE, D3D10DDI_HRESOURCE) DDI_CALL {};
    };
    device.emplace(adapter);
    const uint32_t value = 42;
    device->Destroy(device->Create(host::Buffer{.size = 4}, &value));
    const RuntimeHandle first = name;
    const D3D10DDI_HRESOURCE second = device->Create(host::Buffer{.size = 4}, &value);
    const D3DDDICB_DEALLOCATE2 deallocate{.hResource = first};
    EXPECT_EQ(FakeDriver::device.pKTCallbacks->pfnDeallocate2Cb(FakeDriver::device.hRTDevice, &deallocate), S_OK);
    // One of two allocations is left, and the content read next shows that it is the right one.
    EXPECT_EQ(device->kernel.Held().allocations, 1);
    EXPECT_THAT(device->Contents(second), ElementsAre(value));
    const D3DDDICB_DEALLOCATE2 rest{.hResource = name};
    // Frees the second one too, as this driver's DestroyResource won't do it when the device goes.
    FakeDriver::device.pKTCallbacks->pfnDeallocate2Cb(FakeDriver::device.hRTDevice, &rest);
}

TEST_F(HostDevice, NamesTheFunctionThatTheDriverLacks) {
    const host::ExpectFaults faults;
    // FillFunctions sets no pfnDraw, so the entry is null. The host has to name it in a fault and
    // not jump to it.
    device->Draw(3, 0);
    EXPECT_THAT(faults.texts, ElementsAre(HasSubstr("pfnDraw (slot 7 is null)")));
}

}  // namespace
