// What the stages reach through their tables is what was set last, slot by slot, whatever happened in between.
#include "driver/core/bindings/draw_bindings.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/resources/views/views.h"
#include "driver/core/stage_traits.h"
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/core/core_test.h"
#include "tests/random_seed.h"

#include <random>

namespace CORE {
namespace {

using Table = std::array<uint32_t, BindingTable::kEntries>;

// The state groups that can change a binding table: the outputs, and the samplers, constants and
// resources of each graphics stage.
constexpr StateMask kBound = [] {
    StateMask mask = AllOf(StateGroup::Outputs);
    for (uint32_t stage = 0; stage < kGraphicsStages; ++stage)
        for (const StateGroup group :
             {kStageTraits[stage].samplers, kStageTraits[stage].constants, kStageTraits[stage].resources})
            mask |= AllOf(group);
    return mask;
}();

// Follows the commands that bring the tables, as the GPU does.
class TableReader {
public:
    explicit TableReader(const Device& core) : core_(core) {}

    // Walks the commands one by one. Edits change the kept table of their stage, and a pointer
    // command decides what the stage sees from then on: the kept table while hardware tables are
    // on, otherwise the one in memory that it points to. An edit therefore shows in seen only once
    // a pointer for the same stage follows.
    void Read(std::span<const uint32_t> commands) {
        // Holds until a control command in the span says otherwise.
        bool keepsTables = core_.commands.poolsActive;
        while (!commands.empty()) {
            const bool isControl =
                commands[0] == MiRsControl{false}.Dwords()[0] || commands[0] == MiRsControl{true}.Dwords()[0];
            if (isControl) keepsTables = commands[0] & 1;
            for (uint32_t i = 0; i < kGraphicsStages; ++i) {
                const Stage stage{static_cast<uint8_t>(i)};
                // Only the upper halves are compared, because the lower one holds the length,
                // which varies with the number of edits.
                if (commands[0] >> 16 == BindingTableEdits{stage}.Dwords()[0] >> 16) Edit(i, commands);
                if (commands[0] != BindingTablePointers{stage}.Dwords()[0]) continue;
                seen[i] = keepsTables ? kept_[i] : TableAt(commands[1]);
            }
            // A control command is a single dword. The others hold their length less two in the
            // low byte, so a low byte of 1 means three dwords.
            commands = commands.subspan(isControl ? 1 : (commands[0] & 0xFF) + 2);
        }
    }

    // A stage without a pointer command in the span keeps the table it had before.
    std::array<Table, kGraphicsStages> seen{};

private:
    // Entries are cleared first and written afterwards, so that an edit survives a clear of its
    // block in the same command.
    void Edit(uint32_t stage, std::span<const uint32_t> command) {
        Table& table = kept_[stage];
        // Each bit from 16 up in the second dword clears sixteen entries: entry 37 is in block 2
        // and goes with bit 18.
        for (uint32_t index = 0; index < table.size(); ++index)
            if (command[1] >> 16 >> index / 16 & 1) table[index] = 0;
        // The upper half of an edit is the entry, the lower one the offset in units of 64 bytes:
        // 0x00250003 gives entry 37 the offset 192.
        for (const uint32_t edit : command.subspan(2, command[0] & 0xFF)) table[edit >> 16] = (edit & 0xFFFF) * 64;
    }
    // Copies a table out of the heap that the pointer is relative to, which is the pool on one
    // family with the matching trait, and the surface heap otherwise.
    Table TableAt(uint32_t pointer) const {
        const CommandBuffer& commands = core_.commands;
        const bool isPooled = kFamily == Family::Kin11 && core_.traits.HasTablePool();
        const StateHeap& heap = isPooled ? commands.bindingTablePool : commands.surfaceHeap;
        Table table;
        std::memcpy(&table, heap.cpu + pointer * ByFamily(1, 8), sizeof table);
        return table;
    }

    const Device& core_;
    // Lives on between calls of Read, as edits name only the entries that change.
    std::array<Table, kGraphicsStages> kept_{};  // by the GPU
};

// --- the model -------------------------------------------------------------------------------------------------------

// A part of a resource. Where that lies, only the resource knows, and only now.
struct Part {
    D3D10DDI_HRESOURCE resource;
    // Counted from the resource's currentOffset, which AddressOfPart adds at the time of the
    // check.
    uint32_t offset = 0;
    // Zero leaves the size unchecked, as for the back buffer.
    uint32_t bytes = 0;
};

// A view next to the part it shows, so that the model knows what to expect without asking the
// driver.
template <class Handle>
struct ViewedPart {
    Handle view;
    Part part;
};

constexpr uint32_t kBufferBytes = 1024, kTexelBytes = 4, kConstantBytes = 16;

// Binds at random, and remembers what.
class Application : OpenedDevice {
public:
    // Six of each kind are few enough that the same buffer often ends up in several slots and
    // stages at once.
    Application(const AdapterInfo& info, uint32_t seed) : OpenedDevice(info), random_(seed) {
        for (int i = 0; i < 6; ++i) {
            constants_.push_back(device.Create(host::Buffer{
                .size = kBufferBytes, .bind = D3D10_DDI_BIND_CONSTANT_BUFFER, .usage = D3D10_DDI_USAGE_DYNAMIC}));
            resources_.push_back(CreateView<host::ShaderResourceView>(D3D10_DDI_BIND_SHADER_RESOURCE));
            uavs_.push_back(CreateView<host::UnorderedAccessView>(D3D11_DDI_BIND_UNORDERED_ACCESS));
        }
    }

    // Of twelve equally likely numbers, three set resources and three set constants. The others
    // set outputs, discard, present, clear or replace. Presenting, discarding and clearing leave
    // the model alone: the same handles stay bound, wherever their contents have gone.
    void Step() {
        switch (UpTo(12)) {
            case 0:
            case 1:
            case 2:
                return SetResources();
            case 3:
            case 4:
            case 5:
                return SetConstants();
            case 6:
                return SetOutputs();
            case 7:
                return Discard(constants_[UpTo(constants_.size())]);
            case 8:
                return Discard(resources_[UpTo(resources_.size())].part.resource);
            case 9:
                EXPECT_EQ(chain_.Present(), S_OK);
                return;
            case 10:
                return device.ClearRenderTargetView(backBuffer_, kRed.data());
            default:
                return Replace(resources_[UpTo(resources_.size())]);
        }
    }

    // As a draw does it.
    void ExpectAllBound() {
        // Preparing the bindings or making room can mark state dirty again, so the steps repeat
        // until nothing in kBound is left. Four rounds are allowed, and a fifth fails the test.
        int round = 0;
        do {
            ASSERT_LT(round++, 4) << "the same state is wanted again and again";
            for (uint32_t i = 0; i < static_cast<uint32_t>(std::bit_width(kBound)); ++i)
                if (core.marks.stateDirty & kBound & MaskOf(StateGroup(i))) core.live.Send(core, StateGroup(i));
            ASSERT_EQ(PrepareBindings(core, kAllGraphicsStages), S_OK);
            SpaceNeed need;
            // The needs of all stages are added up before room is made, as EmitBindings then
            // writes for all of them in one go.
            ForEachStage(kAllGraphicsStages, [&](Stage stage) { need += NeedOfBindings(core, stage); });
            ASSERT_EQ(EnsureSpace(core, need), S_OK);
        } while (core.marks.stateDirty & kBound);
        core.marks.cbRangesDirty = kAllGraphicsStages;  // as with other shaders
        // Taken after the last EnsureSpace, so that the span holds just what EmitBindings writes.
        const uint32_t* const before = stream.next;
        EmitBindings(core, kAllGraphicsStages);
        tables_.Read({before, stream.next});
        // Goes through every entry from the first target on, bound or not, since one that should
        // be empty has to lead to a null surface.
        for (uint32_t stage = 0; stage < kGraphicsStages; ++stage)
            for (uint32_t index = kFirstTargetIndex; index < BindingTable::kEntries; ++index)
                ASSERT_TRUE(Shows(tables_.seen[stage][index], bound_[stage][index]))
                    << "stage " << stage << ", entry " << index;
        // Stage 0 can stand for all of them, because SetOutputs enters the views into every
        // stage's table alike. An empty slot has to have address 0.
        for (uint32_t slot = 0; slot < kUavSlots; ++slot)
            ASSERT_EQ(core.bindings.uavParameters[slot].address, AddressOfPart(bound_[0][kFirstUavIndex + slot]))
                << "what shaders are told of view " << slot;
    }

private:
    uint32_t UpTo(size_t end) { return random_() % end; }

    // Makes a buffer and a view of a random, never empty range in it. There are 256 texels, so
    // with first = 200 the count is 1 to 56, and the part starts at byte 800 and has at most 224
    // bytes.
    template <class Description>
    auto CreateView(UINT bind) -> ViewedPart<decltype(std::declval<host::Device>().Create(Description{}))> {
        constexpr uint32_t kTexels = kBufferBytes / kTexelBytes;
        const uint32_t first = UpTo(kTexels), count = 1 + UpTo(kTexels - first);
        const UINT usage = bind == D3D10_DDI_BIND_SHADER_RESOURCE ? D3D10_DDI_USAGE_DYNAMIC : D3D10_DDI_USAGE_DEFAULT;
        const auto buffer = device.Create(host::Buffer{.size = kBufferBytes, .bind = bind, .usage = usage});
        const auto view = device.Create(
            Description{.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .first = first, .count = count});
        return {view, {buffer, first * kTexelBytes, count * kTexelBytes}};
    }

    // Calls that function of the device which sets things of a stage.
    template <class... Arguments>
    void Call(uint32_t stage, auto pixel, auto vertex, auto geometry, auto hull, auto domain, Arguments... arguments) {
        const auto call = [&](auto function) { (device.*function)(arguments...); };
        switch (Stage(stage)) {
            case Stage::Pixel:
                return call(pixel);
            case Stage::Vertex:
                return call(vertex);
            case Stage::Geometry:
                return call(geometry);
            case Stage::Hull:
                return call(hull);
            default:
                return call(domain);
        }
    }

    // Sets a random run of up to nine slots, which may be empty but never passes the last slot.
    void SetResources() {
        const uint32_t stage = UpTo(kGraphicsStages), first = UpTo(kResourceSlots),
                       count = UpTo(std::min(kResourceSlots - first, 9u) + 1);
        // One call in eight passes no array at all, which is expected to empty every slot of the
        // run.
        const bool hasArray = UpTo(8) != 0;
        std::vector<D3D10DDI_HSHADERRESOURCEVIEW> views(count);
        for (uint32_t i = 0; i < count; ++i) {
            const auto& [view, part] = resources_[UpTo(resources_.size())];
            const bool isNull = !hasArray || UpTo(4) == 0;
            if (!isNull) views[i] = view;
            bound_[stage][kFirstResourceIndex + first + i] = isNull ? Part{} : part;
        }
        using Calls = host::Device;
        Call(stage, &Calls::PsSetShaderResources, &Calls::VsSetShaderResources, &Calls::GsSetShaderResources,
             &Calls::HsSetShaderResources, &Calls::DsSetShaderResources, first, count,
             hasArray ? views.data() : nullptr);
    }

    // Binds whole buffers or ranges of them, and works out what should be visible by clamping the
    // range to the buffer. A start of 60 with a length of 10 leaves 4 of the 64 constants: 64
    // bytes from byte 960.
    void SetConstants() {
        constexpr uint32_t kConstants = kBufferBytes / kConstantBytes;
        const uint32_t stage = UpTo(kGraphicsStages), first = UpTo(14), count = UpTo(14 - first + 1);
        const bool hasRanges = UpTo(2) == 0, hasArray = UpTo(8) != 0;
        std::vector<D3D10DDI_HRESOURCE> buffers(count);
        std::vector<UINT> starts(count), lengths(count);
        for (uint32_t i = 0; i < count; ++i) {
            buffers[i] = !hasArray || UpTo(4) == 0 ? D3D10DDI_HRESOURCE{} : constants_[UpTo(constants_.size())];
            // Goes up to 71, so some ranges start behind the end of the buffer.
            starts[i] = UpTo(kConstants + 8);
            // The largest value stands for the whole buffer in the model, whatever the start.
            lengths[i] = UpTo(8) == 0 ? 0xFFFFFFFF : UpTo(kConstants);
            Part part{buffers[i], 0, kBufferBytes};
            if (hasRanges && lengths[i] != 0xFFFFFFFF) {
                const uint32_t start = std::min(starts[i], kConstants);
                part = {buffers[i], start * kConstantBytes, std::min(lengths[i], kConstants - start) * kConstantBytes};
            }
            // A range with nothing left counts as unbound, just like a null buffer: a start of 70
            // is clamped to 64, and no bytes remain.
            bound_[stage][kFirstConstantBufferIndex + first + i] = buffers[i].pDrvPrivate && part.bytes ? part : Part{};
        }
        using Calls = host::Device;
        Call(stage, &Calls::PsSetConstantBuffers, &Calls::VsSetConstantBuffers, &Calls::GsSetConstantBuffers,
             &Calls::HsSetConstantBuffers, &Calls::DsSetConstantBuffers, first, count,
             hasArray ? buffers.data() : nullptr, hasRanges ? starts.data() : nullptr,
             hasRanges ? lengths.data() : nullptr);
    }

    // The back buffer at random targets, and views behind them.
    void SetOutputs() {
        // The views begin right behind the targets, so the two never claim the same slot.
        const uint32_t targetCount = UpTo(kTargetSlots + 1), first = targetCount, count = UpTo(5);
        std::vector<D3D10DDI_HRENDERTARGETVIEW> targets(targetCount);
        std::vector<D3D11DDI_HUNORDEREDACCESSVIEW> uavs(count);
        // One call replaces all outputs, including those it doesn't name, so the model forgets the
        // old ones first.
        for (auto& table : bound_) std::fill_n(&table[kFirstUavIndex], kUavSlots, Part{});
        std::fill_n(&bound_[0][kFirstTargetIndex], kTargetSlots, Part{});
        for (uint32_t slot = 0; slot < targetCount; ++slot) {
            if (UpTo(2) == 0) continue;
            targets[slot] = backBuffer_;
            // Targets are entered for stage 0 alone, while the views below go into the table of
            // every stage.
            bound_[0][kFirstTargetIndex + slot] = {chain_.BackBuffer()};
        }
        for (uint32_t i = 0; i < count; ++i) {
            const auto& [view, part] = uavs_[UpTo(uavs_.size())];
            if (UpTo(4) == 0) continue;
            uavs[i] = view;
            for (auto& table : bound_) table[kFirstUavIndex + first + i] = part;
        }
        device.SetRenderTargets(targets.data(), targetCount, 0, D3D10DDI_HDEPTHSTENCILVIEW{}, uavs.data(), nullptr,
                                first, count, 0, kUavSlots);
    }

    // The binding isn't set again afterwards. The next check therefore shows whether the tables
    // followed the buffer to its current offset.
    void Discard(D3D10DDI_HRESOURCE buffer) {
        device.Map(buffer, D3D10_DDI_MAP_WRITE_DISCARD);
        device.Unmap(buffer);
    }

    // Destroys what may be bound.
    void Replace(ViewedPart<D3D10DDI_HSHADERRESOURCEVIEW>& resource) {
        // Has to come before the handles are replaced below, as entries are found by the old
        // resource. The new view isn't bound until a later step picks it.
        for (auto& table : bound_)
            for (Part& part : table)
                if (part.resource.pDrvPrivate == resource.part.resource.pDrvPrivate) part = {};
        device.Destroy(resource.view);
        device.Destroy(resource.part.resource);
        resource = CreateView<host::ShaderResourceView>(D3D10_DDI_BIND_SHADER_RESOURCE);
    }

    // The address at this moment, or 0 for an empty part.
    static GpuAddress AddressOfPart(const Part& part) {
        if (!part.resource.pDrvPrivate) return 0;
        const Resource& resource = *ResourceFrom(part.resource);
        return AddressOf(resource.main, uint64_t{resource.currentOffset} + part.offset);
    }
    // Reads the surface state at the offset. An empty part needs a null surface. Otherwise the
    // address has to be right, the memory has to be part of the current batch, and entries times
    // pitch has to give the size, where one is known.
    bool Shows(uint32_t offset, const Part& part) {
        SurfaceState state;
        std::memcpy(&state, core.commands.surfaceHeap.cpu + offset, sizeof state);
        if (!part.resource.pDrvPrivate) return SurfaceType(state.Get<surface::kType>()) == SurfaceType::Null;
        return state.Address() == AddressOfPart(part) && IsInBatch(core, ResourceFrom(part.resource)->main) &&
               (part.bytes == 0 || part.bytes == state.EntryCount() * state.Get<surface::kPitch>());
    }

    std::mt19937 random_;
    host::SwapChain chain_{device, 8, 8};
    const D3D10DDI_HRENDERTARGETVIEW backBuffer_ = device.Create(host::RenderTargetView{chain_.BackBuffer()});
    std::vector<D3D10DDI_HRESOURCE> constants_;
    std::vector<ViewedPart<D3D10DDI_HSHADERRESOURCEVIEW>> resources_;
    std::vector<ViewedPart<D3D11DDI_HUNORDEREDACCESSVIEW>> uavs_;

    // The model: what each entry of each stage should show, empty at first as on a new device.
    std::array<std::array<Part, BindingTable::kEntries>, kGraphicsStages> bound_{};
    TableReader tables_{core};
};

// Runs the same random steps on four adapters, with and without hardware tables and the table
// pool. Checking after every fifth step lets several changes pile up, so that one may hide or undo
// another before tables are written.
TEST(SUITE(Bindings), AreWhatWasSetLast) {
    using namespace adapter_info;
    const std::vector<AdapterBit> adapters[] = {
        {}, {kHardwareBindingTables}, {kBindingTablePoolRequired}, {kHardwareBindingTables, kBindingTablePoolRequired}};
    const uint32_t seed = RandomSeed();
    for (const auto& features : adapters) {
        SCOPED_TRACE(testing::Message() << "seed " << seed << ", " << features.size() << " features");
        Application application(InfoWith(kFamily, features), seed);
        // The first failure ends the steps, since all later checks would build on a state that is
        // already wrong.
        for (int step = 0; step < 2000 && !HasFailure(); ++step) {
            application.Step();
            if (step % 5 == 0) application.ExpectAllBound();
        }
    }
}

}  // namespace
}  // namespace CORE
