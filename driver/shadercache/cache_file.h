// The cache's access to its file, which other processes use at the same time: under an exclusive lock of the whole
// file.
#pragma once

#include "driver/shadercache/file_lock.h"
#include "platform/file.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <span>
#include <stdexcept>
#include <string>

namespace ShaderCache {

struct CacheFileException : std::runtime_error {
    using runtime_error::runtime_error;
};
struct CacheFileOpeningFailedException : CacheFileException {
    using CacheFileException::CacheFileException;
};
struct CacheFileSharedOpeningFailedException : CacheFileException {  // somebody keeps the file to himself
    using CacheFileException::CacheFileException;
};
struct CacheFileReadFailedException : CacheFileException {
    using CacheFileException::CacheFileException;
};
struct CacheFileWriteFailedException : CacheFileException {
    using CacheFileException::CacheFileException;
};

// Nobody waits longer for a file that others use.
inline constexpr std::chrono::milliseconds kFilePatience{1000};

// Everything but opening it belongs under a CacheFileLock.
class CacheFile {
public:
    // An empty file comes into being where there is none, but not for a reader.
    explicit CacheFile(const std::u16string& path, platform::Access access = platform::Access::ReadWrite);

    uint64_t GetSize() const;
    void Read(uint64_t offset, std::span<std::byte> out) const;
    void Write(uint64_t offset, std::span<const std::byte> data);
    void SetSize(uint64_t size);

    // Whether the file is as this object remembers it: nobody else has written since.
    bool IsUnchanged() const { return knownTime_ != kUnknown && knownTime_ == timeAtLock_; }
    void RememberState() { knownTime_ = timeAtLock_; }
    void ForgetState() { knownTime_ = kUnknown; }

private:
    friend class CacheFileLock;
    static constexpr uint64_t kUnknown = 0;

    platform::File file_;
    std::mutex mutex_;               // threads of this process wait for each other however long that takes
    uint64_t knownTime_ = kUnknown;  // write times of the file
    uint64_t timeAtLock_ = kUnknown;
    bool written_ = false;       // since the lock was taken
    bool keptByOthers_ = false;  // for so long that nobody waits for it any more
};

// Holds the whole file. Whoever takes it next can tell by the write time that something was written, however soon
// after.
class CacheFileLock {
public:
    explicit CacheFileLock(CacheFile& file);  // throws when others keep the file for too long
    ~CacheFileLock();

private:
    CacheFile& file_;
    const std::scoped_lock<std::mutex> threadLock_;
    Utils::FileLockGuard lock_;
};

}  // namespace ShaderCache
