#include "driver/core/resources/resource.h"

#include "driver/core/resources/pending_work.h"

namespace CORE {
namespace {

constexpr uint32_t kWritableByGpu =
    D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_DEPTH_STENCIL | D3D11_DDI_BIND_UNORDERED_ACCESS;

}  // namespace

Resource::Resource(const ResourceDesc& description)
    : desc(description),
      depth(desc.IsDepthStencil() ? std::make_unique<DepthAux>(desc) : nullptr),
      pendingClear(desc.Binds(kWritableByGpu) ? std::make_unique<PendingClear>() : nullptr) {}

Resource::~Resource() = default;

}  // namespace CORE
