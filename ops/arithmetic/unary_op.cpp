/*
 * Turns elementwise operations into kernel calls, and simplifies them first where it can. An
 * operator's name is mapped to a function code once, in the constructor, and later steps branch on
 * that code alone. `validate` decides which element types and shapes are accepted, and the later
 * steps build on its result. A unary operation can also become part of a softsign activation, and
 * operations of both classes can be folded to constants. What remains goes through `generate_ir`,
 * which plans the loops at once if shapes are static, and otherwise leaves this to a dynamic
 * kernel.
 */
#include "ops/arithmetic/unary_op.h"

#include "foundation/decimal.h"
#include "foundation/message.h"
#include "graph/compiler/rewrite.h"
#include "graph/compiler/shape_check.h"
#include "kernels/arithmetic/arithmetic.h"
#include "ops/activation/activation_op.h"
#include "ops/arithmetic/fold.h"
#include "ops/arithmetic/records.h"

#include <algorithm>

namespace velt::graph_compiler::op {
namespace {

// Read in both directions: the constructor looks up a code by name, and `to_string` a name by
// code. A function therefore needs just one entry here. The names "inverse", "log" and "rsqrt"
// select the variants that take an epsilon.
constexpr NamedCode unary_names[] = {
    {"abs", VELTArithmeticAbs},       {"acos", VELTArithmeticAcos},   {"acosh", VELTArithmeticAcosh},
    {"asin", VELTArithmeticAsin},     {"asinh", VELTArithmeticAsinh}, {"atan", VELTArithmeticAtan},
    {"atanh", VELTArithmeticAtanh},   {"ceil", VELTArithmeticCeil},   {"clip", VELTArithmeticClip},
    {"cos", VELTArithmeticCos},       {"cosh", VELTArithmeticCosh},   {"exp", VELTArithmeticExp},
    {"exp2", VELTArithmeticExp2},     {"floor", VELTArithmeticFloor}, {"inverse", VELTArithmeticInverseWithEps},
    {"log", VELTArithmeticLogWithEps}, {"round", VELTArithmeticRound}, {"rsqrt", VELTArithmeticRsqrtWithEps},
    {"sign", VELTArithmeticSign},     {"sin", VELTArithmeticSin},     {"sinh", VELTArithmeticSinh},
    {"sqrt", VELTArithmeticSqrt},     {"square", VELTArithmeticSquare}, {"tan", VELTArithmeticTan},
    {"tanh", VELTArithmeticTanh},     {"threshold", VELTArithmeticThreshold}};

// Whether a function supports int32 elements.
bool supports_integers(uint32_t function) {
  // `validate` rejects int32 operands for a function that isn't listed here. A function may be
  // added only if the kernels can compute it on integers.
  static constexpr uint32_t functions[] = {VELTArithmeticExp2, VELTArithmeticAbs, VELTArithmeticSign,
                                           VELTArithmeticSquare, VELTArithmeticThreshold};
  return std::find(std::begin(functions), std::end(functions), function) != std::end(functions);
}

}  // namespace

unary_arithmetic::unary_arithmetic(std::string_view name) : function(find_code(unary_names, name, 0)) {}

std::string unary_arithmetic::to_string() const {
  std::string text = format_call(find_operator_name(unary_names, function));
  if (function != VELTArithmeticLogWithEps) return text;
  // The constant goes in front of the last character. If the text is "log(x)", that is position 5,
  // which gives "log(x, epsilon=...)".
  const size_t closing_parenthesis = text.size() - 1;
  return text.insert(closing_parenthesis, ", epsilon=" + format_decimal(epsilon));
}

// Floating-point inputs are accepted for each function, int32 only for those in
// `supports_integers`, and the output must have the input's type in both cases. For example, abs
// from int32 to int32 passes, but sqrt on int32 and abs from int32 to fp32 are rejected.
int unary_arithmetic::validate() {
  const VELTDataType input_type = input("input")->data_type;
  const bool have_same_type = output("output")->data_type == input_type;
  if (is_floating(input_type)) {
    if (!have_same_type)
      return reject(*this, MessageLevel::unsupported,
                    "unary_arithmetic only supports fp16, bf16 fp32 and int32 operands");
  } else if (input_type != VELTDataTypeInt32 || !have_same_type || !supports_integers(function)) {
    return reject(*this, MessageLevel::unsupported,
                  "unary_arithmetic only supports fp16, bf16, fp32 and int32 operands");
  }
  return check_output_has_input_shape(*this);
}

bool unary_arithmetic::has_parameter_inputs() const {
  return find_input("epsilon") || find_input("alpha") || find_input("beta");
}

// Constants that come from inputs aren't known from the fields, so an operation with such inputs
// is never reported as equal. The kinds are compared first, because the fields of `other_op` mean
// something only if `other` is a unary operation too.
bool unary_arithmetic::has_same_attributes(const Operation& other) const {
  const auto& other_op = static_cast<const unary_arithmetic&>(other);
  return kind == other.kind && !has_parameter_inputs() && epsilon == other_op.epsilon && alpha == other_op.alpha &&
         beta == other_op.beta;
}

// Returns the division of x / (1 + |x|), if `abs` is part of such an expression. Otherwise returns null.
static Operation* find_soft_sign(const unary_arithmetic& abs) {
  const Tensor* x = abs.input("input");
  const Tensor* magnitude = abs.output("output");
  if (abs.function != VELTArithmeticAbs || !is_floating(x->data_type)) return nullptr;

  const Operation* add = find_sole_user(magnitude, "add");
  if (!add) return nullptr;
  // The addition may have its operands in either order, so the summand is whichever one isn't the
  // magnitude.
  const Tensor* summand = add->input("input0") == magnitude ? add->input("input1") : add->input("input0");
  // The value is read only after the check that it is stored inline, so the order of the two
  // conditions matters.
  const bool adds_one = summand->is_inline_constant() && read_scalar_constant(summand) == 1.0f;
  if (!adds_one) return nullptr;

  const Tensor* sum = add->output("output");
  Operation* division = find_sole_user(sum, "real_div");
  // Unlike the addition, the division has a fixed order: x / (1 + |x|) matches, (1 + |x|) / x
  // doesn't. The numerator must be the very tensor that abs reads.
  if (!division || division->input("input0") != x || division->input("input1") != sum) return nullptr;
  // If the constant has a higher rank than x, the result has more dimensions than x. The activation wouldn't add them.
  return division->output("output")->rank() == x->rank() ? division : nullptr;
}

bool unary_arithmetic::find_fusion() { return find_soft_sign(*this); }

// Searches for the pattern again and uses the division without a null check. It may therefore be
// called only after `find_fusion` has returned true, with the graph unchanged since then.
bool unary_arithmetic::apply_fusion() {
  Operation* division = find_soft_sign(*this);
  auto activation = make_internal_op<elementwise_activation>("soft_sign", division->location, "softsign");
  activation->attributes = division->attributes;
  activation->set_input("input", input("input"));
  // The activation takes over the output tensor of the division, so users of that tensor keep
  // their input. Its attributes and input must be set before this call, which takes ownership of
  // it.
  replace_producer(std::move(activation), "output", division->output("output"));
  return true;
}

bool unary_arithmetic::can_constexpr_replace() const {
  return can_fold_unary(function, output("output")->data_type);
}

// The function's constants travel to `fold_unary` in a shared record. The result is named after
// the output: for an output "y", it is "constexpr_replaced(y)".
std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> unary_arithmetic::constexpr_replace_op() const {
  return fold_to_constant(*this, "constexpr_replaced(" + output("output")->name() + ")", fold_unary, {"input"},
                          std::make_shared<folded_elementwise_params>(function, epsilon, alpha, beta));
}

// Adds the kernel call of this operation to the serialized graph. If all shapes are static, the call contains the loops
// over the elements, and how they are split for threads (`serialize_plan`). With dynamic shapes, these loops are
// planned when the graph runs.
int unary_arithmetic::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  IR::gen::Operation call = make_elementwise_call(ir_tensors, KERNEL_ARITHMETIC_UNARY, {"input"});
  // Inputs that replace constants of the function follow the first input, in this order. The kernel finds them by their
  // position (`find_unary_kernel`), so either all constants of a function must be inputs, or none.
  for (const char* const name : {"alpha", "beta", "epsilon"})
    if (const Tensor* const constant = find_input(name)) call.inputs.push_back(ir_tensors.at(constant));

  // A constant that is supplied as an input is written as 0 here, as its value reaches the kernel
  // through the extra input instead.
  const velt_graph_arithmetic_unary_dynamic_params params = {
      .data_type = output("output")->data_type,
      .function = function,
      .epsilon = find_input("epsilon") ? 0 : epsilon,
      .alpha = find_input("alpha") ? 0 : alpha,
      .beta = find_input("beta") ? 0 : beta,
      .single_thread = has_single_thread_option(*this),
      .reserved = {}};
  if (has_dynamic_operand(*this)) {
    call.kernel_id = KERNEL_ARITHMETIC_UNARY_DYNAMIC;
    call.set_parameters(params);
  } else {
    // The output comes first, and the plan numbers its operands in the same order. Elements don't
    // depend on each other, so the axes may be merged in any order.
    const std::array operands = {view_of(*output("output")), view_of(*input("input"))};
    const nest_plan<2> plan = plan_elementwise<2>(operands, axis_merge_order::any,
                                                  {.is_transcendental = is_transcendental_arithmetic_function(function),
                                                   .single_thread = params.single_thread != 0});
    // An empty tensor only causes a message. The call is still added to the graph.
    if (plan.nest.run_length == 0) log_verbose_message("VELT, Warning, Trying to generate IR for a zero-sized input");
    // This record has no field for the single-thread option, in contrast to the dynamic one: the
    // planner has already taken it into account in `runs`.
    call.set_parameters(velt_graph_arithmetic_unary_params{
        .data_type = params.data_type,
        .function = function,
        .epsilon = params.epsilon,
        .alpha = params.alpha,
        .beta = params.beta,
        .reserved = 0,
        .runs = serialize_plan(plan)});
  }
  builder.add_operation(std::move(call));
  return 0;
}

// --- Selection -------------------------------------------------------------------------------------------------------

ternary_arithmetic::ternary_arithmetic(std::string_view name)
    : function(name == "select" ? uint32_t{VELTArithmeticSelect} : no_code) {}

std::string ternary_arithmetic::to_string() const {
  return format_call(function == VELTArithmeticSelect ? "select" : "undefined");
}

// The condition must be boolean, whatever type is selected. The output's type sets the type for
// both sources, and bf16 isn't among the accepted ones, in line with `supports_bf16`.
int ternary_arithmetic::validate() {
  const auto is_supported = [](VELTDataType type) {
    return type == VELTDataTypeFloat16 || type == VELTDataTypeFloat32 || type == VELTDataTypeInt32 ||
           type == VELTDataTypeBoolean;
  };
  const VELTDataType type = output("output")->data_type;
  if (input("input0")->data_type != VELTDataTypeBoolean || !is_supported(type))
    return reject(*this, MessageLevel::unsupported,
                  "ternary_arithmetic only supports fp16, int32, bool and fp32 operands");
  for (const char* const name : {"input1", "input2"})
    if (check_same_type(*output("output"), *input(name), "ternary_arithmetic requires operands to have same type") != 0)
      return 1;
  // Operands may be broadcast to the output here, whereas a unary operation needs equal shapes.
  return check_broadcast_shape();
}

// An operation with an unknown name has `no_code` and is never folded.
bool ternary_arithmetic::can_constexpr_replace() const { return function == VELTArithmeticSelect; }

std::map<Tensor*, std::unique_ptr<TensorConstant>, TensorById> ternary_arithmetic::constexpr_replace_op() const {
  return fold_to_constant(*this, output("output")->name(), fold_select, {"input0", "input1", "input2"},
                          std::make_shared<folded_elementwise_params>(function));
}

// Adds the kernel call of this operation to the serialized graph. If all shapes are static, the call contains the loops
// over the elements, and how they are split for threads (`serialize_plan`). With dynamic shapes, these loops are
// planned when the graph runs.
int ternary_arithmetic::generate_ir(IR::gen::Builder& builder, const TensorMap& ir_tensors, TargetUnit) {
  const VELTDataType type = output("output")->data_type;
  const bool single_thread = has_single_thread_option(*this);
  IR::gen::Operation call =
      make_elementwise_call(ir_tensors, KERNEL_ARITHMETIC_TERNARY, {"input0", "input1", "input2"});
  if (has_dynamic_operand(*this)) {
    call.kernel_id = KERNEL_ARITHMETIC_TERNARY_DYNAMIC;
    call.set_parameters(velt_graph_arithmetic_ternary_dynamic_params{
        .data_type = type, .function = function, .single_thread = single_thread, .reserved = {}});
  } else {
    const std::array operands = {view_of(*output("output")), view_of(*input("input0")), view_of(*input("input1")),
                                 view_of(*input("input2"))};
    const nest_plan<4> plan = plan_elementwise<4>(operands, axis_merge_order::any, {.single_thread = single_thread});
    // Value initialisation sets fields that aren't assigned below to zero, so no indeterminate
    // values end up in the serialized graph.
    velt_graph_arithmetic_ternary_params params{};
    params.data_type = type;
    params.function = function;
    params.runs = serialize_plan(plan);
    const bool is_empty = plan.nest.run_length == 0;     // then all inputs are stored as scalars
    // Operand 0 is the output, so each input is found one place further on: input 2 is described
    // by `operands[3]` and `plan.is_broadcast[3]`.
    for (size_t i = 0; i < 3; ++i) {
      params.input_type[i] = operands[i + 1].data_type;
      params.input_is_scalar[i] = is_empty || plan.is_broadcast[i + 1];
    }
    call.set_parameters(params);
  }
  builder.add_operation(std::move(call));
  return 0;
}

}  // namespace velt::graph_compiler::op
