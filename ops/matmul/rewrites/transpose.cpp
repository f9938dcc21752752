// Rewrites of products whose operands are transposed.
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/permute_op.h"
#include "ops/matmul/rewrites/rewrites.h"

#include <algorithm>
#include <numeric>

namespace velt::graph_compiler::op {
namespace {

// The products that read a tensor as transposed weights, each once.
std::vector<matmul*> readers_of_transposed(const Tensor& weights) {
  std::vector<matmul*> readers;
  for (Operation* user : weights.owner->users_of(&weights)) {
    auto* product = dynamic_cast<matmul*>(user);
    if (product && product->transpose_y && product->input("input1") == &weights &&
        std::ranges::count(readers, product) == 0)
      readers.push_back(product);
  }
  return readers;
}

}  // namespace

// --- One transposition for all -------------------------------------------------------------------------------------

bool matmul_transposed_weights_shared(const matmul& op) {
  const Tensor& weights = *op.input("input1");
  return op.owner->options()->get_predefined_optimizations() == PredefinedOptimization::WaveRNN && op.transpose_y &&
         weights.rank() >= 2 && !weights.is_constant() && weights.owner == op.owner &&
         readers_of_transposed(weights).size() >= 2;
}

bool do_share_transposed_weights(matmul& op) {
  Tensor* weights = op.input("input1");
  const size_t rank = weights->rank();
  Tensor* turned = add_clone(*op.owner, *weights,
                             "transpose(of:" + weights->name() + ", for: matmul(" + op.output("output")->name() + "))");
  size_list shape = weights->shape;
  std::swap(shape[rank - 1], shape[rank - 2]);
  turned->set_shape(std::move(shape));
  auto turning = std::make_unique<permute>();
  turning->kind = "permute";
  turning->type = "internal.permute";
  turning->location = op.location;
  turning->perm.resize(rank);
  std::iota(turning->perm.begin(), turning->perm.end(), 0);
  std::swap(turning->perm[rank - 1], turning->perm[rank - 2]);
  turning->set_input("input", weights);
  turning->set_output("output", turned);
  const std::vector<matmul*> readers = readers_of_transposed(*weights);
  op.owner->add(std::move(turning));
  for (matmul* reader : readers) {
    reader->set_input("input1", turned);
    reader->transpose_y = false;
  }
  return true;
}

}  // namespace velt::graph_compiler::op
