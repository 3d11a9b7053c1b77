// Clears of unordered-access views against a model that keeps every texel.
#include "tests/driver/passes/clears/format_cases.h"
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

#include <random>

namespace {

// Clears random parts of textures and buffers through unordered-access views and compares the
// result with a model in plain memory, next to fixed cases for the conversion of formats. Every
// random choice comes from one generator in the fixture, whose seed is traced with each failure so
// that a run can be traced back to it. The random tests write the number of the step, so a wrong
// texel tells which clear it kept.
class AccessClears : public DeviceTest {
protected:
    // The end has to be at least 1, since 0 would wrap around to the full range.
    uint32_t Below(uint32_t end) { return std::uniform_int_distribution<uint32_t>(0, end - 1)(random_); }

    // Has to stay ahead of the trace and the generator: members are initialized in the order of
    // their declaration, and both read the seed.
    const uint32_t seed_ = RandomSeed();
    const testing::ScopedTrace trace_{__FILE__, __LINE__, testing::Message() << "seed " << seed_};
    std::mt19937 random_{seed_};
};
ON_BOTH_FAMILIES(AccessClears);

TEST_P(AccessClears, WriteEveryFormat) {
    ExpectEveryFormat(device, {.width = 21, .height = 5}, kAccessed,
                      [&](D3D10DDI_HRESOURCE texture, const Color& color) {
                          const auto view = device.Create(host::UnorderedAccessView{texture});
                          device.ClearUnorderedAccessViewFloat(view, color.data());
                          // The mapping is what matters, and the bytes read are dropped. Without
                          // it the clear would still be owed when ExpectEveryFormat looks at the
                          // memory, as Finish doesn't bring it out.
                          ReadMapped(device, texture, {4});  // it would wait
                          device.Destroy(view);
                      });
}

// Integers are the channels' bits, whatever those mean.
TEST_P(AccessClears, PutBitsIntoEveryFormat) {
    struct Case {
        DXGI_FORMAT format;
        std::array<UINT, 4> values;
        ByteVector texel;
    };
    // Values are cut to the channel's low bits and not clamped: 0x101 in eight bits is 1. Packed
    // formats place them by channel, so for B5G6R5 the values 1, 2, 3 give 1 << 11 | 2 << 5 | 3 =
    // 0x0843, stored as 0x43, 0x08.
    const Case cases[] = {
        {DXGI_FORMAT_R8G8B8A8_UNORM, {0x101, 2, 3, 4}, {1, 2, 3, 4}},
        {DXGI_FORMAT_R32G32_FLOAT, {0x04030201, 0x08070605, 9, 9}, {1, 2, 3, 4, 5, 6, 7, 8}},
        {DXGI_FORMAT_R16_SNORM, {0x80201, 0, 0, 0}, {1, 2}},
        {DXGI_FORMAT_R11G11B10_FLOAT, {0x801, 1, 1, 0}, {0x01, 0x08, 0x40, 0x00}},
        {DXGI_FORMAT_A8_UNORM, {1, 2, 3, 0x104}, {4}},
        {DXGI_FORMAT_B5G6R5_UNORM, {1, 2, 3, 4}, {0x43, 0x08}},
        {DXGI_FORMAT_B5G5R5A1_UNORM, {1, 2, 3, 1}, {0x43, 0x84}},
        {DXGI_FORMAT_B4G4R4A4_UNORM, {1, 2, 3, 4}, {0x23, 0x41}},
    };
    for (const auto& [format, values, texel] : cases) {
        SCOPED_TRACE(testing::Message() << "format " << format);
        const auto texture = device.Create(host::Texture{.width = 1, .format = format, .bind = kAccessed});
        device.ClearUnorderedAccessViewUint(device.Create(host::UnorderedAccessView{texture}), values.data());
        EXPECT_EQ(ReadMapped(device, texture, {static_cast<uint32_t>(texel.size())}), texel);
    }
}

TEST_P(AccessClears, KeepToTheirPartOfATexture) {
    constexpr UINT kMips = 3;
    const host::Texture shapes[] = {
        {.width = 40, .height = 30, .mips = kMips, .slices = 4},
        {.width = 40, .height = 30, .depth = 16, .mips = kMips, .dimension = k3D},
        {.width = 40, .mips = kMips, .slices = 4, .dimension = k1D},
    };
    for (host::Texture shape : shapes) {
        SCOPED_TRACE(testing::Message() << "dimension " << shape.dimension);
        shape.format = DXGI_FORMAT_R32_UINT;
        shape.bind = kAccessed;
        const TextureCase kind{"", shape};
        const auto texture = device.Create(shape);
        std::vector<std::vector<uint32_t>> model;
        // Zeros stand for texels never cleared, which is why the steps below count from 1.
        for (UINT i = 0; i < kMips * shape.slices; ++i) model.emplace_back(kind.RowsOf(i).Size() / 4);

        for (UINT step = 1; step <= 30; ++step) {
            // A volume has fewer slices in smaller mips, here 16, 8 and 4, while an array keeps
            // its number in every mip.
            const UINT mip = Below(kMips), slices = std::max(shape.slices, shape.depth >> mip), first = Below(slices);
            const host::UnorderedAccessView view{
                .resource = texture, .mip = mip, .first = first, .count = 1 + Below(slices - first)};
            const auto handle = device.Create(view);
            const D3D10_DDI_BOX all = kind.BoxOf(mip);
            D3D10_DDI_RECT area{0, 0, all.right, all.bottom};
            if (Below(2)) {
                // Edges run from -5 to 44, so rectangles can stick out of the 40 by 30 texels,
                // miss them, or have their edges in reverse order.
                const auto edge = [&] { return static_cast<INT>(Below(50)) - 5; };
                area = {edge(), edge(), edge(), edge()};
                // Small whole numbers are exact as floats, so both kinds of clear store the same
                // integer. The nines belong to channels that R32_UINT lacks and must not appear.
                const Color color = {static_cast<float>(step), 9, 9, 9};
                device.ClearView(D3D11DDI_HT_UNORDEREDACCESSVIEW, handle.pDrvPrivate, color.data(), &area, 1);
            } else {
                device.ClearUnorderedAccessViewUint(handle, std::array{step, 9u, 9u, 9u}.data());
            }
            // The view goes before anything reads the texture, so a clear that is still owed must
            // not depend on it.
            device.Destroy(handle);
            for (UINT slice = first; slice < first + view.count; ++slice) {
                const bool isVolume = shape.dimension == k3D;
                // An array has a model for each slice and mip, a volume one for each mip with its
                // slices one after another.
                auto& texels = model[isVolume ? mip : slice * kMips + mip];
                const size_t start = isVolume ? size_t{slice} * all.right * all.bottom : 0;
                // Cutting the area to the mip also covers the odd rectangles: with edges that are
                // equal or reversed the loops don't run, and the clear must write nothing either.
                for (INT y = std::max(area.top, 0); y < std::min(area.bottom, all.bottom); ++y)
                    for (INT x = std::max(area.left, 0); x < std::min(area.right, all.right); ++x)
                        texels[start + y * all.right + x] = step;
            }
        }
        for (UINT i = 0; i < model.size(); ++i) {
            const ByteVector bytes = ReadMapped(device, texture, kind.RowsOf(i), i);
            // The sizes have to agree first, as the comparison reads that many bytes from both
            // sides.
            ASSERT_EQ(bytes.size(), model[i].size() * 4);
            ASSERT_EQ(std::memcmp(bytes.data(), model[i].data(), bytes.size()), 0) << "subresource " << i;
        }
    }
}

// Buffers may have more elements than a surface has columns.
TEST_P(AccessClears, FillBuffersOfEveryKind) {
    constexpr uint32_t kCount = 100'003;
    struct Kind {
        DXGI_FORMAT format;
        UINT misc, stride, flags;
        uint32_t elementDwords;  // of the view
    };
    constexpr Kind kKinds[] = {
        {DXGI_FORMAT_R32_UINT, 0, 0, 0, 1},
        {DXGI_FORMAT_R32_TYPELESS, D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS, 0, D3D11_DDI_BUFFER_UAV_FLAG_RAW, 1},
        {DXGI_FORMAT_UNKNOWN, D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED, 12, 0, 3},
    };
    for (const auto& [format, misc, stride, flags, elementDwords] : kKinds) {
        SCOPED_TRACE(testing::Message() << "format " << format << ", stride " << stride);
        const uint32_t dwords = kCount * elementDwords;
        const auto buffer =
            device.Create(host::Buffer{.size = dwords * 4, .bind = kAccessed, .misc = misc, .stride = stride});
        std::vector<uint32_t> model(dwords);
        for (UINT step = 1; step <= 10; ++step) {
            // The first step always begins at element 0, and later ones anywhere, with a count
            // that stays inside the buffer.
            const UINT first = step == 1 ? 0 : Below(kCount), count = 1 + Below(kCount - first);
            const auto view = device.Create(host::UnorderedAccessView{
                .resource = buffer, .format = format, .first = first, .count = count, .flags = flags});
            device.ClearUnorderedAccessViewUint(view, std::array{step, 9u, 9u, 9u}.data());
            // A structured element takes the first value in all of its dwords, not the nines: with
            // a stride of 12, elements 10 and 11 are dwords 30 to 35.
            std::fill_n(&model[first * elementDwords], count * elementDwords, step);
        }
        // Buffers are compared straight after Finish, without the mapping that the textures above
        // need.
        device.Finish();
        ASSERT_EQ(device.Contents(buffer), model);
    }
}

}  // namespace
