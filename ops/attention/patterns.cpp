// Blocks of transformers that run as one operation.
#include "graph/compiler/fusion.h"
#include "ops/attention/combo_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/data_movement/slice_op.h"

namespace velt::graph_compiler {
namespace {

PatternPointer either_way(std::string_view kind, PatternPointer a, PatternPointer b) {
  return produced_by(kind, {{"input0", std::move(a)}, {"input1", std::move(b)}}, {.any_order = true});
}

// --- Rotary embeddings -------------------------------------------------------------------------------

// Where a tensor was cut from, if it is one column of it.
Tensor* source_of_column(const Tensor* column, int64_t number) {
  const auto* slice = producer_of<op::slice>(column);
  const auto part = slice ? slice->part_of_rows() : std::nullopt;
  return part && part->first == number && part->count == 1 ? slice->input("input") : nullptr;
}

// Tables lie densely and end like x. Their rows are long enough for vectors.
bool is_rotation_table(const Tensor& table, const Tensor& x) {
  return table.rank() > 0 && table.rank() <= x.rank() && table.data_type == x.data_type && !table.has_dynamic_shape() &&
         std::equal(table.shape.begin(), table.shape.end(), x.shape.end() - ptrdiff_t(table.rank())) &&
         table.is_contiguous() && table.shape.back() % 32 == 0;
}

// The turned pairs are those of the tensor that is multiplied by the cosines.
bool turns_its_own_pairs(Tensor& result, PatternMatchResult& match) {
  const Tensor *pairs = source_of_column(match["first"], 0), *others = source_of_column(match["second"], 1);
  const auto* split = pairs && pairs == others ? producer_of<op::reshape>(pairs) : nullptr;
  if (!split) return false;
  Tensor* x = split->input("input");
  const Operation& cosines = *result.owner->sole_producer_of(match["x * cos"]);
  Tensor *a = cosines.input("input0"), *b = cosines.input("input1"), *cos = a == x ? b : a, *sin = match["sin"];
  match.record("input", x);
  match.record("cos", cos);
  return (a == x || b == x) && x->is_contiguous() && result.is_contiguous() && result.shape == x->shape &&
         (x->data_type == VELTDataTypeFloat32 || x->data_type == VELTDataTypeFloat16) && is_rotation_table(*cos, *x) &&
         is_rotation_table(*sin, *x) && cos->shape == sin->shape;
}

// x * cos + (-x1, x0, -x3, x2, ...) * sin
PatternPointer make_rotation_pattern() {
  const auto column = [](std::string_view name) { return produced_by("squeeze", {{"input", make_any_pattern(name)}}); };
  const auto negated = either_way("mul", column("second"), make_constant_pattern({}, constant_is(-1)));
  const auto pairs = produced_by("stack", {{"input0", negated}, {"input1", column("first")}});
  const auto sines = either_way("mul", produced_by("reshape", {{"input", pairs}}), make_any_pattern("sin"));
  return produced_by("add", {{"input0", sines}, {"input1", produced_by("mul", {}, {.name = "x * cos"})}},
                     {.any_order = true, .predicate = turns_its_own_pairs});
}

bool rewrite_rotation(const PatternMatchResult& match) {
  auto rotation = std::make_unique<op::combo>(op::combo_kind::rotation);
  for (const char* name : {"input", "cos", "sin"}) rotation->set_input(name, match[name]);
  rotation->set_output("output", match.root);
  take_root_place(match, std::move(rotation));
  return true;
}

}  // namespace

Fusions attention_fusions() { return {{make_rotation_pattern(), rewrite_rotation}}; }

}  // namespace velt::graph_compiler
