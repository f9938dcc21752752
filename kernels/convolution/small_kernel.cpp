#include "kernels/convolution/small_kernel.h"

#include "kernels/activation/activation.h"
#include "kernels/convolution/algorithms.h"

#include <algorithm>
#include <string_view>

namespace velt {
namespace {

// The order in which the products of the kernel columns are added. The first `prefix_columns` results of each row have
// this order, or all results if prefix_columns is 0. The columns in `first_sum_columns` have a sum that starts with the
// bias. The columns in `second_sum_columns` have a separate sum, which is added to the first one at the end. The orders
// mustn't change, since they determine the last bits of the results.
struct summation_order {
  int64_t window, step;
  size_t prefix_columns;
  const char *first_sum_columns, *second_sum_columns;
};
constexpr summation_order summation_orders[] = {
    {3, 1, 0, "012", ""},   {3, 2, 0, "012", ""},   {3, 2, 8, "120", ""},
    {5, 2, 0, "014", "23"}, {5, 2, 4, "234", "01"},
    // If second_sum_columns is null, all products are added to a single sum, kernel row by kernel row.
    {5, 1, 0, "01234", nullptr}, {5, 1, 8, "20134", nullptr}};
// The orders of addition for the first results of a row if the input has 8 or 9 columns.
constexpr summation_order narrow_input_orders[] = {{5, 1, 8, "20413", nullptr}, {5, 1, 8, "21034", nullptr}};

// Output rows for which the same kernel rows are inside the input.
class row_group_sums {
 public:
  // `row` is an index in the copied input. `row_taps` are the kernel rows inside the input.
  row_group_sums(const small_kernel_args& args, size_t row, window_axis::taps row_taps)
      : args_(args), row_input_(args.staged_input + row * args.row_stride), row_taps_(row_taps) {}

  // Computes the first `sum_count` results.
  void compute_sums(const summation_order& order, size_t sum_count, float* sums) const {
    const float bias = args_.conv.bias ? *args_.conv.bias : 0;
    if (!order.second_sum_columns) return sum_taps(order.first_sum_columns, sum_count, sums, bias);
    float* const second_sums = args_.scratch;
    float* const column_sums = second_sums + args_.scratch_stride;
    sum_columns(order.first_sum_columns, sum_count, sums, column_sums, bias);
    const std::string_view second_columns = order.second_sum_columns;
    if (second_columns.empty()) return;
    sum_columns(second_columns, sum_count, second_sums, column_sums, no_initial_sum);
    for (size_t i = 0; i < sum_count; ++i) sums[i] += second_sums[i];
  }

 private:
  static constexpr float no_initial_sum = -0.0f;         // adding a product to -0 doesn't change the product

  // Sums each kernel column separately, and adds these sums in order. The first sum starts with `initial_sum`.
  void sum_columns(std::string_view kernel_column_digits, size_t sum_count, float* sums, float* column_sums,
                   float initial_sum) const {
    sum_taps(kernel_column_digits.substr(0, 1), sum_count, sums, initial_sum);
    for (size_t column = 1; column < kernel_column_digits.size(); ++column) {
      sum_taps(kernel_column_digits.substr(column, 1), sum_count, column_sums, no_initial_sum);
      for (size_t i = 0; i < sum_count; ++i) sums[i] += column_sums[i];
    }
  }

  // Computes `sum_count` adjacent results, or parts of them: the products of some kernel columns, in a single sum that
  // adds one kernel row after another. The columns are digits in the order of addition, such as "014".
  void sum_taps(std::string_view kernel_column_digits, size_t sum_count, float* sums, float initial_sum) const {
    constexpr size_t max_taps = 5 * 5;
    mac_offsets mac_list[max_taps];
    size_t mac_count = 0;
    for (int64_t row = row_taps_.first_tap; row < row_taps_.first_tap + row_taps_.tap_count; ++row)
      for (const char digit : kernel_column_digits) {
        const int64_t column = digit - '0';
        mac_list[mac_count] = args_.mac_list[static_cast<size_t>(row * args_.conv.x_axis.window_size + column)];
        ++mac_count;
      }
    if (mac_count == 0) {
      std::fill_n(sums, sum_count, initial_sum);
      return;
    }
    select_kernels_for_cpu(convolution_table)
        .compute_row_sums({.input = row_input_,
                           .weights = args_.weights,
                           .mac_list = mac_list,
                           .mac_count = mac_count,
                           .sums = sums,
                           .result_count = sum_count,
                           .initial_sum = initial_sum});
  }

  const small_kernel_args& args_;
  const float* const row_input_;
  const window_axis::taps row_taps_;
};

// Returns the order of addition for the first results of a row. `order` is the one for inputs of most widths.
const summation_order& find_prefix_order(const summation_order& order, int64_t input_width) {
  const bool depends_on_width = order.window == 5 && order.step == 1;
  if (depends_on_width && input_width == 8) return narrow_input_orders[0];
  if (depends_on_width && input_width == 9) return narrow_input_orders[1];
  return order;
}

// Computes output rows for which the same kernel rows (`row_taps`) are inside the input, and stores them `row_stride`
// floats apart. summation_orders has one or two entries for a kernel:
// - The first entry is the usual order, with a prefix_columns of 0. All results are computed in this order.
// - If there is a second entry, the first `prefix_columns` results of each row have another order. They are computed
//   again, and replaced.
void compute_row_group(const small_kernel_args& args, range rows, window_axis::taps row_taps) {
  const window_axis& x_axis = args.conv.x_axis;
  const auto width = static_cast<size_t>(x_axis.out_size);
  for (const summation_order& order : summation_orders) {
    if (order.window != x_axis.window_size || order.step != x_axis.step) continue;
    if (order.prefix_columns == 0) {                     // all rows as a single long one
      const size_t sum_count = (rows.size() - 1) * args.row_stride + width;
      row_group_sums(args, rows.begin, row_taps)
          .compute_sums(order, sum_count, args.sums + rows.begin * args.row_stride);
      continue;
    }
    // For 5 x 5 kernels, inputs with 8 or 9 columns have other orders than the table says, but for as many results.
    const summation_order& prefix_order = find_prefix_order(order, x_axis.in_size);
    constexpr size_t buffers_of_compute_sums = 2;
    float* const prefix_sums = args.scratch + buffers_of_compute_sums * args.scratch_stride;
    for (size_t row = rows.begin; row < rows.end; ++row) {
      row_group_sums(args, row, row_taps).compute_sums(prefix_order, order.prefix_columns, prefix_sums);
      std::copy_n(prefix_sums, std::min(order.prefix_columns, width), args.sums + row * args.row_stride);
    }
  }
}

// Replaces negative values and NaN by 0, and keeps -0.
void apply_relu(float* values, size_t n) {
  for (size_t i = 0; i < n; ++i) values[i] = values[i] >= 0 ? values[i] : 0;
}

}  // namespace

// Computes adjacent rows together, as long as the same kernel rows are inside the input.
void convolve_small_kernel(const small_kernel_args& args) {
  const auto find_row_taps = [&](size_t row) {
    return taps_in_input(args.conv.y_axis, static_cast<int64_t>(args.first_row + row));
  };
  size_t row = 0;
  while (row < args.row_count) {
    const window_axis::taps row_taps = find_row_taps(row);
    const auto has_same_taps = [&](size_t other_row) {
      const window_axis::taps other_taps = find_row_taps(other_row);
      return other_taps.first_tap == row_taps.first_tap && other_taps.tap_count == row_taps.tap_count;
    };
    size_t end_row = row + 1;
    while (end_row < args.row_count && has_same_taps(end_row)) ++end_row;
    compute_row_group(args, {row, end_row}, row_taps);
    row = end_row;
  }
  const size_t sum_count = (args.row_count - 1) * args.row_stride + args.conv.output_width();
  apply_small_kernel_activation(args.conv.activation, args.sums, sum_count);
}

// The sums started with the bias, so only the activation is left.
void apply_small_kernel_activation(const VELTActivation& activation, float* values, size_t n) {
  if (activation.function == VELTActivationFunctionReLU) return apply_relu(values, n);
  apply_bias_and_activation(values, activation, n, no_bias);
}

}  // namespace velt
