#include "ops/training/classic/loss_filter.h"

#include "foundation/element.h"
#include "foundation/filter_text.h"
#include "foundation/layout.h"
#include "ops/training/classic/descriptors.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <new>

namespace velt {
namespace {

bool is_loss_type(VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16; }

// Returns the number of sizes before the first missing one, which is 0.
size_t count_given_sizes(const VELTNDArrayDescriptor& d) {
  const size_t* const end = d.size + descriptor_size_count(d.layout);
  return static_cast<size_t>(std::find(d.size, end, size_t{0}) - d.size);
}

enum class checked_dimensions : uint8_t { all, longer_than_one };

// Whether the elements are contiguous: no stride may be larger than in packed data. Smaller strides, such as 0, stand
// for the default. A dimension with a single element doesn't need a stride, so its stride can be left unchecked.
bool is_contiguous(const VELTNDArrayDescriptor& d, checked_dimensions dimensions) {
  const size_t rank = descriptor_size_count(d.layout);
  const size_t given_rank = count_given_sizes(d);
  size_t packed_stride = 1;
  for (size_t k = 0; k < given_rank; ++k) {
    // Strides are always listed from the innermost dimension on. The sizes of row-major tensors end with it.
    const size_t size = is_first_major_layout(d.layout) ? d.size[rank - 1 - k] : d.size[k];
    const bool is_checked = dimensions == checked_dimensions::all || size > 1;
    if (is_checked && d.stride[k] > packed_stride) return false;
    packed_stride *= std::max<size_t>(size, 1);
  }
  return true;
}

// The functions named `check_...` return false after logging an error.

bool check_strides(const VELTNDArrayDescriptor& d) {
  if (d.layout == VELTDataLayoutVector) {
    if (d.stride[0] > 1) return log_error("VELT Loss Error: Input must be contiguous. stride0 must be 1 or 0");
    return true;
  }
  const bool are_elements_contiguous = is_contiguous(d, checked_dimensions::all);
  if (!are_elements_contiguous) return log_error("VELT Loss Error: Input tensors must be contiguous.");
  return true;
}

// Whether the classes, which are in dimension 2, are the outermost dimension. The kernels expect that the positions of
// a class are contiguous.
bool are_classes_outermost(const VELTNDArrayDescriptor& d) {
  constexpr size_t class_dimension = 2;
  const size_t rank = descriptor_size_count(d.layout);
  if (rank <= class_dimension || d.size[class_dimension] <= 1) return true;
  const auto is_single = [](size_t size) { return size <= 1; };
  // All dimensions outside of the classes must have a single element.
  if (is_first_major_layout(d.layout)) return std::all_of(d.size, d.size + class_dimension, is_single);
  return std::all_of(d.size + class_dimension + 1, d.size + rank, is_single);
}

// Returns true if the parameters of a YOLO loss are valid. Otherwise logs an error and returns false. The input is a
// grid of cells with `num_anchors` boxes each, and each box has `anchor_box_size` values.
bool check_yolo_parameters(const loss_layer_parameters& layer) {
  constexpr uint64_t values_before_classes = 5;  // x, y, width, height and objectness
  if (layer.o_desc.size[0] != 1)
    return log_error("VELT Yolo loss: Error out width (size[0]) must be 1 as yolo loss is always reduced");
  if (!layer.anchors) return log_error("VELT Loss: Error anchors is NULL");
  if (layer.grid_rows == 0) return log_error("VELT Loss: Error number of grid rows is 0");
  if (layer.grid_columns == 0) return log_error("VELT Loss: Error number of grid columns is 0");
  if (layer.num_anchors == 0) return log_error("VELT Loss: Error number of anchor boxes is 0");
  if (layer.anchor_box_size <= values_before_classes) return log_error("VELT Loss: Error anchor box size <= 5");
  if (layer.object_minimum_iou < 0) return log_error("VELT Loss: Error object minimum iou is negative");
  if (layer.no_object_maximum_iou < 0) return log_error("VELT Loss: Error no object maximum iou is negative");
  const std::optional<size_t> cell_count = checked_mul(layer.grid_rows, layer.grid_columns);
  const std::optional<size_t> box_count = checked_mul(cell_count, layer.num_anchors);
  const std::optional<size_t> width = checked_mul(box_count, layer.anchor_box_size);
  if (!width || layer.i_desc.size[0] != *width)
    return log_error("VELT Loss: Error input descriptor width (%zu) different from expected width of "
                     "grid_size*num_anchors*(5+num_+classes) (%zu)",
                     layer.i_desc.size[0], width.value_or(~size_t{0}));
  return true;
}

// Checks that the input of a cross entropy over classes has its classes in dimension 2, and that this is the outermost
// dimension if the order of the classes matters. Otherwise logs an error and returns false.
bool check_class_dimension(const loss_layer_parameters& layer) {
  if (layout_rank(layer.i_desc.layout) == 2)
    return log_error(
        "VELT Loss: Error a matrix has no dimension for classes. Pass a batch of vectors, or a tensor with the "
        "classes in size[2]");
  // The order of the classes doesn't matter for a categorical cross entropy that is reduced to a single value. It
  // matters for softmax, and for losses that aren't reduced.
  const bool needs_class_order =
      layer.function == VELTLossFunctionSoftmaxCrossEntropy || layer.reduction == VELTLossReductionNone;
  if (needs_class_order && !are_classes_outermost(layer.i_desc))
    return log_error("VELT Loss: Error classes in size[2] must be the slowest dimension. Pass slower ones as a batch");
  return true;
}

// Returns true if the parameters of a loss layer are valid. Otherwise logs an error and returns false. Losses are
// reduced to one value, unless the reduction is VELTLossReductionNone.
bool check_layer(const loss_layer_parameters& layer) {
  if (layer.function < VELTLossFunctionSoftmaxCrossEntropy || layer.function > VELTLossFunctionCategoricalCrossEntropy)
    return log_error("VELT Loss: Error unsupported loss function");
  if (layer.i_desc.size[0] == 0) return log_error("VELT Loss: Error Input width is 0");
  if (!is_loss_type(layer.i_desc.data_type))
    return log_error("VELT Loss: Error Input must be VELTDataTypeFloat32 or VELTDataTypeBFloat16 type");
  if (!check_strides(layer.i_desc)) return false;
  const bool has_classes = layer.function == VELTLossFunctionSoftmaxCrossEntropy ||
                           layer.function == VELTLossFunctionCategoricalCrossEntropy;
  if (has_classes && !check_class_dimension(layer)) return false;
  if (layer.reduction > VELTLossReductionNonZeroWeightMean)
    return log_error("VELT Loss: Error unknown reduction function");
  if (!is_loss_type(layer.o_desc.data_type))
    return log_error("VELT Loss: Error output data type must be VELTDataTypeFloat32 or VELTDataTypeBFloat16");
  if (layer.reduction != VELTLossReductionNone && layer.o_desc.size[0] != 1)
    return log_error("VELT Loss: Error output size>1 is only allowed with reduction VELTLossReductionNone.");
  if (layer.function == VELTLossFunctionYolo) return check_yolo_parameters(layer);
  return true;
}

// Copies the parameters of a layer, and sets missing sizes and strides. Only reads the fields for YOLO if the layer has
// this loss, because all other callers may pass a shorter struct.
loss_layer_parameters copy_layer_with_defaults(const loss_layer_parameters& layer) {
  constexpr size_t common_size = offsetof(loss_layer_parameters, label_smoothing) + sizeof(layer.label_smoothing);
  const size_t given_size = layer.function == VELTLossFunctionYolo ? sizeof layer : common_size;
  loss_layer_parameters layer_with_defaults{};
  std::memcpy(&layer_with_defaults, &layer, given_size);
  set_missing_sizes_and_strides(layer_with_defaults.i_desc);
  set_missing_sizes_and_strides(layer_with_defaults.o_desc);
  return layer_with_defaults;
}

// Returns the number of elements, or nullopt after an overflow.
std::optional<size_t> count_elements(const VELTNDArrayDescriptor& d) {
  std::optional<size_t> count = 1;
  for (size_t k = 0; k < count_given_sizes(d); ++k) count = checked_mul(count, d.size[k]);
  return count;
}

// The texts that differ between the error messages of forward and backward calls.
struct call_message_parts { const char *prefix, *in_name, *width_name; };
constexpr call_message_parts forward_messages = {
    .prefix = "VELT Loss", .in_name = "in pointer", .width_name = "i_desc.size[0] or Tensor size"};
constexpr call_message_parts backward_messages = {
    .prefix = "VELT Loss Backward", .in_name = "in", .width_name = "i_desc.size[0]"};

// Checks the arguments that forward and backward calls have in common. Batch items must be at least `min_stride`
// elements apart. `message_parts` has the words that differ between the messages of both calls.
bool check_call_arguments(const call_message_parts& message_parts, const filter_call& call, const void* labels,
                          size_t labels_stride, loss_weights weights, size_t min_stride) {
  if (call.batch_size == 0) return log_error("%s: Error batch_size is 0", message_parts.prefix);
  if (!call.in) return log_error("%s: Error %s is NULL", message_parts.prefix, message_parts.in_name);
  if (call.batch_size != 1 && call.in_stride < min_stride)
    return log_error("%s: Error in_stride is smaller than %s", message_parts.prefix, message_parts.width_name);
  if (!labels) return log_error("%s: Error labels is NULL", message_parts.prefix);
  if (labels_stride < min_stride)
    return log_error("%s: Error labels_stride is smaller than %s", message_parts.prefix, message_parts.width_name);
  if (weights.count != 0 && !weights.data)
    return log_error("%s: Error weights_size>0 but weights pointer is NULL", message_parts.prefix);
  return true;
}

// Checks the descriptor of a gradient, which must have the memory layout of the input. The descriptor may describe a
// single batch item or the whole batch. For a whole batch, only the first stride is checked, because the gradient is
// written with the layout of the input in any case. `invalid_text` is the word for "invalid" in the error message.
bool check_gradient_descriptor(const char* prefix, const char* name, const char* invalid_text,
                               const VELTNDArrayDescriptor& delta, const VELTNDArrayDescriptor& in_descriptor) {
  if (validate_ndarray_descriptor(delta) != 0)
    return log_error("%s: Error %s descriptor is %s", prefix, name, invalid_text);
  if (delta.data_type != no_data_type && delta.data_type != in_descriptor.data_type)
    return log_error("%s: Error %s must have the type of the input", prefix, name);
  const bool describes_batch_item =
      delta.layout == in_descriptor.layout &&
      std::equal(in_descriptor.size, in_descriptor.size + descriptor_size_count(in_descriptor.layout), delta.size);
  const bool has_strided_items = describes_batch_item && !is_contiguous(delta, checked_dimensions::longer_than_one);
  if (delta.stride[0] > 1 || has_strided_items)
    return log_error("%s: Error %s must be contiguous, such that stride[0] is 0 or 1", prefix, name);
  return true;
}

// Checks both gradients of a backward call.
bool check_gradients(const filter_gradients& gradients, const VELTNDArrayDescriptor& in_descriptor) {
  constexpr const char* prefix = backward_messages.prefix;
  const std::pair<const char*, const VELTNDArrayDescriptor*> named_gradients[] = {
      {"in_delta", gradients.in_delta}, {"out_delta", gradients.out_delta}};
  for (const auto& [name, delta] : named_gradients) {
    if (!delta) return log_error("%s: Error %s is NULL", prefix, name);
    if (!check_gradient_descriptor(prefix, name, "illegal", *delta, in_descriptor)) return false;
  }
  return true;
}

// There may be no weight, a single one, one for each batch item, or one for each element.
bool is_valid_weight_count(const loss_filter& filter, size_t batch_size, size_t count) {
  return count <= 1 || count == batch_size || count == batch_size * filter.input_width;
}

enum class common_data_type { fp32, bf16, mixed };
common_data_type find_common_data_type(const loss_layer_parameters& layer) {
  if (layer.i_desc.data_type != layer.o_desc.data_type) return common_data_type::mixed;
  return layer.i_desc.data_type == VELTDataTypeFloat32 ? common_data_type::fp32 : common_data_type::bf16;
}

int apply_yolo_loss(const loss_filter& filter, const loss_call& call) {
  if (call.weights.count != 0)
    return report_failure_if_verbose(
        "VELT Loss: Error yolo weight_size value must be 0, use yolo specific weight factors during filter create");
  if (find_common_data_type(filter.layer) != common_data_type::fp32)
    return report_failure_with_errno("VELT Yolo loss: input and output data type must be VELTDataTypeFloat32");
  return compute_yolo_loss(filter, call);
}

// Applies any loss except YOLO.
int apply_weighted_loss(const loss_filter& filter, const loss_call& call) {
  const bool is_softmax = filter.layer.function == VELTLossFunctionSoftmaxCrossEntropy;
  if (!is_valid_weight_count(filter, call.batch_size, call.weights.count))
    return report_failure_if_verbose(
        is_softmax ? "VELT Loss Error: weight_size value must be 0,1 batch_size, or batch_size*input_width for softmax"
                   : "VELT Loss Error: weight_size value must be 0,1 batch_size, or batch_size*input_width for "
                     "sigmoid/categorical cross entropy, mse, mae, log, hinge, and huber");
  if (find_common_data_type(filter.layer) == common_data_type::mixed)
    return report_failure_with_errno(is_softmax ? "VELT Loss Error: data type not supported for softmax\n"
                                                : "VELT Loss Error: data type not supported\n");
  return compute_losses(filter, call);
}

}  // namespace

const filter_functions loss_family = {
    .destroy = free_filter<loss_filter>,
    .log_call = [](const filter_record&, const filter_call&, const char* call_text) {
      constexpr const char* no_details = "";
      constexpr const filter_parameters* no_parameters = nullptr;
      log_dump_line("VELT LOSS ", no_details, call_text, no_parameters);
    },
};

// Creates a loss layer. Returns null and logs an error if the parameters are invalid or memory is exhausted.
loss_filter* create_loss_filter(const loss_layer_parameters& layer, const filter_parameters* parameters) {
  if (!check_layer(layer)) return nullptr;
  const loss_layer_parameters layer_with_defaults = copy_layer_with_defaults(layer);
  const std::optional<size_t> item_elements = count_elements(layer_with_defaults.i_desc);
  if (!item_elements) return report_failure_with_errno<nullptr>("VELT Loss Error: Input tensors must be contiguous.");
  const loss_filter filter{
      {filter_type::loss}, layer_with_defaults, copy_filter_parameters(parameters), *item_elements};
  const bool is_reduced = layer.reduction != VELTLossReductionNone || layer.function == VELTLossFunctionYolo;
  const bool is_output_described = layer.o_desc.size[0] != 0;            // callers may leave the sizes out
  const bool has_single_output = is_output_described && count_elements(layer_with_defaults.o_desc) == size_t{1};
  if (!is_reduced && has_single_output && count_losses(filter) > 1)
    return report_failure_with_errno<nullptr>("VELT Loss: Error an output of one element needs a reduction");
  void* const memory = filter_alloc(parameters, sizeof(loss_filter));
  if (!memory) return report_failure_with_errno<nullptr>("VELT Loss: memory allocation failed");
  return new (memory) loss_filter(filter);
}

// Computes the loss of a batch, and also its gradient if `in_delta` isn't null. Returns 0 on success. Otherwise logs an
// error and returns -1.
int loss_filter_apply_batch(const loss_filter& filter, const filter_call& call, const void* labels,
                            size_t labels_stride, loss_weights weights, const VELTNDArrayDescriptor* in_delta,
                            size_t in_delta_stride) {
  const loss_layer_parameters& layer = filter.layer;
  if (!check_call_arguments(forward_messages, call, labels, labels_stride, weights, filter.input_width)) return -1;
  if (weights.count == 0 && weights.data)
    log_verbose_message("VELT Loss: Warning weight_size==0 but weight pointer is not NULL. Weight pointer is ignored.");
  if (!call.out) return report_failure_with_errno("VELT Loss: Error out is NULL");
  if (in_delta && !check_gradient_descriptor("VELT Loss", "in_delta", "ilegal", *in_delta, layer.i_desc)) return -1;
  const loss_call loss_arguments = {
      .batch_size = call.batch_size,
      .in = call.in,
      .in_stride = call.in_stride,
      .labels = labels,
      .labels_stride = labels_stride,
      .weights = weights,
      .out = call.out,
      .in_delta = in_delta,
      .in_delta_stride = in_delta_stride};
  if (layer.function == VELTLossFunctionYolo) return apply_yolo_loss(filter, loss_arguments);
  return apply_weighted_loss(filter, loss_arguments);
}

// Computes the gradient of the loss, multiplied by the incoming gradient `gradients.out_delta`. Returns 0 on success.
// Otherwise logs an error and returns -1.
int loss_filter_apply_backward_batch(const loss_filter& filter, const filter_call& call,
                                     const filter_gradients& gradients, const void* labels, size_t labels_stride,
                                     loss_weights weights) {
  const loss_layer_parameters& layer = filter.layer;
  if (!check_call_arguments(backward_messages, call, labels, labels_stride, weights, layer.i_desc.size[0])) return -1;
  if (weights.count == 0 && weights.data)
    log_verbose_message("VELT Loss Warning: weight_size==0 but weight pointer is not NULL. Weight pointer is ignored.");
  const bool is_yolo = layer.function == VELTLossFunctionYolo;
  if (!is_yolo && !is_valid_weight_count(filter, call.batch_size, weights.count))
    return report_failure_if_verbose(
        "VELT Loss Backward Error: weight_size value must be 0,1 batch_size, or batch_size*input_width for "
        "softmax/sigmoid/categorical cross entropy, mse, mae, log, hinge, and huber");
  if (!check_gradients(gradients, layer.i_desc)) return -1;
  // The forward call computes the gradient of a YOLO loss, so there is nothing to do. This is logged, but no failure.
  if (is_yolo) return report_failure<0>("VELT Loss: unsupported loss backward function");
  if (find_common_data_type(layer) == common_data_type::mixed)
    return report_failure_with_errno("VELT Loss: data type not supported\n");
  const loss_call loss_arguments = {
      .batch_size = call.batch_size,
      .in = call.in,
      .in_stride = call.in_stride,
      .labels = labels,
      .labels_stride = labels_stride,
      .weights = weights,
      .in_delta = gradients.in_delta,
      .in_delta_stride = gradients.in_delta_stride,
      .out_delta = gradients.out_delta,
      .out_delta_stride = gradients.out_delta_stride};
  return compute_losses(filter, loss_arguments);
}

}  // namespace velt
