/*
 * Builds rnn, gru and lstm layers from model text, compiles and runs them, and checks the numbers,
 * the chosen kernels or both. Numbers are often compared between two routes to the same result,
 * such as one call for many steps and one call per step, or a bias known at compile time and at
 * run time. format_constant helps with this, as it gives the same values whenever the sizes are
 * equal. Two tests do without text_model: one hands its own weights memory to a graph compiled
 * from a file, the other only asks for scratch sizes.
 */
#include "ops/recurrent/records.h"
#include "ops/recurrent/recurrent_exec.h"
#include "tests/support/files.h"
#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>

namespace velt::test {
namespace {

// The values are sin(i * i + rows) / 3 with six decimals, whatever the name. columns = 0 gives a
// vector: 15 rows and 0 columns make fp32[15] with 15 values, where max keeps the count from
// becoming 0.
std::string format_constant(const char* name, size_t rows, size_t columns) {
  std::string text = std::string(" const ") + name + " = fp32[" + std::to_string(rows) +
                     (columns > 0 ? ", " + std::to_string(columns) : "") + "]{";
  for (size_t i = 0; i < rows * std::max<size_t>(columns, 1); ++i)
    text += (i ? ", " : "") + std::to_string(std::sin(static_cast<double>(i * i + rows)) / 3);
  return text + "}";
}

// Several sequences in one call, which packs the weights, or transposes the states if there are few units, give the
// same bits as a call for each step of each sequence, which reads the weights in place.
TEST(RecurrentLayers, ComputeSequencesAsTheirSteps) {
  constexpr size_t inputs = 19, steps = 12;
  const struct { std::string name, arguments; size_t gates, units, batch; } cells[] = {
      {"rnn", "", 1, 21, 3}, {"gru", ", input_bias: i, reset_after: true", 3, 32, 3},
      {"lstm", ", initial_c: c", 4, 21, 3}, {"lstm", ", initial_c: c", 4, 32, 3},
      {"gru", ", input_bias: i, reset_after: true", 3, 5, 250}, {"lstm", ", initial_c: c", 4, 3, 20}};
  for (const auto& [name, arguments, gates, units, batch] : cells) {
    const bool has_cell = name == "lstm";
    const std::string state = "fp32[?, " + std::to_string(units) + "]";
    // Every cell takes c and returns last_c, so that the loop below can treat them alike. Without
    // a cell state, last_c is abs(c): applied again in each of the 12 steps it gives the same as
    // once, which the comparison at the end needs.
    text_model model("function main(x: fp32[?, ?, 19], h: " + state + ", c: " + state + ") opset tza18 {" +
                     format_constant("wi", gates * units, inputs) + format_constant("wh", gates * units, units) +
                     format_constant("b", gates * units, 0) + format_constant("i", gates * units, 0) + " y, last" +
                     (has_cell ? ", last_c" : "") + " = " + name +
                     "(x: x, initial_h: h, weight_ih: wi, weight_hh: wh, bias: b, output_sequence: true" + arguments +
                     ")" + (has_cell ? "" : " last_c = abs(x: c)") + " return y, last, last_c }");
    ASSERT_TRUE(model.ready()) << model.error;
    fp32_tensor x{{steps, int64_t(batch), inputs}, {}}, h{{int64_t(batch), int64_t(units)}, {}};
    for (size_t i = 0; i < batch * units; ++i) h.values.push_back(std::sin(static_cast<float>(i)));
    const fp32_tensor c = h;
    for (size_t i = 0; i < steps * batch * inputs; ++i) x.values.push_back(std::cos(static_cast<float>(i * i)));
    const text_model::arguments sequence_results = model.run({{"x", x}, {"h", h}, {"c", c}});
    ASSERT_TRUE(sequence_results.contains("last_c")) << model.error;
    // Returns the piece with the given index from values cut into pieces of length. In a batch of
    // 3 with 21 units, step 3 of sequence 2 is piece 3 * 3 + 2 = 11, elements 231 to 251.
    const auto part = [](const std::vector<float>& values, size_t index, size_t length) {
      const auto first = values.begin() + static_cast<ptrdiff_t>(index * length);
      return std::vector<float>(first, first + static_cast<ptrdiff_t>(length));
    };
    for (size_t b = 0; b < batch; ++b) {
      fp32_tensor last_h{{1, int64_t(units)}, part(h.values, b, units)}, last_c = last_h;
      for (size_t t = 0; t < steps; ++t) {
        const fp32_tensor step{{1, 1, inputs}, part(x.values, t * batch + b, inputs)};
        const text_model::arguments step_results = model.run({{"x", step}, {"h", last_h}, {"c", last_c}});
        last_h = step_results.at("last"), last_c = step_results.at("last_c");
        // The vectors are compared without a tolerance. Since last_h is also the input of the next
        // step, a difference would carry on into later steps.
        ASSERT_EQ(part(sequence_results.at("y").values, t * batch + b, units), last_h.values) << name << t << " " << b;
      }
      EXPECT_EQ(part(sequence_results.at("last").values, b, units), last_h.values) << name;
      EXPECT_EQ(part(sequence_results.at("last_c").values, b, units), last_c.values) << name;
    }
  }
}

// A few steps multiply compressed weights without decompressing them first. They have the same bits as the first ones
// of many steps, for which they are decompressed.
TEST(RecurrentLayers, ReadCompressedWeights) {
  constexpr size_t inputs = 150;
  // Spreads i * i * 7 over the range from min to max, both included. For int4, i = 3 gives 63 % 16
  // = 15 and so -8 + 15 = 7.
  const auto format_integers = [](const std::string& type, size_t rows, size_t columns, int min, int max) {
    std::string text = type + "[" + std::to_string(rows) + ", " + std::to_string(columns) + "]{";
    for (size_t i = 0; i < rows * columns; ++i)
      text += (i ? ", " : "") + std::to_string(min + static_cast<int>(i * i * 7 % static_cast<size_t>(max - min + 1)));
    return text + "}";
  };
  // SCALES and OFFSETS are placeholders, because they need one value for each row of weights, and
  // the number of rows depends on the cell.
  const struct { std::string type; int min, max; std::string arguments; } formats[] = {
      {"int8", -128, 127, "scale: SCALES"}, {"uint8", 0, 255, "scale: SCALES, offset: OFFSETS"},
      {"uint8", 0, 255, "scale: fp32[1, 1]{0.01}"}, {"int4", -8, 7, "scale: SCALES"}, {"uint4", 0, 15, "scale: SCALES, offset: OFFSETS"},
      {"uint4", 0, 15, ""}};
  const struct { std::string name, arguments; size_t gates, units, batch; } cells[] = {
      {"rnn", "", 1, 33, 1}, {"gru", ", reset_after: true", 3, 32, 3}, {"gru", "", 3, 50, 32},
      {"lstm", ", initial_c: h, direction: \"reverse\"", 4, 48, 2}, {"lstm", ", initial_c: c", 4, 48, 2}};
  // This state is declared in every model but read only by the last cell, whose batch of 2 and 48
  // units it must match.
  const std::string compressed_state = " const c_data = " + format_integers("int8", 2, 48, -128, 127) +
                                       " c = constexpr_blockwise_shift_scale(data: c_data, scale: fp32[1, 1]{0.01})";
  for (const auto& [type, min, max, arguments] : formats)
    for (const auto& [name, cell_arguments, gates, units, batch] : cells) {
      const size_t rows = gates * units;
      const auto format_weights = [&](const std::string& weights, size_t columns) {
        const std::string data = " const " + weights + "_data = " + format_integers(type, rows, columns, min, max);
        // Without scale arguments the integers are indices into a table of 16 floats, which covers
        // uint4, whose values end at 15.
        if (arguments.empty())
          return data + weights + " = constexpr_lut_to_dense(indices: " + weights + "_data, lut: fp32[1, 1, 16, 1]{0, 0.1, "
                 "-0.1, 0.2, -0.2, 0.3, -0.3, 0.01, 0.02, 0.03, -0.01, -0.02, -0.03, 0.04, 0.05, -0.4})";
        std::string values = arguments;
        // format_constant writes a whole declaration, but only the part from fp32 on can stand as
        // a value inside the arguments.
        if (const size_t at = values.find("SCALES"); at != std::string::npos) {
          std::string scales = format_constant("", rows, 1);
          values.replace(at, 6, scales.substr(scales.find("fp32")));
        }
        // Offsets range from max / 3 to max / 2, which is 85 to 127 for uint8 and 5 to 7 for
        // uint4. They lie inside the range of the weights, so shifted weights have both signs.
        if (const size_t at = values.find("OFFSETS"); at != std::string::npos)
          values.replace(at, 7, format_integers(type, rows, 1, max / 3, max / 2));
        return data + weights + " = constexpr_blockwise_shift_scale(data: " + weights + "_data, " + values + ")";
      };
      text_model model("function main(x: fp32[?, ?, 150], h: fp32[?, " + std::to_string(units) + "]) opset tza18 {" +
                           compressed_state + format_weights("wi", inputs) + format_weights("wh", units) + " y, last" +
                           (name == "lstm" ? ", last_c" : "") + " = " + name +
                           "(x: x, initial_h: h, weight_ih: wi, weight_hh: wh, output_sequence: true" + cell_arguments +
                           ") return y }", {.optimization_preference = 1});
      ASSERT_TRUE(model.ready()) << model.error;
      fp32_tensor h{{int64_t(batch), int64_t(units)}, {}};
      for (size_t i = 0; i < batch * units; ++i) h.values.push_back(std::sin(static_cast<float>(i)));
      // The remainder repeats the inputs of the first step in every step. A shorter run therefore
      // meets the same inputs as the start of a longer one, even for the reverse LSTM, which
      // begins with the last step. If a run gives no y, the vector is empty and the size check
      // below fails.
      const auto run_steps = [&](size_t steps) {             // all with the same inputs
        fp32_tensor x{{int64_t(steps), int64_t(batch), inputs}, {}};
        for (size_t i = 0; i < steps * batch * inputs; ++i)
          x.values.push_back(std::cos(static_cast<float>(i % (batch * inputs))) / 9);
        return model.run({{"x", x}, {"h", h}})["y"].values;
      };
      const std::vector<float> expected = run_steps(20);
      for (const size_t steps : {1, 3}) {
        const std::vector<float> result = run_steps(steps);
        ASSERT_EQ(result.size(), steps * batch * units) << model.error;
        EXPECT_TRUE(std::equal(result.begin(), result.end(), expected.begin()))
            << type << " " << arguments << " " << name << " " << steps << " " << model.kernels();
      }
    }
}

// Compiled for a device with SME. The run computes all sizes, then fails for want of the device.
TEST(RecurrentLayers, GoToMatrixExtensions) {
  model_settings device;
  device.target = 2013, device.runs_on_other_target = true;
  // The SME kernel is expected only for fp32 with 16 units. With 15 units, or with fp16, the layer
  // must stay on the plain kernel.
  const struct { std::string type, units; const char* kernels; } cases[] = {
      {"fp32", "16", "RNN_SME"}, {"fp32", "15", "RNN"}, {"fp16", "16", "RNN"}};
  for (const auto& [type, units, kernels] : cases) {
    const std::string n = type + "[" + units + ", ";
    text_model model("function main(x: " + type + "[?, 2, 3], h: " + type + "[2, " + units + "]) opset tza18 { " +
                         "y, last = rnn(x: x, initial_h: h, weight_ih: " + n + "3]{0.5}, weight_hh: " + n + units +
                         "]{0.5}) return y }", device);
    EXPECT_EQ(model.kernels(), kernels) << model.error;
    if (type == "fp16" || units == "15") continue;
    // Only the SME model gets this far. Its run must return nothing and leave the reason in error.
    EXPECT_TRUE(
        model.run({{"x", {{1, 2, 3}, std::vector<float>(6)}}, {"h", {{2, 16}, std::vector<float>(32)}}}).empty());
    EXPECT_NE(model.error.find("hardware not available on this device"), std::string::npos) << model.error;
  }
}

// The model keeps the states of an LSTM between calls.
TEST(RecurrentLayers, ContinueFromKeptStates) {
  // 20 rows are 4 gates of 5 units. Both functions below declare the same constants, so their
  // layers differ only in the number of steps and in where the states come from.
  const std::string constants = format_constant("wi", 20, 3) + format_constant("wh", 20, 5),
                    layer = " y, h, c = lstm(x: x, weight_ih: wi, weight_hh: wh, output_sequence: true, ";
  // step reads both states before the layer and writes the new ones after it, so the next call
  // continues where this one ended. whole starts from constant zeros, which the states given to
  // the first step must equal.
  text_model model(
      "function whole(x: fp32[12, 2, 3]) opset tza18 {" + constants + layer +
      "initial_h: fp32[2, 5]{0}, initial_c: fp32[2, 5]{0}) return y } "
      "function step(x: fp32[1, 2, 3], last_h: state(fp32[2, 5]), last_c: state(fp32[2, 5])) opset tza18 {" +
      constants + " old_h = read_state(input: last_h) old_c = read_state(input: last_c)" + layer +
      "initial_h: old_h, initial_c: old_c) write_state(input: last_h, data: h) write_state(input: last_c, data: c) "
      "return y }");
  ASSERT_TRUE(model.ready()) << model.error;
  fp32_tensor x{{12, 2, 3}, {}}, zeros{{2, 5}, std::vector<float>(10)};
  for (size_t i = 0; i < 72; ++i) x.values.push_back(std::cos(static_cast<float>(i * i)));
  const text_model::arguments sequence_results = model.run({{"x", x}}, "whole");
  ASSERT_TRUE(sequence_results.contains("y")) << model.error;
  // The first call gets zero states explicitly. Later calls get what the call before returned,
  // with x set anew.
  text_model::arguments step_results = {{"last_h", zeros}, {"last_c", zeros}};
  for (size_t t = 0; t < 12; ++t) {
    // A step has 2 * 3 = 6 inputs and 2 * 5 = 10 outputs. Step 4 takes values 24 to 29 of x and is
    // compared with values 40 to 49 of the whole sequence.
    const auto first = x.values.begin() + static_cast<ptrdiff_t>(t * 6);
    step_results["x"] = {{1, 2, 3}, {first, first + 6}};
    step_results = model.run(step_results, "step");
    ASSERT_TRUE(step_results.contains("y")) << model.error;
    for (size_t i = 0; i < 10; ++i)
      ASSERT_NEAR(step_results["y"].values[i], sequence_results.at("y").values[t * 10 + i], 2e-6f) << t;
  }
}

// Callers may change weights that are stored outside of the graph.
TEST(RecurrentLayers, SeeWeightsChange) {
  const TemporaryFolder folder;
  const std::string path = folder.path / "weights", model = path + ".qef";
  // The stream is a temporary, so the file is closed at the end of this statement, before it is
  // compiled. With linear activation, no bias and two equal weights, the model returns weight * (x
  // + h).
  std::ofstream(model) << "qef 1\nfunction main(x: fp32[1, 1, 1], h: fp32[1, 1]) opset tza18 { y, last = rnn(x: x, "
                          "initial_h: h, weight_ih: fp32[1, 1]{1}, weight_hh: fp32[1, 1]{1}, activation: \"linear\") "
                          "return last }\n";
  const velt_graph_compile_options_t options = VELTGraphCompileOptionsMakeDefault();
  VELTGraphCompileOptionsSetWeightsPathWithPermissions(options, path.c_str(), 0600);
  const velt_graph_t graph = VELTGraphCompileFromFile_v2(model.c_str(), nullptr, options);
  ASSERT_TRUE(graph.data);
  std::vector<float> weights(std::filesystem::file_size(path) / sizeof(float));
  const velt_graph_context_t context = VELTGraphContextMake(graph);
  // The context is given this memory once, and the loop only rewrites its contents. A kernel that
  // kept a packed copy from an earlier call would return an old multiple of 7.
  ASSERT_EQ(VELTGraphContextSetWeights(context, weights.data(), weights.size() * sizeof(float)), 0);
  for (float weight = 1; weight < 5; ++weight) {
    // The whole vector gets the same number, so the test doesn't depend on where in the file the
    // two weights are.
    std::ranges::fill(weights, weight);
    float y = 0, h = 3, x = 4;
    velt_graph_argument_t arguments[] = {{&y, sizeof y}, {&h, sizeof h}, {&x, sizeof x}};
    ASSERT_EQ(VELTGraphContextExecute_v2(context, "main", 3, arguments, 0, nullptr), 0);
    // A weight of 2 gives 2 * 4 + 2 * 3 = 14. Such small integers are exact in float, so no
    // tolerance is needed.
    EXPECT_EQ(y, weight * 7);
  }
  VELTGraphContextDestroy_v2(context);
  VELTGraphCompileOptionsDestroy(options);
  std::free(const_cast<void*>(graph.data));
}

// Constants are merged at compile time: both weights for a single step, and both biases of a GRU. They stay separate if
// the sizes or a bias are known only at run time.
TEST(RecurrentLayers, JoinConstants) {
  // The bidirectional LSTM takes s2, two copies of s side by side, as its states need 5 columns
  // for each direction.
  const struct { std::string layer, kernel; size_t gates; } cases[] = {
      {"y, h = rnn(x: x, initial_h: s, weight_ih: wi, weight_hh: wh, bias: b)", "RNN_MERGED_WEIGHTS", 1},
      {"y, h, c = lstm(x: x, initial_h: s, initial_c: s, weight_ih: wi, weight_hh: wh, bias: b)",
       "LSTM_MERGED_WEIGHTS", 4},
      {"y, h, c = lstm(x: x, initial_h: s2, initial_c: s2, weight_ih: wi, weight_hh: wh, bias: b, weight_ih_back: wi, "
       "weight_hh_back: wh, bias_back: b, direction: \"bidirectional\")",
       "LSTM_MERGED_WEIGHTS", 4},
      {"y, h = gru(x: x, initial_h: s, weight_ih: wi, weight_hh: wh, bias: b, input_bias: i)", "GRU", 3},
      {"y, h = gru(x: x, initial_h: s, weight_ih: wi, weight_hh: wh, bias: b, input_bias: i, reset_after: true)", "GRU",
       3}};
  for (const auto& [layer, kernel, gates] : cases) {
    const std::string width = std::to_string(5 * gates),
                      weights = format_constant("wi", 5 * gates, 3) + format_constant("wh", 5 * gates, 5),
                      body = " s2 = concat(values: (s, s), axis: 1) " + layer + " return y }";
    // The two models differ in what is known when they are compiled. In merged, b is a constant,
    // so i = b * 0.5 can be computed then too. In separate, b is an argument and the sizes are
    // open.
    text_model merged("function main(x: fp32[1, 2, 3], s: fp32[2, 5]) opset tza18 {" + weights +
                      format_constant("b", 5 * gates, 0) + " i = mul(x: b, y: 0.5)" + body),
        separate("function main(x: fp32[?, ?, 3], s: fp32[?, 5], b: fp32[" + width + "]) opset tza18 {" + weights +
                 " i = mul(x: b, y: 0.5)" + body);
    ASSERT_TRUE(merged.ready() && separate.ready()) << merged.error << separate.error;
    EXPECT_TRUE(merged.kernels().ends_with(kernel)) << merged.kernels();
    EXPECT_EQ(separate.kernels().find("MERGED"), std::string::npos);
    fp32_tensor x{{1, 2, 3}, {1, -2, 3, 0.5f, 1, -1}}, s{{2, 5}, {}}, b{{int64_t(5 * gates)}, {}};
    for (size_t i = 0; i < 10; ++i) s.values.push_back(std::cos(static_cast<float>(i)));
    // Repeats the formula of format_constant, so that separate gets the bias that merged has as a
    // constant. The constant is rounded to six decimals, an error of up to 5e-7 that the tolerance
    // below must cover.
    for (size_t i = 0; i < 5 * gates; ++i)
      b.values.push_back(std::sin(static_cast<float>(i * i + 5 * gates)) / 3);
    const text_model::arguments results = merged.run({{"x", x}, {"s", s}}),
                                expected = separate.run({{"x", x}, {"s", s}, {"b", b}});
    ASSERT_TRUE(results.contains("y") && expected.contains("y")) << merged.error << separate.error;
    for (size_t i = 0; i < expected.at("y").values.size(); ++i)
      ASSERT_NEAR(results.at("y").values[i], expected.at("y").values[i], 2e-6f) << layer << i;
  }
}

// A loop's invariant weights are transposed once, before the loop. So are constants of a small graph, which only stores
// them once. Weights that are a loop variable are transposed in every iteration.
TEST(RecurrentLayers, TurnWeightsInFrontOfLoops) {
  const struct { std::string input, constant; int32_t optimization_preference; } cases[] = {
      {", w: fp32[2, 2]", "", 0}, {"", "const w = fp32[2, 2]{1, 2, 0, 1}", 1}};
  for (const auto& [input, constant, optimization_preference] : cases) {
    model_settings settings;
    settings.optimization_preference = optimization_preference;
    // The loop runs for k = 0, 1 and 2. w stays the same, while v starts as w and is halved each
    // time. w * x is (3, 1), so the state goes from (0, 0) to (3, 1), then with v = w / 2 to (5.5,
    // 1.5), and with v = w / 4 to (5.125, 1.375).
    text_model model("function main(x: fp32[1, 1, 2], h: fp32[1, 2]" + input + ") opset tza18 {" + constant + R"(
    n, y, last_v = while_loop(loop_vars: (0, h, w))
        do (k: int32, s: fp32[1, 2], v: fp32[2, 2]) { more = less(x: k, y: 3) return more }
        do (k: int32, s: fp32[1, 2], v: fp32[2, 2]) {
            all, last = rnn(x: x, initial_h: s, weight_ih: w, weight_hh: v, activation: "linear")
            half = mul(x: v, y: 0.5)
            k1 = add(x: k, y: 1)
            return k1, last, half
        }
    return y
})", settings);
    ASSERT_TRUE(model.ready()) << model.error;
    const std::string kernels = model.kernels();
    const size_t loop = kernels.find("SUBGRAPH_WHILE"), first = kernels.find("TRANSPOSE"),
                 last = kernels.rfind("TRANSPOSE");
    // The search after first must arrive at last, so there are exactly two transposes: one listed
    // before the loop, for w, and one after it, for v. If either is missing, a comparison fails.
    EXPECT_TRUE(first < loop && loop < last && kernels.find("TRANSPOSE", first + 1) == last) << kernels;
    text_model::arguments inputs = {{"x", {{1, 1, 2}, {1, 1}}}, {"h", {{1, 2}, {0, 0}}}};
    if (!input.empty()) inputs["w"] = {{2, 2}, {1, 2, 0, 1}};
    EXPECT_EQ(model.run(inputs).at("y").values, (std::vector<float>{5.125f, 1.375f})) << model.error;
  }
}

// Memory plans of callers depend on these sizes.
TEST(RecurrentLayers, TellTheirScratchSize) {
  constexpr auto bytes = recurrent_scratch_size;
  EXPECT_EQ(bytes(KERNEL_RNN, VELTDataTypeFloat32, {10, 4, 32, 7, 1, false}), 5120);
  EXPECT_EQ(bytes(KERNEL_RNN_MERGED_WEIGHTS, VELTDataTypeFloat16, {1, 4, 16, 100, 1, false}), 1056);
  EXPECT_EQ(bytes(KERNEL_GRU, VELTDataTypeFloat32, {10, 4, 32, 7, 1, false}), 16896);
  EXPECT_EQ(bytes(KERNEL_GRU, VELTDataTypeFloat32, {10, 4, 32, 7, 1, true}), 17408);
  EXPECT_EQ(bytes(KERNEL_LSTM, VELTDataTypeFloat16, {10, 2, 8, 7, 1, false}), 1408);
  EXPECT_EQ(bytes(KERNEL_LSTM_MERGED_WEIGHTS, VELTDataTypeFloat32, {1, 2, 16, 7, 2, false}), 2 * (2 * 7 + 5 * 16) * 4);
  // The product of the first two fields, 2^80, exceeds int64_t. The size must then be INT64_MAX,
  // not a small number left by wrapping around.
  EXPECT_EQ(bytes(KERNEL_LSTM, VELTDataTypeFloat32, {int64_t{1} << 40, int64_t{1} << 40, 8, 7, 1, false}), INT64_MAX);
}

// 8-bit weights are dequantized at compile time or at run time, or never if a loop runs the steps.
TEST(RecurrentLayers, TakeQuantizedWeights) {
  // 32 rows are 4 gates of 8 units. Weights lie within -100 to 99 and offsets within -2 to 2, and
  // each row has its own scale from 0.002 to 0.0051. has_blocks chooses between two operations
  // that express the same numbers, so their results can be compared.
  const auto weights = [](const std::string& name, size_t columns, bool has_blocks) {
    std::string data, zeros, scales;
    for (size_t i = 0; i < 32 * columns; ++i) data += (i ? ", " : "") + std::to_string(int(i * i % 200) - 100);
    for (size_t i = 0; i < 32; ++i) {
      zeros += (i ? ", " : "") + std::to_string(int(i % 5) - 2);
      scales += (i ? ", " : "") + std::to_string(0.002 + 0.0001 * double(i));
    }
    const std::string codes = "int8[32, " + std::to_string(columns) + "]{" + data + "}";
    if (has_blocks)
      return " " + name + " = constexpr_blockwise_shift_scale(data: " + codes + ", scale: fp16[32, 1]{" + scales +
             "}, offset: int8[32, 1]{" + zeros + "})";
    return " " + name + " = constexpr_affine_dequantize() with (axis: int32{0}, quantized_data: " + codes +
           ", scale: fp16[32]{" + scales + "}, zero_point: int8[32]{" + zeros + "})";
  };
  // The layer works in fp16, while arguments and results are fp32 and cast. units may be "?" to
  // leave the state size open in the arguments, but the weights still have 8 units.
  const auto model_text = [&](const std::string& units, const std::string& steps = "5", bool has_blocks = false) {
    const std::string states = "[2, " + units + "]", sequence = "[" + steps + ", 2, 6]";
    return "function main(x: fp32" + sequence + ", h: fp32" + states + ") opset tza18 { a: fp16" + sequence +
           " = cast(x: x) b: fp16" + states + " = cast(x: h)" + weights("wi", 6, has_blocks) +
           weights("wh", 8, has_blocks) +
           " y, t, u = lstm(x: a, initial_h: b, initial_c: b, weight_ih: wi, weight_hh: wh, bias: fp16[32]{0.125}, "
           "output_sequence: true) last: fp32" + states + " = cast(x: t) cell: fp32" + states +
           " = cast(x: u) return y, last, cell }";
  };
  text_model::arguments inputs = {{"x", {{5, 2, 6}, {}}}, {"h", {{2, 8}, std::vector<float>(16, 0.25f)}}};
  for (size_t i = 0; i < 60; ++i) inputs["x"].values.push_back(std::sin(static_cast<float>(i * i)));

  text_model dequantized(model_text("8"));
  ASSERT_TRUE(dequantized.ready()) << dequantized.error;
  const text_model::arguments expected = dequantized.run(inputs);
  // runs is text that must occur among the kernel names: LSTM for the layer's own kernel, WHILE
  // for a loop over the steps. The loop is expected for known and for open state sizes.
  const struct { uint32_t predefined; const char *kernel, *units = "8"; } cases[] = {
      {0, "LSTM"}, {PredefinedOptimization::Quorlin, "WHILE"}, {PredefinedOptimization::Quorlin, "WHILE", "?"}};
  for (const auto& [predefined, runs, units] : cases) {
    model_settings settings;
    settings.optimization_preference = 1;
    settings.predefined_optimizations = predefined;
    text_model quantized(model_text(units, "5", predefined == 0), settings);
    ASSERT_TRUE(quantized.ready()) << quantized.error;
    EXPECT_NE(quantized.kernels().find(runs), std::string::npos) << quantized.kernels();
    EXPECT_TRUE(predefined || quantized.kernels().find("TRANSPOSE") == std::string::npos) << quantized.kernels();
    const text_model::arguments results = quantized.run(inputs);
    for (const char* name : {"y", "last", "cell"}) {
      ASSERT_TRUE(results.contains(name)) << quantized.error;
      // Between 0.5 and 1, fp16 values are 2^-11 or about 0.0005 apart, and rounding errors pass
      // from step to step, so the tolerance is far wider than in the fp32 tests.
      for (size_t i = 0; i < expected.at(name).values.size(); ++i)
        ASSERT_NEAR(results.at(name).values[i], expected.at(name).values[i], 4e-3f) << runs << name << i;
    }
  }
  model_settings quorlin;
  quorlin.optimization_preference = 1;
  quorlin.predefined_optimizations = PredefinedOptimization::Quorlin;
  // With 0 steps the loop has nothing to run. The call must still return results, though their
  // values aren't checked.
  text_model without_steps(model_text("?", "0"), quorlin);
  EXPECT_FALSE(without_steps.run({{"x", {{0, 2, 6}, {}}}, {"h", inputs["h"]}}).empty()) << without_steps.error;
}

}  // namespace
}  // namespace velt::test
