// Chooses the layout in which the weights of `linear` are stored.
#include "foundation/target.h"
#include "frontend/passes/constant_uses.h"
#include "frontend/passes/passes.h"
#include "ops/matmul/back_end.h"
#include "ops/matmul/matmul_op.h"

#include <unordered_set>

namespace velt::graph_compiler {
namespace {

// Whether the operation is a matrix product with constant weights [N, K] that would be faster with [K, N]. This only
// depends on the model, because a graph may be executed on another processor than the one that compiles it.
bool is_faster_with_transposed_weights(const Operation& op) {
  const auto* product = dynamic_cast<const op::matmul*>(&op);
  if (!product || !product->transpose_y || !get_target_hardware(target_of(op)).is_host) return false;
  const bool has_packed_weights = product->preset_kernel_id != 0 || product->large_n_repack;
  const Tensor& weights = *product->input("input1");
  const bool has_constant_matrix = weights.is_constant() && weights.rank() == 2 && weights.is_contiguous();
  if (has_packed_weights || !has_constant_matrix) return false;
  // With fewer rows, [N, K] is faster on some processors. A dynamic number of rows may be small, too.
  constexpr int64_t max_rows_of_small_products = 32;
  const Tensor& result = *product->output("output");
  return result.num_elements() > max_rows_of_small_products * result.shape.back();
}

// Returns the data of a constant, or of the constant that a view refers to. Returns null for other tensors.
const ConstantSource* get_constant_data(const Tensor& tensor) {
  const auto* constant = dynamic_cast<const TensorConstant*>(storage_root(&tensor));
  return constant ? constant->source.get() : nullptr;
}

}  // namespace

void transpose_weights_for_many_rows(Program& program) {
  std::unordered_set<const ConstantSource*, hash_data, is_equal_data> data_in_original_layout;
  for_each_program_operation(program, [&](const Operation& op) {
    const bool can_transpose_weights = is_faster_with_transposed_weights(op);
    for (const auto& [name, tensor] : op.inputs()) {
      const bool keeps_layout = !(can_transpose_weights && name == "input1");
      const ConstantSource* const data = keeps_layout ? get_constant_data(*tensor) : nullptr;
      if (data) data_in_original_layout.insert(data);
    }
  });
  for_each_program_operation(program, [&](Operation& op) {
    if (!is_faster_with_transposed_weights(op)) return;
    if (data_in_original_layout.contains(get_constant_data(*op.input("input1")))) return;
    transpose_constant_input(op, "input1");
    static_cast<op::matmul&>(op).transpose_y = false;
  });
}

}  // namespace velt::graph_compiler
