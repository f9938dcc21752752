#include "foundation/layout.h"
#include "foundation/memory.h"
#include "kernels/activation/activation.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/arithmetic/classic/arithmetic_filter.h"
#include "ops/arithmetic/classic/gradient_plan.h"
#include "ops/arithmetic/classic/summed_gradient.h"
#include "ops/data_movement/arrange.h"

#include <algorithm>
#include <optional>
#include <utility>

namespace velt {
namespace {

constexpr const char* out_of_memory = "VELT Arithmetic Backward: failed to allocate memory";

// The operands of a backward call. Views have no data if the operand is missing.
struct backward_operands {
  size_t batch_size;
  size_t input_count;
  size_t first_gradient;            // index of the first input that can have a gradient, which a condition can't
  const VELTDescriptorType* types;  // of the inputs, and then of the output
  VELTDataType data_type;           // of all gradients
  view in[3], in_delta[3], out, out_delta;
  const VELTNDArrayDescriptor* descriptors[3];  // of the gradients, or null
  size_t in_delta_stride[3], out_delta_stride;

  bool has_gradient(size_t i) const { return in_delta[i].data != nullptr; }
  bool is_in_place(size_t i) const { return in_delta[i].data == out_delta.data; }
  bool shares_buffer(size_t i, size_t j) const { return has_gradient(i) && in_delta[i].data == in_delta[j].data; }
  // Whether an element of the gradient is the sum of several elements.
  bool is_reduced(size_t i) const {
    for (size_t k = 0; k < out_delta.rank; ++k)
      if (out_delta.size[k] > 1 && broadcast_stride(in_delta[i], out_delta, k) == 0) return true;
    return false;
  }
  // Whether a buffer is the sum of two gradients: if both inputs are the same tensor, or if its elements are sums
  // anyway. Otherwise both gradients are written one after the other, as if each had its own buffer. The last one
  // remains, unless it accumulates.
  bool shares_gradient(size_t i, size_t j) const {
    return shares_buffer(i, j) && (in[i].data == in[j].data || is_reduced(i));
  }
};

// --- Checks --------------------------------------------------------------------------------------------------

// Whether the gradient depends on the inputs of the forward call.
bool needs_input(const arithmetic_filter& filter, bool has_output) {
  const arithmetic_function& function = *filter.function;
  const bool reads_none = std::ranges::all_of(function.reads, [](uint8_t mask) { return mask == 0; });
  if (reads_none && function.has_gradient) return false;
  return !(function.can_use_output && has_output && filter.activation.function == 0);
}

bool check_call(const arithmetic_filter& filter, const arithmetic_call& call, const arithmetic_deltas& deltas) {
  const bool has_batch = call.batch_size != 1;
  if (!deltas.out || !deltas.out->data || (has_batch && deltas.out_stride == 0))
    return log_error("VELT Arithmetic Filter: out delta is not valid");
  if (!deltas.in || !deltas.in_stride) return log_error("VELT Arithmetic Filter: in_delta is not valid");
  if (call.input_count != filter.input_count())
    return log_error("VELT Arithmetic Filter: wrong number_of_inputs, number_of_inputs=%zu, expecting %zu",
                    call.input_count, filter.input_count());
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
  const auto make_view = [&](const VELTNDArrayDescriptor& d, VELTDescriptorType type, size_t stride, const void* data,
                             view& v) {
    if (!make_arithmetic_view(d, type, rank, call.batch_size, stride, v)) return false;
    v.data = const_cast<void*>(data);
    return true;
  };
  for (size_t i = 0; i < o.input_count; ++i) {
    const arithmetic_operand& input = filter.operands[i];
    const void* const data = call.in ? call.in[i] : nullptr;
    if (data && !make_view(input.descriptor, input.type, call.in_stride ? call.in_stride[i] : 0, data, o.in[i]))
      return false;
    o.descriptors[i] = deltas.in[i] && deltas.in[i]->data ? deltas.in[i] : nullptr;
    o.in_delta_stride[i] = deltas.in_stride[i];
    if (o.descriptors[i] &&
        !make_view(*o.descriptors[i], input.type, deltas.in_stride[i], o.descriptors[i]->data, o.in_delta[i]))
      return false;
  }
  return (!call.out || make_view(output.descriptor, output.type, call.out_stride, call.out, o.out)) &&
         make_view(*deltas.out, output.type, deltas.out_stride, deltas.out->data, o.out_delta);
}

// Whether all elements have different offsets. Otherwise, elements with the same offset would only get the last part of
// their sum. Searches for a combination of index differences, not all of them 0, that changes the offset by 0.
bool have_distinct_offsets(view tensor) {
  for (size_t n = tensor.rank; n > 1; --n) {     // sorts the dimensions by ascending stride
    const ptrdiff_t* const longest = std::max_element(tensor.stride, tensor.stride + n);
    tensor = transposed(tensor, static_cast<size_t>(longest - tensor.stride), n - 1);
  }
  const auto has_collision = [&](auto&& recurse, size_t n, ptrdiff_t offset, bool has_moved) -> bool {
    if (n-- == 0) return has_moved && offset == 0;
    const ptrdiff_t stride = tensor.stride[n], max_index = static_cast<ptrdiff_t>(tensor.size[n]) - 1;
    if (max_index == 0) return recurse(recurse, n, offset, has_moved);
    if (stride == 0) return true;
    ptrdiff_t max_offset = 0;                    // of the remaining dimensions, which must compensate for the offset
    for (size_t k = 0; k < n; ++k) max_offset += static_cast<ptrdiff_t>(tensor.size[k] - 1) * tensor.stride[k];
    for (ptrdiff_t i = std::max(-max_index, (-max_offset - offset) / stride);
         i <= std::min(max_index, (max_offset - offset) / stride); ++i)
      if (recurse(recurse, n, offset + i * stride, has_moved || i != 0)) return true;
    return false;
  };
  return !has_collision(has_collision, tensor.rank, 0, false);
}

// Checks that all inputs except constants have a gradient with the same descriptor as the input. Messages number the
// inputs from the first one that can have a gradient.
bool check_gradients(const backward_operands& o, const VELTNDArrayDescriptor* const* descriptors) {
  const bool has_batch = o.batch_size > 1;
  for (size_t i = o.first_gradient, n = 0; i < o.input_count; ++i, ++n) {
    if (o.types[i] == VELTConstant) {
      if (o.has_gradient(i))
        return log_error(
            "VELT Arithmetic Filter: input%zu delta data pointer is not NULL. cannot compute gradient for "
            "VELTConstant",
            n);
      continue;
    }
    if (!descriptors[i])
      return log_error("VELT Arithmetic Filter: in_delta%zu is NULL but in%zu type is not VELTConstant", n, n);
    if (!descriptors[i]->data)
      return log_error("VELT Arithmetic Filter: in_delta%zu->data is NULL but in%zu type is not VELTConstant", n, n);
    if (has_batch && o.types[i] == VELTSample && o.in_delta_stride[i] == 0)
      return log_error("VELT Arithmetic Filter: in%zu type is VELTSample but in_delta_stride[%zu] is 0", n, n);
    if (o.in_delta[i].data_type != o.data_type || (o.in[i].data && !views_equal(o.in[i], o.in_delta[i])))
      return log_error(
          "VELT Arithmetic Filter: arithmetic input_delta and input descriptors must have the same sizes, "
          "strides and data types");
    if (!have_distinct_offsets(o.in_delta[i]))
      return log_error("VELT Arithmetic Filter: elements of in_delta%zu share their memory", n);
  }
  return (o.out_delta.data_type == o.data_type && (!o.out.data || views_equal(o.out, o.out_delta))) ||
         log_error(
             "VELT Arithmetic Filter: arithmetic output_delta and output descriptors must have the same sizes, strides "
             "and data types");
}

bool check_shared_gradients(const backward_operands& o, size_t i) {
  const size_t n = i - o.first_gradient;
  for (size_t j = i + 1, m = n + 1; j < o.input_count; ++j, ++m) {
    if (!o.shares_buffer(i, j)) continue;
    const char* const difference = !views_equal(o.in_delta[i], o.in_delta[j])     ? "descriptors are different"
                                   : o.types[i] != o.types[j]                     ? "different data types"
                                   : o.in_delta_stride[i] != o.in_delta_stride[j] ? "different in_delta_stride"
                                                                                  : nullptr;
    if (difference)
      return log_error("VELT Arithmetic Filter: input%zu delta and input%zu delta has the same data pointer, but %s", n,
                      m, difference);
  }
  for (size_t j = i + 1; j < o.input_count; ++j)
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
  if (o.batch_size > 1 && o.types[i] != o.types[o.input_count])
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
  for (size_t i = o.first_gradient; i < o.input_count; ++i)
    if (!check_shared_gradients(o, i) || !check_gradient_in_place(o, i)) return false;
  for (size_t i = o.first_gradient; i < o.input_count && o.batch_size > 1; ++i)
    if (o.types[i] == VELTSample && o.types[o.input_count] != VELTSample)
      return log_error(
          "VELT Arithmetic Filter: output dimension smaller than input is not supported. batch size>1, an input "
          "type is VELTSample but out_type is not VELTSample");
  for (size_t i = 0; i < o.input_count; ++i)
    if ((o.in[i].data && !check_broadcast_to(o.in[i], o.out_delta)) ||
        (o.has_gradient(i) && !check_broadcast_to(o.in_delta[i], o.out_delta)))
      return false;
  return true;
}

// A gradient may overwrite that of the output if it doesn't depend on its own input. If it is the sum for two inputs,
// both must be computed at the same time, which kernels only do if a tensor is added to itself.
bool may_run_in_place(const backward_operands& o, const arithmetic_function& function, bool from_output) {
  for (size_t i = o.first_gradient; i < o.input_count; ++i) {
    if (!o.is_in_place(i)) continue;
    bool is_allowed = from_output || !(function.reads[i] >> i & 1);
    for (size_t j = o.first_gradient; j < o.input_count; ++j)
      if (j != i && o.shares_gradient(i, j)) is_allowed &= o.input_count == 2 && !(function.reads[i] >> j & 1);
    if (!is_allowed)
      return log_error(
          "VELT Arithmetic Filter: backward compute for chosen arithmetic function does not allow inplace "
          "gradient. out delta data must not be the same as input delta data");
  }
  return true;
}

// --- Gradients that are sums -----------------------------------------------------------------------------------------

// Up to this number of terms, an fp32 sum is wrong by 0.05 % at most. Longer sums are split, and each part has its own
// plan.
constexpr size_t max_terms = 4 * max_fp32_terms;

// The buffers in which gradients are computed, and how they are written. Gradients without data aren't computed.
struct gradient_buffers {
  view values[3];
  gradient_mode mode[3] = {};
  std::optional<summed_gradient> summed[3];
  bool has_long_sums = false;

  // Returns false if memory is exhausted. Writes nothing to the gradients.
  bool allocate(const backward_operands& o, const filter_parameters& parameters) {
    for (size_t i = o.first_gradient; i < o.input_count; ++i) {
      if (!o.has_gradient(i)) continue;
      values[i] = o.in_delta[i];
      const size_t owner = first_owner(o, i);
      if (owner != i) {
        values[i] = values[owner];
      } else if (is_sum(o, i) && !o.is_in_place(i)) {
        const bool is_long = element_count(o.out_delta) > max_terms * element_count(o.in_delta[i]);
        if (!is_long && values[i].data_type == VELTDataTypeFloat32) continue;
        values[i] = summed[i].emplace(o.in_delta[i], parameters, is_long).values();
        if (!values[i].data) return false;
        has_long_sums |= is_long;
      }
    }
    return true;
  }

  void begin(const backward_operands& o) {
    for (size_t i = o.first_gradient; i < o.input_count; ++i) {
      if (!o.has_gradient(i)) continue;
      const bool accumulate = accumulates(o.descriptors[i]);
      mode[i] = o.is_in_place(i) ? gradient_mode::store : gradient_mode::add;
      if (first_owner(o, i) != i || o.is_in_place(i)) continue;
      if (summed[i])
        summed[i]->begin(accumulate);
      else if (accumulate)
        continue;
      else if (o.is_reduced(i))
        canonical_zero_fill(values[i], values[i].data);
      else
        mode[i] = o.input_count == 1 || is_sum(o, i) ? gradient_mode::add_to_zero : gradient_mode::store;
    }
  }

  void flush_sums() const {
    for (const auto& gradient : summed)
      if (gradient) gradient->flush_sums();
  }
  void finish() const {
    for (const auto& gradient : summed)
      if (gradient) gradient->finish();
  }

 private:
  static size_t first_owner(const backward_operands& o, size_t i) {
    size_t owner = o.first_gradient;
    while (owner != i && !o.shares_gradient(owner, i)) ++owner;
    return owner;
  }
  static bool is_sum(const backward_operands& o, size_t i) {
    for (size_t j = o.first_gradient; j < o.input_count; ++j)
      if (j != i && o.shares_gradient(i, j)) return true;
    return o.is_reduced(i);
  }
};

const arithmetic_backward_kernel* find_kernel(const arithmetic_filter& filter, bool from_output) {
  const VELTDataType type = filter.output().descriptor.data_type;
  const VELTArithmeticFunctionCode code = filter.function->code;
  return filter.input_count() == 1   ? get_unary_arithmetic_backward_kernel(type, code, from_output)
         : filter.input_count() == 2 ? get_binary_arithmetic_backward_kernel(type, code)
                                     : get_ternary_arithmetic_backward_kernel(type, code);
}

// Checks that the forward call hasn't overwritten inputs that the gradient depends on. For a minimum or maximum, the
// output can replace the first input, because the second input gets the gradient if both are equal. This also holds
// with an activation whose slope is 0 wherever it changes a value.
bool check_inputs_kept(const arithmetic_filter& filter, const backward_operands& o) {
  constexpr VELTActivationFunction clamps[] = {VELTActivationFunctionIdentity,   VELTActivationFunctionReLU,
                                               VELTActivationFunctionReLU6,      VELTActivationFunctionClamp,
                                               VELTActivationFunctionHardShrink, VELTActivationFunctionThresholdedReLU};
  const bool output_serves_as_input =
      (filter.function->code == VELTArithmeticMin || filter.function->code == VELTArithmeticMax) &&
      std::ranges::count(clamps, filter.activation.function) != 0;
  for (size_t i = output_serves_as_input ? 1 : 0; i < o.input_count; ++i)
    if (filter.read_input_mask() >> i & 1 && o.in[i].data == o.out.data)
      return log_error("VELT Arithmetic Filter: the gradient needs in[%zu], which the output has replaced", i);
  return true;
}

// If a sum has too many terms, returns the outermost dimension along which it is formed. Otherwise returns nullopt.
// Within a run, there are sixteen partial sums.
std::optional<size_t> find_long_sum(const backward_plan& plan, const nest_operands& operands) {
  const view& out_delta = *operands[0].tensor;
  for (size_t i = first_delta; i < first_input; ++i) {
    const view* const gradient = operands[i].tensor;
    if (!gradient) continue;
    const size_t terms = element_count(out_delta) / element_count(*gradient), run_length = plan.nest.run_length;
    if ((plan.broadcast[i] ? terms / run_length + run_length / 16 : terms) <= max_terms) continue;
    size_t axis = out_delta.rank - 1;
    while (gradient->size[axis] == out_delta.size[axis]) --axis;
    return axis;
  }
  return std::nullopt;
}

// Computes the gradients for whole operands, or for parts of them.
class gradient_computation {
 public:
  gradient_computation(const arithmetic_filter& filter, const arithmetic_backward_kernel& kernel,
                       const backward_operands& o, const gradient_buffers& buffers)
      : filter_(filter), kernel_(kernel), o_(o), buffers_(buffers) {}

  void compute(const nest_operands& operands) const {
    const backward_plan plan =
        plan_backward(operands, o_.input_count, filter_.function->is_transcendental, filter_.thread_count());
    if (buffers_.has_long_sums)
      if (const std::optional<size_t> axis = find_long_sum(plan, operands)) return compute_halves(operands, *axis);
    gradient gradients[3];
    for (size_t i = 0; i < o_.input_count; ++i)
      gradients[i] = {nullptr, buffers_.mode[i], plan.broadcast[first_delta + i],
                      buffers_.values[i].data_type != o_.in_delta[i].data_type};
    run_backward(kernel_, plan, operands, gradients, o_.input_count, filter_.thread_count());
    buffers_.flush_sums();
  }

 private:
  // Splits the operands into halves until no sum has too many terms. Not inlined, because short calls take 20 % longer
  // with these views on their stack.
  [[gnu::noinline]] void compute_halves(const nest_operands& operands, size_t axis) const {
    const size_t size = operands[0].tensor->size[axis];
    for (const range half : {range{0, size / 2}, range{size / 2, size}}) {
      nest_operands half_operands = operands;
      view tensors[operand_count];
      for (size_t i = 0; i < operand_count; ++i) {
        if (!half_operands[i].tensor) continue;
        tensors[i] = *std::exchange(half_operands[i].tensor, &tensors[i]);
        if (tensors[i].size[axis] == size)
          advance(tensors[i], narrow(tensors[i], axis, half.begin, half.end - half.begin));
      }
      compute(half_operands);
    }
  }

  const arithmetic_filter& filter_;
  const arithmetic_backward_kernel& kernel_;
  const backward_operands& o_;
  const gradient_buffers& buffers_;
};

void compute_gradients(const arithmetic_filter& filter, const backward_operands& o,
                       const arithmetic_backward_kernel& kernel, bool from_output, gradient_buffers& buffers) {
  const size_t input_count = o.input_count;
  const unsigned read_mask = input_count == 3 ? 7 : filter.read_input_mask();
  nest_operands operands;
  operands[0] = {&o.out_delta, true};
  for (size_t i = 0; i < input_count; ++i) {
    const view& forward = from_output ? o.out : o.in[i];
    const bool is_read = read_mask >> i & 1, has_gradient = buffers.values[i].data;
    if (has_gradient) operands[first_delta + i] = {&buffers.values[i], true};
    // Inputs that aren't read may be smaller than the runs. They only matter if they have a gradient.
    if (forward.data && (is_read || has_gradient)) operands[first_input + i] = {&forward, is_read};
  }
  buffers.begin(o);
  gradient_computation(filter, kernel, o, buffers).compute(operands);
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
  if (filter.input_count() == 1 && filter.operands[0].type == VELTConstant)
    return refuse_when_dumping<0>("VELT Arithmetic Filter: input type is VELTConstant, no gradient to compute");
  const bool is_select = filter.function->code == VELTArithmeticSelect;
  if (is_select && deltas.in[0])
    return refuse_with_errno("VELT Arithmetic Filter: in_delta[0] must be NULL for VELTArithmeticSelect");

  VELTDescriptorType types[4];
  std::ranges::transform(filter.operands, types, &arithmetic_operand::type);
  backward_operands o{};
  o.batch_size = call.batch_size;
  o.input_count = filter.input_count();
  o.first_gradient = is_select ? 1 : 0;
  o.types = types;
  o.data_type = filter.output().descriptor.data_type;
  o.out_delta_stride = deltas.out_stride;
  if (!make_views(filter, call, deltas, o)) return -1;

  // With an activation, the gradient of the function's result is computed first.
  const void* const activation_delta = o.out_delta.data;
  std::optional<call_memory> function_delta;
  if (has_activation) {
    function_delta.emplace(filter.parameters, spanned_elements(o.out_delta), element_bytes(o.out_delta.data_type));
    if (!function_delta->data) return refuse(out_of_memory);
    o.out_delta.data = function_delta->data;
  }
  const bool from_output = !has_activation && call.out && filter.function->can_use_output;
  if (!check_gradients(o, deltas.in) || !check_backward_aliasing(o)) return -1;
  const arithmetic_backward_kernel* const kernel = find_kernel(filter, from_output);
  if (!kernel || !may_run_in_place(o, *filter.function, from_output)) return -1;
  if (!from_output && !check_inputs_kept(filter, o)) return -1;
  if (std::ranges::none_of(o.in_delta, [](const view& v) { return v.data != nullptr; })) return 0;
  gradient_buffers buffers;
  if (!buffers.allocate(o, filter.parameters)) return refuse_with_errno(out_of_memory);
  if (has_activation && apply_fused_activation_backward(filter.activation, filter.output().descriptor.layout, o.out,
                                                        activation_delta, o.out_delta.data, filter.parameters) != 0)
    return refuse("VELT Arithmetic Filter Backward: failed to apply activation backward");
  compute_gradients(filter, o, *kernel, from_output, buffers);
  return 0;
}

}  // namespace velt
