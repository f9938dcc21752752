#include "foundation/config.h"

#include "platform/cores.h"
#include "platform/log.h"

#include <cstdlib>

namespace velt {
namespace {

// The answers of the compiler's runtime include that the system saves the registers.
bool has_wide_registers() {
  return __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
         __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl");
}

bool is_set(const char* variable) { return std::getenv(variable) != nullptr; }

// Runs once, before anybody has the configuration: nothing in here may ask for it.
global_config make_global_config() {
  global_config config;
  config.processor.performance_cores = config.processor.total_cores = platform::physical_core_count();
  config.processor.performance_clusters = 1;
  config.avx = __builtin_cpu_supports("avx");
  config.half_conversion = config.avx && __builtin_cpu_supports("f16c");
  if (config.half_conversion) config.kernels = has_wide_registers() ? instruction_set::avx512 : instruction_set::avx;
  config.parameter_dumps = is_set("SOLVANE_EA2CA13D378A");
  config.auto_sparsify = is_set("SOLVANE_B4EB444453EC");
  if (is_set("SOLVANE_7B09D8C42EF4")) config.processor.performance_cores = 1;
  config.default_thread_count = config.processor.performance_cores;
  platform::log(platform::default_log(), platform::log_level::debug,
                platform::marks_enabled(platform::get_layer_log()) ? "VELT Signposts Enabled=T"
                                                                   : "VELT Signposts Enabled=F");
  return config;
}

}  // namespace

const global_config& get_global_config() {
  static const global_config config = make_global_config();
  return config;
}

}  // namespace velt
