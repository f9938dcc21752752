#include "kernels/conversion/conversion_table.h"
#include "kernels/simd/elementwise.h"

namespace velt::VELT_ISA {
namespace {

template <class T>
constexpr bool is_floating = std::is_same_v<T, float> || std::is_same_v<T, half> || std::is_same_v<T, bf16>;
template <class T> constexpr bool is_boolean = std::is_same_v<T, boolean>;

// --- Vectors of eight elements of type T, converted to floats or integers --------------------------------------------

template <class T> lanes to_fp32_lanes(lanes x) { return x; }
template <class T> lanes to_fp32_lanes(int_lanes x) {
  if constexpr (is_boolean<T>) return from_bits(x & bits_of(lanes(1.0f)));
  // fp32 represents both 16-bit halves exactly, so only their sum is rounded.
  else if constexpr (std::is_same_v<T, uint32_t>)
    return to_lanes(shift_right_logical(x, 16)) * lanes(0x1p16f) + to_lanes(x & int_lanes(0xffff));
  else return to_lanes(x);
}
template <class T> lanes to_fp32_lanes(const long_lanes& x) {
  T ints[8];
  float floats[8];
  x.store(ints);
  for (int i = 0; i < 8; ++i) floats[i] = static_cast<float>(ints[i]);
  return lanes::load(floats);
}

// Returns lanes from which `integers<D>::store` stores the right result, for all integer types D of the same size.
template <class S, class D> auto to_integer_lanes(int_lanes x) {
  if constexpr (is_boolean<S>) x = x & int_lanes(1);
  if constexpr (sizeof(D) < 8) return x;
  else if constexpr (std::is_same_v<S, uint32_t>) return zero_extend(x);
  else return sign_extend(x);
}
template <class, class> int_lanes to_integer_lanes(const long_lanes& x) { return lower_32_bits(x); }
template <class, class D> auto to_integer_lanes(lanes x) {
  if constexpr (sizeof(D) <= 2 || std::is_same_v<D, int32_t>) {
    return truncate_to_int(x);
  } else {
    float floats[8];
    D ints[8];
    x.store(floats);
    for (int i = 0; i < 8; ++i) ints[i] = truncate_to<D>(floats[i]);
    return integers<D>::load(ints);
  }
}

int_lanes nonzero_mask(lanes x) { return bits_of(x != lanes(0.0f)); }
int_lanes nonzero_mask(int_lanes x) { return (x == int_lanes(0)) ^ int_lanes(-1); }
int_lanes nonzero_mask(const long_lanes& x) { return is_zero(x) ^ int_lanes(-1); }

// --- Conversions -----------------------------------------------------------------------------------------------------

template <class S, class D>
void convert(void* destination, const void* source, size_t n, quantization source_quantization) {
  D* const out = static_cast<D*>(destination);
  const S* const in = static_cast<const S*>(source);
  constexpr bool is_scaled = is_floating<D> && std::is_integral_v<S>;
  if constexpr (is_floating<D> && (is_floating<S> || (std::is_integral_v<S> && sizeof(S) <= 2))) {
    using element = std::conditional_t<is_floating<S>, policy<S>, integers_as_floats<S>>;
    const auto apply_scale = [=]<class V>(const V& x) {
      if constexpr (is_scaled) return x * V(source_quantization.scale) + V(source_quantization.bias);
      else return x;
    };
    const size_t full_blocks_length = n / 16 * 16;
    transform_full_blocks<twice<lanes>, policy<D>>(out, full_blocks_length, apply_scale, contiguous<element>{in});
    return transform_blocks<policy<D>>(out + full_blocks_length, n - full_blocks_length, apply_scale,
                                       contiguous<element>{in + full_blocks_length});
  }
  const lanes scale(source_quantization.scale), bias(source_quantization.bias);
  transform_blocks<policy<D>>(out, n, [=](const auto& x) {
    if constexpr (is_boolean<D>) return nonzero_mask(x);
    else if constexpr (std::is_integral_v<D> && is_floating<S>) return to_integer_lanes<S, D>(x * scale + bias);
    else if constexpr (std::is_integral_v<D>) return to_integer_lanes<S, D>(x);
    else if constexpr (is_scaled) return to_fp32_lanes<S>(x) * scale + bias;
    else return to_fp32_lanes<S>(x);
  }, contiguous<policy<S>>{in});
}

template <size_t Size> void copy_bytes(void* destination, const void* source, size_t n, quantization) {
  // Uses memmove instead of memcpy, because operands can overlap in malformed graphs.
  if (destination != source && n != 0) std::memmove(destination, source, n * Size);
}

// Returns the kernel that converts S to D. Pairs of types whose results have the same bits share a kernel:
// - A signed destination uses the kernel of the unsigned type if the destination has up to 16 bits or the source is an
//   integer.
// - A signed source uses the kernel of the unsigned type if the destination is a smaller integer.
template <class S, class D> constexpr convert_kernel get_convert_kernel() {
  constexpr bool is_integer_to_integer = !is_floating<S> && std::is_integral_v<D>;
  if constexpr (std::is_same_v<S, D> || (is_integer_to_integer && sizeof(S) == sizeof(D))) return copy_bytes<sizeof(S)>;
  else if constexpr (std::is_signed_v<D> && std::is_integral_v<D> && (is_integer_to_integer || sizeof(D) <= 2))
    return get_convert_kernel<S, std::make_unsigned_t<D>>();
  else if constexpr (is_integer_to_integer && std::is_signed_v<S> && sizeof(S) > sizeof(D))
    return get_convert_kernel<std::make_unsigned_t<S>, D>();
  else return convert<S, D>;
}

// --- Quantization: values are rounded and saturated ------------------------------------------------------------------

template <class D>
void quantize(void* destination, const void* source, size_t n, quantization destination_quantization) {
  const float* const x = static_cast<const float*>(source);
  D* const out = static_cast<D*>(destination);
  if constexpr (!std::is_integral_v<D>) {
    convert<float, D>(destination, source, n, {});
  } else if constexpr (sizeof(D) <= 2) {
    constexpr float lowest = std::numeric_limits<D>::min(), highest = std::numeric_limits<D>::max();
    const lanes scale(destination_quantization.scale), bias(destination_quantization.bias);
    transform_blocks<integers<D>>(out, n, [=](lanes v) {
      const lanes q = (v - bias) / scale;
      return round_to_int(and_not(is_nan(q), min(max(q, lanes(lowest)), lanes(highest))));
    }, contiguous<f32>{x});
  } else {
    for (size_t i = 0; i < n; ++i)
      out[i] = round_to<D>((x[i] - destination_quantization.bias) / destination_quantization.scale);
  }
}

// --- Factor and sum --------------------------------------------------------------------------------------------------

template <class D>
void copy_scaled(void* destination, const void* source, size_t n, copy_factor factor, bool accumulate,
                 bool round_product) {
  D* const out = static_cast<D*>(destination);
  const D* const in = static_cast<const D*>(source);
  if constexpr (is_floating<D>) {
    using element = policy<D>;
    const lanes factor_lanes(factor.as_float), addend(factor.addend);
    const contiguous<element> values{in}, old{out};
    if (!accumulate) transform_blocks<element>(out, n, [=](lanes v) { return addend + v * factor_lanes; }, values);
    else if (std::is_same_v<D, half> && !round_product)
      transform_blocks<element>(out, n, [=](lanes v, lanes o) { return o + v * factor_lanes; }, values, old);
    else
      transform_blocks<element>(
          out, n, [=](lanes v, lanes o) { return o + element::round(v * factor_lanes); }, values, old);
  } else if constexpr (is_boolean<D>) {
    const uint8_t factor_mask = factor.as_integer != 0, old_value_mask = accumulate ? 0xff : 0;
#pragma GCC ivdep
    for (size_t i = 0; i < n; ++i) out[i].value = (out[i].value & old_value_mask) | (in[i].value & factor_mask);
  } else {
    using unsigned_type = std::common_type_t<D, unsigned>;    // unsigned, since `int` could overflow for the product of
                                                              // two 16-bit integers
    const unsigned_type integer_factor = static_cast<D>(factor.as_integer),
                        old_value_mask = accumulate ? static_cast<unsigned_type>(-1) : 0;
#pragma GCC ivdep
    for (size_t i = 0; i < n; ++i) out[i] = static_cast<D>((out[i] & old_value_mask) + in[i] * integer_factor);
  }
}

template <class D> constexpr scaled_copy_kernel get_scaled_copy_kernel() {
  if constexpr (std::is_integral_v<D>) return copy_scaled<std::make_unsigned_t<D>>;
  else return copy_scaled<D>;
}

template <class... T> constexpr conversion_kernels make_table(type_list<T...>) {
  conversion_kernels table{};
  const auto fill_row = [&]<class S>(std::type_identity<S>, size_t source_index) {
    size_t destination_index = 0;
    ((table.convert[source_index][destination_index++] = get_convert_kernel<S, T>()), ...);
  };
  size_t i = 0;
  (fill_row(std::type_identity<T>{}, i++), ...);
  i = 0;
  ((table.quantize[i++] = quantize<T>), ...);
  i = 0;
  ((table.scaled_copy[i++] = get_scaled_copy_kernel<T>()), ...);
  return table;
}

}  // namespace

constinit const conversion_kernels conversion_kernel_table = make_table(whole_byte_types{});

}  // namespace velt::VELT_ISA
