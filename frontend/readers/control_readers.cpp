#include "frontend/readers/readers.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/quantization/expand_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// --- cond ---

// Adds a copy at the end of a branch, from the branch's result `result_index` to the output tensor of the `cond`
// operation.
void copy_result_to_output(ParserSubgraphContext& branch, const QEF::IRBlock& block, size_t result_index,
                           Tensor* output, const std::string& location) {
  if (result_index >= block.GetOutputs().size())
    throw ReadFailure{MessageLevel::error, "a branch returns too few values"};
  Tensor* result = branch.find_tensor(block.GetOutputs()[result_index].GetName());
  insert_copy(branch.subgraph(), {"copy", "internal::copy", location}, result, output);
  branch.subgraph().outputs.erase(result);
  branch.subgraph().outputs.insert(output);
}

int parse_cond(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    OperationParser<op::cond> parser(context, qef_op, opsets);
    parser.read_input("pred", "pred");
    const auto blocks = qef_op.GetBlocks();
    if (blocks.size() != 2) parser.fail("Expected exactly two attached blocks");
    ParserSubgraphContext* branches[2];
    for (size_t i = 0; i < 2; ++i) {
      branches[i] = &context.make_child_context();
      branches[i]->subgraph().is_control_flow_body = true;
      if (const int result = parse_block(*branches[i], *blocks[i], opsets)) return result;
    }
    parser->then_branch = &branches[0]->subgraph();
    parser->else_branch = &branches[1]->subgraph();
    op::bind_captured_tensors(*parser.op, {parser->then_branch, parser->else_branch});
    for (size_t i = 0; i < qef_op.GetOutputs().size(); ++i) {
      Tensor* output = parser.add_output(op::numbered_name("output", i), i);
      for (size_t branch = 0; branch < 2; ++branch)
        copy_result_to_output(*branches[branch], *blocks[branch], i, output, parser->location);
    }
    return parser.add_operation_to_block();
  });
}

// --- while_loop ---

// The condition block or the body block of a while loop.
struct LoopBlock {
  ParserSubgraphContext& context;
  const QEF::IRBlock& qef_block;
  std::vector<Tensor*> inputs, results;

  Subgraph& subgraph() const { return context.subgraph(); }

  void add_inputs(const OperationParser<op::while_loop>& parser, const char* block_name, size_t count) {
    for (size_t i = 0; i < count; ++i) {
      if (i >= qef_block.GetInputs().size()) parser.fail(std::string("too few inputs of the ") + block_name);
      const QEF::IRNamedValueType& input = qef_block.GetInputs()[i];
      auto tensor =
          read_value_type(input.GetName(), input.GetType(), parser.qef_op.GetLocation(), context.get_options());
      if (!tensor) parser.fail("Failed to parse argument '" + std::string(input.GetName()) + "' to " + block_name);
      inputs.push_back(context.add_tensor(std::move(tensor)));
    }
  }

  // Copies results that the loop couldn't overwrite safely. After each iteration, the loop overwrites its variables
  // with the results of the body, and its flag with the result of the condition. So each result must be computed by the
  // block itself, into its own memory.
  //
  // Adds a copy for:
  // - a result from outside the block, such as a variable that is returned unchanged or swapped with another one
  // - a constant
  // - a result that is returned twice
  void copy_external_results() {
    for (const QEF::IRNamedValueType& output : qef_block.GetOutputs())
      results.push_back(context.find_tensor(output.GetName()));
    for (size_t i = 0; i < results.size(); ++i) {
      const bool is_repeated = std::find(results.begin(), results.begin() + i, results[i]) != results.begin() + i;
      const Operation* producer = subgraph().find_sole_producer(results[i]);
      const bool is_computed_in_block =
          producer && !producer->must_constexpr_replace() && !dynamic_cast<const op::sparse_to_dense*>(producer);
      if (is_repeated || !is_computed_in_block) results[i] = copy_result(results[i], !is_repeated);
    }
  }

 private:
  Tensor* copy_result(Tensor* block_result, bool replaces_output) {
    std::unique_ptr<Tensor> copy = block_result->copy_as_plain_tensor();
    copy->is_function_input = copy->is_function_output = false;
    const bool is_literal = block_result->is_constant() && block_result->owner == &subgraph();
    if (is_literal) context.rename_tensor(block_result, "literal(" + block_result->name() + ")");
    Tensor* copy_output = subgraph().add_tensor(std::move(copy));
    const std::string copy_kind = is_literal ? "manifest_literal" : "copy";
    Operation* copy_operation =
        insert_copy(subgraph(), {copy_kind, "internal." + copy_kind, ""}, block_result, copy_output);
    static_cast<op::copy*>(copy_operation)->no_alias = true;
    if (replaces_output) subgraph().outputs.erase(block_result);
    subgraph().outputs.insert(copy_output);
    return copy_output;
  }
};

int parse_while_loop(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    OperationParser<op::while_loop> parser(context, qef_op, opsets);
    const size_t variable_count = qef_op.GetArgumentCount("loop_vars");
    for (size_t i = 0; i < variable_count; ++i)
      parser.read_input(op::numbered_name("loop_var", i), "loop_vars", i,
                        "Failed to find loop_var '" + std::string(qef_op.GetArgumentName("loop_vars", i)) + "'");
    if (qef_op.GetOutputs().size() != variable_count)
      parser.fail("while_loop has " + std::to_string(qef_op.GetOutputs().size()) +
                  " outputs, but loop_var only contains " + std::to_string(variable_count) + " tensors");
    if (qef_op.GetBlocks().size() != 2) parser.fail("while_loop expected exactly two attached blocks");

    LoopBlock condition{context.make_child_context(), *qef_op.GetBlocks()[0], {}, {}};
    LoopBlock body{context.make_child_context(), *qef_op.GetBlocks()[1], {}, {}};
    condition.add_inputs(parser, "condition block", variable_count);
    body.add_inputs(parser, "body block", variable_count);
    for (LoopBlock* block : {&condition, &body}) {
      if (const int result = parse_block(block->context, block->qef_block, opsets)) return result;
      block->copy_external_results();
      block->subgraph().is_control_flow_body = true;
    }
    if (condition.results.empty() || body.results.size() < variable_count)
      parser.fail("a block of while_loop returns too few values");
    parser->cond_block = &condition.subgraph();
    parser->body_block = &body.subgraph();
    op::bind_captured_tensors(*parser.op, {parser->cond_block, parser->body_block});

    // Loop variables are stored in the output tensors of the operation. The condition and the body of the loop read
    // them from there.
    for (size_t i = 0; i < variable_count; ++i) {
      Tensor* variable =
          condition.context.hand_tensor_to_parent(condition.inputs[i], std::string(qef_op.GetOutputs()[i].GetName()));
      parser->set_output(op::numbered_name("output", i), variable);
      body.subgraph().replace_tensor(body.inputs[i], variable, true);
      parser->body_results.push_back(
          body.context.rename_tensor(body.results[i], "{body output for while_loop:" + variable->name() + "}"));
    }
    Tensor* condition_result = condition.results[0];
    const std::string first_output = variable_count ? parser->output("output0")->name() : "";
    parser->cond_var = condition.context.rename_tensor(
        condition_result, condition_result->name() + "{cond_var for while_loop:" + first_output + "}");
    op::add_outputs_sink(condition.subgraph());
    op::add_outputs_sink(body.subgraph());
    return parser.add_operation_to_block();
  });
}

// --- call ---

int parse_call(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  return catch_read_failure(context, qef_op, [&] {
    OperationParser<op::call> parser(context, qef_op, opsets);
    parser->function_name = qef_op.GetAttribute("function").GetScalar<std::string>();
    for (const QEF::IRParameterArguments& parameter : qef_op.GetParameters())
      parser.read_input(parameter.name, parameter.name);
    for (size_t i = 0; i < qef_op.GetOutputs().size(); ++i) {
      parser->results.emplace_back(qef_op.GetOutputs()[i].GetName());
      parser.create_output(parser->results.back(), i);
    }
    return parser.add_operation_to_block();
  });
}

}  // namespace

NamedReaders control_readers() {
  return {{"cond", parse_cond}, {"while_loop", parse_while_loop}, {"call", parse_call}};
}

}  // namespace velt::graph_compiler
