// Clears of depth and stencil against a model that keeps every texel.
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/drawing.h"
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

#include <climits>
#include <cmath>
#include <random>

namespace {

// Depth takes the first depthBytes of an element, and stencil is the byte right behind it. With 24
// bits that is byte 3 of 4; with float and stencil it is byte 4 of 8, and the last three are never
// written by the model.
struct DepthFormat {
    const char* name;
    DXGI_FORMAT resource, view;
    uint32_t elementBytes, depthBytes;
    bool hasStencil = false;
};
constexpr DepthFormat kFormats[] = {
    {"16 bits", DXGI_FORMAT_R16_TYPELESS, DXGI_FORMAT_D16_UNORM, 2, 2},
    {"24 bits and stencil", DXGI_FORMAT_R24G8_TYPELESS, DXGI_FORMAT_D24_UNORM_S8_UINT, 4, 3, true},
    {"float", DXGI_FORMAT_D32_FLOAT, DXGI_FORMAT_D32_FLOAT, 4, 4},
    {"float and stencil", DXGI_FORMAT_R32G8X24_TYPELESS, DXGI_FORMAT_D32_FLOAT_S8X24_UINT, 8, 4, true},
};

// The bits that a depth is stored as. Whole numbers are rounded to the nearest: 0.25 in 16 bits is
// 16383.75, which gives 16384. The sum is done in double because a float has no room for the half
// near the top of 24 bits. Four bytes have to leave earlier, as the shift would be by 32.
uint32_t CodeOf(const DepthFormat& format, float depth) {
    if (format.depthBytes == 4) return std::bit_cast<uint32_t>(depth);
    return static_cast<uint32_t>(std::floor(depth * double((1u << 8 * format.depthBytes) - 1) + 0.5));
}

// Keeps a copy in memory of each subresource of one texture and applies the clears to it texel by
// texel. Contents are ordered as the device numbers them, with all mips of a slice together, so
// slice 1 and mip 2 are at 1 * 3 + 2 = 5.
class Model {
public:
    Model(host::Device& device, const DepthFormat& format)
        : device_(device), format_(format), kind_{format.name, TextureOf(format), format.elementBytes} {
        handle = device.Create(kind_.texture);
        for (UINT i = 0; i < kMips * kSlices; ++i) contents_.push_back(ByteVector(kind_.RowsOf(i).Size()));
    }

    void Clear(const host::DepthStencilView& view, const D3D10_DDI_RECT& area, std::optional<float> depth,
               std::optional<uint8_t> stencil) {
        const D3D10_DDI_BOX all = kind_.BoxOf(view.mip);
        for (UINT slice = view.first; slice < view.first + view.count; ++slice) {
            // Clips the area to the mip. Edges may be negative, far outside or the wrong way
            // round; in the last case the loop doesn't run and nothing is cleared.
            for (INT y = std::max(area.top, 0); y < std::min(area.bottom, all.bottom); ++y) {
                for (INT x = std::max(area.left, 0); x < std::min(area.right, all.right); ++x) {
                    uint8_t* const texel =
                        &contents_[slice * kMips + view.mip][(y * all.right + x) * format_.elementBytes];
                    const uint32_t code = CodeOf(format_, depth.value_or(0));
                    // Copies just the low bytes of the code, so a clear of 24 bits of depth leaves
                    // the stencil in the fourth byte as it was.
                    if (depth) std::memcpy(texel, &code, format_.depthBytes);
                    // A stencil value for a format without stencil changes nothing.
                    if (stencil && format_.hasStencil) texel[format_.depthBytes] = *stencil;
                }
            }
        }
    }

    // Mapping counts as a use, so clears that still wait have to be carried out now.
    void ExpectContents() {
        for (UINT i = 0; i < contents_.size(); ++i)
            ASSERT_EQ(ReadMapped(device_, handle, kind_.RowsOf(i), i), contents_[i]) << "subresource " << i;
    }

    static constexpr UINT kMips = 3, kSlices = 3;
    D3D10DDI_HRESOURCE handle;

private:
    static host::Texture TextureOf(const DepthFormat& format) {
        return {.width = 50, .height = 37, .format = format.resource, .bind = kDepth, .mips = kMips, .slices = kSlices};
    }

    host::Device& device_;
    const DepthFormat& format_;
    const TextureCase kind_;
    std::vector<ByteVector> contents_;
};

class DepthStencilClears : public DeviceTest {
protected:
    // The end must be at least 1, or end - 1 would wrap around.
    uint32_t Below(uint32_t end) { return std::uniform_int_distribution<uint32_t>(0, end - 1)(random_); }

    // Half of the edges are those of blocks. Some are as far away as a number can be.
    INT Edge() {
        if (Below(20) == 0) return INT_MAX;
        const auto edge = static_cast<INT>(Below(64)) - 6;
        // Edges run from -6 to 57 and so lie on both sides of a texture of 50 by 37. Clearing the
        // low three bits rounds down to a multiple of 8, for negative numbers too: 13 becomes 8,
        // and -6 becomes -8.
        return Below(2) ? edge : edge & ~7;
    }

    // Makes one random clear on the device and the same one in the model. Either a list of areas
    // gets a depth, or the whole view gets depth, stencil or both.
    void ClearRandomly(host::Device& on, const DepthFormat& format, Model& model) {
        constexpr D3D10_DDI_RECT kAll = {0, 0, 1000, 1000};
        const UINT first = Below(Model::kSlices);
        const host::DepthStencilView view{.resource = model.handle,
                                          .format = format.view,
                                          .mip = Below(Model::kMips),
                                          .first = first,
                                          .count = 1 + Below(Model::kSlices - first)};
        const auto handle = on.Create(view);
        // Only five values, all from 0 to 1, so clears often repeat a depth that is already there.
        const float depth = static_cast<float>(Below(5)) / 4;
        if (Below(2)) {
            std::vector<D3D10_DDI_RECT> areas(1 + Below(5));
            for (D3D10_DDI_RECT& area : areas) {
                // The edges are independent of each other, so many areas are empty or overlap.
                // Overlaps don't matter, as all areas of a call get the same depth.
                area = {Edge(), Edge(), Edge(), Edge()};
                model.Clear(view, area, depth, {});
            }
            // Only the first component is the depth. The others are there to show that they reach
            // neither depth nor stencil.
            const Color color = {depth, 0.1f, 0.1f, 0.1f};
            on.ClearView(D3D10DDI_HT_DEPTHSTENCILVIEW, handle.pDrvPrivate, color.data(), areas.data(),
                         static_cast<UINT>(areas.size()));
        } else {
            // 1 is depth, 2 is stencil and 3 is both.
            const UINT flags = 1 + Below(3);
            const auto stencil = static_cast<uint8_t>(Below(256));
            on.ClearDepthStencilView(handle, flags, depth, stencil);
            model.Clear(view, kAll, flags & D3D10_DDI_CLEAR_DEPTH ? std::optional(depth) : std::nullopt,
                        flags & D3D10_DDI_CLEAR_STENCIL ? std::optional(stencil) : std::nullopt);
        }
        // The clear may still be waiting at this point, and has to do without its view from now
        // on.
        on.Destroy(handle);
    }

    void ExpectModel(host::Device& on, int steps) {
        for (const DepthFormat& format : kFormats) {
            SCOPED_TRACE(format.name);
            Model model(on, format);
            for (int step = 0; step < steps && !HasFailure(); ++step) {
                ClearRandomly(on, format, model);
                // Looks only now and then. Reading after each step would carry out the waiting
                // clears one by one, and how they combine would go untested.
                if (Below(10) == 0) model.ExpectContents();
            }
            model.ExpectContents();
            on.Destroy(model.handle);
        }
    }

    // These three depend on their order: the seed has to be there before the trace that reports it
    // and the generator that starts from it. With the seed in a failure message, the same clears
    // can be made again.
    const uint32_t seed_ = RandomSeed();
    const testing::ScopedTrace trace_{__FILE__, __LINE__, testing::Message() << "seed " << seed_};
    std::mt19937 random_{seed_};
};
ON_BOTH_FAMILIES(DepthStencilClears);

TEST_P(DepthStencilClears, WriteWhatTheyShould) {
    ExpectModel(device, 40);
}

TEST_P(DepthStencilClears, AreRightOnEveryAdapter) {
    using namespace adapter_info;
    const std::vector<AdapterBit> adapters[] = {
        {kHardwareBindingTables, kGatherPool},
        {kBindingTablePoolRequired},
        {kNoDomainCache, kExtraState, kPeriodicStall},
    };
    // Set before the adapters are made, so that it holds for all three of them.
    const SwitchedOn hierarchy("HierarchicalDepth");
    for (const auto& bits : adapters) {
        // Names the adapter in a failure by the place of its first bit, as the list has no names.
        SCOPED_TRACE(testing::Message() << "byte " << bits[0].byte);
        host::Adapter other(InfoWith(GetParam(), bits));
        host::Device on(other);
        ExpectModel(on, 40);
    }
}

// Whole clears wait. One that clears something else lets the first come before it.
TEST_P(DepthStencilClears, WaitUntilTheirResourceIsUsed) {
    const auto depth =
        device.Create(host::Texture{.width = 8, .height = 8, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = kDepth});
    const auto view = device.Create(host::DepthStencilView{depth});
    device.ClearDepthStencilView(view, D3D10_DDI_CLEAR_STENCIL, 0, 7);
    device.ClearDepthStencilView(view, D3D10_DDI_CLEAR_DEPTH, 0, 0);
    device.ClearDepthStencilView(view, D3D10_DDI_CLEAR_DEPTH, 1, 0);
    device.Destroy(view);
    device.Finish();
    // Finishing the work and destroying the view haven't carried out the clears: the memory is
    // still untouched.
    EXPECT_THAT(device.Contents(depth), testing::Each(0u));
    // Eight texels of 4 bytes in eight rows. Reading is the use that brings the clears in: stencil
    // 7 in the top byte, and below it 0xFFFFFF for depth 1, the later of the two depths.
    const ByteVector texels = ReadMapped(device, depth, {32, 8});
    for (size_t i = 0; i < texels.size(); i += 4)
        ASSERT_EQ(std::bit_cast<uint32_t>(*reinterpret_cast<const std::array<uint8_t, 4>*>(&texels[i])), 0x07FFFFFFu);
}

// Depth is cleared with stencil then, through a view that may only write the latter.
TEST_P(DepthStencilClears, WaitTogether) {
    Drawing drawing(device, 8, 8);
    drawing.SetShaders(kPassPosition, kTexelsOfTexture);
    drawing.SetRectangle(-1, 1, 1, -1);
    const auto depth = device.Create(
        host::Texture{.width = 8, .height = 8, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kDepth | kSampled});
    host::DepthStencilView view{.resource = depth, .format = DXGI_FORMAT_D24_UNORM_S8_UINT};
    device.ClearDepthStencilView(device.Create(view), D3D10_DDI_CLEAR_DEPTH, 1, 0);
    // The second view can't write depth, yet the clear of depth that waits from the first must not
    // get lost when stencil joins it.
    view.flags = D3D11_DDI_CREATE_DSV_READ_ONLY_DEPTH;
    device.ClearDepthStencilView(device.Create(view), D3D10_DDI_CLEAR_STENCIL, 0, 7);
    const auto texels =
        device.Create(host::ShaderResourceView{.resource = depth, .format = DXGI_FORMAT_R24_UNORM_X8_TYPELESS});
    device.PsSetShaderResources(0, 1, &texels);
    device.Draw(6, 0);
    // The draw samples depth alone. Depth 1 reads as full red, so a missing clear would leave the
    // picture black or another shade.
    EXPECT_THAT(drawing.Picture(), testing::Each(kRedTexel));
}

TEST_P(DepthStencilClears, KeepToTheRangeOfDepth) {
    // A float format, because it could store 2 or -1 as they are; only the clear itself can bring
    // them into the range.
    const auto depth = device.Create(host::Texture{.format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth});
    const auto view = device.Create(host::DepthStencilView{depth});
    // Numbers beyond the range go to its nearer end, infinity included, and what isn't a number
    // becomes 0.
    for (const auto& [cleared, expected] : {std::pair{2.0f, 1.0f}, {-1.0f, 0.0f}, {INFINITY, 1.0f}, {NAN, 0.0f}}) {
        device.ClearDepthStencilView(view, D3D10_DDI_CLEAR_DEPTH, cleared, 0);
        uint32_t texel;
        std::memcpy(&texel, ReadMapped(device, depth, {sizeof texel}).data(), sizeof texel);
        // Compares bits, so a negative zero wouldn't pass for 0.
        EXPECT_EQ(texel, std::bit_cast<uint32_t>(expected)) << cleared;
    }
}

// Samples can't be mapped, so a draw tells how deep they are, and the stencil below it.
TEST_P(DepthStencilClears, ReachEverySample) {
    constexpr UINT kWidth = 30, kHeight = 20;
    // None of the edges is a multiple of 8, so the area cuts through blocks on all sides. Right
    // and bottom are exclusive.
    constexpr D3D10_DDI_RECT kNear = {3, 5, 21, 14};
    for (const uint32_t hierarchical : {0, 1}) {
        for (const UINT samples : {2, 4, 8}) {
            SCOPED_TRACE(testing::Message() << samples << " samples" << (hierarchical ? ", hierarchical" : ""));
            // Has to be set before the adapter is made, which is why each round makes its own
            // adapter and device.
            const SwitchedOn hierarchy("HierarchicalDepth", hierarchical);
            host::Adapter other(GetParam());
            host::Device on(other);
            Drawing drawing(on, kWidth, kHeight, {.bind = kTarget, .samples = samples});
            const auto depth =
                on.Create(host::DepthStencilView{on.Create(host::Texture{.width = kWidth,
                                                                         .height = kHeight,
                                                                         .format = DXGI_FORMAT_D24_UNORM_S8_UINT,
                                                                         .bind = kDepth,
                                                                         .samples = samples})});
            drawing.SetTarget(depth);
            on.ClearRenderTargetView(drawing.view, kRed.data());
            on.ClearDepthStencilView(depth, D3D10_DDI_CLEAR_DEPTH | D3D10_DDI_CLEAR_STENCIL, 1, 7);
            const Color close = {0.25f, 0, 0, 0};
            // Brings the area to 0.25 and leaves its stencil at 7. Outside it the depth stays 1.
            on.ClearView(D3D10DDI_HT_DEPTHSTENCILVIEW, depth.pDrvPrivate, close.data(), &kNear, 1);

            D3D10_DDI_DEPTH_STENCIL_DESC tests = host::kDefaultDepthStencil;
            tests.StencilEnable = tests.FrontEnable = tests.BackEnable = TRUE;
            // Lets the draw pass only where the stencil equals the reference 7, so a sample with
            // any other stencil stays red.
            tests.FrontFace.StencilFunc = D3D10_DDI_COMPARISON_EQUAL;
            on.SetDepthStencilState(on.Create(tests), 7);
            drawing.SetShaders(kPassExtra, kExtraIsColor);
            // At 0.5 the rectangle lies between the two depths: in front of 1, where it turns the
            // target green, and behind 0.25, where the red remains.
            drawing.SetRectangle(-1, 1, 1, -1, 0.5f, kGreen);
            on.Draw(6, 0);

            const auto shown = on.Create(host::Texture{.width = kWidth, .height = kHeight, .bind = kSampled});
            // Resolving mixes the samples of a pixel. If a single one was cleared wrongly, the
            // result is neither pure red nor pure green and fails the comparison below.
            on.ResourceResolveSubresource(shown, 0, drawing.target, 0, DXGI_FORMAT_R8G8B8A8_UNORM);
            const Pixels picture = ReadPicture(on, shown, {.width = kWidth, .height = kHeight});
            for (INT i = 0; i < INT(kWidth * kHeight); ++i) {
                const INT x = i % INT(kWidth), y = i / INT(kWidth);
                const bool isNear = x >= kNear.left && x < kNear.right && y >= kNear.top && y < kNear.bottom;
                ASSERT_EQ(picture[i], isNear ? kRedTexel : kGreenTexel) << x << ", " << y;
            }
        }
    }
}

}  // namespace
