#include "platform/played/file.h"

#include "platform/clock.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <condition_variable>
#include <filesystem>
#include <mutex>

namespace platform {
namespace {

struct FileRoot {
    std::mutex mutex;
    std::string folder;
};

FileRoot& Root() {
    static FileRoot root;
    return root;
}

struct Disk {
    std::mutex mutex;
    std::condition_variable goesOn;
    bool isStuck = false;
    uint32_t writers = 0;  // that wait
};

Disk& TheDisk() {
    static Disk disk;
    return disk;
}

void WaitForDisk() {
    std::unique_lock lock(TheDisk().mutex);
    ++TheDisk().writers;
    TheDisk().goesOn.wait(lock, [] { return !TheDisk().isStuck; });
    --TheDisk().writers;
}

uint32_t ErrorFrom(int nativeError) {
    switch (nativeError) {
        case ENOENT:
            return kErrorFileNotFound;
        case ENOTDIR:
            return kErrorPathNotFound;
        case EACCES:
        case EPERM:
        case EROFS:
        case EISDIR:
            return kErrorAccessDenied;
        case EBADF:
            return kErrorInvalidHandle;
        case EAGAIN:
            return kErrorLockViolation;
        case ENOSPC:
        case EDQUOT:
        case EFBIG:
            return kErrorDiskFull;
        case EEXIST:
            return kErrorAlreadyExists;
        default:
            return kErrorGeneralFailure;
    }
}

uint32_t Result(int nativeResult) {
    return nativeResult == 0 ? 0 : ErrorFrom(errno);
}

constexpr int64_t kTicksPerSecond = 10'000'000;
constexpr int64_t kTicksFrom1601To1970 = 11644473600 * kTicksPerSecond;

uint64_t ToFileTime(const timespec& time) {
    return static_cast<uint64_t>(kTicksFrom1601To1970 + time.tv_sec * kTicksPerSecond + time.tv_nsec / 100);
}

timespec FromFileTime(uint64_t fileTime) {
    const int64_t ticks = static_cast<int64_t>(fileTime) - kTicksFrom1601To1970;
    return {static_cast<time_t>(ticks / kTicksPerSecond), static_cast<long>(ticks % kTicksPerSecond * 100)};
}

// The kernel's locks of one open file exclude those of every other, in any process, and end with the process. Offsets
// below this bound carry region locks, those from it on the marks by which openers see each other's share modes.
constexpr uint64_t kEndOfRegions = uint64_t{1} << 62;

flock LockOf(short type, uint64_t begin, uint64_t end) {
    flock lock{};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    lock.l_start = static_cast<off_t>(begin);
    lock.l_len = static_cast<off_t>(end - begin);
    return lock;
}

int SetLock(int descriptor, short type, uint64_t begin, uint64_t end) {
    flock lock = LockOf(type, begin, end);
    return fcntl(descriptor, F_OFD_SETLK, &lock);
}

enum ShareMark { kReads, kWrites, kDeniesReading, kDeniesWriting };
constexpr int kOpposite = kReads ^ kDeniesReading;

uint32_t TakeShareMarks(int descriptor, Access access, Share share) {
    const auto shares = [share](Share what) { return (static_cast<int>(share) & static_cast<int>(what)) != 0; };
    const bool wanted[] = {true, access == Access::ReadWrite, !shares(Share::Read), !shares(Share::Write)};
    // First all marks, then the look at others: whoever comes at the same moment sees these or is seen.
    for (const int mark : {kReads, kWrites, kDeniesReading, kDeniesWriting}) {
        const uint64_t at = kEndOfRegions + static_cast<uint64_t>(mark);
        if (wanted[mark] && SetLock(descriptor, F_RDLCK, at, at + 1) != 0) return ErrorFrom(errno);
    }
    for (const int mark : {kReads, kWrites, kDeniesReading, kDeniesWriting}) {
        const uint64_t against = kEndOfRegions + static_cast<uint64_t>(mark ^ kOpposite);
        flock found = LockOf(F_WRLCK, against, against + 1);
        if (!wanted[mark]) continue;
        if (fcntl(descriptor, F_OFD_GETLK, &found) != 0) return ErrorFrom(errno);
        if (found.l_type != F_UNLCK) return kErrorSharingViolation;
    }
    return 0;
}

struct Region {
    uint64_t begin, end;
    LockMode mode;

    bool Overlaps(const Region& other) const { return begin < other.end && other.begin < end; }
    bool Excludes(const Region& other) const {
        return Overlaps(other) && (mode == LockMode::Exclusive || other.mode == LockMode::Exclusive);
    }
};

Region RegionOf(uint64_t offset, uint64_t length, LockMode mode) {
    const uint64_t begin = std::min(offset, kEndOfRegions);
    return {begin, begin + std::min(length, kEndOfRegions - begin), mode};
}

}  // namespace

void SetFileRoot(const std::string& nativeFolder) {
    const std::scoped_lock lock(Root().mutex);
    Root().folder = nativeFolder;
}

StuckDisk::StuckDisk() {
    const std::scoped_lock lock(TheDisk().mutex);
    TheDisk().isStuck = true;
}

StuckDisk::~StuckDisk() {
    {
        const std::scoped_lock lock(TheDisk().mutex);
        TheDisk().isStuck = false;
    }
    TheDisk().goesOn.notify_all();
}

uint32_t StuckDisk::Writers() const {
    const std::scoped_lock lock(TheDisk().mutex);
    return TheDisk().writers;
}

std::string NativePath(const std::u16string& path) {
    std::u16string below = path;
    std::ranges::replace(below, u'\\', u'/');
    if (below.size() >= 2 && below[1] == u':') {
        if (below[0] != u'C' && below[0] != u'c') return {};
        below.erase(0, 2);
    }
    const std::scoped_lock lock(Root().mutex);
    if (Root().folder.empty()) return {};
    try {
        return Root().folder + std::filesystem::path(u'/' + below).lexically_normal().string();
    } catch (const std::exception&) {  // not valid UTF-16
        return {};
    }
}

uint32_t CreateFolder(const std::u16string& path) {
    const std::string native = NativePath(path);
    if (native.empty()) return kErrorPathNotFound;
    for (size_t end = 0; end != std::string::npos;) {
        end = native.find('/', end + 1);
        if (mkdir(native.substr(0, end).c_str(), S_IRWXU) != 0 && errno != EEXIST) return ErrorFrom(errno);
    }
    return FolderExists(path) ? 0 : kErrorAlreadyExists;
}

bool FolderExists(const std::u16string& path) {
    std::error_code ignored;
    return std::filesystem::is_directory(NativePath(path), ignored);
}

std::vector<std::u16string> FilesIn(const std::u16string& folder) {
    std::vector<std::u16string> names;
    std::error_code error;
    for (std::filesystem::directory_iterator item(NativePath(folder), error), end; !error && item != end;
         item.increment(error)) {
        std::error_code gone;
        if (!std::filesystem::is_regular_file(item->symlink_status(gone))) continue;
        try {
            names.push_back(item->path().filename().u16string());
        } catch (const std::exception&) {  // a name that the platform can't have
        }
    }
    return names;
}

uint32_t RemoveFile(const std::u16string& path) {
    File file;
    if (const uint32_t error = file.Open(path, Access::Read, Share::None)) return error;
    return Result(unlink(NativePath(path).c_str()));
}

struct File::State {
    int descriptor;
    Access access;
    std::mutex mutex;
    std::vector<Region> regions{};

    ~State() { close(descriptor); }

    uint32_t TryLock(const Region& region) {
        const std::scoped_lock lock(mutex);
        if (std::ranges::any_of(regions, [&](const Region& held) { return held.Excludes(region); })) {
            return kErrorLockViolation;
        }
        const short type = region.mode == LockMode::Exclusive ? F_WRLCK : F_RDLCK;
        if (SetLock(descriptor, type, region.begin, region.end) != 0) return ErrorFrom(errno);
        regions.push_back(region);
        return 0;
    }

    uint32_t Unlock(const Region& region) {
        const std::scoped_lock lock(mutex);
        const auto found = std::ranges::find_if(
            regions, [&](const Region& held) { return held.begin == region.begin && held.end == region.end; });
        if (found == regions.end()) return kErrorNotLocked;
        regions.erase(found);
        // The kernel keeps one lock for shared regions that overlap: only what no other region covers is let go.
        for (uint64_t at = region.begin; at < region.end;) {
            uint64_t next = region.end;
            bool covered = false;
            for (const Region& held : regions) {
                covered = covered || (held.begin <= at && at < held.end);
                for (const uint64_t edge : {held.begin, held.end}) next = edge > at ? std::min(next, edge) : next;
            }
            if (!covered && SetLock(descriptor, F_UNLCK, at, next) != 0) return ErrorFrom(errno);
            at = next;
        }
        return 0;
    }
};

File::File() = default;
File::~File() = default;
File::File(File&& other) noexcept = default;
File& File::operator=(File&& other) noexcept = default;

uint32_t File::Open(const std::u16string& path, Access access, Share share) {
    Close();
    const std::string native = NativePath(path);
    if (native.empty()) return kErrorPathNotFound;
    while (true) {
        // Readers, too, open for writing where they may: an exclusive lock needs it.
        const int create = access == Access::ReadWrite ? O_CREAT : 0;
        int descriptor = open(native.c_str(), O_RDWR | O_CLOEXEC | create, S_IRUSR | S_IWUSR);
        if (descriptor < 0 && access == Access::Read && (errno == EACCES || errno == EROFS)) {
            descriptor = open(native.c_str(), O_RDONLY | O_CLOEXEC);
        }
        if (descriptor < 0) {
            const uint32_t error = ErrorFrom(errno);
            std::error_code ignored;
            const bool folderMissing = !std::filesystem::exists(std::filesystem::path(native).parent_path(), ignored);
            return error == kErrorFileNotFound && folderMissing ? kErrorPathNotFound : error;
        }
        auto state = std::make_unique<State>(descriptor, access);
        if (const uint32_t error = TakeShareMarks(descriptor, access, share)) return error;
        struct stat status;
        if (fstat(descriptor, &status) != 0) return ErrorFrom(errno);
        if (status.st_nlink == 0) continue;  // removed before the marks stood
        state_ = std::move(state);
        return 0;
    }
}

void File::Close() {
    state_.reset();
}

uint32_t File::Read(uint64_t offset, std::span<std::byte> out, size_t& transferred) const {
    transferred = 0;
    if (!IsOpen()) return kErrorInvalidHandle;
    while (transferred < out.size()) {
        const ssize_t count = pread(state_->descriptor, out.data() + transferred, out.size() - transferred,
                                    static_cast<off_t>(offset + transferred));
        if (count < 0) return ErrorFrom(errno);
        if (count == 0) break;
        transferred += static_cast<size_t>(count);
    }
    return 0;
}

std::optional<std::vector<std::byte>> File::ReadAll(size_t atMost) const {
    uint64_t size;
    if (Size(size) != 0 || size > atMost) return std::nullopt;
    std::vector<std::byte> contents(static_cast<size_t>(size));
    size_t transferred;
    if (Read(0, contents, transferred) != 0 || transferred != size) return std::nullopt;
    return contents;
}

uint32_t File::Write(uint64_t offset, std::span<const std::byte> data, size_t& transferred) const {
    transferred = 0;
    if (!IsOpen()) return kErrorInvalidHandle;
    if (state_->access == Access::Read) return kErrorAccessDenied;
    WaitForDisk();
    while (transferred < data.size()) {
        const ssize_t count = pwrite(state_->descriptor, data.data() + transferred, data.size() - transferred,
                                     static_cast<off_t>(offset + transferred));
        if (count < 0) return ErrorFrom(errno);
        transferred += static_cast<size_t>(count);
    }
    return 0;
}

namespace {

// One of the things that the kernel says of an open file.
template <class Value, class Choose>
uint32_t Query(int descriptor, Value& value, Choose choose) {
    struct stat status;
    if (fstat(descriptor, &status) != 0) return ErrorFrom(errno);
    value = static_cast<Value>(choose(status));
    return 0;
}

}  // namespace

uint32_t File::Size(uint64_t& size) const {
    if (!IsOpen()) return kErrorInvalidHandle;
    return Query(state_->descriptor, size, [](const struct stat& status) { return status.st_size; });
}

uint32_t File::SetSize(uint64_t size) const {
    if (!IsOpen()) return kErrorInvalidHandle;
    if (state_->access == Access::Read) return kErrorAccessDenied;
    return Result(ftruncate(state_->descriptor, static_cast<off_t>(size)));
}

uint32_t File::LastWriteTime(uint64_t& fileTime) const {
    if (!IsOpen()) return kErrorInvalidHandle;
    return Query(state_->descriptor, fileTime, [](const struct stat& status) { return ToFileTime(status.st_mtim); });
}

uint32_t File::LastAccessTime(uint64_t& fileTime) const {
    if (!IsOpen()) return kErrorInvalidHandle;
    return Query(state_->descriptor, fileTime, [](const struct stat& status) { return ToFileTime(status.st_atim); });
}

uint32_t File::SetLastWriteTime(uint64_t fileTime) const {
    if (!IsOpen()) return kErrorInvalidHandle;
    const timespec times[] = {{0, UTIME_OMIT}, FromFileTime(fileTime)};
    return Result(futimens(state_->descriptor, times));
}

uint32_t File::Lock(uint64_t offset, uint64_t length, LockMode mode, std::chrono::milliseconds patience) const {
    if (!IsOpen()) return kErrorInvalidHandle;
    const Region region = RegionOf(offset, length, mode);
    uint32_t error;
    PollUntil(SteadyClock::now() + patience, [&] {
        error = state_->TryLock(region);
        return error != kErrorLockViolation;
    });
    return error;
}

uint32_t File::Unlock(uint64_t offset, uint64_t length) const {
    if (!IsOpen()) return kErrorInvalidHandle;
    return state_->Unlock(RegionOf(offset, length, LockMode::Shared));
}

}  // namespace platform
