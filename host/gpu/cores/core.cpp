/*
 * Runs one kernel for a group of lanes that sit side by side in the same registers, while each
 * lane keeps its own next instruction and call depth. `Start` puts the lanes at an instruction,
 * then `Run` repeatedly picks the lanes furthest behind and runs them in step until they reach an
 * instruction where others stand or their flow changes. Flow instructions move, end or halt lanes;
 * the others read their sources, calculate and write back for the lanes of the group. After a
 * barrier the caller runs `Run` again, and it goes on from the kept state.
 */
#include "host/gpu/cores/core.h"

#include "host/gpu/cores/memory_access.h"
#include "host/gpu/cores/stage_resources.h"

#include <algorithm>

namespace host {

using isa::Condition;
using isa::File;
using isa::Op;
using isa::Type;

namespace {

// Works on a copy in `room`, because a source may point straight at a register, which has to keep
// its value. Absolute comes before negative, so both together give -|x|.
void Modify(uint8_t modifiers, uint32_t needed, Type type, LaneRegister& room, std::array<const Lanes*, 4>& source) {
    const bool isAbsolute = modifiers & isa::kAbsolute, isNegative = modifiers & isa::kNegative;
    constexpr uint32_t kSign = 1u << 31;
    for (uint32_t i = 0; i < 4; ++i) {
        if (!(needed >> i & 1)) continue;
        // A double takes two components, and its sign is the top bit of the odd one. The even one
        // holds the low half and passes unchanged.
        const bool hasSign = type == Type::Float || (type == Type::Double && i % 2);
        Lanes modified = *source[i];
        for (uint32_t& value : modified.value) {
            if (hasSign) {
                if (isAbsolute) value &= ~kSign;
                if (isNegative) value ^= kSign;
            } else if (type != Type::Double) {
                // Integers are negated in two's complement: 0xFFFFFFFB, which is -5, becomes 5.
                // 0x80000000 has no positive counterpart and stays as it is.
                if (isAbsolute && value & kSign) value = 0 - value;
                if (isNegative) value = 0 - value;
            }
        }
        room[i] = modified;
        source[i] = &room[i];
    }
}

void Saturate(LaneRegister& result) {
    for (Lanes& component : result.components) {
        for (uint32_t lane = 0; lane < kLanes; ++lane) {
            const float value = component.Number(lane);
            // The comparison is false for NaN as well, so NaN becomes 0 like the negative numbers.
            component.Set(lane, value > 0 ? std::min(value, 1.0f) : 0);
        }
    }
}

}  // namespace

// --- stages that can't ----------------------------------------------------------------------------------------------

void StageWork::Emit(LaneMask, uint32_t) {
    throw Refusal{"only a geometry kernel emits vertices"};
}
void StageWork::Cut(LaneMask, uint32_t) {
    throw Refusal{"only a geometry kernel cuts strips"};
}
void StageWork::Interpolate(uint32_t, Place, const LaneRegister&, LaneRegister&) {
    throw Refusal{"only a pixel kernel interpolates attributes"};
}

// --- flow -----------------------------------------------------------------------------------------------------------

ShaderCore::ShaderCore(const Kernel& kernel, StageResources& resources, StageWork& work)
    : kernel_(kernel),
      resources_(resources),
      work_(work),
      temporaries_(kernel.header.temporaries),
      arrays_(kernel.header.arrays),
      inputs_(kernel.header.inputs),
      outputs_(kernel.header.outputs) {}

// Inputs and system values keep their contents, so a caller may fill them before this. Old return
// addresses may stay too: with a depth of 0 none is read before a call has overwritten it.
void ShaderCore::Start(LaneMask lanes, LaneMask writers, uint32_t instruction) {
    for (auto* file : {&temporaries_, &arrays_, &outputs_}) std::ranges::fill(*file, LaneRegister{});
    next_.fill(instruction);
    depth_.fill(0);
    running_ = lanes;
    writers_ = writers;
    waiting_ = discarded_ = 0;
    steps_ = 0;
    constexpr uint32_t kThreadStart = 64;
    // The fixed cost counts once per thread that the lanes make up: with sixteen lanes, threads of
    // 8 cost 128 and threads of 16 cost 64. `threadLanes` therefore has to be set before the
    // start, and not to 0.
    resources_.SpendTime(kThreadStart * kLanes / threadLanes);
}

bool ShaderCore::Run() {
    // `steps_` goes on counting across barriers, so only the difference is charged to this call.
    const uint64_t before = steps_;
    // Lanes that waited at a barrier go on now. The caller should come back only when everyone who
    // shares the barrier has reached it.
    waiting_ = 0;
    while (running_ & ~waiting_) RunTogether(Furthest());
    resources_.SpendTime((steps_ - before) * TicksOfStep());
    return !running_;
}

// Eight lanes a tick. Wide threads start less often, but what has no room in their registers goes through memory.
uint32_t ShaderCore::TicksOfStep() const {
    constexpr uint32_t kLanesOfTick = 8, kRegisters = 1024;
    // For threads of 16 lanes, 64 temporaries just fit, at 2 ticks a step for sixteen lanes; with
    // 65 a step takes 4.
    const bool hasRoom = kernel_.header.temporaries * threadLanes <= kRegisters;
    return kLanes / kLanesOfTick * (hasRoom ? 1 : 2);
}

// The lanes that are furthest behind: deepest in calls, then at the lowest instruction.
ShaderCore::Step ShaderCore::Furthest() const {
    // One pass finds the group and `until`, the next higher instruction where lanes of the same
    // depth stand. With lanes at 7, 3 and 5, the second lane runs from 3 and stops at 5, where it
    // joins the third. Letting those behind catch up is what brings lanes together again after a
    // branch. At least one lane must be able to run.
    uint32_t depth = 0, at = ~0u, until = ~0u;
    LaneMask lanes = 0;
    ForEachBit(running_ & ~waiting_, [&](uint32_t lane) {
        const uint32_t itsDepth = depth_[lane], itsNext = next_[lane];
        if (itsDepth == depth && itsNext == at) {
            lanes |= 1u << lane;
        } else if (itsDepth > depth || (itsDepth == depth && itsNext < at)) {
            // The instruction that was lowest so far becomes the place to meet, but only at the
            // same depth. Lanes in shallower calls can't be joined, so a deeper lane clears the
            // limit.
            until = itsDepth == depth ? at : ~0u;
            depth = itsDepth;
            at = itsNext;
            lanes = 1u << lane;
        } else if (itsDepth == depth) {
            until = std::min(until, itsNext);
        }
    });
    return {lanes, until};
}

void ShaderCore::RunTogether(Step step) {
    constexpr uint64_t kMostSteps = 50'000'000;
    // Lanes of one step share depth and instruction, so the first speaks for all. `next_` stays
    // behind while they run and is brought up to date by `RunFlow` or at the end of the loop.
    uint32_t at = next_[std::countr_zero(step.lanes)];
    for (; at != step.until; ++at) {
        // Jump and call targets are stored unchecked; this is where one outside the code is
        // caught.
        if (at >= kernel_.code.size()) throw Refusal{"a kernel runs past its end"};
        // Counts since `Start`, over all calls of `Run`, so a kernel that loops forever is refused
        // instead of hanging.
        if (++steps_ > kMostSteps) throw Refusal{"a kernel doesn't end"};
        const isa::Instruction& instruction = kernel_.code[at];
        // Relies on the order of `Op`: the flow instructions lie together from `Jump` to
        // `Barrier`, and those before `Jump` only calculate.
        if (instruction.op >= Op::Jump && instruction.op <= Op::Barrier) {
            // After true, the lanes may stand at different instructions or be out of the running,
            // so the group has to be chosen anew.
            if (RunFlow(instruction, step.lanes, at)) return;
        } else {
            Compute(instruction, step.lanes);
        }
    }
    ForEachBit(step.lanes, [&](uint32_t lane) { next_[lane] = at; });
}

// True when the lanes don't simply go on together.
bool ShaderCore::RunFlow(const isa::Instruction& instruction, LaneMask lanes, uint32_t at) {
    const LaneMask taken = Holding(instruction, lanes);
    // When no lane takes it, nothing has changed and `RunTogether` simply goes on with the next
    // instruction.
    if (!taken) return false;
    // First every lane moves on, then the cases below redirect those that take the instruction.
    // Lanes that wait at a barrier thus resume behind it.
    ForEachBit(lanes, [&](uint32_t lane) { next_[lane] = at + 1; });
    switch (instruction.op) {
        case Op::Call:
            ForEachBit(taken, [&](uint32_t lane) {
                // The check comes before the store: a lane at depth 31 fills the last place, and
                // its next nested call is refused.
                if (depth_[lane] == kMostCalls) throw Refusal{"a kernel calls too deep"};
                returns_[lane][depth_[lane]++] = at + 1;
            });
            // From here a call is a jump that has noted where to return.
            [[fallthrough]];
        case Op::Jump:
            ForEachBit(taken, [&](uint32_t lane) { next_[lane] = instruction.target; });
            break;
        case Op::Return:
            ForEachBit(taken, [&](uint32_t lane) {
                // A return outside any call ends the lane, just as `End` does.
                if (depth_[lane])
                    next_[lane] = returns_[lane][--depth_[lane]];
                else
                    running_ &= ~(1u << lane);
            });
            break;
        case Op::End:
            running_ &= ~taken;
            break;
        default:
            // Waiting lanes stay in `running_` but are passed over until the next `Run`. Without
            // this flag the lanes just go on.
            if (instruction.detail & isa::kBarrierGroup) waiting_ |= taken;
            break;
    }
    return true;
}

// Gives the lanes for which the instruction's condition is met. The test looks at the bits of the
// first component alone, so as a float -0 would count as not zero.
LaneMask ShaderCore::Holding(const isa::Instruction& instruction, LaneMask lanes) {
    if (instruction.when == Condition::Always) return lanes;
    LaneRegister room;
    std::array<const Lanes*, 4> test{};
    Read(instruction.from[0], 1, Type::Uint, room, test);
    LaneMask holding = 0;
    ForEachBit(lanes, [&](uint32_t lane) {
        if (((*test[0])[lane] != 0) == (instruction.when == Condition::IfNotZero)) holding |= 1u << lane;
    });
    return holding;
}

// --- instructions ---------------------------------------------------------------------------------------------------

void ShaderCore::Compute(const isa::Instruction& instruction, LaneMask lanes) {
    const uint32_t results = instruction.to[0].components | instruction.to[1].components;
    switch (instruction.op) {
        case Op::Discard:
            // Discarded lanes keep running, since their neighbours in the quad may still need
            // their values for derivatives. The mark takes effect on memory below.
            discarded_ |= Holding(instruction, lanes);
            return;
        case Op::Emit:
            return work_.Emit(lanes, instruction.detail);
        case Op::Cut:
            return work_.Cut(lanes, instruction.detail);
        default:
            break;
    }

    static constexpr Lanes kZeros{};
    // `from` points into these registers or into the core's own, so `room` has to live until the
    // results are calculated.
    std::array<LaneRegister, 4> room;
    SourceLanes from;
    // Operands that are absent, components that aren't needed and fixed registers out of range
    // read as zero through this.
    for (auto& source : from) source.fill(&kZeros);
    const bool calculates = instruction.op < Op::Jump;
    // `NeededComponents` speaks for calculating instructions; for the others all four components
    // are read.
    const uint32_t needed = calculates ? NeededComponents(instruction, results) : 0xF;
    const Type type = isa::SourceType(instruction.op, instruction.type);
    for (size_t i = 0; i < from.size(); ++i)
        if (instruction.from[i]) Read(instruction.from[i], needed, type, room[i], from[i]);

    // Results are gathered here and written last, so an instruction may overwrite its own sources:
    // swapping two components of a register works.
    ResultLanes to;
    if (!Calculate(instruction, from, needed, to) && !RunPixelWork(instruction, lanes, from, to)) {
        // Two masks go along: all lanes of the group, and those whose memory writes count, without
        // helpers and discarded lanes.
        const SurfaceStep step{instruction,
                               lanes,
                               lanes & writers_ & ~discarded_,
                               IndexOf(instruction.surface.entry),
                               IndexOf(instruction.sampler),
                               from,
                               to[0],
                               to[1],
                               shared};
        // Each handler returns false for an instruction that isn't its own. When the last one does
        // too, the kernel is refused.
        if (!ReadTexture(resources_, step) && !ReachMemory(resources_, work_, step))
            throw Refusal{"instruction " + std::to_string(static_cast<int>(instruction.op)) +
                          " of a kernel has no type " + std::to_string(static_cast<int>(type))};
    }
    for (size_t i = 0; i < to.size(); ++i) {
        if (!instruction.to[i]) continue;
        // Covers all lanes and components; `Write` then picks those that the instruction names.
        if (instruction.saturate) Saturate(to[i]);
        Write(instruction.to[i], to[i], lanes);
    }
}

// What only makes sense in quads of 2 x 2 pixels.
bool ShaderCore::RunPixelWork(const isa::Instruction& instruction, LaneMask lanes, const SourceLanes& from,
                              ResultLanes& to) {
    using Place = StageWork::Place;
    switch (instruction.op) {
        case Op::DerivativeX:
        // Four neighbouring lanes form a quad: bit 0 of the lane is x, bit 1 is y. For x, lane 7
        // gets lane 7 minus 6 when fine, and 5 minus 4 when coarse, like its whole quad.
        // Neighbours outside the group count with what their registers hold at this moment.
        case Op::DerivativeY: {
            const bool isX = instruction.op == Op::DerivativeX, isFine = instruction.detail;
            const uint32_t step = isX ? 1 : 2;
            for (uint32_t i = 0; i < 4; ++i) {
                for (uint32_t lane = 0; lane < kLanes; ++lane) {
                    const uint32_t low = isFine ? lane & ~step : lane & ~3u;
                    to[0][i].Set(lane, from[0][i]->Number(low | step) - from[0][i]->Number(low));
                }
            }
            return true;
        }
        case Op::AttributeAtCentroid:
        case Op::AttributeAtSample:
        case Op::AttributeAtOffset: {
            const Place place = instruction.op == Op::AttributeAtCentroid ? Place::Centroid
                                : instruction.op == Op::AttributeAtSample ? Place::Sample
                                                                          : Place::Offset;
            LaneRegister where, attribute{};
            for (uint32_t i = 0; i < 4; ++i) where[i] = *from[1][i];
            const isa::Operand& source = instruction.from[0];
            // The operand names the attribute by its index, not by a value. One attribute serves
            // all lanes, taken from the first lane of the group, and the swizzle is applied
            // afterwards.
            work_.Interpolate(IndexOf(source.index)[std::countr_zero(lanes)], place, where, attribute);
            for (uint32_t i = 0; i < 4; ++i) to[0][i] = attribute[source.Swizzle(i)];
            return true;
        }
        default:
            return false;
    }
}

// --- operands -------------------------------------------------------------------------------------------------------

Lanes ShaderCore::IndexOf(const isa::Index& index) const {
    // The sum wraps, so a register can also count backwards: base 5 plus 0xFFFFFFFF gives 4. It is
    // formed for all lanes, even those not running, so callers check its range before use.
    Lanes result;
    result.Fill(index.base);
    if (!index.IsRelative()) return result;
    const Lanes& added = temporaries_[index.Register()][index.Component()];
    for (uint32_t lane = 0; lane < kLanes; ++lane) result[lane] += added[lane];
    return result;
}

// An empty span tells `Read` to ask `ElementOf` instead, and makes `Write` drop the result.
std::span<LaneRegister> ShaderCore::RegistersOf(File file) {
    switch (file) {
        case File::Temporary:
            return temporaries_;
        case File::Array:
            return arrays_;
        case File::Input:
            return inputs_;
        case File::Output:
            return outputs_;
        case File::System:
            return system_;
        default:
            return {};
    }
}

// Stages other than vertex and pixel take inputs from `vertices`, by vertex and slot, and not from
// `inputs_`.
bool ShaderCore::ReadsVertices(File file) const {
    const isa::Stage stage = kernel_.header.stage;
    return file == File::Input && stage != isa::Stage::Vertex && stage != isa::Stage::Pixel;
}

// One lane's element of a file whose registers aren't its own.
Slot ShaderCore::ElementOf(File file, uint32_t index, uint32_t second, uint32_t lane) const {
    // Literals, vertices and the patch give zeros beyond their ends; push constants and tables are
    // left to `resources_`.
    switch (file) {
        case File::Literal:
            return index < kernel_.literals.size() ? kernel_.literals[index] : Slot{};
        case File::Input:
            return second < vertices[lane].count && index < vertices[lane].slots ? vertices[lane].rows[second][index]
                                                                                 : Slot{};
        // The patch's own slots come first, then those of each point. With 4 patch slots and 3 per
        // point, slot 1 of point 2 is 4 + 2 * 3 + 1 = 11.
        case File::ControlPoint:
            return second < patch.points && index < patch.pointSlots
                       ? patch.slots[patch.patchSlots + second * patch.pointSlots + index]
                       : Slot{};
        case File::Patch:
            return index < patch.patchSlots ? patch.slots[index] : Slot{};
        case File::Push:
            return resources_.PushConstant(index);
        case File::Table:
            return resources_.Constant(second, index);
        default:
            return {};
    }
}

// Points each component of a source to its lanes; those that have to be put together find room.
void ShaderCore::Read(const isa::Operand& operand, uint32_t needed, Type type, LaneRegister& room,
                      std::array<const Lanes*, 4>& source) {
    const std::span<const LaneRegister> registers =
        ReadsVertices(operand.file) ? std::span<LaneRegister>{} : RegistersOf(operand.file);
    const bool isRelative = operand.index.IsRelative() || operand.second.IsRelative();
    if (registers.empty() || isRelative) {
        LaneRegister whole;
        const Lanes index = IndexOf(operand.index), second = IndexOf(operand.second);
        // With fixed indices, a literal or constant is the same for all lanes, so it is fetched
        // once and spread. Vertices differ even then, as each lane has its own.
        const bool differs = isRelative || ReadsVertices(operand.file);
        for (uint32_t lane = 0; lane < (differs ? kLanes : 1); ++lane) {
            if (registers.empty())
                whole.Set(lane, ElementOf(operand.file, index[lane], second[lane], lane));
            else if (index[lane] < registers.size())
                whole.Set(lane, registers[index[lane]].Of(lane));
            else
                whole.Set(lane, {});
        }
        for (uint32_t i = 0; i < 4; ++i) {
            if (!(needed >> i & 1)) continue;
            const Lanes& component = whole[operand.Swizzle(i)];
            if (differs)
                room[i] = component;
            else
                room[i].Fill(component[0]);
            source[i] = &room[i];
        }
    } else if (operand.index.base < registers.size()) {
        // The cheap and common way: no copy, just pointers into the register. If the index is out
        // of range, `source` keeps what the caller put there.
        for (uint32_t i = 0; i < 4; ++i)
            if (needed >> i & 1) source[i] = &registers[operand.index.base][operand.Swizzle(i)];
    }
    if (operand.modifiers != isa::kPlain) Modify(operand.modifiers, needed, type, room, source);
}

void ShaderCore::Write(const isa::Operand& operand, const LaneRegister& result, LaneMask lanes) {
    if (operand.file == File::Patch || operand.file == File::ControlPoint) return WritePatch(operand, result, lanes);

    // Writes beyond the file's registers are dropped, for fixed and relative indices alike.
    const std::span<LaneRegister> registers = RegistersOf(operand.file);
    if (operand.index.IsRelative()) {
        const Lanes index = IndexOf(operand.index);
        // Each lane may hit a different register, so the lanes are written one by one.
        ForEachBit(lanes, [&](uint32_t lane) {
            if (index[lane] >= registers.size()) return;
            for (uint32_t i = 0; i < 4; ++i)
                if (operand.components >> i & 1) registers[index[lane]][i][lane] = result[i][lane];
        });
        return;
    }
    if (operand.index.base >= registers.size()) return;
    LaneRegister& target = registers[operand.index.base];
    for (uint32_t i = 0; i < 4; ++i) {
        if (!(operand.components >> i & 1)) continue;
        // Whole components can be copied only when every lane is in the group. Otherwise the rest
        // must keep their values, as they may be on another branch.
        if (lanes == kAllLanes)
            target[i] = result[i];
        else
            ForEachBit(lanes, [&](uint32_t lane) { target[i][lane] = result[i][lane]; });
    }
}

// All lanes share the patch.
void ShaderCore::WritePatch(const isa::Operand& operand, const LaneRegister& result, LaneMask lanes) {
    // With a relative index the lanes can fill several slots at once. With a fixed one they all
    // write the same slot, and the lane visited last remains.
    const Lanes index = IndexOf(operand.index);
    ForEachBit(lanes, [&](uint32_t lane) {
        if (operand.file != File::Patch || index[lane] >= patch.patchSlots) return;
        for (uint32_t i = 0; i < 4; ++i)
            if (operand.components >> i & 1) patch.slots[index[lane]][i] = result[i][lane];
    });
}

}  // namespace host
