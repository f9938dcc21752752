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

float sigmoid(float x) {
  if (x >= 0) return 1 / (1 + std::exp(-x));
  const float e = std::exp(x);
  return e / (e + 1);
}
float binary_cross_entropy(float x, float target) {
  const float e = std::exp(-std::abs(x)), log_term = e < 0x1p-10f ? e - 0.5f * e * e : std::log(1 + e);
  return std::max(x, 0.0f) - x * target + log_term;
}

struct box {
  float x, y, width, height;
  float area() const { return width * height; }
};

// Returns the intersection over union (IoU) of two boxes: the area that they share, divided by the area that they cover
// together.
float intersection_over_union(const box& a, const box& b) {
  const auto intersect_sides = [](float a, float size_a, float b, float size_b) {
    return std::max(0.0f, std::min(a + size_a / 2, b + size_b / 2) - std::max(a - size_a / 2, b - size_b / 2));
  };
  const float intersection =
      intersect_sides(a.x, a.width, b.x, b.width) * intersect_sides(a.y, a.height, b.y, b.height);
  return intersection / (a.area() + b.area() - intersection);
}

// Describes how well an anchor matches the object in a cell.
struct anchor_match {
  box predicted{};
  float target_width = 0, target_height = 0;   // logarithm of the object's size divided by the anchor's
  float shape_iou = 0;                         // IoU of anchor and object, if both had the same centre
  bool is_responsible = false, is_background = false;
};

// Indices of the sums that the YOLO loss consists of. Each is a sum over all boxes.
enum : size_t { centre_sum, size_sum, class_sum, object_sum, no_object_sum, sum_count };

class yolo_loss {
 public:
  yolo_loss(const loss_layer_parameters& layer, float* scratch)
      : layer_(layer),
        cell_count_(layer.grid_columns * layer.grid_rows),
        huber_threshold_(layer.label_smoothing ? layer.label_smoothing : 1),
        softmax_loss_(select_kernels_for_cpu(loss_table).fp32[VELTLossFunctionSoftmaxCrossEntropy]),
        scratch_(scratch),
        anchors_(layer.num_anchors) {}

  // Adds the losses of `count` cells to `sums_`. `add_cell_losses` is called with ranges of cells, and adds their
  // losses.
  template <class F> void accumulate_cell_losses(size_t count, F&& add_cell_losses) {
    accumulate_sums(sums_, sum_count, count, add_cell_losses);
  }

  void add_cell_loss(const float* in, const float* labels, float* gradient) {
    const bool has_object = labels[4] == 1;
    if (has_object) match_anchors(in, {labels[0], labels[1], labels[2], labels[3]});
    for (size_t anchor_index = 0; anchor_index < anchors_.size(); ++anchor_index) {
      const size_t offset = anchor_index * layer_.anchor_box_size;
      float* const box_gradient = gradient ? gradient + offset : nullptr;
      const bool is_responsible = has_object && anchors_[anchor_index].is_responsible;
      if (is_responsible) add_box_loss(anchors_[anchor_index], in + offset, labels, labels + offset, box_gradient);
      add_objectness_loss(has_object ? &anchors_[anchor_index] : nullptr, in[offset + 4], labels[offset + 4],
                          box_gradient);
    }
  }

  float total_loss() const {
    const auto cells_per_item = static_cast<float>(cell_count_);
    return average_over_boxes(layer_.scale_xy) * sums_[centre_sum] +
           average_over_boxes(layer_.scale_wh) / 2 * sums_[size_sum] +
           (layer_.scale_object * sums_[object_sum] + layer_.scale_no_object * sums_[no_object_sum]) / cells_per_item +
           average_over_boxes(layer_.scale_classification) * sums_[class_sum];
  }

  // Scales the gradients of a cell, except those of the objectness. The factor depends on the number of boxes that are
  // responsible for an object, which is only known after the last cell was added.
  void scale_cell_gradient(const float* labels, float* gradient) const {
    if (!(labels[4] > 0)) return;
    for (size_t anchor_index = 0; anchor_index < anchors_.size(); ++anchor_index, gradient += layer_.anchor_box_size)
      for (size_t i = 0; i < layer_.anchor_box_size; ++i)
        if (i != 4)
          gradient[i] *= i < 2   ? average_over_boxes(layer_.scale_xy)
                         : i < 4 ? average_over_boxes(layer_.scale_wh) / 2
                                 : average_over_boxes(layer_.scale_classification);
  }

 private:
  float average_over_boxes(float scale) const {
    return responsible_count_ == 0 ? 0 : scale / static_cast<float>(responsible_count_);
  }

  void match_anchors(const float* predictions, const box& labeled_box) {
    for (size_t anchor_index = 0; anchor_index < anchors_.size();
         ++anchor_index, predictions += layer_.anchor_box_size) {
      const float width = layer_.anchors[2 * anchor_index], height = layer_.anchors[2 * anchor_index + 1];
      anchor_match& anchor = anchors_[anchor_index];
      anchor.predicted = {sigmoid(predictions[0]), sigmoid(predictions[1]), width * std::exp(predictions[2]),
                          height * std::exp(predictions[3])};
      anchor.target_width = std::log(labeled_box.width / width + 1e-5f);
      anchor.target_height = std::log(labeled_box.height / height + 1e-5f);
      anchor.shape_iou = intersection_over_union({0, 0, width, height}, {0, 0, labeled_box.width, labeled_box.height});
      anchor.is_responsible = anchor.shape_iou > layer_.object_minimum_iou;
      anchor.is_background = layer_.no_object_maximum_iou > anchor.shape_iou;
    }
    const auto has_lower_iou = [](const anchor_match& a, const anchor_match& b) { return a.shape_iou < b.shape_iou; };
    const anchor_match& best = *std::ranges::max_element(anchors_, has_lower_iou);
    if (!best.is_responsible) {
      const float best_iou = best.shape_iou;
      for (anchor_match& anchor : anchors_)
        if (anchor.shape_iou == best_iou) anchor.is_responsible = true, anchor.is_background = false;
    }
    responsible_count_ += static_cast<size_t>(std::ranges::count_if(anchors_, &anchor_match::is_responsible));
    labeled_object_ = labeled_box;
  }

  void add_box_loss(const anchor_match& anchor, const float* predictions, const float* labeled_box, const float* labels,
                    float* gradient) {
    const float x = anchor.predicted.x, y = anchor.predicted.y, dx = x - labeled_box[0], dy = y - labeled_box[1],
                dw = predictions[2] - anchor.target_width, dh = predictions[3] - anchor.target_height;
    sums_[centre_sum] += dx * dx + dy * dy;
    sums_[size_sum] += huber(dw) + huber(dh);
    if (gradient) {
      gradient[0] = 2 * dx * x * (1 - x);
      gradient[1] = 2 * dy * y * (1 - y);
      gradient[2] = std::clamp(dw, -huber_threshold_, huber_threshold_);
      gradient[3] = std::clamp(dh, -huber_threshold_, huber_threshold_);
    }
    const loss_item box_classes = {.class_count = layer_.anchor_box_size - 5,
                                   .position_count = 1,
                                   .x = predictions + 5,
                                   .labels = labels + 5,
                                   .weights = nullptr,
                                   .has_single_weight = true,
                                   .gradient = gradient ? gradient + 5 : nullptr,
                                   .scratch = scratch_};
    sums_[class_sum] += softmax_loss_(box_classes, {0, 1});
  }

  float huber(float error) const {
    const float magnitude = std::abs(error);
    return magnitude <= huber_threshold_ ? 0.5f * error * error
                                         : huber_threshold_ * (magnitude - 0.5f * huber_threshold_);
  }

  // Adds the loss of a box's objectness, which is the logit for whether the box contains an object, and stores its
  // gradient. `anchor` is null if the cell has no object: then all boxes belong to the background, and the target is
  // the label.
  void add_objectness_loss(const anchor_match* anchor, float logit, float label, float* gradient) {
    float target =
        label == 1 && layer_.rescore && anchor ? intersection_over_union(anchor->predicted, labeled_object_) : label;
    if (anchor && target > 0 && anchor->is_background) target = 0;
    const bool has_object = anchor && anchor->is_responsible;
    if (anchor && !has_object && !anchor->is_background) return;
    sums_[has_object ? object_sum : no_object_sum] += binary_cross_entropy(logit, target);
    if (gradient)
      gradient[4] = (sigmoid(logit) - target) * (has_object ? layer_.scale_object : layer_.scale_no_object) /
                    static_cast<float>(cell_count_);
  }

  const loss_layer_parameters& layer_;
  const size_t cell_count_;
  const float huber_threshold_;                // threshold of the Huber loss for widths and heights
  const loss_kernel softmax_loss_;
  float* const scratch_;
  std::vector<anchor_match> anchors_;
  box labeled_object_{};
  float sums_[sum_count];
  size_t responsible_count_ = 0;               // number of boxes that are trained to predict an object
};

int compute_yolo_batch(const loss_filter& filter, const loss_call& call, float* gradient, float* scratch) {
  const loss_layer_parameters& layer = filter.layer;
  const size_t cell_elements = layer.num_anchors * layer.anchor_box_size, item_elements = layer.i_desc.size[0],
               cells_per_item = item_elements / cell_elements;
  const auto for_each_cell = [&](range cell_range, auto&& process_cell) {
    size_t batch_item = cell_range.begin / cells_per_item, offset = cell_range.begin % cells_per_item * cell_elements;
    for (size_t i = cell_range.begin; i < cell_range.end; ++i) {
      process_cell(static_cast<const float*>(call.in) + batch_item * call.in_stride + offset,
                   static_cast<const float*>(call.labels) + batch_item * call.labels_stride + offset,
                   gradient ? gradient + batch_item * call.in_delta_stride + offset : nullptr);
      if ((offset += cell_elements) == item_elements) offset = 0, ++batch_item;
    }
  };
  if (gradient)
    for (size_t batch_item = 0; batch_item < call.batch_size; ++batch_item)
      std::fill_n(gradient + batch_item * call.in_delta_stride, item_elements, 0.0f);
  yolo_loss loss(layer, scratch);
  const range all_cells{0, call.batch_size * cells_per_item};
  loss.accumulate_cell_losses(all_cells.end, [&](range cell_range) {
    for_each_cell(cell_range, [&](const float* in, const float* labels, float* cell_gradient) {
      loss.add_cell_loss(in, labels, cell_gradient);
    });
  });
  *static_cast<float*>(call.out) = loss.total_loss();
  if (gradient)
    for_each_cell(all_cells, [&](const float*, const float* labels, float* cell_gradient) {
      loss.scale_cell_gradient(labels, cell_gradient);
    });
  return 0;
}

}  // namespace

int compute_yolo_loss(const loss_filter& filter, const loss_call& original_call) {
  const loss_layer_parameters& layer = filter.layer;
  if (layer.reduction != VELTLossReductionSum)
    return report_failure_with_errno("VELT Yolo loss: Error yolo reduction type must be VELTLossReductionSum");
  const size_t width = layer.i_desc.size[0], class_count = layer.anchor_box_size - 5;
  const call_scratch scratch(filter.parameters, loss_scratch_size(VELTLossFunctionSoftmaxCrossEntropy, class_count, 1),
                             sizeof(float));
  if (!scratch.data) return report_failure_with_errno("VELT Yolo loss: malloc failed");
  auto* const in_delta = original_call.in_delta ? static_cast<float*>(original_call.in_delta->data) : nullptr;
  const bool is_accumulated = is_accumulated_gradient(original_call.in_delta);
  if (!is_accumulated && in_delta != original_call.in && in_delta != original_call.labels)
    return compute_yolo_batch(filter, original_call, in_delta, static_cast<float*>(scratch.data));
  // The gradient is computed in a separate buffer in two cases. If it is accumulated, the old values must not be
  // scaled. If it overwrites an input, this input must be read first.
  loss_call call = original_call;
  call.in_delta_stride = width;
  const call_scratch memory(filter.parameters, checked_mul(call.batch_size, width), sizeof(float));
  if (!memory.data) return report_failure_with_errno("VELT Yolo loss: alloc failed");
  auto* const gradient = static_cast<float*>(memory.data);
  if (const int status = compute_yolo_batch(filter, call, gradient, static_cast<float*>(scratch.data))) return status;
  for (size_t batch_item = 0; batch_item < call.batch_size; ++batch_item)
    for (size_t i = 0; i < width; ++i) {
      float& delta = in_delta[batch_item * original_call.in_delta_stride + i];
      delta = is_accumulated ? delta + gradient[batch_item * width + i] : gradient[batch_item * width + i];
    }
  return 0;
}

}  // namespace velt
