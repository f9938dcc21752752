#include "ops/training/classic/norms.h"

#include "foundation/axis_plan.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/training/optimizers.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

const float* input_ptr(const view& v, ptrdiff_t offset) { return static_cast<const float*>(v.data) + offset; }
float* output_ptr(const view& v, ptrdiff_t offset) { return static_cast<float*>(v.data) + offset; }

// Returns whether the first or the last dimension of a view is the contiguous one. Views keep the order of the
// descriptor's dimensions.
innermost_axis find_contiguous_dimension(const view& v) {
  return v.rank > 1 && v.stride[0] <= v.stride[v.rank - 1] ? innermost_axis::first : innermost_axis::last;
}
uint32_t axes_or_all(uint32_t axes) { return axes ? axes : ~0u; }

// A norm is computed for each group of elements, and for up to this number of groups at a time.
constexpr size_t max_adjacent_groups = 1024;
// Whether the groups are interleaved, like the columns of a row-major matrix. Otherwise, each group consists of runs of
// contiguous elements.
bool has_adjacent_groups(const axis_plan<2>& plan) {
  return plan.reduced_nest.run_length == 1 && plan.group_nest.rank > 0 && plan.group_nest.stride[0][0] == 1;
}

// Returns the distance in elements between two adjacent groups. Each group gets its own norm.
ptrdiff_t group_stride(const axis_plan<2>& plan, size_t operand) {
  return plan.group_nest.rank > 0 ? plan.group_nest.stride[operand][0] : 0;
}

template <class F> void for_each_group_chunk(const axis_plan<2>& plan, F&& process_groups) {
  // If a chunk of groups has at most this many elements, it stays in the cache between the computation of its norms and
  // its scaling.
  constexpr size_t cached_elements = 0x4000;
  const size_t elements_per_group =
                   has_adjacent_groups(plan) ? 0 : plan.reduced_nest.run_count() * plan.reduced_nest.run_length,
               max_groups = std::clamp<size_t>(cached_elements / std::max<size_t>(elements_per_group, 1), 1,
                                               max_adjacent_groups);
  for_each_inner_loop(plan.group_nest, all_runs(plan.group_nest),
                      [&](std::array<ptrdiff_t, 2> offsets, size_t group_count) {
                        for (size_t chunk_group_count; group_count > 0; group_count -= chunk_group_count) {
                          chunk_group_count = std::min(max_groups, group_count);
                          process_groups(offsets, chunk_group_count);
                          for (size_t i = 0; i < 2; ++i)
                            offsets[i] += static_cast<ptrdiff_t>(chunk_group_count) * group_stride(plan, i);
                        }
                      });
}

// Computes the sum of squares of each of `group_count` adjacent groups. Contiguous elements are added in fp32, and the
// results are added in double precision.
using group_sums = std::array<double, max_adjacent_groups + 8>;
void compute_sums_of_squares(const axis_plan<2>& plan, const float* x, size_t group_count, group_sums& sums) {
  const optimizer_kernels& kernels = select_kernels_for_cpu(optimizer_table);
  std::fill_n(sums.begin(), group_count, 0.0);
  if (has_adjacent_groups(plan))
    return for_each_inner_loop(plan.reduced_nest, all_runs(plan.reduced_nest),
                               [&](const auto& offsets, size_t row_count) {
                                 kernels.add_squares(sums.data(), x + offsets[0], group_count, row_count,
                                                     plan.reduced_nest.rank ? plan.reduced_nest.stride[0][0] : 0);
                               });
  constexpr size_t max_fp32_run = 2048;
  for_each_run(plan.reduced_nest, all_runs(plan.reduced_nest), [&](const auto& offsets, size_t run_length) {
    float run_sums[max_adjacent_groups];
    for (size_t position = 0, chunk_length; position < run_length; position += chunk_length) {
      chunk_length = std::min(max_fp32_run, run_length - position);
      kernels.sum_squares(run_sums, x + offsets[0] + position, chunk_length, group_count, group_stride(plan, 0));
      for (size_t i = 0; i < group_count; ++i) sums[i] += run_sums[i];
    }
  });
}

void compute_norms(const axis_plan<2>& plan, const float* x, size_t group_count, float* norms) {
  group_sums sums;
  compute_sums_of_squares(plan, x, group_count, sums);
  select_kernels_for_cpu(optimizer_table).square_roots(norms, sums.data(), group_count);
}

// Multiplies the elements of each group by the group's factor, for `group_count` adjacent groups. Stores the products
// in `out`, or adds them to `out` if `accumulate` is set. Both tensors have the strides of the plan's first tensor.
void scale_groups(const axis_plan<2>& plan, float* out, const float* x, size_t group_count, const float* factors,
                  bool accumulate = false) {
  const optimizer_kernels& kernels = select_kernels_for_cpu(optimizer_table);
  for_each_run(plan.reduced_nest, all_runs(plan.reduced_nest), [&](const auto& offsets, size_t run_length) {
    float* out_elements = out + offsets[0];
    const float* x_elements = x + offsets[0];
    if (has_adjacent_groups(plan))
      return (accumulate ? kernels.add_scaled_elementwise : kernels.scale_elementwise)(out_elements, x_elements,
                                                                                       group_count, factors);
    for (size_t i = 0; i < group_count; ++i, out_elements += group_stride(plan, 0), x_elements += group_stride(plan, 0))
      (accumulate ? kernels.add_scaled : kernels.scale)(out_elements, x_elements, run_length, factors[i]);
  });
}

bool log_missing_data(const char* function) { return log_error("VELT %s: Error a tensor has no data", function); }

// A source and a destination tensor with the same shape and strides.
struct tensor_pair {
  view dest, src;

  // Converts both descriptors to views. If a descriptor is invalid or the tensors don't match, logs an error and
  // returns false. `function` is the name of the C function for error messages.
  bool load_views(const char* function, const VELTNDArrayDescriptor& dest_descriptor,
                  const VELTNDArrayDescriptor& src_descriptor) {
    if (!dest_descriptor.data || !src_descriptor.data) return log_missing_data(function);
    if (ndarray_to_canonical(src_descriptor, src) != 0 || ndarray_to_canonical(dest_descriptor, dest) != 0)
      return false;
    if (src.rank != dest.rank)
      return log_error("VELT %s: Error dimensions of input tensor (%zu) and output tensor (%zu) must match", function,
                      src.rank, dest.rank);
    if (src.data_type != VELTDataTypeFloat32 || dest.data_type != VELTDataTypeFloat32)
      return log_error("VELT %s: Error only supports fp32", function);
    return views_equal(src, dest) ||
           log_error("VELT %s: Error sizes and strides of input tensor and output tensor must match", function);
  }

  // Divides the tensors into groups. A group contains all elements that differ only in their positions along the
  // dimensions in `axes`.
  axis_plan<2> plan_groups(uint32_t axes) const {
    axis_plan<2> plan = plan_axes<2>({src, dest}, axes, find_contiguous_dimension(src));
    plan.split_off_reduced_run();
    return plan;
  }
};

int reject_tensor_pair(message_format<size_t, size_t> format, size_t i) {
  return report_failure_with_errno(format, i, i);
}

float compute_clip_factor(float max_norm, float norm) { return max_norm < norm ? max_norm / norm : 1; }

// Changes the view of the norms so that it has the shape of `tensor`: the norms are broadcast along the dimensions in
// `axes`. Returns false after logging an error if the norms don't have the sizes of all other dimensions.
bool broadcast_norms(const char* function, view& norms, const view& tensor, uint32_t axes) {
  view broadcast_view = norms;
  std::fill_n(broadcast_view.stride, max_rank, 0);
  size_t kept_dims = 0, matching_dims = 0;
  for (size_t dimension = 0; dimension < tensor.rank; ++dimension) {
    if (axes >> dimension & 1) continue;
    if (kept_dims < norms.rank && norms.size[kept_dims] == tensor.size[dimension])
      ++matching_dims, broadcast_view.stride[dimension] = norms.stride[kept_dims];
    ++kept_dims;
  }
  if (kept_dims == 0) kept_dims = 1, matching_dims = norms.rank == 1 && norms.size[0] == 1;
  if (kept_dims != norms.rank)
    return log_error("VELT %s: Error non-axis dimensions of input tensor (%zu) and output tensor (%zu) must match",
                    function, kept_dims, norms.rank);
  if (matching_dims != kept_dims)
    return log_error("VELT %s: Error non-axis sizes of input tensor and output tensor must match", function);
  broadcast_view.rank = tensor.rank;
  std::copy_n(tensor.size, tensor.rank, broadcast_view.size);
  norms = broadcast_view;
  return true;
}

// A tensor, and the norms of its groups along some dimensions.
struct tensor_with_norms {
  view tensor, norms;
  axis_plan<2> plan;

  // Converts both descriptors to views. If an argument is invalid or the tensors don't match, logs an error and returns
  // false. `function` is the name of the C function for error messages.
  bool load_views(const char* function, const VELTNDArrayDescriptor& tensor_descriptor,
                  const VELTNDArrayDescriptor& norms_descriptor, int norm_type, uint32_t axes) {
    if (!tensor_descriptor.data || !norms_descriptor.data) return log_missing_data(function);
    if (norm_type != VELTL2Norm) return log_error("VELT %s: Error only supports VELTL2Norm", function);
    if (ndarray_to_canonical(tensor_descriptor, tensor) != 0 || ndarray_to_canonical(norms_descriptor, norms) != 0)
      return false;
    if (tensor.data_type != VELTDataTypeFloat32 || norms.data_type != VELTDataTypeFloat32)
      return log_error("VELT %s: Error only supports fp32", function);
    if (!broadcast_norms(function, norms, tensor, axes)) return false;
    plan = plan_axes<2>({tensor, norms}, axes, find_contiguous_dimension(tensor));
    plan.split_off_reduced_run();
    return true;
  }
};

}  // namespace

int clip_by_value(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, float low, float high) {
  tensor_pair tensors;
  if (!tensors.load_views("ClipByValue", dest, src)) return -1;
  const auto clamp = select_kernels_for_cpu(optimizer_table).clamp;
  const axis_plan<2> plan = tensors.plan_groups(~0u);
  for_each_run(plan.reduced_nest, all_runs(plan.reduced_nest), [&](const auto& offset, size_t run_length) {
    clamp(output_ptr(tensors.dest, offset[1]), input_ptr(tensors.src, offset[0]), run_length, low, high);
  });
  return 0;
}

int clip_by_norm(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, uint32_t axes, float max_norm) {
  tensor_pair tensors;
  if (!tensors.load_views("ClipByNorm", dest, src)) return -1;
  const axis_plan<2> plan = tensors.plan_groups(axes_or_all(axes));
  for_each_group_chunk(plan, [&](const auto& offsets, size_t group_count) {
    float factors[max_adjacent_groups];
    compute_norms(plan, input_ptr(tensors.src, offsets[0]), group_count, factors);
    for (size_t i = 0; i < group_count; ++i) factors[i] = compute_clip_factor(max_norm, factors[i]);
    scale_groups(plan, output_ptr(tensors.dest, offsets[0]), input_ptr(tensors.src, offsets[0]), group_count, factors);
  });
  return 0;
}

int clip_by_global_norm(VELTNDArrayDescriptor** dest, const VELTNDArrayDescriptor** src, size_t count, float max_norm,
                        float global_norm) {
  for (size_t i = 0; i < count; ++i) {
    const VELTNDArrayDescriptor &dest_descriptor = *dest[i], &src_descriptor = *src[i];
    const size_t rank = descriptor_size_count(src_descriptor.layout);
    if (rank != descriptor_size_count(dest_descriptor.layout))
      return reject_tensor_pair(
          "VELT ClipByGlobalNorm: src[%zu] and dest[%zu] have a different number of dimensions.\n", i);
    if (!src_descriptor.data || !dest_descriptor.data)
      return reject_tensor_pair("VELT ClipByGlobalNorm: src[%zu] or dest[%zu] has no data.\n", i);
    if (src_descriptor.data_type != VELTDataTypeFloat32 || dest_descriptor.data_type != VELTDataTypeFloat32)
      return reject_tensor_pair("VELT ClipByGlobalNorm: src[%zu] and dest[%zu] must contain fp32 data.", i);
    if (!std::equal(src_descriptor.size, src_descriptor.size + rank, dest_descriptor.size) ||
        !std::equal(src_descriptor.stride, src_descriptor.stride + rank, dest_descriptor.stride))
      return reject_tensor_pair("VELT ClipByGlobalNorm: src[%zu] and dest[%zu] have different sizes or strides.\n", i);
    if (view unused_view; ndarray_to_canonical(src_descriptor, unused_view) != 0) return -1;
  }
  // The destination has the same sizes and strides as the source, so its descriptor needn't be loaded.
  const auto load_pair = [&](size_t i) {
    tensor_pair tensors;
    ndarray_to_canonical(*src[i], tensors.src);
    tensors.dest = tensors.src;
    tensors.dest.data = dest[i]->data;
    return tensors;
  };
  float norm = global_norm;
  if (norm == 0) {
    double sum = 0;
    for (size_t i = 0; i < count; ++i) {
      const tensor_pair tensors = load_pair(i);
      group_sums sums;
      compute_sums_of_squares(tensors.plan_groups(~0u), input_ptr(tensors.src, 0), 1, sums);
      sum += sums[0];
    }
    norm = static_cast<float>(std::sqrt(sum));
  }
  for (size_t i = 0; i < count; ++i) {
    const tensor_pair tensors = load_pair(i);
    const float factor = compute_clip_factor(max_norm, norm);
    scale_groups(tensors.plan_groups(~0u), output_ptr(tensors.dest, 0), input_ptr(tensors.src, 0), 1, &factor);
  }
  return 0;
}

int compute_norm(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, int norm_type, uint32_t axes) {
  tensor_with_norms tensors;
  if (!tensors.load_views("ComputeNorm", src, dest, norm_type, axes_or_all(axes))) return -1;
  for_each_group_chunk(tensors.plan, [&, &plan = tensors.plan](const auto& offsets, size_t group_count) {
    float norm_values[max_adjacent_groups];
    compute_norms(plan, input_ptr(tensors.tensor, offsets[0]), group_count, norm_values);
    float* out_norm = output_ptr(tensors.norms, offsets[1]);
    for (size_t i = 0; i < group_count; ++i, out_norm += group_stride(plan, 1)) *out_norm = norm_values[i];
  });
  return 0;
}

// Computes the gradient of a norm n: x * g / n for each element x, where g is the gradient of the norm. If the norm is
// 0, its gradient is 0, too.
int compute_norm_backward(const void* in, const VELTNDArrayDescriptor& in_delta, const void* out,
                          const VELTNDArrayDescriptor& out_delta, int norm_type, uint32_t axes) {
  tensor_with_norms tensors;
  if (!tensors.load_views("ComputeNorm Backward", in_delta, out_delta, norm_type, axes_or_all(axes))) return -1;
  for_each_group_chunk(tensors.plan, [&, &plan = tensors.plan](const auto& offsets, size_t group_count) {
    float factors[max_adjacent_groups];
    for (size_t i = 0; i < group_count; ++i) {
      const ptrdiff_t norm_offset = offsets[1] + static_cast<ptrdiff_t>(i) * group_stride(plan, 1);
      const float norm = static_cast<const float*>(out)[norm_offset];
      factors[i] = norm == 0 ? 0 : *input_ptr(tensors.norms, norm_offset) / norm;
    }
    scale_groups(plan, output_ptr(tensors.tensor, offsets[0]), static_cast<const float*>(in) + offsets[0], group_count,
                 factors, in_delta.flags & VELTNDArrayFlagBackpropAccumulate);
  });
  return 0;
}

}  // namespace velt
