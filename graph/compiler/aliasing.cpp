/*
 * Defines a pass that leaves the program untouched and returns 0.
 */
#include "graph/compiler/passes.h"

namespace velt::graph_compiler {

int aliasing_opt_pass(Program&) { return 0; }

}  // namespace velt::graph_compiler
