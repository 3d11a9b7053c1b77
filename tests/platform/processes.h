// Other processes and a drive of their own, for tests of what processes share.
#pragma once

#include "host/child_process.h"
#include "platform/played/file.h"

#include <filesystem>
#include <string>

// "C:\" for one test.
class TestDrive {
public:
    TestDrive() {
        std::string folder = (std::filesystem::temp_directory_path() / "drive-XXXXXX").string();
        folder_ = mkdtemp(folder.data());
        platform::SetFileRoot(folder_.string());
    }
    ~TestDrive() {
        platform::SetFileRoot({});
        std::filesystem::remove_all(folder_);
    }
    TestDrive(const TestDrive&) = delete;

private:
    std::filesystem::path folder_;
};

inline bool InAnotherProcess(const std::function<bool()>& body) {
    return host::ChildProcess(body).Wait();
}
