// Element types, their codes, and conversions of single elements.
#pragma once

#include "foundation/checked.h"

#include <velt/types.h>

#include <bit>
#include <cmath>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <limits>
#include <string_view>
#include <type_traits>

namespace velt {

// Codes that stand for no or an unknown type, and for bytes of any meaning. Strings have a code of their own,
// QEF::string_data_type.
inline constexpr VELTDataType no_data_type = 0, untyped_bytes = 1;

struct half { uint16_t bits; };      // IEEE binary16
struct bf16 { uint16_t bits; };      // the upper half of a float
struct boolean { uint8_t value; };   // any nonzero byte is true

enum class element_class : uint8_t { none, floating, bfloat, signed_integer, unsigned_integer, indexed, boolean };

struct element_info {
  VELTDataType code;
  std::string_view name;
  element_class kind;
  constexpr unsigned bits() const { return code & 0xfff; }
};

inline constexpr element_info element_table[] = {
    {VELTDataTypeFloat16, "fp16", element_class::floating},
    {VELTDataTypeFloat32, "fp32", element_class::floating},
    {VELTDataTypeBFloat16, "bf16", element_class::bfloat},
    {VELTDataTypeInt1, "int1", element_class::signed_integer},
    {VELTDataTypeInt2, "int2", element_class::signed_integer},
    {VELTDataTypeInt4, "int4", element_class::signed_integer},
    {VELTDataTypeInt8, "int8", element_class::signed_integer},
    {VELTDataTypeInt16, "int16", element_class::signed_integer},
    {VELTDataTypeInt32, "int32", element_class::signed_integer},
    {VELTDataTypeInt64, "int64", element_class::signed_integer},
    {VELTDataTypeUInt1, "uint1", element_class::unsigned_integer},
    {VELTDataTypeUInt2, "uint2", element_class::unsigned_integer},
    {VELTDataTypeUInt3, "uint3", element_class::unsigned_integer},
    {VELTDataTypeUInt4, "uint4", element_class::unsigned_integer},
    {VELTDataTypeUInt6, "uint6", element_class::unsigned_integer},
    {VELTDataTypeUInt8, "uint8", element_class::unsigned_integer},
    {VELTDataTypeUInt16, "uint16", element_class::unsigned_integer},
    {VELTDataTypeUInt32, "uint32", element_class::unsigned_integer},
    {VELTDataTypeUInt64, "uint64", element_class::unsigned_integer},
    {VELTDataTypeIndexed1, "indexed1", element_class::indexed},
    {VELTDataTypeIndexed2, "indexed2", element_class::indexed},
    {VELTDataTypeIndexed4, "indexed4", element_class::indexed},
    {VELTDataTypeIndexed8, "indexed8", element_class::indexed},
    {VELTDataTypeBoolean, "bool", element_class::boolean},
};

constexpr const element_info* find_element_info(VELTDataType code) {
  for (const element_info& info : element_table)
    if (info.code == code) return &info;
  return nullptr;
}

// Returns "fp32", "int8", ..., or "unknown" if the code isn't an element type.
constexpr std::string_view element_name(VELTDataType code) {
  const element_info* row = find_element_info(code);
  return row ? row->name : "unknown";
}

constexpr bool is_floating(VELTDataType code) {
  return code == VELTDataTypeFloat16 || code == VELTDataTypeFloat32 || code == VELTDataTypeBFloat16;
}
constexpr bool is_fp16_or_bf16(VELTDataType code) {
  return code == VELTDataTypeFloat16 || code == VELTDataTypeBFloat16;
}

constexpr bool is_one_of(VELTDataType type, std::initializer_list<VELTDataType> types) {
  for (const VELTDataType listed_type : types)
    if (listed_type == type) return true;
  return false;
}

// Whether elements are indices into a palette, that is, a table of values.
constexpr bool is_indexed(VELTDataType code) {
  return is_one_of(code, {VELTDataTypeIndexed1, VELTDataTypeIndexed2, VELTDataTypeIndexed4, VELTDataTypeIndexed8});
}

// Returns the size of an element in bits.
constexpr unsigned element_bits(VELTDataType code) { return code == untyped_bytes ? 8 : code & 0xfff; }

// Returns the size of an element in bytes, or 0 for types of less than 8 bits.
constexpr size_t element_bytes(VELTDataType code) { return code == untyped_bytes ? 1 : (code >> 3) & 0xfff; }

// Returns a pointer to element i, for types of at least 8 bits. The pointer isn't const even if `data` is: the caller
// has to know whether the memory may be written.
inline std::byte* element_ptr(const void* data, VELTDataType type, std::integral auto i) {
  return static_cast<std::byte*>(const_cast<void*>(data)) +
         static_cast<ptrdiff_t>(i) * static_cast<ptrdiff_t>(element_bytes(type));
}
// Returns a pointer to element i of a view, a descriptor, or any other struct with `data` and `data_type`.
template <class Tensor> std::byte* element_ptr(const Tensor& tensor, std::integral auto i) {
  return element_ptr(tensor.data, tensor.data_type, i);
}

// Returns the size in bytes of n contiguous elements, or nullopt after an overflow. Elements of less than 8 bits share
// bytes.
constexpr std::optional<size_t> packed_bytes(VELTDataType code, size_t n) {
  if (const size_t bytes = element_bytes(code)) return checked_mul(n, bytes);
  if (!find_element_info(code)) return 0;
  const size_t bits = element_bits(code);
  const size_t bytes_of_groups = n / 8 * bits;             // eight elements fill `bits` bytes
  const size_t remaining_bits = n % 8 * bits;
  return bytes_of_groups + (remaining_bits + 7) / 8;
}

template <class T> struct element_code;
template <> struct element_code<half> : std::integral_constant<VELTDataType, VELTDataTypeFloat16> {};
template <> struct element_code<float> : std::integral_constant<VELTDataType, VELTDataTypeFloat32> {};
template <> struct element_code<bf16> : std::integral_constant<VELTDataType, VELTDataTypeBFloat16> {};
template <> struct element_code<boolean> : std::integral_constant<VELTDataType, VELTDataTypeBoolean> {};
template <> struct element_code<int8_t> : std::integral_constant<VELTDataType, VELTDataTypeInt8> {};
template <> struct element_code<int16_t> : std::integral_constant<VELTDataType, VELTDataTypeInt16> {};
template <> struct element_code<int32_t> : std::integral_constant<VELTDataType, VELTDataTypeInt32> {};
template <> struct element_code<int64_t> : std::integral_constant<VELTDataType, VELTDataTypeInt64> {};
template <> struct element_code<uint8_t> : std::integral_constant<VELTDataType, VELTDataTypeUInt8> {};
template <> struct element_code<uint16_t> : std::integral_constant<VELTDataType, VELTDataTypeUInt16> {};
template <> struct element_code<uint32_t> : std::integral_constant<VELTDataType, VELTDataTypeUInt32> {};
template <> struct element_code<uint64_t> : std::integral_constant<VELTDataType, VELTDataTypeUInt64> {};
template <class T> inline constexpr VELTDataType data_type_of = element_code<T>::value;

template <class... T> struct type_list {
  static constexpr size_t size = sizeof...(T);
  // Returns the index of the data type `code` in this list, or `size` if the list doesn't contain it.
  static constexpr size_t index_of(VELTDataType code) {
    constexpr VELTDataType codes[] = {data_type_of<T>...};
    size_t i = 0;
    while (i < size && codes[i] != code) ++i;
    return i;
  }
};
// The element types of at least 8 bits. Tables that are indexed by type list their entries in this order.
using whole_byte_types = type_list<half, float, bf16, int8_t, int16_t, int32_t, int64_t, uint8_t, uint16_t, uint32_t,
                                   uint64_t, boolean>;

// Calls f(std::type_identity<T>{}), where T is the C++ type for a data type of at least 8 bits. Returns false, without
// a call, for other data types. Call it once, at the outermost level, since the compiler generates all code in `f` for
// each type.
template <class F> constexpr bool dispatch_by_type(VELTDataType code, F&& f) {
  const auto call_with_type = [&]<class T>(std::type_identity<T> type) {
    f(type);
    return true;
  };
  switch (code) {
    case VELTDataTypeFloat16: return call_with_type(std::type_identity<half>{});
    case VELTDataTypeFloat32: return call_with_type(std::type_identity<float>{});
    case VELTDataTypeBFloat16: return call_with_type(std::type_identity<bf16>{});
    case VELTDataTypeInt8: return call_with_type(std::type_identity<int8_t>{});
    case VELTDataTypeInt16: return call_with_type(std::type_identity<int16_t>{});
    case VELTDataTypeInt32: return call_with_type(std::type_identity<int32_t>{});
    case VELTDataTypeInt64: return call_with_type(std::type_identity<int64_t>{});
    case VELTDataTypeUInt8: return call_with_type(std::type_identity<uint8_t>{});
    case VELTDataTypeUInt16: return call_with_type(std::type_identity<uint16_t>{});
    case VELTDataTypeUInt32: return call_with_type(std::type_identity<uint32_t>{});
    case VELTDataTypeUInt64: return call_with_type(std::type_identity<uint64_t>{});
    case VELTDataTypeBoolean: return call_with_type(std::type_identity<boolean>{});
    default: return false;
  }
}

// --- Conversions of one element -------------------------------------------------------------------

// The bits of an fp32 number are its sign, 8 bits of exponent and 23 bits of mantissa; those of an fp16 number are its
// sign, 5 bits of exponent and 10 bits of mantissa. Without the sign, larger numbers have larger bit patterns, and NaNs
// are above infinity.
struct fp32_bits {
  static constexpr uint32_t infinity = 0x7f800000, magnitude_mask = 0x7fffffff;
  static constexpr unsigned mantissa_size = 23, exponent_bias = 127;
};
struct fp16_bits {
  static constexpr uint32_t infinity = 0x7c00, magnitude_mask = 0x7fff, mantissa_mask = 0x3ff, sign = 0x8000;
  static constexpr uint32_t min_normal = 0x400;            // smaller numbers are denormal: multiples of 2^-24
  static constexpr uint32_t quiet_bit = 0x200;             // is set in quiet NaNs
  static constexpr unsigned mantissa_size = 10, exponent_bias = 15;
};
// Converts the bits of a normal fp16 number to fp32: the mantissa gets `fp16_to_fp32_shift` more bits, and the exponent
// another bias.
inline constexpr unsigned fp16_to_fp32_shift = fp32_bits::mantissa_size - fp16_bits::mantissa_size;
inline constexpr uint32_t fp16_to_fp32_exponent = (fp32_bits::exponent_bias - fp16_bits::exponent_bias)
                                                  << fp32_bits::mantissa_size;

constexpr float to_float(float x) { return x; }
constexpr float to_float(bf16 x) { return std::bit_cast<float>(uint32_t{x.bits} << 16); }
constexpr float to_float(boolean x) { return x.value ? 1.0f : 0.0f; }

// Converts fp16 to fp32, exactly. A signalling NaN becomes a quiet NaN, as with the instruction vcvtph2ps. The
// constants are bit patterns of both formats. `fp16_to_fp32_shift` is the number of bits that the longer mantissa of
// fp32 adds, and `fp16_to_fp32_exponent` the difference of the exponent biases, shifted to the exponent.
constexpr float to_float(half x) {
  const uint32_t sign = (x.bits & fp16_bits::sign) << 16;
  const uint32_t magnitude = x.bits & fp16_bits::magnitude_mask;
  uint32_t result;
  if (magnitude < fp16_bits::min_normal) {
    // A denormal number is a multiple of 2^-24.
    result = std::bit_cast<uint32_t>(static_cast<float>(magnitude) * 0x1p-24f);
  } else if (magnitude >= fp16_bits::infinity) {
    const uint32_t quiet_bit = magnitude > fp16_bits::infinity ? fp16_bits::quiet_bit << fp16_to_fp32_shift : 0;
    result = magnitude << fp16_to_fp32_shift | fp32_bits::infinity | quiet_bit;
  } else {
    result = (magnitude << fp16_to_fp32_shift) + fp16_to_fp32_exponent;
  }
  return std::bit_cast<float>(result | sign);
}

// Converts fp32 to fp16, rounding to nearest even. Overflow gives infinity, small results are denormal, and a NaN
// becomes a quiet NaN. Some kernels use the instruction vcvtps2ph instead, so both must return the same bits.
constexpr half to_half(float x) {
  constexpr uint32_t min_normal = std::bit_cast<uint32_t>(0x1p-14f);               // the smallest normal fp16 number
  constexpr uint32_t min_overflow = std::bit_cast<uint32_t>(65520.0f);             // is rounded to infinity
  const uint32_t bits = std::bit_cast<uint32_t>(x);
  const uint32_t magnitude = bits & fp32_bits::magnitude_mask;
  uint32_t result;
  if (magnitude > fp32_bits::infinity) {
    constexpr uint32_t quiet_nan = fp16_bits::infinity | fp16_bits::quiet_bit;
    result = quiet_nan | (magnitude >> fp16_to_fp32_shift & fp16_bits::mantissa_mask);
  } else if (magnitude < min_normal) {
    // Floats from 0.5 to 1 are multiples of 2^-24, as denormal fp16 numbers are. So the addition rounds to a denormal,
    // and stores it in the lower bits of the mantissa.
    result = std::bit_cast<uint32_t>(std::bit_cast<float>(magnitude) + 0.5f) - std::bit_cast<uint32_t>(0.5f);
  } else if (magnitude >= min_overflow) {
    result = fp16_bits::infinity;
  } else {
    // Adding almost half a unit of the last remaining bit rounds to nearest, and adding that bit rounds ties to even.
    constexpr uint32_t half_unit = 1u << (fp16_to_fp32_shift - 1);
    const uint32_t last_bit = magnitude >> fp16_to_fp32_shift & 1;
    result = (magnitude + (half_unit - 1) + last_bit - fp16_to_fp32_exponent) >> fp16_to_fp32_shift;
  }
  return {static_cast<uint16_t>(result | (bits >> 16 & fp16_bits::sign))};
}

// Converts fp32 to bf16, rounding to nearest even. A NaN is truncated to its upper 16 bits. If no mantissa bit is left,
// the lowest bit is set, so that the result is still a NaN.
constexpr bf16 to_bf16(float x) {
  const uint32_t bits = std::bit_cast<uint32_t>(x);
  const bool is_nan = (bits & fp32_bits::magnitude_mask) > fp32_bits::infinity;
  if (is_nan) {
    constexpr uint32_t mantissa_mask = 0x7f;
    const uint32_t truncated = bits >> 16;
    const uint32_t nan_bit = (truncated & mantissa_mask) == 0 ? 1 : 0;
    return {static_cast<uint16_t>(truncated | nan_bit)};
  }
  // Adding almost half a unit of the last remaining bit rounds to nearest, and adding that bit rounds ties to even.
  constexpr uint32_t half_unit = 0x8000;
  const uint32_t last_bit = bits >> 16 & 1;
  return {static_cast<uint16_t>((bits + (half_unit - 1) + last_bit) >> 16)};
}

// Converts a float to T, rounding to nearest even.
template <class T> constexpr T from_float(float x) {
  if constexpr (std::is_same_v<T, half>) return to_half(x);
  else if constexpr (std::is_same_v<T, bf16>) return to_bf16(x);
  else {
    static_assert(std::is_same_v<T, float>, "use round_to or truncate_to for integers");
    return x;
  }
}

// Converts a double to fp32 with rounding to odd: if the value is inexact, returns the one of its two neighbours that
// has an odd mantissa.
inline float round_to_odd(double x) {
  const float nearest = static_cast<float>(x);
  if (!std::isfinite(nearest) || static_cast<double>(nearest) == x) return nearest;
  const bool is_odd = (std::bit_cast<uint32_t>(nearest) & 1) != 0;
  if (is_odd) return nearest;
  const float direction = static_cast<double>(nearest) < x ? INFINITY : -INFINITY;
  return std::nextafter(nearest, direction);
}

// Rounds a double to fp16 or fp32 without double rounding. For fp16, first converts the double to fp32 with rounding to
// odd, so that the conversion to fp16 can't see a false tie.
template <class T> inline T from_double(double x) {
  if constexpr (std::is_same_v<T, half>) {
    return to_half(round_to_odd(x));
  } else {
    static_assert(std::is_same_v<T, float>);
    return static_cast<float>(x);
  }
}

// Converts a float to an integer. Rounds to nearest even, and saturates to the range of T. Returns 0 for a NaN.
template <std::integral T> inline T round_to(float x) {
  if (x != x) return 0;
  const double rounded = std::nearbyint(static_cast<double>(x));
  // The first integer above the range of T. It is exact as a double for every T, unlike the maximum of T.
  constexpr double range_end = 2.0 * static_cast<double>(std::numeric_limits<T>::max() / 2 + 1);
  if (rounded >= range_end) return std::numeric_limits<T>::max();
  if (rounded <= static_cast<double>(std::numeric_limits<T>::min())) return std::numeric_limits<T>::min();
  return static_cast<T>(rounded);
}

// `truncate_to_int32` and `truncate_to_int64` convert a float to an integer, truncating toward zero like the
// instruction cvttss2si: a NaN or a value out of range gives the most negative integer.
constexpr int32_t truncate_to_int32(float x) {
  return x >= -0x1p31f && x < 0x1p31f ? static_cast<int32_t>(x) : std::numeric_limits<int32_t>::min();
}
constexpr int64_t truncate_to_int64(float x) {
  return x >= -0x1p63f && x < 0x1p63f ? static_cast<int64_t>(x) : std::numeric_limits<int64_t>::min();
}
// Converts a float to an integer, truncating toward zero. For uint64, the whole range of the type is supported. If the
// value is out of range, the result consists of the low bits of another conversion: `truncate_to_int64` for uint32 and
// 64-bit types, `truncate_to_int32` for other types.
template <std::integral T> constexpr T truncate_to(float x) {
  if constexpr (std::is_same_v<T, uint64_t>) {
    constexpr float half_range = 0x1p63f;      // half of the range of uint64, and the end of the range of int64
    const bool is_in_upper_half = x >= half_range && x < 2 * half_range;
    if (is_in_upper_half) return static_cast<T>(x - half_range) + (T{1} << 63);
  }
  if constexpr (sizeof(T) == 8 || std::is_same_v<T, uint32_t>) return static_cast<T>(truncate_to_int64(x));
  else return static_cast<T>(truncate_to_int32(x));
}

}  // namespace velt
