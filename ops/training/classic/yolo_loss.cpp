// Computes the YOLO loss, which trains object detectors. The network's output is a grid of cells. Each cell has a box
// for every anchor (a box with a typical width and height). A box has x, y, width, height, a logit for whether it
// contains an object, and a logit for each class.
#include "foundation/precise_sums.h"
#include "kernels/training/losses.h"
#include "ops/training/classic/loss_filter.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace velt {
namespace {

// The values of a box, in predictions, labels and gradients. The classes follow.
enum box_value : size_t { centre_x, centre_y, width, height, objectness, first_class };

float sigmoid(float x) {
  if (x >= 0) return 1 / (1 + std::exp(-x));
  const float e = std::exp(x);
  return e / (e + 1);
}

// Returns the binary cross entropy of a logit x: max(x, 0) - x * target + log(1 + e^-|x|).
float binary_cross_entropy(float x, float target) {
  const float e = std::exp(-std::abs(x));
  // A small e would be lost in the sum 1 + e, so the first terms of the Taylor series are used instead.
  const float log_one_plus_e = e < 0x1p-10f ? e - 0.5f * e * e : std::log(1 + e);
  return std::max(x, 0.0f) - x * target + log_one_plus_e;
}

struct box {
  float x = 0, y = 0, width, height;             // x and y are the centre
  float area() const { return width * height; }
};

// Returns the length that two intervals have in common. Both are given by their centre and their length.
float intersection_length(float centre_a, float length_a, float centre_b, float length_b) {
  const float end = std::min(centre_a + length_a / 2, centre_b + length_b / 2);
  const float begin = std::max(centre_a - length_a / 2, centre_b - length_b / 2);
  return std::max(0.0f, end - begin);
}

// Returns the intersection over union (IoU) of two boxes: the area that they share, divided by the area that they cover
// together.
float intersection_over_union(const box& a, const box& b) {
  const float intersection =
      intersection_length(a.x, a.width, b.x, b.width) * intersection_length(a.y, a.height, b.y, b.height);
  return intersection / (a.area() + b.area() - intersection);
}

// Describes how well an anchor matches the object in a cell.
struct anchor_match {
  box predicted{};
  float target_width = 0, target_height = 0;   // logarithm of the object's size divided by the anchor's
  float shape_iou = 0;                         // IoU of anchor and object, if both had the same centre
  // Whether the box is trained to predict the object, and whether it is trained to predict that there is none. Neither
  // is the case for a moderate IoU.
  bool is_responsible = false, is_background = false;
};

// The input, labels and gradient of a cell: a box for each anchor. The gradient is null if it isn't needed.
struct cell_data { const float *in, *labels; float* gradient; };

// Indices of the sums that the YOLO loss consists of. Each is a sum over all boxes.
enum sum_index : size_t { centre_sum, size_sum, class_sum, object_sum, no_object_sum, sum_count };

class yolo_loss {
 public:
  yolo_loss(const loss_layer_parameters& layer, float* scratch)
      : layer_(layer),
        cell_count_(layer.grid_columns * layer.grid_rows),
        huber_threshold_(layer.label_smoothing ? layer.label_smoothing : 1),
        softmax_loss_(select_kernels_for_cpu(loss_table).fp32[VELTLossFunctionSoftmaxCrossEntropy]),
        scratch_(scratch),
        anchors_(layer.num_anchors) {}

  // Sums the losses of all cells, and stores their gradients, which `scale_cell_gradient` must scale afterwards.
  // get_cell(i) returns the data of cell i.
  template <class F> void sum_cell_losses(size_t cell_count, const F& get_cell) {
    accumulate_sums(sums_, sum_count, cell_count, [&](range cells) {
      for (size_t i = cells.begin; i < cells.end; ++i) add_cell_loss(get_cell(i));
    });
  }

  float total_loss() const {
    const auto cells_per_item = static_cast<float>(cell_count_);
    return average_over_boxes(layer_.scale_xy) * sums_[centre_sum] +
           average_over_boxes(layer_.scale_wh) / 2 * sums_[size_sum] +
           (layer_.scale_object * sums_[object_sum] + layer_.scale_no_object * sums_[no_object_sum]) / cells_per_item +
           average_over_boxes(layer_.scale_classification) * sums_[class_sum];
  }

  // Multiplies the gradients of a cell by the scales of their losses. Those of the objectness have been scaled before.
  // `average_over_boxes` divides a scale by the number of boxes that are responsible for an object, which is only known
  // after the last cell was added. In cells without an object, the other gradients are 0.
  void scale_cell_gradient(const cell_data& cell) const {
    const bool may_have_object = cell.labels[objectness] > 0;
    if (!may_have_object) return;
    const float centre_scale = average_over_boxes(layer_.scale_xy);
    const float size_scale = average_over_boxes(layer_.scale_wh) / 2;    // the loss of sizes is halved in total_loss
    const float class_scale = average_over_boxes(layer_.scale_classification);
    for (size_t anchor_index = 0; anchor_index < anchors_.size(); ++anchor_index) {
      float* const box_gradient = cell.gradient + anchor_index * layer_.anchor_box_size;
      box_gradient[centre_x] *= centre_scale;
      box_gradient[centre_y] *= centre_scale;
      box_gradient[width] *= size_scale;
      box_gradient[height] *= size_scale;
      for (size_t i = first_class; i < layer_.anchor_box_size; ++i) box_gradient[i] *= class_scale;
    }
  }

 private:
  float average_over_boxes(float scale) const {
    return responsible_count_ == 0 ? 0 : scale / static_cast<float>(responsible_count_);
  }

  // Adds the losses of all boxes in a cell of the grid. The cell has a box for each anchor, and at most one object.
  void add_cell_loss(const cell_data& cell) {
    const bool has_object = cell.labels[objectness] == 1;
    // The first box has the position and size of the object.
    const box object = {
        .x = cell.labels[centre_x],
        .y = cell.labels[centre_y],
        .width = cell.labels[width],
        .height = cell.labels[height]};
    if (has_object) match_anchors(cell.in, object);
    for (size_t anchor_index = 0; anchor_index < anchors_.size(); ++anchor_index) {
      const size_t offset = anchor_index * layer_.anchor_box_size;
      const float* const predictions = cell.in + offset;
      const float* const labels = cell.labels + offset;
      float* const gradient = cell.gradient ? cell.gradient + offset : nullptr;
      if (has_object) add_matched_box_loss(anchors_[anchor_index], object, predictions, labels, gradient);
      else add_objectness_loss(no_object_sum, predictions[objectness], labels[objectness], gradient);
    }
  }

  // Compares all anchors with the object of a cell, and stores the results in `anchors_`.
  void match_anchors(const float* predictions, const box& object) {
    for (size_t i = 0; i < anchors_.size(); ++i)
      anchors_[i] = match_anchor(i, predictions + i * layer_.anchor_box_size, object);
    // If no anchor is similar enough to the object, the most similar ones are responsible for it.
    const auto has_lower_iou = [](const anchor_match& a, const anchor_match& b) { return a.shape_iou < b.shape_iou; };
    const anchor_match best = *std::ranges::max_element(anchors_, has_lower_iou);
    if (!best.is_responsible) {
      for (anchor_match& anchor : anchors_) {
        if (anchor.shape_iou != best.shape_iou) continue;
        anchor.is_responsible = true;
        anchor.is_background = false;
      }
    }
    responsible_count_ += static_cast<size_t>(std::ranges::count_if(anchors_, &anchor_match::is_responsible));
  }

  // Compares an anchor, which is a typical box size, and the box predicted for it with the object of a cell.
  anchor_match match_anchor(size_t anchor_index, const float* predictions, const box& object) const {
    constexpr float epsilon = 1e-5f;             // keeps the logarithms of the sizes finite
    const float* const anchor_size = layer_.anchors + 2 * anchor_index;
    const box anchor = {.width = anchor_size[0], .height = anchor_size[1]};
    const box centred_object = {.width = object.width, .height = object.height};
    const float shape_iou = intersection_over_union(anchor, centred_object);
    return {
        .predicted = {
            .x = sigmoid(predictions[centre_x]),
            .y = sigmoid(predictions[centre_y]),
            .width = anchor.width * std::exp(predictions[width]),
            .height = anchor.height * std::exp(predictions[height])},
        .target_width = std::log(object.width / anchor.width + epsilon),
        .target_height = std::log(object.height / anchor.height + epsilon),
        .shape_iou = shape_iou,
        .is_responsible = shape_iou > layer_.object_minimum_iou,
        .is_background = shape_iou < layer_.no_object_maximum_iou};
  }

  // Adds the losses of a box in a cell that has an object.
  void add_matched_box_loss(const anchor_match& anchor, const box& object, const float* predictions,
                            const float* labels, float* gradient) {
    if (anchor.is_responsible) {
      add_shape_loss(anchor, object, predictions, gradient);
      add_class_loss(predictions, labels, gradient);
    }
    if (!anchor.is_responsible && !anchor.is_background) return;
    float target = labels[objectness];
    if (layer_.rescore && target == 1) target = intersection_over_union(anchor.predicted, object);
    if (anchor.is_background && target > 0) target = 0;
    add_objectness_loss(anchor.is_responsible ? object_sum : no_object_sum, predictions[objectness], target, gradient);
  }

  // Adds the losses of a box's position and size: squared errors of the centre, and Huber losses of the logarithms of
  // width and height. Also stores their gradients. The centre is a sigmoid of the predicted values, and the derivative
  // of a sigmoid x is x * (1 - x).
  void add_shape_loss(const anchor_match& anchor, const box& object, const float* predictions, float* gradient) {
    const float x = anchor.predicted.x, y = anchor.predicted.y;
    const float x_error = x - object.x, y_error = y - object.y;
    const float width_error = predictions[width] - anchor.target_width;
    const float height_error = predictions[height] - anchor.target_height;
    sums_[centre_sum] += x_error * x_error + y_error * y_error;
    sums_[size_sum] += huber(width_error) + huber(height_error);
    if (!gradient) return;
    gradient[centre_x] = 2 * x_error * x * (1 - x);
    gradient[centre_y] = 2 * y_error * y * (1 - y);
    gradient[width] = std::clamp(width_error, -huber_threshold_, huber_threshold_);
    gradient[height] = std::clamp(height_error, -huber_threshold_, huber_threshold_);
  }

  void add_class_loss(const float* predictions, const float* labels, float* gradient) {
    const loss_item box_classes = {.class_count = layer_.anchor_box_size - first_class,
                                   .position_count = 1,
                                   .x = predictions + first_class,
                                   .labels = labels + first_class,
                                   .weights = nullptr,
                                   .has_single_weight = true,
                                   .gradient = gradient ? gradient + first_class : nullptr,
                                   .scratch = scratch_};
    constexpr range single_position{0, 1};
    sums_[class_sum] += softmax_loss_(box_classes, single_position);
  }

  float huber(float error) const {
    const float magnitude = std::abs(error);
    return magnitude <= huber_threshold_ ? 0.5f * error * error
                                         : huber_threshold_ * (magnitude - 0.5f * huber_threshold_);
  }

  // Adds the loss of a box's objectness, which is the logit for whether the box contains an object, to `object_sum` or
  // `no_object_sum`. Stores its gradient.
  void add_objectness_loss(sum_index sum, float logit, float target, float* gradient) {
    sums_[sum] += binary_cross_entropy(logit, target);
    if (!gradient) return;
    const float scale = sum == object_sum ? layer_.scale_object : layer_.scale_no_object;
    gradient[objectness] = (sigmoid(logit) - target) * scale / static_cast<float>(cell_count_);
  }

  const loss_layer_parameters& layer_;
  const size_t cell_count_;                    // number of cells in a batch item
  const float huber_threshold_;                // for widths and heights; YOLO layers have it in `label_smoothing`
  const loss_kernel softmax_loss_;
  float* const scratch_;
  std::vector<anchor_match> anchors_;          // the matches of the current cell, if it has an object
  float sums_[sum_count];
  size_t responsible_count_ = 0;               // number of boxes that are trained to predict an object
};

// Stores the loss of the batch in `call.out`. Also stores the gradient, if `gradient` isn't null; its batch items are
// `gradient_stride` elements apart.
void compute_yolo_batch(const loss_filter& filter, const loss_call& call, float* gradient, size_t gradient_stride,
                        float* scratch) {
  const loss_layer_parameters& layer = filter.layer;
  const size_t cells_per_item = layer.grid_rows * layer.grid_columns;
  const size_t cell_elements = layer.num_anchors * layer.anchor_box_size;
  const size_t cell_count = call.batch_size * cells_per_item;
  const auto get_cell = [&](size_t cell_index) -> cell_data {
    const size_t batch_item = cell_index / cells_per_item;
    const size_t offset = cell_index % cells_per_item * cell_elements;
    return {.in = static_cast<const float*>(call.in) + batch_item * call.in_stride + offset,
            .labels = static_cast<const float*>(call.labels) + batch_item * call.labels_stride + offset,
            .gradient = gradient ? gradient + batch_item * gradient_stride + offset : nullptr};
  };
  // Most boxes only get a gradient of their objectness, so the others are set to 0 first.
  if (gradient)
    for (size_t i = 0; i < cell_count; ++i) std::fill_n(get_cell(i).gradient, cell_elements, 0.0f);
  // `loss` keeps the sums of all losses, and the number of boxes that are trained to predict an object.
  yolo_loss loss(layer, scratch);
  loss.sum_cell_losses(cell_count, get_cell);
  *static_cast<float*>(call.out) = loss.total_loss();
  // The losses of positions, sizes and classes are averages over these boxes. So their gradients are divided by the
  // number of boxes, which is only known now, and multiplied by the layer's scale for each of these losses.
  if (gradient)
    for (size_t i = 0; i < cell_count; ++i) loss.scale_cell_gradient(get_cell(i));
}

// Computes the same as `compute_yolo_batch`, but stores the gradient in a separate buffer first. If it is accumulated,
// the old values must not be scaled. If it overwrites an input, this input must be read first. Returns 0 on success. If
// an allocation fails, logs an error and returns -1.
int compute_buffered_yolo_batch(const loss_filter& filter, const loss_call& call, float* in_delta, bool accumulates,
                                float* scratch) {
  const size_t item_elements = filter.layer.i_desc.size[0];
  const call_scratch gradient_buffer(filter.parameters, checked_mul(call.batch_size, item_elements), sizeof(float));
  if (!gradient_buffer.data) return report_failure_with_errno("VELT Yolo loss: alloc failed");
  auto* const gradient = static_cast<float*>(gradient_buffer.data);
  compute_yolo_batch(filter, call, gradient, item_elements, scratch);
  for (size_t batch_item = 0; batch_item < call.batch_size; ++batch_item) {
    const float* const item_gradient = gradient + batch_item * item_elements;
    float* const item_delta = in_delta + batch_item * call.in_delta_stride;
    for (size_t i = 0; i < item_elements; ++i)
      item_delta[i] = accumulates ? item_delta[i] + item_gradient[i] : item_gradient[i];
  }
  return 0;
}

}  // namespace

// Needs a separate buffer for the gradient if it is accumulated, or if it overwrites an input.
int compute_yolo_loss(const loss_filter& filter, const loss_call& call) {
  const loss_layer_parameters& layer = filter.layer;
  if (layer.reduction != VELTLossReductionSum)
    return report_failure_with_errno("VELT Yolo loss: Error yolo reduction type must be VELTLossReductionSum");
  const size_t class_count = layer.anchor_box_size - first_class;
  constexpr size_t position_count = 1;
  const call_scratch softmax_scratch(
      filter.parameters, loss_scratch_size(VELTLossFunctionSoftmaxCrossEntropy, class_count, position_count),
      sizeof(float));
  if (!softmax_scratch.data) return report_failure_with_errno("VELT Yolo loss: malloc failed");
  auto* const scratch = static_cast<float*>(softmax_scratch.data);

  auto* const in_delta = call.in_delta ? static_cast<float*>(call.in_delta->data) : nullptr;
  const bool accumulates = is_accumulated_gradient(call.in_delta);
  const bool overwrites_input = in_delta == call.in || in_delta == call.labels;
  if (in_delta && (accumulates || overwrites_input))
    return compute_buffered_yolo_batch(filter, call, in_delta, accumulates, scratch);
  compute_yolo_batch(filter, call, in_delta, call.in_delta_stride, scratch);
  return 0;
}

}  // namespace velt
