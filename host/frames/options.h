// What the command line asks for.
#pragma once

#include "host/frames/scene.h"
#include "kernel_driver/adapter_info.h"

#include <filesystem>
#include <span>
#include <stdexcept>
#include <string>
#include <vector>

struct Options {
    std::vector<Family> families;
    FrameSize size;
    uint32_t frames = 6;
    std::filesystem::path folder = "frames";
    bool printBatches = false;
    bool help = false;
};

std::string HelpText();

struct WrongUsage : std::runtime_error {
    using runtime_error::runtime_error;
};

// Throws WrongUsage with a text for the user.
Options ParseOptions(std::span<char*> arguments);
