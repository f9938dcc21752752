// The kernel of the pose network. It has no parameters: everything comes from its operands.
#include "graph/ir/kernel_row.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/arrange.h"
#include "ops/pose/pose_net.h"

#include <algorithm>
#include <optional>

namespace velt {
namespace {

enum operand : size_t { new_y, new_h, new_c, scratch, weights, c, h, x, operand_count };

// The network's sizes, when all operands have the elements that it touches, and no others.
std::optional<pose_sizes> read_sizes(const std::array<view, operand_count>& views) {
  constexpr size_t most = 1 << 20;               // products of three stay far from overflowing
  for (const size_t i : {x, h, new_y})
    if (views[i].rank != 3 || views[i].size[2] == 0 || views[i].size[2] > most) return std::nullopt;
  const pose_sizes sizes = {views[x].size[2], views[weights].rank ? views[weights].size[0] : 0, views[h].size[2],
                            views[new_y].size[2]};
  if (sizes.w == 0 || sizes.w % 64 != 0 || sizes.w > 4 * sizes.h) return std::nullopt;
  const size_t states = 2 * sizes.h;
  const size_t needed[operand_count] = {sizes.o, states, states, 8 * sizes.h, pose_layout(sizes).end,
                                        states,  states, sizes.x};
  for (size_t i = 0; i < operand_count; ++i) {
    const size_t count = checked_element_count(views[i]).value_or(0);
    const bool has_room = i == scratch || i == weights ? count >= needed[i] : count == needed[i];     // for one step
    if (views[i].data_type != VELTDataTypeFloat32 || !is_packed(views[i]) || !has_room) return std::nullopt;
  }
  return sizes;
}

bool verify(const Operands& operands) {
  std::array<view, operand_count> views;
  for (size_t i = 0; i < operand_count; ++i) {
    const IR::SerializedTensor& tensor = operands[i];
    if (!operands.is_static(tensor)) return true;      // the run will tell
    views[i] = make_tensor_shape_view(operands.graph, tensor);
  }
  return read_sizes(views).has_value();
}

int execute_vio_pose_op(const OpCall& call) {
  std::array<view, operand_count> views;
  const auto sizes = load_views(call, views) ? read_sizes(views) : std::nullopt;
  if (!sizes) return call.fail(error, "VELT Pose Execute: wrong size");
  const auto floats = [&](size_t i) { return static_cast<float*>(views[i].data); };
  return run_pose(pose_layout(*sizes), floats(weights),
                  {floats(x), floats(h), floats(c), floats(new_y), floats(new_h), floats(new_c),
                   {floats(scratch), floats(scratch) + 4 * sizes->h}});
}

// Sizes that a model leaves open are those of the old states, and of the input.
int deduce_pose_shapes(const ShapeCall& call) {
  for (const size_t i : {new_h, new_c})
    if (const int status = write_sizes(call, {}, input_sizes(call, h - weights), i)) return status;
  QEF::shape y = input_sizes(call, x - weights);
  if (y.rank != 3 || call.output().rank != 3) return -1;
  y[2] = get_tensor_declared_sizes(call.context, call.output())[2];
  return write_sizes(call, {}, y);
}

constexpr KernelRow rows[] = {
    {named<KERNEL_VIO_POSE>, execute_vio_pose_op, deduce_pose_shapes, verify, 0, 1, 4, 4},
};

}  // namespace

extern const std::span<const KernelRow> pose_kernels = rows;

}  // namespace velt
