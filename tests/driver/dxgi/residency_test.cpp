// Memory that the application or the system can do without for a while.
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/resource_flags.h"

#include <array>
#include <atomic>
#include <chrono>
#include <thread>
#include <vector>

namespace {

using testing::Each;
using testing::ElementsAre;

// Tests that offer, reclaim and trim memory and then check that no contents vanish unannounced.
// They start from textures cleared to one known colour or buffers filled with known values, tell
// the simulated kernel to discard offered memory or to fail a chosen call, and go through the DXGI
// entry points. The outcome is judged by return codes, by the reported loss, by the residency
// status or by texels read back. Finish between an offer and its reclaim matters: without it the
// tests expect the contents to survive.
class Residency : public DeviceTest {
protected:
    static constexpr UINT kSize = 64;

    // Clears at once, so that a lost or overwritten texel shows up as anything but red.
    D3D10DDI_HRESOURCE Texture(UINT size = kSize) {
        const auto texture = device.Create(host::Texture{.width = size, .height = size, .bind = kTarget | kSampled});
        device.ClearRenderTargetView(device.Create(host::RenderTargetView{texture}), kRed.data());
        return texture;
    }
    // Tests compare this value with one taken while the texture was known to be in use, so they
    // need no particular constant.
    UINT StatusOf(D3D10DDI_HRESOURCE texture) {
        UINT status = 0;
        // EXPECT rather than ASSERT, because an ASSERT can't leave a function that returns a
        // value. A failed query then yields 0.
        EXPECT_EQ(device.dxgi.QueryResourceResidency({.phResources = &texture, .pStatus = &status, .Resources = 1}),
                  S_OK);
        return status;
    }
};
ON_BOTH_FAMILIES(Residency);

// In every order of offers, uses and submissions the contents are there, or their loss is told.
TEST_P(Residency, OfferedMemoryComesBackOrIsKnownToBeLost) {
    // Two textures, because each of the two reclaim calls below takes back one of them.
    const D3D10DDI_HRESOURCE textures[] = {Texture(), Texture()};
    for (const bool isSubmitted : {false, true}) {
        for (const bool isDiscarded : {false, true}) {
            SCOPED_TRACE(testing::Message() << "submitted " << isSubmitted << ", discarded " << isDiscarded);
            // Set on each pass, since the setting of the pass before would still hold.
            adapter.kernel.DiscardOffered(isDiscarded);
            for (const auto texture : textures)
                device.ClearRenderTargetView(device.Create(host::RenderTargetView{texture}), kRed.data());
            EXPECT_EQ(device.dxgi.OfferResources1({.phResources = textures, .Resources = 2, .Priority = 1}), S_OK);
            if (isSubmitted) device.Finish();

            // Discarding alone loses nothing: with isDiscarded but no Finish, the reclaim must
            // still find the contents.
            const bool isLost = isSubmitted && isDiscarded;
            std::array<BOOL, 2> discarded{};
            std::array<D3DDDI_RECLAIM_RESULT, 2> results{};
            EXPECT_EQ(
                device.dxgi.ReclaimResources({.phResources = textures, .pDiscarded = discarded.data(), .Resources = 1}),
                S_OK);
            // The newer call tells the same loss as an enumerator instead of a BOOL, so both
            // answers must agree.
            EXPECT_EQ(device.dxgi.ReclaimResources1(
                          {.phResources = textures + 1, .pResults = results.data(), .Resources = 1}),
                      S_OK);
            EXPECT_EQ(discarded[0], isLost);
            EXPECT_EQ(results[0], isLost ? D3DDDI_RECLAIM_RESULT_DISCARDED : D3DDDI_RECLAIM_RESULT_OK);
            if (isLost) continue;
            EXPECT_THAT(ReadPicture(device, textures[0], {.width = kSize, .height = kSize}), Each(kRedTexel));
        }
    }
}

// The application makes a new texture then. Nothing may touch the old one, nor what lies beside it.
TEST_P(Residency, MemoryThatWasDecommittedStaysUntouched) {
    constexpr UINT kAllowDecommit = 1;
    const auto texture = Texture();
    adapter.kernel.DiscardOffered(true);
    EXPECT_EQ(
        device.dxgi.OfferResources1({.phResources = &texture, .Resources = 1, .Priority = 1, .Flags = kAllowDecommit}),
        S_OK);
    // The offer has to be carried out before the reclaims, or there would be no decommitted memory
    // to ask about.
    device.Finish();
    // A reclaim doesn't bring decommitted memory back, so asking a second time must give the same
    // answer.
    for (int again = 0; again < 2; ++again) {
        D3DDDI_RECLAIM_RESULT result{};
        EXPECT_EQ(device.dxgi.ReclaimResources1({.phResources = &texture, .pResults = &result, .Resources = 1}), S_OK);
        EXPECT_EQ(result, D3DDDI_RECLAIM_RESULT_NOT_COMMITTED);
    }
    // The texture is destroyed while it still has no memory, and Finish carries out whatever that
    // leaves to do.
    device.Destroy(texture);
    device.Finish();
}

TEST_P(Residency, IsTrimmedAlsoWhereItWasLent) {
    const auto texture = Texture();
    const auto copy = device.Create(host::Texture{.width = kSize, .height = kSize, .bind = kSampled});
    // Reading the copy, not the texture, makes the GPU finish a command that uses the texture. The
    // texels themselves don't matter here.
    const auto use = [&] {
        device.ResourceCopy(copy, texture);
        ReadPicture(device, copy, {.width = kSize, .height = kSize});
    };
    use();
    const UINT resident = StatusOf(texture);
    EXPECT_EQ(device.dxgi.OfferResources1({.phResources = &texture, .Resources = 1, .Priority = 1}), S_OK);
    EXPECT_EQ(device.dxgi.ReclaimResources({.phResources = &texture, .Resources = 1}), S_OK);
    // After lending and taking back, one more use must restore the earlier status. Only then does
    // the trim below show that the texture is still among those that can be trimmed.
    use();
    EXPECT_EQ(StatusOf(texture), resident);
    device.Finish();
    // The first call starts a new period and the second trims what went unused in it. Nothing uses
    // the texture between them.
    device.dxgi.TrimResidencySet({.TrimFlags = kTrimRestartPeriodic});
    device.dxgi.TrimResidencySet({.TrimFlags = kTrimPeriodic});
    EXPECT_NE(StatusOf(texture), resident);
}

// When only a part of it could be offered, or taken back, the application may go on, or try again.
TEST_P(Residency, IsNeverHalfOffered) {
    const D3D10DDI_HRESOURCE textures[] = {Texture(), Texture()};
    const auto expectContents = [&] {
        for (const auto texture : textures)
            EXPECT_THAT(ReadPicture(device, texture, {.width = kSize, .height = kSize}), Each(kRedTexel));
    };
    const auto offer = [&] {
        return device.dxgi.OfferResources1({.phResources = textures, .Resources = 2, .Priority = 1});
    };
    const auto reclaim = [&] { return device.dxgi.ReclaimResources({.phResources = textures, .Resources = 2}); };
    expectContents();  // and nothing is left to do to them
    // With two pieces to a texture, the second call is for the second piece of the first texture,
    // so one piece has been offered by then.
    adapter.kernel.FailCall(host::KernelCall::OfferAllocations2, 2, E_OUTOFMEMORY);
    EXPECT_EQ(offer(), E_OUTOFMEMORY);
    // Read without a reclaim: after a failed offer the application still owns both textures, so a
    // piece already offered must have come back.
    expectContents();

    EXPECT_EQ(offer(), S_OK);
    adapter.kernel.FailCall(host::KernelCall::ReclaimAllocations3, 2, E_OUTOFMEMORY);
    EXPECT_EQ(reclaim(), E_OUTOFMEMORY);
    // The same call again must succeed, although some pieces were taken back the first time.
    EXPECT_EQ(reclaim(), S_OK);
    expectContents();
}

// The system may have used the first texture when the second one can't be offered, or taken back.
TEST_P(Residency, ContentsAreNeverLostInSilence) {
    const D3D10DDI_HRESOURCE textures[] = {Texture(), Texture()};
    adapter.kernel.DiscardOffered(true);
    using host::KernelCall;
    for (const auto call : {KernelCall::OfferAllocations2, KernelCall::ReclaimAllocations3}) {
        // Leaves no work pending on the textures. The texels go unchecked, because the pass before
        // may have lost them.
        for (const auto texture : textures) ReadPicture(device, texture, {.width = kSize, .height = kSize});
        adapter.kernel.FailCall(call, 3, E_OUTOFMEMORY);  // each texture has two pieces
        // Succeeds even when the third call fails: the first texture is fully offered by then, and
        // the second simply stays with the application.
        EXPECT_EQ(device.dxgi.OfferResources1({.phResources = textures, .Resources = 2, .Priority = 1}), S_OK);
        std::array<BOOL, 2> discarded{};
        const auto reclaim = [&] {
            return device.dxgi.ReclaimResources(
                {.phResources = textures, .pDiscarded = discarded.data(), .Resources = 2});
        };
        if (call == KernelCall::ReclaimAllocations3) {
            EXPECT_EQ(reclaim(), E_OUTOFMEMORY);
        }
        EXPECT_EQ(reclaim(), S_OK);
        // If the offer failed at the second texture, only the first was lost. If the reclaim
        // failed there, both were offered and lost, and the repeated call must still report the
        // first.
        EXPECT_THAT(discarded, ElementsAre(TRUE, call == KernelCall::ReclaimAllocations3));
        // A loss is told once. With nothing offered any more, the next reclaim reports none.
        EXPECT_EQ(reclaim(), S_OK);
        EXPECT_THAT(discarded, Each(FALSE));
    }
}

// An application may destroy what it has lent. Buffers hand their memory on to one another.
TEST_P(Residency, LentMemoryServesNobodyElse) {
    constexpr UINT kBytes = 4096;
    // The copy leaves a read of the buffer pending, so the update can't simply overwrite the
    // memory that the copy still has to read.
    const auto renew = [&](D3D10DDI_HRESOURCE buffer, uint32_t value) {
        device.ResourceCopy(device.Create(host::Buffer{.size = kBytes, .usage = kStaging}), buffer);
        device.Update(buffer, std::vector(kBytes / sizeof value, value).data());
    };
    adapter.kernel.SetGpuPace(host::Pace::Late);
    for (const bool isSubmitted : {false, true}) {
        const auto lent = device.Create(host::Buffer{.size = kBytes, .bind = kVertices});
        const auto other = device.Create(host::Buffer{.size = kBytes, .bind = kVertices});
        for (uint32_t i = 0; i < 2; ++i) renew(lent, i);
        if (isSubmitted) device.Finish();
        EXPECT_EQ(device.dxgi.OfferResources1({.phResources = &lent, .Resources = 1, .Priority = 1}), S_OK);
        // Destroyed while still offered, without a reclaim. The updates of the other buffer then
        // ask for memory again and again.
        device.Destroy(lent);
        device.Finish();
        for (uint32_t i = 0; i < 3; ++i) renew(other, i);
        device.Finish();
    }
}

// What comes into lost memory counts, whatever its blocks were.
TEST_P(Residency, LostPicturesCanBeWrittenAgain) {
    // Declared before the adapter, so that it is in force when the adapter is made and outlives
    // it. The fixture's own adapter already exists, hence a second one.
    const SwitchedOn compression("RenderCompression");
    host::Adapter compressing(GetParam());
    host::Device on(compressing);
    Drawing drawing(on, kSize, kSize);
    drawing.SetRectangle(-1, 1, 1, -1);
    drawing.SetShaders(kPassPosition, kTexelsOfTexture);
    const host::Texture kind{.width = kSize, .height = kSize, .bind = kTarget | kSampled};
    const auto lost = on.Create(kind), green = on.Create(kind);
    on.ClearRenderTargetView(on.Create(host::RenderTargetView{lost}), kRed.data());
    on.ResourceCopy(green, lost);  // nothing is left to do to either
    // Only after the copy, so that the two differ: red left over in the lost texture can't pass
    // for the green expected below.
    on.ClearRenderTargetView(on.Create(host::RenderTargetView{green}), kGreen.data());
    on.Finish();

    compressing.kernel.DiscardOffered(true);
    EXPECT_EQ(on.dxgi.OfferResources1({.phResources = &lost, .Resources = 1, .Priority = 1}), S_OK);
    EXPECT_EQ(on.dxgi.ReclaimResources({.phResources = &lost, .Resources = 1}), S_OK);
    on.ResourceCopy(lost, green);
    const auto view = on.Create(host::ShaderResourceView{lost});
    on.PsSetShaderResources(0, 1, &view);
    // Six vertices cover the whole target, and the shader samples the texture, so its blocks are
    // read as the copy left them.
    on.Draw(6, 0);
    EXPECT_THAT(drawing.Picture(), Each(kGreenTexel));
}

TEST_P(Residency, IsTrimmedFromWhatWasUsedLongestAgo) {
    std::vector<D3D10DDI_HRESOURCE> textures;
    // Each texture is used in a submission of its own, which gives them different ages: the first
    // is the oldest.
    for (int i = 0; i < 3; ++i) {
        textures.push_back(Texture());
        EXPECT_NE(
            device.Map(device.Create(host::Texture{.width = 1, .height = 1, .usage = kStaging}), D3D10_DDI_MAP_READ)
                .pData,
            nullptr);
        device.ResourceCopy(device.Create(host::Texture{.width = kSize, .height = kSize, .bind = kSampled}),
                            textures.back());
        device.Finish();
    }
    const UINT resident = StatusOf(textures[2]);
    EXPECT_EQ(StatusOf(textures[0]), resident);

    // A byte too much takes one allocation; the newest stay.
    DXGI_DDI_ARG_TRIMRESIDENCYSET trim{.TrimFlags = kTrimToBudget, .NumBytesToTrim = 64 << 10};
    EXPECT_EQ(device.dxgi.TrimResidencySet(trim), S_OK);
    EXPECT_EQ(StatusOf(textures[2]), resident);

    // What was used since the last trim stays as well.
    device.dxgi.TrimResidencySet({.TrimFlags = kTrimRestartPeriodic});
    // Uses the first two after the restart. The third, the newest until now, becomes the one to
    // trim.
    device.ResourceCopy(textures[0], textures[1]);
    device.Finish();
    device.dxgi.TrimResidencySet({.TrimFlags = kTrimPeriodic});
    EXPECT_EQ(StatusOf(textures[0]), resident);
    EXPECT_NE(StatusOf(textures[2]), resident);
    EXPECT_THAT(device.Contents(textures[0]), Each(kRedTexel));

    const UINT priority = 7;
    EXPECT_EQ(device.dxgi.SetResourcePriority({.hResource = textures[0], .Priority = priority}), S_OK);
    // An empty argument names no resource.
    EXPECT_EQ(device.dxgi.SetResourcePriority({}), E_INVALIDARG);
}

// The system asks for memory on a thread of its own, and an application may set priorities on any.
TEST_P(Residency, IsTrimmedWhileAnotherThreadDraws) {
    constexpr UINT kSmall = 4;
    std::vector<D3D10DDI_HRESOURCE> textures;
    for (int i = 0; i < 16; ++i) textures.push_back(Texture(kSmall));
    std::atomic<bool> isDone = false;
    std::thread system([&] {
        while (!isDone) {
            for (const UINT kind : {kTrimPeriodic, kTrimToBudget})
                EXPECT_EQ(device.dxgi.TrimResidencySet({.TrimFlags = kind, .NumBytesToTrim = 1 << 20}), S_OK);
            EXPECT_EQ(device.dxgi.SetResourcePriority({.hResource = textures[0], .Priority = 7}), S_OK);
            std::this_thread::sleep_for(std::chrono::microseconds(10));
        }
    });
    for (size_t i = 0; i < 1000; ++i) {
        // The distance to the source runs from 1 to 15, so a texture is never copied onto itself:
        // step 0 copies 1 to 0, step 16 copies 2 to 0, and step 240 is back at distance 1.
        device.ResourceCopy(textures[i % 16], textures[(i + 1 + i / 16 % 15) % 16]);
        if (i % 3 == 0) device.Flush(0, 0);
    }
    isDone = true;
    // Joined before the textures are read, so that no trim runs during the check, and before the
    // locals that the thread refers to go away.
    system.join();
    for (const auto texture : textures)
        EXPECT_THAT(ReadPicture(device, texture, {.width = kSmall, .height = kSmall}), Each(kRedTexel));
}

}  // namespace
