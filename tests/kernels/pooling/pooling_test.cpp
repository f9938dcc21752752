#include "kernels/pooling/pooling.h"
#include "tests/support/each_build.h"
#include "tests/support/elements.h"

#include <gtest/gtest.h>

#include <random>

namespace velt::test {
namespace {

// The window of one output, element by element in the stated order.
struct plain_pool {
  const pooling& pool;
  elements& in;
  size_t height, width;                                // of the memory behind a plane
  size_t first = 0;                                    // element of the image

  double at(int64_t d, int64_t r, int64_t c) const {
    double best = -std::numeric_limits<double>::infinity(), sum = 0;
    int64_t inside = 0;
    const window_axis *axes[] = {&pool.depth, &pool.rows, &pool.columns};
    for (int64_t i = 0; i < pool.depth.window; ++i)
      for (int64_t j = 0; j < pool.rows.window; ++j)
        for (int64_t k = 0; k < pool.columns.window; ++k) {
          const int64_t place[] = {d * axes[0]->step - axes[0]->before + i * axes[0]->dilation,
                                   r * axes[1]->step - axes[1]->before + j * axes[1]->dilation,
                                   c * axes[2]->step - axes[2]->before + k * axes[2]->dilation};
          if (place[0] < 0 || place[0] >= axes[0]->in || place[1] < 0 || place[1] >= axes[1]->in || place[2] < 0 ||
              place[2] >= axes[2]->in)
            continue;
          const double x = in[first + (static_cast<size_t>(place[0]) * height + static_cast<size_t>(place[1])) * width +
                              static_cast<size_t>(place[2])];
          if (x > best) best = x;
          sum += pool.function.squares ? x * x : x;
          ++inside;
        }
    if (!pool.function.adds) return best;
    switch (pool.function.divides ? pool.divisor : pool_divisor::none) {
      case pool_divisor::window: inside = pool.depth.window * pool.rows.window * pool.columns.window; break;
      case pool_divisor::inside: break;
      case pool_divisor::inside_or_one: inside = std::max<int64_t>(1, inside); break;
      case pool_divisor::none: inside = 1;
    }
    sum /= static_cast<double>(inside);
    return pool.function.squares ? std::sqrt(sum) : sum;
  }
};

class shapes {
 public:
  explicit shapes(unsigned seed) : random_(seed) {}
  int64_t upto(int64_t n) { return 1 + static_cast<int64_t>(random_() % static_cast<uint64_t>(n)); }
  // Pads may be wider than the window, and the last windows may reach far behind the input.
  window_axis axis(int64_t longest) {
    window_axis axis{
        .in = upto(longest), .window = upto(upto(6) == 1 ? 13 : 5), .step = upto(4), .dilation = upto(8) == 1 ? 2 : 1};
    axis.before = upto(4) == 1 ? upto(6) - 1 : upto(axis.window) - 1;
    const int64_t after = upto(4) == 1 ? upto(6) - 1 : axis.before;
    axis.out = std::max<int64_t>(1, (axis.in + axis.before + after - window_span(axis)) / axis.step + 1);
    return axis;
  }
  float number() { return static_cast<float>(random_() % 2001) * 0.01f - 10; }

 private:
  std::mt19937 random_;
};

// Places of the types in `floating_types`.
struct pool_pair {
  size_t from, to;
};
constexpr pool_pair pool_pairs[] = {{0, 0}, {1, 1}, {1, 0}, {2, 0}};

// Several images against plain windows, in every way that takes them: whole, and as pieces of some rows, which threads
// share. Lines have a gap behind them. No element beside the outputs changes.
void expect_plain_windows(const pooling& pool, pool_pair types, size_t gap, shapes& random, const std::string& name,
                          size_t images = 3) {
  const auto height = static_cast<size_t>(pool.rows.in), width = static_cast<size_t>(pool.columns.in) + gap,
             plane = height * width, image = static_cast<size_t>(pool.depth.in) * plane;
  std::vector<float> values(images * image);
  for (float& x : values) x = random.number();
  elements in(types.from, values);
  // Memory that ends with the last element, for the sanitizers.
  const size_t out_width = static_cast<size_t>(pool.columns.out) + gap, out_height = static_cast<size_t>(pool.rows.out),
               out_plane = out_height * out_width, out_image = static_cast<size_t>(pool.depth.out) * out_plane;
  std::vector<double> wanted(images * out_image, 7);
  for (size_t at = 0; at < wanted.size(); ++at) {
    const plain_pool plain{pool, in, height, width, at / out_image * image};
    const size_t i = at % out_image / out_plane, j = at % out_plane / out_width, k = at % out_width;
    if (k < out_width - gap) wanted[at] = plain.at(int64_t(i), int64_t(j), int64_t(k));
  }
  for (size_t way = 0; way < pool_planes::way_count; ++way) {
    const pool_planes planes(pool, floating_types[types.from], floating_types[types.to],
                             {ptrdiff_t(plane), ptrdiff_t(width), 1, ptrdiff_t(image)},
                             {ptrdiff_t(out_plane), ptrdiff_t(out_width), 1, ptrdiff_t(out_image)}, way);
    if (planes.way_taken() != way) continue;
    for (const size_t piece : {out_height, out_height / 3 + 1}) {
      elements out(types.to, std::vector<float>(images * out_image, 7));
      for (size_t row = 0; row < out_height; row += piece)
        planes.run(in.data(), out.data(), images, {row, std::min(out_height, row + piece)});
      for (size_t at = 0; at < wanted.size(); ++at) {
        if (std::isnan(wanted[at]) && std::isnan(out[at])) continue;
        if (std::isinf(wanted[at]) && out[at] == wanted[at]) continue;
        ASSERT_NEAR(out[at], wanted[at], (types.to ? 1e-3 : 1e-5) * (1 + std::abs(wanted[at])))
            << name << ", way " << way << " in pieces of " << piece << " rows, at " << at << ": window "
            << pool.columns.window << " step " << pool.columns.step << " before " << pool.columns.before << " in "
            << pool.columns.in;
      }
    }
  }
}

// All ways, functions and types, at sizes around the limits of each way. A way computes what a function says, or
// doesn't take it.
TEST(Pooling, EqualsPlainWindows) {
  shapes random(1);
  constexpr pool_function functions[] = {pool_function::maximum, pool_function::average, pool_function::l2,
                                         {.adds = true}, {.adds = true, .divides = true, .squares = true}};
  for (int round = 0; round < 4000; ++round) {
    pooling pool{.function = functions[random.upto(5) - 1],
                 .divisor = static_cast<pool_divisor>(random.upto(4) - 1),
                 .order = static_cast<pool_order>(random.upto(2) - 1),
                 .leaves_out_nans = round % 2 == 0};
    pool.columns = random.axis(70), pool.rows = random.axis(8);
    if (round % 5 == 0) pool.depth = random.axis(4);
    if (round % 3 == 1) {
      pool.rows.window = pool.columns.window, pool.rows.step = pool.columns.step,
      pool.rows.before = pool.columns.before;
      pool.rows.out = (pool.rows.in + 2 * pool.rows.before) / pool.rows.step + 1;
    }
    if (round % 7 == 0)
      pool.columns.out = pool.rows.out = 1, pool.rows.window = pool.rows.in, pool.rows.before = pool.columns.before = 0;
    if (round % 21 == 0) pool.columns.window = pool.columns.in;
    expect_plain_windows(pool, pool_pairs[round / 4 % 4], round % 2 ? 0 : 3, random, "round " + std::to_string(round));
  }
}

// Threads lay out windows in a small memory: long lines, tall images and deep ones go through it in parts. Steps may be
// larger than any memory, and so may windows be. An image may be empty beside its padding. Some images take turns.
TEST(Pooling, EqualsPlainWindowsInParts) {
  shapes random(2);
  const auto same = [](int64_t in, int64_t window, int64_t step = 1) {
    return window_axis{.in = in, .out = (in - 1) / step + 1, .window = window, .step = step, .before = window / 2};
  };
  constexpr pool_order by_columns = pool_order::columns;
  for (const pool_function function : {pool_function::maximum, pool_function::average})
    for (const pooling& pool :
         {pooling{.rows = {.in = 0, .window = 2, .before = 1}, .columns = {.in = 0, .window = 2, .before = 1}},
          pooling{.rows = {.in = 5, .window = 2, .step = 1 << 30}, .columns = same(9, 2, 3)},
          pooling{.rows = {.in = 300, .window = 300}, .columns = {.in = 302, .out = 2, .window = 300}},
          pooling{.columns = {.in = 20010, .out = 10, .window = 20001}},
          pooling{.columns = same(70000, 101)}, pooling{.columns = same(90000, 7, 3)},
          pooling{.rows = same(300, 5), .columns = same(300, 5)},
          pooling{.order = by_columns, .depth = same(45, 3), .rows = same(44, 3), .columns = same(43, 3)},
          pooling{.order = by_columns, .depth = same(9, 3, 2), .rows = same(20, 3, 2), .columns = same(300, 3, 2)},
          pooling{.order = by_columns, .depth = same(5, 2, 2), .rows = same(75, 5, 3), .columns = same(300, 11, 9)}}) {
      pooling of = pool;
      of.function = function, of.divisor = pool_divisor::inside;
      expect_plain_windows(of, {0, 0}, 0, random, std::to_string(pool.columns.in) + " columns", 9);
    }
}

// A running fp32 sum of so many equal elements is off by a hundredth.
TEST(Pooling, LargeWindowsAreExact) {
  constexpr int64_t size = 1100;
  const std::vector<float> in(size * size, 0.1f);
  for (const pool_function function : {pool_function::average, pool_function::l2}) {
    const window_axis axis{.in = size, .out = 2, .window = size - 1};
    pooling pool;
    pool.rows = pool.columns = axis, pool.function = function, pool.divisor = pool_divisor::window;
    float out[4];
    const pool_planes planes(pool, VELTDataTypeFloat32, VELTDataTypeFloat32, {0, size, 1, size * size}, {0, 2, 1, 4});
    planes.run(in.data(), out, 1, {0, 2});
    for (const float y : out) EXPECT_NEAR(y / (function.squares ? 0.1f * axis.window : 0.1f), 1, 1e-3f);
  }
  // Few columns, but very long ones.
  pooling pool;
  pool.rows = {.in = size * size, .window = size * size}, pool.function = pool_function::l2;
  pool.order = pool_order::columns, pool.divisor = pool_divisor::none;
  float norm = 0;
  pool_planes(pool, VELTDataTypeFloat32, VELTDataTypeFloat32, {0, 1, 1, size * size}, {0, 1, 1, 1})
      .run(in.data(), &norm, 1, {0, 1});
  EXPECT_NEAR(norm / (0.1f * size), 1, 1e-3f);
}

// Zeros are equal, and the first one tells the sign: volumes are seen column by column, innermost through the depth.
TEST(Pooling, TakesTheFirstOfEqualElements) {
  const window_axis two{.in = 2, .window = 2};
  const pooling pool{.order = pool_order::columns, .depth = two, .rows = two, .columns = two};
  for (size_t first = 0; first < 8; ++first) {
    float volume[8], most = 7;
    for (size_t i = 0; i < 8; ++i) volume[i % 2 * 4 + i / 2 % 2 * 2 + i / 4] = i < first ? -1.0f : 0.0f;
    volume[first % 2 * 4 + first / 2 % 2 * 2 + first / 4] = -0.0f;
    for (size_t way = 0; way < pool_planes::way_count; ++way) {
      const pool_planes planes(pool, VELTDataTypeFloat32, VELTDataTypeFloat32, {4, 2, 1, 8}, {}, way);
      planes.run(volume, &most);
      EXPECT_TRUE(same_bits(most, -0.0f)) << "way " << planes.way_taken() << ", place " << first;
    }
  }
}

// Also where the outputs leave most of the image out.
TEST(Pooling, AddsFourNeighboursInPairs) {
  std::vector<float> image(20 * 16, 0x1p-24f);
  for (size_t i = 0; i < 16; i += 4) image[i] = 1;
  const pooling pool{
      .function = {.adds = true}, .rows = {.in = 20}, .columns = {.in = 16, .out = 4, .window = 4, .step = 4}};
  float sums[4];
  pool_planes(pool, VELTDataTypeFloat32, VELTDataTypeFloat32, {.line = 16}, {}).run(image.data(), sums);
  for (const float sum : sums) EXPECT_EQ(sum, 1 + 0x1p-23f);
}

// Windows with gaps between them, the first of which begin in the padding: all builds give their numbers to the same
// elements, and nothing to those behind a line.
TEST(Pooling, RepeatsNumbersOfWindows) {
  constexpr int64_t line = 23;
  const window_axis rows{.in = 6, .out = 2, .window = 2, .step = 3, .before = 1},
      columns{.in = 20, .out = 6, .window = 3, .step = 4, .before = 2};
  block_windows blocks[2] = {{{}, 0, 0}, {{}, 4, 0}};
  for (int64_t x = 0; x < 2 * pool_block; ++x) {
    const int64_t place = x + columns.before, k = x % pool_block;
    block_windows& block = blocks[x / pool_block];
    block.further[k] = static_cast<int32_t>(place / columns.step) - block.first;
    block.seen |= uint32_t{place % columns.step < columns.window} << k;
  }
  std::vector<float> of_windows(12 + pool_block);
  for (size_t i = 0; i < 12; ++i) of_windows[i] = static_cast<float>(i + 1);
  for (const pool_gradient_table* table : test::each_build(pool_gradients_of))
    for (const bool adds : {false, true}) {
      std::vector<float> plane(static_cast<size_t>(rows.in * line), 100);
      table->repeat({of_windows.data(), plane.data(), line, rows, columns, blocks, adds});
      for (int64_t y = 0; y < rows.in; ++y)
        for (int64_t x = 0; x < line; ++x) {
          const int64_t row = y + rows.before, column = x + columns.before;
          const bool is_seen = row % rows.step < rows.window && row / rows.step < rows.out &&
                               column % columns.step < columns.window;
          const int64_t share = is_seen ? row / rows.step * columns.out + column / columns.step + 1 : 0;
          EXPECT_EQ(plane[size_t(y * line + x)], x < columns.in ? share + (adds ? 100 : 0) : 100) << y << ' ' << x;
        }
    }
}

}  // namespace
}  // namespace velt::test
