#include "kernels/conversion/conversion_table.h"
#include "kernels/simd/cache_line.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace velt::VELT_ISA {
namespace {

constexpr size_t cache_line = cache_line_size;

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

// In this file, all strides are in bytes.

// Transposes N x N elements in N registers. Each round interleaves row i with row i + N / 2, which moves one bit of
// each element's row index to its column index. After log2(N) rounds, row and column indices are exchanged.
template <size_t Size>
void transpose_register_block(const std::byte* source, size_t source_stride, std::byte* destination,
                              size_t destination_stride) {
  constexpr size_t N = 16 / Size;
  __m128i rows[N], interleaved[N];
#pragma GCC unroll 16
  for (size_t i = 0; i < N; ++i)
    rows[i] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(source + i * source_stride));
#pragma GCC unroll 16
  for (size_t round = 1; round < N; round *= 2) {
#pragma GCC unroll 16
    for (size_t i = 0; i < N / 2; ++i) {
      interleaved[2 * i] = interleave_low<Size>(rows[i], rows[i + N / 2]);
      interleaved[2 * i + 1] = interleave_high<Size>(rows[i], rows[i + N / 2]);
    }
#pragma GCC unroll 16
    for (size_t i = 0; i < N; ++i) rows[i] = interleaved[i];
  }
#pragma GCC unroll 16
  for (size_t i = 0; i < N; ++i)
    _mm_storeu_si128(reinterpret_cast<__m128i*>(destination + i * destination_stride), rows[i]);
}

// Transposes 8 x 8 elements of 4 bytes each.
void transpose_8x8_floats(const std::byte* source, size_t source_stride, std::byte* destination,
                          size_t destination_stride) {
  lanes rows[8];
#pragma GCC unroll 8
  for (size_t i = 0; i < 8; ++i) rows[i] = lanes::load(reinterpret_cast<const float*>(source + i * source_stride));
  transpose(rows);
#pragma GCC unroll 8
  for (size_t i = 0; i < 8; ++i) rows[i].store(reinterpret_cast<float*>(destination + i * destination_stride));
}

struct no_prefetch { void operator()(size_t, size_t) const {} };

// Transposes a matrix in blocks of N x N elements, in registers. Calls prefetch_rows(y, N) before the N source rows
// from y on. The last blocks of a row or column overlap the previous ones, and write some elements twice.
template <size_t Size, size_t N = 16 / Size, class F = no_prefetch>
void transpose_in_register_blocks(size_t width, size_t height, const std::byte* source, size_t source_stride,
                                  std::byte* destination, size_t destination_stride, F prefetch_rows = {}) {
  if constexpr (Size == 4 && N == 4)
    if (width >= 8 && height >= 8)
      return transpose_in_register_blocks<4, 8>(width, height, source, source_stride, destination, destination_stride,
                                                prefetch_rows);
  if (width < N || height < N) {
    for (size_t x = 0; x < width; ++x)
      for (size_t y = 0; y < height; ++y)
        std::memcpy(destination + x * destination_stride + y * Size, source + y * source_stride + x * Size, Size);
    return;
  }
  for (size_t j = 0; j < height; j += N) {
    const size_t y = std::min(j, height - N);
    prefetch_rows(y, N);
    const std::byte* rows = source + y * source_stride;
    size_t stride = source_stride;
    // If the stride is a power of two, all sixteen rows map to the same L1 cache set, which can't hold a line of each.
    // So the lines are copied to a buffer first.
    alignas(cache_line) std::byte packed_rows[Size == 1 ? N * cache_line : 1];
    if (Size == 1 && width == cache_line) {
      for (size_t i = 0; i < N; ++i) std::memcpy(packed_rows + i * cache_line, rows + i * source_stride, cache_line);
      rows = packed_rows;
      stride = cache_line;
    }
    for (size_t i = 0; i < width; i += N) {
      const size_t x = std::min(i, width - N);
      if constexpr (Size * N == 32)
        transpose_8x8_floats(rows + x * Size, stride, destination + x * destination_stride + y * Size,
                             destination_stride);
      else
        transpose_register_block<Size>(rows + x * Size, stride, destination + x * destination_stride + y * Size,
                                       destination_stride);
    }
  }
}

// Writes a part of a row with non-temporal stores, which need whole cache lines. Bytes that don't fill a line are kept
// in `pending_line` until the next part of the row arrives. The first and the last line of the row may contain other
// data, so they are written with normal stores.
void stream_row_part(std::byte* destination, const std::byte* source, size_t n, std::byte* pending_line, bool is_first,
                     bool is_last) {
  const size_t pending_bytes = reinterpret_cast<uintptr_t>(destination) % cache_line;
  if (pending_bytes != 0) {
    const size_t head = std::min(n, cache_line - pending_bytes);
    if (is_first) {
      std::memcpy(destination, source, head);
    } else {
      std::memcpy(pending_line + pending_bytes, source, head);
      if (pending_bytes + head == cache_line) stream_cache_line(destination - pending_bytes, pending_line);
      else std::memcpy(destination - pending_bytes, pending_line, pending_bytes + head);
    }
    destination += head, source += head, n -= head;
  }
  for (; n >= cache_line; n -= cache_line, destination += cache_line, source += cache_line)
    stream_cache_line(destination, source);
  if (n != 0) std::memcpy(is_last ? destination : pending_line, source, n);
}

// Transposes a large matrix in blocks, through a buffer. A block is as wide as a source cache line, and fills
// `block_row_bytes` bytes of each destination row, so each cache line is read and written only once.
// - Without the buffer, destination lines whose stride is a power of two would evict each other before they are
//   complete.
// - Blocks follow the source rows for only `strip_width` columns, so that the TLB covers the destination rows.
template <size_t Size, bool Streaming>
void transpose_through_buffer(size_t width, size_t height, const std::byte* source, size_t source_stride,
                              std::byte* destination, size_t destination_stride) {
  constexpr size_t block_row_bytes = 256, block_width = cache_line / Size, block_height = block_row_bytes / Size,
                   strip_width = 512;
  // Each row is prefetched this number of rows before it is used.
  constexpr size_t prefetch_distance = std::min<size_t>(Size == 1 ? 64 : 128, block_height);
  constexpr size_t buffer_stride = block_row_bytes + cache_line;
  alignas(cache_line) std::byte buffer[block_width * buffer_stride];
  alignas(cache_line) std::byte pending_lines[Streaming ? strip_width : 1][cache_line];
  for (size_t strip = 0; strip < width; strip += strip_width)
    for (size_t y = 0; y < height; y += block_height)
      for (size_t x = strip; x < std::min(width, strip + strip_width); x += block_width) {
        const size_t w = std::min(block_width, width - x), h = std::min(block_height, height - y);
        const std::byte* const source_block = source + y * source_stride + x * Size;
        // The lambda is always inlined, because the compiler drops calls of functions that only prefetch.
        transpose_in_register_blocks<Size>(
            w, h, source_block, source_stride, buffer,
            buffer_stride, [&](size_t row, size_t rows) __attribute__((always_inline)) {
              // Prefetches the cache line with the last byte of the row of this block. If blocks aren't aligned, the
              // line before that was already read for the previous block.
              const std::byte* address = source_block + (row + prefetch_distance) * source_stride + cache_line - 1;
              if (row + prefetch_distance >= h) address += cache_line - h * source_stride;
              for (size_t i = 0; i < rows; ++i)
                _mm_prefetch(reinterpret_cast<const char*>(address + i * source_stride), _MM_HINT_T1);
            });
        std::byte* destination_row = destination + x * destination_stride + y * Size;
        for (size_t i = 0; i < w; ++i, destination_row += destination_stride) {
          const std::byte* const row = buffer + i * buffer_stride;
          if constexpr (Streaming)
            stream_row_part(destination_row, row, h * Size, pending_lines[x + i - strip], y == 0, y + h == height);
          else if (h == block_height) std::memcpy(destination_row, row, block_row_bytes);
          else std::memcpy(destination_row, row, h * Size);
        }
      }
  if constexpr (Streaming) _mm_sfence();
}

// --- Transposes of two to four channels, such as the colours of pixels -----------------------------------------------

// Shuffle masks that convert Count registers of pixels (a b c a b c ...) to Count registers of channels (a a a ..., b b
// b ...), or back if `ToPixels`. A mask byte of 0x80 gives 0.
template <size_t Size, size_t Count, bool ToPixels> struct channel_shuffle_masks {
  alignas(16) uint8_t mask[Count][Count][16];      // [target register][source register]
  constexpr channel_shuffle_masks() : mask{} {
    for (auto& target : mask)
      for (auto& source : target)
        for (uint8_t& byte : source) byte = 0x80;
    for (size_t pixel = 0; pixel < 16 / Size; ++pixel)
      for (size_t channel = 0; channel < Count; ++channel)
        for (size_t b = 0; b < Size; ++b) {
          const size_t pixel_byte = (pixel * Count + channel) * Size + b, channel_byte = pixel * Size + b;
          if (ToPixels) mask[pixel_byte / 16][channel][pixel_byte % 16] = static_cast<uint8_t>(channel_byte);
          else mask[channel][pixel_byte / 16][channel_byte] = static_cast<uint8_t>(pixel_byte % 16);
        }
  }
};

#ifdef __AVX512BW__
inline __m512i permute_pair(std::integral_constant<size_t, 2>, __m512i a, __m512i indices, __m512i b) {
  return _mm512_permutex2var_epi16(a, indices, b);
}
inline __m512i permute_pair(std::integral_constant<size_t, 4>, __m512i a, __m512i indices, __m512i b) {
  return _mm512_permutex2var_epi32(a, indices, b);
}

// Permutation indices that collect the elements of a target register from all source registers. Step j selects each
// element from the result of the previous step, or from source register j.
template <size_t Size, size_t Count, bool ToPixels> struct channel_permutation {
  static constexpr size_t block_length = cache_line / Size;
  alignas(cache_line) std::conditional_t<Size == 2, uint16_t, uint32_t>   // [target register][source register - 1]
      index[Count][Count - 1][block_length];
  constexpr channel_permutation() : index{} {
    for (size_t target = 0; target < Count; ++target)
      for (size_t i = 0; i < block_length; ++i) {
        const size_t pixel_element = ToPixels ? target * block_length + i : i * Count + target;
        const size_t source_register = ToPixels ? pixel_element % Count : pixel_element / block_length,
                     source_element = ToPixels ? pixel_element / Count : pixel_element % block_length;
        for (size_t source = 1; source < Count; ++source)
          index[target][source - 1][i] = static_cast<uint16_t>(source_register == source ? block_length + source_element
                                                               : source == 1 && source_register == 0 ? source_element
                                                                                                     : i);
      }
  }
};

// Converts pixels to channels, or back, with AVX-512. n must be at least the number of elements in a register.
// `streaming` requires that each destination row begins with a cache line.
template <size_t Size, size_t Count, bool ToPixels>
void transpose_channels_avx512(size_t n, const std::byte* source, std::byte* destination, size_t channel_stride,
                               bool streaming) {
  static constexpr channel_permutation<Size, Count, ToPixels> indices;
  constexpr size_t block_length = indices.block_length;
  const auto byte_offset = [=](bool is_pixels, size_t i, size_t k) {
    return is_pixels ? i * Count * Size + k * cache_line : i * Size + k * channel_stride;
  };
  for (size_t first = 0; first < n; first += block_length) {
    const size_t i = std::min(first, n - block_length);
    __m512i in[Count];
    for (size_t k = 0; k < Count; ++k) in[k] = _mm512_loadu_si512(source + byte_offset(!ToPixels, i, k));
    for (size_t k = 0; k < Count; ++k) {
      __m512i out = in[0];
      for (size_t j = 1; j < Count; ++j)
        out = permute_pair(std::integral_constant<size_t, Size>(), out, _mm512_load_si512(indices.index[k][j - 1]),
                           in[j]);
      std::byte* const address = destination + byte_offset(ToPixels, i, k);
      if (streaming && i == first) _mm512_stream_si512(reinterpret_cast<__m512i*>(address), out);
      else _mm512_storeu_si512(address, out);
    }
  }
  if (streaming) _mm_sfence();
}
#endif

// Converts n packed pixels to one row of n elements for each channel, or back if `ToPixels`. n must be at least the
// number of elements in a register.
template <size_t Size, size_t Count, bool ToPixels>
void transpose_channels(size_t n, const std::byte* source, std::byte* destination, size_t channel_stride,
                        [[maybe_unused]] bool streaming) {
#ifdef __AVX512BW__
  if constexpr (Size != 1)
    if (n >= cache_line / Size) {
      const bool are_rows_line_aligned =
          (reinterpret_cast<uintptr_t>(destination) | (ToPixels ? 0 : channel_stride)) % cache_line == 0;
      return transpose_channels_avx512<Size, Count, ToPixels>(n, source, destination, channel_stride,
                                                              streaming && are_rows_line_aligned);
    }
#endif
  static constexpr channel_shuffle_masks<Size, Count, ToPixels> masks;
  constexpr size_t block_length = 16 / Size;
  const auto pixel_offset = [](size_t i, size_t k) { return i * Count * Size + k * 16; };
  const auto channel_offset = [=](size_t i, size_t k) { return i * Size + k * channel_stride; };
  for (size_t first = 0; first < n; first += block_length) {
    const size_t i = std::min(first, n - block_length);
    __m128i in[Count];
    for (size_t k = 0; k < Count; ++k)
      in[k] = _mm_loadu_si128(
          reinterpret_cast<const __m128i*>(source + (ToPixels ? channel_offset(i, k) : pixel_offset(i, k))));
    for (size_t k = 0; k < Count; ++k) {
      __m128i out = _mm_setzero_si128();
      for (size_t j = 0; j < Count; ++j)
        out = _mm_or_si128(
            out, _mm_shuffle_epi8(in[j], _mm_load_si128(reinterpret_cast<const __m128i*>(masks.mask[k][j]))));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(destination + (ToPixels ? pixel_offset(i, k) : channel_offset(i, k))),
                       out);
    }
  }
}

template <size_t Size, bool ToPixels>
void transpose_channels(size_t count, size_t n, const std::byte* source, std::byte* destination, size_t channel_stride,
                        bool streaming) {
  if (count == 2) transpose_channels<Size, 2, ToPixels>(n, source, destination, channel_stride, streaming);
  else if (count == 3) transpose_channels<Size, 3, ToPixels>(n, source, destination, channel_stride, streaming);
  else transpose_channels<Size, 4, ToPixels>(n, source, destination, channel_stride, streaming);
}

// Transposes without a buffer, in strips whose destination lines fit into L1. The lines must not evict each other (see
// `has_cache_conflicts`). The destination stride is 0 if an output repeats one element. The function is aligned to a
// cache line, because its short loops for 2-byte elements took up to 1.4 times as long otherwise.
template <size_t Size> [[gnu::aligned(64)]]
void transpose_strips(size_t width, size_t height, const std::byte* source, size_t source_stride,
                      std::byte* destination, size_t destination_stride) {
  constexpr size_t max_strip_bytes = 0x4000, elements_per_line = cache_line / Size;
  const size_t strip =
      std::min(width, std::max(elements_per_line, max_strip_bytes / std::max(destination_stride, Size) /
                                                      elements_per_line * elements_per_line));
  for (size_t first = 0; first < width; first += strip) {
    const size_t x = std::min(first, width - strip);
    transpose_in_register_blocks<Size>(strip, height, source + x * Size, source_stride,
                                       destination + x * destination_stride, destination_stride);
  }
}

// Whether the destination rows would evict each other's cache lines from L1 before the lines are complete. This happens
// if too many rows begin at nearly the same offset within 4 KB, since their lines map to the same cache sets. Rows of
// 1023 floats are an example.
template <size_t Size> bool has_cache_conflicts(size_t width, size_t stride) {
  constexpr size_t cache_ways = 12, elements_per_line = cache_line / Size;
  if constexpr (elements_per_line < cache_ways) return false;
  uint32_t sections = 0;                         // bit k is set if a row begins in the k-th 256 bytes of a 4 KB page
  const size_t rows = std::min(width, elements_per_line);
  for (size_t i = 0; i < rows; ++i) sections |= 1u << (i * stride + 128) / 256 % 16;
  return rows >= cache_ways * static_cast<size_t>(std::popcount(sections));
}

template <size_t Size> void transpose(size_t width, size_t height, const std::byte* source, size_t source_stride,
                                      std::byte* destination, size_t destination_stride, bool streaming) {
  source_stride *= Size;
  destination_stride *= Size;
  if constexpr (Size <= 4) {
    constexpr size_t max_channels = Size == 4 ? 3 : 4;   // four channels of 4 bytes are transposed as register blocks
                                                         // instead
    if (width >= 2 && width <= max_channels && source_stride == width * Size && height >= 16 / Size)
      return transpose_channels<Size, false>(width, height, source, destination, destination_stride, streaming);
    if (height >= 2 && height <= max_channels && destination_stride == height * Size && width >= 16 / Size)
      return transpose_channels<Size, true>(height, width, source, destination, source_stride, streaming);
  }
  if (streaming)
    transpose_through_buffer<Size, true>(width, height, source, source_stride, destination, destination_stride);
  else if ((width * height * Size > 0x4000 && (Size == 1 || (destination_stride % 512 == 0 && width > 8) ||
                                               has_cache_conflicts<Size>(width, destination_stride))) ||
           (destination_stride % 0x1000 == 0 && width > 12 && height * Size >= 256))
    transpose_through_buffer<Size, false>(width, height, source, source_stride, destination, destination_stride);
  else transpose_strips<Size>(width, height, source, source_stride, destination, destination_stride);
}

}  // namespace

constinit const transpose_kernels transpose_kernel_table = {{transpose<1>, transpose<2>, transpose<4>, transpose<8>}};

}  // namespace velt::VELT_ISA
