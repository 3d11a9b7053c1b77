// Everything that compute shaders are used for, between draws, copies, clears and updates that see the results and
// change them, against a model on the CPU. The adapters differ in where the driver keeps its state.
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/render_units.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/draw/raw_buffer.h"
#include "tests/random_seed.h"

#include <algorithm>
#include <numeric>
#include <random>

namespace {

// The shader texts depend on this: 64 threads a group, 256 bytes of shared memory in kSort, a mask
// of 63 in kDrawSum. Whoever changes it has to change those too.
constexpr uint32_t kCount = 64;  // numbers in a list
// kDrawSum multiplies a row by a literal 16, and the groups of Filter, 8 by 4 threads, have to
// divide it.
constexpr uint32_t kEdge = 16;   // texels of an image
// A power of two, since the shaders find a bin with a mask of 15 while the model takes the
// remainder.
constexpr uint32_t kBins = 16;
using Numbers = std::vector<uint32_t>;

// --- shaders ---------------------------------------------------------------------------------------------------------

// Each number goes where as many lie before it as are smaller.
constexpr std::string_view kSort = R"(
    cs_5_0
    dcl_resource_raw t0
    dcl_uav_raw u0
    dcl_input vThreadIDInGroupFlattened
    dcl_tgsm_raw g0, 256
    dcl_thread_group 64, 1, 1
    ishl r0.x, vThreadIDInGroupFlattened.x, l(2)
    ld_raw r0.y, r0.x, t0.x
    store_raw g0.x, r0.x, r0.y
    sync_g_t
    mov r1.xy, l(0, 0, 0, 0)
    loop
        uge r1.z, r1.x, l(256)
        breakc_nz r1.z
        ld_raw r1.w, r1.x, g0.x
        ult r2.x, r1.w, r0.y
        ieq r2.y, r1.w, r0.y
        ult r2.z, r1.x, r0.x
        and r2.y, r2.y, r2.z
        or r2.x, r2.x, r2.y
        and r2.x, r2.x, l(4)
        iadd r1.y, r1.y, r2.x
        iadd r1.x, r1.x, l(4)
    endloop
    store_raw u0.x, r1.y, r0.y
    ret
)";

// The low four bits of a number choose its bin, and times four they are a byte offset: 37 counts
// in bin 5, at byte 20. The addition is atomic because several threads may hold numbers of one
// bin.
constexpr std::string_view kHistogram = R"(
    cs_5_0
    dcl_resource_raw t0
    dcl_uav_raw u0
    dcl_input vThreadID.x
    dcl_thread_group 64, 1, 1
    ishl r0.x, vThreadID.x, l(2)
    ld_raw r0.y, r0.x, t0.x
    and r0.y, r0.y, l(15)
    ishl r0.y, r0.y, l(2)
    atomic_iadd u0, r0.y, l(1)
    ret
)";

// Two groups of 32 threads cover a list. The hidden counter of u1 gives each even number a place
// of its own, in no fixed order, so one may rely on which numbers the queue holds but not on
// where.
constexpr std::string_view kAppendEven = R"(
    cs_5_0
    dcl_resource_raw t0
    dcl_uav_structured_opc u1, 4
    dcl_input vThreadID.x
    dcl_thread_group 32, 1, 1
    ishl r0.x, vThreadID.x, l(2)
    ld_raw r0.y, r0.x, t0.x
    and r0.z, r0.y, l(1)
    if_z r0.z
        imm_atomic_alloc r1.x, u1
        store_structured u1.x, r1.x, l(0), r0.y
    endif
    ret
)";

// Takes as many as the first constant says.
constexpr std::string_view kConsume = R"(
    cs_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_uav_raw u0
    dcl_uav_structured_opc u1, 4
    dcl_input vThreadID.x
    dcl_thread_group 64, 1, 1
    ult r0.x, vThreadID.x, cb0[0].x
    if_nz r0.x
        imm_atomic_consume r1.x, u1
        ld_structured r1.y, r1.x, l(0), u1.x
        and r1.y, r1.y, l(15)
        ishl r1.y, r1.y, l(2)
        atomic_iadd u0, r1.y, l(1)
    endif
    ret
)";

// How many groups a later dispatch has.
constexpr std::string_view kChooseSize = R"(
    cs_5_0
    dcl_resource_raw t0
    dcl_uav_raw u0
    dcl_thread_group 1, 1, 1
    ld_raw r0.x, l(0), t0.x
    and r0.x, r0.x, l(3)
    store_raw u0.x, l(0), r0.x
    ret
)";

// Sums the three by three texels around each thread's own. A load outside the texture gives zero,
// so fewer texels count at the borders, just as SumAround leaves them out.
std::string FilterText() {
    std::string text = R"(
        cs_5_0
        dcl_resource_texture2d (uint,uint,uint,uint) t0
        dcl_uav_typed_texture2d (uint,uint,uint,uint) u0
        dcl_input vThreadID.xy
        dcl_thread_group 8, 4, 1
        mov r0.xy, vThreadID.xyxx
        mov r0.zw, l(0, 0, 0, 0)
        mov r1, l(0, 0, 0, 0)
    )";
    // The offset is part of the instruction and can't come from a register, hence nine loads
    // written out.
    for (const char* offset : {"-1,-1", "0,-1", "1,-1", "-1,0", "0,0", "1,0", "-1,1", "0,1", "1,1"})
        text += std::string("ld_aoffimmi(") + offset + ",0) r2, r0, t0\n iadd r1, r1, r2\n";
    return text + "store_uav_typed u0, r0.xyyy, r1.xxxx\n ret\n";
}

// Pixel centres lie at halves, which the conversion cuts off. The pixel at 5.5, 9.5 is column 5 of
// row 9, so 9 * 16 + 5 = 149, which the mask turns into number 21 of the list, at byte 84.
constexpr std::string_view kDrawSum = R"(
    ps_5_0
    dcl_resource_texture2d (uint,uint,uint,uint) t0
    dcl_resource_raw t1
    dcl_input_ps_siv linear noperspective v0.xy, position
    dcl_output o0.xyzw
    ftou r0.xy, v0.xyxx
    mov r0.zw, l(0, 0, 0, 0)
    ld r1, r0, t0
    imad r0.x, r0.y, l(16), r0.x
    and r0.x, r0.x, l(63)
    ishl r0.x, r0.x, l(2)
    ld_raw r0.x, r0.x, t1.x
    iadd o0, r1.xxxx, r0.xxxx
    ret
)";

// --- adapters --------------------------------------------------------------------------------------------------------

struct Kind {
    Family family;
    // Ends the name of the test, so it has to differ among the kinds of one family.
    const char* name;
    std::vector<AdapterBit> features;
    // Zero leaves the sizes that InfoWith gives.
    uint64_t memory = 0;
};

std::vector<Kind> Kinds() {
    using namespace adapter_info;
    std::vector<Kind> kinds;
    for (const Family family : host::kFamilies) {
        kinds.push_back({family, "", {}});
        kinds.push_back({family, "EditedTables", {kHardwareBindingTables, kGatherPool}});
        kinds.push_back({family, "TablePool", {kBindingTablePoolRequired}});
        kinds.push_back({family,
                         "Workarounds",
                         {kDispatchesEmptyGroups, kResetsForWideDispatches, kControlsDispatches, kPreemptAfterCompute,
                          kRaisesSharedMemory, kSharedMemoryFrom8K}});
        kinds.push_back({family, "LittleMemory", {}, 2 << 20});
    }
    return kinds;
}

AdapterInfo InfoOf(const Kind& kind) {
    AdapterInfo info = InfoWith(kind.family, kind.features);
    if (kind.memory) info.Set(adapter_info::kLocalMemorySize, kind.memory);
    if (kind.memory) info.Set(adapter_info::kSharedMemorySize, kind.memory);
    return info;
}

// --- the world -------------------------------------------------------------------------------------------------------

class ComputeWork : public testing::TestWithParam<Kind> {
protected:
    // A step changes the model at once, though the GPU may do the work much later. The two have to
    // agree after a Finish.
    struct List : RawBuffer {
        Numbers model;
    };
    struct Image {
        D3D10DDI_HRESOURCE texture;
        D3D10DDI_HSHADERRESOURCEVIEW read;
        D3D11DDI_HUNORDEREDACCESSVIEW write;
        D3D10DDI_HRENDERTARGETVIEW target;
        Numbers model;
    };

    ComputeWork() {
        for (List& list : lists) list = CreateList(kCount);
        for (Image& image : images) {
            image.texture = device.Create(kImage);
            image.read = device.Create(host::ShaderResourceView{image.texture});
            image.write = device.Create(host::UnorderedAccessView{image.texture});
            image.target = device.Create(host::RenderTargetView{image.texture});
            image.model.assign(kEdge * kEdge, 0);
            // The textures are created without contents, so this gives them the zeros that the
            // model starts with.
            device.ClearUnorderedAccessViewUint(image.write, std::array<UINT, 4>{}.data());
        }
        drawing.SetShaders(kPassPosition, kDrawSum);
        drawing.SetRectangle(-1, 1, 1, -1);
        // Stays bound for the whole test, as Bind leaves the constants alone.
        device.CsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
    }

    List CreateList(uint32_t count) {
        Numbers model(count);
        for (uint32_t& number : model) number = Below(1000);
        return {CreateRaw(device, model), model};
    }

    // The end mustn't be zero. Choices come from one seeded generator, so the same seed repeats a
    // run, and one more call shifts all that follow.
    uint32_t Below(uint32_t end) { return random() % end; }

    // Two different ones.
    template <class Thing, size_t count>
    std::pair<Thing&, Thing&> Pick(std::array<Thing, count>& things) {
        // Starting one past the first index, the second gets at most to the one before it. With
        // four things, 3 and an offset of 2 give (3 + 1 + 2) % 4 = 2. The array needs two things
        // or more, as Below(0) would divide by zero.
        const uint32_t to = Below(count), from = (to + 1 + Below(count - 1)) % count;
        return {things[to], things[from]};
    }

    // As the runtime does, what was bound before goes first.
    void Bind(D3D10DDI_HSHADER shader, D3D10DDI_HSHADERRESOURCEVIEW read, D3D11DDI_HUNORDEREDACCESSVIEW written,
              D3D11DDI_HUNORDEREDACCESSVIEW second = {}) {
        const std::array<D3D11DDI_HUNORDEREDACCESSVIEW, 2> none{}, views = {written, second};
        // This value keeps the hidden counter of a view. Another one would make kConsume forget
        // how many numbers kAppendEven has put into the queue.
        constexpr std::array<UINT, 2> kKept = {0xFFFFFFFF, 0xFFFFFFFF};
        // An absent array and an array of empty views both have to clear the slots. This comes
        // before the read view is set, since the list that the last dispatch wrote may be the one
        // to read now.
        device.CsSetUnorderedAccessViews(0, 2, Below(2) ? none.data() : nullptr, kKept.data());
        device.CsSetShaderResources(0, 1, &read);
        device.CsSetUnorderedAccessViews(0, 2, views.data(), kKept.data());
        device.CsSetShader(shader);
    }

    // In any order, and with gaps.
    void BindOneByOne(const std::vector<D3D10DDI_HSHADERRESOURCEVIEW>& views) {
        // Up to 40 views come here, so the last lies in slot 39 * 3 = 117 at most, below the 128
        // that Direct3D 11 has.
        const UINT distance = 1 + Below(3);
        std::vector<UINT> order(views.size());
        std::iota(order.begin(), order.end(), 0);
        std::ranges::shuffle(order, random);
        for (const UINT i : order) device.CsSetShaderResources(i * distance, 1, &views[i]);
    }

    void SetConstants(uint32_t x, uint32_t y = 0) {
        // Remembered here as well, because ModelAdd computes with these values.
        constant = {x, y, 0, 0};
        device.Update(constants, constant.data());
    }

    // Does on the CPU what the add shader does to the first numbers of a list. With constants 3
    // and 5, 7 + 5 = 12 becomes 12 ^ 5 = 9 and then 12. Overflowing sums wrap at 32 bits.
    void ModelAdd(List& to, const List& from, uint32_t count) const {
        for (uint32_t i = 0; i < count; ++i) {
            const uint32_t sum = to.model[i] + from.model[i];
            to.model[i] = (constant[1] ? sum ^ constant[1] : sum) + constant[0];
        }
    }

    // --- steps
    void Add() {
        const auto [to, from] = Pick(lists);
        // Otherwise the constants of an earlier step stay, such as the count that AppendAndConsume
        // leaves behind.
        if (Below(2)) SetConstants(Below(100), Below(3) * 5);
        Bind(add, from.read, to.write);
        // A group adds 16 numbers. Zero groups must change nothing, and four reach the end of the
        // list.
        const uint32_t groups = Below(5);
        device.Dispatch(groups, 1, 1);
        ModelAdd(to, from, groups * 16);
    }
    // Equal numbers get consecutive places in the order they had, so kSort leaves no gaps and its
    // result equals a plain sort.
    void Sort() {
        const auto [to, from] = Pick(lists);
        Bind(sort, from.read, to.write);
        device.Dispatch(1, 1, 1);
        to.model = from.model;
        std::ranges::sort(to.model);
    }
    void CountBins() {
        const List& from = lists[Below(lists.size())];
        Bind(histogram, from.read, bins.write);
        device.Dispatch(1, 1, 1);
        // The bins aren't reset between steps. They count on over the whole test, from the random
        // numbers they were created with.
        for (const uint32_t number : from.model) ++bins.model[number % kBins];
    }
    // Fills the queue with the even numbers of a list and then takes out exactly as many, so that
    // it is empty for the next call. In which order they come out is unknown, but the bins don't
    // depend on it.
    void AppendAndConsume() {
        const List& from = lists[Below(lists.size())];
        Bind(append, from.read, {}, queue);
        device.Dispatch(2, 1, 1);
        uint32_t count = 0;
        for (const uint32_t number : from.model) {
            if (number % 2) continue;
            ++count;
            ++bins.model[number % kBins];
        }
        // Threads from this index on take nothing, since consuming more than was appended would
        // drive the counter below zero.
        SetConstants(count);
        Bind(consume, {}, bins.write, queue);
        device.Dispatch(1, 1, 1);
    }
    // The GPU decides how many groups the second dispatch has. If the first number is 7, 7 & 3 = 3
    // groups add 48 numbers.
    void AddAsManyAsABufferSays() {
        const auto [to, from] = Pick(lists);
        Bind(chooseSize, from.read, sizes.write);
        device.Dispatch(1, 1, 1);
        Bind(add, from.read, to.write);
        // The dispatch just before writes these arguments, so its result has to be in memory when
        // the GPU reads them.
        device.DispatchIndirect(sizes.buffer, 0);
        ModelAdd(to, from, from.model[0] % 4 * 16);
    }
    void Filter() {
        const auto [to, from] = Pick(images);
        Bind(filter, from.read, to.write);
        // 2 by 4 groups of 8 by 4 threads make one thread for each of the 16 by 16 texels.
        device.Dispatch(kEdge / 8, kEdge / 4, 1);
        for (uint32_t y = 0; y < kEdge; ++y)
            for (uint32_t x = 0; x < kEdge; ++x) to.model[y * kEdge + x] = SumAround(from.model, x, y);
    }
    static uint32_t SumAround(const Numbers& texels, uint32_t x, uint32_t y) {
        uint32_t sum = 0;
        // Taking the maximum before subtracting keeps row 0 from wrapping around. Row 0 sums rows
        // 0 and 1, row 15 sums 14 and 15, and a corner has four texels.
        for (uint32_t row = std::max(y, 1u) - 1; row <= std::min(y + 1, kEdge - 1); ++row)
            for (uint32_t column = std::max(x, 1u) - 1; column <= std::min(x + 1, kEdge - 1); ++column)
                sum += texels[row * kEdge + column];
        return sum;
    }

    void Draw() {
        const auto [to, from] = Pick(images);
        const List& list = lists[Below(lists.size())];
        const std::array<D3D10DDI_HSHADERRESOURCEVIEW, 2> read = {from.read, list.read}, none{};
        // The last compute step may have left the images or the list bound for writing, which
        // mustn't overlap with their use in a draw.
        Bind({}, {}, {});
        device.PsSetShaderResources(0, 2, read.data());
        device.SetRenderTargets(&to.target, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 0);
        device.Draw(6, 0);
        // A later step may write to these two from a compute shader, so the pixel stage mustn't
        // hold them any longer.
        device.PsSetShaderResources(0, 2, none.data());
        device.SetRenderTargets(nullptr, 0, 8, {}, nullptr, nullptr, 0, 0, 0, 0);
        // The 64 numbers repeat four times over the 256 texels.
        for (uint32_t i = 0; i < kEdge * kEdge; ++i) to.model[i] = from.model[i] + list.model[i % kCount];
    }
    void CopyList() {
        const auto [to, from] = Pick(lists);
        device.ResourceCopy(to.buffer, from.buffer);
        to.model = from.model;
    }
    void CopyImage() {
        const auto [to, from] = Pick(images);
        device.ResourceCopy(to.texture, from.texture);
        to.model = from.model;
    }
    void ClearImage() {
        Image& image = images[Below(images.size())];
        const UINT value = Below(5);
        // Both ways must store the same integer. The format is an integer one, so a color of 3.0
        // arrives as 3.
        if (Below(2)) {
            const std::array<FLOAT, 4> color = {static_cast<float>(value), 0, 0, 0};
            device.ClearRenderTargetView(image.target, color.data());
        } else {
            device.ClearUnorderedAccessViewUint(image.write, std::array<UINT, 4>{value}.data());
        }
        image.model.assign(image.model.size(), value);
    }
    void ReplaceList() {
        List& list = lists[Below(lists.size())];
        // Unbound first, then the views go, then the buffer they look at. Dispatches recorded with
        // them may not have run yet, and their results still count.
        Bind({}, {}, {});
        device.Destroy(list.read);
        device.Destroy(list.write);
        device.Destroy(list.buffer);
        list = CreateList(kCount);
    }
    void Flush() { device.Flush(0, 0); }

    void ExpectAll() {
        device.Finish();
        // The sizes and the queue aren't compared. What goes wrong there shows in the lists and
        // bins that were computed from them.
        for (const List& list : lists) EXPECT_EQ(device.Contents(list.buffer), list.model);
        EXPECT_EQ(device.Contents(bins.buffer), bins.model);
        for (const Image& image : images) EXPECT_EQ(ReadPicture(device, image.texture, kImage), image.model);
    }

    // A step's share of this list is its chance: two in fourteen for Add and for Filter, one for
    // each of the others.
    static constexpr auto kSteps = {&ComputeWork::Add,
                                    &ComputeWork::Add,
                                    &ComputeWork::Sort,
                                    &ComputeWork::CountBins,
                                    &ComputeWork::AppendAndConsume,
                                    &ComputeWork::AddAsManyAsABufferSays,
                                    &ComputeWork::Filter,
                                    &ComputeWork::Filter,
                                    &ComputeWork::Draw,
                                    &ComputeWork::CopyList,
                                    &ComputeWork::CopyImage,
                                    &ComputeWork::ClearImage,
                                    &ComputeWork::ReplaceList,
                                    &ComputeWork::Flush};
    static constexpr host::Texture kImage{
        .width = kEdge, .height = kEdge, .format = DXGI_FORMAT_R32_UINT, .bind = kSampled | kAccessed | kTarget};

    const SwitchedOn compression{"RenderCompression"};
    const uint32_t seed = RandomSeed();
    // Members are initialized in the order of their declaration. The generator has to come before
    // bins and sizes, which draw numbers from it, and the device before what it creates.
    std::mt19937 random{seed};
    host::Adapter adapter{InfoOf(GetParam())};
    host::Device device{adapter};
    Drawing drawing{device, kEdge, kEdge};

    std::array<uint32_t, 4> constant{};
    const D3D10DDI_HRESOURCE constants =
        device.Create(host::Buffer{.size = sizeof constant, .bind = kConstants}, constant.data());
    const D3D10DDI_HSHADER add = device.Create(ShaderFromText(kAddNumbers)),
                           sort = device.Create(ShaderFromText(kSort)),
                           histogram = device.Create(ShaderFromText(kHistogram)),
                           append = device.Create(ShaderFromText(kAppendEven)),
                           consume = device.Create(ShaderFromText(kConsume)),
                           chooseSize = device.Create(ShaderFromText(kChooseSize)),
                           filter = device.Create(ShaderFromText(FilterText()));
    std::array<List, 4> lists;
    std::array<Image, 3> images;
    List bins = CreateList(kBins);
    // kChooseSize overwrites the first number, and the other two stay 1. The model keeps its
    // random numbers, as nothing reads it.
    List sizes = [&] {
        List list = CreateList(3);
        device.Update(list.buffer, std::array<uint32_t, 3>{0, 1, 1}.data());
        return list;
    }();
    const D3D11DDI_HUNORDEREDACCESSVIEW queue = [&] {
        constexpr UINT kAppends = 2;
        const auto buffer = device.Create(host::Buffer{
            .size = 4 * kCount, .bind = kAccessed, .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED, .stride = 4});
        const auto view = device.Create(host::UnorderedAccessView{.resource = buffer, .flags = kAppends});
        constexpr UINT kEmpty = 0;
        // Sets the counter to zero this once. Later bindings keep it, and it returns to zero
        // whenever the queue has been emptied.
        device.CsSetUnorderedAccessViews(1, 1, &view, &kEmpty);
        return view;
    }();
};
INSTANTIATE_TEST_SUITE_P(, ComputeWork, testing::ValuesIn(Kinds()), [](const auto& kind) {
    return std::string(host::NameOf(kind.param.family)) + kind.param.name;
});

TEST_P(ComputeWork, MeetsDrawsAndCopies) {
    SCOPED_TRACE("SEED=" + std::to_string(seed));
    // A failure ends the run, since wrong contents would spread into whatever is computed from
    // them.
    for (int step = 1; step <= 150 && !HasFailure(); ++step) {
        (this->*kSteps.begin()[Below(kSteps.size())])();
        // Looking waits for the GPU, so fifty steps can pile up between two comparisons.
        if (step % 50 == 0) ExpectAll();
    }
}

// With views that no batch has seen, so that their surfaces and tables need all the room that there is.
TEST_P(ComputeWork, ComesInHundredsABatch) {
    SCOPED_TRACE("SEED=" + std::to_string(seed));
    adapter.kernel.SetGpuPace(host::Pace::Late);
    constexpr UINT kMostViews = 40;
    for (int dispatch = 0; dispatch < 600; ++dispatch) {
        const auto [to, from] = Pick(lists);
        std::vector<D3D10DDI_HSHADERRESOURCEVIEW> read(1 + Below(kMostViews));
        for (auto& view : read) view = CreateRawView(device, from.buffer);
        Bind(add, read[0], to.write);
        // The hundreds take turns: dispatches 0 to 99 set their views with one array, 100 to 199
        // one view at a time, and so on.
        const bool isInPieces = dispatch / 100 % 2;
        isInPieces ? BindOneByOne(read) : device.CsSetShaderResources(0, read.size(), read.data());
        device.Dispatch(kCount / 16, 1, 1);
        // Nothing in this test calls SetConstants, so both constants are still zero and this is a
        // plain sum.
        ModelAdd(to, from, kCount);
        if (Below(100) == 0) Draw();
    }
    ExpectAll();
}

}  // namespace
