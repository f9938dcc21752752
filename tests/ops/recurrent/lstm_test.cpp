/*
 * Checks the library's LSTM against a plain double-precision model of its equations. Net draws
 * random operands into one vector and describes them to the library. The main test runs the
 * forward pass, reads the dropout factors back from the training cache and compares the results
 * with compute(). The same model then gives a loss whose finite differences the backward pass must
 * match, so the forward call has to fill the cache before find_mask() or the backward call reads
 * it. Further tests change layouts and data types, let results overwrite inputs, and expect an
 * error message for parameters that don't fit.
 */
#include "foundation/element.h"
#include "tests/support/messages.h"

#include <velt/recurrent.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

namespace velt::test {
namespace {

// The shape of one network. An empty step_sizes means that all steps run the full batch; otherwise
// it needs one entry per step, and none may be larger than the one before it.
struct Sizes {
  size_t inputs, units, batch, steps, layers, directions;
  std::vector<uint32_t> step_sizes = {};
  bool peepholes = true;
  float dropout = 0;
  size_t batch_size_at(size_t t) const { return step_sizes.empty() ? batch : step_sizes[t]; }
};

// Stores all operands of a layer in one vector, so that a single loop checks all derivatives.
struct Net {
  Sizes s;
  std::vector<float> values;
  // These are offsets instead of pointers, so the same numbers also address a vector of gradients
  // or a copy of the values. The arrays are indexed by gate: 0 input, 1 forget, 2 candidate, 3
  // output, as in describe() and compute().
  size_t x, h, c, input_weights[4], upper_weights[4], recurrent_weights[4], peephole_weights[4], bias[4];

  explicit Net(Sizes sizes) : s(std::move(sizes)) {
    size_t end = 0;
    // Returns the current end and moves it by n. With 3 inputs, a batch of 2 and 4 steps, x starts
    // at 0 and h at 24.
    const auto allocate = [&](size_t n) { return std::exchange(end, end + n); };
    const size_t d = s.directions, u = s.units;
    x = allocate(s.inputs * s.batch * s.steps);
    h = allocate(u * s.batch * d * s.layers), c = allocate(u * s.batch * d * s.layers);
    for (size_t g = 0; g < 4; ++g) {
      // An upper layer reads the u outputs of the same direction below it, not those of both
      // directions, hence u * u. The block is empty for a single layer. It must directly follow
      // input_weights, because LstmLayouts passes both as one run of weights.
      input_weights[g] = allocate(s.inputs * u * d), upper_weights[g] = allocate(u * u * d * (s.layers - 1));
      recurrent_weights[g] = allocate(u * u * d * s.layers),
      peephole_weights[g] = allocate(s.peepholes ? u * u * d * s.layers : 0);
      bias[g] = allocate(u * d * s.layers);
    }
    // The fixed seed repeats the same operands in every run, so the element number in a failure
    // message can be traced again.
    std::mt19937 random(1);
    for (size_t i = 0; i < end; ++i) values.push_back(std::uniform_real_distribution<float>(-0.6f, 0.6f)(random));
  }

  // Returns the layer's parameters with their tensors in `memory`, without results.
  lstm_layer_parameters describe(std::vector<float>& memory) const {
    // Fields that aren't set here stay zero, so the result tensors have no data until
    // set_result_data(). The descriptors point into `memory` and step_sizes, which must neither
    // move nor go away while the parameters are in use.
    lstm_layer_parameters p{};
    p.input_size = s.inputs, p.hidden_size = s.units, p.batch_size = s.batch, p.num_layers = s.layers;
    p.seq_len = s.steps, p.dropout = s.dropout;
    p.lstm_flags = VELTLSTMFlagDefaultActivations | (s.directions == 2 ? VELTLSTMFlagBidirectional : 0);
    if (!s.step_sizes.empty()) p.batch_sizes_desc.data = const_cast<uint32_t*>(s.step_sizes.data());
    const auto set_data = [&](VELTNDArrayDescriptor& descriptor, size_t offset) {
      descriptor.data_type = VELTDataTypeFloat32;
      descriptor.data = memory.data() + offset;
    };
    set_data(p.input_descriptor.data_desc, x);
    set_data(p.input_descriptor.hidden_desc, h), set_data(p.input_descriptor.cell_state_desc, c);
    lstm_gate_parameters* const gates[] = {&p.input_gate, &p.forget_gate, &p.candidate_gate, &p.output_gate};
    for (size_t g = 0; g < 4; ++g) {
      set_data(gates[g]->input_weights[0], input_weights[g]), set_data(gates[g]->input_weights[1], upper_weights[g]);
      set_data(gates[g]->recurrent_weights, recurrent_weights[g]), set_data(gates[g]->bias, bias[g]);
      // Without peepholes their block is empty and its offset equals that of the bias, so setting
      // the pointer anyway would pass the biases off as peephole weights.
      if (s.peepholes) set_data(gates[g]->peephole_weights, peephole_weights[g]);
    }
    return p;
  }
};

// Output [units, directions, batch, steps], last hidden and cell states [units, batch, directions, layers].
template <class T> struct Results {
  std::vector<T> y, h, c;
  // c can take its size from h because members are initialized in the order of their declaration.
  // All elements start at zero, which is what compute() leaves in the outputs behind a sequence's
  // end.
  explicit Results(const Sizes& s)
      : y(s.units * s.directions * s.batch * s.steps), h(s.units * s.batch * s.directions * s.layers), c(h.size()) {}
};

// The factors that dropout multiplies each element by.
using Mask = std::vector<double>;
// Units vary fastest, then batch, direction, step and layer. find_mask() must append in this
// order. With 4 units, a batch of 3, 2 directions and 3 steps, layer 1 starts at 72.
size_t mask_index(const Sizes& s, size_t l, size_t t, size_t d, size_t b, size_t j) {
  return j + s.units * (b + s.batch * (d + s.directions * (t + s.steps * l)));
}

// The usual equations of an LSTM with peepholes.
Results<double> compute(const Net& net, const std::vector<double>& v, const Mask& mask) {
  const Sizes& s = net.s;
  const size_t u = s.units;
  Results<double> out(s);
  const auto sigmoid = [](double a) { return 1 / (1 + std::exp(-a)); };
  // Directions and batch items don't affect each other, so each pair runs through all layers on
  // its own. `in` holds the current layer's inputs and is replaced step by step with the inputs of
  // the next layer.
  for (size_t d = 0; d < s.directions; ++d)
    for (size_t b = 0; b < s.batch; ++b) {
      // Counts the steps that still include item b. For step sizes 4, 3, 3, 1, item 0 has 4 steps,
      // items 1 and 2 have 3, and item 3 has 1.
      size_t length = 0;
      while (length < s.steps && b < s.batch_size_at(length)) ++length;
      std::vector<std::vector<double>> in(length);
      for (size_t t = 0; t < length; ++t)
        in[t].assign(&v[net.x + s.inputs * (b + s.batch * t)], &v[net.x + s.inputs * (b + s.batch * t)] + s.inputs);
      for (size_t l = 0; l < s.layers; ++l) {
        const size_t state = u * (b + s.batch * (d + s.directions * l)), sublayer = d + s.directions * l;
        std::vector<double> h(&v[net.h + state], &v[net.h + state] + u), c(&v[net.c + state], &v[net.c + state] + u);
        for (size_t i = 0; i < length; ++i) {
          // The second direction begins at the item's own last step, not at that of the longest
          // sequence: with a length of 3 it visits 2, 1, 0.
          const size_t t = d == 0 ? i : length - 1 - i, k = in[t].size();
          std::vector<double> next_c(u), next_h(u);
          const auto gate = [&](size_t g, size_t j, const std::vector<double>& peephole_input) {
            double sum = v[net.bias[g] + u * sublayer + j];
            // The upper weights have no entry for layer 0, so the index is shifted by one layer.
            // With 2 directions, sublayer 2 (layer 1, direction 0) uses block 0.
            const size_t w =
                l == 0 ? net.input_weights[g] + d * u * k : net.upper_weights[g] + (sublayer - s.directions) * u * u;
            for (size_t n = 0; n < k; ++n) sum += v[w + j * k + n] * in[t][n];
            for (size_t n = 0; n < u; ++n) {
              sum += v[net.recurrent_weights[g] + (sublayer * u + j) * u + n] * h[n];
              // Peephole weights are full matrices here, so a gate sees the cell states of all
              // units and not just its own.
              if (s.peepholes) sum += v[net.peephole_weights[g] + (sublayer * u + j) * u + n] * peephole_input[n];
            }
            return sum;
          };
          // The output gate looks at the new cell state of all units, so next_c must be complete
          // before the second loop starts. The other three gates use the previous state c.
          for (size_t j = 0; j < u; ++j)
            next_c[j] = sigmoid(gate(1, j, c)) * c[j] + sigmoid(gate(0, j, c)) * std::tanh(gate(2, j, c));
          for (size_t j = 0; j < u; ++j) next_h[j] = sigmoid(gate(3, j, next_c)) * std::tanh(next_c[j]);
          c = next_c, h = next_h;
          // This layer has finished reading in[t], so its output can take that place. Dropout then
          // changes just this copy: the next step gets h undropped, and the last layer's output is
          // not masked either.
          in[t] = h;
          if (!mask.empty() && l + 1 < s.layers)
            for (size_t j = 0; j < u; ++j) in[t][j] *= mask[mask_index(s, l, t, d, b, j)];
          if (l + 1 == s.layers)
            for (size_t j = 0; j < u; ++j) out.y[j + u * (d + s.directions * (b + s.batch * t))] = h[j];
        }
        // These are the states after the last step that was visited, which is step 0 for the
        // second direction.
        std::copy(h.begin(), h.end(), &out.h[state]), std::copy(c.begin(), c.end(), &out.c[state]);
      }
    }
  return out;
}

// A later call redirects the same parameters to other memory. The main test also uses it to hand
// over the loss weights as the gradients of the results.
void set_result_data(lstm_layer_parameters& p, Results<float>& results) {
  VELTNDArrayDescriptor* const tensors[] = {&p.output_descriptor.data_desc, &p.output_descriptor.hidden_desc,
                                            &p.output_descriptor.cell_state_desc};
  std::vector<float>* const memory[] = {&results.y, &results.h, &results.c};
  for (size_t i = 0; i < 3; ++i) tensors[i]->data_type = VELTDataTypeFloat32, tensors[i]->data = memory[i]->data();
}

// Reads the dropout factors of the forward pass from its cache.
Mask find_mask(const Sizes& s, const std::vector<float>& cache) {
  Mask mask;
  if (s.dropout == 0) return mask;
  // The cache pads each row of units to a multiple of 16 floats, so 4 units take 16.
  const size_t row = (s.units + 15) / 16 * 16;
  for (size_t l = 0; l < s.layers; ++l)
    for (size_t t = 0; t < s.steps; ++t)
      for (size_t d = 0; d < s.directions; ++d)
        for (size_t b = 0; b < s.batch; ++b)
          for (size_t j = 0; j < s.units; ++j) {
            // The cache has the direction outermost and 12 slots per layer and step, unlike the
            // mask, so elements are looked up one by one instead of being copied in a block.
            const auto cached_value = [&](size_t slot) {
              return cache[j + row * (b + s.batch * (slot + 12 * (l + s.layers * (t + s.steps * d))))];
            };
            // A zero in slot 11 counts as dropped; otherwise the factor is 1 / (1 - dropout),
            // which is 2 for 0.5. Elements that compute() never reads get an entry too, which
            // keeps the positions in line with mask_index().
            mask.push_back(cached_value(11) == 0 ? 0 : 1 / (1 - static_cast<double>(s.dropout)));
            if (l + 1 < s.layers && b < s.batch_size_at(t) && cached_value(11) != 0) {
              EXPECT_FLOAT_EQ(cached_value(11), cached_value(9) / (1 - s.dropout));
            }
          }
  return mask;
}

void expect_near(const std::vector<float>& results, const std::vector<double>& expected, const char* name,
                 double tolerance = 2e-6) {
  // A failed ASSERT_NEAR leaves just this function, so the caller goes on to compare its other
  // results.
  for (size_t i = 0; i < results.size(); ++i)
    ASSERT_NEAR(static_cast<double>(results[i]), expected[i], tolerance) << name << " " << i;
}

struct Case { const char* name; Sizes sizes; size_t threads; };
const Case cases[] = {
    {"TwoLayersBothWays", {3, 5, 2, 4, 2, 2}, 1},
    {"SequencesOfSomeLengths", {2, 3, 4, 4, 2, 2, {4, 3, 3, 1}, false}, 1},
    {"ManyShortSequences", {2, 3, 17, 3, 2, 2, {17, 12, 5}}, 4},
    {"UnitsAcrossThreads", {2, 96, 16, 2, 1, 1, {}, true}, 3},
    {"Dropout", {2, 4, 3, 3, 3, 2, {3, 3, 2}, true, 0.5f}, 2},
};

class Lstm : public testing::TestWithParam<Case> {};

TEST_P(Lstm, FollowsItsEquationsAndTheirSlopes) {
  Net net(GetParam().sizes);
  const Sizes& s = net.s;
  const filter_parameters parameters = {0, GetParam().threads, nullptr, nullptr};
  lstm_layer_parameters layer = net.describe(net.values);
  Results<float> results(s);
  set_result_data(layer, results);
  std::vector<float> cache(VELTComputeLSTMTrainingCacheCapacity(&layer) / 4);
  ASSERT_EQ(VELTDirectApplyLSTMBatchTrainingCaching(&layer, &parameters, cache.data(), 4 * cache.size() + 3), 0);
  const Mask mask = find_mask(s, cache);

  std::vector<double> values(net.values.begin(), net.values.end());
  const Results<double> expected = compute(net, values, mask);
  expect_near(results.y, expected.y, "output");
  expect_near(results.h, expected.h, "hidden state");
  expect_near(results.c, expected.c, "cell state");
  // Dropout requires a cache, so such cases skip the second run. The others must give exactly
  // equal numbers, whatever the cache and the thread settings.
  if (s.dropout == 0) {
    Results<float> without_cache(s);
    set_result_data(layer, without_cache);
    ASSERT_EQ(VELTDirectApplyLSTMBatchTrainingCaching(&layer, nullptr, nullptr, 0), 0);
    EXPECT_EQ(without_cache.y, results.y);
    EXPECT_EQ(without_cache.c, results.c);
  }

  // The loss is a weighted sum of all results.
  Results<float> weights(s);
  // Varying factors keep errors in different elements from cancelling out. The derivative of the
  // loss by a result is that result's weight, so the weights serve below as the gradients that
  // enter the backward pass.
  const auto fill_weights = [](std::vector<float>& w, float phase) {
    for (size_t i = 0; i < w.size(); ++i) w[i] = std::sin(phase + static_cast<float>(i));
  };
  fill_weights(weights.y, 1), fill_weights(weights.h, 2), fill_weights(weights.c, 3);
  const auto loss = [&] {
    const Results<double> r = compute(net, values, mask);
    double sum = 0;
    for (size_t i = 0; i < r.y.size(); ++i) sum += r.y[i] * static_cast<double>(weights.y[i]);
    for (size_t i = 0; i < r.h.size(); ++i)
      sum += r.h[i] * static_cast<double>(weights.h[i]) + r.c[i] * static_cast<double>(weights.c[i]);
    return sum;
  };
  // The filler 7 exposes a gradient that is left unwritten or is added to instead of being
  // replaced.
  std::vector<float> gradients(net.values.size(), 7);
  for (size_t i = net.x; i < net.h; ++i) gradients[i] = 0;       // steps behind a sequence's end get no gradient
  lstm_layer_parameters delta = net.describe(gradients);
  set_result_data(delta, weights);
  // Backward needs the cache for the dropout factors. Without dropout, cases with several layers
  // pass none, so that both ways of calling are covered.
  const bool has_cache = s.dropout > 0 || s.layers == 1;
  ASSERT_EQ(VELTDirectApplyLSTMBatchBackward(&layer, &delta, &parameters, has_cache ? cache.data() : nullptr,
                                             4 * cache.size() + 3),
            0);
  // Limits the number of checked operands to 400, as each costs two runs of compute().
  // UnitsAcrossThreads has 78016 values, so every 196th is checked, 399 in all.
  const size_t stride = 1 + values.size() / 400;
  for (size_t i = 0; i < values.size(); i += stride) {
    // The error of a central difference shrinks with the square of the step, here to the order of
    // 1e-8. Such a small step works because the model computes in double. The value is restored so
    // that each slope is taken at the same point.
    constexpr double step = 1e-4;
    const double value = values[i];
    values[i] = value + step;
    const double loss_above = loss();
    values[i] = value - step;
    const double slope = (loss_above - loss()) / (2 * step);
    values[i] = value;
    ASSERT_NEAR(static_cast<double>(gradients[i]), slope, 2e-5 * (1 + std::abs(slope))) << i;
  }
}

// GoogleTest builds test names from these strings, so they must be unique and free of spaces and
// punctuation.
INSTANTIATE_TEST_SUITE_P(Cases, Lstm, testing::ValuesIn(cases), [](const auto& info) { return info.param.name; });

// The same weights as arrays of pointers, in fp16 and quantized, with the upper layers' weights behind those of the
// first layer, and a batch-major input.
TEST(LstmLayouts, GiveTheSameResults) {
  // Inputs and units are both 3, so the input weights of both layers are 3 x 3 and can share one
  // descriptor.
  Net net({3, 3, 2, 3, 2, 1, {}, false});
  // Rounding to fp16 first lets the fp16 copy below hold the very same numbers, so the results can
  // be compared for equality.
  for (float& x : net.values) x = to_float(to_half(x));
  int8_t quantized[18];                          // for the candidate gate
  // Writes each quantized value and its fp32 equal together. For i = 0, -9 stands for -0.4375,
  // which fp32 holds exactly. The 18 values cover the 9 weights of each layer.
  for (int i = 0; i < 18; ++i)
    net.values[net.input_weights[2] + size_t(i)] = 0.0625f * float(quantized[i] = int8_t(5 * i % 19 - 9)) + 0.125f;
  const auto apply_layer = [&](lstm_layer_parameters layer) {
    Results<float> results(net.s);
    set_result_data(layer, results);
    EXPECT_EQ(VELTDirectApplyLSTMBatchTrainingCaching(&layer, nullptr, nullptr, 0), 0);
    return results.y;
  };
  const lstm_layer_parameters original = net.describe(net.values);
  const std::vector<float> expected = apply_layer(original);

  lstm_layer_parameters changed = original;
  void* pointers[2] = {net.values.data() + net.input_weights[0], net.values.data() + net.upper_weights[0]};
  changed.input_gate.input_weights[0].layout = VELTDataLayoutMatrixPointerArray;
  changed.input_gate.input_weights[0].data = pointers;
  changed.input_gate.input_weights[1] = {};
  VELTNDArrayDescriptor& quantized_weights = changed.candidate_gate.input_weights[0];
  quantized_weights.data = quantized, quantized_weights.data_type = VELTDataTypeInt8,
  quantized_weights.data_scale = 0.0625f, quantized_weights.data_bias = 0.125f;
  changed.candidate_gate.input_weights[1] = {};
  // One pointer per layer; the second layer's 3 biases follow those of the first.
  void* biases[2] = {net.values.data() + net.bias[2], net.values.data() + net.bias[2] + 3};
  changed.candidate_gate.bias.layout = VELTDataLayoutMatrixPointerArray;
  changed.candidate_gate.bias.data = biases;
  std::vector<half> halves;
  for (size_t i = 0; i < 18; ++i) halves.push_back(to_half(net.values[net.recurrent_weights[1] + i]));
  changed.forget_gate.recurrent_weights.data_type = VELTDataTypeFloat16;
  changed.forget_gate.recurrent_weights.data = halves.data();
  changed.output_gate.recurrent_weights.layout = VELTDataLayout4DFirstMajor;  // `size` keeps its order
  changed.output_gate.input_weights[1].data = nullptr;           // in `values`, they follow the first layer's
  std::vector<float> batch_major_x;
  // Swaps the batch and step axes: item 1 of step 0 starts at 3 in `values` and at 9 in the new
  // order.
  for (size_t b = 0; b < 2; ++b)
    for (size_t t = 0; t < 3; ++t)
      for (size_t k = 0; k < 3; ++k) batch_major_x.push_back(net.values[net.x + k + 3 * (b + 2 * t)]);
  changed.input_descriptor.data_desc.layout = VELTDataLayoutBatchMajor;
  changed.input_descriptor.data_desc.data = batch_major_x.data();
  EXPECT_EQ(apply_layer(changed), expected);
}

// With a cache, the gradient of the input needs neither the input nor the initial hidden states, so results may
// overwrite them.
TEST(LstmCalls, FrozenLayersMayWorkInPlace) {
  // With 3 inputs, 3 units, one layer and one direction, input and output both have 24 elements,
  // so one can replace the other.
  const Net net({3, 3, 2, 4, 1, 1});
  std::vector<float> gradients[2];
  for (const bool in_place : {false, true}) {
    // Each round gets its own copy, because working in place destroys the inputs.
    std::vector<float> memory = net.values, output_delta(24, 1);
    lstm_layer_parameters layer = net.describe(memory), delta{};
    Results<float> results(net.s);
    set_result_data(layer, results);
    if (in_place)
      for (const auto tensor : {&lstm_descriptor::data_desc, &lstm_descriptor::hidden_desc})
        layer.output_descriptor.*tensor = layer.input_descriptor.*tensor;
    std::vector<char> cache(VELTComputeLSTMTrainingCacheCapacity(&layer));
    ASSERT_EQ(VELTDirectApplyLSTMBatchTrainingCaching(&layer, nullptr, cache.data(), cache.size()), 0);
    gradients[in_place].resize(24);
    // The weights get no gradient tensors, which is what makes the layer frozen.
    delta.input_descriptor.data_desc.data_type = delta.output_descriptor.data_desc.data_type = VELTDataTypeFloat32;
    delta.input_descriptor.data_desc.data = gradients[in_place].data();
    delta.output_descriptor.data_desc.data = output_delta.data();
    EXPECT_EQ(VELTDirectApplyLSTMBatchBackward(&layer, &delta, nullptr, cache.data(), cache.size()), 0);
  }
  EXPECT_EQ(gradients[1], gradients[0]);
  // Keeps the comparison above from passing with two gradients that were never written.
  EXPECT_NE(gradients[0], std::vector<float>(24));
}

TEST(LstmCalls, RefuseWhatDoesNotFit) {
  Net net({2, 3, 2, 2, 2, 1});
  // The lambdas below must convert to plain function pointers and so can't capture; static arrays
  // can be used without that.
  static const uint32_t growing_sizes[] = {1, 2};
  static const uint64_t int64_sizes[] = {2, 1};
  // Each change spoils one valid layer. Among the sizes that are too large, 2^60 steps of 2 x 2
  // fp32 inputs would take 2^64 bytes, which wraps to 0 in 64 bits.
  const struct {
    void (*change)(lstm_layer_parameters&);
    const char* message;
  } cases[] = {
      {[](auto& p) { p.hidden_size = 0; }, "hidden_size must be greater than zero"},
      {[](auto& p) { p.hidden_size = ~uint64_t{0} / 8; }, "the sizes are too large"},
      {[](auto& p) { p.seq_len = uint64_t{1} << 60; }, "the sizes are too large"},
      {[](auto& p) { p.input_size = ~uint64_t{0}; }, "the sizes are too large"},
      {[](auto& p) { p.dropout = NAN; }, "dropout must be in the range"},
      {[](auto& p) { p.batch_sizes_desc.data = const_cast<uint32_t*>(growing_sizes); }, "batch sizes must not grow"},
      {[](auto& p) {
         p.batch_sizes_desc.data = const_cast<uint64_t*>(int64_sizes), p.batch_sizes_desc.data_type = VELTDataTypeInt64;
       },
       "batch sizes must be uint32"},
      {[](auto& p) { p.input_descriptor.data_desc.size[1] = 3; }, "(size don't match input_size/batch_size/seq_len)"},
      {[](auto& p) { p.output_descriptor.hidden_desc.size[3] = 1; }, "output descriptor.hidden isn't set correctly"},
      {[](auto& p) { p.output_gate.bias.size[2] = 1; }, "output_gate isn't set correctly"},
      {[](auto& p) { p.input_gate.bias.data_type = 0; }, "the data type of a tensor isn't supported"},
      {[](auto& p) { p.lstm_flags = 0, p.hidden_activation.function = VELTActivationFunctionGumbel; },
       "hidden_activation is no activation"},
      {[](auto& p) { p.dropout = 0.5f; }, "Dropout is only supported in the presence of a training cache"},
      {[](auto& p) {
         // A step writes 2 x 3 outputs but reads 2 x 2 inputs, so the outputs would run into steps
         // that are still to be read.
         p.num_layers = 1, p.seq_len = 300, p.output_descriptor.data_desc = p.input_descriptor.data_desc;
       },
       "cannot take the place of its input"},
      {[](auto& p) {
         const VELTNDArrayDescriptor x = p.input_descriptor.data_desc;
         // The descriptor was saved first because this clears it. One unit in two directions is as
         // wide as the 2 inputs, yet each direction would overwrite steps that the other still
         // needs.
         p = {};
         p.input_size = p.seq_len = 2, p.hidden_size = 1, p.lstm_flags = VELTLSTMFlagBidirectional;
         p.input_descriptor.data_desc = p.output_descriptor.data_desc = x;
       },
       "cannot take the place of its input"},
  };
  Results<float> results(net.s);
  LogCapture log;
  for (const auto& test_case : cases) {
    lstm_layer_parameters layer = net.describe(net.values);
    set_result_data(layer, results);
    test_case.change(layer);
    EXPECT_EQ(VELTDirectApplyLSTMBatchTrainingCaching(&layer, nullptr, nullptr, 0), -1);
    EXPECT_THAT(log.take(), testing::HasSubstr(test_case.message));
  }

  lstm_layer_parameters single_step = net.describe(net.values);  // the first size reads the same as uint32 and as int64
  set_result_data(single_step, results);
  single_step.seq_len = 1, single_step.batch_sizes_desc.data_type = VELTDataTypeInt64;
  single_step.batch_sizes_desc.data = const_cast<uint64_t*>(int64_sizes);
  EXPECT_EQ(VELTDirectApplyLSTMBatchTrainingCaching(&single_step, nullptr, nullptr, 0), 0);

  lstm_layer_parameters layer = net.describe(net.values), delta{};
  std::vector<float> cache(VELTComputeLSTMTrainingCacheCapacity(&layer) / 4);
  // The division by 4 dropped a remainder, so four times the number of floats is less than the
  // required capacity.
  EXPECT_EQ(VELTDirectApplyLSTMBatchTrainingCaching(&layer, nullptr, cache.data(), 4 * cache.size()), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("training cache capacity isn't sufficient"));
  // With no gradient requested, there is nothing to compute and the call succeeds.
  EXPECT_EQ(VELTDirectApplyLSTMBatchBackward(&layer, &delta, nullptr, nullptr, 0), 0);
  std::vector<float> bias_delta(6, 7);
  delta.input_gate.bias.data = bias_delta.data(), delta.input_gate.bias.data_type = VELTDataTypeFloat32;
  EXPECT_EQ(VELTDirectApplyLSTMBatchBackward(&layer, &delta, nullptr, nullptr, 0), 0);
  EXPECT_EQ(bias_delta, std::vector<float>(6, 0));               // no result has a gradient
  delta.input_gate.bias.flags = VELTNDArrayFlagBackpropAccumulate;
  EXPECT_EQ(VELTDirectApplyLSTMBatchBackward(&layer, &delta, nullptr, nullptr, 0), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("VELTNDArrayFlagBackpropAccumulate is only supported on"));
  delta.input_gate.bias.flags = 0;
  // Without a cache, backward needs the original inputs and first states, so it must refuse a
  // layer whose results share their memory.
  for (const auto tensor : {&lstm_descriptor::data_desc, &lstm_descriptor::hidden_desc}) {
    lstm_layer_parameters in_place = layer;
    (in_place.input_descriptor.*tensor).data = (in_place.output_descriptor.*tensor).data = bias_delta.data();
    EXPECT_EQ(VELTDirectApplyLSTMBatchBackward(&in_place, &delta, nullptr, nullptr, 0), -1);
    EXPECT_THAT(log.take(), testing::HasSubstr("results have replaced inputs or first states"));
  }
  delta.input_gate.bias.data_type = VELTDataTypeBFloat16;
  EXPECT_EQ(VELTDirectApplyLSTMBatchBackward(&layer, &delta, nullptr, nullptr, 0), -1);
  EXPECT_THAT(log.take(), testing::HasSubstr("VELT LSTM: Data type not supported, fail"));
}

}  // namespace
}  // namespace velt::test
