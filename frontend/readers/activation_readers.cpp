#include "frontend/readers/readers.h"
#include "kernels/activation/activation.h"
#include "ops/activation/activation_op.h"

#include <cmath>

namespace velt::graph_compiler {
namespace {

// Returns the next lower fp16 value. Returns -infinity for -infinity. Used for thresholded ReLUs: models compare with
// >=, but the kernel compares with >, so the threshold is lowered by one step.
float next_lower_fp16(half x) {
  constexpr uint16_t sign_bit = 0x8000, negative_infinity = 0xfc00, greatest_negative_value = 0x8001;
  const uint16_t bits = x.bits;
  const bool is_zero = (bits & ~sign_bit) == 0, is_negative = bits & sign_bit;
  if (is_zero) return to_float(half{greatest_negative_value});
  if (bits == negative_infinity) return -INFINITY;
  // The bits without the sign are the magnitude, so those of a negative value increase.
  const int next_bits = is_negative ? bits + 1 : bits - 1;
  return to_float(half{static_cast<uint16_t>(next_bits)});
}

void read_thresholded_relu(OperationParser<op::elementwise_activation>& parser) {
  switch (parser->input("input")->data_type) {
    case VELTDataTypeFloat16: parser->alpha = next_lower_fp16(parser.read_constant<half>("alpha")); break;
    case VELTDataTypeFloat32: parser->alpha = std::nextafter(parser.read_constant<float>("alpha"), -INFINITY); break;
    default: fail_reading("encountered unsupported alpha type", MessageLevel::unsupported);
  }
  parser.add_scalar_weight_input("alpha", parser->alpha);
}

void read_gelu(OperationParser<op::elementwise_activation>& parser) {
  // Parameters of the approximation x / 2 * (1 + tanh(alpha * (x + beta * x^3))). alpha is the square root of 2 / pi.
  parser->alpha = 0.7978845834732056f;
  parser->beta = 0.044714998453855515f;
  const std::string mode = parser.read_constant<std::string>("mode");
  if (mode == "TANH_APPROXIMATION") parser->function = VELTActivationFunctionGELUApproxTanh;
  if (mode == "SIGMOID_APPROXIMATION") parser->function = VELTActivationFunctionGELUApproxSigmoid;
}

void read_activation_parameters(OperationParser<op::elementwise_activation>& parser) {
  switch (parser->function) {
    case VELTActivationFunctionSoftplus: parser->alpha = parser->beta = 1; return;
    case VELTActivationFunctionThresholdedReLU: return read_thresholded_relu(parser);
    case VELTActivationFunctionGELU: return read_gelu(parser);
    default: break;
  }
  const uint8_t parameter_count = find_activation_function(parser->function)->parameter_count;
  if (parameter_count > 1) parser->beta = parser.read_and_add_weight_scalar("beta");
  if (parameter_count > 0) parser->alpha = parser.read_and_add_weight_scalar("alpha");
}

}  // namespace

// Returns the functions that convert activation functions of the model to the compiler's operations. Each entry lists
// the names of operators, the class of the operation that is created, and the steps that initialize it. For example,
// store_input("input", "x") binds argument "x" of the operator to the input "input" of the operation. Most activations
// are elementwise, and have the same steps.
NamedReaders activation_readers() {
  NamedReaders readers;
  const OpReader elementwise_reader =
      make_reader<op::elementwise_activation>(store_input("input", "x"), read_activation_parameters, store_output());
  for (const activation_function& function : activation_functions) {
    const bool has_name = !function.graph_name.empty();
    const bool has_other_reader = function.code == VELTActivationFunctionTanh;  // in arithmetic_readers.cpp
    if (has_name && !has_other_reader) readers.push_back({std::string(function.graph_name), elementwise_reader});
  }
  add_readers(readers, {"prelu"},
              make_reader<op::channelwise_activation>(store_input("input", "x"), store_input("alpha", "alpha"),
                                                      store_output()));
  add_readers(readers, {"softplus_parametric"},
              make_reader<op::channelwise_activation>(store_input("input", "x"), store_input("beta", "beta"),
                                                      store_input("alpha", "alpha"), store_output()));
  add_readers(
      readers, {"softmax"},
      make_reader<op::softmax>(store_input("input", "x"), store_axis(&op::softmax::axis, "axis"), store_output()));
  return readers;
}

}  // namespace velt::graph_compiler
