#include "host/frames/render.h"

#include "host/frames/png_file.h"
#include "host/frames/scene.h"
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>
#include <filesystem>
#include <iostream>
#include <new>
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

// A driver that reports missing memory does as it should.
void CheckMemory(host::Device& device) {
    const std::vector<HRESULT> errors = device.TakeErrors();
    if (std::ranges::find(errors, E_OUTOFMEMORY) != errors.end()) throw std::bad_alloc();
    if (!errors.empty()) throw host::Refused("rendering", errors.front());
}

void Render(host::Kernel& kernel, host::Device& device, const Options& options) {
    const auto [width, height] = options.size;
    host::SwapChain swapChain(device, width, height);
    CheckMemory(device);
    Scene scene(device, options.size);
    std::cout << "  rendering        " << options.frames << (options.frames == 1 ? " frame of " : " frames of ")
              << width << " x " << height << std::endl;
    for (uint32_t frame = 0; frame < options.frames; ++frame) {
        scene.Draw(swapChain.BackBuffer(), static_cast<float>(frame) / static_cast<float>(options.frames));
        if (const HRESULT hr = swapChain.Present(); Failed(hr)) throw host::Refused("pfnPresent", hr);
        CheckMemory(device);
        if (options.printBatches) PrintBatches(kernel, frame);
        if (frame + kPicturesKept < options.frames) continue;
        device.Finish();
        const auto picture = PictureOf(options, host::NameOf(kernel.info.RenderCoreFamily()), frame);
        WritePng(picture, width, height, device.Contents(swapChain.FrontBuffer()));
        std::cout << "  picture          " << picture.string() << std::endl;
    }
}

}  // namespace

void RenderFrames(host::Adapter& adapter, const Options& options) {
    CreateFolder(options.folder);
    if (options.printBatches) adapter.kernel.KeepSubmissions();

    host::Device device(adapter);
    try {
        Render(adapter.kernel, device, options);
    } catch (...) {
        CheckMemory(device);  // whoever uses what there was no memory for fails as well
        throw;
    }
    const host::BatchStatistics& done = device.kernel.FirstGpu()->Statistics();
    std::cout << "  submitted        " << done.batches << " batches, " << done.commands << " commands, " << done.bytes
              << " bytes\n";
}
