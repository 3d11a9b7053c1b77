// What an application has drawn stays its own: shown again and again it looks the same, and it reads what it drew.
#include "tests/driver/postfx/shown_pictures.h"
#include "tests/resource_contents.h"

#include <random>

namespace {

constexpr UINT kWidth = 24, kHeight = 16;
using Texels = std::vector<uint32_t>;

struct Effects {
    const char* name;
    host::PictureSettings settings;
    bool filters = false;  // by a pass that has another surface shown
};
constexpr Effects kEffects[] = {
    {"anti-aliasing", {.antiAliasing = 1}},
    {"sharpening", {.sharpens = 1, .percent = 50}},
    {"filter", {}, true},
    {"all", {.antiAliasing = 1, .sharpens = 1, .percent = 50}, true},
};

// An application that draws a picture once.
class Application {
public:
    Application(const AdapterInfo& info, UINT buffers)
        : adapter_(info), chain_(device_, kWidth, kHeight, DXGI_FORMAT_R8G8B8A8_UNORM, buffers) {
        std::mt19937 random(1);
        std::ranges::generate(drawn_, [&] { return random() | 0xFF000000; });
        for (UINT i = 0; i < buffers; ++i) {
            device_.Update(chain_.BackBuffer(), drawn_.data(), kWidth * 4);
            if (buffers > 1) device_.Rotate(chain_.Buffers());
        }
    }

    Texels Blit() { return Present(0); }
    Texels Flip() { return Present(kPresentFlip); }
    Texels CopyInParts() {
        const auto [halfWidth, halfHeight] = std::pair(INT{kWidth / 2}, INT{kHeight / 2});
        for (const INT x : {0, halfWidth})
            for (const INT y : {0, halfHeight}) {
                const D3D10_DDI_BOX box{x, y, 0, x + halfWidth, y + halfHeight, 1};
                device_.ResourceCopyRegion(window_, 0, x, y, 0, chain_.BackBuffer(), 0, &box, 0);
            }
        device_.Finish();
        return device_.Contents(window_);
    }

    // What it finds in all of its buffers, the shown ones too.
    void ExpectDrawn() {
        for (const D3D10DDI_HRESOURCE buffer : chain_.Buffers()) {
            device_.ResourceCopy(copy_, buffer);
            const ByteVector found = ReadMapped(device_, copy_, {kWidth * 4, kHeight});
            EXPECT_EQ(std::memcmp(found.data(), drawn_.data(), found.size()), 0);
        }
    }
    const Texels& Drawn() const { return drawn_; }

private:
    Texels Present(UINT flags) {
        EXPECT_EQ(chain_.Present(flags), S_OK);
        device_.kernel.RunGpu();
        return device_.Contents(device_.kernel.TakePresents().back());
    }

    host::Adapter adapter_;
    host::Device device_{adapter_};
    host::SwapChain chain_;
    const D3D10DDI_HRESOURCE window_ =
        device_.Create(host::Texture{.width = kWidth, .height = kHeight, .bind = kSampled, .misc = kResourceMisc2000});
    const D3D10DDI_HRESOURCE copy_ =
        device_.Create(host::Texture{.width = kWidth, .height = kHeight, .usage = kStaging});
    Texels drawn_ = Texels(kWidth * kHeight);
};

struct Way {
    const char* name;
    Texels (Application::*show)();
    UINT buffers = 1;
};
constexpr Way kWays[] = {
    {"blits", &Application::Blit},
    {"flips", &Application::Flip, 2},
    {"flips of three", &Application::Flip, 3},
    {"copies in parts", &Application::CopyInParts},
};

class DrawnPictures : public testing::TestWithParam<Family> {};
ON_BOTH_FAMILIES(DrawnPictures);

TEST_P(DrawnPictures, StayAsTheyAreHoweverOftenTheyAreShown) {
    for (const Effects& effects : kEffects) {
        const host::ControlPanel panel(effects.settings);
        AdapterInfo info = host::DefaultAdapterInfo(GetParam());
        if (effects.filters) FilterPictures(panel, info);
        for (const Way& way : kWays) {
            SCOPED_TRACE(std::string(effects.name) + ", by " + way.name);
            Application application(info, way.buffers);
            const Texels first = (application.*way.show)();
            const bool isOnlyFiltered = effects.settings.antiAliasing + effects.settings.sharpens == 0;
            EXPECT_EQ(first == application.Drawn(), isOnlyFiltered && way.buffers == 1);
            for (int times = 1; times < 20; ++times) ASSERT_EQ((application.*way.show)(), first) << times;
            application.ExpectDrawn();
        }
    }
}

}  // namespace
