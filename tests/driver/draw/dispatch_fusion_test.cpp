// Dispatches that pass two images back and forth. Enough of them run as one, and nobody can tell from the images.
#include "tests/device_test.h"
#include "tests/drawing.h"

#include <algorithm>

namespace {

// The texel that a thread takes from the second image lies in its row, or in its column. To be quick, it works on one
// in 64 of them.
constexpr std::string_view kAlongRows = R"(
    cs_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_constantbuffer cb2[1], immediateIndexed
    dcl_resource_texture2d (uint,uint,uint,uint) t0
    dcl_resource_texture2d (uint,uint,uint,uint) t1
    dcl_uav_typed_texture2d (uint,uint,uint,uint) u0
    dcl_uav_typed_texture2d (uint,uint,uint,uint) u1
    dcl_input vThreadID.xy
    dcl_temps 4
    dcl_thread_group EDGE, EDGE, 1
    and r3.x, vThreadID.y, l(63)
    retc_nz r3.x
    mov r0.xy, vThreadID.xyxx
    mov r0.zw, l(0, 0, 0, 0)
    iadd r1.x, vThreadID.x, cb0[0].x
    and r1.x, r1.x, cb2[0].x
    mov r1.y, vThreadID.y
    mov r1.zw, l(0, 0, 0, 0)
    ld r2, r0, t0
    ld r3, r1, t1
    iadd r2.x, r2.x, r3.x
    iadd r3.x, r3.x, cb0[0].y
    store_uav_typed u0, r0.xyyy, r2.xxxx
    store_uav_typed u1, r0.xyyy, r3.xxxx
    ret
)";

struct Step {
    // The shader finds them in cb0[0].x and cb0[0].y: how far along its row or column a thread
    // reads the second image, and what it adds to that texel.
    uint32_t distance, addend;  // of its constants
};

// What the dispatches do. They have a group for every 16 by 16 texels, however many it works on.
struct Work {
    bool keepsToRows = true;
    // Multiples of 16 for the sake of the group counts. The one that the distance runs along must
    // be a power of two, since the shader wraps with a mask.
    UINT width = 256, height = 256;
    // With 8, the same number of groups covers a quarter of the image.
    UINT groupEdge = 16;
};

class FusedDispatches : public DeviceTest {
protected:
    // Dispatches pass the images with an even number to the others, or back.
    struct Scene {
        Work work;
        host::Texture kind;
        // The counts that a direct dispatch would get, for the indirect ones.
        D3D10DDI_HRESOURCE groupCounts;
        std::array<D3D10DDI_HRESOURCE, 4> images;
        std::array<D3D10DDI_HSHADERRESOURCEVIEW, 4> read;
        std::array<D3D11DDI_HUNORDEREDACCESSVIEW, 4> written;
        std::array<Pixels, 4> model;
    };

    // Makes the shader by editing the text of kAlongRows. The strings to be replaced have to occur
    // there letter for letter, as std::string::replace throws when the search has found nothing.
    static std::string Program(const Work& work) {
        std::string text(kAlongRows);
        const auto replace = [&](std::string_view from, std::string_view to) {
            text.replace(text.find(from), from.size(), to);
        };
        // A replacement changes the first match alone, and the group size names EDGE twice.
        for (int i = 0; i < 2; ++i) replace("EDGE", std::to_string(work.groupEdge));
        if (work.keepsToRows) return text;
        // Turns everything by a quarter: one column in 64 is worked on, x is the thread's own, and
        // y moves by the distance and is wrapped by the mask.
        replace("and r3.x, vThreadID.y", "and r3.x, vThreadID.x");
        replace("iadd r1.x, vThreadID.x, cb0[0].x", "iadd r1.y, vThreadID.y, cb0[0].x");
        replace("and r1.x, r1.x", "and r1.y, r1.y");
        replace("mov r1.y, vThreadID.y", "mov r1.x, vThreadID.x");
        return text;
    }

    Scene Create(const Work& work) {
        Scene scene{.work = work,
                    .kind = {.width = work.width,
                             .height = work.height,
                             .format = DXGI_FORMAT_R32_UINT,
                             .bind = kSampled | kAccessed},
                    .groupCounts = CreateBuffer(device, std::vector{work.width / 16, work.height / 16, 1u}, 0)};
        for (uint32_t i = 0; i < scene.images.size(); ++i) {
            scene.model[i].resize(work.width * work.height);
            // Each image rises at a rate of its own, so that a mix-up shows. Texel 16 of image 2
            // starts as 16 * 5 >> 3 = 10.
            for (uint32_t t = 0; t < scene.model[i].size(); ++t) scene.model[i][t] = t * (2 * i + 1) >> 3;
            const D3D10_DDIARG_SUBRESOURCE_UP contents{scene.model[i].data(), work.width * 4, 0};
            scene.images[i] = device.Create(scene.kind, {&contents, 1});
            scene.read[i] = device.Create(host::ShaderResourceView{scene.images[i]});
            scene.written[i] = device.Create(host::UnorderedAccessView{scene.images[i]});
        }
        device.CsSetShader(device.Create(ShaderFromText(Program(work))));
        // A width of 256 gives a mask of 255, which wraps like the remainder that the model takes.
        const std::array<uint32_t, 4> mask = {(work.keepsToRows ? work.width : work.height) - 1};
        const auto masks = device.Create(host::Buffer{.size = sizeof mask, .bind = kConstants}, mask.data());
        device.CsSetConstantBuffers(2, 1, &masks, nullptr, nullptr);
        return scene;
    }

    // From this pair of images to the other one. What the stage had bound before mustn't hold the new images.
    void Dispatch(Scene& scene, bool fromOdd, const Step& step, bool isIndirect) {
        // From even to odd, 0 and 2 go to 1 and 3; from odd to even, 1 and 3 go to 0 and 2. What
        // is read and what is written don't overlap, so the model can be changed texel by texel.
        const std::array from = {0u + fromOdd, 2u + fromOdd}, to = {1u - fromOdd, 3u - fromOdd};
        const std::array read = {scene.read[from[0]], scene.read[from[1]]};
        const std::array written = {scene.written[to[0]], scene.written[to[1]]};
        const std::array<D3D11DDI_HUNORDEREDACCESSVIEW, 2> none{};
        const std::array<UINT, 2> keptCounts = {0xFFFFFFFF, 0xFFFFFFFF};
        device.CsSetUnorderedAccessViews(0, 2, none.data(), keptCounts.data());
        device.CsSetShaderResources(0, 2, read.data());
        device.CsSetUnorderedAccessViews(0, 2, written.data(), keptCounts.data());
        const auto [keepsToRows, width, height, groupEdge] = scene.work;
        if (isIndirect)
            device.DispatchIndirect(scene.groupCounts, 0);
        else
            device.Dispatch(width / 16, height / 16, 1);

        constexpr uint32_t kWorkedOn = 64;
        // 16 groups of 8 threads end at texel 128 of 256, and what lies beyond keeps its old
        // value.
        const uint32_t endX = std::min(width / 16 * groupEdge, width), endY = std::min(height / 16 * groupEdge, height);
        // Matches the mask of 63 in the shader, whose other threads return before they write.
        for (uint32_t y = 0; y < endY; y += keepsToRows ? kWorkedOn : 1) {
            for (uint32_t x = 0; x < endX; x += keepsToRows ? 1 : kWorkedOn) {
                // With a width of 256 and a distance of 5, column 254 reads column 3.
                const uint32_t otherX = keepsToRows ? (x + step.distance) % width : x;
                const uint32_t otherY = keepsToRows ? y : (y + step.distance) % height;
                const uint32_t own = y * width + x;
                const uint32_t other = scene.model[from[1]][otherY * width + otherX];
                scene.model[to[0]][own] = scene.model[from[0]][own] + other;
                scene.model[to[1]][own] = other + step.addend;
            }
        }
    }

    void ExpectImages(const Scene& scene) {
        // The comparison is made inside EXPECT_TRUE, so a failure names the image without printing
        // its 65536 or more texels.
        for (uint32_t i = 0; i < scene.images.size(); ++i)
            EXPECT_TRUE(ReadPicture(device, scene.images[i], scene.kind) == scene.model[i]) << "image " << i;
    }

    // Counts the walker commands submitted since the last call: one for a dispatch that ran alone,
    // and one for a whole row of them that was fused. KeepSubmissions has to be called before the
    // work.
    uint32_t Walkers() {
        constexpr uint32_t kWalker = 0x7105000D, kGroupsFromRegisters = 1 << 10;
        // Ignoring this bit makes an indirect dispatch count like a direct one.
        const auto isWalker = [](uint32_t dword) { return (dword & ~kGroupsFromRegisters) == kWalker; };
        device.Finish();
        uint32_t count = 0;
        for (const host::Submission& batch : adapter.kernel.TakeSubmissions())
            count += static_cast<uint32_t>(std::ranges::count_if(batch.dwords, isWalker));
        return count;
    }
};
ON_BOTH_FAMILIES(FusedDispatches);

TEST_P(FusedDispatches, RunAsOneWhenThereAreEnough) {
    // In the first case, seven dispatches alternate and share a walker. The last two start from
    // the even images again, as the seventh did, and the first of them is indirect. Each has its
    // own walker, so 1 + 1 + 1 = 3.
    const struct {
        const char* name;
        Work work;
        uint32_t walkers;
        bool hasConstants = false;                          // each dispatch its own
        bool isCounted = false;                             // by a query
        std::vector<bool> fromOdd = {0, 1, 0, 1, 0, 1, 0};  // of each dispatch
        // No dispatch has this index, so all are direct by default.
        uint32_t indirect = ~0u;                            // one of them
    } kCases[] = {
        {"along rows, and two that don't follow", {}, 3, true, false, {0, 1, 0, 1, 0, 1, 0, 0, 0}, 7},
        {"along columns", {.keepsToRows = false}, 1},
        {"along long rows", {.width = 512}, 1, true},
        {"along long columns", {.keepsToRows = false, .width = 512, .height = 512}, 1, true},
        {"each for itself", {.keepsToRows = false}, 7, false, true},
        {"in a part of the images", {.groupEdge = 8}, 7},
    };
    const auto statistics = device.Create(D3D10DDIARG_CREATEQUERY{D3D11DDI_QUERY_PIPELINESTATS});
    for (const auto& [name, work, walkers, hasConstants, isCounted, fromOdd, indirect] : kCases) {
        SCOPED_TRACE(name);
        Scene scene = Create(work);
        std::array<uint32_t, 4> step = {5, 7};
        const auto constants =
            device.Create(host::Buffer{.size = sizeof step, .bind = kConstants, .usage = kDynamic}, step.data());
        device.CsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
        // Gets the work of creating the scene out of the way, so that it isn't among the
        // submissions that are kept.
        device.Finish();
        adapter.kernel.KeepSubmissions();
        if (isCounted) device.QueryBegin(statistics);
        for (uint32_t i = 0; i < fromOdd.size(); ++i) {
            if (hasConstants) {
                // The distances are 1, 2, 4 up to 128 and then 1 again, as % binds tighter than
                // <<. A fused row must still give each dispatch the constants it was recorded
                // with.
                step = {1u << i % 8, i, 0, 0};
                device.Update(constants, step.data());
            }
            Dispatch(scene, fromOdd[i], {step[0], step[1]}, i == indirect);
        }
        if (isCounted) device.QueryEnd(statistics);
        // Comes before the images are read, so that whatever reading them submits isn't counted.
        EXPECT_EQ(Walkers(), walkers);
        ExpectImages(scene);
    }
}

}  // namespace
