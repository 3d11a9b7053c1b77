// The library's functions: they answer what its control says.
#include "host/companions/profile_library/profile_control.h"

#include <algorithm>
#include <span>

#define EXPORTED extern "C" __attribute__((visibility("default")))

// The static is built at the first call and shared by all functions here, so a changed setting
// counts from the next call on.
EXPORTED host::ProfileControl* ProfileControlOfFile() {
    static host::ProfileControl control;
    return &control;
}

namespace host {
namespace {

constexpr uint32_t kRefused = 1;

uint32_t GetAvailableProfile(ProfileControl& control, const ProfileRequest& request) {
    *static_cast<ProfileOffer*>(request.payload) = control.offer;
    return kProfileDone;
}

// Refuses whatever the control holds, unless its map of replacements names this function.
uint32_t Initialize(ProfileControl&, const ProfileRequest&) {
    return kRefused;
}
uint32_t UnInitialize(ProfileControl&, const ProfileRequest&) {
    return kRefused;
}

// The return value is the size itself, not a status.
uint32_t CalculateDeviceSize(ProfileControl& control, const ProfileRequest&) {
    return static_cast<uint32_t>(control.deviceBytes);
}

uint32_t InitFeature(ProfileControl& control, const ProfileRequest& request) {
    control.device = *static_cast<const ProfileDeviceCreation*>(request.payload);
    // The copied device still points to the caller's structure, so its contents are kept
    // separately for reading after the call.
    control.creation = *control.device.creation;
    return kProfileDone;
}

uint32_t Fill(const auto& hooks, void* table) {
    // Null hooks are copied too, so the table needs room for the whole array and loses what it
    // held.
    std::ranges::copy(hooks, static_cast<void**>(table));
    return kProfileDone;
}
uint32_t GetDeviceHooks(ProfileControl& control, const ProfileRequest& request) {
    return Fill(control.deviceHooks, request.payload);
}
uint32_t GetDxgiHooks(ProfileControl& control, const ProfileRequest& request) {
    return Fill(control.dxgiHooks, request.payload);
}
uint32_t GetCoreLayerHooks(ProfileControl& control, const ProfileRequest& request) {
    return Fill(control.coreLayerHooks, request.payload);
}

uint32_t GetParameters(ProfileControl& control, const ProfileRequest& request) {
    const auto& query = *static_cast<const ProfileParameterQuery*>(request.payload);
    std::span<const ProfileParameter> records(control.parameters[query.category]);
    // Both limits are clamped. Of 10 records, a start of 8 and room for 5 give the last 2, and a
    // start of 12 gives none; the count is returned.
    records = records.subspan(std::min<size_t>(query.start, records.size()));
    records = records.first(std::min<size_t>(query.room, records.size()));
    std::ranges::copy(records, query.records);
    return records.size();
}

uint32_t Answer(std::string_view function, auto usually, ProfileRequest& request) {
    ProfileControl& control = *ProfileControlOfFile();
    // The call is noted first, so replaced functions appear in the list as well.
    control.calls.emplace_back(function);
    control.executable = request.executable;
    const auto instead = control.instead.find(function);
    return instead == control.instead.end() ? usually(control, request) : instead->second(request);
}

}  // namespace
}  // namespace host

// The exported name becomes the text under which calls are noted and replacements are found.
#define PROFILE_FUNCTION(name, exported)                           \
    EXPORTED uint32_t DDI_CALL exported(ProfileRequest* request) { \
        return host::Answer(#exported, host::name, *request);      \
    }
PROFILE_FUNCTIONS(PROFILE_FUNCTION)
