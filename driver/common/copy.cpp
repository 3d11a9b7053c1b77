/*
 * Longer copies go in three steps: a head that brings the destination to a 16-byte boundary, whole
 * vectors, and a tail of fewer than 16 bytes. A Copy carries both pointers and the count of bytes
 * left from step to step. Only the destination gets aligned, so vectors are loaded from any
 * address.
 */
#include "driver/common/copy.h"

#include <emmintrin.h>

#include <cstddef>
#include <cstring>

namespace {

constexpr uint32_t kBlockVectors = 8;
constexpr uint32_t kBlock = kBlockVectors * kVectorBytes;
constexpr uint32_t kLargestSmallCopy = 256;  // not worth aligning for
constexpr uint32_t kLargestCachedCopy = 0x80000;

struct Copy {
    std::byte* to;
    const std::byte* from;
    uint32_t bytes;

    void Advance(uint32_t by) {
        to += by;
        from += by;
        bytes -= by;
    }

    // Negating the unsigned address gives the distance up to the next boundary: an address ending
    // in 0x5 needs 11 bytes, an aligned one 0.
    uint32_t ToAlignment() const { return -reinterpret_cast<uintptr_t>(to) % kVectorBytes; }
};

void Store(std::byte* to, __m128i value) {
    _mm_storeu_si128(reinterpret_cast<__m128i*>(to), value);
}
// The address must be a multiple of 16, or the instruction faults.
void StorePastCaches(std::byte* to, __m128i value) {
    _mm_stream_si128(reinterpret_cast<__m128i*>(to), value);
}
__m128i Load(const std::byte* from) {
    return _mm_loadu_si128(reinterpret_cast<const __m128i*>(from));
}

template <auto StoreVector>
void CopyVectors(Copy& copy) {
    for (; copy.bytes >= kBlock; copy.Advance(kBlock)) {
        __m128i block[kBlockVectors];
        for (uint32_t i = 0; i < kBlockVectors; i++) block[i] = Load(copy.from + i * kVectorBytes);
        for (uint32_t i = 0; i < kBlockVectors; i++) StoreVector(copy.to + i * kVectorBytes, block[i]);
    }
    for (; copy.bytes >= kVectorBytes; copy.Advance(kVectorBytes)) StoreVector(copy.to, Load(copy.from));
}

template <uint32_t Size>
void CopyPart(Copy& copy, uint32_t bytes) {
    if (!(bytes & Size)) return;
    std::memcpy(copy.to, copy.from, Size);
    copy.Advance(Size);
}

// Copies fewer bytes than a vector has, as the powers of two that they are made of.
void CopyFew(Copy& copy, uint32_t bytes) {
    // The bits of the count choose the parts: 13 bytes go as 8, 4 and 1. The count comes by value,
    // since each part lowers copy.bytes.
    CopyPart<8>(copy, bytes);
    CopyPart<4>(copy, bytes);
    CopyPart<2>(copy, bytes);
    CopyPart<1>(copy, bytes);
}

// Most constants are so few.
void CopySmall(Copy& copy) {
    const uint32_t vectors = copy.bytes / kVectorBytes;
#pragma GCC unroll 4
    for (uint32_t i = 0; i < vectors; ++i) Store(copy.to + i * kVectorBytes, Load(copy.from + i * kVectorBytes));
    if (copy.bytes % kVectorBytes == 0) return;
    copy.Advance(vectors * kVectorBytes);
    CopyFew(copy, copy.bytes);
}

}  // namespace

void FastMemCopy(void* destination, const void* source, uint32_t bytes) {
    Copy copy{static_cast<std::byte*>(destination), static_cast<const std::byte*>(source), bytes};
    if (bytes <= kLargestSmallCopy) return CopySmall(copy);
    CopyFew(copy, copy.ToAlignment());
    if (copy.bytes > kLargestCachedCopy)
        CopyVectors<StorePastCaches>(copy);
    else
        CopyVectors<Store>(copy);
    CopyFew(copy, copy.bytes);
}

void StreamingCopy(void* destination, const void* source, uint32_t bytes) {
    Copy copy{static_cast<std::byte*>(destination), static_cast<const std::byte*>(source), bytes};
    const uint32_t head = copy.ToAlignment();
    // The masked store loads a whole vector, so the source must have 16 bytes. Shorter copies need
    // no head: CopyVectors stores nothing for them.
    if (bytes >= kVectorBytes && head) {
        const __m128i index = _mm_setr_epi8(0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15);
        // With a head of 5, bytes 0 to 4 are written and the rest of the vector at the destination
        // stays untouched.
        const __m128i wanted = _mm_cmplt_epi8(index, _mm_set1_epi8(static_cast<char>(head)));
        _mm_maskmoveu_si128(Load(copy.from), wanted, reinterpret_cast<char*>(copy.to));
        copy.Advance(head);
    }
    CopyVectors<StorePastCaches>(copy);
    CopyFew(copy, copy.bytes);
}
