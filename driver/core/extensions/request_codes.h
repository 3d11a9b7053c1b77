// What applications can ask for, beyond what the runtime's interface has.
#pragma once

#include "ddi/types.h"
#include "driver/core/extensions/pending_requests.h"

struct AdapterInfo;

namespace CORE {

struct Device;

// Of the device, or of the next object that isn't a resource.
namespace state_request {
inline constexpr uint32_t kCustomShader = 0x20101;
inline constexpr uint32_t kConservativeRasterization = 0x40001;
inline constexpr uint32_t kCountedShaders = 0x40002;  // for as many pixel shaders
inline constexpr uint32_t kDescribeAdapter = 0x40040;
inline constexpr uint32_t kOverlapWrites = 0x40041;
inline constexpr uint32_t kOrderWrites = 0x40042;
inline constexpr uint32_t kFirstMultiDraw = 0x40043;  // they come by updates: multi_draw_request.h
inline constexpr uint32_t kLastMultiDraw = 0x40046;
inline constexpr uint32_t kShadeCoarsely = 0xF0000001;
inline constexpr uint32_t kFreshShader = 0xF0000002;
inline constexpr uint32_t kSamplerBlock = 0xF0000006;
inline constexpr uint32_t kLargeSamplerBlock = 0xF0000007;
inline constexpr uint32_t kSamplerValue = 0xF0000008;
inline constexpr uint32_t kNameObject = 0xF0000009;
inline constexpr uint32_t kShadeByList = 0xF000000C;
inline constexpr uint32_t kShowAuxiliary = 0xF000000D;  // of resources that were created for it
}  // namespace state_request

namespace resource_request {
inline constexpr uint32_t kDirectAccess = 1;
inline constexpr uint32_t kPlainLayout = 2;
inline constexpr uint32_t kOwnMemory = 0xF0000001;
inline constexpr uint32_t kOwnMemoryDirectAccess = 0xF0000002;
inline constexpr uint32_t kPrivateFormat = 0xF0000005;
inline constexpr uint32_t kAuxiliaryAccess = 0xF0000009;
}  // namespace resource_request

struct RequestRow {
    struct Codes {
        uint32_t first, last;
        constexpr Codes(uint32_t one) : Codes(one, one) {}
        constexpr Codes(uint32_t from, uint32_t to) : first(from), last(to) {}
    };
    // Of the interface between the applications' library and the driver.
    struct Versions {
        uint32_t first = 0, last = 0xFFFFFFFF;
    };

    RequestTag tag;
    Codes codes;
    RequestTarget target;
    Versions versions{};
    bool (*isPossible)(const AdapterInfo& info, const Request& request) = nullptr;  // null: always
    HRESULT (*run)(Device& device, const Request& request) = nullptr;               // for what the device does at once
};

// Null when nobody can ask for that here.
const RequestRow* FindRequest(const AdapterInfo& info, RequestTag tag, const Request& request);

// The newest that this driver speaks.
inline constexpr uint32_t kRequestVersion = ByFamily(0x40001u, 0x60000u);

}  // namespace CORE
