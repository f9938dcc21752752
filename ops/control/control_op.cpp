#include "ops/control/control_op.h"

#include "graph/compiler/rewrite.h"
#include "graph/ir/control_flow.h"
#include "graph/ir/memory_plan.h"
#include "ops/arithmetic/unary_op.h"
#include "ops/data_movement/copy_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

std::string join_names(const std::vector<Tensor*>& tensors, const char* separator = ",") {
  std::string names;
  for (const Tensor* tensor : tensors) {
    if (!names.empty()) names += separator;
    names += tensor->name();
  }
  return names;
}
std::vector<Tensor*> list_tensors(const Operation::Bindings& bindings) {
  std::vector<Tensor*> tensors;
  for (const auto& [name, tensor] : bindings) tensors.push_back(tensor);
  return tensors;
}
// Returns the tensors that are bound as `prefix` with the numbers 0, 1, 2 and so on, in the order of the numbers.
// Bindings are sorted by name, which would put "output10" before "output2".
std::vector<Tensor*> find_numbered_tensors(const Operation::Bindings& bindings, const char* prefix) {
  std::vector<Tensor*> tensors;
  while (true) {
    const auto binding = bindings.find(numbered_name(prefix, tensors.size()));
    if (binding == bindings.end()) return tensors;
    tensors.push_back(binding->second);
  }
}

// Returns the size in bytes of the scratch memory that graphs contain for planning a partition, a subgraph whose memory
// is planned at run time. The size is that of tables for the partition and all blocks nested in it. Only earlier
// versions used these tables, but graphs still reserve memory for them.
uint64_t compute_planning_scratch_bytes(const Subgraph& partition) {
  constexpr uint32_t planning_mode = 2;                // the mode in which `dynamic_plan_table_bytes` isn't 0
  const uint64_t total_tensor_count = partition.program()->total_tensor_count();
  uint64_t scratch_bytes = 0;
  std::vector<const Subgraph*> worklist{&partition};
  while (!worklist.empty()) {
    const Subgraph* block = worklist.back();
    worklist.pop_back();
    scratch_bytes += dynamic_plan_table_bytes(total_tensor_count, block->tensors.size(), planning_mode);
    block->visit_operations([&](const Operation* op) {
      for (const Operation::NestedSubgraph& nested : op->nested_subgraphs()) worklist.push_back(nested.subgraph);
      return 0;
    });
  }
  return scratch_bytes;
}

// Size of a workspace tensor until the memory of the nested blocks is planned.
constexpr int64_t unplanned_bytes = 0;

void append_ir_tensors(auto& operands, const TensorMap& ir_tensors, const std::vector<Tensor*>& tensors) {
  for (const Tensor* tensor : tensors) operands.push_back(ir_tensors.at(tensor));
}

template <class Params>
int emit_call_with_all_operands(const Operation& op, IR::gen::Builder& builder, const TensorMap& ir_tensors,
                                uint32_t kernel_id, const Params& params) {
  IR::gen::Operation ir_call = make_kernel_call(op, ir_tensors, kernel_id);
  ir_call.scratch_size = op.get_scratch_size(op.target_unit);
  ir_call.set_parameters(params);
  builder.add_operation(std::move(ir_call));
  return 0;
}

}  // namespace

// --- cond -------------------------------------------------------------------------------------------

std::string cond::to_string() const {
  return "{" + join_names(list_tensors(outputs())) + "} = cond(pred=" + input("pred")->name() + ")";
}

namespace {

// Returns the tensor that a branch copies to its only result. The branch may consist of several copies, of which each
// reads the result of the previous one. Returns null if the branch contains any other operation.
Tensor* find_forwarded_tensor(const Subgraph& branch) {
  Tensor *forwarded_tensor = nullptr, *last_result = nullptr;
  const int has_other_operation = branch.visit_operations([&](const Operation* op) {
    // A return value of 1 stops the iteration.
    if (!dynamic_cast<const copy*>(op) || !input_output_tensors_match(*op)) return 1;
    Tensor* const source = op->input("input");
    const bool is_first_copy = !last_result;
    if (is_first_copy) forwarded_tensor = source;
    else if (source != last_result) return 1;
    last_result = op->output("output");
    return 0;
  });
  return has_other_operation ? nullptr : forwarded_tensor;
}

}  // namespace

bool cond::find_fusion() {
  if (outputs().size() != 1) return false;
  const Tensor& result = *output("output0");
  // With dynamic sizes, the results of the branches could have different shapes, which `select` would broadcast.
  if (result.has_dynamic_shape()) return false;
  const bool has_less_than_8_bits = element_bytes(result.data_type) == 0;
  if (has_less_than_8_bits) return false;              // not supported by `select`
  return find_forwarded_tensor(*then_branch) && find_forwarded_tensor(*else_branch);
}

// Replaces a conditional by `select`, which chooses one of two values. This is possible if both branches only return a
// value that exists already. Returns false and changes nothing if they do more.
bool cond::apply_fusion() {
  if (!find_fusion()) return false;
  // A value that is a constant of the branch is moved out, because the branch will be removed.
  const auto take_forwarded_tensor = [&](Subgraph& branch) {
    Tensor* const value = find_forwarded_tensor(branch);
    return branch.owns(value) ? owner->add_tensor(branch.release_tensor(value)) : value;
  };
  auto select = std::make_unique<ternary_arithmetic>("select");
  select->kind = "select";
  select->type = "internal.select";
  select->location = location;
  select->set_input("input0", input("pred"));
  select->set_input("input1", take_forwarded_tensor(*then_branch));
  select->set_input("input2", take_forwarded_tensor(*else_branch));
  // Replacing the conditional destroys it, so its members are copied before.
  Subgraph& block = *owner;
  Subgraph* const branches[] = {then_branch, else_branch};
  replace_producer(std::move(select), "output", output("output0"));
  for (Subgraph* branch : branches) block.remove_child(branch);
  return true;
}

int cond::validate() {
  if (input("pred")->data_type == VELTDataTypeBoolean) return 0;
  return reject(*this, error, "cond op only supports predicates of type bool");
}

std::vector<Operation::NestedSubgraph> cond::nested_subgraphs() const {
  return {{then_branch, {}}, {else_branch, {}}};
}

int cond::finalize_kernel(TargetUnit) {
  const std::string name = "workspace(for: cond op_id=" + std::to_string(id) + ")";
  set_output("workspace", add_scratch_tensor(*owner, name, unplanned_bytes));
  return 0;
}

// Writes the call of the conditional to the serialized graph. The operands are in the order that `cond_params`
// describes.
int cond::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  IR::gen::Operation call = make_kernel_call(*this, ir_tensors, KERNEL_SUBGRAPH_COND, {}, {"pred"});
  append_ir_tensors(call.outputs, ir_tensors, find_numbered_tensors(outputs(), "output"));
  call.outputs.push_back(ir_tensors.at(output("workspace")));
  append_ir_tensors(call.inputs, ir_tensors, find_numbered_tensors(inputs(), "input"));
  call.set_parameters(cond_params{then_branch->ir_index, else_branch->ir_index});
  builder.add_operation(std::move(call));
  return 0;
}

// --- while_loop -------------------------------------------------------------------------------------

std::string while_loop::to_string() const {
  return "{" + join_names(find_numbered_tensors(outputs(), "output")) + "} = while(loop_vars={" +
         join_names(find_numbered_tensors(inputs(), "loop_var")) + "})";
}

bool while_loop::has_dynamic_loop_vars() const {
  return std::any_of(outputs().begin(), outputs().end(),
                     [](const auto& entry) { return entry.second->has_dynamic_shape(); });
}

TensorSet while_loop::shape_input_names() const {
  if (!has_dynamic_loop_vars()) return {};
  const std::vector<Tensor*> input_tensors = list_tensors(inputs());
  return {input_tensors.begin(), input_tensors.end()};
}

std::vector<Operation::NestedSubgraph> while_loop::nested_subgraphs() const {
  const std::vector<Tensor*> variables = find_numbered_tensors(outputs(), "output");
  return {{cond_block, variables}, {body_block, variables}};
}

TensorSet while_loop::extra_dependencies() const { return workspace_ ? TensorSet{workspace_} : TensorSet{}; }

int while_loop::finalize_kernel(TargetUnit) {
  const std::string name = "workspace(for: while op_id=" + std::to_string(id) + ")";
  Subgraph& workspace_owner = own_subgraph ? *own_subgraph : *owner;
  workspace_ = add_scratch_tensor(workspace_owner, name, unplanned_bytes);
  if (!has_dynamic_loop_vars()) return 0;
  const uint64_t planning_bytes =
      std::max(compute_planning_scratch_bytes(*cond_block), compute_planning_scratch_bytes(*body_block));
  set_output("layout_workspace", add_scratch_tensor(*owner, "layout_" + name, static_cast<int64_t>(planning_bytes)));
  return 0;
}

// Writes the call of the loop to the serialized graph. The operands are in the order that `while_params` describes. If
// loop variables change their shapes, the memory of both blocks is planned at run time: `own_subgraph` then contains
// the blocks, and "layout_workspace" is scratch memory that only earlier versions needed for the planning.
int while_loop::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  IR::gen::Operation call = make_kernel_call_without_operands(*this, KERNEL_SUBGRAPH_WHILE);
  append_ir_tensors(call.outputs, ir_tensors, find_numbered_tensors(outputs(), "output"));
  append_ir_tensors(call.outputs, ir_tensors, body_results);
  append_ir_tensors(call.outputs, ir_tensors, {cond_var, workspace_});
  if (const Tensor* layout_workspace = find_output("layout_workspace"))
    call.outputs.push_back(ir_tensors.at(layout_workspace));
  append_ir_tensors(call.inputs, ir_tensors, find_numbered_tensors(inputs(), "loop_var"));
  for (const auto& [name, tensor] : inputs()) {
    const bool is_captured_tensor = !name.starts_with("loop_var");       // outer tensors that the blocks read
    if (is_captured_tensor) call.inputs.push_back(ir_tensors.at(tensor));
  }
  call.set_parameters(while_params{.variable_count = static_cast<uint32_t>(body_results.size()),
                                   .cond_block = cond_block->ir_index,
                                   .body_block = body_block->ir_index,
                                   .own_subgraph = own_subgraph ? own_subgraph->ir_index : while_params::none,
                                   .single_thread = has_single_thread_option(*this),
                                   .padding = {}});
  builder.add_operation(std::move(call));
  return 0;
}

// --- call -------------------------------------------------------------------------------------------

std::string call::to_string() const {
  std::string result_names;
  for (const auto& [name, tensor] : outputs()) {
    if (!result_names.empty()) result_names += ", ";
    result_names += name;
  }
  return result_names + " = call(" + join_names(list_tensors(inputs()), ", ") + ")[" + function_name + "]";
}

// Writes the call to the serialized graph. The arguments must have the order of the function's inputs, since their
// names aren't stored. Both are sorted by name.
int call::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  IR::gen::Operation ir_call = make_kernel_call_without_operands(*this, KERNEL_CALL);
  for (const std::string& result : results) ir_call.outputs.push_back(ir_tensors.at(output(result)));
  append_ir_tensors(ir_call.inputs, ir_tensors, list_tensors(inputs()));
  ir_call.set_parameters(call_params{function_name.size()});
  const auto name = std::as_bytes(std::span(function_name.c_str(), function_name.size() + 1));
  ir_call.parameters.insert(ir_call.parameters.end(), name.begin(), name.end());
  builder.add_operation(std::move(ir_call));
  return 0;
}

// --- Partitions that are planned at run time ----------------------------------------------------------

std::string subgraph_invocation::to_string() const { return "subgraph { id=" + std::to_string(subgraph->id) + " }"; }

int subgraph_invocation::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  return emit_call_with_all_operands(*this, builder, ir_tensors, KERNEL_SUBGRAPH_IN_ORDER,
                                     subgraph_params{subgraph->ir_index});
}

uint64_t subgraph_dynamic_plan::get_scratch_size(TargetUnit) const { return compute_planning_scratch_bytes(*subgraph); }

int subgraph_dynamic_plan::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  return emit_call_with_all_operands(*this, builder, ir_tensors, KERNEL_SUBGRAPH_DYNAMIC_PLANNING,
                                     subgraph_params{subgraph->ir_index});
}

// --- subgraph_outputs_sink ----------------------------------------------------------------------------

std::string subgraph_outputs_sink::to_string() const {
  return "output = subgraph_outputs_sink(" + join_names(list_tensors(inputs()), ", ") + ")";
}

int subgraph_outputs_sink::validate() {
  if (outputs().size() != 1)
    return reject(*this, error, "VELT Op: subgraph_outputs_sink has exactly one dummy output");
  for (const auto& [name, tensor] : inputs())
    if (storage_root(tensor)->is_function_output)
      return reject(*this, error, "VELT Op: subgraph_outputs_sink: " + tensor->name() + " is a user output");
  return 0;
}

int subgraph_outputs_sink::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  builder.add_operation(make_kernel_call(*this, ir_tensors, KERNEL_SUBGRAPH_OUTPUTS_SINK));
  return 0;
}

// --- Creating operations and capturing tensors --------------------------------------------------------

// Binds the outer tensors that the blocks read (capture) as inputs "input0", "input1", ... of `op`, the operation that
// executes the blocks.
void bind_captured_tensors(Operation& op, std::initializer_list<const Subgraph*> blocks) {
  TensorSet bound_tensors;
  for (const Subgraph* block : blocks) {
    for (Tensor* tensor : block->captured_tensors()) {
      const bool is_loop_variable = op.writes(tensor);     // the loop variables are the outputs of a loop
      if (is_loop_variable || bound_tensors.contains(tensor)) continue;
      // The tensor may already be an input of a loop, "loop_var0", as the initial value of a variable. It still gets a
      // second name: a type conversion may later be inserted before "loop_var0", but the block still reads the original
      // tensor.
      op.set_input(numbered_name("input", bound_tensors.size()), tensor);
      bound_tensors.insert(tensor);
    }
  }
}

// Returns the operation that executes the block, or null if it isn't one of `operations`.
static Operation* find_executing_operation(const Subgraph& block, const auto& operations) {
  const auto executes_block = [&](const Operation::NestedSubgraph& nested) { return nested.subgraph == &block; };
  for (Operation* op : operations)
    if (std::ranges::any_of(op->nested_subgraphs(), executes_block)) return op;
  return nullptr;
}

static Operation* find_enclosing_operation(const Subgraph& block) {
  if (Operation* const op = find_executing_operation(block, block.parent->unordered_operations())) return op;
  throw_key_not_found();
}

Subgraph& find_block_outside_loops(Subgraph& block, const Tensor& value) {
  Subgraph* outermost_block = &block;
  for (const Subgraph* current_block = &block; current_block != value.owner; current_block = current_block->parent) {
    const Operation* op = find_enclosing_operation(*current_block);
    // The loop changes the value, so an operation that reads it must stay inside the loop.
    if (op->writes(&value)) break;
    if (dynamic_cast<const while_loop*>(op)) outermost_block = current_block->parent;
  }
  return *outermost_block;
}

void capture_tensor(const Subgraph& block, Tensor* tensor) {
  for (const Subgraph* current_block = &block; current_block != tensor->owner; current_block = current_block->parent) {
    Operation* const op = find_enclosing_operation(*current_block);
    if (op->reads(tensor)) continue;
    size_t input_count = 0;
    while (op->find_input(numbered_name("input", input_count))) ++input_count;
    op->set_input(numbered_name("input", input_count), tensor);
  }
}

// An operation that executes blocks has all outer tensors that the blocks read (capture) as inputs: "input0", "input1"
// and so on. If no block of the operation that executes `block` uses `tensor` any more, removes `tensor` from these
// inputs. Then does the same for the operations that execute the enclosing blocks.
void release_captured_tensor(const Subgraph& block, const Tensor* tensor) {
  const auto uses_tensor = [&](const Operation::NestedSubgraph& nested) {
    return !nested.subgraph->find_users_and_producers(tensor).empty();
  };
  for (const Subgraph* current_block = &block; current_block != tensor->owner; current_block = current_block->parent) {
    Operation* const op = find_executing_operation(*current_block, current_block->parent->users_of(tensor));
    if (!op || std::ranges::any_of(op->nested_subgraphs(), uses_tensor)) return;
    const auto is_captured = [](const auto& input) { return input.first.starts_with("input"); };
    const auto released = std::ranges::find_if(
        op->inputs(), [&](const auto& input) { return input.second == tensor && is_captured(input); });
    if (released == op->inputs().end()) return;
    // Captured tensors must have consecutive numbers, so the last one takes the number of the released one.
    const auto captured_count = static_cast<size_t>(std::ranges::count_if(op->inputs(), is_captured));
    const std::string last_name = numbered_name("input", captured_count - 1);
    op->set_input(released->first, op->input(last_name));
    op->remove_input(last_name);
  }
}

// Adds an operation that reads all results of a loop's block. The loop reads them, too, but no other operation in the
// block does, so they would look like dead code. The loop finds them in its members `body_results` and `cond_var`, not
// in the outputs of the block.
void add_outputs_sink(Subgraph& block) {
  auto sink = std::make_unique<subgraph_outputs_sink>();
  sink->kind = "subgraph_outputs_sink";
  sink->type = "internal.subgraph_outputs_sink";
  size_t input_count = 0;
  for (Tensor* output : block.outputs) {
    sink->set_input(numbered_name("input", input_count), output);
    ++input_count;
  }
  const std::string empty_tensor_name = "cond_sink_out{subgraph: " + std::to_string(block.id) + "}";
  Tensor* const empty_tensor = add_scratch_tensor(block, empty_tensor_name, 0);
  sink->set_output("output", empty_tensor);
  block.outputs = {empty_tensor};
  block.add_operation(std::move(sink));
}

}  // namespace velt::graph_compiler::op
