// Compares convolutions with a naive loop nest that adds the same terms in the same order. All bits must be equal.
#include "kernels/convolution/convolution.h"

#include "foundation/element.h"
#include "kernels/convolution/algorithms.h"
#include "kernels/convolution/depthwise_kernels.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/weights.h"
#include "tests/support/each_build.h"
#include "tests/support/page_end.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <vector>

namespace velt {
namespace {

// All random layers and values in this file come from this one generator. Its seed is fixed, but
// what a test draws depends on all draws before it, so running a single test, or adding a draw
// anywhere, changes the layers of the tests that follow.
std::mt19937 random_bits(5);
// The result is in [0, n), so `n` must not be zero.
size_t draw_below(size_t n) { return random_bits() % n; }
// Draws multiples of 0.001 from -1 to 1, rounded to `T`. Exact zeros occur, namely for a draw of
// 1000, which matters to tests with infinite elements.
template <class T> std::vector<T> random_values(size_t n) {
  std::vector<T> result(n);
  for (T& x : result) x = from_float<T>(static_cast<float>(draw_below(2001)) / 1000 - 1);
  return result;
}

// Keeps window, step and dilation, and draws 0 to 3 elements of padding on both sides. The padding
// at the end isn't stored, but only enlarges the output. For 10 elements with padding 1 and 2, a
// window span of 3 and step 2, the remaining span is 10 and the output has 10 / 2 + 1 = 6
// elements. If the window is longer than the padded input, one output remains, whose window
// reaches beyond the end.
window_axis random_axis(size_t size, const window_axis& window) {
  window_axis axis = window;
  axis.in_size = static_cast<int64_t>(size);
  axis.padding_before = static_cast<int64_t>(draw_below(4));
  const int64_t span = axis.in_size + axis.padding_before + static_cast<int64_t>(draw_below(4)) - window_span(axis);
  axis.out_size = span < 0 ? 1 : span / axis.step + 1;
  return axis;
}
// Only the window is drawn here, with sizes from 1 to 5 and steps and dilations from 1 to 3. The
// sizes of input and output and the padding are up to `random_axis`.
window_axis random_window() {
  return {.window_size = 1 + static_cast<int64_t>(draw_below(5)),
          .step = 1 + static_cast<int64_t>(draw_below(3)),
          .dilation = 1 + static_cast<int64_t>(draw_below(3))};
}

// Input, weights and output of a layer, with gaps between planes. All buffers that kernels access end at the end of a
// memory page.
template <class T> struct layer {
  // Holds raw pointers into the buffers below, so these must stay where they are as long as the
  // layer is used. Tests change its options directly between construction and convolution.
  convolution conv;
  // Counted in elements. Members are initialized in the order of their declaration, and the sizes
  // of `x` and `y` are computed from these strides, so the strides must stay in front of them. For
  // the same reason `w` precedes the buffers that use its size.
  ptrdiff_t in_plane_stride, out_plane_stride;
  // The reference weights, ordered by output channel over all groups, input channel, slice, row
  // and column. `compute_expected` reads them directly, whereas the kernels read `panels` or
  // `fp32_weights`. After a change here, `use_panels(false)` or `flip_weights` must be called
  // before the kernels see it.
  std::vector<T> w;
  test::PageEnd<T> x, y;
  test::PageEnd<float> fp32_weights, panels, bias;
  std::unique_ptr<test::PageEnd<T>> packed_elements;   // the input without the zeros between its elements
  image_planes full_input;                             // the input with all zeros
  // Later checks reuse these results, so weights, input, activation, accumulation order and
  // initial sum must have their final values before the first call of `check`. What must not
  // influence the results, such as threads, the algorithm or the layout of the weights, may change
  // in between.
  std::vector<float> expected_results;                 // empty until the first check

  // Input planes are followed by 3 unused elements, output rows by 1 and output planes by 2 more.
  // With 4 rows of 5 outputs, a plane takes 4 * 6 + 2 = 26 elements. The last plane needs none of
  // its trailing gaps, which is why 3 is subtracted from both buffer sizes: the last element in
  // use is then also the last one of the buffer, and reading or writing behind it leaves the page.
  layer(size_t groups, size_t inputs, size_t outputs, const window_axis& rows, const window_axis& columns,
        size_t images, const window_axis& slices = {})
      : in_plane_stride(rows.in_size * columns.in_size + 3),
        out_plane_stride(rows.out_size * (columns.out_size + 1) + 2),
        w(random_values<T>(groups * outputs * inputs *
                           static_cast<size_t>(slices.window_size * rows.window_size * columns.window_size))),
        x(images * groups * inputs * static_cast<size_t>(in_plane_stride * slices.in_size) - 3),
        y(images * groups * outputs * static_cast<size_t>(out_plane_stride * slices.out_size) - 3),
        fp32_weights(w.size()), panels(groups * packed_panel_floats(outputs, w.size() / groups / outputs, panel_width)),
        bias(groups * outputs) {
    // The gaps between input planes get random values as well, so a kernel that wrongly reads them
    // as padding produces different results.
    std::ranges::copy(random_values<T>(x.size()), x.begin());
    std::ranges::copy(random_values<float>(bias.size()), bias.begin());
    conv.images = images;
    conv.groups = groups;
    conv.input_channels = inputs;
    conv.output_channels = outputs;
    conv.y_axis = rows;
    conv.x_axis = columns;
    conv.z_axis = slices;
    // `compute_expected` treats this function with slope 0 and all others as a leaky ReLU with
    // slope 0.25. Tests that choose another activation must compare results by themselves.
    conv.activation.function = VELTActivationFunctionReLU;
    // The slices of a channel are adjacent planes, so the distance between channels is the plane
    // stride times the number of slices.
    const ptrdiff_t in_channel = in_plane_stride * slices.in_size, out_channel = out_plane_stride * slices.out_size;
    conv.input = {x.data(), data_type_of<T>, in_channel * static_cast<ptrdiff_t>(groups * inputs),
                  in_channel, columns.in_size, 1,
                  in_plane_stride};
    conv.output = {y.data(), data_type_of<T>, out_channel * static_cast<ptrdiff_t>(groups * outputs), out_channel,
                   columns.out_size + 1, 1, out_plane_stride};
    full_input = conv.input;
    const size_t panel_size = panels.size() / groups;
    // Each group is packed on its own, because its outputs only have weights for the inputs of the
    // same group. The panels of group g start at g * panel_size.
    for (size_t g = 0; g < groups; ++g) {
      view weights;
      weights.rank = 4;
      const size_t sizes[] = {outputs, inputs * static_cast<size_t>(slices.window_size),
                              static_cast<size_t>(rows.window_size), static_cast<size_t>(columns.window_size)};
      // Computes strides from the last dimension to the first. The increment runs after `k` was
      // decremented, so it multiplies by the size of the dimension that was just handled: sizes 8,
      // 3, 5, 4 get the strides 60, 20, 4, 1.
      for (size_t k = 4, stride = 1; k-- > 0; stride *= sizes[k]) {
        weights.size[k] = sizes[k];
        weights.stride[k] = static_cast<ptrdiff_t>(stride);
      }
      weights.data_type = data_type_of<T>;
      weights.data = w.data() + g * (w.size() / groups);
      pack_output_channels(weights, panel_width, panels.data() + g * panel_size);
    }
    use_panels(true);
    conv.bias = bias.data();
  }

  // Converts the weights again on each call, since `flip_weights` overwrites `fp32_weights` and
  // tests modify `w`. The panels are only packed in the constructor, so later changes of `w` don't
  // reach them, and such tests have to pass false.
  void use_panels(bool has_panels) {
    std::ranges::transform(w, fp32_weights.begin(), [](T weight) { return to_float(weight); });
    conv.has_weight_panels = has_panels, conv.has_transposed_weights = false;
    conv.weights = has_panels ? panels.data() : fp32_weights.data();
  }

  // Stores the weights as a transposed convolution would have them: input channels come before
  // output channels within a group, and the taps of each kernel are in reverse order. The results
  // must not change.
  void flip_weights() {
    use_panels(false);
    const size_t taps = conv.tap_count();
    for (size_t i = 0; i < w.size(); ++i) {
      const size_t tap = i % taps, input = i / taps % conv.input_channels, output = i / taps / conv.input_channels;
      // Adding 1 before the multiplication and subtracting 1 + tap afterwards reverses the taps.
      // With 9 taps, 2 inputs and 4 outputs, weight 47 is tap 2 of input 1 and output 2. It moves
      // to (1 * 4 + 2 + 1) * 9 - 1 - 2 = 60.
      fp32_weights[((output / conv.output_channels * conv.input_channels + input) * conv.output_channels +
                    output % conv.output_channels + 1) *
                       taps -
                   1 - tap] = to_float(w[i]);
    }
    conv.has_transposed_weights = true;
  }

  // Makes the input dilated: the zeros between its elements are no longer stored.
  void remove_gaps(int64_t row_gap, int64_t column_gap) {
    // Only positions that are multiples of the gap keep their element, beginning with the first:
    // 17 columns with a gap of 2 have 9. The input sizes of the axes continue to count the zeros.
    const int64_t height = (conv.y_axis.in_size - 1) / row_gap + 1, width = (conv.x_axis.in_size - 1) / column_gap + 1;
    const size_t channels = conv.groups * conv.input_channels;
    packed_elements.reset(new test::PageEnd<T>(conv.images * channels * static_cast<size_t>(height * width)));
    T* next = packed_elements->data();
    for (size_t i = 0; i < conv.images; ++i)
      for (size_t c = 0; c < channels; ++c)
        for (int64_t y = 0; y < conv.y_axis.in_size; ++y)
          for (int64_t x = 0; x < conv.x_axis.in_size; ++x) {
            // The reference still reads the full input, so elements between the stored ones are
            // overwritten with zeros there. This has to happen before the first check. The loops
            // visit the elements in the order of contiguous planes, so a single pointer suffices
            // for the copy. Only the first slice is handled.
            T& value = *static_cast<T*>(full_input.element_ptr(i, c, static_cast<size_t>(y), static_cast<size_t>(x)));
            if (y % row_gap || x % column_gap) value = T{};
            else *next++ = value;
          }
    conv.input = make_contiguous_planes(nullptr, channels, height, width);
    conv.input.data = packed_elements->data(), conv.input.type = data_type_of<T>;
    conv.input_row_dilation = row_gap, conv.input_column_dilation = column_gap;
  }

  // The slices of a 3D kernel count as channels.
  float compute_expected(size_t image, size_t channel, int64_t oz, int64_t oy, int64_t ox) const {
    // `channel` counts the outputs of all groups. A kernel with 3 slices triples the number of
    // inputs, and index 7 then stands for slice 7 % 3 = 1 of input channel 7 / 3 = 2.
    const size_t group = channel / conv.output_channels, depth = static_cast<size_t>(conv.z_axis.window_size),
                 height = static_cast<size_t>(conv.y_axis.window_size),
                 width = static_cast<size_t>(conv.x_axis.window_size), inputs = conv.input_channels * depth;
    // With `sum_start::zero`, the bias is added after all products. Otherwise it is the first
    // summand. In floating point, the two can round differently, and results are compared exactly.
    const float initial_bias = conv.initial_sum == sum_start::zero ? 0 : bias[channel],
                final_bias = conv.initial_sum == sum_start::zero ? bias[channel] : 0;
    // Volatile variables force each product and each sum to be rounded to fp32 and stored. Without
    // them, a compiler may fuse a multiplication and an addition, which rounds only once and
    // changes the last bit.
    volatile float sum = initial_bias, finished_channels = 0;
    const auto add = [&](size_t c, size_t ky, size_t kx) {
      const auto find_position = [](const window_axis& axis, int64_t out, size_t tap, bool& is_inside) {
        // With a padding of 1, tap 0 of output 0 is at position -1. The cast turns this into a
        // huge index, but since `is_inside` is false then, the element is never read.
        const int64_t position = out * axis.step - axis.padding_before + static_cast<int64_t>(tap) * axis.dilation;
        is_inside = is_inside && position >= 0 && position < axis.in_size;
        return static_cast<size_t>(position);
      };
      bool is_inside = true;
      const size_t iz = find_position(conv.z_axis, oz, c % depth, is_inside),
                   iy = find_position(conv.y_axis, oy, ky, is_inside),
                   ix = find_position(conv.x_axis, ox, kx, is_inside);
      // Outside of the input, the product with zero is still computed and added instead of being
      // left out, so an infinite weight gives NaN there.
      const float value = is_inside ? to_float(*static_cast<const T*>(full_input.element_ptr(
                                          image, group * conv.input_channels + c / depth, iy, ix, iz)))
                                    : 0;
      const volatile float product = value * to_float(w[((channel * inputs + c) * height + ky) * width + kx]);
      sum = sum + product;
    };
    accumulation_order order = conv.accumulation;
    // In this mode, the order depends on where the output is. With 20 columns, 9 rows and 18
    // output channels, the first 20 % 16 = 4 columns go channel by channel if the row is below 9 %
    // 6 = 3 or the output channel is below 18 % 16 = 2. In the other columns, this applies to
    // output channels below 18 % 4 = 2. All others go row by row.
    if (order == accumulation_order::by_position) {
      const int64_t out_width = conv.x_axis.out_size, out_height = conv.y_axis.out_size,
                    k = static_cast<int64_t>(channel % conv.output_channels),
                    output_count = static_cast<int64_t>(conv.output_channels);
      const bool by_channel = ox < out_width % 16 ? oy < out_height % 6 || k < output_count % 16 : k < output_count % 4;
      order = by_channel ? accumulation_order::channel_row_column : accumulation_order::row_channel_column;
    }
    switch (order) {
      // Was replaced by one of the other orders above, so this label is never reached and merely
      // completes the switch.
      case accumulation_order::by_position:
      case accumulation_order::row_column_channel:
        for (size_t ky = 0; ky < height; ++ky)
          for (size_t kx = 0; kx < width; ++kx)
            for (size_t c = 0; c < inputs; ++c) add(c, ky, kx);
        break;
      case accumulation_order::channel_row_column:
        for (size_t c = 0; c < inputs; ++c) {
          // Here each input channel has a sum of its own, and only the first one starts with the
          // bias. Three channels are added as ((bias + s0) + s1) + s2, where the last sum is added
          // behind the switch. The other orders don't distinguish this start from a bias that
          // comes first.
          if (c > 0 && conv.initial_sum == sum_start::bias_by_channel) {
            finished_channels = finished_channels + sum;
            sum = 0;
          }
          for (size_t ky = 0; ky < height; ++ky)
            for (size_t kx = 0; kx < width; ++kx) add(c, ky, kx);
        }
        break;
      case accumulation_order::row_channel_column:
        for (size_t ky = 0; ky < height; ++ky)
          for (size_t c = 0; c < inputs; ++c)
            for (size_t kx = 0; kx < width; ++kx) add(c, ky, kx);
    }
    // Negative results are scaled by the slope, and the maximum leaves positive ones alone: with
    // slope 0.25, -2 becomes -0.5 and 2 stays 2.
    const float result = finished_channels + sum + final_bias,
                slope = conv.activation.function == VELTActivationFunctionReLU ? 0 : 0.25f;
    // Sums are computed in fp32 and rounded to the element type once, after the activation.
    return to_float(from_float<T>(std::max(result, result * slope)));
  }

  // Compares all outputs exactly with the reference, which the first call computes and stores.
  // Later calls depend on the same order of loops, since `i_result` just counts up.
  void check() {
    const bool is_first_check = expected_results.empty();
    size_t i_result = 0;
    for (size_t i = 0; i < conv.images; ++i)
      for (size_t k = 0; k < conv.groups * conv.output_channels; ++k)
        for (int64_t oz = 0; oz < conv.z_axis.out_size; ++oz)
          for (int64_t oy = 0; oy < conv.y_axis.out_size; ++oy)
            for (int64_t ox = 0; ox < conv.x_axis.out_size; ++ox) {
              if (is_first_check) expected_results.push_back(compute_expected(i, k, oz, oy, ox));
              ASSERT_EQ(to_float(*static_cast<const T*>(conv.output.element_ptr(
                            i, k, static_cast<size_t>(oy), static_cast<size_t>(ox), static_cast<size_t>(oz)))),
                        expected_results[i_result++])
                  << i << " " << k << " " << oz << " " << oy << " " << ox;
            }
    // Without gaps between rows there is nothing left to compare. Otherwise, the element behind
    // the first row of each plane must still be zero, so whoever refills `y` before a convolution
    // has to use zeros.
    if (conv.output.row_stride == conv.x_axis.out_size) return;
    for (size_t gap = static_cast<size_t>(conv.x_axis.out_size); gap < y.size();
         gap += static_cast<size_t>(out_plane_stride))
      ASSERT_EQ(to_float(y[gap]), 0);
  }

  // Checks all algorithms that support the layer, even if `convolve` wouldn't choose them, and counts how often each
  // was used.
  void check_all_algorithms(std::map<std::string, int>& use_counts) {
    // The algorithms get the simplified layer, but `check` addresses the output by the layer as it
    // was set up. So this also tests that simplification keeps the meaning of the buffers.
    const convolution simplified_conv = simplify_convolution(conv);
    for (const convolution_algorithm* algorithm : convolution_algorithms()) {
      if (!algorithm->supports(simplified_conv)) continue;
      SCOPED_TRACE(algorithm->name);
      // Otherwise the correct results of the algorithm before could hide outputs that this one
      // doesn't write.
      std::ranges::fill(y, T{});
      convolve_with(*algorithm, simplified_conv);
      ASSERT_NO_FATAL_FAILURE(check());
      ++use_counts[algorithm->name];
    }
  }
};

// Draws a size, preferably near the limits of kernels, panels and caches. `max_products` limits the number of
// multiply-accumulates.
size_t draw_size(size_t& max_products, size_t max_size) {
  // Two of three draws are a power of two up to 512, or one less or more, such as 15, 16 or 17.
  // The others are below 40. A draw of 0 is raised to 1.
  const size_t size = draw_below(3) ? (size_t{1} << draw_below(10)) + draw_below(3) - 1 : draw_below(40);
  const size_t drawn = std::clamp<size_t>(size, 1, std::max<size_t>(1, std::min(max_products, max_size)));
  // What remains is the budget for the sizes drawn later: 20000 products and a size of 65 leave
  // 307. At 0, the following sizes are all 1.
  max_products /= drawn;
  return drawn;
}

// The order matters: kinds from `gaps` on get dilated inputs, and the main test loops from the
// first enumerator to the last. A new kind must be inserted on the right side of `gaps`, and the
// end of that loop adapted if it becomes the last.
enum layer_kind {
  any_shape, volumes, single_points, whole_inputs, single_channels, gaps, doubled_channels, long_gaps, single_columns
};

struct random_layer_shape {
  size_t groups = 1, inputs = 1, outputs = 1;
  window_axis rows, columns, slices;
  int64_t row_gap = 1, column_gap = 1;

  // All sizes share one budget of products, so those drawn first can be large at the expense of
  // later ones. Channels are drawn first, then windows, then the positions.
  explicit random_layer_shape(layer_kind kind) {
    size_t max_products = draw_below(3) ? 20'000 : 1'200'000;  // 1.2 million are enough for several threads
    const bool is_point = kind == single_points,
               has_single_channels = kind == single_channels || kind == doubled_channels;
    if (has_single_channels || draw_below(4) == 0) groups = draw_size(max_products, has_single_channels ? 200 : 4);
    // A quarter of these layers get exactly 3 inputs, which aren't deducted from the budget.
    if (!has_single_channels && kind != whole_inputs) inputs = draw_below(4) ? draw_size(max_products, 130) : 3;
    if (!has_single_channels) outputs = draw_size(max_products, 130);
    if (kind == single_channels && draw_below(4) == 0) outputs = 2 + draw_below(2);
    // The window of the columns is drawn first, because about half of the layers use the same
    // window for their rows.
    columns = is_point ? window_axis{} : random_window(), rows = draw_below(2) && !is_point ? random_window() : columns;
    // Half of these layers get square windows of 3 or 5 elements without dilation, at step 1 or 2.
    if (kind == single_channels && draw_below(2))
      rows = columns = {.window_size = 3 + 2 * static_cast<int64_t>(draw_below(2)),
                        .step = 1 + static_cast<int64_t>(draw_below(2))};
    // Dilated inputs are only combined with step 1. The gap between rows is 1 to 3, where 1 means
    // that no zeros are left out.
    if (kind >= gaps) rows.step = columns.step = 1, row_gap = 1 + static_cast<int64_t>(draw_below(3)), column_gap = 2;
    if (kind == gaps) column_gap = 1 + static_cast<int64_t>(draw_below(5));
    // Windows that span two gaps of 32 to 71 columns, half of them with 32 more: a gap of 40 gives
    // 80 or 112 taps. The rows have a window of one element and no gaps.
    if (kind == long_gaps) {
      row_gap = rows.window_size = columns.dilation = 1;
      column_gap = 32 + static_cast<int64_t>(draw_below(40)),
      columns.window_size = column_gap * 2 + (draw_below(2) ? 0 : 32);
    }
    max_products /= static_cast<size_t>(rows.window_size * columns.window_size);
    // Draws the number of stored elements and derives the size with zeros: 5 elements with a gap
    // of 2 make 9 columns. Axes thus begin and end with a stored element.
    columns = random_axis((draw_size(max_products, 600) - 1) * static_cast<size_t>(column_gap) + 1, columns);
    rows =
        random_axis((draw_size(max_products, kind == volumes ? 10 : 200) - 1) * static_cast<size_t>(row_gap) + 1, rows);
    if (kind == volumes) slices = random_axis(1 + draw_below(6), random_window());
    // `random_axis` may have added padding. Here the rows must map one to one.
    if (kind == long_gaps) rows.padding_before = 0, rows.out_size = rows.in_size;
    // Replaces the columns by a default axis, so only the rows have a window and gaps.
    if (kind == single_columns) columns = {}, column_gap = 1;
    for (window_axis* axis : {&rows, &columns}) {
      // The input is exactly as large as the span of the window, so there is a single position for
      // it.
      if (kind == whole_inputs) axis->in_size = window_span(*axis), axis->out_size = 1, axis->padding_before = 0;
      if (is_point) axis->padding_before = 0, axis->out_size = axis->in_size;
    }
  }
};

template <class T> void check_random_layer(layer_kind kind, std::map<std::string, int>& use_counts) {
  const random_layer_shape shape(kind);
  layer<T> test_layer(shape.groups, shape.inputs, shape.outputs, shape.rows, shape.columns, 1 + draw_below(3),
                      shape.slices);
  // The casts expect enumerators that count up from 0. Layers with a single column never get the
  // last order.
  test_layer.conv.accumulation = static_cast<accumulation_order>(draw_below(kind == single_columns ? 3 : 4));
  // The slope must be 0.25, because `compute_expected` has it built in.
  if (draw_below(3) == 0)
    test_layer.conv.activation.function = VELTActivationFunctionLeakyReLU, test_layer.conv.activation.alpha = 0.25f;
  // The third start is only drawn together with `channel_row_column` and without gaps. In
  // `compute_expected`, this is the only order in which sums per input channel differ from a bias
  // at the beginning.
  if (test_layer.conv.accumulation != accumulation_order::by_position && draw_below(3) == 0)
    test_layer.conv.initial_sum = static_cast<sum_start>(
        draw_below(test_layer.conv.accumulation == accumulation_order::channel_row_column && kind < gaps ? 3 : 2));
  // Contiguous output rows. `check` then has no gaps to look at.
  if (kind == single_columns || (kind == single_channels && draw_below(2)))
    test_layer.conv.output.row_stride = test_layer.conv.x_axis.out_size;
  // Must precede the first check, because it sets elements of the reference input to zero.
  if (kind >= gaps) test_layer.remove_gaps(shape.row_gap, shape.column_gap);
  SCOPED_TRACE(testing::Message() << shape.groups << " groups of " << shape.inputs << " to " << shape.outputs << ", "
                                  << shape.rows.in_size << " x " << shape.columns.in_size << ", kernel "
                                  << shape.rows.window_size << " x " << shape.columns.window_size << ", gaps "
                                  << shape.row_gap << " x " << shape.column_gap << ", order "
                                  << static_cast<int>(test_layer.conv.accumulation) << ", start "
                                  << static_cast<int>(test_layer.conv.initial_sum));
  // The second pass reuses the expected results of the first, so one thread and five threads have
  // to agree in every bit.
  for (const size_t threads : {1, 5}) {
    // Padding may be skipped at random here, as all weights are finite: products with zero don't
    // change a sum.
    test_layer.conv.threads = threads, test_layer.conv.skips_padding = draw_below(8) == 0;
    test_layer.use_panels(threads == 1 && draw_below(2));
    // Turned weights exclude panels. Volumes are left out, too, so `flip_weights` only deals with
    // the taps of a plane.
    if (!test_layer.conv.has_weight_panels && kind != volumes && draw_below(3) == 0) test_layer.flip_weights();
    ASSERT_NO_FATAL_FAILURE(test_layer.check_all_algorithms(use_counts));
  }
}

TEST(Convolution, EveryWayEqualsPlainLoops) {
  std::map<std::string, int> use_counts;
  // Each of the 9 kinds is drawn 30 times for fp32, 6 times for fp16 and 3 times for bf16, and
  // each layer runs with every algorithm that supports it.
  for (int i = 0; i < 30; ++i)
    for (int kind = any_shape; kind <= single_columns; ++kind) {
      ASSERT_NO_FATAL_FAILURE(check_random_layer<float>(static_cast<layer_kind>(kind), use_counts));
      ASSERT_NO_FATAL_FAILURE(i % 5 ? void() : check_random_layer<half>(static_cast<layer_kind>(kind), use_counts));
      ASSERT_NO_FATAL_FAILURE(i % 10 ? void() : check_random_layer<bf16>(static_cast<layer_kind>(kind), use_counts));
    }
  EXPECT_GE(use_counts[without_padding.name], 5);
  // Guards the coverage: an algorithm that estimates its time must have been used at least 5
  // times, or its comparisons would pass without having tested much. Algorithms without an
  // estimate are exempt, which is why `without_padding` is checked by name above.
  for (const convolution_algorithm* algorithm : convolution_algorithms())
    ASSERT_TRUE(!algorithm->estimate_time || use_counts[algorithm->name] >= 5)
        << "`layer_kind` needs one that draws layers for " << algorithm->name;
}

// An algorithm without any traits only gets layers that all algorithms must support, even if it is first in the list.
TEST(Convolution, WaysWithoutTraitsGetPlainLayers) {
  // An estimate of zero beats any realistic one, so only missing support can keep the algorithm
  // from being chosen.
  constexpr auto no_time = [](const convolution&, const layer_size&) { return 0.0f; };
  const convolution plain_conv{.input_channels = 2, .y_axis = {9, 7, 3}, .x_axis = {9, 7, 3}};
  std::vector special_convs(6, plain_conv);
  // Each of these layers differs from the plain one in a single property, and this alone must rule
  // out an algorithm that doesn't declare support for it.
  special_convs[0].input_row_dilation = special_convs[1].input_column_dilation = 2, special_convs[2].z_axis = {3, 2, 2};
  special_convs[3].has_weight_panels = special_convs[4].has_transposed_weights = true,
  special_convs[5].initial_sum = sum_start::bias;
  for (const convolution_algorithm& new_algorithm :
       {convolution_algorithm{"the fastest", nullptr, 0, no_time}, {"on request", nullptr}}) {
    // The pointers to the functions that convolve are null, which is fine because algorithms are
    // only chosen here, not run. The new one comes first in the list, and results are compared by
    // address, since `fastest_algorithm` returns a reference to an entry.
    std::vector algorithms{&new_algorithm};
    algorithms.insert(algorithms.end(), convolution_algorithms().begin(), convolution_algorithms().end());
    EXPECT_EQ(&fastest_algorithm(plain_conv, algorithms), &new_algorithm);
    for (const convolution& special_conv : special_convs)
      EXPECT_NE(&fastest_algorithm(simplify_convolution(special_conv), algorithms), &new_algorithm)
          << new_algorithm.name << ": " << &special_conv - special_convs.data();
  }
}

// Measured: for a single output channel, tiles are slow, since each addition waits for the one before it.
TEST(Convolution, PointsToASingleChannelGoToTheLines) {
  for (const size_t inputs : {16, 64, 256})
    for (const int64_t size : {32, 128}) {
      // Only sizes, strides and threads are set. Choosing an algorithm needs no weights or
      // elements, so 256 channels of 128 x 128 cost no memory.
      convolution conv{.input_channels = inputs, .y_axis = {size, size}, .x_axis = {size, size}, .threads = 1};
      conv.input = conv.output = make_contiguous_planes(nullptr, inputs, size, size);
      EXPECT_EQ(fastest_algorithm(simplify_convolution(conv)).name, few_outputs.name) << inputs << " x " << size;
    }
}

// A spectrum that is converted to samples, and an image that is generated from a single pixel. Other algorithms would
// compute a thousand times as many products with padding.
TEST(Convolution, FewElementsGoToAllTheirResults) {
  const auto make_expanding_axis = [](int64_t in, int64_t window) {
    // Pads by window - 1 on both sides, so each position where window and input overlap yields an
    // output: one element and a window of 960 give 1 + 960 - 1 = 960 outputs.
    return window_axis{in, in + window - 1, window, 1, 1, window - 1};
  };
  for (const auto& [rows, columns] : {std::pair{window_axis{}, make_expanding_axis(1, 960)},
                                      {make_expanding_axis(1, 28), make_expanding_axis(1, 28)}}) {
    convolution conv{.input_channels = 100, .y_axis = rows, .x_axis = columns, .threads = 1};
    for (const bool are_turned : {false, true}) {
      // Both layouts of the weights must lead to the same choice.
      conv.has_transposed_weights = are_turned;
      EXPECT_EQ(fastest_algorithm(simplify_convolution(conv)).name, few_elements.name)
          << rows.out_size << " x " << columns.out_size;
    }
    EXPECT_TRUE(prefers_unpacked_weights(conv));
    conv.output_channels = 64;                             // enough output channels for all lanes
    EXPECT_FALSE(prefers_unpacked_weights(conv));
  }
  // With output channels in the lanes, zeros are multiplied, too, which only pays for many inputs.
  const convolution strided_conv{
      .output_channels = 2, .y_axis = {4, 10, 16, 2, 1, 8}, .x_axis = {4, 130, 256, 2, 1, 255}, .threads = 1};
  // The window has 16 x 256 = 4096 taps, but the input only 4 x 4 = 16 elements, so nearly all
  // products would be zeros. The test leaves open which other algorithm is chosen.
  EXPECT_NE(fastest_algorithm(simplify_convolution(strided_conv)).name, many_outputs.name);
}

// Computes one output in the order that the tables of the small kernels define.
float expected_small(const layer<float>& test_layer, int64_t oy, int64_t ox) {
  const window_axis &rows = test_layer.conv.y_axis, &columns = test_layer.conv.x_axis;
  // Adds the products of one window column from top to bottom. Rows outside of the input are
  // skipped entirely, while columns outside contribute products with zero. If `is_first` is set,
  // the sum starts with the first product instead of being added to it. With `only_row`, at most
  // one product is added.
  const auto add_column = [&](float sum, bool is_first, int64_t kx, int64_t only_row = -1) {
    volatile float result = sum;
    for (int64_t ky = 0; ky < rows.window_size; ++ky) {
      const int64_t y = oy * rows.step - rows.padding_before + ky, x = ox * columns.step - columns.padding_before + kx;
      if (y < 0 || y >= rows.in_size || (only_row >= 0 && ky != only_row)) continue;
      const float value = x < 0 || x >= columns.in_size ? 0
                                                        : *static_cast<const float*>(test_layer.conv.input.element_ptr(
                                                              0, 0, static_cast<size_t>(y), static_cast<size_t>(x)));
      const volatile float product = value * test_layer.w[static_cast<size_t>(ky * columns.window_size + kx)];
      result = is_first ? product : result + product;
      is_first = false;
    }
    return static_cast<float>(result);
  };
  const auto add_column_to_bias = [&](int64_t kx) { return add_column(test_layer.bias[0], false, kx); };
  const auto sum_column = [&](int64_t kx) { return add_column(0, true, kx); };
  // The parentheses are the order of rounding and must not be rearranged. At step 2, the first 8
  // outputs of a row add the bias to the middle column, and the others to the first one.
  if (columns.window_size == 3)
    return columns.step == 2 && ox < 8 ? sum_column(0) + (sum_column(2) + add_column_to_bias(1))
                                       : sum_column(2) + (add_column_to_bias(0) + sum_column(1));
  // Five columns at step 2 are grouped in pairs, and the grouping changes after the first 4
  // outputs.
  if (columns.step == 2)
    return ox < 4 ? (sum_column(0) + sum_column(1)) + (sum_column(4) + (sum_column(3) + add_column_to_bias(2)))
                  : (sum_column(2) + sum_column(3)) + (sum_column(4) + (sum_column(1) + add_column_to_bias(0)));
  // Five columns at step 1 go through one running sum, row by row. Each digit is the column of the
  // next product. Up to output 8 the sequence depends on the width of the input: at 8 columns it
  // starts in the middle with 2, 0, 4, 1, 3. From there on, it is simply left to right.
  float sum = test_layer.bias[0];
  for (int64_t ky = 0; ky < 5; ++ky)
    for (const char kx : std::string(ox >= 8              ? "01234"
                                     : columns.in_size == 8 ? "20413"
                                     : columns.in_size == 9 ? "21034"
                                                            : "20134"))
      sum = add_column(sum, false, kx - '0', ky);
  return sum;
}

TEST(Convolution, SmallKernelsHaveTheirOrders) {
  for (const int64_t window : {3, 5})
    for (const int64_t step : {1, 2})
      for (const int64_t width : {4, 8, 16, 72})
        for (const int64_t height : {4, 9, 80}) {
          // Outputs of width 4 are only tested for windows of 5 at step 2.
          if (width == 4 && (window == 3 || step == 1)) continue;
          const auto axis = [&](int64_t out) {
            const auto unread = static_cast<int64_t>(draw_below(3));  // inputs may be larger than necessary
            // At step 1, the input has up to 2 elements more than the output. At step 2, 8 outputs
            // get 16 or 15 elements, so both parities occur.
            return window_axis{step == 1 ? out + unread : out * step - unread % 2, out, window, step, 1, window / 2};
          };
          layer<float> test_layer(1, 1, 1, axis(height), axis(width), 1);
          // One of the three heights uses reversed taps. With a single input and output channel,
          // this is the only difference between the layouts.
          if (height == 9) test_layer.flip_weights();
          else test_layer.use_panels(false);
          test_layer.conv.has_small_kernel_order = true;
          const bool has_relu = height == 80;                        // the default activation of `layer`
          // Without a ReLU, the lower limit in the comparison below is minus infinity, so negative
          // results are compared as they are.
          if (!has_relu) test_layer.conv.activation = {};
          ASSERT_EQ(convolve(test_layer.conv), 0);
          for (int64_t y = 0; y < height; ++y)
            for (int64_t x = 0; x < width; ++x)
              ASSERT_EQ(*static_cast<const float*>(
                            test_layer.conv.output.element_ptr(0, 0, static_cast<size_t>(y), static_cast<size_t>(x))),
                        std::max(has_relu ? 0 : -INFINITY, expected_small(test_layer, y, x)))
                  << window << " step " << step << ", " << width << " x " << height << ": " << x << " " << y;
        }
}

TEST(Convolution, LeavesOutWhatIsNotThere) {
  // The first output is 0 * inf + 1 * 1 + 2 * 2: NaN if the padding is multiplied, 5 if it is
  // skipped. The second one has 1 * inf inside of the input, so it is infinite in both cases.
  const float inf = INFINITY, weights[] = {inf, 1, 2}, x[] = {1, 2, 3};
  float y[3];
  for (const bool skips_outside : {false, true}) {
    convolution conv{.x_axis = {3, 3, 3, 1, 1, 1}, .weights = weights, .skips_padding = skips_outside};
    conv.input.data = const_cast<float*>(x);
    conv.output.data = y;
    ASSERT_EQ(convolve(conv), 0);
    EXPECT_TRUE(skips_outside ? y[0] == 5 : std::isnan(y[0]));
    EXPECT_EQ(y[1], inf);
  }
}

// Even if the terms outside of the input are skipped for speed, infinite weights must be multiplied by the zeros there.
TEST(Convolution, ZerosOutsideMeetInfiniteWeights) {
  for (const int64_t dilation : {1, 4, 6}) {               // the first weight multiplies most elements, one, or none
    // Padding and dilation are equal, so the first tap reads the element one dilation above and to
    // the left. At dilation 4, only output (4, 4) finds one there, namely (0, 0), and at 6 none
    // does.
    const window_axis axis{5, 5, 3, 1, dilation, dilation};
    layer<float> test_layer(1, 300, 40, axis, axis, 1);
    test_layer.conv.accumulation =
        dilation == 4 ? accumulation_order::channel_row_column : accumulation_order::row_column_channel;
    ASSERT_EQ(convolve(test_layer.conv), 0);
    // Compares the finite results while the layer still has its ReLU. The changes below would not
    // reach the stored expectations, so the results after them are examined directly.
    ASSERT_NO_FATAL_FAILURE(test_layer.check());
    const size_t infinite_channel = 33;
    test_layer.conv.activation = {};                       // a ReLU would hide the NaN
    // The weight of the top left tap for the first input of channel 33, as each output has 300
    // inputs with 9 taps.
    test_layer.w[infinite_channel * 300 * 9] = INFINITY;
    test_layer.use_panels(false);
    ASSERT_EQ(convolve(test_layer.conv), 0);
    const auto result = [&](size_t channel, size_t y, size_t x) {
      return *static_cast<const float*>(test_layer.conv.output.element_ptr(0, channel, y, x));
    };
    // The NaN must stay in its own channel, even if neighbouring channels are computed together.
    EXPECT_TRUE(std::isfinite(result(infinite_channel - 1, 0, 0)));
    // For the first row and the first column, the top left tap is outside of the input at all
    // three dilations, and 0 * inf is NaN.
    for (size_t i = 0; i < 5; ++i)
      EXPECT_FALSE(std::isfinite(result(infinite_channel, 0, i)) || std::isfinite(result(infinite_channel, i, 0)))
          << dilation;
  }
}

TEST(Convolution, ZerosOutsideMeetInfiniteWeightsOfSingleChannels) {
  const window_axis axis{5, 5, 3, 1, 1, 1};
  layer<float> test_layer(20, 1, 1, axis, axis, 1);
  test_layer.conv.activation = {}, test_layer.conv.output.row_stride = axis.out_size;
  // Group 18 with 9 taps per kernel: index 1 is the middle of the top row. For the first output
  // row, this tap is above the input at all five columns.
  test_layer.w[18 * 9 + 1] = INFINITY;                     // the tap above the centre
  test_layer.use_panels(false);
  for (const convolution_algorithm* algorithm : convolution_algorithms()) {
    // All supporting algorithms with an estimate run one after the other, not just the one that
    // `convolve` would choose.
    if (!algorithm->estimate_time || !algorithm->supports(test_layer.conv)) continue;
    convolve_with(*algorithm, test_layer.conv);
    for (size_t x = 0; x < 5; ++x) {
      EXPECT_TRUE(std::isnan(*static_cast<const float*>(test_layer.conv.output.element_ptr(0, 18, 0, x))))
          << algorithm->name;
      EXPECT_TRUE(std::isfinite(*static_cast<const float*>(test_layer.conv.output.element_ptr(0, 17, 0, x))))
          << algorithm->name;
    }
  }
}

// Graphs may be untrusted.
TEST(Convolution, WithoutTermsIsItsBias) {
  const std::vector<float> bias = random_values<float>(9);
  // The 7 is none of the possible biases, so outputs that aren't written are noticed.
  std::vector<float> out(9 * 4, 7);
  // With no input channels there are no products, and neither input nor weights are set. Each of
  // the 9 channels has 2 x 2 outputs, which must all equal its bias.
  convolution conv{.input_channels = 0,
                   .output_channels = 9,
                   .y_axis = {.in_size = 2, .out_size = 2},
                   .x_axis = {.in_size = 2, .out_size = 2},
                   .output = {.data = out.data(), .channel_stride = 4, .row_stride = 2},
                   .bias = bias.data()};
  ASSERT_EQ(convolve(conv), 0);
  for (size_t i = 0; i < out.size(); ++i) EXPECT_EQ(out[i], bias[i / 4]);
}

TEST(Convolution, LongRowsManyImagesAndDeepOnes) {
  const auto make_padded_axis = [](int64_t in, int64_t window, int64_t step = 1) {
    // Pads by half a window on both sides: 700 columns with a window of 3 at step 2 give (700 + 2
    // - 3) / 2 + 1 = 350 outputs.
    return window_axis{in, (in + 2 * (window / 2) - window) / step + 1, window, step, 1, window / 2};
  };
  layer<float> layers[] = {{1, 3, 33, make_padded_axis(2, 1), make_padded_axis(700, 3, 2), 1},
                           {1, 520, 70, make_padded_axis(5, 3), make_padded_axis(5, 3), 9},
                           {1, 64, 64, make_padded_axis(14, 1), make_padded_axis(14, 1), 2},
                           {1, 3, 2, make_padded_axis(2, 1), make_padded_axis(90000, 3), 1},
                           {1, 2, 40, make_padded_axis(2, 1), make_padded_axis(5000, 3), 1},
                           {1, 3, 40, {96, 24, 4, 4, 1, 0}, {90, 22, 4, 4, 1, 0}, 1}};
  layers[5].conv.output.row_stride = 22;                        // non-overlapping windows, with contiguous output rows
  for (layer<float>& test_layer : layers) {
    ASSERT_EQ(convolve(test_layer.conv), 0);
    ASSERT_NO_FATAL_FAILURE(test_layer.check());
  }
}

// If the rows of a window are so far apart that the rows between them would fill the cache, they are computed
// separately.
TEST(Convolution, WideDilationsHaveTheSameOrders) {
  for (const size_t outputs : {3, 20, 33})
    for (const accumulation_order order : {accumulation_order::row_column_channel, accumulation_order::by_position})
      for (const size_t threads : {1, 5}) {
        // Neighbouring rows of a window are 9 input rows apart. With 90 columns and 40 channels,
        // this is a distance of 32400 elements or about 130 kB. The first row of the window
        // reaches into the padding, and the last one beyond the end of the input.
        layer<float> test_layer(1, 40, outputs, {23, 21, 3, 1, 9, 8}, {90, 43, 2, 2, 3, 0}, 1);
        test_layer.conv.accumulation = order, test_layer.conv.threads = threads;
        ASSERT_EQ(convolve(test_layer.conv), 0);
        ASSERT_NO_FATAL_FAILURE(test_layer.check()) << outputs;
      }
}

// If the dilation is about as large as the image, most taps only see padding.
TEST(Convolution, WindowsWiderThanTheImage) {
  const auto check_layer = [](size_t inputs, const window_axis& rows, const window_axis& columns, size_t images) {
    for (const accumulation_order order :
         {accumulation_order::row_column_channel, accumulation_order::channel_row_column,
          accumulation_order::row_channel_column, accumulation_order::by_position}) {
      // Each order needs a new layer, because the expected results are stored for a single order.
      layer<float> test_layer(1, inputs, 33, rows, columns, images);
      test_layer.conv.accumulation = order;
      for (const size_t threads : {1, 5}) {
        test_layer.conv.threads = threads;
        // Clears the results of one thread, so that five threads can't pass without writing
        // theirs.
        std::ranges::fill(test_layer.y, 0.0f);
        ASSERT_EQ(convolve(test_layer.conv), 0);
        ASSERT_NO_FATAL_FAILURE(test_layer.check()) << rows.dilation << " apart, order " << static_cast<int>(order);
      }
    }
  };
  // The columns are 9 wide. At dilation 8, the left tap meets an element for the last output only,
  // and from 9 on, both outer taps never do. The 31 rows reach the same limits at 30 and 40.
  for (const int64_t dilation : {8, 9, 30, 40})
    ASSERT_NO_FATAL_FAILURE(check_layer(33, {31, 31, 3, 1, dilation, dilation}, {9, 9, 3, 1, dilation, dilation}, 2));
  ASSERT_NO_FATAL_FAILURE(check_layer(32, {13, 7, 5, 2, 4, 8}, {12, 11, 2, 1, 12, 11}, 3));
  // more than a strip can hold
  ASSERT_NO_FATAL_FAILURE(check_layer(340, {40, 5, 3, 1, 30, 30}, {20, 20, 3, 1, 1, 1}, 1));
}

// The slices of such volumes may be computed as the rows of an image.
TEST(Convolution, KernelsAcrossContiguousSlicesHaveTheSameOrders) {
  // Pairs each order with starts that it is tested with. `bias_by_channel` only belongs to the
  // order that finishes one input channel before the next.
  const struct { accumulation_order order; sum_start start; } cases[] = {
      {accumulation_order::row_column_channel, sum_start::zero},
      {accumulation_order::row_channel_column, sum_start::bias},
      {accumulation_order::by_position, sum_start::zero},
      {accumulation_order::channel_row_column, sum_start::zero},
      {accumulation_order::channel_row_column, sum_start::bias_by_channel}};
  for (const auto& [order, start] : cases) {
    // Rows and columns have windows of one element, so the kernel extends only across its 3
    // slices.
    layer<float> test_layer(1, 5, 20, {5, 5}, {9, 9}, 2, {6, 6, 3, 1, 1, 1});
    // Output rows become contiguous. The planes still have a gap between them.
    test_layer.conv.output.row_stride = 9;
    test_layer.conv.accumulation = order, test_layer.conv.initial_sum = start;
    test_layer.use_panels(false);
    ASSERT_EQ(convolve(test_layer.conv), 0);
    EXPECT_NO_FATAL_FAILURE(test_layer.check()) << static_cast<int>(order) << static_cast<int>(start);
  }
}

TEST(Convolution, ZerosHaveNoSign) {
  // Each product is 0 * -1 = -0 and the bias is -0 as well. Adding only negative zeros keeps the
  // sign, whereas a sum that contains +0 loses it. The results must come out as +0.
  layer<float> test_layer(1, 1, 8, {5, 3, 3, 1, 1, 0}, {20, 18, 3, 1, 1, 0}, 1);
  std::ranges::fill(test_layer.x, 0.0f);
  std::ranges::fill(test_layer.w, -1.0f);
  std::ranges::fill(test_layer.bias, -0.0f);
  test_layer.use_panels(false);
  // An identity, so that no maximum with zero can influence the sign.
  test_layer.conv.activation.function = VELTActivationFunctionIdentity;
  ASSERT_EQ(convolve(test_layer.conv), 0);
  for (const float result : test_layer.y) ASSERT_FALSE(std::signbit(result));
}

// Covers positions or output channels in the lanes, incomplete blocks at the end of a row, and input that is read in
// place or gathered.
template <class T> void check_points() {
  const auto make_point_axis = [](int64_t in, int64_t step = 1) {
    // A window of one element without padding: 17 columns at step 2 give 9 outputs.
    return window_axis{in, (in - 1) / step + 1, 1, step, 1, 0};
  };
  // Among these are a single row of 460 positions, 70 inputs in two groups, steps that differ
  // between rows and columns, and a volume of which every second slice is used.
  layer<T> layers[] = {{1, 5, 40, make_point_axis(1), make_point_axis(460), 2},
                       {2, 70, 64, make_point_axis(1), make_point_axis(49), 3},
                       {1, 9, 33, make_point_axis(7, 2), make_point_axis(9, 3), 20},
                       {1, 40, 10, make_point_axis(90), make_point_axis(17, 2), 1},
                       {2, 3, 36, make_point_axis(3), make_point_axis(5), 2, make_point_axis(5, 2)}};
  for (layer<T>& test_layer : layers)
    for (const size_t threads : {1, 5}) {
      SCOPED_TRACE(testing::Message() << test_layer.conv.x_axis.in_size << " columns, " << threads << " threads");
      test_layer.conv.threads = threads;
      std::ranges::fill(test_layer.y, T{});
      ASSERT_EQ(convolve(test_layer.conv), 0);
      ASSERT_NO_FATAL_FAILURE(test_layer.check());
    }
}

TEST(Convolution, KernelsOfOneElement) {
  ASSERT_NO_FATAL_FAILURE(check_points<float>());
  ASSERT_NO_FATAL_FAILURE(check_points<half>());
}

// The default dilation lets `{2}` stand for a step alone, as in the list below, where dilations
// are only combined with step 1.
struct window_strides { int64_t step, dilation = 1; };
constexpr window_strides depthwise_strides[] = {{1}, {2}, {1, 2}, {1, 3}};
// The padding keeps the centre of the window on the element itself. A window of 5 with dilation 3
// needs 5 / 2 * 3 = 6, and 40 elements at step 2 give 20 outputs.
window_axis make_centered_axis(int64_t in, int64_t window, window_strides strides) {
  return {in, (in - 1) / strides.step + 1, window, strides.step, strides.dilation, window / 2 * strides.dilation};
}

template <class T>
void check_channels(int64_t window, window_strides strides, int64_t size, size_t height = 1 + draw_below(20)) {
  const auto axis = [&](int64_t in) { return make_centered_axis(in, window, strides); };
  layer<T> test_layer(3, 1, 1 + draw_below(2), axis(static_cast<int64_t>(height)), axis(size), 2);
  test_layer.use_panels(false);
  test_layer.conv.threads = 5;
  test_layer.conv.initial_sum = static_cast<sum_start>(draw_below(2));
  ASSERT_EQ(convolve(test_layer.conv), 0);
  ASSERT_NO_FATAL_FAILURE(test_layer.check());
}

TEST(Convolution, ChannelsOnTheirOwn) {
  for (const int64_t window : {3, 5, 7})
    for (const window_strides strides : depthwise_strides)
      for (const int64_t size : {1, 7, 8, 14, 17, 40, 75}) {
        ASSERT_NO_FATAL_FAILURE(check_channels<float>(window, strides, size));
        ASSERT_NO_FATAL_FAILURE(check_channels<half>(window, strides, size));
      }
  for (const window_strides strides : depthwise_strides) {  // planes that are split into ranges of rows
    ASSERT_NO_FATAL_FAILURE(check_channels<float>(3, strides, 307, 211));
    ASSERT_NO_FATAL_FAILURE(check_channels<half>(5, strides, 211, 307));
    ASSERT_NO_FATAL_FAILURE(check_channels<float>(3, strides, 1200, 450));   // several kernel calls for each range
  }
}

// Rows of four or more outputs share their loads. Planes of eight elements are transposed in blocks. With large
// windows, most rows are outside of the input.
TEST(Convolution, NeighbouringChannelsOfSmallPlanes) {
  std::map<std::string, int> use_counts;
  for (const int64_t width : {1, 3, 4, 9})
    for (const size_t groups : {5, 16, 33})
      for (const int64_t window : {2, 3, 11}) {
        // 5, 16 and 33 groups get 3, 2 and 1 outputs per group. The input has 2 rows for the
        // window of 2, and 3 rows otherwise. A window of 11 with padding 5 therefore has at most 3
        // rows inside of the input.
        layer<float> test_layer(groups, 1, 1 + groups % 3, make_centered_axis(2 + window % 2, window, {1}),
                                make_centered_axis(width, window, {1}), 2);
        test_layer.conv.output.row_stride = test_layer.conv.x_axis.out_size;
        // The window of 3 is tested with reversed taps, the others with plain weights.
        window == 3 ? test_layer.flip_weights() : test_layer.use_panels(false);
        ASSERT_NO_FATAL_FAILURE(test_layer.check_all_algorithms(use_counts))
            << groups << " x " << width << ", window " << window;
      }
  // 4 widths, 3 numbers of groups and 3 windows make 36 layers. The algorithm must support each of
  // them, or its count falls short.
  EXPECT_EQ(use_counts[interleaved.name], 36);
}

// Dilated inputs, whose zeros aren't stored.
template <class T>
void check_gaps(size_t groups, size_t inputs, size_t outputs, int64_t row_gap, int64_t column_gap, int64_t window,
                int64_t size, int64_t distance = 0) {
  const auto make_axis = [&](int64_t elements, int64_t gap) {
    // The padding is window - 1 or one less: 9 elements with a gap of 2 span 17 positions, and a
    // window of 4 then gives 20 or 19 outputs. For a window of 1 it may be -1, which skips the
    // first position. `distance` moves all windows away from the input without changing the number
    // of outputs.
    const int64_t in = (elements - 1) * gap + 1, before = window - 1 - static_cast<int64_t>(draw_below(2));
    return window_axis{in, in + before, window, 1, 1, before + distance};
  };
  // Windows this long are only used along the columns. The rows then have a window of one element.
  const bool is_row = window > 32;
  layer<T> test_layer(groups, inputs, outputs, is_row ? window_axis{5, 5} : make_axis(5, row_gap),
                      make_axis(size, column_gap), 2);
  test_layer.use_panels(false);
  // The weights may be set before or after this, but the gaps must be removed before `check`
  // computes its reference.
  test_layer.remove_gaps(row_gap, column_gap);
  ASSERT_EQ(convolve(test_layer.conv), 0);
  SCOPED_TRACE(testing::Message() << groups << " groups of " << inputs << " to " << outputs << ", gaps " << row_gap
                                  << " " << column_gap << ", window " << window << ", " << size << " wide");
  ASSERT_NO_FATAL_FAILURE(test_layer.check());
}

TEST(Convolution, ElementsApart) {
  for (const auto& [row_gap, column_gap] : {std::pair{1, 2}, {2, 1}, {2, 2}, {3, 2}, {3, 4}})
    for (const int64_t window : {1, 2, 3, 4, 6})
      for (const int64_t size : {1, 9, 16, 70}) {
        ASSERT_NO_FATAL_FAILURE(check_gaps<float>(3, 1, 1, row_gap, column_gap, window, size));
        ASSERT_NO_FATAL_FAILURE(check_gaps<half>(3, 1, 1, row_gap, column_gap, window, size));
        // The number of output channels depends on the width, so that one, a few and more than 32
        // outputs are all covered.
        const size_t outputs = size == 9 ? 35 : size == 16 ? 1 : 3;
        ASSERT_NO_FATAL_FAILURE(check_gaps<float>(1, 4, outputs, row_gap, column_gap, window, size));
      }
  // With outputs between two elements in the lanes.
  for (const int64_t size : {1, 9, 70})
    for (const auto& [gap, window] : {std::pair{32, 96}, {50, 100}, {70, 175}})
      ASSERT_NO_FATAL_FAILURE(check_gaps<float>(2, 3, 1, 1, gap, window, size));
  // If windows are this far from the input, the positions between them need no memory.
  for (const int64_t distance : {1 << 30, -(1 << 30)})
    for (const int64_t window : {3, 4}) ASSERT_NO_FATAL_FAILURE(check_gaps<float>(3, 1, 1, 2, 2, window, 9, distance));
}

// The outputs between input elements are interleaved in chunks: some columns, rows, groups or images.
TEST(Convolution, ManyBlocksAreCut) {
  struct shape {
    size_t images, groups;
    int64_t rows, columns;
  };
  // The large count is in a different dimension each time: columns, rows, groups or images.
  constexpr shape shapes[] = {{1, 1, 2, 2500}, {2, 1, 41, 40}, {2, 5, 20, 21}, {5, 1, 20, 21}};
  for (const auto& [images, groups, rows, columns] : shapes) {
    const auto make_axis = [](int64_t elements) {
      // Doubles the size: 2500 elements with zeros between them span 4999 positions, and a window
      // of 4 with padding 2 gives 5000 outputs.
      return window_axis{2 * elements - 1, 2 * elements, 4, 1, 1, 2};
    };
    layer<float> test_layer(groups, 2, 31, make_axis(rows), make_axis(columns), images);
    test_layer.remove_gaps(2, 2);
    test_layer.conv.threads = 1;
    // Runs this algorithm directly, whatever `convolve` would choose for these sizes.
    convolve_with(phases_as_channels, test_layer.conv);
    ASSERT_NO_FATAL_FAILURE(test_layer.check()) << groups << " groups, " << rows << " x " << columns;
  }
}

TEST(Convolution, InfiniteElementsApartStayInTheirWindows) {
  const window_axis axis{17, 18, 3, 1, 1, 1};
  layer<float> test_layer(1, 3, 3, axis, axis, 1);
  // Infinity times zero is NaN, which is unequal even to itself. With nonzero weights, results are
  // infinite at worst and can be compared.
  std::ranges::replace(test_layer.w, 0.0f, 1.0f);
  test_layer.use_panels(false);
  *static_cast<float*>(test_layer.full_input.element_ptr(0, 1, 8, 8)) = INFINITY;
  // Must follow the assignment above, since it copies the elements. Position (8, 8) is a multiple
  // of both gaps and is therefore kept.
  test_layer.remove_gaps(2, 2);
  // For minus infinity, the reference multiplies by the slope. With 0.25 it stays minus infinity,
  // but the slope 0 of a ReLU would give NaN.
  test_layer.conv.activation.function = VELTActivationFunctionLeakyReLU, test_layer.conv.activation.alpha = 0.25f;
  std::map<std::string, int> use_counts;
  ASSERT_NO_FATAL_FAILURE(test_layer.check_all_algorithms(use_counts));
  EXPECT_EQ(use_counts[phases_as_channels.name], 1);
}

// Rows are surrounded by zeros, because one build reads them. The others also support contiguous rows.
TEST(Convolution, EveryBuildAddsChannelsOnTheirOwn) {
  constexpr int64_t row_stride = 120, height = 9;
  // The weights suffice for two kernels of 7 x 7. The row of zeros stands in for rows above and
  // below the input.
  const std::vector<float> weights = random_values<float>(2 * 49), zeros(row_stride);
  for (const int64_t window : {3, 5, 7})
    for (const window_strides strides : depthwise_strides)
      for (const int64_t size : {1, 3, 7, 14, 40}) {
        // The rows take over the step, but not the dilation, so dilated kernels are dilated along
        // the columns only.
        const window_axis rows = make_centered_axis(height, window, {strides.step}),
                          columns = make_centered_axis(size, window, strides);
        std::vector<float> in(2 * height * row_stride), expected;
        const test::PageEnd<float> packed(static_cast<size_t>(2 * height * size));
        for (int64_t y = 0; y < 2 * height; ++y) {
          // Each row starts at offset 9, which is the largest padding: a window of 7 with dilation
          // 3 reaches 9 columns to the left. The remaining elements of the 120 are zeros for reads
          // to the right.
          std::ranges::copy(random_values<float>(size), &in[y * row_stride + 9]);
          std::copy_n(&in[y * row_stride + 9], size, &packed[y * size]);
        }
        for (const depthwise_kernels* table : test::get_runnable_tables(depthwise_table))
          for (const bool is_packed : {false, true}) {
            // Packed rows have no zeros around them, and the buffer ends with a page, so a build
            // without masked loads can't be used on them.
            if (is_packed && !table->has_masked_loads) continue;
            const int64_t in_row_stride = is_packed ? size : row_stride;
            const test::PageEnd<float> out(static_cast<size_t>(2 * rows.out_size * columns.out_size));
            // The table is indexed by window and step: 3, 5 and 7 are rows 0, 1 and 2, and step 1
            // is column 0.
            table->convolve[(window - 3) / 2][strides.step - 1]({.in = is_packed ? packed.data() : &in[9],
                                                                 .zeros = &zeros[9],
                                                                 .out = out.data(),
                                                                 .in_row_stride = in_row_stride,
                                                                 .out_row_stride = columns.out_size,
                                                                 .in_channel_stride = height * in_row_stride,
                                                                 .out_channel_stride = rows.out_size * columns.out_size,
                                                                 .y_axis = rows,
                                                                 .x_axis = columns,
                                                                 .channel_count = 2,
                                                                 .weights = weights.data(),
                                                                 .bias = nullptr,
                                                                 .starts_with_bias = false,
                                                                 .is_clamped = false});
            // The first build provides the reference for all others, and for both layouts of the
            // input.
            if (expected.empty()) expected.assign(out.begin(), out.end());
            EXPECT_TRUE(std::ranges::equal(out, expected))
                << window << " step " << strides.step << ", " << size << " wide";
          }
      }
}

// Winograd's algorithm computes fewer products, and rounds differently. The error may be 6e-6 of the sum of absolute
// terms.
TEST(Convolution, WinogradIsAsExact) {
  const auto make_padded_axis = [](int64_t in, int64_t before) {
    // 31 rows with padding 1 keep their size, 14 without padding shrink to 12, and 130 with
    // padding 2 grow to 132.
    return window_axis{in, in + 2 * before - 2, 3, 1, 1, before};
  };
  layer<float> layers[] = {{1, 64, 40, make_padded_axis(31, 1), make_padded_axis(29, 1), 2},
                           {2, 9, 24, make_padded_axis(14, 0), make_padded_axis(130, 2), 1},
                           {1, 16, 33, make_padded_axis(5, 2), make_padded_axis(6, 0), 1}};
  for (layer<float>& test_layer : layers) {
    ASSERT_EQ(convolve(test_layer.conv), 0);
    // The second convolution writes to the same buffer, so the direct results have to be copied
    // first.
    const std::vector<float> direct_results(test_layer.y.begin(), test_layer.y.end());
    test_layer.conv.uses_winograd = true;
    ASSERT_EQ(convolve(test_layer.conv), 0);
    // Values are spread evenly from -1 to 1, so the mean absolute value of a product is 0.5 * 0.5
    // = 0.25. With 9 taps and 64 inputs, the tolerance is 6e-6 * 144, or about 0.00086.
    const double tolerance = 6e-6 * 0.25 * 9 * static_cast<double>(test_layer.conv.input_channels);
    for (size_t i = 0; i < direct_results.size(); ++i) ASSERT_NEAR(test_layer.y[i], direct_results[i], tolerance) << i;
  }
}

TEST(Convolution, EveryBuildAddsTheSameTerms) {
  const std::vector<float> panel = random_values<float>(panel_width * 50), inputs = random_values<float>(200);
  std::vector<mac_offsets> terms;
  // The first offset selects the weights in the panel, the second one the input. The largest input
  // index is 3 * 46 plus column 28, which is within the 200 values.
  for (int32_t i = 0; i < 47; ++i) terms.push_back({i * 32, 3 * i});
  // Repeats the last term, so that looking ahead by the prefetch distance stays within the list
  // and points to existing elements.
  terms.insert(terms.end(), mac_prefetch_distance, terms.back());
  for (size_t columns = 1; columns < 30; ++columns) {
    std::vector<const float*> starts;
    for (size_t i = 0; i < columns; ++i) starts.push_back(&inputs[i]);
    std::vector<float> expected;
    for (const convolution_kernels* table : test::get_runnable_tables(convolution_table)) {
      std::vector<float> sums(columns * panel_width, 0.5f);
      // The terms are added in two calls, 30 and then 17, so the second must continue from the
      // sums that the first one stored. The start value 0.5 must be part of the result as well.
      table->add_outer_products({panel.data(), starts.data(), columns, terms.data(), 30, sums.data(), true});
      table->add_outer_products({panel.data(), starts.data(), columns, terms.data() + 30, 17, sums.data(), true});
      if (expected.empty()) expected = sums;
      ASSERT_EQ(sums, expected);
    }
  }
}

// Covers output rows, and rows whose even and odd elements are computed with different taps.
TEST(Convolution, EveryBuildWritesTheSameRows) {
  constexpr size_t channels = 29, plane = 400;
  const std::vector<float> input_rows = random_values<float>(600), weights = random_values<float>(20 * panel_width),
                           bias = random_values<float>(channels);
  std::vector<mac_offsets> terms;
  // The taps of a 3 x 3 window in rows that are 90 elements apart. Unlike in the test before, the
  // first offset belongs to the input and the second one to the weights.
  for (int32_t i = 0; i < 9; ++i) terms.push_back({i / 3 * 90 + i % 3, i * 32});
  for (const size_t length : {16, 21, 32, 50, 80})
    for (const size_t count : {1, 2, 4, 9}) {
      std::vector<float> rows, pairs;
      for (const convolution_kernels* table : test::get_runnable_tables(convolution_table)) {
        // Both buffers are larger than the rows written to them. As they are compared completely,
        // a build that writes too far would have to do so in the same way as the first build.
        std::vector<float> results(channels * plane, 9), pair_results(3 * 90, 9);
        table->convolve_rows({input_rows.data(), 90, weights.data(), terms.data(), count, channels, 3, length,
                              results.data(), plane, 90, bias.data(), true, 0.5f});
        table->convolve_phase_pairs(
            {{{input_rows.data(), terms.data(), count}, {&input_rows[1], terms.data() + 2, (count + 1) / 2}},
             weights.data(), 90,
             3, length - 3, pair_results.data(), 90, 0.25f, bias[0], false, 0});
        if (rows.empty()) rows = results, pairs = pair_results;
        ASSERT_EQ(results, rows) << length << " long, " << count << " terms";
        ASSERT_EQ(pair_results, pairs) << length << " long, " << count << " terms";
      }
    }
}

// Extracts one phase of the rows, or all phases.
TEST(Convolution, EveryBuildTakesRowsApart) {
  constexpr size_t rows = 2, row_stride = 60, phase_stride = rows * row_stride;
  const std::vector<float> in = random_values<float>(rows * 4 * row_stride);
  for (const size_t step : {2, 4})
    for (const size_t length : {3, 16, 21, 50})
      for (const size_t phases : {size_t{1}, step})
        for (const convolution_kernels* table : test::get_runnable_tables(convolution_table)) {
          // Has room for 4 phases, even if fewer are extracted, so that stray writes change one of
          // the nines.
          std::vector<float> out(4 * phase_stride, 9);
          table->copy_rows({in.data(), 4 * row_stride, static_cast<ptrdiff_t>(step), rows, length, out.data(),
                            row_stride, phases == 1 ? 0 : phase_stride});
          for (size_t i = 0; i < out.size(); ++i) {
            // Takes the index apart to find its source. At step 2, element 185 is phase 1, row 1
            // and column 5, which comes from 1 * 240 + 5 * 2 + 1 = 251. Everything outside of the
            // extracted phases and lengths must still be 9.
            const size_t phase = i / phase_stride, row = i / row_stride % rows, x = i % row_stride;
            ASSERT_EQ(out[i], phase < phases && x < length ? in[row * 4 * row_stride + x * step + phase] : 9)
                << step << " " << length << " " << i;
          }
        }
}

TEST(Convolution, EveryBuildTurnsKernelsRound) {
  constexpr size_t inputs = 3;
  for (const size_t taps : {1, 4, 9, 25})
    for (const size_t channels : {5, 8, 32}) {
      const std::vector<float> weights = random_values<float>(inputs * channels * taps);
      std::vector<float> expected(inputs * taps * panel_width);
      // Input channels stay outermost, taps are reversed, and output channels become lanes. With 4
      // taps and 5 channels, weight 27 is tap 3 of channel 1 and input 1. It moves to lane 1 of
      // row 1 * 4 + 3 - 3 = 4.
      for (size_t i = 0; i < weights.size(); ++i)
        expected[(i / taps / channels * taps + taps - 1 - i % taps) * panel_width + i / taps % channels] = weights[i];
      for (const convolution_kernels* table : test::get_runnable_tables(convolution_table)) {
        // The panel starts with nines but the expectation with zeros, so lanes without an output
        // channel must be set to zero explicitly.
        std::vector<float> panel(expected.size(), 9);
        table->pack_transposed_weights({weights.data(), channels * taps, inputs, channels, taps, panel.data()});
        EXPECT_EQ(panel, expected) << taps << " taps, " << channels << " channels";
      }
    }
}

}  // namespace
}  // namespace velt
