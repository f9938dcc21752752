// Whether `convolve` takes the fastest way: layers as people have them, at random, each computed in all ways that take
// it, on one thread or on all. Prints those for which the chosen way takes more than 1.15 times as long as the fastest.
#include "bench/support/arrays.h"
#include "kernels/convolution/ways.h"
#include "kernels/convolution/weights.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <iterator>
#include <random>
#include <string>
#include <vector>

namespace velt::bench {
namespace {

// Owns the arrays that all drawn layers share, so they are filled only once and no layer may be
// used after this object is gone. The seed differs between runs, so the printed description is
// what identifies a layer later.
class random_layers {
 public:
  convolution next() {
    convolution of;
    do of = draw();
    // Rejects layers that would take too long, lack output rows or columns, or need more elements
    // than the large arrays have. The weights are counted as panels, since they may be read in
    // that form.
    while (products(of) > 4e8 || std::max(elements(of.input, of), elements(of.output, of)) > most ||
           of.rows.out < 1 || of.columns.out < 1 ||
           of.groups * panel_elements(of.outputs, of.terms(), panel_width) > most);
    of.weights = weights_.data.get(), of.bias = bias_.data.get();
    of.input.data = input_.data.get(), of.output.data = output_.data.get();
    if (of.input.type == VELTDataTypeFloat16) of.input.data = halves_.data.get();
    // Weights are kept as panels where that is of use, unless the caller's own are read.
    if (!of.are_turned && below(2)) of.are_panels = count_panels(of) != 0;
    return of;
  }

  // Gaps hold no inputs and cost no products. With a step of 3 in a transposed layer, one position
  // in 3 * 3 = 9 counts.
  static double products(const convolution& of) {
    return static_cast<double>(of.images * of.groups * of.outputs * of.terms()) *
           static_cast<double>(of.rows.out * of.columns.out) / static_cast<double>(of.row_gap * of.column_gap);
  }

 private:
  // 2^24 elements, which makes 64 MiB for an array of floats.
  static constexpr size_t most = size_t{1} << 24;

  size_t below(size_t n) { return random_() % n; }
  // Repeated entries act as weights: of the ten steps below, six are 1, three are 2 and one is 3.
  // An empty list would make `below` divide by zero.
  template <class T> T any(std::initializer_list<T> of) { return of.begin()[below(of.size())]; }
  static size_t elements(const image_planes& planes, const convolution& of) {
    return of.images * static_cast<size_t>(planes.image);
  }

  convolution draw() {
    const auto channels = [&] {
      return any<size_t>({1, 2, 3, 3, 4, 6, 8, 10, 12, 16, 16, 21, 24, 32, 32, 40, 48, 64, 64, 80, 96, 100, 128, 128,
                          160, 192, 256, 320, 384, 512, 768, 1024});
    };
    const auto length = [&] {
      return any<int64_t>({1, 2, 4, 5, 7, 8, 10, 13, 14, 16, 20, 26, 28, 32, 40, 48, 52, 56, 64, 80, 100, 112, 128, 160,
                           200, 224, 256, 320, 416, 512, 640});
    };
    struct window { int64_t rows, columns; };
    const auto [rows, columns] = any<window>({{1, 1}, {1, 1}, {1, 1}, {3, 3}, {3, 3}, {3, 3}, {3, 3}, {5, 5}, {7, 7},
                                              {1, 7}, {7, 1}, {1, 3}, {3, 1}, {2, 2}, {4, 4}});
    // Only windows with several rows and step 1 can be dilated, so 1x7 stays dense while 7x1 may
    // not. At least three in four images are expected to be square.
    const int64_t step = any({1, 1, 1, 1, 1, 1, 2, 2, 2, 3}),
                  dilation = step == 1 && rows > 1 ? any({1, 1, 1, 1, 2, 4}) : 1,
                  height = length(), width = below(4) ? height : length();
    // Windows of one element are never depthwise. If a layer is drawn as both depthwise and
    // grouped, depthwise decides the number of groups.
    const bool is_transposed = below(6) == 0, is_depthwise = rows * columns > 1 && below(4) == 0,
               is_grouped = below(10) == 0;
    convolution of;
    of.images = any<size_t>({1, 1, 1, 1, 1, 8});
    of.groups = is_depthwise ? channels() : is_grouped ? any<size_t>({2, 4, 8, 32}) : 1;
    of.inputs = is_depthwise ? 1 : channels();
    of.outputs = is_depthwise ? any<size_t>({1, 1, 1, 1, 2}) : channels();
    // A plain axis of 64 with kernel 7 and dilation 2 has 3 * 2 = 6 before it and a span of 13,
    // which gives 64 + 12 - 13 + 1 = 64 outputs. A transposed one turns its step into gaps: 5
    // inputs with step 3 become 13 positions and 15 outputs, and a kernel of 4 gets 4 - 1 - (4 - 3
    // + 1) / 2 = 2 before it.
    const auto axis = [&](int64_t in, int64_t kernel) -> window_axis {
      const int64_t before = below(5) ? kernel / 2 * dilation : 0, span = (kernel - 1) * dilation + 1;
      if (!is_transposed) return {in, (in + 2 * before - span) / step + 1, kernel, step, dilation, before};
      const int64_t wide = (in - 1) * step + 1, out = in * step;
      return {wide, out, kernel, 1, dilation, span - 1 - (span - step + 1) / 2};
    };
    of.rows = axis(height, rows), of.columns = axis(width, columns);
    if (is_transposed) of.row_gap = of.column_gap = step, of.are_turned = true;
    // Uses the height and width without gaps, since `rows.in` and `columns.in` of a transposed
    // layer count positions that aren't stored.
    of.input = packed_planes(nullptr, of.groups * of.inputs, height, width);
    of.output = packed_planes(nullptr, of.groups * of.outputs, of.rows.out, of.columns.out);
    if (below(4) == 0) of.input.type = of.output.type = VELTDataTypeFloat16;
    of.activation.function = any({VELTActivationFunctionIdentity, VELTActivationFunctionReLU});
    of.order = any({term_order::row_column_channel, term_order::row_column_channel, term_order::row_channel_column});
    if (below(8) == 0) of.order = term_order::row_column_channel, of.start = sum_start::bias;
    of.threads = any({1, 1, 0});
    return of;
  }

  std::mt19937 random_{std::random_device()()};
  const array<float> input_{most, -1, 1}, output_{most, 0, 0}, weights_{most, -1, 1}, bias_{4096, -1, 1};
  const array<half> halves_{most, -1, 1};
};

double nanoseconds(const convolution_way& way, const convolution& of) {
  const auto start = std::chrono::steady_clock::now();
  convolve_by(way, of);
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count();
}

// The least times of some ways, which run by turns: what disturbs one of them disturbs the others.
std::vector<double> time_by_turns(const std::vector<const convolution_way*>& ways, const convolution& of) {
  // Larger than any real time, as 1e18 ns are more than 30 years, so the first round replaces it.
  std::vector<double> least(ways.size(), 1e18);
  double all = 0;
  // Slow ways still run 4 times, which gives a disturbed or cold first run the chance to be
  // beaten. Two ways of 0.05 ms each reach only 10 ms in total and stop at the limit of 100
  // rounds.
  for (int round = 0; round < 4 || (all < 2e7 && round < 100); ++round)
    for (size_t i = 0; i < ways.size(); ++i) {
      const double time = nanoseconds(*ways[i], of);
      least[i] = std::min(least[i], time), all += time;
    }
  return least;
}

// `order` and `start` appear as the numbers of their enumerators. Panels, halves and threads are
// mentioned only where they differ from the plain case.
std::string describe(const convolution& of) {
  const auto axis = [](const window_axis& a) {
    return std::to_string(a.in) + "->" + std::to_string(a.out) + " by " + std::to_string(a.window) + "/" +
           std::to_string(a.step) + "/" + std::to_string(a.dilation);
  };
  return std::to_string(of.images) + " x " + std::to_string(of.groups) + " x " + std::to_string(of.inputs) + "->" +
         std::to_string(of.outputs) + ", " + axis(of.rows) + ", " + axis(of.columns) + ", gap " +
         std::to_string(of.column_gap) + ", order " + std::to_string(static_cast<int>(of.order)) + ", start " +
         std::to_string(static_cast<int>(of.start)) + (of.are_panels ? ", panels" : "") +
         (of.input.type == VELTDataTypeFloat16 ? ", halves" : "") +
         (of.threads == 0 ? ", all threads" : "");
}

void chosen_ways(benchmark::State& state) {
  constexpr int layers = 400;
  random_layers random;
  double fine = 0;
  for (auto _ : state)
    for (int i = 0; i < layers; ++i) {
      // All steps below need the simplified layer: a way that takes it might not take the one that
      // was drawn.
      const convolution of = simplified(random.next());
      std::vector<const convolution_way*> ways;
      std::ranges::copy_if(convolution_ways(), std::back_inserter(ways), [&](auto* way) { return way->takes(of); });
      const std::vector<double> times = time_by_turns(ways, of);
      // Compares addresses, so `fastest_way` must return an element of `convolution_ways()` that
      // takes this layer. The positions in `ways` and `times` correspond.
      const auto chosen = std::ranges::find(ways, &fastest_way(of)) - ways.begin(),
                 best = std::ranges::min_element(times) - times.begin();
      // Never below 1, since `best` has the least time. With 2.2 ms against 2.0 ms the ratio is
      // 1.10 and the choice counts as fine; with 2.4 ms it is 1.20 and gets printed.
      const double ratio = times[chosen] / times[best];
      if (ratio <= 1.15) ++fine;
      else std::printf("%4.2f  %s instead of %s: %s\n", ratio, ways[chosen]->name, ways[best]->name,
                       describe(of).c_str());
    }
  state.counters["fine"] = fine / layers;
}
// The count is fixed because `fine` is divided by the layers of a single iteration.
BENCHMARK(chosen_ways)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace velt::bench
