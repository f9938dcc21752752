#include "kernels/conversion/conversion_table.h"

#include <algorithm>
#include <bit>
#include <cassert>

namespace velt {
namespace {

constexpr size_t chunk_size = 512;       // number of elements per chunk, if conversions need an intermediate buffer

const conversion_kernels& get_conversion_kernels() { return select_kernels_for_cpu(conversion_kernel_table); }

copy_factor convert_factor(VELTDataType type, float x) {
  copy_factor factor{x, x != 0};         // if the type is boolean, a factor of NaN counts as true
  dispatch_by_type(type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::is_integral_v<T>) factor.as_integer = static_cast<std::make_unsigned_t<T>>(truncate_to<T>(x));
    else if constexpr (!std::is_same_v<T, boolean>) factor.as_float = to_float(from_float<T>(x));
  });
  return factor;
}

}  // namespace

int convert_elements(size_t n, VELTDataType source_type, const void* source,
                     VELTDataType destination_type, void* destination) {
  const element_conversion conversion(source_type, destination_type);
  if (!conversion) return -1;
  conversion.convert(n, source, destination);
  return 0;
}

int convert_values(size_t n, VELTDataType source_type, const void* source, quantization source_quantization,
                   VELTDataType destination_type, void* destination, quantization destination_quantization) {
  const element_conversion to_fp32(source_type, VELTDataTypeFloat32, {.source_quantization = source_quantization});
  const element_conversion from_fp32(VELTDataTypeFloat32, destination_type);
  if (!to_fp32 || !from_fp32) return -1;
  if (destination_type == VELTDataTypeFloat32) return to_fp32.convert(n, source, destination), 0;
  const convert_kernel quantize = get_conversion_kernels().quantize[whole_byte_types::index_of(destination_type)];
  float fp32_values[chunk_size];
  for (size_t first_element = 0; first_element < n; first_element += chunk_size) {
    const size_t count = std::min(chunk_size, n - first_element);
    to_fp32.convert(count, static_cast<const std::byte*>(source) + first_element * to_fp32.source_size(), fp32_values);
    quantize(static_cast<std::byte*>(destination) + first_element * from_fp32.destination_size(), fp32_values, count,
             destination_quantization);
  }
  return 0;
}

element_conversion::element_conversion(VELTDataType source_type, VELTDataType destination_type,
                                       const copy_options& options)
    : source_size_(element_bytes(source_type)), destination_size_(element_bytes(destination_type)),
      has_same_type_(source_type == destination_type), accumulate_(options.accumulate),
      round_product_(options.round_product), source_quantization_(options.source_quantization) {
  const size_t source_index = whole_byte_types::index_of(source_type),
               destination_index = whole_byte_types::index_of(destination_type);
  if (source_index == whole_byte_types::size || destination_index == whole_byte_types::size) return;
  convert_kernel_ = get_conversion_kernels().convert[source_index][destination_index];
  if (options.factor == 1 && !options.accumulate && !options.adds_zero) return;
  scale_kernel_ = get_conversion_kernels().scale[destination_index];
  factor_ = convert_factor(destination_type, options.factor);
  if (options.adds_zero) factor_.addend = 0;
}

void element_conversion::convert(size_t n, const void* source, void* destination) const {
  if (!scale_kernel_) return convert_kernel_(destination, source, n, source_quantization_);
  if (has_same_type_) return scale_kernel_(destination, source, n, factor_, accumulate_, round_product_);
  alignas(64) std::byte converted[chunk_size * sizeof(uint64_t)];
  for (size_t first_element = 0; first_element < n; first_element += chunk_size) {
    const size_t count = std::min(chunk_size, n - first_element);
    convert_kernel_(converted, static_cast<const std::byte*>(source) + first_element * source_size_, count,
                    source_quantization_);
    scale_kernel_(static_cast<std::byte*>(destination) + first_element * destination_size_, converted, count, factor_,
                  accumulate_, round_product_);
  }
}

// Converts and transposes in blocks, so that whole cache lines of the source are read and long runs are written. Blocks
// are first transposed to a buffer, and then converted. With at most four source rows, such as the channels of an
// image, rows are first converted, and then transposed, unless results are added to the destination.
void element_conversion::convert_transposed(size_t width, size_t height, const void* source, size_t source_stride,
                                            void* destination, size_t destination_stride, bool streaming) const {
  if (is_plain_copy())
    return transpose_2d(source_size_, width, height, source, source_stride, destination, destination_stride, streaming);
  constexpr size_t cache_line = 64, buffer_size = 256 * cache_line, max_short_rows = 4;
  alignas(cache_line) std::byte buffer[buffer_size];
  const auto source_ptr = [&](size_t x, size_t y) {
    return static_cast<const std::byte*>(source) + (y * source_stride + x) * source_size_;
  };
  const auto destination_ptr = [&](size_t x, size_t y) {
    return static_cast<std::byte*>(destination) + (x * destination_stride + y) * destination_size_;
  };
  const auto max_buffer_row_length = [](size_t rows, size_t element_size) {
    return buffer_size / rows / element_size / cache_line * cache_line;
  };
  if (height <= max_short_rows && !accumulate_) {
    const size_t buffer_stride = max_buffer_row_length(max_short_rows, destination_size_);
    for (size_t x = 0; x < width; x += buffer_stride) {
      const size_t column_count = std::min(buffer_stride, width - x);
      for (size_t y = 0; y < height; ++y)
        convert(column_count, source_ptr(x, y), buffer + y * buffer_stride * destination_size_);
      transpose_2d(destination_size_, column_count, height, buffer, buffer_stride, destination_ptr(x, 0),
                   destination_stride);
    }
    return;
  }
  const size_t block_width = std::clamp<size_t>(width, 1, cache_line / source_size_),
               buffer_stride = max_buffer_row_length(block_width, source_size_);
  for (size_t y = 0; y < height; y += buffer_stride)
    for (size_t x = 0; x < width; x += block_width) {
      const size_t column_count = std::min(block_width, width - x), row_count = std::min(buffer_stride, height - y);
      // Prefetches the next block of each row, because the hardware prefetcher doesn't detect large strides.
      for (size_t i = 0; i < row_count && x + column_count < width; ++i)
        __builtin_prefetch(source_ptr(x, y + i) + cache_line);
      transpose_2d(source_size_, column_count, row_count, source_ptr(x, y), source_stride, buffer, buffer_stride);
      for (size_t i = 0; i < column_count; ++i)
        convert(row_count, buffer + i * buffer_stride * source_size_, destination_ptr(x + i, y));
    }
}

void transpose_2d(size_t element_size, size_t width, size_t height, const void* source, size_t source_stride,
                  void* destination, size_t destination_stride, bool streaming) {
  assert(std::has_single_bit(element_size) && element_size <= 8);
  const transpose_kernels& table = select_kernels_for_cpu(transpose_kernel_table);
  table.by_size[std::countr_zero(element_size)](width, height, static_cast<const std::byte*>(source), source_stride,
                                                static_cast<std::byte*>(destination), destination_stride, streaming);
}

}  // namespace velt
