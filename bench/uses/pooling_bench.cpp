// Pooling with small windows, and gradients of pooling.
#include "bench/uses/uses.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <utility>
#include <vector>

namespace velt::bench {

// Training of a pooling layer with windows of `window` x `window` pixels. All images are square.
template <size_t window, size_t stride> struct training_pool {
  // The cases fill these by position. `planes` counts the channels of one image.
  size_t images, planes, in_size;

  // in_size must be at least `window`, or the unsigned difference wraps around. 56 pixels give 28
  // results for windows of 2 at step 2, and 54 for windows of 3 at step 1. There is no padding.
  size_t out_size() const { return (in_size - window) / stride + 1; }
  // This and output_elements() are for one image and also serve as the distances between images.
  size_t input_elements() const { return planes * in_size * in_size; }
  size_t output_elements() const { return planes * out_size() * out_size(); }

  // Calls f(result, first pixel of its window) for all windows.
  template <class F> void for_each_window(F f) const {
    // p counts the planes of all images. With 2 x 2 windows at step 2 on 56 x 56 pixels, p = 1, y
    // = 1, x = 2 gives result (28 + 1) * 28 + 2 = 814 and first pixel (56 + 2) * 56 + 4 = 3252.
    for (size_t p = 0; p < images * planes; ++p)
      for (size_t y = 0; y < out_size(); ++y)
        for (size_t x = 0; x < out_size(); ++x)
          f((p * out_size() + y) * out_size() + x, (p * in_size + y * stride) * in_size + x * stride);
  }
  // Calls f(pixel) for all pixels of a window.
  template <class F> void for_each_pixel(size_t first, F f) const {
    // Rows of a window are in_size apart: a 2 x 2 window at pixel 0 of a 56 x 56 plane has pixels
    // 0, 1, 56 and 57.
    for (size_t i = 0; i < window; ++i)
      for (size_t k = 0; k < window; ++k) f(first + i * in_size + k);
  }
  // For the maximum, windows must not overlap.
  void compute(VELTPoolingFunction function, const float* x, const float* y, const float* dy, float* dx) const {
    constexpr float weight = 1.0f / (window * window);
    // Where windows overlap, a pixel gets a share from several of them, so dx is a sum and has to
    // start at zero. Without overlap, the maximum and the average assign each pixel once and skip
    // this pass.
    if (stride < window) std::fill_n(dx, images * input_elements(), 0.0f);
    if (function == VELTPoolingFunctionMax)
      for_each_window([=, this](size_t result, size_t first) {
        // Finds the pixel that gave the maximum again from x. If several are equal, the first one
        // wins, because the comparison is strict.
        size_t max_pixel = first;
        float max_value = x[first];
        for_each_pixel(first, [&](size_t pixel) {
          // max_pixel has to be updated before max_value, since both compare with the old maximum.
          max_pixel = x[pixel] > max_value ? pixel : max_pixel, max_value = x[pixel] > max_value ? x[pixel] : max_value;
        });
        // Assigns all pixels of the window, zeros included. An overlapping window would overwrite
        // the gradient of its neighbour, hence the condition above.
        for_each_pixel(first, [=](size_t pixel) { dx[pixel] = pixel == max_pixel ? dy[result] : 0; });
      });
    else if (function == VELTPoolingFunctionL2)
      for_each_window([=, this](size_t result, size_t first) {
        // y is the root of the sum of squares, so its derivative is x / y, and y must not be 0.
        // This branch always adds to dx, so it relies on the zeros that are filled in only when
        // stride < window.
        const float factor = dy[result] / y[result];
        for_each_pixel(first, [=](size_t pixel) { dx[pixel] += x[pixel] * factor; });
      });
    else
      for_each_window([=, this](size_t result, size_t first) {
        // Each pixel of the window gets an equal share, 1 / 9 of dy for 3 x 3. The choice between
        // adding and assigning depends on template arguments only, so it is the same for all
        // pixels.
        for_each_pixel(first,
                       [=](size_t pixel) { dx[pixel] = (stride < window ? dx[pixel] : 0) + dy[result] * weight; });
      });
  }

  use_case gradient_case(std::string name, VELTPoolingFunction function) const {
    // Captures a copy of the object, because the cases below call this on temporaries that are
    // gone when the lambda runs. Inside it, members have to be reached through `pool`.
    return layer_case(std::move(name), [=, pool = *this]() -> layer_calls {
      const size_t pixels = pool.images * pool.input_elements(), results = pool.images * pool.output_elements();
      float *const x = random_floats(pixels), *const y = random_floats(results), *const dx = random_floats(pixels),
            *const dy = random_floats(results);
      const auto make = [=](size_t threads) -> task {
        pooling_layer_parameters p{};
        // The two descriptors give the layer its shapes and also point to dx and dy for the
        // backward call. The forward call gets x and y separately.
        p.i_desc = tensor(VELTDataLayoutImageCHW, {pool.in_size, pool.in_size, pool.planes}, dx);
        p.o_desc = tensor(VELTDataLayoutImageCHW, {pool.out_size(), pool.out_size(), pool.planes}, dy);
        p.pooling_function = function;
        p.kernel_width = p.kernel_height = window, p.stride_x = p.stride_y = stride;
        const auto filter = make_filter(VELTFilterCreateLayerPooling, p, threads);
        // Runs the forward pass once so that y holds the pooled x before the backward pass and the
        // L2 loop use it. It isn't part of the returned task.
        VELTFilterApplyBatch(filter.get(), pool.images, x, pool.input_elements(), y, pool.output_elements());
        // The task keeps its own copy of `p`, so the descriptors it passes stay valid after this
        // function returns.
        return [=] {
          VELTFilterApplyBackwardBatch(filter.get(), pool.images, x, pool.input_elements(), &p.i_desc,
                                       pool.input_elements(), y, pool.output_elements(), &p.o_desc,
                                       pool.output_elements(), nullptr, nullptr);
        };
      };
      // Counts x and dx, then y and dy. For 32 x 64 x 56 x 56 with 2 x 2 windows, that is (6422528
      // + 1605632) * 8 = 64225280 bytes.
      return {make, [=] { pool.compute(function, x, y, dy, dx); }, (pixels + results) * 2 * sizeof(float)};
    });
  }
};

// The windows along one dimension. With "same" padding, the first window begins `padding_before()` elements before the
// first element.
struct windowed_axis {
  // The defaults describe a dimension that changes nothing: one element, one tap, one result, no
  // padding.
  size_t size = 1, window = 1, stride = 1;
  bool is_padded = false;
  // With padding, the number of results is size / stride rounded up, whatever the window: 4000
  // elements at step 2 give 2000. Without it, only whole windows count: 56 elements with a window
  // of 4 at step 4 give 14.
  size_t out_size() const { return is_padded ? (size - 1) / stride + 1 : (size - window) / stride + 1; }
  // The padding is what the last window lacks, and max() makes it 0 if nothing is missing. An odd
  // element goes to the end: 112 elements with a window of 3 at step 2 need 55 * 2 + 3 = 113, so 1
  // is missing and 0 come before.
  size_t padding_before() const { return (std::max((out_size() - 1) * stride + window, size) - size) / 2; }
  // Returns the range of results o whose tap number `tap` is inside the input. Its input element is o * stride + tap -
  // padding_before().
  std::pair<size_t, size_t> results_covering(size_t tap) const {
    // Rounds up to the first window whose tap isn't in the padding. With 7 elements, a window of 3
    // and step 1, the padding before is 1, so tap 0 covers results 1 to 6 and tap 2 covers results
    // 0 to 5.
    const size_t first = tap < padding_before() ? (padding_before() - tap + stride - 1) / stride : 0;
    // The end is exclusive. `tap` must not exceed size - 1 + padding_before(), or the unsigned
    // difference wraps around.
    return {first, std::min(out_size(), (size - 1 + padding_before() - tap) / stride + 1)};
  }
};

// A pooling operation whose windows have the same length in all spatial dimensions.
struct pool_case {
  std::string name;
  bool is_maximum;
  std::vector<size_t> sizes;             // images, channels, then up to three spatial dimensions
  // Cases that end with the window have step 1 and "same" padding.
  size_t window, stride = 1;
  bool is_padded = true;

  windowed_axis axis(size_t reverse_index) const {
    // Counts from the last dimension: 0 is columns, 1 rows, 2 depth. Images and channels are never
    // counted, and dimensions that the input lacks become the neutral axis, so one loop nest
    // handles one to three dimensions. {1, 64, 4000} has only columns.
    return reverse_index + 2 < sizes.size()
               ? windowed_axis{sizes[sizes.size() - 1 - reverse_index], window, stride, is_padded}
               : windowed_axis{};
  }
  std::string operation_text() const {
    std::string windows, strides;
    // Starts at 2 to skip images and channels. The window and the step are repeated once for each
    // spatial dimension.
    for (size_t k = 2; k < sizes.size(); ++k) {
      windows += (k > 2 ? ", " : "") + std::to_string(window);
      strides += (k > 2 ? ", " : "") + std::to_string(stride);
    }
    return std::string(is_maximum ? "max" : "avg") + "_pool(x: x, kernel_sizes: [" + windows + "], strides: [" +
           strides + "], pad_type: \"" + (is_padded ? "same" : "valid") + "\")";
  }
  std::string input_text() const {
    std::string text;
    for (const size_t size : sizes) text += (text.empty() ? "" : ", ") + std::to_string(size);
    return "x: fp32[" + text + "]";
  }

  // Combines each tap of the window with all results before it proceeds to the next tap.
  template <class F> void pool_plane(const float* x, float* y, float initial, F combine) const {
    const windowed_axis depth = axis(2), rows = axis(1), columns = axis(0);
    // `initial` has to be neutral for `combine`, since results at the border combine fewer taps
    // than the window has.
    std::fill_n(y, depth.out_size() * rows.out_size() * columns.out_size(), initial);
    for (size_t i = 0; i < depth.window; ++i)
      for (size_t j = 0; j < rows.window; ++j)
        for (size_t k = 0; k < columns.window; ++k) {
          // These ranges already leave out the padding, so the loops inside need no bounds checks.
          const auto [front, back] = depth.results_covering(i);
          const auto [top, bottom] = rows.results_covering(j);
          const auto [left, right] = columns.results_covering(k);
          for (size_t z = front; z < back; ++z)
            for (size_t r = top; r < bottom; ++r) {
              // The row of the input within all slices. The subtractions can't go below zero,
              // because z and r start at the first result whose tap is inside the input.
              const size_t row = (z * depth.stride + i - depth.padding_before()) * rows.size + r * rows.stride + j -
                                 rows.padding_before();
              // `left` makes up for the padding subtracted here: with one element of padding and k
              // = 0, `left` is 1 at step 1, so the first element read is element 0 of the row.
              const float* const in = x + row * columns.size + k - columns.padding_before();
              float* const out = y + (z * rows.out_size() + r) * columns.out_size();
              for (size_t c = left; c < right; ++c) out[c] = combine(out[c], in[c * columns.stride]);
            }
        }
  }
  void pool_planes(const float* x, float* y) const {
    const windowed_axis depth = axis(2), rows = axis(1), columns = axis(0);
    const size_t in = depth.size * rows.size * columns.size,
                 out = depth.out_size() * rows.out_size() * columns.out_size();
    // The weight is that of a whole window, so padding counts as zeros: the corner of a 3 x 3
    // average adds up 4 elements but still divides by 9.
    const float weight = 1 / static_cast<float>(depth.window * rows.window * columns.window);
    // Each channel of each image is pooled on its own, and x and y move on by one plane.
    for (size_t p = 0; p < sizes[0] * sizes[1]; ++p, x += in, y += out)
      if (is_maximum) {
        // Starts at minus infinity so that negative inputs can be the maximum too.
        pool_plane(x, y, -std::numeric_limits<float>::infinity(),
                   [](float max_value, float a) { return a > max_value ? a : max_value; });
      } else {
        pool_plane(x, y, 0, std::plus{});
        for (size_t i = 0; i < out; ++i) y[i] *= weight;
      }
  }
  // Lets a pool_case stand directly in the list below. The lambda holds a copy, since the
  // pool_case there is a temporary.
  operator use_case() const {
    return graph_case(name, input_text(), operation_text(),
                      [pool = *this](float* y, inputs x) { pool.pool_planes(x[0], y); });
  }
};

// Pooling along the columns of a vertical signal, compared with the same signal as a row.
static use_case vertical_pool(const std::string& window) {
  // Builds either direction from text, without a loop, as the two graphs are compared with each
  // other.
  const auto average = [](const std::string& sizes, const std::string& windows) {
    return graph_case("average pool of " + windows + ", " + sizes, "x: fp32[1, 1, " + sizes + "]",
                      "avg_pool(x: x, kernel_sizes: [" + windows + "], strides: [1, 1], pad_type: \"valid\")");
  };
  // Both graphs have the same elements and the same number of results, 99998 for a window of 3.
  // They differ only in which dimension has length 1.
  return relative_to(average("100000, 1", window + ", 1"), "a line", average("1, 100000", "1, " + window));
}

// The gradients of 2 x 2 windows at step 2 take the path without overlap in compute(), and those
// of 3 x 3 at step 1 the one that adds up. The maximum may appear only with the former.
static const use_case_list pools{
    pool_case{"average pool 3 x 3, 512 x 7 x 7", false, {1, 512, 7, 7}, 3},
    pool_case{"average pool 5 x 5, 64 x 56 x 56", false, {1, 64, 56, 56}, 5},
    pool_case{"average pool 7 x 7, 64 x 56 x 56", false, {1, 64, 56, 56}, 7},
    pool_case{"average pool 4 x 4 at step 4, 64 x 56 x 56", false, {1, 64, 56, 56}, 4, 4, false},
    pool_case{"average pool 3 x 3 x 3, 16 x 16 x 28 x 28", false, {1, 16, 16, 28, 28}, 3},
    pool_case{"max pool 3 x 3 x 3, 16 x 16 x 28 x 28", true, {1, 16, 16, 28, 28}, 3},
    pool_case{"max pool 2 x 2 x 2, 16 x 16 x 28 x 28", true, {1, 16, 16, 28, 28}, 2, 2, false},
    pool_case{"max pool 3 x 3 at step 3, 64 x 56 x 56", true, {1, 64, 56, 56}, 3, 3, false},
    pool_case{"average pool of 101 in 100000 elements", false, {1, 1, 100000}, 101},
    pool_case{"average pool of 5 at step 2, 64 x 4000", false, {1, 64, 4000}, 5, 2},
    pool_case{"max pool 5 x 5, 256 x 20 x 20", true, {1, 256, 20, 20}, 5},
    pool_case{"max pool 3 x 3 at step 2, 64 x 112 x 112", true, {1, 64, 112, 112}, 3, 2},
    pool_case{"max pool 3 x 3 x 3 at step 2, 16 x 16 x 28 x 28", true, {1, 16, 16, 28, 28}, 3, 2},
    pool_case{"average pool 2 x 2 x 2, 16 x 16 x 28 x 28", false, {1, 16, 16, 28, 28}, 2, 2, false},
    pool_case{"max pool of 101 in 100000 elements", true, {1, 1, 100000}, 101},
    pool_case{"max pool of 1001 in 100000 elements", true, {1, 1, 100000}, 1001},
    pool_case{"average pool 2 x 2, 512 x 14 x 14", false, {1, 512, 14, 14}, 2, 2, false},
    pool_case{"max pool 3 x 3 at step 2, 64 x 16 x 14 x 14", true, {64, 16, 14, 14}, 3, 2},
    pool_case{"average pool 3 x 3 at step 3, 64 x 56 x 56", false, {1, 64, 56, 56}, 3, 3, false},
    pool_case{"max pool 2 x 2, 64 x 112 x 112", true, {1, 64, 112, 112}, 2, 2, false},
    training_pool<2, 2>{32, 64, 56}.gradient_case("gradient of a max pool 2 x 2, 32 x 64 x 56 x 56",
                                                  VELTPoolingFunctionMax),
    training_pool<2, 2>{32, 64, 56}.gradient_case("gradient of an average pool 2 x 2, 32 x 64 x 56 x 56",
                                                  VELTPoolingFunctionAvgE),
    training_pool<3, 1>{1, 64, 56}.gradient_case("gradient of an average pool 3 x 3, 64 x 56 x 56",
                                                 VELTPoolingFunctionAvgE),
    training_pool<3, 1>{1, 64, 56}.gradient_case("gradient of an L2 pool 3 x 3, 64 x 56 x 56", VELTPoolingFunctionL2),
    vertical_pool("1000"),
    vertical_pool("3"),
};

}  // namespace velt::bench
