// Properties of the machine, and settings from the environment. They are read at first use and never change.
#pragma once

#include <cstddef>
#include <cstdint>

namespace velt {

struct processor_record {
  uint32_t performance_cores = 0, efficiency_cores = 0;
  uint32_t performance_clusters = 0, efficiency_clusters = 0;
  uint64_t first_cache_size = 0, second_cache_size = 0;   // 0: unknown
};

// Fully connected layers with less than base * base weights run on one thread. Each doubling of the number of rows
// lowers the base by one step, or by two steps up to `knee` rows.
struct threading_sizes { size_t base = 0, knee = 0; };

struct global_config {
  bool avx = false;                // the processor has AVX
  bool half_conversion = false;    // ... and F16C
  bool parameter_dumps = false;    // SOLVANE_EA2CA13D378A: each call of a classic layer logs its parameters
  bool auto_sparsify = false;      // SOLVANE_B4EB444453EC: dense weights are tried as sparse ones
  size_t default_thread_count = 1; // physical cores; 1 with SOLVANE_7B09D8C42EF4
  threading_sizes fp32_fully_connected = {448, 64}, int16_fully_connected = {640, 4}, int8_fully_connected = {640, 4};
  processor_record processor;
};

const global_config& get_global_config();

// Returns the number of threads for a caller that asks for `wanted`; 0 means one per core. No machine has more than the
// limit: larger numbers would only overflow when work is split.
inline size_t thread_count_for(size_t wanted) {
  constexpr size_t most = 1 << 16;
  return wanted == 0 ? get_global_config().default_thread_count : wanted < most ? wanted : most;
}

}  // namespace velt
