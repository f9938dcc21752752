// Arrays of random numbers, and what a benchmark reports of them.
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

// At a multiple of 64 bytes, as the tensors of a graph are.
template <class T> struct array {
  static constexpr std::align_val_t line{64};
  struct release {
    void operator()(T* elements) const { ::operator delete(elements, line); }
  };

  size_t n;
  std::unique_ptr<T[], release> data{static_cast<T*>(::operator new(n * sizeof(T), line))};
  array(size_t count, float from, float to) : n(count) {
    std::mt19937 random(1);
    for (size_t i = 0; i < n; ++i)
      data[i] = from_float<T>(from + (to - from) * static_cast<float>(random()) * 0x1p-32f);
  }
};

// The array as a tensor of one dimension.
template <class T> view row_of(const array<T>& elements) {
  view row;
  row.data_type = data_type_of<T>;
  row.data = elements.data.get();
  row.rank = row.stride[0] = 1;
  row.size[0] = elements.n;
  return row;
}

// Elements and bytes (read and written) of one iteration.
inline void count(benchmark::State& state, size_t n, size_t bytes) {
  state.SetItemsProcessed(static_cast<int64_t>(state.iterations() * n));
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * n * bytes));
}

// What memory allows: to compare with.
inline void copy(benchmark::State& state) {
  const array<float> x(static_cast<size_t>(state.range(0)), -4, 4), y(x.n, 0, 0);
  for (auto _ : state) {
    std::memcpy(y.data.get(), x.data.get(), x.n * sizeof(float));
    benchmark::ClobberMemory();
  }
  count(state, x.n, 2 * sizeof(float));
}

// The order of types in the kernel tables.
template <class T> constexpr size_t type_index = std::is_same_v<T, float> ? 0 : std::is_same_v<T, half> ? 1 : 2;

}  // namespace velt::bench
