// Computes the gradients of reduction layers. Also connects these layers to the C interface, which calls the functions
// in the table `reduction_family`.
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "kernels/reduction/gradient.h"
#include "ops/arithmetic/classic/summed_gradient.h"
#include "ops/reduction/classic/reduction_filter.h"

#include <algorithm>

namespace velt {
namespace {

const reduction_filter& as_reduction(const filter_record& f) { return static_cast<const reduction_filter&>(f); }

// The names of a gradient and of the tensor that it belongs to, for messages.
struct tensor_names { const char *delta, *layer; };

// Converts the descriptor of a gradient to a view. Returns 0 on success. If the gradient doesn't have the shape of the
// tensor that it belongs to, logs an error and returns its code.
int load_delta(const VELTNDArrayDescriptor& delta, const view& layer_tensor, const tensor_names& names,
               view& delta_view) {
  if (const int status = ndarray_to_canonical(delta, delta_view); status != 0) return status;
  constexpr const char* format = "VELT Reduction Backward: %s must have the same %s as %s";
  if (delta_view.rank != layer_tensor.rank)
    return report_failure(format, names.delta, "number of dimensions", names.layer);
  if (!std::equal(layer_tensor.size, layer_tensor.size + layer_tensor.rank, delta_view.size))
    return report_failure(format, names.delta, "shape", names.layer);
  return 0;
}

// The gradients of a call. Those that the caller doesn't request have no data.
struct delta_views { view input, output, weights; };

// Converts the descriptors of all gradients to views. Returns 0 on success. Otherwise logs an error and returns its
// code.
int load_deltas(const reduction& args, const filter_gradients& gradients, delta_views& deltas) {
  if (gradients.in_delta) {
    const tensor_names names{"input_delta", "i_desc"};
    if (const int status = load_delta(*gradients.in_delta, args.input, names, deltas.input)) return status;
  }
  if (!gradients.out_delta) return report_failure("VELT Reduction Backward: output_delta must not be NULL");
  const tensor_names output_names{"output_delta", "o_desc"};
  if (const int status = load_delta(*gradients.out_delta, args.output, output_names, deltas.output)) return status;
  if (gradients.weights_delta) {
    const tensor_names names{"weights_delta", "w_desc"};
    if (const int status = load_delta(*gradients.weights_delta, args.weights, names, deltas.weights)) return status;
  }
  return 0;
}

bool are_all_fp32(const reduction& args, const delta_views& deltas) {
  const auto is_fp32 = [](const view& tensor) { return tensor.data_type == VELTDataTypeFloat32; };
  const auto is_missing_or_fp32 = [&](const view& tensor) { return !tensor.data || is_fp32(tensor); };
  return is_fp32(args.input) && is_fp32(args.output) && is_missing_or_fp32(deltas.input) &&
         is_missing_or_fp32(deltas.output) && is_missing_or_fp32(deltas.weights);
}

// Returns 0 if the caller has passed all tensors that are needed to compute the gradient of a reduction. Otherwise logs
// an error and returns its code.
int check_required_tensors(VELTReductionFunction function, const filter_call& call, bool has_weights_delta) {
  const reduction_function& function_info = *find_reduction_function(function);
  if (function_info.derivative == reduction_derivative::none)
    return report_failure("Backward usage is not supported for reduction type %u", function);
  if (function == VELTReductionSum) {
    if (has_weights_delta && !call.in)
      return report_failure<-3>("VELT Reduction Backward: Calculation of weights_delta requires input to be supplied");
    return 0;
  }
  constexpr const char* format =
      "VELT Reduction Backward: Reduce function %u requires %s to be supplied for backward computation";
  if (!call.in) return report_failure<-2>(format, function, "input");
  if (!call.out && reads_result(function_info.derivative)) return report_failure<-2>(format, function, "output");
  return 0;
}

float* to_float_ptr(const void* data) { return static_cast<float*>(const_cast<void*>(data)); }

// Collects the tensors and settings for computing the gradients of a reduction. Each tensor has a stride from one batch
// item to the next. The whole batch shares the weights and their gradient, so their stride is 0.
reduction_gradient make_gradient_args(const reduction& args, const filter_call& call,
                                      const filter_gradients& gradients, const delta_views& deltas) {
  reduction_gradient result = {
      .function = args.function,
      .epsilon = args.epsilon,
      .reduced_axes = args.reduced_axes,
      .batch_count = call.batch_size,
      .accumulates_input_delta = is_accumulated_gradient(gradients.in_delta),
      .tensors = {},
      .threads = args.threads};
  const auto set_tensor = [&](reduction_gradient::operand operand, const view& shape, const void* data,
                              size_t batch_stride) {
    result.tensors[operand] = {.shape = shape, .data = to_float_ptr(data), .batch_stride = batch_stride};
  };
  constexpr size_t same_for_all_items = 0;              // batch stride
  set_tensor(reduction_gradient::input, args.input, call.in, call.in_stride);
  set_tensor(reduction_gradient::weights, args.weights, args.weights.data, same_for_all_items);
  set_tensor(reduction_gradient::output, args.output, call.out, call.out_stride);
  set_tensor(reduction_gradient::output_delta, deltas.output, deltas.output.data, gradients.out_delta_stride);
  set_tensor(reduction_gradient::input_delta, deltas.input, deltas.input.data, gradients.in_delta_stride);
  set_tensor(reduction_gradient::weights_delta, deltas.weights, deltas.weights.data, same_for_all_items);
  return result;
}

// Computes the gradients for a batch with more than `max_fp32_terms` items. The gradient of the weights is a sum over
// the batch, which would be imprecise in fp32. So 1024 items at a time are added to `partial_sums`, and `flush_sums`
// adds these to totals in double precision. Returns 0. If memory is exhausted, logs an error and returns -1.
int compute_gradients_of_large_batch(reduction_gradient gradient, const view& weights_delta, bool accumulates,
                                     const filter_parameters& parameters) {
  constexpr bool is_precise = true;
  constexpr size_t items_per_partial_sum = 1024;
  summed_gradient weights_sums(weights_delta, parameters, is_precise);
  const view& partial_sums = weights_sums.sums();
  if (!partial_sums.data) return report_failure("VELT Reduction Backward: failed to allocate memory");
  weights_sums.initialize_sums(accumulates);
  gradient.tensors[reduction_gradient::weights_delta] = {
      .shape = partial_sums, .data = to_float_ptr(partial_sums.data), .batch_stride = 0};

  const size_t batch_size = gradient.batch_count;
  for (size_t first_item = 0; first_item < batch_size; first_item += items_per_partial_sum) {
    gradient.batch_count = std::min(items_per_partial_sum, batch_size - first_item);
    compute_reduction_gradient(gradient);
    weights_sums.flush_sums();
    for (gradient_operand& operand : gradient.tensors)
      if (operand.data) operand.data += gradient.batch_count * operand.batch_stride;
  }
  weights_sums.write_gradient();
  return 0;
}

int apply_backward(const filter_record& record, const filter_call& call, const filter_gradients& gradients) {
  if (gradients.bias_delta) return report_failure("VELT Reduction filter has no bias: bias_delta must be NULL.");
  return reduction_filter_apply_backward_batch(as_reduction(record), call, gradients);
}

void dump_call(const filter_record& record, const filter_call&, const char* label) {
  const reduction& args = as_reduction(record).args;
  details_text details("%s%s%s-R %d ", describe_tensor("-I", args.input).c_str(),
                       describe_tensor("-O", args.output).c_str(), describe_tensor("-W", args.weights).c_str(),
                       static_cast<int>(args.function));
  if (args.function == VELTReductionSumLog) details.append("-eps %e ", static_cast<double>(args.epsilon));
  log_dump_line("VELT REDUCTION ", details.c_str(), label, &as_reduction(record).parameters);
}

}  // namespace

int reduction_filter_apply_backward_batch(const reduction_filter& filter, const filter_call& call,
                                          const filter_gradients& gradients) {
  const reduction& args = filter.args;
  delta_views deltas;
  if (const int status = load_deltas(args, gradients, deltas)) return status;
  const view& weights_delta = deltas.weights;
  if (!deltas.input.data && !weights_delta.data) return 0;
  if (!are_all_fp32(args, deltas))
    return report_failure("VELT Reduction: Unsupported data type combination for %u\n", args.function);
  if (const int status = check_required_tensors(args.function, call, weights_delta.data)) return status;

  const reduction_gradient gradient = make_gradient_args(args, call, gradients, deltas);
  const bool accumulates_weights_delta = is_accumulated_gradient(gradients.weights_delta);
  // The gradient of the weights is a sum over the batch. Long sums need more precision than fp32.
  if (weights_delta.data && call.batch_size > max_fp32_terms && element_count(weights_delta) != 0)
    return compute_gradients_of_large_batch(gradient, weights_delta, accumulates_weights_delta, filter.parameters);
  if (weights_delta.data && !accumulates_weights_delta) canonical_zero_fill(weights_delta, weights_delta.data);
  if (call.batch_size != 0) compute_reduction_gradient(gradient);
  return 0;
}

const filter_functions reduction_family = {
    .apply = [](const filter_record& f,
                const filter_call& call) { return reduction_filter_apply_batch(as_reduction(f), call); },
    .backward = apply_backward,
    .destroy = [](filter_record* f) { reduction_filter_destroy(static_cast<reduction_filter*>(f)); },
    .log_call = dump_call};

}  // namespace velt
