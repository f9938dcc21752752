#include "foundation/target.h"

#include "foundation/config.h"

namespace velt {
namespace {

struct target_row {
  int32_t first_target, last_target;             // the first and the last code of the targets that have this hardware
  target_hardware hardware;
};

constexpr uint64_t mebibyte = uint64_t{1} << 20;

constexpr target_hardware make_host_hardware(uint64_t features) {
  return {.is_device = false,
          .is_host = true,
          .first_cache_size = 8 * mebibyte,
          .second_cache_size = 4 * mebibyte,
          .performance_cores = 8,
          .performance_clusters = 1,
          .features = features};
}

// Sizes in mebibytes.
struct cache_sizes { uint64_t first, second; };
struct core_counts { uint64_t performance_cores, efficiency_cores, performance_clusters, efficiency_clusters; };
// Returns the properties of a class of devices for which models can be compiled. The VXA is a matrix accelerator, and
// `vxa_generation` is 0 if the device has none. The caches have sizes in mebibytes. `features` has a bit for each
// capability; the default is arithmetic in fp16.
constexpr target_hardware make_device_hardware(int32_t vxa_generation, cache_sizes caches, core_counts counts,
                                               uint64_t features = target_hardware::half_arithmetic) {
  return {.is_device = true,
          .is_host = false,
          .vxa_generation = vxa_generation,
          .first_cache_size = caches.first * mebibyte,
          .second_cache_size = caches.second * mebibyte,
          .performance_cores = counts.performance_cores,
          .efficiency_cores = counts.efficiency_cores,
          .performance_clusters = counts.performance_clusters,
          .efficiency_clusters = counts.efficiency_clusters,
          .features = features};
}
constexpr target_hardware with_matrix_extension(target_hardware hardware, uint32_t extension = 0x20000000) {
  hardware.has_matrix_extension = 1;
  hardware.matrix_extension = extension;
  return hardware;
}

// Devices are described by the generation of their VXA, the sizes of their caches, and their numbers of cores and
// clusters.
constexpr target_row target_table[] = {
    {1, 1, make_host_hardware(0x4)},
    {2, 2, make_host_hardware(0xc)},
    {1003, 1004, make_device_hardware(0, {3, 3}, {2, 0, 1, 0}, 0)},
    {1005, 1005, make_device_hardware(0, {8, 8}, {3, 0, 1, 0}, 0)},
    {1006, 1007, make_device_hardware(0, {8, 2}, {2, 4, 1, 1})},
    {1008, 1008, make_device_hardware(0, {8, 2}, {4, 4, 1, 1})},
    {1009, 1009, make_device_hardware(1, {8, 4}, {2, 4, 1, 1})},
    {1010, 1010, make_device_hardware(2, {8, 4}, {2, 4, 1, 1})},
    {1012, 1012, make_device_hardware(3, {12, 4}, {2, 4, 1, 1})},
    {1013, 1014, make_device_hardware(4, {16, 4}, {2, 4, 1, 1})},
    {2000, 2000, make_device_hardware(2, {12, 4}, {4, 4, 1, 1})},
    {2001, 2002, make_device_hardware(2, {12, 4}, {8, 2, 2, 1})},
    {2003, 2003, make_device_hardware(2, {12, 4}, {16, 4, 4, 2})},
    {2004, 2005, make_device_hardware(3, {16, 4}, {8, 4, 2, 1})},
    {2006, 2006, make_device_hardware(3, {16, 4}, {4, 4, 1, 1})},
    {2008, 2008, make_device_hardware(4, {16, 4}, {4, 4, 1, 1})},
    {2009, 2009, make_device_hardware(4, {16, 4}, {10, 4, 2, 1})},
    {2010, 2010, make_device_hardware(4, {16, 4}, {12, 4, 2, 1})},
    {2011, 2011, make_device_hardware(4, {16, 4}, {24, 8, 4, 2})},
    {2012, 2012, with_matrix_extension(make_device_hardware(4, {16, 4}, {4, 6, 1, 1}))},
    {2013, 2013, with_matrix_extension(make_device_hardware(4, {16, 4}, {10, 4, 2, 1}))},
    {2014, 2014, with_matrix_extension(make_device_hardware(4, {16, 4}, {12, 4, 2, 1}))},
    {2016, 2016, with_matrix_extension(make_device_hardware(4, {16, 4}, {2, 4, 1, 1}))},
    {2017, 2017, with_matrix_extension(make_device_hardware(4, {8, 4}, {2, 4, 1, 1}))},
    {2018, 2018, make_device_hardware(4, {16, 4}, {10, 4, 2, 1})},
    {3005, 3005, make_device_hardware(1, {0, 4}, {0, 2, 0, 1})},
    {3006, 3006, make_device_hardware(4, {0, 4}, {0, 2, 0, 1})},
    {4000, 4000, with_matrix_extension(make_device_hardware(4, {16, 4}, {1, 0, 1, 0}), 0)},
};

// Returns the properties of the current machine, as the target for which a model is compiled.
target_hardware get_local_hardware() {
  const global_config& config = get_global_config();
  const processor_record& processor = config.processor;
  return {.is_device = false,
          .is_host = true,
          .first_cache_size = processor.first_cache_size,
          .second_cache_size = processor.second_cache_size,
          .performance_cores = processor.performance_cores,
          .efficiency_cores = processor.efficiency_cores,
          .performance_clusters = processor.performance_clusters,
          .efficiency_clusters = processor.efficiency_clusters,
          .features = config.has_f16c ? uint64_t{target_hardware::half_conversion} : 0};
}

}  // namespace

target_hardware get_target_hardware(VELTTargetSystem target) {
  if (target == VELTTargetSystemLocal) return get_local_hardware();
  for (const target_row& entry : target_table)
    if (target >= entry.first_target && target <= entry.last_target) return entry.hardware;
  return {};
}

uint32_t matmul_split_count(int32_t target, uint64_t work_size) {
  constexpr uint64_t min_split_work = 1024;
  if (work_size < min_split_work) return 1;
  return get_target_hardware(target).performance_clusters >= 2 ? 2 : 1;
}

}  // namespace velt
