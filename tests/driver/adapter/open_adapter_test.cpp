/*
 * Opens adapters through the driver's exported entries and checks what comes back, also when the
 * driver refuses. OpenCall holds the kernel, the callbacks and the tables of one call, so a test
 * can change one of them first and look at the rest afterwards. OtherLibrary swaps the system
 * directory for a while to control which layout library is found. The last test opens both
 * families again and again while a second thread switches a tracing session on and off.
 */
#include "companions/surface_layout.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/loaded_modules.h"
#include "platform/played/process.h"
#include "tests/device_test.h"
#include "tests/driver/event_providers.h"

#include <filesystem>
#include <thread>

namespace {

// An open that the test makes itself, to see what a refusal leaves behind.
struct OpenCall {
    explicit OpenCall(const AdapterInfo& info) : kernel(info) {}

    // Fills the arguments from this object's own members, so changes to callbacks or arguments
    // must come before the call. The result is the entry's own, not checked here.
    HRESULT Call(const char* entry = "_OpenAdapter10_2@4") {
        arguments.hRTAdapter = kernel.Handle();
        arguments.pAdapterCallbacks = &callbacks;
        arguments.pAdapterFuncs = &functions;
        return host::DriverModule().Find<PfnOpenAdapter>(entry)(&arguments);
    }
    // Both start out zeroed, so a handle or a close function that is set must come from the
    // driver.
    bool LeftNothing() const { return !arguments.hAdapter.pDrvPrivate && !functions.pfnCloseAdapter; }

    host::Kernel kernel;
    D3DDDI_ADAPTERCALLBACKS callbacks = host::Kernel::kAdapterCallbacks;
    D3D10_2DDI_ADAPTERFUNCS functions{};
    D3D10DDIARG_OPENADAPTER arguments{};
};

class OpenAdapter : public testing::TestWithParam<Family> {};
ON_BOTH_FAMILIES(OpenAdapter);

TEST_P(OpenAdapter, LeavesNothingWhenItRefuses) {
    OpenCall unanswered(host::DefaultAdapterInfo(GetParam()));
    unanswered.callbacks.pfnQueryAdapterInfoCb = [](RuntimeHandle, const D3DDDICB_QUERYADAPTERINFO*)
                                                     DDI_CALL { return E_PENDING; };
    EXPECT_EQ(unanswered.Call(), E_PENDING);
    EXPECT_TRUE(unanswered.LeftNothing());

    AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    info.Set(adapter_info::kRenderCoreFamily, 13);
    OpenCall unknownFamily(info);
    EXPECT_EQ(unknownFamily.Call(), E_FAIL);
    EXPECT_TRUE(unknownFamily.LeftNothing());
}

// The older entry names the interface that the runtime wants.
TEST(OlderEntry, TakesWhatTheAdapterOffers) {
    using namespace adapter_info;
    // 0xA0001 is taken at version 0x40000, and 0x3FFFF is one too low. 0xB000A is offered by
    // either of two bits, while 0xB0020 is refused here even with the highest level listed.
    const struct {
        UINT interface, version;
        AdapterBit offered;
        HRESULT result;
    } cases[] = {
        {0xA0001, 0x4'0000, kPipelineLevel10, S_OK},     {0xA0001, 0x3'FFFF, kPipelineLevel10, E_FAIL},
        {0xA000A, 0x1'0000, kPipelineLevel10_1, S_OK},   {0xA000A, 0x1'0000, kPipelineLevel10, E_FAIL},
        {0xB000A, 0x2'0000, kInterfaceB000A, S_OK},      {0xB000A, 0x2'0000, kPipelineLevel11, S_OK},
        {0xB000F, 0x0'0000, kPipelineLevel11_1, S_OK},   {0xB000F, 0x9'0000, kPipelineLevel11, E_FAIL},
        {0xB0020, 0x9'0000, kPipelineLevel11_1, E_FAIL},
    };
    for (const auto& [interface, version, offered, result] : cases) {
        SCOPED_TRACE(testing::Message() << std::hex << interface << " version " << version);
        // Starts from blank information instead of the default, so that the one bit under test
        // decides what is offered.
        AdapterInfo info;
        info.Set(kRenderCoreFamily, static_cast<uint32_t>(Family::Kin9));
        info.Set(kLibrariesBesideDriver);
        info.Set(offered);
        OpenCall open(info);
        open.arguments.Interface = interface;
        open.arguments.Version = version;
        ASSERT_EQ(open.Call("_OpenAdapter10@4"), result);
        EXPECT_FALSE(open.functions.pfnGetSupportedVersions) << "its table has three entries";
        if (result == S_OK) open.functions.pfnCloseAdapter(open.arguments.hAdapter);
    }
}

// Puts another file in the place of the surface-layout library, in a system directory of its own. Its name is new each
// time: a library that is still loaded would be found by an old one.
class OtherLibrary {
public:
    explicit OtherLibrary(const std::filesystem::path& file) {
        std::filesystem::create_directory(folder_);
        if (!file.empty()) std::filesystem::create_symlink(file, folder_ / kSurfaceLayoutLibrary);
        platform::SetSystemDirectory(folder_);
    }
    // The old directory comes back before the folder goes, so that the platform does not name a
    // directory that is gone.
    ~OtherLibrary() {
        platform::SetSystemDirectory(systemDirectory_);
        std::filesystem::remove_all(folder_);
    }

private:
    const std::filesystem::path systemDirectory_ = platform::SystemDirectory();
    static inline int number_ = 0;
    const std::filesystem::path folder_ =
        std::filesystem::temp_directory_path() /
        ("libraries" + std::to_string(platform::ProcessId()) + "." + std::to_string(++number_));
};

TEST_P(OpenAdapter, TakesTheLayoutLibraryFromKnownPlacesOnly) {
    const auto folder = platform::ExecutablePath().parent_path();
    AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    // Without this bit the driver looks in the system directory, which each case replaces.
    info.Set(adapter_info::kLibrariesBesideDriver, false);
    const bool wasLoaded = platform::IsModuleLoaded(kSurfaceLayoutLibrary);  // by an earlier test, for itself
    const struct {
        const char* what;
        std::filesystem::path file;
        HRESULT result;
    } cases[] = {
        {"the library", folder / kSurfaceLayoutLibrary, S_OK},
        {"no file", {}, E_OUTOFMEMORY},
        {"a library without the entries", "/usr/lib/i386-linux-gnu/libpng16.so.16", E_OUTOFMEMORY},
    };
    for (const auto& [what, file, result] : cases) {
        SCOPED_TRACE(what);
        const OtherLibrary other(file);
        OpenCall open(info);
        ASSERT_EQ(open.Call(), result);
        if (result == S_OK) open.functions.pfnCloseAdapter(open.arguments.hAdapter);
        // Closing takes the handle by value and leaves this object's copy and table as they were,
        // so after a success LeftNothing is false even though the adapter is closed.
        EXPECT_EQ(open.LeftNothing(), result != S_OK);
        EXPECT_EQ(platform::IsModuleLoaded(kSurfaceLayoutLibrary), wasLoaded);
    }
}

// Both cores serve one process, and sessions may ask for the adapters' objects while these come and go.
TEST(OpenAdapters, ServeBothFamiliesAtOnceWhileSessionsListen) {
    std::atomic<bool> done = false;
    std::thread session([&] {
        while (!done) {
            platform::EnableProvider(kTrackedObjects, 0, ~uint64_t{0});
            platform::CaptureProviderState(kTrackedObjects);
            platform::DisableProvider(kTrackedObjects);
        }
    });
    const auto deviceSize = [](const host::Adapter& adapter) {
        const D3D10DDIARG_CALCPRIVATEDEVICESIZE arguments{};
        return adapter.Functions().pfnCalcPrivateDeviceSize(adapter.Handle(), &arguments);
    };
    // The sizes tell the cores apart: if one adapter got the other's functions, the smaller Kin9
    // device would no longer compare below the Kin11 one.
    for (int i = 0; i < 50; ++i) {
        const host::Adapter kin9(Family::Kin9), kin11(Family::Kin11);
        EXPECT_LT(deviceSize(kin9), deviceSize(kin11));
    }
    done = true;
    session.join();
}

}  // namespace
