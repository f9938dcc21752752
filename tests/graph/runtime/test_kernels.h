// Kernels that are small enough to check by hand. This program defines the lookup of kernels itself, so that the
// linker leaves the library's own table out.
#pragma once

#include <velt/types.h>

#include <cstdint>

namespace velt::test {

constexpr VELTDataType fp32 = VELTDataTypeFloat32;

enum TestKernel : uint32_t {
  ADD = 0x2f00,            // fp32 or fp16: output = input 0 + input 1, broadcast from the right
  FAIL,                    // a message and -7
  EXHAUST,                 // finds no memory
  SCRATCH_SUM,             // fp32: the sum of the input, by way of scratch memory
  VALUE_LENGTH,            // an output as long as its int32 input says, filled with that number
  LESS,                    // bool: the last element of input 0 < that of input 1, both fp32
  COUNT_RUNS,              // int32: how often it has run, from 100 on; kept in persistent memory
  WINDOW_SUM,              // fp32: input 0 moves into the end of output 1; output 0 = the sum of output 1
  APPEND,                  // fp32: input 0, then its length
  UNKNOWN_KERNEL = 12000   // in no table
};

}  // namespace velt::test
