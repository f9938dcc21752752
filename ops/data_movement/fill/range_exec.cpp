#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "ops/data_movement/fill/records.h"
#include "qef/shape_rules.h"

#include <cmath>
#include <cstring>
#include <limits>

namespace velt {
namespace {

namespace rules = QEF::shape_rules;

template <class T> struct range_bounds { T start{}, end{}, step{}; };

template <class T> T from_record(uint32_t word) {
  if constexpr (std::is_same_v<T, half>) return to_half(std::bit_cast<float>(word));
  else return std::bit_cast<T>(word);
}

// The bounds in the record and, in their order, those in inputs. False when one of these has no value.
template <class T, class Call> bool read(const Call& call, range_bounds<T>& bounds) {
  const auto& record = op_params<velt_graph_range_1d_params>(call);
  size_t next = 0;
  const auto read_one = [&](uint32_t word, bool from_input, T& bound) {
    if (!from_input) return bound = from_record<T>(word), true;
    const void* given = first_element(call.context, call.input(next++));
    if (given) std::memcpy(&bound, given, sizeof bound);
    return given != nullptr;
  };
  return read_one(record.start, record.start_from_input, bounds.start) &&
         read_one(record.end, record.end_from_input, bounds.end) &&
         read_one(record.step, record.step_from_input, bounds.step);
}

std::optional<int64_t> length_of(const range_bounds<int32_t>& bounds) {
  return rules::range_length(int64_t{bounds.start}, int64_t{bounds.end}, int64_t{bounds.step});
}
std::optional<int64_t> length_of(const range_bounds<float>& bounds) {
  return rules::range_length(bounds.start, bounds.end, bounds.step);
}
// The quotient, its sum with a half and the product are rounded to half precision.
std::optional<int64_t> length_of(const range_bounds<half>& bounds) {
  const float distance = to_float(bounds.end) - to_float(bounds.start), step = to_float(bounds.step);
  const float steps = to_float(to_half(to_float(to_half(std::fabs(distance / step))) + 0.5f));
  if (step == 0 || !std::isfinite(steps) || to_float(to_half(distance * step)) < 0) return std::nullopt;
  return static_cast<int64_t>(steps);
}

int write_length(const ShapeCall& call, std::optional<int64_t> length) {
  if (!length) return call.fail(error, "VELT range_1d: Invalid range");
  return write_sizes(call, {}, {*length});
}

template <class T> int deduce(const ShapeCall& call) {
  range_bounds<T> bounds;
  return read(call, bounds) ? write_length(call, length_of(bounds)) : -1;
}

// The start and step of ranges that end at a size of another tensor.
range_bounds<int32_t> recorded(const velt_graph_range_1d_params& record) {
  return {from_record<int32_t>(record.start), 0, from_record<int32_t>(record.step)};
}

int deduce_to(const ShapeCall& call, int64_t end) {
  if (end < 0) return leave_unknown(call);
  const auto bounds = recorded(op_params<velt_graph_range_1d_params>(call));
  return write_length(call, rules::range_length(int64_t{bounds.start}, end, int64_t{bounds.step}));
}

void write(const view& to, const range_bounds<int32_t>& bounds) {
  auto* const values = static_cast<int32_t*>(to.data);
  const auto start = static_cast<uint32_t>(bounds.start), step = static_cast<uint32_t>(bounds.step);
  for (size_t i = 0; i < to.size[0]; ++i)
    values[static_cast<ptrdiff_t>(i) * to.stride[0]] = static_cast<int32_t>(start + step * static_cast<uint32_t>(i));
}
// The index is a number of the output's type; product and sum are those of single precision.
template <class T> void write(const view& to, const range_bounds<T>& bounds) {
  auto* const values = static_cast<T*>(to.data);
  const float start = to_float(bounds.start), step = to_float(bounds.step);
  for (size_t i = 0; i < to.size[0]; ++i) {
    const float index = to_float(from_float<T>(static_cast<float>(i))), product = index * step;
    values[static_cast<ptrdiff_t>(i) * to.stride[0]] = from_float<T>(product + start);
  }
}

// `read_bounds` answers whether there are any.
template <class T> int execute(const OpCall& call, auto&& read_bounds) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output());
  range_bounds<T> bounds;
  if (!to.data || !read_bounds(bounds)) return -1;
  write(to, bounds);
  return 0;
}

template <class Call, class F> int with_range_type(const Call& call, F&& f) {
  switch (op_params<velt_graph_range_1d_params>(call).type) {
    case VELTDataTypeFloat16: return f(half{});
    case VELTDataTypeFloat32: return f(float{});
    default: return f(int32_t{});
  }
}

}  // namespace

int execute_range_1d_op(const OpCall& call) {
  return with_range_type(call, [&]<class T>(T) {
    return execute<T>(call, [&](range_bounds<T>& bounds) { return read(call, bounds); });
  });
}

int execute_range_1d_like_op(const OpCall& call) {
  return execute<int32_t>(call, [&](range_bounds<int32_t>& bounds) {
    bounds = recorded(op_params<velt_graph_range_1d_params>(call));
    return true;
  });
}

int deduce_range_1d_length(const ShapeCall& call) {
  for (size_t i = 0; i < call.op.input_count; ++i)
    if (!call.has_values(i)) return leave_unknown(call);
  return with_range_type(call, [&]<class T>(T) { return deduce<T>(call); });
}

int deduce_range_1d_gather_shape_length(const ShapeCall& call) {
  if (!call.has_values(1)) return leave_unknown(call);
  int64_t index;
  const QEF::shape sizes = input_sizes(call);
  if (sizes.rank == 0 || !call.ints(1, {&index, 1})) return -1;
  return deduce_to(call, sizes[rules::find_axis(index, sizes.rank).value_or(0)]);      // as a gather reads it
}

int deduce_range_1d_n_elements_length(const ShapeCall& call) {
  return deduce_to(call, rules::count(input_sizes(call).sizes()));
}

}  // namespace velt
