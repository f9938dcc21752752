#include "foundation/element_access.h"

#include "foundation/element.h"
#include "foundation/message.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <optional>

namespace velt {
namespace {

template <class T> T read_element(const void* data, size_t index) {
  T element;
  std::memcpy(&element, static_cast<const std::byte*>(data) + index * sizeof(T), sizeof(T));
  return element;
}

// Reads an element of less than 8 bits. The element with the lowest index is in the lowest bits of a byte. `bit_width`
// must divide 8, so that no element spans two bytes.
unsigned read_sub_byte_element(const void* data, size_t index, unsigned bit_width) {
  const size_t first_bit = index * bit_width;
  const unsigned byte = read_element<uint8_t>(data, first_bit / 8);
  const unsigned element_mask = (1u << bit_width) - 1;
  return byte >> first_bit % 8 & element_mask;
}

template <class T> T report_unsupported_type() { return report_failure<0>("VELT: Data type not supprted, fail"); }

// Whether the descriptor has a palette whose values are 8-bit integers or of one of the types in `float_types`.
bool has_supported_palette(const VELTNDArrayDescriptor& descriptor, std::initializer_list<VELTDataType> float_types) {
  const VELTDataType type = descriptor.table_data_type;
  return descriptor.table_data &&
         (type == VELTDataTypeInt8 || type == VELTDataTypeUInt8 || std::ranges::count(float_types, type) > 0);
}
constexpr std::initializer_list<VELTDataType> all_float_types = {VELTDataTypeFloat16, VELTDataTypeFloat32,
                                                                 VELTDataTypeBFloat16};

// The location of an element's value: in the palette if the tensor has palette indices, otherwise in the tensor's data.
struct element_location { const void* data; VELTDataType type; size_t index; };

// Returns where the value of an element is stored. If the tensor contains indices into a palette (a table of values),
// this is in the palette, otherwise in the tensor's own data. `float_types` lists the floating-point types that the
// palette may have. Returns nullopt if the tensor has no data, or if the type of its palette isn't supported, which is
// logged.
std::optional<element_location> locate_element(const VELTNDArrayDescriptor& descriptor, size_t index,
                                               std::initializer_list<VELTDataType> float_types) {
  if (!descriptor.data) return std::nullopt;
  if (!is_indexed(descriptor.data_type))
    return element_location{.data = descriptor.data, .type = descriptor.data_type, .index = index};
  if (!has_supported_palette(descriptor, float_types)) {
    report_failure("VELT: unexpected data type, failing\n");
    return std::nullopt;
  }
  const size_t palette_index = read_sub_byte_element(descriptor.data, index, element_bits(descriptor.data_type));
  return element_location{
      .data = descriptor.table_data, .type = descriptor.table_data_type, .index = palette_index};
}

// Reads an integer of 2 or 4 bits.
int64_t read_sub_byte_integer(const element_location& location) {
  const unsigned bit_width = element_bits(location.type);
  const int64_t element = read_sub_byte_element(location.data, location.index, bit_width);
  const bool is_signed = location.type == VELTDataTypeInt2 || location.type == VELTDataTypeInt4;
  if (!is_signed) return element;
  const int64_t sign_bit = int64_t{1} << (bit_width - 1);
  return element >= sign_bit ? element - 2 * sign_bit : element;
}

float scale_or_one(const VELTNDArrayDescriptor& descriptor) {
  return descriptor.data_scale == 0 ? 1 : descriptor.data_scale;
}

template <class T> float dequantize(const VELTNDArrayDescriptor& descriptor, T element) {
  if constexpr (std::is_integral_v<T>)
    return static_cast<float>(element) * scale_or_one(descriptor) + descriptor.data_bias;
  else return to_float(element);
}

template <class T> T quantize(const VELTNDArrayDescriptor& descriptor, float value) {
  if constexpr (std::is_integral_v<T>) return round_to<T>((value - descriptor.data_bias) / scale_or_one(descriptor));
  else if constexpr (std::is_same_v<T, boolean>) return {value != 0};
  else return from_float<T>(value);
}

}  // namespace

bool can_read_elements(const VELTNDArrayDescriptor& descriptor) {
  return is_indexed(descriptor.data_type) ? has_supported_palette(descriptor, all_float_types)
                                          : dispatch_by_type(descriptor.data_type, [](auto) {});
}

float ndarray_get_float(const VELTNDArrayDescriptor& descriptor, size_t index) {
  const auto location = locate_element(descriptor, index, all_float_types);
  if (!location) return 0;
  float result = 0;
  const bool is_supported = dispatch_by_type(location->type, [&]<class T>(std::type_identity<T>) {
    result = dequantize(descriptor, read_element<T>(location->data, location->index));
  });
  return is_supported ? result : report_unsupported_type<float>();
}

// Returns an element as an integer. `index` is its position in memory; strides are ignored. If the tensor contains
// indices into a palette, `locate_element` leads to the value in the palette. Integers are returned as they are stored,
// and floats are rounded to nearest even. Returns 0 if there is no data, or for an unsupported type, which is logged.
int64_t ndarray_get_int(const VELTNDArrayDescriptor& descriptor, size_t index) {
  const auto location = locate_element(descriptor, index, {VELTDataTypeFloat16, VELTDataTypeFloat32});
  if (!location) return 0;
  switch (location->type) {
    case VELTDataTypeUInt2: case VELTDataTypeUInt4:
    case VELTDataTypeInt2: case VELTDataTypeInt4: return read_sub_byte_integer(*location);
    case VELTDataTypeBFloat16: case VELTDataTypeBoolean: return report_unsupported_type<int64_t>();
  }
  int64_t result = 0;
  const bool is_supported = dispatch_by_type(location->type, [&]<class T>(std::type_identity<T>) {
    const T element = read_element<T>(location->data, location->index);
    if constexpr (std::is_integral_v<T>) result = static_cast<int64_t>(element);
    else result = round_to<int64_t>(to_float(element));
  });
  return is_supported ? result : report_unsupported_type<int64_t>();
}

void ndarray_set_float(const VELTNDArrayDescriptor& descriptor, size_t index, float value) {
  if (!descriptor.data) return;
  const bool is_supported = dispatch_by_type(descriptor.data_type, [&]<class T>(std::type_identity<T>) {
    const T element = quantize<T>(descriptor, value);
    std::memcpy(static_cast<std::byte*>(descriptor.data) + index * sizeof(T), &element, sizeof(T));
  });
  if (!is_supported) report_unsupported_type<int>();
}

}  // namespace velt
