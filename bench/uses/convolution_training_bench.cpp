// Training of convolution layers, whose weights are in the caller's memory.
#include "bench/uses/uses.h"

#include <algorithm>

namespace velt::bench {
namespace {

// The types of images and weights.
struct element_types { VELTDataType image, weights; };
// The byte case pairs unsigned images with signed weights, while the other two use one type for
// both.
constexpr element_types all_fp32{VELTDataTypeFloat32, VELTDataTypeFloat32},
    all_fp16{VELTDataTypeFloat16, VELTDataTypeFloat16}, all_bytes{VELTDataTypeUInt8, VELTDataTypeInt8};

// A convolution of square images with square windows and "same" padding. `inputs` and `outputs` are numbers of
// channels.
struct training_convolution {
  // The cases below fill these in by position. inputs and outputs must be multiples of groups,
  // because the divisions by groups drop remainders. Depthwise layers have as many groups as
  // channels.
  size_t images, size, inputs, outputs, window, groups = 1, stride = 1;
  element_types types = all_fp32;

  // Rounds size / stride up: 224 with a stride of 2 gives 225 / 2 = 112.
  size_t out_size() const { return (size + stride - 1) / stride; }
  size_t input_elements() const { return inputs * size * size; }
  size_t output_elements() const { return outputs * out_size() * out_size(); }
  // A filter sees just the inputs of its own group. With 128 channels in 32 groups, that is 128 /
  // 32 * 128 * 3 * 3 = 4608 weights.
  size_t weight_count() const { return inputs / groups * outputs * window * window; }

  // Calls f(weight, output element, input element, length) for each weight and each output row: the weight connects
  // `length` adjacent output elements with input elements that are `stride` apart.
  template <class F> void for_each_row(F f) const {
    // The padding is equal on both sides, so the window must be odd for the output size to agree
    // with out_size().
    const size_t group_inputs = inputs / groups, group_outputs = outputs / groups, pad = window / 2;
    // Splits k into its place in the weights' layout: column fastest, then row, input channel
    // within the group, and output channel. With a 3x3 window, k = 5 is column 2 of row 1. The
    // first output column whose input isn't in the left padding is left: for kx = 0, pad = 1 and
    // stride = 2 it is (1 + 1) / 2 = 1, which reads input column 1.
    for (size_t k = 0; k < weight_count(); ++k) {
      const size_t kx = k % window, ky = k / window % window, c = k / window / window % group_inputs,
                   o = k / window / window / group_inputs, left = kx < pad ? (pad - kx + stride - 1) / stride : 0;
      for (size_t n = 0; n < images; ++n)
        for (size_t y = 0; y < out_size(); ++y) {
          // For a row in the top padding the unsigned subtraction wraps round to a huge number, so
          // the one comparison below skips rows above and below the image. x doesn't wrap, thanks
          // to left.
          const size_t row = y * stride + ky - pad, x = left * stride + kx - pad;
          if (row >= size) continue;
          // The input channel is the first one of the output's group plus c: with 4 inputs and 4
          // outputs per group, o = 5 and c = 2 read channel 6. The length stops at the end of the
          // output row or of the input row, whichever comes first: for size 7, stride 1 and kx =
          // 2, x is 1 and 6 elements remain.
          f(k, n * output_elements() + (o * out_size() + y) * out_size() + left,
            n * input_elements() + ((o / group_outputs * group_inputs + c) * size + row) * size + x,
            std::min(out_size() - left, (size - x + stride - 1) / stride));
        }
    }
  }
};

// Selects which buffer is the result: the outputs, the weights' gradient or the input's gradient.
// The two backward passes read the outputs' buffer as the gradient of the outputs.
enum class training_pass { forward, weights, input };

// Builds the layer's task and a plain loop for the same pass. Both capture the same pointers, so
// they read the same numbers and write to the same result buffer.
use_case convolution_training(std::string name, training_convolution conv, training_pass pass) {
  return layer_case(std::move(name), [=]() -> layer_calls {
    // Sizes are in floats even for fp16 and bytes, which leaves more room than these narrower
    // types need.
    float *const x = random_floats(conv.images * conv.input_elements()), *const w = random_floats(conv.weight_count()),
                 *const y = random_floats(conv.images * conv.output_elements()),
                 *const dx = random_floats(conv.images * conv.input_elements()),
                 *const dw = random_floats(conv.weight_count());
    conv_layer_parameters p{};
    // The images have no data pointer here because they are passed when the filter is applied.
    p.i_desc = tensor(VELTDataLayoutImageCHW, {conv.size, conv.size, conv.inputs}, nullptr, conv.types.image);
    p.o_desc =
        tensor(VELTDataLayoutImageCHW, {conv.out_size(), conv.out_size(), conv.outputs}, nullptr, conv.types.image);
    // Unlike the images, the weights are in the descriptor itself. The sizes go from the fastest
    // dimension to the slowest, the order in which for_each_row takes k apart.
    p.w_desc = tensor(VELTDataLayoutConvolutionWeightsOIHW,
                      {conv.window, conv.window, conv.inputs / conv.groups, conv.outputs}, w, conv.types.weights);
    if (conv.types.image == VELTDataTypeUInt8)
      p.activation.function = VELTActivationFunctionIntegerLinearSaturate, p.activation.integer_parameters[0] = 1;
    // Must equal pad in for_each_row, or the layer and the baseline would compute different
    // convolutions.
    p.x_stride = p.y_stride = conv.stride, p.x_padding = p.y_padding = conv.window / 2, p.groups = conv.groups;
    const auto make = [=](size_t threads) -> task {
      // The filter is made here, outside the returned task, so runs of the task don't include its
      // creation. The task's copy of the handle keeps it alive.
      const auto filter = make_filter(VELTFilterCreateLayerConvolution, p, threads, VELTFlagsUseClientPtr);
      if (pass == training_pass::forward)
        return [=] {
          VELTFilterApplyBatch(filter.get(), conv.images, x, conv.input_elements(), y, conv.output_elements());
        };
      VELTNDArrayDescriptor dx_desc = p.i_desc, dw_desc = p.w_desc, dy_desc = p.o_desc;
      // The random numbers in y stand for the gradient of the outputs.
      dx_desc.data = dx, dw_desc.data = dw, dy_desc.data = y;
      return [=] {
        const bool is_weight_pass = pass == training_pass::weights;
        // A null descriptor leaves out that gradient, so a run computes either the weights' or the
        // input's, as the baseline does.
        VELTFilterApplyBackwardBatch(filter.get(), conv.images, x, conv.input_elements(),
                                     is_weight_pass ? nullptr : &dx_desc, conv.input_elements(), nullptr, 0, &dy_desc,
                                     conv.output_elements(), is_weight_pass ? &dw_desc : nullptr, nullptr);
      };
    };
    const auto run_baseline = [=] {
      float* const result = pass == training_pass::forward ? y : pass == training_pass::weights ? dw : dx;
      // The loops below add to the result, so without this a run would start from the sums of the
      // run before.
      std::fill_n(result,
                  pass == training_pass::forward   ? conv.images * conv.output_elements()
                  : pass == training_pass::weights ? conv.weight_count()
                                                   : conv.images * conv.input_elements(),
                  0.0f);
      // One traversal serves the three passes, since they pair the same elements and differ in
      // which of the three is written. The arithmetic is in fp32 whatever conv.types says.
      conv.for_each_row([&](size_t k, size_t out, size_t in, size_t n) {
        float sum = 0;
        switch (pass) {
          case training_pass::forward:
            for (size_t i = 0; i < n; ++i) y[out + i] += w[k] * x[in + i * conv.stride];
            break;
          case training_pass::input:
            for (size_t i = 0; i < n; ++i) dx[in + i * conv.stride] += w[k] * y[out + i];
            break;
          // The weight's gradient is a dot product of a row of inputs and a row of output
          // gradients, summed over rows and images.
          case training_pass::weights:
            for (size_t i = 0; i < n; ++i) sum += x[in + i * conv.stride] * y[out + i];
            dw[k] += sum;
        }
      });
    };
    // Gradients are as large as what they belong to, so one formula fits the three passes. It
    // counts floats for narrower types too.
    return {make, run_baseline,
            (conv.images * (conv.input_elements() + conv.output_elements()) + conv.weight_count()) * sizeof(float)};
  });
}

// For large images, the weight gradient should take no longer than four forward passes.
use_case weight_gradient(size_t size, size_t inputs, size_t outputs) {
  const std::string n = std::to_string(size);
  // Both cases share this convolution, so they differ in nothing but the pass.
  const training_convolution conv{1, size, inputs, outputs, 3};
  return relative_to(convolution_training("weights' gradient, " + std::to_string(inputs) + " to " +
                                              std::to_string(outputs) + ", " + n + " x " + n,
                                          conv, training_pass::weights),
                     "4 forward passes", convolution_training("", conv, training_pass::forward), 4);
}

// The numbers are images, size, inputs, outputs, window, groups, stride and types. The sixth is
// the number of groups, not their size: "groups of 4" with 128 channels needs 32.
const use_case_list training{
    convolution_training("first 3x3 of a grey image, 1 to 8", {32, 28, 1, 8, 3}, training_pass::forward),
    convolution_training("3x3, 512 to 512, 7 x 7, given weights", {1, 7, 512, 512, 3}, training_pass::forward),
    convolution_training("3x3, 64 to 64, 28 x 28, weights' gradient", {8, 28, 64, 64, 3}, training_pass::weights),
    convolution_training("3x3, 64 to 64, 28 x 28, input's gradient", {8, 28, 64, 64, 3}, training_pass::input),
    convolution_training("depthwise 3x3, 96, 56 x 56, weights' gradient", {8, 56, 96, 96, 3, 96},
                         training_pass::weights),
    convolution_training("depthwise 3x3, 960, 7 x 7, weights' gradient", {8, 7, 960, 960, 3, 960},
                         training_pass::weights),
    convolution_training("depthwise 3x3, 96, 56 x 56, input's gradient", {8, 56, 96, 96, 3, 96}, training_pass::input),
    convolution_training("depthwise 3x3, step 2, 96, 56 x 56, input's gradient", {8, 56, 96, 96, 3, 96, 2},
                         training_pass::input),
    convolution_training("groups of 4, 128, 28 x 28, weights' gradient", {8, 28, 128, 128, 3, 32},
                         training_pass::weights),
    convolution_training("groups of 4, 128, 28 x 28, input's gradient", {8, 28, 128, 128, 3, 32}, training_pass::input),
    convolution_training("first 3x3, step 2, 3 to 32, 224 x 224, weights' gradient", {1, 224, 3, 32, 3, 1, 2},
                         training_pass::weights),
    convolution_training("5x5, 1 to 1, 48 x 48, weights' gradient", {1, 48, 1, 1, 5}, training_pass::weights),
    convolution_training("depthwise 3x3, 3, 50 x 50, weights' gradient", {1, 50, 3, 3, 3, 3}, training_pass::weights),
    convolution_training("3x3, step 2, 1 to 1, 96 x 96, weights' gradient", {1, 96, 1, 1, 3, 1, 2},
                         training_pass::weights),
    convolution_training("1x1, 3 to 3, 28 x 28, weights' gradient", {1, 28, 3, 3, 1}, training_pass::weights),
    weight_gradient(240, 3, 3),
    weight_gradient(256, 3, 3),
    weight_gradient(640, 3, 3),
    weight_gradient(512, 3, 64),
    weight_gradient(256, 64, 64),
    weight_gradient(384, 128, 64),
    relative_to(convolution_training("1x1, 2048 to 512, 7 x 7, fp16 weights' gradient",
                                     {1, 7, 2048, 512, 1, 1, 1, all_fp16}, training_pass::weights),
                "fp32", convolution_training("", {1, 7, 2048, 512, 1}, training_pass::weights)),
    relative_to(convolution_training("1x1 from bytes to bytes, 32 to 64, 300 x 300",
                                     {1, 300, 32, 64, 1, 1, 1, all_bytes}, training_pass::forward),
                "fp32", convolution_training("", {1, 300, 32, 64, 1}, training_pass::forward)),
};

}  // namespace
}  // namespace velt::bench
