// An application whose GPU goes, at any moment of any call, and which goes on for a while. Each call then does what it
// can, or says that the device was removed; none hangs, and everything comes back in the end.
#include "kernel_driver/adapter_fields.h"
#include "platform/played/clock.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/adapter_kinds.h"
#include "tests/driver/draw/raw_buffer.h"
#include "tests/random_seed.h"

#include <cstring>
#include <random>

namespace {

using testing::IsEmpty;

// Plays an application that takes random steps, loses its GPU and carries on, on several kinds of
// adapter. Run takes steps, calls LoseGpu and takes more; Step picks one kind of work and then
// checks the errors. Two flags decide what counts as right: from isLost_ on, a removal may be
// reported, and from hasHeard_ on, reading back must fail. Steps find some resources and the
// predicate by their place in the lists, so the order in which the constructor fills these
// matters.
constexpr UINT kSize = 16;
constexpr host::Texture kPicture{
    .width = kSize, .height = kSize, .bind = kTarget | kSampled | kShown, .misc = D3D10_DDI_RESOURCE_MISC_SHARED};

// The drawing, the swap chain and the raw buffers are made from device_, so they are declared
// after it and go before it.
class LosingApplication {
public:
    LosingApplication(host::Adapter& adapter, uint32_t seed, bool hasEffects)
        : kernel_(adapter.kernel), device_(adapter), random_(seed), hasEffects_(hasEffects) {
        // Copy relies on places 0 and 1 for the pictures and on place 5 for the staging texture,
        // so new kinds belong at the end.
        const host::Texture textures[] = {
            kPicture,
            kPicture,
            {.width = kSize, .height = kSize, .bind = kTarget | kSampled, .samples = 4},
            {.width = kSize, .height = kSize, .bind = kTarget | kSampled, .mips = 5, .slices = 3},
            {.width = kSize, .height = kSize, .bind = kSampled, .usage = kDynamic},
            {.width = kSize, .height = kSize, .usage = kStaging},
            {.width = kSize, .height = kSize, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = kDepth},
        };
        const host::Buffer buffers[] = {
            {.size = 64, .bind = kConstants, .usage = kDynamic},
            {.size = 4096, .bind = kVertices, .usage = kDynamic},
            {.size = 256, .bind = kSampled, .usage = kDynamic},
            {.size = 256, .usage = kStaging},
            {.size = 64, .bind = kConstants},
        };
        for (const host::Texture& texture : textures) Keep(texture);
        for (const host::Buffer& buffer : buffers) Keep(buffer);
        // The predicate must stay last, because Query recognizes it by its place.
        for (const UINT kind : {D3D10DDI_QUERY_EVENT, D3D10DDI_QUERY_OCCLUSION, D3D10DDI_QUERY_TIMESTAMP,
                                D3D11DDI_QUERY_PIPELINESTATS, D3D10DDI_QUERY_OCCLUSIONPREDICATE})
            queries_.push_back({device_.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY{kind}})});
        drawing_.SetShaders(kPassPosition, kWhitePixels);
        drawing_.SetRectangle(-1, 1, 1, -1);
        // Bound once for the whole run, so that Dispatch needs no preparation of its own.
        device_.CsSetShader(device_.Create(ShaderFromText(kAddNumbers)));
        device_.CsSetShaderResources(0, 1, &from_.read);
        device_.CsSetUnorderedAccessViews(0, 1, &to_.write, nullptr);
    }

    void Run(uint32_t stepsBefore, uint32_t stepsAfter) {
        for (uint32_t i = 0; i < stepsBefore && !testing::Test::HasFailure(); ++i) Step();
        LoseGpu();
        for (uint32_t i = 0; i < stepsAfter && !testing::Test::HasFailure(); ++i) Step();
        // A planted failure may not have been met in all those steps. It is withdrawn here, so
        // that it can't strike while the device closes.
        kernel_.CancelFailures();
        TakeErrors();
    }

private:
    struct Kept {
        D3D10DDI_HRESOURCE resource;
        UINT bytes;  // that a map shows at least
        UINT usage;
    };
    // A query goes round in this order and returns to Fresh when its answer is fetched, so it
    // never ends without having begun.
    enum QueryState { Fresh, Begun, Ended };
    struct Asked {
        D3D10DDI_HQUERY query;
        QueryState state{};
    };

    void Keep(const host::Texture& texture) {
        // Zero bytes mark a texture with several samples as one that Map and Update pass over. The
        // others count their first level: 16 * 16 texels of 4 bytes, or 1024.
        Keep({device_.Create(texture), texture.samples > 1 ? 0 : kSize * kSize * 4, texture.usage});
    }
    void Keep(const host::Buffer& buffer) { Keep({device_.Create(buffer), buffer.size, buffer.usage}); }
    void Keep(const Kept& kept) {
        // After the loss a creation may yield nothing. Such handles stay out of the list, so that
        // Any gives a real resource.
        if (kept.resource.pDrvPrivate) resources_.push_back(kept);
    }

    uint32_t Below(size_t end) { return static_cast<uint32_t>(random_() % end); }
    Kept& Any() { return resources_[Below(resources_.size())]; }

    // Between two calls, or in the middle of one.
    void LoseGpu() {
        // Set even if the failure is only planted and strikes up to ten kernel calls later. From
        // here on a removal is therefore allowed, but not yet demanded.
        isLost_ = true;
        Below(2) ? device_.kernel.Remove() : kernel_.FailAnyCall(1 + Below(10), D3DDDIERR_DEVICEREMOVED);
    }

    // Empties the list and judges it at once: before the loss nothing may be in it, afterwards
    // nothing but the removal.
    std::vector<HRESULT> TakeErrors() {
        const std::vector<HRESULT> errors = device_.TakeErrors();
        if (isLost_)
            EXPECT_THAT(errors, testing::Each(D3DDDIERR_DEVICEREMOVED));
        else
            EXPECT_THAT(errors, IsEmpty());
        return errors;
    }

    // Whoever gets nothing hears why, once. What was done before may have ended in the loss, too. Effects make calls of
    // their own meanwhile.
    void ExpectNews(bool isDone, const std::vector<HRESULT>& errors) {
        EXPECT_TRUE(isDone || !errors.empty());
        EXPECT_TRUE(hasEffects_ || errors.size() <= 1);
    }

    void Step() {
        // Entries are repeated to give them weight: Map has 3 of the 19, Create, Query and Draw
        // have 2 each, and the others 1.
        static constexpr void (LosingApplication::* kSteps[])() = {
            &LosingApplication::Create,  &LosingApplication::Create,   &LosingApplication::Map,
            &LosingApplication::Map,     &LosingApplication::Map,      &LosingApplication::Query,
            &LosingApplication::Query,   &LosingApplication::Draw,     &LosingApplication::Draw,
            &LosingApplication::Clear,   &LosingApplication::Copy,     &LosingApplication::Update,
            &LosingApplication::Present, &LosingApplication::Blt,      &LosingApplication::Lend,
            &LosingApplication::Share,   &LosingApplication::Dispatch, &LosingApplication::Destroy,
            &LosingApplication::Flush,
        };
        const uint32_t step = Below(std::size(kSteps));
        SCOPED_TRACE(testing::Message() << "step " << ++steps_ << " of kind " << step << (isLost_ ? ", lost" : ""));
        (this->*kSteps[step])();
        TakeErrors();
    }

    // --- objects -----------------------------------------------------------------------------------------------------

    template <class Description>
    auto CreateOne(const Description& description) {
        // Judges and clears what came before, so that the errors taken next belong to this
        // creation alone.
        TakeErrors();
        const auto object = device_.Create(description);
        ExpectNews(object.pDrvPrivate, TakeErrors());
        return object;
    }
    template <class Description>
    void CreateForNow(const Description& description) {
        const auto object = CreateOne(description);
        // If the creation was refused there is no object, and so nothing to destroy.
        if (object.pDrvPrivate) device_.Destroy(object);
    }

    void Create() {
        // Views are made of the first picture, which Destroy never reaches.
        const D3D10DDI_HRESOURCE picture = resources_[0].resource;
        switch (Below(11)) {
            case 0:
                // The first two kinds join the list and take part in later steps; the others go
                // again at once.
                return Keep({CreateOne(kPicture), kSize * kSize * 4, kDefault});
            case 1:
                return Keep(
                    {CreateOne(host::Buffer{.size = 512, .bind = kVertices, .usage = kDynamic}), 512, kDynamic});
            case 2:
                return CreateForNow(host::ShaderResourceView{picture});
            case 3:
                return CreateForNow(host::RenderTargetView{picture});
            case 4:
                return CreateForNow(host::Texture{.width = 300, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth});
            case 5:
                return CreateForNow(host::kDefaultBlend);
            case 6:
                return CreateForNow(host::kDefaultSampler);
            case 7:
                return CreateForNow(ShaderFromText(kWhitePixels));
            case 8:
                return CreateForNow(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSION});
            case 9:
                return CreateForNow(host::Texture{.width = 9000, .usage = kStaging, .dimension = k1D});
            default:
                return CreateForNow(host::Buffer{.size = 0x40000, .misc = D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL});
        }
    }
    void Destroy() {
        // At 16 the last one goes, and 15 stay. The 12 from the constructor thus outlive the run,
        // among them those that are used by their place.
        if (resources_.size() < 16) return;
        device_.Destroy(resources_.back().resource);
        resources_.pop_back();
    }

    // --- the CPU's work ----------------------------------------------------------------------------------------------

    void Map() {
        const Kept& kept = Any();
        // Resources in default usage are mapped only one time in four.
        if (kept.bytes == 0 || (kept.usage == kDefault && Below(4))) return;
        // The type must suit the usage: dynamic ones are written with discard or without
        // overwriting, staging ones read or written, default ones read.
        const auto type = kept.usage == kDynamic
                              ? Below(2) ? D3D10_DDI_MAP_WRITE_DISCARD : D3D10_DDI_MAP_WRITE_NOOVERWRITE
                          : kept.usage == kStaging ? Below(2) ? D3D10_DDI_MAP_READ : D3D10_DDI_MAP_WRITE
                                                   : D3D10_DDI_MAP_READ;
        TakeErrors();
        const auto mapped = device_.Map(kept.resource, type);
        ExpectNews(mapped.pData, TakeErrors());
        if (!mapped.pData) return;
        // Once a DXGI call has told of the removal, a map for reading must give nothing instead of
        // contents that may be stale. Maps for writing may still succeed.
        EXPECT_FALSE(hasHeard_ && type == D3D10_DDI_MAP_READ) << "nobody knows what the GPU has written";
        // At most one row, 16 texels of 4 bytes or 64 bytes, so the pitch doesn't matter. The
        // smallest buffers have just that size.
        if (type != D3D10_DDI_MAP_READ) std::memset(mapped.pData, 7, std::min(kept.bytes, kSize * 4));
        device_.Unmap(kept.resource);
    }
    void Update() {
        const Kept& kept = Any();
        // Covers a whole picture: 16 rows with a pitch of 64 bytes are 1024 bytes.
        const std::array<uint32_t, kSize * kSize> texels{};
        if (kept.usage == kDefault && kept.bytes != 0) device_.Update(kept.resource, texels.data(), kSize * 4);
    }

    // --- the GPU's work ----------------------------------------------------------------------------------------------

    void Draw() { device_.Draw(6, 0); }
    void Dispatch() { device_.Dispatch(1, 1, 1); }
    // The cast gives both branches the same type, void.
    void Flush() { Below(2) ? void(device_.Flush(0, 0)) : device_.Finish(); }
    void Clear() {
        const D3D10_DDI_RECT part{1, 2, 7, 5};
        Below(2) ? device_.ClearRenderTargetView(drawing_.view, kRed.data())
                 : device_.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, drawing_.view.pDrvPrivate, kGreen.data(), &part, 1);
    }
    void Copy() {
        // A copy needs matching sizes, so these resources are picked by place and not by chance.
        const D3D10DDI_HRESOURCE picture = resources_[Below(2)].resource, staged = resources_[5].resource;
        Below(2) ? device_.ResourceCopy(staged, picture) : device_.ResourceCopy(picture, drawing_.target);
    }

    // The answer comes, or the news, but nobody asks for ever: while the clock stands, every machine asks fast enough.
    void Query() {
        auto& [query, state] = queries_[Below(queries_.size())];
        // Until the query has ended, a step only moves it on by one state. Begin and end thus
        // usually have other work between them, and the loss may fall there too.
        if (state != Ended) {
            state == Fresh ? device_.QueryBegin(query) : device_.QueryEnd(query);
            state = state == Fresh ? Begun : Ended;
            return;
        }
        if (Below(2)) {
            // Compared by address: only the last entry may serve as a predicate. For the others
            // the empty handle turns predication off.
            const bool isPredicate = &query == &queries_.back().query;
            return device_.SetPredication(isPredicate ? query : D3D10DDI_HQUERY{}, Below(2));
        }
        state = Fresh;
        TakeErrors();
        platform::FreezeClock();
        Await(query);
        platform::ReleaseClock();
    }
    void Await(D3D10DDI_HQUERY query) {
        for (int times = 0; times < 1000; ++times) {
            std::array<uint64_t, 11> result{};
            device_.QueryGetData(query, result.data(), sizeof result, 0);
            // Taken straight from the device, because the TakeErrors of this class would count an
            // answer that is still pending as a failure.
            const std::vector<HRESULT> errors = device_.TakeErrors();
            // Asks again only if the single error is that the GPU is still drawing. An empty list
            // means that the answer is there, and anything else ends the wait as news.
            if (errors != std::vector{DXGI_DDI_ERR_WASSTILLDRAWING}) return ExpectNews(errors.empty(), errors);
        }
        ADD_FAILURE() << "no answer";
    }

    // --- DXGI --------------------------------------------------------------------------------------------------------

    void ExpectAnswer(HRESULT hr) {
        EXPECT_TRUE(Succeeded(hr) || (isLost_ && hr == D3DDDIERR_DEVICEREMOVED)) << std::hex << hr;
        // Stays set once it is, since a removed device doesn't come back. Map reads it.
        hasHeard_ |= hr == D3DDDIERR_DEVICEREMOVED;
    }
    void Present() { ExpectAnswer(shown_.Present()); }
    void Blt() {
        ExpectAnswer(device_.dxgi.Blt1({.hDstResource = resources_[0].resource,
                                        .DstRight = kSize,
                                        .DstBottom = kSize,
                                        .hSrcResource = resources_[1].resource,
                                        .SrcRight = kSize,
                                        .SrcBottom = kSize}));
    }
    void Lend() {
        const D3D10DDI_HRESOURCE resource = resources_[Below(2)].resource;
        const HRESULT hr = device_.dxgi.OfferResources1({.phResources = &resource, .Resources = 1, .Priority = 1});
        ExpectAnswer(hr);
        // Reclaimed only if the offer went through; the GPU may go between the two, which is why
        // each has its own check.
        if (Succeeded(hr)) ExpectAnswer(device_.dxgi.ReclaimResources({.phResources = &resource, .Resources = 1}));
        ExpectAnswer(device_.dxgi.TrimResidencySet({.TrimFlags = kTrimPeriodic}));
    }

    // The other device has lost nothing.
    void Share() {
        const D3D10DDI_HRESOURCE resource = resources_[Below(2)].resource;
        device_.AcquireResource(&resource, 0);
        device_.ReleaseResource(&resource, 0);
    }

    host::Kernel& kernel_;
    host::Device device_;
    std::mt19937 random_;
    const bool hasEffects_;
    bool isLost_ = false;
    bool hasHeard_ = false;
    uint32_t steps_ = 0;
    std::vector<Kept> resources_;
    std::vector<Asked> queries_;  // a predicate comes last
    Drawing drawing_{device_, kSize, kSize};
    host::SwapChain shown_{device_, kSize, kSize};
    // Made after the device but before the body of the constructor, which already binds their
    // views.
    const RawBuffer from_ = CreateRaw(device_, std::vector<uint32_t>(16, 3)), to_ = CreateRaw(device_, {1, 2, 3});
};

TEST(LostGpus, AreHeardOfByEachCall) {
    using namespace adapter_info;
    const std::vector<AdapterKind> kinds = {
        {.name = "plain"},
        {.name = "edits tables, gathers constants", .features = {kHardwareBindingTables, kGatherPool}},
        {.name = "table pool", .features = {kBindingTablePoolRequired}},
        {.name = "compresses", .setting = "RenderCompression"},
        {.name = "little memory", .memory = 2 << 20},
        {.name = "post-processes", .isPostProcessed = true},
    };
    // Draws the seed and the number of steps for each run, so that a single seed determines them
    // all.
    std::mt19937 random(RandomSeed());
    for (const Family family : host::kFamilies) {
        for (const AdapterKind& kind : kinds) {
            SCOPED_TRACE(testing::Message() << host::NameOf(family) << ", " << kind.name);
            AdapterOfKind played(family, kind);
            // The loss comes after 0 to 59 steps, so it may even precede the first one. The
            // application is a temporary and closes at the end of this statement, while its
            // adapter is still there.
            LosingApplication(played.adapter, random(), kind.isPostProcessed).Run(random() % 60, 60);
        }
    }
}

}  // namespace
