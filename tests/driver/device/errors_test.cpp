// Errors reach the runtime once, and a device whose GPU is gone answers as it should.
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/event_providers.h"

#include <cstring>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// Lets calls to the kernel driver fail or takes the GPU away, and checks which errors the device
// reports, and how often. TakeErrors also empties the list, so each expectation sees just what
// came since the last one. After a removal most tests flush first and take the one error this
// brings, because that is how the driver learns of the loss; what follows then meets a device that
// knows.
class Errors : public DeviceTest {};
ON_BOTH_FAMILIES(Errors);

TEST_P(Errors, OfAFlushAreReportedOnceAndTheDeviceGoesOn) {
    WithEachCallFailing(adapter.kernel, E_OUTOFMEMORY, [&] {
        // A flush returns TRUE even if its submission fails; the failure goes to the runtime as an
        // error instead.
        EXPECT_TRUE(device.Flush(0, 0));
        EXPECT_TRUE(device.Flush(0, 0));
        device.Finish();
        EXPECT_THAT(device.TakeErrors().size(), testing::Le(1u));
    });
    // Kept only from here on, so that the one submission counted is that of a flush after all the
    // failures.
    adapter.kernel.KeepSubmissions();
    device.Flush(0, 0);
    EXPECT_THAT(adapter.kernel.TakeSubmissions(), SizeIs(1));
}

TEST_P(Errors, AreTracedWithTheirOrigin) {
    platform::EnableProvider(kDriverEvents, 4, UINT64_MAX);
    // Drops what was recorded up to here, so that the failed flush alone accounts for the single
    // event below.
    platform::TakeRecordedEvents();
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    device.Flush(0, 0);
    platform::DisableProvider(kDriverEvents);

    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
    const auto events = platform::TakeRecordedEvents();
    ASSERT_THAT(events, SizeIs(1));
    EXPECT_EQ(events[0].event.id, 68);
    HRESULT result = S_OK;
    ASSERT_THAT(events[0].fields, SizeIs(2));
    // The fields are raw bytes, hence a copy instead of a cast.
    std::memcpy(&result, events[0].fields[0].data(), sizeof result);
    EXPECT_EQ(result, E_OUTOFMEMORY);
    EXPECT_THAT(events[0].fields[1], ElementsAre(std::byte{3}));
}

// --- device loss ---------------------------------------------------------------------------------------------------

template <class Result, class... Arguments>
void CallWithNothing(host::Device& device,
                     Result (DDI_CALL* D3D11DDI_DEVICEFUNCS::*entry)(D3D10DDI_HDEVICE, Arguments...)) {
    // Null if the table has no such function, which is why it is tested before the call.
    const auto function = device.tables.functions->*entry;
    // Each argument is the empty value of its type: a null handle, a null pointer or 0. A stub
    // must therefore not look at what it gets.
    if (function) function(device.tables.hDevice, Arguments()...);
}

TEST_P(Errors, OfARemovedDeviceReplaceWhatWouldNeedTheGpu) {
    const auto buffer = device.Create(host::Buffer{.size = 4096, .bind = D3D10_DDI_BIND_VERTEX_BUFFER});
    device.kernel.Remove();
    device.Flush(0, 0);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(D3DDDIERR_DEVICEREMOVED));

    // Serves as a trap: the next call to the kernel driver would use up this failure. That
    // CancelFailures still finds 1 afterwards proves that no stub made one.
    adapter.kernel.FailAnyCall(1, E_FAIL);
// The included list expands this once for each of its functions, so a function newly marked as a
// stub is covered without a change here.
#define DEVICE_FUNCTION(slot, name, ...) \
    if (kDeviceFunctions[slot].afterLoss == AfterLoss::Stub) CallWithNothing(device, &D3D11DDI_DEVICEFUNCS::pfn##name);
#include "ddi/device_functions.def"
    EXPECT_EQ(adapter.kernel.CancelFailures(), 1) << "nobody calls the kernel driver any more";

    EXPECT_TRUE(device.Flush(0, 0));
    device.Draw(3, 0);
    // Not 0, so that the answer shows that the driver has written both.
    UINT packedMips = 7, tiles = 7;
    device.GetMipPacking({}, &packedMips, &tiles);
    EXPECT_EQ(packedMips + tiles, 0u);
    // DXGI functions return the loss as their result and don't report it as an error too, as the
    // empty list at the end confirms.
    EXPECT_EQ(device.dxgi.Present({}), D3DDDIERR_DEVICEREMOVED);
    EXPECT_EQ(device.dxgi.Blt1({}), D3DDDIERR_DEVICEREMOVED);

    // The runtime may still move the table, and destroys everything as ever: nothing may stay behind.
    device.MoveFunctions();
    EXPECT_TRUE(device.Flush(0, 0));
    device.Destroy(buffer);
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
}

// It no longer hears what the application unbinds before it releases it.
TEST_P(Errors, OfARemovedDeviceEndAllDraws) {
    Drawing drawing(device, 8, 8);
    drawing.SetRectangle(-1, 1, 1, -1);
    const auto vertexShader = device.Create(ShaderFromText(kPassPosition));
    device.VsSetShader(vertexShader);
    // Six vertices and one instance: real work, if the draw were still carried out. The fifth
    // number is there for the indexed form, which reads five where the other reads four.
    const auto arguments = CreateBuffer(device, std::vector<UINT>{6, 1, 0, 0, 0}, kVertices);
    device.kernel.Remove();
    device.Flush(0, 0);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(D3DDDIERR_DEVICEREMOVED));

    // Still bound at this point, so a draw that looked at its shaders would touch one that is
    // gone.
    device.Destroy(vertexShader);
    device.DrawInstancedIndirect(arguments, 0);
    device.DrawIndexedInstancedIndirect(arguments, 0);
}

// The GPU was still at it, and nobody has told the driver.
TEST_P(Errors, OfALossReachWhoeverWaits) {
    const auto query = device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_EVENT});
    const host::Texture kind{.width = 8, .height = 8, .usage = kStaging};
    const auto from = device.Create(kind), to = device.Create(kind);
    // Keeps the copy and the query unfinished when the GPU goes, so that both calls below have
    // something to wait for.
    adapter.kernel.SetGpuPace(host::Pace::Late);
    device.ResourceCopy(to, from);
    device.QueryEnd(query);
    device.Flush(0, 0);
    device.kernel.Remove();
    // The second round shows that the loss is reported anew by each call that needs an answer, and
    // not just by the first.
    for (int times = 0; times < 2; ++times) {
        device.QueryGetData(query, nullptr, 0, 0);
        EXPECT_THAT(device.TakeErrors(), ElementsAre(D3DDDIERR_DEVICEREMOVED));
        EXPECT_FALSE(device.Map(to, D3D10_DDI_MAP_READ).pData);
        EXPECT_THAT(device.TakeErrors(), ElementsAre(D3DDDIERR_DEVICEREMOVED));
    }
}

// However many steps of a call fail for it.
TEST_P(Errors, OfALossAreReportedOnceACall) {
    // Moves the loss one kernel call further each time, until the failure is left unused. If a
    // round made 12 such calls, nth 13 would be the last.
    for (uint32_t nth = 1, unused = 0; unused == 0; ++nth) {
        SCOPED_TRACE(testing::Message() << "the GPU goes at call " << nth);
        // A new device each time, since the old one stays lost.
        host::Device other(adapter);
        // With 300 slices a single clear has many steps that can fail.
        const auto target =
            other.Create(host::Texture{.width = 8, .height = 8, .bind = D3D10_DDI_BIND_RENDER_TARGET, .slices = 300});
        const auto view = other.Create(host::RenderTargetView{target});
        adapter.kernel.FailAnyCall(nth, D3DDDIERR_DEVICEREMOVED);
        const D3D10_DDI_RECT part{0, 0, 4, 4};
        constexpr std::array<FLOAT, 4> kColor{};
        const auto expectOneAtMost = [&] {
            EXPECT_THAT(other.TakeErrors(), testing::AnyOf(IsEmpty(), ElementsAre(D3DDDIERR_DEVICEREMOVED)));
        };
        other.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kColor.data(), &part, 1);
        expectOneAtMost();
        if (other.Map(target, D3D10_DDI_MAP_READ).pData) other.Unmap(target);
        expectOneAtMost();
        other.Flush(0, 0);
        // Cancelled before the device closes, so that a failure nobody met doesn't strike then.
        unused = adapter.kernel.CancelFailures();
        expectOneAtMost();
    }
}

TEST(RemovedTables, EndWhereTheInterfaceVersionEnds) {
    for (const Family family : host::kFamilies) {
        host::Adapter adapter(family);
        host::Device device(adapter, {.interface = 0xB0020});
        device.kernel.Remove();
        device.Flush(0, 0);
        EXPECT_THAT(device.TakeErrors(), ElementsAre(D3DDDIERR_DEVICEREMOVED));
        // These functions came with later versions. The stubs that replace the table after the
        // loss must leave them out as well, or they would write beyond the functions this version
        // has.
        EXPECT_FALSE(device.tables.functions->pfnAcquireResource);
        EXPECT_FALSE(device.tables.functions->pfnSetShaderCacheSession);
    }
}

}  // namespace
