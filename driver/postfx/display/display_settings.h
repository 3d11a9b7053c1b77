// What the control panel says about post-processing for the display. It may change at any time.
#pragma once

#include "driver/common/exceptions.h"
#include "platform/registry_watch.h"

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <string_view>

namespace postfx {

inline constexpr char kDisplayKey[] = R"(SOFTWARE\KALVO\TOVX\DPP)";

// A number of that key. One of another size counts as missing.
std::optional<uint32_t> ReadNumber(const platform::RegistryKey& key, std::string_view name);

// The key, if the machine supports such post-processing, and for this process.
std::optional<platform::RegistryKey> DisplayKeyForProcess();

// What a device goes by. Read again after each change, on another thread.
template <class Settings>
class WatchedSettings {
public:
    using Read = std::function<Settings(const platform::RegistryKey&, const Settings& before)>;

    // They are first read once the watch stands: no change comes between. Where there is no memory for new ones, those
    // before hold until the next change.
    WatchedSettings(const platform::RegistryKey& key, const Read& read)
        : watch_(platform::Hive::LocalMachine, kDisplayKey, [this, key, read] { Try([&] { Refresh(key, read); }); }) {
        Refresh(key, read);
    }

    Settings Get() const {
        const std::scoped_lock lock(mutex_);
        return settings_;
    }

private:
    // Whoever draws asks for them with each picture, and doesn't wait for the registry.
    void Refresh(const platform::RegistryKey& key, const Read& read) {
        const std::scoped_lock reading(reading_);
        const Settings now = read(key, settings_);
        const std::scoped_lock lock(mutex_);
        settings_ = now;
    }

    std::mutex reading_;  // one after the other
    mutable std::mutex mutex_;
    Settings settings_{};
    platform::RegistryWatch watch_;  // the last to be made, and the first to end
};

}  // namespace postfx
