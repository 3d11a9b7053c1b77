/*
 * Packs sampler descriptions into records at creation, together with the border colour and whether
 * it is needed. Ordinary filters go through SetFilter and then SetLevelsOfDetail, where the
 * adapter's switches can force anisotropy or forbid negative bias; the text filter skips both. A
 * value requested by the application is added last, before the record is packed. The size of the
 * text filter belongs to no sampler and is sent straight into the command stream.
 */
#include "driver/adapter/adapter.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/state/state_creation.h"
#include "kernel_driver/adapter_fields.h"

#include <cmath>

namespace CORE {
namespace {

// The parts of the runtime's filter.
constexpr uint32_t kLinearMip = 0x01, kLinearMagnify = 0x04, kLinearMinify = 0x10, kAnisotropic = 0x40;
// 0x15 in all; together with kAnisotropic it makes 0x55, the runtime's anisotropic filter.
constexpr uint32_t kAllLinear = kLinearMip | kLinearMagnify | kLinearMinify;
constexpr uint32_t kText = 0x80000000;  // texels are single bits

constexpr uint32_t kMostAnisotropy = 16;
constexpr float kLargestLod = 14;
constexpr float kLeastBias = -16, kLargestBias = 16 - 1.0f / 256;  // what the field holds

TexelFilter TexelFilterOf(uint32_t filter, uint32_t linearBit) {
    return filter & linearBit ? TexelFilter::Linear : TexelFilter::Point;
}

// The cast needs Reduction to number its values as the runtime does: 0x95, a comparison with
// linear filtering, has 1 in these two bits.
Reduction ReductionOf(uint32_t filter) {
    return Reduction{static_cast<uint8_t>(GetBits<8, 7>(filter))};
}

// 0 when the sampler takes the same number of texels in every direction.
uint32_t AnisotropyOf(const D3D10_DDI_SAMPLER_DESC& given, uint32_t forcedLevel) {
    // The reduction bits are masked off, so comparison, minimum and maximum variants of a filter
    // are recognised too.
    const uint32_t filter = given.Filter & (kAllLinear | kAnisotropic);
    const bool isAnisotropic = filter == (kAllLinear | kAnisotropic) && given.MaxAnisotropy != 1;
    const bool isForced =
        forcedLevel != 0 && filter == kAllLinear && ReductionOf(given.Filter) != Reduction::Comparison;
    if (!isAnisotropic && !isForced) return 0;
    // A forced level replaces the application's own. Filter 0x55 with a maximum of 8 gives 8, or
    // 16 if 16 is forced. Filter 0x15 gives 4 if 4 is forced, but its comparison variant 0x95
    // stays at 0. A maximum of 0 is raised to 1.
    return std::clamp(forcedLevel ? forcedLevel : given.MaxAnisotropy, 1u, kMostAnisotropy);
}

void SetFilter(const D3D10_DDI_SAMPLER_DESC& given, const Switches& switches, SamplerRecord& record) {
    record.mip = given.Filter & kLinearMip ? MipFilter::Linear : MipFilter::Point;
    record.magnify = TexelFilterOf(given.Filter, kLinearMagnify);
    record.minify = TexelFilterOf(given.Filter, kLinearMinify);
    // Has to follow the plain filters, which it overrides. The mip filter stays as it was, and a
    // level of 0 leaves all three alone.
    if (const uint32_t level = AnisotropyOf(given, switches.anisotropy)) {
        record.magnify = record.minify = TexelFilter::Anisotropic;
        record.anisotropicAlgorithm = true;
        record.anisotropy = AnisotropyCode(level);
    }
    record.reduction = ReductionOf(given.Filter);
    // Without a comparison the application's function is ignored and ALWAYS takes its place.
    record.shadowFunction = record.reduction == Reduction::Comparison ? CodeFor(kShadowFunction, given.ComparisonFunc)
                                                                      : kShadowFunction[D3D10_DDI_COMPARISON_ALWAYS];
}

void SetLevelsOfDetail(const D3D10_DDI_SAMPLER_DESC& given, const Switches& switches, SamplerRecord& record) {
    // With the switch on, the lower limit rises to 0: a bias of -1.5 becomes 0, while 1.5 stays.
    record.lodBias = std::clamp(given.MipLODBias, switches.noNegativeLodBias ? 0 : kLeastBias, kLargestBias);
    record.minimumLod = std::clamp(given.MinLOD, 0.0f, kLargestLod);
    record.maximumLod = std::clamp(given.MaxLOD, 0.0f, kLargestLod);
    // The nearest level must not lie behind the last one.
    const float wholeLevel = std::floor(record.maximumLod);
    // With point mips a maximum of 3.3 becomes 3, while 3.5 and 3.7 stay. This reads record.mip,
    // so SetFilter has to run first.
    if (record.mip == MipFilter::Point && record.maximumLod - wholeLevel < 0.5f) record.maximumLod = wholeLevel;
}

// Applications may ask for a value that the description doesn't have. Samplers with more than that are gone.
HRESULT AddRequested(Device& device, SamplerRecord& record) {
    // The request is used up whatever its code is. Any code but kSamplerValue makes creation fail,
    // and the record is then dropped unpacked.
    const std::optional<Request> request = TakeRequest(device, RequestTarget::Sampler);
    if (!request) return S_OK;
    record.extension = request->arguments[0];
    return request->code == state_request::kSamplerValue ? S_OK : kErrNullArgument;
}

HRESULT TranslateSampler(Device& device, const D3D10_DDI_SAMPLER_DESC& given, SamplerState& sampler) {
    // Clamping can't bring NaN into range, as each comparison with it is false, so it is refused
    // here.
    if (std::isnan(given.MipLODBias) || std::isnan(given.MinLOD) || std::isnan(given.MaxLOD)) return E_INVALIDARG;

    const bool mirrorsW =
        given.AddressW == D3D10_DDI_TEXTURE_ADDRESS_MIRROR || given.AddressW == D3D10_DDI_TEXTURE_ADDRESS_MIRRORONCE;
    const bool roundsU = mirrorsW || !device.info.Has(adapter_info::kRoundsUOfMirrorsOnly);
    SamplerRecord record{
        .anisotropicAlgorithm = false,
        .address = {CodeFor(kAddressMode, given.AddressU), CodeFor(kAddressMode, given.AddressV),
                    CodeFor(kAddressMode, given.AddressW)},
        .roundAddress = {true, true, roundsU},
    };
    // The whole value is compared, so the text filter can't be combined with other filter bits. It
    // reads the first level alone, and the application's range and bias are ignored.
    if (given.Filter == kText) {
        record.mip = MipFilter::Point;
        record.magnify = record.minify = TexelFilter::Monochrome;
        record.maximumLod = 0;
        record.shadowFunction = kShadowFunction[D3D10_DDI_COMPARISON_ALWAYS];
    } else {
        record.application = true;
        SetFilter(given, device.adapter.switches, record);
        SetLevelsOfDetail(given, device.adapter.switches, record);
    }
    if (const HRESULT hr = AddRequested(device, record); Failed(hr)) return hr;
    sampler.record = record.Dwords();
    std::ranges::copy(given.BorderColor, sampler.borderColor.begin());
    // One direction with border addressing is enough.
    sampler.usesBorder = given.AddressU == D3D10_DDI_TEXTURE_ADDRESS_BORDER ||
                         given.AddressV == D3D10_DDI_TEXTURE_ADDRESS_BORDER ||
                         given.AddressW == D3D10_DDI_TEXTURE_ADDRESS_BORDER;
    return S_OK;
}

}  // namespace

void DDI_CALL CreateSampler(D3D10DDI_HDEVICE hDevice, const D3D10_DDI_SAMPLER_DESC* pSamplerDesc,
                            D3D10DDI_HSAMPLER hSampler, RuntimeHandle) {
    CreateStateObject<SamplerState>(hDevice, pSamplerDesc, hSampler.pDrvPrivate, ErrorSite::Sampler, TranslateSampler);
}

void DDI_CALL DestroySampler(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSAMPLER hSampler) {
    ReleaseObject<SamplerState>(hDevice, hSampler.pDrvPrivate);
}

// Takes effect in stream order, for the draws that follow. If no room can be had, the size isn't
// sent.
void DDI_CALL SetTextFilterSize(D3D10DDI_HDEVICE hDevice, UINT width, UINT height) {
    Device& device = DeviceFrom(hDevice);
    if (Failed(BeginGraphicsCall(device, {.commands = SizeOf<MonofilterSize>}))) return;
    device.commands.stream.Write(MonofilterSize{width, height});
}

}  // namespace CORE
