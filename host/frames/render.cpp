#include "host/frames/render.h"

#include "host/frames/png_file.h"
#include "host/frames/scene.h"
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"

#include <filesystem>
#include <iostream>
#include <stdexcept>
#include <string>

namespace {

constexpr uint32_t kPicturesKept = 3;  // of the last frames

void PrintBatches(host::Kernel& kernel, uint32_t frame) {
    for (const host::Submission& batch : kernel.TakeSubmissions())
        std::cout << "\nFrame " << frame + 1 << ", batch of " << batch.dwords.size() * sizeof(uint32_t) << " bytes\n"
                  << batch.text;
}

void CreateFolder(const std::filesystem::path& folder) {
    std::error_code error;
    std::filesystem::create_directories(folder, error);
    if (error) throw std::runtime_error("Can't create the folder " + folder.string() + ": " + error.message());
}

std::filesystem::path PictureOf(const Options& options, std::string_view family, uint32_t frame) {
    return options.folder / (std::string(family) + "-" + std::to_string(frame + 1) + ".png");
}

}  // namespace

void RenderFrames(host::Adapter& adapter, const Options& options) {
    const std::string_view family = host::NameOf(adapter.kernel.info.RenderCoreFamily());
    const auto [width, height] = options.size;
    CreateFolder(options.folder);
    if (options.printBatches) adapter.kernel.KeepSubmissions();

    host::Device device(adapter);
    host::SwapChain swapChain(device, width, height);
    if (!swapChain.BackBuffer().pDrvPrivate)
        throw std::runtime_error("The driver can't create the buffers for this size.");

    Scene scene(device, options.size);
    std::cout << "  rendering        " << options.frames << (options.frames == 1 ? " frame of " : " frames of ")
              << width << " x " << height << std::endl;
    for (uint32_t frame = 0; frame < options.frames; ++frame) {
        scene.Draw(swapChain.BackBuffer(), static_cast<float>(frame) / static_cast<float>(options.frames));
        if (const HRESULT hr = swapChain.Present(); Failed(hr)) throw host::Refused("pfnPresent", hr);
        if (options.printBatches) PrintBatches(adapter.kernel, frame);
        if (frame + kPicturesKept < options.frames) continue;
        device.Finish();
        const auto picture = PictureOf(options, family, frame);
        WritePng(picture, width, height, device.Contents(swapChain.FrontBuffer()));
        std::cout << "  picture          " << picture.string() << std::endl;
    }
    const host::BatchStatistics& done = device.kernel.FirstGpu()->Statistics();
    std::cout << "  submitted        " << done.batches << " batches, " << done.commands << " commands, " << done.bytes
              << " bytes\n";
}
