// Executes the pose network in compiled graphs. The operation has no parameters: all sizes come from its operands.
#include "graph/ir/kernel_info.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/arrange.h"
#include "ops/pose/pose_net.h"

#include <algorithm>
#include <optional>

namespace velt {
namespace {

enum operand : size_t { new_y, new_h, new_c, scratch, weights, c, h, x, operand_count };

// Returns the sizes of the pose network, which the sizes of its operands determine. Returns nullopt if an operand has a
// wrong type, isn't contiguous, or doesn't have the expected number of elements.
std::optional<pose_sizes> find_valid_sizes(const std::array<view, operand_count>& views) {
  constexpr size_t max_size = 1 << 20;           // limits each size, so that the product of three sizes can't overflow
  for (const size_t i : {x, h, new_y})
    if (views[i].rank != 3 || views[i].size[2] == 0 || views[i].size[2] > max_size) return std::nullopt;
  const pose_sizes sizes = {views[x].size[2], views[weights].rank ? views[weights].size[0] : 0, views[h].size[2],
                            views[new_y].size[2]};
  if (sizes.hidden == 0 || sizes.hidden % 64 != 0 || sizes.hidden > 4 * sizes.state) return std::nullopt;
  const size_t state_vector_length = 2 * sizes.state;
  const size_t expected_counts[operand_count] = {sizes.output, state_vector_length, state_vector_length,
                                                 8 * sizes.state, pose_layout(sizes).end, state_vector_length,
                                                 state_vector_length, sizes.input};
  for (size_t i = 0; i < operand_count; ++i) {
    const size_t count = checked_element_count(views[i]).value_or(0);
    const bool has_expected_count =
        // The inputs and outputs of a time step must have exactly the expected size. Scratch memory and weights may be
        // larger.
        i == scratch || i == weights ? count >= expected_counts[i] : count == expected_counts[i];
    if (views[i].data_type != VELTDataTypeFloat32 || !is_packed(views[i]) || !has_expected_count) return std::nullopt;
  }
  return sizes;
}

bool is_valid_operation(const Operands& operands) {
  std::array<view, operand_count> views;
  for (size_t i = 0; i < operand_count; ++i) {
    const IR::SerializedTensor& tensor = operands[i];
    if (!operands.is_static(tensor)) return true;      // if a size is dynamic, the sizes are checked when the graph is
                                                       // executed
    views[i] = make_tensor_shape_view(operands.graph, tensor);
  }
  return find_valid_sizes(views).has_value();
}

int execute_vio_pose_op(const OpCall& call) {
  std::array<view, operand_count> views;
  const auto sizes = load_operand_views(call, views) ? find_valid_sizes(views) : std::nullopt;
  if (!sizes) return call.fail(error, "VELT Pose Execute: wrong size");
  const auto float_data = [&](size_t i) { return static_cast<float*>(views[i].data); };
  return run_pose(pose_layout(*sizes), float_data(weights),
                  {float_data(x), float_data(h), float_data(c), float_data(new_y), float_data(new_h), float_data(new_c),
                   {float_data(scratch), float_data(scratch) + 4 * sizes->state}});
}

// Infers the shapes of the pose network's outputs. The new states have the shapes of the old ones, and y has the shape
// of x with the declared number of outputs.
int deduce_pose_shapes(const ShapeCall& call) {
  for (const size_t i : {new_h, new_c})
    if (const int status = write_output_shape(call, {}, input_sizes(call, h - weights), i)) return status;
  QEF::shape y = input_sizes(call, x - weights);
  if (y.rank != 3 || call.output().rank != 3) return -1;
  y[2] = get_tensor_declared_sizes(call.context, call.output())[2];
  return write_output_shape(call, {}, y);
}

constexpr KernelInfo rows[] = {
    {named<KERNEL_VIO_POSE>, execute_vio_pose_op, deduce_pose_shapes, is_valid_operation, 0, 1, 4, 4},
};

}  // namespace

extern const std::span<const KernelInfo> pose_kernels = rows;

}  // namespace velt
