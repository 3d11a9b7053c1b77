// What a person has set in the graphics control panel: it writes into the registry, and adapters read that when they
// open.
#pragma once

#include "kernel_driver/adapter_fields.h"
#include "platform/played/process.h"
#include "platform/played/registry.h"

#include <array>
#include <cstdint>
#include <filesystem>
#include <string_view>
#include <vector>

namespace host {

// For one application.
struct PictureSettings {
    uint32_t samples = 0;       // that multisampled targets have at least
    uint32_t antiAliasing = 0;  // 1 or 2: of what is shown
    uint32_t sharpens = 0, percent = 0;
};

// This process is an application with such settings while this lives. Its name is one for which the display has
// post-processing of its own.
class ControlPanel {
public:
    explicit ControlPanel(const PictureSettings& settings = {}) {
        platform::SetExecutablePath("/applications/CorvaPlay.exe");
        constexpr char kKey[] = R"(Software\Kalvo\Display\tovxcui\3D)";
        const auto put = [&](std::string_view name, const std::vector<uint32_t>& words) {
            platform::SetRegistryValue(platform::Hive::LocalMachine, kKey, name, words);
        };
        put("globalN", {1, 0, 0});
        put("CorvaPlay.exe",
            {0, 0, settings.samples, settings.antiAliasing, 0, 0, settings.sharpens, settings.percent});
    }
    ~ControlPanel() {
        platform::SetExecutablePath({});
        platform::ClearRegistry();
    }
    ControlPanel(const ControlPanel&) = delete;

    // Fits pictures to the display, on adapters that can.
    void FitPictures(AdapterInfo& info) const {
        info.Set(adapter_info::kProductFamily, 18u);
        SetForDisplay("SupportedDPP", 1);
        SetForDisplay("EnabledDPP", 1);
    }
    void SetForDisplay(std::string_view name, uint32_t value) const {
        platform::SetRegistryValue(platform::Hive::LocalMachine, R"(SOFTWARE\KALVO\TOVX\DPP)", name, std::array{value});
    }
};

}  // namespace host
