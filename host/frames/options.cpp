#include "host/frames/options.h"

#include "host/kernel/default_adapter.h"

#include <algorithm>
#include <array>
#include <string_view>

namespace {

struct Option {
    std::string_view name;
    std::string_view value;  // empty: the option stands alone
    std::string_view help;
    void (*apply)(Options& options, std::string_view value);
};

void AddFamily(Options& options, std::string_view value) {
    const auto family = std::ranges::find(host::kFamilies, value, [](Family known) { return host::NameOf(known); });
    if (family == host::kFamilies.end()) throw WrongUsage("no such family: " + std::string(value));
    options.families.push_back(*family);
}

constexpr std::array kOptions = {
    Option{"--family", "Kin9|Kin11", "only this render-core family", AddFamily},
    Option{"--help", "", "this text", [](Options& options, std::string_view) { options.help = true; }},
};

}  // namespace

std::string HelpText() {
    std::string text =
        "Loads the display driver, opens an adapter of each render-core family and prints what it offers.\n\n";
    for (const Option& option : kOptions) {
        std::string usage(option.name);
        if (!option.value.empty()) usage.append(" ").append(option.value);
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
        option->apply(options, takesValue ? arguments[++i] : std::string_view());
    }
    if (options.families.empty()) options.families.assign(host::kFamilies.begin(), host::kFamilies.end());
    return options;
}
