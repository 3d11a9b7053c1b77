// Files as the runtime's platform has them: UTF-16 paths, share modes and region locks that hold between processes.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace platform {

// Error numbers have the platform's values; 0 is success.
inline constexpr uint32_t kErrorFileNotFound = 2;
inline constexpr uint32_t kErrorPathNotFound = 3;
inline constexpr uint32_t kErrorAccessDenied = 5;
inline constexpr uint32_t kErrorInvalidHandle = 6;
inline constexpr uint32_t kErrorGeneralFailure = 31;
inline constexpr uint32_t kErrorSharingViolation = 32;
inline constexpr uint32_t kErrorLockViolation = 33;
inline constexpr uint32_t kErrorDiskFull = 112;
inline constexpr uint32_t kErrorNotLocked = 158;
inline constexpr uint32_t kErrorAlreadyExists = 183;

// Folders and files that the driver creates are accessible to their owner only.
uint32_t CreateFolder(const std::u16string& path);  // with all folders above it; an existing one is success
bool FolderExists(const std::u16string& path);
std::vector<std::u16string> FilesIn(const std::u16string& folder);  // names, without folders and links
uint32_t RemoveFile(const std::u16string& path);                    // a sharing violation while anybody has it open

enum class Access : uint8_t { Read, ReadWrite };
enum class Share : uint8_t { None = 0, Read = 1, Write = 2, ReadWrite = 3 };
enum class LockMode : uint8_t { Shared = 0, Exclusive = 1 };

class File {
public:
    File();
    ~File();
    File(File&& other) noexcept;
    File& operator=(File&& other) noexcept;

    // Opens the file, creating an empty one where there is none (not with Access::Read: then it must exist).
    // A share mode that conflicts with another opener, in any process, gives kErrorSharingViolation; two that exclude
    // each other and open at the same moment may both get it.
    uint32_t Open(const std::u16string& path, Access access, Share share);
    void Close();
    bool IsOpen() const { return state_ != nullptr; }

    // Transfers name their offset; `transferred` is short only at the end of the file.
    uint32_t Read(uint64_t offset, std::span<std::byte> out, size_t& transferred) const;
    uint32_t Write(uint64_t offset, std::span<const std::byte> data, size_t& transferred) const;

    // All that it holds. Nothing if that is more, or can't be read.
    std::optional<std::vector<std::byte>> ReadAll(size_t atMost) const;

    uint32_t Size(uint64_t& size) const;
    uint32_t SetSize(uint64_t size) const;
    uint32_t LastWriteTime(uint64_t& fileTime) const;  // 100 ns units since 1601
    uint32_t SetLastWriteTime(uint64_t fileTime) const;
    uint32_t LastAccessTime(uint64_t& fileTime) const;

    // Region locks belong to this object: a second taker is refused even in the same process or on the same object.
    // A lock with time 0 is refused at once with kErrorLockViolation; otherwise it waits on the platform's clock.
    uint32_t Lock(uint64_t offset, uint64_t length, LockMode mode, std::chrono::milliseconds patience) const;
    uint32_t Unlock(uint64_t offset, uint64_t length) const;  // exactly a region that was locked

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace platform
