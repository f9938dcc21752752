#include "ops/training/classic/loss_filter.h"

#include "foundation/filter_text.h"
#include "foundation/layout.h"

#include <algorithm>
#include <cstddef>
#include <cstring>
#include <new>

namespace velt {
namespace {

bool is_loss_type(VELTDataType type) { return type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16; }
bool is_row_major(VELTDataLayout layout) { return (layout & 0x8001) == 0x8001; }

// Whether the elements are contiguous: no stride may be larger than in packed data. The strides of dimensions with
// sizes below `min_checked_size` don't matter.
bool is_contiguous(const VELTNDArrayDescriptor& d, size_t min_checked_size = 0) {
  size_t packed_stride = 1;
  for (size_t k = 0, rank = descriptor_size_count(d.layout); k < rank && d.size[k] != 0; ++k) {
    const size_t size = d.size[is_row_major(d.layout) ? rank - 1 - k : k];
    if (d.stride[k] > packed_stride && size >= min_checked_size) return false;
    packed_stride *= std::max<size_t>(size, 1);
  }
  return true;
}

bool check_strides(const VELTNDArrayDescriptor& d) {
  if (d.layout == VELTDataLayoutVector)
    return d.stride[0] <= 1 || log_error("VELT Loss Error: Input must be contiguous. stride0 must be 1 or 0");
  return is_contiguous(d) || log_error("VELT Loss Error: Input tensors must be contiguous.");
}

// Returns whether the classes are the outermost dimension. The kernels expect that the positions of a class are
// contiguous.
bool are_classes_outermost(const VELTNDArrayDescriptor& d) {
  const size_t rank = descriptor_size_count(d.layout);
  if (rank < 3 || d.size[2] <= 1) return true;
  const auto is_single = [](size_t size) { return size <= 1; };
  return is_row_major(d.layout) ? std::all_of(d.size, d.size + 2, is_single)
                                : std::all_of(d.size + 3, d.size + rank, is_single);
}

bool check_yolo_parameters(const loss_layer_parameters& layer) {
  if (layer.o_desc.size[0] != 1)
    return log_error("VELT Yolo loss: Error out width (size[0]) must be 1 as yolo loss is always reduced");
  if (!layer.anchors) return log_error("VELT Loss: Error anchors is NULL");
  if (layer.grid_rows == 0) return log_error("VELT Loss: Error number of grid rows is 0");
  if (layer.grid_columns == 0) return log_error("VELT Loss: Error number of grid columns is 0");
  if (layer.num_anchors == 0) return log_error("VELT Loss: Error number of anchor boxes is 0");
  if (layer.anchor_box_size <= 5) return log_error("VELT Loss: Error anchor box size <= 5");
  if (layer.object_minimum_iou < 0) return log_error("VELT Loss: Error object minimum iou is negative");
  if (layer.no_object_maximum_iou < 0) return log_error("VELT Loss: Error no object maximum iou is negative");
  const std::optional<size_t> cells = checked_mul(layer.grid_rows, layer.grid_columns),
                              boxes = checked_mul(cells, layer.num_anchors),
                              width = checked_mul(boxes, layer.anchor_box_size);
  return (width && layer.i_desc.size[0] == *width) ||
         log_error("VELT Loss: Error input descriptor width (%zu) different from expected width of "
                  "grid_size*num_anchors*(5+num_+classes) (%zu)",
                  layer.i_desc.size[0], width.value_or(~size_t{0}));
}

bool check_layer(const loss_layer_parameters& layer) {
  if (layer.function < VELTLossFunctionSoftmaxCrossEntropy || layer.function > VELTLossFunctionCategoricalCrossEntropy)
    return log_error("VELT Loss: Error unsupported loss function");
  if (layer.i_desc.size[0] == 0) return log_error("VELT Loss: Error Input width is 0");
  if (!is_loss_type(layer.i_desc.data_type))
    return log_error("VELT Loss: Error Input must be VELTDataTypeFloat32 or VELTDataTypeBFloat16 type");
  if (!check_strides(layer.i_desc)) return false;
  const bool has_classes = layer.function == VELTLossFunctionSoftmaxCrossEntropy ||
                           layer.function == VELTLossFunctionCategoricalCrossEntropy;
  if (has_classes && layout_rank(layer.i_desc.layout) == 2)
    return log_error(
        "VELT Loss: Error a matrix has no dimension for classes. Pass a batch of vectors, or a tensor with the "
        "classes in size[2]");
  // The order of the classes doesn't matter for a categorical cross entropy that is reduced to a single value. It
  // matters for softmax, and for losses that aren't reduced.
  const bool needs_class_order =
      layer.function == VELTLossFunctionSoftmaxCrossEntropy || layer.reduction == VELTLossReductionNone;
  if (has_classes && needs_class_order && !are_classes_outermost(layer.i_desc))
    return log_error("VELT Loss: Error classes in size[2] must be the slowest dimension. Pass slower ones as a batch");
  if (layer.reduction > VELTLossReductionNonZeroWeightMean)
    return log_error("VELT Loss: Error unknown reduction function");
  if (!is_loss_type(layer.o_desc.data_type))
    return log_error("VELT Loss: Error output data type must be VELTDataTypeFloat32 or VELTDataTypeBFloat16");
  if (layer.reduction != VELTLossReductionNone && layer.o_desc.size[0] != 1)
    return log_error("VELT Loss: Error output size>1 is only allowed with reduction VELTLossReductionNone.");
  return layer.function != VELTLossFunctionYolo || check_yolo_parameters(layer);
}

// Copies the parameters of a layer, and sets missing sizes and strides. Only reads the fields for YOLO if the layer has
// this loss, because all other callers may pass a shorter struct.
loss_layer_parameters copy_layer_with_defaults(const loss_layer_parameters& layer) {
  loss_layer_parameters layer_with_defaults{};
  constexpr size_t common_size = offsetof(loss_layer_parameters, label_smoothing) + sizeof(float);
  std::memcpy(&layer_with_defaults, &layer, layer.function == VELTLossFunctionYolo ? sizeof layer : common_size);
  for (VELTNDArrayDescriptor* d : {&layer_with_defaults.i_desc, &layer_with_defaults.o_desc})
    for (size_t k = 0; k < 5; ++k) {
      if (d->size[k] == 0) d->size[k] = 1;
      if (d->stride[k] == 0) d->stride[k] = k == 0 ? 1 : d->size[k - 1] * d->stride[k - 1];
    }
  return layer_with_defaults;
}

std::optional<size_t> count_elements(const VELTNDArrayDescriptor& d) {
  std::optional<size_t> count = 1;
  for (size_t k = 0; k < descriptor_size_count(d.layout) && d.size[k] != 0 && count; ++k)
    count = checked_mul(*count, d.size[k]);
  return count;
}

// The texts that differ between the error messages of forward and backward calls.
struct call_message_parts { const char *prefix, *in_name, *width_name; };
constexpr call_message_parts forward_messages = {"VELT Loss", "in pointer", "i_desc.size[0] or Tensor size"},
                             backward_messages = {"VELT Loss Backward", "in", "i_desc.size[0]"};

// Checks the arguments that forward and backward calls have in common. Returns false after logging an error. Batch
// items must be at least `min_stride` elements apart.
bool check_call_arguments(const call_message_parts& message_parts, const filter_call& call, const void* labels,
                          size_t labels_stride, loss_weights weights, size_t min_stride) {
  if (call.batch_size == 0) return log_error("%s: Error batch_size is 0", message_parts.prefix);
  if (!call.in) return log_error("%s: Error %s is NULL", message_parts.prefix, message_parts.in_name);
  if (call.batch_size != 1 && call.in_stride < min_stride)
    return log_error("%s: Error in_stride is smaller than %s", message_parts.prefix, message_parts.width_name);
  if (!labels) return log_error("%s: Error labels is NULL", message_parts.prefix);
  if (labels_stride < min_stride)
    return log_error("%s: Error labels_stride is smaller than %s", message_parts.prefix, message_parts.width_name);
  return weights.count == 0 || weights.data ||
         log_error("%s: Error weights_size>0 but weights pointer is NULL", message_parts.prefix);
}

// Checks the descriptor of a gradient, which must have the memory layout of the input. Returns false after logging an
// error. The descriptor may describe a single batch item or the whole batch.
bool check_gradient_descriptor(const char* prefix, const char* name, const char* invalid_text,
                               const VELTNDArrayDescriptor& delta, const VELTNDArrayDescriptor& in_descriptor) {
  if (validate_ndarray_descriptor(delta) != 0)
    return log_error("%s: Error %s descriptor is %s", prefix, name, invalid_text);
  if (delta.data_type != 0 && delta.data_type != in_descriptor.data_type)
    return log_error("%s: Error %s must have the type of the input", prefix, name);
  const bool describes_batch_item =
      delta.layout == in_descriptor.layout &&
      std::equal(in_descriptor.size, in_descriptor.size + descriptor_size_count(in_descriptor.layout), delta.size);
  return (delta.stride[0] <= 1 && (!describes_batch_item || is_contiguous(delta, 2))) ||
         log_error("%s: Error %s must be contiguous, such that stride[0] is 0 or 1", prefix, name);
}

bool is_valid_weight_count(const loss_filter& filter, size_t batch_size, size_t count) {
  return count <= 1 || count == batch_size || count == batch_size * filter.input_width;
}

enum class common_data_type { fp32, bf16, mixed };
common_data_type find_common_data_type(const loss_layer_parameters& layer) {
  if (layer.i_desc.data_type != layer.o_desc.data_type) return common_data_type::mixed;
  return layer.i_desc.data_type == VELTDataTypeFloat32 ? common_data_type::fp32 : common_data_type::bf16;
}

}  // namespace

const filter_functions loss_family = {
    .destroy = free_filter<loss_filter>,
    .log_call = [](const filter_record&, const filter_call&,
                   const char* about) { log_dump_line("VELT LOSS ", "", about, nullptr); },
};

loss_filter* create_loss_filter(const loss_layer_parameters& layer, const filter_parameters* parameters) {
  if (!check_layer(layer)) return nullptr;
  const loss_layer_parameters layer_with_defaults = copy_layer_with_defaults(layer);
  const std::optional<size_t> item_elements = count_elements(layer_with_defaults.i_desc);
  if (!item_elements) return report_failure_with_errno<nullptr>("VELT Loss Error: Input tensors must be contiguous.");
  const loss_filter filter{
      {filter_type::loss}, layer_with_defaults, copy_filter_parameters(parameters), *item_elements};
  if (layer_with_defaults.reduction == VELTLossReductionNone && layer_with_defaults.function != VELTLossFunctionYolo &&
      layer.o_desc.size[0] != 0 && count_elements(layer_with_defaults.o_desc) == size_t{1} && count_losses(filter) > 1)
    return report_failure_with_errno<nullptr>("VELT Loss: Error an output of one element needs a reduction");
  void* const memory = filter_alloc(parameters, sizeof(loss_filter));
  return memory ? new (memory) loss_filter(filter)
                : report_failure_with_errno<nullptr>("VELT Loss: memory allocation failed");
}

int loss_filter_apply_batch(const loss_filter& filter, const filter_call& call, const void* labels,
                            size_t labels_stride, loss_weights weights, const VELTNDArrayDescriptor* in_delta,
                            size_t in_delta_stride) {
  const loss_layer_parameters& layer = filter.layer;
  if (!check_call_arguments(forward_messages, call, labels, labels_stride, weights, filter.input_width)) return -1;
  if (weights.count == 0 && weights.data)
    log_verbose_message("VELT Loss: Warning weight_size==0 but weight pointer is not NULL. Weight pointer is ignored.");
  if (!call.out) return report_failure_with_errno("VELT Loss: Error out is NULL");
  if (in_delta && !check_gradient_descriptor("VELT Loss", "in_delta", "ilegal", *in_delta, layer.i_desc)) return -1;
  const loss_call loss_arguments = {call.batch_size, call.in, call.in_stride, labels, labels_stride, weights,
                                    call.out, in_delta, in_delta_stride, nullptr, 0};
  const common_data_type types = find_common_data_type(layer);
  if (layer.function == VELTLossFunctionYolo) {
    if (weights.count != 0)
      return report_failure_if_verbose(
          "VELT Loss: Error yolo weight_size value must be 0, use yolo specific weight factors during filter create");
    return types == common_data_type::fp32
               ? compute_yolo_loss(filter, loss_arguments)
               : report_failure_with_errno("VELT Yolo loss: input and output data type must be VELTDataTypeFloat32");
  }
  const bool is_softmax = layer.function == VELTLossFunctionSoftmaxCrossEntropy;
  if (!is_valid_weight_count(filter, call.batch_size, weights.count))
    return report_failure_if_verbose(
        is_softmax ? "VELT Loss Error: weight_size value must be 0,1 batch_size, or batch_size*input_width for softmax"
                   : "VELT Loss Error: weight_size value must be 0,1 batch_size, or batch_size*input_width for "
                     "sigmoid/categorical cross entropy, mse, mae, log, hinge, and huber");
  if (types == common_data_type::mixed)
    return report_failure_with_errno(is_softmax ? "VELT Loss Error: data type not supported for softmax\n"
                                                : "VELT Loss Error: data type not supported\n");
  return compute_losses(filter, loss_arguments);
}

int loss_filter_apply_backward_batch(const loss_filter& filter, const filter_call& call,
                                     const filter_gradients& gradients, const void* labels, size_t labels_stride,
                                     loss_weights weights) {
  constexpr const char* prefix = backward_messages.prefix;
  const loss_layer_parameters& layer = filter.layer;
  if (!check_call_arguments(backward_messages, call, labels, labels_stride, weights, layer.i_desc.size[0])) return -1;
  if (weights.count == 0 && weights.data)
    log_verbose_message("VELT Loss Warning: weight_size==0 but weight pointer is not NULL. Weight pointer is ignored.");
  const bool is_yolo = layer.function == VELTLossFunctionYolo;
  if (!is_yolo && !is_valid_weight_count(filter, call.batch_size, weights.count))
    return report_failure_if_verbose(
        "VELT Loss Backward Error: weight_size value must be 0,1 batch_size, or batch_size*input_width for "
        "softmax/sigmoid/categorical cross entropy, mse, mae, log, hinge, and huber");
  for (const auto& [name, delta] : {std::pair("in_delta", gradients.in_delta), {"out_delta", gradients.out_delta}}) {
    if (!delta) return report_failure_with_errno("%s: Error %s is NULL", prefix, name);
    if (!check_gradient_descriptor(prefix, name, "illegal", *delta, layer.i_desc)) return -1;
  }
  if (is_yolo) return report_failure<0>("VELT Loss: unsupported loss backward function");
  if (find_common_data_type(layer) == common_data_type::mixed)
    return report_failure_with_errno("VELT Loss: data type not supported\n");
  return compute_losses(filter, {call.batch_size, call.in, call.in_stride, labels, labels_stride, weights, nullptr,
                                 gradients.in_delta, gradients.in_delta_stride, gradients.out_delta,
                                 gradients.out_delta_stride});
}

}  // namespace velt
