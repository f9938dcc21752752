// Boxes by their best scores, without those that overlap a better one.
#include "graph/runtime/op_call.h"
#include "kernels/reduction/reduction.h"
#include "kernels/sorting/sort_indices.h"
#include "ops/sorting/records.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace velt {
namespace {

// One tensor of a batch item as a table: a row for each box or slot, a column for each coordinate or class.
template <class T> struct table {
  T* data;
  ptrdiff_t row, column;
  T& at(size_t i, size_t j) const { return data[static_cast<ptrdiff_t>(i) * row + static_cast<ptrdiff_t>(j) * column]; }
};

struct box { float x, y, width, height; };

float overlap(const box& a, const box& b) {
  const auto low = [](float centre, float size) { return centre - 0.5f * size; };
  const auto high = [](float centre, float size) { return centre + 0.5f * size; };
  const float left = std::max(low(a.x, a.width), low(b.x, b.width)),
              right = std::min(high(a.x, a.width), high(b.x, b.width)),
              top = std::max(low(a.y, a.height), low(b.y, b.height)),
              bottom = std::min(high(a.y, a.height), high(b.y, b.height));
  const float area_a = a.width * a.height, area_b = b.width * b.height;
  if (right < left || bottom < top || area_a == 0 || area_b == 0) return 0;
  const float common = (right - left) * (bottom - top);
  return common / (area_a + area_b - common);
}

struct suppression {
  const velt_graph_nms_params& record;
  size_t boxes, classes, slots;
  VELTDataType index_type;
};

// The operands of one batch item.
template <class T> struct batch_item {
  table<T> boxes, scores, out_boxes, out_scores;
  std::byte* out_indices;
  ptrdiff_t index_stride;
  int32_t* selected_count;      // or null
  T* best;
  int32_t* order;
};

// Writes each box's best score. What is no number is passed over.
template <class T> void find_best_scores(const suppression& of, const batch_item<T>& item) {
  reduction best;
  best.function = VELTReductionMax;
  best.covered = 0b10;
  best.input =
      matrix_view(item.scores.data, data_type_of<T>, of.boxes, of.classes, item.scores.row, item.scores.column);
  best.output = matrix_view(item.best, data_type_of<T>, of.boxes, 1, 1, 1);
  best.threads = 1;
  reduce(best);
}

// The first class with the best score of a box: -1 where no score is a number.
template <class T> int32_t class_of(const suppression& of, const batch_item<T>& item, size_t box) {
  const float best = to_float(item.best[box]);
  for (size_t c = 0; best > -std::numeric_limits<float>::infinity() && c < of.classes; ++c)
    if (to_float(item.scores.at(box, c)) == best) return static_cast<int32_t>(c);
  return -1;
}

// False without memory.
template <class T> bool select_boxes(const suppression& of, const batch_item<T>& item, std::vector<size_t>& selected) {
  find_best_scores(of, item);
  if (!sort_indices(data_type_of<T>, of.boxes, item.best, 1, item.order, 1, false)) return false;
  const auto rounded = [](float x) { return to_float(from_float<T>(x)); };
  const float least_score = rounded(of.record.score_threshold), most_overlap = rounded(of.record.iou_threshold);
  const auto box_at = [&](size_t i) {
    const auto coordinate = [&](size_t k) { return to_float(item.boxes.at(i, k)); };
    return box{coordinate(0), coordinate(1), coordinate(2), coordinate(3)};
  };
  struct chosen { box place; int32_t of_class; };
  std::vector<chosen> better;
  for (size_t k = 0; k < of.boxes && selected.size() < of.slots; ++k) {
    const auto i = static_cast<size_t>(item.order[k]);
    if (of.record.has_score_threshold && least_score > to_float(item.best[i])) continue;
    const chosen candidate{box_at(i), of.record.per_class_suppression ? class_of(of, item, i) : 0};
    const bool suppressed = std::ranges::any_of(better, [&](const chosen& other) {
      return candidate.of_class == other.of_class && rounded(overlap(candidate.place, other.place)) >= most_overlap;
    });
    if (suppressed) continue;
    selected.push_back(i);
    better.push_back(candidate);
  }
  return true;
}

template <class T>
void write_selected(const suppression& of, const batch_item<T>& item, const std::vector<size_t>& selected) {
  for (size_t j = 0; j < of.slots; ++j) {
    const bool taken = j < selected.size();
    for (size_t k = 0; k < 4; ++k) item.out_boxes.at(j, k) = taken ? item.boxes.at(selected[j], k) : T{};
    for (size_t c = 0; c < of.classes; ++c) item.out_scores.at(j, c) = taken ? item.scores.at(selected[j], c) : T{};
    const int32_t index = taken ? static_cast<int32_t>(selected[j]) : -1;
    std::memcpy(element_ptr(item.out_indices, of.index_type, static_cast<ptrdiff_t>(j) * item.index_stride), &index,
                element_bytes(of.index_type));
  }
  if (item.selected_count && of.slots) *item.selected_count = static_cast<int32_t>(selected.size());
}

}  // namespace

int execute_non_maximum_suppression_op(const OpCall& call) {
  const auto& record = op_params<velt_graph_nms_params>(call);
  const bool counts = record.has_n_selected;
  const auto seen = [&](const IR::SerializedTensor& tensor) { return make_tensor_view(call.context, tensor); };
  const view out_boxes = seen(call.output(0)), out_scores = seen(call.output(1)), out_indices = seen(call.output(2)),
             count = counts ? seen(call.output(3)) : view{}, best = seen(call.output(counts ? 4 : 3)),
             order = seen(call.output(counts ? 5 : 4)), boxes = seen(call.input(0)), scores = seen(call.input(1));
  const size_t box_axis = record.has_score_threshold ? 1 : 2, part_axis = 3 - box_axis;
  const size_t batch = scores.size[0], n = scores.size[box_axis], classes = scores.size[part_axis];
  if (boxes.size[0] != batch || boxes.size[box_axis] != n)
    return call.fail(error, "mismatching shapes for boxes and scores.");
  if (boxes.size[part_axis] != 4) return call.fail(error, "invalid shapes for boxes");
  const size_t slots = out_indices.size[1];
  const auto fits = [&](const view& v, size_t parts) {
    return v.size[0] == batch && v.size[box_axis] == slots && v.size[part_axis] == parts;
  };
  if (!fits(out_boxes, 4) || !fits(out_scores, classes) || out_indices.size[0] != batch || slots != record.max_boxes ||
      (counts && count.size[0] != batch) || best.size[0] < n || order.size[0] < n)
    return -1;
  for (const view* v : {&out_boxes, &out_scores, &out_indices, &best, &order, &boxes, &scores})
    if (!v->data && element_count(*v) != 0) return -1;
  if (counts && batch && !count.data) return -1;

  const suppression of{record, n, classes, slots, out_indices.data_type};
  const auto run = [&]<class T>(std::type_identity<T>) {
    for (size_t b = 0; b < batch; ++b) {
      const auto item = [&](const view& v) {
        return table<T>{static_cast<T*>(v.data) + static_cast<ptrdiff_t>(b) * v.stride[0], v.stride[box_axis],
                        v.stride[part_axis]};
      };
      const batch_item<T> operands = {
          item(boxes),
          item(scores),
          item(out_boxes),
          item(out_scores),
          element_ptr(out_indices, static_cast<ptrdiff_t>(b) * out_indices.stride[0]),
          out_indices.stride[1],
          counts ? static_cast<int32_t*>(count.data) + static_cast<ptrdiff_t>(b) * count.stride[0] : nullptr,
          static_cast<T*>(best.data),
          static_cast<int32_t*>(order.data)};
      std::vector<size_t> selected;
      if (!select_boxes(of, operands, selected)) return -1;
      write_selected(of, operands, selected);
    }
    return 0;
  };
  switch (boxes.data_type) {
    case VELTDataTypeFloat32: return run(std::type_identity<float>{});
    case VELTDataTypeFloat16: return run(std::type_identity<half>{});
    default: return run(std::type_identity<bf16>{});       // `verify` lets no other type through
  }
}

}  // namespace velt
