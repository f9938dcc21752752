// Fuses matrix products with the same left operand, such as those for queries, keys and values, into a product with
// concatenated weights. Each rewrite fuses two products. Further products are fused in the next traversal of the graph.
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "ops/matmul/horizontal_fusion.h"
#include "ops/matmul/rewrites/rewrites.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

bool has_fusable_kernel(const matmul& op) {
  return !op.preset_kernel_id && !op.large_n_repack && !op.input("input0")->has_dynamic_shape();
}

// Whether two tensors have the same type, rank and batch dimensions.
bool have_equal_batches(const Tensor& a, const Tensor& b) {
  return a.rank() == b.rank() && a.data_type == b.data_type &&
         std::equal(a.shape.begin(), a.shape.end() - 2, b.shape.begin());
}

bool are_biases_compatible(const Tensor* a, const Tensor* b) {
  if (!a || !b) return a == b;
  return a->data_type == b->data_type && a->rank() == b->rank() && !a->is_same_as(*b);
}

// Whether both products can be computed by one kernel call, apart from their weights and biases.
bool have_equal_settings(const matmul& a, const matmul& b) {
  return a.transpose_x == b.transpose_x && a.transpose_y == b.transpose_y && a.compute_type == b.compute_type;
}

// Returns another product with the same left operand, "input0", that can be fused with `op`, or null. The fused product
// has the columns of both, so the weights and biases must have the same types and batch dimensions.
matmul* find_matmul_sibling(const matmul& op) {
  const Tensor &weights = *op.input("input1"), &out = *op.output("output");
  // On x86, only constant weights are concatenated. Concatenating other weights at each execution takes longer than a
  // wider product saves.
  const bool is_host = !get_target_hardware(target_of(op)).is_device;
  if (!has_fusable_kernel(op) || (!weights.is_constant() && is_host)) return nullptr;
  // If another function of the model reads the original weights, the graph stores them in addition to the fused ones.
  const bool may_duplicate_weights = is_host && op.owner->program()->functions.size() > 1;
  const auto is_compatible = [&](const matmul& other) {
    const Tensor& other_weights = *other.input("input1");
    if (&other_weights == &weights || other_weights.is_constant() != weights.is_constant()) return false;
    if (may_duplicate_weights && !is_sibling_fusion_faster(weights, other_weights)) return false;
    return has_fusable_kernel(other) && have_equal_settings(op, other) &&
           have_equal_batches(out, *other.output("output")) && have_equal_batches(weights, other_weights) &&
           are_biases_compatible(op.find_input("bias"), other.find_input("bias"));
  };
  return find_sibling(op, "input0", is_compatible);
}

}  // namespace

bool matmul_has_input_siblings(const matmul& op) { return find_matmul_sibling(op); }

bool do_fuse_input_mutual_matmul(matmul& op) {
  const size_t column_axis = op.input("input1")->rank() - (op.transpose_y ? 2 : 1);
  matmul& other = *find_matmul_sibling(op);
  op.product_count += other.product_count;
  fuse_siblings(op, other, column_axis, {.family = "matmul", .weights = "input1", .weights_label = "weight"});
  return true;
}

}  // namespace velt::graph_compiler::op
