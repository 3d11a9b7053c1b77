// Clears of every kind, in any order and mixed with all else that touches what they clear, against a model that keeps
// every texel.
#include "driver/core/resources/formats/format_table.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/core/core_test.h"
#include "tests/drawing.h"
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

#include <deque>
#include <functional>
#include <map>
#include <random>

namespace CORE {
namespace {

// --- texels ----------------------------------------------------------------------------------------------------------

// Channels of colours are 0, 1 or half of that, and come as their doubles.
using Halves = std::array<uint32_t, 4>;
using TexelBytes = std::array<uint8_t, 16>;

// Turns a count of halves (0, 1 or 2) into the bits a channel of this type stores. TexelOf and the
// depth code build the expected bytes from it, so its rounding has to agree with the device's to
// the bit.
uint32_t CodeOf(ChannelType type, uint32_t bits, uint32_t halves) {
    // A mask of the channel's low bits. bits has to be 1 to 32, since a shift by 32 is undefined.
    const uint32_t highest = ~0u >> (32 - bits);
    switch (type) {
        case ChannelType::Float:
            // 0x3800 and 0x3C00 are 0.5 and 1 as 16-bit floats; other widths are taken to be
            // 32-bit floats.
            return bits == 16 ? std::array{0u, 0x3800u, 0x3C00u}[halves] : FloatBits(static_cast<float>(halves) / 2);
        case ChannelType::Srgb:
            // The curve lifts a linear 0.5 to code 188 of 255, far from the 128 of a linear
            // channel.
            return std::array{0u, 188u, 255u}[halves];
        case ChannelType::Unorm:
            // Adding 1 before halving rounds up: for 8 bits one half gives (255 + 1) / 2 = 128,
            // and two give 511 / 2 = 255. With 32 bits the product for two halves would overflow.
            return (highest * halves + 1) / 2;
        case ChannelType::Snorm:
            // The same rounding over the positive range: for 8 bits the highest code is 127, so
            // one half gives 64 and two give 127.
            return ((highest >> 1) * halves + 1) / 2;
        default:
            // Integers drop the fraction, so a clear to 0.5 stores 0 and a clear to 1 stores 1.
            return halves / 2;
    }
}

// Calls code(channel, bits) for each stored channel, from the lowest bits up, and joins the
// results. Bytes past the format's size stay 0; who copies the texel takes just the element's
// bytes.
template <class Code>
TexelBytes Pack(DXGI_FORMAT format, Code code) {
    const FormatInfo& info = FormatOf(format);
    std::array<uint32_t, 4> texel{};
    // The step adds the width of the channel just stored and then moves to the next one, so at
    // stays the bit where the current channel starts.
    for (uint32_t channel = 0, at = 0; channel < info.ChannelCount(); at += info.channelBits[channel++]) {
        // Blue-first formats store channels 0 and 2 swapped, while alpha stays last. In B5G6R5 a
        // full red is source 0, stored third at bit 11: 31 << 11 = 0xF800.
        const uint32_t source = IsBlueFirst(format) && channel < 3 ? 2 - channel : channel;
        // A channel goes into one 32-bit word, so none may cross a word's end. The code must not
        // exceed its bits either, or it would spill into the next channel.
        texel[at / 32] |= code(source, info.channelBits[channel]) << at % 32;
    }
    return std::bit_cast<TexelBytes>(texel);
}

TexelBytes TexelOf(DXGI_FORMAT format, const Halves& color) {
    return Pack(format, [&](uint32_t channel, uint32_t bits) {
        const ChannelType type = FormatOf(format).type;
        // Alpha has no curve in sRGB formats: half an alpha is 128, where half a red is 188.
        return CodeOf(type == ChannelType::Srgb && channel == 3 ? ChannelType::Unorm : type, bits, color[channel]);
    });
}

Color ColorOf(const Halves& halves) {
    Color color;
    // 0, 0.5 and 1 are exact as floats, so the device gets the very value that CodeOf encodes.
    std::ranges::transform(halves, color.begin(), [](uint32_t channel) { return static_cast<float>(channel) / 2; });
    return color;
}

// --- textures --------------------------------------------------------------------------------------------------------

struct Kind {
    const char* name;
    host::Texture texture;
    // ClearTarget, ClearAccess and the colour draws pick from these at random, so the same bytes
    // are written through one type and read through another.
    std::vector<DXGI_FORMAT> views;  // as colours; of depth, how shaders read it
    // Left at zero, DXGI_FORMAT_UNKNOWN, it marks a colour texture; the steps test it as a flag to
    // choose between colour and depth work.
    DXGI_FORMAT depthView{};

    // In the second plane a texel is twice as large: one byte of luma in NV12, two bytes for its
    // pair of chroma values. Formats with one plane have to pass 0.
    uint32_t ElementBytes(UINT plane = 0) const { return FormatOf(texture.format).elementBytes * (plane + 1); }
    bool IsPlanar() const { return FormatOf(texture.format).planeCount > 1; }
    bool IsVolume() const { return texture.dimension == k3D; }
};

// One slice of a mip, of an array or of a volume. The second plane of a video picture has half its size.
struct Place {
    // For a volume, slice counts in depth and its limit shrinks with the mip; for an array it is
    // the array index.
    UINT mip, slice;
    UINT plane = 0;
};

// A texture, and what it should hold.
class Model {
public:
    // Nothing is uploaded here, so a check before the first write compares the new texture with
    // the vectors' initial values. The handle is made from the parameters, because device_ is
    // declared later and not yet set at that point.
    Model(host::Device& device, const Kind& of) : kind(of), handle(device.Create(of.texture)), device_(device) {
        const host::Texture& texture = kind.texture;
        for (UINT i = 0; i < texture.mips * texture.slices; ++i) contents_.emplace_back(RowsOf(i).Size());
    }

    UINT SlicesOf(UINT mip) const {
        // Depth halves with each mip but never falls below 1: a depth of 6 gives 6, 3 and 1
        // slices. Arrays keep their count.
        return kind.IsVolume() ? std::max(kind.texture.depth >> mip, 1u) : kind.texture.slices;
    }
    D3D10_DDI_RECT ExtentOf(const Place& place) const {
        const D3D10_DDI_BOX box = Layout().BoxOf(place.mip);
        // The shift halves both sides for plane 1: 60 x 20 becomes 30 x 10.
        return {0, 0, box.right >> place.plane, box.bottom >> place.plane};
    }
    Place PlaceOf(DXGI_FORMAT view, UINT mip, UINT slice) const {
        // A view with larger texels than the first plane's can only mean the second plane: R8G8
        // has 2 bytes against 1, so the comparison yields 1. For formats of one plane, views are
        // as large as the texture's texels and it yields 0.
        return {mip, slice, FormatOf(view).elementBytes > kind.ElementBytes()};
    }
    UINT SubresourceOf(const Place& place) const {
        // All slices of a volume's mip share one subresource. In an array with 3 mips, slice 2 and
        // mip 1 give 2 * 3 + 1 = 7. Planes don't count here, as both lie in one buffer of
        // contents_.
        return kind.IsVolume() ? place.mip : place.slice * kind.texture.mips + place.mip;
    }
    // Finds a texel in contents_, where rows are packed without padding, slices of a volume follow
    // each other, and the second plane follows the first. x and y have to lie within
    // ExtentOf(place); nothing here checks them.
    uint8_t* At(const Place& place, INT x, INT y) {
        const D3D10_DDI_RECT extent = ExtentOf(place), first = ExtentOf({place.mip, place.slice});
        const size_t row = (kind.IsVolume() ? place.slice * extent.bottom : 0) + y;
        // For the second plane of a 60 x 20 picture this skips 60 * 20 = 1200 bytes. Texel (3, 2)
        // there is then at 1200 + (2 * 30 + 3) * 2 = 1326.
        const size_t start = place.plane * first.right * first.bottom * kind.ElementBytes();
        return &contents_[SubresourceOf(place)][start + (row * extent.right + x) * kind.ElementBytes(place.plane)];
    }

    // Calls change(texel, x, y) for the area, as far as it exists.
    template <class Change>
    void ForEach(const Place& place, const D3D10_DDI_RECT& area, Change change) {
        const D3D10_DDI_RECT extent = ExtentOf(place);
        // Negative edges are cut to 0 and far ones to the extent. An area whose right or bottom
        // isn't beyond its left or top runs no iteration, so reversed rectangles change nothing.
        for (INT y = std::max(area.top, 0); y < std::min(area.bottom, extent.bottom); ++y)
            for (INT x = std::max(area.left, 0); x < std::min(area.right, extent.right); ++x)
                change(At(place, x, y), x, y);
    }

    // Fills the whole subresource, so of a volume every slice and of a video picture both planes
    // change, whatever slice was chosen. The model is written without asking the predicate;
    // Sequence::Update has to hold it back.
    void Update(const Place& place, uint32_t seed) {
        const UINT subresource = SubresourceOf(place);
        const Rows rows = RowsOf(subresource);
        contents_[subresource] = Pattern(rows.Size(), seed);
        device_.Update(handle, contents_[subresource].data(), rows.bytes, rows.SliceBytes(), subresource);
    }

    void ExpectContents() {
        // ASSERT_EQ leaves just this function. Callers have to look at HasFatalFailure to stop as
        // well.
        for (UINT i = 0; i < contents_.size(); ++i) ASSERT_EQ(Read(i), contents_[i]) << "subresource " << i;
    }

    const Kind kind;
    const D3D10DDI_HRESOURCE handle;

private:
    TextureCase Layout() const { return {kind.name, kind.texture, kind.ElementBytes()}; }
    Rows RowsOf(UINT subresource) const {
        Rows rows = Layout().RowsOf(subresource);
        // The second plane has half the rows at the same bytes per row: 20 rows of 60 bytes grow
        // to 30, as 30 texels of 2 bytes fill 60 bytes again.
        if (kind.IsPlanar()) rows.count += rows.count / 2;
        return rows;
    }

    // All samples are equal, so that their mean is as well.
    ByteVector Read(UINT subresource) {
        const Rows rows = RowsOf(subresource);
        if (kind.texture.samples == 1) return ReadMapped(device_, handle, rows, subresource);
        host::Texture single = kind.texture;
        // One sample and one slice are enough, because a single subresource is resolved at a time,
        // into subresource 0.
        single.samples = single.slices = 1;
        const auto resolved = device_.Create(single);
        // A resolve obeys the predicate. While that holds work back the temporary texture would
        // stay unwritten, hence the conditions in Check and the reset in Run.
        device_.ResourceResolveSubresource(resolved, 0, handle, subresource, kind.views[0]);
        const ByteVector contents = ReadMapped(device_, resolved, rows);
        device_.Destroy(resolved);
        return contents;
    }

    host::Device& device_;
    std::vector<ByteVector> contents_;
};

// --- drawing ---------------------------------------------------------------------------------------------------------

// Copies texels one by one. Where the source has none they are 0.
std::string CopyingShader(std::string_view dimension, const std::string& type) {
    // The pixel's own position is the texel to load: ftoi cuts a centre such as 3.5 to 3, without
    // scaling between source and target. The slice comes in the z of the rectangle's extra values,
    // and the mip is 0 because the view holds a single one.
    return "ps_5_0\n dcl_resource_" + std::string(dimension) + " (" + type + "," + type + "," + type + "," + type +
           R"() t0
        dcl_input_ps_siv linear noperspective v0.xy, position
        dcl_input_ps linear v1.xyzw
        dcl_output o0.xyzw
        dcl_temps 1
        ftoi r0.xy, v0.xyxx
        ftoi r0.z, v1.z
        mov r0.w, l(0)
        ld o0, r0, t0
        ret
    )";
}

// A group covers 8 x 8 texels, so Dispatch(2, 3) writes 16 x 24 of them. Of the four values
// stored, a view with two channels keeps 1 and 2.
constexpr std::string_view kStoringShader = R"(
    cs_5_0
    dcl_uav_typed_texture2d (uint,uint,uint,uint) u0
    dcl_input vThreadID.xyz
    dcl_thread_group 8, 8, 1
    store_uav_typed u0.xyzw, vThreadID.xyzz, l(1, 2, 3, 4)
    ret
)";

// --- sequences -------------------------------------------------------------------------------------------------------

class Sequence {
public:
    Sequence(host::Device& device, const std::vector<Kind>& kinds, uint32_t seed)
        : device_(device), random_(seed), drawing_(device, 1, 1) {
        for (const Kind& kind : kinds) models_.emplace_back(device, kind);
        // Begun and ended without a draw in between, the query's result is false: nothing was
        // seen. SetPredicate builds on that known result.
        hidden_ = device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSIONPREDICATE, 0});
        device.QueryBegin(hidden_);
        device.QueryEnd(hidden_);
    }

    void Run(int steps) {
        // Repeated entries are weights: of 19, three clear targets and two each clear depth, copy
        // by drawing and resolve. A step whose random textures don't suit it returns at once, so
        // fewer than the given steps may do work.
        const std::function<void()> works[] = {
            [&] { ClearTarget(); }, [&] { ClearTarget(); },  [&] { ClearTarget(); },       [&] { ClearDepth(); },
            [&] { ClearDepth(); },  [&] { ClearAccess(); },  [&] { DrawColor(); },         [&] { DrawCopy(); },
            [&] { DrawCopy(); },    [&] { DrawAgain(); },    [&] { DrawDepth(); },         [&] { Copy(); },
            [&] { Update(); },      [&] { SetPredicate(); }, [&] { device_.Flush(0, 0); }, [&] { Check(); },
            [&] { Dispatch(); },    [&] { Resolve(); },      [&] { Resolve(); },
        };
        // Stops at the first mismatch, as steps after it would only bury the cause.
        for (int step = 0; step < steps && !testing::Test::HasFatalFailure(); ++step) works[Below(std::size(works))]();
        // The last check has to resolve multisampled textures, which a predicate still set could
        // prevent.
        device_.SetPredication({}, FALSE);
        for (Model& model : models_) model.ExpectContents();
    }

private:
    uint32_t Below(size_t end) {
        // The distribution includes both ends, hence end - 1. end has to be at least 1: 0 would
        // wrap around to the full 32-bit range.
        return std::uniform_int_distribution<uint32_t>(0, static_cast<uint32_t>(end - 1))(random_);
    }
    Model& Some() { return models_[Below(models_.size())]; }
    template <class Value>
    const Value& OneOf(const std::vector<Value>& values) {
        return values[Below(values.size())];
    }
    // Braces evaluate from left to right, so the order in which numbers are taken from random_ is
    // fixed.
    Halves SomeColor() { return {Below(3), Below(3), Below(3), Below(3)}; }
    Place SomePlace(const Model& model) {
        // The mip comes first, because the number of slices in a volume depends on it.
        const UINT mip = Below(model.kind.texture.mips);
        return {mip, Below(model.SlicesOf(mip))};
    }
    // Half of the edges are those of blocks.
    INT SomeEdge() {
        // From -6 to 83, so edges fall before and beyond the textures as well, whose widths end at
        // 80.
        const auto edge = static_cast<INT>(Below(90)) - 6;
        // Clearing the low three bits rounds down to a multiple of 8, for negative edges too: 83
        // becomes 80 and -6 becomes -8.
        return Below(2) ? edge : edge & ~7;
    }
    std::vector<D3D10_DDI_RECT> SomeAreas() {
        std::vector<D3D10_DDI_RECT> areas(1 + Below(4));
        // Edges are independent, so areas may overlap, be empty or be reversed.
        for (D3D10_DDI_RECT& area : areas) area = {SomeEdge(), SomeEdge(), SomeEdge(), SomeEdge()};
        return areas;
    }

    // Takes a random run of slices within one mip. With 3 slices and a first of 1, Below(2) adds 0
    // or 1 to the count of 1, so the run ends at the last slice at most.
    template <class View>
    View SomeViewOf(const Model& model, DXGI_FORMAT format) {
        const Place first = SomePlace(model);
        return {.resource = model.handle,
                .format = format,
                .mip = first.mip,
                .first = first.slice,
                .count = 1 + Below(model.SlicesOf(first.mip) - first.slice)};
    }

    // What the predicate lets through.
    template <class Change>
    void Alter(Model& model, Place place, UINT slices, const std::vector<D3D10_DDI_RECT>& areas, Change change) {
        // The one place where the predicate reaches the model. It is asked when the change is
        // applied, so a repeated draw follows the predicate of that moment and not of its first
        // run.
        if (isLeftOut_) return;
        // No areas mean the whole slice, as they do for ClearView. One extent serves every slice,
        // since size depends on mip and plane alone.
        const std::vector<D3D10_DDI_RECT> all = {model.ExtentOf(place)};
        for (const UINT end = place.slice + slices; place.slice < end; ++place.slice)
            for (const D3D10_DDI_RECT& area : areas.empty() ? all : areas) model.ForEach(place, area, change);
    }

    void Paint(Model& model, const Place& place, UINT slices, const std::vector<D3D10_DDI_RECT>& areas,
               const TexelBytes& texel) {
        Alter(model, place, slices, areas,
              [&](uint8_t* at, INT, INT) { std::copy_n(texel.begin(), model.kind.ElementBytes(place.plane), at); });
    }

    void ClearTarget() {
        Model& model = Some();
        if (model.kind.depthView) return;
        const DXGI_FORMAT format = OneOf(model.kind.views);
        const auto view = SomeViewOf<host::RenderTargetView>(model, format);
        const auto handle = device_.Create(view);
        const Halves color = SomeColor();
        std::vector<D3D10_DDI_RECT> areas;
        // Two of three clears take the whole view, and areas then stays empty for Paint. The rest
        // go through ClearView with rectangles.
        if (Below(3)) {
            device_.ClearRenderTargetView(handle, ColorOf(color).data());
        } else {
            areas = SomeAreas();
            device_.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, handle.pDrvPrivate, ColorOf(color).data(), areas.data(),
                              static_cast<UINT>(areas.size()));
        }
        // Destroyed right after the call, so whatever the driver still has to do for the clear
        // must not need the view.
        device_.Destroy(handle);
        // The view's format decides the plane: clearing video through R8G8 changes the chroma and
        // leaves the luma.
        Paint(model, model.PlaceOf(format, view.mip, view.first), view.count, areas, TexelOf(format, color));
    }

    void ClearAccess() {
        Model& model = Some();
        if (!(model.kind.texture.bind & kAccessed)) return;
        const DXGI_FORMAT format = OneOf(model.kind.views);
        const auto view = SomeViewOf<host::UnorderedAccessView>(model, format);
        const auto handle = device_.Create(view);
        std::vector<D3D10_DDI_RECT> areas;
        TexelBytes texel;
        if (Below(2)) {
            const std::array<UINT, 4> values = {Below(~0u), Below(~0u), Below(~0u), Below(~0u)};
            device_.ClearUnorderedAccessViewUint(handle, values.data());
            // This clear stores the low bits of each value as they are, even through a float or
            // Unorm view: 0x12345678 becomes 0x5678 in 16 bits. The shift binds tighter than &, so
            // it makes the mask first.
            texel = Pack(format, [&](uint32_t channel, uint32_t bits) { return values[channel] & ~0u >> (32 - bits); });
        } else {
            const Halves color = SomeColor();
            texel = TexelOf(format, color);
            // The other half passes a count of 0, which clears the whole view.
            if (Below(2)) areas = SomeAreas();
            device_.ClearView(D3D11DDI_HT_UNORDEREDACCESSVIEW, handle.pDrvPrivate, ColorOf(color).data(), areas.data(),
                              static_cast<UINT>(areas.size()));
        }
        device_.Destroy(handle);
        Paint(model, model.PlaceOf(format, view.mip, view.first), view.count, areas, texel);
    }

    // --- depth and stencil

    uint32_t DepthBytes(const Model& model) const { return FormatOf(model.kind.depthView).channelBits[0] / 8; }

    void WriteDepth(const Model& model, uint8_t* texel, uint32_t halves) const {
        const FormatInfo& format = FormatOf(model.kind.depthView);
        const uint32_t code = CodeOf(format.type, format.channelBits[0], halves);
        // Copies just the depth's bytes, so that a stencil in the fourth byte survives. One half
        // in 24 bits of Unorm is 0x800000, stored as 00 00 80.
        std::memcpy(texel, &code, DepthBytes(model));
    }

    void ClearDepth() {
        Model& model = Some();
        if (!model.kind.depthView) return;
        const auto view = SomeViewOf<host::DepthStencilView>(model, model.kind.depthView);
        const auto handle = device_.Create(view);
        const uint32_t depth = Below(3);
        const auto stencil = static_cast<uint8_t>(Below(256));
        // Only the first channel matters for depth; the others are filler.
        const Color color = ColorOf({depth, 1, 1, 1});
        // Stands for the ClearView branch, after which the model expects the stencil unchanged.
        UINT flags = D3D10_DDI_CLEAR_DEPTH;
        std::vector<D3D10_DDI_RECT> areas;
        if (Below(2)) {
            areas = SomeAreas();
            device_.ClearView(D3D10DDI_HT_DEPTHSTENCILVIEW, handle.pDrvPrivate, color.data(), areas.data(),
                              static_cast<UINT>(areas.size()));
        } else {
            // Gives 1, 2 or 3: depth, stencil or both.
            flags = 1 + Below(3);
            device_.ClearDepthStencilView(handle, flags, color[0], stencil);
        }
        device_.Destroy(handle);
        Alter(model, {view.mip, view.first}, view.count, areas, [&](uint8_t* texel, INT, INT) {
            if (flags & D3D10_DDI_CLEAR_DEPTH) WriteDepth(model, texel, depth);
            // Clearing the stencil of a format without one has no effect, and for D32 the byte
            // after the depth would belong to the next texel.
            if (flags & D3D10_DDI_CLEAR_STENCIL && FormatOf(model.kind.depthView).hasStencil)
                texel[DepthBytes(model)] = stencil;
        });
    }

    // --- draws

    D3D10_DDI_RECT SetSomeViewport(const Model& model, const Place& place) {
        const D3D10_DDI_RECT extent = model.ExtentOf(place);
        // Stays below the extent, so at least one column and one row remain for the area.
        const INT left = Below(extent.right), top = Below(extent.bottom);
        // The far edges lie between left + 1 and the extent: with a width of 75 and left at 70,
        // Below(5) gives 71 to 75. The area is thus never empty and never outside.
        const D3D10_DDI_RECT area = Below(2) ? extent
                                             : D3D10_DDI_RECT{left, top, left + 1 + INT(Below(extent.right - left)),
                                                              top + 1 + INT(Below(extent.bottom - top))};
        const D3D10_DDI_VIEWPORT viewport{static_cast<float>(area.left),
                                          static_cast<float>(area.top),
                                          static_cast<float>(area.right - area.left),
                                          static_cast<float>(area.bottom - area.top),
                                          0,
                                          1};
        // The draws cover all of clip space, so the viewport alone decides which pixels change,
        // and the returned area is what the model has to alter.
        device_.SetViewports(1, 0, &viewport);
        return area;
    }

    D3D10DDI_HSHADER ShaderOf(std::string_view text) {
        // Each text is turned into a shader once per sequence. std::less<> lets the map be
        // searched by a string_view without building a string.
        const auto known = shaders_.find(text);
        return known != shaders_.end() ? known->second
                                       : shaders_.emplace(text, device_.Create(ShaderFromText(text))).first->second;
    }
    void SetShaders(std::string_view pixel) {
        device_.VsSetShader(ShaderOf(kPassExtra));
        device_.PsSetShader(ShaderOf(pixel));
    }

    // What is bound may not be written at the same time.
    void SetTargets(const D3D10DDI_HRENDERTARGETVIEW* target, D3D10DDI_HDEPTHSTENCILVIEW depth) {
        // The stored change belongs to the old bindings; without this DrawAgain would apply it to
        // the wrong texture.
        last_ = {};
        const D3D10DDI_HSHADERRESOURCEVIEW nothing{};
        // An earlier DrawCopy may have left the coming target bound as its source. The new source
        // therefore has to be bound after this call.
        device_.PsSetShaderResources(0, 1, &nothing);
        // The 7 or 8 counts the slots to empty, so that with or without a target all 8 are
        // accounted for.
        device_.SetRenderTargets(target, target ? 1 : 0, target ? 7 : 8, depth, nullptr, nullptr, 0, 0, 0, 0);
    }

    D3D10_DDI_RECT SetTarget(Model& model, const Place& place, DXGI_FORMAT format) {
        // Not destroyed after the draw, since DrawAgain may use the binding later.
        const auto target = device_.Create(host::RenderTargetView{
            .resource = model.handle, .format = format, .mip = place.mip, .first = place.slice, .count = 1});
        SetTargets(&target, {});
        return SetSomeViewport(model, place);
    }

    void DrawColor() {
        Model& model = Some();
        const DXGI_FORMAT format = OneOf(model.kind.views);
        const ChannelType type = FormatOf(format).type;
        // The shader writes floats, which suit no integer target.
        if (model.kind.depthView || type == ChannelType::Uint || type == ChannelType::Sint) return;
        const Place any = SomePlace(model), place = model.PlaceOf(format, any.mip, any.slice);
        const D3D10_DDI_RECT area = SetTarget(model, place, format);
        const Halves color = SomeColor();
        SetShaders(kExtraIsColor);
        drawing_.SetRectangle(-1, 1, 1, -1, 0, ColorOf(color));
        Draw([this, &model, place, area, texel = TexelOf(format, color)] { Paint(model, place, 1, {area}, texel); });
    }

    void DrawCopy() {
        Model &from = Some(), &to = Some();
        const DXGI_FORMAT format = OneOf(to.kind.views);
        const ChannelType type = FormatOf(format).type;
        Place source = SomePlace(from), target = SomePlace(to);
        // Source and target are seen through one format, hence in the same plane.
        source.plane = target.plane = to.PlaceOf(format, 0, 0).plane;
        // What is written can't be read in the same draw. For a volume this rules out the whole
        // mip, and for video both planes, as neither slice nor plane makes another subresource
        // there.
        const bool isSameSubresource = &from == &to && from.SubresourceOf(source) == to.SubresourceOf(target);
        // Going through the shader must not change bits. Other types may: in 8-bit Snorm 0x80 and
        // 0x81 both read as -1, and floats may lose NaN bits or denormals.
        const bool keepsBits = type == ChannelType::Uint || type == ChannelType::Sint || type == ChannelType::Unorm;
        if (to.kind.depthView || from.kind.texture.samples > 1 || isSameSubresource || !keepsBits) return;
        if (std::ranges::find(from.kind.views, format) == from.kind.views.end()) return;

        const D3D10_DDI_RECT area = SetTarget(to, target, format);
        const bool isVolume = from.kind.IsVolume();
        const auto view = device_.Create(host::ShaderResourceView{.resource = from.handle,
                                                                  .format = format,
                                                                  .mip = source.mip,
                                                                  .mips = 1,
                                                                  .first = isVolume ? 0 : source.slice,
                                                                  .count = isVolume ? 0 : 1u});
        device_.PsSetShaderResources(0, 1, &view);
        SetShaders(CopyingShader(isVolume                       ? "texture3d"
                                 : from.kind.texture.slices > 1 ? "texture2darray"
                                                                : "texture2d",
                                 type == ChannelType::Unorm ? "float" : "uint"));
        drawing_.SetRectangle(-1, 1, 1, -1, 0, {0, 0, isVolume ? static_cast<float>(source.slice) : 0, 0});
        // Reads the source's model when applied, not when created: if the source is cleared before
        // DrawAgain, the repeated draw must copy the new texels.
        Draw([this, &from, &to, source, target, area] {
            const D3D10_DDI_RECT extent = from.ExtentOf(source);
            const uint32_t bytes = to.kind.ElementBytes(target.plane);
            Alter(to, target, 1, {area}, [&](uint8_t* texel, INT x, INT y) {
                if (x < extent.right && y < extent.bottom)
                    std::copy_n(from.At(source, x, y), bytes, texel);
                else
                    std::fill_n(texel, bytes, 0);
            });
        });
    }

    void DrawDepth() {
        Model& model = Some();
        if (!model.kind.depthView) return;
        const Place place = SomePlace(model);
        SetTargets(nullptr, device_.Create(host::DepthStencilView{.resource = model.handle,
                                                                  .format = model.kind.depthView,
                                                                  .mip = place.mip,
                                                                  .first = place.slice,
                                                                  .count = 1}));
        const D3D10_DDI_RECT area = SetSomeViewport(model, place);
        const uint32_t depth = Below(3);
        SetShaders(kExtraIsColor);
        drawing_.SetRectangle(-1, 1, 1, -1, static_cast<float>(depth) / 2);
        // The default test lets through what is nearer.
        Draw([this, &model, place, area, depth] {
            Alter(model, place, 1, {area}, [&](uint8_t* texel, INT, INT) {
                // Zeroed first, so that with 24 bits of depth the top byte is 0 and the stencil
                // stays out of the comparison.
                uint32_t before = 0;
                std::memcpy(&before, texel, DepthBytes(model));
                const FormatInfo& format = FormatOf(model.kind.depthView);
                // Codes of Unorm and of non-negative floats sort like their values: 0.5 is
                // 0x3F000000 and 1 is 0x3F800000. Equal depths change nothing, as the test is a
                // strict less.
                if (CodeOf(format.type, format.channelBits[0], depth) < before) WriteDepth(model, texel, depth);
            });
        });
    }

    void Draw(std::function<void()> applyToModel) {
        // Targets, shaders and rectangle have to be set before this, because SetTargets empties
        // last_.
        last_ = std::move(applyToModel);
        DrawAgain();
    }

    // With everything still bound, whatever happened to it in between.
    void DrawAgain() {
        if (!last_) return;
        // Six vertices are the two triangles of the rectangle.
        device_.Draw(6, 0);
        last_();
    }

    // The view stays bound while its texture is cleared.
    void Dispatch() {
        Model& model = Some();
        if (!(model.kind.texture.bind & kAccessed)) return;
        const DXGI_FORMAT format = DXGI_FORMAT_R16G16_UINT;
        const auto view = device_.Create(host::UnorderedAccessView{.resource = model.handle, .format = format});
        const auto target = device_.Create(host::RenderTargetView{.resource = model.handle, .format = format});
        // Takes the texture away from the targets and the pixel shader before it is bound for
        // storing.
        SetTargets(nullptr, {});
        device_.CsSetShader(ShaderOf(kStoringShader));
        device_.CsSetUnorderedAccessViews(0, 1, &view, nullptr);
        for (int i = 0; i < 2; ++i) {
            // At most 5 groups of 8 texels, so 40 each way, which fits into the 75 x 50 of the
            // texture.
            const INT columns = 1 + Below(5), rows = 1 + Below(5);
            device_.Dispatch(columns, rows, 1);
            Alter(model, {0, 0}, 1, {{0, 0, 8 * columns, 8 * rows}}, [](uint8_t* texel, INT, INT) {
                constexpr std::array<uint16_t, 2> kStored = {1, 2};
                std::memcpy(texel, kStored.data(), sizeof kStored);
            });
            // The clear can only come between the two dispatches, so the second one stores into
            // freshly cleared texels through a binding made before the clear.
            if (i == 1 || Below(2)) continue;
            const Halves color = SomeColor();
            device_.ClearRenderTargetView(target, ColorOf(color).data());
            Paint(model, {0, 0}, 1, {}, TexelOf(format, color));
        }
        device_.Destroy(view);
        device_.Destroy(target);
    }

    // --- the rest

    void Copy() {
        Model &from = Some(), &to = Some();
        // One mip for both, so that textures of equal size have equal extents and the box fits the
        // target.
        const Place source = SomePlace(from), target = {source.mip, SomePlace(to).slice};
        const bool fits = from.kind.texture.format == to.kind.texture.format && !from.kind.IsVolume() &&
                          from.kind.texture.samples == 1 && to.kind.texture.samples == 1 && !from.kind.IsPlanar();
        // As the mips are equal, equal slices of one texture would be one subresource copied onto
        // itself.
        if (!fits || (&from == &to && source.slice == target.slice)) return;
        const bool isDepth = from.kind.depthView || to.kind.depthView;
        const D3D10_DDI_RECT extent = from.ExtentOf(source);
        // Depth has to be copied as a whole subresource, so the box is left out if either side is
        // depth. Colours take a random part that starts at the corner.
        const D3D10_DDI_RECT area =
            isDepth ? extent : D3D10_DDI_RECT{0, 0, 1 + INT(Below(extent.right)), 1 + INT(Below(extent.bottom))};
        const D3D10_DDI_BOX box{0, 0, 0, area.right, area.bottom, 1};
        device_.ResourceCopyRegion(to.handle, to.SubresourceOf(target), 0, 0, 0, from.handle,
                                   from.SubresourceOf(source), isDepth ? nullptr : &box, 0);
        Alter(to, target, 1, {area},
              [&](uint8_t* texel, INT x, INT y) { std::copy_n(from.At(source, x, y), to.kind.ElementBytes(), texel); });
    }

    // The last mips of single-sampled textures have the size of multisampled ones.
    void Resolve() {
        // Relies on the order in kGroups: the multisampled texture is first and its target last.
        // Other groups return at the next line.
        Model &from = models_.front(), &to = models_.back();
        if (from.kind.texture.samples == 1) return;
        const Place source = SomePlace(from), target = {to.kind.texture.mips - 1, SomePlace(to).slice};
        device_.ResourceResolveSubresource(to.handle, to.SubresourceOf(target), from.handle, from.SubresourceOf(source),
                                           from.kind.views[0]);
        Alter(to, target, 1, {},
              [&](uint8_t* texel, INT x, INT y) { std::copy_n(from.At(source, x, y), to.kind.ElementBytes(), texel); });
    }

    void Update() {
        Model& model = Some();
        // Model::Update changes contents_ regardless of the predicate, so it isn't called while
        // work is left out. Depth and multisampled textures can't be updated from memory.
        if (model.kind.depthView || model.kind.texture.samples > 1 || isLeftOut_) return;
        model.Update(SomePlace(model), Below(1000));
    }

    // Work is left out when the query's result, that nothing was seen, is the value.
    void SetPredicate() {
        const uint32_t choice = Below(4);
        // Of the four choices, 0 compares the false result with false and holds work back, 1
        // compares it with true and lets work through, and 2 and 3 set no query.
        isLeftOut_ = choice == 0;
        device_.SetPredication(choice < 2 ? hidden_ : D3D10DDI_HQUERY{}, choice == 1);
    }

    // Samples have to be resolved, which the predicate may forbid.
    void Check() {
        Model& model = Some();
        if (model.kind.texture.samples == 1 || !isLeftOut_) model.ExpectContents();
    }

    host::Device& device_;
    std::mt19937 random_;
    Drawing drawing_;
    std::map<std::string, D3D10DDI_HSHADER, std::less<>> shaders_;
    // A deque doesn't move its elements as it grows, and the stored changes keep references to
    // them.
    std::deque<Model> models_;
    D3D10DDI_HQUERY hidden_{};
    // Mirrors the predicate set on the device, and has to change together with it.
    bool isLeftOut_ = false;
    // How the last draw changes the model; empty while there is no draw to repeat.
    std::function<void()> last_;
};

// Of each group, texels may move between all.
const std::vector<std::vector<Kind>> kGroups = [] {
    constexpr UINT kColor = kTarget | kSampled;
    const Kind bytes{
        "four bytes",
        {.width = 75, .height = 50, .format = DXGI_FORMAT_R8G8B8A8_TYPELESS, .bind = kColor, .mips = 3, .slices = 3},
        {DXGI_FORMAT_R8G8B8A8_UNORM, DXGI_FORMAT_R8G8B8A8_UNORM_SRGB, DXGI_FORMAT_R8G8B8A8_UINT,
         DXGI_FORMAT_R8G8B8A8_SNORM, DXGI_FORMAT_R8G8B8A8_SINT}};
    // The one kind with kAccessed, so ClearAccess and Dispatch do their work in this group alone.
    const Kind accessed{"accessed",
                        {.width = 75, .height = 50, .format = DXGI_FORMAT_R16G16_TYPELESS, .bind = kColor | kAccessed},
                        {DXGI_FORMAT_R16G16_FLOAT, DXGI_FORMAT_R16G16_UNORM, DXGI_FORMAT_R16G16_UINT}};
    const Kind volume{"volume",
                      {.width = 40,
                       .height = 20,
                       .depth = 6,
                       .format = DXGI_FORMAT_R32_TYPELESS,
                       .bind = kColor,
                       .mips = 3,
                       .dimension = k3D},
                      {DXGI_FORMAT_R32_FLOAT, DXGI_FORMAT_R32_UINT}};
    // Its 16 bytes fill TexelBytes completely.
    const Kind wide{"wide",
                    {.width = 33, .height = 20, .format = DXGI_FORMAT_R32G32B32A32_UINT, .bind = kColor, .mips = 2},
                    {DXGI_FORMAT_R32G32B32A32_UINT}};
    const Kind small{"small",
                     {.width = 60, .height = 20, .format = DXGI_FORMAT_B5G6R5_UNORM, .bind = kColor, .slices = 2},
                     {DXGI_FORMAT_B5G6R5_UNORM}};
    const Kind video{"video",
                     {.width = 60, .height = 20, .format = DXGI_FORMAT_NV12, .bind = kColor, .slices = 2},
                     {DXGI_FORMAT_R8_UNORM, DXGI_FORMAT_R8G8_UNORM, DXGI_FORMAT_R8_UINT}};
    const Kind samples{
        "samples",
        {.width = 40, .height = 30, .format = DXGI_FORMAT_B8G8R8A8_UNORM, .bind = kColor, .slices = 2, .samples = 4},
        {DXGI_FORMAT_B8G8R8A8_UNORM}};
    // Its second mip is 40 x 30, the size of the multisampled texture, as Resolve needs.
    const Kind resolved{
        "resolved",
        {.width = 80, .height = 60, .format = DXGI_FORMAT_B8G8R8A8_UNORM, .bind = kColor, .mips = 2, .slices = 2},
        {DXGI_FORMAT_B8G8R8A8_UNORM}};
    const Kind depth{"depth",
                     {.width = 75,
                      .height = 50,
                      .format = DXGI_FORMAT_R32_TYPELESS,
                      .bind = kDepth | kSampled,
                      .mips = 2,
                      .slices = 2},
                     {DXGI_FORMAT_R32_FLOAT, DXGI_FORMAT_R32_UINT},
                     DXGI_FORMAT_D32_FLOAT};
    // Same size and format as the depth texture but without a depth view, so colour clears and
    // updates can reach depth through Copy.
    Kind colorOfDepth = depth;
    colorOfDepth.texture.bind = kColor;
    colorOfDepth.depthView = DXGI_FORMAT_UNKNOWN;
    const Kind stencil{
        "stencil",
        {.width = 50, .height = 37, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kDepth, .mips = 3, .slices = 2},
        {DXGI_FORMAT_R24_UNORM_X8_TYPELESS},
        DXGI_FORMAT_D24_UNORM_S8_UINT};
    // Each entry is one run of Sequence. A pair of equals gives two separate textures, so that
    // copies have somewhere to go.
    return std::vector<std::vector<Kind>>{{bytes, bytes}, {accessed, accessed},  {volume, volume},
                                          {wide, wide},   {small, small},        {samples, resolved},
                                          {video, video}, {depth, colorOfDepth}, {stencil, stencil}};
}();

class SUITE(ClearSequences) : public testing::Test {
protected:
    void ExpectModel(const std::vector<AdapterBit>& features, uint32_t heapBytes = 0) {
        const uint32_t seed = RandomSeed();
        // Names the seed in a failure's message, since every group's steps follow from it.
        SCOPED_TRACE(testing::Message() << "seed " << seed);
        OpenedDevice opened(InfoWith(kFamily, features));
        if (heapBytes) {
            for (StateHeap* const heap : {&opened.core.commands.surfaceHeap, &opened.core.commands.dynamicHeap}) {
                heap->limits.maxWindow = heapBytes;
                // Only ever lowers the size, so that it stays within the new limit of the window.
                heap->size = std::min(heap->size, heapBytes);
            }
        }
        for (const auto& kinds : kGroups) {
            SCOPED_TRACE(kinds[0].name);
            // All groups share the device and the seed, while each gets its own textures, query
            // and shaders.
            Sequence(opened.device, kinds, seed).Run(60);
            if (HasFatalFailure()) return;
        }
    }
};

TEST_F(SUITE(ClearSequences), LeaveEveryTexelRight) {
    ExpectModel({});
}

TEST_F(SUITE(ClearSequences), LeaveEveryTexelRightInBlocks) {
    // Both stay in scope for the whole test, so they cover each device that ExpectModel opens.
    const SwitchedOn hierarchy("HierarchicalDepth"), compression("RenderCompression");
    ExpectModel({});
    ExpectModel({adapter_info::kClearsBlocksToZeroOrOne, adapter_info::kSamplesNoClearedBlocks});
}

TEST_F(SUITE(ClearSequences), LeaveEveryTexelRightWithOtherTables) {
    const SwitchedOn hierarchy("HierarchicalDepth"), compression("RenderCompression");
    ExpectModel({adapter_info::kHardwareBindingTables, adapter_info::kGatherPool});
    ExpectModel({adapter_info::kBindingTablePoolRequired});
}

TEST_F(SUITE(ClearSequences), LeaveEveryTexelRightWithLittleHeap) {
    // 0x3000 is 12288 bytes, set for both heaps before the first sequence starts.
    ExpectModel({}, 0x3000);
}

}  // namespace
}  // namespace CORE
