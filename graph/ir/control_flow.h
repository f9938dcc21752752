// Parameter records of the operations that run subgraphs or call functions. Their op classes write them; the memory
// planner, the shape routines and the executors read them.
#pragma once

#include <cstddef>
#include <cstdint>

namespace velt {

enum : uint32_t {
  KERNEL_SUBGRAPH_IN_ORDER = 0x1b00,
  KERNEL_SUBGRAPH_COND = 0x1b10,
  KERNEL_SUBGRAPH_WHILE = 0x1b20,
  KERNEL_SUBGRAPH_DYNAMIC_PLANNING = 0x1b80,
  KERNEL_CALL = 0x1b90,
  KERNEL_SUBGRAPH_OUTPUTS_SINK = 0x1ba0
};

// Subgraphs are given by their index in the graph.

struct subgraph_params { uint32_t subgraph; };     // to run in order, or to plan before that
static_assert(sizeof(subgraph_params) == 4);

// Outputs: the results, then the workspace that both branches share. Inputs: the predicate, then the captured tensors.
struct cond_params { uint32_t then_branch, else_branch; };
static_assert(sizeof(cond_params) == 8);

// Outputs: n loop variables, which both blocks read; n results of the body; the flag that the condition writes; the
// workspace of both blocks; if the shape of a variable changes, scratch memory for the planner.
// Inputs: the n initial values of the variables, then the tensors that the blocks capture.
struct while_params {
  static constexpr uint32_t none = ~0u;
  uint32_t variable_count;
  uint32_t cond_block, body_block;
  uint32_t own_subgraph;                           // contains the workspace if shapes change; `none` if they don't
  uint8_t single_thread, padding[3];

  uint32_t variable_index(uint32_t i) const { return i; }      // indices of operands
  uint32_t body_result_index(uint32_t i) const { return variable_count + i; }
  uint32_t flag_index() const { return 2 * variable_count; }
  uint32_t workspace_index() const { return 2 * variable_count + 1; }
};
static_assert(sizeof(while_params) == 20);

// The name of the called function follows the record, with a NUL.
struct call_params {
  uint64_t name_length;
  const char* name() const { return reinterpret_cast<const char*>(this + 1); }
};
static_assert(sizeof(call_params) == 8);

}  // namespace velt
