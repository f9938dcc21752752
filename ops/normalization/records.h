// The parameter records of normalizations in the serialized graph.
#pragma once

#include "graph/ir/kernel_row.h"

#include <velt/functions.h>

#include <cstdint>

namespace velt {

enum : uint32_t {          // ST: for a single thread
  KERNEL_BATCHNORM = 0x900, KERNEL_INSTANCENORM,
  KERNEL_LAYERNORM, KERNEL_CHANNELNORM, KERNEL_CHANNELNORM_V2,
  KERNEL_SPATIAL_NORM, KERNEL_LAYERNORM_TRAIN, KERNEL_LOCAL_RESPONSE_NORM,
  KERNEL_LAYERNORM_V2, KERNEL_LAYERNORM_V2_TRAIN,
  KERNEL_BATCHNORM_ST, KERNEL_INSTANCENORM_ST,
  KERNEL_LAYERNORM_ST, KERNEL_CHANNELNORM_ST, KERNEL_CHANNELNORM_V2_ST,
  KERNEL_LAYERNORM_TRAIN_ST, KERNEL_LAYERNORM_V2_ST, KERNEL_LAYERNORM_V2_TRAIN_ST,
  KERNEL_CHANNELNORM_V2_SME2, KERNEL_CHANNELNORM_V2_ST_SME2
};

// An activation that a normalization applies to its result: code 0 for none.
struct fused_activation {
  VELTActivationFunction function = 0;
  float alpha = 0, beta = 0;

  fused_activation() = default;
  explicit fused_activation(const VELTActivation& from)
      : function(from.function), alpha(from.alpha), beta(from.beta) {}
  VELTActivation get() const { return {function, alpha, beta, {}}; }
};

// A negative epsilon stands in an operand.
struct velt_graph_batchnorm_params { fused_activation activation; };
static_assert(sizeof(velt_graph_batchnorm_params) == 12);

struct velt_graph_norm_params {
  float epsilon;
  fused_activation activation;
};
static_assert(sizeof(velt_graph_norm_params) == 16);

// For the dimensions from `axis` on. Executors count `outer` and `inner` themselves.
struct velt_graph_layernorm_params {
  uint64_t outer, inner;                 // positions before the axis, and from it on
  uint32_t axis;
  uint8_t outer_dynamic, inner_dynamic, reserved[2];
  float epsilon;
  fused_activation activation;
};
static_assert(sizeof(velt_graph_layernorm_params) == 40);

// For any dimensions.
struct velt_graph_layernorm_v2_params {
  uint32_t axes_mask;
  float epsilon;
  fused_activation activation;
};
static_assert(sizeof(velt_graph_layernorm_v2_params) == 20);

// The last one is an `rms_norm` that gives the same bits as the operations whose place it takes, unless reductions add
// up the squares in double precision: more than 512 that lie close together.
enum class spatial_norm_mode : uint32_t { unspecified, l2_norm, rms_norm, written_rms_norm };

// For the dimensions from `axis` on, which the mode determines.
struct velt_graph_spatial_norm_params {
  spatial_norm_mode mode;
  float epsilon;
  uint32_t axis;
  float root_epsilon = 0;                // of a written_rms_norm, added after the other one
};
static_assert(sizeof(velt_graph_spatial_norm_params) == 16);

struct velt_graph_local_response_norm_params {
  int32_t size;
  float alpha, beta, k;
};
static_assert(sizeof(velt_graph_local_response_norm_params) == 16);

// Where the optional inputs of a normalization stand behind the fixed ones; 0 for those that are missing. Gamma and
// beta come together; epsilon stands there when the record has a negative one.
struct norm_inputs { size_t beta = 0, gamma = 0, epsilon = 0, addend = 0; };
constexpr norm_inputs find_norm_inputs(size_t count, size_t fixed, bool has_epsilon) {
  const size_t extras = count - fixed - has_epsilon;
  norm_inputs found;
  size_t next = fixed;
  if (extras >= 2) found.beta = next++, found.gamma = next++;
  if (has_epsilon) found.epsilon = next++;
  if (extras % 2) found.addend = next;
  return found;
}

bool verify(const velt_graph_batchnorm_params& record, const Operands& operands);
bool verify(const velt_graph_norm_params& record, const Operands& operands);
bool verify(const velt_graph_layernorm_params& record, const Operands& operands);
bool verify(const velt_graph_layernorm_v2_params& record, const Operands& operands);
bool verify(const velt_graph_spatial_norm_params& record, const Operands& operands);
bool verify(const velt_graph_local_response_norm_params& record, const Operands& operands);

}  // namespace velt
