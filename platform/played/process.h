// A process that is somebody else, on another system.
#pragma once

#include "platform/process.h"

namespace platform {

// The process is this application until the path is empty.
void SetExecutablePath(std::filesystem::path path);
// And a packaged one until this is empty.
void SetApplicationUserModelId(std::u16string id);

void SetSystemDirectory(std::filesystem::path path);
void SetOsMajorVersion(uint8_t version);  // 10 until then
void SetLocalSystem(bool value);
void SetEnvironmentVariable(const std::u16string& name, const std::u16string& value);

}  // namespace platform
