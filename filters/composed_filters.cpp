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

// Allocates `buffer_count` buffers, each for the padded items of a whole batch.
call_memory allocate_padded_items(const padded_convolution_filter& pair, size_t batch_size, size_t buffer_count) {
  return {pair.parameters, checked_mul(batch_size, pair.padded_stride),
          buffer_count * element_bytes(pair.padded_item.data_type)};
}

int apply_padding_convolution(const filter_record& record, const filter_call& call) {
  const auto& pair = static_cast<const padded_convolution_filter&>(record);
  const size_t stride = pair.padded_stride;
  const call_memory items = allocate_padded_items(pair, call.batch_size, 1);
  if (!items.data) return refuse("malloc failed");
  if (VELTFilterApplyBatch(pair.padding, call.batch_size, call.in, call.in_stride, items.data, stride) != 0)
    return refuse("Padding failed");
  if (VELTFilterApplyBatch(pair.convolution, call.batch_size, items.data, stride, call.out, call.out_stride) != 0)
    return refuse("Convolution failed");
  return 0;
}

// Returns the gradient's descriptor in the layout of the padded item. The padding layer may treat a row of a matrix as
// an image with one row.
VELTNDArrayDescriptor match_padded_layout(const VELTNDArrayDescriptor& delta, const padded_convolution_filter& pair) {
  VELTNDArrayDescriptor result = delta;
  if (pair.padded_item.size[0] != result.size[1] + pair.padding_width || pair.padded_item.size[1] != 1 ||
      result.size[0] != 1)
    return result;
  result.size[0] = result.size[1];
  result.size[1] = 1;
  result.stride[1] = result.stride[2];
  return result;
}

int refuse_backward(const char* reason) { return refuse("VELT Padding + Convolution Apply Backward: %s", reason); }

int apply_padding_convolution_backward(const filter_record& record, const filter_call& call,
                                       const filter_gradients& g) {
  const auto& pair = static_cast<const padded_convolution_filter&>(record);
  const size_t stride = pair.padded_stride, batch_size = call.batch_size;
  if (!call.in) return refuse_backward("input is null");
  const call_memory items = allocate_padded_items(pair, batch_size, 2);
  if (!items.data) return refuse_backward("allocation failed");
  VELTNDArrayDescriptor padded_delta = pair.padded_item;
  padded_delta.data = element_ptr(items.data, padded_delta.data_type, batch_size * stride);
  if (VELTFilterApplyBatch(pair.padding, batch_size, call.in, call.in_stride, items.data, stride) != 0)
    return refuse_backward("Padding failed");
  if (VELTFilterApplyBackwardBatch(pair.convolution, batch_size, items.data, stride,
                                   g.in_delta ? &padded_delta : nullptr, stride, call.out, call.out_stride, g.out_delta,
                                   g.out_delta_stride, g.weights_delta, g.bias_delta) != 0)
    return refuse_backward("Convolution backward failed");
  if (!g.in_delta) return 0;
  const VELTNDArrayDescriptor in_delta = match_padded_layout(*g.in_delta, pair);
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
