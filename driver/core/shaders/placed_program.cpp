/*
 * Copies the kernels of one or several programs into a single GPU allocation and fills in what
 * drawing needs to know of each: offsets, data surface, the reachable part of the binding table
 * and prepared commands. An attached tool may replace kernels on the way, which has to happen
 * before sizes and offsets are settled. The placed programs keep pointers to the compiled ones and
 * to the allocation, so both have to outlive them.
 */
#include "driver/core/shaders/placed_program.h"

#include "driver/common/copy.h"
#include "driver/common/round_up.h"
#include "driver/core/device/device.h"
#include "driver/core/device/tool_link.h"
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/shaders/compile_traits.h"
#include "driver/core/shaders/kernel_constants.h"
#include "driver/core/shaders/stages/program_data.h"
#include "driver/core/shaders/stages/vertex_space.h"
#include "driver/core/shaders/widths.h"

#include <vector>

namespace CORE {
namespace {

constexpr uint32_t kKernelAlignment = 64;

// --- what a tool makes of kernels ------------------------------------------------------------------------------------

struct ToolView {
    uint32_t lanes;
    const char* name;
};

// The kernel's index gives the lanes of a pixel shader, 0, 1 and 2 being 8, 16 and 32, and must
// stay below 3. A domain shader has 8 for the first and 4 for others. For compute the program's
// own width counts, and the program must really be a CompiledComputeProgram for the cast.
ToolView DescribeForTool(Stage stage, const CompiledProgram& program, uint32_t kernel) {
    constexpr const char* kPixelNames[] = {"Pixel Shader SIMD8", "Pixel Shader SIMD16", "Pixel Shader SIMD32"};
    switch (stage) {
        case Stage::Pixel:
            return {8u << kernel, kPixelNames[kernel]};
        case Stage::Domain:
            return {kernel ? 4u : 8u, CompileTraitsOf(stage).name};
        case Stage::Compute:
            return {8u << static_cast<const CompiledComputeProgram&>(program).width, CompileTraitsOf(stage).name};
        default:
            return {8, CompileTraitsOf(stage).name};
    }
}

// A kernel on its way into memory.
struct KernelCopy {
    // Either the compiler's code or the contents of toolCode. The latter stays valid when the list
    // of copies grows, because moving a vector keeps its buffer; copying the struct would leave
    // the pointer at the old one.
    const void* code;
    uint32_t size;
    uint32_t offset;
    std::vector<std::byte> toolCode;  // what a tool gave instead
};

void OfferToTool(ToolLink& tool, Stage stage, const ProgramToPlace& place, uint32_t index, KernelCopy& copy) {
    const ToolView view = DescribeForTool(stage, place.compiled, index);
    const auto& words = place.compiled.kernels[index].toolWords;
    const TrazoKernelAnswer answer = tool.KernelBuilt({.stage = CompileTraitsOf(stage).toolStage,
                                                       .lanes = view.lanes,
                                                       .code = copy.code,
                                                       .size = copy.size,
                                                       .kind = ToolBufferIndex(stage, index),
                                                       .shaderHash = place.codeHash,
                                                       .name = view.name,
                                                       .compilerWords = {words[0], words[1], words[2]}});
    // Without an answer the compiler's kernel is used and toolValues stays untouched.
    if (!answer.code || answer.size == 0) return;
    const auto* const bytes = static_cast<const std::byte*>(answer.code);
    // Copied at once, because the upload comes only after all kernels have been offered.
    copy.toolCode.assign(bytes, bytes + answer.size);
    copy.code = copy.toolCode.data();
    copy.size = answer.size;
    place.program.toolValues[index] = answer.value;
}

// --- placement -------------------------------------------------------------------------------------------------------

HRESULT UploadKernels(Device& device, std::span<const ProgramToPlace> programs, GpuAllocation& memory) {
    std::vector<KernelCopy> copies;
    uint32_t size = 0;
    for (const ProgramToPlace& place : programs) {
        for (uint32_t i = 0; i < place.compiled.kernels.size(); ++i) {
            const Kernel& kernel = place.compiled.kernels[i];
            if (!kernel) continue;
            // The reference is good until the next kernel is added, so it must not be kept beyond
            // this round.
            KernelCopy& copy = copies.emplace_back(KernelCopy{kernel.code, kernel.size, size, {}});
            // Of a compute program only the first kernel is offered to the tool.
            const bool isFused = place.compiled.stage == static_cast<uint32_t>(Stage::Compute) && i != 0;
            if (device.tool && !isFused)
                OfferToTool(*device.tool, Stage{static_cast<uint8_t>(place.compiled.stage)}, place, i, copy);
            place.program.offsets[i] = size;
            // Uses the size after the tool's answer. Kernels of 100 and 64 bytes lie at 0 and 128
            // and take 192 bytes together.
            size += RoundUp(copy.size, kKernelAlignment);
        }
    }
    if (const HRESULT hr = CreateInternalAllocation(device, AllocationKind::ShaderKernel, size, memory); Failed(hr))
        return hr;
    CpuMapping mapping;
    // The allocation is new and no command refers to it yet, so there is no GPU work to wait for.
    if (const HRESULT hr = mapping.Lock(device, LockFlags::WriteUnsynchronised, memory); Failed(hr)) return hr;
    for (const KernelCopy& copy : copies) StreamingCopy(mapping.Bytes() + copy.offset, copy.code, copy.size);
    FinishCopies();
    return S_OK;
}

HRESULT PlaceData(Device& device, std::span<const std::byte> contents, ProgramData& data) {
    // A program without such data succeeds too, and gets neither memory nor a surface.
    if (contents.empty()) return S_OK;
    const auto size = static_cast<uint32_t>(contents.size());
    const HRESULT hr = CreateInternalAllocation(device, AllocationKind::DataBlob, size, data.memory, contents.data());
    if (Failed(hr)) return hr;
    TagAllocation(device, data.memory, AllocationTag::DataBlob);
    data.surface = DataBuffer(size, MemoryControl(device, data.memory));
    return S_OK;
}

// --- the binding table -----------------------------------------------------------------------------------------------

// Blocks of the table that hold these slots of something that begins there.
uint32_t BlocksOf(uint32_t firstIndex, uint64_t slots) {
    // A block is 16 entries, one bit each in the result. Slots 0 and 16 of something that begins
    // at entry 32 lie in blocks 2 and 3, which gives 0xC. The beginning has to be a multiple of
    // 16, as its remainder is dropped, and the blocks have to stay below 32.
    uint32_t blocks = 0;
    for (uint32_t block = firstIndex / 16; slots != 0; slots >>= 16, ++block)
        blocks |= uint32_t{(slots & 0xFFFF) != 0} << block;
    return blocks;
}

// Where the GPU gathers what comes in registers, it finds that through the table too.
uint32_t SurfaceConstantsOf(const Device& device, const ProgramToPlace& place) {
    // With a tool the kernels may be its own, about which the shader's tokens say nothing, so all
    // used buffers count.
    const bool areAllReached = device.traits.GathersConstants() || device.tool;
    return areAllReached ? place.compiled.usedConstantBuffers : BuffersReadByKernels(place.compiled, place.code);
}

// What the program can reach of its table. Nobody needs the rest.
uint32_t ReachOf(const Device& device, const CompiledProgram& program, uint32_t surfaceConstants) {
    uint32_t blocks =
        BlocksOf(kFirstUavIndex, program.usedUavs) | BlocksOf(kFirstConstantBufferIndex, surfaceConstants);
    // Each element covers 32 views: view 40 is bit 8 of element 1, whose entries begin 32 after
    // the first resource.
    for (uint32_t i = 0; i < program.usedViews.size(); ++i)
        blocks |= BlocksOf(kFirstResourceIndex + 32 * i, program.usedViews[i]);
    if (!program.immediateConstants.empty()) blocks |= BlocksOf(kImmediateConstantsIndex, 1);
    if (program.interfaceDataSize) blocks |= BlocksOf(kInterfaceDataIndex, 1);
    if (device.tool) blocks |= BlocksOf(kToolBufferIndex, 1);
    // For pixel shaders the null target's entry counts whatever the program uses.
    if (program.stage == static_cast<uint32_t>(Stage::Pixel)) blocks |= BlocksOf(kNullTargetIndex, 1);
    return blocks;
}

}  // namespace

HRESULT PlacePrograms(Device& device, std::span<const ProgramToPlace> programs, GpuAllocation& memory) {
    // Comes first because it sets the kernels' offsets and fills the memory that every program
    // points to. A failure here or later returns at once and leaves the programs partly filled.
    if (const HRESULT hr = UploadKernels(device, programs, memory); Failed(hr)) return hr;
    for (const ProgramToPlace& place : programs) {
        const HRESULT hr = PlaceData(device, place.compiled.immediateConstants, place.program.immediateConstants);
        if (Failed(hr)) return hr;
        place.program.compiled = &place.compiled;
        place.program.memory = &memory;
        // Needed by the next line: a buffer whose contents all come in registers doesn't make its
        // block reachable.
        place.program.surfaceConstants = SurfaceConstantsOf(device, place);
        place.program.reachedBlocks = ReachOf(device, place.compiled, place.program.surfaceConstants);
        place.program.vertexSlots = VertexSlotsOf(place.compiled);
        // This call and PrepareCommands are given the placed program itself, so they have to
        // follow the fields that are set above.
        place.program.widthMode = WidthModeOf(place.program);
        place.program.pushed = ConstantPieces(place.compiled.pushed);
        PrepareCommands(device, place.program);
    }
    return S_OK;
}

}  // namespace CORE
