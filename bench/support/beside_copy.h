// Compares functions that move data with memcpy of the same number of bytes on the same number of threads.
#pragma once

#include "platform/parallel.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <vector>

namespace velt::bench {

// A buffer that was written before it is measured, so that page faults aren't measured.
struct initialized_buffer {
  std::vector<std::byte> bytes;
  explicit initialized_buffer(size_t n) : bytes(n + 64, std::byte{1}) {}
  std::byte* data() { return bytes.data() + (-reinterpret_cast<uintptr_t>(bytes.data()) & 63); }
};

template <class F> double measure_seconds(F&& f) {
  const auto start = std::chrono::steady_clock::now();
  f();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

inline void copy_bytes(std::byte* out, const std::byte* in, size_t n, bool single_thread) {
  constexpr size_t chunk_size = size_t{1} << 20;
  if (single_thread || n < 2 * chunk_size) {
    std::memcpy(out, in, n);
    return;
  }
  parallel_apply((n - 1) / chunk_size + 1, [&](size_t i) {
    std::memcpy(out + i * chunk_size, in + i * chunk_size, std::min(chunk_size, n - i * chunk_size));
  });
}

// Reports the throughput of f, which reads and writes `bytes` altogether, and its ratio to the throughput of a copy.
template <class F> void compare_with_copy(benchmark::State& state, size_t bytes, bool single_thread, F&& f) {
  initialized_buffer in(bytes / 2), out(bytes / 2);
  double copy_time = 1e9, best_time = 1e9;
  for (auto _ : state) {
    copy_time =
        std::min(copy_time, measure_seconds([&] { copy_bytes(out.data(), in.data(), bytes / 2, single_thread); }));
    const double time = measure_seconds(f);
    best_time = std::min(best_time, time);
    state.SetIterationTime(time);
  }
  state.counters["GB/s"] = static_cast<double>(bytes) * 1e-9 / best_time;
  state.counters["of_copy"] = copy_time / best_time;
}

}  // namespace velt::bench
