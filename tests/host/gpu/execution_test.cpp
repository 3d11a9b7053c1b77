// Memory, registers, predicates, second-level batches and the kernel that writes primitives.
#include "kernel_driver/builtin_kernels.h"
#include "tests/host/gpu/gpu_fixture.h"

#include <gmock/gmock.h>

namespace host {
namespace {

using testing::HasSubstr;

// Batches written out as dwords run on a Gpu, and the tests look at the memory, registers,
// statistics and faults that come of them. Sources and results share the data allocation, which
// commands address by the two halves of kData. A Gpu keeps its registers between batches: some
// tests build on that, while those with a table of cases make a new one for each case.
constexpr uint64_t kData = TestMemory::kData;
constexpr uint32_t kLow = 0x00200000, kHigh = 4;  // its two dwords

TEST_F(GpuTest, StoresCopiesAndCounts) {
    Gpu gpu(Family::Kin9, memory);
    // A header's low byte is the length less 2, so 0x10400405 takes 7 dwords. The order matters:
    // the copy reads what the first store wrote, and the timestamp expects to be the fifth
    // command.
    ExpectRuns(gpu, {0x10400405, kLow,       kHigh,     1,          2,      3,         4,      // four dwords
                     0x10200003, kLow + 16,  kHigh,     5,          6,                         // a qword
                     0x17000003, kLow + 24,  kHigh,     kLow + 8,   kHigh,                     // the third dword
                     0x7A000004, 0x01104000, kLow + 32, kHigh,      7,      8,                 // immediate
                     0x7A000004, 0x0100C000, kLow + 40, kHigh,      0,      0,                 // timestamp
                     0x11000001, 0x2400,     9,         0x12000002, 0x2400, kLow + 48, kHigh,  // through a register
                     0x14C00002, 0x2434,     kLow,      kHigh});
    // The third and fourth dwords read as one little-endian value, 3 in the low half and 4 in the
    // high one.
    EXPECT_EQ(memory.Get<uint64_t>(kData + 8), 0x400000003);
    EXPECT_EQ(memory.Get<uint64_t>(kData + 16), 0x600000005);
    EXPECT_EQ(memory.Get(kData + 24), 3u);
    EXPECT_EQ(memory.Get<uint64_t>(kData + 32), 0x800000007);
    EXPECT_EQ(memory.Get<uint64_t>(kData + 40), 5u) << "a tick for each command so far";
    EXPECT_EQ(memory.Get(kData + 48), 9u);
    // Loaded from the first dword of the data, where the first command stored 1.
    EXPECT_EQ(gpu.Register(0x2434), 1u);
    // Eight commands and the batch end that Run adds, which also accounts for the last 1 in the
    // sum of bytes.
    EXPECT_EQ(gpu.Statistics().commands, 9u);
    EXPECT_EQ(gpu.Statistics().bytes, 4 * (7 + 5 + 5 + 6 + 6 + 3 + 4 + 4 + 1u));
}

TEST_F(GpuTest, MaskedRegistersKeepTheOtherBits) {
    Gpu gpu(Family::Kin9, memory);
    // The upper half of a value for 0x7004 says which lower bits to take. 0x00102990 sets just
    // 0x10 and 0x00200020 adds 0x20, which makes 0x30.
    ExpectRuns(gpu, {0x11000001, 0x7004, 0x00102990, 0x11000001, 0x7004, 0x00200020});
    EXPECT_EQ(gpu.Register(0x7004), 0x30u);
    // The mask 0x20 meets a 0 in 0x2980, so that bit is cleared and 0x10 stays. 0x7034 has no mask
    // and keeps the whole value.
    ExpectRuns(gpu, {0x11000001, 0x7004, 0x00202980, 0x11000001, 0x7034, 0x60000060});
    EXPECT_EQ(gpu.Register(0x7004), 0x10u);
    EXPECT_EQ(gpu.Register(0x7034), 0x60000060u);
}

// Stores 1 to the first dword of the data if the predicate lets it.
const Dwords kGuardedStore = {0x00800003, 0x10000002, kLow, kHigh, 1, 0x00800000};

TEST_F(GpuTest, ThePredicateDecidesWhatRuns) {
    // The cases with 7 and 3 load the sources, change them and compare again: 9 and 5 are both 2
    // more, 9 and 4 aren't. In the last two, comparisons add up: one 0 on the way is remembered
    // although the register holds 4 again, and the final inversion then stops the store.
    const struct {
        uint64_t source0, source1;
        Dwords commands;
        uint32_t stored;
    } cases[] = {
        {5, 5, {0x06000082}, 1},                                                            // equal
        {5, 6, {0x06000082}, 0},                                                            //
        {5, 5, {0x060000C2}, 0},                                                            // inverted
        {5, 6, {0x060000C2}, 1},                                                            //
        {7, 3, {0x06000002, 0x11000001, 0x2400, 9, 0x11000001, 0x2408, 5, 0x06000083}, 1},  // both grew by 2
        {7, 3, {0x06000002, 0x11000001, 0x2400, 9, 0x11000001, 0x2408, 4, 0x06000083}, 0},
        {4, 0, {0x06000092, 0x11000001, 0x2400, 0, 0x06000092, 0x11000001, 0x2400, 4, 0x060000D2}, 0},  // a count is 0
        {4, 0, {0x06000092, 0x06000092, 0x060000D2}, 1},
    };
    for (const auto& [source0, source1, commands, stored] : cases) {
        Gpu gpu(Family::Kin11, memory);
        gpu.SetRegister(0x2400, source0);
        gpu.SetRegister(0x2408, source1);
        // Emptied for each case, or a store that was skipped would leave the 1 of an earlier one.
        memory.Put(kData, {0});
        ExpectRuns(gpu, commands + kGuardedStore);
        EXPECT_EQ(memory.Get(kData), stored) << source0 << " " << source1 << " " << std::hex << commands.back();
    }
}

TEST_F(GpuTest, ASecondLevelBatchReturnsBehindTheJump) {
    Gpu gpu(Family::Kin9, memory);
    // The dword behind the end isn't to be reached: the end leads back to the first batch, whose
    // store of 2 shows that it went on.
    memory.Put(TestMemory::kSecondBatch, {0x10000002, kLow, kHigh, 1, kEnd, 0xFFFFFFFF});
    ExpectRuns(gpu, {0x18C00101, 0x00100000, kHigh, 0x10000002, kLow + 4, kHigh, 2});
    EXPECT_EQ(memory.Get<uint64_t>(kData), 0x200000001);
    EXPECT_EQ(gpu.Statistics().batches, 2u);

    // The leading 0 moves the forbidden jump to the second dword, so the fault's address must be
    // that of the command and not of the batch.
    memory.Put(TestMemory::kSecondBatch, {0, 0x18C00101, 0x00100000, kHigh, kEnd});
    const auto fault = Run(gpu, {0x18C00101, 0x00100000, kHigh});
    ASSERT_TRUE(fault);
    EXPECT_THAT(fault->what, HasSubstr("starts no other"));
    EXPECT_EQ(fault->address, TestMemory::kSecondBatch + 4);
}

// Draws from arguments in memory: a kernel writes the primitives, and the batch jumps to them.
TEST_F(GpuTest, TheIndirectDrawKernelWritesPrimitives) {
    constexpr uint32_t kKernel = 0x400, kConstants = 0x800, kRecords = 0x1000, kCount = 0x2000, kOutput = 0x3000;
    const struct {
        Family family;
        // The header's low byte gives the length again, 5 + 2 = 7 and 8 + 2 = 10. Kin9 writes the
        // 17 draws of drawCount, Kin11 the 3 that it reads from the buffer.
        uint32_t header, dwords, indexed, countFromBuffer, draws;
        Dwords selectCompute;
    } cases[] = {
        {Family::Kin9, 0x7B000005, 7, 0, 0, 17, {0x69041312}},
        {Family::Kin11, 0x7B000108, 10, 1, 1, 3, {0x69040302}},
    };
    for (const auto& [family, header, dwords, indexed, countFromBuffer, draws, selectCompute] : cases) {
        memory.Put(kData + kKernel, {0x4B000101});
        memory.Put(kData + 0x40, {kKernel, 0, 0, 0, 0, 0, 0, 0});  // interface descriptor
        memory.Put(kData + kCount, {3});
        // There are more records than draws, and a stride of 24 leaves a gap behind the five
        // dwords, so wrong counts or strides give wrong values.
        for (uint32_t i = 0; i < 20; ++i) memory.Put(kData + kRecords + i * 24, {100 + i, 2, 30 + i, 4, 5});
        IndirectDrawArguments arguments;
        arguments.arguments = kData + kRecords;
        arguments.count = kData + kCount;
        arguments.output = kData + kOutput;
        arguments.countFromBuffer = countFromBuffer;
        arguments.drawCount = 17;
        arguments.stride = 24;
        arguments.recordDwords = indexed ? 5 : 4;
        arguments.indexed = indexed;
        arguments.primitiveHeader = header;
        memory.Put<IndirectDrawArguments>(kData + kConstants, {arguments});

        Dwords bases = {family == Family::Kin9 ? 0x61010011 : 0x61010014u};
        bases.resize(family == Family::Kin9 ? 19 : 22);
        bases[6] = bases[10] = kLow | 1;  // dynamic state and instructions
        bases[7] = bases[11] = kHigh;
        Gpu gpu(family, memory);
        // Two groups of one thread with 16 lanes make 32 lanes; one group would have fewer than
        // the 17 draws.
        ExpectRuns(
            gpu, bases + selectCompute + Dwords{0x70020002, 0, 32, 0x40} +
                     Dwords{0x7105000D, 0, sizeof arguments, kConstants, 0x40000000, 0, 0, 2, 0, 0, 1, 0, 1, ~0u, ~0u});

        for (uint32_t draw = 0; draw < draws; ++draw) {
            const uint64_t primitive = kData + kOutput + draw * dwords * 4;
            // The primitive orders its values differently from the record: the start comes before
            // the number of instances. With indices, the record's fifth dword goes ahead of its
            // fourth.
            const Dwords expected = indexed ? Dwords{header, 0x100, 100 + draw, 30 + draw, 2, 5, 4}
                                            : Dwords{header, 0, 100 + draw, 30 + draw, 2, 4, 0};
            for (uint32_t i = 0; i < 7; ++i) EXPECT_EQ(memory.Get(primitive + i * 4), expected[i]) << draw << " " << i;
        }
        // The primitives lie back to back, and a batch end must follow the last, where a jump into
        // them finishes.
        EXPECT_EQ(memory.Get(kData + kOutput + draws * dwords * 4), kEnd);
    }
}

}  // namespace
}  // namespace host
