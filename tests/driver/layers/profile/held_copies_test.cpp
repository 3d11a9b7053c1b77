// XCom 2 and Batman: Arkham Origins: copies between the passes of an effect are left out, and nobody can tell.
#include "driver/layers/profile/wrappers/held_copies.h"
#include "driver/common/hash.h"
#include "driver/core/core_interface.h"
#include "tests/drawing.h"
#include "tests/driver/layers/profile/profiled_device.h"
#include "tests/random_seed.h"
#include "tests/resource_flags.h"
#include "tests/running_as.h"

#include <map>
#include <random>

namespace {

using Handle = D3D10DDI_HRESOURCE;

// Textures of one texel, for a next layer that works on them.
struct Texels {
    // TextureOf reads a pointer from where a handle points. Memory of a resource holds that
    // pointer since its creation, and a Texture holds it in self, so both lead to the same place.
    // For this, self has to remain the first member.
    struct Texture {
        Texture* const self = this;  // its own address is a handle
        uint32_t texel = 0;
    };
    // Counts copies that leave their source intact. Those with kCopyGivesSourceUp are not counted.
    static inline uint32_t copies;
    // The draws below get no bindings as arguments, so Bind notes here what they read and write.
    static inline Handle target, texture;
    static inline bool isReplaced;  // by the draws of a pass, rather than changed

    // Returns a reference to the pointer, because creation has to store it through the same
    // function.
    static Texture*& TextureOf(Handle handle) { return *static_cast<Texture**>(handle.pDrvPrivate); }
    static uint32_t& In(Handle handle) { return TextureOf(handle)->texel; }
    // Depends on the order of passes and on what was read, so a lost or stale copy changes the
    // result. From 1 onto 2 it gives 31 + 7 = 38 if the target is replaced, and 31 + 10 = 41 if it
    // is changed. Overflow wraps, for the expected values just the same.
    static uint32_t Drawn(uint32_t from, uint32_t onto) { return from * 31 + (isReplaced ? 7 : onto * 5); }

    // Puts these functions below the layer, in the table it forwards to. The state is static, so
    // only one such device can be used at a time.
    static void Serve(ProfiledDevice& game) {
        copies = 0;
        isReplaced = true;
        D3D11DDI_DEVICEFUNCS& next = game.Layer().next;
        next.pfnCreateResource = [](D3D10DDI_HDEVICE, const D3D11DDIARG_CREATERESOURCE*, Handle handle, RuntimeHandle)
                                     DDI_CALL { TextureOf(handle) = new Texture; };
        next.pfnDestroyResource = [](D3D10DDI_HDEVICE, Handle handle) DDI_CALL { delete TextureOf(handle); };
        next.pfnResourceCopyRegion = [](D3D10DDI_HDEVICE, Handle dst, UINT, UINT, UINT, UINT, Handle src, UINT,
                                        const D3D10_DDI_BOX* box, UINT flags) DDI_CALL {
            constexpr uint32_t kAnything = 0xABCDEF;
            // A copy of a part mixes old and new, so it needs the right contents on both sides.
            // The destination is written first, since the source may be spoiled in the next line.
            In(dst) = box ? In(dst) * 3 + In(src) : In(src);
            // A source that has been given up gets a value nobody expects. If the layer let anyone
            // read it afterwards, the comparison would fail.
            flags == kCopyGivesSourceUp ? In(src) = kAnything : ++copies;
        };
        next.pfnDrawIndexed = [](D3D10DDI_HDEVICE, UINT, UINT, INT)
                                  DDI_CALL { In(target) = Drawn(In(texture), In(target)); };
        // Always keeps something of the old target, whatever isReplaced says, and so stands for
        // draws that are no pass of the effect.
        next.pfnDrawAuto = [](D3D10DDI_HDEVICE) DDI_CALL { In(target) = In(target) * 17 + In(texture) + 3; };
    }
};

constexpr uint64_t kPass = 0x670791CD56D235CA;

// Plays a game whose passes draw from one texture into another and copy the result back. Call Bind
// before drawing, and again after SetOutput, because the depth view is bound only there.
class HeldCopyGame : public ProfiledDevice {
public:
    // Serve comes first, so the objects and state made later already meet the next layer of the
    // test. Scissoring is enabled in the rasterizer state, as the rectangle that SetOutput sets
    // would have no effect otherwise.
    HeldCopyGame() : ProfiledDevice("XCom2.exe") {
        Texels::Serve(*this);
        D3D11_1_DDI_BLEND_DESC blending = host::kDefaultBlend;
        blending.RenderTarget[0].BlendEnable = TRUE;
        functions.pfnCreateBlendState(hDevice, &blending, blending_, nullptr);
        D3DWDDM2_0DDI_RASTERIZER_DESC rasterizer = host::kDefaultRasterizer;
        rasterizer.ScissorEnable = TRUE;
        functions.pfnCreateRasterizerState(hDevice, &rasterizer, scissoring_, nullptr);
        SetOutput(Output::Whole);
    }

    // Ways to draw, of which only the first leaves nothing of a target that is 8 pixels wide.
    enum class Output : uint8_t { Whole, Blended, PartOfViewport, PartOfScissor, BehindDepth };
    // Each way but the first spoils one condition for a full overwrite. The viewport ends at 7 of
    // 8 columns, or the scissor begins at row 1 because the comparison gives 1. Texels::isReplaced
    // follows at once, while the depth view waits for the next Bind.
    void SetOutput(Output output) {
        const D3D10_DDI_VIEWPORT viewport{0, 0, output == Output::PartOfViewport ? 7.0f : 8.0f, 8, 0, 1};
        const D3D10_DDI_RECT scissor{0, output == Output::PartOfScissor, 8, 8};
        constexpr FLOAT kFactor[4]{};
        functions.pfnSetViewports(hDevice, 1, 0, &viewport);
        functions.pfnSetScissorRects(hDevice, 1, 0, &scissor);
        functions.pfnSetRasterizerState(hDevice, scissoring_);
        functions.pfnSetBlendState(hDevice, output == Output::Blended ? blending_ : D3D10DDI_HBLENDSTATE(), kFactor, 1);
        hasDepth_ = output == Output::BehindDepth;
        Texels::isReplaced = output == Output::Whole;
    }

    // Has both views, so that each texture can be the target of one pass and the source of
    // another.
    struct Texture {
        ObjectMemory<Handle> memory{40};
        ObjectMemory<D3D10DDI_HRENDERTARGETVIEW> target{24};
        ObjectMemory<D3D10DDI_HSHADERRESOURCEVIEW> texture{24};
    };
    // With a width other than 8, even Output::Whole doesn't fit the target: at 16 the viewport
    // covers half. The caller has to destroy the resource; the pointer only frees the memory
    // around it.
    std::unique_ptr<Texture> Create(UINT width = 8) {
        auto texture = std::make_unique<Texture>();
        const D3D10DDI_MIPINFO mip{width, 8, 1, width, 8, 1};
        const D3D11DDIARG_CREATERESOURCE creation{.pMipInfoList = &mip,
                                                  .ResourceDimension = D3D10DDIRESOURCE_TEXTURE2D,
                                                  .BindFlags = 0x28,
                                                  .Format = DXGI_FORMAT_R8G8B8A8_UNORM,
                                                  .SampleDesc = {1, 0},
                                                  .MipLevels = 1,
                                                  .ArraySize = 1};
        functions.pfnCreateResource(hDevice, &creation, texture->memory, nullptr);
        const D3D10DDIARG_CREATERENDERTARGETVIEW target{.hDrvResource = texture->memory};
        functions.pfnCreateRenderTargetView(hDevice, &target, texture->target, nullptr);
        const D3D11DDIARG_CREATESHADERRESOURCEVIEW view{.hDrvResource = texture->memory};
        functions.pfnCreateShaderResourceView(hDevice, &view, texture->texture, nullptr);
        return texture;
    }
    // Tells the layer and Texels the same pair. If the two disagreed, the draws would work on
    // other textures than the layer believes.
    void Bind(Texture& target, Texture& texture) {
        const D3D10DDI_HRENDERTARGETVIEW targets[] = {target.target};
        functions.pfnSetRenderTargets(hDevice, targets, 1, 0, hasDepth_ ? depth_ : D3D10DDI_HDEPTHSTENCILVIEW(),
                                      nullptr, nullptr, 0, 0, 0, 0);
        const D3D10DDI_HSHADERRESOURCEVIEW views[] = {texture.texture};
        functions.pfnPsSetShaderResources(hDevice, 0, 1, views);
        Texels::target = target.memory, Texels::texture = texture.memory;
    }
    // Writes the hash straight into the layer, so that the test needs no shader with such a hash.
    // It is set before each draw to hold whatever happened in between.
    void DrawPass() {
        Layer().copies.pixelShader = kPass;
        functions.pfnDrawIndexed(hDevice, 6, 0, 0);
    }
    // Without a box the whole texture is copied, which is the copy that can be held back. With
    // one, the rest of the destination must survive.
    void Copy(Texture& dst, Texture& src, const D3D10_DDI_BOX* box = nullptr) {
        functions.pfnResourceCopyRegion(hDevice, dst.memory, 0, 0, 0, 0, src.memory, 0, box, 0);
    }

private:
    ObjectMemory<D3D10DDI_HBLENDSTATE> blending_{24};
    ObjectMemory<D3D10DDI_HRASTERIZERSTATE> scissoring_{24};
    ObjectMemory<D3D10DDI_HDEPTHSTENCILVIEW> depth_{20};
    bool hasDepth_ = false;
};

TEST(HeldCopies, AreMadeOnceForAllPasses) {
    HeldCopyGame game;
    const auto target = game.Create(), texture = game.Create();
    game.Bind(*target, *texture);
    uint32_t expected = 0;
    for (int pass = 0; pass < 9; ++pass) {
        game.DrawPass();
        game.Copy(*texture, *target);
        // Every pass reads what the one before has written, so the value goes 0, 7, 224, 6951 and
        // so on. A pass that read an old texture would break the chain.
        expected = expected * 31 + 7;
    }
    // Nine copies were asked for and none was made that keeps its source. The flush then makes the
    // one that is still owed, after which both textures hold the same.
    EXPECT_EQ(Texels::copies, 0);
    game.functions.pfnFlush(game.hDevice, 0, 0);
    EXPECT_EQ(Texels::copies, 1);
    EXPECT_EQ(Texels::In(target->memory), expected);
    EXPECT_EQ(Texels::In(texture->memory), expected);
    game.functions.pfnDestroyResource(game.hDevice, texture->memory);
    // The target must not depend on the texture whose memory is gone.
    EXPECT_EQ(Texels::In(target->memory), expected);
    game.functions.pfnDestroyResource(game.hDevice, target->memory);
}

// Does random steps on the device and on a plain model, expected, in which every copy happens at
// once. Both use the same formulas, so they differ only if the layer's delay can be seen.
TEST(HeldCopies, ChangeNothingThatAnybodySees) {
    std::mt19937 random(RandomSeed());
    HeldCopyGame game;
    std::vector<std::unique_ptr<HeldCopyGame::Texture>> textures;
    std::map<const void*, uint32_t> expected;
    const auto add = [&](UINT width) { expected[textures.emplace_back(game.Create(width)).get()] = 0; };
    // One of the textures is 16 wide, so passes between textures of different size occur too.
    for (const UINT width : {8, 8, 8, 16}) add(width);
    size_t target = 0, texture = 1;
    ObjectMemory<D3D10DDI_HQUERY> query(20);
    constexpr D3D10_DDI_BOX kPart{0, 0, 0, 1, 1, 1};
    // Stops at the first failure, as all later steps would only repeat it.
    for (int step = 0; step < 3000 && !testing::Test::HasFailure(); ++step) {
        game.Bind(*textures[target], *textures[texture]);
        // References into the map stay valid while other entries come and go, but not when their
        // own is erased. The case that destroys the target must not use this one afterwards.
        uint32_t& drawn = expected[textures[target].get()];
        uint32_t& read = expected[textures[texture].get()];
        switch (random() % 16) {
            // Values 8 to 15 end up here, so half of all steps are a pass with its copy. Long runs
            // of them are what the layer holds copies for.
            default:
                game.DrawPass();
                drawn = Texels::Drawn(read, drawn);
                game.Copy(*textures[texture], *textures[target]);
                read = drawn;
                break;
            // A pass without the copy: the target moves on while the texture has to keep the
            // contents of the last copy.
            case 0:
                game.DrawPass();
                drawn = Texels::Drawn(read, drawn);
                break;
            case 1:
                game.functions.pfnDrawAuto(game.hDevice);
                drawn = drawn * 17 + read + 3;
                break;
            case 2:
                game.Copy(*textures[target], *textures[texture], &kPart);
                drawn = drawn * 3 + read;
                break;
            case 3:
                // A texture can't be read and drawn to at once, so the pair is drawn again until
                // the two differ.
                do target = random() % 4, texture = random() % 4;
                while (target == texture);
                break;
            case 4: {
                game.functions.pfnDestroyResource(game.hDevice, textures[target]->memory);
                // The old entry goes before the pointer is replaced, since the address is its key
                // and the new texture may get the same one. The new one starts at 0, like any
                // texture here.
                expected.erase(textures[target].get());
                textures[target] = game.Create();
                expected[textures[target].get()] = 0;
                break;
            }
            case 5:
                // The draws of Texels take no notice of a predicate, so the model stays as it is.
                // What is tested is that the layer still gives the right contents when one is set
                // or taken away.
                game.functions.pfnSetPredication(game.hDevice, random() % 2 ? query : D3D10DDI_HQUERY(), FALSE);
                break;
            case 6:
                // Evaluated from left to right: the first factor is 0 half of the time, and the
                // product modulo 5 is 0 in a fifth of the rest. So about 60 percent are
                // Output::Whole and the others get about 10 percent each.
                game.SetOutput(HeldCopyGame::Output(random() % 2 * random() % 5));
                break;
            case 7:
                game.functions.pfnFlush(game.hDevice, 0, 0);
                // Texels can be compared only after a flush, because until then a copy may rightly
                // be missing in its destination.
                for (const auto& each : textures) EXPECT_EQ(Texels::In(each->memory), expected[each.get()]) << step;
        }
    }
    for (const auto& each : textures) game.functions.pfnDestroyResource(game.hDevice, each->memory);
}

// Each pass moves the channels on by one, so an image shows how many passes it went through, up to
// four, after which the order is the first again.
constexpr std::string_view kTurnedColors = R"(
    ps_5_0
    dcl_resource_texture2darray (float,float,float,float) t0
    dcl_input_ps_siv linear noperspective v0.xy, position
    dcl_output o0.xyzw
    dcl_temps 2
    ftou r0.xy, v0.xyxx
    mov r0.zw, l(0)
    ld r1, r0, t0
    mov o0, r1.yzwx
    ret
)";

// What an application with such passes sees now and then.
std::vector<Pixels> DrawPasses(std::string_view file, Family family, uint32_t seed) {
    constexpr uint64_t kPassOfIt = 0xD8A03C26E9FD1B73;
    constexpr UINT kSize = 12;
    constexpr host::Texture kKind{.width = kSize, .height = kSize, .bind = kTarget | kSampled};
    const RunningAs process(file);
    // Both runs compared below use the same seed, and no choice depends on the layer. Any new call
    // of random must be made in both runs alike, or the pictures differ for no reason.
    std::mt19937 random(seed);
    host::Adapter adapter(family);
    host::Device device(adapter);
    Drawing drawing(device, kSize, kSize);
    drawing.SetShaders(kPassPosition, kTurnedColors);
    // With blending and a destination factor of one, the old contents of the target count, so a
    // pass drawn this way doesn't replace them.
    D3D11_1_DDI_BLEND_DESC adding = host::kDefaultBlend;
    adding.RenderTarget[0].BlendEnable = TRUE;
    adding.RenderTarget[0].DestBlend = D3D10_DDI_BLEND_ONE;
    const std::array blends = {device.Create(host::kDefaultBlend), device.Create(adding)};
    const auto create = [&] {
        Pixels texels(kSize * kSize);
        std::ranges::generate(texels, [&] { return random(); });
        return device.Create(kKind, std::vector{D3D10_DDIARG_SUBRESOURCE_UP{texels.data(), kSize * 4, 0}});
    };
    std::array<Handle, 3> textures = {create(), create(), create()};
    std::vector<Pixels> pictures;
    size_t target = 0, texture = 1;
    for (int pass = 0; pass < 200; ++pass) {
        // Steps one or two places on from the target among three, so the two never coincide: for
        // target 2 it is 0 or 1.
        if (random() % 8 == 0) target = random() % 3, texture = (target + 1 + random() % 2) % 3;
        const auto from = device.Create(host::ShaderResourceView{textures[texture]});
        const auto to = device.Create(host::RenderTargetView{textures[target]});
        const D3D10DDI_HSHADERRESOURCEVIEW nothing{};
        // The texture read in the last pass may be the target now. It is unbound first, so that it
        // is never bound for both at once.
        device.PsSetShaderResources(0, 1, &nothing);
        device.SetRenderTargets(&to, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 0);
        device.PsSetShaderResources(0, 1, &from);
        constexpr FLOAT kFactor[4]{};
        device.SetBlendState(blends[random() % 4 == 0], kFactor, ~0u);
        // One pass in four has a height from 0 to 11 and leaves some or all of the 12 rows
        // untouched; the copy after it must carry those rows as well.
        const float height = random() % 4 ? kSize : random() % kSize;
        drawing.SetRectangle(-1, 1, 1, -1);
        const D3D10_DDI_VIEWPORT viewport{0, 0, kSize, height, 0, 1};
        device.SetViewports(1, 0, &viewport);
        // The pointer is null if the device has no such layer. The passes then run without it and
        // give the pictures to compare with.
        if (ProfileDevice* const layer = LayerWordsOf(device.tables.hDevice).profile)
            layer->copies.pixelShader = kPassOfIt;
        device.Draw(6, 0);
        device.ResourceCopyRegion(textures[texture], 0, 0, 0, 0, textures[target], 0, nullptr, 0);
        if (random() % 16 == 0) device.Flush(0, 0);
        if (random() % 16 == 0) {
            device.Destroy(from);
            // This is the destination of the copy just asked for, which may still be held. The new
            // texture takes its place with new random texels.
            device.Destroy(textures[texture]);
            textures[texture] = create();
        }
        // Reading in the middle of the passes makes the layer show contents at moments it can't
        // foresee, from any of the three textures.
        if (random() % 16 == 0) pictures.push_back(ReadPicture(device, textures[random() % 3], kKind));
    }
    return pictures;
}

// The process name is the only difference between the two runs, so a difference in the pictures
// comes from what is done for that name.
TEST(HeldCopies, LeadToTheSamePictures) {
    const uint32_t seed = RandomSeed();
    for (const Family family : host::kFamilies)
        EXPECT_EQ(DrawPasses("BatmanOrigins.exe", family, seed), DrawPasses("another.exe", family, seed));
}

// Buffers that are shown and shared trade places by Rotate. This must work under the name of such
// a game too, and the buffers must be destroyed cleanly after it.
TEST(HeldCopies, LeaveTheBuffersOfASwapChainAlone) {
    const RunningAs process("XCom2.exe");
    for (const Family family : host::kFamilies) {
        host::Adapter adapter(family);
        host::Device device(adapter);
        const host::Texture kind{
            .width = 8, .height = 8, .bind = kTarget | kShown, .misc = D3D10_DDI_RESOURCE_MISC_SHARED};
        const std::array buffers = {device.Create(kind), device.Create(kind), device.Create(kind)};
        EXPECT_EQ(device.Rotate(buffers), S_OK);
        for (const Handle buffer : buffers) device.Destroy(buffer);
        device.Finish();
    }
}

TEST(HeldCopies, KnowThePassByItsShader) {
    HeldCopyGame game;
    // The second word is the number of words, 3, so the hash covers the whole array.
    const UINT code[] = {0x50, 3, 1234};
    ObjectMemory<D3D10DDI_HSHADER> shader(game.functions.pfnCalcPrivateShaderSize(game.hDevice, code, nullptr));
    game.functions.pfnCreatePixelShader(game.hDevice, code, shader, nullptr, nullptr);
    game.functions.pfnPsSetShader(game.hDevice, shader);
    EXPECT_EQ(game.Layer().copies.pixelShader, HashDwords64(code));
    game.functions.pfnPsSetShader(game.hDevice, {});
    // Without a shader the hash must return to 0, or later draws would still pass for those of the
    // last shader.
    EXPECT_EQ(game.Layer().copies.pixelShader, 0);
    game.functions.pfnDestroyShader(game.hDevice, shader);
}

}  // namespace
