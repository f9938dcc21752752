// Converts random number generators of a model to the compiler's operations.
#include "frontend/readers/readers.h"
#include "ops/random/random_op.h"

namespace velt::graph_compiler {
namespace {

using op::random;

void read_seed(OperationParser<random>& parser) {
  parser->seed = parser.read_constant<int32_t>("seed");
  if (parser.context.weights_inline()) return;
  auto seed = TensorConstant::make_int32(anonymous_argument_name(parser.qef_op, "seed"), std::span(&parser->seed, 1));
  parser->set_input("seed", parser.context.add_tensor(std::move(seed)));
}

void read_distribution_parameter(OperationParser<random>& parser, const char* name, float random::*field) {
  float& value = parser.op->*field;
  value = parser.read_and_add_weight_scalar(name, value);
}

// Returns the function that reads a random distribution from a model. Each parameter is a pair of an argument's name
// and a field of the operation, which already holds the default value.
template <class... Member> OpReader make_distribution_reader(std::pair<const char*, Member>... parameters) {
  return make_reader<random>([=](OperationParser<random>& parser) {
    if (!parser.find_constant_value("shape")) parser.read_input("shape", "shape");
    (read_distribution_parameter(parser, parameters.first, parameters.second), ...);
    read_seed(parser);
    parser.create_output("output");
  });
}

void read_categorical(OperationParser<random>& parser) {
  parser.read_input("input", "x", {.message = "Failed to parse shape argument"});
  const std::string mode = parser.read_constant<std::string>("mode", "logits");
  if (mode != "logits" && mode != "probs") fail_reading("Unsupported mode '" + mode + "'");
  parser->logits = mode == "logits";
  parser->size = parser.read_constant<int32_t>("size", 1);
  read_seed(parser);
  parser.create_output("output");
}

}  // namespace

NamedReaders random_readers() {
  return {
      {"random_uniform", make_distribution_reader(std::pair("low", &random::low), std::pair("high", &random::high))},
      {"random_normal",
       make_distribution_reader(std::pair("mean", &random::mean), std::pair("stddev", &random::stddev))},
      {"random_bernoulli", make_distribution_reader(std::pair("prob", &random::prob))},
      {"random_categorical", make_reader<random>(read_categorical)}};
}

}  // namespace velt::graph_compiler
