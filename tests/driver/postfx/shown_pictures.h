// What comes to the display of an application that the control panel has settings for.
#pragma once

#include "host/companions/display_shim/shim_control.h"
#include "host/runtime/control_panel.h"
#include "host/runtime/swap_chain.h"
#include "tests/device_test.h"

// The shim library that the driver finds. It comes before the plug-in.
inline host::ShimControl& TheShim() {
    static const platform::Module library =
        platform::Module::Load(std::filesystem::read_symlink("/proc/self/exe").replace_filename(kDisplayShimLibrary));
    return host::ControlOfShim(library);
}

// Has the driver's own pass filter what is flipped.
inline void FilterPictures(const host::ControlPanel& panel, AdapterInfo& info) {
    TheShim() = {.check = -1};
    panel.FitPictures(info);
    panel.SetForDisplay("SupportedCustomLUT", 2);
    panel.SetForDisplay("SharpnessLevel", 50);
}

// Every effect at once.
class PostProcessed {
public:
    explicit PostProcessed(AdapterInfo& info) { FilterPictures(panel_, info); }

private:
    const host::ControlPanel panel_{{.antiAliasing = 2, .sharpens = 1, .percent = 50}};
};

inline std::vector<uint32_t> Show(host::Device& device, host::SwapChain& swapChain, const std::vector<uint32_t>& texels,
                                  UINT rowPitch) {
    device.Update(swapChain.BackBuffer(), texels.data(), rowPitch);
    EXPECT_EQ(swapChain.Present(), S_OK);
    device.Finish();
    return device.Contents(swapChain.FrontBuffer());
}
