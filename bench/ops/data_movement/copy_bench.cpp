// Conversions and transposes beside a plain copy of as many bytes on as many threads. The counter `of_copy` is the
// measure: the copy's best time over the function's, both taken in turns within one run.
#include "ops/data_movement/copy_plan.h"

#include "foundation/element.h"
#include "foundation/work_split.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstring>
#include <string>
#include <vector>

namespace velt {
namespace {

// Memory that was written before, so that no page is new.
struct memory {
  std::vector<std::byte> bytes;
  explicit memory(size_t n) : bytes(n + 64, std::byte{1}) {}
  std::byte* data() { return bytes.data() + (-reinterpret_cast<uintptr_t>(bytes.data()) & 63); }
};

template <class F> double seconds(F&& f) {
  const auto start = std::chrono::steady_clock::now();
  f();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

void copy_bytes(std::byte* to, const std::byte* from, size_t n, bool single_thread) {
  constexpr size_t piece = size_t{1} << 20;
  if (single_thread || n < 2 * piece) {
    std::memcpy(to, from, n);
    return;
  }
  parallel_apply((n - 1) / piece + 1, [&](size_t i) { std::memcpy(to + i * piece, from + i * piece, std::min(piece, n - i * piece)); });
}

// `bytes` are those that f reads and writes.
template <class F> void compare_with_copy(benchmark::State& state, size_t bytes, bool single_thread, F&& f) {
  memory from(bytes / 2), to(bytes / 2);
  double copy = 1e9, best = 1e9;
  for (auto _ : state) {
    copy = std::min(copy, seconds([&] { copy_bytes(to.data(), from.data(), bytes / 2, single_thread); }));
    const double time = seconds(f);
    best = std::min(best, time);
    state.SetIterationTime(time);
  }
  state.counters["GB/s"] = static_cast<double>(bytes) * 1e-9 / best;
  state.counters["of_copy"] = copy / best;
}

void convert(benchmark::State& state, VELTDataType from_type, VELTDataType to_type, size_t n, bool single_thread) {
  const size_t from_size = element_bytes(from_type), to_size = element_bytes(to_type);
  memory from(n * from_size), to(n * to_size);
  const axis axes[] = {{n, 1, 1}};
  const loop_nest<2> nest = plan_copy(axes);
  compare_with_copy(state, n * (from_size + to_size), single_thread,
                    [&] { run_copy(nest, single_thread, to.data(), to_type, from.data(), from_type); });
}

void transpose(benchmark::State& state, VELTDataType type, size_t n, bool single_thread) {
  const size_t size = element_bytes(type);
  memory from(n * n * size), to(n * n * size);
  const auto stride = static_cast<ptrdiff_t>(n);
  const axis axes[] = {{n, 1, stride}, {n, stride, 1}};
  const loop_nest<2> nest = plan_copy(axes);
  compare_with_copy(state, 2 * n * n * size, single_thread, [&] { run_copy(nest, single_thread, to.data(), type, from.data(), type); });
}

const int registered = [] {
  const auto add = [](const std::string& name, auto f) {
    for (const bool single_thread : {true, false})
      benchmark::RegisterBenchmark((name + (single_thread ? "/one_thread" : "/threads")).c_str(), [=](benchmark::State& state) { f(state, single_thread); })
          ->UseManualTime()->MinTime(0.1)->Unit(benchmark::kMicrosecond);
  };
  constexpr VELTDataType pairs[][2] = {{code_of<float>, code_of<half>}, {code_of<half>, code_of<float>}, {code_of<float>, code_of<bf16>},
                                       {code_of<bf16>, code_of<float>}, {code_of<float>, code_of<int8_t>}, {code_of<int8_t>, code_of<float>},
                                       {code_of<int32_t>, code_of<float>}, {code_of<float>, code_of<int32_t>}, {code_of<uint8_t>, code_of<half>},
                                       {code_of<int8_t>, code_of<int16_t>}, {code_of<int64_t>, code_of<int32_t>}, {code_of<int64_t>, code_of<float>}};
  for (const size_t n : {size_t{1} << 16, size_t{1} << 24})
    for (const auto& [from, to] : pairs)
      add("convert/" + std::string(element_name(from)) + "_" + std::string(element_name(to)) + "/" + std::to_string(n),
          [=](benchmark::State& state, bool single) { convert(state, from, to, n, single); });
  for (const VELTDataType type : {code_of<int8_t>, code_of<half>, code_of<float>, code_of<int64_t>})
    for (const size_t n : {500, 1000, 4000, 4096, 4099, 8192})
      add("transpose/" + std::string(element_name(type)) + "/" + std::to_string(n), [=](benchmark::State& state, bool single) { transpose(state, type, n, single); });
  return 0;
}();

}  // namespace
}  // namespace velt
