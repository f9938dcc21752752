// The compiler's intermediate representation, which the passes change. A program has functions. A function is a
// `Subgraph` of operations and tensors, with nested subgraphs for branches, loops and partitions. A subgraph is also
// called a block.
#pragma once

#include "graph/compiler/operation_dag.h"
#include "graph/ir/options.h"
#include "graph/ir/output_buffer.h"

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

// Returns the name of a data type for messages, such as "fp32" or "int8".
const char* data_type_name(VELTDataType type);

class Subgraph : public arena_allocated {
 public:
  // Creates a nested subgraph. The caller must add it to `parent->children`.
  explicit Subgraph(Subgraph* parent);
  virtual ~Subgraph();
  Subgraph(const Subgraph&) = delete;

  Subgraph* parent = nullptr;
  int32_t id = -1;
  std::vector<std::unique_ptr<Subgraph>> children;
  TensorSet outputs;
  bool is_control_flow_body = false;
  bool aliasing_done = false;
  uint32_t ir_index = ~0u;                         // index in the serialized graph; set when the graph is written
  heap_optional<std::map<Operation*, OperationSet, OperationById>> extra_scheduling_successors,
      extra_scheduling_predecessors;
  std::vector<std::unique_ptr<Tensor>> tensors;    // the tensors that this subgraph owns, unordered
  std::vector<Operation*> operations;              // in the order of execution; set by the scheduler
  OperationDAG dag{*this};

  virtual void debug_print(std::FILE* file, int indent) const;
  // Return the function and the program that contain this subgraph, and their compile target and options.
  Function* function() const { return function_; }
  Program* program() const { return program_; }
  int32_t target() const;
  const GraphOptionsInternal* options() const;

  // --- Changes. They keep `dag` up to date. ---
  Tensor* add_tensor(std::unique_ptr<Tensor> tensor);             // assigns an id if the tensor has none
  std::unique_ptr<Tensor> release_tensor(Tensor* tensor);
  Tensor* adopt_tensor(Tensor* tensor);                           // moves the tensor from the parent to this subgraph
  Operation* add_operation(std::unique_ptr<Operation> op);
  Operation* add_operation_with_id(std::unique_ptr<Operation> op, int64_t id);
  template <std::derived_from<Operation> Op> Op* add(std::unique_ptr<Op> op) {
    return static_cast<Op*>(add_operation(std::move(op)));
  }
  // Removes an operation and returns it. The operation stays bound to its inputs and outputs. Returns null if this
  // subgraph doesn't own the operation.
  std::unique_ptr<Operation> remove_operation(Operation* op);
  // Removes an operation, and frees it when the current pass ends, since pointers to it may still be in use until then.
  void discard_operation(Operation* op);
  // Removes `old`, and adds `op` with the id of `old`.
  Operation* replace_operation(Operation* old, std::unique_ptr<Operation> op);
  void take_over_output(Tensor* tensor, Operation* op, std::string_view output_name);
  // Replace a tensor in this subgraph and in all subgraphs nested in it:
  // - `replace_uses` replaces the tensor where it is an input of an operation.
  // - `replace_operands` also replaces it where it is an output of an operation.
  // - `replace_tensor` also replaces it where it is an output of a subgraph.
  void replace_uses(const Tensor* old, Tensor* replacement);
  void replace_operands(Tensor* old, Tensor* replacement);
  void replace_tensor(Tensor* old, Tensor* replacement);
  void move_operations(const OperationSet& ops);                  // moves the operations from the parent to this
                                                                  // subgraph
  void adopt_subgraph(Subgraph* subgraph);                        // moves a subgraph from its parent to this one
  void remove_child(Subgraph* child);
  // Frees all operations, tensors and nested subgraphs. The program owns the arguments of functions, which stay alive.
  // Don't read the users and producers of arguments afterwards.
  void clear();

  // --- Queries ---
  bool owns(const Operation* op) const { return op->owner == this && op->index_in_owner_ != Operation::not_owned; }
  bool owns(const Tensor* tensor) const;           // returns false for arguments of functions, which the program owns
  size_t operation_count() const { return owned_operations_.size(); }
  const OperationList& producers_of(const Tensor* tensor) const { return dag.producers_of(tensor); }
  const OperationList& users_of(const Tensor* tensor) const { return dag.users_of(tensor); }
  // Whether the tensor is an output of this subgraph, or belongs to another subgraph.
  bool is_visible_outside(const Tensor* tensor) const;
  // Whether the tensor isn't an output, and only operations of this subgraph use it. Rewrites may change or remove such
  // tensors.
  bool is_private(const Tensor* tensor) const;
  // Returns the tensor's only producer in this subgraph, or null if there are several or none.
  Operation* find_sole_producer(const Tensor* tensor) const;
  // Returns the tensor's only producer in this subgraph and all enclosing subgraphs, or null if there are several or
  // none.
  Operation* unique_producer_of(const Tensor* tensor) const;
  // Returns all operations of this subgraph and its nested subgraphs that use or produce the tensor.
  std::vector<Operation*> find_users_and_producers(const Tensor* tensor) const;
  std::vector<Tensor*> tensors_sorted_by_id() const;
  size_t total_tensor_count() const;
  bool has_dynamic_shapes() const;
  // Returns the tensors of other subgraphs that operations of this subgraph read, except constants, or that are outputs
  // of this subgraph.
  TensorSet captured_tensors() const;
  // The tensors and the scratch memory that the scheduled operations of a subgraph and its nested subgraphs need.
  struct StorageSummary {
    std::vector<Tensor*> constants;                // in the order of their first use
    // Non-constant tensors with memory of their own (not views), sorted by id.
    std::vector<Tensor*> storage_roots;
    uint64_t max_scratch_bytes = 0;
    bool has_dynamic_shapes = false;
  };
  StorageSummary summarize_storage() const;
  TargetUnit target_unit_of(const Operation* op) const;

  // Calls `visit_operation` for each operation in dependency order. Omits dead operations, and operations that an
  // earlier call of `visit_operation` has removed or added. If `visit_operation` returns a nonzero value, stops and
  // returns this value.
  template <class F> int visit_operations(F&& visit_operation) const {
    const OperationDAG::Order order = dag.dependency_order();
    for (Operation* op : PrefetchedList(order)) {
      if (!owns(op)) continue;
      if (const int result = visit_operation(op)) return result;
    }
    return 0;
  }
  // Returns all operations in no particular order, including dead ones.
  std::vector<Operation*> unordered_operations() const;

  // Logs a message of the compiler. In validation mode, errors of an operation are collected in `Function::op_messages`
  // instead.
  void report_message(uint32_t level, const std::string& location, const std::string& text, uint64_t qef_op_id) const;

 protected:
  Subgraph(Function* self, Program* program);      // creates the top-level subgraph of a function

  // Prints the tensors, operations and nested subgraphs. A nested subgraph follows the operation that executes it, with
  // a deeper indentation. Subgraphs that no operation executes follow at the end, without indentation.
  void print_contents(std::FILE* file, int indent) const;

 private:
  friend class OperationDAG;
  bool is_same_or_nested_in(const Subgraph* subgraph) const;
  template <class F> void for_each_subgraph_using(const Tensor* tensor, F&& visit_subgraph) const;
  void free_nested_subgraphs();
  void free_operations_and_tensors();
  class StorageCollector;

  Program* program_;
  Function* function_;
  std::vector<std::unique_ptr<Operation>> owned_operations_;  // the operations of this subgraph, unordered
};

// Call `visit_subgraph` for `root` and all subgraphs nested in it, such as branches and loop bodies:
// - `visit_subgraphs_post_order` visits nested subgraphs first. Stops if `visit_subgraph` returns false.
// - `visit_subgraphs_pre_order` visits nested subgraphs last. Skips them if `visit_subgraph` returns false.
//
// Both use an explicit stack, since deeply nested subgraphs would let a recursion overflow the stack. An entry of the
// stack is a subgraph and the index of the next one to visit in it.
template <class Root, class F> void visit_subgraphs_post_order(Root& root, F&& visit_subgraph) {
  using SubgraphType = std::conditional_t<std::is_const_v<Root>, const Subgraph, Subgraph>;
  struct frame { SubgraphType* subgraph; size_t next_child = 0; };
  std::vector<frame> stack;
  stack.push_back({.subgraph = &root});
  while (!stack.empty()) {
    frame& top = stack.back();
    SubgraphType* const subgraph = top.subgraph;
    if (top.next_child < subgraph->children.size()) {
      Subgraph* const child = subgraph->children[top.next_child].get();
      ++top.next_child;
      stack.push_back({.subgraph = child});
      continue;
    }
    stack.pop_back();
    if (!visit_subgraph(*subgraph)) return;
  }
}
template <class Root, class F> void visit_subgraphs_pre_order(Root& root, F&& visit_subgraph) {
  using SubgraphType = std::conditional_t<std::is_const_v<Root>, const Subgraph, Subgraph>;
  std::vector<SubgraphType*> stack{&root};
  while (!stack.empty()) {
    SubgraphType* subgraph = stack.back();
    stack.pop_back();
    if (!visit_subgraph(*subgraph)) continue;
    for (size_t i = subgraph->children.size(); i-- > 0;) stack.push_back(subgraph->children[i].get());
  }
}

class Function : public Subgraph {
 public:
  Function(Program* program, std::string name);

  std::string name;
  std::vector<Tensor*> output_list, inputs;        // in the order in which callers pass the arguments
  std::map<Tensor*, std::vector<int64_t>, TensorById> default_shapes;
  std::map<Tensor*, std::vector<std::pair<int64_t, int64_t>>, TensorById> range_dims;
  std::unique_ptr<GraphOptionsInternal> options_override;
  bool has_dynamic_partition = false;
  // Outputs that keep their type although the function is converted to another floating-point type. Set by this
  // conversion.
  std::optional<TensorSet> unconverted_outputs;
  uint64_t persistent_byte_size = 0;               // size of the memory that operations keep between executions
  // Errors of each operation, by its id in the model; only in validation mode.
  std::map<uint64_t, std::string> op_messages;

  void debug_print(std::FILE* file, int indent) const override;

  void add_input(Tensor* tensor);                  // doesn't take ownership of the tensor
  // Adds an output argument. Returns 0, or logs an error and returns -1 if the tensor is an argument already.
  int add_output(Tensor* tensor);
  bool has_unbounded_dynamic_input() const;
  // The result of `has_unbounded_dynamic_input`, saved for passes that run after the tensors are freed.
  bool plans_memory_at_run_time = false;
};

class Program {
 public:
  explicit Program(const GraphOptionsInternal* options);
  ~Program();
  Program(const Program&) = delete;

  int parse_status = 0;
  std::vector<std::string> function_names;
  bool validation_mode = false;
  // Id of the model operation that is being read; only in validation mode.
  uint64_t validated_op_id = ~uint64_t{0};
  int32_t next_subgraph_id = 0;
  int64_t next_tensor_id = 0, next_operation_id = 0;
  // Number of bytes that constant folding may still add to the graph; set when the first constant is folded.
  std::optional<int64_t> folding_budget_bytes;
  std::vector<std::unique_ptr<Function>> functions;
  std::vector<std::unique_ptr<Tensor>> output_tensors;   // the input and output arguments of all functions
  int32_t target;

  const GraphOptionsInternal* options() const { return options_; }
  Function* find_function(std::string_view name) const;
  size_t total_tensor_count() const;

  // Keeps a removed operation allocated until the current pass ends, since pointers to it may still be in use.
  void free_after_pass(std::unique_ptr<Operation> op) { if (op) discarded_operations_.push_back(std::move(op)); }
  void free_discarded_operations() { discarded_operations_.clear(); }

  // The serialized graph, and the weights if they are written to a separate file. Owned here until the compilation has
  // succeeded.
  std::unique_ptr<IR::OutputBuffer> graph_output, weights_output;

 private:
  friend class Subgraph;
  const GraphOptionsInternal* options_;
  std::vector<Subgraph*> subgraphs_;               // indexed by subgraph id; null if the subgraph was destroyed
  uint32_t last_traversal_id_ = 0;                 // identifies the last traversal that has marked tensors as visited
  std::vector<std::unique_ptr<Operation>> discarded_operations_;
};

inline int32_t Subgraph::target() const { return program_->target; }
inline const GraphOptionsInternal* Subgraph::options() const {
  return function_->options_override ? function_->options_override.get() : program_->options();
}

}  // namespace velt::graph_compiler
