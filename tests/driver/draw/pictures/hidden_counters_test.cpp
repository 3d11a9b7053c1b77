// Buffers that pixels and threads append to and take from, with counters that come and go with their views.
#include "tests/driver/draw/pictures/drawing_test.h"

#include <algorithm>

namespace {

// Keeps three structured buffers with hidden counters next to a model of their contents in plain
// vectors, and checks that both agree after random work. A step picks two different lists, sets or
// keeps their counters while binding them, and then either lets pixels append to both or lets
// threads move values from one to the other. After that the counters are copied out and compared
// with the model, which takes over the order found in the buffers for the next step.
class HiddenCounters : public DrawingTest {};
ON_EVERY_ADAPTER(HiddenCounters);

// One pixel of four into u1, the others into u3.
constexpr std::string_view kAppend = R"(
    ps_5_0
    dcl_uav_structured_opc u1, 4
    dcl_uav_structured_opc u3, 4
    dcl_input_ps_siv linear noperspective v0.xy, position
    dcl_output o0.xyzw
    ftou r0.xy, v0.xyxx
    imad r0.x, r0.y, l(8), r0.x
    and r0.z, r0.x, l(3)
    if_z r0.z
        imm_atomic_alloc r1.x, u1
        store_structured u1.x, r1.x, l(0), r0.x
    else
        imm_atomic_alloc r1.x, u3
        store_structured u3.x, r1.x, l(0), r0.x
    endif
    mov o0, l(1.0)
    ret
)";
// Four from u0 to u5.
constexpr std::string_view kMove = R"(
    cs_5_0
    dcl_uav_structured_opc u0, 4
    dcl_uav_structured_opc u5, 4
    dcl_thread_group 4, 1, 1
    imm_atomic_consume r0.x, u0
    ld_structured r0.y, r0.x, l(0), u0.x
    iadd r0.y, r0.y, l(1000)
    imm_atomic_alloc r1.x, u5
    store_structured u5.x, r1.x, l(0), r0.y
    ret
)";

TEST_P(HiddenCounters, SayHowMuchThereIs) {
    // kKept as an initial count leaves the counter as it is. A list gains at most 48 values in a
    // step, so 50 steps make 2400 at most and stay below kMost. kMoved is the number of threads in
    // the group of kMove.
    constexpr UINT kKept = 0xFFFFFFFF, kAppends = 2, kMost = 4096, kMoved = 4;
    struct List {
        D3D10DDI_HRESOURCE buffer;
        D3D11DDI_HUNORDEREDACCESSVIEW view;
        std::vector<uint32_t> contents;
        bool isCounted = false;
    };
    Drawing drawing(device, 8, 8);
    drawing.SetRectangle(-1, 1, 1, -1);
    drawing.SetShaders(kPassPosition, kAppend);
    device.CsSetShader(device.Create(ShaderFromText(kMove)));
    std::array<List, 3> lists;
    for (List& list : lists) {
        list.buffer = device.Create(host::Buffer{
            .size = 4 * kMost, .bind = kAccessed, .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED, .stride = 4});
        list.view = device.Create(host::UnorderedAccessView{.resource = list.buffer, .flags = kAppends});
    }
    // Sometimes the application says how much there is, and always at first.
    const auto initialCount = [&](List& list) {
        // The exchange makes the first use of a list always set a count, since its counter has no
        // known value before; later uses keep it three times out of four.
        if (std::exchange(list.isCounted, true) && UpTo(4)) return kKept;
        // A new count is never above what the list holds, so the values below it are known. Of 10
        // values it may keep 0 to 10; an empty list gets 0.
        list.contents.resize(UpTo(list.contents.size() + 1));
        return static_cast<UINT>(list.contents.size());
    };
    // What the application has said holds for what comes next, though the batch that was told so is refused.
    const auto flush = [&] {
        // Flushes come after the counts are set and before the draw or dispatch, so a refused
        // batch takes no appended values with it and the model stays true.
        if (UpTo(2)) adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
        device.Flush(0, 0);
        // The failure must not wait for a later submission, nor its error be left for a later
        // check.
        adapter.kernel.CancelFailures();
        device.TakeErrors();
    };
    const auto counted = device.Create(host::Buffer{.size = 16}),
               read = device.Create(host::Buffer{.size = 16, .usage = kStaging});
    for (int step = 0; step < 50; ++step) {
        SCOPED_TRACE(testing::Message() << "step " << step);
        const uint32_t first = UpTo(lists.size());
        // Adding 1 or 2 modulo 3 always gives another list than the first, so no buffer is bound
        // twice.
        List &from = lists[first], &to = lists[(first + 1 + UpTo(2)) % lists.size()];
        const std::array counts = {initialCount(from), initialCount(to)};
        if (UpTo(2)) {
            const D3D11DDI_HUNORDEREDACCESSVIEW views[] = {from.view, {}, to.view};
            // The views go to u1 to u3; the 7 belongs to the empty slot between them.
            const UINT initial[] = {counts[0], 7, counts[1]};
            constexpr UINT kNotUpdated[] = {9, 9, 9};
            device.SetRenderTargets(&drawing.view, 1, 7, {}, views, initial, 1, 3, 1, 3);
            // The range that changes here is slot 2 alone, which is empty. The lists in u1 and u3
            // must keep their counters; if a 9 were applied, the count below would be wrong.
            device.SetRenderTargets(&drawing.view, 1, 7, {}, views, kNotUpdated, 1, 3, 2, 1);
            if (UpTo(3) == 0) flush();
            device.Draw(6, 0);
            // The same choice as in kAppend: of 64 pixels, the 16 whose index divides by 4 go to
            // the first list and 48 to the second.
            for (uint32_t i = 0; i < 64; ++i) (i % 4 ? to : from).contents.push_back(i);
            // Takes the views out of all eight slots, as the next step may bind the same lists for
            // compute.
            device.SetRenderTargets(&drawing.view, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 8);
        } else {
            const D3D11DDI_HUNORDEREDACCESSVIEW views[6] = {from.view, {}, {}, {}, {}, to.view}, none[6] = {};
            const UINT initial[] = {counts[0], 1, 2, 3, 4, counts[1]};
            device.CsSetUnorderedAccessViews(0, 6, views, initial);
            if (UpTo(3) == 0) flush();
            // With fewer than four values the threads would count below zero. The counters have
            // been set all the same, and are checked below.
            if (from.contents.size() >= kMoved) {
                device.Dispatch(1, 1, 1);
                for (UINT i = 0; i < kMoved; ++i) {
                    // Consuming takes from the end of the buffer, which is the end of the model
                    // too, because its order was taken from the buffer after the last step.
                    to.contents.push_back(from.contents.back() + 1000);
                    from.contents.pop_back();
                }
            }
            device.CsSetUnorderedAccessViews(0, 6, none, nullptr);
        }

        for (UINT i = 0; i < lists.size(); ++i) device.CopyStructureCount(counted, 4 * i, lists[i].view);
        device.ResourceCopy(read, counted);
        device.Finish();
        for (UINT i = 0; i < lists.size(); ++i) {
            // A list that was never bound has no defined count yet.
            if (!lists[i].isCounted) continue;
            ASSERT_EQ(device.Contents(read)[i], lists[i].contents.size()) << "list " << i;
            // In whatever order they came.
            std::vector<uint32_t> found = device.Contents(lists[i].buffer);
            // The buffer is read whole; what lies beyond the count is left over from earlier and
            // doesn't matter.
            found.resize(lists[i].contents.size());
            ASSERT_TRUE(std::ranges::is_permutation(found, lists[i].contents)) << "list " << i;
            // Keeps the order of the buffer, on which both taking from the end and cutting to a
            // smaller count rely.
            lists[i].contents = found;
        }
    }
}

// Without any work between them.
TEST_P(HiddenCounters, AreReadAsTheyHaveJustBeenSet) {
    constexpr std::array<UINT, 3> kCounts = {7, 8, 9};
    const auto counted = device.Create(host::Buffer{.size = 16});
    for (UINT i = 0; i < kCounts.size(); ++i) {
        const auto list = device.Create(host::Buffer{
            .size = 64, .bind = kAccessed, .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED, .stride = 4});
        const auto view =
            device.Create(host::UnorderedAccessView{.resource = list, .flags = D3D11_DDI_BUFFER_UAV_FLAG_COUNTER});
        // Each view replaces the last one in slot 0, and its count must be there for the copy
        // although no shader has run. The three counts differ, so that one taken from another view
        // shows.
        device.CsSetUnorderedAccessViews(0, 1, &view, &kCounts[i]);
        device.CopyStructureCount(counted, 4 * i, view);
    }
    device.Finish();
    // The last four bytes were never copied to and remain 0.
    EXPECT_THAT(device.Contents(counted), testing::ElementsAre(7, 8, 9, 0));
}

}  // namespace
