// What the GPU reads, refuses and prints.
#include "host/gpu/commands/commands.h"
#include "tests/host/gpu/gpu_fixture.h"

#include <gmock/gmock.h>

namespace host {
namespace {

using testing::HasSubstr;

// Commands carry an address as the low dword, then the high one: 4 << 32 | 0x00200000 is
// 0x400200000, the form in which faults and printed lines show it.
constexpr uint32_t kLowData = 0x00200000, kHigh = 4;  // the two dwords of TestMemory::kData

TEST(CommandLengths, FollowFromTheHeader) {
    // Longer commands mostly announce their length less two: 0x78173009 ends in 9 and has 11
    // dwords. For 0x79170101 the field is wider than a byte, 0x101 + 2 = 259, while 0x18C00101
    // counts only its low byte, 1 + 2 = 3. Some have a fixed single dword, such as 0x69041312,
    // whose low bits are no length.
    const std::pair<uint32_t, uint32_t> lengths[] = {
        {0x00000000, 1}, {0x05000000, 1}, {0x78173009, 11}, {0x7B000705, 7}, {0x7B000108, 10},  {0x10400405, 7},
        {0x18C00101, 3}, {0x69041312, 1}, {0x680B0001, 1},  {0x780C0300, 2}, {0x79170101, 259}, {0x78430100, 258},
    };
    // Only the header goes in, without a family, so this is the length that a command claims.
    // Whether a family agrees is checked when the command runs.
    for (const auto& [header, length] : lengths) EXPECT_EQ(AnnouncedLength(header), length) << std::hex << header;
}

// The images that internal passes write, and the longest forms of commands that grow.
const Dwords kImagesOfBoth[] = {
    {0x78100007, 0, 0, 0, 0, 0, 0x00000800, 0, 0x00210000},
    {0x781B0007, 0, 0, 0, 0, 0, 0, 0, 0},
    {0x781B0007, 0, 0x20000000, 0, 0, 0, 0, 0x00000800, 0},
    {0x781C0002, 0, 0x427C0000, 0x42800000},
    {0x781D0009, 0, 0, 0, 0, 0, 0x00000800, 0x00000400, 0, 0, 0},
    {0x78110008, 0, 0, 0, 0, 0, 0x00020000, 0x00000408, 0, 0},
    {0x78150009, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0},
    {0x781E0003, 0x02000000, 0, 0, 0},
    {0x784A0000, 0xA0000000},
    {0x78340001, 0, 0},
    {0x78550003, ~0u, ~0u, ~0u, ~0u},
    {0x78050006, 0xE0040000, 0, 0, 0, 0, 0, 0},
    {0x78060003, 0, 0, 0, 0},
    {0x78070003, 0, 0, 0, 0},
    {0x784E0002, 0x0100000D, 0x00FF0000, 0x00005A00},
    {0x78500003, 0x00A10000, 0, 0, 0},
    {0x78500003, 0x00830380, 0, 0, 0},
    {0x78120002, 0x00040000, 0x40000201, 0x0003FFE0},
    {0x78120002, 0x00040400, 0xD4000001, 0x0003FFEF},
    {0x78130002, 0, 0x00020000, 0x02004808},
    {0x781F0004, 0x00800820, 0, 0, ~0u, ~0u},
    {0x78510009, 0x00010000, 0x00030002, 0x00050004, 0x00070006, 0x00090008, 0x000B000A, 0x000D000C, 0x000F000E, 0, 0},
    {0x78140000, 0x00000280},
    {0x78140000, 0x00000A80},
    {0x784F0000, 0x90000140},
    {0x784D0000, 0x41084280},
    {0x78180000, 0x0000FFFF},
    {0x78520003, 0, 0, 0, 0xFFFF},
    {0x780D0000, 4},
    {0x780C0300, ~0u},
    {0x78080007, 0x00104020, kLowData, kHigh, 96, 0x04004000, 0, 0, 0},
    {0x78090007, 0x02000000, 0x22220000, 0x02000000, 0x11110000, 0x02000000, 0x11110000, 0x02000010, 0x11110000},
    {0x78430000, 0xFFFF0003},
    {0x78470002, 0x00000003, 0x00000010, 0x00010011},
    {0x79170003, 0x00000001, 0x00000001, 0x0000000F, 0},
    {0x79180006, 0x80300000, kLowData, kHigh, 63, kLowData + 256, kHigh, ~0u},
    {0x791C0007, 0xC75A7599, 0xB3DBAD36, 0x2C42816E, 0x10EFF408, 0xF1BF173D, 0x53D97B95, 0xAE2AE662, 0x008844CC},
    {0x78300000, 0x08000100},
    {0x7A000004, 0x01004000, kLowData, kHigh, 7, 0},
};

// These follow the shared images on Kin9 and cannot join them: Kin11 refuses 0x79000002 as
// nonexistent, and a PIPE_CONTROL with flags 0x00100200 because bit 24 is not set.
const Dwords kImagesOfKin9[] = {
    {0x7820000A, 0, 0, 0x84000000, 0, 0, 0x1F800002, 0x00060000, 0, 0, 0, 0},
    {0x79000002, 0, 0x3FFF3FFF, 0},
    {0x7A000004, 0x00100200, 0, 0, 0, 0},
    {0x7A000004, 0x08101000, 0, 0, 0, 0},
    {0x01800002},
    {0x11000001, 0x7004, 0x00102990},
};

// The counterpart for Kin11. Its PIPE_CONTROL images all have bit 24 set, and it writes register
// 0xE48C, which Kin9 refuses.
const Dwords kImagesOfKin11[] = {
    {0x78100007, 0, 0, 0, 0, 0, 0x00000800, 0x00000004, 0x00210000},
    {0x781B0007, 0, 0, 0, 0, 0, 0, 0x00040000, 0},
    {0x781D0009, 0, 0, 0, 0, 0, 0, 0x00000008, 0, 0, 0},
    {0x78110008, 0, 0, 0, 0, 0, 0x00020000, 0x00001808, 0, 0},
    {0x7820000A, 0, 0, 0x80000000, 0, 0, 0x1F800002, 0x00060000, 0, 0, 0, 0},
    {0x784F0000, 0x80000300},
    {0x78220007, 0x00800880, 0x00800080, 0, 0, 0, 0, 0, 0},
    {0x786C0004, 0, 0, 0, 0, 0},
    {0x791E0000, 0x000F000F},
    {0x7A000004, 0x01000C1C, 0, 0, 0, 0},
    {0x7A000004, 0x11101001 | 0x4000, kLowData, kHigh, 0, 0},
    {0x02000001},
    {0x11000001, 0xE48C, 0x000C0008},
};

TEST_F(GpuTest, AcceptsTheImagesOfInternalPasses) {
    for (const Family family : {Family::Kin9, Family::Kin11}) {
        // All images for a family run as one batch, the shared ones first, so they also have to be
        // acceptable one after another.
        Dwords batch;
        for (const Dwords& image : kImagesOfBoth) batch = batch + image;
        if (family == Family::Kin9)
            for (const Dwords& image : kImagesOfKin9) batch = batch + image;
        else
            for (const Dwords& image : kImagesOfKin11) batch = batch + image;
        Gpu gpu(family, memory);
        ExpectRuns(gpu, batch);
    }
}

// Each row is a small batch with one fault, and checks both the explanation and the place that it
// names. Several pairs of rows show the same command under both families, where lengths or flags
// differ.
TEST_F(GpuTest, RefusesWhatIsWrongAndSaysWhere) {
    constexpr auto k9 = Family::Kin9, k11 = Family::Kin11;
    const struct {
        Family family;
        // Addresses take two dwords: 0 and 5 make 0x500000000, where nothing is resident. A buffer
        // of 96 bytes that starts 0xFFF0 into the data ends at 0x10050 and is refused for its
        // length.
        Dwords commands;
        // In bytes from the start of the batch to the dword at fault, not always to its command: 0
        // is the first header, 4 is dword 1. After a leading MI_NOOP, 4 is the header of the
        // second command.
        uint32_t offset;
        // Only a part of the message, enough to tell the faults apart.
        const char* reason;
    } cases[] = {
        {k9, {0, 0x7BFF0000}, 4, "no command begins like this, or MI_NOOP before it"},
        {k9, {0x40000000}, 0, "no command"},
        {k9, {0x7B000008, 0, 3, 0, 1, 0, 0, 0, 0, 0}, 0, "7 dwords on Kin9, its header says 10"},
        {k11, {0x7B000005, 0, 3, 0, 1, 0, 0}, 0, "10 dwords on Kin11, its header says 7"},
        {k11, {0x79000002, 0, 0, 0}, 0, "does not exist on Kin11"},
        {k9, {0x78080002, 0, 0, 0}, 0, "4 for each entry"},
        {k9, {0x78180000, 0x00010000}, 4, "bits 0x10000 of dword 1"},
        {k9, {0x7A000004, 0x00004000, 0, 5, 0, 0}, 8, "PIPE_CONTROL: 0x500000000 lies in no resident allocation"},
        {k9, {0x7A000004, 0x00004000, kLowData, kHigh | 0x10000, 0, 0}, 12, "bits 0x10000 of dword 3"},
        {k9, {0x7A000004, 0x00004000, kLowData, kHigh, 0, 0}, 4, "bit 24 has to be 1"},
        {k9, {0x14800002, 0x2400, kLowData, kHigh}, 0, "bit 22 has to be 1"},
        {k9, {0x78080003, 0x00004020, kLowData + 0xFFF0, kHigh, 96}, 8, "96 bytes"},
        {k9, {0x10200003, kLowData + 4, kHigh, 1, 0}, 4, "multiple of 8"},
        {k9, {0x11000001, 0x2344BC, 0}, 4, "register 0x2344BC"},
        {k9, {0x11000001, 0xE48C, 0}, 4, "register 0xE48C"},
        {k9, {0x69040302}, 0, "0x6904131n"},
        {k9, {0x69041312, 0x78180000, 0xFFFF}, 4, "3DSTATE_SAMPLE_MASK: stands on the compute pipeline"},
        {k9, {0x70020002, 0, 32, 0}, 0, "stands on the 3D pipeline"},
        {k9, {0x7A000004, 0x01100200, 0, 0, 0, 0}, 4, "belongs to Kin11"},
        {k11, {0x7A000004, 0x00100200, 0, 0, 0, 0}, 4, "Kin11 sets bit 24"},
        {k11, {0x7A000004, 0x00000404, 0, 0, 0, 0}, 4, "Kin11 sets bit 24"},
        {k9, {0x7B000005, 0x04, 3, 0, 1, 0, 0}, 4, "bits 0x4 of dword 1"},
        {k9, {0x18800101, 0x00100000, kHigh}, 0, "never comes back"},
        {k9, {0x05000000, 0x78180000, 0xFFFF}, 4, "never run"},
        {k9, {0x00800003}, 4, "next batch"},
    };
    for (const auto& [family, commands, offset, reason] : cases) {
        // A new GPU for each row, so that a pipeline selected by one does not carry over to the
        // next.
        Gpu gpu(family, memory);
        const auto fault = Run(gpu, commands);
        // Has to stop here when there is no fault, as the next lines look into it.
        ASSERT_TRUE(fault) << reason;
        EXPECT_THAT(fault->what, HasSubstr(reason));
        EXPECT_EQ(fault->offset, offset) << reason;
        // The fault names the place twice: relative to the batch, and as the address in the GPU's
        // memory.
        EXPECT_EQ(fault->address, TestMemory::kBatch + offset);
    }
}

TEST_F(GpuTest, RefusesABatchWithoutItsEnd) {
    Gpu gpu(Family::Kin9, memory);
    // Four dwords, with the end in the last. The calls below pass different sizes in bytes and so
    // decide how much of this counts.
    memory.Put(TestMemory::kBatch, {0, 0x78180000, 0xFFFF, kEnd});
    // 12 bytes are three dwords: both commands are complete, but the end lies just outside.
    const auto fault = gpu.Run(TestMemory::kBatch, 12);
    EXPECT_THAT(fault->what, HasSubstr("MI_BATCH_BUFFER_END is missing"));
    // The fault also carries the commands read so far, printed with an indent, so a failure can be
    // read without the batch.
    EXPECT_EQ(fault->commands, "    MI_NOOP\n    3DSTATE_SAMPLE_MASK  mask = 0xFFFF\n");
    // 8 bytes cut the second command in two: its header is dword 1, its mask would be dword 2.
    EXPECT_THAT(gpu.Run(TestMemory::kBatch, 8)->what, HasSubstr("past the end"));
    // With all 16 bytes the batch runs, on the same GPU that refused it before.
    EXPECT_FALSE(gpu.Run(TestMemory::kBatch, 16));
    EXPECT_THAT(gpu.Run(0x1000, 16)->what, HasSubstr("no resident allocation"));
}

TEST_F(GpuTest, PrintsALineForEachCommand) {
    // The commands take 6, 3, 5, 3 and 1 dwords, so they begin at bytes 0, 0x18, 0x24, 0x38 and
    // 0x44, the addresses at the start of the printed lines.
    const Dwords batch = {0x7A000004, 0x00101021 | 0x4000,
                          kLowData,   kHigh,
                          0,          0,  // a flush that writes
                          0x11000001, 0x2418,
                          0,  // the predicate
                          0x78090003, 0x02000010,
                          0x11110000, 0x02000000,
                          0x22220000, 0x18C00101,
                          0x00100000, kHigh,
                          kEnd};
    memory.Put(TestMemory::kBatch, batch);
    // The batch that MI_BATCH_BUFFER_START points to, at 0x400100000. It needs its own end, after
    // which printing goes on in the first batch. The dword 0x3F000000 is the float 0.5, printed as
    // the depth offset.
    memory.Put(TestMemory::kSecondBatch, {0x78500003, 0x00A10000, 0x3F000000, 0, 0, kEnd});
    Gpu gpu(Family::Kin9, memory);
    // Prints without running the batch first. The size is in bytes, hence the 4 for each dword,
    // and lines of the second level are indented.
    EXPECT_EQ(
        gpu.Print(TestMemory::kBatch, batch.size() * 4),
        "0x400000000  PIPE_CONTROL  depth flush, data flush, target flush, write = value, CS stall, address = "
        "0x400200000\n"
        "0x400000018  MI_LOAD_REGISTER_IMM  register = 0x2418 (MI_PREDICATE_RESULT)\n"
        "0x400000024  3DSTATE_VERTEX_ELEMENTS [valid, offset = 16, x = 1, y = 1, z = 1, w = 1] [valid, x = 2, y = 2, z "
        "= 2, w = 2]\n"
        "0x400000038  MI_BATCH_BUFFER_START  second level, per process, address = 0x400100000\n"
        "    0x400100000  3DSTATE_RASTER  API mode = 2, front counter-clockwise, cull = none, depth offset = 0.5\n"
        "    0x400100014  MI_BATCH_BUFFER_END\n"
        "0x400000044  MI_BATCH_BUFFER_END\n");
}

}  // namespace
}  // namespace host
