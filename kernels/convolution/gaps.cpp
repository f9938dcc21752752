#include "kernels/convolution/gaps.h"

#include "foundation/config.h"
#include "kernels/convolution/engines.h"
#include "kernels/convolution/weights.h"

#include <algorithm>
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

}  // namespace

constexpr convolution_way parts_between_gaps{"parts between gaps", convolve_parts,
                                             takes_gaps | takes_starts | takes_panels, time_of_parts, has_gaps};

}  // namespace velt
