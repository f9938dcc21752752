// From a parsed model program to the compiler's graph.
#pragma once

#include "graph/compiler/subgraph.h"
#include "qef/opset.h"

#include <velt/qef/program.h>

namespace velt::graph_compiler {

// Reads the named function and those it calls, or with an empty name every function. Null after messages. The
// model's values must outlive the result: keep `program.GetStorage()`.
std::unique_ptr<Program> parse_program(const QEF::IRProgram& program, const GraphOptionsInternal& options,
                                       const std::string& function_name);

// Reads one function into `program`: 0, or nonzero after messages. In validation mode, operations that cannot be
// read don't end the reading: their messages are filed in the function's `op_messages`.
int parse_function(Program& program, const QEF::QEFContext& context, const QEF::IRFunction& function);

}  // namespace velt::graph_compiler
