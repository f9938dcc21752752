#include "kernels/conversion/descriptor_conversion.h"

#include "foundation/element_access.h"
#include "kernels/conversion/conversion.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace velt {
namespace {

quantization quantization_of(const VELTNDArrayDescriptor& descriptor) {
  const float scale = descriptor.data_scale == 0 ? 1 : descriptor.data_scale;   // 0 is the default, which stands for 1
  return {.scale = scale, .bias = descriptor.data_bias};
}

// Whether elements can be converted without dequantizing and quantizing them. This is so for floating-point types, and
// for integers if source and destination have the same scale and bias, and the destination has the same type or a
// larger one with the same signedness.
bool can_skip_quantization(const VELTNDArrayDescriptor& source_descriptor,
                           const VELTNDArrayDescriptor& destination_descriptor) {
  const bool have_same_type = source_descriptor.data_type == destination_descriptor.data_type;
  const element_info* const source_info = find_element_info(source_descriptor.data_type);
  const element_info* const destination_info = find_element_info(destination_descriptor.data_type);
  if (!source_info || !destination_info) return have_same_type;

  const element_class source_class = source_info->kind, destination_class = destination_info->kind;
  const bool is_integer =
      source_class == element_class::signed_integer || source_class == element_class::unsigned_integer;
  if (is_integer) {
    const quantization source = quantization_of(source_descriptor);
    const quantization destination = quantization_of(destination_descriptor);
    if (source.scale != destination.scale || source.bias != destination.bias) return false;
    return have_same_type || (source_class == destination_class && source_info->bits() < destination_info->bits());
  }
  const auto is_float = [](element_class kind) {
    return kind == element_class::floating || kind == element_class::bfloat;
  };
  return have_same_type || (is_float(source_class) && is_float(destination_class));
}

// --- Storage layouts -------------------------------------------------------------------------------------------------

template <class F> void with_float_type(VELTDataType type, F&& function) {
  if (type == VELTDataTypeFloat32) function(std::type_identity<float>{});
  else if (type == VELTDataTypeBFloat16) function(std::type_identity<bf16>{});
  else function(std::type_identity<half>{});
}

// Converts a matrix between storage layouts. A layout can split the matrix into stripes of some columns, which are
// stored one after the other. The offset of an element is the sum of an offset for its column and one for its row.
// `rows` and `columns` are those of the destination. If `transposed`, the source has them exchanged. Processes one
// block of columns at a time: their offsets are computed once per block, and a block stays in the caches while it is
// transposed.
template <bool transposed, class Source, class Destination>
void convert_elements_of_matrix(size_t columns, size_t rows, const std::byte* source, std::byte* destination,
                                const StorageInfo& source_storage, const StorageInfo& destination_storage) {
  // The offset of an element is the sum of an offset for its column and one for its row. In a transposed source, the
  // columns of the destination are rows.
  const auto source_offset_of_column = [&](size_t column) {
    return transposed ? row_offset(source_storage, sizeof(Source), column)
                      : column_offset(source_storage, sizeof(Source), rows, column);
  };
  const auto source_offset_of_row = [&](size_t row) {
    return transposed ? column_offset(source_storage, sizeof(Source), columns, row)
                      : row_offset(source_storage, sizeof(Source), row);
  };
  constexpr size_t block_columns = 64;
  uint64_t source_offsets[block_columns], destination_offsets[block_columns];
  for (size_t first_column = 0; first_column < columns; first_column += block_columns) {
    const size_t column_count = std::min(block_columns, columns - first_column);
    for (size_t k = 0; k < column_count; ++k) {
      source_offsets[k] = source_offset_of_column(first_column + k);
      destination_offsets[k] = column_offset(destination_storage, sizeof(Destination), rows, first_column + k);
    }
    for (size_t row = 0; row < rows; ++row) {
      const std::byte* const source_row = source + source_offset_of_row(row);
      std::byte* const destination_row = destination + row_offset(destination_storage, sizeof(Destination), row);
      for (size_t k = 0; k < column_count; ++k) {
        Source element;
        std::memcpy(&element, source_row + source_offsets[k], sizeof element);
        const Destination converted = from_float<Destination>(to_float(element));
        std::memcpy(destination_row + destination_offsets[k], &converted, sizeof converted);
      }
    }
  }
}

template <bool transposed>
void convert_layout(size_t columns, size_t rows, const void* source, void* destination,
                    const StorageInfo& source_storage, const StorageInfo& destination_storage) {
  with_float_type(source_storage.data_type, [&]<class Source>(std::type_identity<Source>) {
    with_float_type(destination_storage.data_type, [&]<class Destination>(std::type_identity<Destination>) {
      convert_elements_of_matrix<transposed, Source, Destination>(
          columns, rows, static_cast<const std::byte*>(source), static_cast<std::byte*>(destination), source_storage,
          destination_storage);
    });
  });
}

// --- Bit fields, numbered from the lowest bit of each byte -----------------------------------------------------------

uint64_t read_bits(const uint8_t* data, size_t bit_offset, unsigned width) {
  const uint8_t* byte = data + bit_offset / 8;
  const unsigned shift = bit_offset % 8;
  uint64_t value = *byte >> shift;
  for (unsigned bits_read = 8 - shift; bits_read < width; bits_read += 8) {
    ++byte;
    value |= uint64_t{*byte} << bits_read;
  }
  const uint64_t mask = ~uint64_t{0} >> (64 - width);
  return value & mask;
}

// Writes the lowest `width` bits of `value`, beginning at bit `bit_offset` of an array. Bits are numbered from the
// lowest bit of each byte. All other bits of the array stay unchanged.
void write_bits(uint8_t* data, size_t bit_offset, unsigned width, uint64_t value) {
  const size_t end = bit_offset + width;
  while (bit_offset < end) {                     // writes the bits of one byte
    const unsigned shift = bit_offset % 8;
    const unsigned bit_count = static_cast<unsigned>(std::min<size_t>(8 - shift, end - bit_offset));
    const unsigned mask = ((1u << bit_count) - 1) << shift;
    const unsigned new_bits = static_cast<unsigned>(value << shift) & mask;
    uint8_t& byte = data[bit_offset / 8];
    byte = static_cast<uint8_t>((byte & ~mask) | new_bits);
    value >>= bit_count;
    bit_offset += bit_count;
  }
}

}  // namespace

// Uses the fastest way that the types allow: a copy or a plain conversion if the stored values needn't be dequantized,
// then a conversion with scale and bias, and at last a conversion of each element on its own. The functions for whole
// arrays return -1 if they don't support one of the types.
int convert_descriptor_elements(void* destination, const VELTNDArrayDescriptor& destination_descriptor,
                                const void* source, const VELTNDArrayDescriptor& source_descriptor, size_t count) {
  const VELTDataType source_type = source_descriptor.data_type, destination_type = destination_descriptor.data_type;
  if (can_skip_quantization(source_descriptor, destination_descriptor)) {
    if (source_type == destination_type) {
      const auto copied_bytes = packed_bytes(source_type, count);  // nullopt if no array could be this large
      if (destination != source && count > 0) std::memmove(destination, source, copied_bytes.value_or(0));
      return 0;
    }
    if (convert_elements(count, source_type, source, destination_type, destination) == 0) return 0;
  }
  if (convert_values(count, source_type, source, quantization_of(source_descriptor), destination_type, destination,
                     quantization_of(destination_descriptor)) == 0)
    return 0;
  // There are no kernels for types with fewer than 8 bits, and for types with a lookup table.
  VELTNDArrayDescriptor source_array = source_descriptor, destination_array = destination_descriptor;
  source_array.data = const_cast<void*>(source);
  destination_array.data = destination;
  for (size_t i = 0; i < count; ++i) ndarray_set_float(destination_array, i, ndarray_get_float(source_array, i));
  return 0;
}

layout_conversion choose_element_convert_copy(bool transposed, const StorageInfo& source,
                                              const StorageInfo& destination) {
  if (transposed) return convert_layout<true>;
  if (source == destination) return nullptr;
  return convert_layout<false>;
}

// Copies a matrix whose elements have any number of bits, and follow each other without padding bits. Strides are in
// elements. Elements of 1, 2, 4 or 8 bytes whose columns are contiguous are transposed with a fast kernel, and all
// others are copied one by one.
void copy_bit_packed_2d(void* destination, const void* source, VELTDataType type, size_t rows, size_t columns,
                        size_t row_stride, size_t column_stride, size_t destination_stride) {
  const unsigned width = element_bits(type);
  if (width == 0 || width > 64) return;
  const bool has_byte_elements = width % 8 == 0 && std::has_single_bit(width);
  if (has_byte_elements && row_stride == 1)
    return transpose_2d(width / 8, {.width = rows, .height = columns}, {source, column_stride},
                        {destination, destination_stride});
  const auto* const source_bytes = static_cast<const uint8_t*>(source);
  auto* const destination_bytes = static_cast<uint8_t*>(destination);
  for (size_t r = 0; r < rows; ++r)
    for (size_t c = 0; c < columns; ++c) {
      const uint64_t element = read_bits(source_bytes, (r * row_stride + c * column_stride) * width, width);
      write_bits(destination_bytes, (r * destination_stride + c) * width, width, element);
    }
}

}  // namespace velt
