// Fusions and other rewrites of matrix-vector products.
#include "foundation/target.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/permute_op.h"
#include "ops/matmul/horizontal_fusion.h"
#include "ops/matmul/matmul_op.h"
#include "ops/matvec/matvec_op.h"
#include "ops/quantization/affine_dequantize_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {

Tensor* add_vector_reshape(Subgraph& subgraph, const Operation& op, Tensor* tensor, const Tensor* out) {
  if (tensor->rank() == 1) return tensor;
  const bool is_result = tensor == out;
  const std::string name = (is_result ? "pre_expand(of:" : "squeeze(of:") + std::string(tensor->name()) +
                           ", for: matvec(" + std::string(out->name()) + "))";
  return add_reshaped_copy(subgraph, op, tensor, {tensor->num_elements()}, name, is_result);
}

bool matvec::runs_on_host() const { return get_target_hardware(target_of(*this)).is_host; }

// --- When the operation is created --------------------------------------------------------------------

void matvec::adapt_to_target() {
  const Tensor* bias = find_input("bias");
  if (runs_on_host() && bias && bias->data_type != VELTDataTypeFloat32) replace_bias_with_addition();
  // Devices need the matrix as [K, N]. Weights that are stored as int8 aren't transposed: `replace_with_int8_matmul`
  // reads them as [N, K].
  if (!runs_on_host() && !input("matrix")->is_constant() && !transpose && !keep_layout && !int8_weights())
    insert_matrix_transpose();
}

// Replaces the bias by a separate addition after the product. The product is rounded to the type of the output before
// the bias is added.
void matvec::replace_bias_with_addition() {
  Tensor *out = output("output"), *bias = input("bias");
  if (bias->data_type != out->data_type) {
    Tensor* cast = add_tensor_like(*owner, *bias, "cast(" + bias->name() + ", for=matvec_bias)", out->data_type);
    insert_copy(*owner, {"cast", "internal.cast", location}, bias, cast);
    bias = cast;
  }
  Tensor* product = add_tensor_like(*owner, *out, "pre_bias(" + out->name() + ")");
  remove_input("bias");
  set_output("output", product);
  auto add = make_internal_op<binary_arithmetic>("add", location, "add");
  add->set_input("input0", product);
  add->set_input("input1", bias);
  add->set_output("output", out);
  owner->add_operation(std::move(add));
}

// Returns the operation that dequantizes the int8 matrix, or null. Only applies to small graphs with the predefined
// "Quorlin" optimizations, where a matmul operation reads the int8 weights directly.
const affine_dequantize* matvec::int8_weights() const {
  const GraphOptionsInternal& options = *owner->options();
  const Tensor *matrix = input("matrix"), *out = output("output");
  if (matrix->is_constant() || transpose || !options.wants_small_graph() ||
      options.get_predefined_optimizations() != PredefinedOptimization::Quorlin ||
      input("vector")->data_type != VELTDataTypeFloat16 || out->data_type != VELTDataTypeFloat16)
    return nullptr;
  const auto* dequantize_op = dynamic_cast<const affine_dequantize*>(owner->find_sole_producer(matrix));
  return dequantize_op && dequantize_op->has_scaled_int8_rows() ? dequantize_op : nullptr;
}

void matvec::replace_with_int8_matmul(const affine_dequantize& dequantize_op) {
  if (find_input("bias")) replace_bias_with_addition();
  Tensor *vector = input("vector"), *out = output("output");
  auto product = make_internal_op<matmul>("matmul", location);
  product->transpose_y = product->int8_weights = true;
  product->preset_kernel_id = KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT;
  product->set_input("input1", dequantize_op.input("quantized_data"));
  for (const char* name : {"zero_point", "scale"}) product->set_input(name, dequantize_op.input(name));
  // The matmul operation needs matrices, so a vector becomes a matrix with one row.
  Subgraph& block = *owner;
  const auto add_row_dimension = [&](Tensor* tensor, bool is_result) {
    return tensor->rank() > 1 ? tensor
                              : add_reshaped_copy(block, *this, tensor, {1, tensor->shape[0]},
                                             "pre_expand(of:" + std::string(tensor->name()), is_result);
  };
  product->set_input("input0", add_row_dimension(vector, false));
  block.discard_operation(this);
  product->set_output("output", add_row_dimension(out, true));
  block.add_operation(std::move(product));
}

void matvec::insert_matrix_transpose() {
  Tensor* matrix = input("matrix");
  set_input("matrix", add_transpose(*owner, *this, matrix,
                                    "transposed(" + matrix->name() + ", for=" + output("output")->name() + ")"));
  transpose = true;
}

// --- Fusions ------------------------------------------------------------------------------------------

bool matvec::find_fusion() {
  return int8_weights() || find_output_cast() || find_16_bit_weights(*this, "matrix") || find_fusable_sibling() ||
         find_recurrent_fusion().compute_path;
}

bool matvec::apply_fusion() {
  // Products with int8 weights can't be replaced when the operation is created, because the model may still be
  // converted to fp32. The matmul operation with int8 weights only supports fp16.
  if (const auto* dequantize_op = int8_weights()) return replace_with_int8_matmul(*dequantize_op), true;
  if (Operation* cast = find_output_cast()) {
    Tensor* fp32_output = cast->output("output");
    owner->discard_operation(cast);
    set_output("output", fp32_output);
    return true;
  }
  if (Tensor* weights_16_bit = find_16_bit_weights(*this, "matrix")) return set_input("matrix", weights_16_bit), true;
  if (matvec* other = find_fusable_sibling()) return fuse_sibling(*other), true;
  return apply_recurrent_fusion(find_recurrent_fusion()), true;
}

// Returns the operation that casts the output to fp32, or null. The cast must be the only consumer of the output. The
// matrix-vector product can write fp32 without a cast, since it is computed in fp32 anyway.
Operation* matvec::find_output_cast() const {
  const Tensor* out = output("output");
  if (out->data_type == VELTDataTypeFloat32 || compute_path == dense_with_bias) return nullptr;
  copy* cast = find_consuming_copy(out);
  if (!cast) return nullptr;
  const Tensor* fp32_output = cast->output("output");
  const bool is_supported =
      fp32_output->data_type == VELTDataTypeFloat32 && fp32_output->is_contiguous() &&
      (fp32_output->shape == out->shape || !(fp32_output->has_dynamic_shape() || out->has_dynamic_shape()));
  return is_supported ? cast : nullptr;
}

namespace {

bool has_single_batch_item(const Tensor& out) {
  return out.rank() >= 2 && std::all_of(out.shape.begin(), out.shape.end() - 2, [](int64_t n) { return n == 1; });
}

}  // namespace

// Returns another matrix-vector product that can be fused with this one, or null. Both must have the same vector, and
// weights with the same type, layout and row length.
matvec* matvec::find_fusable_sibling() const {
  if (!has_single_batch_item(*output("output"))) return nullptr;
  return find_sibling(*this, "vector", [&](const matvec& other) {
    return is_compatible_with(other) && (!runs_on_host() || is_fusion_faster(other));
  });
}

bool matvec::is_compatible_with(const matvec& other) const {
  const auto can_be_concatenated = [](const Tensor* a, const Tensor* b) {
    return a && b ? a != b && a->data_type == b->data_type : a == b;
  };
  const Tensor *w = input("matrix"), *other_w = other.input("matrix"), *out = output("output"),
               *other_out = other.output("output");
  return can_be_concatenated(w, other_w) && can_be_concatenated(out, other_out) &&
         can_be_concatenated(find_input("bias"), other.find_input("bias")) &&
         w->is_constant() == other_w->is_constant() && *w->attribute_strings == *other_w->attribute_strings &&
         inner_size() == other.inner_size() && out->rank() == other_out->rank() && has_single_batch_item(*other_out) &&
         transpose == other.transpose && keep_layout == other.keep_layout && compute_type == other.compute_type &&
         !compute_path && !other.compute_path;
}

// Whether fusing this product with `other` is faster on x86. All weights and biases must be constant: otherwise they
// would have to be concatenated at every execution.
bool matvec::is_fusion_faster(const matvec& other) const {
  const auto is_constant_or_absent = [](const Operation& op, const char* name) {
    const Tensor* tensor = op.find_input(name);
    return !tensor || tensor->is_constant();
  };
  for (const char* name : {"matrix", "bias"})
    if (!is_constant_or_absent(*this, name) || !is_constant_or_absent(other, name)) return false;
  return op::is_sibling_fusion_faster(*input("matrix"), *other.input("matrix"));
}

void matvec::fuse_sibling(matvec& other) {
  product_count += other.product_count;
  fuse_siblings(*this, other, transpose ? 1 : 0, {"matvec", "matrix", "matrix"});
}

}  // namespace velt::graph_compiler::op
