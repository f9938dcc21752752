// Packs constant operands at compile time, in the layout that the kernels of the target read.
#include "graph/compiler/subgraph.h"
#include "kernels/conversion/descriptor_conversion.h"
#include "ops/matmul/back_end.h"
#include "ops/matmul/devices/gemm.h"
#include "ops/matmul/matmul_op.h"

#include <algorithm>
#include <cstring>

namespace velt::graph_compiler::op {
namespace {

// Describes how the matrices of a constant are converted from one storage layout to another.
struct repacking_params final : ComparableParams<repacking_params> {
  StorageInfo source_layout, packed_layout;
  bool is_transposed = false;
  bool operator==(const repacking_params&) const = default;
};

// Computes the data of a packed constant when the graph is written. Converts each matrix of the source, inputs[0], to
// the packed layout. `record` has the `repacking_params` that `repack_constant_input` has set. The last two dimensions
// of `output` are the matrices.
bool generate_repacked_constant(const ConstantDescriptor& output, std::span<const ConstantDescriptor> inputs,
                                const GeneratorParams* record) {
  const auto& repacking = *static_cast<const repacking_params*>(record);
  const ConstantDescriptor& source = inputs[0];
  const size_t row_axis = output.rank() - 2, column_axis = output.rank() - 1;
  const auto rows = static_cast<size_t>(output.shape[row_axis]);
  const auto columns = static_cast<size_t>(output.shape[column_axis]);
  size_t matrix_count = 1;
  for (size_t i = 0; i < row_axis; ++i) matrix_count *= static_cast<size_t>(output.shape[i]);
  const size_t source_matrix_bytes = tensor_storage_byte_size(source) / matrix_count;
  const size_t packed_matrix_bytes = tensor_storage_byte_size(output) / matrix_count;

  std::memset(output.data, 0, tensor_storage_byte_size(output));   // the packed layout has padding, which must be 0
  const auto convert_matrix =
      choose_element_convert_copy(repacking.is_transposed, repacking.source_layout, repacking.packed_layout);
  for (size_t i = 0; i < matrix_count; ++i)
    convert_matrix(columns, rows, source.data + i * source_matrix_bytes, output.data + i * packed_matrix_bytes,
                   repacking.source_layout, repacking.packed_layout);
  return true;
}

// Replaces a constant operand by one in the packed layout of the back end, where K is the first matrix dimension.
// `is_transposed` tells whether K is the last dimension of the operand. Returns false if the operand already has the
// packed layout or can't be packed at compile time.
bool repack_constant_input(matmul& op, const char* input_name, uint64_t row_stride, bool is_transposed,
                           const StorageInfo& packed_storage) {
  const Tensor& operand = *op.input(input_name);
  if (!operand.is_constant() || operand.data_type != packed_storage.data_type || operand.num_elements() == 0)
    return false;
  const uint32_t element_size = element_bytes(operand.data_type);
  auto repacking = std::make_shared<repacking_params>();
  repacking->source_layout = {
      .data_type = operand.data_type, .row_bytes = row_stride * element_size, .alignment = element_size};
  repacking->packed_layout = packed_storage;
  repacking->is_transposed = is_transposed;
  const bool has_conversion = choose_element_convert_copy(is_transposed, repacking->source_layout, packed_storage);
  if (!has_conversion) return false;

  size_list packed_shape = operand.shape;
  if (is_transposed) std::swap(packed_shape[packed_shape.size() - 1], packed_shape[packed_shape.size() - 2]);
  std::unique_ptr<Tensor> packed_tensor = operand.copy_as_plain_tensor();
  packed_tensor->set_name("repacked(" + operand.name() + ", for=" + op.output("output")->name() + ")");
  packed_tensor->set_shape(std::move(packed_shape));
  auto packed_constant = std::make_unique<TensorConstantStriped>(*packed_tensor, packed_storage);
  packed_constant->set_generator(generate_repacked_constant, {static_cast<const TensorConstant&>(operand).source},
                                 std::move(repacking));
  op.set_input(input_name, op.owner->add_tensor(std::move(packed_constant)));
  return true;
}

// Returns the layout in which the back end reads both operands. Its kernels take column-major matrices, so they compute
// the transposed product: their operand a is "input1", and b is "input0". Their m is the number of columns of the
// output, and their n the number of rows. Constants (`keep_a`, `keep_b`) are packed when the model is compiled.
gemm_packing_layout choose_operand_packing(product_back_end back_end, const matmul& op,
                                           const velt_graph_matmul_params& params) {
  const Tensor &x = *op.input("input0"), &y = *op.input("input1");
  if (back_end == product_back_end::sme2)
    return sme2_gemm_packing(y.data_type, x.data_type, params.columns, params.rows);
  return vxa_gemm_packing(back_end, {.m = params.columns,
                                     .n = params.rows,
                                     .k = params.inner,
                                     .keep_a = y.is_constant(),
                                     .keep_b = x.is_constant(),
                                     .transpose_a = params.transpose_y != 0,
                                     .transpose_b = params.transpose_x != 0,
                                     .a = y.data_type,
                                     .b = x.data_type,
                                     .c = op.output("output")->data_type,
                                     .accumulation = params.compute_type});
}

}  // namespace

// Packs constant operands for matrix hardware. Its kernels take column-major matrices, so "input1" is their operand a,
// and "input0" is b.
int matmul::repack_data(TargetUnit unit) {
  const Tensor& weights = *input("input1");
  const uint32_t optimizations = owner->options()->get_predefined_optimizations();
  if (optimizations == PredefinedOptimization::tts_nlp && transpose_y && weights.is_constant() && weights.rank() == 2) {
    transpose_constant_input(*this, "input1");
    transpose_y = false;
  }

  const product_back_end back_end = choose_back_end(*this, unit);
  const bool reads_packed_operands = back_end != product_back_end::intel64 && back_end != product_back_end::neon;
  const bool has_packed_weights = preset_kernel_id || large_n_repack;          // a rewrite has packed them already
  if (!reads_packed_operands || has_packed_weights || has_dynamic_operand(*this)) return 0;
  const velt_graph_matmul_params params = matmul_make_params(*this, dims());
  const gemm_packing_layout packing = choose_operand_packing(back_end, *this, params);
  if (repack_constant_input(*this, "input0", params.left_row_stride, !transpose_x, packing.b)) transpose_x = true;
  if (repack_constant_input(*this, "input1", params.right_row_stride, transpose_y, packing.a)) transpose_y = false;
  create_or_resize_scratch(*this, scratch_bytes(unit));
  return 0;
}

}  // namespace velt::graph_compiler::op
