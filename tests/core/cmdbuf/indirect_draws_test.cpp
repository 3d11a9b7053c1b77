// Draws that the GPU itself unrolls: the primitives that it makes of the arguments, and when it has to change
// pipelines.
#include "driver/core/cmdbuf/indirect_draws.h"

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/memory/gpu_access.h"
#include "tests/core/core_test.h"
#include "tests/drawing.h"

namespace CORE {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Lets the GPU turn argument records into primitives and reads back what it made. Draw prepares
// the work, which may need the compute pipeline, goes back to the 3D pipeline and then runs the
// primitives, in that order. Each record carries its own index as instance count, so Unrolled can
// tell which records were used. PipelineChanges looks through kept submissions instead, to see how
// many preparations share one switch.
class SUITE(IndirectDraws) : public CoreTest {
protected:
    using Records = std::vector<std::array<uint32_t, 5>>;

    // Without vertices, so that the GPU needs no state to draw with.
    static constexpr std::array<uint32_t, 5> RecordOf(uint32_t draw) { return {0, draw, draw + 1, draw + 2, draw + 3}; }

    SUITE(IndirectDraws)() {
        Records records(kRecords);
        for (uint32_t i = 0; i < kRecords; ++i) records[i] = RecordOf(i);
        arguments_ = Allocate(sizeof(records[0]) * kRecords, records.data());
        const uint32_t count = 20;
        count_ = Allocate(sizeof count, &count);
    }

    IndirectDraws Draws(uint32_t count, bool indexed = true) {
        return {.primitive = {.indexed = indexed},
                .arguments = {&arguments_, kRecords * 20, 0},
                .stride = 20,
                .countInMemory = {},
                .drawCount = count};
    }

    void Draw(const IndirectDraws& draws) {
        ASSERT_EQ(PrepareIndirectDraws(core, draws), S_OK);
        // Asked for after the preparation, which writes commands of its own, and before the switch
        // back that needs this room.
        ASSERT_EQ(EnsureSpace(core, {.commands = kPipelineSwitchBytes}), S_OK);
        ReturnTo3DPipeline(core);
        RunIndirectDraws(core);
    }

    // Instance counts of the primitives that the GPU made last.
    std::vector<uint32_t> Unrolled() {
        // The primitives exist only once the GPU has run the batch, so it is submitted and run
        // before the memory is read.
        EXPECT_EQ(FlushDevice(core), S_OK);
        device.kernel.RunGpu();
        const IndirectDrawHelper& helper = *core.commands.indirectDraws;
        const auto* primitive =
            reinterpret_cast<const uint32_t*>(helper.primitiveMemory.cpuAddress + helper.preparedAt);
        std::vector<uint32_t> instances;
        // The list ends at a batch-end command and not at a known count. Dword 4 of each primitive
        // is its instance count.
        for (; *primitive != MiBatchBufferEnd{}.Dwords()[0]; primitive += SizeOf<Primitive> / 4)
            instances.push_back(primitive[4]);
        return instances;
    }

    size_t PipelineChanges() {
        FlushDevice(core);
        device.kernel.RunGpu();
        size_t changes = 0;
        // Counts the dwords that select the compute pipeline. KeepSubmissions must have been
        // called before, and taking the submissions makes the next count start from zero.
        for (const host::Submission& submission : adapter.kernel.TakeSubmissions())
            for (const uint32_t dword : submission.dwords)
                changes += dword == PipelineSelect{Pipeline::Gpgpu}.Dwords()[0];
        return changes;
    }

    static constexpr uint32_t kRecords = 300;
    GpuAllocation arguments_, count_;
};

TEST_F(SUITE(IndirectDraws), BecomeOnePrimitiveForEachRecord) {
    Draw(Draws(3));
    EXPECT_THAT(Unrolled(), ElementsAre(0, 1, 2));
    Draw(Draws(2, false));
    EXPECT_THAT(Unrolled(), ElementsAre(0, 1));

    // The count in memory is 20 and the call allows 100, so the smaller one decides.
    IndirectDraws counted = Draws(100);
    counted.countInMemory = {&count_, 4, 0};
    Draw(counted);
    EXPECT_EQ(Unrolled().size(), 20u);
    Draw(Draws(kRecords));
    EXPECT_EQ(Unrolled().size(), kRecords);
}

TEST_F(SUITE(IndirectDraws), StayInsideTheirBuffers) {
    struct Case {
        uint64_t size, offset;
        uint32_t stride, count;
        size_t drawn;
    };
    // A record takes 20 bytes. At offset 44 of 60 only 16 are left, so nothing is drawn;
    // UINT64_MAX - 3 plus 20 would wrap to 16 and must not pass as inside. Stride 0 reads the same
    // record nine times, and with a stride of ~3u only the first record is inside.
    constexpr Case kCases[] = {{60, 0, 20, 9, 3},  {60, 20, 20, 9, 2},  {60, 40, 20, 9, 1},
                               {60, 44, 20, 9, 0}, {60, 60, 20, 9, 0},  {60, UINT64_MAX - 3, 20, 9, 0},
                               {60, 0, 0, 9, 9},   {60, 0, ~3u, ~0u, 1}};
    for (const Case& each : kCases) {
        IndirectDraws draws = Draws(each.count);
        draws.arguments.size = each.size;
        draws.arguments.offset = each.offset;
        draws.stride = each.stride;
        Draw(draws);
        EXPECT_EQ(Unrolled().size(), each.drawn) << each.offset << " of " << each.size << " by " << each.stride;
    }
    IndirectDraws counted = Draws(9);
    // A count of four bytes at offset 1 reaches past its buffer of 4, so it counts as none.
    counted.countInMemory = {&count_, 4, 1};
    Draw(counted);
    EXPECT_THAT(Unrolled(), IsEmpty());
}

TEST_F(SUITE(IndirectDraws), JoinOneChangeOfPipelinesWhereTheyCan) {
    // Sends off what the fixture left in the batch, so that only the draws below are counted.
    FlushDevice(core);
    adapter.kernel.KeepSubmissions();
    // Preparations of later draws are put beside those of earlier ones, which keeps 100 calls to
    // two switches at most.
    for (int i = 0; i < 100; ++i) Draw(Draws(16));
    EXPECT_LE(PipelineChanges(), 2u);

    Draw(Draws(16));
    ForgetBarriers(core);  // as an ordinary primitive does
    Draw(Draws(16));
    EXPECT_EQ(PipelineChanges(), 2u);

    Draw(Draws(16));
    EmitImmediateWrite(core, arguments_, 0, 0);  // what the next one reads isn't there yet where it would join
    Draw(Draws(16));
    EXPECT_EQ(PipelineChanges(), 2u);
}

// Draws one by one, by records that the GPU has written itself.
TEST_F(SUITE(IndirectDraws), WaitOnceForTheirArguments) {
    ::Drawing drawing(device, 8, 8);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    drawing.SetVertices({{-1, 1}, {3, 1}, {-1, -3}});
    const auto given = CreateBuffer(device, std::vector<UINT>(32), kVertices),
               written = CreateBuffer(device, std::vector<UINT>(32), kVertices);
    const auto bytesToDraw = [&](D3D10DDI_HRESOURCE records) {
        const uint32_t before = stream.Offset();
        device.DrawInstancedIndirect(records, 0);
        return stream.Offset() - before;
    };
    // Not measured, as a first draw also writes state that later ones find in place.
    bytesToDraw(given);
    const uint32_t usual = bytesToDraw(given);
    for (int i = 0; i < 2; ++i) {
        device.ResourceCopy(written, given);
        // The copy has just written the records, so this draw is longer by the wait for them; the
        // one after it needs no wait and has the usual length.
        EXPECT_GT(bytesToDraw(written), usual);
        EXPECT_EQ(bytesToDraw(written), usual);
    }
}

TEST_F(SUITE(IndirectDraws), LeaveNothingBehindWhenACallFails) {
    WithEachCallFailing(adapter.kernel, E_OUTOFMEMORY, [&] {
        // Dropped on each round so that making the helper anew is among the calls that fail.
        core.commands.indirectDraws.reset();
        if (Succeeded(PrepareIndirectDraws(core, Draws(kRecords)))) {
            ReturnTo3DPipeline(core);
            RunIndirectDraws(core);
        }
        FlushDevice(core);
        EXPECT_LE(device.TakeErrors().size(), 1u);
    });
}

}  // namespace
}  // namespace CORE
