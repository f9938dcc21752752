// Converts a parsed model to the intermediate representation of the compiler.
#pragma once

#include "graph/compiler/subgraph.h"
#include "qef/opset.h"

#include <velt/qef/program.h>

namespace velt::graph_compiler {

// Converts a function and all functions that it calls, or every function of the model if the name is empty. Returns
// null after reporting errors. Constants aren't copied: they share the ownership of the model's data, so `qef_program`
// may be freed before the result.
std::unique_ptr<Program> parse_program(const QEF::IRProgram& qef_program, const GraphOptionsInternal& options,
                                       const std::string& function_name);

// Converts one function and adds it to `program`. Returns 0, or a nonzero value after reporting errors. In validation
// mode, placeholders replace operations that can't be read, and their errors are stored in the function's
// `op_messages`.
int parse_function(Program& program, const QEF::QEFContext& context, const QEF::IRFunction& qef_function);

}  // namespace velt::graph_compiler
