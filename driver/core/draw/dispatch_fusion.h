// Dispatches in a row that pass two images back and forth, as the passes of a transform do or the steps of an iterated
// filter. Where their program has a kernel for it, enough of them run as one; FusedThreadData says how. They are found
// while they are recorded, and the first of them runs for all.
#pragma once

#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/shaders/stages/compute.h"

namespace CORE {

// Lies with the recorded calls, and all of these dispatches share it.
struct FusedDispatches {
    static constexpr uint32_t kFewest = 7, kMost = 16;

    struct Images {
        std::array<D3D10DDI_HSHADERRESOURCEVIEW, 2> read;
        std::array<D3D11DDI_HUNORDEREDACCESSVIEW, 2> written;
        friend bool operator==(const Images&, const Images&) = default;
    };
    using PerConstantBuffer = std::array<uint32_t, FusedThreadData::kConstantBuffers>;

    D3D10DDI_HSHADER shader;
    uint32_t width = 0, height = 0;  // of the images
    uint32_t constantBuffers = 0;    // slots that the program reads; the others' constants stay unknown
    std::array<Images, 2> images;    // of the first dispatch and the second; the others have the same in turn
    std::array<BoundConstants, FusedThreadData::kConstantBuffers> constants;  // of the newest
    PerConstantBuffer positions{};                                            // of those in their buffer's memory
    PerConstantBuffer steps{};  // bytes from one dispatch's to the next one's
    uint32_t count = 0;
    bool isWritten = false;  // the one that runs for all
};

// Those that a dispatch with what is recorded now can join, or new ones where it could be the first. Null if it can't
// be fused, or there is no room.
FusedDispatches* FindFusedDispatches(Device& device, const std::array<uint32_t, 3>& groups);

// Once it is recorded.
void Join(CallRecorder& recorder, FusedDispatches& fused);

// Whether there are enough of them, and nobody counts what each one does.
bool RunAsOne(const Device& device, const FusedDispatches& fused);

// The recorded call before the first of them: lets the kernel reach what the others do.
void BindForOthers(Device& device, const FusedDispatches* fused);

// What the first of them runs: its program's second kernel, with the fields that depend on the images.
struct FusedProgram {
    CompiledComputeProgram compiled;
    std::array<uint32_t, 8> descriptor;
    FusedThreadData data;
    std::array<uint32_t, 3> groups;
};
FusedProgram FuseProgram(const Device& device, const FusedDispatches& fused);

}  // namespace CORE
