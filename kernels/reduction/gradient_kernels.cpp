#include "kernels/reduction/kernel_tables.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

// Derivatives of reductions, times g: see `reduction_slope` for the formulas. `extra_operands` is the number of
// operands that are read besides g: 0, 1 (the element q) or 2 (q and the result y).
struct unscaled {
  static constexpr int extra_operands = 0;
  static lanes apply(lanes g, lanes, lanes, lanes) { return g; }
};
struct divided_by_count : unscaled {
  static lanes apply(lanes g, lanes, lanes, lanes n) { return g / n; }
};
struct times_twice_element {
  static constexpr int extra_operands = 1;
  static lanes apply(lanes g, lanes q, lanes, lanes) { return g * (q + q); }
};
struct divided_by_element : times_twice_element {
  static lanes apply(lanes g, lanes q, lanes, lanes epsilon) { return g / (q + epsilon); }
};
struct times_sign : times_twice_element {
  static lanes apply(lanes g, lanes q, lanes, lanes) { return select(q >= lanes(0.0f), g, g ^ lanes(-0.0f)); }
};
struct if_equal {
  static constexpr int extra_operands = 2;
  static lanes apply(lanes g, lanes q, lanes y, lanes) { return (q == y) & g; }
};
struct times_element_over_norm : if_equal {
  static lanes apply(lanes g, lanes q, lanes y, lanes) { return and_not(y == lanes(0.0f), g * q / y); }
};
struct times_softmax : if_equal {
  static lanes apply(lanes g, lanes q, lanes y, lanes) { return g * exp(q - y); }
};
struct divided_by_sum : if_equal {
  static lanes apply(lanes g, lanes, lanes y, lanes) { return g * exp(lanes(0.0f) - y); }
};
struct times_result_over_element : if_equal {
  static lanes apply(lanes g, lanes q, lanes y, lanes) { return and_not(y == lanes(0.0f), g * y / q); }
};

struct unit_weights {              // stands for weights that are all 1
  lanes load(size_t) const { return lanes(1.0f); }
  lanes load(size_t, size_t) const { return lanes(1.0f); }
};

template <class Slope, class Result, class W>
void compute_row_gradients(const reduction_gradient_args& args, const float* x, const Result& y, const Result& g,
                           const W& w, float* dx, float* dw) {
  const lanes parameter(args.parameter);
  const auto slope = [=](lanes g, lanes y, lanes x, lanes w) { return Slope::apply(g, x * w, y, parameter); };
  const auto compute_dx = [&](const auto& x, const auto& y) {
    const auto weighted_slope = [=](lanes g, lanes y, lanes x, lanes w) { return slope(g, y, x, w) * w; };
    if (dx && args.accumulates_dx)
      transform_blocks<f32>(
          dx, args.row_length, [=](lanes old, auto... in) { return weighted_slope(in...) + old; }, contiguous<f32>{dx},
          g, y, x, w);
    else if (dx)
      transform_blocks<f32>(dx, args.row_length, weighted_slope, g, y, x, w);
  };
  if constexpr (Slope::extra_operands == 0) compute_dx(zeros{}, zeros{});
  else if constexpr (Slope::extra_operands == 1) compute_dx(contiguous<f32>{x}, zeros{});
  else compute_dx(contiguous<f32>{x}, y);
  if (!dw) return;
  const auto accumulate = [=](lanes old, lanes x, lanes g, lanes y, lanes w) { return old + x * slope(g, y, x, w); };
  if constexpr (Slope::extra_operands == 2)
    transform_blocks<f32>(dw, args.row_length, accumulate, contiguous<f32>{dw}, contiguous<f32>{x}, g, y, w);
  else transform_blocks<f32>(dw, args.row_length, accumulate, contiguous<f32>{dw}, contiguous<f32>{x}, g, zeros{}, w);
}

// Fills a row with the value g. Stores sixteen elements at a time: the last store may overlap the previous one or, if
// the row is short, write up to `capacity` elements.
void fill_row(float* dx, float g, size_t n, size_t capacity) {
  using sixteen_lanes = twice<lanes>;
  constexpr size_t block_size = 16;
  if (capacity < block_size) return static_cast<void>(std::fill_n(dx, n, g));
  for (size_t i = 0; i + block_size < n; i += block_size) sixteen_lanes(g).store(dx + i);
  sixteen_lanes(g).store(dx + (n < block_size ? 0 : n - block_size));
}

template <class Slope> void compute_gradients(const reduction_gradient_args& args) {
  if constexpr (Slope::extra_operands == 0)
    if (!args.has_result_per_element && !args.accumulates_dx && !args.w.data && !args.dw.data) {
      const reduction_gradient_args copy = args;       // stores through dx can't alias a local copy, so it stays in
                                                       // registers
      const float* g = copy.g.data;
      float* dx = copy.dx.data;
      // Elements written after the end of a short row are overwritten by the next rows. This isn't allowed for rows of
      // a single element, because dx may alias g there.
      const bool are_rows_adjacent =
          copy.row_length > 1 && copy.dx.row_stride == static_cast<ptrdiff_t>(copy.row_length);
      for (size_t rows_left = copy.rows; rows_left > 0; --rows_left, g += copy.g.row_stride, dx += copy.dx.row_stride) {
        float values[8];
        Slope::apply(*g, 0.0f, 0.0f, copy.parameter).store(values);
        fill_row(dx, values[0], copy.row_length, are_rows_adjacent ? rows_left * copy.row_length : copy.row_length);
      }
      return;
    }
  for (size_t row = 0; row < args.rows; ++row) {
    const auto row_ptr = [=](const reduction_gradient_args::operand& operand) {
      return operand.data ? operand.data + static_cast<ptrdiff_t>(row) * operand.row_stride : nullptr;
    };
    const auto compute = [&](const auto& y, const auto& g) {
      if (args.w.data)
        compute_row_gradients<Slope>(args, row_ptr(args.x), y, g, contiguous<f32>{row_ptr(args.w)}, row_ptr(args.dx),
                                     row_ptr(args.dw));
      else
        compute_row_gradients<Slope>(args, row_ptr(args.x), y, g, unit_weights{}, row_ptr(args.dx), row_ptr(args.dw));
    };
    const float* const y = Slope::extra_operands == 2 ? row_ptr(args.y) : row_ptr(args.g);
    if (args.has_result_per_element) compute(contiguous<f32>{y}, contiguous<f32>{row_ptr(args.g)});
    else compute(broadcast<f32>{y}, broadcast<f32>{row_ptr(args.g)});
  }
}

constexpr reduction_gradient_kernels make_table() {
  reduction_gradient_kernels table{};
  const auto add = [&](reduction_slope slope, auto kernel) { table.by_slope[static_cast<size_t>(slope)] = kernel; };
  add(reduction_slope::unscaled, compute_gradients<unscaled>);
  add(reduction_slope::divided_by_count, compute_gradients<divided_by_count>);
  add(reduction_slope::times_twice_element, compute_gradients<times_twice_element>);
  add(reduction_slope::divided_by_element, compute_gradients<divided_by_element>);
  add(reduction_slope::times_sign, compute_gradients<times_sign>);
  add(reduction_slope::if_equal, compute_gradients<if_equal>);
  add(reduction_slope::times_element_over_norm, compute_gradients<times_element_over_norm>);
  add(reduction_slope::times_softmax, compute_gradients<times_softmax>);
  add(reduction_slope::divided_by_sum, compute_gradients<divided_by_sum>);
  add(reduction_slope::times_result_over_element, compute_gradients<times_result_over_element>);
  return table;
}

}  // namespace

constinit const reduction_gradient_kernels reduction_gradient_table = make_table();

}  // namespace velt::VELT_ISA
