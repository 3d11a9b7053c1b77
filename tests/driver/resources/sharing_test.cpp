// Resources that several devices use, and the auxiliary surfaces that go with them.
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/drawing.h"
#include "tests/driver/event_providers.h"
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

#include <array>
#include <numeric>
#include <random>
#include <set>
#include <vector>

namespace {

using host::Texture;
using testing::ElementsAre;
using testing::IsEmpty;

class SharedResources : public DeviceTest {
protected:
    // It is made after the base class has set up the adapter that both devices use, and is
    // destroyed before it.
    host::Device other{adapter};
};
ON_BOTH_FAMILIES(SharedResources);

TEST_P(SharedResources, BothDevicesSeeTheSameMemory) {
    const Texture kTextures[] = {
        {.width = 32, .height = 16, .bind = kTarget, .misc = D3D10_DDI_RESOURCE_MISC_SHARED},
        {.width = 32,
         .height = 32,
         .bind = kSampled,
         .misc = D3D10_DDI_RESOURCE_MISC_SHARED,
         .slices = 6,
         .dimension = kCube},
        {.width = 32,
         .height = 16,
         .bind = kShown | D3D11_DDI_BIND_DECODER,
         .misc = D3D10_DDI_RESOURCE_MISC_SHARED,
         .slices = 3},
    };
    for (const Texture& texture : kTextures) {
        std::vector<uint32_t> texels(texture.width * texture.height);
        // Texel k holds 7 + k, so a texel in the wrong place is noticed. Every slice gets the same
        // contents.
        std::iota(texels.begin(), texels.end(), 7);
        const D3D10_DDIARG_SUBRESOURCE_UP slice{texels.data(), texture.width * 4};
        const auto resource = device.Create(texture, std::vector(texture.slices, slice));
        const auto opened = other.Open(device, resource);
        ASSERT_THAT(other.TakeErrors(), IsEmpty());
        // The creator lets go before the other device reads, so the opened resource alone has to
        // keep the memory alive.
        device.Destroy(resource);
        EXPECT_EQ(other.Contents(opened), texels);
        other.Destroy(opened);
    }
}

// Each device draws a triangle, and both show the same edges.
TEST_P(SharedResources, KeepTheirSamples) {
    constexpr UINT kSide = 8;
    const Texture kind{.width = kSide,
                       .height = kSide,
                       .bind = kTarget | kSampled,
                       .misc = D3D10_DDI_RESOURCE_MISC_SHARED,
                       .samples = 4};
    const Texture plain{.width = kSide, .height = kSide, .bind = kTarget};
    Drawing drawing(device, kSide, kSide, kind);
    const D3D10DDI_HRESOURCE opened = other.Open(device, drawing.target);
    Drawing others(other, kSide, kSide, plain);
    const auto view = other.Create(host::RenderTargetView{opened});
    // The opened texture takes the place of the target that the other drawing was set up with, so
    // both devices draw into the same samples.
    other.SetRenderTargets(&view, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 0);
    // Resolving averages the samples of each pixel. The result goes into a plain texture of the
    // device that asks, so each device reads the samples through its own handle.
    const auto show = [&](host::Device& on, D3D10DDI_HRESOURCE samples) {
        const auto means = on.Create(plain);
        on.ResourceResolveSubresource(means, 0, samples, 0, plain.format);
        return ReadPicture(on, means, plain);
    };
    // Only the first device clears. The second has to find that red and the first triangle when it
    // draws.
    device.ClearRenderTargetView(drawing.view, kRed.data());
    for (const bool isOther : {false, true}) {
        Drawing& one = isOther ? others : drawing;
        one.SetShaders(kPassPosition, kWhitePixels);
        // The first triangle lies in the upper half, from 1 down to 0, and the second in the lower
        // half, from 0 to -1. Neither covers the other.
        const float top = isOther ? 0 : 1;
        one.SetVertices({{-1, top}, {1, top}, {-1, top - 1}});
        host::Device& on = isOther ? other : device;
        on.Draw(3, 0);
        // The work has to be done before the other device resolves the same samples.
        on.Finish();
        const Pixels picture = show(device, drawing.target);
        EXPECT_EQ(show(other, opened), picture);
        // Red and white alone would be two colors. A third comes from edge pixels whose samples
        // differ, which shows that the samples were kept apart.
        EXPECT_GT(std::set(picture.begin(), picture.end()).size(), 2);
    }
}

TEST_P(SharedResources, KeepTheSizeOfTheirStructures) {
    // The last view is meant to be refused.
    other.bearsAllErrors = true;
    constexpr UINT kStride = 12, kCount = 5;
    const auto buffer =
        device.Create(host::Buffer{.size = kCount * kStride,
                                   .bind = kSampled | kAccessed,
                                   .misc = D3D10_DDI_RESOURCE_MISC_SHARED | D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED,
                                   .stride = kStride});
    const auto opened = other.Open(device, buffer);
    other.Create(host::ShaderResourceView{.resource = opened, .count = kCount});
    // The opened buffer holds 60 bytes, or 5 structures of 12. Elements 1 to 4 end exactly with
    // it. The view below asks for elements 1 to 5, one too many, which can only be refused if the
    // size of a structure came along with the buffer.
    other.Create(host::UnorderedAccessView{.resource = opened, .first = 1, .count = kCount - 1});
    EXPECT_THAT(other.TakeErrors(), IsEmpty());
    other.Create(host::ShaderResourceView{.resource = opened, .first = 1, .count = kCount});
    EXPECT_THAT(other.TakeErrors(), ElementsAre(E_INVALIDARG));
}

// Only depth lies in the memory that is shared.
TEST_P(SharedResources, HaveAStencilForEachDevice) {
    constexpr DXGI_FORMAT kFormat = DXGI_FORMAT_D32_FLOAT_S8X24_UINT;
    const auto resource =
        device.Create(Texture{.width = 8, .format = kFormat, .bind = kDepth, .misc = D3D10_DDI_RESOURCE_MISC_SHARED});
    const auto opened = other.Open(device, resource);
    const auto copy = other.Create(Texture{.width = 8, .format = kFormat, .usage = kStaging});
    const auto view = other.Create(host::DepthStencilView{opened});
    other.ClearDepthStencilView(view, D3D10_DDI_CLEAR_DEPTH | D3D10_DDI_CLEAR_STENCIL, 1, 7);
    // Depth and stencil are put together again in the staging texture. There a texel takes 8
    // bytes: the depth as a float in the first four, and the stencil in the byte that follows.
    other.ResourceCopy(copy, opened);
    const auto mapped = other.Map(copy, D3D10_DDI_MAP_READ);
    ASSERT_TRUE(mapped.pData);
    EXPECT_EQ(static_cast<const float*>(mapped.pData)[0], 1);
    EXPECT_EQ(static_cast<const uint8_t*>(mapped.pData)[4], 7);
    other.Unmap(copy);
}

TEST_P(SharedResources, FailuresLeaveNothingBehind) {
    const auto resource = device.Create(Texture{.width = 64, .bind = kTarget, .misc = D3D10_DDI_RESOURCE_MISC_SHARED});
    WithEachCallFailing(adapter.kernel, E_OUTOFMEMORY, [&] {
        const auto opened = other.Open(device, resource);
        // Either the opening succeeded without an error, or it left a null handle and at least one
        // error. The original resource stays in place throughout.
        EXPECT_EQ(other.TakeErrors().empty(), opened.pDrvPrivate != nullptr);
        if (opened.pDrvPrivate) other.Destroy(opened);
    });
}

TEST_P(SharedResources, AreTrackedWhileTheyExist) {
    constexpr uint16_t kGone = 3;
    const auto resource = device.Create(Texture{.width = 64, .bind = kTarget, .misc = D3D10_DDI_RESOURCE_MISC_SHARED});
    device.Flush(0, 0);
    // The provider is enabled only after creation has been flushed, so its events are not
    // recorded. The flush after Destroy lets a destruction that was put off happen while the
    // provider still listens.
    platform::EnableProvider(kTrackedObjects, 0, 0);
    device.Destroy(resource);
    device.Flush(0, D3D11_1DDI_FLUSH_UNLESS_NO_COMMANDS);
    platform::DisableProvider(kTrackedObjects);
    const auto events = platform::TakeRecordedEvents();
    ASSERT_EQ(events.size(), 1);
    EXPECT_EQ(events[0].event.id, kGone);
}

TEST_P(SharedResources, ForeignDataIsRefused) {
    const host::HandleMemory memory(other.CalcPrivateOpenedResourceSize(nullptr), 0);
    const D3D10DDI_HRESOURCE handle{memory.Address()};
    const std::array<uint32_t, 548> garbage{0x4C4D5051, 0, 0xFFFFFFFF};
    const D3DDDI_OPENALLOCATIONINFO info{0, &garbage, sizeof garbage};
    // The same data comes with a count of one, of none and of far too many, and then a count of
    // one comes without any data. Each has to end in one error and a null object, without reading
    // past the single entry.
    const D3D10DDIARG_OPENRESOURCE kCases[] = {{1, &info}, {0, &info}, {0xFFFFFFFF, &info}, {1, nullptr}};
    for (const auto& open : kCases) {
        other.OpenResource(&open, handle, nullptr);
        EXPECT_THAT(other.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
        EXPECT_EQ(*static_cast<void**>(memory.Address()), nullptr);
    }
    other.bearsAllErrors = true;
    other.OpenResource(nullptr, handle, nullptr);
    EXPECT_THAT(other.TakeErrors(), ElementsAre(kErrNullArgument));
}

// --- turns -----------------------------------------------------------------------------------------------------------

// What each subresource holds.
using Contents = std::vector<std::vector<uint32_t>>;

// One of the devices that write and read a texture in turn.
class User {
public:
    // The order of the members matters. The lambda that makes the staging copy uses the device and
    // the kind, and the query and the swap chain use the device, so these are declared first. The
    // kind is held by reference and has to outlive the user.
    User(host::Device& itsDevice, D3D10DDI_HRESOURCE texture, const TextureCase& itsKind)
        : device(itsDevice), shared(texture), kind_(itsKind), copy_([&] {
              Texture staging = kind_.texture;
              // A staging texture may not be bound to the pipeline, and this one belongs to a
              // single device, so neither flag is carried over.
              staging.bind = staging.misc = 0;
              staging.usage = kStaging;
              return device.Create(staging);
          }()) {
        CreateViews();
    }

    host::Device& device;
    D3D10DDI_HRESOURCE shared;
    std::vector<D3D10DDI_HRENDERTARGETVIEW> views;  // by subresource

    // The whole texture is copied once, then each subresource is mapped and its rows are returned
    // as words, in the order in which the views are kept. This is the form in which TakeTurns
    // keeps its expectations.
    Contents Read() {
        device.ResourceCopy(copy_, shared);
        Contents contents(views.size());
        for (UINT i = 0; i < contents.size(); ++i) {
            const ByteVector bytes = ReadMapped(device, copy_, kind_.RowsOf(i), i);
            contents[i].resize(bytes.size() / sizeof(uint32_t));
            std::memcpy(contents[i].data(), bytes.data(), bytes.size());
        }
        return contents;
    }

    // What the application has done is done for the other device, too, after each of these.
    static constexpr UINT kWaysToHandOver = 5;
    // The number picks the way: 0 to 3 have their own cases, and 4 falls to the plain flush.
    // Present shows a swap chain that has nothing to do with the shared texture, so it has to
    // submit the other work of the device as well.
    void HandOver(const User& other, UINT how) {
        switch (how) {
            case 0:
                return void(device.dxgi.ResolveSharedResource({.hResource = shared}));
            case 1:
                return void(shown_.Present());
            case 2:
                return WaitForQuery();
            case 3:
                return Reopen(other);
            default:
                return void(device.Flush(0, 0));
        }
    }

private:
    void CreateViews() {
        const Texture& texture = kind_.texture;
        // The index of a view is that of its subresource, with the mips of a slice side by side.
        // With 2 mips and 3 slices, view 5 is mip 1 of slice 2.
        for (UINT i = 0; i < texture.mips * texture.slices; ++i)
            views.push_back(device.Create(host::RenderTargetView{
                .resource = shared, .mip = i % texture.mips, .first = i / texture.mips, .count = 1}));
    }

    // Asks until the event is reached. With flags of 0 the question may submit what still waits,
    // without which the loop might not end. Each early question leaves an error that says the work
    // is still going on. These are taken away here, and any other error fails the test.
    void WaitForQuery() {
        BOOL isDone = FALSE;
        device.QueryEnd(event_);
        while (!isDone) device.QueryGetData(event_, &isDone, sizeof isDone, 0);
        EXPECT_THAT(device.TakeErrors(), testing::Each(DXGI_DDI_ERR_WASSTILLDRAWING));
    }
    void Reopen(const User& other) {
        // The views go before the texture that they look at. The exchange leaves the list empty,
        // so CreateViews fills it from index 0 again. Meanwhile the other user's handle keeps the
        // memory alive, and the texture is then opened from there.
        for (const auto view : std::exchange(views, {})) device.Destroy(view);
        device.Destroy(shared);
        device.Flush(0, D3D11_1DDI_FLUSH_UNLESS_NO_COMMANDS);
        shared = device.Open(other.device, other.shared);
        CreateViews();
    }

    const TextureCase& kind_;
    const D3D10DDI_HRESOURCE copy_;
    const D3D10DDI_HQUERY event_ = device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_EVENT});
    host::SwapChain shown_{device, 8, 8};
};

// Both devices write to one texture at random while contents records what each texel should be. A
// turn belongs to one device: it may acquire the texture, makes up to three changes, may compare
// everything with contents, and then releases the texture or hands it over. What one device left
// unfinished or compressed shows up as a difference when the other reads.
void TakeTurns(host::Device& first, host::Device& second, const TextureCase& kind, std::mt19937& random) {
    // Each color stands beside the texel that it becomes, with red in the lowest byte. In the last
    // one 0.2, 0.4 and 0.6 of 255 are 51, 102 and 153, or 0x33, 0x66 and 0x99, below an alpha of
    // 0xFF.
    constexpr std::pair<Color, uint32_t> kColors[] = {
        {kRed, kRedTexel}, {kGreen, kGreenTexel}, {{0, 0, 0, 0}, 0}, {{0.2f, 0.4f, 0.6f, 1}, 0xFF996633}};
    // Gives 0 to end - 1, so end must not be 0. below(2) serves as the toss of a coin.
    const auto below = [&](size_t end) { return static_cast<INT>(random() % end); };

    const auto created = first.Create(kind.texture);
    std::array users = {User(first, created, kind), User(second, second.Open(first, created), kind)};
    Contents contents(users[0].views.size());
    // Fills a whole subresource with one random word, in contents and in the texture alike.
    const auto update = [&](host::Device& device, D3D10DDI_HRESOURCE texture, UINT subresource) {
        const Rows rows = kind.RowsOf(subresource);
        contents[subresource].assign(rows.Size() / sizeof(uint32_t), random());
        device.Update(texture, contents[subresource].data(), rows.bytes, 0, subresource);
    };
    // The texture was created without contents, so each subresource is written once before
    // anything is compared.
    for (UINT i = 0; i < contents.size(); ++i) update(first, created, i);

    // It stops at the first failure, since a wrong texel would be reported again in later turns.
    for (int turn = 0; turn < 60 && !testing::Test::HasFailure(); ++turn) {
        const INT whose = below(2);
        User& user = users[whose];
        host::Device& device = user.device;
        const bool isAcquired = below(2);
        if (isAcquired) device.AcquireResource(&user.shared, 0);
        // There are 0 to 3 steps, so a device may also only read, or do nothing before it passes
        // the texture on.
        for (int step = below(4); step > 0; --step) {
            const auto& [color, texel] = kColors[below(std::size(kColors))];
            const auto subresource = static_cast<UINT>(below(contents.size()));
            const D3D10_DDI_BOX whole = kind.BoxOf(subresource % kind.texture.mips);
            D3D10_DDI_RECT area{0, 0, whole.right, whole.bottom};
            const D3D10DDI_HRENDERTARGETVIEW view = user.views[subresource];
            switch (below(4)) {
                case 0:
                    update(device, user.shared, subresource);
                    // The update has recorded its texels already. This continues the loop over the
                    // steps and skips the fill below.
                    continue;
                case 1:
                    device.ClearRenderTargetView(view, color.data());
                    break;
                default:
                    // Two of the four numbers lead here. The corner is chosen inside the level and
                    // the area runs to its far edges, so it is not empty: in a level of 150 x 70,
                    // a corner at 100, 60 leaves 50 x 10 texels.
                    area = {below(area.right), below(area.bottom), area.right, area.bottom};
                    device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, color.data(), &area, 1);
            }
            // Rows lie without gaps in contents, so a row starts at y times the width of the
            // level. In a level 25 wide, the texel at 3, 2 is number 2 * 25 + 3 = 53.
            for (INT y = area.top; y < area.bottom; ++y)
                std::fill_n(&contents[subresource][y * whole.right + area.left], area.right - area.left, texel);
        }
        // About half of the turns do not read, so the writes of several turns can pile up before
        // they are compared.
        if (below(2)) {
            EXPECT_TRUE(user.Read() == contents) << "turn " << turn << " of device " << whose;
        }
        if (isAcquired)
            device.ReleaseResource(&user.shared, 0);
        else
            user.HandOver(users[1 - whose], below(User::kWaysToHandOver));
    }
}

// On adapters of several kinds.
void TakeTurns(Family family) {
    using namespace adapter_info;
    constexpr UINT kBind = kTarget | kSampled | kShown, kShared = D3D10_DDI_RESOURCE_MISC_SHARED;
    const TextureCase kTextures[] = {
        {"one", {.width = 150, .height = 70, .bind = kBind, .misc = kShared}},
        {"not shown", {.width = 150, .height = 70, .bind = kTarget | kSampled, .misc = kShared}},
        {"with mips", {.width = 50, .height = 36, .bind = kBind, .misc = kShared, .mips = 4}},
        {"several", {.width = 40, .height = 40, .bind = kBind | kAccessed, .misc = kShared, .mips = 2, .slices = 3}},
    };
    const std::vector<AdapterBit> kKinds[] = {
        {}, {kHardwareBindingTables, kGatherPool}, {kBindingTablePoolRequired}, {kCompressesOrClears}};
    std::mt19937 random(RandomSeed());
    for (const auto& features : kKinds) {
        // One texture is drawn for each kind of adapter, so a run tries four of the sixteen pairs.
        // The trace names the pair that failed.
        const TextureCase& texture = kTextures[random() % std::size(kTextures)];
        SCOPED_TRACE(testing::Message() << texture.name << ", kind " << (&features - kKinds) << " of adapter");
        host::Adapter adapter(InfoWith(family, features));
        // The devices are declared after their adapter and so are destroyed before it.
        host::Device first(adapter), second(adapter);
        TakeTurns(first, second, texture, random);
    }
}

TEST_P(SharedResources, ServeDevicesInTurn) {
    TakeTurns(GetParam());
}

// It never flushes.
TEST_P(SharedResources, OutliveTheDeviceThatClearedThem) {
    const Texture kind{.width = 150, .height = 70, .bind = kTarget | kShown, .misc = D3D10_DDI_RESOURCE_MISC_SHARED};
    D3D10DDI_HRESOURCE opened;
    {
        host::Device owner(adapter);
        const auto created = owner.Create(kind);
        // Opened before the clear and before its owner goes, so that the memory outlasts the
        // owner.
        opened = device.Open(owner, created);
        // The clear may still wait in the owner's batch when the block ends. Destroying the device
        // has to submit it, or the picture would not be red.
        owner.ClearRenderTargetView(owner.Create(host::RenderTargetView{created}), kRed.data());
    }
    EXPECT_THAT(ReadPicture(device, opened, kind), testing::Each(kRedTexel));
}

// A buffer of a swap chain is given back by its name, which may have stayed with the memory of another one that still has
// to be read.
TEST_P(SharedResources, ChangePlacesWithOrWithoutTheirNames) {
    const Texture kind{.width = 16, .height = 16, .bind = kTarget | kShown, .misc = D3D10_DDI_RESOURCE_MISC_SHARED};
    const Texture plain{.width = 16, .height = 16, .bind = kTarget};
    for (const bool namesStay : {false, true}) {
        // Each round has an adapter of its own, since the setting for the names changes its
        // kernel.
        host::Adapter own(host::DefaultAdapterInfo(GetParam()));
        if (namesStay) own.kernel.KeepNamesInPlace();
        host::Device application(own);
        const std::array buffers = {application.Create(kind), application.Create(kind)};
        EXPECT_EQ(application.Rotate(buffers), S_OK);
        const auto view = application.Create(host::RenderTargetView{buffers[1]});
        const auto copy = application.Create(plain);
        application.ClearRenderTargetView(view, kRed.data());
        // The clear and the copy still wait when the view and both buffers are destroyed. If the
        // wrong memory were given back too early, the copy would not find the red texels.
        application.ResourceCopy(copy, buffers[1]);
        application.Destroy(view);
        for (const auto buffer : buffers) application.Destroy(buffer);
        EXPECT_THAT(ReadPicture(application, copy, plain), testing::Each(kRedTexel));
    }
}

// --- switches ------------------------------------------------------------------------------------------------------

struct AuxiliarySwitches {
    SwitchedOn compression{"RenderCompression"}, hierarchies{"HierarchicalDepth"};
};

// The switches are a base class, and the first one, so that they are on before the adapter and the
// devices are made and stay on until these are gone.
class CompressedResources : AuxiliarySwitches, public SharedResources {};
ON_BOTH_FAMILIES(CompressedResources);

// The auxiliary surface lies behind the texels, where the other device finds it.
TEST_P(CompressedResources, AreSharedWithTheirAuxiliary) {
    const Texture target{.width = 64, .height = 64, .bind = kTarget | kShown, .misc = D3D10_DDI_RESOURCE_MISC_SHARED};
    const std::vector<uint32_t> texels(64 * 64, 0x12345678);
    const D3D10_DDIARG_SUBRESOURCE_UP contents{texels.data(), 64 * 4};
    const size_t before = device.kernel.Held().allocations;
    const auto resource = device.Create(target, std::span(&contents, 1));
    // One allocation holds the texels and what belongs to them, so opening that one is enough for
    // the other device to read the right texels.
    EXPECT_EQ(device.kernel.Held().allocations - before, 1);
    EXPECT_EQ(other.Contents(other.Open(device, resource)), texels);
}

TEST_P(CompressedResources, ServeDevicesInTurn) {
    TakeTurns(GetParam());
}

TEST_P(CompressedResources, DepthHasAHierarchyAndItsClearValue) {
    const size_t before = device.kernel.Held().allocations;
    device.Create(Texture{.width = 64, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth});
    // The surface, its hierarchy and its clear value make three. Without the switches, the same
    // texture is expected to have a single allocation.
    EXPECT_EQ(device.kernel.Held().allocations - before, 3);
}

}  // namespace
