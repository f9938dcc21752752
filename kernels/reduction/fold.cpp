#include "kernels/reduction/fold.h"

#include "kernels/arithmetic/arithmetic.h"
#include "kernels/conversion/conversion.h"
#include "kernels/data_movement/segment_copy.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <vector>

namespace velt {
namespace {

using element_types = type_list<float, half, bf16, int32_t, boolean>;
static_assert(element_types::size == static_cast<size_t>(reduction_element_type::precise_fp32));

double lowest_value(VELTDataType type) {
  switch (type) {
    case VELTDataTypeFloat16: return -65504;
    case VELTDataTypeBFloat16: return to_float(bf16{0xff7f});
    case VELTDataTypeInt32: return std::numeric_limits<int32_t>::min();
    default: return std::numeric_limits<float>::lowest();
  }
}

bool has_weights(const reduction& args) {
  return args.weights.data && args.input.data_type != VELTDataTypeBoolean;
}

// Reverses the order of the dimensions from `first_dimension` on.
void reverse_dimensions(loop_nest<3>& nest, size_t first_dimension) {
  for (size_t end = nest.rank; first_dimension + 1 < end; ++first_dimension) {
    std::swap(nest.size[first_dimension], nest.size[--end]);
    for (auto& strides : nest.stride) std::swap(strides[first_dimension], strides[end]);
  }
}

// If the innermost dimension of the loop over groups is short, makes the longest dimension the innermost one. Each
// innermost loop is a kernel call, whose overhead exceeds the time to reduce a few small groups. The reordered loops
// don't read memory in order, so all elements must fit into the cache.
void make_longest_dimension_innermost(reduction_plan& plan) {
  constexpr size_t max_short_size = 8, max_cached_elements = 1 << 20;
  loop_nest<3>& group_nest = plan.group_nest;
  const size_t group_size = plan.reduced_nest.run_count();
  if (group_nest.rank < 2 || group_nest.size[0] >= max_short_size || group_size > max_short_size * max_short_size ||
      group_size * group_nest.run_count() > max_cached_elements)
    return;
  const auto begin = group_nest.size.begin(), longest = std::max_element(begin, begin + group_nest.rank);
  const auto longest_dimension = static_cast<size_t>(longest - begin);
  std::swap(group_nest.size[0], group_nest.size[longest_dimension]);
  for (auto& strides : group_nest.stride) std::swap(strides[0], strides[longest_dimension]);
}

int32_t multiply_wrapping(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) * static_cast<uint32_t>(b));
}

template <class T> void round_values_to(float* x, size_t n) {
  for (size_t i = 0; i < n; ++i) x[i] = to_float(from_float<T>(x[i]));
}

// Finds groups whose fp32 sums would be inaccurate, because all elements are nearly equal and far from 0. Only compares
// four elements of each group, the samples.
class group_samples {
 public:
  group_samples(const reduction& args, const loop_nest<3>& element_nest, const strided_groups& groups, reduction_op op)
      : groups_(groups), groups_per_item_(groups.count / groups.batch_count),
        rounding_mask_(op == reduction_op::sum ? 0xfff : ~0u) {
    for (size_t i = 0; i < 4; ++i) {
      ptrdiff_t offset = groups.offset[0];
      for (size_t k = 0; k < element_nest.rank; ++k)
        offset += static_cast<ptrdiff_t>((element_nest.size[k] - 1) * i / 3) * element_nest.stride[0][k];
      samples_[i] = static_cast<const float*>(args.input.data) + offset;
    }
  }
  bool are_samples_nearly_equal(size_t group) const {
    const size_t item = group / groups_per_item_, group_in_item = group % groups_per_item_;
    return are_samples_nearly_equal_at(static_cast<ptrdiff_t>(item) * groups_.batch_stride +
                                       static_cast<ptrdiff_t>(group_in_item) * groups_.stride[0]);
  }
  // Returns the number of groups whose four samples, which are elements of the group, are nearly equal.
  // `expects_matches` only affects the speed: if false, a quick comparison of two samples per group is tried first,
  // which can rule out a whole chunk of groups.
  size_t count_nearly_constant_groups(bool expects_matches) const {
    constexpr size_t chunk_groups = 32;
    const auto count_with_stride = [&](auto stride) {
      uint32_t match_count = 0;
      for (size_t item = 0; item < groups_.batch_count; ++item) {
        ptrdiff_t offset = static_cast<ptrdiff_t>(item) * groups_.batch_stride;
        for (size_t first_group = 0, n; first_group < groups_per_item_;
             first_group += n, offset += static_cast<ptrdiff_t>(n) * stride) {
          n = std::min(chunk_groups, groups_per_item_ - first_group);
          uint32_t may_have_matches = expects_matches;
          for (size_t i = 0; !expects_matches && i < n; ++i)
            may_have_matches |= are_first_two_samples_nearly_equal(offset + static_cast<ptrdiff_t>(i) * stride);
          for (size_t i = 0; may_have_matches != 0 && i < n; ++i)
            match_count += are_samples_nearly_equal_at(offset + static_cast<ptrdiff_t>(i) * stride);
        }
      }
      return match_count;
    };
    return groups_.stride[0] == 1 ? count_with_stride(std::integral_constant<ptrdiff_t, 1>{})
                                  : count_with_stride(groups_.stride[0]);
  }

 private:
  bool are_first_two_samples_nearly_equal(ptrdiff_t offset) const {
    const float a = samples_[0][offset];
    return std::abs(a - samples_[1][offset]) < 0x1p-8f * std::abs(a);
  }
  bool are_samples_nearly_equal_at(ptrdiff_t offset) const {
    const float a = samples_[0][offset], b = samples_[1][offset], c = samples_[2][offset], d = samples_[3][offset];
    const float tolerance = 0x1p-8f * std::abs(a);
    const uint32_t bits = std::bit_cast<uint32_t>(a) | std::bit_cast<uint32_t>(b) | std::bit_cast<uint32_t>(c);
    return std::abs(a - b) < tolerance && std::abs(a - c) < tolerance && std::abs(a - d) < tolerance &&
           (bits & rounding_mask_) != 0;
  }

  const strided_groups& groups_;
  const size_t groups_per_item_;
  const float* samples_[4];
  const uint32_t rounding_mask_;           // bit mask: the fp32 sum is exact if the masked bits of all samples are 0
};

}  // namespace

reduction_plan plan_reduction(const reduction& args) {
  view output = args.output;
  for (size_t k = 0; k < output.rank; ++k)
    if (args.reduced_axes >> k & 1) output.stride[k] = 0;
  // The plan always needs strides for the weights. Without weights, it gets the strides of the input, because equal
  // strides don't prevent the merging of dimensions.
  const bool is_weighted = has_weights(args);
  const view& weights = is_weighted ? args.weights : args.input;
  reduction_plan plan{plan_axes<3>({args.input, output, weights}, args.reduced_axes, args.innermost)};
  plan.has_contiguous_elements = !is_weighted && plan.reduced_nest.rank != 0 && plan.reduced_nest.stride[0][0] == 1;
  if (args.sum_order == summation_order::graph)
    reverse_dimensions(plan.reduced_nest, plan.has_contiguous_elements ? 1 : 0);

  const auto& [input_stride, output_stride, weights_stride] = plan.group_nest.stride;
  const size_t columns = plan.group_nest.size[0], rows = plan.reduced_nest.run_count();
  // Small batch items are reduced together, in one kernel call. Larger items are reduced one by one: the call overhead
  // is then negligible, and threads can split the groups of an item.
  constexpr size_t max_small_item_columns = 8, max_columns = max_groups / 2, max_item_elements = 1 << 13;
  const bool folds_batch_in_one_call =
      columns <= max_small_item_columns || (columns <= max_columns && rows * columns <= max_item_elements);
  if (!is_weighted && !plan.has_contiguous_elements && plan.reduced_nest.rank == 1 && rows <= 4096 &&
      plan.group_nest.rank > 1 && folds_batch_in_one_call && input_stride[0] == 1 && input_stride[1] > 0 &&
      output_stride[0] == 1 && output_stride[1] == static_cast<ptrdiff_t>(columns)) {
    plan.adjacent_group_count = columns;
    plan.group_nest.remove_dimension(0);
  }
  if (plan.reduced_nest.rank > 1 && input_stride[0] != 1) make_longest_dimension_innermost(plan);
  return plan;
}

group_fold::group_fold(const reduction& args, const reduction_plan& plan)
    : group_fold(args, plan, static_cast<reduction_element_type>(element_types::index_of(args.input.data_type))) {}

group_fold::group_fold(const reduction& args, const reduction_plan& plan, reduction_element_type element_type)
    : args_(args), type_(args.input.data_type), element_type_index_(static_cast<size_t>(element_type)),
      is_weighted_(has_weights(args)), kernels_(select_kernels_for_cpu(reduction_fold_table)), plan_(plan),
      group_size_(plan.reduced_nest.run_count()),
      has_short_rows_(plan.has_contiguous_elements && plan.reduced_nest.rank == 1 && group_size_ != 0 &&
                      group_size_ <= max_short_row_elements) {}

double group_fold::initial_value(reduction_op op) const {
  double value = op == reduction_op::product || op == reduction_op::all ? 1 : 0;
  if (op == reduction_op::maximum || op == reduction_op::argmax) value = lowest_value(type_);
  if (op == reduction_op::minimum || op == reduction_op::argmin)
    value = type_ == VELTDataTypeInt32 ? std::numeric_limits<int32_t>::max() : -lowest_value(type_);
  // For argmin with uint16 indices, the initial value is infinity instead of the largest finite value.
  if (op == reduction_op::argmin && is_floating(type_) && args_.output.data_type == VELTDataTypeUInt16)
    value = std::numeric_limits<double>::infinity();
  return value;
}

void group_fold::initialize_accumulators(group_accumulators& accumulators, reduction_op op,
                                         size_t accumulator_count) const {
  const double value = initial_value(op);
  switch (get_accumulator_type(op)) {
    case reduction_state::fp32:
      std::fill_n(accumulators.values_as<float>(), accumulator_count + 8, static_cast<float>(value));
      break;
    case reduction_state::fp64: std::fill_n(accumulators.values_as<double>(), accumulator_count + 8, value); break;
    case reduction_state::int32:
      std::fill_n(accumulators.values_as<int32_t>(), accumulator_count + 8, static_cast<int32_t>(value));
      break;
  }
}

// Whether to use the row kernels, which fold each row of contiguous elements into several partial results. The rows
// must be long enough. If the order of additions affects the result, `args_.sum_order` must be the order of these
// kernels.
bool group_fold::can_use_row_kernels(reduction_op op) const {
  if (!plan_.has_contiguous_elements) return false;
  const size_t length = plan_.reduced_nest.size[0];
  if (finds_index(op)) return length >= 20;
  if (!is_order_sensitive(op) || get_accumulator_type(op) == reduction_state::fp64)
    return length >= (get_accumulator_type(op) == reduction_state::fp32 ? 9 : 32);
  if (args_.sum_order == summation_order::graph) return op == reduction_op::sum && length >= 2;
  return args_.sum_order == summation_order::adjacent_axes && plan_.reduced_nest.rank == 1 && length >= 9 &&
         args_.output.data_type == type_ && args_.function != VELTReductionMeanNonZero &&
         !(type_ == VELTDataTypeBFloat16 && (op == reduction_op::sum_of_logs || op == reduction_op::product));
}

void group_fold::fold_groups(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                             const float* exp_shifts) const {
  constexpr size_t min_parallel_elements = 1 << 17;
  if (!finds_index(op) && reduce_short_rows(accumulators.values_as<float>(), groups, op, {})) return;
  const bool is_single_group = plan_.group_nest.run_count() == 1 && !is_weighted_ &&
                               (plan_.reduced_nest.rank == 1 || !uses_sum_rows_kernel(op, groups));
  const bool can_merge_partial_results = get_accumulator_type(op) == reduction_state::fp32 &&
                                         (is_sum(op) || op == reduction_op::maximum || op == reduction_op::minimum);
  if (is_single_group && can_merge_partial_results && group_size_ >= min_parallel_elements)
    return fold_single_group_in_parallel(accumulators, groups, op, exp_shifts);
  fold_element_range(accumulators, groups, op, exp_shifts, {0, group_size_});
}

// Folds a single group on several threads, in chunks of a constant size, so that results don't depend on the number of
// threads.
void group_fold::fold_single_group_in_parallel(group_accumulators& accumulators, const strided_groups& group,
                                               reduction_op op, const float* exp_shifts) const {
  constexpr size_t elements_per_chunk = 1 << 16;
  std::vector<float> partial_results((group_size_ - 1) / elements_per_chunk + 1);
  parallel_apply(partial_results.size(), args_.threads, [&](size_t chunk, size_t) {
    group_accumulators partial_accumulators;
    fold_element_range(partial_accumulators, group, op, exp_shifts,
                       {chunk * elements_per_chunk, std::min((chunk + 1) * elements_per_chunk, group_size_)});
    partial_results[chunk] = *partial_accumulators.values_as<float>();
  });
  initialize_accumulators(accumulators, op, 1);
  float& result = *accumulators.values_as<float>();
  if (is_sum(op)) result = static_cast<float>(std::accumulate(partial_results.begin(), partial_results.end(), 0.0));
  else
    for (const float x : partial_results) result = (op == reduction_op::maximum ? x > result : x < result) ? x : result;
}

void group_fold::fold_element_range(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                                    const float* exp_shifts, range element_range) const {
  if (is_weighted_ || finds_index(op))
    std::fill_n(accumulators.indices_or_counts, groups.count / groups.batch_count + 8, 0);
  if (get_accumulator_type(op) != reduction_state::fp32 || !is_sum(op)) {
    initialize_accumulators(accumulators, op, groups.count);
    return call_fold_kernels(accumulators, groups, op, exp_shifts, element_range);
  }
  // The row kernels use at least eight partial sums for each row, so their fp32 sums are accurate for more terms than
  // those of the column kernels.
  const size_t max_fp32_elements = !are_unweighted_columns(groups) && can_use_row_kernels(op) ? 512 : 64;
  if (type_ != VELTDataTypeFloat32 || element_range.end - element_range.begin <= max_fp32_elements)
    return sum_in_fp32(accumulators, groups, op, exp_shifts, element_range);

  // If all elements of a group are close to each other and far from 0, such as coordinates or prices, each addition to
  // an fp32 sum is rounded in the same direction, and the errors accumulate. Such groups are summed in double
  // precision. Sums of small integers are exact in fp32.
  const group_samples samples(args_, plan_.reduced_nest, groups, op);
  const bool are_all_groups_nearly_constant =
      samples.are_samples_nearly_equal(0) && samples.count_nearly_constant_groups(true) == groups.count;
  if (!are_all_groups_nearly_constant || is_weighted_) sum_in_fp32(accumulators, groups, op, exp_shifts, element_range);
  // This check reads a few samples of each group. It follows the summation in fp32, which has loaded the samples into
  // the cache.
  if (!are_all_groups_nearly_constant && samples.count_nearly_constant_groups(false) == 0) return;
  replace_with_precise_sums(accumulators.values_as<float>(), groups, op, exp_shifts, element_range, [&](size_t group) {
    return are_all_groups_nearly_constant || samples.are_samples_nearly_equal(group);
  });
}

// Sums all groups in double precision, and replaces the elements of `sums` for which `needs_precise_sum` returns true.
// Not inlined, because the second set of accumulators would enlarge the stack frame of every sum.
template <class F>
[[gnu::noinline]] void group_fold::replace_with_precise_sums(float* sums, const strided_groups& groups, reduction_op op,
                                                             const float* exp_shifts, range element_range,
                                                             const F& needs_precise_sum) const {
  group_accumulators precise_accumulators;
  group_fold(args_, plan_, reduction_element_type::precise_fp32)
      .fold_element_range(precise_accumulators, groups, op, exp_shifts, element_range);
  for (size_t i = 0; i < groups.count; ++i)
    if (needs_precise_sum(i)) sums[i] = static_cast<float>(precise_accumulators.values_as<double>()[i]);
}

// Sums elements in fp32. If a group has more than `max_fp32_terms` terms, accumulates its fp32 partial sums in double
// precision.
void group_fold::sum_in_fp32(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                             const float* exp_shifts, range element_range) const {
  // The kernels in `sum_rows` are accurate for rows of any length, so a whole row counts as one term.
  const size_t element_count = element_range.end - element_range.begin,
               elements_per_term =
                   uses_sum_rows_kernel(op, groups) ? std::min(element_count, plan_.reduced_nest.size[0]) : 1;
  // With few columns, such as the three colours of an image, each addition waits for the previous one to the same sum.
  // To hide this latency, up to nine partial sums per column are interleaved: the kernel gets subranges of the elements
  // as batch items. The stride must be positive, because kernels may read elements after the last column.
  const bool interleaves_partial_sums = are_unweighted_columns(groups) && groups.count <= 8 &&
                                        groups.batch_count == 1 && !exp_shifts && plan_.reduced_nest.rank == 1 &&
                                        element_stride(0) > 0;
  accumulate_sums(
      accumulators.values_as<float>(), groups.count, elements_per_term == 0 ? 0 : element_count / elements_per_term,
      [&](range terms, size_t partial_sum_count) {
        const size_t elements_per_partial_sum = (terms.end - terms.begin) / partial_sum_count * elements_per_term,
                     first_element = element_range.begin + terms.begin * elements_per_term;
        strided_groups interleaved_groups = groups;
        interleaved_groups.count *= partial_sum_count, interleaved_groups.batch_count *= partial_sum_count;
        if (partial_sum_count > 1)
          interleaved_groups.batch_stride = static_cast<ptrdiff_t>(elements_per_partial_sum) * element_stride(0);
        call_fold_kernels(accumulators, interleaved_groups, op, exp_shifts,
                          {first_element, first_element + elements_per_partial_sum});
      },
      interleaves_partial_sums ? 9 : 1);
}

bool group_fold::are_unweighted_columns(const strided_groups& groups) const {
  return !is_weighted_ && groups.stride[0] == 1 && groups.count > 1;
}

bool group_fold::uses_sum_rows_kernel(reduction_op op, const strided_groups& groups) const {
  return op == reduction_op::sum && args_.sum_order == summation_order::graph &&
         get_accumulator_type(op) == reduction_state::fp32 && !are_unweighted_columns(groups) &&
         can_use_row_kernels(op);
}

void group_fold::call_fold_kernels(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                                   const float* exp_shifts, range element_range) const {
  const auto op_index = static_cast<size_t>(op);
  const float epsilon = op == reduction_op::sum_of_logs ? args_.epsilon : 0;
  const fold_args args{epsilon, accumulators.indices_or_counts, 0, exp_shifts, groups.batch_count, groups.batch_stride};
  const bool has_columns = are_unweighted_columns(groups);
  if (is_weighted_ && groups.stride[0] == 1 && groups.stride[2] == 1 && groups.count > 8)
    return fold_weighted_columns(accumulators, groups, op, args, element_range);
  if (!has_columns && !can_use_row_kernels(op))
    return has_short_rows(groups) ? fold_short_rows(accumulators, groups, op, args)
                                  : fold_tiles(accumulators, groups, op, args, element_range);
  for_each_inner_loop(plan_.reduced_nest, element_range, [&](const auto& element_offsets, size_t elements_in_row) {
    const std::byte* in = element_ptr(args_.input, groups.offset[0] + element_offsets[0]);
    if (has_columns)
      kernels_.columns[op_index][element_type_index_](accumulators.values, in, groups.count / groups.batch_count,
                                                      elements_in_row, element_stride(0), args);
    else if (uses_sum_rows_kernel(op, groups))
      kernels_.sum_rows[element_type_index_](accumulators.values_as<float>(), in, elements_in_row, groups.count,
                                             groups.stride[0]);
    else
      kernels_.rows[op_index][element_type_index_](accumulators.values, in, elements_in_row, groups.count,
                                                   groups.stride[0], args);
  });
}

// Returns the type in which elements are multiplied by weights.
VELTDataType group_fold::compute_type() const {
  return type_ == VELTDataTypeInt32 || type_ == VELTDataTypeBoolean ? VELTDataTypeInt32 : VELTDataTypeFloat32;
}
reduction_fold_kernels::fold_columns group_fold::get_column_kernel(reduction_op op) const {
  const bool is_precise = element_type_index_ == static_cast<size_t>(reduction_element_type::precise_fp32);
  return kernels_
      .columns[static_cast<size_t>(op)][is_precise ? element_type_index_ : element_types::index_of(compute_type())];
}

// Folds adjacent groups with adjacent weights: multiplies several rows of elements by their weights, and folds the rows
// of products.
void group_fold::fold_weighted_columns(group_accumulators& accumulators, const strided_groups& groups,
                                       reduction_op op, fold_args args, range element_range) const {
  constexpr size_t max_products = 8 * max_groups;
  const auto kernel = get_column_kernel(op);
  for_each_inner_loop(plan_.reduced_nest, element_range, [&](const std::array<ptrdiff_t, 3>& offsets, size_t length) {
    for (size_t first_row = 0, row_count; first_row < length; first_row += row_count) {
      row_count = std::min(length - first_row, max_products / groups.count);
      float products[max_products], weights[max_groups];
      for (size_t k = 0; k < row_count; ++k) {
        float* const row = products + k * groups.count;
        // Returns row `first_row + k` of the input or the weights, in fp32 or int32. Rows with 16-bit elements are
        // converted to fp32 and stored in `converted`.
        const auto load_row = [&](size_t operand_index, const view& operand, float* converted) -> const float* {
          const ptrdiff_t offset = groups.offset[operand_index] + offsets[operand_index] +
                                   static_cast<ptrdiff_t>(first_row + k) * element_stride(operand_index);
          const std::byte* const data = element_ptr(operand.data, type_, offset);
          if (type_ == compute_type()) return reinterpret_cast<const float*>(data);
          convert_elements(groups.count, type_, data, compute_type(), converted);
          return converted;
        };
        multiply_by_weights(row, load_row(0, args_.input, row), load_row(2, args_.weights, weights),
                            accumulators.indices_or_counts, groups.count, 1);
      }
      kernel(accumulators.values, products, groups.count, row_count, static_cast<ptrdiff_t>(groups.count), args);
      args.first_index += row_count;
    }
  });
}

bool group_fold::has_short_rows(const strided_groups& groups) const {
  return has_short_rows_ && (groups.count == 1 || groups.stride[0] == static_cast<ptrdiff_t>(group_size_));
}

// Calls process_rows(first, rows) for chunks of short rows, where `first` is the index of the first row. 32-bit
// elements are read in place, up to `max_rows` rows at a time. Smaller elements are converted first, up to
// `short_rows_per_call` rows at a time.
template <class F>
void group_fold::for_each_short_row_chunk(const strided_groups& groups, size_t max_rows, F&& process_rows) const {
  const VELTDataType type = type_ == VELTDataTypeBoolean ? VELTDataType{VELTDataTypeUInt8} : type_;
  const size_t element_size = element_bytes(type);
  const std::byte* const in = element_ptr(args_.input, groups.offset[0]);
  for (size_t first_row = 0, row_count; first_row < groups.count; first_row += row_count) {
    row_count = std::min(element_size == sizeof(float) ? max_rows : short_rows_per_call, groups.count - first_row);
    float converted[max_short_row_elements * short_rows_per_call];
    const std::byte* const chunk_data = in + first_row * group_size_ * element_size;
    if (element_size != sizeof(float))
      convert_elements(row_count * group_size_, type, chunk_data, compute_type(), converted);
    process_rows(first_row,
                 short_row_args{element_size == sizeof(float) ? reinterpret_cast<const float*>(chunk_data) : converted,
                                group_size_, row_count});
  }
}

bool group_fold::reduce_short_rows(float* results, const strided_groups& groups, reduction_op op,
                                   short_row_args args) const {
  if (!has_short_rows(groups)) return false;
  const short_row_kernels& kernels = select_kernels_for_cpu(short_row_table);
  const auto reduce = uses_sum_rows_kernel(op, groups) ? kernels.sum : kernels.reduce[static_cast<size_t>(op)];
  if (!reduce || !is_floating(type_)) return false;
  args.initial_value = static_cast<float>(initial_value(op));
  for_each_short_row_chunk(groups, groups.count, [&](size_t first_row, const short_row_args& row_args) {
    args.elements = row_args.elements, args.row_length = row_args.row_length, args.rows = row_args.rows;
    reduce(results + first_row, args);
  });
  return true;
}

void group_fold::fold_short_rows(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                                 fold_args args) const {
  const size_t accumulator_size = get_accumulator_type(op) == reduction_state::fp64 ? sizeof(double) : sizeof(float);
  const auto kernel = get_column_kernel(op);
  for_each_short_row_chunk(groups, short_rows_per_call, [&](size_t first_group, const short_row_args& row_args) {
    float transposed_rows[max_short_row_elements * short_rows_per_call];
    select_kernels_for_cpu(short_row_table).transpose(transposed_rows, row_args);
    kernel(accumulators.values + first_group * accumulator_size, transposed_rows, row_args.rows, group_size_,
           short_rows_per_call, args.starting_at_group(first_group));
  });
}

// Folds groups with any strides, with or without weights. Transposes the elements of eight groups at a time, so that
// each group becomes a column.
void group_fold::fold_tiles(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                            fold_args args, range element_range) const {
  const size_t accumulator_size = get_accumulator_type(op) == reduction_state::fp64 ? sizeof(double) : sizeof(float);
  const auto kernel = get_column_kernel(op);
  for_each_inner_loop(
      plan_.reduced_nest, element_range, [&](std::array<ptrdiff_t, 3> element_offsets, size_t inner_length) {
        for (size_t tile_length; inner_length != 0; inner_length -= tile_length) {
          tile_length = std::min(inner_length, sizeof(tile) / (8 * sizeof(float)));
          for (size_t first_group = 0; first_group < groups.count; first_group += 8) {
            tile elements, weights;
            load_transposed_tile(elements, 0, groups, first_group, element_offsets[0], tile_length);
            if (is_weighted_) {
              load_transposed_tile(weights, 2, groups, first_group, element_offsets[2], tile_length);
              multiply_by_weights(elements, elements, weights, accumulators.indices_or_counts + first_group, 8,
                                  tile_length);
            }
            kernel(accumulators.values + first_group * accumulator_size, elements,
                   std::min<size_t>(8, groups.count - first_group), tile_length, 8,
                   args.starting_at_group(first_group));
          }
          args.first_index += tile_length;
          for (size_t i = 0; i < 3; ++i) element_offsets[i] += static_cast<ptrdiff_t>(tile_length) * element_stride(i);
        }
      });
}

// Loads `elements_per_group` elements of eight groups, transposed so that each group is a column. `operand_index` is 0
// for the input, and 2 for the weights. If fewer than eight groups are left, repeats the first one.
void group_fold::load_transposed_tile(tile& out, size_t operand_index, const strided_groups& groups, size_t first_group,
                                      ptrdiff_t element_offset, size_t elements_per_group) const {
  const size_t element_size = element_bytes(type_);
  const auto byte_stride = static_cast<ptrdiff_t>(element_size);
  const auto* data = static_cast<const std::byte*>(operand_index == 0 ? args_.input.data : args_.weights.data);
  std::byte packed_rows[8][sizeof(tile) / 8];
  const void* rows[8] = {};
  for (size_t k = 0; k < 8; ++k) {
    const ptrdiff_t offset = groups.offset[operand_index] +
                             static_cast<ptrdiff_t>(first_group + k) * groups.stride[operand_index] + element_offset;
    if (first_group + k >= groups.count) {
      rows[k] = rows[0];
    } else if (element_stride(operand_index) == 1 || elements_per_group == 1) {
      rows[k] = data + offset * byte_stride;
    } else {
      copy_segments(element_size, elements_per_group, data + offset * byte_stride,
                    element_stride(operand_index) * byte_stride, packed_rows[k], byte_stride);
      rows[k] = packed_rows[k];
    }
  }
  kernels_.transpose_eight_rows[element_type_index_](out, rows, elements_per_group);
}

// Multiplies elements by weights. Rounds bf16 products to bf16. Rounds fp16 products to fp16 only for reductions that
// neither add nor multiply their elements, such as a maximum.
void group_fold::multiply_by_weights(float* out, const float* elements, const float* weights, uint64_t* nonzero_counts,
                                     size_t columns, size_t rows) const {
  const bool counts_nonzero = args_.function == VELTReductionMeanNonZero,
             skips_zero_weights = args_.sum_order == summation_order::strided;
  const auto multiply = [&]<class T>(T* products, const T* x, const T* w) {
    if constexpr (std::is_same_v<T, float>) {
      const void* const operands[] = {x, w};
      get_binary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticMul)
          ->compute_elements[0](products, operands, rows * columns);
    } else {
      for (size_t i = 0; i < rows * columns; ++i) products[i] = multiply_wrapping(x[i], w[i]);
    }
    if (!counts_nonzero) return;
    for (size_t i = 0; skips_zero_weights && i < rows * columns; ++i) products[i] = w[i] == 0 ? 0 : products[i];
    for (size_t row = 0; row < rows; ++row)
      for (size_t i = 0; i < columns; ++i) nonzero_counts[i] += w[row * columns + i] != 0 ? 1 : 0;
  };
  if (type_ == VELTDataTypeInt32)
    return multiply(reinterpret_cast<int32_t*>(out), reinterpret_cast<const int32_t*>(elements),
                    reinterpret_cast<const int32_t*>(weights));
  multiply(out, elements, weights);
  if (type_ == VELTDataTypeBFloat16) round_values_to<bf16>(out, rows * columns);
  if (type_ == VELTDataTypeFloat16 && !is_order_sensitive(find_reduction_function(args_.function)->op))
    round_values_to<half>(out, rows * columns);
}

}  // namespace velt
