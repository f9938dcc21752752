#include "graph/runtime/arguments.h"

#include "foundation/message.h"
#include "foundation/small_vector.h"
#include "graph/ir/access.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/lookup.h"
#include "graph/runtime/context.h"
#include "graph/runtime/context_memory.h"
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

// --- What an argument's pointer leads to -------------------------------------------------------------------
// The three kinds answer the same questions: sizes and strides by dimension, outermost first, and where they are
// not given a negative value.

struct SizedPointer {
  static constexpr bool has_shape = false;
  velt_graph_argument_t& argument;

  void* data() const { return argument.data_ptr; }
  void provide(std::byte* data, uint64_t size) const { argument = {data, size}; }
  void describe(const view&, const char*) const {}
  bool has_room(uint64_t bytes) const { return argument.data_ptr_size >= bytes; }
  void finish(void*, uint64_t) const {}
};

struct DescriptorArgument {
  static constexpr bool has_shape = true;
  VELTNDArrayDescriptor& descriptor;
  explicit DescriptorArgument(const velt_graph_argument_t& argument)
      : descriptor(*static_cast<VELTNDArrayDescriptor*>(argument.data_ptr)) {}

  void* data() const { return descriptor.data; }
  int64_t size(size_t k, bool zero_is_given) const {
    return descriptor.size[k] || zero_is_given ? static_cast<int64_t>(descriptor.size[k]) : -1;
  }
  // Strides are listed fastest dimension first; 0 is "not given", which suits every stride of the graph's own.
  int64_t stride(size_t k, size_t rank) const { return static_cast<int64_t>(descriptor.stride[rank - 1 - k]); }
  static bool stride_missing(int64_t stride) { return stride == 0; }
  static bool strides_count(Layout layout) { return layout == Layout::strided_dynamic; }

  void provide(std::byte* data, uint64_t) const { descriptor.data = data; }
  void describe(const view& tensor, const char*) const {
    const VELTNDArrayDescriptor result = tensor_view_to_ndarray_descriptor(tensor);
    descriptor.layout = result.layout;
    descriptor.data_type = result.data_type;
    std::ranges::copy(result.size, descriptor.size);
    std::ranges::copy(result.stride, descriptor.stride);
  }
  static bool has_room(uint64_t) { return true; }          // nothing tells
  void finish(void* data, uint64_t) const { descriptor.data = data; }
};

struct TensorArgument {
  static constexpr bool has_shape = true;
  VELTTensor& tensor;
  explicit TensorArgument(const velt_graph_argument_t& argument)
      : tensor(*static_cast<VELTTensor*>(argument.data_ptr)) {}

  void* data() const { return tensor.data; }
  int64_t size(size_t k, bool) const { return tensor.size[k]; }
  int64_t stride(size_t k, size_t) const { return tensor.stride[k]; }
  static bool stride_missing(int64_t stride) { return stride < 0; }
  static bool strides_count(Layout layout) {
    return layout == Layout::strided_dynamic || layout == Layout::interleaved_dynamic;
  }

  void provide(std::byte* data, uint64_t size) const { finish(data, size); }
  void describe(const view& result, const char* name) const {
    tensor.name = name;
    tensor.rank = static_cast<uint8_t>(result.rank);
    tensor.data_type = result.data_type;
    std::copy_n(result.size, result.rank, tensor.size);
    std::copy_n(result.stride, result.rank, tensor.stride);
  }
  bool has_room(uint64_t bytes) const { return tensor.data_size_in_bytes >= bytes; }
  void finish(void* data, uint64_t size) const {
    tensor.data = data;
    tensor.data_size_in_bytes = size;
  }
};

template <class Visit> auto with_argument_type(const GraphInternal& context, Visit&& visit) {
  switch (context.settings.argument_type) {
    case VELTGraphArgumentTypeNDArray: return visit.template operator()<DescriptorArgument>();
    case VELTGraphArgumentTypeTensor: return visit.template operator()<TensorArgument>();
    default: return visit.template operator()<SizedPointer>();
  }
}

// --- Memory for outputs ------------------------------------------------------------------------------------

bool holds(const MemoryBlock& block, const void* data) {
  return block.address && data >= block.address && data < block.address + block.size;
}

// Whether the library gave this memory to outputs, which hold their values until the next execution.
bool is_provided_memory(const GraphInternal& context, const void* data) {
  const auto is_inside = [&](const MemoryBlock& block) { return holds(block, data); };
  const auto holds_it = [&](const auto& outputs, const std::vector<OutputBlock>& more_outputs) {
    return std::ranges::any_of(outputs, is_inside) ||
           std::ranges::any_of(more_outputs, is_inside, &OutputBlock::block);
  };
  if (!data) return false;
  return holds_it(context.subgraph_outputs, context.memory->more_outputs) ||
         std::ranges::any_of(context.memory->replaced_allocators, [&](const ReplacedAllocator& replaced) {
           return holds_it(replaced.outputs, replaced.more_outputs);
         });
}

// A state goes from output to input, step by step: while an input lies in a block, the outputs go into another one.
MemoryBlock& free_output_block(GraphInternal& context, const IR::SerializedFunction& function,
                               OutputBlock::Purpose purpose) {
  const auto is_read = [&](const MemoryBlock& block) {
    return with_argument_type(context, [&]<class Argument> {
      return std::ranges::any_of(context.bound_arguments.subspan(function.output_count, function.input_count),
                                 [&](velt_graph_argument_t& input) { return holds(block, Argument(input).data()); });
    });
  };
  purpose.is_called = context.memory->is_called;
  const bool is_usual = purpose.kind == OutputBlock::Purpose::subgraph && !purpose.is_called;
  MemoryBlock* const first = is_usual ? &context.subgraph_outputs[purpose.index] : nullptr;
  if (first && !is_read(*first)) return *first;
  std::vector<OutputBlock>& more = context.memory->more_outputs;
  auto next = std::ranges::find_if(
      more, [&](const OutputBlock& other) { return other.purpose == purpose && !is_read(other.block); });
  if (next == more.end()) next = more.insert(next, {purpose, {}});
  if (!first) return next->block;
  std::swap(*first, next->block);
  return *first;
}

// --- Binding -----------------------------------------------------------------------------------------------

class Binder {
 public:
  Binder(GraphInternal& context, const IR::SerializedFunction& function, bool from_caller)
      : context_(context), function_(function), from_caller_(from_caller) {}
  bool changed = false;         // some shape is another one than before
  bool complete = true;         // every input size is known
  bool gives_sizes = false;     // of those that the graph leaves open

  template <class Argument> int bind() {
    if constexpr (Argument::has_shape)
      if (const int result = refuse_null<Argument>()) return result;
    uint64_t state = 0;
    for (uint64_t i = 0; i < function_.output_count + function_.input_count; ++i) {
      const IR::SerializedTensor& tensor = context_.tensors[function_.first_tensor + i];
      int result = 0;
      if (i < function_.output_count) result = bind_output(tensor, i, Argument(argument(i)));
      else if (is_state(i)) bind_state<Argument>(context_.streaming_states[state++], i);
      else result = bind_input(tensor, i, Argument(argument(i)));
      if (result != 0) return result;
    }
    return 0;
  }

 private:
  velt_graph_argument_t& argument(uint64_t i) const { return context_.bound_arguments[i]; }
  // The format begins with the argument's number; callers know it by name.
  template <class... T> int fail_argument(format_for<size_t, T...> format, uint64_t i, T... values) const {
    return refuse(context_, "%s (argument '%s')", format.with(i, values...).c_str(), name_of(i));
  }
  const char* name_of(uint64_t i) const {
    return get_argument_name(context_, function_, context_.tensors[function_.first_tensor + i].id);
  }

  bool is_state(uint64_t i) const {
    return context_.streaming_function == &function_ &&
           context_.tensors[function_.first_tensor + i].id.storage() == Storage::user_in_out;
  }

  template <class Argument> int refuse_null() const {
    constexpr bool tensors = std::is_same_v<Argument, TensorArgument>;
    if (!tensors && context_.streaming_function)
      return refuse(
          context_,
          "VELT Streaming mode does not support VELTGraphArgumentTypeNDArray, use VELTGraphArgumentTypeTensor "
          "instead.");
    for (uint64_t i = 0; i < function_.output_count + function_.input_count; ++i)
      if (!argument(i).data_ptr && !is_state(i))
        return refuse(context_, "One or more arguments have NULL %s.", tensors ? "tensor pointers" : "descriptors");
    return 0;
  }

  // The library keeps the states of a streaming function; whatever the caller passed for one is replaced.
  template <class Argument> void bind_state(StreamingState& state, uint64_t i) const {
    if constexpr (Argument::has_shape) {
      state.tensor.data = state.window;
      state.tensor.data_size_in_bytes = state.size;
      argument(i) = {&state.tensor, 0};
    } else {
      argument(i) = {state.window, state.size};
    }
  }

  template <class Argument>
  int bind_output(const IR::SerializedTensor& tensor, uint64_t i, const Argument& given) const {
    // Callers keep their arguments, with what an earlier run has put there.
    if (from_caller_ && is_provided_memory(context_, given.data())) given.provide(nullptr, 0);
    const bool provide = !given.data();
    if (!context_.outputs_to_allocate.empty()) context_.outputs_to_allocate[i] = provide;
    if (!context_.tensor_capacities.empty()) context_.tensor_capacities[tensor.id.index()] = IR::none;
    if constexpr (!Argument::has_shape)
      if (!provide && is_declared_static(tensor))
        return check_bytes(tensor, i, given.argument.data_ptr_size, "data_ptr_size");
    if constexpr (std::is_same_v<Argument, DescriptorArgument>)
      if (!provide) {
        const VELTDataType type = given.descriptor.data_type;
        if (find_element(type) && element_bits(type) < element_bits(get_tensor_data_type(context_, tensor)))
          return refuse_type(tensor, i, type);
        return check_strides(tensor, i, given);
      }
    return 0;
  }

  int refuse_type(const IR::SerializedTensor& tensor, uint64_t i, VELTDataType type) const {
    return fail_argument("args[%zu]->data_type is %s, not %s", i, element_name(type).data(),
                         element_name(get_tensor_data_type(context_, tensor)).data());
  }

  // An input of another width may be read beyond its end, and floats read as integers are rubbish. Integers of one
  // width and truth values may stand for each other, and uint16 for halves, which C++ and numpy keep in it.
  int check_type(const IR::SerializedTensor& tensor, uint64_t i, VELTDataType type) const {
    const VELTDataType needed = get_tensor_data_type(context_, tensor);
    const bool same_kind = is_floating(needed) ? is_fp16_or_bf16(needed) && type == VELTDataTypeUInt16
                                               : !is_floating(type);
    const bool fits = type == needed || type == 0 || (same_kind && element_bits(type) == element_bits(needed));
    return fits ? 0 : refuse_type(tensor, i, type);
  }

  // Nothing else tells how much memory a descriptor has: data with other strides than the model's would end too early.
  int check_strides(const IR::SerializedTensor& tensor, uint64_t i, const DescriptorArgument& given) const {
    const TensorShape declared = get_tensor_declared_shape(context_, tensor);
    for (size_t k = 0; declared.strides && k < declared.rank; ++k)
      if (const int64_t stride = given.stride(k, declared.rank);
          stride != 0 && declared.strides[k] > 0 && stride != declared.strides[k] && declared.sizes[k] != 1)
        return fail_argument("VELT Graph: args[%zu]->stride[%zu] does not match input QEF stride", i, k);
    return 0;
  }

  bool is_declared_static(const IR::SerializedTensor& tensor) const {
    const TensorShape declared = get_tensor_declared_shape(context_, tensor);
    return std::none_of(declared.sizes, declared.sizes + declared.rank, [](int64_t size) { return size < 0; });
  }

  int check_bytes(const IR::SerializedTensor& tensor, uint64_t i, uint64_t given, const char* field) const {
    const uint64_t needed = static_cast<uint64_t>(get_tensor_byte_size(context_, tensor));
    if (given >= needed) return 0;
    return refuse(
        context_, "args[%zu].%s (%zu) < expected_footprint (%zu): argument '%s' needs %zu bytes, but has %zu", i, field,
        given, needed, name_of(i), needed, given);
  }

  int bind_input(const IR::SerializedTensor& tensor, uint64_t i, const SizedPointer& given) {
    if (tensor.layout == Layout::strided_dynamic)
      return fail_argument(
          "VELT Graph: args[%zu] was specified as a sized pointer, but this argument requires a user-specified stride",
          i);
    if (has_unknown_size(context_, tensor)) return complete = false, 0;
    return check_bytes(tensor, i, given.argument.data_ptr_size, "data_ptr_size");
  }

  int bind_input(const IR::SerializedTensor& tensor, uint64_t i, const DescriptorArgument& given) {
    const VELTDataLayout required = first_major_layout(tensor.rank), found = given.descriptor.layout;
    if (found != required && !(tensor.rank == 0 && found == 0x8001))
      return fail_argument("args[%zu]->layout must be %u, but found %u (rank mismatch or not first-major).", i,
                           required, found);
    if (tensor.rank == 0 && given.descriptor.size[0] > 1)
      return fail_argument("VELT Graph: args[%zu]->size[0]!=1 for QEF input that is a scalar", i);
    if (const int result = check_type(tensor, i, given.descriptor.data_type)) return result;
    if (const int result = check_strides(tensor, i, given)) return result;
    if (const int result = take_shape(tensor, i, given)) return result;
    return refuse_overflow(context_, tensor, i);
  }

  int bind_input(const IR::SerializedTensor& tensor, uint64_t i, const TensorArgument& given) {
    if (given.tensor.rank != tensor.rank)
      return fail_argument("args[%zu]->rank must be %u, but found %u.", i, tensor.rank, unsigned{given.tensor.rank});
    // Its memory has a size: whoever leaves the type as it was says nothing by it.
    if (const VELTDataType type = given.tensor.data_type; find_element(type))
      if (const int result = check_type(tensor, i, type)) return result;
    if (const int result = take_shape(tensor, i, given)) return result;
    const int64_t bytes = get_tensor_byte_size(context_, tensor);
    if (bytes != 0 && given.data() && given.has_room(static_cast<uint64_t>(bytes))) return 0;
    if (bytes == 0 || !given.data() || has_unknown_size(context_, tensor))
      return refuse_overflow(context_, tensor, i);
    return check_bytes(tensor, i, given.tensor.data_size_in_bytes, "tensor.data_size_in_bytes");
  }

  bool sizes_were_given() const { return context_.shapes_supplied[function_.index] == shapes_from_arguments; }

  template <class Argument> int take_shape(const IR::SerializedTensor& tensor, uint64_t i, const Argument& given) {
    const TensorShape declared = get_tensor_declared_shape(context_, tensor);
    const CurrentShape current = current_shape(context_, tensor);
    const bool take_strides = Argument::strides_count(tensor.layout);
    bool new_sizes = false;
    uint64_t packed = 1;
    for (size_t k = 0; k < declared.rank; ++k) {
      // A 0 in a descriptor is "not given", unless this caller gives sizes: then the batch is empty.
      const int64_t size = given.size(k, declared.sizes[k] < 0 && sizes_were_given());
      if (declared.sizes[k] >= 0) {
        if (size >= 0 && size != declared.sizes[k])
          return fail_argument("VELT Graph: args[%zu]->size[%zu] does not match input QEF size", i, k);
      } else if (size >= 0) {
        gives_sizes = true;
        if (std::exchange(current.sizes[k], size) != size) new_sizes = changed = true;
      } else if (current.sizes[k] < 0) {
        complete = false;
      }
      if (take_strides)
        if (const int result =
                take_stride(declared, current, i, k, given.stride(k, declared.rank), Argument::stride_missing, packed))
          return result;
    }
    if (new_sizes && !take_strides) update_tensor_strides(context_, tensor);
    return 0;
  }

  // `packed` is the stride that follows from the dimensions before this one.
  int take_stride(const TensorShape& declared, const CurrentShape& current, uint64_t i, size_t k, int64_t given,
                  bool (*missing)(int64_t), uint64_t& packed) {
    int64_t& stride = current.strides[k];
    if (declared.strides[k] >= 0) {
      const int64_t expected = declared.strides[k] ? declared.strides[k] : static_cast<int64_t>(packed);
      if (given != 0 && !missing(given) && given != expected)
        return fail_argument("VELT Graph: args[%zu]->stride[%zu] does not match input QEF stride", i, k);
    } else if (given < 0 || missing(given)) {          // negative is what the graph says of it
      return fail_argument(
          "VELT Graph: args[%zu]->stride[%zu] was specified as dynamic but not specified at runtime", i, k);
    } else {
      changed |= std::exchange(stride, given) != given;
    }
    packed = static_cast<uint64_t>(stride) * static_cast<uint64_t>(current.sizes[k]);
    return 0;
  }

  GraphInternal& context_;
  const IR::SerializedFunction& function_;
  const bool from_caller_;
};

// --- Outputs -----------------------------------------------------------------------------------------------

constexpr uint64_t output_alignment = 256;

// Which of a function's outputs the operations of a subgraph write first: not those that an operation finds written,
// and whose memory it arranges or changes. A part that is planned later, and so knows the sizes of its outputs only
// then, speaks for itself.
small_vector<uint8_t, 16> outputs_written_in(const GraphView& context, uint32_t subgraph) {
  const IR::SerializedFunction& function = get_subgraph_function(context, subgraph);
  const bool is_whole_function =
      subgraph == function.top_subgraph && context.subgraphs[subgraph].last_nested == subgraph;
  small_vector<uint8_t, 16> written(function.output_count, is_whole_function);
  const auto memory = [&](IR::TensorId id) { return get_storage_root(context, id).id; };
  const auto [begin, end] = context.subgraphs[subgraph].operations();
  for (uint64_t i = begin; i < end && !is_whole_function; ++i) {
    const IR::SerializedOperationV3& op = context.operations[i];
    if (op.kernel_id == KERNEL_SUBGRAPH_IN_ORDER) continue;
    const auto inputs = get_op_operands(context, op).subspan(op.output_count);
    for (const IR::TensorId output : get_op_outputs(context, op)) {
      const IR::TensorId id = memory(output);
      if (id.storage() == Storage::user_output && std::ranges::count(inputs, id, memory) == 0)
        written[id.index() - function.first_tensor] = 1;
    }
  }
  return written;
}

void provide_output(GraphInternal& context, const IR::SerializedFunction& function, const IR::SerializedTensor& tensor,
                    const char* name, std::byte* data, uint64_t bytes) {
  with_argument_type(context, [&]<class Argument> {
    const Argument argument(context.bound_arguments[tensor.id.index() - function.first_tensor]);
    argument.provide(data, bytes);
    argument.describe(make_tensor_shape_view(context, tensor), name);
  });
  if (!context.tensor_capacities.empty()) context.tensor_capacities[tensor.id.index()] = bytes;
  forget_places(context);
}

// Gives memory to those of a function's outputs that wait for it, are wanted and have a known size.
template <class Wanted>
int allocate_outputs(GraphInternal& context, const IR::SerializedFunction& function,
                     const OutputBlock::Purpose& purpose, Wanted&& wanted) {
  const auto for_each = [&](auto&& visit) {
    const uint64_t count = std::min<uint64_t>(function.output_count, context.outputs_to_allocate.size());
    auto name = argument_names(context, function).begin();
    for (uint64_t i = 0; i < count; ++i, ++name) {
      const IR::SerializedTensor& tensor = context.tensors[function.first_tensor + i];
      if (!context.outputs_to_allocate[i] || !wanted(tensor)) continue;
      const int64_t bytes = get_tensor_byte_size(context, tensor);
      if (bytes >= 0 && bytes < PTRDIFF_MAX / 2)
        visit(tensor, (*name).name.data(),
              align_up(std::max<uint64_t>(static_cast<uint64_t>(bytes), 1), output_alignment));
    }
  };
  uint64_t total = 0;
  bool too_large = false;
  for_each([&](const IR::SerializedTensor&, const char*, uint64_t bytes) {
    too_large |= __builtin_add_overflow(total, bytes, &total);
  });
  if (total == 0 && !too_large) return 0;

  const Allocator& allocator = context.settings.output_allocator;
  MemoryBlock& block = free_output_block(context, function, purpose);
  if (too_large || reallocate(allocator, block, total, output_alignment) != 0)
    return refuse(context, "VELT: no memory for outputs of %zu bytes", size_t{total});

  std::byte* next = block.address;
  for_each([&](const IR::SerializedTensor& tensor, const char* name, uint64_t bytes) {
    provide_output(context, function, tensor, name, next, bytes);
    next += bytes;
  });
  return 0;
}

}  // namespace

int set_args(GraphInternal& context, std::span<velt_graph_argument_t> arguments,
             const IR::SerializedFunction& function, bool from_caller) {
  const uint64_t expected = function.output_count + function.input_count;
  if (arguments.size() < expected)
    return refuse(context,
                  "VELTGraphExecute: Insufficient number of arguments supplied, argument_count=%zu, but expected %zu.",
                  arguments.size(), size_t{expected});
  if (!arguments.data() && expected) return refuse(context, "VELTGraphExecute: arguments is NULL.");
  context.bound_arguments = arguments;
  forget_places(context);
  // Sizes that a graph has told are not the user's.
  uint8_t& shapes = context.shapes_supplied[function.index];
  if (from_caller && shapes == shapes_from_graph) forget_shapes(context, function);
  Binder binder(context, function, from_caller);
  const int bound = with_argument_type(context, [&]<class Argument> { return binder.bind<Argument>(); });
  if (bound != 0) {
    if (binder.changed) forget_shapes(context, function);
    return bound;
  }

  if (!binder.complete) shapes = shapes_missing;
  else if (binder.gives_sizes) shapes = shapes_from_arguments;
  else if (shapes == shapes_missing) shapes = shapes_set;
  // What an earlier run has found out inside its bounds is no bound.
  const bool has_found_sizes = context.shape_bounding && context.shape_deduction_needed[function.top_subgraph];
  if (binder.complete && (binder.changed || has_found_sizes || needs_planning(context, function)))
    if (const int result = deduce_function_shapes(context, function); result < 0) {
      forget_shapes(context, function);
      return result;
    }
  return allocate_function_outputs(context, function.top_subgraph);
}

int allocate_function_outputs(GraphInternal& context, uint32_t subgraph) {
  if (std::ranges::count(context.outputs_to_allocate, 0) == std::ssize(context.outputs_to_allocate)) return 0;
  const auto written = outputs_written_in(context, subgraph);
  const IR::SerializedFunction& function = get_subgraph_function(context, subgraph);
  const OutputBlock::Purpose purpose{OutputBlock::Purpose::subgraph, subgraph};
  return allocate_outputs(context, function, purpose, [&](const IR::SerializedTensor& tensor) {
    // What a part before has written stays where it is.
    const bool has_memory = !context.tensor_capacities.empty() && has_room(context, tensor);
    return written[tensor.id.index() - function.first_tensor] != 0 && !has_memory;
  });
}

int make_room(GraphInternal& context, const IR::SerializedTensor& version, bool keeps) {
  const IR::SerializedTensor& tensor = resolve_mutable_version(context, version);
  const Storage storage = tensor.id.storage();
  if (storage != Storage::workspace && storage != Storage::user_output) return 0;
  if (has_room(context, tensor) || has_unknown_size(context, tensor)) return 0;
  if (storage == Storage::workspace) return move_tensor(context, tensor, keeps);
  const IR::SerializedFunction& function = get_subgraph_function(context, tensor.subgraph);
  const uint64_t position = tensor.id.index() - function.first_tensor;
  if (position >= context.outputs_to_allocate.size() || !context.outputs_to_allocate[position]) return 0;
  const OutputBlock::Purpose purpose{OutputBlock::Purpose::tensor, tensor.id.index()};
  const auto is_it = [&](const IR::SerializedTensor& output) { return &output == &tensor; };
  return allocate_outputs(context, function, purpose, is_it);
}

int make_room(GraphInternal& context, const IR::SerializedOperationV3& op) {
  // What runs other operations leaves it to them.
  if (op.kernel_id >= KERNEL_SUBGRAPH_IN_ORDER && op.kernel_id <= KERNEL_SUBGRAPH_DYNAMIC_PLANNING) return 0;
  const bool may_be_left_out = context.memory->elides_results;
  if (!op_has_dynamic_outputs(context, op) && !may_be_left_out) return 0;
  const auto has_room = [&](IR::TensorId id) {
    return make_room(context, may_be_left_out ? get_storage_root(context, id) : get_tensor(context, id)) == 0;
  };
  return std::ranges::all_of(get_op_outputs(context, op), has_room) ? 0 : -1;
}

int adopt_result(GraphInternal& context, const IR::SerializedTensor& version, const velt_graph_argument_t& result) {
  const IR::SerializedTensor& tensor = resolve_mutable_version(context, version);
  const int64_t bytes = get_tensor_byte_size(context, tensor);
  if (bytes < 0 || static_cast<uint64_t>(bytes) > result.data_ptr_size) return -1;
  auto* const data = static_cast<std::byte*>(result.data_ptr);
  if (tensor.id.storage() == Storage::workspace) {
    place_tensor(context, tensor, {data, result.data_ptr_size});
  } else {
    if (make_room(context, tensor) != 0) return -1;
    void* const to = get_tensor_data(context, tensor);
    if (!to || !is_packed(make_tensor_shape_view(context, tensor))) return -1;
    std::memcpy(to, data, static_cast<size_t>(bytes));
  }
  return 0;
}

int write_back_outputs(GraphInternal& context, const IR::SerializedFunction& function) {
  return with_argument_type(context, [&]<class Argument> {
    if constexpr (!Argument::has_shape) return 0;
    auto name = argument_names(context, function).begin();
    for (uint64_t i = 0; i < function.output_count; ++i, ++name) {
      const IR::SerializedTensor& tensor = context.tensors[function.first_tensor + i];
      const Argument argument(context.bound_arguments[i]);
      argument.describe(make_tensor_shape_view(context, tensor), (*name).name.data());
      const auto bytes = static_cast<uint64_t>(get_tensor_byte_size(context, tensor));
      const bool is_used = argument.data() && argument.has_room(bytes);
      void* const data = is_used ? argument.data() : get_tensor_data(context, tensor);
      if (!data) return -1;
      argument.finish(data, bytes);
    }
    return 0;
  });
}

}  // namespace velt
