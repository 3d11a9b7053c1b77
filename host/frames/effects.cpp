/*
 * Draws the same scene with and without each picture effect and writes one enlarged sheet for
 * comparison. CompareEffects walks the table of comparisons; ShownFrame sets up a fresh adapter,
 * device and swap chain for each, presents one frame and reads back what was shown. Sheet cuts the
 * same part out of each frame, with the plain picture above and the effect below. The picture's
 * path and the effects, in column order, go to the console.
 */
#include "host/frames/effects.h"

#include "host/companions/display_plug_in/installation.h"
#include "host/companions/display_shim/shim_control.h"
#include "host/frames/pictures.h"
#include "host/frames/scene.h"
#include "host/runtime/control_panel.h"
#include "host/runtime/swap_chain.h"

#include <algorithm>
#include <iostream>

namespace {

constexpr FrameSize kFrame;
constexpr float kTimeOfDay = 0.8f;

// The part of a frame that is compared, and how much larger it is shown.
constexpr UINT kLeft = 186, kTop = 246, kWidth = 72, kHeight = 60, kScale = 3, kGap = 4;

struct Comparison {
    std::string_view effect;
    host::PictureSettings settings{};
    UINT samples = Scene::kSmooth;
    bool hasShim = false, hasPlugIn = false;
};
// Entries with equal sample counts are best kept together, as CompareEffects draws a new plain
// frame whenever the count changes.
constexpr Comparison kComparisons[] = {
    {.effect = "anti-aliasing", .settings = {.antiAliasing = 1}, .samples = 1},
    {.effect = "sharpening", .settings = {.sharpens = 1, .percent = 100}},
    {.effect = "plug-in, evening light", .hasPlugIn = true},
    {.effect = "shim, negative", .hasShim = true},
};

// A drive with the plug-in on it.
class PlugInDrive {
public:
    PlugInDrive() {
        // The root is set before the installation, so that the plug-in is installed into this
        // folder. folder_ already has its value, as members are initialised before the
        // constructor's body.
        platform::SetFileRoot(folder_);
        host::InstallPlugIn();
    }
    ~PlugInDrive() {
        // File access is turned away from the folder before it is removed.
        platform::SetFileRoot({});
        std::filesystem::remove_all(folder_);
    }
    PlugInDrive(const PlugInDrive&) = delete;

private:
    // The process number keeps programs that run at the same time out of each other's folders.
    const std::filesystem::path folder_ =
        std::filesystem::temp_directory_path() / ("display-drive-" + std::to_string(platform::ProcessId()));
};

std::vector<uint32_t> ShownFrame(Family family, const Comparison& effect) {
    const host::ControlPanel panel(effect.settings);
    AdapterInfo info = host::DefaultAdapterInfo(family);
    const platform::Module library =
        platform::Module::Load(std::filesystem::read_symlink("/proc/self/exe").replace_filename(kDisplayShimLibrary));
    // Declared before the adapter and the device, so it is destroyed after them and the folder
    // exists for as long as they do.
    std::optional<PlugInDrive> drive;
    if (effect.hasShim || effect.hasPlugIn) {
        panel.FitPictures(info);
        panel.SetForDisplay("AmbientKelvin", 3500);
        host::ControlOfShim(library).check = effect.hasShim ? 0 : -1;
        if (effect.hasPlugIn) drive.emplace();
    }
    host::Adapter adapter(info);
    host::Device device(adapter);
    host::SwapChain swapChain(device, kFrame.width, kFrame.height);
    device.dxgi.SetDisplayMode({.hResource = swapChain.BackBuffer()});
    Scene scene(device, kFrame, effect.samples);
    scene.Draw(swapChain.BackBuffer(), kTimeOfDay);
    if (const HRESULT hr = swapChain.Present(); Failed(hr)) throw host::Refused("pfnPresent", hr);
    // The GPU's work is run before the presents are taken, so that the contents read are those of
    // the finished frame.
    device.kernel.RunGpu();
    return device.Contents(device.kernel.TakePresents().back());
}

class Sheet {
public:
    // A cell includes the gap after it: 72 * 3 + 4 = 220 wide and 60 * 3 + 4 = 184 high. The last
    // gap is dropped, so four columns and two rows make 876 by 364.
    static constexpr UINT kCellWidth = kWidth * kScale + kGap, kCellHeight = kHeight * kScale + kGap;
    static constexpr FrameSize kSize{kCellWidth * std::size(kComparisons) - kGap, kCellHeight * 2 - kGap};

    void Put(UINT column, UINT row, const std::vector<uint32_t>& frame) {
        // Dividing by the scale repeats each source pixel in a 3 by 3 square without blending.
        // Cell column 7 reads frame column 186 + 7 / 3 = 188.
        for (UINT y = 0; y < kHeight * kScale; ++y)
            for (UINT x = 0; x < kWidth * kScale; ++x)
                pixels_[(row * kCellHeight + y) * kSize.width + column * kCellWidth + x] =
                    frame[(kTop + y / kScale) * kFrame.width + kLeft + x / kScale];
    }
    const std::vector<uint32_t>& Pixels() const { return pixels_; }

private:
    // Starts white, which remains visible in the gaps that Put does not write.
    std::vector<uint32_t> pixels_ = std::vector<uint32_t>(kSize.width * kSize.height, 0xFFFFFFFF);
};

}  // namespace

void CompareEffects(Family family, const Options& options) {
    Sheet sheet;
    std::string effects;
    std::vector<uint32_t> frame;  // without any, for several of them
    for (UINT column = 0; column < std::size(kComparisons); ++column) {
        const Comparison& comparison = kComparisons[column];
        // Only the sample count is carried over, so the plain frame differs from its partner by
        // the effect alone. It is kept for the next column while the count stays the same.
        if (column == 0 || comparison.samples != kComparisons[column - 1].samples)
            frame = ShownFrame(family, {.samples = comparison.samples});
        sheet.Put(column, 0, frame);
        sheet.Put(column, 1, ShownFrame(family, comparison));
        effects.append(column ? "; " : ": ").append(comparison.effect);
    }
    const std::string picture = WritePicture(options, family, "effects", Sheet::kSize, sheet.Pixels());
    std::cout << "  effects          " << picture << effects << std::endl;
}
