// Trims a device's memory every second, as the operating system does when memory is short, and measures how long that
// takes. No application has it yet (Feature::TrimSimulation).
#pragma once

#include "ddi/dxgi_functions.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>

class TrimSimulation {
public:
    // The functions are the device's, and have to outlive this.
    TrimSimulation(D3D10DDI_HDEVICE hDevice, const DXGI_DDI_BASE_FUNCTIONS& functions);
    // Waits for the trim that is going on.
    ~TrimSimulation();

    std::chrono::microseconds AverageTime();

private:
    void Work();

    const D3D10DDI_HDEVICE hDevice_;
    const DXGI_DDI_BASE_FUNCTIONS& functions_;

    std::mutex mutex_;
    std::condition_variable wake_;
    bool isStopped_ = false;
    uint32_t trims_ = 0;
    std::chrono::microseconds time_{};
    std::thread worker_;  // the last to be made
};
