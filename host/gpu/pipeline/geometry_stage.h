// The geometry stage: a kernel that makes other primitives out of each one.
#pragma once

#include "host/gpu/cores/stage_resources.h"
#include "host/gpu/pipeline/vertices.h"

namespace host {

inline constexpr uint32_t kStreams = 4;

class GeometryStage final : private StageWork {
public:
    explicit GeometryStage(GpuContext& gpu);

    struct Stream {
        VertexRows vertices;
        PrimitiveList list;
    };
    std::array<Stream, kStreams> Run(const PrimitiveList& primitives);

    // Of what it makes.
    uint32_t Topology() const;

private:
    // What a lane has emitted to a stream.
    struct Emitted {
        std::vector<Slot> slots;
        std::vector<uint32_t> order;
    };

    void RunLanes(const PrimitiveList& primitives, uint32_t first, uint32_t lanes);
    void Emit(LaneMask lanes, uint32_t stream) override;
    void Cut(LaneMask lanes, uint32_t stream) override;

    GpuContext& gpu_;
    const CommandDwords command_;
    const Kernel kernel_;
    StageResources resources_;
    ShaderCore core_;
    const uint32_t instances_;
    const uint32_t firstSlot_;

    std::array<std::array<Emitted, kStreams>, kLanes> emitted_;
    std::array<uint32_t, kLanes> vertexCount_{};
    std::array<Emitted, kStreams> all_;
};

}  // namespace host
