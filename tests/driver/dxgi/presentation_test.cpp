// Presentation as DXGI asks for it: what is shown, in which order, and which buffer comes next.
#include "host/runtime/swap_chain.h"
#include "kernel_driver/escapes.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"

#include <algorithm>
#include <array>
#include <string_view>
#include <vector>

namespace {

using testing::ElementsAre;

// Presents through the driver's DXGI entries and checks what the kernel side gets to see: the
// surfaces, the order of calls and the results. Most tests draw with clears, present through a
// swap chain or directly, and then take the recorded presents or calls. Others check what belongs
// to presentation: rotating buffers, handing shared resources over, and answering questions about
// the display. Submitted work only runs when a test asks for it, with Finish or RunGpu, so a test
// can look at the state between a present and its completion.
class Presentation : public DeviceTest {};
ON_BOTH_FAMILIES(Presentation);

TEST_P(Presentation, ShowsWhatWasDrawn) {
    host::SwapChain chain(device, 40, 30);
    const auto view = device.Create(host::RenderTargetView{chain.BackBuffer()});  // follows the buffers
    for (const auto& color : {kRed, kGreen}) {
        device.ClearRenderTargetView(view, color.data());
        EXPECT_EQ(chain.Present(), S_OK);
    }
    device.Finish();
    // After two presents the chain is back at its first buffer, which still holds red. The third
    // present moves on to the green one.
    EXPECT_THAT(device.Contents(chain.BackBuffer()), testing::Each(kRedTexel));
    EXPECT_EQ(chain.Present(), S_OK);
    EXPECT_THAT(device.Contents(chain.BackBuffer()), testing::Each(kGreenTexel));

    const auto presents = device.kernel.TakePresents();
    ASSERT_EQ(presents.size(), 3u);
    EXPECT_NE(presents[0].sources, presents[1].sources);
    // With two buffers, the first and the third present show the same memory.
    EXPECT_EQ(presents[0].sources, presents[2].sources);
    EXPECT_EQ(presents[0].destination, 0u);
    EXPECT_EQ(presents[0].dxgiContext, &chain);
    // The second clear was submitted between the two presents, so more batches precede the second
    // one.
    EXPECT_LT(presents[0].batchesBefore, presents[1].batchesBefore);
}

// The batch first; then the GPU waits for the shown memory, which no batch has used yet; then DXGI has it.
TEST_P(Presentation, KeepsTheOrder) {
    adapter.kernel.SetPagingPace(host::Pace::Late);
    host::SwapChain chain(device, 40, 30);
    // Gets the work of creation out of the way, so that the batch recorded next holds only the
    // clear below.
    device.Finish();
    const auto other = device.Create(host::Texture{.width = 4, .height = 4, .bind = D3D10_DDI_BIND_RENDER_TARGET});
    const D3D10_DDI_RECT part{0, 0, 2, 2};
    // Draws into another texture than the one shown. The pending batch therefore doesn't use the
    // back buffer, and the present needs a wait of its own for that memory.
    device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, device.Create(host::RenderTargetView{other}).pDrvPrivate,
                     kRed.data(), &part, 1);

    adapter.kernel.KeepCalls();
    EXPECT_EQ(chain.Present(), S_OK);
    auto calls = adapter.kernel.TakeCalls();
    // Only the order of these three calls matters, so others in between are dropped.
    std::erase_if(calls, [](std::string_view call) {
        return call != "pfnSubmitCommandCb" && call != "pfnPresentCb" &&
               call != "pfnWaitForSynchronizationObjectFromGpuCb";
    });
    EXPECT_THAT(calls, ElementsAre("pfnWaitForSynchronizationObjectFromGpuCb", "pfnSubmitCommandCb",
                                   "pfnWaitForSynchronizationObjectFromGpuCb", "pfnPresentCb"));
}

// Else a clear of the destination would wipe what was presented.
TEST_P(Presentation, ComesAfterWhatItsDestinationWaitsFor) {
    host::SwapChain chain(device, 8, 8);
    const auto destination =
        device.Create(host::Texture{.width = 8, .height = 8, .bind = D3D10_DDI_BIND_RENDER_TARGET});
    device.ClearRenderTargetView(device.Create(host::RenderTargetView{destination}), kRed.data());
    EXPECT_EQ(device.dxgi.Present({.hSurfaceToPresent = chain.BackBuffer(), .hDstResource = destination}), S_OK);
    // Runs only what has been submitted, without Finish, so it is left to the present to submit
    // the clear of its destination.
    device.kernel.RunGpu();
    EXPECT_THAT(device.Contents(destination), testing::Each(kRedTexel));
}

// What only a present has named is free once that is done, also where nothing is drawn any more.
TEST_P(Presentation, KeepsNothingForFramesThatNeverCome) {
    constexpr UINT kBinds = D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_PRESENT;
    // Records calls afresh and offers the surface. The offer reaches the kernel only if the driver
    // no longer counts the surface as in use.
    const auto isOffered = [&](D3D10DDI_HRESOURCE surface) {
        adapter.kernel.KeepCalls();
        EXPECT_EQ(device.dxgi.OfferResources1({.phResources = &surface, .Resources = 1, .Priority = 1}), S_OK);
        return std::ranges::count(adapter.kernel.TakeCalls(), "pfnOfferAllocations2Cb") != 0;
    };
    device.Finish();
    // The number to which the allocations have to return after each round.
    const size_t before = device.kernel.Held().allocations;
    for (const UINT misc : {0u, UINT{D3D10_DDI_RESOURCE_MISC_SHARED}}) {
        SCOPED_TRACE(misc);
        const host::Texture kind{.bind = kBinds, .misc = misc, .primary = DXGI_DDI_PRIMARY_DESC{}};
        const auto source = device.Create(kind), destination = device.Create(kind);
        const auto present = [&] {
            EXPECT_EQ(device.dxgi.Present({.hSurfaceToPresent = source, .hDstResource = destination}), S_OK);
        };
        present();
        EXPECT_TRUE(isOffered(source));
        // An offered surface has to be reclaimed before it is presented again.
        EXPECT_EQ(device.dxgi.ReclaimResources({.phResources = &source, .Resources = 1}), S_OK);
        present();
        device.Destroy(source);
        device.Destroy(destination);
        // No drawing and no Finish since the present: the memory has to go right away, and not
        // with the end of a later frame.
        EXPECT_EQ(device.kernel.Held().allocations, before);
        device.Finish();  // and names nothing that is gone
    }

    const auto plane = device.Create(host::Texture{.bind = kBinds});
    const DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY1 planes[] = {{.Enabled = TRUE, .hResource = plane}};
    EXPECT_EQ(device.dxgi.PresentMultiplaneOverlay1({.PresentPlaneCount = 1, .pPresentPlanes = planes}), S_OK);
    EXPECT_TRUE(isOffered(plane));

    const auto copy = device.Create(host::Texture{.usage = D3D10_DDI_USAGE_STAGING});
    EXPECT_EQ(device.dxgi.Present({.hDstResource = copy}), S_OK);
    const auto poll = [&] { return device.Map(copy, D3D10_DDI_MAP_READ, 0, D3D10_DDI_MAP_FLAG_DONOTWAIT).pData; };
    // The GPU may still be busy here, so neither the pointer nor the reported error counts. Once
    // it has run, the same question has to succeed.
    poll();
    device.TakeErrors();
    device.kernel.RunGpu();
    EXPECT_NE(poll(), nullptr);
}

// A flip may show what is there already.
TEST_P(Presentation, NeedsNoSource) {
    EXPECT_EQ(device.dxgi.Present({}), S_OK);
    EXPECT_THAT(device.kernel.TakePresents(), testing::SizeIs(1));
}

TEST_P(Presentation, PassesOnWhatDxgiAnswers) {
    host::SwapChain chain(device, 8, 8);
    // The failure becomes the result of Present and isn't reported through the device a second
    // time.
    device.kernel.SetPresentResult(E_FAIL);
    EXPECT_EQ(chain.Present(), E_FAIL);
    EXPECT_THAT(device.TakeErrors(), testing::IsEmpty());
}

// A frame that fails somewhere is reported, and leaves a device that can still be used or destroyed.
TEST_P(Presentation, SurvivesEachFailingCall) {
    // Fails one call further in each round, on a new device, until a failure is left over because
    // the two frames make no more calls.
    for (uint32_t nth = 1, unused = 0; unused == 0; ++nth) {
        SCOPED_TRACE("call " + std::to_string(nth) + " fails");
        host::Device other(adapter);
        host::SwapChain chain(other, 8, 8);
        const auto view = other.Create(host::RenderTargetView{chain.BackBuffer()});
        adapter.kernel.FailAnyCall(nth, E_OUTOFMEMORY);
        for (const auto& color : {kRed, kGreen}) {
            other.ClearRenderTargetView(view, color.data());
            chain.Present();
        }
        unused = adapter.kernel.CancelFailures();
        // At most one error where the failure was met, none in the last round.
        EXPECT_LE(other.TakeErrors().size(), 1 - unused);
    }
}

TEST_P(Presentation, ShowsTheLastOfSeveralSurfaces) {
    host::SwapChain one(device, 8, 8), other(device, 8, 8);
    const DXGI_DDI_PRESENT_SURFACE surfaces[] = {{one.BackBuffer(), 0}, {{}, 0}, {other.BackBuffer(), 0}};
    // Three surfaces make one present, of the last of them. The null in the middle does no harm.
    // With a count of 1 the same list shows its first surface, hence the different sources.
    EXPECT_EQ(device.dxgi.Present1({.phSurfacesToPresent = surfaces, .SurfacesToPresent = 3}), S_OK);
    EXPECT_EQ(device.dxgi.Present1({.phSurfacesToPresent = surfaces, .SurfacesToPresent = 1}), S_OK);
    const auto presents = device.kernel.TakePresents();
    ASSERT_EQ(presents.size(), 2u);
    EXPECT_NE(presents[0].sources, presents[1].sources);
}

TEST_P(Presentation, RefusesToShowNothing) {
    host::SwapChain chain(device, 8, 8);
    EXPECT_EQ(device.dxgi.Present({.hSurfaceToPresent = chain.BackBuffer(), .SrcSubResourceIndex = 1}), E_INVALIDARG);
    // An empty list is refused here, while Present without a surface succeeds in NeedsNoSource.
    EXPECT_EQ(device.dxgi.Present1({}), E_INVALIDARG);
    // A pool of tiles has no memory that one could show.
    const auto pool = device.Create(host::Buffer{.size = 1 << 16, .misc = D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL});
    // The pool is refused as source and as destination, and none of these calls gets as far as the
    // kernel.
    EXPECT_EQ(device.dxgi.Present({.hSurfaceToPresent = pool}), E_INVALIDARG);
    EXPECT_EQ(device.dxgi.Present({.hSurfaceToPresent = chain.BackBuffer(), .hDstResource = pool}), E_INVALIDARG);
    EXPECT_THAT(device.kernel.TakePresents(), testing::IsEmpty());
}

// The display reads one sample a pixel. Whatever the application's predicate says, it gets them.
TEST_P(Presentation, ShowsThePixelsOfMultisampledPictures) {
    const auto query = device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSIONPREDICATE});
    // Nothing is drawn between begin and end, so the predicate turns out false.
    device.QueryBegin(query);
    device.QueryEnd(query);
    for (const UINT samples : {2, 4, 8, 16}) {
        host::SwapChain chain(device, 21, 9, DXGI_FORMAT_B8G8R8A8_UNORM, 2, samples);
        device.ClearRenderTargetView(device.Create(host::RenderTargetView{chain.BackBuffer()}), kRed.data());
        // A predicate that equals the given value suppresses drawing. It is set after the clear,
        // so that of the work here only the present comes under it.
        device.SetPredication(query, FALSE);
        EXPECT_EQ(chain.Present(), S_OK);
        // Otherwise the clear of the next round would be subject to the predicate as well.
        device.SetPredication({}, FALSE);
        device.kernel.RunGpu();
        // Red lies in bits 16 to 23 of this format.
        EXPECT_THAT(device.Contents(device.kernel.TakePresents().at(0)), testing::Each(0xFFFF0000)) << samples;
    }
}

// The kernel driver hears of flips without waiting when that changes, for each buffer.
TEST_P(Presentation, AnnouncesFlipsWithoutWaitingOnce) {
    std::vector<uint32_t> notices;
    adapter.kernel.OnEscape([&](std::span<std::byte> data) {
        NoWaitFlipEscape escape;
        // Escapes of other sizes may arrive here too, so no more is copied than both sides have.
        std::memcpy(static_cast<void*>(&escape), data.data(), std::min(data.size(), sizeof escape));
        if (escape.header.code == EscapeCode::NoWaitFlip) notices.push_back(escape.withoutWait);
        return S_OK;
    });
    // With a single buffer, all four flips concern the same one.
    host::SwapChain chain(device, 8, 8, DXGI_FORMAT_R8G8B8A8_UNORM, 1);
    for (const UINT flags :
         {kPresentFlip, kPresentFlip | kPresentFlipWithNoWait, kPresentFlip | kPresentFlipWithNoWait, kPresentFlip})
        EXPECT_EQ(chain.Present(flags), S_OK);
    // The first flip waits, as is assumed from the start, and sends nothing. The second announces
    // 1, the third changes nothing, the fourth announces 0.
    EXPECT_THAT(notices, ElementsAre(1, 0));
}

TEST_P(Presentation, RotatesBuffersWithWhatWasDrawn) {
    std::vector<D3D10DDI_HRESOURCE> buffers;
    for (int i = 0; i < 3; ++i) {
        buffers.push_back(device.Create(host::Texture{.bind = D3D10_DDI_BIND_RENDER_TARGET}));
        // Red is i of 255 and the rest is 0, so the texel of buffer i reads as the number i.
        const std::array color = {static_cast<float>(i) / 255, 0.0f, 0.0f, 0.0f};
        device.ClearRenderTargetView(device.Create(host::RenderTargetView{buffers[i]}), color.data());
    }
    const auto contents = [&] {
        std::vector<uint32_t> texels;
        for (const D3D10DDI_HRESOURCE buffer : buffers) texels.push_back(ReadPicture(device, buffer, {})[0]);
        return texels;
    };
    // A rotation of one buffer leaves it as it is.
    EXPECT_EQ(device.Rotate(std::span(buffers).first(1)), S_OK);
    EXPECT_EQ(device.Rotate(buffers), S_OK);
    // Each handle takes over the contents of the next, and the last one those of the first.
    EXPECT_THAT(contents(), ElementsAre(1, 2, 0));
    // The null comes second, so the unchanged contents below show that the list is refused before
    // anything has been exchanged.
    const D3D10DDI_HRESOURCE withNull[] = {buffers[0], {}};
    EXPECT_EQ(device.dxgi.RotateResourceIdentities({.phResources = withNull, .Resources = 2}), E_INVALIDARG);
    EXPECT_THAT(contents(), ElementsAre(1, 2, 0));
}

TEST_P(Presentation, AnswersWhatDxgiAsksOfDisplays) {
    DXGI_DDI_GAMMA_CONTROL_CAPS gamma{};
    EXPECT_EQ(device.dxgi.GetGammaCaps({.pGammaCapabilities = &gamma}), S_OK);
    EXPECT_EQ(gamma.NumGammaControlPoints, 256u);
    // The 256 points lie evenly from 0 to 1, so point i is at i / 255.
    EXPECT_EQ(gamma.ControlPointPositions[127], 127 / 255.0f);
    EXPECT_EQ(gamma.ControlPointPositions[255], 1);

    host::SwapChain chain(device, 8, 8);
    EXPECT_EQ(device.dxgi.SetDisplayMode({.hResource = chain.BackBuffer()}), S_OK);
    EXPECT_EQ(device.dxgi.SetDisplayMode({}), E_INVALIDARG);

    // Starts with another value than 0, so that the 0 below must have been written by the driver.
    UINT scanoutCaps = 7;
    device.QueryScanoutCaps(0, 0, 0, 0, &scanoutCaps);
    EXPECT_EQ(scanoutCaps, 0u);
    device.PrepareScanoutTransformation(0, 0, 0, 0, 0);

    DXGI_DDI_ARG_CHECKPRESENTDURATIONSUPPORT duration{.DesiredPresentDuration = 100};
    adapter.kernel.OnEscape([](std::span<std::byte> data) {
        const std::array<uint32_t, 2> answer = {90, 110};
        // The kernel driver's two durations lie on either side of the desired 100, and 110 is the
        // larger one.
        std::memcpy(&data[24], answer.data(), sizeof answer);
        return S_OK;
    });
    EXPECT_EQ(device.dxgi.CheckPresentDurationSupport(duration), S_OK);
    EXPECT_EQ(duration.ClosestLargerDuration, 110u);
    // When the kernel driver fails, the call still succeeds but offers no duration. The 110 from
    // before has to be overwritten.
    adapter.kernel.OnEscape([](std::span<std::byte>) { return E_FAIL; });
    EXPECT_EQ(device.dxgi.CheckPresentDurationSupport(duration), S_OK);
    EXPECT_EQ(duration.ClosestLargerDuration, 0u);
}

// Another device sees what this one drew.
TEST_P(Presentation, HandsSharedResourcesOver) {
    const auto shared = device.Create(host::Texture{
        .width = 8, .height = 8, .bind = D3D10_DDI_BIND_RENDER_TARGET, .misc = D3D10_DDI_RESOURCE_MISC_SHARED});
    const auto view = device.Create(host::RenderTargetView{shared});
    adapter.kernel.KeepCalls();
    // Counts the submissions since it was last called, as taking the calls empties the record.
    const auto submits = [&] { return std::ranges::count(adapter.kernel.TakeCalls(), "pfnSubmitCommandCb"); };

    device.ClearRenderTargetView(view, kRed.data());
    EXPECT_EQ(device.dxgi.ResolveSharedResource({.hResource = shared}), S_OK);
    EXPECT_EQ(submits(), 1);
    // Nothing was drawn since the last time, so there is nothing to submit.
    EXPECT_EQ(device.dxgi.ResolveSharedResource({.hResource = shared}), S_OK);
    EXPECT_EQ(submits(), 0);

    device.ClearRenderTargetView(view, kGreen.data());
    // A release has to submit the clear, or the next device would see the red from before.
    // Acquiring brings no work of its own.
    EXPECT_EQ(device.ReleaseResource(&shared, 5), S_OK);
    EXPECT_EQ(submits(), 1);
    EXPECT_EQ(device.AcquireResource(&shared, 5), S_OK);
    EXPECT_EQ(submits(), 0);
    device.Finish();
    EXPECT_THAT(device.Contents(shared), testing::Each(kGreenTexel));
}

}  // namespace
