/*
 * Loads companion libraries by full path and opens a client of the surface-layout one.
 * OpenLayoutClient gets the module from LoadCompanion, looks up both entries and fills the init
 * record from the adapter info. Client and module leave together, because the deleter needs the
 * library's code.
 */
#include "driver/adapter/companion_libraries.h"

#include "kernel_driver/adapter_fields.h"
#include "platform/loaded_modules.h"
#include "platform/process.h"

platform::Module LoadCompanion(const AdapterInfo& info, std::string_view fileName) {
    if (info.Has(adapter_info::kLibrariesBesideDriver)) {
        // Only its address counts: it lies in this module, so the path found is the driver's own
        // and not the executable's.
        static const char inThisModule = 0;
        auto library = platform::Module::Load(platform::ModulePathOf(&inThisModule).replace_filename(fileName));
        if (library) return library;
    }
    return platform::Module::Load(platform::SystemDirectory() / fileName);
}

LayoutClient OpenLayoutClient(const AdapterInfo& info) {
    platform::Module library = LoadCompanion(info, kSurfaceLayoutLibrary);
    const auto initialize = library.Find<PfnInitializePml>(kInitializePml);
    const auto destroy = library.Find<PfnPmlAdapterDestroy>(kPmlAdapterDestroy);
    // Checked before a client exists, since without destroy it could never be given back.
    if (!initialize || !destroy) return {};

    const SurfaceLayoutInit init{
        .platformRecord = info.Get(adapter_info::kPlatformRecord),
        .featureTable = info.At(adapter_info::kFeatureTable),
        .workaroundTable = info.At(adapter_info::kWorkaroundTable),
        .systemInfo = info.At(adapter_info::kSystemInfo),
        .busDeviceFunction = info.Get(adapter_info::kBusDeviceFunction),
        .reserved64 = 0,
        .driverKeyPath = info.At(adapter_info::kDriverKeyPath)->data(),
        .clientKind = kLayoutClientDirect3D,
    };
    SurfaceLayoutClient* client = nullptr;
    initialize(&init, &client);
    // If client is still null, the result is null and destroy is not called.
    return {client, {std::move(library), destroy}};
}
