#include "ops/normalization/normalization_exec.h"

#include "foundation/loop_nest.h"
#include "foundation/work_split.h"
#include "kernels/normalization/by_squares.h"
#include "kernels/normalization/normalization.h"
#include "ops/data_movement/arrange.h"
#include "ops/normalization/records.h"
#include "ops/one_thread.h"

#include <algorithm>
#include <bit>

namespace velt {
namespace {

constexpr uint32_t channels = 1u << 1;
constexpr uint32_t dimensions_from(size_t axis) { return ~uint32_t{0} << axis; }

// Whether the dimensions behind the first one lie densely, as far as the first stride tells.
bool seems_packed(const view& v) {
  ptrdiff_t inner = 1;
  for (size_t k = 1; k < v.rank; ++k) inner *= static_cast<ptrdiff_t>(v.size[k]);
  return v.rank == 0 || v.stride[0] == inner;
}

// Shapes a parameter like x. It has a value for each position along the dimensions of `along`, or one for all; its own
// shape does not matter as long as its elements lie evenly.
bool spread(view& parameter, const view& x, uint32_t along) {
  loop_nest<1> elements;
  for (size_t k = parameter.rank; k-- > 0;) elements.add(parameter.size[k], {parameter.stride[k]});
  const size_t count = element_count(parameter);
  drop_units(elements);
  merge(elements);
  if (elements.rank > 1) return false;
  ptrdiff_t step = elements.rank ? elements.stride[0][0] : 0;
  size_t positions = 1;
  parameter.rank = x.rank;
  for (size_t k = x.rank; k-- > 0;) {
    const bool varies = along >> k & 1;
    parameter.size[k] = x.size[k];
    parameter.stride[k] = varies && count > 1 ? step * static_cast<ptrdiff_t>(positions) : 0;
    if (varies) positions *= x.size[k];
  }
  return count == 1 || count == positions;
}

// Whether an output has the sizes of its input. Runs of results are written at once: where an element repeats, there is
// no place for them.
bool are_alike(const view& out, const view& x) {
  for (size_t k = 0; k < out.rank; ++k)
    if (out.size[k] > 1 && out.stride[k] == 0 && element_count(out) != 0) return false;
  return same_sizes(out, x);
}

// The operands of a normalization. Behind `fixed` inputs stand the optional ones, and epsilon if the record's is
// negative.
class norm_call {
 public:
  norm_call(const OpCall& call, float epsilon, size_t fixed)
      : call_(call), inputs_(find_norm_inputs(call.input_count(), fixed, epsilon < 0)), epsilon_(epsilon) {
    const auto place = [](size_t input) { return input ? 1 + input : 0; };
    places_ = {1, 0, place(inputs_.gamma), place(inputs_.beta), place(inputs_.addend)};
    if (fixed == 3) places_[at_mean] = place(1), places_[at_inverse] = place(2);
  }

  // Gamma, beta and given statistics vary along the dimensions of `along`. False when something does not fit.
  bool load(normalization_tensors& tensors, uint32_t along) const {
    std::array<view, 8> operands;
    if (!load_shapes(call_, std::span(operands).first(1 + call_.input_count()))) return false;
    for (size_t i = 0; i < norm_operands; ++i)
      if (has(i)) tensors[i] = operands[places_[i]];
    const view& x = tensors[at_x];
    for (const size_t i : {at_gamma, at_beta, at_mean, at_inverse})
      if (has(i) && !spread(tensors[i], x, along)) return false;
    return are_alike(tensors[at_out], x) && (!has(at_addend) || same_sizes(tensors[at_addend], x));
  }
  // Where they lie now, and the epsilon. False when there is no such place.
  bool find(normalization_data& data, float& epsilon) const {
    for (size_t i = 0; i < norm_operands; ++i)
      if (has(i) && !(data[i] = call_.data(places_[i]))) return false;
    const std::optional<float> given =
        inputs_.epsilon ? get_tensor_scalar_as_float(call_.context, call_.input(inputs_.epsilon)) : epsilon_;
    epsilon = given.value_or(0);
    return given.has_value();
  }

 private:
  bool has(size_t tensor) const { return tensor == at_out || places_[tensor] != 0; }

  const OpCall& call_;
  const norm_inputs inputs_;
  const float epsilon_;
  std::array<size_t, norm_operands> places_;     // of the tensors among the operands; 0 for the output and missing ones
};

normalization describe(const OpCall& call, norm_traits traits, const fused_activation& activation) {
  return {.type = get_tensor_data_type(call.context, call.output()),
          .unbiased = traits.unbiased,
          .adds_epsilon_to_deviation = traits.adds_epsilon_to_deviation,
          .activation = activation.get(),
          .threads = traits.single_thread ? size_t{1} : 0};
}

// Kernels want many groups side by side. Some tensors have only a few, again and again: x, y and z of the neighbours of
// each of many points. Then some items, here points, are copied at a time, so that the groups of all of them lie side
// by side; they are normalized there and copied back.
constexpr size_t most_turned = 8192;             // elements

bool are_worth_turning(const axis_plan<norm_operands>& plan, const normalization_data& data) {
  const loop_nest<norm_operands>&groups = plan.groups, &members = plan.members;
  const auto row = static_cast<ptrdiff_t>(groups.run_length), item = row * static_cast<ptrdiff_t>(members.size[0]);
  const auto is_packed = [&](size_t i) { return members.stride[i][0] == row && groups.stride[i][0] == item; };
  return row > 1 && row <= 16 && groups.rank == 1 && members.rank == 1 && groups.size[0] >= 16 &&
         item <= ptrdiff_t{most_turned / 16} && is_packed(at_x) && is_packed(at_out) && !data[at_addend] &&
         groups.stride[at_gamma][0] == 0 && groups.stride[at_beta][0] == 0;
}

void normalize_turned(normalization how, const normalized_groups& all, const normalization_data& data) {
  const loop_nest<norm_operands>&groups = all.plan().groups, &members = all.plan().members;
  const size_t row = groups.run_length, lines = members.size[0], items = groups.size[0], item = row * lines,
               together = most_turned / item / 16 * 16;
  const work_split split = split_groups((items - 1) / together + 1, 1, together * item, how.threads == 1);
  const size_t threads = std::exchange(how.threads, 1);
  // Whether a sum has four parts depends on the groups that lie side by side. The last of five never has.
  const bool in_four_parts = how.sums_in_four_parts && row >= 4;
  const size_t alike = in_four_parts && row == 5 ? 4 : row;
  const auto normalize_some = [&](size_t first, size_t count) {
    alignas(64) float memory[most_turned];
    const auto step = static_cast<ptrdiff_t>(item), width = static_cast<ptrdiff_t>(count);
    const auto place = [&](size_t i) { return element_ptr(data[i], how.type, static_cast<ptrdiff_t>(first) * step); };
    const auto normalize_columns = [&](size_t column, size_t columns, bool sums_in_four_parts) {
      const auto tensor = [&](void* of, ptrdiff_t to_line, ptrdiff_t to_group, ptrdiff_t to_item) {
        return view{.rank = 3, .size = {lines, columns, count}, .stride = {to_line, to_group, to_item},
                    .data = element_ptr(of, how.type, static_cast<ptrdiff_t>(column) * to_group)};
      };
      const auto parameter = [&](size_t i) {
        return tensor(data[i], members.stride[i][0], all.is_fixed(i) ? 0 : 1, 0);
      };
      const view x = tensor(memory, static_cast<ptrdiff_t>(row) * width, width, 1);
      normalization own = how;
      own.sums_in_four_parts = sums_in_four_parts;
      normalize(own, {x, x, parameter(at_gamma), parameter(at_beta)}, 1);
    };
    const axis there[] = {{count, 1, step}, {item, width, 1}}, back[] = {{count, step, 1}, {item, 1, width}};
    run_copy(plan_copy(there), true, memory, how.type, place(at_x), how.type);
    normalize_columns(0, alike, in_four_parts);
    if (alike != row) normalize_columns(alike, row - alike, false);
    run_copy(plan_copy(back), true, place(at_out), how.type, memory, how.type);
  };
  for_each_chunk(split, 1, threads, [&](range blocks, size_t, size_t) {
    for (size_t i = blocks.begin * together; i < std::min(items, blocks.end * together); i += together)
      normalize_some(i, std::min(together, items - i));
  });
}

// Groups cover some dimensions; gamma and beta vary `along` others or the same. `set_order(how, x, out)` tells in which
// order this kind of normalization adds up x, and where it rounds.
template <class Record, class F>
int normalize_groups(const OpCall& call, norm_traits traits, uint32_t covered, uint32_t along, F&& set_order) {
  struct sized_norm {
    normalization how;
    normalized_groups groups;
  };
  const Record& record = op_params<Record>(call);
  const norm_call norm(call, record.epsilon, 1);
  const SizedPlan<sized_norm> sized(call, [&](sized_norm& made) {
    normalization_tensors tensors;
    if (!norm.load(tensors, along)) return false;
    made.how = describe(call, traits, record.activation);
    set_order(made.how, tensors[at_x], tensors[at_out]);
    made.groups = {tensors, covered, made.how.sums_in_four_parts};
    return true;
  });
  if (!sized) return -1;
  if (sized->groups.elements() == 0) return 0;
  normalization how = sized->how;
  normalization_data data{};
  if (!norm.find(data, how.epsilon)) return -1;
  if (are_worth_turning(sized->groups.plan(), data)) normalize_turned(how, sized->groups, data);
  else normalize(how, sized->groups, data);
  return 0;
}

}  // namespace

int execute_batchnorm_op(const OpCall& call, norm_traits traits) {
  const norm_call norm(call, 0, 3);
  const SizedPlan<normalized_lines> lines(call, [&](normalized_lines& made) {
    normalization_tensors tensors;
    if (!norm.load(tensors, channels)) return false;
    made = plan_normalization_by(tensors, traits.single_thread ? 1 : 0);
    return true;
  });
  if (!lines) return -1;
  if (lines->elements() == 0) return 0;
  normalization how = describe(call, traits, op_params<velt_graph_batchnorm_params>(call).activation);
  normalization_data data{};
  if (!norm.find(data, how.epsilon)) return -1;
  normalize_by(how, *lines, data);
  return 0;
}

std::optional<channel_normalization> read_batch_norm_in_place(const OpCall& call) {
  const norm_call norm(call, 0, 3);
  normalization how = describe(call, {}, op_params<velt_graph_batchnorm_params>(call).activation);
  normalization_tensors tensors;
  normalization_data data{};
  if (!norm.load(tensors, channels) || !norm.find(data, how.epsilon)) return std::nullopt;
  const bool has_addend = data[at_addend];
  if (!is_packed(tensors[at_x]) || !is_packed(tensors[at_out]) ||
      (has_addend && (how.activation.function != 0 || !is_packed(tensors[at_addend]))))
    return std::nullopt;
  for (const size_t i : {at_mean, at_inverse, at_gamma, at_beta})
    if (data[i] && tensors[i].size[1] > 1 && tensors[i].stride[1] != 1) return std::nullopt;
  return channel_normalization{how.type,      data[at_mean],   data[at_inverse], data[at_gamma],
                               data[at_beta], data[at_addend], how.activation};
}

int execute_instancenorm_op(const OpCall& call, norm_traits traits) {
  return normalize_groups<velt_graph_norm_params>(call, traits, dimensions_from(2), channels, [](auto&&...) {});
}

int execute_channelnorm_op(const OpCall& call, norm_traits traits) {
  const auto set_order = [](normalization& how, const view& x, const view& out) {
    how.rounds_before_addend = x.stride[1] != 1 || out.stride[1] != 1 || x.stride[0] != out.stride[0];
    how.sums_in_four_parts = true;
  };
  return normalize_groups<velt_graph_norm_params>(call, traits, channels, channels, set_order);
}

int execute_layernorm_op(const OpCall& call, norm_traits traits) {
  const uint32_t axes = dimensions_from(op_params<velt_graph_layernorm_params>(call).axis);
  const auto set_order = [](normalization& how, const view& x, const view& out) {
    how.rounds_before_addend = !seems_packed(x) || !seems_packed(out);
  };
  return normalize_groups<velt_graph_layernorm_params>(call, traits, axes, axes, set_order);
}

int execute_layernorm_v2_op(const OpCall& call, norm_traits traits) {
  const uint32_t axes = op_params<velt_graph_layernorm_v2_params>(call).axes_mask;
  const auto set_order = [=](normalization& how, const view& x, const view& out) {
    const bool are_neighbours = axes && std::has_single_bit((axes >> std::countr_zero(axes)) + 1);
    how.rounds_before_addend = true;
    how.sums_in_four_parts = are_neighbours && seems_packed(x) && seems_packed(out);
  };
  return normalize_groups<velt_graph_layernorm_v2_params>(call, traits, axes, axes, set_order);
}

// --- By sums of squares ---------------------------------------------------------------------------------

int execute_spatial_norm_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_spatial_norm_params>(call);
  const bool is_rms = record.mode != spatial_norm_mode::l2_norm,
             is_written = record.mode == spatial_norm_mode::written_rms_norm;
  struct sized_norm {
    spatial_norm how;
    squares_plan plan;
  };
  const SizedPlan<sized_norm> sized(call, [&](sized_norm& made) {
    std::array<view, 3> operands;
    auto& [out, x, scale] = operands;
    if (!load_shapes(call, std::span(operands).first(is_rms ? 3 : 2)) || !are_alike(out, x)) return false;
    if (is_rms && (scale.rank > 1 || !spread(scale, x, 1u << record.axis)))
      return call.fail(error, "RMS Norm: Incorrect shape for the scalar tensor.") == 0;
    made.how = {record.epsilon, is_rms, is_written, record.root_epsilon,
                is_written || (seems_packed(x) && seems_packed(out)),
                keeps_to_one_thread<velt_graph_spatial_norm_params>(call)};
    made.plan = plan_squares(x, out, scale, dimensions_from(record.axis));
    return true;
  });
  if (!sized) return -1;
  spatial_norm how = sized->how;
  if (how.epsilon < 0) {
    const std::optional<float> given = get_tensor_scalar_as_float(call.context, call.input(1));
    if (!given) return -1;
    how.epsilon = *given;
  }
  if (sized->plan.elements() == 0) return 0;
  void *const out = call.data(0), *const x = call.data(1), *const scale = is_rms ? call.data(2) : nullptr;
  if (!out || !x || (is_rms && !scale)) return -1;
  normalize_by_squares(how, sized->plan, get_tensor_data_type(call.context, call.input()), x, out, scale);
  return 0;
}

int execute_local_response_norm_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_local_response_norm_params>(call);
  local_response how{record.size, record.alpha, record.beta, record.k,
                     keeps_to_one_thread<velt_graph_local_response_norm_params>(call)};
  std::array<view, 2> operands;
  const auto& [out, x] = operands;
  if (!load_views(call, operands) || !are_alike(out, x)) return -1;
  if (call.input_count() > 1)
    for (size_t i = 1; float* number : {&how.alpha, &how.beta, &how.k}) {
      const std::optional<float> given = get_tensor_scalar_as_float(call.context, call.input(i++));
      if (!given) return -1;
      *number = *given;
    }
  normalize_by_neighbours(how, x, out);
  return 0;
}

}  // namespace velt
