// The loss of a detector: a grid of cells, each with a box for every anchor. A box holds x, y, width, height, whether
// there is an object, and its classes.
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
  const float e = std::exp(-std::abs(x)), rest = e < 0x1p-10f ? e - 0.5f * e * e : std::log(1 + e);
  return std::max(x, 0.0f) - x * target + rest;
}

struct box {
  float x, y, width, height;
  float area() const { return width * height; }
};

// What two boxes share of what they cover together.
float overlap(const box& a, const box& b) {
  const auto side = [](float a, float wide_a, float b, float wide_b) {
    return std::max(0.0f, std::min(a + wide_a / 2, b + wide_b / 2) - std::max(a - wide_a / 2, b - wide_b / 2));
  };
  const float both = side(a.x, a.width, b.x, b.width) * side(a.y, a.height, b.y, b.height);
  return both / (a.area() + b.area() - both);
}

// What is known of an anchor in a cell with an object.
struct anchor_state {
  box predicted{};
  float target_width = 0, target_height = 0;   // logarithms of factors
  float fit = 0;                               // of the anchor's shape to the object's
  bool responsible = false, no_object = false;
};

// What the loss adds up over all boxes.
enum : size_t { centre_sum, size_sum, class_sum, object_sum, no_object_sum, sum_count };

class yolo_loss {
 public:
  yolo_loss(const loss_layer_parameters& layer, float* scratch)
      : layer_(layer),
        cells_(layer.grid_columns * layer.grid_rows),
        threshold_(layer.label_smoothing ? layer.label_smoothing : 1),
        softmax_(for_this_processor(loss_table).fp32[VELTLossFunctionSoftmaxCrossEntropy]),
        scratch_(scratch),
        anchors_(layer.num_anchors) {}

  // Forms the sums of all cells: add(range) adds those with these numbers.
  template <class F> void add_cells(size_t count, F&& add) { accumulate_sums(sums_, sum_count, count, add); }

  void add_cell(const float* in, const float* labels, float* gradient) {
    const bool has_object = labels[4] == 1;
    if (has_object) look_at_anchors(in, {labels[0], labels[1], labels[2], labels[3]});
    for (size_t a = 0; a < anchors_.size(); ++a) {
      const size_t at = a * layer_.anchor_box_size;
      float* const to = gradient ? gradient + at : nullptr;
      const bool responsible = has_object && anchors_[a].responsible;
      if (responsible) add_box(anchors_[a], in + at, labels, labels + at, to);
      add_objectness(has_object ? &anchors_[a] : nullptr, in[at + 4], labels[at + 4], to);
    }
  }

  float loss() const {
    const auto cells = static_cast<float>(cells_);
    return box_factor(layer_.scale_xy) * sums_[centre_sum] + box_factor(layer_.scale_wh) / 2 * sums_[size_sum] +
           (layer_.scale_object * sums_[object_sum] + layer_.scale_no_object * sums_[no_object_sum]) / cells +
           box_factor(layer_.scale_classification) * sums_[class_sum];
  }

  // The gradients of boxes and classes are divided by how many boxes there were: known at the end only.
  void scale_cell(const float* labels, float* gradient) const {
    if (!(labels[4] > 0)) return;
    for (size_t a = 0; a < anchors_.size(); ++a, gradient += layer_.anchor_box_size)
      for (size_t i = 0; i < layer_.anchor_box_size; ++i)
        if (i != 4)
          gradient[i] *= i < 2   ? box_factor(layer_.scale_xy)
                         : i < 4 ? box_factor(layer_.scale_wh) / 2
                                 : box_factor(layer_.scale_classification);
  }

 private:
  float box_factor(float scale) const {
    return responsible_ == 0 ? 0 : scale / static_cast<float>(responsible_);
  }

  void look_at_anchors(const float* in, const box& object) {
    for (size_t a = 0; a < anchors_.size(); ++a, in += layer_.anchor_box_size) {
      const float width = layer_.anchors[2 * a], height = layer_.anchors[2 * a + 1];
      anchor_state& anchor = anchors_[a];
      anchor.predicted = {sigmoid(in[0]), sigmoid(in[1]), width * std::exp(in[2]), height * std::exp(in[3])};
      anchor.target_width = std::log(object.width / width + 1e-5f);
      anchor.target_height = std::log(object.height / height + 1e-5f);
      anchor.fit = overlap({0, 0, width, height}, {0, 0, object.width, object.height});
      anchor.responsible = anchor.fit > layer_.object_minimum_iou;
      anchor.no_object = layer_.no_object_maximum_iou > anchor.fit;
    }
    const auto by_fit = [](const anchor_state& a, const anchor_state& b) { return a.fit < b.fit; };
    const anchor_state& best = *std::ranges::max_element(anchors_, by_fit);
    if (!best.responsible) {
      const float fit = best.fit;
      for (anchor_state& each : anchors_)
        if (each.fit == fit) each.responsible = true, each.no_object = false;
    }
    responsible_ += static_cast<size_t>(std::ranges::count_if(anchors_, &anchor_state::responsible));
    object_ = object;
  }

  void add_box(const anchor_state& anchor, const float* in, const float* cell, const float* labels, float* gradient) {
    const float x = anchor.predicted.x, y = anchor.predicted.y, dx = x - cell[0], dy = y - cell[1],
                dw = in[2] - anchor.target_width, dh = in[3] - anchor.target_height;
    sums_[centre_sum] += dx * dx + dy * dy;
    sums_[size_sum] += huber(dw) + huber(dh);
    if (gradient) {
      gradient[0] = 2 * dx * x * (1 - x);
      gradient[1] = 2 * dy * y * (1 - y);
      gradient[2] = std::clamp(dw, -threshold_, threshold_);
      gradient[3] = std::clamp(dh, -threshold_, threshold_);
    }
    const loss_item box_classes = {.classes = layer_.anchor_box_size - 5,
                                   .positions = 1,
                                   .x = in + 5,
                                   .labels = labels + 5,
                                   .weights = nullptr,
                                   .one_weight = true,
                                   .gradient = gradient ? gradient + 5 : nullptr,
                                   .scratch = scratch_};
    sums_[class_sum] += softmax_(box_classes, {0, 1});
  }

  float huber(float d) const {
    const float size = std::abs(d);
    return size <= threshold_ ? 0.5f * d * d : threshold_ * (size - 0.5f * threshold_);
  }

  // `anchor` is null in a cell without an object: there every box counts as empty, and its label is the target.
  void add_objectness(const anchor_state* anchor, float x, float label, float* gradient) {
    float target = label == 1 && layer_.rescore && anchor ? overlap(anchor->predicted, object_) : label;
    if (anchor && target > 0 && anchor->no_object) target = 0;
    const bool has_object = anchor && anchor->responsible;
    if (anchor && !has_object && !anchor->no_object) return;
    sums_[has_object ? object_sum : no_object_sum] += binary_cross_entropy(x, target);
    if (gradient)
      gradient[4] = (sigmoid(x) - target) * (has_object ? layer_.scale_object : layer_.scale_no_object) /
                    static_cast<float>(cells_);
  }

  const loss_layer_parameters& layer_;
  const size_t cells_;
  const float threshold_;                      // of Huber's loss for sizes
  const loss_kernel softmax_;
  float* const scratch_;
  std::vector<anchor_state> anchors_;
  box object_{};
  float sums_[sum_count];
  size_t responsible_ = 0;                     // boxes that learn an object's
};

int compute(const loss_filter& filter, const loss_call& call, float* gradient, float* scratch) {
  const loss_layer_parameters& layer = filter.layer;
  const size_t cell = layer.num_anchors * layer.anchor_box_size, width = layer.i_desc.size[0],
               cells = width / cell;
  const auto each_cell = [&](range some, auto&& f) {
    size_t b = some.begin / cells, at = some.begin % cells * cell;
    for (size_t i = some.begin; i < some.end; ++i) {
      f(static_cast<const float*>(call.in) + b * call.in_stride + at,
        static_cast<const float*>(call.labels) + b * call.labels_stride + at,
        gradient ? gradient + b * call.in_delta_stride + at : nullptr);
      if ((at += cell) == width) at = 0, ++b;
    }
  };
  if (gradient)
    for (size_t b = 0; b < call.batch_size; ++b) std::fill_n(gradient + b * call.in_delta_stride, width, 0.0f);
  yolo_loss loss(layer, scratch);
  const range all{0, call.batch_size * cells};
  loss.add_cells(all.end, [&](range some) {
    each_cell(some, [&](const float* in, const float* labels, float* to) { loss.add_cell(in, labels, to); });
  });
  *static_cast<float*>(call.out) = loss.loss();
  if (gradient) each_cell(all, [&](const float*, const float* labels, float* to) { loss.scale_cell(labels, to); });
  return 0;
}

}  // namespace

int compute_yolo_loss(const loss_filter& filter, const loss_call& given) {
  const loss_layer_parameters& layer = filter.layer;
  if (layer.reduction != VELTLossReductionSum)
    return refuse_with_errno("VELT Yolo loss: Error yolo reduction type must be VELTLossReductionSum");
  const size_t width = layer.i_desc.size[0], classes = layer.anchor_box_size - 5;
  const call_memory scratch(filter.parameters, loss_scratch(VELTLossFunctionSoftmaxCrossEntropy, classes, 1),
                            sizeof(float));
  if (!scratch.data) return refuse_with_errno("VELT Yolo loss: malloc failed");
  auto* const to = given.in_delta ? static_cast<float*>(given.in_delta->data) : nullptr;
  const bool adds = accumulates(given.in_delta);
  if (!adds && to != given.in && to != given.labels)
    return compute(filter, given, to, static_cast<float*>(scratch.data));
  // What is there must not be scaled with the new gradient, nor cleared before it is read.
  loss_call call = given;
  call.in_delta_stride = width;
  const call_memory memory(filter.parameters, checked_mul(call.batch_size, width), sizeof(float));
  if (!memory.data) return refuse_with_errno("VELT Yolo loss: alloc failed");
  auto* const gradient = static_cast<float*>(memory.data);
  if (const int failure = compute(filter, call, gradient, static_cast<float*>(scratch.data))) return failure;
  for (size_t b = 0; b < call.batch_size; ++b)
    for (size_t i = 0; i < width; ++i) {
      float& delta = to[b * given.in_delta_stride + i];
      delta = adds ? delta + gradient[b * width + i] : gradient[b * width + i];
    }
  return 0;
}

}  // namespace velt
