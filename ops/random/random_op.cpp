#include "ops/random/random_op.h"

#include "foundation/element.h"
#include "graph/compiler/rewrite.h"
#include "ops/data_movement/fill/fill_op.h"
#include "ops/data_movement/shape_op.h"
#include "ops/random/records.h"

#include <array>
#include <bit>

namespace velt::graph_compiler::op {
namespace {

// Names of the operators, in the order of `random_distribution`.
constexpr std::array<const char*, 5> operator_names = {"random_uniform", "random_normal", "random_categorical",
                                                       "random_bernoulli", "undefined"};

random_distribution find_distribution(const std::string& operator_name) {
  for (size_t i = 0; i < operator_names.size(); ++i)
    if (operator_name == operator_names[i]) return static_cast<random_distribution>(i);
  return random_distribution::undefined;
}

// Returns the largest n for which the type can represent all integers from 0 to n.
int64_t max_exact_integer(VELTDataType type) {
  switch (type) {
    case VELTDataTypeFloat16: return 1 << 11;
    case VELTDataTypeBFloat16: return 1 << 8;
    default: return 1 << 24;                     // fp32
  }
}

float round_to_precision(float x, VELTDataType type) {
  switch (type) {
    case VELTDataTypeFloat16: return to_float(to_half(x));
    case VELTDataTypeBFloat16: return to_float(to_bf16(x));
    default: return x;
  }
}

}  // namespace

random::random(const std::string& name) : distribution(find_distribution(name)) {}

std::string random::to_string() const {
  std::string input_name;
  if (distribution == random_distribution::categorical) input_name = input("input")->name();
  return output("output")->name() + " = " + operator_names[static_cast<size_t>(distribution)] + "(" + input_name + ")";
}

int random::validate() {
  const VELTDataType type = output("output")->data_type;
  if (!is_floating(type))
    return reject(*this, unsupported, "random op only supports fp16, fp32, and bf16 output operands");
  // Logs an error if a parameter is invalid, and a warning if all values would be equal.
  const auto check_parameter = [&](bool is_invalid, bool gives_constant_output, const char* name,
                                   const char* requirement) {
    if (is_invalid) return reject(*this, unsupported, std::string(name) + " random op requires valid " + requirement);
    if (gives_constant_output)
      reject(*this, MessageLevel::warning, std::string(name) + " random op could be replaced by a constant");
    return 0;
  };
  switch (distribution) {
    case random_distribution::categorical: return validate_classes();
    case random_distribution::uniform: return check_parameter(low > high, low == high, "uniform", "interval");
    case random_distribution::normal: return check_parameter(stddev < 0, stddev == 0, "normal", "stddev");
    case random_distribution::bernoulli:
      return check_parameter(prob < 0 || prob > 1, prob == 0 || prob == 1, "bernoulli", "probability");
    case random_distribution::undefined: break;
  }
  return 0;
}

// Checks the input of a categorical distribution. The output has indices of classes, from 0 on, in the input's type.
int random::validate_classes() {
  const Tensor& probabilities = *input("input");
  const VELTDataType type = probabilities.data_type;
  if (type != output("output")->data_type)
    return reject(*this, unsupported, "random op only supports fp16, fp32, and bf16 input operands");
  if (probabilities.rank() == 0) return 0;
  const int64_t class_count = probabilities.shape.back();        // negative if it is only known at run time
  if (class_count <= max_exact_integer(type) + 1) return 0;
  return reject(*this, unsupported, std::string(element_name(type)) + " can't tell the numbers of " +
                                        std::to_string(class_count) + " classes apart");
}

// Rounds the parameters to the type of the output, because `fill_floats` rejects parameters that this type can't
// represent.
void random::set_precision(VELTDataType type) {
  for (float* parameter : {&low, &high, &mean, &stddev, &prob}) *parameter = round_to_precision(*parameter, type);
}

TensorSet random::shape_input_names() const { return find_inputs(*this, {"shape"}); }

// --- Fusions -------------------------------------------------------------------------------------------------------

bool random::is_constant() const {
  if (has_seed_input()) return false;            // the parameters are inputs, too
  if (distribution == random_distribution::normal) return stddev == 0;
  return distribution == random_distribution::uniform && low == high;
}

Operation* random::shape_from_shape_op() const {
  Tensor* sizes = find_input("shape");
  if (!sizes) return nullptr;
  return dynamic_cast<shape*>(owner->find_sole_producer(sizes));
}

// Replaces the operation by one that fills the output with a single value.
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

// Adds the kernel call of this operation to the serialized graph. The parameters of the distribution are stored in the
// call, unless they and the seed are inputs. Each distribution stores other values in `first` and `second`. Inputs
// whose names end in "?" are optional. The kernel expects the seed as the last input, after the parameters.
int random::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  random_op_params params{};
  params.distribution = static_cast<uint8_t>(distribution);
  params.single_thread = has_single_thread_option(*this);
  params.is_shaped_like = find_input("shaped_like") != nullptr;
  params.has_seed_input = has_seed_input();
  if (!params.has_seed_input) params.seed = static_cast<uint32_t>(seed);
  const auto set_float_parameters = [&](float first, float second) {
    if (params.has_seed_input) return;           // the parameters are inputs, too
    params.first = std::bit_cast<uint32_t>(first);
    params.second = std::bit_cast<uint32_t>(second);
  };
  switch (distribution) {
    case random_distribution::uniform: set_float_parameters(low, high); break;
    case random_distribution::normal: set_float_parameters(mean, stddev); break;
    case random_distribution::bernoulli: set_float_parameters(prob, 0); break;
    case random_distribution::categorical:
      params.first = logits ? 1 : 0;
      params.second = static_cast<uint32_t>(size);
      break;
    case random_distribution::undefined:
      reject(*this, unsupported, "VELT Graph unsupported random op type");
      return -1;
  }
  return emit_kernel_call(builder, *this, ir_tensors, KERNEL_RANDOM, params, {"output"},
                          {"input?", "shaped_like?", "shape?", "low?", "high?", "mean?", "stddev?", "prob?", "seed?"});
}

}  // namespace velt::graph_compiler::op
