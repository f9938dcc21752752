/*
 * Tests pooling plans and the kernels that spread window values back over a plane.
 * `pool_generator` makes random shapes, `check_pooling` runs them with each algorithm that accepts
 * the pool, and `reference_pool` computes each expected output straight from the definition of a
 * window. Further tests aim at what random shapes rarely reach: inputs too large for one buffer,
 * sums with many terms, ties between zeros, and the exact order of additions. The last test calls
 * the gradient kernels of each runnable build without a plan.
 */
#include "kernels/pooling/pooling.h"
#include "tests/support/each_build.h"
#include "tests/support/elements.h"

#include <gtest/gtest.h>

#include <random>

namespace velt::test {
namespace {

// Computes single outputs, element by element in the order of the pool.
struct reference_pool {
  const pooling& pool;
  elements& in;
  size_t rows_per_plane, row_stride;                   // allocated rows of a plane; distance between rows in elements
  size_t image_offset = 0;                             // in elements

  double compute(int64_t d, int64_t r, int64_t c) const {
    // The maximum of a window without any input element stays at minus infinity.
    double maximum = -std::numeric_limits<double>::infinity(), sum = 0;
    int64_t element_count = 0;
    const window_axis *axes[] = {&pool.z_axis, &pool.y_axis, &pool.x_axis};
    for (int64_t i = 0; i < pool.z_axis.window_size; ++i)
      for (int64_t j = 0; j < pool.y_axis.window_size; ++j)
        for (int64_t k = 0; k < pool.x_axis.window_size; ++k) {
          // With step 3, a padding of 1 and dilation 2, element 1 of window 2 is at 2 * 3 - 1 + 1
          // * 2 = 7. Positions in the padding before the input are negative, hence the signed
          // types.
          const int64_t position[] = {d * axes[0]->step - axes[0]->padding_before + i * axes[0]->dilation,
                                      r * axes[1]->step - axes[1]->padding_before + j * axes[1]->dilation,
                                      c * axes[2]->step - axes[2]->padding_before + k * axes[2]->dilation};
          // Elements outside of the input are left out, neither taken as 0 nor counted.
          if (position[0] < 0 || position[0] >= axes[0]->in_size || position[1] < 0 ||
              position[1] >= axes[1]->in_size || position[2] < 0 || position[2] >= axes[2]->in_size)
            continue;
          const double x =
              in[image_offset +
                 (static_cast<size_t>(position[0]) * rows_per_plane + static_cast<size_t>(position[1])) * row_stride +
                 static_cast<size_t>(position[2])];
          // The strict comparison keeps the first of equal elements.
          if (x > maximum) maximum = x;
          sum += pool.reduction.uses_squares ? x * x : x;
          ++element_count;
        }
    if (!pool.reduction.is_sum) return maximum;
    // Without has_divisor, the divisor of the pool is ignored and the sum is divided by 1.
    switch (pool.reduction.has_divisor ? pool.divisor : pool_divisor::none) {
      case pool_divisor::window_size:
        // This counts the whole window, including its elements in the padding.
        element_count = pool.z_axis.window_size * pool.y_axis.window_size * pool.x_axis.window_size;
        break;
      // A window that lies entirely in the padding has a count of 0 here, and 0 / 0 gives NaN. The
      // next case divides by 1 instead and gives 0.
      case pool_divisor::taps_in_input: break;
      case pool_divisor::taps_in_input_or_one: element_count = std::max<int64_t>(1, element_count); break;
      case pool_divisor::none: element_count = 1;
    }
    sum /= static_cast<double>(element_count);
    // For squares, the root is taken after the division.
    return pool.reduction.uses_squares ? std::sqrt(sum) : sum;
  }
};

class pool_generator {
 public:
  explicit pool_generator(unsigned seed) : random_(seed) {}
  // Gives 1 to n inclusive, so n must be at least 1. Callers subtract 1 where 0 is wanted.
  int64_t up_to(int64_t n) { return 1 + static_cast<int64_t>(random_() % static_cast<uint64_t>(n)); }
  // The padding may be larger than the window, and the last windows may extend far past the input.
  window_axis axis(int64_t max_size) {
    // About one axis in six may have a window of up to 13, and one in eight has dilation 2.
    // Initializers in braces are evaluated from left to right, so a seed gives the same axes each
    // time.
    window_axis axis{.in_size = up_to(max_size), .window_size = up_to(up_to(6) == 1 ? 13 : 5), .step = up_to(4),
                     .dilation = up_to(8) == 1 ? 2 : 1};
    // Usually the padding is smaller than the window. In a quarter of the cases it is 0 to 5
    // whatever the window is.
    axis.padding_before = up_to(4) == 1 ? up_to(6) - 1 : up_to(axis.window_size) - 1;
    const int64_t after = up_to(4) == 1 ? up_to(6) - 1 : axis.padding_before;
    // An input of 10 with a padding of 1 on both sides, a span of 3 and step 2 has (12 - 3) / 2 +
    // 1 = 5 outputs. If the span is larger than the padded input, the quotient can be negative,
    // and the maximum keeps one output.
    axis.out_size =
        std::max<int64_t>(1, (axis.in_size + axis.padding_before + after - window_span(axis)) / axis.step + 1);
    return axis;
  }
  // Multiples of 0.01 from -10 to 10. They are finite, so NaNs in the results come only from empty
  // windows.
  float value() { return static_cast<float>(random_() % 2001) * 0.01f - 10; }

 private:
  std::mt19937 random_;
};

// Indices in `floating_types`.
struct type_pair {
  size_t in, out;
};
// The output index is 0 or 1, and `check_pooling` chooses its tolerance by it.
constexpr type_pair type_pairs[] = {{0, 0}, {1, 1}, {1, 0}, {2, 0}};

// Compares the results for several images with a reference, for each algorithm that supports the pool. Outputs are
// computed in one call, and in calls for some of the rows, as threads do. Rows have gaps after them. Elements between
// the outputs must not change.
void check_pooling(const pooling& pool, type_pair types, size_t row_gap, pool_generator& random,
                   const std::string& name, size_t images = 3) {
  const auto height = static_cast<size_t>(pool.y_axis.in_size),
             width = static_cast<size_t>(pool.x_axis.in_size) + row_gap, plane_size = height * width,
             image_size = static_cast<size_t>(pool.z_axis.in_size) * plane_size;
  std::vector<float> values(images * image_size);
  for (float& x : values) x = random.value();
  elements in(types.in, values);
  // The output buffer ends with the last element, so that sanitizers detect any access past the end.
  const size_t out_width = static_cast<size_t>(pool.x_axis.out_size) + row_gap,
               out_height = static_cast<size_t>(pool.y_axis.out_size), out_plane_size = out_height * out_width,
               out_image_size = static_cast<size_t>(pool.z_axis.out_size) * out_plane_size;
  // The outputs below are also filled with 7, so places in the gaps, which keep it here, show
  // whether a plan wrote there.
  std::vector<double> expected(images * out_image_size, 7);
  for (size_t index = 0; index < expected.size(); ++index) {
    const reference_pool reference{pool, in, height, width, index / out_image_size * image_size};
    // Splits the index into plane, row and column. With rows of 5 elements and a gap of 3, columns
    // 5 to 7 belong to the gap and are skipped below.
    const size_t i = index % out_image_size / out_plane_size, j = index % out_plane_size / out_width,
                 k = index % out_width;
    if (k < out_width - row_gap) expected[index] = reference.compute(int64_t(i), int64_t(j), int64_t(k));
  }
  for (size_t algorithm = 0; algorithm < pooling_plan::algorithm_count; ++algorithm) {
    const pooling_plan plan(pool, floating_types[types.in], floating_types[types.out],
                            {ptrdiff_t(plane_size), ptrdiff_t(width), 1, ptrdiff_t(image_size)},
                            {ptrdiff_t(out_plane_size), ptrdiff_t(out_width), 1, ptrdiff_t(out_image_size)}, algorithm);
    // A plan that can't use the requested algorithm reports another one, which is tested under its
    // own number.
    if (plan.chosen_algorithm() != algorithm) continue;
    // Seven rows are computed once as a whole and once as 0 to 3, 3 to 6 and 6 to 7. Windows of
    // neighbouring pieces can overlap, so each piece must read input rows beyond its own outputs.
    for (const size_t rows_per_call : {out_height, out_height / 3 + 1}) {
      elements out(types.out, std::vector<float>(images * out_image_size, 7));
      for (size_t row = 0; row < out_height; row += rows_per_call)
        plan.run(in.data(), out.data(), images, {row, std::min(out_height, row + rows_per_call)});
      for (size_t index = 0; index < expected.size(); ++index) {
        // NaNs and infinities need their own checks, because the difference of two equal
        // infinities is NaN and would fail any tolerance.
        if (std::isnan(expected[index]) && std::isnan(out[index])) continue;
        if (std::isinf(expected[index]) && out[index] == expected[index]) continue;
        ASSERT_NEAR(out[index], expected[index], (types.out ? 1e-3 : 1e-5) * (1 + std::abs(expected[index])))
            << name << ", way " << algorithm << " in pieces of " << rows_per_call << " rows, at " << index
            << ": window " << pool.x_axis.window_size << " step " << pool.x_axis.step << " before "
            << pool.x_axis.padding_before << " in " << pool.x_axis.in_size;
      }
    }
  }
}

// Random functions and types, with sizes around the limits of the algorithms. An algorithm that doesn't support a pool
// must reject it.
TEST(Pooling, EqualsPlainWindows) {
  pool_generator random(1);
  constexpr pool_reduction functions[] = {pool_reduction::maximum, pool_reduction::average, pool_reduction::l2,
                                         {.is_sum = true}, {.is_sum = true, .has_divisor = true, .uses_squares = true}};
  for (int round = 0; round < 4000; ++round) {
    // The inputs have no NaNs, so ignores_nans may change the algorithm but not the result.
    pooling pool{.reduction = functions[random.up_to(5) - 1], .divisor = static_cast<pool_divisor>(random.up_to(4) - 1),
                 .order = static_cast<pool_order>(random.up_to(2) - 1), .ignores_nans = round % 2 == 0};
    pool.x_axis = random.axis(70), pool.y_axis = random.axis(8);
    if (round % 5 == 0) pool.z_axis = random.axis(4);
    // Gives both axes the same window, step and padding; the dilation of each stays as it was.
    if (round % 3 == 1) {
      pool.y_axis.window_size = pool.x_axis.window_size, pool.y_axis.step = pool.x_axis.step,
      pool.y_axis.padding_before = pool.x_axis.padding_before;
      // The window size is left out on purpose of this count, so the last windows can miss the
      // input. With 8 rows, a padding of 1 and step 2 there are 10 / 2 + 1 = 6 outputs, and the
      // last window begins at 5 * 2 - 1 = 9.
      pool.y_axis.out_size = (pool.y_axis.in_size + 2 * pool.y_axis.padding_before) / pool.y_axis.step + 1;
    }
    // The commas make all these assignments depend on the condition. They leave a single output
    // per plane, whose window has as many rows as the input.
    if (round % 7 == 0)
      pool.x_axis.out_size = pool.y_axis.out_size = 1, pool.y_axis.window_size = pool.y_axis.in_size,
      pool.y_axis.padding_before = pool.x_axis.padding_before = 0;
    // Multiples of 21 are also multiples of 7, so these rounds already have one output, and now
    // the window is as wide as the input too.
    if (round % 21 == 0) pool.x_axis.window_size = pool.x_axis.in_size;
    // A type pair stays for four rounds, so each pair meets both even rounds, which have gaps of
    // 3, and odd rounds, which have none.
    check_pooling(pool, type_pairs[round / 4 % 4], round % 2 ? 0 : 3, random, "round " + std::to_string(round));
  }
}

// Windows are packed into a small buffer, so large images are processed in parts. Covers:
// - steps and windows that are larger than the buffer;
// - images that consist of padding only;
// - several images per buffer.
TEST(Pooling, EqualsPlainWindowsInParts) {
  pool_generator random(2);
  // One output per step, rounded up: an input of 300 with step 9 has 299 / 9 + 1 = 34. The input
  // must not be empty.
  const auto same_axis = [](int64_t in, int64_t window, int64_t step = 1) {
    return window_axis{.in_size = in,
                       .out_size = (in - 1) / step + 1,
                       .window_size = window,
                       .step = step,
                       .padding_before = window / 2};
  };
  constexpr pool_order by_columns = pool_order::column_by_column;
  for (const pool_reduction function : {pool_reduction::maximum, pool_reduction::average})
    for (const pooling& pool :
         {pooling{.y_axis = {.in_size = 0, .window_size = 2, .padding_before = 1},
                  .x_axis = {.in_size = 0, .window_size = 2, .padding_before = 1}},
          pooling{.y_axis = {.in_size = 5, .window_size = 2, .step = 1 << 30}, .x_axis = same_axis(9, 2, 3)},
          pooling{.y_axis = {.in_size = 300, .window_size = 300},
                  .x_axis = {.in_size = 302, .out_size = 2, .window_size = 300}},
          pooling{.x_axis = {.in_size = 20010, .out_size = 10, .window_size = 20001}},
          pooling{.x_axis = same_axis(70000, 101)}, pooling{.x_axis = same_axis(90000, 7, 3)},
          pooling{.y_axis = same_axis(300, 5), .x_axis = same_axis(300, 5)},
          pooling{
              .order = by_columns, .z_axis = same_axis(45, 3), .y_axis = same_axis(44, 3), .x_axis = same_axis(43, 3)},
          pooling{.order = by_columns,
                  .z_axis = same_axis(9, 3, 2),
                  .y_axis = same_axis(20, 3, 2),
                  .x_axis = same_axis(300, 3, 2)},
          pooling{.order = by_columns,
                  .z_axis = same_axis(5, 2, 2),
                  .y_axis = same_axis(75, 5, 3),
                  .x_axis = same_axis(300, 11, 9)}}) {
      pooling checked_pool = pool;
      // The divisor makes the case without any input strict: its average must be NaN, and its
      // maximum minus infinity.
      checked_pool.reduction = function, checked_pool.divisor = pool_divisor::taps_in_input;
      // Nine images instead of three, so that small ones can share a buffer.
      check_pooling(checked_pool, {0, 0}, 0, random, std::to_string(pool.x_axis.in_size) + " columns", 9);
    }
}

// A plain fp32 sum of so many equal elements has an error of 1 %.
TEST(Pooling, LargeWindowsAreExact) {
  constexpr int64_t size = 1100;
  const std::vector<float> in(size * size, 0.1f);
  for (const pool_reduction function : {pool_reduction::average, pool_reduction::l2}) {
    // Windows of 1099 by 1099 at two places along each axis overlap almost completely, and each
    // has 1,207,801 elements.
    const window_axis axis{.in_size = size, .out_size = 2, .window_size = size - 1};
    pooling pool;
    pool.y_axis = pool.x_axis = axis, pool.reduction = function, pool.divisor = pool_divisor::window_size;
    float out[4];
    const pooling_plan plan(pool, VELTDataTypeFloat32, VELTDataTypeFloat32, {0, size, 1, size * size}, {0, 2, 1, 4});
    plan.run(in.data(), out, 1, {0, 2});
    // The l2 result isn't divided although a divisor is set: it is the root of 1099 * 1099 * 0.01,
    // or 109.9. The average is 0.1.
    for (const float y : out) EXPECT_NEAR(y / (function.uses_squares ? 0.1f * axis.window_size : 0.1f), 1, 1e-3f);
  }
  // A single long column.
  pooling pool;
  pool.y_axis = {.in_size = size * size, .window_size = size * size}, pool.reduction = pool_reduction::l2;
  pool.order = pool_order::column_by_column, pool.divisor = pool_divisor::none;
  float norm = 0;
  // The row stride is 1, so the 1,210,000 values are read as one column. The norm is the root of
  // 12,100, which is 110.
  pooling_plan(pool, VELTDataTypeFloat32, VELTDataTypeFloat32, {0, 1, 1, size * size}, {0, 1, 1, 1})
      .run(in.data(), &norm, 1, {0, 1});
  EXPECT_NEAR(norm / (0.1f * size), 1, 1e-3f);
}

// Zeros are equal, so the maximum has the sign of the first one. Volumes are searched column by column, with the depth
// as the innermost dimension.
TEST(Pooling, TakesTheFirstOfEqualElements) {
  const window_axis two_elements{.in_size = 2, .window_size = 2};
  const pooling pool{
      .order = pool_order::column_by_column, .z_axis = two_elements, .y_axis = two_elements, .x_axis = two_elements};
  for (size_t first = 0; first < 8; ++first) {
    float volume[8], maximum = 7;
    // i counts in search order: depth first with stride 4, then rows with stride 2, then columns.
    // So i = 1 is at place 4, i = 2 at 2 and i = 4 at 1. Elements before `first` are -1, and the
    // later ones are +0.
    for (size_t i = 0; i < 8; ++i) volume[i % 2 * 4 + i / 2 % 2 * 2 + i / 4] = i < first ? -1.0f : 0.0f;
    // The only -0 is the first of the largest elements. A search that takes a later one returns
    // +0.
    volume[first % 2 * 4 + first / 2 % 2 * 2 + first / 4] = -0.0f;
    // Plans that fall back to another algorithm are run too, so the message names the one that was
    // chosen.
    for (size_t algorithm = 0; algorithm < pooling_plan::algorithm_count; ++algorithm) {
      const pooling_plan plan(pool, VELTDataTypeFloat32, VELTDataTypeFloat32, {4, 2, 1, 8}, {}, algorithm);
      plan.run(volume, &maximum);
      // -0 == 0 holds for floats, so only the bits show which zero was taken.
      EXPECT_TRUE(same_bits(maximum, -0.0f)) << "way " << plan.chosen_algorithm() << ", place " << first;
    }
  }
}

// The order is (a + b) + (c + d), even if the output covers only a few rows of the image.
TEST(Pooling, AddsFourNeighboursInPairs) {
  // 1 + 2^-24 rounds to 1 in fp32, so adding from left to right would give 1. In pairs, c + d is
  // 2^-23, which is just large enough to change the sum. Only the first row has ones, and only its
  // four windows are computed.
  std::vector<float> image(20 * 16, 0x1p-24f);
  for (size_t i = 0; i < 16; i += 4) image[i] = 1;
  const pooling pool{.reduction = {.is_sum = true},
                     .y_axis = {.in_size = 20},
                     .x_axis = {.in_size = 16, .out_size = 4, .window_size = 4, .step = 4}};
  float sums[4];
  pooling_plan(pool, VELTDataTypeFloat32, VELTDataTypeFloat32, {.row = 16}, {}).run(image.data(), sums);
  for (const float sum : sums) EXPECT_EQ(sum, 1 + 0x1p-23f);
}

// There are gaps between the windows, and the first ones begin in the padding. All builds must broadcast the value of
// each window to its elements, and must not change elements after the end of a row.
TEST(Pooling, RepeatsNumbersOfWindows) {
  constexpr int64_t row_stride = 23;
  // Row y is covered if (y + 1) % 3 < 2. Row 5 meets this but would belong to a third window,
  // which doesn't exist, so it must be treated as uncovered.
  const window_axis rows{.in_size = 6, .out_size = 2, .window_size = 2, .step = 3, .padding_before = 1},
      columns{.in_size = 20, .out_size = 6, .window_size = 3, .step = 4, .padding_before = 2};
  // The second block starts at window 4. With 16 floats per vector, this is the window of its
  // first column: (16 + 2) / 4 = 4.
  block_windows blocks[2] = {{{}, 0, 0}, {{}, 4, 0}};
  for (int64_t x = 0; x < 2 * floats_per_vector; ++x) {
    const int64_t position = x + columns.padding_before, k = x % floats_per_vector;
    block_windows& block = blocks[x / floats_per_vector];
    // Offsets are relative to the block's first window. Columns between windows get an offset as
    // well, and only the mask tells that they have no value.
    block.window_offsets[k] = static_cast<int32_t>(position / columns.step) - block.first_window;
    block.covered_mask |= uint32_t{position % columns.step < columns.window_size} << k;
  }
  // The 2 * 6 window values are followed by a vector of zeros. The values start at 1, so a covered
  // element can't be mistaken for an uncovered one.
  std::vector<float> window_values(12 + floats_per_vector);
  for (size_t i = 0; i < 12; ++i) window_values[i] = static_cast<float>(i + 1);
  for (const pool_gradient_kernels* kernels : test::get_runnable_tables(pool_gradient_table))
    for (const bool accumulates : {false, true}) {
      std::vector<float> plane(static_cast<size_t>(rows.in_size * row_stride), 100);
      kernels->broadcast_window_values(
          {window_values.data(), plane.data(), row_stride, rows, columns, blocks, accumulates});
      for (int64_t y = 0; y < rows.in_size; ++y)
        for (int64_t x = 0; x < row_stride; ++x) {
          const int64_t row = y + rows.padding_before, column = x + columns.padding_before;
          const bool is_covered = row % rows.step < rows.window_size && row / rows.step < rows.out_size &&
                                  column % columns.step < columns.window_size;
          // At y = 2, x = 4, the padded position is row 3, column 6. That is window 1 in both
          // directions, so the value is 1 * 6 + 1 + 1 = 8, or 108 when accumulating.
          const int64_t expected = is_covered ? row / rows.step * columns.out_size + column / columns.step + 1 : 0;
          // Uncovered elements inside the 20 columns become 0, or keep their 100 when
          // accumulating. The three elements after each row keep 100 in both cases.
          EXPECT_EQ(plane[size_t(y * row_stride + x)], x < columns.in_size ? expected + (accumulates ? 100 : 0) : 100)
              << y << ' ' << x;
        }
    }
}

}  // namespace
}  // namespace velt::test
