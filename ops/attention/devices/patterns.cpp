// Blocks that only the VXA of devices has kernels for, in models that want them.
#include "graph/compiler/fusion.h"
#include "graph/compiler/rewrite.h"
#include "ops/attention/combo_op.h"
#include "ops/matmul/matmul_op.h"
#include "ops/normalization/normalization_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using op::combo, op::combo_kind;

// The types in which the second generation computes, and those after it.
bool has_device_type(const Tensor& tensor) {
  const bool newer = get_target_hardware(tensor.owner->target()).vxa_generation > 2;
  return tensor.data_type == VELTDataTypeFloat32 || (newer && tensor.data_type == VELTDataTypeBFloat16);
}

// Ones everywhere but in the last row, where 224 zeros and 224 ones take turns: kernels know it by heart.
bool is_alternating_mask(const Tensor& tensor, PatternMatchResult&) {
  constexpr size_t run = 224;
  const auto& mask = static_cast<const TensorConstant&>(tensor);
  if (mask.rank() != 2 || !mask.is_contiguous() || !mask.is_inline_constant() || !has_device_type(mask)) return false;
  const std::vector<std::byte> bytes = mask.source->materialize();
  const auto columns = static_cast<size_t>(mask.shape[1]), count = columns * static_cast<size_t>(mask.shape[0]);
  const auto holds = [&](const auto* values) {
    for (size_t i = 0; i < count; ++i) {
      const bool is_last_row = i + columns >= count;
      if (to_float(values[i]) != (is_last_row ? static_cast<float>(i % columns / run % 2) : 1)) return false;
    }
    return count > 0;
  };
  if (bytes.size() < count * element_bytes(mask.data_type)) return false;
  return mask.data_type == VELTDataTypeFloat32 ? holds(reinterpret_cast<const float*>(bytes.data()))
                                               : holds(reinterpret_cast<const bf16*>(bytes.data()));
}

bool is_matrix(const Tensor& tensor, const Tensor& like) {
  return tensor.rank() == 2 && !tensor.has_dynamic_shape() && tensor.data_type == like.data_type;
}

// All that an operation reads and writes.
template <class F> bool all_operands(const Operation& op, F&& fits) {
  const auto check = [&](const auto& entry) { return fits(*static_cast<const Tensor*>(entry.second)); };
  return std::ranges::all_of(op.inputs(), check) && std::ranges::all_of(op.outputs(), check);
}

// Neither side is repeated: the kernels' mask has as many rows as what it masks.
PatternPointer masked(PatternPointer x) {
  const auto is_whole = [](const Tensor& result, PatternMatchResult&) {
    return all_operands(*producer_of<Operation>(&result),
                        [&](const Tensor& tensor) { return tensor.shape == result.shape; });
  };
  return either_way("mul", make_constant_pattern("mask", is_alternating_mask), std::move(x), {.predicate = is_whole});
}

void replace_by(const PatternMatchResult& match, std::unique_ptr<combo> block,
                std::initializer_list<std::string_view> inputs) {
  for (const std::string_view name : inputs)
    if (Tensor* tensor = match.find(name)) block->set_input(name, tensor);
  block->set_output("output", match.root);
  take_root_place(match, std::move(block));
}

// --- x * mask, times weights, + one value for each column -----------------------------------------------

// The addition has become the product's bias.
PatternPointer make_mask_matmul_add_pattern() {
  const auto fits = [](const Tensor& result, PatternMatchResult& match) {
    const auto& product = *producer_of<op::matmul>(&result);
    return has_device_type(result) && is_matrix(result, result) && is_matrix(*match["input0"], result) &&
           is_matrix(*match["input1"], result) && match["input2"]->rank() == 1 && !product.transpose_x &&
           !product.transpose_y && match["input2"]->data_type == result.data_type && result.shape[1] % 448 == 0 &&
           result.shape[0] % (result.data_type == VELTDataTypeBFloat16 ? 32 : 16) == 0;
  };
  return produced_by("linear|matmul",
                     {{"bias", make_any_pattern("input2")}, {"input0", masked(make_any_pattern("input0"))},
                      {"input1", make_any_pattern("input1")}}, {.predicate = fits});
}

bool rewrite_mask_matmul_add(const PatternMatchResult& match) {
  auto block = std::make_unique<combo>(combo_kind::mul_to_mask_matmul_add);
  const Tensor& weights = *match["input1"];
  block->set_output("scratch", add_scratch(*match.root->owner, "scratch(for:" + weights.name() + ")",
                                           weights.shape[0] * weights.shape[1]));
  replace_by(match, std::move(block), {"input0", "input1", "input2"});
  return true;
}

// --- A product, * mask, + a matrix ---------------------------------------------------------------------

PatternPointer product(std::string_view name) {
  const auto is_plain = [](const Tensor& result, PatternMatchResult&) {
    const auto* made = producer_of<op::matmul>(&result);         // the blocks have no place for a bias
    return made && !made->transpose_y && !made->find_input("bias") && !made->preset_kernel_id && !made->large_n_repack;
  };
  return produced_by("linear|matmul",
                     {{"input0", make_any_pattern("input0")}, {"input1", make_any_pattern("input1")}},
                     {.name = name, .predicate = is_plain});
}

PatternPointer make_matmul_mask_add_pattern() {
  const auto fits = [](const Tensor& result, PatternMatchResult& match) {
    return has_device_type(result) && result.shape == size_list{82, 1344} && is_matrix(*match["input0"], result) &&
           is_matrix(*match["input1"], result) && is_matrix(*match["input2"], result) &&
           producer_of<op::matmul>(match["product"])->transpose_x && match["input2"]->shape == result.shape;
  };
  return either_way("add", masked(product("product")), make_any_pattern("input2"), {.predicate = fits});
}

bool rewrite_matmul_mask_add(const PatternMatchResult& match) {
  replace_by(match, std::make_unique<combo>(combo_kind::matmul_mul_to_mask_add), {"input0", "input1", "input2"});
  return true;
}

// --- A product + one matrix, or two -------------------------------------------------------------------

// fp32 in whole groups of 32.
bool is_grouped(const Tensor& tensor) {
  return tensor.rank() == 2 && tensor.data_type == VELTDataTypeFloat32 && !tensor.has_dynamic_shape() &&
         tensor.shape[0] % 32 == 0 && tensor.shape[1] % 32 == 0 && tensor.strides[0] % 32 == 0 &&
         tensor.strides[1] == 1;
}

PatternPointer make_matmul_add_pattern() {
  const auto fits = [](const Tensor& result, PatternMatchResult& match) {
    return get_target_hardware(result.owner->target()).vxa_generation == 2 &&
           all_operands(*producer_of<op::matmul>(match["product"]), is_grouped) &&
           all_operands(*producer_of<Operation>(&result), is_grouped);
  };
  return either_way("add", product("product"), make_any_pattern("input2"), {.predicate = fits});
}

// What is added may be a sum itself, which nobody else reads, and which no product has to be waited for.
const Operation* inner_sum(const Tensor* addend) {
  const auto* sum = producer_of<Operation>(addend);
  const auto fits = [](const auto& input) {
    const Tensor* tensor = input.second;
    return is_grouped(*tensor) && (storage_root(tensor)->is_function_input || !producer_of<op::matmul>(tensor));
  };
  return sum && sum->kind == "add" && sole_user(addend) && std::ranges::all_of(sum->inputs(), fits) ? sum : nullptr;
}

bool rewrite_matmul_add(const PatternMatchResult& match) {
  auto block = std::make_unique<combo>(combo_kind::matmul_add);
  if (const Operation* sum = inner_sum(match["input2"])) {
    block->set_input("input2", sum->input("input0"));
    block->set_input("input3", sum->input("input1"));
  } else {
    block->set_input("input2", match["input2"]);
  }
  const Tensor& x = *match["input0"];
  if (!producer_of<op::matmul>(match["product"])->transpose_x) {
    Tensor* scratch = add_clone(*match.root->owner, x, "scratch(for:" + x.name() + ")");
    scratch->set_shape({32 * x.shape[1]});
    block->set_output("scratch", scratch);
  }
  replace_by(match, std::move(block), {"input0", "input1"});
  return true;
}

// --- A residual, its normalization, * and + ------------------------------------------------------------

constexpr uint32_t soundstorm = 0xA7F88CD6;

PatternPointer make_residual_norm_pattern() {
  const auto sum = produced_by("add", {{"input0", make_any_pattern("input0")}, {"input1", make_any_pattern("input1")}},
                               {.name = "add_1_output", .is_kept = true});
  // The kernel knows the axis and the epsilon.
  const auto is_over_last = [](const Tensor& result, PatternMatchResult&) {
    const auto* norm = producer_of<op::layer_norm>(&result);
    return norm && norm->inputs().size() == 1 && norm->axes == std::vector<uint64_t>{result.rank() - 1} &&
           norm->activation.function == 0;
  };
  const auto norm = produced_by("layer_norm", {{"input", sum}}, {.predicate = is_over_last});
  return either_way("add", either_way("mul", norm, make_any_pattern("input2")), make_any_pattern("input3"));
}

bool rewrite_residual_norm(const PatternMatchResult& match) {
  auto block = std::make_unique<combo>(combo_kind::tts_soundstorm_layer_norm);
  Tensor* sum = match["add_1_output"];
  block->set_output("add_1_output", sum);
  sum->owner->drop_operation(producer_of<Operation>(sum));
  replace_by(match, std::move(block), {"input0", "input1", "input2", "input3"});
  return true;
}

template <uint32_t model, int generation> bool is_for(const Function& function) {
  return only_for<model>(function) && on_vxa<generation>(function);
}

}  // namespace

Fusions device_fusions() {
  constexpr uint32_t wave = PredefinedOptimization::WaveRNN;
  return {{make_mask_matmul_add_pattern(), rewrite_mask_matmul_add, is_for<wave, 2>},
          {make_matmul_mask_add_pattern(), rewrite_matmul_mask_add, is_for<wave, 2>},
          {make_matmul_add_pattern(), rewrite_matmul_add, is_for<wave, 2>},
          {make_residual_norm_pattern(), rewrite_residual_norm, is_for<soundstorm, 1>}};
}

}  // namespace velt::graph_compiler
