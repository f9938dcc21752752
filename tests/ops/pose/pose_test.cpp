/*
 * Checks that a recurrent pose network gives the same answers as a compiled model of separate
 * operations, as a model fused into the VIO_POSE kernel, and through direct calls on a prepared
 * weight blob. make_model writes the network as text, which the tests compile, parse into tensors,
 * or alter by text replacement to get variants that must not fuse or must be refused. A blob has
 * to be initialized before VELTPoseExecute can use it, and h and c carry the state from one step
 * to the next.
 */
#include "ops/pose/pose_net.h"
#include "tests/support/messages.h"
#include "tests/support/text_model.h"

#include <gmock/gmock.h>
#include <velt/pose.h>
#include <velt/velt.hpp>

#include <cmath>
#include <limits>
#include <random>

namespace velt::test {
namespace {

// The second number is the width of the first encoder layer, so encoder_0_bias is fp32[64] in the
// small network. A cell computes its four gates together, so concat_5 has 4 * 96 = 384 rows there.
constexpr pose_sizes large = {12, 128, 192, 48}, small = {12, 64, 96, 48};

const model_settings pose_settings = [] {
  model_settings settings;
  settings.predefined_optimizations = 0x14eb0efa;
  return settings;
}();

std::string replace_all(std::string text, const std::string& pattern, const std::string& replacement) {
  // Moving past the inserted text keeps the loop finite when the replacement contains the pattern,
  // as when d3 is appended to the returned values. The pattern must not be empty, since that would
  // match at every position.
  for (size_t position = 0; (position = text.find(pattern, position)) != std::string::npos;
       position += replacement.size())
    text.replace(position, pattern.size(), replacement);
  return text;
}

// Returns the network with random weights, as a model of separate operations.
std::string make_model(const pose_sizes& sizes) {
  std::string text = "function main(x: fp32[1, 1, X], h: fp32[2, 1, H], c: fp32[2, 1, H]) opset tza18 {\n";
  std::mt19937 random(7);
  for (const auto& [name, outputs, inputs] : pose_tensors) {
    // A bias has no second dimension, but the loop below still multiplies by columns, so sizes has
    // to yield 1 for pose_dimension::none.
    const size_t rows = sizes[outputs], columns = sizes[inputs];
    text += std::string("const ") + name + " = fp32[" + std::to_string(rows) +
            (inputs == pose_dimension::none ? "]{" : ", " + std::to_string(columns) + "]{");
    for (size_t i = 0; i < rows * columns; ++i) {
      // Values from -150 to 150 are written as thousandths. For -7, 1000 + 7 gives 1007, and
      // dropping the first digit keeps the leading zeros, so the text is -0.007.
      const int value = static_cast<int>(random() % 301) - 150;
      text +=
          std::string(i ? ", " : "") + (value < 0 ? "-0." : "0.") + std::to_string(1000 + std::abs(value)).substr(1);
    }
    text += "}\n";
  }
  text += R"(
    e0 = linear(x: x, weight: encoder_0_weight, bias: encoder_0_bias)
    e1 = relu(x: e0)
    e2 = linear(x: e1, weight: encoder_2_weight, bias: encoder_2_bias)
    new_h0 = relu(x: e2)
    h1, h2 = split(x: h, num_splits: 2, axis: 0)
    c1, c2 = split(x: c, num_splits: 2, axis: 0))";
  // Template of one LSTM cell: # is the layer, % the hidden value it reads, and A, B and C are the
  // numbers of its concat tensors. Layer 1 reads new_h0 with weight concat_1 and bias concat_0,
  // and its old state with concat_2. Layer 2 reads new_h1, the output of layer 1.
  const std::string cell = R"(
    from_input# = linear(x: new_h%, weight: concat_B, bias: concat_A)
    from_state# = linear(x: h#, weight: concat_C)
    gates# = add(x: from_input#, y: from_state#)
    i#, f#, o#, g# = split(x: gates#, num_splits: 4, axis: 2)
    si# = sigmoid(x: i#)
    sf# = sigmoid(x: f#)
    so# = sigmoid(x: o#)
    tg# = tanh(x: g#)
    kept# = mul(x: sf#, y: c#)
    added# = mul(x: si#, y: tg#)
    new_c# = add(x: kept#, y: added#)
    t# = tanh(x: new_c#)
    new_h# = mul(x: t#, y: so#))";
  for (const std::array<const char*, 5> names : {std::array{"1", "0", "0", "1", "2"}, {"2", "1", "3", "4", "5"}}) {
    const char* const marks[] = {"#", "%", "A", "B", "C"};
    std::string copy = cell;
    for (size_t i = 0; i < 5; ++i) copy = replace_all(copy, marks[i], names[i]);
    text += copy;
  }
  text += R"(
    d0 = linear(x: new_h2, weight: decoder_1_weight, bias: decoder_1_bias)
    d1 = relu(x: d0)
    d2 = linear(x: d1, weight: decoder_3_weight, bias: decoder_3_bias)
    d3 = relu(x: d2)
    var_58 = linear(x: d3, weight: decoder_5_weight, bias: decoder_5_bias)
    var_36 = concat(values: (new_h1, new_h2), axis: 0)
    var_37 = concat(values: (new_c1, new_c2), axis: 0)
    return var_36, var_37, var_58
})";
  return replace_all(replace_all(text, "X]", std::to_string(sizes.input) + "]"), "H]",
                     std::to_string(sizes.state) + "]");
}

// Memory for a blob. It is filled with NaNs, so that any read of an uninitialized value changes the results.
struct blob_memory {
  blob_memory() { std::fill_n(data, size, std::numeric_limits<float>::quiet_NaN()); }
  ~blob_memory() { std::free(data); }
  static constexpr size_t size = VELTPose_C_allocation_size_bytes / sizeof(float);
  float* const data = static_cast<float*>(std::aligned_alloc(256, VELTPose_C_allocation_size_bytes));
};

void expect_near(const std::vector<float>& a, const std::vector<float>& b) {
  ASSERT_EQ(a.size(), b.size());
  for (size_t i = 0; i < a.size(); ++i) ASSERT_NEAR(a[i], b[i], 2e-6) << i;
}

TEST(Pose, GivesOneAnswerFromBlobAndGraphAndThatOfItsModel) {
  for (const pose_sizes& sizes : {small, large}) {
    const std::string text = make_model(sizes);
    const QEF::Parsed program = QEF::parse("qef 1\n" + text);
    ASSERT_TRUE(program.program) << program.error;
    const blob_memory blob;
    ASSERT_EQ(PoseInitFromQEF(blob.data, program.program.get()), 0);
    const blob_memory from_pointers;
    std::array<const float*, pose_tensor_count> tensors;
    const auto operations = program.program->GetFunctions().begin()->second->GetBlock().GetOperations();
    // make_model writes the constants first, in the order of pose_tensors, so operation i holds
    // tensor i. The initializer takes the pointers as separate arguments in that same order.
    for (size_t i = 0; i < tensors.size(); ++i)
      tensors[i] = operations[i]->GetAttribute("val").AsTensor().GetDataView<float>().data();
    const auto init = sizes.state == large.state ? VELTPoseInitFromPointers : VELTPose384InitFromPointers;
    ASSERT_EQ(std::apply([&](auto... each) { return init(from_pointers.data, each...); }, tensors), 0);
    text_model plain(text), fused(text, pose_settings);
    ASSERT_TRUE(plain.ready() && fused.ready()) << plain.error << fused.error;
    EXPECT_EQ(fused.kernels(), "VIO_POSE");

    std::vector<float> x(sizes.input);
    for (size_t i = 0; i < x.size(); ++i) x[i] = std::sin(static_cast<float>(i));
    const auto units = static_cast<int64_t>(sizes.state);
    std::vector<float> h(2 * sizes.state), c(2 * sizes.state), y(sizes.output);
    // The states start at zero, so the weights applied to the old state add nothing in step 0.
    // Only the later steps, which feed the states back, bring those weights into the result.
    for (int step = 0; step < 3; ++step) {
      const text_model::arguments in = {{"x", {{1, 1, 12}, x}}, {"h", {{2, 1, units}, h}}, {"c", {{2, 1, units}, c}}};
      // Both models need the old h and c, so they run before VELTPoseExecute, which writes the new
      // states over its inputs.
      auto expected = plain.run(in), got = fused.run(in);
      float* const weights = step == 1 ? from_pointers.data : blob.data;
      ASSERT_EQ(VELTPoseExecute(h.data(), c.data(), y.data(), h.data(), c.data(), x.data(), weights), 0);
      // The fused kernel and the direct call must agree exactly, while the separate operations
      // only have to come within a small tolerance. A NaN from the blob fails here too, because
      // NaN is unequal even to itself.
      EXPECT_EQ(got["var_36"].values, h);
      EXPECT_EQ(got["var_37"].values, c);
      EXPECT_EQ(got["var_58"].values, y);
      expect_near(expected["var_36"].values, h);
      expect_near(expected["var_37"].values, c);
      expect_near(expected["var_58"].values, y);
    }
  }
}

TEST(Pose, MarksWeightsForVxa) {
  const std::string text = make_model(small);
  model_settings device_settings = pose_settings;
  device_settings.target = 2004;
  constexpr uint32_t mark = 0xaab87a74;
  for (const bool on_device : {false, true}) {
    const text_model model(text, on_device ? device_settings : pose_settings);
    const velt_graph_t graph = model.graph();
    ASSERT_TRUE(graph.data) << model.error;
    EXPECT_EQ(memmem(graph.data, graph.size, &mark, sizeof mark) != nullptr, on_device);
  }
}

// Models that differ from the network must be compiled as usual.
TEST(Pose, LeavesOtherModelsAlone) {
  const std::string text = make_model(small);
  // The first row renames concat_3 in both its definition and its use, so the model stays valid
  // and only the expected name is gone. The third returns a value from between two decoder layers.
  const struct { const char *what, *with; } cases[] = {
      {"concat_3", "concat_9"},                                  // missing tensor
      {"x: fp32[1, 1, 12]", "x: fp32[3, 1, 12]"},                // several time steps
      {"return var_36, var_37, var_58", "return var_36, var_37, var_58, d3"},
      // another state, which the model could write
      {"x: fp32[1, 1, 12]", "seen: state(fp32[1]), x: fp32[1, 1, 12]"},
  };
  for (const auto& [what, with] : cases) {
    text_model model(replace_all(text, what, with), pose_settings);
    ASSERT_TRUE(model.ready()) << what << model.error;
    EXPECT_THAT(model.kernels(), ::testing::Not(::testing::HasSubstr("VIO_POSE"))) << what;
  }
  model_settings in_fp16 = pose_settings;
  in_fp16.downconvert_mode = VELTDataTypeFloat16;
  const text_model halves(text, in_fp16);
  EXPECT_TRUE(halves.ready()) << halves.error;
}

TEST(Pose, TakesOneStepAtATime) {
  text_model model(replace_all(make_model(small), "x: fp32[1,", "x: fp32[?,"), pose_settings);
  ASSERT_EQ(model.kernels(), "VIO_POSE") << model.error;
  const fp32_tensor state = {{2, 1, 96}, std::vector<float>(192)};
  // The number of steps is unknown at compile time, so the model still fuses and the limit applies
  // at run time: three steps give an empty result.
  for (const int64_t steps : {1, 3}) {
    const fp32_tensor x = {{steps, 1, 12}, std::vector<float>(size_t(12 * steps))};
    EXPECT_EQ(model.run({{"x", x}, {"h", state}, {"c", state}}).empty(), steps > 1) << model.error;
  }
}

TEST(Pose, RefusesBlobsAndModelsThatDontFit) {
  const blob_memory blob;
  LogCapture log;
  const auto execute = [](float* memory) {
    float none[1];
    return VELTPoseExecute(none, none, none, none, none, none, memory);
  };
  // Four floats are 16 bytes, which breaks the 256-byte alignment. Such a pointer is reported with
  // the same message as a null one.
  for (float* const wrong : {static_cast<float*>(nullptr), blob.data + 4}) {
    EXPECT_EQ(execute(wrong), -1);
    EXPECT_EQ(log.take(), "VELT Pose Execute: blob memory is NULL");
  }
  EXPECT_EQ(execute(blob.data), -1);                             // uninitialized blob
  EXPECT_EQ(log.take(), "");

  const std::string model = make_model(small),
                    text = "qef 1\n" + model.substr(0, model.find("e0 =")) + "y = relu(x: x) return y }";
  // The last two rows give a tensor a wrong shape with a single 0 and hand its old values to a new
  // constant, so the text still parses. encoder_0_bias then has 96 elements instead of 64.
  const struct { const char *what, *with, *message; } cases[] = {
      {"concat_3", "concat_9", "velt::PoseInitFromQEF(): QEF file does not contain expected tensor 'concat_3'"},
      {"encoder_0_bias = fp32[64]{", "encoder_0_bias = fp32[96]{0} const first = fp32[64]{",
       "unexpected tensor sizes\n"},
      {"concat_5 = fp32[384, 96]{", "concat_5 = fp32[1]{0} const rest = fp32[384, 96]{", "unexpected tensor sizes\n"},
  };
  for (const auto& [what, with, message] : cases) {
    const QEF::Parsed program = QEF::parse(replace_all(text, what, with));
    ASSERT_TRUE(program.program) << what << program.error;
    EXPECT_EQ(PoseInitFromQEF(blob.data, program.program.get()), -1) << what;
    EXPECT_EQ(log.take(), message);
  }
  const QEF::Parsed program = QEF::parse(text);
  EXPECT_EQ(PoseInitFromQEF(blob.data + 4, program.program.get()), -1);
  EXPECT_THAT(log.take(), ::testing::HasSubstr("256B alignment"));
  // This is the first float of the refused memory, and it still holds the NaN from blob_memory.
  EXPECT_TRUE(std::isnan(blob.data[4]));
}

}  // namespace
}  // namespace velt::test
