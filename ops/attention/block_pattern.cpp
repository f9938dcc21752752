// A whole attention block as one operation: x + projection(attention(normalised x)), with all heads from one product.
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
using order = std::vector<int64_t>;

// --- The way back from an operand of the attention to the product ------------------------------------

// What a tensor is a permutation of, if it is this one.
Tensor* before(const Tensor* tensor, const order& perm) {
  const auto* permute = producer_of<op::permute>(tensor);
  return permute && permute->perm == perm ? permute->input("input") : nullptr;
}

const combo* combo_behind(const Tensor* tensor, combo_kind which) {
  const auto* found = producer_of<combo>(tensor);
  return found && found->which == which ? found : nullptr;
}

// Queries, keys or values: member `part` of [3, B, H, L, E], perhaps turned, and scaled after that.
struct Operand {
  Tensor* all = nullptr;
  int64_t part = 0;
  const combo* rotation = nullptr;
  std::optional<float> scale;
};

Operand find_operand(const Tensor* tensor) {
  Operand found;
  const auto* product = producer_of<Operation>(tensor);
  if (product && product->kind == "mul") {
    Tensor *a = product->input("input0"), *b = product->input("input1");
    if (a->is_constant()) std::swap(a, b);
    found.scale = b->rank() < 2 && b->is_inline_constant() ? scalar_constant(b) : std::nullopt;
    if (!found.scale || !combo_behind(a, combo_kind::rotation)) return {};
    tensor = a;
  }
  if ((found.rotation = combo_behind(tensor, combo_kind::rotation))) tensor = found.rotation->input("input");
  const auto* squeeze = producer_of<Operation>(tensor);
  const auto* slice = squeeze && squeeze->kind == "squeeze" ? producer_of<op::slice>(squeeze->input("input")) : nullptr;
  if (!slice || slice->inputs().size() != 1) return {};
  Tensor* all = slice->input("input");
  size_list member = all->shape;
  member[0] = 1;
  if (slice->output("output")->shape != member || slice->begin_mask[0]) return {};
  found.part = slice->begin[0];
  found.all = all;
  return found;
}

// --- The block ---------------------------------------------------------------------------------------

struct Sizes { int64_t items, heads, rows, head_size, features; int64_t width() const { return heads * head_size; } };

struct Block {
  Sizes sizes;
  Operand queries, keys, values;
  PatternMatchResult projection;         // of the queries, keys and values, and the gates
  int64_t first_row = 0, first_gate = -1;        // among the rows of its weights
};

bool is_vector(const Tensor& tensor, int64_t size) {
  return tensor.shape == size_list{size} && tensor.data_type == VELTDataTypeFloat16 && tensor.is_contiguous();
}

// The product of the normalised input, in the shape that the model gives it.
PatternPointer projection_pattern() {
  const auto norm = produced_by(
      "rms_norm", {{"input", make_any_pattern("input")}, {"scale", make_any_pattern("scale")}}, {.name = "norm"});
  return reshaped(layer_of(reshaped(norm), {"qkv", "qkv_bias", "qkv_weights"}));
}

// sigmoid(gates), where these are the columns [B, L, H] behind or before the others: what they were cut from.
const op::slice* find_gates(const Tensor* gate, const Sizes& sizes) {
  const auto* sigmoid = producer_of<op::elementwise_activation>(gate);
  if (!sigmoid || sigmoid->function != VELTActivationFunctionSigmoid ||
      gate->shape != size_list{sizes.items, sizes.heads, sizes.rows, 1})
    return nullptr;
  const auto input_of = [](const Tensor* tensor, std::string_view kind) -> const Tensor* {
    const auto* op = tensor ? producer_of<Operation>(tensor) : nullptr;
    return op && op->kind == kind ? op->input("input") : nullptr;
  };
  const Tensor* turned = input_of(sigmoid->input("input"), "reshape");
  const Tensor* gates = turned ? before(turned, {0, 2, 1}) : nullptr;
  if (!gates || gates->shape != size_list{sizes.items, sizes.rows, sizes.heads}) return nullptr;
  if (const Tensor* cut = input_of(gates, "reshape")) gates = cut;
  return producer_of<op::slice>(gates);
}

// Finds the product that all heads come from, and where their rows begin in its weights.
bool find_projection(Block& block, const Tensor* gate) {
  const Sizes& s = block.sizes;
  const Tensor* heads = before(block.queries.all, {2, 0, 3, 1, 4});
  if (!heads || heads->shape != size_list{s.items, s.rows, 3, s.heads, s.head_size}) return false;
  Tensor* columns = const_cast<Tensor*>(heads);
  if (gate) {
    const auto* reshape = producer_of<Operation>(heads);
    const auto* others =
        reshape && reshape->kind == "reshape" ? producer_of<op::slice>(reshape->input("input")) : nullptr;
    const op::slice* gates = find_gates(gate, s);
    if (!others || !gates || others->input("input") != gates->input("input")) return false;
    const auto part = others->part_of_rows(), rest = gates->part_of_rows();
    if (!part || !rest || part->count != 3 * s.width() || rest->count != s.heads) return false;
    block.first_row = part->first;
    block.first_gate = rest->first;
    columns = gates->input("input");
  }
  block.projection = platform::lazy_static<projection_pattern>()->match(columns);
  return bool(block.projection);
}

bool are_tables(const combo& rotation, const Sizes& sizes) {
  return std::ranges::all_of(std::initializer_list<const char*>{"cos", "sin"}, [&](const char* name) {
    const Tensor& table = *rotation.input(name);
    return table.is_constant() && table.data_type == VELTDataTypeFloat16 &&
           table.shape == size_list{sizes.rows, sizes.head_size} && sizes.head_size % 2 == 0;
  });
}

bool share_tables(const combo* a, const combo* b) {
  return !a || !b || (a->input("cos") == b->input("cos") && a->input("sin") == b->input("sin"));
}

// Rows that can be repacked: groups of 32, or one that is shorter and divides 32.
bool fits_groups(int64_t rows) { return rows % 32 == 0 || 32 % (rows % 32) == 0; }

// What the block consists of; nothing unless one operation can do the same.
std::optional<Block> read_block(const Tensor& result, const PatternMatchResult& match) {
  const auto* core = producer_of<combo>(match["core"]);
  const Tensor &x = *match["input"], *gate = match.find("gate");
  const size_list& shape = core->input("input0")->shape;
  if (core->find_input("input3") || shape.size() != 4 || x.rank() < 3 || x.shape != result.shape ||
      x.data_type != VELTDataTypeFloat16 || !match["merged"]->is_contiguous() || !before(match["merged"], {0, 2, 1, 3}))
    return std::nullopt;
  Block block;
  block.sizes = {shape[0], shape[1], shape[2], shape[3], x.shape.back()};
  const Sizes& s = block.sizes;
  const int64_t width = s.width(), rows = 3 * width + (gate ? s.heads : 0);
  if (x.shape[x.rank() - 2] != s.rows || x.num_elements() != s.items * s.rows * s.features || width % 32 != 0 ||
      s.features % 32 != 0 || !fits_groups(rows) || (gate && s.rows < 4))
    return std::nullopt;

  const Tensor* keys = before(core->input("input1"), {0, 1, 3, 2});
  if (!keys) return std::nullopt;
  block.queries = find_operand(core->input("input0"));
  block.keys = find_operand(keys);
  block.values = find_operand(core->input("input2"));
  const Operand &q = block.queries, &k = block.keys, &v = block.values;
  if (!q.all || q.all != k.all || q.all != v.all || k.scale || v.scale || v.rotation ||
      !share_tables(q.rotation, k.rotation) || (q.rotation && !are_tables(*q.rotation, s)) ||
      (k.rotation && !are_tables(*k.rotation, s)) || !find_projection(block, gate))
    return std::nullopt;

  const PatternMatchResult& projection = block.projection;
  const auto* norm = producer_of<op::spatial_norm>(projection["norm"]);
  const auto is_layer = [&](const PatternMatchResult& from, const char* product, const char* weights, int64_t outer,
                            int64_t inner) {
    return producer_of<op::matmul>(from[product])->transpose_y && from[weights]->shape == size_list{outer, inner};
  };
  const bool fits = projection["input"] == &x && !norm->find_input("epsilon") &&
                    is_vector(*projection["scale"], s.features) && is_vector(*projection["qkv_bias"], rows) &&
                    projection["qkv_bias"]->is_constant() && is_vector(*match["out_bias"], s.features) &&
                    is_layer(projection, "qkv", "qkv_weights", rows, s.features) &&
                    is_layer(match, "out", "out_weights", s.features, width);
  return fits ? std::optional(std::move(block)) : std::nullopt;
}

PatternPointer make_block_pattern(bool gated) {
  PatternPointer heads = produced_by("combo_matmul_softmax_matmul", {}, {.name = "core"});
  if (gated) heads = either_way("mul", heads, make_any_pattern("gate"));
  const auto merged = produced_by("permute|transpose", {{"input", heads}}, {.name = "merged"});
  const auto projected = reshaped(layer_of(reshaped(merged), {"out", "out_bias", "out_weights"}));
  const auto fits = [](const Tensor& result, PatternMatchResult& match) { return bool(read_block(result, match)); };
  return either_way("add", projected, make_any_pattern("input"), {.predicate = fits});
}

// --- The operation -----------------------------------------------------------------------------------

Tensor* add_parameters(const PatternMatchResult& match, const Block& block) {
  attention_params params{};
  if (block.queries.rotation) params.flags |= attention_params::rotate_query;
  if (block.keys.rotation) params.flags |= attention_params::rotate_key;
  if (block.queries.scale) params.flags |= attention_params::scale_query;
  if (block.first_gate >= 0) params.flags |= attention_params::gate;
  params.heads = static_cast<uint64_t>(block.sizes.heads);
  params.head_dim = static_cast<uint64_t>(block.sizes.head_size);
  params.norm_epsilon =
      producer_of<op::spatial_norm>(block.projection["norm"])->epsilon * static_cast<float>(block.sizes.features);
  params.query_scale = block.queries.scale.value_or(1);
  Tensor like("attention params for " + match.root->name());
  like.data_type = VELTDataTypeInt8;
  like.set_shape({sizeof params});
  auto constant = std::make_unique<TensorConstant>(like);
  constant->set_constant_from_bytes(std::as_bytes(std::span(&params, 1)));
  return match.root->owner->add_tensor(std::move(constant));
}

int64_t slot_elements(const Sizes& sizes) {
  const auto rows = align_up(static_cast<uint64_t>(sizes.rows), uint64_t{64}),
             width = align_up(static_cast<uint64_t>(std::max(sizes.features, sizes.width())), uint64_t{64});
  return static_cast<int64_t>(3 * align_up(width * rows, uint64_t{8192}) +
                              align_up(static_cast<uint64_t>(sizes.heads) * rows * rows, uint64_t{8192}));
}

bool rewrite_block(const PatternMatchResult& match) {
  const std::optional<Block> found = read_block(*match.root, match);
  if (!found) return false;
  const Sizes& sizes = found->sizes;
  Subgraph& graph = *match.root->owner;
  const std::string ending = match.root->name();
  const auto constant = [](const Tensor* tensor) -> auto& { return static_cast<const TensorConstant&>(*tensor); };
  std::vector<op::row_range> ranges;
  for (const Operand* operand : {&found->queries, &found->keys, &found->values})
    ranges.push_back({found->first_row + operand->part * sizes.width(), sizes.width()});
  if (found->first_gate >= 0) ranges.push_back({found->first_gate, sizes.heads});
  const op::row_range all{0, sizes.features};

  auto block = std::make_unique<combo>(combo_kind::attention);
  block->set_input("input", match["input"]);
  block->set_input("rms_scale", found->projection["scale"]);
  block->set_input("qkv_weights",
                   op::repack_rows(graph, constant(found->projection["qkv_weights"]), ranges, ending));
  block->set_input("qkv_bias", op::repack_elements(graph, constant(found->projection["qkv_bias"]), ranges, ending));
  block->set_input("out_weights", op::repack_rows(graph, constant(match["out_weights"]), {&all, 1}, ending));
  block->set_input("out_bias", match["out_bias"]);
  if (const combo* rotation = found->queries.rotation ? found->queries.rotation : found->keys.rotation) {
    // The block multiplies by the sine that stands beside the factor, a rotation by that of the result's own place.
    block->set_input("rot_cos", op::repack_table(graph, constant(rotation->input("cos")), false, ending));
    block->set_input("rot_sin", op::repack_table(graph, constant(rotation->input("sin")), true, ending));
  }
  block->set_input("params", add_parameters(match, *found));
  block->set_output("output", match.root);
  block->set_output("scratch", add_slots(match, "scrtach for elementwise activation matmul " + match["core"]->name(),
                                         slot_elements(sizes), sizes.items));
  take_root_place(match, std::move(block));
  return true;
}

}  // namespace

Fusions attention_block_fusions() {
  return {{make_block_pattern(false), rewrite_block, on_vxa<2>},
          {make_block_pattern(true), rewrite_block, on_vxa<2>}};
}

}  // namespace velt::graph_compiler
