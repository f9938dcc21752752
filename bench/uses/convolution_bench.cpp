// Layers of vision and sound, plain and transposed.
#include "bench/uses/uses.h"

#include <algorithm>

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
    transposed("transposed 2x2, step 2", {64, 56, 56}, 32, 2, 2),
    transposed("transposed 2x2, step 2", {256, 14, 14}, 128, 2, 2),
    transposed("transposed 4x4, step 2", {64, 28, 28}, 32, 4, 2),
    transposed("transposed 4x4, step 2", {64, 56, 56}, 3, 4, 2),
    transposed("transposed 3x3, step 2", {64, 28, 28}, 64, 3, 2),
    transposed("transposed depthwise 4x4, step 2", {64, 28, 28}, 64, 4, 2, 64),
    transposed("transposed row, 16 by 8", {128, 400}, 64, 16, 8),
};

}  // namespace
}  // namespace velt::bench
