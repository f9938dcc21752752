#pragma once

#include "graph/runtime/op_call.h"
#include "ops/convolution/records.h"

namespace velt {

// The padding that a model only calls "same", in front and behind, for sizes that are known by now.
constexpr std::pair<int64_t, int64_t> find_same_pads(const window_axis& axis, conv_pad_type how) {
  const int64_t all = std::max<int64_t>(0, (axis.out - 1) * axis.step + reach(axis) - axis.in),
                before = how == conv_pad_type::same ? all / 2 : all - all / 2;
  return {before, all - before};
}

inline constexpr char kernel_too_large[] =
    "VELT convolution: Error in shape deduction: dilated kernel size should not be "
    "smaller than padded input.";

// How many windows lie on an axis of `in` elements that a model pads by `padding`; nothing where not one does.
constexpr std::optional<int64_t> count_windows(int64_t in, int64_t padding, int64_t window, int64_t step,
                                               int64_t dilation, conv_pad_type how) {
  if (how != conv_pad_type::given) return (in + step - 1) / step;
  const int64_t room = in + padding - ((window - 1) * dilation + 1);
  return room < 0 ? std::nullopt : std::optional(room / step + 1);
}

int execute_conv_version_2_op(const OpCall& call);
int execute_conv_winograd_op(const OpCall& call);
int execute_conv_special_op(const OpCall& call);
int execute_conv_version_2_dynamic_op(const OpCall& call);
int execute_conv_create_apply_backward_op(const OpCall& call);
int execute_conv_trans_vector_op(const OpCall& call);
int execute_conv_manipulate_input_op(const OpCall& call);
int execute_conv_manipulate_input_3d_op(const OpCall& call);

}  // namespace velt
