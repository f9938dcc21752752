#include "graph/compiler/passes.h"

namespace velt::graph_compiler {

// Written together with the serialized graph's compile interface; until then no compilation succeeds.
int generate_ir_pass(Program&) { return -1; }

}  // namespace velt::graph_compiler
