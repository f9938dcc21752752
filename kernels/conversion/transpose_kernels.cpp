#include "kernels/conversion/conversion_table.h"

#include <immintrin.h>

#include <algorithm>
#include <cstring>

namespace velt::VELT_ISA {
namespace {

template <size_t Size> __m128i interleave_low(__m128i a, __m128i b) {
  if constexpr (Size == 1) return _mm_unpacklo_epi8(a, b);
  else if constexpr (Size == 2) return _mm_unpacklo_epi16(a, b);
  else if constexpr (Size == 4) return _mm_unpacklo_epi32(a, b);
  else return _mm_unpacklo_epi64(a, b);
}
template <size_t Size> __m128i interleave_high(__m128i a, __m128i b) {
  if constexpr (Size == 1) return _mm_unpackhi_epi8(a, b);
  else if constexpr (Size == 2) return _mm_unpackhi_epi16(a, b);
  else if constexpr (Size == 4) return _mm_unpackhi_epi32(a, b);
  else return _mm_unpackhi_epi64(a, b);
}

// Strides are in bytes from here on.

// N x N elements, N to a register. Interleaving row i with row i + N / 2 moves one bit of an element's row number
// into its column number; after log2(N) rounds the two have changed places.
template <size_t Size> void turn_square(const std::byte* from, size_t from_stride, std::byte* to, size_t to_stride) {
  constexpr size_t N = 16 / Size;
  __m128i row[N], next[N];
#pragma GCC unroll 16
  for (size_t i = 0; i < N; ++i) row[i] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + i * from_stride));
#pragma GCC unroll 4
  for (size_t round = 1; round < N; round *= 2) {
#pragma GCC unroll 8
    for (size_t i = 0; i < N / 2; ++i) {
      next[2 * i] = interleave_low<Size>(row[i], row[i + N / 2]);
      next[2 * i + 1] = interleave_high<Size>(row[i], row[i + N / 2]);
    }
#pragma GCC unroll 16
    for (size_t i = 0; i < N; ++i) row[i] = next[i];
  }
#pragma GCC unroll 16
  for (size_t i = 0; i < N; ++i) _mm_storeu_si128(reinterpret_cast<__m128i*>(to + i * to_stride), row[i]);
}

// Any size. The last squares of a row and of a column overlap their neighbours and write the same elements again.
template <size_t Size> void turn(size_t width, size_t height, const std::byte* from, size_t from_stride,
                                 std::byte* to, size_t to_stride) {
  constexpr size_t N = 16 / Size;
  if (width < N || height < N) {
    for (size_t x = 0; x < width; ++x)
      for (size_t y = 0; y < height; ++y)
        std::memcpy(to + x * to_stride + y * Size, from + y * from_stride + x * Size, Size);
    return;
  }
  for (size_t j = 0; j < height; j += N) {
    const size_t y = std::min(j, height - N);
    for (size_t i = 0; i < width; i += N) {
      const size_t x = std::min(i, width - N);
      turn_square<Size>(from + y * from_stride + x * Size, from_stride, to + x * to_stride + y * Size, to_stride);
    }
  }
}

// Writes whole cache lines past the caches, and the ends that share a line with somebody else as usual.
void stream(std::byte* to, const std::byte* from, size_t n) {
  const size_t head = std::min(n, -reinterpret_cast<uintptr_t>(to) % 64);
  std::memcpy(to, from, head);
  size_t i = head;
  for (; n - i >= 64; i += 64)
    for (size_t k = 0; k < 64; k += 16)
      _mm_stream_si128(reinterpret_cast<__m128i*>(to + i + k), _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + i + k)));
  std::memcpy(to + i, from + i, n - i);
}

// A large matrix goes through a buffer: blocks one cache line wide and `block_row` bytes of the destination's rows
// high. Each line is read and written once, whole, whatever the strides; written in place, lines a power of two
// apart would drive one another from the cache half finished.
template <size_t Size> void transpose(size_t width, size_t height, const std::byte* source, size_t source_stride,
                                      std::byte* destination, size_t destination_stride, bool streaming) {
  constexpr size_t line = 64, block_row = 256, block_width = line / Size, block_height = block_row / Size;
  source_stride *= Size;
  destination_stride *= Size;
  if (width * height * Size <= 0x4000)
    return turn<Size>(width, height, source, source_stride, destination, destination_stride);
  alignas(64) std::byte turned[block_width * block_row];
  for (size_t y = 0; y < height; y += block_height)
    for (size_t x = 0; x < width; x += block_width) {
      const size_t w = std::min(block_width, width - x), h = std::min(block_height, height - y);
      const std::byte* const from = source + y * source_stride + x * Size;
      std::byte* const to = destination + x * destination_stride + y * Size;
      for (size_t i = 0; i < h; ++i) _mm_prefetch(reinterpret_cast<const char*>(from + i * source_stride + line), _MM_HINT_T0);
      turn<Size>(w, h, from, source_stride, turned, block_row);
      for (size_t i = 0; i < w; ++i) {
        if (streaming) stream(to + i * destination_stride, turned + i * block_row, h * Size);
        else std::memcpy(to + i * destination_stride, turned + i * block_row, h * Size);
      }
    }
  if (streaming) _mm_sfence();
}

}  // namespace

constinit const transpose_table transposes = {{transpose<1>, transpose<2>, transpose<4>, transpose<8>}};

}  // namespace velt::VELT_ISA
