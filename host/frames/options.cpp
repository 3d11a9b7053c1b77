/*
 * Turns the command line into Options by way of one table, kOptions. ParseOptions looks up each
 * argument there and lets the entry's function write into the Options, while HelpText prints the
 * same entries, so a new option needs no more than a new entry. Whatever can't be understood is
 * thrown as WrongUsage with a text for the user.
 */
#include "host/frames/options.h"

#include "host/kernel/default_adapter.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <string_view>

namespace {

constexpr uint32_t kLargestSide = 16384;

struct Option {
    std::string_view name;
    std::string_view value;  // empty: the option stands alone
    std::string_view help;
    // Gets an empty value when the option stands alone.
    void (*apply)(Options& options, std::string_view value);
};

// The name must match exactly. Each --family adds to the list without a look for duplicates, so a
// family given twice is also rendered twice.
void AddFamily(Options& options, std::string_view value) {
    const auto family = std::ranges::find(host::kFamilies, value, [](Family known) { return host::NameOf(known); });
    if (family == host::kFamilies.end()) throw WrongUsage("no such family: " + std::string(value));
    options.families.push_back(*family);
}

// The whole text has to be the number: "640a" is refused because the conversion stops before the
// end, and so are an empty text, a sign and a number too large for 32 bits.
uint32_t NumberFrom(std::string_view text, uint32_t maximum) {
    uint32_t number = 0;
    const auto [end, error] = std::from_chars(text.begin(), text.end(), number);
    if (error != std::errc() || end != text.end() || number < 1 || number > maximum)
        throw WrongUsage("not a number from 1 to " + std::to_string(maximum) + ": " + std::string(text));
    return number;
}

// Splits at the first x: "640x360" gives 640 and 360. In "1x2x3" the height would be "2x3", which
// NumberFrom refuses.
void SetSize(Options& options, std::string_view value) {
    const size_t middle = value.find('x');
    if (middle == value.npos) throw WrongUsage("a size looks like 640x360, not like " + std::string(value));
    options.size = {NumberFrom(value.substr(0, middle), kLargestSide),
                    NumberFrom(value.substr(middle + 1), kLargestSide)};
}

constexpr std::array kOptions = {
    Option{"--family", "Kin9|Kin11", "only this render-core family", AddFamily},
    Option{"--size", "WIDTHxHEIGHT", "of the frames in pixels; 640x360 if not given", SetSize},
    Option{"--frames", "NUMBER", "how many to render, while the planet turns once; 6 if not given",
           [](Options& options, std::string_view value) { options.frames = NumberFrom(value, 100000); }},
    Option{"--folder", "PATH", "where the pictures of the last frames go; frames if not given",
           [](Options& options, std::string_view value) { options.folder = value; }},
    Option{"--batches", "", "print what the GPU gets, a line a command",
           [](Options& options, std::string_view) { options.printBatches = true; }},
    Option{"--help", "", "this text", [](Options& options, std::string_view) { options.help = true; }},
};

}  // namespace

std::string HelpText() {
    std::string text =
        "Loads the display driver, prints what it offers on each render-core family, and renders frames with it.\n\n";
    for (const Option& option : kOptions) {
        std::string usage(option.name);
        if (!option.value.empty()) usage.append(" ").append(option.value);
        // Pads to 24 columns so that the help texts line up: "--size WIDTHxHEIGHT" has 19
        // characters and gets 5 spaces. The maximum keeps a longer usage from being cut off.
        usage.resize(std::max<size_t>(usage.size(), 24), ' ');
        text.append("  ").append(usage).append(option.help).append("\n");
    }
    return text;
}

Options ParseOptions(std::span<char*> arguments) {
    Options options;
    for (size_t i = 0; i < arguments.size(); ++i) {
        const auto option = std::ranges::find(kOptions, std::string_view(arguments[i]), &Option::name);
        if (option == kOptions.end()) throw WrongUsage("unknown option: " + std::string(arguments[i]));
        const bool takesValue = !option->value.empty();
        if (takesValue && i + 1 == arguments.size())
            throw WrongUsage(std::string(option->name) + " needs a value: " + std::string(option->value));
        // Stepping i here keeps the loop from taking the value for an option; the check above has
        // made sure that there is one.
        option->apply(options, takesValue ? arguments[++i] : std::string_view());
    }
    // Filled in after the loop, because a default set earlier would stay in the list beside the
    // families asked for.
    if (options.families.empty()) options.families.assign(host::kFamilies.begin(), host::kFamilies.end());
    return options;
}
