// The profile library: installed apart from the driver, it knows applications that the driver doesn't. It has
// parameters for the driver, and hooks: functions that run in front of the driver's and the runtime's own.
#pragma once

#include "ddi/adapter_functions.h"

#include <array>
#include <cstdint>

// Every function of the library gets one of these.
struct ProfileRequest {
    uint32_t version;        // of this interface; the library may write the one that it knows
    const char* executable;  // the running one's name in lower case, without folder and extension
    void* payload;           // what it points to stands with the functions
};
static_assert(sizeof(ProfileRequest) == 12);
using PfnProfileLibrary = uint32_t(DDI_CALL*)(ProfileRequest* request);

// PROFILE_FUNCTION(name, exported): all must be there, though nobody calls the second and third. Behind each stands
// what its payload points to. The size of a device is the answer itself; the others answer kProfileDone, or a failure.
// clang-format off
#define PROFILE_FUNCTIONS(PROFILE_FUNCTION) \
    PROFILE_FUNCTION(GetAvailableProfile, RedODE10DLLGetAvailableProfile)                 /* ProfileOffer */            \
    PROFILE_FUNCTION(Initialize,          RedODE10DLLInitialize)                                                        \
    PROFILE_FUNCTION(UnInitialize,        RedODE10DLLUnInitialize)                                                      \
    PROFILE_FUNCTION(CalculateDeviceSize, RedODE10DLLCalculateDeviceSize)                                               \
    PROFILE_FUNCTION(InitFeature,         RedODE10DLLInitFeature)                         /* ProfileDeviceCreation */   \
    PROFILE_FUNCTION(GetDeviceHooks,      RedOde10DLLGetModifiedDeviceFunctions)          /* void* */                   \
    PROFILE_FUNCTION(GetDxgiHooks,        RedOde10DLLGetModifiedDriverBaseFunctions)      /* void* */                   \
    PROFILE_FUNCTION(GetCoreLayerHooks,   RedOde10DLLGetModifiedCorelayerDeviceCallbacks) /* void* */                   \
    PROFILE_FUNCTION(GetParameters,       RedOde10DLLGetParams)                           /* ProfileParameterQuery */
// clang-format on

struct ProfileFunctions {
#define PROFILE_FUNCTION(name, exported) PfnProfileLibrary pfn##name;
    PROFILE_FUNCTIONS(PROFILE_FUNCTION)
#undef PROFILE_FUNCTION
};

inline constexpr uint32_t kProfileDone = 0;
inline constexpr uint32_t kProfileOtherVersion = 0x80000001;

// What the library has for the running executable.
struct ProfileOffer {
    uint8_t keepsBuiltInProfiles;
    uint8_t hasHooks;
    uint8_t hasParameters;
    uint8_t reserved;
};

struct ProfileDeviceCreation {
    void* adapter;  // the driver's; it begins with the kernel driver's adapter info
    uint32_t area;  // from the device's private memory to the library's part of it
    // As the runtime gave it, but with the tables that lie below the library's hooks.
    const D3D11DDIARG_CREATEDEVICE* creation;
};
static_assert(sizeof(ProfileDeviceCreation) == 12);

// Before the library's part of a device.
struct ProfileDeviceHeader {
    const D3D11DDI_DEVICEFUNCS* deviceFunctions;
    const DXGI_DDI_BASE_FUNCTIONS* dxgiFunctions;
    const D3D11DDI_CORELAYER_DEVICECALLBACKS* coreLayerCallbacks;
    void* device;  // its private memory
};
static_assert(sizeof(ProfileDeviceHeader) == 16);

// Lengths of the tables that the library fills with hooks.
inline constexpr uint32_t kProfileDeviceHooks = 179;
inline constexpr uint32_t kProfileDxgiHooks = 23;
inline constexpr uint32_t kProfileCoreLayerHooks = 47;

// --- parameters ----------------------------------------------------------------------------------------------------

struct ProfileParameter {
    uint64_t key;
    uint64_t value;
};
static_assert(sizeof(ProfileParameter) == 16);

enum class ProfileCategory : uint32_t {
    Shaders = 3,
    Unused = 4,
    Workarounds = 5,             // of the adapter
    ApplicationWorkarounds = 6,  // of the adapter too
    StageSettings = 8,
};

// The library answers how many records it has written; fewer than there is room for are the last.
struct ProfileParameterQuery {
    ProfileCategory category;
    uint32_t reserved;
    uint32_t start;  // records that came before
    uint32_t room;
    ProfileParameter* records;
    uint32_t bytes;  // of the room
};
static_assert(sizeof(ProfileParameterQuery) == 24);
