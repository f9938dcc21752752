/*
 * Keeps an operation's named operand bindings in step with the user and producer lists of the
 * graph that owns it, and supplies the default checks and the conversion to kernel calls. Each
 * change to a binding goes through one pattern: take the old tensor off the owner's list,
 * overwrite the binding, then register the new tensor. Before an operation is owned, only its own
 * bindings change. Lookups come in two forms, one that returns null and one that throws. When the
 * graph is written, the kernel call helpers use these lookups to find the operands, and
 * `TensorMap` to translate them.
 */
#include "graph/compiler/operation.h"

#include "foundation/config.h"
#include "foundation/message.h"
#include "graph/compiler/subgraph.h"
#include "graph/ir/adler32.h"

#include <algorithm>
#include <stdexcept>

namespace velt::graph_compiler {

// The compile interface reports this text, so a change to the wording or the spacing is visible to
// its callers.
void throw_key_not_found() { throw std::out_of_range("map::at:  key not found"); }

// The entry is a pointer stored in the tensor itself, so the map has no table of its own, and all
// `TensorMap` objects see the same entries.
IR::gen::Tensor* TensorMap::at(const Tensor* tensor) const {
  if (IR::gen::Tensor* ir_tensor = find(tensor)) return ir_tensor;
  throw_key_not_found();
}

// --- Bindings ---------------------------------------------------------------------------------------

namespace {
void throw_if_null(const Tensor* tensor) {
  if (!tensor) throw std::invalid_argument("an operation can only be bound to a tensor");
}
Tensor* find_bound_tensor(const Operation::Bindings& bindings, std::string_view name) {
  const auto entry = bindings.find(name);
  return entry == bindings.end() ? nullptr : static_cast<Tensor*>(entry->second);
}
bool contains_tensor(const Operation::Bindings& bindings, const Tensor* tensor) {
  return std::any_of(bindings.begin(), bindings.end(), [&](const auto& entry) { return entry.second == tensor; });
}
}  // namespace

// The null check comes before `find_or_insert`, so a rejected call doesn't leave an empty binding
// under a new name.
void Operation::set_input(std::string_view name, Tensor* tensor) {
  throw_if_null(tensor);
  OperandBinding& binding = inputs_.find_or_insert(name);
  // The binding still refers to the old tensor here. After the assignment below, the owner could
  // no longer tell which tensor loses this user.
  if (is_owned() && binding) owner->dag.remove_user(binding);
  binding.tensor_ = tensor;
  if (is_owned()) owner->dag.add_user(this, binding);
}

void Operation::set_output(std::string_view name, Tensor* tensor) {
  throw_if_null(tensor);
  OperandBinding& binding = outputs_.find_or_insert(name);
  if (is_owned() && binding) owner->dag.remove_producer(binding);
  binding.tensor_ = tensor;
  if (is_owned()) owner->dag.add_producer(this, binding);
}

// A missing name is an error only for an operation that is in a graph. For one that isn't owned
// yet, the call does nothing.
void Operation::remove_input(std::string_view name) {
  const auto removed_entry =
      std::find_if(inputs_.begin(), inputs_.end(), [&](const auto& entry) { return entry.first == name; });
  if (removed_entry == inputs_.end()) {
    if (is_owned()) throw_key_not_found();
    return;
  }
  if (is_owned()) owner->dag.remove_user(removed_entry->second);
  inputs_.remove(removed_entry);
}

void Operation::remove_inputs_if(const std::function<bool(const Tensor*)>& predicate) {
  inputs_.remove_if([&](Bindings::value_type& entry) {
    if (!predicate(entry.second)) return false;
    // The owner must be told while the entry still exists, since returning true lets the container
    // drop it.
    if (is_owned()) owner->dag.remove_user(entry.second);
    return true;
  });
}

// Lets this operation run after the operations that produce `tensor`, although it doesn't read the tensor. Does nothing
// if the operation already has this dependency.
void Operation::add_control_dependency(Tensor* tensor) {
  throw_if_null(tensor);
  // The list of dependencies may be long, so it is searched only if it may contain the tensor. An operation is a user
  // of all tensors that it depends on: if it isn't in the tensor's list of users, the dependency is new. The shorter of
  // the two lists is searched first.
  const bool may_be_duplicate = !is_owned() ||
                                owner->users_of(tensor).has_more_than(control_dependencies().size()) ||
                                std::ranges::count(owner->users_of(tensor), this) != 0;
  const auto is_same_tensor = [&](Tensor* dependency) { return dependency == tensor; };
  // A hit in the list of users isn't proof, since the operation may be a user because it reads the
  // tensor as an input. Only this search decides. For example, with 1000 dependencies and a tensor
  // that has 2 users, those 2 are checked first, and if this operation isn't among them, the 1000
  // are skipped. With 3 dependencies and 5000 users, the 3 are searched right away.
  if (may_be_duplicate && std::ranges::any_of(control_dependencies(), is_same_tensor)) return;
  OperandBinding& binding = control_dependencies_.get_or_create().emplace_back();
  binding.tensor_ = tensor;
  if (is_owned()) owner->dag.add_user(this, binding);
}

void Operation::rebind_inputs(const Tensor* old, Tensor* replacement) {
  // The tensor may be bound to several names, so the loop doesn't stop at the first match. Calling
  // `set_input` during the iteration adds no entry, because the name is already present.
  for (const auto& [name, tensor] : inputs_)
    if (tensor == old) set_input(name, replacement);
  std::list<OperandBinding>* dependencies = control_dependencies_.get();
  if (!dependencies) return;
  // Control dependencies have no names, so they can't go through `set_input`. The same order
  // applies: remove the old user, change the tensor, add the new user.
  for (OperandBinding& binding : *dependencies) {
    if (binding != old) continue;
    if (is_owned()) owner->dag.remove_user(binding);
    binding.tensor_ = replacement;
    if (is_owned()) owner->dag.add_user(this, binding);
  }
}

void Operation::rebind_outputs(const Tensor* old, Tensor* replacement) {
  for (const auto& [name, tensor] : outputs_)
    if (tensor == old) set_output(name, replacement);
}

Tensor* Operation::find_input(std::string_view name) const { return find_bound_tensor(inputs_, name); }
Tensor* Operation::find_output(std::string_view name) const { return find_bound_tensor(outputs_, name); }
Tensor* Operation::input(std::string_view name) const {
  if (Tensor* tensor = find_input(name)) return tensor;
  throw_key_not_found();
}
Tensor* Operation::output(std::string_view name) const {
  if (Tensor* tensor = find_output(name)) return tensor;
  throw_key_not_found();
}
bool Operation::reads(const Tensor* tensor) const { return contains_tensor(inputs_, tensor); }
bool Operation::writes(const Tensor* tensor) const { return contains_tensor(outputs_, tensor); }

// --- Defaults ---------------------------------------------------------------------------------------

uint32_t Operation::hash() const {
  uint32_t checksum = adler32_of_no_bytes;
  const auto add_text = [&](std::string_view text) {
    checksum = compute_adler32(checksum, std::as_bytes(std::span(text)));
  };
  add_text(location);
  add_text(type);
  for (const auto& [name, tensor] : inputs_) add_text(tensor->name());
  for (const auto& [name, tensor] : outputs_) add_text(tensor->name());
  return checksum;
}

// The shape check comes first and ends the validation if it fails, so at most one error is logged.
// It looks only at inputs: an output with a dynamic shape passes.
int Operation::validate() {
  static constexpr VELTDataType floating_types[] = {VELTDataTypeFloat16, VELTDataTypeFloat32};
  if (check_static_shapes(*this)) return 1;
  return check_types(*this, floating_types, "operation only supports fp16 and fp32 operands");
}

// Whether several elements of the tensor may have the same address, as in a caller's buffer whose rows overlap. Only
// elementwise operations accept such views, since a small buffer could have any number of elements. Dynamic sizes count
// as 2.
static bool has_overlapping_elements(const Tensor& tensor) {
  // Two elements are enough to reveal an overlap between neighbours along a dynamic dimension. For
  // the shape [dynamic, 8] with strides [4, 1], the test sees 2 rows of 8: 16 elements that span
  // only the positions 0 to 11, so some must share an address.
  view finite_view = view_of(tensor);
  for (size_t k = 0; k < tensor.rank(); ++k) {
    const bool is_stride_dynamic = tensor.strides[k] < 0;
    const bool is_size_dynamic = tensor.shape[k] < 0;
    // This case has to come first: if stride and size are both dynamic, a size of 2 would bring
    // the unknown stride into the test.
    if (is_stride_dynamic) finite_view.size[k] = 1;            // leave out the dimension
    else if (is_size_dynamic) finite_view.size[k] = 2;
  }
  return !has_memory_for_all_elements(finite_view);
}

// Elementwise operations skip the overlap test, but not the test for contiguity. A tensor of 1024
// elements can be replaced by a view with runs of 64, but not by one with runs of 32. A tensor of
// 32 elements needs all 32 in one run.
bool Operation::can_use_view(const Tensor& tensor, const Tensor& view) const {
  constexpr int64_t min_contiguous_elements = 64;      // for views in which not all elements are contiguous
  if (!is_elementwise() && has_overlapping_elements(view)) return false;
  const int64_t contiguous_elements = view.contiguous_extent();
  return contiguous_elements >= min_contiguous_elements || contiguous_elements == tensor.num_elements();
}

TensorSet shape_inputs_if_dynamic(const Operation& op) {
  for (const auto& [name, tensor] : op.outputs())
    if (tensor->has_dynamic_shape()) return op.shape_input_names();
  return {};
}

// --- Helpers for operation classes --------------------------------------------------------------------

int reject(const Operation& op, uint32_t level, const std::string& text) {
  op.owner->report_message(level, op.location, text, op.qef_op_id);
  return 1;
}

// An operation without operands passes. Several operands of a wrong type still give a single
// message.
int check_types(const Operation& op, std::span<const VELTDataType> accepted_types, const std::string& error_text) {
  const auto is_type_accepted = [&](const auto& entry) {
    return std::ranges::find(accepted_types, entry.second->data_type) != accepted_types.end();
  };
  const bool are_inputs_accepted = std::all_of(op.inputs().begin(), op.inputs().end(), is_type_accepted);
  const bool are_outputs_accepted = std::all_of(op.outputs().begin(), op.outputs().end(), is_type_accepted);
  if (are_inputs_accepted && are_outputs_accepted) return 0;
  return reject(op, unsupported, error_text);
}

int check_static_shapes(const Operation& op, const std::string& error_text) {
  for (const auto& [name, tensor] : op.inputs())
    if (tensor->has_dynamic_shape()) return reject(op, unsupported, error_text);
  return 0;
}

// A tensor of fixed shape counts as dynamic, too, if its strides are dynamic. Control dependencies
// aren't considered.
bool has_dynamic_operand(const Operation& op) {
  const auto is_dynamic = [](const auto& entry) {
    return entry.second->has_dynamic_shape() || entry.second->has_dynamic_strides();
  };
  return std::any_of(op.inputs().begin(), op.inputs().end(), is_dynamic) ||
         std::any_of(op.outputs().begin(), op.outputs().end(), is_dynamic);
}

bool has_single_thread_option(const Operation& op) { return op.owner->options()->get_single_thread(); }
int32_t target_of(const Operation& op) { return op.owner->target(); }

namespace {
void warn_of_empty_inputs(const Operation& op) {
  for (const auto& [name, tensor] : op.inputs())
    if (std::ranges::find(tensor->shape, 0) != tensor->shape.end())
      log_verbose_message("VELT, Warning, Trying to generate IR for a zero-sized input");
}

}  // namespace

TensorSet find_inputs(const Operation& op, std::initializer_list<std::string_view> names) {
  TensorSet tensors;
  for (const std::string_view name : names)
    if (Tensor* tensor = op.find_input(name)) tensors.insert(tensor);
  return tensors;
}

IR::gen::Operation make_kernel_call_without_operands(const Operation& op, uint32_t kernel_id) {
  IR::gen::Operation call;
  call.kernel_id = kernel_id;
  if (get_global_config().verbose) warn_of_empty_inputs(op);
  // The description is built only on request, since it takes a new string for each operation.
  // `to_string` may throw if an operand that it names is unbound.
  if (op.owner->options()->get_generate_debug_info()) {
    call.description = op.to_string();
    call.name = op.location;
  }
  return call;
}

// Returns a kernel call for the serialized graph. The caller sets the parameters. `outputs` and `inputs` name the
// operands of `op` in the order that the kernel expects. A name that ends in "?" may be missing. `ir_tensors` maps the
// compiler's tensors to those of the serialized graph.
IR::gen::Operation make_kernel_call(const Operation& op, const TensorMap& ir_tensors, uint32_t kernel_id,
                                    std::initializer_list<std::string_view> outputs,
                                    std::initializer_list<std::string_view> inputs) {
  const auto is_required = [](std::string_view name) { return !name.ends_with('?'); };
  // Only called for names that end in "?", so the name is never empty and the subtraction can't
  // wrap around.
  const auto remove_mark = [](std::string_view name) { return name.substr(0, name.size() - 1); };
  IR::gen::Operation call = make_kernel_call_without_operands(op, kernel_id);
  for (const std::string_view name : outputs) {
    const Tensor* tensor = is_required(name) ? op.output(name) : op.find_output(remove_mark(name));
    if (tensor) call.outputs.push_back(ir_tensors.at(tensor));
  }
  for (const std::string_view name : inputs) {
    // A required name without a binding throws here, while an optional one is left out without a
    // placeholder, so later operands move up. For the names "a", "b?" and "c" with "b" unbound,
    // "c" becomes input 1 instead of 2.
    const Tensor* tensor = is_required(name) ? op.input(name) : op.find_input(remove_mark(name));
    if (tensor) call.inputs.push_back(ir_tensors.at(tensor));
  }
  return call;
}

IR::gen::Operation make_kernel_call(const Operation& op, const TensorMap& ir_tensors, uint32_t kernel_id) {
  IR::gen::Operation call = make_kernel_call_without_operands(op, kernel_id);
  for (const auto& [name, tensor] : op.outputs()) call.outputs.push_back(ir_tensors.at(tensor));
  for (const auto& [name, tensor] : op.inputs()) call.inputs.push_back(ir_tensors.at(tensor));
  return call;
}

// Both names must be bound, otherwise the lookup throws. Inputs under other names aren't printed.
std::string op::nop::to_string() const { return output("output")->name() + " = nop(" + input("input")->name() + ")"; }

}  // namespace velt::graph_compiler
