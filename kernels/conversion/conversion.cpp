#include "kernels/conversion/conversion_table.h"

#include <algorithm>
#include <bit>
#include <cassert>

namespace velt {
namespace {

constexpr size_t chunk_size = 512;       // number of elements per chunk, if conversions need an intermediate buffer

const conversion_kernels& get_conversion_kernels() { return select_kernels_for_cpu(conversion_kernel_table); }

copy_factor convert_factor(VELTDataType type, float x) {
  copy_factor factor;
  dispatch_by_type(type, [&]<class T>(std::type_identity<T>) {
    if constexpr (std::is_same_v<T, boolean>) factor.as_integer = x != 0 ? 1 : 0;   // NaN counts as true
    else if constexpr (std::is_integral_v<T>)
      factor.as_integer = static_cast<std::make_unsigned_t<T>>(truncate_to<T>(x));
    else factor.as_float = to_float(from_float<T>(x));
  });
  return factor;
}

// --- Conversions that transpose ----------------------------------------------------------------------------

constexpr size_t cache_line = 64;
constexpr size_t transpose_buffer_size = 256 * cache_line;

// Returns the length of the rows if the buffer has `row_count` rows. It is a multiple of 64 elements.
constexpr size_t buffer_row_length(size_t row_count, size_t element_size) {
  return transpose_buffer_size / row_count / element_size / cache_line * cache_line;
}

// A matrix whose rows are `stride` elements apart. `Byte` is const for a matrix that is only read.
template <class Byte> struct strided_matrix {
  Byte* data;
  size_t stride, element_size;
  Byte* element_ptr(size_t row, size_t column) const { return data + (row * stride + column) * element_size; }
};

// Matrices with up to this many rows, such as the channels of an image, are converted first, and then transposed.
constexpr size_t max_converted_rows = 4;

// Converts a part of each row to the buffer, and then transposes it from there to the destination. The matrix must have
// at most `max_converted_rows` rows, since the buffer has room for this many.
void convert_then_transpose(const element_conversion& conversion, matrix_size size,
                            const strided_matrix<const std::byte>& source,
                            const strided_matrix<std::byte>& destination) {
  const auto [width, height] = size;
  alignas(cache_line) std::byte buffer[transpose_buffer_size];
  const size_t part_length = buffer_row_length(max_converted_rows, destination.element_size);
  for (size_t x = 0; x < width; x += part_length) {
    const size_t column_count = std::min(part_length, width - x);
    for (size_t y = 0; y < height; ++y)
      conversion.convert(column_count, source.element_ptr(y, x), buffer + y * part_length * destination.element_size);
    transpose_2d(destination.element_size, {.width = column_count, .height = height}, {buffer, part_length},
                 {destination.element_ptr(x, 0), destination.stride});
  }
}

// Converts and transposes a matrix, element (y, x) of the source to element (x, y) of the destination. Transposes
// blocks to a buffer, and then converts the rows of the buffer. A block is as wide as a cache line of the source, and
// as high as the buffer permits. So whole cache lines of the source are read, and long runs are written.
void transpose_then_convert(const element_conversion& conversion, matrix_size size,
                            const strided_matrix<const std::byte>& source,
                            const strided_matrix<std::byte>& destination) {
  const auto [width, height] = size;
  alignas(cache_line) std::byte buffer[transpose_buffer_size];
  const size_t block_width = std::clamp<size_t>(width, 1, cache_line / source.element_size);
  const size_t block_height = buffer_row_length(block_width, source.element_size);
  for (size_t y = 0; y < height; y += block_height)
    for (size_t x = 0; x < width; x += block_width) {
      const size_t column_count = std::min(block_width, width - x), row_count = std::min(block_height, height - y);
      // Prefetches the next block of each row, because the hardware prefetcher doesn't detect large strides.
      const bool has_next_block = x + column_count < width;
      if (has_next_block)
        for (size_t i = 0; i < row_count; ++i) __builtin_prefetch(source.element_ptr(y + i, x) + cache_line);
      transpose_2d(source.element_size, {.width = column_count, .height = row_count},
                   {source.element_ptr(y, x), source.stride}, {buffer, block_height});
      for (size_t i = 0; i < column_count; ++i)
        conversion.convert(row_count, buffer + i * block_height * source.element_size,
                           destination.element_ptr(x + i, y));
    }
}

}  // namespace

int convert_elements(size_t n, VELTDataType source_type, const void* source,
                     VELTDataType destination_type, void* destination) {
  const element_conversion conversion(source_type, destination_type);
  if (!conversion) return -1;
  conversion.convert(n, source, destination);
  return 0;
}

// Converts the real values of n elements: dequantizes integers to fp32, and quantizes the result if the destination has
// an integer type. Quantization parameters are a scale and a bias. Processes 512 elements at a time, whose fp32 values
// stay in a buffer.
int convert_values(size_t n, VELTDataType source_type, const void* source, quantization source_quantization,
                   VELTDataType destination_type, void* destination, quantization destination_quantization) {
  const element_conversion to_fp32(source_type, VELTDataTypeFloat32, {.source_quantization = source_quantization});
  const size_t destination_index = whole_byte_types::index_of(destination_type);
  const bool is_supported_destination = destination_index != whole_byte_types::size;
  if (!to_fp32 || !is_supported_destination) return -1;
  if (destination_type == VELTDataTypeFloat32) {           // only integers are quantized
    to_fp32.convert(n, source, destination);
    return 0;
  }
  const convert_kernel quantize = get_conversion_kernels().quantize[destination_index];
  const size_t destination_size = element_bytes(destination_type);
  float fp32_values[chunk_size];
  for (size_t first_element = 0; first_element < n; first_element += chunk_size) {
    const size_t count = std::min(chunk_size, n - first_element);
    to_fp32.convert(count, static_cast<const std::byte*>(source) + first_element * to_fp32.source_size(), fp32_values);
    quantize(static_cast<std::byte*>(destination) + first_element * destination_size, fp32_values, count,
             destination_quantization);
  }
  return 0;
}

// Selects the kernels for these types. `options` has a factor, and tells whether results are added to the destination.
// If one of the types has no kernels, `convert_kernel_` stays null, and the conversion must not be used.
element_conversion::element_conversion(VELTDataType source_type, VELTDataType destination_type,
                                       const copy_options& options)
    : source_size_(element_bytes(source_type)), destination_size_(element_bytes(destination_type)),
      accumulate_(options.accumulate), round_product_(options.round_product),
      source_quantization_(options.source_quantization) {
  const size_t source_index = whole_byte_types::index_of(source_type);
  const size_t destination_index = whole_byte_types::index_of(destination_type);
  if (source_index == whole_byte_types::size || destination_index == whole_byte_types::size) return;
  const auto& kernels = get_conversion_kernels().convert;
  convert_kernel_ = kernels[source_index][destination_index];
  // Types whose values have the same bits, such as int32 and uint32, share the kernel that copies bytes.
  copies_bits_ = convert_kernel_ == kernels[destination_index][destination_index];
  const bool only_converts = options.factor == 1 && !options.accumulate && !options.adds_zero;
  if (only_converts) return;
  // A second kernel multiplies the converted elements by the factor, and may add them to the destination.
  scale_kernel_ = get_conversion_kernels().scale[destination_index];
  factor_ = convert_factor(destination_type, options.factor);
  if (options.adds_zero) factor_.addend = 0;     // -0 + 0 is 0. The default addend, -0, changes no product
}

void element_conversion::convert(size_t n, const void* source, void* destination) const {
  if (!scale_kernel_) return convert_kernel_(destination, source, n, source_quantization_);
  if (copies_bits_) return scale_kernel_(destination, source, n, factor_, accumulate_, round_product_);
  alignas(64) std::byte converted[chunk_size * sizeof(uint64_t)];
  for (size_t first_element = 0; first_element < n; first_element += chunk_size) {
    const size_t count = std::min(chunk_size, n - first_element);
    convert_kernel_(converted, static_cast<const std::byte*>(source) + first_element * source_size_, count,
                    source_quantization_);
    scale_kernel_(static_cast<std::byte*>(destination) + first_element * destination_size_, converted, count, factor_,
                  accumulate_, round_product_);
  }
}

// Converts and transposes a matrix. `streaming` selects non-temporal stores, which only a transpose without conversion
// supports. Otherwise, there are two steps, and the order depends on the shape of the matrix.
void element_conversion::convert_transposed(matrix_size size, source_rows source, destination_rows destination,
                                            bool streaming) const {
  if (is_plain_copy())
    return transpose_2d(source_size_, size, source, destination, streaming);
  const strided_matrix<const std::byte> source_matrix = {
      .data = static_cast<const std::byte*>(source.data), .stride = source.stride, .element_size = source_size_};
  const strided_matrix<std::byte> destination_matrix = {.data = static_cast<std::byte*>(destination.data),
                                                        .stride = destination.stride,
                                                        .element_size = destination_size_};
  // Conversions are fast for long rows. If the source has few rows, those of the destination are short, so the source
  // is converted before it is transposed. But a transpose can't add its results to the destination.
  const bool has_short_destination_rows = size.height <= max_converted_rows;
  if (has_short_destination_rows && !accumulate_)
    convert_then_transpose(*this, size, source_matrix, destination_matrix);
  else transpose_then_convert(*this, size, source_matrix, destination_matrix);
}

void transpose_2d(size_t element_size, matrix_size size, source_rows source, destination_rows destination,
                  bool streaming) {
  assert(std::has_single_bit(element_size) && element_size <= 8);
  const transpose_kernels& table = select_kernels_for_cpu(transpose_kernel_table);
  table.by_size[std::countr_zero(element_size)](
      size.width, size.height, static_cast<const std::byte*>(source.data), source.stride,
      static_cast<std::byte*>(destination.data), destination.stride, streaming);
}

}  // namespace velt
