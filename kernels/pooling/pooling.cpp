#include "kernels/pooling/pooling.h"

#include "foundation/element.h"

namespace velt {
namespace {

constexpr bool has_narrow_pads(const window_axis& axis) {
  return axis.before < axis.window && padding_after(axis) < axis.window;
}
constexpr bool has_pads(const window_axis& axis) { return axis.before != 0 || padding_after(axis) != 0; }

size_t types_index(VELTDataType from, VELTDataType to) {
  if (from == VELTDataTypeFloat32) return 0;
  if (from == VELTDataTypeBFloat16) return 3;
  return to == VELTDataTypeFloat16 ? 1 : 2;
}

// One number for each output along an axis: what divides the sum of its elements, as a factor.
std::vector<float> factors_along(const window_axis& axis, pool_divisor divisor) {
  std::vector<float> factors(static_cast<size_t>(axis.out), 1.0f);
  if (divisor == pool_divisor::none || axis.window == 1) return factors;
  for (size_t o = 0; o < factors.size(); ++o) {
    const int64_t inside = taps_inside(axis, static_cast<int64_t>(o)).count;
    factors[o] = 1.0f / static_cast<float>(divisor == pool_divisor::window ? axis.window : inside);
  }
  return factors;
}

}  // namespace

pool_planes::pool_planes(const pooling& pool, VELTDataType from, VELTDataType to, pool_strides in, pool_strides out)
    : pool_(pool), from_(from), to_(to), in_(in), out_(out),
      functions_(&for_this_processor(pool_kernels_of).types[types_index(from, to)]), method_(choose()) {
  if (method_ == method::scan) plan_columns();
  if (method_ != method::by_lines || pool.function != pool_function::average) return;
  column_factors_ = factors_along(pool.columns, pool.divisor);
  row_factors_ = factors_along(pool.rows, pool.divisor);
}

// Which shapes are reduced line by line shows in the last bits of their sums.
pool_planes::method pool_planes::choose() const {
  const window_axis &rows = pool_.rows, &columns = pool_.columns, &depth = pool_.depth;
  const bool plain = in_.column == 1 && out_.column == 1 && columns.dilation == 1 && rows.dilation == 1 &&
                     depth.window * depth.in * depth.out == 1 && depth.before == 0;
  if (!plain) return method::scan;
  const bool row = rows.window == 1 && rows.step == 1 && rows.in == 1 && rows.out == 1 && rows.before == 0;
  const bool square = rows.window == columns.window && rows.step == columns.step;
  if ((row || square) && columns.out >= 8 && columns.window >= 2 && columns.window <= 4 && columns.step <= 2 &&
      has_narrow_pads(rows) && has_narrow_pads(columns))
    return method::by_lines;
  if (pool_.function == pool_function::average && rows.out == 1 && columns.out == 1 && rows.window == rows.in &&
      columns.window <= columns.in && !has_pads(rows) && !has_pads(columns))
    return method::whole_plane;
  return method::scan;
}

// Outputs whose windows have the same elements inside the input go side by side: nearly all.
void pool_planes::plan_columns() {
  const window_axis &axis = pool_.columns, &rows = pool_.rows;
  const bool in_fours = axis.window == 4 && axis.step == 4 && axis.out >= 4 && rows.window == 1 && rows.step == 1 &&
                        (rows.in != 1 || axis.out < 8) && has_narrow_pads(axis) && rows.before == 0;
  for (int64_t o = 0; o < axis.out; ++o) {
    const window_axis::taps taps = taps_inside(axis, o);
    const bool paired = in_fours && taps.count == 4 && o != axis.out - 1;
    const pool_order order = paired ? pool_order::pairs : pool_.order;
    columns* const last = columns_.empty() ? nullptr : &columns_.back();
    if (last && last->order == order && last->taps.first == taps.first && last->taps.count == taps.count) ++last->count;
    else columns_.push_back({o, 1, taps, order});
  }
}

void pool_planes::run(const void* in, void* out) const {
  const auto* const from = static_cast<const std::byte*>(in);
  auto* const to = static_cast<std::byte*>(out);
  if (method_ == method::whole_plane) return average_plane(from, to);
  if (method_ == method::by_lines) {
    const auto& kernels = functions_->of[static_cast<size_t>(pool_.function)];
    return kernels.by_lines[pool_.columns.window - 2][pool_.columns.step - 1](
        {in, out, in_.line, out_.line, pool_.rows, pool_.columns, column_factors_.data(), row_factors_.data()});
  }
  for (int64_t depth = 0; depth < pool_.depth.out; ++depth)
    for (int64_t row = 0; row < pool_.rows.out; ++row) scan_line(depth, row, from, to);
}

void pool_planes::scan_line(int64_t depth, int64_t row, const std::byte* in, std::byte* out) const {
  const auto in_bytes = static_cast<ptrdiff_t>(element_bytes(from_)), out_bytes = static_cast<ptrdiff_t>(element_bytes(to_));
  const window_axis::taps deep = taps_inside(pool_.depth, depth), lines = taps_inside(pool_.rows, row);
  in += (deep.place * in_.depth + lines.place * in_.line) * in_bytes;
  out += (depth * out_.depth + row * out_.line) * out_bytes;
  const int64_t whole = pool_.depth.window * pool_.rows.window * pool_.columns.window;
  for (const columns& part : columns_) {
    const int64_t inside = deep.count * lines.count * part.taps.count;
    pool_scan scan{.in = in + part.taps.place * in_.column * in_bytes,
                   .depth = {deep.count, pool_.depth.dilation * in_.depth},
                   .lines = {lines.count, pool_.rows.dilation * in_.line},
                   .taps = {part.taps.count, pool_.columns.dilation * in_.column},
                   .step = pool_.columns.step * in_.column,
                   .out = out + part.first * out_.column * out_bytes,
                   .count = static_cast<size_t>(part.count),
                   .out_distance = out_.column,
                   .factor = 1, .divisor = 1, .order = lines.count ? part.order : pool_order::lines};
    if (pool_.divisor == pool_divisor::window) scan.factor = 1.0f / static_cast<float>(whole);
    else if (pool_.divisor == pool_divisor::inside) scan.divisor = static_cast<float>(inside);
    else if (pool_.divisor == pool_divisor::inside_or_one) scan.divisor = static_cast<float>(std::max<int64_t>(1, inside));
    functions_->of[static_cast<size_t>(pool_.function)].scan(scan);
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
