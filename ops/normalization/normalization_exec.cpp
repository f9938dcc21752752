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

bool has_sizes_of(const view& a, const view& b) {
  return a.rank == b.rank && std::equal(a.size, a.size + a.rank, b.size);
}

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

// A tensor with its data and its final sizes; false without them.
bool load(const OpCall& call, const IR::SerializedTensor& tensor, view& to) {
  if (has_unknown_size(call.context, tensor)) return false;
  to = make_tensor_view(call.context, tensor);
  return to.data || element_count(to) == 0;
}
// Runs of results are written at once: an output that repeats an element has no place for them.
bool has_own_elements(const view& out) {
  for (size_t k = 0; k < out.rank; ++k)
    if (out.size[k] > 1 && out.stride[k] == 0) return element_count(out) == 0;
  return true;
}
bool load_alike(const OpCall& call, view& out, view& x) {
  return load(call, call.output(), out) && load(call, call.input(), x) && has_sizes_of(out, x) && has_own_elements(out);
}

// The operands of a normalization at run time.
class norm_call {
 public:
  normalization how;
  normalization_tensors tensors;

  // `epsilon` is the record's; behind `fixed` inputs stand the optional ones.
  norm_call(const OpCall& call, norm_traits traits, const fused_activation& activation, float epsilon, size_t fixed)
      : call_(call), inputs_(find_norm_inputs(call.input_count(), fixed, epsilon < 0)) {
    how.type = get_tensor_data_type(call.context, call.output());
    how.epsilon = epsilon;
    how.activation = activation.get();
    how.threads = traits.single_thread ? 1 : 0;
    how.unbiased = traits.unbiased;
    how.adds_epsilon_to_deviation = traits.adds_epsilon_to_deviation;
  }

  // Gamma and beta vary along the dimensions of `along`. False when something does not fit or has no data.
  bool load(uint32_t along) {
    if (!load_alike(call_, tensors.out, tensors.x)) return false;
    if (inputs_.gamma && !(load_parameter(inputs_.gamma, tensors.gamma, along) &&
                           load_parameter(inputs_.beta, tensors.beta, along)))
      return false;
    if (inputs_.epsilon) {
      const std::optional<float> given = get_tensor_scalar_as_float(call_.context, call_.input(inputs_.epsilon));
      if (!given) return false;
      how.epsilon = *given;
    }
    return !inputs_.addend || (velt::load(call_, call_.input(inputs_.addend), tensors.addend) &&
                               has_sizes_of(tensors.addend, tensors.x));
  }
  bool load_parameter(size_t input, view& parameter, uint32_t along) {
    return velt::load(call_, call_.input(input), parameter) && spread(parameter, tensors.x, along);
  }

 private:
  const OpCall& call_;
  const norm_inputs inputs_;
};

// Kernels want many groups side by side. Some tensors have only a few, again and again: x, y and z of the neighbours of
// each of many points. Then some items, here points, are copied at a time, so that the groups of all of them lie side
// by side; they are normalized there and copied back.
class items_of_few_groups {
 public:
  items_of_few_groups(const normalization& how, const normalization_tensors& tensors, uint32_t covered)
      : how_(how), t_(tensors), covered_(covered), first_(static_cast<size_t>(std::countr_zero(covered))) {
    for (size_t k = 0; k < t_.x.rank; ++k) (k < first_ ? items_ : item_) *= t_.x.size[k];
    for (size_t k = t_.x.rank; k > first_ && !(covered >> (k - 1) & 1); --k) groups_ *= t_.x.size[k - 1];
    together_ = item_ == 0 ? 0 : room / item_ / 16 * 16;
    // Whether a sum has four parts hangs on the groups that lie side by side. Of five, one differs from the others.
    four_parts_ = how.sums_in_four_parts && groups_ >= 4;
  }

  bool are_worth_turning() const {
    const auto is_shared = [&](const view& v) {
      return std::all_of(v.stride, v.stride + first_, [](ptrdiff_t stride) { return stride == 0; });
    };
    return groups_ > 1 && groups_ <= 16 && items_ >= 16 && together_ != 0 && !(four_parts_ && groups_ == 5) &&
           is_packed(t_.x) && is_packed(t_.out) && !t_.addend.data && is_shared(t_.gamma) && is_shared(t_.beta);
  }

  void normalize() const {
    const work_split split = split_groups((items_ - 1) / together_ + 1, 1, together_ * item_, how_.threads == 1);
    for_each_piece(split, 1, how_.threads, [&](range blocks, size_t, size_t) {
      for (size_t i = blocks.begin * together_; i < std::min(items_, blocks.end * together_); i += together_)
        normalize(i, std::min(together_, items_ - i));
    });
  }

 private:
  static constexpr size_t room = 8192;

  void normalize(size_t first, size_t count) const {
    alignas(64) float memory[room];
    const auto turn = [&](const view& tensor, bool back) {
      const auto step = static_cast<ptrdiff_t>(item_), width = static_cast<ptrdiff_t>(count);
      void* const items = static_cast<std::byte*>(tensor.data) + first * item_ * element_bytes(tensor.data_type);
      const axis there[] = {{count, 1, step}, {item_, width, 1}}, home[] = {{count, step, 1}, {item_, 1, width}};
      run_copy(plan_copy(back ? home : there), true, back ? items : memory, tensor.data_type, back ? memory : items,
               tensor.data_type);
    };
    turn(t_.x, false);
    normalization how = how_;
    how.threads = 1, how.sums_in_four_parts = four_parts_;
    const view x = turned_view(t_.x, count, memory);
    velt::normalize(how, {x, x, of_item(t_.gamma, count), of_item(t_.beta, count), {}}, covered_ >> first_ << 1);
    turn(t_.out, true);
  }

  // The dimensions of an item behind one for all items; nothing for a parameter that is missing.
  view of_item(view v, size_t count) const {
    if (!v.data) return {};
    std::copy(v.size + first_, v.size + v.rank, v.size + 1);
    std::copy(v.stride + first_, v.stride + v.rank, v.stride + 1);
    v.rank = v.rank - first_ + 1;
    v.size[0] = count, v.stride[0] = 0;
    return v;
  }
  view turned_view(const view& of, size_t count, void* memory) const {
    view v = of_item(of, count);
    v.data = memory;
    v.stride[0] = 1;
    for (size_t k = v.rank, packed = count; k > 1; packed *= v.size[k]) v.stride[--k] = static_cast<ptrdiff_t>(packed);
    return v;
  }

  const normalization& how_;
  const normalization_tensors& t_;
  const uint32_t covered_;
  const size_t first_;                           // dimension that groups cover
  size_t items_ = 1, item_ = 1, groups_ = 1;     // how many; elements of one; groups of one that lie side by side
  size_t together_;
  bool four_parts_;
};

void normalize_groups(const normalization& how, const normalization_tensors& tensors, uint32_t covered) {
  const items_of_few_groups items(how, tensors, covered);
  items.are_worth_turning() ? items.normalize() : normalize(how, tensors, covered);
}

struct batch_norm_call : norm_call {
  view mean, inverse;

  batch_norm_call(const OpCall& call, norm_traits traits)
      : norm_call(call, traits, op_params<velt_graph_batchnorm_params>(call).activation, 0, 3) {}
  bool load() {
    return norm_call::load(channels) && load_parameter(1, mean, channels) && load_parameter(2, inverse, channels);
  }
};

}  // namespace

int execute_batchnorm_op(const OpCall& call, norm_traits traits) {
  batch_norm_call norm(call, traits);
  if (!norm.load()) return -1;
  normalize_by(norm.how, norm.tensors, norm.mean, norm.inverse);
  return 0;
}

std::optional<channel_normalization> read_batch_norm_in_place(const OpCall& call) {
  batch_norm_call norm(call, {});
  if (!norm.load()) return std::nullopt;
  const auto& [x, out, gamma, beta, addend] = norm.tensors;
  const bool has_addend = addend.data && norm.how.activation.function == 0;
  if (x.data != out.data || !is_packed(x) || !is_packed(out) || (addend.data && !(has_addend && is_packed(addend))))
    return std::nullopt;
  for (const view* parameter : std::initializer_list<const view*>{&norm.mean, &norm.inverse, &gamma, &beta})
    if (parameter->data && x.size[1] > 1 && parameter->stride[1] != 1) return std::nullopt;
  return channel_normalization{norm.how.type, norm.mean.data, norm.inverse.data,      gamma.data,
                               beta.data,     addend.data,    norm.how.activation};
}

int execute_instancenorm_op(const OpCall& call, norm_traits traits) {
  const auto& record = op_params<velt_graph_norm_params>(call);
  norm_call norm(call, traits, record.activation, record.epsilon, 1);
  if (!norm.load(channels)) return -1;
  normalize(norm.how, norm.tensors, dimensions_from(2));
  return 0;
}

int execute_channelnorm_op(const OpCall& call, norm_traits traits) {
  const auto& record = op_params<velt_graph_norm_params>(call);
  norm_call norm(call, traits, record.activation, record.epsilon, 1);
  if (!norm.load(channels)) return -1;
  const view &x = norm.tensors.x, &out = norm.tensors.out;
  const bool in_rows = x.stride[1] == 1 && out.stride[1] == 1 && x.stride[0] == out.stride[0];
  norm.how.rounds_before_addend = !in_rows;
  norm.how.sums_in_four_parts = true;
  normalize(norm.how, norm.tensors, channels);
  return 0;
}

int execute_layernorm_op(const OpCall& call, norm_traits traits) {
  const auto& record = op_params<velt_graph_layernorm_params>(call);
  norm_call norm(call, traits, record.activation, record.epsilon, 1);
  const uint32_t axes = dimensions_from(record.axis);
  if (!norm.load(axes)) return -1;
  norm.how.rounds_before_addend = !seems_packed(norm.tensors.x) || !seems_packed(norm.tensors.out);
  normalize_groups(norm.how, norm.tensors, axes);
  return 0;
}

int execute_layernorm_v2_op(const OpCall& call, norm_traits traits) {
  const auto& record = op_params<velt_graph_layernorm_v2_params>(call);
  norm_call norm(call, traits, record.activation, record.epsilon, 1);
  const uint32_t axes = record.axes_mask;
  if (!norm.load(axes)) return -1;
  const bool are_neighbours = axes && std::has_single_bit((axes >> std::countr_zero(axes)) + 1);
  norm.how.rounds_before_addend = true;
  norm.how.sums_in_four_parts = are_neighbours && seems_packed(norm.tensors.x) && seems_packed(norm.tensors.out);
  normalize_groups(norm.how, norm.tensors, axes);
  return 0;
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
    view out, x, scale;
    if (!load_alike(call, out, x)) return false;
    if (is_rms) {
      if (!load(call, call.input(1), scale)) return false;
      const size_t count = element_count(scale);
      if (scale.rank > 1 || (count != 1 && count != x.size[record.axis]) || !spread(scale, x, 1u << record.axis))
        return call.fail(8, "RMS Norm: Incorrect shape for the scalar tensor.") == 0;
    }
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
  if (sized->plan.members == 0) return 0;
  void *const out = call.data(0), *const x = call.data(1), *const scale = is_rms ? call.data(2) : nullptr;
  if (!out || !x || (is_rms && !scale)) return -1;
  normalize_by_squares(how, sized->plan, get_tensor_data_type(call.context, call.input()), x, out, scale);
  return 0;
}

int execute_local_response_norm_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_local_response_norm_params>(call);
  local_response how{record.size, record.alpha, record.beta, record.k,
                     keeps_to_one_thread<velt_graph_local_response_norm_params>(call)};
  view out, x;
  if (!load_alike(call, out, x)) return -1;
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
