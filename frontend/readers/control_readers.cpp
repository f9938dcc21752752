#include "frontend/readers/readers.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/quantization/expand_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// --- cond ---

// Has the branch write its result into the operation's output.
void deliver_result(ParserSubgraphContext& branch, const QEF::IRBlock& block, size_t i, Tensor* output,
                    const std::string& location) {
  if (i >= block.GetOutputs().size()) throw ReadFailure{MessageLevel::error, "a branch returns too few values"};
  Tensor* result = branch.find_tensor(block.GetOutputs()[i].GetName());
  insert_copy(branch.subgraph(), {"copy", "internal::copy", location}, result, output);
  branch.subgraph().outputs.erase(result);
  branch.subgraph().outputs.insert(output);
}

int parse_cond(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::cond> reading(context, source, names);
    reading.input("pred", "pred");
    const auto blocks = source.GetBlocks();
    if (blocks.size() != 2) reading.fail("Expected exactly two attached blocks");
    ParserSubgraphContext* branches[2];
    for (size_t i = 0; i < 2; ++i) {
      branches[i] = &context.make_child_context();
      branches[i]->subgraph().is_control_flow_body = true;
      if (const int result = parse_block(*branches[i], *blocks[i], names)) return result;
    }
    reading->then_branch = &branches[0]->subgraph();
    reading->else_branch = &branches[1]->subgraph();
    op::bind_captured_tensors(*reading.op, {reading->then_branch, reading->else_branch});
    for (size_t i = 0; i < source.GetOutputs().size(); ++i) {
      Tensor* output = reading.output_now(op::numbered("output", i), i);
      for (size_t branch = 0; branch < 2; ++branch)
        deliver_result(*branches[branch], *blocks[branch], i, output, reading->location);
    }
    return reading.finish();
  });
}

// --- while_loop ---

// A block of a loop with its variables and what it returns.
struct LoopBlock {
  ParserSubgraphContext& context;
  const QEF::IRBlock& source;
  std::vector<Tensor*> inputs, results;

  Subgraph& subgraph() const { return context.subgraph(); }

  void read_inputs(const Reading<op::while_loop>& reading, const char* block_name, size_t count) {
    for (size_t i = 0; i < count; ++i) {
      if (i >= source.GetInputs().size()) reading.fail(std::string("too few inputs of the ") + block_name);
      const QEF::IRNamedValueType& input = source.GetInputs()[i];
      auto tensor =
          read_value_type(input.GetName(), input.GetType(), reading.source.GetLocation(), context.get_options());
      if (!tensor) reading.fail("Failed to parse argument '" + std::string(input.GetName()) + "' to " + block_name);
      inputs.push_back(context.add_tensor(std::move(tensor)));
    }
  }

  // The loop overwrites its variables with the results, and its flag with that of the condition. So every result has
  // to be written by the block itself, into memory of its own: one that comes from outside (a variable handed on
  // unchanged, or swapped with another), a constant, or one returned twice gets a copy.
  void own_results() {
    for (const QEF::IRNamedValueType& output : source.GetOutputs())
      results.push_back(context.find_tensor(output.GetName()));
    for (size_t i = 0; i < results.size(); ++i) {
      const bool repeated = std::find(results.begin(), results.begin() + i, results[i]) != results.begin() + i;
      const Operation* producer = subgraph().sole_producer_of(results[i]);
      const bool produced =
          producer && !producer->must_constexpr_replace() && !dynamic_cast<const op::sparse_to_dense*>(producer);
      if (repeated || !produced) results[i] = copy_result(results[i], !repeated);
    }
  }

 private:
  Tensor* copy_result(Tensor* result, bool replaces) {
    std::unique_ptr<Tensor> copy = result->plain_copy();
    copy->is_function_input = copy->is_function_output = false;
    const bool literal = result->is_constant() && result->owner == &subgraph();
    if (literal) context.rename_tensor(result, "literal(" + result->name() + ")");
    Tensor* output = subgraph().add_tensor(std::move(copy));
    const std::string kind = literal ? "manifest_literal" : "copy";
    Operation* inserted = insert_copy(subgraph(), {kind, "internal." + kind, ""}, result, output);
    static_cast<op::copy*>(inserted)->no_alias = true;
    if (replaces) subgraph().outputs.erase(result);
    subgraph().outputs.insert(output);
    return output;
  }
};

int parse_while_loop(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::while_loop> reading(context, source, names);
    const size_t n = source.GetArgumentCount("loop_vars");
    for (size_t i = 0; i < n; ++i)
      reading.input(op::numbered("loop_var", i), "loop_vars", i,
                    "Failed to find loop_var '" + std::string(source.GetArgumentName("loop_vars", i)) + "'");
    if (source.GetOutputs().size() != n)
      reading.fail("while_loop has " + std::to_string(source.GetOutputs().size()) +
                   " outputs, but loop_var only contains " + std::to_string(n) + " tensors");
    if (source.GetBlocks().size() != 2) reading.fail("while_loop expected exactly two attached blocks");

    LoopBlock condition{context.make_child_context(), *source.GetBlocks()[0], {}, {}};
    LoopBlock body{context.make_child_context(), *source.GetBlocks()[1], {}, {}};
    condition.read_inputs(reading, "condition block", n);
    body.read_inputs(reading, "body block", n);
    for (LoopBlock* block : {&condition, &body}) {
      if (const int result = parse_block(block->context, block->source, names)) return result;
      block->own_results();
      block->subgraph().is_control_flow_body = true;
    }
    if (condition.results.empty() || body.results.size() < n)
      reading.fail("a block of while_loop returns too few values");
    reading->cond_block = &condition.subgraph();
    reading->body_block = &body.subgraph();
    op::bind_captured_tensors(*reading.op, {reading->cond_block, reading->body_block});

    // The variables live in the operation's own outputs; both blocks read them there.
    for (size_t i = 0; i < n; ++i) {
      Tensor* variable =
          condition.context.hand_tensor_to_parent(condition.inputs[i], std::string(source.GetOutputs()[i].GetName()));
      reading->set_output(op::numbered("output", i), variable);
      body.subgraph().replace_tensor(body.inputs[i], variable, true);
      reading->body_results.push_back(
          body.context.rename_tensor(body.results[i], "{body output for while_loop:" + variable->name() + "}"));
    }
    Tensor* flag = condition.results[0];
    const std::string first = n ? reading->output("output0")->name() : "";
    reading->cond_var = condition.context.rename_tensor(flag, flag->name() + "{cond_var for while_loop:" + first + "}");
    op::add_outputs_sink(condition.subgraph());
    op::add_outputs_sink(body.subgraph());
    return reading.finish();
  });
}

// --- call ---

int parse_call(ParserSubgraphContext& context, const QEF::IROperation& source, const ParseContext& names) {
  return attempt(context, source, [&] {
    Reading<op::call> reading(context, source, names);
    reading->function_name = source.GetAttribute("function").GetScalar<std::string>();
    for (const QEF::IRParameterArguments& parameter : source.GetParameters())
      reading.input(parameter.name, parameter.name);
    for (size_t i = 0; i < source.GetOutputs().size(); ++i) {
      reading->results.emplace_back(source.GetOutputs()[i].GetName());
      reading.output(reading->results.back(), i);
    }
    return reading.finish();
  });
}

}  // namespace

ReaderRows control_readers() { return {{"cond", parse_cond}, {"while_loop", parse_while_loop}, {"call", parse_call}}; }

}  // namespace velt::graph_compiler
