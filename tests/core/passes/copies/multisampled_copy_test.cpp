// Every sample moves. Applications can't read them one by one, so the memory has to do.
#include "driver/core/resources/resource.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

namespace CORE {
namespace {

// Copies whole multisampled textures and compares the raw memory of both sides, without regard to
// where a sample lies. Fill gives each dword of the source its own index as value; ExpectCopyOf
// then wants each dword of the copy to be either that index or zero, and enough of them to be set.
// This works only because both textures are created from one description and so are laid out
// alike.
class SUITE(MultisampledCopies) : public CoreTest {
protected:
    void Fill(GpuAllocation& memory) {
        ASSERT_EQ(LockAllocationForCpu(core, LockFlags::Write, memory), S_OK);
        for (uint32_t i = 0; i < DwordsOf(memory); ++i) std::memcpy(memory.cpuAddress + i * sizeof i, &i, sizeof i);
    }
    void ExpectCopyOf(GpuAllocation& memory, uint32_t usedBytes) {
        const auto moved = ReadBack(memory, DwordsOf(memory));
        // Dword 0 holds the value 0 even when it was copied, hence the + 1 below. For 4 samples of
        // 4 bytes, 20 * 10 * 4 * 4 = 3200 bytes are used, so at least 799 dwords must differ from
        // zero.
        const auto used = static_cast<size_t>(std::ranges::count_if(moved, [](uint32_t value) { return value != 0; }));
        EXPECT_GE((used + 1) * sizeof(uint32_t), usedBytes);
        for (uint32_t i = 0; i < moved.size(); ++i) ASSERT_TRUE(moved[i] == 0 || moved[i] == i) << "dword " << i;
    }
    static size_t DwordsOf(const GpuAllocation& memory) {
        return static_cast<size_t>(memory.surfaceSize / sizeof(uint32_t));
    }
};

TEST_F(SUITE(MultisampledCopies), MoveEverySample) {
    constexpr UINT kWidth = 20, kHeight = 10;
    constexpr UINT kAllInMemory = kTarget | D3D11_DDI_BIND_VIDEO_ENCODER;  // there is no auxiliary surface
    for (const UINT samples : {2, 4, 8, 16}) {
        for (const auto& [format, bind] : {std::pair{DXGI_FORMAT_R8G8B8A8_UNORM, kAllInMemory},
                                           {DXGI_FORMAT_R32G32B32A32_FLOAT, kAllInMemory},
                                           {DXGI_FORMAT_R24G8_TYPELESS, kDepth}}) {
            SCOPED_TRACE(testing::Message() << samples << " samples of format " << format);
            const host::Texture texture{
                .width = kWidth, .height = kHeight, .format = format, .bind = bind, .samples = samples};
            const auto from = device.Create(texture), to = device.Create(texture);
            Resource &source = *ResourceFrom(from), &copy = *ResourceFrom(to);
            Fill(source.main);
            // Stencil has an allocation of its own, which a copy of the main one wouldn't reach;
            // it counts one byte for each sample.
            if (bind == kDepth) Fill(source.depth->stencil);
            device.ResourceCopy(to, from);
            ExpectCopyOf(copy.main, kWidth * kHeight * samples * FormatOf(format).elementBytes);
            if (bind == kDepth) ExpectCopyOf(copy.depth->stencil, kWidth * kHeight * samples);
        }
    }
}

}  // namespace
}  // namespace CORE
