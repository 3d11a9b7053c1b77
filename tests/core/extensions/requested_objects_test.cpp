// What requests change in the objects and batches of a device.
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/extensions/extensions.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/state/state_objects.h"
#include "tests/core/core_test.h"
#include "tests/drawing.h"
#include "tests/requests.h"

#include <bit>
#include <cstdlib>

namespace CORE {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

// Each test asks something of the device with Ask, then creates an object or records commands, and
// looks at what came out differently. Requests about objects are checked in the object itself: its
// record, its memory layout or the error of its creation. Requests about batches are checked in
// the words that Written collects from the command stream. Most tests also look at what comes
// after, since some requests hold for one creation and others until they are taken back.
class SUITE(Requested) : public CoreTest {
protected:
    void SetUp() override { Introduce(device); }

    // The words of the batch that an action writes.
    template <class Action>
    Words Written(Action action) {
        // The words are those between two positions of the stream, so the action must stay within
        // one batch. One that submits would leave both pointers in different places, which is why
        // the tests flush outside of Written.
        const uint32_t* const before = stream.next;
        action();
        return {before, static_cast<const uint32_t*>(stream.next)};
    }
};

// --- state ----------------------------------------------------------------------------------------------------------

TEST_F(SUITE(Requested), StateHasWhatItsDescriptionCantSay) {
    device.bearsAllErrors = true;
    // Each call creates a new sampler from the same description, so a difference between two
    // records can come from a request alone.
    const auto sampler = [&] { return SamplerFrom(device.Create(host::kDefaultSampler)); };
    const uint32_t plain = sampler()->record[0];
    Ask(device, kStateTag, state_request::kSamplerValue, {21});
    // The shift binds more strongly than the bitwise or: 21 << 22 is 0x05400000, added to the word
    // that the plain description gave.
    EXPECT_EQ(sampler()->record[0], plain | 21 << 22);
    // The request was used up by the sampler before, so this one has the plain word again.
    EXPECT_EQ(sampler()->record[0], plain);
    Ask(device, kStateTag, state_request::kSamplerBlock);
    // A block was announced without any values. Creation fails, so there is no object behind the
    // handle and exactly one error is reported.
    EXPECT_EQ(sampler(), nullptr);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument));

    Ask(device, kStateTag, state_request::kConservativeRasterization);
    // Asked once, created twice: the first rasterizer takes the request with it, the second is an
    // ordinary one.
    for (const bool isConservative : {true, false}) {
        const auto handle = device.Create(host::kDefaultRasterizer);
        EXPECT_EQ(StateFrom<RasterizerState>(handle)->isConservative, isConservative);
    }
}

TEST_F(SUITE(Requested), ObjectsAreFoundByTheirNumber) {
    Ask(device, kStateTag, state_request::kNameObject, {7, 1});
    const auto handle = device.Create(host::kDefaultBlend);
    // The request carries the number as two words, the lower one first: {7, 1} becomes
    // 0x100000007.
    constexpr uint64_t kNumber = uint64_t{1} << 32 | 7;
    EXPECT_EQ(core.extensions->objects.Find(kNumber), StateFrom<BlendState>(handle));
    device.Destroy(handle);
    // The entry has to go together with the object, or the number would lead to a state that no
    // longer exists.
    EXPECT_EQ(core.extensions->objects.Find(kNumber), nullptr);
}

// --- batches --------------------------------------------------------------------------------------------------------

TEST_F(SUITE(Requested), CoarseShadingBeginsWithTheNextDraw) {
    // On this family the test ends here and passes without having checked anything.
    if constexpr (kFamily == Family::Kin9) return;
    Drawing drawing(device, 8, 8);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    drawing.SetRectangle(-1, 1, 1, -1);
    const Words command = {0x78220007, 0x01001880, 0x02000040};
    const auto draw = [&] { device.Draw(6, 0); };
    // The three words must follow each other directly. When they are not found, search returns an
    // empty range at the end of the batch.
    const auto shades = [&](const Words& batch) { return std::ranges::search(batch, command).begin() != batch.end(); };
    draw();
    const auto bits = [](float value) { return std::bit_cast<uint32_t>(value); };
    // Request values are 32-bit words, so floats travel as their bit patterns: 1.0 as 0x3F800000,
    // 0.5 as 0x3F000000.
    Ask(device, kStateTag, state_request::kShadeCoarsely, {1, bits(1), bits(2), bits(0.5), bits(4)});
    EXPECT_TRUE(shades(Written(draw)));
    // The setting stays in force on the GPU, so a second draw in the same batch need not repeat
    // the command.
    EXPECT_FALSE(shades(Written(draw)));

    // The batch that holds the command is lost here. The driver must not go on believing that the
    // setting is in place, so the next draw has to write it once more.
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_FAIL);
    device.Flush(0, 0);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_FAIL));
    EXPECT_TRUE(shades(Written(draw))) << "the GPU has never heard of it";
    device.Finish();
    // This time the batch was submitted, so the setting counts as known even though a new batch
    // has begun.
    EXPECT_FALSE(shades(Written(draw)));
    EXPECT_THAT(drawing.Picture(), Each(0xFFFFFFFF));
}

// How often caches are flushed so that the next command sees what was written.
size_t Flushes(const Words& batch) {
    // One command must carry all three flags to count; a flush of a single cache is passed over.
    constexpr uint32_t kAll = RenderTargetFlush | DepthCacheFlush | DataCacheFlush;
    size_t flushes = 0;
    // The flags are in the word after the header, so the last word is never taken for a header.
    // Adding on the left keeps an empty batch at zero rounds, where size() - 1 would wrap around.
    for (size_t i = 0; i + 1 < batch.size(); ++i)
        flushes += batch[i] == PipeControl{}.Dwords()[0] && (batch[i + 1] & kAll) == kAll;
    return flushes;
}

TEST_F(SUITE(Requested), WritesOverlapWhileTheApplicationWantsIt) {
    device.CsSetShader(device.Create(ShaderFromText(kShaderOfStage.back())));
    const auto buffer = device.Create(
        host::Buffer{.size = 64, .bind = kAccessed, .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS});
    const auto view =
        device.Create(host::UnorderedAccessView{.resource = buffer, .format = DXGI_FORMAT_R32_TYPELESS, .flags = 1});
    // The same buffer is bound again before each dispatch, so each one may write what the one
    // before has written. The replay at the end brings recorded calls into the stream before
    // Written takes its end.
    const auto dispatch = [&] {
        for (int i = 0; i < 4; ++i) {
            device.CsSetUnorderedAccessViews(0, 1, &view, nullptr);
            device.Dispatch(1, 1, 1);
        }
        ReplayRecordedCalls(core);
    };
    // One round goes unmeasured, so that the measured ones all begin after earlier writes to the
    // buffer and can be compared.
    dispatch();
    const size_t ordered = Flushes(Written(dispatch));
    Ask(device, kFirstStateTag, state_request::kOverlapWrites);
    // Four dispatches have three gaps, and the flushes in them disappear. The second round shows
    // that this request lasts until kOrderWrites ends it.
    for (int i = 0; i < 2; ++i) EXPECT_EQ(Flushes(Written(dispatch)), ordered - 3);  // those between the dispatches
    Ask(device, kFirstStateTag, state_request::kOrderWrites);
    EXPECT_EQ(Flushes(Written(dispatch)), ordered);
}

// --- memory ---------------------------------------------------------------------------------------------------------

constexpr size_t kPages = 2 * kPage;

// Memory from aligned_alloc has to go back through free; the delete[] that unique_ptr would use
// for an array is undefined for it.
struct FreeMemory {
    void operator()(void* memory) const { std::free(memory); }
};
using PageMemory = std::unique_ptr<uint32_t[], FreeMemory>;

TEST_F(SUITE(Requested), BuffersLieInTheApplicationsMemory) {
    device.bearsAllErrors = true;
    PageMemory memory(static_cast<uint32_t*>(std::aligned_alloc(kPage, kPages)));
    // The size is in bytes and the array in words of four, hence the division.
    std::fill_n(memory.get(), kPages / 4, 5);
    for (const uint32_t code : {resource_request::kOwnMemory, resource_request::kOwnMemoryDirectAccess}) {
        Ask(device, kResourceTag, code);
        const host::Buffer kind{.size = kPages, .bind = kVertices};
        const auto buffer = device.Create(kind, memory.get());
        ASSERT_THAT(device.TakeErrors(), IsEmpty());
        const Words sevens(kPages / 4, 7), nines(kPages / 4, 9);
        const auto source = device.Create(kind, sevens.data());
        device.ResourceCopy(buffer, source);
        device.Finish();
        // The test reads its own pointer, without mapping the buffer: the GPU's copy went straight
        // into the application's memory. Finish is needed first, as the copy runs on the GPU.
        EXPECT_EQ(memory[100], 7u);
        device.Update(buffer, nines.data());
        // No Finish comes in between, so the update must have arrived by the time the call
        // returned.
        EXPECT_EQ(memory[100], 9u);

        // The application may free the memory at once.
        device.ResourceCopy(buffer, source);
        // A copy into the buffer is still under way here. Destruction may return only when the GPU
        // is done with the memory, because the next line frees it. The new block is allocated
        // before the old one goes, so the next round works at another address.
        device.DestroyAtOnce(buffer);
        memory.reset(static_cast<uint32_t*>(std::aligned_alloc(kPage, kPages)));
    }

    Ask(device, kResourceTag, resource_request::kOwnMemoryDirectAccess);
    // One word past the start of a page. A page from there still ends within the block of two, so
    // it is the alignment that is refused, not the size.
    device.Create(host::Buffer{.size = kPage}, memory.get() + 1);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument));
}

TEST_F(SUITE(Requested), MapsShowMemoryAsItIs) {
    const host::Texture kind{.width = 64, .height = 64, .bind = kSampled, .usage = kDynamic};
    Ask(device, kResourceTag, resource_request::kDirectAccess);
    const auto texture = device.Create(kind);
    const auto mapped = device.Map(texture, D3D10_DDI_MAP_WRITE_DISCARD);
    // The unusual pitch tells the caller that pData leads to a record about the memory instead of
    // to texels. Without it the cast below would misread the data.
    ASSERT_EQ(mapped.RowPitch, sizeof(MemoryRecord));
    const auto& record = *static_cast<const MemoryRecord*>(mapped.pData);
    const GpuAllocation& memory = ResourceFrom(texture)->main;
    EXPECT_EQ(record.memory, memory.cpuAddress);
    EXPECT_EQ(record.rowPitch, memory.layout->rowPitch);
    EXPECT_EQ(record.tiling, memory.layout->IsLinear() ? 3u : 5u);
    // The whole surface gets the same byte, padding included, so the result does not depend on how
    // the layout orders its texels.
    std::memset(record.memory, 0x11, static_cast<size_t>(memory.surfaceSize));
    device.Unmap(texture);
    EXPECT_THAT(device.Contents(texture), Each(0x11111111));
}

TEST_F(SUITE(Requested), TexelsComeWithTheirAuxiliaryData) {
    device.bearsAllErrors = true;
    const host::Texture kind{.width = 64, .height = 64, .bind = kTarget | kSampled};
    uint32_t auxiliaryBytes = 0;
    const auto address = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(&auxiliaryBytes));
    // For this texture the third value is the address of a variable, into which creation writes
    // how many bytes the auxiliary data takes.
    Ask(device, kResourceTag, resource_request::kAuxiliaryAccess, {0, 0, address});
    const auto texture = device.Create(kind);
    EXPECT_GT(auxiliaryBytes, 0u);

    host::Texture stagingKind = kind;
    stagingKind.bind = 0;
    stagingKind.usage = kStaging;
    // For the staging texture the third value is the size itself, as learned from the first
    // texture, so that both have equal room for auxiliary data.
    Ask(device, kResourceTag, resource_request::kAuxiliaryAccess, {0, 0, auxiliaryBytes});
    const auto staging = device.Create(stagingKind);
    Ask(device, kStateTag, state_request::kShowAuxiliary, {0, 1});

    // What is written into the one reaches the other.
    const auto mapped = device.Map(staging, D3D10_DDI_MAP_WRITE);
    ASSERT_EQ(mapped.RowPitch, sizeof(AuxiliaryRecord));
    const auto& record = *static_cast<const AuxiliaryRecord*>(mapped.pData);
    EXPECT_EQ(record.auxiliaryBytes, auxiliaryBytes);
    std::memset(record.texels, 0x22, record.rowPitch * kind.height);
    // The source is the record, not texels; the driver follows its pointers. They come from the
    // mapping, so staging stays mapped until the update is done.
    device.Update(texture, &record, 0, record.rowPitch * kind.height);
    device.Unmap(staging);
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
    EXPECT_THAT(ReadPicture(device, texture, kind), Each(0x22222222));

    // A record that no mapping has given out, with a pointer to address 16. The update has to
    // refuse it instead of reading from there.
    AuxiliaryRecord astray = {reinterpret_cast<void*>(16), nullptr, 256, 0};
    device.Update(texture, &astray);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_INVALIDARG));

    Ask(device, kResourceTag, resource_request::kAuxiliaryAccess, {0, 0, 16});
    device.Create(kind);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
}

TEST_F(SUITE(Requested), PlanesAreWhereTheDriverSays) {
    const host::Texture kind{.width = 32, .height = 32, .format = DXGI_FORMAT_NV12, .bind = kSampled};
    // Starting from 1 shows that the driver really writes the 0 for the first plane.
    std::array<uint32_t, 3> planes = {1, 1, 1};
    const auto address = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(planes.data()));
    Ask(device, kResourceTag, resource_request::kPlainLayout, {address});
    const auto texture = device.Create(kind);
    const auto colors = static_cast<uint32_t>(ResourceFrom(texture)->secondPlane.offset);
    // NV12 keeps both color channels interleaved in one plane behind the brightness, so the second
    // and third offsets are the same.
    EXPECT_THAT(planes, ElementsAre(0, colors, colors));

    Ask(device, kResourceTag, resource_request::kPlainLayout, {address});
    // A render target of plain layout has no auxiliary record, as whoever knows only offsets could
    // not make sense of compressed texels.
    EXPECT_FALSE(ResourceFrom(device.Create(host::Texture{.width = 64, .height = 64, .bind = kTarget}))->auxRecord);
}

// Red, green and blue of four texels each.
TEST_F(SUITE(Requested), PicturesAreTakenApart) {
    // Red is in the lowest byte: the first texel is red 0x11, green 0x22, blue 0x33.
    const std::array<uint32_t, 4> texels = {0x00332211, 0x00665544, 0x00998877, 0x00CCBBAA};
    const D3D10_DDIARG_SUBRESOURCE_UP contents{texels.data(), sizeof texels, 0};
    const host::Texture kind{.width = 4, .bind = kSampled};
    const auto picture = device.Create(kind, {&contents, 1});
    std::array<uint32_t, 3> planes{};
    const auto address = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(planes.data()));
    Ask(device, kResourceTag, resource_request::kPlainLayout, {address});
    const auto apart = device.Create(kind);
    device.ResourceCopy(apart, picture);
    // Reads up to and including the first word of the third plane. If that began at byte 128, it
    // would be 128 / 4 + 1 = 33 words.
    const auto memory = ReadBack(ResourceFrom(apart)->main, planes[2] / sizeof(uint32_t) + 1);
    // The red bytes 11, 44, 77 and AA lie one after another in memory, which read as one
    // little-endian word gives 0xAA774411.
    EXPECT_EQ(memory[planes[0] / sizeof(uint32_t)], 0xAA774411u);
    EXPECT_EQ(memory[planes[1] / sizeof(uint32_t)], 0xBB885522u);
    EXPECT_EQ(memory[planes[2] / sizeof(uint32_t)], 0xCC996633u);
}

}  // namespace
}  // namespace CORE
