#include "foundation/kernel_builds.h"

#include "platform/process_lock.h"

namespace velt {
namespace {

// The answers of the compiler's runtime include that the system saves the registers.
instruction_set find_instruction_set() {
  if (!__builtin_cpu_supports("avx") || !__builtin_cpu_supports("f16c")) return instruction_set::sse;
  const bool has_wide_registers = __builtin_cpu_supports("avx512f") && __builtin_cpu_supports("avx512bw") &&
                                  __builtin_cpu_supports("avx512dq") && __builtin_cpu_supports("avx512vl");
  return has_wide_registers ? instruction_set::avx512 : instruction_set::avx;
}

}  // namespace

instruction_set get_instruction_set() { return platform::lazy_static<find_instruction_set>(); }

}  // namespace velt
