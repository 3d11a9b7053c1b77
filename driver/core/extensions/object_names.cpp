/*
 * Gives new objects the numbers that applications choose for them and reports failures.
 * NameIfAsked calls NameObject, which puts the object into the device's registry, and on failure
 * translates the creation's error site into that of its request.
 */
#include "driver/core/extensions/extensions.h"

#include <algorithm>
#include <utility>

namespace CORE {
namespace {

// Where a creation and its request don't share a site.
constexpr std::pair<ErrorSite, ErrorSite> kRequestSites[] = {
    {ErrorSite::BlendState, ErrorSite::BlendStateRequest},
    {ErrorSite::DepthStencilState, ErrorSite::DepthStencilStateRequest},
    {ErrorSite::DomainShader, ErrorSite::DomainShaderRequest},
    {ErrorSite::GeometryShader, ErrorSite::GeometryShaderRequest},
    {ErrorSite::GeometryShaderStreamOutput, ErrorSite::GeometryShaderRequest},
    {ErrorSite::HullShader, ErrorSite::HullShaderRequest},
    {ErrorSite::PixelShader, ErrorSite::PixelShaderRequest},
    {ErrorSite::CreateQuery, ErrorSite::QueryRequest},
    {ErrorSite::RasterizerState, ErrorSite::RasterizerStateRequest},
    {ErrorSite::RenderTargetView, ErrorSite::RenderTargetViewRequest},
    {ErrorSite::Sampler, ErrorSite::SamplerRequest},
    {ErrorSite::VertexShader, ErrorSite::VertexShaderRequest},
};

// A creation that isn't in the table shares its site with its request and is returned as it is.
// Both geometry shader creations lead to the same request site.
ErrorSite RequestSiteOf(ErrorSite creation) {
    const auto* sites = std::ranges::find(kRequestSites, creation, &std::pair<ErrorSite, ErrorSite>::first);
    return sites == std::end(kRequestSites) ? creation : sites->second;
}

}  // namespace

HRESULT NameObject(Device& device, const Request& request, const void* object, Registration& registration) {
    // Low word first: arguments 5 and 1 make 0x100000005.
    const uint64_t number = uint64_t{request.arguments[1]} << 32 | request.arguments[0];
    // Add refuses 0 and numbers in use, and both come back as the same error.
    return device.extensions->objects.Add(number, object, registration) ? S_OK : kErrNullArgument;
}

bool NameIfAsked(Device& device, const Request& request, const void* object, Registration& registration,
                 ErrorSite site) {
    const HRESULT hr = NameObject(device, request, object, registration);
    if (Failed(hr)) ReportError(device, hr, RequestSiteOf(site));
    return Succeeded(hr);
}

}  // namespace CORE
