// Compares gradients of weights with naive loops that add the same products in the same order. There is such a loop for
// each algorithm. All bits must be equal.
#include "kernels/convolution/gradient/gradient_algorithms.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <vector>

namespace velt {
namespace {

// Every random shape and value comes from this one generator, so a check added in the middle
// changes the data of the checks after it.
std::mt19937 gradient_bits(7);
size_t random_below(size_t n) { return gradient_bits() % n; }

// The products of one weight, and the orders in which algorithms add them.
struct weight_sum {
  const convolution_shape& s;
  const float *x, *g;                    // of the input and the output channel in image 0
  size_t x_image_stride, g_image_stride;  // distance between images, in floats
  // Half-open ranges of the output rows and columns for which this tap reads inside the input.
  // Outputs beyond them meet padding and add nothing.
  size_t ky, kx, first_row, end_row, first_column, end_column;

  // output and input count channels across all groups, while row and column are the position of
  // the weight in its window. The shape is kept by reference and must outlive this object.
  weight_sum(const convolution_shape& shape, const float* images, const float* deltas, size_t output, size_t input,
             size_t row, size_t column)
      : s(shape), x(images + input * shape.input_plane_size()), g(deltas + output * shape.output_plane_size()),
        x_image_stride(shape.groups * shape.input_channels * shape.input_plane_size()),
        g_image_stride(shape.groups * shape.output_channels * shape.output_plane_size()), ky(row), kx(column) {
    find_output_range(shape.y_axis, ky, first_row, end_row);
    find_output_range(shape.x_axis, kx, first_column, end_column);
  }
  // Finds the outputs whose tap lies inside the input. With in_size 5, out_size 5, step 1, padding
  // 1 and dilation 1, tap 0 reads positions -1 to 3, which gives [1, 5), and tap 2 reads 1 to 5,
  // which gives [0, 4). If no output qualifies, both ends stay 0 and the sums are empty.
  static void find_output_range(const window_axis& axis, size_t tap, size_t& begin, size_t& end) {
    begin = end = 0;
    bool has_begin = false;
    for (int64_t o = 0; o < axis.out_size; ++o) {
      const int64_t position = o * axis.step - axis.padding_before + static_cast<int64_t>(tap) * axis.dilation;
      if (position < 0 || position >= axis.in_size) continue;
      if (!std::exchange(has_begin, true)) begin = static_cast<size_t>(o);
      end = static_cast<size_t>(o) + 1;
    }
  }
  // Multiplies the delta of an output pixel by the input pixel that the tap reads for it. Nothing
  // is checked here: outside the ranges found above, x would be read at a position beyond its
  // plane.
  float product_at(size_t image, size_t row, size_t column) const {
    const auto y = static_cast<int64_t>(row) * s.y_axis.step - s.y_axis.padding_before +
                   static_cast<int64_t>(ky) * s.y_axis.dilation,
               z = static_cast<int64_t>(column) * s.x_axis.step - s.x_axis.padding_before +
                   static_cast<int64_t>(kx) * s.x_axis.dilation;
    return g[image * g_image_stride + row * static_cast<size_t>(s.x_axis.out_size) + column] *
           x[image * x_image_stride + static_cast<size_t>(y * s.x_axis.in_size + z)];
  }
  // Takes a flat index into the output plane and bypasses the ranges. This holds only for windows
  // of one element with step 1 and no padding, where each output reads the pixel at its own
  // position.
  float point_product(size_t image, size_t i) const {
    return product_at(image, i / static_cast<size_t>(s.x_axis.out_size), i % static_cast<size_t>(s.x_axis.out_size));
  }
  // Float addition is not associative, so the grouping is part of the expected result. If hi holds
  // sums 4 to 7, the order is ((0 + 4) + (2 + 6)) + ((1 + 5) + (3 + 7)).
  static float add_halves(const float* lo, const float* hi) {
    return ((lo[0] + hi[0]) + (lo[2] + hi[2])) + ((lo[1] + hi[1]) + (lo[3] + hi[3]));
  }
  // Callers pass 2, 4 or 8 chains; another number would be added like 8. Swapping the operands of
  // one addition keeps the result, but moving a parenthesis can change its last bits.
  static float add_chains(size_t chains, const float* a) {
    return chains == 2   ? a[1] + a[0]
           : chains == 4 ? a[0] + (a[3] + (a[2] + a[1]))
                         : ((a[7] + a[3]) + (a[6] + a[2])) + ((a[5] + a[1]) + (a[4] + a[0]));
  }

  // Splits the columns by width: of 15, columns 0 to 7 go to the eight sums in lo and hi, 8 to 11
  // to lo again, and 12 to 14 are left over. For a single output, these steps alternate row by row
  // and the leftovers share one sum. Otherwise each step covers all rows before the next begins,
  // and each leftover column has its own sum.
  float sum_in_blocks(bool is_single_output) const {
    const size_t width = end_column - first_column, eights = width / 8 * 8, fours = width / 4 * 4;
    float lo[4] = {}, hi[4] = {}, tail[3] = {}, single_sum = 0;
    const auto add_eight_columns = [&](size_t y) {
      for (size_t m = 0; m < eights; m += 8)
        for (size_t n = 0; n < s.images; ++n)
          for (size_t i = 0; i < 4; ++i)
            lo[i] += product_at(n, y, first_column + m + i), hi[i] += product_at(n, y, first_column + m + 4 + i);
    };
    const auto add_four_columns = [&](size_t y) {
      for (size_t n = 0; fours > eights && n < s.images; ++n)
        for (size_t i = 0; i < 4; ++i) lo[i] += product_at(n, y, first_column + eights + i);
    };
    if (is_single_output) {
      for (size_t y = first_row; y < end_row; ++y) {
        add_eight_columns(y), add_four_columns(y);
        for (size_t k = fours; k < width; ++k)
          for (size_t n = 0; n < s.images; ++n) single_sum += product_at(n, y, first_column + k);
      }
      return single_sum + add_halves(lo, hi);
    }
    for (size_t y = first_row; y < end_row; ++y) add_eight_columns(y);
    for (size_t y = first_row; y < end_row; ++y) add_four_columns(y);
    for (size_t y = first_row; y < end_row; ++y)
      for (size_t n = 0; n < s.images; ++n)
        for (size_t k = fours; k < width; ++k) tail[k - fours] += product_at(n, y, first_column + k);
    return add_halves(lo, hi) + (tail[0] + (tail[1] + tail[2]));
  }

  // Column i of the range goes to chain i % chains, and the chains run on across rows and images.
  // Leftover columns start again at chain 0 in pieces of halving width. With 8 chains and 15
  // columns, 8 to 11 go to chains 0 to 3, 12 and 13 to chains 0 and 1, and 14 to chain 0.
  float sum_interleaved(size_t chains) const {
    float a[8] = {};
    const size_t count = end_column - first_column, full_width = count / chains * chains;
    for (size_t n = 0; n < s.images; ++n) {
      for (size_t y = first_row; y < end_row; ++y)
        for (size_t i = 0; i < full_width; ++i) a[i % chains] += product_at(n, y, first_column + i);
      size_t offset = full_width;
      // count & width is either width or 0, so an absent piece adds nothing and does not move
      // offset. A piece covers all rows before the next smaller one.
      for (size_t width = chains / 2; width >= 1; offset += count & width, width /= 2)
        for (size_t y = first_row; count & width && y < end_row; ++y)
          for (size_t p = 0; p < width; ++p) a[p] += product_at(n, y, first_column + offset + p);
    }
    return add_chains(chains, a);
  }

  // Treats the plane as one long row, so chains do not restart where a row ends. With 8 chains and
  // 15 points, 8 to 11 go to chains 0 to 3, but 12 to 14 all go to chain 0.
  float sum_interleaved_points(size_t chains) const {
    float a[8] = {};
    const size_t points = s.output_plane_size();
    for (size_t n = 0; n < s.images; ++n) {
      size_t i = 0;
      for (; chains == 8 && i + 8 <= points; i += 8)
        for (size_t r = 0; r < 8; ++r) a[r] += point_product(n, i + r);
      for (; i + 4 <= points; i += 4)
        for (size_t r = 0; r < 4; ++r) a[r % chains] += point_product(n, i + r);
      for (; i < points; ++i) a[0] += point_product(n, i);
    }
    return add_chains(chains, a);
  }

  // Of 15 points, the first 8 go to lo and hi. With four outputs the other 7 are added one by one.
  // Otherwise 8 to 11 go to lo, and only 3 remain for single_sum.
  float sum_points_in_blocks(bool has_four_outputs) const {
    float lo[4] = {}, hi[4] = {}, single_sum = 0;
    for (size_t n = 0; n < s.images; ++n) {
      size_t i = 0;
      for (; i + 8 <= s.output_plane_size(); i += 8)
        for (size_t k = 0; k < 4; ++k) lo[k] += point_product(n, i + k), hi[k] += point_product(n, i + 4 + k);
      if (!has_four_outputs && i + 4 <= s.output_plane_size()) {
        for (size_t k = 0; k < 4; ++k) lo[k] += point_product(n, i + k);
        i += 4;
      }
      for (; i < s.output_plane_size(); ++i) single_sum += point_product(n, i);
    }
    return add_halves(lo, hi) + single_sum;
  }

  // Each image is summed from 0 and only then added to the total. One sum carried through all
  // images would round differently.
  float sum_in_order() const {
    float total = 0;
    for (size_t n = 0; n < s.images; ++n) {
      float sum = 0;
      for (size_t y = first_row; y < end_row; ++y)
        for (size_t x = first_column; x < end_column; ++x) sum += product_at(n, y, x);
      total = sum + total;
    }
    return total;
  }

  // Spreads both rows and columns over eight sums, anew for each image. Of 53 x 60 products, 48 x
  // 56 go to the 64 sums in a, 48 x 4 to right, 5 x 56 to bottom, and the corner of 5 x 4 straight
  // into sum.
  float sum_large_plane() const {
    float total = 0;
    const size_t height = end_row - first_row, width = end_column - first_column, full_rows = height / 8 * 8,
                 full_columns = width / 8 * 8;
    for (size_t n = 0; n < s.images; ++n) {
      float a[8][8] = {}, right[8] = {}, bottom[8] = {}, v[8];
      for (size_t y = 0; y < full_rows; ++y)
        for (size_t i = 0; i < width; ++i)
          (i < full_columns ? a[y % 8][i % 8] : right[y % 8]) += product_at(n, first_row + y, first_column + i);
      for (size_t i = 0; i < 8; ++i)
        v[i] = ((a[6][i] + a[7][i]) + (a[4][i] + a[5][i])) + ((a[2][i] + a[3][i]) + (a[0][i] + a[1][i]));
      float sum = add_halves(v, v + 4) + (((right[6] + right[7]) + (right[5] + right[4])) +
                                          ((right[3] + right[2]) + (right[1] + right[0])));
      // sum already holds the folded full rows when the corner products are added to it, and
      // bottom joins last. Another order would round differently.
      for (size_t y = full_rows; y < height; ++y)
        for (size_t i = 0; i < width; ++i)
          (i < full_columns ? bottom[i % 8] : sum) += product_at(n, first_row + y, first_column + i);
      sum = sum + add_halves(bottom, bottom + 4);
      total = n ? sum + total : sum;
    }
    return total;
  }
};

// The 1 only fills out_size until the next statement sets it. before counts as padding on both
// sides: for 9 elements, a span of 3, step 2 and before 1, out_size is (9 + 2 - 3) / 2 + 1 = 5. A
// window longer than the padded input still gets one output.
window_axis make_axis(size_t in, int64_t window, int64_t step, int64_t dilation, int64_t before) {
  window_axis a{static_cast<int64_t>(in), 1, window, step, dilation, before};
  a.out_size = std::max<int64_t>(1, (a.in_size + 2 * before - window_span(a)) / step + 1);
  return a;
}

// Runs the kernel once on random data and compares each weight with the loop for its shape and
// channel. A failed ASSERT leaves only this function, so callers go on unless they test for fatal
// failures.
void check_gradient(const convolution_shape& shape) {
  std::vector<float> images(shape.images * shape.groups * shape.input_channels * shape.input_plane_size()),
      deltas(shape.images * shape.groups * shape.output_channels * shape.output_plane_size()),
      result(shape.groups * shape.output_channels * shape.input_channels * shape.tap_count());
  // Values run from -1 to 2000 / 997 - 1, about 1.006. Few of them are exact in binary, so a
  // changed order of additions tends to show in the last bits.
  for (std::vector<float>* values : {&images, &deltas})
    for (float& x : *values) x = static_cast<float>(random_below(2001)) / 997 - 1;
  ASSERT_EQ(compute_weight_gradient(shape, images.data(), deltas.data(), result.data()), 0);

  // These conditions must pick the order of additions that compute_weight_gradient uses for the
  // shape. If a threshold changes there, it has to change here as well.
  const bool is_large = shape.y_axis.step == 1 && shape.x_axis.step == 1 && shape.y_axis.out_size >= 52 &&
                        shape.x_axis.out_size >= 52,
             is_point = shape.tap_count() == 1 && shape.y_axis.step == 1 && shape.x_axis.step == 1 &&
                        !shape.y_axis.padding_before && !shape.x_axis.padding_before,
             is_copied =
                 !is_large && shape.y_axis.step == 1 && shape.x_axis.step == 1 &&
                 (is_point ? shape.output_channels >= 4 && shape.input_channels >= 8 && shape.output_plane_size() <= 195
                           : shape.input_channels >= 9);
  for (size_t k = 0, weight_index = 0; k < shape.groups * shape.output_channels; ++k) {
    // Outputs are taken in fours, then as a pair, then alone: of 7 outputs, 0 to 3 have group 4, 4
    // and 5 have 2, and 6 has 1.
    const size_t g = k / shape.output_channels, o = k % shape.output_channels,
                 group = o < shape.output_channels / 4 * 4 ? 4 : o < shape.output_channels / 2 * 2 ? 2 : 1;
    for (size_t c = 0; c < shape.input_channels; ++c)
      for (size_t tap = 0; tap < shape.tap_count(); ++tap, ++weight_index) {
        const weight_sum sum(shape, images.data(), deltas.data(), k, g * shape.input_channels + c,
                             tap / static_cast<size_t>(shape.x_axis.window_size),
                             tap % static_cast<size_t>(shape.x_axis.window_size));
        // Only whole blocks of eight inputs are copied: of 20 channels, 0 to 15 are and 16 to 19
        // are not.
        const bool is_channel_copied = is_copied && c < shape.input_channels / 8 * 8;
        // Groups of 4, 2 and 1 outputs have 2, 4 and 8 chains per output, which is eight sums for
        // each group. is_large comes before is_point because a window of one element can satisfy
        // both.
        const float expected = !shape.are_weights_packed ? sum.sum_in_order()
                               : is_large                ? sum.sum_large_plane()
                               : is_point                ? is_channel_copied ? sum.sum_interleaved_points(8 / group)
                                                                             : sum.sum_points_in_blocks(group == 4)
                                              : is_channel_copied ? sum.sum_interleaved(8 / group)
                                                         : sum.sum_in_blocks(group == 1);
        ASSERT_EQ(result[weight_index], expected)
            << k << " " << c << " " << tap << (is_channel_copied ? " copied" : "");
      }
  }
}

// With a single running sum over the pixels of all images, the error would be 0.2 %.
TEST(WeightGradient, ManyPixelsAreExact) {
  // These give 249 x 249 outputs in 33 images, or 2046033 pixels, and 30 x 30 in 2001 images, or
  // 1800900. Without padding, every tap sums all of them.
  const window_axis wide_axis = make_axis(500, 3, 2, 1, 0), narrow_axis = make_axis(32, 3, 1, 1, 0);
  for (const convolution_shape& shape :
       {convolution_shape{33, 1, 1, 1, wide_axis, wide_axis, 0}, {2001, 1, 2, 8, narrow_axis, narrow_axis, 0}}) {
    const std::vector<float> images(shape.images * shape.input_channels * shape.input_plane_size(), 0.1f),
        deltas(shape.images * shape.output_channels * shape.output_plane_size(), 1.0f);
    std::vector<float> result(shape.input_channels * shape.output_channels * shape.tap_count());
    ASSERT_EQ(compute_weight_gradient(shape, images.data(), deltas.data(), result.data()), 0);
    const auto pixels = static_cast<float>(shape.images * shape.output_plane_size());
    // Each product is 0.1, so the mean must be too. The tolerance is 0.05 % of it, a quarter of
    // the error of a single running sum.
    for (const float weight : result) EXPECT_NEAR(weight / pixels, 0.1f, 5e-5f);
  }
}

TEST(WeightGradient, EveryOrderEqualsItsLoops) {
  for (int i = 0; i < 200; ++i) {
    const bool is_point = i % 4 == 0;
    const auto random_axis = [&](size_t max_size) {
      const auto n = [](size_t count) { return static_cast<int64_t>(random_below(count)); };
      return is_point ? make_axis(1 + random_below(max_size), 1, 1, 1, 0)
                      : make_axis(1 + random_below(max_size), 1 + n(4), i % 3 ? 1 : 1 + n(3), 1 + n(2), n(3));
    };
    convolution_shape shape{1 + random_below(3), 1, 1 + random_below(20), 1 + random_below(7),
                            random_axis(9), random_axis(27), 1 + random_below(4)};
    shape.are_weights_packed = i % 5 != 0;
    SCOPED_TRACE(testing::Message() << shape.input_channels << " to " << shape.output_channels << ", "
                                    << shape.y_axis.in_size << " x " << shape.x_axis.in_size << " kernel "
                                    << shape.y_axis.window_size << " x " << shape.x_axis.window_size << " step "
                                    << shape.x_axis.step);
    ASSERT_NO_FATAL_FAILURE(check_gradient(shape));
  }
  // A window of 1 leaves 53 output rows and takes the sum for large planes. A window of 3 leaves
  // 51, just below the limit of 52.
  for (const int64_t window : {1, 3})
    check_gradient({2, 1, 2, 3, make_axis(53, window, 1, 1, 0), make_axis(62, window, 1, 1, window / 2), 0});
  // Small groups, several of which are summed in parallel lanes.
  for (const size_t size : {7, 30, 55})
    for (const int64_t step : {1, 2})
      for (const auto& [groups, inputs, outputs] : {std::array<size_t, 3>{35, 1, 1}, {9, 3, 5}, {9, 3, 6}, {64, 9, 1}})
        check_gradient({2, groups, inputs, outputs, make_axis(size, 3, step, 1, 1), make_axis(size, 3, step, 1, 0), 3});
  // When packed, the first two shapes use the sum for large planes. The last two cannot, because
  // one of their axes has step 2.
  for (const auto& [rows, columns] : {std::pair{make_axis(60, 5, 1, 1, 2), make_axis(67, 5, 1, 1, 2)},
                                      {make_axis(70, 3, 1, 2, 2), make_axis(56, 3, 1, 1, 1)},
                                      {make_axis(9, 4, 1, 1, 3), make_axis(90, 1, 2, 1, 0)},
                                      {make_axis(120, 1, 2, 1, 0), make_axis(60, 3, 1, 1, 1)}})
    for (const bool are_packed : {false, true}) {
      convolution_shape shape{3, 33, 1, 1, rows, columns, 2};
      shape.are_weights_packed = are_packed;
      check_gradient(shape);
    }
  // So many pixels that they are processed in several strips. The last one is shorter.
  for (const int64_t step : {1, 2})
    check_gradient({5, 1, 11, 7, make_axis(30 * static_cast<size_t>(step), 3, step, 1, 1),
                    make_axis(39 * static_cast<size_t>(step), 3, step, 1, 1), 3});
  // The same with 48 columns, for which packed images have padding between them.
  check_gradient({5, 1, 11, 7, make_axis(30, 3, 1, 1, 1), make_axis(48, 3, 1, 1, 1), 3});
  // The same for the last columns, in strips of eight rows.
  check_gradient({40, 1, 7, 4, make_axis(24, 3, 1, 1, 1), make_axis(29, 3, 1, 1, 1), 1});
  // Narrow images, whose strips have the columns of both passes.
  check_gradient({80, 1, 7, 7, make_axis(9, 3, 1, 1, 1), make_axis(8, 3, 1, 1, 1), 1});
  // Images that are split into strips: with few and many channels, with small groups, and depthwise.
  for (const auto& [groups, inputs, outputs] :
       {std::array<size_t, 3>{1, 2, 9}, {1, 3, 37}, {1, 14, 13}, {9, 2, 2}, {35, 1, 1}})
    check_gradient({2, groups, inputs, outputs, make_axis(139, 3, 1, 1, 1), make_axis(131, 3, 1, 1, 0), 3});
  // Few channels: images in ranges of rows, pointwise layers, and signals in chunks.
  for (const size_t outputs : {1, 3, 4}) {
    for (const int64_t step : {1, 2, 3})
      check_gradient({3, 1, 1, outputs, make_axis(301, 5, step, 1, 2),
                      make_axis(static_cast<size_t>(47 * step), 5, step, 1, 2), 2});
    // Comparing gradients does not show which algorithm ran, so the predicate is tested by itself.
    EXPECT_TRUE(is_plane_gradient_fast({32, 1, 3, outputs, make_axis(32, 3, 1, 1, 1), make_axis(32, 3, 1, 1, 1), 1}));
    for (const size_t step : {1, 2})                       // planes that map to the same cache sets
      check_gradient({3, 1, 1, outputs, make_axis(32 * step, 3, static_cast<int64_t>(step), 1, 1),
                      make_axis(32 * step, 3, static_cast<int64_t>(step), 1, 1), 2});
    check_gradient({2, 1, 2, outputs, make_axis(131, 3, 1, 2, 2), make_axis(203, 3, 1, 1, 1), 2});
    check_gradient({3, 2, 1, outputs, make_axis(19, 1, 1, 1, 0), make_axis(45, 1, 1, 1, 0), 2});
    for (const int64_t step : {1, 3}) {                    // signals, whose single row has no stride
      // The input has one row with padding above and below, so only the middle row of the window
      // ever meets it. The weights of the other two rows must be 0.
      const convolution_shape signal{2, 1, 2, outputs, make_axis(1, 3, 1, 1, 1), make_axis(20003, 5, step, 1, 2), 2};
      EXPECT_TRUE(is_plane_gradient_fast(signal));
      check_gradient(signal);
    }
    for (const size_t width : {1, 8})                      // contiguous rows
      check_gradient({1, 1, 2, outputs, make_axis(20003 / width, 5, 1, 1, 2), make_axis(width, 1, 1, 1, 0), 2});
  }
  // Many outputs of a single input, whose planes are copied.
  const convolution_shape single_input{3, 1, 1, 33, make_axis(32, 4, 2, 1, 1), make_axis(32, 4, 2, 1, 1), 1};
  EXPECT_TRUE(is_plane_gradient_fast(single_input));
  check_gradient(single_input);
  // So many images that the cached columns end between the last four.
  const convolution_shape many_images{1100, 1, 1, 7, make_axis(3, 3, 1, 1, 1), make_axis(11, 3, 1, 1, 1), 2};
  EXPECT_TRUE(is_plane_gradient_fast(many_images));
  check_gradient(many_images);
  // Images that need more memory than a thread's scratch buffer.
  check_gradient({1, 1, 1, 1, make_axis(400, 1, 1, 1, 0), make_axis(400, 1, 1, 1, 0), 1});
  // Windows of one element whose strides skip pixels, with either side in the lanes.
  for (const int64_t step : {1, 2})
    for (const auto& [inputs, outputs] : {std::pair<size_t, size_t>{70, 3}, {3, 64}})
      check_gradient({2, 1, inputs, outputs, make_axis(130, 1, 1, 1, 0),
                      make_axis(130 * static_cast<size_t>(step), 1, step, 1, 0), 1});
  // Windows that only cover padding, and last columns that do.
  check_gradient({1, 1, 1, 2, make_axis(56, 1, 1, 1, 3), make_axis(56, 1, 1, 1, 3), 1});
  // The two output columns read positions -2 and 1 of an input that is one column wide. No product
  // is left, so every weight must be 0.
  check_gradient({1, 4, 1, 3, make_axis(5, 1, 3, 1, 2), make_axis(1, 1, 3, 1, 2), 3});
}

}  // namespace
}  // namespace velt
