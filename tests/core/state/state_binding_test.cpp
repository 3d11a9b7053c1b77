// What the functions that set state put into the batch, called through the runtime's tables.
#include "driver/core/cmdbuf/command_buffer.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/vertex_input.h"
#include "driver/core/resources/resource.h"
#include "driver/core/state/pipeline_facts.h"
#include "driver/core/state/state_objects.h"
#include "tests/core/core_test.h"

#include <numeric>

namespace CORE {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

using Dwords = std::vector<uint32_t>;

class SUITE(StateBinding) : public CoreTest {
protected:
    // The commands that an action writes.
    template <class Action>
    Dwords Written(Action action) {
        // Assumes that the action's commands follow each other in one piece of memory, from the
        // old write position to the new one.
        const uint32_t* const before = stream.next;
        action();
        return {before, static_cast<const uint32_t*>(stream.next)};
    }

    // State that commands only point to lies in the dynamic heap. The offset is in bytes, the
    // length in dwords.
    Dwords Record(uint32_t offset, size_t dwords) {
        Dwords record(dwords);
        std::memcpy(record.data(), core.commands.dynamicHeap.cpu + offset, dwords * sizeof(uint32_t));
        return record;
    }

    bool IsMarked(StateGroup group) const { return core.marks.stateDirty & MaskOf(group); }
};

// Joins commands as their own types encode them, for tests where the fields matter and not the
// bits.
template <class... Commands>
Dwords DwordsOf(const Commands&... commands) {
    Dwords dwords;
    const auto append = [&](const auto& encoded) { dwords.insert(dwords.end(), encoded.begin(), encoded.end()); };
    (append(commands.Dwords()), ...);
    return dwords;
}

constexpr std::array kHalf = {0.5f, 0.25f, 1.0f, 0.0f};
// From the third dword on these are the bits of kHalf: 0.5 is 0x3F000000, 0.25 is 0x3E800000, 1 is
// 0x3F800000.
const Dwords kColorCalc = {0, 0x7F, 0x3F000000, 0x3E800000, 0x3F800000, 0};

TEST_F(SUITE(StateBinding), PointsToTheBlendStateAndItsFactor) {
    const auto handle = device.Create(host::kDefaultBlend);
    const auto set = [&] { device.SetBlendState(handle, kHalf.data(), 0xFFFF00FF); };
    const Dwords commands = Written(set);
    // Asserted and not just expected, because the dwords are indexed below.
    ASSERT_EQ(commands.size(), 8u);
    // The lowest bit of a pointer dword is set in addition to the offset, so it is taken off
    // before the record is read.
    EXPECT_THAT(Record(commands[1] - 1, 6), ElementsAreArray(kColorCalc));
    EXPECT_THAT(Record(commands[3] - 1, 17), ElementsAreArray(StateFrom<BlendState>(handle)->record));
    // Where the records lie in the heap isn't fixed, so the two pointers are compared with
    // themselves. Of the sample mask 0xFFFF00FF only the lower 16 bits, 0x00FF, are sent.
    EXPECT_THAT(commands, ElementsAre(0x780E0000, commands[1], 0x78240000, commands[3], 0x784D0000, 0x01886280,
                                      0x78180000, 0x00FF));

    // A shader writes the second target, which is bound.
    core.facts.pixelOutputs.Set(core.marks.stateDirty, 2);
    // Bit 1 is the second target, and it is in both masks: 2 & 3 = 2. The facts are given the
    // dirty mask so that they can mark whoever depends on them.
    core.facts.boundTargets.Set(core.marks.stateDirty, 3);
    EXPECT_TRUE(IsMarked(StateGroup::Blend));
    // Only 0x40000000 is new against the command before. Sending the state also clears its mark.
    EXPECT_EQ(Written(set)[5], 0x41886280);
    EXPECT_FALSE(IsMarked(StateGroup::Blend));
}

TEST_F(SUITE(StateBinding), PutsTheReferenceIntoTheDepthStencilState) {
    D3D10_DDI_DEPTH_STENCIL_DESC description = host::kDefaultDepthStencil;
    description.StencilEnable = description.FrontEnable = TRUE;
    // Stencil is written only where the test passes, and it passes where the reference is greater
    // than what is stored.
    description.FrontFace = {D3D10_DDI_STENCIL_OP_KEEP, D3D10_DDI_STENCIL_OP_KEEP, D3D10_DDI_STENCIL_OP_REPLACE,
                             D3D10_DDI_COMPARISON_GREATER};
    const auto handle = device.Create(description);
    // Sets the blend factor first, because the depth-stencil state points to the same kind of
    // record. That record stays the same for both references.
    device.SetBlendState(device.Create(host::kDefaultBlend), kHalf.data(), ~0u);
    for (const uint32_t reference : {0, 7}) {
        const Dwords commands = Written([&] { device.SetDepthStencilState(handle, reference); });
        ASSERT_EQ(commands.size(), 6u);
        EXPECT_THAT(Record(commands[1] - 1, 6), ElementsAreArray(kColorCalc));
        const uint32_t tests = reference ? 0x0100054F : 0x0100054B;  // 0 is never greater, so that nothing is written
        // The reference goes to both faces, a byte for each: 7 gives 0x0707.
        EXPECT_THAT(commands, ElementsAre(0x780E0000, commands[1], 0x784E0002, tests, 0xFFFFFFFF, reference * 0x101));
    }
}

TEST_F(SUITE(StateBinding), FitsTheRasterizerToTheShaders) {
    const auto handle = device.Create(host::kDefaultRasterizer);
    const auto& state = *StateFrom<RasterizerState>(handle);
    // Returns the two dwords that depend on the shaders. The others have to be those that the
    // state object holds ready, unchanged.
    const auto clip = [&] {
        const Dwords commands = Written([&] { device.SetRasterizerState(handle); });
        EXPECT_TRUE(std::ranges::equal(std::span(commands).subspan(4, 4), state.setup));
        EXPECT_TRUE(std::ranges::equal(std::span(commands).subspan(8), state.raster));
        return Dwords(commands.begin() + 2, commands.begin() + 4);
    };
    EXPECT_THAT(clip(), ElementsAre(0xD4000001, 0x0003FFE0));
    core.facts.choosesSlice.Set(core.marks.stateDirty, true);
    core.facts.choosesViewport.Set(core.marks.stateDirty, true);
    core.facts.interpolatesLinearly.Set(core.marks.stateDirty, true);
    EXPECT_TRUE(IsMarked(StateGroup::Rasterizer) && IsMarked(StateGroup::Viewports));
    // The first dword gains 0x100. In the second, 0x20 goes and the four lowest bits are set, so
    // 0xE0 becomes 0xCF.
    EXPECT_THAT(clip(), ElementsAre(0xD4000101, 0x0003FFCF));
}

// Whoever depends on a state object is marked when the object's successor differs there, and only then.
TEST_F(SUITE(StateBinding), MarksTheShadersThatDependOnIt) {
    auto wires = host::kDefaultRasterizer;
    wires.FillMode = D3D10_DDI_FILL_WIREFRAME;
    wires.CullMode = D3D10_DDI_CULL_NONE;
    const auto solid = device.Create(host::kDefaultRasterizer), wireframe = device.Create(wires);
    // The marks are cleared first, so that the result is what this one call has marked.
    const auto marks = [&](D3D10DDI_HRASTERIZERSTATE state) {
        core.marks.stateDirty = 0;
        device.SetRasterizerState(state);
        return core.marks.stateDirty;
    };
    // Only gives the next call a predecessor to differ from.
    marks(solid);
    EXPECT_EQ(marks(wireframe), 0);
    // Assigned directly and not through Set, so that this marks nothing itself.
    core.facts.makesRectangles = core.facts.pixelsDependOnCulling = true;
    // Fill and cull mode both change back here, and each fact marks its own stage. Setting the
    // same state again marks neither.
    EXPECT_EQ(marks(solid), MaskOf({StateGroup::GsShader, StateGroup::PsShader}));
    EXPECT_EQ(marks(solid), 0);

    const auto depth = device.Create(host::DepthStencilView{device.Create(host::Texture{
        .width = 2, .height = 2, .format = DXGI_FORMAT_D32_FLOAT, .bind = D3D10_DDI_BIND_DEPTH_STENCIL})});
    device.SetRenderTargets(nullptr, 0, 8, depth, nullptr, nullptr, 0, 0, 0, 0);
    // The marks were empty after the last call, so this one comes from the depth target: a shader
    // that makes rectangles depends on that too.
    EXPECT_TRUE(IsMarked(StateGroup::GsShader));
}

TEST_F(SUITE(StateBinding), TurnsViewportsIntoPixels) {
    // Half the size gives the scales 320 and -180, the latter negative because y points the other
    // way. The centers are 10 + 320 = 330 and 20 + 180 = 200. Depth has the scale 0.75 - 0.25 =
    // 0.5 and begins at 0.25.
    const D3D10_DDI_VIEWPORT viewport{10, 20, 640, 360, 0.25f, 0.75f};
    const Dwords commands = Written([&] { device.SetViewports(1, 15, &viewport); });
    ASSERT_GE(commands.size(), 4u);
    EXPECT_EQ(commands[0], 0x78210000);
    EXPECT_EQ(commands[2], 0x78230000);
    // The guard band counts from the center in units of the scale: (-16384 - 330) / 320 is -16714
    // / 320 on the left, and (16384 + 200) / 180 is 16584 / 180 in y. The last four values are the
    // edges, of which right and bottom end 1 / 32 pixel early.
    const auto floats = [&](uint32_t offset, size_t count) {
        std::vector<float> values;
        for (const uint32_t dword : Record(offset, count)) values.push_back(std::bit_cast<float>(dword));
        return values;
    };
    // The guard band reaches 16384 pixels in every direction.
    EXPECT_THAT(
        floats(commands[1], 16),
        testing::Pointwise(testing::FloatEq(),
                           {320.0f, -180.0f, 0.5f, 330.0f, 200.0f, 0.25f, 0.0f, 0.0f, -16714 / 320.0f, 16054 / 320.0f,
                            -16184 / 180.0f, 16584 / 180.0f, 10.0f, 650 - 1 / 32.0f, 20.0f, 380 - 1 / 32.0f}));
    // Minimum and maximum depth have a record of their own.
    EXPECT_THAT(floats(commands[3], 2), ElementsAre(0.25f, 0.75f));
}

TEST_F(SUITE(StateBinding), KeepsScissorsToWhatTheyLeaveOver) {
    // An ordinary rectangle, one that reaches beyond the limits on three sides, one without width,
    // and one whose right edge lies left of its left edge.
    const std::array<D3D10_DDI_RECT, 4> rectangles = {
        {{1, 2, 30, 40}, {-5, -5, 100000, 1}, {5, 5, 5, 9}, {9, 9, 3, 20}}};
    core.facts.choosesViewport.Set(core.marks.stateDirty, true);
    const auto scissors = [&](UINT count, const D3D10_DDI_RECT* records) {
        const Dwords commands = Written([&] { device.SetScissorRects(count, 0, records); });
        EXPECT_EQ(commands[0], 0x780F0000);
        // Two dwords for each scissor, so this is one more than the four that are given.
        return Record(commands[1], 10);
    };
    constexpr uint32_t kNothing = 0x00010001;  // it ends before it begins
    // The ends are inclusive: right 30 and bottom 40 become 29 and 39, 0x0027001D. Negative starts
    // become 0, and 100000 becomes 16383. As an end of 0 still includes pixel 0, an empty scissor
    // has to begin at 1. The fifth, which has no rectangle, is empty too.
    EXPECT_THAT(scissors(4, rectangles.data()),
                ElementsAre(0x00020001, 0x0027001D, 0, 0x00003FFF, kNothing, 0, kNothing, 0, kNothing, 0));
    // A count without rectangles leaves nothing of each scissor.
    EXPECT_THAT(scissors(4, nullptr), ElementsAre(kNothing, 0, kNothing, 0, kNothing, 0, kNothing, 0, kNothing, 0));
}

// --- input ---------------------------------------------------------------------------------------------------------

TEST_F(SUITE(StateBinding), FetchesTheRegistersThatTheShaderReads) {
    constexpr auto kPerVertex = D3D10_DDI_INPUT_PER_VERTEX_DATA, kPerInstance = D3D10_DDI_INPUT_PER_INSTANCE_DATA;
    const auto layout = device.Create(std::vector<D3D10DDIARG_INPUT_ELEMENT_DESC>{
        {0, 0, DXGI_FORMAT_R32G32B32_FLOAT, kPerVertex, 0, 0},
        {0, 12, DXGI_FORMAT_R8G8B8A8_UNORM, kPerVertex, 0, 1},
        {3, 16, DXGI_FORMAT_R16G16_UINT, kPerInstance, 2, 5},
    });
    device.IaSetInputLayout(layout);  // only marks its group for the next draw
    EXPECT_TRUE(IsMarked(StateGroup::InputLayout));
    // Does by hand what the next draw would do for the marked group.
    const auto set = [&] { core.live.Send(core, StateGroup::InputLayout); };
    // No register is read so far, yet one element is sent all the same.
    EXPECT_THAT(Written(set), ElementsAre(0x78090001, 0x02400000, 0x11130000, 0x78490001, 0, 0));

    // Registers 0, 4 and 5 are read. The layout has 0, 1 and 5, so the element for 1 is left out.
    core.facts.vertexRegisters.Set(core.marks.stateDirty, 0b110001);  // 4 holds an id
    EXPECT_TRUE(IsMarked(StateGroup::InputLayout));
    // Elements move together: register 5 is the third, so its step is set for index 2. 0x102 is
    // that index with 0x100 for stepping by instance, and the step of 2 follows. The element
    // itself, 0x0ECF0010, has slot 3 in its upper six bits and offset 16 in its lower ones.
    EXPECT_THAT(Written(set), ElementsAre(0x78090005, 0x02400000, 0x11130000, 0x02000000, 0x22230000, 0x0ECF0010,
                                          0x11240000, 0x78490001, 0, 0, 0x78490001, 1, 0, 0x78490001, 0x102, 2));
    EXPECT_FALSE(IsMarked(StateGroup::InputLayout));
}

TEST_F(SUITE(StateBinding), RefusesLayoutsThatTheHardwareCantRead) {
    // The errors are expected here, so the device collects them for TakeErrors.
    device.bearsAllErrors = true;
    const D3D10DDIARG_INPUT_ELEMENT_DESC good{0, 0, DXGI_FORMAT_R32_FLOAT, {}, 0, 0};
    // Each value is the first that no longer fits: 32 needs more than five bits, 2048 more than
    // eleven.
    for (auto [member, value] : {std::pair{&D3D10DDIARG_INPUT_ELEMENT_DESC::InputSlot, 32u},
                                 {&D3D10DDIARG_INPUT_ELEMENT_DESC::AlignedByteOffset, 2048u},
                                 {&D3D10DDIARG_INPUT_ELEMENT_DESC::InputRegister, 32u}}) {
        auto bad = good;
        bad.*member = value;
        // One bad element is enough to refuse the whole layout, though a good one comes before it.
        EXPECT_EQ(device.Create(std::vector{good, bad}).pDrvPrivate, nullptr);
        // Taking the errors also empties the list, so each round sees only its own.
        EXPECT_THAT(device.TakeErrors(), ElementsAre(E_INVALIDARG));
    }
}

TEST_F(SUITE(StateBinding), NamesVertexBuffersBySlot) {
    const auto buffer = device.Create(host::Buffer{.size = 96, .bind = D3D10_DDI_BIND_VERTEX_BUFFER});
    const std::array buffers = {buffer, D3D10DDI_HRESOURCE{}, buffer};
    // The third offset is the buffer's whole size, so that nothing is left behind it.
    const std::array<UINT, 3> strides = {32, 0, 16}, offsets = {64, 0, 96};
    const auto set = [&](UINT slot, UINT count) {
        device.IaSetVertexBuffers(slot, count, buffers.data(), strides.data(), offsets.data());
    };
    const GpuAllocation& memory = ResourceFrom(buffer)->main;
    const uint8_t control = MemoryControl(core, memory, MemoryUsage::VertexBuffer);
    set(0, 1);  // the first of a batch on Kin9 comes with an invalidation
    // The sizes are what remains after the offset: 96 - 64 = 32 and 96 - 96 = 0. The slot without
    // a buffer is sent as well, so that no earlier buffer stays there.
    EXPECT_EQ(Written([&] { set(4, 3); }),
              DwordsOf(VertexBuffers{3}, VertexBuffer{4, control, 32, AddressOf(memory, 64), 32}, VertexBuffer{5},
                       VertexBuffer{6, control, 16, AddressOf(memory, 96), 0}));
    EXPECT_TRUE(IsInBatch(core, memory));
    EXPECT_THAT(Written([&] { set(4, 0); }), IsEmpty());
    // Of slots 31 to 33 only the first exists: one dword for the header and four for the buffer.
    EXPECT_EQ(Written([&] { set(31, 3); }).size(), 5);  // there are no more slots
    // The start plus the count would wrap around to 2, which must not pass for a valid range.
    EXPECT_EQ(Written([&] { set(~0u, 3); }).size(), 0);

    // A batch that has some of the slots still lacks the others: only the runtime sends all.
    device.Flush(0, 0);
    set(4, 1);
    EXPECT_TRUE(IsMarked(StateGroup::VertexBuffersSaved));
    // Makes the runtime send its buffers again, after which nothing is missing and the mark is
    // gone.
    ResendState(core, StateGroup::VertexBuffers);
    EXPECT_FALSE(IsMarked(StateGroup::VertexBuffersSaved));
}

TEST_F(SUITE(StateBinding), DrawsFromTheStreamOutputInSlotZero) {
    const auto filled =
        device.Create(host::Buffer{.size = 64, .bind = D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_STREAM_OUTPUT});
    const auto plain = device.Create(host::Buffer{.size = 64, .bind = D3D10_DDI_BIND_VERTEX_BUFFER});
    const UINT zero = 0;
    // Each call goes on from the state that the one before has left, so the order of the
    // expectations matters.
    const auto sourceAfter = [&](UINT slot, D3D10DDI_HRESOURCE buffer) {
        device.IaSetVertexBuffers(slot, 1, &buffer, &zero, &zero);
        return ResourceFrom(core.facts.drawAutoSource);
    };
    EXPECT_EQ(sourceAfter(0, filled), ResourceFrom(filled));
    // Another slot doesn't touch the source. Only slot 0 sets it, and a buffer there that can't be
    // a stream-output target clears it.
    EXPECT_EQ(sourceAfter(1, plain), ResourceFrom(filled));
    EXPECT_EQ(sourceAfter(0, plain), nullptr);
    EXPECT_EQ(sourceAfter(1, filled), nullptr);
}

TEST_F(SUITE(StateBinding), CutsStripsAtTheLargestIndex) {
    const auto buffer = device.Create(host::Buffer{.size = 64, .bind = D3D10_DDI_BIND_INDEX_BUFFER});
    const GpuAllocation& memory = ResourceFrom(buffer)->main;
    const uint8_t control = MemoryControl(core, memory, MemoryUsage::IndexBuffer);
    // The cut index is the largest value of the index format. The last case isn't an index format
    // at all: it is sent as bytes, with a cut index of 0.
    const struct {
        DXGI_FORMAT format;
        IndexFormat code;
        uint32_t cutIndex;
    } cases[] = {{DXGI_FORMAT_R32_UINT, IndexFormat::Dword, 0xFFFFFFFF},
                 {DXGI_FORMAT_R16_UINT, IndexFormat::Word, 0xFFFF},
                 {DXGI_FORMAT_R8_UINT, IndexFormat::Byte, 0xFF},
                 {DXGI_FORMAT_R32_FLOAT, IndexFormat::Byte, 0}};
    for (const auto& [format, code, cutIndex] : cases) {
        // The size is what follows the offset, 64 - 16 = 48.
        EXPECT_EQ(Written([&] { device.IaSetIndexBuffer(buffer, format, 16); }),
                  DwordsOf(IndexBuffer{code, control, AddressOf(memory, 16), 48}, VfState{cutIndex}));
    }
    // Without a buffer the command is still sent, empty, so that the old one doesn't stay bound.
    EXPECT_EQ(Written([&] { device.IaSetIndexBuffer({}, DXGI_FORMAT_UNKNOWN, 0); }),
              DwordsOf(IndexBuffer{}, VfState{0xFF}));
}

// The runtime sends a dynamic buffer again when its contents lie elsewhere.
TEST_F(SUITE(StateBinding), FollowsRenamedBuffers) {
    const auto buffer = device.Create(host::Buffer{.size = 64,
                                                   .bind = D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_INDEX_BUFFER,
                                                   .usage = D3D10_DDI_USAGE_DYNAMIC});
    const UINT zero = 0;
    device.IaSetVertexBuffers(0, 1, &buffer, &zero, &zero);
    device.IaSetIndexBuffer(buffer, DXGI_FORMAT_R16_UINT, 0);
    // Cleared so that the marks below can only come from mapping the buffer.
    core.marks.stateDirty = 0;
    // Discarding gives the buffer a new place for its contents, so both bindings hold an old
    // address from here on.
    device.Map(buffer, D3D10_DDI_MAP_WRITE_DISCARD);
    device.Unmap(buffer);
    EXPECT_TRUE(IsMarked(StateGroup::VertexBuffersSaved) && IsMarked(StateGroup::IndexBuffer));
    const Dwords commands = Written([&] { ResendState(core, StateGroup::IndexBuffer); });
    const Resource& resource = *ResourceFrom(buffer);
    // The address has to include the current offset, which says where in the allocation the newest
    // contents lie.
    EXPECT_EQ(commands[2], LowHalf(AddressOf(resource.main, resource.currentOffset)));
}

// --- stream output -------------------------------------------------------------------------------------------------

TEST_F(SUITE(StateBinding), SaysWhereStreamOutputBegins) {
    const auto create = [&](UINT size) {
        return device.Create(host::Buffer{.size = size, .bind = D3D10_DDI_BIND_STREAM_OUTPUT});
    };
    // An ordinary buffer, one smaller than a dword, none, one to append to, and a fifth for which
    // there is no slot.
    const std::array buffers = {create(64), create(3), D3D10DDI_HRESOURCE{}, create(64), create(64)};
    const std::array<UINT, 5> offsets = {8, 0, 0, kAppendToStream, 0};
    // Otherwise a barrier that counts as done could be left out, and with it the stall that the
    // size below includes.
    core.commands.doneBarriers = 0;
    const Dwords commands = Written([&] { device.SoSetTargets(5, 5, buffers.data(), offsets.data()); });
    // Four commands of 8 dwords, a stall of 6 and a store of 5. The second command therefore
    // begins at 8 + 6 + 5 = 19.
    ASSERT_EQ(commands.size(), 4 * 8 + 6 + 5);  // a stall and a store for the first buffer

    const uint32_t control = MemoryControl(core, MemoryUsage::StreamOutput) << 22;
    const auto command = [&](size_t at) { return Dwords(commands.begin() + at, commands.begin() + at + 8); };
    Resource& first = *ResourceFrom(buffers[0]);
    // The size is in dwords, less one: 64 / 4 - 1 = 15. The address of the filled size and the
    // offset of 8 bytes come after it.
    EXPECT_THAT(command(0),
                ElementsAre(0x79180006, 0x80300000 | control, LowHalf(AddressOf(first.main)),
                            HighHalf(AddressOf(first.main)), 15, LowHalf(AddressOf(first.filledSize->memory)),
                            HighHalf(AddressOf(first.filledSize->memory)), 8));
    // The store's header, right behind the stall at 8 + 6 = 14. The bit that is masked out may be
    // either way.
    EXPECT_EQ(commands[14] & ~0x400000, 0x10200003);
    // Three bytes hold no whole dword, so this slot is turned off just like the next one, which
    // has no buffer.
    EXPECT_THAT(command(19), ElementsAre(0x79180006, 0x20000000 | control, 0, 0, 0, 0, 0, 0));
    EXPECT_THAT(command(27), ElementsAre(0x79180006, 0x40000000 | control, 0, 0, 0, 0, 0, 0));
    EXPECT_EQ(commands[36], 0xE0300000 | control);
    // To append, the special offset is passed on as it is, and no store is written that would
    // overwrite the filled size.
    EXPECT_EQ(commands[42], kAppendToStream);

    device.Finish();
    // Once the GPU is done, the store has put the starting offset into the filled size, from which
    // a later append goes on.
    EXPECT_EQ(ReadBack(first.filledSize->memory, 1)[0], 8);
    // No targets and four slots to clear: each gets its command, and null arrays aren't a problem
    // as nothing is read from them.
    EXPECT_EQ(Written([&] { device.SoSetTargets(0, 4, nullptr, nullptr); }).size(), 4 * 8);
}

}  // namespace
}  // namespace CORE
