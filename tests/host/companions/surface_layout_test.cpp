/*
 * Checks where the layout library places the parts of a surface, and how it copies rows into and
 * out of them. Texture and With build requests, Create turns them into layouts that free
 * themselves, and Subresources lists the rectangles that cover a whole layout. One table of
 * surfaces feeds two tests: a round trip through WriteRows and ReadRows, and a comparison of
 * linear surfaces with the raw bytes at their places. The others check partial copies, sizes,
 * refused requests and layouts restored from bytes. A refused request gives an empty pointer, so
 * the tests assert a layout before they use it.
 */
#include "tests/bytes.h"
#include "tests/host/companions/layout_library.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <string>
#include <vector>

namespace {

// Gives a layout back to the client that made it, which therefore has to outlive it. For a refused
// request nothing is called, as unique_ptr skips its deleter on null.
struct LayoutDeleter {
    SurfaceLayoutClient* client;
    void operator()(SurfaceLayout* layout) const { client->DestroyLayout(layout); }
};
using OwnedLayout = std::unique_ptr<SurfaceLayout, LayoutDeleter>;

// Used for elements of every size, since Texture passes their bytes separately.
constexpr LayoutFormat kAnyFormat = LayoutFormat::FirstDxgi;

// Sets what nearly every texture here needs; mips, slices, samples, planes and blocks keep their
// defaults until With changes them.
LayoutRequest Texture(LayoutType type, uint32_t width, uint32_t height, uint32_t elementBytes, LayoutFlags flags = {}) {
    LayoutRequest request{.type = type, .format = kAnyFormat, .flags = flags, .width = width, .height = height};
    request.elementBytes = elementBytes;
    return request;
}

// Takes the request by value, so the caller's stays as it was and one request can serve as the
// base of many. Returning it lets a table build its rows in place.
LayoutRequest With(LayoutRequest request, auto change) {
    change(request);
    return request;
}

// Slices of a volume are its layers, which halve with each mip but never go below one: a depth of
// 9 gives 9, 4, 2, 1 and 1. Those of an array stay the same on each mip, and a cube counts six
// faces, so two cubes have 12.
uint32_t SlicesOf(const LayoutRequest& request, uint32_t mip) {
    if (request.type == LayoutType::Texture3D) return std::max(request.depth >> mip, 1u);
    return request.arraySize * (request.type == LayoutType::Cube ? 6 : 1);
}

class SurfaceLayoutTest : public LayoutLibrary {
protected:
    // The pointer is empty when the client refuses the request.
    OwnedLayout Create(const LayoutRequest& request) {
        return {client_->CreateLayout(request), LayoutDeleter{client_}};
    }

    // Every mip, slice, plane and sample, as a rectangle over all its elements.
    std::vector<LayoutRectangle> Subresources(const SurfaceLayout& layout) {
        // The position in this list also serves as the seed of a subresource's bytes, so the order
        // has to be the same for writing and reading. The last mip is included: a maxLod of 5
        // means six mips.
        std::vector<LayoutRectangle> all;
        for (uint32_t plane = 0; plane < layout.request.planeCount; ++plane)
            for (uint32_t mip = 0; mip <= layout.request.maxLod; ++mip)
                for (uint32_t slice = 0; slice < SlicesOf(layout.request, mip); ++slice) {
                    // Asks once for all samples, since the place does not depend on them; it
                    // supplies the size of the rectangle, which starts at 0, 0.
                    const SubresourcePlace place = client_->PlaceSubresource(layout, mip, slice, plane);
                    for (uint32_t sample = 0; sample < layout.request.sampleCount; ++sample)
                        all.push_back({mip, slice, plane, sample, 0, 0, place.rowBytes, place.rows});
                }
        return all;
    }
};

// Rows vary one trait or a few at a time: type, tiling, size of elements, blocks, planes, samples.
// Fields that a row leaves out keep their defaults. A new row is picked up by both tests that walk
// the table, the second of which passes over tiled layouts.
const struct {
    const char* name;
    LayoutRequest request;
} kSurfaces[] = {
    {"linear buffer", {.width = 1000}},
    {"control data in a buffer", {.usage = MemoryUsage::Auxiliary, .width = 1000}},
    {"1D array with mips",
     With(Texture(LayoutType::Texture1D, 37, 1, 8), [](auto& r) { r.maxLod = 5, r.arraySize = 3; })},
    {"tiled 2D array with mips",
     With(Texture(LayoutType::Texture2D, 50, 70, 4), [](auto& r) { r.maxLod = 6, r.arraySize = 3; })},
    {"linear 2D with mips",
     With(Texture(LayoutType::Texture2D, 50, 70, 4, {LayoutFlag::Linear}), [](auto& r) { r.maxLod = 6; })},
    {"elements of 12 bytes", Texture(LayoutType::Texture2D, 33, 20, 12)},
    {"shown surface", Texture(LayoutType::Texture2D, 200, 30, 4, {LayoutFlag::Primary})},
    {"stencil", Texture(LayoutType::Texture2D, 200, 30, 1, {LayoutFlag::Stencil})},
    {"compressed blocks",
     With(Texture(LayoutType::Texture2D, 60, 36, 16), [](auto& r) { r.maxLod = 5, r.blockWidth = r.blockHeight = 4; })},
    {"volume with mips", With(Texture(LayoutType::Texture3D, 20, 18, 2), [](auto& r) { r.depth = 9, r.maxLod = 4; })},
    {"linear volume",
     With(Texture(LayoutType::Texture3D, 20, 18, 2, {LayoutFlag::Linear}), [](auto& r) { r.depth = 9, r.maxLod = 4; })},
    {"cubes", With(Texture(LayoutType::Cube, 32, 32, 4), [](auto& r) { r.arraySize = 2, r.maxLod = 5; })},
    {"tiled resource with mips", With(Texture(LayoutType::Texture2D, 300, 200, 4, {LayoutFlag::TiledResource}),
                                      [](auto& r) { r.maxLod = 8, r.arraySize = 2; })},
    {"tiled resource of blocks", With(Texture(LayoutType::Texture2D, 1030, 70, 8, {LayoutFlag::TiledResource}),
                                      [](auto& r) { r.maxLod = 10, r.blockWidth = r.blockHeight = 4; })},
    {"tiled volume", With(Texture(LayoutType::Texture3D, 70, 40, 1, {LayoutFlag::TiledResource}),
                          [](auto& r) { r.depth = 35, r.maxLod = 6; })},
    {"tiled resource with samples", With(Texture(LayoutType::Texture2D, 70, 65, 4, {LayoutFlag::TiledResource}),
                                         [](auto& r) { r.arraySize = 2, r.sampleCount = 4; })},
    {"linear video planes", With(Texture(LayoutType::Texture2D, 64, 38, 1, {LayoutFlag::Linear}),
                                 [](auto& r) { r.planeCount = 2, r.arraySize = 2; })},
    {"tiled video planes",
     With(Texture(LayoutType::Texture2D, 64, 38, 2), [](auto& r) { r.planeCount = 2, r.arraySize = 2; })},
    {"multisampled array",
     With(Texture(LayoutType::Texture2D, 50, 30, 8), [](auto& r) { r.sampleCount = 4, r.arraySize = 2; })},
    {"hierarchical depth", With(Texture(LayoutType::Texture2D, 300, 200, 1, {LayoutFlag::HierarchicalDepth}),
                                [](auto& r) { r.maxLod = 3, r.arraySize = 2; })},
};

// Fills every subresource with its own bytes, then reads all back: an overlap, or a place that writing and reading see
// differently, changes some.
TEST_F(SurfaceLayoutTest, EverySubresourceKeepsItsBytes) {
    for (const auto& surface : kSurfaces) {
        SCOPED_TRACE(surface.name);
        const OwnedLayout layout = Create(surface.request);
        ASSERT_TRUE(layout);
        // Exactly as large as the layout claims, with no spare room behind it.
        std::vector<std::byte> memory(layout->SurfaceSize());
        const auto subresources = Subresources(*layout);
        // Computes the bytes again from index and size instead of storing them, so that writing
        // and reading agree without a second copy. Rows lie tightly packed, rowBytes apart.
        const auto contents = [](size_t index, const LayoutRectangle& r) {
            return Pattern(size_t{r.rowBytes} * r.rows, index);
        };
        // All writes come before the first read; checking each one at once would miss a later
        // write that lands on an earlier subresource.
        for (size_t i = 0; i < subresources.size(); ++i)
            ASSERT_TRUE(client_->WriteRows(*layout, memory.data(), subresources[i], contents(i, subresources[i]).data(),
                                           subresources[i].rowBytes));
        for (size_t i = 0; i < subresources.size(); ++i) {
            const LayoutRectangle& r = subresources[i];
            ByteVector read(size_t{r.rowBytes} * r.rows);
            ASSERT_TRUE(client_->ReadRows(*layout, memory.data(), r, read.data(), r.rowBytes));
            // Stops at the first difference, as one misplaced subresource would spoil others too.
            ASSERT_EQ(read, contents(i, r)) << "mip " << r.mip << " slice " << r.slice << " plane " << r.plane;
        }
    }
}

TEST_F(SurfaceLayoutTest, LinearRowsLieWhereThePlaceSays) {
    for (const auto& surface : kSurfaces) {
        const OwnedLayout layout = Create(surface.request);
        ASSERT_TRUE(layout);
        // Only linear surfaces keep a row in one piece; in a tiled one, offset and pitch do not
        // lead to its bytes.
        if (!layout->IsLinear()) continue;
        SCOPED_TRACE(surface.name);
        // The whole memory holds a pattern, padding included, so a row read from a wrong place
        // most likely shows other bytes.
        const ByteVector memory = Pattern(layout->SurfaceSize(), 1);
        for (const LayoutRectangle& r : Subresources(*layout)) {
            const SubresourcePlace first = client_->PlaceSubresource(*layout, r.mip, 0, r.plane);
            const SubresourcePlace place = client_->PlaceSubresource(*layout, r.mip, r.slice, r.plane);
            // Slices of a mip lie at equal steps from slice 0, also when they are the layers of a
            // volume.
            EXPECT_EQ(place.offset, first.offset + r.slice * first.slicePitch);
            ByteVector read(size_t{r.rowBytes} * r.rows);
            ASSERT_TRUE(client_->ReadRows(*layout, memory.data(), r, read.data(), r.rowBytes));
            // The same row is found in two ways: rowBytes apart in the packed copy, rowPitch apart
            // in memory, where padding may follow each row.
            for (uint32_t y = 0; y < r.rows; ++y)
                ASSERT_EQ(std::memcmp(&read[size_t{y} * r.rowBytes], &memory[place.offset + size_t{y} * place.rowPitch],
                                      r.rowBytes),
                          0);
        }
    }
}

// Writes a whole surface, then a rectangle within it, and expects the bytes around the rectangle
// to stay.
TEST_F(SurfaceLayoutTest, PartsOfASurfaceAreCopiedAlone) {
    const OwnedLayout layout = Create(Texture(LayoutType::Texture2D, 100, 80, 4));
    // A row has 100 elements of 4 bytes, hence 400 bytes. The array called whole is a plain,
    // untiled copy of what the surface should hold.
    ByteVector memory(layout->SurfaceSize()), whole = Pattern(400 * 80, 1);
    const ByteVector part(37 * 30, 0xEE);
    const LayoutRectangle all{.rowBytes = 400, .rows = 80};
    // Here x and rowBytes count bytes, not elements: 121 to 157, which starts and ends in the
    // middle of an element. The rows are 25 to 54.
    const LayoutRectangle inside{.x = 121, .y = 25, .rowBytes = 37, .rows = 30};  // over borders of tiles and columns
    ASSERT_TRUE(client_->WriteRows(*layout, memory.data(), all, whole.data(), 400));
    ASSERT_TRUE(client_->WriteRows(*layout, memory.data(), inside, part.data(), 37));
    // Makes the same change to the plain copy; its first byte is 25 * 400 + 121 = 10121.
    for (uint32_t y = 0; y < 30; ++y) std::fill_n(&whole[(25 + y) * 400 + 121], 37, uint8_t{0xEE});

    ByteVector read(whole.size());
    ASSERT_TRUE(client_->ReadRows(*layout, memory.data(), all, read.data(), 400));
    EXPECT_EQ(read, whole);
    // Each is outside in one way: 364 + 37 = 401 goes one byte past the row, row 80 follows the
    // last one, 79, and this surface has neither a mip 1 nor a slice 1.
    for (const LayoutRectangle& outside :
         {LayoutRectangle{.x = 364, .rowBytes = 37, .rows = 1}, LayoutRectangle{.y = 80, .rowBytes = 4, .rows = 1},
          LayoutRectangle{.mip = 1, .rowBytes = 4, .rows = 1}, LayoutRectangle{.slice = 1, .rowBytes = 4, .rows = 1}})
        EXPECT_FALSE(client_->ReadRows(*layout, memory.data(), outside, read.data(), 400));
}

TEST_F(SurfaceLayoutTest, SizesFollowFromTheTiling) {
    // An example is the texture of 33 by 33 elements of 4 bytes, with 132 bytes to a row. Tiled,
    // its pitch grows to 256 and its 36 rows take up 64, so 256 * 64 = 16384 bytes. Linear, the
    // pitch is 192 and the size 192 * 36 = 6912.
    const struct {
        LayoutRequest request;
        TileMode tileMode;
        // The pitch is in bytes. The rows of a slice include its smaller mips: the volume of 64
        // rows has 96, room for 64 and 32.
        uint32_t rowPitch, sliceRows;
        // The allocation is rounded up from the size: 100 bytes become 4096, 6912 become 8192, and
        // 65537 become 131072.
        uint64_t size, allocationSize;
    } cases[] = {
        {{.width = 100}, TileMode::Linear, 100, 1, 100, 4096},
        {{.width = 65537}, TileMode::Linear, 65537, 1, 65537, 131072},
        {Texture(LayoutType::Texture2D, 256, 256, 4), TileMode::TileY, 1024, 256, 262144, 262144},
        {Texture(LayoutType::Texture2D, 33, 33, 4), TileMode::TileY, 256, 36, 256 * 64, 256 * 64},
        {Texture(LayoutType::Texture2D, 33, 33, 4, {LayoutFlag::Linear}), TileMode::Linear, 192, 36, 192 * 36, 8192},
        {Texture(LayoutType::Texture2D, 1920, 1080, 4, {LayoutFlag::Primary}), TileMode::TileX, 7680, 1080, 7680 * 1080,
         0x7F0000},
        {With(Texture(LayoutType::Texture2D, 64, 64, 4), [](auto& r) { r.sampleCount = 4; }), TileMode::TileY, 256, 64,
         256 * 64 * 4, 65536},
        {With(Texture(LayoutType::Texture3D, 64, 64, 4), [](auto& r) { r.depth = 8, r.maxLod = 1; }), TileMode::TileY,
         256, 96, 256 * 96 * 8, 196608},
        {Texture(LayoutType::Texture2D, 256, 256, 1, {LayoutFlag::HierarchicalDepth}), TileMode::TileY, 128, 64, 8192,
         8192},
    };
    for (const auto& c : cases) {
        // Names the row by its index, as the cases have no names.
        SCOPED_TRACE(&c - cases);
        const OwnedLayout layout = Create(c.request);
        ASSERT_TRUE(layout);
        EXPECT_EQ(layout->tileMode, c.tileMode);
        EXPECT_EQ(layout->rowPitch, c.rowPitch);
        EXPECT_EQ(layout->sliceRows, c.sliceRows);
        EXPECT_EQ(layout->SurfaceSize(), c.size);
        EXPECT_EQ(layout->AllocationSize(), c.allocationSize);
    }
}

TEST_F(SurfaceLayoutTest, ImpossibleSurfacesAreRefused) {
    // Valid by itself, so each refusal below comes from what is changed. A size of 64 has mips 0
    // to 6, for example, and a maxLod of 7 asks for one too many.
    const LayoutRequest texture = Texture(LayoutType::Texture2D, 64, 64, 4);
    // Some rows are wrong only in combination: four samples are accepted elsewhere, and so are
    // mips, but not both at once. Others go just past a limit, like a width of 16385, or would
    // overflow a product, like an arraySize of 0xFFFFFFFF.
    const LayoutRequest refused[] = {
        {.width = 0},
        {.width = uint64_t{1} << 32},
        Texture(LayoutType::Texture2D, 16385, 1, 4),
        Texture(LayoutType::Texture2D, 64, 0, 4),
        Texture(LayoutType::Texture3D, 4096, 64, 4),
        Texture(LayoutType::Texture2D, 64, 64, 0),
        With(texture, [](auto& r) { r.maxLod = 7; }),
        With(texture, [](auto& r) { r.sampleCount = 3; }),
        With(texture, [](auto& r) { r.sampleCount = 4, r.maxLod = 1; }),
        With(texture, [](auto& r) { r.arraySize = 0xFFFFFFFF; }),
        With(texture, [](auto& r) { r.blockWidth = 0; }),
        With(texture, [](auto& r) { r.type = LayoutType{5}; }),
    };
    for (const LayoutRequest& request : refused) EXPECT_FALSE(Create(request)) << &request - refused;
}

TEST_F(SurfaceLayoutTest, AnotherProcessRestoresTheSameLayoutAndNothingForged) {
    // A cube with auxiliary data inside its allocation, so that the fields for that data are
    // filled and can be tampered with below.
    LayoutRequest request =
        Texture(LayoutType::Cube, 64, 64, 4, {LayoutFlag::RenderTarget, LayoutFlag::AuxiliaryInside});
    request.maxLod = 6;
    const OwnedLayout layout = Create(request);
    ASSERT_TRUE(layout);
    // The auxiliary data begins behind the main surface and so cannot overlap it.
    EXPECT_GE(layout->auxiliaryOffset, layout->mainSize);
    EXPECT_GT(layout->auxiliarySize, 0u);

    // Hands over plain bytes and their number, as they would arrive from elsewhere; the result is
    // a separate object with its own owner.
    const OwnedLayout restored{client_->RestoreLayout(layout.get(), sizeof *layout), LayoutDeleter{client_}};
    ASSERT_TRUE(restored);
    // Compares every byte of the structure, not just chosen fields.
    EXPECT_EQ(std::memcmp(restored.get(), layout.get(), sizeof *layout), 0);

    // Copies the structure out; the layout it came from is destroyed at the end of this line.
    SurfaceLayout buffer = *Create({.width = 100});
    buffer.request.elementBytes = 16;  // would let rows be copied far beyond its end
    EXPECT_FALSE(client_->RestoreLayout(&buffer, sizeof buffer));
    EXPECT_FALSE(client_->RestoreLayout(nullptr, sizeof *layout));
    // One byte short is already refused, although the pointer is good.
    EXPECT_FALSE(client_->RestoreLayout(layout.get(), sizeof *layout - 1));
    // A copy as 32-bit words, so that the loop can damage any field without knowing its type.
    std::array<uint32_t, sizeof(SurfaceLayout) / 4> words = std::bit_cast<decltype(words)>(*layout);
    // Begins at tileMode and leaves alone whatever lies before it in the structure.
    for (size_t word = offsetof(SurfaceLayout, tileMode) / 4; word < words.size(); ++word) {
        // Flips bit 6 of one word. The same operation after the check puts it back, so each turn
        // differs from the real layout in a single bit.
        words[word] ^= 0x40;
        EXPECT_FALSE(client_->RestoreLayout(words.data(), sizeof words)) << word;
        words[word] ^= 0x40;
    }
}

}  // namespace
