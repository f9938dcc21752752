// What a matrix-vector product does with its neighbours.
#include "foundation/target.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/insert_copy.h"
#include "ops/data_movement/permute_op.h"
#include "ops/matmul/join.h"
#include "ops/matmul/matmul_op.h"
#include "ops/matvec/matvec_op.h"
#include "ops/quantization/affine_dequantize_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {

Tensor* as_vector(Subgraph& subgraph, const Operation& op, Tensor* tensor, const Tensor* out) {
  if (tensor->rank() == 1) return tensor;
  const bool is_result = tensor == out;
  const std::string name = (is_result ? "pre_expand(of:" : "squeeze(of:") + std::string(tensor->name()) +
                           ", for: matvec(" + std::string(out->name()) + "))";
  return add_reshaped_copy(subgraph, op, tensor, {tensor->num_elements()}, name, is_result);
}

bool matvec::runs_on_host() const { return get_target_hardware(target_of(*this)).host; }

// --- When it is read ----------------------------------------------------------------------------------

void matvec::prepare_constants() {
  const Tensor* bias = find_input("bias");
  if (runs_on_host() && bias && bias->data_type != VELTDataTypeFloat32) split_bias();
  // Hosts read weights in either order, and those in 8 bits may stay as they are.
  if (!runs_on_host() && !input("matrix")->is_constant() && !transpose && !keep_layout && !int8_weights())
    transpose_at_run_time();
}

// The bias becomes an addition of its own, in the output's type: the product is rounded before.
void matvec::split_bias() {
  Tensor *out = output("output"), *bias = input("bias");
  if (bias->data_type != out->data_type) {
    Tensor* cast = add_clone(*owner, *bias, "cast(" + bias->name() + ", for=matvec_bias)", out->data_type);
    insert_copy(*owner, {"cast", "internal.cast", location}, bias, cast);
    bias = cast;
  }
  Tensor* product = add_clone(*owner, *out, "pre_bias(" + out->name() + ")");
  remove_input("bias");
  set_output("output", product);
  auto add = make_internal<binary_arithmetic>("add", location, "add");
  add->set_input("input0", product);
  add->set_input("input1", bias);
  add->set_output("output", out);
  owner->add_operation(std::move(add));
}

// The operation that restores the matrix, where a small graph is to keep it in 8 bits.
const affine_dequantize* matvec::int8_weights() const {
  const GraphOptionsInternal& options = *owner->options();
  const Tensor *matrix = input("matrix"), *out = output("output");
  if (matrix->is_constant() || transpose || !options.wants_small_graph() ||
      options.get_predefined_optimizations() != PredefinedOptimization::Quorlin ||
      input("vector")->data_type != VELTDataTypeFloat16 || out->data_type != VELTDataTypeFloat16)
    return nullptr;
  const auto* affine = dynamic_cast<const affine_dequantize*>(owner->sole_producer_of(matrix));
  return affine && affine->has_int8_rows() ? affine : nullptr;
}

void matvec::become_matmul(const affine_dequantize& affine) {
  if (find_input("bias")) split_bias();
  Tensor *vector = input("vector"), *out = output("output");
  auto product = make_internal<matmul>("matmul", location);
  product->transpose_y = product->int8_weights = true;
  product->preset_kernel_id = KERNEL_MATMUL_WITH_AFFINE_QUANTIZE_WEIGHT;
  product->set_input("input1", affine.input("quantized_data"));
  for (const char* name : {"zero_point", "scale"}) product->set_input(name, affine.input(name));
  // A single vector is a matrix of one row.
  Subgraph& block = *owner;
  const auto as_matrix = [&](Tensor* tensor, bool is_result) {
    return tensor->rank() > 1 ? tensor
                              : add_reshaped_copy(block, *this, tensor, {1, tensor->shape[0]},
                                             "pre_expand(of:" + std::string(tensor->name()), is_result);
  };
  product->set_input("input0", as_matrix(vector, false));
  block.drop_operation(this);
  product->set_output("output", as_matrix(out, true));
  block.add_operation(std::move(product));
}

void matvec::transpose_at_run_time() {
  Tensor* given = input("matrix");
  set_input("matrix", add_transposed(*owner, *this, given,
                                     "transposed(" + given->name() + ", for=" + output("output")->name() + ")"));
  transpose = true;
}

// --- Later --------------------------------------------------------------------------------------------

bool matvec::find_fusion() {
  return int8_weights() || output_cast() || narrow_weights(*this, "matrix") || sibling() || find_recurrent_step().taken;
}

bool matvec::apply_fusion() {
  // Not when it is read: the model may still be widened to fp32, which the product with weights in 8 bits doesn't know.
  if (const auto* affine = int8_weights()) return become_matmul(*affine), true;
  if (Operation* cast = output_cast()) {
    Tensor* wide = cast->output("output");
    owner->drop_operation(cast);
    set_output("output", wide);
    return true;
  }
  if (Tensor* stored = narrow_weights(*this, "matrix")) return set_input("matrix", stored), true;
  if (matvec* other = sibling()) return join(*other), true;
  return take(find_recurrent_step()), true;
}

// A cast to fp32 that alone reads the output: the product is fp32 before it is rounded.
Operation* matvec::output_cast() const {
  const Tensor* out = output("output");
  if (out->data_type == VELTDataTypeFloat32 || compute_path == dense_with_bias) return nullptr;
  copy* cast = copy_behind(out);
  if (!cast) return nullptr;
  const Tensor* wide = cast->output("output");
  const bool fits = wide->data_type == VELTDataTypeFloat32 && wide->is_contiguous() &&
                    (wide->shape == out->shape || !(wide->has_dynamic_shape() || out->has_dynamic_shape()));
  return fits ? cast : nullptr;
}

namespace {

bool is_row_result(const Tensor& out) {
  return out.rank() >= 2 && std::all_of(out.shape.begin(), out.shape.end() - 2, [](int64_t n) { return n == 1; });
}

}  // namespace

// Another product of the same rows, whose weights are of the same kind: both become one product.
matvec* matvec::sibling() const {
  if (!is_row_result(*output("output"))) return nullptr;
  return find_sibling(*this, "vector", [&](const matvec& other) {
    return has_same_kind(other) && (!runs_on_host() || pays_to_join(other));
  });
}

bool matvec::has_same_kind(const matvec& other) const {
  const auto fit = [](const Tensor* a, const Tensor* b) {
    return a && b ? a != b && a->data_type == b->data_type : a == b;
  };
  const Tensor *w = input("matrix"), *their_w = other.input("matrix"), *out = output("output"),
               *their_out = other.output("output");
  return fit(w, their_w) && fit(out, their_out) &&
         fit(find_input("bias"), other.find_input("bias")) && w->is_constant() == their_w->is_constant() &&
         *w->attribute_strings == *their_w->attribute_strings && inner_size() == other.inner_size() &&
         out->rank() == their_out->rank() && is_row_result(*their_out) && transpose == other.transpose &&
         keep_layout == other.keep_layout && compute_type == other.compute_type && !compute_path && !other.compute_path;
}

// Hosts lose when what is no constant has to be copied together at every run.
bool matvec::pays_to_join(const matvec& other) const {
  const auto is_constant = [](const Operation& op, const char* name) {
    const Tensor* tensor = op.find_input(name);
    return !tensor || tensor->is_constant();
  };
  for (const char* name : {"matrix", "bias"})
    if (!is_constant(*this, name) || !is_constant(other, name)) return false;
  return op::pays_to_join(*input("matrix"), *other.input("matrix"));
}

void matvec::join(matvec& other) {
  joined += other.joined;
  join_products(*this, other, transpose ? 1 : 0, {"matvec", "matrix", "matrix"});
}

}  // namespace velt::graph_compiler::op
