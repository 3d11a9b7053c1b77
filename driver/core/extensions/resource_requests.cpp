#include "driver/adapter/adapter.h"
#include "driver/core/cmdbuf/flush.h"
#include "driver/core/extensions/extensions.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/surfaces/channel_layout.h"
#include "driver/core/resources/surfaces/surface_allocation.h"
#include "platform/memory.h"

#include <cstring>

namespace CORE {
namespace {

constexpr size_t kAddressAt = 2;  // among the arguments of requests for auxiliary data

ResourceExtension& ExtensionOf(Resource& resource) {
    if (!resource.extension) resource.extension = std::make_unique<ResourceExtension>();
    return *resource.extension;
}

// For addresses that the application gives.
template <class Value>
HRESULT WriteTo(void* address, const Value& value) {
    if (!platform::IsWritable(address, sizeof value)) return E_OUTOFMEMORY;
    std::memcpy(address, &value, sizeof value);
    return S_OK;
}

// --- the application's own memory -----------------------------------------------------------------------------------

bool IsOnPages(const D3D10_DDIARG_SUBRESOURCE_UP& memory) {
    return reinterpret_cast<uintptr_t>(memory.pSysMem) % kPage == 0 && memory.SysMemPitch % kPage == 0;
}

// Whole pages that hold all that the GPU may touch.
bool CanBeMemoryOf(const Device& device, const ResourceDesc& desc, const D3D10_DDIARG_SUBRESOURCE_UP* memory) {
    return desc.IsBuffer() && !desc.IsShared() && !desc.IsHiddenFromCpu() && !desc.IsTilePool() && memory &&
           IsOnPages(*memory) && uint64_t{desc.ByteSize()} + GuardBytes(device, desc) <= memory->SysMemPitch &&
           platform::IsWritable(memory->pSysMem, memory->SysMemPitch);
}

void UseOwnMemory(Resource& buffer, const D3D10_DDIARG_SUBRESOURCE_UP& memory) {
    auto* const bytes = static_cast<std::byte*>(const_cast<void*>(memory.pSysMem));
    ExtensionOf(buffer).ownMemory = {bytes, memory.SysMemPitch};
    buffer.ring = {};
}

// --- layouts --------------------------------------------------------------------------------------------------------

HRESULT UsePrivateFormat(uint32_t format, ResourceDesc& desc) {
    desc.format = format;
    const FormatInfo& info = desc.Format();
    const bool isWhole = desc.mip0.TexelWidth % info.blockWidth == 0 && desc.mip0.TexelHeight % info.blockHeight == 0;
    return isWhole && desc.mipLevels == 1 && info.elementBytes != 0 ? S_OK : E_INVALIDARG;
}

// Pictures have their channels apart then. Contents come as a whole, which only a copy can take apart.
void UsePlainLayout(const Request& request, bool hasContents, Resource& resource) {
    ResourceExtension& extension = ExtensionOf(resource);
    extension.hasPlainLayout = true;
    if (hasContents || !CanHoldChannelsApart(resource.desc)) return;
    extension.neighbours = request.arguments[2] & 1 ? 3 : 4;
    HoldChannelsApart(resource.desc, extension.neighbours);
}

// Where the three planes begin. Both colour differences share one in all formats that there are.
HRESULT TellPlanes(Device& device, const Resource& resource, void* address) {
    const SurfaceLayout& layout = resource.Layout();
    const auto offsetOf = [&](uint32_t slice, uint32_t plane) {
        return static_cast<uint32_t>(device.adapter.layouts->PlaceSubresource(layout, 0, slice, plane).offset);
    };
    if (NeighboursIn(resource)) return WriteTo(address, std::array{offsetOf(0, 0), offsetOf(1, 0), offsetOf(2, 0)});
    if (resource.auxRecord || layout.request.planeCount < 2) return S_OK;
    return WriteTo(address, std::array{0u, offsetOf(0, 1), offsetOf(0, 1)});
}

}  // namespace

HRESULT PrepareRequested(Device& device, const Request& request, const D3D11DDIARG_CREATERESOURCE& arguments,
                         Resource& resource) {
    using namespace resource_request;
    ResourceDesc& desc = resource.desc;
    const bool isStaging = desc.usage == D3D10_DDI_USAGE_STAGING;
    const bool isOwn = request.code == kOwnMemory || request.code == kOwnMemoryDirectAccess;
    if (isOwn && CanBeMemoryOf(device, desc, arguments.pInitialDataUP))
        UseOwnMemory(resource, *arguments.pInitialDataUP);
    else if (request.code == kOwnMemoryDirectAccess)
        return kErrNullArgument;

    if ((request.code == kDirectAccess || request.code == kOwnMemoryDirectAccess) && !isStaging)
        ExtensionOf(resource).memoryRecords.resize(desc.SubresourceCount());
    if (request.code == kAuxiliaryAccess) ExtensionOf(resource).auxiliaryRecords.resize(desc.SubresourceCount());
    if (request.code == kPlainLayout) UsePlainLayout(request, arguments.pInitialDataUP, resource);
    if (request.code == kPrivateFormat) return UsePrivateFormat(kDxgiFormatCount + request.arguments[0], desc);
    return S_OK;
}

HRESULT CompleteRequested(Device& device, const Request& request, Resource& resource) {
    if (request.code == resource_request::kPlainLayout) return TellPlanes(device, resource, request.Address(0));
    if (request.code != resource_request::kAuxiliaryAccess || !request.arguments[kAddressAt]) return S_OK;
    if (resource.desc.usage != D3D10_DDI_USAGE_STAGING)
        return WriteTo(request.Address(kAddressAt), static_cast<uint32_t>(PlaceOfAuxiliary(resource).size));

    // There the argument is a size.
    ResourceExtension& extension = *resource.extension;
    extension.auxiliaryBytes = request.arguments[kAddressAt];
    extension.auxiliary.resize((uint64_t{extension.auxiliaryBytes} + kPage - 1) / kPage);
    return S_OK;
}

void AddRequested(const ResourceExtension& extension, LayoutRequest& request) {
    if (!extension.memoryRecords.empty()) request.flags.Set(LayoutFlag::LocalMemory, false);
    if (extension.neighbours) {  // linear, so that an offset says all of a slice's place
        request.flags.Set(extension.neighbours == 4 ? kFourNeighbours : kThreeNeighbours);
        request.flags.Set(LayoutFlag::Linear);
    }
    if (extension.ownMemory.empty()) return;
    request.flags.Set(LayoutFlag::LocalMemory, false);
    request.flags.Set(LayoutFlag::ExistingMemory);
    request.flags.Set(LayoutFlag::CpuBacked);
    request.existingMemory = reinterpret_cast<uintptr_t>(extension.ownMemory.data());
    request.existingMemorySize = extension.ownMemory.size();
}

HRESULT NameIfAsked(Device& device, Resource& resource) {
    const std::optional<Request> request = TakeRequest(device, RequestTarget::AnyObject);
    return request ? NameObject(device, *request, &resource, ExtensionOf(resource).registration) : S_OK;
}

void LeaveOwnMemory(Device& device, Resource& resource) {
    if (IsInBatch(device, resource.main)) FlushDevice(device);
    if (IsBusy(device, resource.main)) WaitForFence(device, resource.main.lastUseFence);
}

}  // namespace CORE
