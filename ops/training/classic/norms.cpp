#include "ops/training/classic/norms.h"

#include "foundation/axis_plan.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/training/optimizers.h"

#include <algorithm>
#include <cmath>

namespace velt {
namespace {

const float* at(const view& v, ptrdiff_t offset) { return static_cast<const float*>(v.data) + offset; }
float* result_at(const view& v, ptrdiff_t offset) { return static_cast<float*>(v.data) + offset; }

// Descriptors keep their own order of dimensions.
fastest fastest_of(const view& v) {
  return v.rank > 1 && v.stride[0] <= v.stride[v.rank - 1] ? fastest::first : fastest::last;
}
uint32_t selected(uint32_t axes) { return axes ? axes : ~0u; }

// Neighbouring groups are computed together, at most so many. The elements of a group either lie in runs, one group
// behind the other, or across the groups, as those of the columns of a matrix do.
constexpr size_t most_neighbours = 1024;
bool has_columns(const axis_plan<2>& plan) {
  return plan.members.run_length == 1 && plan.groups.rank > 0 && plan.groups.stride[0][0] == 1;
}

// The distance from a group to the next one.
ptrdiff_t group_step(const axis_plan<2>& plan, size_t operand) {
  return plan.groups.rank > 0 ? plan.groups.stride[operand][0] : 0;
}

template <class F> void each_groups(const axis_plan<2>& plan, F&& f) {
  // Rows that are summed are near for what follows.
  constexpr size_t near = 0x4000;
  const size_t elements = has_columns(plan) ? 0 : plan.members.run_count() * plan.members.run_length,
               most = std::clamp<size_t>(near / std::max<size_t>(elements, 1), 1, most_neighbours);
  for_each_inner_loop(plan.groups, all_runs(plan.groups), [&](std::array<ptrdiff_t, 2> place, size_t count) {
    for (size_t n; count > 0; count -= n) {
      n = std::min(most, count);
      f(place, n);
      for (size_t i = 0; i < 2; ++i) place[i] += static_cast<ptrdiff_t>(n) * group_step(plan, i);
    }
  });
}

// The sums of the squares of such neighbours, whose elements are those of operand 0: in fp32 over runs, and in double
// over all of them.
using group_sums = std::array<double, most_neighbours + 8>;
void sum_squares(const axis_plan<2>& plan, const float* x, size_t count, group_sums& sums) {
  const optimizer_kernels& kernels = for_this_processor(optimizer_table);
  std::fill_n(sums.begin(), count, 0.0);
  if (has_columns(plan))
    return for_each_inner_loop(plan.members, all_runs(plan.members), [&](const auto& member, size_t lines) {
      kernels.add_squares(sums.data(), x + member[0], count, lines, plan.members.rank ? plan.members.stride[0][0] : 0);
    });
  constexpr size_t longest = 2048;
  for_each_run(plan.members, all_runs(plan.members), [&](const auto& member, size_t run) {
    float of_runs[most_neighbours];
    for (size_t done = 0, n; done < run; done += n) {
      n = std::min(longest, run - done);
      kernels.sum_squares(of_runs, x + member[0] + done, n, count, group_step(plan, 0));
      for (size_t i = 0; i < count; ++i) sums[i] += of_runs[i];
    }
  });
}

void find_norms(const axis_plan<2>& plan, const float* x, size_t count, float* norms) {
  group_sums sums;
  sum_squares(plan, x, count, sums);
  for_this_processor(optimizer_table).take_roots(norms, sums.data(), count);
}

// out = x * factor, or that added to what is there, with a factor for each of such neighbours. Both are walked as
// operand 0.
void scale_groups(const axis_plan<2>& plan, float* out, const float* x, size_t count, const float* factors,
                  bool accumulate = false) {
  const optimizer_kernels& kernels = for_this_processor(optimizer_table);
  for_each_run(plan.members, all_runs(plan.members), [&](const auto& member, size_t run) {
    float* to = out + member[0];
    const float* from = x + member[0];
    if (has_columns(plan)) return (accumulate ? kernels.add_scaled_each : kernels.scale_each)(to, from, count, factors);
    for (size_t i = 0; i < count; ++i, to += group_step(plan, 0), from += group_step(plan, 0))
      (accumulate ? kernels.add_scaled : kernels.scale)(to, from, run, factors[i]);
  });
}

bool refuse_missing(const char* function) { return log_error("VELT %s: Error a tensor has no data", function); }

// Two tensors of one shape, walked together.
struct tensor_pair {
  view dest, src;

  // `function` begins the messages.
  bool load(const char* function, const VELTNDArrayDescriptor& to, const VELTNDArrayDescriptor& from) {
    if (!to.data || !from.data) return refuse_missing(function);
    if (ndarray_to_canonical(from, src) != 0 || ndarray_to_canonical(to, dest) != 0) return false;
    if (src.rank != dest.rank)
      return log_error("VELT %s: Error dimensions of input tensor (%zu) and output tensor (%zu) must match", function,
                      src.rank, dest.rank);
    if (src.data_type != VELTDataTypeFloat32 || dest.data_type != VELTDataTypeFloat32)
      return log_error("VELT %s: Error only supports fp32", function);
    return views_equal(src, dest) ||
           log_error("VELT %s: Error sizes and strides of input tensor and output tensor must match", function);
  }

  // Groups over the dimensions that are not in `axes`; runs within them.
  axis_plan<2> plan(uint32_t axes) const {
    axis_plan<2> plan = plan_axes<2>({src, dest}, axes, fastest_of(src));
    plan.take_rows();
    return plan;
  }
};

int refuse_pair(message_format<size_t, size_t> format, size_t i) { return refuse_with_errno(format, i, i); }

float factor_for(float max_norm, float norm) { return max_norm < norm ? max_norm / norm : 1; }

// The norms' tensor beside the full one: it stands still along the dimensions in `axes`. False when it has other
// sizes than those that are left.
bool spread_norms(const char* function, view& norms, const view& full, uint32_t axes) {
  view result = norms;
  std::fill_n(result.stride, max_rank, 0);
  size_t kept = 0, known = 0;
  for (size_t k = 0; k < full.rank; ++k) {
    if (axes >> k & 1) continue;
    if (kept < norms.rank && norms.size[kept] == full.size[k]) ++known, result.stride[k] = norms.stride[kept];
    ++kept;
  }
  if (kept == 0) kept = 1, known = norms.rank == 1 && norms.size[0] == 1;
  if (kept != norms.rank)
    return log_error("VELT %s: Error non-axis dimensions of input tensor (%zu) and output tensor (%zu) must match",
                    function, kept, norms.rank);
  if (known != kept)
    return log_error("VELT %s: Error non-axis sizes of input tensor and output tensor must match", function);
  result.rank = full.rank;
  std::copy_n(full.size, full.rank, result.size);
  norms = result;
  return true;
}

// A tensor and the norms over some of its dimensions, walked together.
struct tensor_norms {
  view full, norms;
  axis_plan<2> plan;

  // `function` begins the messages.
  bool load(const char* function, const VELTNDArrayDescriptor& of, const VELTNDArrayDescriptor& given, int norm_type,
            uint32_t axes) {
    if (!of.data || !given.data) return refuse_missing(function);
    if (norm_type != VELTL2Norm) return log_error("VELT %s: Error only supports VELTL2Norm", function);
    if (ndarray_to_canonical(of, full) != 0 || ndarray_to_canonical(given, norms) != 0) return false;
    if (full.data_type != VELTDataTypeFloat32 || norms.data_type != VELTDataTypeFloat32)
      return log_error("VELT %s: Error only supports fp32", function);
    if (!spread_norms(function, norms, full, axes)) return false;
    plan = plan_axes<2>({full, norms}, axes, fastest_of(full));
    plan.take_rows();
    return true;
  }
};

}  // namespace

int clip_by_value(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, float low, float high) {
  tensor_pair t;
  if (!t.load("ClipByValue", dest, src)) return -1;
  const auto clamp = for_this_processor(optimizer_table).clamp;
  const axis_plan<2> plan = t.plan(~0u);
  for_each_run(plan.members, all_runs(plan.members), [&](const auto& offset, size_t run) {
    clamp(result_at(t.dest, offset[1]), at(t.src, offset[0]), run, low, high);
  });
  return 0;
}

int clip_by_norm(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, uint32_t axes, float max_norm) {
  tensor_pair t;
  if (!t.load("ClipByNorm", dest, src)) return -1;
  const axis_plan<2> plan = t.plan(selected(axes));
  each_groups(plan, [&](const auto& place, size_t count) {
    float factors[most_neighbours];
    find_norms(plan, at(t.src, place[0]), count, factors);
    for (size_t i = 0; i < count; ++i) factors[i] = factor_for(max_norm, factors[i]);
    scale_groups(plan, result_at(t.dest, place[0]), at(t.src, place[0]), count, factors);
  });
  return 0;
}

int clip_by_global_norm(VELTNDArrayDescriptor** dest, const VELTNDArrayDescriptor** src, size_t count, float max_norm,
                        float global_norm) {
  for (size_t i = 0; i < count; ++i) {
    const VELTNDArrayDescriptor &to = *dest[i], &from = *src[i];
    const size_t rank = listed_rank(from.layout);
    if (rank != listed_rank(to.layout))
      return refuse_pair("VELT ClipByGlobalNorm: src[%zu] and dest[%zu] have a different number of dimensions.\n", i);
    if (!from.data || !to.data) return refuse_pair("VELT ClipByGlobalNorm: src[%zu] or dest[%zu] has no data.\n", i);
    if (from.data_type != VELTDataTypeFloat32 || to.data_type != VELTDataTypeFloat32)
      return refuse_pair("VELT ClipByGlobalNorm: src[%zu] and dest[%zu] must contain fp32 data.", i);
    if (!std::equal(from.size, from.size + rank, to.size) || !std::equal(from.stride, from.stride + rank, to.stride))
      return refuse_pair("VELT ClipByGlobalNorm: src[%zu] and dest[%zu] have different sizes or strides.\n", i);
    if (view seen; ndarray_to_canonical(from, seen) != 0) return -1;
  }
  // Both are walked by the strides of the source.
  const auto pair_at = [&](size_t i) {
    tensor_pair t;
    ndarray_to_canonical(*src[i], t.src);
    t.dest = t.src;
    t.dest.data = dest[i]->data;
    return t;
  };
  float norm = global_norm;
  if (norm == 0) {
    double sum = 0;
    for (size_t i = 0; i < count; ++i) {
      const tensor_pair t = pair_at(i);
      group_sums of_all;
      sum_squares(t.plan(~0u), at(t.src, 0), 1, of_all);
      sum += of_all[0];
    }
    norm = static_cast<float>(std::sqrt(sum));
  }
  for (size_t i = 0; i < count; ++i) {
    const tensor_pair t = pair_at(i);
    const float factor = factor_for(max_norm, norm);
    scale_groups(t.plan(~0u), result_at(t.dest, 0), at(t.src, 0), 1, &factor);
  }
  return 0;
}

int compute_norm(const VELTNDArrayDescriptor& dest, const VELTNDArrayDescriptor& src, int norm_type, uint32_t axes) {
  tensor_norms t;
  if (!t.load("ComputeNorm", src, dest, norm_type, selected(axes))) return -1;
  each_groups(t.plan, [&, &plan = t.plan](const auto& place, size_t count) {
    float found[most_neighbours];
    find_norms(plan, at(t.full, place[0]), count, found);
    float* to = result_at(t.norms, place[1]);
    for (size_t i = 0; i < count; ++i, to += group_step(plan, 1)) *to = found[i];
  });
  return 0;
}

// x * g / n for each element x, g being the gradient of its norm n. A norm of 0 has no slope.
int compute_norm_backward(const void* in, const VELTNDArrayDescriptor& in_delta, const void* out,
                          const VELTNDArrayDescriptor& out_delta, int norm_type, uint32_t axes) {
  tensor_norms t;
  if (!t.load("ComputeNorm Backward", in_delta, out_delta, norm_type, selected(axes))) return -1;
  each_groups(t.plan, [&, &plan = t.plan](const auto& place, size_t count) {
    float factors[most_neighbours];
    for (size_t i = 0; i < count; ++i) {
      const ptrdiff_t of_norm = place[1] + static_cast<ptrdiff_t>(i) * group_step(plan, 1);
      const float norm = static_cast<const float*>(out)[of_norm];
      factors[i] = norm == 0 ? 0 : *at(t.norms, of_norm) / norm;
    }
    scale_groups(plan, result_at(t.full, place[0]), static_cast<const float*>(in) + place[0], count, factors,
                 in_delta.flags & VELTNDArrayFlagBackpropAccumulate);
  });
  return 0;
}

}  // namespace velt
