// What a reduction does with its neighbours: transposes around it go, and a root mean square becomes a normalization.
#include "graph/compiler/rewrite.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/normalization/spatial_norm_op.h"
#include "ops/reduction/reduce_op.h"

#include <velt/functions.h>

#include <algorithm>
#include <array>
#include <cmath>

namespace velt::graph_compiler::op {
namespace {

using image_axes = std::array<int64_t, 4>;
constexpr image_axes channels_last{0, 2, 3, 1}, channels_second{0, 3, 1, 2};

const permute* as_permute(const Operation* op, const image_axes& order) {
  const auto* found = dynamic_cast<const permute*>(op);
  return found && std::ranges::equal(found->perm, order) ? found : nullptr;
}

// The operation that alone reads the output of another one, if it is this function of two tensors.
const binary_arithmetic* function_behind(const Operation* op, uint32_t function) {
  const auto* user = op ? dynamic_cast<const binary_arithmetic*>(sole_user(op->output("output"))) : nullptr;
  return user && user->function == function ? user : nullptr;
}

const Tensor* other_input(const Operation& op, const Tensor* known) {
  return op.input("input0") == known ? op.input("input1") : op.input("input0");
}

}  // namespace

// Images whose channels were put last for the reduction only: the transpose that puts them back, or null.
Operation* reduce::transpose_back() const {
  const permute* before = as_permute(owner->sole_producer_of(input("input")), channels_last);
  Operation* user = before ? sole_user(output("output")) : nullptr;
  const bool is_reshaped = dynamic_cast<const reshape*>(user);
  if (is_reshaped) user = sole_user(user->output("output"));
  if (!as_permute(user, channels_second)) return nullptr;
  // A reshape may do more than bring back what the reduction dropped.
  const Tensor& from = *before->input("input");
  size_list expected = from.shape;
  for (const int64_t axis : axes) expected[static_cast<size_t>(channels_last[static_cast<size_t>(axis)])] = 1;
  return user->output("output")->shape == expected && (!is_reshaped || !from.has_dynamic_shape()) ? user : nullptr;
}

// Whether a factor is the root of n, as precisely as the type writes it down.
bool is_root_of(float factor, float n, VELTDataType type) {
  const float unit = type == VELTDataTypeFloat32 ? 0x1p-22f : type == VELTDataTypeFloat16 ? 0x1p-10f : 0x1p-7f;
  const float root = std::sqrt(n);
  return std::fabs(factor - root) <= unit * root;
}

// x / max(sqrt(sum of squares), bound) * sqrt(n) * scale. The normalization adds its epsilon where this bounds the
// root: that shows next to the bound, so it has to be so small that only rows of zeros come near it.
std::optional<reduce::root_mean_square> reduce::find_root_mean_square() const {
  Tensor* const x = input("input");
  const size_t rank = x->rank();
  if (function != VELTReductionL2Norm || !keep_dims || rank == 0 || !is_floating(x->data_type) ||
      axes != std::vector{static_cast<int64_t>(rank) - 1})
    return std::nullopt;
  constexpr float largest_bound = 1.02e-6f;      // 1e-6 in any type
  const auto n = static_cast<float>(x->shape.back());
  const Operation* bounded = function_behind(this, VELTArithmeticMax);
  const Operation* quotient = function_behind(bounded, VELTArithmeticDiv);
  const Operation* scaled = function_behind(quotient, VELTArithmeticMul);
  const Operation* result = function_behind(scaled, VELTArithmeticMul);
  if (!result || quotient->input("input0") != x || quotient->input("input1") != bounded->output("output"))
    return std::nullopt;
  const Tensor* const bound = other_input(*bounded, output("output"));
  const Tensor* const factor = other_input(*scaled, quotient->output("output"));
  Tensor* const scale = const_cast<Tensor*>(other_input(*result, scaled->output("output")));
  const std::optional<float> b = scalar_constant(bound), f = scalar_constant(factor);
  const bool fits =
      scale->rank() == 0 || (scale->rank() == 1 && (scale->shape[0] == 1 || scale->shape[0] == x->shape.back()));
  if (!b || !f || bound->rank() != 0 || factor->rank() > 1 || !(*b >= 0 && *b <= largest_bound) ||
      !is_root_of(*f, n, x->data_type) || !fits || scale->data_type != x->data_type ||
      result->output("output")->shape != x->shape)
    return std::nullopt;
  return root_mean_square{scale, result->output("output"), *b * *b / n};
}

bool reduce::find_fusion() { return transpose_back() || find_root_mean_square(); }

bool reduce::apply_fusion() {
  if (const Operation* back = transpose_back()) {
    for (int64_t& axis : axes) axis = channels_last[static_cast<size_t>(axis)];
    std::ranges::sort(axes);
    keep_dims = true;
    set_input("input", owner->sole_producer_of(input("input"))->input("input"));
    owner->take_over_output(back->output("output"), this, "output");
    return true;
  }
  const std::optional<root_mean_square> found = find_root_mean_square();
  if (!found) return false;
  auto norm = std::make_unique<spatial_norm>("rms_norm");
  norm->kind = "rms_norm";
  norm->type = "internal.rms_norm";
  norm->location = location;
  norm->epsilon = found->epsilon;
  norm->set_input("input", input("input"));
  norm->set_input("scale", found->scale);
  replace(std::move(norm), "output", found->output);
  return true;
}

}  // namespace velt::graph_compiler::op
