// Accessors for the operands, parameters, shapes and constants of a graph. They check their arguments only with
// assertions, because the graph was verified when it was opened.
#pragma once

#include "foundation/view.h"
#include "graph/ir/graph_view.h"

#include <cassert>
#include <utility>

namespace velt {

// --- Records ----------------------------------------------------------------------------------------

inline const IR::SerializedTensor& get_tensor(const GraphView& graph, IR::TensorId id) {
  assert(id.index() < graph.tensors.size());
  return graph.tensors[id.index()];
}
// Returns the tensor that owns the memory of `id`: the last target in a chain of views, or the tensor itself if it
// isn't a view.
inline const IR::SerializedTensor& get_storage_root(const GraphView& graph, IR::TensorId id) {
  while (id.storage() == IR::Storage::view) id = get_tensor(graph, id).target();
  return get_tensor(graph, id);
}
// Whether two tensors begin at the same byte of memory. This is the case if a loop updates a variable in place.
inline bool have_same_address(const GraphView& graph, IR::TensorId a, IR::TensorId b) {
  const auto resolve_address = [&](IR::TensorId id) {
    uint64_t offset_in_root = 0;
    while (id.storage() == IR::Storage::view) {
      const IR::SerializedTensor& view = get_tensor(graph, id);
      offset_in_root += view.data_offset;
      id = view.target();
    }
    return std::pair(id.word, offset_in_root);
  };
  return resolve_address(a) == resolve_address(b);
}

// Returns the operands of an operation: its outputs, then its inputs.
inline std::span<const IR::TensorId> get_op_operands(const GraphView& graph,
                                                     const IR::SerializedOperationV3& op) {
  const auto* first = reinterpret_cast<const IR::TensorId*>(graph.operand_lists.data() + op.operand_offset);
  return {first, size_t{op.output_count} + op.input_count};
}
inline const IR::SerializedTensor& get_op_tensor(const GraphView& graph, const IR::SerializedOperationV3& op,
                                                 size_t operand) {
  assert(operand < size_t{op.output_count} + op.input_count);
  return get_tensor(graph, get_op_operands(graph, op)[operand]);
}
inline std::span<const IR::TensorId> get_op_outputs(const GraphView& graph, const IR::SerializedOperationV3& op) {
  return get_op_operands(graph, op).first(op.output_count);
}
inline std::span<const IR::TensorId> get_op_inputs(const GraphView& graph, const IR::SerializedOperationV3& op) {
  return get_op_operands(graph, op).subspan(op.output_count);
}
inline const std::byte* get_op_params(const GraphView& graph, const IR::SerializedOperationV3& op) {
  return graph.operation_params.data() + op.param_offset;
}
// Returns the parameters of an operation. `verify_graph` has checked that they are at least as large as the record that
// the kernel expects.
template <class Record> const Record& op_params(const GraphView& graph, const IR::SerializedOperationV3& op) {
  assert(op.param_size >= sizeof(Record));
  return *reinterpret_cast<const Record*>(get_op_params(graph, op));
}
inline uint64_t get_op_index(const GraphView& graph, const IR::SerializedOperationV3& op) {
  return static_cast<uint64_t>(&op - graph.operations.data());
}

// Returns the range of a function's operations, including those of its nested subgraphs.
IR::SerializedSubgraph::span get_function_op_range(const GraphView& graph,
                                                   const IR::SerializedFunction& function);
bool any_function_has_dynamic_sizes(const GraphView& graph);

std::span<const uint32_t> get_function_attributes(const GraphView& graph, const IR::SerializedFunction& function);
bool function_is_streaming(const GraphView& graph, const IR::SerializedFunction& function);

inline const IR::SerializedFunction& get_subgraph_function(const GraphView& graph, uint32_t subgraph) {
  return graph.functions[graph.subgraphs[subgraph].function];
}
// Returns the operations of a subgraph, without those of its nested subgraphs.
inline std::span<const IR::SerializedOperationV3> get_subgraph_operations(const GraphView& graph, uint32_t subgraph) {
  const auto [begin, end] = graph.subgraphs[subgraph].operations();
  return graph.operations.subspan(begin, end - begin);
}
// Returns the operations of a subgraph and of all subgraphs nested in it.
inline std::span<const IR::SerializedOperationV3> get_nested_operations(const GraphView& graph, uint32_t subgraph) {
  const IR::SerializedSubgraph& first = graph.subgraphs[subgraph];
  const IR::SerializedSubgraph& last = graph.subgraphs[first.last_nested];
  return graph.operations.subspan(first.first_operation, last.operations().end - first.first_operation);
}

// Return a text from the debug information, or "<no debug info>" if the graph has none.
const char* get_op_description(const GraphView& graph, uint64_t operation);
const char* get_op_name(const GraphView& graph, uint64_t operation);
const char* get_tensor_debug_name(const GraphView& graph, uint64_t tensor);

// --- Shapes: dimension 0 is the outermost one; negative sizes and strides are unknown ------------------

// The shape, strides and data type of a tensor. The pointers refer to the section of the graph that contains all
// shapes. Fields that the layout of the tensor doesn't have are null or 0.
struct TensorShape {
  VELTDataType data_type = 0;
  uint32_t rank = 0;
  const int64_t* sizes = nullptr;
  const int64_t* strides = nullptr;            // in elements
  const uint16_t* interleave_factors = nullptr;
  uint32_t stripe_width = 0, stripe_alignment = 0, interleave = 0;

  StorageInfo storage() const { return {data_type, stripe_width, stripe_alignment, uint8_t(interleave)}; }
};
TensorShape decode_shape_block(const std::byte* block, const IR::SerializedTensor& tensor);
inline TensorShape read_shape(std::span<const std::byte> shape_area, const IR::SerializedTensor& tensor) {
  const std::byte* const block = shape_area.data() + tensor.shape_offset;
  if (tensor.layout > IR::Layout::strided_dynamic) return decode_shape_block(block, tensor);
  // Fast path for the plain and strided layouts, which nearly all tensors have. Their blocks contain the data type, the
  // sizes and the strides, with 8 bytes for each value.
  const auto* const data_type = reinterpret_cast<const int64_t*>(block);
  const int64_t* const sizes = data_type + 1;
  const int64_t* const strides = sizes + tensor.rank;
  const bool has_strides = tensor.layout != IR::Layout::plain;
  return {.data_type = static_cast<VELTDataType>(*data_type), .rank = tensor.rank, .sizes = sizes,
          .strides = has_strides ? strides : nullptr};
}
// Returns the number of bytes from the first to the last element. Returns 0 if the tensor is empty, and -1 if a size or
// stride is unknown or the result doesn't fit into 64 bits.
int64_t compute_byte_size(const TensorShape& shape);
// Whether the memory of a tensor is large enough for all its elements, as far as the shape is known. Returns false if
// elements overlap, such as those of a dimension with stride 0. Kernels may read such tensors, but must not write them:
// a small tensor could have so many elements that writing them would take years. If no declared stride is dynamic, rows
// may overlap as long as the memory is large enough.
bool has_storage_for_all_elements(const TensorShape& shape, const int64_t* declared_strides);

// A state is a tensor that keeps its value between executions. If `tensor` is a modified version of a state, returns
// the first version, which owns the memory. Returns any other tensor unchanged.
inline const IR::SerializedTensor& resolve_mutable_version(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return tensor.layout == IR::Layout::mutable_version ? get_tensor(graph, tensor.target()) : tensor;
}

// Returns the version number of a modified version of a state.
inline uint64_t get_state_version(const GraphView& graph, const IR::SerializedTensor& tensor) {
  assert(tensor.layout == IR::Layout::mutable_version);
  return *reinterpret_cast<const uint64_t*>(graph.declared_shape_area.data() + tensor.shape_offset);
}

inline TensorShape get_tensor_shape(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return read_shape(graph.shape_area, resolve_mutable_version(graph, tensor));
}
inline TensorShape get_tensor_declared_shape(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return read_shape(graph.declared_shape_area, resolve_mutable_version(graph, tensor));
}
inline const int64_t* get_tensor_sizes(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return get_tensor_shape(graph, tensor).sizes;
}
inline const int64_t* get_tensor_declared_sizes(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return get_tensor_declared_shape(graph, tensor).sizes;
}
inline const uint16_t* get_tensor_interleave_factors(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return get_tensor_shape(graph, tensor).interleave_factors;
}
inline VELTDataType get_tensor_data_type(const GraphView& graph, const IR::SerializedTensor& tensor) {
  // The first word of each shape block is the data type, except for modified versions of states.
  const uint64_t offset = resolve_mutable_version(graph, tensor).shape_offset;
  return static_cast<VELTDataType>(*reinterpret_cast<const uint64_t*>(graph.declared_shape_area.data() + offset));
}
bool has_unknown_size(const GraphView& graph, const IR::SerializedTensor& tensor);
inline int64_t get_tensor_byte_size(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return compute_byte_size(get_tensor_shape(graph, tensor));
}

// Whether a view lies inside its target, with the current sizes of both.
bool is_view_in_bounds(const GraphView& graph, const IR::SerializedTensor& tensor);

// Computes the strides of a tensor from its sizes, in elements. Strides that the graph declares are kept. With dynamic
// strides, rows are padded to a multiple of `row_alignment` bytes. A stride is -1 if it depends on an unknown size or
// overflows.
void compute_strides(const TensorShape& declared_shape, uint64_t row_alignment, const int64_t* sizes, int64_t* strides);
void compute_strides(const IR::SerializedTensor& tensor, const TensorShape& declared_shape, const int64_t* sizes,
                     int64_t* strides);
// Returns by how many bytes each execution advances a state. Returns `IR::dynamic_size` if the context sets this
// number, and nullopt if the tensor isn't a state of a streaming function.
std::optional<int64_t> get_streaming_advance_bytes(const GraphView& graph, const IR::SerializedTensor& tensor);

// Returns the layout code of a descriptor whose first dimension is the outermost one. Scalars are described as vectors
// with one element.
constexpr VELTDataLayout first_major_layout(uint32_t rank) {
  constexpr VELTDataLayout layout_difference = VELTDataLayout2DFirstMajor - VELTDataLayout1DFirstMajor;
  return VELTDataLayout1DFirstMajor + (rank == 0 ? 0 : rank - 1) * layout_difference;
}

// Returns the first element of a constant, or null if the weights are separate and haven't been set yet.
inline const void* get_constant_data(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return graph.data_section.data() ? graph.data_section.data() + tensor.data_offset : nullptr;
}

// Returns a view with the current shape of a tensor, but without data. The view has a copy of the sizes, so call this
// when the sizes are final.
// - If a size is unknown, the view has a huge size instead: check `has_unknown_size` first.
// - For striped tensors, the strides are those of a contiguous tensor. `get_tensor_shape(...).storage()` describes the
//   actual layout.
view make_tensor_shape_view(const GraphView& graph, const IR::SerializedTensor& tensor);

// Returns the memory offset of an element, in elements. `index` counts the elements in row-major order.
constexpr ptrdiff_t compute_element_offset(const view& tensor, uint64_t index) {
  ptrdiff_t offset = 0;
  for (size_t k = tensor.rank; k-- > 0;) {
    const uint64_t coordinate = index % tensor.size[k];
    index /= tensor.size[k];
    offset += static_cast<ptrdiff_t>(coordinate) * tensor.stride[k];
  }
  return offset;
}

// Returns a descriptor whose first dimension is the outermost one, as in the view.
VELTNDArrayDescriptor tensor_view_to_ndarray_descriptor(const view& tensor);

}  // namespace velt
