/*
 * Writes depth and stencil for internal passes in two ways: WriteDepthStencil for a drawn
 * rectangle, OperateOnDepth for a command that carries its own rectangle. Both build a
 * DepthStencilImage from the current state and cut the area to its extent before they touch a
 * pixel. Depth clears by blocks from either way meet in ClearDepthBlocks, which wants a valid
 * 3DSTATE_CLEAR_PARAMS and an area that cuts no block.
 */
#include "host/gpu/passes/depth_writes.h"

#include "host/gpu/commands/execute.h"
#include "host/gpu/commands/state_codes.h"
#include "host/gpu/surfaces/depth_stencil.h"

#include <bit>

namespace host {
namespace {

// Clears by blocks can't write a part of one, except at the edges of the mip.
void CheckBlocks(const PixelRectangle& area, const DepthStencilImage& image) {
    struct Block {
        int32_t width, height;
    };
    static constexpr std::array<Block, 5> kBlocks = {{{8, 4}, {4, 2}, {4, 2}, {2, 2}, {2, 2}}};  // by log2 of samples
    // The sample count has to be a power of two from 1 to 16: 4 has a bit width of 3, so row 2
    // gives blocks of 4 x 2.
    const auto [width, height] = kBlocks[std::bit_width(image.sampleCount) - 1];
    // On a mip 30 pixels wide with one sample, a right edge of 30 passes as the mip's end, while
    // 20 cuts a block of 8.
    const auto fits = [](int32_t edge, int32_t step, int32_t end) { return edge % step == 0 || edge == end; };
    if (!fits(area.left, width, 0) || !fits(area.right, width, image.extent.right) || !fits(area.top, height, 0) ||
        !fits(area.bottom, height, image.extent.bottom))
        throw Refusal{"a depth clear by blocks cuts blocks of " + std::to_string(width) + " x " +
                      std::to_string(height) + " pixels"};
}

void ClearDepthBlocks(const GpuContext& gpu, DepthStencilImage& image, const PixelRectangle& area) {
    if (!image.depth || !image.depthWritable) throw Refusal{"a depth clear has no depth buffer that takes writes"};
    if (!(gpu.Remembered(code::kClearParams)[2] & 1)) throw Refusal{"3DSTATE_CLEAR_PARAMS has no valid depth"};
    CheckBlocks(area, image);
    image.depth->Clear(area);
}

}  // namespace

// The tests have to let everything through: whether a pass writes must not depend on what is there.
void WriteDepthStencil(const PassRectangle& pass) {
    constexpr uint32_t kAlways = 0, kReplace = 2;
    const GpuContext& gpu = pass.gpu;
    const CommandDwords tests = gpu.RememberedOrZero(code::kDepthStencil);
    const bool writesDepth = Bits(tests[1], 0, 0), writesStencil = Bits(tests[1], 2, 2);
    if (!writesDepth && !writesStencil) return;
    DepthStencilImage image(pass.gpu, pass.slice);
    const PixelRectangle area = pass.area.Cut(image.extent);
    if (area.IsEmpty()) return;

    // The z of the first corner, kept as bits. The clear below compares it bit for bit, so 0.0 and
    // -0.0 differ.
    const uint32_t depth = pass.corners[0].slots[1][2];
    // A depth clear without a writable buffer is refused, while a plain draw just skips its depth.
    if (writesDepth && Bits(gpu.Remembered(code::kWm)[1], 30, 30)) {
        if (gpu.Remembered(code::kClearParams)[1] != depth)
            throw Refusal{"a depth clear draws another depth than that of 3DSTATE_CLEAR_PARAMS"};
        ClearDepthBlocks(gpu, image, area);
    } else if (writesDepth && image.depth && image.depthWritable) {
        image.depth->Fill(area, {image.CodeOf(std::bit_cast<float>(depth))});
    }
    if (!writesStencil || !image.stencil || !image.stencilWritable) return;
    // Test on, any old value passing, replace on pass, all eight bits written: then a plain Fill
    // gives the same result without reading the old stencil.
    const bool replaces = Bits(tests[1], 3, 3) && Bits(tests[1], 10, 8) == kAlways &&
                          Bits(tests[1], 25, 23) == kReplace && Bits(tests[2], 23, 16) == 0xFF;
    if (!replaces) throw Refusal{"an internal pass replaces the whole stencil value, whatever was there"};
    image.stencil->Fill(area, {Bits(tests[3], 15, 8)});
}

// Clears and resolves of hierarchical depth. One without any bit ends a sequence of them.
void OperateOnDepth(GpuContext& gpu, CommandDwords command) {
    // Stands before the early return so that a command without any bit is remembered too.
    gpu.Remember(command);
    const bool clearsStencil = Bits(command[1], 31, 31), clearsDepth = Bits(command[1], 30, 30),
               resolvesDepth = Bits(command[1], 28, 28), resolvesHierarchy = Bits(command[1], 27, 27);
    if (!clearsStencil && !clearsDepth && !resolvesDepth && !resolvesHierarchy) return;

    DepthStencilImage image(gpu, 0);
    // The field holds the log2 of the count: 2 stands for 4 samples.
    if (1u << Bits(command[1], 15, 13) != image.sampleCount)
        throw Refusal{"the operation has another number of samples than 3DSTATE_MULTISAMPLE", 1};
    const PixelRectangle wanted = {
        static_cast<int32_t>(Bits(command[2], 15, 0)), static_cast<int32_t>(Bits(command[2], 31, 16)),
        static_cast<int32_t>(Bits(command[3], 15, 0)), static_cast<int32_t>(Bits(command[3], 31, 16))};
    const PixelRectangle area = wanted.Cut(image.extent);
    if (area.IsEmpty()) throw Refusal{"the operation has no pixel", 2};
    // Clears go before the resolves, so a resolve in the same command works on what they left.
    if (clearsDepth) ClearDepthBlocks(gpu, image, area);
    if (clearsStencil) {
        if (!image.stencil || !image.stencilWritable) throw Refusal{"there is no stencil buffer that takes writes", 1};
        image.stencil->Fill(area, {Bits(command[1], 23, 16)});
    }
    if ((resolvesDepth || resolvesHierarchy) && !image.depth) throw Refusal{"there is no depth buffer to resolve", 1};
    if (resolvesDepth) image.depth->Resolve(area);
    if (resolvesHierarchy) image.depth->TakeMemory(area);
}

}  // namespace host
