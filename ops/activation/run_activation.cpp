#include "ops/activation/run_activation.h"

#include "foundation/inner_loops.h"
#include "kernels/conversion/descriptor_conversion.h"
#include "kernels/data_movement/segment_copy.h"
#include "kernels/data_movement/streaming.h"

#include <algorithm>

namespace velt {

// Converts the elements to fp32 in blocks, applies the function, and converts the results.
void apply_activation_with_conversion(const VELTActivation& activation, const activation_operand& out,
                                      const activation_operand& in, size_t n) {
  if (activation.function == VELTActivationFunctionIdentity) {
    convert_descriptor_elements(out.data, *out.conversion_descriptor, in.data, *in.conversion_descriptor, n);
    return;
  }
  constexpr size_t block_size = 2048;
  const VELTNDArrayDescriptor fp32 = type_descriptor(VELTDataTypeFloat32);
  alignas(64) float converted[block_size];
  for (size_t i = 0; i < n; i += block_size) {
    const size_t count = std::min(block_size, n - i);
    convert_descriptor_elements(converted, fp32, in.offset_by(static_cast<ptrdiff_t>(i)).data,
                                *in.conversion_descriptor, count);
    apply_bias_and_activation(VELTDataTypeFloat32, converted, converted, activation, count, 0);
    convert_descriptor_elements(out.offset_by(static_cast<ptrdiff_t>(i)).data, *out.conversion_descriptor, converted,
                                fp32, count);
  }
}

// Applies an activation to several short runs. Copies the runs to a contiguous buffer, and the results back, so that
// one kernel call can process many runs.
static void apply_to_strided_runs(const VELTActivation& activation, activation_operand out, activation_operand in,
                                  const std::array<ptrdiff_t, 2>& strides, size_t run_length, size_t run_count) {
  constexpr size_t max_elements = 1024;
  alignas(64) std::byte packed_in[max_elements * sizeof(int64_t)], packed_out[max_elements * sizeof(int64_t)];
  const size_t element_sizes[] = {element_bytes(out.type), element_bytes(in.type)};
  const auto copy_runs = [&](size_t operand_index, size_t count, const void* source, ptrdiff_t source_stride,
                             void* destination, ptrdiff_t destination_stride) {
    const auto element_size = static_cast<ptrdiff_t>(element_sizes[operand_index]);
    copy_segments(run_length * element_sizes[operand_index], count, static_cast<const std::byte*>(source),
                  source_stride * element_size, static_cast<std::byte*>(destination),
                  destination_stride * element_size);
  };
  const auto packed_stride = static_cast<ptrdiff_t>(run_length);
  for (size_t count; run_count != 0; run_count -= count) {
    count = std::min(run_count, max_elements / run_length);
    copy_runs(1, count, in.data, strides[1], packed_in, packed_stride);
    apply_activation(activation, {packed_out, out.type, out.conversion_descriptor},
                     {packed_in, in.type, in.conversion_descriptor}, count * run_length);
    copy_runs(0, count, packed_out, packed_stride, out.data, strides[0]);
    in = in.offset_by(static_cast<ptrdiff_t>(count) * strides[1]),
    out = out.offset_by(static_cast<ptrdiff_t>(count) * strides[0]);
  }
}

void run_planned_activation(const VELTActivation& activation, const nest_plan<2>& plan, const activation_operand& out,
                            const activation_operand& in, size_t threads) {
  const size_t element_size = element_bytes(out.type);
  if (is_single_run(plan) && !exceeds_caches(plan.nest.run_length * element_size, 1))
    return apply_activation(activation, out, in, plan.nest.run_length);
  if (plan.nest.rank != 0 && plan.nest.run_length <= max_packed_run_length)
    return parallel_inner_loops(plan, [&](const auto& offset, const auto& strides, size_t n, size_t run_count) {
      apply_to_strided_runs(activation, out.offset_by(offset[0]), in.offset_by(offset[1]), strides, n, run_count);
    }, threads);
  // Non-temporal stores aren't used if the output overwrites the input, because this memory is in the cache already.
  const bool uses_streaming_stores =
      !out.conversion_descriptor && out.data != in.data &&
      exceeds_caches(plan.element_count() * element_size, plan.is_parallel() ? threads : 1);
  parallel_elementwise(
      plan,
      [&](const auto& offset, size_t n) {
        const activation_operand out_run = out.offset_by(offset[0]), in_run = in.offset_by(offset[1]);
        if (!uses_streaming_stores) return apply_activation(activation, out_run, in_run, n);
        stream_elements(out_run.data, element_size, n, [&](void* results, size_t first, size_t count) {
          apply_activation(activation, {results, out_run.type}, in_run.offset_by(static_cast<ptrdiff_t>(first)), count);
        });
      },
      threads);
}

}  // namespace velt
