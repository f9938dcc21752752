// Blocks of transformers that run as one operation.
#include "ops/attention/patterns.h"

#include "foundation/checked.h"
#include "graph/compiler/rewrite.h"
#include "ops/activation/activation_op.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/attention/combo_op.h"
#include "ops/attention/repack.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/data_movement/stack_op.h"
#include "ops/matmul/matmul_op.h"

#include <algorithm>

namespace velt::graph_compiler {

PatternPointer reshaped(PatternPointer of) { return produced_by("reshape", {{"input", std::move(of)}}); }

bool is_fp16_layer(const Tensor& result, PatternMatchResult&) {
  const auto is_matrix = [](const Tensor& tensor) {
    return tensor.rank() == 2 && tensor.data_type == VELTDataTypeFloat16 && !tensor.has_dynamic_shape();
  };
  const auto* layer = producer_of<op::matmul>(&result);
  return layer && is_matrix(result) && !layer->transpose_x && !layer->preset_kernel_id && !layer->large_n_repack &&
         layer->compute_type != VELTDataTypeFloat32 && is_matrix(*layer->input("input0")) &&
         is_matrix(*layer->input("input1"));
}

PatternPointer layer_of(PatternPointer x, const layer_names& names, PatternPredicate predicate) {
  return produced_by("linear|matmul",
                     {{"bias", make_any_pattern(names.bias)}, {"input0", std::move(x)},
                      {"input1", make_constant_pattern(names.weights)}},
                     {.name = names.product, .predicate = std::move(predicate)});
}

Tensor* add_slots(const PatternMatchResult& match, const std::string& name, int64_t elements, int64_t most) {
  Subgraph& block = *match.root->owner;
  const target_hardware hardware = get_target_hardware(block.target());
  const auto workers = static_cast<int64_t>(hardware.performance_cores + hardware.efficiency_cores);
  Tensor* scratch = add_clone(block, *match.root, name, VELTDataTypeFloat16);
  scratch->set_shape({std::min(workers, most), elements});
  return scratch;
}

namespace {

// --- Rotary embeddings -------------------------------------------------------------------------------

// Where a tensor was cut from, if it is one of the two columns there.
Tensor* source_of_column(const Tensor* column, int64_t number) {
  const auto* slice = producer_of<op::slice>(column);
  const auto part = slice ? slice->part_of_rows() : std::nullopt;
  Tensor* whole = part ? slice->input("input") : nullptr;
  return whole && whole->shape.back() == 2 && part->first == number && part->count == 1 ? whole : nullptr;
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
         result.data_type == x->data_type &&
         (x->data_type == VELTDataTypeFloat32 || x->data_type == VELTDataTypeFloat16) && is_rotation_table(*cos, *x) &&
         is_rotation_table(*sin, *x) && cos->shape == sin->shape;
}

// x * cos + (-x1, x0, -x3, x2, ...) * sin
PatternPointer make_rotation_pattern() {
  const auto column = [](std::string_view name) { return produced_by("squeeze", {{"input", make_any_pattern(name)}}); };
  const auto negated = either_way("mul", column("second"), make_constant_pattern({}, constant_is(-1)));
  const auto are_neighbours = [](const Tensor& pairs, PatternMatchResult&) {
    return producer_of<op::stack>(&pairs)->axis + 1 == int64_t(pairs.rank());
  };
  const auto pairs =
      produced_by("stack", {{"input0", negated}, {"input1", column("first")}}, {.predicate = are_neighbours});
  const auto sines = either_way("mul", produced_by("reshape", {{"input", pairs}}), make_any_pattern("sin"));
  return either_way("add", sines, produced_by("mul", {}, {.name = "x * cos"}), {.predicate = turns_its_own_pairs});
}

bool rewrite_rotation(const PatternMatchResult& match) {
  auto rotation = std::make_unique<op::combo>(op::combo_kind::rotation);
  for (const char* name : {"input", "cos", "sin"}) rotation->set_input(name, match[name]);
  rotation->set_output("output", match.root);
  take_root_place(match, std::move(rotation));
  return true;
}

// --- Feed-forward layers -----------------------------------------------------------------------------

bool has_whole_vectors(const Tensor& result, PatternMatchResult& match) {
  return is_fp16_layer(result, match) && result.shape[1] % 64 == 0;
}

// gelu(x * w0 + b0) * w1 + b1, as wide as x.
PatternPointer make_feed_forward_pattern() {
  const auto is_exact = [](const Tensor& result, PatternMatchResult&) {
    return producer_of<op::elementwise_activation>(&result)->function == VELTActivationFunctionGELU;
  };
  const auto is_as_wide = [](const Tensor& result, PatternMatchResult& match) {
    return has_whole_vectors(result, match) && result.shape == match["input"]->shape;
  };
  const auto hidden =
      layer_of(make_any_pattern("input"), {"matmul_0", "matmul_0_bias", "matmul_0_weights"}, has_whole_vectors);
  const auto active = produced_by("gelu", {{"input", reshaped(hidden)}}, {.predicate = is_exact});
  return layer_of(reshaped(active), {"matmul_1", "matmul_1_bias", "matmul_1_weights"}, is_as_wide);
}

bool rewrite_feed_forward(const PatternMatchResult& match) {
  Subgraph& block = *match.root->owner;
  auto both = std::make_unique<op::combo>(op::combo_kind::matmul_elementwise_activation_matmul);
  for (const char* name : {"input", "matmul_0_bias", "matmul_1_bias"}) both->set_input(name, match[name]);
  for (const std::string layer : {"matmul_0", "matmul_1"}) {
    const auto& weights = static_cast<const TensorConstant&>(*match[layer + "_weights"]);
    const bool transposed = producer_of<op::matmul>(match[layer])->transpose_y;
    both->set_input(layer + "_weights", op::repack_matmul_weights(block, weights, transposed));
  }
  const auto width = static_cast<size_t>(match.root->shape[1] + match["matmul_0"]->shape[1]);
  both->set_output("output", match.root);
  both->set_output("scratch", add_slots(match, "scrtach for elementwise activation matmul " + match.root->name(),
                                        static_cast<int64_t>(align_up(width * 64, size_t{16384})), INT64_MAX));
  take_root_place(match, std::move(both));
  return true;
}

// --- Attention ---------------------------------------------------------------------------------------

// Whether a tensor has the shape of `like` but for its last two sizes, in fp16.
bool is_batch_of(const Tensor& tensor, const Tensor& like, int64_t rows, int64_t columns) {
  const size_t rank = like.rank();
  return tensor.rank() == rank && tensor.data_type == VELTDataTypeFloat16 &&
         std::equal(tensor.shape.begin(), tensor.shape.end() - 2, like.shape.begin()) &&
         tensor.shape[rank - 2] == rows && tensor.shape[rank - 1] == columns;
}

// A product without anything that the block has no place for.
bool is_plain_product(const Tensor& result, PatternMatchResult&) {
  const auto* product = producer_of<op::matmul>(&result);
  return product && !product->transpose_x && !product->find_input("bias") && !product->preset_kernel_id;
}

template <uint32_t function> bool computes(const Tensor& result, PatternMatchResult&) {
  const auto* arithmetic = producer_of<op::binary_arithmetic>(&result);
  return arithmetic && arithmetic->function == function;
}

// What happens to the scores. The block takes a single number for a scale, and anything else for a mask.
enum class Scores { plain, scaled, masked };

bool is_attention(Scores form, const Tensor& result, PatternMatchResult& match) {
  const Tensor &queries = *match["input0"], &keys = *match["keys"], &values = *match["input2"],
               &scores = *match["scores"], *other = match.find("input3");
  const auto* weights = producer_of<op::softmax>(match["weights"]);
  const size_t rank = scores.rank();
  if (rank < 3 || scores.has_dynamic_shape() || weights->log_softmax || weights->axis != rank - 1 ||
      !is_plain_product(result, match) || producer_of<op::matmul>(&result)->transpose_y)
    return false;
  const int64_t rows = scores.shape[rank - 2], columns = scores.shape[rank - 1], size = result.shape.back();
  const bool turned = producer_of<op::matmul>(&scores)->transpose_y;
  return std::min({rows, columns, size}) >= 32 && is_batch_of(scores, scores, rows, columns) &&
         is_batch_of(result, scores, rows, size) && is_batch_of(values, scores, columns, size) &&
         is_batch_of(queries, scores, rows, size) &&
         is_batch_of(keys, scores, turned ? columns : size, turned ? size : columns) &&
         (form == Scores::plain ||
          (form == Scores::scaled ? other->num_elements() == 1 && other->rank() < 2
                                  : is_batch_of(*other, scores, rows, columns)));
}

// softmax(queries * keys [* a number, or + a mask]) * values.
PatternPointer make_attention_pattern(Scores form) {
  const auto product =
      produced_by("matmul", {{"input0", make_any_pattern("input0")}, {"input1", make_any_pattern("keys")}},
                  {.name = "scores", .predicate = is_plain_product});
  const auto scores =
      form == Scores::plain ? product
      : form == Scores::scaled
          ? either_way("mul|binary_arithmetic", product, make_constant_pattern("input3"),
                       {.predicate = computes<VELTArithmeticMul>})
          : either_way("add|binary_arithmetic", product, make_any_pattern("input3"),
                       {.predicate = computes<VELTArithmeticAdd>});
  const auto weights = produced_by("softmax", {{"input", scores}}, {.name = "weights"});
  return produced_by("matmul", {{"input0", weights}, {"input1", make_any_pattern("input2")}},
                     {.predicate = [form](const Tensor& result, PatternMatchResult& match) {
                       return is_attention(form, result, match);
                     }});
}

bool rewrite_attention(const PatternMatchResult& match) {
  Subgraph& block = *match.root->owner;
  Tensor* keys = match["keys"];
  if (producer_of<op::matmul>(match["scores"])->transpose_y)
    keys = op::add_transposed(block, *producer_of<Operation>(match.root), keys,
                              "transpose for matmul softmax matmul " + match.root->name());
  auto attention = std::make_unique<op::combo>(op::combo_kind::matmul_softmax_matmul);
  attention->set_input("input0", match["input0"]);
  attention->set_input("input1", keys);
  attention->set_input("input2", match["input2"]);
  if (Tensor* other = match.find("input3")) attention->set_input("input3", other);
  const int64_t rows = match.root->shape[match.root->rank() - 2], columns = keys->shape.back(),
                tiles = match.root->num_elements() / match.root->shape.back() / rows * ((rows + 63) / 64);
  attention->set_output("output", match.root);
  attention->set_output("scratch", add_slots(match, "scrtach for matmul softmax matmul " + match.root->name(),
                                             (columns + match.root->shape.back()) * 64, tiles));
  take_root_place(match, std::move(attention));
  return true;
}

}  // namespace

Fusions attention_fusions() {
  Fusions fusions{{make_rotation_pattern(), rewrite_rotation},
                  {make_feed_forward_pattern(), rewrite_feed_forward, on_vxa<2>}};
  for (const Scores form : {Scores::plain, Scores::scaled, Scores::masked})
    fusions.push_back({make_attention_pattern(form), rewrite_attention, on_vxa<2>});
  return fusions;
}

}  // namespace velt::graph_compiler
