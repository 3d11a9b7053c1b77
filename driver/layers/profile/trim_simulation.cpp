/*
 * A worker thread asks for a trim of 1 GiB once a second and adds up the calls and their time,
 * from which AverageTime answers. The constructor starts the thread, and the destructor stops and
 * joins it. The stop flag and the sums are under mutex_.
 */
#include "driver/layers/profile/trim_simulation.h"

#include "platform/clock.h"

TrimSimulation::TrimSimulation(D3D10DDI_HDEVICE hDevice, const DXGI_DDI_BASE_FUNCTIONS& functions)
    : hDevice_(hDevice), functions_(functions) {
    // Without the function there is no thread, and the average stays 0.
    if (functions.pfnTrimResidencySet) worker_ = std::thread([this] { Work(); });
}

TrimSimulation::~TrimSimulation() {
    {
        const std::scoped_lock lock(mutex_);
        isStopped_ = true;
    }
    wake_.notify_all();
    if (worker_.joinable()) worker_.join();
}

std::chrono::microseconds TrimSimulation::AverageTime() {
    const std::scoped_lock lock(mutex_);
    return trims_ == 0 ? std::chrono::microseconds() : time_ / trims_;
}

// A trim that takes longer than the period is followed by the next one at once.
void TrimSimulation::Work() {
    using platform::SteadyClock;
    constexpr std::chrono::seconds kPeriod{1};
    constexpr uint64_t kBytes = 1 << 30;
    std::unique_lock lock(mutex_);
    auto start = SteadyClock::now();
    while (!platform::WaitUntil(wake_, lock, start + kPeriod, [this] { return isStopped_; })) {
        start = SteadyClock::now();
        DXGI_DDI_ARG_TRIMRESIDENCYSET trim{.hDevice = hDevice_, .TrimFlags = kTrimPeriodic, .NumBytesToTrim = kBytes};
        // The lock is held during the call, so AverageTime waits until the trim is over.
        functions_.pfnTrimResidencySet(&trim);
        ++trims_;
        time_ += std::chrono::duration_cast<std::chrono::microseconds>(SteadyClock::now() - start);
    }
}
