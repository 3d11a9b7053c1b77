// The plug-in draws each picture once more, with tables and constants that fit its colours to the display. It is the
// maker's library, or one that the driver plays itself (color_tables.h).
//
// A library has to fulfil this (companions/display_plug_in.h has its interface):
//   - It lies at kDisplayPlugInFile, has 8 MiB at most, and beside it lies what the maker has signed of it: all that
//     no signing tool writes later. The machine says with which key (plug_in_file.h).
//   - It exports DPPPlugin_Initialize, which answers 0, and DPPPlugin_Uninitialize.
//   - It describes a first frame for each device, and answers 0. By then the output has a pixel shader in its
//     container: this gets the picture's coordinates, the picture in slot 0, and the tables behind it.
//   - Before anything is drawn it gives constants. Tables, up to three, have texels of 4 bytes, and none goes without.
//   - What it points to stays until it describes another frame for the device. It is called by one device at a time.
//
// It gets to work where the product has such displays (products.h), and the control panel supports it for the process
// (DisplayKeyForProcess).
#pragma once

#include "companions/display_plug_in.h"
#include "driver/postfx/display/display_processing.h"
#include "driver/postfx/display/user_count.h"
#include "platform/module.h"
#include "platform/registry.h"

namespace postfx {

// What the driver's own plug-in does, by the numbers of the control panel. The library has kind 0.
enum class PlugInKind : uint32_t { Library = 0, LookUp = 1, Filter = 2, FilterAndLookUp = 3 };

class PlugIn : public DisplayProcessing, public std::enable_shared_from_this<PlugIn> {
public:
    // Null where there is none for the process.
    static std::shared_ptr<PlugIn> Find(const AdapterInfo& info);

    std::unique_ptr<Effect> MakeEffect(Device& device, const Runtime& runtime) override;

    bool IsLibrary() const { return kind_ == PlugInKind::Library; }
    bool LooksUp() const { return kind_ == PlugInKind::LookUp || kind_ == PlugInKind::FilterAndLookUp; }
    bool Filters() const { return kind_ == PlugInKind::Filter || kind_ == PlugInKind::FilterAndLookUp; }
    const platform::RegistryKey& Settings() const { return settings_; }

    // Which table a display gets; nothing if it is left alone.
    std::optional<uint32_t> TableOf(uint32_t displayTarget);

    // The plug-in is initialised while there are devices with it. It is called by one of them at a time, and what it
    // has written may be read as long.
    class User {
    public:
        explicit User(std::shared_ptr<PlugIn> plugIn);
        ~User();
        User(const User&) = delete;

        bool IsReady() const { return isReady_; }
        PlugIn& Of() const { return *plugIn_; }

        std::unique_lock<std::mutex> Lock() const { return plugIn_->users_.Lock(); }
        bool DescribeFrame(const PlugInParameters& parameters);  // while it is locked
        PlugInOutput& Output() { return output_; }

    private:
        const std::shared_ptr<PlugIn> plugIn_;
        PlugInOutput output_{};
        const bool isReady_;
    };

private:
    PlugIn(PlugInKind kind, uint32_t product, platform::RegistryKey settings);
    bool Initialize();
    bool DescribeFirst(PlugInOutput& output) const;
    void End(PlugInOutput& output);

    const PlugInKind kind_;
    const uint32_t product_;
    const platform::RegistryKey settings_;

    UserCount users_;
    platform::Module library_;
    PfnPlugInUninitialize uninitialize_ = nullptr;
    PlugInInterface interface_{};
};

}  // namespace postfx
