#include "foundation/element_access.h"

#include "foundation/element.h"
#include "foundation/message.h"

#include <algorithm>
#include <cstring>
#include <initializer_list>
#include <optional>

namespace velt {
namespace {

template <class T> T read(const void* data, size_t index) {
  T element;
  std::memcpy(&element, static_cast<const std::byte*>(data) + index * sizeof(T), sizeof(T));
  return element;
}

// Elements below 8 bits are packed from the lowest bit up, and none crosses a byte here.
unsigned read_bits(const void* data, size_t index, unsigned width) {
  return read<uint8_t>(data, index * width / 8) >> (index * width % 8) & ((1u << width) - 1);
}

template <class T> T unsupported_type() { return refuse<0>("VELT: Data type not supprted, fail"); }

// Whether there is a table for indices, with bytes or `floats`.
bool has_table_of(const VELTNDArrayDescriptor& descriptor, std::initializer_list<VELTDataType> floats) {
  const VELTDataType type = descriptor.table_data_type;
  return descriptor.table_data &&
         (type == VELTDataTypeInt8 || type == VELTDataTypeUInt8 || std::ranges::count(floats, type) > 0);
}
constexpr std::initializer_list<VELTDataType> all_floats = {VELTDataTypeFloat16, VELTDataTypeFloat32,
                                                            VELTDataTypeBFloat16};

// Where an element really is: an indexed type leads into its table.
struct place { const void* data; VELTDataType type; size_t index; };
std::optional<place> locate(const VELTNDArrayDescriptor& descriptor, size_t index,
                            std::initializer_list<VELTDataType> floats) {
  if (!descriptor.data) return std::nullopt;
  if (!is_indexed(descriptor.data_type)) return place{descriptor.data, descriptor.data_type, index};
  if (!has_table_of(descriptor, floats)) return refuse("VELT: unexpected data type, failing\n"), std::nullopt;
  return place{descriptor.table_data, descriptor.table_data_type,
               read_bits(descriptor.data, index, descriptor.data_type & 0xf)};
}

float scale_of(const VELTNDArrayDescriptor& descriptor) {
  return descriptor.data_scale == 0 ? 1 : descriptor.data_scale;
}

template <class T> float value_of(const VELTNDArrayDescriptor& descriptor, T element) {
  if constexpr (std::is_integral_v<T>) return static_cast<float>(element) * scale_of(descriptor) + descriptor.data_bias;
  else return to_float(element);
}

}  // namespace

bool has_element_access(const VELTNDArrayDescriptor& descriptor) {
  return is_indexed(descriptor.data_type) ? has_table_of(descriptor, all_floats)
                                          : with_type(descriptor.data_type, [](auto) {});
}

float ndarray_get_float(const VELTNDArrayDescriptor& descriptor, size_t index) {
  const auto at = locate(descriptor, index, all_floats);
  if (!at) return 0;
  float result = 0;
  const bool found = with_type(at->type, [&]<class T>(std::type_identity<T>) {
    result = value_of(descriptor, read<T>(at->data, at->index));
  });
  return found ? result : unsupported_type<float>();
}

int64_t ndarray_get_int(const VELTNDArrayDescriptor& descriptor, size_t index) {
  const auto at = locate(descriptor, index, {VELTDataTypeFloat16, VELTDataTypeFloat32});
  if (!at) return 0;
  switch (at->type) {
    case VELTDataTypeUInt2: case VELTDataTypeUInt4: return read_bits(at->data, at->index, element_bits(at->type));
    case VELTDataTypeInt2: case VELTDataTypeInt4: {
      const unsigned width = element_bits(at->type), sign = 1u << (width - 1);
      return int64_t{read_bits(at->data, at->index, width) ^ sign} - sign;
    }
    case VELTDataTypeBFloat16: case VELTDataTypeBoolean: return unsupported_type<int64_t>();
  }
  int64_t result = 0;
  const bool found = with_type(at->type, [&]<class T>(std::type_identity<T>) {
    const T element = read<T>(at->data, at->index);
    if constexpr (std::is_integral_v<T>) result = static_cast<int64_t>(element);
    else result = round_to<int64_t>(to_float(element));
  });
  return found ? result : unsupported_type<int64_t>();
}

void ndarray_set_float(const VELTNDArrayDescriptor& descriptor, size_t index, float value) {
  if (!descriptor.data) return;
  const bool found = with_type(descriptor.data_type, [&]<class T>(std::type_identity<T>) {
    T element;
    if constexpr (std::is_integral_v<T>) element = round_to<T>((value - descriptor.data_bias) / scale_of(descriptor));
    else if constexpr (std::is_same_v<T, boolean>) element = {value != 0};
    else element = from_float<T>(value);
    std::memcpy(static_cast<std::byte*>(descriptor.data) + index * sizeof(T), &element, sizeof(T));
  });
  if (!found) unsupported_type<int>();
}

}  // namespace velt
