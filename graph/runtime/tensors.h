// Tensors in a context: their data, and their current shapes for whoever writes them.
#pragma once

#include "graph/ir/access.h"
#include "graph/ir/memory_plan.h"
#include "graph/runtime/context.h"

namespace velt {

// Whether a tensor for which the library finds memory has enough for its current size, which is known then. Else it has
// no data until whoever writes it calls `make_room`: who forgets that gets a failed run, and writes nowhere.
inline bool has_room(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  return context.tensor_capacities.empty() || !(context.tensor_capacities[tensor.id.index()] & outgrown_flag);
}
// Finds that out anew. Whatever changes a size in a run does so through `OutputSizes`, which calls this.
void note_room(GraphInternal& context, const IR::SerializedTensor& tensor);

// Where a workspace tensor lies, whether it has room or not.
inline std::byte* get_workspace_place(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const uint32_t function = context.subgraphs[tensor.subgraph].function;
  if (context.workspace_addresses_resolved[function]) return reinterpret_cast<std::byte*>(tensor.data_offset);
  return context.workspace_bindings[function].address + tensor.data_offset;
}
// The memory that it got: less than its size if operations that run as one leave it out. Empty before it is planned.
std::span<std::byte> get_workspace_room(const GraphInternal& context, const IR::SerializedTensor& tensor);

void* get_other_tensor_data(const GraphInternal& context, const IR::SerializedTensor& tensor);
// The first element, or null when the caller's argument does not fit (a message tells why) or there is none.
inline void* get_tensor_data(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  if (tensor.id.storage() != IR::Storage::workspace) return get_other_tensor_data(context, tensor);
  // Nearly every operand of every operation comes this way.
  if (tensor.subgraph >= context.unplanned_from) return nullptr;
  if (!has_room(context, tensor)) return nullptr;
  return get_workspace_place(context, tensor);
}

// The first element of a floating-point tensor; nothing without data.
std::optional<float> get_tensor_scalar_as_float(const GraphInternal& context, const IR::SerializedTensor& tensor);

// `make_tensor_shape_view` with the data.
view make_tensor_view(const GraphInternal& context, const IR::SerializedTensor& tensor);

inline std::byte* get_op_persistent_memory(const GraphInternal& context, const IR::SerializedOperationV3& op) {
  return op.persistent_offset == IR::none ? nullptr : context.persistent_memory + op.persistent_offset;
}

// The current shape, for whoever writes it.
struct CurrentShape { int64_t* sizes; int64_t* strides; };
inline CurrentShape current_shape(GraphInternal& context, const IR::SerializedTensor& tensor) {
  const TensorShape shape = get_tensor_shape(context, tensor);
  return {const_cast<int64_t*>(shape.sizes), const_cast<int64_t*>(shape.strides)};
}
// After new current sizes were written: recomputes the strides that depend on them.
void update_tensor_strides(GraphInternal& context, const IR::SerializedTensor& tensor);

}  // namespace velt
