// Where the files of the platform lie on the system that plays it, and how that may treat them.
#pragma once

#include "platform/file.h"

namespace platform {

// "C:\" and the folders below it lie under this root. Until there is one, there are no files.
void SetFileRoot(const std::string& nativeFolder);

// The native path of a path in the platform's form, without regard to whether it exists; empty when there can't be one.
std::string NativePath(const std::u16string& path);

// A disk that takes its time: as long as this lives, no write to a file ends.
class StuckDisk {
public:
    StuckDisk();
    ~StuckDisk();
    StuckDisk(const StuckDisk&) = delete;

    uint32_t Writers() const;  // that wait now
};

}  // namespace platform
