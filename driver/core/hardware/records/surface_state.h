// RENDER_SURFACE_STATE: what the GPU knows of a surface that a binding table names. Resources and views keep one ready
// and patch it, so it is its 16 dwords, and every field is a row of the table below.
#pragma once

#include "driver/core/hardware/commands/encoding.h"
#include "driver/core/hardware/surface_format.h"

namespace CORE {

// Where a field lies. It holds (value - less) / unit.
struct SurfaceField {
    uint32_t dword, high, low;
    uint32_t less = 0;
    uint32_t unit = 1;
};

namespace surface {
// clang-format off
inline constexpr SurfaceField kType               {0, 31, 29};  // SurfaceType
inline constexpr SurfaceField kArray              {0, 28, 28};
inline constexpr SurfaceField kVerticalAlignment  {0, 17, 16};
inline constexpr SurfaceField kHorizontalAlignment{0, 15, 14};
inline constexpr SurfaceField kTileMode           {0, 13, 12};
inline constexpr SurfaceField kCubeFaces          {0,  5,  0};  // one bit each
inline constexpr SurfaceField kBit31              {1, 31, 31};  // Kin11: 1, but on some adapters 0 for 8- and 16-bit formats
inline constexpr SurfaceField kMemoryControl      {1, 30, 24};
inline constexpr SurfaceField kSliceRows          {1, 14,  0, 0, 4};  // between slices
inline constexpr SurfaceField kHeight             {2, 29, 16, 1};  // in blocks of a compressed format, as the width
inline constexpr SurfaceField kWidth              {2, 13,  0, 1};
inline constexpr SurfaceField kDepth              {3, 31, 21, 1};  // of a volume; else slices from the first one on
inline constexpr SurfaceField kPitch              {3, 17,  0, 1};  // of a buffer: bytes of an element
inline constexpr SurfaceField kFirstSlice         {4, 28, 18};
inline constexpr SurfaceField kTargetExtent       {4, 17,  7, 1};  // slices that may be rendered to
inline constexpr SurfaceField kSampleCode         {4,  5,  3};  // SampleCode
inline constexpr SurfaceField kXOffset            {5, 31, 25, 0, 4};  // where the surface begins in its first tile
inline constexpr SurfaceField kYOffset            {5, 23, 21, 0, 4};
inline constexpr SurfaceField kTiledResourceMode  {5, 19, 18};
inline constexpr SurfaceField kMipTailStart       {5, 11,  8};  // 15: no mip tail
inline constexpr SurfaceField kFirstLevel         {5,  7,  4};  // when sampled
inline constexpr SurfaceField kLevel              {5,  3,  0};  // when rendered to; when sampled, levels after the first
inline constexpr SurfaceField kAuxiliarySliceRows {6, 30, 16, 0, 4};
inline constexpr SurfaceField kAuxiliaryPitch     {6, ByFamily(11, 12), 3, 128, 128};
inline constexpr SurfaceField kAuxiliaryMode      {6,  2,  0};  // AuxiliaryMode
inline constexpr SurfaceField kRedFrom            {7, 27, 25};  // ChannelSource
inline constexpr SurfaceField kGreenFrom          {7, 24, 22};
inline constexpr SurfaceField kBlueFrom           {7, 21, 19};
inline constexpr SurfaceField kAlphaFrom          {7, 18, 16};
inline constexpr SurfaceField kMinimumLod         {7, 11,  0};  // in 1/256 levels
// clang-format on
}  // namespace surface

enum class ChannelSource : uint8_t { Zero = 0, One = 1, Red = 4, Green = 5, Blue = 6, Alpha = 7 };
enum class AuxiliaryMode : uint8_t { None = 0, FastClear = 1, HierarchicalDepth = 3, ColorCompression = 5 };

struct SurfaceState {
    // As it stands it is the null surface: reads give 0, writes go nowhere.
    std::array<uint32_t, 16> dwords = {0xE31D4000, 0, 0, 0, 0, 0, 0, 0x09770000};

    constexpr const std::array<uint32_t, 16>& Dwords() const { return dwords; }
    friend constexpr bool operator==(const SurfaceState&, const SurfaceState&) = default;

    template <SurfaceField Field>
    constexpr uint32_t Get() const {
        return GetBits<Field.high, Field.low>(dwords[Field.dword]) * Field.unit + Field.less;
    }
    template <SurfaceField Field, class Value>
    constexpr void Set(Value value) {
        SetBits<Field.high, Field.low>(dwords[Field.dword], (static_cast<uint32_t>(value) - Field.less) / Field.unit);
    }

    template <SurfaceField... Fields>
    constexpr void Take(const SurfaceState& other) {
        (Set<Fields>(other.Get<Fields>()), ...);
    }

    // Formats have 13 bits, in two places.
    constexpr SurfaceFormat Format() const {
        return SurfaceFormat(GetBits<27, 27>(dwords[0]) << 12 | GetBits<26, 18>(dwords[0]));
    }
    constexpr void SetFormat(SurfaceFormat format) {
        SetBits<26, 18>(dwords[0], format);
        SetBits<27, 27>(dwords[0], static_cast<uint32_t>(format) >> 12);
    }

    // Elements of a buffer, spread over the fields for width, height and depth.
    constexpr uint32_t EntryCount() const {
        return (GetBits<13, 0>(dwords[2]) | GetBits<29, 16>(dwords[2]) << 7 | (dwords[3] & kFieldMask<31, 21>)) + 1;
    }
    constexpr void SetEntryCount(uint32_t count) {
        const uint32_t last = count - 1;
        SetBits<13, 0>(dwords[2], last & 0x7F);
        SetBits<29, 16>(dwords[2], last >> 7);
        SetBits<31, 21>(dwords[3], GetBits<ByFamily(31, 30), 21>(last));
    }

    constexpr GpuAddress Address() const { return Qword(8) & kAddressMask; }
    constexpr void SetAddress(GpuAddress address) { SetQword(8, EncodeAddress(address)); }
    static constexpr uint64_t EncodeAddress(GpuAddress address) {
        const bool signExtend = kFamily == Family::Kin9 && address >> 47 & 1;
        return signExtend ? address | ~kAddressMask : address;
    }

    // The auxiliary surface, or the hidden counter of an unordered-access view. Other fields share its lowest bits.
    constexpr GpuAddress AuxiliaryAddress() const { return Qword(10) & kAddressMask & ~GpuAddress{0xFFF}; }
    constexpr void SetAuxiliaryAddress(GpuAddress address) {
        SetQword(10, (address & ~GpuAddress{0xFFF}) | (dwords[10] & 0xFFF));
    }

    constexpr void SetClearColor(const std::array<uint32_t, 4>& color) {
        for (uint32_t i = 0; i < color.size(); ++i) dwords[12 + i] = color[i];
    }

    // How a texture lies in its memory, and how the GPU caches it.
    constexpr void TakeMemoryFrom(const SurfaceState& other) {
        Take<surface::kMemoryControl, surface::kTileMode, surface::kVerticalAlignment, surface::kHorizontalAlignment,
             surface::kPitch, surface::kSliceRows, surface::kTiledResourceMode, surface::kMipTailStart>(other);
    }

    // Everything about the auxiliary surface and its clear colour.
    constexpr void TakeAuxiliaryFrom(const SurfaceState& other) {
        dwords[6] = other.dwords[6];
        for (uint32_t i = 10; i < dwords.size(); ++i) dwords[i] = other.dwords[i];
    }

    // Without elements it stays the null surface.
    constexpr void MakeBuffer(SurfaceFormat format, uint32_t elementBytes, uint32_t elements) {
        if (elements == 0) return;
        Set<surface::kType>(SurfaceType::Buffer);
        SetFormat(format);
        Set<surface::kPitch>(elementBytes);
        SetEntryCount(elements);
    }

private:
    static constexpr GpuAddress kAddressMask = 0xFFFF'FFFF'FFFF;

    constexpr uint64_t Qword(uint32_t at) const { return uint64_t{dwords[at + 1]} << 32 | dwords[at]; }
    constexpr void SetQword(uint32_t at, uint64_t value) {
        dwords[at] = LowHalf(value);
        dwords[at + 1] = HighHalf(value);
    }
};
static_assert(sizeof(SurfaceState) == 64);
static_assert(Encodes(SurfaceState{}, 0xE31D4000, 0, 0, 0, 0, 0, 0, 0x09770000, 0, 0, 0, 0, 0, 0, 0, 0));

// A target that takes no writes but has the size of the bound depth surface.
constexpr SurfaceState NullTarget(uint32_t width, uint32_t height) {
    SurfaceState state;
    state.SetFormat(SurfaceFormat::R32_FLOAT);
    state.Set<surface::kWidth>(width);
    state.Set<surface::kHeight>(height);
    return state;
}
static_assert(NullTarget(64, 32).dwords[0] == 0xE3614000 && NullTarget(64, 32).dwords[2] == 0x001F003F);

// Constants and other data that shaders read from a buffer: 16 bytes at a time on Kin9, as raw bytes on Kin11.
constexpr SurfaceState DataBuffer(uint32_t bytes, uint8_t memoryControl) {
    constexpr uint32_t kElementBytes = ByFamily(16, 1);
    SurfaceState state;
    state.Set<surface::kMemoryControl>(memoryControl);
    state.MakeBuffer(ByFamily(SurfaceFormat::R32G32B32A32_FLOAT, SurfaceFormat::Raw), kElementBytes,
                     static_cast<uint32_t>((uint64_t{bytes} + kElementBytes - 1) / kElementBytes));
    return state;
}
static_assert(Encodes(DataBuffer(64, 0x2), ByFamily(0x80014000, 0x87FD4000), 0x02000000, ByFamily(3, 63),
                      ByFamily(15, 0), 0, 0, 0, 0x09770000, 0, 0, 0, 0, 0, 0, 0, 0));

}  // namespace CORE
