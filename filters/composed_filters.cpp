#include "filters/composed_filters.h"

#include "filters/trace/traced_call.h"
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/memory.h"

namespace velt {
namespace {

void destroy_wrapper(filter_record* base) {
  auto* const wrapper = static_cast<wrapper_filter*>(base);
  const filter_parameters parameters = wrapper->parameters;
  VELTFilterDestroy(wrapper->inner);
  filter_free(&parameters, wrapper->buffer);
  filter_free(&parameters, wrapper);
}

// Allocates scratch memory for the padded inputs of `buffer_count` batches.
call_scratch allocate_padded_items(const padded_convolution_filter& filter, size_t batch_size, size_t buffer_count) {
  return {filter.parameters, checked_mul(batch_size, filter.padded_stride),
          buffer_count * element_bytes(filter.padded_item.data_type)};
}

// Computes a convolution whose input is padded by a separate padding layer. The padded input is stored in memory that
// is only allocated for this call. Returns 0, or reports an error and returns a nonzero value.
int apply_padding_convolution(const filter_record& base, const filter_call& call) {
  const auto& filter = static_cast<const padded_convolution_filter&>(base);
  const size_t batch_size = call.batch_size, padded_stride = filter.padded_stride;
  constexpr size_t buffer_count = 1;
  const call_scratch padded_in = allocate_padded_items(filter, batch_size, buffer_count);
  if (!padded_in.data) return report_failure("malloc failed");
  if (VELTFilterApplyBatch(filter.padding, batch_size, call.in, call.in_stride, padded_in.data, padded_stride) != 0)
    return report_failure("Padding failed");
  if (VELTFilterApplyBatch(filter.convolution, batch_size, padded_in.data, padded_stride, call.out, call.out_stride) !=
      0)
    return report_failure("Convolution failed");
  return 0;
}

// Adapts the descriptor of a gradient to the padding layer. That layer may treat a row of a matrix as an image with one
// row. The descriptor then gets the dimensions of such an image.
VELTNDArrayDescriptor match_padded_layout(const VELTNDArrayDescriptor& delta, const padded_convolution_filter& filter) {
  const bool is_single_row = delta.size[0] == 1;
  const bool is_image_with_one_row =
      filter.padded_item.size[0] == delta.size[1] + filter.padding_width && filter.padded_item.size[1] == 1;
  if (!is_single_row || !is_image_with_one_row) return delta;
  VELTNDArrayDescriptor reshaped_delta = delta;
  reshaped_delta.size[0] = delta.size[1];
  reshaped_delta.size[1] = 1;
  reshaped_delta.stride[1] = delta.stride[2];
  return reshaped_delta;
}

int report_backward_failure(const char* reason) {
  return report_failure("VELT Padding + Convolution Apply Backward: %s", reason);
}

// Computes the gradients of a convolution whose input is padded by a separate padding layer. First pads the input
// again, and computes the gradients of the convolution. The gradient of the padded input is then passed to the padding
// layer, which removes the padding from it. Returns 0, or reports an error and returns a nonzero value.
int apply_padding_convolution_backward(const filter_record& base, const filter_call& call,
                                       const filter_gradients& gradients) {
  const auto& filter = static_cast<const padded_convolution_filter&>(base);
  const size_t batch_size = call.batch_size, padded_stride = filter.padded_stride;
  if (!call.in) return report_backward_failure("input is null");
  // The memory has the padded inputs, followed by their gradients.
  constexpr size_t buffer_count = 2;
  const call_scratch memory = allocate_padded_items(filter, batch_size, buffer_count);
  if (!memory.data) return report_backward_failure("allocation failed");
  void* const padded_in = memory.data;
  VELTNDArrayDescriptor padded_delta = filter.padded_item;
  padded_delta.data = element_ptr(memory.data, padded_delta.data_type, batch_size * padded_stride);

  if (VELTFilterApplyBatch(filter.padding, batch_size, call.in, call.in_stride, padded_in, padded_stride) != 0)
    return report_backward_failure("Padding failed");
  if (VELTFilterApplyBackwardBatch(filter.convolution, batch_size, padded_in, padded_stride,
                                   gradients.in_delta ? &padded_delta : nullptr, padded_stride, call.out,
                                   call.out_stride, gradients.out_delta, gradients.out_delta_stride,
                                   gradients.weights_delta, gradients.bias_delta) != 0)
    return report_backward_failure("Convolution backward failed");
  if (!gradients.in_delta) return 0;
  const VELTNDArrayDescriptor in_delta = match_padded_layout(*gradients.in_delta, filter);
  constexpr const VELTNDArrayDescriptor* no_gradient = nullptr;      // The padding layer has no weights and no bias.
  if (VELTFilterApplyBackwardBatch(filter.padding, batch_size, call.in, call.in_stride, &in_delta,
                                   gradients.in_delta_stride, padded_in, padded_stride, &padded_delta, padded_stride,
                                   no_gradient, no_gradient) != 0)
    return report_backward_failure("Padding backward failed");
  return 0;
}

void destroy_padded_convolution(filter_record* base) {
  auto* const filter = static_cast<padded_convolution_filter*>(base);
  const filter_parameters parameters = filter->parameters;
  VELTFilterDestroy(filter->padding);
  VELTFilterDestroy(filter->convolution);
  filter_free(&parameters, filter);
}

}  // namespace

const filter_record& unwrap_filter(const filter_record& filter) {
  return filter.type == filter_type::wrapper ? *static_cast<const wrapper_filter&>(filter).inner : filter;
}

const filter_functions wrapper_family = {
    .destroy = destroy_wrapper,
    .log_call = [](const filter_record& filter, const filter_call& call,
                   const char* call_text) { log_filter_call(unwrap_filter(filter), call, call_text); },
    .append_summary = [](const filter_record& filter,
                         text<200>& summary) { summary = filter_summary(unwrap_filter(filter)); }};

const filter_functions padded_convolution_family = {
    .apply = apply_padding_convolution,
    .backward = apply_padding_convolution_backward,
    .destroy = destroy_padded_convolution,
    .log_call = [](const filter_record&, const filter_call&,
                   const char* call_text) { log_dump_line("VELT FUSED PADDING/CONVOLUTION ", "", call_text, nullptr); },
    .append_summary =
        [](const filter_record& base, text<200>& summary) {
          const auto& filter = static_cast<const padded_convolution_filter&>(base);
          summary.append("{ %s } { %s }", filter_summary(*filter.padding).c_str(),
                         filter_summary(*filter.convolution).c_str());
        }};

}  // namespace velt
