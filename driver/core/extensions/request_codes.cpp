/*
 * Decides which requests the driver accepts and carries out those that concern the whole device.
 * FindRequest looks up a record's tag and code in one constant table, then tests the version range
 * and, where there is one, a condition on the adapter or the arguments. The row it returns tells
 * the caller which target the request has and, if run is set, what to call at once.
 */
#include "driver/core/extensions/request_codes.h"

#include "driver/core/extensions/extensions.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/products.h"
#include "platform/memory.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace CORE {
namespace {

// --- what an adapter must have --------------------------------------------------------------------------------------

bool HasShadingLists(const AdapterInfo& info, const Request&) {
    return products::kShadeByLists.Has(info.Get(adapter_info::kProductFamily));
}

// A value above 3 makes FindRequest return null, as if the code were unknown.
bool IsKnownPreference(const AdapterInfo&, const Request& request) {
    return request.arguments[0] <= 3;
}

bool HasPrivateFormat(const AdapterInfo& info, const Request& request) {
    struct Formats {
        uint32_t last;
        AdapterBit feature;
    };
    // Ranges of format numbers by their last value, in ascending order as the binary search needs.
    constexpr Formats kFormats[] = {
        {27, adapter_info::kPrivateFormats},
        {37, adapter_info::kPrivateVolumeFormats},
        {51, adapter_info::kPrivateFloatFormats},
        {61, adapter_info::kPrivateVolumeFormats},
    };
    // Finds the first range that ends at or after the number: 27 gives the first row, 28 the
    // second and 40 the third. 62 lies past the last and is refused.
    const auto* formats = std::ranges::lower_bound(kFormats, request.arguments[0], {}, &Formats::last);
    return formats != std::end(kFormats) && info.Has(formats->feature);
}

// --- what the device does at once -----------------------------------------------------------------------------------

HRESULT OverlapWrites(Device& device, const Request&) {
    AskToOverlapWrites(device, true);
    return S_OK;
}

HRESULT OrderWrites(Device& device, const Request&) {
    AskToOverlapWrites(device, false);
    return S_OK;
}

struct ShadingRecord {
    uint32_t mode;
    std::array<float, 4> parameters;
};

HRESULT ShadeCoarsely(Device& device, const Request& request) {
    ShadingRecord record;
    // The record takes the first five argument words: the mode from word 0 and the parameters from
    // words 1 to 4.
    std::memcpy(&record, request.arguments.data(), sizeof record);
    AskForCoarseShading(device, {record.mode, record.parameters});
    return S_OK;
}

// The hardware knows one rate at a time, the first of the list.
HRESULT ShadeByList(Device& device, const Request& request) {
    constexpr uint32_t kMostRecords = 16;
    const void* const records = request.Address(2);
    ShadingRecord first;
    // Argument 0 is the length of the list and argument 2 its address. Only the first record is
    // read, so only that one has to be readable.
    if (request.arguments[0] > kMostRecords || !platform::IsReadable(records, sizeof first)) return E_OUTOFMEMORY;
    std::memcpy(&first, records, sizeof first);
    AskForCoarseShading(device, {first.mode, first.parameters});
    return S_OK;
}

HRESULT ShowAuxiliary(Device& device, const Request& request) {
    // TakesAuxiliary tests the flag when it is called, so a change also reaches resources that
    // exist already.
    device.extensions->showsAuxiliary = request.arguments[1] != 0;
    return S_OK;
}

// For a code that has a row but isn't carried out. Accept reports E_NOTIMPL, whereas a code
// without a row makes TakeRequestRecord report E_OUTOFMEMORY.
HRESULT Refuse(Device&, const Request&) {
    return E_NOTIMPL;
}

// --- the table ------------------------------------------------------------------------------------------------------

constexpr RequestRow::Versions kAll{}, kSince5{0x50000}, kSince6{0x60000}, kOnly6{0x60000, 0x60000},
    kFrom4To6{0x40000, 0x60000};

// clang-format off
constexpr auto kRequests = [] {
    namespace state = state_request;
    namespace resource = resource_request;
    using enum RequestTag;
    using enum RequestTarget;
    // The columns are tag, code or inclusive range of codes, target, versions, condition and
    // action. The search stops at the first row that fits tag and code, so a range mustn't hide a
    // later row of its tag. The same code can differ by tag: kOverlapWrites does nothing under
    // State but runs OverlapWrites under SecondState and FirstState.
    return std::to_array<RequestRow>({
        {State,       state::kCustomShader,                            PixelShader},
        {State,       state::kConservativeRasterization,               Rasterizer},
        {State,       state::kCountedShaders,                          PixelShader},
        {State,       {state::kOverlapWrites, state::kLastMultiDraw},  Nothing},
        {State,       state::kShadeCoarsely,                           Device, kSince5, nullptr, ShadeCoarsely},
        {State,       state::kFreshShader,                             PixelShader, kSince5},
        {State,       0xF0000004,                                      Nothing, kSince5},
        {State,       state::kSamplerBlock,                            Sampler},
        {State,       state::kLargeSamplerBlock,                       Sampler},
        {State,       state::kSamplerValue,                            Sampler, kFrom4To6},
        {State,       state::kNameObject,                              AnyObject},
        {State,       0xF000000A,                                      Nothing, kOnly6},
        {State,       0xF000000B,                                      Device, kSince6, nullptr, Refuse},
        {State,       state::kShadeByList,                             Device, kSince6, HasShadingLists, ShadeByList},
        {State,       state::kShowAuxiliary,                           Device, kAll, nullptr, ShowAuxiliary},

        {Resource,    resource::kDirectAccess,                         ResourceOrView},
        {Resource,    resource::kPlainLayout,                          ResourceOrView},
        {Resource,    0x40001,                                         Nothing, kAll, IsKnownPreference},
        {Resource,    resource::kOwnMemory,                            ResourceOrView},
        {Resource,    resource::kOwnMemoryDirectAccess,                ResourceOrView},
        {Resource,    resource::kPrivateFormat,                        ResourceOrView, kAll, HasPrivateFormat},
        {Resource,    {0xF0000007, 0xF0000008},                        Nothing, kSince6},
        {Resource,    resource::kAuxiliaryAccess,                      ResourceOrView},

        {SecondState, state::kOverlapWrites,                           Device, kAll, nullptr, OverlapWrites},
        {SecondState, state::kOrderWrites,                             Device, kAll, nullptr, OrderWrites},
        {SecondState, {state::kFirstMultiDraw, state::kLastMultiDraw}, Nothing},

        {FirstState,  state::kOverlapWrites,                           Device, kAll, nullptr, OverlapWrites},
        {FirstState,  state::kOrderWrites,                             Device, kAll, nullptr, OrderWrites},
        {FirstState,  {state::kFirstMultiDraw, 0x40048},               Nothing},
    });
}();
// clang-format on

}  // namespace

const RequestRow* FindRequest(const AdapterInfo& info, RequestTag tag, const Request& request) {
    const auto* row = std::ranges::find_if(kRequests, [&](const RequestRow& each) {
        return each.tag == tag && each.codes.first <= request.code && request.code <= each.codes.last;
    });
    if (row == kRequests.end()) return nullptr;
    // Both ends belong to the range, and the version compared is the driver's own, not the one in
    // the record: kOnly6 fits just when kRequestVersion is 0x60000.
    const bool isOffered = row->versions.first <= kRequestVersion && kRequestVersion <= row->versions.last;
    // A version outside the range and a failed condition give null just as an unknown code does,
    // so callers can't tell them apart.
    return isOffered && (!row->isPossible || row->isPossible(info, request)) ? row : nullptr;
}

}  // namespace CORE
