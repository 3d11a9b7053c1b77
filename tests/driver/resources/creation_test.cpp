// Resources as they are created: their contents, what lies beside them, and what is refused.
#include "tests/colors.h"
#include "tests/resource_contents.h"

#include <array>

namespace {

using host::Buffer;
using host::Texture;
using testing::ElementsAre;
using testing::IsEmpty;

class Resources : public DeviceTest {};
ON_BOTH_FAMILIES(Resources);

// Other bytes for every subresource.
struct Contents {
    // The records point into the vectors of bytes. When the outer vector grows it moves the inner
    // ones, whose storage stays where it is, so the earlier pointers remain good. A copy of this
    // object would still point into the original.
    explicit Contents(const TextureCase& test) {
        for (UINT i = 0; i < test.texture.mips * test.texture.slices; ++i) {
            const Rows rows = test.RowsOf(i);
            bytes.push_back(Pattern(rows.Size(), i));
            records.push_back({bytes.back().data(), rows.bytes, rows.SliceBytes()});
        }
    }

    std::vector<ByteVector> bytes;
    std::vector<D3D10_DDIARG_SUBRESOURCE_UP> records;
};

TEST_P(Resources, TexturesHoldWhatTheyWereCreatedWith) {
    for (const TextureCase& test : TexturesOfEveryKind()) {
        SCOPED_TRACE(test.name);
        const Contents contents(test);
        const D3D10DDI_HRESOURCE resource = device.Create(test.texture, contents.records);
        ASSERT_THAT(device.TakeErrors(), IsEmpty());
        // Subresources count through the mips of one slice before the next slice begins. With 3
        // mips and 2 slices there are 6, and number 4 is mip 4 % 3 = 1 of slice 4 / 3 = 1.
        for (UINT i = 0; i < contents.bytes.size(); ++i) {
            ByteVector found;
            // A level of a volume has several slices. They are read one at a time and joined in
            // order, because the created bytes hold the whole subresource in one piece.
            for (UINT z = 0; z < test.RowsOf(i).slices; ++z)
                found =
                    Joined(found, device.Contents<uint8_t>(resource, i % test.texture.mips, i / test.texture.mips + z));
            ASSERT_EQ(found, contents.bytes[i]) << "subresource " << i;
        }
        device.Destroy(resource);
        // The same texture is also made without contents, and given back at once.
        device.Destroy(device.Create(test.texture));
    }
}

TEST_P(Resources, BuffersHoldWhatTheyWereCreatedWith) {
    // The sizes touch different edges: 6 bytes are no multiple of four, 4112 are 257 constants of
    // 16 bytes and so one more than 4096 hold, and 3 << 20 are 3145728 bytes, or 262144 structures
    // of 12.
    const Buffer kBuffers[] = {
        {.size = 100, .bind = kVertices, .usage = kDynamic},
        {.size = 6, .bind = kIndices, .usage = kImmutable},
        {.size = 4112, .bind = kConstants, .usage = kDefault},
        {.size = 3 << 20,
         .bind = kSampled | kAccessed,
         .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED,
         .stride = 12},
        {.size = 64, .bind = D3D10_DDI_BIND_STREAM_OUTPUT},
        {.size = 1000, .usage = kStaging},
    };
    for (const Buffer& buffer : kBuffers) {
        SCOPED_TRACE(buffer.size);
        const ByteVector contents = Pattern(buffer.size, 1);
        const D3D10DDI_HRESOURCE resource = device.Create(buffer, contents.data());
        ASSERT_THAT(device.TakeErrors(), IsEmpty());
        ByteVector memory = device.Contents<uint8_t>(resource);
        // Memory that is too short does not pass either, unless the pattern ends in zeros: resize
        // would fill the missing end with them.
        memory.resize(buffer.size);  // there may be room for more
        EXPECT_EQ(memory, contents);
    }
}

TEST_P(Resources, StreamOutputStartsWithZerosToDraw) {
    const Buffer buffer{.size = 64, .bind = kVertices | D3D10_DDI_BIND_STREAM_OUTPUT};
    const ByteVector old(buffer.size, 0xAB);
    // A buffer full of 0xAB is made and given back first, so that the next one of the same size
    // may get its memory. Without clearing, the old bytes could then show through.
    device.Destroy(device.Create(buffer, old.data()));
    EXPECT_THAT(device.Contents<uint8_t>(device.Create(buffer)), testing::Each(0));
}

// Depth and stencil come in one element and lie in two surfaces.
TEST_P(Resources, StencilIsTakenOutOfDepth) {
    // The upper 8 bits are the stencil, 0x5A, and the lower 24 the depth, 0x123456. In the wider
    // format the depth has the first word to itself, 0x3F800000 or 1.0, and the stencil is the low
    // byte of the second.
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
        // There is one texel in one row, so the row and the slice are both as long as the texel.
        const D3D10_DDIARG_SUBRESOURCE_UP contents{texel, bytes, bytes};
        const auto resource = device.Create(Texture{.format = format, .bind = kDepth}, std::span(&contents, 1));
        // The depth has to come back alone. A stencil left in place would give 0x5A123456 where
        // 0x123456 is expected.
        EXPECT_THAT(device.Contents(resource), ElementsAre(depth));
    }
}

// What a resource needs beside its own surface, by the allocations that it has.
TEST_P(Resources, HaveAuxiliarySurfacesWhereTheyServe) {
    const bool isKin9 = GetParam() == Family::Kin9;
    // A count of 1 is the surface alone, and more means surfaces beside it. Small texels, other
    // writes, sharing and a primary each go with a count of 1. The two volumes differ in width
    // only: with a depth of 8, a width of 8 brings a second allocation on one of the families, and
    // a width of 4 on neither.
    const struct {
        const char* name;
        Texture texture;
        size_t allocations;
    } kCases[] = {
        {"target with fast clears", {.width = 64, .bind = kTarget | kSampled | kShown}, 2},
        {"target of small texels", {.width = 64, .format = DXGI_FORMAT_R8_UNORM, .bind = kTarget}, 1},
        {"target for other writes too", {.width = 64, .bind = kTarget | kAccessed}, 1},
        {"target that others see", {.width = 64, .bind = kTarget, .misc = D3D10_DDI_RESOURCE_MISC_SHARED}, 1},
        {"target on a display", {.width = 64, .bind = kTarget | kShown, .primary = DXGI_DDI_PRIMARY_DESC{}}, 1},
        {"volume target", {.width = 8, .depth = 8, .bind = kTarget, .mips = 4, .dimension = k3D}, isKin9 ? 1u : 2u},
        {"deep volume target", {.width = 4, .depth = 8, .bind = kTarget, .mips = 4, .dimension = k3D}, 1},
        {"samples", {.width = 64, .format = DXGI_FORMAT_R8_UNORM, .bind = kTarget, .samples = 4}, 2},
        {"samples to show", {.width = 64, .bind = kTarget | kShown, .samples = 4}, 3},
        {"depth", {.width = 64, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth}, 1},
        {"depth and stencil", {.width = 64, .format = DXGI_FORMAT_D32_FLOAT_S8X24_UINT, .bind = kDepth}, 2},
    };
    for (const auto& [name, texture, allocations] : kCases) {
        // The resources of earlier cases are not destroyed, so the count is taken anew for each
        // case and only the difference is compared.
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
            // The temporary Contents lives until the end of the whole statement, so the bytes that
            // its records point to are still there while Create reads them.
            const auto resource = device.Create(texture, Contents({"", texture}).records);
            const auto errors = device.TakeErrors();
            // Two outcomes are allowed: a handle and no error, or a null handle and exactly one
            // E_OUTOFMEMORY. In parentheses, the arguments of the vector are a count and a value,
            // so the expected list has 0 or 1 entries.
            EXPECT_EQ(errors, std::vector<HRESULT>(resource.pDrvPrivate ? 0 : 1, E_OUTOFMEMORY));
            if (resource.pDrvPrivate) device.Destroy(resource);
        });
}

// What each frame makes for itself goes as fast as it comes, with the surfaces beside it.
TEST_P(Resources, OfSingleFramesDoNotPileUp) {
    // The 20 frames make 600 targets with two allocations each, 1200 in all. The limit is 4 * 2 *
    // 30 = 240, so a driver that kept everything until the end would fail by far.
    constexpr size_t kFrames = 20, kTargets = 30, kMostFramesWaiting = 4;
    const Texture kind{.width = 16, .height = 16, .bind = kTarget | kSampled};
    const auto copy = device.Create(kind);
    // The texture that is copied to exists already and is not counted.
    const size_t before = device.kernel.Held().allocations;
    size_t most = 0;
    for (size_t frame = 0; frame < kFrames; ++frame) {
        for (size_t i = 0; i < kTargets; ++i) {
            const auto target = device.Create(kind);
            const auto view = device.Create(host::RenderTargetView{target});
            device.ClearRenderTargetView(view, kRed.data());
            // The copy makes the batch read the target, which is destroyed before that batch is
            // flushed. Its memory has to wait for the batch, and this is what could pile up.
            device.ResourceCopy(copy, target);
            device.Destroy(view);
            device.Destroy(target);
        }
        device.Flush(0, 0);
        // The peak is what matters: a count after the last frame could miss memory that piled up
        // and was freed late.
        most = std::max(most, device.kernel.Held().allocations - before);
    }
    EXPECT_LE(most, kMostFramesWaiting * 2 * kTargets);
}

// A program may only make and release, or throw a level away behind a picture that stays.
TEST_P(Resources, DoNotPileUpWhereNobodyDraws) {
    // The loop calls neither Flush nor a draw, so creation and destruction themselves have to see
    // to it that memory is given back. If nothing were, the count would reach at least 600, twice
    // the limit.
    constexpr size_t kTextures = 600, kMostWaiting = 300;
    const size_t before = device.kernel.Held().allocations;
    size_t most = 0;
    for (size_t i = 0; i < kTextures; ++i) {
        device.Destroy(device.Create(Texture{.width = 512, .height = 512, .bind = kSampled}));
        most = std::max(most, device.kernel.Held().allocations - before);
    }
    EXPECT_LE(most, kMostWaiting);
}

// The kernel driver is told which shown surfaces a batch writes, so they have to be there when it is submitted.
TEST_P(Resources, ShownSurfacesAreDestroyedAfterTheirLastBatch) {
    const auto target = device.Create(Texture{.width = 64,
                                              .height = 64,
                                              .bind = kTarget | kShown,
                                              .misc = D3D10_DDI_RESOURCE_MISC_SHARED,
                                              .primary = DXGI_DDI_PRIMARY_DESC{}});
    const auto view = device.Create(host::RenderTargetView{target});
    // Work left from creation is finished before submissions are kept, so that the only one found
    // later is that of the clear.
    device.Finish();
    adapter.kernel.KeepSubmissions();
    device.ClearRenderTargetView(view, kRed.data());
    device.Destroy(view);
    // The test does not flush. Destroying the target has to submit the waiting clear while the
    // surface still exists, or the submission could not name it among the primaries that it
    // writes.
    device.Destroy(target);
    const auto submissions = adapter.kernel.TakeSubmissions();
    ASSERT_EQ(submissions.size(), 1);
    EXPECT_EQ(submissions[0].writtenPrimaries.size(), 1);
}

// --- refusals ------------------------------------------------------------------------------------------------------

// What a runtime may hand to the driver, and this one's own code would not.
class ImpossibleResources : public DeviceTest {
protected:
    ImpossibleResources() { device.bearsAllErrors = true; }

    // For creations that have to fail, since it expects no object afterwards. The single error is
    // returned. No error and several errors both give S_OK, which matches none of the expected
    // results, so a failure that is reported twice is noticed as well.
    HRESULT Create(const D3D11DDIARG_CREATERESOURCE* record) {
        device.CreateResource(record, handle, nullptr);
        EXPECT_EQ(Object(), nullptr);
        const auto errors = device.TakeErrors();
        return errors.size() == 1 ? errors[0] : S_OK;
    }

    // The driver keeps the pointer to its object at the start of the handle's memory, and null
    // there means that no object exists.
    void* Object() const { return *static_cast<void**>(memory.Address()); }

    // The memory has to be declared before the handle: members are initialized in this order, and
    // the handle takes its address.
    const host::HandleMemory memory{device.CalcPrivateResourceSize(nullptr), 0};
    const D3D10DDI_HRESOURCE handle{memory.Address()};
};
ON_BOTH_FAMILIES(ImpossibleResources);

TEST_P(ImpossibleResources, AreRefused) {
    // Records that contradict themselves give E_INVALIDARG: a texture of 4 x 4 has the levels 4, 2
    // and 1, so a fourth cannot exist, and 5 slices make no whole cube. Sizes that are only too
    // large give E_OUTOFMEMORY, such as 2048 cubed, which is 2^33 texels.
    const struct {
        const char* name;
        Texture texture;
        HRESULT result;
    } kCases[] = {
        {"larger than any surface", {.width = 0xFFFFFFFF, .height = 0xFFFFFFFF}, E_OUTOFMEMORY},
        {"a volume beyond memory", {.width = 2048, .height = 2048, .depth = 2048, .dimension = k3D}, E_OUTOFMEMORY},
        {"too many slices", {.slices = 0x80000001}, E_INVALIDARG},
        {"no slices", {.slices = 0}, E_INVALIDARG},
        {"five sides of a cube", {.slices = 5, .dimension = kCube}, E_INVALIDARG},
        {"more mips than sizes", {.width = 4, .height = 4, .mips = 4}, E_INVALIDARG},
        {"an unknown dimension", {.dimension = D3D10DDIRESOURCE_TYPE(7)}, E_INVALIDARG},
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
        // The flags are an output that the driver writes into the description of the primary. A
        // refused primary has to be marked there too. Without a primary there is no description to
        // read, and both sides are 0.
        const UINT primaryFlags = texture.primary ? arguments.pPrimaryDesc->DriverFlags : 0;
        EXPECT_EQ(primaryFlags, texture.primary ? DXGI_DDI_PRIMARY_DRIVER_FLAG_NO_SCANOUT : 0);
    }
    // One extent at a time is zero, and the list is put in place after the host has filled the
    // record.
    for (const D3D10DDI_MIPINFO& empty : {D3D10DDI_MIPINFO{0, 8, 8}, {8, 0, 8}, {8, 8, 0}}) {
        host::ResourceRecord record(Texture{.dimension = k3D});
        D3D11DDIARG_CREATERESOURCE arguments = record.Get();
        arguments.pMipInfoList = &empty;
        EXPECT_EQ(Create(&arguments), E_INVALIDARG);
    }
    // The change is made to the finished record, because a Buffer has no way to ask for two slices
    // or a missing list of sizes.
    const auto createBuffer = [&](UINT size, auto change) {
        host::ResourceRecord record(Buffer{.size = size, .bind = kConstants});
        D3D11DDIARG_CREATERESOURCE arguments = record.Get();
        change(arguments);
        return Create(&arguments);
    };
    EXPECT_EQ(createBuffer(0xFFFFFFFF, [](auto&) {}), E_OUTOFMEMORY);
    EXPECT_EQ(createBuffer(0, [](auto&) {}), E_INVALIDARG);
    EXPECT_EQ(createBuffer(64, [](auto& buffer) { buffer.ArraySize = 2; }), E_INVALIDARG);
    EXPECT_EQ(createBuffer(64, [](auto& buffer) { buffer.pMipInfoList = nullptr; }), E_INVALIDARG);
    EXPECT_EQ(Create(nullptr), kErrNullArgument);
}

TEST_P(ImpossibleResources, DestructionAcceptsWhatIsNotThere) {
    EXPECT_EQ(Create(nullptr), kErrNullArgument);
    device.DestroyResource(handle);
    device.DestroyResource({});

    host::ResourceRecord record(Texture{.width = 16});
    const D3D11DDIARG_CREATERESOURCE arguments = record.Get();
    // The helper Create would not do here, since it expects that no object comes into being.
    device.CreateResource(&arguments, handle, nullptr);
    EXPECT_NE(Object(), nullptr);
    device.DestroyResource(handle);
    // The second call finds the handle's memory as the first one left it, so the first has to
    // clear the pointer to the object.
    device.DestroyResource(handle);
}

}  // namespace
