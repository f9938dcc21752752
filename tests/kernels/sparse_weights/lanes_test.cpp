// Weights in lanes give the same bits in all builds of the kernels, for few rows of input and for many.
#include "tests/kernels/sparse_weights/weights.h"
#include "tests/support/each_build.h"
#include "tests/support/page_end.h"

#include <gtest/gtest.h>

namespace velt {
namespace {

using namespace test;

TEST(SparseLanes, SumInOneWay) {
  constexpr size_t rows = 16;                        // neighbours in one case, lines in the other
  const sparse_encoding* const encodings[] = {&float_windows, &half_windows, &structured_14_16, &structured_6_8,
                                              &blocks_4x4};
  for (const sparse_encoding* encoding : encodings) {
    sparse_matrix weights = weights_for(*encoding);
    constexpr sparsity_options in_blocks = {0, 0, 2, 0};
    const sparse_block block = encode_as(*encoding, weights, 1, &in_blocks);
    const auto reader = read_weights(block_reader(block.bytes), weights.inputs, weights.outputs);
    part_place place;
    weights_part part;
    ASSERT_TRUE(reader && reader->find_next(place) && reader->read(place, part, 1));
    const size_t line = weights.inputs + most_window, lanes = part.steps.lanes;
    std::vector<float> lines(line * rows), neighbours(line * rows);
    for (size_t r = 0; r < rows; ++r)
      for (size_t i = 0; i < weights.inputs; ++i)
        lines[r * line + i] = neighbours[i * rows + r] = to_float(to_half(1.0f / static_cast<float>(1 + i + 3 * r)));

    for (const bool narrow : {false, true}) {
      std::vector<float> expected;
      const auto compare = [&](const std::vector<float>& sums) {
        if (expected.empty()) expected = sums;
        EXPECT_EQ(sums, expected) << std::hex << encoding->id << ' ' << narrow;
      };
      for (const sparse_kernels* kernels : each_build(sparse_table)) {
        const bool has_blocks = part.content == weights_part::in_blocks;
        const auto sum = has_blocks ? (narrow ? kernels->sum_blocks_narrow : kernels->sum_blocks)
                                    : (narrow ? kernels->sum_steps_narrow : kernels->sum_steps)[part.steps.codes_as];
        std::vector<float> sums(rows * lanes), spread(rows * lanes), turned(rows * lanes);
        sum(part.steps, lines.data(), line, rows, sums.data(), lanes);
        compare(sums);
        if (has_blocks) continue;
        (narrow ? kernels->spread_steps_narrow : kernels->spread_steps)[part.steps.codes_as](
            part.steps, neighbours.data(), rows, spread.data());
        for (size_t i = 0; i < spread.size(); ++i) turned[i % rows * lanes + i / rows] = spread[i];
        compare(turned);
      }
    }
  }
}

struct step_format {
  lane_steps::format codes_as;
  size_t lanes, window;
};
constexpr step_format formats[] = {
    {lane_steps::floats, 4, 8}, {lane_steps::floats, 32, 8}, {lane_steps::halves, 8, 16}, {lane_steps::halves, 128, 16},
    {lane_steps::nibbles_of_8, 32, 8}, {lane_steps::nibbles_of_16, 16, 16}, {lane_steps::nibbles_of_16, 32, 16}};

// Blocks in mapped files end where they end, and damaged ones hold any codes.
TEST(SparseLanes, TakeAnyCodeAndReadNothingBehindTheLast) {
  constexpr size_t count = 37, inputs = 50, line = inputs + most_window, most_rows = 9, neighbours = 16;
  std::mt19937 random(5);
  std::uniform_real_distribution<float> real(-1, 1);
  for (const step_format& f : formats) {
    const bool has_floats = f.codes_as == lane_steps::floats, has_nibbles = f.codes_as >= lane_steps::nibbles_of_8;
    const size_t code_step = has_nibbles ? f.lanes / 2 : f.lanes;
    PageEnd<uint8_t> codes(count * code_step);
    PageEnd<float> floats(has_floats ? count * f.lanes : 0), x(line * most_rows);
    PageEnd<half> halves(has_floats ? 0 : count * f.lanes);
    std::vector<uint32_t> starts(count);
    for (uint8_t& code : codes) code = static_cast<uint8_t>(random() % 2 ? random() : random() % 32);
    for (float& weight : floats) weight = real(random);
    for (half& weight : halves) weight = to_half(real(random));
    for (uint32_t& start : starts) start = static_cast<uint32_t>(random() % (inputs + 1));
    std::vector<float> turned(line * neighbours);
    for (size_t i = 0; i < inputs * most_rows; ++i)
      turned[i % inputs * neighbours + i / inputs] = x[i / inputs * line + i % inputs] = real(random);
    const std::span weights = has_floats ? std::as_bytes(std::span(floats)) : std::as_bytes(std::span(halves));
    const lane_steps steps = {f.codes_as, f.lanes, count, starts.data(), std::as_bytes(std::span(codes)).data(),
                              weights.data(), code_step, weights.size() / count};

    const auto input_of = [&](size_t step, size_t lane) -> size_t {
      const uint8_t* const from = &codes[step * code_step];
      const size_t code = has_nibbles ? from[nibble_byte(lane)] >> nibble_shift(lane) & 15 : from[lane];
      return !has_nibbles && code >= 32 ? inputs : starts[step] + code * f.window / (has_nibbles ? 16 : 32);
    };
    for (const bool narrow : {false, true}) {
      std::vector<float> expected(most_rows * f.lanes);
      for (size_t i = 0; i < expected.size() * count; ++i) {
        const size_t step = i % count, lane = i / count % f.lanes, row = i / count / f.lanes;
        const size_t at = step * f.lanes + lane;
        float& sum = expected[i / count];
        sum += (has_floats ? floats[at] : to_float(halves[at])) * x[row * line + input_of(step, lane)];
        if (narrow) sum = to_float(to_half(sum));
      }
      for (const sparse_kernels* kernels : each_build(sparse_table)) {
        const size_t room = std::max<size_t>(f.lanes, 8);
        std::vector<float> spread(f.lanes * neighbours);
        (narrow ? kernels->spread_steps_narrow : kernels->spread_steps)[f.codes_as](steps, turned.data(), neighbours,
                                                                                    spread.data());
        for (size_t rows = 1; rows <= most_rows; ++rows) {
          PageEnd<float> sums(rows * room);
          (narrow ? kernels->sum_steps_narrow : kernels->sum_steps)[f.codes_as](steps, x.data(), line, rows,
                                                                                sums.data(), room);
          for (size_t i = 0; i < rows * f.lanes; ++i) {
            const size_t row = i / f.lanes, lane = i % f.lanes;
            ASSERT_EQ(sums[row * room + lane], expected[i]) << f.codes_as << ' ' << f.lanes << ' ' << rows << ' ' << i;
            ASSERT_EQ(spread[lane * neighbours + row], expected[i]) << f.codes_as << ' ' << f.lanes << ' ' << i;
          }
        }
      }
    }
  }
}

}  // namespace
}  // namespace velt
