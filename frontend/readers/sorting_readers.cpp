// Converts operators that sort elements or select boxes to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/sorting/sorting_op.h"

namespace velt::graph_compiler {
namespace {

void add_index_output(OperationParser<op::topk>& parser) {
  if (parser.qef_op.GetOutputs().size() > 1) parser.create_output("output_indices", 1);
}

void read_suppression_limits(OperationParser<op::non_maximum_suppression>& parser) {
  for (const char* name : {"max_boxes", "iou_threshold"})
    if (!parser.find_constant_value(name)) fail_reading("Argument " + std::string(name) + " is required.");
  parser->max_boxes = static_cast<uint64_t>(parser.read_constant<int32_t>("max_boxes"));
  parser->has_score_threshold = parser.find_constant_value("score_threshold");
}

// Adds the outputs of a non-maximum suppression, which selects the best of overlapping boxes. Also adds two scratch
// tensors with an element for each box: its best score, and its index in the order of these scores.
void add_suppression_outputs(OperationParser<op::non_maximum_suppression>& parser) {
  constexpr const char* names[] = {"output_boxes", "output_scores", "output_indices", "n_selected"};
  const size_t count = parser.qef_op.GetOutputs().size();
  if (count > std::size(names)) fail_reading("non_maximum_suppression has 4 results at the most");
  for (size_t i = 0; i < count; ++i) parser.create_output(names[i], i);
  const Tensor& boxes = *parser->input("boxes");
  const Tensor& scores = *parser->input("scores");
  // The operator has two forms: boxes are [B, N, 4] with a score threshold, and [B, 4, N] without.
  const size_t box_axis = parser->has_score_threshold ? 1 : 2;
  if (boxes.rank() <= box_axis) fail_reading("boxes must have 3 dimensions");
  const auto add_scratch_tensor = [&](const char* output_name, std::string name, VELTDataType type) {
    auto tensor = std::make_unique<Tensor>(std::move(name));
    tensor->data_type = type;
    tensor->set_shape({boxes.shape[box_axis]});
    parser->set_output(output_name, parser.context.add_tensor(std::move(tensor)));
  };
  // Graphs with debug information contain these names, so the first one keeps its "sum", though it is a maximum.
  add_scratch_tensor("temp_reduce_max", "_anon_reduce_sum_for_nms_score={" + scores.name() + "}", boxes.data_type);
  add_scratch_tensor("temp_indices", "_anon_indices_for_nms_from_boxes={" + boxes.name() + "}", VELTDataTypeInt32);
}

}  // namespace

// Returns the functions that convert operators of the model that sort elements or select boxes to the compiler's
// operations. Each entry lists the names of operators, the class of the operation that is created, and the steps that
// initialize it. For example, store_constant(&topk::k, "k", 1) stores the constant argument "k" in a member of the
// operation, or 1 if the argument is missing.
NamedReaders sorting_readers() {
  using op::argsort, op::non_maximum_suppression, op::topk;
  constexpr float smallest_normal_score = 0x1p-126f;  // stored in graphs, but not used if there is no threshold
  NamedReaders readers;
  add_readers(readers, {"argsort"},
              make_reader<argsort>(store_input("input", "x"), store_axis(&argsort::axis, "axis", -1),
                                   store_constant(&argsort::ascending, "ascending"), store_output()));
  add_readers(readers, {"topk"},
              make_reader<topk>(store_input("input", "x"), store_constant(&topk::k, "k", 1),
                                store_axis(&topk::axis, "axis", -1), store_constant(&topk::ascending, "ascending"),
                                store_output("output_values"), add_index_output));
  add_readers(readers, {"non_maximum_suppression"},
              make_reader<non_maximum_suppression>(
                  store_input("boxes", "boxes"), store_input("scores", "scores"), read_suppression_limits,
                  store_constant(&non_maximum_suppression::iou_threshold, "iou_threshold"),
                  store_constant(&non_maximum_suppression::per_class_suppression, "per_class_suppression"),
                  store_constant(&non_maximum_suppression::score_threshold, "score_threshold", smallest_normal_score),
                  add_suppression_outputs));
  return readers;
}

}  // namespace velt::graph_compiler
