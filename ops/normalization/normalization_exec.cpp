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
constexpr float no_epsilon = 0;                // for batch normalizations, whose epsilon is part of the deviation

// Whether the stride of the first dimension is that of a contiguous tensor. The other strides aren't checked.
bool has_contiguous_batch_items(const view& tensor) {
  ptrdiff_t item_size = 1;
  for (size_t k = 1; k < tensor.rank; ++k) item_size *= static_cast<ptrdiff_t>(tensor.size[k]);
  return tensor.rank == 0 || tensor.stride[0] == item_size;
}

// Returns the distance between successive elements of a tensor, in elements, or nullopt if it isn't constant. A tensor
// with a single element has distance 0.
std::optional<ptrdiff_t> find_element_distance(const view& tensor) {
  loop_nest<1> nest;
  for (size_t k = tensor.rank; k-- > 0;) nest.add_dimension(tensor.size[k], {tensor.stride[k]});
  remove_unit_dimensions(nest);
  merge_dimensions(nest);
  if (nest.rank > 1) return std::nullopt;
  return nest.rank == 0 ? 0 : nest.stride[0][0];
}

// Converts a parameter to a view with the shape of x. `parameter_axes` is a mask of the dimensions along which the
// parameter varies. The parameter must have one element for each position along these dimensions, or a single element.
// Its own shape doesn't matter, but the distance of its elements must be constant. Returns false if the number of
// elements is wrong, or if their distance isn't constant. For example, if x has the sizes
// {5, 3, 4}, 12 contiguous values for the axes 1 and 2 get the strides {0, 4, 1}.
bool broadcast_to_shape_of(view& parameter, const view& x, uint32_t parameter_axes) {
  const size_t parameter_size = element_count(parameter);
  const std::optional<ptrdiff_t> element_distance = find_element_distance(parameter);
  if (!element_distance) return false;
  size_t position_count = 1;                   // along the dimensions in `parameter_axes` from k + 1 on
  parameter.rank = x.rank;
  for (size_t k = x.rank; k-- > 0;) {
    parameter.size[k] = x.size[k];
    parameter.stride[k] = 0;
    const bool is_varying = parameter_axes >> k & 1;
    if (!is_varying) continue;
    if (parameter_size > 1) parameter.stride[k] = *element_distance * static_cast<ptrdiff_t>(position_count);
    position_count *= x.size[k];
  }
  return parameter_size == 1 || parameter_size == position_count;
}

// Whether the output has the sizes of x, and no broadcast dimensions, in which results would overwrite each other.
bool has_valid_output(const view& out, const view& x) {
  if (!have_same_sizes(out, x)) return false;
  if (element_count(out) == 0) return true;
  for (size_t k = 0; k < out.rank; ++k)
    if (out.size[k] > 1 && out.stride[k] == 0) return false;
  return true;
}

// Loads the operands of a normalization operation. Optional inputs follow the required ones. If the stored epsilon is
// negative, epsilon is an input, too. Index 0 stands for a missing input in `inputs_`, because input 0 is always x.
class norm_operand_loader {
 public:
  // Finds out which operand of the graph operation is which operand of the normalization. Operand 0 of the operation is
  // its output, and its inputs follow. x is the first input. Batch normalizations also require the mean and 1 /
  // standard deviation, so `required_inputs` is `norm_required_inputs` (1) or `batch_norm_required_inputs` (3). The
  // other inputs are optional, and index 0 means that they are missing.
  norm_operand_loader(const OpCall& call, float epsilon, size_t required_inputs)
      : call_(call), inputs_(find_norm_input_indices(call.input_count(), required_inputs, epsilon < 0)),
        epsilon_(epsilon) {
    const auto find_optional_operand = [](size_t input) { return input == 0 ? 0 : first_input + input; };
    operand_indices_[norm_x] = first_input;
    operand_indices_[norm_gamma] = find_optional_operand(inputs_.gamma);
    operand_indices_[norm_beta] = find_optional_operand(inputs_.beta);
    operand_indices_[norm_addend] = find_optional_operand(inputs_.addend);
    if (required_inputs == batch_norm_required_inputs) {
      operand_indices_[norm_mean] = first_input + 1;
      operand_indices_[norm_inv_std] = first_input + 2;
    }
  }

  // Loads the shapes of all operands. `parameter_axes` is a mask of the dimensions along which gamma, beta and
  // stored statistics vary. Returns false if shapes don't match.
  bool load_tensor_shapes(normalization_tensors& tensors, uint32_t parameter_axes) const {
    constexpr size_t max_operands = 8;         // `has_valid_operands` in kernels.cpp accepts up to 7
    std::array<view, max_operands> operands;
    if (!load_operand_shapes(call_, std::span(operands).first(1 + call_.input_count()))) return false;
    for (size_t i = 0; i < norm_operands; ++i)
      if (has_operand(i)) tensors[i] = operands[operand_indices_[i]];
    const view& x = tensors[norm_x];
    for (const size_t i : {norm_gamma, norm_beta, norm_mean, norm_inv_std})
      if (has_operand(i) && !broadcast_to_shape_of(tensors[i], x, parameter_axes)) return false;
    if (has_operand(norm_addend) && !have_same_sizes(tensors[norm_addend], x)) return false;
    return has_valid_output(tensors[norm_out], x);
  }
  // Loads the data pointers of all operands that the operation has, and the value of epsilon, which is stored in the
  // graph or an input. Returns false if one of them has no data.
  bool load_pointers(normalization_data& data, float& epsilon) const {
    for (size_t i = 0; i < norm_operands; ++i) {
      if (!has_operand(i)) continue;
      data[i] = call_.data(operand_indices_[i]);
      if (!data[i]) return false;
    }
    epsilon = epsilon_;
    const bool is_epsilon_an_input = inputs_.epsilon != 0;
    if (!is_epsilon_an_input) return true;
    const std::optional<float> epsilon_input =
        get_tensor_scalar_as_float(call_.context, call_.input(inputs_.epsilon));
    epsilon = epsilon_input.value_or(0);
    return epsilon_input.has_value();
  }

 private:
  static constexpr size_t first_input = 1;     // operand 0 of an operation is its output

  bool has_operand(size_t tensor) const { return tensor == norm_out || operand_indices_[tensor] != 0; }

  const OpCall& call_;
  const norm_input_indices inputs_;
  const float epsilon_;
  // operand_indices_[i] is the number of the operation's operand that is operand i of the normalization kernel. It is 0
  // for the output and for missing operands.
  std::array<size_t, norm_operands> operand_indices_{};
};

normalization make_norm_settings(const OpCall& call, norm_traits traits, const fused_activation& activation) {
  return {.type = get_tensor_data_type(call.context, call.output()),
          .unbiased = traits.unbiased,
          .adds_epsilon_to_deviation = traits.adds_epsilon_to_deviation,
          .activation = activation.to_activation(),
          .threads = thread_limit(traits.single_thread)};
}

// --- Small strided groups -------------------------------------------------------------------------------

// Small groups whose elements are strided, such as the x, y and z coordinates of the neighbors of each point, would be
// slow. Kernels process adjacent groups together, but each item has only a few of them: three for each point. So blocks
// of items are transposed into a buffer, in which the groups of all items are adjacent. The buffer is normalized and
// copied back.
//
// An item is a matrix, such as the coordinates of all neighbors of a point. Each of its columns is a group.
class transposed_normalizer {
 public:
  // Whether transposing is possible and faster. An item is a matrix, and each of its columns is a group, whose elements
  // are normalized together. For example, 1000 points with 20 neighbors each are 1000 items of 20 x 3 coordinates. In
  // the plan, a run is a row of an item, `reduced_nest` loops over the rows of an item, and `group_nest` over the
  // items. Gamma and beta may vary within an item, but must be the same for all items.
  static bool is_suitable(const axis_plan<norm_operands>& plan, const normalization_data& data) {
    const loop_nest<norm_operands>& group_nest = plan.group_nest;
    const loop_nest<norm_operands>& element_nest = plan.reduced_nest;
    if (group_nest.rank != 1 || element_nest.rank != 1 || data[norm_addend]) return false;
    const auto row_length = static_cast<ptrdiff_t>(group_nest.run_length);
    const auto item_length = row_length * static_cast<ptrdiff_t>(element_nest.size[0]);
    const auto is_packed = [&](norm_operand i) {
      return element_nest.stride[i][0] == row_length && group_nest.stride[i][0] == item_length;
    };
    const bool has_few_columns = row_length > 1 && row_length <= 16;
    const bool has_enough_items = group_nest.size[0] >= min_items_per_block;
    const bool fits_buffer = item_length <= ptrdiff_t{max_block_elements / min_items_per_block};
    const bool share_gamma_and_beta =
        group_nest.stride[norm_gamma][0] == 0 && group_nest.stride[norm_beta][0] == 0;
    return has_few_columns && has_enough_items && fits_buffer && is_packed(norm_x) && is_packed(norm_out) &&
           share_gamma_and_beta;
  }

  transposed_normalizer(const normalization& settings, const normalized_groups& groups, const normalization_data& data)
      : settings_(settings), groups_(groups), data_(data), row_length_(groups.plan().group_nest.run_length),
        row_count_(groups.plan().reduced_nest.size[0]), item_length_(row_length_ * row_count_),
        item_count_(groups.plan().group_nest.size[0]), max_threads_(settings.threads) {
    settings_.threads = 1;                     // for each block
  }

  // Normalizes all items, which are small matrices, in blocks that fit into a buffer. A block has a multiple of
  // `min_items_per_block` items, except for the last one. `is_suitable` has checked that at least one such block
  // exists.
  void normalize_all() const {
    const size_t items_per_block =
        max_block_elements / item_length_ / min_items_per_block * min_items_per_block;
    const size_t block_count = (item_count_ - 1) / items_per_block + 1;
    const work_split split = split_groups({.run_count = block_count,
                                           .group_size = items_per_block * item_length_,
                                           .single_thread = max_threads_ == 1});
    const auto normalize_blocks = [&](range blocks) {
      const range items = {blocks.begin * items_per_block, std::min(item_count_, blocks.end * items_per_block)};
      for_each_subrange(items, items_per_block, [&](range block_items) { normalize_block(block_items); });
    };
    for_each_chunk_of_runs(split, normalize_blocks, max_threads_);
  }

 private:
  static constexpr size_t max_block_elements = 8192, min_items_per_block = 16;

  // Transposes some items into a buffer, normalizes them there, and transposes the results back.
  void normalize_block(range items) const {
    const size_t item_count = items.size();
    const auto item_stride = static_cast<ptrdiff_t>(item_length_);
    const auto transposed_stride = static_cast<ptrdiff_t>(item_count);
    const copy_axis transpose[] = {{.size = item_count, .out_stride = 1, .in_stride = item_stride},
                                   {.size = item_length_, .out_stride = transposed_stride, .in_stride = 1}};
    const copy_axis transpose_back[] = {{.size = item_count, .out_stride = item_stride, .in_stride = 1},
                                        {.size = item_length_, .out_stride = 1, .in_stride = transposed_stride}};
    const VELTDataType type = settings_.type;
    const ptrdiff_t block_offset = static_cast<ptrdiff_t>(items.begin) * item_stride;
    constexpr size_t single_thread = 1;
    alignas(64) float buffer[max_block_elements];
    run_copy(plan_copy(transpose), single_thread, buffer, type, element_ptr(data_[norm_x], type, block_offset), type);
    normalize_buffer(buffer, item_count);
    run_copy(plan_copy(transpose_back), single_thread, element_ptr(data_[norm_out], type, block_offset), type, buffer,
             type);
  }

  // Normalizes transposed items. They must have the same results as without the transposition, so sums must be added in
  // the same order. The kernels only use four partial sums for sets of at least four adjacent groups. If there are five
  // groups, the last one isn't in such a set.
  void normalize_buffer(float* buffer, size_t item_count) const {
    const range all_columns = {0, row_length_};
    normalization ordered_settings = settings_;
    ordered_settings.four_partial_sums = false;
    if (row_length_ < 4) return normalize_columns(ordered_settings, buffer, item_count, all_columns);
    if (row_length_ != 5 || !settings_.four_partial_sums)
      return normalize_columns(settings_, buffer, item_count, all_columns);
    normalize_columns(settings_, buffer, item_count, {0, 4});
    normalize_columns(ordered_settings, buffer, item_count, {4, 5});
  }

  // Normalizes some columns of all transposed items in place. The buffer has the layout
  // [row_count][row_length][item_count]. The strides of views are those of rows, columns and items. A group is a column
  // of an item, so it has one element of each row. Gamma and beta keep their own layout, in which the elements of a row
  // are contiguous or the same.
  void normalize_columns(const normalization& settings, float* buffer, size_t item_count, range columns) const {
    const auto make_view = [&](void* data, const std::array<ptrdiff_t, 3>& strides) {
      const ptrdiff_t offset = static_cast<ptrdiff_t>(columns.begin) * strides[1];
      return view{.rank = 3,
                  .size = {row_count_, columns.size(), item_count},
                  .stride = {strides[0], strides[1], strides[2]},
                  .data = element_ptr(data, settings.type, offset)};
    };
    const auto make_parameter = [&](norm_operand i) {
      const ptrdiff_t row_stride = groups_.plan().reduced_nest.stride[i][0];
      const ptrdiff_t column_stride = groups_.is_broadcast(i) ? 0 : 1;
      return make_view(data_[i], {row_stride, column_stride, 0});
    };
    const auto column_stride = static_cast<ptrdiff_t>(item_count);
    const view x = make_view(buffer, {static_cast<ptrdiff_t>(row_length_) * column_stride, column_stride, 1});
    constexpr uint32_t row_axis = 1u << 0;
    normalize(settings, {x, x, make_parameter(norm_gamma), make_parameter(norm_beta)}, row_axis);
  }

  normalization settings_;
  const normalized_groups& groups_;
  const normalization_data& data_;
  const size_t row_length_, row_count_, item_length_;    // an item has `row_count_` rows with an element of each group
  const size_t item_count_, max_threads_;
};

// --- Execution ------------------------------------------------------------------------------------------

struct norm_plan {
  normalization settings;
  normalized_groups groups;
};

// Executes a normalization that computes means over the dimensions in the bit mask `reduced_axes`. A group consists of
// the elements that share a mean. Gamma and beta vary along `parameter_axes`.
//
// set_summation_order(settings, x, out) sets `four_partial_sums` and `rounds_before_addend`. These determine the order
// of additions and the rounding, which depend on the kind of normalization. The plan is cached until a shape changes.
template <class Record, class F>
int normalize_groups(const OpCall& call, norm_traits traits, uint32_t reduced_axes, uint32_t parameter_axes,
                     F&& set_summation_order) {
  const Record& params = op_params<Record>(call);
  const norm_operand_loader loader(call, params.epsilon, norm_required_inputs);
  const CachedPlan<norm_plan> plan(call, [&](norm_plan& new_plan) {
    normalization_tensors tensors;
    if (!loader.load_tensor_shapes(tensors, parameter_axes)) return false;
    new_plan.settings = make_norm_settings(call, traits, params.activation);
    set_summation_order(new_plan.settings, tensors[norm_x], tensors[norm_out]);
    new_plan.groups = {tensors, reduced_axes, {.four_partial_sums = new_plan.settings.four_partial_sums}};
    return true;
  });
  if (!plan) return -1;
  if (plan->groups.element_count() == 0) return 0;
  normalization settings = plan->settings;     // a copy, because epsilon can be an input that changes
  normalization_data data{};
  if (!loader.load_pointers(data, settings.epsilon)) return -1;
  if (transposed_normalizer::is_suitable(plan->groups.plan(), data))
    transposed_normalizer(settings, plan->groups, data).normalize_all();
  else
    normalize(settings, plan->groups, data);
  return 0;
}

}  // namespace

// Executes a batch normalization in a graph. The mean and 1 / standard deviation are inputs, with a value for each
// channel, which is dimension 1. So unlike other normalizations, it computes no sums. The plan is cached until a shape
// changes.
int execute_batchnorm_op(const OpCall& call, norm_traits traits) {
  const norm_operand_loader loader(call, no_epsilon, batch_norm_required_inputs);
  const CachedPlan<normalization_plan> plan(call, [&](normalization_plan& new_plan) {
    normalization_tensors tensors;
    if (!loader.load_tensor_shapes(tensors, channel_axis)) return false;
    new_plan = plan_with_statistics(tensors, thread_limit(traits.single_thread));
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

// Reads the parameters of a batch normalization that another operation applies to its own result, in place. Such
// operations need contiguous images, and a value for each channel.
std::optional<channel_normalization> read_batch_norm_in_place(const OpCall& call) {
  const norm_operand_loader loader(call, no_epsilon, batch_norm_required_inputs);
  normalization settings =
      make_norm_settings(call, norm_traits{}, op_params<velt_graph_batchnorm_params>(call).activation);
  normalization_tensors tensors;
  normalization_data data{};
  if (!loader.load_tensor_shapes(tensors, channel_axis)) return std::nullopt;
  if (!loader.load_pointers(data, settings.epsilon)) return std::nullopt;

  // `channel_normalization` applies the activation after the addend is added, but it must be applied before.
  const bool has_activation = settings.activation.function != 0;
  if (data[norm_addend] && has_activation) return std::nullopt;
  for (const norm_operand i : {norm_x, norm_out, norm_addend})
    if (data[i] && !is_packed(tensors[i])) return std::nullopt;
  for (const norm_operand i : {norm_mean, norm_inv_std, norm_gamma, norm_beta}) {
    const bool has_several_values = data[i] && tensors[i].size[1] > 1;
    if (has_several_values && tensors[i].stride[1] != 1) return std::nullopt;
  }
  return channel_normalization{.type = settings.type,
                               .mean = data[norm_mean],
                               .inv_std = data[norm_inv_std],
                               .gamma = data[norm_gamma],
                               .beta = data[norm_beta],
                               .addend = data[norm_addend],
                               .activation = settings.activation};
}

int execute_instancenorm_op(const OpCall& call, norm_traits traits) {
  const auto keep_summation_order = [](normalization&, const view&, const view&) {};
  return normalize_groups<velt_graph_norm_params>(call, traits, trailing_axes_mask(2), channel_axis,
                                                  keep_summation_order);
}

int execute_channelnorm_op(const OpCall& call, norm_traits traits) {
  const auto set_summation_order = [](normalization& settings, const view& x, const view& out) {
    settings.rounds_before_addend = x.stride[1] != 1 || out.stride[1] != 1 || x.stride[0] != out.stride[0];
    settings.four_partial_sums = true;
  };
  return normalize_groups<velt_graph_norm_params>(call, traits, channel_axis, channel_axis, set_summation_order);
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
    // The bits of adjacent axes, shifted to the right end, are 2^n - 1.
    const bool are_axes_adjacent = axes && std::has_single_bit((axes >> std::countr_zero(axes)) + 1);
    settings.rounds_before_addend = true;
    settings.four_partial_sums = are_axes_adjacent && has_contiguous_batch_items(x) && has_contiguous_batch_items(out);
  };
  return normalize_groups<velt_graph_layernorm_v2_params>(call, traits, axes, axes, set_summation_order);
}

// --- L2, RMS and local response normalization -----------------------------------------------------------

namespace {

struct planned_spatial_norm {
  spatial_norm settings;
  l2_norm_plan groups;
};

// Plans an L2 or RMS normalization for the shapes of its operands. Returns false if the shapes are invalid. A "written"
// RMS normalization replaces several operations of a model, and rounds like these after each step.
bool plan_spatial_norm(const OpCall& call, planned_spatial_norm& plan) {
  const auto& params = op_params<velt_graph_spatial_norm_params>(call);
  const bool is_rms = params.mode != spatial_norm_mode::l2_norm;
  const bool rounds_each_step = params.mode == spatial_norm_mode::written_rms_norm;
  std::array<view, 3> operands;
  auto& [out, x, scale] = operands;
  const size_t operand_count = is_rms ? 3 : 2;           // an L2 normalization has no scale
  if (!load_operand_shapes(call, std::span(operands).first(operand_count)) || !has_valid_output(out, x)) return false;
  if (is_rms && (scale.rank > 1 || !broadcast_to_shape_of(scale, x, 1u << params.axis))) {
    call.fail(error, "RMS Norm: Incorrect shape for the scalar tensor.");
    return false;
  }
  // The order of the multiplications depends on the layout. It affects the last bit, so results would change otherwise.
  const bool are_items_contiguous = has_contiguous_batch_items(x) && has_contiguous_batch_items(out);
  plan.settings = {.epsilon = params.epsilon,
                   .uses_mean = is_rms,
                   .rounds_each_step = rounds_each_step,
                   .root_epsilon = params.root_epsilon,
                   .norm_before_scale = rounds_each_step || are_items_contiguous,
                   .threads = thread_limit(is_single_threaded<velt_graph_spatial_norm_params>(call))};
  plan.groups = plan_l2_norm(x, out, scale, trailing_axes_mask(params.axis));
  return true;
}

}  // namespace

// Executes an L2 or RMS normalization. An L2 normalization divides by the root of a sum of squares, and an RMS
// normalization by that of their mean (`uses_mean`), and multiplies by a scale.
int execute_spatial_norm_op(const OpCall& call) {
  const CachedPlan<planned_spatial_norm> plan(
      call, [&](planned_spatial_norm& new_plan) { return plan_spatial_norm(call, new_plan); });
  if (!plan) return -1;
  spatial_norm settings = plan->settings;
  const bool is_epsilon_an_input = settings.epsilon < 0;
  if (is_epsilon_an_input) {
    const std::optional<float> epsilon = get_tensor_scalar_as_float(call.context, call.input(1));
    if (!epsilon) return -1;
    settings.epsilon = *epsilon;
  }
  if (plan->groups.element_count() == 0) return 0;
  // Input 1 is either epsilon, which only L2 normalizations read from an input, or the scale of an RMS normalization.
  const bool has_scale = settings.uses_mean;
  void* const out = call.data(0);
  const void* const x = call.data(1);
  const void* const scale = has_scale ? call.data(2) : nullptr;
  if (!out || !x || (has_scale && !scale)) return -1;
  apply_l2_norm(settings, plan->groups, get_tensor_data_type(call.context, call.input()), x, out, scale);
  return 0;
}

int execute_local_response_norm_op(const OpCall& call) {
  const auto& params = op_params<velt_graph_local_response_norm_params>(call);
  local_response_settings settings = {
      .size = params.size,
      .alpha = params.alpha,
      .beta = params.beta,
      .k = params.k,
      .threads = thread_limit(is_single_threaded<velt_graph_local_response_norm_params>(call))};
  std::array<view, 2> operands;
  const auto& [out, x] = operands;
  if (!load_operand_views(call, operands) || !has_valid_output(out, x)) return -1;
  const bool are_parameters_inputs = call.input_count() > 1;
  if (are_parameters_inputs) {
    float* const parameters[] = {&settings.alpha, &settings.beta, &settings.k};
    for (size_t i = 0; i < std::size(parameters); ++i) {
      const std::optional<float> value = get_tensor_scalar_as_float(call.context, call.input(1 + i));
      if (!value) return -1;
      *parameters[i] = *value;
    }
  }
  apply_local_response_norm(settings, x, out);
  return 0;
}

}  // namespace velt
