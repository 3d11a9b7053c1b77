// Copies against a model: whatever moves between resources, each holds what plain arrays of elements would.
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

namespace {

using host::Buffer;
using host::Texture;

struct Position {
    uint32_t x, y, z;  // elements
};

// What a resource should hold: its elements, subresource by subresource.
class Model {
public:
    Model(host::Device& device, const TextureCase& description) : device_(device), kind_(description) {
        handle = device.Create(description.texture);
        for (UINT i = 0; i < Subresources(); ++i) contents_.push_back(ByteVector(kind_.RowsOf(i).Size()));
        for (UINT i = 0; i < Subresources(); ++i) Update(i, i);
    }

    UINT Subresources() const { return kind_.texture.mips * kind_.texture.slices; }
    const TextureCase& Kind() const { return kind_; }
    Rows RowsOf(UINT subresource) const { return kind_.RowsOf(subresource); }
    Position SizeOf(UINT subresource) const {
        const Rows rows = RowsOf(subresource);
        return {rows.bytes / kind_.elementBytes, rows.count, rows.slices};
    }

    void Update(UINT subresource, uint32_t seed) {
        const Rows rows = RowsOf(subresource);
        contents_[subresource] = Pattern(rows.Size(), seed);
        device_.Update(handle, contents_[subresource].data(), rows.bytes, rows.SliceBytes(), subresource);
    }

    uint8_t* At(UINT subresource, const Position& at) {
        const Rows rows = RowsOf(subresource);
        return &contents_[subresource][(size_t{at.z} * rows.count + at.y) * rows.bytes + at.x * kind_.elementBytes];
    }

    // Texels of elements, of which the last ones may stand out over the edge.
    D3D10_DDI_BOX BoxOf(UINT subresource, const Position& from, const Position& size) const {
        const D3D10_DDI_BOX all = kind_.BoxOf(subresource % kind_.texture.mips);
        const auto texel = [](uint32_t element, uint32_t block) { return static_cast<INT>(element * block); };
        return {texel(from.x, kind_.blockWidth),
                texel(from.y, kind_.blockHeight),
                texel(from.z, 1),
                std::min(texel(from.x + size.x, kind_.blockWidth), all.right),
                std::min(texel(from.y + size.y, kind_.blockHeight), all.bottom),
                texel(from.z + size.z, 1)};
    }

    void ExpectContents() {
        for (UINT i = 0; i < Subresources(); ++i)
            ASSERT_EQ(ReadMapped(device_, handle, RowsOf(i), i), contents_[i]) << kind_.name << ", subresource " << i;
    }

    D3D10DDI_HRESOURCE handle;

private:
    host::Device& device_;
    TextureCase kind_;
    std::vector<ByteVector> contents_;
};

// Elements of equal size may move from any kind to any other.
const std::vector<std::vector<TextureCase>> kGroups = {
    {
        {"array with mips", {.width = 50, .height = 33, .bind = kTarget | kSampled, .mips = 4, .slices = 3}},
        {"1D array", {.width = 77, .format = DXGI_FORMAT_R32_FLOAT, .bind = kSampled, .slices = 2, .dimension = k1D}},
        {"volume", {.width = 20, .height = 18, .depth = 6, .bind = kSampled, .mips = 3, .dimension = k3D}},
        {"staging", {.width = 40, .height = 40, .usage = kStaging}},
    },
    {
        {"small blocks",
         {.width = 60, .height = 36, .format = DXGI_FORMAT_BC1_UNORM, .bind = kSampled, .mips = 6},
         8,
         4,
         4},
        {"texels of 8 bytes",
         {.width = 30, .height = 20, .format = DXGI_FORMAT_R32G32_UINT, .bind = kSampled, .mips = 2},
         8},
    },
    {
        {"large blocks",
         {.width = 44, .height = 28, .format = DXGI_FORMAT_BC7_UNORM, .bind = kSampled, .mips = 4},
         16,
         4,
         4},
        {"texels of 16 bytes",
         {.width = 20, .height = 30, .format = DXGI_FORMAT_R32G32B32A32_FLOAT, .bind = kSampled},
         16},
    },
    {
        {"texels of 12 bytes",
         {.width = 40, .height = 20, .format = DXGI_FORMAT_R32G32B32_FLOAT, .bind = kSampled, .mips = 2},
         12},
    },
    {
        {"bytes", {.width = 65, .height = 9, .format = DXGI_FORMAT_R8_UINT, .bind = kSampled, .mips = 3}, 1},
        {"alpha", {.width = 33, .height = 33, .format = DXGI_FORMAT_A8_UNORM, .bind = kTarget | kSampled}, 1},
    },
    {
        {"halves", {.width = 65, .height = 9, .format = DXGI_FORMAT_R16_FLOAT, .bind = kSampled, .slices = 2}, 2},
        {"small colours", {.width = 33, .height = 33, .format = DXGI_FORMAT_B5G6R5_UNORM, .bind = kSampled}, 2},
    },
};

class Copies : public DeviceTest {
protected:
    static constexpr int kSteps = 60;

    uint32_t Below(uint32_t end) { return std::uniform_int_distribution<uint32_t>(0, end - 1)(random_); }
    Position Within(const Position& size) { return {Below(size.x), Below(size.y), Below(size.z)}; }

    void CopyRandomRegion(host::Device& on, Model& to, Model& from) {
        const UINT source = Below(from.Subresources()), target = Below(to.Subresources());
        const Position sourceSize = from.SizeOf(source), targetSize = to.SizeOf(target);
        const Position first = Within(sourceSize), place = Within(targetSize);
        const auto size = [&](uint32_t Position::*axis) {
            return 1 + Below(std::min(sourceSize.*axis - first.*axis, targetSize.*axis - place.*axis));
        };
        const Position copied = {size(&Position::x), size(&Position::y), size(&Position::z)};
        const D3D10_DDI_BOX box = from.BoxOf(source, first, copied);
        on.ResourceCopyRegion(to.handle, target, place.x * to.Kind().blockWidth, place.y * to.Kind().blockHeight,
                              place.z, from.handle, source, &box, 0);

        const size_t bytes = size_t{copied.x} * from.Kind().elementBytes;
        ByteVector moved;
        for (uint32_t z = 0; z < copied.z; ++z)
            for (uint32_t y = 0; y < copied.y; ++y) {
                const uint8_t* const row = from.At(source, {first.x, first.y + y, first.z + z});
                moved.insert(moved.end(), row, row + bytes);
            }
        for (uint32_t row = 0; row < copied.y * copied.z; ++row)
            std::copy_n(&moved[row * bytes], bytes,
                        to.At(target, {place.x, place.y + row % copied.y, place.z + row / copied.y}));
    }

    void ExpectModel(host::Device& on, const std::vector<TextureCase>& kinds) {
        std::vector<Model> models;
        for (const TextureCase& kind : kinds) {
            models.emplace_back(on, kind);
            ASSERT_TRUE(models.back().handle.pDrvPrivate) << kind.name;
        }
        for (int step = 0; step < kSteps; ++step) {
            Model& to = models[Below(static_cast<uint32_t>(models.size()))];
            if (Below(6) == 0)
                to.Update(Below(to.Subresources()), Below(1000));
            else
                CopyRandomRegion(on, to, models[Below(static_cast<uint32_t>(models.size()))]);
            if (Below(20) == 0) to.ExpectContents();
        }
        for (Model& model : models) model.ExpectContents();
    }

    const uint32_t seed_ = RandomSeed();
    const testing::ScopedTrace trace_{__FILE__, __LINE__, testing::Message() << "seed " << seed_};
    std::mt19937 random_{seed_};
};
ON_BOTH_FAMILIES(Copies);

TEST_P(Copies, MoveElementsBetweenTexturesOfEveryKind) {
    for (const auto& kinds : kGroups) ExpectModel(device, kinds);
}

TEST_P(Copies, AreRightOnEveryAdapter) {
    using namespace adapter_info;
    const std::vector<AdapterBit> adapters[] = {
        {kHardwareBindingTables, kGatherPool},
        {kBindingTablePoolRequired},
        {kNoDomainCache, kExtraState, kPeriodicStall},
    };
    const SwitchedOn compression("RenderCompression");
    for (const auto& bits : adapters) {
        SCOPED_TRACE(testing::Message() << "byte " << bits[0].byte);
        host::Adapter other(InfoWith(GetParam(), bits));
        host::Device on(other);
        ExpectModel(on, kGroups[0]);
    }
}

TEST_P(Copies, MoveBytesBetweenBuffers) {
    constexpr uint32_t kSize = 70000;
    struct Contents {
        D3D10DDI_HRESOURCE handle;
        ByteVector bytes;
    };
    std::vector<Contents> buffers;
    for (const UINT usage : {kDefault, kDefault, kStaging}) {
        const ByteVector bytes = Pattern(kSize, static_cast<uint32_t>(buffers.size()));
        const UINT bind = usage == kStaging ? 0 : kVertices;
        buffers.push_back({device.Create(Buffer{.size = kSize, .bind = bind, .usage = usage}, bytes.data()), bytes});
    }
    for (int step = 0; step < kSteps; ++step) {
        Contents &to = buffers[Below(3)], &from = buffers[Below(3)];
        const uint32_t unit = 1u << Below(5), longest = Below(2) ? 80 : kSize;
        const uint32_t size = std::max(1 + Below(longest) / unit * unit, unit) / unit * unit;
        const uint32_t source = Below(kSize - size + 1) / unit * unit, target = Below(kSize - size + 1) / unit * unit;
        const D3D10_DDI_BOX box{static_cast<INT>(source), 0, 0, static_cast<INT>(source + size), 1, 1};
        device.ResourceCopyRegion(to.handle, 0, target, 0, 0, from.handle, 0, &box, 0);
        const ByteVector moved(&from.bytes[source], &from.bytes[source] + size);
        std::ranges::copy(moved, &to.bytes[target]);
    }
    for (const Contents& buffer : buffers) ASSERT_EQ(ReadMapped(device, buffer.handle, Rows{kSize}), buffer.bytes);
}

// Depth and stencil lie apart in what is drawn to, and together elsewhere.
TEST_P(Copies, MoveDepthAndStencil) {
    for (const auto& [format, elementBytes, used] :
         {std::tuple{DXGI_FORMAT_R24G8_TYPELESS, 4u, 4u}, {DXGI_FORMAT_R32G8X24_TYPELESS, 8u, 5u}}) {
        SCOPED_TRACE(testing::Message() << "format " << format);
        const Rows rows{33 * elementBytes, 12};
        ByteVector contents = Pattern(rows.Size(), 1);
        for (size_t i = 0; i < contents.size(); ++i)
            if (i % elementBytes >= used) contents[i] = 0;
        const auto create = [&](UINT bind, UINT usage) {
            return device.Create(Texture{.width = 33, .height = 12, .format = format, .bind = bind, .usage = usage});
        };
        const D3D10DDI_HRESOURCE chain[] = {create(kSampled, kDefault), create(kDepth, kDefault),
                                            create(kDepth, kDefault), create(kSampled, kDefault), create(0, kStaging)};
        device.Update(chain[0], contents.data(), rows.bytes);
        for (size_t i = 1; i < std::size(chain); ++i) device.ResourceCopy(chain[i], chain[i - 1]);
        EXPECT_EQ(ReadMapped(device, chain[4], rows), contents);
        EXPECT_EQ(ReadMapped(device, chain[2], rows), contents);
    }
}

// Both planes, and every sample.
TEST_P(Copies, MoveAllOfAResource) {
    const Texture planar{.width = 34, .height = 22, .format = DXGI_FORMAT_NV12, .bind = kSampled};
    const Rows rows{34, 33};
    const ByteVector contents = Pattern(rows.Size(), 3);
    const auto from = device.Create(planar), to = device.Create(planar);
    device.Update(from, contents.data(), rows.bytes);
    device.ResourceCopy(to, from);
    EXPECT_EQ(ReadMapped(device, to, rows), contents);
}

}  // namespace
