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

bool is_arithmetic(VELTDataType type) {
  return is_floating(type) || type == VELTDataTypeInt32;
}

uint32_t dynamic_kernel_id(const target_hardware& hardware, TargetUnit unit) {
  if (unit == TargetUnit::VXA && hardware.vxa_generation >= 2)
    return hardware.vxa_generation == 2 ? KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA2 : KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA3;
  return unit == TargetUnit::SME && hardware.extension_class() == 2 ? KERNEL_ARITHMETIC_BINARY_DYNAMIC_SME2
                                                                    : KERNEL_ARITHMETIC_BINARY_DYNAMIC;
}

}  // namespace

binary_arithmetic::binary_arithmetic(std::string_view name) : function(code_of_name(binary_names, name)) {}

std::string binary_arithmetic::to_string() const { return describe(name_of(binary_names, function)); }

int binary_arithmetic::validate() {
  const char* types = "binary_arithmetic only supports int32, bf16, fp16 and fp32 operands";
  const char* same = "binary_arithmetic requires input operands to have same type";
  for (const auto& [name, tensor] : inputs())
    if (!is_arithmetic(tensor->data_type)) return invalid(*this, MessageLevel::unsupported, types);
  const Tensor *a = input("input0"), *b = input("input1"), *to = output("output");
  if (check_same_type(*a, *b, same) != 0) return 1;
  if (!is_arithmetic(to->data_type)) return invalid(*this, MessageLevel::unsupported, types);
  return check_same_type(*a, *to, same) != 0 ? 1 : check_broadcast();
}

bool binary_arithmetic::can_constexpr_replace() const {
  return folds_binary(function) && is_arithmetic(output("output")->data_type);
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> binary_arithmetic::constexpr_replace_op() const {
  return replaced_by(*this, "constexpr_replaced(" + output("output")->name() + ")", generate_binary,
                     {"input0", "input1"}, std::make_shared<elementwise_generator>(function));
}

SupportedUnits binary_arithmetic::supported_target_units() const {
  const target_hardware hardware = get_target_hardware(target_of(*this));
  if (!hardware.matrix_extension && !hardware.vxa_generation) return {};
  const Tensor& result = *output("output");
  if (input("input0")->has_dynamic_shape() || input("input1")->has_dynamic_shape() || result.has_dynamic_shape())
    return {SupportedUnits::Default, true};
  const VELTDataType type = result.data_type;
  uint32_t mask = SupportedUnits::Default;
  if (hardware.matrix_extension && (type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16))
    mask |= SupportedUnits::SME;
  if (hardware.vxa_generation >= 2 && type != VELTDataTypeInt32) mask |= SupportedUnits::VXA;
  if (mask != SupportedUnits::Default && result.data_size_in_bytes() >= 2048)
    mask &= ~uint32_t{SupportedUnits::Default};
  return {mask, true};
}

int binary_arithmetic::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit unit) {
  const target_hardware hardware = get_target_hardware(target_of(*this));
  const VELTDataType type = output("output")->data_type;
  const bool single_thread = is_single_threaded(*this);
  const velt_graph_arithmetic_binary_dynamic_params given{
      type, function, single_thread, static_cast<uint8_t>(hardware.vxa_generation), hardware.extension_class(), 0};
  IR::gen::Operation call = elementwise_call(tensors, 0, {"input0", "input1"});
  if (any_operand_dynamic(*this)) {
    call.kernel_id = dynamic_kernel_id(hardware, unit);
    call.set_parameters(given);
  } else {
    const nest_plan<3> plan = plan_elementwise<3>(
        std::array{view_of(*output("output")), view_of(*input("input0")), view_of(*input("input1"))},
        run_rule::longest, is_transcendental_arithmetic_function(function), single_thread);
    const bool scalar0 = plan.nest.run_length == 0 || plan.broadcast[1],
               scalar1 = plan.nest.run_length == 0 || plan.broadcast[2];
    if (mixed_precision) call.kernel_id = KERNEL_ARITHMETIC_UPCONVERT_ADD;
    else if (unit == TargetUnit::Default) call.kernel_id = KERNEL_ARITHMETIC_BINARY;
    else call.kernel_id = arithmetic_binary_device_kernel_id(given, plan, unit);
    call.set_parameters(velt_graph_arithmetic_binary_params{type, function, {scalar0, scalar1}, {}, store_runs(plan)});
  }
  builder.add_operation(std::move(call));
  return 0;
}

// --- Rewrites --------------------------------------------------------------------------------------------

namespace {

bool is_fixed_half(const Tensor& tensor) {
  return tensor.data_type == VELTDataTypeFloat16 && !tensor.has_dynamic_shape() && !tensor.has_dynamic_strides();
}

// The fp16 tensor that an fp32 input was widened from, when no other operation reads the wide one.
Tensor* narrow_source(const Tensor* tensor, const Subgraph& subgraph) {
  if (tensor->data_type != VELTDataTypeFloat32 || !subgraph.users_of(tensor).has(1)) return nullptr;
  const auto* cast = dynamic_cast<const copy*>(subgraph.sole_producer_of(tensor));
  if (!cast || !cast->is_cast()) return nullptr;
  Tensor* source = cast->input("input");
  return is_fixed_half(*source) ? source : nullptr;
}

Tensor* narrow_sink(const Tensor* tensor) {
  if (tensor->data_type != VELTDataTypeFloat32) return nullptr;
  const copy* cast = copy_behind(tensor);
  if (!cast || !cast->is_cast()) return nullptr;
  Tensor* sink = cast->output("output");
  return is_fixed_half(*sink) ? sink : nullptr;
}

// The exponent 2.
bool is_two(const Tensor* tensor) {
  const auto* constant = dynamic_cast<const TensorConstant*>(tensor);
  if (!constant) return false;
  if (constant->data_type != VELTDataTypeInt32) return scalar_constant(tensor) == 2.0f;
  int32_t value = 0;
  return constant->num_elements() == 1 && constant->source->read_into(std::as_writable_bytes(std::span(&value, 1))) &&
         value == 2;
}

// A scalar whose value the graph itself will hold.
std::optional<float> inline_scalar(const Tensor* tensor) {
  return tensor->is_inline_constant() ? scalar_constant(tensor) : std::nullopt;
}

// x * clip(x + 3, 0, 6) / 6, written with multiplications, found from its add.
struct hard_swish {
  Tensor *x = nullptr, *result = nullptr;
};

const binary_arithmetic* following_mul(const Tensor* tensor) {
  const auto* mul = dynamic_cast<const binary_arithmetic*>(sole_user(tensor, "mul"));
  return mul && mul->function == VELTArithmeticMul && mul->output("output")->data_type == tensor->data_type ? mul
                                                                                                            : nullptr;
}

Tensor* other_input(const binary_arithmetic& op, const Tensor* one) {
  return op.input("input0") == one ? op.input("input1") : op.input("input0");
}

std::optional<hard_swish> find_hard_swish(const binary_arithmetic& add) {
  if (add.function != VELTArithmeticAdd) return std::nullopt;
  const Tensor* sum = add.output("output");
  const VELTDataType type = sum->data_type;
  if (type != VELTDataTypeFloat32 && type != VELTDataTypeFloat16) return std::nullopt;
  const bool second = inline_scalar(add.input("input1")) == 3.0f;
  if (!second && inline_scalar(add.input("input0")) != 3.0f) return std::nullopt;
  Tensor* x = add.input(second ? "input0" : "input1");
  const auto* clip = dynamic_cast<const unary_arithmetic*>(sole_user(sum, "clip"));
  if (!clip || clip->function != VELTArithmeticClip || clip->alpha != 0 || clip->beta != 6) return std::nullopt;
  const Tensor* clipped = clip->output("output");
  const binary_arithmetic* by_x = following_mul(clipped);
  if (!by_x || other_input(*by_x, clipped) != x) return std::nullopt;
  const Tensor* product = by_x->output("output");
  const binary_arithmetic* by_sixth = following_mul(product);
  if (!by_sixth) return std::nullopt;
  const std::optional<float> sixth = inline_scalar(other_input(*by_sixth, product));
  Tensor* result = by_sixth->output("output");
  const double tolerance = type == VELTDataTypeFloat16 ? 0.001 : 1e-6;
  // A constant of higher rank would give the result dimensions that x does not have.
  if (!sixth || std::abs(*sixth - 1.0 / 6) > tolerance || result->rank() != x->rank()) return std::nullopt;
  return hard_swish{x, result};
}

}  // namespace

bool binary_arithmetic::replace_by_hard_swish() {
  const std::optional<hard_swish> found = find_hard_swish(*this);
  if (!found) return false;
  auto activation = make_internal<elementwise_activation>("hard_swish", {}, "hard_swish");
  const Operation* last = owner->sole_producer_of(found->result);
  activation->location = last->location;
  activation->attributes = last->attributes;
  activation->set_input("input", found->x);
  replace(std::move(activation), "output", found->result);
  return true;
}

// An add beside casts reads and writes fp16 itself. It stays one operation, so this is no change for the pass.
bool binary_arithmetic::absorb_casts(bool apply) {
  if (function != VELTArithmeticAdd) return false;
  Tensor* sources[2] = {narrow_source(input("input0"), *owner), narrow_source(input("input1"), *owner)};
  Tensor* sink = narrow_sink(output("output"));
  if ((!sources[0] && !sources[1] && !sink) || any_operand_dynamic(*this)) return false;
  if (!apply) return true;
  if (sources[0]) set_input("input0", sources[0]);
  if (sources[1]) set_input("input1", sources[1]);
  if (sink) owner->take_over_output(sink, this, "output");
  mixed_precision = true;
  return false;
}

// x * x and x ^ 2. A constant of higher rank would give the result dimensions that x does not have.
static bool is_square(const binary_arithmetic& op) {
  const Tensor* x = op.input("input0");
  if (op.function == VELTArithmeticMul) return x == op.input("input1") && (x->data_type & 0x10000);
  return op.function == VELTArithmeticPow && x->rank() == op.output("output")->rank() && is_two(op.input("input1"));
}

bool binary_arithmetic::replace_by_square() {
  auto square = make_internal<unary_arithmetic>("square", location, "square");
  square->set_input("input", input("input0"));
  replace(std::move(square), "output", output("output"));
  return true;
}

bool binary_arithmetic::find_fusion() { return find_hard_swish(*this) || is_square(*this) || absorb_casts(false); }

bool binary_arithmetic::apply_fusion() {
  if (replace_by_hard_swish()) return true;
  return is_square(*this) ? replace_by_square() : absorb_casts(true);
}

// --- Comparisons -------------------------------------------------------------------------------------------

binary_relational::binary_relational(std::string_view name) : comparison(code_of_name(relational_names, name)) {}

std::string binary_relational::to_string() const { return describe(name_of(relational_names, comparison)); }

int binary_relational::validate() {
  const VELTDataType a = input("input0")->data_type, b = input("input1")->data_type,
                     result = output("output")->data_type;
  if (a != b || result != VELTDataTypeBoolean || !can_compare(a, comparison))
    return invalid(*this, MessageLevel::unsupported,
                  std::string("Relational from ") + data_type_name(a) + " , " + data_type_name(b) + " to " +
                      data_type_name(result) + " is not supported"),
           -1;
  return check_broadcast();
}

int binary_relational::generate_ir(IR::gen::Builder& builder, const TensorMap& tensors, TargetUnit) {
  const Tensor* operands[] = {input("input0"), input("input1"), output("output")};
  velt_graph_relational_params record{};
  record.head = {operands[0]->data_type, operands[2]->data_type, comparison, is_single_threaded(*this), {}};
  IR::gen::Operation call = elementwise_call(tensors, KERNEL_RELATIONAL, {"input0", "input1"});
  if (any_operand_dynamic(*this)) {
    call.kernel_id = KERNEL_RELATIONAL_DYNAMIC;
    call.set_parameters(record.head);
  } else {
    const size_t rank = operands[2]->rank();
    for (size_t i = 0; i < 3; ++i) {
      const size_t missing = rank - operands[i]->rank();
      record.rank[i] = rank;
      std::fill_n(record.size[i], missing, 1);
      std::copy(operands[i]->shape.begin(), operands[i]->shape.end(), record.size[i] + missing);
      std::copy(operands[i]->strides.begin(), operands[i]->strides.end(), record.stride[i] + missing);
    }
    call.set_parameters(record);
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
