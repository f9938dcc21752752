// Recurrent layers and attention during text generation, with a batch of 1 and few steps, softmax over vocabularies,
// and activations of language models.
#include "bench/uses/uses.h"

#include <cmath>

namespace velt::bench {

// Both constants reach the model as text through std::to_string, which writes six decimals
// ("0.010000" and "-0.020000"), and fill the vectors of recurrent_loop directly. A value with more
// decimals would be rounded in the text alone, and the two sides would then compute with different
// weights.
constexpr float input_weight = 0.01f, state_weight = -0.02f;

// Computes the hidden states of all steps of an LSTM or a GRU. All weights have the same value, like the constants of
// the models. The gates of an LSTM are in the order input, forget, output, candidate, and those of a GRU in the order
// reset, candidate, update.
static reference_loop recurrent_loop(size_t count, size_t units, size_t gates) {
  // The weights are filled once, when the loop is made, so their setup isn't part of the measured
  // time. The buffers for sums and states are allocated in each call.
  return [=, w = std::vector<float>(units * gates * units, input_weight),
          v = std::vector<float>(units * gates * units, state_weight)](float* y, inputs x) {
    const auto sigmoid = [](float a) { return 1 / (1 + std::exp(-a)); };
    // Inputs are sorted by name, so x[0] is the initial state h and x[1] the sequence x. The cell
    // state c starts as a copy of h because the LSTM model also gets h as initial_c.
    std::vector<float> a(gates * units), b(gates * units), h(x[0], x[0] + units), c = h;
    const auto multiply = [&](const float* row, const std::vector<float>& weights, std::vector<float>& sums) {
      std::fill(sums.begin(), sums.end(), 0.0f);
      // The weights of input number k for all gates are contiguous, so the inner loop runs along
      // memory instead of jumping between rows.
      for (size_t k = 0; k < units; ++k)
        for (size_t i = 0; i < gates * units; ++i) sums[i] += row[k] * weights[k * gates * units + i];
    };
    for (size_t t = 0; t < count; ++t, y += units) {
      multiply(x[1] + t * units, w, a);
      // Both products must be complete before the loop over the units, which overwrites h in
      // place. Otherwise later units would see the new state of earlier ones.
      multiply(h.data(), v, b);
      const auto gate_sum = [&](size_t gate, size_t i) { return a[gate * units + i] + b[gate * units + i]; };
      for (size_t i = 0; i < units; ++i)
        if (gates == 4) {
          // The cell state comes first, because the output in the next statement uses its new
          // value.
          c[i] = sigmoid(gate_sum(0, i)) * std::tanh(gate_sum(3, i)) + sigmoid(gate_sum(1, i)) * c[i];
          y[i] = h[i] = sigmoid(gate_sum(2, i)) * std::tanh(c[i]);
        } else {
          // The reset gate scales the finished product of state and weights, not the state before
          // the product. One multiplication per step is therefore enough for all three gates.
          const float candidate = std::tanh(a[units + i] + sigmoid(gate_sum(0, i)) * b[units + i]),
                      update_gate = sigmoid(gate_sum(2, i));
          // An update gate near 1 keeps the old state. With a gate of 0.25, a state of 0.8 and a
          // candidate of 0.4, the new state is 0.2 + 0.3 = 0.5.
          y[i] = h[i] = update_gate * h[i] + (1 - update_gate) * candidate;
        }
    }
  };
}

static use_case recurrent_layer(const char* cell, size_t count, size_t units) {
  const bool is_lstm = std::string(cell) == "lstm";
  const size_t gates = is_lstm ? 4 : 3;
  // The matrices of all gates are stacked in one, so an LSTM of 64 units has weights of the type
  // fp32[256, 64].
  const std::string n = std::to_string(units), matrix = "fp32[" + std::to_string(gates * units) + ", " + n + "]";
  return graph_case(std::string(cell) + " of " + n + " units, steps: " + std::to_string(count),
                    "x: fp32[" + std::to_string(count) + ", 1, " + n + "], h: fp32[1, " + n + "]",
                    std::string(is_lstm ? "y, last, c = " : "y, last = ") + cell + "(x: x, initial_h: h, weight_ih: " +
                        matrix + "{" + std::to_string(input_weight) + "}, weight_hh: " + matrix + "{" +
                        std::to_string(state_weight) + "}, output_sequence: true" + (is_lstm ? ", initial_c: h)" : ")"),
                    recurrent_loop(count, units, gates));
}

// Computes attention of one query of each head to all keys.
static reference_loop attention_loop(size_t heads, size_t keys, size_t width) {
  // The scores are kept between calls to avoid an allocation in each, hence `mutable`. One loop
  // object must not run on two threads at once.
  return [=, scores = std::vector<float>(keys)](float* y, inputs x) mutable {
    for (size_t head = 0; head < heads; ++head, y += width) {
      const float *const k = x[0] + head * keys * width, *const q = x[1] + head * width,
                  *const v = x[2] + head * keys * width;
      float max_score = -INFINITY, sum = 0;
      for (size_t j = 0; j < keys; ++j) {
        scores[j] = 0;
        for (size_t i = 0; i < width; ++i) scores[j] += q[i] * k[j * width + i];
        scores[j] /= std::sqrt(static_cast<float>(width));
        max_score = std::max(max_score, scores[j]);
      }
      // Subtracting the maximum makes the largest exponential 1, so none overflows and the sum is
      // at least 1. The assignment stores each exponential before it is added.
      for (float& score : scores) sum += score = std::exp(score - max_score);
      std::fill_n(y, width, 0.0f);
      for (size_t j = 0; j < keys; ++j)
        for (size_t i = 0; i < width; ++i) y[i] += scores[j] / sum * v[j * width + i];
    }
  };
}

template <size_t count, size_t classes> static reference_loop softmax_loop() {
  return [=](float* y, inputs x) {
    for (size_t i = 0; i < count * classes; i += classes) {
      const float* const row = x[0] + i;
      float max_value = row[0], sum = 0;
      for (size_t k = 1; k < classes; ++k) max_value = std::max(max_value, row[k]);
      // y holds the plain exponentials until the sum is complete, and a second pass divides them.
      // A row of 1 and 3 gives 0.135 and 1, then 0.119 and 0.881.
      for (size_t k = 0; k < classes; ++k) sum += y[i + k] = std::exp(row[k] - max_value);
      for (size_t k = 0; k < classes; ++k) y[i + k] /= sum;
    }
  };
}

// The softmax over a vocabulary, from which the next word is chosen.
template <size_t count, size_t classes> static use_case word_softmax() {
  const std::string n = std::to_string(count), class_text = std::to_string(classes);
  return graph_case("softmax over " + class_text + " words, rows: " + n, "x: fp32[" + n + ", " + class_text + "]",
                    "softmax(x: x, axis: -1)", softmax_loop<count, classes>());
}

// The softmax over neighbours uses axis 1, but the last dimension is 1, so the 16 values are
// contiguous and softmax_loop fits.
static const use_case_list sequences{
    recurrent_layer("lstm", 1, 64),
    recurrent_layer("lstm", 1, 256),
    recurrent_layer("lstm", 4, 256),
    recurrent_layer("lstm", 100, 64),
    recurrent_layer("gru", 1, 64),
    recurrent_layer("gru", 20, 128),
    word_softmax<64, 1000>(),
    word_softmax<1, 32000>(),
    word_softmax<64, 128000>(),
    graph_case("softmax over 16 neighbours, 100000 x 16 x 1", "x: fp32[100000, 16, 1]", "softmax(x: x, axis: 1)",
               softmax_loop<100000, 16>()),
    graph_case("one step of 262144 signals, 8 units", "x: fp32[1, 262144, 1], h: fp32[262144, 8]",
               "more, y = rnn(x: x, initial_h: h, weight_ih: fp32[8, 1]{0.5}, weight_hh: fp32[8, 8]{0.25})",
               [](float* y, inputs x) {
                 for (size_t i = 0; i < 262144; ++i) {
                   float sum = 0;
                   // All state weights are equal, so this sum is the same for all 8 units and is
                   // computed once per signal. x[0] is h and x[1] is x.
                   for (size_t k = 0; k < 8; ++k) sum += x[0][i * 8 + k] * 0.25f;
                   for (size_t k = 0; k < 8; ++k) y[i * 8 + k] = std::tanh(x[1][i] * 0.5f + sum);
                 }
               }),
    graph_case("gelu of 512 x 3072", "x: fp32[512, 3072]", "gelu(x: x)",
               elementwise_loop<512, 3072>([](inputs x, size_t i, size_t k) {
                 const float v = x[0][i * 3072 + k];
                 // The factor is 1 / sqrt(2): this is the exact gelu with the error function, not
                 // the approximation with tanh.
                 return 0.5f * v * (1 + std::erf(v * 0.70710677f));
               })),
    graph_case("silu of 512 x 11008", "x: fp32[512, 11008]", "silu(x: x)",
               elementwise_loop<512, 11008>([](inputs x, size_t i, size_t k) {
                 const float v = x[0][i * 11008 + k];
                 return v / (1 + std::exp(-v));
               })),
    graph_case("a query of 8 heads beside 1024 keys",
               "k: fp32[1, 8, 1024, 64], q: fp32[1, 8, 1, 64], v: fp32[1, 8, 1024, 64]",
               "scaled_dot_product_attention(query: q, key: k, value: v)", attention_loop(8, 1024, 64)),
};

}  // namespace velt::bench
