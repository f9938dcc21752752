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

// Returns the text whose offset is entry `index` of the table `string_offsets`.
const char* get_debug_string(const GraphView& graph, std::span<const std::byte> string_offsets, uint64_t index) {
  if (string_offsets.empty()) return "<no debug info>";
  uint64_t offset;
  std::memcpy(&offset, string_offsets.data() + index * sizeof offset, sizeof offset);
  return reinterpret_cast<const char*>(graph.debug_strings.data() + offset);
}

// Returns the size of `count` elements in bytes, or -1 if it doesn't fit into 64 bits.
int64_t elements_to_bytes(int64_t count, VELTDataType type) {
  const std::optional<int64_t> bits = checked_mul(count, static_cast<int64_t>(stored_element_bits(type)));
  const std::optional<int64_t> rounded_bits = checked_add(bits, 7);
  return rounded_bits ? *rounded_bits / 8 : -1;
}

// Returns the size in bytes of striped data, or -1 if it doesn't fit into 64 bits. No size may be 0 or unknown.
int64_t compute_striped_byte_size(const TensorShape& shape) {
  const uint32_t outer_rank = shape.rank - 2;          // the two innermost dimensions are packed as matrices
  const auto rows = static_cast<uint64_t>(shape.sizes[outer_rank]);
  const auto columns = static_cast<uint64_t>(shape.sizes[outer_rank + 1]);
  const std::optional<uint64_t> matrix_bytes = striped_storage_bytes(shape.storage(), columns, rows);
  if (!matrix_bytes || *matrix_bytes > INT64_MAX) return -1;
  std::optional<int64_t> bytes = static_cast<int64_t>(*matrix_bytes);
  for (uint32_t i = 0; i < outer_rank; ++i) bytes = checked_mul(bytes, shape.sizes[i]);
  return bytes.value_or(-1);
}

// Returns the number of elements from the first to the last one, including those in between that don't belong to the
// tensor. Returns nullopt if a stride is unknown, or after an overflow. No size may be 0 or unknown. For example, two
// rows of 3 elements with a row stride of 4 span 7 elements. Only counts dimensions with strides up to `max_stride`.
std::optional<int64_t> count_spanned_elements(const TensorShape& shape, int64_t max_stride = INT64_MAX) {
  // The elements of an interleaved group are contiguous. Strides are the distances between groups.
  const uint16_t* const group_sizes = shape.interleave_factors;
  std::optional<int64_t> spanned_elements = 1;
  for (uint32_t i = 0; group_sizes && i < shape.rank; ++i)
    spanned_elements = checked_mul(spanned_elements, int64_t{group_sizes[i]});
  for (uint32_t i = 0; i < shape.rank; ++i) {
    if (shape.strides[i] < 0) return std::nullopt;
    if (shape.strides[i] > max_stride) continue;
    const int64_t last_index = shape.sizes[i] - 1;
    const int64_t last_group = group_sizes ? last_index / group_sizes[i] : last_index;
    spanned_elements = checked_add(spanned_elements, checked_mul(last_group, shape.strides[i]));
  }
  return spanned_elements;
}

// Returns the size in bytes of strided, interleaved or striped data.
[[gnu::noinline]] int64_t compute_strided_byte_size(const TensorShape& shape) {
  int64_t min_size = 1;
  for (uint32_t i = 0; i < shape.rank; ++i) min_size = std::min(min_size, shape.sizes[i]);
  if (min_size < 0) return -1;
  if (min_size == 0) return 0;
  if (shape.stripe_width != 0) return compute_striped_byte_size(shape);
  const std::optional<int64_t> spanned_elements = count_spanned_elements(shape);
  return spanned_elements ? elements_to_bytes(*spanned_elements, shape.data_type) : -1;
}

// Whether a stride is too small for the elements of the dimensions inside, so that the slices of its dimension overlap.
// All sizes and strides must be known, and no size may be 0.
bool has_overlapping_slices(const TensorShape& shape) {
  for (uint32_t i = 0; i < shape.rank; ++i) {
    const int64_t group_size = shape.interleave_factors ? shape.interleave_factors[i] : 1;
    const int64_t slice_count = ceil_div(shape.sizes[i], group_size);
    const bool has_room = count_spanned_elements(shape, shape.strides[i]) <= checked_mul(slice_count, shape.strides[i]);
    if (slice_count > 1 && !has_room) return true;
  }
  return false;
}

}  // namespace

// --- Records ----------------------------------------------------------------------------------------

IR::SerializedSubgraph::span get_function_op_range(const GraphView& graph,
                                                   const IR::SerializedFunction& function) {
  const auto find_first_operation = [&](const IR::SerializedFunction& f) {
    return graph.subgraphs[f.top_subgraph].first_operation;
  };
  // The operations of the next function follow those of this one.
  const uint64_t next_function = uint64_t{function.index} + 1;
  const bool is_last_function = next_function == graph.functions.size();
  return {.begin = find_first_operation(function),
          .end = is_last_function ? graph.operations.size() : find_first_operation(graph.functions[next_function])};
}

bool any_function_has_dynamic_sizes(const GraphView& graph) {
  return std::ranges::any_of(graph.functions, [](const auto& function) { return function.has_dynamic_sizes(); });
}

std::span<const uint32_t> get_function_attributes(const GraphView& graph,
                                                  const IR::SerializedFunction& function) {
  return graph.function_attributes.subspan(function.attribute_offset / 4, function.attribute_count);
}

bool function_is_streaming(const GraphView& graph, const IR::SerializedFunction& function) {
  const std::span attributes = get_function_attributes(graph, function);
  return std::ranges::find(attributes, uint32_t(IR::FunctionAttribute::streaming)) != attributes.end();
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

// Reads the shape of a tensor from its shape block, a record whose fields depend on the tensor's layout. Fields that
// the layout doesn't have stay null or 0. A modified version of a state has no shape in its block, only a version
// number.
TensorShape decode_shape_block(const std::byte* block, const IR::SerializedTensor& tensor) {
  const IR::ShapeBlockOffsets offsets = IR::shape_block_offsets(tensor.layout, tensor.rank);
  TensorShape shape{.rank = tensor.rank};
  const bool has_shape = offsets.sizes != 0;
  if (!has_shape) return shape;
  const auto read_word = [&](uint64_t offset) { return *reinterpret_cast<const uint64_t*>(block + offset); };
  shape.data_type = static_cast<VELTDataType>(read_word(0));
  shape.sizes = reinterpret_cast<const int64_t*>(block + offsets.sizes);
  if (offsets.strides) shape.strides = reinterpret_cast<const int64_t*>(block + offsets.strides);
  if (offsets.interleave_factors)
    shape.interleave_factors = reinterpret_cast<const uint16_t*>(block + offsets.interleave_factors);
  if (offsets.stripe) {
    const uint64_t width_and_alignment = read_word(offsets.stripe);
    shape.stripe_width = static_cast<uint32_t>(width_and_alignment);
    shape.stripe_alignment = static_cast<uint32_t>(width_and_alignment >> 32);
  }
  if (offsets.interleave) shape.interleave = static_cast<uint32_t>(read_word(offsets.interleave));
  return shape;
}

bool has_unknown_size(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const TensorShape shape = get_tensor_shape(graph, tensor);
  return std::any_of(shape.sizes, shape.sizes + shape.rank, [](int64_t size) { return size < 0; });
}

// Returns the number of bytes from the first to the last element of a tensor. Returns 0 if it is empty, and -1 if a
// size or stride is unknown (negative) or the result doesn't fit into 64 bits. `strides` is null for a contiguous
// tensor.
[[gnu::hot]] int64_t compute_byte_size(const TensorShape& shape) {
  if (shape.interleave_factors || shape.stripe_width) return compute_strided_byte_size(shape);
  // Fast path for contiguous tensors.
  int64_t element_count = 1;
  bool is_empty = false, overflows = false;
  for (uint32_t i = shape.rank; i-- > 0;) {
    const int64_t packed_stride = element_count;
    if (shape.strides && shape.strides[i] != packed_stride) return compute_strided_byte_size(shape);
    const int64_t size = shape.sizes[i];
    if (size < 0) return -1;
    if (size == 0) is_empty = true;
    if (__builtin_mul_overflow(element_count, size, &element_count)) overflows = true;
  }
  if (is_empty) return 0;
  if (overflows) return -1;
  return elements_to_bytes(element_count, shape.data_type);
}

bool has_storage_for_all_elements(const TensorShape& shape, const int64_t* declared_strides) {
  const bool is_contiguous = !shape.strides;
  if (is_contiguous) return true;
  const int64_t bytes = compute_byte_size(shape);
  const bool is_empty_or_unknown = bytes <= 0;
  if (is_empty_or_unknown) return true;
  const bool has_chosen_strides =
      std::any_of(declared_strides, declared_strides + shape.rank, [](int64_t stride) { return stride < 0; });
  if (has_chosen_strides) return !has_overlapping_slices(shape);
  const int64_t packed_bytes =
      compute_byte_size({.data_type = shape.data_type, .rank = shape.rank, .sizes = shape.sizes});
  return packed_bytes >= 0 && packed_bytes <= bytes;
}

bool is_view_in_bounds(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const int64_t bytes = get_tensor_byte_size(graph, tensor);
  const int64_t target_bytes = get_tensor_byte_size(graph, get_tensor(graph, tensor.target()));
  if (bytes < 0 || bytes > target_bytes) return false;
  const auto max_offset = static_cast<uint64_t>(target_bytes - bytes);
  return tensor.data_offset <= max_offset;
}

std::optional<int64_t> get_streaming_advance_bytes(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const bool is_state = tensor.id.storage() == IR::Storage::user_in_out;
  if (!is_state || !function_is_streaming(graph, get_subgraph_function(graph, tensor.subgraph))) return std::nullopt;
  // The number of bytes by which each execution advances the state is stored after the regular fields of the shape
  // block.
  const uint64_t offset = tensor.shape_offset + IR::shape_block_offsets(tensor.layout, tensor.rank).size;
  return *reinterpret_cast<const int64_t*>(graph.declared_shape_area.data() + offset);
}

// Returns the stride of the next outer dimension, for a dimension with `count` entries that are `stride` apart. Rounds
// up to a multiple of `alignment`, which needn't be a power of two. All numbers are in elements.
static std::optional<uint64_t> compute_outer_stride(uint64_t stride, uint64_t count, uint64_t alignment) {
  const std::optional<uint64_t> end = checked_add(checked_mul(stride, count), alignment - 1);
  if (!end) return std::nullopt;
  return *end / alignment * alignment;
}

// Computes the strides of a tensor from its sizes, in elements, for the layout that the graph declares. Declared
// strides are kept. For dynamic ones, rows are padded to a multiple of `row_alignment` bytes. A stride is -1 if it
// depends on an unknown size or overflows.
void compute_strides(const TensorShape& declared_shape, uint64_t row_alignment, const int64_t* sizes,
                     int64_t* strides) {
  const uint64_t element_size = std::max<uint64_t>(element_bytes(declared_shape.data_type), 1);
  const uint64_t alignment_elements = std::max<uint64_t>(row_alignment / element_size, 1);
  // The elements of an interleaved group are contiguous. Strides are the distances between groups, so the innermost
  // stride is the size of a group.
  const uint16_t* const group_sizes = declared_shape.interleave_factors;
  std::optional<uint64_t> next_stride = 1;     // nullopt if it depends on an unknown size, or after an overflow
  for (uint32_t i = 0; group_sizes && i < declared_shape.rank; ++i)
    next_stride = checked_mul(next_stride, uint64_t{group_sizes[i]});

  for (uint32_t i = declared_shape.rank; i-- > 0;) {
    const bool is_declared = declared_shape.strides && declared_shape.strides[i] >= 0;
    const bool is_computable = next_stride && *next_stride <= INT64_MAX;
    if (is_declared) strides[i] = declared_shape.strides[i];
    else strides[i] = is_computable ? static_cast<int64_t>(*next_stride) : -1;
    if (strides[i] < 0 || sizes[i] < 0) {
      next_stride = std::nullopt;
      continue;
    }
    const auto size = static_cast<uint64_t>(sizes[i]);
    const uint64_t group_count = group_sizes ? (size + group_sizes[i] - 1) / group_sizes[i] : size;
    next_stride = compute_outer_stride(static_cast<uint64_t>(strides[i]), group_count, alignment_elements);
  }
}

void compute_strides(const IR::SerializedTensor& tensor, const TensorShape& declared_shape, const int64_t* sizes,
                     int64_t* strides) {
  constexpr uint64_t default_row_alignment = 64;       // in bytes; for inputs, which have no alignment in the graph
  const bool pads_rows = tensor.layout == IR::Layout::strided_dynamic ||
                         tensor.layout == IR::Layout::interleaved_dynamic;
  uint64_t row_alignment = 1;
  if (pads_rows) row_alignment = tensor.target_or_alignment ? tensor.target_or_alignment : default_row_alignment;
  compute_strides(declared_shape, row_alignment, sizes, strides);
}

// Returns a view with the current shape of a tensor, but without data. An unknown size becomes a huge one, and the
// strides of a contiguous tensor are computed from its sizes.
[[gnu::hot]] view make_tensor_shape_view(const GraphView& graph, const IR::SerializedTensor& tensor) {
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

// Returns a descriptor, the form in which callers describe tensors, for a view. Its first dimension is the outermost
// one, as in the view.
VELTNDArrayDescriptor tensor_view_to_ndarray_descriptor(const view& tensor) {
  VELTNDArrayDescriptor result = {};
  result.layout = first_major_layout(static_cast<uint32_t>(tensor.rank));
  result.data = tensor.data;
  result.data_type = tensor.data_type;
  // A scalar is described as a vector with one element.
  result.size[0] = 1;
  result.stride[0] = 1;
  // In descriptors, sizes begin with the outermost dimension, but strides with the innermost one.
  for (size_t i = 0; i < tensor.rank; ++i) {
    result.size[i] = tensor.size[i];
    result.stride[i] = static_cast<size_t>(tensor.stride[tensor.rank - 1 - i]);
  }
  return result;
}

}  // namespace velt
