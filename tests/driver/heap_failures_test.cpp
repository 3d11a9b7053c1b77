// Every kind of work, while an allocation of the driver or its shader compiler fails: either the application hears of
// it, or the work is done all the same. Afterwards everything works again.
#include "tests/driver/heap_failures.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/cache_folder.h"
#include "tests/driver/draw/raw_buffer.h"
#include "tests/driver/postfx/shown_pictures.h"
#include "tests/random_seed.h"
#include "tests/requests.h"
#include "tests/resource_contents.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <memory>
#include <random>

namespace {

constexpr UINT kSize = 16, kTile = 0x10000;
constexpr host::Texture kPicture{.width = kSize, .height = kSize, .bind = kTarget | kSampled};

// What an application does, as often as it likes, and what it finds afterwards.
struct Work {
    // Runs at least twice on one device, first under a failure, so it has to set up again whatever
    // its own calls change.
    std::function<HRESULT()> run;
    // Work without a find yields an empty list each time, which leaves only errors and return
    // values to judge by.
    std::function<Pixels()> find = [] { return Pixels(); };
};

constexpr D3D10DDIARG_INPUT_ELEMENT_DESC kPosition{.Format = DXGI_FORMAT_R32G32B32A32_FLOAT, .InputRegister = 0};
// The colour is doubled only where the constant has a bit set, so the same program takes either
// path depending on what the buffer holds at the draw.
constexpr std::string_view kTwice = R"(
    ps_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_sampler s0, mode_default
    dcl_resource_texture2d (float,float,float,float) t0
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    sample r0, v1.xyxx, t0, s0
    if_nz cb0[0].x
        add r0, r0, r0
    endif
    mov o0, r0
    ret
)";

// A shader that could not be created still adds its handle, so the list has one entry for each
// stage's text.
std::vector<D3D10DDI_HSHADER> CreateShaders(host::Device& device) {
    std::vector<D3D10DDI_HSHADER> shaders;
    for (const char* const text : kShaderOfStage) shaders.push_back(device.Create(ShaderFromText(text)));
    return shaders;
}

// Destroys from left to right, so views can be named ahead of what they show.
void DestroyAll(host::Device& device, const auto&... objects) {
    (device.Destroy(objects), ...);
}

// --- objects ---------------------------------------------------------------------------------------------------------

Work Objects(host::Device& device) {
    // All objects are made within run, which exposes each creation to the failure. The device may
    // be captured by reference although this function returns, since the parameter is itself a
    // reference to the caller's device.
    return {.run = [&] {
        const std::vector<uint32_t> texels(kSize * kSize, 7);
        const D3D10_DDIARG_SUBRESOURCE_UP contents{texels.data(), kSize * 4, 0};
        const auto texture = device.Create(kPicture, std::span(&contents, 1));
        const auto depth = device.Create(
            host::Texture{.width = kSize, .height = kSize, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = kDepth});
        const auto buffer = CreateBuffer(device, texels, kVertices | kConstants);
        // A null pDrvPrivate marks a resource that was not created, and a view needs one that
        // exists. If either is missing, all three views are left out.
        if (texture.pDrvPrivate && depth.pDrvPrivate) {
            const auto source = device.Create(host::ShaderResourceView{texture});
            const auto target = device.Create(host::RenderTargetView{texture});
            const auto distances = device.Create(host::DepthStencilView{depth});
            DestroyAll(device, source, target, distances);
        }
        // The last objects are created as arguments, in an order the language leaves open, so
        // which of them a given nth hits is up to the compiler.
        DestroyAll(device, texture, depth, buffer, device.Create(host::kDefaultBlend),
                   device.Create(host::kDefaultDepthStencil), device.Create(host::kDefaultRasterizer),
                   device.Create(host::kDefaultSampler), device.Create(std::vector{kPosition}));
        for (const auto shader : CreateShaders(device)) device.Destroy(shader);
        return S_OK;
    }};
}

// --- draws -----------------------------------------------------------------------------------------------------------

Work Draws(host::Device& device) {
    // Both closures share the drawing through the pointer, which keeps it alive as long as the
    // Work. What is created out here precedes the planned failure and is not counted.
    const auto drawing = std::make_shared<Drawing>(device, kSize, kSize);
    const auto source = device.Create(kPicture);
    device.ClearRenderTargetView(device.Create(host::RenderTargetView{source}), kGreen.data());
    const auto view = device.Create(host::ShaderResourceView{source});
    const auto sampler = device.Create(host::kDefaultSampler);
    const auto constants = device.Create(host::Buffer{.size = 16, .bind = kConstants, .usage = kDynamic});
    drawing->SetRectangle(-1, 1, 1, -1);
    return {.run =
                [=, &device] {
                    // Starting from red keeps the picture of an earlier run from passing for this
                    // one's: a run whose draws all go missing leaves red, not the green of the
                    // source.
                    device.ClearRenderTargetView(drawing->view, kRed.data());
                    drawing->SetShaders(kPassExtra, kTwice);
                    device.PsSetShaderResources(0, 1, &view);
                    device.PsSetSamplers(0, 1, &sampler);
                    device.PsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
                    // Filling 16 bytes with 1 makes the first constant 0x01010101, so the second
                    // draw alone takes the branch of kTwice. The third returns to the values of
                    // the first.
                    for (const uint8_t value : {0, 1, 0}) {
                        WriteMapped(device, constants, D3D10_DDI_MAP_WRITE_DISCARD, {16}, ByteVector(16, value));
                        device.Draw(6, 0);
                    }
                    return S_OK;
                },
            .find = [=] { return drawing->Picture(); }};
}

// Vertices that the GPU has written itself, and patches with arguments in a buffer.
Work BufferDraws(host::Device& device) {
    const auto drawing = std::make_shared<Drawing>(device, kSize, kSize);
    // Room for six vertices of four floats, 96 bytes, which is just what the first draw of run
    // writes.
    const auto stream = CreateBuffer(device, std::vector<float>(4 * 6), kVertices | D3D10_DDI_BIND_STREAM_OUTPUT);
    // In the order an indirect draw reads them: six vertices, one instance, starting at vertex 0
    // and instance 0.
    const auto arguments = CreateBuffer(device, std::vector<UINT>{6, 1, 0, 0}, kVertices);
    device.IaSetInputLayout(device.Create(std::vector{kPosition}));
    return {.run =
                [=, &device] {
                    const D3D10DDI_HSHADER none{};
                    const UINT start = 0, stride = 4 * sizeof(float);
                    device.ClearRenderTargetView(drawing->view, kRed.data());
                    drawing->SetShaders(kPassPosition, kWhitePixels);
                    drawing->SetRectangle(-1, 1, 0, -1);
                    // The mask 0xF takes all four components of the position, 16 bytes, which is
                    // also the stride. The vertices therefore lie without gaps and can be read
                    // back as kPosition describes them.
                    host::StreamOutputShader output{.declaration = {{0, 0, 0, 0xF}}, .strides = {stride}};
                    output.geometry.outputs = ShaderFromText(kPassPosition).outputs;
                    device.GsSetShader(device.Create(output));
                    // One target is set and the three other slots are emptied. The offset 0 makes
                    // each run write from the start of the buffer instead of going on behind the
                    // last one.
                    device.SoSetTargets(1, 3, &stream, &start);
                    device.Draw(6, 0);
                    // All four slots are emptied before the buffer becomes a source of vertices,
                    // because it can't be written as a stream and read as input at once.
                    device.SoSetTargets(0, 4, nullptr, nullptr);
                    device.GsSetShader(none);
                    device.IaSetVertexBuffers(0, 1, &stream, &stride, &start);
                    // The number of vertices comes from what the stream output wrote, six here,
                    // and never passes through the application.
                    device.DrawAuto();

                    device.HsSetShader(device.Create(ShaderFromText(kShaderOfStage[3])));
                    device.DsSetShader(device.Create(ShaderFromText(kShaderOfStage[4])));
                    device.IaSetTopology(
                        D3D10_DDI_PRIMITIVE_TOPOLOGY(D3D11_DDI_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST));
                    // With one control point to a patch, the six vertices in the arguments make
                    // six patches.
                    device.DrawInstancedIndirect(arguments, 0);
                    // Both stages and the topology are put back, because the next run begins with
                    // a plain triangle list and would otherwise draw it as patches.
                    device.HsSetShader(none);
                    device.DsSetShader(none);
                    device.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
                    return S_OK;
                },
            .find = [=] { return drawing->Picture(); }};
}

Work Dispatches(host::Device& device) {
    const RawBuffer from = CreateRaw(device, std::vector<uint32_t>(16, 3)), to = CreateRaw(device, {1, 2, 3});
    const auto shader = device.Create(ShaderFromText(kAddNumbers));
    return {.run =
                [=, &device] {
                    const std::vector<uint32_t> numbers = {1, 2, 3};
                    // The numbers are written anew, so that a second run starts from 1, 2, 3 and
                    // not from what the shader made of them.
                    device.Update(to.buffer, numbers.data());
                    device.CsSetShader(shader);
                    device.CsSetShaderResources(0, 1, &from.read);
                    device.CsSetUnorderedAccessViews(0, 1, &to.write, nullptr);
                    for (int i = 0; i < 3; ++i) device.Dispatch(1, 1, 1);
                    return S_OK;
                },
            .find =
                [=, &device] {
                    // The dispatches may still be pending when run returns, so they are finished
                    // before the buffer is read.
                    device.Finish();
                    return device.Contents(to.buffer);
                }};
}

// --- passes ----------------------------------------------------------------------------------------------------------

Work Clears(host::Device& device) {
    host::Texture kind = kPicture;
    // The clear through the unordered access view needs this binding, which kPicture lacks.
    kind.bind |= kAccessed;
    const auto texture = device.Create(kind);
    const auto view = device.Create(host::RenderTargetView{texture});
    const auto access = device.Create(host::UnorderedAccessView{texture});
    return {.run =
                [=, &device] {
                    // Right and bottom edges are exclusive: part covers 4 by 4 texels, other
                    // covers columns 2 to 8 of row 2. They share three texels, which end up red as
                    // other is cleared last, so 13 of the 16 stay green. Clears done in the wrong
                    // order would show.
                    const D3D10_DDI_RECT part{1, 1, 5, 5}, other{2, 2, 9, 3};
                    const std::array<UINT, 4> numbers = {9, 9, 9, 9};
                    // The clear to red covers all of this, so none of the nines may be left in the
                    // picture.
                    device.ClearUnorderedAccessViewUint(access, numbers.data());
                    device.ClearRenderTargetView(view, kRed.data());
                    device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kGreen.data(), &part, 1);
                    device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kRed.data(), &other, 1);
                    return S_OK;
                },
            .find = [=, &device] { return ReadPicture(device, texture, kind); }};
}

Work DepthClears(host::Device& device) {
    const host::Texture kind{.width = kSize, .height = kSize, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = kDepth};
    const auto depth = device.Create(kind);
    const auto view = device.Create(host::DepthStencilView{depth});
    return {.run =
                [=, &device] {
                    device.ClearDepthStencilView(view, D3D10_DDI_CLEAR_DEPTH | D3D10_DDI_CLEAR_STENCIL, 1, 3);
                    // Without the depth flag the depth has to stay as it was: the texture ends
                    // with depth 1 from the first clear and stencil 5 from this one.
                    device.ClearDepthStencilView(view, D3D10_DDI_CLEAR_STENCIL, 1, 5);
                    return S_OK;
                },
            .find = [=, &device] { return ReadPicture(device, depth, kind); }};
}

Work Copies(host::Device& device) {
    const auto first = device.Create(kPicture), second = device.Create(kPicture);
    const auto view = device.Create(host::RenderTargetView{first});
    host::Texture samplesKind = kPicture;
    samplesKind.bind = kTarget;
    samplesKind.samples = 4;
    const auto samples = device.Create(samplesKind);
    const auto samplesView = device.Create(host::RenderTargetView{samples});
    return {.run =
                [=, &device] {
                    // The box of 4 by 4 texels matches the 16 texels below, whose rows are 4 * 4 =
                    // 16 bytes apart.
                    const D3D10_DDI_BOX box{0, 0, 0, 4, 4, 1};
                    const Pixels texels(16, 0x12345678);
                    device.ClearRenderTargetView(view, kRed.data());
                    device.ClearRenderTargetView(samplesView, kGreen.data());
                    // Each step builds on the one before. The second texture turns red here, and
                    // only then does the resolve make the first one green. A green block goes to
                    // (8, 8), the given texels go to (0, 0), and the last copy repeats those at
                    // (4, 4). A step that is lost or out of order changes the final picture.
                    device.ResourceCopy(second, first);
                    device.ResourceResolveSubresource(first, 0, samples, 0, kPicture.format);
                    device.ResourceCopyRegion(second, 0, 8, 8, 0, first, 0, &box, 0);
                    device.Update(second, texels.data(), 16, 0, 0, &box);
                    // Source and target are the same texture, but the blocks from 0 to 4 and from
                    // 4 to 8 don't overlap.
                    device.ResourceCopyRegion(second, 0, 4, 4, 0, second, 0, &box, 0);
                    return S_OK;
                },
            .find = [=, &device] { return ReadPicture(device, second, kPicture); }};
}

Work Mips(host::Device& device) {
    host::Texture kind = kPicture;
    // Four levels of 16, 8, 4 and 2 texels, the last of which fits the staging texture of 2 by 2.
    kind.mips = 4;
    const auto texture = device.Create(kind);
    const auto view = device.Create(host::RenderTargetView{.resource = texture, .count = 1});
    const auto source = device.Create(host::ShaderResourceView{texture});
    const auto last = device.Create(host::Texture{.width = 2, .height = 2, .usage = kStaging});
    return {.run =
                [=, &device] {
                    // The view reaches a single level, so red gets to the smallest one only
                    // through GenMips.
                    device.ClearRenderTargetView(view, kRed.data());
                    device.GenMips(source);
                    return S_OK;
                },
            .find =
                [=, &device] {
                    // With one array slice, subresource 3 is the level of 16 >> 3 = 2 texels.
                    device.ResourceCopyRegion(last, 0, 0, 0, 0, texture, 3, nullptr, 0);
                    device.Finish();
                    return device.Contents(last);
                }};
}

Work Maps(host::Device& device) {
    const auto buffer = device.Create(host::Buffer{.size = 64, .bind = kVertices, .usage = kDynamic});
    const auto copy = device.Create(host::Buffer{.size = 64, .usage = kStaging});
    return {.run =
                [=, &device] {
                    // Discarding allows the driver to hand out other memory while an earlier copy
                    // has yet to read the old. Each round copies, so that the contents before are
                    // still wanted when the next one discards them.
                    for (uint8_t i = 1; i < 4; ++i) {
                        WriteMapped(device, buffer, D3D10_DDI_MAP_WRITE_DISCARD, {64}, ByteVector(64, i));
                        device.ResourceCopy(copy, buffer);
                    }
                    // Only the first 16 bytes change and the rest has to be kept, so the last copy
                    // holds 16 nines and then 48 threes.
                    WriteMapped(device, buffer, D3D10_DDI_MAP_WRITE_NOOVERWRITE, {16}, ByteVector(16, 9));
                    device.ResourceCopy(copy, buffer);
                    return S_OK;
                },
            .find =
                [=, &device] {
                    device.Finish();
                    return device.Contents(copy);
                }};
}

// --- the rest --------------------------------------------------------------------------------------------------------

Work Queries(host::Device& device) {
    const auto drawing = std::make_shared<Drawing>(device, kSize, kSize);
    drawing->SetShaders(kPassPosition, kWhitePixels);
    drawing->SetRectangle(-1, 1, 1, -1);
    // Filled by run and returned by find, which both hold the same list.
    const auto counted = std::make_shared<Pixels>();
    return {.run =
                [=, &device] {
                    // A second run would otherwise append to the results of the first.
                    counted->clear();
                    for (const auto kind : {D3D10DDI_QUERY_OCCLUSION, D3D10DDI_QUERY_OCCLUSIONPREDICATE}) {
                        const auto query = device.Create(D3D10DDIARG_CREATEQUERY{kind});
                        // Leaves the list one entry short. Try accepts that only if the device has
                        // reported an error.
                        if (!query.pDrvPrivate) continue;
                        device.QueryBegin(query);
                        device.Draw(6, 0);
                        device.QueryEnd(query);
                        device.Finish();
                        uint64_t result = 0;
                        // An occlusion query returns a 64-bit count, a predicate a 32-bit BOOL. As
                        // result starts at 0, its upper half is 0 for the predicate too.
                        device.QueryGetData(query, &result, kind == D3D10DDI_QUERY_OCCLUSION ? 8 : 4, 0);
                        counted->push_back(static_cast<uint32_t>(result));
                        if (kind == D3D10DDI_QUERY_OCCLUSIONPREDICATE) device.SetPredication(query, FALSE);
                        device.Draw(6, 0);
                        // Predication is lifted before the query it refers to is destroyed, and
                        // the next draws are to depend on no query.
                        device.SetPredication({}, FALSE);
                        device.Destroy(query);
                    }
                    return S_OK;
                },
            .find = [=] { return *counted; }};
}

Work Tiles(host::Device& device) {
    host::Texture kind{
        .width = 256, .height = 128, .bind = kTarget | kSampled, .misc = D3DWDDM1_3DDI_RESOURCE_MISC_TILED};
    const auto texture = device.Create(kind), other = device.Create(kind);
    const auto pool = device.Create(host::Buffer{.size = 4 * kTile, .misc = D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL});
    const auto view = device.Create(host::RenderTargetView{texture});
    return {.run =
                [=, &device] {
                    // At four bytes a texel, 256 by 128 texels fill two tiles of 64 KiB. One
                    // texture gets tiles 0 and 1 of the pool, the other 2 and 3, so the copy
                    // between them never meets its own source.
                    const UINT first = 0, second = 2;
                    // Shrinking to two tiles first makes each run resize twice, even when the pool
                    // is still large from the last one. It then grows to 20 MiB, or 320 tiles,
                    // without which tile 2 would lie past its end.
                    device.ResizeTilePool(pool, 2 * kTile);
                    device.ResizeTilePool(pool, uint64_t{20} << 20);
                    HRESULT hr =
                        device.UpdateTileMappings(texture, 1, nullptr, nullptr, pool, 1, nullptr, &first, nullptr, 0);
                    // The first failure is kept and returned, while the clear and the copy are
                    // asked for regardless.
                    if (Succeeded(hr))
                        hr = device.UpdateTileMappings(other, 1, nullptr, nullptr, pool, 1, nullptr, &second, nullptr,
                                                       0);
                    device.ClearRenderTargetView(view, kRed.data());
                    device.ResourceCopy(other, texture);
                    return hr;
                },
            .find =
                [=, &device] {
                    host::Texture plain = kind;
                    plain.misc = 0;
                    return ReadPicture(device, other, plain);
                }};
}

Work Presents(host::Device& device) {
    constexpr host::Texture kBuffer{
        .width = kSize, .height = kSize, .bind = kTarget | kShown, .primary = DXGI_DDI_PRIMARY_DESC{}};
    const std::array buffers = {device.Create(kBuffer), device.Create(kBuffer)};
    const auto picture = device.Create(kPicture);
    const auto view = device.Create(host::RenderTargetView{picture});
    return {.run =
                [=, &device] {
                    device.ClearRenderTargetView(view, kRed.data());
                    // Each step is taken only if the last one succeeded, so hr tells of the first
                    // that failed and no buffer is presented without its picture.
                    HRESULT hr = device.dxgi.Blt({.hDstResource = buffers[0],
                                                  .DstRight = kSize,
                                                  .DstBottom = kSize,
                                                  .hSrcResource = picture,
                                                  .Rotate = DXGI_DDI_MODE_ROTATION_IDENTITY});
                    if (Succeeded(hr))
                        hr = device.dxgi.Present({.hSurfaceToPresent = buffers[0], .Flags = kPresentFlip});
                    if (Succeeded(hr)) hr = device.Rotate(buffers);
                    return hr;
                },
            .find =
                [=, &device] {
                    device.kernel.RunGpu();
                    const std::vector<host::Present> presents = device.kernel.TakePresents();
                    // Without a present there is nothing to show, and the empty list differs from
                    // the expected picture. That passes only if run or the device told of a
                    // failure.
                    return presents.empty() ? Pixels() : device.Contents(presents.back());
                }};
}

Work Offers(host::Device& device) {
    const auto texture = device.Create(kPicture);
    const auto view = device.Create(host::RenderTargetView{texture});
    return {.run =
                [=, &device] {
                    device.ClearRenderTargetView(view, kRed.data());
                    // Nothing is drawn after the reclaim, so find expects the red to outlast the
                    // offer.
                    HRESULT hr = device.dxgi.OfferResources1({.phResources = &texture, .Resources = 1, .Priority = 1});
                    device.Flush(0, 0);
                    // Only what was really offered is reclaimed, whereas the flush between happens
                    // in either case.
                    if (Succeeded(hr)) hr = device.dxgi.ReclaimResources({.phResources = &texture, .Resources = 1});
                    return hr;
                },
            .find = [=, &device] { return ReadPicture(device, texture, kPicture); }};
}

// What applications ask beyond the interface.
Work AskingForMore(host::Device& device) {
    // Like the objects, this has nothing to find and returns S_OK in any case.
    return {.run = [&] {
        Introduce(device);
        for (const uint32_t code : {0x20101, 0x40001, 0x40002, 0x40041, 0x40046})
            Ask(device, kStateTag, code, {1, 2, 3});
        device.Destroy(device.Create(ShaderFromText(kShaderOfStage[0])));
        return S_OK;
    }};
}

struct Kind {
    const char* name;
    // Called again for each device, since the handles a Work holds belong to the device it began
    // on.
    Work (*begin)(host::Device& device);
};
constexpr Kind kKinds[] = {
    {"objects", Objects},
    {"draws", Draws},
    {"buffer draws", BufferDraws},
    {"dispatches", Dispatches},
    {"clears", Clears},
    {"depth clears", DepthClears},
    {"copies", Copies},
    {"mips", Mips},
    {"maps", Maps},
    {"queries", Queries},
    {"tiles", Tiles},
    {"presents", Presents},
    {"offers", Offers},
    {"asking for more", AskingForMore},
};

// One set is picked at random for each kind of work, and the test's trace names it by its index
// here. The empty one adds nothing to what the family has.
const std::vector<AdapterBit> kFeatures[] = {
    {},
    {adapter_info::kHardwareBindingTables, adapter_info::kGatherPool},
    {adapter_info::kBindingTablePoolRequired, adapter_info::kLinksPipelines},
    {adapter_info::kMetricsLayer},
    {adapter_info::kThreadingLayer},
};

// Learn runs a kind of work undisturbed for its result and its number of allocations. Try then
// repeats it with one of these numbers failing and compares. Each uses a new device on the adapter
// it is given, so no broken state passes from one try to the next.
class HeapFailures : public testing::TestWithParam<Family> {
protected:
    // Returns how many allocations the work takes.
    uint32_t Learn(host::Adapter& adapter, const Kind& kind, Pixels& expected) {
        host::Device device(adapter);
        const Work work = kind.begin(device);
        // Planning a failure is what turns the counting on, as 0 would count nothing. The largest
        // number stands for one that is not reached.
        const DriverAllocationFails none(UINT32_MAX);
        EXPECT_EQ(work.run(), S_OK);
        expected = work.find();
        // What find takes is counted as well. In Try the failure is over by then, so with a high
        // nth it may not strike at all, and the result then has to be right.
        return none.Allocations();
    }

    template <class Failure>
    void Try(host::Adapter& adapter, const Kind& kind, uint32_t nth, const Pixels& expected) {
        host::Device device(adapter);
        const Work work = kind.begin(device);
        HRESULT hr = S_OK;
        {
            // The block ends the failure before find is called, so that reading the result has all
            // the heap it needs.
            const Failure failure(nth);
            hr = work.run();
        }
        const Pixels found = work.find();
        // Either an error of the device or a failed hr counts as telling. If there is neither, the
        // work must have been done in full. The errors are taken in any case, whatever hr says.
        if (device.TakeErrors().empty() && Succeeded(hr)) {
            EXPECT_EQ(found, expected) << "nobody was told";
        }
        // The same device has to recover: with the heap back, the same work must succeed and give
        // the undisturbed result, even if the application was told of a failure before.
        EXPECT_EQ(work.run(), S_OK);
        EXPECT_EQ(work.find(), expected) << "afterwards";
    }

    // Belongs to the fixture, which is made anew for each test, so it lasts for all devices and
    // adapters of one test.
    const CacheFolder folder_;
};
ON_BOTH_FAMILIES(HeapFailures);

// What is noted of a shader when it is bound, for crashes and for a better program, is worth no draw.
TEST_P(HeapFailures, CostNoDrawOfANewShader) {
    host::Adapter adapter(GetParam());
    // Starts as true to let the first round in. If the draw takes five allocations, rounds 1 to 5
    // strike, and round 6 runs undisturbed and ends the loop.
    bool hasStruck = true;
    for (uint32_t nth = 1; hasStruck; ++nth) {
        SCOPED_TRACE(nth);
        host::Device device(adapter);
        Drawing drawing(device, 4, 4);
        drawing.SetShaders(kPassPosition, kConstantColor);
        drawing.SetRectangle(-1, 1, 1, -1);
        // Drawn with another pixel shader first, so that what a device's first draw needs is there
        // already and the failure meets what the new shader adds.
        device.Draw(6, 0);
        const auto white = device.Create(ShaderFromText(kWhitePixels));
        device.PsSetShader(white);
        {
            const DriverAllocationFails failure(nth);
            device.Draw(6, 0);
            // Has to be asked within the block, because the plan is reset when failure is
            // destroyed.
            hasStruck = failure.HasStruck();
        }
        // Stricter than Try: here being told is no excuse, and each texel must be white whichever
        // allocation failed.
        EXPECT_THAT(device.TakeErrors(), testing::IsEmpty());
        EXPECT_THAT(drawing.Picture(), testing::Each(0xFFFFFFFFu));
    }
}

// Two of each kind's allocations, or with EACH_ALLOCATION in the environment all of them, which takes a while.
TEST_P(HeapFailures, AreToldOrBorne) {
    // Only the presence of the variable counts, so even a value of 0 turns it on.
    const bool triesEach = std::getenv("EACH_ALLOCATION");
    // All choices below come from this one sequence, so a further call of random() changes every
    // later choice for the same seed.
    std::mt19937 random(RandomSeed());
    for (const Kind& kind : kKinds) {
        const size_t features = random() % std::size(kFeatures);
        AdapterInfo info = InfoWith(GetParam(), kFeatures[features]);
        info.Set(adapter_info::kNoShaderCache, random() % 2);
        std::optional<PostProcessed> postProcessed;
        // Happens for about one kind in three. Being declared ahead of the adapter, it is also
        // destroyed after it.
        if (random() % 3 == 0) postProcessed.emplace(info);
        SCOPED_TRACE(testing::Message() << kind.name << " with features " << features
                                        << (postProcessed ? ", post-processed" : ""));
        // These too come before the adapter and go after it, so the settings hold for its whole
        // life.
        const SwitchedOn compresses("RenderCompression", random() % 2), hasBlocks("HierarchicalDepth", random() % 2);
        host::Adapter adapter(info);
        Pixels expected;
        const uint32_t allocations = Learn(adapter, kind, expected);
        // Work that takes no allocations is not tried at all, which also keeps the remainder below
        // from dividing by 0.
        for (uint32_t i = 0; i < (triesEach ? allocations : std::min(allocations, 2u)); ++i) {
            // Allocations are numbered from 1: with 40 of them, a random 83 gives 1 + 83 % 40 = 4.
            // Both picks may be the same.
            const uint32_t nth = 1 + (triesEach ? i : random() % allocations);
            SCOPED_TRACE(testing::Message() << "allocation " << nth << " of " << allocations);
            Try<DriverAllocationFails>(adapter, kind, nth, expected);
            // Adds to the trace above, so a failure in the second try names the allocation as
            // well.
            SCOPED_TRACE("and all after it");
            Try<DriverHeapEnds>(adapter, kind, nth, expected);
        }
    }
}

}  // namespace
