// Operators that draw random numbers.
#include "frontend/readers/readers.h"
#include "ops/random/random_op.h"

namespace velt::graph_compiler {
namespace {

using op::random;

void read_seed(Reading<random>& reading) {
  reading->seed = reading.constant<int32_t>("seed", 0);
  if (reading.context.weights_inline()) return;
  auto seed = TensorConstant::make_int32(anonymous_argument_name(reading.source, "seed"), std::span(&reading->seed, 1));
  reading->set_input("seed", reading.context.add_tensor(std::move(seed)));
}

// The parameters of a distribution, with their defaults.
template <class... Member> OpReader reads_distribution(std::pair<const char*, Member>... parameters) {
  return reads<random>([=](Reading<random>& reading) {
    if (!reading.value("shape")) reading.input("shape", "shape");
    const auto read = [&](const char* name, float random::* member) {
      reading.op->*member = reading.weight_scalar(name, reading.op->*member);
    };
    (read(parameters.first, parameters.second), ...);
    read_seed(reading);
    reading.output("output");
  });
}

void read_categorical(Reading<random>& reading) {
  reading.input("input", "x", 0, "Failed to parse shape argument");
  const std::string mode = reading.constant<std::string>("mode", "logits");
  if (mode != "logits" && mode != "probs") reading.fail("Unsupported mode '" + mode + "'");
  reading->logits = mode == "logits";
  reading->size = reading.constant<int32_t>("size", 1);
  read_seed(reading);
  reading.output("output");
}

}  // namespace

ReaderRows random_readers() {
  return {{"random_uniform", reads_distribution(std::pair("low", &random::low), std::pair("high", &random::high))},
          {"random_normal", reads_distribution(std::pair("mean", &random::mean), std::pair("stddev", &random::stddev))},
          {"random_bernoulli", reads_distribution(std::pair("prob", &random::prob))},
          {"random_categorical", reads<random>(read_categorical)}};
}

}  // namespace velt::graph_compiler
