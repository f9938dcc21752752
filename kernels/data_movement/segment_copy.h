// Strided copies of many short segments of contiguous bytes, such as columns, channels, or every second element.
#pragma once

#include "foundation/kernel_builds.h"

#include <algorithm>
#include <cstddef>
#include <cstdlib>

namespace velt {

// In bytes. Longer segments are copied faster by one memcpy each.
inline constexpr size_t max_short_segment = 4096;

// A strided layout of segments in rows. Strides are in bytes, and may be negative or 0.
struct segment_rows {
  size_t segment_bytes, segments_per_row, rows;
  struct strides { ptrdiff_t segment_stride, row_stride; } source, destination;
};

// Rows of at most `max_permuted_row_bytes` bytes, which are contiguous in the destination. The bytes of a row are
// permuted, but within as few bytes of the source: swapped color channels, pixels without one channel, mirrored images.
inline constexpr size_t max_permuted_row_bytes = 16;
struct permuted_rows {
  size_t element_bytes, row_bytes, rows;         // element_bytes: bytes that stay adjacent
  ptrdiff_t source_row_stride;                   // in bytes, not 0
  ptrdiff_t source_offsets[max_permuted_row_bytes];  // of each byte of a row, from the start of the row in the source
  size_t batch_count = 1;                        // number of such groups of rows; strides in bytes
  ptrdiff_t source_batch_stride = 0, destination_batch_stride = 0;

  // Whether vector shuffles support this permutation, and there are enough rows for them to pay.
  bool is_applicable() const {
    constexpr auto max_distance = static_cast<ptrdiff_t>(max_permuted_row_bytes);
    const auto [min_offset, max_offset] = std::minmax_element(source_offsets, source_offsets + row_bytes);
    return rows >= 32 && source_row_stride != 0 && std::abs(source_row_stride) <= max_distance &&
           *max_offset - *min_offset < max_distance;
  }
};
struct segment_copy_kernels {
  void (*copy)(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_step, std::byte* destination,
               ptrdiff_t destination_step);
  void (*copy_rows)(const segment_rows&, const std::byte* source, std::byte* destination);
  void (*permute_rows)(const permuted_rows&, const std::byte* source, std::byte* destination);
};
VELT_BUILDS(segment_copy_kernels, segment_copy_table);

// Copies `count` segments of `bytes` bytes: segment i from source + i * source_stride to destination + i *
// destination_stride. Source and destination don't overlap.
inline void copy_segments(size_t bytes, size_t count, const std::byte* source, ptrdiff_t source_stride,
                          std::byte* destination, ptrdiff_t destination_stride) {
  for_this_processor(segment_copy_table).copy(bytes, count, source, source_stride, destination, destination_stride);
}

}  // namespace velt
