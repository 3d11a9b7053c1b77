#include "driver/shadercache/file_lock.h"

#include <algorithm>

namespace Utils {

using std::chrono::milliseconds;

FileLockGuard::FileLockGuard(const platform::File& file, uint64_t offset, uint64_t length, FileLockMode mode)
    : FileLockGuard(file) {
    if (!TryLockRegion(offset, length, mode)) throw FileLockGuardException();
}

FileLockGuard::~FileLockGuard() {
    if (wholeFileLocked_) file_.Unlock(kWholeFile.offset, kWholeFile.length);
    for (const Region& region : regions_) file_.Unlock(region.offset, region.length);
}

bool FileLockGuard::LockWholeFile(milliseconds patience, FileLockMode mode) {
    const std::scoped_lock lock(mutex_);
    if (wholeFileLocked_ || !regions_.empty()) return false;
    wholeFileLocked_ = file_.Lock(kWholeFile.offset, kWholeFile.length, mode, patience) == 0;
    return wholeFileLocked_;
}

bool FileLockGuard::UnlockWholeFile() {
    const std::scoped_lock lock(mutex_);
    if (!wholeFileLocked_ || file_.Unlock(kWholeFile.offset, kWholeFile.length) != 0) return false;
    wholeFileLocked_ = false;
    return true;
}

bool FileLockGuard::TimedLockRegion(uint64_t offset, uint64_t length, milliseconds patience, FileLockMode mode) {
    const std::scoped_lock lock(mutex_);
    if (wholeFileLocked_ || file_.Lock(offset, length, mode, patience) != 0) return false;
    regions_.push_back({offset, length});
    return true;
}

bool FileLockGuard::UnlockRegion(uint64_t offset, uint64_t length) {
    const std::scoped_lock lock(mutex_);
    const auto held = std::ranges::find(regions_, Region{offset, length});
    if (held == regions_.end() || file_.Unlock(offset, length) != 0) return false;
    regions_.erase(held);
    return true;
}

std::future<bool> FileLockGuard::LockWholeFileAsync(milliseconds patience, FileLockMode mode) {
    return std::async(std::launch::async, [=, this] { return LockWholeFile(patience, mode); });
}

std::future<bool> FileLockGuard::LockRegionAsync(uint64_t offset, uint64_t length, milliseconds patience,
                                                 FileLockMode mode) {
    return std::async(std::launch::async, [=, this] { return TimedLockRegion(offset, length, patience, mode); });
}

}  // namespace Utils
