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
    const activation_operand out_block = out.offset_by(static_cast<ptrdiff_t>(i));
    const activation_operand in_block = in.offset_by(static_cast<ptrdiff_t>(i));
    convert_descriptor_elements(converted, fp32, in_block.data, *in.conversion_descriptor, count);
    apply_bias_and_activation(converted, activation, count);
    convert_descriptor_elements(out_block.data, *out.conversion_descriptor, converted, fp32, count);
  }
}

void copy_runs(const activation_operand& source, ptrdiff_t source_stride, const activation_operand& destination,
               ptrdiff_t destination_stride, size_t run_length, size_t run_count) {
  const size_t element_size = element_bytes(source.type);
  const auto signed_element_size = static_cast<ptrdiff_t>(element_size);
  copy_segments({.bytes = run_length * element_size, .count = run_count},
                {static_cast<const std::byte*>(source.data), source_stride * signed_element_size},
                {static_cast<std::byte*>(destination.data), destination_stride * signed_element_size});
}

// Applies an activation to several short runs. Copies the runs to a contiguous buffer, and the results back, so that
// one kernel call can process many runs. `strides` are the distances between successive runs in `out` and `in`.
static void apply_to_strided_runs(const VELTActivation& activation, const activation_operand& out,
                                  const activation_operand& in, const std::array<ptrdiff_t, 2>& strides,
                                  size_t run_length, size_t run_count) {
  constexpr size_t max_elements = 1024, max_element_size = sizeof(int64_t);
  static_assert(max_packed_run_length <= max_elements);
  const auto [out_stride, in_stride] = strides;
  alignas(64) std::byte in_buffer[max_elements * max_element_size], out_buffer[max_elements * max_element_size];
  const activation_operand packed_in{in_buffer, in.type, in.conversion_descriptor};
  const activation_operand packed_out{out_buffer, out.type, out.conversion_descriptor};
  const auto packed_stride = static_cast<ptrdiff_t>(run_length);
  const size_t runs_per_call = max_elements / run_length;
  for (size_t first_run = 0; first_run < run_count; first_run += runs_per_call) {
    const size_t count = std::min(runs_per_call, run_count - first_run);
    const auto run_index = static_cast<ptrdiff_t>(first_run);
    copy_runs(in.offset_by(run_index * in_stride), in_stride, packed_in, packed_stride, run_length, count);
    apply_activation(activation, packed_out, packed_in, count * run_length);
    copy_runs(packed_out, packed_stride, out.offset_by(run_index * out_stride), out_stride, run_length, count);
  }
}

// Like `apply_activation`, but writes the results with non-temporal stores. The operands must not need a conversion.
static void stream_activation(const VELTActivation& activation, const activation_operand& out,
                              const activation_operand& in, size_t n) {
  const auto compute_elements = [&](void* results, size_t first, size_t count) {
    const activation_operand result_operand{.data = results, .type = out.type};
    apply_activation(activation, result_operand, in.offset_by(static_cast<ptrdiff_t>(first)), count);
  };
  stream_elements(out.data, element_bytes(out.type), n, compute_elements);
}

// The plan describes the tensors as runs, which are ranges of contiguous elements, and as loops over these runs. There
// are three cases: a small tensor with a single run takes one call. Short runs are copied to a buffer, so that one call
// computes many of them. Otherwise, there is a call for each run, with non-temporal stores if the output exceeds the
// caches.
void run_planned_activation(const VELTActivation& activation, const nest_plan<2>& plan, const activation_operand& out,
                            const activation_operand& in, size_t threads) {
  constexpr size_t one_thread = 1;
  const size_t run_length = plan.nest.run_length;
  const size_t element_size = element_bytes(out.type);
  if (is_single_run(plan) && !exceeds_caches(run_length * element_size, one_thread)) {
    apply_activation(activation, out, in, run_length);
    return;
  }
  if (plan.nest.rank != 0 && run_length <= max_packed_run_length) {
    const auto process_runs = [&](const auto& offset, const auto& strides, size_t n, size_t run_count) {
      apply_to_strided_runs(activation, out.offset_by(offset[0]), in.offset_by(offset[1]), strides, n, run_count);
    };
    parallel_inner_loops(plan, process_runs, threads);
    return;
  }
  // Non-temporal stores aren't used if the output overwrites the input, because this memory is in the cache already.
  const bool uses_streaming_stores =
      !out.conversion_descriptor && out.data != in.data &&
      exceeds_caches(plan.element_count() * element_size, plan.is_parallel() ? threads : one_thread);
  const auto process_run = [&](const auto& offset, size_t n) {
    const activation_operand out_run = out.offset_by(offset[0]);
    const activation_operand in_run = in.offset_by(offset[1]);
    if (uses_streaming_stores) stream_activation(activation, out_run, in_run, n);
    else apply_activation(activation, out_run, in_run, n);
  };
  parallel_elementwise(plan, process_run, threads);
}

}  // namespace velt
