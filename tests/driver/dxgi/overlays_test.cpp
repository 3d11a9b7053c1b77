// Several planes on one display.
#include "host/runtime/swap_chain.h"
#include "kernel_driver/escapes.h"
#include "tests/colors.h"
#include "tests/device_test.h"

#include <cstring>

namespace {

using testing::ElementsAre;

// Presents several planes at once and asks which planes the display can take. The presents are
// checked by what reaches the kernel side, and the questions by playing the kernel driver's answer
// to an escape and reading what the driver makes of it. The color spaces are checked against a
// table of formats, one of whose answers depends on the family.
class Overlays : public DeviceTest {};
ON_BOTH_FAMILIES(Overlays);

TEST_P(Overlays, ShowTheirPlanesInOrder) {
    host::SwapChain first(device, 40, 30), second(device, 20, 20);
    device.ClearRenderTargetView(device.Create(host::RenderTargetView{second.BackBuffer()}), kGreen.data());
    // The first present names just three of these entries. All 17 serve the call at the end, which
    // is refused because of their number.
    std::array<DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY1, 17> planes{};
    // Entry 1 stays zeroed and so disabled. It keeps its place in the present with a source of 0,
    // so that the plane after it doesn't move up.
    planes[0] = {.Enabled = TRUE, .hResource = first.BackBuffer()};
    planes[2] = {.Enabled = TRUE, .hResource = second.BackBuffer()};
    EXPECT_EQ(device.dxgi.PresentMultiplaneOverlay1(
                  {.pDXGIContext = &first, .PresentPlaneCount = 3, .pPresentPlanes = planes.data()}),
              S_OK);
    const auto presents = device.kernel.TakePresents();
    ASSERT_EQ(presents.size(), 1u);
    EXPECT_EQ(presents[0].dxgiContext, &first);
    ASSERT_EQ(presents[0].sources.size(), 3u);
    EXPECT_EQ(presents[0].sources[1], 0u);
    EXPECT_NE(presents[0].sources[0], presents[0].sources[2]);
    EXPECT_THAT(device.Contents(second.BackBuffer()), testing::Each(kGreenTexel)) << "drawn before it is shown";

    EXPECT_EQ(device.dxgi.PresentMultiplaneOverlay1({.PresentPlaneCount = 17, .pPresentPlanes = planes.data()}),
              E_INVALIDARG);
}

TEST_P(Overlays, AskTheKernelDriverWhatTheyCanDo) {
    // The callback refers to this variable, so changing it later changes what the kernel driver
    // answers from then on.
    HRESULT answer = S_OK;
    adapter.kernel.OnEscape([&](std::span<std::byte> data) {
        EscapeHeader header;
        std::memcpy(static_cast<void*>(&header), data.data(), sizeof header);
        if (header.code == EscapeCode::OverlayCaps) {
            const std::array<uint32_t, 2> planesAndGroups = {3, 2};
            // The answer goes into the same buffer as the question: 3 planes and 2 groups, from
            // byte 212 on.
            std::memcpy(&data[212], planesAndGroups.data(), sizeof planesAndGroups);
        } else if (header.code == EscapeCode::OverlayGroupCaps) {
            // The 4 comes back as the number of planes and 0x55 as the capabilities. The 3 and 2
            // become a stretch factor of 1.5, and the 1 with a 0 behind it a shrink factor of 1.0.
            const std::array<uint32_t, 8> caps = {4, 3, 2, 1, 0, 0, 0, 0x55};
            std::memcpy(&data[232], caps.data(), sizeof caps);
        }
        return answer;
    });
    DXGI_DDI_ARG_GETMULTIPLANEOVERLAYCAPS caps{};
    DXGI_DDI_ARG_GETMULTIPLANEOVERLAYGROUPCAPS group{};
    EXPECT_EQ(device.dxgi.GetMultiplaneOverlayCaps(caps), S_OK);
    EXPECT_EQ(device.dxgi.GetMultiplaneOverlayGroupCaps(group), S_OK);
    EXPECT_THAT(std::tuple(caps.MaxPlanes, caps.NumCapabilityGroups), testing::Eq(std::tuple(3u, 2u)));
    EXPECT_THAT(std::tuple(group.MaxPlanes, group.MaxStretchFactor, group.MaxShrinkFactor, group.OverlayCaps),
                testing::Eq(std::tuple(4u, 1.5f, 1.0f, 0x55u)));
    // Without an answer the first question still succeeds but reports no planes, while the
    // question about a group passes the failure on. The 3 planes from before are still in caps, so
    // the 0 shows that the driver overwrites them.
    answer = E_FAIL;
    EXPECT_EQ(device.dxgi.GetMultiplaneOverlayCaps(caps), S_OK);
    EXPECT_EQ(caps.MaxPlanes, 0u);
    EXPECT_EQ(device.dxgi.GetMultiplaneOverlayGroupCaps(group), E_FAIL);
}

TEST_P(Overlays, KnowTheColorSpacesOfTheirFormats) {
    constexpr UINT kFullRgb = 0, kStudioYCbCr = 8, kHdr10 = 12;
    const bool isKin11 = GetParam() == Family::Kin11;
    const std::tuple<DXGI_FORMAT, UINT, bool> cases[] = {
        {DXGI_FORMAT_B8G8R8A8_UNORM, kFullRgb, true}, {DXGI_FORMAT_B8G8R8A8_UNORM, kHdr10, false},
        {DXGI_FORMAT_Y210, kStudioYCbCr, isKin11},    {DXGI_FORMAT_NV12, kStudioYCbCr, false},
        {DXGI_FORMAT_B8G8R8A8_UNORM, 99, false},
    };
    for (const auto& [format, space, isSupported] : cases) {
        DXGI_DDI_ARG_CHECKMULTIPLANEOVERLAYCOLORSPACESUPPORT check{.Format = format, .ColorSpace = space};
        // A pair that isn't supported, even with the unknown color space 99, is an answer in
        // Supported and no failure of the call.
        EXPECT_EQ(device.dxgi.CheckMultiplaneOverlayColorSpaceSupport(check), S_OK);
        EXPECT_EQ(check.Supported != 0, isSupported) << format << ", " << space;
    }
}

}  // namespace
