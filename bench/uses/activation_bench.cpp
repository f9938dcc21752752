// Activation layers with few pixels and many channels, or with many pixels and few channels, and their gradients.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>

namespace velt::bench {

// Pairs activation filters of the library with plain loops that work on the same random buffers.
// activation_layer and activation_gradient each return a maker of filter tasks for a number of
// threads, the loop to compare with, and a count of bytes; the prelu and softmax functions only
// supply the loop. Images are stored plane by plane, so pixel i of channel c is at c * width *
// height + i. In the gradient cases the maker has to run the layer forward first, since the
// gradients are computed from y.
struct image { size_t width, height, channels, batch; };

// An activation layer over a batch of images. `baseline` computes one image.
static use_case activation_layer(std::string name, image shape, VELTActivationFunction function,
                                 std::function<void(float* y, const float* x)> baseline) {
  // The lambda copies the shape and the loop, and allocates the buffers only when it is called, so
  // a use that is merely listed takes no memory for them.
  return layer_case(std::move(name), [=]() -> layer_calls {
    const size_t item_size = shape.width * shape.height * shape.channels;
    float *const x = random_floats(item_size * shape.batch), *const y = random_floats(item_size * shape.batch);
    const auto make = [=](size_t threads) -> task {
      activation_layer_parameters p{};
      p.input_desc = p.output_desc = tensor(VELTDataLayoutImageCHW, {shape.width, shape.height, shape.channels});
      // The slope is the same 0.25 that prelu_layer puts in its table of slopes. Change both
      // together.
      p.activation.function = function, p.activation.alpha = 0.25f;
      const auto filter = make_filter(VELTFilterCreateLayerActivation, p, threads);
      // The task holds its own copy of `filter`, which keeps the filter alive after `make`
      // returns. Both strides are item_size because the images follow each other without gaps.
      return [=] { VELTFilterApplyBatch(filter.get(), shape.batch, x, item_size, y, item_size); };
    };
    const auto run_baseline = [=] {
      for (size_t b = 0; b < shape.batch; ++b) baseline(y + b * item_size, x + b * item_size);
      // Tells the compiler that the memory behind y may be read here, so it can't drop the stores
      // of the loop as unused.
      asm volatile("" : : "r"(y) : "memory");
    };
    // Bytes read from x plus bytes written to y. 64 x 512 x 1 x 1 gives 2 * 32768 * 4 = 262144.
    return {make, run_baseline, 2 * item_size * shape.batch * sizeof(float)};
  });
}

// `plane_size` has to be width * height of `shape`. As a template argument it gives the inner loop
// a length that is known at compile time.
template <size_t plane_size> static use_case prelu_layer(std::string name, image shape) {
  const auto baseline = [=, slopes = std::vector<float>(shape.channels, 0.25f)](float* y, const float* x) {
    for (size_t c = 0; c < shape.channels; ++c) {
      const float alpha = slopes[c];
      for (size_t i = c * plane_size; i < (c + 1) * plane_size; ++i) {
        // Computed for positive elements too, so that the next line only selects one of two
        // finished values.
        const float scaled = alpha * x[i];
        y[i] = x[i] < 0 ? scaled : x[i];
      }
    }
  };
  return activation_layer(std::move(name), shape, VELTActivationFunctionPReLUPerChannel, baseline);
}

static use_case softmax_layer(std::string name, image shape) {
  const auto baseline = [=](float* y, const float* x) {
    // The classes of a pixel are plane_size elements apart. With 21 classes of 65 x 65 pixels,
    // pixel i has its values at i, i + 4225 and so on, below n = 88725.
    const size_t plane_size = shape.width * shape.height, n = plane_size * shape.channels;
    for (size_t i = 0; i < plane_size; ++i) {
      float max_value = x[i], sum = 0;
      // Subtracting the largest value leaves the result unchanged but keeps each exponent at 0 or
      // below, so std::exp can't overflow and the sum is at least 1.
      for (size_t k = i; k < n; k += plane_size) max_value = std::max(max_value, x[k]);
      for (size_t k = i; k < n; k += plane_size) sum += y[k] = std::exp(x[k] - max_value);
      for (size_t k = i; k < n; k += plane_size) y[k] /= sum;
    }
  };
  return activation_layer(std::move(name), shape, VELTActivationFunctionSoftmax, baseline);
}

// The gradient of an activation layer over `batch` rows, computed from the results of the layer. `baseline` computes
// one row.
static use_case activation_gradient(std::string name, VELTActivationFunction function, size_t batch, size_t n,
                                    size_t stride,
                                    std::function<void(float* dx, const float* y, const float* dy)> baseline) {
  return layer_case(std::move(name), [=]() -> layer_calls {
    const size_t item_size = n * stride;
    // y starts with random numbers and gets the results of the layer only when `make` runs. The
    // baseline reads the same y.
    float *const x = random_floats(item_size * batch), *const y = random_floats(item_size * batch),
                 *const dx = random_floats(item_size * batch), *const dy = random_floats(item_size * batch);
    const auto make = [=](size_t threads) -> task {
      VELTNDArrayDescriptor dx_desc = tensor(VELTDataLayoutVector, {n}, dx),
                            dy_desc = tensor(VELTDataLayoutVector, {n}, dy);
      // The stride is within a row. With n = 65536 and a stride of 2, a row spans 131072 elements,
      // of which every second one is used.
      dx_desc.stride[0] = dy_desc.stride[0] = stride;
      activation_layer_parameters p{};
      p.input_desc = dx_desc, p.output_desc = dy_desc, p.activation.function = function;
      const auto filter = make_filter(VELTFilterCreateLayerActivation, p, threads);
      // The forward pass is done here, outside the returned task, so the task consists of the
      // backward pass alone.
      VELTFilterApplyBatch(filter.get(), batch, x, item_size, y, item_size);
      return [=] {
        // The descriptors are copies inside the task, so their addresses stay valid for as long as
        // the task exists.
        VELTFilterApplyBackwardBatch(filter.get(), batch, x, item_size, &dx_desc, item_size, y, item_size, &dy_desc,
                                     item_size, nullptr, nullptr);
      };
    };
    const auto run_baseline = [=] {
      for (size_t i = 0; i < batch * item_size; i += item_size) baseline(dx + i, y + i, dy + i);
    };
    // Counts dx, y and dy, with n instead of item_size, so elements that the stride skips are left
    // out.
    return {make, run_baseline, 3 * batch * n * sizeof(float)};
  });
}

template <size_t n> static use_case softmax_gradient(std::string name, size_t batch) {
  return activation_gradient(std::move(name), VELTActivationFunctionSoftmax, batch, n, 1,
                             [](float* dx, const float* y, const float* dy) {
                               // The sum of dy * y is the part that all elements share through the
                               // normalization. For y = {0.75, 0.25} and dy = {1, 0} it is 0.75,
                               // and dx becomes {0.1875, -0.1875}.
                               float sum = 0;
                               for (size_t i = 0; i < n; ++i) sum += dy[i] * y[i];
                               for (size_t i = 0; i < n; ++i) dx[i] = y[i] * (dy[i] - sum);
                             });
}

template <size_t n> static use_case log_softmax_gradient(std::string name, size_t batch) {
  return activation_gradient(std::move(name), VELTActivationFunctionLogSoftmax, batch, n, 1,
                             [](float* dx, const float* y, const float* dy) {
                               // y holds logarithms here, so std::exp(y[i]) recovers the
                               // probability. For probabilities {0.75, 0.25} and dy = {1, 0} the
                               // sum is 1 and dx becomes {0.25, -0.25}.
                               float sum = 0;
                               for (size_t i = 0; i < n; ++i) sum += dy[i];
                               for (size_t i = 0; i < n; ++i) dx[i] = dy[i] - std::exp(y[i]) * sum;
                             });
}

// Shapes are written as width, height, channels, batch, the reverse of the order in the names:
// {56, 56, 64, 8} is "8 x 64 x 56 x 56".
static const use_case_list activations{
    prelu_layer<1 * 1>("prelu layer, 64 x 512 x 1 x 1", {1, 1, 512, 64}),
    prelu_layer<2 * 2>("prelu layer, 64 x 512 x 2 x 2", {2, 2, 512, 64}),
    prelu_layer<7 * 7>("prelu layer, 64 x 512 x 7 x 7", {7, 7, 512, 64}),
    prelu_layer<56 * 56>("prelu layer, 8 x 64 x 56 x 56", {56, 56, 64, 8}),
    softmax_layer("softmax layer over 21 classes of 65 x 65 pixels", {65, 65, 21, 1}),
    softmax_layer("softmax layer over 150 classes of 64 x 64 pixels", {64, 64, 150, 1}),
    softmax_layer("softmax layer over 1000 classes, batch of 64", {1, 1, 1000, 64}),
    softmax_gradient<10>("gradient of a softmax over 10 classes, 200000 rows", 200000),
    softmax_gradient<32>("gradient of a softmax over 32 classes, 65536 rows", 65536),
    log_softmax_gradient<10>("gradient of a log-softmax over 10 classes, 200000 rows", 200000),
    log_softmax_gradient<32>("gradient of a log-softmax over 32 classes, 65536 rows", 65536),
    activation_gradient("gradient of a relu over every second of 131072 elements", VELTActivationFunctionReLU, 1, 65536,
                        2,
                        [](float* dx, const float* y, const float* dy) {
                          // The sign of the result is enough, since a relu is positive exactly
                          // where its input is. The bound is n * stride = 65536 * 2 and has to
                          // follow those arguments.
                          for (size_t i = 0; i < 131072; i += 2) dx[i] = y[i] > 0 ? dy[i] : 0;
                        }),
};

}  // namespace velt::bench
