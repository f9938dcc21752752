// What `Operation::alias_kind` answers: how the operands of an operation may share memory.
#pragma once

namespace velt::graph_compiler {

enum alias_direction : int {
  no_sharing,
  into_output,     // inputs lie in the output
  both_ways,
  view_of_input    // the output lies in its input
};

}  // namespace velt::graph_compiler
