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
  const std::string prefix = is_result ? "pre_expand(of:" : "squeeze(of:";
  const std::string name = prefix + tensor->name() + ", for: matvec(" + out->name() + "))";
  const auto role = is_result ? operand_role::output : operand_role::input;
  return add_reshaped_copy(subgraph, op, role, tensor, {tensor->num_elements()}, name);
}

bool matvec::runs_on_host() const { return get_target_hardware(target_of(*this)).is_host; }

// --- When the operation is created --------------------------------------------------------------------

void matvec::adapt_to_target() {
  if (runs_on_host()) {
    const Tensor* bias = find_input("bias");
    if (bias && bias->data_type != VELTDataTypeFloat32) replace_bias_with_addition();
    return;
  }
  // Devices need the matrix as [K, N]. Weights that are stored as int8 aren't transposed: `replace_with_int8_matmul`
  // reads them as [N, K].
  if (!input("matrix")->is_constant() && !transpose && !keep_layout && !int8_weights()) insert_matrix_transpose();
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
  if (!options.wants_small_graph()) return nullptr;
  if (options.get_predefined_optimizations() != PredefinedOptimization::Quorlin) return nullptr;
  const Tensor *matrix = input("matrix"), *out = output("output");
  if (matrix->is_constant() || transpose) return nullptr;
  if (input("vector")->data_type != VELTDataTypeFloat16 || out->data_type != VELTDataTypeFloat16) return nullptr;
  const auto* dequantize_op = dynamic_cast<const affine_dequantize*>(owner->find_sole_producer(matrix));
  return dequantize_op && dequantize_op->has_scaled_int8_rows() ? dequantize_op : nullptr;
}

// Returns an input or output of a product as a matrix. A vector becomes a matrix with one row.
static Tensor* add_row_dimension(Subgraph& block, const Operation& op, Tensor* tensor, operand_role role) {
  if (tensor->rank() > 1) return tensor;
  const std::string name = "pre_expand(of:" + std::string(tensor->name());
  return add_reshaped_copy(block, op, role, tensor, {1, tensor->shape[0]}, name);
}

// Replaces this operation by a matrix product that reads the int8 weights directly, instead of the result of
// `dequantize_op`. Each row of weights has a zero point and a scale. Vectors become matrices with one row, and the bias
// a separate addition.
void matvec::replace_with_int8_matmul(const affine_dequantize& dequantize_op) {
  if (find_input("bias")) replace_bias_with_addition();
  Tensor *vector = input("vector"), *out = output("output");
  auto product = make_internal_op<matmul>("matmul", location);
  product->transpose_y = true;
  product->int8_weights = true;
  product->preset_kernel_id = KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT;
  product->set_input("input1", dequantize_op.input("quantized_data"));
  for (const char* name : {"zero_point", "scale"}) product->set_input(name, dequantize_op.input(name));
  Subgraph& block = *owner;
  product->set_input("input0", add_row_dimension(block, *this, vector, operand_role::input));
  block.discard_operation(this);
  product->set_output("output", add_row_dimension(block, *this, out, operand_role::output));
  block.add_operation(std::move(product));
}

void matvec::insert_matrix_transpose() {
  Tensor* matrix = input("matrix");
  const std::string name = "transposed(" + matrix->name() + ", for=" + output("output")->name() + ")";
  set_input("matrix", add_transpose(*owner, *this, matrix, name));
  transpose = true;
}

// --- Fusions ------------------------------------------------------------------------------------------

bool matvec::find_fusion() {
  return int8_weights() || find_output_cast() || find_matrix_before_transposition() ||
         find_16_bit_weights(*this, "matrix") || find_fusable_sibling() || find_recurrent_fusion().compute_path;
}

// Applies the first fusion that is possible. The compiler only calls this if `find_fusion` has found one, so the graph
// always changes. Each condition in `find_fusion` needs a branch here.
bool matvec::apply_fusion() {
  // Products with int8 weights can't be replaced when the operation is created, because the model may still be
  // converted to fp32. The matmul operation with int8 weights only supports fp16.
  if (const auto* dequantize_op = int8_weights()) {
    replace_with_int8_matmul(*dequantize_op);
  } else if (Operation* cast = find_output_cast()) {
    Tensor* fp32_output = cast->output("output");
    owner->discard_operation(cast);
    set_output("output", fp32_output);
  } else if (Tensor* original_matrix = find_matrix_before_transposition()) {
    set_input("matrix", original_matrix);
    transpose = false;
    uniform_sums = true;
  } else if (Tensor* weights_16_bit = find_16_bit_weights(*this, "matrix")) {
    set_input("matrix", weights_16_bit);
  } else if (matvec* sibling = find_fusable_sibling()) {
    fuse_sibling(*sibling);
  } else {
    apply_recurrent_fusion(find_recurrent_fusion());
  }
  return true;
}

// Returns the operation that casts the output to fp32, or null. The cast must be the only consumer of the output. The
// matrix-vector product can write fp32 without a cast, since it is computed in fp32 anyway.
Operation* matvec::find_output_cast() const {
  const Tensor* out = output("output");
  if (out->data_type == VELTDataTypeFloat32 || compute_path == dense_with_bias) return nullptr;
  copy* cast = find_consuming_copy(out);
  if (!cast) return nullptr;
  const Tensor* fp32_output = cast->output("output");
  if (fp32_output->data_type != VELTDataTypeFloat32 || !fp32_output->is_contiguous()) return nullptr;
  const bool has_static_shapes = !fp32_output->has_dynamic_shape() && !out->has_dynamic_shape();
  return fp32_output->shape == out->shape || has_static_shapes ? cast : nullptr;
}

// If the matrix is the transpose of another one, returns the other one, provided that reading it is faster than
// transposing it. Otherwise returns null. The compiler transposes constants itself.
Tensor* matvec::find_matrix_before_transposition() const {
  const Tensor* matrix = input("matrix");
  if (!transpose || !runs_on_host() || has_dynamic_size() || !find_sole_user(matrix)) return nullptr;
  // The product can't work in place, so it needs a copy if an output of the function may share the memory of an input.
  if (!owner->options()->shared_io.empty()) return nullptr;
  // The transposition takes time for each weight. Without it, each result takes longer. So the sums must have this many
  // terms for each vector that is multiplied.
  constexpr uint64_t min_terms_per_vector = 16;
  const matvec_sizes product_sizes = sizes();
  if (product_sizes.k < min_terms_per_vector * product_sizes.rows) return nullptr;

  const auto* transposition = dynamic_cast<const permute*>(owner->find_sole_producer(matrix));
  if (!transposition || transposition->perm != std::vector<int64_t>{1, 0}) return nullptr;
  Tensor* original_matrix = transposition->input("input");
  const bool is_readable = !original_matrix->is_constant() && original_matrix->is_contiguous();
  return is_readable ? original_matrix : nullptr;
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

// Whether the weights, biases and outputs of both products can be concatenated along the columns. The caller has
// checked already that this product has a single batch item. Products with a common weight or bias tensor aren't fused,
// because the concatenation would contain the tensor twice.
bool matvec::is_compatible_with(const matvec& other) const {
  const auto can_be_concatenated = [](const Tensor* a, const Tensor* b) {
    if (!a || !b) return a == b;                       // both products lack the tensor
    return a != b && a->data_type == b->data_type;
  };
  const Tensor *w = input("matrix"), *other_w = other.input("matrix");
  const Tensor *out = output("output"), *other_out = other.output("output");
  if (!can_be_concatenated(w, other_w) || !can_be_concatenated(out, other_out)) return false;
  if (!can_be_concatenated(find_input("bias"), other.find_input("bias"))) return false;
  if (w->is_constant() != other_w->is_constant() || *w->attribute_strings != *other_w->attribute_strings) return false;
  if (inner_size() != other.inner_size() || out->rank() != other_out->rank()) return false;
  const bool have_equal_settings =
      transpose == other.transpose && uniform_sums == other.uniform_sums && keep_layout == other.keep_layout &&
      compute_type == other.compute_type;
  const bool has_recurrent_kernel = compute_path != product_only || other.compute_path != product_only;
  return have_equal_settings && !has_recurrent_kernel && has_single_batch_item(*other_out);
}

// Whether fusing this product with `other` is faster on x86. All weights and biases must be constant: otherwise they
// would have to be concatenated at every execution.
bool matvec::is_fusion_faster(const matvec& other) const {
  for (const matvec* op : {this, &other})
    for (const char* name : {"matrix", "bias"}) {
      const Tensor* tensor = op->find_input(name);
      if (tensor && !tensor->is_constant()) return false;
    }
  return is_sibling_fusion_faster(*input("matrix"), *other.input("matrix"));
}

void matvec::fuse_sibling(matvec& other) {
  product_count += other.product_count;
  const size_t column_axis = transpose ? 1 : 0;
  fuse_siblings(*this, other, column_axis, {.family = "matvec", .weights = "matrix", .weights_label = "matrix"});
}

}  // namespace velt::graph_compiler::op
