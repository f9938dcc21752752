// Output channels of each group, and all input channels: a row of deltas adds to the sums of all rows of the window
// while it is in the first cache.
#include "foundation/config.h"
#include "foundation/thread_scratch.h"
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

// Sets of the same channel of neighbouring groups.
channel_planes across_groups(channel_planes planes, size_t first, size_t channels) {
  planes.data += first * planes.plane, planes.set = planes.plane, planes.plane *= channels;
  return planes;
}

// Four neighbouring groups.
using group_lanes = float __attribute__((vector_size(16)));
group_lanes load(const float* from) { return group_lanes{from[0], from[1], from[2], from[3]}; }

// Some columns of the windows of output channels. They are numbered from one input channel to the next.
class group_sums {
 public:
  group_sums(const layer_planes& of, const gradient_part& part, range outputs, range groups, range columns)
      : of_(of), part_(part), outputs_(outputs), groups_(groups), columns_(length(columns)), first_(columns.begin),
        width_(static_cast<size_t>(of.shape.columns.window)), window_(static_cast<size_t>(of.shape.rows.window)),
        tile_(window_ * panel_width), inputs_{columns.begin / width_, ceil_div(columns.end, width_)},
        strips_(strips_of(of.shape, {0, of.shape.images}, part.order,
                          near_pixels / (length(outputs) + length(inputs_)))),
        down_(part.order == gradient_order::large ? down_parts : 1),
        sums_((columns_ * across_parts + 1) * down_ * tile_),
        images_(across_groups(of.images, inputs_.begin, of.shape.inputs), groups, panel_width,
                most_pixels(strips_, &pixel_strip::inputs, panel_width * length(inputs_)), length(inputs_)),
        deltas_(across_groups(of.deltas, outputs.begin, of.shape.outputs), groups, panel_width,
                most_pixels(strips_, &pixel_strip::outputs, panel_width), length(outputs)) {
    for (size_t place = 0; place < window_; ++place) rows_met_.push_back(outputs_meeting(of.shape.rows, place));
    memory_ = platform::allocate_floats(length(outputs) * (sums_ + columns_ * tile_) + images_.size() + deltas_.size());
    std::fill(sums_of(0), totals_of(0), 0.0f);
    images_.use(totals_of(length(outputs))), deltas_.use(totals_of(length(outputs)) + images_.size());
  }

  void add_up() {
    for (const pixel_strip& strip : strips_) {
      images_.take(strip.inputs), deltas_.take(strip.outputs);
      for (size_t pass = 0; pass < passes_of(part_.order); ++pass) {
        if (strip.pass != all_passes && strip.pass != pass) continue;
        list_taps(strip, pass);
        for (size_t i = 0; i < length(outputs_); ++i)
          for (size_t y = strip.outputs.rows.begin, end; y < strip.outputs.rows.end; y = end) {
            end = end_of_rows(strip, y);
            add_rows(strip, i, {y, end});
          }
      }
      if (!strip.ends_chains) continue;
      for (size_t i = 0; i < length(outputs_); ++i) {
        join(strip, i);
        if (&strip != &strips_.back()) std::fill_n(sums_of(i), sums_, 0.0f);
      }
    }
  }

  void write(float* result) const {
    const convolution_shape& shape = of_.shape;
    const size_t group = shape.outputs * shape.inputs * shape.taps();
    for (size_t i = 0; i < length(outputs_); ++i)
      for (size_t column = 0; column < columns_; ++column)
        for (size_t y = 0; y < window_; ++y) {
          const float* const sums = totals_of(i) + (column * window_ + y) * panel_width;
          const size_t kernel = (groups_.begin * shape.outputs + outputs_.begin + i) * shape.inputs + input_of(column);
          float* to = result + (kernel * window_ + y) * width_ + place_of_column(column);
          for (size_t g = 0; g < length(groups_); ++g, to += group) *to = sums[g];
        }
  }

 private:
  static constexpr size_t near_pixels = 4096;          // of 32 groups, in the second cache

  // Of an output, by its number here: tiles of the parts, and of the results.
  float* sums_of(size_t output) const { return memory_.get() + output * sums_; }
  float* totals_of(size_t output) const { return sums_of(length(outputs_)) + output * columns_ * tile_; }

  size_t input_of(size_t column) const { return (first_ + column) / width_; }
  size_t place_of_column(size_t column) const { return (first_ + column) % width_; }
  // The tile of sums, one for each row of the window.
  size_t tile_at(size_t column, size_t across, size_t down) const {
    return (column * across_parts + across) * down_ + down;
  }
  // The element under a column of an output's window, from the first one of the row on.
  size_t image_at(const pixel_strip& strip, size_t x, size_t column) const {
    return (input_at(of_.shape.columns, x, place_of_column(column)) - strip.inputs.columns.begin) * panel_width +
           static_cast<size_t>(images_.set(input_of(column) - inputs_.begin) - images_.set(0));
  }

  // For each output of a row, what its window's columns see and which sums they add to. What they see outside of the
  // image goes to a tile that nobody reads.
  void list_taps(const pixel_strip& strip, size_t pass) {
    const range outputs = strip.outputs.columns;
    if (!taps_.empty() && passes_of(part_.order) == 1) return;               // all strips have the same columns
    const bool are_apart = part_.order == gradient_order::blocks;
    taps_.resize(length(outputs) * columns_);
    range seen{outputs.end, outputs.begin}, alike = outputs;
    for (size_t column = 0; column < columns_; ++column) {
      const range met = outputs_meeting(of_.shape.columns, place_of_column(column)),
                  in_turn = part_.in_turn(length(met), pass);
      const size_t first = image_at(strip, met.begin, column),
                   step = static_cast<size_t>(of_.shape.columns.step) * panel_width,
                   left_over = pass == 0 ? part_.in_blocks(length(met)) : length(met);
      for (size_t x = 0; x < length(outputs); ++x) {
        const size_t at = outputs.begin + x - met.begin;
        const bool is_in_turn = at >= in_turn.begin && at < in_turn.end,
                   is_there = is_in_turn || (at >= left_over && at < length(met));
        const size_t part = is_in_turn ? at % 8 : are_apart ? rest + at - left_over : rest;
        if (is_there) seen = {std::min(seen.begin, outputs.begin + x), std::max(seen.end, outputs.begin + x + 1)};
        taps_[x * columns_ + column] = {
            static_cast<int32_t>(is_there ? first + at * step : 0),
            static_cast<int32_t>((is_there ? tile_at(column, part, 0) : tile_at(columns_, 0, 0)) * tile_)};
      }
      alike = {std::max(alike.begin, met.begin + in_turn.begin), std::min(alike.end, met.begin + in_turn.end)};
    }
    if (seen.begin >= seen.end) seen = {outputs.begin, outputs.begin};
    if (alike.begin >= alike.end) alike = {seen.begin, seen.begin};
    seen_ = {seen.begin - outputs.begin, seen.end - outputs.begin};
    alike_ = {alike.begin - outputs.begin, alike.end - outputs.begin};
  }

  // Which part of the sums a row adds to, in those of a row of the window; `down_parts` where they don't meet. Rows are
  // numbered from the top of the image there, so that they are the same for most rows of the window.
  size_t part_at(size_t y, size_t place) const {
    const range met = rows_met_[place];
    if (y < met.begin || y >= met.end) return down_parts;
    return part_.order == gradient_order::large && y - met.begin < length(met) / 8 * 8 ? y % 8 : down_ - 1;
  }

  const float* deltas_at(const pixel_strip& strip, size_t output, size_t y) const {
    return deltas_.set(output) + (y - strip.outputs.rows.begin) * strip.outputs.row_step() * panel_width;
  }
  const float* images_at(const pixel_strip& strip, size_t y, size_t place) const {
    const size_t row = input_at(of_.shape.rows, y, place);
    return images_.set(0) + (row - strip.inputs.rows.begin) * strip.inputs.row_step() * panel_width;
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

  void add_rows(const pixel_strip& strip, size_t output, range rows) const {
    const size_t y = rows.begin;
    for (size_t place = 0, end; place < window_; place = end) {
      const size_t part = part_at(y, place);
      for (end = place + 1; end < window_ && part_at(y, end) == part;) ++end;
      if (part == down_parts) continue;
      const auto add = [&](range outputs, size_t count, size_t next_delta, size_t next_image) {
        kernels_.add_windows(
            {.deltas = deltas_at(strip, output, y) + outputs.begin * panel_width,
             .images = images_at(strip, y, place),
             .sums = sums_of(output) + part * tile_ + place * panel_width,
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
  void join(const pixel_strip& strip, size_t output) const {
    const float* const all_sums = sums_of(output);
    float* const all_totals = totals_of(output);
    const size_t next_across = down_ * tile_, last_down = next_across - tile_;
    for (size_t column = 0; column < columns_; ++column)
      for (size_t i = 0; i < tile_; i += 4) {
        const size_t place = i / panel_width, lane = i % panel_width;
        const range rows = rows_met_[place];
        const float* const sums = all_sums + column * across_parts * next_across + i;
        const auto with_corner = [&](group_lanes sum) {
          const range met = outputs_meeting(of_.shape.columns, place_of_column(column));
          for (size_t y = rows.begin + length(rows) / 8 * 8; y < rows.end; ++y)
            for (size_t x = met.begin + length(met) / 8 * 8; x < met.end; ++x)
              sum += load(deltas_at(strip, output, y) + (x - strip.outputs.columns.begin) * panel_width + lane) *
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
        float* const total = all_totals + column * tile_ + i;
        if (!strip.is_first) sum += load(total);
        std::memcpy(total, &sum, sizeof(sum));
      }
  }

  const pixel_kernels& kernels_ = for_this_processor(pixel_table);
  const layer_planes& of_;
  const gradient_part& part_;
  const range outputs_, groups_;
  const size_t columns_, first_;                       // the number of the first one
  const size_t width_, window_, tile_;                 // columns and rows of a window, and floats of the rows' sums
  const range inputs_;
  const std::vector<pixel_strip> strips_;
  const size_t down_, sums_;                           // parts of rows; floats of all parts
  std::vector<range> rows_met_;                        // by each row of the window
  arranged_pixels images_, deltas_;
  platform::float_buffer memory_;
  std::vector<window_tap> taps_;
  range seen_{}, alike_{};                             // outputs that add anything, and all columns in whole blocks
};

}  // namespace

bool fills_lanes_with_groups(const convolution_shape& shape) {
  // Measured: eight channels and more fill the lanes on their own. (With so few, columns are never interleaved.)
  return std::max(shape.inputs, shape.outputs) < 8 &&
         ceil_div(shape.groups, panel_width) * shape.inputs * shape.outputs < 2 * shape.groups;
}

void gather_group_gradient(const convolution_shape& shape, const float* images, const float* deltas, float* result) {
  const std::vector<gradient_part> parts = plan_gradient(shape);
  const layer_planes of(shape, parts[0].order, images, deltas);              // which may know no steps
  const size_t sets = ceil_div(of.shape.groups, panel_width), height = static_cast<size_t>(of.shape.rows.window),
               outputs = of.shape.outputs,
               columns = of.shape.inputs * static_cast<size_t>(of.shape.columns.window);
  // Another thread is worth waking for as many products, of which an element that is arranged takes the time of four.
  constexpr size_t least_products = size_t{1} << 17;
  const size_t products = of.shape.groups * of.shape.images * of.shape.out_plane() *
                          (outputs * columns * height + 4 * (of.shape.inputs + outputs)),
               threads = std::min(thread_count_for(of.shape.threads), ceil_div(products, least_products));
  // Pieces arrange groups for themselves, which takes as long as a few weights.
  constexpr size_t arranging = 3, max_sums = 128;       // of weights, whose chains all have some
  size_t shares = outputs, cuts = columns, least = SIZE_MAX;
  for (size_t share = 1; share <= outputs; ++share)
    for (size_t cut = 1; cut <= columns; ++cut) {
      const size_t together = ceil_div(outputs, share), each = ceil_div(columns, cut),
                   inputs = ceil_div(each * of.shape.inputs, columns), sums = together * each * height,
                   time = time_of_chunks(sets * share * cut, threads) * (arranging * (together + inputs) + sums);
      if (time < least && (sums <= max_sums || (together == 1 && each == 1)))
        least = time, shares = share, cuts = cut;
    }
  parallel_apply(sets * parts.size() * shares * cuts, threads, [&](size_t i, size_t) {
    const size_t cut = i % cuts, share = i / cuts % shares, set = i / cuts / shares % sets;
    const gradient_part& part = parts[i / cuts / shares / sets];
    const range some = even_chunk(length(part.outputs), share, shares);
    if (length(some) == 0) return;
    group_sums sums(of, part, {part.outputs.begin + some.begin, part.outputs.begin + some.end},
                    {set * panel_width, std::min((set + 1) * panel_width, of.shape.groups)},
                    even_chunk(columns, cut, cuts));
    sums.add_up();
    sums.write(result);
  });
}

}  // namespace velt
