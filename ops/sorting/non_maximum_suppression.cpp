// Non-maximum suppression: selects the boxes with the best scores, but skips boxes that overlap a selected box.
#include "foundation/call_memory.h"
#include "graph/runtime/op_call.h"
#include "kernels/reduction/reduction.h"
#include "kernels/sorting/sort_indices.h"
#include "ops/sorting/records.h"

#include <algorithm>
#include <cstring>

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

// Returns the area that two boxes share, divided by the area that they cover together. x and y are the center of a box.
float intersection_over_union(const box& a, const box& b) {
  const auto min_edge = [](float center, float size) { return center - 0.5f * size; };
  const auto max_edge = [](float center, float size) { return center + 0.5f * size; };
  const float left = std::max(min_edge(a.x, a.width), min_edge(b.x, b.width));
  const float right = std::min(max_edge(a.x, a.width), max_edge(b.x, b.width));
  const float top = std::max(min_edge(a.y, a.height), min_edge(b.y, b.height));
  const float bottom = std::min(max_edge(a.y, a.height), max_edge(b.y, b.height));
  const float area_a = a.width * a.height;
  const float area_b = b.width * b.height;
  if (right < left || bottom < top || area_a == 0 || area_b == 0) return 0;
  const float intersection = (right - left) * (bottom - top);
  return intersection / (area_a + area_b - intersection);
}

// The inputs, results and scratch tensors of an operation.
struct nms_tensors {
  view out_boxes, out_scores, out_indices, selected_count;   // `selected_count` is optional
  view best_scores, sorted_boxes;                            // scratch tensors with an element for each box
  view boxes, scores;
};

nms_tensors load_tensors(const OpCall& call) {
  const nms_operands operands(op_params<velt_graph_nms_params>(call));
  const auto load_output = [&](size_t i) { return make_tensor_view(call.context, call.output(i)); };
  const auto load_input = [&](size_t i) { return make_tensor_view(call.context, call.input(i)); };
  return {.out_boxes = load_output(nms_operands::out_boxes),
          .out_scores = load_output(nms_operands::out_scores),
          .out_indices = load_output(nms_operands::out_indices),
          .selected_count = operands.has_selected_count ? load_output(nms_operands::selected_count) : view{},
          .best_scores = load_output(operands.best_scores),
          .sorted_boxes = load_output(operands.sorted_boxes),
          .boxes = load_input(nms_operands::boxes),
          .scores = load_input(nms_operands::scores)};
}

struct nms_parameters {
  const velt_graph_nms_params& record;
  size_t batch_size, box_count, class_count, max_selected;
  VELTDataType index_type;

  nms_parameters(const velt_graph_nms_params& record, const nms_tensors& tensors)
      : record(record), batch_size(tensors.scores.size[0]), box_count(tensors.scores.size[record.box_axis()]),
        class_count(tensors.scores.size[record.column_axis()]), max_selected(tensors.out_indices.size[1]),
        index_type(tensors.out_indices.data_type) {}
};

// Returns 0 if the tensors have data and matching shapes, otherwise -1. `params` has the sizes of the scores and of
// `out_indices`, with which all other tensors and the stored parameters must agree.
int check_tensors(const OpCall& call, const nms_parameters& params, const nms_tensors& tensors) {
  const size_t box_axis = params.record.box_axis(), column_axis = params.record.column_axis();
  if (tensors.boxes.size[0] != params.batch_size || tensors.boxes.size[box_axis] != params.box_count)
    return call.fail(error, "mismatching shapes for boxes and scores.");
  if (tensors.boxes.size[column_axis] != 4) return call.fail(error, "invalid shapes for boxes");

  const auto has_result_shape = [&](const view& tensor, size_t column_count) {
    return tensor.size[0] == params.batch_size && tensor.size[box_axis] == params.max_selected &&
           tensor.size[column_axis] == column_count;
  };
  if (!has_result_shape(tensors.out_boxes, 4) || !has_result_shape(tensors.out_scores, params.class_count)) return -1;
  if (tensors.out_indices.size[0] != params.batch_size || params.max_selected != params.record.max_boxes) return -1;
  if (tensors.best_scores.size[0] < params.box_count || tensors.sorted_boxes.size[0] < params.box_count) return -1;
  for (const view* tensor : {&tensors.out_boxes, &tensors.out_scores, &tensors.out_indices, &tensors.best_scores,
                             &tensors.sorted_boxes, &tensors.boxes, &tensors.scores})
    if (!tensor->data && element_count(*tensor) != 0) return -1;

  if (!params.record.has_n_selected) return 0;
  if (tensors.selected_count.size[0] != params.batch_size) return -1;
  return tensors.selected_count.data || params.batch_size == 0 ? 0 : -1;
}

// The parts of all tensors that belong to a single item of the batch, such as one image.
template <class T> struct batch_item {
  strided_table<T> boxes, scores, out_boxes, out_scores;
  std::byte* out_indices;
  ptrdiff_t index_stride;
  int32_t* selected_count;      // null if the count isn't an output
  // Scratch memory with an element for each box. All items share this memory, so only one can be processed at a time.
  T* best_scores;
  int32_t* sorted_boxes;
};

// Returns the parts of all tensors that belong to one item of the batch. Depending on the parameters, dimension 1 or 2
// has the boxes (`box_axis`), and the other one the coordinates or classes (`column_axis`).
template <class T>
batch_item<T> get_batch_item(const nms_parameters& params, const nms_tensors& tensors, size_t item_index) {
  const auto offset_of_item = [&](const view& tensor) { return static_cast<ptrdiff_t>(item_index) * tensor.stride[0]; };
  const auto get_table = [&](const view& tensor) -> strided_table<T> {
    return {.data = static_cast<T*>(tensor.data) + offset_of_item(tensor),
            .row_stride = tensor.stride[params.record.box_axis()],
            .column_stride = tensor.stride[params.record.column_axis()]};
  };
  auto* const selected_counts = static_cast<int32_t*>(tensors.selected_count.data);
  return {.boxes = get_table(tensors.boxes),
          .scores = get_table(tensors.scores),
          .out_boxes = get_table(tensors.out_boxes),
          .out_scores = get_table(tensors.out_scores),
          .out_indices = element_ptr(tensors.out_indices, offset_of_item(tensors.out_indices)),
          .index_stride = tensors.out_indices.stride[1],
          .selected_count = selected_counts ? selected_counts + offset_of_item(tensors.selected_count) : nullptr,
          .best_scores = static_cast<T*>(tensors.best_scores.data),
          .sorted_boxes = static_cast<int32_t*>(tensors.sorted_boxes.data)};
}

// Writes the best score of each box to `item.best_scores`. NaNs are ignored.
template <class T> void find_best_scores(const nms_parameters& params, const batch_item<T>& item) {
  constexpr size_t result_columns = 1;
  constexpr ptrdiff_t packed_stride = 1;
  reduction max_reduction;
  max_reduction.function = VELTReductionMax;
  max_reduction.reduced_axes = 0b10;             // the columns
  max_reduction.input = matrix_view(item.scores.data, data_type_of<T>, params.box_count, params.class_count,
                                    item.scores.row_stride, item.scores.column_stride);
  max_reduction.output = matrix_view(item.best_scores, data_type_of<T>, params.box_count, result_columns,
                                     packed_stride, packed_stride);
  max_reduction.threads = 1;
  reduce(max_reduction);
}

// Returns the first class for which the box has its best score. Returns -1 if all scores are NaN or negative infinity.
template <class T> int32_t find_best_class(const nms_parameters& params, const batch_item<T>& item, size_t box_index) {
  const float best_score = to_float(item.best_scores[box_index]);
  if (!(best_score > -std::numeric_limits<float>::infinity())) return -1;
  for (size_t c = 0; c < params.class_count; ++c)
    if (to_float(item.scores.element(box_index, c)) == best_score) return static_cast<int32_t>(c);
  return -1;
}

template <class T> box load_box(const batch_item<T>& item, size_t box_index) {
  const auto load_coordinate = [&](size_t column) { return to_float(item.boxes.element(box_index, column)); };
  return {.x = load_coordinate(0), .y = load_coordinate(1), .width = load_coordinate(2), .height = load_coordinate(3)};
}

struct selected_box {
  size_t index;
  box bounds;
  int32_t class_index;          // a box only suppresses boxes with the same value
};

// Appends the selected boxes to `selected`, the best one first. Goes through all boxes in the order of their best
// score, and skips those that overlap a selected box too much. With `per_class_suppression`, only boxes with the same
// best class suppress each other. Returns false if an allocation fails.
template <class T>
bool select_boxes(const nms_parameters& params, const batch_item<T>& item, call_vector<selected_box>& selected) {
  find_best_scores(params, item);
  constexpr ptrdiff_t packed_stride = 1;
  constexpr bool ascending = false;
  if (!sort_indices(data_type_of<T>, params.box_count, item.best_scores, packed_stride, item.sorted_boxes,
                    packed_stride, ascending))
    return false;

  const auto round_to_type = [](float x) { return to_float(from_float<T>(x)); };
  const float min_score = round_to_type(params.record.score_threshold);
  const float max_iou = round_to_type(params.record.iou_threshold);
  for (size_t k = 0; k < params.box_count && selected.size() < params.max_selected; ++k) {
    const auto box_index = static_cast<size_t>(item.sorted_boxes[k]);
    const float best_score = to_float(item.best_scores[box_index]);
    if (params.record.has_score_threshold && best_score < min_score) continue;
    const selected_box candidate = {
        .index = box_index,
        .bounds = load_box(item, box_index),
        .class_index = params.record.per_class_suppression ? find_best_class(params, item, box_index) : 0};
    const bool is_suppressed = std::ranges::any_of(selected, [&](const selected_box& better) {
      return candidate.class_index == better.class_index &&
             round_to_type(intersection_over_union(candidate.bounds, better.bounds)) >= max_iou;
    });
    if (!is_suppressed) selected.push_back(candidate);
  }
  return true;
}

// Writes the boxes, scores and indices of the selected boxes. The remaining results are 0, with the index -1.
template <class T>
void write_selected_boxes(const nms_parameters& params, const batch_item<T>& item,
                          const call_vector<selected_box>& selected) {
  const auto write_index = [&](size_t result, int32_t box_index) {
    std::byte* const element =
        element_ptr(item.out_indices, params.index_type, static_cast<ptrdiff_t>(result) * item.index_stride);
    std::memcpy(element, &box_index, element_bytes(params.index_type));
  };
  for (size_t i = 0; i < selected.size(); ++i) {
    const size_t box_index = selected[i].index;
    for (size_t k = 0; k < 4; ++k) item.out_boxes.element(i, k) = item.boxes.element(box_index, k);
    for (size_t c = 0; c < params.class_count; ++c)
      item.out_scores.element(i, c) = item.scores.element(box_index, c);
    write_index(i, static_cast<int32_t>(box_index));
  }
  for (size_t i = selected.size(); i < params.max_selected; ++i) {
    for (size_t k = 0; k < 4; ++k) item.out_boxes.element(i, k) = T{};
    for (size_t c = 0; c < params.class_count; ++c) item.out_scores.element(i, c) = T{};
    write_index(i, -1);
  }
  if (item.selected_count && params.max_selected != 0)
    *item.selected_count = static_cast<int32_t>(selected.size());
}

// Returns 0 on success, and -1 if an allocation fails.
template <class T> int process_batch(const nms_parameters& params, const nms_tensors& tensors) {
  for (size_t item_index = 0; item_index < params.batch_size; ++item_index) {
    const batch_item<T> item = get_batch_item<T>(params, tensors, item_index);
    call_vector<selected_box> selected;
    if (!select_boxes(params, item, selected)) return -1;
    write_selected_boxes(params, item, selected);
  }
  return 0;
}

}  // namespace

int execute_non_maximum_suppression_op(const OpCall& call) {
  const nms_tensors tensors = load_tensors(call);
  const nms_parameters params(op_params<velt_graph_nms_params>(call), tensors);
  if (const int status = check_tensors(call, params, tensors)) return status;
  switch (tensors.boxes.data_type) {
    case VELTDataTypeFloat32: return process_batch<float>(params, tensors);
    case VELTDataTypeFloat16: return process_batch<half>(params, tensors);
    default: return process_batch<bf16>(params, tensors);   // `is_valid_operation` rejects all other types
  }
}

}  // namespace velt
