#include "tests/host/companions/layout_library.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>
#include <string>
#include <vector>

namespace {

struct LayoutDeleter {
    SurfaceLayoutClient* client;
    void operator()(SurfaceLayout* layout) const { client->DestroyLayout(layout); }
};
using OwnedLayout = std::unique_ptr<SurfaceLayout, LayoutDeleter>;

constexpr LayoutFormat kAnyFormat = LayoutFormat::FirstDxgi;

LayoutRequest Texture(LayoutType type, uint32_t width, uint32_t height, uint32_t elementBytes, LayoutFlags flags = {}) {
    LayoutRequest request{.type = type, .format = kAnyFormat, .flags = flags, .width = width, .height = height};
    request.elementBytes = elementBytes;
    return request;
}

LayoutRequest With(LayoutRequest request, auto change) {
    change(request);
    return request;
}

uint32_t SlicesOf(const LayoutRequest& request, uint32_t mip) {
    if (request.type == LayoutType::Texture3D) return std::max(request.depth >> mip, 1u);
    return request.arraySize * (request.type == LayoutType::Cube ? 6 : 1);
}

class SurfaceLayoutTest : public LayoutLibrary {
protected:
    OwnedLayout Create(const LayoutRequest& request) {
        return {client_->CreateLayout(request), LayoutDeleter{client_}};
    }

    // Every mip, slice and plane, as a rectangle over all its elements.
    std::vector<LayoutRectangle> Subresources(const SurfaceLayout& layout) {
        std::vector<LayoutRectangle> all;
        for (uint32_t plane = 0; plane < layout.request.planeCount; ++plane)
            for (uint32_t mip = 0; mip <= layout.request.maxLod; ++mip)
                for (uint32_t slice = 0; slice < SlicesOf(layout.request, mip); ++slice) {
                    const SubresourcePlace place = client_->PlaceSubresource(layout, mip, slice, plane);
                    all.push_back({mip, slice, plane, 0, 0, place.rowBytes, place.rows});
                }
        return all;
    }
};

const struct {
    const char* name;
    LayoutRequest request;
} kSurfaces[] = {
    {"linear buffer", {.width = 1000}},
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
    {"cubes", With(Texture(LayoutType::Cube, 32, 32, 4), [](auto& r) { r.arraySize = 2, r.maxLod = 5; })},
    {"linear video planes", With(Texture(LayoutType::Texture2D, 64, 38, 1, {LayoutFlag::Linear}),
                                 [](auto& r) { r.planeCount = 2, r.arraySize = 2; })},
    {"tiled video planes",
     With(Texture(LayoutType::Texture2D, 64, 38, 2), [](auto& r) { r.planeCount = 2, r.arraySize = 2; })},
    {"hierarchical depth", With(Texture(LayoutType::Texture2D, 300, 200, 1, {LayoutFlag::HierarchicalDepth}),
                                [](auto& r) { r.maxLod = 3, r.arraySize = 2, r.sampleCount = 1; })},
};

// Fills every subresource with its own bytes, then reads all back: an overlap, or a place that writing and reading see
// differently, changes some.
TEST_F(SurfaceLayoutTest, EverySubresourceKeepsItsBytes) {
    for (const auto& surface : kSurfaces) {
        SCOPED_TRACE(surface.name);
        const OwnedLayout layout = Create(surface.request);
        ASSERT_TRUE(layout);
        std::vector<std::byte> memory(layout->SurfaceSize());
        const auto subresources = Subresources(*layout);
        const auto contents = [](size_t index, const LayoutRectangle& r) {
            std::vector<uint8_t> bytes(size_t{r.rowBytes} * r.rows);
            for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>((i * 31 + index * 7) % 251);
            return bytes;
        };
        for (size_t i = 0; i < subresources.size(); ++i)
            ASSERT_TRUE(client_->WriteRows(*layout, memory.data(), subresources[i], contents(i, subresources[i]).data(),
                                           subresources[i].rowBytes));
        for (size_t i = 0; i < subresources.size(); ++i) {
            const LayoutRectangle& r = subresources[i];
            std::vector<uint8_t> read(size_t{r.rowBytes} * r.rows);
            ASSERT_TRUE(client_->ReadRows(*layout, memory.data(), r, read.data(), r.rowBytes));
            ASSERT_EQ(read, contents(i, r)) << "mip " << r.mip << " slice " << r.slice << " plane " << r.plane;
        }
    }
}

TEST_F(SurfaceLayoutTest, LinearRowsLieWhereThePlaceSays) {
    for (const auto& surface : kSurfaces) {
        const OwnedLayout layout = Create(surface.request);
        ASSERT_TRUE(layout);
        if (!layout->IsLinear()) continue;
        SCOPED_TRACE(surface.name);
        std::vector<uint8_t> memory(layout->SurfaceSize());
        std::iota(memory.begin(), memory.end(), uint8_t{});
        for (const LayoutRectangle& r : Subresources(*layout)) {
            const SubresourcePlace place = client_->PlaceSubresource(*layout, r.mip, r.slice, r.plane);
            std::vector<uint8_t> read(size_t{r.rowBytes} * r.rows);
            ASSERT_TRUE(client_->ReadRows(*layout, memory.data(), r, read.data(), r.rowBytes));
            for (uint32_t y = 0; y < r.rows; ++y)
                ASSERT_EQ(std::memcmp(&read[size_t{y} * r.rowBytes], &memory[place.offset + size_t{y} * place.rowPitch],
                                      r.rowBytes),
                          0);
        }
    }
}

}  // namespace
