// Kernels that make tensors from numbers and places: what their records must say, and how tensors are filled.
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
// What a word of a record holds.
bool fits_word(VELTDataType type) { return element_bytes(type) != 0 && element_bytes(type) <= sizeof(uint32_t); }

}  // namespace

static bool verify(const velt_graph_fill_params& record, const Operands& operands) {
  const size_t sizes = record.is_list ? size_t{record.init_length_from_input == 1} + (record.elem_shape_from_input == 1)
                                      : record.shape_from_input == 1;
  return record.init_length_from_input <= 1 && record.elem_shape_from_input <= 1 && record.shape_from_input <= 1 &&
         operands.input_count() >= sizes + (operands.op.kernel_id == KERNEL_MISC_FILL_DYNAMIC_VALUE);
}

static bool verify(const velt_graph_fill_concat_params& record, const Operands& operands) {
  if (record.rank < 0 || record.rank > 8 || operands.output().rank != static_cast<uint32_t>(record.rank)) return false;
  const auto rank = static_cast<size_t>(record.rank);
  size_t numbers = rank;
  for (size_t k = 0; k < rank; ++k) numbers += record.from_shape[k] != 0;
  if (operands.input_count() < numbers + (record.value_from_input != 0)) return false;
  for (size_t k = 0, next = rank; k < rank; ++k)
    if (!is_int32(operands, operands.input(record.from_shape[k] ? next++ : k))) return false;
  return true;
}

static bool verify(const velt_graph_one_hot_params& record, const Operands& operands) {
  const uint32_t rank = operands.output().rank;
  return record.axis >= 0 && static_cast<uint32_t>(record.axis) < rank && operands.input().rank + 1 == rank &&
         operands.input_count() > size_t{record.size_from_input != 0} && fits_word(operands.type_of(operands.output()));
}

static bool verify(const velt_graph_range_1d_params& record, const Operands& operands) {
  const uint32_t kernel = operands.op.kernel_id;
  if (operands.output().rank != 1 || operands.type_of(operands.output()) != record.type) return false;
  if (kernel == KERNEL_RANGE_1D_GATHER_SHAPE)
    return record.type == VELTDataTypeInt32 && operands.input_count() == 2 && is_int32(operands, operands.input(1));
  if (kernel == KERNEL_RANGE_1D_N_ELEMENTS) return record.type == VELTDataTypeInt32 && operands.input_count() == 1;
  if (record.type != VELTDataTypeFloat16 && record.type != VELTDataTypeFloat32 && record.type != VELTDataTypeInt32)
    return false;
  const size_t bounds = size_t{record.start_from_input != 0} + (record.end_from_input != 0) +
                        (record.step_from_input != 0);
  if (operands.input_count() != bounds) return false;
  for (size_t i = 0; i < bounds; ++i)
    if (operands.type_of(operands.input(i)) != record.type) return false;
  return true;
}

const void* first_element(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  return get_tensor_byte_size(context, tensor) > 0 ? get_tensor_data(context, tensor) : nullptr;
}

void fill_view(const view& to, const void* element, bool single_thread) {
  view repeated = to;
  std::fill_n(repeated.stride, repeated.rank, 0);
  run_copy(plan_copy(to, repeated).value(), single_thread, to.data, to.data_type, element, to.data_type);
}

namespace {

using QEF::shape;
namespace rules = QEF::shape_rules;

int fill(const OpCall& call, const void* element, VELTDataType type) {
  const int64_t bytes = get_tensor_byte_size(call.context, call.output());
  if (bytes <= 0) return static_cast<int>(bytes);
  const view to = make_tensor_view(call.context, call.output());
  if (!to.data) return call.fail(error, "fill kernel received NULL pointer for output tensor.");
  if (!element) return -1;
  if (type != to.data_type || element_bytes(type) == 0)
    return call.fail(unsupported, "Unsupported data type for fill op.");
  fill_view(to, element);
  return 0;
}

// The value is the last input.
int fill_from_input(const OpCall& call) {
  const IR::SerializedTensor& value = call.input(call.input_count() - 1);
  return fill(call, first_element(call.context, value), get_tensor_data_type(call.context, value));
}

// Sizes that end at the first one that isn't positive.
std::span<const int32_t> listed(const int32_t (&sizes)[8]) {
  return {sizes, std::ranges::find_if(sizes, [](int32_t size) { return size <= 0; })};
}

// Adds the sizes in an input; false when they can't be sizes or one is below `least`.
bool add_sizes(const ShapeCall& call, size_t input, int64_t least, shape& target) {
  const auto count = static_cast<size_t>(rules::count(input_sizes(call, input).sizes()));
  int64_t sizes[max_rank];
  if (count > max_rank || !call.ints(input, std::span(sizes).first(count))) return false;
  return std::all_of(sizes, sizes + count, [&](int64_t size) { return size >= least && target.add(size); });
}

// The length of a list and the sizes of its elements.
int list_sizes(const ShapeCall& call, const velt_graph_fill_params& record, shape& target) {
  if (record.init_length_from_input) {
    if (!add_sizes(call, 0, 1, target))
      return call.fail(error, "VELT fill for make_list: init_length must have strictly positive entries");
  } else if (record.init_length <= 0 || !target.add(record.init_length)) {
    return call.fail(error, "VELT fill: init_length must have strictly positive entries");
  }
  if (record.elem_shape_from_input) {
    if (!add_sizes(call, record.init_length_from_input, 1, target))
      return call.fail(error, "VELT fill for make_list: elem_shape must have strictly positive entries");
  } else {
    for (const int32_t size : listed(record.elem_shape)) target.add(size);
  }
  return 0;
}

int wanted_sizes(const ShapeCall& call, const velt_graph_fill_params& record, shape& target) {
  if (record.is_list) return list_sizes(call, record, target);
  if (!record.shape_from_input) {
    for (const int32_t size : listed(record.shape)) target.add(size);
    return 0;
  }
  if (call.input().rank > 1 && rules::count(input_sizes(call).sizes()) != 1)
    return call.fail(error, "VELT fill: input shape must have rank 1");
  return add_sizes(call, 0, 0, target)
             ? 0
             : call.fail(error, "VELT fill: input shape must have positive entries");
}

template <class Record> int fill_from_record(const OpCall& call) {
  const auto& record = op_params<Record>(call);
  return fill(call, &record.value, record.value_type);
}
constexpr auto execute_fill_op = fill_from_record<velt_graph_fill_params>;

int execute_fill_like_dynamic_op(const OpCall& call) {
  return call.input_count() > 1 ? fill_from_input(call) : execute_fill_op(call);
}
int execute_fill_like_concatenated_shapes_op(const OpCall& call) {
  return op_params<velt_graph_fill_concat_params>(call).value_from_input
             ? fill_from_input(call)
             : fill_from_record<velt_graph_fill_concat_params>(call);
}

int deduce_fill_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_fill_params>(call);
  const size_t sizes = record.is_list ? record.init_length_from_input + record.elem_shape_from_input
                                      : record.shape_from_input;
  for (size_t i = 0; i < sizes; ++i)
    if (!call.has_values(i)) return leave_unknown(call);
  shape target;
  if (const int failure = wanted_sizes(call, record, target)) return failure;
  const int64_t* declared = get_tensor_declared_sizes(call.context, call.output());
  for (size_t i = 0; i < target.rank && i < call.output().rank; ++i)
    if (declared[i] >= 0 && declared[i] != target[i])
      return call.fail(error, ("VELT fill: dimension " + std::to_string(i) +
                           " of output does not have dynamic size, but the supplied shape input does not match the "
                           "corresponding output shape at this dimension")
                              .c_str());
  return write_sizes(call, {}, target);
}

int deduce_fill_like_concatenated_shapes_shape(const ShapeCall& call) {
  const auto& record = op_params<velt_graph_fill_concat_params>(call);
  const auto rank = static_cast<size_t>(record.rank);
  shape target;
  for (size_t k = 0, next = rank; k < rank; ++k) {
    const size_t number = record.from_shape[k] ? next++ : k;
    if (!call.has_values(number)) return leave_unknown(call);
    int64_t value;
    if (!call.ints(number, {&value, 1})) return -1;
    if (record.from_shape[k]) {
      const shape sizes = input_sizes(call, k);
      if (sizes.rank == 0) return -1;
      value = sizes[rules::find_axis(value, sizes.rank).value_or(0)];      // as a gather reads it
    } else if (value < 0) {
      return call.fail(error, "VELT fill: input shape must have positive entries");
    }
    target.add(value);
  }
  return write_sizes(call, {}, target);
}

constexpr KernelRow non_zero_row() {
  KernelRow row =
      kernel_without_params(named<KERNEL_MISC_NON_ZERO>, 1, 1, with_views<execute_non_zero_op>, deduce_non_zero_shape);
  row.verify = [](const Operands& operands) {
    return operands.output().rank == 2 && is_int32(operands, operands.output());
  };
  return row;
}

constexpr KernelRow rows[] = {
    kernel<velt_graph_one_hot_params>(named<KERNEL_MISC_ONE_HOT>, 1, 1, with_views<execute_one_hot_op>,
                                      deduce_one_hot_shape),
    kernel<velt_graph_fill_params>(named<KERNEL_MISC_FILL>, 1, 0, execute_fill_op, deduce_fill_shape),
    non_zero_row(),
    kernel<velt_graph_fill_params>(named<KERNEL_MISC_FILL_LIKE_DYNAMIC>, 1, 1, execute_fill_like_dynamic_op,
                                   deduce_same_shape),
    kernel<velt_graph_fill_params>(named<KERNEL_MISC_FILL_DYNAMIC_VALUE>, 1, 1, fill_from_input, deduce_fill_shape),
    kernel<velt_graph_fill_concat_params>(named<KERNEL_MISC_FILL_LIKE_CONCATTED_SHAPES>, 1, 0,
                                          execute_fill_like_concatenated_shapes_op,
                                          deduce_fill_like_concatenated_shapes_shape),
    kernel<velt_graph_range_1d_params>(named<KERNEL_RANGE_1D_GENERIC>, 1, 0, execute_range_1d_op,
                                       deduce_range_1d_length),
    kernel<velt_graph_range_1d_params>(named<KERNEL_RANGE_1D_GATHER_SHAPE>, 1, 2, execute_range_1d_like_op,
                                       deduce_range_1d_gather_shape_length),
    kernel<velt_graph_range_1d_params>(named<KERNEL_RANGE_1D_N_ELEMENTS>, 1, 1, execute_range_1d_like_op,
                                       deduce_range_1d_n_elements_length),
};

}  // namespace

extern const std::span<const KernelRow> fill_kernels = rows;

}  // namespace velt
