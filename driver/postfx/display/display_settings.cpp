/*
 * Reads numbers from the registry key for display post-processing, and decides whether this
 * process gets that key at all.
 */
#include "driver/postfx/display/display_settings.h"

#include "platform/process.h"

#include <algorithm>
#include <array>
#include <string>

namespace postfx {

std::optional<uint32_t> ReadNumber(const platform::RegistryKey& key, std::string_view name) {
    std::array<uint32_t, 1> number{};
    // Exactly four bytes; a value that is missing compares unequal too.
    return key.Read(name, std::as_writable_bytes(std::span(number))) == sizeof number ? std::optional(number[0])
                                                                                      : std::nullopt;
}

std::optional<platform::RegistryKey> DisplayKeyForProcess() {
    // Anywhere in the path of the executable.
    constexpr std::string_view kProcesses[] = {"dwm.exe", "basichlsl11.exe", "pntriangles11.exe", "corvaplay.exe"};
    auto key = platform::RegistryKey::Open(platform::Hive::LocalMachine, kDisplayKey);
    // A missing number counts as zero: no support.
    if (!key || ReadNumber(*key, "SupportedDPP").value_or(0) == 0) return std::nullopt;
    std::string path = platform::ExecutablePath();
    // Only ASCII letters are lowered, which is enough for the names above as long as they are
    // written in lower case.
    std::ranges::transform(path, path.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? c - 'A' + 'a' : c; });
    const bool isMeant = std::ranges::any_of(
        kProcesses, [&](std::string_view process) { return path.find(process) != std::string::npos; });
    return isMeant ? std::move(key) : std::nullopt;
}

}  // namespace postfx
