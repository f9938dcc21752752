// Resizing with any number of threads, which may share planes, and with gaps between rows.
#include "foundation/element.h"
#include "kernels/sampling/pixels.h"
#include "kernels/sampling/resize.h"
#include "tests/support/each_build.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>
#include <numeric>

namespace velt::test {
namespace {

TEST(Resize, DoesNotDependOnThreads) {
  // The number of channels is open until run() gets a tensor with 5. The three results cover
  // growing on both axes, growing on one while shrinking on the other, and plain copying.
  const std::string text = R"(function main(x: fp32[2, ?, 61, 70]) opset tza18 {
    grown = resize_bilinear(x: x, target_size_height: 150, target_size_width: 211, sampling_mode: "UNALIGN_CORNERS")
    turned = resize_bilinear(x: x, target_size_height: 500, target_size_width: 50)
    copied = resize_nearest_neighbor(x: x, target_size_height: 150, target_size_width: 211)
    return grown, turned, copied
  })";
  fp32_tensor x{{2, 5, 61, 70}, std::vector<float>(2 * 5 * 61 * 70)};
  // 7919 and 10007 are primes, so the values repeat only after 10007 elements. A plane has 61 * 70
  // = 4270, so one that is mixed up with its neighbour shows in the comparison.
  for (size_t i = 0; i < x.values.size(); ++i) x.values[i] = static_cast<float>(i * 7919 % 10007) * 0.01f;
  model_settings single_thread_settings;
  single_thread_settings.single_thread = true;
  text_model parallel_model(text), sequential_model(text, single_thread_settings);
  ASSERT_EQ(parallel_model.error + sequential_model.error, "");
  const auto results = parallel_model.run({{"x", x}});
  EXPECT_EQ(results, sequential_model.run({{"x", x}}));
  // Nearest neighbour copies the last pixel of the last plane.
  EXPECT_EQ(results.at("copied").values.back(), x.values.back());
}

// 50000 samples of sound: positions near the end are still exact enough to interpolate.
TEST(Resize, IsExactAtTheEndOfLongLines) {
  // Output 149997 lies at (149997 + 0.5) / 3 - 0.5 = 49998.667. Near 50000, fp32 numbers are 1/256
  // apart, so a weight taken from an fp32 position could be off by about 0.002, twenty times the
  // tolerance.
  const axis_taps taps = make_linear_taps(resize_alignment::unaligned, 50000, 150000);
  EXPECT_EQ(taps.input_positions[149997], 49998);
  EXPECT_NEAR(taps.weights[149997], 2.0 / 3, 1e-4);
}

// All instruction sets read no further than the row's end, and give the same results.
TEST(Resize, IsTheSameInAllBuilds) {
  constexpr size_t length = 100;
  std::vector<float> row(length);
  for (size_t i = 0; i < length; ++i) row[i] = 1 / static_cast<float>(i + 3);
  std::vector<uint16_t> row_16_bit(length);
  // The counter wraps from 0xffff to 0 after 64 elements. As fp16 numbers those 64 are NaN, which
  // a conversion on the way could alter; comparing them as integers would show it.
  std::iota(row_16_bit.begin(), row_16_bit.end(), uint16_t{0xffc0});   // with a sign bit, then without
  // None of these lengths is a multiple of 16, so the last block is always partly used. They
  // shrink the row, keep it and stretch it.
  for (const size_t output_length : {1u, 9u, 23u, 40u, 70u, 100u, 170u, 555u}) {
    const axis_taps taps = make_linear_taps(resize_alignment::unaligned, length, int64_t(output_length));
    // Rounded up: 23 outputs take 2 blocks. The loop fills them entirely, so `taps` must hold
    // entries up to the next multiple of 16, here 32.
    std::vector<tap_block> blocks((output_length - 1) / 16 + 1);
    for (size_t i = 0; i < 16 * blocks.size(); ++i)
      blocks[i / 16].positions[i % 16] = taps.input_positions[i], blocks[i / 16].weights[i % 16] = taps.weights[i];
    for (const sampling_kernels* build : get_runnable_tables(sampling_table)) {
      std::vector<float> stretched(16 * blocks.size()), picked(output_length);
      std::vector<uint16_t> picked_16_bit(output_length);
      const float* const input = row.data();
      float* const out = stretched.data();
      build->resize_rows(&input, 1, length, blocks.data(), output_length, &out);
      // Entry 1 handles elements of 32 bits, entry 0 those of 16. Both copy the element at each
      // position and take no weights.
      build->gather_16_or_32_bit[1](row.data(), length, taps.input_positions.data(), output_length, picked.data());
      build->gather_16_or_32_bit[0](row_16_bit.data(), length, taps.input_positions.data(), output_length,
                                    picked_16_bit.data());
      for (size_t i = 0; i < output_length; ++i) {
        const auto position = static_cast<size_t>(taps.input_positions[i]);
        const float weight = taps.weights[i];
        // Equality is exact, so a build must round like this formula. The last element of the row
        // is its own right neighbour.
        ASSERT_EQ(stretched[i], (1 - weight) * row[position] + weight * row[std::min(position + 1, length - 1)])
            << output_length << " " << i;
        ASSERT_EQ(picked[i], row[position]);
        ASSERT_EQ(picked_16_bit[i], row_16_bit[position]);
      }
    }
  }
}

// Positions inside and outside of an image of 3 x 3 pixels, with up to 2^31 elements between its rows.
TEST(Resample, FindsPixelsWhereverTheyLie) {
  constexpr size_t n = 11;
  // For each padding: the source pixel of positions -4, -3, ...; -1: none.
  constexpr int64_t source_index[4][n + 1] = {{-1, -1, -1, -1, 0, 1, 2, -1, -1, -1, -1, -1},
                                              {0, 0, 0, 0, 0, 1, 2, 2, 2, 2, 2, 2},
                                              {0, 1, 2, 1, 0, 1, 2, 1, 0, 1, 2, 1},
                                              {2, 2, 1, 0, 0, 1, 2, 2, 1, 0, 0, 1}};
  for (const sampling_kernels* build : get_runnable_tables(sampling_table))
    for (const ptrdiff_t row_stride : {ptrdiff_t{3}, ptrdiff_t{1} << 31})
      for (const bool nearest : {false, true})
        for (int32_t padding = 0; padding < 4; ++padding) {
          float xs[n], ys[n];
          // The x positions are -3.75, -2.75 and so on: rounding down and rounding to the nearest
          // both give i - 4, so one table serves both modes. The y positions are the same ones in
          // another order, halved because the kernel scales them by 2. As 4 * 3 = 12 leaves 1 when
          // divided by 11, sample i finds its row at i * 3 % n.
          for (size_t i = 0; i < n; ++i) xs[i] = static_cast<float>(i) - 3.75f, ys[i * 4 % n] = xs[i] / 2;
          pixel_block blocks[2];
          build->locate_pixels({3, 3, row_stride, 1, pixel_padding{padding}, nearest}, xs, {}, ys, {.scale = 2}, n,
                               blocks);
          for (size_t i = 0; i < n; ++i) {
            const auto pixel = [&](size_t row_offset, size_t column_offset) {
              // A pixel outside on either axis has no source. Other offsets reach 2 * 2^31 + 2,
              // too much for 32 bits; only offsets are compared, so no image of that size is
              // needed.
              const int64_t row = source_index[padding][i * 3 % n + row_offset],
                            column = source_index[padding][i + column_offset];
              return row < 0 || column < 0 ? -1 : row * row_stride + column;
            };
            const pixel_block& block = blocks[i / 8];
            EXPECT_EQ(block.upper_left[i % 8], pixel(0, 0)) << "padding " << padding << ", pixel " << i;
            if (nearest) continue;
            EXPECT_EQ(block.upper_right[i % 8], pixel(0, 1));
            EXPECT_EQ(block.lower_left[i % 8], pixel(1, 0));
            EXPECT_EQ(block.lower_right[i % 8], pixel(1, 1));
          }
        }
}

// Crops in all data types, with source columns close together, far apart, between those of other channels, and
// mirrored.
template <class T> void expect_bilinear_crops(size_t type) {
  // Only bf16 results are rounded after each step. For fp16 the sums stay in fp32 and are rounded
  // once, at the end.
  const auto round = [](float x) { return std::is_same_v<T, bf16> ? to_float(from_float<T>(x)) : x; };
  constexpr size_t length = 1400, rows = 3;
  std::vector<T> image(length);
  for (size_t i = 0; i < length; ++i) image[i] = from_float<T>(1 / static_cast<float>(i + 3));
  // Starting in the middle leaves room for mirrored columns: offsets stay between -600 and 630,
  // and the image reaches from -700 to 699.
  const T* const in = image.data() + length / 2;
  const auto pair = [](double position, double last, ptrdiff_t step) {
    // Position 1.3 with a step of 10 gives offsets 10 and 20 with weights of about 0.7 and 0.3.
    // `last` keeps the second pixel from going past the end, where both offsets become equal.
    const auto first_pixel = static_cast<ptrdiff_t>(position),
               next = std::min(first_pixel + 1, static_cast<ptrdiff_t>(last));
    const float fraction = to_float(from_float<T>(static_cast<float>(position - std::floor(position))));
    return tap_pair{first_pixel * step, next * step, to_float(from_float<T>(1 - fraction)), fraction};
  };
  for (const size_t n : {1u, 7u, 8u, 23u, 40u})
    for (const double step : {0.3, 1.0, 2.7, 4.3, 14.9})
      for (const ptrdiff_t column : {1, 3, -1}) {
        // Keeps the columns within the image: 40 by 14.9 makes 596 and is tried, but not with
        // columns 3 apart.
        if (static_cast<double>(n) * step * static_cast<double>(std::abs(column)) > 600) continue;
        call_vector<tap_pair> row_pairs, column_pairs;
        for (size_t i = 0; i < rows; ++i) row_pairs.push_back(pair(1.3 * static_cast<double>(i), 9, 10));
        for (size_t i = 0; i < n; ++i)
          column_pairs.push_back(pair(step * static_cast<double>(i), step * static_cast<double>(n - 1), column));
        const call_vector<column_tap_block> blocks = make_column_blocks(column_pairs);
        for (const sampling_kernels* build : get_runnable_tables(sampling_table))
          for (const ptrdiff_t column_stride : {1, 2}) {
            // The image holds at most 1/3, so a 9 can only be an element that wasn't written.
            const auto gap = from_float<T>(9);
            std::vector<T> out(rows * 2 * n, gap);
            build->for_type[type].sample_grid({in, 0, row_pairs.data(), rows, blocks.data(), n, out.data(),
                                               static_cast<ptrdiff_t>(2 * n), column_stride});
            for (size_t i = 0; i < rows; ++i)
              for (size_t k = 0; k < n; ++k) {
                const tap_pair &y = row_pairs[i], &x = column_pairs[k];
                const auto product = [&](ptrdiff_t at, float vertical, float horizontal) {
                  return round(round(to_float(in[at]) * vertical) * horizontal);
                };
                // With bf16 rounding the result depends on the order of the sums: upper pixels,
                // lower left, lower right. The last sum is rounded in the comparison.
                float sum = round(product(y.first_offset + x.first_offset, y.first_weight, x.first_weight) +
                                  product(y.first_offset + x.second_offset, y.first_weight, x.second_weight));
                sum = round(sum + product(y.second_offset + x.first_offset, y.second_weight, x.first_weight));
                sum += product(y.second_offset + x.second_offset, y.second_weight, x.second_weight);
                const T* const result = out.data() + 2 * i * n + k * static_cast<size_t>(column_stride);
                ASSERT_EQ(to_float(*result), to_float(from_float<T>(sum)))
                    << "type " << type << ", " << n << " by " << step << ", " << column << " apart: " << i << " " << k;
                ASSERT_TRUE(column_stride == 1 || to_float(result[1]) == 9);
              }
          }
      }
}
// The number selects the kernels in `for_type` and has to match the element type of the template.
TEST(Crops, AreTheSameInAllBuilds) {
  expect_bilinear_crops<float>(0);
  expect_bilinear_crops<half>(1);
  expect_bilinear_crops<bf16>(2);
}

// Packed images and images with gaps between rows give the same bits.
TEST(Resize, DoesNotDependOnGaps) {
  constexpr size_t rows = 9, columns = 37;
  for (const size_t output_columns : {20u, 37u, 74u, 111u, 700u})
    for (const resize_alignment mode : {resize_alignment::unaligned, resize_alignment::aligned,
                                        resize_alignment::standard, resize_alignment::offset}) {
      const image_resize resize(make_linear_taps(mode, rows, 17),
                                make_linear_taps(mode, columns, int64_t(output_columns)), VELTDataTypeFloat32);
      // Reading a single gap element with any weight but 0 would bring 1e30 into the result.
      std::vector<float> packed(rows * columns), padded(rows * (columns + 1), 1e30f), scratch(resize.scratch_size());
      for (size_t i = 0; i < packed.size(); ++i)
        packed[i] = padded[i / columns * (columns + 1) + i % columns] = 1 / static_cast<float>(i + 3);
      std::vector<float> a(17 * output_columns), b(17 * output_columns);
      resize.run(packed.data(), {columns, 1}, a.data(), {ptrdiff_t(output_columns), 1}, scratch.data());
      // The scratch memory still holds what the first run left there, which must not matter.
      resize.run(padded.data(), {columns + 1, 1}, b.data(), {ptrdiff_t(output_columns), 1}, scratch.data());
      EXPECT_EQ(a, b) << "to " << output_columns;
    }
}

// The output's rows have 200 elements but a stride of 100, so each row overwrites half of the previous one. Sanitizers
// report a memcpy between overlapping ranges.
TEST(Resize, RowsMayLieOverEachOther) {
  text_model model(R"(function main(x: fp32[1, 2, 1, 200]) opset tza18 {
    r = upsample_nearest_neighbor(x: x, scale_factor_height: 2.0, scale_factor_width: 1.0)
    y: buffer(fp32[1, 2, 2, 200], strides: [2000, 1000, 100, 1]) = tensor_to_tensor_buffer(input: r)
    return y })");
  fp32_tensor x{{1, 2, 1, 200}, std::vector<float>(400)};
  std::iota(x.values.begin(), x.values.end(), 1.f);
  // Each input row is written twice, at elements 0 and 100 of its plane. The second copy comes
  // last and stays whole in elements 100 to 299, while the first keeps only its first half.
  const std::vector<float> y = model.run({{"x", x}})["y"].values;
  ASSERT_EQ(y.size(), 800u) << model.error;
  EXPECT_TRUE(std::equal(y.begin() + 100, y.begin() + 300, x.values.begin()));
}

}  // namespace
}  // namespace velt::test
