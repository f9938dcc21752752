#include "frontend/readers/readers.h"
#include "kernels/activation/activation.h"
#include "ops/activation/activation_op.h"

#include <cmath>

namespace velt::graph_compiler {
namespace {

// The next lower value: the function compares with "greater", models mean "greater or equal". Below -infinity there is
// none.
float below(half x) {
  const uint16_t bits = x.bits;
  if ((bits & 0x7fff) == 0) return to_float(half{0x8001});
  if (bits == 0xfc00) return -INFINITY;
  return to_float(half{static_cast<uint16_t>(bits & 0x8000 ? bits + 1 : bits - 1)});
}

void read_threshold(Reading<op::elementwise_activation>& reading) {
  const VELTDataType type = reading->input("input")->data_type;
  if (type == VELTDataTypeFloat16) reading->alpha = below(reading.constant<half>("alpha", {}));
  else if (type == VELTDataTypeFloat32) reading->alpha = std::nextafter(reading.constant<float>("alpha", 0), -INFINITY);
  else reading.fail("encountered unsupported alpha type", MessageLevel::unsupported);
  reading.bind_weight_scalar("alpha", reading->alpha);
}

void read_gelu(Reading<op::elementwise_activation>& reading) {
  reading->alpha = 0.7978845834732056f;
  reading->beta = 0.044714998453855515f;
  const std::string mode = reading.constant<std::string>("mode", "");
  if (mode == "TANH_APPROXIMATION") reading->function = VELTActivationFunctionGELUApproxTanh;
  if (mode == "SIGMOID_APPROXIMATION") reading->function = VELTActivationFunctionGELUApproxSigmoid;
}

void read_parameters(Reading<op::elementwise_activation>& reading) {
  switch (reading->function) {
    case VELTActivationFunctionSoftplus: reading->alpha = reading->beta = 1; return;
    case VELTActivationFunctionThresholdedReLU: return read_threshold(reading);
    case VELTActivationFunctionGELU: return read_gelu(reading);
    default: break;
  }
  const uint8_t parameters = find_activation_function(reading->function)->parameters;
  if (parameters > 1) reading->beta = reading.weight_scalar("beta", 0);
  if (parameters > 0) reading->alpha = reading.weight_scalar("alpha", 0);
}

}  // namespace

ReaderRows activation_readers() {
  ReaderRows rows;
  const OpReader elementwise = reads<op::elementwise_activation>(in("input", "x"), read_parameters, out());
  for (const activation_function& row : activation_functions)
    if (!row.graph_name.empty() && row.code != VELTActivationFunctionTanh)       // which arithmetic reads
      rows.push_back({std::string(row.graph_name), elementwise});
  add_rows(rows, {"prelu"}, reads<op::channelwise_activation>(in("input", "x"), in("alpha", "alpha"), out()));
  add_rows(rows, {"softplus_parametric"},
           reads<op::channelwise_activation>(in("input", "x"), in("beta", "beta"), in("alpha", "alpha"), out()));
  add_rows(rows, {"softmax"}, reads<op::softmax>(in("input", "x"), axis(&op::softmax::axis, "axis", 0), out()));
  return rows;
}

}  // namespace velt::graph_compiler
