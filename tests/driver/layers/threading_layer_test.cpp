// Calls that the driver queues for a thread of its own do what they would have done at once. All other tests run once
// more with such a queue; here is what only a long one shows.
#include "driver/layers/threading/threading_device.h"
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/played/clock.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/random_seed.h"
#include "tests/requests.h"
#include "tests/resource_contents.h"

#include <algorithm>
#include <random>
#include <thread>
#include <utility>

namespace {

using testing::Each;

constexpr uint32_t kWhite = 0xFFFFFFFF;

// The rectangle covers the whole target, so one draw of six vertices turns all 16 pixels white.
struct White : Drawing {
    explicit White(host::Device& owner) : Drawing(owner, 4, 4) {
        SetShaders(kPassPosition, kWhitePixels);
        SetRectangle(-1, 1, 1, -1);
    }
};

class QueuedCalls : public testing::TestWithParam<Family> {
protected:
    host::Adapter adapter{InfoWith(GetParam(), {adapter_info::kThreadingLayer})};
};
ON_BOTH_FAMILIES(QueuedCalls);

// The last ones are still queued when the device goes.
TEST_P(QueuedCalls, EndWithTheirDevice) {
    // Nothing looks at the pictures here; what counts is how the calls end.
    adapter.kernel.SkipBatches();
    for (const bool isLost : {false, true}) {
        host::Device device(adapter);
        White drawing(device);
        // Removed only after the drawing is set up, so the loss is met by the draws that follow.
        if (isLost) device.kernel.Remove();
        for (int i = 0; i < 60'000; ++i) device.Draw(6, 0);
        device.Flush(0, 0);
        // However many calls came after the loss, the runtime hears of it exactly once. The
        // comparison also fails if an error is reported for the device that wasn't lost.
        EXPECT_EQ(device.TakeErrors(), isLost ? std::vector{D3DDDIERR_DEVICEREMOVED} : std::vector<HRESULT>());
        for (int i = 0; i < 10'000; ++i) device.Draw(6, 0);
    }
}

TEST_P(QueuedCalls, NeedNoThread) {
    // The flag forbids the driver to create threads of its own. The layer is there all the same,
    // and the draw has to arrive without one.
    host::Device device(adapter, {.flags = D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION});
    White drawing(device);
    device.Draw(6, 0);
    EXPECT_THAT(drawing.Picture(), Each(kWhite));
}

// An application asks by creating a resource, which doesn't wait otherwise. It may hand its context from thread to
// thread.
TEST(QueuedRequests, HoldForTheCallsBehindThem) {
    host::Adapter adapter(InfoWith(Family::Kin11, {adapter_info::kThreadingLayer}));
    host::Device device(adapter);
    White drawing(device);
    Introduce(device);
    device.Draw(6, 0);
    // Gets the first draw out of the way before submissions are kept. Otherwise it would be
    // counted with the 200 below.
    device.Finish();
    adapter.kernel.KeepSubmissions();
    // The thread is joined before this one goes on, so the device changes hands but isn't used by
    // two threads at once.
    std::thread([&] {
        for (int i = 0; i < 200; ++i) device.Draw(6, 0);
        constexpr uint32_t kShadeCoarsely = 0xF0000001, kOne = 0x3F800000, kTwo = 0x40000000, kFour = 0x40800000;
        Words request = RecordOf(kStateTag, {kRequestInterface, kShadeCoarsely, 1, kOne, kTwo, kOne, kFour});
        // The request is passed as the initial contents of the buffer. It has to take its place
        // behind the 200 draws that may still be queued, although creating a resource doesn't wait
        // for them.
        device.Create(host::Buffer{.size = 88}, request.data());
        device.Draw(6, 0);
    }).join();
    device.Finish();

    Words words;
    // The draws may be spread over several batches. Joined in their order, they can be searched as
    // one stream.
    for (const host::Submission& batch : adapter.kernel.TakeSubmissions())
        words.insert(words.end(), batch.dwords.begin(), batch.dwords.end());
    constexpr uint32_t kCoarseShading = 0x78220007;
    const Words draw = {0x7B000008, 0, 6};
    const auto asked = std::ranges::find(words, kCoarseShading);
    ASSERT_NE(asked, words.end());
    int before = 0;
    // Counts the draws in front of the request. The search ends at the request and returns that
    // end when it finds no more, which stops the loop; the increment steps past the start of the
    // last match. Fewer than 200 would mean that the request overtook some draws, and the one made
    // after it isn't counted.
    for (auto at = words.begin(); (at = std::search(at, asked, draw.begin(), draw.end())) != asked; ++at) ++before;
    EXPECT_EQ(before, 200);
}

// --- frames ----------------------------------------------------------------------------------------------------------

// Some frames are drawn by the application's own thread, others by the driver's, to which calls go a few at a time.
class SomeFramesQueued {
public:
    // Setting one bit keeps the value from being 0, with which AreQueuedWhileThatIsFaster lets the
    // layer choose for itself.
    explicit SomeFramesQueued(std::mt19937& random) : frames_("QueuedFrames", static_cast<uint32_t>(random()) | 2) {}

private:
    // Held as long as the object lives, so it has to be made before the adapter and the device
    // that it should affect.
    const SwitchedOn frames_, pageBytes_{"QueuePageBytes", 128};
};

// What is bound in one frame is there in the next.
TEST_P(QueuedCalls, ChangeThreadsBetweenFrames) {
    constexpr UINT kWidth = 256;  // so that few draws hide others
    std::mt19937 random{RandomSeed()};
    const SomeFramesQueued someQueued(random);
    host::Adapter changing(InfoWith(GetParam(), {adapter_info::kThreadingLayer}));
    host::Device device(changing);
    host::SwapChain chain(device, 4, 4);
    Drawing drawing(device, kWidth, 1);
    drawing.SetShaders(kPassExtra, kExtraIsColor);
    std::array<D3D10DDI_HRESOURCE, 16> greys;
    for (size_t i = 0; i < greys.size(); ++i) {
        // Grey i is i / 15, which becomes the byte 17 * i: for 5 that is 85 or 0x55, and the pixel
        // is 5 * 0x11111111 = 0x55555555. All 16 greys are therefore exact and can be compared
        // without tolerance.
        const float grey = static_cast<float>(i) / 15;
        const std::array color = {grey, grey, grey, grey};
        // A single triangle that reaches beyond the viewport on two sides and so covers it
        // completely. The grey is in the vertices, so the choice of buffer shows in the picture.
        greys[i] = CreateBuffer(
            device, std::vector<Vertex>{{-1, 1, 0, 1, color}, {3, 1, 0, 1, color}, {-1, -3, 0, 1, color}}, kVertices);
    }

    const auto below = [&](size_t end) { return static_cast<uint32_t>(random() % end); };
    uint32_t grey = 0, column = 0, frameSize = 1;
    Pixels expected(kWidth);
    // Changes the binding and the model's idea of it together. A draw that comes later, perhaps in
    // another frame and on another thread, must use both.
    const auto chooseGrey = [&] {
        grey = below(greys.size());
        constexpr UINT kStride = sizeof(Vertex), kOffset = 0;
        device.IaSetVertexBuffers(0, 1, &greys[grey], &kStride, &kOffset);
    };
    const auto chooseColumn = [&] {
        column = below(kWidth);
        // One pixel wide, so a draw changes only the chosen column, and a lost viewport shows as a
        // wrong one.
        const D3D10_DDI_VIEWPORT viewport{static_cast<float>(column), 0, 1, 1, 0, 1};
        device.SetViewports(1, 0, &viewport);
    };
    const auto draw = [&] {
        device.Draw(3, 0);
        expected[column] = grey * 0x11111111;
    };
    // Both are bound once in advance, because the first random step may already be a draw.
    chooseGrey();
    chooseColumn();
    for (int frame = 0; frame < 200; ++frame) {
        // About one frame in eight picks a size anew, so frames of 2, 10 or 200 steps come in
        // runs.
        if (below(8) == 0) frameSize = std::array{2, 10, 200}[below(3)];
        for (uint32_t i = 0; i < frameSize; ++i) {
            switch (below(3)) {
                case 0:
                    chooseGrey();
                    break;
                case 1:
                    chooseColumn();
                    break;
                case 2:
                    draw();
                    break;
            }
        }
        chain.Present();
        // Only about one frame in four is looked at. Reading the picture after each would leave no
        // frames that follow one another undisturbed.
        if (below(4) != 0) continue;
        ASSERT_EQ(drawing.Picture(), expected) << "frame " << frame;
    }
}

// The only test in which time decides: here it is stopped, and frames say how long they take.
TEST_P(QueuedCalls, AreQueuedWhileThatIsFaster) {
    // With 0 the layer itself finds out whether queueing pays, which is what this test is about.
    const SwitchedOn findsOut("QueuedFrames", 0);
    host::Adapter choosing(InfoWith(GetParam(), {adapter_info::kThreadingLayer}));
    host::Device device(choosing);
    host::SwapChain chain(device, 4, 4);
    White drawing(device);
    const CallQueue& queue = LayerWordsOf(device.tables.hDevice).threading->queue;
    platform::FreezeClock();
    // The third round shows that a decision against the queue isn't final.
    for (const bool isFaster : {true, false, true}) {
        for (int frame = 0; frame < 2000; ++frame) {
            device.Draw(6, 0);
            // A frame takes 5 ms if the queue is in the state that should win this round,
            // otherwise 10 ms. When queueing should lose, for example, a frame with an open queue
            // takes 10 ms and one with a closed queue 5 ms.
            platform::AdvanceClock(std::chrono::milliseconds(queue.IsOpen() == isFaster ? 5 : 10));
            chain.Present();
        }
        // Looked at only after 2000 frames, so the layer may try the slower way in between as long
        // as it has come back to the faster one.
        EXPECT_EQ(queue.IsOpen(), isFaster);
    }
    platform::ReleaseClock();
}

// The runtime gets functions for videos, and calls them past all layers. Here it is a clear that comes by such a way.
TEST_P(QueuedCalls, EndBeforeVideosBegin) {
    struct Videos {
        // Takes the place of the next layer's function and succeeds, so the layer has to assume
        // that video functions were handed out.
        static HRESULT DDI_CALL Retrieve(D3D10DDI_HDEVICE, UINT, SIZE_T, void*, SIZE_T, void*) { return S_OK; }
    };
    constexpr UINT kVideoFunctions = 2;
    const SwitchedOn everyFrame("QueuedFrames", ~0u);
    host::Adapter queueing(InfoWith(GetParam(), {adapter_info::kThreadingLayer}));
    host::Device device(queueing);
    host::SwapChain chain(device, 4, 4);
    White drawing(device);
    ThreadingDevice& layer = *LayerWordsOf(device.tables.hDevice).threading;
    layer.nextRetrieveSubObject = Videos::Retrieve;
    // This draw may still be queued when the functions are asked for. If it ran after the clear
    // below, the picture would be white.
    device.Draw(6, 0);
    EXPECT_EQ(device.retrieveSubObject(device.tables.hDevice, kVideoFunctions, 0, nullptr, 0, nullptr), S_OK);
    for (int frame = 0; frame < 3; ++frame) {
        // Goes to the next layer directly, past the queue. The picture is black only if the draws
        // made before have already been carried out.
        layer.next.pfnClearRenderTargetView(device.tables.hDevice, drawing.view, std::array<FLOAT, 4>{}.data());
        EXPECT_THAT(drawing.Picture(), Each(0)) << "frame " << frame;
        chain.Present();
        // Makes the target white again after the present, so the next round would notice if
        // queueing had begun once more with the new frame.
        device.Draw(6, 0);
    }
}

// --- mapped buffers --------------------------------------------------------------------------------------------------

// Dynamic buffers that are written while others are mapped, come and go, and find no memory at times, and constants
// that are updated, in frames of any size. What each held when it was copied is seen in the end.
class DynamicBuffers : public testing::TestWithParam<Family> {
protected:
    // What the test knows of one buffer: the contents that a copy made now must find, whether it
    // is updated or mapped, and the pointer between Discard and Unmap. While that pointer is set,
    // the contents are undefined and Copy leaves the buffer alone.
    struct Model {
        D3D10DDI_HRESOURCE handle;
        ByteVector bytes;
        bool isUpdated = false;
        uint8_t* mapped = nullptr;
    };

    // The adapter, device and chain are locals, and the pointers in the fixture are good only
    // until this returns. The buffers are made anew for each run, as old handles belong to the
    // device of the run before.
    void Run(const std::vector<AdapterBit>& features, int steps) {
        host::Adapter adapter(InfoWith(GetParam(), features));
        adapter.kernel.SetGpuPace(host::Pace::Mixed);
        host::Device on(adapter);
        host::SwapChain chain(on, 4, 4);
        device_ = &on;
        chain_ = &chain;
        kernel_ = &adapter.kernel;
        seen_ = on.Create(host::Buffer{.size = kSeenBytes, .usage = kStaging});
        expected_.assign(kSeenBytes, 0);
        seenBytes_ = 0;
        for (Model& model : models_) model = NewBuffer();

        // An entry that occurs more often is chosen more often: of 14, three discard, three copy
        // and two unmap. That keeps several buffers mapped while others are copied.
        static constexpr void (DynamicBuffers::* kSteps[])(Model&) = {
            &DynamicBuffers::Discard, &DynamicBuffers::Discard, &DynamicBuffers::Discard, &DynamicBuffers::Unmap,
            &DynamicBuffers::Unmap,   &DynamicBuffers::Copy,    &DynamicBuffers::Copy,    &DynamicBuffers::Copy,
            &DynamicBuffers::Add,     &DynamicBuffers::Replace, &DynamicBuffers::Submit,  &DynamicBuffers::FindNoMemory,
            &DynamicBuffers::Show,    &DynamicBuffers::Lend,
        };
        // A failed assertion leaves only the step it is in, so the loop has to ask for failures
        // itself.
        for (int step = 0; step < steps && !HasFailure(); ++step) {
            SCOPED_TRACE(testing::Message() << "step " << step);
            (this->*kSteps[Below(std::size(kSteps))])(models_[Below(models_.size())]);
        }
        // Checks the copies that were made since the last look. Without it the final steps would
        // go unseen.
        Look();
        EXPECT_THAT(on.TakeErrors(), testing::IsEmpty());
    }

    std::mt19937 random_{RandomSeed()};

private:
    // More than the largest buffer of 20000 bytes, so after a look any copy fits.
    static constexpr uint32_t kSeenBytes = 1 << 16;

    // The end must not be 0.
    uint32_t Below(size_t end) { return static_cast<uint32_t>(random_() % end); }

    Model NewBuffer() {
        constexpr std::array kSizes = {16u, 100u, 333u, 4096u, 4112u, 20000u};
        const bool isUpdated = Below(4) == 0;
        // Buffers that are updated are constants here; those that are mapped may be of any of the
        // three kinds.
        const UINT bind = isUpdated ? kConstants : std::array{kConstants, kVertices, kIndices}[Below(3)];
        const UINT size = kSizes[Below(kSizes.size())];
        const ByteVector bytes = Pattern(size, Below(1000));
        const host::Buffer buffer{.size = size, .bind = bind, .usage = isUpdated ? kDefault : kDynamic};
        return {device_->Create(buffer, bytes.data()), bytes, isUpdated};
    }

    // Leaves a buffer mapped that already is, so the pointer from the first map is the one written
    // to later. Buffers that can't be mapped are updated instead.
    void Discard(Model& model) {
        if (model.isUpdated) return Update(model);
        if (!model.mapped) model.mapped = static_cast<uint8_t*>(device_->Map(model.handle, kDiscard).pData);
        ASSERT_TRUE(model.mapped);
    }
    void Update(Model& model) {
        const auto size = static_cast<INT>(model.bytes.size());
        // Right is at least left + 1 and at most the size, so the part is never empty: with 16
        // bytes and left at 15, right can only be 16.
        const INT left = static_cast<INT>(Below(size)), right = left + 1 + static_cast<INT>(Below(size - left));
        const bool isWhole = Below(2) == 0;
        const D3D10_DDI_BOX part =
            isWhole ? D3D10_DDI_BOX{0, 0, 0, size, 1, 1} : D3D10_DDI_BOX{left, 0, 0, right, 1, 1};
        ByteVector contents = Pattern(part.right - part.left, Below(1000));
        device_->Update(model.handle, contents.data(), 0, 0, 0, isWhole ? nullptr : &part);
        std::ranges::copy(contents, model.bytes.begin() + part.left);
        // An update that still waits in the queue needs its own copy by now. If it read from here,
        // zeros would turn up among the copied bytes.
        std::ranges::fill(contents, uint8_t{0});  // the application's own again
    }
    // Writes late, when other calls may have come in between.
    void Unmap(Model& model) {
        if (!model.mapped) return;
        model.bytes = Pattern(static_cast<uint32_t>(model.bytes.size()), Below(1000));
        // The pointer is cleared along with the copy, which marks the buffer as unmapped for all
        // other steps.
        std::ranges::copy(model.bytes, std::exchange(model.mapped, nullptr));
        device_->Unmap(model.handle);
    }
    // Again and again, while nobody reads it.
    void Add(Model& model) {
        if (model.isUpdated || model.mapped) return;
        // A map without overwriting promises not to touch bytes still in use. As the place is
        // random, earlier copies have to be done before it is written.
        device_->Finish();
        for (uint32_t times = 1 + Below(3); times > 0; --times) {
            const auto mapped = device_->Map(model.handle, D3D10_DDI_MAP_WRITE_NOOVERWRITE);
            ASSERT_TRUE(mapped.pData);
            const uint32_t place = Below(model.bytes.size());
            // Changes a single byte on both sides. All others must still be what they were, so a
            // map that moved to fresh memory without the old contents would be noticed.
            static_cast<uint8_t*>(mapped.pData)[place] = model.bytes[place] = static_cast<uint8_t>(Below(256));
            device_->Unmap(model.handle);
        }
    }
    // Its successor may get its handle.
    void Replace(Model& model) {
        // The buffer may be mapped or have copies waiting in the queue; those must still deliver
        // the old contents.
        device_->Destroy(model.handle);
        model = NewBuffer();
    }
    // Then the application hears of it at once, or its contents find another place.
    void FindNoMemory(Model& model) {
        if (model.isUpdated || model.mapped) return;
        // Without this wait, an allocation for an earlier call might meet the failure that is
        // meant for this map.
        WaitForQueue();
        kernel_->FailCall(host::KernelCall::Allocate, 1, E_FAIL);
        model.mapped = static_cast<uint8_t*>(device_->Map(model.handle, kDiscard).pData);
        // Read before Unmap, which clears the pointer. If the map failed, Unmap does nothing.
        const bool isMapped = model.mapped;
        Unmap(model);
        // The failure must stay in force until the queue has dealt with this buffer. It is
        // cancelled afterwards because the map may have needed no allocation at all, and a later
        // step would run into it.
        WaitForQueue();
        kernel_->CancelFailures();
        // A map that gave no memory reports one error; one that did has to work to the end without
        // any.
        EXPECT_EQ(device_->TakeErrors(), std::vector<HRESULT>(isMapped ? 0 : 1, E_FAIL));
    }
    // Once the system had its memory, the CPU has to find it anew. Until it does, nobody gets the old place.
    void Lend(Model& model) {
        if (model.isUpdated || model.mapped) return;
        Add(model);
        EXPECT_EQ(device_->dxgi.OfferResources1({.phResources = &model.handle, .Resources = 1, .Priority = 1}), S_OK);
        EXPECT_EQ(device_->dxgi.ReclaimResources({.phResources = &model.handle, .Resources = 1}), S_OK);
        // The first and the second lock fail, so both maps below come back empty and report an
        // error each. The third attempt, in the last Add, succeeds, and the bytes it doesn't write
        // must have survived.
        for (const uint32_t nth : {1, 2}) kernel_->FailCall(host::KernelCall::Lock2, nth, E_FAIL);
        for (int i = 0; i < 2; ++i) EXPECT_FALSE(device_->Map(model.handle, D3D10_DDI_MAP_WRITE_NOOVERWRITE).pData);
        EXPECT_EQ(device_->TakeErrors(), std::vector(2, E_FAIL));
        Add(model);
    }
    // Asks for something that has to be answered and drops the answer. Only the wait for the calls
    // in front of it matters.
    void WaitForQueue() { device_->ResourceIsStagingBusy(seen_); }

    void Copy(Model& model) {
        if (model.mapped) return;
        const auto size = static_cast<uint32_t>(model.bytes.size());
        if (seenBytes_ + size > kSeenBytes) Look();
        // Appends the whole buffer to those seen before. The model's bytes are noted at once,
        // though the copy may run much later, so whatever is written to the buffer after this call
        // must not show in it.
        device_->ResourceCopyRegion(seen_, 0, seenBytes_, 0, 0, model.handle, 0, nullptr, 0);
        std::ranges::copy(model.bytes, &expected_[seenBytes_]);
        seenBytes_ += size;
    }
    void Look() {
        const ByteVector found = ReadMapped(*device_, seen_, {seenBytes_});
        // The first difference lies at the end if there is none. Otherwise the failure shows the
        // offset of the first wrong byte.
        EXPECT_EQ(std::ranges::mismatch(found, expected_).in1 - found.begin(), seenBytes_);
        // The next copies start at the beginning again and overwrite what has been checked.
        seenBytes_ = 0;
    }
    void Submit(Model&) { device_->Flush(0, 0); }
    void Show(Model&) { chain_->Present(); }

    static constexpr auto kDiscard = D3D10_DDI_MAP_WRITE_DISCARD;
    host::Device* device_ = nullptr;
    host::SwapChain* chain_ = nullptr;
    host::Kernel* kernel_ = nullptr;
    // Ten at a time, so that several can be mapped together while the others are copied, replaced
    // or updated.
    std::array<Model, 10> models_;
    D3D10DDI_HRESOURCE seen_;
    ByteVector expected_;
    uint32_t seenBytes_ = 0;
};
ON_BOTH_FAMILIES(DynamicBuffers);

TEST_P(DynamicBuffers, HoldWhatWasWrittenToThem) {
    using namespace adapter_info;
    // Without the layer first: a failure here has nothing to do with the queue. The generator
    // isn't reset, so each run takes other steps.
    Run({}, 1000);
    Run({kThreadingLayer}, 1000);
    // Holds for the runs from here on; the two above are without it.
    const SomeFramesQueued someQueued(random_);
    Run({kThreadingLayer}, 1000);
    Run({kThreadingLayer, kNeverKeepMapped}, 1000);
    Run({kThreadingLayer, kNeverKeepMapped, kMoveBusyConstants, kGuardsVertexBuffers}, 1000);
}

}  // namespace
