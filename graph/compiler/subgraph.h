// The graph that the passes edit: blocks of operations and tensors, the functions, and the program.
#pragma once

#include "graph/compiler/operation.h"
#include "graph/ir/options.h"
#include "graph/ir/output_image.h"

#include <map>
#include <memory>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

namespace velt::graph_compiler {

class Program;
class Subgraph;

struct op_by_id {
  bool operator()(const Operation* a, const Operation* b) const { return a->id < b->id; }
};
using OperationSet = std::set<Operation*, op_by_id>;

// Who produces and who uses each tensor, with one entry per binding, and the walks over it. Both walks start
// at the subgraph's outputs: an operation that no output depends on is never reached.
class OperationDAG {
 public:
  explicit OperationDAG(const Subgraph& owner) : owner_(owner) {}

  // In registration order; an operation that binds the tensor twice stands there twice.
  const std::vector<Operation*>& producers_of(const Tensor* tensor) const;
  const std::vector<Operation*>& users_of(const Tensor* tensor) const;

  // Every operation after those it depends on. The predecessors of an operation are the producers of
  // `order_after`, then of its inputs in descending name order. A snapshot: skip operations that were removed
  // since, with `Subgraph::owns`.
  std::vector<Operation*> dependency_order() const;
  // The order of execution: follows extra scheduling dependencies too, and runs the producer with the largest
  // output last.
  std::vector<Operation*> schedule_order() const;
  bool has_no_cycle() const;                       // extra scheduling dependencies included

 private:
  friend class Operation;
  friend class Subgraph;
  void add_operation(Operation* op);
  void remove_operation(Operation* op);
  void add_user(Operation* op, const Tensor* tensor);
  void remove_user(Operation* op, const Tensor* tensor);          // one entry
  void add_producer(Operation* op, const Tensor* tensor);
  void remove_producer(Operation* op, const Tensor* tensor);

  struct Entry { std::vector<Operation*> producers, users; };
  const Subgraph& owner_;
  std::unordered_map<const Tensor*, Entry> index_;                // looked up, never iterated
};

class Subgraph {
 public:
  explicit Subgraph(Subgraph* parent);             // a nested block; the creator puts it into `parent->children`
  virtual ~Subgraph();
  Subgraph(const Subgraph&) = delete;

  Subgraph* parent = nullptr;
  int32_t id = -1;
  std::map<uint64_t, std::string> op_messages;     // validation mode: messages by the model's operation id
  std::vector<std::unique_ptr<Subgraph>> children;
  TensorSet outputs;
  bool is_control_flow_body = false;
  bool aliasing_done = false;
  std::map<Operation*, OperationSet, op_by_id> extra_scheduling_successors, extra_scheduling_predecessors;
  std::map<int64_t, std::unique_ptr<Tensor>> tensors;             // by id
  std::vector<Operation*> operations;              // the order of execution, once scheduled
  std::map<const Operation*, TargetUnit> target_units;            // looked up, never iterated
  OperationDAG dag{*this};

  virtual std::string context_name() const { return "anon_context"; }
  virtual Program* program() const { return parent->program(); }
  virtual int32_t target() const { return parent->target(); }
  virtual const GraphOptionsInternal* options() const { return parent->options(); }
  virtual void debug_print(std::FILE* file, int indent) const;

  // --- Editing. The index follows every edit. ---
  Tensor* add_tensor(std::unique_ptr<Tensor> tensor);             // an id of -1 becomes the next one
  std::unique_ptr<Tensor> release_tensor(Tensor* tensor);
  Tensor* adopt_tensor(Tensor* tensor);                           // from the parent
  Operation* add_operation(std::unique_ptr<Operation> op);
  Operation* add_operation_with_id(std::unique_ptr<Operation> op, int64_t id);
  template <std::derived_from<Operation> Op> Op* add(std::unique_ptr<Op> op) {
    return static_cast<Op*>(add_operation(std::move(op)));
  }
  // Bindings stay. A removed operation that the caller drops should go to `Program::retire`, since passes may
  // still hold its address.
  std::unique_ptr<Operation> remove_operation(Operation* op);
  Operation* replace_operation(Operation* old, std::unique_ptr<Operation> op);   // takes over the id
  void take_over_output(Tensor* tensor, Operation* op, std::string_view output);
  void replace_tensor(Tensor* old, Tensor* with, bool update_outputs);           // nested blocks too
  void move_operations(const OperationSet& ops);                  // from the parent into this block
  void remove_child(Subgraph* child);

  // --- Questions ---
  bool owns(const Operation* op) const { return owned_.contains(op); }
  size_t operation_count() const { return owned_.size(); }
  const std::vector<Operation*>& producers_of(const Tensor* tensor) const { return dag.producers_of(tensor); }
  const std::vector<Operation*>& users_of(const Tensor* tensor) const { return dag.users_of(tensor); }
  bool has_at_most_one_user(const Tensor* tensor) const;          // counts operations, not bindings
  Operation* unique_producer_of(const Tensor* tensor) const;      // in this block and those around it
  size_t total_tensor_count() const;
  bool hasDynamicShapes() const;
  TensorSet captured_tensors(bool include_constants) const;
  std::vector<Tensor*> collect_constants(bool recursive) const;
  TensorSet storage_roots(bool recursive) const;
  uint64_t get_max_scratch() const;
  TargetUnit target_unit_of(const Operation* op) const;

  // Calls f on every operation in dependency order; the first nonzero answer ends the walk. Operations that f
  // removes are not visited again.
  template <class F> int visit_operations(F&& f) const {
    for (Operation* op : dag.dependency_order())
      if (owns(op))
        if (const int result = f(op)) return result;
    return 0;
  }

  // --- Steps of the passes; each has a file of its own ---
  int validate(bool stop_at_first);
  int detect_streaming();
  int transform_precision();
  int dead_code_elimination();
  int finalize_kernels();
  int repack_data();

  // The one road of compile messages.
  void report_message(uint32_t level, const std::string& location, const std::string& text, uint64_t qef_op_id) const;

 protected:
  struct top_level {};
  Subgraph(top_level, Program* program);

 private:
  std::unordered_map<const Operation*, std::unique_ptr<Operation>> owned_;
};

// Calls f on every nested subgraph, innermost first and in `children` order, then on `root`. No recursion:
// blocks may nest deeply. `combine(result)` answers whether to go on.
template <class F, class Combine> void post_order(Subgraph& root, F&& f, Combine&& combine) {
  struct frame { Subgraph* subgraph; size_t next; };
  std::vector<frame> stack{{&root, 0}};
  while (!stack.empty()) {
    frame& top = stack.back();
    if (top.next < top.subgraph->children.size()) {
      stack.push_back({top.subgraph->children[top.next++].get(), 0});
      continue;
    }
    Subgraph* subgraph = top.subgraph;
    stack.pop_back();
    if (!combine(f(*subgraph))) return;
  }
}

class Function : public Subgraph {
 public:
  Function(Program* program, std::string name);

  std::string name;
  std::vector<Tensor*> output_list, inputs;        // in the order of the function's arguments
  std::map<Tensor*, std::vector<int64_t>, by_id> default_shapes;
  std::map<Tensor*, std::vector<std::pair<int64_t, int64_t>>, by_id> range_dims;
  std::unique_ptr<GraphOptionsInternal> options_override;
  bool has_dynamic_partition = false;
  uint64_t persistent_size = 0;                    // from the persistent-memory layout

  std::string context_name() const override { return name; }
  Program* program() const override { return program_; }
  int32_t target() const override;
  const GraphOptionsInternal* options() const override;
  void debug_print(std::FILE* file, int indent) const override;

  void add_input(Tensor* tensor);                  // ownership stays
  int add_output(Tensor* tensor);                  // 0; -1 after a message for a repeated output
  int normalize();
  bool has_unbounded_dynamic_input() const;

 private:
  Program* program_;
};

class Program {
 public:
  explicit Program(const GraphOptionsInternal* options);
  ~Program();
  Program(const Program&) = delete;

  int parse_status = 0;
  std::vector<std::string> function_names;
  bool validation_mode = false;
  uint32_t next_subgraph_id = 0;
  int64_t next_tensor_id = 0, next_operation_id = 0;
  std::vector<std::unique_ptr<Function>> functions;
  std::vector<std::unique_ptr<Tensor>> output_tensors;   // arguments of all functions
  int32_t target;

  const GraphOptionsInternal* options() const { return options_; }
  Function* find_function(std::string_view name) const;
  size_t total_tensor_count() const;

  // Keeps a removed operation allocated until the running pass has ended.
  void retire(std::unique_ptr<Operation> op) { if (op) retired_.push_back(std::move(op)); }
  void free_retired() { retired_.clear(); }

  // The written graph and separate weights: owned here until the compilation has succeeded.
  std::unique_ptr<IR::output_image> image, weights;

 private:
  const GraphOptionsInternal* options_;
  std::vector<std::unique_ptr<Operation>> retired_;
};

}  // namespace velt::graph_compiler
