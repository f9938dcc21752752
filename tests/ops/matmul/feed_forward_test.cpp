/*
 * Runs a graph with a single feed-forward call on fp16 data and compares its output with a
 * reference computed in double. The tests vary the scratch tensor, whose first size is the number
 * of slices and whose second is the size of each slice. A graph has to be built before a context
 * is made from it.
 */
#include "foundation/config.h"
#include "tests/graph/runtime/test_context.h"

#include <gmock/gmock.h>

#include <cmath>
#include <random>

namespace velt::test {
namespace {

// output = gelu(x w0 + b0) w1 + b1, with three tiles of rows. The last tile is partial.
class FeedForward : public testing::Test {
 protected:
  // 130 rows make tiles of 64, 64 and 2 rows.
  static constexpr size_t rows = 130, width = 64, hidden = 96;
  static constexpr uint32_t kernel = 0x1d71;
  static constexpr VELTDataType fp16 = VELTDataTypeFloat16;

  // Separate seeds give each tensor its own values, which are the same in every run.
  static std::vector<half> random_values(size_t n, float limit, uint32_t seed) {
    std::mt19937 engine(seed);
    std::vector<half> values(n);
    for (half& value : values) value = to_half(std::uniform_real_distribution(-limit, limit)(engine));
    return values;
  }
  void build_graph(int64_t slice_count, int64_t slice_size) {
    auto *z = graph.output("z", fp16, {rows, width}), *x = graph.input("x", fp16, {rows, width});
    auto* scratch = graph.intermediate(fp16, {slice_count, slice_size});
    graph.call(kernel, {z, scratch},
               {x, graph.constant<half>({hidden}, b0), graph.constant<half>({hidden / 32, width, 32}, w0),
                graph.constant<half>({width}, b1), graph.constant<half>({width / 32, hidden, 32}, w1)});
  }
  // Returns element (j, c) of a matrix with `inner` rows, which is stored in blocks of 32 columns.
  static double weight(const std::vector<half>& w, size_t inner, size_t j, size_t c) {
    // For inner = 64, row 2 and column 33, the block starts at 1 * 64 * 32 = 2048, and the element
    // is 2048 + 2 * 32 + 1 = 2113.
    return to_float(w[c / 32 * inner * 32 + j * 32 + c % 32]);
  }

  const std::vector<half> x = random_values(rows * width, 1, 1), w0 = random_values(width * hidden, 0.25f, 2),
                          b0 = random_values(hidden, 1, 3), w1 = random_values(hidden * width, 0.25f, 4),
                          b1 = random_values(width, 1, 5);
  static int64_t threads() { return static_cast<int64_t>(get_global_config().default_thread_count); }

  void expect_reference_result(int64_t slice_count) {
    // A slice has room for 64 rows of both widths: 64 * (64 + 96) = 10240 elements.
    build_graph(slice_count, 64 * (width + hidden));
    Context context(graph);
    std::vector<half> z(rows * width), in = x;
    ASSERT_EQ(context.run({bytes_of(z), bytes_of(in)}), 0) << context.last_message;
    for (size_t i = 0; i < rows; ++i) {
      std::vector<double> activations(hidden);
      for (size_t c = 0; c < hidden; ++c) {
        double sum = to_float(b0[c]);
        for (size_t j = 0; j < width; ++j) sum += to_float(x[i * width + j]) * weight(w0, width, j, c);
        // This is the exact gelu with erf, not the tanh approximation. A sum of 1 gives about
        // 0.841.
        activations[c] = sum / 2 * (1 + std::erf(sum / std::sqrt(2.0)));
      }
      for (size_t c = 0; c < width; ++c) {
        double sum = to_float(b1[c]);
        for (size_t j = 0; j < hidden; ++j) sum += activations[j] * weight(w1, hidden, j, c);
        ASSERT_NEAR(to_float(z[i * width + c]), sum, 4e-3) << i << " " << c;
      }
    }
  }

  HandMadeGraph graph;
};

TEST_F(FeedForward, EqualsItsDefinition) { expect_reference_result(threads()); }

// A graph that was compiled for fewer threads has a workspace with fewer slices.
TEST_F(FeedForward, AsManyWorkAsThereAreSlices) { expect_reference_result(1); }

// A graph without slices still yields a context, and the error only appears when it runs.
TEST_F(FeedForward, NobodyWorksWithoutASlice) {
  build_graph(0, 64 * (width + hidden));
  Context context(graph);
  std::vector<half> z(rows * width), in = x;
  EXPECT_EQ(context.run({bytes_of(z), bytes_of(in)}), -1);
  EXPECT_THAT(context.last_message, testing::HasSubstr("VELT_GRAPH: unexpected number of threads"));
}

TEST_F(FeedForward, SlicesHoldAllRowsOfATile) {
  // One element less than a full tile needs is already refused when the context is made, before
  // any kernel could write past its slice.
  build_graph(threads(), 64 * (width + hidden) - 1);
  EXPECT_EQ(VELTGraphContextMake(graph.image()).data, nullptr);
}

}  // namespace
}  // namespace velt::test
