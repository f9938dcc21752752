#include "kernels/convolution/small_kernel.h"

#include "kernels/activation/activation.h"

#include <algorithm>
#include <string_view>

namespace velt {
namespace {

// The order in which the products of the kernel columns are added. The first `prefix_columns` results of each row have
// this order, or all results if prefix_columns is 0. The columns in `first_sum_columns` have a sum that starts with the
// bias. The columns in `second_sum_columns` have a separate sum, which is added to the first one at the end.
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

class row_group_sums {
 public:
  row_group_sums(const small_kernel_args& args, size_t row, window_axis::taps row_taps)
      : args_(args), first_row_(row), row_taps_(row_taps) {}

  // Computes `sum_count` results from column `first_column` on.
  void compute_sums(const summation_order& order, size_t first_column, size_t sum_count, float* sums) const {
    const float bias = args_.conv.bias ? *args_.conv.bias : 0;
    if (!order.second_sum_columns) return sum_taps(order.first_sum_columns, first_column, sum_count, sums, bias);
    float *const second_sums = args_.scratch, *const column_sums = second_sums + args_.scratch_stride;
    sum_columns(order.first_sum_columns, first_column, sum_count, sums, column_sums, bias);
    if (!*order.second_sum_columns) return;
    sum_columns(order.second_sum_columns, first_column, sum_count, second_sums, column_sums, -0.0f);
    for (size_t i = 0; i < sum_count; ++i) sums[i] += second_sums[i];
  }

 private:
  // Sums each kernel column separately, and adds these sums in order. The first sum starts with `initial_sum`, and the
  // others with -0, which doesn't change their first product.
  void sum_columns(const char* kernel_column_digits, size_t first_column, size_t sum_count, float* sums,
                   float* column_sums, float initial_sum) const {
    sum_taps({kernel_column_digits, 1}, first_column, sum_count, sums, initial_sum);
    while (*++kernel_column_digits) {
      sum_taps({kernel_column_digits, 1}, first_column, sum_count, column_sums, -0.0f);
      for (size_t i = 0; i < sum_count; ++i) sums[i] += column_sums[i];
    }
  }

  void sum_taps(std::string_view kernel_column_digits, size_t first_column, size_t sum_count, float* sums,
                float initial_sum) const {
    mac_offsets mac_list[25];
    size_t mac_count = 0;
    for (int64_t row = row_taps_.first_tap; row < row_taps_.first_tap + row_taps_.tap_count; ++row)
      for (const char digit : kernel_column_digits)
        mac_list[mac_count++] = args_.mac_list[static_cast<size_t>(row * args_.conv.x_axis.window_size + digit - '0')];
    if (mac_count == 0) return static_cast<void>(std::fill_n(sums, sum_count, initial_sum));
    select_kernels_for_cpu(convolution_table)
        .compute_row_sums({args_.staged_input + first_row_ * args_.row_stride + first_column, args_.weights, mac_list,
                           mac_count, sums, sum_count, initial_sum});
  }

  const small_kernel_args& args_;
  const size_t first_row_;                 // index in the copied input
  const window_axis::taps row_taps_;       // range of kernel rows inside the input
};

// Replaces negative values and NaN by 0, and keeps -0.
void apply_relu(float* values, size_t n) {
  for (size_t i = 0; i < n; ++i) values[i] = values[i] >= 0 ? values[i] : 0;
}

}  // namespace

void convolve_small_kernel(const small_kernel_args& args) {
  const auto width = static_cast<size_t>(args.conv.x_axis.out_size);
  const auto row_taps = [&](size_t row) {
    return taps_in_input(args.conv.y_axis, static_cast<int64_t>(args.first_row + row));
  };
  for (size_t row = 0, end; row < args.row_count; row = end) {
    // Computes output rows together if the same kernel rows are inside the input for all of them.
    const window_axis::taps common_taps = row_taps(row);
    for (end = row + 1; end < args.row_count; ++end)
      if (const window_axis::taps next_taps = row_taps(end);
          next_taps.first_tap != common_taps.first_tap || next_taps.tap_count != common_taps.tap_count)
        break;
    float* const sums = args.sums + row * args.row_stride;
    const size_t sum_count = (end - row - 1) * args.row_stride + width;
    for (const summation_order& order : summation_orders) {
      if (order.window != args.conv.x_axis.window_size || order.step != args.conv.x_axis.step) continue;
      if (!order.prefix_columns) {
        row_group_sums(args, row, common_taps).compute_sums(order, 0, sum_count, sums);
        continue;
      }
      const int64_t input_width = args.conv.x_axis.in_size;
      const summation_order& prefix_order =
          order.window == 5 && order.step == 1 && (input_width == 8 || input_width == 9)
              ? narrow_input_orders[input_width - 8]
              : order;
      float* const prefix_sums = args.scratch + 2 * args.scratch_stride;
      for (size_t output_row = row; output_row < end; ++output_row) {
        row_group_sums(args, output_row, common_taps)
            .compute_sums(prefix_order, 0, order.prefix_columns, prefix_sums);
        std::copy_n(prefix_sums, std::min(order.prefix_columns, width), args.sums + output_row * args.row_stride);
      }
    }
  }
  const size_t total_sum_count = (args.row_count - 1) * args.row_stride + width;
  if (args.conv.activation.function == VELTActivationFunctionReLU) return apply_relu(args.sums, total_sum_count);
  apply_bias_and_activation(VELTDataTypeFloat32, args.sums, args.sums, args.conv.activation, total_sum_count, -0.0f);
}

}  // namespace velt
