#include "graph/ir/access.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "graph/ir/lookup.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// Returns how many bits an element takes in memory. If the code of the data type contains no size, elements count as
// bytes.
constexpr uint64_t stored_element_bits(VELTDataType type) {
  const uint64_t bits = element_bits(type);
  return bits ? bits : 8;
}

const char* get_debug_string(const GraphView& graph, std::span<const std::byte> string_offsets, uint64_t index) {
  if (string_offsets.empty()) return "<no debug info>";
  uint64_t offset;
  std::memcpy(&offset, string_offsets.data() + 8 * index, sizeof offset);
  return reinterpret_cast<const char*>(graph.debug_strings.data() + offset);
}

// Returns the size of `count` elements in bytes, or -1 if it doesn't fit into 64 bits.
int64_t elements_to_bytes(int64_t count, VELTDataType type) {
  int64_t bits;
  const bool overflows = __builtin_mul_overflow(count, static_cast<int64_t>(stored_element_bits(type)), &bits) ||
                         __builtin_add_overflow(bits, 7, &bits);
  return overflows ? -1 : bits / 8;
}

// Returns the size in bytes of strided, interleaved or striped data.
[[gnu::noinline]] int64_t compute_strided_byte_size(const TensorShape& shape) {
  const std::span<const int64_t> sizes{shape.sizes, shape.rank};
  int64_t min_size = 1;
  for (const int64_t size : sizes) min_size = std::min(min_size, size);
  if (min_size <= 0) return min_size < 0 ? -1 : 0;
  if (shape.stripe_width) {
    const uint32_t rank = shape.rank;
    const auto matrix_bytes =
        striped_storage_bytes(shape.storage(), uint64_t(sizes[rank - 1]), uint64_t(sizes[rank - 2]));
    if (!matrix_bytes || *matrix_bytes > INT64_MAX) return -1;
    std::optional<int64_t> bytes = static_cast<int64_t>(*matrix_bytes);
    for (uint32_t i = 0; i + 2 < rank; ++i) bytes = checked_mul(bytes, sizes[i]);
    return bytes.value_or(-1);
  }
  int64_t spanned_elements = 1, last_offset;
  bool overflows = false;
  if (shape.interleave_factors)
    for (uint32_t i = 0; i < shape.rank; ++i)
      overflows |= __builtin_mul_overflow(spanned_elements, int64_t{shape.interleave_factors[i]}, &spanned_elements);
  for (uint32_t i = 0; i < shape.rank; ++i) {
    if (shape.strides[i] < 0) return -1;
    const int64_t last_index = shape.interleave_factors ? (sizes[i] - 1) / shape.interleave_factors[i] : sizes[i] - 1;
    overflows |= __builtin_mul_overflow(last_index, shape.strides[i], &last_offset) ||
                 __builtin_add_overflow(spanned_elements, last_offset, &spanned_elements);
  }
  return overflows ? -1 : elements_to_bytes(spanned_elements, shape.data_type);
}

}  // namespace

// --- Records ----------------------------------------------------------------------------------------

IR::SerializedSubgraph::span get_function_op_range(const GraphView& graph,
                                                   const IR::SerializedFunction& function) {
  const uint64_t next_function = uint64_t{function.index} + 1;
  const uint64_t end = next_function < graph.functions.size()
                           ? graph.subgraphs[graph.functions[next_function].top_subgraph].first_operation
                           : graph.operations.size();
  return {graph.subgraphs[function.top_subgraph].first_operation, end};
}

bool any_function_has_dynamic_sizes(const GraphView& graph) {
  return std::ranges::any_of(graph.functions, [](const auto& function) { return function.has_dynamic_sizes(); });
}

std::span<const uint32_t> get_function_attributes(const GraphView& graph,
                                                  const IR::SerializedFunction& function) {
  return graph.function_attributes.subspan(function.attribute_offset / 4, function.attribute_count);
}

bool function_is_streaming(const GraphView& graph, const IR::SerializedFunction& function) {
  return std::ranges::count(get_function_attributes(graph, function), uint32_t(IR::FunctionAttribute::streaming)) !=
         0;
}

const char* get_op_description(const GraphView& graph, uint64_t operation) {
  return get_debug_string(graph, graph.debug_operations, 2 * operation);
}
const char* get_op_name(const GraphView& graph, uint64_t operation) {
  return get_debug_string(graph, graph.debug_operations, 2 * operation + 1);
}
const char* get_tensor_debug_name(const GraphView& graph, uint64_t tensor) {
  return get_debug_string(graph, graph.debug_tensor_names, tensor);
}

// --- Shapes -----------------------------------------------------------------------------------------

TensorShape decode_shape_block(const std::byte* block, const IR::SerializedTensor& tensor) {
  const IR::ShapeBlockOffsets offsets = IR::shape_block_offsets(tensor.layout, tensor.rank);
  TensorShape shape{.rank = tensor.rank};
  if (offsets.sizes == 0) return shape;
  const auto read_word = [&](uint64_t offset) { return *reinterpret_cast<const uint64_t*>(block + offset); };
  shape.data_type = static_cast<VELTDataType>(read_word(0));
  shape.sizes = reinterpret_cast<const int64_t*>(block + offsets.sizes);
  if (offsets.strides) shape.strides = reinterpret_cast<const int64_t*>(block + offsets.strides);
  if (offsets.interleave_factors)
    shape.interleave_factors = reinterpret_cast<const uint16_t*>(block + offsets.interleave_factors);
  if (offsets.stripe) {
    shape.stripe_width = static_cast<uint32_t>(read_word(offsets.stripe));
    shape.stripe_alignment = static_cast<uint32_t>(read_word(offsets.stripe) >> 32);
  }
  if (offsets.interleave) shape.interleave = static_cast<uint32_t>(read_word(offsets.interleave));
  return shape;
}

bool has_unknown_size(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const TensorShape shape = get_tensor_shape(graph, tensor);
  return std::any_of(shape.sizes, shape.sizes + shape.rank, [](int64_t size) { return size < 0; });
}

int64_t compute_byte_size(const TensorShape& shape) {
  if (shape.interleave_factors || shape.stripe_width) return compute_strided_byte_size(shape);
  int64_t element_count = 1;
  bool is_empty = false, overflows = false;
  for (uint32_t i = shape.rank; i-- > 0;) {
    if (shape.strides && shape.strides[i] != element_count) return compute_strided_byte_size(shape);
    const int64_t size = shape.sizes[i];
    if (size < 0) return -1;
    is_empty |= size == 0;
    overflows |= __builtin_mul_overflow(element_count, size, &element_count);
  }
  if (is_empty) return 0;
  return overflows ? -1 : elements_to_bytes(element_count, shape.data_type);
}

bool has_storage_for_all_elements(const TensorShape& shape) {
  if (!shape.strides) return true;
  const int64_t bytes = compute_byte_size(shape);
  if (bytes <= 0) return true;
  TensorShape packed_shape = shape;
  packed_shape.strides = nullptr, packed_shape.interleave_factors = nullptr, packed_shape.stripe_width = 0;
  const int64_t packed_bytes = compute_byte_size(packed_shape);
  return packed_bytes >= 0 && packed_bytes <= bytes;
}

bool is_view_in_bounds(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const int64_t bytes = get_tensor_byte_size(graph, tensor);
  const int64_t target_bytes = get_tensor_byte_size(graph, get_tensor(graph, tensor.target()));
  return bytes >= 0 && bytes <= target_bytes && tensor.data_offset <= static_cast<uint64_t>(target_bytes - bytes);
}

std::optional<int64_t> get_streaming_advance_bytes(const GraphView& graph, const IR::SerializedTensor& tensor) {
  if (tensor.id.storage() != IR::Storage::user_in_out ||
      !function_is_streaming(graph, get_subgraph_function(graph, tensor.subgraph)))
    return std::nullopt;
  // The number of bytes by which each execution advances the state is stored after the regular fields of the shape
  // block.
  const uint64_t offset = tensor.shape_offset + IR::shape_block_offsets(tensor.layout, tensor.rank).size;
  return *reinterpret_cast<const int64_t*>(graph.declared_shape_area.data() + offset);
}

void compute_strides(const TensorShape& declared_shape, uint64_t row_alignment, const int64_t* sizes,
                     int64_t* strides) {
  const uint64_t element_size = std::max<uint64_t>(element_bytes(declared_shape.data_type), 1),
                 alignment_elements = std::max<uint64_t>(row_alignment / element_size, 1);

  // The stride of the innermost dimension is the size of an interleaved group, because the elements of a group are
  // contiguous.
  std::optional<uint64_t> packed_stride = 1;
  for (uint32_t i = 0; declared_shape.interleave_factors && i < declared_shape.rank; ++i)
    packed_stride = checked_mul(packed_stride, uint64_t{declared_shape.interleave_factors[i]});
  for (uint32_t i = declared_shape.rank; i-- > 0;) {
    if (declared_shape.strides && declared_shape.strides[i] >= 0) strides[i] = declared_shape.strides[i];
    else strides[i] = packed_stride && *packed_stride <= INT64_MAX ? static_cast<int64_t>(*packed_stride) : -1;
    if (strides[i] < 0 || sizes[i] < 0) {
      packed_stride.reset();
      continue;
    }
    uint64_t interleaved_group_count = static_cast<uint64_t>(sizes[i]);
    if (declared_shape.interleave_factors)
      interleaved_group_count =
          (interleaved_group_count + declared_shape.interleave_factors[i] - 1) / declared_shape.interleave_factors[i];
    packed_stride =
        checked_add(checked_mul(static_cast<uint64_t>(strides[i]), interleaved_group_count), alignment_elements - 1);
    if (packed_stride) *packed_stride = *packed_stride / alignment_elements * alignment_elements;
  }
}

void compute_strides(const IR::SerializedTensor& tensor, const TensorShape& declared_shape, const int64_t* sizes,
                     int64_t* strides) {
  const bool pads_rows = tensor.layout == IR::Layout::strided_dynamic ||
                         tensor.layout == IR::Layout::interleaved_dynamic;
  // Inputs have no alignment in the serialized graph. Their rows are padded to multiples of 64 bytes.
  compute_strides(declared_shape, !pads_rows ? 1 : tensor.target_or_alignment ? tensor.target_or_alignment : 64, sizes,
                  strides);
}

view make_tensor_shape_view(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const TensorShape shape = get_tensor_shape(graph, tensor);
  assert(shape.rank <= max_rank);
  view result;
  result.rank = shape.rank;
  result.data_type = shape.data_type;
  size_t packed_stride = 1;
  for (uint32_t i = shape.rank; i-- > 0;) {
    // Set unknown sizes to -1. INT64_MIN, which can stand for a dynamic size, would become 0 when it is multiplied by
    // an even size, and the tensor would seem empty.
    result.size[i] = static_cast<size_t>(std::max<int64_t>(shape.sizes[i], -1));
    result.stride[i] = shape.strides ? shape.strides[i] : static_cast<ptrdiff_t>(packed_stride);
    packed_stride *= result.size[i];
  }
  return result;
}

VELTNDArrayDescriptor tensor_view_to_ndarray_descriptor(const view& tensor) {
  VELTNDArrayDescriptor result = {};
  result.layout = first_major_layout(static_cast<uint32_t>(tensor.rank));
  result.data = tensor.data;
  result.data_type = tensor.data_type;
  result.size[0] = result.stride[0] = 1;       // a scalar is described as one element
  for (size_t i = 0; i < tensor.rank; ++i) {
    result.size[i] = tensor.size[i];
    result.stride[i] = static_cast<size_t>(tensor.stride[tensor.rank - 1 - i]);
  }
  return result;
}

}  // namespace velt
