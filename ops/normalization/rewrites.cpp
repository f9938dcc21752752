// What a normalization does with its neighbours: an activation, a residual and two transposes become part of it.
#include "graph/compiler/rewrite.h"
#include "ops/activation/activation_op.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/normalization/normalization_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {

// The kernels apply the activation first and add then.
Operation* normalization::activation_behind() const {
  const Tensor& out = *output("output");
  if (find_input("addend") || activation.function != 0) return nullptr;
  auto* user = dynamic_cast<elementwise_activation*>(sole_user(&out));
  if (!user || user->has_parameter_inputs()) return nullptr;
  const Tensor& result = *user->output("output");
  return result.is_contiguous() && result.shape == out.shape && result.data_type == out.data_type ? user : nullptr;
}

Operation* normalization::sum_behind() const {
  const Tensor& out = *output("output");
  if (find_input("addend")) return nullptr;
  auto* user = dynamic_cast<binary_arithmetic*>(sole_user(&out));
  if (!user || user->function != VELTArithmeticAdd || out.has_dynamic_shape()) return nullptr;
  for (const Tensor* tensor : {user->input("input0"), user->input("input1"), user->output("output")})
    if (tensor->shape != out.shape || tensor->data_type != out.data_type) return nullptr;
  return user;
}

bool normalization::apply_fusion() {
  if (const auto* user = static_cast<const elementwise_activation*>(activation_behind())) {
    activation = user->fused();
    owner->take_over_output(user->output("output"), this, "output");
    return true;
  }
  if (const Operation* sum = sum_behind()) {
    Tensor* first = sum->input("input0");
    set_input("addend", first == output("output") ? sum->input("input1") : first);
    owner->take_over_output(sum->output("output"), this, "output");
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

// The axes of a transposed tensor, in the tensor before.
std::vector<uint64_t> axes_before(const permute& transpose, const std::vector<uint64_t>& axes) {
  std::vector<uint64_t> before;
  for (const uint64_t axis : axes) before.push_back(uint64_t(transpose.perm[axis]));
  return before;
}

}  // namespace

bool layer_norm::is_between_transposes() const {
  const permute *before = as_transpose(owner->sole_producer_of(input("input"))),
                *behind = as_transpose(sole_user(output("output")));
  if (!before || !behind || !are_inverse(before->perm, behind->perm) || find_input("addend")) return false;
  // Gamma and beta keep their order.
  return (!find_input("gamma") && !find_input("beta")) || std::ranges::is_sorted(axes_before(*before, axes));
}

bool layer_norm::apply_fusion() {
  if (normalization::apply_fusion()) return true;
  const permute& before = *as_transpose(owner->sole_producer_of(input("input")));
  const Operation* behind = sole_user(output("output"));
  axes = axes_before(before, axes);
  std::ranges::sort(axes);
  set_input("input", before.input("input"));
  owner->take_over_output(behind->output("output"), this, "output");
  return true;
}

}  // namespace velt::graph_compiler::op
