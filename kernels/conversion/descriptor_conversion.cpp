#include "kernels/conversion/descriptor_conversion.h"

#include "foundation/element_access.h"
#include "kernels/conversion/conversion.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace velt {
namespace {

quantization values_of(const VELTNDArrayDescriptor& descriptor) {
  return {descriptor.data_scale == 0 ? 1 : descriptor.data_scale, descriptor.data_bias};
}

// Whether elements keep their stored value: floats do, and integers that don't shrink and mean the same on both sides.
bool converts_as_stored(const VELTNDArrayDescriptor& from, const VELTNDArrayDescriptor& to) {
  const element_info *source = find_element(from.data_type), *destination = find_element(to.data_type);
  if (!source || !destination) return from.data_type == to.data_type;
  const auto is_float = [](element_class kind) {
    return kind == element_class::floating || kind == element_class::bfloat;
  };
  const bool is_integer =
      source->kind == element_class::signed_integer || source->kind == element_class::unsigned_integer;
  if (is_integer && (values_of(from).scale != values_of(to).scale || from.data_bias != to.data_bias)) return false;
  return from.data_type == to.data_type || (is_float(source->kind) && is_float(destination->kind)) ||
         (is_integer && source->kind == destination->kind && source->bits() < destination->bits());
}

// --- Storages ----------------------------------------------------------------------------------------------

template <class F> void with_float(VELTDataType type, F&& f) {
  if (type == VELTDataTypeFloat32) f(std::type_identity<float>{});
  else if (type == VELTDataTypeBFloat16) f(std::type_identity<bf16>{});
  else f(std::type_identity<half>{});
}

// A block of columns at a time: their offsets are found once, and a transposing copy stays in the caches.
template <bool transposed> void copy_storage(size_t columns, size_t rows, const void* source, void* destination,
                                             const StorageInfo& source_storage,
                                             const StorageInfo& destination_storage) {
  const auto* const from = static_cast<const std::byte*>(source);
  auto* const to = static_cast<std::byte*>(destination);
  with_float(source_storage.data_type, [&]<class S>(std::type_identity<S>) {
    with_float(destination_storage.data_type, [&]<class D>(std::type_identity<D>) {
      constexpr size_t block = 64;
      uint64_t read_at[block], write_at[block];
      for (size_t first = 0; first < columns; first += block) {
        const size_t count = std::min(block, columns - first);
        for (size_t k = 0; k < count; ++k) {
          read_at[k] = transposed ? row_offset(source_storage, sizeof(S), first + k)
                                  : column_offset(source_storage, sizeof(S), rows, first + k);
          write_at[k] = column_offset(destination_storage, sizeof(D), rows, first + k);
        }
        for (size_t r = 0; r < rows; ++r) {
          const std::byte* const in = from + (transposed ? column_offset(source_storage, sizeof(S), columns, r)
                                                         : row_offset(source_storage, sizeof(S), r));
          std::byte* const out = to + row_offset(destination_storage, sizeof(D), r);
          for (size_t k = 0; k < count; ++k) {
            S element;
            std::memcpy(&element, in + read_at[k], sizeof element);
            const D converted = from_float<D>(to_float(element));
            std::memcpy(out + write_at[k], &converted, sizeof converted);
          }
        }
      }
    });
  });
}

// --- Bits, numbered from the lowest one of each byte ---------------------------------------------------------

uint64_t read_bits(const uint8_t* data, size_t bit, unsigned width) {
  const unsigned shift = bit % 8;
  data += bit / 8;
  uint64_t value = *data >> shift;
  for (unsigned have = 8 - shift; have < width; have += 8) value |= uint64_t{*++data} << have;
  return value & (~uint64_t{0} >> (64 - width));
}

void write_bits(uint8_t* data, size_t bit, unsigned width, uint64_t value) {
  for (size_t end = bit + width; bit < end;) {
    const unsigned shift = bit % 8, count = static_cast<unsigned>(std::min<size_t>(8 - shift, end - bit));
    const unsigned mask = ((1u << count) - 1) << shift;
    data[bit / 8] = static_cast<uint8_t>((data[bit / 8] & ~mask) | (static_cast<unsigned>(value << shift) & mask));
    value >>= count;
    bit += count;
  }
}

}  // namespace

int convert_descriptor_elements(void* destination, const VELTNDArrayDescriptor& destination_values,
                                const void* source, const VELTNDArrayDescriptor& source_values, size_t count) {
  const VELTDataType from = source_values.data_type, to = destination_values.data_type;
  const bool stays = converts_as_stored(source_values, destination_values);
  if (stays && from == to) {
    if (destination != source && count > 0) std::memmove(destination, source, packed_bytes(from, count).value_or(0));
    return 0;
  }
  if (stays && convert_elements(count, from, source, to, destination) == 0) return 0;
  const int result =
      convert_values(count, from, source, values_of(source_values), to, destination, values_of(destination_values));
  if (result == 0) return 0;
  VELTNDArrayDescriptor reader = source_values, writer = destination_values;
  reader.data = const_cast<void*>(source);
  writer.data = destination;
  for (size_t i = 0; i < count; ++i) ndarray_set_float(writer, i, ndarray_get_float(reader, i));
  return 0;
}

element_convert_copy choose_element_convert_copy(bool transposed, const StorageInfo& source,
                                                 const StorageInfo& destination) {
  if (transposed) return copy_storage<true>;
  return source == destination ? nullptr : copy_storage<false>;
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
