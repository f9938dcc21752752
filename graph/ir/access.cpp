#include "graph/ir/access.h"

#include "foundation/element.h"
#include "foundation/message.h"
#include "graph/ir/lookup.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// Bits that an element takes in memory; a code without a width stands for bytes.
constexpr uint64_t storage_bits(VELTDataType type) {
  const uint64_t bits = element_bits(type);
  return bits ? bits : 8;
}

const char* debug_text(const GraphView& graph, std::span<const std::byte> table, uint64_t word) {
  if (table.empty()) return "<no debug info>";
  uint64_t offset;
  std::memcpy(&offset, table.data() + 8 * word, sizeof offset);
  return reinterpret_cast<const char*>(graph.debug_strings.data() + offset);
}

// -1 when the number does not fit.
int64_t bytes_of_elements(int64_t count, VELTDataType type) {
  int64_t bits;
  const bool overflows = __builtin_mul_overflow(count, static_cast<int64_t>(storage_bits(type)), &bits) ||
                         __builtin_add_overflow(bits, 7, &bits);
  return overflows ? -1 : bits / 8;
}

// Of data with gaps.
[[gnu::noinline]] int64_t spread_byte_size(const TensorShape& shape) {
  const std::span<const int64_t> sizes{shape.sizes, shape.rank};
  int64_t least = 1;
  for (const int64_t size : sizes) least = std::min(least, size);
  if (least <= 0) return least < 0 ? -1 : 0;
  if (shape.stripe_width) {
    const uint32_t rank = shape.rank;
    const auto block = striped_storage_bytes(shape.storage(), uint64_t(sizes[rank - 1]), uint64_t(sizes[rank - 2]));
    if (!block || *block > INT64_MAX) return -1;
    std::optional<int64_t> bytes = static_cast<int64_t>(*block);
    for (uint32_t i = 0; i + 2 < rank; ++i) bytes = checked_mul(bytes, sizes[i]);
    return bytes.value_or(-1);
  }
  int64_t elements = 1, distance;
  bool overflows = false;
  if (shape.factors)
    for (uint32_t i = 0; i < shape.rank; ++i)
      overflows |= __builtin_mul_overflow(elements, int64_t{shape.factors[i]}, &elements);
  for (uint32_t i = 0; i < shape.rank; ++i) {
    if (shape.strides[i] < 0) return -1;
    const int64_t steps = shape.factors ? (sizes[i] - 1) / shape.factors[i] : sizes[i] - 1;
    overflows |= __builtin_mul_overflow(steps, shape.strides[i], &distance) ||
                 __builtin_add_overflow(elements, distance, &elements);
  }
  return overflows ? -1 : bytes_of_elements(elements, shape.data_type);
}

}  // namespace

// --- Records ----------------------------------------------------------------------------------------

IR::SerializedSubgraph::span get_function_op_range(const GraphView& graph,
                                                   const IR::SerializedFunction& function) {
  const uint64_t next = uint64_t{function.position} + 1;
  const uint64_t end = next < graph.functions.size()
                           ? graph.subgraphs[graph.functions[next].top_subgraph].first_operation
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
  return debug_text(graph, graph.debug_operations, 2 * operation);
}
const char* get_op_name(const GraphView& graph, uint64_t operation) {
  return debug_text(graph, graph.debug_operations, 2 * operation + 1);
}
const char* get_tensor_debug_name(const GraphView& graph, uint64_t tensor) {
  return debug_text(graph, graph.debug_tensor_names, tensor);
}

// --- Shapes -----------------------------------------------------------------------------------------

TensorShape read_grouped_shape(const std::byte* start, const IR::SerializedTensor& tensor) {
  const IR::ShapeBlock block = IR::block_of(tensor.layout, tensor.rank);
  TensorShape shape{.rank = tensor.rank};
  if (block.sizes == 0) return shape;
  const auto word = [&](uint64_t offset) { return *reinterpret_cast<const uint64_t*>(start + offset); };
  shape.data_type = static_cast<VELTDataType>(word(0));
  shape.sizes = reinterpret_cast<const int64_t*>(start + block.sizes);
  if (block.strides) shape.strides = reinterpret_cast<const int64_t*>(start + block.strides);
  if (block.factors) shape.factors = reinterpret_cast<const uint16_t*>(start + block.factors);
  if (block.stripe) {
    shape.stripe_width = static_cast<uint32_t>(word(block.stripe));
    shape.stripe_alignment = static_cast<uint32_t>(word(block.stripe) >> 32);
  }
  if (block.interleave) shape.interleave = static_cast<uint32_t>(word(block.interleave));
  return shape;
}

bool has_unknown_size(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const TensorShape shape = get_tensor_shape(graph, tensor);
  return std::any_of(shape.sizes, shape.sizes + shape.rank, [](int64_t size) { return size < 0; });
}

int64_t shape_byte_size(const TensorShape& shape) {
  if (shape.factors || shape.stripe_width) return spread_byte_size(shape);
  int64_t count = 1;
  bool is_empty = false, overflows = false;
  for (uint32_t i = shape.rank; i-- > 0;) {
    if (shape.strides && shape.strides[i] != count) return spread_byte_size(shape);
    const int64_t size = shape.sizes[i];
    if (size < 0) return -1;
    is_empty |= size == 0;
    overflows |= __builtin_mul_overflow(count, size, &count);
  }
  if (is_empty) return 0;
  return overflows ? -1 : bytes_of_elements(count, shape.data_type);
}

bool holds_its_elements(const TensorShape& shape) {
  if (!shape.strides) return true;
  const int64_t bytes = shape_byte_size(shape);
  if (bytes <= 0) return true;
  TensorShape packed = shape;
  packed.strides = nullptr, packed.factors = nullptr, packed.stripe_width = 0;
  const int64_t needed = shape_byte_size(packed);
  return needed >= 0 && needed <= bytes;
}

bool view_fits(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const int64_t bytes = get_tensor_byte_size(graph, tensor);
  const int64_t room = get_tensor_byte_size(graph, get_tensor(graph, tensor.target()));
  return bytes >= 0 && bytes <= room && tensor.data_offset <= static_cast<uint64_t>(room - bytes);
}

std::optional<int64_t> get_streaming_advance(const GraphView& graph, const IR::SerializedTensor& tensor) {
  if (tensor.id.storage() != IR::Storage::user_in_out ||
      !function_is_streaming(graph, get_subgraph_function(graph, tensor.subgraph)))
    return std::nullopt;
  // The word lies behind the regular block.
  const uint64_t offset = tensor.shape_offset + IR::block_of(tensor.layout, tensor.rank).size;
  return *reinterpret_cast<const int64_t*>(graph.declared_shape_area.data() + offset);
}

void find_strides(const TensorShape& declared, uint64_t row_bytes, const int64_t* sizes, int64_t* strides) {
  const uint64_t bytes = std::max<uint64_t>(element_bytes(declared.data_type), 1),
                 quantum = std::max<uint64_t>(row_bytes / bytes, 1);

  std::optional<uint64_t> stride = 1;                  // of groups, where neighbours lie side by side
  for (uint32_t i = 0; declared.factors && i < declared.rank; ++i)
    stride = checked_mul(stride, uint64_t{declared.factors[i]});
  for (uint32_t i = declared.rank; i-- > 0;) {
    if (declared.strides && declared.strides[i] >= 0) strides[i] = declared.strides[i];
    else strides[i] = stride && *stride <= INT64_MAX ? static_cast<int64_t>(*stride) : -1;
    if (strides[i] < 0 || sizes[i] < 0) {
      stride.reset();
      continue;
    }
    uint64_t steps = static_cast<uint64_t>(sizes[i]);
    if (declared.factors) steps = (steps + declared.factors[i] - 1) / declared.factors[i];
    stride = checked_add(checked_mul(static_cast<uint64_t>(strides[i]), steps), quantum - 1);
    if (stride) *stride = *stride / quantum * quantum;
  }
}

void find_strides(const IR::SerializedTensor& tensor, const TensorShape& declared, const int64_t* sizes,
                  int64_t* strides) {
  const bool rounds = tensor.layout == IR::Layout::strided_dynamic || tensor.layout == IR::Layout::interleaved_dynamic;
  // Inputs leave the alignment in the link word open.
  find_strides(declared, !rounds ? 1 : tensor.link ? tensor.link : 64, sizes, strides);
}

view make_tensor_shape_view(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const TensorShape shape = get_tensor_shape(graph, tensor);
  assert(shape.rank <= max_rank);
  view result;
  result.rank = shape.rank;
  result.data_type = shape.data_type;
  size_t packed = 1;
  for (uint32_t i = shape.rank; i-- > 0;) {
    // An even multiple of the lowest number is 0, but nothing of unknown size is empty.
    result.size[i] = static_cast<size_t>(std::max<int64_t>(shape.sizes[i], -1));
    result.stride[i] = shape.strides ? shape.strides[i] : static_cast<ptrdiff_t>(packed);
    packed *= result.size[i];
  }
  return result;
}

VELTNDArrayDescriptor tensor_view_to_ndarray_descriptor(const view& tensor) {
  VELTNDArrayDescriptor result = {};
  result.layout = first_major_layout(static_cast<uint32_t>(tensor.rank));
  result.data = tensor.data;
  result.data_type = tensor.data_type;
  result.size[0] = result.stride[0] = 1;       // a scalar
  for (size_t i = 0; i < tensor.rank; ++i) {
    result.size[i] = tensor.size[i];
    result.stride[i] = static_cast<size_t>(tensor.stride[tensor.rank - 1 - i]);
  }
  return result;
}

}  // namespace velt
