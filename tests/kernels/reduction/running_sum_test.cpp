/*
 * Compares running sums with an integer loop, and for long rows with the exact product. The first
 * test passes shapes and directions to a helper, which fills a buffer, computes the expected sums
 * in `int`, and has the kernel write to a second buffer through views of the same shape. The
 * second test only looks at the last element, where the errors of all additions would have
 * accumulated.
 */
#include "kernels/reduction/running_sum.h"

#include "foundation/element.h"
#include "tests/support/page_end.h"

#include <gtest/gtest.h>

#include <numeric>

namespace velt {
namespace {

// The operation must use axis 1, because the expected sums run along the rows. All sums must be
// exact in `T`: 65 rows of at most 10 give no more than 650, which fp16 still represents.
template <class T> void check_running_sum(const std::array<size_t, 3>& sizes, const running_sum_args& operation) {
  const auto [items, rows, columns] = sizes;
  const size_t count = items * rows * columns;
  test::PageEnd<T> x(count), y(count);
  std::vector<int> expected(count);
  for (size_t i = 0; i < count; ++i) {
    if constexpr (std::is_integral_v<T>) x[i] = static_cast<T>(i % 11);
    else x[i] = from_float<T>(static_cast<float>(i % 11));
  }
  for (size_t item = 0; item < items; ++item)
    for (size_t column = 0; column < columns; ++column) {
      int sum = 0;
      for (size_t k = 0; k < rows; ++k) {
        const size_t i = (item * rows + (operation.reverse ? rows - 1 - k : k)) * columns + column;
        // `previous` is the sum before this element. Elements 2, 3, 4 give 2, 5, 9, or 0, 2, 5 if
        // exclusive.
        const int previous = std::exchange(sum, sum + static_cast<int>(i % 11));
        expected[i] = operation.exclusive ? previous : sum;
      }
    }
  const auto make_view = [&](T* data) {
    const auto row = static_cast<ptrdiff_t>(columns);
    return view{.rank = 3, .size = {items, rows, columns}, .stride = {row * static_cast<ptrdiff_t>(rows), row, 1},
                .data = data, .data_type = data_type_of<T>};
  };
  ASSERT_TRUE(compute_running_sum(operation, make_view(y.data()), make_view(x.data())));
  for (size_t i = 0; i < count; ++i)
    ASSERT_EQ(static_cast<double>(to_float(y[i])), expected[i])
        << element_name(data_type_of<T>) << " " << rows << " x " << columns << " " << operation.exclusive
        << operation.reverse;
}

// Several rows and blocks at a time, and the remainder of both.
TEST(RunningSum, OfColumnsEqualsAPlainLoop) {
  constexpr std::array<size_t, 3> all_sizes[] = {{3, 3, 5}, {2, 4, 16}, {2, 7, 47}, {1, 65, 1050}};
  for (const auto& sizes : all_sizes)
    for (const bool exclusive : {false, true})
      for (const bool reverse : {false, true}) {
        const running_sum_args operation{1, exclusive, reverse, 0};
        check_running_sum<float>(sizes, operation);
        check_running_sum<half>(sizes, operation);
        check_running_sum<int32_t>(sizes, operation);
      }
}

// A running fp32 sum of so many equal elements would be off by a thousandth.
TEST(RunningSum, OfLongRowsStaysExact) {
  constexpr size_t length = 1 << 17;
  for (const size_t rows : {1, 3})
    for (const size_t axis : {0, 1}) {
      std::vector<float> x(rows * length, 0.1f), y(x.size());
      // The summed axis always has `length` elements: for three rows, the shape is 131072 x 3 or 3
      // x 131072.
      const size_t columns = axis == 0 ? rows : length;
      const auto make_view = [&](std::vector<float>& data) {
        return view{.rank = 2, .size = {x.size() / columns, columns}, .stride = {static_cast<ptrdiff_t>(columns), 1},
                    .data = data.data(), .data_type = VELTDataTypeFloat32};
      };
      ASSERT_TRUE(compute_running_sum({axis, false, false, 1}, make_view(y), make_view(x)));
      // The length is a power of two, so the expected product is exact.
      EXPECT_FLOAT_EQ(y.back(), 0.1f * length) << rows << " " << axis;
    }
}

}  // namespace
}  // namespace velt
