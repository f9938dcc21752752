#include "kernels/reduction/kernel_tables.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

// `reads`: 0 for g only, 1 if the element is read, too, and 2 if the result is read as well.
struct one {
  static constexpr int reads = 0;
  static lanes apply(lanes g, lanes, lanes, lanes) { return g; }
};
struct over_count : one {
  static lanes apply(lanes g, lanes, lanes, lanes n) { return g / n; }
};
struct twice_element {
  static constexpr int reads = 1;
  static lanes apply(lanes g, lanes q, lanes, lanes) { return g * (q + q); }
};
struct reciprocal : twice_element {
  static lanes apply(lanes g, lanes q, lanes, lanes epsilon) { return g / (q + epsilon); }
};
struct sign : twice_element {
  static lanes apply(lanes g, lanes q, lanes, lanes) { return select(q >= lanes(0.0f), g, g ^ lanes(-0.0f)); }
};
struct where_equal {
  static constexpr int reads = 2;
  static lanes apply(lanes g, lanes q, lanes y, lanes) { return (q == y) & g; }
};
struct over_norm : where_equal {
  static lanes apply(lanes g, lanes q, lanes y, lanes) { return and_not(y == lanes(0.0f), g * q / y); }
};
struct softmax : where_equal {
  static lanes apply(lanes g, lanes q, lanes y, lanes) { return g * exp(q - y); }
};
struct reciprocal_of_sum : where_equal {
  static lanes apply(lanes g, lanes, lanes y, lanes) { return g * exp(lanes(0.0f) - y); }
};
struct other_factors : where_equal {
  static lanes apply(lanes g, lanes q, lanes y, lanes) { return and_not(y == lanes(0.0f), g * y / q); }
};

struct missing_weights {           // each weight is 1
  lanes load(size_t) const { return lanes(1.0f); }
  lanes load(size_t, size_t) const { return lanes(1.0f); }
};

template <class Slope, class Result, class W>
void compute_row(const reduction_gradient_args& args, const float* x, const Result& y, const Result& g, const W& w,
                 float* dx, float* dw) {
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
  if constexpr (Slope::reads == 0) compute_dx(zeros{}, zeros{});
  else if constexpr (Slope::reads == 1) compute_dx(contiguous<f32>{x}, zeros{});
  else compute_dx(contiguous<f32>{x}, y);
  if (!dw) return;
  const auto accumulate = [=](lanes old, lanes x, lanes g, lanes y, lanes w) { return old + x * slope(g, y, x, w); };
  if constexpr (Slope::reads == 2)
    transform_blocks<f32>(dw, args.row_length, accumulate, contiguous<f32>{dw}, contiguous<f32>{x}, g, y, w);
  else transform_blocks<f32>(dw, args.row_length, accumulate, contiguous<f32>{dw}, contiguous<f32>{x}, g, zeros{}, w);
}

// Fills a row with one gradient. The last block may overlap the previous one or, within `capacity`, the elements after
// the row.
void fill_row(float* dx, float g, size_t n, size_t capacity) {
  using sixteen_lanes = twice<lanes>;
  constexpr size_t block_size = 16;
  if (capacity < block_size) return static_cast<void>(std::fill_n(dx, n, g));
  for (size_t i = 0; i + block_size < n; i += block_size) sixteen_lanes(g).store(dx + i);
  sixteen_lanes(g).store(dx + (n < block_size ? 0 : n - block_size));
}

template <class Slope> void compute_rows(const reduction_gradient_args& args) {
  if constexpr (Slope::reads == 0)
    if (!args.has_result_per_element && !args.accumulates_dx && !args.w.data && !args.dw.data) {
      const reduction_gradient_args copy = args;       // stores can't alias the copy, so it stays in registers
      const float* g = copy.g.data;
      float* dx = copy.dx.data;
      // What is written after a short row is overwritten by the next rows. Rows of a single element are excluded,
      // because dx may alias g there.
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
        compute_row<Slope>(args, row_ptr(args.x), y, g, contiguous<f32>{row_ptr(args.w)}, row_ptr(args.dx),
                           row_ptr(args.dw));
      else compute_row<Slope>(args, row_ptr(args.x), y, g, missing_weights{}, row_ptr(args.dx), row_ptr(args.dw));
    };
    const float* const y = Slope::reads == 2 ? row_ptr(args.y) : row_ptr(args.g);
    if (args.has_result_per_element) compute(contiguous<f32>{y}, contiguous<f32>{row_ptr(args.g)});
    else compute(broadcast<f32>{y}, broadcast<f32>{row_ptr(args.g)});
  }
}

constexpr reduction_gradient_kernels make_table() {
  reduction_gradient_kernels table{};
  const auto add = [&](reduction_slope slope, auto kernel) { table.for_slope[static_cast<size_t>(slope)] = kernel; };
  add(reduction_slope::one, compute_rows<one>);
  add(reduction_slope::over_count, compute_rows<over_count>);
  add(reduction_slope::twice_element, compute_rows<twice_element>);
  add(reduction_slope::reciprocal, compute_rows<reciprocal>);
  add(reduction_slope::sign, compute_rows<sign>);
  add(reduction_slope::where_equal, compute_rows<where_equal>);
  add(reduction_slope::over_norm, compute_rows<over_norm>);
  add(reduction_slope::softmax, compute_rows<softmax>);
  add(reduction_slope::reciprocal_of_sum, compute_rows<reciprocal_of_sum>);
  add(reduction_slope::other_factors, compute_rows<other_factors>);
  return table;
}

}  // namespace

constinit const reduction_gradient_kernels reduction_gradient_table = make_table();

}  // namespace velt::VELT_ISA
