#include "ops/normalization/normalization_exec.h"

#include "foundation/loop_nest.h"
#include "foundation/work_split.h"
#include "kernels/normalization/l2_norm.h"
#include "kernels/normalization/normalization.h"
#include "ops/data_movement/arrange.h"
#include "ops/normalization/records.h"
#include "ops/one_thread.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

constexpr uint32_t channel_axis = 1u << 1;
constexpr uint32_t trailing_axes_mask(size_t axis) { return ~uint32_t{0} << axis; }

// Whether the stride of the first dimension is that of a contiguous tensor. The other strides aren't checked.
bool has_contiguous_batch_items(const view& tensor) {
  ptrdiff_t item_size = 1;
  for (size_t k = 1; k < tensor.rank; ++k) item_size *= static_cast<ptrdiff_t>(tensor.size[k]);
  return tensor.rank == 0 || tensor.stride[0] == item_size;
}

// Converts a parameter to a view with the shape of x. `parameter_axes` is a mask of the dimensions along which the
// parameter varies. The parameter must have one element for each position along these dimensions, or a single element.
// Its own shape doesn't matter, but the distance of its elements must be constant. Returns false if the number of
// elements is wrong, or if their distance isn't constant.
bool broadcast_to_shape_of(view& parameter, const view& x, uint32_t parameter_axes) {
  loop_nest<1> nest;
  for (size_t k = parameter.rank; k-- > 0;) nest.add_dimension(parameter.size[k], {parameter.stride[k]});
  const size_t parameter_size = element_count(parameter);
  remove_unit_dimensions(nest);
  merge_dimensions(nest);
  if (nest.rank > 1) return false;
  ptrdiff_t stride = nest.rank ? nest.stride[0][0] : 0;
  size_t position_count = 1;
  parameter.rank = x.rank;
  for (size_t k = x.rank; k-- > 0;) {
    const bool is_varying = parameter_axes >> k & 1;
    parameter.size[k] = x.size[k];
    parameter.stride[k] = is_varying && parameter_size > 1 ? stride * static_cast<ptrdiff_t>(position_count) : 0;
    if (is_varying) position_count *= x.size[k];
  }
  return parameter_size == 1 || parameter_size == position_count;
}

// Whether the output has the sizes of x, and no broadcast dimensions, in which results would overwrite each other.
bool has_valid_output(const view& out, const view& x) {
  for (size_t k = 0; k < out.rank; ++k)
    if (out.size[k] > 1 && out.stride[k] == 0 && element_count(out) != 0) return false;
  return have_same_sizes(out, x);
}

// Loads the operands of a normalization operation. Optional inputs follow the required ones. If the stored epsilon is
// negative, epsilon is an input.
class norm_operand_loader {
 public:
  norm_operand_loader(const OpCall& call, float epsilon, size_t required_inputs)
      : call_(call), inputs_(find_norm_input_indices(call.input_count(), required_inputs, epsilon < 0)),
        epsilon_(epsilon) {
    const auto operand_index = [](size_t input) { return input ? 1 + input : 0; };
    operand_indices_ = {1, 0, operand_index(inputs_.gamma), operand_index(inputs_.beta), operand_index(inputs_.addend)};
    if (required_inputs == 3)
      operand_indices_[norm_mean] = operand_index(1), operand_indices_[norm_inv_std] = operand_index(2);
  }

  // Loads the shapes of all operands. `parameter_axes` is a mask of the dimensions along which gamma, beta and
  // stored statistics vary. Returns false if shapes don't match.
  bool load_tensor_shapes(normalization_tensors& tensors, uint32_t parameter_axes) const {
    std::array<view, 8> operands;
    if (!load_operand_shapes(call_, std::span(operands).first(1 + call_.input_count()))) return false;
    for (size_t i = 0; i < norm_operands; ++i)
      if (has_operand(i)) tensors[i] = operands[operand_indices_[i]];
    const view& x = tensors[norm_x];
    for (const size_t i : {norm_gamma, norm_beta, norm_mean, norm_inv_std})
      if (has_operand(i) && !broadcast_to_shape_of(tensors[i], x, parameter_axes)) return false;
    return has_valid_output(tensors[norm_out], x) &&
           (!has_operand(norm_addend) || have_same_sizes(tensors[norm_addend], x));
  }
  // Loads the data pointers of all operands, and the value of epsilon. Returns false if an operand has no data.
  bool load_pointers(normalization_data& data, float& epsilon) const {
    for (size_t i = 0; i < norm_operands; ++i)
      if (has_operand(i) && !(data[i] = call_.data(operand_indices_[i]))) return false;
    const std::optional<float> epsilon_value =
        inputs_.epsilon ? get_tensor_scalar_as_float(call_.context, call_.input(inputs_.epsilon)) : epsilon_;
    epsilon = epsilon_value.value_or(0);
    return epsilon_value.has_value();
  }

 private:
  bool has_operand(size_t tensor) const { return tensor == norm_out || operand_indices_[tensor] != 0; }

  const OpCall& call_;
  const norm_input_indices inputs_;
  const float epsilon_;
  // operand_indices_[i] is the number of the operation's operand that is operand i of the normalization kernel. It is 0
  // for the output and for missing operands.
  std::array<size_t, norm_operands> operand_indices_;
};

normalization make_norm_settings(const OpCall& call, norm_traits traits, const fused_activation& activation) {
  return {.type = get_tensor_data_type(call.context, call.output()),
          .unbiased = traits.unbiased,
          .adds_epsilon_to_deviation = traits.adds_epsilon_to_deviation,
          .activation = activation.to_activation(),
          .threads = traits.single_thread ? size_t{1} : 0};
}

// Small groups whose elements are strided, such as the x, y and z coordinates of the neighbors of each point, would be
// slow. Kernels process adjacent groups together, but each item has only a few of them: three for each point. So blocks
// of items are transposed into a buffer, in which the groups of all items are adjacent. The buffer is normalized and
// copied back.
constexpr size_t max_transposed_elements = 8192;

bool should_transpose(const axis_plan<norm_operands>& plan, const normalization_data& data) {
  const loop_nest<norm_operands>&group_nest = plan.group_nest, &element_nest = plan.reduced_nest;
  const auto row_length = static_cast<ptrdiff_t>(group_nest.run_length),
             item_length = row_length * static_cast<ptrdiff_t>(element_nest.size[0]);
  const auto is_packed = [&](size_t i) {
    return element_nest.stride[i][0] == row_length && group_nest.stride[i][0] == item_length;
  };
  return row_length > 1 && row_length <= 16 && group_nest.rank == 1 && element_nest.rank == 1 &&
         group_nest.size[0] >= 16 && item_length <= ptrdiff_t{max_transposed_elements / 16} && is_packed(norm_x) &&
         is_packed(norm_out) && !data[norm_addend] && group_nest.stride[norm_gamma][0] == 0 &&
         group_nest.stride[norm_beta][0] == 0;
}

void normalize_transposed(normalization settings, const normalized_groups& groups, const normalization_data& data) {
  const loop_nest<norm_operands>&group_nest = groups.plan().group_nest,
        &element_nest = groups.plan().reduced_nest;
  const size_t row_length = group_nest.run_length, row_count = element_nest.size[0], items = group_nest.size[0],
               item_length = row_length * row_count, items_per_block = max_transposed_elements / item_length / 16 * 16;
  const work_split split =
      split_groups((items - 1) / items_per_block + 1, 1, items_per_block * item_length, settings.threads == 1);
  const size_t threads = std::exchange(settings.threads, 1);
  // The transposed rows must have the same results as without the transposition, so sums must be added in the same
  // order. The kernels only use four partial sums for sets of at least four adjacent groups. If there are five groups,
  // the last one isn't in such a set.
  const bool has_four_partial_sums = settings.four_partial_sums && row_length >= 4;
  const size_t uniform_columns = has_four_partial_sums && row_length == 5 ? 4 : row_length;
  const auto normalize_block = [&](size_t first_item, size_t item_count) {
    alignas(64) float buffer[max_transposed_elements];
    const auto source_item_stride = static_cast<ptrdiff_t>(item_length),
               group_stride = static_cast<ptrdiff_t>(item_count);
    const auto block_ptr = [&](size_t i) {
      return element_ptr(data[i], settings.type, static_cast<ptrdiff_t>(first_item) * source_item_stride);
    };
    const auto normalize_columns = [&](size_t column, size_t column_count, bool four_partial_sums) {
      const auto make_view = [&](void* base, ptrdiff_t row_stride, ptrdiff_t column_stride, ptrdiff_t item_stride) {
        return view{.rank = 3,
                    .size = {row_count, column_count, item_count},
                    .stride = {row_stride, column_stride, item_stride},
                    .data = element_ptr(base, settings.type, static_cast<ptrdiff_t>(column) * column_stride)};
      };
      const auto make_parameter = [&](size_t i) {
        return make_view(data[i], element_nest.stride[i][0], groups.is_broadcast(i) ? 0 : 1, 0);
      };
      const view x = make_view(buffer, static_cast<ptrdiff_t>(row_length) * group_stride, group_stride, 1);
      normalization column_settings = settings;
      column_settings.four_partial_sums = four_partial_sums;
      normalize(column_settings, {x, x, make_parameter(norm_gamma), make_parameter(norm_beta)}, 1);
    };
    const copy_axis transposed_axes[] = {{item_count, 1, source_item_stride}, {item_length, group_stride, 1}},
               original_axes[] = {{item_count, source_item_stride, 1}, {item_length, 1, group_stride}};
    run_copy(plan_copy(transposed_axes), true, buffer, settings.type, block_ptr(norm_x), settings.type);
    normalize_columns(0, uniform_columns, has_four_partial_sums);
    if (uniform_columns != row_length) normalize_columns(uniform_columns, row_length - uniform_columns, false);
    run_copy(plan_copy(original_axes), true, block_ptr(norm_out), settings.type, buffer, settings.type);
  };
  for_each_chunk(split, 1, threads, [&](range blocks, size_t, size_t) {
    for (size_t i = blocks.begin * items_per_block; i < std::min(items, blocks.end * items_per_block);
         i += items_per_block)
      normalize_block(i, std::min(items_per_block, items - i));
  });
}

// Executes a normalization that computes means over the dimensions in the bit mask `reduced_axes`. Gamma and beta vary
// along `parameter_axes`. set_summation_order(settings, x, out) sets the order of additions and the rounding, which
// depend on the kind of normalization.
template <class Record, class F>
int normalize_groups(const OpCall& call, norm_traits traits, uint32_t reduced_axes, uint32_t parameter_axes,
                     F&& set_summation_order) {
  struct norm_plan {
    normalization settings;
    normalized_groups groups;
  };
  const Record& params = op_params<Record>(call);
  const norm_operand_loader loader(call, params.epsilon, 1);
  const CachedPlan<norm_plan> plan(call, [&](norm_plan& new_plan) {
    normalization_tensors tensors;
    if (!loader.load_tensor_shapes(tensors, parameter_axes)) return false;
    new_plan.settings = make_norm_settings(call, traits, params.activation);
    set_summation_order(new_plan.settings, tensors[norm_x], tensors[norm_out]);
    new_plan.groups = {tensors, reduced_axes, new_plan.settings.four_partial_sums};
    return true;
  });
  if (!plan) return -1;
  if (plan->groups.element_count() == 0) return 0;
  normalization settings = plan->settings;
  normalization_data data{};
  if (!loader.load_pointers(data, settings.epsilon)) return -1;
  if (should_transpose(plan->groups.plan(), data)) normalize_transposed(settings, plan->groups, data);
  else normalize(settings, plan->groups, data);
  return 0;
}

}  // namespace

int execute_batchnorm_op(const OpCall& call, norm_traits traits) {
  const norm_operand_loader loader(call, 0, 3);
  const CachedPlan<normalization_plan> plan(call, [&](normalization_plan& new_plan) {
    normalization_tensors tensors;
    if (!loader.load_tensor_shapes(tensors, channel_axis)) return false;
    new_plan = plan_with_statistics(tensors, traits.single_thread ? 1 : 0);
    return true;
  });
  if (!plan) return -1;
  if (plan->element_count() == 0) return 0;
  normalization settings = make_norm_settings(call, traits, op_params<velt_graph_batchnorm_params>(call).activation);
  normalization_data data{};
  if (!loader.load_pointers(data, settings.epsilon)) return -1;
  normalize_with_statistics(settings, *plan, data);
  return 0;
}

std::optional<channel_normalization> read_batch_norm_in_place(const OpCall& call) {
  const norm_operand_loader loader(call, 0, 3);
  normalization settings = make_norm_settings(call, {}, op_params<velt_graph_batchnorm_params>(call).activation);
  normalization_tensors tensors;
  normalization_data data{};
  if (!loader.load_tensor_shapes(tensors, channel_axis) || !loader.load_pointers(data, settings.epsilon))
    return std::nullopt;
  const bool has_addend = data[norm_addend];
  if (!is_packed(tensors[norm_x]) || !is_packed(tensors[norm_out]) ||
      (has_addend && (settings.activation.function != 0 || !is_packed(tensors[norm_addend]))))
    return std::nullopt;
  for (const size_t i : {norm_mean, norm_inv_std, norm_gamma, norm_beta})
    if (data[i] && tensors[i].size[1] > 1 && tensors[i].stride[1] != 1) return std::nullopt;
  return channel_normalization{settings.type, data[norm_mean], data[norm_inv_std], data[norm_gamma],
                               data[norm_beta], data[norm_addend], settings.activation};
}

int execute_instancenorm_op(const OpCall& call, norm_traits traits) {
  return normalize_groups<velt_graph_norm_params>(call, traits, trailing_axes_mask(2), channel_axis,
                                                  [](auto&&...) {});
}

int execute_channelnorm_op(const OpCall& call, norm_traits traits) {
  const auto set_summation_order = [](normalization& settings, const view& x, const view& out) {
    settings.rounds_before_addend = x.stride[1] != 1 || out.stride[1] != 1 || x.stride[0] != out.stride[0];
    settings.four_partial_sums = true;
  };
  return normalize_groups<velt_graph_norm_params>(call, traits, channel_axis, channel_axis,
                                                  set_summation_order);
}

int execute_layernorm_op(const OpCall& call, norm_traits traits) {
  const uint32_t axes = trailing_axes_mask(op_params<velt_graph_layernorm_params>(call).axis);
  const auto set_summation_order = [](normalization& settings, const view& x, const view& out) {
    settings.rounds_before_addend = !has_contiguous_batch_items(x) || !has_contiguous_batch_items(out);
  };
  return normalize_groups<velt_graph_layernorm_params>(call, traits, axes, axes, set_summation_order);
}

int execute_layernorm_v2_op(const OpCall& call, norm_traits traits) {
  const uint32_t axes = op_params<velt_graph_layernorm_v2_params>(call).axes_mask;
  const auto set_summation_order = [=](normalization& settings, const view& x, const view& out) {
    const bool are_axes_adjacent = axes && std::has_single_bit((axes >> std::countr_zero(axes)) + 1);
    settings.rounds_before_addend = true;
    settings.four_partial_sums = are_axes_adjacent && has_contiguous_batch_items(x) && has_contiguous_batch_items(out);
  };
  return normalize_groups<velt_graph_layernorm_v2_params>(call, traits, axes, axes, set_summation_order);
}

// --- L2, RMS and local response normalization -----------------------------------------------------------

int execute_spatial_norm_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_spatial_norm_params>(call);
  const bool is_rms = params.mode != spatial_norm_mode::l2_norm,
             rounds_each_step = params.mode == spatial_norm_mode::written_rms_norm;
  struct planned_l2_norm {
    spatial_norm settings;
    l2_norm_plan plan;
  };
  const CachedPlan<planned_l2_norm> planned_norm(call, [&](planned_l2_norm& new_norm) {
    std::array<view, 3> operands;
    auto& [out, x, scale] = operands;
    if (!load_operand_shapes(call, std::span(operands).first(is_rms ? 3 : 2)) || !has_valid_output(out, x))
      return false;
    if (is_rms && (scale.rank > 1 || !broadcast_to_shape_of(scale, x, 1u << params.axis)))
      return call.fail(error, "RMS Norm: Incorrect shape for the scalar tensor.") == 0;
    new_norm.settings = {params.epsilon, is_rms, rounds_each_step, params.root_epsilon,
                         rounds_each_step || (has_contiguous_batch_items(x) && has_contiguous_batch_items(out)),
                         is_single_threaded<velt_graph_spatial_norm_params>(call)};
    new_norm.plan = plan_l2_norm(x, out, scale, trailing_axes_mask(params.axis));
    return true;
  });
  if (!planned_norm) return -1;
  spatial_norm settings = planned_norm->settings;
  if (settings.epsilon < 0) {
    const std::optional<float> epsilon = get_tensor_scalar_as_float(call.context, call.input(1));
    if (!epsilon) return -1;
    settings.epsilon = *epsilon;
  }
  if (planned_norm->plan.element_count() == 0) return 0;
  void *const out = call.data(0), *const x = call.data(1), *const scale = is_rms ? call.data(2) : nullptr;
  if (!out || !x || (is_rms && !scale)) return -1;
  apply_l2_norm(settings, planned_norm->plan, get_tensor_data_type(call.context, call.input()), x, out, scale);
  return 0;
}

int execute_local_response_norm_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_local_response_norm_params>(call);
  local_response_settings settings{params.size, params.alpha, params.beta, params.k,
                                   is_single_threaded<velt_graph_local_response_norm_params>(call)};
  std::array<view, 2> operands;
  const auto& [out, x] = operands;
  if (!load_operand_views(call, operands) || !has_valid_output(out, x)) return -1;
  if (call.input_count() > 1)
    for (size_t i = 1; float* parameter : {&settings.alpha, &settings.beta, &settings.k}) {
      const std::optional<float> value = get_tensor_scalar_as_float(call.context, call.input(i++));
      if (!value) return -1;
      *parameter = *value;
    }
  apply_local_response_norm(settings, x, out);
  return 0;
}

}  // namespace velt
