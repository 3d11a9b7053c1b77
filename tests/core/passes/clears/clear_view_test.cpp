// Clears of views that are not the driver's own.
#include "driver/core/device/video_link.h"
#include "tests/core/core_test.h"

namespace CORE {
namespace {

class SUITE(VideoViews) : public CoreTest {};

TEST_F(SUITE(VideoViews), AreClearedByTheirLibrary) {
    static void* cleared;
    int view = 0;
    const auto clear = [&](UINT type) {
        cleared = nullptr;
        device.ClearView(type, &view, nullptr, nullptr, 0);
        return cleared;
    };
    EXPECT_EQ(clear(D3D11_1DDI_HT_VIDEOPROCESSORINPUTVIEW), nullptr);  // the library isn't there yet
    core.video.device.clearView = [](D3D10DDI_HDEVICE, UINT, void* hView, const FLOAT*, const D3D10_DDI_RECT*, UINT)
                                      DDI_CALL { cleared = hView; };
    EXPECT_EQ(clear(D3D11_1DDI_HT_VIDEOPROCESSORINPUTVIEW), &view);
    EXPECT_EQ(clear(D3D10DDI_HT_SHADER), nullptr);
}

}  // namespace
}  // namespace CORE
