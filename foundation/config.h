// Properties of the processor, and settings from environment variables. Both are read at first use and never change.
#pragma once

#include <cstddef>
#include <cstdint>

namespace velt {

struct processor_record {
  uint32_t performance_cores = 0, efficiency_cores = 0;
  uint32_t performance_clusters = 0, efficiency_clusters = 0;
  uint64_t first_cache_size = 0, second_cache_size = 0;   // in bytes; 0 if unknown
};

// A fully connected layer runs on several threads if it has at least min_parallel_sqrt_weights^2 weights. Each doubling
// of the batch size lowers `min_parallel_sqrt_weights` by a fixed step, or by two steps up to a batch size of
// `max_rows_with_double_step`.
struct threading_thresholds { size_t min_parallel_sqrt_weights = 0, max_rows_with_double_step = 0; };

struct global_config {
  bool has_avx = false;            // the processor has AVX
  bool has_f16c = false;           // the processor has F16C, the instructions that convert between fp16 and fp32
  bool verbose = false;            // whether each call of a classic layer logs its parameters; set by the environment
                                   // variable SOLVANE_EA2CA13D378A
  bool auto_sparsify = false;      // whether to try to convert dense weights to sparse ones; set by the environment
                                   // variable SOLVANE_B4EB444453EC
  size_t default_thread_count = 1; // the number of physical cores, or 1 if the environment variable
                                   // SOLVANE_7B09D8C42EF4 is set
  threading_thresholds fp32_fully_connected = {.min_parallel_sqrt_weights = 448, .max_rows_with_double_step = 64};
  threading_thresholds int16_fully_connected = {.min_parallel_sqrt_weights = 640, .max_rows_with_double_step = 4};
  threading_thresholds int8_fully_connected = {.min_parallel_sqrt_weights = 640, .max_rows_with_double_step = 4};
  processor_record processor;
};

const global_config& get_global_config();

// Returns the number of threads for a caller's request: 0 means one thread per core. Requests are limited to 2^16
// threads, so that later arithmetic can't overflow.
inline size_t resolve_thread_count(size_t requested_count) {
  constexpr size_t max_threads = 1 << 16;
  if (requested_count == 0) return get_global_config().default_thread_count;
  return requested_count < max_threads ? requested_count : max_threads;
}

}  // namespace velt
