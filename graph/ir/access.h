// What one asks of a graph: operands, parameters, current shapes, constants. It was verified when it was opened, so
// these only assert.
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
// The tensor in whose memory another one lies: what views look into, or itself.
inline const IR::SerializedTensor& get_storage_root(const GraphView& graph, IR::TensorId id) {
  while (id.storage() == IR::Storage::view) id = get_tensor(graph, id).target();
  return get_tensor(graph, id);
}
// Whether two tensors begin at the same place of one memory: loops update their variables so.
inline bool have_same_address(const GraphView& graph, IR::TensorId a, IR::TensorId b) {
  const auto locate = [&](IR::TensorId id) {
    uint64_t offset = 0;
    for (; id.storage() == IR::Storage::view; id = get_tensor(graph, id).target())
      offset += get_tensor(graph, id).data_offset;
    return std::pair(id.word, offset);
  };
  return locate(a) == locate(b);
}

// The operands of an operation: outputs 0 to n - 1, then inputs.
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
// The parameters as a record. `verify_image` compares its size with the kernel's row.
template <class Record> const Record& op_params(const GraphView& graph, const IR::SerializedOperationV3& op) {
  assert(op.param_size >= sizeof(Record));
  return *reinterpret_cast<const Record*>(get_op_params(graph, op));
}
inline uint64_t get_op_index(const GraphView& graph, const IR::SerializedOperationV3& op) {
  return static_cast<uint64_t>(&op - graph.operations.data());
}

// All operations of a function, those of its nested subgraphs included.
IR::SerializedSubgraph::span get_function_op_range(const GraphView& graph,
                                                   const IR::SerializedFunction& function);
bool any_function_has_dynamic_sizes(const GraphView& graph);

std::span<const uint32_t> get_function_attributes(const GraphView& graph, const IR::SerializedFunction& function);
bool function_is_streaming(const GraphView& graph, const IR::SerializedFunction& function);

inline const IR::SerializedFunction& get_subgraph_function(const GraphView& graph, uint32_t subgraph) {
  return graph.functions[graph.subgraphs[subgraph].function];
}

// Texts of the debug information; "<no debug info>" without it.
const char* get_op_description(const GraphView& graph, uint64_t operation);
const char* get_op_name(const GraphView& graph, uint64_t operation);
const char* get_tensor_debug_name(const GraphView& graph, uint64_t tensor);

// --- Shapes: outermost dimension first; a negative entry is not known yet -----------------------------

// A tensor's block of a shape area, taken apart. Parts that its layout doesn't have are null or 0.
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
  // Nearly all tensors are plain or have strides: a few loads.
  const auto* const words = reinterpret_cast<const int64_t*>(block);
  const bool has_strides = tensor.layout != IR::Layout::plain;
  return {.data_type = static_cast<VELTDataType>(words[0]), .rank = tensor.rank, .sizes = words + 1,
          .strides = has_strides ? words + 1 + tensor.rank : nullptr};
}
// Bytes that data of this shape spans: 0 when a size is 0, -1 while a size or stride is unknown or when the
// number does not fit.
int64_t compute_byte_size(const TensorShape& shape);
// Whether these bytes have room for every element, as far as the shape is known. Strides of 0 and other overlaps let a
// few bytes stand for any number of elements, which may be read, but would take years to write.
bool holds_its_elements(const TensorShape& shape);

// A modified version of a mutable tensor has no storage of its own: the tensor that has it.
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
  // Every block but that of a version begins with it.
  const uint64_t offset = resolve_mutable_version(graph, tensor).shape_offset;
  return static_cast<VELTDataType>(*reinterpret_cast<const uint64_t*>(graph.declared_shape_area.data() + offset));
}
bool has_unknown_size(const GraphView& graph, const IR::SerializedTensor& tensor);
inline int64_t get_tensor_byte_size(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return compute_byte_size(get_tensor_shape(graph, tensor));
}

// Whether a view, with the current sizes, stays inside the tensor that it looks into.
bool is_view_in_bounds(const GraphView& graph, const IR::SerializedTensor& tensor);

// The strides of a tensor with these sizes: declared ones, and for those that are open what a run takes, with rows that
// start at multiples of `row_bytes`. -1 above a size that is not known, and where the product doesn't fit.
void compute_strides(const TensorShape& declared, uint64_t row_alignment, const int64_t* sizes, int64_t* strides);
void compute_strides(const IR::SerializedTensor& tensor, const TensorShape& declared, const int64_t* sizes,
                     int64_t* strides);
// Bytes that a state moves on per execution, or `IR::dynamic_size` for the context's count of elements; nothing
// when the tensor is no state of a streaming function.
std::optional<int64_t> get_streaming_advance(const GraphView& graph, const IR::SerializedTensor& tensor);

// The layout code of a first-major descriptor; a scalar is described by one element.
constexpr VELTDataLayout first_major_layout(uint32_t rank) { return 0x8001 + ((rank ? rank : 1) << 16); }

// The first element of a constant; null while the weights of a graph are kept apart and nobody has set them.
inline const void* get_constant_data(const GraphView& graph, const IR::SerializedTensor& tensor) {
  return graph.data_section.data() ? graph.data_section.data() + tensor.data_offset : nullptr;
}

// The tensor with its current shape, without data. Dimension 0 is the slowest. The sizes are copied: make the view when
// they are final. An unknown size comes out as a huge one, so test with `has_unknown_size` first where sizes may be
// unknown. Striped tensors show their sizes with packed strides: where elements lie tells
// `get_tensor_shape(...).storage()`.
view make_tensor_shape_view(const GraphView& graph, const IR::SerializedTensor& tensor);

// Where an element lies, in elements, by its position in index order (the last dimension fastest).
constexpr ptrdiff_t compute_element_offset(const view& tensor, uint64_t index) {
  ptrdiff_t offset = 0;
  for (size_t k = tensor.rank; k-- > 0; index /= tensor.size[k])
    offset += static_cast<ptrdiff_t>(index % tensor.size[k]) * tensor.stride[k];
  return offset;
}

// A first-major descriptor of a view.
VELTNDArrayDescriptor tensor_view_to_ndarray_descriptor(const view& tensor);

}  // namespace velt
