// A machine on which profile libraries are installed, and a process that they may know.
#pragma once

#include "host/companions/profile_library/installation.h"
#include "host/kernel/default_adapter.h"
#include "tests/platform/processes.h"
#include "tests/running_as.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

class ProfileMachine {
public:
    ProfileMachine() { host::TrustProfileLibraries("US, CA, Kalvo"); }
    ~ProfileMachine() { platform::ClearRegistry(); }
    ProfileMachine(const ProfileMachine&) = delete;

private:
    const RunningAs game_{"Game.exe"};
    const TestDrive drive_;
};

inline host::ProfileInstallation ForGame() {
    return {.application = "game"};
}
