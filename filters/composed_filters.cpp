#include "filters/composed_filters.h"

#include "filters/trace/traced_call.h"
#include "foundation/checked.h"
#include "foundation/element.h"
#include "foundation/memory.h"

namespace velt {
namespace {

void destroy_wrapper(filter_record* record) {
  auto* const wrapper = static_cast<wrapper_filter*>(record);
  const filter_parameters parameters = wrapper->parameters;
  VELTFilterDestroy(wrapper->inner);
  filter_free(&parameters, wrapper->buffer);
  filter_free(&parameters, wrapper);
}

// Room for the padded items of a call, so many times.
call_memory padded_items(const padded_convolution_filter& pair, size_t batch_size, size_t times) {
  return {pair.parameters, checked_mul(batch_size, pair.padded_stride), times * element_bytes(pair.padded.data_type)};
}

int apply_padding_convolution(const filter_record& record, const filter_call& call) {
  const auto& pair = static_cast<const padded_convolution_filter&>(record);
  const size_t stride = pair.padded_stride;
  const call_memory items = padded_items(pair, call.batch_size, 1);
  if (!items.data) return refuse("malloc failed");
  if (VELTFilterApplyBatch(pair.padding, call.batch_size, call.in, call.in_stride, items.data, stride) != 0)
    return refuse("Padding failed");
  if (VELTFilterApplyBatch(pair.convolution, call.batch_size, items.data, stride, call.out, call.out_stride) != 0)
    return refuse("Convolution failed");
  return 0;
}

// Rows of a matrix may have been padded as an image of one row.
VELTNDArrayDescriptor as_padded(const VELTNDArrayDescriptor& delta, const padded_convolution_filter& pair) {
  VELTNDArrayDescriptor d = delta;
  if (pair.padded.size[0] != d.size[1] + pair.padding_width || pair.padded.size[1] != 1 || d.size[0] != 1) return d;
  d.size[0] = d.size[1];
  d.size[1] = 1;
  d.stride[1] = d.stride[2];
  return d;
}

int refuse_backward(const char* reason) { return refuse("VELT Padding + Convolution Apply Backward: %s", reason); }

int apply_padding_convolution_backward(const filter_record& record, const filter_call& call,
                                       const filter_gradients& g) {
  const auto& pair = static_cast<const padded_convolution_filter&>(record);
  const size_t stride = pair.padded_stride, batch_size = call.batch_size;
  if (!call.in) return refuse_backward("input is null");
  const call_memory items = padded_items(pair, batch_size, 2);
  if (!items.data) return refuse_backward("allocation failed");
  VELTNDArrayDescriptor padded_delta = pair.padded;
  padded_delta.data = element_ptr(items.data, padded_delta.data_type, batch_size * stride);
  if (VELTFilterApplyBatch(pair.padding, batch_size, call.in, call.in_stride, items.data, stride) != 0)
    return refuse_backward("Padding failed");
  if (VELTFilterApplyBackwardBatch(pair.convolution, batch_size, items.data, stride,
                                   g.in_delta ? &padded_delta : nullptr, stride, call.out, call.out_stride, g.out_delta,
                                   g.out_delta_stride, g.weights_delta, g.bias_delta) != 0)
    return refuse_backward("Convolution backward failed");
  if (!g.in_delta) return 0;
  const VELTNDArrayDescriptor in_delta = as_padded(*g.in_delta, pair);
  if (VELTFilterApplyBackwardBatch(pair.padding, batch_size, call.in, call.in_stride, &in_delta, g.in_delta_stride,
                                   items.data, stride, &padded_delta, stride, nullptr, nullptr) != 0)
    return refuse_backward("Padding backward failed");
  return 0;
}

void destroy_padded_convolution(filter_record* record) {
  auto* const pair = static_cast<padded_convolution_filter*>(record);
  const filter_parameters parameters = pair->parameters;
  VELTFilterDestroy(pair->padding);
  VELTFilterDestroy(pair->convolution);
  filter_free(&parameters, pair);
}

}  // namespace

const filter_record& unwrap(const filter_record& filter) {
  return filter.type == filter_type::wrapper ? *static_cast<const wrapper_filter&>(filter).inner : filter;
}

const filter_family wrapper_family = {
    .destroy = destroy_wrapper,
    .dump = [](const filter_record& f, const filter_call& call,
               const char* about) { dump_filter(unwrap(f), call, about); },
    .summarize = [](const filter_record& f, text<200>& summary) { summary = filter_summary(unwrap(f)); }};

const filter_family padded_convolution_family = {
    .apply = apply_padding_convolution,
    .backward = apply_padding_convolution_backward,
    .destroy = destroy_padded_convolution,
    .dump = [](const filter_record&, const filter_call&,
               const char* about) { dump_line("VELT FUSED PADDING/CONVOLUTION ", "", about, nullptr); },
    .summarize =
        [](const filter_record& record, text<200>& summary) {
          const auto& pair = static_cast<const padded_convolution_filter&>(record);
          summary.append("{ %s } { %s }", filter_summary(*pair.padding).c_str(),
                         filter_summary(*pair.convolution).c_str());
        }};

}  // namespace velt
