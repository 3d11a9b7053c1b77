// The numbers by which the GPU knows the kernels that the driver brings, and what passes to them.
#pragma once

#include "ddi/types.h"

#include <cstddef>

// Built-in kernels begin with their number, 0x4B in its highest byte. Real hardware needs real kernels in their place.
enum class KernelNumber : uint32_t {
    None = 0,
    ClearTarget = 0x4B000001,  // fills the rectangle with the vertices' colour
    WriteDepthStencil,         // draws no colour
    CopyTexels,                // from surface 1, where attribute 1 says, to surface 0
    JoinDepthStencil,          // the same from depth in surface 1 and stencil in surface 2
    ReduceTexels,              // from surface 1 through the sampler, where attribute 1 says, to surface 0
    ReduceSlices,              // the mean of that and the same from surface 2
    SeparateChannels,          // to surfaces 1 to 3 a channel each of neighbours in surface 0; constant 0: how many
    CompareTexels,     // to surface 0 in red the brightness of a texel in surface 1, where attribute 1 says, and
                       // in green how far that is from red in surface 2
    ReadTileSamples,   // as CopyTexels, to a surface where the samples of a texel lie side by side
    WriteTileSamples,  // as CopyTexels, from such a surface
    CopySamples,       // as CopyTexels, every sample of them
    JoinSamples,       // as JoinDepthStencil, every sample of them

    // To surface 0 the mean of all samples in surface 1. By log2 of their number; then those for surfaces that are read
    // with their auxiliary surface, and those that leave out what is only cleared there.
    Resolve2 = 0x4B000020,
    Resolve4,
    Resolve8,
    Resolve16,
    ResolveCompressed2,
    ResolveCompressed4,
    ResolveCompressed8,
    ResolveCompressed16,
    ResolveOntoClear2,
    ResolveOntoClear4,
    ResolveOntoClear8,
    ResolveOntoClear16,

    IndirectDraw = 0x4B000101,  // writes one primitive for each set of indirect arguments
};

// Constant data of the kernel IndirectDraw. For each draw it writes one primitive to the output area, and a batch end
// after the last one.
struct IndirectDrawArguments {
    DDI_ALIGN8 uint64_t arguments = 0;  // GPU address of the first argument record
    DDI_ALIGN8 uint64_t count = 0;      // GPU address of the 32-bit number of draws, or 0
    DDI_ALIGN8 uint64_t output = 0;     // GPU address of the output area
    uint32_t countFromBuffer = 0;       // 1: the number at `count` holds, but drawCount at most
    uint32_t drawCount = 0;
    uint32_t stride = 0;           // bytes from one argument record to the next
    uint32_t recordDwords = 4;     // 5 when indexed
    uint32_t indexed = 0;          // 1: base vertex before start instance in each record
    uint32_t primitiveHeader = 0;  // first dword of every primitive: its length and flags
};
static_assert(sizeof(IndirectDrawArguments) == 48 && offsetof(IndirectDrawArguments, countFromBuffer) == 24);

// One thread of the kernel writes one primitive; a thread group has this many.
inline constexpr uint32_t kIndirectDrawsPerGroup = 16;
