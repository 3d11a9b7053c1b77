/*
 * Tests samples against depth and stencil and writes both back. The constructor decodes the
 * remembered state once, so an object is good for as long as that state holds. Run opens the image
 * of a slice on first use and keeps it, then goes through the stencil test, the depth test and the
 * writes, in that order, since the stencil operation depends on both outcomes.
 */
#include "host/gpu/pipeline/depth_test.h"

#include "host/gpu/commands/state_codes.h"

#include <algorithm>
#include <cmath>

namespace host {
namespace {

// Serves depth codes and stencil values alike, as unsigned integers with the new value on the
// left: function 2 passes when the new value is the smaller. Function 1 falls to the default and
// never passes.
bool Compares(uint32_t function, uint32_t value, uint32_t stored) {
    switch (function) {
        case 0:
            return true;
        case 2:
            return value < stored;
        case 3:
            return value == stored;
        case 4:
            return value <= stored;
        case 5:
            return value > stored;
        case 6:
            return value != stored;
        case 7:
            return value >= stored;
        default:
            return false;
    }
}

// Operations 3 and 4 stop at the ends, 5 and 6 wrap around as the result is narrowed to a byte:
// 0xFF stays 0xFF under 3 and becomes 0 under 5.
uint8_t Operate(uint32_t operation, uint8_t stored, uint8_t reference) {
    switch (operation) {
        case 1:
            return 0;
        case 2:
            return reference;
        case 3:
            return stored == 0xFF ? stored : stored + 1;
        case 4:
            return stored == 0 ? stored : stored - 1;
        case 5:
            return stored + 1;
        case 6:
            return stored - 1;
        case 7:
            return ~stored;
        default:
            return stored;
    }
}

}  // namespace

DepthTest::DepthTest(GpuContext& gpu) : gpu_(gpu) {
    constexpr uint32_t kNull = 7;
    const CommandDwords buffer = gpu.Remembered(code::kDepthBuffer);
    const CommandDwords tests = gpu.Remembered(code::kDepthStencil);
    const uint32_t control = tests[1], masks = tests[2], references = tests[3];
    hasBuffer_ = Bits(buffer[1], 31, 29) != kNull;
    depthFormat_ = Bits(buffer[1], 20, 18);
    writesDepth_ = Bits(control, 0, 0);
    testsDepth_ = Bits(control, 1, 1);
    writesStencil_ = Bits(control, 2, 2);
    testsStencil_ = Bits(control, 3, 3);
    depthFunction_ = Bits(control, 7, 5);
    const auto byte = [](uint32_t dword, int high) { return static_cast<uint8_t>(Bits(dword, high, high - 7)); };
    faces_[0] = {Bits(control, 10, 8), Bits(control, 31, 29), Bits(control, 28, 26), Bits(control, 25, 23),
                 byte(masks, 31),      byte(masks, 23),       byte(references, 15)};
    faces_[1] = {Bits(control, 22, 20), Bits(control, 19, 17), Bits(control, 16, 14), Bits(control, 13, 11),
                 byte(masks, 15),       byte(masks, 7),        byte(references, 7)};
    // Without two-sided stencil the back takes the front's state, so Run can pick a face without
    // asking.
    if (!Bits(control, 4, 4)) faces_[1] = faces_[0];
}

bool DepthTest::Run(uint32_t slice, uint32_t x, uint32_t y, uint32_t sample, float depth, bool isFront,
                    std::optional<uint8_t> reference) {
    // Writing stencil is not in this list because it happens only together with the stencil test.
    if (!hasBuffer_ || !(testsDepth_ || writesDepth_ || testsStencil_)) return true;
    const auto found = images_.find(slice);
    DepthStencilImage& image =
        found != images_.end() ? found->second : images_.try_emplace(slice, gpu_, slice).first->second;
    // Outside of the image a sample fails, whereas without a buffer it passes.
    if (static_cast<int32_t>(x) >= image.extent.right || static_cast<int32_t>(y) >= image.extent.bottom) return false;

    // Front is entry 0, hence the negation.
    const Face& face = faces_[!isFront];
    const uint8_t given = reference.value_or(face.reference);
    const bool testsStencil = testsStencil_ && image.stencil;
    const uint8_t stored = testsStencil ? image.Stencil(x, y, sample) : 0;
    // Only bits in the test mask count: with 0x0F, 0x12 and 0x32 are equal.
    const bool stencilPasses = !testsStencil || Compares(face.function, given & face.testMask, stored & face.testMask);

    bool depthPasses = true;
    const bool testsDepth = testsDepth_ && image.depth;
    // Depth is compared as the code that would be stored, so both sides have the format's
    // precision.
    const uint32_t code = image.depth ? image.CodeOf(depth) : 0;
    if (stencilPasses && testsDepth) depthPasses = Compares(depthFunction_, code, image.Depth(x, y, sample));

    // Stencil may change even when the sample fails. A failed stencil test takes precedence over
    // depth, which is then not compared.
    if (testsStencil && writesStencil_ && image.stencilWritable) {
        const uint32_t operation = !stencilPasses ? face.fail : !depthPasses ? face.depthFail : face.pass;
        // Bits outside the write mask stay: with mask 0x0F, stored 0xA5 and a result of 0x3C give
        // 0xAC.
        const auto changed =
            static_cast<uint8_t>((Operate(operation, stored, given) & face.writeMask) | (stored & ~face.writeMask));
        if (changed != stored) image.stencil->Write(x, y, sample, {changed});
    }
    const bool passes = stencilPasses && depthPasses;
    if (passes && writesDepth_ && image.depth && image.depthWritable) image.depth->Write(x, y, sample, {code});
    return passes;
}

float DepthTest::StepNear(float depth) const {
    constexpr uint32_t kFloat = 1, kUnorm16 = 5;
    if (!hasBuffer_) return 0;
    // A float has 23 bits of fraction, so its step depends on the exponent: for 0.5 that is -1,
    // and the step 2^-24. Zero has no exponent to use and gets 0.
    if (depthFormat_ == kFloat) return depth > 0 ? std::ldexp(1.0f, std::ilogb(depth) - 23) : 0;
    return depthFormat_ == kUnorm16 ? 1.0f / 0xFFFF : 1.0f / 0xFFFFFF;
}

}  // namespace host
