#include "kernels/convolution/small_sums.h"

#include "kernels/activation/activation.h"

#include <algorithm>
#include <string_view>

namespace velt {
namespace {

// The first `results` of each row, or all of them (0), add the columns of the kernel in this order; the first column
// begins with the bias. `apart`: those that are added up apart and come last.
struct column_order {
  int64_t window, step;
  size_t results;
  const char *order, *apart;
};
constexpr column_order orders[] = {{3, 1, 0, "012", ""},     {3, 2, 0, "012", ""},   {3, 2, 8, "120", ""},
                                   {5, 2, 0, "014", "23"},   {5, 2, 4, "234", "01"}, {5, 1, 0, "01234", nullptr},
                                   {5, 1, 8, "20134", nullptr}};              // null: one sum, row after row
// The same for the first results of an input that is only 8 or 9 columns wide.
constexpr column_order narrow[] = {{5, 1, 8, "20413", nullptr}, {5, 1, 8, "21034", nullptr}};

class row_run {
 public:
  row_run(const small_sums& s, size_t row, window_axis::taps taps) : s_(s), row_(row), taps_(taps) {}

  // `length` results from `at` on.
  void add(const column_order& order, size_t at, size_t length, float* sums) const {
    const float bias = s_.of.bias ? *s_.of.bias : 0;
    if (!order.apart) return add_terms(order.order, at, length, sums, bias);
    float *const group = s_.others, *const column = group + s_.room;
    add_columns(order.order, at, length, sums, column, bias);
    if (!*order.apart) return;
    add_columns(order.apart, at, length, group, column, -0.0f);
    for (size_t i = 0; i < length; ++i) sums[i] += group[i];
  }

 private:
  // A sum that begins with -0 begins with its first product.
  void add_columns(const char* columns, size_t at, size_t length, float* sums, float* column, float start) const {
    add_terms({columns, 1}, at, length, sums, start);
    while (*++columns) {
      add_terms({columns, 1}, at, length, column, -0.0f);
      for (size_t i = 0; i < length; ++i) sums[i] += column[i];
    }
  }

  void add_terms(std::string_view columns, size_t at, size_t length, float* sums, float start) const {
    term list[25];
    size_t count = 0;
    for (int64_t row = taps_.first; row < taps_.first + taps_.count; ++row)
      for (const char column : columns)
        list[count++] = s_.terms[static_cast<size_t>(row * s_.of.columns.window + column - '0')];
    if (count == 0) return static_cast<void>(std::fill_n(sums, length, start));
    for_this_processor(convolution_table)
        .add_lines({s_.staged + row_ * s_.line + at, s_.weights, list, count, sums, length, start});
  }

  const small_sums& s_;
  const size_t row_;                       // the first one, among those that are staged
  const window_axis::taps taps_;           // rows of the kernel that lie inside
};

// Numbers that are none become 0; a -0 stays.
void rectify(float* values, size_t n) {
  for (size_t i = 0; i < n; ++i) values[i] = values[i] >= 0 ? values[i] : 0;
}

}  // namespace

void add_small_sums(const small_sums& s) {
  const auto width = static_cast<size_t>(s.of.columns.out);
  const auto taps_of = [&](size_t row) { return taps_inside(s.of.rows, static_cast<int64_t>(s.first_row + row)); };
  for (size_t row = 0, end; row < s.rows; row = end) {
    // Rows that see as much of the kernel are summed together.
    const window_axis::taps taps = taps_of(row);
    for (end = row + 1; end < s.rows; ++end)
      if (const window_axis::taps other = taps_of(end); other.first != taps.first || other.count != taps.count) break;
    float* const sums = s.sums + row * s.line;
    const size_t length = (end - row - 1) * s.line + width;
    for (const column_order& order : orders) {
      if (order.window != s.of.columns.window || order.step != s.of.columns.step) continue;
      if (!order.results) {
        row_run(s, row, taps).add(order, 0, length, sums);
        continue;
      }
      const int64_t in = s.of.columns.in;
      const column_order& first = order.window == 5 && order.step == 1 && (in == 8 || in == 9) ? narrow[in - 8] : order;
      float* const few = s.others + 2 * s.room;
      for (size_t each = row; each < end; ++each) {
        row_run(s, each, taps).add(first, 0, order.results, few);
        std::copy_n(few, std::min(order.results, width), s.sums + each * s.line);
      }
    }
  }
  const size_t all = (s.rows - 1) * s.line + width;
  if (s.of.activation.function == VELTActivationFunctionReLU) return rectify(s.sums, all);
  apply_bias_and_activation(VELTDataTypeFloat32, s.sums, s.sums, s.of.activation, all, -0.0f);
}

}  // namespace velt
