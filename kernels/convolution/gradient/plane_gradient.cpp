#include "kernels/convolution/gradient/plane_gradient.h"

#include "foundation/config.h"
#include "foundation/thread_memory.h"
#include "kernels/conversion/conversion.h"
#include "kernels/convolution/gradient/gradient_strips.h"
#include "kernels/convolution/pixel_kernels.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t most_weights = 256;                   // whose sums stay near
constexpr size_t near_places = 16384;                  // that all weights meet before the next ones

// A weight, and the sums of its chains: see place_of.
struct plane_weight {
  const gradient_part* part;
  range rows, columns;                                 // of the output, which it meets
  const float *deltas, *image;                         // the first of both in the first image
  float* result;
  float sums[9][11] = {};

  // Rows that go to the first eight rows of sums in turn. The others go to the last one.
  size_t rows_in_turn() const { return part->order == gradient_order::large ? length(rows) / 8 * 8 : 0; }
  float* sums_of_row(size_t row) { return sums[row < rows_in_turn() ? row % 8 : 8]; }
};

// Columns that a weight adds to one of its sums: 0 stands for the first eight, which they go to in turn.
struct column_run {
  plane_weight* weight;
  size_t sum;
  range columns;
};

using plane_pairs = short_list<plane_pair, 12>;

class plane_gradient {
 public:
  plane_gradient(const convolution_shape& given, const float* images, const float* deltas, float* result)
      : shape_(given), parts_(plan_gradient(given)), is_points_(walks_rows(parts_[0].order) && is_pointwise(given)),
        deltas_(deltas), images_(images), result_(result), step_(static_cast<size_t>(given.columns.step)),
        apart_(pieces_of(given.in_plane(), step_)), next_plane_{given.out_plane(), step_ * apart_},
        next_image_{given.groups * given.outputs * next_plane_.deltas,
                    given.groups * given.inputs * next_plane_.image},
        next_row_{out_width(), static_cast<size_t>(given.rows.step * given.columns.in) / step_} {
    if (step_ > 1) part_columns();
    if (is_points_) {                                  // an image is a row of them, and the next one is the next row
      const auto points = static_cast<int64_t>(given.out_plane()), count = static_cast<int64_t>(given.images);
      shape_.columns = {points, points}, shape_.rows = {count, count}, shape_.images = 1;
      next_row_ = next_image_;
    }
    together_ = goes_by_image(parts_[0].order) ? 1 : shape_.images;
    cut_rows();
  }

  // Weights are numbered so that neighbours meet the same columns.
  void add_up(range some) const {
    std::vector<plane_weight> weights;
    weights.reserve(length(some));
    for (size_t i = some.begin; i < some.end; ++i) weights.push_back(weight_at(i));
    std::vector<column_run> in_turn, left_over, later;
    for (plane_weight& w : weights) {
      const size_t count = length(w.columns), eights = count / 8 * 8, fours = count / 4 * 4;
      if (w.part->order == gradient_order::blocks && !is_points_) {
        in_turn.push_back({&w, 0, {0, eights}}), later.push_back({&w, 0, {eights, fours}});
        for (size_t x = fours; x < count; ++x) left_over.push_back({&w, 8 + x - fours, {x, x + 1}});
      } else {
        const size_t end = w.part->order == gradient_order::large || w.part->in_fours ? eights : fours;
        in_turn.push_back({&w, 0, {0, end}}), left_over.push_back({&w, 8, {end, count}});
      }
    }
    for (size_t image = 0; image < shape_.images; image += together_) {
      for (const range rows : bands_) add_rows(in_turn, rows), add_rows(left_over, rows);
      for (const range rows : bands_) add_rows(later, rows);
      for (plane_weight& w : weights) {
        join(w, image > 0);
        w.deltas += next_image_.deltas, w.image += next_image_.image;
        std::fill_n(w.sums[0], sizeof w.sums / sizeof(float), 0.0f);
      }
    }
  }

 private:
  void cut_rows() {
    std::vector<size_t> cuts;
    for (size_t place = 0; place < static_cast<size_t>(shape_.rows.window); ++place) {
      const range met = outputs_meeting(shape_.rows, place);
      for (const size_t row : {met.begin, met.begin + length(met) / 8 * 8, met.end}) cuts.push_back(row);
    }
    const size_t most = std::max<size_t>(near_places / (out_width() * together_), 1);
    for (size_t row = 0; row < static_cast<size_t>(shape_.rows.out); row += most) cuts.push_back(row);
    std::ranges::sort(cuts);
    for (size_t i = 1; i < cuts.size(); ++i)
      if (cuts[i - 1] < cuts[i]) bands_.push_back({cuts[i - 1], cuts[i]});
  }

  // Every `step_`th element of a plane becomes the neighbour of the one before, which windows meet side by side.
  void part_columns() {
    const size_t planes = shape_.images * shape_.groups * shape_.inputs, size = shape_.in_plane(), whole = size / step_;
    copy_ = platform::allocate_floats(planes * next_plane_.image);
    parallel_apply(planes, shape_.threads, [&](size_t i, size_t) {
      const float* const from = images_ + i * size;
      float* const to = copy_.get() + i * next_plane_.image;
      transpose_2d(sizeof(float), step_, whole, from, step_, to, apart_);
      for (size_t place = whole * step_; place < size; ++place) to[parted(place)] = from[place];
    });
    images_ = copy_.get();
  }
  size_t parted(size_t place) const { return place % step_ * apart_ + place / step_; }

  plane_weight weight_at(size_t i) const {
    const auto take = [&](size_t count) { return std::exchange(i, i / count) % count; };
    const size_t row = take(static_cast<size_t>(shape_.rows.window)), input = take(shape_.inputs),
                 output = take(shape_.outputs), group = take(shape_.groups), column = i,
                 delta_plane = group * shape_.outputs + output, plane = group * shape_.inputs + input;
    const range rows = outputs_meeting(shape_.rows, row), columns = outputs_meeting(shape_.columns, column);
    const auto first_met = [](const window_axis& axis, range outputs, size_t place) {
      return length(outputs) ? input_at(axis, outputs.begin, place) : 0;
    };
    const size_t in_row = first_met(shape_.rows, rows, row), in_column = first_met(shape_.columns, columns, column);
    return {&*std::ranges::find_if(parts_, [&](const gradient_part& p) { return output < p.outputs.end; }), rows,
            columns,
            deltas_ + delta_plane * next_plane_.deltas + rows.begin * next_row_.deltas + columns.begin,
            images_ + plane * next_plane_.image + parted(in_row * static_cast<size_t>(shape_.columns.in) + in_column),
            result_ + (delta_plane * shape_.inputs + input) * shape_.taps() +
                row * static_cast<size_t>(shape_.columns.window) + column};
  }

  size_t out_width() const { return static_cast<size_t>(shape_.columns.out); }

  // Only a row that is alone may be too long to be added at once.
  void add_rows(const std::vector<column_run>& runs, range rows) const {
    const size_t turns = goes_by_image(parts_[0].order) ? 8 : 1,
                 most = std::max<size_t>(near_places / together_ / 8, 1) * 8;
    for (size_t first = 0; first < out_width(); first += most)
      for (size_t y = rows.begin; y < std::min(rows.end, rows.begin + turns); ++y)
        add_box(runs, {y, rows.end}, turns, {first, first + most});
  }

  // Every `turns`th row.
  void add_box(const std::vector<column_run>& runs, range rows, size_t turns, range columns) const {
    plane_pairs pairs;
    size_t count = 0;                                  // of columns that these pairs add
    const auto add_pairs = [&] {
      if (!pairs.empty()) add(pairs, runs[0].sum == 0, pieces_of(length(rows), turns), turns, count);
      pairs.clear();
    };
    for (const auto& [w, sum, all] : runs) {
      const size_t begin = std::max(all.begin, columns.begin), end = std::min(all.end, columns.end),
                   row = rows.begin - w->rows.begin;
      if (rows.begin < w->rows.begin || rows.begin >= w->rows.end || begin >= end) continue;
      if (turns > 1 && sum != 0 && row >= w->rows_in_turn()) continue;                     // `join` adds this corner
      const plane_pair next = pair_at(*w, row, begin, w->sums_of_row(row) + sum);
      // Pairs with the same deltas are the fastest, if there are a few of them.
      if (end - begin != count || (pairs.size() >= 3 && next.deltas != pairs.back().deltas))
        add_pairs(), count = end - begin;
      pairs.push_back(next);
    }
    add_pairs();
  }

  plane_pair pair_at(const plane_weight& w, size_t row, size_t column, float* sums) const {
    return {w.deltas + row * next_row_.deltas + column, w.image + row * next_row_.image + column, sums};
  }

  void add(const plane_pairs& pairs, bool in_turn, size_t rows, size_t step, size_t columns) const {
    kernels_.add_planes({.pairs = pairs.data(),
                         .count = pairs.size(),
                         .in_turn = in_turn,
                         .rows = rows,
                         .columns = columns,
                         .images = together_,
                         .next_row = {step * next_row_.deltas, step * next_row_.image},
                         .next_image = next_image_});
  }

  void join(plane_weight& w, bool is_more) const {
    const auto sum_of = [&](size_t chain) {
      const block_place place = place_of(w.part->order, chain);
      return &w.sums[place.row][place.column];
    };
    join_sums<1>(w.part->order, is_more, w.result, sum_of, [&](float* sum) {
      const size_t row = w.rows_in_turn(), column = length(w.columns) / 8 * 8;
      add({pair_at(w, row, column, sum)}, false, length(w.rows) - row, 1, length(w.columns) - column);
    });
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  convolution_shape shape_;
  const std::vector<gradient_part> parts_;
  const bool is_points_;
  const float *const deltas_, *images_;
  float* const result_;
  const size_t step_, apart_;                          // of columns; and floats between elements that were neighbours
  const plane_places next_plane_, next_image_;         // floats from one to the next
  plane_places next_row_;
  size_t together_ = 1;                                // images whose pixels follow each other in a chain
  std::vector<range> bands_;                           // rows that all meet the same weights, and stay near
  platform::call_floats copy_;
};

}  // namespace

bool reads_planes(const convolution_shape& shape) {
  const std::vector<gradient_part> parts = plan_gradient(shape);
  const bool are_blocks = std::ranges::all_of(parts, [&](const gradient_part& part) {
    return part.order == gradient_order::large || walks_rows(part.order);
  });
  // Measured: each weight takes some time of its own. In the other ways all threads arrange the same pixels, unless
  // they share the rows.
  const bool share_rows = shape.groups == 1 && can_share_rows(shape, parts[0].order);
  const size_t pairs = shape.groups * shape.inputs * shape.outputs, pixels = shape.images * shape.out_plane(),
               arranging = share_rows ? 1 : thread_count_for(shape.threads),
               most = std::min(3 + pixels / 128, 12 + 8 * arranging);
  return are_blocks && shape.rows.step % shape.columns.step == 0 && pairs <= most;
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
