// The C functions that accept all types of layers.
#include "filters/composed_filters.h"
#include "filters/trace/traced_call.h"
#include "foundation/checked.h"
#include "foundation/layout.h"
#include "foundation/report_exception.h"

#include <algorithm>
#include <initializer_list>

namespace velt {

bool check_batch_size(size_t batch_size, std::initializer_list<size_t> strides) {
  constexpr size_t max_elements = size_t{1} << 47;  // the x86-64 address space has 2^47 bytes
  if (batch_size == 0) return true;
  const auto is_addressable = [&](size_t stride) {
    const auto last_item_offset = checked_mul(batch_size - 1, stride);
    return last_item_offset && *last_item_offset <= max_elements;
  };
  if (batch_size <= max_elements && std::ranges::all_of(strides, is_addressable)) return true;
  return report_failure<false>("VELT Apply: invalid batch size");
}

void zero_gradients(std::initializer_list<const VELTNDArrayDescriptor*> gradients) {
  for (const VELTNDArrayDescriptor* gradient : gradients) {
    if (!gradient || !gradient->data || is_accumulated_gradient(gradient)) continue;
    view gradient_view;
    if (ndarray_to_canonical(*gradient, gradient_view) != 0) continue;
    canonical_zero_fill(gradient_view, gradient_view.data);
  }
}

namespace {

int apply_filter(const filter_record& filter, const filter_call& call) {
  const filter_type_info& type_info = find_filter_type_info(filter.type);
  if (type_info.apply_error) return report_failure(type_info.apply_error);
  if (!type_info.functions || !type_info.functions->apply) return report_failure("VELT Apply: invalid filter");
  return type_info.functions->apply(filter, call);
}

}  // namespace
}  // namespace velt

using namespace velt;

int VELTFilterApply(VELTFilter filter, const void* in, void* out) {
  constexpr size_t batch_size = 1, unused_stride = 0;
  return VELTFilterApplyBatch(filter, batch_size, in, unused_stride, out, unused_stride);
}

// Computes a layer for a batch. Returns 0, or a nonzero value after an error. Each type of layer has its own function
// for this, which `apply_filter` calls. Strides are the distances between batch items, in elements.
int VELTFilterApplyBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride, void* out,
                         size_t out_stride) try {
  const filter_record* const base = as_filter_base(filter);
  if (!base || !out) return report_failure("VELT Apply: filter or output can't be null");
  if (batch_size == 0) return 0;
  if (!check_batch_size(batch_size, {in_stride, out_stride})) return -1;
  const filter_call call = {.batch_size = batch_size,
                            .in = in,
                            .in_stride = in_stride,
                            .out = out,
                            .out_stride = out_stride};
  log_call_if_verbose(*base, call);
  const traced_call trace("Filter", base, "FWD", batch_size);
  // A `wrapper_filter` only forwards calls to the layer in it. Logs also describe this inner layer.
  return apply_filter(unwrap_filter(*base), call);
} catch (const std::exception& exception) { return report_exception(exception); }

// Computes the gradients of a layer: `in_delta` for its input, and `weights_delta` and `bias_delta` for its parameters.
// `out_delta` is the gradient of its output, and `out` the output of the forward call. Null pointers stand for
// gradients that aren't needed. For an empty batch, the gradients of the parameters are 0. Strides are the distances
// between batch items, in elements.
int VELTFilterApplyBackwardBatch(VELTFilter filter, size_t batch_size, const void* in, size_t in_stride,
                                 const VELTNDArrayDescriptor* in_delta, size_t in_delta_stride, const void* out,
                                 size_t out_stride, const VELTNDArrayDescriptor* out_delta, size_t out_delta_stride,
                                 const VELTNDArrayDescriptor* weights_delta,
                                 const VELTNDArrayDescriptor* bias_delta) try {
  const filter_record* const base = as_filter_base(filter);
  if (batch_size == 0) {
    if (base) zero_gradients({weights_delta});
    zero_bias_gradient(base, bias_delta);
    return 0;
  }
  if (!base) return report_failure("filter is NULL");
  if (!out_delta) return report_failure("out_delta is NULL");
  if (!out_delta->data) return report_failure("out_delta->data is NULL");
  if (!check_batch_size(batch_size, {in_stride, in_delta_stride, out_stride, out_delta_stride})) return -1;
  const filter_call call = {.batch_size = batch_size,
                            .in = in,
                            .in_stride = in_stride,
                            .out = const_cast<void*>(out),
                            .out_stride = out_stride};
  const filter_gradients gradients = {.in_delta = in_delta,
                                      .in_delta_stride = in_delta_stride,
                                      .out_delta = out_delta,
                                      .out_delta_stride = out_delta_stride,
                                      .weights_delta = weights_delta,
                                      .bias_delta = bias_delta};
  log_call_if_verbose(*base, call, gradients);
  const traced_call trace("Filter", base, "BWD", batch_size);
  const auto backward = get_filter_functions(*base).backward;  // the function of this type of layers
  if (!backward) return report_failure("Invalid filter");
  return backward(*base, call, gradients);
} catch (const std::exception& exception) { return report_exception(exception); }

void VELTFilterDestroy(VELTFilter filter) try {
  if (!filter) return;
  const auto destroy = get_filter_functions(*as_filter_base(filter)).destroy;
  if (!destroy) return platform::log("VELT DESTROY: invalid filter");
  destroy(static_cast<filter_record*>(filter));
} catch (const std::exception& exception) { report_exception(exception); }
