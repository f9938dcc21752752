#include "kernels/conversion/conversion_table.h"
#include "kernels/simd/elementwise.h"

namespace velt::VELT_ISA {
namespace {

template <class T>
constexpr bool is_floating = std::is_same_v<T, float> || std::is_same_v<T, half> || std::is_same_v<T, bf16>;
template <class T> constexpr bool is_truth = std::is_same_v<T, boolean>;

// --- Eight elements of type T, as its policy loads them, seen as numbers ----------------------------------

template <class T> lanes as_floats(lanes x) { return x; }
template <class T> lanes as_floats(int_lanes x) {
  if constexpr (is_truth<T>) return from_bits(x & bits_of(lanes(1.0f)));
  // Both halves are exact, so that their sum is rounded once.
  else if constexpr (std::is_same_v<T, uint32_t>)
    return to_lanes(shift_right_logical(x, 16)) * lanes(0x1p16f) + to_lanes(x & int_lanes(0xffff));
  else return to_lanes(x);
}
template <class T> lanes as_floats(const long_lanes& x) {
  T whole[8];
  float real[8];
  x.store(whole);
  for (int i = 0; i < 8; ++i) real[i] = static_cast<float>(whole[i]);
  return lanes::load(real);
}

// Whole numbers of type D, or of all types as wide.
template <class S, class D> auto as_integers(int_lanes x) {
  if constexpr (is_truth<S>) x = x & int_lanes(1);
  if constexpr (sizeof(D) < 8) return x;
  else if constexpr (std::is_same_v<S, uint32_t>) return extend_zero(x);
  else return extend_sign(x);
}
template <class, class> int_lanes as_integers(const long_lanes& x) { return low_halves(x); }
template <class, class D> auto as_integers(lanes x) {
  if constexpr (sizeof(D) <= 2 || std::is_same_v<D, int32_t>) {
    return truncate_to_int(x);
  } else {
    float real[8];
    D whole[8];
    x.store(real);
    for (int i = 0; i < 8; ++i) whole[i] = truncate_to<D>(real[i]);
    return integers<D>::load(whole);
  }
}

int_lanes is_true(lanes x) { return bits_of(x != lanes(0.0f)); }
int_lanes is_true(int_lanes x) { return (x == int_lanes(0)) ^ int_lanes(-1); }
int_lanes is_true(const long_lanes& x) { return is_zero(x) ^ int_lanes(-1); }

// --- Conversions -------------------------------------------------------------------------------------------

template <class S, class D> void convert(void* to, const void* from, size_t n, quantization values) {
  D* const out = static_cast<D*>(to);
  const S* const in = static_cast<const S*>(from);
  constexpr bool is_scaled = is_floating<D> && std::is_integral_v<S>;
  if constexpr (is_floating<D> && (is_floating<S> || (std::is_integral_v<S> && sizeof(S) <= 2))) {
    using element = std::conditional_t<is_floating<S>, policy<S>, integers_as_lanes<S>>;
    const auto f = [=]<class V>(const V& x) {
      if constexpr (is_scaled) return x * V(values.scale) + V(values.bias);
      else return x;
    };
    const size_t done = n / 16 * 16;
    all_blocks<twice<lanes>, policy<D>>(out, done, f, contiguous<element>{in});
    return transform_blocks<policy<D>>(out + done, n - done, f, contiguous<element>{in + done});
  }
  const lanes scale(values.scale), bias(values.bias);
  transform_blocks<policy<D>>(out, n, [=](const auto& x) {
    if constexpr (is_truth<D>) return is_true(x);
    else if constexpr (std::is_integral_v<D> && is_floating<S>) return as_integers<S, D>(x * scale + bias);
    else if constexpr (std::is_integral_v<D>) return as_integers<S, D>(x);
    else if constexpr (is_scaled) return as_floats<S>(x) * scale + bias;
    else return as_floats<S>(x);
  }, contiguous<policy<S>>{in});
}

template <size_t Size> void move(void* to, const void* from, size_t n, quantization) {
  if (to != from && n != 0) std::memmove(to, from, n * Size);    // damaged graphs name operands that overlap
}

// Pairs that come to the same bits share a function: integers up to 16 bits of either sign as destinations, and
// between integers every destination, and every source that is not widened.
template <class S, class D> constexpr convert_kernel converting() {
  constexpr bool between_integers = !is_floating<S> && std::is_integral_v<D>;
  if constexpr (std::is_same_v<S, D> || (between_integers && sizeof(S) == sizeof(D))) return move<sizeof(S)>;
  else if constexpr (std::is_signed_v<D> && std::is_integral_v<D> && (between_integers || sizeof(D) <= 2))
    return converting<S, std::make_unsigned_t<D>>();
  else if constexpr (between_integers && std::is_signed_v<S> && sizeof(S) > sizeof(D))
    return converting<std::make_unsigned_t<S>, D>();
  else return convert<S, D>;
}

// --- Storing values: rounded, and kept within the type's range ---------------------------------------------

template <class D> void store_values(void* to, const void* from, size_t n, quantization values) {
  const float* const x = static_cast<const float*>(from);
  D* const out = static_cast<D*>(to);
  if constexpr (!std::is_integral_v<D>) {
    convert<float, D>(to, from, n, {});
  } else if constexpr (sizeof(D) <= 2) {
    constexpr float lowest = std::numeric_limits<D>::min(), highest = std::numeric_limits<D>::max();
    const lanes scale(values.scale), bias(values.bias);
    transform_blocks<integers<D>>(out, n, [=](lanes v) {
      const lanes q = (v - bias) / scale;
      return nearest_int(and_not(is_nan(q), min(max(q, lanes(lowest)), lanes(highest))));
    }, contiguous<f32>{x});
  } else {
    for (size_t i = 0; i < n; ++i) out[i] = round_to<D>((x[i] - values.bias) / values.scale);
  }
}

// --- Factor and sum ----------------------------------------------------------------------------------------

template <class D>
void update(void* to, const void* from, size_t n, copy_factor factor, bool accumulate, bool round_product) {
  D* const out = static_cast<D*>(to);
  const D* const in = static_cast<const D*>(from);
  if constexpr (is_floating<D>) {
    using element = policy<D>;
    const lanes a(factor.real), begin(factor.begin);
    const contiguous<element> values{in}, old{out};
    if (!accumulate) transform_blocks<element>(out, n, [=](lanes v) { return begin + v * a; }, values);
    else if (std::is_same_v<D, half> && !round_product)
      transform_blocks<element>(out, n, [=](lanes v, lanes o) { return o + v * a; }, values, old);
    else transform_blocks<element>(out, n, [=](lanes v, lanes o) { return o + element::round(v * a); }, values, old);
  } else if constexpr (is_truth<D>) {
    const uint8_t a = factor.whole != 0, keep = accumulate ? 0xff : 0;
#pragma GCC ivdep
    for (size_t i = 0; i < n; ++i) out[i].value = (out[i].value & keep) | (in[i].value & a);
  } else {
    using wide = std::common_type_t<D, unsigned>;             // products of short integers would overflow an int
    const wide a = static_cast<D>(factor.whole), keep = accumulate ? static_cast<wide>(-1) : 0;
#pragma GCC ivdep
    for (size_t i = 0; i < n; ++i) out[i] = static_cast<D>((out[i] & keep) + in[i] * a);
  }
}

template <class D> constexpr update_kernel updating() {
  if constexpr (std::is_integral_v<D>) return update<std::make_unsigned_t<D>>;
  else return update<D>;
}

template <class... T> constexpr conversion_table make_table(type_list<T...>) {
  conversion_table table{};
  const auto fill = [&]<class S>(std::type_identity<S>, size_t row) {
    size_t column = 0;
    ((table.convert[row][column++] = converting<S, T>()), ...);
  };
  size_t i = 0;
  (fill(std::type_identity<T>{}, i++), ...);
  i = 0;
  ((table.store_values[i++] = store_values<T>), ...);
  i = 0;
  ((table.update[i++] = updating<T>()), ...);
  return table;
}

}  // namespace

constinit const conversion_table conversions = make_table(whole_byte_types{});

}  // namespace velt::VELT_ISA
