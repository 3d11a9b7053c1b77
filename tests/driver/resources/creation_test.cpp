#include "tests/device_test.h"

#include <algorithm>
#include <array>
#include <numeric>
#include <vector>

namespace {

using host::Buffer;
using host::Texture;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr UINT kTarget = D3D10_DDI_BIND_RENDER_TARGET;
constexpr UINT kSampled = D3D10_DDI_BIND_SHADER_RESOURCE;
constexpr UINT kDepth = D3D10_DDI_BIND_DEPTH_STENCIL;
constexpr UINT kShown = D3D10_DDI_BIND_PRESENT;

class Resources : public DeviceTest {};
ON_BOTH_FAMILIES(Resources);

struct Contents {
    uint32_t rowBytes;
    uint32_t rows;
    std::vector<uint8_t> bytes;  // of all depth slices
};

// Different bytes in every place of every subresource.
std::vector<Contents> ContentsFor(const Texture& texture, uint32_t elementBytes, uint32_t block) {
    std::vector<Contents> all;
    for (UINT slice = 0; slice < texture.slices; ++slice)
        for (UINT mip = 0; mip < texture.mips; ++mip) {
            const auto elements = [&](UINT texels, uint32_t size) {
                return (std::max(texels >> mip, 1u) + size - 1) / size;
            };
            Contents contents{elements(texture.width, block) * elementBytes, elements(texture.height, block), {}};
            contents.bytes.resize(contents.rowBytes * contents.rows * elements(texture.depth, 1));
            std::iota(contents.bytes.begin(), contents.bytes.end(), static_cast<uint8_t>(all.size() * 37));
            all.push_back(std::move(contents));
        }
    return all;
}

std::vector<D3D10_DDIARG_SUBRESOURCE_UP> RecordsOf(const std::vector<Contents>& all) {
    std::vector<D3D10_DDIARG_SUBRESOURCE_UP> records;
    for (const Contents& one : all) records.push_back({one.bytes.data(), one.rowBytes, one.rowBytes * one.rows});
    return records;
}

const struct {
    const char* name;
    Texture texture;
    uint32_t elementBytes;
    uint32_t block = 1;
} kTextures[] = {
    {"1D array with mips",
     {.width = 37,
      .format = DXGI_FORMAT_R32G32_FLOAT,
      .bind = kSampled,
      .mips = 6,
      .slices = 3,
      .dimension = D3D10DDIRESOURCE_TEXTURE1D},
     8},
    {"2D", {.width = 64, .height = 48, .bind = kSampled}, 4},
    {"2D array with mips, immutable",
     {.width = 50, .height = 70, .bind = kSampled, .usage = D3D10_DDI_USAGE_IMMUTABLE, .mips = 7, .slices = 3},
     4},
    {"dynamic",
     {.width = 33, .height = 9, .format = DXGI_FORMAT_R8_UNORM, .bind = kSampled, .usage = D3D10_DDI_USAGE_DYNAMIC},
     1},
    {"staging, with mips",
     {.width = 20, .height = 30, .format = DXGI_FORMAT_R16G16B16A16_FLOAT, .usage = D3D10_DDI_USAGE_STAGING, .mips = 5},
     8},
    {"volume with mips",
     {.width = 20,
      .height = 18,
      .depth = 9,
      .format = DXGI_FORMAT_R16_UNORM,
      .bind = kSampled,
      .mips = 4,
      .dimension = D3D10DDIRESOURCE_TEXTURE3D},
     2},
    {"staging volume",
     {.width = 7,
      .height = 5,
      .depth = 4,
      .usage = D3D10_DDI_USAGE_STAGING,
      .mips = 2,
      .dimension = D3D10DDIRESOURCE_TEXTURE3D},
     4},
    {"cubes",
     {.width = 16, .height = 16, .bind = kSampled, .mips = 5, .slices = 12, .dimension = D3D10DDIRESOURCE_TEXTURECUBE},
     4},
    {"target", {.width = 100, .height = 60, .bind = kTarget | kSampled, .mips = 3, .slices = 2}, 4},
    {"elements of 12 bytes", {.width = 33, .height = 20, .format = DXGI_FORMAT_R32G32B32_FLOAT, .bind = kSampled}, 12},
    {"blocks", {.width = 60, .height = 36, .format = DXGI_FORMAT_BC1_UNORM, .bind = kSampled, .mips = 6}, 8, 4},
    {"large blocks", {.width = 20, .height = 12, .format = DXGI_FORMAT_BC7_UNORM, .bind = kSampled, .mips = 5}, 16, 4},
    {"depth", {.width = 70, .height = 40, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth}, 4},
    {"1D depth",
     {.width = 70, .format = DXGI_FORMAT_D16_UNORM, .bind = kDepth, .dimension = D3D10DDIRESOURCE_TEXTURE1D},
     2},
};

TEST_P(Resources, TexturesHoldWhatTheyWereCreatedWith) {
    for (const auto& [name, texture, elementBytes, block] : kTextures) {
        SCOPED_TRACE(name);
        const auto contents = ContentsFor(texture, elementBytes, block);
        const D3D10DDI_HRESOURCE resource = device.Create(texture, RecordsOf(contents));
        ASSERT_THAT(device.TakeErrors(), IsEmpty());
        for (size_t i = 0; i < contents.size(); ++i) {
            const UINT mip = i % texture.mips;
            const size_t sliceBytes = contents[i].rowBytes * contents[i].rows;
            for (size_t z = 0; z * sliceBytes < contents[i].bytes.size(); ++z) {
                const auto* expected = &contents[i].bytes[z * sliceBytes];
                ASSERT_EQ(device.Contents<uint8_t>(resource, mip, i / texture.mips + z),
                          std::vector(expected, expected + sliceBytes))
                    << "subresource " << i << ", depth slice " << z;
            }
        }
        device.Destroy(resource);
        device.Destroy(device.Create(texture));
    }
}

TEST_P(Resources, BuffersHoldWhatTheyWereCreatedWith) {
    constexpr UINT kDefault = D3D10_DDI_USAGE_DEFAULT, kDynamic = D3D10_DDI_USAGE_DYNAMIC;
    const Buffer kBuffers[] = {
        {.size = 100, .bind = D3D10_DDI_BIND_VERTEX_BUFFER, .usage = kDynamic},
        {.size = 6, .bind = D3D10_DDI_BIND_INDEX_BUFFER, .usage = D3D10_DDI_USAGE_IMMUTABLE},
        {.size = 4112, .bind = D3D10_DDI_BIND_CONSTANT_BUFFER, .usage = kDefault},
        {.size = 3 << 20,
         .bind = kSampled | D3D11_DDI_BIND_UNORDERED_ACCESS,
         .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED,
         .stride = 12},
        {.size = 64, .bind = D3D10_DDI_BIND_STREAM_OUTPUT},
        {.size = 1000, .usage = D3D10_DDI_USAGE_STAGING},
    };
    for (const Buffer& buffer : kBuffers) {
        SCOPED_TRACE(buffer.size);
        std::vector<uint8_t> contents(buffer.size);
        std::iota(contents.begin(), contents.end(), uint8_t{1});
        const D3D10DDI_HRESOURCE resource = device.Create(buffer, contents.data());
        ASSERT_THAT(device.TakeErrors(), IsEmpty());
        std::vector<uint8_t> memory = device.Contents<uint8_t>(resource);
        memory.resize(buffer.size);  // there may be room for more
        EXPECT_EQ(memory, contents);
    }
}

TEST_P(Resources, StreamOutputStartsWithZerosToDraw) {
    const Buffer buffer{.size = 64, .bind = D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_STREAM_OUTPUT};
    const std::vector<uint8_t> old(buffer.size, 0xAB);
    device.Destroy(device.Create(buffer, old.data()));
    EXPECT_THAT(device.Contents<uint8_t>(device.Create(buffer)), testing::Each(0));
}

// Depth and stencil come in one element and lie in two surfaces.
TEST_P(Resources, StencilIsTakenOutOfDepth) {
    const uint32_t packed24 = 0x5A123456;
    const uint32_t packed32[] = {0x3F800000, 0x5A};
    const struct {
        DXGI_FORMAT format;
        const void* texel;
        uint32_t bytes;
        uint32_t depth;
    } kCases[] = {{DXGI_FORMAT_D24_UNORM_S8_UINT, &packed24, 4, 0x123456},
                  {DXGI_FORMAT_R32G8X24_TYPELESS, packed32, 8, 0x3F800000}};
    for (const auto& [format, texel, bytes, depth] : kCases) {
        const D3D10_DDIARG_SUBRESOURCE_UP contents{texel, bytes, bytes};
        const auto resource = device.Create(Texture{.format = format, .bind = kDepth}, std::span(&contents, 1));
        EXPECT_THAT(device.Contents(resource), ElementsAre(depth));
    }
}

// What a resource needs beside its own surface, by the allocations that it has.
TEST_P(Resources, HaveAuxiliarySurfacesWhereTheyServe) {
    const bool isKin9 = GetParam() == Family::Kin9;
    const struct {
        const char* name;
        Texture texture;
        size_t allocations;
    } kCases[] = {
        {"target with fast clears", {.width = 64, .bind = kTarget | kSampled | kShown}, 2},
        {"target of small texels", {.width = 64, .format = DXGI_FORMAT_R8_UNORM, .bind = kTarget}, 1},
        {"target for other writes too", {.width = 64, .bind = kTarget | D3D11_DDI_BIND_UNORDERED_ACCESS}, 1},
        {"target that others see", {.width = 64, .bind = kTarget, .misc = D3D10_DDI_RESOURCE_MISC_SHARED}, 1},
        {"target on a display", {.width = 64, .bind = kTarget | kShown, .primary = DXGI_DDI_PRIMARY_DESC{}}, 1},
        {"volume target",
         {.width = 4, .depth = 8, .bind = kTarget, .mips = 4, .dimension = D3D10DDIRESOURCE_TEXTURE3D},
         isKin9 ? 1u : 2u},
        {"samples", {.width = 64, .format = DXGI_FORMAT_R8_UNORM, .bind = kTarget, .samples = 4}, 2},
        {"samples to show", {.width = 64, .bind = kTarget | kShown, .samples = 4}, 3},
        {"depth", {.width = 64, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth}, 1},
        {"depth and stencil", {.width = 64, .format = DXGI_FORMAT_D32_FLOAT_S8X24_UINT, .bind = kDepth}, 2},
    };
    for (const auto& [name, texture, allocations] : kCases) {
        const size_t before = device.kernel.Held().allocations;
        device.Create(texture);
        EXPECT_EQ(device.kernel.Held().allocations - before, allocations) << name;
    }
}

// A failure at any point is reported once, and nothing stays behind: the device complains of what it still holds.
TEST_P(Resources, FailuresLeaveNothingBehind) {
    const Texture kDifficult[] = {
        {.width = 64, .height = 64, .bind = kTarget, .mips = 3},
        {.width = 64, .height = 64, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = kDepth},
        {.width = 64, .height = 64, .bind = kTarget | kShown, .samples = 4},
        {.width = 64, .height = 64, .bind = kSampled, .misc = kResourceMiscProtected},
        {.width = 64,
         .height = 64,
         .bind = kShown | D3D11_DDI_BIND_DECODER,
         .misc = D3D10_DDI_RESOURCE_MISC_SHARED,
         .slices = 4},
    };
    for (const Texture& texture : kDifficult)
        WithEachCallFailing(adapter.kernel, E_OUTOFMEMORY, [&] {
            const auto contents = ContentsFor(texture, 4, 1);
            const auto resource = device.Create(texture, RecordsOf(contents));
            const auto errors = device.TakeErrors();
            EXPECT_EQ(errors, std::vector<HRESULT>(resource.pDrvPrivate ? 0 : 1, E_OUTOFMEMORY));
            if (resource.pDrvPrivate) device.Destroy(resource);
        });
}

// The kernel driver is told which shown surfaces a batch writes, so they have to be there when it is submitted.
TEST_P(Resources, ShownSurfacesAreDestroyedAfterTheirLastBatch) {
    const auto target = device.Create(Texture{.width = 64,
                                              .height = 64,
                                              .bind = kTarget | kShown,
                                              .misc = D3D10_DDI_RESOURCE_MISC_SHARED,
                                              .primary = DXGI_DDI_PRIMARY_DESC{}});
    const auto view = device.Create(host::RenderTargetView{target});
    device.Finish();
    adapter.kernel.KeepSubmissions();
    device.ClearRenderTargetView(view, std::array{1.0f, 0.0f, 0.0f, 1.0f}.data());
    device.Destroy(view);
    device.Destroy(target);
    const auto submissions = adapter.kernel.TakeSubmissions();
    ASSERT_EQ(submissions.size(), 1);
    EXPECT_EQ(submissions[0].writtenPrimaries.size(), 1);
}

// --- refusals ------------------------------------------------------------------------------------------------------

// What a runtime may hand to the driver, and this one's own code would not.
class ImpossibleResources : public DeviceTest {
protected:
    HRESULT Create(const D3D11DDIARG_CREATERESOURCE* record) {
        device.CreateResource(record, handle, nullptr);
        EXPECT_EQ(memory[0], nullptr);
        const auto errors = device.TakeErrors();
        return errors.size() == 1 ? errors[0] : S_OK;
    }

    std::array<void*, 5> memory;
    const D3D10DDI_HRESOURCE handle{memory.data()};
};
ON_BOTH_FAMILIES(ImpossibleResources);

TEST_P(ImpossibleResources, ImpossibleResourcesAreRefused) {
    const struct {
        const char* name;
        Texture texture;
        HRESULT result;
    } kCases[] = {
        {"larger than any surface", {.width = 0xFFFFFFFF, .height = 0xFFFFFFFF}, E_OUTOFMEMORY},
        {"a volume beyond memory",
         {.width = 2048, .height = 2048, .depth = 2048, .dimension = D3D10DDIRESOURCE_TEXTURE3D},
         E_OUTOFMEMORY},
        {"too many slices", {.slices = 0x80000001}, E_INVALIDARG},
        {"no slices", {.slices = 0}, E_INVALIDARG},
        {"more mips than sizes", {.width = 4, .height = 4, .mips = 4}, E_OUTOFMEMORY},
        {"a format that does not exist", {.format = DXGI_FORMAT(999)}, E_OUTOFMEMORY},
        {"a turned display",
         {.primary = DXGI_DDI_PRIMARY_DESC{.ModeDesc = {.Rotation = DXGI_DDI_MODE_ROTATION_ROTATE90}}},
         DXGI_DDI_ERR_UNSUPPORTED},
    };
    for (const auto& [name, texture, result] : kCases) {
        SCOPED_TRACE(name);
        host::ResourceRecord record(texture);
        const D3D11DDIARG_CREATERESOURCE arguments = record.Get();
        EXPECT_EQ(Create(&arguments), result);
    }
    for (const UINT size : {0u, 0xFFFFFFFFu}) {
        host::ResourceRecord record(Buffer{.size = size, .bind = D3D10_DDI_BIND_CONSTANT_BUFFER});
        const D3D11DDIARG_CREATERESOURCE arguments = record.Get();
        EXPECT_EQ(Create(&arguments), E_OUTOFMEMORY) << size;
    }
    EXPECT_EQ(Create(nullptr), kErrNullArgument);
}

TEST_P(ImpossibleResources, DestructionAcceptsWhatIsNotThere) {
    EXPECT_EQ(Create(nullptr), kErrNullArgument);
    device.DestroyResource(handle);
    device.DestroyResource({});

    host::ResourceRecord record(Texture{.width = 16});
    const D3D11DDIARG_CREATERESOURCE arguments = record.Get();
    device.CreateResource(&arguments, handle, nullptr);
    EXPECT_NE(memory[0], nullptr);
    device.DestroyResource(handle);
    device.DestroyResource(handle);
}

}  // namespace
