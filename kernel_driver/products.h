// The products that these GPUs are in, by the numbers that the kernel driver gives them (kProductFamily), and in what
// some differ from all others.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <initializer_list>

struct ProductRange {
    uint32_t first, last;
    constexpr ProductRange(uint32_t one) : ProductRange(one, one) {}
    constexpr ProductRange(uint32_t from, uint32_t to) : first(from), last(to) {}
};

class Products {
public:
    constexpr Products(std::initializer_list<ProductRange> ranges) { std::ranges::copy(ranges, ranges_.begin()); }

    constexpr bool Has(uint32_t product) const {
        return std::ranges::any_of(
            ranges_, [&](const ProductRange& range) { return range.first <= product && product <= range.last; });
    }

private:
    static constexpr ProductRange kNone{1, 0};
    std::array<ProductRange, 5> ranges_{kNone, kNone, kNone, kNone, kNone};
};

namespace products {

inline constexpr Products kAll{{0, UINT32_MAX}};

// --- generations ---------------------------------------------------------------------------------------------------

inline constexpr Products kKin9{{18, 25}};
inline constexpr Products kKin11{{29, 32}};
inline constexpr Products kDiscrete{1210, 1250, 1270};  // with memory of their own

// --- what is in their hardware -------------------------------------------------------------------------------------

inline constexpr Products kClearVolumesFast{{19, 20}};  // of Kin9, by their auxiliary surfaces
inline constexpr Products kDivideL3Twice{24};           // of Kin9: by a second register, too
inline constexpr Products kShadeByLists{{33, UINT32_MAX}};

// --- what was found to be worth it on them -------------------------------------------------------------------------

inline constexpr Products kHoldCopies{{18, 20}, 26};          // copies to and from staging resources wait for a reader
inline constexpr Products kKeepPixelPrograms{23};             // none are made for the constants of a pixel shader,
inline constexpr Products kGainNothingFromConstants{18, 23};  // nor more than usual where a game would gain from it
inline constexpr Products kNeverSleepForQueries{1210};
inline constexpr Products kTestStencilEarly{{19, 20}};  // before pixel shaders that gain from it
inline constexpr Products kTestStencilEarlyInOneVariant{18};

// --- for which there are companions --------------------------------------------------------------------------------

inline constexpr Products kHaveDisplayProcessing{{18, 20}, 26, 29};
inline constexpr Products kServeTools{{18, 20}, 26, 29, 33, 1250};  // that are attached to the driver

static_assert(kKin9.Has(20) && !kKin9.Has(26));

}  // namespace products
