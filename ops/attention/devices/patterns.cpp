// Fuses blocks of operations for which only the VXA, a matrix accelerator of some devices, has kernels. Each fusion
// requires that the model is compiled with certain predefined optimizations.
#include "graph/compiler/fusion.h"
#include "graph/compiler/rewrite.h"
#include "ops/attention/combo_op.h"
#include "ops/matmul/matmul_op.h"
#include "ops/normalization/normalization_op.h"

#include <algorithm>

namespace velt::graph_compiler {
namespace {

using op::combo, op::combo_kind;

// Whether the matrix accelerator (VXA) of the target can compute in the type of a tensor: fp32, and bf16 from the third
// generation on.
bool has_supported_type(const Tensor& tensor) {
  const bool supports_bf16 = get_target_hardware(tensor.owner->target()).vxa_generation > 2;
  return tensor.data_type == VELTDataTypeFloat32 || (supports_bf16 && tensor.data_type == VELTDataTypeBFloat16);
}

// Whether a matrix is 1 except for its last row, which alternates between 224 zeros and 224 ones. This mask is built
// into the kernels.
template <class T> bool has_alternating_values(const T* values, size_t rows, size_t columns) {
  constexpr size_t run_length = 224;
  for (size_t row = 0; row < rows; ++row)
    for (size_t column = 0; column < columns; ++column) {
      const bool is_last_row = row + 1 == rows, is_run_of_zeros = column / run_length % 2 == 0;
      const float expected = is_last_row && is_run_of_zeros ? 0 : 1;
      if (to_float(values[row * columns + column]) != expected) return false;
    }
  return true;
}

bool is_alternating_mask(const Tensor& tensor, PatternMatchResult&) {
  const auto& mask = static_cast<const TensorConstant&>(tensor);
  if (mask.rank() != 2 || !mask.is_contiguous() || !mask.is_inline_constant() || !has_supported_type(mask))
    return false;
  const std::vector<std::byte> bytes = mask.source->materialize();
  const auto rows = static_cast<size_t>(mask.shape[0]), columns = static_cast<size_t>(mask.shape[1]);
  const size_t size = rows * columns * element_bytes(mask.data_type);
  if (size == 0 || bytes.size() < size) return false;
  if (mask.data_type == VELTDataTypeFloat32)
    return has_alternating_values(reinterpret_cast<const float*>(bytes.data()), rows, columns);
  return has_alternating_values(reinterpret_cast<const bf16*>(bytes.data()), rows, columns);
}

// Whether a tensor is a matrix with static sizes, and has the same data type as another tensor.
bool is_static_matrix_with_type_of(const Tensor& tensor, const Tensor& other) {
  return tensor.rank() == 2 && !tensor.has_dynamic_shape() && tensor.data_type == other.data_type;
}

// Whether `check` returns true for all inputs and outputs of an operation.
template <class F> bool check_all_operands(const Operation& op, F&& check) {
  const auto check_entry = [&](const auto& entry) { return check(*static_cast<const Tensor*>(entry.second)); };
  return std::ranges::all_of(op.inputs(), check_entry) && std::ranges::all_of(op.outputs(), check_entry);
}

// Matches x * mask, if both have the same shape. The fused kernels don't support a mask that is broadcast.
PatternPointer make_masked_pattern(PatternPointer x) {
  const auto has_equal_shapes = [](const Tensor& result, PatternMatchResult&) {
    return check_all_operands(*producer_of<Operation>(&result),
                              [&](const Tensor& tensor) { return tensor.shape == result.shape; });
  };
  return commutative_op("mul", make_constant_pattern("mask", is_alternating_mask), std::move(x),
                        {.predicate = has_equal_shapes});
}

void replace_with_combo(const PatternMatchResult& match, std::unique_ptr<combo> block,
                        std::initializer_list<std::string_view> inputs) {
  for (const std::string_view name : inputs)
    if (Tensor* tensor = match.find(name)) block->set_input(name, tensor);
  block->set_output("output", match.root);
  replace_root_producer(match, std::move(block));
}

// --- matmul(x * mask, weights) + bias --------------------------------------------------------------------

// Matches matmul(x * mask, weights) + bias. The addition isn't a separate operation: the bias is an input of the matrix
// product.
PatternPointer make_mask_matmul_add_pattern() {
  const auto can_fuse = [](const Tensor& result, PatternMatchResult& match) {
    const auto& product = *producer_of<op::matmul>(&result);
    const Tensor &x = *match["input0"], &weights = *match["input1"], &bias = *match["input2"];
    if (!has_supported_type(result) || product.transpose_x || product.transpose_y) return false;
    // All three must be matrices with static sizes and the type of the result. The result itself always has this type.
    if (!is_static_matrix_with_type_of(result, result) || !is_static_matrix_with_type_of(x, result)) return false;
    if (!is_static_matrix_with_type_of(weights, result)) return false;
    // The kernel of the VXA, a matrix accelerator, only supports whole tiles of the result. The tile sizes are those of
    // this kernel, which isn't part of the library.
    const int64_t rows_per_tile = result.data_type == VELTDataTypeBFloat16 ? 32 : 16, columns_per_tile = 448;
    return bias.rank() == 1 && bias.data_type == result.data_type && result.shape[0] % rows_per_tile == 0 &&
           result.shape[1] % columns_per_tile == 0;
  };
  const auto masked_x = make_masked_pattern(make_any_pattern("input0"));
  return produced_by("linear|matmul",
                     {{"bias", make_any_pattern("input2")}, {"input0", masked_x},
                      {"input1", make_any_pattern("input1")}}, {.predicate = can_fuse});
}

bool replace_mask_matmul_add(const PatternMatchResult& match) {
  auto block = std::make_unique<combo>(combo_kind::mul_to_mask_matmul_add);
  const Tensor& weights = *match["input1"];
  block->set_output("scratch", add_scratch_tensor(*match.root->owner, "scratch(for:" + weights.name() + ")",
                                                  weights.shape[0] * weights.shape[1]));
  replace_with_combo(match, std::move(block), {"input0", "input1", "input2"});
  return true;
}

// --- (x * y) * mask + matrix -----------------------------------------------------------------------------

// Matches a matrix product without options that the fused blocks don't support.
PatternPointer make_plain_matmul_pattern(std::string_view name) {
  const auto is_plain = [](const Tensor& result, PatternMatchResult&) {
    const auto* matmul = producer_of<op::matmul>(&result);
    if (!matmul) return false;
    const bool has_special_kernel = matmul->preset_kernel_id || matmul->large_n_repack;
    return !has_special_kernel && !matmul->transpose_y && !matmul->find_input("bias");
  };
  return produced_by("linear|matmul",
                     {{"input0", make_any_pattern("input0")}, {"input1", make_any_pattern("input1")}},
                     {.name = name, .predicate = is_plain});
}

// Matches (x * y) * mask + matrix. The kernel only supports a single size.
PatternPointer make_matmul_mask_add_pattern() {
  const auto can_fuse = [](const Tensor& result, PatternMatchResult& match) {
    if (!has_supported_type(result) || result.shape != size_list{82, 1344}) return false;
    for (const char* input : {"input0", "input1", "input2"})
      if (!is_static_matrix_with_type_of(*match[input], result)) return false;
    return producer_of<op::matmul>(match["product"])->transpose_x && match["input2"]->shape == result.shape;
  };
  return commutative_op("add", make_masked_pattern(make_plain_matmul_pattern("product")), make_any_pattern("input2"),
                        {.predicate = can_fuse});
}

bool replace_matmul_mask_add(const PatternMatchResult& match) {
  replace_with_combo(match, std::make_unique<combo>(combo_kind::matmul_mul_to_mask_add),
                     {"input0", "input1", "input2"});
  return true;
}

// --- x * y + one or two matrices ------------------------------------------------------------------------

// Whether a matrix is fp32, and its sizes and row stride are multiples of 32.
bool has_sizes_divisible_by_32(const Tensor& tensor) {
  return tensor.rank() == 2 && tensor.data_type == VELTDataTypeFloat32 && !tensor.has_dynamic_shape() &&
         tensor.shape[0] % 32 == 0 && tensor.shape[1] % 32 == 0 && tensor.strides[0] % 32 == 0 &&
         tensor.strides[1] == 1;
}

PatternPointer make_matmul_add_pattern() {
  const auto can_fuse = [](const Tensor& result, PatternMatchResult& match) {
    return get_target_hardware(result.owner->target()).vxa_generation == 2 &&
           check_all_operands(*producer_of<op::matmul>(match["product"]), has_sizes_divisible_by_32) &&
           check_all_operands(*producer_of<Operation>(&result), has_sizes_divisible_by_32);
  };
  return commutative_op("add", make_plain_matmul_pattern("product"), make_any_pattern("input2"),
                        {.predicate = can_fuse});
}

// If an addend is the sum of two matrices that can be fused, too, returns the addition, otherwise null. The sum must
// have no other consumer, and must not directly depend on another matrix product.
const Operation* find_fusible_sum(const Tensor* addend) {
  const auto* sum = producer_of<Operation>(addend);
  if (!sum || sum->kind != "add" || !find_sole_user(addend)) return nullptr;
  for (const auto& [name, tensor] : sum->inputs()) {
    const bool is_function_input = storage_root(tensor)->is_function_input;
    const bool depends_on_matmul = !is_function_input && producer_of<op::matmul>(tensor);
    if (!has_sizes_divisible_by_32(*tensor) || depends_on_matmul) return nullptr;
  }
  return sum;
}

// Replaces x * y + z by a fused operation, where x * y is a matrix product. "input0", "input1" and "input2" are x, y
// and z. If z is the sum of two matrices, both become operands instead of z. The addition then has no consumer any
// more, and is removed as dead code.
bool replace_matmul_add(const PatternMatchResult& match) {
  auto block = std::make_unique<combo>(combo_kind::matmul_add);
  if (const Operation* sum = find_fusible_sum(match["input2"])) {
    block->set_input("input2", sum->input("input0"));
    block->set_input("input3", sum->input("input1"));
  } else {
    block->set_input("input2", match["input2"]);
  }
  const Tensor& x = *match["input0"];
  // Unless x is transposed, the kernel needs scratch memory for 32 rows of x.
  if (!producer_of<op::matmul>(match["product"])->transpose_x) {
    constexpr int64_t scratch_rows = 32;
    Tensor* scratch = add_tensor_like(*match.root->owner, x, "scratch(for:" + x.name() + ")");
    scratch->set_shape({scratch_rows * x.shape[1]});
    block->set_output("scratch", scratch);
  }
  replace_with_combo(match, std::move(block), {"input0", "input1"});
  return true;
}

// --- Layer normalization of a residual sum, * and + ------------------------------------------------------

constexpr uint32_t soundstorm = 0xA7F88CD6;

PatternPointer make_residual_norm_pattern() {
  const auto sum = produced_by("add", {{"input0", make_any_pattern("input0")}, {"input1", make_any_pattern("input1")}},
                               {.name = "add_1_output", .keeps_result = true});
  // The axis and epsilon of the normalization are built into the kernel.
  const auto normalizes_last_axis = [](const Tensor& result, PatternMatchResult&) {
    const auto* norm = producer_of<op::layer_norm>(&result);
    return norm && norm->inputs().size() == 1 && norm->axes == std::vector<uint64_t>{result.rank() - 1} &&
           norm->activation.function == 0;
  };
  const auto norm = produced_by("layer_norm", {{"input", sum}}, {.predicate = normalizes_last_axis});
  return commutative_op("add", commutative_op("mul", norm, make_any_pattern("input2")), make_any_pattern("input3"));
}

bool replace_residual_norm(const PatternMatchResult& match) {
  auto block = std::make_unique<combo>(combo_kind::tts_soundstorm_layer_norm);
  Tensor* sum = match["add_1_output"];
  block->set_output("add_1_output", sum);
  sum->owner->discard_operation(producer_of<Operation>(sum));
  replace_with_combo(match, std::move(block), {"input0", "input1", "input2", "input3"});
  return true;
}

template <uint32_t model, int generation> bool is_enabled_for(const Function& function) {
  return is_optimized_for<model>(function) && targets_vxa<generation>(function);
}

}  // namespace

Fusions device_fusions() {
  constexpr uint32_t wave = PredefinedOptimization::WaveRNN;
  return {{make_mask_matmul_add_pattern(), replace_mask_matmul_add, is_enabled_for<wave, 2>},
          {make_matmul_mask_add_pattern(), replace_matmul_mask_add, is_enabled_for<wave, 2>},
          {make_matmul_add_pattern(), replace_matmul_add, is_enabled_for<wave, 2>},
          {make_residual_norm_pattern(), replace_residual_norm, is_enabled_for<soundstorm, 1>}};
}

}  // namespace velt::graph_compiler
