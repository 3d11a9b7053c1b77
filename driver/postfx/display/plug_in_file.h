// The plug-in's file is loaded only if the maker has signed what it holds. The maker's key is a setting of the machine.
#pragma once

#include "platform/module.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace postfx {

// "PublicKey" of this key: a point's x and y on the curve P-256.
inline constexpr char kPlugInKey[] = R"(SOFTWARE\KALVO\Display\PostProcessing)";

// What lies beside the plug-in.
struct PlugInSignature {
    static constexpr std::array<char, 4> kMagic = {'K', 'D', 'P', 'S'};
    static constexpr uint32_t kVersion = 2;  // older ones don't say what was signed, or bring their own key

    struct Region {
        uint32_t offset, bytes;
    };

    std::array<char, 4> magic;
    uint32_t version;
    uint32_t fileBytes;
    std::array<std::byte, 16> reserved12;
    uint32_t regionCount;
    std::array<Region, 8> regions;  // signed one behind the other
    uint32_t signatureBytes;
    std::array<std::byte, 256> signature;  // the numbers r and s
};
static_assert(sizeof(PlugInSignature) == 356);

// Whether the regions hold all of the file but what signing tools write into it later: the checksum in its header, and
// the certificates at its end.
bool CoverFile(std::span<const PlugInSignature::Region> regions, std::span<const std::byte> file);

bool IsPlugInInstalled();

// Empty without a file that is signed.
platform::Module LoadPlugIn();

}  // namespace postfx
