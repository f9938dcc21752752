// Einsum on one thread, beside a plain matrix product of as many sums: `of_gemm` is that one's best time over einsum's.
#include "bench/support/beside_gemm.h"
#include "bench/support/model.h"

namespace velt {
namespace {

struct equation { const char* text; std::vector<std::vector<int64_t>> sizes; double products; };

std::string print(const std::vector<int64_t>& sizes) {
  std::string text;
  for (const int64_t n : sizes) text += (text.empty() ? "" : ", ") + std::to_string(n);
  return "fp32[" + text + "]";
}

void run_equation(benchmark::State& state, const equation& e) {
  const bool two = e.sizes.size() == 2;
  bench::model subject("function main(x: " + print(e.sizes[0]) + (two ? ", y: " + print(e.sizes[1]) : "") +
                           ") opset tza18 { z = einsum(values: " + (two ? "(x, y)" : "x") + ", equation: \"" + e.text +
                           "\") return z }",
                       e.sizes, true);
  if (subject.run() == 0) return state.SkipWithError("the model failed");
  bench::compare_with_gemm(state, e.products, 512, true, [&] { subject.run(); });
}

const int registered = [] {
  static const equation equations[] = {
      {"bij,bjk->bik", {{8, 512, 512}, {8, 512, 512}}, 8 * 0x1p27},        // matmul
      {"ibj,bjk->ibk", {{512, 8, 512}, {8, 512, 512}}, 8 * 0x1p27},        // strided matmul
      {"bij,jk->bik", {{8, 512, 512}, {512, 512}}, 8 * 0x1p27},            // the others: einsum
      {"ijb,jkb->ikb", {{512, 512, 8}, {512, 512, 8}}, 8 * 0x1p27},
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
    benchmark::RegisterBenchmark(each.text, run_equation, each)
        ->UseManualTime()
        ->Unit(benchmark::kMillisecond)
        ->MinTime(0.2);
  return 0;
}();

}  // namespace
}  // namespace velt
