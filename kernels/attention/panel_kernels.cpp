#include "kernels/attention/panel_kernels.h"

#include "kernels/activation/softmax_steps.h"

#include <cmath>

namespace velt::VELT_ISA {
namespace {

using rows = twice<lanes>;                               // side by side
constexpr size_t step = lane_count<rows>;
static_assert(panel_rows % step == 0);

template <class V> V to_half_and_back(V x) { return rounded<f16>(x); }

// e^x for x <= 0. NaN gives 0.
template <class V> V rough_exp(V x) {
  x = max(x, V(std::bit_cast<float>(0xc2ce8ed0)));
  const V n = truncate(x * V(log2_e)), r = without_ln2(x, n);
  const V y = (r * r * horner(r, 0.041665796f, 0.16666666f, 0.5f) + r) + V(1.0f);
  return y * power_of_two(n, 33) * V(0x1p-33f);
}

void round(float* x, size_t n) {
  transform_blocks<f32>(x, n, [](lanes v) { return f16::round(v); }, contiguous<f32>{x});
}

void add(float* x, const float* y, size_t n) {
  transform_blocks<f32>(x, n, [](lanes a, lanes b) { return a + b; }, contiguous<f32>{x}, contiguous<f32>{y});
}

// f(x) for rows r to r + step of every column; its answer takes their place.
template <class F> void each_column(float* panel, size_t columns, size_t r, F f) {
  for (size_t c = 0; c < columns; ++c) {
    float* const x = panel + c * panel_rows + r;
    f(rows::load(x), c).store(x);
  }
}

void softmax(float* panel, size_t keys, const float* scale) {
  for (size_t r = 0; r < panel_rows; r += step) {
    rows most(-65504.0f), sum(0.0f);
    each_column(panel, keys, r, [&](rows x, size_t) {
      if (scale) x = to_half_and_back(x * rows(*scale));
      most = max(x, most);
      return x;
    });
    each_column(panel, keys, r, [&](rows x, size_t) {
      const rows e = to_half_and_back(rough_exp(to_half_and_back(x - most)));
      sum = sum + e;
      return e;
    });
    const rows factor = to_half_and_back(rows(1.0f) / sum);
    each_column(panel, keys, r, [&](rows x, size_t) { return to_half_and_back(x * factor); });
  }
}

void normalise(float* panel, size_t columns, const half* scale, float epsilon) {
  const rows root(std::sqrt(static_cast<float>(columns)));
  for (size_t r = 0; r < panel_rows; r += step) {
    rows squares(0.0f);
    each_column(panel, columns, r, [&](rows x, size_t) {
      squares = squares + x * x;
      return x;
    });
    const rows factor = to_half_and_back(rows(1.0f) / sqrt(squares + rows(epsilon)) * root);
    each_column(panel, columns, r, [&](rows x, size_t c) {
      return to_half_and_back(x * factor * rows(to_float(scale[c])));
    });
  }
}

void rotate(float* panel, size_t columns, const half* cos, const half* sin, size_t count, float scale) {
  constexpr size_t table_rows = 32;
  const auto times = [](rows x, rows y) { return to_half_and_back(x * y); };
  for (size_t r = 0; r < count; r += step)
    for (size_t c = 0; c + 1 < columns; c += 2) {
      const size_t angle = r / table_rows * table_rows * columns + c * table_rows + r % table_rows;
      const auto at = [&](const half* table, size_t column) {
        return load_blocks<rows>(contiguous<f16>{table + angle + column * table_rows}, 0);
      };
      float *const first = panel + c * panel_rows + r, *const second = first + panel_rows;
      const rows x = rows::load(first), y = rows::load(second);
      const rows u = to_half_and_back(times(at(cos, 0), x) - times(at(sin, 1), y));
      const rows v = to_half_and_back(times(at(sin, 0), x) + times(at(cos, 1), y));
      times(u, rows(scale)).store(first);
      times(v, rows(scale)).store(second);
    }
}

void gate(float* panel, size_t columns, const float* gates) {
  for (size_t r = 0; r < panel_rows; r += step) {
    const rows factor = to_half_and_back(sigmoid(rows::load(gates + r)));
    each_column(panel, columns, r, [&](rows x, size_t) { return to_half_and_back(x * factor); });
  }
}

bool softmax_row(half* weights, float* scores, size_t n, float scale) {
  if (n < 2) {
    if (n == 1) weights[0] = to_half(1.0f);
    return true;
  }
  transform_blocks<f32>(scores, n, [=](lanes x) { return x * lanes(scale); }, contiguous<f32>{scores});
  largest of_all;
  of_all.add_row(contiguous<f32>{scores}, n);
  const float most = of_all.value();
  rows sums(0.0f);
  size_t i = 0;
  for (; n - i >= step; i += step) {
    const rows e = rough_exp(rows::load(scores + i) - rows(most));
    e.store(scores + i);
    sums = sums + e;
  }
  float each[step], sum = 0;
  sums.store(each);
  for (const float x : each) sum += x;
  for (; i < n; ++i) sum += scores[i] = std::exp(scores[i] - most);
  if (sum == 0) return false;
  const float factor = 1 / sum;
  transform_blocks<f16>(weights, n, [=](lanes x) { return x * lanes(factor); }, contiguous<f32>{scores});
  return true;
}

}  // namespace

constinit const panel_kernels panel_table = {round, add, softmax, normalise, rotate, gate, softmax_row};

}  // namespace velt::VELT_ISA
