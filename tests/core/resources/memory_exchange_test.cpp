// Textures that give their texels to others, as an application sees it that overwrites them next.
#include "driver/core/core_interface.h"
#include "driver/core/resources/resource.h"
#include "tests/colors.h"
#include "tests/core/core_test.h"
#include "tests/drawing.h"
#include "tests/random_seed.h"

#include <random>
#include <set>

namespace CORE {
namespace {

// Runs random steps on three small textures and holds them against a model that keeps the texel
// each should show now and the texels it may show if a batch is lost. Moves, clears, recreations,
// failed submissions and reads are mixed. A read checks that the picture has a single colour, that
// the colour is a possible one, and starts the model afresh from it.
constexpr host::Texture kKind{.width = 40, .height = 20, .bind = kTarget | kSampled};
constexpr std::pair<Color, uint32_t> kColors[] = {
    {kRed, kRedTexel}, {kGreen, kGreenTexel}, {{0, 0, 1, 1}, 0xFFFF0000}, {{1, 1, 1, 1}, 0xFFFFFFFF}, {{}, 0}};

struct KnownTexture {
    D3D10DDI_HRESOURCE handle;
    D3D10DDI_HRENDERTARGETVIEW view;
    uint32_t texel = 0;
    std::set<uint32_t> since = {0};  // the last submission, the one before it included
};

class Application : public OpenedDevice {
public:
    explicit Application(uint32_t seed) : random_(seed) {
        for (KnownTexture& texture : textures_) Create(texture);
    }

    void Step() {
        KnownTexture &one = Any(), &other = Any();
        switch (random_() % 8) {
            case 0:
                // The next submission fails, so nothing is known for certain afterwards. Each
                // texture may show anything in its set, and Look takes over what it finds.
                adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_FAIL);
                device.Flush(0, 0);
                device.TakeErrors();
                for (KnownTexture& texture : textures_) Look(texture);
                break;
            case 1: {
                // Copied first, because Look overwrites the model's texel with what it found.
                const uint32_t expected = one.texel;
                EXPECT_EQ(Look(one), expected);
                break;
            }
            case 2:
                device.Destroy(one.view);
                device.Destroy(one.handle);
                Create(one);
                break;
            default:
                if (&one != &other) Move(one, other);
        }
    }

private:
    KnownTexture& Any() { return textures_[random_() % textures_.size()]; }

    void Create(KnownTexture& texture) {
        // The assignment also resets the model, to texel 0 and the set {0}.
        texture = {device.Create(kKind)};
        texture.view = device.Create(host::RenderTargetView{texture.handle});
        ResourceFrom(texture.handle)->main.belongsToResource = false;  // as if the runtime had none
    }

    void Move(KnownTexture& to, KnownTexture& from) {
        device.ResourceCopyRegion(to.handle, 0, 0, 0, 0, from.handle, 0, nullptr, kCopyGivesSourceUp);
        to.texel = from.texel;
        // If the batch is lost, the target may show whatever the source could have shown, so its
        // set takes in the whole set of the source and not just the present texel.
        to.since.insert(from.since.begin(), from.since.end());

        const auto& [color, texel] = kColors[random_() % std::size(kColors)];
        constexpr D3D10_DDI_RECT kHalves[] = {{0, 0, 20, 20}, {20, 0, 40, 20}};
        // Either no rectangles, which clears the whole view, or both halves of the 40 by 20
        // picture. The outcome is one colour in both cases.
        device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, from.view.pDrvPrivate, color.data(), kHalves, random_() % 2 * 2);
        from.texel = texel;
        from.since.insert(texel);
    }

    uint32_t Look(KnownTexture& texture) {
        const Pixels texels = ReadPicture(device, texture.handle, kKind);
        EXPECT_THAT(texels, testing::Each(texels[0]));
        EXPECT_THAT(texture.since, testing::Contains(texels[0]));
        texture.since = {texels[0]};
        return texture.texel = texels[0];
    }

    std::mt19937 random_;
    std::array<KnownTexture, 3> textures_;
};

TEST(SUITE(MemoryExchange), IsTakenBackWithItsBatch) {
    for (const uint32_t compresses : {0, 1}) {
        const uint32_t seed = RandomSeed();
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", compression " << compresses);
        const SwitchedOn compression("RenderCompression", compresses);
        Application application(seed);
        for (int step = 0; step < 300 && !testing::Test::HasFailure(); ++step) application.Step();
    }
}

}  // namespace
}  // namespace CORE
