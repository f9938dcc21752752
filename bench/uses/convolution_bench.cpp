// Layers of vision and sound, plain and transposed.
#include "bench/uses/uses.h"

#include <algorithm>
#include <bit>

namespace velt::bench {
namespace {

std::string numbers_of(std::initializer_list<size_t> sizes) {
  std::string text = "fp32[";
  for (const size_t size : sizes) text += (text.back() == '[' ? "" : ", ") + std::to_string(size);
  return text + "]{0.5}";
}

// `inputs` channels of a square image to `outputs`, by square windows; "same" in size but for the step.
struct layer_of_images { size_t inputs, outputs, size, window, step = 1, groups = 1, dilation = 1; };

use plain(const char* name, layer_of_images l) {
  const auto n = [](size_t x) { return std::to_string(x); };
  return graph(name + std::string(", ") + n(l.inputs) + " to " + n(l.outputs) + ", " + n(l.size) + " x " + n(l.size),
               "x: fp32[1, " + n(l.inputs) + ", " + n(l.size) + ", " + n(l.size) + "]",
               "conv(x: x, weight: " + numbers_of({l.outputs, l.inputs / l.groups, l.window, l.window}) +
                   ", groups: " + n(l.groups) + ", strides: [" + n(l.step) + ", " + n(l.step) + "], dilations: [" +
                   n(l.dilation) + ", " + n(l.dilation) + "], pad_type: \"same\")",
               [=](float* y, inputs x) {
                 const auto side = static_cast<ptrdiff_t>(l.size), step = static_cast<ptrdiff_t>(l.step),
                            out = (side + step - 1) / step;
                 const size_t from = l.inputs / l.groups, to = l.outputs / l.groups;
                 std::fill_n(y, l.outputs * static_cast<size_t>(out * out), 0.0f);
                 for (size_t k = 0; k < l.outputs; ++k)
                   for (size_t c = 0; c < from; ++c)
                     for (size_t place = 0; place < l.window * l.window; ++place) {
                       const auto shift = [&](size_t at) {
                         return (static_cast<ptrdiff_t>(at) - static_cast<ptrdiff_t>(l.window / 2)) *
                                static_cast<ptrdiff_t>(l.dilation);
                       };
                       const ptrdiff_t down = shift(place / l.window), across = shift(place % l.window),
                                       first = std::max<ptrdiff_t>(0, (step - 1 - across) / step),
                                       end = std::min(out, (side - across + step - 1) / step);
                       for (ptrdiff_t i = 0; i < out; ++i) {
                         if (i * step + down < 0 || i * step + down >= side) continue;
                         const float* const row = x[0] + (static_cast<ptrdiff_t>(k / to * from + c) * side +
                                                          i * step + down) * side + across;
                         float* const sums = y + (static_cast<ptrdiff_t>(k) * out + i) * out;
                         for (ptrdiff_t j = first; j < end; ++j) sums[j] += 0.5f * row[j * step];
                       }
                     }
               });
}

// Results as many times as large as their image. Each element adds its multiple of the window.
use transposed(const char* name, std::vector<size_t> image, size_t outputs, size_t window, size_t step,
               size_t groups = 1) {
  const auto n = [](size_t x) { return std::to_string(x); };
  const size_t channels = image[0], height = image.size() > 2 ? image[1] : 1, width = image.back();
  const bool is_row = image.size() == 2;
  const size_t pad = (window - step) / 2, rows = is_row ? 1 : step, tall = is_row ? 1 : window;
  return graph(name + std::string(", ") + n(channels) + " to " + n(outputs) + ", " + (is_row ? "" : n(height) + " x ") +
                   n(width),
               "x: fp32[1, " + n(channels) + ", " + (is_row ? "" : n(height) + ", ") + n(width) + "]",
               "conv_transpose(x: x, weight: " +
                   (is_row ? numbers_of({channels, outputs / groups, window})
                           : numbers_of({channels, outputs / groups, window, window})) +
                   ", groups: " + n(groups) + ", strides: [" + n(step) + (is_row ? "" : ", " + n(step)) +
                   "], pad_type: \"same\")",
               [=](float* y, inputs x) {
                 const auto i = [](size_t k) { return static_cast<ptrdiff_t>(k); };
                 const ptrdiff_t down = i(height * rows), across = i(width * step);
                 std::fill_n(y, outputs * height * rows * width * step, 0.0f);
                 for (size_t k = 0; k < outputs; ++k)
                   for (size_t c = 0; c < channels / groups; ++c)
                     for (size_t a = 0; a < height; ++a)
                       for (size_t ky = 0; ky < tall; ++ky) {
                         const ptrdiff_t to = i(a * rows + ky) - (is_row ? 0 : i(pad));
                         if (to < 0 || to >= down) continue;
                         const float* const row =
                             x[0] + ((k / (outputs / groups) * (channels / groups) + c) * height + a) * width;
                         float* const sums = y + (i(k) * down + to) * across;
                         for (size_t kx = 0; kx < window; ++kx)
                           for (size_t b = 0; b < width; ++b)
                             if (const ptrdiff_t at = i(b * step + kx) - i(pad); at >= 0 && at < across)
                               sums[at] += 0.5f * row[b];
                       }
               });
}

// Layers whose loops would take too long.
use alone(const char* name, const std::string& image, const std::string& weights, const std::string& dilations) {
  return graph(name, "x: fp32[1, " + image + "]",
               "conv(x: x, weight: fp32[" + weights + "]{0.5}, dilations: [" + dilations + "], pad_type: \"same\")");
}
use dilated(const char* name, const char* image, const char* weights, const char* dilations) {
  return beside(alone(name, image, weights, dilations), "dilation 2", alone("", image, weights, "2, 2"));
}

// A layer whose weights are mostly or partly zeros, beside one that has them all: `mask` has a bit for each of eight.
use pruned(const char* name, size_t window, uint8_t mask) {
  const size_t count = 128 * 128 * window * window;
  const std::string k = std::to_string(window), weights = "[128, 128, " + k + ", " + k + "]";
  const auto layer_of = [&](const std::string& w) {
    return graph(name, "x: fp32[1, 128, 28, 28]",
                 "w: fp32" + weights + " = " + w + "\n  y = conv(x: x, weight: w, pad_type: \"same\")");
  };
  return beside(layer_of("constexpr_sparse_to_dense(nonzero_data: fp32[" +
                         std::to_string(count / 8 * static_cast<size_t>(std::popcount(mask))) + "]{0.5}, mask: uint8[" +
                         std::to_string(count / 8) + "]{" + std::to_string(mask) +
                         "}) with (m2a_attr: list(\"VELT_pruned\"))"),
                "all", layer_of("constexpr_cast(source_val: fp16" + weights + "{0.5})"));
}

// The gradient of the weights, where a long signal has met them.
use long_signal(size_t n, size_t window) {
  const std::string size = std::to_string(n), taps = std::to_string(window);
  return graph("gradient of " + taps + " weights, signal of " + size,
               "d: fp32[1, 1, " + size + "], x: fp32[1, 1, " + size + "]",
               "conv_grad(dy: d, x: x, weight: fp32[1, 1, " + taps + "]{1}, has_input_grad: false, "
               "has_weight_grad: true, has_bias_grad: false, pad_type: \"same\")",
               [=](float* y, inputs x) {
                 std::fill_n(y, window, 0.0f);
                 for (size_t i = window / 2; i < n - window / 2; ++i)
                   for (size_t k = 0; k < window; ++k) y[k] += x[0][i] * x[1][i + k - window / 2];
               });
}

const uses layers{
    plain("3x3", {64, 64, 56, 3}),
    plain("3x3", {256, 256, 14, 3}),
    plain("3x3", {64, 8, 56, 3}),
    plain("3x3", {64, 33, 56, 3}),
    plain("3x3 in groups of 8", {64, 64, 56, 3, 1, 8}),
    plain("first 7x7, step 2", {3, 64, 224, 7, 2}),
    plain("first 3x3, step 2", {3, 32, 224, 3, 2}),
    plain("first 5x5, grey", {1, 32, 28, 5}),
    plain("1x1", {256, 64, 56, 1}),
    plain("depthwise 3x3", {96, 96, 56, 3, 1, 96}),
    plain("depthwise 3x3", {512, 512, 7, 3, 1, 512}),
    plain("depthwise 3x3, dilation 2", {96, 96, 56, 3, 1, 96, 2}),
    plain("depthwise 5x5", {960, 960, 7, 5, 1, 960}),
    plain("3x3, step 2", {64, 128, 56, 3, 2}),
    plain("3x3", {64, 3, 272, 3}),
    dilated("3x3, dilation 6, 2048 to 256, 33 x 33", "2048, 33, 33", "256, 2048, 3, 3", "6, 6"),
    dilated("3x3, dilation 12, 2048 to 256, 33 x 33", "2048, 33, 33", "256, 2048, 3, 3", "12, 12"),
    dilated("3x3, dilation 18, 2048 to 256, 33 x 33", "2048, 33, 33", "256, 2048, 3, 3", "18, 18"),
    dilated("3x3, dilation 12, 256 to 21, 65 x 65", "256, 65, 65", "21, 256, 3, 3", "12, 12"),
    dilated("3x3, dilation 18, 256 to 21, 65 x 65", "256, 65, 65", "21, 256, 3, 3", "18, 18"),
    beside(alone("3x3, 64 to 3, 720 x 1280", "64, 720, 1280", "3, 64, 3, 3", "1, 1"), "16 of 240 x 240",
           alone("", "64, 240, 240", "3, 64, 3, 3", "1, 1"), 16),
    beside(alone("3x1x1, 64 to 64, 16 x 28 x 28", "64, 16, 28, 28", "64, 64, 3, 1, 1", "1, 1, 1"), "3x1, 16 x 784",
           alone("", "64, 16, 784", "64, 64, 3, 1", "1, 1")),
    pruned("3x3, 128 to 128, 28 x 28, half of the weights", 3, 85),
    pruned("3x3, 128 to 128, 28 x 28, a quarter of the weights", 3, 17),
    pruned("1x1, 128 to 128, 28 x 28, a quarter of the weights", 1, 17),
    long_signal(131072, 1025),
    long_signal(1000000, 3),
    transposed("transposed 2x2, step 2", {64, 56, 56}, 32, 2, 2),
    transposed("transposed 2x2, step 2", {256, 14, 14}, 128, 2, 2),
    transposed("transposed 4x4, step 2", {64, 28, 28}, 32, 4, 2),
    transposed("transposed 4x4, step 2", {64, 56, 56}, 3, 4, 2),
    transposed("transposed 3x3, step 2", {64, 28, 28}, 64, 3, 2),
    transposed("transposed depthwise 4x4, step 2", {64, 28, 28}, 64, 4, 2, 64),
    transposed("transposed row, 16 by 8", {128, 400}, 64, 16, 8),
    transposed("a signal from its spectra", {258, 500}, 1, 256, 64),
};

}  // namespace
}  // namespace velt::bench
