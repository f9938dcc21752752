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
#include <optional>
#include <vector>

namespace velt {
namespace {

using IR::Layout;
using IR::Storage;

// --- Types of arguments ------------------------------------------------------------------------------------
// Callers pass arguments as pointers, as descriptors or as tensors. These classes give access to all three by the same
// functions. Dimension 0 is the outermost one. `size` returns a negative value if the caller hasn't set the size, and
// `stride` returns nullopt if the caller hasn't set the stride.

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
  std::optional<int64_t> stride(size_t k, size_t rank) const {
    const size_t stride = descriptor.stride[rank - 1 - k];
    if (stride == 0) return std::nullopt;
    return static_cast<int64_t>(stride);
  }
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
  std::optional<int64_t> stride(size_t k, size_t) const {
    if (tensor.stride[k] < 0) return std::nullopt;
    return tensor.stride[k];
  }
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

// Whether `data` points into one of these blocks.
bool is_in_any_block(const void* data, std::span<const MemoryBlock> subgraph_outputs,
                     std::span<const OutputBlock> extra_outputs) {
  for (const MemoryBlock& block : subgraph_outputs)
    if (contains_address(block, data)) return true;
  for (const OutputBlock& output : extra_outputs)
    if (contains_address(output.block, data)) return true;
  return false;
}

// Whether `data` points into an output that the library has allocated. Such outputs stay valid until the next
// execution.
[[gnu::hot]] bool is_in_allocated_output(const GraphInternal& context, const void* data) {
  const ContextState& state = *context.state;
  if (!data || !state.has_output_blocks) return false;
  if (is_in_any_block(data, context.subgraph_outputs, state.extra_output_blocks)) return true;
  for (const ReplacedAllocator& replaced : state.replaced_allocators)
    if (is_in_any_block(data, replaced.subgraph_outputs, replaced.extra_output_blocks)) return true;
  return false;
}

// Whether the caller has passed data in this block as an input of the current call. Callers may pass outputs of the
// last execution as inputs, for example the states of a recurrent model.
bool contains_input(const GraphInternal& context, const IR::SerializedFunction& function, const MemoryBlock& block) {
  const auto inputs = context.bound_arguments.subspan(function.output_count, function.input_count);
  return visit_argument_type(context, [&]<class Argument> {
    return std::ranges::any_of(
        inputs, [&](velt_graph_argument_t& input) { return contains_address(block, Argument(input).data()); });
  });
}

// Returns an extra block that contains no input. Appends an empty one if there is none for this purpose.
MemoryBlock& get_unused_extra_block(GraphInternal& context, const IR::SerializedFunction& function,
                                    const OutputBlock::Purpose& purpose) {
  std::vector<OutputBlock>& extra_blocks = context.state->extra_output_blocks;
  for (OutputBlock& candidate : extra_blocks)
    if (candidate.purpose == purpose && !contains_input(context, function, candidate.block)) return candidate.block;
  extra_blocks.push_back({.purpose = purpose, .block = {}});
  return extra_blocks.back().block;
}

// Returns a block for outputs that contains no input of the current call, because the outputs would overwrite it.
MemoryBlock& get_unused_output_block(GraphInternal& context, const IR::SerializedFunction& function,
                                     OutputBlock::Purpose purpose) {
  context.state->has_output_blocks = true;
  purpose.called_by_graph = context.state->called_by_graph;
  const bool has_subgraph_block = purpose.kind == OutputBlock::Purpose::subgraph && !purpose.called_by_graph;
  if (!has_subgraph_block) return get_unused_extra_block(context, function, purpose);

  MemoryBlock& subgraph_block = context.subgraph_outputs[purpose.index];
  if (!contains_input(context, function, subgraph_block)) return subgraph_block;
  // Keep the block with the input as an extra block, which a later execution can use.
  std::swap(subgraph_block, get_unused_extra_block(context, function, purpose));
  return subgraph_block;
}

// --- Binding -----------------------------------------------------------------------------------------------

class ArgumentBinder {
 public:
  ArgumentBinder(GraphInternal& context, const IR::SerializedFunction& function, Caller caller)
      : context_(context), function_(function), caller_(caller) {}
  bool has_changed_shapes = false;      // whether any size or stride differs from the last call
  bool has_all_sizes = true;            // whether the sizes of all inputs are known
  bool supplies_dynamic_sizes = false;  // whether the arguments set sizes that are dynamic in the graph

  // Binds all arguments of a call to the tensors of the function, outputs first. `Argument` is the form in which the
  // caller passes them: pointers, descriptors or tensors. The library owns the states of a streaming function, so it
  // binds their own memory instead of the caller's argument. Returns 0, or -1 after an error was logged.
  template <class Argument> [[gnu::hot]] int bind_all_arguments() {
    if constexpr (Argument::has_shape)
      if (const int result = check_for_null_pointers<Argument>()) return result;
    for (uint64_t i = 0; i < function_.output_count; ++i)
      if (const int result = bind_output(tensor(i), i, Argument(argument(i)))) return result;

    size_t state_index = 0;
    for (uint64_t i = function_.output_count; i < argument_count(); ++i) {
      if (is_streaming_state(i)) {
        bind_streaming_state<Argument>(context_.streaming_states[state_index], i);
        ++state_index;
        continue;
      }
      if (const int result = bind_input(tensor(i), i, Argument(argument(i)))) return result;
    }
    return 0;
  }

 private:
  uint64_t argument_count() const { return function_.output_count + function_.input_count; }
  velt_graph_argument_t& argument(uint64_t index) const { return context_.bound_arguments[index]; }
  const IR::SerializedTensor& tensor(uint64_t index) const { return context_.tensors[function_.first_tensor + index]; }
  // Logs an error about an argument, followed by the name of the argument, and returns -1. The first value that
  // `format` prints is the argument's index.
  template <class... T> int reject_argument(format_for<size_t, T...> format, uint64_t index, T... values) const {
    return report_error(context_, "%s (argument '%s')", format.to_text(index, values...).c_str(), argument_name(index));
  }
  const char* argument_name(uint64_t index) const {
    return get_argument_name(context_, function_, tensor(index).id);
  }

  bool is_streaming_state(uint64_t index) const {
    return context_.streaming_function == &function_ && tensor(index).id.storage() == Storage::user_in_out;
  }

  // Checks that the caller has passed a pointer to a descriptor or tensor for each argument. States of a streaming
  // function need none, because the library owns them. Returns 0, or -1 after an error was logged.
  template <class Argument> int check_for_null_pointers() const {
    constexpr bool is_tensor_type = std::is_same_v<Argument, TensorArgument>;
    if (!is_tensor_type && context_.streaming_function)
      return report_error(
          context_,
          "VELT Streaming mode does not support VELTGraphArgumentTypeNDArray, use VELTGraphArgumentTypeTensor "
          "instead.");
    for (uint64_t i = 0; i < argument_count(); ++i)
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
      argument(index) = {.data_ptr = &state.tensor, .data_ptr_size = 0};
    } else {
      argument(index) = {.data_ptr = state.window, .data_ptr_size = state.byte_size};
    }
  }

  template <class Argument>
  int bind_output(const IR::SerializedTensor& tensor, uint64_t index, const Argument& user_argument) const {
    // If the caller passes the same argument struct again, it still contains the address of an output that the library
    // allocated in an earlier execution. This memory may have another use now, so clear the address.
    if (caller_ == Caller::user && is_in_allocated_output(context_, user_argument.data()))
      user_argument.set_memory(nullptr, 0);
    const bool has_memory = user_argument.data() != nullptr;
    if (!context_.outputs_to_allocate.empty()) context_.outputs_to_allocate[index] = !has_memory;
    if (!context_.tensor_capacities.empty()) context_.tensor_capacities[tensor.id.index()] = IR::none;
    return has_memory ? check_output_memory(tensor, index, user_argument) : 0;
  }

  // Check the memory that the caller has passed for an output, as far as the output's size is known before the
  // execution. Return 0 or -1.
  int check_output_memory(const IR::SerializedTensor& tensor, uint64_t index,
                          const PointerArgument& user_argument) const {
    if (!has_static_sizes(context_, tensor)) return 0;
    return check_byte_size(tensor, index, user_argument.argument.data_ptr_size, "data_ptr_size");
  }
  int check_output_memory(const IR::SerializedTensor& tensor, uint64_t index,
                          const DescriptorArgument& user_argument) const {
    const VELTDataType type = user_argument.descriptor.data_type;
    const bool has_smaller_elements =
        find_element_info(type) && element_bits(type) < element_bits(get_tensor_data_type(context_, tensor));
    if (has_smaller_elements) return reject_type(tensor, index, type);
    return check_strides(tensor, index, user_argument);
  }
  // The size of the caller's tensor is checked when an operation writes the output.
  int check_output_memory(const IR::SerializedTensor&, uint64_t, const TensorArgument&) const { return 0; }

  int reject_type(const IR::SerializedTensor& tensor, uint64_t index, VELTDataType type) const {
    return reject_argument("args[%zu]->data_type is %s, not %s", index, element_name(type).data(),
                           element_name(get_tensor_data_type(context_, tensor)).data());
  }

  // Whether a caller may pass data of `type` for an argument of `expected_type`. The element size must match, or reads
  // could exceed the data. Integers and booleans of the same size are interchangeable. uint16 is accepted for fp16 and
  // bf16, because C++ and numpy store these types as uint16.
  static bool is_compatible_type(VELTDataType type, VELTDataType expected_type) {
    if (type == expected_type || type == no_data_type) return true;
    if (is_fp16_or_bf16(expected_type)) return type == VELTDataTypeUInt16;
    if (is_floating(expected_type) || is_floating(type)) return false;
    return element_bits(type) == element_bits(expected_type);
  }
  int check_type(const IR::SerializedTensor& tensor, uint64_t index, VELTDataType type) const {
    if (is_compatible_type(type, get_tensor_data_type(context_, tensor))) return 0;
    return reject_type(tensor, index, type);
  }

  // Returns 0 if the strides of the caller match the declared ones. A descriptor doesn't contain the size of its
  // memory. So with larger strides than declared, elements could be beyond the end of the memory.
  int check_strides(const IR::SerializedTensor& tensor, uint64_t index, const DescriptorArgument& user_argument) const {
    const TensorShape declared = get_tensor_declared_shape(context_, tensor);
    if (!declared.strides) return 0;
    for (size_t k = 0; k < declared.rank; ++k) {
      const bool is_stride_relevant = declared.strides[k] > 0 && declared.sizes[k] != 1;
      const std::optional<int64_t> stride = user_argument.stride(k, declared.rank);
      if (is_stride_relevant && stride && *stride != declared.strides[k]) return reject_stride(index, k);
    }
    return 0;
  }
  int reject_stride(uint64_t index, size_t k) const {
    return reject_argument("VELT Graph: args[%zu]->stride[%zu] does not match input QEF stride", index, k);
  }

  int check_byte_size(const IR::SerializedTensor& tensor, uint64_t index, uint64_t byte_size,
                      const char* field_name) const {
    const uint64_t required_bytes = static_cast<uint64_t>(get_tensor_byte_size(context_, tensor));
    if (byte_size >= required_bytes) return 0;
    return report_error(context_,
                        "args[%zu].%s (%zu) < expected_footprint (%zu): argument '%s' needs %zu bytes, but has %zu",
                        index, field_name, byte_size, required_bytes, argument_name(index), required_bytes, byte_size);
  }

  // Check an input, and store its dynamic sizes and strides in the context. Return 0, or -1 after an error was logged.
  int bind_input(const IR::SerializedTensor& tensor, uint64_t index, const PointerArgument& user_argument) {
    if (tensor.layout == Layout::strided_dynamic)
      return reject_argument(
          "VELT Graph: args[%zu] was specified as a sized pointer, but this argument requires a user-specified stride",
          index);
    if (has_unknown_size(context_, tensor)) {
      has_all_sizes = false;
      return 0;
    }
    return check_byte_size(tensor, index, user_argument.argument.data_ptr_size, "data_ptr_size");
  }

  // Checks an input that is described by a descriptor, and stores its dynamic sizes and strides in the context. The
  // descriptor must list the outermost dimension first. `index` is the number of the argument. Returns 0, or -1 after
  // an error was logged.
  int bind_input(const IR::SerializedTensor& tensor, uint64_t index, const DescriptorArgument& user_argument) {
    const VELTNDArrayDescriptor& descriptor = user_argument.descriptor;
    const bool is_scalar = tensor.rank == 0;
    const VELTDataLayout required_layout = first_major_layout(tensor.rank);
    // Scalars are usually described as vectors with one element. A layout without dimensions is accepted, too.
    constexpr VELTDataLayout scalar_layout = 0x8001;
    const bool has_scalar_layout = is_scalar && descriptor.layout == scalar_layout;
    if (descriptor.layout != required_layout && !has_scalar_layout)
      return reject_argument("args[%zu]->layout must be %u, but found %u (rank mismatch or not first-major).", index,
                             required_layout, descriptor.layout);
    if (is_scalar && descriptor.size[0] > 1)
      return reject_argument("VELT Graph: args[%zu]->size[0]!=1 for QEF input that is a scalar", index);
    if (const int result = check_type(tensor, index, descriptor.data_type)) return result;
    if (const int result = check_strides(tensor, index, user_argument)) return result;
    if (const int result = update_shape(tensor, index, user_argument)) return result;
    return check_argument_size(context_, tensor, index);
  }

  // Checks an input that is described by a `VELTTensor`, and stores its dynamic sizes and strides in the context.
  // `index` is the number of the argument. Returns 0, or -1 after an error was logged.
  int bind_input(const IR::SerializedTensor& tensor, uint64_t index, const TensorArgument& user_argument) {
    const VELTTensor& user_tensor = user_argument.tensor;
    if (user_tensor.rank != tensor.rank)
      return reject_argument("args[%zu]->rank must be %u, but found %u.", index, tensor.rank,
                             unsigned{user_tensor.rank});
    // A tensor without a data type is accepted, since the size of its memory is checked below.
    if (find_element_info(user_tensor.data_type))
      if (const int result = check_type(tensor, index, user_tensor.data_type)) return result;
    if (const int result = update_shape(tensor, index, user_argument)) return result;

    const int64_t bytes = get_tensor_byte_size(context_, tensor);      // negative if unknown or too large
    const bool has_all_data =
        bytes > 0 && user_argument.data() && user_argument.has_capacity(static_cast<uint64_t>(bytes));
    if (has_all_data) return 0;
    // Missing data is only an error if an operation reads it. So only check that the size is addressable.
    const bool needs_no_data = bytes == 0 || has_unknown_size(context_, tensor);
    if (needs_no_data || !user_argument.data()) return check_argument_size(context_, tensor, index);
    return check_byte_size(tensor, index, user_tensor.data_size_in_bytes, "tensor.data_size_in_bytes");
  }

  // Compares the shape that the caller has passed for an input with the declared one, in which negative sizes and
  // strides are dynamic. Stores the caller's values for them as the current ones. `index` is the number of the
  // argument. Returns 0, or -1 after an error was logged.
  template <class Argument>
  int update_shape(const IR::SerializedTensor& tensor, uint64_t index, const Argument& user_argument) {
    const TensorShape declared = get_tensor_declared_shape(context_, tensor);
    const WritableShape current = writable_shape(context_, tensor);
    const bool uses_caller_strides = Argument::uses_caller_strides(tensor.layout);
    // In a descriptor, size 0 means that the caller hasn't set the size. But if the arguments of the last call
    // contained dynamic sizes, size 0 means an empty batch.
    const bool may_be_empty = context_.shape_sources[function_.index] == shapes_from_arguments;
    bool has_changed_sizes = false;
    for (size_t k = 0; k < declared.rank; ++k) {
      const bool is_dynamic = declared.sizes[k] < 0;
      const int64_t user_size = user_argument.size(k, is_dynamic && may_be_empty);
      const int64_t previous_size = current.sizes[k];
      if (const int result = update_size(declared, current, user_size, index, k)) return result;
      if (current.sizes[k] != previous_size) has_changed_sizes = true;
      if (!uses_caller_strides) continue;
      const std::optional<int64_t> user_stride = user_argument.stride(k, declared.rank);
      if (const int result = update_stride(declared, current, user_stride, index, k)) return result;
    }
    if (has_changed_sizes && !uses_caller_strides) update_tensor_strides(context_, tensor);
    return 0;
  }

  // Stores the caller's size of dimension k as the current one if the declared size is dynamic (negative). If it is
  // static, both sizes must be equal. A negative `user_size` means that the caller hasn't set the size. Then a dynamic
  // dimension keeps the size of the last call. `index` is the number of the argument. Returns 0, or -1 after an error
  // was logged.
  int update_size(const TensorShape& declared, const WritableShape& current, int64_t user_size, uint64_t index,
                  size_t k) {
    if (user_size < 0) {
      if (current.sizes[k] < 0) has_all_sizes = false;
      return 0;
    }
    const bool is_static = declared.sizes[k] >= 0;
    if (is_static) {
      if (user_size == declared.sizes[k]) return 0;
      return reject_argument("VELT Graph: args[%zu]->size[%zu] does not match input QEF size", index, k);
    }
    supplies_dynamic_sizes = true;
    if (current.sizes[k] != user_size) has_changed_shapes = true;
    current.sizes[k] = user_size;
    return 0;
  }

  // Stores the caller's stride of dimension k as the current one if the declared stride is dynamic (negative). Callers
  // must set dynamic strides. If the stride is static, both must be equal. `index` is the number of the argument.
  // Returns 0, or -1 after an error was logged.
  int update_stride(const TensorShape& declared, const WritableShape& current, std::optional<int64_t> user_stride,
                    uint64_t index, size_t k) {
    const bool is_static = declared.strides[k] >= 0;
    if (is_static) {
      int64_t expected_stride = declared.strides[k];
      // A declared stride of 0 stands for that of a contiguous tensor.
      if (expected_stride == 0) expected_stride = contiguous_stride(current, k);
      const bool is_equal = !user_stride || *user_stride == 0 || *user_stride == expected_stride;
      return is_equal ? 0 : reject_stride(index, k);
    }
    // A negative stride counts as missing, since callers may pass the -1 that the graph reports for dynamic strides.
    if (!user_stride || *user_stride < 0)
      return reject_argument(
          "VELT Graph: args[%zu]->stride[%zu] was specified as dynamic but not specified at runtime", index, k);
    if (current.strides[k] != *user_stride) has_changed_shapes = true;
    current.strides[k] = *user_stride;
    return 0;
  }

  // Returns the stride of dimension k if a static stride of 0 is declared: the product of size and stride of dimension
  // k - 1.
  static int64_t contiguous_stride(const WritableShape& shape, size_t k) {
    if (k == 0) return 1;
    // Multiply as unsigned integers, because the product may overflow.
    const auto size = static_cast<uint64_t>(shape.sizes[k - 1]);
    const auto stride = static_cast<uint64_t>(shape.strides[k - 1]);
    return static_cast<int64_t>(size * stride);
  }

  GraphInternal& context_;
  const IR::SerializedFunction& function_;
  const Caller caller_;
};

// --- Outputs -----------------------------------------------------------------------------------------------

constexpr uint64_t output_alignment = 256;       // in bytes

// Returns for each output of a function whether to allocate it before the subgraph (the operations of the function, or
// of a branch or loop body in it) is executed. This is necessary if an operation of the subgraph writes the output
// without reading it. An output that the operation also reads has memory already. Nested subgraphs that are planned
// during the execution allocate their outputs themselves, when their sizes are known.
small_vector<uint8_t, 16> find_written_outputs(const GraphView& graph, uint32_t subgraph) {
  const IR::SerializedFunction& function = get_subgraph_function(graph, subgraph);
  small_vector<uint8_t, 16> is_written(function.output_count);
  const auto storage_root = [&](IR::TensorId id) { return get_storage_root(graph, id).id; };
  for (const IR::SerializedOperationV3& op : get_subgraph_operations(graph, subgraph)) {
    if (op.kernel_id == KERNEL_SUBGRAPH_IN_ORDER) continue;            // only executes a nested subgraph
    const auto inputs = get_op_inputs(graph, op);
    for (const IR::TensorId output : get_op_outputs(graph, op)) {
      const IR::TensorId id = storage_root(output);
      const bool is_also_input = std::ranges::count(inputs, id, storage_root) != 0;
      if (id.storage() == Storage::user_output && !is_also_input) is_written[id.index() - function.first_tensor] = 1;
    }
  }
  return is_written;
}

// An output that needs memory from the library.
struct PendingOutput {
  const IR::SerializedTensor* tensor;
  const char* name;
  uint64_t bytes;              // a multiple of `output_alignment`
};

// Returns the outputs of a function for which the library has to allocate memory: the caller has passed none, their
// size is known, and should_allocate(tensor) returns true.
template <class Select>
small_vector<PendingOutput, 8> find_pending_outputs(const GraphInternal& context,
                                                    const IR::SerializedFunction& function, Select&& should_allocate) {
  small_vector<PendingOutput, 8> pending_outputs;
  const uint64_t count = std::min<uint64_t>(function.output_count, context.outputs_to_allocate.size());
  auto name = argument_names(context, function).begin();
  for (uint64_t i = 0; i < count; ++i, ++name) {
    const IR::SerializedTensor& tensor = context.tensors[function.first_tensor + i];
    if (!context.outputs_to_allocate[i] || !should_allocate(tensor)) continue;
    const int64_t bytes = get_tensor_byte_size(context, tensor);
    const bool has_valid_size = bytes >= 0 && bytes < PTRDIFF_MAX / 2;
    if (!has_valid_size) continue;
    // An output without elements needs an address, too.
    const uint64_t allocated_bytes = align_up(std::max<uint64_t>(static_cast<uint64_t>(bytes), 1), output_alignment);
    pending_outputs.push_back({.tensor = &tensor, .name = (*name).name.data(), .bytes = allocated_bytes});
  }
  return pending_outputs;
}

void set_output_memory(GraphInternal& context, const IR::SerializedFunction& function, const PendingOutput& output,
                       std::byte* data) {
  const uint64_t index = output.tensor->id.index();
  visit_argument_type(context, [&]<class Argument> {
    const Argument argument(context.bound_arguments[index - function.first_tensor]);
    argument.set_memory(data, output.bytes);
    argument.write_shape(make_tensor_shape_view(context, *output.tensor), output.name);
  });
  if (!context.tensor_capacities.empty()) context.tensor_capacities[index] = output.bytes;
  invalidate_addresses(context);
}

// Allocates one block of memory for all outputs that have none and for which should_allocate(tensor) returns true, and
// divides it among them. `purpose` identifies the block, so that later executions use it again. Returns 0 or -1.
template <class Select>
int allocate_outputs(GraphInternal& context, const IR::SerializedFunction& function,
                     const OutputBlock::Purpose& purpose, Select&& should_allocate) {
  const auto pending_outputs = find_pending_outputs(context, function, should_allocate);
  if (pending_outputs.empty()) return 0;
  uint64_t total_bytes = 0;
  bool is_too_large = false;
  for (const PendingOutput& output : pending_outputs)
    if (__builtin_add_overflow(total_bytes, output.bytes, &total_bytes)) is_too_large = true;

  const Allocator& allocator = context.settings.output_allocator;
  MemoryBlock& block = get_unused_output_block(context, function, purpose);
  if (is_too_large || reallocate_block(allocator, block, total_bytes, output_alignment) != 0)
    return report_error(context, "VELT: no memory for outputs of %zu bytes", size_t{total_bytes});

  std::byte* next_address = block.address;
  for (const PendingOutput& output : pending_outputs) {
    set_output_memory(context, function, output, next_address);
    next_address += output.bytes;
  }
  return 0;
}

int check_argument_count(const GraphInternal& context, std::span<const velt_graph_argument_t> arguments,
                         const IR::SerializedFunction& function) {
  const uint64_t expected_count = function.output_count + function.input_count;
  if (arguments.size() < expected_count)
    return report_error(
        context, "VELTGraphExecute: Insufficient number of arguments supplied, argument_count=%zu, but expected %zu.",
        arguments.size(), size_t{expected_count});
  if (!arguments.data() && expected_count) return report_error(context, "VELTGraphExecute: arguments is NULL.");
  return 0;
}

// Whether the shapes of a function have to be deduced again, and its workspace has to be planned again.
bool needs_new_shapes(GraphInternal& context, const IR::SerializedFunction& function, const ArgumentBinder& binder) {
  if (!binder.has_all_sizes) return false;
  // If the graph was compiled to report upper bounds of sizes, the last execution has replaced the bounds by actual
  // sizes.
  const bool must_restore_upper_bounds =
      context.shape_bounding && context.shape_deduction_needed[function.top_subgraph];
  return binder.has_changed_shapes || must_restore_upper_bounds || needs_workspace_planning(context, function);
}

}  // namespace

// Binds the arguments of a call to the tensors of a function, outputs first. Takes dynamic sizes from the arguments,
// deduces all shapes again if a size has changed, and allocates memory for outputs that have none. `shape_sources`
// stores for each function where its current sizes come from: if some are missing, the function can't be executed yet.
// Returns 0 on success, otherwise a negative value.
[[gnu::hot]] int set_args(GraphInternal& context, std::span<velt_graph_argument_t> arguments,
                          const IR::SerializedFunction& function, Caller caller) {
  if (const int result = check_argument_count(context, arguments, function)) return result;
  context.bound_arguments = arguments;
  invalidate_addresses(context);
  // Discard sizes that were set when a graph called this function. They don't apply to a call by the user.
  uint8_t& shape_source = context.shape_sources[function.index];
  if (caller == Caller::user && shape_source == shapes_from_calling_graph) reset_shapes(context, function);

  // The caller passes pointers, descriptors or tensors: `settings.argument_type` tells which.
  ArgumentBinder binder(context, function, caller);
  const int binding_result =
      visit_argument_type(context, [&]<class Argument> { return binder.bind_all_arguments<Argument>(); });
  if (binding_result != 0) {
    if (binder.has_changed_shapes) reset_shapes(context, function);
    return binding_result;
  }
  // Remember where the current sizes come from. If some are missing, the call fails, and the next one must not use the
  // others.
  if (!binder.has_all_sizes) reset_shapes(context, function);
  else if (binder.supplies_dynamic_sizes) shape_source = shapes_from_arguments;
  else if (shape_source == shapes_missing) shape_source = shapes_set;

  if (needs_new_shapes(context, function, binder)) {
    const int result = deduce_function_shapes(context, function);
    if (result < 0) {
      reset_shapes(context, function);
      return result;
    }
  }
  return allocate_function_outputs(context, function.top_subgraph);
}

// Allocates memory for the outputs that a subgraph (the operations of a function, branch or loop body) writes, if their
// sizes are known and the caller has passed no memory. `outputs_to_allocate` has a 1 for each output without memory
// from the caller. All outputs share one block. Returns 0 or -1.
[[gnu::hot]] int allocate_function_outputs(GraphInternal& context, uint32_t subgraph) {
  const bool all_outputs_have_memory =
      std::ranges::all_of(context.outputs_to_allocate, [](uint8_t needs_memory) { return needs_memory == 0; });
  if (all_outputs_have_memory) return 0;
  const IR::SerializedFunction& function = get_subgraph_function(context, subgraph);
  const bool has_nested_subgraphs = context.subgraphs[subgraph].last_nested != subgraph;
  const bool writes_all_outputs = subgraph == function.top_subgraph && !has_nested_subgraphs;
  std::optional<small_vector<uint8_t, 16>> is_written;       // only found if necessary
  const auto should_allocate = [&](const IR::SerializedTensor& tensor) {
    // An output that an earlier part of the function has written keeps its memory.
    const bool has_memory = !context.tensor_capacities.empty() && fits_capacity(context, tensor);
    if (has_memory) return false;
    if (writes_all_outputs) return true;
    if (!is_written) is_written = find_written_outputs(context, subgraph);
    return (*is_written)[tensor.id.index() - function.first_tensor] != 0;
  };
  return allocate_outputs(context, function, {.kind = OutputBlock::Purpose::subgraph, .index = subgraph},
                          should_allocate);
}

// Allocates new memory for a tensor if its current size exceeds its memory. `old_content` tells whether the elements
// are copied to the new memory. Does nothing for views, which use the memory of another tensor, and for inputs and
// constants. Returns 0 or -1.
int ensure_capacity(GraphInternal& context, const IR::SerializedTensor& tensor_version, OldContent old_content) {
  // All versions of a modified state share the memory of the first one.
  const IR::SerializedTensor& tensor = resolve_mutable_version(context, tensor_version);
  const Storage storage = tensor.id.storage();
  if (storage != Storage::workspace && storage != Storage::user_output) return 0;
  if (fits_capacity(context, tensor) || has_unknown_size(context, tensor)) return 0;
  if (storage == Storage::workspace) return reallocate_tensor(context, tensor, old_content);

  // Outputs in the caller's memory can't grow.
  if (!is_allocated_by_library(context, tensor)) return 0;
  const auto is_this_tensor = [&](const IR::SerializedTensor& output) { return &output == &tensor; };
  return allocate_outputs(context, get_subgraph_function(context, tensor.subgraph),
                          {.kind = OutputBlock::Purpose::tensor, .index = tensor.id.index()}, is_this_tensor);
}

// Makes sure that the outputs of an operation have enough memory before the operation is executed. Their memory may
// have been planned for other sizes. Returns 0 or -1.
int ensure_output_capacity(GraphInternal& context, const IR::SerializedOperationV3& op) {
  // Operations that execute subgraphs don't write outputs themselves.
  if (uses_subgraphs(op.kernel_id)) return 0;
  // If fusion was expected to elide an output, so that it isn't written to memory, the output has no memory, even if
  // its size is static.
  const bool may_be_elided = context.state->elides_results;
  if (!op_has_dynamic_outputs(context, op) && !may_be_elided) return 0;
  for (const IR::TensorId id : get_op_outputs(context, op)) {
    // If the output is a view of such a tensor, the tensor itself needs the memory.
    const IR::SerializedTensor& tensor = may_be_elided ? get_storage_root(context, id) : get_tensor(context, id);
    if (ensure_capacity(context, tensor) != 0) return -1;
  }
  return 0;
}

// Makes the result of a called function the value of a tensor in this context. An intermediate tensor takes over the
// memory of the result. An output gets a copy, because the next call of the function may overwrite the result. Returns
// 0 or -1.
int adopt_callee_result(GraphInternal& context, const IR::SerializedTensor& tensor_version,
                        const velt_graph_argument_t& result) {
  // All versions of a modified state share the memory of the first one.
  const IR::SerializedTensor& tensor = resolve_mutable_version(context, tensor_version);
  const int64_t bytes = get_tensor_byte_size(context, tensor);
  if (bytes < 0 || static_cast<uint64_t>(bytes) > result.data_ptr_size) return -1;
  auto* const data = static_cast<std::byte*>(result.data_ptr);
  if (tensor.id.storage() == Storage::workspace) {
    set_tensor_memory(context, tensor, {.address = data, .size = result.data_ptr_size});
    return 0;
  }

  if (ensure_capacity(context, tensor) != 0) return -1;
  void* const destination = get_tensor_data(context, tensor);
  if (!destination || !is_packed(make_tensor_shape_view(context, tensor))) return -1;
  std::memcpy(destination, data, static_cast<size_t>(bytes));
  return 0;
}

// Writes the shapes and data pointers of the outputs into the descriptors or tensors that the caller has passed as
// arguments. An output is in the caller's memory if the caller has passed enough, otherwise in memory of the library.
// Returns 0, or -1 if an output has no data.
template <class Argument>
static int write_output_arguments(GraphInternal& context, const IR::SerializedFunction& function) {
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
}

[[gnu::hot]] int update_output_arguments(GraphInternal& context, const IR::SerializedFunction& function) {
  return visit_argument_type(context, [&]<class Argument> {
    if constexpr (Argument::has_shape) return write_output_arguments<Argument>(context, function);
    else return 0;
  });
}

}  // namespace velt
