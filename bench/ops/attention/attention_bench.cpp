// Attention in graphs, with the shapes of text encoders, image transformers, and decoders. `of_dnnl` is the time of
// Debian's kernel library for deep learning divided by that of the model. The other library computes two matrix
// products with a softmax in between, always in fp32.
#include "bench/support/beside_copy.h"
#include "bench/support/dnnl.h"
#include "bench/support/model.h"

#include <benchmark/benchmark.h>

#include <cmath>
#include <functional>

namespace velt {
namespace {

// Times scaled dot product attention for a table of shapes, once as a graph that is generated as
// text and, with VELT_BENCH_DNNL, once as a chain of primitives built by hand. `measure_attention`
// prepares both before its loop and then alternates between them, so that a change in the load of
// the machine affects both. It keeps the best time of each for the ratio. Fields left out of a
// table row mean no mask and fp32; `type` only reaches the text of the graph.
struct attention_shape {
  const char* name;
  int64_t heads, width, queries, keys;                   // heads that share keys count as one head with more queries
  bool is_masked = false;
  const char* type = "fp32";
};

// The last row stands for 32 heads with one query each, where groups of 4 use the same keys: 8
// heads with 4 queries. Its multiply-accumulates equal those of 32 heads with 1 query over 4096
// keys, so the two times show what sharing keys saves.
constexpr attention_shape attention_shapes[] = {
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

// Each call of `add_argument` extends the text and `sizes` together, which keeps them in step. The
// mask must therefore be added between `k` and `q`. The first shape gives "k: fp32[12, 128, 64],
// q: fp32[12, 128, 64], v: fp32[12, 128, 64]". The mask has the type of the other inputs, so it is
// added to the scores, and it has no dimension for heads, which all share it.
std::unique_ptr<bench::model> make_model(const attention_shape& a, bool single_thread) {
  std::string arguments;
  std::vector<std::vector<int64_t>> sizes;               // in the order of the names of the inputs
  const auto add_argument = [&](const char* name, const std::vector<int64_t>& shape) {
    std::string text;
    for (const int64_t size : shape) text += (text.empty() ? "" : ", ") + std::to_string(size);
    arguments += (arguments.empty() ? "" : ", ") + std::string(name) + ": " + a.type + "[" + text + "]";
    sizes.push_back(shape);
  };
  add_argument("k", {a.heads, a.keys, a.width});
  if (a.is_masked) add_argument("m", {a.queries, a.keys});
  add_argument("q", {a.heads, a.queries, a.width});
  add_argument("v", {a.heads, a.keys, a.width});
  return std::make_unique<bench::model>(
      "function main(" + arguments + ") opset tza18 { y = scaled_dot_product_attention(query: q, key: k, value: v" +
          (a.is_masked ? ", attn_mask: m" : "") + ") return y }",
      sizes, single_thread);
}

#ifdef VELT_BENCH_DNNL
std::function<void()> make_dnnl_attention(const attention_shape& a) {
  using namespace dnnl;
  using tag = memory::format_tag;
  // With `acb` the last two dimensions are swapped in memory. The keys are thus a matrix of width
  // x keys for the product, yet stored position by position like the values, and no transposition
  // has to be timed.
  const auto describe_matrices = [](int64_t heads, int64_t rows, int64_t columns, tag layout = tag::abc) {
    return memory::desc({heads, rows, columns}, memory::data_type::f32, layout);
  };
  // Allocates a buffer and fills it with ones. As a mask, ones shift all scores of a row equally:
  // the addition costs its time, but the softmax gives the same result.
  const auto make_memory = [](const memory::desc& desc) {
    memory result(desc, bench::dnnl_engine());
    std::fill_n(static_cast<float*>(result.get_data_handle()), desc.get_size() / sizeof(float), 1.0f);
    return result;
  };
  // The mask has a copy for each head, since a mask that is broadcast would select an implementation without vector
  // instructions.
  const memory queries = make_memory(describe_matrices(a.heads, a.queries, a.width)),
               keys = make_memory(describe_matrices(a.heads, a.width, a.keys, tag::acb)),
               values = make_memory(describe_matrices(a.heads, a.keys, a.width)),
               scores = make_memory(describe_matrices(a.heads, a.queries, a.keys)),
               mask = make_memory(scores.get_desc()), out = make_memory(describe_matrices(a.heads, a.queries, a.width));
  primitive_attr score_attributes;
  // Mask 0 means one factor for the whole output. For a width of 64 it is 1 / 8. The post-op below
  // then adds the mask to the scaled scores, as attention requires.
  score_attributes.set_output_scales(0, {1 / std::sqrt(static_cast<float>(a.width))});
  if (a.is_masked) {
    post_ops add;
    add.append_binary(algorithm::binary_add, mask.get_desc());
    score_attributes.set_post_ops(add);
  }
  const matmul multiply_keys(
      {{queries.get_desc(), keys.get_desc(), scores.get_desc()}, score_attributes, bench::dnnl_engine()}),
      multiply_values({{scores.get_desc(), values.get_desc(), out.get_desc()}, bench::dnnl_engine()});
  // Axis 2 runs over the keys, so the weights of each query sum to 1. Source and destination are
  // the same memory when it runs.
  const softmax_forward apply_softmax({{prop_kind::forward_inference, scores.get_desc(), 2}, bench::dnnl_engine()});
  // The closure copies the primitives and memory objects. These are reference-counted handles, so
  // the buffers live as long as the returned function.
  return [=] {
    bench::run_dnnl(multiply_keys, {{DNNL_ARG_SRC, queries}, {DNNL_ARG_WEIGHTS, keys}, {DNNL_ARG_DST, scores},
                            {DNNL_ARG_ATTR_MULTIPLE_POST_OP(0) | DNNL_ARG_SRC_1, mask}});
    bench::run_dnnl(apply_softmax, {{DNNL_ARG_SRC, scores}, {DNNL_ARG_DST, scores}});
    bench::run_dnnl(multiply_values, {{DNNL_ARG_SRC, scores}, {DNNL_ARG_WEIGHTS, values}, {DNNL_ARG_DST, out}});
  };
}
#endif

void measure_attention(benchmark::State& state, const attention_shape& a, bool single_thread) {
  const auto model = make_model(a, single_thread);
  // Zero means failure here. This first run also keeps one-time costs out of the measurement.
  if (model->run() == 0) return state.SkipWithError("the model failed");
  // Measures for 30 ms, so that the threads of the other library, which spin for a while after each call, go to sleep.
  const auto measure_min_time = [](auto&& run) {
    double best = 1e9, total = 0;
    // Runs at least once: a call of 8 ms is repeated four times, one of 50 ms isn't repeated.
    while (total < 0.03) {
      const double time = bench::measure_seconds(run);
      total += time, best = std::min(best, time);
    }
    return best;
  };
  // 1e9 seconds stands for "not measured". Without the other library `dnnl_best` keeps that value,
  // and the ratio is left out at the end.
  double best = 1e9, dnnl_best = 1e9;
#ifdef VELT_BENCH_DNNL
  omp_set_num_threads(single_thread ? 1 : omp_get_num_procs());
  const std::function<void()> dnnl_attention = make_dnnl_attention(a);
#endif
  for (auto _ : state) {
#ifdef VELT_BENCH_DNNL
    dnnl_best = std::min(dnnl_best, measure_min_time(dnnl_attention));
#endif
    const double time = measure_min_time([&] { model->run(); });
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  // Two products of heads * queries * keys * width multiply-accumulates, with 2 operations each,
  // hence the 4; the softmax isn't counted. "text of 128" has 12 * 128 * 128 * 64 = 12.6 million
  // per product, so a best time of 1 ms gives 50 GFLOP/s.
  state.counters["GFLOP/s"] = 4e-9 * static_cast<double>(a.heads * a.queries * a.keys * a.width) / best;
  if (dnnl_best < 1e9) state.counters["of_dnnl"] = dnnl_best / best;
}

// The number of iterations is fixed because each one reports the time of a single run but takes at
// least 30 ms per library. To collect half a second from runs of 1 ms, the framework would need
// 500 iterations, or 30 s with both libraries.
const int registered = [] {
  for (const bool single_thread : {true, false})
    for (const attention_shape& a : attention_shapes)
      benchmark::RegisterBenchmark((std::string(a.name) + (single_thread ? "/one_thread" : "/all_threads")).c_str(),
                                   [=](benchmark::State& state) { measure_attention(state, a, single_thread); })
          ->Iterations(10)
          ->UseManualTime()
          ->Unit(benchmark::kMillisecond);
  return 0;
}();

}  // namespace
}  // namespace velt
