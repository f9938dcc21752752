// Compares with std::stable_sort, and with an insertion sort that defines the order of equal elements and NaNs.
#include "foundation/element.h"
#include "kernels/sorting/sort_indices.h"
#include "kernels/sorting/top_k.h"
#include "kernels/sorting/top_k_kernels.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>
#include <random>
#include <vector>

namespace velt {
namespace {

// Only 400 different values occur, so long inputs have many equal elements. Floating-point values
// are multiples of 1/4 up to 50 in magnitude, which even bf16 represents exactly. About one in
// nine is NaN if requested, while integer types ignore `has_nans`.
template <class T> std::vector<T> random_elements(size_t n, unsigned seed, bool has_nans) {
  std::mt19937 random(seed);
  std::vector<T> result(n);
  for (T& x : result) {
    const float value = static_cast<float>(random() % 400) - 200;
    if constexpr (std::integral<T>) x = static_cast<T>(value);
    else x = from_float<T>(has_nans && random() % 9 == 0 ? std::numeric_limits<float>::quiet_NaN() : value / 4);
  }
  return result;
}
// A double represents every value of the tested types exactly, so comparisons give the same result
// as in the original type.
template <class T> double to_double(T x) {
  if constexpr (std::integral<T>) return static_cast<double>(x);
  else return static_cast<double>(to_float(x));
}

template <class T> void check_sort() {
  for (const size_t n : {1, 5, 17, 32, 48, 64, 65, 95, 96, 97, 5000})
    for (const bool ascending : {false, true}) {
      const std::vector<T> x = random_elements<T>(2 * n, static_cast<unsigned>(n), true);
      // The output has a stride of 3. The -7 between the results reveals writes to elements that
      // should be skipped.
      std::vector<int32_t> expected(n), result(3 * n, -7);
      std::iota(expected.begin(), expected.end(), 0);
      std::ranges::stable_sort(expected, [&](int32_t i, int32_t j) {
        const double a = to_double(x[2 * size_t(i)]), b = to_double(x[2 * size_t(j)]);
        // NaNs come last in both directions. If b is NaN, a precedes it unless a is NaN too. Two
        // NaNs therefore count as equal and keep their order, which std::stable_sort requires of a
        // valid comparison.
        return b != b ? a == a : ascending ? a < b : a > b;
      });
      ASSERT_TRUE(sort_indices(data_type_of<T>, n, x.data(), 2, result.data(), 3, ascending));
      for (size_t i = 0; i < n; ++i) ASSERT_EQ(result[3 * i], expected[i]) << i << " of " << n;
      ASSERT_TRUE(n < 2 || result[1] == -7);

      // A tenth of the elements, rounded up: 10 of 95, and 1 of 1. The output still has room for
      // all n indices, and only the first ones are compared.
      const size_t first_count = (n + 9) / 10;
      result.resize(n);
      ASSERT_TRUE(sort_first_indices(data_type_of<T>, n, first_count, x.data(), 2, result.data(), ascending));
      result.resize(first_count);
      expected.resize(first_count);
      ASSERT_EQ(result, expected) << first_count << " of " << n;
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
  // An unsupported type is reported by the return value, and the output remains as it was.
  EXPECT_FALSE(sort_indices(VELTDataTypeUInt8, 1, &x, 1, &i, 1, true));
  EXPECT_EQ(i, 5);
}

// The elements are selected by a sample. Here, it only has the smallest ones, so it selects too few.
TEST(SortIndices, FirstElementsAreNotInSample) {
  constexpr size_t n = 960, first_count = 150;
  std::vector<int32_t> x(n), result(n), expected(n);
  // The 96 multiples of 10 keep their small values, and the others are at least 4041. The first
  // 150 indices therefore include 54 of the large elements, which descend and are taken from the
  // end. No two elements are equal, so the expected order is unique.
  for (size_t i = 0; i < n; ++i) x[i] = static_cast<int32_t>(i % 10 == 0 ? i : 5000 - i);
  std::iota(expected.begin(), expected.end(), 0);
  std::ranges::sort(expected, {}, [&](int32_t i) { return x[size_t(i)]; });
  ASSERT_TRUE(sort_first_indices(VELTDataTypeInt32, n, first_count, x.data(), 1, result.data(), true));
  EXPECT_TRUE(std::equal(result.begin(), result.begin() + first_count, expected.begin()));
}

// Returns the expected indices. Each element is inserted after the last one that precedes or equals it. Comparisons
// with NaN are false, so NaNs move to the front, and other elements move past NaNs.
template <class T> std::vector<uint32_t> reference_top_k(const std::vector<T>& x, size_t k, bool ascending) {
  std::vector<uint32_t> indices;
  for (uint32_t r = 0; r < x.size(); ++r) {
    size_t position = indices.size();
    for (; position > 0; --position) {
      const double previous = to_double(x[indices[position - 1]]), next = to_double(x[r]);
      if (ascending ? next >= previous : previous >= next) break;
    }
    indices.insert(indices.begin() + static_cast<ptrdiff_t>(position), r);
    // The list must be cut after each insertion, not once at the end, as NaNs make a difference.
    // For {4, NaN, 5, 3} in descending order with k = 2, the 4 is dropped before 3 arrives. So 3
    // moves past the NaN, and the result is 5, 3 instead of 5, NaN.
    if (indices.size() > k) indices.pop_back();
  }
  return indices;
}

template <class T> void check_columns() {
  for (const top_k_table* table : test::get_runnable_tables(top_k_kernel_table))
    for (const bool ascending : {false, true})
      for (const bool has_nans : {false, true})
        for (const auto& [n, k] : {std::pair<size_t, size_t>{1, 1}, {40, 1}, {700, 5}, {700, 60}, {70, 70}}) {
          const std::vector<T> x = random_elements<T>(n, static_cast<unsigned>(n + k), has_nans);
          // Both buffers have room for eight columns, although a single one is searched. Its
          // indices are the first k.
          std::vector<uint32_t> indices(8 * k);
          std::vector<uint64_t> scratch(8 * (k + 1));
          table->kernels[top_k_types::index_of(data_type_of<T>)][ascending].search_column(
              {x.data(), 1, n, k, indices.data(), scratch.data()});
          indices.resize(k);
          ASSERT_EQ(indices, reference_top_k(x, k, ascending)) << k << " of " << n << " ascending " << ascending;
        }
  // k is so large that all elements are sorted, unless there are NaNs.
  for (const bool ascending : {false, true})
    for (const bool has_nans : {false, true}) {
      const std::vector<T> x = random_elements<T>(700, 1, has_nans);
      top_k_search search(data_type_of<T>, ascending, x.size(), 400);
      search.search_column(x.data(), 1);
      ASSERT_EQ(std::vector(search.positions(), search.positions() + 400), reference_top_k(x, 400, ascending))
          << ascending << has_nans;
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
  // In the first case, column 1 must exchange its rows, and the equal elements of column 0 are
  // exchanged with it. In the second case, no column needs an exchange, so they stay. In
  // descending order, they stay even though column 1 is exchanged.
  const struct {
    bool ascending;
    std::vector<float> x;             // two rows of eight columns
    std::vector<uint32_t> expected_indices;
  } cases[] = {
      {true, {5, 5, 5, 5, 5, 5, 5, 5, 5, 3, 7, 7, 7, 7, 7, 7}, {1, 1, 0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1}},
      {true, {5, 5, 5, 5, 5, 5, 5, 5, 5, 7, 7, 7, 7, 7, 7, 7}, {0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 1, 1, 1}},
      {false, {5, 5, 5, 5, 5, 5, 5, 5, 5, 9, 3, 3, 3, 3, 3, 3}, {0, 1, 0, 0, 0, 0, 0, 0, 1, 0, 1, 1, 1, 1, 1, 1}},
  };
  for (const top_k_table* table : test::get_runnable_tables(top_k_kernel_table))
    for (const auto& [ascending, x, expected] : cases) {
      std::vector<uint32_t> indices(16);
      std::vector<uint64_t> scratch(8 * 3);
      table->kernels[0][ascending].search_eight_columns({x.data(), 8, 2, 2, indices.data(), scratch.data()});
      EXPECT_EQ(indices, expected);
    }
}

// Short rows are transposed, and searched eight at a time. Equal elements keep their order.
template <class T> void check_short_rows() {
  // Two groups of eight rows, and five more.
  constexpr size_t rows = 21;
  for (const auto& [n, k] : {std::pair<size_t, size_t>{20, 20}, {20, 1}, {100, 7}, {100, 45}})
    for (const bool ascending : {false, true})
      for (const bool has_nans : {false, true}) {
        std::vector<T> x = random_elements<T>(rows * n, static_cast<unsigned>(n + k), has_nans), values(rows * k);
        std::vector<int32_t> indices(rows * k);
        const auto make_view = [](size_t width, void* data, VELTDataType type) {
          return view{0, 2, {rows, width}, {static_cast<ptrdiff_t>(width), 1}, data, type};
        };
        ASSERT_TRUE(find_top_k(make_view(n, x.data(), data_type_of<T>), make_view(k, values.data(), data_type_of<T>),
                               make_view(k, indices.data(), VELTDataTypeInt32), 1, ascending));
        for (size_t r = 0; r < rows; ++r) {
          const auto row = x.begin() + static_cast<ptrdiff_t>(r * n);
          const auto expected = reference_top_k(std::vector<T>(row, row + static_cast<ptrdiff_t>(n)), k, ascending);
          for (size_t i = 0; i < k; ++i) {
            ASSERT_EQ(static_cast<uint32_t>(indices[r * k + i]), expected[i]) << n << " " << ascending << has_nans;
            // Compares bytes, because NaNs never compare equal, and zeros of different signs do.
            ASSERT_EQ(std::memcmp(&values[r * k + i], &x[r * n + expected[i]], sizeof(T)), 0);
          }
        }
      }
}

TEST(TopK, ShortRowsOfEveryType) {
  check_short_rows<float>();
  check_short_rows<half>();
  check_short_rows<bf16>();
  check_short_rows<int8_t>();
  check_short_rows<int16_t>();
  check_short_rows<int32_t>();
  check_short_rows<uint8_t>();
  check_short_rows<uint16_t>();
}

// Eight adjacent columns are searched at a time, which affects the order of equal elements. So threads must process the
// same columns together.
TEST(TopK, ThreadsKeepColumnsTogether) {
  constexpr size_t n = 20, k = 4;
  for (const auto& [planes, columns] : {std::array<size_t, 2>{1, 5003}, {7, 1003}, {9, 1000}}) {
    std::vector<float> x(planes * n * columns), values(planes * k * columns);
    // The division is one of integers, so only the values 0, 1 and 3 occur. With so many equal
    // elements, another grouping of columns would show in the indices.
    for (size_t i = 0; i < x.size(); ++i) x[i] = static_cast<float>(i * i % 11 / 3);
    const auto make_view = [&](size_t rows, void* data, VELTDataType type) {
      const auto plane_stride = static_cast<ptrdiff_t>(rows * columns), row_stride = static_cast<ptrdiff_t>(columns);
      return view{0, 3, {planes, rows, columns}, {plane_stride, row_stride, 1}, data, type};
    };
    const auto find_indices = [&](bool single_thread) {
      std::vector<int32_t> indices(planes * k * columns);
      // The lambda returns a value, so the fatal ASSERT_TRUE can't be used in it.
      EXPECT_TRUE(find_top_k(make_view(n, x.data(), VELTDataTypeFloat32),
                             make_view(k, values.data(), VELTDataTypeFloat32),
                             make_view(k, indices.data(), VELTDataTypeInt32), 1, true, single_thread));
      return indices;
    };
    EXPECT_EQ(find_indices(false), find_indices(true)) << planes;
  }
}

// Long columns that are adjacent in memory are sorted together, unless this would change the order: a NaN stays before
// smaller elements, and in ascending order, columns of up to 256 elements exchange equal ones as the kernel does.
template <class T> void check_adjacent_columns() {
  constexpr size_t columns = 21;                 // two groups of eight, and five single columns
  const struct {
    size_t n, k;
    bool ascending, has_nans;
  } cases[] = {{50, 50, false, false},
               {70, 60, false, false},
               {70, 60, false, true},
               {200, 200, true, false},
               {300, 250, true, true},
               {6000, 150, true, false},
               {6000, 150, true, true},
               {300, 250, false, false}};
  for (const auto& [n, k, ascending, has_nans] : cases) {
    std::vector<T> x = random_elements<T>(n * columns, static_cast<unsigned>(n), has_nans), values(k * columns);
    std::vector<int32_t> indices(k * columns);
    // The first column only has zeros: positive in two of five rows, negative in the others. They
    // are equal in comparisons but differ in their bytes, so the checks with memcmp notice a value
    // that was taken from another row than its index.
    if constexpr (!std::integral<T>)
      for (size_t i = 0; i < x.size(); i += columns) x[i] = from_float<T>(i % 5 < 2 ? 0.0f : -0.0f);
    const auto make_view = [&](size_t rows, void* data, VELTDataType type) {
      return view{0, 2, {rows, columns}, {static_cast<ptrdiff_t>(columns), 1}, data, type};
    };
    ASSERT_TRUE(find_top_k(make_view(n, x.data(), data_type_of<T>), make_view(k, values.data(), data_type_of<T>),
                           make_view(k, indices.data(), VELTDataTypeInt32), 0, ascending));
    std::vector<T> values_only(k * columns);
    // Without a view for indices, the values must still be the same, byte for byte.
    ASSERT_TRUE(find_top_k(make_view(n, x.data(), data_type_of<T>), make_view(k, values_only.data(), data_type_of<T>),
                           view(), 0, ascending));
    ASSERT_EQ(std::memcmp(values_only.data(), values.data(), values.size() * sizeof(T)), 0) << n << ascending;
    top_k_search search(data_type_of<T>, ascending, n, k);
    for (size_t first = 0; first < columns;) {
      // This must match the choice of find_top_k, since searching eight columns together can order
      // equal elements differently than searching each alone.
      const bool searches_eight = n <= 256 || !search.is_sort_faster();
      const size_t count = searches_eight && columns - first >= 8 ? 8 : 1;
      if (count == 8) search.search_eight_columns(&x[first], columns);
      else search.search_column(&x[first], columns);
      for (size_t i = 0; i < k * count; ++i) {
        // The positions of eight columns are interleaved by rank. For first = 8 and i = 19, the
        // column is 8 + 3 = 11 and the rank is 2, so the result is element 2 * 21 + 11 = 53.
        const size_t column = first + i % count, result = i / count * columns + column;
        ASSERT_EQ(static_cast<uint32_t>(indices[result]), search.positions()[i]) << n << " " << ascending << has_nans;
        ASSERT_EQ(std::memcmp(&values[result], &x[size_t(indices[result]) * columns + column], sizeof(T)), 0);
      }
      first += count;
    }
  }
}

TEST(TopK, AdjacentColumnsOfEveryType) {
  check_adjacent_columns<float>();
  check_adjacent_columns<half>();
  check_adjacent_columns<int8_t>();
  check_adjacent_columns<int32_t>();
  check_adjacent_columns<uint16_t>();
}

}  // namespace
}  // namespace velt
