// Compute work: recorded, and run in a row before anything else that could see it.
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/random_seed.h"

#include <random>

namespace {

using testing::Each;
using testing::ElementsAre;

constexpr uint32_t kElements = 64;
using Contents = std::vector<uint32_t>;

constexpr std::string_view kSumWithConstant = R"(
    cs_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_resource_raw t0
    dcl_uav_raw u0
    dcl_input vThreadID.x
    dcl_thread_group 16, 1, 1
    ishl r0.x, vThreadID.x, l(2)
    ld_raw r0.y, r0.x, t0.x
    ld_raw r0.z, r0.x, u0.x
    iadd r0.y, r0.y, r0.z
    iadd r0.y, r0.y, cb0[0].x
    store_raw u0.x, r0.x, r0.y
    ret
)";

class Dispatches : public DeviceTest {
protected:
    static constexpr UINT kRaw = D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS;

    struct Data {
        D3D10DDI_HRESOURCE buffer;
        D3D10DDI_HSHADERRESOURCEVIEW read;
        D3D11DDI_HUNORDEREDACCESSVIEW write;
    };
    Data Create(const Contents& contents, UINT misc = 0) {
        const auto size = static_cast<UINT>(contents.size() * sizeof(uint32_t));
        const auto buffer = device.Create(host::Buffer{.size = size, .bind = kSampled | kAccessed, .misc = kRaw | misc},
                                          contents.data());
        constexpr UINT kRawView = 1;
        return {buffer,
                device.Create(host::ShaderResourceView{
                    .resource = buffer, .format = DXGI_FORMAT_R32_TYPELESS, .flags = kRawView}),
                device.Create(host::UnorderedAccessView{
                    .resource = buffer, .format = DXGI_FORMAT_R32_TYPELESS, .flags = kRawView})};
    }

    void Bind(const Data* read, const Data* write) {
        const auto view = read ? read->read : D3D10DDI_HSHADERRESOURCEVIEW{};
        const auto access = write ? write->write : D3D11DDI_HUNORDEREDACCESSVIEW{};
        device.CsSetShaderResources(0, 1, &view);
        device.CsSetUnorderedAccessViews(0, 1, &access, nullptr);
    }

    Contents Result(const Data& data) {
        device.Finish();
        return device.Contents(data.buffer);
    }
};
ON_BOTH_FAMILIES(Dispatches);

// Buffers are summed into each other while the application updates, copies and flushes in between.
TEST_P(Dispatches, SeeWhatCameBeforeThemAndAreSeenByWhatFollows) {
    const uint32_t seed = RandomSeed();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    device.CsSetShader(device.Create(ShaderFromText(kSumWithConstant)));
    std::vector<Data> buffers;
    std::vector<Contents> model;
    for (uint32_t i = 0; i < 4; ++i) {
        model.emplace_back(kElements, i + 1);
        buffers.push_back(Create(model.back()));
    }
    std::array<uint32_t, 4> constant{};
    const auto constants = device.Create(host::Buffer{.size = sizeof constant, .bind = kConstants}, constant.data());
    device.CsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);

    for (int step = 0; step < 200; ++step) {
        const uint32_t to = random() % 4, from = (to + 1 + random() % 3) % 4;
        switch (random() % 8) {
            case 0:
                constant[0] = random() % 100;
                device.Update(constants, constant.data());
                break;
            case 1:
                device.ResourceCopy(buffers[to].buffer, buffers[from].buffer);
                model[to] = model[from];
                break;
            case 2:
                device.Flush(0, 0);
                break;
            default:
                Bind(&buffers[from], &buffers[to]);
                device.Dispatch(kElements / 16, 1, 1);
                for (uint32_t i = 0; i < kElements; ++i) model[to][i] += model[from][i] + constant[0];
        }
    }
    for (uint32_t i = 0; i < 4; ++i) EXPECT_EQ(Result(buffers[i]), model[i]) << "buffer " << i;
}

TEST_P(Dispatches, ShareMemoryAppendAndTakeTheirSizeFromBuffers) {
    // Each group adds up its odd numbers and appends the even ones.
    device.CsSetShader(device.Create(ShaderFromText(R"(
        cs_5_0
        dcl_resource_raw t0
        dcl_uav_raw u0
        dcl_uav_structured_opc u1, 4
        dcl_input vThreadIDInGroupFlattened
        dcl_input vThreadID.x
        dcl_tgsm_raw g0, 4
        dcl_thread_group 16, 1, 1
        store_raw g0.x, l(0), l(0)
        sync_g_t
        ishl r0.x, vThreadID.x, l(2)
        ld_raw r0.y, r0.x, t0.x
        and r0.z, r0.y, l(1)
        if_nz r0.z
            atomic_iadd g0, l(0), r0.y
        else
            imm_atomic_alloc r1.x, u1
            store_structured u1.x, r1.x, l(0), r0.y
        endif
        sync_g_t
        if_z vThreadIDInGroupFlattened.x
            ld_raw r0.w, l(0), g0.x
            atomic_iadd u0, l(0), r0.w
        endif
        ret
    )")));
    Contents numbers(kElements);
    for (uint32_t i = 0; i < kElements; ++i) numbers[i] = i * 7 % 31;
    const Data input = Create(numbers), sum = Create({0, 0});
    constexpr UINT kAppends = 2;
    const auto evens = device.Create(
        host::Buffer{.size = 256, .bind = kAccessed, .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED, .stride = 4});
    const D3D11DDI_HUNORDEREDACCESSVIEW views[] = {
        sum.write, device.Create(host::UnorderedAccessView{.resource = evens, .flags = kAppends})};
    device.CsSetShaderResources(0, 1, &input.read);
    const std::array<UINT, 2> firstCounts = {0xFFFFFFFF, 0}, keptCounts = {0xFFFFFFFF, 0xFFFFFFFF};
    device.CsSetUnorderedAccessViews(0, 2, views, firstCounts.data());
    device.Dispatch(1, 1, 1);
    device.CsSetUnorderedAccessViews(0, 2, views, keptCounts.data());

    // The second time the GPU reads how many groups there are, and an empty dispatch does nothing.
    const auto sizes = CreateBuffer(device, Contents{2, 1, 1, 0, 1, 1}, 0);
    device.DispatchIndirect(sizes, 0);
    device.DispatchIndirect(sizes, 12);
    device.DispatchIndirect(sizes, 16);  // reaches beyond the end

    uint32_t oddSum = 0;
    Contents expected;
    for (const uint32_t groups : {1, 2})
        for (uint32_t i = 0; i < groups * 16; ++i)
            numbers[i] % 2 ? void(oddSum += numbers[i]) : expected.push_back(numbers[i]);
    EXPECT_THAT(Result(sum), ElementsAre(oddSum, 0));
    Contents appended = device.Contents(evens);
    appended.resize(expected.size());
    EXPECT_THAT(appended, testing::UnorderedElementsAreArray(expected));
}

TEST_P(Dispatches, DoNothingWithoutAShaderAndOutliveWhatTheyUse) {
    const Data from = Create(Contents(kElements, 5)), to = Create(Contents(kElements, 0));
    Bind(&from, &to);
    device.Dispatch(4, 1, 1);
    const auto shader = device.Create(ShaderFromText(kSumWithConstant));
    device.CsSetShader(shader);
    device.Dispatch(4, 0, 1);
    device.Dispatch(4, 1, 1);
    device.Destroy(shader);
    device.Destroy(from.read);
    device.Destroy(from.buffer);
    EXPECT_THAT(Result(to), Each(5));
}

}  // namespace
