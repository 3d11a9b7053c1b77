/*
 * Renders the frames for one family and reports on standard output. RenderFrames opens the
 * adapter, describes it, creates the device and lets Render draw and present frame by frame; at
 * the end it prints what was submitted. The device collects errors instead of throwing them, so
 * CheckMemory has to be called after the steps that can fail, and turns them into exceptions.
 */
#include "host/frames/render.h"

#include "host/frames/offer.h"
#include "host/frames/pictures.h"
#include "host/frames/scene.h"
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>
#include <iostream>
#include <new>
#include <sstream>
#include <string>

namespace {

constexpr uint32_t kPicturesKept = 3;  // of the last frames

// Takes the batches kept since the last call, so they are shown under the frame that has just been
// presented.
void PrintBatches(host::Kernel& kernel, uint32_t frame) {
    for (const host::Submission& batch : kernel.TakeSubmissions())
        std::cout << "\nFrame " << frame + 1 << ", batch of " << batch.dwords.size() * sizeof(uint32_t) << " bytes\n"
                  << batch.text;
}

std::string DescribeWork(const Options& options) {
    std::ostringstream text;
    text << "  rendering        " << options.frames << (options.frames == 1 ? " frame of " : " frames of ")
         << options.size.width << " x " << options.size.height << "\n";
    return text.str();
}

// A driver that reports missing memory does as it should.
void CheckMemory(host::Device& device) {
    const std::vector<HRESULT> errors = device.TakeErrors();
    // Missing memory is looked for in the whole list first, since it may have led to the other
    // errors. Only without it is the first error reported.
    if (std::ranges::find(errors, E_OUTOFMEMORY) != errors.end()) throw std::bad_alloc();
    if (!errors.empty()) throw host::Refused("rendering", errors.front());
}

void Render(host::Kernel& kernel, host::Device& device, const Options& options) {
    host::SwapChain swapChain(device, options.size.width, options.size.height);
    CheckMemory(device);
    Scene scene(device, options.size);
    for (uint32_t frame = 0; frame < options.frames; ++frame) {
        // The day goes from 0 to just below 1: six frames show 0, 1/6 and so on to 5/6, so the
        // last one doesn't repeat the first.
        scene.Draw(swapChain.BackBuffer(), static_cast<float>(frame) / static_cast<float>(options.frames));
        if (const HRESULT hr = swapChain.Present(); Failed(hr)) throw host::Refused("pfnPresent", hr);
        CheckMemory(device);
        if (options.printBatches) PrintBatches(kernel, frame);
        // Of six frames, those with index 3, 4 and 5 are kept, as pictures 4, 5 and 6. The sum
        // matters: options.frames - kPicturesKept would wrap around when there are fewer than
        // three frames.
        if (frame + kPicturesKept < options.frames) continue;
        // Has to come before the pixels are read back below.
        device.Finish();
        const std::string picture = WritePicture(options, kernel.info.RenderCoreFamily(), std::to_string(frame + 1),
                                                 options.size, device.Contents(swapChain.FrontBuffer()));
        std::cout << "  picture          " << picture << std::endl;
    }
}

}  // namespace

void RenderFrames(Family family, const Options& options) {
    host::Adapter adapter(family);
    std::cout << DescribeOffer(adapter) + DescribeWork(options) << std::flush;
    // Switched on before the device exists, so that whatever its creation submits is kept too.
    if (options.printBatches) adapter.kernel.KeepSubmissions();

    host::Device device(adapter);
    try {
        Render(adapter.kernel, device, options);
    } catch (...) {
        CheckMemory(device);  // whoever uses what there was no memory for fails as well
        // Reached only if the device holds no error. Otherwise CheckMemory has thrown, and its
        // exception takes the place of the one caught here.
        throw;
    }
    const host::BatchStatistics& done = device.kernel.FirstGpu()->Statistics();
    std::cout << "  submitted        " << host::NameOf(family) << ": " << done.batches << " batches, " << done.commands
              << " commands, " << done.bytes << " bytes" << std::endl;
}
