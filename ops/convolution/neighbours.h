// Operations that take over a part of another one's work.
#pragma once

#include "graph/compiler/rewrite.h"

namespace velt::graph_compiler::op {

// Adds them one by one: an operation of the given kind that reads `from`, and its result, which is answered.
class Neighbours {
 public:
  explicit Neighbours(Operation& of) : of_(of) {}

  template <class Op> Tensor* add(const char* kind, Tensor* from, size_list shape, std::string name, auto&& set_up) {
    auto made = std::make_unique<Op>();
    made->kind = kind;
    made->type = std::string("internal.") + kind;
    made->location = of_.location;
    Tensor* result = add_clone(*of_.owner, *from, std::move(name));
    result->set_shape(std::move(shape));
    made->set_input("input", from);
    made->set_output("output", result);
    set_up(*made);
    of_.owner->add_operation(std::move(made));
    return result;
  }

 private:
  Operation& of_;
};

}  // namespace velt::graph_compiler::op
