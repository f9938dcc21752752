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

AttentionOperand match_attention_operand(const Tensor* tensor) {
  AttentionOperand operand;
  const auto* scaling = producer_of<Operation>(tensor);
  if (scaling && scaling->kind == "mul") {
    Tensor *a = scaling->input("input0"), *b = scaling->input("input1");
    if (a->is_constant()) std::swap(a, b);
    operand.scale = b->rank() < 2 && b->is_inline_constant() ? read_scalar_constant(b) : std::nullopt;
    if (!operand.scale || !find_combo(a, combo_kind::rotation)) return {};
    tensor = a;
  }
  if ((operand.rotation = find_combo(tensor, combo_kind::rotation))) tensor = operand.rotation->input("input");
  const auto* squeeze = producer_of<Operation>(tensor);
  const auto* slice = squeeze && squeeze->kind == "squeeze" ? producer_of<op::slice>(squeeze->input("input")) : nullptr;
  if (!slice || slice->inputs().size() != 1) return {};
  Tensor* stacked = slice->input("input");
  size_list slice_shape = stacked->shape;
  slice_shape[0] = 1;
  if (slice->output("output")->shape != slice_shape || slice->begin_mask[0]) return {};
  operand.stack_index = slice->begin[0];
  operand.stacked_tensor = stacked;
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

// Matches the product of the normalised input with the weights for queries, keys and values, and the reshapes around
// it.
PatternPointer make_projection_pattern() {
  const auto norm = produced_by(
      "rms_norm", {{"input", make_any_pattern("input")}, {"scale", make_any_pattern("scale")}}, {.name = "norm"});
  return make_reshape_pattern(
      make_linear_layer_pattern(make_reshape_pattern(norm), {"qkv", "qkv_bias", "qkv_weights"}));
}

// Returns the slice of the product's columns that `gate` is computed from, or null. `gate` must be the sigmoid of this
// slice, transposed to [items, heads, rows, 1].
const op::slice* find_gate_slice(const Tensor* gate, const BlockSizes& sizes) {
  const auto* sigmoid = producer_of<op::elementwise_activation>(gate);
  if (!sigmoid || sigmoid->function != VELTActivationFunctionSigmoid ||
      gate->shape != size_list{sizes.batch_size, sizes.heads, sizes.rows, 1})
    return nullptr;
  const auto find_input_if_kind = [](const Tensor* tensor, std::string_view kind) -> const Tensor* {
    const auto* op = tensor ? producer_of<Operation>(tensor) : nullptr;
    return op && op->kind == kind ? op->input("input") : nullptr;
  };
  const Tensor* transposed_gates = find_input_if_kind(sigmoid->input("input"), "reshape");
  const Tensor* gates = transposed_gates ? find_permute_input(transposed_gates, {0, 2, 1}) : nullptr;
  if (!gates || gates->shape != size_list{sizes.batch_size, sizes.rows, sizes.heads}) return nullptr;
  if (const Tensor* reshaped_gates = find_input_if_kind(gates, "reshape")) gates = reshaped_gates;
  return producer_of<op::slice>(gates);
}

// Finds the matrix product that computes the queries, keys, values and gates of all heads. Also finds where their rows
// begin in the weights of this product.
bool match_projection(AttentionBlock& block, const Tensor* gate) {
  const BlockSizes& sizes = block.sizes;
  const Tensor* stacked_heads = find_permute_input(block.queries.stacked_tensor, {2, 0, 3, 1, 4});
  if (!stacked_heads ||
      stacked_heads->shape != size_list{sizes.batch_size, sizes.rows, 3, sizes.heads, sizes.head_size})
    return false;
  Tensor* projected = const_cast<Tensor*>(stacked_heads);
  if (gate) {
    const auto* reshape = producer_of<Operation>(stacked_heads);
    const auto* qkv_slice =
        reshape && reshape->kind == "reshape" ? producer_of<op::slice>(reshape->input("input")) : nullptr;
    const op::slice* gate_slice = find_gate_slice(gate, sizes);
    if (!qkv_slice || !gate_slice || qkv_slice->input("input") != gate_slice->input("input")) return false;
    const auto qkv_rows = qkv_slice->find_last_axis_range(), gate_rows = gate_slice->find_last_axis_range();
    if (!qkv_rows || !gate_rows || qkv_rows->count != 3 * sizes.projection_width() || gate_rows->count != sizes.heads)
      return false;
    block.first_qkv_row = qkv_rows->first;
    block.first_gate_row = gate_rows->first;
    projected = gate_slice->input("input");
  }
  block.projection = platform::lazy_static<make_projection_pattern>()->match(projected);
  return bool(block.projection);
}

bool are_rotation_tables(const combo& rotation, const BlockSizes& sizes) {
  return std::ranges::all_of(std::initializer_list<const char*>{"cos", "sin"}, [&](const char* name) {
    const Tensor& table = *rotation.input(name);
    return table.is_constant() && table.data_type == VELTDataTypeFloat16 &&
           table.shape == size_list{sizes.rows, sizes.head_size} && sizes.head_size % 2 == 0;
  });
}

bool have_same_tables(const combo* a, const combo* b) {
  return !a || !b || (a->input("cos") == b->input("cos") && a->input("sin") == b->input("sin"));
}

// Whether rows can be repacked in groups of 32. If some rows remain, they form a group whose size must divide 32.
bool can_repack_rows(int64_t rows) { return rows % 32 == 0 || 32 % (rows % 32) == 0; }

// Returns the parts of an attention block, or nullopt if the fused operation doesn't support it.
std::optional<AttentionBlock> match_block(const Tensor& result, const PatternMatchResult& match) {
  const auto* attention_core = producer_of<combo>(match["core"]);
  const Tensor &x = *match["input"], *gate = match.find("gate");
  const size_list& shape = attention_core->input("input0")->shape;
  if (attention_core->find_input("input3") || shape.size() != 4 || x.rank() < 3 || x.shape != result.shape ||
      x.data_type != VELTDataTypeFloat16 || !match["merged"]->is_contiguous() ||
      !find_permute_input(match["merged"], {0, 2, 1, 3}))
    return std::nullopt;
  AttentionBlock block;
  block.sizes = {shape[0], shape[1], shape[2], shape[3], x.shape.back()};
  const BlockSizes& sizes = block.sizes;
  const int64_t projection_width = sizes.projection_width(),
                weight_rows = 3 * projection_width + (gate ? sizes.heads : 0);
  if (x.shape[x.rank() - 2] != sizes.rows || x.num_elements() != sizes.batch_size * sizes.rows * sizes.features ||
      projection_width % 32 != 0 || sizes.features % 32 != 0 || !can_repack_rows(weight_rows) ||
      (gate && sizes.rows < 4))
    return std::nullopt;

  const Tensor* keys = find_permute_input(attention_core->input("input1"), {0, 1, 3, 2});
  if (!keys) return std::nullopt;
  block.queries = match_attention_operand(attention_core->input("input0"));
  block.keys = match_attention_operand(keys);
  block.values = match_attention_operand(attention_core->input("input2"));
  const AttentionOperand &q = block.queries, &k = block.keys, &v = block.values;
  if (!q.stacked_tensor || q.stacked_tensor != k.stacked_tensor || q.stacked_tensor != v.stacked_tensor || k.scale ||
      v.scale || v.rotation || !have_same_tables(q.rotation, k.rotation) ||
      (q.rotation && !are_rotation_tables(*q.rotation, sizes)) ||
      (k.rotation && !are_rotation_tables(*k.rotation, sizes)) || !match_projection(block, gate))
    return std::nullopt;

  const PatternMatchResult& projection = block.projection;
  const auto* norm = producer_of<op::spatial_norm>(projection["norm"]);
  const auto has_weights_of_shape = [&](const PatternMatchResult& layer_match, const char* product_name,
                                        const char* weights_name, int64_t outer_size, int64_t inner_size) {
    return producer_of<op::matmul>(layer_match[product_name])->transpose_y &&
           layer_match[weights_name]->shape == size_list{outer_size, inner_size};
  };
  const bool is_supported =
      projection["input"] == &x && !norm->find_input("epsilon") &&
      is_fp16_vector(*projection["scale"], sizes.features) && is_fp16_vector(*projection["qkv_bias"], weight_rows) &&
      projection["qkv_bias"]->is_constant() && is_fp16_vector(*match["out_bias"], sizes.features) &&
      has_weights_of_shape(projection, "qkv", "qkv_weights", weight_rows, sizes.features) &&
      has_weights_of_shape(match, "out", "out_weights", sizes.features, projection_width);
  return is_supported ? std::optional(std::move(block)) : std::nullopt;
}

PatternPointer make_block_pattern(bool has_gate) {
  PatternPointer heads = produced_by("combo_matmul_softmax_matmul", {}, {.name = "core"});
  if (has_gate) heads = commutative_op("mul", heads, make_any_pattern("gate"));
  const auto merged = produced_by("permute|transpose", {{"input", heads}}, {.name = "merged"});
  const auto projected =
      make_reshape_pattern(make_linear_layer_pattern(make_reshape_pattern(merged), {"out", "out_bias", "out_weights"}));
  const auto can_fuse = [](const Tensor& result, PatternMatchResult& match) {
    return bool(match_block(result, match));
  };
  return commutative_op("add", projected, make_any_pattern("input"), {.predicate = can_fuse});
}

// --- The operation -----------------------------------------------------------------------------------

Tensor* add_params_constant(const PatternMatchResult& match, const AttentionBlock& block) {
  attention_params params{};
  if (block.queries.rotation) params.flags |= attention_params::rotate_query;
  if (block.keys.rotation) params.flags |= attention_params::rotate_key;
  if (block.queries.scale) params.flags |= attention_params::scale_query;
  if (block.first_gate_row >= 0) params.flags |= attention_params::gate;
  params.heads = static_cast<uint64_t>(block.sizes.heads);
  params.head_dim = static_cast<uint64_t>(block.sizes.head_size);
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

int64_t count_elements_per_thread(const BlockSizes& sizes) {
  const auto rows = align_up(static_cast<uint64_t>(sizes.rows), uint64_t{64}),
             row_length =
                 align_up(static_cast<uint64_t>(std::max(sizes.features, sizes.projection_width())), uint64_t{64});
  return static_cast<int64_t>(3 * align_up(row_length * rows, uint64_t{8192}) +
                              align_up(static_cast<uint64_t>(sizes.heads) * rows * rows, uint64_t{8192}));
}

bool replace_with_attention_block(const PatternMatchResult& match) {
  const std::optional<AttentionBlock> block = match_block(*match.root, match);
  if (!block) return false;
  const BlockSizes& sizes = block->sizes;
  Subgraph& graph = *match.root->owner;
  const std::string name_suffix = match.root->name();
  const auto as_constant = [](const Tensor* tensor) -> auto& { return static_cast<const TensorConstant&>(*tensor); };
  std::vector<op::row_range> row_ranges;
  for (const AttentionOperand* operand : {&block->queries, &block->keys, &block->values})
    row_ranges.push_back(
        {block->first_qkv_row + operand->stack_index * sizes.projection_width(), sizes.projection_width()});
  if (block->first_gate_row >= 0) row_ranges.push_back({block->first_gate_row, sizes.heads});
  const op::row_range output_rows{0, sizes.features};

  auto attention = std::make_unique<combo>(combo_kind::attention);
  attention->set_input("input", match["input"]);
  attention->set_input("rms_scale", block->projection["scale"]);
  attention->set_input("qkv_weights", op::repack_weight_rows(graph, as_constant(block->projection["qkv_weights"]),
                                                             row_ranges, name_suffix));
  attention->set_input("qkv_bias", op::concatenate_element_ranges(graph, as_constant(block->projection["qkv_bias"]),
                                                                  row_ranges, name_suffix));
  attention->set_input(
      "out_weights", op::repack_weight_rows(graph, as_constant(match["out_weights"]), {&output_rows, 1}, name_suffix));
  attention->set_input("out_bias", match["out_bias"]);
  if (const combo* rotation = block->queries.rotation ? block->queries.rotation : block->keys.rotation) {
    // The fused kernel expects the two sines of each pair of columns in the opposite order from a rotation operation.
    attention->set_input("rot_cos",
                         op::repack_rotation_table(graph, as_constant(rotation->input("cos")), false, name_suffix));
    attention->set_input("rot_sin",
                         op::repack_rotation_table(graph, as_constant(rotation->input("sin")), true, name_suffix));
  }
  attention->set_input("params", add_params_constant(match, *block));
  attention->set_output("output", match.root);
  attention->set_output(
      "scratch", add_scratch_per_thread(match, "scrtach for elementwise activation matmul " + match["core"]->name(),
                                        count_elements_per_thread(sizes), sizes.batch_size));
  replace_root_producer(match, std::move(attention));
  return true;
}

}  // namespace

Fusions attention_block_fusions() {
  return {{make_block_pattern(false), replace_with_attention_block, targets_vxa<2>},
          {make_block_pattern(true), replace_with_attention_block, targets_vxa<2>}};
}

}  // namespace velt::graph_compiler
