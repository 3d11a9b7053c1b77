// XCom 2 and Batman: Arkham Origins: copies between the passes of an effect are left out, and nobody can tell.
#include "driver/layers/profile/wrappers/held_copies.h"
#include "driver/common/hash.h"
#include "tests/driver/layers/profile/profiled_device.h"
#include "tests/random_seed.h"

#include <map>
#include <random>

namespace {

using Handle = D3D10DDI_HRESOURCE;

// Textures of one texel, for a next layer that works on them.
struct Texels {
    static inline std::map<void*, uint32_t> of;  // by object
    static inline uint32_t copies;
    static inline Handle target, texture;

    static uint32_t& In(Handle handle) { return of[*static_cast<void**>(handle.pDrvPrivate)]; }

    static void Serve(ProfiledDevice& game) {
        of.clear();
        copies = 0;
        D3D11DDI_DEVICEFUNCS& next = game.Layer().next;
        next.pfnCreateResource = [](D3D10DDI_HDEVICE, const D3D11DDIARG_CREATERESOURCE*, Handle handle,
                                    RuntimeHandle) DDI_CALL {
            *static_cast<void**>(handle.pDrvPrivate) = handle.pDrvPrivate;  // any name will do
            In(handle) = 0;
        };
        next.pfnDestroyResource = [](D3D10DDI_HDEVICE, Handle handle) DDI_CALL {
            EXPECT_EQ(*static_cast<void**>(handle.pDrvPrivate), handle.pDrvPrivate) << "goes with another's memory";
        };
        next.pfnResourceCopy = [](D3D10DDI_HDEVICE, Handle dst, Handle src) DDI_CALL { ++copies, In(dst) = In(src); };
        next.pfnResourceCopyRegion =
            [](D3D10DDI_HDEVICE, Handle dst, UINT, UINT, UINT, UINT, Handle src, UINT, const D3D10_DDI_BOX* box, UINT)
                DDI_CALL { ++copies, In(dst) = box ? In(dst) * 3 + In(src) : In(src); };
        next.pfnDrawIndexed = [](D3D10DDI_HDEVICE, UINT, UINT, INT) DDI_CALL { In(target) = In(texture) * 31 + 7; };
        next.pfnDrawAuto = [](D3D10DDI_HDEVICE) DDI_CALL { In(target) = In(target) * 17 + In(texture) + 3; };
        game.Layer().nextDxgi.pfnRotateResourceIdentities = [](DXGI_DDI_ARG_ROTATE_RESOURCE_IDENTITIES* record)
                                                                DDI_CALL -> HRESULT {
            std::swap(*static_cast<void**>(record->phResources[0].pDrvPrivate),
                      *static_cast<void**>(record->phResources[1].pDrvPrivate));
            return S_OK;
        };
    }
};

constexpr uint64_t kPass = 0x670791CD56D235CA;

class HeldCopyGame : public ProfiledDevice {
public:
    HeldCopyGame() : ProfiledDevice("XCom2.exe") { Texels::Serve(*this); }

    struct Texture {
        ObjectMemory<Handle> memory{40};
        ObjectMemory<D3D10DDI_HRENDERTARGETVIEW> target{24};
        ObjectMemory<D3D10DDI_HSHADERRESOURCEVIEW> texture{24};
    };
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
    void Bind(Texture& target, Texture& texture) {
        const D3D10DDI_HRENDERTARGETVIEW targets[] = {target.target};
        functions.pfnSetRenderTargets(hDevice, targets, 1, 0, {}, nullptr, nullptr, 0, 0, 0, 0);
        const D3D10DDI_HSHADERRESOURCEVIEW views[] = {texture.texture};
        functions.pfnPsSetShaderResources(hDevice, 0, 1, views);
        Texels::target = target.memory, Texels::texture = texture.memory;
    }
    void DrawPass() {
        Layer().copies.pixelShader = kPass;
        functions.pfnDrawIndexed(hDevice, 6, 0, 0);
    }
    void Copy(Texture& dst, Texture& src, const D3D10_DDI_BOX* box = nullptr) {
        functions.pfnResourceCopyRegion(hDevice, dst.memory, 0, 0, 0, 0, src.memory, 0, box, 0);
    }
};

TEST(HeldCopies, AreMadeOnceForAllPasses) {
    HeldCopyGame game;
    const auto target = game.Create(), texture = game.Create();
    game.Bind(*target, *texture);
    uint32_t expected = 0;
    for (int pass = 0; pass < 9; ++pass) {
        game.DrawPass();
        game.Copy(*texture, *target);
        expected = expected * 31 + 7;
    }
    EXPECT_EQ(Texels::copies, 0);
    game.functions.pfnFlush(game.hDevice, 0, 0);
    EXPECT_EQ(Texels::copies, 1);
    EXPECT_EQ(Texels::In(target->memory), expected);
    EXPECT_EQ(Texels::In(texture->memory), expected);
    game.functions.pfnDestroyResource(game.hDevice, texture->memory);
    EXPECT_EQ(Texels::In(target->memory), expected);
    game.functions.pfnDestroyResource(game.hDevice, target->memory);
}

TEST(HeldCopies, ChangeNothingThatAnybodySees) {
    std::mt19937 random(RandomSeed());
    HeldCopyGame game;
    std::vector<std::unique_ptr<HeldCopyGame::Texture>> textures;
    std::map<const void*, uint32_t> expected;
    const auto add = [&](UINT width) { expected[textures.emplace_back(game.Create(width)).get()] = 0; };
    for (const UINT width : {8, 8, 8, 16}) add(width);
    size_t target = 0, texture = 1;
    ObjectMemory<D3D10DDI_HQUERY> query(20);
    constexpr D3D10_DDI_BOX kPart{0, 0, 0, 1, 1, 1};
    for (int step = 0; step < 3000 && !testing::Test::HasFailure(); ++step) {
        game.Bind(*textures[target], *textures[texture]);
        uint32_t& drawn = expected[textures[target].get()];
        uint32_t& read = expected[textures[texture].get()];
        switch (random() % 16) {
            default:
                game.DrawPass();
                drawn = read * 31 + 7;
                game.Copy(*textures[texture], *textures[target]);
                read = drawn;
                break;
            case 0:
                game.DrawPass();
                drawn = read * 31 + 7;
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
                do target = random() % 4, texture = random() % 4;
                while (target == texture);
                break;
            case 4: {
                game.functions.pfnDestroyResource(game.hDevice, textures[target]->memory);
                expected.erase(textures[target].get());
                textures[target] = game.Create();
                expected[textures[target].get()] = 0;
                break;
            }
            case 5:
                game.functions.pfnSetPredication(game.hDevice, random() % 2 ? query : D3D10DDI_HQUERY(), FALSE);
                break;
            case 6:
                game.functions.pfnFlush(game.hDevice, 0, 0);
                for (const auto& each : textures) EXPECT_EQ(Texels::In(each->memory), expected[each.get()]) << step;
        }
    }
    for (const auto& each : textures) game.functions.pfnDestroyResource(game.hDevice, each->memory);
}

TEST(HeldCopies, KnowThePassByItsShader) {
    HeldCopyGame game;
    const UINT code[] = {0x50, 3, 1234};
    ObjectMemory<D3D10DDI_HSHADER> shader(game.functions.pfnCalcPrivateShaderSize(game.hDevice, code, nullptr));
    game.functions.pfnCreatePixelShader(game.hDevice, code, shader, nullptr, nullptr);
    game.functions.pfnPsSetShader(game.hDevice, shader);
    EXPECT_EQ(game.Layer().copies.pixelShader, HashDwords64(code));
    game.functions.pfnPsSetShader(game.hDevice, {});
    EXPECT_EQ(game.Layer().copies.pixelShader, 0);
    game.functions.pfnDestroyShader(game.hDevice, shader);
}

}  // namespace
