#include "kernels/convolution/gradient/plane_gradient.h"

#include "foundation/config.h"
#include "foundation/thread_memory.h"
#include "kernels/convolution/gradient/gradient_strips.h"
#include "kernels/convolution/pixel_kernels.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t most_weights = 256;                   // whose sums stay near
constexpr size_t most_places = 512;                    // eights of columns that all weights meet before the next ones

// A weight, and the sums of its chains: see place_of.
struct plane_weight {
  gradient_order order;
  range rows, columns;                                 // of the output, which it meets
  const float *deltas, *image;                         // the first of both in the first image
  float* result;
  float sums[9][11] = {};

  size_t eights() const { return length(columns) / 8 * 8; }
  size_t fours() const { return length(columns) / 4 * 4; }
  float* sums_of_row(size_t row) {
    return sums[order == gradient_order::large && row < length(rows) / 8 * 8 ? row % 8 : 8];
  }
};

class plane_gradient {
 public:
  plane_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result)
      : shape_(shape), parts_(plan_gradient(shape)), images_(images), deltas_(deltas), result_(result),
        delta_image_(shape.groups * shape.outputs * shape.out_plane()),
        input_image_(shape.groups * shape.inputs * shape.in_plane()),
        together_(goes_by_image(parts_.front().order) ? 1 : shape.images) {
    for (size_t block = 0; block < std::max<size_t>(most_places / together_, 1); ++block)
      for (size_t image = 0; image < together_; ++image)
        places_.push_back({image * delta_image_ + block * 8, image * input_image_ + block * 8});
  }

  // Weights are numbered so that neighbours meet the same columns.
  void add_up(range some) const {
    std::vector<plane_weight> weights;
    for (size_t i = some.begin; i < some.end; ++i) weights.push_back(weight_at(i));
    for (size_t image = 0; image < shape_.images; image += together_) {
      for (size_t y = 0; y < static_cast<size_t>(shape_.rows.out); ++y) add_row(weights, y);
      for (plane_weight& w : weights) {
        join(w, image > 0);
        w.deltas += delta_image_, w.image += input_image_;
        std::fill_n(w.sums[0], sizeof w.sums / sizeof(float), 0.0f);
      }
    }
  }

 private:
  plane_weight weight_at(size_t i) const {
    const auto take = [&](size_t count) { return std::exchange(i, i / count) % count; };
    const size_t row = take(static_cast<size_t>(shape_.rows.window)), input = take(shape_.inputs),
                 output = take(shape_.outputs), group = take(shape_.groups), column = i,
                 delta_plane = group * shape_.outputs + output, plane = group * shape_.inputs + input;
    const range rows = outputs_meeting(shape_.rows, row), columns = outputs_meeting(shape_.columns, column);
    const auto part = std::ranges::find_if(parts_, [&](const gradient_part& p) { return output < p.outputs.end; });
    const auto first_met = [](const window_axis& axis, range outputs, size_t place) {
      return length(outputs) ? input_at(axis, outputs.begin, place) : 0;
    };
    return {part->order, rows, columns,
            deltas_ + delta_plane * shape_.out_plane() + rows.begin * out_width() + columns.begin,
            images_ + plane * shape_.in_plane() + first_met(shape_.rows, rows, row) * in_width() +
                first_met(shape_.columns, columns, column),
            result_ + (delta_plane * shape_.inputs + input) * shape_.taps() +
                row * static_cast<size_t>(shape_.columns.window) + column};
  }

  size_t out_width() const { return static_cast<size_t>(shape_.columns.out); }
  size_t in_width() const { return static_cast<size_t>(shape_.columns.in); }
  const float* deltas_at(const plane_weight& w, size_t row) const { return w.deltas + row * out_width(); }
  const float* image_at(const plane_weight& w, size_t row) const {
    return w.image + row * static_cast<size_t>(shape_.rows.step) * in_width();
  }

  void add_row(std::vector<plane_weight>& weights, size_t y) const {
    const size_t most = places_.size() / together_ * 8;
    std::vector<line_pair> pairs;
    size_t columns = 0;
    const auto add = [&] {
      if (columns) kernels_.add_lines(pairs.data(), pairs.size(), places_.data(), columns / 8 * together_);
      pairs.clear();
    };
    const auto meets = [&](const plane_weight& w) { return y >= w.rows.begin && y < w.rows.end; };
    for (size_t first = 0; first < out_width(); first += most) {
      for (plane_weight& w : weights) {
        const size_t some = std::min(w.eights() - std::min(w.eights(), first), most);
        if (!meets(w) || some == 0) continue;
        if (some != columns) add(), columns = some;
        const size_t row = y - w.rows.begin;
        pairs.push_back({deltas_at(w, row) + first, image_at(w, row) + first, w.sums_of_row(row)});
      }
      add();
    }
    for (plane_weight& w : weights)
      if (meets(w)) add_last_columns(w, y - w.rows.begin);
  }

  // One column after the other to the same sum, or each to its own.
  float plus_columns(float sum, const plane_weight& w, size_t row, range columns) const {
    const float *const deltas = deltas_at(w, row), *const image = image_at(w, row);
    for (size_t x = columns.begin; x < columns.end; ++x)
      for (size_t i = 0; i < together_; ++i) sum += deltas[i * delta_image_ + x] * image[i * input_image_ + x];
    return sum;
  }
  void add_columns(const plane_weight& w, size_t row, range columns, float* sums) const {
    for (size_t x = columns.begin; x < columns.end; ++x, ++sums) *sums = plus_columns(*sums, w, row, {x, x + 1});
  }

  void add_last_columns(plane_weight& w, size_t row) const {
    float* const sums = w.sums_of_row(row);
    const range four{w.eights(), w.fours()}, last{w.fours(), length(w.columns)};
    switch (w.order) {
      case gradient_order::blocks: return add_columns(w, row, last, sums + 8);
      case gradient_order::blocks_of_single:
        add_columns(w, row, four, sums);
        sums[8] = plus_columns(sums[8], w, row, last);
        break;
      default:                                           // the last rows have a chain that goes on from other sums
        if (sums != w.sums[8]) sums[8] = plus_columns(sums[8], w, row, {four.begin, last.end});
    }
  }

  void join(plane_weight& w, bool is_more) const {
    const size_t rows = length(w.rows), chains = chains_of(w.order);
    for (size_t row = 0; w.order == gradient_order::blocks && row < rows; ++row)
      add_columns(w, row, {w.eights(), w.fours()}, w.sums[8]);
    float waiting[most_waiting + 1] = {*w.result};
    size_t top = is_more;
    for (size_t chain = 0; chain < chains; ++chain) {
      if (w.order == gradient_order::large && chain == corner) {
        for (size_t row = rows / 8 * 8; row < rows; ++row)
          waiting[top - 1] = plus_columns(waiting[top - 1], w, row, {w.eights(), length(w.columns)});
        continue;
      }
      const block_place place = place_of(w.order, chain);
      float sum = w.sums[place.row][place.column];
      for (size_t i = joined_with(w.order, chain) + (is_more && chain + 1 == chains); i > 0; --i)
        sum = waiting[--top] + sum;
      waiting[top++] = sum;
    }
    *w.result = waiting[0];
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  const convolution_shape& shape_;
  const std::vector<gradient_part> parts_;
  const float *const images_, *const deltas_;
  float* const result_;
  const size_t delta_image_, input_image_;             // floats from one to the next
  const size_t together_;                              // images whose pixels follow each other in a chain
  std::vector<line_places> places_;
};

}  // namespace

bool reads_planes(const convolution_shape& shape) {
  const std::vector<gradient_part> parts = plan_gradient(shape);
  const bool are_blocks = std::ranges::all_of(parts, [&](const gradient_part& part) {
    return part.order == gradient_order::large || (walks_rows(part.order) && !is_pointwise(shape));
  });
  // Measured: rows have to be long for what is done once for each weight.
  const size_t pairs = shape.groups * shape.inputs * shape.outputs, columns = static_cast<size_t>(shape.columns.out);
  return are_blocks && shape.columns.step == 1 && pairs <= (columns < 200 ? 9 : 32) &&
         10 * pairs <= columns * shape.images;
}

void gather_plane_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result) {
  constexpr size_t least_products = size_t{1} << 17;     // that are worth handing over
  const plane_gradient gradient(shape, images, deltas, result);
  const size_t all = shape.groups * shape.outputs * shape.inputs * shape.taps(),
               wanted = std::min({all, thread_count_for(shape.threads),
                                  pieces_of(all * shape.images * shape.out_plane(), least_products)}),
               parts = std::max(pieces_of(all, most_weights), wanted);
  parallel_apply(parts, shape.threads, [&](size_t i, size_t) { gradient.add_up(even_share(all, i, parts)); });
}

}  // namespace velt
