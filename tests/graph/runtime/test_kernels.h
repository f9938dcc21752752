// Kernels with results that are easy to check. The test program defines the lookup of kernels itself, so that the
// linker omits the library's table.
#pragma once

#include <velt/types.h>

#include <cstdint>

namespace velt::test {

constexpr VELTDataType fp32 = VELTDataTypeFloat32;

enum TestKernel : uint32_t {
  ADD = 0x2f00,            // fp32 or fp16: output = input 0 + input 1, broadcast from the right
  FAIL,                    // logs an error and returns -7
  EXHAUST,                 // throws std::bad_alloc
  SCRATCH_SUM,             // fp32: sum of the input, which is copied to scratch memory first
  VALUE_LENGTH,            // the int32 input is the length of the output, and the value of its elements
  LESS,                    // bool: the last element of input 0 < that of input 1, both fp32
  COUNT_RUNS,              // int32: 100 + number of executions; stored in persistent memory
  WINDOW_SUM,              // fp32: copies input 0 to the end of output 1; output 0 = sum of output 1
  APPEND,                  // fp32: copies input 0, and appends its length
  UNKNOWN_KERNEL = 12000   // not in the table
};

}  // namespace velt::test
