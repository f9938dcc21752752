// Rankings against plain sorts and against the list that defines the order of ties and NaNs.
#include "foundation/element.h"
#include "kernels/sorting/sort_indices.h"
#include "kernels/sorting/top_k.h"
#include "kernels/sorting/top_k_kernels.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <numeric>
#include <random>
#include <vector>

namespace velt {
namespace {

template <class T> std::vector<T> elements(size_t n, unsigned seed, bool with_nan) {
  std::mt19937 random(seed);
  std::vector<T> result(n);
  for (T& x : result) {
    const float value = static_cast<float>(random() % 400) - 200;
    if constexpr (std::integral<T>) x = static_cast<T>(value);
    else x = from_float<T>(with_nan && random() % 9 == 0 ? std::numeric_limits<float>::quiet_NaN() : value / 4);
  }
  return result;
}
template <class T> double number(T x) {
  if constexpr (std::integral<T>) return static_cast<double>(x);
  else return static_cast<double>(to_float(x));
}

template <class T> void check_sort() {
  for (const size_t n : {1, 5, 32, 33, 5000})
    for (const bool ascending : {false, true}) {
      const std::vector<T> x = elements<T>(2 * n, static_cast<unsigned>(n), true);
      std::vector<int32_t> expected(n), result(3 * n, -7);
      std::iota(expected.begin(), expected.end(), 0);
      std::ranges::stable_sort(expected, [&](int32_t i, int32_t j) {
        const double a = number(x[2 * size_t(i)]), b = number(x[2 * size_t(j)]);
        return b != b ? a == a : ascending ? a < b : a > b;
      });
      ASSERT_TRUE(sort_indices(data_type_of<T>, n, x.data(), 2, result.data(), 3, ascending));
      for (size_t i = 0; i < n; ++i) ASSERT_EQ(result[3 * i], expected[i]) << i << " of " << n;
      ASSERT_TRUE(n < 2 || result[1] == -7);
    }
}

TEST(SortIndices, EveryTypeAndLength) {
  check_sort<float>();
  check_sort<half>();
  check_sort<bf16>();
  check_sort<int8_t>();
  check_sort<int16_t>();
  check_sort<int32_t>();
  float x = 0;
  int32_t i = 5;
  EXPECT_FALSE(sort_indices(VELTDataTypeUInt8, 1, &x, 1, &i, 1, true));
  EXPECT_EQ(i, 5);
}

// The definition: each element moves up past all that it is not behind.
template <class T> std::vector<uint32_t> listed(const std::vector<T>& x, size_t k, bool ascending) {
  std::vector<uint32_t> list;
  for (uint32_t r = 0; r < x.size(); ++r) {
    size_t place = list.size();
    for (; place > 0; --place) {
      const double ahead = number(x[list[place - 1]]), next = number(x[r]);
      if (ascending ? next >= ahead : ahead >= next) break;
    }
    list.insert(list.begin() + static_cast<ptrdiff_t>(place), r);
    if (list.size() > k) list.pop_back();
  }
  return list;
}

template <class T> void check_columns() {
  for (const top_k_table* table : test::each_build(top_k_kernels_of))
    for (const bool ascending : {false, true})
      for (const bool with_nan : {false, true})
        for (const auto& [n, k] : {std::pair<size_t, size_t>{1, 1}, {40, 1}, {700, 5}, {700, 60}, {70, 70}}) {
          const std::vector<T> x = elements<T>(n, static_cast<unsigned>(n + k), with_nan);
          std::vector<uint32_t> best(8 * k);
          std::vector<uint64_t> memory(8 * (k + 1));
          table->of[top_k_types::index(data_type_of<T>)][ascending].column(
              {x.data(), 1, n, k, best.data(), memory.data()});
          best.resize(k);
          ASSERT_EQ(best, listed(x, k, ascending)) << k << " of " << n << " ascending " << ascending;
        }
  // So many that all elements are sorted, unless there is a NaN.
  for (const bool ascending : {false, true})
    for (const bool with_nan : {false, true}) {
      const std::vector<T> x = elements<T>(700, 1, with_nan);
      top_k_search search(data_type_of<T>, ascending, x.size(), 400);
      search.column(x.data(), 1);
      ASSERT_EQ(std::vector(search.best(), search.best() + 400), listed(x, 400, ascending)) << ascending << with_nan;
    }
}

TEST(TopK, ColumnsOfEveryType) {
  check_columns<float>();
  check_columns<half>();
  check_columns<bf16>();
  check_columns<int8_t>();
  check_columns<int16_t>();
  check_columns<int32_t>();
  check_columns<uint8_t>();
  check_columns<uint16_t>();
}

TEST(TopK, EightColumnsShareTheirPasses) {
  const struct {
    bool ascending;
    std::vector<float> x;             // two rows of eight
    std::vector<uint32_t> best;
  } cases[] = {
      {true, {5, 5, 5, 5, 5, 5, 5, 5, 5, 3, 7, 7, 7, 7, 7, 7}, {1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1}},
      {true, {5, 5, 5, 5, 5, 5, 5, 5, 5, 7, 7, 7, 7, 7, 7, 7}, {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1}},
      {false, {5, 5, 5, 5, 5, 5, 5, 5, 5, 9, 3, 3, 3, 3, 3, 3}, {0, 1, 0, 0, 0, 0, 0, 0, 1, 0, 1, 1, 1, 1, 1, 1}},
  };
  for (const top_k_table* table : test::each_build(top_k_kernels_of))
    for (const auto& [ascending, x, expected] : cases) {
      std::vector<uint32_t> best(16);
      std::vector<uint64_t> memory(8 * 3);
      table->of[0][ascending].eight_columns({x.data(), 8, 2, 2, best.data(), memory.data()});
      EXPECT_EQ(best, expected);
    }
}

// The order of equal elements depends on the columns beside them.
TEST(TopK, ThreadsKeepColumnsTogether) {
  constexpr size_t n = 20, k = 4;
  for (const auto& [planes, columns] : {std::array<size_t, 2>{1, 5003}, {7, 1003}, {9, 1000}}) {
    std::vector<float> x(planes * n * columns), best(planes * k * columns);
    for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<float>(i * i % 11 / 3);
    const auto tensor = [&](size_t rows, void* data, VELTDataType type) {
      const auto plane = static_cast<ptrdiff_t>(rows * columns), row = static_cast<ptrdiff_t>(columns);
      return view{0, 3, {planes, rows, columns}, {plane, row, 1}, data, type};
    };
    const auto search = [&](bool single_thread) {
      std::vector<int32_t> places(planes * k * columns);
      EXPECT_TRUE(top_k(tensor(n, x.data(), VELTDataTypeFloat32), tensor(k, best.data(), VELTDataTypeFloat32),
                        tensor(k, places.data(), VELTDataTypeInt32), 1, true, single_thread));
      return places;
    };
    EXPECT_EQ(search(false), search(true)) << planes;
  }
}

}  // namespace
}  // namespace velt
