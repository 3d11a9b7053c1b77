#include "host/companions/surface_layout/memory_usage.h"

#include <algorithm>
#include <array>

namespace host {
namespace {

using enum MemoryUsage;

// A usage's place here gives its policy: every usage has its own, so that a command with another's shows.
constexpr std::array kPolicies = {
    None,
    BindingTablePool,
    Auxiliary,
    DepthStencil,
    PrimarySurface,
    GatherPool,
    SurfaceStateHeap,
    DynamicStateHeap,
    Scratch,
    StatelessAccess,
    IndirectObjects,
    InstructionHeap,
    HierarchicalDepth,
    IndexBuffer,
    PushConstants,
    ConstantBuffer,
    CommandBuffer,
    RenderTarget,
    ShaderResource,
    Staging,
    Stencil,
    StreamOutput,
    TilePool,
    TiledAuxiliary,
    TiledDepthStencil,
    TiledHierarchicalDepth,
    TiledRenderTarget,
    TiledSampledTarget,
    TiledShaderResource,
    TiledUnorderedAccess,
    VertexBuffer,
    UnorderedAccess,
    SampledTarget,
    SampledTargetAlternate,
    CrossAdapter,
    MemoryUsage{6},  // these three are buffers of the driver's own
    MemoryUsage{27},
    MemoryUsage{80},
};
static_assert(kPolicies.size() < 64);  // bits 6:1 of a policy

}  // namespace

uint8_t CachePolicyOf(MemoryUsage usage) {
    const auto* found = std::ranges::find(kPolicies, usage);
    return found == kPolicies.end() ? 0 : static_cast<uint8_t>((found - kPolicies.begin() + 1) << 1);
}

}  // namespace host
