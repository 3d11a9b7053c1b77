// Clears as internal passes write them, and what becomes of the pixels.
#include "tests/host/gpu/gpu_fixture.h"

#include <gmock/gmock.h>

#include <array>
#include <bit>
#include <limits>

namespace host {
namespace {

using testing::HasSubstr;

// Clears are hand-made command streams here, and the tests compare the bytes they leave in a pixel
// allocation. ClearTest::Pass writes the records that a pass points to into the data allocation
// and returns the commands with the primitive last; Clear empties the pixels and runs such a pass
// on a new Gpu; Written tells which bytes hold something. Pass puts its records in the same places
// on each call, so its commands have to run before the next call. Some tests place commands in
// front of the primitive by counting from the end, so nothing may follow it.
constexpr uint32_t F(float value) {
    // Vertices and viewports need the bits of the float: F(1) is 0x3F800000, where a conversion
    // would give 1.
    return std::bit_cast<uint32_t>(value);
}

// Where the parts of a pass lie in the data allocation; commands and records hold offsets from its start.
constexpr uint32_t kLow = 0x00200000, kHigh = 4;
// The vertices come last because their size depends on the number of rectangles, 96 bytes for
// each. The table has to lie on a multiple of 8, as Kin11 gets its offset divided by 8.
constexpr uint32_t kKernel = 0x040, kViewport = 0x080, kBlend = 0x100, kTable = 0x200, kSurfaceState = 0x240,
                   kVertices = 0x300;
// An allocation apart from the data, so that Clear can empty it without touching the records.
constexpr uint64_t kPixels = 0x5'0000'0000;

// A surface state in the words of its fields.
struct Target {
    // The cases below use type 1 for plain surfaces, 2 for a volume and 4 for a buffer. Tile mode
    // 0 lays rows one after another; 2 and 3 are the two tiled layouts.
    uint32_t format = 0x0C7, type = 1, tileMode = 0;
    // The pitch is in bytes. Eight texels of four bytes fill 32 of the 64, so a row that is laid
    // out without regard to the pitch shows up as a wrong offset.
    uint32_t width = 8, height = 8, pitch = 64;
    uint32_t slices = 1, firstSlice = 0, sliceRows = 0, mip = 0, log2Samples = 0;

    // Sizes go in as one less than their value, so a width, height, pitch or number of slices of 0
    // would wrap and spill into the neighbouring fields. sliceRows has to be a multiple of 4,
    // since the division drops the rest. The 0 and 5 near the middle are the two halves of kPixels
    // and have to change with it.
    Dwords State() const {
        return {type << 29 | format << 18 | 1 << 16 | 1 << 14 | tileMode << 12,
                sliceRows / 4,
                (height - 1) << 16 | (width - 1),
                (slices - 1) << 21 | (pitch - 1),
                firstSlice << 18 | (slices - 1) << 7 | log2Samples << 3,
                mip,
                0,
                0x09770000,
                0,
                5,
                0,
                0,
                0,
                0,
                0,
                0};
    }
};

// Edges in pixels, with right and bottom outside the rectangle. They are floats because a case
// puts edges through the middle of pixels.
struct Rectangle {
    float left, top, right, bottom;
};

class ClearTest : public GpuTest {
protected:
    // Tests that run a Pass without Clear depend on this allocation, which starts as zeros.
    ClearTest() { memory.Add(kPixels, 0x20000); }

    // The pass of a clear: state in the order of the stages, then one primitive for all rectangles.
    Dwords Pass(Family family, const Target& target, const std::vector<Rectangle>& rectangles, const Dwords& color,
                uint32_t instances = 1) {
        const uint64_t data = TestMemory::kData;
        memory.Put(data + kKernel, {0x4B000001});
        // The first eight floats stay 0 because the pass runs with the viewport transform off: its
        // vertices are in pixels already. The last four let pixels from 0 to 4096 through in both
        // directions.
        memory.Put(data + kViewport, {0, 0, 0, 0, 0, 0, 0, 0, F(-1), F(1), F(-1), F(1), 0, F(4096), 0, F(4096)});
        memory.Put(data + kBlend, {0, 0x04202100, 0x0000000B});
        // A table with a single entry, the offset of the surface state from the surface base.
        memory.Put(data + kTable, {kSurfaceState});
        memory.Put(data + kSurfaceState, target.State());
        Dwords vertices;
        for (const auto& [left, top, right, bottom] : rectangles) {
            // Three corners make a rectangle, and the fourth follows from them: {6, 7, 100, 100}
            // gives (100, 100), (6, 100) and (6, 7). A vertex is eight dwords, position and then
            // color, which is the 32 bytes that the vertex buffer command counts with. The color
            // goes in as raw dwords, so integers and NaN arrive unchanged.
            for (const auto& [x, y] : {std::pair{right, bottom}, {left, bottom}, {left, top}})
                vertices = vertices + Dwords{F(x), F(y), F(1), F(1)} + color;
        }
        memory.Put(data + kVertices, vertices);

        const bool kin9 = family == Family::Kin9;
        Dwords bases = {kin9 ? 0x61010011 : 0x61010014u};
        // The low byte of a header is the command's length less 2: 0x11 makes 19 dwords and 0x14
        // makes 22. The dwords added here are 0.
        bases.resize(kin9 ? 19 : 22);
        // The bases of surface states, dynamic state and instructions, which are all the data
        // allocation here. Bit 0 of the low dword makes the GPU take the address; a base without
        // it stays as it was.
        for (const int base : {4, 6, 10}) {
            bases[base] = kLow | 1;
            bases[base + 1] = kHigh;
        }
        const auto vertexCount = static_cast<uint32_t>(rectangles.size() * 3);
        // Seven dwords, which is the whole primitive on Kin9. Kin11's header asks for ten, and the
        // three zeros at the end of the stream complete it. The u makes the choice unsigned; an
        // int that isn't a constant would be refused inside the braces.
        const Dwords primitive = {kin9 ? 0x7B000005 : 0x7B000008u, 0, vertexCount, 0, instances, 0, 0};
        // With several instances two of the commands differ, so that each instance reaches a slice
        // of its own. The table's offset is in bytes on Kin9 and in units of 8 bytes on Kin11,
        // 0x200 against 0x40.
        return bases +
               Dwords{0x78090007, 0x02000000, 0x22220000, 0x02000000, 0x11110000,       0x02000000, 0x11110000,
                      0x02000010, 0x11110000, 0x78080003, 0x00004020, kLow + kVertices, kHigh,      vertexCount * 32} +
               (instances > 1 ? Dwords{0x784A0000, 0xA0000000, 0x78120002, 0x00040000, 0x40000201, 0x0003FFC0}
                              : Dwords{0x784A0000, 0, 0x78120002, 0x00040000, 0x40000201, 0x0003FFE0}) +
               (kin9 ? Dwords{0x79000002, 0, 0x3FFF3FFF, 0} : Dwords{}) +
               Dwords{0x78210000,
                      kViewport,
                      0x78240000,
                      kBlend | 1,
                      0x78500003,
                      0x00A10000,
                      0,
                      0,
                      0,
                      0x78130002,
                      0,
                      0x00020000,
                      0x02004808,
                      0x781F0004,
                      0x00800820,
                      0,
                      0,
                      ~0u,
                      ~0u,
                      0x78180000,
                      0xFFFF,
                      0x784F0000,
                      0x80000100,
                      0x7820000A,
                      kKernel,
                      0,
                      0x80000000,
                      0,
                      0,
                      0x1F800002,
                      0x00060000,
                      0,
                      0,
                      0,
                      0,
                      0x782A0000,
                      kin9 ? kTable : kTable / 8,
                      0x784B0000,
                      0x0F} +
               primitive + Dwords(kin9 ? 0 : 3);
    }

    void Clear(const Target& target, const std::vector<Rectangle>& rectangles, const Dwords& color,
               uint32_t instances = 1, Family family = Family::Kin9) {
        // Shrinking to nothing first is what clears the pixels: growing a vector fills the new
        // part with zeros, while a resize to the size it has would keep the bytes of the case
        // before.
        memory.Add(kPixels, 0);
        memory.Add(kPixels, 0x20000);  // zeros
        // A new Gpu for each clear, so that no state of an earlier pass can stand in for a command
        // that is lacking.
        Gpu gpu(family, memory);
        ExpectRuns(gpu, Pass(family, target, rectangles, color, instances));
    }

    // Bytes that aren't 0, as offsets from the surface's start.
    std::vector<uint32_t> Written() {
        std::vector<uint32_t> offsets;
        // The span reaches to the end of the allocation, so stray writes far from the target are
        // found too. Offsets come out in ascending order, and expected lists have to be in that
        // order.
        const auto bytes = memory.From(kPixels);
        for (uint32_t i = 0; i < bytes.size(); ++i)
            if (bytes[i] != std::byte{}) offsets.push_back(i);
        return offsets;
    }
};

TEST_F(ClearTest, EveryFormatHasItsOwnTexels) {
    constexpr float kInfinity = std::numeric_limits<float>::infinity(), kNan = std::numeric_limits<float>::quiet_NaN();
    // Colors are raw dwords and texels are the bytes in memory, lowest first. For 0x0C7 the color
    // 0.5, NaN, 2, -1 becomes 0x80, 0, 0xFF, 0: 127.5 rounds up, NaN turns to 0, and the others
    // are held to the range from 0 to 1. Integers are held to their range as well, so 256 becomes
    // 0xFF in 0x0CB. In 0x0ED the components share an exponent: 1, 0.5 and 0.25 are stored as 256,
    // 128 and 64 under the exponent 16.
    const struct {
        uint32_t format, bytes;
        Dwords color, texel;
    } cases[] = {
        {0x000, 16, {F(1), F(kNan), 3, 4}, {F(1), F(kNan), 3, 4}},
        {0x002, 16, {1, 2, 3, ~0u}, {1, 2, 3, ~0u}},
        {0x040, 12, {F(1), F(2), F(3), F(4)}, {F(1), F(2), F(3)}},
        {0x080, 8, {F(0), F(1), F(0.5f), F(2)}, {0xFFFF0000, 0xFFFF8000}},
        {0x081, 8, {F(-1), F(1), F(-2), F(0.5f)}, {0x7FFF8001, 0x40008001}},
        {0x082, 8, {~0u, 40000, static_cast<uint32_t>(-40000), 5}, {0x7FFFFFFF, 0x00058000}},
        {0x084, 8, {F(1), F(65520), F(-kInfinity), F(1e-8f)}, {0x7BFF3C00, 0x0000FC00}},
        {0x084, 8, {F(6e-8f), F(-0.1f), F(kNan), F(6.2e-5f)}, {0xAE660001, 0x0410FE00}},
        {0x0C0, 4, {F(1), F(0.5f), F(0), F(-1)}, {0x00FF8000}},
        {0x0C1, 4, {F(1), F(0.5f), F(0.002f), F(0.5f)}, {0x80FFBC07}},
        {0x0C2, 4, {F(1), F(0.5f), F(0), F(0.5f)}, {0x800803FF}},
        {0x0C4, 4, {5, 2000, 1, 9}, {0xC01FFC05}},
        {0x0C7, 4, {F(0.5f), F(kNan), F(2), F(-1)}, {0x00FF0080}},
        {0x0C9, 4, {F(-1), F(1), F(0.5f), F(-0.5f)}, {0xC0407F81}},
        {0x0CB, 4, {1, 256, 255, 0}, {0x00FFFF01}},
        {0x0D3, 4, {F(1), F(-1), F(kInfinity), 0}, {0xF80003C0}},
        {0x0ED, 4, {F(1), F(0.5f), F(0.25f), 0}, {0x81010100}},
        {0x100, 2, {F(1), F(0.5f), F(0), F(1)}, {0xFC00}},
        {0x102, 2, {F(0), F(0), F(1), F(0.5f)}, {0x801F}},
        {0x104, 2, {F(1), F(0), F(0.5f), F(0.5f)}, {0x8F08}},
        {0x107, 2, {F(1), F(-1), 0, 0}, {0x817F}},
        {0x10A, 2, {F(0.25f), 0, 0, 0}, {0x4000}},
        {0x142, 1, {static_cast<uint32_t>(-300), 0, 0, 0}, {0x80}},
        {0x144, 1, {0, 0, 0, F(1)}, {0xFF}},
    };
    for (const auto& [format, bytes, color, texel] : cases) {
        for (const Family family : {Family::Kin9, Family::Kin11}) {
            // The two rectangles cover the texels (0, 0) and (1, 1) and leave the other two alone.
            Clear({.format = format, .width = 2, .height = 2}, {{0, 0, 1, 1}, {1, 1, 2, 2}}, color, 1, family);
            const auto* expected = reinterpret_cast<const std::byte*>(texel.data());
            // Taken after Clear, whose resizing ends the life of earlier spans.
            const auto pixels = memory.From(kPixels);
            EXPECT_TRUE(std::equal(expected, expected + bytes, pixels.begin()))
                << std::hex << format << " " << memory.Get(kPixels);
            // Texel (1, 1) lies one pitch of 64 bytes and one texel further on.
            EXPECT_TRUE(std::equal(expected, expected + bytes, pixels.begin() + 64 + bytes)) << std::hex << format;
            // The first byte of texel (1, 0), which would be set if the write were wider than the
            // format's texel.
            EXPECT_EQ(pixels[bytes], std::byte{}) << std::hex << format;
        }
    }
}

// A row of bytes for R8_UINT targets, whose texels are single bytes.
std::vector<uint32_t> Row(uint32_t start, uint32_t count) {
    std::vector<uint32_t> offsets(count);
    for (uint32_t i = 0; i < count; ++i) offsets[i] = start + i;
    return offsets;
}

TEST_F(ClearTest, FindsMipsSlicesAndTiles) {
    // Take the tiled case with columns: a tile is 128 bytes by 32 rows, so a pitch of 256 holds
    // two. Row 33 is row 1 of the second row of tiles, which starts at 2 * 4096 = 8192. x = 14 and
    // 15 lie in the first column at 16 + 14, and x = 16 and 17 in the next one, 512 bytes on.
    const struct {
        const char* what;
        Target target;
        // In the half covered case the bottom edge of 0.5 runs through the centers of row 0. A
        // center on that edge is outside, so nothing is written.
        Rectangle rectangle;
        // Instances count on from the first slice: with firstSlice 1 and 8 rows to a slice, three
        // of them write at rows 8, 16 and 24.
        uint32_t instances;
        // Offsets from row and pitch. The third mip begins at row 12, below the 8 rows of the
        // first and the 4 of the second; the second sample lies one slice height on, 8 * 64 = 512.
        std::vector<std::vector<uint32_t>> rows;
    } cases[] = {
        {"cut at the mip's edge", {}, {6, 7, 100, 100}, 1, {Row(7 * 64 + 6, 2)}},
        {"half covered pixels", {}, {0.5f, -3, 1.6f, 0.5f}, 1, {}},
        {"third mip under the second",
         {.sliceRows = 32, .mip = 2},
         {0, 0, 2, 2},
         1,
         {Row(12 * 64, 2), Row(13 * 64, 2)}},
        {"a slice", {.slices = 2, .firstSlice = 3, .sliceRows = 16}, {0, 0, 4, 1}, 1, {Row(48 * 64, 4)}},
        {"a slice for each instance",
         {.slices = 3, .firstSlice = 1, .sliceRows = 8},
         {1, 0, 2, 1},
         3,
         {Row(8 * 64 + 1, 1), Row(16 * 64 + 1, 1), Row(24 * 64 + 1, 1)}},
        {"a depth slice of a volume",
         {.type = 2, .slices = 4, .sliceRows = 8},
         {0, 0, 1, 1},
         2,
         {Row(0, 1), Row(512, 1)}},
        {"both samples", {.sliceRows = 8, .log2Samples = 1}, {0, 0, 1, 1}, 1, {Row(0, 1), Row(512, 1)}},
        {"columns of 16 bytes, 32 rows",
         {.tileMode = 3, .width = 256, .height = 64, .pitch = 256},
         {14, 33, 18, 34},
         1,
         {Row(8192 + 16 + 14, 2), Row(8192 + 512 + 16, 2)}},
        {"rows of 512 bytes, 8 rows",
         {.tileMode = 2, .width = 1024, .height = 16, .pitch = 1024},
         {511, 9, 513, 10},
         1,
         {Row(8192 + 512 + 511, 1), Row(8192 + 4096 + 512, 1)}},
        {"a buffer", {.type = 4, .width = 100, .height = 1, .pitch = 1}, {90, 0, 200, 1}, 1, {Row(90, 10)}},
    };
    // A copy and not a reference, because the format is set below.
    for (auto [what, target, rectangle, instances, rows] : cases) {
        target.format = 0x143;
        std::vector<uint32_t> expected;
        for (const auto& row : rows) expected.insert(expected.end(), row.begin(), row.end());
        // The color must not be 0, as Written couldn't tell such texels from untouched ones.
        Clear(target, {rectangle}, {7, 0, 0, 0}, instances);
        EXPECT_EQ(Written(), expected) << what;
    }
}

TEST_F(ClearTest, RefusesWhatWouldSpoilThePass) {
    // Each case spoils one thing in a pass that would run. A pitch of 16 is too short for 8 texels
    // of 4 bytes, 4 rows to a slice are too few for a height of 8, and 64 bytes of vertices don't
    // hold the three of 32 that the primitive reads.
    const struct {
        Dwords before;  // the primitive
        Target target;
        const char* reason;
    } cases[] = {
        {{0x784B0000, 0x04}, {}, "rectangle lists"},
        {{0x78110008, 0, 0, 0, 0, 0, 0x00020000, 0x00000409, 0, 0}, {}, "geometry kernel"},
        {{0x78130002, 0x402, 0x00020000, 0x02004808}, {}, "viewport transform"},
        {{0x784E0002, 0x00000002, 0, 0}, {}, "depth buffer"},
        {{0x78080003, 0x00004020, kLow + kVertices, kHigh, 64}, {}, "behind the end"},
        {{}, {.pitch = 16}, "longer than its pitch"},
        {{}, {.slices = 2, .sliceRows = 4}, "slices overlap"},
        {{0x781F0004, 0x008007E0, 0, 0, ~0u, ~0u}, {}, "attributes behind those of the vertices"},
        {{}, {.tileMode = 2, .pitch = 256}, "cuts its tiles"},
        {{}, {.format = 0x000, .type = 4, .slices = 2048}, "describes a buffer of"},
        {{}, {.format = 0x123}, "0x123"},
        {{}, {.width = 16384, .height = 3000, .pitch = 65536}, "run past their allocation"},
    };
    for (const auto& [before, target, reason] : cases) {
        Dwords commands = Pass(Family::Kin9, target, {{0, 0, 1, 1}}, {0, 0, 0, 0});
        // Seven dwords from the end is where Kin9's primitive starts. State placed there comes
        // after that of the pass and replaces it.
        commands.insert(commands.end() - 7, before.begin(), before.end());
        Gpu gpu(Family::Kin9, memory);
        const auto fault = Run(gpu, commands);
        // An assertion that stops the test, since the next line reads the fault.
        ASSERT_TRUE(fault) << reason;
        EXPECT_THAT(fault->what, HasSubstr(reason));
    }
}

TEST_F(ClearTest, ThePredicateLeavesThePixelsAlone) {
    Gpu gpu(Family::Kin9, memory);
    Dwords commands = Pass(Family::Kin9, {}, {{0, 0, 8, 8}}, {F(1), F(1), F(1), F(1)});
    // The primitive's header, found from the end, gets the bit that makes it heed the predicate.
    commands[commands.size() - 7] |= 0x100;
    ExpectRuns(gpu, commands);
    EXPECT_TRUE(Written().empty());

    // The same commands on the same Gpu draw once the predicate register holds 1, so the bit alone
    // hadn't broken them.
    gpu.SetRegister(0x2418, 1);
    ExpectRuns(gpu, commands);
    EXPECT_EQ(Written().size(), 8 * 8 * 4u);
}

// Kin9 edits entries of tables that the GPU keeps; Kin11 finds whole tables in the pool.
TEST_F(ClearTest, FindsBindingTablesInThePool) {
    constexpr uint32_t kPool = 0x4000, kPoolTable = 0x1100;
    const Dwords pool = {0x79190002, (kLow + kPool) | 0x800, kHigh, 0x2000};
    const struct {
        Family family;
        Dwords bind;
    } cases[] = {
        {Family::Kin9, Dwords{0x03000001} + pool +
                           Dwords{0x78470000, 0xFFFF0003, 0x78470001, 3, kSurfaceState / 64, 0x782A0000, 0x80}},
        {Family::Kin11, pool + Dwords{0x782A0000, kPoolTable / 8}},
    };
    for (const auto& [family, bind] : cases) {
        Dwords commands = Pass(family, {}, {{0, 0, 8, 8}}, {F(1), F(1), F(1), F(1)});
        // The usual table loses its entry after Pass has filled it, so the target can be found
        // through the pool and in no other way.
        memory.Put(TestMemory::kData + kTable, {0});
        memory.Put(TestMemory::kData + kPool + kPoolTable, {kSurfaceState});
        // The binding goes right in front of the primitive, which has 7 dwords on Kin9 and 10 on
        // Kin11, so it replaces the table pointer of the pass.
        commands.insert(commands.end() - (family == Family::Kin9 ? 7 : 10), bind.begin(), bind.end());
        memory.Put(kPixels, {0});
        Gpu gpu(family, memory);
        ExpectRuns(gpu, commands);
        EXPECT_EQ(memory.Get(kPixels), ~0u);
    }
}

// A pointer into a heap is an offset: after the heap has moved it has to be written again.
TEST_F(ClearTest, PointersEndWithTheirHeap) {
    // Both batches run on one Gpu, because the test is about state that stays from one batch to
    // the next.
    Gpu gpu(Family::Kin9, memory);
    ExpectRuns(gpu, Pass(Family::Kin9, {}, {{0, 0, 8, 8}}, {0, 0, 0, 0}));
    Dwords commands = {0x61010011};
    commands.resize(19);
    // Just the surface base moves. The other bases have bit 0 clear and keep their addresses, so
    // the table pointer is what the fault must name.
    commands[4] = (kLow + 0x1000) | 1;
    commands[5] = kHigh;
    const auto fault = Run(gpu, commands + Dwords{0x7B000005, 0, 3, 0, 1, 0, 0});
    ASSERT_TRUE(fault);
    EXPECT_THAT(fault->what, HasSubstr("3DSTATE_BINDING_TABLE_POINTERS_PS has to come first"));
}

}  // namespace
}  // namespace host
