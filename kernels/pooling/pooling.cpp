#include "kernels/pooling/pooling.h"

#include "foundation/element.h"
#include "foundation/thread_memory.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

constexpr bool has_pads(const window_axis& axis) { return axis.before != 0 || padding_after(axis) != 0; }
constexpr bool has_narrow_pads(const window_axis& axis) {
  return axis.before < axis.window && padding_after(axis) < axis.window;
}

size_t types_index(VELTDataType from, VELTDataType to) {
  if (from == VELTDataTypeFloat32) return 0;
  if (from == VELTDataTypeBFloat16) return 3;
  return to == VELTDataTypeFloat16 ? 1 : 2;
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

// Calls f(first, the axis from there on) for the outputs from `first` to `end`, as many at a time as `tile` has.
template <class F> void each_tile(const window_axis& axis, const window_axis& tile, int64_t first, int64_t end, F&& f) {
  for (; first < end; first += tile.out) f(first, cut(axis, first, std::min(tile.out, end - first)));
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

}  // namespace

void find_largest_taps(VELTDataType type, const pool_taps& line) {
  for_this_processor(pool_kernels_of).types[types_index(type, VELTDataTypeFloat32)].find_taps(line);
}

pool_planes::pool_planes(const pooling& pool, VELTDataType from, VELTDataType to, pool_strides in, pool_strides out)
    : pool_(pool), from_(from), to_(to), in_(in), out_(out),
      functions_(for_this_processor(pool_kernels_of).types[types_index(from, to)]),
      kernels_(functions_.of[static_cast<size_t>(pool.function)]),
      is_flat_(pool.depth.window * pool.depth.in * pool.depth.out == 1 && pool.depth.before == 0), way_(choose()) {
  if (is_flat_) in_.depth = in.image, out_.depth = out.image;
  if (way_ == way::laid_out && !lay_out()) way_ = way::one_by_one;
  if (pool.function != pool_function::average) return;
  const bool counts_inside = pool.divisor == pool_divisor::inside || pool.divisor == pool_divisor::inside_or_one;
  if (way_ == way::in_order) {
    row_scales_.assign(static_cast<size_t>(pool.rows.out),
                       1.0f / static_cast<float>(pool.rows.window * pool.columns.window));
  } else if (way_ == way::by_lines || (counts_inside && way_ != way::whole_plane)) {
    column_scales_ = count_along(pool.columns, pool.divisor, way_ == way::by_lines);
    row_scales_ = count_along(pool.rows, pool.divisor, way_ == way::by_lines);
    depth_scales_ = count_along(pool.depth, pool.divisor, way_ == way::by_lines);
  } else if (pool.divisor != pool_divisor::none) {
    factor_ = 1.0f / static_cast<float>(pool.depth.window * pool.rows.window * pool.columns.window);
  }
}

pool_planes::way pool_planes::choose() const {
  const window_axis &rows = pool_.rows, &columns = pool_.columns;
  const bool row = rows.window == 1 && rows.step == 1 && rows.in == 1 && rows.out == 1 && rows.before == 0;
  const bool square = rows.window == columns.window && rows.step == columns.step;
  if (!is_flat_ || in_.column != 1 || out_.column != 1 || columns.dilation != 1 || rows.dilation != 1)
    return way::laid_out;
  if (pool_.function == pool_function::average && rows.out == 1 && columns.out == 1 && rows.window == rows.in &&
      columns.window <= columns.in && !has_pads(rows) && !has_pads(columns))
    return way::whole_plane;
  const bool is_small = (row || square) && columns.window >= 2 && columns.window <= 4 && columns.step <= 2 &&
                        has_narrow_pads(rows) && has_narrow_pads(columns);
  const bool is_narrow = columns.out < 8 && pool_.function != pool_function::maximum;
  if (!is_small) return way::laid_out;
  if (!is_narrow) return way::by_lines;
  const bool has_one_factor = pool_.function == pool_function::average && pool_.divisor == pool_divisor::window;
  return has_one_factor && pool_.order == pool_order::lines && columns.step == 2 ? way::in_order : way::laid_out;
}

void pool_planes::run(const void* in, void* out, size_t images, range rows) const {
  const auto* from = static_cast<const std::byte*>(in);
  auto* to = static_cast<std::byte*>(out);
  if (way_ == way::laid_out && is_flat_) {               // images as the planes of one
    const auto n = static_cast<int64_t>(images);
    return pool_laid_out(from, to, {.in = n, .out = n}, rows);
  }
  if (way_ == way::by_lines || way_ == way::in_order) return pool_by_lines(from, to, images, rows);
  for (; images > 0; --images) {
    if (way_ == way::whole_plane) average_plane(from, to);
    else if (way_ == way::laid_out) pool_laid_out(from, to, pool_.depth, rows);
    else pool_one_by_one(from, to, rows);
    from += in_.image * static_cast<ptrdiff_t>(element_bytes(from_));
    to += out_.image * static_cast<ptrdiff_t>(element_bytes(to_));
  }
}

void pool_planes::pool_by_lines(const std::byte* in, std::byte* out, size_t images, range part) const {
  const auto first = static_cast<int64_t>(part.begin), end = static_cast<int64_t>(part.end);
  const window_axis rows = cut(pool_.rows, first, end - first);
  const bool wants_numbers = pool_.function == pool_function::maximum && pool_.leaves_out_nans;
  const pools_by_lines kernels = wants_numbers ? functions_.numbers_by_lines : kernels_.by_lines;
  const int64_t window = pool_.columns.window - 2;
  (way_ == way::in_order ? functions_.averages_in_order[window] : kernels[window][pool_.columns.step - 1])(
      {in, out + first * out_.line * static_cast<ptrdiff_t>(element_bytes(to_)), images, in_.image, out_.image,
       in_.line, out_.line, rows, pool_.columns, column_scales_.data(),
       row_scales_.data() + (row_scales_.empty() ? 0 : first)});
}

void pool_planes::average_plane(const std::byte* in, std::byte* out) const {
  const auto rows = static_cast<size_t>(pool_.rows.window), columns = static_cast<size_t>(pool_.columns.window);
  float sum = 0;
  if (in_.line == static_cast<ptrdiff_t>(columns)) {
    sum = functions_.sum(in, rows * columns);
  } else {
    for (size_t row = 0; row < rows; ++row)
      sum += functions_.sum(in + static_cast<ptrdiff_t>(row * element_bytes(from_)) * in_.line, columns);
  }
  sum *= factor_;
  if (to_ == VELTDataTypeFloat32) *reinterpret_cast<float*>(out) = sum;
  else *reinterpret_cast<half*>(out) = to_half(sum);
}

void pool_planes::pool_one_by_one(const std::byte* in, std::byte* out, range part) const {
  const auto first = static_cast<int64_t>(part.begin), end = static_cast<int64_t>(part.end);
  const window_axis rows = cut(pool_.rows, first, end - first);
  kernels_.one_by_one(in, in_, pool_.order, results(out, {pool_.depth, rows, pool_.columns}, 0, first, 0));
}

// Those of these axes, which begin at this place among all outputs.
pool_results pool_planes::results(std::byte* out, const pool_axes& axes, int64_t depth, int64_t row,
                                  int64_t column) const {
  const ptrdiff_t at = depth * out_.depth + row * out_.line + column * out_.column;
  pool_results made{out + at * static_cast<ptrdiff_t>(element_bytes(to_)), out_, axes, {factor_}};
  if (!column_scales_.empty()) {
    made.scale.columns = column_scales_.data() + column, made.scale.rows = row_scales_.data() + row;
    if (!is_flat_) made.scale.depth = depth_scales_.data() + depth;
  }
  return made;
}

// --- Windows that are laid out ---------------------------------------------------------------------------------------

void pool_planes::set_axes(pool_room& room, const pool_axes& axes) const {
  const auto set = [&](pool_room::axis& to, const window_axis& axis, bool is_line) {
    static_cast<window_axis&>(to) = pool_.function == pool_function::maximum ? axis_of_maxima(axis, is_line) : axis;
  };
  set(room.depth, axes.depth, false), set(room.rows, axes.rows, false), set(room.columns, axes.columns, true);
}

// Behind a line of sums there is room for what is written behind it.
void pool_planes::set_distances(pool_room& room) const {
  auto& [depth, rows, columns, data] = room;
  depth.distance = columns.places();
  rows.distance = depth.places() * depth.distance + (pool_.function == pool_function::maximum ? 0 : pool_block);
  depth.phase = rows.places() * rows.distance + pool_block;
  rows.phase = depth.phases() * depth.phase;
  columns.phase = rows.phases() * rows.phase;
}

// Looks for as many outputs as the nearest cache has memory for, unless their windows then reach much further than they
// do. False where there is no room for a single window.
bool pool_planes::lay_out() {
  auto& [depth, rows, columns, data] = room_;
  tile_ = {pool_.depth, pool_.rows, pool_.columns};
  if (is_flat_) tile_.depth.in = tile_.depth.out = 1 << 10;
  const auto real = [](int64_t x) { return static_cast<double>(x); };
  const auto surplus = [&](const window_axis* axis) {
    return axis->out == 1 ? most_floats : real(reach(*axis) - 1) / (real(axis->out) * real(axis->step));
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
  if (pool_.function != pool_function::maximum) list_sums();
  return true;
}

void pool_planes::list_sums() {
  const auto& [depth, rows, columns, data] = room_;
  const int64_t n = pool_.columns.out;
  // Sums of four elements side by side.
  sums_.in_pairs = depth.window * rows.window * rows.step == 1 && columns.window == 4 && columns.step == 4 && n >= 4 &&
                   (rows.in != 1 || n < 8);
  sums_.goes_down = rows.out > 1;
  sums_.divisors = columns.phases() * columns.phase + 3 * rows.distance;
  // Blocks that are far apart share nothing. Nor do those of windows with gaps, or whose sums are taken in pairs.
  const int64_t down = sums_.goes_down ? rows.step : 0, right = sums_.goes_down ? 0 : pool_block * columns.step;
  const bool share = down < rows.window && right < columns.window && rows.dilation * columns.dilation == 1 &&
                     !sums_.in_pairs;
  if (!share) sums_.apart = sums_.goes_down ? rows.distance : pool_block;
  const int64_t more = share ? 3 : 0, lines = rows.window + more * down, width = columns.window + more * right;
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

void pool_planes::pool_laid_out(const std::byte* in, std::byte* out, const window_axis& whole, range part) const {
  const pool_table& table = for_this_processor(pool_kernels_of);
  pool_room room = room_;
  room.data = thread_memory<room_memory>().data;
  const auto first = static_cast<int64_t>(part.begin), end = static_cast<int64_t>(part.end);
  each_tile(whole, tile_.depth, 0, whole.out, [&](int64_t z, const window_axis& depth) {
    each_tile(pool_.rows, tile_.rows, first, end, [&](int64_t y, const window_axis& rows) {
      each_tile(pool_.columns, tile_.columns, 0, pool_.columns.out, [&](int64_t x, const window_axis& columns) {
        const pool_results to = results(out, {depth, rows, columns}, z, y, x);
        set_axes(room, to.axes);
        if (pool_.function == pool_function::maximum) {            // which walk all that lies between lines
          set_distances(room);
          functions_.lay_out(room, in, in_, pool_.function);
          table.join_maxima(room, pool_.order);
        } else {
          functions_.lay_out(room, in, in_, pool_.function);
          table.join_sums[pool_.function == pool_function::l2](room, sums_, to.scale);
        }
        functions_.write(room, to);
      });
    });
  });
}

}  // namespace velt
