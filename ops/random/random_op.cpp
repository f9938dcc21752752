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

constexpr std::array<const char*, 5> names = {"random_uniform", "random_normal", "random_categorical",
                                              "random_bernoulli", "undefined"};

}  // namespace

random::random(const std::string& name)
    : drawn{static_cast<uint8_t>(std::ranges::find(names.begin(), names.end() - 1, name) - names.begin())} {}

std::string random::to_string() const {
  const std::string of = drawn == random_distribution::categorical ? std::string(input("input")->name()) : "";
  return output("output")->name() + " = " + names[static_cast<size_t>(drawn)] + "(" + of + ")";
}

int random::validate() {
  const VELTDataType type = output("output")->data_type;
  if (!is_floating(type))
    return invalid(*this, unsupported, "random op only supports fp16, fp32, and bf16 output operands"), -1;
  // Of a parameter's values: those that nothing can be drawn from, and those where nothing is left to chance.
  const auto judge = [&](bool is_invalid, bool is_constant, const char* name, const char* wants) {
    if (is_invalid)
      return invalid(*this, unsupported, std::string(name) + " random op requires valid " + wants), -1;
    if (is_constant)
      invalid(*this, MessageLevel::warning, std::string(name) + " random op could be replaced by a constant");
    return 0;
  };
  switch (drawn) {
    case random_distribution::categorical: {
      const Tensor& odds = *input("input");
      if (odds.data_type != type)
        return invalid(*this, unsupported, "random op only supports fp16, fp32, and bf16 input operands"), -1;
      const int64_t largest = type == VELTDataTypeFloat16 ? 2048 : type == VELTDataTypeBFloat16 ? 256 : 1 << 24;
      if (odds.rank() == 0 || odds.shape.back() <= largest + 1) return 0;
      return invalid(*this, unsupported, std::string(element_name(type)) + " can't tell the numbers of " +
                                             std::to_string(odds.shape.back()) + " classes apart"), -1;
    }
    case random_distribution::uniform: return judge(low > high, low == high, "uniform", "interval");
    case random_distribution::normal: return judge(stddev < 0, stddev == 0, "normal", "stddev");
    case random_distribution::bernoulli:
      return judge(prob < 0 || prob > 1, prob == 0 || prob == 1, "bernoulli", "probability");
    case random_distribution::undefined: break;
  }
  return 0;
}

// A fill refuses parameters that its type cannot hold.
void random::set_precision(VELTDataType type) {
  for (float* each : {&low, &high, &mean, &stddev, &prob})
    *each = type == VELTDataTypeFloat16    ? to_float(to_half(*each))
            : type == VELTDataTypeBFloat16 ? to_float(to_bf16(*each))
                                           : *each;
}

TensorSet random::shape_input_names() const { return bound_inputs(*this, {"shape"}); }

// --- Rewrites ------------------------------------------------------------------------------------------------------

bool random::is_constant() const {
  return !has_seed_input() && ((drawn == random_distribution::normal && stddev == 0) ||
                               (drawn == random_distribution::uniform && low == high));
}

Operation* random::shape_from_shape_op() const {
  Tensor* sizes = find_input("shape");
  return sizes ? dynamic_cast<shape*>(owner->sole_producer_of(sizes)) : nullptr;
}

void random::replace_with_fill() {
  const model_number value(drawn == random_distribution::uniform ? low : mean);
  Tensor* const result = output("output");
  const auto install = [&](auto made) {
    made->value = value;
    made->location = location;
    replace(std::move(made), "output", result);
  };
  if (Tensor* like = find_input("shaped_like")) {
    auto made = std::make_unique<fill_like>();
    made->set_input("input", like);
    return install(std::move(made));
  }
  auto made = std::make_unique<fill>();
  if (Tensor* sizes = find_input("shape")) made->set_input("shape", sizes);
  else made->shape.assign(result->shape.begin(), result->shape.end());
  install(std::move(made));
}

bool random::apply_fusion() {
  if (const Operation* shaped = shape_from_shape_op()) {
    remove_input("shape");
    set_input("shaped_like", shaped->input("input"));
    return true;
  }
  replace_with_fill();
  return true;
}

// --- The serialized form -------------------------------------------------------------------------------------------

int random::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const float parameters[][2] = {{low, high}, {mean, stddev}, {}, {prob, 0}};
  if (drawn == random_distribution::undefined)
    return invalid(*this, unsupported, "VELT Graph unsupported random op type"), -1;
  const auto& [first, second] = parameters[static_cast<size_t>(drawn)];
  random_op_params record{};
  record.distribution = static_cast<uint8_t>(drawn);
  record.single_thread = is_single_threaded(*this);
  record.is_shaped_like = find_input("shaped_like") != nullptr;
  record.has_seed_input = has_seed_input();
  if (drawn == random_distribution::categorical) record.first = logits, record.second = static_cast<uint32_t>(size);
  else if (!record.has_seed_input)
    record.first = std::bit_cast<uint32_t>(first), record.second = std::bit_cast<uint32_t>(second);
  if (!record.has_seed_input) record.seed = static_cast<uint32_t>(seed);
  return emit(builder, *this, tensors, KERNEL_RANDOM, record, {"output"},
              {"input?", "shaped_like?", "shape?", "low?", "high?", "mean?", "stddev?", "prob?", "seed?"});
}

}  // namespace velt::graph_compiler::op
