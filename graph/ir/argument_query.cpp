#include "graph/ir/argument_query.h"

#include "foundation/message.h"
#include "graph/ir/access.h"
#include "graph/ir/lookup.h"

#include <algorithm>
#include <array>

namespace velt {
namespace {

using Sizes = std::array<int64_t, max_rank>;

const IR::SerializedTensor* find_argument(const GraphView& graph, const char* function, const char* argument,
                                          const char* entry_point) {
  const uint64_t index = get_tensor_id_from_name(graph, argument, function);
  if (index != IR::none) return &graph.tensors[index];
  return report_failure_with_errno<nullptr>("%s: tensor name not found in graph.", entry_point);
}

// Replaces unknown sizes by the default sizes of the model, if it has any for this argument.
void replace_unknown_sizes_by_defaults(const GraphView& graph, const IR::SerializedTensor& tensor, Sizes& sizes) {
  for (const IR::SerializedShapeHint& hint : graph.shape_hints) {
    if (hint.kind != IR::ShapeHint::default_shape || hint.tensor != tensor.id) continue;
    const auto* default_sizes = reinterpret_cast<const int64_t*>(graph.declared_shape_area.data() + hint.values_offset);
    for (uint32_t i = 0; i < tensor.rank; ++i)
      if (sizes[i] < 0) sizes[i] = std::max<int64_t>(default_sizes[i], -1);
  }
}

// Returns the sizes of an argument, with -1 for unknown sizes.
Sizes get_sizes(const GraphView& graph, const IR::SerializedTensor& tensor, SizeSource size_source) {
  const int64_t* graph_sizes =
      size_source == SizeSource::declared ? get_tensor_declared_sizes(graph, tensor) : get_tensor_sizes(graph, tensor);
  Sizes sizes{};
  for (uint32_t i = 0; i < tensor.rank; ++i) sizes[i] = std::max<int64_t>(graph_sizes[i], -1);
  if (size_source == SizeSource::with_defaults) replace_unknown_sizes_by_defaults(graph, tensor, sizes);
  return sizes;
}

// Sets the strides of a descriptor whose sizes are set. In descriptors, strides begin with the innermost dimension, but
// sizes with the outermost one. `declared_strides` begin with the outermost dimension, and may be null. Strides that
// aren't declared, or are 0, become those of a contiguous tensor.
void fill_descriptor_strides(const int64_t* declared_strides, uint32_t rank, VELTNDArrayDescriptor& descriptor) {
  if (declared_strides)
    for (uint32_t i = 0; i < rank; ++i) descriptor.stride[rank - 1 - i] = static_cast<size_t>(declared_strides[i]);
  size_t packed_stride = 1;
  for (uint32_t i = rank; i-- > 0;) {
    size_t& stride = descriptor.stride[rank - 1 - i];
    if (stride == 0) stride = packed_stride;
    if (descriptor.size[i] == 0) return;
    packed_stride = stride * descriptor.size[i];
  }
}

}  // namespace

// Fills in the descriptor of a function's argument, but not its data pointer, for a caller that is about to pass this
// argument. `size_source` chooses between the declared and the current sizes. Unknown sizes become 0. Returns 0, or -1
// after logging an error with the name of the entry point.
int fill_argument_descriptor(const GraphView& graph, const char* function_name, const char* argument_name,
                             SizeSource size_source, const char* entry_point, VELTNDArrayDescriptor& result) {
  const IR::SerializedTensor* tensor = find_argument(graph, function_name, argument_name, entry_point);
  if (!tensor) return -1;
  const uint32_t rank = tensor->rank;
  result = {};
  result.layout = first_major_layout(rank);
  result.data_type = get_tensor_data_type(graph, *tensor);
  if (rank == 0) {                                     // a scalar is described as a vector with one element
    result.size[0] = 1;
    result.stride[0] = 1;
    return 0;
  }
  const Sizes sizes = get_sizes(graph, *tensor, size_source);
  for (uint32_t i = 0; i < rank; ++i) result.size[i] = static_cast<size_t>(std::max<int64_t>(sizes[i], 0));
  fill_descriptor_strides(get_tensor_declared_shape(graph, *tensor).strides, rank, result);
  return 0;
}

// Fills in the `VELTTensor` of a function's argument, but not its data pointer, for a caller that is about to pass this
// argument. `size_source` chooses between the declared and the current sizes. Unknown sizes and strides become -1.
// Returns 0, or -1 after logging an error with the name of the entry point.
int fill_argument_tensor(const GraphView& graph, const char* function_name, const char* argument_name,
                         SizeSource size_source, const char* entry_point, VELTTensor& result) {
  const IR::SerializedTensor* tensor = find_argument(graph, function_name, argument_name, entry_point);
  if (!tensor) return -1;
  const uint32_t rank = tensor->rank;
  result = {};
  result.data_type = get_tensor_data_type(graph, *tensor);
  result.rank = static_cast<uint8_t>(rank);
  result.name = get_argument_name(graph, *find_function(graph, function_name), tensor->id);
  const Sizes sizes = get_sizes(graph, *tensor, size_source);
  std::copy_n(sizes.begin(), rank, result.size);

  const int64_t* declared_strides = get_tensor_declared_shape(graph, *tensor).strides;
  std::optional<int64_t> packed_stride = 1;            // nullopt if it depends on an unknown size
  for (uint32_t i = rank; i-- > 0;) {
    const bool is_size_unknown = sizes[i] < 0;
    if (!declared_strides) result.stride[i] = packed_stride.value_or(-1);
    else result.stride[i] = is_size_unknown ? -1 : std::max<int64_t>(declared_strides[i], -1);
    packed_stride = is_size_unknown ? std::nullopt : checked_mul(packed_stride, sizes[i]);
  }
  return 0;
}

// Sets `tensor.stride` to the strides that the graph expects for the sizes in `tensor.size`, which the caller has set.
// `entry_point` is the name of the caller's function in error messages. Returns 0, or -1 after logging an error.
int fill_argument_strides(const GraphView& graph, const char* function_name, const char* argument_name,
                          const char* entry_point, VELTTensor& tensor) {
  const IR::SerializedTensor* argument_tensor = find_argument(graph, function_name, argument_name, entry_point);
  if (!argument_tensor) return -1;
  const TensorShape shape = get_tensor_declared_shape(graph, *argument_tensor);
  if (shape.stripe_width) return report_failure("%s: Tensor has unsupported layout\n", entry_point);

  const auto is_unknown = [](int64_t value) { return value < 0; };
  // The outermost size doesn't influence any stride, so it may be unknown.
  const bool has_unknown_inner_size =
      shape.rank > 1 && std::any_of(tensor.size + 1, tensor.size + shape.rank, is_unknown);
  if (has_unknown_inner_size)
    return report_failure("%s: Tensor does not have fully specified shape\n", entry_point);
  compute_strides(*argument_tensor, shape, tensor.size, tensor.stride);
  if (std::any_of(tensor.stride, tensor.stride + shape.rank, is_unknown))
    return report_failure("%s: Tensor is too large\n", entry_point);
  return 0;
}

}  // namespace velt
