#include "kernels/conversion/descriptor_conversion.h"

#include "foundation/element_access.h"
#include "kernels/conversion/conversion.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace velt {
namespace {

quantization quantization_of(const VELTNDArrayDescriptor& descriptor) {
  return {descriptor.data_scale == 0 ? 1 : descriptor.data_scale, descriptor.data_bias};
}

// Whether elements can be converted without dequantizing and quantizing them. This is so for floating-point types, and
// for integers if source and destination have the same scale and bias, and the destination has the same type or a
// larger one with the same signedness.
bool can_skip_quantization(const VELTNDArrayDescriptor& source_descriptor,
                           const VELTNDArrayDescriptor& destination_descriptor) {
  const element_info *source_info = find_element_info(source_descriptor.data_type),
                     *destination_info = find_element_info(destination_descriptor.data_type);
  if (!source_info || !destination_info) return source_descriptor.data_type == destination_descriptor.data_type;
  const auto is_float = [](element_class kind) {
    return kind == element_class::floating || kind == element_class::bfloat;
  };
  const bool is_integer =
      source_info->kind == element_class::signed_integer || source_info->kind == element_class::unsigned_integer;
  if (is_integer && (quantization_of(source_descriptor).scale != quantization_of(destination_descriptor).scale ||
                     source_descriptor.data_bias != destination_descriptor.data_bias))
    return false;
  return source_descriptor.data_type == destination_descriptor.data_type ||
         (is_float(source_info->kind) && is_float(destination_info->kind)) ||
         (is_integer && source_info->kind == destination_info->kind && source_info->bits() < destination_info->bits());
}

// --- Storage layouts -------------------------------------------------------------------------------------------------

template <class F> void with_float_type(VELTDataType type, F&& function) {
  if (type == VELTDataTypeFloat32) function(std::type_identity<float>{});
  else if (type == VELTDataTypeBFloat16) function(std::type_identity<bf16>{});
  else function(std::type_identity<half>{});
}

// Converts a matrix between storage layouts, one block of columns at a time. The offsets of the columns are computed
// once per block. A block stays in the caches while it is transposed.
template <bool transposed> void convert_layout(size_t columns, size_t rows, const void* source, void* destination,
                                               const StorageInfo& source_storage,
                                               const StorageInfo& destination_storage) {
  const auto* const source_bytes = static_cast<const std::byte*>(source);
  auto* const destination_bytes = static_cast<std::byte*>(destination);
  with_float_type(source_storage.data_type, [&]<class S>(std::type_identity<S>) {
    with_float_type(destination_storage.data_type, [&]<class D>(std::type_identity<D>) {
      constexpr size_t block_columns = 64;
      uint64_t source_offsets[block_columns], destination_offsets[block_columns];
      for (size_t first_column = 0; first_column < columns; first_column += block_columns) {
        const size_t column_count = std::min(block_columns, columns - first_column);
        for (size_t k = 0; k < column_count; ++k) {
          source_offsets[k] = transposed ? row_offset(source_storage, sizeof(S), first_column + k)
                                         : column_offset(source_storage, sizeof(S), rows, first_column + k);
          destination_offsets[k] = column_offset(destination_storage, sizeof(D), rows, first_column + k);
        }
        for (size_t row = 0; row < rows; ++row) {
          const std::byte* const source_row =
              source_bytes + (transposed ? column_offset(source_storage, sizeof(S), columns, row)
                                         : row_offset(source_storage, sizeof(S), row));
          std::byte* const destination_row = destination_bytes + row_offset(destination_storage, sizeof(D), row);
          for (size_t k = 0; k < column_count; ++k) {
            S element;
            std::memcpy(&element, source_row + source_offsets[k], sizeof element);
            const D converted = from_float<D>(to_float(element));
            std::memcpy(destination_row + destination_offsets[k], &converted, sizeof converted);
          }
        }
      }
    });
  });
}

// --- Bit fields, numbered from the lowest bit of each byte -----------------------------------------------------------

uint64_t read_bits(const uint8_t* data, size_t bit_offset, unsigned width) {
  const unsigned shift = bit_offset % 8;
  data += bit_offset / 8;
  uint64_t value = *data >> shift;
  for (unsigned bits_read = 8 - shift; bits_read < width; bits_read += 8) value |= uint64_t{*++data} << bits_read;
  return value & (~uint64_t{0} >> (64 - width));
}

void write_bits(uint8_t* data, size_t bit_offset, unsigned width, uint64_t value) {
  for (size_t end = bit_offset + width; bit_offset < end;) {
    const unsigned shift = bit_offset % 8,
                   bit_count = static_cast<unsigned>(std::min<size_t>(8 - shift, end - bit_offset));
    const unsigned mask = ((1u << bit_count) - 1) << shift;
    data[bit_offset / 8] =
        static_cast<uint8_t>((data[bit_offset / 8] & ~mask) | (static_cast<unsigned>(value << shift) & mask));
    value >>= bit_count;
    bit_offset += bit_count;
  }
}

}  // namespace

int convert_descriptor_elements(void* destination, const VELTNDArrayDescriptor& destination_descriptor,
                                const void* source, const VELTNDArrayDescriptor& source_descriptor, size_t count) {
  const VELTDataType source_type = source_descriptor.data_type, destination_type = destination_descriptor.data_type;
  const bool skips_quantization = can_skip_quantization(source_descriptor, destination_descriptor);
  if (skips_quantization && source_type == destination_type) {
    if (destination != source && count > 0)
      std::memmove(destination, source, packed_bytes(source_type, count).value_or(0));
    return 0;
  }
  if (skips_quantization && convert_elements(count, source_type, source, destination_type, destination) == 0) return 0;
  const int result = convert_values(count, source_type, source, quantization_of(source_descriptor), destination_type,
                                    destination, quantization_of(destination_descriptor));
  if (result == 0) return 0;
  VELTNDArrayDescriptor source_array = source_descriptor, destination_array = destination_descriptor;
  source_array.data = const_cast<void*>(source);
  destination_array.data = destination;
  for (size_t i = 0; i < count; ++i) ndarray_set_float(destination_array, i, ndarray_get_float(source_array, i));
  return 0;
}

layout_conversion choose_element_convert_copy(bool transposed, const StorageInfo& source,
                                              const StorageInfo& destination) {
  if (transposed) return convert_layout<true>;
  return source == destination ? nullptr : convert_layout<false>;
}

void copy_bit_packed_2d(void* destination, const void* source, VELTDataType type, size_t rows, size_t columns,
                        size_t row_stride, size_t column_stride, size_t destination_stride) {
  const unsigned width = element_bits(type);
  if (width == 0 || width > 64) return;
  if (row_stride == 1 && width % 8 == 0 && std::has_single_bit(width))
    return transpose_2d(width / 8, rows, columns, source, column_stride, destination, destination_stride);
  for (size_t r = 0; r < rows; ++r)
    for (size_t c = 0; c < columns; ++c)
      write_bits(static_cast<uint8_t*>(destination), (r * destination_stride + c) * width, width,
                 read_bits(static_cast<const uint8_t*>(source), (r * row_stride + c * column_stride) * width, width));
}

}  // namespace velt
