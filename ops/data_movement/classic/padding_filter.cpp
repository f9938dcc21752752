#include "ops/data_movement/classic/padding_filter.h"

#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "foundation/memory.h"
#include "graph/ir/access.h"
#include "ops/data_movement/arrange.h"
#include "ops/data_movement/classic/copy_filter.h"

#include <algorithm>

namespace velt {
namespace {

view to_strided_view(const pad_tensor_view& tensor, const void* data) {
  view result;
  result.rank = tensor.ndim;
  result.data_type = tensor.type;
  result.data = const_cast<void*>(data);
  std::ranges::copy(tensor.size, result.size);
  std::ranges::copy(tensor.stride, result.stride);
  return result;
}

// Converts a descriptor to a view, and keeps the order of its dimensions. Returns 0 on success. Otherwise logs an error
// and returns its code.
int make_view_in_layout_order(const VELTNDArrayDescriptor& tensor, view& result) {
  const int status = ndarray_to_last_major(tensor, result);
  return status == 0 && tensor.layout == first_major_layout(result.rank) ? ndarray_to_canonical(tensor, result)
                                                                         : status;
}

using pad_amount_array = std::array<pad_amount, max_rank>;
pad_amount_array get_pad_amounts(const velt_graph_pad_params& params) {
  pad_amount_array result;
  for (size_t k = 0; k < params.input.ndim; ++k) result[k] = {params.lpad[k], params.rpad[k]};
  return result;
}

const padding_filter& as_padding_filter(const filter_record& filter) {
  return static_cast<const padding_filter&>(filter);
}

// --- Creation ------------------------------------------------------------------------------------------------

bool check_padding_layer(const padding_layer_parameters& layer) {
  constexpr VELTDataLayout layouts[] = {VELTDataLayoutVector,     VELTDataLayout1DLastMajor,
                                        VELTDataLayoutColumnMajorMatrix, VELTDataLayout2DLastMajor,
                                        VELTDataLayoutImageCHW,   VELTDataLayout3DLastMajor,
                                        VELTDataLayoutConvolutionWeightsOIHW, VELTDataLayout4DLastMajor};
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc;
  const size_t rank = in.layout == 0 ? max_rank : layout_rank(in.layout);
  if (rank > 4) return log_error("VELT Padding Create: Padding is not supported beyond 4-D tensors.");
  if (layer.padding_mode > pad_symmetric) return log_error("VELT Padding Create: Undefined padding mode.");
  if (std::ranges::count(layouts, in.layout) == 0) return log_error("VELT Padding Create: Unsupported data layout.");
  if ((out.layout == 0 ? max_rank : layout_rank(out.layout)) != rank)
    return log_error("VELT Padding Create: input and output desciptors have differing numbers of dimensions.");
  const auto get_pad_amount = [&](size_t d) { return pad_amount{layer.padding_size[d][0], layer.padding_size[d][1]}; };
  for (size_t d = 0; d < rank; ++d)
    if (!can_pad(layer.padding_mode, in.size[d], get_pad_amount(d)))
      return log_error("VELT Padding Create: Input dimension is too small for the padding size.");
  for (size_t d = 0; d < rank; ++d) {
    const auto border_size = checked_add(get_pad_amount(d).before, get_pad_amount(d).after);
    const auto size = checked_add(border_size, uint64_t{in.size[d]});
    if (size != out.size[d] || *border_size > UINT32_MAX)
      return log_error("VELT Padding Create: Input size + padding sizes doesn't match output size in dimension %zu.",
                       d);
  }
  if (validate_ndarray_descriptor(in) != 0) return log_error("VELT Padding Create: input descriptor is illegal");
  if (validate_ndarray_descriptor(out) != 0) return log_error("VELT Padding Create: output descriptor is illegal");
  const auto is_supported = [](VELTDataType type) { return type < 0x40021 && dispatch_by_type(type, [](auto) {}); };
  if (!is_supported(in.data_type) || !is_supported(out.data_type))
    return log_error("VELT Padding Create: Unsupported data type.");
  return in.data_type == out.data_type || log_error("VELT Padding Create: I/O data type mismatch.");
}

}  // namespace

padding_filter* padding_filter_create(const padding_layer_parameters* layer, const filter_parameters* parameters) {
  if (!layer) return report_failure_with_errno<nullptr>("VELT Padding Create: layer_params is NULL");
  view in, out;
  if (!check_padding_layer(*layer) || make_view_in_layout_order(layer->i_desc, in) != 0 ||
      make_view_in_layout_order(layer->o_desc, out) != 0)
    return nullptr;
  void* const storage = filter_alloc(parameters, sizeof(padding_filter));
  if (!storage) return report_failure_with_errno<nullptr>("VELT Padding Create: memory allocation failed");
  auto* const filter = new (storage) padding_filter{};
  filter->type = filter_type::padding;
  if (parameters) filter->parameters = *parameters;
  pad_amount_array amounts;
  for (size_t k = 0; k < in.rank; ++k) amounts[k] = {layer->padding_size[k][0], layer->padding_size[k][1]};
  // the descriptor lists the innermost dimension first, but `pad_make_params` expects the outermost one first
  std::reverse(amounts.begin(), amounts.begin() + in.rank);
  filter->params = pad_make_params(layer->padding_mode, layer->padding_value, with_reversed_dimensions(out),
                                   with_reversed_dimensions(in), std::span(amounts).first(in.rank), true);
  return filter;
}

// --- Calls ---------------------------------------------------------------------------------------------------

namespace {

int apply_padding(const filter_record& record, const filter_call& call) {
  const velt_graph_pad_params& params = as_padding_filter(record).params;
  if (!call.in) return report_failure_with_errno("VELT Padding Apply: input pointer is NULL");
  if (call.batch_size > 1 && call.in_stride == 0)
    return report_failure_with_errno("VELT Padding Apply: batch_size > 1 and in_stride is 0");
  if (call.batch_size > 1 && call.out_stride == 0)
    return report_failure_with_errno("VELT Padding Apply: batch_size > 1 and out_stride is 0");
  view in = to_strided_view(params.input, call.in), out = to_strided_view(params.output, call.out);
  const pad_amount_array amounts = get_pad_amounts(params);
  // The constant is sign-extended to 8 bytes, because elements may be 64-bit integers.
  const auto value = static_cast<int64_t>(static_cast<int32_t>(params.constant_value));
  if (call.batch_size != 1)
    in = add_batch_dimension(in, call.batch_size, call.in_stride),
    out = add_batch_dimension(out, call.batch_size, call.out_stride);
  return pad_tensor(out, in, std::span(amounts).first(in.rank), params.mode, &value);
}

bool has_expected_sizes(const view& tensor, const pad_tensor_view& expected) {
  return tensor.rank == expected.ndim && std::equal(tensor.size, tensor.size + tensor.rank, expected.size);
}

view make_packed_view(const view& tensor, VELTDataType type, void* data) {
  view result = tensor;
  result.data_type = type;
  result.data = data;
  ptrdiff_t stride = 1;
  for (size_t k = 0; k < tensor.rank; stride *= static_cast<ptrdiff_t>(tensor.size[k++])) result.stride[k] = stride;
  return result;
}

int copy_or_accumulate(const view& out, const view& in, bool accumulate) {
  const auto nest = plan_copy(out, in);
  copy_options options;
  options.accumulate = accumulate;
  const element_conversion conversion(in.data_type, out.data_type, options);
  if (!nest || !conversion) return -1;
  run_copy(*nest, 1, out.data, in.data, conversion);
  return 0;
}

// Computes the gradient of the padding layer's input. If the border repeats or mirrors input elements, first adds the
// gradient of each border element to that of its input element. Then copies the gradient without the border.
int padding_backward(const filter_record& record, const filter_call& call, const filter_gradients& gradients) {
  const padding_filter& filter = as_padding_filter(record);
  const velt_graph_pad_params& params = filter.params;
  const auto fail = [](const char* reason) {
    return report_failure_with_errno("VELT Padding Apply Backward: %s", reason);
  };
  if (!gradients.in_delta || !gradients.in_delta->data)
    return report_failure("VELT Padding: backward pass requires in_delta and in_delta->data to be non-NULL.");
  if (gradients.bias_delta) return report_failure("VELT Padding filter has no bias: bias_delta must be NULL.");
  if (call.batch_size > 1 && gradients.in_delta_stride == 0) return fail("batch_size>1 and in_stride is 0");
  if (call.batch_size > 1 && gradients.out_delta_stride == 0) return fail("batch_size>1 and out_delta_stride is 0");
  view in, out;
  if (make_view_in_layout_order(*gradients.in_delta, in) != 0 ||
      make_view_in_layout_order(*gradients.out_delta, out) != 0 || !has_expected_sizes(in, params.input) ||
      !has_expected_sizes(out, params.output))
    return fail("the gradients' sizes are not those of the layer");

  const pad_amount_array amounts = get_pad_amounts(params);
  const bool copies_border_from_input = params.mode != pad_constant;
  const bool must_sum_in_fp32 = (is_fp16_or_bf16(in.data_type) || is_fp16_or_bf16(out.data_type)) &&
                                !accumulates_in_16_bits(filter.parameters);
  const VELTDataType sum_type = must_sum_in_fp32 ? data_type_of<float> : out.data_type;
  const call_scratch scratch(filter.parameters, copies_border_from_input ? element_count(out) : 0,
                             element_bytes(sum_type));
  if (copies_border_from_input && !scratch.data) return -1;
  // Processes batch items one after the other, because the scratch buffer has the size of one item, and because the
  // gradients of several items may overlap in memory and must be added in order.
  size_t copied_item_count = call.batch_size;
  if (!copies_border_from_input && copied_item_count != 1 && spanned_elements(in) <= gradients.in_delta_stride) {
    in = add_batch_dimension(in, copied_item_count, gradients.in_delta_stride),
    out = add_batch_dimension(out, copied_item_count, gradients.out_delta_stride);
    copied_item_count = 1;
  }
  for (size_t i = 0; i < copied_item_count; ++i) {
    view out_gradient = out;
    if (copies_border_from_input) {
      out_gradient = make_packed_view(out, sum_type, scratch.data);
      if (copy_or_accumulate(out_gradient, out, false) != 0 ||
          accumulate_border_gradient(out_gradient, std::span(amounts).first(out.rank), params.mode) != 0)
        return -1;
    }
    for (size_t k = 0; k < in.rank; ++k) {
      advance_data(out_gradient, static_cast<ptrdiff_t>(amounts[k].before) * out_gradient.stride[k]);
      out_gradient.size[k] = in.size[k];
    }
    if (copy_or_accumulate(in, out_gradient, is_accumulated_gradient(gradients.in_delta)) != 0) return -1;
    advance_data(in, static_cast<ptrdiff_t>(gradients.in_delta_stride));
    advance_data(out, static_cast<ptrdiff_t>(gradients.out_delta_stride));
  }
  return 0;
}

void append_layer_summary(const filter_record& record, text<200>& summary) {
  const velt_graph_pad_params& params = as_padding_filter(record).params;
  summary.append("M:%d I:", static_cast<int>(params.mode));
  for (size_t k = 0; k < 4; ++k) summary.append(" %zu", params.input.size[k]);
  summary.append(" P:");
  for (size_t k = 0; k < 4; ++k) summary.append(" [%u %u]", params.lpad[k], params.rpad[k]);
}

}  // namespace

const filter_functions padding_family = {
    .apply = apply_padding,
    .backward = padding_backward,
    .destroy = free_filter<padding_filter>,
    .log_call = [](const filter_record&, const filter_call&,
                   const char* about) { log_dump_line("VELT PADDING ", "", about, nullptr); },
    .append_summary = append_layer_summary};

}  // namespace velt
