#include "ops/random/random_op.h"

#include "foundation/element.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/fill/fill_op.h"
#include "ops/data_movement/shape_op.h"
#include "ops/random/records.h"

#include <algorithm>
#include <array>
#include <bit>

namespace velt::graph_compiler::op {
namespace {

constexpr std::array<const char*, 5> operator_names = {"random_uniform", "random_normal", "random_categorical",
                                                       "random_bernoulli", "undefined"};

}  // namespace

random::random(const std::string& name)
    : distribution{static_cast<uint8_t>(std::ranges::find(operator_names.begin(), operator_names.end() - 1, name) -
                                        operator_names.begin())} {}

std::string random::to_string() const {
  const std::string input_name =
      distribution == random_distribution::categorical ? std::string(input("input")->name()) : "";
  return output("output")->name() + " = " + operator_names[static_cast<size_t>(distribution)] + "(" + input_name + ")";
}

int random::validate() {
  const VELTDataType type = output("output")->data_type;
  if (!is_floating(type))
    return reject(*this, unsupported, "random op only supports fp16, fp32, and bf16 output operands"), -1;
  // Logs an error if a parameter is invalid, and a warning if all values would be equal.
  const auto check_parameter = [&](bool is_invalid, bool gives_constant_output, const char* name,
                                   const char* requirement) {
    if (is_invalid)
      return reject(*this, unsupported, std::string(name) + " random op requires valid " + requirement), -1;
    if (gives_constant_output)
      reject(*this, MessageLevel::warning, std::string(name) + " random op could be replaced by a constant");
    return 0;
  };
  switch (distribution) {
    case random_distribution::categorical: {
      const Tensor& probabilities = *input("input");
      if (probabilities.data_type != type)
        return reject(*this, unsupported, "random op only supports fp16, fp32, and bf16 input operands"), -1;
      const int64_t max_exact_int = type == VELTDataTypeFloat16 ? 2048 : type == VELTDataTypeBFloat16 ? 256 : 1 << 24;
      if (probabilities.rank() == 0 || probabilities.shape.back() <= max_exact_int + 1) return 0;
      return reject(*this, unsupported, std::string(element_name(type)) + " can't tell the numbers of " +
                                             std::to_string(probabilities.shape.back()) + " classes apart"), -1;
    }
    case random_distribution::uniform: return check_parameter(low > high, low == high, "uniform", "interval");
    case random_distribution::normal: return check_parameter(stddev < 0, stddev == 0, "normal", "stddev");
    case random_distribution::bernoulli:
      return check_parameter(prob < 0 || prob > 1, prob == 0 || prob == 1, "bernoulli", "probability");
    case random_distribution::undefined: break;
  }
  return 0;
}

// Rounds the parameters to the type of the output, because `fill_floats` rejects parameters that this type can't
// represent.
void random::set_precision(VELTDataType type) {
  for (float* parameter : {&low, &high, &mean, &stddev, &prob})
    *parameter = type == VELTDataTypeFloat16    ? to_float(to_half(*parameter))
                 : type == VELTDataTypeBFloat16 ? to_float(to_bf16(*parameter))
                                                : *parameter;
}

TensorSet random::shape_input_names() const { return find_inputs(*this, {"shape"}); }

// --- Fusions -------------------------------------------------------------------------------------------------------

bool random::is_constant() const {
  return !has_seed_input() && ((distribution == random_distribution::normal && stddev == 0) ||
                               (distribution == random_distribution::uniform && low == high));
}

Operation* random::shape_from_shape_op() const {
  Tensor* sizes = find_input("shape");
  return sizes ? dynamic_cast<shape*>(owner->find_sole_producer(sizes)) : nullptr;
}

void random::replace_with_fill() {
  const numeric_constant value(distribution == random_distribution::uniform ? low : mean);
  Tensor* const result = output("output");
  const auto replace_with = [&](auto fill_op) {
    fill_op->value = value;
    fill_op->location = location;
    replace_producer(std::move(fill_op), "output", result);
  };
  if (Tensor* like = find_input("shaped_like")) {
    auto fill_op = std::make_unique<fill_like>();
    fill_op->set_input("input", like);
    return replace_with(std::move(fill_op));
  }
  auto fill_op = std::make_unique<fill>();
  if (Tensor* sizes = find_input("shape")) fill_op->set_input("shape", sizes);
  else fill_op->shape.assign(result->shape.begin(), result->shape.end());
  replace_with(std::move(fill_op));
}

bool random::apply_fusion() {
  if (const Operation* shape_op = shape_from_shape_op()) {
    remove_input("shape");
    set_input("shaped_like", shape_op->input("input"));
    return true;
  }
  replace_with_fill();
  return true;
}

// --- Code generation -----------------------------------------------------------------------------------------------

int random::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const float parameters[][2] = {{low, high}, {mean, stddev}, {}, {prob, 0}};
  if (distribution == random_distribution::undefined)
    return reject(*this, unsupported, "VELT Graph unsupported random op type"), -1;
  const auto& [first_parameter, second_parameter] = parameters[static_cast<size_t>(distribution)];
  random_op_params params{};
  params.distribution = static_cast<uint8_t>(distribution);
  params.single_thread = has_single_thread_option(*this);
  params.is_shaped_like = find_input("shaped_like") != nullptr;
  params.has_seed_input = has_seed_input();
  if (distribution == random_distribution::categorical)
    params.first = logits, params.second = static_cast<uint32_t>(size);
  else if (!params.has_seed_input)
    params.first = std::bit_cast<uint32_t>(first_parameter), params.second = std::bit_cast<uint32_t>(second_parameter);
  if (!params.has_seed_input) params.seed = static_cast<uint32_t>(seed);
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_RANDOM, params, {"output"},
                          {"input?", "shaped_like?", "shape?", "low?", "high?", "mean?", "stddev?", "prob?", "seed?"});
}

}  // namespace velt::graph_compiler::op
