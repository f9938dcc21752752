// Recurrent layers and attention as decoders have them: a batch of 1, a step or some.
#include "bench/uses/uses.h"

#include <cmath>

namespace velt::bench {

constexpr float from_input = 0.01f, from_state = -0.02f;

// The states of all steps. Weights are equal numbers, as the models have them, with a row for each input. The gates of
// an LSTM are input, forget, output and candidate; those of a GRU reset, candidate and update.
static loop steps(size_t count, size_t units, size_t gates) {
  return [=, w = std::vector<float>(units * gates * units, from_input),
          v = std::vector<float>(units * gates * units, from_state)](float* y, inputs x) {
    const auto sigmoid = [](float a) { return 1 / (1 + std::exp(-a)); };
    std::vector<float> a(gates * units), b(gates * units), h(x[0], x[0] + units), c = h;
    const auto multiply = [&](const float* row, const std::vector<float>& weights, std::vector<float>& sums) {
      std::fill(sums.begin(), sums.end(), 0.0f);
      for (size_t k = 0; k < units; ++k)
        for (size_t i = 0; i < gates * units; ++i) sums[i] += row[k] * weights[k * gates * units + i];
    };
    for (size_t t = 0; t < count; ++t, y += units) {
      multiply(x[1] + t * units, w, a);
      multiply(h.data(), v, b);
      const auto sum = [&](size_t gate, size_t i) { return a[gate * units + i] + b[gate * units + i]; };
      for (size_t i = 0; i < units; ++i)
        if (gates == 4) {
          c[i] = sigmoid(sum(0, i)) * std::tanh(sum(3, i)) + sigmoid(sum(1, i)) * c[i];
          y[i] = h[i] = sigmoid(sum(2, i)) * std::tanh(c[i]);
        } else {
          const float fresh = std::tanh(a[units + i] + sigmoid(sum(0, i)) * b[units + i]), kept = sigmoid(sum(2, i));
          y[i] = h[i] = kept * h[i] + (1 - kept) * fresh;
        }
    }
  };
}

static use layer_of(const char* cell, size_t count, size_t units) {
  const bool is_lstm = std::string(cell) == "lstm";
  const size_t gates = is_lstm ? 4 : 3;
  const std::string n = std::to_string(units), matrix = "fp32[" + std::to_string(gates * units) + ", " + n + "]";
  return graph(std::string(cell) + " of " + n + " units, steps: " + std::to_string(count),
               "x: fp32[" + std::to_string(count) + ", 1, " + n + "], h: fp32[1, " + n + "]",
               std::string(is_lstm ? "y, last, c = " : "y, last = ") + cell + "(x: x, initial_h: h, weight_ih: " +
                   matrix + "{" + std::to_string(from_input) + "}, weight_hh: " + matrix + "{" +
                   std::to_string(from_state) + "}, output_sequence: true" + (is_lstm ? ", initial_c: h)" : ")"),
               steps(count, units, gates));
}

// One query of each head beside all that came before.
static loop attention(size_t heads, size_t keys, size_t width) {
  return [=, scores = std::vector<float>(keys)](float* y, inputs x) mutable {
    for (size_t head = 0; head < heads; ++head, y += width) {
      const float *const k = x[0] + head * keys * width, *const q = x[1] + head * width,
                  *const v = x[2] + head * keys * width;
      float most = -INFINITY, sum = 0;
      for (size_t j = 0; j < keys; ++j) {
        scores[j] = 0;
        for (size_t i = 0; i < width; ++i) scores[j] += q[i] * k[j * width + i];
        scores[j] /= std::sqrt(static_cast<float>(width));
        most = std::max(most, scores[j]);
      }
      for (float& score : scores) sum += score = std::exp(score - most);
      std::fill_n(y, width, 0.0f);
      for (size_t j = 0; j < keys; ++j)
        for (size_t i = 0; i < width; ++i) y[i] += scores[j] / sum * v[j * width + i];
    }
  };
}

template <size_t count, size_t classes> static loop softmax() {
  return [=](float* y, inputs x) {
    for (size_t i = 0; i < count * classes; i += classes) {
      const float* const row = x[0] + i;
      float most = row[0], sum = 0;
      for (size_t k = 1; k < classes; ++k) most = std::max(most, row[k]);
      for (size_t k = 0; k < classes; ++k) sum += y[i + k] = std::exp(row[k] - most);
      for (size_t k = 0; k < classes; ++k) y[i + k] /= sum;
    }
  };
}

// Which word comes next.
template <size_t count, size_t classes> static use words() {
  const std::string n = std::to_string(count), all = std::to_string(classes);
  return graph("softmax over " + all + " words, rows: " + n, "x: fp32[" + n + ", " + all + "]",
               "softmax(x: x, axis: -1)", softmax<count, classes>());
}

static const uses sequences{
    layer_of("lstm", 1, 64),
    layer_of("lstm", 1, 256),
    layer_of("lstm", 4, 256),
    layer_of("lstm", 100, 64),
    layer_of("gru", 1, 64),
    layer_of("gru", 20, 128),
    words<64, 1000>(),
    words<1, 32000>(),
    words<64, 128000>(),
    graph("softmax over 16 neighbours, 100000 x 16 x 1", "x: fp32[100000, 16, 1]", "softmax(x: x, axis: 1)",
          softmax<100000, 16>()),
    graph("one step of 262144 signals, 8 units", "x: fp32[1, 262144, 1], h: fp32[262144, 8]",
          "more, y = rnn(x: x, initial_h: h, weight_ih: fp32[8, 1]{0.5}, weight_hh: fp32[8, 8]{0.25})",
          [](float* y, inputs x) {
            for (size_t i = 0; i < 262144; ++i) {
              float sum = 0;
              for (size_t k = 0; k < 8; ++k) sum += x[0][i * 8 + k] * 0.25f;
              for (size_t k = 0; k < 8; ++k) y[i * 8 + k] = std::tanh(x[1][i] * 0.5f + sum);
            }
          }),
    graph("gelu of 512 x 3072", "x: fp32[512, 3072]", "gelu(x: x)",
          rows<512, 3072>([](inputs x, size_t i, size_t k) {
            const float v = x[0][i * 3072 + k];
            return 0.5f * v * (1 + std::erf(v * 0.70710677f));
          })),
    graph("silu of 512 x 11008", "x: fp32[512, 11008]", "silu(x: x)",
          rows<512, 11008>([](inputs x, size_t i, size_t k) {
            const float v = x[0][i * 11008 + k];
            return v / (1 + std::exp(-v));
          })),
    graph("a query of 8 heads beside 1024 keys",
          "k: fp32[1, 8, 1024, 64], q: fp32[1, 8, 1, 64], v: fp32[1, 8, 1024, 64]",
          "scaled_dot_product_attention(query: q, key: k, value: v)", attention(8, 1024, 64)),
};

}  // namespace velt::bench
