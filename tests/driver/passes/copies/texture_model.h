// A texture and what it should hold, in plain arrays of elements.
#pragma once

#include "tests/resource_contents.h"

struct Position {
    uint32_t x, y, z;  // elements
};
struct Region {
    UINT subresource;
    Position first, size;
};

// Pairs a driver texture with the bytes it should hold. Update changes both, unless told to hold
// the model back; ExpectContents reads the texture and compares. Work done directly on the device
// must be mirrored by hand through Contents.
class TextureModel {
public:
    // handle is declared first and so initialised first, which is why it is created from the
    // arguments and not from device_ and kind_.
    TextureModel(host::Device& device, const TextureCase& description)
        : handle(device.Create(description.texture)), device_(device), kind_(description) {
        for (UINT i = 0; i < Subresources(); ++i) contents_.push_back(ByteVector(RowsOf(i).Size()));
    }

    const host::Texture& Texture() const { return kind_.texture; }
    const char* Name() const { return kind_.name; }
    uint32_t ElementBytes() const { return kind_.elementBytes; }
    // Whether one can be copied to the other as a whole.
    bool IsLike(const TextureModel& other) const {
        // Formats may differ as long as an element has the same bytes and block width; bind flags
        // don't count either.
        const auto shapeOf = [](const TextureCase& kind) {
            const host::Texture& texture = kind.texture;
            return std::tuple(texture.width, texture.height, texture.depth, texture.mips, texture.slices,
                              texture.samples, texture.dimension, kind.elementBytes, kind.blockWidth);
        };
        return shapeOf(kind_) == shapeOf(other.kind_);
    }
    UINT Subresources() const { return Texture().mips * Texture().slices; }

    // Half as many rows for the colour differences follow those of the brightness.
    bool IsPlanar() const {
        const DXGI_FORMAT format = Texture().format;
        return format == DXGI_FORMAT_NV12 || format == DXGI_FORMAT_P010 || format == DXGI_FORMAT_P016;
    }
    Rows RowsOf(UINT subresource) const { return WithAllPlanes(kind_.RowsOf(subresource)); }
    // Leaves out the rows of a second plane, unlike RowsOf, so for planar formats y counts the
    // brightness rows only.
    Position SizeOf(UINT subresource) const {
        const Rows rows = kind_.RowsOf(subresource);
        return {rows.bytes / kind_.elementBytes, rows.count, rows.slices};
    }

    // The last elements may stand out over the edge.
    D3D10_DDI_BOX BoxOf(const Region& region) const {
        const auto& [subresource, first, size] = region;
        // The modulo turns the subresource into its mip, as all slices share one size. Right and
        // bottom are cut to the mip: with blocks of 4, a width of 50 takes 13 elements, which end
        // at 52 and are cut to 50.
        const D3D10_DDI_BOX all = kind_.BoxOf(subresource % Texture().mips), corner = CornerOf(first);
        const D3D10_DDI_BOX end = CornerOf({first.x + size.x, first.y + size.y, first.z + size.z});
        return {corner.left, corner.top, corner.front, std::min(end.left, all.right), std::min(end.top, all.bottom),
                end.front};
    }
    D3D10_DDI_BOX CornerOf(const Position& first) const {
        return {static_cast<INT>(first.x * kind_.blockWidth), static_cast<INT>(first.y * kind_.blockHeight),
                static_cast<INT>(first.z)};
    }

    // Rows lie without padding, and a slice spans the rows of all planes, so at.y may also point
    // into the second plane. Nothing checks the position against the size.
    uint8_t* At(UINT subresource, const Position& at) {
        const Rows rows = RowsOf(subresource);
        return &contents_[subresource][(size_t{at.z} * rows.count + at.y) * rows.bytes + at.x * kind_.elementBytes];
    }
    ByteVector& Contents(UINT subresource) { return contents_[subresource]; }
    ByteVector Read(const Region& region) {
        ByteVector rows;
        ForEachRow(region, [&](uint8_t* row, size_t bytes) { rows.insert(rows.end(), row, row + bytes); });
        return rows;
    }
    // Takes rows in the order in which Read returns them. The buffer must hold every byte that
    // ForEachRow visits, as its length isn't checked.
    void Write(const Region& region, const ByteVector& rows) {
        const uint8_t* next = rows.data();
        ForEachRow(region,
                   [&](uint8_t* row, size_t bytes) { std::copy_n(std::exchange(next, next + bytes), bytes, row); });
    }

    // Unused bits are 0, since nobody keeps them.
    ByteVector PatternFor(const Rows& rows, uint32_t seed) const {
        ByteVector pattern = Pattern(rows.Size(), seed);
        if (Texture().format != DXGI_FORMAT_R32G8X24_TYPELESS) return pattern;
        // An element has 8 bytes: 4 of depth, 1 of stencil, then 3 unused. Bytes 5, 6 and 7 are
        // the ones cleared.
        for (size_t i = 0; i < pattern.size(); ++i)
            if (i % 8 > 4) pattern[i] = 0;
        return pattern;
    }
    // What the application sends is the same as what the model gets.
    void Update(const Region& region, uint32_t seed, bool isHeldBack = false) {
        const D3D10_DDI_BOX box = BoxOf(region);
        const Rows rows = WithAllPlanes(kind_.RowsOf(box));
        const ByteVector contents = PatternFor(rows, seed);
        device_.Update(handle, contents.data(), rows.bytes, rows.SliceBytes(), region.subresource, &box);
        // When held back, the driver gets the data but the model keeps its old contents, so the
        // caller can settle later what to expect.
        if (!isHeldBack) Write(region, contents);
    }

    void ExpectContents(UINT subresource) {
        const Rows rows = RowsOf(subresource);
        const ByteVector found = ReadMapped(device_, handle, rows, subresource);
        const ByteVector& expected = contents_[subresource];
        // Without this, contents that are too short but match as far as they go would pass, since
        // the mismatch would then be at found.size().
        ASSERT_EQ(found.size(), expected.size());
        // A byte offset, equal to the size if nothing differs. With rows of 200 bytes and elements
        // of 4, offset 410 is reported as element 2 of row 2.
        const size_t at = std::ranges::mismatch(found, expected).in1 - found.begin();
        ASSERT_EQ(at, found.size()) << kind_.name << ", format " << Texture().format << ", " << Texture().width << "x"
                                    << Texture().height << "x" << Texture().depth << ", subresource " << subresource
                                    << ", element " << at % rows.bytes / kind_.elementBytes << " of row "
                                    << at / rows.bytes;
    }

    const D3D10DDI_HRESOURCE handle;

private:
    Rows WithAllPlanes(Rows rows) const {
        // 32 rows of brightness become 48.
        if (IsPlanar()) rows.count += rows.count / 2;
        return rows;
    }
    template <class Visit>
    void ForEachRow(const Region& region, Visit visit) {
        const auto& [subresource, first, size] = region;
        const size_t bytes = size_t{size.x} * kind_.elementBytes;
        for (uint32_t z = 0; z < size.z; ++z)
            for (uint32_t y = 0; y < size.y; ++y) visit(At(subresource, {first.x, first.y + y, first.z + z}), bytes);
        // The second plane starts below all brightness rows and has half as many. In a texture of
        // 32 rows, a region from row 8 with 16 rows also covers rows 36 to 43, which makes the 24
        // rows that WithAllPlanes gives for it.
        const uint32_t secondPlane = SizeOf(subresource).y + first.y / 2;
        for (uint32_t y = 0; IsPlanar() && y < size.y / 2; ++y)
            visit(At(subresource, {first.x, secondPlane + y, 0}), bytes);
    }

    // Must outlive the model.
    host::Device& device_;
    TextureCase kind_;
    std::vector<ByteVector> contents_;
};
