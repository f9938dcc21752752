#include "graph/runtime/tensors.h"

#include "foundation/element.h"
#include "graph/ir/lookup.h"
#include "graph/runtime/context_state.h"

#include <algorithm>
#include <cstring>

namespace velt {
namespace {

// Whether sizes from a caller match the current ones. Sizes for which `get_caller_size` returns -1 aren't compared.
template <class F> bool sizes_match(const TensorShape& shape, F&& get_caller_size) {
  for (uint32_t i = 0; i < shape.rank; ++i) {
    const int64_t size = get_caller_size(i);
    if (size >= 0 && size != shape.sizes[i]) return false;
  }
  return true;
}

// Whether the shape in a descriptor, which has `rank` dimensions, matches that of a tensor. Scalars are described as
// vectors with one element. Size 0 means that the caller hasn't set the size.
bool descriptor_matches(const VELTNDArrayDescriptor& descriptor, size_t rank, const TensorShape& shape) {
  const bool is_scalar = shape.rank == 0;
  if (is_scalar) return rank == 1 && descriptor.size[0] == 1;
  if (rank != shape.rank) return false;
  return sizes_match(shape, [&](uint32_t i) {
    const auto size = static_cast<int64_t>(descriptor.size[i]);
    return size == 0 ? -1 : size;
  });
}

size_t packed_descriptor_bytes(const VELTNDArrayDescriptor& descriptor, size_t rank) {
  size_t bytes = element_bytes(descriptor.data_type);
  for (size_t i = 0; i < std::min(rank, max_rank); ++i) bytes *= descriptor.size[i];
  return bytes;
}

// Logs an error about an argument, with the name of the argument, and returns null. The format may end with a line
// break.
template <class... T>
void* reject_argument_data(const GraphInternal& context, const IR::SerializedTensor& tensor, format_for<T...> format,
                           T... values) {
  const char* name = get_argument_name(context, get_subgraph_function(context, tensor.subgraph), tensor.id);
  report_error(context, "%s (argument '%s')", format.to_text(values...).c_str(), name);
  return nullptr;
}

void* get_pointer_argument_data(const GraphInternal& context, const IR::SerializedTensor& tensor,
                                const velt_graph_argument_t& argument) {
  // For functions with static shapes, the size was checked when the argument was bound.
  if (!get_subgraph_function(context, tensor.subgraph).has_dynamic_sizes()) return argument.data_ptr;
  const auto required_bytes = static_cast<uint64_t>(get_tensor_byte_size(context, tensor));
  if (argument.data_ptr_size >= required_bytes) return argument.data_ptr;
  return reject_argument_data(
      context, tensor, "User-provided pointer for tensor 0x%llx has size %zu but VELT requires size >= %llu\n",
      (unsigned long long)tensor.id.word, argument.data_ptr_size, (unsigned long long)required_bytes);
}

void* get_descriptor_argument_data(const GraphInternal& context, const IR::SerializedTensor& tensor,
                                   const VELTNDArrayDescriptor& descriptor, bool validate) {
  if (!validate) return descriptor.data;
  const size_t rank = descriptor.layout == 0 ? max_rank : layout_rank(descriptor.layout);
  const TensorShape shape = get_tensor_shape(context, tensor);
  if (descriptor_matches(descriptor, rank, shape)) return descriptor.data;
  return reject_argument_data(context, tensor,
                              "User-provided descriptor for tensor 0x%llx not compatible either in size "
                              "(size %zu vs. %llu expected) or in rank (rank %zu vs. %llu expected).\n",
                              (unsigned long long)tensor.id.word, packed_descriptor_bytes(descriptor, rank),
                              (unsigned long long)compute_byte_size(shape), rank, (unsigned long long)tensor.rank);
}

// Returns the data of an argument that the caller has passed as a `VELTTensor`. Logs an error and returns null if its
// memory is too small or, with `validate`, if its shape differs from the current shape of the graph's tensor.
[[gnu::hot]] void* get_tensor_argument_data(const GraphInternal& context, const IR::SerializedTensor& tensor,
                                            const VELTTensor& argument, bool validate) {
  const TensorShape shape = get_tensor_shape(context, tensor);
  const auto required_bytes = static_cast<uint64_t>(compute_byte_size(shape));
  const auto has_valid_shape = [&] {
    return argument.rank == tensor.rank && sizes_match(shape, [&](uint32_t i) { return argument.size[i]; });
  };
  if (validate && !has_valid_shape())
    return reject_argument_data(context, tensor,
                                "User-provided descriptor for tensor 0x%llx not compatible either in size "
                                "(size %zu vs. %llu expected) or in rank (rank %u vs. %llu expected).\n",
                                (unsigned long long)tensor.id.word, argument.data_size_in_bytes,
                                (unsigned long long)required_bytes, argument.rank, (unsigned long long)tensor.rank);
  if (argument.data_size_in_bytes >= required_bytes) return argument.data;
  return reject_argument_data(
      context, tensor, "User-provided tensor for argument 0x%llx has data size %zu but VELT requires size >= %llu\n",
      (unsigned long long)tensor.id.word, argument.data_size_in_bytes, (unsigned long long)required_bytes);
}

void* get_unchecked_argument_data(const velt_graph_argument_t& argument, uint32_t argument_type) {
  switch (argument_type) {
    case VELTGraphArgumentTypeNDArray: return static_cast<const VELTNDArrayDescriptor*>(argument.data_ptr)->data;
    case VELTGraphArgumentTypeTensor: return static_cast<const VELTTensor*>(argument.data_ptr)->data;
    default: return argument.data_ptr;
  }
}

// Returns the data of a function's input or output in the current call. The caller has passed an entry of
// `bound_arguments` for it. Depending on `argument_type`, this entry refers to the data itself, to a descriptor or to a
// tensor. Returns null if there is no data, or if the argument doesn't match the tensor, which is logged. The arguments
// of a function are its first tensors.
[[gnu::hot]] void* get_argument_data(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const IR::SerializedFunction& function = get_subgraph_function(context, tensor.subgraph);
  const uint64_t argument_index = tensor.id.index() - function.first_tensor;
  if (argument_index >= context.bound_arguments.size()) return nullptr;
  const velt_graph_argument_t& argument = context.bound_arguments[argument_index];
  const ContextSettings& settings = context.settings;
  const bool is_output = tensor.id.storage() == IR::Storage::user_output;
  if (!get_unchecked_argument_data(argument, settings.argument_type)) {
    // The library allocates outputs without data. Arguments without elements need no data.
    if (is_output || get_tensor_byte_size(context, tensor) == 0) return nullptr;
    return reject_argument_data(context, tensor, "args[%llu] has no data", (unsigned long long)argument_index);
  }

  const bool is_in_library_memory = is_output && is_allocated_by_library(context, tensor);
  if (is_in_library_memory && !fits_capacity(context, tensor)) return nullptr;
  // Don't validate the descriptor of an output that the library has allocated, because the descriptor is only updated
  // after the execution.
  const bool validates_descriptors = settings.internal_validation & 1;
  const bool validate = validates_descriptors && !is_in_library_memory;
  switch (settings.argument_type) {
    case VELTGraphArgumentTypeNDArray:
      return get_descriptor_argument_data(context, tensor,
                                          *static_cast<const VELTNDArrayDescriptor*>(argument.data_ptr), validate);
    case VELTGraphArgumentTypeTensor:
      return get_tensor_argument_data(context, tensor, *static_cast<const VELTTensor*>(argument.data_ptr), validate);
    default: return get_pointer_argument_data(context, tensor, argument);
  }
}

template <class T> float load_as_float(const void* data) {
  T value;
  std::memcpy(&value, data, sizeof value);
  return static_cast<float>(to_float(value));
}

}  // namespace

void update_outgrown_flag(GraphInternal& context, const IR::SerializedTensor& tensor_version) {
  if (context.tensor_capacities.empty()) return;
  const IR::SerializedTensor& tensor = resolve_mutable_version(context, tensor_version);
  uint64_t& capacity = context.tensor_capacities[tensor.id.index()];
  if (capacity == IR::none) return;
  // An unknown size is -1, which exceeds every capacity after the conversion to unsigned.
  const bool fits = static_cast<uint64_t>(get_tensor_byte_size(context, tensor)) <= (capacity & ~outgrown_flag);
  if (fits == fits_capacity(context, tensor)) return;
  capacity ^= outgrown_flag;
  // The cached addresses of the tensor are invalid now. Tensors that are still being planned have none.
  if (!fits && tensor.subgraph < context.first_unplanned_subgraph) invalidate_addresses(context);
}

std::span<std::byte> get_workspace_memory(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  if (tensor.subgraph >= context.first_unplanned_subgraph) return {};
  auto bytes = static_cast<uint64_t>(get_tensor_byte_size(context, tensor));
  const bool is_planned_by_context = !context.tensor_capacities.empty();
  if (is_planned_by_context) {
    const uint64_t capacity = context.tensor_capacities[tensor.id.index()];
    if (capacity == IR::none) return {};
    bytes = std::min(bytes, capacity & ~outgrown_flag);
  }
  return {get_workspace_address(context, tensor), bytes};
}

// Returns the first element of a tensor that isn't in the workspace (the memory for intermediate tensors), or null if
// there is no data. The data is in the constants of the graph, in the caller's arguments, in the memory of values that
// shape deduction computes, or in the target of a view.
[[gnu::hot]] void* get_non_workspace_data(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  // Returned as the data of empty tensors, because executors would treat a null pointer as an error.
  alignas(8) static std::byte empty_data[8];
  const IR::Storage storage = tensor.id.storage();
  // Arguments don't take part in the `switch`, because it would become an indirect jump. Depending on the addresses of
  // the code, the processor mispredicts it, and tiny executions take a third longer.
  const bool is_argument = storage == IR::Storage::user_input || storage == IR::Storage::user_output ||
                           storage == IR::Storage::user_in_out;
  if (is_argument) {
    if (void* data = get_argument_data(context, tensor)) return data;
    // Between calls, no arguments are bound, so even an empty argument has no data.
    return !context.bound_arguments.empty() && get_tensor_byte_size(context, tensor) == 0 ? empty_data : nullptr;
  }
  switch (storage) {
    case IR::Storage::constant:
      if (const void* data = get_constant_data(context, tensor)) return const_cast<void*>(data);
      return get_tensor_byte_size(context, tensor) == 0 ? empty_data : nullptr;
    case IR::Storage::view: {
      // Views with dynamic sizes could not be checked when the graph was opened.
      if (!context.tensor_capacities.empty() && !is_view_in_bounds(context, tensor)) return nullptr;
      auto* target = static_cast<std::byte*>(get_tensor_data(context, get_tensor(context, tensor.target())));
      return target ? target + tensor.data_offset : nullptr;
    }
    case IR::Storage::shape_workspace:
      if (get_tensor_byte_size(context, tensor) == 0) return empty_data;
      assert(tensor.data_offset <= context.shape_workspace.size());
      return context.shape_workspace.data() + tensor.data_offset;
    default: return nullptr;
  }
}

std::optional<float> get_tensor_scalar_as_float(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const void* data = get_tensor_data(context, tensor);
  const bool is_empty = tensor.rank != 0 && get_tensor_byte_size(context, tensor) <= 0;
  if (!data || is_empty) return std::nullopt;
  switch (get_tensor_data_type(context, tensor)) {
    case VELTDataTypeFloat32: return load_as_float<float>(data);
    case VELTDataTypeBFloat16: return load_as_float<bf16>(data);
    default: return load_as_float<half>(data);
  }
}

view make_tensor_view(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  view result = make_tensor_shape_view(context, tensor);
  result.data = get_tensor_data(context, resolve_mutable_version(context, tensor));
  return result;
}

bool has_static_sizes(const GraphView& graph, const IR::SerializedTensor& tensor) {
  const TensorShape declared = get_tensor_declared_shape(graph, tensor);
  return std::none_of(declared.sizes, declared.sizes + declared.rank, [](int64_t size) { return size < 0; });
}

void update_tensor_strides(GraphInternal& context, const IR::SerializedTensor& tensor) {
  if (tensor.layout == IR::Layout::mutable_version) return;
  const WritableShape current = writable_shape(context, tensor);
  if (!current.strides) return;
  const TensorShape declared = get_tensor_declared_shape(context, tensor);
  const bool has_static_strides =
      std::all_of(declared.strides, declared.strides + declared.rank, [](int64_t stride) { return stride >= 0; });
  if (!has_static_strides) compute_strides(tensor, declared, current.sizes, current.strides);
}

}  // namespace velt
