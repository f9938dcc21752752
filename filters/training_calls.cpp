// The C functions for training: loss layers, optimizer steps, norms, and clipping.
#include "filters/trace/traced_call.h"
#include "foundation/default_fp_environment.h"
#include "foundation/report_exception.h"
#include "ops/training/classic/loss_filter.h"
#include "ops/training/classic/norms.h"
#include "ops/training/classic/optimizer_step.h"

using namespace velt;

namespace {

// Checks the arguments of training calls and hands them to the code that computes losses,
// optimizer steps, norms and clipping. The two loss calls work on a layer: they verify its type,
// check the batch size and strides, log the call if logging is verbose, open a trace, and then
// compute. The clipping and norm functions have no layer, so they open a trace that is identified
// by one of their pointers, and then refuse null tensors. Standard exceptions end as reported
// failures.
int report_null_tensor() { return report_failure("Tensor descriptors must not be NULL"); }

// Compares the type before the downcast, because `static_cast` doesn't verify that the layer
// really is a loss. Otherwise reports an error that starts with `caller`, such as "VELT Loss:
// Error filter is NULL", and returns null, so callers only have to test the result.
const loss_filter* check_loss_filter(VELTFilter filter, const char* caller) {
  const filter_record* const base = as_filter_base(filter);
  if (base && base->type == filter_type::loss) return static_cast<const loss_filter*>(base);
  return report_failure_with_errno<nullptr>("%s: Error %s", caller,
                                            base ? "wrong filter type, filter is not loss" : "filter is NULL");
}

}  // namespace

VELTFilter VELTFilterCreateLayerLoss(const loss_layer_parameters* layer, const filter_parameters* parameters) try {
  // `create_loss_filter` takes a reference, so null must be refused before `layer` is
  // dereferenced.
  return layer ? create_loss_filter(*layer, parameters) : report_failure<nullptr>("Layer parameters must not be NULL");
} catch (const std::exception& exception) { return report_exception(exception); }

// Computes the loss of a batch, by comparing `in` with `labels`. If `in_delta` isn't null, also computes the gradient
// of the input. `weights` are optional factors for the elements or the batch items. Returns 0 on success. Strides are
// the distances between batch items, in elements.
int VELTLossFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride, const void* labels,
                             size_t labels_stride, const void* weights, size_t weights_size, void* out,
                             const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride) try {
  const loss_filter* const loss = check_loss_filter(filter, "VELT Loss");
  if (!loss) return -1;
  // The stride of `in_delta` is checked even if `in_delta` is null and no gradient is computed.
  if (!check_batch_size(batch_size, {in_stride, labels_stride, in_delta_stride})) return -1;
  constexpr size_t logged_out_stride = 1;                // only appears in logs: the layer ignores this stride
  const filter_call call = {
      .batch_size = batch_size, .in = in, .in_stride = in_stride, .out = out, .out_stride = logged_out_stride};
  // Logging comes before the trace is opened, so the trace marks don't include the time spent on
  // the log line.
  log_call_if_verbose(*loss, call, {in_delta});
  const char* const direction = in_delta ? "COM" : "FWD";  // "COM": computes the loss and its gradient
  // The layer must have passed the check above, since the trace may read its summary. With
  // summaries enabled, a batch of 32 items with a gradient is described by the layer's name, "COM
  // BS:32" and the summary.
  const traced_call trace("Loss", loss, direction, batch_size);
  // `weights` may be null, as they are optional, and are passed as a pair with their size.
  return loss_filter_apply_batch(*loss, call, labels, labels_stride, {weights, weights_size}, in_delta,
                                 in_delta_stride);
} catch (const std::exception& exception) { return report_exception(exception); }

// Computes the gradient of a loss layer's input, `in_delta`, from that of its output, `out_delta`. `labels` and
// `weights` are the same as in the forward call. Returns 0 on success. Strides are the distances between batch items,
// in elements.
int VELTLossFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                     const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride, const void* labels,
                                     size_t labels_stride, const void* weights, size_t weights_size,
                                     const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride) try {
  const loss_filter* const loss = check_loss_filter(filter, "VELT Loss Backward");
  if (!loss) return -1;
  if (!check_batch_size(batch_size, {in_stride, labels_stride, in_delta_stride, out_delta_stride})) return -1;
  // The output has no place in this call, because the backward pass gets only the output's
  // gradient.
  const filter_call call = {.batch_size = batch_size, .in = in, .in_stride = in_stride};
  // The data flow is reversed here: `out_delta` is read, and `in_delta` receives the result.
  const filter_gradients gradients = {.in_delta = in_delta,
                                      .in_delta_stride = in_delta_stride,
                                      .out_delta = out_delta,
                                      .out_delta_stride = out_delta_stride};
  log_call_if_verbose(*loss, call, gradients);
  const traced_call trace("Loss", loss, "BWD", batch_size);
  return loss_filter_apply_backward_batch(*loss, call, gradients, labels, labels_stride, {weights, weights_size});
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTOptimizerStep(uint32_t function, const void* fields, size_t number_of_parameters,
                      VELTNDArrayDescriptor** parameters, const VELTNDArrayDescriptor** gradients,
                      VELTNDArrayDescriptor** accumulators) try {
  // This function opens no trace, so the floating-point environment is set directly. It must stay
  // in scope until `optimizer_step` returns.
  const default_fp_environment fp_environment;
  return optimizer_step(function, fields, number_of_parameters, parameters, gradients, accumulators);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTClipByValue(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, float min_value,
                    float max_value) try {
  // `dest` serves only as an identifier here, which is why the trace can come before the null
  // check.
  const traced_call trace("ClipByValue", "DA ", dest);
  return dest && src ? clip_by_value(*dest, *src, min_value, max_value) : report_null_tensor();
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTClipByNorm(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, uint32_t axis_flags,
                   float max_norm) try {
  const traced_call trace("ClipByNorm", "DA ", dest);
  return dest && src ? clip_by_norm(*dest, *src, axis_flags, max_norm) : report_null_tensor();
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTClipByGlobalNorm(VELTNDArrayDescriptor** dest, const VELTNDArrayDescriptor** src, size_t count, float max_norm,
                         float global_norm) try {
  const traced_call trace("ClipByGlobalNorm", "DA ", dest);
  // This test precedes the null checks, so an empty list succeeds even if both arrays are null.
  if (count == 0) return 0;
  if (!dest || !src) return report_null_tensor();
  // Checks the whole list before any tensor is clipped. If `count` is 3 and only `src[2]` is null,
  // the call fails with all three destinations unchanged, rather than with two of them already
  // written.
  for (size_t i = 0; i < count; ++i)
    if (!dest[i] || !src[i]) return report_null_tensor();
  return clip_by_global_norm(dest, src, count, max_norm, global_norm);
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTComputeNorm(const VELTNDArrayDescriptor* dest, const VELTNDArrayDescriptor* src, int norm_type,
                    uint32_t axis_flags) try {
  const traced_call trace("ComputeNorm", "FWD", dest);
  return dest && src ? compute_norm(*dest, *src, norm_type, axis_flags) : report_null_tensor();
} catch (const std::exception& exception) { return report_exception(exception); }

int VELTComputeNormBackward(const void* in, const VELTNDArrayDescriptor* in_delta, const void* out,
                            const VELTNDArrayDescriptor* out_delta, int norm_type, uint32_t axis_flags) try {
  // The forward call is identified by the address of a descriptor, but this one by the pointer to
  // the output data, as `out` has no descriptor here.
  const traced_call trace("ComputeNorm", "BWD", out);
  // The gradient of a norm can depend on both its input and its output, so both are required. For
  // a Euclidean norm it is `in / out`, scaled by `out_delta`: the input (3, 4) has the norm 5 and
  // the gradient (0.6, 0.8) if `out_delta` is 1.
  return in && in_delta && out && out_delta
             ? compute_norm_backward(in, *in_delta, out, *out_delta, norm_type, axis_flags)
             : report_null_tensor();
} catch (const std::exception& exception) { return report_exception(exception); }
