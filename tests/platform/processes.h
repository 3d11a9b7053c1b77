// Other processes and a drive of their own, for tests of what processes share.
#pragma once

#include "platform/played/file.h"

#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <string>
#include <utility>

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

// Runs a function in a process of its own. Start it before this process opens files: a child keeps them open.
class ChildProcess {
public:
    explicit ChildProcess(const std::function<bool()>& body) : id_(fork()) {
        if (id_ == 0) _exit(body() ? 0 : 1);
    }
    ~ChildProcess() { Wait(); }
    ChildProcess(const ChildProcess&) = delete;

    // Whether the function returned true; false also when the process died.
    bool Wait() {
        if (id_ > 0) waitpid(std::exchange(id_, 0), &status_, 0);
        return status_ == 0;
    }
    bool WasKilled() {
        Wait();
        return WIFSIGNALED(status_);
    }

private:
    pid_t id_;
    int status_ = -1;
};

inline bool InAnotherProcess(const std::function<bool()>& body) {
    return ChildProcess(body).Wait();
}
