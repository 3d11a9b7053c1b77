/*
 * Reads the control panel's preferences and the engineers' switches from the local-machine hive.
 * ReadSettings3D tries the adapter's own key before the shared one, first for the global values
 * and then, if those allow it, for the application's. ReadSwitches fills its members from a single
 * key. A key that can't be opened is passed over.
 */
#include "driver/adapter/settings.h"

#include "driver/applications/identity.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/registry.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

namespace {

using platform::Hive;
using platform::RegistryKey;

constexpr std::string_view kSharedKey = R"(Software\Kalvo\Display\tovxcui\3D)";

// The kernel driver names its key from the root of all keys; the path in the hive starts further on.
std::string_view PathInHive(std::string_view path) {
    // Cuts \REGISTRY\MACHINE\SYSTEM\X down to SYSTEM\X. The search is case-sensitive, and a path
    // with neither root gives an empty view.
    for (const std::string_view root : {R"(SYSTEM\)", R"(SOFTWARE\)"})
        if (const size_t at = path.find(root); at != path.npos) return path.substr(at);
    return {};
}

std::string KeyOfAdapter(const AdapterInfo& info) {
    const auto part = [location = info.Get(adapter_info::kBusDeviceFunction)](uint32_t index) {
        // Takes one byte of the location, the lowest for index 0: 0x000200 becomes "0.2.0" in the
        // key's path.
        return std::to_string(location >> 8 * index & 0xFF);
    };
    return std::string(PathInHive(info.DriverKeyPath())) + "\\" + part(0) + "." + part(1) + "." + part(2) +
           R"(\tovxcui\3D)";
}

template <class Value>
bool Read(const std::optional<RegistryKey>& key, std::string_view name, Value& value) {
    return key && key->Read(name, std::as_writable_bytes(std::span(&value, 1)));
}

}  // namespace

Settings3D ReadSettings3D(const AdapterInfo& info) {
    const std::array keys = {RegistryKey::Open(Hive::LocalMachine, KeyOfAdapter(info)),
                             RegistryKey::Open(Hive::LocalMachine, kSharedKey)};
    std::array<uint32_t, 3> global{};
    for (const auto& key : keys) {
        // The first value found ends the search, so the adapter's and the shared settings are
        // never mixed.
        if (Read(key, "globalN", global)) break;
        if (Read(key, "global", global)) {
            global[2] = 0;  // the older value has something else there
            break;
        }
    }
    Settings3D settings{.readApplicationValue = global[0], .noProfileLayer = global[1], .global2 = global[2]};
    if (!settings.readApplicationValue) return settings;

    // The value is named like the file, extension included, unless the process has a user model
    // id, which is then used instead.
    const std::string application = ApplicationName(Extension::Kept);
    // Used as a loop that stops at the first key with the value; finding none is no error.
    std::ranges::any_of(keys, [&](const auto& key) { return Read(key, application, settings.application); });
    // operator== compares this member too, so a leftover here would make equal preferences look
    // different.
    settings.application.unused4 = 0;
    return settings;
}

Switches ReadSwitches() {
    constexpr std::pair<std::string_view, uint32_t Switches::*> kSwitches[] = {
        {"RenderCompression", &Switches::renderCompression},     {"HierarchicalDepth", &Switches::hierarchicalDepth},
        {"LinearTargetAlias", &Switches::linearTargetAlias},     {"Anisotropy", &Switches::anisotropy},
        {"NoNegativeLodBias", &Switches::noNegativeLodBias},     {"FlipWaits", &Switches::flipWaits},
        {"TessellationPercent", &Switches::tessellationPercent}, {"BindingRecorder", &Switches::bindingRecorder},
        {"QueuePageBytes", &Switches::queuePageBytes},           {"QueuedFrames", &Switches::queuedFrames},
    };
    Switches switches;
    const auto key = RegistryKey::Open(Hive::LocalMachine, kSwitchesKey);
    for (const auto& [name, member] : kSwitches) {
        // Read into a local, so a failed read leaves the member at its default.
        if (uint32_t value = 0; Read(key, name, value)) switches.*member = value;
    }
    return switches;
}
