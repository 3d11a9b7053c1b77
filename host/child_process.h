// Work in another process: beside this one, and with settings of its own.
#pragma once

#include <sys/wait.h>
#include <unistd.h>

#include <functional>
#include <utility>

namespace host {

// Runs a function. Start it before this process opens files: a child keeps them open.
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
    // The signal that killed it, or 0.
    int KilledBy() {
        Wait();
        return WIFSIGNALED(status_) ? WTERMSIG(status_) : 0;
    }

private:
    pid_t id_;
    int status_ = -1;
};

}  // namespace host
