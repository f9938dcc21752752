#include "graph/compiler/operation.h"

#include "foundation/config.h"
#include "foundation/message.h"
#include "graph/compiler/subgraph.h"
#include "graph/ir/adler32.h"

#include <algorithm>
#include <stdexcept>

namespace velt::graph_compiler {

void throw_key_not_found() { throw std::out_of_range("map::at:  key not found"); }

IR::gen::Tensor* TensorMap::at(const Tensor* tensor) const {
  if (IR::gen::Tensor* ir = find(tensor)) return ir;
  throw_key_not_found();
}

// --- Bindings ---------------------------------------------------------------------------------------

namespace {
void refuse_null(const Tensor* tensor) {
  if (!tensor) throw std::invalid_argument("an operation can only be bound to a tensor");
}
Tensor* find(const Operation::Bindings& bindings, std::string_view name) {
  const auto found = bindings.find(name);
  return found == bindings.end() ? nullptr : static_cast<Tensor*>(found->second);
}
bool binds(const Operation::Bindings& bindings, const Tensor* tensor) {
  return std::any_of(bindings.begin(), bindings.end(), [&](const auto& entry) { return entry.second == tensor; });
}
}  // namespace

void Operation::set_input(std::string_view name, Tensor* tensor) {
  refuse_null(tensor);
  Binding& binding = inputs_.add(name);
  if (slot_ != nowhere && binding) owner->dag.remove_user(binding);
  binding.tensor_ = tensor;
  if (slot_ != nowhere) owner->dag.add_user(this, binding);
}

void Operation::set_output(std::string_view name, Tensor* tensor) {
  refuse_null(tensor);
  Binding& binding = outputs_.add(name);
  if (slot_ != nowhere && binding) owner->dag.remove_producer(binding);
  binding.tensor_ = tensor;
  if (slot_ != nowhere) owner->dag.add_producer(this, binding);
}

void Operation::remove_input(std::string_view name) {
  const auto found =
      std::find_if(inputs_.begin(), inputs_.end(), [&](const auto& entry) { return entry.first == name; });
  if (found == inputs_.end()) {
    if (slot_ != nowhere) throw_key_not_found();
    return;
  }
  if (slot_ != nowhere) owner->dag.remove_user(found->second);
  inputs_.remove(found);
}

void Operation::remove_inputs_if(const std::function<bool(const Tensor*)>& test) {
  inputs_.remove_if([&](Bindings::value_type& entry) {
    if (!test(entry.second)) return false;
    if (slot_ != nowhere) owner->dag.remove_user(entry.second);
    return true;
  });
}

void Operation::add_order_after(Tensor* tensor) {
  refuse_null(tensor);
  // Either list may be long, seldom both: who isn't among the tensor's users does not wait for it yet.
  const bool may_wait = slot_ == nowhere || owner->users_of(tensor).has_more_than(order_after().size()) ||
                        std::ranges::count(owner->users_of(tensor), this) != 0;
  if (may_wait && std::ranges::any_of(order_after(), [&](Tensor* t) { return t == tensor; })) return;
  Binding& binding = order_after_.edit().emplace_back();
  binding.tensor_ = tensor;
  if (slot_ != nowhere) owner->dag.add_user(this, binding);
}

void Operation::rebind_inputs(const Tensor* old, Tensor* with) {
  for (const auto& [name, tensor] : inputs_)
    if (tensor == old) set_input(name, with);
  if (auto* order_after = order_after_.get())
    for (Binding& binding : *order_after) {
      if (binding != old) continue;
      if (slot_ != nowhere) owner->dag.remove_user(binding);
      binding.tensor_ = with;
      if (slot_ != nowhere) owner->dag.add_user(this, binding);
    }
}

void Operation::rebind_outputs(const Tensor* old, Tensor* with) {
  for (const auto& [name, tensor] : outputs_)
    if (tensor == old) set_output(name, with);
}

Tensor* Operation::find_input(std::string_view name) const { return find(inputs_, name); }
Tensor* Operation::find_output(std::string_view name) const { return find(outputs_, name); }
Tensor* Operation::input(std::string_view name) const {
  if (Tensor* tensor = find_input(name)) return tensor;
  throw_key_not_found();
}
Tensor* Operation::output(std::string_view name) const {
  if (Tensor* tensor = find_output(name)) return tensor;
  throw_key_not_found();
}
bool Operation::reads(const Tensor* tensor) const { return binds(inputs_, tensor); }
bool Operation::writes(const Tensor* tensor) const { return binds(outputs_, tensor); }

// --- Defaults ---------------------------------------------------------------------------------------

uint32_t Operation::hash() const {
  uint32_t sum = 1;
  const auto add = [&](std::string_view text) { sum = compute_adler32(sum, std::as_bytes(std::span(text))); };
  add(location);
  add(type);
  for (const auto& [name, tensor] : inputs_) add(tensor->name());
  for (const auto& [name, tensor] : outputs_) add(tensor->name());
  return sum;
}

int Operation::validate() {
  static constexpr VELTDataType floating[] = {VELTDataTypeFloat16, VELTDataTypeFloat32};
  if (check_static(*this)) return 1;
  return check_types(*this, floating, "operation only supports fp16 and fp32 operands");
}

// Whether elements lie over each other, as the rows of a caller's buffer may. Sums and products refuse such ones, which
// could be any number. Open sizes count as 2.
static bool overlaps_itself(const Tensor& tensor) {
  view elements = view_of(tensor);
  for (size_t k = 0; k < tensor.rank(); ++k)
    if (tensor.strides[k] < 0) elements.size[k] = 1;
    else if (tensor.shape[k] < 0) elements.size[k] = 2;
  return !holds_its_elements(elements);
}

bool Operation::can_use_view(const Tensor& tensor, const Tensor& view) const {
  if (!is_elementwise() && overlaps_itself(view)) return false;
  const int64_t run = view.contiguous_extent();
  return run > 63 || run == tensor.num_elements();
}

TensorSet shape_inputs_if_dynamic(const Operation& op) {
  for (const auto& [name, tensor] : op.outputs())
    if (tensor->has_dynamic_shape()) return op.shape_input_names();
  return {};
}

// --- Helpers for op classes -------------------------------------------------------------------------

int invalid(const Operation& op, uint32_t level, const std::string& text) {
  op.owner->report_message(level, op.location, text, op.qef_op_id);
  return 1;
}

int check_types(const Operation& op, std::span<const VELTDataType> types, const std::string& text) {
  const auto accepted = [&](const auto& entry) {
    return std::find(types.begin(), types.end(), entry.second->data_type) != types.end();
  };
  const bool all = std::all_of(op.inputs().begin(), op.inputs().end(), accepted) &&
                   std::all_of(op.outputs().begin(), op.outputs().end(), accepted);
  return all ? 0 : invalid(op, unsupported, text);
}

int check_static(const Operation& op, const std::string& text) {
  for (const auto& [name, tensor] : op.inputs())
    if (tensor->has_dynamic_shape()) return invalid(op, unsupported, text);
  return 0;
}

bool any_operand_dynamic(const Operation& op) {
  const auto dynamic = [](const auto& entry) {
    return entry.second->has_dynamic_shape() || entry.second->has_dynamic_strides();
  };
  return std::any_of(op.inputs().begin(), op.inputs().end(), dynamic) ||
         std::any_of(op.outputs().begin(), op.outputs().end(), dynamic);
}

bool is_single_threaded(const Operation& op) { return op.owner->options()->get_single_thread(); }
int32_t target_of(const Operation& op) { return op.owner->target(); }

namespace {
void warn_of_empty_inputs(const Operation& op) {
  for (const auto& [name, tensor] : op.inputs())
    if (std::ranges::find(tensor->shape, 0) != tensor->shape.end())
      log_when_dumping("VELT, Warning, Trying to generate IR for a zero-sized input");
}

IR::gen::Operation start_call(const Operation& op, uint32_t kernel_id) {
  IR::gen::Operation call;
  call.kernel_id = kernel_id;
  if (get_global_config().parameter_dumps) warn_of_empty_inputs(op);
  if (op.owner->options()->get_generate_debug_info()) {
    call.description = op.to_string();
    call.name = op.location;
  }
  return call;
}
}  // namespace

TensorSet bound_inputs(const Operation& op, std::initializer_list<std::string_view> names) {
  TensorSet tensors;
  for (const std::string_view name : names)
    if (Tensor* tensor = op.find_input(name)) tensors.insert(tensor);
  return tensors;
}

IR::gen::Operation make_call(const Operation& op, const TensorMap& tensors, uint32_t kernel_id,
                             std::initializer_list<std::string_view> outputs,
                             std::initializer_list<std::string_view> inputs) {
  IR::gen::Operation call = start_call(op, kernel_id);
  const auto add = [&](auto& operands, std::string_view name, auto find, auto demand) {
    const bool may_be_missing = name.ends_with('?');
    if (may_be_missing) name.remove_suffix(1);
    if (const Tensor* tensor = may_be_missing ? (op.*find)(name) : (op.*demand)(name))
      operands.push_back(tensors.at(tensor));
  };
  for (const std::string_view name : outputs) add(call.outputs, name, &Operation::find_output, &Operation::output);
  for (const std::string_view name : inputs) add(call.inputs, name, &Operation::find_input, &Operation::input);
  return call;
}

IR::gen::Operation make_call(const Operation& op, const TensorMap& tensors, uint32_t kernel_id) {
  IR::gen::Operation call = start_call(op, kernel_id);
  for (const auto& [name, tensor] : op.outputs()) call.outputs.push_back(tensors.at(tensor));
  for (const auto& [name, tensor] : op.inputs()) call.inputs.push_back(tensors.at(tensor));
  return call;
}

std::string op::nop::to_string() const { return output("output")->name() + " = nop(" + input("input")->name() + ")"; }

}  // namespace velt::graph_compiler
