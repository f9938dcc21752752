#include "graph/runtime/op_call.h"

#include "foundation/element.h"
#include "graph/ir/kernel_info.h"
#include "graph/runtime/shapes.h"

#include <algorithm>
#include <concepts>

namespace velt {

static bool load_operand_shape(const OpCall& call, size_t operand, view& shape) {
  shape = make_tensor_shape_view(call.context, get_op_tensor(call.context, call.op, operand));
  return std::none_of(shape.size, shape.size + shape.rank, [](size_t n) { return static_cast<int64_t>(n) < 0; });
}

bool load_operand_shapes(const OpCall& call, std::span<view> views) {
  for (size_t i = 0; i < views.size(); ++i)
    if (!load_operand_shape(call, i, views[i])) return false;
  return true;
}

bool load_operand_views(const OpCall& call, std::span<view> views) {
  if (!load_operand_shapes(call, views)) return false;
  if (element_count(views[0]) == 0) return true;
  for (size_t i = 0; i < views.size(); ++i) {
    views[i].data = call.data(i);
    if (!views[i].data) return false;
  }
  return true;
}

// Calls visit_operand(view, operand) for the first output and for the inputs of an operation. Stops when there are no
// more views or operands, or when `visit_operand` returns false. Skips further outputs, because they are scratch
// memory.
template <class F>
static bool visit_first_output_and_inputs(const OpCall& call, std::initializer_list<view*> views, F&& visit_operand) {
  const size_t output_count = call.output_count();
  const size_t operand_count = output_count + call.input_count();
  size_t operand = 0;
  for (view* const operand_view : views) {
    if (operand == operand_count) break;
    if (!visit_operand(*operand_view, operand)) return false;
    operand = std::max(operand + 1, output_count);       // after the first output comes the first input
  }
  return true;
}

bool load_operand_shapes(const OpCall& call, std::initializer_list<view*> operands) {
  return visit_first_output_and_inputs(
      call, operands, [&](view& shape, size_t operand) { return load_operand_shape(call, operand, shape); });
}

bool load_operand_views(const OpCall& call, std::initializer_list<view*> operands) {
  if (!load_operand_shapes(call, operands)) return false;
  const view& output = **operands.begin();
  if (element_count(output) == 0) return true;
  return load_operand_pointers(call, operands);
}

bool load_operand_pointers(const OpCall& call, std::initializer_list<view*> operands) {
  return visit_first_output_and_inputs(call, operands, [&](view& shape, size_t operand) {
    shape.data = call.data(operand);
    return shape.data || element_count(shape) == 0;
  });
}

bool may_overlap(const view& a, const view& b) {
  if (!a.data || !b.data) return false;
  const auto begin = [](const view& v) { return reinterpret_cast<uintptr_t>(v.data); };
  const auto end = [&](const view& v) {
    return begin(v) + packed_bytes(v.data_type, spanned_elements(v).value_or(0)).value_or(0);
  };
  return begin(a) < end(b) && begin(b) < end(a);
}

// Whether the strides of a tensor, and its sizes from dimension `first_dimension` on, are the same in all executions.
static bool has_static_shape(const GraphView& graph, const IR::SerializedTensor& tensor, size_t first_dimension = 0) {
  if (tensor.layout > IR::Layout::strided) return false;
  const TensorShape declared = get_tensor_declared_shape(graph, tensor);
  for (size_t k = first_dimension; k < declared.rank; ++k)
    if (declared.sizes[k] < 0) return false;
  if (!declared.strides) return true;
  return std::all_of(declared.strides, declared.strides + declared.rank, [](int64_t stride) { return stride >= 0; });
}

bool has_static_shapes(const OpCall& call, std::span<const size_t> resizable_operands) {
  for (size_t i = 0; i < call.output_count() + call.input_count(); ++i) {
    const IR::SerializedTensor& tensor = resolve_mutable_version(call.context, get_op_tensor(call.context, call.op, i));
    const bool is_resizable = tensor.rank != 0 && std::ranges::count(resizable_operands, i) != 0;
    const size_t first_static_dimension = is_resizable ? 1 : 0;
    if (!has_static_shape(call.context, tensor, first_static_dimension)) return false;
  }
  return true;
}

// Returns the data of an operand, outputs first, and null if it has none. Stores the address in `cache_entry`, if that
// isn't null, for later executions of the operation. The cached address is valid until `address_version` changes, which
// happens whenever a tensor gets another address.
[[gnu::hot]] void* OpCall::look_up_data(size_t operand_index, CachedAddress* cache_entry) const {
  const IR::SerializedTensor& tensor = resolve_mutable_version(context, get_op_tensor(context, op, operand_index));
  void* const data = get_tensor_data(context, tensor);
  // If the context plans memory at run time, don't cache the addresses of
  // - views, because the offset of a view can be set when the view is executed,
  // - arguments with dynamic sizes, since the caller's memory may be too small and has to be checked each time.
  const IR::Storage storage = tensor.id.storage();
  const bool is_planned_by_compiler = context.tensor_capacities.empty();
  const bool is_address_cacheable = is_planned_by_compiler || storage == IR::Storage::workspace ||
                                    (storage != IR::Storage::view && has_static_shape(context, tensor));
  if (cache_entry && data && is_address_cacheable)
    *cache_entry = {.data = data, .address_version = state->address_version};
  return data;
}

// Stores a cached call: a function call that has the same effect as executing this operation again, and that the next
// iterations of a loop make instead. It is valid as long as no address and no size changes. Both have a version number,
// which changes with them. Calls that are valid for all sizes get the version `any_shape_version`.
void OpCall::store_cached_call(CachedCall call) const {
  CachedCall& entry = state->call_cache[get_op_index(context, op)];
  // Whether sizes can change is the same for all calls of an operation, so only check this for the first one.
  const bool is_first_call = !entry.run;
  bool is_valid_for_any_sizes = entry.shape_version == PlanCacheEntry::any_shape_version;
  if (is_first_call) {
    const bool is_planned_by_compiler = context.tensor_capacities.empty();
    is_valid_for_any_sizes = is_planned_by_compiler || has_static_shapes(*this, {});
  }
  call.address_version = state->address_version;
  call.shape_version = is_valid_for_any_sizes ? PlanCacheEntry::any_shape_version : state->shape_version;
  entry = call;
}

std::vector<uint32_t> count_tensor_uses(const GraphView& graph) {
  std::vector<uint32_t> use_counts(graph.tensors.size());
  for (const IR::SerializedOperationV3& op : graph.operations)
    for (const IR::TensorId id : get_op_operands(graph, op)) ++use_counts[get_storage_root(graph, id).id.index()];
  return use_counts;
}

bool is_used_by_other_operations(const GraphInternal& context, const IR::SerializedTensor& tensor,
                                 const IR::SerializedOperationV3& first_fused_op, size_t fused_op_count) {
  std::vector<uint32_t>& use_counts = context.state->tensor_use_counts;
  if (use_counts.empty()) use_counts = count_tensor_uses(context);
  uint32_t remaining_uses = use_counts[tensor.id.index()];
  const auto fused_ops = context.operations.subspan(get_op_index(context, first_fused_op), fused_op_count);
  for (const IR::SerializedOperationV3& fused_op : fused_ops)
    for (const IR::TensorId id : get_op_operands(context, fused_op))
      if (get_storage_root(context, id).id == tensor.id) --remaining_uses;
  return remaining_uses != 0;
}

// Whether the operations that begin with `first_fused_op` can be executed together without writing `result`, the result
// of one of them, to memory. This requires that `result` is in the workspace (the memory for intermediate tensors),
// that exactly one operand of these operations reads it or a view of it, and that no other operation does.
bool can_elide_result(const GraphInternal& context, const IR::SerializedTensor& result,
                      const IR::SerializedOperationV3& first_fused_op, size_t fused_op_count) {
  if (result.id.storage() != IR::Storage::workspace) return false;
  size_t read_count = 0;
  const auto fused_ops = context.operations.subspan(get_op_index(context, first_fused_op), fused_op_count);
  for (const IR::SerializedOperationV3& op : fused_ops) {
    // Operations that only create a view of the result don't read it.
    const KernelInfo* const kernel = find_kernel(op.kernel_id);
    if (kernel && kernel->is_alias) continue;
    for (const IR::TensorId input : get_op_inputs(context, op))
      if (get_storage_root(context, input).id == result.id) ++read_count;
  }
  return read_count == 1 && !is_used_by_other_operations(context, result, first_fused_op, fused_op_count);
}

static bool is_input(const IR::SerializedTensor& tensor) {
  return tensor.id.storage() == IR::Storage::user_input || tensor.id.storage() == IR::Storage::user_in_out;
}

SizeWriter::SizeWriter(GraphInternal& context, const IR::SerializedTensor& tensor, SetBy set_by)
    : context_(context), tensor_(tensor), declared_sizes_(get_tensor_declared_sizes(context, tensor)),
      current_sizes_(writable_shape(context, tensor).sizes),
      is_read_only_(set_by != SetBy::user && is_input(resolve_mutable_version(context, tensor))) {}

SizeWriter::~SizeWriter() {
  if (!has_changed_sizes_) return;
  if (tensor_.layout != IR::Layout::plain) update_tensor_strides(context_, tensor_);
  invalidate_plans(context_);
  update_outgrown_flag(context_, tensor_);
}

std::span<uint8_t> get_shape_workspace_data(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  if (get_storage_root(context, tensor.id).id.storage() != IR::Storage::shape_workspace) return {};
  const int64_t size = get_tensor_byte_size(context, tensor);
  if (size <= 0) return {};
  auto* const data = static_cast<uint8_t*>(get_tensor_data(context, tensor));
  if (!data) return {};
  return {data, static_cast<size_t>(size)};
}

bool has_unknown_elements(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const std::vector<bool>& is_estimated = context.state->estimated_tensors;
  if (is_estimated.empty() || !is_estimated[get_storage_root(context, tensor.id).id.index()]) return false;
  const std::span<const uint8_t> bytes = get_shape_workspace_data(context, tensor);
  const size_t element_size = std::max<size_t>(element_bytes(get_tensor_data_type(context, tensor)), 1);
  return std::search_n(bytes.begin(), bytes.end(), element_size, unknown_value_byte) != bytes.end();
}

bool ShapeCall::are_input_values_known(size_t i) const {
  const IR::SerializedTensor& tensor = resolve_mutable_version(context, input(i));
  if (is_executing || tensor.id.storage() == IR::Storage::constant) return true;
  if (tensor.sd_available) return !has_unknown_elements(context, tensor);
  const IR::SerializedTensor& root = get_storage_root(context, tensor.id);
  // The plan of a function must be valid for all values of its inputs, so shape deduction must not use their current
  // values.
  const std::span<const uint64_t> tensors_without_values = context.state->tensors_without_values.innermost_list();
  const bool is_computed = root.subgraph < context.first_unplanned_subgraph &&
                           std::ranges::count(tensors_without_values, root.id.index()) == 0;
  if (is_computed) context.state->shapes_depend_on_values = true;
  return is_computed;
}

AssumedSize ShapeCall::choose_assumed_size() const {
  SizeAssumptions* const assumptions = context.state->size_assumptions;
  return assumptions ? assumptions->choose_next_assumed_size() : AssumedSize::largest;
}

// Copies the first elements of a tensor, as many as `values` has.
template <class T> static void copy_ints(const view& tensor, const T* data, std::span<int64_t> values) {
  const bool is_vector = tensor.rank <= 1;       // a scalar has at most one element to copy
  for (size_t k = 0; k < values.size(); ++k) {
    const ptrdiff_t offset =
        is_vector ? static_cast<ptrdiff_t>(k) * tensor.stride[0] : compute_element_offset(tensor, k);
    if constexpr (std::same_as<T, boolean>) values[k] = data[offset].value != 0;
    else values[k] = static_cast<int64_t>(data[offset]);
  }
}

// Reads the first elements of a tensor of integers or booleans, as many as `values` has. Returns false if the tensor
// has fewer elements, another type, or no data.
bool read_ints(const GraphInternal& context, const IR::SerializedTensor& tensor, std::span<int64_t> values) {
  if (has_unknown_size(context, tensor)) return false;
  const void* const data = get_tensor_data(context, resolve_mutable_version(context, tensor));
  if (!data) return false;
  const view elements = make_tensor_shape_view(context, tensor);
  if (element_count(elements) < values.size()) return false;
  bool is_read = false;
  dispatch_by_type(get_tensor_data_type(context, tensor), [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T> || std::same_as<T, boolean>) {
      copy_ints(elements, static_cast<const T*>(data), values);
      is_read = true;
    }
  });
  return is_read;
}

}  // namespace velt
