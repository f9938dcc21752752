#include "frontend/passes/passes.h"
#include "platform/log.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

// A step that every function takes: the first negative result, else the largest.
template <class Step> compiler_pass largest_of_functions(std::string name, Step step) {
  return {[step](Program& program) {
            int largest = 0;
            for (const auto& function : program.functions) {
              const int result = std::invoke(step, *function);
              if (result < 0) return result;
              largest = std::max(largest, result);
            }
            return largest;
          },
          std::move(name)};
}

// A step that answers 0 for success: the first other result, else 1.
template <class Step> compiler_pass every_function(std::string name, Step step) {
  return {[step](Program& program) {
            for (const auto& function : program.functions)
              if (const int result = std::invoke(step, *function)) return result;
            return 1;
          },
          std::move(name)};
}

// The same for the operations of one subgraph, in their order of execution and nested blocks first.
template <class Step> int every_operation(Subgraph& root, Step step) {
  int result = 0;
  post_order(root, [&](Subgraph& block) {
    for (Operation* op : block.operations)
      if ((result = std::invoke(step, *op, block.target_unit_of(op)))) return false;
    return true;
  });
  return result;
}

// Nobody outside says how the buffers between operations lie. Where their sizes are known, no run would, either. Called
// functions expect the strides that a run takes for the type that the elements have in the end.
int settle_types(Function& function) {
  const int result = transform_precision(function);
  post_order(function, [](Subgraph& block) {
    for (const auto& tensor : block.tensors)
      if (tensor->is_buffer() && tensor->has_dynamic_strides() && !tensor->has_dynamic_shape())
        static_cast<TensorBuffer&>(*tensor).settle_strides();
    return true;
  });
  return result;
}

int finalize_kernels(Subgraph& root) { return every_operation(root, &Operation::finalize_kernel); }
int repack_data(Subgraph& root) { return every_operation(root, &Operation::repack_data); }

}  // namespace

compiler_pass repeat_until_no_change(std::vector<compiler_pass> passes) {
  return {[passes = std::move(passes)](Program& program) {
            for (bool changed = true; changed;) {
              changed = false;
              for (const compiler_pass& entry : passes) {
                const int result = entry.pass(program);
                program.free_retired();
                if (result < 0) return result;
                changed |= result != 0;
              }
            }
            return 0;
          },
          "repeat_until_no_change"};
}

std::vector<compiler_pass> compiler_passes() {
  const compiler_pass clean_up{dead_code_elimination_pass, "dead_code_elimination"};
  return {
      largest_of_functions("normalize_graph_pass", normalize),
      largest_of_functions("transform_precision_pass", settle_types),
      {validate_graph_pass, "validate_graph_pass"},
      {streaming_detection_pass, "streaming_detection_pass"},
      repeat_until_no_change({
          repeat_until_no_change({{local_opt_pass, "local_opt_pass"}, clean_up}),
          {constexpr_opt_pass, "constexpr_opt_pass"},
          {fusion_opt_pass, "fusion_opt_pass"},
          {shape_op_replacement_pass, "shape_op_replacement_pass"},
          clean_up,
      }),
      {slice_slide_pass, "slice_slide_pass"},
      clean_up,
      {aliasing_opt_pass, "aliasing_opt_pass"},
      {reorder_for_io_overwrites, "reorder_for_io_overwrites"},
      {dynamic_shape_subgraph_partition_pass, "dynamic_shape_subgraph_partition_pass"},
      {handle_dynamic_while_loops, "handle_dynamic_while_loops"},
      {scheduler_pass, "scheduler_pass"},
      every_function("finalize_kernel_pass", finalize_kernels),
      every_function("repack_data_pass", repack_data),
      {persistent_memory_layout_pass, "persistent_memory_layout_pass"},
      {generate_ir_pass, "generate_ir_pass"},
      {workspace_layout_pass, "workspace_layout_pass"},
  };
}

bool run_passes(Program& program, const std::vector<compiler_pass>& passes, uint64_t mark_id) {
  for (size_t i = 0; i < passes.size(); ++i) {
    const std::string text = mark_id ? std::to_string(i) + ": " + passes[i].name : std::string();
    const platform::marked_interval interval(mark_id, "compiler_pass", text.c_str());
    const int result = passes[i].pass(program);
    program.free_retired();
    if (result < 0) return false;
  }
  return true;
}

}  // namespace velt::graph_compiler
