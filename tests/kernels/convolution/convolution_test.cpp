// Convolutions against a plain nest of loops that adds the same terms in the same order: no bit may differ.
#include "kernels/convolution/convolution.h"

#include "foundation/element.h"
#include "kernels/convolution/depthwise_kernels.h"
#include "kernels/convolution/term_kernels.h"
#include "kernels/convolution/ways.h"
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

std::mt19937 random_bits(5);
size_t below(size_t n) { return random_bits() % n; }
template <class T> std::vector<T> numbers(size_t n) {
  std::vector<T> result(n);
  for (T& x : result) x = from_float<T>(static_cast<float>(below(2001)) / 1000 - 1);
  return result;
}

window_axis any_axis(size_t size, const window_axis& like) {
  window_axis axis = like;
  axis.in = static_cast<int64_t>(size);
  axis.before = static_cast<int64_t>(below(4));
  const int64_t span = axis.in + axis.before + static_cast<int64_t>(below(4)) - window_span(axis);
  axis.out = span < 0 ? 1 : span / axis.step + 1;
  return axis;
}
window_axis any_window() {
  return {.window = 1 + static_cast<int64_t>(below(5)),
          .step = 1 + static_cast<int64_t>(below(3)),
          .dilation = 1 + static_cast<int64_t>(below(3))};
}

// Images, weights and results of one layer, with gaps between planes. All memory ends with its page.
template <class T> struct layer {
  convolution of;
  ptrdiff_t in_plane, out_plane;
  std::vector<T> w;
  test::PageEnd<T> x, y;
  test::PageEnd<float> plain, panels, bias;
  std::unique_ptr<test::PageEnd<T>> elements;          // those of the input that are not zeros in between
  image_planes seen;                                   // the input with all zeros
  std::vector<float> results;                          // the expected ones, once they are known

  layer(size_t groups, size_t inputs, size_t outputs, const window_axis& rows, const window_axis& columns,
        size_t images, const window_axis& slices = {})
      : in_plane(rows.in * columns.in + 3), out_plane(rows.out * (columns.out + 1) + 2),
        w(numbers<T>(groups * outputs * inputs * static_cast<size_t>(slices.window * rows.window * columns.window))),
        x(images * groups * inputs * static_cast<size_t>(in_plane * slices.in) - 3),
        y(images * groups * outputs * static_cast<size_t>(out_plane * slices.out) - 3), plain(w.size()),
        panels(groups * panel_elements(outputs, w.size() / groups / outputs, panel_width)), bias(groups * outputs) {
    std::ranges::copy(numbers<T>(x.size()), x.begin());
    std::ranges::copy(numbers<float>(bias.size()), bias.begin());
    of.images = images;
    of.groups = groups;
    of.inputs = inputs;
    of.outputs = outputs;
    of.rows = rows;
    of.columns = columns;
    of.slices = slices;
    of.activation.function = VELTActivationFunctionReLU;
    const ptrdiff_t in_channel = in_plane * slices.in, out_channel = out_plane * slices.out;
    of.input =
        {x.data(), data_type_of<T>, in_channel * static_cast<ptrdiff_t>(groups * inputs), in_channel, columns.in, 1,
         in_plane};
    of.output = {y.data(), data_type_of<T>, out_channel * static_cast<ptrdiff_t>(groups * outputs), out_channel,
                 columns.out + 1, 1, out_plane};
    seen = of.input;
    const size_t each = panels.size() / groups;
    for (size_t g = 0; g < groups; ++g) {
      view weights;
      weights.rank = 4;
      const size_t sizes[] = {outputs, inputs * static_cast<size_t>(slices.window), static_cast<size_t>(rows.window),
                              static_cast<size_t>(columns.window)};
      for (size_t k = 4, stride = 1; k-- > 0; stride *= sizes[k]) {
        weights.size[k] = sizes[k];
        weights.stride[k] = static_cast<ptrdiff_t>(stride);
      }
      weights.data_type = data_type_of<T>;
      weights.data = w.data() + g * (w.size() / groups);
      pack_panels(weights, panel_width, panels.data() + g * each);
    }
    use_panels(true);
    of.bias = bias.data();
  }

  void use_panels(bool panels_given) {
    std::ranges::transform(w, plain.begin(), [](T weight) { return to_float(weight); });
    of.are_panels = panels_given, of.are_turned = false;
    of.weights = panels_given ? panels.data() : plain.data();
  }

  void turn_weights() {
    use_panels(false);
    const size_t taps = of.taps();
    for (size_t i = 0; i < w.size(); ++i) {
      const size_t tap = i % taps, input = i / taps % of.inputs, output = i / taps / of.inputs;
      plain[((output / of.outputs * of.inputs + input) * of.outputs + output % of.outputs + 1) * taps - 1 - tap] =
          to_float(w[i]);
    }
    of.are_turned = true;
  }

  // Elements of the input lie apart, with zeros between them that are not in memory.
  void leave_out_zeros(int64_t row_gap, int64_t column_gap) {
    const int64_t height = (of.rows.in - 1) / row_gap + 1, width = (of.columns.in - 1) / column_gap + 1;
    const size_t channels = of.groups * of.inputs;
    elements.reset(new test::PageEnd<T>(of.images * channels * static_cast<size_t>(height * width)));
    T* next = elements->data();
    for (size_t i = 0; i < of.images; ++i)
      for (size_t c = 0; c < channels; ++c)
        for (int64_t y = 0; y < of.rows.in; ++y)
          for (int64_t x = 0; x < of.columns.in; ++x) {
            T& value = *static_cast<T*>(seen.at(i, c, static_cast<size_t>(y), static_cast<size_t>(x)));
            if (y % row_gap || x % column_gap) value = T{};
            else *next++ = value;
          }
    of.input = packed_planes(nullptr, channels, height, width);
    of.input.data = elements->data(), of.input.type = data_type_of<T>;
    of.row_gap = row_gap, of.column_gap = column_gap;
  }

  // The slices of a channel's kernel count as channels.
  float expected(size_t image, size_t channel, int64_t oz, int64_t oy, int64_t ox) const {
    const size_t group = channel / of.outputs, depth = static_cast<size_t>(of.slices.window),
                 height = static_cast<size_t>(of.rows.window), width = static_cast<size_t>(of.columns.window),
                 inputs = of.inputs * depth;
    const float first = of.start == sum_start::zero ? 0 : bias[channel],
                last = of.start == sum_start::zero ? bias[channel] : 0;
    volatile float sum = first, done = 0;
    const auto add = [&](size_t c, size_t ky, size_t kx) {
      const auto find = [](const window_axis& axis, int64_t out, size_t place, bool& inside) {
        const int64_t at = out * axis.step - axis.before + static_cast<int64_t>(place) * axis.dilation;
        inside = inside && at >= 0 && at < axis.in;
        return static_cast<size_t>(at);
      };
      bool inside = true;
      const size_t iz = find(of.slices, oz, c % depth, inside), iy = find(of.rows, oy, ky, inside),
                   ix = find(of.columns, ox, kx, inside);
      const float value =
          inside ? to_float(*static_cast<const T*>(seen.at(image, group * of.inputs + c / depth, iy, ix, iz))) : 0;
      const volatile float product = value * to_float(w[((channel * inputs + c) * height + ky) * width + kx]);
      sum = sum + product;
    };
    term_order order = of.order;
    if (order == term_order::by_place) {
      const int64_t w = of.columns.out, h = of.rows.out, k = static_cast<int64_t>(channel % of.outputs),
                    all = static_cast<int64_t>(of.outputs);
      const bool by_channel = ox < w % 16 ? oy < h % 6 || k < all % 16 : k < all % 4;
      order = by_channel ? term_order::channel_row_column : term_order::row_channel_column;
    }
    switch (order) {
      case term_order::by_place:
      case term_order::row_column_channel:
        for (size_t ky = 0; ky < height; ++ky)
          for (size_t kx = 0; kx < width; ++kx)
            for (size_t c = 0; c < inputs; ++c) add(c, ky, kx);
        break;
      case term_order::channel_row_column:
        for (size_t c = 0; c < inputs; ++c) {
          if (c > 0 && of.start == sum_start::bias_by_channel) {
            done = done + sum;
            sum = 0;
          }
          for (size_t ky = 0; ky < height; ++ky)
            for (size_t kx = 0; kx < width; ++kx) add(c, ky, kx);
        }
        break;
      case term_order::row_channel_column:
        for (size_t ky = 0; ky < height; ++ky)
          for (size_t c = 0; c < inputs; ++c)
            for (size_t kx = 0; kx < width; ++kx) add(c, ky, kx);
    }
    const float result = done + sum + last, slope = of.activation.function == VELTActivationFunctionReLU ? 0 : 0.25f;
    return to_float(from_float<T>(std::max(result, result * slope)));
  }

  void check() {
    const bool is_first = results.empty();
    size_t next = 0;
    for (size_t i = 0; i < of.images; ++i)
      for (size_t k = 0; k < of.groups * of.outputs; ++k)
        for (int64_t oz = 0; oz < of.slices.out; ++oz)
          for (int64_t oy = 0; oy < of.rows.out; ++oy)
            for (int64_t ox = 0; ox < of.columns.out; ++ox) {
              if (is_first) results.push_back(expected(i, k, oz, oy, ox));
              ASSERT_EQ(to_float(*static_cast<const T*>(of.output.at(
                            i, k, static_cast<size_t>(oy), static_cast<size_t>(ox), static_cast<size_t>(oz)))),
                        results[next++])
                  << i << " " << k << " " << oz << " " << oy << " " << ox;
            }
    if (of.output.row == of.columns.out) return;
    for (size_t gap = static_cast<size_t>(of.columns.out); gap < y.size(); gap += static_cast<size_t>(out_plane))
      ASSERT_EQ(to_float(y[gap]), 0);
  }

  // All ways that take the layer, also those that `convolve` wouldn't choose. Counts them.
  void check_ways(std::map<std::string, int>& ways) {
    const convolution simple = simplified(of);
    for (const convolution_way* way : convolution_ways()) {
      if (!way->takes(simple)) continue;
      SCOPED_TRACE(way->name);
      std::ranges::fill(y, T{});
      convolve_by(*way, simple);
      ASSERT_NO_FATAL_FAILURE(check());
      ++ways[way->name];
    }
  }
};

// Sizes around the limits of kernels, panels and caches, while no more than `products` are left.
size_t take_size(size_t& products, size_t most) {
  const size_t size = below(3) ? (size_t{1} << below(10)) + below(3) - 1 : below(40);
  const size_t taken = std::clamp<size_t>(size, 1, std::max<size_t>(1, std::min(products, most)));
  products /= taken;
  return taken;
}

enum layer_kind {
  any_shape, volumes, single_points, whole_inputs, single_channels, gaps, doubled_channels, long_gaps, single_columns
};

struct drawn_layer {
  size_t groups = 1, inputs = 1, outputs = 1;
  window_axis rows, columns, slices;
  int64_t row_gap = 1, column_gap = 1;

  explicit drawn_layer(layer_kind kind) {
    size_t products = below(3) ? 20'000 : 1'200'000;       // the latter are cut for several threads
    const bool is_point = kind == single_points, are_single = kind == single_channels || kind == doubled_channels;
    if (are_single || below(4) == 0) groups = take_size(products, are_single ? 200 : 4);
    if (!are_single && kind != whole_inputs) inputs = below(4) ? take_size(products, 130) : 3;
    if (!are_single) outputs = take_size(products, 130);
    if (kind == single_channels && below(4) == 0) outputs = 2 + below(2);
    columns = is_point ? window_axis{} : any_window(), rows = below(2) && !is_point ? any_window() : columns;
    if (kind == single_channels && below(2))
      rows = columns = {.window = 3 + 2 * static_cast<int64_t>(below(2)), .step = 1 + static_cast<int64_t>(below(2))};
    if (kind >= gaps) rows.step = columns.step = 1, row_gap = 1 + static_cast<int64_t>(below(3)), column_gap = 2;
    if (kind == gaps) column_gap = 1 + static_cast<int64_t>(below(5));
    if (kind == long_gaps) {
      row_gap = rows.window = columns.dilation = 1;
      column_gap = 32 + static_cast<int64_t>(below(40)), columns.window = column_gap * 2 + (below(2) ? 0 : 32);
    }
    products /= static_cast<size_t>(rows.window * columns.window);
    columns = any_axis((take_size(products, 600) - 1) * static_cast<size_t>(column_gap) + 1, columns);
    rows = any_axis((take_size(products, kind == volumes ? 10 : 200) - 1) * static_cast<size_t>(row_gap) + 1, rows);
    if (kind == volumes) slices = any_axis(1 + below(6), any_window());
    if (kind == long_gaps) rows.before = 0, rows.out = rows.in;
    if (kind == single_columns) columns = {}, column_gap = 1;
    for (window_axis* axis : {&rows, &columns}) {
      if (kind == whole_inputs) axis->in = window_span(*axis), axis->out = 1, axis->before = 0;
      if (is_point) axis->before = 0, axis->out = axis->in;
    }
  }
};

template <class T> void check_any_layer(layer_kind kind, std::map<std::string, int>& ways) {
  const drawn_layer drawn(kind);
  layer<T> any(drawn.groups, drawn.inputs, drawn.outputs, drawn.rows, drawn.columns, 1 + below(3), drawn.slices);
  any.of.order = static_cast<term_order>(below(kind == single_columns ? 3 : 4));
  if (below(3) == 0) any.of.activation.function = VELTActivationFunctionLeakyReLU, any.of.activation.alpha = 0.25f;
  if (any.of.order != term_order::by_place && below(3) == 0)
    any.of.start =
        static_cast<sum_start>(below(any.of.order == term_order::channel_row_column && kind < gaps ? 3 : 2));
  if (kind == single_columns || (kind == single_channels && below(2))) any.of.output.row = any.of.columns.out;
  if (kind >= gaps) any.leave_out_zeros(drawn.row_gap, drawn.column_gap);
  SCOPED_TRACE(testing::Message() << drawn.groups << " groups of " << drawn.inputs << " to " << drawn.outputs << ", "
                                  << drawn.rows.in << " x " << drawn.columns.in << ", kernel " << drawn.rows.window
                                  << " x " << drawn.columns.window << ", gaps " << drawn.row_gap << " x "
                                  << drawn.column_gap << ", order " << static_cast<int>(any.of.order) << ", start "
                                  << static_cast<int>(any.of.start));
  for (const size_t threads : {1, 5}) {
    any.of.threads = threads, any.of.skips_outside = below(8) == 0;
    any.use_panels(threads == 1 && below(2));
    if (!any.of.are_panels && kind != volumes && below(3) == 0) any.turn_weights();
    ASSERT_NO_FATAL_FAILURE(any.check_ways(ways));
  }
}

TEST(Convolution, EveryWayEqualsPlainLoops) {
  std::map<std::string, int> ways;
  for (int i = 0; i < 30; ++i)
    for (int kind = any_shape; kind <= single_columns; ++kind) {
      ASSERT_NO_FATAL_FAILURE(check_any_layer<float>(static_cast<layer_kind>(kind), ways));
      ASSERT_NO_FATAL_FAILURE(i % 5 ? void() : check_any_layer<half>(static_cast<layer_kind>(kind), ways));
      ASSERT_NO_FATAL_FAILURE(i % 10 ? void() : check_any_layer<bf16>(static_cast<layer_kind>(kind), ways));
    }
  EXPECT_GE(ways[without_outside.name], 5);
  for (const convolution_way* way : convolution_ways())
    ASSERT_TRUE(!way->time || ways[way->name] >= 5) << "`layer_kind` needs one that draws layers for " << way->name;
}

// Whatever a new way forgets to say, it gets no layer that it can't compute, also where it comes first.
TEST(Convolution, WaysWithoutTraitsGetPlainLayers) {
  constexpr auto at_once = [](const convolution&, const layer_size&) { return 0.0f; };
  const convolution plain{.inputs = 2, .rows = {9, 7, 3}, .columns = {9, 7, 3}};
  std::vector others(6, plain);
  others[0].row_gap = others[1].column_gap = 2, others[2].slices = {3, 2, 2};
  others[3].are_panels = others[4].are_turned = true, others[5].start = sum_start::bias;
  for (const convolution_way& trial : {convolution_way{"the fastest", nullptr, 0, at_once}, {"on request", nullptr}}) {
    std::vector ways{&trial};
    ways.insert(ways.end(), convolution_ways().begin(), convolution_ways().end());
    EXPECT_EQ(&fastest_way(plain, ways), &trial);
    for (const convolution& of : others)
      EXPECT_NE(&fastest_way(simplified(of), ways), &trial) << trial.name << ": " << &of - others.data();
  }
}

// Measured: sums of a single channel wait for each other where its positions are taken in tiles.
TEST(Convolution, PointsToASingleChannelGoToTheLines) {
  for (const size_t inputs : {16, 64, 256})
    for (const int64_t size : {32, 128}) {
      convolution of{.inputs = inputs, .rows = {size, size}, .columns = {size, size}, .threads = 1};
      of.input = of.output = packed_planes(nullptr, inputs, size, size);
      EXPECT_EQ(fastest_way(simplified(of)).name, lines.name) << inputs << " x " << size;
    }
}

// A spectrum that becomes samples, and an image made of a single position: other ways would multiply what lies beside
// the input, a thousand times as much.
TEST(Convolution, FewElementsGoToAllTheirResults) {
  const auto spread = [](int64_t in, int64_t window) {
    return window_axis{in, in + window - 1, window, 1, 1, window - 1};
  };
  for (const auto& [rows, columns] : {std::pair{window_axis{}, spread(1, 960)}, {spread(1, 28), spread(1, 28)}}) {
    convolution of{.inputs = 100, .rows = rows, .columns = columns, .threads = 1};
    for (const bool are_turned : {false, true}) {
      of.are_turned = are_turned;
      EXPECT_EQ(fastest_way(simplified(of)).name, few_elements.name) << rows.out << " x " << columns.out;
    }
    EXPECT_TRUE(sees_few_elements(of));
    of.outputs = 64;                                       // which fill the lanes
    EXPECT_FALSE(sees_few_elements(of));
  }
  // Lanes of output channels multiply the zeros, unless there are many inputs.
  const convolution apart{
      .outputs = 2, .rows = {4, 10, 16, 2, 1, 8}, .columns = {4, 130, 256, 2, 1, 255}, .threads = 1};
  EXPECT_NE(fastest_way(simplified(apart)).name, many_outputs.name);
}

// The orders as their tables say, written out for one result.
float expected_small(const layer<float>& l, int64_t oy, int64_t ox) {
  const window_axis &rows = l.of.rows, &columns = l.of.columns;
  const auto add_column = [&](float sum, bool is_first, int64_t kx, int64_t only_row = -1) {
    volatile float result = sum;
    for (int64_t ky = 0; ky < rows.window; ++ky) {
      const int64_t y = oy * rows.step - rows.before + ky, x = ox * columns.step - columns.before + kx;
      if (y < 0 || y >= rows.in || (only_row >= 0 && ky != only_row)) continue;
      const float value =
          x < 0 || x >= columns.in
              ? 0
              : *static_cast<const float*>(l.of.input.at(0, 0, static_cast<size_t>(y), static_cast<size_t>(x)));
      const volatile float product = value * l.w[static_cast<size_t>(ky * columns.window + kx)];
      result = is_first ? product : result + product;
      is_first = false;
    }
    return static_cast<float>(result);
  };
  const auto start = [&](int64_t kx) { return add_column(l.bias[0], false, kx); };
  const auto c = [&](int64_t kx) { return add_column(0, true, kx); };
  if (columns.window == 3) return columns.step == 2 && ox < 8 ? c(0) + (c(2) + start(1)) : c(2) + (start(0) + c(1));
  if (columns.step == 2)
    return ox < 4 ? (c(0) + c(1)) + (c(4) + (c(3) + start(2))) : (c(2) + c(3)) + (c(4) + (c(1) + start(0)));
  float sum = l.bias[0];
  for (int64_t ky = 0; ky < 5; ++ky)
    for (const char kx : std::string(ox >= 8              ? "01234"
                                     : columns.in == 8 ? "20413"
                                     : columns.in == 9 ? "21034"
                                                       : "20134"))
      sum = add_column(sum, false, kx - '0', ky);
  return sum;
}

TEST(Convolution, SmallKernelsHaveTheirOrders) {
  for (const int64_t window : {3, 5})
    for (const int64_t step : {1, 2})
      for (const int64_t width : {4, 8, 16, 72})
        for (const int64_t height : {4, 9, 80}) {
          if (width == 4 && (window == 3 || step == 1)) continue;
          const auto axis = [&](int64_t out) {
            const auto some = static_cast<int64_t>(below(3));        // inputs may be larger than the outputs need
            return window_axis{step == 1 ? out + some : out * step - some % 2, out, window, step, 1, window / 2};
          };
          layer<float> each(1, 1, 1, axis(height), axis(width), 1);
          if (height == 9) each.turn_weights();
          else each.use_panels(false);
          each.of.is_small = true;
          each.of.activation = {};
          ASSERT_EQ(convolve(each.of), 0);
          for (int64_t y = 0; y < height; ++y)
            for (int64_t x = 0; x < width; ++x)
              ASSERT_EQ(
                  *static_cast<const float*>(each.of.output.at(0, 0, static_cast<size_t>(y), static_cast<size_t>(x))),
                  expected_small(each, y, x))
                  << window << " step " << step << ", " << width << " x " << height << ": " << x << " " << y;
        }
}

TEST(Convolution, LeavesOutWhatIsNotThere) {
  const float inf = INFINITY, weights[] = {inf, 1, 2}, x[] = {1, 2, 3};
  float y[3];
  for (const bool skips : {false, true}) {
    convolution of{.columns = {3, 3, 3, 1, 1, 1}, .weights = weights, .skips_outside = skips};
    of.input.data = const_cast<float*>(x);
    of.output.data = y;
    ASSERT_EQ(convolve(of), 0);
    EXPECT_TRUE(skips ? y[0] == 5 : std::isnan(y[0]));
    EXPECT_EQ(y[1], inf);
  }
}

// Where terms outside of the input are left out for speed, weights that are infinite still meet the zeros there.
TEST(Convolution, ZerosOutsideMeetInfiniteWeights) {
  for (const int64_t dilation : {1, 4, 6}) {               // the first weight meets most elements, a single one, none
    const window_axis axis{5, 5, 3, 1, dilation, dilation};
    layer<float> each(1, 300, 40, axis, axis, 1);
    each.of.order = dilation == 4 ? term_order::channel_row_column : term_order::row_column_channel;
    ASSERT_EQ(convolve(each.of), 0);
    ASSERT_NO_FATAL_FAILURE(each.check());
    const size_t other = 33;
    each.of.activation = {};                               // a ReLU would hide it
    each.w[other * 300 * 9] = INFINITY;
    each.use_panels(false);
    ASSERT_EQ(convolve(each.of), 0);
    const auto result = [&](size_t channel, size_t y, size_t x) {
      return *static_cast<const float*>(each.of.output.at(0, channel, y, x));
    };
    EXPECT_TRUE(std::isfinite(result(other - 1, 0, 0)));
    for (size_t i = 0; i < 5; ++i)
      EXPECT_FALSE(std::isfinite(result(other, 0, i)) || std::isfinite(result(other, i, 0))) << dilation;
  }
}

TEST(Convolution, ZerosOutsideMeetInfiniteWeightsOfSingleChannels) {
  const window_axis axis{5, 5, 3, 1, 1, 1};
  layer<float> each(20, 1, 1, axis, axis, 1);
  each.of.activation = {}, each.of.output.row = axis.out;
  each.w[18 * 9 + 1] = INFINITY;                           // above the centre
  each.use_panels(false);
  for (const convolution_way* way : convolution_ways()) {
    if (!way->time || !way->takes(each.of)) continue;
    convolve_by(*way, each.of);
    for (size_t x = 0; x < 5; ++x) {
      EXPECT_TRUE(std::isnan(*static_cast<const float*>(each.of.output.at(0, 18, 0, x)))) << way->name;
      EXPECT_TRUE(std::isfinite(*static_cast<const float*>(each.of.output.at(0, 17, 0, x)))) << way->name;
    }
  }
}

// Graphs may come from strangers.
TEST(Convolution, WithoutTermsIsItsBias) {
  const std::vector<float> bias = numbers<float>(9);
  std::vector<float> out(9 * 4, 7);
  convolution of{.inputs = 0, .outputs = 9, .rows = {.in = 2, .out = 2}, .columns = {.in = 2, .out = 2},
                 .output = {.data = out.data(), .channel = 4, .row = 2}, .bias = bias.data()};
  ASSERT_EQ(convolve(of), 0);
  for (size_t i = 0; i < out.size(); ++i) EXPECT_EQ(out[i], bias[i / 4]);
}

TEST(Convolution, LongRowsManyImagesAndDeepOnes) {
  const auto padded = [](int64_t in, int64_t window, int64_t step = 1) {
    return window_axis{in, (in + 2 * (window / 2) - window) / step + 1, window, step, 1, window / 2};
  };
  layer<float> layers[] = {{1, 3, 33, padded(2, 1), padded(700, 3, 2), 1},
                           {1, 520, 70, padded(5, 3), padded(5, 3), 9},
                           {1, 64, 64, padded(14, 1), padded(14, 1), 2},
                           {1, 3, 2, padded(2, 1), padded(90000, 3), 1},
                           {1, 2, 40, padded(2, 1), padded(5000, 3), 1},
                           {1, 3, 40, {96, 24, 4, 4, 1, 0}, {90, 22, 4, 4, 1, 0}, 1}};
  layers[5].of.output.row = 22;                          // patches, whose rows follow each other
  for (layer<float>& each : layers) {
    ASSERT_EQ(convolve(each.of), 0);
    ASSERT_NO_FATAL_FAILURE(each.check());
  }
}

// Rows so far apart that those between them would fill the caches are computed by themselves.
TEST(Convolution, WideDilationsHaveTheSameOrders) {
  for (const size_t outputs : {3, 20, 33})
    for (const term_order order : {term_order::row_column_channel, term_order::by_place})
      for (const size_t threads : {1, 5}) {
        layer<float> each(1, 40, outputs, {23, 21, 3, 1, 9, 8}, {90, 43, 2, 2, 3, 0}, 1);
        each.of.order = order, each.of.threads = threads;
        ASSERT_EQ(convolve(each.of), 0);
        ASSERT_NO_FATAL_FAILURE(each.check()) << outputs;
      }
}

// With a dilation about as wide as the image, most of the kernel sees only padding.
TEST(Convolution, WindowsWiderThanTheImage) {
  const auto check = [](size_t inputs, const window_axis& rows, const window_axis& columns, size_t images) {
    for (const term_order order : {term_order::row_column_channel, term_order::channel_row_column,
                                   term_order::row_channel_column, term_order::by_place}) {
      layer<float> each(1, inputs, 33, rows, columns, images);
      each.of.order = order;
      for (const size_t threads : {1, 5}) {
        each.of.threads = threads;
        std::ranges::fill(each.y, 0.0f);
        ASSERT_EQ(convolve(each.of), 0);
        ASSERT_NO_FATAL_FAILURE(each.check()) << rows.dilation << " apart, order " << static_cast<int>(order);
      }
    }
  };
  for (const int64_t apart : {8, 9, 30, 40})
    ASSERT_NO_FATAL_FAILURE(check(33, {31, 31, 3, 1, apart, apart}, {9, 9, 3, 1, apart, apart}, 2));
  ASSERT_NO_FATAL_FAILURE(check(32, {13, 7, 5, 2, 4, 8}, {12, 11, 2, 1, 12, 11}, 3));
  ASSERT_NO_FATAL_FAILURE(check(340, {40, 5, 3, 1, 30, 30}, {20, 20, 3, 1, 1, 1}, 1));     // more than a strip holds
}

TEST(Convolution, ZerosHaveNoSign) {
  layer<float> each(1, 1, 8, {5, 3, 3, 1, 1, 0}, {20, 18, 3, 1, 1, 0}, 1);
  std::ranges::fill(each.x, 0.0f);
  std::ranges::fill(each.w, -1.0f);
  std::ranges::fill(each.bias, -0.0f);
  each.use_panels(false);
  each.of.activation.function = VELTActivationFunctionIdentity;
  ASSERT_EQ(convolve(each.of), 0);
  for (const float result : each.y) ASSERT_FALSE(std::signbit(result));
}

// Positions or output channels fill the lanes; the last positions of a line are fewer than these; images are read where
// they lie, or gathered.
template <class T> void check_points() {
  const auto line = [](int64_t in, int64_t step = 1) { return window_axis{in, (in - 1) / step + 1, 1, step, 1, 0}; };
  layer<T> layers[] = {{1, 5, 40, line(1), line(460), 2},      {2, 70, 64, line(1), line(49), 3},
                       {1, 9, 33, line(7, 2), line(9, 3), 20}, {1, 40, 10, line(90), line(17, 2), 1},
                       {2, 3, 36, line(3), line(5), 2, line(5, 2)}};
  for (layer<T>& each : layers)
    for (const size_t threads : {1, 5}) {
      SCOPED_TRACE(testing::Message() << each.of.columns.in << " columns, " << threads << " threads");
      each.of.threads = threads;
      std::ranges::fill(each.y, T{});
      ASSERT_EQ(convolve(each.of), 0);
      ASSERT_NO_FATAL_FAILURE(each.check());
    }
}

TEST(Convolution, KernelsOfOneElement) {
  ASSERT_NO_FATAL_FAILURE(check_points<float>());
  ASSERT_NO_FATAL_FAILURE(check_points<half>());
}

struct window_steps { int64_t step, dilation = 1; };
constexpr window_steps steps_of_channels[] = {{1}, {2}, {1, 2}, {1, 3}};
window_axis axis_around(int64_t in, int64_t window, window_steps s) {
  return {in, (in - 1) / s.step + 1, window, s.step, s.dilation, window / 2 * s.dilation};
}

template <class T>
void check_channels(int64_t window, window_steps steps, int64_t size, size_t height = 1 + below(20)) {
  const auto axis = [&](int64_t in) { return axis_around(in, window, steps); };
  layer<T> each(3, 1, 1 + below(2), axis(static_cast<int64_t>(height)), axis(size), 2);
  each.use_panels(false);
  each.of.threads = 5;
  each.of.start = static_cast<sum_start>(below(2));
  ASSERT_EQ(convolve(each.of), 0);
  ASSERT_NO_FATAL_FAILURE(each.check());
}

TEST(Convolution, ChannelsOnTheirOwn) {
  for (const int64_t window : {3, 5, 7})
    for (const window_steps steps : steps_of_channels)
      for (const int64_t size : {1, 7, 8, 14, 17, 40, 75}) {
        ASSERT_NO_FATAL_FAILURE(check_channels<float>(window, steps, size));
        ASSERT_NO_FATAL_FAILURE(check_channels<half>(window, steps, size));
      }
  for (const window_steps steps : steps_of_channels) {     // planes that are cut between rows
    ASSERT_NO_FATAL_FAILURE(check_channels<float>(3, steps, 307, 211));
    ASSERT_NO_FATAL_FAILURE(check_channels<half>(5, steps, 211, 307));
  }
}

// From four results in a row on they share what they read, planes of eight elements are turned in blocks, and of large
// windows most rows lie outside.
TEST(Convolution, NeighbouringChannelsOfSmallPlanes) {
  std::map<std::string, int> ways;
  for (const int64_t width : {1, 3, 4, 9})
    for (const size_t groups : {5, 16, 33})
      for (const int64_t window : {2, 3, 11}) {
        layer<float> each(groups, 1, 1 + groups % 3, axis_around(2 + window % 2, window, {1}),
                          axis_around(width, window, {1}), 2);
        each.of.output.row = each.of.columns.out;
        window == 3 ? each.turn_weights() : each.use_panels(false);
        ASSERT_NO_FATAL_FAILURE(each.check_ways(ways)) << groups << " x " << width << ", window " << window;
      }
  EXPECT_EQ(ways[interleaved.name], 36);
}

// Elements of the input lie apart, with zeros between them that nobody has to write.
template <class T>
void check_gaps(size_t groups, size_t inputs, size_t outputs, int64_t row_gap, int64_t column_gap, int64_t window,
                int64_t size, int64_t away = 0) {
  const auto axis = [&](int64_t elements, int64_t gap) {
    const int64_t in = (elements - 1) * gap + 1, before = window - 1 - static_cast<int64_t>(below(2));
    return window_axis{in, in + before, window, 1, 1, before + away};
  };
  const bool is_row = window > 32;
  layer<T> each(groups, inputs, outputs, is_row ? window_axis{5, 5} : axis(5, row_gap), axis(size, column_gap), 2);
  each.use_panels(false);
  each.leave_out_zeros(row_gap, column_gap);
  ASSERT_EQ(convolve(each.of), 0);
  SCOPED_TRACE(testing::Message() << groups << " groups of " << inputs << " to " << outputs << ", gaps " << row_gap
                                  << " " << column_gap << ", window " << window << ", " << size << " wide");
  ASSERT_NO_FATAL_FAILURE(each.check());
}

TEST(Convolution, ElementsApart) {
  for (const auto& [row_gap, column_gap] : {std::pair{1, 2}, {2, 1}, {2, 2}, {3, 2}, {3, 4}})
    for (const int64_t window : {1, 2, 3, 4, 6})
      for (const int64_t size : {1, 9, 16, 70}) {
        ASSERT_NO_FATAL_FAILURE(check_gaps<float>(3, 1, 1, row_gap, column_gap, window, size));
        ASSERT_NO_FATAL_FAILURE(check_gaps<half>(3, 1, 1, row_gap, column_gap, window, size));
        const size_t outputs = size == 9 ? 35 : size == 16 ? 1 : 3;
        ASSERT_NO_FATAL_FAILURE(check_gaps<float>(1, 4, outputs, row_gap, column_gap, window, size));
      }
  // Results between two elements fill the lanes.
  for (const int64_t size : {1, 9, 70})
    for (const auto& [gap, wide] : {std::pair{32, 96}, {50, 100}, {70, 175}})
      ASSERT_NO_FATAL_FAILURE(check_gaps<float>(2, 3, 1, 1, gap, wide, size));
  // Windows that lie so far away need no memory for what is between them and the input.
  for (const int64_t away : {1 << 30, -(1 << 30)})
    for (const int64_t window : {3, 4}) ASSERT_NO_FATAL_FAILURE(check_gaps<float>(3, 1, 1, 2, 2, window, 9, away));
}

// Blocks of results between elements are shuffled in pieces: some columns, rows, groups or images.
TEST(Convolution, ManyBlocksAreCut) {
  struct shape {
    size_t images, groups;
    int64_t rows, columns;
  };
  constexpr shape shapes[] = {{1, 1, 2, 2500}, {2, 1, 41, 40}, {2, 5, 20, 21}, {5, 1, 20, 21}};
  for (const auto& [images, groups, rows, columns] : shapes) {
    const auto axis = [](int64_t elements) {
      return window_axis{2 * elements - 1, 2 * elements, 4, 1, 1, 2};
    };
    layer<float> each(groups, 2, 31, axis(rows), axis(columns), images);
    each.leave_out_zeros(2, 2);
    each.of.threads = 1;
    convolve_by(blocks_between_gaps, each.of);
    ASSERT_NO_FATAL_FAILURE(each.check()) << groups << " groups, " << rows << " x " << columns;
  }
}

TEST(Convolution, InfiniteElementsApartStayInTheirWindows) {
  const window_axis axis{17, 18, 3, 1, 1, 1};
  layer<float> each(1, 3, 3, axis, axis, 1);
  std::ranges::replace(each.w, 0.0f, 1.0f);
  each.use_panels(false);
  *static_cast<float*>(each.seen.at(0, 1, 8, 8)) = INFINITY;
  each.leave_out_zeros(2, 2);
  each.of.activation.function = VELTActivationFunctionLeakyReLU, each.of.activation.alpha = 0.25f;
  std::map<std::string, int> ways;
  ASSERT_NO_FATAL_FAILURE(each.check_ways(ways));
  EXPECT_EQ(ways[blocks_between_gaps.name], 1);
}

// With zeros beside the lines, since not every build leaves them out; the others take lines without gaps, too.
TEST(Convolution, EveryBuildAddsChannelsOnTheirOwn) {
  constexpr int64_t line = 120, lines = 9;
  const std::vector<float> weights = numbers<float>(2 * 49), zeros(line);
  for (const int64_t window : {3, 5, 7})
    for (const window_steps steps : steps_of_channels)
      for (const int64_t size : {1, 3, 7, 14, 40}) {
        const window_axis rows = axis_around(lines, window, {steps.step}), columns = axis_around(size, window, steps);
        std::vector<float> in(2 * lines * line), expected;
        const test::PageEnd<float> packed(static_cast<size_t>(2 * lines * size));
        for (int64_t y = 0; y < 2 * lines; ++y) {
          std::ranges::copy(numbers<float>(size), &in[y * line + 9]);
          std::copy_n(&in[y * line + 9], size, &packed[y * size]);
        }
        for (const depthwise_kernels* table : test::each_build(depthwise_table))
          for (const bool is_packed : {false, true}) {
            if (is_packed && !table->has_masks) continue;
            const int64_t in_line = is_packed ? size : line;
            const test::PageEnd<float> out(static_cast<size_t>(2 * rows.out * columns.out));
            table->add[(window - 3) / 2][steps.step - 1](
                {.in = is_packed ? packed.data() : &in[9], .outside = &zeros[9], .out = out.data(), .in_line = in_line,
                 .out_line = columns.out, .in_channel = lines * in_line, .out_channel = rows.out * columns.out,
                 .rows = rows, .columns = columns, .channels = 2, .weights = weights.data(), .bias = nullptr,
                 .begins_with_bias = false, .is_rectified = false});
            if (expected.empty()) expected.assign(out.begin(), out.end());
            EXPECT_TRUE(std::ranges::equal(out, expected))
                << window << " step " << steps.step << ", " << size << " wide";
          }
      }
}

// Fewer products, rounded at other places: 6e-6 of what the terms add up to without their signs.
TEST(Convolution, WinogradIsAsExact) {
  const auto padded = [](int64_t in, int64_t before) { return window_axis{in, in + 2 * before - 2, 3, 1, 1, before}; };
  layer<float> layers[] = {{1, 64, 40, padded(31, 1), padded(29, 1), 2},
                           {2, 9, 24, padded(14, 0), padded(130, 2), 1},
                           {1, 16, 33, padded(5, 2), padded(6, 0), 1}};
  for (layer<float>& each : layers) {
    ASSERT_EQ(convolve(each.of), 0);
    const std::vector<float> plain(each.y.begin(), each.y.end());
    each.of.winograd = true;
    ASSERT_EQ(convolve(each.of), 0);
    const double tolerance = 6e-6 * 0.25 * 9 * static_cast<double>(each.of.inputs);
    for (size_t i = 0; i < plain.size(); ++i) ASSERT_NEAR(each.y[i], plain[i], tolerance) << i;
  }
}

TEST(Convolution, EveryBuildAddsTheSameTerms) {
  const std::vector<float> wide = numbers<float>(panel_width * 50), one = numbers<float>(200);
  std::vector<term> terms;
  for (int32_t i = 0; i < 47; ++i) terms.push_back({i * 32, 3 * i});
  terms.insert(terms.end(), terms_read_ahead, terms.back());
  for (size_t columns = 1; columns < 30; ++columns) {
    std::vector<const float*> starts;
    for (size_t i = 0; i < columns; ++i) starts.push_back(&one[i]);
    std::vector<float> expected;
    for (const convolution_kernels* table : test::each_build(convolution_table)) {
      std::vector<float> sums(columns * panel_width, 0.5f);
      table->add_terms({wide.data(), starts.data(), columns, terms.data(), 30, sums.data(), true});
      table->add_terms({wide.data(), starts.data(), columns, terms.data() + 30, 17, sums.data(), true});
      if (expected.empty()) expected = sums;
      ASSERT_EQ(sums, expected);
    }
  }
}

// Rows of results, and rows that two parts of a kernel take in turn.
TEST(Convolution, EveryBuildWritesTheSameRows) {
  constexpr size_t channels = 29, plane = 400;
  const std::vector<float> lines = numbers<float>(600), weights = numbers<float>(20 * panel_width),
                           bias = numbers<float>(channels);
  std::vector<term> terms;
  for (int32_t i = 0; i < 9; ++i) terms.push_back({i / 3 * 90 + i % 3, i * 32});
  for (const size_t length : {16, 21, 32, 50, 80})
    for (const size_t count : {1, 2, 4, 9}) {
      std::vector<float> rows, pairs;
      for (const convolution_kernels* table : test::each_build(convolution_table)) {
        std::vector<float> results(channels * plane, 9), joined(3 * 90, 9);
        table->add_rows({lines.data(), 90, weights.data(), terms.data(), count, channels, 3, length, results.data(),
                         plane, 90, bias.data(), true, 0.5f});
        table->add_pairs({{{lines.data(), terms.data(), count}, {&lines[1], terms.data() + 2, (count + 1) / 2}},
                          weights.data(), 90, 3, length - 3, joined.data(), 90, 0.25f, bias[0], false, 0});
        if (rows.empty()) rows = results, pairs = joined;
        ASSERT_EQ(results, rows) << length << " long, " << count << " terms";
        ASSERT_EQ(joined, pairs) << length << " long, " << count << " terms";
      }
    }
}

// One part of the rows, or all of them.
TEST(Convolution, EveryBuildTakesRowsApart) {
  constexpr size_t rows = 2, line = 60, apart = rows * line;
  const std::vector<float> from = numbers<float>(rows * 4 * line);
  for (const size_t step : {2, 4})
    for (const size_t length : {3, 16, 21, 50})
      for (const size_t parts : {size_t{1}, step})
        for (const convolution_kernels* table : test::each_build(convolution_table)) {
          std::vector<float> to(4 * apart, 9);
          table->copy_rows({from.data(), 4 * line, static_cast<ptrdiff_t>(step), rows, length, to.data(), line,
                            parts == 1 ? 0 : apart});
          for (size_t i = 0; i < to.size(); ++i) {
            const size_t part = i / apart, row = i / line % rows, x = i % line;
            ASSERT_EQ(to[i], part < parts && x < length ? from[row * 4 * line + x * step + part] : 9)
                << step << " " << length << " " << i;
          }
        }
}

TEST(Convolution, EveryBuildTurnsKernelsRound) {
  constexpr size_t inputs = 3;
  for (const size_t taps : {1, 4, 9, 25})
    for (const size_t channels : {5, 8, 32}) {
      const std::vector<float> weights = numbers<float>(inputs * channels * taps);
      std::vector<float> expected(inputs * taps * panel_width);
      for (size_t i = 0; i < weights.size(); ++i)
        expected[(i / taps / channels * taps + taps - 1 - i % taps) * panel_width + i / taps % channels] = weights[i];
      for (const convolution_kernels* table : test::each_build(convolution_table)) {
        std::vector<float> panel(expected.size(), 9);
        table->turn_kernels({weights.data(), channels * taps, inputs, channels, taps, panel.data()});
        EXPECT_EQ(panel, expected) << taps << " taps, " << channels << " channels";
      }
    }
}

}  // namespace
}  // namespace velt
