// Convolutions with sparse weights, compared with dense convolutions of the same shapes.
#include "bench/support/arrays.h"
#include "kernels/convolution/convolution.h"
#include "kernels/convolution/weights.h"

#include <random>
#include <string>
#include <vector>

namespace velt::bench {
namespace {

// Images have `size` rows and columns, and windows are square too.
struct shape { size_t size, channels, window; };
constexpr shape shapes[] = {{56, 64, 3}, {28, 128, 3}, {14, 256, 3}, {28, 256, 1}};

// A convolution of one image, with as many output channels as input channels. A tenth of the sparse weights isn't zero.
struct layer {
  array<float> x, y, panels;
  std::vector<sparse_weight> weights;
  std::vector<size_t> channel_ends;
  sparse_weight_list weight_list;
  convolution conv;

  explicit layer(const shape& s, size_t threads)
      : x(s.channels * s.size * s.size, -1, 1), y(s.channels * s.size * s.size, 0, 0),
        panels(packed_panel_floats(s.channels, s.channels * s.window * s.window, 32), -1, 1) {
    // The fixed seed gives the same pattern of weights in each run of the program, which keeps
    // results comparable.
    std::mt19937 random(1);
    // Weights are stored by output channel, then input channel, row and column. The entry o of
    // `channel_ends` is the index after the last weight of channel o: if the first two channels
    // have 55 and 60 weights, it starts with 55, 115.
    for (uint32_t o = 0; o < s.channels; ++o) {
      for (uint32_t i = 0; i < s.channels; ++i)
        for (uint32_t r = 0; r < s.window; ++r)
          for (uint32_t c = 0; c < s.window; ++c)
            if (random() % 10 == 0) weights.push_back({i, r, c, 0.5f});
      channel_ends.push_back(weights.size());
    }
    // The pointers are taken after the loops, since a vector may move its elements while it grows.
    weight_list = {weights.data(), channel_ends.data()};
    const auto to_signed = [](size_t n) { return static_cast<ptrdiff_t>(n); };
    // Distances between images, channels, rows and columns, in elements. For 64 channels of 56 x
    // 56 they are 200704, 3136, 56 and 1.
    const image_planes planes{nullptr, VELTDataTypeFloat32, to_signed(s.channels * s.size * s.size),
                              to_signed(s.size * s.size), to_signed(s.size), 1};
    conv.input_channels = conv.output_channels = s.channels;
    // The last value, 1 for a window of 3 and 0 for a window of 1, is the padding that keeps the
    // output as large as the input.
    conv.y_axis = conv.x_axis = {to_signed(s.size), to_signed(s.size), to_signed(s.window), 1, 1,
                                 to_signed(s.window / 2)};
    conv.input = conv.output = planes;
    conv.input.data = x.data.get();
    conv.output.data = y.data.get();
    conv.threads = threads;
  }
};

void run_layer(benchmark::State& state, const shape& s, size_t threads, bool is_sparse) {
  layer l(s, threads);
  if (is_sparse) l.conv.sparse = &l.weight_list;
  else l.conv.weights = l.panels.data.get(), l.conv.has_weight_panels = true;
  for (auto _ : state) convolve(l.conv);
  // Sparse layers count just their nonzero weights, so the rates compare the speed per useful
  // operation, not the time of a layer. The first dense shape has 36864 weights, each with a
  // multiplication and an addition at 3136 positions, or 231 million operations.
  const size_t weights = is_sparse ? l.weights.size() : s.channels * s.channels * s.window * s.window;
  state.counters["flop/s"] = benchmark::Counter(2.0 * static_cast<double>(weights * s.size * s.size),
                                                benchmark::Counter::kIsIterationInvariantRate);
}

// The initializer runs before main and registers the benchmarks; the value itself carries no
// information.
const bool registered = [] {
  for (const size_t threads : {1, 8})
    for (const shape& s : shapes)
      for (const bool is_sparse : {false, true}) {
        const std::string name = std::to_string(s.window) + "x" + std::to_string(s.window) + " " +
                                 std::to_string(s.size) + " " + std::to_string(s.channels) + " threads " +
                                 std::to_string(threads) + (is_sparse ? "/sparse" : "/dense");
        // Wall time is used because the processor time of the main thread would miss the work of
        // the others.
        benchmark::RegisterBenchmark(name.c_str(), run_layer, s, threads, is_sparse)->UseRealTime();
      }
  return true;
}();

}  // namespace
}  // namespace velt::bench
