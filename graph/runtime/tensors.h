// Accessors for the data and the writable shapes of a context's tensors.
#pragma once

#include "graph/ir/access.h"
#include "graph/ir/memory_plan.h"
#include "graph/runtime/context.h"

namespace velt {

// Whether the current size of a tensor is known and fits into the memory that the library has allocated for the tensor.
// If not, the tensor has no data until `ensure_capacity` allocates more memory, so an executor can't write beyond the
// end.
inline bool fits_capacity(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  return context.tensor_capacities.empty() || !(context.tensor_capacities[tensor.id.index()] & outgrown_flag);
}
// Updates what `fits_capacity` returns, after a size has changed. `SizeWriter` calls this function.
void update_outgrown_flag(GraphInternal& context, const IR::SerializedTensor& tensor);

// What happens to the elements of a tensor that gets more memory. Tensors that grow step by step keep their content.
enum class OldContent { discard, keep };

// Whether the library allocates the memory of an output, because the caller has passed none.
inline bool is_allocated_by_library(const GraphInternal& context, const IR::SerializedTensor& output) {
  const uint64_t output_index = output.id.index() - get_subgraph_function(context, output.subgraph).first_tensor;
  return output_index < context.outputs_to_allocate.size() && context.outputs_to_allocate[output_index];
}

// Returns the address that was planned for a workspace tensor, even if the tensor has become too large for its memory.
inline std::byte* get_workspace_address(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const uint32_t function = context.subgraphs[tensor.subgraph].function;
  if (context.workspace_address_states[function]) return reinterpret_cast<std::byte*>(tensor.data_offset);
  return context.workspace_bindings[function].address + tensor.data_offset;
}
// Returns the memory that was planned for a tensor. This memory is smaller than the tensor if fused operations needn't
// write the tensor, and empty before planning.
std::span<std::byte> get_workspace_memory(const GraphInternal& context, const IR::SerializedTensor& tensor);

void* get_non_workspace_data(const GraphInternal& context, const IR::SerializedTensor& tensor);
// Returns the first element of a tensor. Returns null if there is no data, or if the caller's argument doesn't match
// the tensor; then an error was logged.
inline void* get_tensor_data(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  if (tensor.id.storage() != IR::Storage::workspace) return get_non_workspace_data(context, tensor);
  // Fast path for workspace tensors, since nearly all operands are in the workspace.
  if (tensor.subgraph >= context.first_unplanned_subgraph) return nullptr;
  if (!fits_capacity(context, tensor)) return nullptr;
  return get_workspace_address(context, tensor);
}

// Returns the first element of a floating-point tensor, or nullopt if it has no data.
std::optional<float> get_tensor_scalar_as_float(const GraphInternal& context, const IR::SerializedTensor& tensor);

// Returns a view of a tensor with its current shape and its data.
view make_tensor_view(const GraphInternal& context, const IR::SerializedTensor& tensor);

inline std::byte* get_op_persistent_memory(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  return op.persistent_offset == IR::none ? nullptr : context.persistent_memory + op.persistent_offset;
}

// Whether the graph declares all sizes of a tensor, so that they are the same in all executions.
bool has_static_sizes(const GraphView& graph, const IR::SerializedTensor& tensor);

// Writable pointers to the current sizes and strides of a tensor.
struct WritableShape { int64_t* sizes; int64_t* strides; };
inline WritableShape writable_shape(GraphInternal& context, const IR::SerializedTensor& tensor) {
  const TensorShape shape = get_tensor_shape(context, tensor);
  return {const_cast<int64_t*>(shape.sizes), const_cast<int64_t*>(shape.strides)};
}
// Recomputes the strides that depend on dynamic sizes. Call this after current sizes were written.
void update_tensor_strides(GraphInternal& context, const IR::SerializedTensor& tensor);

}  // namespace velt
