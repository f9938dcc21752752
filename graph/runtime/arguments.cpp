#include "graph/runtime/arguments.h"

#include "foundation/message.h"
#include "foundation/small_vector.h"
#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/lookup.h"
#include "graph/runtime/context.h"
#include "graph/runtime/context_state.h"
#include "graph/runtime/memory_pool.h"
#include "graph/runtime/shapes.h"
#include "graph/runtime/workspace.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace velt {
namespace {

using IR::Layout;
using IR::Storage;

// --- Types of arguments ------------------------------------------------------------------------------------
// Callers pass arguments as pointers, as descriptors or as tensors. These classes give access to all three by the same
// functions. Dimension 0 is the outermost one. `size` returns a negative value if the caller hasn't set the size, and
// `is_stride_missing` returns whether the caller hasn't set a stride.

struct PointerArgument {
  static constexpr bool has_shape = false;
  velt_graph_argument_t& argument;

  void* data() const { return argument.data_ptr; }
  void set_memory(std::byte* data, uint64_t size) const { argument = {data, size}; }
  void write_shape(const view&, const char*) const {}
  bool has_capacity(uint64_t bytes) const { return argument.data_ptr_size >= bytes; }
  void write_data_pointer(void*, uint64_t) const {}
};

struct DescriptorArgument {
  static constexpr bool has_shape = true;
  VELTNDArrayDescriptor& descriptor;
  explicit DescriptorArgument(const velt_graph_argument_t& argument)
      : descriptor(*static_cast<VELTNDArrayDescriptor*>(argument.data_ptr)) {}

  void* data() const { return descriptor.data; }
  int64_t size(size_t k, bool is_zero_valid) const {
    return descriptor.size[k] || is_zero_valid ? static_cast<int64_t>(descriptor.size[k]) : -1;
  }
  // The caller's descriptor lists the stride of the innermost dimension first. Stride 0 means that the caller hasn't
  // set the stride, which then matches any declared stride.
  int64_t stride(size_t k, size_t rank) const { return static_cast<int64_t>(descriptor.stride[rank - 1 - k]); }
  static bool is_stride_missing(int64_t stride) { return stride == 0; }
  static bool uses_caller_strides(Layout layout) { return layout == Layout::strided_dynamic; }

  void set_memory(std::byte* data, uint64_t) const { descriptor.data = data; }
  void write_shape(const view& tensor, const char*) const {
    const VELTNDArrayDescriptor result = tensor_view_to_ndarray_descriptor(tensor);
    descriptor.layout = result.layout;
    descriptor.data_type = result.data_type;
    std::ranges::copy(result.size, descriptor.size);
    std::ranges::copy(result.stride, descriptor.stride);
  }
  static bool has_capacity(uint64_t) { return true; }      // a descriptor doesn't contain the size of its memory
  void write_data_pointer(void* data, uint64_t) const { descriptor.data = data; }
};

struct TensorArgument {
  static constexpr bool has_shape = true;
  VELTTensor& tensor;
  explicit TensorArgument(const velt_graph_argument_t& argument)
      : tensor(*static_cast<VELTTensor*>(argument.data_ptr)) {}

  void* data() const { return tensor.data; }
  int64_t size(size_t k, bool) const { return tensor.size[k]; }
  int64_t stride(size_t k, size_t) const { return tensor.stride[k]; }
  static bool is_stride_missing(int64_t stride) { return stride < 0; }
  static bool uses_caller_strides(Layout layout) {
    return layout == Layout::strided_dynamic || layout == Layout::interleaved_dynamic;
  }

  void set_memory(std::byte* data, uint64_t size) const { write_data_pointer(data, size); }
  void write_shape(const view& result, const char* name) const {
    tensor.name = name;
    tensor.rank = static_cast<uint8_t>(result.rank);
    tensor.data_type = result.data_type;
    std::copy_n(result.size, result.rank, tensor.size);
    std::copy_n(result.stride, result.rank, tensor.stride);
  }
  bool has_capacity(uint64_t bytes) const { return tensor.data_size_in_bytes >= bytes; }
  void write_data_pointer(void* data, uint64_t size) const {
    tensor.data = data;
    tensor.data_size_in_bytes = size;
  }
};

template <class Visit> auto visit_argument_type(const GraphInternal& context, Visit&& use_argument_type) {
  switch (context.settings.argument_type) {
    case VELTGraphArgumentTypeNDArray: return use_argument_type.template operator()<DescriptorArgument>();
    case VELTGraphArgumentTypeTensor: return use_argument_type.template operator()<TensorArgument>();
    default: return use_argument_type.template operator()<PointerArgument>();
  }
}

// --- Memory for outputs ------------------------------------------------------------------------------------

bool contains_address(const MemoryBlock& block, const void* data) {
  return block.address && data >= block.address && data < block.address + block.size;
}

// Whether `data` points into an output that the library has allocated. Such outputs stay valid until the next
// execution.
bool is_in_allocated_output(const GraphInternal& context, const void* data) {
  const auto contains_data = [&](const MemoryBlock& block) { return contains_address(block, data); };
  const auto any_output_contains_data = [&](const auto& outputs, const std::vector<OutputBlock>& extra_outputs) {
    return std::ranges::any_of(outputs, contains_data) ||
           std::ranges::any_of(extra_outputs, contains_data, &OutputBlock::block);
  };
  if (!data) return false;
  return any_output_contains_data(context.subgraph_outputs, context.state->extra_output_blocks) ||
         std::ranges::any_of(context.state->replaced_allocators, [&](const ReplacedAllocator& replaced) {
           return any_output_contains_data(replaced.subgraph_outputs, replaced.extra_output_blocks);
         });
}

// Returns a block for outputs that contains no input of the current call. An input can be in such a block because
// callers may pass outputs of the last execution as inputs, for example the states of a recurrent model.
MemoryBlock& get_unused_output_block(GraphInternal& context, const IR::SerializedFunction& function,
                                     OutputBlock::Purpose purpose) {
  const auto contains_input = [&](const MemoryBlock& block) {
    return visit_argument_type(context, [&]<class Argument> {
      return std::ranges::any_of(
          context.bound_arguments.subspan(function.output_count, function.input_count),
          [&](velt_graph_argument_t& input) { return contains_address(block, Argument(input).data()); });
    });
  };
  purpose.called_by_graph = context.state->called_by_graph;
  const bool has_subgraph_block = purpose.kind == OutputBlock::Purpose::subgraph && !purpose.called_by_graph;
  MemoryBlock* const subgraph_block = has_subgraph_block ? &context.subgraph_outputs[purpose.index] : nullptr;
  if (subgraph_block && !contains_input(*subgraph_block)) return *subgraph_block;
  std::vector<OutputBlock>& extra_blocks = context.state->extra_output_blocks;
  auto extra_block = std::ranges::find_if(
      extra_blocks, [&](const OutputBlock& other) { return other.purpose == purpose && !contains_input(other.block); });
  if (extra_block == extra_blocks.end()) extra_block = extra_blocks.insert(extra_block, {purpose, {}});
  if (!subgraph_block) return extra_block->block;
  std::swap(*subgraph_block, extra_block->block);
  return *subgraph_block;
}

// --- Binding -----------------------------------------------------------------------------------------------

class ArgumentBinder {
 public:
  ArgumentBinder(GraphInternal& context, const IR::SerializedFunction& function, bool called_by_user)
      : context_(context), function_(function), called_by_user_(called_by_user) {}
  bool has_changed_shapes = false;  // whether any size or stride differs from the last call
  bool has_all_sizes = true;    // whether the sizes of all inputs are known
  bool supplies_dynamic_sizes = false;  // whether the arguments set sizes that are dynamic in the graph

  template <class Argument> int bind_all_arguments() {
    if constexpr (Argument::has_shape)
      if (const int result = check_for_null_pointers<Argument>()) return result;
    uint64_t state_index = 0;
    for (uint64_t i = 0; i < function_.output_count + function_.input_count; ++i) {
      const IR::SerializedTensor& tensor = context_.tensors[function_.first_tensor + i];
      int result = 0;
      if (i < function_.output_count) result = bind_output(tensor, i, Argument(argument(i)));
      else if (is_streaming_state(i)) bind_streaming_state<Argument>(context_.streaming_states[state_index++], i);
      else result = check_input_and_update_shape(tensor, i, Argument(argument(i)));
      if (result != 0) return result;
    }
    return 0;
  }

 private:
  velt_graph_argument_t& argument(uint64_t index) const { return context_.bound_arguments[index]; }
  // Logs an error about an argument, followed by the name of the argument, and returns -1. The first value that
  // `format` prints is the argument's index.
  template <class... T> int reject_argument(format_for<size_t, T...> format, uint64_t index, T... values) const {
    return report_error(context_, "%s (argument '%s')", format.to_text(index, values...).c_str(), argument_name(index));
  }
  const char* argument_name(uint64_t index) const {
    return get_argument_name(context_, function_, context_.tensors[function_.first_tensor + index].id);
  }

  bool is_streaming_state(uint64_t index) const {
    return context_.streaming_function == &function_ &&
           context_.tensors[function_.first_tensor + index].id.storage() == Storage::user_in_out;
  }

  template <class Argument> int check_for_null_pointers() const {
    constexpr bool is_tensor_type = std::is_same_v<Argument, TensorArgument>;
    if (!is_tensor_type && context_.streaming_function)
      return report_error(
          context_,
          "VELT Streaming mode does not support VELTGraphArgumentTypeNDArray, use VELTGraphArgumentTypeTensor "
          "instead.");
    for (uint64_t i = 0; i < function_.output_count + function_.input_count; ++i)
      if (!argument(i).data_ptr && !is_streaming_state(i))
        return report_error(context_, "One or more arguments have NULL %s.",
                            is_tensor_type ? "tensor pointers" : "descriptors");
    return 0;
  }

  // Binds a state of a streaming function. The library owns these states, so the argument of the caller is ignored.
  template <class Argument> void bind_streaming_state(StreamingState& state, uint64_t index) const {
    if constexpr (Argument::has_shape) {
      state.tensor.data = state.window;
      state.tensor.data_size_in_bytes = state.byte_size;
      argument(index) = {&state.tensor, 0};
    } else {
      argument(index) = {state.window, state.byte_size};
    }
  }

  template <class Argument>
  int bind_output(const IR::SerializedTensor& tensor, uint64_t index, const Argument& user_argument) const {
    // If the caller passes the same argument struct again, it still contains the address of an output that the library
    // allocated in an earlier execution. This memory may have another use now, so clear the address.
    if (called_by_user_ && is_in_allocated_output(context_, user_argument.data())) user_argument.set_memory(nullptr, 0);
    const bool needs_memory = !user_argument.data();
    if (!context_.outputs_to_allocate.empty()) context_.outputs_to_allocate[index] = needs_memory;
    if (!context_.tensor_capacities.empty()) context_.tensor_capacities[tensor.id.index()] = IR::none;
    if constexpr (!Argument::has_shape)
      if (!needs_memory && has_static_declared_sizes(tensor))
        return check_byte_size(tensor, index, user_argument.argument.data_ptr_size, "data_ptr_size");
    if constexpr (std::is_same_v<Argument, DescriptorArgument>)
      if (!needs_memory) {
        const VELTDataType type = user_argument.descriptor.data_type;
        if (find_element_info(type) && element_bits(type) < element_bits(get_tensor_data_type(context_, tensor)))
          return reject_type(tensor, index, type);
        return check_strides(tensor, index, user_argument);
      }
    return 0;
  }

  int reject_type(const IR::SerializedTensor& tensor, uint64_t index, VELTDataType type) const {
    return reject_argument("args[%zu]->data_type is %s, not %s", index, element_name(type).data(),
                           element_name(get_tensor_data_type(context_, tensor)).data());
  }

  // Returns 0 if data of this type can be used for an argument. The element size must match, or reads could exceed the
  // data. Integers and booleans of the same size are interchangeable. uint16 is accepted for fp16 and bf16, because C++
  // and numpy store these types as uint16.
  int check_type(const IR::SerializedTensor& tensor, uint64_t index, VELTDataType type) const {
    const VELTDataType expected_type = get_tensor_data_type(context_, tensor);
    const bool is_interchangeable_type =
        is_floating(expected_type) ? is_fp16_or_bf16(expected_type) && type == VELTDataTypeUInt16 : !is_floating(type);
    const bool is_compatible = type == expected_type || type == 0 ||
                               (is_interchangeable_type && element_bits(type) == element_bits(expected_type));
    return is_compatible ? 0 : reject_type(tensor, index, type);
  }

  // Returns 0 if the strides of the caller match the declared ones. A descriptor doesn't contain the size of its
  // memory. So with larger strides than declared, elements could be beyond the end of the memory.
  int check_strides(const IR::SerializedTensor& tensor, uint64_t index, const DescriptorArgument& user_argument) const {
    const TensorShape declared = get_tensor_declared_shape(context_, tensor);
    for (size_t k = 0; declared.strides && k < declared.rank; ++k)
      if (const int64_t stride = user_argument.stride(k, declared.rank);
          stride != 0 && declared.strides[k] > 0 && stride != declared.strides[k] && declared.sizes[k] != 1)
        return reject_argument("VELT Graph: args[%zu]->stride[%zu] does not match input QEF stride", index, k);
    return 0;
  }

  bool has_static_declared_sizes(const IR::SerializedTensor& tensor) const {
    const TensorShape declared = get_tensor_declared_shape(context_, tensor);
    return std::none_of(declared.sizes, declared.sizes + declared.rank, [](int64_t size) { return size < 0; });
  }

  int check_byte_size(const IR::SerializedTensor& tensor, uint64_t index, uint64_t byte_size,
                      const char* field_name) const {
    const uint64_t required_bytes = static_cast<uint64_t>(get_tensor_byte_size(context_, tensor));
    if (byte_size >= required_bytes) return 0;
    return report_error(context_,
                        "args[%zu].%s (%zu) < expected_footprint (%zu): argument '%s' needs %zu bytes, but has %zu",
                        index, field_name, byte_size, required_bytes, argument_name(index), required_bytes, byte_size);
  }

  int check_input_and_update_shape(const IR::SerializedTensor& tensor, uint64_t index,
                                   const PointerArgument& user_argument) {
    if (tensor.layout == Layout::strided_dynamic)
      return reject_argument(
          "VELT Graph: args[%zu] was specified as a sized pointer, but this argument requires a user-specified stride",
          index);
    if (has_unknown_size(context_, tensor)) return has_all_sizes = false, 0;
    return check_byte_size(tensor, index, user_argument.argument.data_ptr_size, "data_ptr_size");
  }

  int check_input_and_update_shape(const IR::SerializedTensor& tensor, uint64_t index,
                                   const DescriptorArgument& user_argument) {
    const VELTDataLayout required_layout = first_major_layout(tensor.rank),
                         actual_layout = user_argument.descriptor.layout;
    if (actual_layout != required_layout && !(tensor.rank == 0 && actual_layout == 0x8001))
      return reject_argument("args[%zu]->layout must be %u, but found %u (rank mismatch or not first-major).", index,
                             required_layout, actual_layout);
    if (tensor.rank == 0 && user_argument.descriptor.size[0] > 1)
      return reject_argument("VELT Graph: args[%zu]->size[0]!=1 for QEF input that is a scalar", index);
    if (const int result = check_type(tensor, index, user_argument.descriptor.data_type)) return result;
    if (const int result = check_strides(tensor, index, user_argument)) return result;
    if (const int result = update_shape(tensor, index, user_argument)) return result;
    return check_argument_size(context_, tensor, index);
  }

  int check_input_and_update_shape(const IR::SerializedTensor& tensor, uint64_t index,
                                   const TensorArgument& user_argument) {
    if (user_argument.tensor.rank != tensor.rank)
      return reject_argument("args[%zu]->rank must be %u, but found %u.", index, tensor.rank,
                             unsigned{user_argument.tensor.rank});
    // A tensor without a data type is accepted, since the size of its memory is checked below.
    if (const VELTDataType type = user_argument.tensor.data_type; find_element_info(type))
      if (const int result = check_type(tensor, index, type)) return result;
    if (const int result = update_shape(tensor, index, user_argument)) return result;
    const int64_t bytes = get_tensor_byte_size(context_, tensor);
    if (bytes != 0 && user_argument.data() && user_argument.has_capacity(static_cast<uint64_t>(bytes))) return 0;
    if (bytes == 0 || !user_argument.data() || has_unknown_size(context_, tensor))
      return check_argument_size(context_, tensor, index);
    return check_byte_size(tensor, index, user_argument.tensor.data_size_in_bytes, "tensor.data_size_in_bytes");
  }

  bool last_arguments_had_dynamic_sizes() const {
    return context_.shapes_supplied[function_.index] == shapes_from_arguments;
  }

  template <class Argument>
  int update_shape(const IR::SerializedTensor& tensor, uint64_t index, const Argument& user_argument) {
    const TensorShape declared_shape = get_tensor_declared_shape(context_, tensor);
    const WritableShape current_shape = writable_shape(context_, tensor);
    const bool updates_strides = Argument::uses_caller_strides(tensor.layout);
    bool sizes_changed = false;
    uint64_t contiguous_stride = 1;
    for (size_t k = 0; k < declared_shape.rank; ++k) {
      // In a descriptor, size 0 means that the caller hasn't set the size. But if the arguments of the last call
      // contained dynamic sizes, size 0 means an empty batch.
      const int64_t size = user_argument.size(k, declared_shape.sizes[k] < 0 && last_arguments_had_dynamic_sizes());
      if (declared_shape.sizes[k] >= 0) {
        if (size >= 0 && size != declared_shape.sizes[k])
          return reject_argument("VELT Graph: args[%zu]->size[%zu] does not match input QEF size", index, k);
      } else if (size >= 0) {
        supplies_dynamic_sizes = true;
        if (std::exchange(current_shape.sizes[k], size) != size) sizes_changed = has_changed_shapes = true;
      } else if (current_shape.sizes[k] < 0) {
        has_all_sizes = false;
      }
      if (updates_strides)
        if (const int result =
                update_stride(declared_shape, current_shape, index, k, user_argument.stride(k, declared_shape.rank),
                              Argument::is_stride_missing, contiguous_stride))
          return result;
    }
    if (sizes_changed && !updates_strides) update_tensor_strides(context_, tensor);
    return 0;
  }

  // Checks the caller's stride of dimension k. If the declared stride is dynamic, stores the caller's stride as the
  // current one. If the declared stride is 0, the caller's stride must be `contiguous_stride`, the product of size and
  // stride of dimension k - 1.
  int update_stride(const TensorShape& declared_shape, const WritableShape& current_shape, uint64_t index, size_t k,
                    int64_t user_stride, bool (*is_stride_missing)(int64_t), uint64_t& contiguous_stride) {
    int64_t& current_stride = current_shape.strides[k];
    if (declared_shape.strides[k] >= 0) {
      const int64_t expected_stride =
          declared_shape.strides[k] ? declared_shape.strides[k] : static_cast<int64_t>(contiguous_stride);
      if (user_stride != 0 && !is_stride_missing(user_stride) && user_stride != expected_stride)
        return reject_argument("VELT Graph: args[%zu]->stride[%zu] does not match input QEF stride", index, k);
    // A negative stride counts as missing, since callers may pass the -1 that the graph reports for dynamic strides.
    } else if (user_stride < 0 || is_stride_missing(user_stride)) {
      return reject_argument(
          "VELT Graph: args[%zu]->stride[%zu] was specified as dynamic but not specified at runtime", index, k);
    } else {
      has_changed_shapes |= std::exchange(current_stride, user_stride) != user_stride;
    }
    contiguous_stride = static_cast<uint64_t>(current_stride) * static_cast<uint64_t>(current_shape.sizes[k]);
    return 0;
  }

  GraphInternal& context_;
  const IR::SerializedFunction& function_;
  const bool called_by_user_;
};

// --- Outputs -----------------------------------------------------------------------------------------------

constexpr uint64_t output_alignment = 256;

// Returns for each output of a function whether to allocate the output before the subgraph is executed. This is
// necessary if an operation of the subgraph writes the output without reading it. An output that the operation also
// reads has memory already. Nested subgraphs that are planned during the execution allocate their outputs themselves,
// when their sizes are known.
small_vector<uint8_t, 16> find_written_outputs(const GraphView& graph, uint32_t subgraph) {
  const IR::SerializedFunction& function = get_subgraph_function(graph, subgraph);
  const bool is_whole_function =
      subgraph == function.top_subgraph && graph.subgraphs[subgraph].last_nested == subgraph;
  small_vector<uint8_t, 16> is_written(function.output_count, is_whole_function);
  const auto storage_root = [&](IR::TensorId id) { return get_storage_root(graph, id).id; };
  const auto [begin, end] = graph.subgraphs[subgraph].operations();
  for (uint64_t i = begin; i < end && !is_whole_function; ++i) {
    const IR::SerializedOperationV3& op = graph.operations[i];
    if (op.kernel_id == KERNEL_SUBGRAPH_IN_ORDER) continue;
    const auto inputs = get_op_operands(graph, op).subspan(op.output_count);
    for (const IR::TensorId output : get_op_outputs(graph, op)) {
      const IR::TensorId id = storage_root(output);
      if (id.storage() == Storage::user_output && std::ranges::count(inputs, id, storage_root) == 0)
        is_written[id.index() - function.first_tensor] = 1;
    }
  }
  return is_written;
}

void set_output_memory(GraphInternal& context, const IR::SerializedFunction& function,
                       const IR::SerializedTensor& tensor, const char* name, std::byte* data, uint64_t bytes) {
  visit_argument_type(context, [&]<class Argument> {
    const Argument argument(context.bound_arguments[tensor.id.index() - function.first_tensor]);
    argument.set_memory(data, bytes);
    argument.write_shape(make_tensor_shape_view(context, tensor), name);
  });
  if (!context.tensor_capacities.empty()) context.tensor_capacities[tensor.id.index()] = bytes;
  invalidate_addresses(context);
}

// Allocates one block for several outputs: those that have no memory yet, have a known size, and for which
// should_allocate(tensor) returns true.
template <class Select>
int allocate_outputs(GraphInternal& context, const IR::SerializedFunction& function,
                     const OutputBlock::Purpose& purpose, Select&& should_allocate) {
  const auto for_each_pending_output = [&](auto&& visit_output) {
    const uint64_t count = std::min<uint64_t>(function.output_count, context.outputs_to_allocate.size());
    auto name = argument_names(context, function).begin();
    for (uint64_t i = 0; i < count; ++i, ++name) {
      const IR::SerializedTensor& tensor = context.tensors[function.first_tensor + i];
      if (!context.outputs_to_allocate[i] || !should_allocate(tensor)) continue;
      const int64_t bytes = get_tensor_byte_size(context, tensor);
      if (bytes >= 0 && bytes < PTRDIFF_MAX / 2)
        visit_output(tensor, (*name).name.data(),
                     align_up(std::max<uint64_t>(static_cast<uint64_t>(bytes), 1), output_alignment));
    }
  };
  uint64_t total_bytes = 0;
  bool is_too_large = false;
  for_each_pending_output([&](const IR::SerializedTensor&, const char*, uint64_t bytes) {
    is_too_large |= __builtin_add_overflow(total_bytes, bytes, &total_bytes);
  });
  if (total_bytes == 0 && !is_too_large) return 0;

  const Allocator& allocator = context.settings.output_allocator;
  MemoryBlock& block = get_unused_output_block(context, function, purpose);
  if (is_too_large || reallocate_block(allocator, block, total_bytes, output_alignment) != 0)
    return report_error(context, "VELT: no memory for outputs of %zu bytes", size_t{total_bytes});

  std::byte* next_address = block.address;
  for_each_pending_output([&](const IR::SerializedTensor& tensor, const char* name, uint64_t bytes) {
    set_output_memory(context, function, tensor, name, next_address, bytes);
    next_address += bytes;
  });
  return 0;
}

}  // namespace

int set_args(GraphInternal& context, std::span<velt_graph_argument_t> arguments,
             const IR::SerializedFunction& function, bool called_by_user) {
  const uint64_t expected_count = function.output_count + function.input_count;
  if (arguments.size() < expected_count)
    return report_error(
        context, "VELTGraphExecute: Insufficient number of arguments supplied, argument_count=%zu, but expected %zu.",
        arguments.size(), size_t{expected_count});
  if (!arguments.data() && expected_count) return report_error(context, "VELTGraphExecute: arguments is NULL.");
  context.bound_arguments = arguments;
  invalidate_addresses(context);
  // Discard sizes that were set when a graph called this function. They don't apply to a call by the user.
  uint8_t& shape_source = context.shapes_supplied[function.index];
  if (called_by_user && shape_source == shapes_from_calling_graph) reset_shapes(context, function);
  ArgumentBinder binder(context, function, called_by_user);
  const int binding_result =
      visit_argument_type(context, [&]<class Argument> { return binder.bind_all_arguments<Argument>(); });
  if (binding_result != 0) {
    if (binder.has_changed_shapes) reset_shapes(context, function);
    return binding_result;
  }

  if (!binder.has_all_sizes) shape_source = shapes_missing;
  else if (binder.supplies_dynamic_sizes) shape_source = shapes_from_arguments;
  else if (shape_source == shapes_missing) shape_source = shapes_set;
  // If the graph was compiled to report upper bounds of sizes, deduce the shapes again, because the last execution has
  // replaced the bounds by actual sizes.
  const bool must_restore_upper_bounds =
      context.shape_bounding && context.shape_deduction_needed[function.top_subgraph];
  if (binder.has_all_sizes &&
      (binder.has_changed_shapes || must_restore_upper_bounds || needs_workspace_planning(context, function)))
    if (const int result = deduce_function_shapes(context, function); result < 0) {
      reset_shapes(context, function);
      return result;
    }
  return allocate_function_outputs(context, function.top_subgraph);
}

int allocate_function_outputs(GraphInternal& context, uint32_t subgraph) {
  if (std::ranges::count(context.outputs_to_allocate, 0) == std::ssize(context.outputs_to_allocate)) return 0;
  const auto is_written = find_written_outputs(context, subgraph);
  const IR::SerializedFunction& function = get_subgraph_function(context, subgraph);
  const OutputBlock::Purpose purpose{OutputBlock::Purpose::subgraph, subgraph};
  return allocate_outputs(context, function, purpose, [&](const IR::SerializedTensor& tensor) {
    // An output that an earlier part of the function has written keeps its memory.
    const bool has_memory = !context.tensor_capacities.empty() && fits_capacity(context, tensor);
    return is_written[tensor.id.index() - function.first_tensor] != 0 && !has_memory;
  });
}

int ensure_capacity(GraphInternal& context, const IR::SerializedTensor& tensor_version, bool keep_content) {
  const IR::SerializedTensor& tensor = resolve_mutable_version(context, tensor_version);
  const Storage storage = tensor.id.storage();
  if (storage != Storage::workspace && storage != Storage::user_output) return 0;
  if (fits_capacity(context, tensor) || has_unknown_size(context, tensor)) return 0;
  if (storage == Storage::workspace) return reallocate_tensor(context, tensor, keep_content);
  const IR::SerializedFunction& function = get_subgraph_function(context, tensor.subgraph);
  const uint64_t argument_index = tensor.id.index() - function.first_tensor;
  if (argument_index >= context.outputs_to_allocate.size() || !context.outputs_to_allocate[argument_index]) return 0;
  const OutputBlock::Purpose purpose{OutputBlock::Purpose::tensor, tensor.id.index()};
  const auto is_this_tensor = [&](const IR::SerializedTensor& output) { return &output == &tensor; };
  return allocate_outputs(context, function, purpose, is_this_tensor);
}

int ensure_output_capacity(GraphInternal& context, const IR::SerializedOperationV3& op) {
  // Operations that execute subgraphs don't write outputs themselves.
  if (op.kernel_id >= KERNEL_SUBGRAPH_IN_ORDER && op.kernel_id <= KERNEL_SUBGRAPH_DYNAMIC_PLANNING) return 0;
  const bool may_be_elided = context.state->elides_results;
  if (!op_has_dynamic_outputs(context, op) && !may_be_elided) return 0;
  const auto ensure_tensor_capacity = [&](IR::TensorId id) {
    return ensure_capacity(context, may_be_elided ? get_storage_root(context, id) : get_tensor(context, id)) == 0;
  };
  return std::ranges::all_of(get_op_outputs(context, op), ensure_tensor_capacity) ? 0 : -1;
}

int adopt_callee_result(GraphInternal& context, const IR::SerializedTensor& tensor_version,
                        const velt_graph_argument_t& result) {
  const IR::SerializedTensor& tensor = resolve_mutable_version(context, tensor_version);
  const int64_t bytes = get_tensor_byte_size(context, tensor);
  if (bytes < 0 || static_cast<uint64_t>(bytes) > result.data_ptr_size) return -1;
  auto* const data = static_cast<std::byte*>(result.data_ptr);
  if (tensor.id.storage() == Storage::workspace) {
    set_tensor_memory(context, tensor, {data, result.data_ptr_size});
  } else {
    if (ensure_capacity(context, tensor) != 0) return -1;
    void* const destination = get_tensor_data(context, tensor);
    if (!destination || !is_packed(make_tensor_shape_view(context, tensor))) return -1;
    std::memcpy(destination, data, static_cast<size_t>(bytes));
  }
  return 0;
}

int update_output_arguments(GraphInternal& context, const IR::SerializedFunction& function) {
  return visit_argument_type(context, [&]<class Argument> {
    if constexpr (!Argument::has_shape) return 0;
    auto name = argument_names(context, function).begin();
    for (uint64_t i = 0; i < function.output_count; ++i, ++name) {
      const IR::SerializedTensor& tensor = context.tensors[function.first_tensor + i];
      const Argument argument(context.bound_arguments[i]);
      argument.write_shape(make_tensor_shape_view(context, tensor), (*name).name.data());
      const auto bytes = static_cast<uint64_t>(get_tensor_byte_size(context, tensor));
      const bool has_caller_memory = argument.data() && argument.has_capacity(bytes);
      void* const data = has_caller_memory ? argument.data() : get_tensor_data(context, tensor);
      if (!data) return -1;
      argument.write_data_pointer(data, bytes);
    }
    return 0;
  });
}

}  // namespace velt
