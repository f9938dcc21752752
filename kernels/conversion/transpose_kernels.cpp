#include "kernels/conversion/conversion_table.h"
#include "kernels/simd/cache_line.h"
#include "kernels/simd/shuffle.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace velt::VELT_ISA {
namespace {

constexpr size_t cache_line = cache_line_size;

template <size_t ElementSize> __m128i interleave_low(__m128i a, __m128i b) {
  if constexpr (ElementSize == 1) return _mm_unpacklo_epi8(a, b);
  else if constexpr (ElementSize == 2) return _mm_unpacklo_epi16(a, b);
  else if constexpr (ElementSize == 4) return _mm_unpacklo_epi32(a, b);
  else return _mm_unpacklo_epi64(a, b);
}
template <size_t ElementSize> __m128i interleave_high(__m128i a, __m128i b) {
  if constexpr (ElementSize == 1) return _mm_unpackhi_epi8(a, b);
  else if constexpr (ElementSize == 2) return _mm_unpackhi_epi16(a, b);
  else if constexpr (ElementSize == 4) return _mm_unpackhi_epi32(a, b);
  else return _mm_unpackhi_epi64(a, b);
}

// In this file, strides are in bytes, except for the arguments of the kernels in the table, which are in elements.

// Transposes a block of elements whose rows each fill a register. Each iteration interleaves row i with row i +
// BlockSize / 2, which moves one bit of each element's row index to its column index. After log2(BlockSize) iterations,
// row and column indices are exchanged. For example, a block of 4 x 4 elements takes two iterations:
//
//   a0 a1 a2 a3      a0 c0 a1 c1      a0 b0 c0 d0
//   b0 b1 b2 b3  ->  a2 c2 a3 c3  ->  a1 b1 c1 d1
//   c0 c1 c2 c3      b0 d0 b1 d1      a2 b2 c2 d2
//   d0 d1 d2 d3      b2 d2 b3 d3      a3 b3 c3 d3
template <size_t ElementSize>
void transpose_register_block(const std::byte* source, size_t source_stride, std::byte* destination,
                              size_t destination_stride) {
  constexpr size_t BlockSize = 16 / ElementSize;
  __m128i rows[BlockSize], interleaved[BlockSize];
#pragma GCC unroll 16
  for (size_t i = 0; i < BlockSize; ++i)
    rows[i] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(source + i * source_stride));
#pragma GCC unroll 16
  for (size_t index_bit = 1; index_bit < BlockSize; index_bit *= 2) {
#pragma GCC unroll 16
    for (size_t i = 0; i < BlockSize / 2; ++i) {
      interleaved[2 * i] = interleave_low<ElementSize>(rows[i], rows[i + BlockSize / 2]);
      interleaved[2 * i + 1] = interleave_high<ElementSize>(rows[i], rows[i + BlockSize / 2]);
    }
#pragma GCC unroll 16
    for (size_t i = 0; i < BlockSize; ++i) rows[i] = interleaved[i];
  }
#pragma GCC unroll 16
  for (size_t i = 0; i < BlockSize; ++i)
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

template <size_t ElementSize>
void transpose_single_elements(size_t width, size_t height, const std::byte* source, size_t source_stride,
                               std::byte* destination, size_t destination_stride) {
  for (size_t x = 0; x < width; ++x)
    for (size_t y = 0; y < height; ++y)
      std::memcpy(destination + x * destination_stride + y * ElementSize, source + y * source_stride + x * ElementSize,
                  ElementSize);
}

// `transpose_row_of_blocks` and `transpose_in_register_blocks` are always inlined. Otherwise, large matrices took up to
// 1.2 times as long.

// Transposes `BlockSize` rows of the source in square blocks, from left to right. Each block fits into registers. If
// `width` isn't a multiple of the block size, the last block overlaps the previous one, and writes some elements twice.
template <size_t ElementSize, size_t BlockSize>
[[gnu::always_inline]] inline void transpose_row_of_blocks(size_t width, const std::byte* source, size_t source_stride,
                                                           std::byte* destination, size_t destination_stride) {
  for (size_t next_x = 0; next_x < width; next_x += BlockSize) {
    const size_t x = std::min(next_x, width - BlockSize);
    const std::byte* const source_block = source + x * ElementSize;
    std::byte* const destination_block = destination + x * destination_stride;
    constexpr bool has_8x8_floats = ElementSize == 4 && BlockSize == 8;
    if constexpr (has_8x8_floats)
      transpose_8x8_floats(source_block, source_stride, destination_block, destination_stride);
    else transpose_register_block<ElementSize>(source_block, source_stride, destination_block, destination_stride);
  }
}

struct no_prefetch { void operator()(size_t, size_t) const {} };

// Transposes a matrix in square blocks of `BlockSize` rows, which fit into registers. Calls prefetch_rows(y, BlockSize)
// before it reads the source rows from y on. The last rows of blocks may overlap the previous ones, and write some
// elements twice.
template <size_t ElementSize, size_t BlockSize = 16 / ElementSize, class F = no_prefetch>
[[gnu::always_inline]] inline void transpose_in_register_blocks(size_t width, size_t height, const std::byte* source,
                                                                size_t source_stride, std::byte* destination,
                                                                size_t destination_stride, F prefetch_rows = {}) {
  // Elements of 4 bytes are transposed in blocks of 8 x 8 if the matrix is large enough, otherwise in blocks of 4 x 4.
  if constexpr (ElementSize == 4 && BlockSize == 4)
    if (width >= 8 && height >= 8)
      return transpose_in_register_blocks<4, 8>(width, height, source, source_stride, destination, destination_stride,
                                                prefetch_rows);
  if (width < BlockSize || height < BlockSize)
    return transpose_single_elements<ElementSize>(width, height, source, source_stride, destination,
                                                  destination_stride);
  for (size_t next_y = 0; next_y < height; next_y += BlockSize) {
    const size_t y = std::min(next_y, height - BlockSize);
    prefetch_rows(y, BlockSize);
    const std::byte* rows = source + y * source_stride;
    size_t row_stride = source_stride;
    // If the stride is a power of two, the sixteen rows of a block of bytes map to the same L1 cache set, which can't
    // hold a cache line of each row. Each cache line would be loaded again for every block. So a cache line of each row
    // is copied to a buffer first. `transpose_through_buffer` splits large matrices into parts of this width. The copy
    // is made for all strides.
    constexpr bool may_pack_rows = ElementSize == 1;
    alignas(cache_line) std::byte packed_rows[may_pack_rows ? BlockSize * cache_line : 1];
    const bool has_one_line_per_row = width == cache_line;
    if (may_pack_rows && has_one_line_per_row) {
      for (size_t i = 0; i < BlockSize; ++i)
        std::memcpy(packed_rows + i * cache_line, rows + i * source_stride, cache_line);
      rows = packed_rows;
      row_stride = cache_line;
    }
    transpose_row_of_blocks<ElementSize, BlockSize>(width, rows, row_stride, destination + y * ElementSize,
                                                    destination_stride);
  }
}

// --- Large matrices --------------------------------------------------------------------------------------------------

// Writes a part of a row with non-temporal stores, which need whole cache lines. Bytes at the end of the part that
// don't fill a cache line are kept at the start of `pending_line` until the next part of the row is written. The first
// and the last cache line of the row may contain other data, so they are written with normal stores. All parts but the
// last one have at least 64 bytes.
void stream_row_part(std::byte* destination, const std::byte* source, size_t byte_count, std::byte* pending_line,
                     bool is_first, bool is_last) {
  const size_t pending_bytes = reinterpret_cast<uintptr_t>(destination) % cache_line;
  if (pending_bytes != 0) {                      // completes the cache line that the previous part has begun
    const size_t head_bytes = std::min(byte_count, cache_line - pending_bytes);
    if (is_first) {
      std::memcpy(destination, source, head_bytes);
    } else {
      std::memcpy(pending_line + pending_bytes, source, head_bytes);
      const bool is_line_complete = pending_bytes + head_bytes == cache_line;  // not so if the last part is short
      if (is_line_complete) stream_cache_line(destination - pending_bytes, pending_line);
      else std::memcpy(destination - pending_bytes, pending_line, pending_bytes + head_bytes);
    }
    destination += head_bytes;
    source += head_bytes;
    byte_count -= head_bytes;
  }
  for (; byte_count >= cache_line; byte_count -= cache_line, destination += cache_line, source += cache_line)
    stream_cache_line(destination, source);
  if (byte_count != 0) std::memcpy(is_last ? destination : pending_line, source, byte_count);
}

// Sizes of the blocks in `transpose_through_buffer`. A block is as wide as a cache line of the source, and fills
// `block_row_bytes` bytes of each destination row, so each cache line is read and written only once.
constexpr size_t block_row_bytes = 256;
template <size_t ElementSize> constexpr size_t max_block_width = cache_line / ElementSize;
template <size_t ElementSize> constexpr size_t max_block_height = block_row_bytes / ElementSize;

// Distance in bytes between the rows of a transposed block in the buffer. The additional cache line makes the rows map
// to different cache sets.
constexpr size_t buffer_stride = block_row_bytes + cache_line;

// Prefetches source rows while a block is being read. Blocks are read from left to right.
template <size_t ElementSize> struct block_prefetcher {
  const std::byte* block;
  size_t block_height, source_stride;

  // `transpose_in_register_blocks` calls this function before it reads `count` rows from `first_row` on. The function
  // prefetches the rows that are read after `distance` more rows, which are in this block or in the next one.
  //
  // Always inlined, because the compiler drops calls of functions that only prefetch.
  [[gnu::always_inline]] void operator()(size_t first_row, size_t count) const {
    constexpr size_t distance = std::min<size_t>(ElementSize == 1 ? 64 : 128, max_block_height<ElementSize>);
    // If blocks aren't aligned, a row of a block has bytes in two cache lines. Only the one with the last byte is
    // prefetched, because the other one has already been read for the previous block.
    const std::byte* address = block + (first_row + distance) * source_stride + cache_line - 1;
    const bool is_in_next_block = first_row + distance >= block_height;
    if (is_in_next_block) address += cache_line - block_height * source_stride;
    for (size_t i = 0; i < count; ++i)
      _mm_prefetch(reinterpret_cast<const char*>(address + i * source_stride), _MM_HINT_T1);
  }
};

// A transposed block in the buffer. Its rows are parts of destination rows, which several blocks fill from left to
// right.
struct buffered_block {
  const std::byte* data;
  size_t row_count, row_bytes;
  bool is_first_part, is_last_part;
};

// Writes the rows of a block to the destination. `pending_lines` has an element for each row, see `stream_row_part`.
template <bool Streaming>
[[gnu::always_inline]] inline void write_block(const buffered_block& block, std::byte* destination,
                                               size_t destination_stride, std::byte (*pending_lines)[cache_line]) {
  for (size_t i = 0; i < block.row_count; ++i, destination += destination_stride) {
    const std::byte* const row = block.data + i * buffer_stride;
    if constexpr (Streaming)
      stream_row_part(destination, row, block.row_bytes, pending_lines[i], block.is_first_part, block.is_last_part);
    else if (block.row_bytes == block_row_bytes)
      std::memcpy(destination, row, block_row_bytes);      // faster, since the size is a constant
    else std::memcpy(destination, row, block.row_bytes);
  }
}

// Transposes a large matrix in blocks: first each block to a buffer, and then the rows of the buffer to the
// destination.
// - Without the buffer, destination cache lines whose stride is a power of two would evict each other before they are
//   complete.
// - Blocks are processed in tiles of `tile_width` columns, so that the TLB covers the destination rows of a tile.
template <size_t ElementSize, bool Streaming>
void transpose_through_buffer(size_t width, size_t height, const std::byte* source, size_t source_stride,
                              std::byte* destination, size_t destination_stride) {
  constexpr size_t tile_width = 512;
  constexpr size_t max_width = max_block_width<ElementSize>, max_height = max_block_height<ElementSize>;
  alignas(cache_line) std::byte buffer[max_width * buffer_stride];
  // Non-temporal stores need whole cache lines. If a block ends within a cache line of a destination row, the bytes of
  // this line wait here until the next block of the same columns completes it. There is a line for each column of the
  // tile, since columns become destination rows.
  alignas(cache_line) std::byte pending_lines[Streaming ? tile_width : 1][cache_line];
  for (size_t tile_begin = 0; tile_begin < width; tile_begin += tile_width) {
    const size_t tile_end = std::min(width, tile_begin + tile_width);
    for (size_t y = 0; y < height; y += max_height)
      for (size_t x = tile_begin; x < tile_end; x += max_width) {
        const size_t block_width = std::min(max_width, width - x), block_height = std::min(max_height, height - y);
        const std::byte* const block = source + y * source_stride + x * ElementSize;
        const block_prefetcher<ElementSize> prefetch_rows = {
            .block = block, .block_height = block_height, .source_stride = source_stride};
        transpose_in_register_blocks<ElementSize>(block_width, block_height, block, source_stride, buffer,
                                                  buffer_stride, prefetch_rows);
        // The first and the last part of a destination row may share a cache line with other data, so `write_block` has
        // to know them.
        const buffered_block transposed_block = {.data = buffer,
                                                 .row_count = block_width,
                                                 .row_bytes = block_height * ElementSize,
                                                 .is_first_part = y == 0,
                                                 .is_last_part = y + block_height == height};
        write_block<Streaming>(transposed_block, destination + x * destination_stride + y * ElementSize,
                               destination_stride, pending_lines + (Streaming ? x - tile_begin : 0));
      }
  }
  if constexpr (Streaming) _mm_sfence();
}

// --- Transposes of two to four channels, such as the colours of pixels -----------------------------------------------

// The functions in this section convert registers of pixels to registers of channels, or back if `ToPixels`. For
// example, three registers of eight 2-byte elements contain eight pixels with the channels a, b and c:
//
//   pixels:    a0 b0 c0 a1 b1 c1 a2 b2 | c2 a3 b3 c3 a4 b4 c4 a5 | b5 c5 a6 b6 c6 a7 b7 c7
//   channels:  a0 a1 a2 a3 a4 a5 a6 a7 | b0 b1 b2 b3 b4 b5 b6 b7 | c0 c1 c2 c3 c4 c5 c6 c7

// Where registers are loaded from or stored to. Strides are in bytes.
struct register_layout {
  size_t pixel_stride, register_stride;
  size_t offset(size_t first_pixel, size_t register_index) const {
    return first_pixel * pixel_stride + register_index * register_stride;
  }
};

// Shuffle masks. A target register is the bitwise OR of all source registers, each shuffled with its own mask. Byte i
// of mask[target][source] is the index of the source's byte that becomes byte i of the target, or `zero_byte` if this
// byte comes from another source. If `ToPixels`, the targets are registers of pixels, and the sources registers of
// channels.
template <size_t ElementSize, size_t Channels, bool ToPixels> struct channel_shuffle_masks {
  alignas(16) uint8_t mask[Channels][Channels][16];  // [target register][source register]
  // Computes the masks that turn registers of packed pixels into a register for each channel, or back if `ToPixels`.
  // Byte i of mask[target][source] is the index of the byte in the source register that becomes byte i of the target
  // register. `zero_byte` stands for bytes of other source registers. All shuffled sources are combined by a bitwise
  // OR.
  constexpr channel_shuffle_masks() : mask{} {
    constexpr uint8_t zero_byte = 0x80;          // mask byte that gives 0
    for (auto& target_register : mask)
      for (auto& source_register : target_register)
        for (uint8_t& byte : source_register) byte = zero_byte;
    for (size_t pixel = 0; pixel < 16 / ElementSize; ++pixel)
      for (size_t channel = 0; channel < Channels; ++channel)
        for (size_t byte_index = 0; byte_index < ElementSize; ++byte_index) {
          // Index of the byte in the registers of pixels, and in the register of its channel.
          const size_t pixel_byte = (pixel * Channels + channel) * ElementSize + byte_index;
          const size_t channel_byte = pixel * ElementSize + byte_index;
          const size_t pixel_register = pixel_byte / 16, byte_in_pixel_register = pixel_byte % 16;
          if (ToPixels) mask[pixel_register][channel][byte_in_pixel_register] = static_cast<uint8_t>(channel_byte);
          else mask[channel][pixel_register][channel_byte] = static_cast<uint8_t>(byte_in_pixel_register);
        }
  }
};

#ifdef __AVX512BW__
// Returns a register whose element i is element indices[i] of a and b, which count as one register of twice the length.
// The first argument is the size of an element in bytes.
inline __m512i permute_pair(std::integral_constant<size_t, 2>, __m512i a, __m512i indices, __m512i b) {
  return _mm512_permutex2var_epi16(a, indices, b);
}
inline __m512i permute_pair(std::integral_constant<size_t, 4>, __m512i a, __m512i indices, __m512i b) {
  return _mm512_permutex2var_epi32(a, indices, b);
}

// Permutation indices for registers of 64 bytes. An instruction permutes the elements of two registers. The first one
// for a target register selects elements from the source registers 0 and 1. Instruction k then adds the elements from
// source register k + 1, and keeps all others.
template <size_t ElementSize, size_t Channels, bool ToPixels> struct channel_permutation {
  static constexpr size_t block_length = cache_line / ElementSize;       // elements of a register
  // [target register][instruction]. Indices from `block_length` on select elements of the second register.
  alignas(cache_line) std::conditional_t<ElementSize == 2, uint16_t, uint32_t>
      element_indices[Channels][Channels - 1][block_length];

  struct register_element { size_t register_index, element_index; };

  // Returns which element of the source registers becomes an element of a target register.
  static constexpr register_element find_source(register_element target) {
    if (ToPixels) {
      const size_t pixel_element = target.register_index * block_length + target.element_index;
      return {.register_index = pixel_element % Channels, .element_index = pixel_element / Channels};
    }
    const size_t pixel_element = target.element_index * Channels + target.register_index;
    return {.register_index = pixel_element / block_length, .element_index = pixel_element % block_length};
  }

  constexpr channel_permutation() : element_indices{} {
    for (size_t target_register = 0; target_register < Channels; ++target_register)
      for (size_t i = 0; i < block_length; ++i) {
        auto& instructions = element_indices[target_register];
        for (auto& indices : instructions) indices[i] = static_cast<uint16_t>(i);   // keeps the element
        const register_element source = find_source({.register_index = target_register, .element_index = i});
        if (source.register_index == 0) instructions[0][i] = static_cast<uint16_t>(source.element_index);
        else instructions[source.register_index - 1][i] = static_cast<uint16_t>(block_length + source.element_index);
      }
  }
};

// Converts packed pixels to one row of elements for each channel, or back if `ToPixels`. It is `transpose_channels`
// with AVX-512. Rows are `channel_stride` bytes apart. Loads one register of 64 bytes for each channel, permutes their
// elements, and stores as many registers. The last block of pixels may overlap the previous one. `streaming` selects
// non-temporal stores, and requires that each destination row begins with a cache line.
template <size_t ElementSize, size_t Channels, bool ToPixels>
void transpose_channels_avx512(size_t pixel_count, const std::byte* source, std::byte* destination,
                               size_t channel_stride, bool streaming) {
  static constexpr channel_permutation<ElementSize, Channels, ToPixels> permutation;
  constexpr size_t block_length = permutation.block_length;
  // The distances in bytes between pixels, and between the registers of a block of pixels.
  constexpr register_layout pixels = {.pixel_stride = Channels * ElementSize, .register_stride = cache_line};
  const register_layout channels = {.pixel_stride = ElementSize, .register_stride = channel_stride};
  const register_layout source_layout = ToPixels ? channels : pixels;
  const register_layout destination_layout = ToPixels ? pixels : channels;
  for (size_t next_pixel = 0; next_pixel < pixel_count; next_pixel += block_length) {
    const size_t pixel = std::min(next_pixel, pixel_count - block_length);
    __m512i source_registers[Channels];
    for (size_t source_index = 0; source_index < Channels; ++source_index)
      source_registers[source_index] = _mm512_loadu_si512(source + source_layout.offset(pixel, source_index));
    for (size_t target_index = 0; target_index < Channels; ++target_index) {
      // Each permutation takes the elements of one more source register, and keeps those that are already in place.
      __m512i target_register = source_registers[0];
      for (size_t source_index = 1; source_index < Channels; ++source_index) {
        const __m512i indices = _mm512_load_si512(permutation.element_indices[target_index][source_index - 1]);
        target_register = permute_pair(std::integral_constant<size_t, ElementSize>(), target_register, indices,
                                       source_registers[source_index]);
      }
      std::byte* const address = destination + destination_layout.offset(pixel, target_index);
      const bool is_aligned = pixel == next_pixel;   // the last block can overlap the previous one
      if (streaming && is_aligned) _mm512_stream_si512(reinterpret_cast<__m512i*>(address), target_register);
      else _mm512_storeu_si512(address, target_register);
    }
  }
  if (streaming) _mm_sfence();
}
#endif

// Converts packed pixels to one row of elements for each channel, or back if `ToPixels`. For example, the pixels a0 b0
// c0 a1 b1 c1 ... become the rows a0 a1 ..., b0 b1 ... and c0 c1 ... Rows are `channel_stride` bytes apart.
//
// Loads a register for each channel, shuffles their bytes, and stores as many registers. A target register is the
// bitwise OR of all source registers, each shuffled with its own mask. A register must not have more elements than
// there are pixels. The last registers of a row may overlap the previous ones, and write some elements twice.
template <size_t ElementSize, size_t Channels, bool ToPixels>
void transpose_channels(size_t pixel_count, const std::byte* source, std::byte* destination, size_t channel_stride,
                        [[maybe_unused]] bool streaming) {
#ifdef __AVX512BW__
  if constexpr (ElementSize != 1)
    if (pixel_count >= cache_line / ElementSize) {
      const size_t destination_row_stride = ToPixels ? 0 : channel_stride;   // pixels are a single row
      const bool are_rows_line_aligned =
          reinterpret_cast<uintptr_t>(destination) % cache_line == 0 && destination_row_stride % cache_line == 0;
      return transpose_channels_avx512<ElementSize, Channels, ToPixels>(
          pixel_count, source, destination, channel_stride, streaming && are_rows_line_aligned);
    }
#endif
  static constexpr channel_shuffle_masks<ElementSize, Channels, ToPixels> masks;
  constexpr size_t register_bytes = 16, block_length = register_bytes / ElementSize;
  // The distances in bytes between pixels, and between the registers of a block of pixels.
  constexpr register_layout pixels = {.pixel_stride = Channels * ElementSize, .register_stride = register_bytes};
  const register_layout channels = {.pixel_stride = ElementSize, .register_stride = channel_stride};
  const register_layout source_layout = ToPixels ? channels : pixels;
  const register_layout destination_layout = ToPixels ? pixels : channels;
  // Unrolled, since this short loop would take up to 1.6 times as long at some addresses.
#pragma GCC unroll 4
  for (size_t next_pixel = 0; next_pixel < pixel_count; next_pixel += block_length) {
    const size_t pixel = std::min(next_pixel, pixel_count - block_length);
    __m128i source_registers[Channels];
    for (size_t source_index = 0; source_index < Channels; ++source_index) {
      const std::byte* const address = source + source_layout.offset(pixel, source_index);
      source_registers[source_index] = _mm_loadu_si128(reinterpret_cast<const __m128i*>(address));
    }
    for (size_t target_index = 0; target_index < Channels; ++target_index) {
      __m128i target_register = _mm_setzero_si128();
      for (size_t source_index = 0; source_index < Channels; ++source_index) {
        const __m128i mask = _mm_load_si128(reinterpret_cast<const __m128i*>(masks.mask[target_index][source_index]));
        target_register = _mm_or_si128(target_register, _mm_shuffle_epi8(source_registers[source_index], mask));
      }
      std::byte* const address = destination + destination_layout.offset(pixel, target_index);
      _mm_storeu_si128(reinterpret_cast<__m128i*>(address), target_register);
    }
  }
}

template <size_t ElementSize, bool ToPixels>
void transpose_channels(size_t channel_count, size_t pixel_count, const std::byte* source, std::byte* destination,
                        size_t channel_stride, bool streaming) {
  if (channel_count == 2)
    transpose_channels<ElementSize, 2, ToPixels>(pixel_count, source, destination, channel_stride, streaming);
  else if (channel_count == 3)
    transpose_channels<ElementSize, 3, ToPixels>(pixel_count, source, destination, channel_stride, streaming);
  else transpose_channels<ElementSize, 4, ToPixels>(pixel_count, source, destination, channel_stride, streaming);
}

// Transposes without a buffer, in tiles of columns whose destination cache lines fit into L1. The cache lines must not
// evict each other (see `has_cache_conflicts`). `destination_stride` is 0 if the output tensor has stride 0 in this
// dimension, so that all destination rows have the same address. The function is aligned to a cache line, because its
// short loops for 2-byte elements took up to 1.4 times as long otherwise.
template <size_t ElementSize> [[gnu::aligned(64)]]
void transpose_in_column_tiles(size_t width, size_t height, const std::byte* source, size_t source_stride,
                               std::byte* destination, size_t destination_stride) {
  constexpr size_t max_tile_bytes = 0x4000, elements_per_line = cache_line / ElementSize;
  const size_t max_tile_width = max_tile_bytes / std::max(destination_stride, ElementSize);
  const size_t complete_lines = std::max<size_t>(1, max_tile_width / elements_per_line);
  const size_t tile_width = std::min(width, complete_lines * elements_per_line);
  for (size_t next_column = 0; next_column < width; next_column += tile_width) {
    const size_t first_column = std::min(next_column, width - tile_width);
    transpose_in_register_blocks<ElementSize>(tile_width, height, source + first_column * ElementSize, source_stride,
                                              destination + first_column * destination_stride, destination_stride);
  }
}

// Whether the destination rows would evict each other's cache lines from L1 before the lines are complete. This happens
// if too many rows begin at nearly the same offset within 4 KB, since their lines map to the same cache sets. Rows of
// 1023 floats are an example.
template <size_t ElementSize> bool has_cache_conflicts(size_t width, size_t stride) {
  constexpr size_t cache_ways = 12, elements_per_line = cache_line / ElementSize;
  if constexpr (elements_per_line < cache_ways) return false;
  uint32_t occupied_sections = 0;                // bit k: a row begins within 128 bytes of 256 * k in a 4 KB page
  const size_t rows = std::min(width, elements_per_line);
  for (size_t i = 0; i < rows; ++i) occupied_sections |= 1u << (i * stride + 128) / 256 % 16;
  return rows >= cache_ways * static_cast<size_t>(std::popcount(occupied_sections));
}

// Whether `transpose_through_buffer` is faster than `transpose_in_column_tiles`. The limits are measured.
template <size_t ElementSize> bool needs_buffer(size_t width, size_t height, size_t destination_stride) {
  const size_t destination_row_bytes = height * ElementSize;
  // Rows that are a multiple of 4 KB apart map to the same set of L1, which has 12 cache lines.
  const bool all_rows_share_cache_set = destination_stride % 0x1000 == 0 && width > 12;
  if (all_rows_share_cache_set && destination_row_bytes >= 256) return true;
  const bool is_small_matrix = width * destination_row_bytes <= 0x4000;
  if (is_small_matrix) return false;
  if (ElementSize == 1) return true;
  const bool rows_share_few_cache_sets = destination_stride % 512 == 0 && width > 8;
  return rows_share_few_cache_sets || has_cache_conflicts<ElementSize>(width, destination_stride);
}

// Transposes a matrix of `height` rows and `width` columns with the fastest algorithm for its size. The strides are in
// elements. A packed matrix with two to four columns is an image: its rows are pixels, and its columns are channels. If
// it has two to four rows, the result is such an image. `streaming` selects non-temporal stores, for results that
// exceed the caches.
template <size_t ElementSize> void transpose(size_t width, size_t height, const std::byte* source, size_t source_stride,
                                             std::byte* destination, size_t destination_stride, bool streaming) {
  source_stride *= ElementSize;
  destination_stride *= ElementSize;
  if constexpr (ElementSize <= 4) {
    // Four channels of 4 bytes are transposed in register blocks instead.
    constexpr size_t max_channels = ElementSize == 4 ? 3 : 4;
    constexpr size_t min_pixels = 16 / ElementSize;
    constexpr bool to_pixels = true, to_channels = !to_pixels;
    // Pixels are contiguous, so only the rows of the channels have a stride.
    const bool is_source_packed = source_stride == width * ElementSize;
    const bool is_destination_packed = destination_stride == height * ElementSize;
    const bool has_source_pixels = width >= 2 && width <= max_channels && is_source_packed && height >= min_pixels;
    if (has_source_pixels)
      return transpose_channels<ElementSize, to_channels>(width, height, source, destination, destination_stride,
                                                          streaming);
    const bool has_destination_pixels =
        height >= 2 && height <= max_channels && is_destination_packed && width >= min_pixels;
    if (has_destination_pixels)
      return transpose_channels<ElementSize, to_pixels>(height, width, source, destination, source_stride, streaming);
  }
  if (streaming)
    transpose_through_buffer<ElementSize, true>(width, height, source, source_stride, destination, destination_stride);
  else if (needs_buffer<ElementSize>(width, height, destination_stride))
    transpose_through_buffer<ElementSize, false>(width, height, source, source_stride, destination, destination_stride);
  else transpose_in_column_tiles<ElementSize>(width, height, source, source_stride, destination, destination_stride);
}

}  // namespace

constinit const transpose_kernels transpose_kernel_table = {{transpose<1>, transpose<2>, transpose<4>, transpose<8>}};

}  // namespace velt::VELT_ISA
