// Convolutions and transposed convolutions of images and signals.
#include "bench/uses/uses.h"

#include <algorithm>
#include <bit>

namespace velt::bench {
namespace {

// Builds the text of convolution models from a few numbers, together with something to compare
// them with. convolution, transposed_convolution and signal_weight_gradient bring their own loops,
// which add up one window position at a time over whole rows; the dilated and pruned cases are
// measured against a second model through relative_to. Weights are a constant 0.5 written into the
// model text by constant_text, so the loops multiply by 0.5f and need no array of weights.
// Changing that constant means changing the loops too.
std::string constant_text(std::initializer_list<size_t> sizes) {
  std::string text = "fp32[";
  // The text ends in '[' only before the first size, so that one gets no comma: {64, 3} becomes
  // "fp32[64, 3]{0.5}".
  for (const size_t size : sizes) text += (text.back() == '[' ? "" : ", ") + std::to_string(size);
  return text + "]{0.5}";
}

// A convolution of a square image with square windows. Padding is "same", so the output has the size of the image
// divided by the stride. `inputs` and `outputs` are numbers of channels.
struct convolution_shape { size_t inputs, outputs, size, window, stride = 1, groups = 1, dilation = 1; };

// The weight shape is outputs, inputs per group, window, window, so `groups` has to divide both
// numbers of channels.
use_case convolution(const char* name, convolution_shape conv) {
  const auto n = [](size_t x) { return std::to_string(x); };
  return graph_case(
      name + std::string(", ") + n(conv.inputs) + " to " + n(conv.outputs) + ", " + n(conv.size) + " x " + n(conv.size),
      "x: fp32[1, " + n(conv.inputs) + ", " + n(conv.size) + ", " + n(conv.size) + "]",
      "conv(x: x, weight: " + constant_text({conv.outputs, conv.inputs / conv.groups, conv.window, conv.window}) +
          ", groups: " + n(conv.groups) + ", strides: [" + n(conv.stride) + ", " + n(conv.stride) + "], dilations: [" +
          n(conv.dilation) + ", " + n(conv.dilation) + "], pad_type: \"same\")",
      [=](float* y, inputs x) {
        // Signed numbers, because offsets into the window are negative on its left and upper side.
        // The output size is rounded up: 224 with a stride of 2 gives 112, and 7 would give 4.
        const auto size = static_cast<ptrdiff_t>(conv.size), stride = static_cast<ptrdiff_t>(conv.stride),
                   out_size = (size + stride - 1) / stride;
        // With 64 to 64 channels in 8 groups, both are 8. In a depthwise convolution both are 1,
        // so each output channel reads one input channel.
        const size_t group_inputs = conv.inputs / conv.groups, group_outputs = conv.outputs / conv.groups;
        // The loops below only add to y, so it has to be cleared in each run.
        std::fill_n(y, conv.outputs * static_cast<size_t>(out_size * out_size), 0.0f);
        for (size_t k = 0; k < conv.outputs; ++k)
          for (size_t c = 0; c < group_inputs; ++c)
            for (size_t tap = 0; tap < conv.window * conv.window; ++tap) {
              const auto tap_offset = [&](size_t i) {
                // Distance from the centre of the window, spread by the dilation: a window of 3
                // with dilation 2 gives -2, 0 and 2.
                return (static_cast<ptrdiff_t>(i) - static_cast<ptrdiff_t>(conv.window / 2)) *
                       static_cast<ptrdiff_t>(conv.dilation);
              };
              // The columns j from `first` to end - 1 are those whose input column j * stride + dx
              // is inside the image. For size 224, stride 2 and dx = -3, `first` is (1 + 3) / 2 =
              // 2, which reads column 1. For dx = 3, `end` is (221 + 1) / 2 = 111, and j = 110
              // reads column 223, the last one.
              const ptrdiff_t dy = tap_offset(tap / conv.window), dx = tap_offset(tap % conv.window),
                              first = std::max<ptrdiff_t>(0, (stride - 1 - dx) / stride),
                              end = std::min(out_size, (size - dx + stride - 1) / stride);
              for (ptrdiff_t i = 0; i < out_size; ++i) {
                // Input rows above or below the image count as zeros, so they add nothing.
                if (i * stride + dy < 0 || i * stride + dy >= size) continue;
                // k / group_outputs is the group of the output channel. In groups of 8, output 20
                // is in group 2 and reads input channels 16 to 23. The pointer already includes
                // dx, so it may only be used with j from `first` to end - 1.
                const float* const row =
                    x[0] +
                    (static_cast<ptrdiff_t>(k / group_outputs * group_inputs + c) * size + i * stride + dy) * size + dx;
                float* const sums = y + (static_cast<ptrdiff_t>(k) * out_size + i) * out_size;
                for (ptrdiff_t j = first; j < end; ++j) sums[j] += 0.5f * row[j * stride];
              }
            }
      });
}

// A transposed convolution whose output is `stride` times as large as its input. The baseline adds the window,
// multiplied by each input element, to the output.
use_case transposed_convolution(const char* name, std::vector<size_t> input_shape, size_t outputs, size_t window,
                                size_t stride, size_t groups = 1) {
  // `input_shape` is channels and width for a signal, or channels, height and width for an image.
  // A signal is treated as an image of height 1.
  const auto n = [](size_t x) { return std::to_string(x); };
  const size_t channels = input_shape[0], height = input_shape.size() > 2 ? input_shape[1] : 1,
               width = input_shape.back();
  const bool is_row = input_shape.size() == 2;
  // The part of the window that exceeds the stride is cut off at both sides: window 4 and stride 2
  // give 1, window 16 and stride 8 give 4. An odd difference is rounded down, so 3 and 2 give 0.
  // The window must not be smaller than the stride, as these numbers are unsigned. For a signal,
  // the height of the window and the vertical step are 1.
  const size_t pad = (window - stride) / 2, row_stride = is_row ? 1 : stride, window_height = is_row ? 1 : window;
  return graph_case(name + std::string(", ") + n(channels) + " to " + n(outputs) + ", " +
                        (is_row ? "" : n(height) + " x ") + n(width),
                    "x: fp32[1, " + n(channels) + ", " + (is_row ? "" : n(height) + ", ") + n(width) + "]",
                    "conv_transpose(x: x, weight: " +
                        (is_row ? constant_text({channels, outputs / groups, window})
                                : constant_text({channels, outputs / groups, window, window})) +
                        ", groups: " + n(groups) + ", strides: [" + n(stride) + (is_row ? "" : ", " + n(stride)) +
                        "], pad_type: \"same\")",
                    [=](float* y, inputs x) {
                      const auto i = [](size_t k) { return static_cast<ptrdiff_t>(k); };
                      const ptrdiff_t out_height = i(height * row_stride), out_width = i(width * stride);
                      // Input elements overlap in the output when the window is larger than the
                      // stride, so the results are sums and have to start at zero.
                      std::fill_n(y, outputs * height * row_stride * width * stride, 0.0f);
                      for (size_t k = 0; k < outputs; ++k)
                        for (size_t c = 0; c < channels / groups; ++c)
                          for (size_t a = 0; a < height; ++a)
                            for (size_t ky = 0; ky < window_height; ++ky) {
                              // Can be negative in the first rows, hence the signed numbers. A
                              // signal has no vertical padding, so its only row stays at 0.
                              const ptrdiff_t out_row = i(a * row_stride + ky) - (is_row ? 0 : i(pad));
                              if (out_row < 0 || out_row >= out_height) continue;
                              // Selects the input channel by the group of output k, as in
                              // `convolution`, and then row a of that channel.
                              const float* const row =
                                  x[0] + ((k / (outputs / groups) * (channels / groups) + c) * height + a) * width;
                              float* const sums = y + (i(k) * out_height + out_row) * out_width;
                              // Each step spreads the whole input row for one column of the
                              // window. With width 28, window 4 and stride 2, column 27 * 2 + 3 -
                              // 1 = 56 is outside the output of 56 columns and is dropped, as is
                              // column -1 on the left.
                              for (size_t kx = 0; kx < window; ++kx)
                                for (size_t b = 0; b < width; ++b)
                                  if (const ptrdiff_t out_column = i(b * stride + kx) - i(pad);
                                      out_column >= 0 && out_column < out_width)
                                    sums[out_column] += 0.5f * row[b];
                            }
                    });
}

// Convolutions whose naive loops would take too long. They are compared with other convolutions.
use_case convolution_without_baseline(const char* name, const std::string& image, const std::string& weights,
                                      const std::string& dilations) {
  return graph_case(
      name, "x: fp32[1, " + image + "]",
      "conv(x: x, weight: fp32[" + weights + "]{0.5}, dilations: [" + dilations + "], pad_type: \"same\")");
}
use_case dilated_convolution(const char* name, const char* image, const char* weights, const char* dilations) {
  // Both models have the same image and the same weights and differ only in the dilation, so the
  // comparison shows what a wider dilation costs.
  return relative_to(convolution_without_baseline(name, image, weights, dilations), "dilation 2",
                     convolution_without_baseline("", image, weights, "2, 2"));
}

// A convolution with pruned weights, compared with one that has all weights. `mask` has a bit for each of eight
// weights, which is set for weights that aren't zero.
use_case pruned_convolution(const char* name, size_t window, uint8_t mask) {
  // The mask has one bit per weight, so `count` has to be a multiple of 8, which the 128 * 128
  // channels ensure.
  const size_t count = 128 * 128 * window * window;
  const std::string k = std::to_string(window), weights = "[128, 128, " + k + ", " + k + "]";
  const auto make_case = [&](const std::string& weight_operation) {
    // The weights need a statement of their own, so the text assigns y itself after it.
    return graph_case(
        name, "x: fp32[1, 128, 28, 28]",
        "w: fp32" + weights + " = " + weight_operation + "\n  y = conv(x: x, weight: w, pad_type: \"same\")");
  };
  // Only the weights whose bits are set are stored. For a 3x3 window there are 147456 weights and
  // 18432 mask bytes; mask 85 has four bits set, which gives 73728 stored weights, and 17 has two,
  // which gives 36864. The model to compare with stores all weights as fp16 and casts them.
  return relative_to(
      make_case("constexpr_sparse_to_dense(nonzero_data: fp32[" +
                std::to_string(count / 8 * static_cast<size_t>(std::popcount(mask))) + "]{0.5}, mask: uint8[" +
                std::to_string(count / 8) + "]{" + std::to_string(mask) + "}) with (m2a_attr: list(\"VELT_pruned\"))"),
      "all", make_case("constexpr_cast(source_val: fp16" + weights + "{0.5})"));
}

// The weight gradient of a convolution of a long signal with one channel.
use_case signal_weight_gradient(size_t n, size_t window) {
  const std::string size = std::to_string(n), taps = std::to_string(window);
  return graph_case("gradient of " + taps + " weights, signal of " + size,
                    "d: fp32[1, 1, " + size + "], x: fp32[1, 1, " + size + "]",
                    "conv_grad(dy: d, x: x, weight: fp32[1, 1, " + taps + "]{1}, has_input_grad: false, "
                    "has_weight_grad: true, has_bias_grad: false, pad_type: \"same\")",
                    [=](float* y, inputs x) {
                      std::fill_n(y, window, 0.0f);
                      // The range of i keeps i + k - window / 2 inside the signal for an odd
                      // window, without a test in the inner loop. For 131072 elements and 1025
                      // weights, i goes from 512 to 130559, and the index into x from 0 to 131071.
                      // x[0] is d and x[1] is the signal.
                      for (size_t i = window / 2; i < n - window / 2; ++i)
                        for (size_t k = 0; k < window; ++k) y[k] += x[0][i] * x[1][i + k - window / 2];
                    });
}

// The numbers in braces are inputs, outputs, size, window, stride, groups and dilation; those left
// out are 1. The 720 x 1280 image has as many pixels as 16 images of 240 x 240, hence the last
// argument, 16. A 3x1x1 window spans only the first axis, so the other two can be merged, 28 * 28
// = 784, for the comparison with 3x1.
const use_case_list layers{
    convolution("3x3", {64, 64, 56, 3}),
    convolution("3x3", {256, 256, 14, 3}),
    convolution("3x3", {64, 8, 56, 3}),
    convolution("3x3", {64, 33, 56, 3}),
    convolution("3x3 in groups of 8", {64, 64, 56, 3, 1, 8}),
    convolution("first 7x7, step 2", {3, 64, 224, 7, 2}),
    convolution("first 3x3, step 2", {3, 32, 224, 3, 2}),
    convolution("first 5x5, grey", {1, 32, 28, 5}),
    convolution("1x1", {256, 64, 56, 1}),
    convolution("depthwise 3x3", {96, 96, 56, 3, 1, 96}),
    convolution("depthwise 3x3", {512, 512, 7, 3, 1, 512}),
    convolution("depthwise 3x3, dilation 2", {96, 96, 56, 3, 1, 96, 2}),
    convolution("depthwise 5x5", {960, 960, 7, 5, 1, 960}),
    convolution("3x3, step 2", {64, 128, 56, 3, 2}),
    convolution("3x3", {64, 3, 272, 3}),
    dilated_convolution("3x3, dilation 6, 2048 to 256, 33 x 33", "2048, 33, 33", "256, 2048, 3, 3", "6, 6"),
    dilated_convolution("3x3, dilation 12, 2048 to 256, 33 x 33", "2048, 33, 33", "256, 2048, 3, 3", "12, 12"),
    dilated_convolution("3x3, dilation 18, 2048 to 256, 33 x 33", "2048, 33, 33", "256, 2048, 3, 3", "18, 18"),
    dilated_convolution("3x3, dilation 12, 256 to 21, 65 x 65", "256, 65, 65", "21, 256, 3, 3", "12, 12"),
    dilated_convolution("3x3, dilation 18, 256 to 21, 65 x 65", "256, 65, 65", "21, 256, 3, 3", "18, 18"),
    relative_to(convolution_without_baseline("3x3, 64 to 3, 720 x 1280", "64, 720, 1280", "3, 64, 3, 3", "1, 1"),
                "16 of 240 x 240", convolution_without_baseline("", "64, 240, 240", "3, 64, 3, 3", "1, 1"), 16),
    relative_to(
        convolution_without_baseline("3x1x1, 64 to 64, 16 x 28 x 28", "64, 16, 28, 28", "64, 64, 3, 1, 1", "1, 1, 1"),
        "3x1, 16 x 784", convolution_without_baseline("", "64, 16, 784", "64, 64, 3, 1", "1, 1")),
    pruned_convolution("3x3, 128 to 128, 28 x 28, half of the weights", 3, 85),
    pruned_convolution("3x3, 128 to 128, 28 x 28, a quarter of the weights", 3, 17),
    pruned_convolution("1x1, 128 to 128, 28 x 28, a quarter of the weights", 1, 17),
    signal_weight_gradient(131072, 1025),
    signal_weight_gradient(1000000, 3),
    transposed_convolution("transposed 2x2, step 2", {64, 56, 56}, 32, 2, 2),
    transposed_convolution("transposed 2x2, step 2", {256, 14, 14}, 128, 2, 2),
    transposed_convolution("transposed 4x4, step 2", {64, 28, 28}, 32, 4, 2),
    transposed_convolution("transposed 4x4, step 2", {64, 56, 56}, 3, 4, 2),
    transposed_convolution("transposed 3x3, step 2", {64, 28, 28}, 64, 3, 2),
    transposed_convolution("transposed depthwise 4x4, step 2", {64, 28, 28}, 64, 4, 2, 64),
    transposed_convolution("transposed row, 16 by 8", {128, 400}, 64, 16, 8),
    transposed_convolution("a signal from its spectra", {258, 500}, 1, 256, 64),
};

}  // namespace
}  // namespace velt::bench
