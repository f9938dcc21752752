// An LSTM of 512 units over 50 steps: as a graph, as a classic layer, and by a library whose weights are packed
// beforehand.
#include "bench/support/dnnl.h"
#include "bench/support/model.h"

#include <benchmark/benchmark.h>

namespace velt {
namespace {

constexpr int64_t units = 512, steps = 50;

void report(benchmark::State& state, int64_t batch) {
  const double products = static_cast<double>(2 * units * 4 * units * batch * steps);
  state.counters["GFLOP/s"] = benchmark::Counter(2e-9 * products, benchmark::Counter::kIsIterationInvariantRate);
}

void graph(benchmark::State& state, int64_t batch, size_t threads) {
  const std::string n = std::to_string(batch);
  bench::model subject("function main(x: fp32[50, " + n + ", 512], h: fp32[" + n + ", 512]) opset tza18 { y, a, b = "
                       "lstm(x: x, initial_h: h, initial_c: h, weight_ih: fp32[2048, 512]{0.01}, "
                       "weight_hh: fp32[2048, 512]{0.01}, output_sequence: true) return y }",
                       {{batch, units}, {steps, batch, units}}, threads == 1);       // by name
  if (subject.run() == 0) return state.SkipWithError("the model failed");
  for (auto _ : state) subject.run();
  report(state, batch);
}

void classic(benchmark::State& state, int64_t batch, size_t threads) {
  std::vector<float> weights(units * units, 0.01f), x(static_cast<size_t>(steps * batch * units), 1), y(x.size());
  lstm_layer_parameters layer{};
  layer.input_size = layer.hidden_size = units;
  layer.batch_size = static_cast<uint64_t>(batch), layer.seq_len = steps;
  layer.lstm_flags = VELTLSTMFlagDefaultActivations;
  const auto place = [](VELTNDArrayDescriptor& to, std::vector<float>& data) {
    to.data = data.data(), to.data_type = VELTDataTypeFloat32;
  };
  place(layer.input_descriptor.data_desc, x), place(layer.output_descriptor.data_desc, y);
  for (lstm_gate_parameters* gate :
       {&layer.input_gate, &layer.forget_gate, &layer.candidate_gate, &layer.output_gate})
    place(gate->input_weights[0], weights), place(gate->recurrent_weights, weights);
  const filter_parameters parameters = {0, threads, nullptr, nullptr};
  for (auto _ : state) VELTDirectApplyLSTMBatchTrainingCaching(&layer, &parameters, nullptr, 0);
  report(state, batch);
}

#ifdef VELT_BENCH_DNNL
void theirs(benchmark::State& state, int64_t batch, size_t threads) {
  using namespace dnnl;
  using tag = memory::format_tag;
  constexpr auto f32 = memory::data_type::f32;
  omp_set_num_threads(static_cast<int>(threads));
  const memory::desc sequence({steps, batch, units}, f32, tag::tnc), last({1, 1, batch, units}, f32, tag::ldnc),
      any({1, 1, units, 4, units}, f32, tag::any), plain({1, 1, units, 4, units}, f32, tag::ldigo),
      bias({1, 1, 4, units}, f32, tag::ldgo);
  const lstm_forward::primitive_desc work(
      lstm_forward::desc(prop_kind::forward_inference, rnn_direction::unidirectional_left2right, sequence, last, last,
                         any, any, bias, sequence, last, last),
      bench::dnnl_engine());
  const auto make = [](const memory::desc& desc) {
    memory result(desc, bench::dnnl_engine());
    std::fill_n(static_cast<float*>(result.get_data_handle()), desc.get_size() / sizeof(float), 0.01f);
    return result;
  };
  const auto weights = [&](const memory::desc& desc) {
    memory given = make(plain), result(desc, bench::dnnl_engine());
    reorder(given, result).execute(bench::dnnl_stream(), given, result);
    bench::dnnl_stream().wait();
    return result;
  };
  const std::unordered_map<int, memory> operands = {{DNNL_ARG_SRC_LAYER, make(sequence)},
                                                    {DNNL_ARG_SRC_ITER, make(last)},
                                                    {DNNL_ARG_SRC_ITER_C, make(last)},
                                                    {DNNL_ARG_WEIGHTS_LAYER, weights(work.weights_layer_desc())},
                                                    {DNNL_ARG_WEIGHTS_ITER, weights(work.weights_iter_desc())},
                                                    {DNNL_ARG_BIAS, make(bias)},
                                                    {DNNL_ARG_DST_LAYER, make(sequence)},
                                                    {DNNL_ARG_DST_ITER, make(last)},
                                                    {DNNL_ARG_DST_ITER_C, make(last)}};
  const lstm_forward layer(work);
  for (auto _ : state) bench::run_dnnl(layer, operands);
  report(state, batch);
}
#endif

const int registered = [] {
  for (const size_t threads : {1, 8})
    for (const int64_t batch : {1, 16, 64}) {
      const std::string name = "batch " + std::to_string(batch) + " threads " + std::to_string(threads);
      const auto add = [&](const char* who, auto run) {
        benchmark::RegisterBenchmark((name + "/" + who).c_str(), run, batch, threads)
            ->UseRealTime()
            ->Unit(benchmark::kMillisecond);
      };
      add("graph", graph);
      add("classic", classic);
#ifdef VELT_BENCH_DNNL
      add("dnnl", theirs);
#endif
    }
  return 0;
}();

}  // namespace
}  // namespace velt
