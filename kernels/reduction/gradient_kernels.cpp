#include "kernels/reduction/kernel_tables.h"
#include "kernels/simd/elementwise.h"
#include "kernels/simd/math.h"

namespace velt::VELT_ISA {
namespace {

// Gradients of an element, by the formulas of `reduction_derivative`. `extra_operand_count` is the number of operands
// that the formula reads besides dy: 0, 1 (the weighted element wx), or 2 (wx and the result y).
struct unscaled {
  static constexpr int extra_operand_count = 0;
  static lanes apply(lanes dy, lanes, lanes, lanes) { return dy; }
};
struct divided_by_count : unscaled {
  static lanes apply(lanes dy, lanes, lanes, lanes n) { return dy / n; }
};
struct times_twice_element {
  static constexpr int extra_operand_count = 1;
  static lanes apply(lanes dy, lanes wx, lanes, lanes) { return dy * (wx + wx); }
};
struct divided_by_element : times_twice_element {
  static lanes apply(lanes dy, lanes wx, lanes, lanes epsilon) { return dy / (wx + epsilon); }
};
struct times_sign : times_twice_element {
  static lanes apply(lanes dy, lanes wx, lanes, lanes) { return select(wx >= lanes(0.0f), dy, dy ^ lanes(-0.0f)); }
};
struct if_equal {
  static constexpr int extra_operand_count = 2;
  static lanes apply(lanes dy, lanes wx, lanes y, lanes) { return (wx == y) & dy; }
};
struct times_element_over_norm : if_equal {
  static lanes apply(lanes dy, lanes wx, lanes y, lanes) { return and_not(y == lanes(0.0f), dy * wx / y); }
};
struct times_softmax : if_equal {
  static lanes apply(lanes dy, lanes wx, lanes y, lanes) { return dy * exp(wx - y); }
};
struct divided_by_sum : if_equal {
  static lanes apply(lanes dy, lanes, lanes y, lanes) { return dy * exp(lanes(0.0f) - y); }
};
struct times_result_over_element : if_equal {
  static lanes apply(lanes dy, lanes wx, lanes y, lanes) { return and_not(y == lanes(0.0f), dy * y / wx); }
};

struct unit_weights {              // stands for weights that are all 1
  lanes load(size_t) const { return lanes(1.0f); }
  lanes load(size_t, size_t) const { return lanes(1.0f); }
};

// Returns the reader of an operand, or zeros if the formula doesn't read this operand.
template <bool is_read, class Reader> auto read_if(const Reader& reader) {
  if constexpr (is_read) return reader;
  else return zero_reader{};
}

// Computes the gradients of the elements x and the weights w of a row. `Derivative::apply` returns the gradient of the
// product w * x, from which the chain rule gives those of x and w. It reads `extra_operand_count` operands besides dy:
// w * x, and then the result y. `dx` and `dw` are null if they aren't needed. The gradients of the weights are always
// added to `dw`, because they are sums over the batch.
template <class Derivative, class Result, class W>
void compute_row_gradients(const reduction_gradient_args& args, const float* x, const Result& y, const Result& dy,
                           const W& w, float* dx, float* dw) {
  constexpr bool reads_x = Derivative::extra_operand_count >= 1, reads_y = Derivative::extra_operand_count == 2;
  const lanes parameter(args.parameter);
  // The parameters of these functions have the order of the readers that are passed to `transform_blocks`.
  const auto compute_wx_gradient = [=](lanes dy, lanes y, lanes x, lanes w) {
    return Derivative::apply(dy, x * w, y, parameter);
  };
  const auto compute_dx = [=](lanes dy, lanes y, lanes x, lanes w) { return compute_wx_gradient(dy, y, x, w) * w; };
  const auto accumulate_dx = [=](lanes old_dx, lanes dy, lanes y, lanes x, lanes w) {
    return compute_dx(dy, y, x, w) + old_dx;
  };
  const auto accumulate_dw = [=](lanes old_dw, lanes x, lanes dy, lanes y, lanes w) {
    return old_dw + x * compute_wx_gradient(dy, y, x, w);
  };
  const contiguous_reader<f32> x_reader{x};
  const auto x_in_formula = read_if<reads_x>(x_reader);
  const auto y_in_formula = read_if<reads_y>(y);
  if (dx && args.accumulates_dx)
    transform_blocks<f32>(dx, args.row_length, accumulate_dx, contiguous_reader<f32>{dx}, dy, y_in_formula,
                          x_in_formula, w);
  else if (dx) transform_blocks<f32>(dx, args.row_length, compute_dx, dy, y_in_formula, x_in_formula, w);
  if (dw)
    transform_blocks<f32>(dw, args.row_length, accumulate_dw, contiguous_reader<f32>{dw}, x_reader, dy, y_in_formula,
                          w);
}

// Fills a row with `value`. Stores sixteen elements at a time: the last store may overlap the previous one or, if the
// row is short, write up to `capacity` elements.
void fill_row(float* dx, float value, size_t row_length, size_t capacity) {
  using sixteen_lanes = twice<lanes>;
  constexpr size_t block_size = 16;
  if (capacity < block_size) {
    std::fill_n(dx, row_length, value);
    return;
  }
  for (size_t i = 0; i + block_size < row_length; i += block_size) sixteen_lanes(value).store(dx + i);
  const size_t last_block = row_length < block_size ? 0 : row_length - block_size;
  sixteen_lanes(value).store(dx + last_block);
}

// Computes the gradients of sums and means without weights: all elements of a row have the same one.
template <class Derivative> void fill_rows_with_gradients(const reduction_gradient_args& original_args) {
  // A local copy stays in registers, because stores through dx can't alias it.
  const reduction_gradient_args args = original_args;
  const float* dy = args.dy.data;
  float* dx = args.dx.data;
  // `fill_row` may write past the end of a short row if other rows follow, because these are computed later. But it
  // must not write past the end of rows with a single element: dx may alias dy there, and the next elements of dy are
  // still needed.
  const bool are_rows_adjacent = args.row_length > 1 && args.dx.row_stride == static_cast<ptrdiff_t>(args.row_length);
  for (size_t rows_left = args.rows; rows_left > 0; --rows_left) {
    float element_gradients[8];
    // The derivatives of sums and means don't read the other two operands.
    Derivative::apply(*dy, 0.0f, 0.0f, args.parameter).store(element_gradients);
    const size_t capacity = are_rows_adjacent ? rows_left * args.row_length : args.row_length;
    fill_row(dx, element_gradients[0], args.row_length, capacity);
    dy += args.dy.row_stride;
    dx += args.dx.row_stride;
  }
}

// Computes the gradients of rows. x are the elements that were reduced, w their weights, and y the results.
// ResultReader reads y and its gradient dy: one for each element, or one for the whole row.
template <class Derivative, class ResultReader> void compute_rows(const reduction_gradient_args& args) {
  for (size_t row = 0; row < args.rows; ++row) {
    const auto row_ptr = [=](const reduction_gradient_args::operand& operand) {
      return operand.data ? operand.data + static_cast<ptrdiff_t>(row) * operand.row_stride : nullptr;
    };
    const ResultReader dy{row_ptr(args.dy)};
    // If the formula doesn't read y, there may be no data for it. Any valid reader will do.
    constexpr bool reads_y = Derivative::extra_operand_count == 2;
    const ResultReader y{reads_y ? row_ptr(args.y) : row_ptr(args.dy)};
    if (args.w.data)
      compute_row_gradients<Derivative>(args, row_ptr(args.x), y, dy, contiguous_reader<f32>{row_ptr(args.w)},
                                        row_ptr(args.dx), row_ptr(args.dw));
    else
      compute_row_gradients<Derivative>(args, row_ptr(args.x), y, dy, unit_weights{}, row_ptr(args.dx),
                                        row_ptr(args.dw));
  }
}

template <class Derivative> void compute_gradients(const reduction_gradient_args& args) {
  if constexpr (Derivative::extra_operand_count == 0) {
    const bool has_weights = args.w.data || args.dw.data;
    if (!args.has_result_per_element && !args.accumulates_dx && !has_weights)
      return fill_rows_with_gradients<Derivative>(args);
  }
  if (args.has_result_per_element) compute_rows<Derivative, contiguous_reader<f32>>(args);
  else compute_rows<Derivative, broadcast_reader<f32>>(args);
}

// Returns the gradient kernels, one for each formula of `reduction_derivative`.
constexpr reduction_gradient_kernels make_table() {
  reduction_gradient_kernels table{};
  const auto set_kernel = [&](reduction_derivative derivative, auto kernel) {
    table.by_derivative[static_cast<size_t>(derivative)] = kernel;
  };
  set_kernel(reduction_derivative::unscaled, compute_gradients<unscaled>);
  set_kernel(reduction_derivative::divided_by_count, compute_gradients<divided_by_count>);
  set_kernel(reduction_derivative::times_twice_element, compute_gradients<times_twice_element>);
  set_kernel(reduction_derivative::divided_by_element, compute_gradients<divided_by_element>);
  set_kernel(reduction_derivative::times_sign, compute_gradients<times_sign>);
  set_kernel(reduction_derivative::if_equal, compute_gradients<if_equal>);
  set_kernel(reduction_derivative::times_element_over_norm, compute_gradients<times_element_over_norm>);
  set_kernel(reduction_derivative::times_softmax, compute_gradients<times_softmax>);
  set_kernel(reduction_derivative::divided_by_sum, compute_gradients<divided_by_sum>);
  set_kernel(reduction_derivative::times_result_over_element, compute_gradients<times_result_over_element>);
  return table;
}

}  // namespace

constinit const reduction_gradient_kernels reduction_gradient_table = make_table();

}  // namespace velt::VELT_ISA
