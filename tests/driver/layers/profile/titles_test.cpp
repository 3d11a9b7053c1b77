// What single applications get, as it reaches the next layer.
#include "driver/layers/profile/wrappers/held_copies.h"
#include "tests/driver/layers/profile/profiled_device.h"

#include <bit>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Turns each word into 32 bits, as the notes hold them, so that flags, floats' bits and addresses
// can be written side by side.
template <class... Words>
NotedCall Called(std::string_view function, Words... words) {
    return {function, {static_cast<uint32_t>(words)...}};
}

TEST(Titles, FarCryClearsJustBelowHalf) {
    // Static, because the function that fills it is stored as a plain pointer and cannot capture.
    static std::array<float, 4> seen;
    ProfiledDevice game("FarCry4.exe");
    // Replaces the next layer's function after the device was created. The noted call would hold
    // only the address of the color, not its values.
    game.Layer().next.pfnClearRenderTargetView = [](D3D10DDI_HDEVICE, D3D10DDI_HRENDERTARGETVIEW, const FLOAT* color)
                                                     DDI_CALL { std::copy_n(color, 4, seen.begin()); };
    const auto clear = [&](std::array<float, 4> color) {
        game.functions.pfnClearRenderTargetView(game.hDevice, {}, color.data());
        return seen;
    };
    // 0.5 is 0x3F000000, so one less in the bits is the largest float below it. Times 255 it lies
    // just under 127.5 and rounds to 127.
    constexpr float kBelow = std::bit_cast<float>(0x3EFFFFFF);
    EXPECT_THAT(clear({0.5, 0.5, 0.5, 0.5}), ElementsAre(kBelow, kBelow, kBelow, kBelow));
    // One other component is enough for the color to pass unchanged, including the three that are
    // 0.5.
    EXPECT_THAT(clear({0.5, 0.5, 0.5, 1}), ElementsAre(0.5, 0.5, 0.5, 1));
}

// --- Mutant Year Zero ----------------------------------------------------------------------------------------------

TEST(Titles, MutantYearZeroTestsNoStencilAgainstWhatItCleared) {
    ProfiledDevice game("ZoneUE4-Win64-Shipping.exe");
    constexpr uint32_t kOne = std::bit_cast<uint32_t>(1.0f);
    // Flag 2 clears the stencil and 3 the depth as well. Only a clear of the stencil alone to 0
    // becomes 128; with the depth, or with a value such as 5, it arrives as it was given.
    for (const auto& [flags, stencil, reaches] : {std::tuple{2, 0, 128}, {3, 0, 0}, {2, 5, 5}}) {
        game.functions.pfnClearDepthStencilView(game.hDevice, {}, flags, 1, stencil);
        EXPECT_THAT(game.TakeCalls(), ElementsAre(Called("ClearDepthStencilView", 0, flags, kOne, reaches)));
    }

    static std::vector<std::pair<void*, BOOL>> made;
    static bool hasMemory;
    static const ProfiledDevice* reporter;
    made.clear();
    hasMemory = true;
    reporter = &game;
    // Plays the creation of a state with or without memory. On failure it leaves null in the
    // object and reports the error through the callbacks that the next layer was given, as a real
    // one would.
    game.Layer().next.pfnCreateDepthStencilState = [](D3D10DDI_HDEVICE, const D3D10_DDI_DEPTH_STENCIL_DESC* description,
                                                      D3D10DDI_HDEPTHSTENCILSTATE hState, RuntimeHandle) DDI_CALL {
        *static_cast<void**>(hState.pDrvPrivate) = hasMemory ? &made : nullptr;
        if (hasMemory) return void(made.emplace_back(hState.pDrvPrivate, description->StencilEnable));
        reporter->callbacks.pfnSetErrorCb(reporter->hCoreLayer, E_OUTOFMEMORY);
    };
    const auto create = [&](BOOL stencil) {
        const D3D10_DDI_DEPTH_STENCIL_DESC description{.StencilEnable = stencil};
        // The size is asked for with the description, as a state that tests the stencil may need
        // room for a second one. Returning the object keeps its handle valid: the memory belongs
        // to a vector, whose buffer does not move with it.
        ObjectMemory<D3D10DDI_HDEPTHSTENCILSTATE> state(
            game.functions.pfnCalcPrivateDepthStencilStateSize(game.hDevice, &description));
        game.functions.pfnCreateDepthStencilState(game.hDevice, &description, state, nullptr);
        return state;
    };
    // The order matters below: made[0] is the state with the test and made[1] the one without.
    auto tested = create(TRUE), untested = create(FALSE);
    const auto set = [&](D3D10DDI_HDEPTHSTENCILSTATE state, UINT reference) {
        game.functions.pfnSetDepthStencilState(game.hDevice, state, reference);
    };
    set(tested, 1);
    // The twin cannot be made now. The set with 128 then binds the tested state itself, and the
    // error must not reach the runtime: the expected calls hold no callback.
    hasMemory = false;
    set(tested, 128);
    hasMemory = true;
    set(tested, 128);  // only now there is a twin that tests nothing
    set(tested, 128);
    set(untested, 128);
    set({}, 128);
    // Three creations: the two states and one twin. The failed attempt is not counted, the second
    // set with 128 uses the twin again, and the untested state needs none. The lines below index
    // this list, so the test ends here if the number is wrong.
    ASSERT_EQ(made.size(), 3);
    EXPECT_THAT((std::vector{made[0].second, made[1].second, made[2].second}), ElementsAre(TRUE, FALSE, FALSE));
    const auto wordOf = [](size_t i) { return reinterpret_cast<uintptr_t>(made[i].first); };
    // Reference 1 binds the tested state and 128 its twin, made[2]. The untested state and the
    // null handle are passed on as they are.
    EXPECT_THAT(
        game.TakeCalls(),
        ElementsAre(Called("SetDepthStencilState", wordOf(0), 1), Called("SetDepthStencilState", wordOf(0), 128),
                    Called("SetDepthStencilState", wordOf(2), 128), Called("SetDepthStencilState", wordOf(2), 128),
                    Called("SetDepthStencilState", wordOf(1), 128), Called("SetDepthStencilState", 0, 128)));
    // The twin goes with its state and before it, as it lies in memory that belongs to that state.
    // The untested state takes nothing else along.
    game.functions.pfnDestroyDepthStencilState(game.hDevice, tested);
    game.functions.pfnDestroyDepthStencilState(game.hDevice, untested);
    EXPECT_THAT(game.TakeCalls(), ElementsAre(Called("DestroyDepthStencilState", wordOf(2)),
                                              Called("DestroyDepthStencilState", wordOf(0)),
                                              Called("DestroyDepthStencilState", wordOf(1))));
}

// --- new targets ---------------------------------------------------------------------------------------------------

TEST(Titles, SomeGetZerosInNewTargets) {
    static constexpr D3D10DDI_MIPINFO kMips[] = {{8, 4, 1, 8, 4, 1}, {4, 2, 1, 4, 2, 1}};
    // The starting point: one subresource of 8 by 4 texels with two bytes each. Each case below
    // changes just what it is about.
    constexpr D3D11DDIARG_CREATERESOURCE kTarget{.pMipInfoList = kMips,
                                                 .ResourceDimension = D3D10DDIRESOURCE_TEXTURE2D,
                                                 .BindFlags = D3D10_DDI_BIND_RENDER_TARGET,
                                                 .Format = DXGI_FORMAT_R16_UNORM,
                                                 .SampleDesc = {1, 0},
                                                 .MipLevels = 1,
                                                 .ArraySize = 1};
    const auto with = [&](auto change) {
        D3D11DDIARG_CREATERESOURCE creation = kTarget;
        change(creation);
        return creation;
    };
    // Contents given by the application. They are known by this address, so they can be told from
    // zeros that the layer supplies.
    static constexpr D3D10_DDIARG_SUBRESOURCE_UP kGiven{&kMips, 8, 8};
    static DXGI_DDI_PRIMARY_DESC primary;
    struct Case {
        D3D11DDIARG_CREATERESOURCE creation;
        // How many subresources have to arrive with zeros, for the first application and for the
        // games. Zero means that the creation is passed on without contents of the layer's own.
        size_t zeroed3dsMax, zeroedGames;  // subresources
    };
    // The first application wants zeros for small texels only, so four bytes are too many. The
    // games want them in targets of any size, and in all subresources: 2 mips of 3 slices make 6.
    // Multisampled textures cannot be created with contents, and contents that are given stay. The
    // last case, a primary, is zeroed only for the first application.
    const Case cases[] = {
        {kTarget, 1, 1},
        {with([](auto& target) { target.Format = DXGI_FORMAT_R8G8B8A8_UNORM; }), 0, 1},
        {with([](auto& target) { target.MipLevels = 2, target.ArraySize = 3; }), 0, 6},
        {with([](auto& target) { target.BindFlags = D3D10_DDI_BIND_SHADER_RESOURCE; }), 0, 0},
        {with([](auto& target) { target.SampleDesc.Count = 4; }), 0, 0},
        {with([&](auto& target) { target.pInitialDataUP = &kGiven; }), 0, 0},
        {with([](auto& target) { target.pPrimaryDesc = &primary, target.BindFlags = 0xA8; }), 1, 0},
    };
    static size_t zeroed;
    for (const std::string_view file : {"3dsmax.exe", "WWE2K16.exe", "Jigsaw.exe", "WorldOfTanks.exe"}) {
        ProfiledDevice application(file);
        application.Layer().next.pfnCreateResource = [](D3D10DDI_HDEVICE, const D3D11DDIARG_CREATERESOURCE* creation,
                                                        D3D10DDI_HRESOURCE, RuntimeHandle) DDI_CALL {
            const D3D10_DDIARG_SUBRESOURCE_UP* const contents = creation->pInitialDataUP;
            // Starts from 0 on each creation, also when there are no contents or the application's
            // own. It stops at the first subresource that is not zero, so the count says how many
            // in a row were right.
            for (zeroed = 0; contents && contents != &kGiven && zeroed < creation->MipLevels * creation->ArraySize;) {
                const auto* const row = static_cast<const std::byte*>(contents[zeroed].pSysMem);
                // Looks at 128 bytes from the start of each subresource, so at least that much has
                // to be readable there.
                if (std::any_of(row, row + 8 * 16, [](std::byte each) { return each != std::byte{}; })) break;
                ++zeroed;
            }
        };
        for (const Case& each : cases) {
            // The size is not asked for here. Of the 40 bytes the next layer's object takes 20,
            // and the rest is for what the layer adds.
            ObjectMemory<D3D10DDI_HRESOURCE> memory(40);
            application.functions.pfnCreateResource(application.hDevice, &each.creation, memory, nullptr);
            // The difference of the pointers is the index of the case, printed behind the file
            // name to tell which one failed.
            EXPECT_EQ(zeroed, file == "3dsmax.exe" ? each.zeroed3dsMax : each.zeroedGames) << file << &each - cases;
        }
    }
}

}  // namespace
