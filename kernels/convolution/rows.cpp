#include "kernels/convolution/rows.h"

#include "kernels/convolution/term_kernels.h"

#include <algorithm>
#include <cassert>
#include <type_traits>

namespace velt {
namespace {

// Whether the rows are contiguous both in the image and in the fp32 buffer, so that they count as a single long row.
bool are_rows_contiguous(const row_view& rows, size_t fp32_stride) {
  return rows.column_stride == 1 && rows.row_stride == static_cast<ptrdiff_t>(rows.row_length) &&
         fp32_stride == rows.row_length;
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

// Converts n elements, which are `stride` elements apart, to contiguous fp32 values.
void convert_from_strided(const element_conversion& to_fp32, const std::byte* in, size_t n, size_t stride, float* out) {
  // For small strides, converting also the elements between the strided ones is faster than converting single elements.
  constexpr size_t max_stride = 4;
  if (stride == 0 || stride > max_stride) {
    constexpr size_t column_count = 1;
    return to_fp32.convert_transposed({.width = column_count, .height = n}, {in, stride}, {out, n});
  }
  constexpr size_t max_converted = 512;
  float converted_chunk[max_converted];
  const size_t chunk_length = max_converted / stride;
  for (size_t i = 0; i < n; i += chunk_length) {
    const size_t count = std::min(n - i, chunk_length);
    to_fp32.convert((count - 1) * stride + 1, in + i * stride * to_fp32.source_size(), converted_chunk);
    select_kernels_for_cpu(convolution_table)
        .copy_rows({.in = converted_chunk,
                    .row_stride = 0,
                    .column_stride = static_cast<ptrdiff_t>(stride),
                    .row_count = 1,
                    .row_length = count,
                    .out = out + i,
                    .out_row_stride = 0});
  }
}

void prefetch_bytes(const std::byte* data, size_t size) {
  constexpr size_t cache_line_size = 64;
  for (size_t i = 0; i < size; i += cache_line_size) __builtin_prefetch(data + i);
}

}  // namespace

// Contiguous rows are converted as a single one. Other fp32 rows are copied by a kernel, and rows of other types are
// converted one by one, while the next one is prefetched.
void read_rows_as_fp32(const element_conversion& to_fp32, const row_view& rows, float* out, size_t out_stride) {
  if (are_rows_contiguous(rows, out_stride)) return to_fp32.convert(rows.row_count * rows.row_length, rows.data, out);
  if (to_fp32.is_plain_copy())
    return select_kernels_for_cpu(convolution_table)
        .copy_rows({.in = static_cast<const float*>(rows.data),
                    .row_stride = rows.row_stride,
                    .column_stride = rows.column_stride,
                    .row_count = rows.row_count,
                    .row_length = rows.row_length,
                    .out = out,
                    .out_row_stride = out_stride});
  const auto* row = static_cast<const std::byte*>(rows.data);
  const ptrdiff_t row_stride_bytes = rows.row_stride * static_cast<ptrdiff_t>(to_fp32.source_size());
  for (size_t i = 0; i < rows.row_count; ++i) {
    const std::byte* const next_row = row + row_stride_bytes;
    prefetch_bytes(next_row, rows.row_length * to_fp32.source_size());
    if (rows.column_stride == 1) to_fp32.convert(rows.row_length, row, out);
    else convert_from_strided(to_fp32, row, rows.row_length, static_cast<size_t>(rows.column_stride), out);
    row = next_row;
    out += out_stride;
  }
}

// Contiguous rows are converted as a single one. Several fp32 rows with contiguous elements are copied by a kernel, and
// other rows are converted one by one.
void write_fp32_rows(const element_conversion& from_fp32, const float* in, size_t in_stride, const row_view& rows) {
  if (are_rows_contiguous(rows, in_stride)) return from_fp32.convert(rows.row_count * rows.row_length, in, rows.data);
  if (from_fp32.is_plain_copy() && rows.column_stride == 1 && rows.row_count > 1)
    return select_kernels_for_cpu(convolution_table)
        .copy_rows({.in = in,
                    .row_stride = static_cast<ptrdiff_t>(in_stride),
                    .column_stride = 1,
                    .row_count = rows.row_count,
                    .row_length = rows.row_length,
                    .out = static_cast<float*>(rows.data),
                    .out_row_stride = static_cast<size_t>(rows.row_stride)});
  auto* row = static_cast<std::byte*>(rows.data);
  const ptrdiff_t row_stride_bytes = rows.row_stride * static_cast<ptrdiff_t>(from_fp32.destination_size());
  for (size_t i = 0; i < rows.row_count; ++i) {
    write_fp32_row(from_fp32, in, rows.row_length, row, rows.column_stride);
    row += row_stride_bytes;
    in += in_stride;
  }
}

void write_fp32_row(const element_conversion& from_fp32, const float* in, size_t row_length, void* out,
                    ptrdiff_t column_stride) {
  if (column_stride == 1) from_fp32.convert(row_length, in, out);
  else convert_to_strided(from_fp32, in, row_length, static_cast<std::byte*>(out), column_stride);
}

}  // namespace velt
