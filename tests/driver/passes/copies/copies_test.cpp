// Copies against a model: whatever moves between resources, each holds what plain arrays of elements would.
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

namespace {

using host::Buffer;
using host::Texture;

class Copies : public DeviceTest {
protected:
    static constexpr int kSteps = 60;

    uint32_t Below(uint32_t end) { return std::uniform_int_distribution<uint32_t>(0, end - 1)(random_); }

    const uint32_t seed_ = RandomSeed();
    const testing::ScopedTrace trace_{__FILE__, __LINE__, testing::Message() << "seed " << seed_};
    std::mt19937 random_{seed_};
};
ON_BOTH_FAMILIES(Copies);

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
