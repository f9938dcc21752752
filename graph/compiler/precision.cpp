#include "graph/compiler/passes.h"

namespace velt::graph_compiler {

int Subgraph::transform_precision() { return 0; }

}  // namespace velt::graph_compiler
