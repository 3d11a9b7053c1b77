/*
 * Puts the profile layer in front of a played next layer, so that tests can see what it passes on.
 * The constructor gives the adapter the played functions, installs the profile layer over them and
 * creates a device through it. That creation reaches NextLayer::CreateDevice, which fills the
 * function tables with functions that note their name and arguments. Calls to the runtime's
 * callbacks are noted in the same list, so their order among the device calls is kept. The notes
 * go to the device that was made last, found through one global pointer.
 */
#include "tests/driver/layers/profile/profiled_device.h"

#include "driver/layers/profile/features.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/running_as.h"

#include <bit>
#include <cstring>
#include <type_traits>

namespace {

// The noted functions are static and get nothing that leads to the test's object, so they find it
// here.
ProfiledDevice* current;  // the one that was made last

// The file name holds only while process lives, so the profile is looked up in here and returned
// by value.
Profile ProfileOf(std::string_view file) {
    const RunningAs process(file);
    Adapter adapter;
    adapter.info.Set(adapter_info::kProductFamily, 18);
    return ProfileFor(adapter);
}

}  // namespace

struct NextLayer {
    // Keeps a view of the name, not a copy, so the text has to outlive the note.
    static void Note(std::string_view function, std::vector<uint32_t> words) {
        if (current) current->calls_.push_back({function, std::move(words)});
    }

    template <class Argument>
    static uint32_t WordOf(Argument argument) {
        // Four-byte arguments keep their bits: 1.0f is noted as 0x3F800000. Others, such as a
        // one-byte stencil value, are converted. Handles and pointers take the first way, which
        // needs pointers of four bytes.
        if constexpr (sizeof(Argument) == sizeof(uint32_t))
            return std::bit_cast<uint32_t>(argument);
        else
            return static_cast<uint32_t>(argument);
    }

    // Handles of objects to be made come before the runtime's own.
    template <class First, class... Others>
    static void MakeObject(First first, Others... others) {
        // Goes through the arguments up to the first handle with driver memory, passing over
        // descriptions in front of it.
        if constexpr (requires { first.pDrvPrivate; }) {
            // Some address that is not null marks the object as made. A test that plays a failed
            // creation writes null there instead.
            if (first.pDrvPrivate) *static_cast<const void**>(first.pDrvPrivate) = &current;
        } else if constexpr (sizeof...(Others) != 0) {
            MakeObject(others...);
        }
    }

    template <uint32_t slot, class Function>
    struct Noted;
    // Splits the type of a table entry into result and arguments, so that each slot gets a
    // function of exactly its signature that knows its own name.
    template <uint32_t slot, class Result, class... Arguments>
    struct Noted<slot, Result(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...)> {
        static Result DDI_CALL Call(D3D10DDI_HDEVICE, Arguments... arguments) {
            const std::string_view name = kDeviceFunctions[slot].name.substr(3);
            // Questions for sizes are answered before anything is noted, so tests never see them
            // among the calls.
            if constexpr (std::is_same_v<Result, SIZE_T>) return ProfiledDevice::kNextBytes;
            if constexpr (sizeof...(Arguments) > 2)
                if (name.starts_with("Create")) MakeObject(arguments...);
            Note(name, {WordOf(arguments)...});
            // Zero or nothing, which is S_OK where an HRESULT is returned.
            return Result();
        }
    };

    template <uint32_t slot, class Record>
    struct NotedDxgi {
        static HRESULT DDI_CALL Call(Record*) {
            Note(kDxgiFunctions[slot].name.substr(3), {});
            return S_OK;
        }
    };

    template <uint32_t index, class Function>
    struct NotedCallback;
    template <uint32_t index, class Result, class... Arguments>
    struct NotedCallback<index, Result(DDI_CALL*)(RuntimeHandle, Arguments...)> {
        static Result DDI_CALL Call(RuntimeHandle handle, Arguments... arguments) {
            // Callbacks share one name and are told apart by the first word, their index. The
            // runtime's handle and the arguments follow.
            Note("callback", {index, WordOf(handle), WordOf(arguments)...});
            return Result();
        }
    };

    // Stores its results in current, which therefore has to be set before a device is created. The
    // callbacks are copied, since the table behind the pointer need not outlive this call.
    static HRESULT DDI_CALL CreateDevice(D3D10DDI_HADAPTER, D3D11DDIARG_CREATEDEVICE* arguments) {
#define DEVICE_FUNCTION(slot, name, ...) \
    arguments->p11DeviceFuncs->pfn##name = Noted<slot, decltype(D3D11DDI_DEVICEFUNCS::pfn##name)>::Call;
#include "ddi/device_functions.def"
// Entries without a record type are left as they were.
#define DXGI_FUNCTION(slot, name, recorded, loss, record) \
    if constexpr (!std::is_void_v<record>)                \
        arguments->DXGIBaseDDI.pDXGIDDIBaseFunctions->pfn##name = NotedDxgi<slot, record>::Call;
        DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION
        current->callbacks = *arguments->p11UMCallbacks;
        current->hCoreLayer = arguments->hRTCoreLayer;
        return S_OK;
    }
    static SIZE_T DDI_CALL DeviceSize(D3D10DDI_HADAPTER, const D3D10DDIARG_CALCPRIVATEDEVICESIZE*) {
        return ProfiledDevice::kNextBytes;
    }

    static D3D11DDI_CORELAYER_DEVICECALLBACKS Runtime() {
        D3D11DDI_CORELAYER_DEVICECALLBACKS noted;
#define CALLBACK(index, name, ...) \
    noted.pfn##name##Cb = NotedCallback<index, decltype(D3D11DDI_CORELAYER_DEVICECALLBACKS::pfn##name##Cb)>::Call;
        CORELAYER_CALLBACKS(CALLBACK, CALLBACK, CALLBACK)
#undef CALLBACK
        return noted;
    }
};

ProfiledDevice::ProfiledDevice(std::string_view file) : ProfiledDevice(ProfileOf(file)) {}

ProfiledDevice::ProfiledDevice(const Profile& profile, uint32_t interfaceVersion) {
    // Has to come first: the creation below writes the callbacks through this pointer.
    current = this;
    D3D10_2DDI_ADAPTERFUNCS adapterFunctions{};
    adapterFunctions.pfnCalcPrivateDeviceSize = NextLayer::DeviceSize;
    adapterFunctions.pfnCreateDevice = NextLayer::CreateDevice;
    // The layer's entry keeps the played functions as those behind it. The local table goes to the
    // installation and is what the device is sized and created through afterwards.
    adapter_.layers[static_cast<size_t>(Layer::Profile)] = adapterFunctions;
    InstallProfileLayer(adapter_, adapterFunctions);
    // Set after the installation, so that the given profile holds whatever was chosen there, and
    // before the device is made from it.
    adapter_.profile = profile;

    const D3D10DDIARG_CALCPRIVATEDEVICESIZE size{interfaceVersion, 0, 0};
    // The division rounds down, so one more element covers the rest: with elements of 16 bytes,
    // 100 bytes give 6 + 1 = 7. The element type gives the alignment.
    memory_.resize(adapterFunctions.pfnCalcPrivateDeviceSize({&adapter_}, &size) / sizeof(std::max_align_t) + 1);
    hDevice = {memory_.data()};
    // The resize has zeroed the memory. A word that is not null shows whether the creation sets it
    // itself.
    LayerWordsOf(hDevice).metrics = reinterpret_cast<MetricsDevice*>(this);  // whatever the memory held
    const D3DDDI_DEVICECALLBACKS kernel{};
    const D3D11DDI_CORELAYER_DEVICECALLBACKS runtime = NextLayer::Runtime();
    const DXGI_DDI_BASE_CALLBACKS dxgi{};
    D3D11DDIARG_CREATEDEVICE creation{.hRTDevice = this,
                                      .Interface = interfaceVersion,
                                      .pKTCallbacks = &kernel,
                                      .p11DeviceFuncs = &functions,
                                      .hDrvDevice = hDevice,
                                      .DXGIBaseDDI = {&dxgi, &dxgiFunctions},
                                      .hRTCoreLayer = this,
                                      .p11UMCallbacks = &runtime};
    EXPECT_EQ(adapterFunctions.pfnCreateDevice({&adapter_}, &creation), S_OK);
    // The core also offers functions outside the driver tables, and these play them. They can be
    // set only now, as Layer() needs the created device. The two for contents are noted, the
    // others just give an answer; a test may replace any of them.
    Layer().core.refusedBatches = [](D3D10DDI_HDEVICE) { return 0u; };
    Layer().core.keepContents = [](D3D10DDI_HDEVICE, D3D10DDI_HRESOURCE, D3D10DDI_HRESOURCE) {
        NextLayer::Note("keepContents", {});
        return true;
    };
    Layer().core.giveContentsBack = [](D3D10DDI_HDEVICE, D3D10DDI_HRESOURCE, GivenBackTo) {
        NextLayer::Note("giveContentsBack", {});
        return true;
    };
    Layer().core.setSeries = [](D3D10DDI_HDEVICE, bool) {};
    Layer().core.mayShareShader = [](D3D10DDI_HDEVICE, D3D10DDI_HSHADER) { return true; };
}
