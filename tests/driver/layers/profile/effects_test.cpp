// When the effects of a device have their turn, and what the application and the driver see of it.
#include "driver/layers/base/layer.h"
#include "tests/driver/layers/profile/profiled_device.h"

#include <algorithm>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A device with anti-aliasing as its one feature, over a next layer that notes its calls. The
// tests do something as the application would, then compare what has arrived below. Taking the
// calls empties the list, so every comparison covers just what happened since the last taking.
class Effects : public testing::Test {
protected:
    using Resource = ObjectMemory<D3D10DDI_HRESOURCE>;

    // Makes a texture of 64 x 32 with one level. The binds and misc flags decide whether the layer
    // treats it as a surface to be shown. The calls noted before are dropped first, so atCreation
    // holds what this creation alone has caused.
    Resource Create(UINT binds, UINT misc = 0) {
        const D3D10DDI_MIPINFO size{64, 32, 1, 64, 32, 1};
        const D3D11DDIARG_CREATERESOURCE creation{.pMipInfoList = &size,
                                                  .ResourceDimension = D3D10DDIRESOURCE_TEXTURE2D,
                                                  .BindFlags = binds,
                                                  .MiscFlags = misc,
                                                  .Format = DXGI_FORMAT_R8G8B8A8_UNORM,
                                                  .SampleDesc = {1, 0},
                                                  .MipLevels = 1,
                                                  .ArraySize = 1};
        Resource resource(device.functions.pfnCalcPrivateResourceSize(device.hDevice, &creation));
        device.TakeCalls();
        device.functions.pfnCreateResource(device.hDevice, &creation, resource, nullptr);
        atCreation = TakeNames();
        return resource;
    }
    // Takes all calls, state setting included. Use it where a test must prove that nothing else
    // happened, and TakeWork where only the work counts.
    std::vector<std::string_view> TakeNames() {
        std::vector<std::string_view> names;
        for (const auto& [function, words] : device.TakeCalls()) names.push_back(function);
        return names;
    }

    // Of all that has reached the next layer since the last call of this.
    std::vector<std::string_view> TakeWork() {
        // Calls that are not in kWork are taken from the list as well and are lost, so a test
        // can't ask for their names afterwards.
        std::vector<std::string_view> work;
        for (const auto& [function, words] : device.TakeCalls())
            if (std::ranges::count(kWork, function)) work.push_back(function);
        return work;
    }
    // Drops what was noted earlier, so the result holds the work of this present alone: the list
    // in processed if the effects had their turn, or just Present if not.
    std::vector<std::string_view> Present(Resource& surface) {
        device.TakeCalls();
        DXGI_DDI_ARG_PRESENT present{.hDevice = device.hDevice, .hSurfaceToPresent = surface};
        EXPECT_EQ(device.dxgiFunctions.pfnPresent(&present), S_OK);
        return TakeWork();
    }

    // Only calls that move or compute contents. Bindings and other state are left out, so the
    // expected lists don't depend on how an effect sets itself up.
    static constexpr std::string_view kWork[] = {"Dispatch",     "DispatchIndirect",   "Present",
                                                 "ResourceCopy", "ResourceCopyRegion", "ResourceResolveSubresource",
                                                 "keepContents", "giveContentsBack"};
    // What was drawn is kept before, and given back.
    const std::vector<std::string_view> processed = {"keepContents",     "Dispatch",        "Dispatch",
                                                     "DispatchIndirect", "Dispatch",        "DispatchIndirect",
                                                     "Present",          "giveContentsBack"};
    ProfiledDevice device{{App::None, {Feature::AntiAliasing}}};
    std::vector<std::string_view> atCreation;  // what the last one has asked of the next layer
};

// A copy into the surface is tried with and without HearOfSubObject before it. Only the two
// together keep the effects away, and only from the next present.
TEST_F(Effects, LeaveVideosAsTheyAre) {
    Resource surface = Create(D3D10_DDI_BIND_PRESENT), other = Create(0);
    EXPECT_EQ(Present(surface), processed);
    EXPECT_THAT(Present(other), ElementsAre("Present"));
    // A copy by itself changes nothing: the present after it is processed as before.
    device.functions.pfnResourceCopy(device.hDevice, surface, other);
    EXPECT_EQ(Present(surface), processed);

    device.Layer().HearOfSubObject(2);
    // The same copy as above, now after HearOfSubObject(2), makes the difference.
    device.functions.pfnResourceCopy(device.hDevice, surface, other);
    EXPECT_THAT(Present(surface), ElementsAre("Present"));
    EXPECT_EQ(Present(surface), processed) << "the next picture may be another";
    device.functions.pfnDestroyResource(device.hDevice, surface);
    device.functions.pfnDestroyResource(device.hDevice, other);
}

// An image can also leave by a copy to a cross-adapter surface. The effects then have to run
// before that copy, since no present of the source follows here.
TEST_F(Effects, ComeBeforeCopiesByWhichSurfacesAreShown) {
    Resource surface = Create(D3D10_DDI_BIND_PRESENT), shown = Create(0, kResourceMiscCrossAdapter), other = Create(0);
    const auto copy = [&](Resource& to) {
        device.functions.pfnResourceCopyRegion(device.hDevice, to, 0, 0, 0, 0, surface, 0, nullptr, 0);
        return TakeWork().size();
    };
    // As many calls as for a processed present, 8 with the copy among them. Only the number is
    // compared, because the list in processed names Present.
    EXPECT_EQ(copy(shown), processed.size());
    // An ordinary destination gets the copy and nothing more, though the source is the same.
    EXPECT_EQ(copy(other), 1);
    // Here the source was not made for presenting. The names are taken whole, so even a stray
    // state change before the copy would fail the test.
    device.functions.pfnResourceCopyRegion(device.hDevice, shown, 0, 0, 0, 0, other, 0, nullptr, 0);
    EXPECT_THAT(TakeNames(), ElementsAre("ResourceCopyRegion")) << "nobody works in such a surface, and nobody waits";
    for (Resource* const each : {&surface, &shown, &other}) device.functions.pfnDestroyResource(device.hDevice, *each);
}

// A thread that loads may run out of heap halfway, but only the one that draws can destroy anything.
TEST_F(Effects, DestroyWhatWasMadeWithItsSurface) {
    struct NoHeap {
        static void DDI_CALL Create(D3D10DDI_HDEVICE, const D3D11DDIARG_CREATEUNORDEREDACCESSVIEW*,
                                    D3D11DDI_HUNORDEREDACCESSVIEW, RuntimeHandle) {
            throw std::bad_alloc();
        }
    };
    // Must be in place before the surface is created, as the layer makes the effect's objects
    // along with it.
    device.Layer().next.pfnCreateUnorderedAccessView = NoHeap::Create;
    Resource surface = Create(D3D10_DDI_BIND_PRESENT);
    // The surface, then a second resource and its view; the unordered access view after them
    // throws. Nothing is destroyed at this point, and the creation of the surface still counts as
    // done.
    EXPECT_THAT(atCreation, ElementsAre("CreateResource", "CreateResource", "CreateShaderResourceView"));
    EXPECT_THAT(Present(surface), ElementsAre("Present"));
    device.functions.pfnDestroyResource(device.hDevice, surface);
    // Three objects were made and three go, but not before the surface does. The present in
    // between had to do without effects.
    EXPECT_THAT(TakeNames(), ElementsAre("DestroyResource", "DestroyShaderResourceView", "DestroyResource"));
}

// The application's predicate and state come back; meanwhile the driver finds the effect's.
TEST_F(Effects, StandInForTheApplication) {
    Resource surface = Create(D3D10_DDI_BIND_PRESENT);
    const D3D10DDIARG_CREATEQUERY creation{D3D10DDI_QUERY_OCCLUSIONPREDICATE};
    ObjectMemory<D3D10DDI_HQUERY> predicate(device.functions.pfnCalcPrivateQuerySize(device.hDevice, &creation));
    device.functions.pfnCreateQuery(device.hDevice, &creation, predicate, nullptr);
    // The predicate is set with TRUE so that its value, too, has to be restored, not only the
    // handle.
    device.functions.pfnSetPredication(device.hDevice, predicate, TRUE);
    device.TakeCalls();
    {
        // The turn lasts as long as this object. Its start takes the predicate away, or the
        // effect's own work could be skipped by it, and its end in the closing brace brings back
        // what the application had set.
        DeviceEffects::Turn turn(*device.Layer().effects);
        EXPECT_THAT(device.TakeCalls(), testing::Contains(NotedCall{"SetPredication", {0, FALSE}}));
        // During the turn the question must not reach the runtime, which would answer with the
        // application's shader. The layer answers it with the effect's state, here no shader.
        device.callbacks.pfnStatePsShaderCb(device.hCoreLayer);
        EXPECT_THAT(device.TakeCalls(), ElementsAre(NotedCall{"PsSetShader", {0}}));
    }
    const auto calls = device.TakeCalls();
    ASSERT_EQ(calls.size(), 2);
    constexpr uint32_t kPsShader = 3;
    // Once the turn is over, the runtime is asked for the pixel shader, and then the predicate is
    // set again. These are the only two calls.
    EXPECT_EQ(calls[0].function, "callback");
    EXPECT_EQ(calls[0].words[0], kPsShader);
    EXPECT_EQ(calls[1].words, (std::vector<uint32_t>{predicate.Word(), TRUE}));
    // Outside a turn the same question goes through to the runtime.
    device.callbacks.pfnStatePsShaderCb(device.hCoreLayer);
    EXPECT_EQ(device.TakeCalls()[0].function, "callback");
    device.functions.pfnDestroyQuery(device.hDevice, predicate);
    device.functions.pfnDestroyResource(device.hDevice, surface);
}

}  // namespace
