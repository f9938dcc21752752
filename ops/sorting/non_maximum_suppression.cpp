// Non-maximum suppression: selects the boxes with the best scores, but skips boxes that overlap a selected box.
#include "graph/runtime/op_call.h"
#include "kernels/reduction/reduction.h"
#include "kernels/sorting/sort_indices.h"
#include "ops/sorting/records.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace velt {
namespace {

// The boxes or scores of one batch item. Each row is a box. A column is a coordinate of the boxes, or their score for a
// class.
template <class T> struct strided_table {
  T* data;
  ptrdiff_t row_stride, column_stride;
  T& element(size_t row, size_t column) const {
    return data[static_cast<ptrdiff_t>(row) * row_stride + static_cast<ptrdiff_t>(column) * column_stride];
  }
};

struct box { float x, y, width, height; };

float intersection_over_union(const box& a, const box& b) {
  const auto min_edge = [](float center, float size) { return center - 0.5f * size; };
  const auto max_edge = [](float center, float size) { return center + 0.5f * size; };
  const float left = std::max(min_edge(a.x, a.width), min_edge(b.x, b.width)),
              right = std::min(max_edge(a.x, a.width), max_edge(b.x, b.width)),
              top = std::max(min_edge(a.y, a.height), min_edge(b.y, b.height)),
              bottom = std::min(max_edge(a.y, a.height), max_edge(b.y, b.height));
  const float area_a = a.width * a.height, area_b = b.width * b.height;
  if (right < left || bottom < top || area_a == 0 || area_b == 0) return 0;
  const float intersection = (right - left) * (bottom - top);
  return intersection / (area_a + area_b - intersection);
}

struct nms_parameters {
  const velt_graph_nms_params& record;
  size_t box_count, class_count, max_selected;
  VELTDataType index_type;
};

// The parts of all tensors that belong to a single item of the batch, such as one image.
template <class T> struct batch_item {
  strided_table<T> boxes, scores, out_boxes, out_scores;
  std::byte* out_indices;
  ptrdiff_t index_stride;
  int32_t* selected_count;      // null if the count isn't an output
  T* best_scores;
  int32_t* sorted_boxes;
};

// Writes the best score of each box to `item.best_scores`. NaNs are ignored.
template <class T> void find_best_scores(const nms_parameters& params, const batch_item<T>& item) {
  reduction max_reduction;
  max_reduction.function = VELTReductionMax;
  max_reduction.reduced_axes = 0b10;
  max_reduction.input = matrix_view(item.scores.data, data_type_of<T>, params.box_count, params.class_count,
                                    item.scores.row_stride, item.scores.column_stride);
  max_reduction.output = matrix_view(item.best_scores, data_type_of<T>, params.box_count, 1, 1, 1);
  max_reduction.threads = 1;
  reduce(max_reduction);
}

// Returns the first class for which the box has its best score. Returns -1 if all scores are NaN or negative infinity.
template <class T> int32_t find_best_class(const nms_parameters& params, const batch_item<T>& item, size_t box_index) {
  const float best_score = to_float(item.best_scores[box_index]);
  for (size_t c = 0; best_score > -std::numeric_limits<float>::infinity() && c < params.class_count; ++c)
    if (to_float(item.scores.element(box_index, c)) == best_score) return static_cast<int32_t>(c);
  return -1;
}

// Appends the indices of the selected boxes to `selected`, the best one first. Returns false if an allocation fails.
template <class T>
bool select_boxes(const nms_parameters& params, const batch_item<T>& item, std::vector<size_t>& selected) {
  find_best_scores(params, item);
  if (!sort_indices(data_type_of<T>, params.box_count, item.best_scores, 1, item.sorted_boxes, 1, false)) return false;
  const auto round_to_type = [](float x) { return to_float(from_float<T>(x)); };
  const float min_score = round_to_type(params.record.score_threshold),
              max_iou = round_to_type(params.record.iou_threshold);
  const auto load_box = [&](size_t i) {
    const auto coordinate = [&](size_t k) { return to_float(item.boxes.element(i, k)); };
    return box{coordinate(0), coordinate(1), coordinate(2), coordinate(3)};
  };
  struct selected_box { box bounds; int32_t class_index; };
  std::vector<selected_box> selected_boxes;
  for (size_t k = 0; k < params.box_count && selected.size() < params.max_selected; ++k) {
    const auto i = static_cast<size_t>(item.sorted_boxes[k]);
    if (params.record.has_score_threshold && min_score > to_float(item.best_scores[i])) continue;
    const selected_box candidate{load_box(i),
                                 params.record.per_class_suppression ? find_best_class(params, item, i) : 0};
    const bool is_suppressed = std::ranges::any_of(selected_boxes, [&](const selected_box& better) {
      return candidate.class_index == better.class_index &&
             round_to_type(intersection_over_union(candidate.bounds, better.bounds)) >= max_iou;
    });
    if (is_suppressed) continue;
    selected.push_back(i);
    selected_boxes.push_back(candidate);
  }
  return true;
}

template <class T>
void write_selected_boxes(const nms_parameters& params, const batch_item<T>& item,
                          const std::vector<size_t>& selected) {
  for (size_t j = 0; j < params.max_selected; ++j) {
    const bool is_selected = j < selected.size();
    for (size_t k = 0; k < 4; ++k)
      item.out_boxes.element(j, k) = is_selected ? item.boxes.element(selected[j], k) : T{};
    for (size_t c = 0; c < params.class_count; ++c)
      item.out_scores.element(j, c) = is_selected ? item.scores.element(selected[j], c) : T{};
    const int32_t index = is_selected ? static_cast<int32_t>(selected[j]) : -1;
    std::memcpy(element_ptr(item.out_indices, params.index_type, static_cast<ptrdiff_t>(j) * item.index_stride), &index,
                element_bytes(params.index_type));
  }
  if (item.selected_count && params.max_selected) *item.selected_count = static_cast<int32_t>(selected.size());
}

}  // namespace

int execute_non_maximum_suppression_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_nms_params>(call);
  const bool has_count = record.has_n_selected;
  const auto load_view = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(call.context, tensor); };
  const view out_boxes = load_view(call.output(0)), out_scores = load_view(call.output(1)),
             out_indices = load_view(call.output(2)), count = has_count ? load_view(call.output(3)) : view{},
             best_scores = load_view(call.output(has_count ? 4 : 3)),
             sorted_boxes = load_view(call.output(has_count ? 5 : 4)), boxes = load_view(call.input(0)),
             scores = load_view(call.input(1));
  const size_t box_axis = record.has_score_threshold ? 1 : 2, column_axis = 3 - box_axis;
  const size_t batch_size = scores.size[0], box_count = scores.size[box_axis], class_count = scores.size[column_axis];
  if (boxes.size[0] != batch_size || boxes.size[box_axis] != box_count)
    return call.fail(error, "mismatching shapes for boxes and scores.");
  if (boxes.size[column_axis] != 4) return call.fail(error, "invalid shapes for boxes");
  const size_t max_selected = out_indices.size[1];
  const auto has_expected_shape = [&](const view& v, size_t columns) {
    return v.size[0] == batch_size && v.size[box_axis] == max_selected && v.size[column_axis] == columns;
  };
  if (!has_expected_shape(out_boxes, 4) || !has_expected_shape(out_scores, class_count) ||
      out_indices.size[0] != batch_size || max_selected != record.max_boxes ||
      (has_count && count.size[0] != batch_size) || best_scores.size[0] < box_count || sorted_boxes.size[0] < box_count)
    return -1;
  for (const view* v : {&out_boxes, &out_scores, &out_indices, &best_scores, &sorted_boxes, &boxes, &scores})
    if (!v->data && element_count(*v) != 0) return -1;
  if (has_count && batch_size && !count.data) return -1;

  const nms_parameters params{record, box_count, class_count, max_selected, out_indices.data_type};
  const auto execute = [&]<class T>(std::type_identity<T>) {
    for (size_t b = 0; b < batch_size; ++b) {
      const auto make_table = [&](const view& v) {
        return strided_table<T>{static_cast<T*>(v.data) + static_cast<ptrdiff_t>(b) * v.stride[0], v.stride[box_axis],
                                v.stride[column_axis]};
      };
      const batch_item<T> item = {
          make_table(boxes),
          make_table(scores),
          make_table(out_boxes),
          make_table(out_scores),
          element_ptr(out_indices, static_cast<ptrdiff_t>(b) * out_indices.stride[0]),
          out_indices.stride[1],
          has_count ? static_cast<int32_t*>(count.data) + static_cast<ptrdiff_t>(b) * count.stride[0] : nullptr,
          static_cast<T*>(best_scores.data),
          static_cast<int32_t*>(sorted_boxes.data)};
      std::vector<size_t> selected;
      if (!select_boxes(params, item, selected)) return -1;
      write_selected_boxes(params, item, selected);
    }
    return 0;
  };
  switch (boxes.data_type) {
    case VELTDataTypeFloat32: return execute(std::type_identity<float>{});
    case VELTDataTypeFloat16: return execute(std::type_identity<half>{});
    default: return execute(std::type_identity<bf16>{});   // bf16, since `is_valid_operation` rejects all other types
  }
}

}  // namespace velt
