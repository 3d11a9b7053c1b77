// What resources hold: textures of every kind, and the way to their rows through maps.
#pragma once

#include "tests/bytes.h"
#include "tests/device_test.h"
#include "tests/resource_flags.h"

#include <cstring>
#include <vector>

// --- rows ----------------------------------------------------------------------------------------------------------

// The rows of a subresource, or of a box in it, without gaps. A buffer is one row.
struct Rows {
    uint32_t bytes;
    uint32_t count = 1;
    uint32_t slices = 1;

    uint32_t SliceBytes() const { return bytes * count; }
    size_t Size() const { return size_t{SliceBytes()} * slices; }
};

template <class Copy>
void ForEachRow(const D3D10DDI_MAPPED_SUBRESOURCE& mapped, const Rows& rows, Copy copy) {
    for (uint32_t row = 0; row < rows.count * rows.slices; ++row)
        copy(static_cast<uint8_t*>(mapped.pData) + row / rows.count * size_t{mapped.DepthPitch} +
                 row % rows.count * size_t{mapped.RowPitch},
             size_t{row} * rows.bytes);
}

// Nothing when the driver doesn't map it.
inline ByteVector ReadMapped(host::Device& device, D3D10DDI_HRESOURCE resource, const Rows& rows,
                             UINT subresource = 0) {
    const auto mapped = device.Map(resource, D3D10_DDI_MAP_READ, subresource);
    if (!mapped.pData) return {};
    ByteVector contents(rows.Size());
    ForEachRow(mapped, rows, [&](uint8_t* row, size_t at) { std::memcpy(&contents[at], row, rows.bytes); });
    device.Unmap(resource, subresource);
    return contents;
}

inline void WriteMapped(host::Device& device, D3D10DDI_HRESOURCE resource, D3D10_DDI_MAP type, const Rows& rows,
                        const ByteVector& contents, UINT subresource = 0) {
    const auto mapped = device.Map(resource, type, subresource);
    if (!mapped.pData) return;
    ForEachRow(mapped, rows, [&](uint8_t* row, size_t at) { std::memcpy(row, &contents[at], rows.bytes); });
    device.Unmap(resource, subresource);
}

// --- textures ------------------------------------------------------------------------------------------------------

struct TextureCase {
    const char* name;
    host::Texture texture;
    uint32_t elementBytes = 4;
    uint32_t blockWidth = 1, blockHeight = 1;

    // All of a mip.
    D3D10_DDI_BOX BoxOf(UINT mip) const {
        const auto texels = [&](UINT size) { return static_cast<INT>(std::max(size >> mip, 1u)); };
        return {0, 0, 0, texels(texture.width), texels(texture.height), texels(texture.depth)};
    }

    Rows RowsOf(const D3D10_DDI_BOX& box) const {
        const auto elements = [](UINT texels, uint32_t block) { return (texels + block - 1) / block; };
        return {elements(box.right - box.left, blockWidth) * elementBytes, elements(box.bottom - box.top, blockHeight),
                static_cast<uint32_t>(box.back - box.front)};
    }
    Rows RowsOf(UINT subresource) const { return RowsOf(BoxOf(subresource % texture.mips)); }
};

inline std::vector<TextureCase> TexturesOfEveryKind() {
    return {
        // clang-format off
        {"1D array with mips", {.width = 37, .format = DXGI_FORMAT_R32G32_FLOAT, .bind = kSampled, .mips = 6, .slices = 3, .dimension = k1D}, 8},
        {"2D", {.width = 64, .height = 48, .bind = kSampled}},
        {"2D array with mips, immutable", {.width = 50, .height = 70, .bind = kSampled, .usage = kImmutable, .mips = 7, .slices = 3}},
        {"dynamic", {.width = 33, .height = 9, .format = DXGI_FORMAT_R8_UNORM, .bind = kSampled, .usage = kDynamic}, 1},
        {"staging, with mips", {.width = 20, .height = 30, .format = DXGI_FORMAT_R16G16B16A16_FLOAT, .usage = kStaging, .mips = 5}, 8},
        {"volume with mips", {.width = 20, .height = 18, .depth = 9, .format = DXGI_FORMAT_R16_UNORM, .bind = kSampled, .mips = 4, .dimension = k3D}, 2},
        {"staging volume", {.width = 7, .height = 5, .depth = 4, .usage = kStaging, .mips = 2, .dimension = k3D}},
        {"cubes", {.width = 16, .height = 16, .bind = kSampled, .mips = 5, .slices = 18, .dimension = kCube}},
        {"target", {.width = 100, .height = 60, .bind = kTarget | kSampled, .mips = 3, .slices = 2}},
        {"elements of 12 bytes", {.width = 40, .height = 20, .format = DXGI_FORMAT_R32G32B32_FLOAT, .bind = kSampled}, 12},
        {"elements of 16 bytes", {.width = 300, .height = 300, .format = DXGI_FORMAT_R32G32B32A32_UINT, .bind = kSampled}, 16},
        {"blocks", {.width = 60, .height = 36, .format = DXGI_FORMAT_BC1_UNORM, .bind = kSampled, .mips = 6}, 8, 4, 4},
        {"large blocks", {.width = 20, .height = 12, .format = DXGI_FORMAT_BC7_UNORM, .bind = kSampled, .mips = 5}, 16, 4, 4},
        {"pairs of texels", {.width = 30, .height = 7, .format = DXGI_FORMAT_G8R8_G8B8_UNORM, .bind = kSampled}, 4, 2},
        {"depth", {.width = 70, .height = 40, .format = DXGI_FORMAT_R32_TYPELESS, .bind = kDepth}},
        {"1D depth", {.width = 70, .format = DXGI_FORMAT_R16_TYPELESS, .bind = kDepth, .dimension = k1D}, 2},
        {"depth and stencil that are only sampled", {.width = 33, .height = 12, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kSampled, .slices = 2}},
        {"wide depth and stencil that are only sampled", {.width = 9, .height = 12, .format = DXGI_FORMAT_R32G8X24_TYPELESS, .bind = kSampled}, 8},
        // clang-format on
    };
}
