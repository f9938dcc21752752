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

// Whether the bias has one floating-point value for each column of the output.
bool is_valid_bias(const Tensor& bias, const Tensor& output) {
  if (bias.rank() != 1 || !is_floating(bias.data_type)) return false;
  const int64_t columns = output.shape.back();
  return bias.shape[0] < 0 || columns < 0 || bias.shape[0] == columns;
}

// Whether two shapes are equal, except for sizes that are dynamic in one of them.
bool are_shapes_compatible(const QEF::shape& expected_shape, const Tensor& tensor) {
  if (expected_shape.rank != tensor.rank()) return false;
  for (size_t i = 0; i < expected_shape.rank; ++i) {
    const bool has_dynamic_size = expected_shape[i] < 0 || tensor.shape[i] < 0;
    if (!has_dynamic_size && expected_shape[i] != tensor.shape[i]) return false;
  }
  return true;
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

// Checks the shapes, strides and types of the operands. The shape rule returns an error text, which is empty if the
// matrices can be multiplied. Returns 0, or another value after logging an error.
int matmul::validate() {
  const Tensor &x = *input("input0"), &y = *input("input1"), &out = *output("output");
  const Tensor* const bias = find_input("bias");
  QEF::shape expected_shape;
  const bool can_be_multiplied =
      x.rank() >= 2 && y.rank() >= 2 &&
      QEF::shape_rules::matmul(shape_of(x), shape_of(y), transpose_x, transpose_y, expected_shape).empty();
  if (!can_be_multiplied) return reject(*this, MessageLevel::error, "matmul op detected incompatible tensor shapes");
  if (!are_shapes_compatible(expected_shape, out))
    return reject(*this, MessageLevel::error, "matmul op detected unexpected output shape");
  if (x.strides.back() != 1 || y.strides.back() != 1)
    return reject(*this, MessageLevel::unsupported, "matmul op requires final dimension to have stride 1");
  if (bias && !is_valid_bias(*bias, out))
    return reject(*this, MessageLevel::error, "matmul op detected incompatible tensor shape for bias");
  if (!is_floating(x.data_type) || !(int8_weights || is_floating(y.data_type)))
    return reject(*this, MessageLevel::unsupported, "matmul op requires input types to be FP16, BF16 or FP32");
  if (!is_floating(out.data_type))
    return reject(*this, MessageLevel::unsupported, "matmul op requires output type to be FP16, BF16 or FP32");
  return 0;
}

// --- Rewrites ------------------------------------------------------------------------------------------------------

// The rewrites, by descending priority. `do_fold_bias_add` comes last, because some of the other rewrites only support
// products without a bias.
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
  const auto byte_size = [](const Tensor& tensor) { return uint64_t(tensor.data_size_in_bytes()); };
  const bool is_large_enough = byte_size(x) >= 64 && byte_size(y) >= 64 && byte_size(out) > 64;
  const int64_t m = out.shape[out.rank() - 2], n = out.shape.back(), k = x.shape[size_t(dims().left_inner)];
  return supported_units_for_product(*this, m, n, k, is_large_enough);
}

uint64_t matmul::get_scratch_size(TargetUnit) const {
  if (preset_kernel_id != KERNEL_MATMUL_VXA3_GRP_INT4_V2) return 0;
  constexpr uint64_t bytes_per_thread = 0x1a000;
  const uint64_t clusters = get_global_config().processor.performance_clusters;
  const uint64_t threads = has_single_thread_option(*this) ? 1 : std::max<uint64_t>(clusters, 2);
  return threads * bytes_per_thread;
}

three_bit_matrix matmul::three_bit_weights() const {
  const Tensor &x = *input("input0"), &out = *output("output");
  return {.type = x.data_type,
          .compute_type = compute_type,
          .n = uint64_t(out.shape.back()),
          .k = uint64_t(x.shape.back()),
          .n_block = group_size_n,
          .k_block = group_size_k};
}

// Returns the size of the scratch tensor. Kernels that aren't in this list and read packed weights don't need one.
int64_t matmul::scratch_bytes(TargetUnit unit) const {
  const Tensor &x = *input("input0"), &weights = *input("input1"), &out = *output("output");
  switch (choose_kernel_id(unit)) {
    case KERNEL_MATMUL_VXA3_GRP_INT4_V2: {
      // The product may be split into several ones along K. The first one writes its sums to the output, and each of
      // the others needs a buffer of the same size.
      const int64_t output_bytes = out.data_size_in_bytes();
      if (output_bytes < 0) return dynamic_scratch_size;
      const int64_t split_count = matmul_split_count(target_of(*this), uint64_t(x.shape.back()));
      return output_bytes * (split_count - 1);
    }
    case KERNEL_MATMUL_VXA2_GRP_INT4: {
      constexpr int64_t bytes_per_group = 64;
      const int64_t group_count = out.shape.back() * x.shape.back() / int64_t(group_size_n);
      return (group_count + 1) * bytes_per_group;
    }
    case KERNEL_MATMUL_VXA3_DKM_INT3: return three_bit_lut_matvec_scratch_size(three_bit_weights());
    // Only devices use this memory.
    case KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT: return weights.shape[1] * int64_t{sizeof(float)};
    default: break;
  }
  if (large_n_repack || preset_kernel_id) return 0;
  return operation_scratch_size(*this, unit, dims());
}

int matmul::finalize_kernel(TargetUnit unit) {
  create_or_resize_scratch(*this, scratch_bytes(unit));
  return 0;
}

matmul_grouped_params matmul::make_grouped_params() const {
  uint32_t flags = 0;
  if (has_symmetric_codes) flags |= matmul_grouped_params::has_symmetric_codes;
  if (find_input("custom_lut")) flags |= matmul_grouped_params::has_custom_lut;
  if (find_input("qparam")) flags |= matmul_grouped_params::has_qparam;
  return {.compute_type = resolve_compute_type(*this),
          .single_thread = has_single_thread_option(*this),
          .weight_bits = 4,
          .group_size_n = uint16_t(group_size_n),
          .flags = flags};
}

matmul_lut_params matmul::make_lut_params() const {
  return {.compute_type = compute_type,
          .single_thread = has_single_thread_option(*this),
          .weight_bits = 3,
          .group_size_n = uint16_t(group_size_n),
          .group_size_k = uint16_t(group_size_k),
          .lut_size = int32_t(three_bit_lut_matvec_lut_size(three_bit_weights()))};
}

matmul_dynamic_params matmul::make_dynamic_params() const {
  return {.transpose_y = transpose_y,
          .transpose_x = transpose_x,
          .compute_type = resolve_compute_type(*this),
          .single_thread = has_single_thread_option(*this)};
}

// Writes the kernel call and its parameters, which depend on how the weights are stored: as 4-bit codes with a scale
// for each group (the first three kernels), as 3-bit indices into lookup tables, as int8 values, or as floating-point
// values. If the graph is optimized for the model KORV, also tells the device to distribute tasks to its clusters of
// performance cores (`task_runner_p_clusters`), unless it must use a single thread.
int matmul::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const uint32_t kernel = choose_kernel_id(unit);
  IR::gen::Operation call =
      make_kernel_call(*this, ir_tensors, kernel, {"output", "scratch?"},
                       {"input1", "input0", "qparam?", "custom_lut?", "zero_point?", "scale?", "bias?"});
  call.scratch_size = get_scratch_size(unit);
  switch (kernel) {
    case KERNEL_MATMUL_VXA3_GRP_INT4_V2:
    case KERNEL_MATMUL_VXA2_GRP_INT4:
    case KERNEL_KORV_MATMUL_2x2_INDEXED4_VXA3:
      call.set_parameters(make_grouped_params());
      if (!has_single_thread_option(*this) && has_korv_optimizations(*this))
        builder.add_function_attribute(IR::FunctionAttribute::task_runner_p_clusters);
      break;
    case KERNEL_MATMUL_VXA3_DKM_INT3: call.set_parameters(make_lut_params()); break;
    case KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT: call.set_parameters(make_dynamic_params()); break;
    default:
      if (has_dynamic_operand(*this)) call.set_parameters(make_dynamic_params());
      else call.set_parameters(matmul_make_params(*this, dims()));
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
