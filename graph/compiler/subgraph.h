// The intermediate representation that the passes change: a program of functions, which consist of blocks with
// operations and tensors.
#pragma once

#include "graph/compiler/operation_dag.h"
#include "graph/ir/options.h"
#include "graph/ir/output_image.h"

#include <concepts>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace velt::graph_compiler {

class Program;
class Function;

// Returns the name of a type for listings and messages: "fp32", "int8" and so on.
const char* data_type_name(VELTDataType type);

class Subgraph : public arena_allocated {
 public:
  explicit Subgraph(Subgraph* parent);             // creates a nested block; the caller adds it to `parent->children`
  virtual ~Subgraph();
  Subgraph(const Subgraph&) = delete;

  Subgraph* parent = nullptr;
  int32_t id = -1;
  std::vector<std::unique_ptr<Subgraph>> children;
  TensorSet outputs;
  bool is_control_flow_body = false;
  bool aliasing_done = false;
  uint32_t ir_index = ~0u;                         // index in the serialized graph, once that is being written
  heap_optional<std::map<Operation*, OperationSet, OperationById>> extra_scheduling_successors,
      extra_scheduling_predecessors;
  std::vector<std::unique_ptr<Tensor>> tensors;    // in no particular order
  std::vector<Operation*> operations;              // in the order of execution, once scheduled
  OperationDAG dag{*this};

  virtual void debug_print(std::FILE* file, int indent) const;
  // Return the function and the program that the block belongs to, and their compile target and options.
  Function* function() const { return function_; }
  Program* program() const { return program_; }
  int32_t target() const;
  const GraphOptionsInternal* options() const;

  // --- Changes. They keep `dag` up to date. ---
  Tensor* add_tensor(std::unique_ptr<Tensor> tensor);             // assigns an id if it is -1
  std::unique_ptr<Tensor> release_tensor(Tensor* tensor);
  Tensor* adopt_tensor(Tensor* tensor);                           // moves it from the parent to this block
  Operation* add_operation(std::unique_ptr<Operation> op);
  Operation* add_operation_with_id(std::unique_ptr<Operation> op, int64_t id);
  template <std::derived_from<Operation> Op> Op* add(std::unique_ptr<Op> op) {
    return static_cast<Op*>(add_operation(std::move(op)));
  }
  // Removes an operation, which stays bound to its tensors. Returns null if this block doesn't own it.
  std::unique_ptr<Operation> remove_operation(Operation* op);
  // Removes an operation. It isn't freed before the pass ends, since pointers to it may still be in use.
  void drop_operation(Operation* op);
  // Drops `old`, and adds `op` with its id.
  Operation* replace_operation(Operation* old, std::unique_ptr<Operation> op);
  void take_over_output(Tensor* tensor, Operation* op, std::string_view output);
  // Both functions replace a tensor in this block and the blocks nested in it. `replace_uses` replaces it only as an
  // input of operations. `replace_tensor` also replaces it as an output of operations and, with `update_outputs`, as an
  // output of blocks.
  void replace_uses(const Tensor* old, Tensor* replacement);
  void replace_tensor(Tensor* old, Tensor* replacement, bool update_outputs);
  void move_operations(const OperationSet& ops);                  // moves them from the parent to this block
  void adopt_block(Subgraph* block);                              // from any other block
  void remove_child(Subgraph* child);
  // Frees all operations, tensors and nested blocks. Afterwards, the users and producers of tensors that others own,
  // such as arguments of functions, must not be read.
  void clear();

  // --- Queries ---
  bool owns(const Operation* op) const { return op->owner == this && op->slot_ != Operation::no_slot; }
  bool owns(const Tensor* tensor) const;           // false for arguments of functions, which the program owns
  size_t operation_count() const { return owned_operations_.size(); }
  const OperationList& producers_of(const Tensor* tensor) const { return dag.producers_of(tensor); }
  const OperationList& users_of(const Tensor* tensor) const { return dag.users_of(tensor); }
  // Whether the tensor is an output of this block, or belongs to another one.
  bool is_visible_outside(const Tensor* tensor) const;
  // Whether the tensor is only bound by operations of this block, and isn't an output. Rewrites may change or remove
  // such tensors.
  bool is_private(const Tensor* tensor) const;
  Operation* sole_producer_of(const Tensor* tensor) const;        // in this block; null if there isn't exactly one
  // Returns the producer in this block and the blocks around it, or null if there isn't exactly one.
  Operation* unique_producer_of(const Tensor* tensor) const;
  // Returns the users and producers in this block and nested blocks.
  std::vector<Operation*> operations_binding(const Tensor* tensor) const;
  std::vector<Tensor*> tensors_by_id() const;
  size_t total_tensor_count() const;
  bool has_dynamic_shapes() const;
  TensorSet captured_tensors(bool include_constants) const;
  // The tensors that scheduled operations use, here and in nested blocks.
  struct Contents {
    std::vector<Tensor*> constants;                // in the order of their first use
    std::vector<Tensor*> storage_roots;            // all other tensors that have memory of their own, by id
    uint64_t max_scratch = 0;
    bool has_dynamic_shapes = false;
  };
  Contents contents() const;
  TargetUnit target_unit_of(const Operation* op) const;

  // Calls f for each operation in dependency order, which omits dead operations. Stops if f returns a nonzero value,
  // and returns that. Operations that f removes are skipped.
  template <class F> int visit_operations(F&& f) const {
    const OperationDAG::Order order = dag.dependency_order();
    for (Operation* op : PrefetchedList(order))
      if (owns(op))
        if (const int result = f(op)) return result;
    return 0;
  }
  // Returns all operations, including dead ones, in no particular order.
  std::vector<Operation*> all_operations() const;

  // Reports all messages of the compiler. In validation mode, errors of single operations are collected instead.
  void report_message(uint32_t level, const std::string& location, const std::string& text, uint64_t qef_op_id) const;

 protected:
  Subgraph(Function* self, Program* program);      // creates the outermost block of a function

  // Prints tensors, operations and nested blocks. Blocks that no operation executes follow without indentation.
  void print_contents(std::FILE* file, int indent) const;

 private:
  friend class OperationDAG;
  bool is_inside(const Subgraph* block) const;
  template <class F> void for_each_block_binding(const Tensor* tensor, F&& f) const;

  Program* program_;
  Function* function_;
  std::vector<std::unique_ptr<Operation>> owned_operations_;  // in no particular order
};

// Call f for a subgraph and all blocks nested in it. They don't use recursion, which deeply nested blocks would let
// overflow the stack.
// - `visit_post_order` calls f for nested blocks first, and stops if f returns false.
// - `visit_pre_order` calls f for the subgraph first, and skips the blocks nested in it if f returns false.
template <class Root, class F> void visit_post_order(Root& root, F&& f) {
  using Block = std::conditional_t<std::is_const_v<Root>, const Subgraph, Subgraph>;
  struct frame { Block* block; size_t next; };
  std::vector<frame> stack{{&root, 0}};
  while (!stack.empty()) {
    frame& top = stack.back();
    if (top.next < top.block->children.size()) {
      stack.push_back({top.block->children[top.next++].get(), 0});
      continue;
    }
    Block* block = top.block;
    stack.pop_back();
    if (!f(*block)) return;
  }
}
template <class Root, class F> void visit_pre_order(Root& root, F&& f) {
  using Block = std::conditional_t<std::is_const_v<Root>, const Subgraph, Subgraph>;
  std::vector<Block*> stack{&root};
  while (!stack.empty()) {
    Block* block = stack.back();
    stack.pop_back();
    if (!f(*block)) continue;
    for (size_t i = block->children.size(); i-- > 0;) stack.push_back(block->children[i].get());
  }
}

class Function : public Subgraph {
 public:
  Function(Program* program, std::string name);

  std::string name;
  std::vector<Tensor*> output_list, inputs;        // in the order of the function's arguments
  std::map<Tensor*, std::vector<int64_t>, TensorById> default_shapes;
  std::map<Tensor*, std::vector<std::pair<int64_t, int64_t>>, TensorById> range_dims;
  std::unique_ptr<GraphOptionsInternal> options_override;
  bool has_dynamic_partition = false;
  std::optional<TensorSet> unconverted_results;    // outputs that keep their type if the function is converted to fp16
                                                   // or bf16; set by this conversion
  uint64_t persistent_size = 0;                    // bytes of persistent memory
  std::map<uint64_t, std::string> op_messages;     // in validation mode: errors by the operation's id in the model

  void debug_print(std::FILE* file, int indent) const override;

  void add_input(Tensor* tensor);                  // doesn't take ownership
  // Returns 0, or logs an error and returns -1 if the tensor is already an argument.
  int add_output(Tensor* tensor);
  bool has_unbounded_dynamic_input() const;
  bool plans_memory_at_run_time = false;         // result of `has_unbounded_dynamic_input`, for passes that run after
                                                 // the tensors are freed
};

class Program {
 public:
  explicit Program(const GraphOptionsInternal* options);
  ~Program();
  Program(const Program&) = delete;

  int parse_status = 0;
  std::vector<std::string> function_names;
  bool validation_mode = false;
  uint64_t validated_op_id = ~uint64_t{0};         // in validation mode: id of the model's operation that is read now
  int32_t next_subgraph_id = 0;
  int64_t next_tensor_id = 0, next_operation_id = 0;
  std::optional<int64_t> folding_budget;           // bytes that constant folding may still add; set when the first
                                                   // constant is folded
  std::vector<std::unique_ptr<Function>> functions;
  std::vector<std::unique_ptr<Tensor>> output_tensors;   // arguments of all functions, including inputs
  int32_t target;

  const GraphOptionsInternal* options() const { return options_; }
  Function* find_function(std::string_view name) const;
  size_t total_tensor_count() const;

  // Keeps a removed operation allocated until the current pass ends.
  void retire(std::unique_ptr<Operation> op) { if (op) retired_.push_back(std::move(op)); }
  void free_retired() { retired_.clear(); }

  // The serialized graph, and the weights if they are separate. Owned here until the compilation has succeeded.
  std::unique_ptr<IR::OutputImage> image, weights;

 private:
  friend class Subgraph;
  const GraphOptionsInternal* options_;
  std::vector<Subgraph*> subgraphs_;               // index: id; null after they were destroyed
  uint32_t last_mark_ = 0;                         // last value of `Tensor::mark_` that was used
  std::vector<std::unique_ptr<Operation>> retired_;
};

inline int32_t Subgraph::target() const { return program_->target; }
inline const GraphOptionsInternal* Subgraph::options() const {
  return function_->options_override ? function_->options_override.get() : program_->options();
}

}  // namespace velt::graph_compiler
