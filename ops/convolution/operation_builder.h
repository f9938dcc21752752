// Builds the operations that replace an existing operation of the graph, or a part of such an operation.
#pragma once

#include "graph/compiler/rewrite.h"

namespace velt::graph_compiler::op {

class operation_builder {
 public:
  explicit operation_builder(Operation& original) : original_(original) {}

  // Adds `op` to the graph, with an output tensor that has this shape and name, and all other properties of
  // `prototype`. Returns the output.
  Tensor* add(std::unique_ptr<Operation> op, const char* kind, const Tensor& prototype, size_list shape,
              std::string name) {
    op->kind = kind;
    if (op->type.empty()) op->type = std::string("internal.") + kind;
    op->location = original_.location;
    Tensor* const output = add_tensor_like(*original_.owner, prototype, std::move(name));
    output->set_shape(std::move(shape));
    op->set_output("output", output);
    original_.owner->add_operation(std::move(op));
    return output;
  }

  // Adds an operation of type Op with the input `in`. `configure(op)` sets the operation's other members.
  template <class Op> Tensor* add(const char* kind, Tensor* in, size_list shape, std::string name, auto&& configure) {
    auto op = std::make_unique<Op>();
    op->set_input("input", in);
    configure(*op);
    return add(std::move(op), kind, *in, std::move(shape), std::move(name));
  }

  // The elements of a dimension from `begin` to `end`, exclusive. An end of 0 or less counts from the end of the
  // dimension.
  struct slice_range { int64_t begin = 0, end = 0, step = 1; };
  Tensor* add_slice(Tensor* in, std::span<const slice_range> dimensions, std::string name);

 private:
  Operation& original_;
};

}  // namespace velt::graph_compiler::op
