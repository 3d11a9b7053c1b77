/*
 * Answers the runtime's questions about an opened adapter: which interface versions it may use,
 * and which capabilities it has. Both entry points go through constant tables. The version table
 * is filtered by the adapter's information bits; the capability table leads from the type and size
 * of a question to a function that writes 32-bit words straight into the caller's buffer. Nothing
 * is kept here between calls.
 */
#include "driver/adapter/capabilities.h"

#include "driver/adapter/adapter.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>
#include <array>
#include <optional>
#include <span>

namespace {

// Whether the adapter offers the interfaces that this driver is made for, and the newer shader and pipeline features.
bool HasBase(const AdapterInfo& info) {
    return info.Has(adapter_info::kInterface20) || info.Has(adapter_info::kInterface20Also);
}

// --- interface versions --------------------------------------------------------------------------------------------

struct VersionRow {
    uint32_t interface;
    uint32_t build;
    bool needsBase;
    std::optional<AdapterBit> needs;
};
// Rows go out in this order, and each build of an interface is an entry of its own. An empty last
// column asks for no further bit, so the first four rows depend on the base alone.
constexpr VersionRow kVersions[] = {
    {0xB0020, 2, true, {}},
    {0xB0020, 8, true, {}},
    {0xB0020, 9, true, {}},
    {0xB0022, 2, true, {}},
    {0xB0023, 5, true, adapter_info::kInterface23},
    {0xB0024, 1, true, adapter_info::kInterface24},
    {0xB0025, 1, true, adapter_info::kInterface25},
    {0xB0026, 0, false, adapter_info::kInterface26},
    {0xB0027, 4, false, adapter_info::kInterface27},
    {0xB0028, 1, false, adapter_info::kInterface28},
    {0xB0029, 0, false, adapter_info::kInterface29},
    {0xB002A, 0, false, adapter_info::kInterface2A},
    {0xB002B, 0, false, adapter_info::kInterface2B},
    {0xB002C, 0, false, adapter_info::kInterface2C},
};

bool IsOffered(const VersionRow& version, const AdapterInfo& info) {
    return (!version.needsBase || HasBase(info)) && (!version.needs || info.Has(*version.needs));
}

}  // namespace

HRESULT DDI_CALL GetSupportedVersions(D3D10DDI_HADAPTER hAdapter, UINT* pCount, UINT64* pVersions) {
    const AdapterInfo& info = AdapterFrom(hAdapter).info;
    const auto isOffered = [&](const VersionRow& version) { return IsOffered(version, info); };
    const auto count = static_cast<UINT>(std::ranges::count_if(kVersions, isOffered));
    // A null pVersions only asks for the count. A list that is too short stays untouched, but the
    // count needed goes back and the result is still S_OK.
    if (pVersions && *pCount >= count) {
        // The interface fills the high half and the build starts at bit 16: 0xB0020 with build 2
        // becomes 0x000B002000020000.
        for (const VersionRow& version : kVersions)
            if (isOffered(version)) *pVersions++ = uint64_t{version.interface} << 32 | version.build << 16;
    }
    *pCount = count;
    return S_OK;
}

// --- capabilities --------------------------------------------------------------------------------------------------

namespace {

// What a question comes with: a parameter that most of them lack, and the caller's data, of the size that the question
// has.
struct Question {
    const Adapter& adapter;
    const uint32_t* info;
    // Counted in words. Most functions write to it without checking the length, so the size in the
    // table has to cover what they write.
    std::span<uint32_t> answer;
};

template <uint32_t... words>
HRESULT Constant(const Question& question) {
    // The row's size must hold as many words as there are arguments: three take 12 bytes.
    std::ranges::copy(std::array{words...}, question.answer.begin());
    return S_OK;
}

HRESULT Threading(const Question& question) {
    constexpr uint32_t kFreeThreadedCreation = 1;
    if (question.adapter.info.Has(adapter_info::kPipelineLevel11)) question.answer[0] |= kFreeThreadedCreation;
    return S_OK;
}

HRESULT Shaders(const Question& question) {
    constexpr uint32_t kDoubles = 1, kComputeWithRawBuffers = 2, kWithBase = 0x70;
    const AdapterInfo& info = question.adapter.info;
    if (!info.Has(adapter_info::kPipelineLevel11)) return Constant<0>(question);
    // Doubles are there unless one bit takes them away, and a second bit overrules that. With
    // doubles and the base, the bits added below come to 0x73.
    const bool doubles = !info.Has(adapter_info::kNoShaderDoubles) || info.Has(adapter_info::kForceShaderDoubles);
    question.answer[0] |= kComputeWithRawBuffers | (doubles ? kDoubles : 0) | (HasBase(info) ? kWithBase : 0);
    return S_OK;
}

HRESULT PipelineLevels(const Question& question) {
    constexpr AdapterBit kLevels[] = {adapter_info::kPipelineLevel10, adapter_info::kPipelineLevel10_1,
                                      adapter_info::kPipelineLevel11, adapter_info::kPipelineLevel11_1};
    constexpr uint32_t kLevels12 = 0x180;
    const AdapterInfo& info = question.adapter.info;
    // Assigned first, so that the loop adds to a cleared word. Bit n stands for kLevels[n], which
    // makes the order of that array part of the answer; all four with the base give 0x18F.
    question.answer[0] = HasBase(info) ? kLevels12 : 0;
    for (uint32_t level = 0; level < std::size(kLevels); ++level)
        question.answer[0] |= uint32_t{info.Has(kLevels[level])} << level;
    return S_OK;
}

HRESULT Options11_1(const Question& question) {
    const bool has = question.adapter.info.Has(adapter_info::kPipelineLevel11_1);
    return has ? Constant<1, 0>(question) : Constant<0, 0>(question);
}

// Volumes need the third tier.
HRESULT TiledResourceTier(const Question& question) {
    constexpr uint32_t kSecondTier = 2, kThirdTier = 4;
    const AdapterInfo& info = question.adapter.info;
    question.answer[0] = !info.Has(adapter_info::kTiledResources) ? 0 : HasBase(info) ? kThirdTier : kSecondTier;
    return S_OK;
}

HRESULT Caps137(const Question& question) {
    question.answer[0] |= 2;
    return S_OK;
}

HRESULT GpuAddressBits(const Question& question) {
    question.answer[0] = question.adapter.layouts->GpuAddressBits();
    return S_OK;
}

// The last word says that the rest holds.
HRESULT SwizzlePatterns(const Question& question) {
    constexpr uint32_t kDescriptorTables = 2;
    if (!question.info) return E_INVALIDARG;
    // An index of 2 or more isn't refused: its answer is these zeros, with the last word set.
    std::ranges::fill(question.answer, 0);
    const std::span<std::byte> bytes = std::as_writable_bytes(question.answer);
    if (*question.info < kDescriptorTables)
        question.adapter.layouts->DescribeSwizzlePatterns(*question.info, bytes.data(), bytes.size());
    // Comes after the call because that gets the whole buffer, this word included. In 104 bytes it
    // is word 25.
    question.answer.back() = 1;
    return S_OK;
}

HRESULT Refused(const Question& question) {
    // Clears the first word before refusing, while a type without a row leaves the data alone.
    question.answer[0] = 0;
    return E_NOTIMPL;
}

// The driver's own texture layouts: how many there are, or with a parameter the code of one.
constexpr uint32_t kTextureLayouts = 3;
HRESULT TextureLayout(const Question& question) {
    constexpr uint32_t kFirstCode = 256;
    // Reads the parameter unchecked and relies on GetCaps to come here only with one, and with
    // room for two words. Parameters 0 to 2 give the codes 256 to 258.
    if (*question.info >= kTextureLayouts) return E_INVALIDARG;
    question.answer[0] = question.answer[1] = kFirstCode + *question.info;
    return S_OK;
}

struct CapsRow {
    uint32_t type;  // many have no name
    uint32_t size;  // of the data, in bytes
    HRESULT (*answer)(const Question& question);
    HRESULT (*answerWithInfo)(const Question& question) = nullptr;  // two words, when the question has a parameter
};
constexpr CapsRow kCaps[] = {
    {D3D11DDICAPS_THREADING, 4, Threading},
    {D3D11DDICAPS_SHADER, 4, Shaders},
    {D3D11DDICAPS_3DPIPELINESUPPORT, 4, PipelineLevels},
    {131, 8, Options11_1},
    {132, 4, Constant<0>},
    {134, 8, Constant<2, 2>},
    {136, 4, TiledResourceTier},
    {137, 4, Caps137},
    {143, 4, Constant<3>},
    {143, 8, Constant<3, 0>},
    {145, 8, Constant<1, 1>},
    {149, 12, Constant<kTextureLayouts, kTextureLayouts, 0>, TextureLayout},
    {150, 104, SwizzlePatterns},
    {152, 4, Constant<1>},
    {153, 4, GpuAddressBits},
    {155, 4, Refused},
    {156, 16, Constant<kTextureLayouts, kTextureLayouts, 0, 0>, TextureLayout},
    {157, 232, SwizzlePatterns},
};

}  // namespace

HRESULT DDI_CALL GetCaps(D3D10DDI_HADAPTER hAdapter, const D3D10_2DDIARG_GETCAPS* pRequest) {
    const Question question{AdapterFrom(hAdapter),
                            static_cast<const uint32_t*>(pRequest->pInfo),
                            {static_cast<uint32_t*>(pRequest->pData), pRequest->DataSize / sizeof(uint32_t)}};
    HRESULT refusal = E_NOTIMPL;
    for (const CapsRow& row : kCaps) {
        if (row.type != pRequest->Type) continue;
        // Looked at before the size: with a parameter, two words of room are enough, whatever size
        // the row names.
        if (row.answerWithInfo && question.info && question.answer.size() >= 2) return row.answerWithInfo(question);
        if (row.size == pRequest->DataSize) return row.answer(question);
        // Keeps a known type of the wrong size apart from an unknown one, which stays E_NOTIMPL.
        // The search goes on because a type may have several rows: 143 with 8 bytes fails on its
        // first and is answered by its second.
        refusal = E_UNEXPECTED;
    }
    return refusal;
}
