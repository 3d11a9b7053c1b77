// A shader core: runs a kernel on up to sixteen lanes.
#pragma once

#include "host/gpu/cores/arithmetic.h"
#include "host/gpu/cores/kernel.h"

#include <vector>

namespace host {

class StageResources;

using Slot = std::array<uint32_t, 4>;

// What a kernel reads of the primitive or patch that a lane works on.
struct InputVertices {
    const Slot* const* rows = nullptr;  // of each vertex, from the slot on that the stage's command names
    uint32_t count = 0;
    uint32_t slots = 0;  // of each
};

// A patch that hull kernels write and domain kernels read, in the layout of the instruction set.
struct PatchRow {
    Slot* slots = nullptr;
    uint32_t patchSlots = 0;  // before the control points
    uint32_t pointSlots = 0;  // of each
    uint32_t points = 0;
};

// What only some stages can do.
class StageWork {
public:
    enum class Place : uint8_t { Centroid, Sample, Offset };

    virtual ~StageWork() = default;

    // Geometry kernels.
    virtual void Emit(LaneMask lanes, uint32_t stream);
    virtual void Cut(LaneMask lanes, uint32_t stream);
    // Pixel kernels. `where`: the sample's number, or the offset in sixteenths of a pixel.
    virtual void Interpolate(uint32_t attribute, Place place, const LaneRegister& where, LaneRegister& result);
    virtual uint32_t TargetSamples() const { return 1; }
};

class ShaderCore {
public:
    ShaderCore(const Kernel& kernel, StageResources& resources, StageWork& work);

    // All registers become zero. Of the lanes, only `writers` change memory: the others help their quads.
    void Start(LaneMask lanes, LaneMask writers, uint32_t instruction = 0);

    // Runs until every lane has ended, or all that are left wait at a barrier. True when they have ended.
    bool Run();

    LaneRegister& Input(uint32_t slot) { return inputs_[slot]; }
    LaneRegister& Output(uint32_t slot) { return outputs_[slot]; }
    LaneRegister& System(isa::SystemValue value) { return system_[static_cast<size_t>(value)]; }
    std::array<InputVertices, kLanes> vertices;
    PatchRow patch;
    std::span<std::byte> shared;  // of the thread group
    uint32_t threadLanes = 8;     // of the threads that it plays, for the time that they take

    LaneMask Discarded() const { return discarded_; }
    const isa::KernelHeader& Header() const { return kernel_.header; }

private:
    static constexpr uint32_t kMostCalls = 32;

    struct Step {
        LaneMask lanes;
        uint32_t until;  // where other lanes wait
    };

    uint32_t TicksOfStep() const;
    Step Furthest() const;
    void RunTogether(Step step);
    bool RunFlow(const isa::Instruction& instruction, LaneMask lanes, uint32_t at);
    LaneMask Holding(const isa::Instruction& instruction, LaneMask lanes);

    void Compute(const isa::Instruction& instruction, LaneMask lanes);
    bool RunPixelWork(const isa::Instruction& instruction, LaneMask lanes, const SourceLanes& from, ResultLanes& to);

    Lanes IndexOf(const isa::Index& index) const;
    std::span<LaneRegister> RegistersOf(isa::File file);
    bool ReadsVertices(isa::File file) const;
    Slot ElementOf(isa::File file, uint32_t index, uint32_t second, uint32_t lane) const;
    void Read(const isa::Operand& operand, uint32_t needed, isa::Type type, LaneRegister& room,
              std::array<const Lanes*, 4>& source);
    void Write(const isa::Operand& operand, const LaneRegister& result, LaneMask lanes);
    void WritePatch(const isa::Operand& operand, const LaneRegister& result, LaneMask lanes);

    const Kernel& kernel_;
    StageResources& resources_;
    StageWork& work_;

    std::vector<LaneRegister> temporaries_, arrays_, inputs_, outputs_;
    std::array<LaneRegister, static_cast<size_t>(isa::SystemValue::Count)> system_{};

    std::array<uint32_t, kLanes> next_{};   // instruction
    std::array<uint32_t, kLanes> depth_{};  // of calls
    std::array<std::array<uint32_t, kMostCalls>, kLanes> returns_{};
    LaneMask running_ = 0, waiting_ = 0, writers_ = 0, discarded_ = 0;
    uint64_t steps_ = 0;
};

}  // namespace host
