#include "driver/layers/profile/library/library_profile.h"

#include "driver/common/round_up.h"
#include "driver/layers/profile/library/hooks.h"
#include "driver/layers/profile/library/registration.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/products.h"
#include "platform/module.h"

#include <algorithm>
#include <optional>

namespace {

uint32_t AskLibrary(PfnProfileLibrary function, ProfileRequest& request) {
    const std::string executable = ExecutableName();
    request.executable = executable.c_str();
    return function(&request);
}

GpuKind KindOf(const AdapterInfo& info) {
    const bool isDiscrete = products::kDiscrete.Has(info.Get(adapter_info::kProductFamily));
    return isDiscrete ? GpuKind::Discrete : GpuKind::Integrated;
}

std::optional<ProfileFunctions> FunctionsOf(const platform::Module& library) {
    ProfileFunctions functions;
    bool areComplete = true;
#define PROFILE_FUNCTION(name, exported)                              \
    functions.pfn##name = library.Find<PfnProfileLibrary>(#exported); \
    areComplete = areComplete && functions.pfn##name;
    PROFILE_FUNCTIONS(PROFILE_FUNCTION)
#undef PROFILE_FUNCTION
    return areComplete ? std::optional(functions) : std::nullopt;
}

struct Agreement {
    uint32_t version;
    ProfileOffer offer;
};

// The library may name another version. One that comes up again ends the talk.
std::optional<Agreement> Agree(const ProfileFunctions& functions) {
    constexpr uint32_t kLastVersion = 2;
    Agreement agreement{};
    ProfileRequest request{1, nullptr, &agreement.offer};
    for (uint32_t named = 0; request.version - 1 < kLastVersion && !(named >> request.version & 1);) {
        agreement.version = request.version;
        named |= 1u << request.version;
        const uint32_t answer = AskLibrary(functions.pfnGetAvailableProfile, request);
        if (answer == kProfileDone) return agreement;
        if (answer != kProfileOtherVersion) break;
    }
    return std::nullopt;
}

}  // namespace

uint32_t AskLibrary(PfnProfileLibrary function, void* payload, uint32_t version) {
    ProfileRequest request{version, nullptr, payload};
    return AskLibrary(function, request);
}

std::unique_ptr<LibraryProfile> FindLibraryProfile(const AdapterInfo& info) {
    platform::Module library = LoadRegisteredLibrary(KindOf(info));
    const auto functions = FunctionsOf(library);
    const auto agreement = functions ? Agree(*functions) : std::nullopt;
    if (!agreement || !(agreement->offer.hasHooks || agreement->offer.hasParameters)) return nullptr;

    profileHooks.areRefused = false;
    std::move(library).Stay();  // calls may be on their way through its hooks at any time
    const uint32_t bytes = BytesWanted(AskLibrary(functions->pfnCalculateDeviceSize, nullptr, 0));
    return std::unique_ptr<LibraryProfile>(
        new LibraryProfile{*functions, agreement->version, agreement->offer, RoundUp(bytes, 16u)});
}

ProfileParameters FetchParameters(const LibraryProfile& library, ProfileCategory category) {
    constexpr uint32_t kMostRecords = 65536;
    std::array<ProfileParameter, 3> room{};
    ProfileParameters parameters;
    if (!library.HasParameters()) return parameters;
    uint32_t count;
    do {
        ProfileParameterQuery query{category,    0,           static_cast<uint32_t>(parameters.records.size()),
                                    room.size(), room.data(), sizeof room};
        count = AskLibrary(library.functions.pfnGetParameters, &query);
        if (count > room.size()) return parameters;  // a failure, which may look like a large number
        parameters.records.insert(parameters.records.end(), room.begin(), room.begin() + count);
    } while (count == room.size() && parameters.records.size() < kMostRecords);
    parameters.areComplete = count < room.size();
    return parameters;
}
