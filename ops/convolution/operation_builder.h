// How a rewrite adds operations that take over a part of another one's work.
#pragma once

#include "graph/compiler/rewrite.h"

namespace velt::graph_compiler::op {

class operation_builder {
 public:
  explicit operation_builder(Operation& of) : of_(of) {}

  // An operation that is complete but for its kind and its result, which is answered: a tensor like another one, in
  // another shape.
  Tensor* add(std::unique_ptr<Operation> made, const char* kind, const Tensor& like, size_list shape,
              std::string name) {
    made->kind = kind;
    if (made->type.empty()) made->type = std::string("internal.") + kind;
    made->location = of_.location;
    Tensor* const result = add_clone(*of_.owner, like, std::move(name));
    result->set_shape(std::move(shape));
    made->set_output("output", result);
    of_.owner->add_operation(std::move(made));
    return result;
  }

  // One that reads `from`.
  template <class Op> Tensor* add(const char* kind, Tensor* from, size_list shape, std::string name, auto&& set_up) {
    auto made = std::make_unique<Op>();
    made->set_input("input", from);
    set_up(*made);
    return add(std::move(made), kind, *from, std::move(shape), std::move(name));
  }

  // A part of a tensor. Ends of 0 and less count from the end of their dimension.
  struct taken { int64_t begin = 0, end = 0, step = 1; };
  Tensor* add_part(Tensor* from, std::span<const taken> dimensions, std::string name);

 private:
  Operation& of_;
};

}  // namespace velt::graph_compiler::op
