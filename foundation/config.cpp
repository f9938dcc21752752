#include "foundation/config.h"

#include "platform/cores.h"
#include "platform/log.h"
#include "platform/process_lock.h"

#include <cstdlib>

namespace velt {
namespace {

bool is_environment_variable_set(const char* variable) { return std::getenv(variable) != nullptr; }

// Reads the configuration. Must not call functions that use `get_global_config`, which is still initializing.
//
// The first two environment variables enable logs of all layer calls, and attempts to convert dense weights to sparse
// ones. The third one sets the default number of threads to 1.
global_config make_global_config() {
  global_config config;
  config.processor.performance_cores = platform::physical_core_count();
  config.processor.performance_clusters = 1;
  config.has_avx = __builtin_cpu_supports("avx");
  config.has_f16c = config.has_avx && __builtin_cpu_supports("f16c");
  config.verbose = is_environment_variable_set("SOLVANE_EA2CA13D378A");
  config.auto_sparsify = is_environment_variable_set("SOLVANE_B4EB444453EC");
  if (is_environment_variable_set("SOLVANE_7B09D8C42EF4")) config.processor.performance_cores = 1;
  config.default_thread_count = config.processor.performance_cores;
  platform::log(platform::default_log(), platform::log_level::debug,
                platform::is_tracing_enabled() ? "VELT Signposts Enabled=T" : "VELT Signposts Enabled=F");
  return config;
}

}  // namespace

const global_config& get_global_config() { return platform::lazy_static<make_global_config>(); }

}  // namespace velt
