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
  if (status != 0) return status;
  const bool is_first_major = tensor.layout == first_major_layout(result.rank);
  return is_first_major ? ndarray_to_canonical(tensor, result) : 0;
}

using pad_amount_array = std::array<pad_amount, max_rank>;

// Returns the border sizes in the order of the layer's descriptors, unlike `velt_graph_pad_params::get_pad_amounts`.
pad_amount_array pad_amounts_in_layout_order(const velt_graph_pad_params& params) {
  pad_amount_array result;
  for (size_t k = 0; k < params.input.ndim; ++k) result[k] = {.before = params.lpad[k], .after = params.rpad[k]};
  return result;
}

const padding_filter& as_padding_filter(const filter_record& filter) {
  return static_cast<const padding_filter&>(filter);
}

// --- Creation ------------------------------------------------------------------------------------------------

constexpr size_t max_padded_rank = 4;

bool has_supported_layout(const VELTNDArrayDescriptor& tensor) {
  constexpr VELTDataLayout layouts[] = {VELTDataLayoutVector,     VELTDataLayout1DLastMajor,
                                        VELTDataLayoutColumnMajorMatrix, VELTDataLayout2DLastMajor,
                                        VELTDataLayoutImageCHW,   VELTDataLayout3DLastMajor,
                                        VELTDataLayoutConvolutionWeightsOIHW, VELTDataLayout4DLastMajor};
  return std::ranges::find(layouts, tensor.layout) != std::end(layouts);
}

bool has_supported_type(const VELTNDArrayDescriptor& tensor) {
  const bool has_whole_bytes = whole_byte_types::index_of(tensor.data_type) < whole_byte_types::size;
  return has_whole_bytes && tensor.data_type <= VELTDataTypeUInt32;  // uint64 and bool have larger codes
}

// Returns the border sizes in the order of the layer's descriptors.
pad_amount_array get_pad_amounts(const padding_layer_parameters& layer, size_t rank) {
  pad_amount_array result;
  for (size_t k = 0; k < rank; ++k)
    result[k] = {.before = layer.padding_size[k][0], .after = layer.padding_size[k][1]};
  return result;
}

// Checks that the input is large enough for the kind of border, and that each dimension of the output has the size of
// the input plus the border before and after it. Otherwise logs an error and returns false.
bool check_padded_sizes(const padding_layer_parameters& layer, size_t rank) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc;
  const pad_amount_array amounts = get_pad_amounts(layer, rank);
  for (size_t k = 0; k < rank; ++k)
    if (!can_pad(layer.padding_mode, in.size[k], amounts[k]))
      return log_error("VELT Padding Create: Input dimension is too small for the padding size.");
  for (size_t k = 0; k < rank; ++k) {
    const auto border_size = checked_add(amounts[k].before, amounts[k].after);
    const auto padded_size = checked_add(border_size, uint64_t{in.size[k]});
    // If `padded_size` has a value, `border_size` has one, too.
    if (padded_size != out.size[k] || *border_size > UINT32_MAX)
      return log_error("VELT Padding Create: Input size + padding sizes doesn't match output size in dimension %zu.",
                       k);
  }
  return true;
}

// Checks the parameters of a padding layer, whose input and output are `i_desc` and `o_desc`. Logs an error and returns
// false if they are invalid.
bool check_padding_layer(const padding_layer_parameters& layer) {
  const VELTNDArrayDescriptor &in = layer.i_desc, &out = layer.o_desc;
  const size_t rank = descriptor_size_count(in.layout);
  if (rank > max_padded_rank) return log_error("VELT Padding Create: Padding is not supported beyond 4-D tensors.");
  if (layer.padding_mode > pad_symmetric) return log_error("VELT Padding Create: Undefined padding mode.");
  if (!has_supported_layout(in)) return log_error("VELT Padding Create: Unsupported data layout.");
  if (descriptor_size_count(out.layout) != rank)
    return log_error("VELT Padding Create: input and output desciptors have differing numbers of dimensions.");
  if (!check_padded_sizes(layer, rank)) return false;
  if (validate_ndarray_descriptor(in) != 0) return log_error("VELT Padding Create: input descriptor is illegal");
  if (validate_ndarray_descriptor(out) != 0) return log_error("VELT Padding Create: output descriptor is illegal");
  if (!has_supported_type(in) || !has_supported_type(out))
    return log_error("VELT Padding Create: Unsupported data type.");
  if (in.data_type != out.data_type) return log_error("VELT Padding Create: I/O data type mismatch.");
  return true;
}

}  // namespace

// Checks the parameters of the layer, allocates it with the caller's allocator, and stores the sizes and strides of its
// input and output.
padding_filter* padding_filter_create(const padding_layer_parameters* layer, const filter_parameters* parameters) {
  if (!layer) return report_failure_with_errno<nullptr>("VELT Padding Create: layer_params is NULL");
  if (!check_padding_layer(*layer)) return nullptr;
  view in, out;
  if (make_view_in_layout_order(layer->i_desc, in) != 0) return nullptr;
  if (make_view_in_layout_order(layer->o_desc, out) != 0) return nullptr;
  void* const storage = filter_alloc(parameters, sizeof(padding_filter));
  if (!storage) return report_failure_with_errno<nullptr>("VELT Padding Create: memory allocation failed");
  auto* const filter = new (storage) padding_filter{};
  filter->type = filter_type::padding;
  if (parameters) filter->parameters = *parameters;

  // The descriptors list the innermost dimension first, but `pad_make_params` expects the outermost one first.
  pad_amount_array amounts = get_pad_amounts(*layer, in.rank);
  std::reverse(amounts.begin(), amounts.begin() + in.rank);
  constexpr bool is_static = true;
  filter->params = pad_make_params(layer->padding_mode, layer->padding_value, with_reversed_dimensions(out),
                                   with_reversed_dimensions(in), std::span(amounts).first(in.rank), is_static);
  return filter;
}

// --- Calls ---------------------------------------------------------------------------------------------------

namespace {

// Pads a batch of tensors. The layer has the sizes and strides of one input and output, and `call` has their addresses
// and the distances between batch items.
int apply_padding(const filter_record& record, const filter_call& call) {
  const velt_graph_pad_params& params = as_padding_filter(record).params;
  if (!call.in) return report_failure_with_errno("VELT Padding Apply: input pointer is NULL");
  if (call.batch_size > 1 && call.in_stride == 0)
    return report_failure_with_errno("VELT Padding Apply: batch_size > 1 and in_stride is 0");
  if (call.batch_size > 1 && call.out_stride == 0)
    return report_failure_with_errno("VELT Padding Apply: batch_size > 1 and out_stride is 0");
  view in = to_strided_view(params.input, call.in);
  view out = to_strided_view(params.output, call.out);
  if (call.batch_size != 1) {
    in = add_batch_dimension(in, call.batch_size, call.in_stride);
    out = add_batch_dimension(out, call.batch_size, call.out_stride);
  }
  // The sizes of the border, in the order of the dimensions of `in`. The batch is the last dimension, without border.
  const pad_amount_array amounts = pad_amounts_in_layout_order(params);
  // The constant is sign-extended to 8 bytes, because elements may be 64-bit integers.
  const auto value = static_cast<int64_t>(static_cast<int32_t>(params.constant_value));
  return pad_tensor(out, in, std::span(amounts).first(in.rank), params.mode, &value);
}

// --- Gradients -----------------------------------------------------------------------------------------------

bool has_expected_sizes(const view& tensor, const pad_tensor_view& expected) {
  return tensor.rank == expected.ndim && std::equal(tensor.size, tensor.size + tensor.rank, expected.size);
}

view make_packed_view(const view& tensor, VELTDataType type, void* data) {
  view result = tensor;
  result.data_type = type;
  result.data = data;
  ptrdiff_t packed_stride = 1;
  for (size_t k = 0; k < tensor.rank; ++k) {
    result.stride[k] = packed_stride;
    packed_stride *= static_cast<ptrdiff_t>(tensor.size[k]);
  }
  return result;
}

int copy_or_accumulate(const view& out, const view& in, bool accumulate) {
  const auto nest = plan_copy(out, in);
  copy_options options;
  options.accumulate = accumulate;
  const element_conversion conversion(in.data_type, out.data_type, options);
  if (!nest || !conversion) return -1;
  constexpr size_t threads = 1;
  run_copy(*nest, threads, out.data, in.data, conversion);
  return 0;
}

// The gradients of a batch, and how the layer pads its input. The views describe the first batch item.
struct padding_gradients {
  view in_delta = {}, out_delta = {};
  size_t in_delta_stride, out_delta_stride;        // distances between batch items, in elements
  size_t batch_size;
  pad_amount_array amounts;
  bool accumulate;                                 // whether to add to the old contents of `in_delta`

  void advance_to_next_item() {
    advance_data(in_delta, static_cast<ptrdiff_t>(in_delta_stride));
    advance_data(out_delta, static_cast<ptrdiff_t>(out_delta_stride));
  }
};

// Copies the part of `out_delta` that is inside the border to `in_delta`, or adds it.
int copy_inner_gradient(const view& in_delta, const view& out_delta, const padding_gradients& gradients) {
  const view inner = remove_border(out_delta, gradients.amounts);
  return copy_or_accumulate(in_delta, inner, gradients.accumulate);
}

// Computes the gradient of the input (`in_delta`) from that of the padded output (`out_delta`) if the border is
// constant. The elements of such a border don't depend on the input, so the result is the part of `out_delta` inside
// the border. Copies the whole batch at once if possible. Returns 0 on success.
int backpropagate_constant_border(padding_gradients& gradients) {
  // The gradients of batch items may overlap in memory. They must be added in order then. `spanned_elements` only fails
  // for tensors that are larger than any memory.
  const bool are_items_separate = spanned_elements(gradients.in_delta) <= gradients.in_delta_stride;
  if (gradients.batch_size != 1 && are_items_separate)
    return copy_inner_gradient(
        add_batch_dimension(gradients.in_delta, gradients.batch_size, gradients.in_delta_stride),
        add_batch_dimension(gradients.out_delta, gradients.batch_size, gradients.out_delta_stride), gradients);
  for (size_t i = 0; i < gradients.batch_size; ++i) {
    if (copy_inner_gradient(gradients.in_delta, gradients.out_delta, gradients) != 0) return -1;
    gradients.advance_to_next_item();
  }
  return 0;
}

// Computes the gradient of the input (`in_delta`) from that of the padded output (`out_delta`) if the border repeats or
// mirrors input elements. Each input element then gets the sum of its own gradient and those of its copies in the
// border.
//
// `sums` is a copy of `out_delta`, in which the gradients of the border are added to those of the elements inside.
// After that, the part inside the border is the result. It is in fp32 for 16-bit types, unless `parameters` permit sums
// in 16 bits.
int backpropagate_copied_border(padding_gradients& gradients, uint32_t mode, const filter_parameters& parameters) {
  const VELTDataType in_type = gradients.in_delta.data_type;
  const VELTDataType out_type = gradients.out_delta.data_type;
  const bool must_sum_in_fp32 =
      (is_fp16_or_bf16(in_type) || is_fp16_or_bf16(out_type)) && !accumulates_in_16_bits(parameters);
  const VELTDataType sum_type = must_sum_in_fp32 ? data_type_of<float> : out_type;
  const call_scratch scratch(parameters, element_count(gradients.out_delta), element_bytes(sum_type));
  if (!scratch.data) return -1;

  const view sums = make_packed_view(gradients.out_delta, sum_type, scratch.data);
  const std::span amounts = std::span(gradients.amounts).first(sums.rank);
  constexpr bool accumulate_sums = false;
  for (size_t i = 0; i < gradients.batch_size; ++i) {
    if (copy_or_accumulate(sums, gradients.out_delta, accumulate_sums) != 0) return -1;
    if (accumulate_border_gradient(sums, amounts, mode) != 0) return -1;
    if (copy_inner_gradient(gradients.in_delta, sums, gradients) != 0) return -1;
    gradients.advance_to_next_item();
  }
  return 0;
}

// Computes the gradient of the padding layer's input (`in_delta`) from that of its output (`out_delta`), for a batch of
// tensors. Checks the arguments first, and converts the descriptors to views. Views and border sizes list the
// dimensions in the order of the descriptors ("layout order").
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

  padding_gradients batch = {.in_delta_stride = gradients.in_delta_stride,
                             .out_delta_stride = gradients.out_delta_stride,
                             .batch_size = call.batch_size,
                             .amounts = pad_amounts_in_layout_order(params),
                             .accumulate = is_accumulated_gradient(gradients.in_delta)};
  const bool fits_layer = make_view_in_layout_order(*gradients.in_delta, batch.in_delta) == 0 &&
                          make_view_in_layout_order(*gradients.out_delta, batch.out_delta) == 0 &&
                          has_expected_sizes(batch.in_delta, params.input) &&
                          has_expected_sizes(batch.out_delta, params.output);
  if (!fits_layer) return fail("the gradients' sizes are not those of the layer");
  if (params.mode == pad_constant) return backpropagate_constant_border(batch);
  return backpropagate_copied_border(batch, params.mode, filter.parameters);
}

void append_layer_summary(const filter_record& record, text<200>& summary) {
  const velt_graph_pad_params& params = as_padding_filter(record).params;
  summary.append("M:%d I:", static_cast<int>(params.mode));
  for (size_t k = 0; k < max_padded_rank; ++k) summary.append(" %zu", params.input.size[k]);
  summary.append(" P:");
  for (size_t k = 0; k < max_padded_rank; ++k) summary.append(" [%u %u]", params.lpad[k], params.rpad[k]);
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
