// Fuses normalizations with other operations: with an activation or addition that follows, and with transposes before
// and after them.
#include "graph/compiler/rewrite.h"
#include "ops/activation/activation_op.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/normalization/normalization_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {

// Returns the activation that can be fused into this normalization, or null if there is none. An activation can't be
// fused after an addition, because kernels apply the activation first.
Operation* normalization::find_fusible_activation() const {
  const Tensor& out = *output("output");
  if (find_input("addend") || activation.function != 0) return nullptr;
  auto* consumer = dynamic_cast<elementwise_activation*>(find_sole_user(&out));
  if (!consumer || consumer->has_parameter_inputs()) return nullptr;
  const Tensor& result = *consumer->output("output");
  if (!result.is_contiguous() || result.shape != out.shape || result.data_type != out.data_type) return nullptr;
  return consumer;
}

// Returns the addition of a tensor with the same static shape and type that can be fused into this normalization, or
// null if there is none.
Operation* normalization::find_fusible_addition() const {
  const Tensor& out = *output("output");
  if (find_input("addend") || out.has_dynamic_shape()) return nullptr;
  auto* consumer = dynamic_cast<binary_arithmetic*>(find_sole_user(&out));
  if (!consumer || consumer->function != VELTArithmeticAdd) return nullptr;
  for (const Tensor* tensor : {consumer->input("input0"), consumer->input("input1"), consumer->output("output")})
    if (tensor->shape != out.shape || tensor->data_type != out.data_type) return nullptr;
  return consumer;
}

// Lets the normalization also compute the operation that follows: an activation, or the addition of another tensor
// (`addend`). The result of that operation becomes the output of the normalization. Returns false if there is no such
// operation.
bool normalization::apply_fusion() {
  if (const auto* consumer = static_cast<const elementwise_activation*>(find_fusible_activation())) {
    activation = consumer->to_activation();
    owner->take_over_output(consumer->output("output"), this, "output");
    return true;
  }
  if (const Operation* addition = find_fusible_addition()) {
    const bool is_first_operand = addition->input("input0") == output("output");
    set_input("addend", addition->input(is_first_operand ? "input1" : "input0"));
    owner->take_over_output(addition->output("output"), this, "output");
    return true;
  }
  return false;
}

// --- Transposes ---------------------------------------------------------------------------------------

namespace {

const permute* as_transpose(const Operation* op) {
  const auto* transpose = dynamic_cast<const permute*>(op);
  return transpose && transpose->kind == "transpose" ? transpose : nullptr;
}

bool are_inverse(const std::vector<int64_t>& a, const std::vector<int64_t>& b) {
  if (a.size() != b.size()) return false;
  for (size_t i = 0; i < a.size(); ++i)
    if (a[size_t(b[i])] != int64_t(i)) return false;
  return true;
}

// Converts axes of a transposed tensor to the corresponding axes of the original tensor.
std::vector<uint64_t> axes_before_transpose(const permute& transpose, const std::vector<uint64_t>& axes) {
  std::vector<uint64_t> original_axes;
  for (const uint64_t axis : axes) original_axes.push_back(uint64_t(transpose.perm[axis]));
  return original_axes;
}

}  // namespace

bool layer_norm::is_between_transposes() const {
  if (find_input("addend")) return false;
  const permute* first_transpose = as_transpose(owner->find_sole_producer(input("input")));
  const permute* second_transpose = as_transpose(find_sole_user(output("output")));
  if (!first_transpose || !second_transpose) return false;
  if (!are_inverse(first_transpose->perm, second_transpose->perm)) return false;
  // Gamma and beta aren't transposed. If one of them exists, the axes must still be in ascending order without the
  // transposes. Otherwise, its values would be applied to the wrong elements.
  const bool has_parameters = find_input("gamma") || find_input("beta");
  return !has_parameters || std::ranges::is_sorted(axes_before_transpose(*first_transpose, axes));
}

bool layer_norm::apply_fusion() {
  if (normalization::apply_fusion()) return true;
  // Otherwise, `find_fusion` has found transposes.
  const permute& first_transpose = *as_transpose(owner->find_sole_producer(input("input")));
  const Operation* second_transpose = find_sole_user(output("output"));
  axes = axes_before_transpose(first_transpose, axes);
  std::ranges::sort(axes);
  set_input("input", first_transpose.input("input"));
  owner->take_over_output(second_transpose->output("output"), this, "output");
  return true;
}

}  // namespace velt::graph_compiler::op
