// Checks whether `convolve` selects the fastest algorithm. Draws random convolutions with sizes that are common in
// networks, and measures all algorithms that support them, on one thread or on all. Prints the convolutions for which
// the selected algorithm takes more than 1.15 times as long as the fastest one.
#include "bench/support/arrays.h"
#include "kernels/convolution/algorithms.h"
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

// Draws convolutions that point into arrays which this object owns and reuses for every layer. A
// convolution is therefore valid only as long as the object lives, and each run overwrites the
// output of the one before.
class random_layers {
 public:
  convolution next_layer() {
    convolution conv;
    do conv = draw_layer();
    // Draws again until the layer is cheap enough to time, has at least one output row and column,
    // and its images and packed weights fit in the large arrays.
    while (count_macs(conv) > 4e8 ||
           std::max(count_elements(conv.input, conv), count_elements(conv.output, conv)) > max_elements ||
           conv.y_axis.out_size < 1 || conv.x_axis.out_size < 1 ||
           conv.groups * packed_panel_floats(conv.output_channels, conv.weights_per_output(), panel_width) >
               max_elements);
    conv.weights = weights_.data.get(), conv.bias = bias_.data.get();
    conv.input.data = input_.data.get(), conv.output.data = output_.data.get();
    // Half-precision inputs need an array of their own, because the bits of floats read as halves
    // would give unintended values. The output needs none, since it is only written and halves
    // take less space than floats.
    if (conv.input.type == VELTDataTypeFloat16) conv.input.data = fp16_input_.data.get();
    // Half of the convolutions get packed weight panels, if an algorithm uses them and the weights aren't transposed.
    if (!conv.has_transposed_weights && random_below(2)) conv.has_weight_panels = packed_weight_floats(conv) != 0;
    return conv;
  }

  // Transposed convolutions have gaps between their inputs, and only one position in
  // `input_row_dilation * input_column_dilation` holds data. With step 2, a quarter of the
  // products remain.
  static double count_macs(const convolution& conv) {
    return static_cast<double>(conv.images * conv.groups * conv.output_channels * conv.weights_per_output()) *
           static_cast<double>(conv.y_axis.out_size * conv.x_axis.out_size) /
           static_cast<double>(conv.input_row_dilation * conv.input_column_dilation);
  }

 private:
  static constexpr size_t max_elements = size_t{1} << 24;

  size_t random_below(size_t n) { return random_() % n; }
  // An option listed several times is drawn more often: 3x3 windows make up 4 of the 15 entries
  // below. The list must not be empty, as `random_below` divides by its size.
  template <class T> T pick(std::initializer_list<T> options) { return options.begin()[random_below(options.size())]; }
  static size_t count_elements(const image_planes& planes, const convolution& conv) {
    return conv.images * static_cast<size_t>(planes.image_stride);
  }

  // Fills in everything but the data and the weight panels, which `next_layer` adds. The output
  // size can come out below 1; `next_layer` rejects such layers.
  convolution draw_layer() {
    const auto pick_channels = [&] {
      return pick<size_t>({1, 2, 3, 3, 4, 6, 8, 10, 12, 16, 16, 21, 24, 32, 32, 40, 48, 64, 64, 80, 96, 100, 128, 128,
                           160, 192, 256, 320, 384, 512, 768, 1024});
    };
    const auto pick_length = [&] {
      return pick<int64_t>({1, 2, 4, 5, 7, 8, 10, 13, 14, 16, 20, 26, 28, 32, 40, 48, 52, 56, 64, 80, 100, 112, 128,
                            160, 200, 224, 256, 320, 416, 512, 640});
    };
    struct window_size { int64_t rows, columns; };
    const auto [rows, columns] = pick<window_size>({{1, 1}, {1, 1}, {1, 1}, {3, 3}, {3, 3}, {3, 3}, {3, 3}, {5, 5},
                                                    {7, 7}, {1, 7}, {7, 1}, {1, 3}, {3, 1}, {2, 2}, {4, 4}});
    const int64_t step = pick({1, 1, 1, 1, 1, 1, 2, 2, 2, 3}),
                  dilation = step == 1 && rows > 1 ? pick({1, 1, 1, 1, 2, 4}) : 1,
                  height = pick_length(), width = random_below(4) ? height : pick_length();
    const bool is_transposed = random_below(6) == 0, is_depthwise = rows * columns > 1 && random_below(4) == 0,
               is_grouped = random_below(10) == 0;
    convolution conv;
    conv.images = pick<size_t>({1, 1, 1, 1, 1, 8});
    conv.groups = is_depthwise ? pick_channels() : is_grouped ? pick<size_t>({2, 4, 8, 32}) : 1;
    conv.input_channels = is_depthwise ? 1 : pick_channels();
    conv.output_channels = is_depthwise ? pick<size_t>({1, 1, 1, 1, 2}) : pick_channels();
    // Without transposition, 56 inputs and a window of 3 with padding 1 and step 1 give (56 + 2 -
    // 3) / 1 + 1 = 56 outputs. A transposed axis becomes one of step 1 over inputs spread apart by
    // `step`: 4 inputs with step 2 span (4 - 1) * 2 + 1 = 7 positions and give 4 * 2 = 8 outputs.
    // The padding before them, for a window of 3, is 3 - 1 - (3 - 2 + 1) / 2 = 1.
    const auto make_axis = [&](int64_t in, int64_t window) -> window_axis {
      const int64_t before = random_below(5) ? window / 2 * dilation : 0, span = (window - 1) * dilation + 1;
      if (!is_transposed) return {in, (in + 2 * before - span) / step + 1, window, step, dilation, before};
      const int64_t dilated_in = (in - 1) * step + 1, out = in * step;
      return {dilated_in, out, window, 1, dilation, span - 1 - (span - step + 1) / 2};
    };
    conv.y_axis = make_axis(height, rows), conv.x_axis = make_axis(width, columns);
    if (is_transposed) conv.input_row_dilation = conv.input_column_dilation = step, conv.has_transposed_weights = true;
    // The planes get the stored height and width, not the spread-out `in_size` of the axes, since
    // the gaps of a transposed input take no memory.
    conv.input = make_contiguous_planes(nullptr, conv.groups * conv.input_channels, height, width);
    conv.output =
        make_contiguous_planes(nullptr, conv.groups * conv.output_channels, conv.y_axis.out_size, conv.x_axis.out_size);
    if (random_below(4) == 0) conv.input.type = conv.output.type = VELTDataTypeFloat16;
    conv.activation.function = pick({VELTActivationFunctionIdentity, VELTActivationFunctionReLU});
    conv.accumulation = pick({accumulation_order::row_column_channel, accumulation_order::row_column_channel,
                              accumulation_order::row_channel_column});
    // A sum that starts with the bias is drawn only together with this order, so the order picked
    // above is overridden.
    if (random_below(8) == 0)
      conv.accumulation = accumulation_order::row_column_channel, conv.initial_sum = sum_start::bias;
    conv.threads = pick({1, 1, 0});
    return conv;
  }

  std::mt19937 random_{std::random_device()()};
  const array<float> input_{max_elements, -1, 1}, output_{max_elements, 0, 0}, weights_{max_elements, -1, 1},
      bias_{4096, -1, 1};
  const array<half> fp16_input_{max_elements, -1, 1};
};

double measure_nanoseconds(const convolution_algorithm& algorithm, const convolution& conv) {
  const auto start = std::chrono::steady_clock::now();
  convolve_with(algorithm, conv);
  return std::chrono::duration<double, std::nano>(std::chrono::steady_clock::now() - start).count();
}

// Returns the minimum time of each algorithm. The algorithms take turns, so that other load on the machine slows down
// all of them.
std::vector<double> measure_in_turns(const std::vector<const convolution_algorithm*>& algorithms,
                                     const convolution& conv) {
  std::vector<double> min_times(algorithms.size(), 1e18);
  double total_time = 0;
  // Runs at least 4 rounds, then goes on until the times of all algorithms add up to 20 ms, or for
  // 100 rounds. Three algorithms of 1 ms each stop after 7 rounds, at 21 ms.
  for (int round = 0; round < 4 || (total_time < 2e7 && round < 100); ++round)
    for (size_t i = 0; i < algorithms.size(); ++i) {
      const double time = measure_nanoseconds(*algorithms[i], conv);
      min_times[i] = std::min(min_times[i], time), total_time += time;
    }
  return min_times;
}

// For a transposed axis, the first size includes the gaps: 4 rows with step 2 and a window of 3
// are described as `7->8 by 3/1/1`. `draw_layer` gives rows and columns the same gap, so one
// number is printed for both.
std::string describe(const convolution& conv) {
  const auto describe_axis = [](const window_axis& a) {
    return std::to_string(a.in_size) + "->" + std::to_string(a.out_size) + " by " + std::to_string(a.window_size) +
           "/" + std::to_string(a.step) + "/" + std::to_string(a.dilation);
  };
  return std::to_string(conv.images) + " x " + std::to_string(conv.groups) + " x " +
         std::to_string(conv.input_channels) + "->" + std::to_string(conv.output_channels) + ", " +
         describe_axis(conv.y_axis) + ", " + describe_axis(conv.x_axis) + ", gap " +
         std::to_string(conv.input_column_dilation) + ", order " + std::to_string(static_cast<int>(conv.accumulation)) +
         ", start " + std::to_string(static_cast<int>(conv.initial_sum)) + (conv.has_weight_panels ? ", panels" : "") +
         (conv.input.type == VELTDataTypeFloat16 ? ", halves" : "") + (conv.threads == 0 ? ", all threads" : "");
}

void chosen_ways(benchmark::State& state) {
  constexpr int layers = 400;
  random_layers random;
  double fast_choices = 0;
  for (auto _ : state)
    for (int i = 0; i < layers; ++i) {
      // Simplified first, so that the list of algorithms, the times and the choice all refer to
      // the same convolution.
      const convolution conv = simplify_convolution(random.next_layer());
      std::vector<const convolution_algorithm*> algorithms;
      std::ranges::copy_if(convolution_algorithms(), std::back_inserter(algorithms),
                           [&](auto* algorithm) { return algorithm->supports(conv); });
      const std::vector<double> times = measure_in_turns(algorithms, conv);
      // The choice is found by its address, so `fastest_algorithm` has to return one of the listed
      // algorithms that support `conv`. Its position then indexes `times`.
      const auto chosen_index = std::ranges::find(algorithms, &fastest_algorithm(conv)) - algorithms.begin(),
                 fastest_index = std::ranges::min_element(times) - times.begin();
      // At least 1, as the divisor is the minimum. A choice that takes 1.3 ms instead of 1.0 ms is
      // printed with 1.30, while 1.1 ms counts as fine.
      const double ratio = times[chosen_index] / times[fastest_index];
      if (ratio <= 1.15) ++fast_choices;
      else
        std::printf("%4.2f  %s instead of %s: %s\n", ratio, algorithms[chosen_index]->name,
                    algorithms[fastest_index]->name, describe(conv).c_str());
    }
  state.counters["fine"] = fast_choices / layers;
}
// One iteration already covers all 400 layers. More would keep adding to `fast_choices`, and the
// share in `fine` could exceed 1.
BENCHMARK(chosen_ways)->Iterations(1)->Unit(benchmark::kSecond);

}  // namespace
}  // namespace velt::bench
