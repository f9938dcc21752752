// Rewrites of matrix products with transposed or permuted operands.
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/permute_op.h"
#include "ops/matmul/horizontal_fusion.h"
#include "ops/matmul/rewrites/rewrites.h"
#include "ops/matmul/strided_matmul_op.h"

#include <algorithm>
#include <unordered_set>

namespace velt::graph_compiler::op {
namespace {

// Returns the products among `users` that read `weights` as transposed weights, without duplicates.
std::vector<matmul*> find_transposed_consumers(const Tensor& weights, auto&& users) {
  std::vector<matmul*> consumers;
  std::unordered_set<const Operation*> seen;
  for (Operation* user : users) {
    auto* product = dynamic_cast<matmul*>(user);
    if (product && product->transpose_y && product->input("input1") == &weights && seen.insert(product).second)
      consumers.push_back(product);
  }
  return consumers;
}

}  // namespace

// --- Sharing a transposition ---------------------------------------------------------------------------------------

bool matmul_transposed_weights_shared(const matmul& op) {
  if (op.owner->options()->get_predefined_optimizations() != PredefinedOptimization::WaveRNN) return false;
  const Tensor& weights = *op.input("input1");
  if (!op.transpose_y || weights.rank() < 2 || weights.is_constant() || weights.owner != op.owner) return false;
  return find_transposed_consumers(weights, fusion_candidates(op, &weights)).size() >= 2;
}

bool do_share_transposed_weights(matmul& op) {
  Tensor* weights = op.input("input1");
  const std::vector<matmul*> consumers = find_transposed_consumers(*weights, op.owner->users_of(weights));
  const std::string name = "transpose(of:" + weights->name() + ", for: matmul(" + op.output("output")->name() + "))";
  Tensor* transposed_weights = add_transpose(*op.owner, op, weights, name);
  for (matmul* consumer : consumers) {
    consumer->set_input("input1", transposed_weights);
    consumer->transpose_y = false;
  }
  return true;
}

// --- Reading permuted operands in place ----------------------------------------------------------------------------

namespace {

// Returns the permutation that computes an operand, or null if the product can't read the original tensor instead. The
// operand must have no other consumer, and the last dimension before the permutation must be a matrix dimension, so
// that rows stay contiguous.
const permute* find_foldable_permute(const matmul& op, const char* input_name) {
  const Tensor* tensor = op.input(input_name);
  if (!find_sole_user(tensor)) return nullptr;
  const auto* producer = dynamic_cast<const permute*>(op.owner->find_sole_producer(tensor));
  if (!producer || producer->input("input")->strides.back() != 1) return nullptr;
  const auto last_axis = static_cast<int64_t>(tensor->rank()) - 1;
  const bool is_last_axis_in_matrix =
      producer->perm[last_axis] == last_axis || producer->perm[last_axis - 1] == last_axis;
  return is_last_axis_in_matrix ? producer : nullptr;
}

}  // namespace

bool matmul_permute_to_strided_fusable(const matmul& op) {
  if (op.owner->options()->get_predefined_optimizations() == PredefinedOptimization::WaveRNN) return false;
  if (op.large_n_repack || op.preset_kernel_id || op.find_input("bias")) return false;
  const size_t rank = op.output("output")->rank();
  const bool have_equal_ranks = op.input("input0")->rank() == rank && op.input("input1")->rank() == rank;
  if (rank <= 2 || !have_equal_ranks) return false;
  return find_foldable_permute(op, "input0") || find_foldable_permute(op, "input1");
}

// Replaces the product by one that reads its operands as they were before a permutation. The new product stores which
// dimension of each operand is the row, the column, the inner or a batch dimension. For example, a permutation with
// perm = {0, 2, 1, 3} has moved dimension 2 of the original tensor to dimension 1. If dimension 1 was a batch dimension
// of the product, it is now dimension 2.
bool do_fold_permute_into_strided_matmul(matmul& op) {
  const size_t rank = op.output("output")->rank();
  product_dims dims = matmul_dims(rank, rank, op.transpose_y, op.transpose_x);
  auto strided = make_internal_op<strided_matmul>("strided_matmul", op.location);
  strided->compute_type = op.compute_type;
  // Makes the new product read the original tensor, and converts the dimensions of the permuted one.
  const auto bypass_permute = [&](const char* input_name, int64_t& first_matrix_dim, int64_t& second_matrix_dim,
                                  int64_t(&batch_dims)[8]) {
    const permute* producer = find_foldable_permute(op, input_name);
    strided->set_input(input_name, producer ? producer->input("input") : op.input(input_name));
    if (!producer) return;
    first_matrix_dim = producer->perm[first_matrix_dim];
    second_matrix_dim = producer->perm[second_matrix_dim];
    for (size_t i = 0; i + 2 < rank; ++i) batch_dims[i] = producer->perm[batch_dims[i]];
  };
  bypass_permute("input0", dims.left_row, dims.left_inner, dims.left_batch);
  bypass_permute("input1", dims.right_column, dims.right_inner, dims.right_batch);
  strided->dims = dims;
  replace_producer(std::move(strided), "output", op.output("output"));
  return true;
}

}  // namespace velt::graph_compiler::op
