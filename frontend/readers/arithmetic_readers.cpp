#include "frontend/readers/readers.h"
#include "ops/arithmetic/binary_op.h"
#include "ops/arithmetic/unary_op.h"

#include <velt/functions.h>

#include <algorithm>
#include <optional>
#include <span>

namespace velt::graph_compiler {
namespace {

// Reads the scalar parameters of a unary function. The order of the reads determines the order of the inputs.
void read_scalar_parameters(OperationParser<op::unary_arithmetic>& parser) {
  op::unary_arithmetic& op = *parser.op;
  const bool has_epsilon = op.function >= VELTArithmeticInverseWithEps && op.function <= VELTArithmeticLogWithEps;
  const bool has_upper_bound = op.function == VELTArithmeticClip;
  const bool has_lower_bound = has_upper_bound || op.function == VELTArithmeticThreshold;
  if (has_epsilon) op.epsilon = parser.read_and_add_weight_scalar("epsilon");
  if (has_upper_bound) op.beta = parser.read_and_add_weight_scalar("beta");
  if (has_lower_bound) op.alpha = parser.read_and_add_weight_scalar("alpha");
}

auto store_required_input(const char* name, const char* parameter) {
  return [=](auto& parser) {
    parser.read_input(name, parameter, {.message = "Failed to parse `" + std::string(parameter) + "` argument"});
  };
}

// Returns the values of an int32 argument `alpha` if fp32 can't represent all of them, and if the result is int32, too.
std::optional<std::span<const int32_t>> find_alpha_that_fp32_would_round(const QEF::IROperation& qef_op) {
  const auto is_int32 = [](const QEF::IRNamedValueType& result) {
    return result.GetType().AsTensorType().GetDataType() == QEF::IRDataType::Int32;
  };
  const auto is_rounded_in_fp32 = [](int32_t n) { return static_cast<int64_t>(static_cast<float>(n)) != n; };
  const QEF::IRValue* alpha = qef_op.TryGetParameterValue("alpha");
  if (!alpha) return std::nullopt;
  const auto values = alpha->AsTensor().TryGetDataView<int32_t>();
  if (!values || std::ranges::none_of(*values, is_rounded_in_fp32)) return std::nullopt;
  if (std::ranges::none_of(qef_op.GetOutputs(), is_int32)) return std::nullopt;
  return values;
}

// Reads the operator `threshold`, which computes max(x, alpha). The elementwise operation for it stores alpha in fp32,
// which can't represent most integers beyond 2^24. So if an int32 alpha would be rounded, uses the binary operation
// `maximum` instead, with a constant operand.
void parse_threshold(ParserSubgraphContext& context, const QEF::IROperation& qef_op, const ParseContext& opsets) {
  const auto int32_alpha = find_alpha_that_fp32_would_round(qef_op);
  if (!int32_alpha) {
    OperationParser<op::unary_arithmetic> parser(context, qef_op, opsets);
    parser.read_input("input", "x");
    read_scalar_parameters(parser);
    parser.create_output("output");
    return parser.add_operation_to_block();
  }
  OperationParser<op::binary_arithmetic> parser(context, qef_op, opsets);
  parser->function = VELTArithmeticMax;
  parser.read_input("input0", "x");
  auto alpha_constant = TensorConstant::make_int32(anonymous_argument_name(qef_op, "alpha"), *int32_alpha);
  alpha_constant->set_shape({});                       // a scalar, so that broadcasting keeps the shape of x
  parser->set_input("input1", context.add_tensor(std::move(alpha_constant)));
  parser.create_output("output");
  parser.add_operation_to_block();
}

}  // namespace

// Returns the functions that convert arithmetic operators of the model to the compiler's operations. Each entry lists
// the names of operators, the class of the operation that is created, and the steps that initialize it. For example,
// store_input("input0", "x") binds argument "x" of the operator to the input "input0" of the operation. Classes for
// several operators, such as `binary_arithmetic`, are constructed with the name of the operator.
NamedReaders arithmetic_readers() {
  NamedReaders readers;
  add_readers(
      readers, {"add", "floor_div", "maximum", "minimum", "mod", "mul", "pow", "real_div", "sub"},
      make_reader<op::binary_arithmetic>(store_input("input0", "x"), store_input("input1", "y"), store_output()));
  add_readers(
      readers,
      {"equal", "greater", "greater_equal", "less", "less_equal", "logical_and", "logical_nand", "logical_nor",
       "logical_or", "logical_xor", "not_equal"},
      make_reader<op::binary_relational>(store_input("input0", "x"), store_input("input1", "y"), store_output()));
  // Relational operations have two inputs. `logical_not` only reads the first one.
  add_readers(
      readers, {"logical_not"},
      make_reader<op::binary_relational>(store_input("input0", "x"), store_input("input1", "x"), store_output()));
  add_readers(readers, {"abs", "acos", "acosh", "asin", "asinh", "atan", "atanh", "ceil", "clip", "cos", "cosh", "exp",
                        "exp2", "floor", "inverse", "log", "round", "rsqrt", "sign", "sin", "sinh", "sqrt", "square",
                        "tan", "tanh"},
              make_reader<op::unary_arithmetic>(store_input("input", "x"), read_scalar_parameters, store_output()));
  add_readers(readers, {"threshold"}, parse_threshold);
  add_readers(
      readers, {"select"},
      make_reader<op::ternary_arithmetic>(store_required_input("input0", "cond"), store_required_input("input1", "a"),
                                          store_required_input("input2", "b"), store_output()));
  return readers;
}

}  // namespace velt::graph_compiler
