// Creation and destruction of a device's objects.
#include "host/runtime/device.h"
#include "host/runtime/surface_reader.h"

#include "host/kernel/any_threads_work.h"

#include <algorithm>
#include <atomic>
#include <stdexcept>
#include <utility>

namespace host {
namespace {

// Gives 16, 32, 48 and so on, from one counter for all devices and threads. The addition returns
// the new value, so names don't start at null, which NameOf keeps for unknown objects.
RuntimeHandle NextName() {
    constexpr uintptr_t kStep = 16;  // layers have names of their own between two
    static std::atomic<uintptr_t> last = 0;
    return reinterpret_cast<RuntimeHandle>(last += kStep);
}

}  // namespace

// The driver's functions run without the lock, since SetError takes the same mutex during them.
// size and create are used only within this call and may refer to the caller's locals; destroy is
// kept in the object and may hold only what lives as long as the device.
template <class Handle, class Size, class Creator, class Destroyer>
Handle Device::CreateObject(Size size, Creator create, Destroyer destroy, std::optional<ResourceRecord> resource) {
    std::unique_lock lock(mutex_);
    // Moves the start of each object's memory on from that of the last: with an alignment of 4 the
    // offsets would go 4, 8, 12, 0 and round again. A driver that counts on more than is promised
    // can then be caught.
    const size_t misalignment = misalignment_ = (misalignment_ + HandleMemory::kPromisedAlignment) % 16;
    lock.unlock();

    auto object =
        std::make_unique<Object>(Object{HandleMemory(size(), misalignment), NextName(), {}, std::move(resource)});
    const Handle handle{object->memory.Address()};
    object->destroy = [destroy, handle] { destroy(handle); };
    const AnyThreadsWork work(object->IsPrimary());
    const uint32_t errorsBefore = errorsOnThisThread_;
    create(handle, object->name);
    const bool failed = errorsOnThisThread_ != errorsBefore;

    lock.lock();
    if (!failed) {
        // Listed only once created: until then Find and NameOf don't know the address. New objects
        // go to the end, an order that the destructor relies on.
        objects_.push_back(std::move(object));
        return handle;
    }
    // Some runtimes destroy an object whose creation failed and some don't: drivers have to bear both.
    destroysFailedObjects_ = !destroysFailedObjects_;
    // Copied under the lock, as another thread may flip it at once. It starts false, so the first
    // failed object is destroyed, the second not, the third again.
    const bool destroyIt = destroysFailedObjects_;
    lock.unlock();
    if (destroyIt) object->destroy();
    kernel.NoteDestroyed(object->name);
    return {};
}

Device::Object* Device::Find(const void* address) {
    const std::scoped_lock lock(mutex_);
    // The pointer stays good after the lock is gone and while objects are added, because the list
    // holds pointers to them; it ends when the object is destroyed.
    const auto found =
        std::ranges::find(objects_, address, [](const auto& object) { return object->memory.Address(); });
    return found == objects_.end() ? nullptr : found->get();
}

RuntimeHandle Device::NameOf(const void* address) {
    const Object* const object = Find(address);
    return object ? object->name : nullptr;
}

void Device::DestroyObject(void* address, bool endsAtOnce) {
    // A failed creation gives a null handle, which may be destroyed like any other.
    if (!address) return;
    std::unique_ptr<Object> object;
    {
        const std::scoped_lock lock(mutex_);
        const auto found =
            std::ranges::find(objects_, address, [](const auto& each) { return each->memory.Address(); });
        if (found == objects_.end()) throw std::invalid_argument("an object is destroyed that is not there");
        // Taken off the list before the driver is called: a second thread with the same handle
        // finds nothing and throws, instead of destroying it twice. erase keeps the order of the
        // rest, and the memory behind the handle lasts until the driver has finished with it.
        object = std::move(*found);
        objects_.erase(found);
    }
    const AnyThreadsWork work(endsAtOnce || object->IsPrimary());
    object->destroy();
    kernel.NoteDestroyed(object->name);
}

void Device::DestroyWhatWaits() {
    // Takes the whole list and lets the lock go, because Destroy locks again. What is put off
    // meanwhile waits for the next time.
    const auto waiting = [this] {
        const std::scoped_lock lock(mutex_);
        return std::exchange(destroyedLater_, {});
    }();
    // Destroy also unbinds, which can repeat setters, so this belongs on the thread that draws.
    for (void* const address : waiting) Destroy(D3D10DDI_HRESOURCE{address});
}

// --- resources -----------------------------------------------------------------------------------------------------

const ResourceRecord& Device::Description(D3D10DDI_HRESOURCE resource) {
    // The result points into the object and is good only while the resource exists. Null handles
    // and objects that are no resources end in the exception.
    const Object* object = Find(resource.pDrvPrivate);
    if (!object || !object->resource) throw std::invalid_argument("this is no resource of the device");
    return *object->resource;
}

D3D10DDI_HRESOURCE Device::CreateResourceFrom(ResourceRecord description, const D3D10_DDIARG_SUBRESOURCE_UP* contents) {
    // The lambdas refer to this record, which holds because CreateObject has used them before it
    // returns; the object keeps its own copy of the description.
    const D3D11DDIARG_CREATERESOURCE record = description.Get(contents);
    const auto resource =
        CreateObject<D3D10DDI_HRESOURCE>([&] { return CalcPrivateResourceSize(&record); },
                                         [&](D3D10DDI_HRESOURCE handle, RuntimeHandle hRT) {
                                             const ResourceInCreation inCreation(hRT);
                                             CreateResource(&record, handle, hRT);
                                         },
                                         [this](D3D10DDI_HRESOURCE handle) { DestroyResource(handle); }, description);
    if (resource.pDrvPrivate && record.MiscFlags & kResourceMiscCrossAdapter) {
        const auto memory = kernel.Share(NameOf(resource.pDrvPrivate)).allocations;
        if (memory.size() != 1 || !IsForEveryGpu(*memory.front()))
            ReportFault("the memory of a cross-adapter resource isn't what another GPU can read");
    }
    return resource;
}

D3D10DDI_HRESOURCE Device::Create(const Buffer& buffer, const void* contents) {
    // A buffer is a single row, so both pitches are its whole size. Without contents this record
    // isn't passed on at all.
    const D3D10_DDIARG_SUBRESOURCE_UP initial{contents, buffer.size, buffer.size};
    return CreateResourceFrom(ResourceRecord(buffer), contents ? &initial : nullptr);
}

D3D10DDI_HRESOURCE Device::Create(const Texture& texture, std::span<const D3D10_DDIARG_SUBRESOURCE_UP> contents) {
    // Only the pointer goes on from here, so the count has to be right: 3 mips and 2 slices need 6
    // entries.
    if (!contents.empty() && contents.size() != size_t{texture.mips} * texture.slices)
        throw std::invalid_argument("a texture needs contents for all its subresources, or none");
    return CreateResourceFrom(ResourceRecord(texture), contents.empty() ? nullptr : contents.data());
}

D3D10DDI_HRESOURCE Device::Open(Device& owner, D3D10DDI_HRESOURCE resource) {
    const MemoryManager::SharedMemory memory = owner.kernel.Share(owner.NameOf(resource.pDrvPrivate));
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
                                                // Opened only here because the handles belong to the
                                                // new object's name. They are written into infos, to
                                                // which open already points, so the driver has them
                                                // in OpenResource but not yet when it is asked for
                                                // the size.
                                                const auto handles = kernel.Open(memory, hRT);
                                                for (size_t i = 0; i < handles.size(); ++i)
                                                    infos[i].hAllocation = handles[i];
                                                const uint32_t errorsBefore = errorsOnThisThread_;
                                                OpenResource(&open, handle, hRT);
                                                // The object won't be listed, so its handles are
                                                // given back at once. CreateObject then sees the
                                                // same error, as the count is not reset.
                                                if (errorsOnThisThread_ != errorsBefore) kernel.Close(hRT);
                                            },
                                            [this](D3D10DDI_HRESOURCE handle) { DestroyResource(handle); },
                                            owner.Description(resource));
}

// --- everything else that has one record and the same three functions ----------------------------------------------

#define CREATED_FROM(Handle, Kind, record)                                                             \
    CreateObject<Handle>([&] { return CalcPrivate##Kind##Size(record); },                              \
                         [&](Handle handle, RuntimeHandle hRT) { Create##Kind(record, handle, hRT); }, \
                         [this](Handle handle) { Destroy##Kind(handle); })

// The resource has to be one of this device's and still exist: Description throws otherwise, even
// for the null handle of a failed creation. This holds for the other views too.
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

D3D10DDI_HRASTERIZERSTATE Device::Create(const D3DWDDM2_0DDI_RASTERIZER_DESC& state) {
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
    // Null for an empty stream; without the check the pointer would be one past the end, and
    // reading through it undefined.
    const UINT* Tokens() const { return words_.size() == kWordsBefore ? nullptr : words_.data() + kWordsBefore; }

private:
    static constexpr size_t kWordsBefore = 65536 / sizeof(uint32_t);
    std::vector<uint32_t> words_;
};

D3D11_1DDIARG_STAGE_IO_SIGNATURES SignaturesOf(const Shader& shader) {
    return {shader.inputs.data(), shader.inputs.size(), shader.outputs.data(), shader.outputs.size()};
}

// The order is that of the numbers in Direct3D's token streams, from 0 for pixel to 5 for compute,
// and must stay so.
enum class ProgramType : uint32_t { Pixel, Vertex, Geometry, Hull, Domain, Compute };

}  // namespace

D3D10DDI_HSHADER Device::Create(const Shader& shader) {
    const ShaderFile file(shader.tokens);
    const UINT* code = file.Tokens();
    if (!code) throw std::invalid_argument("a shader needs its token stream");
    const auto stage = SignaturesOf(shader);
    const D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES tessellation{
        stage.pInputSignature,           stage.NumInputSignatureEntries, stage.pOutputSignature,
        stage.NumOutputSignatureEntries, shader.patchConstants.data(),   shader.patchConstants.size()};
    // The stage stands in the upper 16 bits of the first token: 0x00010050 gives 1, a vertex
    // shader.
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
        // Reached for numbers above 5, after the driver has been asked for the size. No lock is
        // held and the object isn't listed yet, so it goes away with the exception.
        throw std::invalid_argument("the token stream is for no stage that exists");
    };
    return CreateObject<D3D10DDI_HSHADER>(
        [&] {
            // Has to choose the same signatures as the creation, or the driver would size the
            // memory from other data. A compute shader is sized with them, though its creation
            // takes none.
            return tessellates ? CalcPrivateTessellationShaderSize(code, &tessellation)
                               : CalcPrivateShaderSize(code, &stage);
        },
        create, [this](D3D10DDI_HSHADER handle) { DestroyShader(handle); });
}

D3D10DDI_HSHADER Device::Create(const StreamOutputShader& shader) {
    const ShaderFile file(shader.geometry.tokens);
    const auto stage = SignaturesOf(shader.geometry);
    // An empty stream isn't refused here: the record then holds a null pointer for the code. It
    // refers to file and shader, both of which last until the creation is over.
    const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT record{
        file.Tokens(),         shader.declaration.data(), shader.declaration.size(),
        shader.strides.data(), shader.strides.size(),     shader.rasterizedStream};
    return CreateObject<D3D10DDI_HSHADER>([&] { return CalcPrivateGeometryShaderWithStreamOutput(&record, &stage); },
                                          [&](D3D10DDI_HSHADER handle, RuntimeHandle hRT) {
                                              CreateGeometryShaderWithStreamOutput(&record, handle, hRT, &stage);
                                          },
                                          [this](D3D10DDI_HSHADER handle) { DestroyShader(handle); });
}

}  // namespace host
