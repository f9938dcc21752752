// Arrays of random numbers as operands of benchmarks, and counters for their throughput.
#pragma once

#include "foundation/element.h"
#include "foundation/view.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>
#include <new>
#include <random>

namespace velt::bench {

constexpr size_t in_cache = 4096, in_memory = size_t{1} << 24;

// An array of random numbers from `min` to `max`, aligned to 64 bytes like the tensors of a graph.
template <class T> struct array {
  static constexpr std::align_val_t alignment{64};
  struct release {
    void operator()(T* elements) const { ::operator delete(elements, alignment); }
  };

  size_t n;
  std::unique_ptr<T[], release> data{static_cast<T*>(::operator new(n * sizeof(T), alignment))};
  array(size_t count, float min, float max) : n(count) {
    std::mt19937 random(1);
    for (size_t i = 0; i < n; ++i)
      data[i] = from_float<T>(min + (max - min) * static_cast<float>(random()) * 0x1p-32f);
  }
};

// Returns the array as a tensor of one dimension.
template <class T> view vector_view(const array<T>& elements) {
  view result;
  result.data_type = data_type_of<T>;
  result.data = elements.data.get();
  result.rank = result.stride[0] = 1;
  result.size[0] = elements.n;
  return result;
}

// Reports the throughput of iterations that process n elements each. `bytes` are read and written for each element.
inline void report_throughput(benchmark::State& state, size_t n, size_t bytes) {
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * n));
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * n * bytes));
}

// A copy in memory, as an upper bound for the throughput of other benchmarks.
inline void copy(benchmark::State& state) {
  const array<float> x(static_cast<size_t>(state.range(0)), -4, 4), y(x.n, 0, 0);
  for (auto _ : state) {
    std::memcpy(y.data.get(), x.data.get(), x.n * sizeof(float));
    benchmark::ClobberMemory();
  }
  report_throughput(state, x.n, 2 * sizeof(float));
}

// The index of a type in kernel tables.
template <class T> constexpr size_t type_index = std::is_same_v<T, float> ? 0 : std::is_same_v<T, half> ? 1 : 2;

}  // namespace velt::bench
