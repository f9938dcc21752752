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

// Returns the kernel for dynamic shapes. Accelerators have kernels from generation 2 of the VXA on, and for class 2 of
// the matrix extension.
uint32_t dynamic_binary_kernel_id(const target_hardware& hardware, TargetUnit unit) {
  if (unit == TargetUnit::VXA && hardware.vxa_generation == 2) return KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA2;
  if (unit == TargetUnit::VXA && hardware.vxa_generation > 2) return KERNEL_ARITHMETIC_BINARY_DYNAMIC_VXA3;
  if (unit == TargetUnit::SME && hardware.extension_class() == 2) return KERNEL_ARITHMETIC_BINARY_DYNAMIC_SME2;
  return KERNEL_ARITHMETIC_BINARY_DYNAMIC;
}

}  // namespace

binary_arithmetic::binary_arithmetic(std::string_view name) : function(find_code(binary_names, name)) {}

std::string binary_arithmetic::to_string() const { return format_call(find_operator_name(binary_names, function)); }

int binary_arithmetic::validate() {
  const char* type_message = "binary_arithmetic only supports int32, bf16, fp16 and fp32 operands";
  const char* mismatch_message = "binary_arithmetic requires input operands to have same type";
  for (const auto& [name, tensor] : inputs())
    if (!is_arithmetic_type(tensor->data_type)) return reject(*this, MessageLevel::unsupported, type_message);
  const Tensor& a = *input("input0");
  const Tensor& b = *input("input1");
  const Tensor& result = *output("output");
  if (check_same_type(a, b, mismatch_message) != 0) return 1;
  if (!is_arithmetic_type(result.data_type)) return reject(*this, MessageLevel::unsupported, type_message);
  if (check_same_type(a, result, mismatch_message) != 0) return 1;
  return check_broadcast_shape();
}

bool binary_arithmetic::can_constexpr_replace() const {
  return can_fold_binary(function) && is_arithmetic_type(output("output")->data_type);
}

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> binary_arithmetic::constexpr_replace_op() const {
  return fold_to_constant(*this, "constexpr_replaced(" + output("output")->name() + ")", fold_binary,
                          {"input0", "input1"}, std::make_shared<folded_elementwise_params>(function));
}

// Returns which processing units of the target can execute the operation: the processor (`Default`), its matrix
// extension (`SME`) or a separate matrix accelerator (`VXA`). Without the last two, only the processor can.
SupportedUnits binary_arithmetic::supported_target_units() const {
  const target_hardware hardware = get_target_hardware(target_of(*this));
  if (!hardware.matrix_extension && !hardware.vxa_generation) return {};
  const Tensor& result = *output("output");
  const bool is_dynamic =
      input("input0")->has_dynamic_shape() || input("input1")->has_dynamic_shape() || result.has_dynamic_shape();
  if (is_dynamic) return {.unit_mask = SupportedUnits::Default, .prefers_accelerator = true};

  const VELTDataType type = result.data_type;
  uint32_t accelerators = 0;
  if (hardware.matrix_extension && (type == VELTDataTypeFloat32 || type == VELTDataTypeBFloat16))
    accelerators |= SupportedUnits::SME;
  if (hardware.vxa_generation >= 2 && type != VELTDataTypeInt32) accelerators |= SupportedUnits::VXA;
  // Results of this size or larger are only computed by an accelerator, if there is one.
  constexpr int64_t min_accelerated_bytes = 2048;
  const bool requires_accelerator = accelerators != 0 && result.data_size_in_bytes() >= min_accelerated_bytes;
  return {.unit_mask = requires_accelerator ? accelerators : accelerators | SupportedUnits::Default,
          .prefers_accelerator = true};
}

// Adds the kernel call of this operation to the serialized graph. If all shapes are static, the call contains the loops
// over the elements, and how they are split for threads (`serialize_plan`). With dynamic shapes, these loops are
// planned when the graph runs. `unit` is the processing unit that the compiler has chosen: the processor, or a matrix
// accelerator.
int binary_arithmetic::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit unit) {
  const target_hardware hardware = get_target_hardware(target_of(*this));
  const velt_graph_arithmetic_binary_dynamic_params dynamic_params = {
      .data_type = output("output")->data_type,
      .function = function,
      .single_thread = has_single_thread_option(*this),
      .matrix_unit_generation = static_cast<uint8_t>(hardware.vxa_generation),
      .sme_class = hardware.extension_class(),
      .reserved = 0};
  IR::gen::Operation call = make_elementwise_call(ir_tensors, KERNEL_ARITHMETIC_BINARY, {"input0", "input1"});
  if (has_dynamic_operand(*this)) {
    call.kernel_id = dynamic_binary_kernel_id(hardware, unit);
    call.set_parameters(dynamic_params);
  } else {
    const std::array operands = {view_of(*output("output")), view_of(*input("input0")), view_of(*input("input1"))};
    const nest_plan<3> plan = plan_elementwise<3>(operands, axis_merge_order::any,
                                                  {.is_transcendental = is_transcendental_arithmetic_function(function),
                                                   .single_thread = has_single_thread_option(*this)});
    // Additions of fp16 and fp32 operands have a kernel of their own.
    if (mixed_precision) call.kernel_id = KERNEL_ARITHMETIC_UPCONVERT_ADD;
    else if (unit != TargetUnit::Default)
      call.kernel_id = arithmetic_binary_device_kernel_id(dynamic_params, plan, unit);
    const bool is_empty = plan.nest.run_length == 0;     // then all inputs are stored as scalars
    call.set_parameters(velt_graph_arithmetic_binary_params{
        .data_type = dynamic_params.data_type,
        .function = function,
        .input_is_scalar = {is_empty || plan.is_broadcast[1], is_empty || plan.is_broadcast[2]},
        .reserved = {},
        .runs = serialize_plan(plan)});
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

// Returns the fp16 tensor to which a cast converts the fp32 output `tensor`. Returns null if there is no such cast.
Tensor* find_fp16_cast_output(const Tensor* tensor) {
  if (tensor->data_type != VELTDataTypeFloat32) return nullptr;
  const copy* cast = find_consuming_copy(tensor);
  if (!cast || !cast->is_cast()) return nullptr;
  Tensor* fp16_output = cast->output("output");
  return is_static_fp16(*fp16_output) ? fp16_output : nullptr;
}

// The fp16 tensors that an addition can access directly, instead of their casts to or from fp32. Null for operands
// without such a tensor.
struct fp16_operands {
  Tensor *input0 = nullptr, *input1 = nullptr, *output = nullptr;
  explicit operator bool() const { return input0 || input1 || output; }
};

fp16_operands find_fp16_operands(const binary_arithmetic& op) {
  if (op.function != VELTArithmeticAdd || has_dynamic_operand(op)) return {};
  return {.input0 = find_fp16_cast_input(op.input("input0"), *op.owner),
          .input1 = find_fp16_cast_input(op.input("input1"), *op.owner),
          .output = find_fp16_cast_output(op.output("output"))};
}

// Whether a tensor is the constant 2.
bool is_constant_two(const Tensor* tensor) {
  const auto* constant = dynamic_cast<const TensorConstant*>(tensor);
  if (!constant) return false;
  if (constant->data_type != VELTDataTypeInt32) return read_scalar_constant(tensor) == 2.0f;
  if (constant->num_elements() != 1) return false;
  int32_t value = 0;
  const bool is_readable = constant->source->read_into(std::as_writable_bytes(std::span(&value, 1)));
  return is_readable && value == 2;
}

// Returns the value of a scalar constant, or nullopt if the tensor isn't one or is stored in a separate weights file.
std::optional<float> inline_scalar_value(const Tensor* tensor) {
  return tensor->is_inline_constant() ? read_scalar_constant(tensor) : std::nullopt;
}

// The input and the result of a hard swish that the model composes of four operations: x * clip(x + 3, 0, 6) * (1 / 6).
struct hard_swish {
  Tensor *x = nullptr, *result = nullptr;
};

// Returns x if the operation is x + 3 or 3 + x. Otherwise returns null.
Tensor* find_input_plus_three(const binary_arithmetic& op) {
  if (op.function != VELTArithmeticAdd) return nullptr;
  if (inline_scalar_value(op.input("input1")) == 3.0f) return op.input("input0");
  if (inline_scalar_value(op.input("input0")) == 3.0f) return op.input("input1");
  return nullptr;
}

// Returns clip(tensor, 0, 6) if nothing else reads `tensor`. Otherwise returns null.
const Tensor* find_clip_to_six(const Tensor* tensor) {
  const auto* clip = dynamic_cast<const unary_arithmetic*>(find_sole_user(tensor, "clip"));
  const bool matches = clip && clip->function == VELTArithmeticClip && clip->alpha == 0 && clip->beta == 6;
  return matches ? clip->output("output") : nullptr;
}

struct tensor_product { const Tensor* factor; Tensor* result; };

// Returns the product of `tensor` and another factor, if nothing else reads `tensor`.
std::optional<tensor_product> find_sole_product(const Tensor* tensor) {
  const auto* mul = dynamic_cast<const binary_arithmetic*>(find_sole_user(tensor, "mul"));
  if (!mul || mul->function != VELTArithmeticMul) return std::nullopt;
  Tensor* const result = mul->output("output");
  if (result->data_type != tensor->data_type) return std::nullopt;
  const bool is_first_input = mul->input("input0") == tensor;
  return tensor_product{.factor = mul->input(is_first_input ? "input1" : "input0"), .result = result};
}

bool is_constant_sixth(const Tensor* tensor, VELTDataType type) {
  const std::optional<float> value = inline_scalar_value(tensor);
  const double tolerance = type == VELTDataTypeFloat16 ? 0.001 : 1e-6;
  return value && std::abs(*value - 1.0 / 6) <= tolerance;
}

// Returns the hard swish x * clip(x + 3, 0, 6) * (1 / 6) whose addition is `add`, or nullopt if there is none.
std::optional<hard_swish> find_hard_swish(const binary_arithmetic& add) {
  const Tensor* const sum = add.output("output");
  const VELTDataType type = sum->data_type;
  if (type != VELTDataTypeFloat32 && type != VELTDataTypeFloat16) return std::nullopt;
  Tensor* const x = find_input_plus_three(add);
  if (!x) return std::nullopt;
  const Tensor* const clipped = find_clip_to_six(sum);
  if (!clipped) return std::nullopt;
  const std::optional<tensor_product> times_x = find_sole_product(clipped);
  if (!times_x || times_x->factor != x) return std::nullopt;
  const std::optional<tensor_product> times_sixth = find_sole_product(times_x->result);
  if (!times_sixth || !is_constant_sixth(times_sixth->factor, type)) return std::nullopt;
  // If a constant has a higher rank than x, the result has more dimensions than x. The fused operation wouldn't add
  // them.
  if (times_sixth->result->rank() != x->rank()) return std::nullopt;
  return hard_swish{.x = x, .result = times_sixth->result};
}

void replace_by_hard_swish(const hard_swish& match, const Subgraph& subgraph) {
  const Operation* last_operation = subgraph.find_sole_producer(match.result);
  auto activation = make_internal_op<elementwise_activation>("hard_swish", last_operation->location, "hard_swish");
  activation->attributes = last_operation->attributes;
  activation->set_input("input", match.x);
  replace_producer(std::move(activation), "output", match.result);
}

// Whether the operation is x * x or x ^ 2.
bool computes_square(const binary_arithmetic& op) {
  const Tensor* const x = op.input("input0");
  const Tensor* const other = op.input("input1");
  if (op.function == VELTArithmeticMul) return x == other && is_floating(x->data_type);
  // If the exponent has a higher rank than x, the result has more dimensions than the square of x.
  return op.function == VELTArithmeticPow && x->rank() == op.output("output")->rank() && is_constant_two(other);
}

void replace_by_square(const binary_arithmetic& op) {
  auto square = make_internal_op<unary_arithmetic>("square", op.location, "square");
  square->set_input("input", op.input("input0"));
  replace_producer(std::move(square), "output", op.output("output"));
}

}  // namespace

// Makes an addition read and write fp16 tensors itself, so that their casts aren't needed.
void binary_arithmetic::remove_fp16_casts() {
  const fp16_operands operands = find_fp16_operands(*this);
  if (!operands) return;
  if (operands.input0) set_input("input0", operands.input0);
  if (operands.input1) set_input("input1", operands.input1);
  if (operands.output) owner->take_over_output(operands.output, this, "output");
  mixed_precision = true;
}

bool binary_arithmetic::find_fusion() {
  return find_hard_swish(*this) || computes_square(*this) || find_fp16_operands(*this);
}

bool binary_arithmetic::apply_fusion() {
  if (const std::optional<hard_swish> match = find_hard_swish(*this)) {
    replace_by_hard_swish(*match, *owner);
    return true;
  }
  if (computes_square(*this)) {
    replace_by_square(*this);
    return true;
  }
  remove_fp16_casts();
  return false;                      // the operation still exists
}

// --- Comparisons -------------------------------------------------------------------------------------------

binary_relational::binary_relational(std::string_view name) : comparison(find_code(relational_names, name)) {}

std::string binary_relational::to_string() const {
  return format_call(find_operator_name(relational_names, comparison));
}

int binary_relational::validate() {
  const VELTDataType a = input("input0")->data_type;
  const VELTDataType b = input("input1")->data_type;
  const VELTDataType result = output("output")->data_type;
  const bool is_supported = a == b && result == VELTDataTypeBoolean && has_comparison(a, comparison);
  if (is_supported) return check_broadcast_shape();
  reject(*this, MessageLevel::unsupported,
         std::string("Relational from ") + data_type_name(a) + " , " + data_type_name(b) + " to " +
             data_type_name(result) + " is not supported");
  return -1;
}

// Adds the kernel call of a comparison to the serialized graph. If all shapes are static, the call contains the sizes
// and strides of all operands.
int binary_relational::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const Tensor& a = *input("input0");
  const Tensor& b = *input("input1");
  const Tensor& result = *output("output");
  const velt_graph_relational_dynamic_params dynamic_params = {
      .input_type = a.data_type,
      .output_type = result.data_type,
      .comparison = comparison,
      .single_thread = has_single_thread_option(*this),
      .reserved = {}};
  IR::gen::Operation call = make_elementwise_call(ir_tensors, KERNEL_RELATIONAL, {"input0", "input1"});
  if (has_dynamic_operand(*this)) {
    call.kernel_id = KERNEL_RELATIONAL_DYNAMIC;
    call.set_parameters(dynamic_params);
  } else {
    velt_graph_relational_params params{};
    params.head = dynamic_params;
    const Tensor* const operands[] = {&a, &b, &result};
    for (size_t i = 0; i < std::size(operands); ++i) {
      const Tensor& operand = *operands[i];
      // Operands with fewer axes than the result get leading axes of size 1.
      const size_t leading_axis_count = result.rank() - operand.rank();
      params.rank[i] = result.rank();
      std::fill_n(params.size[i], leading_axis_count, 1);
      std::ranges::copy(operand.shape, params.size[i] + leading_axis_count);
      std::ranges::copy(operand.strides, params.stride[i] + leading_axis_count);
    }
    call.set_parameters(params);
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
