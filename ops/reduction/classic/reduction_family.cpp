// Computes the gradients of reduction layers. Also connects these layers to the C interface, which calls the functions
// in the table `reduction_family`.
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/work_split.h"
#include "kernels/reduction/gradient.h"
#include "ops/arithmetic/classic/summed_gradient.h"
#include "ops/reduction/classic/reduction_filter.h"

#include <algorithm>
#include <optional>

namespace velt {
namespace {

using gradient_operands = reduction_gradient;

const reduction_filter& as_reduction(const filter_record& f) { return static_cast<const reduction_filter&>(f); }

struct tensor_names { const char *delta, *layer; };

// Converts the descriptor of a gradient to a view. Returns 0 on success. If the gradient doesn't have the shape of the
// tensor that it belongs to, logs an error and returns its code.
int load_delta(const VELTNDArrayDescriptor& delta, const view& layer_tensor, const tensor_names& names,
               view& delta_view) {
  if (const int status = ndarray_to_canonical(delta, delta_view); status != 0) return status;
  constexpr const char* format = "VELT Reduction Backward: %s must have the same %s as %s";
  if (delta_view.rank != layer_tensor.rank)
    return report_failure(format, names.delta, "number of dimensions", names.layer);
  return std::equal(layer_tensor.size, layer_tensor.size + layer_tensor.rank, delta_view.size)
             ? 0
             : report_failure(format, names.delta, "shape", names.layer);
}

// Returns 0 if the caller has passed all tensors that are needed to compute the gradient of a reduction. Otherwise logs
// an error and returns its code.
int check_required_tensors(VELTReductionFunction function, const filter_call& call, bool has_weights_delta) {
  const reduction_function& function_info = *find_reduction_function(function);
  if (function_info.derivative == reduction_derivative::none)
    return report_failure("Backward usage is not supported for reduction type %u", function);
  if (function == VELTReductionSum)
    return call.in || !has_weights_delta
               ? 0
               : report_failure<-3>(
                     "VELT Reduction Backward: Calculation of weights_delta requires input to be supplied");
  constexpr const char* format =
      "VELT Reduction Backward: Reduce function %u requires %s to be supplied for backward computation";
  if (!call.in) return report_failure<-2>(format, function, "input");
  return call.out || !reads_result(function_info.derivative) ? 0 : report_failure<-2>(format, function, "output");
}

float* to_float_ptr(const void* data) { return static_cast<float*>(const_cast<void*>(data)); }

int apply_backward(const filter_record& record, const filter_call& call, const filter_gradients& gradients) {
  const reduction_filter& filter = as_reduction(record);
  return gradients.bias_delta ? report_failure("VELT Reduction filter has no bias: bias_delta must be NULL.")
                              : reduction_filter_apply_backward_batch(filter, call, gradients);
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
  view in_delta, out_delta, weights_delta;
  if (gradients.in_delta)
    if (const int status = load_delta(*gradients.in_delta, args.input, {"input_delta", "i_desc"}, in_delta))
      return status;
  if (!gradients.out_delta) return report_failure("VELT Reduction Backward: output_delta must not be NULL");
  if (const int status = load_delta(*gradients.out_delta, args.output, {"output_delta", "o_desc"}, out_delta))
    return status;
  if (gradients.weights_delta)
    if (const int status =
            load_delta(*gradients.weights_delta, args.weights, {"weights_delta", "w_desc"}, weights_delta))
      return status;
  if (!in_delta.data && !weights_delta.data) return 0;
  const auto is_fp32 = [](const view& tensor) { return !tensor.data || tensor.data_type == VELTDataTypeFloat32; };
  if (args.input.data_type != VELTDataTypeFloat32 || args.output.data_type != VELTDataTypeFloat32 ||
      !is_fp32(in_delta) || !is_fp32(out_delta) || !is_fp32(weights_delta))
    return report_failure("VELT Reduction: Unsupported data type combination for %u\n", args.function);
  if (const int status = check_required_tensors(args.function, call, weights_delta.data)) return status;

  // The gradient of the weights is a sum over the batch. If the batch is large, it is accumulated in double precision.
  std::optional<summed_gradient> precise_weights_delta;
  if (weights_delta.data && call.batch_size > max_fp32_terms && element_count(weights_delta) != 0) {
    precise_weights_delta.emplace(weights_delta, filter.parameters, true);
    if (!precise_weights_delta->sums().data)
      return report_failure("VELT Reduction Backward: failed to allocate memory");
    precise_weights_delta->initialize_sums(is_accumulated_gradient(gradients.weights_delta));
    weights_delta = precise_weights_delta->sums();
  } else if (weights_delta.data && !is_accumulated_gradient(gradients.weights_delta)) {
    canonical_zero_fill(weights_delta, weights_delta.data);
  }
  reduction_gradient gradient{args.function, args.epsilon, args.reduced_axes, call.batch_size,
                              is_accumulated_gradient(gradients.in_delta), {}, args.threads};
  gradient.tensors[gradient_operands::input] = {args.input, to_float_ptr(call.in), call.in_stride};
  gradient.tensors[gradient_operands::weights] = {args.weights, to_float_ptr(args.weights.data), 0};
  gradient.tensors[gradient_operands::output] = {args.output, to_float_ptr(call.out), call.out_stride};
  gradient.tensors[gradient_operands::output_delta] = {out_delta, to_float_ptr(out_delta.data),
                                                       gradients.out_delta_stride};
  gradient.tensors[gradient_operands::input_delta] = {in_delta, to_float_ptr(in_delta.data), gradients.in_delta_stride};
  gradient.tensors[gradient_operands::weights_delta] = {weights_delta, to_float_ptr(weights_delta.data), 0};
  for_each_subrange({0, call.batch_size}, precise_weights_delta ? 1024 : call.batch_size, [&](range items) {
    gradient.batch_count = items.end - items.begin;
    compute_reduction_gradient(gradient);
    if (precise_weights_delta) precise_weights_delta->flush_sums();
    for (gradient_operand& operand : gradient.tensors)
      if (operand.data) operand.data += gradient.batch_count * operand.batch_stride;
  });
  if (precise_weights_delta) precise_weights_delta->write_gradient();
  return 0;
}

const filter_functions reduction_family = {
    .apply = [](const filter_record& f,
                const filter_call& call) { return reduction_filter_apply_batch(as_reduction(f), call); },
    .backward = apply_backward,
    .destroy = [](filter_record* f) { reduction_filter_destroy(static_cast<reduction_filter*>(f)); },
    .log_call = dump_call};

}  // namespace velt
