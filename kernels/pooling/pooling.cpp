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

}  // namespace

void find_largest_taps(VELTDataType type, const pool_taps& line) {
  for_this_processor(pool_kernels_of).types[types_index(type, VELTDataTypeFloat32)].find_taps(line);
}

pool_planes::pool_planes(const pooling& pool, VELTDataType from, VELTDataType to, pool_strides in, pool_strides out)
    : pool_(pool), from_(from), to_(to), in_(in), out_(out),
      functions_(&for_this_processor(pool_kernels_of).types[types_index(from, to)]), method_(choose()) {
  if (method_ == method::scan)
    for (int64_t row = 0; row < pool.rows.out; ++row) row_taps_.push_back(taps_inside(pool.rows, row));
  if (pool.function != pool_function::average) return;
  if (method_ == method::by_lines) {
    column_factors_ = count_along(pool.columns, pool.divisor, true);
    row_factors_ = count_along(pool.rows, pool.divisor, true);
  } else if (method_ != method::whole_plane && divisor_when_scanned() != pool_divisor::none) {
    column_divisors_ = count_along(pool.columns, divisor_when_scanned(), false);
    row_divisors_ = count_along(pool.rows, divisor_when_scanned(), false);
  }
}

// A whole window is one factor for all.
pool_divisor pool_planes::divisor_when_scanned() const {
  return pool_.divisor == pool_divisor::window ? pool_divisor::none : pool_.divisor;
}

// Which shapes are reduced line by line shows in the last bits of their sums.
pool_planes::method pool_planes::choose() const {
  const window_axis &rows = pool_.rows, &columns = pool_.columns, &depth = pool_.depth;
  const bool is_flat = depth.window * depth.in * depth.out == 1 && depth.before == 0;
  const window_axis one_row{.in = rows.in, .window = rows.window, .dilation = rows.dilation};
  const bool has_room = reach(rows) <= most_places && reach(columns) <= most_places && span(columns) <= most_places &&
                        maxima_room(one_row, columns) <= most_places;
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
  if (pool_.function == pool_function::maximum && is_flat && in_.column == 1 && has_room &&
      rows.window * columns.window > 4)
    return method::joined_maxima;
  return method::scan;
}

// The results from `first` on.
static window_axis cut(window_axis axis, int64_t first, int64_t count) {
  axis.before -= first * axis.step;
  axis.out = count;
  return axis;
}

void pool_planes::run(const void* in, void* out, range part) const {
  const auto* const from = static_cast<const std::byte*>(in);
  auto* const to = static_cast<std::byte*>(out);
  if (method_ == method::whole_plane) return average_plane(from, to);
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
  const bool in_fours = columns.window == 4 && columns.step == 4 && columns.out >= 4 && rows.window == 1 &&
                        rows.step == 1 && (rows.in != 1 || columns.out < 8) && lines.count == 1 && deep.count == 1 &&
                        pool_.function != pool_function::maximum;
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
       .order = in_fours ? pool_order::pairs : pool_.order});
}

void pool_planes::find_maxima(const std::byte* in, std::byte* out, range rows) const {
  const auto end = static_cast<int64_t>(rows.end);
  int64_t step = end - static_cast<int64_t>(rows.begin);
  while (maxima_room(cut(pool_.rows, 0, step), pool_.columns) > most_places) step = (step + 1) / 2;
  for (auto row = static_cast<int64_t>(rows.begin); row < end; row += step) {
    const window_axis band = cut(pool_.rows, row, std::min(step, end - row));
    functions_->maxima({in, out + row * out_.line * static_cast<ptrdiff_t>(element_bytes(to_)), in_.line, out_.line,
                        out_.column, band, pool_.columns, pool_.order != pool_order::columns,
                        thread_memory<maxima_memory>().room});
  }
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
