// Entries of the graph runtime's kernel table for normalizations. The runtime finds in this table how to execute an
// operation, and how to check its parameters in a serialized graph.
#include "graph/runtime/shape_routines.h"
#include "kernels/activation/activation.h"
#include "ops/normalization/normalization_exec.h"
#include "ops/normalization/records.h"

#include <cmath>

namespace velt {
namespace {

// Identity is tested separately, so an operation without an activation is accepted whatever
// `is_graph_activation` returns for it.
bool is_supported_activation(const fused_activation& activation) {
  return activation.function == VELTActivationFunctionIdentity || is_graph_activation(activation.function);
}

// Whether the operation has valid operands: `required_inputs` inputs, then optional ones. All must have the type of the
// output, except for epsilon, which is an input if `epsilon` is negative.
bool has_valid_operands(const Operands& operands, const fused_activation& activation, float epsilon,
                        size_t required_inputs) {
  // With these three, a layer normalization has 1 to 4 inputs, or 2 to 5 if epsilon is an input,
  // and a batch normalization has 3 to 6. Together with the output that is at most 7 operands,
  // which must fit into the fixed array in `norm_operand_loader::load_tensor_shapes`. Enlarge that
  // array if this limit grows.
  constexpr size_t max_optional_inputs = 3;              // gamma, beta and the addend
  const bool has_epsilon = epsilon < 0;
  const size_t min_inputs = required_inputs + (has_epsilon ? 1 : 0);
  const size_t input_count = operands.input_count();
  // The counts are checked first, because the code below accesses the output and x, and assigns a
  // role to each input by its position.
  if (operands.output_count() != 1 || input_count < min_inputs || input_count > min_inputs + max_optional_inputs)
    return false;
  const IR::SerializedTensor& out = operands.output();
  const VELTDataType type = operands.type_of(out);
  if (type != VELTDataTypeFloat32 && type != VELTDataTypeFloat16) return false;
  // Only the ranks are compared here. Sizes are checked when an operation is planned for its
  // actual shapes.
  if (out.rank != operands.input().rank || out.rank > max_rank) return false;
  // NaN needs its own test: `epsilon < 0` is false for it, so it would pass as a stored parameter.
  if (std::isnan(epsilon) || !is_supported_activation(activation)) return false;

  // `norm_operand_loader` calls the same function with the same kind of arguments, so the input
  // that is checked as epsilon here is the one that is read as epsilon during execution.
  const norm_input_indices inputs = find_norm_input_indices(input_count, required_inputs, has_epsilon);
  for (size_t i = 0; i < input_count; ++i) {
    const IR::SerializedTensor& input = operands.input(i);
    // `has_epsilon` is needed because index 0 stands for a missing input. Without it, x could be
    // mistaken for epsilon.
    const bool is_epsilon = has_epsilon && i == inputs.epsilon;
    const VELTDataType input_type = operands.type_of(input);
    // Epsilon is read with a conversion to float, so its type may differ from that of the output.
    // The kernels get a single type for the other operands.
    const bool has_valid_type = is_epsilon ? is_floating(input_type) : input_type == type;
    if (input.rank > max_rank || !has_valid_type) return false;
  }
  return true;
}

}  // namespace

// Epsilon is already part of the deviation. Passing 0, which isn't negative, means that no input
// is taken for epsilon. The rank must be at least 2 because dimension 1 contains the channels.
bool is_valid_operation(const velt_graph_batchnorm_params& params, const Operands& operands) {
  constexpr float no_epsilon = 0;
  return has_valid_operands(operands, params.activation, no_epsilon, batch_norm_required_inputs) &&
         operands.output().rank >= 2;
}

// Checks instance and channel normalizations, which share these parameters. Both use dimension 1
// as the channels, hence the minimum rank.
bool is_valid_operation(const velt_graph_norm_params& params, const Operands& operands) {
  return has_valid_operands(operands, params.activation, params.epsilon, norm_required_inputs) &&
         operands.output().rank >= 2;
}

// `axis` may equal the rank. Then no dimension is normalized, and each element is a group of its
// own. With rank 3 and axis 1, the groups span dimensions 1 and 2.
bool is_valid_operation(const velt_graph_layernorm_params& params, const Operands& operands) {
  return has_valid_operands(operands, params.activation, params.epsilon, norm_required_inputs) &&
         params.axis <= operands.output().rank;
}

// The mask must not have bits for dimensions that don't exist. With rank 3, 0b110 >> 3 is 0 and
// valid, but 0b1000 >> 3 is 1 and rejected.
bool is_valid_operation(const velt_graph_layernorm_v2_params& params, const Operands& operands) {
  return has_valid_operands(operands, params.activation, params.epsilon, norm_required_inputs) &&
         params.axes_mask >> operands.output().rank == 0;
}

// Whether input and output have the same floating-point type and rank, and the operation has `input_count` inputs.
static bool has_valid_l2_operands(const Operands& operands, size_t input_count) {
  if (operands.output_count() != 1 || operands.input_count() != input_count) return false;
  const IR::SerializedTensor& out = operands.output();
  const VELTDataType type = operands.type_of(out);
  return is_floating(type) && operands.type_of(operands.input()) == type && out.rank == operands.input().rank &&
         out.rank <= max_rank;
}

static bool is_valid_l2_norm(const velt_graph_spatial_norm_params& params, const Operands& operands) {
  const bool has_epsilon_input = params.epsilon < 0;
  const size_t rank = operands.output().rank;
  // The normalized dimensions are the last three, so a tensor of rank 4 needs axis 1. The rank is
  // compared with 3 before the subtraction, which would wrap around for smaller ranks.
  return has_valid_l2_operands(operands, has_epsilon_input ? 2 : 1) && rank >= 3 && params.axis == rank - 3;
}

static bool is_valid_rms_norm(const velt_graph_spatial_norm_params& params, const Operands& operands) {
  // Epsilon must be stored in the parameters, because input 1 is the scale. With a negative value,
  // `execute_spatial_norm_op` would read input 1 as epsilon.
  if (params.epsilon < 0 || !has_valid_l2_operands(operands, 2)) return false;
  const IR::SerializedTensor &out = operands.output(), &scale = operands.input(1);
  // Only the last dimension is normalized. The number of elements of the scale is checked later,
  // by `plan_spatial_norm`.
  return out.rank >= 1 && params.axis == out.rank - 1 && scale.rank <= max_rank &&
         operands.type_of(scale) == operands.type_of(out);
}

bool is_valid_operation(const velt_graph_spatial_norm_params& params, const Operands& operands) {
  if (std::isnan(params.epsilon)) return false;
  // The mode comes from a serialized graph, so it can have a value that isn't in the enumeration.
  // The default case rejects it.
  switch (params.mode) {
    case spatial_norm_mode::l2_norm: return is_valid_l2_norm(params, operands);
    case spatial_norm_mode::rms_norm:
    case spatial_norm_mode::written_rms_norm: return is_valid_rms_norm(params, operands);
    default: return false;
  }
}

bool is_valid_operation(const velt_graph_local_response_norm_params& params, const Operands& operands) {
  // Alpha, beta and k are either all inputs or all parameters.
  const size_t input_count = operands.input_count() == 1 ? 1 : 4;
  // Operations with 2 or 3 inputs fail here, since any count other than 1 is compared with 4: x,
  // alpha, beta and k.
  return has_valid_l2_operands(operands, input_count) && operands.output().rank >= 2 && params.size >= 1;
}

namespace {

using norm = velt_graph_norm_params;
using layer_norm = velt_graph_layernorm_params;
using layer_norm_v2 = velt_graph_layernorm_v2_params;

// `make_norm_settings` copies these traits to the settings of a normalization, where
// `single_thread` becomes a limit of the number of threads.
constexpr norm_traits single_threaded{.single_thread = true}, training{.unbiased = true},
    single_threaded_training{.single_thread = true, .unbiased = true},
    channel_traits{.unbiased = true, .adds_epsilon_to_deviation = true},
    single_threaded_channel{.single_thread = true, .unbiased = true, .adds_epsilon_to_deviation = true};

// Makes a table entry for an `execute` function that takes traits. They are template arguments, so
// entries can share a function and differ only in its traits.
template <class Record, auto execute, norm_traits traits = norm_traits{}>
constexpr KernelInfo norm_kernel(KernelName name, OperandLimits operand_limits = {.min_inputs = 1}) {
  return kernel<Record>(name, operand_limits, execute_norm<execute, traits>, deduce_same_shape);
}

// Batch normalizations need 3 inputs: x, the mean and 1 / standard deviation. The two first
// channel normalizations differ from the V2 ones only in `channel_traits`, and the SME2 entries
// execute the same code as the V2 ones.
constexpr KernelInfo rows[] = {
    in_place(
        norm_kernel<velt_graph_batchnorm_params, execute_batchnorm_op>(named<KERNEL_BATCHNORM>, {.min_inputs = 3})),
    in_place(norm_kernel<velt_graph_batchnorm_params, execute_batchnorm_op, single_threaded>(named<KERNEL_BATCHNORM_ST>,
                                                                                             {.min_inputs = 3})),
    norm_kernel<norm, execute_instancenorm_op>(named<KERNEL_INSTANCENORM>),
    norm_kernel<norm, execute_instancenorm_op, single_threaded>(named<KERNEL_INSTANCENORM_ST>),
    norm_kernel<layer_norm, execute_layernorm_op>(named<KERNEL_LAYERNORM>),
    norm_kernel<layer_norm, execute_layernorm_op, single_threaded>(named<KERNEL_LAYERNORM_ST>),
    norm_kernel<layer_norm, execute_layernorm_op, training>(named<KERNEL_LAYERNORM_TRAIN>),
    norm_kernel<layer_norm, execute_layernorm_op, single_threaded_training>(named<KERNEL_LAYERNORM_TRAIN_ST>),
    norm_kernel<layer_norm_v2, execute_layernorm_v2_op>(named<KERNEL_LAYERNORM_V2>),
    norm_kernel<layer_norm_v2, execute_layernorm_v2_op, single_threaded>(named<KERNEL_LAYERNORM_V2_ST>),
    norm_kernel<layer_norm_v2, execute_layernorm_v2_op, training>(named<KERNEL_LAYERNORM_V2_TRAIN>),
    norm_kernel<layer_norm_v2, execute_layernorm_v2_op, single_threaded_training>(named<KERNEL_LAYERNORM_V2_TRAIN_ST>),
    norm_kernel<norm, execute_channelnorm_op, channel_traits>(named<KERNEL_CHANNELNORM>),
    norm_kernel<norm, execute_channelnorm_op, single_threaded_channel>(named<KERNEL_CHANNELNORM_ST>),
    norm_kernel<norm, execute_channelnorm_op>(named<KERNEL_CHANNELNORM_V2>),
    norm_kernel<norm, execute_channelnorm_op, single_threaded>(named<KERNEL_CHANNELNORM_V2_ST>),
    norm_kernel<norm, execute_channelnorm_op>(named<KERNEL_CHANNELNORM_V2_SME2>),
    norm_kernel<norm, execute_channelnorm_op, single_threaded>(named<KERNEL_CHANNELNORM_V2_ST_SME2>),
    kernel<velt_graph_spatial_norm_params>(named<KERNEL_SPATIAL_NORM>, {.min_inputs = 1}, execute_spatial_norm_op,
                                           deduce_same_shape),
    kernel<velt_graph_local_response_norm_params>(named<KERNEL_LOCAL_RESPONSE_NORM>, {.min_inputs = 1},
                                                  execute_local_response_norm_op, deduce_same_shape),
};

}  // namespace

// A constant at namespace scope is local to its file by default, so `extern` is needed to make the
// table visible to others.
extern const std::span<const KernelInfo> normalization_kernels = rows;

}  // namespace velt
