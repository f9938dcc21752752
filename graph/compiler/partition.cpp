#include "graph/compiler/passes.h"

namespace velt::graph_compiler {

int dynamic_shape_subgraph_partition_pass(Program&) { return 0; }
int handle_dynamic_while_loops(Program&) { return 0; }

}  // namespace velt::graph_compiler
