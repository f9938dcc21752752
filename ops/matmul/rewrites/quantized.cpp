// Rewrites of matrix products for weights that are stored with fewer bits in the model, and stay so in the graph.
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/copy_op.h"
#include "ops/matmul/devices/int4_weights.h"
#include "ops/matmul/rewrites/rewrites.h"
#include "ops/quantization/affine_dequantize_op.h"
#include "ops/quantization/expand_op.h"
#include "ops/quantization/quantize_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

template <class Op> Op* find_weight_producer(const matmul& op) {
  const Tensor* weights = op.input("input1");
  return weights->is_constant() ? nullptr : dynamic_cast<Op*>(op.owner->find_sole_producer(weights));
}

uint32_t predefined_optimizations(const matmul& op) { return op.owner->options()->get_predefined_optimizations(); }
bool allows_packed_weights(const matmul& op) {
  return (predefined_optimizations(op) == PredefinedOptimization::KORV ||
          predefined_optimizations(op) == PredefinedOptimization::KORV_noint4) &&
         !op.large_n_repack && !op.transpose_x;
}
bool has_uniform_type(const matmul& op) {
  const VELTDataType type = op.input("input0")->data_type;
  return op.input("input1")->data_type == type && op.output("output")->data_type == type;
}

const ConstantSource::pointer& constant_source(const Operation& op, const char* name) {
  return static_cast<const TensorConstant*>(op.input(name))->source;
}

// The number of columns (n) and rows (k) of each weight matrix, and the number of matrices.
struct weight_sizes {
  uint64_t n, k, matrix_count = 1;
  explicit weight_sizes(const matmul& op) {
    const size_list& shape = op.input("input1")->shape;
    const size_t rank = shape.size();
    n = uint64_t(shape[rank - (op.transpose_y ? 2 : 1)]), k = uint64_t(shape[rank - (op.transpose_y ? 1 : 2)]);
    for (size_t i = 0; i + 2 < rank; ++i) matrix_count *= uint64_t(shape[i]);
  }
};

}  // namespace

// --- 16-bit weights --------------------------------------------------------------------------------------------------

bool matmul_widened_weights_fusable(const matmul& op) {
  return find_16_bit_weights(op, "input0") || find_16_bit_weights(op, "input1");
}

bool do_skip_widening(matmul& op) {
  for (const char* name : {"input0", "input1"})
    if (Tensor* weights_16_bit = find_16_bit_weights(op, name)) op.set_input(name, weights_16_bit);
  return true;
}

// --- 8-bit weights with a scale for each row -------------------------------------------------------------------------

bool matmul_dequantize_repack_fusable(const matmul& op) {
  const Tensor& weights = *op.input("input1");
  const auto* dequantize_op = find_weight_producer<affine_dequantize>(op);
  // On x86, kernels dequantize each row of weights just before they multiply it, so this rewrite isn't needed.
  if (!dequantize_op || get_target_hardware(target_of(op)).is_host || !op.owner->options()->wants_small_graph() ||
      predefined_optimizations(op) == PredefinedOptimization::Quorlin || !op.transpose_y || weights.rank() != 2 ||
      weights.has_dynamic_shape() || !find_sole_user(&weights))
    return false;
  const Tensor &data = *dequantize_op->input("quantized_data"), &zero_point = *dequantize_op->input("zero_point");
  return data.data_type == VELTDataTypeInt8 && zero_point.data_type == data.data_type && data.rank() == 2 &&
         weights.data_type == VELTDataTypeFloat16 && dequantize_op->input("scale")->rank() >= 1 &&
         zero_point.rank() >= 1;
}

bool do_dequantize_weights_repack(matmul& op) {
  const auto* dequantize_op = find_weight_producer<affine_dequantize>(op);
  auto repack_op =
      make_internal_op<affine_dequantize_weights_repack>("affine_dequantize_weights_repack", dequantize_op->location);
  repack_op->axis = dequantize_op->axis;
  for (const char* name : {"quantized_data", "scale", "zero_point"})
    repack_op->set_input(name, dequantize_op->input(name));
  auto* transposed_op =
      static_cast<affine_dequantize*>(replace_producer(std::move(repack_op), "output", op.input("input1")));
  transposed_op->transpose_quantized_data();
  op.transpose_y = false;
  return true;
}

bool matmul_affine_quantize_weight_fusable(const matmul& op) {
  const auto* dequantize_op = find_weight_producer<affine_dequantize>(op);
  const Tensor* bias = op.find_input("bias");
  return dequantize_op && op.owner->options()->wants_small_graph() &&
         predefined_optimizations(op) == PredefinedOptimization::Quorlin && !op.transpose_x && op.transpose_y &&
         !op.large_n_repack && dequantize_op->has_scaled_int8_rows() &&
         op.input("input0")->data_type == VELTDataTypeFloat16 &&
         op.output("output")->data_type == VELTDataTypeFloat16 && (!bias || bias->data_type == VELTDataTypeFloat16);
}

bool do_use_affine_quantize_weight(matmul& op) {
  const auto* dequantize_op = find_weight_producer<affine_dequantize>(op);
  fold_vector_bias(op);
  op.int8_weights = true;
  op.preset_kernel_id = KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT;
  op.set_input("input1", dequantize_op->input("quantized_data"));
  for (const char* name : {"zero_point", "scale"}) op.set_input(name, dequantize_op->input(name));
  return true;
}

// --- 4-bit codes -----------------------------------------------------------------------------------------------------

namespace {

// The layout of packed 4-bit weights. The tables of scales of all matrices are stored first, and then the codes,
// aligned to 256 bytes.
struct packed_codes_layout final : ComparableParams<packed_codes_layout> {
  int4_matrix matrix;
  // `scale_size` is in bytes. `table_values_per_group` is 2 if there are zero points, otherwise 1.
  uint64_t matrix_count = 1, scale_size = 0, table_values_per_group = 1;
  bool transposed = false, are_offsets_scaled = false;

  bool operator==(const packed_codes_layout&) const = default;
  uint64_t table_size() const {
    return align_up(matrix.table_groups(), uint64_t{64}) * table_values_per_group * scale_size;
  }
  uint64_t codes_offset() const { return align_up(matrix_count * table_size(), uint64_t{256}); }
  uint64_t total_size() const { return codes_offset() + matrix_count * matrix.code_bytes(); }
};

bool generate_packed_codes(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                           const GeneratorParams* record) {
  const auto& layout = static_cast<const packed_codes_layout&>(*record);
  const ConstantDescriptor& scales = inputs[1];
  const uint64_t scale_bytes = tensor_storage_byte_size(scales) / layout.matrix_count;
  std::fill_n(output.data, tensor_storage_byte_size(output), std::byte{0});
  for (uint64_t i = 0; i < layout.matrix_count; ++i) {
    pack_int4_codes(layout.matrix, layout.transposed, inputs[0].data + i * layout.matrix.code_bytes(),
                    output.data + layout.codes_offset() + i * layout.matrix.code_bytes());
    pack_int4_table(layout.matrix,
                    {scales.data_type, scales.data + i * scale_bytes,
                     inputs.size() > 2 ? inputs[2].data + i * scale_bytes : nullptr, layout.transposed,
                     layout.are_offsets_scaled},
                    output.data + i * layout.table_size());
  }
  return true;
}

}  // namespace

bool matmul_dequant_matvec_fusable(const matmul& op) {
  if (!allows_packed_weights(op) || get_vxa_generation(op) < 2 || !has_uniform_type(op) ||
      !grouped_int4_input_type_supported(op))
    return false;
  const auto* dequantize = find_weight_producer<quantize>(op);
  if (!dequantize || !dequantize->is_dequantize || dequantize->quantized_type() != VELTDataTypeUInt4) return false;
  const auto is_constant_or_absent = [&](const char* name) {
    const Tensor* tensor = dequantize->find_input(name);
    return !tensor || tensor->is_constant();
  };
  const auto blocked_axis = dequantize->blocked_axis();
  const size_t rank = op.input("input1")->rank();
  const weight_sizes sizes(op);
  // Each row of codes must begin at a byte boundary. Scales must have the type that weights are dequantized to.
  return blocked_axis && blocked_axis->block_size == int4_matrix::group_size &&
         blocked_axis->axis == rank - (op.transpose_y ? 2 : 1) && is_constant_or_absent("input") &&
         is_constant_or_absent("scale") && is_constant_or_absent("zero_point") &&
         sizes.n % int4_matrix::group_size == 0 && sizes.k % 2 == 0 && sizes.n * sizes.k * sizes.matrix_count != 0 &&
         dequantize->input("scale")->data_type == op.input("input1")->data_type;
}

bool do_fuse_dequant_matvec(matmul& op) {
  using enum quantization_scheme;
  const auto& dequantize = *find_weight_producer<quantize>(op);
  const quantization_scheme scheme = dequantize.scheme;
  if (scheme != asymmetric && scheme != symmetric_full && scheme != symmetric_lut && scheme != asymmetric_scale_outside)
    return reject(op, error, "VELT fuse_dequant_matvec: encountered unexpected dequantization scheme"), false;
  const weight_sizes sizes(op);
  const bool is_fp32 = op.input("input0")->data_type == VELTDataTypeFloat32;
  const bool has_zero_point = dequantize.find_input("zero_point");
  auto layout = std::make_shared<packed_codes_layout>();
  layout->matrix = {sizes.n, sizes.k, op.compute_type == VELTDataTypeFloat32 && !is_fp32 ? 512u : 1024u};
  layout->matrix_count = sizes.matrix_count;
  layout->scale_size = element_bytes(op.input("input1")->data_type);
  layout->table_values_per_group = has_zero_point ? 2 : 1;
  layout->transposed = op.transpose_y;
  layout->are_offsets_scaled = scheme == asymmetric_scale_outside;

  auto packed = make_packed_constant(op, *dequantize.input("input"), layout->total_size());
  std::vector<ConstantSource::pointer> sources = {constant_source(dequantize, "input"),
                                                  constant_source(dequantize, "scale")};
  if (has_zero_point) sources.push_back(constant_source(dequantize, "zero_point"));
  packed->set_generator(generate_packed_codes, std::move(sources), layout);
  fold_vector_bias(op);
  op.preset_kernel_id = is_fp32 ? KERNEL_MATMUL_VXA2_GRP_INT4 : KERNEL_MATMUL_VXA3_GRP_INT4_V2;
  op.transpose_y = false;
  op.group_size_n = int4_matrix::group_size;
  op.grouped_flags = scheme == symmetric_full || scheme == symmetric_lut;
  if (Tensor* table = dequantize.find_input("custom_lut")) op.set_input("custom_lut", table);
  op.set_input("input1", op.owner->add_tensor(std::move(packed)));
  return true;
}

// --- 3-bit indices ---------------------------------------------------------------------------------------------------

namespace {

struct packed_indices_layout final : ComparableParams<packed_indices_layout> {
  three_bit_matrix matrix;
  explicit packed_indices_layout(const three_bit_matrix& matrix) : matrix(matrix) {}
  bool operator==(const packed_indices_layout&) const = default;
  uint64_t indices_offset() const {
    return align_up(uint64_t(three_bit_lut_matvec_lut_size(matrix)), uint64_t{256});
  }
  uint64_t total_size() const { return indices_offset() + uint64_t(three_bit_lut_matvec_indices_size(matrix)); }
};

bool generate_packed_indices(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                             const GeneratorParams* record) {
  const auto& layout = static_cast<const packed_indices_layout&>(*record);
  std::fill_n(output.data, tensor_storage_byte_size(output), std::byte{0});
  return three_bit_lut_matvec_pack_lut(layout.matrix, inputs[1].data, output.data) == 0 &&
         three_bit_lut_matvec_pack_indices(layout.matrix, inputs[0].data, output.data + layout.indices_offset()) == 0;
}

three_bit_matrix make_three_bit_matrix(const matmul& op, const block_depalettize& depalettize_op) {
  const weight_sizes sizes(op);
  const std::vector<uint64_t>& blocks = depalettize_op.block_sizes;
  return {op.input("input0")->data_type, op.compute_type, sizes.n, sizes.k, blocks[blocks.size() - 2], blocks.back()};
}

}  // namespace

// Whether the weights are 3-bit palette indices that the matrix accelerator (VXA) of the target can read. The indices
// are packed from a row of K indices for each of the N columns, so the weights must be stored as [N, K].
bool matmul_block_depalettize_fusable(const matmul& op) {
  if (!allows_packed_weights(op) || !op.transpose_y || !has_uniform_type(op) || op.input("input1")->rank() != 2)
    return false;
  const auto* depalettize_op = find_weight_producer<block_depalettize>(op);
  return depalettize_op && depalettize_op->input("input")->data_type == VELTDataTypeUInt3 &&
         depalettize_op->input("input")->is_constant() && depalettize_op->input("lut")->is_constant() &&
         depalettize_op->input("lut")->rank() == 4 && depalettize_op->input("lut")->shape.back() == 1 &&
         three_bit_lut_matvec_eligible(make_three_bit_matrix(op, *depalettize_op), target_of(op));
}

bool do_fuse_block_depalettize_matvec(matmul& op) {
  const auto& depalettize_op = *find_weight_producer<block_depalettize>(op);
  auto layout = std::make_shared<packed_indices_layout>(make_three_bit_matrix(op, depalettize_op));
  const three_bit_matrix& matrix = layout->matrix;
  auto packed = make_packed_constant(op, *depalettize_op.input("input"), layout->total_size());
  packed->set_generator(generate_packed_indices,
                        {constant_source(depalettize_op, "input"), constant_source(depalettize_op, "lut")}, layout);
  fold_vector_bias(op);
  op.preset_kernel_id = KERNEL_MATMUL_VXA3_DKM_INT3;
  op.transpose_y = false;
  op.group_size_n = matrix.n_block;
  op.group_size_k = matrix.k_block;
  op.set_input("input1", op.owner->add_tensor(std::move(packed)));
  return true;
}

}  // namespace velt::graph_compiler::op
