/*
 * Clears a view by marking its blocks in the auxiliary surface. ClearBlocks checks that the GPU
 * can hold the value, settles blocks that stand for another texel, notes the new value in the
 * resource's marks and draws one rectangle of blocks, with an instance for each slice.
 * CanClearBlocks has to be asked first, since ClearBlocks uses the auxiliary record without
 * testing for it.
 */
#include "driver/core/passes/clears/target_fast_clear.h"

#include "driver/core/resources/new_contents.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

// An instance of the rectangle for each slice.
constexpr PassCommands kClearingBlocks{{
    .generatedIds = {.instanceId = {true, 1, 0}},
    .clip = {.firstSliceOnly = false},
    .pixel = {.fastClear = true},
}};

// Where the limit concerns samples alone, a target with 4 samples takes just zeros and ones, while
// a single-sampled one takes any value.
bool KnowsValue(const Device& device, const ResourceDesc& desc, const ClearValue& value) {
    const AdapterInfo& info = device.info;
    const bool isLimited = info.Has(adapter_info::kClearsBlocksToZeroOrOne) ||
                           (desc.sampleCount > 1 && info.Has(adapter_info::kClearsSamplesToZeroOrOne));
    return !isLimited || IsZeroOrOne(value);
}

// All cleared blocks of a resource stand for the same texel: those of another one are settled before.
HRESULT SettleOthers(Device& device, const View& view, Resource& resource, const Texel& texel) {
    // A clear that covers the resource leaves no block with the old texel, so there is nothing to
    // settle.
    const bool isKept = texel != resource.auxRecord->blocks->clear.texel && !view.coversResource;
    return isKept && resource.HasClearedBlocks() ? SettleClearedBlocks(device, resource) : S_OK;
}

}  // namespace

bool CanClearBlocks(const Device& device, const Resource& resource) {
    return resource.auxRecord && resource.auxRecord->fastClears && !resource.slices && !device.predicationEnabled;
}

std::optional<HRESULT> ClearBlocks(Device& device, const View& view, Resource& resource, const Texel& texel,
                                   uint32_t rowsOfBlock) {
    const std::optional<ClearValue> value = ValueOf(view.format, texel);
    // Nothing has been changed up to here, so the caller is free to write the texels instead.
    if (!value || !KnowsValue(device, resource.desc, *value)) return {};
    if (const HRESULT hr = SettleOthers(device, view, resource, texel); Failed(hr)) return hr;

    const PassRectangle blocks = BlocksOfMip(resource.desc, view.firstMip, rowsOfBlock);
    InternalPass pass(device, {.kernel = kClearTargetKernel,
                               .commands = kClearingBlocks,
                               .width = static_cast<uint32_t>(blocks.right),
                               .height = static_cast<uint32_t>(blocks.bottom),
                               .samples = resource.desc.sampleCount,
                               .isPrimary = resource.desc.isPrimary,
                               .hasNewClearValue = resource.auxRecord->blocks->clear.value != *value,
                               .closing = Barrier::RenderTargetFlush});
    pass.SetRectangles({&blocks, 1});
    if (device.commands.pipeline != Pipeline::ThreeD) pass.MakeRoom();  // the way back takes some of it
    // Room is made before the marks change: on a failure they don't claim a clear that was never
    // recorded.
    if (const HRESULT hr = pass.MakeRoom(); Failed(hr)) return hr;
    BlockMarks& marks = resource.auxRecord->blocks.Change(device.commands.journal);
    // Stands between two steps that depend on it: the pass above compared the old value with the
    // new one, and SlicesOf below takes its format from the marks.
    marks.clear = {SurfaceFormatOf(view.format, false), texel, *value};
    marks.anyCleared = true;
    resource.ShowToOthers(device);
    PassSurface surface = SlicesOf(device, view, resource);
    pass.Draw({&surface, 1}, view.sliceCount);
    NoteWritten(device, resource);
    return pass.Finish();
}

PassSurface SlicesOf(const Device& device, const View& view, Resource& resource) {
    PassSurface surface = SurfaceOfMip(device, resource, view.firstMip, resource.main);
    surface.state.Set<surface::kFirstSlice>(view.firstSlice);
    // A volume gives the number of slices in the view, an array all slices from the view's first
    // to its end.
    if (resource.desc.IsVolume())
        surface.state.Set<surface::kTargetExtent>(view.sliceCount);
    else
        surface.state.Set<surface::kDepth>(resource.desc.arraySize - view.firstSlice);
    return surface;
}

bool CanSampleBlocks(const Device& device, const Resource& resource, const ClearValue& value) {
    return resource.Compresses() && IsZeroOrOne(value) && !device.info.Has(adapter_info::kSamplesNoClearedBlocks);
}

}  // namespace CORE
