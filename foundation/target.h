// Properties of the machine for which a model is compiled.
#pragma once

#include <velt/compile.h>

#include <cstdint>

namespace velt {

struct target_hardware {
  enum feature : uint64_t { half_conversion = 0x1, half_arithmetic = 0x10 };

  bool is_device = true, is_host = false;
  int32_t vxa_generation = 0;                    // generation of the VXA, a matrix accelerator: 1 to 4, or 0 if the
                                                 // target has none
  int32_t has_matrix_extension = 0;
  // Kind of the processor's matrix extension. Code can only be compiled for kind 0x20000000.
  uint32_t matrix_extension = 0;
  uint64_t first_cache_size = 0x800000, second_cache_size = 0x400000;
  uint64_t performance_cores = 0, efficiency_cores = 0, performance_clusters = 0, efficiency_clusters = 0;
  uint64_t features = 0;

  // Returns the code that compiled graphs contain for the matrix extension: 0 for none, 255 for an unknown one.
  constexpr uint8_t extension_class() const {
    switch (matrix_extension) {
      case 0: return 0;
      case 0x20000000: return 2;
      case 0x21000000: return 3;
      default: return 255;
    }
  }
};

// The unit that executes an operation: the general-purpose processor (Default), the matrix accelerator (VXA), or the
// processor's matrix extension (SME).
enum class TargetUnit : uint32_t { None, Default, VXA, SME };

// Returns the hardware of a target. VELTTargetSystemLocal is the current machine, 1 and 2 are generic hosts, and other
// codes are classes of devices. Unknown codes get the default values.
target_hardware get_target_hardware(VELTTargetSystem target);

// Returns the number of parts into which a matrix product is split on this target: 2 for large products on processors
// with several clusters of cores, otherwise 1.
uint32_t matmul_split_count(int32_t target, uint64_t work_size);

}  // namespace velt
