// Executes the pose network in compiled graphs. The operation has no parameters: all sizes come from its operands.
#include "graph/ir/kernel_info.h"
#include "graph/runtime/shape_routines.h"
#include "ops/data_movement/arrange.h"
#include "ops/pose/pose_net.h"

#include <algorithm>
#include <optional>

namespace velt {
namespace {

// The indices of the operands, in the order that "combo_vio_pose" in combo_op.cpp defines.
enum operand : size_t { new_y, new_h, new_c, scratch, weights, c, h, x, operand_count };
using operand_views = std::array<view, operand_count>;

// Returns the sizes of the pose network, as the last dimensions of its operands and the row length of its weights state
// them. Returns nullopt if the network doesn't support these sizes.
std::optional<pose_sizes> read_network_sizes(const operand_views& views) {
  constexpr size_t max_size = 1 << 20;           // limits each size, so that the product of three sizes can't overflow
  for (const operand i : {x, h, new_y}) {
    if (views[i].rank != 3) return std::nullopt;
    const size_t last_size = views[i].size[2];
    if (last_size == 0 || last_size > max_size) return std::nullopt;
  }
  if (views[weights].rank == 0) return std::nullopt;
  const pose_sizes sizes = {
      .input = views[x].size[2],
      .hidden = views[weights].size[0],
      .state = views[h].size[2],
      .output = views[new_y].size[2]};
  // The weights are stored as a matrix whose first dimension is the size of the hidden layers, a multiple of 64.
  // Outputs of hidden layers are stored in a scratch vector, which is as large as the gates of an LSTM cell.
  const bool has_full_rows = sizes.hidden != 0 && sizes.hidden % 64 == 0;
  const bool fits_scratch_vector = sizes.hidden <= sizes[pose_dimension::gates];
  if (!has_full_rows || !fits_scratch_vector) return std::nullopt;
  return sizes;
}

// Returns the number of elements. Returns 0 if they aren't fp32, aren't contiguous, or their number overflows.
size_t count_contiguous_floats(const view& v) {
  if (v.data_type != VELTDataTypeFloat32 || !is_packed(v)) return 0;
  return checked_element_count(v).value_or(0);
}

// Returns the sizes of the pose network, which the sizes of its operands determine. Returns nullopt if an operand has a
// wrong type, isn't contiguous, or doesn't have the expected number of elements.
std::optional<pose_sizes> find_valid_sizes(const operand_views& views) {
  const std::optional<pose_sizes> sizes = read_network_sizes(views);
  if (!sizes) return std::nullopt;
  if (count_contiguous_floats(views[x]) != sizes->input) return std::nullopt;
  if (count_contiguous_floats(views[new_y]) != sizes->output) return std::nullopt;
  // The states of both LSTM cells are in one vector.
  for (const operand i : {h, c, new_h, new_c})
    if (count_contiguous_floats(views[i]) != 2 * sizes->state) return std::nullopt;
  // The weights and the two scratch vectors may have more memory than they need.
  if (count_contiguous_floats(views[weights]) < pose_layout(*sizes).end) return std::nullopt;
  if (count_contiguous_floats(views[scratch]) < 2 * (*sizes)[pose_dimension::gates]) return std::nullopt;
  return sizes;
}

bool is_valid_operation(const Operands& operands) {
  operand_views views;
  for (size_t i = 0; i < operand_count; ++i) {
    const IR::SerializedTensor& tensor = operands[i];
    // If a size is dynamic, `execute_vio_pose_op` checks the sizes.
    if (!operands.is_static(tensor)) return true;
    views[i] = make_tensor_shape_view(operands.graph, tensor);
  }
  return find_valid_sizes(views).has_value();
}

// Executes a time step of the network. The scratch tensor has two vectors.
int execute_vio_pose_op(const OpCall& call) {
  operand_views views;
  std::optional<pose_sizes> sizes;
  if (load_operand_views(call, views)) sizes = find_valid_sizes(views);
  if (!sizes) return call.fail(error, "VELT Pose Execute: wrong size");
  const auto float_data = [&](operand i) { return static_cast<float*>(views[i].data); };
  float* const first_scratch = float_data(scratch);
  float* const second_scratch = first_scratch + (*sizes)[pose_dimension::gates];
  const pose_step step = {
      .x = float_data(x),
      .h_in = float_data(h),
      .c_in = float_data(c),
      .y = float_data(new_y),
      .h_out = float_data(new_h),
      .c_out = float_data(new_c),
      .scratch = {first_scratch, second_scratch}};
  return run_pose(pose_layout(*sizes), float_data(weights), step);
}

// Infers the shapes of the pose network's outputs. The new states have the shapes of the old ones, and y has the shape
// of x with the declared number of outputs.
int deduce_pose_shapes(const ShapeCall& call) {
  constexpr size_t first_input = weights;        // `input_sizes` counts the operands from here on
  const QEF::shape state_shape = input_sizes(call, h - first_input);
  for (const operand i : {new_h, new_c}) {
    const int status = write_output_shape(call, no_error, state_shape, i);
    if (status != 0) return status;
  }
  QEF::shape y_shape = input_sizes(call, x - first_input);
  if (y_shape.rank != 3 || call.output().rank != 3) return -1;
  y_shape[2] = get_tensor_declared_sizes(call.context, call.output())[2];
  return write_output_shape(call, no_error, y_shape, new_y);
}

constexpr KernelInfo rows[] = {
    verified_by(is_valid_operation, kernel_without_params(named<KERNEL_VIO_POSE>, {.min_outputs = 4, .min_inputs = 4},
                                                          execute_vio_pose_op, deduce_pose_shapes)),
};

}  // namespace

extern const std::span<const KernelInfo> pose_kernels = rows;

}  // namespace velt
