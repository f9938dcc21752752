// The shape of a result follows from the shapes of the operands: asking for it should not need the result itself.
// Shape operations move backwards through the graph, as companions of the operations they pass, until they stand
// at function inputs.
#include "frontend/passes/passes.h"
#include "ops/data_movement/shape_op.h"


namespace velt::graph_compiler {
namespace {

class shape_replacement {
 public:
  explicit shape_replacement(Subgraph& block) : block_(block) {}

  bool run() {
    std::vector<Operation*> shapes;
    block_.visit_operations([&](Operation* op) {
      if (dynamic_cast<op::shape*>(op)) shapes.push_back(op), shape_of_[op->input("input")] = op;
      return 0;
    });
    bool changed = false;
    for (Operation* first : shapes)
      for (stack_.push_back(first); !stack_.empty();) {
        Operation* next = stack_.back();
        stack_.pop_back();
        if (block_.owns(next)) changed |= replace(next);
      }
    return changed;
  }

 private:
  bool replace(Operation* shape) {
    Tensor* measured = shape->input("input");
    if (!measured->has_dynamic_shape() || storage_root(measured)->is_function_input || measured->is_constant() ||
        measured->is_view())
      return false;
    const Operation* producer = block_.sole_producer_of(measured);
    if (!producer) return false;
    Operation::ShapeCompanion companion = producer->make_shape_deduce_op();
    if (!companion.op) return false;

    for (const auto& [operand, name] : companion.inputs) {
      Operation* operand_shape = shape_operation(producer->input(operand));
      companion.op->set_input(name, operand_shape->outputs().begin()->second);
      if (dynamic_cast<op::shape*>(operand_shape)) stack_.push_back(operand_shape);
    }
    companion.op->set_output("output", shape->output("output"));
    shape_of_[measured] = block_.replace_operation(shape, std::move(companion.op));
    return true;
  }

  // What gives the shape of a tensor: made when nobody has asked for it yet.
  Operation* shape_operation(Tensor* measured) {
    Operation*& known = shape_of_[measured];
    if (known) return known;
    auto sizes = std::make_unique<Tensor>("shape_of_" + measured->name());
    sizes->qef_name = sizes->name();
    sizes->data_type = VELTDataTypeInt32;
    sizes->set_shape({int64_t(measured->rank())});
    auto shape = std::make_unique<op::shape>();
    shape->kind = "shape";
    shape->type = "internal.shape";
    shape->set_input("input", measured);
    shape->set_output("output", block_.add_tensor(std::move(sizes)));
    return known = block_.add_operation(std::move(shape));
  }

  Subgraph& block_;
  arena_map<const Tensor*, Operation*> shape_of_;
  std::vector<Operation*> stack_;
};

}  // namespace

int shape_op_replacement_pass(Program& program) {
  int changed = 0;
  for (const auto& function : program.functions)
    post_order(*function, [&](Subgraph& block) {
      changed |= shape_replacement(block).run();
      return true;
    });
  return changed;
}

}  // namespace velt::graph_compiler
