// Every activation that a recurrent layer takes, in all its places, beside the layer's formulas.
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>

namespace velt::test {
namespace {

constexpr size_t steps = 4, batch = 3, inputs = 2, units = 2;

double sigmoid(double x) { return 1 / (1 + std::exp(-x)); }

// Functions with parameters have alpha = 1 and beta = 0, or 1 where beta is a factor.
const struct activation {
  const char* name;
  double (*of)(double);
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

double from_input(size_t row, size_t i) { return double(row * 5 % 7) / 4 - 0.5 - 0.25 * double(i); }
double from_state(size_t row, size_t i) { return double(row * 3 % 5) / 4 - 0.25 - 0.5 * double(i); }
std::string weights(size_t gates, size_t columns, double (*weight)(size_t, size_t)) {
  std::string text = "fp32[" + std::to_string(gates * units) + ", " + std::to_string(columns) + "]{";
  for (size_t i = 0; i < gates * units * columns; ++i)
    text += (i ? ", " : "") + std::to_string(weight(i / columns, i % columns));
  return text + "}";
}

// The states after each step [steps, batch, units], beginning with halves.
std::vector<double> expected_states(const std::string& cell, double (*f)(double), const std::vector<float>& x) {
  std::vector<double> all, h(batch * units, 0.5), c = h;
  for (size_t t = 0; t < steps; ++t) {
    const std::vector<double> last = h;
    for (size_t i = 0; i < batch * units; ++i) {
      const size_t b = i / units, u = i % units;
      const auto sum = [&](size_t gate, double reset) {
        double result = 0;
        for (size_t k = 0; k < inputs; ++k)
          result += from_input(gate * units + u, k) * double(x[(t * batch + b) * inputs + k]);
        for (size_t k = 0; k < units; ++k) result += reset * from_state(gate * units + u, k) * last[b * units + k];
        return result;
      };
      if (cell == "rnn") {
        h[i] = f(sum(0, 1));
      } else if (cell == "gru") {
        const double update = f(sum(2, 1));
        h[i] = update * last[i] + (1 - update) * f(sum(1, f(sum(0, 1))));
      } else {
        c[i] = f(sum(0, 1)) * f(sum(3, 1)) + f(sum(1, 1)) * c[i];
        h[i] = f(sum(2, 1)) * f(c[i]);
      }
    }
    all.insert(all.end(), h.begin(), h.end());
  }
  return all;
}

TEST(RecurrentActivations, FollowTheFormulas) {
  fp32_tensor x{{steps, batch, inputs}, {}}, state{{batch, units}, std::vector<float>(batch * units, 0.5f)};
  for (size_t i = 0; i < steps * batch * inputs; ++i) x.values.push_back(std::cos(static_cast<float>(i * i)));
  for (const activation& each : activations)
    for (const std::string& cell : each.cells)
      for (const char* sizes : {"x: fp32[4, 3, 2], s: fp32[3, 2]", "x: fp32[?, ?, 2], s: fp32[?, 2]"}) {
        SCOPED_TRACE(cell + " " + each.name + " " + sizes);
        const size_t gates = cell == "rnn" ? 1 : cell == "gru" ? 3 : 4;
        const std::string name = std::string("activation: \"") + each.name + "\"";
        text_model model("function main(" + std::string(sizes) + ") opset tza18 { y, h" + (gates == 4 ? ", c" : "") +
                         " = " + cell + "(x: x, initial_h: s, output_sequence: true, weight_ih: " +
                         weights(gates, inputs, from_input) + ", weight_hh: " + weights(gates, units, from_state) +
                         ", " + name + (gates > 1 ? ", recurrent_" + name : "") +
                         (gates == 4 ? ", initial_c: s, cell_" + name : "") + ") return y }");
        ASSERT_TRUE(model.ready()) << model.error;
        const text_model::arguments found = model.run({{"x", x}, {"s", state}});
        ASSERT_TRUE(found.contains("y")) << model.error;
        const std::vector<double> expected = expected_states(cell, each.of, x.values);
        for (size_t i = 0; i < expected.size(); ++i)
          ASSERT_NEAR(found.at("y").values[i], expected[i], 1e-5 * (1 + std::fabs(expected[i]))) << i;
      }
}

}  // namespace
}  // namespace velt::test
