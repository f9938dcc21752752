// What the compiler knows of the machine it compiles for.
#pragma once

#include <velt/compile.h>

#include <cstdint>

namespace velt {

struct target_hardware {
  enum feature : uint64_t { half_conversion = 0x1, full_record = 0x10 };

  bool device = true, host = false;
  int32_t vxa_generation = 0;                    // the VXA multiplies matrices beside the processor; 0 (none) to 4
  int32_t has_matrix_extension = 0;
  uint32_t matrix_extension = 0;                 // 0x20000000 where it can be compiled for
  uint64_t first_cache_size = 0x800000, second_cache_size = 0x400000;
  uint64_t performance_cores = 0, efficiency_cores = 0, performance_clusters = 0, efficiency_clusters = 0;
  uint64_t features = 0;

  // How records name the matrix extension; 255 for one that no record knows.
  constexpr uint8_t extension_class() const {
    return matrix_extension == 0 ? 0 : matrix_extension == 0x20000000 ? 2 : matrix_extension == 0x21000000 ? 3 : 255;
  }
};

// What an operation runs on: the general-purpose processor, the target's matrix accelerator, the processor's matrix
// extension.
enum class TargetUnit : uint32_t { None, Default, VXA, SME };

// 1 and 2 are hosts in general, and all others but VELTTargetSystemLocal device classes. Unknown ones get the default
// record.
target_hardware get_target_hardware(VELTTargetSystem target);

// The parts that a matrix product is split into.
uint32_t matmul_split_count(int32_t target, uint64_t work_size);

}  // namespace velt
