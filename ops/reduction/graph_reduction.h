// Reductions of a graph's tensors, for the executor and for constants.
#pragma once

#include "kernels/reduction/reduction.h"

namespace velt {

struct graph_reduction {
  VELTReductionFunction function = 0;
  uint32_t axes = 0;                     // bit k: dimension k of the input is reduced
  bool keep_dims = false;                // with size 1; otherwise the output lacks them
  float epsilon = 0;
  size_t threads = 0;                    // at most; 0: all
  VELTDataType compute_type = 0;         // what the model asks to compute in; results don't depend on it
  bool operator==(const graph_reduction&) const = default;
};

// A reduction of tensors whose data may be still to come.
struct sized_reduction {
  reduction work;
  reduction_plan plan;
  bool misses_compute_type = false;      // what is told whenever it runs

  void run() const;
};
// Nothing when the output's sizes are not those that follow from the input's. Types and dimensions fit.
std::optional<sized_reduction> size_reduction(const graph_reduction& reduction, const view& output, const view& input);

}  // namespace velt
