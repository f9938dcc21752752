// Convolutions whose weights are mostly zero, beside the same layers with all their weights.
#include "bench/support/arrays.h"
#include "kernels/convolution/convolution.h"
#include "kernels/convolution/weights.h"

#include <random>
#include <string>
#include <vector>

namespace velt::bench {
namespace {

struct shape { size_t size, channels, window; };
constexpr shape shapes[] = {{56, 64, 3}, {28, 128, 3}, {14, 256, 3}, {28, 256, 1}};

// One image, as many channels on both sides, a tenth of the weights.
struct layer {
  array<float> x, y, panels;
  std::vector<placed_weight> weights;
  std::vector<size_t> ends;
  listed_weights listed;
  convolution of;

  explicit layer(const shape& s, size_t threads)
      : x(s.channels * s.size * s.size, -1, 1), y(s.channels * s.size * s.size, 0, 0),
        panels(panel_elements(s.channels, s.channels * s.window * s.window, 32), -1, 1) {
    std::mt19937 random(1);
    for (uint32_t o = 0; o < s.channels; ++o) {
      for (uint32_t i = 0; i < s.channels; ++i)
        for (uint32_t r = 0; r < s.window; ++r)
          for (uint32_t c = 0; c < s.window; ++c)
            if (random() % 10 == 0) weights.push_back({i, r, c, 0.5f});
      ends.push_back(weights.size());
    }
    listed = {weights.data(), ends.data()};
    const auto i = [](size_t n) { return static_cast<ptrdiff_t>(n); };
    const image_planes planes{nullptr, VELTDataTypeFloat32, i(s.channels * s.size * s.size), i(s.size * s.size),
                              i(s.size), 1};
    of.inputs = of.outputs = s.channels;
    of.rows = of.columns = {i(s.size), i(s.size), i(s.window), 1, 1, i(s.window / 2)};
    of.input = of.output = planes;
    of.input.data = x.data.get();
    of.output.data = y.data.get();
    of.threads = threads;
  }
};

void run(benchmark::State& state, const shape& s, size_t threads, bool is_sparse) {
  layer l(s, threads);
  if (is_sparse) l.of.listed = &l.listed;
  else l.of.weights = l.panels.data.get(), l.of.are_panels = true;
  for (auto _ : state) convolve(l.of);
  const size_t weights = is_sparse ? l.weights.size() : s.channels * s.channels * s.window * s.window;
  state.counters["flop/s"] = benchmark::Counter(2.0 * static_cast<double>(weights * s.size * s.size),
                                                benchmark::Counter::kIsIterationInvariantRate);
}

const bool registered = [] {
  for (const size_t threads : {1, 8})
    for (const shape& s : shapes)
      for (const bool is_sparse : {false, true}) {
        const std::string name = std::to_string(s.window) + "x" + std::to_string(s.window) + " " +
                                 std::to_string(s.size) + " " + std::to_string(s.channels) + " threads " +
                                 std::to_string(threads) + (is_sparse ? "/sparse" : "/dense");
        benchmark::RegisterBenchmark(name.c_str(), run, s, threads, is_sparse)->UseRealTime();
      }
  return true;
}();

}  // namespace
}  // namespace velt::bench
