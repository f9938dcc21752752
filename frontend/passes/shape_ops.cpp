// Replaces `shape` operations whose operand is a computed tensor. The shape of a result can be deduced from the shapes
// of the producer's operands, so the result itself needn't be computed. This is repeated for these operands, until only
// `shape` operations of function inputs remain.
#include "frontend/passes/passes.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/traversal.h"
#include "ops/data_movement/shape_op.h"

namespace velt::graph_compiler {
namespace {

class shape_operation_replacer {
 public:
  explicit shape_operation_replacer(Subgraph& block) : block_(block) {}

  // Replaces operations that read the shape of a computed tensor by operations that deduce this shape from function
  // inputs. The replacement adds new `shape` operations for other tensors, which are then replaced, too. Returns
  // whether the block changed.
  bool replace_shape_operations() {
    std::vector<Operation*> existing_operations;
    for_each_operation_in_block(block_, [&](Operation& op) {
      if (!dynamic_cast<op::shape*>(&op)) return;
      existing_operations.push_back(&op);
      shape_operations_[op.input("input")] = &op;
    });
    bool changed = false;
    for (Operation* first : existing_operations) {
      worklist_.push_back(first);
      while (!worklist_.empty()) {
        Operation* shape_operation = worklist_.back();
        worklist_.pop_back();
        const bool was_replaced = !block_.owns(shape_operation);
        if (!was_replaced) changed |= try_replace_shape_operation(shape_operation);
      }
    }
    return changed;
  }

 private:
  // Replaces an operation that reads the shape of a tensor, so that this tensor needn't be computed for it. The new
  // operation computes the shape from the shapes of the operands from which the tensor is computed. Adds `shape`
  // operations for these operands, and appends them to `worklist_`, so that they are replaced, too. Returns false if
  // this isn't possible.
  bool try_replace_shape_operation(Operation* shape_operation) {
    Tensor* tensor = shape_operation->input("input");
    const bool is_computed = !storage_root(tensor)->is_function_input && !tensor->is_constant() && !tensor->is_view();
    if (!is_computed || !tensor->has_dynamic_shape()) return false;
    const Operation* producer = block_.find_sole_producer(tensor);
    if (!producer) return false;
    Operation::ShapeDeduction deduction = producer->make_shape_deduce_op();
    if (!deduction.op) return false;

    // Maps inputs of the producer to inputs of the new operation.
    for (const auto& [operand_name, input_name] : deduction.inputs) {
      Operation* operand_shape = get_or_add_shape_operation(producer->input(operand_name));
      deduction.op->set_input(input_name, operand_shape->outputs().begin()->second);
      if (dynamic_cast<op::shape*>(operand_shape)) worklist_.push_back(operand_shape);
    }
    deduction.op->set_output("output", shape_operation->output("output"));
    shape_operations_[tensor] = block_.replace_operation(shape_operation, std::move(deduction.op));
    return true;
  }

  // Returns the operation that computes the shape of a tensor. Adds a `shape` operation if there is none.
  Operation* get_or_add_shape_operation(Tensor* tensor) {
    Operation*& shape_operation = shape_operations_[tensor];
    if (!shape_operation) shape_operation = add_shape_operation(tensor);
    return shape_operation;
  }
  Operation* add_shape_operation(Tensor* tensor) {
    auto sizes = std::make_unique<Tensor>("shape_of_" + tensor->name());
    sizes->qef_name = sizes->name();
    sizes->data_type = VELTDataTypeInt32;
    sizes->set_shape({int64_t(tensor->rank())});
    auto shape = make_internal_op<op::shape>("shape");
    shape->set_input("input", tensor);
    shape->set_output("output", block_.add_tensor(std::move(sizes)));
    return block_.add_operation(std::move(shape));
  }

  Subgraph& block_;
  arena_map<const Tensor*, Operation*> shape_operations_;  // the operation that computes the shape of each tensor
  std::vector<Operation*> worklist_;                       // `shape` operations that may be replaced
};

}  // namespace

int shape_op_replacement_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions)
    for (Subgraph* block : nested_blocks_first(*function))
      if (shape_operation_replacer(*block).replace_shape_operations()) changed = 1;
  return changed;
}

}  // namespace velt::graph_compiler
