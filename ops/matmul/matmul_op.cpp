#include "ops/matmul/matmul_op.h"

#include "foundation/config.h"
#include "foundation/target.h"
#include "graph/compiler/shape_check.h"
#include "graph/compiler/subgraph.h"
#include "ops/matmul/back_end.h"
#include "ops/matmul/rewrites/rewrites.h"
#include "qef/shape_rules_layers.h"

namespace velt::graph_compiler::op {
namespace {

// Whether the bias has one value for each column of the output.
bool is_valid_bias(const Tensor& bias, const Tensor& output) {
  return bias.rank() == 1 && (bias.shape[0] < 0 || output.shape.back() < 0 || bias.shape[0] == output.shape.back());
}

}  // namespace

std::string matmul::to_string() const {
  std::string text =
      output("output")->name() + " = matmul(x=" + input("input0")->name() + ", y=" + input("input1")->name();
  if (const Tensor* bias = find_input("bias")) text += ", bias=" + bias->name();
  if (transpose_x) text += ", transX";
  if (transpose_y) text += ", transY";
  return text + ")";
}

int matmul::validate() {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  QEF::shape result;
  if (x.rank() < 2 || y.rank() < 2 ||
      !QEF::shape_rules::matmul(shape_of(x), shape_of(y), transpose_x, transpose_y, result).empty())
    return reject(*this, MessageLevel::error, "matmul op detected incompatible tensor shapes"), -1;
  bool has_expected_shape = result.rank == out.rank();
  for (size_t i = 0; has_expected_shape && i < result.rank; ++i)
    has_expected_shape = result[i] < 0 || out.shape[i] < 0 || result[i] == out.shape[i];
  if (!has_expected_shape) return reject(*this, MessageLevel::error, "matmul op detected unexpected output shape"), -1;
  if (x.strides.back() != 1 || y.strides.back() != 1)
    return reject(*this, MessageLevel::unsupported, "matmul op requires final dimension to have stride 1"), -1;
  if (const Tensor* bias = find_input("bias"); bias && !(is_valid_bias(*bias, out) && is_floating(bias->data_type)))
    return reject(*this, MessageLevel::error, "matmul op detected incompatible tensor shape for bias"), -1;
  if (!is_floating(x.data_type) || !(int8_weights || is_floating(y.data_type)))
    return reject(*this, MessageLevel::unsupported, "matmul op requires input types to be FP16, BF16 or FP32"), -1;
  if (!is_floating(out.data_type))
    return reject(*this, MessageLevel::unsupported, "matmul op requires output type to be FP16, BF16 or FP32"), -1;
  return 0;
}

// --- Rewrites ------------------------------------------------------------------------------------------------------

// The rewrites, by descending priority.
static constexpr struct rewrite {
  bool (*can_apply)(const matmul& op);
  bool (*apply)(matmul& op);               // returns false if it has changed nothing, so the next rewrite is tried
} rewrites[] = {
    {matmul_output_cast_fusable, do_fold_output_copy},
    {matmul_has_input_siblings, do_fuse_input_mutual_matmul},
    {matmul_widened_weights_fusable, do_skip_widening},
    {matmul_dequantize_repack_fusable, do_dequantize_weights_repack},
    {matmul_int4_matvec_fusable, do_use_int4_matvec},
    {matmul_dequant_matvec_fusable, do_fuse_dequant_matvec},
    {matmul_block_depalettize_fusable, do_fuse_block_depalettize_matvec},
    {matmul_collapse_fusable, do_collapse_matmul_batch},
    {matmul_repeated_matrices_fusable, do_share_repeated_matrices},
    {matmul_large_n_repack_fusable, do_large_n_repack},
    {matmul_transposed_weights_shared, do_share_transposed_weights},
    {matmul_affine_quantize_weight_fusable, do_use_affine_quantize_weight},
    {matmul_permute_to_strided_fusable, do_fold_permute_into_strided_matmul},
    {matmul_bias_add_fusable, do_fold_bias_add},
};

bool matmul::find_fusion() {
  return std::ranges::any_of(rewrites, [&](const rewrite& candidate) { return candidate.can_apply(*this); });
}

bool matmul::apply_fusion() {
  return std::ranges::any_of(
      rewrites, [&](const rewrite& candidate) { return candidate.can_apply(*this) && candidate.apply(*this); });
}

// With int8 weights, only contiguous operands are supported, so a strided view can't replace them.
bool matmul::can_use_view(const Tensor& tensor, const Tensor& view) const {
  return (!int8_weights || view.is_contiguous()) && Operation::can_use_view(tensor, view);
}

// --- Kernels -------------------------------------------------------------------------------------------------------

product_dims matmul::dims() const {
  return matmul_dims(input("input1")->rank(), input("input0")->rank(), transpose_y, transpose_x);
}

uint32_t matmul::choose_kernel_id(TargetUnit unit) const {
  if (large_n_repack)
    return has_dynamic_operand(*this) ? KERNEL_MATMUL_LARGE_N_REPACK_DYNAMIC : KERNEL_MATMUL_LARGE_N_REPACK;
  if (preset_kernel_id) return preset_kernel_id;
  const product_kernel_ids& kernels = product_kernel_table[size_t(choose_back_end(*this, unit))];
  return has_dynamic_operand(*this) ? kernels.dynamic_sizes : kernels.static_sizes;
}

SupportedUnits matmul::supported_target_units() const {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  const auto bytes = [](const Tensor& tensor) { return uint64_t(tensor.data_size_in_bytes()); };
  const int64_t inner = x.shape[x.rank() - (transpose_x ? 2 : 1)];
  return supported_units_for_product(*this, out.shape[out.rank() - 2], out.shape.back(), inner,
                                     bytes(x) >= 64 && bytes(y) >= 64 && bytes(out) > 64);
}

uint64_t matmul::get_scratch_size(TargetUnit) const {
  if (preset_kernel_id != KERNEL_MATMUL_VXA3_GRP_INT4_V2) return 0;
  const uint64_t clusters = get_global_config().processor.performance_clusters,
                 threads = has_single_thread_option(*this) ? 1 : std::max<uint64_t>(clusters, 2);
  return threads * 0x1a000;
}

three_bit_matrix matmul::three_bit_weights() const {
  const Tensor &x = *input("input0"), &out = *output("output");
  return {x.data_type, compute_type, uint64_t(out.shape.back()), uint64_t(x.shape.back()), group_size_n, group_size_k};
}

int64_t matmul::scratch_bytes(TargetUnit unit) const {
  const Tensor &x = *input("input0"), &out = *output("output");
  const uint32_t kernel = choose_kernel_id(unit);
  if (kernel == KERNEL_MATMUL_VXA3_GRP_INT4_V2) {
    const int64_t bytes = out.data_size_in_bytes();
    const int64_t split_count = matmul_split_count(target_of(*this), uint64_t(x.shape.back()));
    return bytes < 0 ? dynamic_scratch_size : bytes * (split_count - 1);
  }
  if (kernel == KERNEL_MATMUL_VXA3_DKM_INT3) return three_bit_lut_matvec_scratch_size(three_bit_weights());
  if (kernel == KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT) return input("input1")->shape[1] * int64_t{sizeof(float)};
  if (kernel == KERNEL_MATMUL_VXA2_GRP_INT4) return out.shape.back() * x.shape.back() / int64_t(group_size_n) * 64 + 64;
  if (large_n_repack || preset_kernel_id) return 0;
  return operation_scratch_size(*this, unit, dims());
}

int matmul::finalize_kernel(TargetUnit unit) {
  create_or_resize_scratch(*this, scratch_bytes(unit));
  return 0;
}

int matmul::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const uint32_t kernel = choose_kernel_id(unit);
  IR::gen::Operation call =
      make_kernel_call(*this, ir_tensors, kernel, {"output", "scratch?"},
                       {"input1", "input0", "qparam?", "custom_lut?", "zero_point?", "scale?", "bias?"});
  call.scratch_size = get_scratch_size(unit);

  const VELTDataType resolved_type = resolve_compute_type(*this);
  const bool single_thread = has_single_thread_option(*this);
  if (kernel == KERNEL_MATMUL_VXA3_GRP_INT4_V2 || kernel == KERNEL_MATMUL_VXA2_GRP_INT4 ||
      kernel == KERNEL_KORV_MATMUL_2x2_INDEXED4_VXA3) {
    const uint32_t flags = grouped_flags | (find_input("custom_lut") ? matmul_grouped_params::has_custom_lut : 0u) |
                           (find_input("qparam") ? matmul_grouped_params::has_qparam : 0u);
    call.set_parameters(matmul_grouped_params{resolved_type, {}, single_thread, 4, uint16_t(group_size_n), flags});
    const uint32_t optimizations = owner->options()->get_predefined_optimizations();
    if (!single_thread &&
        (optimizations == PredefinedOptimization::KORV || optimizations == PredefinedOptimization::KORV_noint4))
      builder.add_function_attribute(IR::FunctionAttribute::task_runner_p_clusters);
  } else if (kernel == KERNEL_MATMUL_VXA3_DKM_INT3) {
    matmul_lut_params params{compute_type, {}, single_thread, 3, uint16_t(group_size_n), uint16_t(group_size_k), {}, 0};
    params.lut_size = int32_t(three_bit_lut_matvec_lut_size(three_bit_weights()));
    call.set_parameters(params);
  } else if (has_dynamic_operand(*this) || kernel == KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT) {
    call.set_parameters(matmul_dynamic_params{transpose_y, transpose_x, {}, resolved_type, single_thread});
  } else {
    call.set_parameters(matmul_make_params(*this, dims()));
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
