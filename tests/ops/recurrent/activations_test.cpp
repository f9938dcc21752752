// Every activation function of recurrent layers, for every gate that accepts it, compared with the layer's formulas.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>

namespace velt::test {
namespace {

// The model texts in the test below repeat these sizes as the literals fp32[4, 3, 2] and fp32[3,
// 2], so a change here needs the same change there.
constexpr size_t steps = 4, batch = 3, inputs = 2, units = 2;

double sigmoid(double x) { return 1 / (1 + std::exp(-x)); }

// Functions with parameters get alpha = 1 and beta = 0, or beta = 1 where beta is a factor.
const struct activation {
  const char* name;
  double (*function)(double);
  // An entry that gives no cells, such as gelu, is tested with lstm alone.
  std::vector<std::string> cells = {"lstm"};
} activations[] = {
    {"relu", [](double x) { return std::max(x, 0.0); }, {"rnn", "gru", "lstm"}},
    {"sigmoid", sigmoid, {"rnn", "gru", "lstm"}},
    {"tanh", [](double x) { return std::tanh(x); }, {"rnn", "gru", "lstm"}},
    {"scaled_tanh", [](double x) { return std::tanh(x); }, {"rnn", "lstm"}},
    {"sigmoid_hard", [](double x) { return std::clamp(x, 0.0, 1.0); }, {"rnn", "lstm"}},
    {"linear", [](double x) { return x; }, {"rnn"}},
    {"linear_activation", [](double x) { return x; }},
    {"leaky_relu", [](double x) { return x; }},
    {"gelu", [](double x) { return x / 2 * (1 + std::erf(x / std::sqrt(2))); }},
    {"gelu_approx_tanh",
     [](double x) { return x / 2 * (1 + std::tanh(std::sqrt(2 / M_PI) * (x + 0.044715 * x * x * x))); }},
    {"gelu_approx_sigmoid", [](double x) { return x * sigmoid(1.702 * x); }},
    {"softplus", [](double x) { return std::log1p(std::exp(x)); }},
    {"softsign", [](double x) { return x / (1 + std::fabs(x)); }},
    {"elu", [](double x) { return x < 0 ? std::expm1(x) : x; }},
    {"clamped_relu", [](double x) { return std::min(x, 0.0); }},
    {"thresholded_relu", [](double x) { return x > 1 ? x : 0; }},
    {"hard_swish", [](double x) { return x * std::clamp(x + 3, 0.0, 6.0) / 6; }},
    {"silu", [](double x) { return x * sigmoid(x); }},
    {"relu6", [](double x) { return std::clamp(x, 0.0, 6.0); }},
    {"erf", [](double x) { return std::erf(x); }},
};

// Both weight functions give multiples of 0.25 between -0.75 and 1, which six decimals and fp32
// hold exactly, so the model and expected_states compute with the same weights. Row 1 starts with
// 5 / 4 - 0.5 = 0.75, then 0.5.
double input_weight(size_t row, size_t i) { return double(row * 5 % 7) / 4 - 0.5 - 0.25 * double(i); }
double recurrent_weight(size_t row, size_t i) { return double(row * 3 % 5) / 4 - 0.25 - 0.5 * double(i); }
// Rows follow one another, with units rows for each gate, which is the order that gate_sum indexes
// with gate * units + u. One gate and two columns of input_weight give fp32[2, 2]{-0.500000,
// -0.750000, 0.750000, 0.500000}.
std::string weights(size_t gates, size_t columns, double (*weight_at)(size_t, size_t)) {
  std::string text = "fp32[" + std::to_string(gates * units) + ", " + std::to_string(columns) + "]{";
  for (size_t i = 0; i < gates * units * columns; ++i)
    text += (i ? ", " : "") + std::to_string(weight_at(i / columns, i % columns));
  return text + "}";
}

// Returns the hidden states after each step as [steps, batch, units]. All initial states are 0.5.
std::vector<double> expected_states(const std::string& cell, double (*f)(double), const std::vector<float>& x) {
  std::vector<double> all_states, h(batch * units, 0.5), c = h;
  for (size_t t = 0; t < steps; ++t) {
    // A unit reads the states of all units in its batch entry, so the old ones are kept while h is
    // overwritten.
    const std::vector<double> previous_h = h;
    for (size_t i = 0; i < batch * units; ++i) {
      const size_t b = i / units, u = i % units;
      // reset scales only the recurrent part. It is one factor for the whole sum, so the reset
      // gate of a GRU acts after the product of weights and states, not on each state before it.
      const auto gate_sum = [&](size_t gate, double reset) {
        double result = 0;
        for (size_t k = 0; k < inputs; ++k)
          result += input_weight(gate * units + u, k) * double(x[(t * batch + b) * inputs + k]);
        for (size_t k = 0; k < units; ++k)
          result += reset * recurrent_weight(gate * units + u, k) * previous_h[b * units + k];
        return result;
      };
      if (cell == "rnn") {
        h[i] = f(gate_sum(0, 1));
      } else if (cell == "gru") {
        const double update = f(gate_sum(2, 1));
        // Gate 0 is the reset gate, gate 1 the candidate and gate 2 the update gate, which is the
        // share of the old state that stays: an update of 1 leaves h unchanged.
        h[i] = update * previous_h[i] + (1 - update) * f(gate_sum(1, f(gate_sum(0, 1))));
      } else {
        // Gates 0 to 3 are input, forget, output and candidate. c can be overwritten in place
        // because a unit reads only its own cell state, and the next line needs the new one.
        c[i] = f(gate_sum(0, 1)) * f(gate_sum(3, 1)) + f(gate_sum(1, 1)) * c[i];
        h[i] = f(gate_sum(2, 1)) * f(c[i]);
      }
    }
    all_states.insert(all_states.end(), h.begin(), h.end());
  }
  return all_states;
}

TEST(RecurrentActivations, FollowTheFormulas) {
  fp32_tensor x{{steps, batch, inputs}, {}}, state{{batch, units}, std::vector<float>(batch * units, 0.5f)};
  for (size_t i = 0; i < steps * batch * inputs; ++i) x.values.push_back(std::cos(static_cast<float>(i * i)));
  for (const activation& activation_case : activations)
    for (const std::string& cell : activation_case.cells)
      for (const char* sizes : {"x: fp32[4, 3, 2], s: fp32[3, 2]", "x: fp32[?, ?, 2], s: fp32[?, 2]"}) {
        SCOPED_TRACE(cell + " " + activation_case.name + " " + sizes);
        const size_t gates = cell == "rnn" ? 1 : cell == "gru" ? 3 : 4;
        // The prefixes recurrent_ and cell_ turn this text into the other two parameters. All get
        // the same function because expected_states has a single f.
        const std::string name = std::string("activation: \"") + activation_case.name + "\"";
        text_model model(
            "function main(" + std::string(sizes) + ") opset tza18 { y, h" + (gates == 4 ? ", c" : "") + " = " + cell +
            "(x: x, initial_h: s, output_sequence: true, weight_ih: " + weights(gates, inputs, input_weight) +
            ", weight_hh: " + weights(gates, units, recurrent_weight) + ", " + name +
            (gates > 1 ? ", recurrent_" + name : "") + (gates == 4 ? ", initial_c: s, cell_" + name : "") +
            ") return y }");
        ASSERT_TRUE(model.ready()) << model.error;
        const text_model::arguments results = model.run({{"x", x}, {"s", state}});
        ASSERT_TRUE(results.contains("y")) << model.error;
        const std::vector<double> expected = expected_states(cell, activation_case.function, x.values);
        // The tolerance grows with the value, as functions without an upper bound, such as relu,
        // can give large states: it is 1e-5 near 0 and 1.01e-3 for 100.
        for (size_t i = 0; i < expected.size(); ++i)
          ASSERT_NEAR(results.at("y").values[i], expected[i], 1e-5 * (1 + std::fabs(expected[i]))) << i;
      }
}

}  // namespace
}  // namespace velt::test
