// A device as an application has it. The runtime keeps the tables, the memory behind the handles and all bound state,
// and answers the driver's callbacks.
//
//     host::Adapter adapter(Family::Kin9);
//     host::Device device(adapter);
//     const auto target = device.Create(host::Texture{.width = 64, .bind = D3D10_DDI_BIND_RENDER_TARGET});
//     const auto view = device.Create(host::RenderTargetView{target});
//     device.ClearRenderTargetView(view, std::array{1.0f, 0.0f, 0.0f, 1.0f}.data());
//     device.Finish();
//     EXPECT_EQ(device.Contents(target)[0], 0xFF0000FF);
#pragma once

#include "ddi/adapter_functions.h"
#include "host/kernel/handed_out.h"
#include "host/kernel/kernel_device.h"
#include "host/runtime/adapter.h"
#include "host/runtime/device_calls.h"
#include "host/runtime/handle_memory.h"
#include "host/runtime/objects.h"

#include <cstddef>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

namespace host {

struct DeviceOptions {
    uint32_t interface = 0;  // 0: the newest that the adapter offers
    UINT flags = 0;
    // Bytes that the device's memory starts past a multiple of 16; that of the objects goes through all cases.
    size_t misalignment = 4;
};

class Device : public DeviceCalls, public HandedOut<Device> {
public:
    // Refused when the driver does not create it.
    explicit Device(Adapter& adapter, const DeviceOptions& options = {});
    // Destroys what is left, and reports errors that nobody took.
    ~Device();

    KernelDevice kernel;
    DxgiCalls dxgi{tables};
    const uint32_t interface;

    // --- objects ---------------------------------------------------------------------------------------------------

    // Each returns a null handle when the driver reported an error; the error waits in TakeErrors.
    D3D10DDI_HRESOURCE Create(const Buffer& buffer, const void* contents = nullptr);
    D3D10DDI_HRESOURCE Create(const Texture& texture, std::span<const D3D10_DDIARG_SUBRESOURCE_UP> contents = {});
    D3D10DDI_HSHADERRESOURCEVIEW Create(const ShaderResourceView& view);
    D3D10DDI_HRENDERTARGETVIEW Create(const RenderTargetView& view);
    D3D10DDI_HDEPTHSTENCILVIEW Create(const DepthStencilView& view);
    D3D11DDI_HUNORDEREDACCESSVIEW Create(const UnorderedAccessView& view);
    D3D10DDI_HBLENDSTATE Create(const D3D11_1_DDI_BLEND_DESC& state);
    D3D10DDI_HDEPTHSTENCILSTATE Create(const D3D10_DDI_DEPTH_STENCIL_DESC& state);
    D3D10DDI_HRASTERIZERSTATE Create(const D3DWDDM2_0DDI_RASTERIZER_DESC& state);
    D3D10DDI_HSAMPLER Create(const D3D10_DDI_SAMPLER_DESC& sampler);
    D3D10DDI_HELEMENTLAYOUT Create(const std::vector<D3D10DDIARG_INPUT_ELEMENT_DESC>& elements);
    D3D10DDI_HQUERY Create(const D3D10DDIARG_CREATEQUERY& query);
    D3D10DDI_HSHADER Create(const Shader& shader);
    D3D10DDI_HSHADER Create(const StreamOutputShader& shader);

    // Another device's shared resource.
    D3D10DDI_HRESOURCE Open(Device& owner, D3D10DDI_HRESOURCE resource);

    // No application can destroy what is bound, so this comes first. Bindings belong to the thread that draws.
    template <IsHandle Handle>
    void Unbind(Handle handle) {
        UnbindObject(handle.pDrvPrivate);
    }

    // For any thread: destroys an object that isn't bound.
    template <IsHandle Handle>
    void Release(Handle handle) {
        DestroyObject(handle.pDrvPrivate);
    }

    template <IsHandle Handle>
    void Destroy(Handle handle) {
        Unbind(handle);
        Release(handle);
    }

    // For what ends within the call, as primaries do: resources in the application's own memory. The thread that draws
    // destroys these.
    void DestroyAtOnce(D3D10DDI_HRESOURCE resource) {
        Unbind(resource);
        DestroyObject(resource.pDrvPrivate, true);
    }

    // The same as Destroy when the driver next lets the runtime do what it has put off.
    template <IsHandle Handle>
    void DestroyLater(Handle handle) {
        const std::scoped_lock lock(mutex_);
        destroyedLater_.push_back(handle.pDrvPrivate);
    }

    // --- memory ----------------------------------------------------------------------------------------------------

    // Through the function that the runtime chooses for such a resource.
    D3D10DDI_MAPPED_SUBRESOURCE Map(D3D10DDI_HRESOURCE resource, D3D10_DDI_MAP type, UINT subresource = 0,
                                    UINT flags = 0);
    void Unmap(D3D10DDI_HRESOURCE resource, UINT subresource = 0);
    void Update(D3D10DDI_HRESOURCE resource, const void* contents, UINT rowPitch = 0, UINT depthPitch = 0,
                UINT subresource = 0, const D3D10_DDI_BOX* box = nullptr, UINT copyFlags = 0);

    // What lies in a resource's memory now, row by row without gaps. It asks the driver nothing: a compressed or
    // renamed resource has to be copied to a staging resource and mapped instead.
    template <class Element = uint32_t>
    std::vector<Element> Contents(D3D10DDI_HRESOURCE resource, UINT mip = 0, UINT slice = 0) {
        return ElementsOf<Element>(Read(resource, mip, slice));
    }

    // The same for the memory that a present handed over; for slice 0 of its first mip.
    template <class Element = uint32_t>
    std::vector<Element> Contents(const Present& present) {
        return ElementsOf<Element>(ReadMemory(present.sources.at(0)));
    }

    // --- the rest --------------------------------------------------------------------------------------------------

    // Submits everything and lets the GPU finish it.
    void Finish();

    // Returns when the driver has carried out all calls so far. Whatever looks behind the driver's tables does this.
    void CatchUp();

    // What the driver reported since the last call, in order.
    std::vector<HRESULT> TakeErrors();

    // Errors that would end the device are faults, but for tests that make calls which no runtime would make.
    bool bearsAllErrors = false;

    // DXGI's part after a flip: every buffer gets the memory of the next one.
    HRESULT Rotate(std::span<const D3D10DDI_HRESOURCE> buffers);

    // Moves the device functions to another place, as the runtime may at any time.
    void MoveFunctions();

    PfnRetrieveSubObject retrieveSubObject = nullptr;

private:
    struct Object {
        HandleMemory memory;
        RuntimeHandle name;  // the driver may still use it when the object is gone, so it never comes again
        std::function<void()> destroy;
        std::optional<ResourceRecord> resource;

        bool IsPrimary() const { return resource && resource->IsPrimary(); }
    };

    template <class Handle, class Size, class Creator, class Destroyer>
    Handle CreateObject(Size size, Creator create, Destroyer destroy, std::optional<ResourceRecord> resource = {});
    void DestroyObject(void* address, bool endsAtOnce = false);
    void DestroyWhatWaits();
    void UnbindObject(const void* object);
    template <uint32_t slot>
    bool IsInForce();  // the last call of this setter has not been replaced by another's
    Object* Find(const void* address);
    RuntimeHandle NameOf(const void* address);
    const ResourceRecord& Description(D3D10DDI_HRESOURCE resource);
    D3D10DDI_HRESOURCE CreateResourceFrom(ResourceRecord record, const D3D10_DDIARG_SUBRESOURCE_UP* contents);
    std::vector<std::byte> Read(D3D10DDI_HRESOURCE resource, UINT mip, UINT slice);
    std::vector<std::byte> ReadMemory(D3DKMT_HANDLE allocation);
    template <class Element>
    static std::vector<Element> ElementsOf(const std::vector<std::byte>& bytes) {
        std::vector<Element> elements(bytes.size() / sizeof(Element));
        std::copy_n(bytes.data(), elements.size() * sizeof(Element), reinterpret_cast<std::byte*>(elements.data()));
        return elements;
    }
    void BindDefaultState();

    struct Callbacks;
    static const D3D11DDI_CORELAYER_DEVICECALLBACKS kCallbacks;

    HandleMemory memory_;
    std::unique_ptr<D3D11DDI_DEVICEFUNCS> functions_ = std::make_unique<D3D11DDI_DEVICEFUNCS>();
    std::unique_ptr<DXGI_DDI_BASE_FUNCTIONS> dxgiFunctions_ = std::make_unique<DXGI_DDI_BASE_FUNCTIONS>();

    // Several threads create and destroy objects, and errors come from the driver's own as well.
    std::mutex mutex_;
    std::vector<HRESULT> errors_;
    static thread_local uint32_t errorsOnThisThread_;  // how a creation, which has no result, is seen to fail
    std::vector<std::unique_ptr<Object>> objects_;
    std::vector<void*> destroyedLater_;
    size_t misalignment_ = 0;
    bool destroysFailedObjects_ = false;
};

}  // namespace host
