// Accessors of a graph: operands, parameters, current shapes, constants. The graph was verified when it was opened, so
// they check their arguments with assertions only.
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
// Returns the tensor that owns the memory of `id`: the end of its chain of views, or the tensor itself.
inline const IR::SerializedTensor& get_storage_root(const GraphView& graph, IR::TensorId id) {
  while (id.storage() == IR::Storage::view) id = get_tensor(graph, id).target();
  return get_tensor(graph, id);
}
// Whether two tensors begin at the same byte. Loops that update a variable in place have such tensors.
inline bool have_same_address(const GraphView& graph, IR::TensorId a, IR::TensorId b) {
  const auto locate = [&](IR::TensorId id) {
    uint64_t offset = 0;
    for (; id.storage() == IR::Storage::view; id = get_tensor(graph, id).target())
      offset += get_tensor(graph, id).data_offset;
    return std::pair(id.word, offset);
  };
  return locate(a) == locate(b);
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
inline const std::byte* get_op_params(const GraphView& graph, const IR::SerializedOperationV3& op) {
  return graph.operation_params.data() + op.param_offset;
}
// Returns the parameters as a record. `verify_image` has checked their size against the kernel's row.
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

// Return texts of the debug information, or "<no debug info>" if the graph has none.
const char* get_op_description(const GraphView& graph, uint64_t operation);
const char* get_op_name(const GraphView& graph, uint64_t operation);
const char* get_tensor_debug_name(const GraphView& graph, uint64_t tensor);

// --- Shapes: the outermost dimension is first; negative sizes and strides are not known yet -----------

// The fields of a tensor's block in a shape area. Those that its layout doesn't have are null or 0.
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
  // Fast path for nearly all tensors.
  const auto* const words = reinterpret_cast<const int64_t*>(block);
  const bool has_strides = tensor.layout != IR::Layout::plain;
  return {.data_type = static_cast<VELTDataType>(words[0]), .rank = tensor.rank, .sizes = words + 1,
          .strides = has_strides ? words + 1 + tensor.rank : nullptr};
}
// Returns the bytes from the first element to the last. 0 if a size is 0; -1 if a size or stride is unknown, or if the
// result doesn't fit into 64 bits.
int64_t compute_byte_size(const TensorShape& shape);
// Whether the memory has room for every element, as far as the shape is known. With strides of 0 or other overlaps, a
// few bytes can stand for any number of elements: they may be read, but writing them could take years.
bool holds_its_elements(const TensorShape& shape);

// Returns the base of a mutable version, which has no memory of its own. Returns other tensors as they are.
inline const IR::SerializedTensor& resolve_mutable_version(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return tensor.layout == IR::Layout::mutable_version ? get_tensor(graph, tensor.target()) : tensor;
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
  // All shape blocks but those of mutable versions begin with the data type.
  const uint64_t offset = resolve_mutable_version(graph, tensor).shape_offset;
  return static_cast<VELTDataType>(*reinterpret_cast<const uint64_t*>(graph.declared_shape_area.data() + offset));
}
bool has_unknown_size(const GraphView& graph, const IR::SerializedTensor& tensor);
inline int64_t get_tensor_byte_size(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return compute_byte_size(get_tensor_shape(graph, tensor));
}

// Whether a view with its current sizes lies inside its target.
bool is_view_in_bounds(const GraphView& graph, const IR::SerializedTensor& tensor);

// Computes the strides of a tensor with the given sizes, in elements. Declared strides stay; for dynamic ones, rows are
// padded to a multiple of `row_alignment` bytes. A stride is -1 if it depends on an unknown size or overflows.
void compute_strides(const TensorShape& declared, uint64_t row_alignment, const int64_t* sizes, int64_t* strides);
void compute_strides(const IR::SerializedTensor& tensor, const TensorShape& declared, const int64_t* sizes,
                     int64_t* strides);
// Returns the bytes by which a state advances in each execution, or `IR::dynamic_size` if the context sets the number
// of elements. Returns nullopt if the tensor is not a state of a streaming function.
std::optional<int64_t> get_streaming_advance(const GraphView& graph, const IR::SerializedTensor& tensor);

// Returns the layout code of a first-major descriptor. A scalar is described as one element.
constexpr VELTDataLayout first_major_layout(uint32_t rank) { return 0x8001 + ((rank ? rank : 1) << 16); }

// Returns the first element of a constant, or null if the weights are separate and haven't been set yet.
inline const void* get_constant_data(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return graph.data_section.data() ? graph.data_section.data() + tensor.data_offset : nullptr;
}

// Returns a view with the tensor's current shape and no data; dimension 0 is the outermost. The view has a copy of the
// sizes, so make it when they are final. An unknown size becomes a huge one: test with `has_unknown_size` if there may
// be any. Striped tensors get packed strides; `get_tensor_shape(...).storage()` describes their real layout.
view make_tensor_shape_view(const GraphView& graph, const IR::SerializedTensor& tensor);

// Returns the offset of an element, in elements, from its row-major index.
constexpr ptrdiff_t compute_element_offset(const view& tensor, uint64_t index) {
  ptrdiff_t offset = 0;
  for (size_t k = tensor.rank; k-- > 0; index /= tensor.size[k])
    offset += static_cast<ptrdiff_t>(index % tensor.size[k]) * tensor.stride[k];
  return offset;
}

// Returns a first-major descriptor of a view.
VELTNDArrayDescriptor tensor_view_to_ndarray_descriptor(const view& tensor);

}  // namespace velt
