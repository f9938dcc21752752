// Converts recurrent layers of a model to the compiler's operations.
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

// Reads a bias of a recurrent layer, and binds it to the input `name` of the new operation. If the bias has more than
// one dimension, adds an operation that reshapes it to a vector with one value per row of the weights.
void read_bias(OperationParser<recurrent>& parser, const char* name) {
  Tensor& bias = parser.read_input(name, name);
  if (bias.rank() == 1) return;
  Tensor* const flat_bias = add_intermediate_tensor(parser.context, bias, "flat(" + bias.name() + ")",
                                                    {parser->input("weight_ih")->shape[0]});
  // A reshape with dynamic sizes needs a target shape. -1 stands for the number of elements.
  Tensor* flat_shape = nullptr;  // remains null if all sizes are static
  if (bias.has_dynamic_shape() || flat_bias->has_dynamic_shape())
    flat_shape =
        parser.context.add_tensor(TensorConstant::make_int32("shape of(" + flat_bias->name() + ")", std::array{-1}));
  add_internal_op<op::reshape>(parser.context, *parser.op, "reshape", &bias, flat_bias, flat_shape);
  parser->set_input(name, flat_bias);
}

void read_inputs(OperationParser<recurrent>& parser) {
  parser.read_input("input", "x");
  parser.read_input("initial_h", "initial_h");
  if (parser->cell_type == cell::lstm) parser.read_input("initial_c", "initial_c");
  for (const char* name : {"weight_ih", "weight_hh"}) parser.read_input(name, name);
  for (const char* name : {"peephole", "weight_ih_back", "weight_hh_back", "peephole_back"})
    if (parser.qef_op.IsParameterSet(name)) parser.read_input(name, name);
  for (const char* name : {"bias", "input_bias", "bias_back"})
    if (parser.qef_op.IsParameterSet(name)) read_bias(parser, name);
}

// Reads in which direction a recurrent layer processes the sequence. Fails if the layer doesn't support it.
void read_direction(OperationParser<recurrent>& parser) {
  // The index of a name is the code of the direction. Only LSTMs can be bidirectional.
  static constexpr std::string_view direction_names[] = {"forward", "reverse", "bidirectional"};
  const bool is_lstm = parser->cell_type == cell::lstm;
  const auto supported_directions = std::span(direction_names).first(is_lstm ? 3 : 2);
  const std::string direction = parser.read_constant<std::string>("direction", "forward");
  const auto found = std::ranges::find(supported_directions, direction);
  if (found == supported_directions.end()) {
    if (is_lstm) fail_reading("no support for direction = " + direction);
    fail_reading("Direction " + direction + " not supported");
  }
  parser->direction = static_cast<int32_t>(found - supported_directions.begin());
}

// LSTMs support all activation functions of the library.
uint32_t find_lstm_activation(const char* parameter, const std::string& name) {
  const uint32_t function = op::elementwise_activation(name).function;
  if (function == 0) fail_reading("no support for " + std::string(parameter) + " type " + name);
  return function;
}

// Returns the code of the activation function with this name. Fails if the recurrent layer, a GRU or a simple RNN,
// doesn't support the function.
uint32_t find_gru_or_rnn_activation(cell cell_type, const std::string& name) {
  struct basic_activation { std::string_view name; uint32_t function; bool is_supported_by_gru; };
  static constexpr basic_activation activations[] = {{"relu", VELTActivationFunctionReLU, true},
                                                     {"sigmoid", VELTActivationFunctionSigmoid, true},
                                                     {"tanh", VELTActivationFunctionTanh, true},
                                                     {"scaled_tanh", VELTActivationFunctionScaledTanh, false},
                                                     {"sigmoid_hard", VELTActivationFunctionSigmoidHard, false},
                                                     {"linear", VELTActivationFunctionLinearWithBias, false}};
  for (const basic_activation& activation : activations) {
    const bool is_supported = activation.is_supported_by_gru || cell_type == cell::rnn;
    if (activation.name == name && is_supported) return activation.function;
  }
  fail_reading("Activation type " + name + " not supported");
}

// Returns the activation function that the model names, or `default_function` if it names none.
uint32_t read_activation(const OperationParser<recurrent>& parser, const char* parameter, uint32_t default_function) {
  if (!parser.find_constant_value(parameter)) return default_function;
  const std::string name = parser.read_constant<std::string>(parameter);
  if (parser->cell_type == cell::lstm) return find_lstm_activation(parameter, name);
  return find_gru_or_rnn_activation(parser->cell_type, name);
}

void read_clip(OperationParser<recurrent>& parser) {
  const QEF::IRValue* clip = parser.find_constant_value("clip");
  if (!clip) return;
  const QEF::IRDataType type = clip->AsTensor().GetDataType();
  if (type != QEF::IRDataType::Fp32 && type != QEF::IRDataType::Fp16) fail_reading("clip must be in {fp32, fp16}");
  parser->clip = scalar_to_float(*clip);
}

// Binds the bias of the recurrent product, which an attribute refers to by name. The reset gate is applied after this
// bias has been added.
void read_recurrent_bias(OperationParser<recurrent>& parser) {
  const QEF::IRValue* bias_name = parser.qef_op.TryGetAttribute("torch_bias");
  if (!bias_name) return;
  Tensor* const bias = parser.context.find_tensor(bias_name->GetScalar<std::string>());
  if (!bias) fail_reading("Failed to parse bias argument");
  parser->set_input("bias", bias);
  parser->reset_after = true;
}

// Reads a recurrent layer of the model, which is an LSTM, a GRU or a simple RNN. `parser` reads the operation of the
// model, and `parser->` accesses the new operation of the compiler. Arguments that a type of layer doesn't have aren't
// read.
void read_recurrent(OperationParser<recurrent>& parser) {
  const bool is_lstm = parser->cell_type == cell::lstm;
  const bool is_gru = parser->cell_type == cell::gru;
  read_inputs(parser);
  read_direction(parser);
  parser->output_sequence = parser.read_constant<bool>("output_sequence");
  if (is_gru && parser->find_input("bias")) parser->reset_after = parser.read_constant<bool>("reset_after");
  if (is_gru || is_lstm)
    parser->recurrent_activation = read_activation(parser, "recurrent_activation", parser->recurrent_activation);
  if (is_lstm) {
    parser->cell_activation = read_activation(parser, "cell_activation", parser->cell_activation);
    read_clip(parser);
  }
  parser->activation = read_activation(parser, "activation", parser->activation);
  parser.create_output("output", 0);
  parser.create_output("last_h", 1);
  if (is_lstm) parser.create_output("last_c", 2);
  if (is_gru) read_recurrent_bias(parser);
}

}  // namespace

NamedReaders recurrent_readers() {
  NamedReaders readers;
  add_readers(readers, {"rnn", "gru", "lstm"}, make_reader<recurrent>(read_recurrent));
  return readers;
}

}  // namespace velt::graph_compiler
