#include "ops/activation/classic/softmax_groups.h"

#include "foundation/memory.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "ops/activation/softmax.h"

#include <optional>

namespace velt {
namespace {

// Calls softmax kernels for groups of elements (see softmax.h). These kernels need fp32 elements and certain strides.
// If an operand has another type or other strides, its elements are copied to a buffer, several adjacent groups at a
// time, and results are copied back.
template <size_t N> class softmax_groups {
 public:
  // `needs_contiguous_groups` tells whether the kernel needs the elements of each group to be contiguous.
  softmax_groups(uint32_t axes, const std::array<view, N>& operands, bool needs_contiguous_groups)
      : operands_(operands), plan_(plan_softmax<N>(operands, axes)),
        uses_interleaved_groups_(!needs_contiguous_groups && plan_.has_interleaved_groups()) {
    const auto is_fp32 = [](const view& tensor) { return tensor.data_type == VELTDataTypeFloat32; };
    const bool overwrites_input = operands[0].data == operands[1].data && !views_equal(operands[0], operands[1]);
    const bool has_supported_strides =
        plan_.has_contiguous_groups() ||
        (!needs_contiguous_groups && plan_.element_nest.rank <= 1 &&
         (uses_interleaved_groups_ ? !overwrites_input : plan_.group_length() <= max_strided_row_length));
    if (has_supported_strides && std::ranges::all_of(operands, is_fp32)) return;
    groups_per_buffer_ = std::min(plan_.adjacent_group_count,
                                  std::clamp<size_t>(max_elements / plan_.group_length() / 16 * 16, 16, max_groups));
  }

  // Calls compute_groups(operand_groups, n, length) for all groups, n at a time. `operand_groups` has the buffers of
  // all operands, and the first one receives the results. The old elements of the output are only in the buffer if
  // `reads_old_output` is set.
  template <class F>
  int process_all_groups(const filter_parameters& parameters, size_t threads, bool reads_old_output,
                         F&& compute_groups) {
    const size_t group_length = plan_.group_length();
    plan_.split_for_threads(
        split_filter_work({plan_.group_count(), 1, group_length, false}, true, threads).runs_per_chunk);
    if (groups_per_buffer_ == 0) {
      parallel_softmax(plan_, threads, [&](const auto& first_offset, size_t n, size_t) {
        std::array<strided_rows<float>, N> operand_groups;
        for (size_t i = 0; i < N; ++i)
          operand_groups[i] = {static_cast<float*>(operands_[i].data) + first_offset[i],
                               static_cast<size_t>(plan_.group_stride[i]),
                               plan_.element_nest.rank ? static_cast<size_t>(plan_.element_nest.stride[i][0]) : 1};
        compute_groups(operand_groups, n, group_length);
      });
      return 0;
    }
    const work_split& split = plan_.split;
    const size_t chunk_count = ((split.run_count - 1) / split.runs_per_chunk + 1) *
                               ((plan_.adjacent_group_count - 1) / split.run_chunk_length + 1);
    const size_t elements_per_operand = groups_per_buffer_ * group_length;
    const call_scratch buffers(parameters, chunk_count, N * elements_per_operand * sizeof(float));
    if (!buffers.data) return report_failure("VELT Activation Apply: failed to allocate memory");
    parallel_softmax(plan_, threads, [&](std::array<ptrdiff_t, N> first_offset, size_t n, size_t chunk) {
      std::array<strided_rows<float>, N> operand_groups;
      for (size_t i = 0; i < N; ++i)
        operand_groups[i] = {static_cast<float*>(buffers.data) + (chunk * N + i) * elements_per_operand,
                             uses_interleaved_groups_ ? 1 : group_length,
                             uses_interleaved_groups_ ? groups_per_buffer_ : 1};
      for (size_t done_count = 0; done_count < n; done_count += groups_per_buffer_) {
        const size_t count = std::min(groups_per_buffer_, n - done_count);
        for (size_t i = reads_old_output ? 0 : 1; i < N; ++i)
          copy_groups<false>(i, first_offset[i], operand_groups[i], count);
        compute_groups(operand_groups, count, group_length);
        copy_groups<true>(0, first_offset[0], operand_groups[0], count);
        for (size_t i = 0; i < N; ++i)
          first_offset[i] += static_cast<ptrdiff_t>(groups_per_buffer_) * plan_.group_stride[i];
      }
    });
    return 0;
  }

 private:
  // The buffer of an operand holds at most this many groups and elements, so that all buffers stay in the cache.
  static constexpr size_t max_groups = 64, max_elements = 16384;

  // Converts n adjacent groups of an operand to fp32, and stores them in `groups`. With `copies_back`, converts
  // `groups` back and stores them in the operand. The first group begins at offset `first_offset`. Contiguous elements
  // are converted in one call.
  template <bool copies_back>
  void copy_groups(size_t operand_index, ptrdiff_t first_offset, const strided_rows<float>& groups, size_t n) const {
    const view& tensor = operands_[operand_index];
    const VELTNDArrayDescriptor descriptor = element_descriptor_of(tensor),
                                fp32 = type_descriptor(VELTDataTypeFloat32);
    const auto convert_elements = [&](ptrdiff_t offset, float* fp32_values, size_t count) {
      std::byte* const elements = element_ptr(tensor, offset);
      if (copies_back) convert_descriptor_elements(elements, descriptor, fp32_values, fp32, count);
      else convert_descriptor_elements(fp32_values, fp32, elements, descriptor, count);
    };
    loop_nest<N> group_nest = plan_.element_nest;
    size_t element_index = 0;
    if (plan_.group_stride[operand_index] != 1) {
      size_t run_length = 1;
      if (group_nest.rank != 0 && group_nest.stride[operand_index][0] == 1)
        run_length = group_nest.size[0], group_nest.remove_dimension(0);
      const bool are_groups_adjacent =
          run_length == plan_.group_length() && plan_.group_stride[operand_index] == static_cast<ptrdiff_t>(run_length);
      if (are_groups_adjacent) run_length *= std::exchange(n, 1);
      return for_each_run(group_nest, all_runs(group_nest), [&](const auto& offset, size_t) {
        for (size_t r = 0; r < n; ++r)
          convert_elements(
              first_offset + offset[operand_index] + static_cast<ptrdiff_t>(r) * plan_.group_stride[operand_index],
              groups.data + r * groups.row_stride + element_index, run_length);
        element_index += run_length;
      });
    }
    if (!uses_interleaved_groups_ && group_nest.rank == 1 && tensor.data_type == VELTDataTypeFloat32) {
      float* const columns = static_cast<float*>(tensor.data) + first_offset;
      const auto stride = static_cast<size_t>(group_nest.stride[operand_index][0]);
      if (copies_back)
        return transpose_2d(sizeof(float), plan_.group_length(), n, groups.data, groups.row_stride, columns, stride);
      return transpose_2d(sizeof(float), n, plan_.group_length(), columns, stride, groups.data, groups.row_stride);
    }
    // Transposes the values, in blocks of up to 16 elements of each group, so that each group becomes a row.
    constexpr size_t max_rows = 16;
    float transposed[max_rows][max_groups];
    for_each_run(group_nest, all_runs(group_nest), [&](const auto& offset, size_t) {
      const size_t k = element_index % max_rows, rows = std::min(max_rows, plan_.group_length() - (element_index - k));
      float* const out_rows = groups.data + (element_index - k);
      if (copies_back && !uses_interleaved_groups_ && k == 0)
        transpose_2d(sizeof(float), rows, n, out_rows, groups.row_stride, transposed, max_groups);
      convert_elements(first_offset + offset[operand_index],
                       uses_interleaved_groups_ ? groups.data + element_index * groups.stride : transposed[k], n);
      if (!copies_back && !uses_interleaved_groups_ && k + 1 == rows)
        transpose_2d(sizeof(float), n, rows, transposed, max_groups, out_rows, groups.row_stride);
      ++element_index;
    });
  }

  const std::array<view, N> operands_;
  softmax_plan<N> plan_;
  const bool uses_interleaved_groups_;
  // Number of groups that are copied to buffers at a time, or 0 if kernels access the operands directly.
  size_t groups_per_buffer_ = 0;
};

softmax_kind softmax_kind_of(const VELTActivation& activation) {
  return activation.function == VELTActivationFunctionLogSoftmax ? softmax_kind::log_softmax : softmax_kind::softmax;
}

}  // namespace

int apply_softmax(const VELTActivation& activation, uint32_t axes, const std::array<view, 2>& operands,
                  const filter_parameters& parameters, size_t threads) {
  const softmax_kind kind = softmax_kind_of(activation);
  const auto compute_rows = [&](const auto& groups, size_t n, size_t group_length) {
    const auto& [out, in] = groups;
    softmax_each_row(VELTDataTypeFloat32, kind, {out.data, out.row_stride, out.stride},
                     {in.data, in.row_stride, in.stride}, n, group_length);
  };
  return softmax_groups<2>(axes, operands, false).process_all_groups(parameters, threads, false, compute_rows);
}

int apply_softmax_backward(const VELTActivation& activation, uint32_t axes, const softmax_gradient& gradient,
                           const filter_parameters& parameters, size_t threads) {
  const auto compute_row_gradients = [&](const auto& groups, size_t n, size_t group_length) {
    const auto stride = [&](size_t i) { return static_cast<ptrdiff_t>(groups[i].row_stride); };
    activation_backward_operands first_group;
    first_group.in_delta = groups[0].data;
    first_group.out_delta = groups[1].data;
    (gradient.uses_forward_input ? first_group.in : first_group.out) = groups[2].data;
    first_group.accumulates_in_delta = gradient.accumulate;
    softmax_rows_backward(softmax_kind_of(activation), first_group, {n, stride(2), stride(1), stride(0)}, group_length);
  };
  return softmax_groups<3>(axes, gradient.operands, true)
      .process_all_groups(parameters, threads, gradient.accumulate, compute_row_gradients);
}

}  // namespace velt
