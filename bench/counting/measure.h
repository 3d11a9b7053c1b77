// Marks the calls that are counted, and gives them an application to come from.
#pragma once

#include "bench/counting/marks.h"
#include "driver/core/device/device.h"
#include "driver/core/resources/resource.h"
#include "driver/core/shaders/profiler_link.h"
#include "host/runtime/device.h"
#include "host/runtime/swap_chain.h"

#include <unistd.h>

#include <array>

namespace CORE {

[[gnu::noinline]] inline void Tell(Mark mark, const char* name = nullptr) {
    syscall(kMarkCall, mark, name, __builtin_frame_address(0));
}

struct Runs {
    int warmUp = 2000;  // until all memory is there
    int counted = 600;
};

// Counts a call again and again. What `prepare` does before each is not counted.
template <class Prepare, class Call>
void Measure(const char* name, Prepare prepare, Call call, Runs runs = {}) {
    Tell(Begin, name);
    for (int i = 0; i < runs.warmUp + runs.counted; ++i) {
        prepare(i);
        if (i >= runs.warmUp) Tell(Start);
        call();
        if (i >= runs.warmUp) Tell(Stop);
    }
    Tell(End);
}

// A device whose GPU runs nothing, and is up to two batches late.
struct Application {
    explicit Application(std::initializer_list<AdapterBit> features = {}) : adapter(InfoWith(features)) {
        adapter.kernel.SkipBatches();
        adapter.kernel.SetGpuPace(host::Pace::Mixed);
    }

    static AdapterInfo InfoWith(std::initializer_list<AdapterBit> features) {
        AdapterInfo info = host::DefaultAdapterInfo(kFamily);
        for (const AdapterBit feature : features) info.Set(feature);
        return info;
    }

    host::Adapter adapter;
    host::Device device{adapter};
    Device& core = DeviceFrom(device.tables.hDevice);

    // What a draw leaves behind.
    void WriteCommand() { core.commands.stream.WriteReady(std::array<uint32_t, 1>{}); }
    void DrawWith(D3D10DDI_HRESOURCE resource) {
        WriteCommand();
        ResourceFrom(resource)->main.lastUseFence = core.commands.batchFence;
    }

    void Flush() { device.Flush(0, 0); }

    // Shows frames until the profiler wants to know of draws with the bound shader, or doesn't any more. It stays with
    // that, as flushes no longer end frames then.
    void AwaitProfiler(bool counts) {
        host::SwapChain chain(device, 64, 64);
        while (IsProfiled(core, Stage::Pixel) != counts) chain.Present();
        device.kernel.TakePresents();
    }

    // For `prepare`: submits now and then.
    void EndBatch(int i, int calls = 64) {
        if (i % calls != 0) return;
        WriteCommand();
        Flush();
    }
};

}  // namespace CORE
