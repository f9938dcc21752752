#include "ops/convolution/classic/pixel_chains.h"

#include <algorithm>

namespace velt {
namespace {

pixel at(size_t image, size_t row, size_t column) {
  return {static_cast<uint32_t>(image), static_cast<uint32_t>(row), static_cast<uint32_t>(column)};
}

class sharing {
 public:
  sharing(gradient_order order, const met_pixels& met)
      : met_(met), width_(met.columns.end - met.columns.begin), chains_(chains_of(order)) {}

  // Eights over all rows, then the last four, then what is left.
  void blocks() {
    const size_t eights = width_ / 8 * 8, fours = width_ / 4 * 4;
    add(0, eights, [](size_t x) { return x % 8; });
    add(eights, fours, [&](size_t x) { return x - eights; });
    add(fours, width_, [&](size_t x) { return 8 + x - fours; });
  }
  void rows_of_blocks() {
    const size_t fours = width_ / 4 * 4;
    add(0, width_, [&](size_t x) { return x < fours ? x % 8 : 8; });
  }

  // Columns in blocks of these widths, as many as fit, each width over all rows of an image.
  void interleave(std::initializer_list<size_t> widths) {
    for (size_t image = met_.images.begin; image < met_.images.end; ++image) {
      size_t first = 0;
      for (const size_t each : widths) {
        const size_t end = first + (width_ - first) / each * each;
        for (size_t row = met_.rows.begin; row < met_.rows.end; ++row)
          for (size_t x = first; x < end; ++x)
            chains_[(x - first) % each % chains_.size()].push_back(at(image, row, met_.columns.begin + x));
        first = end;
      }
    }
  }

  // Whole blocks of 8 x 8, the last columns, the last rows, and the corner.
  void large() {
    const size_t height = met_.rows.end - met_.rows.begin, low = height / 8 * 8, left = width_ / 8 * 8;
    for (size_t y = 0; y < height; ++y)
      for (size_t x = 0; x < width_; ++x) {
        const size_t chain = y < low ? (x < left ? y % 8 * 8 + x % 8 : 64 + y % 8) : x < left ? 72 + x % 8 : 80;
        chains_[chain].push_back(at(met_.images.begin, met_.rows.begin + y, met_.columns.begin + x));
      }
  }

  // Columns from `first` to `end`, row by row, of all images in turn.
  template <class F> void add(size_t first, size_t end, F&& chain_of) {
    for (size_t row = met_.rows.begin; row < met_.rows.end; ++row)
      for (size_t x = first; x < end; ++x)
        for (size_t image = met_.images.begin; image < met_.images.end; ++image)
          chains_[chain_of(x)].push_back(at(image, row, met_.columns.begin + x));
  }

  std::vector<std::vector<pixel>> take() { return std::move(chains_); }

 private:
  const met_pixels& met_;
  const size_t width_;
  std::vector<std::vector<pixel>> chains_;
};

}  // namespace

std::vector<std::vector<pixel>> share_out(gradient_order order, const met_pixels& met) {
  sharing pixels(order, met);
  switch (order) {
    case gradient_order::blocks: pixels.blocks(); break;
    case gradient_order::blocks_of_single: pixels.rows_of_blocks(); break;
    case gradient_order::interleaved_2: pixels.interleave({2, 1}); break;
    case gradient_order::interleaved_4: pixels.interleave({4, 2, 1}); break;
    case gradient_order::interleaved_8: pixels.interleave({8, 4, 2, 1}); break;
    case gradient_order::large: pixels.large(); break;
  }
  return pixels.take();
}

std::vector<std::vector<pixel>> share_out_points(gradient_order order, const met_pixels& met, bool in_fours) {
  const size_t width = met.columns.end, points = met.rows.end * width, eights = points / 8 * 8,
               fours = in_fours ? eights : points / 4 * 4, chains = chains_of(order);
  std::vector<std::vector<pixel>> result(chains);
  // A block of 8 for a single channel, then of 4 for all, then point by point.
  const auto turn = [&](size_t point) {
    const size_t first = order == gradient_order::interleaved_8 ? eights : 0;
    if (point < first) return point % 8;
    return point < points / 4 * 4 ? (point - first) % 4 % chains : 0;
  };
  for (size_t image = met.images.begin; image < met.images.end; ++image)
    for (size_t point = 0; point < points; ++point) {
      const bool has_blocks = order == gradient_order::blocks || order == gradient_order::blocks_of_single;
      const size_t chain = !has_blocks ? turn(point) : point < fours ? point % 8 : 8;
      result[chain].push_back(at(image, point / width, point % width));
    }
  return result;
}

// --- Joining ---------------------------------------------------------------------------------------------------------

namespace {

// The eight chains from `c` on: by fours, then by twos.
float add_eight(const float* c, size_t n) {
  const auto pair = [&](size_t i) { return c[i * n] + c[(i + 4) * n]; };
  return (pair(0) + pair(2)) + (pair(1) + pair(3));
}

template <gradient_order Order> float join(const float* c, size_t n) {
  const auto chain = [&](size_t i) { return c[i * n]; };
  if constexpr (Order == gradient_order::interleaved_2) return chain(1) + chain(0);
  else if constexpr (Order == gradient_order::interleaved_4) return chain(0) + (chain(3) + (chain(2) + chain(1)));
  else if constexpr (Order == gradient_order::interleaved_8)
    return ((chain(7) + chain(3)) + (chain(6) + chain(2))) + ((chain(5) + chain(1)) + (chain(4) + chain(0)));
  else if constexpr (Order == gradient_order::large) return chain(80) + add_eight(c + 72 * n, n);
  else return add_eight(c, n) + (chain(8) + (chain(9) + chain(10)));
}

template <gradient_order Order> void join_all(float* sums, size_t n) {
  for (size_t i = 0; i < n; ++i) sums[i] = join<Order>(sums + i, n);
}

}  // namespace

void join_chains(gradient_order order, float* sums, size_t n) {
  switch (order) {
    case gradient_order::interleaved_2: return join_all<gradient_order::interleaved_2>(sums, n);
    case gradient_order::interleaved_4: return join_all<gradient_order::interleaved_4>(sums, n);
    case gradient_order::interleaved_8: return join_all<gradient_order::interleaved_8>(sums, n);
    case gradient_order::large: return join_all<gradient_order::large>(sums, n);
    default: return join_all<gradient_order::blocks>(sums, n);
  }
}

void begin_corner(float* sums, size_t n) {
#pragma GCC ivdep                              // what is written lies behind all that is read
  for (size_t i = 0; i < n; ++i) {
    const auto chain = [&](size_t k) { return sums[k * n + i]; };
    const auto column = [&](size_t x) {
      return ((chain(48 + x) + chain(56 + x)) + (chain(32 + x) + chain(40 + x))) +
             ((chain(16 + x) + chain(24 + x)) + (chain(x) + chain(8 + x)));
    };
    const auto pair = [&](size_t x) { return column(x) + column(x + 4); };
    const float last = ((chain(70) + chain(71)) + (chain(69) + chain(68))) +
                       ((chain(67) + chain(66)) + (chain(65) + chain(64)));
    sums[80 * n + i] = ((pair(0) + pair(2)) + (pair(1) + pair(3))) + last;
  }
}

// --- Which order -----------------------------------------------------------------------------------------------------

namespace {

constexpr size_t cache = 0x40000;              // bytes that a slice of output channels works in

// Input channels that are copied for it at a time, in eights; 0: none are. The quotient is taken in single precision.
size_t copied_channels(const convolution_shape& shape) {
  const size_t inputs = shape.inputs, plane = 4 * shape.images * shape.in_plane(), eights = inputs / 8 * 8;
  if (plane * eights <= cache) return eights;
  const auto all = static_cast<float>(plane * inputs);
  return static_cast<size_t>(static_cast<float>(cache) / all * static_cast<float>(inputs)) / 8 * 8;
}

}  // namespace

bool is_pointwise(const convolution_shape& shape) {
  const window_axis &rows = shape.rows, &columns = shape.columns;
  return shape.taps() == 1 && rows.step == 1 && columns.step == 1 && rows.before == 0 && columns.before == 0 &&
         rows.in == rows.out && columns.in == columns.out;
}

std::vector<gradient_part> plan_gradient(const convolution_shape& shape) {
  const size_t inputs = shape.inputs, outputs = shape.outputs;
  const bool has_steps = shape.rows.step != 1 || shape.columns.step != 1;
  if (!has_steps && shape.rows.out >= 52 && shape.columns.out >= 52)
    return {{{0, outputs}, {0, inputs}, gradient_order::large, false}};
  const bool copies = is_pointwise(shape) ? outputs >= 4 && inputs >= 8 && shape.out_plane() <= 195
                                          : !has_steps && inputs >= 9;
  const size_t each = copies ? copied_channels(shape) : 0, left = each ? inputs % each : 0,
               copied = each == 0 ? 0 : left % 8 ? inputs - left : inputs;               // the last ones only in eights

  // Slices of 16 channels and more, the larger ones last; each in fours, a pair and a single one.
  std::vector<gradient_part> parts;
  const size_t slices = std::clamp<size_t>(outputs / 16, 1, 16);
  for (size_t slice = 0, first = 0; slice < slices; ++slice) {
    const size_t end = first + outputs / slices + (slice >= slices - outputs % slices);
    const size_t pair = first + (end - first) / 4 * 4, single = first + (end - first) / 2 * 2;
    const auto add_part = [&](const gradient_part& part) {             // neighbours of one order are one part
      const auto before = std::ranges::find_if(parts, [&](const gradient_part& other) {
        return other.outputs.end == part.outputs.begin && other.inputs.begin == part.inputs.begin &&
               other.order == part.order && other.in_fours == part.in_fours;
      });
      if (before == parts.end()) parts.push_back(part);
      else before->outputs.end = part.outputs.end;
    };
    const auto add = [&](range channels, gradient_order order, gradient_order of_copied, bool in_fours) {
      if (channels.begin == channels.end) return;
      if (copied) add_part({channels, {0, copied}, of_copied, in_fours});
      if (copied < inputs) add_part({channels, {copied, inputs}, order, in_fours});
    };
    add({first, pair}, gradient_order::blocks, gradient_order::interleaved_2, true);
    add({pair, single}, gradient_order::blocks, gradient_order::interleaved_4, false);
    add({single, end}, gradient_order::blocks_of_single, gradient_order::interleaved_8, false);
    first = end;
  }
  return parts;
}

}  // namespace velt
