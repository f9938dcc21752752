#include "frontend/readers/readers.h"
#include "kernels/activation/activation.h"
#include "ops/activation/activation_op.h"

#include <cmath>

namespace velt::graph_compiler {
namespace {

// Returns the next lower fp16 value. Returns -infinity for -infinity. Used for thresholded ReLUs: models compare with
// >=, but the kernel compares with >, so the threshold is lowered by one step.
float next_lower_fp16(half x) {
  const uint16_t bits = x.bits;
  if ((bits & 0x7fff) == 0) return to_float(half{0x8001});
  if (bits == 0xfc00) return -INFINITY;
  return to_float(half{static_cast<uint16_t>(bits & 0x8000 ? bits + 1 : bits - 1)});
}

void read_thresholded_relu(OperationParser<op::elementwise_activation>& parser) {
  const VELTDataType type = parser->input("input")->data_type;
  if (type == VELTDataTypeFloat16) parser->alpha = next_lower_fp16(parser.read_constant<half>("alpha", {}));
  else if (type == VELTDataTypeFloat32)
    parser->alpha = std::nextafter(parser.read_constant<float>("alpha", 0), -INFINITY);
  else parser.fail("encountered unsupported alpha type", MessageLevel::unsupported);
  parser.add_scalar_weight_input("alpha", parser->alpha);
}

void read_gelu(OperationParser<op::elementwise_activation>& parser) {
  parser->alpha = 0.7978845834732056f;
  parser->beta = 0.044714998453855515f;
  const std::string mode = parser.read_constant<std::string>("mode", "");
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
  if (parameter_count > 1) parser->beta = parser.read_and_add_weight_scalar("beta", 0);
  if (parameter_count > 0) parser->alpha = parser.read_and_add_weight_scalar("alpha", 0);
}

}  // namespace

NamedReaders activation_readers() {
  NamedReaders readers;
  const OpReader elementwise_reader =
      make_reader<op::elementwise_activation>(store_input("input", "x"), read_activation_parameters, store_output());
  for (const activation_function& function : activation_functions)
    // `tanh` is in arithmetic_readers.cpp
    if (!function.graph_name.empty() && function.code != VELTActivationFunctionTanh)
      readers.push_back({std::string(function.graph_name), elementwise_reader});
  add_readers(readers, {"prelu"},
              make_reader<op::channelwise_activation>(store_input("input", "x"), store_input("alpha", "alpha"),
                                                      store_output()));
  add_readers(readers, {"softplus_parametric"},
              make_reader<op::channelwise_activation>(store_input("input", "x"), store_input("beta", "beta"),
                                                      store_input("alpha", "alpha"), store_output()));
  add_readers(
      readers, {"softmax"},
      make_reader<op::softmax>(store_input("input", "x"), store_axis(&op::softmax::axis, "axis", 0), store_output()));
  return readers;
}

}  // namespace velt::graph_compiler
