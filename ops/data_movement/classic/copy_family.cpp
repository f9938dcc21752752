/*
 * Connects the copysum filter to the generic filter interface through a table of callbacks. Each
 * callback casts the generic record to `copysum_filter` and passes on the arguments it needs; the
 * loops and the arithmetic are in the functions it calls.
 */
#include "foundation/filter_text.h"
#include "ops/data_movement/classic/copy_filter.h"

namespace velt {
namespace {

// The cast is unchecked, so `filter` must be the base of a `copysum_filter`.
const copysum_filter& as_copysum_filter(const filter_record& filter) {
  return static_cast<const copysum_filter&>(filter);
}

int apply_copysum(const filter_record& filter, const filter_call& call) {
  return apply_copysum_filter(as_copysum_filter(filter), call.batch_size, call.in, call.in_stride, call.out,
                              call.out_stride);
}

// The gradient flows from `out_delta` to `in_delta`, through a temporary filter with swapped index
// strings. The copy is linear, so `call` only supplies the batch size.
int backpropagate_copysum(const filter_record& filter, const filter_call& call, const filter_gradients& gradients) {
  if (gradients.bias_delta) return report_failure("VELT Copysum filter has no bias: bias_delta must be NULL.");
  if (gradients.weights_delta) return report_failure("VELT Copysum filter has no weights: weights_delta must be NULL.");
  if (!gradients.in_delta || !gradients.in_delta->data)
    return report_failure("VELT Copysum filter: backward pass requires in_delta and in_delta->data to be non-NULL.");
  return apply_copysum_backward(as_copysum_filter(filter), call.batch_size, gradients.in_delta,
                                gradients.in_delta_stride, gradients.out_delta, gradients.out_delta_stride);
}

void dump_copysum(const filter_record& record, const filter_call&, const char* call_text) {
  const copysum_filter& filter = as_copysum_filter(record);
  // `apply_fn_type` is the algorithm chosen at creation. A call that must complete its sums first
  // runs `sum_elements` instead.
  details_text details("{ .opstr = \"%s\", .zero_output = %c, .alpha = %f, .beta = %f, .apply_fn_type = %d, .sum = ",
                       filter.name, filter.zero_output ? 'T' : 'F', static_cast<double>(filter.alpha),
                       static_cast<double>(filter.beta), static_cast<int>(filter.apply_fn_type));
  // The temporary strings behind `c_str()` live until the end of this statement.
  details.append("%s, .input = %s, .output = %s } ", describe_fields(filter.sum_dimensions).c_str(),
                 describe_fields(filter.input_loop).c_str(), describe_fields(filter.output_loop).c_str());
  log_dump_line("VELT COPYSUM ", details.c_str(), call_text, &filter.parameters);
}

}  // namespace

const filter_functions copysum_family = {
    .apply = apply_copysum,
    .backward = backpropagate_copysum,
    .destroy = [](filter_record* filter) { destroy_copysum_filter(static_cast<copysum_filter*>(filter)); },
    .log_call = dump_copysum};

}  // namespace velt
