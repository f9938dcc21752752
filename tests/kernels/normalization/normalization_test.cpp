/*
 * Tests the normalization functions in two ways. The public functions are compared with plain
 * loops in double precision, or with properties of the result such as a mean of 0, and their
 * output must not depend on the number of threads. The kernels are called directly from the table
 * of each build that can run here, and must give the same results as the SSE table. Random inputs
 * come from `operand`, which owns the memory that its view points to, and `for_each_position`
 * walks several such views together.
 */
#include "kernels/normalization/normalization.h"

#include "foundation/element.h"
#include "foundation/loop_nest.h"
#include "kernels/normalization/l2_norm.h"
#include "kernels/normalization/kernel_tables.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

namespace velt {
namespace {

// A random tensor with gaps between its rows. Its strides are 0 except along `varying_axes`.
template <class T> struct operand {
  view tensor;
  std::vector<T> data;

  // The generator is shared by the operands of one element type, so the values depend on the order
  // in which operands are constructed. With min == max, each element has that value. `tensor`
  // points into `data`, so a copy of an operand would still refer to the memory of the original.
  operand(std::vector<size_t> sizes, uint32_t varying_axes, float min, float max, size_t row_gap = 0) {
    static std::mt19937 random(1);
    tensor.rank = sizes.size();
    ptrdiff_t stride = 1;
    for (size_t k = sizes.size(); k-- > 0;) {
      const bool is_varying = varying_axes >> k & 1;
      tensor.size[k] = sizes[k];
      tensor.stride[k] = is_varying ? stride : 0;
      // The gap is added after each varying axis, not only after rows. Sizes {2, 3, 4, 5} with a
      // gap of 1 have the strides 76, 25, 6, 1 and need 153 elements. Other axes don't advance the
      // stride, so an operand that varies along no axis has a single element.
      if (is_varying) stride = stride * static_cast<ptrdiff_t>(sizes[k]) + static_cast<ptrdiff_t>(row_gap);
    }
    data.resize(static_cast<size_t>(stride));
    for (T& x : data) x = from_float<T>(min + (max - min) * static_cast<float>(random()) * 0x1p-32f);
    tensor.data = data.data();
    tensor.data_type = data_type_of<T>;
  }
  T& element(ptrdiff_t offset) { return data[static_cast<size_t>(offset)]; }
};

constexpr uint32_t all_axes = ~0u;

// Calls f(offsets) for each position in some dimensions, with an element offset for each operand.
template <size_t N, class F> void for_each_position(const std::array<view, N>& operands, uint32_t axes, F&& f) {
  loop_nest<N> nest;
  // The sizes come from the first operand, so the others must have the same shape. Broadcast
  // operands meet this by having a stride of 0. Nesting two calls with `axes` and `~axes` visits
  // each element once, and the sum of both offsets is its place.
  for (size_t k = operands[0].rank; k-- > 0;)
    if (axes >> k & 1) {
      std::array<ptrdiff_t, N> strides;
      for (size_t i = 0; i < N; ++i) strides[i] = operands[i].stride[k];
      nest.add_dimension(operands[0].size[k], strides);
    }
  for_each_run(nest, all_runs(nest), [&](const auto& offset, size_t) { f(offset); });
}

double activate(VELTActivationFunction function, double x) {
  if (function == VELTActivationFunctionReLU) return std::max(x, 0.0);
  // Functions other than ReLU and Softsign count as the identity.
  return function == VELTActivationFunctionSoftsign ? x / (1 + std::abs(x)) : x;
}

// Compares with loops in double precision.
template <class T>
void check_normalization(const std::vector<size_t>& sizes, uint32_t covered, bool without_addend,
                         VELTActivationFunction activation, size_t row_gap, double tolerance) {
  // This is 0 for the sizes {2, 3, 4, 5}, and 1 for 1, 3 or 9 rows of 45.
  const size_t addend_gap = sizes[0] % 2;      // tests addends with and without gaps
  operand<T> x(sizes, all_axes, 90, 110, row_gap), y(sizes, all_axes, 0, 0, row_gap);
  operand<T> addend(sizes, all_axes, -1, 1, addend_gap);
  // One gamma and one beta per member of a group, shared by the groups.
  operand<T> gamma(sizes, covered, 1, 2), beta(sizes, covered, -1, 1);
  normalization settings;
  settings.type = data_type_of<T>;
  settings.epsilon = 0.5f;
  settings.activation.function = activation;
  normalize(settings, {x.tensor, y.tensor, gamma.tensor, beta.tensor, without_addend ? view{} : addend.tensor},
            covered);

  const std::array<view, 5> tensors{x.tensor, y.tensor, gamma.tensor, beta.tensor, addend.tensor};
  // The outer loop takes the axes that aren't covered, so each call handles one group. The inner
  // loops pass over its members three times: for the mean, for the variance, and for the
  // comparison.
  for_each_position(tensors, ~covered, [&](const auto& group) {
    double sum = 0, squares = 0, count = 0;
    for_each_position(tensors, covered,
                      [&](const auto& member) { sum += to_float(x.element(group[0] + member[0])), ++count; });
    const double mean = sum / count;
    for_each_position(tensors, covered, [&](const auto& member) {
      squares += std::pow(to_float(x.element(group[0] + member[0])) - mean, 2);
    });
    for_each_position(tensors, covered, [&](const auto& member) {
      // 0.5 is the epsilon set above, added to the variance inside the root. If no axis is
      // covered, each element is a group of its own with a variance of 0, so x_hat is 0 and only
      // beta reaches the activation.
      const double x_hat = (to_float(x.element(group[0] + member[0])) - mean) / std::sqrt(squares / count + 0.5);
      // gamma and beta have a stride of 0 along the axes of the outer loop, so the member's offset
      // is enough. The addend differs between groups and needs both offsets.
      const double scaled = x_hat * to_float(gamma.element(member[2])) + to_float(beta.element(member[3]));
      const double activated = activate(activation, scaled);
      const double expected = without_addend ? activated : activated + to_float(addend.element(group[4] + member[4]));
      ASSERT_NEAR(to_float(y.element(group[1] + member[1])), expected, tolerance)
          << covered << ' ' << without_addend << ' ' << activation;
    });
  });
}

template <class T> void check_all_axes(double tolerance) {
  const std::pair<bool, VELTActivationFunction> cases[] = {{false, VELTActivationFunctionReLU},
                                                           {true, VELTActivationFunctionIdentity},
                                                           {true, VELTActivationFunctionReLU},
                                                           {true, VELTActivationFunctionSoftsign}};
  for (const auto& [without_addend, activation] : cases) {
    // The 16 masks are the subsets of four axes, from none to all. The gap after rows runs from 0
    // to 3 along with them.
    for (uint32_t covered = 0; covered < 16; ++covered)
      check_normalization<T>({2, 3, 4, 5}, covered, without_addend, activation, covered % 4, tolerance);
    // Mask 2 covers the second axis, so each row of 45 elements is a group.
    for (const size_t rows : {1, 2, 3, 9})
      check_normalization<T>({rows, 45}, 2, without_addend, activation, 0, tolerance);
  }
}

TEST(Normalization, CoversAnyAxesOfStridedTensors) {
  // The reference reads x after it was rounded to the element type, so the tolerance only has to
  // allow for errors of the computation and of the rounded result.
  check_all_axes<float>(5e-5);
  check_all_axes<half>(4e-3);
}

// Like the channels of many small images. In an fp32 sum of so many rows, the error is a quarter of the standard
// deviation.
TEST(Normalization, GroupsOfManyRowsHaveExactMeans) {
  const std::vector<size_t> sizes{1 << 20, 2};
  const operand<float> x(sizes, all_axes, 5.2f, 5.4f, 1), y(sizes, all_axes, 0, 0, 1);
  normalize({.epsilon = 1e-5f}, {x.tensor, y.tensor}, 3);
  // Mask 3 makes one group of 2^21 elements. The gaps in y are summed too, but they hold 0, so
  // dividing by the number of members still gives the mean.
  EXPECT_NEAR(std::accumulate(y.data.begin(), y.data.end(), 0.0) / (1 << 21), 0, 1e-3);
}

// Like prices: the mean is large compared with the standard deviation. The error of an fp32 sum is more than half of
// the deviation or, if all elements are equal, gives them a deviation that they don't have.
TEST(Normalization, GroupsFarFromZeroHaveExactMeans) {
  constexpr size_t member_count = 4000;
  // The groups are the four rows in the first case and the four columns in the second.
  for (const auto& [sizes, covered] : {std::pair(std::vector<size_t>{4, member_count}, 2), {{member_count, 4}, 1}})
    for (const float max : {100'000.3f, 100'001.0f}) {
      const operand<float> x(sizes, all_axes, 100'000.3f, max), zeros(sizes, all_axes, 0, 0);
      // Adding zeros must not change the result, but it makes the call go through the handling of
      // an addend.
      for (const view& addend : {view{}, zeros.tensor}) {
        operand<float> y(sizes, all_axes, 0, 0);
        normalize({.epsilon = 1e-5f}, {x.tensor, y.tensor, {}, {}, addend}, static_cast<uint32_t>(covered));
        for (size_t group = 0; group < 4; ++group) {
          double sum = 0;
          for (size_t i = 0; i < member_count; ++i)
            sum += y.data[covered == 2 ? group * member_count + i : i * 4 + group];
          // Equal elements must give a mean of exactly 0. Even a tiny error in the mean would be
          // divided by a very small deviation.
          EXPECT_NEAR(sum / member_count, 0, max == 100'000.3f ? 0 : 0.03);
        }
      }
    }
}

static void run_l2_norm(const spatial_norm& settings, const view& x, const view& out, const view& scale,
                        uint32_t covered) {
  // The plan is made from the views, while the data pointers are passed separately when it is
  // applied.
  apply_l2_norm(settings, plan_l2_norm(x, out, scale, covered), x.data_type, x.data, out.data, scale.data);
}

// The sizes are split for threads by rows, by columns, and inside of a single group.
TEST(Normalization, ManyThreadsGiveTheSameBits) {
  // Mask 12 covers the last two axes, so {1, 3, 400, 500} has three groups of 200,000 elements.
  // Mask 1 makes each column a group.
  const struct { std::vector<size_t> sizes; uint32_t covered; } cases[] = {
      {{300, 700}, 2},    {{700, 1500}, 1},          {{5, 60, 1100}, 2},
      {{2, 300000}, 2},   {{1, 3, 400, 500}, 12},    {{150000, 5}, 1}};
  for (const auto& [sizes, covered] : cases) {
    operand<float> x(sizes, all_axes, -3, 5), y(sizes, all_axes, 0, 0), single_threaded(sizes, all_axes, 0, 0);
    normalization settings;
    settings.four_partial_sums = true;
    normalize(settings, {x.tensor, y.tensor, {}, {}, {}}, covered);
    // The first call keeps the default number of threads, and this one repeats it with a single
    // thread.
    settings.threads = 1;
    normalize(settings, {x.tensor, single_threaded.tensor, {}, {}, {}}, covered);
    EXPECT_EQ(y.data, single_threaded.data) << sizes[0];
    // Equal bits could still be equally wrong. Normalized groups have a mean square close to 1, so
    // this also checks the values.
    double squares = 0;
    for (const float value : y.data) squares += value * value;
    EXPECT_NEAR(squares / static_cast<double>(x.data.size()), 1, 1e-3) << sizes[0];

    // y and single_threaded are reused from here on. There are no gaps, so each function
    // overwrites the whole of both.
    run_l2_norm({.epsilon = 1}, x.tensor, y.tensor, {}, covered);
    run_l2_norm({.epsilon = 1, .threads = 1}, x.tensor, single_threaded.tensor, {}, covered);
    EXPECT_EQ(y.data, single_threaded.data) << sizes[0];
    apply_local_response_norm({.size = 3, .alpha = 1, .beta = 1}, x.tensor, y.tensor);
    apply_local_response_norm({.size = 3, .alpha = 1, .beta = 1, .threads = 1}, x.tensor, single_threaded.tensor);
    EXPECT_EQ(y.data, single_threaded.data) << sizes[0];
  }
}

// Elements reach 300, and 300 * 300 = 90,000 is more than the largest fp16 number, 65,504. The
// squares therefore need a wider type than the elements.
template <class T> void check_rms_norm(double tolerance) {
  // With scale_axes = 0 there is one factor for the whole tensor, and with 2 there is one per
  // column. norm_before_scale is set only for rows without gaps, and the expected values are the
  // same with and without it.
  for (const size_t row_gap : {0, 3})
    for (const uint32_t scale_axes : {0u, 2u}) {
      operand<T> x({4, 70}, all_axes, -300, 300, row_gap), y({4, 70}, all_axes, 0, 0, row_gap),
          scale({4, 70}, scale_axes, 1, 2);
      run_l2_norm({.epsilon = 1, .uses_mean = true, .norm_before_scale = row_gap == 0}, x.tensor, y.tensor,
                  scale.tensor, 2);
      const std::array<view, 3> tensors{x.tensor, y.tensor, scale.tensor};
      for_each_position(tensors, 1, [&](const auto& group) {
        double squares = 0;
        for_each_position(
            tensors, 2, [&](const auto& member) { squares += std::pow(to_float(x.element(group[0] + member[0])), 2); });
        for_each_position(tensors, 2, [&](const auto& member) {
          // uses_mean divides the sum of squares by the 70 members of the row before epsilon = 1
          // is added.
          const double normalized = to_float(x.element(group[0] + member[0])) / std::sqrt(squares / 70 + 1);
          const double expected = normalized * to_float(scale.element(member[2]));
          // The tolerance is relative to the expected value, so small outputs are held to the same
          // precision as large ones.
          ASSERT_NEAR(to_float(y.element(group[1] + member[1])), expected, tolerance * std::abs(expected))
              << row_gap << scale_axes;
        });
      });
    }
}

TEST(Normalization, DividesByTheRootMeanSquare) {
  check_rms_norm<float>(1e-6);
  check_rms_norm<half>(1e-3);
  check_rms_norm<bf16>(2e-2);
}

// The member pointer picks the kernels of one element type from any table, so one function serves
// all the builds. All sums go into one vector, which is compared with that of the SSE table.
template <class T> void compare_builds(element_kernels normalization_kernels::* type_member) {
  const operand<T> x({5000}, all_axes, -2, 5);
  const auto compute_sums = [&](const normalization_kernels& kernels) {
    const element_kernels& type_kernels = kernels.*type_member;
    // The first 64 places are for the column sums below. Those that no kernel writes stay 0 for
    // each build.
    std::vector<float> results(64);
    const std::vector<float> means(21, 1.5f);
    for (const size_t n : {0, 3, 7, 14, 16, 33, 5000})
      for (const float* row_means : {static_cast<const float*>(nullptr), means.data()}) {
        // x has 5000 elements, enough for 21 rows of 33 but for only one row of 5000.
        const size_t rows = n == 5000 ? 1 : means.size();
        std::vector<float> all_rows(rows), single_rows(rows);
        type_kernels.sum_rows(all_rows.data(), x.data.data(), n, rows, static_cast<ptrdiff_t>(n), row_means);
        // A row must have the same sum alone as among others. Passing row_means without an offset
        // is right for each row only because all the means are equal.
        for (size_t r = 0; r < rows; ++r)
          type_kernels.sum_rows(&single_rows[r], x.data.data() + r * n, n, 1, 0, row_means);
        EXPECT_EQ(all_rows, single_rows) << n;
        results.insert(results.end(), all_rows.begin(), all_rows.end());
      }
    type_kernels.sum_columns(results.data(), x.data.data(), 21, 19, 30, nullptr);
    // The first column sums serve as the means here. The output starts at place 24 so that it
    // doesn't overwrite the 21 sums while they are read. The pointers are taken after the last
    // insert, which may move the vector.
    type_kernels.sum_columns(results.data() + 24, x.data.data(), 21, 19, 30, results.data());
    return results;
  };
  for (const normalization_kernels* kernels : test::get_runnable_tables(normalizations))
    EXPECT_EQ(compute_sums(*kernels), compute_sums(normalizations.sse));
}

TEST(Normalization, BuildsAgreeOnSums) {
  compare_builds<float>(&normalization_kernels::fp32);
  compare_builds<half>(&normalization_kernels::fp16);
}

// A run must have the same results as separate calls for its elements. Some operands are broadcast, and a few results
// overflow in fp16.
template <class T, class Statistic, class Select> void compare_results(const Select& select_kernel) {
  // 75 isn't a multiple of 4, 8 or 16, so a run also ends with a partly filled vector.
  constexpr size_t n = 75;
  const operand<T> x({n}, all_axes, -200, 300), parameters({n}, all_axes, 1, 20);
  const operand<Statistic> statistic({n}, all_axes, 1, 20);
  for (const float upper_bound : {0.0f, 50.0f})
    for (const unsigned broadcast_mask : {0, 5, 26, 31}) {
      const auto run_kernel = [&](const normalization_kernels& kernels, std::vector<T>& out, size_t first,
                                  size_t count) {
        const auto make_operand = [&](const auto& values, unsigned i) {
          const bool is_broadcast = broadcast_mask >> i & 1;
          // A broadcast operand stays at element i whatever `first` is, so single calls and the
          // whole run read the same number. Otherwise it moves along with x.
          return normalization_operand{values.data.data() + (is_broadcast ? i : first), is_broadcast};
        };
        select_kernel(kernels)(
            {out.data() + first, x.data.data() + first, make_operand(statistic, 0), make_operand(statistic, 1),
             make_operand(parameters, 2), make_operand(parameters, 3), make_operand(parameters, 4), upper_bound},
            count);
      };
      std::vector<T> expected(n);
      // The reference makes one call per element with the SSE kernels.
      for (size_t i = 0; i < n; ++i) run_kernel(normalizations.sse, expected, i, 1);
      for (const normalization_kernels* kernels : test::get_runnable_tables(normalizations)) {
        std::vector<T> out(n);
        run_kernel(*kernels, out, 0, n);
        // Bytes are compared because a NaN isn't equal to itself, and because 0 and -0 would pass
        // as equal.
        EXPECT_EQ(std::memcmp(out.data(), expected.data(), n * sizeof(T)), 0) << broadcast_mask;
      }
    }
}

TEST(Normalization, BuildsAgreeOnResults) {
  compare_results<float, float>([](const normalization_kernels& k) { return k.normalize_fp32; });
  compare_results<half, half>([](const normalization_kernels& k) { return k.normalize_fp16_with_fp16_statistics; });
  compare_results<half, float>([](const normalization_kernels& k) { return k.normalize_fp16; });
  compare_results<half, float>([](const normalization_kernels& k) { return k.normalize_fp16_rounding_twice; });
}

// Short rows are processed several at a time if they are contiguous, with identical results.
template <class T> void compare_rows(element_kernels normalization_kernels::* type_member) {
  constexpr size_t rows = 21;
  const operand<T> x({rows, 70}, all_axes, -2, 5), gamma({70}, all_axes, 1, 2);
  const auto run_rows = [&](const normalization_kernels& kernels, size_t n, size_t row_gap, float upper_bound) {
    const size_t stride = n + row_gap;
    const float inverse_count = 1 / static_cast<float>(n);
    std::vector<T> in(rows * stride), out(in.size());
    // Rows are taken from x without gaps, so a given n has the same input whatever the stride is.
    for (size_t row = 0; row < rows; ++row) std::copy_n(&x.data[row * n], n, &in[row * stride]);
    (kernels.*type_member)
        .normalize_rows({.out = out.data(), .x = in.data(), .out_stride = static_cast<ptrdiff_t>(stride),
                         .x_stride = static_cast<ptrdiff_t>(stride), .rows = rows, .n = n,
                         .gamma = {gamma.data.data(), false}, .beta = {gamma.data.data(), true},
                         .statistics = {inverse_count, inverse_count, 0.25f}, .upper_bound = upper_bound});
    // Only the n elements of each row are collected, so outputs with different strides can be
    // compared.
    std::string bytes;
    for (size_t row = 0; row < rows; ++row)
      bytes.append(reinterpret_cast<const char*>(&out[row * stride]), n * sizeof(T));
    return bytes;
  };
  // The reference has a gap of 1 after each row, so its rows are never contiguous. Kernels with a
  // gap of 0 may combine rows and must still match it.
  for (const normalization_kernels* kernels : test::get_runnable_tables(normalizations))
    for (const size_t n : {1, 2, 3, 4, 5, 6, 7, 8, 70})
      for (const size_t row_gap : {0, 1})
        for (const float upper_bound : {0.0f, 1.0f})
          EXPECT_EQ(run_rows(*kernels, n, row_gap, upper_bound), run_rows(normalizations.sse, n, 1, upper_bound)) << n;
}

TEST(Normalization, BuildsAgreeOnRows) {
  compare_rows<float>(&normalization_kernels::fp32);
  compare_rows<half>(&normalization_kernels::fp16);
}

}  // namespace
}  // namespace velt
