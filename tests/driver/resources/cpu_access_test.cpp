// Maps and updates as an application sees them.
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

namespace {

using host::Buffer;
using host::Texture;
using testing::ElementsAre;

// Checks that what the CPU writes through maps and updates is what is read back later, in the
// right order with the GPU's copies and clears. The fixture has the GPU run late, so that CPU
// writes meet work still to be done. Tests write patterns that depend on a seed, read them back,
// and in places count kernel calls or held locks. Others have chosen kernel calls fail and look at
// the errors and contents that remain. Counting and failures are set closely around the calls
// under test, since reading back may need the kernel too.
class CpuAccess : public DeviceTest {
protected:
    CpuAccess() { adapter.kernel.SetGpuPace(host::Pace::Late); }
};
ON_BOTH_FAMILIES(CpuAccess);

// --- maps ----------------------------------------------------------------------------------------------------------

// Staging textures lie in rows, others are tiled.
TEST_P(CpuAccess, MapsKeepWhatIsWritten) {
    for (const UINT usage : {kStaging, kDefault}) {
        for (TextureCase test : TexturesOfEveryKind()) {
            SCOPED_TRACE(testing::Message() << test.name << (usage == kStaging ? ", as staging" : ""));
            test.texture.usage = usage;
            if (usage == kStaging) test.texture.bind = 0;
            const auto resource = device.Create(test.texture);
            ASSERT_TRUE(resource.pDrvPrivate);
            const UINT count = test.texture.mips * test.texture.slices;
            const auto contentsOf = [&](UINT subresource) {
                return Pattern(test.RowsOf(subresource).Size(), subresource);
            };
            // All subresources are written before the first is read, each with a pattern of its
            // own, so one that spilled into another would show.
            for (UINT i = 0; i < count; ++i)
                WriteMapped(device, resource, D3D10_DDI_MAP_WRITE, test.RowsOf(i), contentsOf(i), i);
            for (UINT i = 0; i < count; ++i)
                EXPECT_EQ(ReadMapped(device, resource, test.RowsOf(i), i), contentsOf(i)) << "subresource " << i;
        }
    }
}

// They lie in two surfaces of the driver, and there is nothing beside an 8-byte element's stencil.
TEST_P(CpuAccess, MapsShowDepthAndStencilInOneElement) {
    for (const auto& [format, elementBytes, used] :
         {std::tuple{DXGI_FORMAT_R24G8_TYPELESS, 4u, 4u}, {DXGI_FORMAT_R32G8X24_TYPELESS, 8u, 5u}}) {
        const Rows rows{33 * elementBytes, 12};
        ByteVector contents = Pattern(rows.Size(), 1);
        // Bytes 5 to 7 of an 8-byte element have nowhere to be kept, so they are zero in what is
        // written and expected. The 4-byte format uses all its bytes, and nothing is cleared.
        for (size_t i = 0; i < contents.size(); ++i)
            if (i % elementBytes >= used) contents[i] = 0;
        const auto resource =
            device.Create(Texture{.width = 33, .height = 12, .format = format, .bind = kDepth, .slices = 2});
        WriteMapped(device, resource, D3D10_DDI_MAP_WRITE, rows, contents, 1);
        EXPECT_EQ(ReadMapped(device, resource, rows, 1), contents);
    }
}

TEST_P(CpuAccess, SmallMipsOfVolumesHaveNoGaps) {
    const auto resource =
        device.Create(Texture{.width = 12, .height = 10, .depth = 8, .usage = kStaging, .mips = 3, .dimension = k3D});
    // Mip 1 of 12 by 10 by 8 is 6 by 5 by 4: rows of 24 bytes, slices of 120 and 480 bytes in all.
    // The pitches below have to be exactly these.
    constexpr Rows kRows{6 * 4, 5, 4};
    ByteVector contents = Pattern(kRows.Size(), 1);
    WriteMapped(device, resource, D3D10_DDI_MAP_WRITE, kRows, contents, 1);

    auto mapped = device.Map(resource, D3D10_DDI_MAP_WRITE, 1);
    EXPECT_EQ(mapped.RowPitch, kRows.bytes);
    EXPECT_EQ(mapped.DepthPitch, kRows.SliceBytes());
    // Byte 100 is in the first slice, row 4, byte 4. Only this one is changed, so a map for
    // writing has to keep the other 479.
    static_cast<uint8_t*>(mapped.pData)[100] = contents[100] = 7;
    device.Unmap(resource, 1);
    mapped = device.Map(resource, D3D10_DDI_MAP_READ, 1);
    // What is written through a map for reading must not reach the resource, so the expected
    // contents stay as they were.
    std::memset(mapped.pData, 0, kRows.Size());
    device.Unmap(resource, 1);
    EXPECT_EQ(ReadMapped(device, resource, kRows, 1), contents);
}

// Also where the CPU has to give the memory back after every use.
TEST_P(CpuAccess, SeveralSubresourcesAreMappedAtOnce) {
    host::Adapter strict(InfoWith(GetParam(), {adapter_info::kNeverKeepMapped}));
    host::Device other(strict);
    for (const auto& [bind, usage] : {std::pair{0u, kStaging}, {kSampled, kDefault}}) {
        const auto resource = other.Create(
            Texture{.width = 16, .height = 16, .depth = 8, .bind = bind, .usage = usage, .mips = 3, .dimension = k3D});
        // Both maps are open at once, and the first is closed before the second is written to, so
        // ending one must not take the other's address away.
        const auto first = other.Map(resource, D3D10_DDI_MAP_WRITE, 1);
        const auto second = other.Map(resource, D3D10_DDI_MAP_WRITE, 2);
        *static_cast<uint32_t*>(first.pData) = 1;
        other.Unmap(resource, 1);
        *static_cast<uint32_t*>(second.pData) = 2;
        other.Unmap(resource, 2);
        for (const UINT mip : {1u, 2u}) EXPECT_EQ(other.Contents(resource, mip)[0], mip);
    }
}

// A 32-bit process has no room to show all its textures for ever.
TEST_P(CpuAccess, TexturesAreMappedOnlyWhileTheyAreWritten) {
    const ByteVector contents = Pattern(64 * 64 * 4, 1);
    const D3D10_DDIARG_SUBRESOURCE_UP initial{contents.data(), 64 * 4, 0};
    // Locks that the driver already holds are allowed. The comparisons below are with this number,
    // so they are about what creating, updating and reading add.
    const size_t before = device.kernel.Held().locks;
    for (const UINT bind : {kSampled, kTarget, kSampled | kDepth}) {
        const DXGI_FORMAT format = bind & kDepth ? DXGI_FORMAT_R24G8_TYPELESS : DXGI_FORMAT_R8G8B8A8_UNORM;
        const auto texture =
            device.Create(Texture{.width = 64, .height = 64, .format = format, .bind = bind}, {&initial, 1});
        device.Update(texture, contents.data(), 64 * 4);
        ReadMapped(device, texture, {64 * 4, 64});
        EXPECT_EQ(device.kernel.Held().locks, before);
    }
    const Texture planes{.width = 16, .height = 16, .format = DXGI_FORMAT_NV12, .bind = kSampled};
    const auto video = device.Create(planes), copy = device.Create(planes);
    for (int i = 0; i < 3; ++i) {
        device.ResourceCopy(copy, video);  // the GPU uses it, so that updates go through a copy
        device.Update(video, contents.data(), 16);
        EXPECT_EQ(device.kernel.Held().locks, before);
    }
    for (const UINT bind : {kVertices, kIndices}) {
        const auto mesh = device.Create(Buffer{.size = 64, .bind = bind}, contents.data());
        EXPECT_EQ(device.kernel.Held().locks, before);
        EXPECT_EQ(device.Contents<uint8_t>(mesh)[63], contents[63]);
    }
    // This is 64 bytes more than 1 MiB. The last byte is compared because it shows that the tail
    // arrived too.
    const ByteVector large = Pattern((1 << 20) + 64, 1);
    const auto mesh = device.Create(Buffer{.size = static_cast<UINT>(large.size()), .bind = kVertices});
    device.Update(mesh, large.data());
    EXPECT_EQ(device.kernel.Held().locks, before);
    EXPECT_EQ(device.Contents<uint8_t>(mesh).back(), large.back());
}

// Text is often drawn from a large texture, to which letters are added one by one, and worlds grow in a large buffer.
TEST_P(CpuAccess, LargeResourcesAreNotMappedForSmallUpdates) {
    constexpr UINT kSize = 1024;
    const auto letters = device.Create(Texture{.width = kSize, .height = kSize, .bind = kSampled});
    const auto world = device.Create(Buffer{.size = 2 << 20, .bind = kVertices});
    const ByteVector contents = Pattern(16 * 4, 1);
    const auto update = [&](INT place) {
        // The same 64 bytes go to both: 16 texels of 4 bytes in the top row, and the bytes from
        // place * 4 on in the buffer. For place 16 these are bytes 64 to 127.
        const D3D10_DDI_BOX letter{place, 0, 0, place + 16, 1, 1}, part{place * 4, 0, 0, place * 4 + 64, 1, 1};
        device.Update(letters, contents.data(), 64, 0, 0, &letter);
        device.Update(world, contents.data(), 0, 0, 0, &part, D3D11_1DDI_COPY_NO_OVERWRITE);
    };
    // The first update may still need locks. Calls are counted from the second on, for nine
    // updates at places 16 to 144.
    update(0);
    device.Finish();
    adapter.kernel.KeepCalls();
    for (INT place = 16; place < 160; place += 16) update(place);
    EXPECT_EQ(std::ranges::count(adapter.kernel.TakeCalls(), "pfnLock2Cb"), 0);
    const ByteVector texels = ReadMapped(device, letters, {kSize * 4, kSize}),
                     vertices = device.Contents<uint8_t>(world);
    for (size_t i = 0; i < 160 * 4; ++i) {
        ASSERT_EQ(texels[i], contents[i % 64]);
        ASSERT_EQ(vertices[i], contents[i % 64]);
    }
}

// Planes can only be written where they lie, or come from a copy of all.
TEST_P(CpuAccess, SmallUpdatesOfLargeVideosCopyNothingElse) {
    const auto video =
        device.Create(Texture{.width = 1024, .height = 1024, .format = DXGI_FORMAT_NV12, .bind = kSampled});
    // A 16 by 16 part of NV12 has 256 bytes of brightness and 128 of colour, the latter in 8 rows,
    // as its height is halved: 24 rows of 16 bytes together.
    const ByteVector contents = Pattern(16 * 24, 1);
    const D3D10_DDI_BOX part{16, 16, 0, 32, 32, 1};
    const size_t before = device.kernel.Held().allocations;
    adapter.kernel.KeepCalls();
    device.Update(video, contents.data(), 16, 0, 0, &part);
    // One lock for writing in place and no further allocation mean that the update made no copy of
    // the whole video.
    EXPECT_EQ(std::ranges::count(adapter.kernel.TakeCalls(), "pfnLock2Cb"), 1);
    EXPECT_EQ(device.kernel.Held().allocations, before);
}

// A discard gives a large buffer other memory, however little comes first.
TEST_P(CpuAccess, AdditionsLeaveWhatEarlierDrawsReadAlone) {
    constexpr UINT kSize = 2 << 20, kFirst = 64, kRest = 128 << 10;
    const auto world = device.Create(Buffer{.size = kSize, .bind = kVertices});
    const auto seen = device.Create(Buffer{.size = kRest, .usage = kStaging});
    const ByteVector old = Pattern(kSize, 1), added = Pattern(kRest, 2);
    device.Update(world, old.data());
    const D3D10_DDI_BOX first{0, 0, 0, kFirst, 1, 1}, rest{kFirst, 0, 0, kFirst + kRest, 1, 1};
    // This copy reads the old contents and may still be waiting when the next two updates arrive.
    // The discard has to give the buffer other memory, and the addition after it has to go there,
    // or the copy would show added bytes.
    device.ResourceCopyRegion(seen, 0, 0, 0, 0, world, 0, &rest, 0);
    device.Update(world, added.data(), 0, 0, 0, &first, D3D11_1DDI_COPY_DISCARD);
    device.Update(world, added.data(), 0, 0, 0, &rest, D3D11_1DDI_COPY_NO_OVERWRITE);
    EXPECT_EQ(ReadMapped(device, seen, {kRest}), ByteVector(&old[kFirst], &old[kFirst + kRest]));
    device.ResourceCopyRegion(seen, 0, 0, 0, 0, world, 0, &rest, 0);
    EXPECT_EQ(ReadMapped(device, seen, {kRest}), added);
}

// The GPU copies some contents into a buffer later, and the CPU writes others at once.
TEST_P(CpuAccess, AdditionsComeAfterWhatIsOlder) {
    constexpr INT kSize = 256, kStep = 16;
    const ByteVector old = Pattern(kSize, 1);
    const auto source = device.Create(Buffer{.size = kSize, .bind = kVertices}, old.data());
    std::mt19937 random(RandomSeed());
    for (const UINT bind : {kVertices, kIndices, kConstants}) {
        const auto buffer = device.Create(Buffer{.size = kSize, .bind = bind}, old.data());
        ByteVector expected = old;
        for (int i = 0; i < 200; ++i) {
            // Parts begin at multiples of 16 and are up to 48 bytes long, cut off at the end: from
            // 240 only 16 are left. They often overlap, so the order of writes matters.
            const INT left = random() % (kSize / kStep) * kStep, right = std::min<INT>(left + kStep * 3, kSize);
            const D3D10_DDI_BOX part{left, 0, 0, right, 1, 1};
            const ByteVector added = Pattern(right - left, i);
            // 0 submits, 1 lets the GPU run, 2 has the GPU copy old contents, 3 updates as usual
            // and 4 promises not to overwrite what is in use. The expected bytes change as though
            // each were done at once.
            const uint32_t kind = random() % 5;
            if (kind == 0) device.Flush(0, 0);
            if (kind == 1) device.kernel.RunGpu();
            if (kind == 2) device.ResourceCopyRegion(buffer, 0, left, 0, 0, source, 0, &part, 0);
            // The right edge may be 256, which is no valid index, so the end is formed by adding
            // to the start.
            if (kind == 2) std::copy(&old[left], &old[0] + right, &expected[left]);
            if (kind < 3) continue;
            device.Update(buffer, added.data(), 0, 0, 0, &part, kind == 3 ? 0 : D3D11_1DDI_COPY_NO_OVERWRITE);
            std::ranges::copy(added, &expected[left]);
        }
        EXPECT_EQ(ReadMapped(device, buffer, {kSize}), expected);
    }
}

TEST_P(CpuAccess, AdditionsComeAfterWhatIsDrawn) {
    constexpr UINT kSize = 64;
    const auto buffer = device.Create(Buffer{.size = kSize, .bind = kVertices | kTarget});
    const auto view =
        device.Create(host::RenderTargetView{.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .count = kSize / 4});
    constexpr std::array<FLOAT, 4> kCleared{7};
    device.ClearRenderTargetView(view, kCleared.data());
    const D3D10_DDI_BOX part{0, 0, 0, 4, 1, 1};
    const uint32_t added = 9;
    // Despite the promise not to overwrite anything in use, the clear of the same bytes may still
    // be waiting. The update has to come after it, which leaves 9 and then fifteen times 7.
    device.Update(buffer, &added, 0, 0, 0, &part, D3D11_1DDI_COPY_NO_OVERWRITE);
    device.Finish();
    std::vector<uint32_t> expected(kSize / 4, 7), contents = device.Contents(buffer);
    expected[0] = added;
    contents.resize(expected.size());
    EXPECT_EQ(contents, expected);
}

// With a GPU that is always a batch behind.
TEST_P(CpuAccess, AdditionsAreSoonWrittenByTheCpuAgain) {
    const ByteVector contents = Pattern(64 * 16, 1);
    const auto world = device.Create(Buffer{.size = 64 * 16, .bind = kVertices}),
               source = device.Create(Buffer{.size = 64 * 16, .bind = kVertices});
    // The copy has the GPU write to the buffer first, so the earliest additions may have to wait
    // behind it.
    device.ResourceCopy(world, source);
    for (INT i = 0; i < 16; ++i) {
        const D3D10_DDI_BOX part{i * 64, 0, 0, i * 64 + 64, 1, 1};
        device.Update(world, &contents[i * 64], 0, 0, 0, &part, D3D11_1DDI_COPY_NO_OVERWRITE);
        // The first two additions may still take the way through the GPU. From the third on, the
        // bytes have to be in place right after the update, before the GPU gets to run.
        EXPECT_TRUE(i < 2 || device.Contents<uint8_t>(world)[i * 64 + 1] == contents[i * 64 + 1]) << i;
        device.kernel.RunGpu();
        // Submitted after the GPU ran, so this batch is the one it is behind with in the next
        // round.
        device.Flush(0, 0);
    }
    EXPECT_EQ(ReadMapped(device, world, {64 * 16}), contents);
}

// --- what the GPU does before --------------------------------------------------------------------------------------

TEST_P(CpuAccess, MapsShowWhatTheGpuHasYetToDo) {
    // Nothing here submits the clear. The map has to see to that and wait, or it would show the
    // texture from before.
    const auto resource = device.Create(Texture{.bind = kTarget});
    device.ClearRenderTargetView(device.Create(host::RenderTargetView{resource}), kRed.data());
    EXPECT_THAT(ReadMapped(device, resource, {4}), ElementsAre(0xFF, 0, 0, 0xFF));
}

TEST_P(CpuAccess, UpdatesComeAfterAClearThatWasPutOff) {
    const ByteVector contents = Pattern(64, 1);
    const auto buffer = device.Create(Buffer{.size = 64, .bind = kVertices | kTarget});
    const auto view =
        device.Create(host::RenderTargetView{.resource = buffer, .format = DXGI_FORMAT_R32_FLOAT, .count = 16});
    // The update covers all 16 values of the view, so a clear carried out late would overwrite
    // every one of them.
    device.ClearRenderTargetView(view, kRed.data());
    device.Update(buffer, contents.data());
    EXPECT_EQ(ReadMapped(device, buffer, {64}), contents);
}

// What it was to show was lost with the batch, so the application has to hear of it.
TEST_P(CpuAccess, AMapFailsWithTheBatchThatItNeeds) {
    const auto resource = device.Create(Texture{.bind = kTarget});
    const auto view = device.Create(host::RenderTargetView{resource});
    // Gets earlier work out of the way, so that the batch that fails is the one with the clear.
    device.Finish();
    device.ClearRenderTargetView(view, kRed.data());
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    EXPECT_FALSE(device.Map(resource, D3D10_DDI_MAP_READ).pData);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
    device.ClearRenderTargetView(view, kRed.data());
    EXPECT_THAT(ReadMapped(device, resource, {4}), ElementsAre(0xFF, 0, 0, 0xFF));
}

// --- refusals and failures -----------------------------------------------------------------------------------------

TEST_P(CpuAccess, UpdatesWriteWhatFits) {
    using Box = D3D10_DDI_BOX;
    const ByteVector before = Pattern(8 * 8 * 4, 1), after = Pattern(1024, 2);
    const auto update = [&](D3D10DDI_HRESOURCE resource, const Box& box, UINT subresource = 0) {
        device.Update(resource, after.data(), 32, 0, subresource, &box);
    };
    for (const UINT bind : {kConstants, kVertices, kSampled}) {
        const auto buffer = device.Create(Buffer{.size = 64, .bind = bind}, before.data());
        ByteVector expected(before.begin(), before.begin() + 64);
        // An empty box, one that begins at the end, and one that begins before the start. The last
        // isn't cut to fit, though bytes 0 to 7 exist: a negative edge drops the whole update.
        for (const Box& nothing : {Box{8, 0, 0, 8, 1, 1}, {64, 0, 0, 68, 1, 1}, {-4, 0, 0, 8, 1, 1}})
            update(buffer, nothing);
        EXPECT_EQ(ReadMapped(device, buffer, {64}), expected);
        // Bytes 60 to 67 of a 64-byte buffer: the first four are written, the others dropped.
        update(buffer, {60, 0, 0, 68, 1, 1});
        std::copy_n(after.begin(), 4, expected.begin() + 60);
        EXPECT_EQ(ReadMapped(device, buffer, {64}), expected);
    }
    const D3D10_DDIARG_SUBRESOURCE_UP initial{before.data(), 32, 0};
    // One texel too wide, one row too high and one slice too deep. Rows of the source stay 32
    // bytes apart, so the cut box takes exactly its first 256 bytes.
    for (const Box& larger : {Box{0, 0, 0, 9, 8, 1}, {0, 0, 0, 8, 9, 1}, {0, 0, 0, 8, 8, 2}}) {
        const auto texture = device.Create(Texture{.width = 8, .height = 8, .bind = kSampled}, {&initial, 1});
        for (const Box& nothing : {Box{8, 0, 0, 9, 8, 1}, {-1, 0, 0, 8, 8, 1}}) update(texture, nothing);
        // There is no subresource 7 in this texture, so nothing may be written, although the box
        // itself would fit.
        update(texture, {0, 0, 0, 8, 8, 1}, 7);
        EXPECT_EQ(device.Contents<uint8_t>(texture), before);
        update(texture, larger);
        EXPECT_EQ(device.Contents<uint8_t>(texture), ByteVector(after.begin(), after.begin() + before.size()));
    }
}

TEST_P(CpuAccess, UpdatesFromNowhereChangeNothing) {
    device.bearsAllErrors = true;
    const ByteVector contents = Pattern(64, 1);
    for (const UINT bind : {kConstants, kVertices, kSampled}) {
        const auto buffer = device.Create(Buffer{.size = 64, .bind = bind}, contents.data());
        device.Update(buffer, nullptr);
        EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument));
        EXPECT_EQ(ReadMapped(device, buffer, {64}), contents);
    }
    // Nor do they take the place of a clear that waits.
    const auto target = device.Create(Texture{.bind = kTarget});
    device.ClearRenderTargetView(device.Create(host::RenderTargetView{target}), kRed.data());
    // Discarding the whole texture could make the clear needless. Without contents to replace it,
    // the clear has to be kept.
    device.Update(target, nullptr, 4, 0, 0, nullptr, D3D11_1DDI_COPY_DISCARD);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument));
    EXPECT_THAT(ReadMapped(device, target, {4}), ElementsAre(0xFF, 0, 0, 0xFF));
}

TEST_P(CpuAccess, FailuresAreReportedOnceAndLeaveTheContents) {
    constexpr Rows kRows{20 * 4, 18, 9};
    const ByteVector before = Pattern(kRows.Size(), 1), after = Pattern(kRows.Size(), 2);
    const D3D10_DDIARG_SUBRESOURCE_UP initial{before.data(), kRows.bytes, kRows.SliceBytes()};
    const auto tryWithEachCallFailing = [&](auto write) {
        // Fails the first kernel call, then the second and so on, each time with a new resource.
        // CancelFailures returns how many failures were not reached: if a write makes 5 calls,
        // rounds 1 to 5 return 0, round 6 returns 1, and the loop ends after a write in which none
        // failed.
        for (uint32_t nth = 1, left = 0; left == 0; ++nth) {
            SCOPED_TRACE(testing::Message() << "call " << nth << " fails");
            const auto resource = device.Create(
                Texture{.width = 20, .height = 18, .depth = 9, .bind = kSampled, .dimension = k3D}, {&initial, 1});
            adapter.kernel.FailAnyCall(nth, E_FAIL);
            write(resource);
            left = adapter.kernel.CancelFailures();
            const size_t errors = device.TakeErrors().size();
            EXPECT_LE(errors, 1u);
            // All or nothing: with an error the old contents remain whole, and without one the new
            // ones are there, even if a call failed on the way.
            EXPECT_EQ(ReadMapped(device, resource, kRows), errors ? before : after);
            device.Destroy(resource);
        }
    };
    tryWithEachCallFailing(
        [&](D3D10DDI_HRESOURCE resource) { device.Update(resource, after.data(), kRows.bytes, kRows.SliceBytes()); });
    tryWithEachCallFailing(
        [&](D3D10DDI_HRESOURCE resource) { WriteMapped(device, resource, D3D10_DDI_MAP_WRITE, kRows, after); });
}

// The address space of a 32-bit process is soon full. What the CPU finds no room for, the GPU still reaches.
TEST_P(CpuAccess, NeedsNoRoomForWholeResources) {
    const auto withLocksFailing = [&](std::initializer_list<uint32_t> locks, auto work) {
        for (const uint32_t nth : locks) adapter.kernel.FailCall(host::KernelCall::Lock2, nth, E_OUTOFMEMORY);
        work();
        // Fewer left than were set means that at least one lock did fail; otherwise the test would
        // prove nothing.
        EXPECT_LT(adapter.kernel.CancelFailures(), locks.size());
        EXPECT_THAT(device.TakeErrors(), ElementsAre());
    };
    constexpr Rows kPlane{64 * 4, 64};
    const ByteVector plane = Pattern(kPlane.Size(), 1);
    const auto texture = device.Create(Texture{.width = 64, .height = 64, .bind = kSampled});
    withLocksFailing({1}, [&] { device.Update(texture, plane.data(), kPlane.bytes); });
    device.Finish();
    withLocksFailing({1, 2}, [&] { EXPECT_EQ(ReadMapped(device, texture, kPlane), plane); });

    const auto updateVolume = [&](std::initializer_list<uint32_t> locks, const Rows& rows) {
        const auto volume = device.Create(Texture{
            .width = rows.bytes / 4, .height = rows.count, .depth = rows.slices, .bind = kSampled, .dimension = k3D});
        const ByteVector texels = Pattern(rows.Size(), 1);
        withLocksFailing(locks, [&] { device.Update(volume, texels.data(), rows.bytes, rows.SliceBytes()); });
        EXPECT_EQ(ReadMapped(device, volume, rows), texels);
    };
    updateVolume({1, 2}, {64 * 4, 64, 2});
    // One slice at a time, less than one, and as many as fit.
    for (const Rows& large : {Rows{512 * 4, 300, 3}, {600 * 4, 512, 2}, {64 * 4, 64, 70}}) updateVolume({1}, large);

    const ByteVector mesh = Pattern((1 << 20) + 64, 1);
    for (const UINT bind : {kVertices, kIndices}) {
        const auto vertices = device.Create(Buffer{.size = static_cast<UINT>(mesh.size()), .bind = bind});
        withLocksFailing({1, 2}, [&] { device.Update(vertices, mesh.data()); });
        device.Finish();
        EXPECT_EQ(device.Contents<uint8_t>(vertices), mesh);
    }

    const auto buffer = device.Create(Buffer{.size = 64, .bind = kSampled}, plane.data()),
               copy = device.Create(Buffer{.size = 64, .usage = kStaging}, plane.data() + 64);
    withLocksFailing({1}, [&] { device.ResourceCopy(copy, buffer); });
    EXPECT_EQ(ReadMapped(device, copy, {64}), ByteVector(plane.begin(), plane.begin() + 64));
}

// Replaced memory keeps its addresses while the GPU uses it. An application that polls asks again, and soon finds them.
TEST_P(CpuAccess, PollsWaitForAddressesToo) {
    const auto replaced = device.Create(Buffer{.size = 4096, .bind = kVertices, .usage = kDynamic}),
               copy = device.Create(Buffer{.size = 4096, .usage = kStaging}),
               polled = device.Create(Buffer{.size = 4096, .usage = kStaging});
    const auto poll = [&] {
        // Set anew for each poll, so the first lock fails both times. The second poll therefore
        // succeeds only if the driver finds addresses after that failure and locks again.
        adapter.kernel.FailCall(host::KernelCall::Lock2, 1, E_OUTOFMEMORY);
        return device.Map(polled, D3D10_DDI_MAP_READ, 0, D3D10_DDI_MAP_FLAG_DONOTWAIT).pData;
    };
    // Has the GPU read the first memory of the replaced buffer, so that the discard has to provide
    // another while the old one keeps its addresses.
    device.ResourceCopy(copy, replaced);
    device.Map(replaced, D3D10_DDI_MAP_WRITE_DISCARD);
    device.Unmap(replaced);
    device.Flush(0, 0);
    EXPECT_FALSE(poll());
    EXPECT_THAT(device.TakeErrors(), ElementsAre(DXGI_DDI_ERR_WASSTILLDRAWING));
    // Reading the copy waits for the GPU, after which the replaced memory is no longer in use.
    ReadMapped(device, copy, {4096});
    EXPECT_TRUE(poll());
}

// Many applications don't look whether a map gave them memory.
TEST_P(CpuAccess, DiscardsWaitWhereThereIsNoMemoryForAnotherCopy) {
    const struct {
        D3D10DDI_HRESOURCE resource, copy;
        Rows rows;
    } kCases[] = {
        {device.Create(Buffer{.size = 1024, .bind = kVertices, .usage = kDynamic}),
         device.Create(Buffer{.size = 1024, .usage = kStaging}),
         {1024}},
        {device.Create(Texture{.width = 16, .height = 16, .bind = kSampled, .usage = kDynamic}),
         device.Create(Texture{.width = 16, .height = 16, .usage = kStaging}),
         {64, 16}},
    };
    const ByteVector before = Pattern(1024, 1), after = Pattern(1024, 2);
    for (const auto& [resource, copy, rows] : kCases) {
        // Either new memory is refused, or the address at which the CPU would write to it.
        for (const auto call : {host::KernelCall::Allocate, host::KernelCall::Lock2}) {
            // The batch that reads the old contents is still being gathered in one round and
            // already submitted in the other. In both, the discard has to wait for it rather than
            // fail or write over what it reads.
            for (const bool isSubmitted : {false, true}) {
                for (int i = 0; i < 5; ++i) WriteMapped(device, resource, D3D10_DDI_MAP_WRITE_DISCARD, rows, before);
                device.ResourceCopy(copy, resource);
                if (isSubmitted) device.Flush(0, 0);
                for (uint32_t nth = 1; nth <= 8; ++nth) adapter.kernel.FailCall(call, nth, E_OUTOFMEMORY);
                for (int i = 0; i < 5; ++i) WriteMapped(device, resource, D3D10_DDI_MAP_WRITE_DISCARD, rows, after);
                adapter.kernel.CancelFailures();
                EXPECT_THAT(device.TakeErrors(), ElementsAre());
                EXPECT_EQ(ReadMapped(device, copy, rows), before);
                device.ResourceCopy(copy, resource);
                EXPECT_EQ(ReadMapped(device, copy, rows), after);
            }
        }
    }
}

// The kernel driver may refuse the very batch that reads the old contents. The application hears of that, and has its
// new ones all the same.
TEST_P(CpuAccess, DiscardsNeedNothingOfTheBatchThatTheyWaitFor) {
    constexpr Rows kRows{4096};
    const auto buffer = device.Create(Buffer{.size = kRows.bytes, .bind = kVertices, .usage = kDynamic}),
               copy = device.Create(Buffer{.size = kRows.bytes, .usage = kStaging});
    const auto write = [&](uint32_t seed) {
        const auto mapped = device.Map(buffer, D3D10_DDI_MAP_WRITE_DISCARD);
        ASSERT_TRUE(mapped.pData);
        std::ranges::copy(Pattern(kRows.bytes, seed), static_cast<uint8_t*>(mapped.pData));
        device.Unmap(buffer);
        device.CatchUp();
    };
    write(1);
    device.ResourceCopy(copy, buffer);
    device.CatchUp();
    for (uint32_t nth = 1; nth <= 8; ++nth) adapter.kernel.FailCall(host::KernelCall::Allocate, nth, E_OUTOFMEMORY);
    // Without new memory the discard has to submit the copy and wait for it, and this submission
    // fails. The one error reported is for that batch; the map itself still has to give an
    // address.
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    write(2);
    adapter.kernel.CancelFailures();
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
    // Looks at the buffer and not at the copy, whose new contents were lost with the batch.
    EXPECT_EQ(ReadMapped(device, buffer, kRows), Pattern(kRows.bytes, 2));
}

}  // namespace
