// Compiles a program: parses it, runs the compiler passes, and returns the serialized graph.
#pragma once

#include "graph/compiler/subgraph.h"

#include <velt/qef/program.h>

#include <memory>
#include <variant>

namespace velt::graph_compiler {

// The model to compile. It is either owned by the caller, or passed to the compiler, which frees it after parsing.
using program_holder = std::variant<const QEF::IRProgram*, std::unique_ptr<QEF::IRProgram>>;
inline const QEF::IRProgram* get_program(const program_holder& holder) {
  return std::visit([](const auto& pointer) -> const QEF::IRProgram* { return std::to_address(pointer); }, holder);
}

// Compiles one function and the functions that it calls, or all functions if the name is null or empty. The returned
// program contains the serialized graph, which becomes valid when `IR::commit_outputs` is called. Returns null after
// reporting errors.
std::unique_ptr<Program> compile_graph_program(program_holder program, const char* function_name,
                                               const GraphOptionsInternal& options);

// Returns the serialized graph. The caller must release it with `free`, or with `munmap` if the options name an output
// file. Returns {null, 0} after reporting errors.
velt_graph_t compile_graph_buffer(program_holder program, const char* function_name,
                                  const GraphOptionsInternal& options);

// Compiles a program again and returns only its weights, packed for an existing graph. Reports an error if the program
// compiles to a different graph. The caller must release the weights with `munmap`. If the options name a weights file,
// writes the weights to this file and returns {null, 0}. Also returns {null, 0} after reporting errors.
velt_graph_t repack_weights_compile(program_holder program, const char* function_name,
                                    const GraphOptionsInternal& options, velt_graph_t existing_graph);

}  // namespace velt::graph_compiler
