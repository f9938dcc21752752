// Weights that a model quantized and that stay small in its graph.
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

template <class Op> Op* producer_of_weights(const matmul& op) {
  const Tensor* weights = op.input("input1");
  return weights->is_constant() ? nullptr : dynamic_cast<Op*>(op.owner->sole_producer_of(weights));
}

uint32_t predefined(const matmul& op) { return op.owner->options()->get_predefined_optimizations(); }
bool wants_packed_weights(const matmul& op) {
  return (predefined(op) == PredefinedOptimization::KORV || predefined(op) == PredefinedOptimization::KORV_noint4) &&
         !op.large_n_repack && !op.transpose_x;
}
bool has_one_type(const matmul& op) {
  const VELTDataType type = op.input("input0")->data_type;
  return op.input("input1")->data_type == type && op.output("output")->data_type == type;
}

const ConstantSource::pointer& source_of(const Operation& op, const char* name) {
  return static_cast<const TensorConstant*>(op.input(name))->source;
}

// The size of the weights along columns (N) and rows (K) of the product.
struct weight_sizes {
  uint64_t n, k, count = 1;                      // of matrices
  explicit weight_sizes(const matmul& op) {
    const size_list& shape = op.input("input1")->shape;
    const size_t rank = shape.size();
    n = uint64_t(shape[rank - (op.transpose_y ? 2 : 1)]), k = uint64_t(shape[rank - (op.transpose_y ? 1 : 2)]);
    for (size_t i = 0; i + 2 < rank; ++i) count *= uint64_t(shape[i]);
  }
};

}  // namespace

// --- 16 bits ---------------------------------------------------------------------------------------------------------

bool matmul_widened_weights_fusable(const matmul& op) {
  return narrow_weights(op, "input0") || narrow_weights(op, "input1");
}

bool do_skip_widening(matmul& op) {
  for (const char* name : {"input0", "input1"})
    if (Tensor* stored = narrow_weights(op, name)) op.set_input(name, stored);
  return true;
}

// --- 8 bits with a scale for each row --------------------------------------------------------------------------------

bool matmul_dequantize_repack_fusable(const matmul& op) {
  const Tensor& weights = *op.input("input1");
  const auto* affine = producer_of_weights<affine_dequantize>(op);
  // This processor restores rows where it multiplies them.
  if (!affine || get_target_hardware(target_of(op)).host || !op.owner->options()->wants_small_graph() ||
      predefined(op) == PredefinedOptimization::Quorlin || !op.transpose_y || weights.rank() != 2 ||
      weights.has_dynamic_shape() || !sole_user(&weights))
    return false;
  const Tensor &data = *affine->input("quantized_data"), &zero = *affine->input("zero_point");
  return data.data_type == VELTDataTypeInt8 && zero.data_type == data.data_type && data.rank() == 2 &&
         weights.data_type == VELTDataTypeFloat16 && affine->input("scale")->rank() >= 1 && zero.rank() >= 1;
}

bool do_dequantize_weights_repack(matmul& op) {
  const auto* affine = producer_of_weights<affine_dequantize>(op);
  auto repack = make_internal<affine_dequantize_weights_repack>("affine_dequantize_weights_repack", affine->location);
  repack->axis = affine->axis;
  for (const char* name : {"quantized_data", "scale", "zero_point"}) repack->set_input(name, affine->input(name));
  auto* added = static_cast<affine_dequantize*>(replace(std::move(repack), "output", op.input("input1")));
  added->transpose_quantized_data();
  op.transpose_y = false;
  return true;
}

bool matmul_affine_quantize_weight_fusable(const matmul& op) {
  const auto* affine = producer_of_weights<affine_dequantize>(op);
  const Tensor* bias = op.find_input("bias");
  return affine && op.owner->options()->wants_small_graph() && predefined(op) == PredefinedOptimization::Quorlin && !op.transpose_x &&
         op.transpose_y && !op.large_n_repack && affine->has_int8_rows() &&
         op.input("input0")->data_type == VELTDataTypeFloat16 &&
         op.output("output")->data_type == VELTDataTypeFloat16 &&
         (!bias || bias->data_type == VELTDataTypeFloat16);
}

bool do_use_affine_quantize_weight(matmul& op) {
  const auto* affine = producer_of_weights<affine_dequantize>(op);
  fold_vector_add(op);
  op.int8_weights = true;
  op.preset_kernel_id = KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT;
  op.set_input("input1", affine->input("quantized_data"));
  for (const char* name : {"zero_point", "scale"}) op.set_input(name, affine->input(name));
  return true;
}

// --- Codes of 4 bits -------------------------------------------------------------------------------------------------

namespace {

// Tables of all matrices, then, from a multiple of 256 bytes on, their codes.
struct code_packing final : ComparableRecord<code_packing> {
  int4_matrix matrix;
  uint64_t count = 1, element = 0, kinds = 1;    // of matrices; bytes of a scale; 2 with zero points
  bool transposed = false, offsets_are_products = false;

  bool operator==(const code_packing&) const = default;
  uint64_t table_bytes() const { return align_up(matrix.table_groups(), uint64_t{64}) * kinds * element; }
  uint64_t codes_begin() const { return align_up(count * table_bytes(), uint64_t{256}); }
  uint64_t bytes() const { return codes_begin() + count * matrix.code_bytes(); }
};

bool generate_packed_codes(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                           const GeneratorRecord* record) {
  const auto& packing = static_cast<const code_packing&>(*record);
  const ConstantDescriptor& scales = inputs[1];
  const uint64_t scale_bytes = tensor_storage_byte_size(scales) / packing.count;
  std::fill_n(output.data, tensor_storage_byte_size(output), std::byte{0});
  for (uint64_t i = 0; i < packing.count; ++i) {
    pack_int4_codes(packing.matrix, packing.transposed, inputs[0].data + i * packing.matrix.code_bytes(),
                    output.data + packing.codes_begin() + i * packing.matrix.code_bytes());
    pack_int4_table(packing.matrix,
                    {scales.data_type, scales.data + i * scale_bytes,
                     inputs.size() > 2 ? inputs[2].data + i * scale_bytes : nullptr, packing.transposed,
                     packing.offsets_are_products},
                    output.data + i * packing.table_bytes());
  }
  return true;
}

}  // namespace

bool matmul_dequant_matvec_fusable(const matmul& op) {
  if (!wants_packed_weights(op) || vxa_generation_of(op) < 2 || !has_one_type(op) ||
      !grouped_int4_input_type_supported(op))
    return false;
  const auto* decoding = producer_of_weights<quantize>(op);
  if (!decoding || !decoding->is_dequantize || decoding->code_type() != VELTDataTypeUInt4) return false;
  const auto is_constant = [&](const char* name) {
    const Tensor* tensor = decoding->find_input(name);
    return !tensor || tensor->is_constant();
  };
  const auto blocks = decoding->blocked_axis();
  const size_t rank = op.input("input1")->rank();
  const weight_sizes sizes(op);
  // Rows of codes begin with whole bytes, and scales have the type of the table.
  return blocks && blocks->block_size == int4_matrix::group && blocks->axis == rank - (op.transpose_y ? 2 : 1) &&
         is_constant("input") && is_constant("scale") && is_constant("zero_point") &&
         sizes.n % int4_matrix::group == 0 && sizes.k % 2 == 0 && sizes.n * sizes.k * sizes.count != 0 &&
         decoding->input("scale")->data_type == op.input("input1")->data_type;
}

bool do_fuse_dequant_matvec(matmul& op) {
  using enum quantization_scheme;
  const auto& decoding = *producer_of_weights<quantize>(op);
  const quantization_scheme scheme = decoding.scheme;
  if (scheme != asymmetric && scheme != symmetric_full && scheme != symmetric_lut && scheme != asymmetric_scale_outside)
    return invalid(op, error, "VELT fuse_dequant_matvec: encountered unexpected dequantization scheme"), false;
  const weight_sizes sizes(op);
  const bool is_fp32 = op.input("input0")->data_type == VELTDataTypeFloat32;
  const bool has_zero = decoding.find_input("zero_point");
  auto packing = std::make_shared<code_packing>();
  packing->matrix = {sizes.n, sizes.k, op.compute_type == VELTDataTypeFloat32 && !is_fp32 ? 512u : 1024u};
  packing->count = sizes.count;
  packing->element = element_bytes(op.input("input1")->data_type);
  packing->kinds = has_zero ? 2 : 1;
  packing->transposed = op.transpose_y;
  packing->offsets_are_products = scheme == asymmetric_scale_outside;

  auto packed = packed_constant(op, *decoding.input("input"), packing->bytes());
  std::vector<ConstantSource::pointer> sources = {source_of(decoding, "input"), source_of(decoding, "scale")};
  if (has_zero) sources.push_back(source_of(decoding, "zero_point"));
  packed->set_generator(generate_packed_codes, std::move(sources), packing);
  fold_vector_add(op);
  op.preset_kernel_id = is_fp32 ? KERNEL_MATMUL_VXA2_GRP_INT4 : KERNEL_MATMUL_VXA3_GRP_INT4_V2;
  op.transpose_y = false;
  op.group_size_n = int4_matrix::group;
  op.grouped_flags = scheme == symmetric_full || scheme == symmetric_lut;
  if (Tensor* table = decoding.find_input("custom_lut")) op.set_input("custom_lut", table);
  op.set_input("input1", op.owner->add_tensor(std::move(packed)));
  return true;
}

// --- Indices of 3 bits -----------------------------------------------------------------------------------------------

namespace {

struct index_packing final : ComparableRecord<index_packing> {
  three_bit_matrix matrix;
  explicit index_packing(const three_bit_matrix& matrix) : matrix(matrix) {}
  bool operator==(const index_packing&) const = default;
  uint64_t indices_begin() const {
    return align_up(uint64_t(three_bit_lut_matvec_lut_size(matrix)), uint64_t{256});
  }
  uint64_t bytes() const { return indices_begin() + uint64_t(three_bit_lut_matvec_indices_size(matrix)); }
};

bool generate_packed_indices(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                             const GeneratorRecord* record) {
  const auto& packing = static_cast<const index_packing&>(*record);
  std::fill_n(output.data, tensor_storage_byte_size(output), std::byte{0});
  return three_bit_lut_matvec_pack_lut(packing.matrix, inputs[1].data, output.data) == 0 &&
         three_bit_lut_matvec_pack_indices(packing.matrix, inputs[0].data, output.data + packing.indices_begin()) == 0;
}

three_bit_matrix three_bit_weights_of(const matmul& op, const block_depalettize& palette) {
  const weight_sizes sizes(op);
  const std::vector<uint64_t>& blocks = palette.block_sizes;
  return {op.input("input0")->data_type, op.compute_type, sizes.n, sizes.k, blocks[blocks.size() - 2], blocks.back()};
}

}  // namespace

// Indices are packed as rows of K, so the weights have to lie that way.
bool matmul_block_depalettize_fusable(const matmul& op) {
  if (!wants_packed_weights(op) || !op.transpose_y || !has_one_type(op) || op.input("input1")->rank() != 2)
    return false;
  const auto* palette = producer_of_weights<block_depalettize>(op);
  return palette && palette->input("input")->data_type == VELTDataTypeUInt3 &&
         palette->input("input")->is_constant() && palette->input("lut")->is_constant() &&
         palette->input("lut")->rank() == 4 && palette->input("lut")->shape.back() == 1 &&
         three_bit_lut_matvec_eligible(three_bit_weights_of(op, *palette), target_of(op));
}

bool do_fuse_block_depalettize_matvec(matmul& op) {
  const auto& palette = *producer_of_weights<block_depalettize>(op);
  auto packing = std::make_shared<index_packing>(three_bit_weights_of(op, palette));
  const three_bit_matrix& matrix = packing->matrix;
  auto packed = packed_constant(op, *palette.input("input"), packing->bytes());
  packed->set_generator(generate_packed_indices, {source_of(palette, "input"), source_of(palette, "lut")}, packing);
  fold_vector_add(op);
  op.preset_kernel_id = KERNEL_MATMUL_VXA3_DKM_INT3;
  op.transpose_y = false;
  op.group_size_n = matrix.n_block;
  op.group_size_k = matrix.k_block;
  op.set_input("input1", op.owner->add_tensor(std::move(packed)));
  return true;
}

}  // namespace velt::graph_compiler::op
