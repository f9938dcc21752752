// Strided copies of many short segments, each of which consists of contiguous bytes. Examples are columns of a matrix,
// channels of an image, or every second element.
#pragma once

#include "foundation/kernel_builds.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>

namespace velt {

// Vector loads and stores copy segments of up to this many bytes. For longer segments, one memcpy per segment is
// faster.
inline constexpr size_t max_short_segment = 4096;

// Describes a copy of `row_count` rows, each of which has `segments_per_row` segments of `segment_bytes` contiguous
// bytes. Strides are in bytes, and may be negative or 0.
struct segment_rows {
  size_t segment_bytes, segments_per_row, row_count;
  struct strides { ptrdiff_t segment_stride, row_stride; } source, destination;
};

// Describes a copy that permutes the bytes within each row of the source. Examples are pixels with swapped color
// channels, pixels that lose a channel, or mirrored images. In the destination, each row has at most
// `max_permuted_row_bytes` bytes, and all rows are contiguous. In the source, the bytes of a row must lie within
// `max_permuted_row_bytes` bytes.
inline constexpr size_t max_permuted_row_bytes = 16;
struct row_permutation {
  size_t element_bytes, row_bytes, row_count;         // `element_bytes` is the number of bytes that stay adjacent
  ptrdiff_t source_row_stride;                   // in bytes, not 0
  // source_offsets[i]: position of byte i of a destination row, relative to the start of the source row.
  ptrdiff_t source_offsets[max_permuted_row_bytes];
  // The copy permutes `batch_count` groups of rows. The strides are the distances between the starts of successive
  // groups, in bytes.
  size_t batch_count = 1;
  ptrdiff_t source_batch_stride = 0, destination_batch_stride = 0;

  // Whether vector shuffles can execute this permutation, and there are enough rows for them to be faster than other
  // copies.
  bool can_shuffle_rows() const {
    constexpr auto max_distance = static_cast<ptrdiff_t>(max_permuted_row_bytes);
    const auto [min_offset, max_offset] = std::minmax_element(source_offsets, source_offsets + row_bytes);
    return row_count >= 32 && source_row_stride != 0 && std::abs(source_row_stride) <= max_distance &&
           *max_offset - *min_offset < max_distance;
  }
};
struct segment_copy_kernels {
  void (*copy)(size_t segment_bytes, size_t segment_count, const std::byte* source, ptrdiff_t source_step,
               std::byte* destination, ptrdiff_t destination_step);
  void (*copy_rows)(const segment_rows&, const std::byte* source, std::byte* destination);
  void (*permute_rows)(const row_permutation&, const std::byte* source, std::byte* destination);
};
VELT_BUILDS(segment_copy_kernels, segment_copy_table);

// `count` segments of `bytes` contiguous bytes. Segment i begins at first + i * stride. Strides are in bytes.
struct segments { size_t bytes, count; };
struct source_segments { const std::byte* first; ptrdiff_t stride; };
struct destination_segments { std::byte* first; ptrdiff_t stride; };

// Copies segments. Source and destination must not overlap.
//
//   copy_segments({.bytes = element_size, .count = n}, {in, in_stride}, {out, out_stride});
inline void copy_segments(const segments& copied, const source_segments& source,
                          const destination_segments& destination) {
  select_kernels_for_cpu(segment_copy_table)
      .copy(copied.bytes, copied.count, source.first, source.stride, destination.first, destination.stride);
}

}  // namespace velt
