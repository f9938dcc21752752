// Einsum on one thread. `of_gemm` is the minimum time of as many multiply-accumulates in a plain matrix product,
// divided by that of einsum.
#include "bench/support/beside_gemm.h"
#include "bench/support/model.h"

namespace velt {
namespace {

struct equation { const char* text; std::vector<std::vector<int64_t>> sizes; double macs; };

std::string describe_tensor(const std::vector<int64_t>& sizes) {
  std::string text;
  for (const int64_t n : sizes) text += (text.empty() ? "" : ", ") + std::to_string(n);
  return "fp32[" + text + "]";
}

void measure_equation(benchmark::State& state, const equation& e) {
  const bool has_two_inputs = e.sizes.size() == 2;
  bench::model model("function main(x: " + describe_tensor(e.sizes[0]) +
                         (has_two_inputs ? ", y: " + describe_tensor(e.sizes[1]) : "") +
                         ") opset tza18 { z = einsum(values: " + (has_two_inputs ? "(x, y)" : "x") + ", equation: \"" +
                         e.text + "\") return z }",
                     e.sizes, true);
  if (model.run() == 0) return state.SkipWithError("the model failed");
  bench::compare_with_gemm(state, e.macs, 512, true, [&] { model.run(); });
}

const int registered = [] {
  static const equation equations[] = {
      {"bij,bjk->bik", {{8, 512, 512}, {8, 512, 512}}, 8 * 0x1p27},        // compiled to a matmul
      {"ibj,bjk->ibk", {{512, 8, 512}, {8, 512, 512}}, 8 * 0x1p27},        // compiled to a matmul of strided operands
      // this and the following: compiled to an einsum
      {"bij,jk->bik", {{8, 512, 512}, {512, 512}}, 8 * 0x1p27},
      {"ijb,jkb->ikb", {{512, 512, 8}, {512, 512, 8}}, 8 * 0x1p27},
      {"bix,ioxs->boxs", {{50, 64, 256}, {64, 32, 256, 2}}, 50 * 0x1p20},
      {"bhid,bjd->bhij", {{4, 8, 256, 64}, {4, 256, 64}}, 32 * 0x1p22},
      {"ij,j->i", {{2048, 2048}, {2048}}, 0x1p22},
      {"ij,ij->i", {{2048, 2048}, {2048, 2048}}, 0x1p22},
      {"ij->i", {{2048, 2048}}, 0x1p22},
      {"ij->j", {{2048, 2048}}, 0x1p22},
      {"ij->", {{2048, 2048}}, 0x1p22},
      {"ijk->", {{16, 512, 512}}, 0x1p22},
      {"bij->b", {{16, 512, 512}}, 0x1p22},
  };
  for (const equation& each : equations)
    benchmark::RegisterBenchmark(each.text, measure_equation, each)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond)
        ->MinTime(0.2);
  return 0;
}();

}  // namespace
}  // namespace velt
