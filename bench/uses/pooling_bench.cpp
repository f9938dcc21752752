// Pools of small windows, and what training asks of them.
#include "bench/uses/uses.h"

#include <algorithm>
#include <memory>

namespace velt::bench {

// Square planes, and pools of `window` x `window` that lie side by side.
struct pool {
  size_t planes, in, window;
  size_t out() const { return in / window; }
  size_t in_size() const { return planes * in * in; }
  size_t out_size() const { return planes * out() * out(); }

  VELTFilter make(VELTPoolingFunction function, size_t threads) const {
    pooling_layer_parameters p{};
    p.i_desc = image(in, nullptr), p.o_desc = image(out(), nullptr);
    p.pooling_function = function;
    p.kernel_width = p.kernel_height = p.stride_x = p.stride_y = window;
    filter_parameters parameters{};
    parameters.thread_count = threads;
    return VELTFilterCreateLayerPooling(&p, &parameters);
  }
  VELTNDArrayDescriptor image(size_t size, float* data) const {
    VELTNDArrayDescriptor d{};
    d.layout = VELTDataLayoutImageCHW, d.data_type = VELTDataTypeFloat32;
    d.size[0] = d.size[1] = size, d.size[2] = planes;
    d.data = data;
    return d;
  }

  // Calls f(result, first pixel of its window) for all windows.
  template <class F> void each_window(F f) const {
    for (size_t p = 0; p < planes; ++p)
      for (size_t y = 0; y < out(); ++y)
        for (size_t x = 0; x < out(); ++x)
          f((p * out() + y) * out() + x, (p * in + y * window) * in + x * window);
  }
};

static use gradient(std::string name, pool of, VELTPoolingFunction function) {
  return layer(std::move(name), [=]() -> calls {
    float *const x = numbers(of.in_size()), *const y = numbers(of.out_size()), *const dx = numbers(of.in_size()),
          *const dy = numbers(of.out_size());
    const auto make = [=](size_t threads) -> work {
      const std::shared_ptr<void> filter(of.make(function, threads), VELTFilterDestroy);
      VELTFilterApply(filter.get(), x, y);
      return [=, in = of.image(of.in, dx), out = of.image(of.out(), dy)] {
        VELTFilterApplyBackwardBatch(filter.get(), 1, x, 0, &in, 0, y, 0, &out, 0, nullptr, nullptr);
      };
    };
    const auto plain = [=] {
      std::fill_n(dx, of.in_size(), 0.0f);
      of.each_window([&](size_t result, size_t first) {
        size_t most = first;
        for (size_t i = 0; i < of.window; ++i)
          for (size_t k = 0; k < of.window; ++k) {
            const size_t at = first + i * of.in + k;
            if (function == VELTPoolingFunctionMax) most = x[at] > x[most] ? at : most;
            else dx[at] = dy[result] / static_cast<float>(of.window * of.window);
          }
        if (function == VELTPoolingFunctionMax) dx[most] += dy[result];
      });
    };
    return {make, plain, (of.in_size() + of.out_size()) * 2 * sizeof(float)};
  });
}

static loop average(pool of) {
  return [=](float* y, inputs x) {
    of.each_window([&](size_t result, size_t first) {
      float sum = 0;
      for (size_t i = 0; i < of.window; ++i)
        for (size_t k = 0; k < of.window; ++k) sum += x[0][first + i * of.in + k];
      y[result] = sum / static_cast<float>(of.window * of.window);
    });
  };
}
static loop maximum(pool of) {
  return [=](float* y, inputs x) {
    of.each_window([&](size_t result, size_t first) {
      float most = x[0][first];
      for (size_t i = 0; i < of.window; ++i)
        for (size_t k = 0; k < of.window; ++k) most = std::max(most, x[0][first + i * of.in + k]);
      y[result] = most;
    });
  };
}

// Beside a copy of as many bytes.
static use windows(std::string name, std::string image, std::string function, std::string window) {
  return graph(std::move(name), "x: fp32[" + image + "]", function + "(x: x, " + window + ")");
}

static const uses pools{
    windows("average pool 3 x 3, 512 x 7 x 7", "1, 512, 7, 7", "avg_pool", "kernel_sizes: [3, 3], pad_type: \"same\""),
    windows("average pool 5 x 5, 64 x 56 x 56", "1, 64, 56, 56", "avg_pool",
            "kernel_sizes: [5, 5], pad_type: \"same\""),
    windows("average pool 7 x 7, 64 x 56 x 56", "1, 64, 56, 56", "avg_pool",
            "kernel_sizes: [7, 7], pad_type: \"same\""),
    windows("average pool 4 x 4 at step 4, 64 x 56 x 56", "1, 64, 56, 56", "avg_pool",
            "kernel_sizes: [4, 4], strides: [4, 4], pad_type: \"valid\""),
    windows("average pool 3 x 3 x 3, 16 x 16 x 28 x 28", "1, 16, 16, 28, 28", "avg_pool",
            "kernel_sizes: [3, 3, 3], pad_type: \"same\""),
    windows("max pool 3 x 3 x 3, 16 x 16 x 28 x 28", "1, 16, 16, 28, 28", "max_pool",
            "kernel_sizes: [3, 3, 3], pad_type: \"same\""),
    windows("max pool 2 x 2 x 2, 16 x 16 x 28 x 28", "1, 16, 16, 28, 28", "max_pool",
            "kernel_sizes: [2, 2, 2], strides: [2, 2, 2], pad_type: \"valid\""),
    windows("max pool 3 x 3 at step 3, 64 x 56 x 56", "1, 64, 56, 56", "max_pool",
            "kernel_sizes: [3, 3], strides: [3, 3], pad_type: \"valid\""),
    windows("average pool of 101 in 100000 elements", "1, 1, 100000", "avg_pool",
            "kernel_sizes: [101], pad_type: \"same\""),
    windows("average pool of 5 at step 2, 64 x 4000", "1, 64, 4000", "avg_pool",
            "kernel_sizes: [5], strides: [2], pad_type: \"same\""),
    windows("max pool 5 x 5, 256 x 20 x 20", "1, 256, 20, 20", "max_pool", "kernel_sizes: [5, 5], pad_type: \"same\""),
    windows("max pool 3 x 3 at step 2, 64 x 112 x 112", "1, 64, 112, 112", "max_pool",
            "kernel_sizes: [3, 3], strides: [2, 2], pad_type: \"same\""),
    windows("max pool 3 x 3 x 3 at step 2, 16 x 16 x 28 x 28", "1, 16, 16, 28, 28", "max_pool",
            "kernel_sizes: [3, 3, 3], strides: [2, 2, 2], pad_type: \"same\""),
    windows("average pool 2 x 2 x 2, 16 x 16 x 28 x 28", "1, 16, 16, 28, 28", "avg_pool",
            "kernel_sizes: [2, 2, 2], strides: [2, 2, 2], pad_type: \"valid\""),
    windows("max pool of 101 in 100000 elements", "1, 1, 100000", "max_pool",
            "kernel_sizes: [101], pad_type: \"same\""),
    windows("max pool of 1001 in 100000 elements", "1, 1, 100000", "max_pool",
            "kernel_sizes: [1001], pad_type: \"same\""),
    graph("average pool 2 x 2, 512 x 14 x 14", "x: fp32[1, 512, 14, 14]",
          "avg_pool(x: x, kernel_sizes: [2, 2], strides: [2, 2], pad_type: \"valid\")", average({512, 14, 2})),
    windows("max pool 3 x 3 at step 2, 64 x 16 x 14 x 14", "64, 16, 14, 14", "max_pool",
            "kernel_sizes: [3, 3], strides: [2, 2], pad_type: \"same\""),
    windows("average pool 3 x 3 at step 3, 64 x 56 x 56", "1, 64, 56, 56", "avg_pool",
            "kernel_sizes: [3, 3], strides: [3, 3], pad_type: \"valid\""),
    graph("max pool 2 x 2, 64 x 112 x 112", "x: fp32[1, 64, 112, 112]",
          "max_pool(x: x, kernel_sizes: [2, 2], strides: [2, 2], pad_type: \"valid\")", maximum({64, 112, 2})),
    gradient("gradient of a max pool 2 x 2, 64 x 56 x 56", {64, 56, 2}, VELTPoolingFunctionMax),
    gradient("gradient of an average pool 2 x 2, 64 x 56 x 56", {64, 56, 2}, VELTPoolingFunctionAvgE),
};

}  // namespace velt::bench
