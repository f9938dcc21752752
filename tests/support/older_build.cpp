// With VELT_TEST_BUILD=sse or avx, a test program takes no later build of the kernels. The linker leads the library's
// question here; the library itself knows no such switch. Models are still compiled for the processor as it is.
#include "tests/support/each_build.h"

#include <cstdlib>
#include <cstring>

namespace velt::test {

instruction_set real_instruction_set() asm("__real__ZN4velt19get_instruction_setEv");
instruction_set pretended_instruction_set() asm("__wrap__ZN4velt19get_instruction_setEv");

instruction_set pretended_instruction_set() {
  static const char* const wanted = std::getenv("VELT_TEST_BUILD");
  const instruction_set real = real_instruction_set();
  for (int build = 0; wanted && build < static_cast<int>(real); ++build)
    if (std::strcmp(wanted, build_names[build]) == 0) return static_cast<instruction_set>(build);
  return real;
}

}  // namespace velt::test
