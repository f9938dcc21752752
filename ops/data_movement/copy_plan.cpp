#include "ops/data_movement/copy_plan.h"

#include "foundation/work_split.h"
#include "kernels/conversion/conversion.h"

#include <cstring>

namespace velt {

loop_nest<2> plan_copy(std::span<const axis> axes) {
  loop_nest<2> nest;
  for (const axis& a : axes) {
    if (a.size == 0) return nest = {}, nest.run = 0, nest;
    if (a.size != 1) nest.add(a.size, {a.to, a.from});
  }
  sort_by_output(nest);
  merge(nest);
  take_run(nest, false);
  return nest;
}

int run_copy(const loop_nest<2>& plan, bool single_thread, void* to, VELTDataType to_type, const void* from,
             VELTDataType from_type) {
  if (plan.run == 0) return 0;
  const size_t to_size = element_bytes(to_type), from_size = element_bytes(from_type);
  if (to_size == 0 || from_size == 0) {
    if (to_type != from_type || plan.rank != 0) return -1;
    std::memmove(to, from, (plan.run * element_bits(to_type) + 7) / 8);
    return 0;
  }
  if (to_type != from_type && convert_elements(0, from_type, from, to_type, to) != 0) return -1;
  const run_plan<2> pieces{plan, {}, split_runs(plan.rows(), plan.run, single_thread)};
  run_pieces(pieces, [&](const std::array<ptrdiff_t, 2>& offset, size_t count) {
    std::byte* target = static_cast<std::byte*>(to) + offset[0] * ptrdiff_t(to_size);
    const std::byte* source = static_cast<const std::byte*>(from) + offset[1] * ptrdiff_t(from_size);
    if (to_type != from_type) convert_elements(count, from_type, source, to_type, target);
    else if (target != source) std::memcpy(target, source, count * to_size);
  });
  return 0;
}

}  // namespace velt
