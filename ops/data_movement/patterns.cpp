#include "graph/compiler/fusion.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/slice/concat_and_slice_op.h"
#include "ops/data_movement/slice/slice_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using op::concat, op::concat_and_slice, op::slice;

// Returns the first `slice` that reads a concatenated tensor, or null if there is none. The caller fuses `concat` and
// `slice` into one operation. Models use them to append new values to a state, and to read a part of the state.
slice* find_slice_to_fuse(const Tensor& concatenated) {
  const OperationList& consumers = concatenated.owner->users_of(&concatenated);
  const auto consumer = std::ranges::find_if(
      consumers, [](const Operation* user) { return user->kind == "slice_by_index" || user->kind == "slice_by_size"; });
  return consumer == consumers.end() ? nullptr : dynamic_cast<slice*>(*consumer);
}

// Whether all dimensions of the operation's tensors except the first are static, the slice isn't empty, and the inputs
// are contiguous.
bool has_static_rows(const concat_and_slice& fused) {
  const int64_t slice_length = fused.slice_count0 + fused.slice_count1;
  if (slice_length <= 0 || slice_length != fused.output("slice_output")->shape.back()) return false;
  const auto has_static_row = [](const auto& entry) {
    const Tensor* tensor = entry.second;
    return std::all_of(tensor->shape.begin() + 1, tensor->shape.end(), [](int64_t size) { return size >= 0; });
  };
  const auto is_contiguous = [](const auto& entry) { return entry.second->is_contiguous(); };
  return std::ranges::all_of(fused.inputs(), has_static_row) && std::ranges::all_of(fused.outputs(), has_static_row) &&
         std::ranges::all_of(fused.inputs(), is_contiguous);
}

PatternPointer make_concat_and_slice_pattern() {
  const auto has_fusible_slice = [](const Tensor& concatenated, PatternMatchResult& match) {
    slice* slice_op = find_slice_to_fuse(concatenated);
    const auto* concat_op = producer_of<concat>(&concatenated);
    const auto fused = slice_op && concat_op ? concat_and_slice::make(*concat_op, *slice_op) : nullptr;
    if (!fused || !has_static_rows(*fused)) return false;
    match.operations.push_back(slice_op);
    match.record_name("slice_output", slice_op->output("output"));
    return true;
  };
  return produced_by("concat", {}, {.predicate = has_fusible_slice});
}

bool rewrite_concat_and_slice(const PatternMatchResult& match) {
  auto* slice_op = producer_of<slice>(match["slice_output"]);
  auto fused = concat_and_slice::make(*producer_of<concat>(match.root), *slice_op);
  slice_op->owner->discard_operation(slice_op);
  replace_root_producer(match, std::move(fused), "concat_and_slice");
  return true;
}

}  // namespace

Fusions data_movement_fusions() {
  return {{make_concat_and_slice_pattern(), rewrite_concat_and_slice,
           is_not_optimized_for<PredefinedOptimization::ZV_Conformer>}};
}

}  // namespace velt::graph_compiler
