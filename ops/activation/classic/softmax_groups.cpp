#include "ops/activation/classic/softmax_groups.h"

#include "foundation/memory.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "ops/activation/softmax.h"

#include <algorithm>

namespace velt {
namespace {

enum class copy_direction : uint8_t { to_buffer, from_buffer };

// Converts contiguous elements of a tensor to fp32, or fp32 values back to the type of the tensor.
class element_converter {
 public:
  element_converter(const view& tensor, copy_direction direction)
      : tensor_(tensor), direction_(direction), descriptor_(element_descriptor_of(tensor)) {}

  void convert(ptrdiff_t offset, float* fp32_values, size_t count) const {
    std::byte* const elements = element_ptr(tensor_, offset);
    if (direction_ == copy_direction::to_buffer)
      convert_descriptor_elements(fp32_values, fp32_, elements, descriptor_, count);
    else convert_descriptor_elements(elements, descriptor_, fp32_values, fp32_, count);
  }

 private:
  const view& tensor_;
  const copy_direction direction_;
  const VELTNDArrayDescriptor descriptor_;
  const VELTNDArrayDescriptor fp32_ = type_descriptor(VELTDataTypeFloat32);
};

// Which groups a softmax kernel supports: any groups, or only those whose elements are contiguous.
enum class supported_groups : uint8_t { any, contiguous };

// Calls softmax kernels for groups of elements (see softmax.h). These kernels need fp32 elements and certain strides.
// If an operand has another type or other strides, its elements are copied to a buffer, several adjacent groups at a
// time, and results are copied back.
template <size_t N> class softmax_groups {
 public:
  softmax_groups(uint32_t axes, const std::array<view, N>& operands, supported_groups supported)
      : operands_(operands), plan_(plan_softmax<N>(operands, axes)),
        uses_interleaved_groups_(supported == supported_groups::any && plan_.has_interleaved_groups()) {
    if (can_access_operands(supported)) return;
    constexpr size_t columns_per_vector = 16;
    const size_t cached_groups = max_elements / plan_.group_length() / columns_per_vector * columns_per_vector;
    groups_per_buffer_ =
        std::min(plan_.adjacent_group_count, std::clamp(cached_groups, columns_per_vector, max_groups));
  }

  // Calls compute_groups(operand_groups, n, length) for all groups, n at a time. `operand_groups` has the groups of all
  // operands, and the first operand receives the results. The old elements of the output are only available if
  // `reads_old_output` is set.
  template <class F>
  int process_all_groups(const filter_parameters& parameters, size_t threads, bool reads_old_output,
                         const F& compute_groups) {
    const grouped_runs groups{
        .group_count = plan_.group_count(), .run_length = plan_.group_length(), .is_transcendental = true};
    plan_.split_for_threads(split_filter_work(groups, threads).runs_per_chunk);
    const bool needs_buffers = groups_per_buffer_ != 0;
    if (needs_buffers) return process_in_buffers(parameters, threads, reads_old_output, compute_groups);
    process_in_place(threads, compute_groups);
    return 0;
  }

 private:
  // The buffer of an operand holds at most this many groups and elements, so that all buffers stay in the cache.
  static constexpr size_t max_groups = 64, max_elements = 16384;

  using groups_of_operands = std::array<strided_rows<float>, N>;

  // Whether kernels can access the operands directly.
  bool can_access_operands(supported_groups supported) const {
    for (const view& operand : operands_)
      if (operand.data_type != VELTDataTypeFloat32) return false;
    if (plan_.has_contiguous_groups()) return true;
    if (supported == supported_groups::contiguous || plan_.element_nest.rank > 1) return false;
    if (!uses_interleaved_groups_) return plan_.group_length() <= max_strided_row_length;
    const bool overwrites_input =
        operands_[0].data == operands_[1].data && !views_equal(operands_[0], operands_[1]);
    return !overwrites_input;
  }

  // Passes the groups to the kernel without copying them. A group consists of the elements that one softmax covers. In
  // `groups`, `row_stride` is the distance between adjacent groups, and `stride` that between the elements of a group,
  // which must be constant. The tensors must be fp32 (see `can_access_operands`).
  template <class F> void process_in_place(size_t threads, const F& compute_groups) const {
    const auto process_groups = [&](const auto& first_offset, size_t n, size_t /*chunk*/) {
      groups_of_operands groups;
      for (size_t i = 0; i < N; ++i) {
        const bool have_one_element = plan_.element_nest.rank == 0;
        groups[i] = {.data = static_cast<float*>(operands_[i].data) + first_offset[i],
                     .row_stride = static_cast<size_t>(plan_.group_stride[i]),
                     .stride = have_one_element ? 1 : static_cast<size_t>(plan_.element_nest.stride[i][0])};
      }
      compute_groups(groups, n, plan_.group_length());
    };
    parallel_softmax(plan_, process_groups, threads);
  }

  // Copies groups to fp32 buffers, computes them there, and copies the results back. A group consists of the elements
  // that one softmax covers, and a buffer has space for `groups_per_buffer_` of them. Each chunk, which is the work of
  // one thread, has its own buffers, one for each operand. Operand 0 is the output, so it is only copied to its buffer
  // if the kernel adds to the old values (`reads_old_output`).
  template <class F>
  int process_in_buffers(const filter_parameters& parameters, size_t threads, bool reads_old_output,
                         const F& compute_groups) const {
    const size_t elements_per_operand = groups_per_buffer_ * plan_.group_length();
    const call_scratch buffers(parameters, plan_.chunk_count(), N * elements_per_operand * sizeof(float));
    if (!buffers.data) return report_failure("VELT Activation Apply: failed to allocate memory");
    // `offset` is that of the first group that is in the buffers, for each operand.
    const auto process_groups = [&](std::array<ptrdiff_t, N> offset, size_t group_count, size_t chunk) {
      float* const chunk_buffers = static_cast<float*>(buffers.data) + chunk * N * elements_per_operand;
      groups_of_operands groups;
      for (size_t i = 0; i < N; ++i) groups[i] = arrange_buffer(chunk_buffers + i * elements_per_operand);
      for (size_t first_group = 0; first_group < group_count; first_group += groups_per_buffer_) {
        const size_t count = std::min(groups_per_buffer_, group_count - first_group);
        const auto copy_operand = [&](copy_direction direction, size_t i) {
          copy_groups(direction, {.operand = i, .offset = offset[i], .buffer = groups[i], .count = count});
        };
        for (size_t i = reads_old_output ? 0 : 1; i < N; ++i) copy_operand(copy_direction::to_buffer, i);
        compute_groups(groups, count, plan_.group_length());
        copy_operand(copy_direction::from_buffer, 0);
        for (size_t i = 0; i < N; ++i)
          offset[i] += static_cast<ptrdiff_t>(groups_per_buffer_) * plan_.group_stride[i];
      }
    };
    parallel_softmax(plan_, process_groups, threads);
    return 0;
  }

  // Returns how groups are stored in a buffer: interleaved, so that each group is a column, or one after the other.
  strided_rows<float> arrange_buffer(float* buffer) const {
    if (uses_interleaved_groups_) return {.data = buffer, .row_stride = 1, .stride = groups_per_buffer_};
    return {.data = buffer, .row_stride = plan_.group_length(), .stride = 1};
  }

  // `count` adjacent groups of an operand, of which the first begins at `offset`, and the buffer for them.
  struct buffered_groups {
    size_t operand;
    ptrdiff_t offset;
    const strided_rows<float>& buffer;
    size_t count;
  };

  void copy_groups(copy_direction direction, const buffered_groups& groups) const {
    const view& tensor = operands_[groups.operand];
    const bool are_interleaved_in_tensor = plan_.group_stride[groups.operand] == 1;
    const bool is_fp32_matrix = plan_.element_nest.rank == 1 && tensor.data_type == VELTDataTypeFloat32;
    const element_converter converter(tensor, direction);
    if (!are_interleaved_in_tensor) copy_separate_groups(converter, groups);
    else if (uses_interleaved_groups_) copy_interleaved_groups(converter, groups);
    else if (is_fp32_matrix) transpose_fp32_groups(direction, groups);
    else transpose_groups(direction, converter, groups);
  }

  // Copies groups between a tensor and a buffer, in which they are stored one after the other. A group consists of the
  // elements that one softmax covers. `group_nest` loops over these elements in the tensor, and its innermost loop
  // becomes a run if its elements are contiguous, so that one call converts them. `converter` was made for the tensor
  // and the direction of the copy. In the tensor, groups aren't interleaved.
  void copy_separate_groups(const element_converter& converter, const buffered_groups& groups) const {
    const size_t operand = groups.operand;
    const ptrdiff_t group_stride = plan_.group_stride[operand];
    loop_nest<N> group_nest = plan_.element_nest;
    size_t run_length = 1;
    if (group_nest.rank != 0 && group_nest.stride[operand][0] == 1) {
      run_length = group_nest.size[0];
      group_nest.remove_dimension(0);
    }
    const bool are_groups_contiguous =
        run_length == plan_.group_length() && group_stride == static_cast<ptrdiff_t>(run_length);
    if (are_groups_contiguous) {
      converter.convert(groups.offset, groups.buffer.data, groups.count * run_length);
      return;
    }
    float* buffer = groups.buffer.data;
    for_each_run(group_nest, all_runs(group_nest), [&](const auto& run_offset, size_t) {
      for (size_t i = 0; i < groups.count; ++i)
        converter.convert(groups.offset + run_offset[operand] + static_cast<ptrdiff_t>(i) * group_stride,
                          buffer + i * groups.buffer.row_stride, run_length);
      buffer += run_length;
    });
  }

  // Copies groups that are interleaved in both the tensor and the buffer.
  void copy_interleaved_groups(const element_converter& converter, const buffered_groups& groups) const {
    float* buffer = groups.buffer.data;
    for_each_run(plan_.element_nest, all_runs(plan_.element_nest), [&](const auto& element_offset, size_t) {
      converter.convert(groups.offset + element_offset[groups.operand], buffer, groups.count);
      buffer += groups.buffer.stride;
    });
  }

  // Copies groups that are interleaved only in the tensor, if all their elements have the same distance and need no
  // conversion.
  void transpose_fp32_groups(copy_direction direction, const buffered_groups& groups) const {
    float* const columns = static_cast<float*>(operands_[groups.operand].data) + groups.offset;
    const auto column_stride = static_cast<size_t>(plan_.element_nest.stride[groups.operand][0]);
    const strided_rows<float>& rows = groups.buffer;
    if (direction == copy_direction::to_buffer)
      transpose_2d(sizeof(float), {.width = groups.count, .height = plan_.group_length()}, {columns, column_stride},
                   {rows.data, rows.row_stride});
    else
      transpose_2d(sizeof(float), {.width = plan_.group_length(), .height = groups.count}, {rows.data, rows.row_stride},
                   {columns, column_stride});
  }

  // Copies groups that are interleaved only in the tensor. A group consists of the elements that one softmax covers.
  // For example, two groups a and b are stored as a0 b0 a1 b1 a2 b2 there, and as a0 a1 a2 b0 b1 b2 in the buffer.
  // Transposes blocks of up to 16 elements of each group. `converter` was made for `direction`, so it either reads
  // `transposed` or writes to it.
  void transpose_groups(copy_direction direction, const element_converter& converter,
                        const buffered_groups& groups) const {
    constexpr size_t max_block_elements = 16;
    const loop_nest<N>& group_nest = plan_.element_nest;
    float transposed[max_block_elements][max_groups];
    for_each_subrange(all_runs(group_nest), max_block_elements, [&](range elements) {
      const size_t element_count = elements.size();
      float* const rows = groups.buffer.data + elements.begin;
      if (direction == copy_direction::from_buffer)
        transpose_2d(sizeof(float), {.width = element_count, .height = groups.count}, {rows, groups.buffer.row_stride},
                     {transposed, max_groups});
      float* column_values = transposed[0];
      for_each_run(group_nest, elements, [&](const auto& element_offset, size_t) {
        converter.convert(groups.offset + element_offset[groups.operand], column_values, groups.count);
        column_values += max_groups;
      });
      if (direction == copy_direction::to_buffer)
        transpose_2d(sizeof(float), {.width = groups.count, .height = element_count}, {transposed, max_groups},
                     {rows, groups.buffer.row_stride});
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
  constexpr bool reads_old_output = false;
  const softmax_kind kind = softmax_kind_of(activation);
  const auto compute_rows = [&](const auto& groups, size_t n, size_t group_length) {
    const auto& [out, in] = groups;
    softmax_each_row(VELTDataTypeFloat32, kind, {out.data, out.row_stride, out.stride},
                     {in.data, in.row_stride, in.stride}, n, group_length);
  };
  softmax_groups<2> groups(axes, operands, supported_groups::any);
  return groups.process_all_groups(parameters, threads, reads_old_output, compute_rows);
}

// Computes the gradient of the input of a softmax. `axes` is a bit mask of the dimensions that each softmax covers, and
// the elements of one softmax are a group. The gradient is computed from the input or the output of the forward call,
// as `uses_forward_input` tells. `compute_row_gradients` gets n groups at a time, each of which is a contiguous row.
int apply_softmax_backward(const VELTActivation& activation, uint32_t axes, const softmax_gradient& gradient,
                           const filter_parameters& parameters, size_t threads) {
  const softmax_kind kind = softmax_kind_of(activation);
  const auto compute_row_gradients = [&](const auto& groups, size_t n, size_t group_length) {
    const auto& [in_delta, out_delta, forward_value] = groups;       // in the order of `gradient.operands`
    activation_backward_operands first_group{.out_delta = out_delta.data,
                                             .in_delta = in_delta.data,
                                             .accumulates_in_delta = gradient.accumulate};
    if (gradient.uses_forward_input) first_group.in = forward_value.data;
    else first_group.out = forward_value.data;
    const softmax_backward_rows rows{.count = n,
                                     .x_or_y_stride = static_cast<ptrdiff_t>(forward_value.row_stride),
                                     .out_delta_stride = static_cast<ptrdiff_t>(out_delta.row_stride),
                                     .in_delta_stride = static_cast<ptrdiff_t>(in_delta.row_stride)};
    softmax_rows_backward(kind, first_group, rows, group_length);
  };
  // The kernel needs contiguous groups, so others are copied to buffers. If it accumulates, it adds to the old
  // gradient, which must then be in the buffers, too.
  softmax_groups<3> groups(axes, gradient.operands, supported_groups::contiguous);
  return groups.process_all_groups(parameters, threads, gradient.accumulate, compute_row_gradients);
}

}  // namespace velt
