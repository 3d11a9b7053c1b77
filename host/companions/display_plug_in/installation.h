// Installs the display's plug-in as its own installer does: signed by the maker, whose key the machine gets.
#pragma once

#include "host/companions/display_plug_in/plug_in_control.h"
#include "platform/played/cryptography.h"
#include "platform/played/file.h"
#include "platform/played/registry.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <span>
#include <vector>

namespace host {

// As it lies beside the plug-in: all of the file is one region.
struct PlugInSignatureFile {
    std::array<char, 4> magic = {'K', 'D', 'P', 'S'};
    uint32_t version = 2;
    uint32_t fileBytes = 0;
    std::array<uint32_t, 4> reserved{};
    uint32_t regionCount = 1;
    std::array<std::array<uint32_t, 2>, 8> regions{};  // from where, and how many bytes
    uint32_t signatureBytes = 64;
    std::array<std::byte, 64> signature{};
};

inline void SignPlugIn(const platform::SigningKey& key, std::span<const std::byte> file) {
    PlugInSignatureFile signature{.fileBytes = static_cast<uint32_t>(file.size())};
    signature.regions[0] = {0, signature.fileBytes};
    signature.signature = key.Sign(platform::DigestOf(file));
    std::ofstream(platform::NativePath(kDisplayPlugInSignature), std::ios::binary)
        .write(reinterpret_cast<const char*>(&signature), sizeof signature);
}

inline void TrustPlugInsOf(const platform::SigningKey& key) {
    const auto bytes = key.PublicKey();
    platform::SetRegistryValue(platform::Hive::LocalMachine, R"(SOFTWARE\KALVO\Display\PostProcessing)",
                               {"PublicKey", platform::ValueType::Binary, {bytes.begin(), bytes.end()}});
}

// Copies it into the drive that is set, and returns the copy's control.
inline PlugInControl& InstallPlugIn() {
    const std::filesystem::path native = platform::NativePath(kDisplayPlugInFile);
    std::filesystem::create_directories(native.parent_path());
    std::filesystem::copy_file(std::filesystem::read_symlink("/proc/self/exe").replace_filename(native.filename()),
                               native);
    std::vector<std::byte> contents(std::filesystem::file_size(native));
    std::ifstream(native, std::ios::binary).read(reinterpret_cast<char*>(contents.data()), contents.size());
    const platform::SigningKey key;
    TrustPlugInsOf(key);
    SignPlugIn(key, contents);

    platform::Module library = platform::Module::Load(kDisplayPlugInFile, contents);
    PlugInControl& control = ControlOfPlugIn(library);
    std::move(library).Stay();
    return control;
}

}  // namespace host
