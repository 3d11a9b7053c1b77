// One device: what nearly everybody needs of it, and the way to each folder's part.
#pragma once

#include "driver/core/cmdbuf/command_buffer.h"
#include "driver/core/cmdbuf/frame_count.h"
#include "driver/core/cmdbuf/predicate.h"
#include "driver/core/device/errors.h"
#include "driver/core/device/handles.h"
#include "driver/core/device/object_ends.h"
#include "driver/core/device/runtime_link.h"
#include "driver/core/draw/draw_state.h"
#include "driver/core/memory/memory.h"
#include "driver/core/shaders/stages/bound_shaders.h"
#include "driver/core/stage.h"

#include <array>
#include <atomic>
#include <memory>

class ShaderCacheHandle;
struct Adapter;
struct ShaderValues;

namespace CORE {

class CallRecorder;
class LiveFunctions;
class MemoryExchanges;
class ToolLink;
struct Bindings;
struct BoundCompute;
struct Extensions;
struct HardwareModes;
struct KernelOffsets;
struct MetricsLink;
struct PassInForce;
struct PipelineFacts;
struct PresentPacing;
struct Queries;
struct ResourceCounts;
struct ShaderCompiler;
struct TargetStates;
struct UploadBuffer;
struct VideoLink;

// What the adapter decides once for the device's life.
struct DeviceTraits {
    uint32_t productFamily = 0;
    bool hardwareTables = false;     // binding tables are edited by commands and served by the resource streamer
    bool tablePoolRequired = false;  // the pool of binding tables exists without them too
    bool gatherPool = false;
    bool isCompositor = false;  // the process that composes the desktop
    bool noExtraThreads = false;
    uint32_t workerThreadCount = 1;
    uint32_t computePreemption = 0;  // how finely compute work may be interrupted: 0 not at all, 3 anywhere

    bool HasTablePool() const { return hardwareTables || tablePoolRequired; }
    bool EditsTables() const { return hardwareTables && !tablePoolRequired; }
    bool GathersConstants() const { return EditsTables() && gatherPool; }  // the GPU does, into the registers
};

// What the next draw or dispatch must send again.
struct StateMarks {
    StateMask stateDirty = 0;  // to be sent by the runtime
    StageMask stageDirty = 0;  // commands of a stage
    StageMask bindingTableDirty = 0;
    StageMask cbRangesDirty = 0;
    StageMask driverConstantsDirty = 0;
    StageMask urbDirty = 0;

    // Stages that lack commands of their program.
    StageMask DueStages() const { return (stageDirty | urbDirty) & kAllGraphicsStages; }

    // Stages whose constants in registers aren't those that are bound.
    StageMask DueConstants() const { return (cbRangesDirty | driverConstantsDirty) & kAllGraphicsStages; }

    // The thread set-up of compute work takes their place.
    void LoseConstants() {
        cbRangesDirty |= kAllGraphicsStages;
        driverConstantsDirty |= kAllGraphicsStages;
    }

    // While the runtime sends a group again, a flush must leave the groups before it marked.
    bool refreshActive = false;
    bool flushedDuringRefresh = false;

    // For the end of each set function: its group is sent, unless the batch that has it went away meanwhile. That all
    // slots of a range are, only the runtime can know, when it sends them again.
    void Sent(StateGroup group) {
        if (refreshActive && flushedDuringRefresh) return;
        stateDirty &= ~(refreshActive ? MaskOf(group) | AllOf(group) : MaskOf(group));
    }
};

// Belongs to the layers above; never touched here.
struct LayersPlace {
    alignas(16) std::array<uint32_t, 4> layerWords{};
};

// Parts of which a change concerns only those who include their header. They lie behind the device (whole_device.h).
struct DeviceParts {
    LiveFunctions& live;
    HardwareModes& modes;
    TargetStates& targetStates;  // Kin11
    PipelineFacts& facts;
    Bindings& bindings;
    BoundCompute& compute;
    KernelOffsets& kernelOffsets;
    PassInForce& lastPass;
    ResourceCounts& resources;
    VideoLink& video;  // from the first request for video functions on
    Queries& queries;
};

struct Device : LayersPlace, DeviceParts {
    Device(const DeviceParts& parts, Adapter& adapter, const D3D11DDIARG_CREATEDEVICE& arguments);
    ~Device();
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    Adapter& adapter;
    const AdapterInfo& info;
    RuntimeLink runtime;
    DeviceTraits traits;
    bool created = false;               // until then failures are the result of the creation, and not reported
    std::atomic<bool> removed = false;  // the GPU is gone: nothing is written or submitted any more
    const LossReports lossReports;
    D3DKMT_HANDLE hContext = 0;  // the GPU context that runs the batches

    // The first is destroyed last: all others may own memory.
    Memory memory;
    CommandBuffer commands;
    ObjectEnds ends;
    FrameCount frames;
    StateMarks marks;
    BoundShaders shaders;
    DrawState draws;
    std::unique_ptr<CallRecorder> recorder;          // from the first dispatch on
    std::unique_ptr<UploadBuffer> uploads;           // from the first upload on
    std::unique_ptr<MemoryExchanges> exchanges;      // from the first exchange on
    std::unique_ptr<Extensions> extensions;          // what applications ask beyond the interface
    std::unique_ptr<PresentPacing> pacing;           // where the application's profile asks for it
    std::unique_ptr<MetricsLink> metrics;            // below the metrics layer
    std::unique_ptr<ToolLink> tool;                  // while an instrumentation tool is attached
    std::unique_ptr<ShaderCacheHandle> shaderCache;  // empty then, since the tool wants to see each shader compiled
    const ShaderValues* shaderValues = nullptr;      // of the application's profile, if it has one
    std::unique_ptr<ShaderCompiler> compiler;        // and the threads that use it

    Predicate predicationEnabled;                       // draws and dispatches obey the application's predicate
    std::array<uint8_t, 3> displaysWithoutFastClear{};  // Kin9: those that can't show a surface before it is settled
};

// The runtime's memory need not be aligned; the device begins at its first multiple of 16.
inline Device& DeviceFrom(D3D10DDI_HDEVICE handle) {
    const auto address = (reinterpret_cast<uintptr_t>(handle.pDrvPrivate) + 15) & ~uintptr_t{15};
    return *reinterpret_cast<Device*>(address);
}

}  // namespace CORE
