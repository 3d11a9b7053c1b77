// Stream output: vertices that are written to buffers before the rasterizer.
#pragma once

#include "host/gpu/pipeline/vertices.h"

namespace host {

class StreamOutput {
public:
    explicit StreamOutput(GpuContext& gpu);

    void Write(uint32_t stream, const PrimitiveList& primitives);

    // Whether the rasterizer sees a stream, or any.
    bool Renders(uint32_t stream) const;
    bool RendersAny() const;

private:
    struct Declaration {
        uint32_t buffer, slot, mask;
        bool isHole;
    };

    std::vector<Declaration> DeclarationsOf(uint32_t stream) const;
    uint32_t StrideOf(uint32_t buffer) const;
    void WritePrimitive(const PrimitiveList& primitives, uint32_t primitive,
                        const std::vector<Declaration>& declarations) const;

    GpuContext& gpu_;
    const CommandDwords command_;
    const bool isOn_;
};

}  // namespace host
