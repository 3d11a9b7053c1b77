// Equal shaders are made once.
#include "tests/device_test.h"
#include "tests/driver/layers/profile/profiled_device.h"
#include "tests/random_seed.h"
#include "tests/shaders.h"

#include <algorithm>
#include <random>
#include <thread>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// No application, so that no steps of a title mix with the sharing.
constexpr Profile kShares{App::None, {Feature::SharedShaders}};

// Asks for the size, gets memory of that size and creates the shader in it. The shader is not
// destroyed with the object: tests do that themselves, as the order matters to them.
struct MadeShader : ObjectMemory<D3D10DDI_HSHADER> {
    MadeShader(ProfiledDevice& device, const AssembledShader& shader)
        : ObjectMemory(device.functions.pfnCalcPrivateShaderSize(device.hDevice, shader.Code(), nullptr)) {
        const D3D11_1DDIARG_STAGE_IO_SIGNATURES signatures{nullptr, 0, shader.outputs.data(),
                                                           static_cast<UINT>(shader.outputs.size())};
        device.functions.pfnCreatePixelShader(device.hDevice, shader.Code(), *this, nullptr, &signatures);
    }
};

// What the next layer gets when the shader is bound.
uint32_t BoundAs(ProfiledDevice& device, D3D10DDI_HSHADER shader) {
    // Drops older notes, so that the first call is the binding. The word returned is the handle
    // that the next layer sees: equal words mean one shared object.
    device.TakeCalls();
    device.functions.pfnPsSetShader(device.hDevice, shader);
    return device.TakeCalls().at(0).words.at(0);
}

TEST(SharedShaders, AreTheSameToTheNextLayerUntilTheLastOneGoes) {
    const AssembledShader one = ShaderFromText("ps_4_0\n dcl_output o0.xyzw\n mov o0, l(1, 0, 0, 0)\n ret\n");
    // One copy differs by a bit in the last token, the other only in the mask of an output while
    // its code stays equal. So the signature has to count in the comparison as well as the code.
    AssembledShader otherCode = one, otherOutputs = one;
    otherCode.tokens.back() ^= 0x800;
    otherOutputs.outputs.at(0).Mask ^= 1;
    // Run in both orders, because the shared object must outlive the shader it was first made for
    // as well as the other one.
    for (const bool isFirstGoneFirst : {false, true}) {
        ProfiledDevice device(kShares);
        MadeShader first(device, one), second(device, one);
        // Two shaders were made, but only one creation may reach the next layer.
        EXPECT_EQ(device.TakeCalls().size(), 1);
        MadeShader third(device, otherCode), fourth(device, otherOutputs);
        EXPECT_EQ(device.TakeCalls().size(), 2);
        const uint32_t shared = BoundAs(device, first);
        EXPECT_EQ(BoundAs(device, second), shared);
        EXPECT_NE(BoundAs(device, third), shared);
        EXPECT_NE(BoundAs(device, fourth), shared);
        // No shader stays no shader: the null handle is passed on as it is.
        EXPECT_EQ(BoundAs(device, {}), 0u);

        const auto destroy = [&](D3D10DDI_HSHADER shader) {
            device.functions.pfnDestroyShader(device.hDevice, shader);
        };
        device.TakeCalls();
        destroy(isFirstGoneFirst ? first : second);
        // One user is left, so nothing may reach the next layer yet.
        EXPECT_THAT(device.TakeCalls(), IsEmpty());
        destroy(isFirstGoneFirst ? second : first);
        // The destruction arrives once and with the shared handle, whichever of the two went last.
        EXPECT_THAT(device.TakeCalls(), ElementsAre(NotedCall{"DestroyShader", {shared}}));
        // With the last user gone the entry must be gone too: equal code is created anew and not
        // found in what was destroyed.
        MadeShader again(device, one);
        EXPECT_EQ(device.TakeCalls().size(), 1);
        for (MadeShader* const each : {&third, &fourth, &again}) destroy(*each);
    }
}

// Whoever asks for one that failed hears of it too, and the application may want one for itself.
TEST(SharedShaders, AreNeitherBrokenNorWantedAlone) {
    // The function below is stored as a plain pointer and cannot capture, so what it needs is
    // static. Both are set again here, as they keep their values if the test is repeated.
    static D3D10DDI_HSHADER broken;
    static bool isWantedAlone;
    broken = {};
    isWantedAlone = false;
    ProfiledDevice device(kShares);
    // Answers two questions. With a null handle it is whether a new shader may be shared at all,
    // with a handle whether that existing one may be given to others.
    device.Layer().core.mayShareShader = [](D3D10DDI_HDEVICE, D3D10DDI_HSHADER shader) {
        return shader.pDrvPrivate ? shader != broken : !isWantedAlone;
    };
    const AssembledShader code = ShaderFromText("ps_4_0\n ret\n");
    MadeShader first(device, code);
    isWantedAlone = true;
    MadeShader alone(device, code);
    isWantedAlone = false;
    // The one made alone must not have taken the place of the first, which is still what equal
    // code gets.
    MadeShader second(device, code);
    EXPECT_NE(BoundAs(device, alone), BoundAs(device, first));
    EXPECT_EQ(BoundAs(device, second), BoundAs(device, first));

    // The word is the next layer's handle, turned back into one. From now on the first is refused
    // to whoever asks for equal code.
    broken = {reinterpret_cast<void*>(BoundAs(device, first))};
    MadeShader third(device, code), fourth(device, code);
    // The third gets an object of its own, and that one replaces the refused one: the fourth
    // shares with the third.
    EXPECT_NE(BoundAs(device, third), BoundAs(device, first));
    EXPECT_EQ(BoundAs(device, fourth), BoundAs(device, third));
    // The first two sharers still hold the refused object, so it has to go properly along with the
    // rest.
    for (MadeShader* const each : {&first, &alone, &second, &third, &fourth})
        device.functions.pfnDestroyShader(device.hDevice, *each);
}

class SharedPrograms : public DeviceTest {};
ON_BOTH_FAMILIES(SharedPrograms);

// Threads create the same few shaders over and over, and all go in another order.
TEST_P(SharedPrograms, AreCompiledOnce) {
    constexpr uint32_t kThreads = 4, kKinds = 3, kShaders = 50;
    // The seed differs between runs and is printed with a failure, so that the same choices can be
    // made again.
    const uint32_t seed = RandomSeed();
    SCOPED_TRACE(seed);
    // The compiler is asked before and after, as it may have compiled for other tests already.
    const uint32_t before = TheCompiler().Compiles();
    // Each thread adds only to its own list, so the lists need no lock. The device is what they
    // share.
    std::array<std::vector<D3D10DDI_HSHADER>, kThreads> created;
    std::vector<std::thread> threads;
    for (uint32_t thread = 0; thread < kThreads; ++thread)
        threads.emplace_back([&, thread] {
            std::mt19937 random(seed + thread);
            for (uint32_t i = 0; i < kShaders; ++i)
                created[thread].push_back(device.Create(PixelShader(random() % kKinds)));
        });
    for (std::thread& thread : threads) thread.join();
    // 200 creations of 3 kinds may cost at most 3 compilations. It can be fewer, when a kind is
    // never drawn or was compiled before.
    EXPECT_LE(TheCompiler().Compiles() - before, kKinds);

    std::vector<D3D10DDI_HSHADER> all;
    for (const auto& each : created) all.insert(all.end(), each.begin(), each.end());
    // Mixes the shaders of all threads, so that they go neither in the order nor in the groups
    // they were made in.
    std::ranges::shuffle(all, std::mt19937(seed));
    for (const D3D10DDI_HSHADER shader : all) {
        // Each one is bound once more after others equal to it may have gone, and unbound before
        // it is destroyed itself.
        device.PsSetShader(shader);
        device.PsSetShader({});
        device.Destroy(shader);
    }
}

}  // namespace
