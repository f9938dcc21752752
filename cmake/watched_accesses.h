// Makes sanitizers check masked, partial and non-temporal memory accesses, which they don't instrument. Sanitizer
// builds include this file before all others. It replaces the intrinsics by macros that first read the last byte of
// each accessed element. Intrinsics that aren't listed here aren't checked.
#pragma once

#include <immintrin.h>

// Returns the pointer unchanged, so a call can stand where an intrinsic expects its address. Bit i
// of the mask stands for element i, and the byte read is i * size + size - 1. The read is volatile
// because its result is dropped, and the compiler could otherwise remove it. A mask of 0 reads
// nothing, so the pointer may then be invalid.
template <int size> inline auto touched(auto* data, unsigned long long mask) {
  // Each round clears the lowest set bit. With size 4 and mask 0b101, the bits found are 0 and 2,
  // so bytes 3 and 11 are read.
  for (; mask; mask &= mask - 1)
    (void)reinterpret_cast<const volatile char*>(data)[__builtin_ctzll(mask) * size + size - 1];
  return data;
}

// The preprocessor doesn't expand a macro's name again within its own expansion, so the inner call
// reaches the real intrinsic. The mask 1 stands for a single element.
#define _mm_loadu_si16(data) _mm_loadu_si16(touched<2>(data, 1))
#define _mm_loadu_si32(data) _mm_loadu_si32(touched<4>(data, 1))
#define _mm_loadu_si64(data) _mm_loadu_si64(touched<8>(data, 1))
#define _mm_maskz_loadu_epi8(mask, data) _mm_maskz_loadu_epi8(mask, touched<1>(data, mask))
#define _mm_maskz_loadu_epi16(mask, data) _mm_maskz_loadu_epi16(mask, touched<2>(data, mask))
#define _mm_maskz_loadu_ps(mask, data) _mm_maskz_loadu_ps(mask, touched<4>(data, mask))
// This mask is a vector, whose sign bits choose the elements. The cast keeps the bits, and
// movemask gathers the signs into an integer.
#define _mm256_maskload_ps(data, mask) _mm256_maskload_ps(touched<4>(data, _mm256_movemask_ps((__m256)(mask))), mask)
#define _mm256_maskz_loadu_epi8(mask, data) _mm256_maskz_loadu_epi8(mask, touched<1>(data, mask))
#define _mm256_maskz_loadu_epi16(mask, data) _mm256_maskz_loadu_epi16(mask, touched<2>(data, mask))
#define _mm256_maskz_loadu_epi32(mask, data) _mm256_maskz_loadu_epi32(mask, touched<4>(data, mask))
#define _mm512_maskz_loadu_epi8(mask, data) _mm512_maskz_loadu_epi8(mask, touched<1>(data, mask))
#define _mm512_maskz_loadu_epi16(mask, data) _mm512_maskz_loadu_epi16(mask, touched<2>(data, mask))
#define _mm512_maskz_loadu_epi32(mask, data) _mm512_maskz_loadu_epi32(mask, touched<4>(data, mask))
#define _mm512_maskz_loadu_epi64(mask, data) _mm512_maskz_loadu_epi64(mask, touched<8>(data, mask))
#define _mm512_maskz_loadu_ps(mask, data) _mm512_maskz_loadu_ps(mask, touched<4>(data, mask))
#define _mm512_mask_loadu_ps(others, mask, data) _mm512_mask_loadu_ps(others, mask, touched<4>(data, mask))

// The variable arguments keep a value whole if its text has commas outside parentheses.
#define _mm256_maskstore_ps(data, mask, ...) \
  _mm256_maskstore_ps(touched<4>(data, _mm256_movemask_ps((__m256)(mask))), mask, __VA_ARGS__)
#define _mm_mask_storeu_epi8(data, mask, ...) _mm_mask_storeu_epi8(touched<1>(data, mask), mask, __VA_ARGS__)
#define _mm_mask_storeu_epi16(data, mask, ...) _mm_mask_storeu_epi16(touched<2>(data, mask), mask, __VA_ARGS__)
#define _mm256_mask_storeu_epi16(data, mask, ...) _mm256_mask_storeu_epi16(touched<2>(data, mask), mask, __VA_ARGS__)
#define _mm256_mask_storeu_epi32(data, mask, ...) _mm256_mask_storeu_epi32(touched<4>(data, mask), mask, __VA_ARGS__)
#define _mm512_mask_storeu_epi16(data, mask, ...) _mm512_mask_storeu_epi16(touched<2>(data, mask), mask, __VA_ARGS__)
#define _mm512_mask_storeu_epi32(data, mask, ...) _mm512_mask_storeu_epi32(touched<4>(data, mask), mask, __VA_ARGS__)
#define _mm512_mask_storeu_epi64(data, mask, ...) _mm512_mask_storeu_epi64(touched<8>(data, mask), mask, __VA_ARGS__)
#define _mm512_mask_storeu_ps(data, mask, ...) _mm512_mask_storeu_ps(touched<4>(data, mask), mask, __VA_ARGS__)

// A streaming store writes the whole register, so it counts as one element of 16, 32 or 64 bytes.
#define _mm_stream_si128(data, value) _mm_stream_si128(touched<16>(data, 1), value)
#define _mm256_stream_si256(data, value) _mm256_stream_si256(touched<32>(data, 1), value)
#define _mm512_stream_si512(data, value) _mm512_stream_si512(touched<64>(data, 1), value)
