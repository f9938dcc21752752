// Pools of small windows, and what training asks of them.
#include "bench/uses/uses.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <utility>
#include <vector>

namespace velt::bench {

// The gradient of a pool of `window` x `window`, `step` apart, over images of square planes.
template <size_t window, size_t step> struct trained_pool {
  size_t images, planes, in;

  size_t out() const { return (in - window) / step + 1; }
  size_t in_size() const { return planes * in * in; }
  size_t out_size() const { return planes * out() * out(); }

  // Calls f(result, first pixel of its window) for all windows.
  template <class F> void each_window(F f) const {
    for (size_t p = 0; p < images * planes; ++p)
      for (size_t y = 0; y < out(); ++y)
        for (size_t x = 0; x < out(); ++x) f((p * out() + y) * out() + x, (p * in + y * step) * in + x * step);
  }
  // Calls f(pixel) for all pixels of a window.
  template <class F> void each_pixel(size_t first, F f) const {
    for (size_t i = 0; i < window; ++i)
      for (size_t k = 0; k < window; ++k) f(first + i * in + k);
  }
  // Windows of maxima lie side by side.
  void compute(VELTPoolingFunction function, const float* x, const float* y, const float* dy, float* dx) const {
    constexpr float part = 1.0f / (window * window);
    if (step < window) std::fill_n(dx, images * in_size(), 0.0f);
    if (function == VELTPoolingFunctionMax)
      each_window([=, this](size_t to, size_t first) {
        size_t place = first;
        float most = x[first];
        each_pixel(first, [&](size_t at) { place = x[at] > most ? at : place, most = x[at] > most ? x[at] : most; });
        each_pixel(first, [=](size_t at) { dx[at] = at == place ? dy[to] : 0; });
      });
    else if (function == VELTPoolingFunctionL2)
      each_window([=, this](size_t to, size_t first) {
        const float factor = dy[to] / y[to];
        each_pixel(first, [=](size_t at) { dx[at] += x[at] * factor; });
      });
    else
      each_window([=, this](size_t to, size_t first) {
        each_pixel(first, [=](size_t at) { dx[at] = (step < window ? dx[at] : 0) + dy[to] * part; });
      });
  }

  use gradient(std::string name, VELTPoolingFunction function) const {
    return layer(std::move(name), [=, of = *this]() -> calls {
      const size_t pixels = of.images * of.in_size(), results = of.images * of.out_size();
      float *const x = numbers(pixels), *const y = numbers(results), *const dx = numbers(pixels),
            *const dy = numbers(results);
      const auto make = [=](size_t threads) -> work {
        pooling_layer_parameters p{};
        p.i_desc = tensor(VELTDataLayoutImageCHW, {of.in, of.in, of.planes}, dx);
        p.o_desc = tensor(VELTDataLayoutImageCHW, {of.out(), of.out(), of.planes}, dy);
        p.pooling_function = function;
        p.kernel_width = p.kernel_height = window, p.stride_x = p.stride_y = step;
        const auto filter = make_filter(VELTFilterCreateLayerPooling, p, threads);
        VELTFilterApplyBatch(filter.get(), of.images, x, of.in_size(), y, of.out_size());
        return [=] {
          VELTFilterApplyBackwardBatch(filter.get(), of.images, x, of.in_size(), &p.i_desc, of.in_size(), y,
                                       of.out_size(), &p.o_desc, of.out_size(), nullptr, nullptr);
        };
      };
      return {make, [=] { of.compute(function, x, y, dy, dx); }, (pixels + results) * 2 * sizeof(float)};
    });
  }
};

// The windows of one dimension. Those that keep its size see `before` elements in front of the first one.
struct windowed_axis {
  size_t size = 1, window = 1, step = 1;
  bool is_padded = false;
  size_t out() const { return is_padded ? (size - 1) / step + 1 : (size - window) / step + 1; }
  size_t before() const { return (std::max((out() - 1) * step + window, size) - size) / 2; }
  // The results whose window has its k-th element inside; it lies there at o * step + k - before().
  std::pair<size_t, size_t> results_with(size_t k) const {
    const size_t first = k < before() ? (before() - k + step - 1) / step : 0;
    return {first, std::min(out(), (size - 1 + before() - k) / step + 1)};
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

  // Results take what each place of the window shows them, one place after the other.
  template <class F> void pool_plane(const float* x, float* y, float first, F join) const {
    const windowed_axis depth = axis(2), rows = axis(1), columns = axis(0);
    std::fill_n(y, depth.out() * rows.out() * columns.out(), first);
    for (size_t i = 0; i < depth.window; ++i)
      for (size_t j = 0; j < rows.window; ++j)
        for (size_t k = 0; k < columns.window; ++k) {
          const auto [front, back] = depth.results_with(i);
          const auto [top, bottom] = rows.results_with(j);
          const auto [left, right] = columns.results_with(k);
          for (size_t z = front; z < back; ++z)
            for (size_t r = top; r < bottom; ++r) {
              const size_t row = (z * depth.step + i - depth.before()) * rows.size + r * rows.step + j - rows.before();
              const float* const from = x + row * columns.size + k - columns.before();
              float* const to = y + (z * rows.out() + r) * columns.out();
              for (size_t c = left; c < right; ++c) to[c] = join(to[c], from[c * columns.step]);
            }
        }
  }
  void pool_planes(const float* x, float* y) const {
    const windowed_axis depth = axis(2), rows = axis(1), columns = axis(0);
    const size_t in = depth.size * rows.size * columns.size, out = depth.out() * rows.out() * columns.out();
    const float part = 1 / static_cast<float>(depth.window * rows.window * columns.window);
    for (size_t p = 0; p < sizes[0] * sizes[1]; ++p, x += in, y += out)
      if (is_maximum) {
        pool_plane(x, y, -std::numeric_limits<float>::infinity(),
                   [](float most, float a) { return a > most ? a : most; });
      } else {
        pool_plane(x, y, 0, std::plus{});
        for (size_t i = 0; i < out; ++i) y[i] *= part;
      }
  }
  operator use() const {
    return graph(name, input(), operation(), [of = *this](float* y, inputs x) { of.pool_planes(x[0], y); });
  }
};

// A signal that stands upright, beside the same one as a line.
static use upright(const std::string& window) {
  const auto average = [](const std::string& sizes, const std::string& windows) {
    return graph("average pool of " + windows + ", " + sizes, "x: fp32[1, 1, " + sizes + "]",
                 "avg_pool(x: x, kernel_sizes: [" + windows + "], strides: [1, 1], pad_type: \"valid\")");
  };
  return beside(average("100000, 1", window + ", 1"), "a line", average("1, 100000", "1, " + window));
}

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
    trained_pool<2, 2>{32, 64, 56}.gradient("gradient of a max pool 2 x 2, 32 x 64 x 56 x 56", VELTPoolingFunctionMax),
    trained_pool<2, 2>{32, 64, 56}.gradient("gradient of an average pool 2 x 2, 32 x 64 x 56 x 56",
                                            VELTPoolingFunctionAvgE),
    trained_pool<3, 1>{1, 64, 56}.gradient("gradient of an average pool 3 x 3, 64 x 56 x 56", VELTPoolingFunctionAvgE),
    trained_pool<3, 1>{1, 64, 56}.gradient("gradient of an L2 pool 3 x 3, 64 x 56 x 56", VELTPoolingFunctionL2),
    upright("1000"),
    upright("3"),
};

}  // namespace velt::bench
