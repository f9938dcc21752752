// Reductions in graphs, for execution and constant folding.
#pragma once

#include "kernels/reduction/reduction.h"

namespace velt {

struct graph_reduction {
  VELTReductionFunction function = 0;
  uint32_t axes = 0;                     // bit k: axis k of the input is reduced
  bool keep_dims = false;                // reduced axes remain, with size 1
  float epsilon = 0;
  size_t threads = 0;                    // maximum; 0: all cores
  VELTDataType compute_type = 0;         // that the model asks for; doesn't affect results
  bool operator==(const graph_reduction&) const = default;
};

// A reduction of tensors that may not have data yet.
struct planned_reduction {
  reduction args;
  reduction_plan plan;
  bool warns_about_compute_type = false;  // logs a message at each execution

  void execute() const;
};
// Returns nullopt if the output doesn't have the sizes that follow from the input. Types and ranks must be valid.
std::optional<planned_reduction> plan_graph_reduction(const graph_reduction& reduction, const view& output,
                                                      const view& input);

}  // namespace velt
