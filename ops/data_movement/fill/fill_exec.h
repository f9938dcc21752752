// Functions that execute the operations `one_hot`, `non_zero` and those that write ranges of numbers, functions that
// infer the shapes of their results, and functions that fill tensors.
#pragma once

#include "graph/runtime/op_call.h"

#include <optional>
#include <span>

namespace velt {

// These functions execute the operations `one_hot` and `non_zero`. `out` is a view of the output, and `in` or `indices`
// a view of the first input. `execute_one_hot_op` returns `index_out_of_range` if an index isn't less than the length
// of the one-hot vectors.
int execute_one_hot_op(const OpCall& call, const view& out, const view& indices);
int execute_non_zero_op(const OpCall& call, const view& out, const view& in);
int deduce_one_hot_shape(const ShapeCall& call);
int deduce_non_zero_shape(const ShapeCall& call);

int execute_range_1d_op(const OpCall& call);
int execute_range_1d_like_op(const OpCall& call);
int deduce_range_1d_length(const ShapeCall& call);
int deduce_range_1d_gather_shape_length(const ShapeCall& call);
int deduce_range_1d_n_elements_length(const ShapeCall& call);

// Returns a pointer to the first element of a tensor, or null if the tensor is empty.
const void* first_element_ptr(const GraphInternal& context, const IR::SerializedTensor& tensor);

// Reads the first element of an integer input. Returns nullopt if the input has no elements, no data or another type.
template <class Call> std::optional<int64_t> read_int_input(const Call& call, size_t input_index) {
  int64_t value = 0;
  if (!read_ints(call.context, call.input(input_index), std::span(&value, 1))) return std::nullopt;
  return value;
}

// Fills `out` with a single value. `element` points to this value, which has the type of `out`.
void fill_view(const view& out, const void* element, bool single_thread = true);

}  // namespace velt
