// What a reduction does with its neighbours: transposes around it go.
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/reduction/reduce_op.h"

#include <algorithm>
#include <array>

namespace velt::graph_compiler::op {
namespace {

using image_axes = std::array<int64_t, 4>;
constexpr image_axes channels_last{0, 2, 3, 1}, channels_second{0, 3, 1, 2};

const permute* as_permute(const Operation* op, const image_axes& order) {
  const auto* found = dynamic_cast<const permute*>(op);
  return found && std::ranges::equal(found->perm, order) ? found : nullptr;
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

bool reduce::apply_fusion() {
  const Operation* back = transpose_back();
  for (int64_t& axis : axes) axis = channels_last[static_cast<size_t>(axis)];
  std::ranges::sort(axes);
  keep_dims = true;
  set_input("input", owner->sole_producer_of(input("input"))->input("input"));
  owner->take_over_output(back->output("output"), this, "output");
  return true;
}

}  // namespace velt::graph_compiler::op
