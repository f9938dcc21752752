#include "kernels/pooling/pooling.h"

#include "foundation/element.h"
#include "kernels/gemm/matrix.h"

#include <algorithm>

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

// What the elements of a window along an axis count for, of which `inside` lie inside the input.
float counted(const window_axis& axis, int64_t inside, pool_divisor divisor) {
  switch (divisor) {
    case pool_divisor::window: return static_cast<float>(axis.window);
    case pool_divisor::inside: return static_cast<float>(inside);
    case pool_divisor::inside_or_one: return static_cast<float>(std::max<int64_t>(1, inside));
    default: return 1;
  }
}

// The same for each output, or what sums are multiplied by instead.
std::vector<float> count_along(const window_axis& axis, pool_divisor divisor, bool as_factors) {
  std::vector<float> counts(static_cast<size_t>(axis.out));
  for (size_t o = 0; o < counts.size(); ++o) {
    counts[o] = counted(axis, taps_inside(axis, static_cast<int64_t>(o)).count, divisor);
    if (as_factors) counts[o] = 1.0f / counts[o];
  }
  return counts;
}

// What windows of a band of outputs reach stays in the cache.
struct maxima_memory { float room[1 << 16]; };
constexpr int64_t most_places = sizeof(maxima_memory) / sizeof(float);
constexpr int64_t block_width = 16, block_room = 4 * block_width;        // which is read behind the last elements

// The results from `first` on.
window_axis cut(window_axis axis, int64_t first, int64_t count) {
  axis.before -= first * axis.step;
  axis.out = count;
  return axis;
}

// Calls f(first, the axis from there on) for the outputs from `first` to `end`, as many at a time as `tile` has.
template <class F> void each_tile(const window_axis& axis, int64_t tile, int64_t first, int64_t end, F&& f) {
  for (; first < end; first += tile) f(first, cut(axis, first, std::min(tile, end - first)));
}

// Lines are cut where that keeps what windows see in the nearest cache, and these reach little further than their
// outputs.
int64_t maxima_width(const pooling& pool) {
  const int64_t lines = reach(pool.depth) * reach(pool.rows);
  return std::max(4096 / lines, 4 * reach(pool.columns)) / pool.columns.step + 1;
}

}  // namespace

void find_largest_taps(VELTDataType type, const pool_taps& line) {
  for_this_processor(pool_kernels_of).types[types_index(type, VELTDataTypeFloat32)].find_taps(line);
}

pool_planes::pool_planes(const pooling& pool, VELTDataType from, VELTDataType to, pool_strides in, pool_strides out)
    : pool_(pool), from_(from), to_(to), in_(in), out_(out),
      functions_(&for_this_processor(pool_kernels_of).types[types_index(from, to)]), method_(choose()) {
  if (method_ == method::joined_taps) {
    if (find_tile()) list_taps();
    else method_ = method::scan;
  }
  if (method_ == method::scan)
    for (int64_t row = 0; row < pool.rows.out; ++row) row_taps_.push_back(taps_inside(pool.rows, row));
  if (pool.function != pool_function::average) return;
  if (method_ == method::by_lines) {
    column_factors_ = count_along(pool.columns, pool.divisor, true);
    row_factors_ = count_along(pool.rows, pool.divisor, true);
  } else if (method_ != method::whole_plane && divisor_when_scanned() != pool_divisor::none) {
    column_divisors_ = count_along(pool.columns, divisor_when_scanned(), false);
    row_divisors_ = count_along(pool.rows, divisor_when_scanned(), false);
    depth_divisors_ = count_along(pool.depth, divisor_when_scanned(), false);
  }
}

// A whole window is one factor for all.
pool_divisor pool_planes::divisor_when_scanned() const {
  return pool_.divisor == pool_divisor::window ? pool_divisor::none : pool_.divisor;
}

// At least for one line of windows.
bool pool_planes::has_room_for_maxima() const {
  const window_axis &depth = pool_.depth, &rows = pool_.rows, &columns = pool_.columns;
  return std::max({reach(depth), reach(rows), reach(columns), columns.step}) <= most_places &&
         maxima_room(cut(depth, 0, 1), cut(rows, 0, 1),
                     cut(columns, 0, std::min(columns.out, maxima_width(pool_)))) <= most_places;
}

// Which shapes are reduced line by line shows in the last bits of their sums.
pool_planes::method pool_planes::choose() const {
  const window_axis &rows = pool_.rows, &columns = pool_.columns, &depth = pool_.depth;
  const bool is_flat = depth.window * depth.in * depth.out == 1 && depth.before == 0;
  const bool plain = in_.column == 1 && out_.column == 1 && columns.dilation == 1 && rows.dilation == 1 && is_flat;
  const bool row = rows.window == 1 && rows.step == 1 && rows.in == 1 && rows.out == 1 && rows.before == 0;
  const bool square = rows.window == columns.window && rows.step == columns.step;
  if (plain && pool_.function == pool_function::average && rows.out == 1 && columns.out == 1 &&
      rows.window == rows.in && columns.window <= columns.in && !has_pads(rows) && !has_pads(columns))
    return method::whole_plane;
  if (plain && (row || square) && columns.window >= 2 && columns.window <= 4 && columns.step <= 2 &&
      has_narrow_pads(rows) && has_narrow_pads(columns))
    return columns.out >= narrow_columns || pool_.function == pool_function::maximum ? method::by_lines
                                                                                     : method::narrow;
  const bool are_apart = depth.step >= reach(depth) && rows.step >= reach(rows) && columns.step >= reach(columns);
  const bool is_large = is_flat ? rows.window * columns.window > 4 : !are_apart;
  if (pool_.function == pool_function::maximum && in_.column == 1 && is_large && has_room_for_maxima())
    return method::joined_maxima;
  // Where windows share nothing and vectors can read them where they lie, laying out costs more than it saves, but for
  // windows of a single line, one below the other.
  if (are_apart && columns.step <= 2 && in_.column == 1 && depth.step * rows.step > 1) return method::scan;
  // Nor does it pay to list all elements of large windows for a few results.
  const double elements = static_cast<double>(depth.window) * static_cast<double>(rows.window * columns.window);
  return elements > 1024 + static_cast<double>(rows.out * columns.out) ? method::scan : method::joined_taps;
}

// Whole blocks are written faster.
static int64_t line_in_room(const window_axis& columns) {
  return (places_of(columns) + block_width - 1) / block_width * block_width;
}

// Looks for as many outputs as a thread has memory for; false where the windows are too large.
bool pool_planes::find_tile() {
  auto& [depth, rows, columns] = tile_;
  depth = pool_.depth, rows = pool_.rows, columns = pool_.columns;
  goes_down_ = rows.out >= 4 || columns.out <= block_width;
  const auto halve = [](window_axis& axis, int64_t multiple) {
    axis.out = ((axis.out + 1) / 2 + multiple - 1) / multiple * multiple;
  };
  const int64_t lines = goes_down_ ? 4 : 1;
  rows.out = (rows.out + lines - 1) / lines * lines;
  while (true) {
    double room = static_cast<double>(line_in_room(columns)) * static_cast<double>(phases_of(columns));
    for (const window_axis* axis : {&depth, &rows})
      room *= static_cast<double>(phases_of(*axis)) * static_cast<double>(places_of(*axis));
    if (room + static_cast<double>(phases_of(columns)) * block_room <= most_places) return true;
    if (columns.out / 8 > std::max(rows.out, depth.out)) halve(columns, 1);
    else if (rows.out > std::max(depth.out, lines)) halve(rows, lines);
    else if (depth.out > 1) halve(depth, 1);
    else return false;
  }
}

pool_windows::room_distances pool_planes::distances() const {
  const auto& [depth, rows, columns] = tile_;
  pool_windows::room_distances d;
  d.line = line_in_room(columns), d.row_phase = places_of(rows) * d.line;
  d.plane = phases_of(rows) * d.row_phase, d.depth_phase = places_of(depth) * d.plane;
  d.column_phase = phases_of(depth) * d.depth_phase + block_room;
  return d;
}

namespace {

// Where an element of a window lies in the room, and which of the four blocks see it.
struct seen_tap { int64_t place, first, end; };

// Those of an axis along which these blocks are `apart` places from each other, seen by any of them.
std::vector<seen_tap> taps_along(const window_axis& axis, int64_t distance, int64_t phase, int64_t apart,
                                 range blocks) {
  const auto first = static_cast<int64_t>(blocks.begin), end = static_cast<int64_t>(blocks.end);
  std::vector<seen_tap> taps(static_cast<size_t>(axis.window + (end - first - 1) * apart));
  for (int64_t i = 0; i < static_cast<int64_t>(taps.size()); ++i) {
    const int64_t at = i * axis.dilation + first * apart;
    taps[static_cast<size_t>(i)] = {at % axis.step * phase + at / axis.step * distance,
                                    first + (apart && i >= axis.window ? (i - axis.window) / apart + 1 : 0),
                                    apart ? std::min(end, first + i / apart + 1) : end};
  }
  return taps;
}

}  // namespace

void pool_planes::list_taps() {
  const pool_windows::room_distances d = distances();
  const auto add = [&](const seen_tap& z, const seen_tap& y, const seen_tap& x) {
    const auto first = static_cast<uint8_t>(std::max(y.first, x.first)),
               end = static_cast<uint8_t>(std::min(y.end, x.end));
    if (first >= end) return;
    if (runs_.empty() || runs_.back().first != first || runs_.back().end != end) runs_.push_back({0, first, end});
    ++runs_.back().count;
    taps_.push_back(static_cast<int32_t>(z.place + y.place + x.place));
  };
  const int64_t down = goes_down_ ? pool_.rows.step : 0, right = goes_down_ ? 0 : block_width * pool_.columns.step;
  // Blocks that are far apart share nothing. Nor do those of windows with gaps, or whose sums are taken in pairs.
  const bool share = down < pool_.rows.window && right < pool_.columns.window && !takes_pairs() &&
                     pool_.rows.dilation == 1 && pool_.columns.dilation == 1;
  const size_t together = share ? 4 : 1;
  for (size_t block = 0; block < 4; block += together) {
    const range blocks{block, block + together};
    const auto depth = taps_along(pool_.depth, d.plane, d.depth_phase, 0, blocks),
               rows = taps_along(pool_.rows, d.line, d.row_phase, down, blocks),
               columns = taps_along(pool_.columns, 1, d.column_phase, right, blocks);
    if (pool_.order == pool_order::lines) {
      for (const seen_tap& y : rows)
        for (const seen_tap& x : columns)
          for (const seen_tap& z : depth) add(z, y, x);
    } else {
      for (const seen_tap& x : columns)
        for (const seen_tap& y : rows)
          for (const seen_tap& z : depth) add(z, y, x);
    }
  }
}

void pool_planes::join_taps(const std::byte* in, std::byte* out, range part) const {
  const pool_windows::room_distances d = distances();
  const auto from = [](const std::vector<float>& divisors, int64_t first) {
    return divisors.empty() ? nullptr : divisors.data() + first;
  };
  const auto first = static_cast<int64_t>(part.begin), end = static_cast<int64_t>(part.end);
  each_tile(pool_.depth, tile_[0].out, 0, pool_.depth.out, [&](int64_t z, const window_axis& depth) {
    each_tile(pool_.rows, tile_[1].out, first, end, [&](int64_t y, const window_axis& rows) {
      each_tile(pool_.columns, tile_[2].out, 0, pool_.columns.out, [&](int64_t x, const window_axis& columns) {
        const ptrdiff_t at = z * out_.depth + y * out_.line + x * out_.column;
        functions_->of[static_cast<size_t>(pool_.function)].join_taps(
            {.in = in,
             .out = out + at * static_cast<ptrdiff_t>(element_bytes(to_)),
             .in_strides = in_,
             .out_strides = out_,
             .depth = depth,
             .rows = rows,
             .columns = columns,
             .runs = runs_,
             .taps = taps_.data(),
             .distances = d,
             .factor = whole_window_factor(),
             .depth_divisors = from(depth_divisors_, z),
             .row_divisors = from(row_divisors_, y),
             .column_divisors = from(column_divisors_, x),
             .in_pairs = takes_pairs(),
             .goes_down = goes_down_,
             .room = thread_memory<maxima_memory>().room});
      });
    });
  });
}

void pool_planes::run(const void* in, void* out, range part) const {
  const auto* const from = static_cast<const std::byte*>(in);
  auto* const to = static_cast<std::byte*>(out);
  if (method_ == method::whole_plane) return average_plane(from, to);
  if (method_ == method::joined_taps) return join_taps(from, to, part);
  if (method_ == method::joined_maxima) return find_maxima(from, to, part);
  const auto first = static_cast<int64_t>(part.begin), end = static_cast<int64_t>(part.end);
  if (method_ == method::by_lines) {
    const pool_kernels& kernels = functions_->of[static_cast<size_t>(pool_.function)];
    const window_axis rows = cut(pool_.rows, first, end - first);
    return kernels.by_lines[pool_.columns.window - 2][pool_.columns.step - 1](
        {in, to + first * out_.line * static_cast<ptrdiff_t>(element_bytes(to_)), in_.line, out_.line, rows,
         pool_.columns, column_factors_.data(), row_factors_.data() + (row_factors_.empty() ? 0 : first)});
  }
  if (method_ == method::narrow) {
    const pool_kernels& kernels = functions_->of[static_cast<size_t>(pool_.function)];
    const window_axis rows = cut(pool_.rows, first, end - first);
    const bool has_divisors = !column_divisors_.empty();
    return kernels.narrow[pool_.columns.window - 2][pool_.columns.step - 1](
        {in, to + first * out_.line * static_cast<ptrdiff_t>(element_bytes(to_)), in_.line, out_.line, rows,
         pool_.columns, has_divisors ? column_divisors_.data() : nullptr,
         has_divisors ? row_divisors_.data() + first : nullptr, whole_window_factor(), pool_.order});
  }
  for (int64_t depth = 0; depth < pool_.depth.out; ++depth)
    for (int64_t row = first; row < end; ++row) scan_line(depth, row, from, to);
}

// Sums of four elements side by side.
bool pool_planes::takes_pairs() const {
  const window_axis &rows = pool_.rows, &columns = pool_.columns;
  return pool_.function != pool_function::maximum && pool_.depth.window * rows.window * rows.step == 1 &&
         columns.window == 4 && columns.step == 4 && columns.out >= 4 && (rows.in != 1 || columns.out < 8);
}

float pool_planes::whole_window_factor() const {
  return pool_.divisor == pool_divisor::window
             ? 1.0f / static_cast<float>(pool_.depth.window * pool_.rows.window * pool_.columns.window)
             : 1.0f;
}

void pool_planes::scan_line(int64_t depth, int64_t row, const std::byte* in, std::byte* out) const {
  const window_axis &rows = pool_.rows, &columns = pool_.columns;
  const window_axis::taps deep = taps_inside(pool_.depth, depth), lines = row_taps_[static_cast<size_t>(row)];
  const auto bytes = [](VELTDataType type) { return static_cast<ptrdiff_t>(element_bytes(type)); };
  const pool_divisor divisor = divisor_when_scanned();
  functions_->of[static_cast<size_t>(pool_.function)].scan(
      {.in = in + (deep.place * in_.depth + lines.place * in_.line) * bytes(from_),
       .depth = {deep.count, pool_.depth.dilation * in_.depth},
       .lines = {lines.count, rows.dilation * in_.line},
       .out = out + (depth * out_.depth + row * out_.line) * bytes(to_),
       .in_column = in_.column,
       .out_column = out_.column,
       .columns = columns,
       .factor = whole_window_factor(),
       .divisor = counted(pool_.depth, deep.count, divisor) * counted(rows, lines.count, divisor),
       .column_divisors = column_divisors_.empty() ? nullptr : column_divisors_.data(),
       .order = pool_.order});
}

void pool_planes::find_maxima(const std::byte* in, std::byte* out, range part) const {
  const auto first = static_cast<int64_t>(part.begin), end = static_cast<int64_t>(part.end);
  int64_t deep = pool_.depth.out, height = end - first, width = pool_.columns.out;
  while (width > maxima_width(pool_)) width = (width + 1) / 2;
  const window_axis line = cut(pool_.columns, 0, width);
  while (maxima_room(cut(pool_.depth, 0, deep), cut(pool_.rows, 0, height), line) > most_places)
    (deep > height ? deep : height) = (std::max(deep, height) + 1) / 2;
  each_tile(pool_.depth, deep, 0, pool_.depth.out, [&](int64_t z, const window_axis& depth) {
    each_tile(pool_.rows, height, first, end, [&](int64_t y, const window_axis& rows) {
      each_tile(pool_.columns, width, 0, pool_.columns.out, [&](int64_t x, const window_axis& columns) {
        const ptrdiff_t at = z * out_.depth + y * out_.line + x * out_.column;
        functions_->maxima({in, out + at * static_cast<ptrdiff_t>(element_bytes(to_)), in_, out_, depth, rows, columns,
                            pool_.order != pool_order::columns, thread_memory<maxima_memory>().room});
      });
    });
  });
}

void pool_planes::average_plane(const std::byte* in, std::byte* out) const {
  const auto rows = static_cast<size_t>(pool_.rows.window), columns = static_cast<size_t>(pool_.columns.window);
  float sum = 0;
  if (in_.line == static_cast<ptrdiff_t>(columns)) {
    sum = functions_->sum(in, rows * columns);
  } else {
    for (size_t row = 0; row < rows; ++row)
      sum += functions_->sum(in + static_cast<ptrdiff_t>(row * element_bytes(from_)) * in_.line, columns);
  }
  if (pool_.divisor != pool_divisor::none) sum *= 1.0f / static_cast<float>(rows * columns);
  if (to_ == VELTDataTypeFloat32) *reinterpret_cast<float*>(out) = sum;
  else *reinterpret_cast<half*>(out) = to_half(sum);
}

}  // namespace velt
