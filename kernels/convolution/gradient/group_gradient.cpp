// Output channels of each group, and all input channels: a row of deltas adds to the sums of all rows of the window
// while it is in the first cache.
#include "foundation/config.h"
#include "foundation/thread_memory.h"
#include "foundation/work_split.h"
#include "kernels/convolution/gradient/gradient_strips.h"
#include "kernels/convolution/gradient/gradient_ways.h"
#include "kernels/convolution/pixel_kernels.h"
#include "platform/large_pages.h"
#include "platform/parallel.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// Chains take every eighth row or column, or those that are left over: all of them, or each of the last columns.
constexpr size_t down_parts = 9, across_parts = 11, rest = 8;

// The same channel of neighbouring groups.
channel_planes across_groups(channel_planes planes, size_t channel, size_t channels) {
  planes.data += channel * planes.plane;
  planes.plane *= channels;
  return planes;
}

// Four neighbouring groups.
using group_lanes = float __attribute__((vector_size(16)));
group_lanes load(const float* from) { return group_lanes{from[0], from[1], from[2], from[3]}; }

// Some columns of the windows of output channels. They are numbered from one input channel to the next.
class group_sums {
 public:
  group_sums(const layer_planes& of, const gradient_part& part, range outputs, range groups, range columns)
      : of_(of), part_(part), groups_(groups), columns_(length(columns)), first_(columns.begin),
        width_(static_cast<size_t>(of.shape.columns.window)), window_(static_cast<size_t>(of.shape.rows.window)),
        tile_(window_ * panel_width), inputs_{columns.begin / width_, pieces_of(columns.end, width_)},
        strips_(strips_of(of.shape, {0, of.shape.images}, part.order,
                          near_pixels / (length(outputs) + length(inputs_)))),
        down_(part.order == gradient_order::large ? down_parts : 1) {
    for (size_t place = 0; place < window_; ++place) rows_met_.push_back(outputs_meeting(of.shape.rows, place));
    const size_t most = most_pixels(strips_, &pixel_strip::inputs, panel_width * length(inputs_)),
                 most_deltas = most_pixels(strips_, &pixel_strip::outputs, panel_width);
    for (size_t i = inputs_.begin; i < inputs_.end; ++i)
      images_.emplace_back(across_groups(of.images, i, of.shape.inputs), groups, panel_width, most);
    for (size_t i = outputs.begin; i < outputs.end; ++i)
      outputs_.push_back({i, {across_groups(of.deltas, i, of.shape.outputs), groups, panel_width, most_deltas}});
    const size_t sums = (columns_ * across_parts + 1) * down_ * tile_, totals = columns_ * tile_;
    memory_ = platform::allocate_floats(outputs_.size() * (sums + totals + outputs_[0].deltas.size()) +
                                        images_.size() * images_[0].size());
    float* next = memory_.get();
    for (output_sums& to : outputs_) {
      to.sums = std::exchange(next, next + sums), to.totals = std::exchange(next, next + totals);
      std::fill(to.sums, to.totals, 0.0f);
    }
    for (arranged_pixels& image : images_) image.use(std::exchange(next, next + image.size()));
    for (output_sums& to : outputs_) to.deltas.use(std::exchange(next, next + to.deltas.size()));
  }

  void add_up() {
    for (const pixel_strip& strip : strips_) {
      for (arranged_pixels& image : images_) image.take(strip.inputs);
      for (output_sums& to : outputs_) to.deltas.take(strip.outputs);
      for (size_t pass = 0; pass < passes_of(part_.order); ++pass) {
        if (strip.pass != all_passes && strip.pass != pass) continue;
        list_taps(strip, pass);
        for (const output_sums& to : outputs_)
          for (size_t y = strip.outputs.rows.begin, end; y < strip.outputs.rows.end; y = end) {
            end = end_of_rows(strip, y);
            add_rows(strip, to, {y, end});
          }
      }
      if (!strip.ends_chains) continue;
      for (const output_sums& to : outputs_) {
        join(strip, to);
        if (&strip != &strips_.back()) std::fill(to.sums, to.totals, 0.0f);
      }
    }
  }

  void write(float* result) const {
    const convolution_shape& shape = of_.shape;
    const size_t group = shape.outputs * shape.inputs * shape.taps();
    for (const output_sums& from : outputs_)
      for (size_t column = 0; column < columns_; ++column)
        for (size_t y = 0; y < window_; ++y) {
          const float* const sums = from.totals + (column * window_ + y) * panel_width;
          const size_t kernel = (groups_.begin * shape.outputs + from.channel) * shape.inputs + input_of(column);
          float* to = result + (kernel * window_ + y) * width_ + place_of_column(column);
          for (size_t g = 0; g < length(groups_); ++g, to += group) *to = sums[g];
        }
  }

 private:
  static constexpr size_t near_pixels = 4096;          // of 32 groups, in the second cache

  struct output_sums {
    size_t channel;
    arranged_pixels deltas;
    float *sums = nullptr, *totals = nullptr;          // tiles of the parts, and of the results
  };

  size_t input_of(size_t column) const { return (first_ + column) / width_; }
  size_t place_of_column(size_t column) const { return (first_ + column) % width_; }
  // The tile of sums, one for each row of the window.
  size_t tile_at(size_t column, size_t across, size_t down) const {
    return (column * across_parts + across) * down_ + down;
  }
  // The element under a column of an output's window, from the first one of the row on.
  size_t image_at(const pixel_strip& strip, size_t x, size_t column) const {
    return (input_at(of_.shape.columns, x, place_of_column(column)) - strip.inputs.columns.begin) * panel_width +
           (input_of(column) - inputs_.begin) * images_[0].size();
  }

  // The part that a column adds to, of so many that a place of the window meets; `across_parts` in another pass.
  size_t part_across(size_t x, size_t columns, size_t pass) const {
    const size_t eights = columns / 8 * 8, fours = columns / 4 * 4;
    switch (part_.order) {
      case gradient_order::large: return x < eights ? x % 8 : rest;
      case gradient_order::one_by_one: return rest;
      case gradient_order::blocks:
        if ((x >= eights && x < fours) != (pass == 1)) return across_parts;
        return x < fours ? x % 8 : rest + x - fours;
      default: return x < part_.in_blocks(columns) ? x % 8 : rest;
    }
  }

  // For each output of a row, what its window's columns see and which sums they add to. What they see outside of the
  // image goes to a tile that nobody reads.
  void list_taps(const pixel_strip& strip, size_t pass) {
    const range outputs = strip.outputs.columns;
    if (!taps_.empty() && passes_of(part_.order) == 1) return;               // all strips have the same columns
    taps_.resize(length(outputs) * columns_);
    alike_ = {0, length(outputs)}, seen_ = {length(outputs), 0};
    for (size_t column = 0; column < columns_; ++column) {
      const range met = outputs_meeting(of_.shape.columns, place_of_column(column));
      const size_t first = image_at(strip, met.begin, column),
                   step = static_cast<size_t>(of_.shape.columns.step) * panel_width;
      range in_turn{}, there{length(outputs), 0};
      for (size_t x = 0; x < length(outputs); ++x) {
        const size_t at = outputs.begin + x - met.begin,
                     part = at < length(met) ? part_across(at, length(met), pass) : across_parts;
        const bool is_there = part < across_parts;
        taps_[x * columns_ + column] = {
            static_cast<int32_t>(is_there ? first + at * step : 0),
            static_cast<int32_t>((is_there ? tile_at(column, part, 0) : tile_at(columns_, 0, 0)) * tile_)};
        if (part < rest) in_turn = {length(in_turn) ? in_turn.begin : x, x + 1};
        if (is_there) there = {std::min(there.begin, x), x + 1};
      }
      seen_ = {std::min(seen_.begin, there.begin), std::max(seen_.end, there.end)};
      alike_ = {std::max(alike_.begin, in_turn.begin), std::min(alike_.end, in_turn.end)};
    }
    if (seen_.begin >= seen_.end) seen_ = {};
    if (alike_.begin >= alike_.end) alike_ = {seen_.begin, seen_.begin};
  }

  // Which part of the sums a row adds to, in those of a row of the window; `down_parts` where they don't meet. Rows are
  // numbered from the top of the image there, so that they are the same for most rows of the window.
  size_t part_at(size_t y, size_t place) const {
    const range met = rows_met_[place];
    if (y < met.begin || y >= met.end) return down_parts;
    return part_.order == gradient_order::large && y - met.begin < length(met) / 8 * 8 ? y % 8 : down_ - 1;
  }

  const float* deltas_at(const pixel_strip& strip, const output_sums& of, size_t y) const {
    return of.deltas.set(0) + (y - strip.outputs.rows.begin) * strip.outputs.row_step() * panel_width;
  }
  const float* images_at(const pixel_strip& strip, size_t y, size_t place) const {
    const size_t row = input_at(of_.shape.rows, y, place);
    return images_[0].set(0) + (row - strip.inputs.rows.begin) * strip.inputs.row_step() * panel_width;
  }

  // Rows of a single image are added together if each of their columns has a sum of its own, and the same windows.
  size_t end_of_rows(const pixel_strip& strip, size_t y) const {
    const bool are_apart = part_.order == gradient_order::blocks && length(strip.outputs.columns) < 16;
    if (!are_apart || length(strip.outputs.images) > 1) return y + 1;
    size_t end = strip.outputs.rows.end;
    for (const range& met : rows_met_)
      for (const size_t edge : {met.begin, met.end})
        if (edge > y) end = std::min(end, edge);
    return end;
  }

  void add_rows(const pixel_strip& strip, const output_sums& to, range rows) const {
    const size_t y = rows.begin;
    for (size_t place = 0, end; place < window_; place = end) {
      const size_t part = part_at(y, place);
      for (end = place + 1; end < window_ && part_at(y, end) == part;) ++end;
      if (part == down_parts) continue;
      const auto add = [&](range outputs, size_t count, size_t next_delta, size_t next_image) {
        kernels_.add_windows(
            {.deltas = deltas_at(strip, to, y) + outputs.begin * panel_width,
             .images = images_at(strip, y, place),
             .sums = to.sums + part * tile_ + place * panel_width,
             .taps = taps_.data() + outputs.begin * columns_,
             .outputs = length(outputs),
             .rows = end - place,
             .columns = columns_,
             .count = count,
             .line = static_cast<size_t>(of_.shape.rows.dilation) * strip.inputs.row_step() * panel_width,
             .next_delta = next_delta * panel_width,
             .next_image = next_image * panel_width});
      };
      if (length(strip.outputs.images) > 1) {
        add(seen_, length(strip.outputs.images), strip.outputs.image_step(), strip.inputs.image_step());
        continue;
      }
      if (length(rows) > 1) {
        add(seen_, length(rows), strip.outputs.row_step(),
            static_cast<size_t>(of_.shape.rows.step) * strip.inputs.row_step());
        continue;
      }
      // Every eighth output adds to the same sums.
      const size_t together = length(alike_), blocks = together / 8, more = together % 8, first = alike_.begin;
      const size_t next = 8 * static_cast<size_t>(of_.shape.columns.step);
      add({seen_.begin, first}, 1, 0, 0);
      if (more) add({first, first + more}, blocks + 1, 8, next);
      if (blocks) add({first + more, first + 8}, blocks, 8, next);
      add({alike_.end, seen_.end}, 1, 0, 0);
    }
  }

  // Adds up the sums of each weight, and adds those of the images before.
  void join(const pixel_strip& strip, const output_sums& to) const {
    for (size_t place = 0; place < window_; ++place)
      for (size_t column = 0; column < columns_; ++column)
        for (size_t lane = 0; lane < panel_width; lane += 4) {
          const range rows = rows_met_[place];
          const float* const sums = to.sums + tile_at(column, 0, 0) * tile_ + place * panel_width + lane;
          const size_t next_across = down_ * tile_, last_down = next_across - tile_;
          const auto with_corner = [&](group_lanes sum) {
            const range met = outputs_meeting(of_.shape.columns, place_of_column(column));
            for (size_t y = rows.begin + length(rows) / 8 * 8; y < rows.end; ++y)
              for (size_t x = met.begin + length(met) / 8 * 8; x < met.end; ++x)
                sum += load(deltas_at(strip, to, y) + (x - strip.outputs.columns.begin) * panel_width + lane) *
                       load(images_at(strip, y, place) + image_at(strip, x, column) + lane);
            return sum;
          };
          const auto sum_of = [&](size_t across) { return load(sums + across * next_across + last_down); };
          const auto sum_of_turns = [&](size_t across) {
            return sum_in_pairs([&](size_t row) {
              return load(sums + across * next_across + (row + rows.begin) % 8 * tile_);
            });
          };
          group_lanes sum = join_sums(part_.order, sum_of, sum_of_turns, with_corner);
          float* const total = to.totals + (column * window_ + place) * panel_width + lane;
          if (!strip.is_first) sum += load(total);
          std::memcpy(total, &sum, sizeof(sum));
        }
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  const layer_planes& of_;
  const gradient_part& part_;
  const range groups_;
  const size_t columns_, first_;                       // the number of the first one
  const size_t width_, window_, tile_;                 // columns and rows of a window, and floats of the rows' sums
  const range inputs_;
  const std::vector<pixel_strip> strips_;
  const size_t down_;                                  // parts of rows
  std::vector<range> rows_met_;                        // by each row of the window
  std::vector<arranged_pixels> images_;                // of each input channel, one behind the other
  std::vector<output_sums> outputs_;
  platform::call_floats memory_;
  std::vector<window_tap> taps_;
  range seen_{}, alike_{};                             // outputs that add anything, and all columns in whole blocks
};

}  // namespace

bool fills_lanes_with_groups(const convolution_shape& shape) {
  // Measured: eight channels and more fill the lanes on their own. (With so few, columns are never interleaved.)
  return std::max(shape.inputs, shape.outputs) < 8 &&
         pieces_of(shape.groups, panel_width) * shape.inputs * shape.outputs < 2 * shape.groups;
}

void gather_group_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result) {
  const std::vector<gradient_part> parts = plan_gradient(shape);
  const layer_planes of(shape, parts[0].order, images, deltas);              // which may know no steps
  const size_t sets = pieces_of(of.shape.groups, panel_width), height = static_cast<size_t>(of.shape.rows.window),
               outputs = of.shape.outputs,
               columns = of.shape.inputs * static_cast<size_t>(of.shape.columns.window);
  // Another thread is worth waking for as many products, of which an element that is arranged takes the time of four.
  constexpr size_t least_products = size_t{1} << 17;
  const size_t products = of.shape.groups * of.shape.images * of.shape.out_plane() *
                          (outputs * columns * height + 4 * (of.shape.inputs + outputs)),
               threads = std::min(thread_count_for(of.shape.threads), pieces_of(products, least_products));
  // Pieces arrange groups for themselves, which takes as long as a few weights.
  constexpr size_t arranging = 3, most_sums = 128;       // of weights, whose chains all have some
  size_t shares = outputs, cuts = columns, least = SIZE_MAX;
  for (size_t share = 1; share <= outputs; ++share)
    for (size_t cut = 1; cut <= columns; ++cut) {
      const size_t together = pieces_of(outputs, share), each = pieces_of(columns, cut),
                   inputs = pieces_of(each * of.shape.inputs, columns), sums = together * each * height,
                   time = rounds_of(sets * share * cut, threads) * (arranging * (together + inputs) + sums);
      if (time < least && (sums <= most_sums || (together == 1 && each == 1)))
        least = time, shares = share, cuts = cut;
    }
  parallel_apply(sets * parts.size() * shares * cuts, threads, [&](size_t i, size_t) {
    const size_t cut = i % cuts, share = i / cuts % shares, set = i / cuts / shares % sets;
    const gradient_part& part = parts[i / cuts / shares / sets];
    const range some = even_share(length(part.outputs), share, shares);
    if (length(some) == 0) return;
    group_sums sums(of, part, {part.outputs.begin + some.begin, part.outputs.begin + some.end},
                    {set * panel_width, std::min((set + 1) * panel_width, of.shape.groups)},
                    even_share(columns, cut, cuts));
    sums.add_up();
    sums.write(result);
  });
}

}  // namespace velt
