/*
 * Looks up system functions by name at run time. FindOsFunction takes the enum value as an index
 * into kFunctions, asks whether the row's API set is present and only then searches for the name.
 */
#include "driver/adapter/os_functions.h"

#include "platform/api_sets.h"
#include "platform/process.h"

#include <string_view>

namespace {

// In the order of OsFunction.
struct Row {
    std::string_view name;
    std::string_view contract;  // the API set that the system implements or not
};
// A new function needs its row at the same position as its enumerator, or callers would get
// another function's address under the wrong type.
constexpr Row kFunctions[] = {
    {"DispatchMessageW", "ext-ms-win-ntuser-message-l1-1-0"},
    {"EnumChildWindows", "ext-ms-win-ntuser-window-l1-1-0"},
    {"GetDisplayConfigBufferSizes", "ext-ms-win-ntuser-sysparams-ext-l1-1-1"},
    {"GetMessageW", "ext-ms-win-ntuser-message-l1-1-0"},
    {"GetWindowRect", "ext-ms-win-ntuser-sysparams-ext-l1-1-1"},
    {"IsChild", "ext-ms-win-ntuser-sysparams-ext-l1-1-1"},
    {"QueryDisplayConfig", "ext-ms-win-ntuser-sysparams-ext-l1-1-1"},
    {"EnumDisplayDevicesW", "ext-ms-win-ntuser-sysparams-ext-l1-1-1"},
    {"MessageBoxW", "ext-ms-win-ntuser-dialogbox-l1-1-0"},
    {"PostThreadMessageW", "ext-ms-win-ntuser-message-l1-1-0"},
    {"TranslateMessage", "ext-ms-win-ntuser-message-l1-1-0"},
    {"OleRun", "ext-ms-win-com-ole32-l1-1-1"},
};

// Older systems have one edition, and everything in it.
constexpr uint8_t kFirstWithApiSets = 10;

}  // namespace

void* FindOsFunction(OsFunction function) {
    const auto& [name, contract] = kFunctions[static_cast<uint32_t>(function)];
    // Before version 10 the contract isn't asked about, and the search by name alone decides.
    const bool isPresent = platform::OsMajorVersion() < kFirstWithApiSets || platform::IsApiSetPresent(contract);
    return isPresent ? platform::FindSystemFunction(name) : nullptr;
}
