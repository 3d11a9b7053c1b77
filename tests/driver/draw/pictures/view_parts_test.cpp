// Any part of any kind of texture, read, drawn to and written by threads through a view.
#include "tests/driver/draw/pictures/drawing_test.h"

#include <algorithm>
#include <bit>
#include <tuple>

namespace {

// `name` is appended to dcl_resource_ and dcl_uav_typed_ in shader text, so it has to be the
// assembler's spelling. `dimensions` counts the coordinates within one layer, and the index into
// an array comes after them.
struct Shape {
    const char* name;
    D3D10DDIRESOURCE_TYPE dimension;
    int dimensions;
    bool isArray;
};
constexpr Shape kShapes[] = {{"texture1d", k1D, 1, false},
                             {"texture1darray", k1D, 1, true},
                             {"texture2d", k2D, 2, false},
                             {"texture2darray", k2D, 2, true},
                             {"texture3d", k3D, 3, false}};

// Has to stay a multiple of 4, because the tests dispatch kSide / 4 groups of 4 threads each way.
constexpr UINT kSide = 12;  // of the largest textures, and of what is seen of them

// A texture of numbers, and what it should hold.
struct NumberedTexture {
    host::Texture kind;
    // All levels of slice 0 come first, then those of slice 1 and so on. A volume has one entry
    // per level, which holds its whole depth.
    std::vector<std::vector<uint32_t>> subresources;

    // Each level halves the size, rounding down but never below 1: a width of 5 gives 5, 2, 1.
    UINT Width(UINT mip) const { return std::max(kind.width >> mip, 1u); }
    UINT Height(UINT mip) const { return std::max(kind.height >> mip, 1u); }
    UINT Depth(UINT mip) const { return std::max(kind.depth >> mip, 1u); }
    // Of an array or of a volume.
    UINT Layers(UINT mip) const { return kind.depth > 1 ? Depth(mip) : kind.slices; }

    // Null outside.
    uint32_t* At(UINT mip, UINT x, UINT y, UINT layer) {
        if (mip >= kind.mips || x >= Width(mip) || y >= Height(mip) || layer >= Layers(mip)) return nullptr;
        const bool isVolume = kind.depth > 1;
        // In an array the layer picks the entry, in a volume the place inside it, so it counts in
        // just one of these two expressions. With 3 levels, slice 2 at level 1 is entry 2 * 3 + 1
        // = 7.
        std::vector<uint32_t>& texels = subresources[(isVolume ? 0 : layer) * kind.mips + mip];
        return &texels[((isVolume ? layer : 0) * Height(mip) + y) * Width(mip) + x];
    }
};

// Each texture has a twin in memory: RandomTexture makes up its size and texels, Create uploads
// them, and the tests look up or change the twin through At to know what the device should show.
class ViewParts : public DrawingTest {
protected:
    NumberedTexture RandomTexture(const Shape& shape, UINT bind) {
        // The depth starts at 2 so that NumberedTexture can tell a volume from an array.
        NumberedTexture texture{.kind = {.width = 1 + UpTo(kSide),
                                         .height = shape.dimensions > 1 ? 1 + UpTo(kSide) : 1,
                                         .depth = shape.dimensions > 2 ? 2 + UpTo(7) : 1,
                                         .format = DXGI_FORMAT_R32_UINT,
                                         .bind = bind,
                                         .slices = shape.isArray ? 1 + UpTo(5) : 1,
                                         .dimension = shape.dimension},
                                .subresources = {}};
        const auto& [width, height, depth] = std::tie(texture.kind.width, texture.kind.height, texture.kind.depth);
        // Allows at most a full chain of levels: a longest side of 12 has a bit width of 4, for
        // the sizes 12, 6, 3 and 1.
        texture.kind.mips = 1 + UpTo(std::bit_width(std::max({width, height, depth})));
        // i % mips runs through the levels of one slice before the next slice begins, the order
        // that At counts in. Volumes have one slice, so they go through their levels once.
        for (UINT i = 0; i < texture.kind.mips * texture.kind.slices; ++i) {
            const UINT mip = i % texture.kind.mips;
            auto& texels =
                texture.subresources.emplace_back(texture.Width(mip) * texture.Height(mip) * texture.Depth(mip));
            std::ranges::generate(texels, std::ref(random));
        }
        return texture;
    }

    D3D10DDI_HRESOURCE Create(const NumberedTexture& texture) {
        std::vector<D3D10_DDIARG_SUBRESOURCE_UP> contents;
        for (UINT i = 0; i < texture.subresources.size(); ++i) {
            const UINT mip = i % texture.kind.mips, row = 4 * texture.Width(mip);
            // Rows are packed at 4 bytes a texel, and the last number is the distance between the
            // depth slices of a volume. The pointers lead into `texture`, which has to stay
            // unchanged until the resource is created.
            contents.push_back({texture.subresources[i].data(), row, row * texture.Height(mip)});
        }
        return device.Create(texture.kind, contents);
    }
};
ON_EVERY_ADAPTER(ViewParts);

TEST_P(ViewParts, ShowTheirTexelsAndNothingElse) {
    Drawing drawing(device, kSide, kSide, {.format = DXGI_FORMAT_R32_UINT, .bind = kTarget});
    drawing.SetRectangle(-1, 1, 1, -1);
    // The load takes its layer right after the coordinates and its level from w. The swizzle xxxy
    // puts the layer in z and the level in w, and 1D arrays need the layer in y, hence their
    // additional mov.
    for (const Shape& shape : kShapes) {
        // The constants have a layer and a level.
        drawing.SetShaders(kPassPosition, std::string("ps_5_0\n dcl_resource_") + shape.name +
                                              R"( (uint,uint,uint,uint) t7
            dcl_constantbuffer cb0[1], immediateIndexed
            dcl_input_ps_siv linear noperspective v0.xy, position
            dcl_output o0.xyzw
            ftou r0.xy, v0.xyxx
            mov r0.zw, cb0[0].xxxy
            )" + (shape.dimensions == 1 ? "mov r0.y, cb0[0].x\n" : "") +
                                              "ld o0, r0, t7\n ret");
        for (int round = 0; round < 25; ++round) {
            NumberedTexture texture = RandomTexture(shape, kSampled);
            host::ShaderResourceView part{.resource = Create(texture)};
            part.mip = UpTo(texture.kind.mips);
            // Counts only the levels left from part.mip on, so that the view ends inside the
            // texture: with 4 levels and mip 1 it has 1 to 3.
            part.mips = 1 + UpTo(texture.kind.mips - part.mip);
            if (shape.isArray) {
                part.first = UpTo(texture.kind.slices);
                part.count = 1 + UpTo(texture.kind.slices - part.first);
            }
            const auto view = device.Create(part);
            device.PsSetShaderResources(7, 1, &view);
            // Both numbers may lie past the end of the view. Such loads have to give 0 even where
            // the texture itself goes on.
            const UINT layer = UpTo(5), level = UpTo(part.mips + 1);
            SetPixelConstants(std::vector<uint32_t>{layer, level, 0, 0});
            device.Draw(6, 0);

            // For volumes the layer is left to At, which knows the depth of the level. Kinds
            // without layers ignore the number.
            const bool isThere = level < part.mips && (layer < part.count || !shape.isArray);
            Pixels expected;
            for (UINT i = 0; i < kSide * kSide; ++i) {
                // The shader replaces y for 1D textures, so every line of the picture repeats the
                // one row.
                const UINT y = shape.dimensions == 1 ? 0 : i / kSide;
                // The shader counts from the start of the view and At from the start of the
                // texture, so the view's first slice and level are added: layer 1 of a view from
                // slice 2 is slice 3. Pixels beyond the level's size get null and expect 0.
                const UINT at = shape.isArray ? part.first + layer : shape.dimensions == 3 ? layer : 0;
                const uint32_t* const texel = isThere ? texture.At(part.mip + level, i % kSide, y, at) : nullptr;
                expected.push_back(texel ? *texel : 0);
            }
            ASSERT_EQ(drawing.Picture(), expected) << shape.name << ", round " << round;
        }
    }
}

TEST_P(ViewParts, TakeWhatIsWrittenThroughThem) {
    Drawing drawing(device, kSide, kSide);
    drawing.SetRectangle(-1, 1, 1, -1);
    // A number, and what y and z add to it.
    const auto draws = device.Create(ShaderFromText(R"(
        ps_5_0
        dcl_constantbuffer cb0[1], immediateIndexed
        dcl_input_ps_siv linear noperspective v0.xy, position
        dcl_output o0.xyzw
        ftou r0.xy, v0.xyxx
        imad r0.x, r0.y, cb0[0].y, r0.x
        iadd o0, r0.xxxx, cb0[0].xxxx
        ret
    )"));
    device.VsSetShader(device.Create(ShaderFromText(kPassPosition)));
    device.PsSetShader(draws);
    for (const Shape& shape : kShapes) {
        // Each thread stores cb0[0].x + x + y * cb0[0].y + z * cb0[0].z at its own place. The
        // address xyzz serves every kind, since components that a kind lacks are ignored.
        device.CsSetShader(device.Create(ShaderFromText(std::string("cs_5_0\n dcl_uav_typed_") + shape.name +
                                                        R"( (uint,uint,uint,uint) u2
            dcl_constantbuffer cb0[1], immediateIndexed
            dcl_input vThreadID.xyz
            dcl_thread_group 4, 4, 2
            imad r0.x, vThreadID.z, cb0[0].z, cb0[0].x
            imad r0.x, vThreadID.y, cb0[0].y, r0.x
            iadd r0.x, r0.x, vThreadID.x
            store_uav_typed u2.xyzw, vThreadID.xyzz, r0.xxxx
            ret
        )")));
        for (int round = 0; round < 8; ++round) {
            NumberedTexture texture = RandomTexture(shape, kSampled | kTarget | kAccessed);
            const auto resource = Create(texture);
            // Draws and dispatches follow one another on the same texture before it is read back,
            // so each must keep what the others left outside its view.
            for (int write = 0; write < 5; ++write) {
                const UINT mip = UpTo(texture.kind.mips), layers = texture.Layers(mip);
                const UINT first = UpTo(layers), count = 1 + UpTo(layers - first);
                const uint32_t number = UpTo(1'000'000);
                const bool isDrawn = UpTo(2);
                // Threads beside those that are needed must write the same.
                const uint32_t perLayer = shape.isArray || shape.dimensions == 3 ? 10'000 : 0;
                // In 1D arrays y is the layer, so it carries perLayer and z adds nothing. In a 2D
                // array, texel (3, 1) of the view's layer 2 gets number + 3 + 100 + 20'000.
                const std::vector<uint32_t> constants = {number, shape.dimensions == 1 ? perLayer : 100,
                                                         shape.dimensions == 1 ? 0 : perLayer, 0};
                const auto buffer = CreateBuffer(device, constants, kConstants);
                if (isDrawn) {
                    const auto view = device.Create(
                        host::RenderTargetView{.resource = resource, .mip = mip, .first = first, .count = count});
                    device.SetRenderTargets(&view, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 0);
                    device.PsSetConstantBuffers(0, 1, &buffer, nullptr, nullptr);
                    device.Draw(6, 0);
                } else {
                    const auto view = device.Create(
                        host::UnorderedAccessView{.resource = resource, .mip = mip, .first = first, .count = count});
                    device.CsSetUnorderedAccessViews(2, 1, &view, nullptr);
                    device.CsSetConstantBuffers(0, 1, &buffer, nullptr, nullptr);
                    // Starts 12 by 12 by 8 threads, as each group is 2 deep. Stores past the
                    // level's size or the view's layers change nothing.
                    device.Dispatch(kSide / 4, kSide / 4, 4);
                }
                // The shaders choose no slice, so a draw reaches only the first one of the view,
                // however many it has.
                for (UINT layer = 0; layer < (isDrawn ? 1 : count); ++layer)
                    for (UINT y = 0; y < texture.Height(mip); ++y)
                        for (UINT x = 0; x < texture.Width(mip); ++x)
                            *texture.At(mip, x, y, first + layer) = number + x + 100 * y + perLayer * layer;
            }
            // The texture itself is not for the CPU to read, so a staging one of the same size
            // takes a copy. It has all levels and layers, so writes that strayed outside the views
            // show up too.
            host::Texture staging = texture.kind;
            staging.bind = 0;
            staging.usage = kStaging;
            const auto copy = device.Create(staging);
            device.ResourceCopy(copy, resource);
            device.Finish();
            for (UINT mip = 0; mip < texture.kind.mips; ++mip) {
                for (UINT layer = 0; layer < texture.Layers(mip); ++layer) {
                    const uint32_t* const texels = texture.At(mip, 0, 0, layer);
                    ASSERT_EQ(device.Contents(copy, mip, layer),
                              Pixels(texels, texels + texture.Width(mip) * texture.Height(mip)))
                        << shape.name << ", round " << round << ", mip " << mip << ", layer " << layer;
                }
            }
        }
    }
}

// Each slice is one more than the one before, which is read while it is written. Nothing is written at the end.
TEST_P(ViewParts, AreReadWhileOthersAreWritten) {
    constexpr UINT kSlices = 4;
    const host::Texture kind{
        .width = kSide, .height = kSide, .format = DXGI_FORMAT_R32_UINT, .bind = kTarget | kAccessed};
    Drawing drawing(device, kSide, kSide, kind);
    drawing.SetRectangle(-1, 1, 1, -1);
    device.VsSetShader(device.Create(ShaderFromText(kPassPosition)));
    // Layer 0 in the shader is the slice its view starts with, so the views move along and the
    // shader stays the same. The target gets the number as read, before 1 is added.
    device.PsSetShader(device.Create(ShaderFromText(R"(
        ps_5_0
        dcl_resource_texture2darray (uint,uint,uint,uint) t0
        dcl_uav_typed_texture2darray (uint,uint,uint,uint) u1
        dcl_input_ps_siv linear noperspective v0.xy, position
        dcl_output o0.xyzw
        ftou r0.xy, v0.xyxx
        mov r0.zw, l(0, 0, 0, 0)
        ld r1, r0, t0
        mov o0, r1
        iadd r1, r1, l(1, 1, 1, 1)
        store_uav_typed u1.xyzw, r0.xyzz, r1.xxxx
        ret
    )")));
    // Does what the pixel shader does, with u0 in place of the target, so both ways must end in
    // the same picture.
    device.CsSetShader(device.Create(ShaderFromText(R"(
        cs_5_0
        dcl_resource_texture2darray (uint,uint,uint,uint) t0
        dcl_uav_typed_texture2d (uint,uint,uint,uint) u0
        dcl_uav_typed_texture2darray (uint,uint,uint,uint) u1
        dcl_input vThreadID.xy
        dcl_thread_group 4, 4, 1
        mov r0.xy, vThreadID.xyxx
        mov r0.zw, l(0, 0, 0, 0)
        ld r1, r0, t0
        store_uav_typed u0.xyzw, r0.xyyy, r1.xxxx
        iadd r1, r1, l(1, 1, 1, 1)
        store_uav_typed u1.xyzw, r0.xyzz, r1.xxxx
        ret
    )")));
    for (const bool isDrawn : {false, true}) {
        // All slices start with the same number, so a write that comes too late shows: from 100,
        // reading slice 2 before it is written leaves 101 in slice 3 instead of 103.
        const std::vector<uint32_t> first(kSide * kSide, UpTo(1000));
        host::Texture slices = kind;
        slices.bind = kSampled | kAccessed;
        slices.slices = kSlices;
        const auto texture = device.Create(
            slices, std::vector<D3D10_DDIARG_SUBRESOURCE_UP>(kSlices, {first.data(), 4 * kSide, 4 * kSide * kSide}));
        const auto output = device.Create(host::UnorderedAccessView{drawing.target});
        // Threads reach the picture through u0, while draws have it as their target.
        if (!isDrawn) device.CsSetUnorderedAccessViews(0, 1, &output, nullptr);
        for (UINT slice = 1; slice <= kSlices; ++slice) {
            // Stays null in the last step, which has no slice left to write. That step only brings
            // slice 3 to the picture, and its store to the empty slot is dropped.
            D3D11DDI_HUNORDEREDACCESSVIEW written{};
            if (slice < kSlices)
                written = device.Create(host::UnorderedAccessView{.resource = texture, .first = slice, .count = 1});
            // Both views have a single slice, so reading and writing never meet in one subresource
            // although they share the texture.
            const auto read =
                device.Create(host::ShaderResourceView{.resource = texture, .first = slice - 1, .count = 1});
            if (isDrawn) {
                device.SetRenderTargets(&drawing.view, 1, 7, {}, &written, nullptr, 1, 1, 1, 1);
                device.PsSetShaderResources(0, 1, &read);
                device.Draw(6, 0);
            } else {
                device.CsSetUnorderedAccessViews(1, 1, &written, nullptr);
                device.CsSetShaderResources(0, 1, &read);
                device.Dispatch(kSide / 4, kSide / 4, 1);
            }
        }
        EXPECT_EQ(drawing.Picture(), Pixels(kSide * kSide, first[0] + kSlices - 1)) << isDrawn;
        // Takes the picture away from the threads before the next pass draws to it.
        device.CsSetUnorderedAccessViews(0, 1, nullptr, nullptr);
    }
}

TEST_P(ViewParts, KeepWhatShadersHaveWrittenWhenTheyBecomeTargets) {
    const host::Texture kind{.width = 2, .height = 1, .format = DXGI_FORMAT_R32_UINT, .bind = kTarget | kAccessed};
    Drawing drawing(device, 2, 1, kind);
    drawing.SetShaders(kPassPosition, R"(
        ps_5_0
        dcl_uav_typed_texture2d (uint,uint,uint,uint) u1
        dcl_input_ps_siv linear noperspective v0.xy, position
        dcl_output o0.xyzw
        ftou r0.xy, v0.xyxx
        store_uav_typed u1.xyzw, r0.xyyy, l(5, 5, 5, 5)
        mov o0, l(7, 7, 7, 7)
        ret
    )");
    // A texture of its own, so that stores in the second draw leave the compared one alone.
    const auto other = device.Create(host::UnorderedAccessView{device.Create(kind)});
    // With 0 the slot is left empty, with 1 `other` replaces the view that was there. Either way
    // the texture stops being written by shaders in the same call that makes it the target.
    for (const UINT views : {0, 1}) {  // that take its slot
        const auto texture = device.Create(kind);
        const auto written = device.Create(host::UnorderedAccessView{texture});
        const auto target = device.Create(host::RenderTargetView{texture});
        drawing.SetRectangle(-1, 1, 1, -1);
        // In this first draw the stores put 5 in both texels of `texture`, while the 7s go to the
        // target of `drawing`.
        device.SetRenderTargets(&drawing.view, 1, 7, {}, &written, nullptr, 1, 1, 1, 1);
        device.Draw(6, 0);
        device.SetRenderTargets(&target, 1, 7, {}, &other, nullptr, 1, views, 1, 1);
        // Ends at 0, the middle, so only the left pixel is drawn. It becomes 7, and the right one
        // must still have the 5 from the first draw.
        drawing.SetRectangle(-1, 1, 0, -1);
        device.Draw(6, 0);
        EXPECT_EQ(ReadPicture(device, texture, kind), (Pixels{7, 5})) << views;
    }
}

}  // namespace
