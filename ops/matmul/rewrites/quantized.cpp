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
  return has_korv_optimizations(op) && !op.large_n_repack && !op.transpose_x;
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
    const size_t batch_rank = shape.size() - 2;
    const auto first_matrix_size = uint64_t(shape[batch_rank]), second_matrix_size = uint64_t(shape[batch_rank + 1]);
    n = op.transpose_y ? first_matrix_size : second_matrix_size;
    k = op.transpose_y ? second_matrix_size : first_matrix_size;
    for (size_t i = 0; i < batch_rank; ++i) matrix_count *= uint64_t(shape[i]);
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

// Whether the weights are int8 values that the model dequantizes for this product only, and the target should
// dequantize and transpose them in one operation at run time. This keeps the graph small.
bool matmul_dequantize_repack_fusable(const matmul& op) {
  const Tensor& weights = *op.input("input1");
  const auto* dequantize_op = find_weight_producer<affine_dequantize>(op);
  if (!dequantize_op || !find_sole_user(&weights)) return false;
  // On x86, kernels dequantize each row of weights just before they multiply it, so this rewrite isn't needed.
  if (get_target_hardware(target_of(op)).is_host) return false;
  // Quantized weights only stay in the graph if it shall be small. With the optimizations for the model Quorlin,
  // `do_use_affine_quantize_weight` rewrites the product instead.
  const bool is_rewritten_as_int8_product = predefined_optimizations(op) == PredefinedOptimization::Quorlin;
  if (!op.owner->options()->wants_small_graph() || is_rewritten_as_int8_product) return false;
  if (!op.transpose_y || weights.rank() != 2 || weights.has_dynamic_shape()) return false;

  const Tensor &data = *dequantize_op->input("quantized_data"), &scale = *dequantize_op->input("scale"),
               &zero_point = *dequantize_op->input("zero_point");
  return weights.data_type == VELTDataTypeFloat16 && data.data_type == VELTDataTypeInt8 &&
         zero_point.data_type == VELTDataTypeInt8 && data.rank() == 2 && scale.rank() >= 1 && zero_point.rank() >= 1;
}

bool do_dequantize_weights_repack(matmul& op) {
  const auto* dequantize_op = find_weight_producer<affine_dequantize>(op);
  auto repack_op =
      make_internal_op<affine_dequantize_weights_repack>("affine_dequantize_weights_repack", dequantize_op->location);
  repack_op->axis = dequantize_op->axis;
  for (const char* name : {"quantized_data", "scale", "zero_point"})
    repack_op->set_input(name, dequantize_op->input(name));
  Operation* const new_producer = replace_producer(std::move(repack_op), "output", op.input("input1"));
  static_cast<affine_dequantize*>(new_producer)->transpose_quantized_data();
  op.transpose_y = false;
  return true;
}

bool matmul_affine_quantize_weight_fusable(const matmul& op) {
  const auto* dequantize_op = find_weight_producer<affine_dequantize>(op);
  if (!dequantize_op || !dequantize_op->has_scaled_int8_rows()) return false;
  if (!op.owner->options()->wants_small_graph()) return false;
  if (predefined_optimizations(op) != PredefinedOptimization::Quorlin) return false;
  if (op.transpose_x || !op.transpose_y || op.large_n_repack) return false;
  const auto is_fp16 = [](const Tensor* tensor) { return tensor->data_type == VELTDataTypeFloat16; };
  const Tensor* bias = op.find_input("bias");
  return is_fp16(op.input("input0")) && is_fp16(op.output("output")) && (!bias || is_fp16(bias));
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
  uint64_t matrix_count = 1;
  uint64_t scale_size = 0;                     // in bytes
  uint64_t table_values_per_group = 1;         // 2 if there are zero points
  bool transposed = false, are_offsets_scaled = false;

  bool operator==(const packed_codes_layout&) const = default;
  uint64_t table_size() const {
    return align_up(matrix.table_groups(), uint64_t{64}) * table_values_per_group * scale_size;
  }
  uint64_t codes_offset() const { return align_up(matrix_count * table_size(), uint64_t{256}); }
  uint64_t total_size() const { return codes_offset() + matrix_count * matrix.code_bytes(); }
};

// Packs the 4-bit codes, the scales and the optional zero points of a model, which are the inputs in this order.
bool generate_packed_codes(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                           const GeneratorParams* record) {
  const auto& layout = static_cast<const packed_codes_layout&>(*record);
  const ConstantDescriptor &codes = inputs[0], &scales = inputs[1];
  const std::byte* const zero_points = inputs.size() > 2 ? inputs[2].data : nullptr;
  const uint64_t code_bytes = layout.matrix.code_bytes();
  const uint64_t scale_bytes = tensor_storage_byte_size(scales) / layout.matrix_count;
  std::fill_n(output.data, tensor_storage_byte_size(output), std::byte{0});
  for (uint64_t i = 0; i < layout.matrix_count; ++i) {
    pack_int4_codes(layout.matrix, layout.transposed, codes.data + i * code_bytes,
                    output.data + layout.codes_offset() + i * code_bytes);
    const int4_scales matrix_scales{.type = scales.data_type,
                                    .scales = scales.data + i * scale_bytes,
                                    .zero_points = zero_points ? zero_points + i * scale_bytes : nullptr,
                                    .transposed = layout.transposed,
                                    .are_offsets_scaled = layout.are_offsets_scaled};
    pack_int4_table(layout.matrix, matrix_scales, output.data + i * layout.table_size());
  }
  return true;
}

// Whether the codes, scales and zero points are constants, so that they can be packed at compile time.
bool has_constant_inputs(const quantize& dequantize) {
  return std::ranges::all_of(std::array{"input", "scale", "zero_point"}, [&](const char* name) {
    const Tensor* tensor = dequantize.find_input(name);
    return !tensor || tensor->is_constant();
  });
}

// Whether every 128 adjacent columns of a row have a scale.
bool has_column_groups(const matmul& op, const quantize& dequantize) {
  const size_t rank = op.input("input1")->rank(), column_axis = op.transpose_y ? rank - 2 : rank - 1;
  const auto blocked_axis = dequantize.blocked_axis();
  return blocked_axis && blocked_axis->axis == column_axis && blocked_axis->block_size == int4_matrix::group_size;
}

}  // namespace

// Whether the weights are constant 4-bit codes that the model dequantizes for this product, in a form that the VXA, a
// matrix accelerator, can read: every 128 adjacent columns of a row must share a scale.
bool matmul_dequant_matvec_fusable(const matmul& op) {
  if (!allows_packed_weights(op) || !has_uniform_type(op)) return false;
  if (get_vxa_generation(op) < 2 || !grouped_int4_input_type_supported(op)) return false;
  const auto* dequantize = find_weight_producer<quantize>(op);
  if (!dequantize || !dequantize->is_dequantize || dequantize->quantized_type() != VELTDataTypeUInt4) return false;
  if (!has_column_groups(op, *dequantize) || !has_constant_inputs(*dequantize)) return false;
  const weight_sizes sizes(op);
  const bool is_empty = sizes.n == 0 || sizes.k == 0 || sizes.matrix_count == 0;
  // If the weights are transposed, their rows have k codes. Each row must begin at a byte boundary.
  const bool do_code_rows_fill_bytes = sizes.k % 2 == 0;
  if (is_empty || !do_code_rows_fill_bytes || sizes.n % int4_matrix::group_size != 0) return false;
  // Scales must have the type that weights are dequantized to.
  return dequantize->input("scale")->data_type == op.input("input1")->data_type;
}

namespace {

// Returns the layout in which the kernels of the VXA, a matrix accelerator, read 4-bit weights: a table with the scales
// of all groups of 128 weights, and then the codes. If the model has zero points, the table also has an offset for each
// group. With 16-bit inputs and fp32 sums, the kernels read blocks of 512 columns, otherwise of 1024.
packed_codes_layout choose_codes_layout(const matmul& op, const quantize& dequantize) {
  const weight_sizes sizes(op);
  const bool is_fp32 = op.input("input0")->data_type == VELTDataTypeFloat32;
  const bool has_small_blocks = op.compute_type == VELTDataTypeFloat32 && !is_fp32;
  packed_codes_layout layout;
  layout.matrix = {.n = sizes.n, .k = sizes.k, .block_columns = has_small_blocks ? 512u : 1024u};
  layout.matrix_count = sizes.matrix_count;
  layout.scale_size = element_bytes(op.input("input1")->data_type);
  layout.table_values_per_group = dequantize.find_input("zero_point") ? 2 : 1;
  layout.transposed = op.transpose_y;
  layout.are_offsets_scaled = dequantize.scheme == quantization_scheme::asymmetric_scale_outside;
  return layout;
}

}  // namespace

// Makes the product read 4-bit weights directly, instead of the result of their dequantization. The new constant has
// the codes and scales in the layout of the VXA, a matrix accelerator. `generate_packed_codes` computes its data when
// the graph is written.
bool do_fuse_dequant_matvec(matmul& op) {
  using enum quantization_scheme;
  const auto& dequantize = *find_weight_producer<quantize>(op);
  const quantization_scheme scheme = dequantize.scheme;
  const bool has_symmetric_codes = scheme == symmetric_full || scheme == symmetric_lut;
  if (!has_symmetric_codes && scheme != asymmetric && scheme != asymmetric_scale_outside) {
    reject(op, error, "VELT fuse_dequant_matvec: encountered unexpected dequantization scheme");
    return false;
  }

  const auto layout = std::make_shared<packed_codes_layout>(choose_codes_layout(op, dequantize));
  auto packed = make_packed_constant(op, *dequantize.input("input"), layout->total_size());
  std::vector<ConstantSource::pointer> sources = {constant_source(dequantize, "input"),
                                                  constant_source(dequantize, "scale")};
  if (dequantize.find_input("zero_point")) sources.push_back(constant_source(dequantize, "zero_point"));
  packed->set_generator(generate_packed_codes, std::move(sources), layout);

  fold_vector_bias(op);
  const bool is_fp32 = op.input("input0")->data_type == VELTDataTypeFloat32;
  // The VXA supports 16-bit inputs from its third generation on, which `grouped_int4_input_type_supported` has checked.
  op.preset_kernel_id = is_fp32 ? KERNEL_MATMUL_VXA2_GRP_INT4 : KERNEL_MATMUL_VXA3_GRP_INT4_V2;
  op.transpose_y = false;
  op.group_size_n = int4_matrix::group_size;
  op.has_symmetric_codes = has_symmetric_codes;
  if (Tensor* table = dequantize.find_input("custom_lut")) op.set_input("custom_lut", table);
  op.set_input("input1", op.owner->add_tensor(std::move(packed)));
  return true;
}

// --- 3-bit indices ---------------------------------------------------------------------------------------------------

namespace {

// The layout of packed 3-bit weights: the lookup tables, and then the indices, aligned to 256 bytes.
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
  const ConstantDescriptor &indices = inputs[0], &tables = inputs[1];
  std::fill_n(output.data, tensor_storage_byte_size(output), std::byte{0});
  return three_bit_lut_matvec_pack_lut(layout.matrix, tables.data, output.data) == 0 &&
         three_bit_lut_matvec_pack_indices(layout.matrix, indices.data, output.data + layout.indices_offset()) == 0;
}

three_bit_matrix make_three_bit_matrix(const matmul& op, const block_depalettize& depalettize_op) {
  const weight_sizes sizes(op);
  const std::vector<uint64_t>& blocks = depalettize_op.block_sizes;
  return {.type = op.input("input0")->data_type,
          .compute_type = op.compute_type,
          .n = sizes.n,
          .k = sizes.k,
          .n_block = blocks[blocks.size() - 2],
          .k_block = blocks.back()};
}

}  // namespace

// Whether the weights are 3-bit palette indices that the matrix accelerator (VXA) of the target can read. The indices
// are packed from a row of K indices for each of the N columns, so the weights must be stored as [N, K].
bool matmul_block_depalettize_fusable(const matmul& op) {
  if (!allows_packed_weights(op) || !has_uniform_type(op)) return false;
  if (!op.transpose_y || op.input("input1")->rank() != 2) return false;
  const auto* depalettize_op = find_weight_producer<block_depalettize>(op);
  if (!depalettize_op) return false;
  const Tensor &indices = *depalettize_op->input("input"), &tables = *depalettize_op->input("lut");
  if (indices.data_type != VELTDataTypeUInt3 || !indices.is_constant() || !tables.is_constant()) return false;
  const bool have_tables_scalar_values = tables.rank() == 4 && tables.shape.back() == 1;
  return have_tables_scalar_values &&
         three_bit_lut_matvec_eligible(make_three_bit_matrix(op, *depalettize_op), target_of(op));
}

// Makes the product read 3-bit weights directly, instead of the result of their dequantization. They are indices
// ("input") into lookup tables ("lut"), one for each block of `n_block` x `k_block` weights. The new constant has both
// in the layout of the VXA, a matrix accelerator. `generate_packed_indices` computes its data when the graph is
// written.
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
