// Operations that run other subgraphs or functions. The blocks are nested subgraphs of the operation's own; they read
// and write the tensors bound here under their own names.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Results never lie in strided memory: blocks and functions are compiled for packed ones.
class control_flow : public Operation {
 public:
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  bool can_partition() const override { return false; }
  int validate() override { return 0; }
};

// Runs one of two branches. Inputs "pred", "input0", "input1", ...; outputs "output0", "output1", ...
class cond : public control_flow {
 public:
  Subgraph *then_branch = nullptr, *else_branch = nullptr;

  std::string to_string() const override;
  // When both branches only hand a value on, choosing between the values is enough.
  bool find_fusion() override;
  bool apply_fusion() override;
  int validate() override;
  std::vector<Carried> carried_tensors() const override;
  int finalize_kernel(TargetUnit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Runs the body as long as the condition holds. Inputs "loop_var0", "loop_var1", ... (initial values) and others;
// outputs "output0", "output1", ... (the variables: both blocks read them, and the body's results replace them).
class while_loop : public control_flow {
 public:
  std::vector<Tensor*> body_results;       // one per variable
  Subgraph *cond_block = nullptr, *body_block = nullptr;
  Subgraph* own_subgraph = nullptr;        // around both blocks, when a variable changes its shape
  Tensor* cond_var = nullptr;              // written by the condition

  bool has_dynamic_loop_vars() const;

  std::string to_string() const override;
  TensorSet shape_input_names() const override;
  std::vector<Carried> carried_tensors() const override;
  TensorSet extra_dependencies() const override;
  int finalize_kernel(TargetUnit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  Tensor* workspace_ = nullptr;
};

// Calls another function of the program. Inputs are named like the function's parameters.
class call : public control_flow {
 public:
  std::string function_name;
  std::vector<std::string> results;        // names of the outputs in the order of the function's results
  bool finds_sizes = false;                // only the called function can tell the sizes of its results

  std::string to_string() const override;
  const std::string* called_function() const override { return &function_name; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Runs a part of the function that is planned while the function runs.
class subgraph_invocation : public control_flow {
 public:
  explicit subgraph_invocation(Subgraph* subgraph) : subgraph(subgraph) {}
  Subgraph* subgraph;

  std::string to_string() const override;
  const Subgraph* invoked_part() const override { return subgraph; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Plans such a part: its inputs decide the shapes there.
class subgraph_dynamic_plan : public control_flow {
 public:
  explicit subgraph_dynamic_plan(Subgraph* subgraph) : subgraph(subgraph) {}
  Subgraph* subgraph;

  std::string to_string() const override { return "subgraph_dynamic_plan"; }
  uint64_t get_scratch_size(TargetUnit) const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Closes a block of a loop: keeps its results alive under one output that holds nothing.
class subgraph_outputs_sink : public control_flow {
 public:
  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// --- Building them -----------------------------------------------------------------------------------------

// "output" and 3 give "output3".
inline std::string numbered(const char* name, size_t i) { return name + std::to_string(i); }
// What the blocks read from around them becomes "input0", "input1", ... of the operation, but for its own results:
// those are a loop's variables.
void bind_captured_tensors(Operation& op, std::initializer_list<const Subgraph*> blocks);
// Where work on a value from outside needs to be done once only: in front of the outermost loop around the block that
// leaves the value as it is, or in the block itself.
Subgraph& in_front_of_loops(Subgraph& block, const Tensor& value);
// Binds a tensor that the block reads now to the operations around it.
void capture(const Subgraph& block, Tensor* tensor);
// The opposite, for those that nobody inside reads any more.
void release(const Subgraph& block, const Tensor* tensor);
// Keeps all results of a loop's block alive under one output that holds nothing.
void add_outputs_sink(Subgraph& block);

}  // namespace velt::graph_compiler::op
