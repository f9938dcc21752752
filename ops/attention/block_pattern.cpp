// Fuses a whole attention block into one operation: x + projection(attention(normalised x)). A single matrix product
// must compute all queries, keys and values.
#include "ops/attention/patterns.h"

#include "foundation/checked.h"
#include "graph/compiler/rewrite.h"
#include "ops/activation/activation_op.h"
#include "ops/attention/combo_op.h"
#include "ops/attention/records.h"
#include "ops/attention/repack.h"
#include "ops/data_movement/permute_op.h"
#include "ops/data_movement/slice/slice_op.h"
#include "ops/matmul/matmul_op.h"
#include "ops/normalization/spatial_norm_op.h"
#include "platform/process_lock.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using op::combo, op::combo_kind;
using permutation = std::vector<int64_t>;

// --- From an operand of the attention back to the product that computes it ----------------------------

// If a tensor is the result of a permutation by `perm`, returns the input of this permutation, otherwise null.
Tensor* find_permute_input(const Tensor* tensor, const permutation& perm) {
  const auto* permute = producer_of<op::permute>(tensor);
  return permute && permute->perm == perm ? permute->input("input") : nullptr;
}

const combo* find_combo(const Tensor* tensor, combo_kind kind) {
  const auto* producer = producer_of<combo>(tensor);
  return producer && producer->variant == kind ? producer : nullptr;
}

// The queries, keys or values of an attention. They are the part `stack_index` of a tensor with the shape [3, items,
// heads, rows, head size]. They may be rotated and scaled after that.
struct AttentionOperand {
  Tensor* stacked_tensor = nullptr;
  int64_t stack_index = 0;
  const combo* rotation = nullptr;
  std::optional<float> scale;
};

// If a tensor is a single part of a stacked tensor, returns the slice that selects this part, otherwise null.
const op::slice* find_stack_slice(const Tensor* tensor) {
  const auto* squeeze = producer_of<Operation>(tensor);
  if (!squeeze || squeeze->kind != "squeeze") return nullptr;
  const auto* slice = producer_of<op::slice>(squeeze->input("input"));
  if (!slice || slice->inputs().size() != 1) return nullptr;
  size_list single_part_shape = slice->input("input")->shape;
  single_part_shape[0] = 1;
  const bool selects_single_part = slice->output("output")->shape == single_part_shape && !slice->begin_mask[0];
  return selects_single_part ? slice : nullptr;
}

// Finds out how the queries, keys or values of an attention were computed. `tensor` must be a part of a tensor that
// stacks all three, [3, items, heads, rows, head size]. The part may then be rotated by a rotary embedding, and a
// rotated one may be multiplied by a constant. This goes back from the last of these steps to the first. If the tensor
// has another form, `stacked_tensor` is null in the result.
AttentionOperand match_attention_operand(const Tensor* tensor) {
  AttentionOperand operand;
  const auto* scaling = producer_of<Operation>(tensor);
  if (scaling && scaling->kind == "mul") {
    Tensor *rotated = scaling->input("input0"), *scale = scaling->input("input1");
    if (rotated->is_constant()) std::swap(rotated, scale);
    if (scale->rank() >= 2 || !scale->is_inline_constant()) return {};
    operand.scale = read_scalar_constant(scale);
    if (!operand.scale || !find_combo(rotated, combo_kind::rotation)) return {};
    tensor = rotated;
  }
  operand.rotation = find_combo(tensor, combo_kind::rotation);
  if (operand.rotation) tensor = operand.rotation->input("input");
  const op::slice* slice = find_stack_slice(tensor);
  if (!slice) return {};
  operand.stacked_tensor = slice->input("input");
  operand.stack_index = slice->begin[0];
  return operand;
}

// --- The block ---------------------------------------------------------------------------------------

struct BlockSizes {
  int64_t batch_size, heads, rows, head_size, features;
  int64_t projection_width() const { return heads * head_size; }
};

struct AttentionBlock {
  BlockSizes sizes;
  AttentionOperand queries, keys, values;
  PatternMatchResult projection;         // matches the product that computes queries, keys and values
  int64_t first_qkv_row = 0, first_gate_row = -1;  // first rows in the weights of this product; -1: no gates
};

bool is_fp16_vector(const Tensor& tensor, int64_t size) {
  return tensor.shape == size_list{size} && tensor.data_type == VELTDataTypeFloat16 && tensor.is_contiguous();
}

// The linear layers of a block: one computes queries, keys and values, the other projects the outputs of all heads.
constexpr layer_names qkv_layer = {.product = "qkv", .bias = "qkv_bias", .weights = "qkv_weights"};
constexpr layer_names out_layer = {.product = "out", .bias = "out_bias", .weights = "out_weights"};

// Matches the product of the normalised input with the weights for queries, keys and values, and the reshapes around
// it.
PatternPointer make_projection_pattern() {
  const auto norm = produced_by(
      "rms_norm", {{"input", make_any_pattern("input")}, {"scale", make_any_pattern("scale")}}, {.name = "norm"});
  return make_reshape_pattern(make_linear_layer_pattern(make_reshape_pattern(norm), qkv_layer));
}

// If a tensor is the output of an operation of this kind, returns the operation's input, otherwise null.
const Tensor* find_input_if_kind(const Tensor* tensor, std::string_view kind) {
  const auto* op = producer_of<Operation>(tensor);
  return op && op->kind == kind ? op->input("input") : nullptr;
}

// Returns the slice of the product's columns that `gate` is computed from, or null. `gate` must be the sigmoid of this
// slice, transposed to [items, heads, rows, 1].
const op::slice* find_gate_slice(const Tensor* gate, const BlockSizes& sizes) {
  if (gate->shape != size_list{sizes.batch_size, sizes.heads, sizes.rows, 1}) return nullptr;
  const auto* sigmoid = producer_of<op::elementwise_activation>(gate);
  if (!sigmoid || sigmoid->function != VELTActivationFunctionSigmoid) return nullptr;
  const Tensor* transposed_gates = find_input_if_kind(sigmoid->input("input"), "reshape");
  if (!transposed_gates) return nullptr;
  const Tensor* gates = find_permute_input(transposed_gates, {0, 2, 1});
  if (!gates || gates->shape != size_list{sizes.batch_size, sizes.rows, sizes.heads}) return nullptr;
  const Tensor* unshaped_gates = find_input_if_kind(gates, "reshape");
  return producer_of<op::slice>(unshaped_gates ? unshaped_gates : gates);
}

// Finds the slices of the product that contain the queries, keys and values, and the gates. `stacked_heads` has the
// queries, keys and values as [items, rows, 3, heads, head size]. Returns the product, or null if they don't have the
// expected form. A column of the product is computed from the row of the weights with the same index, so the ranges of
// columns are also ranges of rows in the weights.
Tensor* match_gated_projection(AttentionBlock& block, const Tensor& stacked_heads, const Tensor* gate) {
  const Tensor* qkv_columns = find_input_if_kind(&stacked_heads, "reshape");
  if (!qkv_columns) return nullptr;
  const auto* qkv_slice = producer_of<op::slice>(qkv_columns);
  const op::slice* gate_slice = find_gate_slice(gate, block.sizes);
  if (!qkv_slice || !gate_slice || qkv_slice->input("input") != gate_slice->input("input")) return nullptr;
  const auto qkv_range = qkv_slice->find_last_axis_range(), gate_range = gate_slice->find_last_axis_range();
  if (!qkv_range || qkv_range->count != 3 * block.sizes.projection_width()) return nullptr;
  if (!gate_range || gate_range->count != block.sizes.heads) return nullptr;
  block.first_qkv_row = qkv_range->first;
  block.first_gate_row = gate_range->first;
  return gate_slice->input("input");
}

// Finds the matrix product that computes the queries, keys, values and gates of all heads. Also finds where their rows
// begin in the weights of this product.
bool match_projection(AttentionBlock& block, const Tensor* gate) {
  const BlockSizes& sizes = block.sizes;
  Tensor* stacked_heads = find_permute_input(block.queries.stacked_tensor, {2, 0, 3, 1, 4});
  if (!stacked_heads) return false;
  if (stacked_heads->shape != size_list{sizes.batch_size, sizes.rows, 3, sizes.heads, sizes.head_size}) return false;
  Tensor* projected = gate ? match_gated_projection(block, *stacked_heads, gate) : stacked_heads;
  if (!projected) return false;
  block.projection = platform::lazy_static<make_projection_pattern>()->match(projected);
  return bool(block.projection);
}

// Whether the tables of a rotation have the type and shape that the fused operation supports. There may be no rotation.
bool has_supported_tables(const combo* rotation, const BlockSizes& sizes) {
  if (!rotation) return true;
  for (const char* name : {"cos", "sin"}) {
    const Tensor& table = *rotation->input(name);
    if (!table.is_constant() || table.data_type != VELTDataTypeFloat16) return false;
    if (table.shape != size_list{sizes.rows, sizes.head_size}) return false;
  }
  return sizes.head_size % 2 == 0;
}

bool have_same_tables(const combo* a, const combo* b) {
  return !a || !b || (a->input("cos") == b->input("cos") && a->input("sin") == b->input("sin"));
}

// Whether rows can be repacked in groups of 32. If some rows remain, they form a group whose size must divide 32.
bool can_repack_rows(int64_t rows) { return rows % 32 == 0 || 32 % (rows % 32) == 0; }

// Returns the number of rows in the weights of the product that computes queries, keys, values and gates.
int64_t count_weight_rows(const BlockSizes& sizes, const Tensor* gate) {
  return 3 * sizes.projection_width() + (gate ? sizes.heads : 0);
}

bool are_supported_sizes(const BlockSizes& sizes, const Tensor* gate) {
  constexpr int64_t min_rows_with_gate = 4;
  if (gate && sizes.rows < min_rows_with_gate) return false;
  return sizes.projection_width() % 32 == 0 && sizes.features % 32 == 0 &&
         can_repack_rows(count_weight_rows(sizes, gate));
}

// Finds the queries, keys and values of the attention. They must be parts of the same tensor. Only queries may be
// scaled, and values must not be rotated.
bool match_attention_operands(AttentionBlock& block, const combo& attention_core) {
  const Tensor* keys = find_permute_input(attention_core.input("input1"), {0, 1, 3, 2});
  if (!keys) return false;
  block.queries = match_attention_operand(attention_core.input("input0"));
  block.keys = match_attention_operand(keys);
  block.values = match_attention_operand(attention_core.input("input2"));
  const AttentionOperand &q = block.queries, &k = block.keys, &v = block.values;
  if (!q.stacked_tensor || q.stacked_tensor != k.stacked_tensor || q.stacked_tensor != v.stacked_tensor) return false;
  if (k.scale || v.scale || v.rotation) return false;
  return have_same_tables(q.rotation, k.rotation) && has_supported_tables(q.rotation, block.sizes) &&
         has_supported_tables(k.rotation, block.sizes);
}

// Whether the weights of a linear layer are stored as [rows, columns].
bool has_weights_of_shape(const PatternMatchResult& match, const layer_names& names, int64_t rows, int64_t columns) {
  return producer_of<op::matmul>(match[names.product])->transpose_y &&
         match[names.weights]->shape == size_list{rows, columns};
}

bool has_supported_weights(const AttentionBlock& block, const PatternMatchResult& match, const Tensor* gate) {
  const BlockSizes& sizes = block.sizes;
  const PatternMatchResult& projection = block.projection;
  const int64_t weight_rows = count_weight_rows(sizes, gate);
  const Tensor &norm_scale = *projection["scale"], &qkv_bias = *projection[qkv_layer.bias];
  const Tensor& out_bias = *match[out_layer.bias];
  return is_fp16_vector(norm_scale, sizes.features) && is_fp16_vector(qkv_bias, weight_rows) &&
         qkv_bias.is_constant() && is_fp16_vector(out_bias, sizes.features) &&
         has_weights_of_shape(projection, qkv_layer, weight_rows, sizes.features) &&
         has_weights_of_shape(match, out_layer, sizes.features, sizes.projection_width());
}

// Returns the parts of an attention block, x + projection(attention(normalized x)), or nullopt if the fused operation
// doesn't support it. `match` has the tensors that the pattern has found: "input" is x, "core" the attention of all
// heads, "gate" an optional factor for its results, and "merged" these results after the heads were moved next to each
// other in each row.
std::optional<AttentionBlock> match_block(const Tensor& result, const PatternMatchResult& match) {
  const auto* attention_core = producer_of<combo>(match["core"]);
  const Tensor &x = *match["input"], &merged_heads = *match["merged"], *gate = match.find("gate");
  const size_list& shape = attention_core->input("input0")->shape;   // [items, heads, rows, head size]
  const bool has_scale_or_mask = attention_core->find_input("input3");
  if (has_scale_or_mask || shape.size() != 4) return std::nullopt;
  if (x.rank() < 3 || x.shape != result.shape || x.data_type != VELTDataTypeFloat16) return std::nullopt;
  if (!merged_heads.is_contiguous() || !find_permute_input(&merged_heads, {0, 2, 1, 3})) return std::nullopt;

  AttentionBlock block;
  block.sizes = {.batch_size = shape[0],
                 .heads = shape[1],
                 .rows = shape[2],
                 .head_size = shape[3],
                 .features = x.shape.back()};
  const BlockSizes& sizes = block.sizes;
  const bool has_expected_shape =
      x.shape[x.rank() - 2] == sizes.rows && x.num_elements() == sizes.batch_size * sizes.rows * sizes.features;
  if (!has_expected_shape || !are_supported_sizes(sizes, gate)) return std::nullopt;
  if (!match_attention_operands(block, *attention_core) || !match_projection(block, gate)) return std::nullopt;

  const auto* norm = producer_of<op::spatial_norm>(block.projection["norm"]);
  const bool normalizes_x = block.projection["input"] == &x && !norm->find_input("epsilon");
  if (!normalizes_x || !has_supported_weights(block, match, gate)) return std::nullopt;
  return block;
}

PatternPointer make_block_pattern(bool has_gate) {
  PatternPointer heads = produced_by("combo_matmul_softmax_matmul", {}, {.name = "core"});
  if (has_gate) heads = commutative_op("mul", heads, make_any_pattern("gate"));
  const auto merged = produced_by("permute|transpose", {{"input", heads}}, {.name = "merged"});
  const auto projected = make_reshape_pattern(make_linear_layer_pattern(make_reshape_pattern(merged), out_layer));
  const auto can_fuse = [](const Tensor& result, PatternMatchResult& match) {
    return bool(match_block(result, match));
  };
  return commutative_op("add", projected, make_any_pattern("input"), {.predicate = can_fuse});
}

// --- The operation -----------------------------------------------------------------------------------

// Returns a new constant with the parameters of the fused operation. Its kernel reads them as an operand, because it
// has no parameters in the serialized graph. A gate row of -1 means that the block has no gates.
Tensor* add_params_constant(const PatternMatchResult& match, const AttentionBlock& block) {
  attention_params params{};
  if (block.queries.rotation) params.flags |= attention_params::rotate_query;
  if (block.keys.rotation) params.flags |= attention_params::rotate_key;
  if (block.queries.scale) params.flags |= attention_params::scale_query;
  if (block.first_gate_row >= 0) params.flags |= attention_params::gate;
  params.heads = static_cast<uint64_t>(block.sizes.heads);
  params.head_dim = static_cast<uint64_t>(block.sizes.head_size);
  // The kernel adds epsilon to the sum of squares, and the model to their mean.
  params.norm_epsilon =
      producer_of<op::spatial_norm>(block.projection["norm"])->epsilon * static_cast<float>(block.sizes.features);
  params.query_scale = block.queries.scale.value_or(1);
  Tensor prototype("attention params for " + match.root->name());
  prototype.data_type = VELTDataTypeInt8;
  prototype.set_shape({sizeof params});
  auto constant = std::make_unique<TensorConstant>(prototype);
  constant->set_constant_from_bytes(std::as_bytes(std::span(&params, 1)));
  return match.root->owner->add_tensor(std::move(constant));
}

// Returns the size of the scratch tensor for each thread. It has regions for queries, keys, values and scores. The
// kernel rejects a size below `attention_scratch_size` (records.h).
int64_t count_elements_per_thread(const BlockSizes& sizes) {
  constexpr uint64_t region_alignment = 8192;
  const auto heads = static_cast<uint64_t>(sizes.heads);
  const auto max_width = static_cast<uint64_t>(std::max(sizes.features, sizes.projection_width()));
  const uint64_t padded_rows = align_up(static_cast<uint64_t>(sizes.rows), uint64_t{64});
  const uint64_t padded_width = align_up(max_width, uint64_t{64});
  const uint64_t operand_region = align_up(padded_width * padded_rows, region_alignment);
  const uint64_t score_region = align_up(heads * padded_rows * padded_rows, region_alignment);
  return static_cast<int64_t>(3 * operand_region + score_region);
}

// Returns the rows of the queries, keys, values and gates in the weights of their common product.
std::vector<op::row_range> list_weight_rows(const AttentionBlock& block) {
  const int64_t width = block.sizes.projection_width();
  std::vector<op::row_range> ranges;
  for (const AttentionOperand* operand : {&block.queries, &block.keys, &block.values})
    ranges.push_back({.first = block.first_qkv_row + operand->stack_index * width, .count = width});
  if (block.first_gate_row >= 0) ranges.push_back({.first = block.first_gate_row, .count = block.sizes.heads});
  return ranges;
}

const TensorConstant& as_constant(const Tensor* tensor) { return static_cast<const TensorConstant&>(*tensor); }

// Adds the packed tables of the rotary embedding, unless neither queries nor keys are rotated.
void set_rotation_tables(combo& attention, const AttentionBlock& block, Subgraph& graph,
                         const std::string& name_suffix) {
  const combo* rotation = block.queries.rotation ? block.queries.rotation : block.keys.rotation;
  if (!rotation) return;
  const TensorConstant &cos = as_constant(rotation->input("cos")), &sin = as_constant(rotation->input("sin"));
  // The fused kernel expects the two sines of each pair of columns in the opposite order from a rotation operation.
  attention.set_input("rot_cos", op::repack_rotation_table(graph, cos, op::pair_order::unchanged, name_suffix));
  attention.set_input("rot_sin", op::repack_rotation_table(graph, sin, op::pair_order::swapped, name_suffix));
}

// Replaces the matched operations by a single one, with constants that are packed for its kernel. The weights of the
// queries, keys, values and gates belong to one matrix product of the model. The kernel needs their rows in this order,
// so they are repacked.
bool replace_with_attention_block(const PatternMatchResult& match) {
  const std::optional<AttentionBlock> block = match_block(*match.root, match);
  if (!block) return false;
  const BlockSizes& sizes = block->sizes;
  const PatternMatchResult& projection = block->projection;
  Subgraph& graph = *match.root->owner;
  const std::string name_suffix = match.root->name();
  const std::vector<op::row_range> qkv_rows = list_weight_rows(*block);
  const op::row_range out_rows = {.first = 0, .count = sizes.features};

  auto attention = std::make_unique<combo>(combo_kind::attention);
  attention->set_input("input", match["input"]);
  attention->set_input("rms_scale", projection["scale"]);
  attention->set_input("qkv_weights", op::repack_weight_rows(graph, as_constant(projection[qkv_layer.weights]),
                                                             qkv_rows, name_suffix));
  attention->set_input("qkv_bias", op::concatenate_element_ranges(graph, as_constant(projection[qkv_layer.bias]),
                                                                  qkv_rows, name_suffix));
  attention->set_input("out_weights", op::repack_weight_rows(graph, as_constant(match[out_layer.weights]),
                                                             {&out_rows, 1}, name_suffix));
  attention->set_input("out_bias", match[out_layer.bias]);
  set_rotation_tables(*attention, *block, graph, name_suffix);
  attention->set_input("params", add_params_constant(match, *block));
  attention->set_output("output", match.root);
  attention->set_output(
      "scratch", add_scratch_per_thread(match, "elementwise activation matmul " + match["core"]->name(),
                                        count_elements_per_thread(sizes), sizes.batch_size));
  replace_root_producer(match, std::move(attention));
  return true;
}

}  // namespace

Fusions attention_block_fusions() {
  constexpr bool has_gate = true;
  return {{make_block_pattern(!has_gate), replace_with_attention_block, targets_vxa<2>},
          {make_block_pattern(has_gate), replace_with_attention_block, targets_vxa<2>}};
}

}  // namespace velt::graph_compiler
