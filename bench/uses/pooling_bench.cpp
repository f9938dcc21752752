// Pools of small windows, and what training asks of them.
#include "bench/uses/uses.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <utility>
#include <vector>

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

// The windows of one dimension. Those that keep its size see `before` elements in front of the first one.
struct windowed_axis {
  size_t size = 1, window = 1, step = 1;
  bool is_padded = false;
  size_t out() const { return is_padded ? (size - 1) / step + 1 : (size - window) / step + 1; }
  size_t before() const { return (std::max((out() - 1) * step + window, size) - size) / 2; }
  // Which elements a window has.
  std::pair<size_t, size_t> inside(size_t o) const {
    const size_t first = o * step, end = first + window - before();
    return {first < before() ? 0 : first - before(), std::min(end, size)};
  }
};

// Windows as long in each dimension of the images as in the others.
struct any_pool {
  std::string name;
  bool is_maximum;
  std::vector<size_t> sizes;             // images, channels, then up to three dimensions
  size_t window, step = 1;
  bool is_padded = true;

  windowed_axis axis(size_t from_last) const {
    return from_last + 2 < sizes.size() ? windowed_axis{sizes[sizes.size() - 1 - from_last], window, step, is_padded}
                                        : windowed_axis{};
  }
  std::string operation() const {
    std::string windows, steps;
    for (size_t k = 2; k < sizes.size(); ++k) {
      windows += (k > 2 ? ", " : "") + std::to_string(window);
      steps += (k > 2 ? ", " : "") + std::to_string(step);
    }
    return std::string(is_maximum ? "max" : "avg") + "_pool(x: x, kernel_sizes: [" + windows + "], strides: [" + steps +
           "], pad_type: \"" + (is_padded ? "same" : "valid") + "\")";
  }
  std::string input() const {
    std::string text;
    for (const size_t size : sizes) text += (text.empty() ? "" : ", ") + std::to_string(size);
    return "x: fp32[" + text + "]";
  }

  void pool_plane(const float* x, float*& y) const {
    const windowed_axis depth = axis(2), rows = axis(1), columns = axis(0);
    const auto all = static_cast<float>(depth.window * rows.window * columns.window);
    for (size_t z = 0; z < depth.out(); ++z)
      for (size_t r = 0; r < rows.out(); ++r)
        for (size_t c = 0; c < columns.out(); ++c) {
          const auto [front, back] = depth.inside(z);
          const auto [top, bottom] = rows.inside(r);
          const auto [left, right] = columns.inside(c);
          float most = -std::numeric_limits<float>::infinity(), sum = 0;
          for (size_t i = front; i < back; ++i)
            for (size_t j = top; j < bottom; ++j)
              for (size_t k = left; k < right; ++k) {
                const float element = x[(i * rows.size + j) * columns.size + k];
                if (is_maximum) most = std::max(most, element);
                else sum += element;
              }
          *y++ = is_maximum ? most : sum / all;
        }
  }
  operator use() const {
    return graph(name, input(), operation(), [of = *this](float* y, inputs x) {
      const size_t plane = of.axis(2).size * of.axis(1).size * of.axis(0).size;
      for (size_t p = 0; p < of.sizes[0] * of.sizes[1]; ++p) of.pool_plane(x[0] + p * plane, y);
    });
  }
};

static const uses pools{
    any_pool{"average pool 3 x 3, 512 x 7 x 7", false, {1, 512, 7, 7}, 3},
    any_pool{"average pool 5 x 5, 64 x 56 x 56", false, {1, 64, 56, 56}, 5},
    any_pool{"average pool 7 x 7, 64 x 56 x 56", false, {1, 64, 56, 56}, 7},
    any_pool{"average pool 4 x 4 at step 4, 64 x 56 x 56", false, {1, 64, 56, 56}, 4, 4, false},
    any_pool{"average pool 3 x 3 x 3, 16 x 16 x 28 x 28", false, {1, 16, 16, 28, 28}, 3},
    any_pool{"max pool 3 x 3 x 3, 16 x 16 x 28 x 28", true, {1, 16, 16, 28, 28}, 3},
    any_pool{"max pool 2 x 2 x 2, 16 x 16 x 28 x 28", true, {1, 16, 16, 28, 28}, 2, 2, false},
    any_pool{"max pool 3 x 3 at step 3, 64 x 56 x 56", true, {1, 64, 56, 56}, 3, 3, false},
    any_pool{"average pool of 101 in 100000 elements", false, {1, 1, 100000}, 101},
    any_pool{"average pool of 5 at step 2, 64 x 4000", false, {1, 64, 4000}, 5, 2},
    any_pool{"max pool 5 x 5, 256 x 20 x 20", true, {1, 256, 20, 20}, 5},
    any_pool{"max pool 3 x 3 at step 2, 64 x 112 x 112", true, {1, 64, 112, 112}, 3, 2},
    any_pool{"max pool 3 x 3 x 3 at step 2, 16 x 16 x 28 x 28", true, {1, 16, 16, 28, 28}, 3, 2},
    any_pool{"average pool 2 x 2 x 2, 16 x 16 x 28 x 28", false, {1, 16, 16, 28, 28}, 2, 2, false},
    any_pool{"max pool of 101 in 100000 elements", true, {1, 1, 100000}, 101},
    any_pool{"max pool of 1001 in 100000 elements", true, {1, 1, 100000}, 1001},
    any_pool{"average pool 2 x 2, 512 x 14 x 14", false, {1, 512, 14, 14}, 2, 2, false},
    any_pool{"max pool 3 x 3 at step 2, 64 x 16 x 14 x 14", true, {64, 16, 14, 14}, 3, 2},
    any_pool{"average pool 3 x 3 at step 3, 64 x 56 x 56", false, {1, 64, 56, 56}, 3, 3, false},
    any_pool{"max pool 2 x 2, 64 x 112 x 112", true, {1, 64, 112, 112}, 2, 2, false},
    gradient("gradient of a max pool 2 x 2, 64 x 56 x 56", {64, 56, 2}, VELTPoolingFunctionMax),
    gradient("gradient of an average pool 2 x 2, 64 x 56 x 56", {64, 56, 2}, VELTPoolingFunctionAvgE),
};

}  // namespace velt::bench
