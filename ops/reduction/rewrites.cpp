// Fuses a reduction with the transposes before and after it, or with a cast before it, so that these can be removed.
#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/copy_op.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/reduction/records.h"
#include "ops/reduction/reduce_op.h"

#include <algorithm>
#include <array>

namespace velt::graph_compiler::op {
namespace {

// Dimension k of a transposed image is dimension perm[k] of the original one.
using image_axes = std::array<int64_t, 4>;
constexpr image_axes to_channels_last{0, 2, 3, 1}, to_channels_first{0, 3, 1, 2};

// Returns the operation as a transpose, or null if it isn't a transpose with the permutation `perm`.
const permute* as_permute(const Operation* op, const image_axes& perm) {
  const auto* transpose = dynamic_cast<const permute*>(op);
  return transpose && std::ranges::equal(transpose->perm, perm) ? transpose : nullptr;
}

}  // namespace

// Finds two transposes that can be removed, if this reduction uses other axes instead. The first one converts the
// reduction's input to channels-last, and the second one reverts this for the result. Returns the second one, or null
// if there are no such transposes.
Operation* reduce::find_inverse_transpose() const {
  const permute* transpose_before = as_permute(owner->find_sole_producer(input("input")), to_channels_last);
  if (!transpose_before) return nullptr;
  const Tensor& in = *transpose_before->input("input");

  // There may be a reshape between the reduction and the second transpose. It must only add the reduced axes again,
  // with size 1.
  Operation* consumer = find_sole_user(output("output"));
  const bool is_reshaped = dynamic_cast<const reshape*>(consumer);
  if (is_reshaped) {
    if (in.has_dynamic_shape()) return nullptr;
    consumer = find_sole_user(consumer->output("output"));
  }
  if (!as_permute(consumer, to_channels_first)) return nullptr;
  // Without the transposes, the reduction keeps the reduced axes with size 1. `to_channels_last` maps its axes to
  // those of the original image.
  size_list expected_shape = in.shape;
  for (const int64_t axis : axes) expected_shape[static_cast<size_t>(to_channels_last[static_cast<size_t>(axis)])] = 1;
  return consumer->output("output")->shape == expected_shape ? consumer : nullptr;
}

// Returns the cast from fp16 to fp32 whose result only this sum reads, or null if there is none. The sum can read fp16
// elements itself, since it adds them in fp32. Casts of squares are kept, because the patterns of normalizations
// contain them.
const Operation* reduce::find_widening_cast() const {
  const bool can_read_fp16 = find_reduction_kernel(function, VELTDataTypeFloat16) == KERNEL_REDUCE_FP_SUM &&
                             get_target_hardware(target_of(*this)).is_host;
  const Tensor* fp32_input = input("input");
  const auto* cast = dynamic_cast<const copy*>(owner->find_sole_producer(fp32_input));
  if (!can_read_fp16 || !cast || fp32_input->data_type != VELTDataTypeFloat32) return nullptr;
  const Tensor* fp16_input = cast->input("input");
  if (fp16_input->data_type != VELTDataTypeFloat16 || fp16_input->shape != fp32_input->shape) return nullptr;
  const Operation* producer = owner->find_sole_producer(fp16_input);
  const bool is_square = producer && producer->kind == "square";
  return !is_square && find_sole_user(fp32_input) == this ? cast : nullptr;
}

// Applies the fusion that `find_fusion` has found: there is a cast before the sum, or transposes around the reduction.
// Without the cast, the sum has an fp16 input and an fp32 output. `validate` would reject this, but only runs before
// the fusions.
bool reduce::apply_fusion() {
  if (const Operation* cast = find_widening_cast()) {
    set_input("input", cast->input("input"));
    return true;
  }
  // The reduction now reads the image before the first transpose, and reduces the axes from which its axes came. It
  // keeps them with size 1, like the result of the second transpose.
  const Operation* transpose_after = find_inverse_transpose();
  for (int64_t& axis : axes) axis = to_channels_last[static_cast<size_t>(axis)];
  std::ranges::sort(axes);
  keep_dims = true;
  set_input("input", owner->find_sole_producer(input("input"))->input("input"));
  owner->take_over_output(transpose_after->output("output"), this, "output");
  return true;
}

}  // namespace velt::graph_compiler::op
