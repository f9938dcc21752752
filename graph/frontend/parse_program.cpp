#include "graph/frontend/parse_program.h"

namespace velt::graph_compiler {

// Written together with the readers of the model's operations; until then no program can be read.
std::unique_ptr<Program> parse_program(const QEF::IRProgram&, const GraphOptionsInternal&, const std::string&) { return nullptr; }
int parse_function(Program&, const QEF::IRFunction&) { return -1; }

}  // namespace velt::graph_compiler
