// An application with windows of many kinds, which it shows in every way while memory runs out again and again and
// others load. What comes to the display is what it has drawn, with the effect or without. What it finds in its buffers
// is what it has drawn, or had drawn before a failure that it heard of.
#include "tests/drawing.h"
#include "tests/driver/heap_failures.h"
#include "tests/driver/postfx/shown_pictures.h"
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

#include <algorithm>
#include <map>
#include <set>
#include <thread>

namespace {

constexpr UINT kWidth = 12, kHeight = 8;
constexpr host::Texture kBuffer{
    .width = kWidth, .height = kHeight, .bind = kTarget | kShown, .primary = DXGI_DDI_PRIMARY_DESC{}};

// Two halves of pictures, one above the other, by the numbers of these.
using Halves = std::array<uint32_t, 2>;

Pixels TexelsOf(const Halves& halves) {
    Pixels texels;
    for (const uint32_t number : halves) {
        std::mt19937 random(number);
        for (UINT i = 0; i < kWidth * kHeight / 2; ++i) texels.push_back(random() | 0xFF000000);
    }
    return texels;
}

// What an effect makes of pictures where nothing fails.
class Reference {
public:
    explicit Reference(const AdapterInfo& info) : adapter_(info) {}

    const Pixels& Shown(const Halves& halves, UINT flags) {
        const auto [place, isNew] = shown_.try_emplace({halves, flags});
        if (isNew) {
            device_.Update(chain_.BackBuffer(), TexelsOf(halves).data(), kWidth * 4);
            EXPECT_EQ(chain_.Present(flags), S_OK);
            device_.kernel.RunGpu();
            place->second = device_.Contents(device_.kernel.TakePresents().back());
        }
        return place->second;
    }

private:
    host::Adapter adapter_;
    host::Device device_{adapter_};
    host::SwapChain chain_{device_, kWidth, kHeight, DXGI_FORMAT_R8G8B8A8_UNORM, 1};
    std::map<std::pair<Halves, UINT>, Pixels> shown_;
};

class Application {
public:
    Application(const AdapterInfo& info, uint32_t seed) : reference_(info), adapter_(info), random_(seed) {
        adapter_.kernel.SetGpuPace(host::Pace::Mixed);
        for (const UINT buffers : {1, 2, 3}) windows_.push_back(Open(buffers, Below(3) == 0));
        drawing_.SetShaders(kPassPosition, kWhitePixels);
        drawing_.SetRectangle(-1, 1, 1, -1);
    }

    void Run(int steps) {
        using Self = Application;
        static constexpr void (Self::* kSteps[])() = {
            &Self::Draw, &Self::Draw, &Self::Draw,  &Self::Flip,  &Self::Flip, &Self::FlipInPlace, &Self::Blit,
            &Self::Copy, &Self::Look, &Self::Flush, &Self::Count, &Self::Load, &Self::Reopen,
        };
        for (step_ = 0; step_ < steps && !testing::Test::HasFailure(); ++step_) {
            SCOPED_TRACE("step " + std::to_string(step_));
            if (Below(4) == 0) PlanFailure();
            (this->*kSteps[Below(std::size(kSteps))])();
            NoteErrors();
            if (isUncertain_ && Below(4) == 0) LookAfterFailure();
        }
        LookAfterFailure();
    }

private:
    struct Buffer {
        D3D10DDI_HRESOURCE texture;
        Halves now{};
        std::array<std::set<uint32_t>, 2> since = {{{0}, {0}}};  // the last look
    };
    struct Window {
        std::vector<Buffer> buffers;  // the back buffer first
        std::vector<D3D10DDI_HRESOURCE> Textures() const {
            std::vector<D3D10DDI_HRESOURCE> textures;
            for (const Buffer& buffer : buffers) textures.push_back(buffer.texture);
            return textures;
        }
    };

    uint32_t Below(size_t end) { return static_cast<uint32_t>(random_() % end); }
    Window& AnyWindow() { return windows_[Below(windows_.size())]; }

    // --- failures ----------------------------------------------------------------------------------------------------

    void PlanFailure() {
        CancelFailures();
        mayHaveFailed_ = true;
        switch (Below(3)) {
            case 0:
                return adapter_.kernel.FailCall(host::KernelCall::SubmitCommand, 1 + Below(2), E_OUTOFMEMORY);
            case 1:
                return adapter_.kernel.FailAnyCall(1 + Below(12), E_OUTOFMEMORY);
            default:
                heap_.emplace(1 + Below(60));
        }
    }
    void CancelFailures() {
        adapter_.kernel.CancelFailures();
        heap_.reset();
    }
    void NoteErrors() { isUncertain_ |= !device_.TakeErrors().empty(); }

    // --- windows -----------------------------------------------------------------------------------------------------

    // Any thread may. What is refused stays null.
    Window Create(UINT buffers, bool isShared) {
        host::Texture kind = kBuffer;
        if (isShared) kind.misc = D3D10_DDI_RESOURCE_MISC_SHARED;
        const Pixels black = TexelsOf({});
        const D3D10_DDIARG_SUBRESOURCE_UP contents{black.data(), kWidth * 4, 0};
        Window window;
        for (UINT i = 0; i < buffers; ++i) window.buffers.push_back({device_.Create(kind, std::span(&contents, 1))});
        return window;
    }
    Window Open(UINT buffers, bool isShared) {
        CancelFailures();
        return Create(buffers, isShared);
    }
    void Close(const Window& window) {
        for (const Buffer& buffer : window.buffers) device_.Destroy(buffer.texture);
    }
    void Reopen() {
        Window& window = AnyWindow();
        Close(window);
        window = Open(1 + Below(3), Below(3) == 0);
    }

    // Others load while this thread goes on.
    void Load() {
        CancelFailures();
        mayHaveFailed_ = true;
        Window loaded;
        const UINT buffers = 1 + Below(3), nth = 1 + Below(150);
        const bool isShared = Below(3) == 0;
        std::thread loader([&] {
            const ThreadsAllocationFails failure(nth);
            loaded = Create(buffers, isShared);
        });
        for (int i = 0; i < 4; ++i) Below(2) ? Draw() : Blit();
        loader.join();
        NoteErrors();
        const bool isWhole =
            std::ranges::all_of(loaded.buffers, [](const Buffer& buffer) { return buffer.texture.pDrvPrivate; });
        if (isWhole) std::swap(AnyWindow(), loaded);
        Close(loaded);
    }

    // --- what it does ------------------------------------------------------------------------------------------------

    void Draw() {
        Buffer& buffer = AnyWindow().buffers[0];
        const uint32_t number = ++pictures_, half = Below(3);
        const Pixels texels = TexelsOf({number, number});
        const INT top = half == 1 ? kHeight / 2 : 0, bottom = half == 0 ? kHeight / 2 : kHeight;
        const D3D10_DDI_BOX box{0, top, 0, kWidth, bottom, 1};
        device_.Update(buffer.texture, &texels[0], kWidth * 4, 0, 0, &box);
        for (uint32_t i = 0; i < 2; ++i) {
            if (half != 2 && half != i) continue;
            buffer.now[i] = number;
            buffer.since[i].insert(number);
        }
    }

    void ExpectShown(const Buffer& buffer, const Pixels& shown, UINT flags = 0) {
        CancelFailures();
        NoteErrors();
        if (isUncertain_) return;
        const Pixels& expected = reference_.Shown(buffer.now, flags);
        EXPECT_TRUE(shown == expected || (mayHaveFailed_ && shown == TexelsOf(buffer.now)));
    }
    bool Present(const Buffer& buffer, UINT flags) {
        const HRESULT hr = device_.dxgi.Present({.hSurfaceToPresent = buffer.texture, .Flags = flags});
        isUncertain_ |= Failed(hr);
        device_.kernel.RunGpu();
        const std::vector<host::Present> presents = device_.kernel.TakePresents();
        if (!presents.empty()) ExpectShown(buffer, device_.Contents(presents.back()), flags);
        return Succeeded(hr);
    }
    void Blit() { Present(AnyWindow().buffers[0], 0); }
    void FlipInPlace() { Present(AnyWindow().buffers[0], kPresentFlip); }
    void Flip() {
        Window& window = AnyWindow();
        if (!Present(window.buffers[0], kPresentFlip)) return;
        EXPECT_EQ(device_.Rotate(window.Textures()), S_OK);
        for (size_t i = 1; i < window.buffers.size(); ++i) {
            std::swap(window.buffers[i - 1].now, window.buffers[i].now);
            std::swap(window.buffers[i - 1].since, window.buffers[i].since);
        }
    }
    void Copy() {
        const Buffer& buffer = AnyWindow().buffers[0];
        device_.ResourceCopyRegion(screen_, 0, 0, 0, 0, buffer.texture, 0, nullptr, 0);
        device_.Finish();
        ExpectShown(buffer, device_.Contents(screen_));
    }
    void Flush() { device_.Flush(0, 0); }

    // Effects don't count.
    void Count() {
        const D3D10DDI_HQUERY query = device_.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSION});
        if (!query.pDrvPrivate) return;
        device_.QueryBegin(query);
        const uint32_t draws = Below(4);
        for (uint32_t i = 0; i < draws; ++i) {
            device_.Draw(6, 0);
            Below(2) ? Blit() : Flip();
        }
        device_.QueryEnd(query);
        device_.Finish();
        uint64_t samples = 0;
        device_.QueryGetData(query, &samples, sizeof samples, 0);
        NoteErrors();
        if (!isUncertain_) {
            EXPECT_EQ(samples, 16 * draws);
        }
        device_.Destroy(query);
    }

    // --- what it finds -----------------------------------------------------------------------------------------------

    Pixels Read(const Buffer& buffer) {
        CancelFailures();
        device_.ResourceCopy(copy_, buffer.texture);
        const ByteVector bytes = ReadMapped(device_, copy_, {kWidth * 4, kHeight});
        Pixels texels(kWidth * kHeight);
        std::memcpy(texels.data(), bytes.data(), bytes.size());
        return texels;
    }
    void Look() {
        if (isUncertain_) return LookAfterFailure();
        const Window& window = AnyWindow();
        const Buffer& buffer = window.buffers[Below(window.buffers.size())];
        EXPECT_EQ(Read(buffer), TexelsOf(buffer.now));
    }
    void LookAfterFailure() {
        for (Window& window : windows_) {
            for (Buffer& buffer : window.buffers) {
                const Pixels found = Read(buffer);
                for (uint32_t half = 0; half < 2; ++half) {
                    const auto isThere = [&](uint32_t number) {
                        const Pixels texels = TexelsOf({number, number});
                        const size_t size = texels.size() / 2;
                        return std::equal(texels.begin(), texels.begin() + size, found.begin() + half * size);
                    };
                    const auto number = std::ranges::find_if(buffer.since[half], isThere);
                    ASSERT_NE(number, buffer.since[half].end()) << "half " << half;
                    if (!isUncertain_) {
                        EXPECT_EQ(*number, buffer.now[half]);
                    }
                    buffer.now[half] = *number;
                    buffer.since[half] = {buffer.now[half]};
                }
            }
        }
        isUncertain_ = false;
        EXPECT_THAT(device_.TakeErrors(), testing::IsEmpty());
    }

    Reference reference_;
    host::Adapter adapter_;
    host::Device device_{adapter_};
    std::mt19937 random_;
    std::optional<DriverAllocationFails> heap_;
    bool isUncertain_ = false;    // something has failed, and nobody has looked since
    bool mayHaveFailed_ = false;  // an effect that fails may stay off
    int step_ = 0;
    uint32_t pictures_ = 0;
    std::vector<Window> windows_;
    Drawing drawing_{device_, 4, 4};
    const D3D10DDI_HRESOURCE screen_ = device_.Create(
        host::Texture{.width = kWidth, .height = kHeight, .bind = kSampled, .misc = kResourceMiscCrossAdapter});
    const D3D10DDI_HRESOURCE copy_ =
        device_.Create(host::Texture{.width = kWidth, .height = kHeight, .usage = kStaging});
};

constexpr struct {
    const char* name;
    host::PictureSettings settings;
    bool filters = false;  // by a pass that has another surface shown
} kEffects[] = {
    {"anti-aliasing", {.antiAliasing = 1}},
    {"sharpening", {.sharpens = 1, .percent = 50}},
    {"filter", {}, true},
};

TEST(Windows, ShowWhatIsDrawnWhateverFails) {
    const uint32_t seed = RandomSeed();
    std::mt19937 random(seed);
    for (const Family family : host::kFamilies) {
        for (const auto& [name, settings, filters] : kEffects) {
            const uint64_t memory = uint64_t{1} << (random() % 2 ? 16 : 29);
            SCOPED_TRACE(testing::Message() << host::NameOf(family) << ", " << name << ", memory " << memory);
            const host::ControlPanel panel(settings);
            AdapterInfo info = host::DefaultAdapterInfo(family);
            info.Set(adapter_info::kLocalMemorySize, memory);
            if (random() % 2) info.Set(adapter_info::kProductFamily, family == Family::Kin9 ? 18 : 26);  // copies wait
            if (filters) FilterPictures(panel, info);
            Application(info, random()).Run(100);
        }
    }
}

}  // namespace
