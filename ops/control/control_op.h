// Operations that execute blocks or functions: conditionals, loops and calls. Blocks are nested subgraphs. They have no
// parameters, but access the tensors of the enclosing block directly.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Base class of operations that execute blocks or functions. Their results can't be strided views, because blocks and
// functions are compiled for contiguous tensors.
class control_flow : public Operation {
 public:
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  bool can_partition() const override { return false; }
  int validate() override { return 0; }
};

// Executes one of two branches. Inputs: "pred", and the tensors that the branches capture as "input0", "input1", ...
// Outputs: "output0", "output1", ...
class cond : public control_flow {
 public:
  Subgraph *then_branch = nullptr, *else_branch = nullptr;

  std::string to_string() const override;
  // Replaces the conditional by `select` if both branches only copy a value.
  bool find_fusion() override;
  bool apply_fusion() override;
  int validate() override;
  std::vector<NestedSubgraph> nested_subgraphs() const override;
  int finalize_kernel(TargetUnit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Executes the body as long as the condition is true. Inputs: the initial values "loop_var0", "loop_var1", ..., and
// captured tensors "input0", "input1", ... Outputs: the loop variables "output0", "output1", ... The condition and the
// body read the variables, and the loop copies the results of the body to the variables after each iteration.
class while_loop : public control_flow {
 public:
  std::vector<Tensor*> body_results;       // next values of the loop variables, which the body computes
  Subgraph *cond_block = nullptr, *body_block = nullptr;
  Subgraph* own_subgraph = nullptr;        // only if a variable changes its shape: a subgraph that contains both blocks
  Tensor* cond_var = nullptr;              // boolean result of the condition block

  bool has_dynamic_loop_vars() const;

  std::string to_string() const override;
  TensorSet shape_input_names() const override;
  std::vector<NestedSubgraph> nested_subgraphs() const override;
  TensorSet extra_dependencies() const override;
  int finalize_kernel(TargetUnit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;

 private:
  Tensor* workspace_ = nullptr;
};

// Calls another function of the program. Inputs are bound by the names of the function's parameters.
class call : public control_flow {
 public:
  std::string function_name;
  std::vector<std::string> results;        // names of the outputs, in the order of the function's results
  bool computes_sizes = false;             // the sizes of the results are only known after the call

  std::string to_string() const override;
  const std::string* called_function() const override { return &function_name; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Executes a partition: a subgraph that is planned at run time, because its shapes depend on computed values.
class subgraph_invocation : public control_flow {
 public:
  explicit subgraph_invocation(Subgraph* subgraph) : subgraph(subgraph) {}
  Subgraph* subgraph;

  std::string to_string() const override;
  const Subgraph* invoked_partition() const override { return subgraph; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Plans the memory of a partition at run time, before `subgraph_invocation` executes the partition. The inputs of this
// operation determine the shapes in the partition.
class subgraph_dynamic_plan : public control_flow {
 public:
  explicit subgraph_dynamic_plan(Subgraph* subgraph) : subgraph(subgraph) {}
  Subgraph* subgraph;

  std::string to_string() const override { return "subgraph_dynamic_plan"; }
  uint64_t get_scratch_size(TargetUnit) const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// Does nothing, but reads all results of a loop's block, so that dead code elimination keeps them. The output is an
// empty tensor.
class subgraph_outputs_sink : public control_flow {
 public:
  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) override;
};

// --- Creating operations and capturing tensors -------------------------------------------------------------

// Returns the name of an operand with a number: "output3" for "output" and 3.
inline std::string numbered_name(const char* name, size_t i) { return name + std::to_string(i); }
// Finds the outer tensors that the blocks read, and binds them as inputs of the operation that executes the blocks:
// "input0", "input1" and so on. Skips loop variables, which are outputs of the operation.
void bind_captured_tensors(Operation& op, std::initializer_list<const Subgraph*> blocks);
// Returns the block in which an operation on `value` can be placed, instead of in `block`, so that it is executed only
// once: the block that contains the outermost loop around `block` that doesn't change the value. Returns `block` if
// there is no such loop.
Subgraph& find_block_outside_loops(Subgraph& block, const Tensor& value);
// Binds a tensor that the block reads as an input of the operation that executes this block. Does the same for the
// operations that execute the enclosing blocks.
void capture_tensor(const Subgraph& block, Tensor* tensor);
// Undoes `capture_tensor` for operations whose blocks no longer use the tensor.
void release_captured_tensor(const Subgraph& block, const Tensor* tensor);
// Adds a `subgraph_outputs_sink` that reads all results of a loop's block, so that dead code elimination keeps them.
void add_outputs_sink(Subgraph& block);

}  // namespace velt::graph_compiler::op
