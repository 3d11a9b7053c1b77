// Work on textures while callbacks of the kernel driver fail: what isn't done is reported, everything else stays as it
// was, and the same work succeeds afterwards.
#include "tests/driver/passes/copies/texture_model.h"

namespace {

struct Pair {
    host::Device& device;
    TextureModel &to, &from;
};

// Plain function pointers, so the lambdas in kWork can't capture and get everything through the
// pair. run leaves the models alone, so that expect can be applied only once the work is known to
// be done.
struct Work {
    const char* name;
    void (*run)(const Pair& pair);
    void (*expect)(const Pair& pair);  // what the model of the target holds then
};

// Mip 1 of the first slice if there are several mips, otherwise the second slice. Each kind tested
// has two slices, so it always exists.
constexpr UINT kPart = 1;  // the subresource that most of the work is about

Region AllOf(const TextureModel& model) {
    return {kPart, {0, 0, 0}, model.SizeOf(kPart)};
}

// Where there is only one mip, the clear waits.
void ClearMips(host::Device& device, TextureModel& model, const std::array<float, 4>& color) {
    for (UINT mip = 0; mip < model.Texture().mips; ++mip) {
        if (model.Texture().bind & kDepth) {
            const auto view = device.Create(
                host::DepthStencilView{.resource = model.handle, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .mip = mip});
            // Only the first colour component counts, as the depth. Stencil is 0xFF whatever the
            // colour, so a clear to 1 sets every bit of the 24 and 8 bit element, and a clear to 0
            // leaves its top byte at 0xFF.
            device.ClearDepthStencilView(view, D3D10_DDI_CLEAR_DEPTH | D3D10_DDI_CLEAR_STENCIL, color[0], 0xFF);
            device.Destroy(view);
        } else {
            const auto view = device.Create(host::RenderTargetView{.resource = model.handle, .mip = mip});
            device.ClearRenderTargetView(view, color.data());
            device.Destroy(view);
        }
    }
}

constexpr Work kWork[] = {
    {"copy", [](const Pair& pair) { pair.device.ResourceCopy(pair.to.handle, pair.from.handle); },
     [](const Pair& pair) {
         for (UINT i = 0; i < pair.to.Subresources(); ++i) pair.to.Contents(i) = pair.from.Contents(i);
     }},
    {"copy of a part",
     [](const Pair& pair) {
         pair.device.ResourceCopyRegion(pair.to.handle, kPart, 0, 0, 0, pair.from.handle, kPart, nullptr, 0);
     },
     [](const Pair& pair) { pair.to.Contents(kPart) = pair.from.Contents(kPart); }},
    {"update", [](const Pair& pair) { pair.to.Update(AllOf(pair.to), 77, true); },
     [](const Pair& pair) { pair.to.Contents(kPart) = pair.to.PatternFor(pair.to.RowsOf(kPart), 77); }},
    {"map",
     [](const Pair& pair) {
         const Rows rows = pair.to.RowsOf(kPart);
         WriteMapped(pair.device, pair.to.handle, D3D10_DDI_MAP_WRITE, rows, pair.to.PatternFor(rows, 78), kPart);
     },
     [](const Pair& pair) { pair.to.Contents(kPart) = pair.to.PatternFor(pair.to.RowsOf(kPart), 78); }},
    {"clear", [](const Pair& pair) { ClearMips(pair.device, pair.to, {1, 1, 1, 1}); },
     [](const Pair& pair) {
         // Fits depth as well, where depth 1 and stencil 0xFF set all bits.
         for (UINT i = 0; i < pair.to.Subresources(); ++i) std::ranges::fill(pair.to.Contents(i), 0xFF);
     }},
};

class FailingWork : public testing::TestWithParam<Family> {
protected:
    // Whether the nth call was made.
    bool Try(const TextureCase& kind, const Work& work, uint32_t nth) {
        // Each try starts with its own adapter and device, so an earlier failure or a removed
        // device can't affect it.
        host::Adapter adapter(GetParam());
        host::Device device(adapter);
        TextureModel to(device, kind), from(device, kind);
        const Pair pair{device, to, from};
        for (TextureModel* const model : {&from, &to}) {
            ClearMips(device, *model, {0, 0, 0, 0});
            for (UINT i = 0; i < model->Subresources(); ++i) {
                ByteVector& contents = model->Contents(i);
                // The clear to 0 still writes stencil 0xFF, which is the last of every 4 bytes.
                for (size_t at = 3; model->Texture().bind & kDepth && at < contents.size(); at += 4)
                    contents[at] = 0xFF;
            }
            // Different seeds give the two textures different contents in subresource 0; the
            // others stay as cleared.
            model->Update({0, {}, model->SizeOf(0)}, model == &to ? 1 : 2);
        }
        // Makes the source differ from the target in all subresources, so a copy that was left out
        // shows. This replaces the source's pattern.
        ClearMips(device, from, {1, 1, 1, 1});
        for (UINT i = 0; i < from.Subresources(); ++i) std::ranges::fill(from.Contents(i), 0xFF);
        // Comes before the failure is armed, so that the preparation is finished first.
        device.Finish();

        adapter.kernel.FailAnyCall(nth, E_OUTOFMEMORY);
        work.run(pair);
        // Still within the armed stretch, so calls made only when the work is flushed can fail
        // too.
        device.Flush(0, 0);
        // Zero left means that the failure was used up. Cancelling here also keeps it away from
        // the second run and from reading back.
        const bool isStruck = adapter.kernel.CancelFailures() == 0;
        const std::vector<HRESULT> errors = device.TakeErrors();
        // A removed device has nothing left to compare, but the caller still goes on to the next
        // call if this one was struck.
        if (std::ranges::count(errors, D3DDDIERR_DEVICEREMOVED)) return isStruck;

        // No error means that the work must be complete, whether or not a call failed.
        if (errors.empty()) {
            work.expect(pair);
        } else {
            // Only the source is compared at this point. The target may be partly written and is
            // checked after the second run.
            for (UINT i = 0; i < from.Subresources(); ++i) from.ExpectContents(i);
            // An ASSERT in ExpectContents leaves only that function, so the failure has to be
            // looked for here.
            if (HasFailure()) return false;
            work.run(pair);
            work.expect(pair);
        }
        // Covers all subresources, so work on kPart must also have left the others of the target
        // as they were.
        for (TextureModel* const model : {&to, &from})
            for (UINT i = 0; i < model->Subresources(); ++i) model->ExpectContents(i);
        return isStruck;
    }
};
ON_BOTH_FAMILIES(FailingWork);

TEST_P(FailingWork, IsReportedAndLeavesTheRest) {
    const TextureCase kKinds[] = {
        {"target", {.width = 50, .height = 33, .bind = kTarget | kSampled, .mips = 3, .slices = 2}},
        {"single", {.width = 50, .height = 33, .bind = kTarget | kSampled, .slices = 2}},
        {"depth",
         {.width = 50, .height = 33, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kDepth | kSampled, .slices = 2}},
    };
    // Set before the first device is created and kept to the end of the test, so every try runs
    // with both.
    const SwitchedOn compression("RenderCompression"), hierarchy("HierarchicalDepth");
    for (const TextureCase& kind : kKinds)
        for (const Work& work : kWork)
            for (uint32_t nth = 1; nth < 100; ++nth) {
                SCOPED_TRACE(testing::Message() << kind.name << ": " << work.name << ", call " << nth << " fails");
                // The work made fewer than nth calls, so larger numbers would strike nothing. If
                // it makes 5, the try with 6 ends the loop.
                if (!Try(kind, work, nth)) break;
                if (HasFailure()) return;
            }
}

}  // namespace
