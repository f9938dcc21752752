// GRU cells written as single operations, compared with the fused kernel that replaces them. Near misses of the
// pattern, which the kernel would compute wrongly, must not be fused.
#include "tests/support/fused_model.h"

#include "kernels/recurrent/gru_gates.h"
#include "tests/support/messages.h"

#include <velt/recurrent.h>

#include <cmath>

namespace velt::test {
namespace {

// results names the values that main returns. Returning a gate matters, because a fused kernel
// then has to write it as well as y.
std::string find_fused_kernels(const std::string& arguments, const std::string& body,
                               const std::string& results = "y") {
  fused_model_check check;
  check.settings.predefined_optimizations = PredefinedOptimization::WaveRNN;
  check.tolerance = 1e-6;
  return fused_kernels("function main(" + arguments + ") opset tza18 { " + body + " return " + results + " }", check);
}

const std::string cell_arguments = "ur: fp32[3, 9], ui: fp32[3, 9], rr: fp32[3, 9], ri: fp32[3, 9], "
                                   "er: fp32[3, 9], ei: fp32[3, 9], h: fp32[3, 9]";
// update_operations must define w, since the operations after it read w. With w = 1 - z the text
// computes y = (1 - z) * tanh(r * er + ei) + z * h, where r = sigmoid(rr + ri) and z = sigmoid(ur
// + ui).
std::string cell(const std::string& update_operations, const std::string& end = "") {
  return "a = add(x: rr, y: ri) r = sigmoid(x: a) b = add(x: ur, y: ui) z = sigmoid(x: b) c = mul(x: r, y: er) "
         "d = add(x: c, y: ei) e = tanh(x: d) " +
         update_operations + " n = mul(x: w, y: e) k = mul(x: z, y: h) y = add(x: n, y: k)" + end;
}

TEST(GruPattern, FitsWrittenCells) {
  EXPECT_EQ(find_fused_kernels(cell_arguments, cell("w = sub(x: 1.0, y: z)")), "GRU_FUSED");
  EXPECT_EQ(find_fused_kernels(cell_arguments, cell("w = sub(x: 1.0, y: z)"), "y, r, w"), "GRU_FUSED_TRAIN");
  // Neither 2 - z nor z - 1 is the complement of the gate. Searching for GRU alone also catches
  // the training kernel.
  for (const char* variant : {"w = sub(x: 2.0, y: z)", "w = sub(x: z, y: 1.0)"})
    EXPECT_EQ(find_fused_kernels(cell_arguments, cell(variant)).find("GRU"), std::string::npos) << variant;
  // Near misses: one gate is both reset and update gate, so the kernel would have to write it twice; and an operand
  // that depends on a gate.
  const std::string one_gate = "a = add(x: rr, y: ri) r = sigmoid(x: a) c = mul(x: r, y: er) d = add(x: c, y: ei) "
                               "e = tanh(x: d) w = sub(x: 1.0, y: r) n = mul(x: w, y: e) k = mul(x: r, y: h) "
                               "y = add(x: n, y: k)";
  // The first "y: ei" is the operand of d, which becomes add(x: c, y: c). c already contains the
  // reset gate, so this operand isn't known before the gate is computed.
  std::string own_operand = cell("w = sub(x: 1.0, y: z)");
  own_operand.replace(own_operand.find("y: ei"), 5, "y: c");
  for (const std::string& variant : {one_gate, own_operand})
    EXPECT_EQ(find_fused_kernels(cell_arguments, variant, "y, r, w").find("GRU"), std::string::npos) << variant;
}

TEST(GruPattern, FitsTheirGradients) {
  // q takes the place of a sigmoid's output, where the slope is q * (1 - q).
  const std::string slope = "s = sub(x: 1.0, y: q) t = mul(x: q, y: s) ",
                    arguments = "g: fp32[3, 9], e: fp32[3, 9], q: fp32[3, 9], w: fp32[3, 9], o: fp32[3, 9]";
  // This is g * (w - e) * q * (1 - q) in small steps. For g = 2, e = 1, w = 3 and q = 0.5, d is -2
  // + 6 = 4, t is 0.25 and y is 1.
  EXPECT_EQ(find_fused_kernels(
                arguments, slope + "a = mul(x: g, y: e) b = mul(x: a, y: -1.0) c = mul(x: g, y: w) d = add(x: b, y: c) "
                                   "y = mul(x: d, y: t)"),
            "GRU_FUSED_UPDATE_GATE_BACKWARD");
  // d is g * w * (1 - e * e), which contains the slope of tanh at output e. p and y both continue
  // from d, and all three are returned, so the kernel has three results.
  EXPECT_EQ(find_fused_kernels(arguments,
                               slope + "a = mul(x: g, y: w) b = square(x: e) c = sub(x: 1.0, y: b) d = mul(x: a, y: c) "
                                       "i = identity(x: d) p = mul(x: i, y: q) f = mul(x: i, y: o) y = mul(x: f, y: t)",
                               "y, d, p"),
            "GRU_FUSED_RESET_GATE_BACKWARD");
}

TEST(GruFunction, ComputesAStep) {
  constexpr size_t n = 13, batch = 2;
  std::vector<float> in(3 * n * batch), recurrent(in.size()), h(n * batch), out(h.size());
  for (size_t i = 0; i < in.size(); ++i)
    in[i] = std::sin(static_cast<float>(i)), recurrent[i] = 2 * std::cos(in[i] * 9);
  for (size_t i = 0; i < h.size(); ++i) h[i] = std::cos(static_cast<float>(i));
  // Strides stay 0, and the index computation below expects data without gaps, with the first size
  // varying fastest. The descriptor only points to the vector, which must outlive it.
  const auto describe = [](std::vector<float>& data, std::vector<size_t> sizes) {
    VELTNDArrayDescriptor d{};
    std::ranges::copy(sizes, d.size);
    d.data = data.data(), d.data_type = VELTDataTypeFloat32;
    return d;
  };
  const VELTNDArrayDescriptor y = describe(out, {n, batch}), state = describe(h, {n, batch}),
                              x = describe(in, {n, 3, batch}), r = describe(recurrent, {n, 3, batch});
  ASSERT_EQ(VELTFunctionGRUFusedGates(&y, &state, &x, &r), 0);
  for (size_t i = 0; i < out.size(); ++i) {
    // Each batch entry holds three gates of n values. For i = 15 the second entry starts at 39, so
    // first is 41, and gates 1 and 2 are at 54 and 67.
    const size_t first = i / n * 3 * n + i % n;
    const auto sum = [&](size_t g) {
      return static_cast<double>(in[first + g * n]) + static_cast<double>(recurrent[first + g * n]);
    };
    // The gates come as update, reset and candidate, unlike the weights of the gru layer, where
    // reset is first and update last.
    const double z = 1 / (1 + std::exp(-sum(0))), reset = 1 / (1 + std::exp(-sum(1))),
                 e = std::tanh(reset * static_cast<double>(recurrent[first + 2 * n]) +
                               static_cast<double>(in[first + 2 * n]));
    EXPECT_NEAR(static_cast<double>(out[i]), z * static_cast<double>(h[i]) + (1 - z) * e, 1e-6) << i;
  }

  // Each change is made to copies of valid descriptors, and the message must contain the numbers
  // that result. In the last case a batch stride of 20 can't hold 3 gates with a stride of 13,
  // which take 39 elements.
  const struct {
    void (*change)(VELTNDArrayDescriptor& y, VELTNDArrayDescriptor& x);
    const char* message;
  } cases[] = {{[](auto& d, auto&) { d.data = nullptr; }, "Output pointer is null"},
               {[](auto&, auto& d) { d.size[0] = 12; }, "Input vector size 12 foesn't match output vector size 13"},
               {[](auto&, auto& d) { d.size[1] = 4; }, "number of gates for Input 4 and Recurrent 3 doesn't match"},
               {[](auto&, auto& d) { d.data_type = VELTDataTypeFloat16; }, "Input data type doesn't match"},
               {[](auto& d, auto&) { d.size[1] = 3; }, "Hidden Input batch size 2 doesn't match output batch size 3"},
               {[](auto&, auto& d) { d.stride[1] = 13, d.stride[2] = 20; }, "Input batch stride 20 is small"}};
  LogCapture log;
  for (const auto& test_case : cases) {
    VELTNDArrayDescriptor result = y, input = x;
    test_case.change(result, input);
    EXPECT_EQ(VELTFunctionGRUFusedGates(&result, &state, &input, &r), -1);
    EXPECT_NE(log.take().find(test_case.message), std::string::npos) << test_case.message;
  }
}

}  // namespace
}  // namespace velt::test
