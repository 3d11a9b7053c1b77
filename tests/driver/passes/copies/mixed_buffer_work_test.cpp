// Everything that writes buffers, in any order, against a model that keeps every byte.
#include "kernel_driver/adapter_fields.h"
#include "tests/driver/draw/raw_buffer.h"
#include "tests/random_seed.h"
#include "tests/resource_contents.h"
#include "tests/shaders.h"

namespace {

// Runs random steps on a set of buffers and keeps for each a copy of the bytes it should hold.
// Every step does its work through the driver and repeats it on the model, except that copies,
// updates, dispatches and clears leave the model alone while a predicate holds them back. Expect
// compares the two at random times, and once more for all buffers at the end of Run. A step
// therefore must change the model exactly when the driver changes the buffer, or later checks
// blame the wrong step.
struct Kind {
    const char* name;
    host::Buffer buffer;
};
// Compute and Clear use raw views, which a buffer only permits with the raw flag. A kind with
// kComputed therefore needs kRaw as well.
constexpr UINT kComputed = kSampled | kAccessed, kRaw = D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS;
// The dynamic kinds lack unordered access, and Copy and Update pass them over, so that within the
// steps only maps write them.
constexpr Kind kKinds[] = {
    {"vertices", {.size = 70000, .bind = kVertices}},
    {"other vertices", {.size = 3000, .bind = kVertices | kIndices}},
    {"computed", {.size = 70000, .bind = kComputed, .misc = kRaw}},
    {"computed vertices", {.size = 1000, .bind = kVertices | kComputed, .misc = kRaw}},
    {"constants", {.size = 4096, .bind = kConstants}},
    {"dynamic constants", {.size = 1024, .bind = kConstants, .usage = kDynamic}},
    {"dynamic vertices", {.size = 20000, .bind = kVertices, .usage = kDynamic}},
    {"staging", {.size = 70000, .usage = kStaging}},
    {"small staging", {.size = 2000, .usage = kStaging}},
};

class MixedBufferWork : public testing::TestWithParam<Family> {
protected:
    struct Model {
        // Refers into kKinds, which outlives every model, so the reference holds when the vector
        // grows.
        const Kind& kind;
        D3D10DDI_HRESOURCE handle;
        ByteVector bytes;

        bool IsDynamic() const { return kind.buffer.usage == kDynamic; }
        bool IsComputed() const { return kind.buffer.bind & kAccessed; }
    };
    struct Range {
        uint32_t first, size;
    };

    // Adapter and device live only as long as one run. Models and handles of an earlier run would
    // belong to a device that is gone, so they are cleared first.
    void Run(const std::vector<AdapterBit>& features, int steps) {
        host::Adapter adapter(InfoWith(GetParam(), features));
        adapter.kernel.SetGpuPace(host::Pace::Mixed);
        host::Device on(adapter);
        device_ = &on;
        models_.clear();
        for (const Kind& kind : kKinds) {
            // The index is the seed, so each buffer starts with another pattern and a mix-up
            // between buffers shows.
            const ByteVector bytes = Pattern(kind.buffer.size, static_cast<uint32_t>(models_.size()));
            models_.push_back({kind, on.Create(kind.buffer, bytes.data()), bytes});
        }
        nothingSeen_ = on.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSIONPREDICATE, 0});
        // Nothing is drawn between begin and end, so the result is false. Predicate relies on
        // that.
        on.QueryBegin(nothingSeen_);
        on.QueryEnd(nothingSeen_);
        isHeldBack_ = false;
        // Stays set for the whole run, so Compute only has to bind its buffers.
        on.CsSetShader(on.Create(ShaderFromText(kAddNumbers)));

        // Repeated entries make a step likelier: copies take 3 of the 14 places, updates and
        // dispatches 2 each.
        static constexpr void (MixedBufferWork::* kSteps[])(Model&) = {
            &MixedBufferWork::Copy,    &MixedBufferWork::Copy,          &MixedBufferWork::Copy,
            &MixedBufferWork::Update,  &MixedBufferWork::Update,        &MixedBufferWork::Discard,
            &MixedBufferWork::Map,     &MixedBufferWork::WriteUnwaited, &MixedBufferWork::Submit,
            &MixedBufferWork::Expect,  &MixedBufferWork::Predicate,     &MixedBufferWork::Compute,
            &MixedBufferWork::Compute, &MixedBufferWork::Clear,
        };
        // Stops at the first failure, because model and buffer no longer agree and later messages
        // would mislead.
        for (int step = 0; step < steps && !HasFailure(); ++step) {
            const uint32_t kind = Below(std::size(kSteps));
            SCOPED_TRACE(testing::Message() << "step " << step << " of kind " << kind);
            (this->*kSteps[kind])(models_[Below(models_.size())]);
        }
        // The predicate goes before the last checks: Expect copies on the GPU and would otherwise
        // return without looking.
        on.SetPredication({}, FALSE);
        isHeldBack_ = false;
        for (Model& model : models_) Expect(model);
    }

    uint32_t Below(size_t end) {
        return std::uniform_int_distribution<uint32_t>(0, static_cast<uint32_t>(end) - 1)(random_);
    }
    // Start and size are multiples of a unit of 1 to 16 bytes, and half of the ranges are short.
    // With unit 4, a buffer of 1000 bytes and most 3000 there are 250 units; a short range takes 1
    // to 21 of them, thus 4 to 84 bytes. The smaller of buffer and most must be at least 16, or
    // units could be 0.
    Range AnyRangeOf(const Model& model, uint32_t most) {
        const uint32_t unit = 1u << Below(5);
        const uint32_t units = std::min<uint32_t>(static_cast<uint32_t>(model.bytes.size()), most) / unit;
        const uint32_t size = (1 + Below(Below(2) ? std::min(units, 80 / unit + 1) : units)) * unit;
        return {Below((model.bytes.size() - size) / unit + 1) * unit, size};
    }
    static D3D10_DDI_BOX BoxOf(const Range& range) {
        return {static_cast<INT>(range.first), 0, 0, static_cast<INT>(range.first + range.size), 1, 1};
    }

    void Copy(Model& to) {
        if (to.IsDynamic()) return;
        const Model& from = models_[Below(models_.size())];
        // Limited by the size of the target, so that the range fits there wherever it was taken
        // from.
        const Range source = AnyRangeOf(from, static_cast<uint32_t>(to.bytes.size()));
        // A source that starts at a multiple of 4 goes to another such place. One that starts at
        // 6, say, may go to any byte.
        const uint32_t unit = source.first & 3 ? 1 : 4;
        const uint32_t target = Below((to.bytes.size() - source.size) / unit + 1) * unit;
        const D3D10_DDI_BOX box = BoxOf(source);
        device_->ResourceCopyRegion(to.handle, 0, target, 0, 0, from.handle, 0, &box, 0);
        // Source and target may be the same buffer and overlap. Taking the bytes out first gives
        // what a copy has to leave: the source as it was before.
        const ByteVector moved(&from.bytes[source.first], &from.bytes[source.first] + source.size);
        if (!isHeldBack_) std::ranges::copy(moved, &to.bytes[target]);
    }

    void Update(Model& model) {
        if (model.IsDynamic()) return;
        const auto all = static_cast<uint32_t>(model.bytes.size());
        const Range range = Below(3) ? AnyRangeOf(model, all) : Range{0, all};
        const D3D10_DDI_BOX box = BoxOf(range);
        const ByteVector contents = Pattern(range.size, Below(1000));
        // The flag is passed only when the range covers the whole buffer, so no byte outside the
        // range has to survive it.
        device_->Update(model.handle, contents.data(), 0, 0, 0, &box, range.size == all && Below(2) ? 2 : 0);
        if (!isHeldBack_) std::ranges::copy(contents, &model.bytes[range.first]);
    }

    // Waits with all that belongs to it, until something else is to be done.
    void Compute(Model& to) {
        const Model& from = models_[Below(models_.size())];
        // A buffer can't be read and written by the same dispatch, and both need raw views.
        if (&to == &from || !to.IsComputed() || !from.IsComputed()) return;
        const auto read = device_->Create(
            host::ShaderResourceView{.resource = from.handle, .format = DXGI_FORMAT_R32_TYPELESS, .flags = 1});
        const D3D11DDI_HUNORDEREDACCESSVIEW written = WholeOf(to);
        device_->CsSetShaderResources(0, 1, &read);
        device_->CsSetUnorderedAccessViews(0, 1, &written, nullptr);
        device_->Dispatch(1, 1, 1);
        // One dispatch adds 16 words of the source to the first 64 bytes of the target. Sums wrap
        // as unsigned numbers do: 0xFFFFFFFF + 2 leaves 1.
        for (size_t at = 0; !isHeldBack_ && at < 64; at += 4) {
            std::array<uint32_t, 2> numbers;
            std::memcpy(&numbers[0], &to.bytes[at], 4);
            std::memcpy(&numbers[1], &from.bytes[at], 4);
            numbers[0] += numbers[1];
            std::memcpy(&to.bytes[at], &numbers[0], 4);
        }
    }
    void Clear(Model& model) {
        if (!model.IsComputed()) return;
        // All four bytes are equal, 0x2A giving 0x2A2A2A2A, so the model can be filled bytewise.
        const std::array<UINT, 4> number = {0x01010101 * Below(256)};
        device_->ClearUnorderedAccessViewUint(WholeOf(model), number.data());
        if (!isHeldBack_) std::ranges::fill(model.bytes, static_cast<uint8_t>(number[0]));
    }
    D3D11DDI_HUNORDEREDACCESSVIEW WholeOf(const Model& model) {
        return device_->Create(
            host::UnorderedAccessView{.resource = model.handle, .format = DXGI_FORMAT_R32_TYPELESS, .flags = 1});
    }

    // --- maps obey no predicate --------------------------------------------------------------------------------------

    void Write(Model& model, D3D10_DDI_MAP type, const Range& range) {
        const auto mapped = device_->Map(model.handle, type);
        ASSERT_TRUE(mapped.pData);
        const ByteVector contents = Pattern(range.size, Below(1000));
        std::ranges::copy(contents, static_cast<uint8_t*>(mapped.pData) + range.first);
        // The model changes whether or not work is held back, since the CPU writes here and not
        // the GPU.
        std::ranges::copy(contents, &model.bytes[range.first]);
        device_->Unmap(model.handle);
    }
    void Map(Model& model) {
        if (!model.IsDynamic()) Write(model, D3D10_DDI_MAP_WRITE, AnyRangeOf(model, 70000));
    }
    void Discard(Model& model) {
        // Discarding loses the old contents, so the whole buffer is written again. A byte left out
        // would have no known value.
        if (model.IsDynamic())
            Write(model, D3D10_DDI_MAP_WRITE_DISCARD, {0, static_cast<uint32_t>(model.bytes.size())});
    }
    // The application promises that the GPU reads nothing there.
    void WriteUnwaited(Model& model) {
        if (!model.IsDynamic()) return;
        // Keeps the promise: no earlier work can still read the range that is overwritten.
        device_->Finish();
        Write(model, D3D10_DDI_MAP_WRITE_NOOVERWRITE, AnyRangeOf(model, 70000));
    }

    // --- between them ------------------------------------------------------------------------------------------------

    void Expect(Model& model) {
        if (isHeldBack_) return;  // then nothing is copied
        const auto size = static_cast<uint32_t>(model.bytes.size());
        // A staging copy can be read for every kind, also for those that the CPU can't map for
        // reading.
        const auto copy = device_->Create(host::Buffer{.size = size, .usage = kStaging});
        device_->ResourceCopy(copy, model.handle);
        const ByteVector found = ReadMapped(*device_, copy, Rows{size});
        device_->Destroy(copy);
        ASSERT_EQ(found.size(), size);
        // The first difference lies at the end if there is none. On failure the message shows the
        // offset of the first wrong byte.
        ASSERT_EQ(std::ranges::mismatch(found, model.bytes).in1 - found.begin(), size) << model.kind.name;
    }
    void Submit(Model&) {
        if (Below(2))
            device_->Flush(0, 0);
        else
            device_->Finish();
    }
    // Work is held back when the result is the value.
    void Predicate(Model&) {
        // The result is false, so FALSE as the value holds work back. Otherwise there is either no
        // predicate, or one with TRUE that is in force but lets everything through.
        isHeldBack_ = Below(3) == 0;
        device_->SetPredication(isHeldBack_ || Below(2) ? nothingSeen_ : D3D10DDI_HQUERY{}, isHeldBack_ ? FALSE : TRUE);
    }

    // Comes before the trace and the generator, which are initialised from it in this order. The
    // trace lives as long as the fixture, so each failure names the seed that repeats it.
    const uint32_t seed_ = RandomSeed();
    const testing::ScopedTrace trace_{__FILE__, __LINE__, testing::Message() << "seed " << seed_};
    std::mt19937 random_{seed_};
    // Points to the local device of Run and is only to be used while that is running.
    host::Device* device_ = nullptr;
    std::vector<Model> models_;
    D3D10DDI_HQUERY nothingSeen_;
    bool isHeldBack_ = false;
};
ON_BOTH_FAMILIES(MixedBufferWork);

TEST_P(MixedBufferWork, LeavesEveryByteRight) {
    using namespace adapter_info;
    Run({}, 400);
    Run({kHardwareBindingTables, kGatherPool}, 200);
    Run({kMoveBusyConstants, kGuardsVertexBuffers, kNeverKeepMapped}, 200);
}

}  // namespace
