// Shapes that depend on computed values. Such a function cannot be planned in one piece: it becomes a chain of parts,
// each nested in the one before it, run by an operation of its own and planned right before that. What shape deduction
// can compute by itself needs no new part.
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
#include "ops/control/control_op.h"
#include "ops/data_movement/alias_ops.h"
#include "ops/data_movement/shape_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

constexpr int64_t small_value = 64;        // bytes that shape deduction keeps at most for one tensor

const op::while_loop* dynamic_loop(const Operation* op) {
  const auto* loop = dynamic_cast<const op::while_loop*>(op);
  return loop && loop->has_dynamic_loop_vars() ? loop : nullptr;
}
// Whether the sizes of a tensor are known only once the operation that makes it has run.
bool has_found_sizes(const Subgraph& block, const Tensor* tensor) {
  return tensor->has_dynamic_shape() && std::ranges::any_of(block.producers_of(tensor), [](const Operation* op) {
    const auto* call = dynamic_cast<const op::call*>(op);
    return call ? call->finds_sizes : dynamic_loop(op) != nullptr;
  });
}

// Everything that has to be there before an operation runs, constants aside.
template <class F> bool all_needed(const Operation& op, F&& f) {
  const auto holds = [&](Tensor* tensor) { return tensor->is_constant() || f(tensor); };
  return std::ranges::all_of(op.inputs(), [&](const auto& entry) { return holds(entry.second); }) &&
         std::ranges::all_of(op.order_after(), holds);
}

std::unique_ptr<Operation> named(std::unique_ptr<Operation> op, const char* kind) {
  op->kind = kind;
  op->type = std::string("internal.") + kind;
  op->location = "at undefined location";
  return op;
}

// The operation that plans a part. It comes behind all that the part reads: a size that shape deduction computes may
// depend on a branch, and is an estimate until that has run.
void make_dynamic_plan(Subgraph& part, Tensor* plan) {
  auto op = named(std::make_unique<op::subgraph_dynamic_plan>(&part), "subgraph_dynamic_plan");
  op->set_output("output", plan);
  TensorSet values;                        // that its shapes depend on
  part.visit_operations([&](const Operation* user) { return values.merge(shape_inputs_if_dynamic(*user)), 0; });
  int values_count = 0, others_count = 0;
  for (Tensor* tensor : part.captured_tensors(false)) {
    if (values.contains(tensor)) op->set_input("data_input" + std::to_string(values_count++), tensor);
    else if (!part.outputs.contains(tensor)) op->set_input("shape_input" + std::to_string(others_count++), tensor);
  }
  part.parent->add_operation(std::move(op));
}

struct partition_result { int status; bool partitioned; };
using told_values = arena_set<const Tensor*>;
// `told`: inputs whose values are known whenever the block is planned. `moves` counts operations that went on to a
// further part: each part takes along all that is left.
partition_result partition_subgraph(Subgraph& block, const std::vector<Tensor*>& inputs, const told_values& told,
                                    uint64_t& moves);
constexpr uint64_t most_moves = 1 << 21;

class partition {
 public:
  partition(Subgraph& block, const std::vector<Tensor*>& inputs, const told_values& told, uint64_t& moves)
      : block_(block), part_(&block), told_(told), moves_(moves), state_{{inputs.begin(), inputs.end()}, {}, {}} {}

  partition_result run() {
    for (;;) {
      if (!choose_operations()) return {-1, result_.partitioned};
      if (deferred_.empty()) break;
      if (!part_->extra_scheduling_successors->empty())
        return refuse(
            "VELT does not support data-dependent dynamic graphs with extra scheduling dependencies. Are you trying "
            "to share input/output pointers?");
      // Even without an operation a part helps the next one, when values that it has seen are known there.
      if (deferred_.size() == part_->operation_count() && state_.known.size() == state_.available.size())
        return refuse("VELT cannot find an order in which the shapes of this function are known");
      if ((moves_ += deferred_.size()) > most_moves)
        return refuse("VELT does not support functions whose shapes become known in so many steps");
      begin_part();
    }
    if (plan_) make_dynamic_plan(*part_, plan_);
    return result_;
  }

 private:
  partition_result refuse(const char* text) const {
    part_->report_message(unsupported, "", text, ~uint64_t{0});
    return {-1, true};
  }

  // Decides what belongs to the current part; the rest is deferred. An operation that writes a tensor together with a
  // deferred one is deferred too, which may take away what others were accepted for: then all decide again.
  bool choose_operations() {
    deferred_.clear();
    const knowledge before = state_;
    do {
      state_ = before;
      shape_values_.clear();
      accepted_.clear();
      decide_again_ = false;
      std::vector<Operation*> loops;
      part_->visit_operations([&](Operation* op) {
        if (deferred_.contains(op)) return 0;
        // A loop whose variables change their shapes runs before everything else in its part. What stands before it may
        // still be deferred.
        if (dynamic_loop(op) && !accepted_.empty()) loops.push_back(op);
        else decide(op);
        return 0;
      });
      if (decide_again_) continue;
      for (Operation* loop : loops) defer(loop);
    } while (decide_again_);
    // Blocks are cut once, when it is settled where they run.
    const auto cut = [&](const Operation* op) { return accepted_.contains(op) && !partition_blocks(*op) ? -1 : 0; };
    if (part_->visit_operations(cut) < 0) return false;
    for (Tensor* tensor : shape_values_) {
      tensor->base()->in_shape_workspace = true;
      tensor->sd_available = state_.known.contains(tensor);
    }
    return true;
  }

  void decide(Operation* op) {
    const TensorSet shape_inputs = shape_inputs_if_dynamic(*op);
    if (!can_run_here(*op, shape_inputs)) return defer(op);
    accepted_.insert(op);
    const bool deducible = is_deducible(*op);
    for (const auto& [name, binding] : op->outputs()) {
      Tensor* output = binding;
      state_.available.insert(output);
      if (!deducible) continue;
      shape_values_.push_back(output);
      if (part_->producers_of(output).has(++state_.producers_seen[output])) state_.known.insert(output);
    }
    // Otherwise nobody knows the sizes before the block is planned.
    result_.partitioned |= !std::ranges::all_of(
        shape_inputs, [&](const Tensor* tensor) { return tensor->is_constant() || state_.known.contains(tensor); });
  }

  bool is_available(const Tensor* tensor) const {
    // A view that nobody produces is there as soon as its memory is.
    while (tensor->is_view() && !state_.available.contains(tensor) && part_->producers_of(tensor).empty())
      tensor = tensor->base();
    return state_.available.contains(tensor) || tensor->is_constant();
  }

  // Also in another shape. The memory of a view doesn't tell: the next value of a loop's variable may lie there, too.
  bool is_told(const Tensor* tensor) const {
    while (!told_.contains(tensor)) {
      const auto* shown = dynamic_cast<const op::alias_view_of*>(part_->sole_producer_of(tensor));
      if (!shown) return false;
      tensor = shown->input("input");
    }
    return true;
  }

  bool can_run_here(const Operation& op, const TensorSet& shape_inputs) const {
    const bool shapes_known = std::ranges::all_of(shape_inputs, [&](const Tensor* tensor) {
      return tensor->is_constant() || state_.known.contains(tensor) || is_told(tensor);
    });
    return shapes_known && all_needed(op, [&](const Tensor* tensor) {
      return is_available(tensor) && !has_found_sizes(*op.owner, tensor);
    });
  }

  // Results of a block belong to the operation around it: which block writes them is known in the run alone.
  bool belongs_here(const Tensor& tensor) const {
    const Subgraph* owner = tensor.owner;
    while (owner && owner != &block_) owner = owner->parent;
    return owner != nullptr;
  }

  // Whether shape deduction can compute the results: small values, from what it knows. It reads and writes no buffers.
  bool is_deducible(const Operation& op) const {
    const auto is_small = [&](const auto& entry) {
      const Tensor *output = entry.second, *base = output->base();
      return belongs_here(*base) && !output->has_dynamic_shape() && !base->has_dynamic_shape() &&
             base->data_size_in_bytes() <= small_value && !base->is_function_output &&
             !output->is_buffer() && !storage_root(output)->as_mutable();
    };
    return op.can_partition() && std::ranges::all_of(op.outputs(), is_small) &&
           (dynamic_cast<const op::shape*>(&op) ||
            all_needed(op, [&](Tensor* tensor) { return state_.known.contains(tensor); }));
  }

  // Blocks are planned along with what is around them; those of a loop whose variables change their shapes in each
  // round, when all that they are given has its value.
  bool partition_blocks(const Operation& op) {
    for (const Operation::Carried& carried : op.carried_tensors()) {
      std::vector<Tensor*> inputs;
      for (const auto& [name, tensor] : op.inputs()) inputs.push_back(tensor);
      inputs.insert(inputs.end(), carried.tensors.begin(), carried.tensors.end());
      told_values told;
      for (const Tensor* tensor : inputs)
        if (dynamic_loop(&op) || state_.known.contains(tensor) || is_told(tensor)) told.insert(tensor);
      const partition_result nested = partition_subgraph(*carried.subgraph, inputs, told, moves_);
      if (nested.status < 0) return false;
      result_.status |= nested.status;
      result_.partitioned |= nested.partitioned;
    }
    return true;
  }

  // Along with all that write the same memory, pieces of pieces included: it will be there only then.
  void defer(Operation* first) {
    std::vector<Operation*> open{first};
    while (!open.empty()) {
      Operation* op = open.back();
      open.pop_back();
      if (!deferred_.insert(op).second) continue;
      decide_again_ |= accepted_.contains(op);
      const auto add_writers = [&](const Tensor* tensor) {
        for (Operation* writer : part_->producers_of(tensor)) open.push_back(writer);
      };
      for (const auto& [name, output] : op->outputs()) add_writers(output);
      if (!dynamic_cast<op::alias_target_of*>(op)) continue;
      for (const auto& [name, input] : op->inputs()) add_writers(input);
    }
  }

  // Moves the deferred operations into a new part, run by an operation of the current one.
  void begin_part() {
    result_ = {1, true};
    state_.known = state_.available;

    Subgraph* next = part_->children.emplace_back(std::make_unique<Subgraph>(part_)).get();
    next->move_operations(deferred_);
    auto invocation = named(std::make_unique<op::subgraph_invocation>(next), "subgraph");
    int count = 0;
    for (Tensor* output : next->outputs) {
      invocation->set_output("output" + std::to_string(count++), output);
      output->dynamic_part_id = std::max(output->dynamic_part_id, uint32_t(next->id));
    }
    count = 0;
    for (Tensor* input : next->captured_tensors(false))
      if (!next->outputs.contains(input)) invocation->set_input("input" + std::to_string(count++), input);

    Tensor* plan =
        part_->add_tensor(std::make_unique<Tensor>("dynamic_subgraph_plan(" + std::to_string(part_->id) + ")"));
    invocation->set_input("plan", plan);
    part_->add_operation(std::move(invocation));
    // The current part is complete now, and with it what it reads from outside.
    if (part_ != &block_) make_dynamic_plan(*part_, plan_);
    plan_ = plan;
    part_ = next;
  }

  struct knowledge {
    arena_set<const Tensor*> available, known;             // computed; its value known when the part is planned
    arena_map<const Tensor*, size_t> producers_seen;       // of those that shape deduction computes
  };

  Subgraph& block_;
  Subgraph* part_;
  const told_values& told_;
  uint64_t& moves_;
  Tensor* plan_ = nullptr;                 // of the current part
  knowledge state_;
  OperationSet deferred_;
  arena_set<const Operation*> accepted_;
  bool decide_again_ = false;
  std::vector<Tensor*> shape_values_;      // that shape deduction computes
  partition_result result_{0, false};
};

partition_result partition_subgraph(Subgraph& block, const std::vector<Tensor*>& inputs, const told_values& told,
                                    uint64_t& moves) {
  return partition(block, inputs, told, moves).run();
}

// Functions in an order in which each stands behind those that it calls.
void add_in_order(const Program& program, Function& function, std::vector<Function*>& order) {
  if (std::ranges::count(order, &function)) return;
  pre_order(function, [&](const Subgraph& block) {
    block.visit_operations([&](const Operation* op) {
      if (const std::string* name = op->called_function()) add_in_order(program, *program.find_function(*name), order);
      return 0;
    });
    return true;
  });
  order.push_back(&function);
}

// Notes which calls answer with sizes that only the called function can tell.
void mark_calls(const Program& program, Function& function) {
  post_order(function, [&](Subgraph& block) {
    block.visit_operations([&](Operation* op) {
      if (auto* call = dynamic_cast<op::call*>(op))
        call->finds_sizes = program.find_function(call->function_name)->has_dynamic_partition;
      return 0;
    });
    return true;
  });
}

}  // namespace

int dynamic_shape_subgraph_partition_pass(Program& program) {
  int largest = 0;
  uint64_t moves = 0;
  std::vector<Function*> order;
  for (const auto& function : program.functions) add_in_order(program, *function, order);
  place_restored_weights(program);
  for (Function* function : order) {
    if (!function->has_dynamic_shapes()) continue;
    mark_calls(program, *function);
    const partition_result result = partition_subgraph(*function, function->inputs, {}, moves);
    function->has_dynamic_partition = result.partitioned;
    if (result.status < 0) return result.status;
    largest = std::max(largest, result.status);
  }
  return largest;
}

// A loop whose variables change their shapes has its blocks planned for every iteration, in memory of their own.
int handle_dynamic_while_loops(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions) {
    std::vector<op::while_loop*> loops;
    post_order(*function, [&](Subgraph& block) {
      if (block.children.empty()) return true;         // no loop without blocks
      block.visit_operations([&](Operation* op) {
        if (dynamic_loop(op)) loops.push_back(static_cast<op::while_loop*>(op));
        return 0;
      });
      return true;
    });
    for (op::while_loop* loop : loops) {
      Subgraph& block = *loop->owner;
      loop->own_subgraph = block.children.emplace_back(std::make_unique<Subgraph>(&block)).get();
      loop->own_subgraph->adopt_block(loop->cond_block);
      loop->own_subgraph->adopt_block(loop->body_block);
      changed = 1;
    }
  }
  return changed;
}

}  // namespace velt::graph_compiler
