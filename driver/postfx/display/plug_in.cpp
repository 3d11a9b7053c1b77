/*
 * Decides whether the process gets a plug-in, and runs it for the devices that use it. Find
 * chooses between the installed library and the driver's own tables; MakeEffect then gives a
 * device its ColorPass, whose User joins the count of users. Initialize, the first frame and End
 * are handed to that count as callbacks, so devices share one interface and one module, while each
 * has its own output. Later calls into the plug-in need the count's lock: TableOf takes it itself,
 * DescribeFrame expects it of its caller.
 */
#include "driver/postfx/display/plug_in.h"

#include "driver/common/exceptions.h"
#include "driver/postfx/display/color_pass.h"
#include "driver/postfx/display/color_tables.h"
#include "driver/postfx/display/display_settings.h"
#include "driver/postfx/display/plug_in_file.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/file.h"

namespace postfx {
namespace {

constexpr char16_t kColorTableFile[] = uR"(C:\Windows\Kalvo\DPP\CustomLUT.bin)";

bool HasTables(const platform::RegistryKey& settings) {
    platform::File file;
    return settings.Find("LutData") || file.Open(kColorTableFile, platform::Access::Read, platform::Share::Read) == 0;
}

PlugInGuid WorkOf(PlugInKind kind) {
    if (kind == PlugInKind::Filter) return kFilterWork;
    return kind == PlugInKind::FilterAndLookUp ? kFilterAndLookUpWork : kLookUpWork;
}

uint32_t DisplayKindOf(uint32_t product) {
    switch (product) {
        case 14:
            return 2;
        case 16:
            return 3;
        case 18:
            return 4;
        default:
            return 0;
    }
}

}  // namespace

std::shared_ptr<PlugIn> PlugIn::Find(const AdapterInfo& info) {
    auto settings = DisplayKeyForProcess();
    if (!settings) return nullptr;
    // An installed library comes before whatever the registry asks for. Without one, a missing
    // number gives kind 0 too, which then means that there is no plug-in.
    const auto kind = PlugInKind(IsPlugInInstalled() ? 0 : ReadNumber(*settings, "SupportedCustomLUT").value_or(0));
    const bool isThere =
        IsPlugInInstalled() || kind == PlugInKind::Filter || (kind != PlugInKind::Library && HasTables(*settings));
    if (!isThere) return nullptr;
    return std::shared_ptr<PlugIn>(new PlugIn(kind, info.Get(adapter_info::kProductFamily), *std::move(settings)));
}

PlugIn::PlugIn(PlugInKind kind, uint32_t product, platform::RegistryKey settings)
    : kind_(kind), product_(product), settings_(std::move(settings)) {}

bool PlugIn::Initialize() {
    PfnPlugInInitialize initialize = InitializeColorTables;
    uninitialize_ = ReleaseColorTables;
    if (IsLibrary()) {
        library_ = LoadPlugIn();
        initialize = library_.Find<PfnPlugInInitialize>("DPPPlugin_Initialize");
        uninitialize_ = library_.Find<PfnPlugInUninitialize>("DPPPlugin_Uninitialize");
    }
    interface_ = {.tag = kPlugInTag, .displayKind = DisplayKindOf(product_), .work = WorkOf(kind_), .gamma = 2.2f};
    return initialize && uninitialize_ && initialize(&interface_) == 0;
}

std::optional<uint32_t> PlugIn::TableOf(uint32_t displayTarget) {
    const auto lock = users_.Lock();
    if (IsLibrary()) return 1;
    const int32_t table = interface_.pfnTarget ? interface_.pfnTarget(displayTarget, 0, 0) : -1;
    return table < 0 ? std::nullopt : std::optional<uint32_t>(table);
}

// --- users ---------------------------------------------------------------------------------------------------------

bool PlugIn::DescribeFirst(PlugInOutput& output) const {
    // The driver's own plug-in starts with zeros; FilterConstants answers a size of zero with
    // zeros.
    const PlugInParameters first = IsLibrary() ? PlugInParameters{{100, 300, 6500, 100}, 0, 0, 1} : PlugInParameters{};
    return !interface_.pfnFrame || interface_.pfnFrame(1, first, &output, 0) == 0;
}

void PlugIn::End(PlugInOutput& output) {
    // The function may lie in the library, so the module goes only after the call.
    Try([&] { uninitialize_(&output); });
    library_ = {};
}

// isReady_ is declared after plugIn_ and output_, and so made last: its callbacks use both.
PlugIn::User::User(std::shared_ptr<PlugIn> plugIn)
    : plugIn_(std::move(plugIn)),
      isReady_(plugIn_->users_.Join([&] { return plugIn_->Initialize(); },
                                    [&] { return plugIn_->DescribeFirst(output_); }, [&] { plugIn_->End(output_); })) {}

PlugIn::User::~User() {
    if (isReady_) plugIn_->users_.Leave([&] { plugIn_->End(output_); });
}

bool PlugIn::User::DescribeFrame(const PlugInParameters& parameters) {
    // With 0 for a later frame, the driver's own plug-in loads tables again only if the output's
    // flag says so.
    const PfnPlugInFrame describe = plugIn_->interface_.pfnFrame;
    return !describe || describe(0, parameters, &output_, 0) == 0;
}

std::unique_ptr<Effect> PlugIn::MakeEffect(Device& device, const Runtime& runtime) {
    // shared_from_this works because Find puts the plug-in into a shared pointer. An effect that
    // isn't ready ends here, and its User with it.
    auto effect = std::make_unique<ColorPass>(device, runtime, shared_from_this());
    return effect->IsReady() ? std::move(effect) : nullptr;
}

}  // namespace postfx
