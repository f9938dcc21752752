// Replaces `shape` operations whose operand is a computed tensor. The shape of a result can be deduced from the shapes
// of the producer's operands, so the result itself needn't be computed. This is repeated for these operands, until only
// `shape` operations of function inputs remain.
#include "frontend/passes/passes.h"
#include "ops/data_movement/shape_op.h"


namespace velt::graph_compiler {
namespace {

class shape_operation_replacer {
 public:
  explicit shape_operation_replacer(Subgraph& block) : block_(block) {}

  bool replace_shape_operations() {
    std::vector<Operation*> shapes;
    block_.visit_operations([&](Operation* op) {
      if (dynamic_cast<op::shape*>(op)) shapes.push_back(op), shape_operations_[op->input("input")] = op;
      return 0;
    });
    bool changed = false;
    for (Operation* first : shapes)
      for (worklist_.push_back(first); !worklist_.empty();) {
        Operation* current_operation = worklist_.back();
        worklist_.pop_back();
        if (block_.owns(current_operation)) changed |= replace_shape_operation(current_operation);
      }
    return changed;
  }

 private:
  bool replace_shape_operation(Operation* shape_operation) {
    Tensor* tensor = shape_operation->input("input");
    if (!tensor->has_dynamic_shape() || storage_root(tensor)->is_function_input || tensor->is_constant() ||
        tensor->is_view())
      return false;
    const Operation* producer = block_.find_sole_producer(tensor);
    if (!producer) return false;
    Operation::ShapeDeduction deduction = producer->make_shape_deduce_op();
    if (!deduction.op) return false;

    for (const auto& [operand, name] : deduction.inputs) {
      Operation* operand_shape = get_or_add_shape_operation(producer->input(operand));
      deduction.op->set_input(name, operand_shape->outputs().begin()->second);
      if (dynamic_cast<op::shape*>(operand_shape)) worklist_.push_back(operand_shape);
    }
    deduction.op->set_output("output", shape_operation->output("output"));
    shape_operations_[tensor] = block_.replace_operation(shape_operation, std::move(deduction.op));
    return true;
  }

  // Returns the operation that computes the shape of a tensor. Adds a `shape` operation if there is none.
  Operation* get_or_add_shape_operation(Tensor* tensor) {
    Operation*& operation = shape_operations_[tensor];
    if (operation) return operation;
    auto sizes = std::make_unique<Tensor>("shape_of_" + tensor->name());
    sizes->qef_name = sizes->name();
    sizes->data_type = VELTDataTypeInt32;
    sizes->set_shape({int64_t(tensor->rank())});
    auto shape = std::make_unique<op::shape>();
    shape->kind = "shape";
    shape->type = "internal.shape";
    shape->set_input("input", tensor);
    shape->set_output("output", block_.add_tensor(std::move(sizes)));
    return operation = block_.add_operation(std::move(shape));
  }

  Subgraph& block_;
  arena_map<const Tensor*, Operation*> shape_operations_;
  std::vector<Operation*> worklist_;
};

}  // namespace

int shape_op_replacement_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions)
    visit_subgraphs_post_order(*function, [&](Subgraph& block) {
      changed |= shape_operation_replacer(block).replace_shape_operations();
      return true;
    });
  return changed;
}

}  // namespace velt::graph_compiler
