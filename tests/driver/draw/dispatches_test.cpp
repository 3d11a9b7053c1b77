// Compute work: recorded, and run in a row before anything else that could see it.
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/draw/raw_buffer.h"
#include "tests/random_seed.h"

#include <random>

namespace {

using testing::Each;
using testing::ElementsAre;

// kAddNumbers works on 16 numbers a group, so four groups cover a buffer.
constexpr uint32_t kElements = 64;
using Contents = std::vector<uint32_t>;

class Dispatches : public DeviceTest {
protected:
    // Null leaves the slot empty. No initial counts are passed, as raw views have no counter.
    void Bind(const RawBuffer* read, const RawBuffer* write) {
        const auto view = read ? read->read : D3D10DDI_HSHADERRESOURCEVIEW{};
        const auto access = write ? write->write : D3D11DDI_HUNORDEREDACCESSVIEW{};
        device.CsSetShaderResources(0, 1, &view);
        device.CsSetUnorderedAccessViews(0, 1, &access, nullptr);
    }

    // A copy, since a clear may still wait for somebody who looks.
    Contents Result(const RawBuffer& data) {
        // Nothing but the size is taken from these contents, which may be out of date.
        const size_t bytes = device.Contents(data.buffer).size() * sizeof(uint32_t);
        const auto copy = device.Create(host::Buffer{.size = static_cast<UINT>(bytes), .usage = kStaging});
        device.ResourceCopy(copy, data.buffer);
        // The copy is work for the GPU, queued behind all that was recorded so far, so the staging
        // buffer can't be read before this.
        device.Finish();
        return device.Contents(copy);
    }
};
ON_BOTH_FAMILIES(Dispatches);

// Buffers are summed into each other while the application updates, copies, clears and flushes in between.
TEST_P(Dispatches, SeeWhatCameBeforeThemAndAreSeenByWhatFollows) {
    const uint32_t seed = RandomSeed();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    device.CsSetShader(device.Create(ShaderFromText(kAddNumbers)));
    std::vector<RawBuffer> buffers;
    std::vector<Contents> model;
    for (uint32_t i = 0; i < 4; ++i) {
        // Buffer i starts with 64 times i + 1, so that no two are alike.
        model.emplace_back(kElements, i + 1);
        buffers.push_back(CreateRaw(device, model.back(), i % 2 ? kVertices : 0));  // these have several places
    }
    std::array<uint32_t, 4> constant{};
    const auto constants = device.Create(host::Buffer{.size = sizeof constant, .bind = kConstants}, constant.data());
    device.CsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);

    uint32_t written = 0, read = 1;
    Bind(&buffers[read], &buffers[written]);
    for (int step = 0; step < 200; ++step) {
        // The second lies one to three places past the first, modulo 4, so the two differ: 2 leads
        // to 3, 0 or 1.
        const uint32_t to = random() % 4, from = (to + 1 + random() % 3) % 4;
        // 7 to 11 fall to the default, so about five in twelve steps dispatch, often several in a
        // row.
        switch (random() % 12) {
            case 0:
                // Dispatches recorded before this must still add the old number, even if they run
                // after the update.
                constant[0] = random() % 100;
                device.Update(constants, constant.data());
                break;
            case 1:
                // The whole buffer is copied, so leave to discard its old contents makes no
                // difference to the model.
                device.ResourceCopyRegion(buffers[to].buffer, 0, 0, 0, 0, buffers[from].buffer, 0, nullptr,
                                          random() % 2 ? D3D11_1DDI_COPY_DISCARD : 0);
                model[to] = model[from];
                break;
            case 2: {  // waits
                const std::array<UINT, 4> number = {step % 7u};
                device.ClearUnorderedAccessViewUint(buffers[to].write, number.data());
                std::ranges::fill(model[to], number[0]);
                break;
            }
            case 3:
                // By reference, because a copy of the generator would leave this one where it was,
                // and the next choices would repeat the numbers just stored.
                std::ranges::generate(model[to], std::ref(random));
                device.Update(buffers[to].buffer, model[to].data());
                break;
            case 4:
                device.Flush(0, 0);
                break;
            case 5:
            case 6:
                // In this loop the bindings change here alone. Other steps may update, clear or
                // copy a buffer that is bound, and the next dispatch has to see that without a new
                // Bind.
                written = to;
                read = from;
                Bind(&buffers[read], &buffers[written]);
                break;
            default:
                device.Dispatch(kElements / 16, 1, 1);
                // Sums wrap at 32 bits in the model as on the GPU, which matters once a buffer has
                // been filled with random numbers.
                for (uint32_t i = 0; i < kElements; ++i) model[written][i] += model[read][i] + constant[0];
        }
    }
    const RawBuffer result = CreateRaw(device, Contents(kElements));
    for (uint32_t i = 0; i < 4; ++i) {
        // Nothing waits before this, so the copy itself has to come after the dispatches and
        // clears that are still pending.
        device.ResourceCopy(result.buffer, buffers[i].buffer);
        EXPECT_EQ(Result(result), model[i]) << "buffer " << i;
    }
}

// What is new to the batch lies in no cache.
TEST_P(Dispatches, FlushCachesOnlyForMemoryThatTheBatchHasUsed) {
    device.CsSetShader(device.Create(ShaderFromText(kAddNumbers)));
    const Contents numbers(16, 1);
    const RawBuffer ones = CreateRaw(device, numbers);
    const std::array sums = {CreateRaw(device, numbers), CreateRaw(device, numbers), CreateRaw(device, numbers)};
    host::SwapChain(device, 8, 8).Present();  // so that no flush ends a frame, which the driver may want to time
    adapter.kernel.KeepSubmissions();
    // Runs one dispatch for each index and returns how many full cache flushes were submitted. The
    // Finish at its end lets the next call begin with a batch that has used nothing.
    const auto flushes = [&](const std::vector<int>& written) {
        constexpr uint32_t kPipeControl = 0x7A000004, kAllCaches = 0x1021;
        for (const int i : written) {
            Bind(&ones, &sums[i]);
            device.Dispatch(1, 1, 1);
        }
        device.Finish();
        size_t count = 0;
        // A flush is the first dword of the command followed by flags that include all of these
        // bits, so the dwords are looked at in pairs, from the second one on.
        for (const host::Submission& batch : adapter.kernel.TakeSubmissions())
            for (size_t i = 1; i < batch.dwords.size(); ++i)
                count += batch.dwords[i - 1] == kPipeControl && (batch.dwords[i] & kAllCaches) == kAllCaches;
        return count;
    };
    // What a single dispatch costs anyway, as the measure for the other two.
    const size_t usual = flushes({0});
    EXPECT_EQ(flushes({0, 1, 2}), usual);
    // The third and fourth dispatch come back to sums that the first two wrote, and each of them
    // needs one flush more.
    EXPECT_EQ(flushes({0, 1, 0, 1}), usual + 2);
}

// Level 0 holds 1 and level 1 holds 10. The shader asks for level 0 both times, but the limit set
// in between moves the second dispatch to level 1, so 1 + 10 = 11. If the first one ran with the
// later limit, the sum would be 20.
TEST_P(Dispatches, SampleTheLevelsOfTheirTime) {
    device.CsSetShader(device.Create(ShaderFromText(R"(
        cs_5_0
        dcl_sampler s0, mode_default
        dcl_resource_texture2d (float,float,float,float) t0
        dcl_uav_raw u0
        dcl_thread_group 1, 1, 1
        sample_l r0, l(0, 0, 0, 0), t0, s0, l(0)
        ftou r0.x, r0.x
        atomic_iadd u0, l(0), r0.x
        ret
    )")));
    const auto texture = device.Create(
        host::Texture{.width = 2, .height = 2, .format = DXGI_FORMAT_R32_FLOAT, .bind = kSampled, .mips = 2});
    device.Update(texture, std::array{1.0f, 1.0f, 1.0f, 1.0f}.data(), 8);
    device.Update(texture, std::array{10.0f}.data(), 4, 0, 1);
    const auto view = device.Create(host::ShaderResourceView{texture});
    const auto sampler = device.Create(host::kDefaultSampler);
    const RawBuffer sum = CreateRaw(device, {0});
    Bind(nullptr, &sum);
    // Has to follow Bind, which empties slot 0 when it gets nothing to read.
    device.CsSetShaderResources(0, 1, &view);
    device.CsSetSamplers(0, 1, &sampler);
    device.Dispatch(1, 1, 1);
    device.SetResourceMinLOD(texture, 1);
    device.Dispatch(1, 1, 1);
    EXPECT_EQ(Result(sum)[0], 11);
}

// An empty slot reads as zero and swallows writes. Element 0 goes to 0 + 1 + 100 = 101, and to 102
// without the constants. The third dispatch has nothing to add and the fourth nowhere to write, so
// it stays 102.
TEST_P(Dispatches, FindNothingInSlotsThatWereSetWithoutAnArray) {
    const RawBuffer ones = CreateRaw(device, Contents(kElements, 1)), sum = CreateRaw(device, Contents(kElements));
    const std::array<uint32_t, 4> hundred = {100};
    const auto constants = device.Create(host::Buffer{.size = sizeof hundred, .bind = kConstants}, hundred.data());
    device.CsSetShader(device.Create(ShaderFromText(kAddNumbers)));
    device.CsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
    Bind(&ones, &sum);
    device.Dispatch(1, 1, 1);
    device.CsSetConstantBuffers(0, 2, nullptr, nullptr, nullptr);
    device.Dispatch(1, 1, 1);
    device.CsSetShaderResources(0, 2, nullptr);
    device.Dispatch(1, 1, 1);
    // Brings back the ones, so that the last dispatch would add 1 if its output were still bound.
    Bind(&ones, &sum);
    device.CsSetUnorderedAccessViews(0, 2, nullptr, nullptr);
    device.Dispatch(1, 1, 1);
    EXPECT_EQ(Result(sum)[0], 102);
}

// The second shader finds what was bound for the first.
TEST_P(Dispatches, ShareViewsWhateverTheShader) {
    constexpr std::string_view kDouble = R"(
        cs_5_0
        dcl_uav_raw u0
        dcl_thread_group 1, 1, 1
        ld_raw r0.x, l(0), u0.x
        ishl r0.x, r0.x, l(1)
        store_raw u0.x, l(0), r0.x
        ret
    )";
    const std::array shaders = {device.Create(ShaderFromText(kAddNumbers)), device.Create(ShaderFromText(kDouble))};
    const RawBuffer ones = CreateRaw(device, Contents(kElements, 1)), sum = CreateRaw(device, Contents(kElements));
    Bind(&ones, &sum);
    for (int round = 0; round < 2; ++round) {  // in the second, nothing has to be compiled
        for (const D3D10DDI_HSHADER shader : shaders) {
            device.CsSetShader(shader);
            device.Dispatch(1, 1, 1);
        }
        // Ends the batch, so the second round needs the same views in a new one, though nobody
        // binds them again.
        device.Finish();
    }
    // 0 + 1 = 1 is doubled to 2, and the second round makes 3 and then 6. No constants are bound,
    // so they count as zero.
    EXPECT_EQ(Result(sum)[0], 6);
}

// Both barriers in the shader matter. The first sees to it that the shared sum is zero before a
// thread adds to it, the second that all threads have added before thread 0 passes it on.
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
    // Mixes odd and even numbers: 0, 7, 14, 21, 28, 4 and so on.
    for (uint32_t i = 0; i < kElements; ++i) numbers[i] = i * 7 % 31;
    // The shader doesn't write the second number of the sum, which has to stay zero.
    const RawBuffer input = CreateRaw(device, numbers), sum = CreateRaw(device, {0, 0});
    constexpr UINT kAppends = 2;
    // Room for 64 numbers, while the 48 threads that run append one each at most.
    const auto evens = device.Create(
        host::Buffer{.size = 256, .bind = kAccessed, .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED, .stride = 4});
    const D3D11DDI_HUNORDEREDACCESSVIEW views[] = {
        sum.write, device.Create(host::UnorderedAccessView{.resource = evens, .flags = kAppends})};
    device.CsSetShaderResources(0, 1, &input.read);
    // The counter of u1 starts at zero for the first dispatch. The later ones keep it, so their
    // numbers go behind the first ones.
    const std::array<UINT, 2> firstCounts = {0xFFFFFFFF, 0}, keptCounts = {0xFFFFFFFF, 0xFFFFFFFF};
    device.CsSetUnorderedAccessViews(0, 2, views, firstCounts.data());
    device.Dispatch(1, 1, 1);
    device.CsSetUnorderedAccessViews(0, 2, views, keptCounts.data());

    // The second time the GPU reads how many groups there are, and an empty dispatch does nothing.
    const auto sizes = CreateBuffer(device, Contents{2, 1, 1, 0, 1, 1}, 0);
    device.DispatchIndirect(sizes, 0);
    // Byte 12 is where the second three counts begin, with zero groups in x.
    device.DispatchIndirect(sizes, 12);
    device.DispatchIndirect(sizes, 16);  // reaches beyond the end

    uint32_t oddSum = 0;
    Contents expected;
    // One group first, then two that begin at number 0 again, so the first 16 numbers count twice.
    for (const uint32_t groups : {1, 2})
        for (uint32_t i = 0; i < groups * 16; ++i)
            numbers[i] % 2 ? void(oddSum += numbers[i]) : expected.push_back(numbers[i]);
    EXPECT_THAT(Result(sum), ElementsAre(oddSum, 0));
    Contents appended = device.Contents(evens);
    // What lies behind the appended numbers isn't defined and is cut off. Threads append in any
    // order, so the comparison ignores it.
    appended.resize(expected.size());
    EXPECT_THAT(appended, testing::UnorderedElementsAreArray(expected));
}

// On adapters that stop a kernel in the middle. No pixel shader is there to say it.
TEST_P(Dispatches, SayWhereTheRoutineLiesThatSavesTheirThreads) {
    AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    info.Set(adapter_info::kPreemptsCompute);
    // Added to the flags that the adapter has by default, which stay set.
    info.Set(adapter_info::kDriverFlags, info.Get(adapter_info::kDriverFlags) | 4 << 6);
    // The fixture's device already exists with the usual adapter, so the changed fields need an
    // adapter and a device of their own.
    host::Adapter stopping(info);
    host::Device computing(stopping);
    const RawBuffer data = CreateRaw(computing, Contents(kElements, 1));
    computing.CsSetShader(computing.Create(ShaderFromText(kAddNumbers)));
    computing.CsSetUnorderedAccessViews(0, 1, &data.write, nullptr);
    stopping.kernel.KeepSubmissions();
    // The second batch has to say both again, although neither the shader nor the bindings have
    // changed.
    for (const char* const batch : {"first", "second"}) {
        SCOPED_TRACE(batch);
        computing.Dispatch(1, 1, 1);
        computing.Finish();
        const auto batches = stopping.kernel.TakeSubmissions();
        ASSERT_FALSE(batches.empty());
        const std::string& text = batches.back().text;
        const size_t kernel = text.find("GPGPU_WALKER");
        // A name that isn't in the text gives npos, the largest value, and fails the comparison,
        // so this checks that the command is there as well as the order.
        EXPECT_LT(text.find("STATE_SIP"), kernel);
        EXPECT_LT(text.find("GPGPU_CSR_BASE_ADDRESS"), kernel);
    }
}

// The first dispatch has no shader yet and the second has zero groups in y, so neither does
// anything. The third adds 5 to zeros.
TEST_P(Dispatches, DoNothingWithoutAShaderAndOutliveWhatTheyUse) {
    const RawBuffer from = CreateRaw(device, Contents(kElements, 5)), to = CreateRaw(device, Contents(kElements, 0));
    Bind(&from, &to);
    device.Dispatch(4, 1, 1);
    const auto shader = device.Create(ShaderFromText(kAddNumbers));
    device.CsSetShader(shader);
    device.Dispatch(4, 0, 1);
    device.Dispatch(4, 1, 1);
    // The last dispatch may be merely recorded at this point. It still needs the shader and the
    // buffer whose handles go now, as Finish comes later, in Result.
    device.Destroy(shader);
    device.Destroy(from.read);
    device.Destroy(from.buffer);
    EXPECT_THAT(Result(to), Each(5));
}

// A constant decides about a long branch. Programs without that are worth compiling, once for each value that stays.
TEST_P(Dispatches, TakeTheProgramThatFitsTheirConstants) {
    host::Adapter alone(
        InfoWith(GetParam(), {adapter_info::kNoExtraThreads}));  // whatever is asked for is there at once
    host::Device on(alone);
    std::string branch;
    // Twenty additions make the branch long, and each pass through it adds 20 to the first number.
    for (int i = 0; i < 20; ++i) branch += "atomic_iadd u0, l(0), l(1)\n";
    on.CsSetShader(on.Create(ShaderFromText(R"(
        cs_5_0
        dcl_constantbuffer cb3[1], immediateIndexed
        dcl_uav_raw u0
        dcl_thread_group 1, 1, 1
        if_nz cb3[0].y
    )" + branch + R"(
        else
            atomic_iadd u0, l(4), cb3[0].x
        endif
        ret
    )")));
    const RawBuffer counts = CreateRaw(on, {0, 0});
    on.CsSetUnorderedAccessViews(0, 1, &counts.write, nullptr);
    std::array<uint32_t, 4> constant = {10, 0};
    const auto constants =
        on.Create(host::Buffer{.size = sizeof constant, .bind = kConstants, .usage = kDynamic}, constant.data());
    on.CsSetConstantBuffers(3, 1, &constants, nullptr, nullptr);

    // Taken after the shader was created, so that what this may have compiled doesn't count.
    const uint32_t before = TheCompiler().Compiles();
    for (uint32_t frame = 0; frame < 12; ++frame) {
        // Zero comes in ten frames and takes the short side. Then 10 and 11 come once each and
        // take the long one, like the 1 that every frame has.
        const uint32_t seldom = frame < 10 ? 0 : frame;
        for (const uint32_t decides : {seldom, 1u}) {
            constant[1] = decides;
            on.Update(constants, constant.data());
            on.Dispatch(1, 1, 1);
        }
        on.Flush(0, 0);
    }
    on.Finish();
    // Zero and one come back often enough to get a program each, which makes two on Kin9. 10 and
    // 11 come once and get none.
    EXPECT_EQ(TheCompiler().Compiles() - before, GetParam() == Family::Kin9 ? 2u : 0u);
    // The long branch runs twelve times for 1 and once each for 10 and 11, so 14 times 20. The
    // short side runs ten times and adds the first constant, 10.
    EXPECT_THAT(on.Contents(counts.buffer), ElementsAre(14 * 20, 10 * 10));
}

}  // namespace
