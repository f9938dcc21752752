// Parameter records of the operations that execute subgraphs or call functions. The classes of these operations write
// the records. The memory planner, the shape functions and the executors read them.
#pragma once

#include <cstddef>
#include <cstdint>

namespace velt {

// A kernel that executes subgraphs needs an id from `KERNEL_SUBGRAPH_IN_ORDER` to `KERNEL_SUBGRAPH_DYNAMIC_PLANNING`,
// because `uses_subgraphs` and the deduction of shapes recognize such kernels by the range of their ids.
enum : uint32_t {
  KERNEL_SUBGRAPH_IN_ORDER = 0x1b00,
  KERNEL_SUBGRAPH_COND = 0x1b10,
  KERNEL_SUBGRAPH_WHILE = 0x1b20,
  KERNEL_SUBGRAPH_DYNAMIC_PLANNING = 0x1b80,
  KERNEL_CALL = 0x1b90,
  KERNEL_SUBGRAPH_OUTPUTS_SINK = 0x1ba0
};

// Whether an operation refers to subgraphs: it executes them, or plans one before its execution. Calls of functions
// don't count.
constexpr bool uses_subgraphs(uint32_t kernel_id) {
  return kernel_id >= KERNEL_SUBGRAPH_IN_ORDER && kernel_id <= KERNEL_SUBGRAPH_DYNAMIC_PLANNING;
}

// Subgraphs are identified by their index in the graph.

struct subgraph_params { uint32_t subgraph; };     // the subgraph that the operation executes, or plans before its
                                                   // execution
static_assert(sizeof(subgraph_params) == 4);

// A conditional. Outputs: its results, then the workspace that both branches share. Inputs: the predicate, then the
// tensors that the branches capture.
struct cond_params { uint32_t then_branch, else_branch; };
static_assert(sizeof(cond_params) == 8);

// A loop with n variables.
//
// Outputs:
// - the n variables, which the condition and the body read,
// - the n values of the variables that the body returns,
// - the result of the condition,
// - the workspace that the condition and the body share,
// - if the shape of a variable changes, scratch memory for the memory planner.
//
// Inputs: the n initial values, then the tensors that the condition and the body capture.
struct while_params {
  static constexpr uint32_t none = ~0u;
  uint32_t variable_count;
  uint32_t cond_block, body_block;
  // If the loop variables change their shapes, this is the subgraph whose workspace contains that of the condition and
  // the body. Otherwise `none`.
  uint32_t own_subgraph;
  uint8_t single_thread, padding[3];

  uint32_t variable_index(uint32_t i) const { return i; }      // The following functions return indices of operands.
  uint32_t body_result_index(uint32_t i) const { return variable_count + i; }
  uint32_t condition_index() const { return 2 * variable_count; }
  uint32_t workspace_index() const { return 2 * variable_count + 1; }
};
static_assert(sizeof(while_params) == 20);

// A function call. The name of the called function follows this record, terminated by NUL.
struct call_params {
  uint64_t name_length;
  const char* name() const { return reinterpret_cast<const char*>(this + 1); }
};
static_assert(sizeof(call_params) == 8);

}  // namespace velt
