// The passes, one file each. All take the program, and answer a negative number when the compilation has to end
// (after a message), 0 when nothing changed, and a positive number otherwise.
#pragma once

#include "graph/compiler/subgraph.h"

#include <functional>
#include <string>
#include <vector>

namespace velt::graph_compiler {

struct compiler_pass {
  std::function<int(Program&)> pass;
  std::string name;
};

// All passes in their order; the last ones write the serialized graph into the program's image.
std::vector<compiler_pass> compiler_passes();

// Runs passes until one fails: false. With `mark_id`, each is an interval among the trace marks.
bool run_passes(Program& program, const std::vector<compiler_pass>& passes, uint64_t mark_id = 0);

// One pass that sweeps over the list until a sweep changes nothing, or a pass fails.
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

// Steps of one function or block, nested blocks included. They answer like passes; the first two answer nonzero when an
// operation refuses, and `validate` goes on to the others unless it is to stop.
int validate(Subgraph& root, bool stop_at_first);
int detect_streaming(Subgraph& root);
int dead_code_elimination(Subgraph& root);
int normalize(Function& function);
int transform_precision(Function& function);

// A step of the partition.
void place_restored_weights(Program& program);

}  // namespace velt::graph_compiler
