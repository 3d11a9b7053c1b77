/*
 * Puts questions to an opened adapter through its function table, as a runtime would, and checks
 * what it offers. One test takes the list of interface versions, the other runs a table of
 * capability requests, each with its own result and expected start of the answer. Both run for
 * each family that the parameter names.
 */
#include "kernel_driver/adapter_fields.h"
#include "tests/device_test.h"

#include <optional>
#include <vector>

namespace {

class Capabilities : public AdapterTest {};
ON_BOTH_FAMILIES(Capabilities);

TEST_P(Capabilities, OfferVersionsAsTheKernelDriverAllows) {
    const auto versions = adapter.Versions();
    // One place too few: the call still succeeds, raises count to the full number and writes no
    // entry, so the sevens must survive.
    UINT count = static_cast<UINT>(versions.size()) - 1;
    std::vector<UINT64> tooFew(count, 7);
    EXPECT_EQ(adapter.Functions().pfnGetSupportedVersions(adapter.Handle(), &count, tooFew.data()), S_OK);
    EXPECT_EQ(count, versions.size());
    EXPECT_THAT(tooFew, testing::Each(7));

    AdapterInfo withoutBase = host::DefaultAdapterInfo(GetParam());
    withoutBase.Set(adapter_info::kInterface20, false);
    EXPECT_EQ(host::Adapter(withoutBase).Versions().front(), (host::InterfaceVersion{0xB0026, 0}));
}

TEST_P(Capabilities, AnswerQuestionsOfTheRightSize) {
    // Lies in the answer beforehand, so a refusal shows as an untouched word, and types 128 and
    // 129 show that they only add bits: 0xABCD0000 becomes 0xABCD0001.
    constexpr uint32_t kBefore = 0xABCD0000;
    const struct {
        uint32_t type, size;
        std::optional<uint32_t> info;
        HRESULT result;
        std::vector<uint32_t> begin;  // of the answer
    } cases[] = {
        {128, 4, {}, S_OK, {kBefore | 1}},    {129, 4, {}, S_OK, {kBefore | 0x73}},
        {130, 4, {}, S_OK, {0x18F}},          {130, 8, {}, E_UNEXPECTED, {kBefore}},
        {133, 4, {}, E_NOTIMPL, {kBefore}},   {143, 8, {}, S_OK, {3, 0}},
        {149, 12, {}, S_OK, {3, 3, 0}},       {149, 8, {}, E_UNEXPECTED, {kBefore}},
        {149, 8, 2, S_OK, {258, 258}},        {149, 12, 3, E_INVALIDARG, {kBefore}},
        {156, 4, 0, E_UNEXPECTED, {kBefore}}, {150, 104, {}, E_INVALIDARG, {kBefore}},
        {150, 104, 5, S_OK, {0, 0}},          {157, 104, 0, E_UNEXPECTED, {kBefore}},
    };
    for (const auto& [type, size, info, result, begin] : cases) {
        SCOPED_TRACE(testing::Message() << "type " << type << ", " << size << " bytes");
        std::vector<uint32_t> data(size / 4, kBefore);
        const D3D10_2DDIARG_GETCAPS request{static_cast<D3D10_2DDICAPS_TYPE>(type), info ? &*info : nullptr,
                                            data.data(), size};
        EXPECT_EQ(adapter.Functions().pfnGetCaps(adapter.Handle(), &request), result);
        data.resize(begin.size());
        EXPECT_EQ(data, begin);
    }
}

}  // namespace
