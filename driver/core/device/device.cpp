/*
 * Creates the driver's device for the Direct3D 11 runtime and takes it down again. CreateDevice
 * builds a WholeDevice inside memory that the runtime provides, has Open obtain memory, GPU
 * context, command buffer, queries, compiler and caches, and only then installs the function
 * tables and marks the device as created. A failure on the way runs the same destructor as
 * DestroyDevice, so ~WholeDevice has to cope with a device that is opened only in part.
 */
#include "driver/core/device/whole_device.h"

#include "driver/adapter/adapter.h"
#include "driver/applications/identity.h"
#include "driver/applications/shader_values.h"
#include "driver/common/exceptions.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/core_interface.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/function_tables.h"
#include "driver/core/device/tool_link.h"
#include "driver/core/dxgi/present_pacing.h"
#include "driver/core/extensions/extensions.h"
#include "driver/core/queries/metrics_link.h"
#include "driver/core/resources/cpu_access/upload_buffer.h"
#include "driver/core/resources/memory_exchange.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/profiler_link.h"
#include "driver/shadercache/shader_cache.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/escapes.h"
#include "platform/process.h"

#include <algorithm>
#include <new>

namespace CORE {
namespace {

// Bits 6 to 8 of the driver flags hold a level: 0x100 is level 4 and gives 3, 0xC0 is level 3 and
// gives 2, all other levels give 1. Without kPreemptsCompute the flags aren't read.
uint32_t ComputePreemptionOf(const AdapterInfo& info) {
    if (!info.Has(adapter_info::kPreemptsCompute)) return 0;
    const uint32_t level = info.Get(adapter_info::kDriverFlags) >> 6 & 7;
    return level == 4 ? 3 : level == 3 ? 2 : 1;
}

// The worker count is one less than the processors but at least 1: 8 processors give 7, and 1 or 2
// give 1.
DeviceTraits TraitsOf(const AdapterInfo& info, UINT creationFlags) {
    return {
        .productFamily = info.Get(adapter_info::kProductFamily),
        .hardwareTables = info.Has(adapter_info::kHardwareBindingTables),
        .tablePoolRequired = info.Has(adapter_info::kBindingTablePoolRequired),
        .gatherPool = info.Has(adapter_info::kGatherPool),
        .isCompositor = IsCompositor(),
        .noExtraThreads = (creationFlags & D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION) != 0 ||
                          info.Has(adapter_info::kNoExtraThreads),
        .workerThreadCount = std::max(platform::ProcessorCount(), 2u) - 1,
        .computePreemption = ComputePreemptionOf(info),
    };
}

// The kernel driver may refuse the device for a setting of the control panel.
HRESULT AnnounceToKernelDriver(Device& device) {
    DeviceCreationEscape notice{.setting = device.adapter.settings.application.creationSetting};
    return notice.setting == 0 ? S_OK : SendEscape(device, 0, &notice, sizeof notice);
}

HRESULT OpenContext(Device& device) {
    ContextData data{.processId = platform::ProcessId(), .compositor = device.traits.isCompositor};
    D3DDDICB_CREATECONTEXTVIRTUAL arguments{.pPrivateDriverData = &data, .PrivateDriverDataSize = sizeof data};
    const RuntimeLink& runtime = device.runtime;
    const HRESULT hr = runtime.coreLayer.pfnCreateContextVirtualCb(runtime.hRTCoreLayer, &arguments);
    // Kept before the result is looked at. The arguments start out zeroed, so a callback that
    // writes no handle leaves 0 here, and CloseContext then has nothing to destroy.
    device.hContext = arguments.hContext;
    return hr;
}

void CloseContext(Device& device) {
    if (device.hContext == 0) return;
    const D3DDDICB_DESTROYCONTEXT arguments{device.hContext};
    device.runtime.kernel.pfnDestroyContextCb(device.runtime.hRTDevice, &arguments);
}

// A device works without a cache as well.
ShaderCacheHandle OpenCache(const AdapterInfo& info, ApiClient client, const ShaderCacheSettings& settings) try {
    ShaderCacheHandle cache;
    // The low three bytes go into the identifier, lowest first: 0x030201 becomes 1, 2, 3.
    const auto location = info.Get(adapter_info::kBusDeviceFunction);
    const ShaderCache::DeviceIdentifier identity{
        info.Get(adapter_info::kPciDeviceId),
        info.Get(adapter_info::kPciRevisionId),
        {static_cast<uint8_t>(location), static_cast<uint8_t>(location >> 8), static_cast<uint8_t>(location >> 16)},
    };
    cache.Open(identity, client, platform::ExecutablePath().stem().u16string(), settings);
    return cache;
} catch (const std::exception&) {
    return {};  // the application has a name that is no text, for one
}

void OpenCaches(Device& device) {
    const AdapterInfo& info = device.info;
    if (info.Has(adapter_info::kNoShaderCache)) return;
    const uint64_t compilerBuild = device.compiler->library.Build();
    const bool hasThreads = !device.traits.noExtraThreads;  // no draw waits for the disk then
    OpenProfiler(device,
                 OpenCache(info, ApiClient::Profiler, {.queueCommands = hasThreads, .compilerBuild = compilerBuild}));
    // With a tool attached the handle stays the empty one from the constructor. Unlike the
    // profiler's cache, this one may queue commands despite noExtraThreads, if the adapter has
    // kShaderCacheThread.
    if (!device.tool)
        *device.shaderCache = OpenCache(info, ApiClient::D3D11,
                                        {.queueCommands = hasThreads || info.Has(adapter_info::kShaderCacheThread),
                                         .eviction = ShaderCacheSettings::Eviction::LeastRecentlyUsed,
                                         .compilerBuild = compilerBuild});
}

// Stops at the first failure and undoes nothing itself; ~WholeDevice closes what was opened.
// OpenCaches must come after the tool link, since it looks at device.tool, and after the compiler,
// whose build number it reads.
HRESULT Open(Device& device) {
    if (const HRESULT hr = OpenMemory(device); Failed(hr)) return hr;
    if (const HRESULT hr = OpenContext(device); Failed(hr)) return hr;
    if (const HRESULT hr = OpenCommandBuffer(device); Failed(hr)) return hr;
    if (const HRESULT hr = OpenQueries(device); Failed(hr)) return hr;
    if (const HRESULT hr = AnnounceToKernelDriver(device); Failed(hr)) return hr;
    if (device.info.Has(adapter_info::kPacesPresents) && device.adapter.profile.Has(Feature::PlayerTool))
        device.pacing = std::make_unique<PresentPacing>();
    if (const TrazoToolCallbacks* tool = AttachedTool()) device.tool = std::make_unique<ToolLink>(device, *tool);
    if (const HRESULT hr = OpenShaderCompiler(device); Failed(hr)) return hr;
    OpenCaches(device);
    return S_OK;
}

}  // namespace

// Members are set up in the order of their declaration. Extensions therefore receives a device
// whose runtime link, traits, memory and command buffer are ready, but not the compiler or
// whatever else is declared after it. Adapter and info are references, so the adapter must outlive
// the device.
Device::Device(const DeviceParts& parts, Adapter& owner, const D3D11DDIARG_CREATEDEVICE& arguments)
    : DeviceParts(parts),
      adapter(owner),
      info(owner.info),
      runtime(owner.info.Get(adapter_info::kRuntimeAdapter), arguments),
      traits(TraitsOf(owner.info, arguments.Flags)),
      extensions(std::make_unique<Extensions>(*this)),
      shaderCache(std::make_unique<ShaderCacheHandle>()) {}

Device::~Device() = default;

// The base is built before the parts, so the references handed to it name members that aren't
// constructed yet: Device's constructor may keep them but not use them.
WholeDevice::WholeDevice(Adapter& owner, const D3D11DDIARG_CREATEDEVICE& arguments)
    : Device({live_, modes_, targetStates_, facts_, bindings_, compute_, kernelOffsets_, lastPass_, resources_, video_,
              queries_},
             owner, arguments),
      modes_(owner.info) {}

// Also runs for a device that Open gave up halfway, hence the tests of created and compiler. The
// first wait lets submitted batches finish before the objects they may use are ended.
WholeDevice::~WholeDevice() {
    WaitForFence(*this, commands.lastSubmittedFence);
    if (created) LetRuntimeCatchUp(*this);
    if (compiler) compiler->scheduler.reset();  // no shader has to wait for a compile then
    EndReleasedObjects(*this, EndsOf::All);
    WaitForFence(*this, commands.lastSubmittedFence);  // what ends that late may have ended another batch
    // Closes in the reverse order of Open; memory is left to the base class, whose destructor runs
    // after this body.
    CloseQueries(*this);
    CloseCommandBuffer(*this);
    CloseContext(*this);
}

// --- the adapter's functions ---------------------------------------------------------------------------------------

namespace {

SIZE_T DDI_CALL CalcPrivateDeviceSize(D3D10DDI_HADAPTER, const D3D10DDIARG_CALCPRIVATEDEVICESIZE*) {
    // Has to cover a WholeDevice and the up to 15 bytes that DeviceFrom skips to reach an aligned
    // address.
    return kPrivateDeviceSize;
}

HRESULT DDI_CALL CreateDevice(D3D10DDI_HADAPTER hAdapter, D3D11DDIARG_CREATEDEVICE* arguments) try {
    if (!arguments || !arguments->hDrvDevice.pDrvPrivate || arguments->Interface < kInterface20) return E_INVALIDARG;
    if (!HasFunctionTables(arguments->Interface)) return E_FAIL;

    // The layers above have written theirs already.
    Device& place = DeviceFrom(arguments->hDrvDevice);
    // Copied out because the constructor zeroes layerWords in this same memory; they are put back
    // right after it.
    const auto layerWords = place.layerWords;

    // Destroys what a failure leaves behind.
    struct Destroy {
        // Calls the destructor alone, since the memory is the runtime's and must not be freed
        // here.
        void operator()(WholeDevice* device) const { device->~WholeDevice(); }
    };
    std::unique_ptr<WholeDevice, Destroy> device(new (&place) WholeDevice(AdapterFrom(hAdapter), *arguments));
    device->layerWords = layerWords;
    if (device->adapter.info.Has(adapter_info::kMetricsLayer))
        device->metrics = std::make_unique<MetricsLink>(MetricsLibraryOf(arguments->hDrvDevice));
    if (device->adapter.profile != Profile()) device->shaderValues = &ShaderValuesOf(arguments->hDrvDevice);
    if (const HRESULT hr = Open(*device); Failed(hr)) return hr;

    InstallFunctions(device->runtime);
    device->live.Install(device->runtime);
    if (arguments->ppfnRetrieveSubObject) *arguments->ppfnRetrieveSubObject = RetrieveSubObject;
    // From here on ReportError passes failures to the runtime, and the destructor lets the runtime
    // catch up.
    device->created = true;
    device.release();
    return S_OK;
} catch (...) {
    return ResultOfException();
}

}  // namespace

const CoreInterface kCoreInterface = {CalcPrivateDeviceSize, CreateDevice};

// --- device functions ----------------------------------------------------------------------------------------------

void DDI_CALL DestroyDevice(D3D10DDI_HDEVICE hDevice) {
    static_cast<WholeDevice&>(DeviceFrom(hDevice)).~WholeDevice();
}

void DDI_CALL RelocateDeviceFuncs(D3D10DDI_HDEVICE hDevice, D3D11DDI_DEVICEFUNCS* pNewDeviceFuncs) {
    // InstallRemovedFunctions writes through this address after a loss; with the old one its stubs
    // would land in a table the runtime has left.
    DeviceFrom(hDevice).runtime.deviceFuncs = pNewDeviceFuncs;
}

// Marks are for profilers that get history buffers, and this driver writes none.
HRESULT DDI_CALL SetMarker(D3D10DDI_HDEVICE) {
    return S_OK;
}
HRESULT DDI_CALL SetMarkerMode(D3D10DDI_HDEVICE, UINT, UINT) {
    return S_OK;
}

// No adapter offers protected content, so there is nothing to switch.
void DDI_CALL SetHardwareProtectionState(D3D10DDI_HDEVICE, BOOL) {}

}  // namespace CORE
