/*
 * Creates resources with known bytes, creates views of parts of them and checks that the resulting
 * surface states lead to exactly those parts. SeenThrough reads texels by way of a view's state,
 * and the tests compare them with the resource's own contents or with the bytes that were
 * uploaded. Tables of cases drive the tests for sampled views, written views and buffers. Where
 * there are no texels to compare, the tests look at the view's fields, the packed depth command or
 * the reported errors.
 */
#include "driver/core/resources/views/view_surfaces.h"
#include "tests/core/core_test.h"
#include "tests/core/resources/seen_through.h"
#include "tests/resource_flags.h"

namespace CORE {
namespace {

constexpr UINT kSampledDepth = kDepth | kSampled;

class SUITE(Views) : public CoreTest {
protected:
    // With other bytes in every subresource.
    D3D10DDI_HRESOURCE CreateFilled(const host::Texture& texture) {
        // Wide enough for the textures in both tables: the longest row has 70 texels of 4 bytes,
        // and no subresource has more than 16 rows. Volumes step by the slice pitch from one depth
        // slice to the next.
        constexpr UINT kRowPitch = 1024, kSlicePitch = 16 * kRowPitch;
        std::vector<D3D10_DDIARG_SUBRESOURCE_UP> contents;
        // A volume's mip is one subresource whatever its depth, so depth isn't counted. Starting
        // 77 bytes later for each subresource makes a view of the wrong mip or slice show other
        // bytes.
        for (UINT i = 0; i < texture.mips * texture.slices; ++i)
            contents.push_back({&noise_[i * 77], kRowPitch, kSlicePitch});
        return device.Create(texture, contents);
    }

private:
    // Large enough for the last subresource of a texture to start late and still read whole
    // slices, such as the 9 * 16 KiB of the volume's first mip.
    const ByteVector noise_ = Pattern(1 << 20, 1);
};

// The defaults for format and type are what a view of a plain 2D texture should get, so cases name
// them where they differ or where a later field needs them.
struct SampledCase {
    const char* name;
    host::Texture texture;
    host::ShaderResourceView view;
    uint16_t format = 0x0C7;  // in the surface state
    host::SurfaceType type = host::SurfaceType::Texture2D;
};

// The view's resource is left out here and filled in by the test. "some mips of some slices" reads
// as mips 1 and 2 of slices 2 to 4. "faces" takes slices 4 to 6 and so crosses from the first cube
// into the second, which a 2D view may do. "later cubes" gives no count and gets the 12 slices
// from 6 on.
const SampledCase kSampledCases[] = {
    {"1D", {.width = 37, .mips = 3, .dimension = k1D}, {}, 0x0C7, host::SurfaceType::Texture1D},
    {"slices of 1D",
     {.width = 37, .mips = 3, .slices = 5, .dimension = k1D},
     {.mip = 1, .first = 1, .count = 3},
     0x0C7,
     host::SurfaceType::Texture1D},
    {"2D", {.width = 70, .height = 13, .mips = 5}, {}},
    {"some mips of some slices", {.width = 70, .height = 13, .mips = 5, .slices = 6}, {{}, {}, 1, 2, 2, 3}},
    {"cube",
     {.width = 16, .height = 16, .mips = 5, .slices = 6, .dimension = kCube},
     {},
     0x0C7,
     host::SurfaceType::Cube},
    {"later cubes",
     {.width = 16, .height = 16, .slices = 18, .dimension = kCube},
     {.first = 6},
     0x0C7,
     host::SurfaceType::Cube},
    {"faces",
     {.width = 16, .height = 16, .slices = 12, .dimension = kCube},
     {.first = 4, .count = 3, .dimension = k2D}},
    {"volume",
     {.width = 20, .height = 12, .depth = 9, .mips = 4, .dimension = k3D},
     {.mip = 1},
     0x0C7,
     host::SurfaceType::Texture3D},
    {"sRGB",
     {.width = 9, .height = 9, .format = DXGI_FORMAT_R8G8B8A8_TYPELESS},
     {.format = DXGI_FORMAT_R8G8B8A8_UNORM_SRGB},
     0x0C8},
    {"a typeless format",
     {.width = 9, .height = 9, .format = DXGI_FORMAT_R32G32_TYPELESS},
     {.format = DXGI_FORMAT_R32G32_UINT},
     0x087},
    {"blocks",
     {.width = 52, .height = 36, .format = DXGI_FORMAT_BC1_TYPELESS, .mips = 6},
     {.format = DXGI_FORMAT_BC1_UNORM_SRGB},
     0x18B},
    {"16-bit depth",
     {.width = 9, .height = 9, .format = DXGI_FORMAT_R16_TYPELESS, .bind = kSampledDepth},
     {.format = DXGI_FORMAT_R16_UNORM},
     0x10A},
    {"24-bit depth",
     {.width = 9, .height = 9, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kSampledDepth},
     {.format = DXGI_FORMAT_R24_UNORM_X8_TYPELESS},
     0x0D9},
    {"depth with stencil apart",
     {.width = 9, .height = 9, .format = DXGI_FORMAT_R32G8X24_TYPELESS, .bind = kSampledDepth},
     {.format = DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS},
     0x0D8},
};

TEST_F(SUITE(Views), ShowShadersTheTexelsOfTheirPart) {
    // A copy, since the bind flags and the resource are filled in for each case.
    for (SampledCase test : kSampledCases) {
        SCOPED_TRACE(test.name);
        test.texture.bind |= kSampled;
        test.view.resource = CreateFilled(test.texture);
        const auto view = device.Create(test.view);
        ASSERT_TRUE(view.pDrvPrivate);

        SeenThrough seen(view);
        EXPECT_EQ(seen.surface.type, test.type);
        EXPECT_EQ(seen.surface.format->code, test.format);
        // Zero mips in a case stand for the rest of the chain: the volume has 4 mips and its view
        // starts at 1, which leaves 3.
        const UINT mips = test.view.mips ? test.view.mips : test.texture.mips - test.view.mip;
        for (UINT mip = 0; mip < mips; ++mip) {
            const UINT inResource = test.view.mip + mip;
            // Likewise zero slices stand for the rest. Arrays keep their slice count in all mips,
            // as in 18 - 6 = 12 for the later cubes, while a volume loses depth: 9 >> 1 = 4 slices
            // in mip 1, then 2, then 1. The larger of the two numbers is the one that applies.
            const UINT slices = test.view.count
                                    ? test.view.count
                                    : std::max(test.texture.slices - test.view.first, test.texture.depth >> inResource);
            // The view counts mips and slices from its own start, the resource from its beginning,
            // hence the added offsets on one side.
            for (UINT slice = 0; slice < slices; ++slice)
                EXPECT_EQ(seen.Texels(mip, slice),
                          device.Contents<uint8_t>(test.view.resource, inResource, test.view.first + slice));
        }
    }
}

// --- parts with memory of their own --------------------------------------------------------------------------------

TEST_F(SUITE(Views), ShowStencilFromItsOwnSurface) {
    constexpr UINT kSize = 12;
    const ByteVector packed = Pattern(kSize * kSize * 4, 1);
    ByteVector stencil;
    // In the packed format stencil is the top byte of each 4-byte texel, so byte 3 of each is what
    // the view should show, 144 bytes in all.
    for (size_t texel = 0; texel < packed.size(); texel += 4) stencil.push_back(packed[texel + 3]);

    const host::Texture texture{
        .width = kSize, .height = kSize, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kSampledDepth};
    const D3D10_DDIARG_SUBRESOURCE_UP contents{packed.data(), kSize * 4, 0};
    const auto view = device.Create(host::ShaderResourceView{.resource = device.Create(texture, {&contents, 1}),
                                                             .format = DXGI_FORMAT_X24_TYPELESS_G8_UINT});
    EXPECT_EQ(SeenThrough(view).Texels(), stencil);
}

TEST_F(SUITE(Views), ShowEachPlaneInItsFormat) {
    constexpr UINT kWidth = 24, kHeight = 10;
    // NV12 has a full plane of luma, 24 * 10 = 240 bytes, followed by 5 rows of 12 chroma pairs,
    // 120 bytes more. Both planes have rows of 24 bytes, so one pitch serves the whole upload.
    const ByteVector planes = Pattern(kWidth * kHeight * 3 / 2, 1);
    const host::Texture texture{.width = kWidth, .height = kHeight, .format = DXGI_FORMAT_NV12, .bind = kSampled};
    const D3D10_DDIARG_SUBRESOURCE_UP contents{planes.data(), kWidth, 0};
    // The view's format picks the plane: one channel for luma, two for chroma.
    host::ShaderResourceView view{.resource = device.Create(texture, {&contents, 1}), .format = DXGI_FORMAT_R8_UNORM};
    const auto luma = device.Create(view);
    view.format = DXGI_FORMAT_R8G8_UNORM;
    const auto chroma = device.Create(view);

    // Joined in the order of the upload, the two planes must give back all 360 bytes, with nothing
    // shared or left out.
    EXPECT_EQ(Joined(SeenThrough(luma).Texels(), SeenThrough(chroma).Texels()), planes);
}

// --- views that are written ----------------------------------------------------------------------------------------

struct WrittenCase {
    const char* name;
    host::Texture texture;
    UINT mip = 0;
    UINT first = 0;
    // Zero where the texture has a single slice; the test then expects a view of one.
    UINT count = 0;
};

// The numbers are mip, first slice and count. For the volume the slices are depth slices: mip 1 is
// 9 >> 1 = 4 deep, and the view takes slices 1 and 2.
const WrittenCase kWrittenCases[] = {
    {"a mip", {.width = 70, .height = 13, .mips = 5}, 3},
    {"a mip of some slices", {.width = 70, .height = 13, .mips = 5, .slices = 6}, 1, 2, 3},
    {"faces", {.width = 16, .height = 16, .mips = 3, .slices = 6, .dimension = kCube}, 1, 4, 2},
    {"slices of a volume's mip", {.width = 20, .height = 12, .depth = 9, .mips = 3, .dimension = k3D}, 1, 1, 2},
    {"1D", {.width = 37, .slices = 3, .dimension = k1D}, 0, 1, 1},
};

// Two texels share an element, and in it red and blue.
TEST_F(SUITE(Views), ShowPairsOfTexels) {
    using testing::ElementsAre;
    // Two elements of 4 bytes make a row of four texels; distinct values tell which byte ended up
    // in which channel.
    const std::array<uint8_t, 8> elements = {10, 20, 30, 40, 50, 60, 70, 80};
    const D3D10_DDIARG_SUBRESOURCE_UP contents{elements.data(), 8};
    const auto show = [&](DXGI_FORMAT format) {
        const auto texture =
            device.Create(host::Texture{.width = 4, .format = format, .bind = kSampled}, {&contents, 1});
        return SeenThrough(device.Create(host::ShaderResourceView{texture}));
    };
    // The bytes run red, green, blue, green. Texel 3 is the second of its pair, so it takes the
    // later green, 80, with the shared red 50 and blue 70.
    SeenThrough redFirst = show(DXGI_FORMAT_R8G8_B8G8_UNORM);
    EXPECT_THAT(redFirst.ColorAt(0, 0), ElementsAre(10, 20, 30, 255));
    EXPECT_THAT(redFirst.ColorAt(3, 0), ElementsAre(50, 80, 70, 255));
    // Here green comes first: green, red, green, blue. YUY2 has the same layout, with luma showing
    // up as green and the two chroma values as red and blue. Texel 1 takes the second green, 30,
    // and texel 2 the first green of the next element, 50.
    for (const DXGI_FORMAT format : {DXGI_FORMAT_G8R8_G8B8_UNORM, DXGI_FORMAT_YUY2}) {
        SeenThrough greenFirst = show(format);
        EXPECT_THAT(greenFirst.ColorAt(1, 0), ElementsAre(20, 30, 40, 255));
        EXPECT_THAT(greenFirst.ColorAt(2, 0), ElementsAre(60, 50, 80, 255));
    }
}

TEST_F(SUITE(Views), LetTheGpuWriteTheirPart) {
    for (WrittenCase test : kWrittenCases) {
        SCOPED_TRACE(test.name);
        // Both kinds of view are made of one resource, so it needs both bind flags.
        test.texture.bind = kTarget | kAccessed;
        const D3D10DDI_HRESOURCE resource = CreateFilled(test.texture);
        const auto check = [&](auto view) {
            // Leaves just the lambda, so a refused render target view doesn't keep the unordered
            // access view from being checked.
            ASSERT_TRUE(view.pDrvPrivate);
            SeenThrough seen(view);
            const UINT count = test.count ? test.count : 1;
            EXPECT_EQ(seen.surface.sliceCount, count);
            for (UINT slice = 0; slice < count; ++slice)
                EXPECT_EQ(seen.Texels(0, slice), device.Contents<uint8_t>(resource, test.mip, test.first + slice));
        };
        check(device.Create(host::RenderTargetView{resource, {}, test.mip, 0, test.first, test.count}));
        check(device.Create(host::UnorderedAccessView{resource, {}, test.mip, 0, test.first, test.count}));
    }
}

// The kinds that an adapter's setting can ask for, and how many pixels of 4 bytes an element then holds.
TEST_F(SUITE(Views), WriteLinearTargetsSeveralPixelsAtATime) {
    // Kinds 3 and 4 pack pixels together and the others leave one to an element. The surface
    // shrinks to match: with 4 pixels to an element, a line of 64 becomes 16 wide.
    constexpr std::pair<uint32_t, UINT> kPixelsByKind[] = {{0, 1}, {2, 1}, {3, 2}, {4, 4}, {5, 1}};
    for (const auto& [kind, pixels] : kPixelsByKind) {
        SCOPED_TRACE(kind);
        // Declared before the adapter, so the setting is in place when the adapter is built and
        // lasts until it is gone.
        const SwitchedOn aliases("LinearTargetAlias", kind);
        host::Adapter aliasing(kFamily);
        host::Device other(aliasing);
        const host::Texture line{.width = 64, .format = DXGI_FORMAT_B8G8R8A8_UNORM, .bind = kTarget, .dimension = k1D};
        const auto view = other.Create(host::RenderTargetView{other.Create(line)});
        EXPECT_EQ(Look(view).aliasPixels, pixels);
        EXPECT_EQ(Look(view).surfaceState.Get<surface::kWidth>(), 64 / pixels);

        const auto video =
            other.Create(host::Texture{.width = 64, .height = 4, .format = DXGI_FORMAT_NV12, .bind = kTarget});
        // Made linear by hand before the view is created, because the view's state is worked out
        // from the layout at creation.
        ResourceFrom(video)->main.layout->tileMode = TileMode::Linear;
        const auto colors = other.Create(host::RenderTargetView{.resource = video, .format = DXGI_FORMAT_R8G8_UNORM});
        // Without the alias the state must have the chroma plane's own width, 64 / 2 = 32 pairs,
        // whichever kind was set.
        EXPECT_EQ(WithoutAlias(DeviceFrom(other.tables.hDevice), Look(colors)).Get<surface::kWidth>(), 32);
    }
}

TEST_F(SUITE(Views), DescribeDepthForTheCommandsThatSetIt) {
    const auto texture = device.Create(host::Texture{.width = 100,
                                                     .height = 60,
                                                     .format = DXGI_FORMAT_R24G8_TYPELESS,
                                                     .bind = kSampledDepth,
                                                     .mips = 3,
                                                     .slices = 5});
    const auto view = device.Create(host::DepthStencilView{.resource = texture,
                                                           .format = DXGI_FORMAT_D24_UNORM_S8_UINT,
                                                           .mip = 1,
                                                           .first = 2,
                                                           .count = 2,
                                                           .flags = D3D11_DDI_CREATE_DSV_READ_ONLY_STENCIL});
    ASSERT_TRUE(view.pDrvPrivate);
    const std::array<uint32_t, 8> command = Look(view).depthBuffer.Dwords();
    // Masked out of the comparison below, so the test holds whether or not the texture gets a
    // hierarchical surface.
    constexpr uint32_t kHierarchical = 1 << 22;
    EXPECT_EQ(command[1] & ~kHierarchical, 1u << 29 | 1 << 28 | 3 << 18);  // 2D, written but for stencil, D24
    // Sizes are stored less one, so 60 and 100 become 59 and 99. They stay those of mip 0 although
    // the view shows mip 1, since the mip is chosen by a field of its own.
    EXPECT_EQ(command[4], 59u << 18 | 99 << 4 | 1);                        // the whole surface, mip 1
    EXPECT_EQ(command[5], 1u << 21 | 2 << 10);                             // one more slice after slice 2
    EXPECT_EQ(command[7], 3u << 21);
}

// --- buffers -------------------------------------------------------------------------------------------------------

struct BufferCase {
    const char* name;
    host::Buffer buffer;
    DXGI_FORMAT format;
    UINT flags;
    // Where the view should start and how much it should show: 3 and 5 times the element size.
    // That is 12 and 20 for elements of 4 bytes, 72 and 120 for structures of 24.
    UINT firstByte, bytes;  // of elements 3 to 7
    uint16_t surfaceFormat;
};

// Goes into the flags of shader resource views as well as unordered access views; the raw flag has
// the same value for both.
constexpr UINT kRaw = D3D11_DDI_BUFFER_UAV_FLAG_RAW;
const BufferCase kBufferCases[] = {
    {"typed", {.size = 256}, DXGI_FORMAT_R16G16_FLOAT, 0, 12, 20, 0x0D0},
    {"raw",
     {.size = 256, .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS},
     DXGI_FORMAT_R32_TYPELESS,
     kRaw,
     12,
     20,
     0x1FF},
    {"structured",
     {.size = 240, .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED, .stride = 24},
     DXGI_FORMAT_UNKNOWN,
     0,
     72,
     120,
     0x1FF},
};

TEST_F(SUITE(Views), ShowElementsOfBuffers) {
    const ByteVector contents = Pattern(256, 1);
    for (BufferCase test : kBufferCases) {
        SCOPED_TRACE(test.name);
        test.buffer.bind = kSampled | kAccessed;
        // The pattern has 256 bytes, enough for the largest buffer; the structured one takes the
        // first 240, which are 10 structures.
        const D3D10DDI_HRESOURCE buffer = device.Create(test.buffer, contents.data());
        const auto check = [&](auto view) {
            ASSERT_TRUE(view.pDrvPrivate);
            SeenThrough seen(view);
            EXPECT_EQ(seen.surface.format->code, test.surfaceFormat);
            // Compares the length too, so a view that runs past element 7 fails even if its first
            // bytes are right.
            EXPECT_THAT(seen.Texels(), testing::ElementsAreArray(&contents[test.firstByte], test.bytes));
        };
        check(device.Create(host::ShaderResourceView{
            .resource = buffer, .format = test.format, .first = 3, .count = 5, .flags = test.flags}));
        check(device.Create(host::UnorderedAccessView{
            .resource = buffer, .format = test.format, .first = 3, .count = 5, .flags = test.flags}));
    }
}

// The kernel driver reports what a failed creation leaves behind.
TEST_F(SUITE(Views), KeepACounterForBuffersThatShadersAppendTo) {
    constexpr UINT kStructured = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED;
    const auto buffer = device.Create(host::Buffer{.size = 64, .bind = kAccessed, .misc = kStructured, .stride = 16});
    // The flags are the last of the positional fields; the zeros before them leave the range at
    // its defaults.
    const auto create = [&](UINT flags) {
        return device.Create(host::UnorderedAccessView{buffer, {}, 0, 0, 0, 0, flags});
    };
    EXPECT_FALSE(Look(create(0)).counter);
    EXPECT_TRUE(Look(create(D3D11_DDI_BUFFER_UAV_FLAG_APPEND)).counter);
    EXPECT_TRUE(Look(create(D3D11_DDI_BUFFER_UAV_FLAG_COUNTER)).counter);

    // Runs the creation with kernel calls failing in turn. It may get by without the failed call
    // or give up, but the two results must agree: a view and no error, or no view and exactly one.
    WithEachCallFailing(adapter.kernel, E_OUTOFMEMORY, [&] {
        const bool created = create(D3D11_DDI_BUFFER_UAV_FLAG_APPEND).pDrvPrivate;
        EXPECT_EQ(device.TakeErrors().size(), created ? 0 : 1);
    });
}

// --- other threads -------------------------------------------------------------------------------------------------

// Another thread may create a view in the moment when a map has taken the old memory away.
TEST_F(SUITE(Views), AreCreatedWhileTheirResourceChangesMemory) {
    constexpr UINT kDynamic = D3D10_DDI_USAGE_DYNAMIC;
    // A plain texture, the second plane of a planar one and a buffer, since their states are put
    // together from different parts of the resource.
    const host::ShaderResourceView kViews[] = {
        {.resource = device.Create(host::Texture{.width = 16, .height = 16, .bind = kSampled, .usage = kDynamic})},
        {.resource = device.Create(
             host::Texture{.width = 16, .height = 16, .format = DXGI_FORMAT_NV12, .bind = kSampled, .usage = kDynamic}),
         .format = DXGI_FORMAT_R8G8_UNORM},
        {.resource = device.Create(host::Buffer{.size = 64, .bind = kSampled, .usage = kDynamic}),
         .format = DXGI_FORMAT_R32_UINT,
         .count = 16},
    };
    for (const host::ShaderResourceView& view : kViews) {
        Resource& resource = *ResourceFrom(view.resource);
        // Created while the memory is in place, as the state to compare with.
        const SurfaceState usual = Look(device.Create(view)).surfaceState;
        // Moving the allocation out brings about on one thread the moment that a map on another
        // would, so the result doesn't hang on timing.
        GpuAllocation taken = std::move(resource.main);
        const auto created = device.Create(view);
        // Put back before the check, so the resource owns its memory again whatever the comparison
        // finds.
        resource.main = std::move(taken);
        EXPECT_EQ(Look(created).surfaceState, usual);
    }
}

// --- refusals ------------------------------------------------------------------------------------------------------

TEST_F(SUITE(Views), RefuseWhatTheResourceDoesNotHave) {
    device.bearsAllErrors = true;
    const host::Texture array{
        .width = 16, .height = 16, .bind = kSampled | kTarget | kAccessed, .mips = 3, .slices = 4};
    const D3D10DDI_HRESOURCE texture = device.Create(array);
    const D3D10DDI_HRESOURCE buffer = device.Create(host::Buffer{.size = 64, .bind = kSampled});
    // One short of the value that stands for everything, so it counts as a real number, far beyond
    // what the resource has. Adding it to a first index must not make the range look valid.
    constexpr UINT kHuge = kAllInView - 1;

    // Most ranges here miss by little: mip 2 exists but two mips from there don't fit into 3, and
    // slice 4 is one past the last. The buffer holds 64 / 4 = 16 elements, and 12 + 5 needs 17.
    const host::ShaderResourceView kBad[] = {
        {.resource = texture, .mip = 2, .mips = 2},
        {.resource = texture, .mip = 3, .mips = 1},
        {.resource = texture, .mip = 1, .mips = kHuge},
        {.resource = texture, .first = 4, .count = 1},
        {.resource = texture, .first = 2, .count = kHuge},
        {.resource = texture, .dimension = k3D},
        {.resource = texture, .format = DXGI_FORMAT_R32G32B32A32_FLOAT},  // texels of another size
        {.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .first = 12, .count = 5},
        {.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .first = 1, .count = kHuge},
        {.resource = buffer, .count = 4},  // elements of no size
    };
    for (const host::ShaderResourceView& bad : kBad) {
        SCOPED_TRACE(&bad - kBad);
        EXPECT_FALSE(device.Create(bad).pDrvPrivate);
        // A refusal must report one error, not several, and must leave no view behind.
        EXPECT_THAT(device.TakeErrors(), testing::ElementsAre(E_INVALIDARG));
    }
    // The texture wasn't created to be bound as depth, nor does it have a depth format.
    EXPECT_FALSE(device.Create(host::DepthStencilView{texture}).pDrvPrivate);
    EXPECT_THAT(device.TakeErrors(), testing::ElementsAre(E_INVALIDARG));
}

TEST_F(SUITE(Views), NeedAResource) {
    device.bearsAllErrors = true;
    std::array<uint32_t, 5> privateMemory;
    const D3D10DDI_HRENDERTARGETVIEW view{privateMemory.data()};
    const D3D10DDIARG_CREATERENDERTARGETVIEW ofNothing{};
    // Two ways of having no resource: arguments whose handle is null, and no arguments at all.
    for (const auto* arguments : {&ofNothing, static_cast<const D3D10DDIARG_CREATERENDERTARGETVIEW*>(nullptr)}) {
        // Filled again for each round, so the second can't profit from what the first left there.
        // The pattern isn't zero, so a destroy that took untouched private memory for a live view
        // would follow a wild pointer instead of finding null.
        privateMemory.fill(0xCDCDCDCD);
        device.CreateRenderTargetView(arguments, view, nullptr);
        EXPECT_THAT(device.TakeErrors(), testing::ElementsAre(kErrNullArgument));
        device.DestroyRenderTargetView(view);  // as some runtimes do
    }
}

}  // namespace
}  // namespace CORE
