// One channel in each group: a row of deltas adds to the sums of all rows of the window while it is in the first cache.
#include "foundation/config.h"
#include "foundation/thread_memory.h"
#include "kernels/convolution/gradient/gradient_pieces.h"
#include "kernels/convolution/gradient/group_gradient.h"
#include "kernels/convolution/pixel_kernels.h"
#include "platform/parallel.h"

#include <algorithm>

namespace velt {
namespace {

// Chains take every eighth row or column, or all that are left over: so there are nine parts in either direction.
constexpr size_t parts = 9, rest = 8;

class depthwise_sums {
 public:
  // For some columns of the windows of some groups.
  depthwise_sums(const layer_planes& of, range groups, range columns)
      : of_(of), groups_(groups), columns_(columns), order_(plan_gradient(of.shape).front().order),
        strips_(strips_of(of.shape, {0, of.shape.images}, order_, false, near_pixels)),
        window_(static_cast<size_t>(of.shape.rows.window)), tile_(window_ * panel_width),
        down_(order_ == gradient_order::large ? parts : 1),
        images_(of.images, groups, panel_width, true, most_pixels(strips_, &pixel_strip::inputs, panel_width)),
        deltas_(of.deltas, groups, panel_width, true, most_pixels(strips_, &pixel_strip::outputs, panel_width)) {
    const size_t sums = (length(columns) * parts + 1) * down_ * tile_, totals = length(columns) * tile_;
    sums_ = memory_.take(sums + totals + images_.size() + deltas_.size());
    totals_ = sums_ + sums;
    images_.use(totals_ + totals), deltas_.use(totals_ + totals + images_.size());
    std::fill(sums_, totals_, 0.0f);
  }

  void add_up() {
    for (const pixel_strip& strip : strips_) {
      images_.take(strip.inputs), deltas_.take(strip.outputs);
      list_taps(strip);
      for (size_t y = strip.outputs.rows.begin; y < strip.outputs.rows.end; ++y) add_row(strip, y);
      const bool is_last = &strip == &strips_.back();
      if (goes_by_image(order_) ? !strip.ends_chains : !is_last) continue;
      join(strip);
      if (!is_last) std::fill(sums_, totals_, 0.0f);
    }
  }

  void write(float* result) const {
    const auto width = static_cast<size_t>(of_.shape.columns.window);
    for (size_t x = 0; x < length(columns_); ++x)
      for (size_t y = 0; y < window_; ++y)
        for (size_t g = groups_.begin; g < groups_.end; ++g)
          result[(g * window_ + y) * width + columns_.begin + x] =
              totals_[(x * window_ + y) * panel_width + g - groups_.begin];
  }

 private:
  static constexpr size_t near_pixels = 2048;          // of 32 groups, in the second cache

  // The tile of sums, one for each row of the window.
  size_t tile_at(size_t column, size_t across, size_t down) const {
    return (column * parts + across) * down_ + down;
  }
  term factors_at(const pixel_strip& strip, size_t image, size_t x, size_t column) const {
    const size_t in = input_at(of_.shape.columns, x, column);
    return {static_cast<int32_t>((image * strip.outputs.image_step() + x - strip.outputs.columns.begin) * panel_width),
            static_cast<int32_t>((image * strip.inputs.image_step() + in - strip.inputs.columns.begin) * panel_width)};
  }

  // How many of so many columns are shared out to eight parts.
  size_t shared_out(size_t columns) const {
    switch (order_) {
      case gradient_order::large: return columns / 8 * 8;
      case gradient_order::one_by_one: return 0;
      default: return columns / 4 * 4;
    }
  }

  // For each output of a row, what its window's columns see and which sums they add to. What they see outside of the
  // image goes to a tile that nobody reads.
  void list_taps(const pixel_strip& strip) {
    taps_.clear();
    alike_ = {0, length(strip.outputs.columns)};
    const size_t nowhere = tile_at(length(columns_), 0, 0);
    for (size_t x = strip.outputs.columns.begin; x < strip.outputs.columns.end; ++x)
      for (size_t column = columns_.begin; column < columns_.end; ++column) {
        const range met = outputs_meeting(of_.shape.columns, column);
        const size_t at = x - met.begin, shared = shared_out(length(met));
        alike_ = {std::max(alike_.begin, met.begin), std::min(alike_.end, met.begin + shared)};
        if (x < met.begin || x >= met.end) {
          taps_.push_back({0, static_cast<int32_t>(nowhere * tile_)});
          continue;
        }
        const size_t tile = tile_at(column - columns_.begin, at < shared ? at % 8 : rest, 0);
        taps_.push_back({factors_at(strip, 0, x, column).one, static_cast<int32_t>(tile * tile_)});
      }
  }

  // Which part of the sums a row adds to, in those of a row of the window; `parts` where they don't meet. Rows are
  // numbered from the top of the image there, so that they are the same for most rows of the window.
  size_t part_at(size_t y, size_t place) const {
    const range met = outputs_meeting(of_.shape.rows, place);
    if (y < met.begin || y >= met.end) return parts;
    return order_ == gradient_order::large && y - met.begin < length(met) / 8 * 8 ? y % 8 : down_ - 1;
  }

  const float* deltas_at(const pixel_strip& strip, size_t y) const {
    return deltas_.set(0) + (y - strip.outputs.rows.begin) * strip.outputs.row_step() * panel_width;
  }
  const float* images_at(const pixel_strip& strip, size_t y, size_t place) const {
    const size_t row = input_at(of_.shape.rows, y, place);
    return images_.set(0) + (row - strip.inputs.rows.begin) * strip.inputs.row_step() * panel_width;
  }

  void add_row(const pixel_strip& strip, size_t y) const {
    for (size_t place = 0, end; place < window_; place = end) {
      const size_t part = part_at(y, place);
      for (end = place + 1; end < window_ && part_at(y, end) == part;) ++end;
      if (part == parts) continue;
      const auto add = [&](range outputs, size_t count, size_t next_delta, size_t next_image) {
        kernels_.add_windows(
            {.deltas = deltas_at(strip, y) + outputs.begin * panel_width,
             .images = images_at(strip, y, place),
             .sums = sums_ + part * tile_ + place * panel_width,
             .taps = taps_.data() + outputs.begin * length(columns_),
             .outputs = length(outputs),
             .rows = end - place,
             .columns = length(columns_),
             .count = count,
             .line = static_cast<size_t>(of_.shape.rows.dilation) * strip.inputs.row_step() * panel_width,
             .next_delta = next_delta * panel_width,
             .next_image = next_image * panel_width});
      };
      const range all{0, length(strip.outputs.columns)};
      if (!goes_by_image(order_)) {
        add(all, length(strip.outputs.images), strip.outputs.image_step(), strip.inputs.image_step());
        continue;
      }
      // Every eighth output adds to the same sums.
      const size_t blocks = alike_.begin < alike_.end ? length(alike_) / 8 : 0, first = blocks ? alike_.begin : 0;
      add({0, first}, 1, 0, 0);
      if (blocks) add({first, first + 8}, blocks, 8, 8 * static_cast<size_t>(of_.shape.columns.step));
      add({first + blocks * 8, all.end}, 1, 0, 0);
    }
  }

  // Adds the sums of each weight to those of the images before.
  void join(const pixel_strip& strip) {
    for (size_t place = 0; place < window_; ++place) {
      const range rows = outputs_meeting(of_.shape.rows, place);
      for (size_t column = 0; column < length(columns_); ++column) {
        const auto sums_of = [&](size_t chain) {
          const block_place at = place_of(order_, chain);
          const size_t down = at.row == rest ? down_ - 1 : (at.row + rows.begin) % 8;
          return sums_ + tile_at(column, at.column, down) * tile_ + place * panel_width;
        };
        const auto add_corner = [&](float* sums) {
          const range met = outputs_meeting(of_.shape.columns, columns_.begin + column);
          for (size_t y = rows.begin + length(rows) / 8 * 8; y < rows.end; ++y)
            for (size_t x = met.begin + length(met) / 8 * 8; x < met.end; ++x) {
              const auto [wide, one] = factors_at(strip, 0, x, columns_.begin + column);
              const float *const deltas = deltas_at(strip, y) + wide, *const images = images_at(strip, y, place) + one;
              for (size_t lane = 0; lane < panel_width; ++lane) sums[lane] += deltas[lane] * images[lane];
            }
        };
        join_sums<panel_width>(order_, goes_by_image(order_) && !strip.is_first,
                               totals_ + (column * window_ + place) * panel_width, sums_of, add_corner);
      }
    }
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  const layer_planes& of_;
  const range groups_, columns_;
  const gradient_order order_;
  const std::vector<pixel_strip> strips_;
  const size_t window_, tile_, down_;                  // rows of the window, floats of their sums, and parts of rows
  arranged_pixels images_, deltas_;
  piece_memory memory_;
  float *sums_ = nullptr, *totals_ = nullptr;          // tiles of the parts, and of the results
  std::vector<window_tap> taps_;
  range alike_{};                                      // outputs whose columns are all inside, and in whole blocks
};

}  // namespace

void gather_depthwise_gradient(const layer_planes& of, float* result) {
  const size_t sets = pieces_of(of.shape.groups, panel_width), threads = thread_count_for(of.shape.threads),
               width = static_cast<size_t>(of.shape.columns.window);
  // Threads that share groups arrange them for themselves, which takes as long as a few weights.
  constexpr size_t arranging = 6;
  size_t cuts = 1, least = SIZE_MAX;
  for (size_t n = 1; n <= width; ++n) {
    const size_t weights = pieces_of(width, n) * static_cast<size_t>(of.shape.rows.window),
                 time = pieces_of(sets * n, threads) * (arranging + weights);
    if (time < least) least = time, cuts = n;
  }
  parallel_apply(sets * cuts, threads, [&](size_t i, size_t) {
    depthwise_sums sums(of, even_share(of.shape.groups, i / cuts, sets), even_share(width, i % cuts, cuts));
    sums.add_up();
    sums.write(result);
  });
}

}  // namespace velt
