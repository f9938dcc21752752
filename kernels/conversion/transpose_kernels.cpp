#include "kernels/conversion/conversion_table.h"
#include "kernels/simd/cache_line.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace velt::VELT_ISA {
namespace {

constexpr size_t line = cache_line_size;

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
#pragma GCC unroll 16
  for (size_t round = 1; round < N; round *= 2) {
#pragma GCC unroll 16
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

// 8 x 8 elements of 4 bytes.
void turn_eight(const std::byte* from, size_t from_stride, std::byte* to, size_t to_stride) {
  lanes row[8];
#pragma GCC unroll 8
  for (size_t i = 0; i < 8; ++i) row[i] = lanes::load(reinterpret_cast<const float*>(from + i * from_stride));
  transpose(row);
#pragma GCC unroll 8
  for (size_t i = 0; i < 8; ++i) row[i].store(reinterpret_cast<float*>(to + i * to_stride));
}

struct nothing { void operator()(size_t, size_t) const {} };

// Any size, in squares of N elements; `before(y, N)` is called for each row of squares. The last squares of a row and
// of a column overlap their neighbours and write the same elements again.
template <size_t Size, size_t N = 16 / Size, class F = nothing>
void turn(size_t width, size_t height, const std::byte* from, size_t from_stride, std::byte* to, size_t to_stride,
          F before = {}) {
  if constexpr (Size == 4 && N == 4)
    if (width >= 8 && height >= 8) return turn<4, 8>(width, height, from, from_stride, to, to_stride, before);
  if (width < N || height < N) {
    for (size_t x = 0; x < width; ++x)
      for (size_t y = 0; y < height; ++y)
        std::memcpy(to + x * to_stride + y * Size, from + y * from_stride + x * Size, Size);
    return;
  }
  for (size_t j = 0; j < height; j += N) {
    const size_t y = std::min(j, height - N);
    before(y, N);
    const std::byte* rows = from + y * from_stride;
    size_t stride = from_stride;
    // Sixteen lines whose distance is a power of two don't fit into the first cache together: read each one once.
    alignas(line) std::byte lines[Size == 1 ? N * line : 1];
    if (Size == 1 && width == line) {
      for (size_t i = 0; i < N; ++i) std::memcpy(lines + i * line, rows + i * from_stride, line);
      rows = lines;
      stride = line;
    }
    for (size_t i = 0; i < width; i += N) {
      const size_t x = std::min(i, width - N);
      if constexpr (Size * N == 32) turn_eight(rows + x * Size, stride, to + x * to_stride + y * Size, to_stride);
      else turn_square<Size>(rows + x * Size, stride, to + x * to_stride + y * Size, to_stride);
    }
  }
}

// Writes a row past the caches, piece after piece and only in whole lines. The bytes that begin a line wait in `rest`
// for the next piece; the first and the last line of the row may belong to somebody else too and are written as usual.
void stream_piece(std::byte* to, const std::byte* from, size_t n, std::byte* rest, bool first, bool last) {
  const size_t waiting = reinterpret_cast<uintptr_t>(to) % line;
  if (waiting != 0) {
    const size_t head = std::min(n, line - waiting);
    if (first) {
      std::memcpy(to, from, head);
    } else {
      std::memcpy(rest + waiting, from, head);
      if (waiting + head == line) stream_cache_line(to - waiting, rest);
      else std::memcpy(to - waiting, rest, waiting + head);
    }
    to += head, from += head, n -= head;
  }
  for (; n >= line; n -= line, to += line, from += line) stream_cache_line(to, from);
  if (n != 0) std::memcpy(last ? to : rest, from, n);
}

// A large matrix goes through a buffer, in blocks one line of the source wide and `block_row` bytes of the
// destination's rows high: each line is read and written once, whole, whatever the strides. Written in place, lines a
// power of two apart would drive one another from the cache half finished. Blocks go along the source's rows, but only
// as far as the processor remembers the addresses of the destination's rows.
template <size_t Size, bool Streaming>
void transpose_blocks(size_t width, size_t height, const std::byte* source, size_t source_stride,
                      std::byte* destination, size_t destination_stride) {
  constexpr size_t block_row = 256, block_width = line / Size, block_height = block_row / Size, strip_width = 512;
  constexpr size_t distance = std::min<size_t>(Size == 1 ? 64 : 128, block_height);   // rows from a prefetch to its use
  constexpr size_t turned_stride = block_row + line;
  alignas(line) std::byte turned[block_width * turned_stride];
  alignas(line) std::byte rests[Streaming ? strip_width : 1][line];
  for (size_t strip = 0; strip < width; strip += strip_width)
    for (size_t y = 0; y < height; y += block_height)
      for (size_t x = strip; x < std::min(width, strip + strip_width); x += block_width) {
        const size_t w = std::min(block_width, width - x), h = std::min(block_height, height - y);
        const std::byte* const from = source + y * source_stride + x * Size;
        // Inlined by force: this compiler drops calls to functions that do nothing but prefetch.
        turn<Size>(
            w, h, from, source_stride, turned,
            turned_stride, [&](size_t row, size_t rows) __attribute__((always_inline)) {
              // Of a block's lines that begin in the middle of one, the block before has read the first half.
              const std::byte* ahead = from + (row + distance) * source_stride + line - 1;
              if (row + distance >= h) ahead += line - h * source_stride;
              for (size_t i = 0; i < rows; ++i)
                _mm_prefetch(reinterpret_cast<const char*>(ahead + i * source_stride), _MM_HINT_T1);
            });
        std::byte* to = destination + x * destination_stride + y * Size;
        for (size_t i = 0; i < w; ++i, to += destination_stride) {
          const std::byte* const row = turned + i * turned_stride;
          if constexpr (Streaming) stream_piece(to, row, h * Size, rests[x + i - strip], y == 0, y + h == height);
          else if (h == block_height) std::memcpy(to, row, block_row);
          else std::memcpy(to, row, h * Size);
        }
      }
  if constexpr (Streaming) _mm_sfence();
}

// --- A few channels, such as the colours of pixels ---------------------------------------------------------

// Where each byte of Count registers of pixels (a b c a b c ...) lies in Count registers of channels (a a a ..., b b b
// ...), or the other way round; 0x80 elsewhere, which a shuffle turns into 0.
template <size_t Size, size_t Count, bool ToPixels> struct channel_masks {
  alignas(16) uint8_t place[Count][Count][16];     // [to][from]
  constexpr channel_masks() : place{} {
    for (auto& to : place)
      for (auto& from : to)
        for (uint8_t& byte : from) byte = 0x80;
    for (size_t pixel = 0; pixel < 16 / Size; ++pixel)
      for (size_t channel = 0; channel < Count; ++channel)
        for (size_t b = 0; b < Size; ++b) {
          const size_t among_pixels = (pixel * Count + channel) * Size + b, in_channel = pixel * Size + b;
          if (ToPixels) place[among_pixels / 16][channel][among_pixels % 16] = static_cast<uint8_t>(in_channel);
          else place[channel][among_pixels / 16][in_channel] = static_cast<uint8_t>(among_pixels % 16);
        }
  }
};

#ifdef __AVX512BW__
inline __m512i choose(std::integral_constant<size_t, 2>, __m512i a, __m512i places, __m512i b) {
  return _mm512_permutex2var_epi16(a, places, b);
}
inline __m512i choose(std::integral_constant<size_t, 4>, __m512i a, __m512i places, __m512i b) {
  return _mm512_permutex2var_epi32(a, places, b);
}

// Where each element of a register lies among those that were chosen before, or in the next register of the source.
template <size_t Size, size_t Count, bool ToPixels> struct channel_places {
  static constexpr size_t block = line / Size;
  alignas(line) std::conditional_t<Size == 2, uint16_t, uint32_t> place[Count][Count - 1][block];     // [to][from - 1]
  constexpr channel_places() : place{} {
    for (size_t to = 0; to < Count; ++to)
      for (size_t i = 0; i < block; ++i) {
        const size_t among_pixels = ToPixels ? to * block + i : i * Count + to;
        const size_t source = ToPixels ? among_pixels % Count : among_pixels / block,
                     at = ToPixels ? among_pixels / Count : among_pixels % block;
        for (size_t from = 1; from < Count; ++from)
          place[to][from - 1][i] =
              static_cast<uint16_t>(source == from ? block + at : from == 1 && source == 0 ? at : i);
      }
  }
};

// The widest registers, for a block of pixels at least. `streaming` is for channels that begin with a line.
template <size_t Size, size_t Count, bool ToPixels>
void turn_wide_channels(size_t n, const std::byte* from, std::byte* to, size_t channel_stride, bool streaming) {
  static constexpr channel_places<Size, Count, ToPixels> places;
  constexpr size_t block = places.block;
  const auto offset = [=](bool in_pixels, size_t i, size_t k) {
    return in_pixels ? i * Count * Size + k * line : i * Size + k * channel_stride;
  };
  for (size_t next = 0; next < n; next += block) {
    const size_t i = std::min(next, n - block);
    __m512i in[Count];
    for (size_t k = 0; k < Count; ++k) in[k] = _mm512_loadu_si512(from + offset(!ToPixels, i, k));
    for (size_t k = 0; k < Count; ++k) {
      __m512i out = in[0];
      for (size_t j = 1; j < Count; ++j)
        out = choose(std::integral_constant<size_t, Size>(), out, _mm512_load_si512(places.place[k][j - 1]), in[j]);
      std::byte* const at = to + offset(ToPixels, i, k);
      if (streaming && i == next) _mm512_stream_si512(reinterpret_cast<__m512i*>(at), out);
      else _mm512_storeu_si512(at, out);
    }
  }
  if (streaming) _mm_sfence();
}
#endif

// `n` packed pixels and as many elements in each channel, at least one register full.
template <size_t Size, size_t Count, bool ToPixels>
void turn_channels(size_t n, const std::byte* from, std::byte* to, size_t channel_stride,
                   [[maybe_unused]] bool streaming) {
#ifdef __AVX512BW__
  if constexpr (Size != 1)
    if (n >= line / Size) {
      const bool begin_lines = (reinterpret_cast<uintptr_t>(to) | (ToPixels ? 0 : channel_stride)) % line == 0;
      return turn_wide_channels<Size, Count, ToPixels>(n, from, to, channel_stride, streaming && begin_lines);
    }
#endif
  static constexpr channel_masks<Size, Count, ToPixels> masks;
  constexpr size_t block = 16 / Size;
  const auto in_pixels = [](size_t i, size_t k) { return i * Count * Size + k * 16; };
  const auto in_channels = [=](size_t i, size_t k) { return i * Size + k * channel_stride; };
  for (size_t next = 0; next < n; next += block) {
    const size_t i = std::min(next, n - block);
    __m128i in[Count];
    for (size_t k = 0; k < Count; ++k)
      in[k] =
          _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + (ToPixels ? in_channels(i, k) : in_pixels(i, k))));
    for (size_t k = 0; k < Count; ++k) {
      __m128i out = _mm_setzero_si128();
      for (size_t j = 0; j < Count; ++j)
        out = _mm_or_si128(
            out, _mm_shuffle_epi8(in[j], _mm_load_si128(reinterpret_cast<const __m128i*>(masks.place[k][j]))));
      _mm_storeu_si128(reinterpret_cast<__m128i*>(to + (ToPixels ? in_pixels(i, k) : in_channels(i, k))), out);
    }
  }
}

template <size_t Size, bool ToPixels>
void turn_channels(size_t count, size_t n, const std::byte* from, std::byte* to, size_t channel_stride,
                   bool streaming) {
  if (count == 2) turn_channels<Size, 2, ToPixels>(n, from, to, channel_stride, streaming);
  else if (count == 3) turn_channels<Size, 3, ToPixels>(n, from, to, channel_stride, streaming);
  else turn_channels<Size, 4, ToPixels>(n, from, to, channel_stride, streaming);
}

// Where lines of the destination keep out of each other's way, strips are turned in place, as wide as the first cache
// allows. They all lie in one place where an output repeats one element. Begins with a line of memory: elsewhere the
// short loops for 2 bytes took up to 1.4 times as long.
template <size_t Size> [[gnu::aligned(64)]]
void turn_strips(size_t width, size_t height, const std::byte* source, size_t source_stride, std::byte* destination,
                 size_t destination_stride) {
  constexpr size_t cached = 0x4000, block = line / Size;
  const size_t strip = std::min(width, std::max(block, cached / std::max(destination_stride, Size) / block * block));
  for (size_t next = 0; next < width; next += strip) {
    const size_t x = std::min(next, width - strip);
    turn<Size>(strip, height, source + x * Size, source_stride, destination + x * destination_stride,
               destination_stride);
  }
}

// Whether so many rows begin at about the same place of 4 KB, as those of 1023 floats, that the first cache can't hold
// them together: their lines would be driven out before they are full.
template <size_t Size> bool rows_collide(size_t width, size_t stride) {
  constexpr size_t held = 12, together = line / Size;
  if constexpr (together < held) return false;
  uint32_t places = 0;                           // sixteenths of 4 KB
  const size_t rows = std::min(width, together);
  for (size_t i = 0; i < rows; ++i) places |= 1u << (i * stride + 128) / 256 % 16;
  return rows >= held * static_cast<size_t>(std::popcount(places));
}

template <size_t Size> void transpose(size_t width, size_t height, const std::byte* source, size_t source_stride,
                                      std::byte* destination, size_t destination_stride, bool streaming) {
  source_stride *= Size;
  destination_stride *= Size;
  if constexpr (Size <= 4) {
    constexpr size_t most = Size == 4 ? 3 : 4;           // four floats are a square
    if (width >= 2 && width <= most && source_stride == width * Size && height >= 16 / Size)
      return turn_channels<Size, false>(width, height, source, destination, destination_stride, streaming);
    if (height >= 2 && height <= most && destination_stride == height * Size && width >= 16 / Size)
      return turn_channels<Size, true>(height, width, source, destination, source_stride, streaming);
  }
  if (streaming) transpose_blocks<Size, true>(width, height, source, source_stride, destination, destination_stride);
  else if ((width * height * Size > 0x4000 && (Size == 1 || (destination_stride % 512 == 0 && width > 8) ||
                                               rows_collide<Size>(width, destination_stride))) ||
           (destination_stride % 0x1000 == 0 && width > 12 && height * Size >= 256))
    transpose_blocks<Size, false>(width, height, source, source_stride, destination, destination_stride);
  else turn_strips<Size>(width, height, source, source_stride, destination, destination_stride);
}

}  // namespace

constinit const transpose_table transposes = {{transpose<1>, transpose<2>, transpose<4>, transpose<8>}};

}  // namespace velt::VELT_ISA
