// Attention in graphs, as text encoders, image transformers and decoders have it. `of_dnnl` is the time of the best
// library over the model's: two products with a softmax between them, in fp32 also where the model has fp16.
#include "bench/support/beside_copy.h"
#include "bench/support/dnnl.h"
#include "bench/support/model.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <functional>

namespace velt {
namespace {

struct use {
  const char* name;
  int64_t heads, width, queries, keys;                   // heads that share keys are one with more queries
  bool is_masked = false;
  const char* type = "fp32";
};

constexpr use uses[] = {
    {"text of 128", 12, 64, 128, 128},
    {"text of 384, masked", 12, 64, 384, 384, true},
    {"text of 512", 12, 64, 512, 512},
    {"image of 14x14 and a class", 12, 64, 197, 197},
    {"1024 positions", 8, 64, 1024, 1024},
    {"1024 positions, masked", 8, 64, 1024, 1024, true},
    {"1024 positions, fp16", 8, 64, 1024, 1024, false, "fp16"},
    {"4096 positions", 8, 64, 4096, 4096},
    {"a step after 512", 32, 128, 1, 512},
    {"a step after 4096", 32, 128, 1, 4096},
    {"a step after 4096, fp16", 32, 128, 1, 4096, false, "fp16"},
    {"a step after 4096, 4 heads share keys", 8, 128, 4, 4096},
};

std::unique_ptr<bench::model> make_model(const use& u, bool single_thread) {
  std::string arguments;
  std::vector<std::vector<int64_t>> sizes;               // inputs have the order of their names
  const auto add = [&](const char* name, const std::vector<int64_t>& shape) {
    std::string text;
    for (const int64_t size : shape) text += (text.empty() ? "" : ", ") + std::to_string(size);
    arguments += (arguments.empty() ? "" : ", ") + std::string(name) + ": " + u.type + "[" + text + "]";
    sizes.push_back(shape);
  };
  add("k", {u.heads, u.keys, u.width});
  if (u.is_masked) add("m", {u.queries, u.keys});
  add("q", {u.heads, u.queries, u.width});
  add("v", {u.heads, u.keys, u.width});
  return std::make_unique<bench::model>(
      "function main(" + arguments + ") opset tza18 { y = scaled_dot_product_attention(query: q, key: k, value: v" +
          (u.is_masked ? ", attn_mask: m" : "") + ") return y }",
      sizes, single_thread);
}

#ifdef VELT_BENCH_DNNL
std::function<void()> make_dnnl(const use& u) {
  using namespace dnnl;
  using tag = memory::format_tag;
  const auto describe = [](int64_t heads, int64_t rows, int64_t columns, tag order = tag::abc) {
    return memory::desc({heads, rows, columns}, memory::data_type::f32, order);
  };
  const auto make = [](const memory::desc& desc) {
    memory result(desc, bench::dnnl_engine());
    std::fill_n(static_cast<float*>(result.get_data_handle()), desc.get_size() / sizeof(float), 1.0f);
    return result;
  };
  // One mask for all heads would take a road without vectors.
  const memory queries = make(describe(u.heads, u.queries, u.width)),
               keys = make(describe(u.heads, u.width, u.keys, tag::acb)),
               values = make(describe(u.heads, u.keys, u.width)), scores = make(describe(u.heads, u.queries, u.keys)),
               mask = make(scores.get_desc()), out = make(describe(u.heads, u.queries, u.width));
  primitive_attr scaled;
  scaled.set_output_scales(0, {1 / std::sqrt(static_cast<float>(u.width))});
  if (u.is_masked) {
    post_ops add;
    add.append_binary(algorithm::binary_add, mask.get_desc());
    scaled.set_post_ops(add);
  }
  const matmul first({{queries.get_desc(), keys.get_desc(), scores.get_desc()}, scaled, bench::dnnl_engine()}),
      last({{scores.get_desc(), values.get_desc(), out.get_desc()}, bench::dnnl_engine()});
  const softmax_forward weigh({{prop_kind::forward_inference, scores.get_desc(), 2}, bench::dnnl_engine()});
  return [=] {
    bench::run_dnnl(first, {{DNNL_ARG_SRC, queries}, {DNNL_ARG_WEIGHTS, keys}, {DNNL_ARG_DST, scores},
                            {DNNL_ARG_ATTR_MULTIPLE_POST_OP(0) | DNNL_ARG_SRC_1, mask}});
    bench::run_dnnl(weigh, {{DNNL_ARG_SRC, scores}, {DNNL_ARG_DST, scores}});
    bench::run_dnnl(last, {{DNNL_ARG_SRC, scores}, {DNNL_ARG_WEIGHTS, values}, {DNNL_ARG_DST, out}});
  };
}
#endif

void attend(benchmark::State& state, const use& u, bool single_thread) {
  const auto subject = make_model(u, single_thread);
  if (subject->run() == 0) return state.SkipWithError("the model failed");
  // Several runs of each in turn: the other's threads go to sleep meanwhile.
  const auto least = [](auto&& run) {
    double best = 1e9, all = 0;
    while (all < 0.03) {
      const double time = bench::seconds(run);
      all += time, best = std::min(best, time);
    }
    return best;
  };
  double best = 1e9, theirs = 1e9;
#ifdef VELT_BENCH_DNNL
  omp_set_num_threads(single_thread ? 1 : omp_get_num_procs());
  const std::function<void()> other = make_dnnl(u);
#endif
  for (auto _ : state) {
#ifdef VELT_BENCH_DNNL
    theirs = std::min(theirs, least(other));
#endif
    const double time = least([&] { subject->run(); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  state.counters["GFLOP/s"] = 4e-9 * static_cast<double>(u.heads * u.queries * u.keys * u.width) / best;
  if (theirs < 1e9) state.counters["of_dnnl"] = theirs / best;
}

const int registered = [] {
  for (const bool single_thread : {true, false})
    for (const use& u : uses)
      benchmark::RegisterBenchmark((std::string(u.name) + (single_thread ? "/one_thread" : "/all_threads")).c_str(),
                                   [=](benchmark::State& state) { attend(state, u, single_thread); })
          ->Iterations(10)
          ->UseManualTime()
          ->Unit(benchmark::kMillisecond);
  return 0;
}();

}  // namespace
}  // namespace velt
