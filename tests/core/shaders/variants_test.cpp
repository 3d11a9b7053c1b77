// Which program of a shader binding finds.
#include "tests/core/core_test.h"
#include "tests/drawing.h"
#include "tests/requests.h"
#include "tests/shaders.h"

#include "driver/applications/shader_values.h"
#include "driver/core/bindings/bindings.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/linked_pipelines.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/played/thread.h"

#include <set>
#include <thread>

namespace CORE {
namespace {

class SUITE(Variants) : public CoreTest {
protected:
    SUITE(Variants)() { device.Destroy(device.Create(PixelShader(0))); }  // others are compiled in the background

    ShaderObject& Create(const host::Shader& shader) { return *ShaderFrom(device.Create(shader)); }

    // Asks again until another thread has made what was asked for.
    template <class Ask>
    auto Await(Ask ask) {
        // The answer has to convert to false for as long as nothing is there. There is no time
        // limit, so only ask for what will come.
        auto answer = ask();
        while (!answer) {
            std::this_thread::yield();
            answer = ask();
        }
        return answer;
    }

    // Held compiles go on once a flush has gone by, which waits for none of them.
    void DestroyWhileItIsCompiled(D3D10DDI_HSHADER shader) {
        // The caller has to hold the compiler with a compile under way. The shader's end is then
        // still outstanding after the flush, which is the count of 1. Continue has to come before
        // the loop, or the count would never reach 0.
        device.Destroy(shader);
        device.Flush(0, D3D11_1DDI_FLUSH_UNLESS_NO_COMMANDS);
        EXPECT_EQ(core.ends.count, 1u);
        TheCompiler().Continue();
        while (core.ends.count != 0) device.Flush(0, D3D11_1DDI_FLUSH_UNLESS_NO_COMMANDS);
    }

    // The kernels as they lie in memory.
    void ExpectPlaced(const PlacedProgram& program) {
        // Offsets and compiled kernels share their index. A width that wasn't compiled has an
        // empty kernel and is skipped.
        for (size_t i = 0; i < program.offsets.size(); ++i) {
            const Kernel& kernel = program.compiled->kernels[i];
            if (!kernel) continue;
            EXPECT_EQ(program.offsets[i] % 64, 0u);
            // The lock comes before the CPU address is read.
            EXPECT_EQ(LockAllocationForCpu(core, LockFlags::Read, *program.memory), S_OK);
            EXPECT_EQ(std::memcmp(program.memory->cpuAddress + program.offsets[i], kernel.code, kernel.size), 0);
        }
    }
};

TEST_F(SUITE(Variants), APixelShaderMadeInHasteIsReplacedOnceItIsUsed) {
    ShaderObject& shader = Create(ShaderFromText(kShaderOfStage[0]));
    while (!shader.program->IsDone()) std::this_thread::yield();
    // Held before the first use, because that use asks for the better program. Otherwise it could
    // already be there when the hasty one is looked at.
    TheCompiler().Hold();
    const PlacedProgram* const first = WaitForProgram(core, shader);
    ASSERT_TRUE(first);
    ExpectPlaced(*first);
    // What tells the two programs apart here: the hasty one has nothing pushed, the thorough one
    // does.
    EXPECT_TRUE(first->compiled->pushed.empty());
    TheCompiler().Continue();
    // The same call is both request and question. It goes on returning the first program until the
    // second is ready.
    const PlacedProgram* const second = Await([&] {
        const PlacedProgram* const now = WaitForProgram(core, shader);
        return now == first ? nullptr : now;
    });
    ExpectPlaced(*second);
    EXPECT_FALSE(second->compiled->pushed.empty());
    // The replacement happens once, and later uses keep what they got.
    EXPECT_EQ(WaitForProgram(core, shader), second);
    EXPECT_FALSE(shader.source) << "no other program will be made of it";
}

TEST_F(SUITE(Variants), AreCompiledAsTheApplicationSaidThoughTheirShaderGoes) {
    constexpr uint32_t kCustomShader = 0x20101, kWord = 12345;
    Introduce(device);
    // The request is made before the shader is created, since it belongs to what is created after
    // it.
    Ask(device, kStateTag, kCustomShader, {1, 0, kWord});
    const auto handle = device.Create(ShaderFromText(kShaderOfStage[0]));
    ShaderObject& shader = *ShaderFrom(handle);
    while (!shader.program->IsDone()) std::this_thread::yield();
    // Clears what was noted for the hasty compile, so that kWord can only come from the one that
    // is held next.
    TheCompiler().NoteRequest(0);
    TheCompiler().Hold();
    WaitForProgram(core, shader);  // asks for a better one
    while (TheCompiler().Held() == 0) std::this_thread::yield();
    // By now the compile has begun. The shader goes, yet the compile still has to know the
    // application's request.
    DestroyWhileItIsCompiled(handle);
    EXPECT_EQ(TheCompiler().LastRequest(), kWord);
}

TEST_F(SUITE(Variants), DontBeginOnceTheirShaderGoes) {
    constexpr uint32_t kThreads = 2;
    // Two threads, so that of five variants two are held and three wait in the queue.
    core.compiler->scheduler.emplace(core, kThreads, WorkQueue::Order::ByPriority);
    // Without this the source is dropped once the thorough program is made, and no variants could
    // be made from it.
    core.compiler->keepsSources = true;
    const auto handle = device.Create(ShaderFromText(kShaderOfStage[0]));
    ShaderObject& shader = *ShaderFrom(handle);
    while (WaitForProgram(core, shader) && !shader.program->IsThorough()) std::this_thread::yield();
    // Held only once the shader's own program is thorough, so that just the variants are caught.
    TheCompiler().Hold();
    for (const float scale : {2.0f, 3.0f, 4.0f, 5.0f, 6.0f})
        SelectVariant(core, shader, {.tessellationScale = scale}, {.tessellationScale = scale});
    while (TheCompiler().Held() < kThreads) std::this_thread::yield();
    // The two held compiles are already counted. Were one of the three waiting jobs to begin after
    // the shader is destroyed, the number would grow.
    const uint32_t compiles = TheCompiler().Compiles();
    DestroyWhileItIsCompiled(handle);
    EXPECT_EQ(TheCompiler().Compiles(), compiles);
}

// Only the shader's own program says that others fit better where triangles are culled.
TEST_F(SUITE(Variants), FollowWhatIsCulled) {
    core.compiler->keepsSources = true;
    Drawing drawing(device, 4, 4);
    const auto pixels = device.Create(ShaderFromText(kWhitePixels));
    ShaderObject& shader = *ShaderFrom(pixels);
    while (WaitForProgram(core, shader) && !shader.program->IsThorough()) std::this_thread::yield();
    // The flag is set by hand on the shader's own program, so the test doesn't depend on whether
    // the compiler would set it for so plain a shader.
    auto& own = const_cast<CompiledProgram&>(*shader.program->program.compiled);
    static_cast<CompiledPixelProgram&>(own).dependsOnRasterizer = 1;
    device.VsSetShader(device.Create(ShaderFromText(kPassPosition)));
    device.PsSetShader(pixels);
    // One triangle that is twice as large as the target in both directions and so covers all of
    // it.
    drawing.SetVertices({{-1, 1}, {3, 1}, {-1, -3}});

    std::set<const PlacedProgram*> programs;
    for (const D3D10_DDI_CULL_MODE cull : {D3D10_DDI_CULL_NONE, D3D10_DDI_CULL_FRONT, D3D10_DDI_CULL_BACK}) {
        auto state = host::kDefaultRasterizer;
        state.CullMode = cull;
        device.SetRasterizerState(device.Create(state));
        // A draw whose variant isn't ready uses another program meanwhile. It is repeated until
        // nothing is pending, so the last draw has bound the final choice.
        do device.Draw(3, 0);
        while (shader.variants.isPending);
        programs.insert(core.shaders.At(Stage::Pixel).program);
    }
    // No culling, front and back each lead to a program of their own.
    EXPECT_EQ(programs.size(), 3u);
}

TEST_F(SUITE(Variants), AreChosenWhenTheyAreThere) {
    core.compiler->keepsSources = true;
    ShaderObject& shader = Create(ShaderFromText(kShaderOfStage[0]));
    while (WaitForProgram(core, shader) && !shader.program->IsThorough()) std::this_thread::yield();
    const PlacedProgram* const own = SelectedProgram(shader);
    // The scale goes into the key, by which a variant is found again, and into the options, with
    // which it is compiled. The two have to agree.
    const auto select = [&](float scale) {
        SelectVariant(core, shader, {.tessellationScale = scale}, {.tessellationScale = scale});
        return SelectedProgram(shader);
    };

    TheCompiler().Hold();
    // With the compiler held, the variant is asked for but not waited for, and the shader's own
    // program stays selected. Asking a second time changes nothing.
    EXPECT_EQ(select(2), own);
    EXPECT_TRUE(shader.variants.isPending);
    EXPECT_EQ(select(2), own);
    TheCompiler().Continue();
    const CompileOptions options{.tessellationScale = 2};
    const VariantKey key{.tessellationScale = 2};
    // SelectVariant says whether the selection changed, so it is false while the variant is
    // compiled and true once it takes over.
    Await([&] { return SelectVariant(core, shader, key, options); });
    EXPECT_NE(SelectedProgram(shader), own);
    // The same key again is false, because that variant is already selected.
    EXPECT_FALSE(SelectVariant(core, shader, key, options));
    // An empty key leads back to the shader's own program, which counts as a change.
    EXPECT_TRUE(SelectVariant(core, shader, {}, {}));
    EXPECT_EQ(SelectedProgram(shader), own);

    // One that failed is not tried again, and there are no more than so many.
    TheCompiler().FailNext(1);
    select(3);
    while (shader.variants.entries.back().variant->IsPending()) std::this_thread::yield();
    // Taken after the failure, so that a second try would show as a higher number.
    const uint32_t compiles = TheCompiler().Compiles();
    EXPECT_EQ(select(3), own);
    EXPECT_FALSE(shader.variants.isPending);
    EXPECT_EQ(TheCompiler().Compiles(), compiles);
    // Scales 4 to 43 are all new keys. With 2 and 3 from before that makes 42 requests, and the
    // set stops growing at kMost.
    for (uint32_t i = 0; i < 40; ++i) select(static_cast<float>(4 + i));
    EXPECT_EQ(shader.variants.entries.size(), VariantSet::kMost);
}

TEST_F(SUITE(Variants), HaveTheWidthThatTheProfileWants) {
    const host::Shader shader = ShaderFromText(kShaderOfStage[5]);
    ShaderValues values(core.info, App::None, {});
    // Profiles know a shader by the hash of its tokens. The values are in place before the shader
    // is created, so its first program already follows them.
    values.widths[HashDwords64(shader.tokens)] = 32;
    core.shaderValues = &values;
    const PlacedProgram* const program = WaitForProgram(core, Create(shader));
    EXPECT_EQ(Simd{static_cast<uint8_t>(program->As<CompiledComputeProgram>().width)}, Simd::k32);
}

// Adapters that stop kernels in the middle have to save their threads.
AdapterInfo StoppingAdapter() {
    AdapterInfo info = host::DefaultAdapterInfo(kFamily);
    info.Set(adapter_info::kPreemptsCompute);
    // The bits are added to the flags that the default adapter has, which stay as they are.
    info.Set(adapter_info::kDriverFlags, info.Get(adapter_info::kDriverFlags) | 4 << 6);
    return info;
}

TEST_F(SUITE(Variants), TheFirstComputeShaderBringsTheSystemRoutine) {
    OpenedDevice stopping(StoppingAdapter());
    // The fixture is itself an opened device, with the default adapter, and serves as the
    // counterexample.
    for (const auto& [opened, isThere] : {std::pair<OpenedDevice*, bool>{this, false}, {&stopping, true}}) {
        ShaderObject& shader = *ShaderFrom(opened->device.Create(ShaderFromText(kShaderOfStage[5])));
        // Creating the shader isn't enough. The save area comes when its program is waited for.
        EXPECT_FALSE(opened->core.commands.contextSaveArea);
        EXPECT_TRUE(WaitForProgram(opened->core, shader));
        EXPECT_EQ(static_cast<bool>(opened->core.commands.contextSaveArea), isThere);
        FlushDevice(opened->core, FlushFlags::EvenEmpty);
        opened->device.Finish();
    }
    EXPECT_TRUE(stopping.core.compiler->systemRoutine.code);
}

// Both want the first entry of the pixel stage's table. Draws without a target can't do without the depth surface.
TEST_F(SUITE(Variants), TheSystemRoutineLeavesTheDepthSurfaceItsPlace) {
    OpenedDevice stopping(StoppingAdapter());
    // Brings the system routine before anything is drawn, so that it is there first when the depth
    // surface wants its entry.
    WaitForProgram(stopping.core, *ShaderFrom(stopping.device.Create(ShaderFromText(kShaderOfStage[5]))));
    Drawing drawing(stopping.device, 2, 2);
    drawing.SetRectangle(-1, 1, 1, -1);
    const auto depth = stopping.device.Create(host::DepthStencilView{stopping.device.Create(
        host::Texture{.width = 2, .height = 2, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth})});
    // Read from the tables as they were bound last, so it has to be called after the draw in
    // question.
    const auto firstEntry = [&](Stage stage) { return stopping.core.bindings.At(stage).table[kNullTargetIndex]; };
    // Without, with and again without a depth surface, so that the entry has to change hands in
    // both directions.
    for (const bool hasDepth : {false, true, false}) {
        drawing.SetTarget(hasDepth ? depth : D3D10DDI_HDEPTHSTENCILVIEW{});
        for (int i = 0; i < 2; ++i) {
            drawing.SetShaders(kPassPosition, kWhitePixels);
            stopping.device.Draw(6, 0);
            EXPECT_NE(firstEntry(Stage::Vertex), 0u);
            EXPECT_NE(firstEntry(Stage::Pixel), 0u);
            // The vertex stage never has the depth surface in its entry. The two stages therefore
            // agree without one, and differ only while the pixel stage's entry is taken by it.
            EXPECT_EQ(firstEntry(Stage::Pixel) != firstEntry(Stage::Vertex), hasDepth);
        }
    }
}

TEST_F(SUITE(Variants), StagesCanBeCompiledTogether) {
    AdapterInfo info = host::DefaultAdapterInfo(kFamily);
    info.Set(adapter_info::kLinksPipelines);
    OpenedDevice linking(info);
    // Stages without a shader stay null. The places differ from those in kShaderOfStage: the pixel
    // shader is number 0 there and number 4 here.
    LinkedShaders shaders{};
    shaders[0] = ShaderFrom(linking.device.Create(ShaderFromText(kShaderOfStage[1])));
    const auto pixel = linking.device.Create(ShaderFromText(kShaderOfStage[0]));
    shaders[4] = ShaderFrom(pixel);
    for (ShaderObject* const shader : shaders) {
        // Both shaders have their own programs before the pipeline is asked for.
        if (shader) WaitForProgram(linking.core, *shader);
    }
    LinkedPipelines& pipelines = *linking.core.compiler->pipelines;
    // Find returns null until the pipeline has been compiled, so it is asked again.
    LinkedPipeline* const pipeline = Await([&] { return pipelines.Find(linking.core, shaders); });
    EXPECT_TRUE(pipeline->programs[0] && pipeline->programs[4]);
    EXPECT_FALSE(pipeline->programs[1]);
    // Linked programs lie in one allocation and differ by their offsets into it.
    EXPECT_EQ(pipeline->programs[0].memory, pipeline->programs[4].memory);
    ExpectPlaced(pipeline->programs[0]);
    ExpectPlaced(pipeline->programs[4]);
    linking.device.Destroy(pixel);  // and the pipeline with it

    // Only so does a single null answer below mean a refusal. With threads it could also mean that
    // the pipeline isn't ready yet.
    linking.core.compiler->scheduler.reset();  // what is asked for is there at once
    const host::Shader wide = ShaderFromText(kWhitePixels);
    ShaderValues values(linking.core.info, App::None, {});
    values.widths[HashDwords64(wide.tokens)] = 32;
    linking.core.shaderValues = &values;
    // The old entry pointed to the shader that was just destroyed, so it is replaced before the
    // next search.
    shaders[4] = ShaderFrom(linking.device.Create(wide));
    EXPECT_FALSE(pipelines.Find(linking.core, shaders)) << "it would lose the width that its profile wants";
}

// A vertex program that was linked leaves out what the pixel shader didn't read. The next one may.
TEST_F(SUITE(Variants), StagesThatWereCompiledTogetherPartAgain) {
    AdapterInfo info = host::DefaultAdapterInfo(kFamily);
    info.Set(adapter_info::kLinksPipelines);
    OpenedDevice linking(info);
    Drawing drawing(linking.device, 2, 2);
    // The last argument is the extra value of the vertices, here opaque green, which only the
    // second pixel shader shows.
    drawing.SetRectangle(-1, 1, 1, -1, 0, {0, 1, 0, 1});
    drawing.SetShaders(kPassExtra, kWhitePixels);
    // A reference to what is bound, so it shows the program of the latest draw.
    const BoundShader& vertex = linking.core.shaders.At(Stage::Vertex);
    const auto white = linking.device.Create(ShaderFromText(kWhitePixels));
    const auto colored = linking.device.Create(ShaderFromText(kExtraIsColor));
    // Made ready before the compiler is held, or the draw below would have no program to use.
    WaitForProgram(linking.core, *ShaderFrom(colored));
    // Draws until the bound vertex program is no longer the shader's own, which means that the
    // linked pair is in use.
    Await([&] {
        linking.device.PsSetShader(white);
        linking.device.Draw(6, 0);
        return vertex.program != SelectedProgram(*vertex.shader);
    });
    // No pair with the new pixel shader can be finished now, so the draw has to go back to the
    // vertex shader's own program. Had the linked one stayed, the color might be missing.
    TheCompiler().Hold();
    linking.device.PsSetShader(colored);
    linking.device.Draw(6, 0);
    TheCompiler().Continue();
    EXPECT_EQ(drawing.Picture(), Pixels(4, 0xFF00FF00));
}

// Where blending won't show a pixel, its shader may end early. One game needs it whole.
TEST(SUITE(PixelVariants), AreMadeForTheBlending) {
    const auto classesWith = [](const std::vector<AdapterBit>& features) {
        OpenedDevice opened(InfoWith(kFamily, features));
        Drawing drawing(opened.device, 4, 4);
        const D3D10DDI_HSHADER hShader = opened.device.Create(ShaderFromText(kExtraIsColor));
        D3D11_1_DDI_BLEND_DESC blend = host::kDefaultBlend;
        blend.RenderTarget[0].BlendEnable = TRUE;
        // Source alpha against its inverse: a pixel with alpha 0 leaves the target as it was.
        blend.RenderTarget[0].SrcBlend = blend.RenderTarget[0].SrcBlendAlpha = D3D10_DDI_BLEND_SRC_ALPHA;
        blend.RenderTarget[0].DestBlend = blend.RenderTarget[0].DestBlendAlpha = D3D10_DDI_BLEND_INV_SRC_ALPHA;
        opened.device.SetBlendState(opened.device.Create(blend), std::array{1.0f, 1.0f, 1.0f, 1.0f}.data(), ~0u);
        opened.device.VsSetShader(opened.device.Create(ShaderFromText(kPassExtra)));
        drawing.SetRectangle(-1, 1, 1, -1);
        for (int i = 0; i < 2; ++i) {
            opened.device.PsSetShader(hShader);
            opened.device.Draw(6, 0);
        }
        // The key that binding asked for, which is known whether or not the variant has been
        // compiled.
        return ShaderFrom(hShader)->variants.wantedKey.targetClasses;
    };
    using namespace adapter_info;
    // The classes differ by hardware family. The second expectation turns them off with one more
    // adapter bit and nothing else changed.
    EXPECT_EQ(classesWith({kReducesBlending}), ByFamily(1, 0));
    EXPECT_EQ(classesWith({kReducesBlending, kShadesHiddenByAlpha}), 0);
}

}  // namespace
}  // namespace CORE
