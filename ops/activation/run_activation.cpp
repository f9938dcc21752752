#include "ops/activation/run_activation.h"

#include "foundation/inner_loops.h"
#include "kernels/conversion/descriptor_conversion.h"
#include "kernels/data_movement/lines.h"
#include "kernels/data_movement/streaming.h"

#include <algorithm>

namespace velt {

// In blocks, which are fp32 while they are computed.
void activate_converted(const VELTActivation& activation, const activation_elements& out,
                        const activation_elements& in, size_t n) {
  if (activation.function == VELTActivationFunctionIdentity) {
    convert_descriptor_elements(out.data, *out.values, in.data, *in.values, n);
    return;
  }
  constexpr size_t block = 2048;
  const VELTNDArrayDescriptor fp32 = elements_of_type(VELTDataTypeFloat32);
  alignas(64) float staged[block];
  for (size_t i = 0; i < n; i += block) {
    const size_t count = std::min(block, n - i);
    convert_descriptor_elements(staged, fp32, in.from(static_cast<ptrdiff_t>(i)).data, *in.values, count);
    apply_bias_and_activation(VELTDataTypeFloat32, staged, staged, activation, count, 0);
    convert_descriptor_elements(out.from(static_cast<ptrdiff_t>(i)).data, *out.values, staged, fp32, count);
  }
}

// Short runs, `steps` from each to the next: some at a time are gathered, and their results put back.
static void activate_apart(const VELTActivation& activation, activation_elements out, activation_elements in,
                           const std::array<ptrdiff_t, 2>& steps, size_t run, size_t runs) {
  constexpr size_t most = 1024;
  alignas(64) std::byte gathered[most * sizeof(int64_t)], results[most * sizeof(int64_t)];
  const size_t sizes[] = {element_bytes(out.type), element_bytes(in.type)};
  const auto move = [&](size_t k, size_t some, const void* from, ptrdiff_t from_step, void* to, ptrdiff_t to_step) {
    const auto size = static_cast<ptrdiff_t>(sizes[k]);
    move_line(run * sizes[k], some, static_cast<const std::byte*>(from), from_step * size, static_cast<std::byte*>(to),
              to_step * size);
  };
  const auto packed = static_cast<ptrdiff_t>(run);
  for (size_t some; runs != 0; runs -= some) {
    some = std::min(runs, most / run);
    move(1, some, in.data, steps[1], gathered, packed);
    activate(activation, {results, out.type, out.values}, {gathered, in.type, in.values}, some * run);
    move(0, some, results, packed, out.data, steps[0]);
    in = in.from(static_cast<ptrdiff_t>(some) * steps[1]), out = out.from(static_cast<ptrdiff_t>(some) * steps[0]);
  }
}

void run_activation(const VELTActivation& activation, const nest_plan<2>& plan, const activation_elements& out,
                    const activation_elements& in, size_t threads) {
  const size_t size = element_bytes(out.type);
  if (is_single_run(plan) && !leaves_caches(plan.nest.run_length * size, 1))
    return activate(activation, out, in, plan.nest.run_length);
  if (plan.nest.rank != 0 && plan.nest.run_length <= longest_apart)
    return parallel_inner_loops(plan, [&](const auto& offset, const auto& steps, size_t n, size_t runs) {
      activate_apart(activation, out.from(offset[0]), in.from(offset[1]), steps, n, runs);
    }, threads);
  const bool streams = !out.values && out.data != in.data &&      // results in place are in a cache already
                       leaves_caches(plan.elements() * size, plan.is_parallel() ? threads : 1);
  parallel_elementwise(
      plan,
      [&](const auto& offset, size_t n) {
        const activation_elements to = out.from(offset[0]), from = in.from(offset[1]);
        if (!streams) return activate(activation, to, from, n);
        stream_elements(to.data, size, n, [&](void* results, size_t first, size_t count) {
          activate(activation, {results, to.type}, from.from(static_cast<ptrdiff_t>(first)), count);
        });
      },
      threads);
}

}  // namespace velt
