// Kernels for interleaved weights return identical bits in all builds, for few rows of input and for many.
#include "tests/kernels/sparse_weights/weights.h"
#include "tests/support/each_build.h"
#include "tests/support/page_end.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

using namespace test;

// The first sums become the reference. Those of every other runnable table, and the transposed
// results of the kernels for many rows, must equal them exactly. Only the first panel of each
// encoding is read.
TEST(SparseLanes, SumInOneWay) {
  constexpr size_t rows = 16;                        // supported by the kernels for few and for many rows
  const sparse_encoding* const encodings[] = {&fp32_windows, &fp16_windows, &structured_14_16, &structured_6_8,
                                              &blocks_4x4};
  for (const sparse_encoding* encoding : encodings) {
    sparse_matrix weights = make_weights(*encoding);
    constexpr sparsity_options block_options = {0, 0, 2, 0};
    const encoded_matrix encoded = encode_as(*encoding, weights, 1, &block_options);
    const auto reader = read_weights(buffer_reader(encoded.bytes), weights.inputs, weights.outputs);
    panel_position position;
    weight_panel part;
    ASSERT_TRUE(reader && reader->find_next_panel(position) && reader->read_panel(position, part, 1));
    // Each row gets max_window_size zeros behind its inputs, because a window may start near the
    // last input and reach past it.
    const size_t row_stride = weights.inputs + max_window_size, lanes = part.interleaved_matrix.lane_count;
    std::vector<float> row_major(row_stride * rows), interleaved(row_stride * rows);
    // Both buffers hold the same numbers, one with the inputs of a row adjacent, the other with
    // the 16 rows of an input adjacent. Row 1 of input 0 is 1/4, at index row_stride in the first
    // and 1 in the second. Rounded fractions make the order of additions visible.
    for (size_t r = 0; r < rows; ++r)
      for (size_t i = 0; i < weights.inputs; ++i)
        row_major[r * row_stride + i] = interleaved[i * rows + r] =
            to_float(to_half(1.0f / static_cast<float>(1 + i + 3 * r)));

    for (const bool fp16_sums : {false, true}) {
      std::vector<float> expected;
      const auto compare = [&](const std::vector<float>& sums) {
        if (expected.empty()) expected = sums;
        EXPECT_EQ(sums, expected) << std::hex << encoding->id << ' ' << fp16_sums;
      };
      for (const sparse_kernels* kernels : get_runnable_tables(sparse_table)) {
        const bool is_block_part = part.format == weight_panel::as_blocks;
        // Blocks have one kernel for each kind of sum. Other formats select theirs by the format
        // of their codes, which is an index into the table.
        const auto sum = is_block_part ? (fp16_sums ? kernels->multiply_4x4_blocks_fp16 : kernels->multiply_4x4_blocks)
                                       : (fp16_sums ? kernels->multiply_few_rows_fp16
                                                    : kernels->multiply_few_rows)[part.interleaved_matrix.codes_format];
        std::vector<float> sums(rows * lanes), interleaved_sums(rows * lanes), transposed_sums(rows * lanes);
        sum(part.interleaved_matrix, row_major.data(), row_stride, rows, sums.data(), lanes);
        compare(sums);
        if (is_block_part) continue;
        (fp16_sums ? kernels->multiply_many_rows_fp16
                   : kernels->multiply_many_rows)[part.interleaved_matrix.codes_format](
            part.interleaved_matrix, interleaved.data(), rows, interleaved_sums.data());
        // The sums of a lane are adjacent in the interleaved result. With 8 lanes, index 35 is
        // lane 2 of row 3, and moves to 3 * 8 + 2 = 26.
        for (size_t i = 0; i < interleaved_sums.size(); ++i)
          transposed_sums[i % rows * lanes + i / rows] = interleaved_sums[i];
        compare(transposed_sums);
      }
    }
  }
}

struct step_format {
  interleaved_weights::code_format format;
  size_t lanes, window;
};
constexpr step_format formats[] = {{interleaved_weights::fp32, 4, 8},
                                   {interleaved_weights::fp32, 32, 8},
                                   {interleaved_weights::fp16, 8, 16},
                                   {interleaved_weights::fp16, 128, 16},
                                   {interleaved_weights::fp16_nibbles_8, 32, 8},
                                   {interleaved_weights::fp16_nibbles_16, 16, 16},
                                   {interleaved_weights::fp16_nibbles_16, 32, 16}};

// Encoded weights may be the end of a mapped file, so nothing behind them can be read. Damaged ones have arbitrary
// codes.
TEST(SparseLanes, TakeAnyCodeAndReadNothingBehindTheLast) {
  constexpr size_t count = 37, inputs = 50, row_stride = inputs + max_window_size, max_rows = 9, interleaved_rows = 16;
  std::mt19937 random(5);
  std::uniform_real_distribution<float> real(-1, 1);
  for (const step_format& f : formats) {
    // This relies on the order of the enumerators: fp16_nibbles_8 and those behind it must be the
    // formats with nibbles.
    const bool has_floats = f.format == interleaved_weights::fp32,
               has_nibbles = f.format >= interleaved_weights::fp16_nibbles_8;
    const size_t code_step = has_nibbles ? f.lanes / 2 : f.lanes;
    // The buffers have no spare elements, so a kernel that loads too much for the last step leaves
    // them. With nibbles, two lanes share a byte, which halves the step of the codes.
    PageEnd<uint8_t> codes(count * code_step);
    PageEnd<float> floats(has_floats ? count * f.lanes : 0), x(row_stride * max_rows);
    PageEnd<half> halves(has_floats ? 0 : count * f.lanes);
    std::vector<uint32_t> starts(count);
    // About half of the codes are arbitrary bytes. The others are below 32, the range that selects
    // an input in formats with whole bytes.
    for (uint8_t& code : codes) code = static_cast<uint8_t>(random() % 2 ? random() : random() % 32);
    for (float& weight : floats) weight = real(random);
    for (half& weight : halves) weight = to_half(real(random));
    // A start may equal inputs, so that a whole window lies in the padding behind the row.
    for (uint32_t& start : starts) start = static_cast<uint32_t>(random() % (inputs + 1));
    std::vector<float> interleaved(row_stride * interleaved_rows);
    for (size_t i = 0; i < inputs * max_rows; ++i)
      interleaved[i % inputs * interleaved_rows + i / inputs] = x[i / inputs * row_stride + i % inputs] = real(random);
    const std::span weights = has_floats ? std::as_bytes(std::span(floats)) : std::as_bytes(std::span(halves));
    const interleaved_weights steps = {f.format,
                                       f.lanes,
                                       count,
                                       starts.data(),
                                       std::as_bytes(std::span(codes)).data(),
                                       weights.data(),
                                       code_step,
                                       weights.size() / count};

    // Scales a code to the window: with whole bytes and a window of 8, code 13 selects the input
    // 13 * 8 / 32 = 3 after the start. Whole bytes from 32 on select column 50, the first of the
    // padding, where the loop above wrote no input. Nibbles can't leave their window.
    const auto find_input = [&](size_t step, size_t lane) -> size_t {
      const uint8_t* const step_codes = &codes[step * code_step];
      const size_t code = has_nibbles ? step_codes[nibble_byte(lane)] >> nibble_shift(lane) & 15 : step_codes[lane];
      return !has_nibbles && code >= 32 ? inputs : starts[step] + code * f.window / (has_nibbles ? 16 : 32);
    };
    for (const bool fp16_sums : {false, true}) {
      std::vector<float> expected(max_rows * f.lanes);
      // Steps vary fastest, so each sum adds its products in the order of the steps. With 8 lanes,
      // i = 374 is step 4 of sum 10, which is lane 2 of row 1.
      for (size_t i = 0; i < expected.size() * count; ++i) {
        const size_t step = i % count, lane = i / count % f.lanes, row = i / count / f.lanes;
        const size_t weight_index = step * f.lanes + lane;
        float& sum = expected[i / count];
        sum += (has_floats ? floats[weight_index] : to_float(halves[weight_index])) *
               x[row * row_stride + find_input(step, lane)];
        // The fp16 kernels must reproduce a rounding after every step, not just one at the end.
        if (fp16_sums) sum = to_float(to_half(sum));
      }
      for (const sparse_kernels* kernels : get_runnable_tables(sparse_table)) {
        // Rows of sums are at least 8 floats apart. With 4 lanes, the other 4 floats are not
        // compared.
        const size_t sums_stride = std::max<size_t>(f.lanes, 8);
        std::vector<float> interleaved_sums(f.lanes * interleaved_rows);
        (fp16_sums ? kernels->multiply_many_rows_fp16 : kernels->multiply_many_rows)[f.format](
            steps, interleaved.data(), interleaved_rows, interleaved_sums.data());
        // The expected sums are ordered by row, so their beginning serves every smaller number of
        // rows.
        for (size_t rows = 1; rows <= max_rows; ++rows) {
          PageEnd<float> sums(rows * sums_stride);
          (fp16_sums ? kernels->multiply_few_rows_fp16 : kernels->multiply_few_rows)[f.format](
              steps, x.data(), row_stride, rows, sums.data(), sums_stride);
          for (size_t i = 0; i < rows * f.lanes; ++i) {
            const size_t row = i / f.lanes, lane = i % f.lanes;
            ASSERT_EQ(sums[row * sums_stride + lane], expected[i])
                << f.format << ' ' << f.lanes << ' ' << rows << ' ' << i;
            ASSERT_EQ(interleaved_sums[lane * interleaved_rows + row], expected[i])
                << f.format << ' ' << f.lanes << ' ' << i;
          }
        }
      }
    }
  }
}

}  // namespace
}  // namespace velt
