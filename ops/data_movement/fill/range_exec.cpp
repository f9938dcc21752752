#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "ops/data_movement/fill/records.h"
#include "qef/shape_rules.h"

#include <cmath>
#include <cstring>
#include <limits>

namespace velt {
namespace {

namespace shape_rules = QEF::shape_rules;

template <class T> struct range_bounds { T start{}, end{}, step{}; };

template <class T> T bound_from_raw_bits(uint32_t raw_bits) {
  if constexpr (std::is_same_v<T, half>) return to_half(std::bit_cast<float>(raw_bits));
  else return std::bit_cast<T>(raw_bits);
}

// Reads start, end and step of a range. Each is a constant in the serialized operation, or the next input. Returns
// false if an input has no data.
template <class T, class Call> bool read_bounds(const Call& call, range_bounds<T>& bounds) {
  const auto& params = op_params<velt_graph_range_1d_params>(call);
  bounds = {.start = bound_from_raw_bits<T>(params.start),
            .end = bound_from_raw_bits<T>(params.end),
            .step = bound_from_raw_bits<T>(params.step)};
  T* input_bounds[3];
  size_t input_count = 0;
  if (params.start_from_input) input_bounds[input_count++] = &bounds.start;
  if (params.end_from_input) input_bounds[input_count++] = &bounds.end;
  if (params.step_from_input) input_bounds[input_count++] = &bounds.step;
  for (size_t i = 0; i < input_count; ++i) {
    const void* data = first_element_ptr(call.context, call.input(i));
    if (!data) return false;
    std::memcpy(input_bounds[i], data, sizeof(T));
  }
  return true;
}

std::optional<int64_t> range_length(const range_bounds<int32_t>& bounds) {
  return shape_rules::range_length(int64_t{bounds.start}, int64_t{bounds.end}, int64_t{bounds.step});
}
std::optional<int64_t> range_length(const range_bounds<float>& bounds) {
  return shape_rules::range_length(bounds.start, bounds.end, bounds.step);
}
// Returns the number of elements of a range with fp16 bounds. Rounds the quotient, its sum with 0.5 and the product to
// fp16, but not the difference of the bounds.
std::optional<int64_t> range_length(const range_bounds<half>& bounds) {
  const auto round_to_fp16 = [](float x) { return to_float(to_half(x)); };
  const float distance = to_float(bounds.end) - to_float(bounds.start);
  const float step = to_float(bounds.step);
  const float quotient = round_to_fp16(std::fabs(distance / step));
  const float length = round_to_fp16(quotient + 0.5f);
  if (step == 0 || !std::isfinite(length)) return std::nullopt;
  const bool has_wrong_direction = round_to_fp16(distance * step) < 0;
  if (has_wrong_direction) return std::nullopt;
  return static_cast<int64_t>(length);
}

int write_range_length(const ShapeCall& call, std::optional<int64_t> length) {
  if (!length) return call.fail(error, "VELT range_1d: Invalid range");
  return write_output_shape(call, no_error, {*length});
}

template <class T> int deduce_range_length(const ShapeCall& call) {
  range_bounds<T> bounds;
  if (!read_bounds(call, bounds)) return -1;
  return write_range_length(call, range_length(bounds));
}

// Reads the constant start and step of a range from the serialized operation. The range ends at the size of a tensor.
// This size isn't known here, so `end` is set to 0.
range_bounds<int32_t> read_start_and_step(const velt_graph_range_1d_params& params) {
  return {.start = bound_from_raw_bits<int32_t>(params.start),
          .end = 0,
          .step = bound_from_raw_bits<int32_t>(params.step)};
}

int deduce_range_length_for_end(const ShapeCall& call, int64_t end) {
  if (end < 0) return mark_sizes_unknown(call);
  const auto bounds = read_start_and_step(op_params<velt_graph_range_1d_params>(call));
  return write_range_length(call, shape_rules::range_length(int64_t{bounds.start}, end, int64_t{bounds.step}));
}

void write_range(const view& out, const range_bounds<int32_t>& bounds) {
  auto* const values = static_cast<int32_t*>(out.data);
  // Computes unsigned, because a product can overflow int32 even if the result fits.
  const auto start = static_cast<uint32_t>(bounds.start);
  const auto step = static_cast<uint32_t>(bounds.step);
  for (size_t i = 0; i < out.size[0]; ++i) {
    const uint32_t value = start + step * static_cast<uint32_t>(i);
    values[static_cast<ptrdiff_t>(i) * out.stride[0]] = static_cast<int32_t>(value);
  }
}
// Writes the range start, start + step, ... Element i is computed as start + i * step in fp32, after i was rounded to
// the output's type.
template <class T> void write_range(const view& out, const range_bounds<T>& bounds) {
  auto* const values = static_cast<T*>(out.data);
  const float start = to_float(bounds.start), step = to_float(bounds.step);
  for (size_t i = 0; i < out.size[0]; ++i) {
    const float rounded_index = to_float(from_float<T>(static_cast<float>(i)));
    const float product = rounded_index * step;
    values[static_cast<ptrdiff_t>(i) * out.stride[0]] = from_float<T>(product + start);
  }
}

// Writes a range to the output. `load_bounds(bounds)` reads start, end and step, and returns false if one has no data.
template <class T> int execute_range(const OpCall& call, auto&& load_bounds) {
  const int64_t out_bytes = get_tensor_byte_size(call.context, call.output());
  if (out_bytes <= 0) return static_cast<int>(out_bytes);
  const view out = make_tensor_view(call.context, call.output());
  range_bounds<T> bounds;
  if (!out.data || !load_bounds(bounds)) return -1;
  write_range(out, bounds);
  return 0;
}

template <class Call, class F> int dispatch_by_range_type(const Call& call, F&& compute) {
  switch (op_params<velt_graph_range_1d_params>(call).type) {
    case VELTDataTypeFloat16: return compute(half{});
    case VELTDataTypeFloat32: return compute(float{});
    default: return compute(int32_t{});
  }
}

}  // namespace

int execute_range_1d_op(const OpCall& call) {
  return dispatch_by_range_type(call, [&]<class T>(T) {
    return execute_range<T>(call, [&](range_bounds<T>& bounds) { return read_bounds(call, bounds); });
  });
}

int execute_range_1d_like_op(const OpCall& call) {
  return execute_range<int32_t>(call, [&](range_bounds<int32_t>& bounds) {
    bounds = read_start_and_step(op_params<velt_graph_range_1d_params>(call));
    return true;
  });
}

int deduce_range_1d_length(const ShapeCall& call) {
  for (size_t i = 0; i < call.op.input_count; ++i)
    if (!call.are_input_values_known(i)) return mark_sizes_unknown(call);
  return dispatch_by_range_type(call, [&]<class T>(T) { return deduce_range_length<T>(call); });
}

int deduce_range_1d_gather_shape_length(const ShapeCall& call) {
  constexpr size_t index_input = 1;
  if (!call.are_input_values_known(index_input)) return mark_sizes_unknown(call);
  const QEF::shape sizes = input_sizes(call);
  const auto index = read_int_input(call, index_input);
  if (sizes.rank == 0 || !index) return -1;
  // An index that is out of range selects dimension 0. The `gather` that this operation replaces does the same.
  const size_t dimension = shape_rules::normalize_axis(*index, sizes.rank).value_or(0);
  return deduce_range_length_for_end(call, sizes[dimension]);
}

int deduce_range_1d_n_elements_length(const ShapeCall& call) {
  return deduce_range_length_for_end(call, shape_rules::count_elements(input_sizes(call).sizes()));
}

}  // namespace velt
