#include "kernels/convolution/gaps.h"

#include "foundation/config.h"
#include "foundation/thread_memory.h"
#include "kernels/activation/activation.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/engines.h"
#include "kernels/convolution/rows.h"
#include "kernels/convolution/weights.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>
#include <atomic>
#include <numeric>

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
// again for each part.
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
  const float results = size.planes * size.outputs * size.positions, far = std::max(0.0f, results - most_near),
              apart = of.column_gap > 1 ? 32 * size.planes * size.outputs * size.rows + 0.2f * parts * far : 0;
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
  size_t gap, missing;                   // the first block begins with so many results that aren't there
  window_axis blocks;

  blocked_axis(const window_axis& axis, int64_t each) : gap(static_cast<size_t>(each)) {
    const int64_t last = (axis.before % each + each) % each, first = each - 1 - last;
    missing = static_cast<size_t>(first);
    blocks = {elements_of(axis, each), (axis.out + first - 1) / each + 1, (axis.window + each - 1) / each, 1,
              axis.dilation, (axis.before - last) / each};
  }
  // The first block whose result at this place is none of the first `results`.
  size_t first_behind(size_t results, size_t place) const { return (results + missing + gap - 1 - place) / gap; }
};

// The results of a block become output channels of one convolution, and are shuffled in the end.
class block_convolution {
 public:
  explicit block_convolution(const convolution& of)
      : of_(of), rows_(of.rows, of.row_gap), columns_(of.columns, of.column_gap), blocks_(of) {
    blocks_.outputs *= rows_.gap * columns_.gap;
    blocks_.rows = rows_.blocks, blocks_.columns = columns_.blocks;
    blocks_.row_gap = blocks_.column_gap = 1;
    blocks_.are_turned = blocks_.are_panels = false, blocks_.behind = nullptr;
    blocks_.activation = {};
  }

  const convolution& blocks() const { return blocks_; }  // still without weights and output

  // False, if zeros behind the last place of a kernel met elements that are infinite, or no numbers.
  bool run() {
    const size_t most_waiting = threads_at_hand(thread_count_for(of_.threads)) << 18,
                 channels = blocks_.groups * blocks_.outputs, height = static_cast<size_t>(rows_.blocks.out),
                 line = channels * static_cast<size_t>(columns_.blocks.out),
                 images = std::clamp<size_t>(most_waiting / (line * height), 1, of_.images),
                 rows = std::clamp<size_t>(most_waiting / line, 1, height);
    const platform::call_floats results = platform::allocate_floats(images * rows * line);
    const std::vector<float> weights = weights_of_blocks();
    std::vector<float> bias;
    for (size_t c = 0; of_.bias && c < channels; ++c) bias.push_back(of_.bias[c / (rows_.gap * columns_.gap)]);
    blocks_.weights = weights.data();
    if (of_.bias) blocks_.bias = bias.data();
    for (size_t image = 0; image < of_.images; image += images)
      for (size_t row = 0; row < height; row += rows) {
        blocks_.images = std::min(images, of_.images - image);
        blocks_.rows.out = static_cast<int64_t>(std::min(rows, height - row));
        blocks_.rows.before = rows_.blocks.before - static_cast<int64_t>(row);
        blocks_.input.data = of_.input.at(image, 0, 0, 0);
        blocks_.output = packed_planes(results.get(), channels, blocks_.rows.out, blocks_.columns.out);
        if (convolve(blocks_)) throw std::bad_alloc();
        shuffle(image, row);
      }
    return is_right_;
  }

 private:
  // Few floats aren't worth handing over.
  size_t threads_to_copy(size_t floats) const { return floats < size_t{1} << 15 ? 1 : of_.threads; }

  // In plain order. The first result of a block meets the last places of the kernel.
  std::vector<float> weights_of_blocks() const {
    const auto height = static_cast<size_t>(of_.rows.window), width = static_cast<size_t>(of_.columns.window);
    const size_t down = static_cast<size_t>(rows_.blocks.window) * rows_.gap,
                 across = static_cast<size_t>(columns_.blocks.window) * columns_.gap, each = of_.inputs * down * across;
    const float* const first = &weight_at(of_, 0, 0, 0, 0);
    const ptrdiff_t next = &weight_at(of_, 0, 0, 0, 1) - first,
                    next_input = of_.inputs > 1 ? &weight_at(of_, 0, 0, 1, 0) - first : 0;
    std::vector<float> weights(of_.groups * of_.outputs * each);
    parallel_apply(of_.groups * of_.outputs, threads_to_copy(weights.size()), [&](size_t k, size_t) {
      float* to = weights.data() + k * each;
      for (size_t y = rows_.gap; y-- > 0;)
        for (size_t x = columns_.gap; x-- > 0;) {
          const float* from = &weight_at(of_, k / of_.outputs, k % of_.outputs, 0, 0);
          for (size_t i = 0; i < of_.inputs; ++i, from += next_input)
            for (size_t row = y; row < down; row += rows_.gap)
              for (size_t column = x; column < across; column += columns_.gap)
                *to++ = row < height && column < width ? from[static_cast<ptrdiff_t>(row * width + column) * next] : 0;
        }
    });
    return weights;
  }

  // The first of them are those of this image and row of blocks. As many rows as the first cache holds go together.
  void shuffle(size_t image, size_t row) {
    const size_t channels = of_.groups * of_.outputs, lines = blocks_.images * channels * rows_.gap,
                 plane = static_cast<size_t>(blocks_.output.channel), line = static_cast<size_t>(blocks_.output.row),
                 height = plane / line, width = line * columns_.gap,
                 together = std::clamp<size_t>((size_t{1} << 12) / width, 1, height),
                 pieces = pieces_of(height, together);
    parallel_apply(lines * pieces, threads_to_copy(lines * height * width), [&](size_t i, size_t) {
      const size_t k = i / pieces, y = row + i % pieces * together, place = k % rows_.gap,
                   channel = k / rows_.gap % channels, from = k / rows_.gap / channels,
                   begin = std::max(y, rows_.first_behind(0, place)),
                   end = std::min({y + together, row + height,
                                   rows_.first_behind(static_cast<size_t>(of_.rows.out), place)});
      if (begin >= end) return;
      const size_t count = (end - begin) * width;
      auto* const results = static_cast<float*>(thread_memory(count * sizeof(float)));
      transpose_2d(sizeof(float), (end - begin) * line, columns_.gap,
                   blocks_.output.at(from, k % (channels * rows_.gap) * columns_.gap, begin - row, 0), plane, results,
                   columns_.gap);
      if (!has_whole_gaps(of_) && !are_finite(results, count)) is_right_ = false;
      apply_bias_and_activation(VELTDataTypeFloat32, results, results, of_.activation, count, -0.0f);
      write_rows(narrow_, results + columns_.missing, width,
                 {of_.output.at(image + from, channel, begin * rows_.gap + place - rows_.missing, 0),
                  of_.output.row * of_.row_gap, of_.output.column, end - begin, static_cast<size_t>(of_.columns.out)});
    });
  }

  const convolution& of_;
  const element_conversion narrow_{VELTDataTypeFloat32, of_.output.type};
  const blocked_axis rows_, columns_;
  convolution blocks_;
  std::atomic<bool> is_right_ = true;
};

void convolve_blocks(const convolution& of) {
  if (!block_convolution(of).run()) convolve_parts(of);
}

// Many channels fill the lanes by themselves. Zeros behind a kernel might change a sum that begins with a bias of -0.
bool has_blocks(const convolution& of) {
  const auto fits = [](const window_axis& axis, int64_t gap) {
    return gap == 1 || (axis.window >= gap && axis.dilation == 1);
  };
  return has_gaps(of) && of.outputs < panel_width && fits(of.rows, of.row_gap) && fits(of.columns, of.column_gap) &&
         (has_whole_gaps(of) || of.start == sum_start::zero) && !upsampling.suits(of);
}

float time_of_blocks(const convolution& of, const layer_size&) {
  const block_convolution all(of);
  const layer_size each(all.blocks());
  return fastest_way(all.blocks()).time(all.blocks(), each) +
         each.planes * each.outputs * (10 + 0.12f * each.positions) +
         1.2f * each.groups * each.outputs * each.weights + 450;
}

}  // namespace

// Measured: blocks without zeros are never slower.
constexpr convolution_way parts_between_gaps{"parts between gaps", convolve_parts,
                                             takes_gaps | takes_starts | takes_panels, time_of_parts,
                                             [](const convolution& of) {
                                               return has_gaps(of) && !(has_whole_gaps(of) && has_blocks(of));
                                             }};
constexpr convolution_way blocks_between_gaps{"blocks between gaps", convolve_blocks,
                                              takes_gaps | takes_starts | takes_panels, time_of_blocks, has_blocks};

}  // namespace velt
