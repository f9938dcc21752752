// Blocks come from graphs and files of strangers: altered ones are refused, or they give some result without harm.
#include "tests/kernels/sparse_weights/weights.h"
#include "tests/support/mutation.h"

#include <gtest/gtest.h>

#include <string>

namespace velt {
namespace {

using namespace test;

struct sample {
  size_t inputs, outputs;
  std::string block;
};

// One of each encoding.
std::vector<sample> samples() {
  std::vector<sample> result;
  for (const sparse_encoding* encoding : every_encoding()) {
    sparse_matrix weights = weights_for(*encoding);
    constexpr sparsity_options in_blocks = {0, 0, 2, 0};
    const sparse_block block = encode_as(*encoding, weights, encoding->vxa_generation == 0 ? 1 : 5, &in_blocks);
    EXPECT_FALSE(block.bytes.empty()) << std::hex << encoding->id;
    result.push_back({weights.inputs, weights.outputs,
                      std::string(reinterpret_cast<const char*>(block.bytes.data()), block.bytes.size())});
  }
  return result;
}

TEST(SparseWeights, AlteredBlocksDoNoHarm) {
  const std::vector<sample> all = samples();
  Mutator mutate;
  std::vector<size_t> computed(all.size());
  for (size_t budget = mutation_budget(3000); budget-- > 0;) {
    const size_t i = budget % all.size(), rows = budget % 3 == 0 ? 1 : 9;
    const sample& of = all[i];
    // Exactly as large as it is, so that the address sanitizer sees the first byte too far.
    const std::string altered = mutate.binary(of.block);
    const std::vector<std::byte> block(reinterpret_cast<const std::byte*>(altered.data()),
                                       reinterpret_cast<const std::byte*>(altered.data()) + altered.size());
    const size_t inputs = budget % 16 == 1 ? of.inputs + 16 : of.inputs, outputs = of.outputs;
    std::vector<float> x(inputs * rows, 1), y(outputs * rows);
    computed[i] +=
        sparse_fully_connected(rows_of(x, inputs), block, {}, rows_of(y, outputs), {}, budget % 2 == 0, 1) == 0;
  }
  for (const size_t count : computed) EXPECT_GT(count, 0u);
}

}  // namespace
}  // namespace velt
