// Fuses the parts of transformers into single operations: rotary embeddings, feed-forward layers, and attention.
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

PatternPointer make_reshape_pattern(PatternPointer source) {
  return produced_by("reshape", {{"input", std::move(source)}});
}

static bool is_static_fp16_matrix(const Tensor& tensor) {
  return tensor.rank() == 2 && tensor.data_type == VELTDataTypeFloat16 && !tensor.has_dynamic_shape();
}

bool is_fp16_linear_layer(const Tensor& result, PatternMatchResult&) {
  const auto* layer = producer_of<op::matmul>(&result);
  if (!layer) return false;
  const bool has_special_kernel = layer->preset_kernel_id || layer->large_n_repack;
  if (has_special_kernel || layer->transpose_x || layer->compute_type == VELTDataTypeFloat32) return false;
  return is_static_fp16_matrix(result) && is_static_fp16_matrix(*layer->input("input0")) &&
         is_static_fp16_matrix(*layer->input("input1"));
}

PatternPointer make_linear_layer_pattern(PatternPointer x, const layer_names& names, PatternPredicate predicate) {
  return produced_by("linear|matmul",
                     {{"bias", make_any_pattern(names.bias)}, {"input0", std::move(x)},
                      {"input1", make_constant_pattern(names.weights)}},
                     {.name = names.product, .predicate = std::move(predicate)});
}

Tensor* add_scratch_per_thread(const PatternMatchResult& match, const std::string& user, int64_t elements_per_thread,
                               int64_t max_threads) {
  Subgraph& block = *match.root->owner;
  const target_hardware hardware = get_target_hardware(block.target());
  const auto workers = static_cast<int64_t>(hardware.performance_cores + hardware.efficiency_cores);
  const std::string name = "scrtach for " + user;        // misspelled in all compiled graphs, so it stays
  Tensor* scratch = add_tensor_like(block, *match.root, name, VELTDataTypeFloat16);
  scratch->set_shape({std::min(workers, max_threads), elements_per_thread});
  return scratch;
}

namespace {

// --- Rotary embeddings -------------------------------------------------------------------------------

// If `column` is column `index` of a tensor with two columns, returns this tensor, otherwise null.
Tensor* find_column_source(const Tensor* column, int64_t index) {
  const auto* slice = producer_of<op::slice>(column);
  if (!slice) return nullptr;
  const auto selection = slice->find_last_axis_range();
  if (!selection || selection->first != index || selection->count != 1) return nullptr;
  Tensor* source = slice->input("input");
  return source->shape.back() == 2 ? source : nullptr;
}

// Whether a table of cosines or sines fits x: it must be contiguous, have the shape of the last dimensions of x, and
// rows of a multiple of 32 elements.
bool is_rotation_table(const Tensor& table, const Tensor& x) {
  if (table.rank() == 0 || table.rank() > x.rank()) return false;
  const auto table_sizes_in_x = x.shape.end() - static_cast<ptrdiff_t>(table.rank());
  const bool has_shape_of_x = std::equal(table.shape.begin(), table.shape.end(), table_sizes_in_x);
  return has_shape_of_x && table.data_type == x.data_type && !table.has_dynamic_shape() && table.is_contiguous() &&
         table.shape.back() % 32 == 0;
}

// Whether a rotary embedding rotates pairs of elements of the same tensor that it multiplies by the cosines. If so,
// records this tensor and the tables in `match`.
bool match_rotated_input(Tensor& result, PatternMatchResult& match) {
  // The pairs are the two columns of a reshaped x.
  const Tensor* pairs = find_column_source(match["first"], 0);
  if (!pairs || pairs != find_column_source(match["second"], 1)) return false;
  const auto* reshape = producer_of<op::reshape>(pairs);
  if (!reshape) return false;
  Tensor* x = reshape->input("input");

  const Operation& cosine_product = *result.owner->find_sole_producer(match["x * cos"]);
  Tensor *a = cosine_product.input("input0"), *b = cosine_product.input("input1");
  if (a != x && b != x) return false;
  Tensor* cos = a == x ? b : a;
  const Tensor* sin = match["sin"];
  match.record_name("input", x);
  match.record_name("cos", cos);

  const bool has_supported_type = x->data_type == VELTDataTypeFloat32 || x->data_type == VELTDataTypeFloat16;
  const bool is_like_x = result.shape == x->shape && result.data_type == x->data_type;
  if (!has_supported_type || !is_like_x || !x->is_contiguous() || !result.is_contiguous()) return false;
  return cos->shape == sin->shape && is_rotation_table(*cos, *x) && is_rotation_table(*sin, *x);
}

// Matches the rotary embedding x * cos + (-x1, x0, -x3, x2, ...) * sin, where x0 and x1 are the first pair of elements.
// The model reshapes x to two columns, "first" (x0, x2, ...) and "second" (x1, x3, ...). It stacks the negated second
// column and the first one to get the rotated pairs. The names are those under which a match records its tensors.
PatternPointer make_rotation_pattern() {
  const auto column_pattern = [](std::string_view name) {
    return produced_by("squeeze", {{"input", make_any_pattern(name)}});
  };
  const auto negated = commutative_op("mul", column_pattern("second"), make_constant_pattern({}, value_equals(-1)));
  const auto stacks_along_last_axis = [](const Tensor& pairs, PatternMatchResult&) {
    return producer_of<op::stack>(&pairs)->axis + 1 == int64_t(pairs.rank());
  };
  const auto pairs = produced_by("stack", {{"input0", negated}, {"input1", column_pattern("first")}},
                                 {.predicate = stacks_along_last_axis});
  const auto sines = commutative_op("mul", produced_by("reshape", {{"input", pairs}}), make_any_pattern("sin"));
  return commutative_op("add", sines, produced_by("mul", {}, {.name = "x * cos"}), {.predicate = match_rotated_input});
}

bool replace_rotation(const PatternMatchResult& match) {
  auto rotation = std::make_unique<op::combo>(op::combo_kind::rotation);
  for (const char* name : {"input", "cos", "sin"}) rotation->set_input(name, match[name]);
  rotation->set_output("output", match.root);
  replace_root_producer(match, std::move(rotation));
  return true;
}

// --- Feed-forward layers -----------------------------------------------------------------------------

// The fused operation is only defined for layers whose width is a multiple of 64.
bool has_multiple_of_64_columns(const Tensor& result, PatternMatchResult& match) {
  return is_fp16_linear_layer(result, match) && result.shape[1] % 64 == 0;
}

// Matches gelu(x * w0 + b0) * w1 + b1, if the result has the shape of x.
PatternPointer make_feed_forward_pattern() {
  const auto is_exact_gelu = [](const Tensor& result, PatternMatchResult&) {
    return producer_of<op::elementwise_activation>(&result)->function == VELTActivationFunctionGELU;
  };
  const auto has_shape_of_input = [](const Tensor& result, PatternMatchResult& match) {
    return has_multiple_of_64_columns(result, match) && result.shape == match["input"]->shape;
  };
  const auto hidden = make_linear_layer_pattern(
      make_any_pattern("input"), {"matmul_0", "matmul_0_bias", "matmul_0_weights"}, has_multiple_of_64_columns);
  const auto activated = produced_by("gelu", {{"input", make_reshape_pattern(hidden)}}, {.predicate = is_exact_gelu});
  return make_linear_layer_pattern(make_reshape_pattern(activated), {"matmul_1", "matmul_1_bias", "matmul_1_weights"},
                                   has_shape_of_input);
}

// Replaces the two linear layers and the activation between them by a single operation, with weights that are packed
// for its kernel. `match` has the tensors that the pattern has found: for layer "matmul_0", its result,
// "matmul_0_weights" and "matmul_0_bias", and the same for "matmul_1". `match.root` is the final result.
bool replace_feed_forward(const PatternMatchResult& match) {
  Subgraph& block = *match.root->owner;
  auto feed_forward = std::make_unique<op::combo>(op::combo_kind::matmul_elementwise_activation_matmul);
  for (const char* name : {"input", "matmul_0_bias", "matmul_1_bias"}) feed_forward->set_input(name, match[name]);
  for (const std::string layer : {"matmul_0", "matmul_1"}) {
    const auto& weights = static_cast<const TensorConstant&>(*match[layer + "_weights"]);
    const bool transposed = producer_of<op::matmul>(match[layer])->transpose_y;
    feed_forward->set_input(layer + "_weights", op::repack_matmul_weights(block, weights, transposed));
  }
  feed_forward->set_output("output", match.root);

  // A thread computes 64 rows at a time. Its scratch memory holds the hidden layer and the output, rounded up to a
  // multiple of 16384 elements.
  constexpr size_t rows_per_thread = 64, scratch_alignment = 16384;
  const auto total_columns = static_cast<size_t>(match.root->shape[1] + match["matmul_0"]->shape[1]);
  const auto elements_per_thread = static_cast<int64_t>(align_up(total_columns * rows_per_thread, scratch_alignment));
  constexpr int64_t max_threads = INT64_MAX;
  feed_forward->set_output(
      "scratch", add_scratch_per_thread(match, "elementwise activation matmul " + match.root->name(),
                                        elements_per_thread, max_threads));
  replace_root_producer(match, std::move(feed_forward));
  return true;
}

// --- Attention ---------------------------------------------------------------------------------------

// Whether a tensor is a batch of fp16 matrices of `rows` x `columns`, with the batch dimensions of `batch_reference`.
bool is_fp16_matrix_batch(const Tensor& tensor, const Tensor& batch_reference, int64_t rows, int64_t columns) {
  const size_t rank = batch_reference.rank();
  return tensor.rank() == rank && tensor.data_type == VELTDataTypeFloat16 &&
         std::equal(tensor.shape.begin(), tensor.shape.end() - 2, batch_reference.shape.begin()) &&
         tensor.shape[rank - 2] == rows && tensor.shape[rank - 1] == columns;
}

// Whether a matrix product has only options that the fused operation supports: no transposed x, bias or special kernel.
bool is_plain_matmul(const Tensor& result, PatternMatchResult&) {
  const auto* product = producer_of<op::matmul>(&result);
  return product && !product->transpose_x && !product->find_input("bias") && !product->preset_kernel_id;
}

template <uint32_t function> bool has_function(const Tensor& result, PatternMatchResult&) {
  const auto* arithmetic = producer_of<op::binary_arithmetic>(&result);
  return arithmetic && arithmetic->function == function;
}

// What happens to the scores between the product of queries and keys and the softmax. The fused operation interprets a
// single number as a scale, and any other tensor as a mask.
enum class ScoreForm { plain, scaled, masked };

// Whether a softmax normalizes the last axis of the scores, without a logarithm.
bool normalizes_last_axis(const op::softmax& softmax, const Tensor& scores) {
  return !softmax.log_softmax && softmax.axis == scores.rank() - 1;
}

bool is_scalar(const Tensor& tensor) {
  return tensor.num_elements() == 1 && tensor.rank() < 2;
}

// Whether the fused operation supports the types, sizes and options of a matched attention. The operation isn't made
// for fewer than 32 queries or keys, or for shorter heads.
bool is_attention(ScoreForm form, const Tensor& result, PatternMatchResult& match) {
  const Tensor& scores = *match["scores"];
  const size_t rank = scores.rank();
  if (rank < 3 || scores.has_dynamic_shape()) return false;
  if (!normalizes_last_axis(*producer_of<op::softmax>(match["weights"]), scores)) return false;
  if (!is_plain_matmul(result, match) || producer_of<op::matmul>(&result)->transpose_y) return false;

  constexpr int64_t min_size = 32;                       // of queries, keys and a head
  const int64_t query_count = scores.shape[rank - 2], key_count = scores.shape[rank - 1];
  const int64_t head_size = result.shape.back();
  if (std::min({query_count, key_count, head_size}) < min_size) return false;

  const auto is_matrix_batch = [&](const Tensor& tensor, int64_t rows, int64_t columns) {
    return is_fp16_matrix_batch(tensor, scores, rows, columns);
  };
  const Tensor &queries = *match["input0"], &keys = *match["keys"], &values = *match["input2"];
  const bool transposes_keys = producer_of<op::matmul>(&scores)->transpose_y;
  const bool has_matching_keys =
      transposes_keys ? is_matrix_batch(keys, key_count, head_size) : is_matrix_batch(keys, head_size, key_count);
  if (!has_matching_keys || !is_matrix_batch(scores, query_count, key_count) ||
      !is_matrix_batch(result, query_count, head_size) || !is_matrix_batch(values, key_count, head_size) ||
      !is_matrix_batch(queries, query_count, head_size))
    return false;

  if (form == ScoreForm::scaled) return is_scalar(*match["input3"]);
  if (form == ScoreForm::masked) return is_matrix_batch(*match["input3"], query_count, key_count);
  return true;
}

// Matches the scores: the product of queries and keys, multiplied by a number, or with an added mask.
PatternPointer make_score_pattern(ScoreForm form) {
  const auto score_matmul =
      produced_by("matmul", {{"input0", make_any_pattern("input0")}, {"input1", make_any_pattern("keys")}},
                  {.name = "scores", .predicate = is_plain_matmul});
  if (form == ScoreForm::scaled)
    return commutative_op("mul|binary_arithmetic", score_matmul, make_constant_pattern("input3"),
                          {.predicate = has_function<VELTArithmeticMul>});
  if (form == ScoreForm::masked)
    return commutative_op("add|binary_arithmetic", score_matmul, make_any_pattern("input3"),
                          {.predicate = has_function<VELTArithmeticAdd>});
  return score_matmul;
}

// Matches softmax(scores) * values.
PatternPointer make_attention_pattern(ScoreForm form) {
  const auto weights = produced_by("softmax", {{"input", make_score_pattern(form)}}, {.name = "weights"});
  const auto can_fuse = [form](const Tensor& result, PatternMatchResult& match) {
    return is_attention(form, result, match);
  };
  return produced_by("matmul", {{"input0", weights}, {"input1", make_any_pattern("input2")}}, {.predicate = can_fuse});
}

// Replaces softmax(queries * keys) * values by a single operation. `match` has the tensors that the pattern has found:
// "input0" are the queries, "input2" the values, and "input3" an optional scale or mask. The kernel needs keys as [head
// size, keys], so keys with the other order are transposed first.
bool replace_attention(const PatternMatchResult& match) {
  Subgraph& block = *match.root->owner;
  Tensor* keys = match["keys"];
  if (producer_of<op::matmul>(match["scores"])->transpose_y)
    keys = op::add_transpose(block, *producer_of<Operation>(match.root), keys,
                             "transpose for matmul softmax matmul " + match.root->name());
  auto attention = std::make_unique<op::combo>(op::combo_kind::matmul_softmax_matmul);
  attention->set_input("input0", match["input0"]);
  attention->set_input("input1", keys);
  attention->set_input("input2", match["input2"]);
  if (Tensor* scale_or_mask = match.find("input3")) attention->set_input("input3", scale_or_mask);
  attention->set_output("output", match.root);

  // A thread computes a tile of 64 queries at a time. Its scratch memory holds the queries and their scores. The
  // runtime rejects the graph if this memory is smaller than `matmul_softmax_matmul_scratch_size` (records.h).
  constexpr int64_t queries_per_tile = 64;
  const Tensor& result = *match.root;
  const int64_t query_count = result.shape[result.rank() - 2], head_size = result.shape.back();
  const int64_t head_count = result.num_elements() / head_size / query_count;
  const int64_t tiles_per_head = (query_count + queries_per_tile - 1) / queries_per_tile;
  const int64_t elements_per_thread = (keys->shape.back() + head_size) * queries_per_tile;
  attention->set_output("scratch",
                        add_scratch_per_thread(match, "matmul softmax matmul " + result.name(),
                                               elements_per_thread, head_count * tiles_per_head));
  replace_root_producer(match, std::move(attention));
  return true;
}

}  // namespace

Fusions attention_fusions() {
  Fusions fusions{{make_rotation_pattern(), replace_rotation},
                  {make_feed_forward_pattern(), replace_feed_forward, targets_vxa<2>}};
  for (const ScoreForm form : {ScoreForm::plain, ScoreForm::scaled, ScoreForm::masked})
    fusions.push_back({make_attention_pattern(form), replace_attention, targets_vxa<2>});
  return fusions;
}

}  // namespace velt::graph_compiler
