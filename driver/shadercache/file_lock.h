// Locks on parts of a file that several processes use, let go by themselves.
#pragma once

#include "platform/file.h"

#include <chrono>
#include <cstdint>
#include <exception>
#include <future>
#include <mutex>
#include <vector>

namespace Utils {

using FileLockMode = platform::LockMode;

struct FileLockGuardException : std::exception {
    const char* what() const noexcept override { return "Failed to lock file region"; }
};

// Holds a whole file or any number of its regions, never both. Several threads may use one guard; while one waits for a
// lock, the others wait for it.
class FileLockGuard {
public:
    explicit FileLockGuard(const platform::File& file) : file_(file) {}
    FileLockGuard(const platform::File& file, uint64_t offset, uint64_t length,
                  FileLockMode mode);  // at once, or throws
    ~FileLockGuard();
    FileLockGuard(const FileLockGuard&) = delete;

    bool LockWholeFile(std::chrono::milliseconds patience, FileLockMode mode);
    bool UnlockWholeFile();

    bool TryLockRegion(uint64_t offset, uint64_t length, FileLockMode mode) {
        return TimedLockRegion(offset, length, {}, mode);
    }
    bool TimedLockRegion(uint64_t offset, uint64_t length, std::chrono::milliseconds patience, FileLockMode mode);
    bool UnlockRegion(uint64_t offset, uint64_t length);

    // Wait on a thread of their own. The future must go before the guard does; going, it waits for that thread.
    std::future<bool> LockWholeFileAsync(std::chrono::milliseconds patience, FileLockMode mode);
    std::future<bool> LockRegionAsync(uint64_t offset, uint64_t length, std::chrono::milliseconds patience,
                                      FileLockMode mode);

private:
    struct Region {
        uint64_t offset, length;
        friend bool operator==(const Region&, const Region&) = default;
    };
    static constexpr Region kWholeFile{0, ~uint64_t{0}};

    const platform::File& file_;
    std::mutex mutex_;
    bool wholeFileLocked_ = false;
    std::vector<Region> regions_;
};

}  // namespace Utils
