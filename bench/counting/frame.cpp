#include "bench/counting/frame.h"

#include "bench/counting/measure.h"
#include "bench/typical_frame.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {

void MeasureFrame() {
    static constexpr Runs kRuns{.warmUp = 12, .counted = 3};
    const auto measure = [](std::initializer_list<AdapterBit> features, auto frames) {
        Application app(features);
        app.adapter.kernel.SetGpuPace(host::Pace::AtOnce);  // a GPU that waits for the driver
        TypicalFrame frame(app.device);
        frame.AwaitPrograms();
        frames(frame);
    };
    measure({}, [](TypicalFrame& frame) { Measure("Frame", [](int) {}, [&] { frame.Draw(), frame.Show(); }, kRuns); });
    // To show it takes what is left of the queue, however much that is.
    measure({adapter_info::kThreadingLayer}, [](TypicalFrame& frame) {
        Measure("Frame, queued", [&](int) { frame.Show(); }, [&] { frame.Draw(); }, kRuns);
    });
}

}  // namespace CORE
