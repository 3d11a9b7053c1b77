// What the profile library has for an application, for tests to set, and what the driver asked of it. Each file that it
// is loaded from has one.
#pragma once

#include "companions/profile_library.h"
#include "platform/module.h"

#include <array>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace host {

struct ProfileControl {
    ProfileOffer offer{.hasHooks = 1, .hasParameters = 1};
    int32_t deviceBytes = 0;
    std::map<ProfileCategory, std::vector<ProfileParameter>> parameters;

    // Functions that run in front of others, in the order of the driver's tables.
    std::array<void*, kProfileDeviceHooks> deviceHooks{};
    std::array<void*, kProfileDxgiHooks> dxgiHooks{};
    std::array<void*, kProfileCoreLayerHooks> coreLayerHooks{};

    // What one of its functions does in place of all that, by its name.
    std::map<std::string, std::function<uint32_t(ProfileRequest&)>, std::less<>> instead;

    std::vector<std::string> calls;     // since the library was loaded, by the names of its functions
    std::string executable;             // for which it was called last
    ProfileDeviceCreation device{};     // the last one
    D3D11DDIARG_CREATEDEVICE creation;  // of that device
};

inline constexpr char kProfileControl[] = "ProfileControlOfFile";

inline ProfileControl& ControlOfProfiles(const platform::Module& library) {
    return *library.Find<ProfileControl* (*)()>(kProfileControl)();
}

}  // namespace host
