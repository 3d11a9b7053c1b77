// The process is another application while one of these lives.
#pragma once

#include "platform/played/process.h"

#include <string_view>
#include <utility>

class RunningAs {
public:
    explicit RunningAs(std::string_view file) {
        platform::SetExecutablePath(std::filesystem::path("/applications") / file);
    }
    ~RunningAs() { platform::SetExecutablePath({}); }
    RunningAs(const RunningAs&) = delete;
};

class PackagedAs {
public:
    explicit PackagedAs(std::u16string id) : before_(platform::ApplicationUserModelId()) {
        platform::SetApplicationUserModelId(std::move(id));
    }
    ~PackagedAs() { platform::SetApplicationUserModelId(before_); }
    PackagedAs(const PackagedAs&) = delete;

private:
    std::u16string before_;
};
