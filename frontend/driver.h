// The compile driver: reads a program, runs the passes, and hands out the written graph.
#pragma once

#include "graph/compiler/subgraph.h"

#include <velt/qef/program.h>

#include <variant>

namespace velt::graph_compiler {

// The program to compile: the caller's, or one that is given up as soon as it has been read.
using program_holder = std::variant<const QEF::IRProgram*, std::unique_ptr<QEF::IRProgram>>;

// A compiled program with its graph written but not complete yet (`IR::commit_outputs`). Null after messages. A
// function name that is null or empty means every function.
std::unique_ptr<Program> compile_graph_program(program_holder program, const char* function_name,
                                               const GraphOptionsInternal& options);

// The serialized graph, which belongs to the caller: `free` releases it, or `munmap` when the options name an output
// file. {null, 0} after messages.
velt_graph_t compile_graph_buffer(program_holder program, const char* function_name,
                                  const GraphOptionsInternal& options);

// The weights of an existing graph, made anew from its program; `munmap` releases them. They are refused when the
// program does not give the same graph again. {null, 0} after messages, and when the options name a weights file,
// which is replaced then.
velt_graph_t repack_weights_compile(program_holder program, const char* function_name,
                                    const GraphOptionsInternal& options, velt_graph_t existing);

}  // namespace velt::graph_compiler
