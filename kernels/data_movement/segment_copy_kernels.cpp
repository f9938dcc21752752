#include "kernels/data_movement/segment_copy.h"

#include "kernels/data_movement/streaming_kernels.h"

#include <immintrin.h>

#include <algorithm>
#include <bit>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace velt::VELT_ISA {
namespace {

// `type` is an integer type that needs no alignment and may alias any type. `vector<n>::type` is a vector of n such
// integers.
template <class T> struct unaligned_integer {
  typedef T type [[gnu::may_alias, gnu::aligned(1)]];
  template <size_t n> struct vector { typedef T type [[gnu::vector_size(n * sizeof(T))]]; };
};
template <size_t Bytes> struct word;
template <> struct word<1> : unaligned_integer<uint8_t> {};
template <> struct word<2> : unaligned_integer<uint16_t> {};
template <> struct word<4> : unaligned_integer<uint32_t> {};
template <> struct word<8> : unaligned_integer<uint64_t> {};

// Copies every Stride-th element to contiguous memory. Stride is a compile-time constant, so that the compiler can
// vectorize the loop.
template <size_t Bytes, ptrdiff_t Stride>
void pack_strided(size_t count, const std::byte* source, std::byte* destination) {
  using element = typename word<Bytes>::type;
  const element* const input = reinterpret_cast<const element*>(source);
  element* const output = reinterpret_cast<element*>(destination);
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) output[i] = input[static_cast<ptrdiff_t>(i) * Stride];
}

#ifdef __AVX512BW__
constexpr size_t max_vector_bytes = 64;
#else
constexpr size_t max_vector_bytes = 16;
#endif

// Copies every second element of the source to contiguous memory. Each output vector is shuffled from two loads. The
// second load begins one element early, so that it doesn't read beyond the last element. For example, the elements 0,
// 2, 4 and 6 are taken from the loads {0, 1, 2, 3} and {3, 4, 5, 6}. The last output vector may overlap the previous
// one.
template <size_t Bytes, size_t Width = max_vector_bytes>
void pack_every_second(size_t count, const std::byte* source, std::byte* destination) {
  constexpr size_t elements_per_vector = Width / Bytes;
  if constexpr (Width < 16) {
    pack_strided<Bytes, 2>(count, source, destination);
  } else if (count < elements_per_vector) {
    pack_every_second<Bytes, Width / 2>(count, source, destination);
  } else {
    typename word<Bytes>::template vector<elements_per_vector>::type first_load, second_load;
    // The last output vector begins at count - elements_per_vector.
    for (size_t i = 0;; i = std::min(i + elements_per_vector, count - elements_per_vector)) {
      std::memcpy(&first_load, source + 2 * i * Bytes, Width);
      std::memcpy(&second_load, source + (2 * i + elements_per_vector - 1) * Bytes, Width);
      // The indices of elements of the second load are higher by one, because this load begins one element early.
      const auto packed = [&]<size_t... k>(std::index_sequence<k...>) {
        return __builtin_shufflevector(first_load, second_load, (2 * k + (k < elements_per_vector / 2 ? 0 : 1))...);
      }(std::make_index_sequence<elements_per_vector>());
      std::memcpy(destination + i * Bytes, &packed, Width);
      if (i == count - elements_per_vector) return;
    }
  }
}

// Fills the destination with copies of one element. Large destinations are written from a buffer of copies, with the
// widest stores.
template <size_t Bytes> void fill_with_element(size_t count, const std::byte* source, std::byte* destination) {
  constexpr size_t buffer_size = 4096, cache_line = 64;
  static_assert(buffer_size % Bytes == 0);         // so that repetitions of the buffer continue the sequence
  const size_t total_bytes = count * Bytes;
  if (total_bytes < 2 * buffer_size) return pack_strided<Bytes, 0>(count, source, destination);
  alignas(cache_line) std::byte buffer[buffer_size];
  pack_strided<Bytes, 0>(buffer_size / Bytes, source, buffer);
  const bool exceeds_caches = total_bytes > cached_bytes_per_core;
  const stream_kernel stream_copy = stream_bytes;          // a function pointer, which is only loaded once
  // The first copy of the buffer's contents ends at the end of a cache line, so all following copies are aligned.
  size_t copy_size = (buffer_size - reinterpret_cast<uintptr_t>(destination) % cache_line) / Bytes * Bytes;
  for (size_t offset = 0; offset < total_bytes;) {
    if (exceeds_caches) stream_copy(destination + offset, buffer, copy_size);
    else std::memcpy(destination + offset, buffer, copy_size);
    offset += copy_size;
    copy_size = std::min(buffer_size, total_bytes - offset);
  }
  if (exceeds_caches) _mm_sfence();
}

// Copies segments that consist of a single word of `Bytes` bytes. The first parameter, the size of a segment, is only
// there because the functions for other sizes have it. Common strides have loops with vector instructions.
template <size_t Bytes>
void copy_word_segments(size_t /*segment_bytes*/, size_t segment_count, const std::byte* source,
                        ptrdiff_t source_stride, std::byte* destination, ptrdiff_t destination_stride) {
  constexpr ptrdiff_t element_size = Bytes;
  if (destination_stride == element_size) {
    if (source_stride == 0) return fill_with_element<Bytes>(segment_count, source, destination);
    if (source_stride == -element_size) return pack_strided<Bytes, -1>(segment_count, source, destination);
    if (source_stride == 2 * element_size) return pack_every_second<Bytes>(segment_count, source, destination);
    if (source_stride == 3 * element_size) return pack_strided<Bytes, 3>(segment_count, source, destination);
    if (source_stride == 4 * element_size) return pack_strided<Bytes, 4>(segment_count, source, destination);
  }
#pragma GCC unroll 4   // without unrolling, the speed of this short loop depends on the alignment of its code
  for (; segment_count != 0; --segment_count, source += source_stride, destination += destination_stride)
    std::memcpy(destination, source, Bytes);
}

// Copies segments whose size is between Bytes and 2 * Bytes. Each segment is copied as two blocks of this many bytes,
// one at its start and one at its end, which may overlap.
template <size_t Bytes>
void copy_overlapping_pairs(size_t segment_bytes, size_t segment_count, const std::byte* source,
                            ptrdiff_t source_stride, std::byte* destination, ptrdiff_t destination_stride) {
  struct block { std::byte content[Bytes]; } first_block, last_block;
  for (; segment_count != 0; --segment_count, source += source_stride, destination += destination_stride) {
    std::memcpy(&first_block, source, Bytes);
    std::memcpy(&last_block, source + segment_bytes - Bytes, Bytes);
    std::memcpy(destination, &first_block, Bytes);
    std::memcpy(destination + segment_bytes - Bytes, &last_block, Bytes);
  }
}

// Copies segments of more than 64 bytes in blocks of 64 bytes. The last block may overlap the previous one.
void copy_long_segments(size_t segment_bytes, size_t segment_count, const std::byte* source, ptrdiff_t source_stride,
                        std::byte* destination, ptrdiff_t destination_stride) {
  struct block { std::byte content[64]; } current_block, last_block;
  for (; segment_count != 0; --segment_count, source += source_stride, destination += destination_stride) {
    if (segment_bytes > max_short_segment) {
      std::memcpy(destination, source, segment_bytes);
      continue;
    }
    std::memcpy(&last_block, source + segment_bytes - sizeof last_block, sizeof last_block);
    for (size_t offset = 0; offset < segment_bytes - sizeof last_block; offset += sizeof current_block) {
      std::memcpy(&current_block, source + offset, sizeof current_block);
      std::memcpy(destination + offset, &current_block, sizeof current_block);
    }
    std::memcpy(destination + segment_bytes - sizeof last_block, &last_block, sizeof last_block);
  }
}

template <auto Copy> void copy_each_row(const segment_rows& layout, const std::byte* source, std::byte* destination) {
  const auto [segment_bytes, segments_per_row, row_count, source_strides, destination_strides] = layout;
  for (size_t r = 0; r < row_count;
       ++r, source += source_strides.row_stride, destination += destination_strides.row_stride)
    Copy(segment_bytes, segments_per_row, source, source_strides.segment_stride, destination,
         destination_strides.segment_stride);
}
struct segment_size_kernels {
  decltype(segment_copy_kernels::copy) copy;
  decltype(segment_copy_kernels::copy_rows) copy_rows;
};
template <auto Copy>
constexpr segment_size_kernels make_size_kernels = {.copy = Copy, .copy_rows = copy_each_row<Copy>};

// Returns the functions that copy many segments of the same size. A segment consists of contiguous bytes.
// `copy_word_segments` is for a single word of 1, 2, 4 or 8 bytes, `copy_overlapping_pairs<n>` for n to 2 * n bytes,
// and `copy_long_segments` for more than 64 bytes. `segment_bytes` must not be 0.
const segment_size_kernels& select_kernels_for_size(size_t segment_bytes) {
  // For segments of exactly 1, 2, 4 and 8 bytes.
  static constexpr segment_size_kernels word_kernels[] = {
      make_size_kernels<copy_word_segments<1>>, make_size_kernels<copy_word_segments<2>>,
      make_size_kernels<copy_word_segments<4>>, make_size_kernels<copy_word_segments<8>>};
  // For segments of up to 4, 8, 16, 32 and 64 bytes, so the index is the binary logarithm of this limit minus 2.
  static constexpr segment_size_kernels pair_kernels[] = {
      make_size_kernels<copy_overlapping_pairs<2>>, make_size_kernels<copy_overlapping_pairs<4>>,
      make_size_kernels<copy_overlapping_pairs<8>>, make_size_kernels<copy_overlapping_pairs<16>>,
      make_size_kernels<copy_overlapping_pairs<32>>};
  static constexpr segment_size_kernels long_kernels = make_size_kernels<copy_long_segments>;
  if (segment_bytes <= 8 && std::has_single_bit(segment_bytes)) return word_kernels[std::countr_zero(segment_bytes)];
  const auto log2_rounded_up = std::bit_width(segment_bytes - 1);
  if (segment_bytes <= 64) return pair_kernels[log2_rounded_up - 2];
  return long_kernels;
}

#ifdef __AVX512BW__
// Copies contiguous segments to a strided destination, for example to some columns of a matrix. Sizes must be multiples
// of 2 bytes. Returns the number of copied segments. The caller must copy the remaining ones.
//
// Each masked store writes several segments. For example, segments of two words are copied to the first two of three
// columns, and the third column keeps its old words:
//
//   loaded:  a0 a1 b0 b1 c0 c1 ...
//   stored:  a0 a1 -- b0 b1 -- c0 c1 -- ...
size_t interleave_columns(size_t segment_bytes, size_t segment_count, const std::byte* source, std::byte* destination,
                          size_t destination_stride) {
  // A vector has 32 words of 2 bytes.
  const size_t segment_words = segment_bytes / 2, word_stride = destination_stride / 2;
  const size_t segments_per_store = (32 - segment_words) / word_stride + 1;
  const size_t words_per_store = segments_per_store * segment_words;
  uint16_t word_indices[32] = {};                // for each word of the destination, the index of the loaded word
  uint32_t store_mask = 0;
  for (size_t i = 0; i < words_per_store; ++i) {
    const size_t position = i / segment_words * word_stride + i % segment_words;
    word_indices[position] = static_cast<uint16_t>(i);
    store_mask |= 1u << position;
  }
  const __m512i indices = _mm512_loadu_si512(word_indices);
  // There are fewer than 32 words, because a store skips the words between the segments.
  const uint32_t load_mask = (1u << words_per_store) - 1;
  const size_t store_count = segment_count / segments_per_store;
  for (size_t i = 0; i < store_count; ++i) {
    const __m512i words = _mm512_maskz_loadu_epi16(load_mask, source);
    _mm512_mask_storeu_epi16(destination, store_mask, _mm512_permutexvar_epi16(indices, words));
    source += segments_per_store * segment_bytes;
    destination += segments_per_store * destination_stride;
  }
  return store_count * segments_per_store;
}
#endif

// Copies `segment_count` segments of `segment_bytes` contiguous bytes, with the fastest function for this size. The
// strides are the distances in bytes between the starts of successive segments.
//
// With AVX-512, `interleave_columns` copies contiguous segments to narrow columns, which are parts of rows of up to 16
// bytes. Only the last segments are then copied by the function for their size.
void copy_segments(size_t segment_bytes, size_t segment_count, const std::byte* source, ptrdiff_t source_stride,
                   std::byte* destination, ptrdiff_t destination_stride) {
#ifdef __AVX512BW__
  constexpr ptrdiff_t max_interleaved_stride = 16;   // so that a store of 64 bytes writes at least four segments
  const auto segment_size = static_cast<ptrdiff_t>(segment_bytes);
  const bool are_narrow_columns = source_stride == segment_size && destination_stride > segment_size &&
                                  destination_stride <= max_interleaved_stride;
  const bool consist_of_words = segment_size % 2 == 0 && destination_stride % 2 == 0;
  if (are_narrow_columns && consist_of_words) {
    const size_t copied_count =
        interleave_columns(segment_bytes, segment_count, source, destination, static_cast<size_t>(destination_stride));
    segment_count -= copied_count;
    source += copied_count * segment_bytes;
    destination += static_cast<ptrdiff_t>(copied_count) * destination_stride;
  }
#endif
  if (segment_bytes == 0) return;
  select_kernels_for_size(segment_bytes)
      .copy(segment_bytes, segment_count, source, source_stride, destination, destination_stride);
}

void copy_rows(const segment_rows& layout, const std::byte* source, std::byte* destination) {
  if (layout.segment_bytes != 0) select_kernels_for_size(layout.segment_bytes).copy_rows(layout, source, destination);
}

// --- Permuted bytes --------------------------------------------------------------------------------------------------

// Permutes the bytes of a 16-byte vector: byte i of the destination is byte indices[i] of the source.
struct byte_shuffle {
  static constexpr ptrdiff_t size = 16;
  __m128i indices;
  explicit byte_shuffle(const uint8_t* byte_indices)
      : indices(_mm_loadu_si128(reinterpret_cast<const __m128i*>(byte_indices))) {}
  void apply(const std::byte* source, std::byte* destination) const {
    const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(source));
    _mm_storeu_si128(reinterpret_cast<__m128i*>(destination), _mm_shuffle_epi8(block, indices));
  }
};
#ifdef __AVX512BW__
// Permutes the 2-byte words of a 64-byte vector. Can permute elements of two or more bytes.
struct word_shuffle {
  static constexpr ptrdiff_t size = 64;
  __m512i indices;
  explicit word_shuffle(const uint8_t* byte_indices) {
    uint16_t word_indices[size / 2];
    for (size_t i = 0; i < size / 2; ++i) word_indices[i] = byte_indices[2 * i] / 2;
    indices = _mm512_loadu_si512(word_indices);
  }
  void apply(const std::byte* source, std::byte* destination) const {
    _mm512_storeu_si512(destination, _mm512_permutexvar_epi16(indices, _mm512_loadu_si512(source)));
  }
};
#else
using word_shuffle = byte_shuffle;
#endif

// Describes how vector shuffles permute rows. One shuffle handles as many rows as fit into a vector, both in the source
// and in the destination. Vectors never access memory outside the rows, so some rows at both ends are copied byte by
// byte instead.
struct shuffle_plan {
  ptrdiff_t rows_per_shuffle;
  // Offset of the first byte that a shuffle loads, relative to the start of the first of its rows. If the stride is
  // negative, the last of these rows comes first in memory, so the load begins there.
  ptrdiff_t load_offset;
  ptrdiff_t head_rows;          // number of rows before the first shuffle, copied byte by byte
  ptrdiff_t shuffle_count;
};

// A range of bytes, relative to the start of a source row.
struct byte_range { ptrdiff_t begin, end; };

// Returns the memory that contains `row_count` source rows. `first_row` is the memory of the first one.
byte_range span_rows(byte_range first_row, ptrdiff_t row_stride, ptrdiff_t row_count) {
  // If the stride is negative, the last row comes first in memory.
  const ptrdiff_t last_row_offset = (row_count - 1) * row_stride;
  return {.begin = first_row.begin + std::min<ptrdiff_t>(0, last_row_offset),
          .end = first_row.end + std::max<ptrdiff_t>(0, last_row_offset)};
}

// Plans the vector shuffles that permute the bytes within each of many short rows, for example to swap color channels.
// One shuffle permutes `rows_per_shuffle` rows. For example, a vector of 16 bytes holds five pixels of 3 bytes.
// `vector_size` is the number of bytes that a shuffle loads and stores. It is at least `max_permuted_row_bytes`, so a
// row fits into a vector.
//
// Shuffles must not access memory outside the rows. So the first rows (`head_rows`) are copied without them if a load
// would begin too early, and only `shuffle_count` shuffles follow. `span_rows` returns the memory of successive rows. A
// load begins at the start of this memory (`load_offset`). If the stride is negative, this is in the last of the rows.
shuffle_plan plan_shuffles(const row_permutation& permutation, ptrdiff_t vector_size) {
  const ptrdiff_t row_bytes = static_cast<ptrdiff_t>(permutation.row_bytes);
  const ptrdiff_t row_count = static_cast<ptrdiff_t>(permutation.row_count);
  const ptrdiff_t row_stride = permutation.source_row_stride;
  const auto [min_offset, max_offset] =
      std::minmax_element(permutation.source_offsets, permutation.source_offsets + row_bytes);
  const byte_range first_row = {.begin = *min_offset, .end = *max_offset + 1};
  const ptrdiff_t source_row_bytes = first_row.end - first_row.begin;
  const ptrdiff_t rows_per_load = 1 + (vector_size - source_row_bytes) / std::abs(row_stride);
  const ptrdiff_t rows_per_store = vector_size / row_bytes;
  const ptrdiff_t rows_per_shuffle = std::min(rows_per_store, rows_per_load);
  const ptrdiff_t load_offset = span_rows(first_row, row_stride, rows_per_shuffle).begin;
  const byte_range source = span_rows(first_row, row_stride, row_count);

  // Returns how many shuffles can be executed from a row on without leaving the memory of the rows.
  const auto count_shuffles = [&](ptrdiff_t row) -> ptrdiff_t {
    const ptrdiff_t load_begin = row * row_stride + load_offset, load_end = load_begin + vector_size;
    if (load_begin < source.begin || load_end > source.end) return 0;
    const ptrdiff_t destination_bytes_left = (row_count - row) * row_bytes - vector_size;
    if (destination_bytes_left < 0) return 0;
    // Each load begins after the previous one, or before it if the stride is negative.
    const ptrdiff_t source_bytes_left = row_stride > 0 ? source.end - load_end : load_begin - source.begin;
    return 1 + std::min(source_bytes_left / (rows_per_shuffle * std::abs(row_stride)),
                        destination_bytes_left / (rows_per_shuffle * row_bytes));
  };
  ptrdiff_t head_rows = 0;
  while (head_rows < row_count && count_shuffles(head_rows) == 0) ++head_rows;
  return {.rows_per_shuffle = rows_per_shuffle,
          .load_offset = load_offset,
          .head_rows = head_rows,
          .shuffle_count = head_rows < row_count ? count_shuffles(head_rows) : 0};
}

// Returns the shuffle that permutes `rows_per_shuffle` rows. Its indices are relative to the first loaded byte.
template <class Shuffle> Shuffle make_shuffle(const row_permutation& permutation, const shuffle_plan& plan) {
  uint8_t byte_indices[Shuffle::size] = {};
  uint8_t* next_index = byte_indices;
  for (ptrdiff_t r = 0; r < plan.rows_per_shuffle; ++r)
    for (size_t i = 0; i < permutation.row_bytes; ++i) {
      const ptrdiff_t source_offset = r * permutation.source_row_stride + permutation.source_offsets[i];
      *next_index = static_cast<uint8_t>(source_offset - plan.load_offset);
      ++next_index;
    }
  return Shuffle(byte_indices);
}

void permute_rows_bytewise(const row_permutation& permutation, ptrdiff_t first_row, ptrdiff_t end_row,
                           const std::byte* source, std::byte* destination) {
  const ptrdiff_t row_bytes = static_cast<ptrdiff_t>(permutation.row_bytes);
  for (ptrdiff_t r = first_row; r < end_row; ++r)
    for (ptrdiff_t i = 0; i < row_bytes; ++i)
      destination[r * row_bytes + i] = source[r * permutation.source_row_stride + permutation.source_offsets[i]];
}

// Permutes the bytes within each row with vector shuffles, each of which permutes several rows. `plan` tells how many,
// and for which rows a shuffle would access memory outside the tensors. These are the first and the last rows, which
// are copied byte by byte. A store may write invalid bytes after its rows, which the store for the next rows
// overwrites. The permutation is repeated for a batch of such groups of rows.
template <class Shuffle>
void permute_rows_with(const row_permutation& permutation, const std::byte* source, std::byte* destination) {
  const shuffle_plan plan = plan_shuffles(permutation, Shuffle::size);
  const Shuffle shuffle = make_shuffle<Shuffle>(permutation, plan);
  const ptrdiff_t row_bytes = static_cast<ptrdiff_t>(permutation.row_bytes);
  const ptrdiff_t row_stride = permutation.source_row_stride;
  const ptrdiff_t end_of_shuffles = plan.head_rows + plan.shuffle_count * plan.rows_per_shuffle;
  for (size_t batch = 0; batch < permutation.batch_count; ++batch) {
    permute_rows_bytewise(permutation, 0, plan.head_rows, source, destination);
    // A load begins at the lowest address of its rows. If the stride is negative, this is in the last of them.
    const std::byte* input = source + plan.head_rows * row_stride + plan.load_offset;
    std::byte* output = destination + plan.head_rows * row_bytes;
    for (ptrdiff_t i = 0; i < plan.shuffle_count; ++i) {
      shuffle.apply(input, output);
      input += plan.rows_per_shuffle * row_stride;
      output += plan.rows_per_shuffle * row_bytes;
    }
    permute_rows_bytewise(permutation, end_of_shuffles, static_cast<ptrdiff_t>(permutation.row_count), source,
                          destination);
    source += permutation.source_batch_stride;
    destination += permutation.destination_batch_stride;
  }
}

void permute_rows(const row_permutation& permutation, const std::byte* source, std::byte* destination) {
  if (permutation.row_count == 0) return;
  if (permutation.element_bytes == 1) permute_rows_with<byte_shuffle>(permutation, source, destination);
  else permute_rows_with<word_shuffle>(permutation, source, destination);
}

}  // namespace

constinit const segment_copy_kernels segment_copy_table = {
    .copy = copy_segments, .copy_rows = copy_rows, .permute_rows = permute_rows};

}  // namespace velt::VELT_ISA
