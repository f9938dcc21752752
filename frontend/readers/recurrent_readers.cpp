// Recurrent layers.
#include "frontend/readers/readers.h"
#include "ops/activation/activation_op.h"
#include "ops/data_movement/reshape_op.h"
#include "ops/recurrent/recurrent_op.h"

#include <algorithm>
#include <array>

namespace velt::graph_compiler {
namespace {

using op::recurrent;
using cell = recurrent::cell;

// A bias may have any shape. The layer gets a vector, with a value for each row of weights.
void read_bias(Reading<recurrent>& reading, const char* name) {
  Tensor& given = reading.input(name, name);
  if (given.rank() == 1) return;
  Tensor* const flat = add_like(reading.context, given, "flat(" + given.name() + ")",
                                {reading->input("weight_ih")->shape[0]});
  Tensor* sizes = nullptr;
  if (given.has_dynamic_shape() || flat->has_dynamic_shape())
    sizes = reading.context.add_tensor(TensorConstant::make_int32("shape of(" + flat->name() + ")", std::array{-1}));
  add_between<op::reshape>(reading.context, *reading.op, "reshape", &given, flat, sizes);
  reading->set_input(name, flat);
}

void read_inputs(Reading<recurrent>& reading) {
  reading.input("input", "x");
  reading.input("initial_h", "initial_h");
  if (reading->of == cell::lstm) reading.input("initial_c", "initial_c");
  for (const char* name : {"weight_ih", "weight_hh"}) reading.input(name, name);
  for (const char* name : {"peephole", "weight_ih_back", "weight_hh_back", "peephole_back"})
    if (reading.source.IsParameterSet(name)) reading.input(name, name);
  for (const char* name : {"bias", "input_bias", "bias_back"})
    if (reading.source.IsParameterSet(name)) read_bias(reading, name);
}

void read_direction(Reading<recurrent>& reading) {
  static constexpr std::string_view names[] = {"forward", "reverse", "bidirectional"};
  const std::string given = reading.constant<std::string>("direction", "forward");
  const auto known = std::span(names).first(reading->of == cell::lstm ? 3 : 2);
  const auto found = std::ranges::find(known, given);
  if (found == known.end())
    reading.fail(reading->of == cell::lstm ? "no support for direction = " + given
                                           : "Direction " + given + " not supported");
  reading->direction = static_cast<int32_t>(found - known.begin());
}

// LSTMs take any activation of a graph, the others those that they have always had.
void read_activation(Reading<recurrent>& reading, const char* parameter, uint32_t& function) {
  static constexpr struct { std::string_view name; uint32_t function; bool in_gru; } few[] = {
      {"relu", VELTActivationFunctionReLU, true},           {"sigmoid", VELTActivationFunctionSigmoid, true},
      {"tanh", VELTActivationFunctionTanh, true},           {"scaled_tanh", VELTActivationFunctionScaledTanh, false},
      {"sigmoid_hard", VELTActivationFunctionSigmoidHard, false},
      {"linear", VELTActivationFunctionLinearWithBias, false}};
  if (!reading.value(parameter)) return;
  const std::string name = reading.constant<std::string>(parameter, "");
  if (reading->of == cell::lstm) {
    function = op::elementwise_activation(name).function;
    if (function == 0) reading.fail("no support for " + std::string(parameter) + " type " + name);
    return;
  }
  for (const auto& row : few)
    if (row.name == name && (row.in_gru || reading->of == cell::rnn)) {
      function = row.function;
      return;
    }
  reading.fail("Activation type " + name + " not supported");
}

void read_clip(Reading<recurrent>& reading) {
  const QEF::IRValue* given = reading.value("clip");
  if (!given) return;
  const QEF::IRDataType type = given->AsTensor().GetDataType();
  if (type != QEF::IRDataType::Fp32 && type != QEF::IRDataType::Fp16) reading.fail("clip must be in {fp32, fp16}");
  reading->clip = scalar_to_float(*given);
}

// A bias in the manner of other programs, given by name: it belongs to the states.
void read_named_bias(Reading<recurrent>& reading) {
  const QEF::IRValue* name = reading.source.TryGetAttribute("torch_bias");
  if (!name) return;
  Tensor* const bias = reading.context.find_tensor(name->GetScalar<std::string>());
  if (!bias) reading.fail("Failed to parse bias argument");
  reading->set_input("bias", bias);
  reading->reset_after = true;
}

void read_recurrent(Reading<recurrent>& reading) {
  read_inputs(reading);
  read_direction(reading);
  reading->output_sequence = reading.constant<bool>("output_sequence", false);
  if (reading->of == cell::gru && reading->find_input("bias"))
    reading->reset_after = reading.constant<bool>("reset_after", false);
  if (reading->of != cell::rnn) read_activation(reading, "recurrent_activation", reading->recurrent_activation);
  if (reading->of == cell::lstm) {
    read_activation(reading, "cell_activation", reading->cell_activation);
    read_clip(reading);
  }
  read_activation(reading, "activation", reading->activation);
  reading.output("output", 0);
  reading.output("last_h", 1);
  if (reading->of == cell::lstm) reading.output("last_c", 2);
  if (reading->of == cell::gru) read_named_bias(reading);
}

}  // namespace

ReaderRows recurrent_readers() {
  ReaderRows rows;
  add_rows(rows, {"rnn", "gru", "lstm"}, reads<recurrent>(read_recurrent));
  return rows;
}

}  // namespace velt::graph_compiler
