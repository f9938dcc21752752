// Builds graphs for tests of the compiler, and collects the compiler's messages.
#pragma once

#include "graph/compiler/rewrite.h"

#include <string>
#include <vector>

namespace velt::test {

using namespace graph_compiler;

// An operation of any kind, without validation or code generation. Its text lists the inputs.
class plain_op : public Operation {
 public:
  explicit plain_op(std::string op_kind) { kind = std::move(op_kind); }
  std::string to_string() const override {
    std::string text = outputs().begin()->second->name() + " = " + kind + "(";
    for (const auto& [name, tensor] : inputs()) text += (text.back() == '(' ? "" : ", ") + tensor->name();
    return text + ")";
  }
  int validate() override { return 0; }
  int generate_ir(IR::gen::Builder&, const TensorMap&, TargetUnit) override { return 0; }
};

// Returns the kinds of a block's operations, in dependency order.
inline std::string kinds(const Subgraph& block) {
  std::string text;
  for (const Operation* op : block.dag.dependency_order()) text += (text.empty() ? "" : " ") + op->kind;
  return text;
}

struct message { uint32_t level; std::string text, location; };

// A program with an empty function.
class graph_builder {
 public:
  graph_builder() {
    options.message_mask = 15;
    options.message_user_data = &messages;
    options.message_callback = [](uint32_t level, const char* text, const char* location, void* sink) {
      static_cast<std::vector<message>*>(sink)->push_back({level, text, location ? location : ""});
    };
    function = program.functions.emplace_back(std::make_unique<Function>(&program, "main")).get();
  }

  Tensor* tensor(std::string name, std::vector<int64_t> shape = {4}, VELTDataType type = VELTDataTypeFloat32,
                 Subgraph* block = nullptr) {
    auto result = std::make_unique<Tensor>(std::move(name));
    result->data_type = type;
    result->set_shape(std::move(shape));
    return (block ? block : function)->add_tensor(std::move(result));
  }
  Tensor* input(std::string name, std::vector<int64_t> shape = {4}, VELTDataType type = VELTDataTypeFloat32) {
    Tensor* result = tensor(std::move(name), std::move(shape), type);
    function->add_input(result);
    program.output_tensors.push_back(function->release_tensor(result));
    result->owner = function;
    return result;
  }
  Tensor* constant(std::string name, std::vector<float> values) {
    return function->add_tensor(TensorConstant::make_fp32(std::move(name), values));
  }

  // Adds an operation of class `Op`, which is constructed from `arguments`. Its inputs are named "input0", "input1",
  // ..., and its output "output".
  template <class Op = plain_op, class... Arguments>
  Op* op(Tensor* output, std::vector<Tensor*> inputs, Arguments&&... arguments) {
    return op_in<Op>(*function, output, std::move(inputs), std::forward<Arguments>(arguments)...);
  }
  template <class Op = plain_op, class... Arguments>
  Op* op_in(Subgraph& block, Tensor* output, std::vector<Tensor*> inputs, Arguments&&... arguments) {
    auto operation = std::make_unique<Op>(std::forward<Arguments>(arguments)...);
    operation->location = "at " + output->name();
    for (size_t i = 0; i < inputs.size(); ++i) operation->set_input("input" + std::to_string(i), inputs[i]);
    operation->set_output("output", output);
    return block.add(std::move(operation));
  }
  Subgraph* block(Subgraph* parent = nullptr) {
    if (!parent) parent = function;
    return parent->children.emplace_back(std::make_unique<Subgraph>(parent)).get();
  }

  std::vector<message> messages;
  GraphOptionsInternal options;
  Program program{&options};
  Function* function;
};

// Returns the names of the tensors that the operations write, such as "a b c".
inline std::string written(const std::vector<Operation*>& ops) {
  std::string names;
  for (const Operation* op : ops) names += (names.empty() ? "" : " ") + op->outputs().begin()->second->name();
  return names;
}

}  // namespace velt::test
