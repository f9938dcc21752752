// Makes a test program use an older build of the kernels, if VELT_TEST_BUILD is sse or avx. The linker redirects the
// library's calls of `get_instruction_set` to this file, so the library itself has no such option. Models are still
// compiled for the actual processor.
#include "tests/support/each_build.h"

#include <cstdlib>
#include <cstring>

namespace velt::test {

instruction_set get_real_instruction_set() asm("__real__ZN4velt19get_instruction_setEv");
instruction_set get_limited_instruction_set() asm("__wrap__ZN4velt19get_instruction_setEv");

instruction_set get_limited_instruction_set() {
  static const char* const build_name = std::getenv("VELT_TEST_BUILD");
  const instruction_set real_set = get_real_instruction_set();
  for (int build = 0; build_name && build < static_cast<int>(real_set); ++build)
    if (std::strcmp(build_name, build_names[build]) == 0) return static_cast<instruction_set>(build);
  return real_set;
}

}  // namespace velt::test
