// Operators that rank elements and boxes.
#include "frontend/readers/readers.h"
#include "ops/sorting/sorting_op.h"

namespace velt::graph_compiler {
namespace {

void add_indices(Reading<op::topk>& reading) {
  if (reading.source.GetOutputs().size() > 1) reading.output("output_indices", 1);
}

void read_suppression(Reading<op::non_maximum_suppression>& reading) {
  for (const char* name : {"max_boxes", "iou_threshold"})
    if (!reading.value(name)) reading.fail("Argument " + std::string(name) + " is required.");
  reading->max_boxes = static_cast<uint64_t>(reading.constant<int32_t>("max_boxes", 0));
  reading->has_score_threshold = reading.value("score_threshold");
}

// The results, and what the ranking needs: a number and a place for every box.
void add_results(Reading<op::non_maximum_suppression>& reading) {
  constexpr const char* names[] = {"output_boxes", "output_scores", "output_indices", "n_selected"};
  const size_t count = reading.source.GetOutputs().size();
  if (count > std::size(names)) reading.fail("non_maximum_suppression has 4 results at the most");
  for (size_t i = 0; i < count; ++i) reading.output(names[i], i);
  const Tensor &boxes = *reading->input("boxes"), &scores = *reading->input("scores");
  const size_t box_axis = reading->has_score_threshold ? 1 : 2;
  if (boxes.rank() <= box_axis) reading.fail("boxes must have 3 dimensions");
  const auto add = [&](const char* binding, std::string name, VELTDataType type) {
    auto tensor = std::make_unique<Tensor>(std::move(name));
    tensor->data_type = type;
    tensor->set_shape({boxes.shape[box_axis]});
    reading->set_output(binding, reading.context.add_tensor(std::move(tensor)));
  };
  add("temp_reduce_max", "_anon_reduce_sum_for_nms_score={" + scores.name() + "}", boxes.data_type);
  add("temp_indices", "_anon_indices_for_nms_from_boxes={" + boxes.name() + "}", VELTDataTypeInt32);
}

}  // namespace

ReaderRows sorting_readers() {
  using op::argsort, op::non_maximum_suppression, op::topk;
  ReaderRows rows;
  add_rows(rows, {"argsort"}, reads<argsort>(in("input", "x"), axis(&argsort::axis, "axis", -1),
                                             number(&argsort::ascending, "ascending"), out()));
  add_rows(rows, {"topk"}, reads<topk>(in("input", "x"), number(&topk::k, "k", 1), axis(&topk::axis, "axis", -1),
                                       number(&topk::ascending, "ascending"), out("output_values"), add_indices));
  add_rows(rows, {"non_maximum_suppression"},
           reads<non_maximum_suppression>(
               in("boxes", "boxes"), in("scores", "scores"), read_suppression,
               number(&non_maximum_suppression::iou_threshold, "iou_threshold"),
               number(&non_maximum_suppression::per_class_suppression, "per_class_suppression"),
               number(&non_maximum_suppression::score_threshold, "score_threshold", 0x1p-126f), add_results));
  return rows;
}

}  // namespace velt::graph_compiler
