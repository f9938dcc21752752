#include "kernels/convolution/rows.h"

#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <cassert>
#include <type_traits>

namespace velt {
namespace {

// Merges the rows into a single row if they are contiguous both in the image and in the fp32 buffer.
row_view merge_contiguous_rows(const row_view& rows, size_t stride) {
  const bool is_contiguous = rows.column_stride == 1 && rows.row_stride == static_cast<ptrdiff_t>(rows.row_length) &&
                             stride == rows.row_length;
  return is_contiguous ? row_view{rows.data, 0, 1, 1, rows.row_count * rows.row_length} : rows;
}

template <class T> void store_strided(const T* in, size_t n, void* out, ptrdiff_t stride) {
  const auto write_elements = [&](auto constant_stride) {
#pragma GCC unroll 4
    for (size_t i = 0; i < n; ++i) static_cast<T*>(out)[static_cast<ptrdiff_t>(i) * constant_stride] = in[i];
  };
  // The constant stride lets the compiler vectorize the loop.
  if (stride == 2) write_elements(std::integral_constant<ptrdiff_t, 2>());
  else write_elements(stride);
}

// Converts fp32 values to the type of the output, and stores them with a stride.
void convert_to_strided(const element_conversion& from_fp32, const float* in, size_t n, std::byte* out,
                        ptrdiff_t stride) {
  if (from_fp32.is_plain_copy()) return store_strided(in, n, out, stride);
  assert(from_fp32.destination_size() == sizeof(uint16_t));
  constexpr size_t chunk_length = 512;
  uint16_t converted_chunk[chunk_length];
  for (size_t i = 0; i < n; i += chunk_length) {
    const size_t count = std::min(chunk_length, n - i);
    from_fp32.convert(count, in + i, converted_chunk);
    store_strided(converted_chunk, count, out + static_cast<ptrdiff_t>(i * sizeof(uint16_t)) * stride, stride);
  }
}

// Converts strided elements to fp32. For small strides, also converts the elements between them, since that is faster
// than converting single elements.
void convert_from_strided(const element_conversion& to_fp32, const std::byte* in, size_t n, size_t stride, float* out) {
  constexpr size_t max_converted = 512, max_stride = 4;
  if (stride == 0 || stride > max_stride) return to_fp32.convert_transposed(1, n, in, stride, out, n);
  float converted_chunk[max_converted];
  for (size_t i = 0, count; i < n; i += count) {
    count = std::min(n - i, max_converted / stride);
    to_fp32.convert((count - 1) * stride + 1, in + i * stride * to_fp32.source_size(), converted_chunk);
    select_kernels_for_cpu(convolution_table)
        .copy_rows({converted_chunk, 0, static_cast<ptrdiff_t>(stride), 1, count, out + i, 0});
  }
}

}  // namespace

void read_rows_as_fp32(const element_conversion& to_fp32, const row_view& rows, float* out, size_t out_stride) {
  const row_view merged = merge_contiguous_rows(rows, out_stride);
  if (to_fp32.is_plain_copy())
    return select_kernels_for_cpu(convolution_table)
        .copy_rows({static_cast<const float*>(merged.data), merged.row_stride, merged.column_stride, merged.row_count,
                    merged.row_length, out, out_stride});
  const auto* row = static_cast<const std::byte*>(merged.data);
  const ptrdiff_t row_bytes = merged.row_stride * static_cast<ptrdiff_t>(to_fp32.source_size());
  for (size_t i = 0; i < merged.row_count; ++i, out += out_stride, row += row_bytes) {
    for (size_t k = 0; k < merged.row_length * to_fp32.source_size(); k += 64) __builtin_prefetch(row + row_bytes + k);
    if (merged.column_stride == 1) to_fp32.convert(merged.row_length, row, out);
    else convert_from_strided(to_fp32, row, merged.row_length, static_cast<size_t>(merged.column_stride), out);
  }
}

void write_fp32_rows(const element_conversion& from_fp32, const float* in, size_t in_stride, const row_view& rows) {
  const row_view merged = merge_contiguous_rows(rows, in_stride);
  if (from_fp32.is_plain_copy() && merged.column_stride == 1 && merged.row_count > 1)
    return select_kernels_for_cpu(convolution_table)
        .copy_rows({in, static_cast<ptrdiff_t>(in_stride), 1, merged.row_count, merged.row_length,
                    static_cast<float*>(merged.data), static_cast<size_t>(merged.row_stride)});
  auto* row = static_cast<std::byte*>(merged.data);
  for (size_t i = 0; i < merged.row_count; ++i, in += in_stride) {
    if (merged.column_stride == 1) from_fp32.convert(merged.row_length, in, row);
    else convert_to_strided(from_fp32, in, merged.row_length, row, merged.column_stride);
    row += merged.row_stride * static_cast<ptrdiff_t>(from_fp32.destination_size());
  }
}

}  // namespace velt
