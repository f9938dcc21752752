#include "kernels/reduction/kernel_tables.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

// `reads`: the element too, and then the result.
struct one {
  static constexpr int reads = 0;
  static lanes of(lanes g, lanes, lanes, lanes) { return g; }
};
struct share : one {
  static lanes of(lanes g, lanes, lanes, lanes n) { return g / n; }
};
struct twice_element {
  static constexpr int reads = 1;
  static lanes of(lanes g, lanes q, lanes, lanes) { return g * (q + q); }
};
struct reciprocal : twice_element {
  static lanes of(lanes g, lanes q, lanes, lanes epsilon) { return g / (q + epsilon); }
};
struct sign : twice_element {
  static lanes of(lanes g, lanes q, lanes, lanes) { return select(q >= lanes(0.0f), g, g ^ lanes(-0.0f)); }
};
struct where_equal {
  static constexpr int reads = 2;
  static lanes of(lanes g, lanes q, lanes y, lanes) { return (q == y) & g; }
};
struct over_root : where_equal {
  static lanes of(lanes g, lanes q, lanes y, lanes) { return and_not(y == lanes(0.0f), g * q / y); }
};
struct softmax : where_equal {
  static lanes of(lanes g, lanes q, lanes y, lanes) { return g * exp(q - y); }
};
struct reciprocal_of_sum : where_equal {
  static lanes of(lanes g, lanes, lanes y, lanes) { return g * exp(lanes(0.0f) - y); }
};
struct other_factors : where_equal {
  static lanes of(lanes g, lanes q, lanes y, lanes) { return and_not(y == lanes(0.0f), g * y / q); }
};

struct ones {                      // weights that are missing
  lanes load(size_t) const { return lanes(1.0f); }
  lanes load(size_t, size_t) const { return lanes(1.0f); }
};

template <class Slope, class Result, class W>
void run_line(const gradient_lines& r, const float* x, const Result& y, const Result& g, const W& w, float* dx,
              float* dw) {
  const lanes parameter(r.parameter);
  const auto slope = [=](lanes g, lanes y, lanes x, lanes w) { return Slope::of(g, x * w, y, parameter); };
  const auto run_all = [&](const auto& x, const auto& y) {
    const auto weighted = [=](lanes g, lanes y, lanes x, lanes w) { return slope(g, y, x, w) * w; };
    if (dx && r.accumulates)
      transform_blocks<f32>(dx, r.n, [=](lanes old, auto... in) { return weighted(in...) + old; }, contiguous<f32>{dx},
                            g, y, x, w);
    else if (dx)
      transform_blocks<f32>(dx, r.n, weighted, g, y, x, w);
  };
  if constexpr (Slope::reads == 0) run_all(zeros{}, zeros{});
  else if constexpr (Slope::reads == 1) run_all(contiguous<f32>{x}, zeros{});
  else run_all(contiguous<f32>{x}, y);
  if (!dw) return;
  const auto add = [=](lanes old, lanes x, lanes g, lanes y, lanes w) { return old + x * slope(g, y, x, w); };
  if constexpr (Slope::reads == 2) transform_blocks<f32>(dw, r.n, add, contiguous<f32>{dw}, contiguous<f32>{x}, g, y,
                                                         w);
  else transform_blocks<f32>(dw, r.n, add, contiguous<f32>{dw}, contiguous<f32>{x}, g, zeros{}, w);
}

// One gradient for a whole line. The last block may begin inside the one before, or end behind the line where there is
// room.
void fill_line(float* dx, float g, size_t n, size_t room) {
  using sixteen = twice<lanes>;
  constexpr size_t block = 16;
  if (room < block) return static_cast<void>(std::fill_n(dx, n, g));
  for (size_t i = 0; i + block < n; i += block) sixteen(g).store(dx + i);
  sixteen(g).store(dx + (n < block ? 0 : n - block));
}

template <class Slope> void run_lines(const gradient_lines& r) {
  if constexpr (Slope::reads == 0)
    if (!r.results_vary && !r.accumulates && !r.w.data && !r.dw.data) {
      const gradient_lines own = r;                    // a copy, which no result can overwrite: it stays in registers
      const float* g = own.g.data;
      float* dx = own.dx.data;
      // What is too much for a short line belongs to the next ones. A single element may lie where its gradient did.
      const bool follow = own.n > 1 && own.dx.line == static_cast<ptrdiff_t>(own.n);
      for (size_t left = own.lines; left > 0; --left, g += own.g.line, dx += own.dx.line) {
        float each[8];
        Slope::of(*g, 0.0f, 0.0f, own.parameter).store(each);
        fill_line(dx, each[0], own.n, follow ? left * own.n : own.n);
      }
      return;
    }
  for (size_t line = 0; line < r.lines; ++line) {
    const auto at = [=](const gradient_lines::operand& o) {
      return o.data ? o.data + static_cast<ptrdiff_t>(line) * o.line : nullptr;
    };
    const auto with_weights = [&](const auto& y, const auto& g) {
      if (r.w.data) run_line<Slope>(r, at(r.x), y, g, contiguous<f32>{at(r.w)}, at(r.dx), at(r.dw));
      else run_line<Slope>(r, at(r.x), y, g, ones{}, at(r.dx), at(r.dw));
    };
    const float* const y = Slope::reads == 2 ? at(r.y) : at(r.g);
    if (r.results_vary) with_weights(contiguous<f32>{y}, contiguous<f32>{at(r.g)});
    else with_weights(broadcast<f32>{y}, broadcast<f32>{at(r.g)});
  }
}

constexpr gradient_table make_table() {
  gradient_table table{};
  const auto add = [&](reduction_slope slope, auto run) { table.of[static_cast<size_t>(slope)] = run; };
  add(reduction_slope::one, run_lines<one>);
  add(reduction_slope::share, run_lines<share>);
  add(reduction_slope::twice_element, run_lines<twice_element>);
  add(reduction_slope::reciprocal, run_lines<reciprocal>);
  add(reduction_slope::sign, run_lines<sign>);
  add(reduction_slope::where_equal, run_lines<where_equal>);
  add(reduction_slope::over_root, run_lines<over_root>);
  add(reduction_slope::softmax, run_lines<softmax>);
  add(reduction_slope::reciprocal_of_sum, run_lines<reciprocal_of_sum>);
  add(reduction_slope::other_factors, run_lines<other_factors>);
  return table;
}

}  // namespace

constinit const gradient_table reduction_gradients_of = make_table();

}  // namespace velt::VELT_ISA
