// Everything that writes textures, in any order, against a model that keeps every element: copies of all kinds,
// updates, maps, clears, draws, resolves and mips, with flushes between them, and at times under a predicate that holds
// them back.
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/drawing.h"
#include "tests/driver/draw/raw_buffer.h"
#include "tests/driver/passes/copies/any_texture.h"
#include "tests/driver/passes/copies/texture_model.h"
#include "tests/random_seed.h"

#include <cmath>

namespace {

// Applies random steps to groups of textures and compares them with models that hold the expected
// elements. MixedWork creates an adapter and a device, and for each group a World, which fills the
// textures and then works through its steps. A step picks textures, returns if they don't suit it,
// makes the driver do the work and then does the same to the model. Work under a predicate that
// holds it back leaves the model as it is, while maps change it all the same. Where the exact bits
// are the hardware's affair, the model takes them from the driver, within limits for mips.
// Single-sampled textures are compared at random times and at the end.
constexpr UINT kDecoded = D3D11_DDI_BIND_DECODER;

// Elements of equal size may move from any kind to any other.
const std::vector<std::vector<TextureCase>> kGroups = {
    // clang-format off
    {
        {"array with mips", {.width = 50, .height = 33, .bind = kTarget | kSampled, .mips = 4, .slices = 3}},
        {"its like", {.width = 50, .height = 33, .bind = kTarget | kSampled, .mips = 4, .slices = 3}},
        {"its staging texture", {.width = 50, .height = 33, .usage = kStaging, .mips = 4, .slices = 3}},
        {"its sampled staging texture", {.width = 50, .height = 33, .bind = kSampled, .usage = kStaging, .mips = 4, .slices = 3}},
        {"single", {.width = 50, .height = 33, .bind = kTarget | kSampled | kAccessed}},
        {"decoded pictures", {.width = 50, .height = 33, .bind = kTarget | kSampled | kAccessed | kDecoded, .mips = 4, .slices = 3}},
        {"1D array", {.width = 77, .format = DXGI_FORMAT_R32_FLOAT, .bind = kSampled, .slices = 2, .dimension = k1D}},
        {"volume", {.width = 20, .height = 18, .depth = 6, .bind = kTarget | kSampled, .mips = 3, .dimension = k3D}},
        {"cube", {.width = 16, .height = 16, .bind = kTarget | kSampled, .mips = 5, .slices = 6, .dimension = kCube}},
        {"dynamic", {.width = 33, .height = 20, .bind = kSampled, .usage = kDynamic}},
        {"2 samples", {.width = 50, .height = 33, .bind = kTarget | kSampled, .slices = 2, .samples = 2}},
        {"4 samples", {.width = 50, .height = 33, .bind = kTarget | kSampled, .samples = 4}},
        {"their like", {.width = 50, .height = 33, .bind = kTarget | kSampled, .samples = 4}},
        {"8 samples", {.width = 50, .height = 33, .bind = kTarget | kSampled, .samples = 8}},
        {"16 samples", {.width = 50, .height = 33, .bind = kTarget | kSampled, .samples = 16}},
    },
    {
        {"depth and stencil", {.width = 50, .height = 33, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kDepth | kSampled, .mips = 2, .slices = 2}},
        {"their like", {.width = 50, .height = 33, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kDepth, .mips = 2, .slices = 2}},
        {"sampled depth and stencil", {.width = 50, .height = 33, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kSampled, .mips = 2, .slices = 2}},
        {"their staging texture", {.width = 50, .height = 33, .format = DXGI_FORMAT_R24G8_TYPELESS, .usage = kStaging, .mips = 2, .slices = 2}},
    },
    {
        {"wide depth and stencil", {.width = 50, .height = 33, .format = DXGI_FORMAT_R32G8X24_TYPELESS, .bind = kDepth, .mips = 2}, 8},
        {"their like", {.width = 50, .height = 33, .format = DXGI_FORMAT_R32G8X24_TYPELESS, .bind = kDepth | kSampled, .mips = 2}, 8},
        {"sampled wide depth and stencil", {.width = 50, .height = 33, .format = DXGI_FORMAT_R32G8X24_TYPELESS, .bind = kSampled, .mips = 2}, 8},
    },
    {
        {"planes", {.width = 34, .height = 22, .format = DXGI_FORMAT_NV12, .bind = kSampled | kTarget}, 1},
        {"more planes", {.width = 60, .height = 40, .format = DXGI_FORMAT_NV12, .bind = kSampled}, 1},
        {"staging planes", {.width = 34, .height = 22, .format = DXGI_FORMAT_NV12, .usage = kStaging}, 1},
        {"decoded planes", {.width = 34, .height = 22, .format = DXGI_FORMAT_NV12, .bind = kSampled | kTarget | kDecoded, .slices = 3}, 1},
        {"their like", {.width = 34, .height = 22, .format = DXGI_FORMAT_NV12, .bind = kSampled, .slices = 3}, 1},
    },
    {
        {"small blocks", {.width = 60, .height = 36, .format = DXGI_FORMAT_BC1_UNORM, .bind = kSampled, .mips = 6}, 8, 4, 4},
        {"texels of 8 bytes", {.width = 30, .height = 20, .format = DXGI_FORMAT_R32G32_UINT, .bind = kSampled, .mips = 2}, 8},
    },
    {
        {"large blocks", {.width = 44, .height = 28, .format = DXGI_FORMAT_BC7_UNORM, .bind = kSampled, .mips = 4}, 16, 4, 4},
        {"texels of 16 bytes", {.width = 20, .height = 30, .format = DXGI_FORMAT_R32G32B32A32_FLOAT, .bind = kTarget | kSampled}, 16},
    },
    {
        {"texels of 12 bytes", {.width = 40, .height = 20, .format = DXGI_FORMAT_R32G32B32_FLOAT, .bind = kSampled, .mips = 2}, 12},
        {"their staging texture", {.width = 40, .height = 20, .format = DXGI_FORMAT_R32G32B32_FLOAT, .usage = kStaging, .mips = 2}, 12},
    },
    {
        {"bytes", {.width = 65, .height = 9, .format = DXGI_FORMAT_R8_UINT, .bind = kSampled, .mips = 3}, 1},
        {"alpha", {.width = 33, .height = 33, .format = DXGI_FORMAT_A8_UNORM, .bind = kTarget | kSampled}, 1},
    },
    {
        {"halves", {.width = 65, .height = 9, .format = DXGI_FORMAT_R16_FLOAT, .bind = kSampled, .slices = 2}, 2},
        {"small colours", {.width = 33, .height = 33, .format = DXGI_FORMAT_B5G6R5_UNORM, .bind = kSampled}, 2},
    },
    // clang-format on
};

// Textures with several samples can't be mapped or updated here. Their models hold one value for
// each pixel, and their contents are looked at through resolves.
bool IsSingle(const TextureModel& model) {
    return model.Texture().samples == 1;
}
// The steps that ask for it write texels as 32-bit numbers with red in the lowest byte, so other
// formats must stay out, even those with 4 bytes.
bool IsColor(const TextureModel& model) {
    return model.Texture().bind & kTarget && model.Texture().format == DXGI_FORMAT_R8G8B8A8_UNORM;
}
bool IsDynamic(const TextureModel& model) {
    return model.Texture().usage == kDynamic;
}

// One slice of an array or a volume, as views name it.
struct Slice {
    // Refers to an element of World's vector, which no longer grows once the constructor is done.
    TextureModel& model;
    UINT mip, slice;

    // All slices of a volume's mip are one subresource. In an array each slice has its own mips:
    // with 4 mips, mip 1 of slice 2 is 2 * 4 + 1 = 9.
    UINT Subresource() const { return IsVolume() ? mip : slice * model.Texture().mips + mip; }
    bool IsVolume() const { return model.Texture().dimension == k3D; }
    // Points into the model's contents, so that writing through it changes what is expected. In a
    // volume the slice becomes the z coordinate.
    uint8_t* At(uint32_t x, uint32_t y) const { return model.At(Subresource(), {x, y, IsVolume() ? slice : 0}); }
};

// Owns the textures of one group, their models and the state of the predicate. The device and the
// generator belong to the caller and must outlive it.
class World {
public:
    World(host::Device& device, const std::vector<TextureCase>& kinds, std::mt19937& random)
        : device_(device), random_(random), drawing_(device, 8, 8) {
        for (const TextureCase& kind : kinds) models_.emplace_back(device, kind);
        // Textures with several samples are not filled, since Update can't write them. They get
        // their first pattern from copies, clears and draws.
        for (TextureModel& model : models_)
            if (IsSingle(model)) Fill(model);

        // Stays bound, so that Compute needs to set only the views.
        device.CsSetShader(device.Create(ShaderFromText(kAddNumbers)));

        // Nothing is drawn while it counts, so that its result is false.
        nothingSeen_ = device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSIONPREDICATE, 0});
        device.QueryBegin(nothingSeen_);
        device.QueryEnd(nothingSeen_);
    }

    // After the steps, Work checks every subresource with one sample. It stops early on a failure,
    // because the models are no longer a measure after it.
    void Work(int steps) {
        // The number of entries sets how often a step comes: 3 of 23 places each for region copies
        // and ClearAny, 1 for a copy of the whole. Many picks end without work, so the steps that
        // need rare pairs, such as Resolve, have more than one place.
        static constexpr void (World::* kSteps[])() = {
            &World::CopyRegion, &World::CopyRegion, &World::CopyRegion, &World::CopyWhole,  &World::Update,
            &World::Update,     &World::WriteMap,   &World::Clear,      &World::Clear,      &World::DrawWhite,
            &World::DrawTexels, &World::Resolve,    &World::Resolve,    &World::ClearDepth, &World::GenerateMips,
            &World::Submit,     &World::Predicate,  &World::Compute,    &World::Compute,    &World::ExpectAnyone,
            &World::ClearAny,   &World::ClearAny,   &World::ClearAny,
        };
        for (int step = 0; step < steps && !testing::Test::HasFailure(); ++step) {
            const uint32_t kind = Below(std::size(kSteps));
            SCOPED_TRACE(testing::Message() << "step " << step << " of kind " << kind);
            (this->*kSteps[kind])();
        }
        // The device is shared with the worlds that follow. A predicate left in force could hold
        // back the updates that fill their textures.
        device_.SetPredication({}, FALSE);
        for (TextureModel& model : models_)
            for (UINT i = 0; IsSingle(model) && i < model.Subresources(); ++i) model.ExpectContents(i);
    }

private:
    // The end must be at least 1; 0 would wrap around to the whole range of numbers.
    uint32_t Below(size_t end) {
        return std::uniform_int_distribution<uint32_t>(0, static_cast<uint32_t>(end) - 1)(random_);
    }
    // Steps that can do nothing with what they get do nothing.
    TextureModel& AnyModel() { return models_[Below(models_.size())]; }

    // --- copies ------------------------------------------------------------------------------------------------------

    // Samples, depth and stencil only move as a whole, and two rows of brightness share one of colour differences.
    void CopyRegion() {
        TextureModel &to = AnyModel(), &from = AnyModel();
        // Dynamic textures are written only by maps, and a copy can't change the number of
        // samples.
        if (IsDynamic(to) || to.Texture().samples != from.Texture().samples) return;
        Region source{Below(from.Subresources()), {}, {}}, target{Below(to.Subresources()), {}, {}};
        const Position sourceSize = from.SizeOf(source.subresource), targetSize = to.SizeOf(target.subresource);
        // Applies if either side has several samples or is drawn to as depth, even when the other
        // is a plain texture.
        const bool isWhole = !IsSingle(to) || (to.Texture().bind | from.Texture().bind) & kDepth;
        const bool isAlike = sourceSize.x == targetSize.x && sourceSize.y == targetSize.y;
        // A whole copy needs equal width and height, and must not have the same subresource on
        // both sides. Parts of one subresource may well be copied within it.
        if (isWhole && (!isAlike || (&to == &from && source.subresource == target.subresource))) return;
        for (const auto axis : {&Position::x, &Position::y, &Position::z}) {
            // Planar positions and sizes stay even in x and y, because an element of the second
            // plane belongs to two columns and two rows of the first.
            const uint32_t step = to.IsPlanar() && axis != &Position::z ? 2 : 1;
            const auto any = [&](uint32_t end) { return isWhole ? 0 : Below(end / step) * step; };
            source.first.*axis = any(sourceSize.*axis);
            target.first.*axis = any(targetSize.*axis);
            // What is left on both sides bounds the size. From column 10 of 50 to column 20 of 33
            // that is min(40, 13) = 13, so 1 to 13 columns are copied. In planar textures all
            // terms are even, and so is the result.
            const uint32_t most =
                std::min(sourceSize.*axis - source.first.*axis, targetSize.*axis - target.first.*axis);
            source.size.*axis = target.size.*axis = isWhole ? most : any(most) + step;
        }
        // Each side translates for its own texture, since a block of one format may land on a
        // single texel of another.
        const D3D10_DDI_BOX box = from.BoxOf(source), corner = to.CornerOf(target.first);
        // A part always needs its box. For a whole single-sampled copy the box is given half of
        // the time, as both forms must do the same; with several samples it is left out.
        const bool isNamed = IsSingle(to) && (!isWhole || Below(2));
        const auto copy = [&](auto& function) {
            function(to.handle, target.subresource, corner.left, corner.top, corner.front, from.handle,
                     source.subresource, isNamed ? &box : nullptr, 0);
        };
        // One copy in four takes the converting entry point, which has to leave the same bytes.
        if (Below(4) == 0)
            copy(device_.ResourceConvertRegion);
        else
            copy(device_.ResourceCopyRegion);
        // Read takes the elements out before Write stores them, which matters when source and
        // target overlap in the same texture.
        if (!isHeldBack_) to.Write(target, from.Read(source));
    }

    void CopyWhole() {
        TextureModel& to = AnyModel();
        std::vector<TextureModel*> alike;
        for (TextureModel& model : models_)
            if (&model != &to && model.IsLike(to)) alike.push_back(&model);
        if (alike.empty() || IsDynamic(to)) return;
        TextureModel& from = *alike[Below(alike.size())];
        device_.ResourceCopy(to.handle, from.handle);
        // Includes textures with several samples, for which a whole copy is one of the few ways to
        // get contents.
        for (UINT i = 0; !isHeldBack_ && i < to.Subresources(); ++i) to.Contents(i) = from.Contents(i);
    }

    // --- by the CPU --------------------------------------------------------------------------------------------------

    void Update() {
        TextureModel& model = AnyModel();
        if (!IsSingle(model) || IsDynamic(model)) return;
        Region region{Below(model.Subresources()), {}, {}};
        const Position all = model.SizeOf(region.subresource);
        for (const auto axis : {&Position::x, &Position::y, &Position::z}) {
            const uint32_t step = model.IsPlanar() && axis != &Position::z ? 2 : 1;
            // Start and size are drawn in steps, so planar regions stay even. In a width of 34 the
            // last start is 32, which leaves (34 - 32) / 2 = 1 step and thus a size of 2.
            region.first.*axis = Below(all.*axis / step) * step;
            region.size.*axis = (1 + Below((all.*axis - region.first.*axis) / step)) * step;
        }
        // The model makes the call and keeps the record, so it has to be told when the call will
        // have no effect.
        model.Update(region, Below(1000), isHeldBack_);
    }

    // Obeys no predicate.
    void WriteMap() {
        TextureModel& model = AnyModel();
        if (!IsSingle(model)) return;
        const UINT subresource = Below(model.Subresources());
        // A dynamic texture is mapped with discard, others for writing with or without reading.
        // Only the latter two keep what was there.
        const auto type = IsDynamic(model) ? D3D10_DDI_MAP_WRITE_DISCARD
                          : Below(2)       ? D3D10_DDI_MAP_WRITE
                                           : D3D10_DDI_MAP_READWRITE;
        const Rows rows = model.RowsOf(subresource);
        const auto mapped = device_.Map(model.handle, type, subresource);
        ASSERT_TRUE(mapped.pData);
        const ByteVector contents = model.PatternFor(rows, Below(1000));
        ForEachRow(mapped, rows, [&](uint8_t* row, size_t at) {
            // Rows left out must keep their old elements, which shows whether the map gave access
            // to the current contents. After a discard they would be undefined, so there each row
            // is written.
            if (type != D3D10_DDI_MAP_WRITE_DISCARD && Below(2)) return;
            std::copy_n(&contents[at], rows.bytes, row);
            // Counts offsets in rows without padding, whereas the mapped rows may lie further
            // apart.
            std::copy_n(&contents[at], rows.bytes, &model.Contents(subresource)[at]);
        });
        device_.Unmap(model.handle, subresource);
    }

    void ExpectAnyone() {
        TextureModel& model = AnyModel();
        if (IsSingle(model)) model.ExpectContents(Below(model.Subresources()));
    }

    // --- drawn by the application ------------------------------------------------------------------------------------

    Slice AnySliceOf(TextureModel& model) {
        const host::Texture& texture = model.Texture();
        const UINT mip = Below(texture.mips);
        // The depth of a volume shrinks with the mip, but not below 1: from 6 it goes to 3 and
        // then 1. The slices of an array are the same for every mip.
        return {model, mip, Below(texture.dimension == k3D ? std::max(texture.depth >> mip, 1u) : texture.slices)};
    }
    D3D10_DDI_RECT AllOf(const Slice& slice) {
        const Position size = slice.model.SizeOf(slice.Subresource());
        return {0, 0, static_cast<INT>(size.x), static_cast<INT>(size.y)};
    }
    D3D10_DDI_RECT AnyAreaOf(const Slice& slice) { return AnyAreaIn(AllOf(slice)); }
    D3D10_DDI_RECT AnyAreaIn(const D3D10_DDI_RECT& all) {
        const auto below = [&](INT end) { return static_cast<INT>(Below(end)); };
        const INT left = below(all.right), top = below(all.bottom);
        // The area is never empty and ends within the whole. From column 49 of 50, below(1) is 0
        // and the right edge becomes 50. The whole must start at 0, 0.
        return {left, top, left + 1 + below(all.right - left), top + 1 + below(all.bottom - top)};
    }
    template <class Texel>
    void Paint(const Slice& slice, const D3D10_DDI_RECT& area, Texel texel) {
        // Does to the model what a draw or clear does to the texture, and nothing while work is
        // held back. It stores 4 bytes for each texel, so callers check IsColor first.
        for (INT y = area.top; !isHeldBack_ && y < area.bottom; ++y)
            for (INT x = area.left; x < area.right; ++x) {
                const uint32_t value = texel(x, y);
                std::memcpy(slice.At(x, y), &value, sizeof value);
            }
    }

    void Clear() {
        TextureModel& model = AnyModel();
        if (!IsColor(model)) return;
        const Slice slice = AnySliceOf(model);
        const auto view = device_.Create(
            host::RenderTargetView{.resource = model.handle, .mip = slice.mip, .first = slice.slice, .count = 1});
        std::array<float, 4> color;
        uint32_t texel = 0;
        for (uint32_t channel = 0; channel < 4; ++channel) {
            // Only 0 and 1, which become exactly 0x00 and 0xFF without rounding. Red and alpha
            // alone give 0xFF0000FF.
            const uint32_t value = Below(2);
            color[channel] = static_cast<float>(value);
            texel |= value * 0xFF << 8 * channel;
        }
        const bool isWhole = Below(2);
        const D3D10_DDI_RECT area = isWhole ? AllOf(slice) : AnyAreaOf(slice);
        // The call for a whole view and the one for rectangles are separate ways through the
        // driver, and both have to match the model.
        if (isWhole)
            device_.ClearRenderTargetView(view, color.data());
        else
            device_.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, color.data(), &area, 1);
        device_.Destroy(view);
        Paint(slice, area, [&](INT, INT) { return texel; });
    }

    // Runs from the constructor while no predicate is set. Dynamic textures are left as they were
    // created, because updates don't apply to them.
    void Fill(TextureModel& model) {
        for (UINT i = 0; i < model.Subresources() && !IsDynamic(model); ++i)
            model.Update({i, {}, model.SizeOf(i)}, Below(1000));
    }

    // A clear of a single texel tells its bits.
    ByteVector TexelOf(DXGI_FORMAT format, uint32_t bytes, const Color& color) {
        // The predicate must not hold back this clear, or the texel would stay as created.
        // SetPredicate puts the state back before the caller's own clear, which has to obey it.
        device_.SetPredication({}, FALSE);
        const auto texture = device_.Create(host::Texture{.format = format, .bind = kTarget});
        const auto view = device_.Create(host::RenderTargetView{texture});
        const D3D10_DDI_RECT all{0, 0, 1, 1};
        device_.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, color.data(), &all, 1);
        // The bits come from the driver itself. ClearAny therefore checks where a clear lands and
        // that all ways of clearing agree, not how a colour is converted.
        const ByteVector texel = ReadMapped(device_, texture, {bytes});
        device_.Destroy(texture);
        device_.Destroy(view);
        SetPredicate();
        return texel;
    }

    // Through any format, mip, slices and plane, as a target or for unordered access, and often the whole resource.
    void ClearAny() {
        TextureModel& model = AnyModel();
        const host::Texture& texture = model.Texture();
        const std::span<const DXGI_FORMAT> formats = TargetFormatsOf(texture.format);
        // Formats without a row in the table end here too, so plain R8G8B8A8_UNORM textures are
        // left to Clear.
        if (formats.empty() || !(texture.bind & (kTarget | kAccessed))) return;
        const uint32_t chosen = IsSingle(model) ? Below(formats.size()) : 0;  // resolves keep no others' codes
        // A texel of the second plane holds two elements side by side: for NV12 two bytes, where
        // the first plane has one.
        const uint32_t elements = model.IsPlanar() && chosen == 1 ? 2 : 1;    // of a texel in the second plane
        const Color color = AnyColor();
        const ByteVector texel = TexelOf(formats[chosen], model.ElementBytes() * elements, color);

        const UINT mip = Below(texture.mips);
        const bool isVolume = texture.dimension == k3D;
        const UINT slices = isVolume ? std::max(texture.depth >> mip, 1u) : texture.slices;
        // Starting at slice 0 means all slices; any other start takes a random number of those
        // that follow. With 4 slices and a start of 2, that is 1 or 2.
        const UINT first = Below(2) ? 0 : Below(slices), count = first == 0 ? slices : 1 + Below(slices - first);
        const Position size = model.SizeOf(mip);
        // In texels of the chosen plane: NV12 of 34 by 22 has a second plane of 17 by 11.
        const D3D10_DDI_RECT all{0, 0, static_cast<INT>(size.x / elements), static_cast<INT>(size.y / elements)};
        const bool isPart = Below(2);
        const D3D10_DDI_RECT area = isPart ? AnyAreaIn(all) : all;
        // Takes the view by type, since targets and unordered access have different handles. The
        // view is destroyed while its clear may still be queued, so the driver has to have taken
        // what it needs.
        const auto clear = [&](auto view, UINT type, auto& clearAll) {
            if (isPart)
                device_.ClearView(type, view.pDrvPrivate, color.data(), &area, 1);
            else
                clearAll(view, color.data());
            device_.Destroy(view);
        };
        // With only one of the two bind flags there is no choice. With both, either way is taken
        // half of the time, and must leave the bits that TexelOf found through a target.
        if (texture.bind & kTarget && (!(texture.bind & kAccessed) || Below(2)))
            clear(device_.Create(host::RenderTargetView{model.handle, formats[chosen], mip, 0, first, count}),
                  D3D10DDI_HT_RENDERTARGETVIEW, device_.ClearRenderTargetView);
        else
            clear(device_.Create(host::UnorderedAccessView{model.handle, formats[chosen], mip, 0, first, count}),
                  D3D11DDI_HT_UNORDEREDACCESSVIEW, device_.ClearUnorderedAccessViewFloat);

        // The model keeps the second plane below the first. In NV12 of 34 by 22, its texel 3, 5
        // starts at element 6 of row 22 + 5 = 27.
        const uint32_t firstRow = elements == 2 ? size.y : 0;
        for (UINT slice = first; !isHeldBack_ && slice < first + count; ++slice)
            for (uint32_t y = area.top; y < static_cast<uint32_t>(area.bottom); ++y)
                for (uint32_t x = area.left; x < static_cast<uint32_t>(area.right); ++x)
                    std::ranges::copy(texel, model.At(isVolume ? mip : slice * texture.mips + mip,
                                                      {x * elements, firstRow + y, isVolume ? slice : 0}));
    }
    Color AnyColor() {
        // The first four are all 0 or 1, which adapters may treat specially in clears. The rest
        // are fractions, values outside the normalised range, infinities, a NaN and a very small
        // number.
        static constexpr float kChannels[] = {0,    0,    1,    1,        0.5f,      -1,  0.3f,
                                              77.5, 1e9f, -3e9, INFINITY, -INFINITY, NAN, 1e-6f};
        // Half of the colours consist of zeros and ones only. Drawn from the full list, four such
        // channels would seldom come together.
        const uint32_t most = Below(2) ? 4 : std::size(kChannels);
        Color color;
        for (float& channel : color) channel = kChannels[Below(most)];
        return color;
    }

    void ClearDepth() {
        TextureModel& model = AnyModel();
        if (!(model.Texture().bind & kDepth)) return;
        const bool isWide = model.Texture().format == DXGI_FORMAT_R32G8X24_TYPELESS;
        const Slice slice = AnySliceOf(model);
        const auto view = device_.Create(
            host::DepthStencilView{.resource = model.handle,
                                   .format = isWide ? DXGI_FORMAT_D32_FLOAT_S8X24_UINT : DXGI_FORMAT_D24_UNORM_S8_UINT,
                                   .mip = slice.mip,
                                   .first = slice.slice,
                                   .count = 1});
        const auto stencil = static_cast<uint8_t>(Below(256));
        device_.ClearDepthStencilView(view, D3D10_DDI_CLEAR_DEPTH | D3D10_DDI_CLEAR_STENCIL, 1, stencil);
        device_.Destroy(view);
        // Depth 1 is 0x3F800000 as a float, stored from its lowest byte, followed by the stencil
        // and three unused bytes that are expected to be zero. In 24 bits it is 0xFFFFFF, with the
        // stencil in the top byte.
        const ByteVector texel =
            isWide ? ByteVector{0, 0, 0x80, 0x3F, stencil, 0, 0, 0} : ByteVector{0xFF, 0xFF, 0xFF, stencil};
        ByteVector& contents = model.Contents(slice.Subresource());
        // The clear covers the whole slice, so the texel simply repeats. With 8 bytes, byte 12 of
        // the contents is byte 4 of the texel, the stencil.
        for (size_t i = 0; !isHeldBack_ && i < contents.size(); ++i) contents[i] = texel[i % texel.size()];
    }

    void Draw(const Slice& slice, const D3D10_DDI_RECT& area, std::string_view pixels) {
        const auto view = device_.Create(
            host::RenderTargetView{.resource = slice.model.handle, .mip = slice.mip, .first = slice.slice, .count = 1});
        device_.SetRenderTargets(&view, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 0);
        // The rectangle fills the view from -1 to 1, so the viewport alone decides which pixels
        // are drawn: exactly those of the area.
        const D3D10_DDI_VIEWPORT viewport{static_cast<float>(area.left),
                                          static_cast<float>(area.top),
                                          static_cast<float>(area.right - area.left),
                                          static_cast<float>(area.bottom - area.top),
                                          0,
                                          1};
        device_.SetViewports(1, 0, &viewport);
        drawing_.SetShaders(kPassPosition, pixels);
        drawing_.SetRectangle(-1, 1, 1, -1);
        // Six vertices make the two triangles of the rectangle.
        device_.Draw(6, 0);
        device_.Destroy(view);
    }

    void DrawWhite() {
        TextureModel& model = AnyModel();
        if (!IsColor(model)) return;
        const Slice slice = AnySliceOf(model);
        const D3D10_DDI_RECT area = AnyAreaOf(slice);
        Draw(slice, area, kWhitePixels);
        Paint(slice, area, [](INT, INT) { return 0xFFFFFFFF; });
    }

    // What another texture has in the same places.
    void DrawTexels() {
        TextureModel &to = AnyModel(), &from = AnyModel();
        // A texture can't be sampled while it is drawn to. The source must also be plain 2D with
        // one sample, as the shader reads it that way.
        if (&to == &from || !IsColor(to) || !IsColor(from) || !IsSingle(from) || from.Texture().dimension != k2D)
            return;
        const Slice target = AnySliceOf(to), source = AnySliceOf(from);
        const D3D10_DDI_RECT area = AnyAreaOf(target), inside = AllOf(source);
        // The view shows one mip and one slice, so the shader finds the chosen source as its first
        // level, whichever it is.
        const auto view = device_.Create(host::ShaderResourceView{
            .resource = from.handle, .mip = source.mip, .mips = 1, .first = source.slice, .count = 1});
        device_.PsSetShaderResources(0, 1, &view);
        Draw(target, area, kTexelsOfTexture);
        device_.Destroy(view);
        Paint(target, area, [&](INT x, INT y) {
            uint32_t texel = 0;
            // The target may be larger than the source. Loads beyond the edge give 0: over a
            // source 25 wide, column 30 of the target becomes 0 in all channels.
            if (x < inside.right && y < inside.bottom) std::memcpy(&texel, source.At(x, y), sizeof texel);
            return texel;
        });
    }

    // --- drawn by the driver -----------------------------------------------------------------------------------------

    // All samples of a pixel are equal here.
    void Resolve() {
        TextureModel &to = AnyModel(), &from = AnyModel();
        // Goes from several samples to one. The element size must agree, because the model's
        // contents are taken over as they are.
        if (!IsSingle(to) || IsSingle(from) || to.ElementBytes() != from.ElementBytes()) return;
        const UINT target = Below(to.Subresources()), source = Below(from.Subresources());
        const Position size = to.SizeOf(target), all = from.SizeOf(source);
        // Textures with several samples that aren't plain colour come from the table, where their
        // row has at least one target. ClearAny also uses the first one for them, so that the
        // codes pass through the resolve unchanged.
        const DXGI_FORMAT format = IsColor(from) ? from.Texture().format : TargetFormatsOf(from.Texture().format)[0];
        // The target must be drawable and both subresources equally large, as a resolve covers a
        // whole subresource.
        if (!(to.Texture().bind & kTarget) || size.x != all.x || size.y != all.y || size.z != 1) return;
        device_.ResourceResolveSubresource(to.handle, target, from.handle, source, format);
        if (!isHeldBack_) to.Contents(target) = from.Contents(source);
    }

    void GenerateMips() {
        TextureModel& model = AnyModel();
        const host::Texture& texture = model.Texture();
        if (!IsColor(model) || texture.mips < 2) return;
        // Leaves at least one level below the first. With 4 mips and a start at 1 the view has 2
        // or 3 levels, which reach level 2 or 3.
        const UINT mip = Below(texture.mips - 1), mips = 2 + Below(texture.mips - mip - 1);
        // A plain 2D texture gets a view of one slice, so its other slices must stay untouched.
        // For cubes and volumes the loop below expects all of them to be reduced.
        const bool isArray = texture.dimension == k2D;
        const UINT first = isArray ? Below(texture.slices) : 0;
        const auto view = device_.Create(host::ShaderResourceView{
            .resource = model.handle, .mip = mip, .mips = mips, .first = first, .count = isArray ? 1u : 0u});
        device_.GenMips(view);
        device_.Destroy(view);
        for (UINT slice = first; !isHeldBack_ && slice < (isArray ? first + 1 : texture.slices); ++slice)
            for (UINT level = mip + 1; level < mip + mips; ++level) ExpectReduced(model, slice * texture.mips + level);
    }

    // Each texel is what a linear filter finds in its middle. The last bit is the GPU's.
    void ExpectReduced(TextureModel& model, UINT subresource) {
        const ByteVector found = ReadMapped(device_, model.handle, model.RowsOf(subresource), subresource);
        const Position above = model.SizeOf(subresource - 1), all = model.SizeOf(subresource);
        // In a volume two slices become one: slice 2 of the smaller level is the mean of slices 4
        // and 5 above it.
        const uint32_t slices = above.z > 1 ? 2 : 1;
        ASSERT_EQ(found.size(), model.Contents(subresource).size());
        for (size_t i = 0; i < found.size(); ++i) {
            const auto texel = static_cast<uint32_t>(i / 4);
            // The middle of the texel, measured in texels of the level above. From 50 to 25
            // columns, column 3 gives 3.5 * 2 = 7, the border between columns 6 and 7.
            const float u = (static_cast<float>(texel % all.x) + 0.5f) * above.x / all.x;
            const float v = (static_cast<float>(texel / all.x % all.y) + 0.5f) * above.y / all.y;
            float sum = 0;
            for (uint32_t slice = 0; slice < slices; ++slice)
                sum += Filter(model, subresource - 1, u, v, texel / all.x / all.y * slices + slice, i % 4);
            // Leaves room for rounding in the filter and in the conversion to 8 bits.
            ASSERT_NEAR(found[i], sum / static_cast<float>(slices), 1.6) << "byte " << i << " of " << subresource;
        }
        // Takes over what the GPU wrote. Later checks compare exactly, and the next level was
        // filtered from these bytes and not from the ideal ones.
        model.Contents(subresource) = found;
    }

    // Mixes the four texels around a point in one slice, as bilinear sampling does. Middles of
    // texels lie at halves, hence the 0.5: for u = 7, left is 6 and the weight of the right one is
    // 7 - 0.5 - 6 = 0.5.
    static float Filter(TextureModel& model, UINT subresource, float u, float v, uint32_t z, size_t channel) {
        const Position size = model.SizeOf(subresource);
        const float left = std::floor(u - 0.5f), top = std::floor(v - 0.5f);
        const auto texel = [&](float x, float y) {
            const auto inside = [](float place, uint32_t end) {
                // Places beyond the edge take the nearest texel, so -1 becomes 0 and the column
                // after the last becomes the last.
                return static_cast<uint32_t>(std::clamp(place, 0.0f, static_cast<float>(end - 1)));
            };
            return static_cast<float>(model.At(subresource, {inside(x, size.x), inside(y, size.y), z})[channel]);
        };
        const auto row = [&](float y) { return std::lerp(texel(left, y), texel(left + 1, y), u - 0.5f - left); };
        return std::lerp(row(top), row(top + 1), v - 0.5f - top);
    }

    // --- between them ------------------------------------------------------------------------------------------------

    // Dispatches wait for the next call that isn't about them.
    void Compute() {
        // Its buffers belong to no model, so the sums are not checked. What matters is that a
        // pending dispatch comes between other steps without disturbing them.
        device_.CsSetShaderResources(0, 1, &numbers_.read);
        device_.CsSetUnorderedAccessViews(0, 1, &sums_.write, nullptr);
        device_.Dispatch(1, 1, 1);
    }
    void Submit() {
        // Either hands the work over without waiting or waits until it is done, so that later
        // steps meet both busy and idle textures.
        if (Below(2))
            device_.Flush(0, 0);
        else
            device_.Finish();
    }

    // Work is held back when the result is the value.
    void Predicate() {
        isHeldBack_ = Below(3) == 0;
        // Holding back needs the predicate. Otherwise it is set half of the time with the value
        // TRUE, which a false result doesn't equal, so the work goes on.
        isInForce_ = isHeldBack_ || Below(2);
        SetPredicate();
    }
    // Separate from Predicate, because TexelOf has to restore the same state without drawing a new
    // one.
    void SetPredicate() {
        device_.SetPredication(isInForce_ ? nothingSeen_ : D3D10DDI_HQUERY{}, isHeldBack_ ? FALSE : TRUE);
    }

    // Must stay ahead of the raw buffers, which are created from it in the order of declaration.
    host::Device& device_;
    std::mt19937& random_;
    Drawing drawing_;
    D3D10DDI_HQUERY nothingSeen_;
    const RawBuffer numbers_ = CreateRaw(device_, std::vector<uint32_t>(16)),
                    sums_ = CreateRaw(device_, std::vector<uint32_t>(16));
    std::vector<TextureModel> models_;
    bool isHeldBack_ = false, isInForce_ = false;
};

class MixedWork : public testing::TestWithParam<Family> {
protected:
    // All groups share one device, so state and memory of one world carry over to the next.
    void Run(AdapterInfo info, int steps) {
        host::Adapter adapter(info);
        adapter.kernel.SetGpuPace(host::Pace::Mixed);
        host::Device device(adapter);
        for (const auto& kinds : kGroups) {
            SCOPED_TRACE(kinds[0].name);
            // The first group has the most kinds of textures and gets all steps; the others get a
            // quarter, 75 of 300.
            World(device, kinds, random_).Work(&kinds == kGroups.data() ? steps : steps / 4);
            if (HasFailure()) return;
        }
        for (int i = 0; i < 3; ++i) {
            // Uses the same generator as the steps, so the seed repeats the textures as well as
            // the work on them.
            const std::vector<TextureCase> kinds = AnyTextures(random_);
            SCOPED_TRACE(testing::Message() << "any of " << kinds[0].elementBytes << " bytes");
            World(device, kinds, random_).Work(steps);
            if (HasFailure()) return;
        }
    }

    // Declared first because the trace and the generator are initialised from it. The trace adds
    // the seed to each failure during the test.
    const uint32_t seed_ = RandomSeed();
    const testing::ScopedTrace trace_{__FILE__, __LINE__, testing::Message() << "seed " << seed_};
    std::mt19937 random_{seed_};
};
ON_BOTH_FAMILIES(MixedWork);

TEST_P(MixedWork, LeavesEveryTexelRight) {
    Run(InfoWith(GetParam(), {adapter_info::kSeparateDecoderSlices}), 300);
}

TEST_P(MixedWork, LeavesEveryTexelRightOnEveryAdapter) {
    using namespace adapter_info;
    // They have to exist before Run creates its adapters and last until the final one is gone.
    const SwitchedOn compression("RenderCompression"), hierarchy("HierarchicalDepth");
    AdapterInfo little = InfoWith(GetParam(), {kBindingTablePoolRequired});
    // Leaves 1 MiB of each kind of memory, so that the work runs with very little of it.
    for (const auto size : {kLocalMemorySize, kSharedMemorySize}) little.Set(size, 1 << 20);
    AdapterInfo waiting = InfoWith(GetParam(), {kNoDomainCache, kExtraState, kPeriodicStall});
    waiting.Set(kProductFamily, GetParam() == Family::Kin9 ? 18 : 26);  // copies to staging textures wait
    const AdapterInfo editing = InfoWith(GetParam(), {kHardwareBindingTables, kGatherPool});
    for (const AdapterInfo& info : {host::DefaultAdapterInfo(GetParam()), editing, little, waiting}) Run(info, 200);
}

TEST_P(MixedWork, LeavesEveryTexelRightOnAnyAdapter) {
    using namespace adapter_info;
    static constexpr AdapterBit kFeatures[] = {
        kBindingTablePoolRequired,
        kHardwareBindingTables,
        kGatherPool,
        kNeverKeepMapped,
        kSecondNullSurface,
        kBaseAddressOn3D,
        kPeriodicStall,
        kSmallNormalisedFormats,
        kNoSampledHierarchicalDepth,
        kHierarchicalDepth16Only,
        kFormatChangeInvalidates,
        kFarCompressedStencil,
        kCompressesOrClears,
        kNoDomainCache,
        kExtraState,
        kFlushesTileCache,
        kInvalidatesWithWrite,
        kInvalidatesAfterEmpty,
        kNoEmptyPixelConstants,
        kSamplesNoClearedBlocks,
        kClearsBlocksToZeroOrOne,
        kClearsSamplesToZeroOrOne,
        kSeparateDecoderSlices,
    };
    AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    // Each feature is set one time in three, independently of the others, so that combinations
    // occur that no fixed list would name.
    for (const AdapterBit feature : kFeatures)
        if (random_() % 3 == 0) info.Set(feature);
    const auto product = static_cast<uint32_t>(random_() % 4);
    // One family gets a product from 17 to 20; for the other the draw has no effect.
    info.Set(kProductFamily, GetParam() == Family::Kin9 ? 17 + product : 26);
    const uint32_t alias = random_() % 4;
    const SwitchedOn compression("RenderCompression", random_() % 2), hierarchy("HierarchicalDepth", random_() % 2),
        aliases("LinearTargetAlias", alias == 0 ? 0 : alias + 1);
    Run(info, 200);
}

}  // namespace
