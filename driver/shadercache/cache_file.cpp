/*
 * Wraps the cache's file so that error codes become exceptions, and locks it for one holder at a
 * time. The lock notes the write time as it begins; Write and SetSize set a flag, and if that is
 * set, the end of the lock stamps the file with a later time. Comparing the noted time with the
 * remembered one tells a later holder whether what it knows of the contents still holds.
 */
#include "driver/shadercache/cache_file.h"

#include "driver/shadercache/cache_format.h"
#include "platform/clock.h"

#include <algorithm>
#include <filesystem>

namespace ShaderCache {
namespace {

template <class Exception = CacheFileException>
void Check(uint32_t error, const std::string& message) {
    if (error != 0) throw Exception(message);
}

}  // namespace

CacheFile::CacheFile(const std::u16string& path, platform::Access access) {
    // A process that tidies the folder excludes others from each file for a moment.
    uint32_t error;
    platform::PollUntil(platform::SteadyClock::now() + kFilePatience, [&] {
        error = file_.Open(path, access, platform::Share::ReadWrite);
        return error != platform::kErrorSharingViolation;
    });
    if (error == 0) return;
    const std::string message =
        "Error opening file: " + std::filesystem::path(path).string() + ", error code: " + std::to_string(error);
    if (error == platform::kErrorSharingViolation) throw CacheFileSharedOpeningFailedException(message);
    throw CacheFileOpeningFailedException(message);
}

uint64_t CacheFile::GetSize() const {
    uint64_t size;
    Check(file_.Size(size), "Failed getting file size.");
    return size;
}

void CacheFile::Read(uint64_t offset, std::span<std::byte> out) const {
    size_t transferred;
    Check<CacheFileReadFailedException>(file_.Read(offset, out, transferred), "Failed overlapped reading.");
    if (transferred != out.size()) throw CacheFileReadFailedException("Failed getting overlapped read result.");
}

void CacheFile::Write(uint64_t offset, std::span<const std::byte> data) {
    // Set before the attempt: a write that fails may have changed part of the file, and others
    // must notice that too.
    written_ = true;
    size_t transferred;
    Check<CacheFileWriteFailedException>(file_.Write(offset, data, transferred), "Failed to write the file.");
}

void CacheFile::SetSize(uint64_t size) {
    written_ = true;
    Check(file_.SetSize(size), "Failed setting end of file.");
}

CacheFileLock::CacheFileLock(CacheFile& file) : file_(file), threadLock_(file.mutex_), lock_(file.file_) {
    // After one wait in vain, later locks don't wait at all until one succeeds, so a file kept for
    // long costs a second once and not per command.
    const auto patience = file.keptByOthers_ ? std::chrono::milliseconds{0} : kFilePatience;
    file.keptByOthers_ = !lock_.LockWholeFile(patience, Utils::FileLockMode::Exclusive);
    if (file.keptByOthers_) throw ShaderCacheFileBackedException("Failed locking file.");
    file_.written_ = false;
    // An unknown time makes IsUnchanged answer false, so the file is read again.
    if (file_.file_.LastWriteTime(file_.timeAtLock_) != 0) file_.timeAtLock_ = CacheFile::kUnknown;
}

CacheFileLock::~CacheFileLock() {
    if (!file_.written_) return;
    // The time must grow even if the clock stands still or was set back: noted 500, clock 498,
    // stamp 501.
    const uint64_t time = std::max(platform::SystemFileTime(), file_.timeAtLock_ + 1);
    const bool timeSet = file_.file_.SetLastWriteTime(time) == 0;
    // Whoever began to write before he had read all that others wrote knows the file no better now.
    file_.knownTime_ = timeSet && file_.IsUnchanged() ? time : CacheFile::kUnknown;
}

}  // namespace ShaderCache
