// Where the files of the platform lie on the system that plays it.
#pragma once

#include "platform/file.h"

namespace platform {

// "C:\" and the folders below it lie under this root. Until there is one, there are no files.
void SetFileRoot(const std::string& nativeFolder);

// The native path of a path in the platform's form, without regard to whether it exists; empty when there can't be one.
std::string NativePath(const std::u16string& path);

}  // namespace platform
