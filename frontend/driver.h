// Compiles a program: reads it, runs the passes, and returns the serialized graph.
#pragma once

#include "graph/compiler/subgraph.h"

#include <velt/qef/program.h>

#include <variant>

namespace velt::graph_compiler {

// The program to compile: owned by the caller, or freed as soon as it was read.
using program_holder = std::variant<const QEF::IRProgram*, std::unique_ptr<QEF::IRProgram>>;

// Compiles one function and the functions that it calls, or all functions if the name is null or empty. Returns a
// program whose graph is written, but only becomes valid by `IR::commit_outputs`. Returns null after reporting errors.
std::unique_ptr<Program> compile_graph_program(program_holder program, const char* function_name,
                                               const GraphOptionsInternal& options);

// Returns the serialized graph, which the caller owns and releases by `free`, or by `munmap` if the options name an
// output file. Returns {null, 0} after reporting errors.
velt_graph_t compile_graph_buffer(program_holder program, const char* function_name,
                                  const GraphOptionsInternal& options);

// Compiles a program again to get the weights of an existing graph. It is an error if the result is a different graph.
// The caller releases the weights by `munmap`. If the options name a weights file, replaces it and returns {null, 0}.
// Also returns {null, 0} after reporting errors.
velt_graph_t repack_weights_compile(program_holder program, const char* function_name,
                                    const GraphOptionsInternal& options, velt_graph_t existing_graph);

}  // namespace velt::graph_compiler
