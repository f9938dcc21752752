// The machine for which a model is compiled.
#pragma once

#include <velt/compile.h>

#include <cstdint>

namespace velt {

struct target_hardware {
  enum feature : uint64_t { half_conversion = 0x1, full_record = 0x10 };

  bool device = true, host = false;
  int32_t vxa_generation = 0;                    // of the VXA, a matrix accelerator; 0 (none) to 4
  int32_t has_matrix_extension = 0;
  uint32_t matrix_extension = 0;                 // 0x20000000 if code can be compiled for it
  uint64_t first_cache_size = 0x800000, second_cache_size = 0x400000;
  uint64_t performance_cores = 0, efficiency_cores = 0, performance_clusters = 0, efficiency_clusters = 0;
  uint64_t features = 0;

  // Returns the number of the matrix extension in stored records, or 255 if they have no number for it.
  constexpr uint8_t extension_class() const {
    return matrix_extension == 0 ? 0 : matrix_extension == 0x20000000 ? 2 : matrix_extension == 0x21000000 ? 3 : 255;
  }
};

// The unit on which an operation runs: the general-purpose processor, the target's matrix accelerator (VXA), or the
// processor's matrix extension (SME).
enum class TargetUnit : uint32_t { None, Default, VXA, SME };

// Returns the hardware of a target. VELTTargetSystemLocal is this machine, 1 and 2 are hosts in general, and all others
// are classes of devices. Unknown targets get the default values.
target_hardware get_target_hardware(VELTTargetSystem target);

// Returns into how many parts a matrix product is split.
uint32_t matmul_split_count(int32_t target, uint64_t work_size);

}  // namespace velt
