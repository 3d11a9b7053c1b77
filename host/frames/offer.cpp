/*
 * Builds a block of text about one adapter: the family's name, then four lines with a title and a
 * value. Two of the values come from the adapter itself. The other two come from its surroundings,
 * the modules loaded in this process and the machine's registry, so they show the state at the
 * moment of the call. The values are gathered before anything is formatted.
 */
#include "host/frames/offer.h"

#include "companions/surface_layout.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/played/loaded_modules.h"
#include "platform/registry.h"

#include <algorithm>
#include <array>
#include <iomanip>
#include <sstream>

namespace {

// Where the graphics control panel keeps its 3D preferences for all adapters.
constexpr std::string_view kSettingsKey = R"(Software\Kalvo\Display\tovxcui\3D)";
constexpr std::array<std::string_view, 2> kSettingsValues = {"globalN", "global"};

struct PipelineLevel {
    uint32_t bit;
    std::string_view name;
};
constexpr std::array kPipelineLevels = {
    PipelineLevel{0x001, "10.0"}, PipelineLevel{0x002, "10.1"}, PipelineLevel{0x004, "11.0"},
    PipelineLevel{0x008, "11.1"}, PipelineLevel{0x080, "12.0"}, PipelineLevel{0x100, "12.1"},
};

// Builds of one interface share an entry if they follow each other in Versions. For example (0xB,
// 3), (0xB, 5), (0xC, 1) becomes "B.3/5 C.1", with the interface in hexadecimal and the build in
// decimal.
std::string Interfaces(const host::Adapter& adapter) {
    std::ostringstream text;
    uint32_t last = 0;
    for (const auto& [interface, build] : adapter.Versions()) {
        if (interface != last) text << (last ? " " : "") << std::hex << std::uppercase << interface << std::dec;
        text << (interface == last ? "/" : ".") << build;
        last = interface;
    }
    return text.str();
}

// Bits that the table doesn't have are passed over. With levels 0x005 the text is "10.0, 11.0".
std::string PipelineLevels(const host::Adapter& adapter) {
    uint32_t levels = 0;
    adapter.GetCaps(D3D11DDICAPS_3DPIPELINESUPPORT, levels);
    std::string text;
    for (const auto& [bit, name] : kPipelineLevels) {
        if (levels & bit) text.append(text.empty() ? "" : ", ").append(name);
    }
    return text;
}

std::string SurfaceLayoutLibrary() {
    const auto modules = platform::LoadedModules();
    // Only the file name is compared, so the library is found in whatever folder it lies; the text
    // shows the whole path.
    const auto found = std::ranges::find(modules, kSurfaceLayoutLibrary, &std::filesystem::path::filename);
    return found == modules.end() ? "not loaded" : found->string();
}

// Gives the path of the first value that can be read, not its data. The order of kSettingsValues
// decides, so globalN hides global.
std::string Settings() {
    const auto key = platform::RegistryKey::Open(platform::Hive::LocalMachine, kSettingsKey);
    for (const std::string_view value : kSettingsValues) {
        if (key && key->Read(value, {})) return std::string(kSettingsKey).append("\\").append(value);
    }
    return "none set, defaults hold";
}

}  // namespace

std::string DescribeOffer(const host::Adapter& adapter) {
    const std::array<std::pair<std::string_view, std::string>, 4> lines = {{
        {"interface.build", Interfaces(adapter)},
        {"pipeline levels", PipelineLevels(adapter)},
        {"surface layouts", SurfaceLayoutLibrary()},
        {"settings", Settings()},
    }};
    std::ostringstream text;
    text << host::NameOf(adapter.kernel.info.RenderCoreFamily()) << "\n";
    // The width holds for one output only, so it is set again for each title.
    for (const auto& [title, value] : lines) text << "  " << std::left << std::setw(17) << title << value << "\n";
    return text.str();
}
