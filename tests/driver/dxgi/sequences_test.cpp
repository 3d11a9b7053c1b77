// Presents, blits, exchanges, offers and reclaims in any order, against pictures that the test keeps itself.
#include "kernel_driver/adapter_fields.h"
#include "tests/device_test.h"
#include "tests/random_seed.h"
#include "tests/resource_flags.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <random>
#include <vector>

namespace {

using Texel = std::array<float, 3>;  // red, green, blue; all are opaque
using Texels = std::vector<Texel>;

// --- formats ---------------------------------------------------------------------------------------------------------

// Displays take integers as sRGB, and floats as linear.
float ToLinear(float value) {
    // Maps 0.5 to about 0.214. Values up to the threshold, negative ones included, take the
    // straight line, so pow never gets a negative base.
    return value <= 0.04045f ? value / 12.92f : std::pow((value + 0.055f) / 1.055f, 2.4f);
}
// The inverse of ToLinear: about 0.214 becomes 0.5 again.
float ToSrgb(float value) {
    return value <= 0.0031308f ? value * 12.92f : 1.055f * std::pow(value, 1 / 2.4f) - 0.055f;
}

// Reads 0x3C00 as 1 and 0x3800 as 0.5. The sign bit is not looked at, so this is for values from 0
// upwards, such as the colours here.
float HalfToFloat(uint16_t half) {
    const int exponent = half >> 10 & 0x1F;
    const auto fraction = static_cast<float>(half & 0x3FF) / 1024;
    // Exponent 0 marks zero and the denormals, which have no implied leading 1.
    return exponent ? std::ldexp(1 + fraction, exponent - 15) : std::ldexp(fraction, -14);
}

// What the test must know to read a format by itself. The reader gets the texel's bytes with the
// first one lowest, and returns the channels as they are stored: sRGB is not decoded there, only
// in Copy.
struct Format {
    DXGI_FORMAT format;
    uint32_t texelBytes;
    bool isFloat;
    bool isSrgb;
    Texel (*read)(uint64_t bits);
};
// 0xFF0000FF gives red 1, green 0 and blue 0. The top byte is alpha and is dropped.
Texel BytesOf(uint64_t bits) {
    const auto channel = [&](int at) { return static_cast<float>(bits >> at & 0xFF) / 255; };
    return {channel(0), channel(8), channel(16)};
}
// Run picks formats by their index here, so a new one belongs at the end.
constexpr Format kFormats[] = {
    {DXGI_FORMAT_R8G8B8A8_UNORM, 4, false, false, BytesOf},
    {DXGI_FORMAT_R8G8B8A8_UNORM_SRGB, 4, false, true, BytesOf},
    {DXGI_FORMAT_B8G8R8A8_UNORM, 4, false, false,
     [](uint64_t bits) {
         // Blue is in the lowest byte, so red and blue change places.
         const Texel texel = BytesOf(bits);
         return Texel{texel[2], texel[1], texel[0]};
     }},
    {DXGI_FORMAT_R16G16B16A16_FLOAT, 8, true, false,
     [](uint64_t bits) {
         // The cast keeps the lowest 16 bits and drops the channels above.
         const auto channel = [&](int at) { return HalfToFloat(static_cast<uint16_t>(bits >> at)); };
         return Texel{channel(0), channel(16), channel(32)};
     }},
};

// --- pictures --------------------------------------------------------------------------------------------------------

struct Size {
    // Signed, for the arithmetic with rectangles. Blt compares two of these with memcmp, so the
    // struct must stay free of padding.
    INT width, height;
};

// A resource of the driver together with what it should hold. Each subresource is an array of rows
// without gaps, with one texel per pixel even if the resource has several samples. Values are kept
// as the format stores them, so integers are sRGB. Whatever changes the resource must change the
// texels too, or a later check fails.
struct Picture {
    host::Texture texture;
    const Format* format;
    D3D10DDI_HRESOURCE handle{};
    std::vector<Texels> subresources{};

    // Subresources count through the mips of a slice first. With 60 by 40, 3 mips and 2 slices,
    // subresource 5 is mip 2 of slice 1, 15 by 10.
    Size SizeOf(UINT subresource) const {
        const UINT mip = subresource % texture.mips;
        return {static_cast<INT>(std::max(texture.width >> mip, 1u)),
                static_cast<INT>(std::max(texture.height >> mip, 1u))};
    }
};

// One description serves both the driver and Copy. The source rectangle is given as it lies in the
// source, before any turning, and neither rectangle may be empty.
struct Blit {
    D3D10_DDI_RECT to, from;
    DXGI_DDI_MODE_ROTATION rotation;
    UINT flags;
};

// Where a point of the target comes from; all between 0 and 1.
std::array<float, 2> Turn(DXGI_DDI_MODE_ROTATION rotation, float across, float down) {
    switch (rotation) {
        // The target's top left corner, 0 and 0, comes from 1 and 0, the top right corner of the
        // source.
        case DXGI_DDI_MODE_ROTATION_ROTATE90:
            return {1 - down, across};
        case DXGI_DDI_MODE_ROTATION_ROTATE180:
            return {1 - across, 1 - down};
        case DXGI_DDI_MODE_ROTATION_ROTATE270:
            return {down, 1 - across};
        default:
            return {across, down};
    }
}

// Does to the test's own texels what the blit should do to the resource. It goes over the target's
// pixels, takes the middle of each back through the rotation into the source rectangle, and reads
// one texel there or blends four. Conversion to linear comes before the blending and conversion to
// sRGB after it.
void Copy(Picture& to, UINT toSubresource, const Picture& from, UINT fromSubresource, const Blit& blit) {
    const Texels source = from.subresources[fromSubresource];
    const auto [width, height] = from.SizeOf(fromSubresource);
    // Integer to integer copies the stored values, unless both formats are sRGB: then blending has
    // to be linear. Between integer and float there is a conversion in either direction, while
    // float to float needs none.
    const bool isLinear = from.format->isFloat != to.format->isFloat || (from.format->isSrgb && to.format->isSrgb);
    const auto read = [&](float x, float y, int channel) {
        // Clamped to the subresource, not to the source rectangle, so a filter at the rectangle's
        // edge blends in texels from beyond it.
        const INT column = std::clamp(static_cast<INT>(std::floor(x)), 0, width - 1);
        const INT row = std::clamp(static_cast<INT>(std::floor(y)), 0, height - 1);
        const float value = source[row * width + column][channel];
        return isLinear && !from.format->isFloat ? ToLinear(value) : value;
    };
    const auto& [left, top, right, bottom] = blit.to;
    for (INT y = top; y < bottom; ++y) {
        for (INT x = left; x < right; ++x) {
            // The half moves to the pixel's middle. With 2 texels stretched to 4 pixels, pixel 1
            // lies at 1.5 / 4 = 0.375, which is 0.75 in the source and so in texel 0.
            const auto [u, v] =
                Turn(blit.rotation, (static_cast<float>(x - left) + 0.5f) / static_cast<float>(right - left),
                     (static_cast<float>(y - top) + 0.5f) / static_cast<float>(bottom - top));
            const float sourceX = std::lerp(static_cast<float>(blit.from.left), static_cast<float>(blit.from.right), u);
            const float sourceY = std::lerp(static_cast<float>(blit.from.top), static_cast<float>(blit.from.bottom), v);
            for (int channel = 0; channel < 3; ++channel) {
                float value = read(sourceX, sourceY, channel);
                if (blit.flags & kBltStretch) {
                    // Texels have their middles at halves. A point at 1.25 gives 0.75 here: texels
                    // 0 and 1 are read, and texel 1 counts for 0.75.
                    const float x0 = sourceX - 0.5f, y0 = sourceY - 0.5f;
                    const auto row = [&](float at) {
                        return std::lerp(read(x0, at, channel), read(x0 + 1, at, channel), x0 - std::floor(x0));
                    };
                    value = std::lerp(row(y0), row(y0 + 1), y0 - std::floor(y0));
                }
                to.subresources[toSubresource][y * to.SizeOf(toSubresource).width + x][channel] =
                    isLinear && !to.format->isFloat ? ToSrgb(value) : value;
            }
        }
    }
}

// --- the sequence ----------------------------------------------------------------------------------------------------

class DxgiSequences : public testing::TestWithParam<Family> {
protected:
    // From 0 to end - 1. The end must be at least 1, since 0 would wrap around. The random choices
    // of the sequence are drawn through here, so one seed repeats them all.
    uint32_t Below(uint32_t end) { return std::uniform_int_distribution<uint32_t>(0, end - 1)(random_); }
    bool Chance(uint32_t oneIn) { return Below(oneIn) == 0; }

    // Builds an adapter and a device of its own, creates fresh pictures, takes up to 120 random
    // steps and then checks the pictures. The two pointers refer to locals, so the helpers work
    // only while this runs. The random numbers continue from one run to the next, which gives each
    // a different sequence.
    void Run(const std::vector<AdapterBit>& features) {
        host::Adapter adapter(InfoWith(GetParam(), features));
        host::Device device(adapter);
        adapter_ = &adapter;
        device_ = &device;
        // The first are shown in turn.
        chains_ = {
            Create(3, {.width = 48, .height = 30, .bind = kTarget | kShown, .primary = kDisplay}, 0),
            Create(2, {.width = 33, .height = 21, .bind = kTarget | kShown, .samples = 4, .primary = kDisplay}, 2)};
        others_ = Create(1, {.width = 60, .height = 40, .bind = kTarget | kSampled, .mips = 3, .slices = 2}, 1);
        // Nine more pictures, each of three sample counts in three formats, which makes ten in
        // all.
        for (const UINT samples : {1, 4, 2})
            for (const size_t format : {2, 3, 0})
                others_.push_back(
                    Create(1, {.width = 40, .height = 24, .bind = kTarget | kSampled, .samples = samples}, format)[0]);
        // Once something failed, the pictures and the test's texels may differ for good, and
        // further steps would only repeat the news. A failure in an earlier run of the same test
        // skips the steps as well.
        for (int step = 0; step < 120 && !HasFailure(); ++step) {
            SCOPED_TRACE(testing::Message() << "step " << step);
            // The steps still demand success, so the driver has to get over one failure by itself.
            if (Chance(10)) adapter.kernel.FailCall(host::KernelCall::MakeResident, 1, E_OUTOFMEMORY);
            Step();
            // A step may never make that call, and the failure would then hit a later one.
            adapter.kernel.CancelFailures();
        }
        // One subresource of each picture, chosen at random.
        for (auto& chain : chains_)
            for (Picture& picture : chain) ExpectContents(picture);
        for (Picture& picture : others_) ExpectContents(picture);
        EXPECT_THAT(device.TakeErrors(), testing::IsEmpty());
    }

private:
    static inline const DXGI_DDI_PRIMARY_DESC kDisplay{};

    // Makes a number of like pictures and fills each subresource with a colour, so that resource
    // and texels agree from the start.
    std::vector<Picture> Create(int count, host::Texture texture, size_t format) {
        texture.format = kFormats[format].format;
        std::vector<Picture> pictures;
        for (int i = 0; i < count; ++i) {
            Picture picture{texture, &kFormats[format], device_->Create(texture)};
            for (UINT subresource = 0; subresource < texture.mips * texture.slices; ++subresource) {
                const auto [width, height] = picture.SizeOf(subresource);
                // Has to come before Clear, which writes to this entry.
                picture.subresources.emplace_back(width * height);
                Clear(picture, subresource, {0, 0, width, height});
            }
            pictures.push_back(std::move(picture));
        }
        return pictures;
    }

    Picture& Any() {
        // Each chain is chosen one time in four and the others half of the time. A picture of the
        // first chain thus comes up once in 12, one of the ten others once in 20.
        const uint32_t group = Below(4);
        std::vector<Picture>& pictures = group < 2 ? chains_[group] : others_;
        return pictures[Below(static_cast<uint32_t>(pictures.size()))];
    }
    UINT SubresourceOf(const Picture& picture) { return Below(static_cast<uint32_t>(picture.subresources.size())); }

    void Step() {
        // Half of the steps are blits: 4 to 7 fall to the default.
        switch (Below(8)) {
            case 0:
                return Present(chains_[Below(2)]);
            case 1:
                return Offer();
            case 2:
                return Trim();
            case 3: {
                Picture& picture = Any();
                // The empty rectangle asks Clear for a random area.
                return Chance(3) ? ExpectContents(picture) : Clear(picture, SubresourceOf(picture), {});
            }
            default:
                return Blt(Any(), Any());
        }
    }

    // Without an area, a random one.
    void Clear(Picture& picture, UINT subresource, D3D10_DDI_RECT area) {
        const auto [width, height] = picture.SizeOf(subresource);
        // Sizes run from 1 to the full length, so the area is never empty.
        if (area.right == 0) area = Part({width, height}, {1 + Number(width), 1 + Number(height)});
        // Only 0 and 1, which are the same in sRGB and linear and which each format stores
        // exactly. The texels can take the colour as it is.
        const Texel color = {static_cast<float>(Below(2)), static_cast<float>(Below(2)), static_cast<float>(Below(2))};
        const std::array<float, 4> rgba = {color[0], color[1], color[2], 1};
        const auto view = device_->Create(host::RenderTargetView{.resource = picture.handle,
                                                                 .mip = subresource % picture.texture.mips,
                                                                 .first = subresource / picture.texture.mips,
                                                                 .count = 1});
        const bool isWhole = area.right - area.left == width && area.bottom - area.top == height;
        // The two cases use different entry points, and a random area that happens to cover
        // everything counts as whole.
        if (isWhole)
            device_->ClearRenderTargetView(view, rgba.data());
        else
            device_->ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, rgba.data(), &area, 1);
        device_->Destroy(view);
        for (INT y = area.top; y < area.bottom; ++y)
            std::fill_n(&picture.subresources[subresource][y * width + area.left], area.right - area.left, color);
    }

    INT Number(INT end) { return static_cast<INT>(Below(static_cast<uint32_t>(end))); }
    // Places a part of the given size at random. It must fit: a part as large as the whole leaves
    // only position 0.
    D3D10_DDI_RECT Part(Size whole, Size part) {
        const INT left = Number(whole.width - part.width + 1), top = Number(whole.height - part.height + 1);
        return {left, top, left + part.width, top + part.height};
    }

    // Without a filter, the middle of a target's pixel must not lie between two texels: sizes are the same, a multiple,
    // or a third.
    struct Lengths {
        INT to, from;
    };
    Lengths Choose(INT to, INT from, bool isFiltered) {
        // With a filter any pair of sizes will do, since blending has no ties to break.
        if (isFiltered) return {1 + Number(to), 1 + Number(from)};
        const INT factor = 1 + Number(4);
        // Stands for shrinking to a third, where pixel i has its middle at 3i + 1.5, the middle of
        // a texel. Half the size would give 2i + 1, the border between two. From 48 to 30 the
        // length is at most 10, read from 30 texels. Sources under 3 texels go on with a factor of
        // 4.
        if (factor == 4 && from >= 3) {
            const INT length = 1 + Number(std::min(to, from / 3));
            return {length, length * 3};
        }
        // The outer bound keeps Number's argument positive when the target is shorter than the
        // factor. With a target of 2 and a factor of 3 the length is 1, and as 3 doesn't fit, the
        // result is 1 to 1.
        const INT length = 1 + Number(std::max(std::min(to / factor, from), 1));
        return length * factor <= to ? Lengths{length * factor, length} : Lengths{1, 1};
    }

    // Chooses subresources, rectangles, rotation and flags, has the driver do the blit and then
    // repeats it with Copy. The present flag is not passed on to the texels in any way, so it must
    // not change the picture.
    void Blt(Picture& to, const Picture& from) {
        if (&to == &from) return;
        const UINT toSubresource = SubresourceOf(to), fromSubresource = SubresourceOf(from);
        const Size target = to.SizeOf(toSubresource), source = from.SizeOf(fromSubresource);
        // Half of the time unrotated, otherwise one of four with the unrotated among them: 5 in 8
        // are not turned.
        Blit blit{.rotation = static_cast<DXGI_DDI_MODE_ROTATION>(Chance(2) ? 1 : 1 + Below(4)),
                  .flags = (Chance(3) ? kBltStretch : 0) | (Chance(5) ? kBltPresent : 0)};
        // Random rectangles would seldom cover both pictures entirely, so this case gets a chance
        // of its own.
        const bool isWhole = Chance(4) && std::memcmp(&target, &source, sizeof target) == 0;
        if (isWhole) {
            blit.rotation = DXGI_DDI_MODE_ROTATION_IDENTITY;
            blit.to = blit.from = {0, 0, target.width, target.height};
        } else {
            const bool isTurned =
                blit.rotation == DXGI_DDI_MODE_ROTATION_ROTATE90 || blit.rotation == DXGI_DDI_MODE_ROTATION_ROTATE270;
            const bool isFiltered = blit.flags & kBltStretch;
            // After a quarter turn the target's width runs along the source's height, so each pair
            // of lengths is chosen along the same direction in the picture.
            const Lengths one = Choose(target.width, isTurned ? source.height : source.width, isFiltered);
            const Lengths other = Choose(target.height, isTurned ? source.width : source.height, isFiltered);
            blit.to = Part(target, {one.to, other.to});
            // Puts the lengths back in the source's own order, where the one chosen against the
            // target's width is the height.
            blit.from = Part(source, isTurned ? Size{other.from, one.from} : Size{one.from, other.from});
        }
        const auto number = [](INT edge) { return static_cast<UINT>(edge); };
        ASSERT_EQ(device_->dxgi.Blt1({.hDstResource = to.handle,
                                      .DstSubresource = toSubresource,
                                      .DstLeft = number(blit.to.left),
                                      .DstTop = number(blit.to.top),
                                      .DstRight = number(blit.to.right),
                                      .DstBottom = number(blit.to.bottom),
                                      .hSrcResource = from.handle,
                                      .SrcSubresource = fromSubresource,
                                      .SrcLeft = number(blit.from.left),
                                      .SrcTop = number(blit.from.top),
                                      .SrcRight = number(blit.from.right),
                                      .SrcBottom = number(blit.from.bottom),
                                      .Flags = blit.flags,
                                      .Rotate = blit.rotation}),
                  S_OK);
        // Reached only if the driver accepted the blit, since a failed ASSERT returns before it.
        Copy(to, toSubresource, from, fromSubresource, blit);
    }

    // Shows the first picture of a chain through one of three entry points, compares what arrived
    // at the display and then moves the chain on by one.
    void Present(std::vector<Picture>& chain) {
        Picture& shown = chain.front();
        const DXGI_DDI_PRESENT_SURFACE surface{shown.handle, 0};
        const DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY1 plane{.Enabled = TRUE, .hResource = shown.handle};
        switch (Below(3)) {
            case 0:
                ASSERT_EQ(device_->dxgi.Present({.hSurfaceToPresent = shown.handle, .Flags = kPresentFlip}), S_OK);
                break;
            case 1:
                ASSERT_EQ(device_->dxgi.Present1({.phSurfacesToPresent = &surface, .SurfacesToPresent = 1}), S_OK);
                break;
            default:
                ASSERT_EQ(device_->dxgi.PresentMultiplaneOverlay1({.PresentPlaneCount = 1, .pPresentPlanes = &plane}),
                          S_OK);
        }
        // The present is collected after the GPU has run, so its contents are complete. This has
        // to come before the rotation, which changes what the first picture is.
        device_->kernel.RunGpu();
        const auto presents = device_->kernel.TakePresents();
        ASSERT_EQ(presents.size(), 1u);
        ExpectTexels(shown, 0, device_->Contents<std::byte>(presents[0]), "shown");

        std::vector<D3D10DDI_HRESOURCE> handles;
        for (const Picture& picture : chain) handles.push_back(picture.handle);
        ASSERT_EQ(device_->Rotate(handles), S_OK);
        // The contents move and the handles stay. A, B and C under the handles 0, 1 and 2 become
        // B, C and A under the same handles, so the pictures are rotated and then get the handles
        // back by position.
        std::ranges::rotate(chain, chain.begin() + 1);
        for (size_t i = 0; i < chain.size(); ++i) chain[i].handle = handles[i];
    }

    // What is lost has to be drawn again.
    void Offer() {
        Picture& picture = Any();
        const bool isLost = Chance(3);
        adapter_->kernel.DiscardOffered(isLost);
        ASSERT_EQ(device_->dxgi.OfferResources1({.phResources = &picture.handle, .Resources = 1, .Priority = 1}), S_OK);
        // Without this the offer may still be waiting when the reclaim comes, and the reclaim may
        // then find everything in place.
        if (Chance(2)) device_->Finish();
        BOOL isDiscarded = FALSE;
        ASSERT_EQ(device_->dxgi.ReclaimResources(
                      {.phResources = &picture.handle, .pDiscarded = &isDiscarded, .Resources = 1}),
                  S_OK);
        // A loss may be reported only if the kernel discards, but need not be: nothing is lost if
        // the offer was never carried out.
        EXPECT_LE(isDiscarded, isLost);
        // Each subresource is cleared whole, because a partial clear would leave lost texels
        // around it.
        for (UINT subresource = 0; isDiscarded && subresource < picture.subresources.size(); ++subresource) {
            const auto [width, height] = picture.SizeOf(subresource);
            Clear(picture, subresource, {0, 0, width, height});
        }
    }

    // Changes no texels here: trimmed pictures have to come back with their contents.
    void Trim() {
        DXGI_DDI_ARG_TRIMRESIDENCYSET trim{.TrimFlags = Chance(2) ? kTrimToBudget : kTrimPeriodic,
                                           .NumBytesToTrim = Below(1 << 20)};
        ASSERT_EQ(device_->dxgi.TrimResidencySet(trim), S_OK);
    }

    // Compares one random subresource, read through a temporary texture of exactly its size.
    void ExpectContents(const Picture& picture) {
        const UINT subresource = SubresourceOf(picture);
        const auto [width, height] = picture.SizeOf(subresource);
        const auto rows = device_->Create(host::Texture{.width = static_cast<UINT>(width),
                                                        .height = static_cast<UINT>(height),
                                                        .format = picture.format->format,
                                                        .bind = kTarget});
        // A resolve gives one value per pixel, which equals the expected texel only if the samples
        // of a pixel are alike. Clears and blits have to leave them so.
        if (picture.texture.samples > 1)
            device_->ResourceResolveSubresource(rows, 0, picture.handle, subresource, picture.format->format);
        else
            device_->ResourceCopyRegion(rows, 0, 0, 0, 0, picture.handle, subresource, nullptr, 0);
        const auto mapped = device_->Map(rows, D3D10_DDI_MAP_READ);
        ASSERT_TRUE(mapped.pData);
        const size_t rowBytes = static_cast<size_t>(width) * picture.format->texelBytes;
        std::vector<std::byte> bytes;
        for (INT y = 0; y < height; ++y) {
            // Rows may lie further apart than their texels need, and the comparison expects them
            // without gaps.
            const auto* const row =
                static_cast<const std::byte*>(mapped.pData) + static_cast<size_t>(y) * mapped.RowPitch;
            bytes.insert(bytes.end(), row, row + rowBytes);
        }
        // Released before the comparison, which returns early on a failure. It works on the copied
        // bytes.
        device_->Unmap(rows);
        device_->Destroy(rows);
        ExpectTexels(picture, subresource, bytes, "held");
    }

    // Each copy rounds once more.
    void ExpectTexels(const Picture& picture, UINT subresource, const std::vector<std::byte>& bytes, const char* how) {
        // About 5 steps of an 8-bit channel. The expected values are never rounded, so the
        // difference can grow from blit to blit.
        constexpr float kRounding = 0.02f;
        const Texels& expected = picture.subresources[subresource];
        const INT width = picture.SizeOf(subresource).width;
        // Checked first, because the loop below indexes the bytes by the expected size.
        ASSERT_EQ(bytes.size(), expected.size() * picture.format->texelBytes);
        for (size_t i = 0; i < expected.size(); ++i) {
            // Zeroed, as a format with 4 bytes fills only half of it.
            uint64_t bits = 0;
            std::memcpy(&bits, &bytes[i * picture.format->texelBytes], picture.format->texelBytes);
            const Texel texel = picture.format->read(bits);
            // Stops at the first wrong channel, so a bad picture doesn't report thousands of
            // texels.
            for (int channel = 0; channel < 3; ++channel)
                ASSERT_NEAR(texel[channel], expected[i][channel], kRounding)
                    << how << ", format " << picture.format->format << ", samples " << picture.texture.samples
                    << ", subresource " << subresource << ", texel " << i % width << ", " << i / width << ", channel "
                    << channel;
        }
    }

    // The trace and the generator below both use the seed, and members are initialized in the
    // order of their declaration, so it has to stay above them.
    const uint32_t seed_ = RandomSeed();
    // Lives as long as the test object, so a failure anywhere in the test names the seed that
    // repeats it.
    const testing::ScopedTrace trace_{__FILE__, __LINE__, testing::Message() << "seed " << seed_};
    std::mt19937 random_{seed_};
    host::Adapter* adapter_ = nullptr;
    host::Device* device_ = nullptr;
    std::array<std::vector<Picture>, 2> chains_;
    std::vector<Picture> others_;
};
ON_BOTH_FAMILIES(DxgiSequences);

TEST_P(DxgiSequences, KeepEveryPicture) {
    Run({});
}

TEST_P(DxgiSequences, KeepEveryPictureOnOtherAdapters) {
    using namespace adapter_info;
    // Must come before the runs, as each of them makes its adapter anew.
    const SwitchedOn compression("RenderCompression");
    Run({});
    // The second and third runs use separate sets of features, each on an adapter of its own.
    Run({kHardwareBindingTables, kGatherPool});
    Run({kBindingTablePoolRequired, kNeverKeepMapped});
}

}  // namespace
