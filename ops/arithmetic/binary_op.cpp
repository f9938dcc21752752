#include "ops/arithmetic/binary_op.h"

#include "foundation/target.h"
#include "graph/compiler/rewrite.h"
#include "kernels/arithmetic/arithmetic.h"
#include "ops/activation/activation_op.h"
#include "ops/arithmetic/fold.h"
#include "ops/arithmetic/records.h"
#include "ops/arithmetic/unary_op.h"
#include "ops/data_movement/copy_op.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

constexpr NamedCode binary_names[] = {
    {"add", VELTArithmeticAdd},       {"sub", VELTArithmeticSub},         {"mul", VELTArithmeticMul},
    {"real_div", VELTArithmeticDiv},  {"pow", VELTArithmeticPow},         {"minimum", VELTArithmeticMin},
    {"maximum", VELTArithmeticMax},   {"floor_div", VELTArithmeticFloorDiv}, {"mod", VELTArithmeticTruncRemainder}};

constexpr NamedCode relational_names[] = {
    {"equal", VELTComparisonEqual},           {"less", VELTComparisonLess},
    {"less_equal", VELTComparisonLessEqual},  {"greater", VELTComparisonGreater},
    {"greater_equal", VELTComparisonGreaterEqual}, {"not_equal", VELTComparisonNotEqual},
    {"logical_and", VELTComparisonLogicalAnd}, {"logical_or", VELTComparisonLogicalOr},
    {"logical_not", VELTComparisonLogicalNot}, {"logical_nand", VELTComparisonLogicalNand},
    {"logical_nor", VELTComparisonLogicalNor}, {"logical_xor", VELTComparisonLogicalXor}};

bool is_arithmetic_type(VELTDataType type) {
  return is_floating(type) || type == VELTDataTypeInt32;
}

uint32_t dynamic_binary_kernel_id(const target_hardware& hardware, TargetUnit unit) {
  if (unit == TargetUnit::VXA && hardware.vxa_generation >= 2)
    return hardware.vxa_generation == 2 ? KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA2 : KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA3;
  return unit == TargetUnit::SME && hardware.extension_class() == 2 ? KERNEL_ARITHMETIC_BINARY_DYNAMIC_SME2
                                                                    : KERNEL_ARITHMETIC_BINARY_DYNAMIC;
}

}  // namespace

binary_arithmetic::binary_arithmetic(std::string_view name) : function(find_code(binary_names, name)) {}

std::string binary_arithmetic::to_string() const { return format_call(find_operator_name(binary_names, function)); }

int binary_arithmetic::validate() {
  const char* type_message = "binary_arithmetic only supports int32, bf16, fp16 and fp32 operands";
  const char* mismatch_message = "binary_arithmetic requires input operands to have same type";
  for (const auto& [name, tensor] : inputs())
    if (!is_arithmetic_type(tensor->data_type)) return reject(*this, MessageLevel::unsupported, type_message);
  const Tensor *a = input("input0"), *b = input("input1"), *out = output("output");
  if (check_same_type(*a, *b, mismatch_message) != 0) return 1;
  if (!is_arithmetic_type(out->data_type)) return reject(*this, MessageLevel::unsupported, type_message);
  return check_same_type(*a, *out, mismatch_message) != 0 ? 1 : check_broadcast_shape();
}

bool binary_arithmetic::can_constexpr_replace() const {
  return can_fold_binary(function) && is_arithmetic_type(output("output")->data_type);
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> binary_arithmetic::constexpr_replace_op() const {
  return fold_to_constant(*this, "constexpr_replaced(" + output("output")->name() + ")", fold_binary,
                          {"input0", "input1"}, std::make_shared<folded_elementwise_params>(function));
}

SupportedUnits binary_arithmetic::supported_target_units() const {
  const target_hardware hardware = get_target_hardware(target_of(*this));
  if (!hardware.matrix_extension && !hardware.vxa_generation) return {};
  const Tensor& result = *output("output");
  if (input("input0")->has_dynamic_shape() || input("input1")->has_dynamic_shape() || result.has_dynamic_shape())
    return {SupportedUnits::Default, true};
  const VELTDataType type = result.data_type;
  uint32_t unit_mask = SupportedUnits::Default;
  if (hardware.matrix_extension && (type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16))
    unit_mask |= SupportedUnits::SME;
  if (hardware.vxa_generation >= 2 && type != VELTDataTypeInt32) unit_mask |= SupportedUnits::VXA;
  if (unit_mask != SupportedUnits::Default && result.data_size_in_bytes() >= 2048)
    unit_mask &= ~uint32_t{SupportedUnits::Default};
  return {unit_mask, true};
}

int binary_arithmetic::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const target_hardware hardware = get_target_hardware(target_of(*this));
  const VELTDataType type = output("output")->data_type;
  const bool single_thread = has_single_thread_option(*this);
  const velt_graph_arithmetic_binary_dynamic_params dynamic_params{
      type, function, single_thread, static_cast<uint8_t>(hardware.vxa_generation), hardware.extension_class(), 0};
  IR::gen::Operation call = make_elementwise_call(ir_tensors, 0, {"input0", "input1"});
  if (has_dynamic_operand(*this)) {
    call.kernel_id = dynamic_binary_kernel_id(hardware, unit);
    call.set_parameters(dynamic_params);
  } else {
    const nest_plan<3> plan = plan_elementwise<3>(
        std::array{view_of(*output("output")), view_of(*input("input0")), view_of(*input("input1"))},
        axis_merge_order::any, is_transcendental_arithmetic_function(function), single_thread);
    const bool is_scalar0 = plan.nest.run_length == 0 || plan.is_broadcast[1],
               is_scalar1 = plan.nest.run_length == 0 || plan.is_broadcast[2];
    if (mixed_precision) call.kernel_id = KERNEL_ARITHMETIC_UPCONVERT_ADD;
    else if (unit == TargetUnit::Default) call.kernel_id = KERNEL_ARITHMETIC_BINARY;
    else call.kernel_id = arithmetic_binary_device_kernel_id(dynamic_params, plan, unit);
    call.set_parameters(
        velt_graph_arithmetic_binary_params{type, function, {is_scalar0, is_scalar1}, {}, serialize_plan(plan)});
  }
  builder.add_operation(std::move(call));
  return 0;
}

// --- Rewrites --------------------------------------------------------------------------------------------

namespace {

bool is_static_fp16(const Tensor& tensor) {
  return tensor.data_type == VELTDataTypeFloat16 && !tensor.has_dynamic_shape() && !tensor.has_dynamic_strides();
}

// Returns the fp16 tensor that a cast converts to the fp32 input `tensor`. Returns null if there is no such cast, or if
// another operation reads its result.
Tensor* find_fp16_cast_input(const Tensor* tensor, const Subgraph& subgraph) {
  if (tensor->data_type != VELTDataTypeFloat32 || !subgraph.users_of(tensor).has_exactly(1)) return nullptr;
  const auto* cast = dynamic_cast<const copy*>(subgraph.find_sole_producer(tensor));
  if (!cast || !cast->is_cast()) return nullptr;
  Tensor* fp16_input = cast->input("input");
  return is_static_fp16(*fp16_input) ? fp16_input : nullptr;
}

Tensor* find_fp16_cast_output(const Tensor* tensor) {
  if (tensor->data_type != VELTDataTypeFloat32) return nullptr;
  const copy* cast = find_consuming_copy(tensor);
  if (!cast || !cast->is_cast()) return nullptr;
  Tensor* fp16_output = cast->output("output");
  return is_static_fp16(*fp16_output) ? fp16_output : nullptr;
}

// Whether a tensor is the constant 2.
bool is_constant_two(const Tensor* tensor) {
  const auto* constant = dynamic_cast<const TensorConstant*>(tensor);
  if (!constant) return false;
  if (constant->data_type != VELTDataTypeInt32) return read_scalar_constant(tensor) == 2.0f;
  int32_t value = 0;
  return constant->num_elements() == 1 && constant->source->read_into(std::as_writable_bytes(std::span(&value, 1))) &&
         value == 2;
}

// Returns the value of a scalar constant, or nullopt if the tensor isn't one or is stored in a separate weights file.
std::optional<float> inline_scalar_value(const Tensor* tensor) {
  return tensor->is_inline_constant() ? read_scalar_constant(tensor) : std::nullopt;
}

// The input and the result of a hard swish that the model composes of four operations: x * clip(x + 3, 0, 6) * (1 / 6).
struct hard_swish {
  Tensor *x = nullptr, *result = nullptr;
};

const binary_arithmetic* find_sole_mul_consumer(const Tensor* tensor) {
  const auto* mul = dynamic_cast<const binary_arithmetic*>(find_sole_user(tensor, "mul"));
  return mul && mul->function == VELTArithmeticMul && mul->output("output")->data_type == tensor->data_type ? mul
                                                                                                            : nullptr;
}

Tensor* get_other_input(const binary_arithmetic& op, const Tensor* input) {
  return op.input("input0") == input ? op.input("input1") : op.input("input0");
}

std::optional<hard_swish> find_hard_swish(const binary_arithmetic& add) {
  if (add.function != VELTArithmeticAdd) return std::nullopt;
  const Tensor* sum = add.output("output");
  const VELTDataType type = sum->data_type;
  if (type != VELTDataTypeFloat32 && type != VELTDataTypeFloat16) return std::nullopt;
  const bool is_constant_second = inline_scalar_value(add.input("input1")) == 3.0f;
  if (!is_constant_second && inline_scalar_value(add.input("input0")) != 3.0f) return std::nullopt;
  Tensor* x = add.input(is_constant_second ? "input0" : "input1");
  const auto* clip = dynamic_cast<const unary_arithmetic*>(find_sole_user(sum, "clip"));
  if (!clip || clip->function != VELTArithmeticClip || clip->alpha != 0 || clip->beta != 6) return std::nullopt;
  const Tensor* clipped = clip->output("output");
  const binary_arithmetic* times_x = find_sole_mul_consumer(clipped);
  if (!times_x || get_other_input(*times_x, clipped) != x) return std::nullopt;
  const Tensor* product = times_x->output("output");
  const binary_arithmetic* times_sixth = find_sole_mul_consumer(product);
  if (!times_sixth) return std::nullopt;
  const std::optional<float> sixth = inline_scalar_value(get_other_input(*times_sixth, product));
  Tensor* result = times_sixth->output("output");
  const double tolerance = type == VELTDataTypeFloat16 ? 0.001 : 1e-6;
  // If a constant has a higher rank than x, the result has more dimensions than x. The fused operation wouldn't add
  // them.
  if (!sixth || std::abs(*sixth - 1.0 / 6) > tolerance || result->rank() != x->rank()) return std::nullopt;
  return hard_swish{x, result};
}

}  // namespace

bool binary_arithmetic::replace_by_hard_swish() {
  const std::optional<hard_swish> match = find_hard_swish(*this);
  if (!match) return false;
  auto activation = make_internal_op<elementwise_activation>("hard_swish", {}, "hard_swish");
  const Operation* last_operation = owner->find_sole_producer(match->result);
  activation->location = last_operation->location;
  activation->attributes = last_operation->attributes;
  activation->set_input("input", match->x);
  replace_producer(std::move(activation), "output", match->result);
  return true;
}

// Removes casts of an addition's operands from or to fp16, since the addition can read and write fp16 itself. Unless
// `apply_change` is set, only returns whether this is possible. Returns false after the change, because the operation
// still exists.
bool binary_arithmetic::remove_fp16_casts(bool apply_change) {
  if (function != VELTArithmeticAdd) return false;
  Tensor* fp16_inputs[2] = {find_fp16_cast_input(input("input0"), *owner),
                            find_fp16_cast_input(input("input1"), *owner)};
  Tensor* fp16_output = find_fp16_cast_output(output("output"));
  if ((!fp16_inputs[0] && !fp16_inputs[1] && !fp16_output) || has_dynamic_operand(*this)) return false;
  if (!apply_change) return true;
  if (fp16_inputs[0]) set_input("input0", fp16_inputs[0]);
  if (fp16_inputs[1]) set_input("input1", fp16_inputs[1]);
  if (fp16_output) owner->take_over_output(fp16_output, this, "output");
  mixed_precision = true;
  return false;
}

// Whether the operation is x * x or x ^ 2. If the exponent has a higher rank than x, the result has more dimensions
// than x, so it isn't a square.
static bool computes_square(const binary_arithmetic& op) {
  const Tensor* x = op.input("input0");
  if (op.function == VELTArithmeticMul) return x == op.input("input1") && (x->data_type & 0x10000);
  return op.function == VELTArithmeticPow && x->rank() == op.output("output")->rank() &&
         is_constant_two(op.input("input1"));
}

bool binary_arithmetic::replace_by_square() {
  auto square = make_internal_op<unary_arithmetic>("square", location, "square");
  square->set_input("input", input("input0"));
  replace_producer(std::move(square), "output", output("output"));
  return true;
}

bool binary_arithmetic::find_fusion() {
  return find_hard_swish(*this) || computes_square(*this) || remove_fp16_casts(false);
}

bool binary_arithmetic::apply_fusion() {
  if (replace_by_hard_swish()) return true;
  return computes_square(*this) ? replace_by_square() : remove_fp16_casts(true);
}

// --- Comparisons -------------------------------------------------------------------------------------------

binary_relational::binary_relational(std::string_view name) : comparison(find_code(relational_names, name)) {}

std::string binary_relational::to_string() const {
  return format_call(find_operator_name(relational_names, comparison));
}

int binary_relational::validate() {
  const VELTDataType a = input("input0")->data_type, b = input("input1")->data_type,
                     result = output("output")->data_type;
  if (a != b || result != VELTDataTypeBoolean || !has_comparison(a, comparison))
    return reject(*this, MessageLevel::unsupported,
                 std::string("Relational from ") + data_type_name(a) + " , " + data_type_name(b) + " to " +
                     data_type_name(result) + " is not supported"),
           -1;
  return check_broadcast_shape();
}

int binary_relational::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor* operands[] = {input("input0"), input("input1"), output("output")};
  velt_graph_relational_params params{};
  params.head = {operands[0]->data_type, operands[2]->data_type, comparison, has_single_thread_option(*this), {}};
  IR::gen::Operation call = make_elementwise_call(ir_tensors, KERNEL_RELATIONAL, {"input0", "input1"});
  if (has_dynamic_operand(*this)) {
    call.kernel_id = KERNEL_RELATIONAL_DYNAMIC;
    call.set_parameters(params.head);
  } else {
    const size_t rank = operands[2]->rank();
    for (size_t i = 0; i < 3; ++i) {
      const size_t leading_axis_count = rank - operands[i]->rank();
      params.rank[i] = rank;
      std::fill_n(params.size[i], leading_axis_count, 1);
      std::copy(operands[i]->shape.begin(), operands[i]->shape.end(), params.size[i] + leading_axis_count);
      std::copy(operands[i]->strides.begin(), operands[i]->strides.end(), params.stride[i] + leading_axis_count);
    }
    call.set_parameters(params);
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
