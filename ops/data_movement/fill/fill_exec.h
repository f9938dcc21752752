// Executors and shape routines of operations that make tensors from numbers and places.
#pragma once

#include "graph/runtime/op_call.h"

namespace velt {

// These two are for `with_views`. An index outside the vectors is an `index_out_of_range`.
int execute_one_hot_op(const OpCall& call, const view& to, const view& indices);
int execute_non_zero_op(const OpCall& call, const view& to, const view& from);
int deduce_one_hot_shape(const ShapeCall& call);
int deduce_non_zero_shape(const ShapeCall& call);

int execute_range_1d_op(const OpCall& call);
int execute_range_1d_like_op(const OpCall& call);
int deduce_range_1d_length(const ShapeCall& call);
int deduce_range_1d_gather_shape_length(const ShapeCall& call);
int deduce_range_1d_n_elements_length(const ShapeCall& call);

// Where the first element of a tensor lies; null when there is none.
const void* first_element(const GraphInternal& context, const IR::SerializedTensor& tensor);

// One element everywhere in a tensor.
void fill_view(const view& to, const void* element, bool single_thread = true);

}  // namespace velt
