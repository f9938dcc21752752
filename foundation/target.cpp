#include "foundation/target.h"

#include "foundation/config.h"

namespace velt {
namespace {

struct target_row {
  int32_t first_target, last_target;             // the first and the last code of the targets that have this hardware
  target_hardware hardware;
};

constexpr target_hardware make_host_hardware(uint64_t features) {
  return {false, true, 0, 0, 0, 0x800000, 0x400000, 8, 0, 1, 0, features};
}

struct core_counts { uint64_t performance_cores, efficiency_cores, performance_clusters, efficiency_clusters; };
constexpr target_hardware make_device_hardware(int32_t generation, uint64_t first_cache_size,
                                               uint64_t second_cache_size, core_counts counts,
                                               uint64_t features = target_hardware::half_arithmetic) {
  return {true, false, generation, 0, 0, first_cache_size, second_cache_size,
          counts.performance_cores, counts.efficiency_cores, counts.performance_clusters, counts.efficiency_clusters,
          features};
}
constexpr target_hardware with_matrix_extension(target_hardware hardware, uint32_t extension = 0x20000000) {
  hardware.has_matrix_extension = 1;
  hardware.matrix_extension = extension;
  return hardware;
}

constexpr target_row target_table[] = {
    {1, 1, make_host_hardware(0x4)},
    {2, 2, make_host_hardware(0xc)},
    {1003, 1004, make_device_hardware(0, 0x300000, 0x300000, {2, 0, 1, 0}, 0)},
    {1005, 1005, make_device_hardware(0, 0x800000, 0x800000, {3, 0, 1, 0}, 0)},
    {1006, 1007, make_device_hardware(0, 0x800000, 0x200000, {2, 4, 1, 1})},
    {1008, 1008, make_device_hardware(0, 0x800000, 0x200000, {4, 4, 1, 1})},
    {1009, 1009, make_device_hardware(1, 0x800000, 0x400000, {2, 4, 1, 1})},
    {1010, 1010, make_device_hardware(2, 0x800000, 0x400000, {2, 4, 1, 1})},
    {1012, 1012, make_device_hardware(3, 0xc00000, 0x400000, {2, 4, 1, 1})},
    {1013, 1014, make_device_hardware(4, 0x1000000, 0x400000, {2, 4, 1, 1})},
    {2000, 2000, make_device_hardware(2, 0xc00000, 0x400000, {4, 4, 1, 1})},
    {2001, 2002, make_device_hardware(2, 0xc00000, 0x400000, {8, 2, 2, 1})},
    {2003, 2003, make_device_hardware(2, 0xc00000, 0x400000, {16, 4, 4, 2})},
    {2004, 2005, make_device_hardware(3, 0x1000000, 0x400000, {8, 4, 2, 1})},
    {2006, 2006, make_device_hardware(3, 0x1000000, 0x400000, {4, 4, 1, 1})},
    {2008, 2008, make_device_hardware(4, 0x1000000, 0x400000, {4, 4, 1, 1})},
    {2009, 2009, make_device_hardware(4, 0x1000000, 0x400000, {10, 4, 2, 1})},
    {2010, 2010, make_device_hardware(4, 0x1000000, 0x400000, {12, 4, 2, 1})},
    {2011, 2011, make_device_hardware(4, 0x1000000, 0x400000, {24, 8, 4, 2})},
    {2012, 2012, with_matrix_extension(make_device_hardware(4, 0x1000000, 0x400000, {4, 6, 1, 1}))},
    {2013, 2013, with_matrix_extension(make_device_hardware(4, 0x1000000, 0x400000, {10, 4, 2, 1}))},
    {2014, 2014, with_matrix_extension(make_device_hardware(4, 0x1000000, 0x400000, {12, 4, 2, 1}))},
    {2016, 2016, with_matrix_extension(make_device_hardware(4, 0x1000000, 0x400000, {2, 4, 1, 1}))},
    {2017, 2017, with_matrix_extension(make_device_hardware(4, 0x800000, 0x400000, {2, 4, 1, 1}))},
    {2018, 2018, make_device_hardware(4, 0x1000000, 0x400000, {10, 4, 2, 1})},
    {3005, 3005, make_device_hardware(1, 0, 0x400000, {0, 2, 0, 1})},
    {3006, 3006, make_device_hardware(4, 0, 0x400000, {0, 2, 0, 1})},
    {4000, 4000, with_matrix_extension(make_device_hardware(4, 0x1000000, 0x400000, {1, 0, 1, 0}), 0)},
};

target_hardware get_local_hardware() {
  const global_config& config = get_global_config();
  const processor_record& cores = config.processor;
  return {false, true, 0, 0, 0, cores.first_cache_size, cores.second_cache_size,
          cores.performance_cores, cores.efficiency_cores, cores.performance_clusters, cores.efficiency_clusters,
          config.has_f16c ? uint64_t{target_hardware::half_conversion} : 0};
}

}  // namespace

target_hardware get_target_hardware(VELTTargetSystem target) {
  if (target == VELTTargetSystemLocal) return get_local_hardware();
  for (const target_row& entry : target_table)
    if (target >= entry.first_target && target <= entry.last_target) return entry.hardware;
  return {};
}

uint32_t matmul_split_count(int32_t target, uint64_t work_size) {
  return work_size >= 1024 && get_target_hardware(target).performance_clusters >= 2 ? 2 : 1;
}

}  // namespace velt
