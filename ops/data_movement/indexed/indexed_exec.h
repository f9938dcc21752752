// Functions that execute gathers and scatters, including reads from lists and writes to lists, and infer the shapes of
// their results.
#pragma once

#include "graph/runtime/op_call.h"
#include "ops/data_movement/indexed/indexed_copy.h"
#include "ops/data_movement/indexed/records.h"

#include <velt/qef/shape.h>

#include <string>

namespace velt {

// The operands of a gather or scatter. The `indices` select slices of the tensor `indexed`, and `gathered` holds the
// selected slices. `plan` is nullopt if the shapes of the three tensors don't match.
struct indexed_operands {
  view indexed, indices, gathered;
  std::optional<access_plan> plan;
  invalid_index_policy index_policy = invalid_index_policy::reject;

  indexed_tensors tensors() const { return {indexed, indices, gathered}; }
};
indexed_operands load_gather_operands(const OpCall& call);

// Plans how to access the slices or elements that the indices select. Returns nullopt if the shapes of the tensors
// don't match. `axis` isn't used for tuples, and `batch_dims` isn't used for elements.
std::optional<access_plan> plan_access_of_form(index_form form, const indexed_tensors& tensors, int32_t axis,
                                               int32_t batch_dims);
// Returns what happens to an index that is out of range, from a field of the operation's parameters.
invalid_index_policy decode_index_policy(uint32_t index_policy_code);

int execute_gather_op(const OpCall& call);
int deduce_gather_shape(const ShapeCall& call);
int execute_scatter_op(const OpCall& call);            // also executes writes to lists
int deduce_scatter_shape(const ShapeCall& call);
int execute_list_length_op(const OpCall& call);

// Sets `result` to the shape of a gather's output. Returns the reason if the shapes don't match, and otherwise an empty
// string. `axis` isn't used for tuples, and `batch_dims` isn't used for elements.
std::string infer_gather_shape(index_form form, const QEF::shape& x, const QEF::shape& indices, int64_t axis,
                               int64_t batch_dims, QEF::shape& result);
// The same for a scatter, whose output has the shape of x.
std::string infer_scatter_shape(index_form form, const QEF::shape& x, const QEF::shape& indices,
                                const QEF::shape& updates, int64_t axis, QEF::shape& result);

}  // namespace velt
