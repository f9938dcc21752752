// The graph that the passes edit: blocks of operations and tensors, the functions, and the program.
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

// "fp32", "int8", ...: for listings and messages.
const char* data_type_name(VELTDataType type);

class Subgraph : public arena_allocated {
 public:
  explicit Subgraph(Subgraph* parent);             // a nested block; the creator puts it into `parent->children`
  virtual ~Subgraph();
  Subgraph(const Subgraph&) = delete;

  Subgraph* parent = nullptr;
  int32_t id = -1;
  std::vector<std::unique_ptr<Subgraph>> children;
  TensorSet outputs;
  bool is_control_flow_body = false;
  bool aliasing_done = false;
  uint32_t ir_index = ~0u;                         // in the serialized graph, once that is being written
  heap_optional<std::map<Operation*, OperationSet, OperationById>> extra_scheduling_successors,
      extra_scheduling_predecessors;
  std::vector<std::unique_ptr<Tensor>> tensors;    // in no particular order; a tensor knows its place
  std::vector<Operation*> operations;              // the order of execution, once scheduled
  OperationDAG dag{*this};

  virtual void debug_print(std::FILE* file, int indent) const;
  // Those of the function that the block belongs to.
  Function* function() const { return function_; }
  Program* program() const { return program_; }
  int32_t target() const;
  const GraphOptionsInternal* options() const;

  // --- Editing. The index follows every edit. ---
  Tensor* add_tensor(std::unique_ptr<Tensor> tensor);             // an id of -1 becomes the next one
  std::unique_ptr<Tensor> release_tensor(Tensor* tensor);
  Tensor* adopt_tensor(Tensor* tensor);                           // from the parent
  Operation* add_operation(std::unique_ptr<Operation> op);
  Operation* add_operation_with_id(std::unique_ptr<Operation> op, int64_t id);
  template <std::derived_from<Operation> Op> Op* add(std::unique_ptr<Op> op) {
    return static_cast<Op*>(add_operation(std::move(op)));
  }
  // Bindings stay. Null when the operation is not here.
  std::unique_ptr<Operation> remove_operation(Operation* op);
  // Removes an operation for good; it stays allocated until the pass ends, since others may hold its address.
  void drop_operation(Operation* op);
  Operation* replace_operation(Operation* old, std::unique_ptr<Operation> op);   // takes over the id, drops the old one
  void take_over_output(Tensor* tensor, Operation* op, std::string_view output);
  // Both reach into nested blocks: everybody who reads `old` reads `with` instead, and for `replace_tensor` also who
  // writes it, and where wanted it changes places in the subgraphs' outputs.
  void replace_uses(const Tensor* old, Tensor* with);
  void replace_tensor(Tensor* old, Tensor* with, bool update_outputs);
  void move_operations(const OperationSet& ops);                  // from the parent into this block
  void adopt_block(Subgraph* block);                              // from wherever it is nested now
  void remove_child(Subgraph* child);
  // Frees all operations, tensors and nested blocks. What others own, as a function's arguments, must not be asked for
  // its operations any more.
  void clear();

  // --- Questions ---
  bool owns(const Operation* op) const { return op->owner == this && op->slot_ != Operation::nowhere; }
  bool owns(const Tensor* tensor) const;           // function arguments belong to the program
  size_t operation_count() const { return owned_.size(); }
  const OperationList& producers_of(const Tensor* tensor) const { return dag.producers_of(tensor); }
  const OperationList& users_of(const Tensor* tensor) const { return dag.users_of(tensor); }
  // Whether the tensor is a result, or belongs to the blocks around this one.
  bool hands_on(const Tensor* tensor) const;
  // Whether only operations of this block know the tensor, and it is no result: a rewrite may drop or change it.
  bool keeps_to_itself(const Tensor* tensor) const;
  Operation* sole_producer_of(const Tensor* tensor) const;        // in this block; null for none or several
  Operation* unique_producer_of(const Tensor* tensor) const;      // in this block and those around it
  std::vector<Operation*> bound_by(const Tensor* tensor) const;   // everybody here and in nested blocks
  std::vector<Tensor*> tensors_by_id() const;
  size_t total_tensor_count() const;
  bool has_dynamic_shapes() const;
  TensorSet captured_tensors(bool include_constants) const;
  // What scheduled operations use, here and in nested blocks.
  struct Contents {
    std::vector<Tensor*> constants;                // in the order of their first use
    std::vector<Tensor*> others;                   // that have or share other memory, by id; no views
    uint64_t max_scratch = 0;
    bool has_dynamic_shapes = false;
  };
  Contents contents() const;
  TargetUnit target_unit_of(const Operation* op) const;

  // Calls f on every operation in dependency order; the first nonzero answer ends the walk. Operations that f
  // removes are not visited again.
  template <class F> int visit_operations(F&& f) const {
    const OperationDAG::Order order = dag.dependency_order();
    for (Operation* op : FetchedAhead(order))
      if (owns(op))
        if (const int result = f(op)) return result;
    return 0;
  }
  // Every operation, dead ones too, in no particular order.
  std::vector<Operation*> all_operations() const;

  // The one road of compile messages.
  void report_message(uint32_t level, const std::string& location, const std::string& text, uint64_t qef_op_id) const;

 protected:
  Subgraph(Function* self, Program* program);      // a function's top level

  // The sections after a listing's head; blocks that no operation runs follow at level 0.
  void print_contents(std::FILE* file, int indent) const;

 private:
  friend class OperationDAG;
  bool is_inside(const Subgraph* block) const;
  template <class F> void for_each_block_binding(const Tensor* tensor, F&& f) const;

  Program* program_;
  Function* function_;
  std::vector<std::unique_ptr<Operation>> owned_;  // an operation knows its place
};

// Both call f on a subgraph and all that is nested in it, in `children` order. No recursion: blocks may nest deeply.
// Nested blocks first; f answers whether to go on.
template <class Root, class F> void post_order(Root& root, F&& f) {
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
// The subgraph itself first; f answers whether to enter the blocks nested in it.
template <class Root, class F> void pre_order(Root& root, F&& f) {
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
  std::optional<TensorSet> counts;                 // results that half precision keeps exact; known once it is settled
  uint64_t persistent_size = 0;                    // from the persistent-memory layout
  std::map<uint64_t, std::string> op_messages;     // validation mode: by the model's operation id

  void debug_print(std::FILE* file, int indent) const override;

  void add_input(Tensor* tensor);                  // ownership stays
  int add_output(Tensor* tensor);                  // 0; -1 after a message for a repeated output
  bool has_unbounded_dynamic_input() const;
  bool plans_when_shapes_are_known = false;      // `has_unbounded_dynamic_input`, kept for when the tensors are gone
};

class Program {
 public:
  explicit Program(const GraphOptionsInternal* options);
  ~Program();
  Program(const Program&) = delete;

  int parse_status = 0;
  std::vector<std::string> function_names;
  bool validation_mode = false;
  uint64_t validated_op_id = ~uint64_t{0};         // the model's operation that is read now: what it becomes has its id
  int32_t next_subgraph_id = 0;
  int64_t next_tensor_id = 0, next_operation_id = 0;
  std::optional<int64_t> room_for_folding;         // bytes; known when the first constant is folded
  std::vector<std::unique_ptr<Function>> functions;
  std::vector<std::unique_ptr<Tensor>> output_tensors;   // arguments of all functions, inputs too
  int32_t target;

  const GraphOptionsInternal* options() const { return options_; }
  Function* find_function(std::string_view name) const;
  size_t total_tensor_count() const;

  // Keeps a removed operation allocated until the running pass has ended.
  void retire(std::unique_ptr<Operation> op) { if (op) retired_.push_back(std::move(op)); }
  void free_retired() { retired_.clear(); }

  // The written graph and separate weights: owned here until the compilation has succeeded.
  std::unique_ptr<IR::OutputImage> image, weights;

 private:
  friend class Subgraph;
  const GraphOptionsInternal* options_;
  std::vector<Subgraph*> blocks_;                  // by id; null once gone
  uint32_t marks_ = 0;                             // given to collections of tensors
  std::vector<std::unique_ptr<Operation>> retired_;
};

inline int32_t Subgraph::target() const { return program_->target; }
inline const GraphOptionsInternal* Subgraph::options() const {
  return function_->options_override ? function_->options_override.get() : program_->options();
}

}  // namespace velt::graph_compiler
