#include "graph/compiler/fusion.h"
#include "ops/data_movement/concat_op.h"
#include "ops/data_movement/slice/concat_and_slice_op.h"
#include "ops/data_movement/slice/slice_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using op::concat, op::concat_and_slice, op::slice;

// Where a state grows by what is new and is read back, the first slice of two joined tensors comes from both at once.
slice* slice_to_join(const Tensor& whole) {
  const OperationList& users = whole.owner->users_of(&whole);
  const auto found = std::ranges::find_if(
      users, [](const Operation* user) { return user->kind == "slice_by_index" || user->kind == "slice_by_size"; });
  return found == users.end() ? nullptr : dynamic_cast<slice*>(*found);
}

// Only the outermost size may be unknown, and the slice takes something.
bool has_known_rows(const concat_and_slice& both) {
  const auto is_known = [](const auto& entry) {
    return std::all_of(entry.second->shape.begin() + 1, entry.second->shape.end(), [](int64_t n) { return n >= 0; });
  };
  const int64_t taken = both.slice_count0 + both.slice_count1;
  return taken > 0 && taken == both.output("slice_output")->shape.back() &&
         std::ranges::all_of(both.inputs(), is_known) && std::ranges::all_of(both.outputs(), is_known) &&
         std::ranges::all_of(both.inputs(), [](const auto& entry) { return entry.second->is_contiguous(); });
}

PatternPointer make_concat_and_slice_pattern() {
  const auto is_sliced = [](const Tensor& whole, PatternMatchResult& match) {
    slice* part = slice_to_join(whole);
    const auto* joined = producer_of<concat>(&whole);
    const auto both = part && joined ? concat_and_slice::make(*joined, *part) : nullptr;
    if (!both || !has_known_rows(*both)) return false;
    match.operations.push_back(part);
    match.record("slice_output", part->output("output"));
    return true;
  };
  return produced_by("concat", {}, {.predicate = is_sliced});
}

bool rewrite_concat_and_slice(const PatternMatchResult& match) {
  auto* part = producer_of<slice>(match["slice_output"]);
  auto both = concat_and_slice::make(*producer_of<concat>(match.root), *part);
  part->owner->drop_operation(part);
  take_root_place(match, std::move(both), "concat_and_slice");
  return true;
}

}  // namespace

Fusions data_movement_fusions() {
  return {{make_concat_and_slice_pattern(), rewrite_concat_and_slice, not_for<PredefinedOptimization::ZV_Conformer>}};
}

}  // namespace velt::graph_compiler
