#include "foundation/kernel_builds.h"

#include "platform/process_lock.h"

namespace velt {
namespace {

// __builtin_cpu_supports also checks that the operating system saves the wide vector registers.
instruction_set detect_instruction_set() {
  if (!__builtin_cpu_supports("avx") || !__builtin_cpu_supports("f16c")) return instruction_set::sse;
  const bool has_avx512 = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
                          __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl");
  return has_avx512 ? instruction_set::avx512 : instruction_set::avx;
}

}  // namespace

instruction_set get_instruction_set() { return platform::lazy_static<detect_instruction_set>(); }

}  // namespace velt
