// An LSTM with 512 units and 50 steps, as a graph and as a classic layer, compared with Debian's kernel library for
// deep learning (`dnnl`), whose weights are packed before the measurement.
#include "bench/support/dnnl.h"
#include "bench/support/model.h"

#include <benchmark/benchmark.h>

namespace velt {
namespace {

// Three implementations run an LSTM of the same size for each combination of batch size and thread
// count, and they share one formula for the work, so their rates are comparable. Each prepares its
// operands before the timed loop and then repeats the same call on them. The values of the
// operands differ between implementations, but the amount of arithmetic counted doesn't depend on
// them.
constexpr int64_t units = 512, steps = 50;

void report(benchmark::State& state, int64_t batch) {
  // Each of the four gates multiplies an input matrix and a recurrent matrix of 512 x 512 for
  // every row and step. For a batch of 1 that is 2 * 4 * 512 * 512 * 50 = 104,857,600
  // multiply-accumulates, or about 0.21 GFLOP. Biases and activations aren't counted.
  const double macs = static_cast<double>(2 * units * 4 * units * batch * steps);
  // The counter holds the work of one iteration. The flag multiplies it by the number of
  // iterations and divides by the time.
  state.counters["GFLOP/s"] = benchmark::Counter(2e-9 * macs, benchmark::Counter::kIsIterationInvariantRate);
}

void run_graph(benchmark::State& state, int64_t batch, size_t threads) {
  const std::string n = std::to_string(batch);
  // The sizes in this text are literals: 50 is `steps`, 512 is `units`, and 2048 is four gates of
  // `units` rows. They must change together with the constants. One input h serves as both the
  // initial hidden state and the initial cell state.
  bench::model model("function main(x: fp32[50, " + n + ", 512], h: fp32[" + n + ", 512]) opset tza18 { y, a, b = "
                     "lstm(x: x, initial_h: h, initial_c: h, weight_ih: fp32[2048, 512]{0.01}, "
                     "weight_hh: fp32[2048, 512]{0.01}, output_sequence: true) return y }",
                     {{batch, units}, {steps, batch, units}}, threads == 1);         // sorted by name: h, x
  // A first run outside the loop detects failure and keeps one-time work of that run out of the
  // measurement. The model only learns whether `threads` is 1, not the count itself.
  if (model.run() == 0) return state.SkipWithError("the model failed");
  for (auto _ : state) model.run();
  report(state, batch);
}

void run_classic_layer(benchmark::State& state, int64_t batch, size_t threads) {
  std::vector<float> weights(units * units, 0.01f), x(static_cast<size_t>(steps * batch * units), 1), y(x.size());
  lstm_layer_parameters layer{};
  layer.input_size = layer.hidden_size = units;
  layer.batch_size = static_cast<uint64_t>(batch), layer.seq_len = steps;
  layer.lstm_flags = VELTLSTMFlagDefaultActivations;
  const auto set_data = [](VELTNDArrayDescriptor& descriptor, std::vector<float>& data) {
    descriptor.data = data.data(), descriptor.data_type = VELTDataTypeFloat32;
  };
  set_data(layer.input_descriptor.data_desc, x), set_data(layer.output_descriptor.data_desc, y);
  // All eight weight matrices point to the same 512 x 512 vector, so this layer touches less
  // weight memory than one with separate matrices. Descriptors only refer to the vectors, which
  // live until the function returns.
  for (lstm_gate_parameters* gate :
       {&layer.input_gate, &layer.forget_gate, &layer.candidate_gate, &layer.output_gate})
    set_data(gate->input_weights[0], weights), set_data(gate->recurrent_weights, weights);
  const filter_parameters parameters = {0, threads, nullptr, nullptr};
  for (auto _ : state) VELTDirectApplyLSTMBatchTrainingCaching(&layer, &parameters, nullptr, 0);
  report(state, batch);
}

#ifdef VELT_BENCH_DNNL
void run_dnnl(benchmark::State& state, int64_t batch, size_t threads) {
  using namespace dnnl;
  using tag = memory::format_tag;
  constexpr auto f32 = memory::data_type::f32;
  omp_set_num_threads(static_cast<int>(threads));
  // Weight dimensions are layers, directions, inputs, gates and outputs. `any_weights` lets the
  // library choose a layout, while `plain_weights` describes the ordinary one from which they are
  // converted.
  const memory::desc sequence_desc({steps, batch, units}, f32, tag::tnc),
      state_desc({1, 1, batch, units}, f32, tag::ldnc), any_weights({1, 1, units, 4, units}, f32, tag::any),
      plain_weights({1, 1, units, 4, units}, f32, tag::ldigo), bias_desc({1, 1, 4, units}, f32, tag::ldgo);
  const lstm_forward::primitive_desc plan(
      lstm_forward::desc(prop_kind::forward_inference, rnn_direction::unidirectional_left2right, sequence_desc,
                         state_desc, state_desc, any_weights, any_weights, bias_desc, sequence_desc, state_desc,
                         state_desc),
      bench::dnnl_engine());
  const auto make_memory = [](const memory::desc& desc) {
    memory result(desc, bench::dnnl_engine());
    std::fill_n(static_cast<float*>(result.get_data_handle()), desc.get_size() / sizeof(float), 0.01f);
    return result;
  };
  const auto make_weights = [&](const memory::desc& desc) {
    // The plain memory is local to this function, so the reorder has to finish before it returns;
    // hence the wait.
    memory plain = make_memory(plain_weights), result(desc, bench::dnnl_engine());
    reorder(plain, result).execute(bench::dnnl_stream(), plain, result);
    bench::dnnl_stream().wait();
    return result;
  };
  // Weights must have the layouts that the plan chose, so their descriptors come from the plan.
  // The other operands use the fixed layouts given to it.
  const std::unordered_map<int, memory> operands = {{DNNL_ARG_SRC_LAYER, make_memory(sequence_desc)},
                                                    {DNNL_ARG_SRC_ITER, make_memory(state_desc)},
                                                    {DNNL_ARG_SRC_ITER_C, make_memory(state_desc)},
                                                    {DNNL_ARG_WEIGHTS_LAYER, make_weights(plan.weights_layer_desc())},
                                                    {DNNL_ARG_WEIGHTS_ITER, make_weights(plan.weights_iter_desc())},
                                                    {DNNL_ARG_BIAS, make_memory(bias_desc)},
                                                    {DNNL_ARG_DST_LAYER, make_memory(sequence_desc)},
                                                    {DNNL_ARG_DST_ITER, make_memory(state_desc)},
                                                    {DNNL_ARG_DST_ITER_C, make_memory(state_desc)}};
  const lstm_forward primitive(plan);
  for (auto _ : state) bench::run_dnnl(primitive, operands);
  report(state, batch);
}
#endif

const int registered = [] {
  for (const size_t threads : {1, 8})
    for (const int64_t batch : {1, 16, 64}) {
      const std::string name = "batch " + std::to_string(batch) + " threads " + std::to_string(threads);
      // Names look like "batch 16 threads 8/graph", which groups the implementations of one
      // configuration. Real time is used since work may run on several threads.
      const auto add_benchmark = [&](const char* implementation, auto run) {
        benchmark::RegisterBenchmark((name + "/" + implementation).c_str(), run, batch, threads)
            ->UseRealTime()
            ->Unit(benchmark::kMillisecond);
      };
      add_benchmark("graph", run_graph);
      add_benchmark("classic", run_classic_layer);
#ifdef VELT_BENCH_DNNL
      add_benchmark("dnnl", run_dnnl);
#endif
    }
  return 0;
}();

}  // namespace
}  // namespace velt
