// What an instrumentation tool sees of shaders, and what becomes of the kernels that it gives back.
#include "tests/core/core_test.h"
#include "tests/drawing.h"
#include "tests/platform/processes.h"
#include "tests/shaders.h"

#include "companions/instrumentation.h"
#include "driver/core/shaders/debug_info.h"
#include "driver/core/shaders/shader_object.h"

#include <sys/mman.h>
#include <map>

using testing::ElementsAreArray;
using testing::IsEmpty;

namespace CORE {
namespace {

// Tokens in a container whose second chunk has debug information.
struct Container {
    // The index of the first token word. The chunk begins at word 13, and its tag and size come
    // before the tokens.
    static constexpr size_t kTokens = 15;
    // clang-format off
    std::vector<uint32_t> words = {
        0x43425844, 0, 0, 0, 0, 1, 24 * 4,  // magic, hash, version, size
        3, 13 * 4, 18 * 4, 22 * 4,          // chunks
        0, 0,
        0x52444853, 12, 0x00000040, 2, 0,   // tokens
        0x42445053, 8, 77, 78,              // debug information
        0x54415453, 0};
    // clang-format on
};

TEST(SUITE(DebugInfo), IsFoundInTheContainerThatTheTokensLieIn) {
    Container container;
    const std::array<uint32_t, 4> chunk = {0x42445053, 8, 77, 78};
    const auto find = [&] {
        // Only the address of the tokens is passed, so the container's header has to be found in
        // the memory before them.
        const std::vector<std::byte> found = FindDebugInfo(&container.words[Container::kTokens]);
        std::vector<uint32_t> words(found.size() / sizeof(uint32_t));
        // The result is bytes, so they are copied into words for the comparison. The chunk's own
        // tag and size are part of what is found.
        std::memcpy(words.data(), found.data(), found.size());
        return words;
    };
    EXPECT_THAT(find(), ElementsAreArray(chunk));

    // Nothing that the container says is believed.
    for (const auto& [word, value] : {std::pair<size_t, uint32_t>{6, 40}, {6, ~0u}, {7, ~0u}, {9, ~0u}, {19, 1000}}) {
        // One word is broken at a time: the container's size (word 6), the number of chunks (7),
        // the offset of the debug chunk (9) and that chunk's size (19).
        const uint32_t before = std::exchange(container.words[word], value);
        EXPECT_THAT(find(), IsEmpty()) << "word " << word;
        // Put back before the next round, or a later case could pass because of an earlier one.
        container.words[word] = before;
    }
}

// The memory before the tokens may end anywhere.
TEST(SUITE(DebugInfo), IsLookedForWhereItCanBeRead) {
    constexpr size_t kPageSize = 4096;
    // Three pages in a row, of which only the middle one stays readable. Fresh anonymous memory is
    // zero, so there is no container to find in it either.
    auto* const pages = static_cast<std::byte*>(
        mmap(nullptr, 3 * kPageSize, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0));
    ASSERT_EQ(mprotect(pages, kPageSize, PROT_NONE), 0);
    ASSERT_EQ(mprotect(pages + 2 * kPageSize, kPageSize, PROT_NONE), 0);
    // The tokens lie at the very start of the readable page, 64 bytes into it, and just behind it.
    // In the last case even the token address can't be read. A plain read of an outer page would
    // end the process rather than fail an expectation.
    for (const size_t tokens : {kPageSize, kPageSize + 64, 2 * kPageSize})
        EXPECT_THAT(FindDebugInfo(reinterpret_cast<uint32_t*>(pages + tokens)), IsEmpty());
    munmap(pages, 3 * kPageSize);
}

// Callbacks are plain functions without captures, so what they note has to lie outside of them.
std::vector<TrazoKernelRecord> records;
// Its 100 bytes are no multiple of 64, so the kernel behind it can't simply follow at the next
// byte.
constexpr std::array<uint8_t, 100> kReplacement = {1, 2, 3};

constexpr TrazoToolCallbacks kTool = {
    .kernelBuilt = {[](TrazoDevice, const TrazoKernelRecord* record, TrazoKernelAnswer* answer) DDI_CALL {
        records.push_back(*record);
        // Only the kernel with 16 lanes gets an answer: code, size and a value of the tool's own.
        // For the others the answer stays as the driver passed it.
        if (record->lanes == 16) *answer = {kReplacement.data(), kReplacement.size(), 42};
    }},
};

bool ToolReplacesAKernel() {
    TrazoDriverInterface services{};
    // The tool has to be there before the device is opened and the shader is created, or it would
    // miss the kernels.
    if (host::DriverModule().Find<PfnTrazoInit>(kTrazoInit)(&kTool, &services, nullptr) != TrazoResult::Done)
        return false;
    OpenedDevice opened;
    ShaderObject& shader = *ShaderFrom(opened.device.Create(ShaderFromText(kShaderOfStage[0])));
    const PlacedProgram* const program = WaitForProgram(opened.core, shader);
    // The memory is locked for reading before its CPU address is used.
    LockAllocationForCpu(opened.core, LockFlags::Read, *program->memory);
    const std::byte* const kernel = program->memory->cpuAddress + program->offsets[1];
    // The count is tested first, since the records are indexed after it. Index 1 means 16 lanes in
    // the records, the offsets and the tool's values alike. The last condition makes sure that the
    // next kernel begins behind all 100 bytes of the replacement.
    return records.size() == 3 && records[0].stage == 4 && records[2].lanes == 32 && records[2].kind == 239 &&
           records[1].shaderHash == shader.codeHash && std::string(records[1].name) == "Pixel Shader SIMD16" &&
           std::memcmp(kernel, kReplacement.data(), kReplacement.size()) == 0 && program->toolValues[1] == 42 &&
           program->offsets[2] >= program->offsets[1] + kReplacement.size();
}

// A tool stays for the life of the process.
TEST(SUITE(ToolKernels), TakeThePlaceOfTheirs) {
    EXPECT_TRUE(InAnotherProcess(ToolReplacesAKernel));
}

// --- binding ---------------------------------------------------------------------------------------------------------

std::map<uint64_t, uint32_t> places;  // of the kernels that were bound last, by stage and lanes
uint32_t bindings = 0;
// Stage and lanes make one key: 16 lanes of stage 4 are 416. Lanes stay below 100, so the keys of
// two stages don't meet.
constexpr uint64_t kOfStage = 100;

// Runs copies of the driver's kernels.
constexpr TrazoToolCallbacks kFollower = {
    .kernelBuilt = {[](TrazoDevice, const TrazoKernelRecord* record, TrazoKernelAnswer* answer)
                        DDI_CALL { *answer = {record->code, record->size, record->stage * kOfStage + record->lanes}; }},
    .kernelBound = [](TrazoDevice, uint32_t* kernel, uint64_t value, TrazoBuffer*)
                       DDI_CALL { places[value] = *kernel; },
    .bindingBegins = [](TrazoDevice) DDI_CALL { ++bindings; },
};

// It returns nothing because ASSERT_EQ can only leave a function that returns void. The caller
// asks for failures instead.
void FollowKernels() {
    constexpr uint64_t kPixels = 4 * kOfStage, kComputes = 5 * kOfStage;
    TrazoDriverInterface services{};
    ASSERT_EQ(host::DriverModule().Find<PfnTrazoInit>(kTrazoInit)(&kFollower, &services, nullptr), TrazoResult::Done);
    OpenedDevice opened;
    Drawing drawing(opened.device, 1, 1);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    drawing.SetRectangle(-1, 1, 1, -1);
    opened.device.Draw(6, 0);
    const PlacedProgram& pixels = *opened.core.shaders.At(Stage::Pixel).program;
    // Widths 0, 1 and 2 are 8, 16 and 32 lanes. The address told to the tool has to be the one
    // where the placed program has that kernel.
    for (uint32_t width = 0; width < 3; ++width)
        EXPECT_EQ(places[kPixels + (8u << width)], AddressOf(*pixels.memory, pixels.offsets[width])) << width;
    // The copies have to work as well as the originals: the one pixel turns white.
    EXPECT_EQ(drawing.Picture(), Pixels(1, ~0u));

    // Counted anew, so that the draw before doesn't answer for the dispatch.
    bindings = 0;
    opened.device.CsSetShader(opened.device.Create(ShaderFromText(kShaderOfStage[5])));
    opened.device.Dispatch(1, 1, 1);
    opened.device.Flush(0, 0);
    EXPECT_NE(bindings, 0u);
    // Whichever width the compute shader was bound with, its key lies above 500.
    EXPECT_TRUE(places.upper_bound(kComputes) != places.end());
}

TEST(SUITE(ToolKernels), AreFollowedWhereTheyLie) {
    // The expectations fail in the other process, so their outcome is turned into the result that
    // is handed back.
    EXPECT_TRUE(InAnotherProcess([] { return FollowKernels(), !testing::Test::HasFailure(); }));
}

}  // namespace
}  // namespace CORE
