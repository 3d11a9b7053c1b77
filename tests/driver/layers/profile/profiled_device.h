// A device of the profile layer alone. The next layer is played: it notes what reaches it, and makes every object that
// it is asked for.
#pragma once

#include "driver/adapter/adapter.h"
#include "driver/layers/profile/profile_device.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstddef>
#include <string_view>
#include <vector>

struct NotedCall {
    std::string_view function;
    std::vector<uint32_t> words;  // the arguments behind the device; a float's or a handle's bits

    friend bool operator==(const NotedCall&, const NotedCall&) = default;
};
inline void PrintTo(const NotedCall& call, std::ostream* out) {
    *out << call.function << testing::PrintToString(call.words);
}

class ProfiledDevice {
public:
    static constexpr SIZE_T kNextBytes = 20;  // of a device or any other object

    explicit ProfiledDevice(const Profile& profile, uint32_t interfaceVersion = kInterface27);
    // Of a process whose file has this name, on a product that all titles are known on.
    explicit ProfiledDevice(std::string_view file);
    ~ProfiledDevice() { functions.pfnDestroyDevice(hDevice); }
    ProfiledDevice(const ProfiledDevice&) = delete;

    // What the runtime calls.
    D3D11DDI_DEVICEFUNCS functions{};
    DXGI_DDI_BASE_FUNCTIONS dxgiFunctions{};
    // What the next layer calls, with this in front.
    D3D11DDI_CORELAYER_DEVICECALLBACKS callbacks{};
    RuntimeHandle hCoreLayer = nullptr;

    D3D10DDI_HDEVICE hDevice{};
    ProfileDevice& Layer() { return ProfileDeviceOf(hDevice); }

    // What has reached the next layer and the runtime since the last call of this.
    std::vector<NotedCall> TakeCalls() { return std::exchange(calls_, {}); }

private:
    friend struct NextLayer;

    std::vector<NotedCall> calls_;
    std::vector<std::max_align_t> memory_;
    Adapter adapter_;
};

// The memory that a runtime keeps for an object.
template <class Handle>
struct ObjectMemory {
    explicit ObjectMemory(SIZE_T bytes) : memory((bytes + 3) / 4, 0xABABABAB) {}
    operator Handle() { return {memory.data()}; }
    uint32_t Word() { return reinterpret_cast<uintptr_t>(memory.data()); }
    std::vector<uint32_t> memory;
};
