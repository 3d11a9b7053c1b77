/*
 * Compares each picture with the one before on the GPU and tells the CPU, one call later, whether
 * some part changed visibly. Compare drives it: it draws a small picture of brightness and change,
 * shrinks that between two scratch surfaces down to eight by eight texels, and puts a timestamp
 * before and after the work. The surfaces come in pairs, and one shared index says which of two is
 * written now and which holds the last call's outcome. Flags on the pictures and results carry a
 * failure forward, so that no later call relies on contents that were never drawn.
 */
#include "driver/core/dxgi/frame_activity.h"

#include "driver/adapter/adapter.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/memory/cpu_access.h"
#include "driver/core/passes/slice_surface.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace CORE {
namespace {

constexpr uint32_t kTile = 8;  // texels of a result, in both directions
constexpr uint32_t kTimestampRow = kTile;
constexpr float kVisibleChange = 0.013422f;  // of the mean brightness in a texel of the result

// In red the brightness of a picture, in green how much it has changed.
constexpr uint32_t kActivityFormat = DXGI_FORMAT_R32G32_FLOAT;
constexpr TexelFormat kActivityTexels{SurfaceFormat::R32G32_FLOAT, 8};

// The mean of two by two texels is one of half the size, so it halves powers of two.
uint32_t FirstSize(uint32_t pictureSize) {
    // 1920 by 1080 gives 240 and 135, both rounded up to 256. With kTile as the lower bound,
    // halving ends exactly at the size of a result.
    return std::bit_ceil(std::max(pictureSize / 8, kTile));
}

}  // namespace

// --- surfaces --------------------------------------------------------------------------------------------------------

HRESULT FrameActivity::Open(Device& device, uint32_t width, uint32_t height) {
    const uint32_t firstWidth = FirstSize(width), firstHeight = FirstSize(height);
    for (size_t i = 0; i < 2; ++i) {
        HRESULT hr = Create(device, pictures_[i], std::max(width / 4, 1u), std::max(height / 4, 1u), false);
        if (Succeeded(hr)) hr = Create(device, smaller_[i], firstWidth, firstHeight, false);
        // One row more than the texels need: its 64 bytes hold two timestamps of 8 bytes each.
        if (Succeeded(hr)) hr = Create(device, results_[i], kTile, kTile + 1, true);
        if (Failed(hr)) return hr;
    }
    return S_OK;
}

HRESULT FrameActivity::Create(Device& device, Surface& surface, uint32_t width, uint32_t height, bool isReadBack) {
    // Linear, because the passes and the CPU find a row by its pitch. Only results are read by the
    // CPU, so they alone are cached staging memory.
    LayoutRequest request{
        .type = LayoutType::Texture2D,
        .flags = {LayoutFlag::DriverSurface, LayoutFlag::Hidden, LayoutFlag::Linear},
        .usage = isReadBack ? MemoryUsage::Staging : MemoryUsage::RenderTarget,
        .width = width,
        .height = height,
    };
    request.flags.Set(isReadBack ? LayoutFlag::CpuCached : LayoutFlag::LocalMemory);
    DescribeElements(kActivityFormat, false, request);
    surface.width = width;
    surface.height = height;
    return AllocateForLayout(device, device.adapter.layouts->CreateLayout(request), nullptr, surface.memory);
}

// --- comparing -------------------------------------------------------------------------------------------------------

namespace {

uint64_t TimestampsIn(const GpuAllocation& result) {
    return uint64_t{kTimestampRow} * result.layout->rowPitch;
}

HRESULT WriteTime(Device& device, GpuAllocation& result, uint32_t index) {
    if (const HRESULT hr = BeginGraphicsCall(device, {.commands = kBarrierBytes}); Failed(hr)) return hr;
    EmitTimestampWrite(device, result, static_cast<uint32_t>(TimestampsIn(result) + index * sizeof(uint64_t)));
    return S_OK;
}

struct Size {
    uint32_t width, height;
};

// The first surface is the target, the others are read. The rectangle maps from one upper left
// corner to the other, so a scratch surface can hold an image smaller than itself.
HRESULT DrawStep(Device& device, const BuiltinKernel& kernel, std::span<PassSurface> surfaces, Size to, Size from) {
    InternalPass pass(device, {.kernel = kernel, .width = to.width, .height = to.height, .sampler = &kLinearTexels});
    const PassRectangle rectangle = RectangleOfTexels({0, 0, to.width, to.height}, {0, 0, from.width, from.height});
    pass.SetRectangles({&rectangle, 1});
    pass.Draw(surfaces);
    return pass.Finish();
}

}  // namespace

std::optional<bool> FrameActivity::Compare(Device& device, const PassSurface& picture) {
    Surface &earlier = results_[turn_], &result = results_[1 - turn_];
    // The chain stops at the first failure, and the result then counts as unwritten. The first
    // call has no earlier picture, so its result is unwritten too; the second can fill a valid
    // one, and the third is the first that can return an answer.
    result.isWritten = Succeeded(MakeRoom(device)) && Succeeded(WriteTime(device, result.memory, 0)) &&
                       Draw(device, picture, result) && Succeeded(WriteTime(device, result.memory, 1));
    turn_ = 1 - turn_;
    return earlier.isWritten ? Read(device, earlier) : std::nullopt;
}

// For all of it, so that no time between two batches is measured.
HRESULT FrameActivity::MakeRoom(Device& device) const {
    // For 1920 by 1080 the scratch size is 256: 256 / 8 = 32 has a bit width of 6, one for each
    // size from 256 down to 8. The other two steps are the comparison and the last draw into the
    // result.
    const auto steps =
        static_cast<uint32_t>(std::bit_width(std::max(smaller_[0].width, smaller_[0].height) / kTile)) + 2;
    return BeginGraphicsCall(
        device, {.commands = steps * 2048, .dynamic = steps * 1024, .surfaces = steps * 1024, .vertices = steps * 128});
}

// Whether the result will say something.
bool FrameActivity::Draw(Device& device, const PassSurface& picture, Surface& result) {
    const auto surfaceOf = [&](Surface& surface, bool isWritten) {
        return SurfaceOfRows(device, {surface.memory}, surface.memory.layout->rowPitch, surface.width, surface.height,
                             kActivityTexels, isWritten);
    };
    const auto shrink = [&](Surface& to, Size toSize, Surface& from, Size fromSize) {
        PassSurface surfaces[] = {surfaceOf(to, true), surfaceOf(from, false)};
        return Succeeded(DrawStep(device, kReduceTexelsKernel, surfaces, toSize, fromSize));
    };

    Surface &now = pictures_[turn_], &before = pictures_[1 - turn_];
    Size size{now.width, now.height};
    PassSurface surfaces[] = {surfaceOf(now, true), picture, surfaceOf(before, false)};
    now.isWritten = Succeeded(DrawStep(device, kCompareTexelsKernel, surfaces, size,
                                       {picture.state.Get<surface::kWidth>(), picture.state.Get<surface::kHeight>()}));
    bool isDrawn = now.isWritten;

    Surface* from = &now;
    Size next{smaller_[0].width, smaller_[0].height};
    // 480 by 270 becomes 256 by 256, then 128, 64, 32, 16 and 8, alternating between the two
    // surfaces so that no pass reads what it writes. A side that has reached kTile stays there
    // while the longer one is still halved.
    for (size_t turn = 0; isDrawn && std::max(size.width, size.height) > kTile; turn = 1 - turn) {
        isDrawn = shrink(smaller_[turn], next, *from, size);
        from = &smaller_[turn];
        size = std::exchange(next, {std::max(next.width / 2, kTile), std::max(next.height / 2, kTile)});
    }
    return isDrawn && shrink(result, {kTile, kTile}, *from, {kTile, kTile}) && before.isWritten;
}

// --- reading ---------------------------------------------------------------------------------------------------------

std::optional<bool> FrameActivity::Read(Device& device, Surface& result) {
    struct Texel {
        float brightness, change;
    };
    constexpr uint64_t kTicksPerMillisecond = 12500;

    CpuMapping mapping;
    if (Failed(mapping.Lock(device, LockFlags::Read, result.memory))) return std::nullopt;
    const auto* const times = reinterpret_cast<const uint64_t*>(mapping.Bytes() + TimestampsIn(result.memory));
    // Set before the texels are judged, so that either answer updates it. 25000 ticks give 25000 *
    // 1000 / 12500 = 2000 microseconds; multiplying first keeps the part below a millisecond.
    microseconds_ = (times[1] - times[0]) * 1000 / kTicksPerMillisecond;

    for (uint32_t row = 0; row < kTile; ++row) {
        const auto* const texels =
            reinterpret_cast<const Texel*>(mapping.Bytes() + row * result.memory.layout->rowPitch);
        // One texel at or above the threshold is enough. A change that is not a number fails the
        // test too, and so counts as a change.
        if (!std::all_of(texels, texels + kTile, [](const Texel& texel) { return texel.change < kVisibleChange; }))
            return true;
    }
    return false;
}

}  // namespace CORE
