// What executors and shape routines ask of a graph: operands, parameters, current shapes, data. The graph was
// verified when it was opened, so these only assert.
#pragma once

#include "foundation/view.h"
#include "graph/ir/graph_view.h"

#include <cassert>
#include <type_traits>

namespace velt {

// Operands: outputs 0 to n - 1, then inputs.
const IR::SerializedTensor& get_op_tensor(const GraphInternal& context, const IR::SerializedOperationV3& op, size_t operand);
const std::byte* get_op_params(const GraphInternal& context, const IR::SerializedOperationV3& op);
std::byte* get_op_persistent_memory(const GraphInternal& context, const IR::SerializedOperationV3& op);   // or null

// Shapes, outermost dimension first; a negative entry is not known yet.
const int64_t* get_tensor_sizes(const GraphInternal& context, const IR::SerializedTensor& tensor);
const int64_t* get_tensor_declared_sizes(const GraphInternal& context, const IR::SerializedTensor& tensor);
const int64_t* get_tensor_strides(const GraphInternal& context, const IR::SerializedTensor& tensor);     // null: packed
const uint16_t* get_tensor_interleave_factors(const GraphInternal& context, const IR::SerializedTensor& tensor);
VELTDataType get_tensor_data_type(const GraphInternal& context, const IR::SerializedTensor& tensor);

// Bytes that the data spans with the current shape: 0 when a size is 0, -1 while a size is unknown or when
// the number does not fit.
int64_t get_tensor_byte_size(const GraphInternal& context, const IR::SerializedTensor& tensor);

// The first element, or null when the caller's argument does not fit (a message tells why) or there is none.
void* get_tensor_data(const GraphInternal& context, const IR::SerializedTensor& tensor);

// The tensor with its current shape and its data; `make_tensor_shape_view` leaves the data null and checks
// nothing. Dimension 0 is the slowest. The sizes are copied: make the view when they are final. An unknown
// size comes out as a huge one, so test with `has_unknown_size` first where sizes may be unknown.
view make_tensor_view(const GraphInternal& context, const IR::SerializedTensor& tensor);
view make_tensor_shape_view(const GraphInternal& context, const IR::SerializedTensor& tensor);
bool has_unknown_size(const GraphInternal& context, const IR::SerializedTensor& tensor);

// After new current sizes were written: recomputes the strides that depend on them.
void update_tensor_strides(GraphInternal& context, const IR::SerializedTensor& tensor);

}  // namespace velt
