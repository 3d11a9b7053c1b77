#include "host/runtime/device.h"

#include "host/runtime/surface_reader.h"

#include <algorithm>
#include <array>
#include <stdexcept>
#include <string>
#include <utility>

namespace host {
namespace {

// Errors that the driver reported on this thread: how a creation, which has no result, is seen to fail.
thread_local uint32_t errorsOnThisThread = 0;

uint32_t BuildOf(const Adapter& adapter, uint32_t interface) {
    uint32_t build = 0;
    for (const InterfaceVersion& version : adapter.Versions()) {
        if (version.interface == interface) build = version.build;
    }
    return build;
}

uint32_t NewestInterface(const Adapter& adapter) {
    const auto versions = adapter.Versions();
    if (versions.empty()) throw std::runtime_error("the driver offers no interface version");
    return std::ranges::max(versions, {}, &InterfaceVersion::interface).interface;
}

// A shader is bound by one function, or by another when it has class instances: each one's other, or the slot itself.
constexpr uint32_t OtherSetter(uint32_t slot) {
    constexpr std::array<std::pair<uint8_t, uint8_t>, 6> kSetters = {
        {{3, 125}, {5, 126}, {22, 127}, {107, 128}, {111, 129}, {132, 130}}};
    for (const auto& [plain, withInstances] : kSetters) {
        if (slot == plain) return withInstances;
        if (slot == withInstances) return plain;
    }
    return slot;
}

}  // namespace

struct Device::Object {
    HandleMemory memory;
    std::function<void()> destroy;
    std::optional<ResourceRecord> resource;
};

// --- the driver's callbacks ----------------------------------------------------------------------------------------

struct Device::Callbacks {
    static Device* Find(RuntimeHandle hRTCoreLayer) {
        Device* device = From(hRTCoreLayer);
        if (!device) ReportFault("a core-layer callback got a handle that is no core layer");
        return device;
    }

    static void DDI_CALL SetError(RuntimeHandle hRTCoreLayer, HRESULT hr) {
        Device* device = Find(hRTCoreLayer);
        if (!device) return;
        ++errorsOnThisThread;
        const std::scoped_lock lock(device->mutex_);
        device->errors_.push_back(hr);
    }

    template <uint32_t slot>
    static void DDI_CALL RepeatRange(RuntimeHandle hRTCoreLayer, UINT start, UINT count) {
        if (Device* device = Find(hRTCoreLayer)) device->At(SlotNumber<slot>()).Repeat(start, count);
    }

    template <uint32_t slot>
    static void DDI_CALL RepeatPlain(RuntimeHandle hRTCoreLayer) {
        Device* device = Find(hRTCoreLayer);
        if (!device) return;
        device->IsInForce<slot>() ? device->At(SlotNumber<slot>()).RepeatAll()
                                  : device->At(SlotNumber<OtherSetter(slot)>()).RepeatAll();
    }

    static void DDI_CALL PerformAmortizedProcessing(RuntimeHandle hRTCoreLayer) {
        if (Device* device = Find(hRTCoreLayer)) device->DestroyWhatWaits();
    }

    // The rest offers what no test needs: nothing happens, and results are 0.
    template <class Function>
    struct Ignore;
    template <class Result, class... Arguments>
    struct Ignore<Result(DDI_CALL*)(Arguments...)> {
        static Result DDI_CALL Call(Arguments...) { return Result(); }
    };
};

const D3D11DDI_CORELAYER_DEVICECALLBACKS Device::kCallbacks = [] {
    D3D11DDI_CORELAYER_DEVICECALLBACKS callbacks = {
#define ERROR_CALLBACK(index, name) Callbacks::name,
#define STATE_CALLBACK(index, name, kind, slot) Callbacks::Repeat##kind<slot>,
#define OTHER_CALLBACK(index, name, ...) \
    Callbacks::Ignore<decltype(D3D11DDI_CORELAYER_DEVICECALLBACKS::pfn##name##Cb)>::Call,
        CORELAYER_CALLBACKS(ERROR_CALLBACK, STATE_CALLBACK, OTHER_CALLBACK)
#undef ERROR_CALLBACK
#undef STATE_CALLBACK
#undef OTHER_CALLBACK
    };
    callbacks.pfnPerformAmortizedProcessingCb = Callbacks::PerformAmortizedProcessing;
    return callbacks;
}();

// --- creation and destruction --------------------------------------------------------------------------------------

Device::Device(Adapter& adapter, const DeviceOptions& options)
    : kernel(adapter.kernel), interface(options.interface ? options.interface : NewestInterface(adapter)), memory_([&] {
          const D3D10DDIARG_CALCPRIVATEDEVICESIZE size{interface, BuildOf(adapter, interface) << 16, options.flags};
          return HandleMemory(adapter.Functions().pfnCalcPrivateDeviceSize(adapter.Handle(), &size),
                              options.misalignment);
      }()) {
    tables = {{memory_.Address()}, functions_.get(), dxgiFunctions_.get()};
    D3D11DDIARG_CREATEDEVICE create{.hRTDevice = kernel.Handle(),
                                    .Interface = interface,
                                    .Version = BuildOf(adapter, interface) << 16,
                                    .pKTCallbacks = &KernelDevice::kCallbacks,
                                    .p11DeviceFuncs = tables.functions,
                                    .hDrvDevice = tables.hDevice,
                                    .DXGIBaseDDI = {&KernelDevice::kDxgiCallbacks, tables.dxgiFunctions},
                                    .hRTCoreLayer = HandedOut<Device>::Handle(),
                                    .p11UMCallbacks = &kCallbacks,
                                    .Flags = options.flags,
                                    .ppfnRetrieveSubObject = &retrieveSubObject};
    const HRESULT hr = adapter.Functions().pfnCreateDevice(adapter.Handle(), &create);
    if (Failed(hr)) throw Refused("pfnCreateDevice", hr, TakeErrors());
    BindDefaultState();
}

Device::~Device() {
    DestroyWhatWaits();
    while (!objects_.empty()) DestroyObject(objects_.back()->memory.Address());
    DestroyDevice();
    std::string text;
    for (const HRESULT hr : errors_) text += (text.empty() ? "" : ", ") + NameOf(hr);
    if (!text.empty()) ReportFault("the driver reported errors that nobody expected: " + text);
}

// Drivers ignore null state objects, so that the runtime has default ones.
void Device::BindDefaultState() {
    if (!tables.functions->pfnCreateBlendState || !tables.functions->pfnCreateDepthStencilState ||
        !tables.functions->pfnCreateRasterizerState)
        return;
    constexpr std::array<FLOAT, 4> kFactor = {1, 1, 1, 1};
    SetBlendState(Create(kDefaultBlend), kFactor.data(), 0xFFFFFFFF);
    SetDepthStencilState(Create(kDefaultDepthStencil), 0);
    SetRasterizerState(Create(kDefaultRasterizer));
}

template <class Handle, class Size, class Creator, class Destroyer>
Handle Device::CreateObject(Size size, Creator create, Destroyer destroy, std::optional<ResourceRecord> resource) {
    std::unique_lock lock(mutex_);
    const size_t misalignment = misalignment_ = (misalignment_ + HandleMemory::kPromisedAlignment) % 16;
    lock.unlock();

    auto object = std::make_unique<Object>(Object{HandleMemory(size(), misalignment), {}, std::move(resource)});
    const Handle handle{object->memory.Address()};
    object->destroy = [destroy, handle] { destroy(handle); };
    const uint32_t errorsBefore = errorsOnThisThread;
    create(handle, RuntimeHandle(object.get()));
    const bool failed = errorsOnThisThread != errorsBefore;

    lock.lock();
    if (!failed) {
        objects_.push_back(std::move(object));
        return handle;
    }
    // Some runtimes destroy an object whose creation failed and some don't: drivers have to bear both.
    destroysFailedObjects_ = !destroysFailedObjects_;
    const bool destroyIt = destroysFailedObjects_;
    lock.unlock();
    if (destroyIt) object->destroy();
    kernel.Disown(object.get());
    return {};
}

Device::Object* Device::Find(const void* address) {
    const std::scoped_lock lock(mutex_);
    const auto found =
        std::ranges::find(objects_, address, [](const auto& object) { return object->memory.Address(); });
    return found == objects_.end() ? nullptr : found->get();
}

template <uint32_t slot>
bool Device::IsInForce() {
    return At(SlotNumber<slot>()).lastCall >= At(SlotNumber<OtherSetter(slot)>()).lastCall;
}

void Device::Unbind(const void* object) {
    ForEachCall([&]<class Call>(Call& call) {
        if constexpr (Call::kBinding != Binding::None) {
            if (call.Forget(object) && IsInForce<Call::kSlot>()) call.RepeatAll();
        }
    });
}

void Device::DestroyObject(void* address) {
    if (!address) return;
    Unbind(address);
    std::unique_ptr<Object> object;
    {
        const std::scoped_lock lock(mutex_);
        const auto found =
            std::ranges::find(objects_, address, [](const auto& each) { return each->memory.Address(); });
        if (found == objects_.end()) throw std::invalid_argument("an object is destroyed that is not there");
        object = std::move(*found);
        objects_.erase(found);
    }
    object->destroy();
    kernel.Disown(object.get());
}

void Device::DestroyWhatWaits() {
    for (void* const address : std::exchange(destroyedLater_, {})) DestroyObject(address);
}

// --- resources -----------------------------------------------------------------------------------------------------

const ResourceRecord& Device::Description(D3D10DDI_HRESOURCE resource) {
    const Object* object = Find(resource.pDrvPrivate);
    if (!object || !object->resource) throw std::invalid_argument("this is no resource of the device");
    return *object->resource;
}

D3D10DDI_HRESOURCE Device::CreateResourceFrom(ResourceRecord description, const D3D10_DDIARG_SUBRESOURCE_UP* contents) {
    const D3D11DDIARG_CREATERESOURCE record = description.Get(contents);
    return CreateObject<D3D10DDI_HRESOURCE>(
        [&] { return CalcPrivateResourceSize(&record); },
        [&](D3D10DDI_HRESOURCE handle, RuntimeHandle hRT) { CreateResource(&record, handle, hRT); },
        [this](D3D10DDI_HRESOURCE handle) { DestroyResource(handle); }, description);
}

D3D10DDI_HRESOURCE Device::Create(const Buffer& buffer, const void* contents) {
    const D3D10_DDIARG_SUBRESOURCE_UP initial{contents, buffer.size, buffer.size};
    return CreateResourceFrom(ResourceRecord(buffer), contents ? &initial : nullptr);
}

D3D10DDI_HRESOURCE Device::Create(const Texture& texture, std::span<const D3D10_DDIARG_SUBRESOURCE_UP> contents) {
    if (!contents.empty() && contents.size() != size_t{texture.mips} * texture.slices)
        throw std::invalid_argument("a texture needs contents for all its subresources, or none");
    return CreateResourceFrom(ResourceRecord(texture), contents.empty() ? nullptr : contents.data());
}

D3D10DDI_HRESOURCE Device::Open(Device& owner, D3D10DDI_HRESOURCE resource) {
    const Object* shared = owner.Find(resource.pDrvPrivate);
    const KernelDevice::SharedMemory memory = owner.kernel.MemoryOf(RuntimeHandle(shared));
    std::vector<D3DDDI_OPENALLOCATIONINFO> infos;
    for (const auto& storage : memory.allocations)
        infos.push_back({0, storage->privateData.data(), storage->privateData.size()});
    D3D10DDIARG_OPENRESOURCE open{.NumAllocations = infos.size(),
                                  .pOpenAllocationInfo = infos.data(),
                                  .hKMResource = 0,
                                  .pPrivateDriverData = memory.resourceData.data(),
                                  .PrivateDriverDataSize = memory.resourceData.size()};
    return CreateObject<D3D10DDI_HRESOURCE>([&] { return CalcPrivateOpenedResourceSize(&open); },
                                            [&](D3D10DDI_HRESOURCE handle, RuntimeHandle hRT) {
                                                const auto handles = kernel.Open(memory, hRT);
                                                for (size_t i = 0; i < handles.size(); ++i)
                                                    infos[i].hAllocation = handles[i];
                                                OpenResource(&open, handle, hRT);
                                            },
                                            [this](D3D10DDI_HRESOURCE handle) { DestroyResource(handle); },
                                            owner.Description(resource));
}

// --- everything else that has one record and the same three functions ----------------------------------------------

#define CREATED_FROM(Handle, Kind, record)                                                             \
    CreateObject<Handle>([&] { return CalcPrivate##Kind##Size(record); },                              \
                         [&](Handle handle, RuntimeHandle hRT) { Create##Kind(record, handle, hRT); }, \
                         [this](Handle handle) { Destroy##Kind(handle); })

D3D10DDI_HSHADERRESOURCEVIEW Device::Create(const ShaderResourceView& view) {
    const auto record = RecordOf(view, Description(view.resource));
    return CREATED_FROM(D3D10DDI_HSHADERRESOURCEVIEW, ShaderResourceView, &record);
}

D3D10DDI_HRENDERTARGETVIEW Device::Create(const RenderTargetView& view) {
    const auto record = RecordOf(view, Description(view.resource));
    return CREATED_FROM(D3D10DDI_HRENDERTARGETVIEW, RenderTargetView, &record);
}

D3D10DDI_HDEPTHSTENCILVIEW Device::Create(const DepthStencilView& view) {
    const auto record = RecordOf(view, Description(view.resource));
    return CREATED_FROM(D3D10DDI_HDEPTHSTENCILVIEW, DepthStencilView, &record);
}

D3D11DDI_HUNORDEREDACCESSVIEW Device::Create(const UnorderedAccessView& view) {
    const auto record = RecordOf(view, Description(view.resource));
    return CREATED_FROM(D3D11DDI_HUNORDEREDACCESSVIEW, UnorderedAccessView, &record);
}

D3D10DDI_HBLENDSTATE Device::Create(const D3D11_1_DDI_BLEND_DESC& state) {
    return CREATED_FROM(D3D10DDI_HBLENDSTATE, BlendState, &state);
}

D3D10DDI_HDEPTHSTENCILSTATE Device::Create(const D3D10_DDI_DEPTH_STENCIL_DESC& state) {
    return CREATED_FROM(D3D10DDI_HDEPTHSTENCILSTATE, DepthStencilState, &state);
}

D3D10DDI_HRASTERIZERSTATE Device::Create(const D3D11_1_DDI_RASTERIZER_DESC& state) {
    return CREATED_FROM(D3D10DDI_HRASTERIZERSTATE, RasterizerState, &state);
}

D3D10DDI_HSAMPLER Device::Create(const D3D10_DDI_SAMPLER_DESC& sampler) {
    return CREATED_FROM(D3D10DDI_HSAMPLER, Sampler, &sampler);
}

D3D10DDI_HELEMENTLAYOUT Device::Create(const std::vector<D3D10DDIARG_INPUT_ELEMENT_DESC>& elements) {
    const D3D10DDIARG_CREATEELEMENTLAYOUT layout{elements.data(), elements.size()};
    return CREATED_FROM(D3D10DDI_HELEMENTLAYOUT, ElementLayout, &layout);
}

D3D10DDI_HQUERY Device::Create(const D3D10DDIARG_CREATEQUERY& query) {
    return CREATED_FROM(D3D10DDI_HQUERY, Query, &query);
}

#undef CREATED_FROM

// --- shaders -------------------------------------------------------------------------------------------------------

namespace {

// Token streams lie inside a larger file, so that there is readable memory before them. The copy ends with the call.
class ShaderFile {
public:
    explicit ShaderFile(const std::vector<uint32_t>& tokens) : words_(kWordsBefore) {
        words_.insert(words_.end(), tokens.begin(), tokens.end());
    }
    const UINT* Tokens() const { return words_.size() == kWordsBefore ? nullptr : words_.data() + kWordsBefore; }

private:
    static constexpr size_t kWordsBefore = 65536 / sizeof(uint32_t);
    std::vector<uint32_t> words_;
};

D3D11_1DDIARG_STAGE_IO_SIGNATURES SignaturesOf(const Shader& shader) {
    return {shader.inputs.data(), shader.inputs.size(), shader.outputs.data(), shader.outputs.size()};
}

enum class ProgramType : uint32_t { Pixel, Vertex, Geometry, Hull, Domain, Compute };

}  // namespace

D3D10DDI_HSHADER Device::Create(const Shader& shader) {
    const ShaderFile file(shader.tokens);
    const UINT* code = file.Tokens();
    const auto stage = SignaturesOf(shader);
    const D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES tessellation{
        stage.pInputSignature,           stage.NumInputSignatureEntries, stage.pOutputSignature,
        stage.NumOutputSignatureEntries, shader.patchConstants.data(),   shader.patchConstants.size()};
    const auto type = ProgramType(code[0] >> 16);
    const bool tessellates = type == ProgramType::Hull || type == ProgramType::Domain;
    const auto create = [&](D3D10DDI_HSHADER handle, RuntimeHandle hRT) {
        switch (type) {
            case ProgramType::Pixel:
                return CreatePixelShader(code, handle, hRT, &stage);
            case ProgramType::Vertex:
                return CreateVertexShader(code, handle, hRT, &stage);
            case ProgramType::Geometry:
                return CreateGeometryShader(code, handle, hRT, &stage);
            case ProgramType::Hull:
                return CreateHullShader(code, handle, hRT, &tessellation);
            case ProgramType::Domain:
                return CreateDomainShader(code, handle, hRT, &tessellation);
            case ProgramType::Compute:
                return CreateComputeShader(code, handle, hRT);
        }
        throw std::invalid_argument("the token stream is for no stage that exists");
    };
    return CreateObject<D3D10DDI_HSHADER>(
        [&] {
            return tessellates ? CalcPrivateTessellationShaderSize(code, &tessellation)
                               : CalcPrivateShaderSize(code, &stage);
        },
        create, [this](D3D10DDI_HSHADER handle) { DestroyShader(handle); });
}

D3D10DDI_HSHADER Device::Create(const StreamOutputShader& shader) {
    const ShaderFile file(shader.geometry.tokens);
    const auto stage = SignaturesOf(shader.geometry);
    const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT record{
        file.Tokens(),         shader.declaration.data(), shader.declaration.size(),
        shader.strides.data(), shader.strides.size(),     shader.rasterizedStream};
    return CreateObject<D3D10DDI_HSHADER>([&] { return CalcPrivateGeometryShaderWithStreamOutput(&record, &stage); },
                                          [&](D3D10DDI_HSHADER handle, RuntimeHandle hRT) {
                                              CreateGeometryShaderWithStreamOutput(&record, handle, hRT, &stage);
                                          },
                                          [this](D3D10DDI_HSHADER handle) { DestroyShader(handle); });
}

// --- memory --------------------------------------------------------------------------------------------------------

D3D10DDI_MAPPED_SUBRESOURCE Device::Map(D3D10DDI_HRESOURCE resource, D3D10_DDI_MAP type, UINT subresource, UINT flags) {
    const D3D11DDIARG_CREATERESOURCE& record = Description(resource).Record();
    const bool isDynamic = record.Usage == D3D10_DDI_USAGE_DYNAMIC;
    const bool isConstants = record.BindFlags & D3D10_DDI_BIND_CONSTANT_BUFFER;
    const bool isInput = record.BindFlags & (D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_INDEX_BUFFER);
    D3D10DDI_MAPPED_SUBRESOURCE mapped{};
    const auto through = [&](auto& function) { function(resource, subresource, type, flags, &mapped); };
    if (record.Usage == D3D10_DDI_USAGE_STAGING)
        through(StagingResourceMap);
    else if (isDynamic && type == D3D10_DDI_MAP_WRITE_DISCARD)
        isConstants ? through(DynamicConstantBufferMapDiscard)
        : isInput   ? through(DynamicIABufferMapDiscard)
                    : through(DynamicResourceMapDiscard);
    else if (isDynamic && type == D3D10_DDI_MAP_WRITE_NOOVERWRITE && isConstants)
        through(DynamicConstantBufferMapNoOverwrite);
    else if (isDynamic && type == D3D10_DDI_MAP_WRITE_NOOVERWRITE && isInput)
        through(DynamicIABufferMapNoOverwrite);
    else
        through(ResourceMap);
    return mapped;
}

void Device::Unmap(D3D10DDI_HRESOURCE resource, UINT subresource) {
    const D3D11DDIARG_CREATERESOURCE& record = Description(resource).Record();
    const auto through = [&](auto& function) { function(resource, subresource); };
    if (record.Usage == D3D10_DDI_USAGE_STAGING)
        through(StagingResourceUnmap);
    else if (record.Usage != D3D10_DDI_USAGE_DYNAMIC)
        through(ResourceUnmap);
    else if (record.BindFlags & D3D10_DDI_BIND_CONSTANT_BUFFER)
        through(DynamicConstantBufferUnmap);
    else if (record.BindFlags & (D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_INDEX_BUFFER))
        through(DynamicIABufferUnmap);
    else
        through(DynamicResourceUnmap);
}

void Device::Update(D3D10DDI_HRESOURCE resource, const void* contents, UINT rowPitch, UINT depthPitch, UINT subresource,
                    const D3D10_DDI_BOX* box, UINT copyFlags) {
    const auto through = [&](auto& function) {
        function(resource, subresource, box, contents, rowPitch, depthPitch, copyFlags);
    };
    const bool isConstants = Description(resource).Record().BindFlags & D3D10_DDI_BIND_CONSTANT_BUFFER;
    isConstants ? through(DefaultConstantBufferUpdateSubresourceUP) : through(ResourceUpdateSubresourceUP);
}

std::vector<std::byte> Device::Read(D3D10DDI_HRESOURCE resource, UINT mip, UINT slice) {
    const auto memory = kernel.MemoryOf(RuntimeHandle(Find(resource.pDrvPrivate)));
    if (memory.allocations.empty()) throw std::invalid_argument("the resource has no memory");
    return ReadSurface(*memory.allocations.front(), mip, slice);
}

// --- the rest ------------------------------------------------------------------------------------------------------

void Device::Finish() {
    Flush(0, 0);
    kernel.RunGpu();
}

std::vector<HRESULT> Device::TakeErrors() {
    const std::scoped_lock lock(mutex_);
    return std::exchange(errors_, {});
}

HRESULT Device::Rotate(std::span<const D3D10DDI_HRESOURCE> buffers) {
    const HRESULT hr = dxgi.RotateResourceIdentities({.phResources = buffers.data(), .Resources = buffers.size()});
    if (Failed(hr)) return hr;
    std::vector<RuntimeHandle> resources;
    for (const D3D10DDI_HRESOURCE buffer : buffers) resources.push_back(Find(buffer.pDrvPrivate));
    kernel.Rotate(resources);
    return hr;
}

void Device::MoveFunctions() {
    auto moved = std::make_unique<D3D11DDI_DEVICEFUNCS>(*functions_);
    tables.functions = moved.get();
    RelocateDeviceFuncs(moved.get());
    functions_ = std::move(moved);
}

}  // namespace host
