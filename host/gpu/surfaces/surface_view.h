// A surface as a kernel reaches it through a binding table: level by level, slice by slice, texel by texel.
#pragma once

#include "host/gpu/surfaces/surface_image.h"

#include <memory>
#include <vector>

namespace host {

inline constexpr uint32_t kCubeFaces = 6;

class SurfaceView {
public:
    // States say other things to those who read many levels than to those who write one.
    enum class Use : uint8_t { Sampled, Written };

    // Of a null surface, reads give 0 and writes do nothing.
    SurfaceView() = default;
    SurfaceView(GpuContext& gpu, uint64_t stateAddress, Use use);

    struct Size {
        uint32_t width = 0, height = 0, depth = 0;  // texels; depth slices of a volume, else 1
    };

    bool IsNull() const { return surface_.type == SurfaceType::Null; }
    const Surface& Described() const { return surface_; }
    // Of one of its levels; a null surface has one of size 0.
    const Size& SizeOf(uint32_t level) const { return sizes_[level]; }
    uint32_t Levels() const { return levels_; }
    uint32_t Slices() const { return IsNull() ? 0 : slices_; }  // of an array; cube faces count
    uint32_t Samples() const { return surface_.shape.sampleCount; }
    float MinimumLod() const { return minimumLod_; }

    struct Place {
        int32_t x = 0, y = 0, z = 0;  // z: the slice, or the depth slice of a volume
        uint32_t level = 0;
        uint32_t sample = 0;
    };

    // Zeros outside. Integer formats give integers, all others floats.
    Color Read(const Place& place);
    // Through the format, as a typed write does.
    void Write(const Place& place, const Color& color);

    // The texel as it lies in memory, for atomic work.
    bool Has(const Place& place) const;
    Texel ReadTexel(const Place& place) { return ImageAt(place).Read(place.x, place.y); }
    void WriteTexel(const Place& place, const Texel& texel);

    // A buffer's memory; empty for textures.
    std::span<std::byte> Bytes() const;
    std::span<std::byte> BytesToWrite() const;
    // 16 bytes of it; what lies behind the end is 0.
    Color ConstantAt(uint32_t vector) const;
    // The counter beside a buffer that is appended to; refused when there is none.
    uint32_t& Counter() const;

private:
    SurfaceImage& ImageAt(const Place& place);
    uint32_t SlicesAt(uint32_t level) const;
    Size ComputeSize(uint32_t level) const;
    RenderCache::Bytes AllBytes() const;

    GpuContext* gpu_ = nullptr;
    Use use_ = Use::Sampled;
    Surface surface_{.type = SurfaceType::Null};
    uint32_t firstLevel_ = 0;
    uint32_t levels_ = 0;
    uint32_t firstSlice_ = 0;
    uint32_t slices_ = 0;
    float minimumLod_ = 0;
    uint64_t counter_ = 0;
    std::array<uint8_t, 4> channels_{};  // where the components come from
    bool selectsChannels_ = false;
    std::vector<Size> sizes_ = {Size{}};                 // by level
    std::vector<std::unique_ptr<SurfaceImage>> images_;  // by level and slice

    struct Block {
        const SurfaceImage* image = nullptr;
        int32_t x = 0, y = 0;
        std::array<Color, 16> texels{};
    };
    Block block_;  // the last one that was read of a compressed format
};

}  // namespace host
