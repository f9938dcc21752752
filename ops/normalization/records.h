// Parameters of normalizations in serialized graphs.
#pragma once

#include "graph/ir/kernel_info.h"

#include <velt/functions.h>

#include <cstdint>

namespace velt {

enum : uint32_t {          // ids with ST are for single-threaded execution
  KERNEL_BATCHNORM = 0x900, KERNEL_INSTANCENORM,
  KERNEL_LAYERNORM, KERNEL_CHANNELNORM, KERNEL_CHANNELNORM_V2,
  KERNEL_SPATIAL_NORM, KERNEL_LAYERNORM_TRAIN, KERNEL_LOCAL_RESPONSE_NORM,
  KERNEL_LAYERNORM_V2, KERNEL_LAYERNORM_V2_TRAIN,
  KERNEL_BATCHNORM_ST, KERNEL_INSTANCENORM_ST,
  KERNEL_LAYERNORM_ST, KERNEL_CHANNELNORM_ST, KERNEL_CHANNELNORM_V2_ST,
  KERNEL_LAYERNORM_TRAIN_ST, KERNEL_LAYERNORM_V2_ST, KERNEL_LAYERNORM_V2_TRAIN_ST,
  KERNEL_CHANNELNORM_V2_SME2, KERNEL_CHANNELNORM_V2_ST_SME2
};

// An activation that is applied to the normalized values. `function` is 0 if there is none.
struct fused_activation {
  VELTActivationFunction function = 0;
  float alpha = 0, beta = 0;

  fused_activation() = default;
  explicit fused_activation(const VELTActivation& activation)
      : function(activation.function), alpha(activation.alpha), beta(activation.beta) {}
  VELTActivation to_activation() const { return {function, alpha, beta, {}}; }
};

// In the parameters of all normalizations, a negative epsilon means that epsilon is an input of the operation.
struct velt_graph_batchnorm_params { fused_activation activation; };
static_assert(sizeof(velt_graph_batchnorm_params) == 12);

struct velt_graph_norm_params {
  float epsilon;
  fused_activation activation;
};
static_assert(sizeof(velt_graph_norm_params) == 16);

// Parameters of a normalization over the dimensions from `axis` to the last one. This library stores `outer` and
// `inner`, but doesn't read them: when the graph runs, it takes all sizes from the tensors.
struct velt_graph_layernorm_params {
  // The product of the sizes before dimension `axis`, and the product of those from `axis` on.
  uint64_t outer, inner;
  uint32_t axis;
  uint8_t outer_dynamic, inner_dynamic, reserved[2];
  float epsilon;
  fused_activation activation;
};
static_assert(sizeof(velt_graph_layernorm_params) == 40);

// Parameters of a normalization over the dimensions in the bit mask `axes_mask`.
struct velt_graph_layernorm_v2_params {
  uint32_t axes_mask;
  float epsilon;
  fused_activation activation;
};
static_assert(sizeof(velt_graph_layernorm_v2_params) == 20);

// How to normalize and round. `written_rms_norm` replaces several operations by which a model expresses an RMS
// normalization, and returns the same bits as these. `rms_norm` may round differently. Exception: `written_rms_norm`
// rounds differently if it sums more than 512 squares of similar size, which a separate reduction would add in double
// precision.
enum class spatial_norm_mode : uint32_t { unspecified, l2_norm, rms_norm, written_rms_norm };

// Parameters of L2 and RMS normalizations over the last dimensions. `mode` determines the first of these dimensions.
struct velt_graph_spatial_norm_params {
  spatial_norm_mode mode;
  float epsilon;
  uint32_t axis;
  float root_epsilon = 0;                // for `written_rms_norm`: a second epsilon, which is added after `epsilon`
};
static_assert(sizeof(velt_graph_spatial_norm_params) == 16);

struct velt_graph_local_response_norm_params {
  int32_t size;
  float alpha, beta, k;
};
static_assert(sizeof(velt_graph_local_response_norm_params) == 16);

// The number of required inputs. Most normalizations only need x. Batch normalizations also need the mean and 1 /
// standard deviation.
inline constexpr size_t norm_required_inputs = 1, batch_norm_required_inputs = 3;

// The numbers of a normalization's optional inputs, or 0 if an input is missing. They follow the required inputs. Gamma
// and beta are either both there or both missing. Epsilon is an input if the stored epsilon is negative.
struct norm_input_indices { size_t beta = 0, gamma = 0, epsilon = 0, addend = 0; };
// Finds the optional inputs, which are in the order of this struct. `count` is the number of all inputs, and tells
// which of them are there. For example, if 1 input is required, 4 inputs without an epsilon are x, beta, gamma and the
// addend, and 2 inputs are x and the addend.
constexpr norm_input_indices find_norm_input_indices(size_t count, size_t required_count, bool has_epsilon) {
  const size_t min_count = required_count + (has_epsilon ? 1 : 0);
  const size_t optional_count = count - min_count;       // gamma and beta, the addend, or all three
  norm_input_indices inputs;
  size_t next_index = required_count;
  if (optional_count >= 2) {
    inputs.beta = next_index++;
    inputs.gamma = next_index++;
  }
  if (has_epsilon) inputs.epsilon = next_index++;
  if (optional_count % 2 == 1) inputs.addend = next_index;
  return inputs;
}

bool is_valid_operation(const velt_graph_batchnorm_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_norm_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_layernorm_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_layernorm_v2_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_spatial_norm_params& params, const Operands& operands);
bool is_valid_operation(const velt_graph_local_response_norm_params& params, const Operands& operands);

}  // namespace velt
