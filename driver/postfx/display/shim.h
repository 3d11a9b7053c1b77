// The shim library writes a post-processed picture into a surface beside the application's, which is shown instead.
#pragma once

#include "companions/display_shim.h"
#include "driver/postfx/display/display_processing.h"
#include "driver/postfx/display/user_count.h"
#include "platform/module.h"
#include "platform/registry.h"

namespace postfx {

struct ShimFunctions {
#define SHIM_FUNCTION(name, result, arguments) result(DDI_CALL* pfn##name) arguments = nullptr;
    SHIM_FUNCTIONS(SHIM_FUNCTION)
#undef SHIM_FUNCTION
};

class Shim : public DisplayProcessing, public std::enable_shared_from_this<Shim> {
public:
    // Null where the library isn't there or has nothing for the process.
    static std::shared_ptr<Shim> Find(const AdapterInfo& info);

    std::unique_ptr<Effect> MakeEffect(Device& device, const Runtime& runtime) override;

    // The library is initialised while there are devices with it.
    class User {
    public:
        explicit User(std::shared_ptr<Shim> shim);
        ~User();
        User(const User&) = delete;

        bool IsReady() const { return isReady_; }
        const ShimFunctions& Functions() const { return shim_->functions_; }
        const platform::RegistryKey& Settings() const { return shim_->settings_; }

    private:
        const std::shared_ptr<Shim> shim_;
        const bool isReady_;
    };

private:
    Shim(platform::Module library, platform::RegistryKey settings);
    bool Begin();

    const platform::Module library_;
    const platform::RegistryKey settings_;
    ShimFunctions functions_;
    bool areComplete_ = true;
    UserCount users_;
};

}  // namespace postfx
