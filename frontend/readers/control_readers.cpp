#include "frontend/readers/readers.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/quantization/expand_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// --- cond ---

// Reads a block of `cond` into a new subgraph, and returns the context of the subgraph.
ParserSubgraphContext& parse_branch(ParserSubgraphContext& context, const QEF::IRBlock& block,
                                    const ParseContext& opsets) {
  ParserSubgraphContext& branch = context.make_child_context();
  branch.subgraph().is_control_flow_body = true;
  parse_block(branch, block, opsets);
  return branch;
}

// Adds a copy at the end of a branch, from the branch's result `result_index` to the output tensor of the `cond`
// operation.
void copy_result_to_output(ParserSubgraphContext& branch, const QEF::IRBlock& block, size_t result_index,
                           Tensor* output, const std::string& location) {
  if (result_index >= block.GetOutputs().size()) fail_reading("a branch returns too few values");
  Tensor* result = branch.find_tensor(block.GetOutputs()[result_index].GetName());
  insert_copy(branch.subgraph(), {.kind = "copy", .type = "internal::copy", .location = location}, result, output);
  branch.subgraph().outputs.erase(result);
  branch.subgraph().outputs.insert(output);
}

// Reads the operator `cond`, which executes one of two blocks, depending on "pred". Both blocks copy their results to
// the outputs of the new operation. `parser` reads the operation of the model, and `parser->` accesses the new
// operation of the compiler.
void parse_cond(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  OperationParser<op::cond> parser(context, qef_op, opsets);
  parser.read_input("pred", "pred");
  const auto blocks = qef_op.GetBlocks();
  if (blocks.size() != 2) fail_reading("Expected exactly two attached blocks");
  ParserSubgraphContext& then_branch = parse_branch(context, *blocks[0], opsets);
  ParserSubgraphContext& else_branch = parse_branch(context, *blocks[1], opsets);
  parser->then_branch = &then_branch.subgraph();
  parser->else_branch = &else_branch.subgraph();
  // The operation needs all tensors from outside that its blocks read.
  op::bind_captured_tensors(*parser.op, {parser->then_branch, parser->else_branch});
  for (size_t i = 0; i < qef_op.GetOutputs().size(); ++i) {
    Tensor* output = parser.add_output(op::numbered_name("output", i), i);
    copy_result_to_output(then_branch, *blocks[0], i, output, parser->location);
    copy_result_to_output(else_branch, *blocks[1], i, output, parser->location);
  }
  parser.add_operation_to_block();
}

// --- while_loop ---

// The condition block or the body block of a while loop.
struct LoopBlock {
  ParserSubgraphContext& context;
  const QEF::IRBlock& qef_block;
  std::vector<Tensor*> inputs = {};      // the loop variables, as parameters of the block
  std::vector<Tensor*> results = {};

  Subgraph& subgraph() const { return context.subgraph(); }

  void add_inputs(const QEF::IRLocation& location, const std::string& block_name, size_t count) {
    for (size_t i = 0; i < count; ++i) {
      if (i >= qef_block.GetInputs().size()) fail_reading("too few inputs of the " + block_name);
      const QEF::IRNamedValueType& input = qef_block.GetInputs()[i];
      auto tensor = read_value_type(input.GetName(), input.GetType(), location, context.get_options());
      if (!tensor) fail_reading("Failed to parse argument '" + std::string(input.GetName()) + "' to " + block_name);
      inputs.push_back(context.add_tensor(std::move(tensor)));
    }
  }

  void parse_operations(const ParseContext& opsets) {
    parse_block(context, qef_block, opsets);
    for (const QEF::IRNamedValueType& output : qef_block.GetOutputs())
      results.push_back(context.find_tensor(output.GetName()));
    copy_external_results();
    subgraph().is_control_flow_body = true;
  }

 private:
  // Copies results that the loop couldn't overwrite safely. After each iteration, the loop overwrites its variables
  // with the results of the body, and its flag with the result of the condition. So each result must be computed by the
  // block itself, into its own memory.
  //
  // Adds a copy for:
  // - a result from outside the block, such as a variable that is returned unchanged or swapped with another one
  // - a constant
  // - a result that is returned twice
  void copy_external_results() {
    for (size_t i = 0; i < results.size(); ++i) {
      Tensor* const result = results[i];
      const auto previous_results = std::span(results).first(i);
      const bool is_repeated = std::ranges::find(previous_results, result) != previous_results.end();
      if (!is_repeated && is_computed_in_block(result)) continue;
      results[i] = add_copy(result);
      // The first use of a repeated result is still an output of the block.
      if (!is_repeated) subgraph().outputs.erase(result);
      subgraph().outputs.insert(results[i]);
    }
  }

  bool is_computed_in_block(const Tensor* result) const {
    const Operation* producer = subgraph().find_sole_producer(result);
    if (!producer) return false;
    // The compiler replaces the results of these operations by constants.
    const bool becomes_constant =
        producer->must_constexpr_replace() || dynamic_cast<const op::sparse_to_dense*>(producer);
    return !becomes_constant;
  }

  // Adds an operation to the end of the block that copies `result` to a new tensor. Returns this tensor. A constant
  // that is defined in the block is renamed, so that the copy can have its name.
  Tensor* add_copy(Tensor* result) {
    std::unique_ptr<Tensor> copy = result->copy_as_plain_tensor();
    copy->is_function_input = false;
    copy->is_function_output = false;
    // The copy takes over the name of a constant of this block.
    const bool is_literal = result->is_constant() && result->owner == &subgraph();
    if (is_literal) context.rename_tensor(result, "literal(" + result->name() + ")");
    Tensor* copy_output = subgraph().add_tensor(std::move(copy));
    const std::string kind = is_literal ? "manifest_literal" : "copy";
    Operation* copy_operation =
        insert_copy(subgraph(), {.kind = kind, .type = "internal." + kind, .location = ""}, result, copy_output);
    static_cast<op::copy*>(copy_operation)->no_alias = true;  // the result needs its own memory
    return copy_output;
  }
};

// Binds the initial values of the loop variables to the inputs "loop_var0", "loop_var1" and so on of the new operation.
// Returns the number of variables.
size_t read_initial_values(OperationParser<op::while_loop>& parser) {
  const QEF::IROperation& qef_op = parser.qef_op;
  const size_t variable_count = qef_op.GetArgumentCount("loop_vars");
  for (size_t i = 0; i < variable_count; ++i) {
    const std::string argument_name(qef_op.GetArgumentName("loop_vars", i));
    parser.read_input(op::numbered_name("loop_var", i), "loop_vars",
                      {.index = i, .message = "Failed to find loop_var '" + argument_name + "'"});
  }
  const size_t output_count = qef_op.GetOutputs().size();
  if (output_count != variable_count)
    fail_reading("while_loop has " + std::to_string(output_count) + " outputs, but loop_var only contains " +
                 std::to_string(variable_count) + " tensors");
  return variable_count;
}

// Stores a loop variable in an output tensor of the operation. The condition and the body of the loop read the variable
// from there.
void bind_loop_variable(OperationParser<op::while_loop>& parser, const LoopBlock& condition, const LoopBlock& body,
                        size_t index) {
  const std::string output_name(parser.qef_op.GetOutputs()[index].GetName());
  Tensor* variable = condition.context.hand_tensor_to_parent(condition.inputs[index], output_name);
  parser->set_output(op::numbered_name("output", index), variable);
  body.subgraph().replace_tensor(body.inputs[index], variable);
  parser->body_results.push_back(
      body.context.rename_tensor(body.results[index], "{body output for while_loop:" + variable->name() + "}"));
}

// Reads the operator `while_loop`. The loop variables are the parameters of two blocks: the condition block returns
// whether to continue, and the body block returns the next values of the variables. `parser` reads the operation of the
// model, and `parser->` accesses the new operation of the compiler.
void parse_while_loop(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  OperationParser<op::while_loop> parser(context, qef_op, opsets);
  const size_t variable_count = read_initial_values(parser);
  const auto blocks = qef_op.GetBlocks();
  if (blocks.size() != 2) fail_reading("while_loop expected exactly two attached blocks");
  LoopBlock condition{.context = context.make_child_context(), .qef_block = *blocks[0]};
  LoopBlock body{.context = context.make_child_context(), .qef_block = *blocks[1]};
  condition.add_inputs(qef_op.GetLocation(), "condition block", variable_count);
  body.add_inputs(qef_op.GetLocation(), "body block", variable_count);
  condition.parse_operations(opsets);
  body.parse_operations(opsets);
  if (condition.results.empty() || body.results.size() < variable_count)
    fail_reading("a block of while_loop returns too few values");
  parser->cond_block = &condition.subgraph();
  parser->body_block = &body.subgraph();
  // The operation needs all tensors from outside the loop that its blocks read.
  op::bind_captured_tensors(*parser.op, {parser->cond_block, parser->body_block});

  for (size_t i = 0; i < variable_count; ++i) bind_loop_variable(parser, condition, body, i);
  Tensor* condition_result = condition.results[0];
  const std::string first_output = variable_count > 0 ? parser->output("output0")->name() : "";
  parser->cond_var = condition.context.rename_tensor(
      condition_result, condition_result->name() + "{cond_var for while_loop:" + first_output + "}");
  // Keep the results of both blocks, which look like dead code: only the loop itself reads them.
  op::add_outputs_sink(condition.subgraph());
  op::add_outputs_sink(body.subgraph());
  parser.add_operation_to_block();
}

// --- call ---

void parse_call(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  OperationParser<op::call> parser(context, qef_op, opsets);
  parser->function_name = qef_op.GetAttribute("function").GetScalar<std::string>();
  for (const QEF::IRParameterArguments& parameter : qef_op.GetParameters())
    parser.read_input(parameter.name, parameter.name);
  for (size_t i = 0; i < qef_op.GetOutputs().size(); ++i) {
    const std::string result_name(qef_op.GetOutputs()[i].GetName());
    parser->results.push_back(result_name);
    parser.create_output(result_name, i);
  }
  parser.add_operation_to_block();
}

}  // namespace

NamedReaders control_readers() {
  return {{"cond", parse_cond}, {"while_loop", parse_while_loop}, {"call", parse_call}};
}

}  // namespace velt::graph_compiler
