// Softmax over rows and over neighbouring columns.
#include "kernels/activation/kernel_tables.h"
#include "kernels/activation/softmax_steps.h"

namespace velt::VELT_ISA {
namespace {

constexpr size_t several = lanes_of<several_lanes>;

template <class E, softmax_kind kind>
bool softmax_of_rows(void* out, const void* in, size_t rows, size_t length, size_t stride) {
  auto* to = static_cast<typename E::type*>(out);
  const auto* from = static_cast<const typename E::type*>(in);
  if (length == stride) length *= rows, rows = rows != 0;
  float most = std::numeric_limits<float>::lowest(), sum = 0;
  for (size_t row = 0; row < rows; ++row) most = largest<E>(from + row * stride, length, most);
  for (size_t row = 0; row < rows; ++row) {
    exponentials<E, kind> of_row;
    of_row.add(to + row * stride, from + row * stride, most, length);
    sum = of_row.sum(sum);
  }
  if (sum == 0) return false;

  const float change = kind == softmax_kind::softmax ? 1.0f / sum : -std::log(sum);
  if (kind == softmax_kind::log_softmax && change == 0) return true;
  const auto normalise = [=](lanes x) {
    return kind == softmax_kind::softmax ? x * lanes(change) : x + lanes(change);
  };
  for (size_t row = 0; row < rows; ++row) {
    auto* start = to + row * stride;
    each_block<E>(start, length, normalise, run<E>{start});
  }
  return true;
}

// Many short rows, turned: each lane has a row of its own, and sums it in the order of longer ones.
template <class E, softmax_kind kind>
bool softmax_of_short_rows(softmax_rows_at<void> out, softmax_rows_at<const void> in, size_t rows, size_t length) {
  using V = several_lanes;
  constexpr bool is_logarithm = kind == softmax_kind::log_softmax;
  auto* to = static_cast<typename E::type*>(out.data);
  const auto* from = static_cast<const typename E::type*>(in.data);
  const size_t whole = length - length % 8;
  bool has_sums = true;
  alignas(64) float x[longest_short_row][several] = {}, sums[several], shifts[several] = {};
  // Calls f(a, r) for n rows, along what lies side by side.
  const auto each = [&](size_t stride, size_t n, auto&& f) {
    if (stride == 1)
      for (size_t r = 0; r < n; ++r)
        for (size_t a = 0; a < length; ++a) f(a, r);
    else
      for (size_t a = 0; a < length; ++a)
        for (size_t r = 0; r < n; ++r) f(a, r);
  };
  for (; rows > 0; from += several * in.row_stride, to += several * out.row_stride) {
    const size_t n = std::min(several, rows);
    rows -= n;
    each(in.stride, n, [&](size_t a, size_t r) { x[a][r] = to_float(from[r * in.row_stride + a * in.stride]); });
    const V none(0.0f);
    V most(std::numeric_limits<float>::lowest()), sum = none;
    for (size_t a = 0; a < length; ++a) most = max(V::load(x[a]), most);
    V part[8] = {none, none, none, none, none, none, none, none};
    for (size_t a = 0; a < length; ++a) {
      const V distance = V::load(x[a]) - most, e = exp_below(distance);
      rounded<E>(is_logarithm ? distance : e).store(x[a]);
      if (a < whole) part[a % 8] = part[a % 8] + e;
      else sum = sum + e;
      if (a + 1 == whole)
        sum = ((part[2] + part[6]) + (part[0] + part[4])) + ((part[3] + part[7]) + (part[1] + part[5]));
    }
    sum.store(sums);
    for (size_t r = 0; r < n; ++r) {
      has_sums = has_sums && sums[r] != 0;
      if (is_logarithm) shifts[r] = sums[r] == 0 ? -0.0f : -std::log(sums[r]);
    }
    const V factor = select(sum == none, V(1.0f), V(1.0f) / sum), shift = V::load(shifts);
    for (size_t a = 0; a < length; ++a) {
      const V y = V::load(x[a]);
      (is_logarithm ? y + shift : y * factor).store(x[a]);
    }
    each(out.stride, n, [&](size_t a, size_t r) {
      to[r * out.row_stride + a * out.stride] = from_float<typename E::type>(x[a][r]);
    });
  }
  return has_sums;
}

// Neighbouring columns, as many as V has lanes or, for `lanes`, fewer.
template <class E, softmax_kind kind, class V>
void columns_of(typename E::type* out, const typename E::type* in, size_t axis_size, size_t columns, size_t out_stride,
                size_t in_stride) {
  const auto load = [&](const typename E::type* from) {
    if constexpr (std::is_same_v<V, lanes>)
      if (columns < 8) return run<E>{from}.load(0, columns);
    return load_blocks<V>(run<E>{from}, 0);
  };
  const auto store = [&](typename E::type* to, V x) {
    if constexpr (std::is_same_v<V, lanes>)
      if (columns < 8) {
        partial<typename E::type> block;
        E::store(block.raw, x);
        block.copy_to(to, columns);
        return;
      }
    store_blocks<E>(to, x);
  };
  V most(-infinity), sum(0.0f);
  for (size_t a = 0; a < axis_size; ++a) most = max(load(in + a * in_stride), most);
  for (size_t a = 0; a < axis_size; ++a) {
    const V distance = rounded<E>(load(in + a * in_stride) - most), e = exp_below(distance);
    store(out + a * out_stride, kind == softmax_kind::softmax ? e : distance);
    sum = sum + e;
  }
  const V change = rounded<E>(kind == softmax_kind::softmax ? V(1.0f) / sum : log(sum));
  for (size_t a = 0; a < axis_size; ++a) {
    const V x = load(out + a * out_stride);
    store(out + a * out_stride, kind == softmax_kind::softmax ? x * change : x - change);
  }
}

template <class E, softmax_kind kind>
void softmax_of_columns(void* out, const void* in, size_t axis_size, size_t columns, size_t out_stride,
                        size_t in_stride) {
  auto* to = static_cast<typename E::type*>(out);
  const auto* from = static_cast<const typename E::type*>(in);
  size_t i = 0;
  for (; columns - i >= several; i += several)
    columns_of<E, kind, several_lanes>(to + i, from + i, axis_size, several, out_stride, in_stride);
  for (; columns - i >= 16; i += 16)
    columns_of<E, kind, twice<lanes>>(to + i, from + i, axis_size, 16, out_stride, in_stride);
  for (; i < columns; i += 8)
    columns_of<E, kind, lanes>(to + i, from + i, axis_size, std::min<size_t>(8, columns - i), out_stride, in_stride);
}

constexpr auto softmax = softmax_kind::softmax, log_softmax = softmax_kind::log_softmax;

}  // namespace

constinit const softmax_kernels softmaxes = {
    {{softmax_of_rows<f32, softmax>, softmax_of_rows<f32, log_softmax>},
     {softmax_of_rows<f16, softmax>, softmax_of_rows<f16, log_softmax>},
     {softmax_of_rows<b16, softmax>, softmax_of_rows<b16, log_softmax>}},
    {{softmax_of_columns<f32, softmax>, softmax_of_columns<f32, log_softmax>},
     {softmax_of_columns<f16, softmax>, softmax_of_columns<f16, log_softmax>},
     {softmax_of_columns<b16, softmax>, softmax_of_columns<b16, log_softmax>}},
    {{softmax_of_short_rows<f32, softmax>, softmax_of_short_rows<f32, log_softmax>},
     {softmax_of_short_rows<f16, softmax>, softmax_of_short_rows<f16, log_softmax>},
     {softmax_of_short_rows<b16, softmax>, softmax_of_short_rows<b16, log_softmax>}}};

}  // namespace velt::VELT_ISA
