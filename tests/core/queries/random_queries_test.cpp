// Queries of all kinds begin and end in any order, while an application draws, clears, copies and dispatches, with and
// without a predicate, and batches end wherever they do. A model counts what the GPU should have done.
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/core/adapter_kinds.h"
#include "tests/drawing.h"
#include "tests/random_seed.h"

#include <optional>
#include <random>

namespace CORE {
namespace {

// Runs the same random steps against a device of each of these adapter kinds and against a small
// model, and compares the two. Application sends a call to the driver and, in the same method,
// changes picture_, counts_ and room_ as the GPU should, but counts work just while predicate_ is
// true. A query keeps a snapshot of counts_ from its begin and one from its end, and their
// difference is what Compare demands of the answer. After work has been lost on purpose, BeginAnew
// brings device and model together again.
const std::vector<AdapterKind> kCases = {
    {"plain", {}},
    {"small heaps", {adapter_info::kResendsBlendForSampleCounts}, 0x4000},
    {"edited tables", {adapter_info::kHardwareBindingTables, adapter_info::kStoresStatisticsLate}},
    {"pool of tables", {adapter_info::kBindingTablePoolRequired}, 0x4000},
};

constexpr UINT kSize = 8;
constexpr uint32_t kVertexBytes = sizeof(Vertex);
// An odd number, while each streaming draw sends two triangles: the room goes 5, 3, 1, 0, and the
// third draw stores one triangle and drops the other.
constexpr uint64_t kStreamRoom = 5;  // triangles

constexpr std::string_view kCountThreads = R"(
    cs_5_0
    dcl_uav_raw u0
    dcl_thread_group 8, 1, 1
    atomic_iadd u0, l(0), l(1)
    ret
)";

// What the GPU has counted since the device began.
struct Counts {
    // These totals grow for as long as the device lives, since queries compare two snapshots and
    // not the totals themselves.
    uint64_t samples = 0, triangles = 0, threads = 0;
    uint64_t streamed = 0, toStream = 0;  // triangles that found room in the buffer, and all
};

// The two flags are never both true: Begin and End each set one and drop the other. Kinds without
// a begin keep a zero snapshot there, which their checks do not use.
struct Query {
    D3D10DDI_QUERY kind;
    D3D10DDI_HQUERY handle;
    bool isBegun = false, isEnded = false;
    Counts begin, end;
};

// Two kinds appear twice, so that two queries of one kind can overlap, or one can be the predicate
// while the other still counts.
constexpr D3D10DDI_QUERY kKinds[] = {
    D3D10DDI_QUERY_EVENT,
    D3D10DDI_QUERY_OCCLUSION,
    D3D10DDI_QUERY_TIMESTAMP,
    D3D10DDI_QUERY_TIMESTAMPDISJOINT,
    D3D10DDI_QUERY_PIPELINESTATS,
    D3D10DDI_QUERY_OCCLUSIONPREDICATE,
    D3D10DDI_QUERY_STREAMOUTPUTSTATS,
    D3D10DDI_QUERY_STREAMOVERFLOWPREDICATE,
    D3D11DDI_QUERY_PIPELINESTATS,
    D3D11DDI_QUERY_STREAMOUTPUTSTATS_STREAM0,
    D3D11DDI_QUERY_STREAMOVERFLOWPREDICATE_STREAM0,
    D3D10DDI_QUERY_OCCLUSION,
    D3D10DDI_QUERY_OCCLUSIONPREDICATE,
};

// Chooses its steps from the random numbers and the model alone, never from an answer of the GPU,
// so a seed gives the same sequence on any adapter.
class Application : OpenedDevice {
public:
    Application(const AdapterKind& kind, uint32_t seed) : OpenedDevice(kind.Info()), random_(seed) {
        kind.ShrinkHeaps(core.commands);
        CreateObjects();
        BeginAnew();
    }

    // Takes one of 18 equally likely turns, of which four draw. Losing work needs a hit of 1 in 18
    // and then of 1 in 8, so about four of 600 steps do it.
    void Step() {
        Query& query = queries_[UpTo(queries_.size())];
        switch (UpTo(18)) {
            case 0:
                return Clear();
            case 1:
                return Copy();
            case 2:
                return Dispatch();
            case 3:
            case 4:
            case 5:
                return Begin(query);
            case 6:
            case 7:
            case 8:
                return End(query);
            case 9:
                return Ask(query);
            case 10:
            case 11:
                return SetSomePredicate();
            case 12:
                device.Flush(0, 0);
                return;
            case 13:
                return UpTo(8) == 0 ? LoseWork() : Stream();
            default:
                return Draw();
        }
    }

    // The predicate is lifted before the picture and the counter are read, so that it cannot leave
    // out a part of the reading. The steps after a check therefore start without one.
    void Check() {
        for (Query& query : queries_) Ask(query);
        SetPredicate();
        EXPECT_EQ(drawing_.Picture(), picture_);
        EXPECT_EQ(device.Contents(counter_)[0], counts_.threads);
    }

private:
    // Gives 0 to end - 1. The end must not be zero, which is why SetSomePredicate looks for an
    // empty list first.
    uint32_t UpTo(size_t end) { return random_() % end; }

    void CreateObjects() {
        drawing_.SetShaders(kPassExtra, kExtraIsColor);
        host::StreamOutputShader streamer{.declaration = {{0, 0, 0, 0xF}, {0, 0, 1, 0xF}}, .strides = {kVertexBytes}};
        // Streamed triangles are drawn as well. Draw relies on this when it paints the box and
        // counts samples whether it streams or not.
        streamer.rasterizedStream = 0;
        streamer.geometry.outputs = ShaderFromText(kPassExtra).outputs;
        streamer_ = device.Create(streamer);

        // Each texel gets a value of its own, so that a copy from or to the wrong place shows in
        // the picture.
        for (uint32_t i = 0; i < kSize * kSize; ++i) pattern_.push_back(0xFF000000 | i);
        device.Update(patterned_, pattern_.data(), kSize * 4);

        device.CsSetShader(device.Create(ShaderFromText(kCountThreads)));
        constexpr UINT kRawView = 1;
        const auto access = device.Create(
            host::UnorderedAccessView{.resource = counter_, .format = DXGI_FORMAT_R32_TYPELESS, .flags = kRawView});
        device.CsSetUnorderedAccessViews(0, 1, &access, nullptr);
        // The handles stay null here, which tells BeginAnew that there is nothing to destroy yet.
        for (const D3D10DDI_QUERY kind : kKinds) queries_.push_back({.kind = kind});
    }

    // Nothing that was done before matters any more.
    void BeginAnew() {
        for (Query& query : queries_) {
            if (query.handle.pDrvPrivate) device.Destroy(query.handle);
            query = {.kind = query.kind, .handle = device.Create(D3D10DDIARG_CREATEQUERY{query.kind})};
        }
        Stream();
        // If work is allowed, this makes both pictures red, whatever was lost. If the predicate
        // forbids it, neither changes, but then the lost draws had no effect either.
        Clear();
        // The model's count runs on, so the counter takes it over instead of starting from zero.
        const std::array<uint32_t, 4> contents{static_cast<uint32_t>(counts_.threads)};
        device.Update(counter_, contents.data());
    }

    // --- work ------------------------------------------------------------------------------------------------------

    template <class Color>
    void Paint(const D3D10_DDI_BOX& box, Color color) {
        for (INT y = box.top; y < box.bottom; ++y)
            for (INT x = box.left; x < box.right; ++x) picture_[y * kSize + x] = color(x, y);
    }
    // The box is never empty and never leaves the picture. With left = 5, UpTo(3) gives 0 to 2, so
    // right is 6 to 8.
    D3D10_DDI_BOX SomeBox() {
        const INT left = UpTo(kSize), top = UpTo(kSize);
        return {left, top, 0, left + 1 + INT(UpTo(kSize - left)), top + 1 + INT(UpTo(kSize - top)), 1};
    }

    void Draw() {
        const D3D10_DDI_BOX box = SomeBox();
        const bool isGreen = UpTo(2);
        // Turns a pixel edge into clip space: 0 becomes -1, 4 becomes 0 and 8 becomes 1. Rows are
        // negated below because y points up there. The rectangle's edges lie between pixels, so it
        // covers exactly the box.
        const auto place = [](INT pixel) { return 2.0f * static_cast<float>(pixel) / kSize - 1; };
        drawing_.SetRectangle(place(box.left), -place(box.top), place(box.right), -place(box.bottom), 0,
                              isGreen ? kGreen : kRed);
        const bool streams = UpTo(3) == 0;
        device.GsSetShader(streams ? streamer_ : D3D10DDI_HSHADER{});
        device.Draw(6, 0);
        // The commands were issued all the same, but the GPU has to skip them, so the model stays
        // as it is.
        if (!predicate_) return;
        Paint(box, [&](INT, INT) { return isGreen ? kGreenTexel : kRedTexel; });
        counts_.samples += (box.right - box.left) * (box.bottom - box.top);
        counts_.triangles += 2;
        if (!streams) return;
        counts_.toStream += 2;
        counts_.streamed += std::min<uint64_t>(room_, 2);
        room_ -= std::min<uint64_t>(room_, 2);
    }

    // Neither Clear nor Copy adds samples or triangles to the model, so a query around them must
    // not count any, however the driver carries them out.
    void Clear() {
        device.ClearRenderTargetView(drawing_.view, kRed.data());
        if (predicate_) picture_.assign(kSize * kSize, kRedTexel);
    }

    void Copy() {
        const D3D10_DDI_BOX box = SomeBox();
        device.ResourceCopyRegion(drawing_.target, 0, box.left, box.top, 0, patterned_, 0, &box, 0);
        if (predicate_) Paint(box, [&](INT x, INT y) { return pattern_[y * kSize + x]; });
    }

    void Dispatch() {
        const uint32_t groups = 1 + UpTo(3);
        device.Dispatch(groups, 1, 1);
        if (predicate_) counts_.threads += 8 * groups;
    }

    // From the start of the buffer.
    void Stream() {
        const UINT start = 0;
        // Offset 0 rewinds the buffer. The predicate has no say in this, so the room is reset in
        // any case.
        device.SoSetTargets(1, 3, &stream_, &start);
        room_ = kStreamRoom;
    }

    // The GPU never sees some of it, and what queries say then is theirs. But they say something, and the predicate
    // that was in force before still is.
    void LoseWork() {
        // Completes the earlier work, so that the failure strikes just what follows.
        device.Finish();
        adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_FAIL);
        Draw();
        for (int i = 0; i < 20; ++i) {
            Query& query = queries_[UpTo(queries_.size())];
            // Half of the turns draw, a quarter begin a query and a quarter end one. The model
            // counts these draws too, which does no harm because BeginAnew replaces the queries.
            UpTo(2) ? Draw() : UpTo(2) ? Begin(query) : End(query);
        }
        device.Flush(0, 0);
        device.TakeErrors();
        // A query whose end was lost must still answer, or Wait reports it. The value is not
        // compared.
        for (const Query& query : queries_)
            if (query.isEnded) Wait(query);
        BeginAnew();
    }

    // --- queries ---------------------------------------------------------------------------------------------------

    static bool HasBegin(const Query& query) {
        return query.kind != D3D10DDI_QUERY_EVENT && query.kind != D3D10DDI_QUERY_TIMESTAMP;
    }

    // Beginning a query that already runs starts it over with a new snapshot. Until its next end
    // it is neither asked nor chosen as a predicate.
    void Begin(Query& query) {
        if (!HasBegin(query)) return;
        device.QueryBegin(query.handle);
        query.isBegun = true;
        query.isEnded = false;
        query.begin = counts_;
    }

    void End(Query& query) {
        // Events and timestamps may end again and again, while the other kinds need a new begin
        // each time.
        if (HasBegin(query) && !query.isBegun) return;
        device.QueryEnd(query.handle);
        query.isBegun = false;
        query.isEnded = true;
        query.end = counts_;
    }

    using Result = std::array<uint64_t, 11>;
    std::optional<Result> TryGet(const Query& query, UINT flags) {
        // Zeroed because the kinds fill in different amounts: an event or a predicate writes a
        // BOOL of 4 bytes, and the comparison reads 8.
        Result result{};
        device.QueryGetData(query.handle, &result, sizeof result, flags);
        const std::vector<HRESULT> errors = device.TakeErrors();
        if (errors.empty()) return result;
        EXPECT_THAT(errors, testing::ElementsAre(DXGI_DDI_ERR_WASSTILLDRAWING));
        return {};
    }
    // Flags of 0 allow a flush, so a query whose end still sits in an open batch can get its
    // answer too.
    Result Wait(const Query& query) {
        for (int times = 0; times < 100; ++times)
            if (const auto result = TryGet(query, 0)) return *result;
        ADD_FAILURE() << "no answer of a query of kind " << query.kind;
        return {};
    }

    void Ask(const Query& query) {
        if (!query.isEnded) return;
        // Asking without a flush first leaves the batch open if the answer is already there.
        const auto early = TryGet(query, D3D10_DDI_GET_DATA_DO_NOT_FLUSH);
        const Result result = early ? *early : Wait(query);
        SCOPED_TRACE("query of kind " + std::to_string(query.kind));
        Compare(query, result);
    }

    // With room for one triangle, a draw adds 2 to toStream and 1 to streamed, and the two
    // differences part.
    static bool HasOverflow(const Query& query) {
        return query.end.toStream - query.begin.toStream != query.end.streamed - query.begin.streamed;
    }

    void Compare(const Query& query, const Result& result) {
        const auto& [begin, end] = std::tie(query.begin, query.end);
        const uint64_t samples = end.samples - begin.samples, triangles = end.triangles - begin.triangles;
        switch (query.kind) {
            case D3D10DDI_QUERY_EVENT:
                EXPECT_EQ(result[0], 1u);
                break;
            case D3D10DDI_QUERY_OCCLUSION:
                EXPECT_EQ(result[0], samples);
                break;
            case D3D10DDI_QUERY_TIMESTAMP:
                EXPECT_NE(result[0], 0u);
                break;
            case D3D10DDI_QUERY_OCCLUSIONPREDICATE:
                EXPECT_EQ(result[0], samples != 0);
                break;
            case D3D10DDI_QUERY_STREAMOUTPUTSTATS:
            case D3D11DDI_QUERY_STREAMOUTPUTSTATS_STREAM0:
                EXPECT_EQ(result[0], end.streamed - begin.streamed);
                EXPECT_EQ(result[1], end.toStream - begin.toStream);
                break;
            case D3D10DDI_QUERY_STREAMOVERFLOWPREDICATE:
            case D3D11DDI_QUERY_STREAMOVERFLOWPREDICATE_STREAM0:
                EXPECT_EQ(result[0], HasOverflow(query));
                break;
            case D3D11DDI_QUERY_PIPELINESTATS:
                // The newer kind ends with the compute threads and otherwise has the fields of the
                // older one, so it shares the checks below.
                EXPECT_EQ(result[10], end.threads - begin.threads);
                [[fallthrough]];
            case D3D10DDI_QUERY_PIPELINESTATS:
                // The six vertices of a draw come without indices and none is shared, so three are
                // read and three shaded for each triangle.
                EXPECT_THAT(std::vector(result.begin(), result.begin() + 3),
                            testing::ElementsAre(3 * triangles, triangles, 3 * triangles));
                // The two fields skipped before these belong to the geometry shader, which is set
                // for some draws only.
                EXPECT_THAT(std::vector(result.begin() + 5, result.begin() + 7),
                            testing::ElementsAre(triangles, triangles));
                EXPECT_GE(result[7], samples);
                break;
            default:
                break;
        }
    }

    // --- the predicate ---------------------------------------------------------------------------------------------

    void SetPredicate() {
        device.SetPredication({}, FALSE);
        predicate_ = true;
    }

    static bool CountsSamples(const Query& query) { return query.kind == D3D10DDI_QUERY_OCCLUSIONPREDICATE; }
    static bool IsPredicate(const Query& query) {
        return CountsSamples(query) || query.kind == D3D10DDI_QUERY_STREAMOVERFLOWPREDICATE ||
               query.kind == D3D11DDI_QUERY_STREAMOVERFLOWPREDICATE_STREAM0;
    }

    // Work is left out when the query's result is the value.
    void SetSomePredicate() {
        std::vector<const Query*> predicates;
        for (const Query& query : queries_)
            if (query.isEnded && IsPredicate(query)) predicates.push_back(&query);
        if (predicates.empty() || UpTo(4) == 0) return SetPredicate();
        const Query& query = *predicates[UpTo(predicates.size())];
        const BOOL value = UpTo(2);
        device.SetPredication(query.handle, value);
        // Comes from the snapshots, without asking the query. The outcome stays in predicate_ even
        // if the query is begun again or destroyed later.
        const bool result = CountsSamples(query) ? query.end.samples != query.begin.samples : HasOverflow(query);
        // If samples were counted, the result is true: a value of TRUE then leaves work out, and
        // FALSE lets it be done.
        predicate_ = result != (value == TRUE);
    }

    std::mt19937 random_;
    // Has to stand before patterned_, whose initializer reads drawing_.kind.
    Drawing drawing_{device, kSize, kSize};
    D3D10DDI_HSHADER streamer_;
    const D3D10DDI_HRESOURCE patterned_ = device.Create(drawing_.kind);
    const D3D10DDI_HRESOURCE counter_ = device.Create(
        host::Buffer{.size = 16, .bind = kAccessed, .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS});
    const D3D10DDI_HRESOURCE stream_ =
        device.Create(host::Buffer{.size = kStreamRoom * 3 * kVertexBytes, .bind = D3D10_DDI_BIND_STREAM_OUTPUT});
    std::vector<Query> queries_;

    // The model.
    Counts counts_;
    Pixels picture_ = Pixels(kSize * kSize);
    Pixels pattern_;
    uint64_t room_ = 0;      // left in the buffer
    bool predicate_ = true;  // lets work be done
};

class SUITE(RandomQueries) : public testing::Test {};

TEST_F(SUITE(RandomQueries), CountWhatWasDone) {
    const uint32_t seed = RandomSeed();
    for (const AdapterKind& kind : kCases) {
        SCOPED_TRACE(std::string(kind.name) + ", seed " + std::to_string(seed));
        Application application(kind, seed);
        // Ends at the first failure. HasFailure stays true after it, so the kinds that follow take
        // no step.
        for (int step = 1; step <= 600 && !HasFailure(); ++step) {
            SCOPED_TRACE("step " + std::to_string(step));
            application.Step();
            if (step % 50 == 0) application.Check();
        }
    }
}

}  // namespace
}  // namespace CORE
