#include "platform/library_copies.h"

#include "platform/cryptography.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <map>
#include <mutex>
#include <utility>

namespace platform {
namespace {

struct Copies {
    std::mutex mutex;
    std::map<std::pair<std::filesystem::path, Digest>, std::string> names;
    std::map<std::string, std::filesystem::path> files;  // by name
};

Copies& TheCopies() {
    static Copies copies;
    return copies;
}

bool Write(int descriptor, std::span<const std::byte> contents) {
    while (!contents.empty()) {
        const ssize_t count = write(descriptor, contents.data(), contents.size());
        if (count <= 0) return false;
        contents = contents.subspan(static_cast<size_t>(count));
    }
    return true;
}

// A descriptor of memory that holds the contents for good; negative when it can't be had.
int Seal(std::span<const std::byte> contents) {
    const int descriptor = memfd_create("library", MFD_CLOEXEC | MFD_ALLOW_SEALING);
    if (descriptor < 0) return descriptor;
    constexpr int kForGood = F_SEAL_WRITE | F_SEAL_GROW | F_SEAL_SHRINK | F_SEAL_SEAL;
    if (Write(descriptor, contents) && fcntl(descriptor, F_ADD_SEALS, kForGood) == 0) return descriptor;
    close(descriptor);
    return -1;
}

}  // namespace

std::string NameOfCopy(const std::filesystem::path& file, std::span<const std::byte> contents) {
    const Digest digest = DigestOf(contents);
    const std::scoped_lock lock(TheCopies().mutex);
    std::string& name = TheCopies().names[{file, digest}];
    if (!name.empty()) return name;
    const int descriptor = Seal(contents);
    if (descriptor < 0) return name;
    name = "/proc/self/fd/" + std::to_string(descriptor);
    TheCopies().files[name] = file;
    return name;
}

std::filesystem::path FileOfLibrary(const std::string& name) {
    const std::scoped_lock lock(TheCopies().mutex);
    const auto copy = TheCopies().files.find(name);
    return copy == TheCopies().files.end() ? std::filesystem::path(name) : copy->second;
}

}  // namespace platform
