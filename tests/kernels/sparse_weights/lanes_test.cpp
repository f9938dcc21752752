// Weights in lanes give the same bits in all builds of the kernels, for few rows of input and for many.
#include "tests/kernels/sparse_weights/weights.h"
#include "tests/support/each_build.h"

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

}  // namespace
}  // namespace velt
