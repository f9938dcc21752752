#include "kernels/pooling/pooling.h"

#include "foundation/element.h"
#include "foundation/thread_scratch.h"

#include <algorithm>
#include <limits>

namespace velt {
namespace {

constexpr bool has_narrow_pads(const window_axis& axis) {
  return axis.before < axis.window && padding_after(axis) < axis.window;
}

// What sums are divided by along an axis, for each output, or what they are multiplied by instead. More is read behind
// the last one.
std::vector<float> count_along(const window_axis& axis, pool_divisor divisor, bool as_factors) {
  std::vector<float> counts(static_cast<size_t>(axis.out + pool_block), 1.0f);
  if (divisor == pool_divisor::none) return counts;
  for (size_t o = 0; o < static_cast<size_t>(axis.out); ++o) {
    const int64_t inside = taps_inside(axis, static_cast<int64_t>(o)).count;
    counts[o] = static_cast<float>(divisor == pool_divisor::window          ? axis.window
                                   : divisor == pool_divisor::inside_or_one ? std::max<int64_t>(1, inside)
                                                                            : inside);
    if (as_factors) counts[o] = 1.0f / counts[o];
  }
  return counts;
}

// The results from `first` on.
window_axis cut(window_axis axis, int64_t first, int64_t count) {
  axis.before -= first * axis.step;
  axis.out = count;
  return axis;
}

// Calls f(first, the axis from there on) for all outputs, as many at a time as `tile` has.
template <class F> void each_tile(const window_axis& axis, const window_axis& tile, F&& f) {
  for (int64_t first = 0; first < axis.out; first += tile.out)
    f(first, cut(axis, first, std::min(tile.out, axis.out - first)));
}

// Memory for a `pool_room`. Some more is read behind the last line.
constexpr double most_floats = 1 << 16, floats_in_cache = 1 << 14;
struct room_memory { float data[(1 << 16) + 8 * pool_block]; };

// Maxima are found for every place where windows have gaps or are much longer than their steps, and along lines that
// can't be parted at once.
window_axis axis_of_maxima(window_axis axis, bool is_line) {
  const bool is_parted_slowly = is_line && axis.step > 8 && axis.step <= axis.window;
  if (axis.dilation == 1 && axis.window <= 4 * axis.step && !is_parted_slowly) return axis;
  axis.out = (axis.out - 1) * axis.step + 1;
  axis.step = 1;
  return axis;
}

// Whether adding up what the windows see takes no longer than laying it out. That leaves out lines and planes between
// windows, but no elements of a line. A sum costs as much as 60 more elements. Lines that can't be parted at once take
// longer. Sums of four neighbours are never few: only where they are laid out, they keep an order of their own.
bool has_few_sums(const pooling& pool) {
  const window_axis &depth = pool.depth, &rows = pool.rows, &columns = pool.columns;
  const auto product = [](auto... n) { return (static_cast<double>(n) * ...); };
  const auto seen = [](const window_axis& axis, int64_t most_apart) {
    return std::min(axis.in, (axis.out - 1) * std::min(axis.step, most_apart) + axis.window);
  };
  const double sums = product(depth.out, rows.out, columns.out),
               elements = product(depth.window, rows.window, columns.window),
               laid_out = product(seen(depth, depth.window), seen(rows, rows.window), seen(columns, columns.step));
  return pool.function.adds && sums * (elements + 60) <= (columns.step > 8 ? 4.5 : 2.4) * laid_out;
}

}  // namespace

bool can_pool(VELTDataType from, VELTDataType to) {
  if (to == VELTDataTypeFloat16) return from == to;
  return to == VELTDataTypeFloat32 && pool_types::index(from) < pool_types::size;
}

void find_largest_taps(VELTDataType type, const pool_taps& line) {
  for_this_processor(pool_gradients_of).find_taps[pool_types::index(type)](line);
}

// The first way that takes a pool computes it. In the first two, sums have orders of their own: the choice shows in
// last bits, and so it can't follow the time that each would need.
constexpr pool_planes::way pool_planes::ways[way_count] = {
    {&pool_planes::plan_whole_plane, &pool_planes::pool_whole_plane, false},
    {&pool_planes::plan_lines, &pool_planes::pool_windows<&pool_functions::by_lines>, false},
    {&pool_planes::plan_planes, &pool_planes::pool_by_planes, true},
    {&pool_planes::lay_out, &pool_planes::pool_laid_out, true},
    {&pool_planes::plan_windows, &pool_planes::pool_windows<&pool_functions::one_by_one>, true},
};

pool_planes::pool_planes(const pooling& pool, VELTDataType from, VELTDataType to, pool_strides in, pool_strides out,
                         size_t first_way)
    : pool_(pool), from_(from), to_(to), in_(in), out_(out), table_(for_this_processor(pool_kernels_of)),
      functions_(table_.of[pool_types::index(from)]),
      is_flat_(pool.depth.window * pool.depth.in * pool.depth.out == 1 && pool.depth.before == 0),
      has_plain_lines_(is_flat_ && in.column == 1 && out.column == 1 && pool.rows.dilation == 1 &&
                       pool.columns.dilation == 1),
      way_(first_way) {
  if (!pool.function.divides) pool_.divisor = pool_divisor::none;
  if (is_flat_) in_.depth = in.image, out_.depth = out.image;
  while (!(this->*ways[way_].plan)()) ++way_;
}

void pool_planes::run(const void* in, void* out, size_t images, range rows) const {
  if (images == 0 || rows.begin >= rows.end) return;
  const auto first = static_cast<int64_t>(rows.begin), count = static_cast<int64_t>(rows.end) - first;
  (this->*ways[way_].run)({static_cast<const std::byte*>(in), static_cast<std::byte*>(out), images, first,
                           cut(pool_.rows, first, count)});
}

template <class F> void pool_planes::each_image(piece some, F&& f) const {
  for (; some.images > 0; --some.images) {
    f(some);
    some.in += in_.image * static_cast<ptrdiff_t>(element_bytes(from_));
    some.out += out_.image * static_cast<ptrdiff_t>(element_bytes(to_));
  }
}

// --- Whole planes ----------------------------------------------------------------------------------------------------

// Maxima are taken of elements that follow each other. Small ones may be reduced by lines, which shows in a NaN.
bool pool_planes::plan_whole_plane() {
  const window_axis &rows = pool_.rows, &columns = pool_.columns;
  const bool is_one_row = rows.window == 1 || in_.line == columns.window,
             is_long_maximum = pool_.order == pool_order::lines && is_one_row && rows.window * columns.window > 16;
  if (!has_plain_lines_ || !(pool_.function.adds ? !pool_.function.squares : is_long_maximum) || rows.out != 1 ||
      columns.out != 1 || rows.window != rows.in || columns.window > columns.in || rows.before != 0 ||
      columns.before != 0)
    return false;
  if (pool_.divisor != pool_divisor::none) factor_ = 1.0f / static_cast<float>(rows.window * columns.window);
  return true;
}

void pool_planes::pool_whole_plane(const piece& some) const {
  const auto rows = static_cast<size_t>(pool_.rows.window), columns = static_cast<size_t>(pool_.columns.window);
  each_image(some, [&](const piece& image) {
    float result = 0;
    if (!pool_.function.adds) {
      result = functions_.largest(image.in, rows * columns);
    } else if (in_.line == static_cast<ptrdiff_t>(columns)) {
      result = functions_.sum(image.in, rows * columns);
    } else {
      for (size_t row = 0; row < rows; ++row)
        result += functions_.sum(image.in + static_cast<ptrdiff_t>(row * element_bytes(from_)) * in_.line, columns);
    }
    result *= factor_;
    if (narrows()) *reinterpret_cast<half*>(image.out) = to_half(result);
    else *reinterpret_cast<float*>(image.out) = result;
  });
}

// --- Small windows, line by line -------------------------------------------------------------------------------------

bool pool_planes::plan_lines() {
  const window_axis &rows = pool_.rows, &columns = pool_.columns;
  const bool is_row = rows.window == 1 && rows.step == 1 && rows.in == 1 && rows.out == 1 && rows.before == 0,
             is_square = rows.window == columns.window && rows.step == columns.step;
  if (!has_plain_lines_ || rows.in * columns.in == 0 || (!is_row && !is_square) || columns.window < 2 ||
      columns.window > 4 || columns.step > 2 || !has_narrow_pads(rows) || !has_narrow_pads(columns) ||
      (pool_.function.squares && pool_.function.divides))
    return false;
  if (!pool_.function.adds) return true;
  if (columns.out >= 8) {
    if (!pool_.function.squares)
      column_scales_ = count_along(columns, pool_.divisor, true), row_scales_ = count_along(rows, pool_.divisor, true);
    return true;
  }
  return pool_.divisor == pool_divisor::window && pool_.order == pool_order::lines && columns.step == 2 &&
         plan_windows();
}

// --- Windows one by one ----------------------------------------------------------------------------------------------

bool pool_planes::plan_windows() {
  if (pool_.divisor == pool_divisor::none) return true;
  if (pool_.divisor == pool_divisor::window) {
    factor_ = 1.0f / static_cast<float>(pool_.depth.window * pool_.rows.window * pool_.columns.window);
    return true;
  }
  column_scales_ = count_along(pool_.columns, pool_.divisor, false);
  row_scales_ = count_along(pool_.rows, pool_.divisor, false);
  depth_scales_ = count_along(pool_.depth, pool_.divisor, false);
  return true;
}

template <auto kernel> void pool_planes::pool_windows(const piece& some) const {
  (functions_.*kernel)({some.in, in_, some.images, pool_.function, pool_.order, pool_.leaves_out_nans,
                        results(some.out, {pool_.depth, some.rows, pool_.columns}, 0, some.first, 0)});
}

// Those of these axes, which begin at this place among all outputs.
pool_results pool_planes::results(std::byte* out, const pool_axes& axes, int64_t depth, int64_t row,
                                  int64_t column) const {
  const ptrdiff_t at = depth * out_.depth + row * out_.line + column * out_.column;
  out += at * static_cast<ptrdiff_t>(element_bytes(to_));
  pool_results made{out, out_, axes, {.factor = factor_, .roots = pool_.function.squares}, narrows()};
  if (!column_scales_.empty()) {
    made.scale.columns = column_scales_.data() + column, made.scale.rows = row_scales_.data() + row;
    if (!is_flat_) made.scale.depth = depth_scales_.data() + depth;
  }
  return made;
}

// --- Maxima of volumes, by planes ------------------------------------------------------------------------------------

// Joined lines follow each other as a single one, in which some windows lie across their ends.
static int64_t places_of_line(const window_axis& columns) { return columns.out + (columns.window - 1) / columns.step; }

// False where windows begin in every line and plane: that is what laid out images are joined for.
bool pool_planes::plan_planes() {
  const auto& [depth, rows, columns] = tile_ = {pool_.depth, pool_.rows, pool_.columns};
  if (pool_.function.adds || pool_.order != pool_order::columns || is_flat_ || in_.column != 1 ||
      columns.dilation != 1 || (depth.step * rows.step == 1 && depth.out * rows.out > 1))
    return false;
  const auto real = [](int64_t x) { return static_cast<double>(x); };
  const double line = real(places_of_line(columns)) * real(columns.step);
  while (true) {
    const double seen = real(rows.out - 1) * real(rows.step) + real(window_span(rows)),
                 size = (real(depth.out) * real(rows.out) + 1) * line + seen * real(columns.in);
    if (size <= floats_in_cache) return true;
    int64_t& next = depth.out > 1 ? tile_.depth.out : tile_.rows.out;
    if (next == 1) return size <= most_floats;
    next = (next + 1) / 2;
  }
}

void pool_planes::pool_by_planes(const piece& some) const {
  each_image(some, [&](const piece& image) {
    each_tile(pool_.depth, tile_.depth, [&](int64_t z, const window_axis& depth) {
      each_tile(image.rows, tile_.rows, [&](int64_t y, const window_axis& rows) {
        join_planes(image.in, results(image.out, {depth, rows, pool_.columns}, z, image.first + y, 0));
      });
    });
  });
}

void pool_planes::join_planes(const std::byte* in, const pool_results& to) const {
  const auto& [depth, rows, columns] = to.axes;
  const int64_t places = places_of_line(columns), length = places * columns.step,
                width = std::min(columns.in, length - columns.before), top = std::max<int64_t>(0, -rows.before),
                end = std::min(rows.in, (rows.out - 1) * rows.step + window_span(rows) - rows.before),
                together = in_.line == columns.in ? end - top : 1;
  float *const joined = thread_scratch<room_memory>().data, *const plane = joined + depth.out * rows.out * length;
  if (width < length) std::fill(joined, plane, -std::numeric_limits<float>::infinity());
  const auto join_floats = table_.of[pool_types::index(VELTDataTypeFloat32)].join_lines;
  float* line = joined + columns.before;
  for (int64_t z = 0; z < depth.out; ++z) {
    const window_axis::taps deep = taps_inside(depth, z);
    for (int64_t y = top; y < end; y += together)
      functions_.join_lines(in + (deep.position * in_.depth + y * in_.line) *
                                     static_cast<ptrdiff_t>(element_bytes(from_)),
                            deep.count, depth.dilation * in_.depth, plane + (y - top) * columns.in,
                            together * columns.in);
    for (int64_t y = 0; y < rows.out && width > 0; ++y, line += length) {
      const window_axis::taps high = taps_inside(rows, y);
      join_floats(plane + (high.position - top) * columns.in, high.count, rows.dilation * columns.in, line, width);
    }
  }
  table_.join_columns(columns, joined, depth.out * rows.out * places);
  pool_room room{{depth}, {rows}, {columns}, joined};
  room.rows.distance = places, room.depth.distance = rows.out * places;
  table_.write(room, to);
}

// --- Windows that are laid out ---------------------------------------------------------------------------------------

void pool_planes::set_axes(pool_room& room, const pool_axes& axes) const {
  const auto set = [&](pool_room::axis& to, const window_axis& axis, bool is_line) {
    static_cast<window_axis&>(to) = pool_.function.adds ? axis : axis_of_maxima(axis, is_line);
  };
  set(room.depth, axes.depth, false), set(room.rows, axes.rows, false), set(room.columns, axes.columns, true);
}

// Behind a line of sums there is room for what is written behind it.
void pool_planes::set_distances(pool_room& room) const {
  auto& [depth, rows, columns, data] = room;
  depth.distance = columns.places();
  rows.distance = depth.places() * depth.distance + (pool_.function.adds ? pool_block : 0);
  depth.phase = rows.places() * rows.distance + pool_block;
  rows.phase = depth.phases() * depth.phase;
  columns.phase = rows.phases() * rows.phase;
}

// Looks for as many outputs as the nearest cache has memory for, unless their windows then reach much further than they
// do. False where there is no room for a single window, or no need for any.
bool pool_planes::lay_out() {
  if (has_few_sums(pool_)) return false;
  auto& [depth, rows, columns, data] = room_;
  tile_ = {pool_.depth, pool_.rows, pool_.columns};
  if (is_flat_) tile_.depth.in = tile_.depth.out = 1 << 10;
  const auto real = [](int64_t x) { return static_cast<double>(x); };
  const auto surplus = [&](const window_axis* axis) {
    return axis->out == 1 ? most_floats : real(window_span(*axis) - 1) / (real(axis->out) * real(axis->step));
  };
  while (true) {
    set_axes(room_, tile_);
    const double line = real(depth.places()) * real(columns.places()) + pool_block,
                 lines = real(rows.places()) + (rows.out > 1 ? 4 : 1),
                 size = real(depth.phases()) * real(rows.phases()) * real(columns.phases()) * lines * line;
    window_axis* const next = std::ranges::min({&tile_.depth, &tile_.rows, &tile_.columns}, {}, surplus);
    if (size <= floats_in_cache || (size <= most_floats && surplus(next) > 0.25)) break;
    if (next->out == 1) return false;
    next->out = (next->out + 1) / 2;
  }
  set_distances(room_);
  if (pool_.function.adds) list_sums();
  return plan_windows();
}

void pool_planes::list_sums() {
  const auto& [depth, rows, columns, data] = room_;
  const int64_t n = pool_.columns.out;
  // Sums of four elements side by side.
  sums_.in_pairs = depth.window * rows.window * rows.step == 1 && columns.window == 4 && columns.step == 4 && n >= 4 &&
                   (rows.in != 1 || n < 8);
  sums_.goes_down = rows.out > 1;
  sums_.divisors = columns.phases() * columns.phase;     // where there is room for another line
  // Blocks that are far apart share nothing. Nor do those of windows with gaps, or whose sums are taken in pairs.
  const int64_t down = sums_.goes_down ? rows.step : 0, right = sums_.goes_down ? 0 : pool_block * columns.step;
  const bool share = down < rows.window && right < columns.window && rows.dilation * columns.dilation == 1 &&
                     !sums_.in_pairs;
  if (!share) sums_.apart = sums_.goes_down ? rows.distance : pool_block;
  const int64_t more = share ? 3 : 0, lines = rows.window + more * down, width = columns.window + more * right;
  // Growing bit by bit would take as long as a small pool.
  sums_.places.reserve(static_cast<size_t>(lines * width * depth.window));
  if (share) sums_.runs.reserve(8);
  const auto add = [&](int64_t y, int64_t x) {
    const int64_t i = down ? y : x, window = (down ? rows : columns).window, apart = down + right;
    const auto first = static_cast<uint8_t>(i >= window ? (i - window) / apart + 1 : 0),
               end = static_cast<uint8_t>(std::min<int64_t>(4, i / apart + 1));
    if (share && (sums_.runs.empty() || sums_.runs.back().first != first || sums_.runs.back().end != end))
      sums_.runs.push_back({0, first, end});
    if (share) sums_.runs.back().count += static_cast<int32_t>(depth.window);
    for (int64_t z = 0; z < depth.window; ++z)
      sums_.places.push_back(static_cast<int32_t>(depth.place(z * depth.dilation) + rows.place(y * rows.dilation) +
                                                  columns.place(x * columns.dilation)));
  };
  if (pool_.order == pool_order::lines)
    for (int64_t y = 0; y < lines; ++y)
      for (int64_t x = 0; x < width; ++x) add(y, x);
  else
    for (int64_t x = 0; x < width; ++x)
      for (int64_t y = 0; y < lines; ++y) add(y, x);
}

void pool_planes::pool_laid_out(const piece& some) const {
  const auto images = static_cast<int64_t>(some.images);
  if (is_flat_) return pool_tiles(some, {.in = images, .out = images});            // images as the planes of one
  each_image(some, [&](const piece& image) { pool_tiles(image, pool_.depth); });
}

void pool_planes::pool_tiles(const piece& image, const window_axis& whole) const {
  pool_room room = room_;
  room.data = thread_scratch<room_memory>().data;
  each_tile(whole, tile_.depth, [&](int64_t z, const window_axis& depth) {
    each_tile(image.rows, tile_.rows, [&](int64_t y, const window_axis& rows) {
      each_tile(pool_.columns, tile_.columns, [&](int64_t x, const window_axis& columns) {
        const pool_results to = results(image.out, {depth, rows, columns}, z, image.first + y, x);
        set_axes(room, to.axes);
        if (!pool_.function.adds) set_distances(room);                       // all between lines is walked
        functions_.lay_out(room, image.in, in_, pool_.function);
        if (pool_.function.adds) table_.join_sums(room, sums_, to.scale);
        else table_.join_maxima(room, pool_.order);
        table_.write(room, to);
      });
    });
  });
}

}  // namespace velt
