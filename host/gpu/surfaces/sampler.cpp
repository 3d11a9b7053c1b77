/*
 * Answers texture lookups in software, following a sampler record. A caller decodes the record
 * into a Sampler, has FootprintOf turn gradients into a level of detail and a number of samples,
 * and passes both to SampleTexture. From there a lookup runs through PlaceOf, which settles cube
 * face and slice, then FilterMips, FilterLevel and TexelReader, which resolves addresses outside
 * the level. Mixture joins the results at three depths: texels, mips and anisotropic samples.
 * GatherTexels needs no footprint and reads its four texels from level 0.
 */
#include "host/gpu/surfaces/sampler.h"

#include <bit>
#include <cmath>

namespace host {
namespace {

using Numbers = std::array<float, 4>;

// Codes without a name here end in the default case of AddressedTexel and clamp.
enum AddressMode : uint8_t { kWrap = 0, kMirror = 1, kClamp = 2, kBorder = 4, kMirrorOnce = 5 };

constexpr int32_t kOutside = -1;  // where the border colour stands

int32_t Modulo(int32_t value, int32_t size) {
    // The remainder takes the sign of the value: -1 % 4 is -1, which becomes 3.
    const int32_t rest = value % size;
    return rest < 0 ? rest + size : rest;
}

int32_t AddressedTexel(uint8_t mode, int32_t texel, int32_t size) {
    if (texel >= 0 && texel < size) return texel;
    switch (mode) {
        case kWrap:
            return Modulo(texel, size);
        case kMirror: {
            // A period is the texture and its mirror image. With size 4, texel 5 is reflected to
            // 2, and texel -1 has place 7 and becomes 0.
            const int32_t place = Modulo(texel, 2 * size);
            return place < size ? place : 2 * size - 1 - place;
        }
        case kBorder:
            return kOutside;
        case kMirrorOnce:
            // One reflection about zero, then the last texel repeats: with size 4, -2 becomes 1
            // and -10 becomes 3.
            return std::min(texel < 0 ? -texel - 1 : texel, size - 1);
        default:
            return std::clamp(texel, 0, size - 1);
    }
}

bool Compare(uint32_t function, float reference, float texel) {
    // The reference is the left operand. Codes not listed, 0 among them, fail every comparison.
    switch (function) {  // by the codes of sampler records
        case 1:
            return true;
        case 2:
            return reference <= texel;
        case 3:
            return reference != texel;
        case 4:
            return reference < texel;
        case 5:
            return reference >= texel;
        case 6:
            return reference == texel;
        case 7:
            return reference > texel;
        default:
            return false;
    }
}

// A direction's cube face, and where on it.
struct FacePoint {
    uint32_t face;
    float u, v;
};

// Where a direction meets the plane of a face.
FacePoint ProjectOn(uint32_t face, const std::array<float, 3>& direction) {
    const auto [x, y, z] = direction;
    const auto point = [&](float s, float t, float distance) {
        // Dividing by the distance gives -1 to 1 on the face, which is moved to 0 to 1. A
        // direction that doesn't point towards the plane has no such point and gets the middle,
        // which also avoids a division by zero.
        return distance > 0 ? FacePoint{face, (s / distance + 1) / 2, (t / distance + 1) / 2}
                            : FacePoint{face, 0.5f, 0.5f};
    };
    switch (face) {
        case 0:
            return point(-z, -y, x);
        case 1:
            return point(z, -y, -x);
        case 2:
            return point(x, z, y);
        case 3:
            return point(x, -z, -y);
        case 4:
            return point(x, -y, z);
        default:
            return point(-x, -y, -z);
    }
}

FacePoint FacePointOf(const std::array<float, 3>& direction) {
    const auto [x, y, z] = direction;
    const float ax = std::fabs(x), ay = std::fabs(y), az = std::fabs(z);
    // The longest axis picks the face and its sign the even or odd one; ties go to x, then y. So
    // (1, 1, 0) is on face 0 and (0, -2, 1) on face 3.
    const uint32_t face = ax >= ay && ax >= az ? x < 0 : ay >= az ? 2 + (y < 0) : 4 + (z < 0);
    return ProjectOn(face, direction);
}

// A direction through a point of a face's plane, which may lie beside the face.
std::array<float, 3> DirectionOf(uint32_t face, float u, float v) {
    // The inverse of ProjectOn: u of 0.75 is 0.5 on the plane, and projecting the direction on the
    // same face gives 0.75 again.
    const float s = 2 * u - 1, t = 2 * v - 1;
    switch (face) {
        case 0:
            return {1, -t, -s};
        case 1:
            return {-1, -t, s};
        case 2:
            return {s, 1, t};
        case 3:
            return {s, -1, -t};
        case 4:
            return {s, -t, 1};
        default:
            return {-s, -t, -1};
    }
}

std::array<float, 3> ChangeOnFace(const TextureLookup& lookup, const std::array<float, 3>& change) {
    const auto [x, y, z, index] = lookup.at;
    const FacePoint here = FacePointOf({x, y, z});
    // Both ends are projected on the same face, even if the second lies beyond its edge;
    // coordinates of two different faces couldn't be subtracted.
    const FacePoint there = ProjectOn(here.face, {x + change[0], y + change[1], z + change[2]});
    return {there.u - here.u, there.v - here.v, 0};
}

// Where the texture itself is sampled: the cube's face and the array's index have become a slice.
struct SampledPoint {
    Numbers at{};  // normalised
    uint32_t slice = 0;
};

SampledPoint PlaceOf(const SurfaceView& texture, const TextureLookup& lookup) {
    SampledPoint place{lookup.at};
    // For a cube array, 12 slices are 2 cubes, so the last index is 1. The inner maximum keeps the
    // subtraction from wrapping when there are fewer slices than faces.
    const uint32_t last = std::max(texture.Slices() / (lookup.isCube ? kCubeFaces : 1), 1u) - 1;
    if (lookup.isArray) {
        // The index follows the coordinates: component 2 for a 2D array, 3 for a cube array.
        const float index = std::nearbyint(lookup.at[lookup.isCube ? 3 : lookup.dimensions]);
        // A negative or NaN index fails the test and gives slice 0. Taking the minimum as a float
        // keeps the conversion in range.
        place.slice = index > 0 ? static_cast<uint32_t>(std::min(index, static_cast<float>(last))) : 0;
    }
    if (lookup.isCube) {
        const FacePoint point = FacePointOf({lookup.at[0], lookup.at[1], lookup.at[2]});
        place.at = {point.u, point.v};
        // Cube 1 and face 2 make slice 8.
        place.slice = place.slice * kCubeFaces + point.face;
    }
    return place;
}

// Reads single texels of a level, at addresses that may lie outside.
class TexelReader {
public:
    TexelReader(const Sampler& sampler, SurfaceView& texture, const TextureLookup& lookup, uint32_t level)
        : sampler_(sampler), texture_(texture), lookup_(lookup), level_(level), size_(texture.SizeOf(level)) {}

    float Extent(uint32_t dimension) const { return static_cast<float>(Texels(dimension)); }

    Numbers operator()(const std::array<int32_t, 3>& texel, uint32_t slice) const {
        const Color color = Read(texel, slice);
        Numbers numbers;
        for (int i = 0; i < 4; ++i) numbers[i] = std::bit_cast<float>(color[i]);
        // The comparison happens before any filter, so linear filtering mixes ones and zeros into
        // the share of texels that pass.
        if (lookup_.compares) numbers.fill(Compare(sampler_.comparison, lookup_.reference, numbers[0]));
        return numbers;
    }

    Color Read(const std::array<int32_t, 3>& texel, uint32_t slice) const {
        if (lookup_.isCube) return ReadFace(texel[0], texel[1], slice);
        // With three dimensions the loop below replaces z by the depth coordinate; with fewer it
        // remains the slice.
        SurfaceView::Place place{.z = static_cast<int32_t>(slice), .level = level_};
        for (uint32_t i = 0; i < lookup_.dimensions; ++i) {
            const int32_t addressed = AddressedTexel(sampler_.addressModes[i], texel[i], Texels(i));
            // One coordinate outside is enough for the border colour, and the texture isn't read.
            if (addressed == kOutside) return sampler_.border;
            (i == 0 ? place.x : i == 1 ? place.y : place.z) = addressed;
        }
        return texture_.Read(place);
    }

private:
    int32_t Texels(uint32_t dimension) const {
        return static_cast<int32_t>(dimension == 0 ? size_.width : dimension == 1 ? size_.height : size_.depth);
    }

    // Filters reach across the edges of a cube.
    Color ReadFace(int32_t x, int32_t y, uint32_t slice) const {
        // Faces are square, so the width serves for both directions.
        const int32_t size = Texels(0);
        uint32_t face = slice % kCubeFaces;
        const uint32_t cube = slice - face;
        if (x < 0 || y < 0 || x >= size || y >= size) {
            const auto centre = [&](int32_t texel) {
                return (static_cast<float>(texel) + 0.5f) / static_cast<float>(size);
            };
            // The texel's centre is carried over the edge as a direction. With size 4, texel (-1,
            // 1) of face 0 has u -0.125 and v 0.375; its direction (1, 0.25, 1.25) meets face 4 at
            // (0.9, 0.4), which is texel (3, 1).
            const FacePoint beyond = FacePointOf(DirectionOf(face, centre(x), centre(y)));
            face = beyond.face;
            x = static_cast<int32_t>(beyond.u * static_cast<float>(size));
            y = static_cast<int32_t>(beyond.v * static_cast<float>(size));
        }
        // A point exactly on the far edge has coordinate 1 and would give texel `size`. This
        // happens diagonally beyond a corner, as for (-1, -1).
        const auto inside = [&](int32_t texel) { return std::clamp(texel, 0, size - 1); };
        return texture_.Read({inside(x), inside(y), static_cast<int32_t>(cube + face), level_});
    }

    const Sampler& sampler_;
    SurfaceView& texture_;
    const TextureLookup& lookup_;
    const uint32_t level_;
    const SurfaceView::Size size_;
};

// The hardware weighs in steps of 1/256.
float InSteps(float weight) {
    // Weights aren't negative, so adding a half and truncating rounds to the nearest step. A
    // fraction of 0.999 becomes a full 1.
    return static_cast<float>(static_cast<int32_t>(weight * 256 + 0.5f)) / 256;
}

// Far outside, a coordinate has no texel any more.
float Sane(float coordinate) {
    constexpr float kFarthest = 1 << 24;
    // The limit leaves room in int32_t for the offset that is added later, and NaN, which a clamp
    // would pass on, becomes 0.
    return std::isnan(coordinate) ? 0 : std::clamp(coordinate, -kFarthest, kFarthest);
}

// Mixes texels by weight, or takes the least or greatest of those that have any.
class Mixture {
public:
    explicit Mixture(Reduction reduction) : reduction_(reduction) {}

    void Add(const Numbers& texel, float weight) {
        // Least and greatest ignore how large a weight is, so a texel without any has to be
        // dropped here.
        if (weight <= 0) return;
        for (int i = 0; i < 4; ++i) {
            if (reduction_ == Reduction::Minimum || reduction_ == Reduction::Maximum) {
                // The first texel replaces the initial zeros, which would otherwise take part in
                // the comparison. Each component is chosen by itself, so the result may combine
                // several texels.
                const bool replaces = isEmpty_ || (reduction_ == Reduction::Minimum) == (texel[i] < sum_[i]);
                if (replaces) sum_[i] = texel[i];
            } else {
                sum_[i] += texel[i] * weight;
            }
        }
        isEmpty_ = false;
    }
    const Numbers& Result() const { return sum_; }

private:
    const Reduction reduction_;
    Numbers sum_{};
    bool isEmpty_ = true;
};

Numbers FilterLevel(const Sampler& sampler, SurfaceView& texture, const TextureLookup& lookup,
                    const SampledPoint& place, uint32_t level, bool isLinear) {
    const TexelReader read(sampler, texture, lookup, level);
    std::array<int32_t, 3> first{};
    std::array<float, 3> fraction{};
    for (uint32_t i = 0; i < lookup.dimensions; ++i) {
        // Texel centres lie at halves. At 0.5 of 4 texels, linear filtering gets 1.5 and mixes
        // texels 1 and 2 equally, while nearest takes texel 2.
        const float texel = Sane(place.at[i] * read.Extent(i)) - (isLinear ? 0.5f : 0);
        const float whole = std::floor(texel);
        fraction[i] = isLinear ? InSteps(texel - whole) : 0;
        // The offset comes before the address mode is applied, so a texel that it pushes outside
        // is wrapped or clamped like others.
        first[i] = static_cast<int32_t>(whole) + lookup.offset[i];
    }
    if (!isLinear) return read(first, place.slice);

    Mixture mixture(sampler.reduction);
    // Bit i of the corner chooses the next texel in dimension i: in 2D, corner 2 is the neighbour
    // in y, weighted by (1 - fraction[0]) * fraction[1].
    for (uint32_t corner = 0; corner < 1u << lookup.dimensions; ++corner) {
        float weight = 1;
        std::array<int32_t, 3> texel = first;
        for (uint32_t i = 0; i < lookup.dimensions; ++i) {
            const bool isNext = corner >> i & 1;
            texel[i] += isNext;
            weight *= isNext ? fraction[i] : 1 - fraction[i];
        }
        if (weight > 0) mixture.Add(read(texel, place.slice), weight);
    }
    return mixture.Result();
}

Numbers FilterMips(const Sampler& sampler, SurfaceView& texture, const TextureLookup& lookup, const SampledPoint& place,
                   float lod, bool isLinear) {
    constexpr uint32_t kNoMips = 0, kNearestMip = 1;
    const uint32_t last = texture.Levels() - 1;
    // Truncates, and holds the level between 0 and the last one.
    const auto level = [&](float of) { return std::min(static_cast<uint32_t>(std::max(of, 0.0f)), last); };
    // Without a mip filter level 0 is read, whatever the level of detail.
    if (sampler.mipFilter == kNoMips) return FilterLevel(sampler, texture, lookup, place, 0, isLinear);
    if (sampler.mipFilter == kNearestMip)
        return FilterLevel(sampler, texture, lookup, place, level(lod + 0.5f), isLinear);

    const uint32_t low = level(lod);
    // A level of detail of 2.25 mixes level 2 by 0.75 and level 3 by 0.25.
    const float fraction = InSteps(std::max(lod, 0.0f) - static_cast<float>(low));
    const Numbers larger = FilterLevel(sampler, texture, lookup, place, low, isLinear);
    // The last level has no smaller one to mix with, so it stands alone.
    if (fraction <= 0 || low == last) return larger;
    Mixture mixture(sampler.reduction);
    mixture.Add(larger, 1 - fraction);
    mixture.Add(FilterLevel(sampler, texture, lookup, place, low + 1, isLinear), fraction);
    return mixture.Result();
}

}  // namespace

Sampler::Sampler(const GpuContext& gpu, uint64_t recordAddress) {
    const auto record = gpu.Load<std::array<uint32_t, 4>>(recordAddress);
    constexpr uint32_t kLinear = 1, kAnisotropic = 2, kReduces = 1 << 9;
    // Levels of detail have eight fraction bits: 384 is 1.5.
    const auto lod = [](uint32_t fixed) { return static_cast<float>(fixed) / 256; };
    const uint32_t minify = Bits(record[0], 16, 14), magnify = Bits(record[0], 19, 17);
    disabled = Bits(record[0], 31, 31);
    isAnisotropic = minify == kAnisotropic || magnify == kAnisotropic;
    minifiesLinearly = minify == kLinear || minify == kAnisotropic;
    magnifiesLinearly = magnify == kLinear || magnify == kAnisotropic;
    mipFilter = Bits(record[0], 21, 20);
    // The bias is signed and 13 bits wide. Shifting it to the top and back spreads its sign:
    // 0x1F00 becomes -256, a bias of -1.
    lodBias = static_cast<float>(static_cast<int32_t>(Bits(record[0], 13, 1) << 19) >> 19) / 256;
    minimumLod = lod(Bits(record[1], 31, 20));
    maximumLod = lod(Bits(record[1], 19, 8));
    comparison = Bits(record[1], 3, 1);
    // Three bits for each dimension, with x in the highest place: bits 8 to 6, then 5 to 3, then 2
    // to 0.
    for (int i = 0; i < 3; ++i) addressModes[i] = record[3] >> (6 - 3 * i) & 7;
    if (record[3] & kReduces) reduction = static_cast<Reduction>(Bits(record[3], 23, 22));
    // Field values 0 to 7 stand for 2 to 16 samples.
    if (isAnisotropic) mostAnisotropy = (Bits(record[3], 21, 19) + 1) * 2;
    const bool hasBorder = std::ranges::find(addressModes, kBorder) != addressModes.end();
    // The pointer is an offset into the dynamic state and is followed only if some address mode
    // can show the border.
    if (hasBorder) border = gpu.Load<Color>(gpu.dynamicState + (record[2] & 0x00FFFFC0));
}

Footprint FootprintOf(const Sampler& sampler, const SurfaceView& texture, const TextureLookup& lookup,
                      const Gradients& gradients) {
    if (texture.IsNull()) return {};
    const auto [width, height, depth] = texture.SizeOf(0);
    const std::array<float, 3> size = {static_cast<float>(width), static_cast<float>(height),
                                       static_cast<float>(depth)};
    const auto length = [&](const std::array<float, 3>& change) {
        float sum = 0;
        // Changes are normalised, so multiplying by the size of level 0 measures them in its
        // texels.
        for (uint32_t i = 0; i < lookup.dimensions; ++i) sum += change[i] * size[i] * change[i] * size[i];
        return std::sqrt(sum);
    };
    if (lookup.isCube) {
        // A cube's change is taken on its face and gets no anisotropic samples.
        const float lod =
            std::log2(std::max(length(ChangeOnFace(lookup, gradients.x)), length(ChangeOnFace(lookup, gradients.y))));
        return {.lod = lod};
    }
    const float x = length(gradients.x), y = length(gradients.y);
    const float longer = std::max(x, y), shorter = std::min(x, y);
    Footprint footprint;
    if (sampler.isAnisotropic && longer > 0) {
        const auto most = static_cast<float>(sampler.mostAnisotropy);
        // Enough samples to cover the longer side in steps of the shorter: 8 by 2 texels with a
        // limit of 16 takes 4. Comparing products first avoids dividing by a shorter side of 0,
        // which gets the limit.
        footprint.samples = std::ceil(shorter * most > longer ? longer / shorter : most);
        footprint.along = x > y ? gradients.x : gradients.y;
    }
    // In that example each sample covers 2 texels, so the level is 1. Without any change the
    // logarithm is minus infinity, which counts as magnified and is lifted by ClampedLod.
    footprint.lod = std::log2(longer / footprint.samples);
    return footprint;
}

float ClampedLod(const Sampler& sampler, const SurfaceView& texture, const TextureLookup& lookup, float lod) {
    const float least = std::max({sampler.minimumLod, texture.MinimumLod(), lookup.minimumLod});
    const float most = std::min(sampler.maximumLod, static_cast<float>(texture.Levels() - 1));
    // If the limits cross, the upper one wins: a least of 5 and a most of 3 give 3.
    return std::isnan(lod) ? least : std::min(std::max(lod, least), std::max(most, 0.0f));
}

Color SampleTexture(const Sampler& sampler, SurfaceView& texture, const TextureLookup& lookup,
                    const Footprint& footprint) {
    if (texture.IsNull() || sampler.disabled) return {};
    // Decided before the clamp, so a minimum level doesn't turn magnification into minification.
    const bool isMagnified = footprint.lod <= 0;
    const bool isLinear = isMagnified ? sampler.magnifiesLinearly : sampler.minifiesLinearly;
    const float lod = ClampedLod(sampler, texture, lookup, footprint.lod);
    const Encoding encoding = texture.Described().format->encoding;
    // Integer texels can't be mixed as floats, so one is read at the truncated level and its bits
    // are returned unchanged.
    if (encoding == Encoding::Uint || encoding == Encoding::Sint) {
        const SampledPoint place = PlaceOf(texture, lookup);
        const TexelReader read(sampler, texture, lookup, static_cast<uint32_t>(lod));
        std::array<int32_t, 3> texel{};
        for (uint32_t i = 0; i < lookup.dimensions; ++i)
            texel[i] = static_cast<int32_t>(std::floor(Sane(place.at[i] * read.Extent(i)))) + lookup.offset[i];
        return read.Read(texel, place.slice);
    }

    const auto samples = static_cast<uint32_t>(footprint.samples);
    Mixture mixture(sampler.reduction);
    for (uint32_t i = 0; i < samples; ++i) {
        TextureLookup moved = lookup;
        // Samples are spread evenly around the middle of the footprint: four lie at -0.375,
        // -0.125, 0.125 and 0.375 of its length.
        const float step = (static_cast<float>(i) + 0.5f) / footprint.samples - 0.5f;
        if (samples > 1)
            for (uint32_t d = 0; d < 3; ++d) moved.at[d] += footprint.along[d] * step;
        // The place is found anew for each sample, since a moved cube direction may land on
        // another face.
        mixture.Add(FilterMips(sampler, texture, moved, PlaceOf(texture, moved), lod, isLinear), 1 / footprint.samples);
    }
    Color color;
    for (int i = 0; i < 4; ++i) color[i] = std::bit_cast<uint32_t>(mixture.Result()[i]);
    return color;
}

Color GatherTexels(const Sampler& sampler, SurfaceView& texture, const TextureLookup& lookup, uint32_t component) {
    if (texture.IsNull() || sampler.disabled) return {};
    const SampledPoint place = PlaceOf(texture, lookup);
    const TexelReader read(sampler, texture, lookup, 0);
    std::array<int32_t, 3> first{};
    // Subtracting the half finds the same 2 x 2 texels that linear filtering would weigh.
    for (uint32_t i = 0; i < 2; ++i)
        first[i] = static_cast<int32_t>(std::floor(Sane(place.at[i] * read.Extent(i)) - 0.5f)) + lookup.offset[i];
    const auto at = [&](int x, int y) {
        const std::array<int32_t, 3> texel = {first[0] + x, first[1] + y, 0};
        // Comparisons yield 1 or 0 as float bits; otherwise the component's bits pass untouched,
        // which keeps integer formats intact.
        return lookup.compares ? std::bit_cast<uint32_t>(read(texel, place.slice)[0])
                               : read.Read(texel, place.slice)[component];
    };
    // The order starts at the texel with the lower x and higher y, and goes round to the first
    // one.
    return {at(0, 1), at(1, 1), at(1, 0), at(0, 0)};
}

}  // namespace host
