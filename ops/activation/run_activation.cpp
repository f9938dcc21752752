#include "ops/activation/run_activation.h"

#include "kernels/conversion/descriptor_conversion.h"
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

void run_activation(const VELTActivation& activation, const run_plan<2>& plan, const activation_elements& out,
                    const activation_elements& in, size_t threads) {
  const size_t size = element_bytes(out.type);
  if (is_single_run(plan) && !leaves_caches(plan.nest.run * size, 1))
    return activate(activation, out, in, plan.nest.run);
  const bool streams = !out.values && out.data != in.data &&      // results in place are in a cache already
                       leaves_caches(plan.elements() * size, plan.is_parallel() ? threads : 1);
  run_elements(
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
