// Gradients of weights against loops that add the same products in the same order, written out for each way in which
// pixels are shared out: no bit may differ.
#include "kernels/convolution/gradient/gradient_ways.h"

#include <gtest/gtest.h>

#include <array>
#include <random>
#include <vector>

namespace velt {
namespace {

std::mt19937 gradient_bits(7);
size_t any_below(size_t n) { return gradient_bits() % n; }

// The products of one weight, and how they are added.
struct weight_sum {
  const convolution_shape& s;
  const float *x, *g;                    // of the input and the output channel in image 0
  size_t x_image, g_image;               // floats from one image to the next
  size_t ky, kx, first_row, end_row, first, end;

  weight_sum(const convolution_shape& shape, const float* images, const float* deltas, size_t output, size_t input,
             size_t row, size_t column)
      : s(shape), x(images + input * shape.in_plane()), g(deltas + output * shape.out_plane()),
        x_image(shape.groups * shape.inputs * shape.in_plane()),
        g_image(shape.groups * shape.outputs * shape.out_plane()), ky(row), kx(column) {
    bound(shape.rows, ky, first_row, end_row);
    bound(shape.columns, kx, first, end);
  }
  static void bound(const window_axis& axis, size_t place, size_t& from, size_t& to) {
    from = to = 0;
    bool found = false;
    for (int64_t o = 0; o < axis.out; ++o) {
      const int64_t at = o * axis.step - axis.before + static_cast<int64_t>(place) * axis.dilation;
      if (at < 0 || at >= axis.in) continue;
      if (!std::exchange(found, true)) from = static_cast<size_t>(o);
      to = static_cast<size_t>(o) + 1;
    }
  }
  float at(size_t image, size_t row, size_t column) const {
    const auto y = static_cast<int64_t>(row) * s.rows.step - s.rows.before + static_cast<int64_t>(ky) * s.rows.dilation,
               z = static_cast<int64_t>(column) * s.columns.step - s.columns.before +
                   static_cast<int64_t>(kx) * s.columns.dilation;
    return g[image * g_image + row * static_cast<size_t>(s.columns.out) + column] *
           x[image * x_image + static_cast<size_t>(y * s.columns.in + z)];
  }
  float point(size_t image, size_t i) const {
    return at(image, i / static_cast<size_t>(s.columns.out), i % static_cast<size_t>(s.columns.out));
  }
  static float halves(const float* lo, const float* hi) {
    return ((lo[0] + hi[0]) + (lo[2] + hi[2])) + ((lo[1] + hi[1]) + (lo[3] + hi[3]));
  }
  static float join(size_t chains, const float* a) {
    return chains == 2   ? a[1] + a[0]
           : chains == 4 ? a[0] + (a[3] + (a[2] + a[1]))
                         : ((a[7] + a[3]) + (a[6] + a[2])) + ((a[5] + a[1]) + (a[4] + a[0]));
  }

  float blocks(bool is_single) const {
    const size_t count = end - first, eights = count / 8 * 8, fours = count / 4 * 4;
    float lo[4] = {}, hi[4] = {}, last[3] = {}, single = 0;
    const auto add_eights = [&](size_t y) {
      for (size_t m = 0; m < eights; m += 8)
        for (size_t n = 0; n < s.images; ++n)
          for (size_t i = 0; i < 4; ++i) lo[i] += at(n, y, first + m + i), hi[i] += at(n, y, first + m + 4 + i);
    };
    const auto add_four = [&](size_t y) {
      for (size_t n = 0; fours > eights && n < s.images; ++n)
        for (size_t i = 0; i < 4; ++i) lo[i] += at(n, y, first + eights + i);
    };
    if (is_single) {
      for (size_t y = first_row; y < end_row; ++y) {
        add_eights(y), add_four(y);
        for (size_t k = fours; k < count; ++k)
          for (size_t n = 0; n < s.images; ++n) single += at(n, y, first + k);
      }
      return single + halves(lo, hi);
    }
    for (size_t y = first_row; y < end_row; ++y) add_eights(y);
    for (size_t y = first_row; y < end_row; ++y) add_four(y);
    for (size_t y = first_row; y < end_row; ++y)
      for (size_t n = 0; n < s.images; ++n)
        for (size_t k = fours; k < count; ++k) last[k - fours] += at(n, y, first + k);
    return halves(lo, hi) + (last[0] + (last[1] + last[2]));
  }

  float interleaved(size_t chains) const {
    float a[8] = {};
    const size_t count = end - first, whole = count / chains * chains;
    for (size_t n = 0; n < s.images; ++n) {
      for (size_t y = first_row; y < end_row; ++y)
        for (size_t i = 0; i < whole; ++i) a[i % chains] += at(n, y, first + i);
      size_t next = whole;
      for (size_t width = chains / 2; width >= 1; next += count & width, width /= 2)
        for (size_t y = first_row; count & width && y < end_row; ++y)
          for (size_t p = 0; p < width; ++p) a[p] += at(n, y, first + next + p);
    }
    return join(chains, a);
  }

  float interleaved_points(size_t chains) const {
    float a[8] = {};
    const size_t points = s.out_plane();
    for (size_t n = 0; n < s.images; ++n) {
      size_t i = 0;
      for (; chains == 8 && i + 8 <= points; i += 8)
        for (size_t r = 0; r < 8; ++r) a[r] += point(n, i + r);
      for (; i + 4 <= points; i += 4)
        for (size_t r = 0; r < 4; ++r) a[r % chains] += point(n, i + r);
      for (; i < points; ++i) a[0] += point(n, i);
    }
    return join(chains, a);
  }

  float points_in_blocks(bool in_fours) const {
    float lo[4] = {}, hi[4] = {}, single = 0;
    for (size_t n = 0; n < s.images; ++n) {
      size_t i = 0;
      for (; i + 8 <= s.out_plane(); i += 8)
        for (size_t k = 0; k < 4; ++k) lo[k] += point(n, i + k), hi[k] += point(n, i + 4 + k);
      if (!in_fours && i + 4 <= s.out_plane()) {
        for (size_t k = 0; k < 4; ++k) lo[k] += point(n, i + k);
        i += 4;
      }
      for (; i < s.out_plane(); ++i) single += point(n, i);
    }
    return halves(lo, hi) + single;
  }

  float one_by_one() const {
    float total = 0;
    for (size_t n = 0; n < s.images; ++n) {
      float sum = 0;
      for (size_t y = first_row; y < end_row; ++y)
        for (size_t x = first; x < end; ++x) sum += at(n, y, x);
      total = sum + total;
    }
    return total;
  }

  float large() const {
    float total = 0;
    const size_t height = end_row - first_row, width = end - first, low = height / 8 * 8, left = width / 8 * 8;
    for (size_t n = 0; n < s.images; ++n) {
      float a[8][8] = {}, right[8] = {}, bottom[8] = {}, v[8];
      for (size_t y = 0; y < low; ++y)
        for (size_t i = 0; i < width; ++i)
          (i < left ? a[y % 8][i % 8] : right[y % 8]) += at(n, first_row + y, first + i);
      for (size_t i = 0; i < 8; ++i)
        v[i] = ((a[6][i] + a[7][i]) + (a[4][i] + a[5][i])) + ((a[2][i] + a[3][i]) + (a[0][i] + a[1][i]));
      float sum = halves(v, v + 4) + (((right[6] + right[7]) + (right[5] + right[4])) +
                                      ((right[3] + right[2]) + (right[1] + right[0])));
      for (size_t y = low; y < height; ++y)
        for (size_t i = 0; i < width; ++i)
          (i < left ? bottom[i % 8] : sum) += at(n, first_row + y, first + i);
      sum = sum + halves(bottom, bottom + 4);
      total = n ? sum + total : sum;
    }
    return total;
  }
};

window_axis axis(size_t in, int64_t window, int64_t step, int64_t dilation, int64_t before) {
  window_axis a{static_cast<int64_t>(in), 1, window, step, dilation, before};
  a.out = std::max<int64_t>(1, (a.in + 2 * before - window_span(a)) / step + 1);
  return a;
}

void check(const convolution_shape& shape) {
  std::vector<float> images(shape.images * shape.groups * shape.inputs * shape.in_plane()),
      deltas(shape.images * shape.groups * shape.outputs * shape.out_plane()),
      result(shape.groups * shape.outputs * shape.inputs * shape.taps());
  for (std::vector<float>* each : {&images, &deltas})
    for (float& x : *each) x = static_cast<float>(any_below(2001)) / 997 - 1;
  ASSERT_EQ(gather_weight_gradient(shape, images.data(), deltas.data(), result.data()), 0);

  const bool is_large =
                 shape.rows.step == 1 && shape.columns.step == 1 && shape.rows.out >= 52 && shape.columns.out >= 52,
             is_point = shape.taps() == 1 && shape.rows.step == 1 && shape.columns.step == 1 && !shape.rows.before &&
                        !shape.columns.before,
             is_copied =
                 !is_large && shape.rows.step == 1 && shape.columns.step == 1 &&
                 (is_point ? shape.outputs >= 4 && shape.inputs >= 8 && shape.out_plane() <= 195 : shape.inputs >= 9);
  for (size_t k = 0, next = 0; k < shape.groups * shape.outputs; ++k) {
    const size_t g = k / shape.outputs, o = k % shape.outputs,
                 group = o < shape.outputs / 4 * 4 ? 4 : o < shape.outputs / 2 * 2 ? 2 : 1;
    for (size_t c = 0; c < shape.inputs; ++c)
      for (size_t tap = 0; tap < shape.taps(); ++tap, ++next) {
        const weight_sum sum(shape, images.data(), deltas.data(), k, g * shape.inputs + c,
                             tap / static_cast<size_t>(shape.columns.window),
                             tap % static_cast<size_t>(shape.columns.window));
        const bool copied = is_copied && c < shape.inputs / 8 * 8;
        const float expected = !shape.are_weights_packed ? sum.one_by_one()
                               : is_large                ? sum.large()
                               : is_point
                                   ? copied ? sum.interleaved_points(8 / group) : sum.points_in_blocks(group == 4)
                               : copied ? sum.interleaved(8 / group)
                                        : sum.blocks(group == 1);
        ASSERT_EQ(result[next], expected) << k << " " << c << " " << tap << (copied ? " copied" : "");
      }
  }
}

// Chains over the pixels of all images would be off by two thousandths.
TEST(WeightGradient, ManyPixelsAreExact) {
  const window_axis wide = axis(500, 3, 2, 1, 0), narrow = axis(32, 3, 1, 1, 0);
  for (const convolution_shape& shape :
       {convolution_shape{33, 1, 1, 1, wide, wide, 0}, {2001, 1, 2, 8, narrow, narrow, 0}}) {
    const std::vector<float> images(shape.images * shape.inputs * shape.in_plane(), 0.1f),
        deltas(shape.images * shape.outputs * shape.out_plane(), 1.0f);
    std::vector<float> result(shape.inputs * shape.outputs * shape.taps());
    ASSERT_EQ(gather_weight_gradient(shape, images.data(), deltas.data(), result.data()), 0);
    const auto pixels = static_cast<float>(shape.images * shape.out_plane());
    for (const float weight : result) EXPECT_NEAR(weight / pixels, 0.1f, 5e-5f);
  }
}

TEST(WeightGradient, EveryOrderEqualsItsLoops) {
  for (int i = 0; i < 200; ++i) {
    const bool is_point = i % 4 == 0;
    const auto any = [&](size_t most) {
      const auto n = [](size_t count) { return static_cast<int64_t>(any_below(count)); };
      return is_point ? axis(1 + any_below(most), 1, 1, 1, 0)
                      : axis(1 + any_below(most), 1 + n(4), i % 3 ? 1 : 1 + n(3), 1 + n(2), n(3));
    };
    convolution_shape shape{1 + any_below(3), 1,      1 + any_below(20), 1 + any_below(7),
                            any(9),           any(27), 1 + any_below(4)};
    shape.are_weights_packed = i % 5 != 0;
    SCOPED_TRACE(testing::Message() << shape.inputs << " to " << shape.outputs << ", " << shape.rows.in << " x "
                                    << shape.columns.in << " kernel " << shape.rows.window << " x "
                                    << shape.columns.window << " step " << shape.columns.step);
    ASSERT_NO_FATAL_FAILURE(check(shape));
  }
  for (const int64_t window : {1, 3})
    check({2, 1, 2, 3, axis(53, window, 1, 1, 0), axis(62, window, 1, 1, window / 2), 0});
  // Small groups, which are summed side by side.
  for (const size_t size : {7, 30, 55})
    for (const int64_t step : {1, 2})
      for (const auto& [groups, inputs, outputs] : {std::array<size_t, 3>{35, 1, 1}, {9, 3, 5}, {9, 3, 6}, {64, 9, 1}})
        check({2, groups, inputs, outputs, axis(size, 3, step, 1, 1), axis(size, 3, step, 1, 0), 3});
  for (const auto& [rows, columns] :
       {std::pair{axis(60, 5, 1, 1, 2), axis(67, 5, 1, 1, 2)}, {axis(70, 3, 1, 2, 2), axis(56, 3, 1, 1, 1)},
        {axis(9, 4, 1, 1, 3), axis(90, 1, 2, 1, 0)}, {axis(120, 1, 2, 1, 0), axis(60, 3, 1, 1, 1)}})
    for (const bool are_packed : {false, true}) {
      convolution_shape shape{3, 33, 1, 1, rows, columns, 2};
      shape.are_weights_packed = are_packed;
      check(shape);
    }
  // So many pixels that they are taken in several strips, the last of them shorter.
  for (const int64_t step : {1, 2})
    check({5, 1, 11, 7, axis(30 * static_cast<size_t>(step), 3, step, 1, 1),
           axis(39 * static_cast<size_t>(step), 3, step, 1, 1), 3});
  // The same for last columns, in strips of eight rows.
  check({40, 1, 7, 4, axis(24, 3, 1, 1, 1), axis(29, 3, 1, 1, 1), 1});
  // Images that are cut into strips, with few and many channels, with small groups, and with one channel to each.
  for (const auto& [groups, inputs, outputs] :
       {std::array<size_t, 3>{1, 2, 9}, {1, 3, 37}, {1, 14, 13}, {9, 2, 2}, {35, 1, 1}})
    check({2, groups, inputs, outputs, axis(139, 3, 1, 1, 1), axis(131, 3, 1, 1, 0), 3});
  // Few channels: images that are taken some rows at a time, points, and signals that are taken in pieces.
  for (const size_t outputs : {1, 3, 4}) {
    for (const int64_t step : {1, 2, 3})
      check({3, 1, 1, outputs, axis(301, 5, step, 1, 2), axis(static_cast<size_t>(47 * step), 5, step, 1, 2), 2});
    EXPECT_TRUE(reads_planes({32, 1, 3, outputs, axis(32, 3, 1, 1, 1), axis(32, 3, 1, 1, 1), 1}));
    for (const size_t step : {1, 2})                       // planes that would share their places in the cache
      check({3, 1, 1, outputs, axis(32 * step, 3, static_cast<int64_t>(step), 1, 1),
             axis(32 * step, 3, static_cast<int64_t>(step), 1, 1), 2});
    check({2, 1, 2, outputs, axis(131, 3, 1, 2, 2), axis(203, 3, 1, 1, 1), 2});
    check({3, 2, 1, outputs, axis(19, 1, 1, 1, 0), axis(45, 1, 1, 1, 0), 2});
    for (const int64_t step : {1, 3}) {                    // signals, whose single row has no steps
      const convolution_shape signal{2, 1, 2, outputs, axis(1, 3, 1, 1, 1), axis(20003, 5, step, 1, 2), 2};
      EXPECT_TRUE(reads_planes(signal));
      check(signal);
    }
    for (const size_t width : {1, 8})                      // rows that follow each other
      check({1, 1, 2, outputs, axis(20003 / width, 5, 1, 1, 2), axis(width, 1, 1, 1, 0), 2});
  }
  // Images that take more memory than a thread keeps.
  check({1, 1, 1, 1, axis(400, 1, 1, 1, 0), axis(400, 1, 1, 1, 0), 1});
  // Windows of one element, whose steps leave pixels out, with either side in the lanes.
  for (const int64_t step : {1, 2})
    for (const auto& [inputs, outputs] : {std::pair<size_t, size_t>{70, 3}, {3, 64}})
      check({2, 1, inputs, outputs, axis(130, 1, 1, 1, 0), axis(130 * static_cast<size_t>(step), 1, step, 1, 0), 1});
  // Windows that all lie in the border, and last columns that do.
  check({1, 1, 1, 2, axis(56, 1, 1, 1, 3), axis(56, 1, 1, 1, 3), 1});
  check({1, 4, 1, 3, axis(5, 1, 3, 1, 2), axis(1, 1, 3, 1, 2), 3});
}

}  // namespace
}  // namespace velt
