#include "ops/sorting/classic/top_k.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/sorting/top_k.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

// Returns whether a result has k elements along the axis, and the sizes of the input along all other axes. Logs an
// error if it doesn't.
bool check_result_shape(const char* name, const view& result, const view& input, size_t axis, size_t k) {
  view expected_shape = input;
  expected_shape.size[axis] = result.size[axis];
  if (!have_same_sizes(result, expected_shape))
    return log_error("VELT TopK: %s tensor is not consistent with input tensor\n", name);
  if (result.size[axis] != k)
    return log_error("VELT TopK: %s tensor size[%zu]=%zu should be K=%zu\n", name, axis, result.size[axis], k);
  return true;
}

// Returns 0 if the descriptors of VELTDirectApplyTopK are valid and their types match. Otherwise logs an error and
// returns -1. `best_indices` is null if the indices aren't needed.
int check_top_k_descriptors(const VELTNDArrayDescriptor* input, const VELTNDArrayDescriptor* best_values,
                            const VELTNDArrayDescriptor* best_indices) {
  if (!input || validate_ndarray_descriptor(*input) != 0)
    return report_failure_with_errno("VELT TopK: input descriptor is illegal");
  if (!best_values || validate_ndarray_descriptor(*best_values) != 0)
    return report_failure_with_errno("VELT TopK: best_values descriptor is illegal");
  if (best_values->data_type != input->data_type)
    return report_failure_with_errno(
        "VELT TopK: best_values data type has to match input data type for this operation\n");
  if (best_indices && !is_top_k_index_type(best_indices->data_type))
    return report_failure_with_errno(
        "VELT TopK: Unsupported best_indices data type for this operation (supported data types are: int32, "
        "uint16)\n");
  return 0;
}

// Returns 0 if the types and shapes of the operands of VELTDirectApplyInTopK are supported. Otherwise logs an error and
// returns its code: -2 or -3 for a shape, and -1 for a type.
int check_in_top_k_operands(const view& columns, const view& test_indices, const view& result) {
  if (test_indices.data_type != VELTDataTypeInt32)
    return report_failure_with_errno(
        "VELT InTopK: Unsupported test_indices data type for this operation (supported data types are: int32)\n");
  if (result.data_type != VELTDataTypeBoolean)
    return report_failure_with_errno(
        "VELT InTopK: Unsupported output data type for this operation (supported data types are: boolean)\n");
  const auto report_shape_error = [](const char* name, int status) {
    log_error("VELT InTopK: input tensor with axis removed is not congruent with %s tensor\n", name);
    return status;
  };
  if (test_indices.rank != columns.rank) return report_shape_error("test_indices", -2);
  if (result.rank != columns.rank) return report_shape_error("output", -3);
  if (!have_same_sizes(test_indices, columns)) return report_shape_error("test_indices", -2);
  if (!have_same_sizes(result, columns)) return report_shape_error("output", -2);
  if (columns.data_type != VELTDataTypeFloat32 && columns.data_type != VELTDataTypeFloat16)
    return report_failure_with_errno(
        "VELT InTopK: Unsupported input data type for this operation (supported data types are: fp32, fp16)\n");
  return 0;
}

// A column of fp32 or fp16 elements.
struct input_column {
  const void* first_element;
  VELTDataType type;
  ptrdiff_t stride;
  size_t length;

  float load(size_t position) const {
    const void* const element = element_ptr(first_element, type, static_cast<ptrdiff_t>(position) * stride);
    if (type == VELTDataTypeFloat32) return *static_cast<const float*>(element);
    return to_float(*static_cast<const half*>(element));
  }
};

// Returns whether the element at `position` is among the k largest ones of the column. `search` must have been prepared
// for this k, or for the column's length if k is larger.
bool is_in_top_k(const input_column& column, int32_t position, size_t k, top_k_search& search) {
  if (k == 0 || position < 0 || static_cast<size_t>(position) >= column.length) return false;
  // If the column has fewer than k elements, all its elements except NaNs are among the k largest.
  if (k > column.length) return !std::isnan(column.load(static_cast<size_t>(position)));
  search.search_column(column.first_element, column.stride);
  const size_t position_of_smallest = search.positions()[k - 1];
  return column.load(static_cast<size_t>(position)) >= column.load(position_of_smallest);
}

// Stores for each column whether its element at the test position is among the k largest ones. The three views have the
// same sizes, with one element for each column. In `columns`, this is the first element of the column, whose other
// elements follow at the distance `element_stride`. Returns false if memory is exhausted.
bool test_columns(const view& results, const view& test_positions, const view& columns, ptrdiff_t element_stride,
                  size_t column_length, size_t k) {
  // A search needs at least one element and one result, even if it isn't used.
  constexpr bool ascending = false;
  const size_t search_length = std::max<size_t>(column_length, 1);
  top_k_search search(columns.data_type, ascending, search_length, std::clamp<size_t>(k, 1, search_length));
  if (!search) return false;

  loop_nest<3> nest;
  for (size_t d = 0; d < columns.rank; ++d)
    nest.add_dimension(columns.size[d], {results.stride[d], test_positions.stride[d], columns.stride[d]});
  for_each_run(nest, all_runs(nest), [&](const auto& offsets, size_t) {
    const auto [result_offset, test_offset, column_offset] = offsets;
    const input_column column = {.first_element = element_ptr(columns, column_offset),
                                 .type = columns.data_type,
                                 .stride = element_stride,
                                 .length = column_length};
    const int32_t test_position = static_cast<const int32_t*>(test_positions.data)[test_offset];
    static_cast<uint8_t*>(results.data)[result_offset] = is_in_top_k(column, test_position, k, search);
  });
  return true;
}

}  // namespace

// Finds the k best elements along `axis` for a batch of tensors. The strides are the distances between batch items.
// Returns 0, or logs an error and returns its code: -3 for the shape of the values, -2 for the indices, otherwise -1.
int top_k_direct_apply(size_t k, size_t axis, bool ascending, size_t batch_size, const VELTNDArrayDescriptor* input,
                       size_t input_stride, const VELTNDArrayDescriptor* best_values, size_t values_stride,
                       const VELTNDArrayDescriptor* best_indices, size_t indices_stride) {
  const bool needs_indices = best_indices && best_indices->data;
  if (const int status = check_top_k_descriptors(input, best_values, needs_indices ? best_indices : nullptr))
    return status;

  view in, values, indices;
  if (ndarray_to_canonical(*input, in) != 0) return -1;
  if (ndarray_to_canonical(*best_values, values) != 0) return -1;
  if (axis >= in.rank)
    return report_failure_with_errno("VELT TopK: invalid axis value %zu (input tensor has %zu dimensions)\n", axis,
                                     in.rank);
  if (!check_result_shape("best_values", values, in, axis, k)) return -3;
  if (needs_indices) {
    if (ndarray_to_canonical(*best_indices, indices) != 0) return -2;
    if (!check_result_shape("best_indices", indices, in, axis, k)) return -2;
  }
  if (!supports_top_k(in.data_type))
    return report_failure_with_errno(
        "VELT TopK: Unsupported input data type for this operation (supported data types are: fp32, fp16)\n");
  // Without indices, their type is 0, and only the length of a column is checked.
  if (!can_hold_top_k_positions(in.size[axis], indices.data_type))
    return report_failure_with_errno("VELT TopK: %s\n", index_type_too_small);
  const bool lacks_input = !in.data && element_count(in) != 0;
  if (element_count(values) != 0 && (!values.data || lacks_input))
    return report_failure_with_errno("VELT TopK: input and best_values must have data");

  const view input_batch = add_batch_dimension(in, batch_size, input_stride);
  const view values_batch = add_batch_dimension(values, batch_size, values_stride);
  const view indices_batch = needs_indices ? add_batch_dimension(indices, batch_size, indices_stride) : view{};
  if (!find_top_k(input_batch, values_batch, indices_batch, axis, ascending))
    return report_failure_with_errno("VELT TopK: out of memory");
  return 0;
}

// Tests for each column of the input whether one of its elements is among the k largest ones. A column has the elements
// along `axis`, and `test_indices` has the position of the tested element in each column. The output has a boolean for
// each column.
int in_top_k_direct_apply(size_t k, size_t axis, size_t batch_size, const VELTNDArrayDescriptor* input,
                          size_t input_stride, const VELTNDArrayDescriptor* test_indices, size_t test_indices_stride,
                          const VELTNDArrayDescriptor* output, size_t output_stride) {
  view in, test_view, result;
  if (!input || !test_indices || !output || ndarray_to_canonical(*input, in) != 0 ||
      ndarray_to_canonical(*test_indices, test_view) != 0 || ndarray_to_canonical(*output, result) != 0)
    return report_failure_with_errno("VELT InTopK: invalid descriptor");
  if (axis >= in.rank)
    return report_failure_with_errno("VELT InTopK: invalid axis value %zu (input tensor has %zu dimensions)\n", axis,
                                     in.rank);
  view column_shape = in;   // shape of the input without the axis; a single element if the input is a vector
  if (in.rank == 1) column_shape.size[0] = 1;
  else select_index(column_shape, axis, 0);
  if (const int status = check_in_top_k_operands(column_shape, test_view, result)) return status;
  if (element_count(column_shape) == 0 || batch_size == 0) return 0;
  if (!in.data || !test_view.data || !result.data)
    return report_failure_with_errno("VELT InTopK: all tensors must have data");
  const size_t column_length = in.size[axis];
  if (!can_hold_top_k_positions(column_length, no_data_type))  // the positions aren't stored
    return report_failure_with_errno("VELT InTopK: %s\n", index_type_too_small);

  const view results = add_batch_dimension(result, batch_size, output_stride);
  const view test_positions = add_batch_dimension(test_view, batch_size, test_indices_stride);
  const view columns = add_batch_dimension(column_shape, batch_size, input_stride);
  if (!test_columns(results, test_positions, columns, in.stride[axis], column_length, k))
    return report_failure_with_errno("VELT InTopK: out of memory");
  return 0;
}

}  // namespace velt
