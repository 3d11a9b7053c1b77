// Shaders through the runtime's tables: created on any thread, compiled on others, found again, shown and destroyed.
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/cache_folder.h"
#include "tests/requests.h"
#include "tests/shaders.h"

#include "driver/adapter/adapter.h"
#include "platform/played/clock.h"
#include "platform/played/thread.h"

#include <thread>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// What the driver says of a shader, which needs its program.
std::string CommentOn(host::Device& device, D3D10DDI_HSHADER shader) {
    UINT count = 0;
    EXPECT_EQ(device.RetrieveShaderComment(shader, nullptr, &count), DXGI_ERROR_MORE_DATA);
    std::u16string text(count, u'?');
    if (count == 0) return {};
    EXPECT_EQ(device.RetrieveShaderComment(shader, text.data(), &count), S_OK);
    EXPECT_EQ(text.back(), u'\0');
    return {text.begin(), text.end() - 1};
}

class Shaders : public DeviceTest {
protected:
    // The first shader of some stages is compiled by the thread that creates it. Afterwards others may be.
    void SetUp() override { device.Destroy(device.Create(PixelShader(0))); }
};
ON_BOTH_FAMILIES(Shaders);

TEST_P(Shaders, EveryStageIsCompiledAndShown) {
    constexpr std::array kNames = {"PS", "VS", "GS", "HS", "DS", "CS"};
    for (size_t stage = 0; stage < kNames.size(); ++stage) {
        SCOPED_TRACE(kNames[stage]);
        const auto shader = device.Create(ShaderFromText(kShaderOfStage[stage]));
        const std::string comment = CommentOn(device, shader);
        EXPECT_THAT(comment, HasSubstr(std::string("<shader ilsource=\"DXBC\" stage=\"") + kNames[stage] + "\">"));
        EXPECT_THAT(comment, HasSubstr(" kernel, "));
        UINT tooFew = 10;
        std::array<char16_t, 10> text{u'x'};
        EXPECT_EQ(device.RetrieveShaderComment(shader, text.data(), &tooFew), DXGI_ERROR_MORE_DATA);
        EXPECT_EQ(text[0], u'x');
        EXPECT_EQ(tooFew, comment.size() + 1);
    }
    EXPECT_EQ(device.RetrieveShaderComment({}, nullptr, nullptr), E_INVALIDARG);
    std::array<char16_t, 10> text{};
    UINT room = text.size();
    EXPECT_EQ(device.RetrieveShaderComment({}, text.data(), &room), E_FAIL) << "there is no text";
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
}

TEST_P(Shaders, AreDrawnWithWhileTheyAreShown) {
    Drawing drawing(device, 1, 1);
    drawing.SetRectangle(-1, 1, 1, -1);
    const auto pixels = device.Create(ShaderFromText(kConstantColor));
    device.VsSetShader(device.Create(ShaderFromText(kPassPosition)));
    device.PsSetShader(pixels);
    for (const Color& color : {kRed, kGreen}) {
        const auto constants = device.Create(host::Buffer{.size = sizeof color, .bind = kConstants}, color.data());
        device.PsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
        device.Draw(6, 0);
        EXPECT_THAT(CommentOn(device, pixels), HasSubstr(" kernel, "));
    }
    EXPECT_THAT(drawing.Picture(), ElementsAre(kGreenTexel));
}

TEST_P(Shaders, WhatIsNoShaderOfTheStageIsRefused) {
    device.bearsAllErrors = true;
    const host::Shader pixel = PixelShader(1);
    uintptr_t memory[5] = {1};
    const D3D10DDI_HSHADER handle{memory};
    for (const UINT* code : {static_cast<const UINT*>(nullptr), pixel.tokens.data()}) {
        device.CreateVertexShader(code, handle, nullptr, nullptr);
        EXPECT_EQ(memory[0], 0u);
        EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument));
        device.DestroyShader(handle);
    }
    const auto streamOutput = [&](UINT stream, UINT buffer, size_t entries) {
        return device.Create(host::StreamOutputShader{.declaration = {entries, {stream, buffer, 0, 0xF}}});
    };
    EXPECT_TRUE(streamOutput(3, 3, 128).pDrvPrivate);
    host::StreamOutputShader full{.declaration = {2 * 128, {0, 0, 0, 0xF}}};
    for (size_t i = 0; i < 128; ++i) full.declaration[2 * i].Stream = 3;
    EXPECT_TRUE(device.Create(full).pDrvPrivate);
    for (const auto& [stream, buffer, entries] : {std::tuple{4, 0, 1}, {0, 4, 1}, {0, 0, 129}}) {
        EXPECT_FALSE(streamOutput(stream, buffer, entries).pDrvPrivate);
        EXPECT_THAT(device.TakeErrors(), ElementsAre(E_INVALIDARG));
    }
}

TEST_P(Shaders, AFailedCompileIsReportedByTheCreationThatWaitsForIt) {
    // By the creation that has compiled,
    TheCompiler().FailNext(1);
    EXPECT_FALSE(device.Create(ShaderFromText(kShaderOfStage[1])).pDrvPrivate);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_OUTOFMEMORY));

    // or else it leaves the stage off. Pixel shaders are compiled in haste first, and then once more.
    TheCompiler().FailNext(1);
    EXPECT_NE(CommentOn(device, device.Create(PixelShader(3))), "");
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
    TheCompiler().FailNext(2);
    const auto refused = device.Create(PixelShader(1));
    EXPECT_TRUE(refused.pDrvPrivate);
    EXPECT_EQ(CommentOn(device, refused), "");
    EXPECT_THAT(device.TakeErrors(), IsEmpty());

    // A compiler without heap is asked again whenever the program is needed.
    TheCompiler().ThrowNext(2);
    const auto late = device.Create(PixelShader(2));
    EXPECT_EQ(CommentOn(device, late), "");
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
    EXPECT_NE(CommentOn(device, late), "");
}

// There is one, however few CPUs there are.
uint32_t CompileThreads() {
    return std::max(platform::ProcessorCount(), 2u) - 1;
}

TEST_P(Shaders, GoWhateverTheirCompilesDo) {
    TheCompiler().Hold();
    const uint32_t threads = CompileThreads();
    std::vector<D3D10DDI_HSHADER> shaders;
    for (uint32_t i = 0; i < threads; ++i) {
        shaders.push_back(device.Create(PixelShader(i)));
        while (TheCompiler().Held() <= i) std::this_thread::yield();
    }
    const uint32_t compiles = TheCompiler().Compiles();
    for (uint32_t i = 0; i < 40; ++i) shaders.push_back(device.Create(PixelShader(100 + i)));

    // Nobody waits for those that run, not even a flush, and the others never begin.
    for (size_t i = 0; i < shaders.size(); ++i) {
        device.Destroy(shaders[i]);
        if (i == threads + 8) device.Flush(0, 0);
    }
    TheCompiler().Continue();
    device.Finish();
    EXPECT_EQ(TheCompiler().Compiles(), compiles);
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
}

// What waits for a thread is compiled by whoever needs it, and by nobody else.
TEST_P(Shaders, NobodyWaitsBehindOthers) {
    TheCompiler().Hold();
    const uint32_t threads = CompileThreads();
    for (uint32_t i = 0; i < threads; ++i) {
        device.Create(PixelShader(i));
        while (TheCompiler().Held() <= i) std::this_thread::yield();
    }
    const auto wanted = device.Create(PixelShader(1000));
    const uint32_t compiles = TheCompiler().Compiles();
    std::thread user([&] { EXPECT_NE(CommentOn(device, wanted), ""); });
    while (TheCompiler().Held() <= threads) std::this_thread::yield();
    TheCompiler().Continue();
    user.join();
    EXPECT_GE(TheCompiler().Compiles(), compiles + 1);
}

TEST_P(Shaders, ManyThreadsCreateAtOnce) {
    constexpr uint32_t kThreads = 4, kEach = 60;
    std::array<std::vector<D3D10DDI_HSHADER>, kThreads> shaders;
    std::vector<std::thread> threads;
    for (uint32_t t = 0; t < kThreads; ++t) {
        threads.emplace_back([this, t, &mine = shaders[t]] {
            for (uint32_t i = 0; i < kEach; ++i) mine.push_back(device.Create(PixelShader(t << 16 | i)));
        });
    }
    for (std::thread& thread : threads) thread.join();
    for (uint32_t t = 0; t < kThreads; ++t) {
        EXPECT_THAT(CommentOn(device, shaders[t][t]), HasSubstr(" kernel, "));
        for (const auto shader : shaders[t]) device.Destroy(shader);
    }
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
}

// A device may be told to have no threads, or to do without the library.
TEST_P(Shaders, AreMadeByTheCallerWhereThereAreNoThreads) {
    host::Device alone(adapter, {.flags = D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION});
    const uint32_t compiles = TheCompiler().Compiles();
    for (uint32_t i = 1; i <= 3; ++i) {
        alone.Create(PixelShader(i));
        EXPECT_EQ(TheCompiler().Compiles(), compiles + i);
    }
    AdapterFrom(adapter.Handle()).info.bytes[AdapterInfo::kQueriedSize] = std::byte{1};
    host::Device without(adapter);
    for (const char* const text : kShaderOfStage) EXPECT_TRUE(without.Create(ShaderFromText(text)).pDrvPrivate);
    EXPECT_EQ(TheCompiler().Compiles(), compiles + 3);
}

// --- the cache -------------------------------------------------------------------------------------------------------

class CachedShaders : public testing::TestWithParam<Family> {
protected:
    CachedShaders() { platform::FreezeClock(); }  // so that no store comes too late on a busy machine
    ~CachedShaders() { platform::ReleaseClock(); }

    // Compiles that a run needs which has a shader of every stage, and one with stream output. It has no threads that
    // could be late.
    uint32_t CompilesOfARun(UINT stride = 16) {
        host::Adapter adapter(GetParam());
        host::Device device(adapter, {.flags = D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION});
        const uint32_t before = TheCompiler().Compiles();
        for (const char* const text : kShaderOfStage) device.Create(ShaderFromText(text));
        device.Create(host::StreamOutputShader{
            .geometry = ShaderFromText(kShaderOfStage[2]), .declaration = {{0, 0, 0, 0xF}}, .strides = {stride}});
        return TheCompiler().Compiles() - before;
    }

    const CacheFolder folder_;
};
ON_BOTH_FAMILIES(CachedShaders);

TEST_P(CachedShaders, AreFoundByTheNextProcess) {
    EXPECT_TRUE(InAnotherProcess([this] { return CompilesOfARun() == std::size(kShaderOfStage) + 1; }));
    EXPECT_EQ(CompilesOfARun(), 0u);
    EXPECT_EQ(CompilesOfARun(32), 1u);  // another declaration makes another shader
}

TEST_P(CachedShaders, NoDrawWaitsForTheDisk) {
    host::Adapter adapter(GetParam());
    // Whose stores do wait. It has opened the cache that both share.
    const host::Device alone(adapter, {.flags = D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION});
    host::Device device(adapter);
    Drawing drawing(device, 4, 4);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    drawing.SetVertices({{-1, 1}, {3, 1}, {-1, -3}});
    const platform::StuckDisk disk;
    for (uint32_t i = 0; i < 2 * platform::ProcessorCount(); ++i) {
        device.PsSetShader(device.Create(PixelShader(i)));
        device.Draw(3, 0);
        device.Flush(0, 0);
        while (disk.Writers() == 0) std::this_thread::yield();  // the first one waits, and whatever it holds
    }
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
}

// Applications may give the compiler words for one shader.
TEST_P(CachedShaders, DifferByWhatTheirCompilerWasTold) {
    constexpr uint32_t kCustomShader = 0x20101;
    const auto compilesWith = [&](uint32_t word) {
        host::Adapter adapter(GetParam());
        host::Device device(adapter, {.flags = D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION});
        Introduce(device);
        Ask(device, kStateTag, kCustomShader, {1, 0, word});
        const uint32_t before = TheCompiler().Compiles();
        device.Create(ShaderFromText(kShaderOfStage[0]));
        return TheCompiler().Compiles() - before;
    };
    EXPECT_TRUE(InAnotherProcess([&] { return compilesWith(1) == 1; }));
    EXPECT_EQ(compilesWith(1), 0u);
    EXPECT_EQ(compilesWith(2), 1u);
}

}  // namespace
