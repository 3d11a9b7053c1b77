/*
 * Loads the maker's library only if its contents match a signature file. LoadPlugIn takes the key
 * from the registry, reads both files, and lets IsSigned check the record, the regions it lists
 * and the signature over a keyed hash of them. CoverFile makes sure that these regions leave out
 * nothing but what signing tools write. Whichever of these checks fails, the module stays empty.
 */
#include "driver/postfx/display/plug_in_file.h"

#include "companions/display_plug_in.h"
#include "platform/cryptography.h"
#include "platform/file.h"
#include "platform/registry.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <vector>

namespace postfx {
namespace {

using platform::File;
using Region = PlugInSignature::Region;

File Open(const char16_t* path) {
    File file;
    file.Open(path, platform::Access::Read, platform::Share::Read);
    return file;
}

// --- what is signed ------------------------------------------------------------------------------------------------

template <class Value>
std::optional<Value> ValueAt(std::span<const std::byte> file, uint64_t offset) {
    Value value;
    // The offset has 64 bits, so that a header's 32-bit number plus a constant can't wrap.
    if (offset + sizeof value > file.size()) return std::nullopt;
    std::memcpy(&value, file.data() + offset, sizeof value);
    return value;
}

// What signing tools write: the checksum, the entry that leads to the certificates, and these. Files of other kinds
// have nothing of it.
std::vector<Region> WrittenLater(std::span<const std::byte> file) {
    constexpr uint16_t kOldHeader = 0x5A4D;
    constexpr uint32_t kHeader = 0x4550;
    // Counted from the start of the header: 4 bytes of signature, 20 of file header, then 64 to
    // the checksum or 128 to the entry.
    constexpr uint32_t kChecksum = 88, kCertificates = 152;  // in a header of 32 bits
    if (ValueAt<uint16_t>(file, 0) != kOldHeader) return {};
    const uint32_t header = ValueAt<uint32_t>(file, 60).value_or(0);
    const auto certificates = ValueAt<Region>(file, uint64_t{header} + kCertificates);
    if (ValueAt<uint32_t>(file, header) != kHeader || !certificates) return {};
    std::vector<Region> written = {{header + kChecksum, 4}, {header + kCertificates, sizeof(Region)}};
    // Certificates count only if they reach exactly to the end of the file; an entry of zeros, as
    // in a file without any, adds nothing.
    if (uint64_t{certificates->offset} + certificates->bytes == file.size()) written.push_back(*certificates);
    return written;
}

}  // namespace

// The regions must follow each other in order and without overlap, and a gap may only be one piece
// that is written later. With the header at 128 the checksum lies at 216: after a region that ends
// there, the next begins at 216 or at 220.
bool CoverFile(std::span<const Region> regions, std::span<const std::byte> file) {
    const std::vector<Region> written = WrittenLater(file);
    uint64_t end = 0;
    const auto goesOnAt = [&](uint64_t offset) {
        return offset == end || std::ranges::any_of(written, [&](const Region& later) {
                   return later.offset == end && uint64_t{later.offset} + later.bytes == offset;
               });
    };
    for (const auto& [offset, bytes] : regions) {
        if (!goesOnAt(offset)) return false;
        end = uint64_t{offset} + bytes;
    }
    // Ends never go back, so this one test bounds all regions, and IsSigned can take its subspans.
    return end <= file.size() && goesOnAt(file.size());
}

// --- the signature -------------------------------------------------------------------------------------------------

namespace {

using Key = std::array<std::byte, 64>;

std::optional<Key> KeyOfMaker() {
    Key key;
    const auto settings = platform::RegistryKey::Open(platform::Hive::LocalMachine, kPlugInKey);
    return settings && settings->Read("PublicKey", key) == key.size() ? std::optional(key) : std::nullopt;
}

bool IsSigned(std::span<const std::byte> file, const PlugInSignature& signature, const Key& key) {
    const bool isKnown = signature.magic == PlugInSignature::kMagic && signature.version == PlugInSignature::kVersion &&
                         signature.fileBytes == file.size() && signature.regionCount <= signature.regions.size() &&
                         signature.signatureBytes == key.size();
    // The count is used only once it is known to fit the array.
    const auto regions = std::span(signature.regions).first(isKnown ? signature.regionCount : 0);
    if (!isKnown || !CoverFile(regions, file)) return false;
    platform::KeyedHash hash;
    for (const auto& [offset, bytes] : regions) hash.Add(file.subspan(offset, bytes));
    return platform::IsSignatureOf(hash.Finish(), std::span(signature.signature).first<sizeof(Key)>(), key);
}

}  // namespace

bool IsPlugInInstalled() {
    return Open(kDisplayPlugInFile).IsOpen() && Open(kDisplayPlugInSignature).IsOpen();
}

platform::Module LoadPlugIn() {
    constexpr size_t kMostBytes = 8 << 20;
    const auto key = KeyOfMaker();
    const auto contents = Open(kDisplayPlugInFile).ReadAll(kMostBytes);
    PlugInSignature signature{};
    size_t bytes = 0;
    Open(kDisplayPlugInSignature).Read(0, std::as_writable_bytes(std::span(&signature, 1)), bytes);
    // What follows the signature's own bytes may be missing.
    constexpr size_t kLeastBytes = offsetof(PlugInSignature, signature) + sizeof(Key);
    if (!key || !contents || bytes < kLeastBytes || !IsSigned(*contents, signature, *key)) return {};
    // Load gets the same bytes that were checked, along with the path.
    return platform::Module::Load(kDisplayPlugInFile, *contents);
}

}  // namespace postfx
