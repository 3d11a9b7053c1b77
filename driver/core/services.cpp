/*
 * Fills kCoreServices, a table of plain functions through which callers reach this core's devices
 * and resources by handle or by the bare memory behind one. Entries turn what they are given into
 * the object itself and leave the work to the core's own functions. Those that wait for a resource
 * or move its contents replay the recorded calls first, so that the object's state covers
 * everything asked for so far. Failures leave as a result code, as false, or through ReportError
 * where the entry returns nothing.
 */
#include "driver/common/exceptions.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/flush.h"
#include "driver/core/core_interface.h"
#include "driver/core/device/device.h"
#include "driver/core/extensions/extensions.h"
#include "driver/core/extensions/request_record.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/passes/copies/waiting_copies.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/cpu_access/cpu_writes.h"
#include "driver/core/shaders/shader_object.h"

#include <new>

namespace CORE {
namespace {

// Null stays null for those who test it. FirstWord, WaitForResourceIdle and AcquireAllocationForId
// use the result without a test, so they need memory that holds a device.
Device* DeviceIn(void* memory) {
    return memory ? &DeviceFrom({memory}) : nullptr;
}
Device* DeviceBehind(const D3D10DDI_HDEVICE* hDevice) {
    return hDevice ? DeviceIn(hDevice->pDrvPrivate) : nullptr;
}

uint32_t FirstWord(void* memory) {
    return DeviceIn(memory)->layerWords[0];
}
uint32_t TailWord(void* memory) {
    const Device* const device = DeviceIn(memory);
    return device ? device->hContext : 0;
}
void* SubObject(const D3D10DDI_HDEVICE* hDevice) {
    Device* const device = DeviceBehind(hDevice);
    return device ? &device->runtime : nullptr;
}

// This core's devices keep no records for others.
bool HasRecords(const D3D10DDI_HDEVICE*) {
    return false;
}
void* RecordAt(const D3D10DDI_HDEVICE*, uint32_t) {
    return nullptr;
}

// Submits what uses the memory, too.
HRESULT Settle(Device& device, Resource& resource) {
    // Recorded calls may use the resource without its fences or the batch showing it yet, so they
    // are replayed before either is looked at.
    ReplayRecordedCalls(device);
    const HRESULT hr = SettleMemory(device, resource);
    // A batch that is still being built has no end to wait for, so it is flushed when the resource
    // is in it. If settling the memory fails, nothing is flushed and that failure is returned.
    return Succeeded(hr) && IsInBatch(device, resource.main) ? FlushDevice(device) : hr;
}

// Whoever wants to write waits for those who read as well.
void WaitForResourceIdle(void* memory, D3D10DDI_HRESOURCE hResource, uint32_t, uint32_t mode, uint32_t) {
    constexpr uint32_t kWrite = 0;
    Device& device = *DeviceIn(memory);
    Resource* const resource = ResourceFrom(hResource);
    if (!resource || Failed(Settle(device, *resource))) return;
    // Read after Settle, so that the replayed calls count. With a last use at fence 9 and a last
    // write at fence 5, mode 0 waits for 9 and other modes for 5.
    const uint64_t fence = mode == kWrite ? resource->main.lastUseFence : resource->main.lastWriteFence;
    if (IsPending(device, fence)) WaitForFence(device, fence);
}

// Resources are held for no id yet, and the device has no map where it could find one.
HRESULT AcquireAllocationForId(void* memory, D3D10DDI_HRESOURCE hResource, uint32_t, uint32_t mode, uint32_t, uint32_t,
                               void*) {
    constexpr uint32_t kNotHeldYet = 0, kWhetherHeldOrNot = 2;
    constexpr HRESULT kNoMap = Result(0x8032001C);
    Resource* const resource = ResourceFrom(hResource);
    // Without a resource, or with a mode other than 0 and 2, there is nothing to settle and the
    // call succeeds.
    if (!resource || (mode != kNotHeldYet && mode != kWhetherHeldOrNot)) return S_OK;
    const HRESULT hr = Settle(*DeviceIn(memory), *resource);
    // The answer is a failure code even when the resource has settled; a failure to settle is
    // passed on as it is.
    return Failed(hr) ? hr : kNoMap;
}

bool IsRequest(const D3D11DDIARG_CREATERESOURCE& creation) {
    const D3D10_DDIARG_SUBRESOURCE_UP* const contents = creation.pInitialDataUP;
    // The initial data may be a request in disguise: its pointer and pitch together make the
    // record, and a tag other than None decides. A creation without initial data is none.
    return contents && RequestRecord(contents->pSysMem, contents->SysMemPitch).Tag() != RequestTag::None;
}

bool MayShareShader(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADER hShader) {
    const Device& device = DeviceFrom(hDevice);
    // A null shader asks about the device as a whole: no sharing with a tool there, or while this
    // thread has extensions pending. With a shader, its own refusal alone decides.
    if (!hShader.pDrvPrivate) return !device.tool && !device.extensions->pending.HasAnyOfThisThread();
    const ShaderObject* const shader = ShaderFrom(hShader);
    return shader && !shader->refusalLogged;
}

uint32_t RefusedBatches(D3D10DDI_HDEVICE hDevice) {
    return DeviceFrom(hDevice).commands.refusedBatches;
}

uint32_t CommandBytes(D3D10DDI_HDEVICE hDevice) {
    const CommandBuffer& commands = DeviceFrom(hDevice).commands;
    // Counts what is still in the open stream as well: 4096 bytes submitted and an offset of 256
    // give 4352.
    return commands.submittedBytes + commands.stream.Offset();
}

bool EndsAtOnce(D3D10DDI_HRESOURCE hResource) {
    return EndsAtOnce(*ResourceFrom(hResource));
}

void NoteQueue(D3D10DDI_HDEVICE hDevice, const QueuedCalls* queue) {
    // The pointer itself is kept, so the queue has to stay alive for as long as it is noted here.
    DeviceFrom(hDevice).ends.queue = queue;
}
bool HoldsMuch(D3D10DDI_HDEVICE hDevice) {
    return HoldMuch(DeviceFrom(hDevice).ends);
}
void EndReleased(D3D10DDI_HDEVICE hDevice) {
    EndReleasedObjects(DeviceFrom(hDevice), EndsOf::Some);
}

void Refill(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hBuffer, const void* contents) {
    Device& device = DeviceFrom(hDevice);
    if (device.removed) LossReports::BeginCall();
    HRESULT hr;
    // The entry returns nothing, so an exception is turned into a result and reported in the same
    // way as a failure that ReplaceContents returns.
    try {
        hr = ReplaceContents(device, *ResourceFrom(hBuffer), contents);
    } catch (...) {
        hr = ResultOfException();
    }
    if (Failed(hr)) ReportError(device, hr, ErrorSite::MapDiscard);
}
uint32_t RefilledBytes(D3D10DDI_HRESOURCE hResource) {
    const Resource* const buffer = ResourceFrom(hResource);
    // Zero means that the buffer can't be refilled: there is no resource, no ring, or no address
    // for the CPU. A buffer of 256 bytes that has both gives 256.
    return buffer && buffer->ring.capacity != 0 && buffer->main.cpuAddress ? buffer->desc.ByteSize() : 0;
}

bool KeepContents(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hTexture, D3D10DDI_HRESOURCE hPlace) {
    Device& device = DeviceFrom(hDevice);
    // Recorded calls may still write to the texture, and what is kept has to include that. The
    // replay stands outside the try, so only a lack of memory while keeping the contents becomes
    // false.
    ReplayRecordedCalls(device);
    try {
        return KeepContents(device, *ResourceFrom(hTexture), *ResourceFrom(hPlace));
    } catch (const std::bad_alloc&) {
        return false;
    }
}
bool GiveContentsBack(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hTexture, GivenBackTo whom) {
    Device& device = DeviceFrom(hDevice);
    ReplayRecordedCalls(device);
    return GiveContentsBack(device, *ResourceFrom(hTexture), whom);
}

void SetSeries(D3D10DDI_HDEVICE hDevice, bool lasts) {
    // The function here hides its namesake from plain lookup; the one that takes a Device is found
    // through the namespace of its argument. So this is no recursion.
    SetSeries(DeviceFrom(hDevice), lasts);
}

}  // namespace

// Designated initializers have to follow the order in which CoreServices declares its members.
const CoreServices kCoreServices = {
    .firstWord = FirstWord,
    .subObject = SubObject,
    .hasRecords = HasRecords,
    .recordAt = RecordAt,
    .acquireAllocationForId = AcquireAllocationForId,
    .tailWord = TailWord,
    .waitForResourceIdle = WaitForResourceIdle,
    .isRequest = IsRequest,
    .mayShareShader = MayShareShader,
    .refusedBatches = RefusedBatches,
    .commandBytes = CommandBytes,
    .endsAtOnce = EndsAtOnce,
    .noteQueue = NoteQueue,
    .holdsMuch = HoldsMuch,
    .endReleased = EndReleased,
    .refill = Refill,
    .refilledBytes = RefilledBytes,
    .keepContents = KeepContents,
    .giveContentsBack = GiveContentsBack,
    .setSeries = SetSeries,
};

}  // namespace CORE
