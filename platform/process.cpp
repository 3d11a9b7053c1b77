/*
 * Answers questions about the process: its ids and processors come from Linux, the rest from one
 * shared record that the setters overwrite. Read and Write reach a field through a member pointer
 * and hold the record's mutex for one copy or move. Getters therefore return copies that no later
 * setter changes, but two calls in a row may see different states.
 */
#include "platform/played/process.h"

#include <sched.h>
#include <unistd.h>

#include <map>
#include <mutex>

namespace platform {
namespace {

// What tests and hosts set about the process.
struct Identity {
    std::mutex mutex;
    std::filesystem::path executable;
    std::u16string userModelId;
    std::filesystem::path systemDirectory = "/usr/lib/i386-linux-gnu";
    uint8_t osMajorVersion = 10;
    bool localSystem = false;
    std::map<std::u16string, std::u16string> environment;
};

Identity& Self() {
    static Identity identity;
    return identity;
}

// The copy is made before the lock is released.
template <class Value>
Value Read(Value Identity::* member) {
    const std::scoped_lock lock(Self().mutex);
    return Self().*member;
}

// Both arguments determine Value, so their types must match exactly: an int for the uint8_t
// version would not compile.
template <class Value>
void Write(Value Identity::* member, Value value) {
    const std::scoped_lock lock(Self().mutex);
    Self().*member = std::move(value);
}

}  // namespace

uint32_t ProcessId() {
    return static_cast<uint32_t>(getpid());
}
uint32_t ThreadId() {
    return static_cast<uint32_t>(gettid());
}
uint32_t ProcessorCount() {
    cpu_set_t mayUse;
    // Counts the processors in the affinity mask: a process bound to 2 of 8 gets 2. On failure it
    // is 1, so callers never see zero.
    return sched_getaffinity(0, sizeof mayUse, &mayUse) == 0 ? static_cast<uint32_t>(CPU_COUNT(&mayUse)) : 1;
}

std::filesystem::path ExecutablePath() {
    auto set = Read(&Identity::executable);
    return set.empty() ? std::filesystem::read_symlink("/proc/self/exe") : set;
}
void SetExecutablePath(std::filesystem::path path) {
    Write(&Identity::executable, std::move(path));
}

std::u16string ApplicationUserModelId() {
    return Read(&Identity::userModelId);
}
void SetApplicationUserModelId(std::u16string id) {
    Write(&Identity::userModelId, std::move(id));
}

std::filesystem::path SystemDirectory() {
    return Read(&Identity::systemDirectory);
}
void SetSystemDirectory(std::filesystem::path path) {
    Write(&Identity::systemDirectory, std::move(path));
}

uint8_t OsMajorVersion() {
    return Read(&Identity::osMajorVersion);
}
void SetOsMajorVersion(uint8_t version) {
    Write(&Identity::osMajorVersion, version);
}

bool IsLocalSystem() {
    return Read(&Identity::localSystem);
}
void SetLocalSystem(bool value) {
    Write(&Identity::localSystem, value);
}

std::u16string EnvironmentVariable(const std::u16string& name) {
    const std::scoped_lock lock(Self().mutex);
    // Names must match in letter case too. A variable set to an empty text reads like one that is
    // not set.
    const auto found = Self().environment.find(name);
    return found == Self().environment.end() ? std::u16string() : found->second;
}
void SetEnvironmentVariable(const std::u16string& name, const std::u16string& value) {
    const std::scoped_lock lock(Self().mutex);
    Self().environment[name] = value;
}

}  // namespace platform
