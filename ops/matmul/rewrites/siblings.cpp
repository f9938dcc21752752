// Products that share their left operand, as queries, keys and values do, are one product of joined weights. Two at a
// time; a third one joins when the graph is looked at again.
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "ops/matmul/join.h"
#include "ops/matmul/rewrites/rewrites.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

bool is_plain(const matmul& op) {
  return !op.preset_kernel_id && !op.large_n_repack && !op.input("input0")->has_dynamic_shape();
}

// Equal but for the last two sizes.
bool have_equal_batches(const Tensor& a, const Tensor& b) {
  return a.rank() == b.rank() && a.data_type == b.data_type &&
         std::equal(a.shape.begin(), a.shape.end() - 2, b.shape.begin());
}

bool biases_join(const Tensor* a, const Tensor* b) {
  if (!a || !b) return a == b;
  return a->data_type == b->data_type && a->rank() == b->rank() && !a->is_same_as(*b);
}

matmul* sibling_of(const matmul& op) {
  const Tensor &weights = *op.input("input1"), &out = *op.output("output");
  // This processor gains less from a wider product than it takes to join computed weights at every run.
  const bool on_host = !get_target_hardware(target_of(op)).device;
  if (!is_plain(op) || (!weights.is_constant() && on_host)) return nullptr;
  const bool have_other_readers = on_host && op.owner->program()->functions.size() > 1;
  return find_sibling(op, "input0", [&](const matmul& other) {
    const Tensor& other_weights = *other.input("input1");
    return is_plain(other) && &other_weights != &weights && other_weights.is_constant() == weights.is_constant() &&
           (!have_other_readers || pays_to_join(weights, other_weights)) &&
           other.transpose_x == op.transpose_x && other.transpose_y == op.transpose_y &&
           other.compute_type == op.compute_type && have_equal_batches(out, *other.output("output")) &&
           have_equal_batches(weights, other_weights) && biases_join(op.find_input("bias"), other.find_input("bias"));
  });
}

}  // namespace

bool matmul_has_input_siblings(const matmul& op) { return sibling_of(op); }

bool do_fuse_input_mutual_matmul(matmul& op) {
  const size_t column_axis = op.input("input1")->rank() - (op.transpose_y ? 2 : 1);
  matmul& other = *sibling_of(op);
  op.joined += other.joined;
  join_products(op, other, column_axis, {"matmul", "input1", "weight"});
  return true;
}

}  // namespace velt::graph_compiler::op
