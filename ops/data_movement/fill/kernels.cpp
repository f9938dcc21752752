// Executes the operations that fill tensors, and checks the parameters of `fill`, `one_hot`, `non_zero` and `range_1d`
// in serialized graphs. Also has the entries of the graph runtime's kernel table for these operations.
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/fill/fill_exec.h"
#include "ops/data_movement/fill/records.h"
#include "qef/shape_rule_parts.h"

#include <algorithm>

namespace velt {
namespace {

bool is_int32(const Operands& operands, const IR::SerializedTensor& tensor) {
  return operands.type_of(tensor) == VELTDataTypeInt32;
}
// Whether an element of this type fits into a 4-byte field of a serialized operation.
bool is_at_most_32_bits(VELTDataType type) {
  return element_bytes(type) != 0 && element_bytes(type) <= sizeof(uint32_t);
}

// Returns the number of inputs that supply sizes of a `fill` or `make_list`.
size_t count_shape_inputs(const velt_graph_fill_params& params) {
  if (!params.is_list) return params.shape_from_input;
  return size_t{params.init_length_from_input} + params.elem_shape_from_input;
}

// Returns the index of the input that determines size k of the output. It has the size itself, or if from_shape[k] is
// set, the dimension of input k whose size is used.
size_t find_size_input(const velt_graph_fill_concat_params& params, size_t k) {
  if (!params.from_shape[k]) return k;
  const auto is_set = [](int32_t flag) { return flag != 0; };
  const auto preceding_dimension_inputs = std::count_if(params.from_shape, params.from_shape + k, is_set);
  return static_cast<size_t>(params.rank + preceding_dimension_inputs);
}

}  // namespace

static bool is_valid_operation(const velt_graph_fill_params& params, const Operands& operands) {
  if (params.init_length_from_input > 1 || params.elem_shape_from_input > 1 || params.shape_from_input > 1)
    return false;
  const size_t value_input_count = operands.op.kernel_id == KERNEL_MISC_FILL_DYNAMIC_VALUE ? 1 : 0;
  return operands.input_count() >= count_shape_inputs(params) + value_input_count;
}

// Checks a `fill` whose output sizes come from several inputs. If from_shape[k] is 0, size k of the output is the value
// of input k. Otherwise, it is one of the sizes of input k, and a further input has the number of this dimension. These
// further inputs come after the first `rank` inputs, and before the value, which is an input if `value_from_input` is
// set. `find_size_input` returns the input that has the size or the number.
static bool is_valid_operation(const velt_graph_fill_concat_params& params, const Operands& operands) {
  if (params.rank < 0 || params.rank > static_cast<int32_t>(max_rank)) return false;
  const auto rank = static_cast<size_t>(params.rank);
  if (operands.output().rank != rank) return false;
  size_t min_input_count = rank;
  for (size_t k = 0; k < rank; ++k)
    if (params.from_shape[k]) ++min_input_count;
  if (params.value_from_input) ++min_input_count;
  if (operands.input_count() < min_input_count) return false;
  for (size_t k = 0; k < rank; ++k)
    if (!is_int32(operands, operands.input(find_size_input(params, k)))) return false;
  return true;
}

static bool is_valid_operation(const velt_graph_one_hot_params& params, const Operands& operands) {
  const uint32_t rank = operands.output().rank;
  if (params.axis < 0 || static_cast<uint32_t>(params.axis) >= rank) return false;
  if (operands.input().rank + 1 != rank) return false;
  const size_t min_input_count = params.size_from_input ? 2 : 1;
  return operands.input_count() >= min_input_count && is_at_most_32_bits(operands.type_of(operands.output()));
}

// Checks a range whose start, end and step are constants or inputs.
static bool has_valid_range_inputs(const velt_graph_range_1d_params& params, const Operands& operands) {
  size_t expected_input_count = 0;
  for (const uint8_t is_input : {params.start_from_input, params.end_from_input, params.step_from_input})
    if (is_input) ++expected_input_count;
  if (operands.input_count() != expected_input_count) return false;
  for (size_t i = 0; i < expected_input_count; ++i)
    if (operands.type_of(operands.input(i)) != params.type) return false;
  return true;
}

static bool is_valid_operation(const velt_graph_range_1d_params& params, const Operands& operands) {
  if (operands.output().rank != 1 || operands.type_of(operands.output()) != params.type) return false;
  switch (operands.op.kernel_id) {
    case KERNEL_RANGE_1D_GATHER_SHAPE:
      return params.type == VELTDataTypeInt32 && operands.input_count() == 2 && is_int32(operands, operands.input(1));
    case KERNEL_RANGE_1D_N_ELEMENTS: return params.type == VELTDataTypeInt32 && operands.input_count() == 1;
    default:
      return is_one_of(params.type, {VELTDataTypeFloat16, VELTDataTypeFloat32, VELTDataTypeInt32}) &&
             has_valid_range_inputs(params, operands);
  }
}

const void* first_element_ptr(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  return get_tensor_byte_size(context, tensor) > 0 ? get_tensor_data(context, tensor) : nullptr;
}

void fill_view(const view& out, const void* element, bool single_thread) {
  view repeated_element = out;
  std::fill_n(repeated_element.stride, repeated_element.rank, 0);
  run_copy(plan_copy(out, repeated_element).value(), thread_limit(single_thread), out.data, out.data_type, element,
           out.data_type);
}

namespace {

using QEF::shape;
namespace shape_rules = QEF::shape_rules;

int fill_output(const OpCall& call, const void* element, VELTDataType type) {
  const int64_t out_bytes = get_tensor_byte_size(call.context, call.output());
  if (out_bytes <= 0) return static_cast<int>(out_bytes);
  const view out = make_tensor_view(call.context, call.output());
  if (!out.data) return call.fail(error, "fill kernel received NULL pointer for output tensor.");
  if (!element) return -1;
  if (type != out.data_type || element_bytes(type) == 0)
    return call.fail(unsupported, "Unsupported data type for fill op.");
  fill_view(out, element);
  return 0;
}

// Fills the output with the value of the last input.
int fill_with_input_value(const OpCall& call) {
  const IR::SerializedTensor& value = call.input(call.input_count() - 1);
  return fill_output(call, first_element_ptr(call.context, value), get_tensor_data_type(call.context, value));
}

// Returns the sizes of a stored shape. The shape ends before the first size that is 0 or negative.
std::span<const int32_t> leading_positive_sizes(const int32_t (&sizes)[8]) {
  return {sizes, std::ranges::find_if(sizes, [](int32_t size) { return size <= 0; })};
}

// Reads sizes from the elements of input number `input_index`, and appends them to `result`. Returns false if the
// elements can't be read, if a size is less than `min_size`, or if there are too many sizes.
bool append_sizes_from_input(const ShapeCall& call, size_t input_index, int64_t min_size, shape& result) {
  const auto count = static_cast<size_t>(shape_rules::count_elements(input_sizes(call, input_index).sizes()));
  int64_t sizes[max_rank];
  if (count > max_rank || !call.read_input_ints(input_index, std::span(sizes).first(count))) return false;
  return std::all_of(sizes, sizes + count, [&](int64_t size) { return size >= min_size && result.add(size); });
}

// Infers the shape of the tensor that holds a new list: the length of the list, followed by the shape of its elements.
int infer_list_shape(const ShapeCall& call, const velt_graph_fill_params& params, shape& result) {
  constexpr size_t length_input = 0;
  const size_t elem_shape_input = params.init_length_from_input ? 1 : 0;
  constexpr int64_t min_size = 1;
  if (params.init_length_from_input) {
    if (!append_sizes_from_input(call, length_input, min_size, result))
      return call.fail(error, "VELT fill for make_list: init_length must have strictly positive entries");
  } else if (params.init_length <= 0 || !result.add(params.init_length)) {
    return call.fail(error, "VELT fill: init_length must have strictly positive entries");
  }
  if (params.elem_shape_from_input) {
    if (!append_sizes_from_input(call, elem_shape_input, min_size, result))
      return call.fail(error, "VELT fill for make_list: elem_shape must have strictly positive entries");
  } else {
    for (const int32_t size : leading_positive_sizes(params.elem_shape)) result.add(size);
  }
  return 0;
}

// Infers the shape of the output of `fill` or `make_list`. It is stored in the parameters, or the elements of the first
// input are its sizes. Returns 0, or logs an error and returns another value.
int infer_fill_shape(const ShapeCall& call, const velt_graph_fill_params& params, shape& result) {
  if (params.is_list) return infer_list_shape(call, params, result);
  if (!params.shape_from_input) {
    for (const int32_t size : leading_positive_sizes(params.shape)) result.add(size);
    return 0;
  }
  if (call.input().rank > 1 && shape_rules::count_elements(input_sizes(call).sizes()) != 1)
    return call.fail(error, "VELT fill: input shape must have rank 1");
  constexpr size_t shape_input = 0;
  constexpr int64_t min_size = 0;
  if (!append_sizes_from_input(call, shape_input, min_size, result))
    return call.fail(error, "VELT fill: input shape must have positive entries");
  return 0;
}

template <class Params> int fill_with_constant_value(const OpCall& call) {
  const auto& params = op_params<Params>(call);
  return fill_output(call, &params.value, params.value_type);
}
constexpr auto execute_fill_op = fill_with_constant_value<velt_graph_fill_params>;

int execute_fill_like_dynamic_op(const OpCall& call) {
  return call.input_count() > 1 ? fill_with_input_value(call) : execute_fill_op(call);
}
int execute_fill_like_concatenated_shapes_op(const OpCall& call) {
  return op_params<velt_graph_fill_concat_params>(call).value_from_input
             ? fill_with_input_value(call)
             : fill_with_constant_value<velt_graph_fill_concat_params>(call);
}

// Infers the output shape of `fill` or `make_list`, and checks that it matches the static sizes in the graph. If an
// input that determines the shape has no known values yet, marks the output sizes as unknown.
int deduce_fill_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_fill_params>(call);
  for (size_t i = 0; i < count_shape_inputs(params); ++i)
    if (!call.are_input_values_known(i)) return mark_sizes_unknown(call);
  shape result;
  if (const int status = infer_fill_shape(call, params, result)) return status;
  const int64_t* declared_sizes = get_tensor_declared_sizes(call.context, call.output());
  for (size_t i = 0; i < result.rank && i < call.output().rank; ++i) {
    const bool is_static = declared_sizes[i] >= 0;
    if (!is_static || declared_sizes[i] == result[i]) continue;
    const std::string message = "VELT fill: dimension " + std::to_string(i) +
                                " of output does not have dynamic size, but the supplied shape input does not match "
                                "the corresponding output shape at this dimension";
    return call.fail(error, message.c_str());
  }
  return write_output_shape(call, no_error, result);
}

// Infers the shape of a `fill` whose sizes come from several inputs. If from_shape[k] is 0, size k is the value of
// input k. Otherwise, it is a size of the tensor that is input k, and another input has the number of the dimension.
int deduce_fill_like_concatenated_shapes_shape(const ShapeCall& call) {
  const auto& params = op_params<velt_graph_fill_concat_params>(call);
  shape result;
  for (size_t k = 0; k < static_cast<size_t>(params.rank); ++k) {
    const size_t size_input = find_size_input(params, k);
    if (!call.are_input_values_known(size_input)) return mark_sizes_unknown(call);
    const auto value = read_int_input(call, size_input);
    if (!value) return -1;
    if (!params.from_shape[k]) {
      if (*value < 0) return call.fail(error, "VELT fill: input shape must have positive entries");
      result.add(*value);
      continue;
    }
    const shape sizes = input_sizes(call, k);
    if (sizes.rank == 0) return -1;
    // An index that is out of range selects dimension 0. The `gather` that this operation replaces does the same.
    const size_t dimension = shape_rules::normalize_axis(*value, sizes.rank).value_or(0);
    result.add(sizes[dimension]);
  }
  return write_output_shape(call, no_error, result);
}

constexpr KernelInfo non_zero_kernel() {
  const auto is_valid_output = [](const Operands& operands) {
    return operands.output().rank == 2 && is_int32(operands, operands.output());
  };
  return verified_by(is_valid_output,
                     kernel_without_params(named<KERNEL_MISC_NON_ZERO>, {.min_inputs = 1},
                                           execute_with_views<execute_non_zero_op>, deduce_non_zero_shape));
}

constexpr KernelInfo kernel_table[] = {
    kernel<velt_graph_one_hot_params>(named<KERNEL_MISC_ONE_HOT>, {.min_inputs = 1},
                                      execute_with_views<execute_one_hot_op>, deduce_one_hot_shape),
    kernel<velt_graph_fill_params>(named<KERNEL_MISC_FILL>, {.min_inputs = 0}, execute_fill_op, deduce_fill_shape),
    non_zero_kernel(),
    kernel<velt_graph_fill_params>(named<KERNEL_MISC_FILL_LIKE_DYNAMIC>, {.min_inputs = 1},
                                   execute_fill_like_dynamic_op, deduce_same_shape),
    kernel<velt_graph_fill_params>(named<KERNEL_MISC_FILL_DYNAMIC_VALUE>, {.min_inputs = 1}, fill_with_input_value,
                                   deduce_fill_shape),
    kernel<velt_graph_fill_concat_params>(named<KERNEL_MISC_FILL_LIKE_CONCATTED_SHAPES>, {.min_inputs = 0},
                                          execute_fill_like_concatenated_shapes_op,
                                          deduce_fill_like_concatenated_shapes_shape),
    kernel<velt_graph_range_1d_params>(named<KERNEL_RANGE_1D_GENERIC>, {.min_inputs = 0}, execute_range_1d_op,
                                       deduce_range_1d_length),
    kernel<velt_graph_range_1d_params>(named<KERNEL_RANGE_1D_GATHER_SHAPE>, {.min_inputs = 2}, execute_range_1d_like_op,
                                       deduce_range_1d_gather_shape_length),
    kernel<velt_graph_range_1d_params>(named<KERNEL_RANGE_1D_N_ELEMENTS>, {.min_inputs = 1}, execute_range_1d_like_op,
                                       deduce_range_1d_n_elements_length),
};

}  // namespace

extern const std::span<const KernelInfo> fill_kernels = kernel_table;

}  // namespace velt
