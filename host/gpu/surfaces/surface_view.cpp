/*
 * Turns a surface state in GPU memory into reads and writes of texels by level, slice and
 * coordinates. The constructor works out the ranges and sizes. Read and Write then test a place
 * with Has, get the slice's SurfaceImage from ImageAt, which makes it on first use, and convert
 * through the format. Buffers can also be reached as bytes, past the images, so their checks
 * against the render cache are made here.
 */
#include "host/gpu/surfaces/surface_view.h"

#include "host/gpu/surfaces/block_formats.h"

#include <bit>

namespace host {

SurfaceView::SurfaceView(GpuContext& gpu, uint64_t stateAddress, Use use)
    : gpu_(&gpu), use_(use), surface_(ReadSurfaceState(gpu, stateAddress)) {
    if (IsNull()) return;
    const auto state = gpu.Load<std::array<uint32_t, 16>>(stateAddress);
    const bool isBuffer = surface_.type == SurfaceType::Buffer, isVolume = surface_.type == SurfaceType::Texture3D;
    levels_ = slices_ = 1;
    if (use == Use::Written) {
        firstLevel_ = surface_.mip;
        firstSlice_ = surface_.firstSlice;
        slices_ = surface_.sliceCount;
    } else if (!isBuffer) {
        firstLevel_ = surface_.firstMip;
        levels_ = Bits(state[5], 3, 0) + 1;
        firstSlice_ = isVolume ? 0 : surface_.firstSlice;
        // The field holds the count less one, and for cubes it counts cubes: 1 gives (1 + 1) * 6 =
        // 12 slices.
        slices_ = (Bits(state[3], 31, 21) + 1) * (surface_.type == SurfaceType::Cube ? kCubeFaces : 1);
    }
    // Bytes hands out the memory of sampled buffers without asking again, so they are checked
    // here.
    if (isBuffer && use == Use::Sampled) CheckReadable(gpu, AllBytes());
    // The low eight bits are a fraction: 0x280 is 640 / 256 = 2.5. If the view begins at level 1,
    // its own minimum becomes 1.5.
    const float finestMip = static_cast<float>(Bits(state[7], 11, 0)) / 256;  // of the whole texture
    minimumLod_ = std::max(finestMip - static_cast<float>(firstLevel_), 0.0f);
    counter_ = isBuffer ? AddressIn(state, 10) : 0;
    for (int i = 0; i < 4; ++i) {
        // Three bits for each component, from red at bit 25 down to alpha at bit 16. Since 4 to 7
        // pick red to alpha, 4 + i leaves component i in place, and Read skips the selection when
        // all four do so.
        channels_[i] = static_cast<uint8_t>(state[7] >> (25 - 3 * i) & 7);
        selectsChannels_ |= channels_[i] != 4 + i;
    }
    images_.resize(size_t{levels_} * slices_);
    sizes_.resize(levels_);
    // Has to come last, since ComputeSize needs firstLevel_ and slices_.
    for (uint32_t level = 0; level < levels_; ++level) sizes_[level] = ComputeSize(level);
}

uint32_t SurfaceView::SlicesAt(uint32_t level) const {
    // A sampled volume counts its slices at mip 0, and they halve from mip to mip: 32 become 32 >>
    // 3 = 4 at mip 3. A written view takes its count as it stands.
    const bool shrinks = surface_.type == SurfaceType::Texture3D && use_ == Use::Sampled;
    return shrinks ? std::max(slices_ >> (firstLevel_ + level), 1u) : slices_;
}

SurfaceView::Size SurfaceView::ComputeSize(uint32_t level) const {
    const SurfaceShape& shape = surface_.shape;
    const uint32_t mip = firstLevel_ + level;
    const uint32_t depth = surface_.type == SurfaceType::Texture3D ? SlicesAt(level) : 1;
    if (shape.blockWidth == 1) return {MipWidth(shape, mip), MipHeight(shape, mip), depth};
    // The state counts blocks, so that sizes which aren't whole blocks are rounded up.
    const auto texels = [&](uint32_t blocks, uint32_t size) { return std::max(blocks * size >> mip, 1u); };
    return {texels(shape.width, shape.blockWidth), texels(shape.height, shape.blockHeight), depth};
}

SurfaceImage& SurfaceView::ImageAt(const Place& place) {
    // Checks no bounds, so callers must have asked Has before.
    std::unique_ptr<SurfaceImage>& image = images_[size_t{place.level} * slices_ + place.z];
    if (!image) {
        // The constructor asks the render cache, so a refusal comes with the first texel touched
        // in a slice, and slices that nobody touches are never asked about.
        image = std::make_unique<SurfaceImage>(
            *gpu_, surface_, firstLevel_ + place.level, firstSlice_ + static_cast<uint32_t>(place.z),
            use_ == Use::Sampled ? SurfaceImage::Use::Sampled : SurfaceImage::Use::Stored);
    }
    return *image;
}

bool SurfaceView::Has(const Place& place) const {
    if (IsNull() || place.level >= levels_ || place.sample >= Samples()) return false;
    const Size& size = SizeOf(place.level);
    // The casts make negative coordinates huge, so that one comparison catches both sides: -1
    // becomes 4294967295.
    return static_cast<uint32_t>(place.x) < size.width && static_cast<uint32_t>(place.y) < size.height &&
           static_cast<uint32_t>(place.z) < SlicesAt(place.level);
}

Color SurfaceView::Read(const Place& place) {
    if (!Has(place)) return {};
    const SurfaceImage& image = ImageAt(place);
    Color color;
    const auto blockWidth = static_cast<int32_t>(surface_.shape.blockWidth);
    const auto blockHeight = static_cast<int32_t>(surface_.shape.blockHeight);
    if (blockWidth > 1) {
        const int32_t x = place.x / blockWidth, y = place.y / blockHeight;
        // A block decodes to all its texels at once, so the last one is kept for its neighbours.
        // With blocks of 4 x 4, texel (6, 9) is in block (1, 2), at 9 % 4 * 4 + 6 % 4 = 6.
        if (block_.image != &image || block_.x != x || block_.y != y)
            block_ = {&image, x, y, DecodeBlock(*surface_.format, image.Read(x, y))};
        color = block_.texels[place.y % blockHeight * blockWidth + place.x % blockWidth];
    } else {
        color = DecodeTexel(*surface_.format, image.Read(place.x, place.y, place.sample));
    }
    if (!selectsChannels_) return color;

    constexpr uint8_t kOne = 1, kRed = 4;
    const bool isInteger = surface_.format->encoding == Encoding::Uint || surface_.format->encoding == Encoding::Sint;
    // Colours carry raw bits, so the constant 1 must be an integer or a float as the format has
    // it.
    const uint32_t one = isInteger ? 1 : std::bit_cast<uint32_t>(1.0f);
    Color selected;
    for (int i = 0; i < 4; ++i)
        selected[i] = channels_[i] >= kRed ? color[channels_[i] - kRed] : channels_[i] == kOne ? one : 0;
    return selected;
}

void SurfaceView::Write(const Place& place, const Color& color) {
    if (Has(place)) WriteTexel(place, EncodeTexel(*surface_.format, color));
}

void SurfaceView::WriteTexel(const Place& place, const Texel& texel) {
    ImageAt(place).Write(place.x, place.y, place.sample, texel);
}

RenderCache::Bytes SurfaceView::AllBytes() const {
    // For buffers, rowPitch is the length in bytes.
    return {surface_.address, surface_.address + surface_.shape.rowPitch};
}

std::span<std::byte> SurfaceView::BytesToWrite() const {
    // Textures are noted when ImageAt makes their images.
    if (surface_.type == SurfaceType::Buffer) gpu_->renderCache.Note(RenderCache::Writer::Kernel, AllBytes());
    return Bytes();
}

std::span<std::byte> SurfaceView::Bytes() const {
    if (surface_.type != SurfaceType::Buffer) return {};
    if (use_ == Use::Written) CheckStored(*gpu_, AllBytes());
    return gpu_->At(surface_.address, surface_.shape.rowPitch);
}

Color SurfaceView::ConstantAt(uint32_t vector) const {
    const std::span<const std::byte> bytes = Bytes();
    const uint64_t at = uint64_t{vector} * sizeof(Color);
    Color constant{};
    // Of a buffer of 40 bytes, vector 2 gets bytes 32 to 39, and its other half stays 0. A null
    // surface has no bytes and gives only zeros.
    if (at < bytes.size())
        std::memcpy(constant.data(), &bytes[static_cast<size_t>(at)],
                    std::min<uint64_t>(sizeof constant, bytes.size() - at));
    return constant;
}

uint32_t& SurfaceView::Counter() const {
    if (!counter_) throw Refusal{"a kernel appends to a buffer without a counter"};
    // The reference leads into GPU memory itself, so what the caller changes is changed there.
    return *reinterpret_cast<uint32_t*>(gpu_->At(counter_, 4).data());
}

}  // namespace host
