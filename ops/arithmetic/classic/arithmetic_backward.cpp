#include "foundation/layout.h"
#include "foundation/memory.h"
#include "kernels/activation/activation.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"
#include "ops/arithmetic/classic/gradient_walk.h"
#include "ops/arithmetic/classic/wide_gradient.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace velt {
namespace {

constexpr const char* no_memory = "VELT Arithmetic Backward: failed to allocate memory";

// What a backward call works on. Views are there where data is.
struct backward_operands {
  size_t batch_size;
  size_t inputs;
  size_t first;                     // of the inputs that can have gradients: not the condition of a selection
  const VELTDescriptorType* types;  // of the inputs, then of the output
  VELTDataType data_type;           // of all gradients
  view in[3], in_delta[3], out, out_delta;
  const VELTNDArrayDescriptor* descriptors[3];  // of the gradients; null where there is none
  size_t in_delta_stride[3], out_delta_stride;

  bool has_gradient(size_t i) const { return in_delta[i].data != nullptr; }
  bool is_in_place(size_t i) const { return in_delta[i].data == out_delta.data; }
  bool shares_buffer(size_t i, size_t j) const { return has_gradient(i) && in_delta[i].data == in_delta[j].data; }
  // Whether elements of the gradient stand for several places of the output.
  bool is_reduced(size_t i) const {
    for (size_t k = 0; k < out_delta.rank; ++k)
      if (out_delta.size[k] > 1 && broadcast_stride(in_delta[i], out_delta, k) == 0) return true;
    return false;
  }
  // One buffer holds the sum for two inputs that are one tensor, and wherever sums are formed anyway. Otherwise
  // gradients are written in turn, as if each had its own: the last one stays, unless it accumulates.
  bool shares_gradient(size_t i, size_t j) const {
    return shares_buffer(i, j) && (in[i].data == in[j].data || is_reduced(i));
  }
};

// --- Checks --------------------------------------------------------------------------------------------------

// Whether the gradient needs the inputs of the forward call.
bool needs_input(const arithmetic_filter& filter, bool has_output) {
  const arithmetic_function& function = *filter.function;
  const bool reads_none = std::ranges::all_of(function.reads, [](uint8_t mask) { return mask == 0; });
  if (reads_none && function.has_gradient) return false;
  return !(function.output_serves && has_output && filter.activation.function == 0);
}

bool check_call(const arithmetic_filter& filter, const arithmetic_call& call, const arithmetic_deltas& deltas) {
  const bool has_batch = call.batch_size != 1;
  if (!deltas.out || !deltas.out->data || (has_batch && deltas.out_stride == 0))
    return log_error("VELT Arithmetic Filter: out delta is not valid");
  if (!deltas.in || !deltas.in_stride) return log_error("VELT Arithmetic Filter: in_delta is not valid");
  if (call.input_count != filter.inputs())
    return log_error("VELT Arithmetic Filter: wrong number_of_inputs, number_of_inputs=%zu, expecting %zu",
                    call.input_count, filter.inputs());
  if (!needs_input(filter, call.out)) return true;
  if (!call.in) return log_error("VELT Arithmetic Filter: in is NULL, but it is required for backward compute");
  for (size_t i = 0; i < call.input_count; ++i) {
    const bool has_items = has_batch && filter.operands[i].type == VELTSample;
    if (!call.in[i] || (has_items && (!call.in_stride || call.in_stride[i] == 0)))
      return log_error("VELT Arithmetic Filter: in[%zu] is not valid", i);
  }
  return true;
}

bool make_views(const arithmetic_filter& filter, const arithmetic_call& call, const arithmetic_deltas& deltas,
                backward_operands& o) {
  const arithmetic_operand& output = filter.output();
  const size_t rank = descriptor_rank(output.descriptor.layout);
  const auto make = [&](const VELTNDArrayDescriptor& d, VELTDescriptorType type, size_t stride, const void* data,
                        view& v) {
    if (!make_arithmetic_view(d, type, rank, call.batch_size, stride, v)) return false;
    v.data = const_cast<void*>(data);
    return true;
  };
  for (size_t i = 0; i < o.inputs; ++i) {
    const arithmetic_operand& input = filter.operands[i];
    const void* const data = call.in ? call.in[i] : nullptr;
    if (data && !make(input.descriptor, input.type, call.in_stride ? call.in_stride[i] : 0, data, o.in[i]))
      return false;
    o.descriptors[i] = deltas.in[i] && deltas.in[i]->data ? deltas.in[i] : nullptr;
    o.in_delta_stride[i] = deltas.in_stride[i];
    if (o.descriptors[i] &&
        !make(*o.descriptors[i], input.type, deltas.in_stride[i], o.descriptors[i]->data, o.in_delta[i]))
      return false;
  }
  return (!call.out || make(output.descriptor, output.type, call.out_stride, call.out, o.out)) &&
         make(*deltas.out, output.type, deltas.out_stride, deltas.out->data, o.out_delta);
}

// Whether no element shares its memory with another, which would get the last part of its sum only: whether no steps
// but those of 0 lead back to where they began.
bool are_elements_apart(view tensor) {
  for (size_t n = tensor.rank; n > 1; --n) {     // the longest steps last
    const ptrdiff_t* const longest = std::max_element(tensor.stride, tensor.stride + n);
    tensor = transposed(tensor, static_cast<size_t>(longest - tensor.stride), n - 1);
  }
  const auto leads_back = [&](auto&& again, size_t n, ptrdiff_t offset, bool has_moved) -> bool {
    if (n-- == 0) return has_moved && offset == 0;
    const ptrdiff_t step = tensor.stride[n], most = static_cast<ptrdiff_t>(tensor.size[n]) - 1;
    if (most == 0) return again(again, n, offset, has_moved);
    if (step == 0) return true;
    ptrdiff_t reach = 0;                         // of the others, which have to undo the rest
    for (size_t k = 0; k < n; ++k) reach += static_cast<ptrdiff_t>(tensor.size[k] - 1) * tensor.stride[k];
    for (ptrdiff_t i = std::max(-most, (-reach - offset) / step); i <= std::min(most, (reach - offset) / step); ++i)
      if (again(again, n, offset + i * step, has_moved || i != 0)) return true;
    return false;
  };
  return !leads_back(leads_back, tensor.rank, 0, false);
}

// Each gradient is there exactly where it is wanted, and looks like its tensor. Messages count from the first input
// that can have a gradient.
bool check_gradients(const backward_operands& o, const VELTNDArrayDescriptor* const* given) {
  const bool has_batch = o.batch_size > 1;
  for (size_t i = o.first, n = 0; i < o.inputs; ++i, ++n) {
    if (o.types[i] == VELTConstant) {
      if (o.has_gradient(i))
        return log_error(
            "VELT Arithmetic Filter: input%zu delta data pointer is not NULL. cannot compute gradient for "
            "VELTConstant",
            n);
      continue;
    }
    if (!given[i])
      return log_error("VELT Arithmetic Filter: in_delta%zu is NULL but in%zu type is not VELTConstant", n, n);
    if (!given[i]->data)
      return log_error("VELT Arithmetic Filter: in_delta%zu->data is NULL but in%zu type is not VELTConstant", n, n);
    if (has_batch && o.types[i] == VELTSample && o.in_delta_stride[i] == 0)
      return log_error("VELT Arithmetic Filter: in%zu type is VELTSample but in_delta_stride[%zu] is 0", n, n);
    if (o.in_delta[i].data_type != o.data_type || (o.in[i].data && !views_equal(o.in[i], o.in_delta[i])))
      return log_error(
          "VELT Arithmetic Filter: arithmetic input_delta and input descriptors must have the same sizes, "
          "strides and data types");
    if (!are_elements_apart(o.in_delta[i]))
      return log_error("VELT Arithmetic Filter: elements of in_delta%zu share their memory", n);
  }
  return (o.out_delta.data_type == o.data_type && (!o.out.data || views_equal(o.out, o.out_delta))) ||
         log_error(
             "VELT Arithmetic Filter: arithmetic output_delta and output descriptors must have the same sizes, strides "
             "and data types");
}

bool check_shared_gradients(const backward_operands& o, size_t i) {
  const size_t n = i - o.first;
  for (size_t j = i + 1, m = n + 1; j < o.inputs; ++j, ++m) {
    if (!o.shares_buffer(i, j)) continue;
    const char* const difference = !views_equal(o.in_delta[i], o.in_delta[j])     ? "descriptors are different"
                                   : o.types[i] != o.types[j]                     ? "different data types"
                                   : o.in_delta_stride[i] != o.in_delta_stride[j] ? "different in_delta_stride"
                                                                                  : nullptr;
    if (difference)
      return log_error("VELT Arithmetic Filter: input%zu delta and input%zu delta has the same data pointer, but %s", n,
                      m, difference);
  }
  for (size_t j = i + 1; j < o.inputs; ++j)
    if (o.has_gradient(i) && o.in[i].data && o.in[i].data == o.in[j].data && o.has_gradient(j) &&
        !o.shares_buffer(i, j))
      return log_error(
          "VELT Arithmetic Filter: forward input pointer points to the same array but input gradient pointers "
          "point to different arrays");
  return true;
}

bool check_gradient_in_place(const backward_operands& o, size_t i) {
  if (!o.is_in_place(i)) return true;
  if (!views_equal(o.in_delta[i], o.out_delta))
    return log_error(
        "VELT Arithmetic Filter: descriptors for out_delta that is being processed in-place and in1_delta must "
        "exactly match");
  if (o.batch_size > 1 && o.types[i] != o.types[o.inputs])
    return log_error(
        "VELT Arithmetic Filter: input1 delta is being processed in-place but input type and output type are "
        "different");
  if (o.batch_size > 1 && o.in_delta_stride[i] != o.out_delta_stride)
    return log_error(
        "VELT Arithmetic Filter: input1 delta and output delta has the same data pointer (inplace), but "
        "different in_delta_stride");
  return !accumulates(o.descriptors[i]) ||
         log_error(
             "VELT Arithmetic Filter: input1 delta and output delta has the same data pointer (inplace), but "
             "in1_delta.flags indicates to accumulate result");
}

bool check_backward_aliasing(const backward_operands& o) {
  for (size_t i = o.first; i < o.inputs; ++i)
    if (!check_shared_gradients(o, i) || !check_gradient_in_place(o, i)) return false;
  for (size_t i = o.first; i < o.inputs && o.batch_size > 1; ++i)
    if (o.types[i] == VELTSample && o.types[o.inputs] != VELTSample)
      return log_error(
          "VELT Arithmetic Filter: output dimension smaller than input is not supported. batch size>1, an input "
          "type is VELTSample but out_type is not VELTSample");
  for (size_t i = 0; i < o.inputs; ++i)
    if ((o.in[i].data && !fits_output(o.in[i], o.out_delta)) ||
        (o.has_gradient(i) && !fits_output(o.in_delta[i], o.out_delta)))
      return false;
  return true;
}

// A gradient may take the place of the output's gradient if it does not read its own input. One for two inputs has to
// be computed at once: kernels do that for a tensor that is added to itself.
bool may_run_in_place(const backward_operands& o, const arithmetic_function& function, bool from_output) {
  for (size_t i = o.first; i < o.inputs; ++i) {
    if (!o.is_in_place(i)) continue;
    bool allowed = from_output || !(function.reads[i] >> i & 1);
    for (size_t j = o.first; j < o.inputs; ++j)
      if (j != i && o.shares_gradient(i, j)) allowed &= o.inputs == 2 && !(function.reads[i] >> j & 1);
    if (!allowed)
      return log_error(
          "VELT Arithmetic Filter: backward compute for chosen arithmetic function does not allow inplace "
          "gradient. out delta data must not be the same as input delta data");
  }
  return true;
}

// --- Gradients that are sums ---------------------------------------------------------------------------------

// Terms up to which a running sum is off by half a thousandth at most. Each part of a longer one is planned anew.
constexpr size_t most_terms = 4 * max_fp32_terms;

// Where the gradients go while they are computed, and how. Null data: not wanted.
struct gradient_buffers {
  view values[3];
  gradient_mode mode[3] = {};
  std::optional<wide_gradient> wide[3];
  bool has_long_sums = false;

  // False without memory. Nothing is written yet.
  bool find(const backward_operands& o, const filter_parameters& parameters) {
    for (size_t i = o.first; i < o.inputs; ++i) {
      if (!o.has_gradient(i)) continue;
      values[i] = o.in_delta[i];
      const size_t owner = first_owner(o, i);
      if (owner != i) {
        values[i] = values[owner];
      } else if (is_sum(o, i) && !o.is_in_place(i)) {
        const bool is_long = element_count(o.out_delta) > most_terms * element_count(o.in_delta[i]);
        if (!is_long && values[i].data_type == VELTDataTypeFloat32) continue;
        values[i] = wide[i].emplace(o.in_delta[i], parameters, is_long).values();
        if (!values[i].data) return false;
        has_long_sums |= is_long;
      }
    }
    return true;
  }

  void begin(const backward_operands& o) {
    for (size_t i = o.first; i < o.inputs; ++i) {
      if (!o.has_gradient(i)) continue;
      const bool accumulate = accumulates(o.descriptors[i]);
      mode[i] = o.is_in_place(i) ? gradient_mode::store : gradient_mode::add;
      if (first_owner(o, i) != i || o.is_in_place(i)) continue;
      if (wide[i])
        wide[i]->begin(accumulate);
      else if (accumulate)
        continue;
      else if (o.is_reduced(i))
        canonical_zero_fill(values[i], values[i].data);
      else
        mode[i] = o.inputs == 1 || is_sum(o, i) ? gradient_mode::add_to_zero : gradient_mode::store;
    }
  }

  void flush_sums() const {
    for (const auto& each : wide)
      if (each) each->flush_sums();
  }
  void finish() const {
    for (const auto& each : wide)
      if (each) each->finish();
  }

 private:
  static size_t first_owner(const backward_operands& o, size_t i) {
    size_t owner = o.first;
    while (owner != i && !o.shares_gradient(owner, i)) ++owner;
    return owner;
  }
  static bool is_sum(const backward_operands& o, size_t i) {
    for (size_t j = o.first; j < o.inputs; ++j)
      if (j != i && o.shares_gradient(i, j)) return true;
    return o.is_reduced(i);
  }
};

const arithmetic_backward_kernel* find_kernel(const arithmetic_filter& filter, bool from_output) {
  const VELTDataType type = filter.output().descriptor.data_type;
  const VELTArithmeticFunctionCode code = filter.function->code;
  return filter.inputs() == 1   ? get_unary_arithmetic_backward_kernel(type, code, from_output)
         : filter.inputs() == 2 ? get_binary_arithmetic_backward_kernel(type, code)
                                : get_ternary_arithmetic_backward_kernel(type, code);
}

// A forward call in place has left its results where an input was. A minimum or a maximum serves for its first input,
// since ties go to the second; so it does behind an activation without a slope wherever it changes a value.
bool check_inputs_kept(const arithmetic_filter& filter, const backward_operands& o) {
  constexpr VELTActivationFunction clamps[] = {VELTActivationFunctionIdentity,   VELTActivationFunctionReLU,
                                               VELTActivationFunctionReLU6,      VELTActivationFunctionClamp,
                                               VELTActivationFunctionHardShrink, VELTActivationFunctionThresholdedReLU};
  const bool serves = (filter.function->code == VELTArithmeticMin || filter.function->code == VELTArithmeticMax) &&
                      std::ranges::count(clamps, filter.activation.function) != 0;
  for (size_t i = serves ? 1 : 0; i < o.inputs; ++i)
    if (filter.inputs_read() >> i & 1 && o.in[i].data == o.out.data)
      return log_error("VELT Arithmetic Filter: the gradient needs in[%zu], which the output has replaced", i);
  return true;
}

// The slowest dimension of a gradient with too many terms one after another, or nothing. Those of a whole run are
// summed apart, sixteen side by side.
std::optional<size_t> find_long_sum(const backward_plan& plan, const walked_operands& operands) {
  const view& out_delta = *operands[0].tensor;
  for (size_t i = deltas_at; i < inputs_at; ++i) {
    const view* const gradient = operands[i].tensor;
    if (!gradient) continue;
    const size_t terms = element_count(out_delta) / element_count(*gradient), run = plan.nest.run_length;
    if ((plan.broadcast[i] ? terms / run + run / 16 : terms) <= most_terms) continue;
    size_t axis = out_delta.rank - 1;
    while (gradient->size[axis] == out_delta.size[axis]) --axis;
    return axis;
  }
  return std::nullopt;
}

// What a call computes: all gradients, or those of a part of the operands.
class gradient_run {
 public:
  gradient_run(const arithmetic_filter& filter, const arithmetic_backward_kernel& kernel, const backward_operands& o,
               const gradient_buffers& buffers)
      : filter_(filter), kernel_(kernel), o_(o), buffers_(buffers) {}

  void run(const walked_operands& operands) const {
    const backward_plan plan = plan_backward(operands, o_.inputs, filter_.function->transcendental, filter_.threads());
    if (buffers_.has_long_sums)
      if (const std::optional<size_t> axis = find_long_sum(plan, operands)) return run_halves(operands, *axis);
    gradient gradients[3];
    for (size_t i = 0; i < o_.inputs; ++i)
      gradients[i] = {nullptr, buffers_.mode[i], plan.broadcast[deltas_at + i],
                      buffers_.values[i].data_type != o_.in_delta[i].data_type};
    run_backward(kernel_, plan, operands, gradients, o_.inputs, filter_.threads());
    buffers_.flush_sums();
  }

 private:
  // Until no sum is too long. A function of its own: short calls take a fifth longer with its views on their stack.
  [[gnu::noinline]] void run_halves(const walked_operands& operands, size_t axis) const {
    const size_t size = operands[0].tensor->size[axis];
    for (const range part : {range{0, size / 2}, range{size / 2, size}}) {
      walked_operands some = operands;
      view tensors[operand_count];
      for (size_t i = 0; i < operand_count; ++i) {
        if (!some[i].tensor) continue;
        tensors[i] = *std::exchange(some[i].tensor, &tensors[i]);
        if (tensors[i].size[axis] == size)
          advance(tensors[i], narrow(tensors[i], axis, part.begin, part.end - part.begin));
      }
      run(some);
    }
  }

  const arithmetic_filter& filter_;
  const arithmetic_backward_kernel& kernel_;
  const backward_operands& o_;
  const gradient_buffers& buffers_;
};

void compute_gradients(const arithmetic_filter& filter, const backward_operands& o,
                       const arithmetic_backward_kernel& kernel, bool from_output, gradient_buffers& buffers) {
  const size_t inputs = o.inputs;
  const unsigned read = inputs == 3 ? 7 : filter.inputs_read();
  walked_operands operands;
  operands[0] = {&o.out_delta, true};
  for (size_t i = 0; i < inputs; ++i) {
    const view& forward = from_output ? o.out : o.in[i];
    const bool is_read = read >> i & 1, has_gradient = buffers.values[i].data;
    if (has_gradient) operands[deltas_at + i] = {&buffers.values[i], true};
    // One that nobody reads may be smaller than the runs: only its gradient tells how it is walked.
    if (forward.data && (is_read || has_gradient)) operands[inputs_at + i] = {&forward, is_read};
  }
  buffers.begin(o);
  gradient_run(filter, kernel, o, buffers).run(operands);
  buffers.finish();
}

}  // namespace

int arithmetic_filter_apply_backward_batch(const arithmetic_filter& filter, const arithmetic_call& call,
                                           const arithmetic_deltas& deltas) {
  if (call.batch_size == 0)
    return refuse_when_dumping<0>("VELT Arithmetic Filter Warning: Batch size is 0, nothing to do");
  if (!check_call(filter, call, deltas)) return -1;
  const bool has_activation = filter.activation.function != 0;
  if (has_activation && !call.out)
    return refuse("VELT Arithmetic Filter: cannot compute activation backward, output is NULL");
  if (has_activation && activation_backward_needs_input(filter.activation, false))
    return refuse(
        "VELT Arithmetic Filter: Fusion of arithmetic with activation is unsupported for given activation function");
  if (filter.inputs() == 1 && filter.operands[0].type == VELTConstant)
    return refuse_when_dumping<0>("VELT Arithmetic Filter: input type is VELTConstant, no gradient to compute");
  const bool selects = filter.function->code == VELTArithmeticSelect;
  if (selects && deltas.in[0])
    return refuse_with_errno("VELT Arithmetic Filter: in_delta[0] must be NULL for VELTArithmeticSelect");

  VELTDescriptorType types[4];
  std::ranges::transform(filter.operands, types, &arithmetic_operand::type);
  backward_operands o{};
  o.batch_size = call.batch_size;
  o.inputs = filter.inputs();
  o.first = selects ? 1 : 0;
  o.types = types;
  o.data_type = filter.output().descriptor.data_type;
  o.out_delta_stride = deltas.out_stride;
  if (!make_views(filter, call, deltas, o)) return -1;

  // Behind an activation, the function's own output gradient is computed first.
  const void* const given_delta = o.out_delta.data;
  std::optional<call_memory> derived;
  if (has_activation) {
    derived.emplace(filter.parameters, spanned_elements(o.out_delta), element_bytes(o.out_delta.data_type));
    if (!derived->data) return refuse(no_memory);
    o.out_delta.data = derived->data;
  }
  const bool from_output = !has_activation && call.out && filter.function->output_serves;
  if (!check_gradients(o, deltas.in) || !check_backward_aliasing(o)) return -1;
  const arithmetic_backward_kernel* const kernel = find_kernel(filter, from_output);
  if (!kernel || !may_run_in_place(o, *filter.function, from_output)) return -1;
  if (!from_output && !check_inputs_kept(filter, o)) return -1;
  if (std::ranges::none_of(o.in_delta, [](const view& v) { return v.data != nullptr; })) return 0;
  gradient_buffers buffers;
  if (!buffers.find(o, filter.parameters)) return refuse_with_errno(no_memory);
  if (has_activation && apply_fused_activation_backward(filter.activation, filter.output().descriptor.layout, o.out,
                                                        given_delta, o.out_delta.data, filter.parameters) != 0)
    return refuse("VELT Arithmetic Filter Backward: failed to apply activation backward");
  compute_gradients(filter, o, *kernel, from_output, buffers);
  return 0;
}

}  // namespace velt
