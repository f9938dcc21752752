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

const char* debug_text(const GraphInternal& context, std::span<const std::byte> table, uint64_t word) {
  if (table.empty()) return "<no debug info>";
  uint64_t offset;
  std::memcpy(&offset, table.data() + 8 * word, sizeof offset);
  return reinterpret_cast<const char*>(context.debug_strings.data() + offset);
}

// -1 when the number does not fit.
int64_t bytes_of_elements(int64_t count, VELTDataType type) {
  int64_t bits;
  const bool overflows = __builtin_mul_overflow(count, static_cast<int64_t>(storage_bits(type)), &bits) ||
                         __builtin_add_overflow(bits, 7, &bits);
  return overflows ? -1 : bits / 8;
}

// Whether sizes that a caller gave fit the current ones; an entry that `given` answers with -1 is not compared.
template <class F> bool sizes_match(const TensorShape& shape, F&& given) {
  for (uint32_t i = 0; i < shape.rank; ++i)
    if (const int64_t size = given(i); size >= 0 && size != shape.sizes[i]) return false;
  return true;
}

size_t given_bytes(const VELTNDArrayDescriptor& descriptor, size_t rank) {
  size_t bytes = element_bytes(descriptor.data_type);
  for (size_t i = 0; i < std::min(rank, max_rank); ++i) bytes *= descriptor.size[i];
  return bytes;
}

// The format may end its line: the argument's name follows it.
template <class... T>
void* refuse_argument(const GraphInternal& context, const IR::SerializedTensor& tensor, format_for<T...> format,
                      T... values) {
  const char* name = get_argument_name(context, get_subgraph_function(context, tensor.subgraph), tensor.id);
  return refuse(context, "%s (argument '%s')", format.with(values...).c_str(), name), nullptr;
}

void* raw_argument(const GraphInternal& context, const IR::SerializedTensor& tensor,
                   const velt_graph_argument_t& argument) {
  // Known sizes were compared when the argument was bound.
  if (!get_subgraph_function(context, tensor.subgraph).has_dynamic_sizes()) return argument.data_ptr;
  const auto required = static_cast<uint64_t>(get_tensor_byte_size(context, tensor));
  if (argument.data_ptr_size >= required) return argument.data_ptr;
  return refuse_argument(context, tensor,
                         "User-provided pointer for tensor 0x%llx has size %zu but VELT requires size >= %llu\n",
                         (unsigned long long)tensor.id.word, argument.data_ptr_size, (unsigned long long)required);
}

void* descriptor_argument(const GraphInternal& context, const IR::SerializedTensor& tensor,
                          const VELTNDArrayDescriptor& descriptor, bool validate) {
  if (!validate) return descriptor.data;
  const size_t rank = descriptor.layout == 0 ? 8 : layout_rank(descriptor.layout);
  const TensorShape shape = get_tensor_shape(context, tensor);
  const bool fits = tensor.rank == 0
                        ? rank == 1 && descriptor.size[0] == 1
                        : rank == tensor.rank && sizes_match(shape, [&](uint32_t i) {
                            return descriptor.size[i] == 0 ? -1 : static_cast<int64_t>(descriptor.size[i]);
                          });
  if (fits) return descriptor.data;
  return refuse_argument(context, tensor,
                         "User-provided descriptor for tensor 0x%llx not compatible either in size "
                         "(size %zu vs. %llu expected) or in rank (rank %zu vs. %llu expected).\n",
                         (unsigned long long)tensor.id.word, given_bytes(descriptor, rank),
                         (unsigned long long)shape_byte_size(shape), rank, (unsigned long long)tensor.rank);
}

void* tensor_argument(const GraphInternal& context, const IR::SerializedTensor& tensor, const VELTTensor& given,
                      bool validate) {
  const TensorShape shape = get_tensor_shape(context, tensor);
  const auto required = static_cast<uint64_t>(shape_byte_size(shape));
  if (validate && !(given.rank == tensor.rank && sizes_match(shape, [&](uint32_t i) { return given.size[i]; })))
    return refuse_argument(context, tensor,
                           "User-provided descriptor for tensor 0x%llx not compatible either in size "
                           "(size %zu vs. %llu expected) or in rank (rank %u vs. %llu expected).\n",
                           (unsigned long long)tensor.id.word, given.data_size_in_bytes, (unsigned long long)required,
                           given.rank, (unsigned long long)tensor.rank);
  if (given.data_size_in_bytes >= required) return given.data;
  return refuse_argument(context, tensor,
                         "User-provided tensor for argument 0x%llx has data size %zu but VELT requires size >= %llu\n",
                         (unsigned long long)tensor.id.word, given.data_size_in_bytes, (unsigned long long)required);
}

void* given_pointer(const velt_graph_argument_t& argument, uint32_t argument_type) {
  switch (argument_type) {
    case VELTGraphArgumentTypeNDArray: return static_cast<const VELTNDArrayDescriptor*>(argument.data_ptr)->data;
    case VELTGraphArgumentTypeTensor: return static_cast<const VELTTensor*>(argument.data_ptr)->data;
    default: return argument.data_ptr;
  }
}

void* argument_data(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const IR::SerializedFunction& function = get_subgraph_function(context, tensor.subgraph);
  const uint64_t position = tensor.id.index() - function.first_tensor;
  if (position >= context.bound_arguments.size()) return nullptr;
  const velt_graph_argument_t& argument = context.bound_arguments[position];
  const ContextSettings& settings = std::get<ContextSettings>(context.settings);
  if (!given_pointer(argument, settings.argument_type)) {
    // An output without data gets its memory from the library, and an empty argument needs none.
    if (tensor.id.storage() == IR::Storage::user_output || get_tensor_byte_size(context, tensor) == 0) return nullptr;
    return refuse_argument(context, tensor, "args[%llu] has no data", (unsigned long long)position);
  }
  // The memory that the library provides is described again when the run ends.
  const bool is_provided = tensor.id.storage() == IR::Storage::user_output &&
                           position < context.outputs_to_allocate.size() && context.outputs_to_allocate[position];
  const bool validate = (settings.internal_validation & 1) && !is_provided;
  switch (settings.argument_type) {
    case VELTGraphArgumentTypeNDArray:
      return descriptor_argument(context, tensor, *static_cast<const VELTNDArrayDescriptor*>(argument.data_ptr),
                                 validate);
    case VELTGraphArgumentTypeTensor:
      return tensor_argument(context, tensor, *static_cast<const VELTTensor*>(argument.data_ptr), validate);
    default: return raw_argument(context, tensor, argument);
  }
}

void* shape_workspace_data(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const TensorShape shape = get_tensor_shape(context, tensor);
  if (shape.rank > 0 && shape.sizes[0] == 0) return nullptr;
  assert(tensor.data_offset <= context.shape_workspace.size());
  return context.shape_workspace.data() + tensor.data_offset;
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

IR::SerializedSubgraph::span get_function_op_range(const GraphInternal& context,
                                                   const IR::SerializedFunction& function) {
  const uint64_t next = uint64_t{function.position} + 1;
  const uint64_t end = next < context.functions.size()
                           ? context.subgraphs[context.functions[next].top_subgraph].first_operation
                           : context.operations.size();
  return {context.subgraphs[function.top_subgraph].first_operation, end};
}

bool any_function_has_dynamic_sizes(const GraphInternal& context) {
  return std::ranges::any_of(context.functions, [](const auto& function) { return function.has_dynamic_sizes(); });
}

std::span<const uint32_t> get_function_attributes(const GraphInternal& context,
                                                  const IR::SerializedFunction& function) {
  return context.function_attributes.subspan(function.attribute_offset / 4, function.attribute_count);
}

bool function_is_streaming(const GraphInternal& context, const IR::SerializedFunction& function) {
  return std::ranges::count(get_function_attributes(context, function), uint32_t(IR::FunctionAttribute::streaming)) !=
         0;
}

const char* get_op_description(const GraphInternal& context, uint64_t operation) {
  return debug_text(context, context.debug_operations, 2 * operation);
}
const char* get_op_name(const GraphInternal& context, uint64_t operation) {
  return debug_text(context, context.debug_operations, 2 * operation + 1);
}
const char* get_tensor_debug_name(const GraphInternal& context, uint64_t tensor) {
  return debug_text(context, context.debug_tensor_names, tensor);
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

bool has_unknown_size(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const TensorShape shape = get_tensor_shape(context, tensor);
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

bool view_fits(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const int64_t bytes = get_tensor_byte_size(context, tensor);
  const int64_t room = get_tensor_byte_size(context, get_tensor(context, tensor.target()));
  return bytes >= 0 && bytes <= room && tensor.data_offset <= static_cast<uint64_t>(room - bytes);
}

std::optional<int64_t> get_streaming_advance(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  if (tensor.id.storage() != IR::Storage::user_in_out ||
      !function_is_streaming(context, get_subgraph_function(context, tensor.subgraph)))
    return std::nullopt;
  // The word lies behind the regular block.
  const uint64_t offset = tensor.shape_offset + IR::block_of(tensor.layout, tensor.rank).size;
  return *reinterpret_cast<const int64_t*>(context.declared_shape_area.data() + offset);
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

void update_tensor_strides(GraphInternal& context, const IR::SerializedTensor& tensor) {
  if (tensor.layout == IR::Layout::mutable_version) return;
  const TensorShape current = get_tensor_shape(context, tensor), declared = get_tensor_declared_shape(context, tensor);
  if (!current.strides || std::all_of(declared.strides, declared.strides + declared.rank, [](int64_t stride) {
        return stride >= 0;
      }))
    return;
  find_strides(tensor, declared, current.sizes, const_cast<int64_t*>(current.strides));    // in the context's own copy
}

// --- Data -------------------------------------------------------------------------------------------

void* get_other_tensor_data(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  switch (tensor.id.storage()) {
    case IR::Storage::constant: {
      // The section of a graph whose weights are kept apart is null until they are set.
      const std::byte* section = context.data_section.data();
      return section ? const_cast<std::byte*>(section + tensor.data_offset) : nullptr;
    }
    case IR::Storage::view: {
      // Views whose sizes only the run knows could not be checked when the graph was opened.
      if (!context.tensor_capacities.empty() && !view_fits(context, tensor)) return nullptr;
      auto* target = static_cast<std::byte*>(get_tensor_data(context, get_tensor(context, tensor.target())));
      return target ? target + tensor.data_offset : nullptr;
    }
    case IR::Storage::shape_workspace: return shape_workspace_data(context, tensor);
    case IR::Storage::user_output:
    case IR::Storage::user_input:
    case IR::Storage::user_in_out: {
      if (void* data = argument_data(context, tensor)) return data;
      // The memory of an empty argument may be null, which to executors means a failure.
      alignas(8) static std::byte nothing[8];
      return !context.bound_arguments.empty() && get_tensor_byte_size(context, tensor) == 0 ? nothing : nullptr;
    }
    case IR::Storage::workspace:
    case IR::Storage::no_data: break;
  }
  return nullptr;
}

std::optional<float> get_tensor_scalar_as_float(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const void* data = get_tensor_data(context, tensor);
  const bool is_empty = tensor.rank != 0 && get_tensor_byte_size(context, tensor) <= 0;
  if (!data || is_empty) return std::nullopt;
  const auto load = [&]<class T>(T value) { std::memcpy(&value, data, sizeof value); return to_float(value); };
  switch (get_tensor_data_type(context, tensor)) {
    case VELTDataTypeFloat32: return load(float{});
    case VELTDataTypeBFloat16: return load(bf16{});
    default: return load(half{});
  }
}

view make_tensor_shape_view(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const TensorShape shape = get_tensor_shape(context, tensor);
  assert(shape.rank <= max_rank);
  view result;
  result.rank = shape.rank;
  result.data_type = shape.data_type;
  size_t packed = 1;
  for (uint32_t i = shape.rank; i-- > 0;) {
    result.size[i] = static_cast<size_t>(shape.sizes[i]);
    result.stride[i] = shape.strides ? shape.strides[i] : static_cast<ptrdiff_t>(packed);
    packed *= result.size[i];
  }
  return result;
}

view make_tensor_view(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  view result = make_tensor_shape_view(context, tensor);
  result.data = get_tensor_data(context, resolve_version(context, tensor));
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
