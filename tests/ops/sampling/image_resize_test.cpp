// Images resized by all threads, wherever that parts their planes, and with gaps between their rows.
#include "foundation/element.h"
#include "kernels/sampling/pixels.h"
#include "kernels/sampling/resize.h"
#include "tests/support/each_build.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>

namespace velt::test {
namespace {

TEST(Resize, DoesNotDependOnThreads) {
  const std::string text = R"(function main(x: fp32[2, ?, 61, 70]) opset tza18 {
    grown = resize_bilinear(x: x, target_size_height: 150, target_size_width: 211, sampling_mode: "UNALIGN_CORNERS")
    turned = resize_bilinear(x: x, target_size_height: 500, target_size_width: 50)
    copied = resize_nearest_neighbor(x: x, target_size_height: 150, target_size_width: 211)
    return grown, turned, copied
  })";
  fp32_tensor x{{2, 5, 61, 70}, std::vector<float>(2 * 5 * 61 * 70)};
  for (size_t i = 0; i < x.values.size(); ++i) x.values[i] = static_cast<float>(i * 7919 % 10007) * 0.01f;
  model_settings alone;
  alone.single_thread = true;
  text_model many(text), one(text, alone);
  ASSERT_EQ(many.error + one.error, "");
  const auto found = many.run({{"x", x}});
  EXPECT_EQ(found, one.run({{"x", x}}));
  // The last row of the last plane: a copy of the image's.
  EXPECT_EQ(found.at("copied").values.back(), x.values.back());
}

// A sound of 50000 samples: places near its end have their parts of both neighbours.
TEST(Resize, IsExactAtTheEndOfLongLines) {
  const axis_taps taps = linear_taps(corners::unaligned, 50000, 150000);
  EXPECT_EQ(taps.places[149997], 49998);
  EXPECT_NEAR(taps.weights[149997], 2.0 / 3, 1e-4);
}

// Rows are read as far as they reach, by every build in its own way.
TEST(Resize, IsTheSameInAllBuilds) {
  constexpr size_t length = 100;
  std::vector<float> row(length);
  for (size_t i = 0; i < length; ++i) row[i] = 1 / static_cast<float>(i + 3);
  for (const size_t to : {1u, 9u, 23u, 40u, 70u, 100u, 170u, 555u}) {
    const axis_taps taps = linear_taps(corners::unaligned, length, int64_t(to));
    std::vector<tap_block> blocks((to - 1) / 16 + 1);
    for (size_t i = 0; i < 16 * blocks.size(); ++i)
      blocks[i / 16].places[i % 16] = taps.places[i], blocks[i / 16].weights[i % 16] = taps.weights[i];
    for (const sampling_table* build : each_build(sampling_kernels_of)) {
      std::vector<float> stretched(16 * blocks.size()), picked(to);
      const float* const from = row.data();
      float* const out = stretched.data();
      build->stretch(&from, 1, length, blocks.data(), to, &out);
      build->pick[1](row.data(), length, taps.places.data(), to, picked.data());
      for (size_t i = 0; i < to; ++i) {
        const auto at = static_cast<size_t>(taps.places[i]);
        const float weight = taps.weights[i];
        ASSERT_EQ(stretched[i], (1 - weight) * row[at] + weight * row[std::min(at + 1, length - 1)]) << to << " " << i;
        ASSERT_EQ(picked[i], row[at]);
      }
    }
  }
}

// Places inside and outside of an image of 3 x 3 pixels, whose rows may lie 2^31 elements apart.
TEST(Resample, FindsPixelsWhereverTheyLie) {
  constexpr size_t n = 11;
  // The elements from -4 on, for each padding.
  constexpr int64_t stands_for[4][n + 1] = {{-1, -1, -1, -1, 0, 1, 2, -1, -1, -1, -1, -1},
                                            {0, 0, 0, 0, 0, 1, 2, 2, 2, 2, 2, 2},
                                            {0, 1, 2, 1, 0, 1, 2, 1, 0, 1, 2, 1},
                                            {2, 2, 1, 0, 0, 1, 2, 2, 1, 0, 0, 1}};
  for (const sampling_table* build : each_build(sampling_kernels_of))
    for (const ptrdiff_t line : {ptrdiff_t{3}, ptrdiff_t{1} << 31})
      for (const bool nearest : {false, true})
        for (int32_t padding = 0; padding < 4; ++padding) {
          float xs[n], ys[n];
          for (size_t i = 0; i < n; ++i) xs[i] = static_cast<float>(i) - 3.75f, ys[i * 4 % n] = xs[i] / 2;
          pixel_block found[2];
          build->find_pixels({3, 3, line, 1, pixel_padding{padding}, nearest}, xs, {}, ys, {.scale = 2}, n, found);
          for (size_t i = 0; i < n; ++i) {
            const auto pixel = [&](size_t down, size_t right) {
              const int64_t row = stands_for[padding][i * 3 % n + down], column = stands_for[padding][i + right];
              return row < 0 || column < 0 ? -1 : row * line + column;
            };
            const pixel_block& block = found[i / 8];
            EXPECT_EQ(block.upper_left[i % 8], pixel(0, 0)) << "padding " << padding << ", pixel " << i;
            if (nearest) continue;
            EXPECT_EQ(block.upper_right[i % 8], pixel(0, 1));
            EXPECT_EQ(block.lower_left[i % 8], pixel(1, 0));
            EXPECT_EQ(block.lower_right[i % 8], pixel(1, 1));
          }
        }
}

// Crops of every type: columns that lie close, far apart, between those of other channels, or in the opposite order.
template <class T> void expect_crossings(size_t type) {
  const auto round = [](float x) { return std::is_same_v<T, bf16> ? to_float(from_float<T>(x)) : x; };
  constexpr size_t length = 1400, rows = 3;
  std::vector<T> image(length);
  for (size_t i = 0; i < length; ++i) image[i] = from_float<T>(1 / static_cast<float>(i + 3));
  const T* const in = image.data() + length / 2;
  const auto pair = [](double place, double last, ptrdiff_t step) {
    const auto at = static_cast<ptrdiff_t>(place), next = std::min(at + 1, static_cast<ptrdiff_t>(last));
    const float part = to_float(from_float<T>(static_cast<float>(place - std::floor(place))));
    return pixel_pair{at * step, next * step, to_float(from_float<T>(1 - part)), part};
  };
  for (const size_t n : {1u, 7u, 8u, 23u, 40u})
    for (const double step : {0.3, 1.0, 2.7, 4.3, 14.9})
      for (const ptrdiff_t column : {1, 3, -1}) {
        if (static_cast<double>(n) * step * static_cast<double>(std::abs(column)) > 600) continue;
        std::vector<pixel_pair> down, across;
        for (size_t i = 0; i < rows; ++i) down.push_back(pair(1.3 * static_cast<double>(i), 9, 10));
        for (size_t i = 0; i < n; ++i)
          across.push_back(pair(step * static_cast<double>(i), step * static_cast<double>(n - 1), column));
        const std::vector<crossed_columns> blocks = in_blocks(across);
        for (const sampling_table* build : each_build(sampling_kernels_of))
          for (const ptrdiff_t apart : {1, 2}) {
            const auto gap = from_float<T>(9);
            std::vector<T> out(rows * 2 * n, gap);
            build->types[type].cross({in, 0, down.data(), rows, blocks.data(), n, out.data(),
                                      static_cast<ptrdiff_t>(2 * n), apart});
            for (size_t i = 0; i < rows; ++i)
              for (size_t k = 0; k < n; ++k) {
                const pixel_pair &y = down[i], &x = across[k];
                const auto product = [&](ptrdiff_t at, float vertical, float horizontal) {
                  return round(round(to_float(in[at]) * vertical) * horizontal);
                };
                float sum = round(product(y.first + x.first, y.first_weight, x.first_weight) +
                                  product(y.first + x.second, y.first_weight, x.second_weight));
                sum = round(sum + product(y.second + x.first, y.second_weight, x.first_weight));
                sum += product(y.second + x.second, y.second_weight, x.second_weight);
                const T* const found = out.data() + 2 * i * n + k * static_cast<size_t>(apart);
                ASSERT_EQ(to_float(*found), to_float(from_float<T>(sum)))
                    << "type " << type << ", " << n << " by " << step << ", " << column << " apart: " << i << " " << k;
                ASSERT_TRUE(apart == 1 || to_float(found[1]) == 9);
              }
          }
      }
}
TEST(Crops, AreTheSameInAllBuilds) {
  expect_crossings<float>(0);
  expect_crossings<half>(1);
  expect_crossings<bf16>(2);
}

// Packed rows and others have the same bits.
TEST(Resize, DoesNotDependOnGaps) {
  constexpr size_t rows = 9, columns = 37;
  for (const size_t to : {20u, 37u, 74u, 111u, 700u})
    for (const corners mode : {corners::unaligned, corners::aligned, corners::standard, corners::offset}) {
      const image_resize resize(linear_taps(mode, rows, 17), linear_taps(mode, columns, int64_t(to)),
                                VELTDataTypeFloat32);
      std::vector<float> packed(rows * columns), apart(rows * (columns + 1), 1e30f), work(resize.work_size());
      for (size_t i = 0; i < packed.size(); ++i)
        packed[i] = apart[i / columns * (columns + 1) + i % columns] = 1 / static_cast<float>(i + 3);
      std::vector<float> a(17 * to), b(17 * to);
      resize.run(packed.data(), {columns, 1}, a.data(), {ptrdiff_t(to), 1}, work.data());
      resize.run(apart.data(), {columns + 1, 1}, b.data(), {ptrdiff_t(to), 1}, work.data());
      EXPECT_EQ(a, b) << "to " << to;
    }
}

// Rows of 200 elements, 100 apart: the last one is whole. The sanitizers tell how it was copied.
TEST(Resize, RowsMayLieOverEachOther) {
  text_model model(R"(function main(x: fp32[1, 2, 1, 200]) opset tza18 {
    r = upsample_nearest_neighbor(x: x, scale_factor_height: 2.0, scale_factor_width: 1.0)
    y: buffer(fp32[1, 2, 2, 200], strides: [2000, 1000, 100, 1]) = tensor_to_tensor_buffer(input: r)
    return y })");
  fp32_tensor x{{1, 2, 1, 200}, std::vector<float>(400)};
  std::iota(x.values.begin(), x.values.end(), 1.f);
  const std::vector<float> y = model.run({{"x", x}})["y"].values;
  ASSERT_EQ(y.size(), 800u) << model.error;
  EXPECT_TRUE(std::equal(y.begin() + 100, y.begin() + 300, x.values.begin()));
}

}  // namespace
}  // namespace velt::test
