// Builds compiler graphs in a line per operation, and keeps the messages they report.
#pragma once

#include "graph/compiler/rewrite.h"

#include <string>
#include <vector>

namespace velt::test {

using namespace graph_compiler;

// Any operation without rules of its own: its description lists kind and inputs.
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

// What a block's operations are, in the order in which they run.
inline std::string kinds(const Subgraph& block) {
  std::string text;
  for (const Operation* op : block.dag.dependency_order()) text += (text.empty() ? "" : " ") + op->kind;
  return text;
}

struct message { uint32_t level; std::string text, location; };

// A program with one function, to be filled by hand.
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
    auto made = std::make_unique<Tensor>(std::move(name));
    made->data_type = type;
    made->set_shape(std::move(shape));
    return (block ? block : function)->add_tensor(std::move(made));
  }
  Tensor* input(std::string name, std::vector<int64_t> shape = {4}, VELTDataType type = VELTDataTypeFloat32) {
    Tensor* made = tensor(std::move(name), std::move(shape), type);
    function->add_input(made);
    program.output_tensors.push_back(function->release_tensor(made));
    made->owner = function;
    return made;
  }
  Tensor* constant(std::string name, std::vector<float> values) {
    return function->add_tensor(TensorConstant::make_fp32(std::move(name), values));
  }

  // An operation of the given class (made from `arguments`) with inputs "input0", "input1", ..., and "output".
  template <class Op = plain_op, class... Arguments>
  Op* op(Tensor* output, std::vector<Tensor*> inputs, Arguments&&... arguments) {
    return op_in<Op>(*function, output, std::move(inputs), std::forward<Arguments>(arguments)...);
  }
  template <class Op = plain_op, class... Arguments>
  Op* op_in(Subgraph& block, Tensor* output, std::vector<Tensor*> inputs, Arguments&&... arguments) {
    auto made = std::make_unique<Op>(std::forward<Arguments>(arguments)...);
    made->location = "at " + output->name();
    for (size_t i = 0; i < inputs.size(); ++i) made->set_input("input" + std::to_string(i), inputs[i]);
    made->set_output("output", output);
    return block.add(std::move(made));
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

// What a sequence of operations writes: "a b c".
inline std::string written(const std::vector<Operation*>& ops) {
  std::string names;
  for (const Operation* op : ops) names += (names.empty() ? "" : " ") + op->outputs().begin()->second->name();
  return names;
}

}  // namespace velt::test
