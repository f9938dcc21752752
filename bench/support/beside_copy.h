// The measure of everything that moves data: a plain copy of as many bytes on as many threads, in the same run.
#pragma once

#include "platform/parallel.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <vector>

namespace velt::bench {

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

inline void copy_bytes(std::byte* to, const std::byte* from, size_t n, bool single_thread) {
  constexpr size_t piece = size_t{1} << 20;
  if (single_thread || n < 2 * piece) {
    std::memcpy(to, from, n);
    return;
  }
  parallel_apply((n - 1) / piece + 1,
                 [&](size_t i) { std::memcpy(to + i * piece, from + i * piece, std::min(piece, n - i * piece)); });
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

}  // namespace velt::bench
