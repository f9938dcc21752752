// Encoded weights come from untrusted files and graphs. If they are damaged, they must be refused, or give any result
// without accesses outside of the buffer.
#include "tests/kernels/sparse_weights/weights.h"
#include "tests/support/mutation.h"

#include <gtest/gtest.h>

#include <string>

namespace velt {
namespace {

using namespace test;

struct sample {
  size_t inputs, outputs;
  std::string encoded;
};

// Returns a sample of each encoding.
std::vector<sample> samples() {
  std::vector<sample> result;
  for (const sparse_encoding* encoding : all_encodings()) {
    sparse_matrix weights = make_weights(*encoding);
    constexpr sparsity_options block_options = {0, 0, 2, 0};
    const encoded_matrix encoded = encode_as(*encoding, weights, encoding->vxa_generation == 0 ? 1 : 5, &block_options);
    EXPECT_FALSE(encoded.bytes.empty()) << std::hex << encoding->id;
    result.push_back({weights.inputs, weights.outputs,
                      std::string(reinterpret_cast<const char*>(encoded.bytes.data()), encoded.bytes.size())});
  }
  return result;
}

TEST(SparseWeights, AlteredBlocksDoNoHarm) {
  const std::vector<sample> originals = samples();
  Mutator mutate;
  std::vector<size_t> success_counts(originals.size());
  for (size_t budget = mutation_budget(3000); budget-- > 0;) {
    const size_t i = budget % originals.size(), rows = budget % 3 == 0 ? 1 : 9;
    const sample& original = originals[i];
    // The buffer has exactly the size of the data, so the address sanitizer detects any access past its end.
    const std::string mutated = mutate.binary(original.encoded);
    const std::vector<std::byte> buffer(reinterpret_cast<const std::byte*>(mutated.data()),
                                        reinterpret_cast<const std::byte*>(mutated.data()) + mutated.size());
    const size_t inputs = budget % 16 == 1 ? original.inputs + 16 : original.inputs, outputs = original.outputs;
    std::vector<float> x(inputs * rows, 1), y(outputs * rows);
    success_counts[i] +=
        sparse_fully_connected(matrix_of(x, inputs), buffer, {}, matrix_of(y, outputs), {}, budget % 2 == 0, 1) == 0;
  }
  for (const size_t count : success_counts) EXPECT_GT(count, 0u);
}

}  // namespace
}  // namespace velt
