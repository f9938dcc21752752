// Matrix products in models, compared with `gemm` for the same matrices and threads. `of_gemm` is the minimum
// time of `gemm` divided by that of the model. The difference to 1 is the overhead of executing a graph.
#include "bench/support/beside_copy.h"
#include "bench/support/model.h"
#include "kernels/gemm/gemm.h"

namespace velt {
namespace {

// Each table entry becomes a benchmark whose iterations time a direct `gemm` call and then a run
// of a model built from text. Both multiply matrices of the same sizes, and the minimum of each
// time feeds the counters, so a few slow iterations don't distort the ratio. Only the model's time
// is handed to the framework as the iteration time.
struct product { const char* name; int64_t batch, m, n, k; bool is_y_shared = false, single_thread = true; };

std::string describe_tensor(const std::vector<int64_t>& sizes) {
  std::string text;
  for (const int64_t n : sizes) text += (text.empty() ? "" : ", ") + std::to_string(n);
  return "fp32[" + text + "]";
}

// Dimension 0 has stride 1, so row-major data of r x c elements is passed as c x r, which is its
// transpose. The view points into `data`, which must outlive it.
view make_matrix(std::vector<float>& data, int64_t rows, int64_t columns) {
  view v;
  v.rank = 2, v.size[0] = size_t(rows), v.size[1] = size_t(columns), v.stride[0] = 1, v.stride[1] = rows;
  v.data = data.data(), v.data_type = VELTDataTypeFloat32;
  return v;
}

void measure_product(benchmark::State& state, const product& p) {
  const std::vector<int64_t> x_sizes{p.batch, p.m, p.k},
      y_sizes = p.is_y_shared ? std::vector{p.k, p.n} : std::vector{p.batch, p.k, p.n};
  bench::model model("function main(x: " + describe_tensor(x_sizes) + ", y: " + describe_tensor(y_sizes) +
                         ") opset tza18 { z = matmul(x: x, y: y) return z }",
                     {x_sizes, y_sizes}, p.single_thread);
  if (model.run() == 0) return state.SkipWithError("the model failed");
  const auto make_operand = [&](int64_t rows, int64_t columns) {
    return std::vector<float>(size_t(p.batch * rows * columns), 1);
  };
  std::vector<float> x = make_operand(p.m, p.k), y = make_operand(p.k, p.n), z = make_operand(p.m, p.n);
  loop_nest<3> batch;
  // With a shared y, the rows of all batches follow each other in x: 8 batches of 64 rows become
  // one product with 512 rows, and the loop nest stays empty.
  const int64_t rows = p.is_y_shared ? p.batch * p.m : p.m;
  // These are the distances in elements from one product of the batch to the next, for z, y and x.
  if (!p.is_y_shared) batch.add_dimension(size_t(p.batch), {p.m * p.n, p.k * p.n, p.m * p.k});
  const auto multiply = [&] {
    // The views are transposes, so z = x * y is computed as z^T = y^T * x^T, and y comes first.
    gemm(make_matrix(y, p.n, p.k), make_matrix(x, p.k, rows), make_matrix(z, p.n, rows),
         {.batch = &batch, .threads = p.single_thread ? size_t{1} : 0});
  };
  double gemm_time = 1e9, best = 1e9;
  for (auto _ : state) {
    gemm_time = std::min(gemm_time, bench::measure_seconds(multiply));
    const double time = bench::measure_seconds([&] { model.run(); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  state.counters["best_us"] = best * 1e6;
  state.counters["GFLOP/s"] = 2e-9 * double(p.batch * p.m * p.n * p.k) / best;
  state.counters["of_gemm"] = gemm_time / best;
}

const int registered = [] {
  static const product products[] = {
      {"one 16 x 16 x 16", 1, 16, 16, 16},
      {"one 64 x 64 x 64", 1, 64, 64, 64},
      {"one 512 x 512 x 512", 1, 512, 512, 512},
      {"1000 of 32 x 32 x 32", 1000, 32, 32, 32},
      {"1000 of 32 x 32 x 32, threads", 1000, 32, 32, 32, false, false},
      {"8 x 64 rows of 512 x 512, threads", 8, 64, 512, 512, true, false},
      {"one 1024 x 1024 x 1024, threads", 1, 1024, 1024, 1024, false, false},
  };
  for (const product& each : products)
    benchmark::RegisterBenchmark(each.name, measure_product, each)
        ->UseManualTime()
        ->Unit(benchmark::kMicrosecond)
        ->MinTime(0.2);
  return 0;
}();

}  // namespace
}  // namespace velt
