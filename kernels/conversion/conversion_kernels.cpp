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
  // fp32 represents both 16-bit halves of an integer exactly, so only their sum is rounded.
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

// Returns lanes that `integers<D>::store` truncates to the right result, for all integer types D with the size of
// `Destination`.
template <class Source, class Destination> auto convert_for_integer_store(int_lanes x) {
  if constexpr (is_boolean<Source>) x = x & int_lanes(1);
  if constexpr (sizeof(Destination) < 8) return x;
  else if constexpr (std::is_same_v<Source, uint32_t>) return zero_extend(x);
  else return sign_extend(x);
}
template <class, class> int_lanes convert_for_integer_store(const long_lanes& x) { return lower_32_bits(x); }
template <class, class Destination> auto convert_for_integer_store(lanes x) {
  if constexpr (sizeof(Destination) <= 2 || std::is_same_v<Destination, int32_t>) {
    return truncate_to_int(x);
  } else {
    float floats[8];
    Destination ints[8];
    x.store(floats);
    for (int i = 0; i < 8; ++i) ints[i] = truncate_to<Destination>(floats[i]);
    return integers<Destination>::load(ints);
  }
}

int_lanes nonzero_mask(lanes x) { return bits_of(x != lanes(0.0f)); }
int_lanes nonzero_mask(int_lanes x) { return (x == int_lanes(0)) ^ int_lanes(-1); }
int_lanes nonzero_mask(const long_lanes& x) { return is_zero(x) ^ int_lanes(-1); }

// --- Conversions -----------------------------------------------------------------------------------------------------

// Converts 16 elements at a time to floating-point numbers. Sources are floating-point numbers, or integers of up to 16
// bits, which are dequantized.
template <class Source, class Destination>
void convert_to_floats(Destination* out, const Source* in, size_t n, quantization source_quantization) {
  using element = std::conditional_t<is_floating<Source>, element_policy<Source>, integers_as_floats<Source>>;
  const auto dequantize_or_copy = [=]<class V>(const V& x) {
    if constexpr (std::is_integral_v<Source>) return x * V(source_quantization.scale) + V(source_quantization.bias);
    else return x;
  };
  const size_t full_blocks_length = n / 16 * 16;
  transform_full_blocks<twice<lanes>, element_policy<Destination>>(out, full_blocks_length, dequantize_or_copy,
                                                                   contiguous_reader<element>{in});
  transform_blocks<element_policy<Destination>>(out + full_blocks_length, n - full_blocks_length, dequantize_or_copy,
                                                contiguous_reader<element>{in + full_blocks_length});
}

// Converts n contiguous elements, as `convert_elements` does. Integers are dequantized if the destination is a
// floating-point type, and `source_quantization` is also applied to floats that are converted to integers.
//
// `transform_blocks` loads eight elements at a time, passes them to the lambda as a vector, and stores the result. The
// vector has fp32 values or integers, which depends on the source.
template <class Source, class Destination>
void convert(void* destination, const void* source, size_t n, quantization source_quantization) {
  Destination* out = static_cast<Destination*>(destination);
  const Source* in = static_cast<const Source*>(source);
  constexpr bool is_small_integer = std::is_integral_v<Source> && sizeof(Source) <= 2;
  if constexpr (is_boolean<Destination> && is_small_integer) {
    // The compiler vectorizes this loop with up to 64 elements at a time. The remaining elements are converted below.
    const size_t full_blocks_length = n / 64 * 64;
#pragma GCC ivdep
    for (size_t i = 0; i < full_blocks_length; ++i) out[i].value = in[i] != 0;
    out += full_blocks_length;
    in += full_blocks_length;
    n -= full_blocks_length;
  }
  if constexpr (is_floating<Destination> && (is_floating<Source> || is_small_integer)) {
    convert_to_floats(out, in, n, source_quantization);
  } else {
    const lanes scale(source_quantization.scale), bias(source_quantization.bias);
    const auto convert_lanes = [=](const auto& x) {
      if constexpr (is_boolean<Destination>) {
        return nonzero_mask(x);
      } else if constexpr (std::is_integral_v<Destination>) {
        if constexpr (is_floating<Source>) return convert_for_integer_store<Source, Destination>(x * scale + bias);
        else return convert_for_integer_store<Source, Destination>(x);
      } else {                                   // floats from booleans, or from integers of 32 or 64 bits
        if constexpr (is_boolean<Source>) return to_fp32_lanes<Source>(x);
        else return to_fp32_lanes<Source>(x) * scale + bias;
      }
    };
    transform_blocks<element_policy<Destination>>(out, n, convert_lanes, contiguous_reader<element_policy<Source>>{in});
  }
}

template <size_t Size> void copy_bytes(void* destination, const void* source, size_t n, quantization) {
  // memmove instead of memcpy, because operands can overlap in malformed graphs
  if (destination != source && n != 0) std::memmove(destination, source, n * Size);
}

// Returns the kernel that converts `Source` to `Destination`. Pairs of types whose results have the same bits share a
// kernel:
// - A signed destination uses the kernel of the unsigned type if the destination has up to 16 bits or the source is an
//   integer.
// - A signed source uses the kernel of the unsigned type if the destination is a smaller integer.
template <class Source, class Destination> constexpr convert_kernel get_convert_kernel() {
  constexpr bool is_integer_to_integer = !is_floating<Source> && std::is_integral_v<Destination>;
  if constexpr (std::is_same_v<Source, Destination> || (is_integer_to_integer && sizeof(Source) == sizeof(Destination)))
    return copy_bytes<sizeof(Source)>;
  else if constexpr (std::is_signed_v<Destination> && std::is_integral_v<Destination> &&
                     (is_integer_to_integer || sizeof(Destination) <= 2))
    return get_convert_kernel<Source, std::make_unsigned_t<Destination>>();
  else if constexpr (is_integer_to_integer && std::is_signed_v<Source> && sizeof(Source) > sizeof(Destination))
    return get_convert_kernel<std::make_unsigned_t<Source>, Destination>();
  else return convert<Source, Destination>;
}

// --- Quantization: values are rounded and saturated ------------------------------------------------------------------

// Converts fp32 values to `Destination`. Integers become (value - bias) / scale, rounded to nearest even and saturated.
template <class Destination>
void quantize(void* destination, const void* source, size_t n, quantization destination_quantization) {
  const float* const x = static_cast<const float*>(source);
  Destination* const out = static_cast<Destination*>(destination);
  if constexpr (!std::is_integral_v<Destination>) {
    convert<float, Destination>(destination, source, n, {});
  } else if constexpr (sizeof(Destination) <= 2) {
    constexpr float lowest = std::numeric_limits<Destination>::min(), highest = std::numeric_limits<Destination>::max();
    const lanes scale(destination_quantization.scale), bias(destination_quantization.bias);
    const auto quantize_lanes = [=](lanes value) {
      const lanes quantized = (value - bias) / scale;
      const lanes saturated = min(max(quantized, lanes(lowest)), lanes(highest));
      return round_to_int(and_not(is_nan(quantized), saturated));   // NaN becomes 0
    };
    transform_blocks<integers<Destination>>(out, n, quantize_lanes, contiguous_reader<f32>{x});
  } else {
    for (size_t i = 0; i < n; ++i)
      out[i] = round_to<Destination>((x[i] - destination_quantization.bias) / destination_quantization.scale);
  }
}

// --- Factor and sum --------------------------------------------------------------------------------------------------

// Computes out = in * factor, or out + in * factor if `accumulate` is set, for fp32, fp16 or bf16. Sums and products
// are computed in fp32 vectors (`lanes`), and rounded when they are stored. For bf16, and for fp16 if `round_product`
// is set, the product is also rounded before it is added. Without `accumulate`, `factor.addend` is added, which is -0
// or 0: adding 0 turns -0 into 0.
template <class Destination>
void copy_scaled_floats(void* destination, const void* source, size_t n, copy_factor factor, bool accumulate,
                        bool round_product) {
  using element = element_policy<Destination>;
  Destination* const out = static_cast<Destination*>(destination);
  const contiguous_reader<element> values{static_cast<const Destination*>(source)}, old{out};
  const lanes factor_lanes(factor.as_float), addend(factor.addend);
  if (!accumulate) {
    transform_blocks<element>(out, n, [=](lanes x) { return addend + x * factor_lanes; }, values);
  } else if (std::is_same_v<Destination, half> && !round_product) {
    transform_blocks<element>(out, n, [=](lanes x, lanes old_x) { return old_x + x * factor_lanes; }, values, old);
  } else {
    const auto add_rounded_product = [=](lanes x, lanes old_x) { return old_x + element::round(x * factor_lanes); };
    transform_blocks<element>(out, n, add_rounded_product, values, old);
  }
}

// Computes out = (out AND accumulate) OR (in AND factor).
void copy_scaled_booleans(void* destination, const void* source, size_t n, copy_factor factor, bool accumulate, bool) {
  boolean* const out = static_cast<boolean*>(destination);
  const boolean* const in = static_cast<const boolean*>(source);
  const uint8_t factor_mask = factor.as_integer != 0 ? 1 : 0;
  const uint8_t old_value_mask = accumulate ? 0xff : 0;
#pragma GCC ivdep
  for (size_t i = 0; i < n; ++i) out[i].value = (out[i].value & old_value_mask) | (in[i].value & factor_mask);
}

// Computes out = in * factor, or out + in * factor if `accumulate` is set. The results wrap.
template <std::unsigned_integral Destination>
void copy_scaled_integers(void* destination, const void* source, size_t n, copy_factor factor, bool accumulate, bool) {
  Destination* const out = static_cast<Destination*>(destination);
  const Destination* const in = static_cast<const Destination*>(source);
  // Unsigned, since the product of two 16-bit integers could overflow an `int`.
  using unsigned_type = std::common_type_t<Destination, unsigned>;
  const unsigned_type integer_factor = static_cast<Destination>(factor.as_integer);
  const unsigned_type old_value_mask = accumulate ? std::numeric_limits<unsigned_type>::max() : 0;
#pragma GCC ivdep
  for (size_t i = 0; i < n; ++i)
    out[i] = static_cast<Destination>((out[i] & old_value_mask) + in[i] * integer_factor);
}

template <class Destination> constexpr scale_kernel get_scale_kernel() {
  if constexpr (is_boolean<Destination>) return copy_scaled_booleans;
  else if constexpr (std::is_integral_v<Destination>) return copy_scaled_integers<std::make_unsigned_t<Destination>>;
  else return copy_scaled_floats<Destination>;
}

template <class Source, class... Destination>
constexpr kernels_by_type<convert_kernel> get_convert_kernels(type_list<Destination...>) {
  return {get_convert_kernel<Source, Destination>()...};
}

template <class... Type> constexpr conversion_kernels make_table(type_list<Type...> types) {
  return {.convert = {get_convert_kernels<Type>(types)...},
          .quantize = {quantize<Type>...},
          .scale = {get_scale_kernel<Type>()...}};
}

}  // namespace

constinit const conversion_kernels conversion_kernel_table = make_table(whole_byte_types{});

}  // namespace velt::VELT_ISA
