// Small windows over single channels: lines of the input are read where they lie.
#include "foundation/config.h"
#include "kernels/activation/activation.h"
#include "kernels/convolution/depthwise_kernels.h"
#include "kernels/convolution/engines.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/gemm/matrix.h"
#include "platform/parallel.h"

#include <algorithm>
#include <limits>
#include <vector>

namespace velt {
namespace {

constexpr size_t least_shared = size_t{1} << 16, long_share = size_t{1} << 20;       // products
constexpr size_t most_results = size_t{1} << 13;                                     // of a call

class depthwise_convolution {
 public:
  explicit depthwise_convolution(const convolution& of)
      : of_(of), add_(for_this_processor(depthwise_table).add[of.columns.window == 5][of.columns.step - 1]),
        zeros_(static_cast<size_t>(of.columns.in) + 1) {}      // there is an address for no elements, too

  bool run() const {
    if (!add_) return false;
    const size_t channels = of_.groups * of_.outputs, planes = of_.images * channels;
    const auto results = static_cast<size_t>(of_.rows.out * of_.columns.out);
    const size_t products = planes * results * static_cast<size_t>(of_.rows.window * of_.columns.window),
                 threads = products < least_shared ? 1 : thread_count_for(of_.threads);
    // All threads end together, unless something else holds one of them up: then the others take parts of a long share.
    const size_t shares = std::min(planes, threads * (1 + products / threads / long_share));
    // What is normalized should still be in the first cache.
    const size_t together = of_.outputs > 1 ? 1 : std::max<size_t>(1, most_results / results);
    parallel_apply(shares, threads, [&](size_t i, size_t) {
      const auto [begin, end] = even_share(planes, i, shares);
      for (size_t k = begin, n; k < end; k += n) {
        n = std::min({together, end - k, channels - k % channels});
        add(k / channels, k % channels, n);
      }
    });
    return true;
  }

 private:
  // Neighbouring channels; where several share an input, one at a time.
  void add(size_t image, size_t channel, size_t count) const {
    const VELTActivationFunction function = of_.activation.function;
    const bool is_relu = function == VELTActivationFunctionReLU, is_relu6 = function == VELTActivationFunctionReLU6;
    add_({.in = static_cast<const float*>(of_.input.at(image, channel / of_.outputs, 0, 0)),
          .outside = zeros_.data(),
          .out = static_cast<float*>(of_.output.at(image, channel, 0, 0)),
          .in_line = of_.input.row,
          .out_line = of_.output.row,
          .in_channel = of_.input.channel,
          .out_channel = of_.output.channel,
          .rows = of_.rows,
          .columns = of_.columns,
          .channels = count,
          .weights = of_.weights + channel * static_cast<size_t>(of_.rows.window * of_.columns.window),
          .bias = of_.bias ? of_.bias + channel : nullptr,
          .begins_with_bias = of_.start != sum_start::zero,
          .is_rectified = is_relu || is_relu6,
          .most = is_relu6 ? 6 : std::numeric_limits<float>::infinity()});
    const auto rows = static_cast<size_t>(of_.rows.out), columns = static_cast<size_t>(of_.columns.out);
    for (size_t c = channel; c < channel + count; ++c) {
      for (size_t y = 0; y < rows && !is_relu && !is_relu6; ++y) {
        void* const line = of_.output.at(image, c, y, 0);
        apply_bias_and_activation(VELTDataTypeFloat32, line, line, of_.activation, columns, 0);
      }
      finish_results(of_, c, of_.output.at(image, c, 0, 0), rows * columns);
    }
  }

  const convolution& of_;
  void (*const add_)(const channel_sums&);
  const std::vector<float> zeros_;
};

}  // namespace

bool convolve_channels(const convolution& of) { return depthwise_convolution(of).run(); }

}  // namespace velt
