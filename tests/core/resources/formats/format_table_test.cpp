#include "driver/core/resources/formats/format_table.h"

#include "host/gpu/surfaces/surface_format.h"
#include "tests/core/core_test.h"

namespace CORE {
namespace {

// The GPU's formats are written down apart from the driver's: a wrong code or size in either shows here.
TEST(SUITE(FormatTable), TheGpuSeesEveryFormatAsTheDriverDoes) {
    for (uint32_t format = 0; format < kDxgiFormatCount; ++format) {
        const FormatInfo& info = FormatOf(format);
        if (info.elementBytes == 0) continue;
        SCOPED_TRACE(format);
        const host::SurfaceFormat* gpu = host::FindSurfaceFormat(static_cast<uint32_t>(info.surfaceFormat));
        ASSERT_TRUE(gpu);
        EXPECT_EQ(gpu->Bytes(), info.elementBytes);
        EXPECT_EQ(gpu->encoding == host::Encoding::Block, info.IsBlockCompressed());
        constexpr uint8_t kBlue = 2;
        EXPECT_EQ(gpu->channels[0].component == kBlue, IsBlueFirst(format));
        for (uint32_t channel = 0; channel < info.ChannelCount() && !info.hasDepth && info.blockWidth == 1; ++channel)
            EXPECT_EQ(gpu->channels[channel].bits, info.channelBits[channel]);
    }
}

}  // namespace
}  // namespace CORE
