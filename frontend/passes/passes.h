// The compiler passes, one in each file. A pass returns a positive number if it changed the program, and 0 if it
// didn't. It returns a negative number after reporting an error that ends the compilation.
#pragma once

#include "graph/compiler/subgraph.h"

#include <functional>
#include <string>
#include <vector>

namespace velt::graph_compiler {

// Passed to `Subgraph::report_message` for messages that don't belong to a single operation of the model.
inline constexpr uint64_t no_model_operation = IR::none;

struct compiler_pass {
  std::function<int(Program&)> run;
  std::string name;
};

// Returns all passes in the order of execution. The last ones write the serialized graph to `Program::graph_output`.
std::vector<compiler_pass> compiler_passes();

// Runs the passes in order. Returns false if one fails. If `trace_id` isn't 0, each pass is recorded as a trace
// interval with this id.
bool run_passes(Program& program, const std::vector<compiler_pass>& passes, uint64_t trace_id = 0);

// Returns a pass that repeats the given passes, in turn, until none of them changes anything, or one fails.
compiler_pass repeat_until_no_change(std::vector<compiler_pass> passes);

int validate_graph_pass(Program& program);
int streaming_detection_pass(Program& program);
int local_opt_pass(Program& program);
int dead_code_elimination_pass(Program& program);
int constexpr_opt_pass(Program& program);
int fusion_opt_pass(Program& program);
int shape_op_replacement_pass(Program& program);
int slice_slide_pass(Program& program);
int aliasing_opt_pass(Program& program);
int reorder_for_io_overwrites(Program& program);
int dynamic_shape_subgraph_partition_pass(Program& program);
int handle_dynamic_while_loops(Program& program);
int scheduler_pass(Program& program);
int persistent_memory_layout_pass(Program& program);
int generate_ir_pass(Program& program);
int workspace_layout_pass(Program& program);

// Passes for a single function or block, including nested blocks. They return the same values as passes, except that
// `validate` and `detect_streaming` return a nonzero value if an operation reports an error. Without `stop_at_first`,
// `validate` continues after the first error.
int validate(Subgraph& root, bool stop_at_first);
int detect_streaming(Subgraph& root);
int dead_code_elimination(Subgraph& root);
int normalize(Function& function);
int transform_precision(Function& function);

// Decides where compressed weights are decompressed. Called by the partition pass.
void schedule_weight_decompression(Program& program);

// Transposes the weights of matrix products with many rows from [N, K] to [K, N], unless another operation of the
// program reads the same data as it is: the graph would have to store both versions.
void transpose_weights_for_many_rows(Program& program);

}  // namespace velt::graph_compiler
