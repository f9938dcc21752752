#include "kernels/convolution/gaps.h"

#include "foundation/config.h"
#include "foundation/thread_scratch.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/ways.h"
#include "kernels/convolution/weights.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <numeric>
#include <utility>

namespace velt {

std::vector<axis_part> parts_of(const window_axis& axis, int64_t gap) {
  if (gap == 1) return {{axis}};
  const int64_t place_step = gap / std::gcd(gap, axis.dilation);
  std::vector<axis_part> parts;
  for (int64_t place = 0; place < std::min(place_step, axis.window); ++place) {
    const int64_t shift = axis.before - place * axis.dilation, first = (shift % gap + gap) % gap;
    if (first >= axis.out) continue;
    parts.push_back(
        {{elements_of(axis, gap), (axis.out - 1 - first) / gap + 1, (axis.window - 1 - place) / place_step + 1, 1,
          axis.dilation * place_step / gap, (shift - first) / gap},
         static_cast<size_t>(first),
         static_cast<size_t>(gap),
         static_cast<size_t>(place),
         static_cast<size_t>(place_step)});
  }
  return parts;
}

std::vector<axis_part> parts_inside(const window_axis& axis, bool by_place) {
  std::vector<axis_part> parts;
  for (int64_t k = 0; k < (by_place ? axis.window : 1); ++k)
    for (int64_t o = 0; o < axis.out; ++o) {
      auto [first, count, at] = taps_inside(axis, o);
      if (by_place) count = first <= k && k < first + count, first = k;
      if (count == 0) continue;
      const auto place = static_cast<size_t>(first);
      if (!parts.empty() && parts.back().place == place && parts.back().axis.window == count) ++parts.back().axis.out;
      else
        parts.push_back(
            {{axis.in, 1, count, axis.step, axis.dilation, axis.before - o * axis.step - first * axis.dilation},
             static_cast<size_t>(o), 1, place, 1});
    }
  return parts;
}

namespace {

// The weights of a part in plain order.
std::vector<float> part_weights(const convolution& of, const axis_part& y, const axis_part& x) {
  const auto height = static_cast<size_t>(of.rows.window), width = static_cast<size_t>(of.columns.window);
  std::vector<float> weights;
  weights.reserve(of.groups * of.outputs * of.inputs * static_cast<size_t>(y.axis.window * x.axis.window));
  for (size_t g = 0; g < of.groups; ++g)
    for (size_t o = 0; o < of.outputs; ++o)
      for (size_t i = 0; i < of.inputs; ++i)
        for (size_t row = y.place; row < height; row += y.place_step)
          for (size_t column = x.place; column < width; column += x.place_step)
            weights.push_back(weight_at(of, g, o, i, row * width + column));
  return weights;
}

// All parts take about as long as the largest one, for each of its weights. Results behind the second cache are brought
// again for each part. Rows of a few results are copied one by one.
float time_of_parts(const convolution& of, const layer_size& size) {
  constexpr float most_near = 1 << 20;                   // floats
  convolution part = of;
  float parts = 1;
  const auto shorten = [&](window_axis& axis, int64_t& gap) {
    parts *= static_cast<float>(std::min({gap, axis.out, axis.window}));
    axis = {elements_of(axis, gap), (axis.out + gap - 1) / gap, (axis.window + gap - 1) / gap};
    gap = 1;
  };
  part.output.column *= of.column_gap, part.output.row *= of.row_gap;
  shorten(part.rows, part.row_gap), shorten(part.columns, part.column_gap);
  part.are_turned = false;
  const layer_size each(part);
  const float rows = size.planes * size.outputs * size.rows, results = size.planes * size.outputs * size.positions,
              far = std::max(0.0f, results - most_near),
              narrow = of.columns.out < int64_t{line_unit} ? 5 * rows : 0,
              apart = of.column_gap > 1 ? 32 * rows + 0.2f * (results + parts * far) : narrow;
  // Others wait for the thread that copies weights.
  const auto threads = static_cast<float>(thread_count_for(of.threads));
  return size.weights / each.weights * fastest_way(part).time(part, each) + 300 * parts + apart +
         4.4f * threads * size.groups * size.outputs * size.weights;
}

void convolve_parts(const convolution& of) {
  const std::vector<axis_part> rows = parts_of(of.rows, of.row_gap), columns = parts_of(of.columns, of.column_gap);
  const auto covers = [](const std::vector<axis_part>& parts, const window_axis& axis, int64_t gap) {
    return static_cast<int64_t>(parts.size()) == std::min(gap, axis.out);
  };
  if (!covers(rows, of.rows, of.row_gap) || !covers(columns, of.columns, of.column_gap)) only_biases.compute(of);
  for (const axis_part& y : rows)
    for (const axis_part& x : columns) {
      const std::vector<float> weights = part_weights(of, y, x);
      convolution part = of;
      part.rows = y.axis, part.columns = x.axis;
      part.row_gap = part.column_gap = 1;
      part.output.data = of.output.at(0, 0, y.first, x.first);
      part.output.row *= static_cast<ptrdiff_t>(y.apart), part.output.column *= static_cast<ptrdiff_t>(x.apart);
      part.weights = weights.data();
      part.are_turned = part.are_panels = false, part.behind = nullptr;
      if (convolve(part)) throw std::bad_alloc();
    }
}

// Whether kernels are as long as some gaps.
bool has_whole_gaps(const convolution& of) {
  return of.rows.window % of.row_gap == 0 && of.columns.window % of.column_gap == 0;
}

// The results between two elements are a block. All of them see the same elements, if kernels are as long as some gaps:
// zeros behind the last place make them so.
struct blocked_axis {
  size_t gap, missing, results;          // the first block begins with so many results that aren't there
  window_axis blocks;

  blocked_axis(const window_axis& axis, int64_t each)
      : gap(static_cast<size_t>(each)), results(static_cast<size_t>(axis.out)) {
    const int64_t last = (axis.before % each + each) % each, first = each - 1 - last;
    missing = static_cast<size_t>(first);
    blocks = {elements_of(axis, each), (axis.out + first - 1) / each + 1, (axis.window + each - 1) / each, 1,
              axis.dilation, (axis.before - last) / each};
  }

  // Which results of some blocks are there, counted from the first one of these blocks.
  range inside(range some) const {
    const size_t first = some.begin * gap;
    return {std::max(first, missing) - first, std::min(some.end * gap, missing + results) - first};
  }
  // Those of them whose result at this place is there.
  range with_place(range some, size_t place) const {
    const auto blocks_before = [&](size_t result) { return (result + gap - 1 - place) / gap; };
    return {std::max(some.begin, blocks_before(missing)), std::min(some.end, blocks_before(missing + results))};
  }
};

// The results of a block become output channels of one convolution, and are shuffled in the end.
class block_convolution {
 public:
  explicit block_convolution(const convolution& of)
      : of_(of), rows_(of.rows, of.row_gap), columns_(of.columns, of.column_gap), blocks_(of) {
    blocks_.outputs *= rows_.gap * columns_.gap;
    blocks_.rows = rows_.blocks, blocks_.columns = columns_.blocks;
    blocks_.row_gap = blocks_.column_gap = 1;
    blocks_.are_panels = true, blocks_.behind = nullptr;
    blocks_.activation = {};
    blocks_.output = packed_planes(nullptr, of.groups * blocks_.outputs, blocks_.rows.out, blocks_.columns.out);
    way_ = &fastest_way(blocks_);
    // Lines meet one output channel after the other: its weights should be neighbours, while the first cache has them.
    constexpr size_t most_near = 1 << 13;
    blocks_.are_panels = way_ != &lines || blocks_.outputs * blocks_.terms() > most_near;
  }

  // Besides the convolution: weights are listed and arranged, and lines of results shuffled. Where that is little, one
  // thread does it, and others wait. Many channels or few results leave little to win: there, blocks have to be clearly
  // faster.
  float time() const {
    const layer_size size(of_), each(blocks_);
    const float runs = size.weights * (size.groups + 4 / size.inputs) * (of_.are_panels ? 2 : size.outputs),
                planes = size.planes * size.outputs * static_cast<float>(rows_.gap),
                besides = 1.2f * runs + 50 * planes + 0.19f * each.planes * each.outputs * each.positions + 640,
                waiting = static_cast<float>(thread_count_for(of_.threads) - 1) * std::min(besides, 2e4f),
                all = way_->time(blocks_, each) + besides + waiting;
    return size.outputs > 4 || each.positions < 256 ? 1.15f * all : all;
  }

  // False, if zeros behind the last place of a kernel met elements that are infinite, or no numbers.
  bool run() {
    const platform::float_buffer weights = platform::allocate_floats(of_.groups * weights_of_group());
    arrange_weights(weights.get());
    std::vector<float> bias;
    for (size_t c = 0; of_.bias && c < of_.groups * blocks_.outputs; ++c)
      bias.push_back(of_.bias[c / blocks_.outputs * of_.outputs + c % of_.outputs]);
    if (of_.bias) blocks_.bias = bias.data();
    // As many as wait for the shuffling in the caches.
    size_t room = available_threads(thread_count_for(of_.threads)) * (most_waiting / blocks_.outputs);
    const auto take = [&](size_t all) {
      const size_t some = std::clamp<size_t>(room, 1, all);
      room /= some;
      return some;
    };
    const auto width = static_cast<size_t>(columns_.blocks.out), height = static_cast<size_t>(rows_.blocks.out);
    const size_t columns = take(width), rows = take(height), groups = take(of_.groups), images = take(of_.images);
    const platform::float_buffer results =
        platform::allocate_floats(images * groups * blocks_.outputs * rows * columns);
    const auto for_each = [this](size_t all, size_t some, auto&& f) {
      for (size_t i = 0; i < all && is_right_; i += some) f(range{i, std::min(i + some, all)});
    };
    for_each(of_.images, images, [&](range i) {
      for_each(of_.groups, groups, [&](range g) {
        for_each(height, rows, [&](range y) {
          for_each(width, columns, [&](range x) {
            convolve_piece({i, g, y, x}, results.get());
          });
        });
      });
    });
    return is_right_;
  }

 private:
  static constexpr size_t most_waiting = size_t{1} << 17;          // results for each thread

  struct some_blocks { range images, groups, rows, columns; };

  void convolve_piece(const some_blocks& some, float* results) {
    convolution piece = blocks_;
    const auto take = [](window_axis& axis, range wanted) {
      axis.before -= static_cast<int64_t>(wanted.begin);
      axis.out = static_cast<int64_t>(wanted.end - wanted.begin);
    };
    take(piece.rows, some.rows), take(piece.columns, some.columns);
    piece.images = some.images.end - some.images.begin, piece.groups = some.groups.end - some.groups.begin;
    piece.input.data = of_.input.at(some.images.begin, some.groups.begin * of_.inputs, 0, 0);
    piece.weights += some.groups.begin * weights_of_group();
    if (piece.bias) piece.bias += some.groups.begin * blocks_.outputs;
    piece.output = packed_planes(results, piece.groups * piece.outputs, piece.rows.out, piece.columns.out);
    if (convolve(piece)) throw std::bad_alloc();
    shuffle(some, piece.output);
  }

  // Few floats aren't worth handing over.
  size_t threads_to_copy(size_t floats) const { return floats < size_t{1} << 15 ? 1 : of_.threads; }

  size_t weights_of_group() const {
    return panel_elements(blocks_.outputs, blocks_.terms(), blocks_.are_panels ? panel_width : 1);
  }

  // Weights that lie side by side before and after, counted from the first one of an input channel.
  struct weight_run { ptrdiff_t from, to; size_t count; };

  // The first result of a block meets the last places of the kernel. Between panels, output channels go together; else
  // one goes after the other, since their weights may lie a power of two apart.
  std::vector<weight_run> list_weights() const {
    const auto height = static_cast<size_t>(of_.rows.window), width = static_cast<size_t>(of_.columns.window),
               line = static_cast<size_t>(blocks_.columns.window),
               together = of_.are_panels && blocks_.are_panels ? of_.outputs : 1;
    std::vector<weight_run> runs;
    runs.reserve(of_.outputs / together * of_.taps());
    for (size_t output = 0; output < of_.outputs; output += together)
      for (size_t row = 0; row < height; ++row)
        for (size_t column = 0; column < width; ++column) {
          const size_t y = rows_.gap - 1 - row % rows_.gap, x = columns_.gap - 1 - column % columns_.gap,
                       first = (y * columns_.gap + x) * of_.outputs,
                       place = row / rows_.gap * line + column / columns_.gap;
          for (size_t o = output, count; o < output + together; o += count) {
            count = std::min(output + together - o, panel_width - (first + o) % panel_width);
            runs.push_back({&weight_at(of_, 0, o, 0, row * width + column) - of_.weights,
                            &weight_at(blocks_, 0, first + o, 0, place) - blocks_.weights, count});
          }
        }
    return runs;
  }

  void arrange_weights(float* weights) {
    blocks_.weights = weights;
    const std::vector<weight_run> runs = list_weights();
    const auto first_of = [](const convolution& layer, size_t group, size_t input) {
      return weights_of(layer, group) + (&weight_at(layer, 0, 0, input, 0) - &weight_at(layer, 0, 0, 0, 0));
    };
    const size_t all = of_.groups * weights_of_group();
    std::fill_n(weights, all, 0.0f);
    parallel_apply(of_.groups * of_.inputs, threads_to_copy(all), [&](size_t i, size_t) {
      const size_t group = i / of_.inputs, input = i % of_.inputs;
      const float* const from = first_of(of_, group, input);
      float* const to = weights + (first_of(blocks_, group, input) - weights);
      for (const weight_run& run : runs)
        for (size_t k = 0; k < run.count; ++k) (to + run.to)[k] = (from + run.from)[k];
    });
  }

  // As many rows as the first cache holds go together.
  void shuffle(const some_blocks& some, const image_planes& blocks) {
    const size_t images = some.images.end - some.images.begin, groups = some.groups.end - some.groups.begin,
                 height = some.rows.end - some.rows.begin, line = static_cast<size_t>(blocks.row),
                 width = line * columns_.gap, together = std::clamp<size_t>((size_t{1} << 12) / width, 1, height),
                 pieces = ceil_div(height, together), planes = images * groups * of_.outputs * rows_.gap;
    const range columns = columns_.inside(some.columns);
    parallel_apply(planes * pieces, threads_to_copy(planes * height * width), [&](size_t i, size_t) {
      const auto take = [&](size_t count) { return std::exchange(i, i / count) % count; };
      const size_t y = some.rows.begin + take(pieces) * together, place = take(rows_.gap), output = take(of_.outputs),
                   group = take(groups), image = i,
                   channel = group * blocks_.outputs + place * columns_.gap * of_.outputs + output;
      const range rows = rows_.with_place({y, std::min(y + together, some.rows.end)}, place);
      if (rows.begin >= rows.end) return;
      const size_t lines = rows.end - rows.begin, count = lines * width;
      auto* results = static_cast<float*>(blocks.at(image, channel, rows.begin - some.rows.begin, 0));
      if (columns_.gap > 1) {              // else they lie as they should
        const float* const apart = std::exchange(results, static_cast<float*>(thread_scratch(count * sizeof(float))));
        transpose_2d(sizeof(float), lines * line, columns_.gap, apart,
                     static_cast<size_t>(blocks.channel) * of_.outputs, results, columns_.gap);
      }
      if (!has_whole_gaps(of_) && !are_finite(results, count)) is_right_ = false;
      apply_bias_and_activation(VELTDataTypeFloat32, results, results, of_.activation, count, -0.0f);
      write_rows(narrow_, results + columns.begin, width,
                 {of_.output.at(some.images.begin + image, (some.groups.begin + group) * of_.outputs + output,
                                rows.begin * rows_.gap + place - rows_.missing,
                                some.columns.begin * columns_.gap + columns.begin - columns_.missing),
                  of_.output.row * of_.row_gap, of_.output.column, lines, columns.end - columns.begin});
    });
  }

  const convolution& of_;
  const element_conversion narrow_{VELTDataTypeFloat32, of_.output.type};
  const blocked_axis rows_, columns_;
  convolution blocks_;
  const convolution_way* way_;           // the fastest for them
  std::atomic<bool> is_right_ = true;
};

void convolve_blocks(const convolution& of) {
  if (!block_convolution(of).run()) convolve_parts(of);
}

// Many channels fill the lanes by themselves, and with few input channels zeros behind a kernel don't pay. These might
// also change a sum that begins with a bias of -0.
bool has_blocks(const convolution& of) {
  const auto fits = [](const window_axis& axis, int64_t gap) {
    return gap == 1 || (axis.window >= gap && axis.dilation == 1);
  };
  return has_gaps(of) && of.outputs < panel_width && fits(of.rows, of.row_gap) && fits(of.columns, of.column_gap) &&
         (has_whole_gaps(of) || (of.start == sum_start::zero && of.inputs >= of.outputs)) && !upsampling.suits(of);
}

float time_of_blocks(const convolution& of, const layer_size&) { return block_convolution(of).time(); }

}  // namespace

// Measured: several input channels are never summed faster in parts than in blocks without zeros, if these are turned.
constexpr convolution_way parts_between_gaps{"parts between gaps", convolve_parts,
                                             takes_gaps | takes_starts | takes_panels, time_of_parts,
                                             [](const convolution& of) {
                                               return has_gaps(of) &&
                                                      !(of.column_gap > 1 && of.inputs > 1 && has_whole_gaps(of) &&
                                                        has_blocks(of));
                                             }};
constexpr convolution_way blocks_between_gaps{"blocks between gaps", convolve_blocks,
                                              takes_gaps | takes_starts | takes_panels, time_of_blocks, has_blocks};

}  // namespace velt
