// Operations that execute subgraphs or functions. Their blocks are subgraphs nested in the one of the operation. Blocks
// access the bound tensors directly, without parameters.
#pragma once

#include "graph/compiler/operation.h"

namespace velt::graph_compiler::op {

// Results can't be strided views, because blocks and functions are compiled for contiguous tensors.
class control_flow : public Operation {
 public:
  bool can_use_view(const Tensor&, const Tensor&) const override { return false; }
  bool can_partition() const override { return false; }
  int validate() override { return 0; }
};

// Executes one of two branches. Inputs: "pred", "input0", "input1", ... Outputs: "output0", "output1", ...
class cond : public control_flow {
 public:
  Subgraph *then_branch = nullptr, *else_branch = nullptr;

  std::string to_string() const override;
  // If both branches only copy a value, `select` replaces the conditional.
  bool find_fusion() override;
  bool apply_fusion() override;
  int validate() override;
  std::vector<NestedBlock> carried_tensors() const override;
  int finalize_kernel(TargetUnit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Executes the body as long as the condition is true. Inputs: "loop_var0", "loop_var1", ... (initial values), and
// captured tensors. Outputs: "output0", "output1", ... These are the loop variables: both blocks read them, and the
// results of the body are copied to them.
class while_loop : public control_flow {
 public:
  std::vector<Tensor*> body_results;       // one for each variable
  Subgraph *cond_block = nullptr, *body_block = nullptr;
  Subgraph* own_subgraph = nullptr;        // contains both blocks if a variable changes its shape
  Tensor* cond_var = nullptr;              // result of the condition

  bool has_dynamic_loop_vars() const;

  std::string to_string() const override;
  TensorSet shape_input_names() const override;
  std::vector<NestedBlock> carried_tensors() const override;
  TensorSet extra_dependencies() const override;
  int finalize_kernel(TargetUnit) override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;

 private:
  Tensor* workspace_ = nullptr;
};

// Calls another function of the program. Inputs have the names of the function's parameters.
class call : public control_flow {
 public:
  std::string function_name;
  std::vector<std::string> results;        // names of the outputs, in the order of the function's results
  bool computes_sizes = false;             // the sizes of the results are only known after the call

  std::string to_string() const override;
  const std::string* called_function() const override { return &function_name; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Executes a partition of the function that is planned at run time.
class subgraph_invocation : public control_flow {
 public:
  explicit subgraph_invocation(Subgraph* subgraph) : subgraph(subgraph) {}
  Subgraph* subgraph;

  std::string to_string() const override;
  const Subgraph* invoked_partition() const override { return subgraph; }
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Plans such a partition. Its inputs determine the shapes in the partition.
class subgraph_dynamic_plan : public control_flow {
 public:
  explicit subgraph_dynamic_plan(Subgraph* subgraph) : subgraph(subgraph) {}
  Subgraph* subgraph;

  std::string to_string() const override { return "subgraph_dynamic_plan"; }
  uint64_t get_scratch_size(TargetUnit) const override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// Reads all results of a loop's block, so that they aren't dead. Its output is an empty tensor.
class subgraph_outputs_sink : public control_flow {
 public:
  std::string to_string() const override;
  int validate() override;
  int generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) override;
};

// --- Creating operations and capturing tensors -------------------------------------------------------------

// Returns "output3" for "output" and 3.
inline std::string numbered_name(const char* name, size_t i) { return name + std::to_string(i); }
// Binds the tensors that the blocks capture as "input0", "input1" and so on. Skips outputs of the operation, which are
// loop variables.
void bind_captured_tensors(Operation& op, std::initializer_list<const Subgraph*> blocks);
// Returns the block in which an operation on a captured value runs only once: outside of all loops that don't change
// the value, or `block` itself.
Subgraph& find_block_outside_loops(Subgraph& block, const Tensor& value);
// Binds a tensor that the block reads to the operations that execute the block and the blocks around it.
void capture_tensor(const Subgraph& block, Tensor* tensor);
// Removes these bindings from operations whose blocks don't use the tensor any more.
void release_captured_tensor(const Subgraph& block, const Tensor* tensor);
// Adds a `subgraph_outputs_sink` that reads all results of a loop's block.
void add_outputs_sink(Subgraph& block);

}  // namespace velt::graph_compiler::op
