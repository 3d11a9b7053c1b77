// Writing commands against copying the same bytes. Both end in ordinary memory here; in the write-combined memory of a
// batch the bytes themselves set the pace.
#include "driver/core/cmdbuf/command_stream.h"

#include "bench/ratio.h"
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/hardware/commands/constants.h"
#include "driver/core/hardware/commands/pixel_stage.h"
#include "driver/core/hardware/commands/primitive.h"
#include "driver/core/hardware/commands/vertex_input.h"

#include <cstring>
#include <vector>

namespace CORE {
namespace {

// What a draw writes when its buffers, constants, textures and pixel shader have changed.
void WriteDraw(CommandStream& stream, uint32_t draw, const std::array<uint32_t, 12>& pixelStage) {
    const GpuAddress vertices = 0x4'0000'0000 + GpuAddress{draw} * 4096;
    stream.Write(VertexBuffers{2}, VertexBuffer{0, 2, 32, vertices, 4096}, VertexBuffer{1, 2, 16, vertices, 2048});
    stream.WriteReady(pixelStage);
    for (const Stage stage : {Stage::Pixel, Stage::Vertex}) {
        stream.Write(PushConstants{stage, 2, {{{draw * 256, 8}}}});
        stream.Write(BindingTablePointers{stage, draw * 512, true}, SamplerStatePointers{stage, draw * 64});
    }
    stream.Write(Primitive{.vertices = draw * 3, .start = draw, .indexed = true});
}

void WriteCommands(benchmark::State& state) {
    constexpr uint32_t kDraws = 64;
    std::vector<uint32_t> batch(4096), copy(4096);
    CommandStream stream{batch.data(), static_cast<uint32_t>(batch.size() * sizeof(uint32_t)), 0};
    const auto pixelStage = PixelStage{}.Dwords();
    const auto write = [&] {
        stream.next = stream.base;
        for (uint32_t draw = 0; draw < kDraws; ++draw) WriteDraw(stream, draw, pixelStage);
    };
    write();
    CompareWithLimit(state, write, [&] { std::memcpy(copy.data(), batch.data(), stream.Offset()); });
    state.SetBytesProcessed(state.iterations() * stream.Offset());
}
BENCHMARK(WriteCommands)->UseManualTime();

}  // namespace
}  // namespace CORE
