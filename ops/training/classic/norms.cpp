#include "ops/training/classic/norms.h"

#include "foundation/axis_plan.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/training/optimizers.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

const float* input_ptr(const view& v, ptrdiff_t offset = 0) { return static_cast<const float*>(v.data) + offset; }
float* output_ptr(const view& v, ptrdiff_t offset) { return static_cast<float*>(v.data) + offset; }

constexpr uint32_t all_axes = ~0u;
uint32_t axes_or_all(uint32_t axes) { return axes ? axes : all_axes; }

// --- Groups: the elements of a tensor that have a common norm -----------------------------------------------------

// A plan has two operands. The first one is a tensor. The second one is another tensor with the same sizes and strides,
// or the norms of the first one, with stride 0 along the reduced dimensions.
enum plan_operand : size_t { tensor_operand, norms_operand };
using operand_offsets = std::array<ptrdiff_t, 2>;

// Divides a tensor into groups. A group contains all elements that differ only in their positions along the dimensions
// in `axes`.
axis_plan<2> plan_groups(const view& tensor, const view& second_operand, uint32_t axes) {
  // Views keep the order of the descriptor's dimensions, so the contiguous dimension is the first or the last one.
  const bool is_first_contiguous = tensor.rank > 1 && tensor.stride[0] <= tensor.stride[tensor.rank - 1];
  axis_plan<2> plan = plan_axes<2>({tensor, second_operand}, axes,
                                   is_first_contiguous ? innermost_axis::first : innermost_axis::last);
  plan.split_off_reduced_run();
  return plan;
}

// Whether the groups are interleaved, like the columns of a row-major matrix. Otherwise, each group consists of runs of
// contiguous elements.
bool has_adjacent_groups(const axis_plan<2>& plan) {
  return plan.reduced_nest.run_length == 1 && plan.group_nest.rank > 0 &&
         plan.group_nest.stride[tensor_operand][0] == 1;
}

// Returns the distance in elements between two adjacent groups.
ptrdiff_t group_stride(const axis_plan<2>& plan, plan_operand operand) {
  return plan.group_nest.rank > 0 ? plan.group_nest.stride[operand][0] : 0;
}

// The norms of up to this number of groups are computed at a time.
constexpr size_t max_adjacent_groups = 1024;

// Returns how many groups are processed at a time. Groups that consist of runs are so few that they stay in the cache
// between the computation of their norms and their scaling.
size_t find_groups_per_chunk(const axis_plan<2>& plan) {
  if (has_adjacent_groups(plan)) return max_adjacent_groups;
  constexpr size_t cached_elements = 0x4000;
  const size_t group_size = plan.reduced_nest.run_count() * plan.reduced_nest.run_length;
  return std::clamp<size_t>(cached_elements / std::max<size_t>(group_size, 1), 1, max_adjacent_groups);
}

// Calls process_groups(offsets, group_count) for chunks of adjacent groups. `offsets` are those of the first group.
template <class F> void for_each_group_chunk(const axis_plan<2>& plan, const F& process_groups) {
  const size_t groups_per_chunk = find_groups_per_chunk(plan);
  const auto process_loop = [&](operand_offsets offsets, size_t group_count) {
    for (size_t first_group = 0; first_group < group_count; first_group += groups_per_chunk) {
      process_groups(offsets, std::min(groups_per_chunk, group_count - first_group));
      for (const plan_operand operand : {tensor_operand, norms_operand})
        offsets[operand] += static_cast<ptrdiff_t>(groups_per_chunk) * group_stride(plan, operand);
    }
  };
  for_each_inner_loop(plan.group_nest, all_runs(plan.group_nest), process_loop);
}

// --- Norms and scaling of groups ----------------------------------------------------------------------------------

// A sum for each group. The kernels read and write a multiple of eight sums.
using group_sums = std::array<double, max_adjacent_groups>;
static_assert(max_adjacent_groups % 8 == 0);

// A group is a set of elements that have a common norm. If the norms of the columns of a row-major matrix are computed,
// the groups are adjacent: each row has one element of each group. If the norms of its rows are computed, each group is
// a run of contiguous elements.

// Adds the squares of each group's elements to the group's sum, for adjacent groups.
void add_squares_of_adjacent_groups(const axis_plan<2>& plan, const float* x, size_t group_count, group_sums& sums) {
  const auto add_squares = select_kernels_for_cpu(optimizer_table).add_squares;
  const ptrdiff_t row_stride = plan.reduced_nest.rank > 0 ? plan.reduced_nest.stride[tensor_operand][0] : 0;
  for_each_inner_loop(plan.reduced_nest, all_runs(plan.reduced_nest), [&](const auto& offsets, size_t row_count) {
    add_squares(sums.data(), x + offsets[tensor_operand], group_count, row_count, row_stride);
  });
}

// Adds the squares of each group's elements to the group's sum, for groups that consist of runs of contiguous elements.
// All groups have the same shape, and successive ones are `group_stride` elements apart. So the offset of a run in the
// first group and this stride tell where the same run of every group begins.
void add_squares_of_runs(const axis_plan<2>& plan, const float* x, size_t group_count, group_sums& sums) {
  // Longer runs are split, and the sums of their parts are added in double precision.
  constexpr size_t max_fp32_terms_per_sum = 2048;
  const auto sum_squares = select_kernels_for_cpu(optimizer_table).sum_squares;
  for_each_run(plan.reduced_nest, all_runs(plan.reduced_nest), [&](const auto& offsets, size_t run_length) {
    for (size_t position = 0; position < run_length; position += max_fp32_terms_per_sum) {
      const float* const elements = x + offsets[tensor_operand] + position;
      const size_t length = std::min(max_fp32_terms_per_sum, run_length - position);
      float fp32_sums[max_adjacent_groups];
      sum_squares(fp32_sums, elements, length, group_count, group_stride(plan, tensor_operand));
      for (size_t i = 0; i < group_count; ++i) sums[i] += fp32_sums[i];
    }
  });
}

// Computes the sum of squares of each of `group_count` adjacent groups, the first of which begins at x.
void compute_sums_of_squares(const axis_plan<2>& plan, const float* x, size_t group_count, group_sums& sums) {
  std::fill_n(sums.begin(), group_count, 0.0);
  if (has_adjacent_groups(plan)) add_squares_of_adjacent_groups(plan, x, group_count, sums);
  else add_squares_of_runs(plan, x, group_count, sums);
}

void compute_norms(const axis_plan<2>& plan, const float* x, size_t group_count, float* norms) {
  group_sums sums;
  compute_sums_of_squares(plan, x, group_count, sums);
  select_kernels_for_cpu(optimizer_table).square_roots(norms, sums.data(), group_count);
}

// Multiplies the elements of each group, which have a common norm, by the group's factor, for `group_count` adjacent
// groups. Stores the products in `out`, or adds them to `out` if `accumulates` is set. Both tensors have the strides of
// the plan's first tensor. `reduced_nest` loops over the runs of contiguous elements of the first group.
void scale_groups(const axis_plan<2>& plan, float* out, const float* x, size_t group_count, const float* factors,
                  bool accumulates = false) {
  const optimizer_kernels& kernels = select_kernels_for_cpu(optimizer_table);
  const auto scale_run = accumulates ? kernels.add_scaled : kernels.scale;
  const auto scale_elementwise = accumulates ? kernels.add_scaled_elementwise : kernels.scale_elementwise;
  for_each_run(plan.reduced_nest, all_runs(plan.reduced_nest), [&](const auto& offsets, size_t run_length) {
    ptrdiff_t offset = offsets[tensor_operand];
    // Adjacent groups are interleaved, like the columns of a row-major matrix. So each run has a single element, and
    // the next elements belong to the next groups.
    if (has_adjacent_groups(plan)) return scale_elementwise(out + offset, x + offset, group_count, factors);
    for (size_t i = 0; i < group_count; ++i) {
      scale_run(out + offset, x + offset, run_length, factors[i]);
      offset += group_stride(plan, tensor_operand);
    }
  });
}

float compute_clip_factor(float max_norm, float norm) { return max_norm < norm ? max_norm / norm : 1; }

// --- Operands of the C functions ----------------------------------------------------------------------------------

// The functions below return false after logging an error. `function` is the name of the C function in the message.

bool log_missing_data(const char* function) { return log_error("VELT %s: Error a tensor has no data", function); }

// A source and a destination tensor with the same shape and strides.
struct tensor_pair {
  view dest, src;

  // Converts both descriptors to views, and checks that they match.
  bool load_views(const char* function, const VELTNDArrayDescriptor& dest_descriptor,
                  const VELTNDArrayDescriptor& src_descriptor) {
    if (!dest_descriptor.data || !src_descriptor.data) return log_missing_data(function);
    if (ndarray_to_canonical(src_descriptor, src) != 0) return false;
    if (ndarray_to_canonical(dest_descriptor, dest) != 0) return false;
    if (src.rank != dest.rank)
      return log_error("VELT %s: Error dimensions of input tensor (%zu) and output tensor (%zu) must match", function,
                      src.rank, dest.rank);
    if (src.data_type != VELTDataTypeFloat32 || dest.data_type != VELTDataTypeFloat32)
      return log_error("VELT %s: Error only supports fp32", function);
    if (!views_equal(src, dest))
      return log_error("VELT %s: Error sizes and strides of input tensor and output tensor must match", function);
    return true;
  }
};

// Changes the view of the norms so that it has the shape of `tensor`: the norms are broadcast, with stride 0, along the
// dimensions in `axes`. For example, the norms of a [2, 3, 4] tensor along dimension 1 are [2, 4] with strides {4, 1},
// and become [2, 3, 4] with strides {4, 0, 1}. Returns false and logs an error if the norms don't have the sizes of all
// other dimensions.
bool broadcast_norms(const char* function, view& norms, const view& tensor, uint32_t axes) {
  view broadcast_view = norms;
  broadcast_view.rank = tensor.rank;
  std::copy_n(tensor.size, tensor.rank, broadcast_view.size);
  std::fill_n(broadcast_view.stride, max_rank, 0);
  size_t kept_dims = 0, matching_dims = 0;
  for (size_t dimension = 0; dimension < tensor.rank; ++dimension) {
    const bool is_reduced = axes >> dimension & 1;
    if (is_reduced) continue;
    const size_t norms_dimension = kept_dims++;
    if (norms_dimension < norms.rank && norms.size[norms_dimension] == tensor.size[dimension]) {
      broadcast_view.stride[dimension] = norms.stride[norms_dimension];
      ++matching_dims;
    }
  }
  if (kept_dims == 0) {                          // the whole tensor has one norm, a vector with one element
    const bool has_one_element = norms.rank == 1 && norms.size[0] == 1;
    kept_dims = 1;
    matching_dims = has_one_element ? 1 : 0;
  }
  if (kept_dims != norms.rank)
    return log_error("VELT %s: Error non-axis dimensions of input tensor (%zu) and output tensor (%zu) must match",
                    function, kept_dims, norms.rank);
  if (matching_dims != kept_dims)
    return log_error("VELT %s: Error non-axis sizes of input tensor and output tensor must match", function);
  norms = broadcast_view;
  return true;
}

// A tensor, and the norms of its groups along some dimensions.
struct tensor_with_norms {
  view tensor, norms;
  axis_plan<2> plan;

  // Converts both descriptors to views, checks that they match, and plans the groups.
  bool load_views(const char* function, const VELTNDArrayDescriptor& tensor_descriptor,
                  const VELTNDArrayDescriptor& norms_descriptor, int norm_type, uint32_t axes) {
    if (!tensor_descriptor.data || !norms_descriptor.data) return log_missing_data(function);
    if (norm_type != VELTL2Norm) return log_error("VELT %s: Error only supports VELTL2Norm", function);
    if (ndarray_to_canonical(tensor_descriptor, tensor) != 0) return false;
    if (ndarray_to_canonical(norms_descriptor, norms) != 0) return false;
    if (tensor.data_type != VELTDataTypeFloat32 || norms.data_type != VELTDataTypeFloat32)
      return log_error("VELT %s: Error only supports fp32", function);
    if (!broadcast_norms(function, norms, tensor, axes)) return false;
    plan = plan_groups(tensor, norms, axes);
    return true;
  }
};

// Checks the i-th tensors of a call that clips several tensors.
bool check_clipped_tensor(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, size_t i) {
  const size_t rank = descriptor_size_count(src.layout);
  if (rank != descriptor_size_count(dest.layout))
    return log_error("VELT ClipByGlobalNorm: src[%zu] and dest[%zu] have a different number of dimensions.\n", i, i);
  if (!src.data || !dest.data) return log_error("VELT ClipByGlobalNorm: src[%zu] or dest[%zu] has no data.\n", i, i);
  if (src.data_type != VELTDataTypeFloat32 || dest.data_type != VELTDataTypeFloat32)
    return log_error("VELT ClipByGlobalNorm: src[%zu] and dest[%zu] must contain fp32 data.", i, i);
  const bool has_same_sizes = std::equal(src.size, src.size + rank, dest.size);
  const bool has_same_strides = std::equal(src.stride, src.stride + rank, dest.stride);
  if (!has_same_sizes || !has_same_strides)
    return log_error("VELT ClipByGlobalNorm: src[%zu] and dest[%zu] have different sizes or strides.\n", i, i);
  view unused_view;
  return ndarray_to_canonical(src, unused_view) == 0;
}

// --- Clipping by the norm of several tensors ----------------------------------------------------------------------

// Returns the view of a tensor whose descriptor was checked.
view load_checked_view(const VELTNDArrayDescriptor& descriptor) {
  view result;
  ndarray_to_canonical(descriptor, result);
  return result;
}

// Returns a plan in which the whole tensor is one group.
axis_plan<2> plan_single_group(const view& tensor) { return plan_groups(tensor, tensor, all_axes); }

float compute_norm_of_tensors(const VELTNDArrayDescriptor** tensors, size_t count) {
  constexpr size_t group_count = 1;
  double sum = 0;
  for (size_t i = 0; i < count; ++i) {
    const view tensor = load_checked_view(*tensors[i]);
    group_sums sums;
    compute_sums_of_squares(plan_single_group(tensor), input_ptr(tensor), group_count, sums);
    sum += sums[0];
  }
  return static_cast<float>(std::sqrt(sum));
}

}  // namespace

int clip_by_value(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, float low, float high) {
  tensor_pair tensors;
  if (!tensors.load_views("ClipByValue", dest, src)) return -1;
  const auto clamp = select_kernels_for_cpu(optimizer_table).clamp;
  const axis_plan<2> plan = plan_groups(tensors.src, tensors.dest, all_axes);
  for_each_run(plan.reduced_nest, all_runs(plan.reduced_nest), [&](const auto& offsets, size_t run_length) {
    const ptrdiff_t offset = offsets[tensor_operand];
    clamp(output_ptr(tensors.dest, offset), input_ptr(tensors.src, offset), run_length, low, high);
  });
  return 0;
}

// Reduces each group whose norm is larger than `max_norm` to this norm. A group has the elements that differ only in
// their positions along the dimensions in `axes`. Bit k of `axes` stands for dimension k, and 0 for all dimensions.
int clip_by_norm(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, uint32_t axes, float max_norm) {
  tensor_pair tensors;
  if (!tensors.load_views("ClipByNorm", dest, src)) return -1;
  const axis_plan<2> plan = plan_groups(tensors.src, tensors.dest, axes_or_all(axes));
  for_each_group_chunk(plan, [&](const operand_offsets& offsets, size_t group_count) {
    const float* const x = input_ptr(tensors.src, offsets[tensor_operand]);
    float* const out = output_ptr(tensors.dest, offsets[tensor_operand]);
    float norms[max_adjacent_groups], factors[max_adjacent_groups];
    compute_norms(plan, x, group_count, norms);
    for (size_t i = 0; i < group_count; ++i) factors[i] = compute_clip_factor(max_norm, norms[i]);
    scale_groups(plan, out, x, group_count, factors);
  });
  return 0;
}

// Multiplies all tensors by the same factor, so that their common norm is at most `max_norm`.
int clip_by_global_norm(VELTNDArrayDescriptor** dest, const VELTNDArrayDescriptor** src, size_t count, float max_norm,
                        float global_norm) {
  for (size_t i = 0; i < count; ++i)
    if (!check_clipped_tensor(*dest[i], *src[i], i)) return -1;
  const float norm = global_norm != 0 ? global_norm : compute_norm_of_tensors(src, count);
  const float factor = compute_clip_factor(max_norm, norm);
  for (size_t i = 0; i < count; ++i) {
    // The destination has the same sizes and strides as the source, so only the source needs a view.
    const view tensor = load_checked_view(*src[i]);
    constexpr size_t group_count = 1;
    scale_groups(plan_single_group(tensor), static_cast<float*>(dest[i]->data), input_ptr(tensor), group_count,
                 &factor);
  }
  return 0;
}

int compute_norm(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, int norm_type, uint32_t axes) {
  tensor_with_norms tensors;
  if (!tensors.load_views("ComputeNorm", src, dest, norm_type, axes_or_all(axes))) return -1;
  const ptrdiff_t norm_stride = group_stride(tensors.plan, norms_operand);
  for_each_group_chunk(tensors.plan, [&](const operand_offsets& offsets, size_t group_count) {
    float norms[max_adjacent_groups];
    compute_norms(tensors.plan, input_ptr(tensors.tensor, offsets[tensor_operand]), group_count, norms);
    float* const out = output_ptr(tensors.norms, offsets[norms_operand]);
    for (size_t i = 0; i < group_count; ++i) out[static_cast<ptrdiff_t>(i) * norm_stride] = norms[i];
  });
  return 0;
}

// Computes the gradient of norms: x * g / n for each element x, where n is the norm of its group, and g is the gradient
// of this norm. The result is 0 if n is 0. A group has the elements that differ only in their positions along the
// dimensions in `axes`. `in` has the sizes and strides of `in_delta`, and `out` those of `out_delta`.
int compute_norm_backward(const void* in, const VELTNDArrayDescriptor& in_delta, const void* out,
                          const VELTNDArrayDescriptor& out_delta, int norm_type, uint32_t axes) {
  tensor_with_norms deltas;
  if (!deltas.load_views("ComputeNorm Backward", in_delta, out_delta, norm_type, axes_or_all(axes))) return -1;
  const bool accumulates = in_delta.flags & VELTNDArrayFlagBackpropAccumulate;
  const ptrdiff_t norm_stride = group_stride(deltas.plan, norms_operand);
  for_each_group_chunk(deltas.plan, [&](const operand_offsets& offsets, size_t group_count) {
    const float* const x = static_cast<const float*>(in) + offsets[tensor_operand];
    const float* const norms = static_cast<const float*>(out) + offsets[norms_operand];
    const float* const norm_deltas = input_ptr(deltas.norms, offsets[norms_operand]);
    float factors[max_adjacent_groups];
    for (size_t i = 0; i < group_count; ++i) {
      const ptrdiff_t offset = static_cast<ptrdiff_t>(i) * norm_stride;
      factors[i] = norms[offset] == 0 ? 0 : norm_deltas[offset] / norms[offset];
    }
    scale_groups(deltas.plan, output_ptr(deltas.tensor, offsets[tensor_operand]), x, group_count, factors, accumulates);
  });
  return 0;
}

}  // namespace velt
