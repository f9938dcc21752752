#include "graph/runtime/op_call.h"

#include "foundation/element.h"
#include "graph/ir/kernel_row.h"
#include "graph/runtime/shapes.h"

#include <algorithm>
#include <concepts>

namespace velt {

static bool load_shape(const OpCall& call, size_t operand, view& shape) {
  shape = make_tensor_shape_view(call.context, get_op_tensor(call.context, call.op, operand));
  return std::none_of(shape.size, shape.size + shape.rank, [](size_t n) { return static_cast<int64_t>(n) < 0; });
}

bool load_shapes(const OpCall& call, std::span<view> views) {
  for (size_t i = 0; i < views.size(); ++i)
    if (!load_shape(call, i, views[i])) return false;
  return true;
}

bool load_views(const OpCall& call, std::span<view> views) {
  if (!load_shapes(call, views)) return false;
  if (element_count(views[0]) == 0) return true;
  for (size_t i = 0; i < views.size(); ++i)
    if (!(views[i].data = call.data(i))) return false;
  return true;
}

// Calls f(view, operand) for those that the operation has, until it answers false. Other outputs are scratch.
template <class F> static bool all_operands(const OpCall& call, std::initializer_list<view*> views, F&& f) {
  const size_t outputs = call.output_count(), count = outputs + call.input_count();
  size_t operand = 0;
  for (view* const each : views) {
    if (operand == count) break;
    if (!f(*each, operand)) return false;
    operand = std::max(operand + 1, outputs);
  }
  return true;
}

bool load_shapes(const OpCall& call, std::initializer_list<view*> operands) {
  return all_operands(call, operands, [&](view& shape, size_t operand) { return load_shape(call, operand, shape); });
}

bool load_views(const OpCall& call, std::initializer_list<view*> operands) {
  return load_shapes(call, operands) && (element_count(**operands.begin()) == 0 || find_data(call, operands));
}

bool find_data(const OpCall& call, std::initializer_list<view*> operands) {
  return all_operands(call, operands, [&](view& shape, size_t operand) {
    shape.data = call.data(operand);
    return shape.data || element_count(shape) == 0;
  });
}

bool overlap(const view& a, const view& b) {
  const auto begin = [](const view& v) { return reinterpret_cast<uintptr_t>(v.data); };
  const auto end = [&](const view& v) {
    return begin(v) + packed_bytes(v.data_type, spanned_elements(v).value_or(0)).value_or(0);
  };
  return a.data && b.data && begin(a) < end(b) && begin(b) < end(a);
}

// Whether no run can change the sizes, from the dimension `first` on, and the strides of a tensor.
static bool has_fixed_shape(const GraphView& context, const IR::SerializedTensor& tensor, size_t first = 0) {
  const auto are_known = [&](const int64_t* numbers, size_t begin) {
    return !numbers || std::all_of(numbers + begin, numbers + tensor.rank, [](int64_t number) { return number >= 0; });
  };
  const TensorShape declared = get_tensor_declared_shape(context, tensor);
  return tensor.layout <= IR::Layout::strided && are_known(declared.sizes, first) && are_known(declared.strides, 0);
}

bool has_fixed_shapes(const OpCall& call, std::span<const size_t> lists) {
  for (size_t i = 0; i < call.output_count() + call.input_count(); ++i) {
    const IR::SerializedTensor& tensor = resolve_mutable_version(call.context, get_op_tensor(call.context, call.op, i));
    if (!has_fixed_shape(call.context, tensor, tensor.rank != 0 && std::ranges::count(lists, i) != 0)) return false;
  }
  return true;
}

void* OpCall::find_data(size_t operand, FoundPlace* noted) const {
  const IR::SerializedTensor& tensor = resolve_mutable_version(context, get_op_tensor(context, op, operand));
  void* const data = get_tensor_data(context, tensor);
  // Views with unknown sizes are placed as they run, and arguments with such ones have to be long enough.
  const IR::Storage storage = tensor.id.storage();
  const bool stays = context.tensor_capacities.empty() || storage == IR::Storage::workspace ||
                     (storage != IR::Storage::view && has_fixed_shape(context, tensor));
  if (noted && data && stays) *noted = {data, memory->binding};
  return data;
}

void OpCall::note_ready(ReadyCall call) const {
  ReadyCall& noted = memory->ready[get_op_index(context, op)];
  const bool is_fixed = noted.run ? noted.sizes == KeptPlan::for_any_sizes
                                  : context.tensor_capacities.empty() || has_fixed_shapes(*this, {});
  call.binding = memory->binding, call.sizes = is_fixed ? KeptPlan::for_any_sizes : memory->sizes;
  noted = call;
}

std::vector<uint32_t> count_operands(const GraphView& context) {
  std::vector<uint32_t> counts(context.tensors.size());
  for (const IR::SerializedOperationV3& op : context.operations)
    for (const IR::TensorId id : get_op_operands(context, op)) ++counts[get_storage_root(context, id).id.index()];
  return counts;
}

bool is_used_elsewhere(const GraphInternal& context, const IR::SerializedTensor& tensor,
                       const IR::SerializedOperationV3& first, size_t count) {
  const uint64_t index = tensor.id.index();
  std::vector<uint32_t>& counts = context.memory->operand_counts;
  if (counts.empty()) counts = count_operands(context);
  uint32_t others = counts[index];
  for (const IR::SerializedOperationV3& op : context.operations.subspan(get_op_index(context, first), count))
    for (const IR::TensorId id : get_op_operands(context, op))
      others -= get_storage_root(context, id).id == tensor.id;
  return others != 0;
}

bool is_read_once(const GraphInternal& context, const IR::SerializedTensor& result,
                  const IR::SerializedOperationV3& first, size_t count) {
  if (result.id.storage() != IR::Storage::workspace) return false;
  size_t reads = 0;
  for (const IR::SerializedOperationV3& op : context.operations.subspan(get_op_index(context, first), count)) {
    if (const KernelRow* const row = find_kernel(op.kernel_id); row && row->is_alias) continue;   // a view of it
    for (const IR::TensorId id : get_op_operands(context, op).subspan(op.output_count))
      reads += get_storage_root(context, id).id == result.id;
  }
  return reads == 1 && !is_used_elsewhere(context, result, first, count);
}

static bool is_input(const IR::SerializedTensor& tensor) {
  return tensor.id.storage() == IR::Storage::user_input || tensor.id.storage() == IR::Storage::user_in_out;
}

OutputSizes::OutputSizes(GraphInternal& context, const IR::SerializedTensor& tensor, bool by_caller)
    : context_(context), tensor_(tensor), declared_(get_tensor_declared_sizes(context, tensor)),
      current_(current_shape(context, tensor).sizes),
      is_kept_(!by_caller && is_input(resolve_mutable_version(context, tensor))) {}

OutputSizes::~OutputSizes() {
  if (!changed_) return;
  if (tensor_.layout != IR::Layout::plain) update_tensor_strides(context_, tensor_);
  forget_plans(context_);
  note_room(context_, tensor_);
}

std::span<uint8_t> deduced_bytes(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  if (get_storage_root(context, tensor.id).id.storage() != IR::Storage::shape_workspace) return {};
  const int64_t size = get_tensor_byte_size(context, tensor);
  auto* const first = size > 0 ? static_cast<uint8_t*>(get_tensor_data(context, tensor)) : nullptr;
  return {first, first ? static_cast<size_t>(size) : 0};
}

bool has_unknown_elements(const GraphInternal& context, const IR::SerializedTensor& tensor) {
  const std::vector<bool>& estimates = context.memory->estimates;
  if (estimates.empty() || !estimates[get_storage_root(context, tensor.id).id.index()]) return false;
  const std::span<const uint8_t> bytes = deduced_bytes(context, tensor);
  const size_t width = std::max<size_t>(element_bytes(get_tensor_data_type(context, tensor)), 1);
  return std::search_n(bytes.begin(), bytes.end(), width, unknown_byte) != bytes.end();
}

bool ShapeCall::has_values(size_t i) const {
  const IR::SerializedTensor& tensor = resolve_mutable_version(context, input(i));
  if (executing || tensor.id.storage() == IR::Storage::constant) return true;
  if (tensor.sd_available) return !has_unknown_elements(context, tensor);
  const IR::SerializedTensor& memory = get_storage_root(context, tensor.id);
  // A function as a whole is planned once, for any values of its inputs.
  const bool is_there = memory.subgraph < context.unplanned_from &&
                        std::ranges::count(context.memory->awaited, memory.id.index()) == 0;
  if (is_there) context.memory->values_told_sizes = true;
  return is_there;
}

SizeChoice ShapeCall::choose_size() const {
  SizeChoices* const choices = context.memory->choices;
  return choices ? choices->next() : SizeChoice::largest;
}

bool read_ints(const GraphInternal& context, const IR::SerializedTensor& tensor, std::span<int64_t> values) {
  if (has_unknown_size(context, tensor)) return false;
  const void* const data = get_tensor_data(context, resolve_mutable_version(context, tensor));
  if (!data) return false;
  const view elements = make_tensor_shape_view(context, tensor);
  if (element_count(elements) < values.size()) return false;
  bool read = false;
  with_type(get_tensor_data_type(context, tensor), [&]<class T>(std::type_identity<T>) {
    if constexpr (std::integral<T> || std::same_as<T, boolean>) {
      const auto* first = static_cast<const T*>(data);
      for (size_t k = 0; k < values.size(); ++k) {
        const T value =
            first[elements.rank <= 1 ? static_cast<ptrdiff_t>(k) * elements.stride[0]
                                     : compute_element_offset(elements, k)];
        if constexpr (std::same_as<T, boolean>) values[k] = value.value != 0;
        else values[k] = static_cast<int64_t>(value);
      }
      read = true;
    }
  });
  return read;
}

}  // namespace velt
