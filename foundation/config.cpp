#include "foundation/config.h"

#include <cstdlib>
#include <thread>

namespace velt {
namespace {

bool is_set(const char* variable) { return std::getenv(variable) != nullptr; }

global_config make_global_config() {
  global_config config;
  const unsigned cores = std::thread::hardware_concurrency();
  config.processor.performance_cores = config.processor.total_cores = cores ? cores : 2;
  config.processor.performance_clusters = 1;
  config.avx = __builtin_cpu_supports("avx");
  config.half_conversion = config.avx && __builtin_cpu_supports("f16c");
  config.parameter_dumps = is_set("SOLVANE_EA2CA13D378A");
  config.auto_sparsify = is_set("SOLVANE_B4EB444453EC");
  if (is_set("SOLVANE_7B09D8C42EF4")) config.processor.performance_cores = 1;
  config.default_thread_count = config.processor.performance_cores;
  return config;
}

}  // namespace

const global_config& get_global_config() {
  static const global_config config = make_global_config();
  return config;
}

}  // namespace velt
