// What the command line asks for.
#pragma once

#include "ddi/adapter_info.h"

#include <span>
#include <string>
#include <vector>

struct Options {
    std::vector<Family> families;
    bool help = false;
};

std::string HelpText();

// Throws std::invalid_argument with a text for the user.
Options ParseOptions(std::span<char*> arguments);
