// While an application draws, the driver finds out how its costly shaders run fastest. The next run begins with that.
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/shader_object.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/shaders/widths.h"
#include "driver/profiler/shader_record.h"
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/file.h"
#include "platform/played/clock.h"
#include "platform/played/process.h"
#include "tests/core/draw/random_application.h"
#include "tests/driver/draw/raw_buffer.h"
#include "tests/platform/processes.h"
#include "tests/random_seed.h"

namespace CORE {
namespace {

using namespace std::chrono_literals;

// So many registers that threads of 16 lanes have no room for them. It may drop pixels.
constexpr std::string_view kLongPixels = R"(
    ps_5_0
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    dcl_temps 70
    discard_nz v1.x
    mov r0.x, l(0)
    loop
    uge r0.y, r0.x, l(20)
    breakc_nz r0.y
    iadd r0.x, r0.x, l(1)
    endloop
    mov o0, l(1.0, 1.0, 1.0, 1.0)
    ret
)";

// To begin a thread takes longer than all that it does.
constexpr std::string_view kShortPixels = R"(
    ps_5_0
    dcl_output o0.xyzw
    dcl_temps 40
    mov o0, l(0.0, 1.0, 0.0, 1.0)
    ret
)";

// Narrow threads would be more than a group can have.
constexpr std::string_view kLargeGroups = R"(
    cs_5_0
    dcl_uav_raw u0
    dcl_input vThreadIDInGroup.x
    dcl_thread_group 1024, 1, 1
    ishl r0.x, vThreadIDInGroup.x, l(2)
    store_raw u0.x, r0.x, vThreadIDInGroup.x
    ret
)";

// With the clock frozen, time passes only where a test advances it, so what is measured doesn't
// depend on the speed of the machine.
class SUITE(SelfTuning) : public testing::Test {
protected:
    SUITE(SelfTuning)() {
        platform::FreezeClock();
        platform::CreateFolder(u"C:\\me\\Local");
        platform::SetEnvironmentVariable(u"LocalAppData", u"C:\\me\\Local");
    }
    ~SUITE(SelfTuning)() override {
        // The variable and the clock belong to the whole process, so later tests would inherit
        // them.
        platform::SetEnvironmentVariable(u"LocalAppData", u"");
        platform::ReleaseClock();
    }

    // As a member it exists before the constructor's body creates a folder, and it goes after the
    // destructor's body.
    const TestDrive drive_;
};

// A small application with three shaders that each run fastest in another way than they start. The
// constructor binds what stays the same, and Frame changes only the pixel shader and the stencil
// reference. The base class opens the device before the members below are initialised, which they
// need because they create their objects with it, in the order of their declaration.
struct Game : OpenedDevice {
    static constexpr UINT kSide = 32;

    Game() {
        core.compiler->scheduler.reset();  // programs are there as soon as they are wanted
        drawing.SetRectangle(-1, 1, 1, -1);
        device.VsSetShader(device.Create(ShaderFromText(kPassExtra)));
        longPixels = device.Create(ShaderFromText(kLongPixels));
        shortPixels = device.Create(ShaderFromText(kShortPixels));
        largeGroups = device.Create(ShaderFromText(kLargeGroups));
        device.CsSetShader(largeGroups);
        device.CsSetUnorderedAccessViews(0, 1, &numbers.write, nullptr);
        const auto depth = device.Create(host::DepthStencilView{device.Create(
            host::Texture{.width = kSide, .height = kSide, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = kDepth})});
        drawing.SetTarget(depth);
        // The stencil stays 0 from here on, so with the EQUAL test reference 1 rejects every pixel
        // and reference 0 lets them pass.
        device.ClearDepthStencilView(depth, D3D10_DDI_CLEAR_STENCIL, 0, 0);
        D3D10_DDI_DEPTH_STENCIL_DESC tests = host::kDefaultDepthStencil;
        // Without the depth test the stencil alone decides, and the depth, which isn't cleared,
        // doesn't matter.
        tests.DepthEnable = FALSE;
        tests.StencilEnable = tests.FrontEnable = tests.BackEnable = TRUE;
        tests.FrontFace.StencilFunc = tests.BackFace.StencilFunc = D3D10_DDI_COMPARISON_EQUAL;
        ifStencil = device.Create(tests);
    }

    // The long ones are drawn twice, and once the stencil test rejects them.
    void Frame() {
        for (const UINT reference : {1, 0}) {
            device.SetDepthStencilState(ifStencil, reference);
            device.PsSetShader(longPixels);
            device.Draw(6, 0);
        }
        // The reference is still 0 from the loop's last turn, so these pixels pass.
        device.PsSetShader(shortPixels);
        device.Draw(6, 0);
        // Zeros wipe out the last frame's results, so the 1023 read below must come from this
        // frame's dispatch.
        device.Update(numbers.buffer, std::vector<uint32_t>(1024).data());
        // All eight groups write the same 1024 values, as the address depends only on the place in
        // the group: thread 1023 stores 1023 at byte 4092.
        device.Dispatch(8, 1, 1);
        // The copy for a window that somebody else shows belongs to the frame.
        EXPECT_EQ(device.dxgi.Blt({.hDstResource = copy,
                                   .DstRight = 8,
                                   .DstBottom = 8,
                                   .hSrcResource = chain.BackBuffer(),
                                   .Flags = kBltPresent}),
                  S_OK);
        EXPECT_EQ(chain.Present(), S_OK);
        // The buffer is read next, so the GPU has to be done with the dispatch.
        device.kernel.RunGpu();
        EXPECT_EQ(device.Contents(numbers.buffer)[1023], 1023u);
        device.kernel.TakePresents();
        // 80 frames make 88 seconds on the frozen clock.
        platform::AdvanceClock(1100ms);
    }

    // Of the three shaders.
    std::array<uint32_t, 3> Widths() const {
        // The mode that the shader runs in now, which may still be one that is being tried.
        const auto widthOf = [](D3D10DDI_HSHADER shader) { return ShaderFrom(shader)->tuned->width.running; };
        return {widthOf(longPixels), widthOf(shortPixels), widthOf(largeGroups)};
    }
    bool OptimisesStencil() const { return ShaderFrom(longPixels)->tuned->stencil.Wanted() == 1; }

    Drawing drawing{device, kSide, kSide};
    host::SwapChain chain{device, 8, 8};
    const D3D10DDI_HRESOURCE copy = device.Create(host::Texture{.width = 8, .height = 8, .bind = kTarget});
    D3D10DDI_HSHADER longPixels, shortPixels, largeGroups;
    const RawBuffer numbers = CreateRaw(device, std::vector<uint32_t>(1024));
    D3D10DDI_HDEPTHSTENCILSTATE ifStencil;
};

TEST_F(SUITE(SelfTuning), FindsTheFastestModesForThisRunAndTheNext) {
    using namespace Profiler;
    // In the order of Widths. 70 registers fit 8 lanes, the short shader spreads the cost of a
    // thread over 32 pixels, and a group of 1024 needs 32 threads of 32 lanes instead of 64 of 16.
    constexpr std::array kNatural = {k16Lanes, k16Lanes, k16Lanes}, kFastest = {k8Lanes, k32Lanes, k32Lanes};
    constexpr int kFrames = 80;  // of a second: the turns take place every 8, and the second pixel shader has to wait
    {
        // The braces destroy this game before the next one is made, as if the application had
        // ended.
        Game game;
        game.Frame();
        EXPECT_EQ(game.Widths(), kNatural);
        EXPECT_FALSE(game.OptimisesStencil());
        for (int i = 0; i < kFrames; ++i) game.Frame();
        EXPECT_EQ(game.Widths(), kFastest);
        EXPECT_EQ(game.OptimisesStencil(), kFamily == Family::Kin9);
    }
    // Taken after the first game is gone. If the count is the same at the end, the next game got
    // all its programs, those of the faster modes included, without compiling.
    const uint32_t compiles = TheCompiler().Compiles();
    Game next;
    next.Frame();
    EXPECT_EQ(next.Widths(), kFastest);
    EXPECT_EQ(next.OptimisesStencil(), kFamily == Family::Kin9);
    EXPECT_EQ(TheCompiler().Compiles(), compiles);
}

TEST_F(SUITE(SelfTuning), UntilThenProgramsForWhatIsBoundRunAsTheyWereCompiled) {
    Game game;
    ShaderObject& shader = *ShaderFrom(game.shortPixels);
    ASSERT_TRUE(WaitForProgram(game.core, shader));
    // A variant for particular constants that may have any width, unlike the general program,
    // which starts with 16 lanes in the test above.
    VariantWish wish{.key = {.constants = 1}, .options = {.widths = kAllLanes}};  // they left it some registers
    // Comes before SelectVariant, so that whatever it adds to the wish takes part in the
    // selection. FitWidth then goes by the program that was selected.
    AddWidth(shader, wish);
    SelectVariant(game.core, shader, wish.key, wish.options);
    FitWidth(game.core, shader, *SelectedProgram(shader));
    // No frame was drawn and the clock stood still, so the 32 lanes come from the selected program
    // and not from a measurement.
    EXPECT_EQ(shader.tuned->width.running, Profiler::k32Lanes);
}

// As if there were an experiment with every shader, while windows are measured.
TEST_F(SUITE(SelfTuning), ChangesNoPicture) {
    constexpr uint32_t kFrames = 60, kStepsOfFrame = 8, kFramesToLook = 10;
    const uint32_t seed = RandomSeed();
    // Separate from the applications' own random steps, so choosing modes doesn't make the two
    // draw different things.
    std::mt19937 random(seed);
    // A copy, because the loop changes the kind, and the list must stay as it is for other tests.
    for (AdapterKind kind : kAdapterKinds) {
        SCOPED_TRACE(testing::Message() << kind.name << ", seed " << seed);
        kind.ticksPerSecond = 1000;  // so that each frame seems to take long
        // Has to be made before the next line adds the feature, which is meant for the other
        // application alone. Both get the same seed and so take the same steps.
        RandomApplication tuned(kind, seed, Sends::AsNeeded);
        kind.features.push_back(adapter_info::kNoShaderCache);
        RandomApplication untuned(kind, seed, Sends::AsNeeded);
        for (uint32_t frame = 1; frame <= kFrames && !HasFailure(); ++frame) {
            for (RandomApplication* const application : {&tuned, &untuned}) {
                for (uint32_t i = 0; i < kStepsOfFrame; ++i) application->Step();
                application->device.Flush(0, 0);
            }
            platform::AdvanceClock(5s);
            for (const D3D10DDI_HSHADER shader : tuned.PixelShaders()) {
                // Overwrites the mode in the record with a random one, from 0 up to and including
                // kModes, in place of what measuring would have chosen.
                ShaderFrom(shader)->tuned->width.record->mode = random() % (Profiler::kModes + 1);
                if (kFamily == Family::Kin9) ShaderFrom(shader)->tuned->stencil.record->mode = random() % 2;
            }
            // Makes the next draw look at its pixel shader again. One that stays bound would
            // otherwise keep running in its old mode.
            tuned.core.marks.stateDirty |= MaskOf(StateGroup::PsShader);
            // Compares after frames 10, 20 and so on up to 60, each time after 80 more steps with
            // modes that changed every frame.
            if (frame % kFramesToLook != 0) continue;
            SCOPED_TRACE(testing::Message() << "frame " << frame);
            EXPECT_EQ(tuned.Pictures(), untuned.Pictures());
        }
    }
}

}  // namespace
}  // namespace CORE
