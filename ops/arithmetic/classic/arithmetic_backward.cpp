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

// The tensors for computing the gradients of an arithmetic function. The view of a missing tensor has no data.
struct backward_operands {
  size_t batch_size;
  size_t input_count;
  // Index of the first input that can have a gradient; 1 for a selection, whose first input is the condition.
  size_t first_differentiable_input;
  VELTDescriptorType descriptor_types[4];  // types of the inputs, followed by the type of the output
  VELTDataType data_type;           // data type of all gradients
  view in[3], in_delta[3], out, out_delta;
  const VELTNDArrayDescriptor* gradient_descriptors[3];  // descriptors of the inputs' gradients, or null
  size_t in_delta_stride[3], out_delta_stride;

  bool has_gradient(size_t i) const { return in_delta[i].data != nullptr; }
  bool is_in_place(size_t i) const { return in_delta[i].data == out_delta.data; }
  bool have_common_gradient_buffer(size_t i, size_t j) const {
    return has_gradient(i) && in_delta[i].data == in_delta[j].data;
  }
  // Whether input i was broadcast, so that each element of its gradient is a sum.
  bool is_broadcast_input(size_t i) const {
    for (size_t k = 0; k < out_delta.rank; ++k)
      if (out_delta.size[k] > 1 && broadcast_stride(in_delta[i], out_delta, k) == 0) return true;
    return false;
  }
  // Whether the gradients of inputs i and j are added up in a common buffer. This is the case if the caller passes the
  // same buffer for both, and either both inputs are the same tensor, or the elements of the gradient are sums anyway.
  // All other gradients with a common buffer overwrite each other, unless they accumulate.
  bool have_common_gradient_sum(size_t i, size_t j) const {
    return have_common_gradient_buffer(i, j) && (in[i].data == in[j].data || is_broadcast_input(i));
  }
};

// --- Checks --------------------------------------------------------------------------------------------------

// Whether the inputs of the forward call are needed to compute the gradients.
bool needs_forward_inputs(const arithmetic_filter& filter, bool has_output) {
  const arithmetic_function& function = *filter.function;
  const bool reads_no_input = std::ranges::all_of(function.gradient_inputs, [](uint8_t mask) { return mask == 0; });
  if (reads_no_input && function.has_gradient) return false;
  const bool has_activation = filter.activation.function != 0;
  const bool can_use_output = function.gradient_can_use_output && has_output && !has_activation;
  return !can_use_output;
}

// Checks that the call has the gradient of the output, and all forward inputs that the gradients depend on. If there
// are several batch items, tensors need a stride, except for inputs that the whole batch shares (other types than
// VELTSample). Logs an error and returns false if something is missing.
bool check_backward_call(const arithmetic_filter& filter, const arithmetic_call& call,
                         const arithmetic_deltas& deltas) {
  const bool has_batch = call.batch_size != 1;
  if (!deltas.out || !deltas.out->data || (has_batch && deltas.out_stride == 0))
    return log_error("VELT Arithmetic Filter: out delta is not valid");
  if (!deltas.in || !deltas.in_stride) return log_error("VELT Arithmetic Filter: in_delta is not valid");
  if (call.input_count != filter.input_count())
    return log_error("VELT Arithmetic Filter: wrong number_of_inputs, number_of_inputs=%zu, expecting %zu",
                    call.input_count, filter.input_count());
  if (!needs_forward_inputs(filter, call.out)) return true;
  if (!call.in) return log_error("VELT Arithmetic Filter: in is NULL, but it is required for backward compute");
  for (size_t i = 0; i < call.input_count; ++i) {
    const bool needs_stride = has_batch && filter.operands[i].type == VELTSample;
    const bool has_stride = call.in_stride && call.in_stride[i] != 0;
    if (!call.in[i] || (needs_stride && !has_stride))
      return log_error("VELT Arithmetic Filter: in[%zu] is not valid", i);
  }
  return true;
}

// Checks whether the layer supports gradients, and whether the call has the tensors that this layer needs for them.
bool check_gradient_support(const arithmetic_filter& filter, const arithmetic_call& call,
                            const arithmetic_deltas& deltas) {
  const bool has_activation = filter.activation.function != 0;
  constexpr bool needs_alpha_delta = false;
  if (has_activation && !call.out)
    return report_failure<false>("VELT Arithmetic Filter: cannot compute activation backward, output is NULL");
  if (has_activation && activation_backward_needs_input(filter.activation, needs_alpha_delta))
    return report_failure<false>(
        "VELT Arithmetic Filter: Fusion of arithmetic with activation is unsupported for given activation function");
  if (filter.function->code == VELTArithmeticSelect && deltas.in[0])
    return log_error("VELT Arithmetic Filter: in_delta[0] must be NULL for VELTArithmeticSelect");
  return true;
}

// Sets the views of all tensors that the caller has passed. Returns false after logging an error.
bool make_backward_views(const arithmetic_filter& filter, const arithmetic_call& call, const arithmetic_deltas& deltas,
                         backward_operands& args) {
  const arithmetic_operand& output = filter.output();
  const size_t rank = clamped_layout_rank(output.descriptor.layout);
  const auto make_view = [&](const VELTNDArrayDescriptor& descriptor, VELTDescriptorType type, size_t stride,
                             const void* data, view& operand_view) {
    if (!make_arithmetic_view(descriptor, type, rank, call.batch_size, stride, operand_view)) return false;
    operand_view.data = const_cast<void*>(data);
    return true;
  };
  for (size_t i = 0; i < args.input_count; ++i) {
    const arithmetic_operand& input = filter.operands[i];
    if (call.in && call.in[i]) {
      const size_t stride = call.in_stride ? call.in_stride[i] : 0;
      if (!make_view(input.descriptor, input.type, stride, call.in[i], args.in[i])) return false;
    }
    args.in_delta_stride[i] = deltas.in_stride[i];
    const VELTNDArrayDescriptor* const gradient = deltas.in[i];
    if (!gradient || !gradient->data) continue;
    args.gradient_descriptors[i] = gradient;
    if (!make_view(*gradient, input.type, deltas.in_stride[i], gradient->data, args.in_delta[i])) return false;
  }
  if (call.out && !make_view(output.descriptor, output.type, call.out_stride, call.out, args.out)) return false;
  return make_view(*deltas.out, output.type, deltas.out_stride, deltas.out->data, args.out_delta);
}

bool load_operands(const arithmetic_filter& filter, const arithmetic_call& call, const arithmetic_deltas& deltas,
                   backward_operands& args) {
  args.batch_size = call.batch_size;
  args.input_count = filter.input_count();
  args.first_differentiable_input = filter.function->code == VELTArithmeticSelect ? 1 : 0;
  std::ranges::transform(filter.operands, args.descriptor_types, &arithmetic_operand::type);
  args.data_type = filter.output().descriptor.data_type;
  args.out_delta_stride = deltas.out_stride;
  return make_backward_views(filter, call, deltas, args);
}

// Searches for two different indices of a tensor that have the same offset. The difference of the indices is chosen for
// one dimension after the other, beginning with the largest stride. `remaining_dimensions` dimensions are left, and the
// difference in the others leads to offsets that are `offset_difference` apart. For example, if two dimensions of size
// 3 have the strides 1 and 2, the indices (2, 0) and (0, 1) have the same offset. Strides must be ascending and not
// negative.
bool has_overlapping_elements(const view& tensor, size_t remaining_dimensions, ptrdiff_t offset_difference,
                              bool has_different_index) {
  if (remaining_dimensions == 0) return has_different_index && offset_difference == 0;
  const size_t dimension = remaining_dimensions - 1;
  const ptrdiff_t stride = tensor.stride[dimension];
  const ptrdiff_t max_difference = static_cast<ptrdiff_t>(tensor.size[dimension]) - 1;
  if (max_difference == 0) return has_overlapping_elements(tensor, dimension, offset_difference, has_different_index);
  if (stride == 0) return true;

  // The dimensions with smaller strides can compensate an offset of up to `max_offset`. So only those differences are
  // tried for which |offset_difference + difference * stride| <= max_offset. The divisions round toward 0, which may
  // add a difference to this range, but never removes one.
  ptrdiff_t max_offset = 0;
  for (size_t k = 0; k < dimension; ++k) max_offset += static_cast<ptrdiff_t>(tensor.size[k] - 1) * tensor.stride[k];
  const ptrdiff_t first = std::max(-max_difference, (-max_offset - offset_difference) / stride);
  const ptrdiff_t last = std::min(max_difference, (max_offset - offset_difference) / stride);
  for (ptrdiff_t difference = first; difference <= last; ++difference)
    if (has_overlapping_elements(tensor, dimension, offset_difference + difference * stride,
                                 has_different_index || difference != 0))
      return true;
  return false;
}

// Whether all elements of a tensor have different offsets. If two elements shared their memory, it would only receive
// the last part of their sums.
bool have_distinct_offsets(view tensor) {
  // Sorts the dimensions by ascending stride.
  for (size_t n = tensor.rank; n > 1; --n) {
    const ptrdiff_t* const max_stride = std::max_element(tensor.stride, tensor.stride + n);
    tensor = transposed(tensor, static_cast<size_t>(max_stride - tensor.stride), n - 1);
  }
  constexpr ptrdiff_t no_offset_difference = 0;
  constexpr bool has_different_index = false;
  return !has_overlapping_elements(tensor, tensor.rank, no_offset_difference, has_different_index);
}

// Checks the gradient of input i. It must have the descriptor of the input. A constant must have no gradient.
bool check_gradient_tensor(const backward_operands& args, const VELTNDArrayDescriptor* descriptor, size_t i) {
  // Messages number the inputs from the first one that can have a gradient.
  const size_t reported_index = i - args.first_differentiable_input;
  if (args.descriptor_types[i] == VELTConstant) {
    if (!args.has_gradient(i)) return true;
    return log_error(
        "VELT Arithmetic Filter: input%zu delta data pointer is not NULL. cannot compute gradient for VELTConstant",
        reported_index);
  }
  if (!descriptor)
    return log_error("VELT Arithmetic Filter: in_delta%zu is NULL but in%zu type is not VELTConstant", reported_index,
                     reported_index);
  if (!descriptor->data)
    return log_error("VELT Arithmetic Filter: in_delta%zu->data is NULL but in%zu type is not VELTConstant",
                     reported_index, reported_index);
  const bool has_batch_items = args.batch_size > 1 && args.descriptor_types[i] == VELTSample;
  if (has_batch_items && args.in_delta_stride[i] == 0)
    return log_error("VELT Arithmetic Filter: in%zu type is VELTSample but in_delta_stride[%zu] is 0", reported_index,
                     reported_index);
  const bool matches_input = !args.in[i].data || views_equal(args.in[i], args.in_delta[i]);
  if (args.in_delta[i].data_type != args.data_type || !matches_input)
    return log_error(
        "VELT Arithmetic Filter: arithmetic input_delta and input descriptors must have the same sizes, "
        "strides and data types");
  if (!have_distinct_offsets(args.in_delta[i]))
    return log_error("VELT Arithmetic Filter: elements of in_delta%zu share their memory", reported_index);
  return true;
}

// `descriptors` are those of the inputs' gradients, as the caller passed them.
bool check_gradient_tensors(const backward_operands& args, const VELTNDArrayDescriptor* const* descriptors) {
  for (size_t i = args.first_differentiable_input; i < args.input_count; ++i)
    if (!check_gradient_tensor(args, descriptors[i], i)) return false;
  const bool matches_output = !args.out.data || views_equal(args.out, args.out_delta);
  if (args.out_delta.data_type != args.data_type || !matches_output)
    return log_error(
        "VELT Arithmetic Filter: arithmetic output_delta and output descriptors must have the same sizes, strides "
        "and data types");
  return true;
}

// Returns in which respect the gradients of inputs i and j differ, as a text for a message. Returns null if they don't.
const char* describe_gradient_difference(const backward_operands& args, size_t i, size_t j) {
  if (!views_equal(args.in_delta[i], args.in_delta[j])) return "descriptors are different";
  if (args.descriptor_types[i] != args.descriptor_types[j]) return "different data types";
  if (args.in_delta_stride[i] != args.in_delta_stride[j]) return "different in_delta_stride";
  return nullptr;
}

// Compares input i with the inputs after it. Gradients with the same buffer must not differ otherwise, and inputs with
// the same buffer must have the same gradient.
bool check_shared_gradients(const backward_operands& args, size_t i) {
  for (size_t j = i + 1; j < args.input_count; ++j) {
    if (!args.have_common_gradient_buffer(i, j)) continue;
    const char* const difference = describe_gradient_difference(args, i, j);
    if (difference)
      return log_error("VELT Arithmetic Filter: input%zu delta and input%zu delta has the same data pointer, but %s",
                       i - args.first_differentiable_input, j - args.first_differentiable_input, difference);
  }
  for (size_t j = i + 1; j < args.input_count; ++j) {
    const bool are_same_input = args.in[i].data && args.in[i].data == args.in[j].data;
    const bool have_gradients = args.has_gradient(i) && args.has_gradient(j);
    if (are_same_input && have_gradients && !args.have_common_gradient_buffer(i, j))
      return log_error(
          "VELT Arithmetic Filter: forward input pointer points to the same array but input gradient pointers "
          "point to different arrays");
  }
  return true;
}

// Checks the gradient of input i if it overwrites the output's gradient.
bool check_gradient_in_place(const backward_operands& args, size_t i) {
  if (!args.is_in_place(i)) return true;
  const bool has_batch = args.batch_size > 1;
  if (!views_equal(args.in_delta[i], args.out_delta))
    return log_error(
        "VELT Arithmetic Filter: descriptors for out_delta that is being processed in-place and in1_delta must "
        "exactly match");
  if (has_batch && args.descriptor_types[i] != args.descriptor_types[args.input_count])
    return log_error(
        "VELT Arithmetic Filter: input1 delta is being processed in-place but input type and output type are "
        "different");
  if (has_batch && args.in_delta_stride[i] != args.out_delta_stride)
    return log_error(
        "VELT Arithmetic Filter: input1 delta and output delta has the same data pointer (inplace), but "
        "different in_delta_stride");
  if (is_accumulated_gradient(args.gradient_descriptors[i]))
    return log_error(
        "VELT Arithmetic Filter: input1 delta and output delta has the same data pointer (inplace), but "
        "in1_delta.flags indicates to accumulate result");
  return true;
}

// Checks tensors that share their memory or are broadcast. Gradients of several inputs may have the same buffer, and
// the gradient of an input may overwrite that of the output, if this doesn't contradict their layouts and flags. Each
// input must be broadcastable to the output. Logs an error and returns false otherwise. `descriptor_types` has the
// types of the inputs, followed by that of the output. An operand of the type VELTSample has one tensor for each batch
// item.
bool check_backward_aliasing(const backward_operands& args) {
  for (size_t i = args.first_differentiable_input; i < args.input_count; ++i)
    if (!check_shared_gradients(args, i) || !check_gradient_in_place(args, i)) return false;

  const bool output_lacks_batch = args.batch_size > 1 && args.descriptor_types[args.input_count] != VELTSample;
  for (size_t i = args.first_differentiable_input; i < args.input_count; ++i)
    if (args.descriptor_types[i] == VELTSample && output_lacks_batch)
      return log_error(
          "VELT Arithmetic Filter: output dimension smaller than input is not supported. batch size>1, an input "
          "type is VELTSample but out_type is not VELTSample");

  for (size_t i = 0; i < args.input_count; ++i) {
    if (args.in[i].data && !check_view_broadcast(args.in[i], args.out_delta)) return false;
    if (args.has_gradient(i) && !check_view_broadcast(args.in_delta[i], args.out_delta)) return false;
  }
  return true;
}

// Whether the gradient of input i may be written to the memory of the output's gradient.
bool can_compute_in_place(const backward_operands& args, const arithmetic_function& function, size_t i,
                          bool uses_forward_output) {
  const auto depends_on_input = [&](size_t j) { return (function.gradient_inputs[i] >> j & 1) != 0; };
  if (depends_on_input(i) && !uses_forward_output) return false;
  // If the memory receives the sum of two gradients, both must be computed in one step. Kernels only do this if a
  // tensor is added to itself.
  for (size_t j = args.first_differentiable_input; j < args.input_count; ++j) {
    if (j == i || !args.have_common_gradient_sum(i, j)) continue;
    if (args.input_count != 2 || depends_on_input(j)) return false;
  }
  return true;
}

bool check_in_place_gradients(const backward_operands& args, const arithmetic_function& function,
                              bool uses_forward_output) {
  for (size_t i = args.first_differentiable_input; i < args.input_count; ++i)
    if (args.is_in_place(i) && !can_compute_in_place(args, function, i, uses_forward_output))
      return log_error(
          "VELT Arithmetic Filter: backward compute for chosen arithmetic function does not allow inplace "
          "gradient. out delta data must not be the same as input delta data");
  return true;
}

// --- Gradients that are sums -----------------------------------------------------------------------------------------

// Maximum number of terms in an fp32 sum, whose error is then 0.05 % at most. Longer sums are split, and the parts are
// computed one after the other.
constexpr size_t max_terms_per_sum = 4 * max_fp32_terms;

// The buffers in which the gradients of the inputs are computed, and how kernels write to each of them. A gradient
// isn't computed if its view has no data.
struct gradient_buffers {
  view gradient_views[3];
  gradient_mode write_modes[3] = {};
  std::optional<summed_gradient> gradient_sums[3];
  bool has_long_sums = false;

  // Chooses the tensor in which each gradient is computed, and stores it in `gradient_views`. Usually, this is the
  // caller's tensor. If the elements of a gradient are sums, as those of a broadcast input, it may be an fp32 buffer,
  // which is allocated here. If the caller passes one tensor for the gradients of two inputs, and they are added up
  // there, both use that of the first of these inputs. Returns false if memory is exhausted. Doesn't write to the
  // caller's gradients yet.
  bool allocate(const backward_operands& args, const filter_parameters& parameters) {
    for (size_t i = args.first_differentiable_input; i < args.input_count; ++i) {
      if (!args.has_gradient(i)) continue;
      const size_t first_sharing_input = find_first_sharing_input(args, i);
      if (first_sharing_input != i) {
        gradient_views[i] = gradient_views[first_sharing_input];
        continue;
      }
      gradient_views[i] = args.in_delta[i];
      const bool needs_sums = has_summed_gradient(args, i) && !args.is_in_place(i);
      if (needs_sums && !allocate_sums(args, parameters, i)) return false;
    }
    return true;
  }

  void initialize_gradients(const backward_operands& args) {
    for (size_t i = args.first_differentiable_input; i < args.input_count; ++i)
      if (args.has_gradient(i)) write_modes[i] = initialize_gradient(args, i);
  }

  void flush_sums() const {
    for (const auto& gradient : gradient_sums)
      if (gradient) gradient->flush_sums();
  }
  void write_gradients() const {
    for (const auto& gradient : gradient_sums)
      if (gradient) gradient->write_gradient();
  }

 private:
  bool allocate_sums(const backward_operands& args, const filter_parameters& parameters, size_t i) {
    const view& in_delta = args.in_delta[i];
    const bool has_many_terms = element_count(args.out_delta) > max_terms_per_sum * element_count(in_delta);
    const bool can_sum_in_place = in_delta.data_type == VELTDataTypeFloat32 && !has_many_terms;
    if (can_sum_in_place) return true;
    gradient_sums[i].emplace(in_delta, parameters, has_many_terms);
    gradient_views[i] = gradient_sums[i]->sums();
    has_long_sums |= has_many_terms;
    return gradient_views[i].data != nullptr;
  }

  // Sets the buffer to the value to which kernels add the gradient of input i. Returns how they must write it. The
  // modes `store` and `add_to_zero` both overwrite the old content, but differ in the rounding.
  gradient_mode initialize_gradient(const backward_operands& args, size_t i) {
    // An in-place gradient replaces the output's gradient. `check_gradient_in_place` has excluded accumulation.
    if (args.is_in_place(i)) return gradient_mode::store;
    const bool is_added_to_other_gradient = find_first_sharing_input(args, i) != i;
    if (is_added_to_other_gradient) return gradient_mode::add;

    const bool accumulate = is_accumulated_gradient(args.gradient_descriptors[i]);
    if (gradient_sums[i]) {                      // the sums have an fp32 buffer of their own
      gradient_sums[i]->initialize_sums(accumulate);
      return gradient_mode::add;
    }
    if (accumulate) return gradient_mode::add;
    if (args.is_broadcast_input(i)) {
      canonical_zero_fill(gradient_views[i], gradient_views[i].data);
      return gradient_mode::add;
    }
    // Functions with one input always round the gradient as if it was added to 0.
    const bool is_rounded_as_sum = args.input_count == 1 || has_summed_gradient(args, i);
    return is_rounded_as_sum ? gradient_mode::add_to_zero : gradient_mode::store;
  }

  // Returns the first input whose gradient is added up in the same buffer as that of input i. This can be i itself.
  static size_t find_first_sharing_input(const backward_operands& args, size_t i) {
    size_t first_sharing_input = args.first_differentiable_input;
    while (first_sharing_input != i && !args.have_common_gradient_sum(first_sharing_input, i)) ++first_sharing_input;
    return first_sharing_input;
  }
  // Whether each element of the gradient of input i is a sum.
  static bool has_summed_gradient(const backward_operands& args, size_t i) {
    for (size_t j = args.first_differentiable_input; j < args.input_count; ++j)
      if (j != i && args.have_common_gradient_sum(i, j)) return true;
    return args.is_broadcast_input(i);
  }
};

const arithmetic_backward_kernel* find_backward_kernel(const arithmetic_filter& filter, bool uses_forward_output) {
  const VELTDataType type = filter.output().descriptor.data_type;
  const VELTArithmeticFunctionCode code = filter.function->code;
  switch (filter.input_count()) {
    case 1: return get_unary_arithmetic_backward_kernel(type, code, uses_forward_output);
    case 2: return get_binary_arithmetic_backward_kernel(type, code);
    default: return get_ternary_arithmetic_backward_kernel(type, code);
  }
}

// Checks that the output of the forward call hasn't overwritten an input that the gradients depend on. For a minimum or
// maximum, the output can replace the first input: if both inputs are equal, the gradient belongs to the second input.
// This is also true if an activation follows whose slope is 0 wherever it changes a value.
bool check_inputs_not_overwritten(const arithmetic_filter& filter, const backward_operands& args) {
  constexpr VELTActivationFunction clamping_functions[] = {
      VELTActivationFunctionIdentity, VELTActivationFunctionReLU, VELTActivationFunctionReLU6,
      VELTActivationFunctionClamp, VELTActivationFunctionHardShrink, VELTActivationFunctionThresholdedReLU};
  const VELTArithmeticFunctionCode code = filter.function->code;
  const bool output_can_replace_first_input = (code == VELTArithmeticMin || code == VELTArithmeticMax) &&
                                              std::ranges::count(clamping_functions, filter.activation.function) != 0;
  const unsigned needed_inputs = filter.get_gradient_input_mask();
  for (size_t i = output_can_replace_first_input ? 1 : 0; i < args.input_count; ++i) {
    const bool is_needed = (needed_inputs >> i & 1) != 0;
    if (is_needed && args.in[i].data == args.out.data)
      return log_error("VELT Arithmetic Filter: the gradient needs in[%zu], which the output has replaced", i);
  }
  return true;
}

// Returns how many terms are added one after the other for an element of a gradient.
size_t count_successive_terms(const backward_plan& plan, const nest_operands& operands, size_t gradient_operand) {
  const size_t terms_per_sum = element_count(*operands[0].tensor) / element_count(*operands[gradient_operand].tensor);
  const bool is_sum_of_runs = plan.broadcast[gradient_operand];
  if (!is_sum_of_runs) return terms_per_sum;
  // The sum of a run consists of 16 partial sums. The sums of all runs are then added up.
  const size_t run_length = plan.nest.run_length;
  return terms_per_sum / run_length + run_length / 16;
}

// Returns the outermost dimension along which a gradient is summed, if the sum has too many terms for fp32. Otherwise
// returns nullopt.
std::optional<size_t> find_axis_to_split(const backward_plan& plan, const nest_operands& operands) {
  const view& out_delta = *operands[0].tensor;
  for (size_t i = first_delta; i < first_input; ++i) {
    const view* const gradient = operands[i].tensor;
    if (!gradient || count_successive_terms(plan, operands, i) <= max_terms_per_sum) continue;
    size_t axis = out_delta.rank - 1;
    while (gradient->size[axis] == out_delta.size[axis]) --axis;
    return axis;
  }
  return std::nullopt;
}

// Computes the gradients of all inputs of an arithmetic function, for whole tensors or for parts of them.
class gradient_computation {
 public:
  gradient_computation(const arithmetic_filter& filter, const arithmetic_backward_kernel& kernel,
                       const backward_operands& args, const gradient_buffers& buffers)
      : filter_(filter), kernel_(kernel), args_(args), buffers_(buffers) {}

  // Computes the gradients of all inputs. If a sum has too many terms for fp32, computes the gradients for two halves
  // of the output, one after the other, which may be split again. Both halves add to the same fp32 sums, because the
  // write mode of such a sum is `add`. After each half, `flush_sums` moves these sums to totals in double precision.
  void compute_all_gradients(const nest_operands& operands) const {
    const backward_plan plan =
        plan_backward(operands, args_.input_count, filter_.function->is_transcendental, filter_.thread_count());
    if (buffers_.has_long_sums) {
      const std::optional<size_t> axis = find_axis_to_split(plan, operands);
      if (axis) return compute_gradients_of_halves(operands, *axis);
    }
    gradient gradients[3];
    for (size_t i = 0; i < args_.input_count; ++i)
      gradients[i] = {.data = nullptr,               // `run_backward` sets the address for each run
                      .mode = buffers_.write_modes[i],
                      .is_single_element = plan.broadcast[first_delta + i],
                      // Kernels write the type of the gradient, unless this flag is set. So only a buffer with another
                      // type needs it: the fp32 sums of a 16-bit gradient.
                      .is_fp32 = buffers_.gradient_views[i].data_type != args_.in_delta[i].data_type};
    run_backward(kernel_, plan, operands, gradients, args_.input_count, filter_.thread_count());
    buffers_.flush_sums();
  }

 private:
  // Computes the gradients for both halves of dimension `axis`, which splits long sums. Not inlined, because calls with
  // small tensors take 20 % longer with these views on their stack.
  [[gnu::noinline]] void compute_gradients_of_halves(const nest_operands& operands, size_t axis) const {
    const size_t axis_length = operands[0].tensor->size[axis];
    for (const range half : {range{0, axis_length / 2}, range{axis_length / 2, axis_length}}) {
      nest_operands half_operands = operands;
      view half_tensors[operand_count];
      for (size_t i = 0; i < operand_count; ++i) {
        if (!operands[i].tensor) continue;
        half_tensors[i] = *operands[i].tensor;
        half_operands[i].tensor = &half_tensors[i];
        const bool is_broadcast = half_tensors[i].size[axis] != axis_length;
        if (is_broadcast) continue;
        const ptrdiff_t offset = slice_axis(half_tensors[i], axis, half.begin, half.size());
        advance_data(half_tensors[i], offset);
      }
      compute_all_gradients(half_operands);
    }
  }

  const arithmetic_filter& filter_;
  const arithmetic_backward_kernel& kernel_;
  const backward_operands& args_;
  const gradient_buffers& buffers_;
};

// Computes the gradients of all inputs, in the tensors that `buffers` has for them. If `uses_forward_output` is set,
// the kernel reads the output of the forward call instead of the inputs.
//
// `operands` has the gradient of the output, then the gradients of the inputs, and then the inputs. A kernel call
// processes a run, a range of elements in which each operand that it reads or writes must be contiguous or broadcast.
// `limits_run_length` marks these operands.
void compute_gradients(const arithmetic_filter& filter, const backward_operands& args,
                       const arithmetic_backward_kernel& kernel, bool uses_forward_output, gradient_buffers& buffers) {
  constexpr unsigned all_inputs_mask = 7;
  const unsigned read_input_mask = args.input_count == 3 ? all_inputs_mask : filter.get_gradient_input_mask();
  nest_operands operands;
  operands[0] = {.tensor = &args.out_delta, .limits_run_length = true};
  for (size_t i = 0; i < args.input_count; ++i) {
    const bool has_gradient = buffers.gradient_views[i].data != nullptr;
    if (has_gradient) operands[first_delta + i] = {.tensor = &buffers.gradient_views[i], .limits_run_length = true};
    // An input is skipped if it isn't read and has no gradient, because its size may be smaller than a run.
    const view& forward_tensor = uses_forward_output ? args.out : args.in[i];
    const bool is_read = (read_input_mask >> i & 1) != 0;
    if (forward_tensor.data && (is_read || has_gradient))
      operands[first_input + i] = {.tensor = &forward_tensor, .limits_run_length = is_read};
  }
  buffers.initialize_gradients(args);
  gradient_computation(filter, kernel, args, buffers).compute_all_gradients(operands);
  buffers.write_gradients();
}

}  // namespace

int arithmetic_filter_apply_backward_batch(const arithmetic_filter& filter, const arithmetic_call& call,
                                           const arithmetic_deltas& deltas) {
  if (call.batch_size == 0)
    return report_failure_if_verbose<0>("VELT Arithmetic Filter Warning: Batch size is 0, nothing to do");
  if (!check_backward_call(filter, call, deltas)) return -1;
  if (!check_gradient_support(filter, call, deltas)) return -1;
  if (filter.input_count() == 1 && filter.operands[0].type == VELTConstant)
    return report_failure_if_verbose<0>("VELT Arithmetic Filter: input type is VELTConstant, no gradient to compute");
  backward_operands args{};
  if (!load_operands(filter, call, deltas, args)) return -1;

  // If the layer has an activation, first computes the gradient of the activation's input into a buffer. This is the
  // gradient of the arithmetic function's output. The checks below compare the addresses of the inputs' gradients with
  // that of this buffer. So with an activation, any gradient of an input may overwrite `deltas.out`.
  const bool has_activation = filter.activation.function != 0;
  const void* const activation_delta = args.out_delta.data;      // gradient of the activation's output
  std::optional<call_scratch> function_delta;
  if (has_activation) {
    function_delta.emplace(filter.parameters, spanned_elements(args.out_delta),
                           element_bytes(args.out_delta.data_type));
    if (!function_delta->data) return report_failure(out_of_memory);
    args.out_delta.data = function_delta->data;
  }

  const bool uses_forward_output = !has_activation && call.out && filter.function->gradient_can_use_output;
  if (!check_gradient_tensors(args, deltas.in) || !check_backward_aliasing(args)) return -1;
  const arithmetic_backward_kernel* const kernel = find_backward_kernel(filter, uses_forward_output);
  if (!kernel || !check_in_place_gradients(args, *filter.function, uses_forward_output)) return -1;
  if (!uses_forward_output && !check_inputs_not_overwritten(filter, args)) return -1;
  const bool has_any_gradient = args.has_gradient(0) || args.has_gradient(1) || args.has_gradient(2);
  if (!has_any_gradient) return 0;

  gradient_buffers buffers;
  if (!buffers.allocate(args, filter.parameters)) return report_failure_with_errno(out_of_memory);
  if (has_activation &&
      apply_fused_activation_backward(filter.activation, filter.output().descriptor.layout, args.out,
                                      activation_delta, args.out_delta.data, filter.parameters) != 0)
    return report_failure("VELT Arithmetic Filter Backward: failed to apply activation backward");
  compute_gradients(filter, args, *kernel, uses_forward_output, buffers);
  return 0;
}

}  // namespace velt
