#include "kernels/normalization/normalization.h"

#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "kernels/normalization/by_squares.h"
#include "kernels/normalization/kernel_tables.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

namespace velt {
namespace {

// A tensor with gaps between its rows; `along` says where it varies.
template <class T> struct operand {
  view tensor;
  std::vector<T> data;

  operand(std::vector<size_t> sizes, uint32_t along, float from, float to, size_t gap = 0) {
    static std::mt19937 random(1);
    tensor.rank = sizes.size();
    ptrdiff_t stride = 1;
    for (size_t k = sizes.size(); k-- > 0;) {
      const bool varies = along >> k & 1;
      tensor.size[k] = sizes[k];
      tensor.stride[k] = varies ? stride : 0;
      if (varies) stride = stride * static_cast<ptrdiff_t>(sizes[k]) + static_cast<ptrdiff_t>(gap);
    }
    data.resize(static_cast<size_t>(stride));
    for (T& x : data) x = from_float<T>(from + (to - from) * static_cast<float>(random()) * 0x1p-32f);
    tensor.data = data.data();
    tensor.data_type = data_type_of<T>;
  }
  T& at(ptrdiff_t offset) { return data[static_cast<size_t>(offset)]; }
};

constexpr uint32_t everywhere = ~0u;

// Calls f(offsets) for each position of some dimensions.
template <size_t N, class F> void for_each(const std::array<view, N>& operands, uint32_t dimensions, F&& f) {
  loop_nest<N> nest;
  for (size_t k = operands[0].rank; k-- > 0;)
    if (dimensions >> k & 1) {
      std::array<ptrdiff_t, N> strides;
      for (size_t i = 0; i < N; ++i) strides[i] = operands[i].stride[k];
      nest.add(operands[0].size[k], strides);
    }
  for_each_run(nest, all_runs(nest), [&](const auto& offset, size_t) { f(offset); });
}

// With an activation behind it or without, alone or with an addend.
template <class T>
void compare_with_loops(const std::vector<size_t>& sizes, uint32_t covered, bool alone, bool activated, size_t gap,
                        double tolerance) {
  operand<T> x(sizes, everywhere, 90, 110, gap), y(sizes, everywhere, 0, 0, gap), addend(sizes, everywhere, -1, 1, 2);
  operand<T> gamma(sizes, covered, 1, 2), beta(sizes, covered, -1, 1);
  normalization how;
  how.type = data_type_of<T>;
  how.epsilon = 0.5f;
  if (activated) how.activation.function = VELTActivationFunctionReLU;
  normalize(how, {x.tensor, y.tensor, gamma.tensor, beta.tensor, alone ? view{} : addend.tensor}, covered);

  const std::array<view, 5> all{x.tensor, y.tensor, gamma.tensor, beta.tensor, addend.tensor};
  for_each(all, ~covered, [&](const auto& group) {
    double sum = 0, squares = 0, count = 0;
    for_each(all, covered, [&](const auto& at) { sum += to_float(x.at(group[0] + at[0])), ++count; });
    const double mean = sum / count;
    for_each(all, covered, [&](const auto& at) { squares += std::pow(to_float(x.at(group[0] + at[0])) - mean, 2); });
    for_each(all, covered, [&](const auto& at) {
      const double normal = (to_float(x.at(group[0] + at[0])) - mean) / std::sqrt(squares / count + 0.5);
      const double scaled = normal * to_float(gamma.at(at[2])) + to_float(beta.at(at[3]));
      const double active = activated ? std::max(scaled, 0.0) : scaled;
      const double expected = alone ? active : active + to_float(addend.at(group[4] + at[4]));
      ASSERT_NEAR(to_float(y.at(group[1] + at[1])), expected, tolerance) << covered << ' ' << alone << activated;
    });
  });
}

template <class T> void check_all_axes(double tolerance) {
  for (const auto& [alone, activated] : {std::pair(false, true), {true, false}, {true, true}}) {
    for (uint32_t covered = 0; covered < 16; ++covered)
      compare_with_loops<T>({2, 3, 4, 5}, covered, alone, activated, covered % 4, tolerance);
    for (const size_t rows : {1, 2, 3, 9}) compare_with_loops<T>({rows, 45}, 2, alone, activated, 0, tolerance);
  }
}

TEST(Normalization, CoversAnyAxesOfStridedTensors) {
  check_all_axes<float>(5e-5);
  check_all_axes<half>(4e-3);
}

// As in channels of many small images. A running sum of so many rows is off by a quarter of the deviation.
TEST(Normalization, GroupsOfManyRowsHaveExactMeans) {
  const std::vector<size_t> sizes{1 << 20, 2};
  const operand<float> x(sizes, everywhere, 5.2f, 5.4f, 1), y(sizes, everywhere, 0, 0, 1);
  normalize({.epsilon = 1e-5f}, {x.tensor, y.tensor}, 3);
  EXPECT_NEAR(std::accumulate(y.data.begin(), y.data.end(), 0.0) / (1 << 21), 0, 1e-3);
}

// Such as prices. Their running fp32 sum is off by more than half of their deviation, or by one that equal ones lack.
TEST(Normalization, GroupsFarFromZeroHaveExactMeans) {
  constexpr size_t many = 4000;
  for (const auto& [sizes, covered] : {std::pair(std::vector<size_t>{4, many}, 2), {{many, 4}, 1}})
    for (const float most : {100'000.3f, 100'001.0f}) {
      const operand<float> x(sizes, everywhere, 100'000.3f, most), nothing(sizes, everywhere, 0, 0);
      for (const view& addend : {view{}, nothing.tensor}) {
        operand<float> y(sizes, everywhere, 0, 0);
        normalize({.epsilon = 1e-5f}, {x.tensor, y.tensor, {}, {}, addend}, static_cast<uint32_t>(covered));
        for (size_t group = 0; group < 4; ++group) {
          double sum = 0;
          for (size_t i = 0; i < many; ++i) sum += y.data[covered == 2 ? group * many + i : i * 4 + group];
          EXPECT_NEAR(sum / many, 0, most == 100'000.3f ? 0 : 0.03);
        }
      }
    }
}

static void by_squares(const spatial_norm& how, const view& x, const view& out, const view& scale, uint32_t covered) {
  normalize_by_squares(how, plan_squares(x, out, scale, covered), x.data_type, x.data, out.data, scale.data);
}

// Results don't depend on how the work is cut: rows, columns, and one group for all threads.
TEST(Normalization, ManyThreadsGiveTheSameBits) {
  const struct { std::vector<size_t> sizes; uint32_t covered; } cases[] = {
      {{300, 700}, 2},    {{700, 1500}, 1},          {{5, 60, 1100}, 2},
      {{2, 300000}, 2},   {{1, 3, 400, 500}, 12},    {{150000, 5}, 1}};
  for (const auto& [sizes, covered] : cases) {
    operand<float> x(sizes, everywhere, -3, 5), y(sizes, everywhere, 0, 0), alone(sizes, everywhere, 0, 0);
    normalization how;
    how.sums_in_four_parts = true;
    normalize(how, {x.tensor, y.tensor, {}, {}, {}}, covered);
    how.threads = 1;
    normalize(how, {x.tensor, alone.tensor, {}, {}, {}}, covered);
    EXPECT_EQ(y.data, alone.data) << sizes[0];
    double squares = 0;
    for (const float value : y.data) squares += value * value;
    EXPECT_NEAR(squares / static_cast<double>(x.data.size()), 1, 1e-3) << sizes[0];

    by_squares({.epsilon = 1}, x.tensor, y.tensor, {}, covered);
    by_squares({.epsilon = 1, .threads = 1}, x.tensor, alone.tensor, {}, covered);
    EXPECT_EQ(y.data, alone.data) << sizes[0];
    normalize_by_neighbours({.size = 3, .alpha = 1, .beta = 1}, x.tensor, y.tensor);
    normalize_by_neighbours({.size = 3, .alpha = 1, .beta = 1, .threads = 1}, x.tensor, alone.tensor);
    EXPECT_EQ(y.data, alone.data) << sizes[0];
  }
}

template <class T> void check_root_mean_square(double tolerance) {
  for (const size_t gap : {0, 3})
    for (const uint32_t along : {0u, 2u}) {
      operand<T> x({4, 70}, everywhere, -300, 300, gap), y({4, 70}, everywhere, 0, 0, gap), scale({4, 70}, along, 1, 2);
      by_squares({.epsilon = 1, .divides_by_count = true, .is_packed = gap == 0}, x.tensor, y.tensor, scale.tensor, 2);
      const std::array<view, 3> all{x.tensor, y.tensor, scale.tensor};
      for_each(all, 1, [&](const auto& group) {
        double squares = 0;
        for_each(all, 2, [&](const auto& at) { squares += std::pow(to_float(x.at(group[0] + at[0])), 2); });
        for_each(all, 2, [&](const auto& at) {
          const double normal = to_float(x.at(group[0] + at[0])) / std::sqrt(squares / 70 + 1);
          const double expected = normal * to_float(scale.at(at[2]));
          ASSERT_NEAR(to_float(y.at(group[1] + at[1])), expected, tolerance * std::abs(expected)) << gap << along;
        });
      });
    }
}

TEST(Normalization, DividesByTheRootMeanSquare) {
  check_root_mean_square<float>(1e-6);
  check_root_mean_square<half>(1e-3);
  check_root_mean_square<bf16>(2e-2);
}

template <class T> void compare_builds(element_kernels normalization_kernels::* of_type) {
  const operand<T> x({5000}, everywhere, -2, 5);
  const auto sums = [&](const normalization_kernels& kernels) {
    const element_kernels& s = kernels.*of_type;
    std::vector<float> found(64);
    const std::vector<float> means(21, 1.5f);
    for (const size_t n : {0, 3, 7, 14, 16, 33, 5000})
      for (const float* given : {static_cast<const float*>(nullptr), means.data()}) {
        const size_t rows = n == 5000 ? 1 : means.size();
        std::vector<float> together(rows), alone(rows);
        s.add_rows(together.data(), x.data.data(), n, rows, static_cast<ptrdiff_t>(n), given);
        for (size_t r = 0; r < rows; ++r) s.add_rows(&alone[r], x.data.data() + r * n, n, 1, 0, given);
        EXPECT_EQ(together, alone) << n;
        found.insert(found.end(), together.begin(), together.end());
      }
    s.add_lines(found.data(), x.data.data(), 21, 19, 30, nullptr);
    s.add_lines(found.data() + 24, x.data.data(), 21, 19, 30, found.data());
    return found;
  };
  for (const normalization_kernels* kernels : test::each_build(normalizations))
    EXPECT_EQ(sums(*kernels), sums(normalizations.sse));
}

TEST(Normalization, BuildsAgreeOnSums) {
  compare_builds<float>(&normalization_kernels::fp32);
  compare_builds<half>(&normalization_kernels::fp16);
}

// A run gives what its elements give one by one. Some operands vary along it; a few results don't fit into fp16.
template <class T, class Statistic, class Find> void compare_results(const Find& find) {
  constexpr size_t n = 75;
  const operand<T> x({n}, everywhere, -200, 300), other({n}, everywhere, 1, 20);
  const operand<Statistic> statistic({n}, everywhere, 1, 20);
  for (const float most : {0.0f, 50.0f})
    for (const unsigned fixed : {0, 5, 26, 31}) {
      const auto store = [&](const normalization_kernels& kernels, std::vector<T>& out, size_t first, size_t count) {
        const auto by = [&](const auto& values, unsigned i) {
          const bool is_fixed = fixed >> i & 1;
          return normalization_operand{values.data.data() + (is_fixed ? i : first), is_fixed};
        };
        find(kernels)({out.data() + first, x.data.data() + first, by(statistic, 0), by(statistic, 1), by(other, 2),
                       by(other, 3), by(other, 4), most}, count);
      };
      std::vector<T> expected(n);
      for (size_t i = 0; i < n; ++i) store(normalizations.sse, expected, i, 1);
      for (const normalization_kernels* kernels : test::each_build(normalizations)) {
        std::vector<T> out(n);
        store(*kernels, out, 0, n);
        EXPECT_EQ(std::memcmp(out.data(), expected.data(), n * sizeof(T)), 0) << fixed;
      }
    }
}

TEST(Normalization, BuildsAgreeOnResults) {
  compare_results<float, float>([](const normalization_kernels& k) { return k.store_fp32; });
  compare_results<half, half>([](const normalization_kernels& k) { return k.store_fp16_from_fp16; });
  compare_results<half, float>([](const normalization_kernels& k) { return k.store_fp16; });
  compare_results<half, float>([](const normalization_kernels& k) { return k.store_fp16_in_steps; });
}

// Short rows are taken together where nothing lies between them, with the same results.
template <class T> void compare_rows(element_kernels normalization_kernels::* of_type) {
  constexpr size_t rows = 21;
  const operand<T> x({rows, 70}, everywhere, -2, 5), gamma({70}, everywhere, 1, 2);
  const auto results = [&](const normalization_kernels& kernels, size_t n, size_t gap, float most) {
    const size_t stride = n + gap;
    const float share = 1 / static_cast<float>(n);
    std::vector<T> in(rows * stride), out(in.size());
    for (size_t row = 0; row < rows; ++row) std::copy_n(&x.data[row * n], n, &in[row * stride]);
    (kernels.*of_type).normalize_rows({.out = out.data(), .x = in.data(), .out_stride = static_cast<ptrdiff_t>(stride),
                                       .x_stride = static_cast<ptrdiff_t>(stride), .rows = rows, .n = n,
                                       .gamma = {gamma.data.data(), false}, .beta = {gamma.data.data(), true},
                                       .statistics = {share, share, 0.25f}, .most = most});
    std::string found;
    for (size_t row = 0; row < rows; ++row)
      found.append(reinterpret_cast<const char*>(&out[row * stride]), n * sizeof(T));
    return found;
  };
  for (const normalization_kernels* kernels : test::each_build(normalizations))
    for (const size_t n : {1, 2, 3, 4, 5, 6, 7, 8, 70})
      for (const size_t gap : {0, 1})
        for (const float most : {0.0f, 1.0f})
          EXPECT_EQ(results(*kernels, n, gap, most), results(normalizations.sse, n, 1, most)) << n;
}

TEST(Normalization, BuildsAgreeOnRows) {
  compare_rows<float>(&normalization_kernels::fp32);
  compare_rows<half>(&normalization_kernels::fp16);
}

}  // namespace
}  // namespace velt
