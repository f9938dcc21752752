#include "kernels/reduction/fold.h"

#include "foundation/call_memory.h"
#include "kernels/arithmetic/arithmetic.h"
#include "kernels/conversion/conversion.h"
#include "kernels/data_movement/segment_copy.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

namespace velt {
namespace {

using element_types = type_list<float, half, bf16, int32_t, boolean>;
static_assert(element_types::size == static_cast<size_t>(reduction_element_type::precise_fp32));

// Return the finite value of a type that is the smallest or the largest.
double lowest_value(VELTDataType type) {
  switch (type) {
    case VELTDataTypeFloat16: return -65504;
    case VELTDataTypeBFloat16: return to_float(bf16{0xff7f});
    case VELTDataTypeInt32: return std::numeric_limits<int32_t>::min();
    default: return std::numeric_limits<float>::lowest();
  }
}
double highest_value(VELTDataType type) {
  return type == VELTDataTypeInt32 ? std::numeric_limits<int32_t>::max() : -lowest_value(type);
}

bool has_weights(const reduction& args) {
  return args.weights.data && args.input.data_type != VELTDataTypeBoolean;
}

// --- Plans -----------------------------------------------------------------------------------------------------------

// Reverses the order of the dimensions from `first_dimension` on.
void reverse_dimensions(loop_nest<3>& nest, size_t first_dimension) {
  if (nest.rank == 0) return;
  size_t last_dimension = nest.rank - 1;
  while (first_dimension < last_dimension) {
    nest.swap_dimensions(first_dimension, last_dimension);
    ++first_dimension;
    --last_dimension;
  }
}

// If the innermost dimension of the loop over groups is short, makes the longest dimension the innermost one. Each
// innermost loop is a kernel call, whose overhead exceeds the time to reduce a few small groups. The reordered loops
// don't read memory in order, so all elements must fit into the cache.
void make_longest_dimension_innermost(reduction_plan& plan) {
  constexpr size_t max_short_size = 8, max_small_group = 64, max_cached_elements = 1 << 20;
  loop_nest<3>& group_nest = plan.group_nest;
  if (group_nest.rank < 2 || group_nest.size[0] >= max_short_size) return;
  const size_t group_size = plan.reduced_nest.run_count();
  if (group_size > max_small_group || group_size * group_nest.run_count() > max_cached_elements) return;
  const auto sizes_begin = group_nest.size.begin();
  const auto longest = std::max_element(sizes_begin, sizes_begin + group_nest.rank);
  constexpr size_t innermost_dimension = 0;
  group_nest.swap_dimensions(innermost_dimension, static_cast<size_t>(longest - sizes_begin));
}

// Whether the groups form small batch items that can be folded together, in one kernel call. An item is a matrix whose
// columns are the groups. If the middle axis of [100, 50, 3] is reduced, there are 100 items with 50 rows and 3 columns
// each. `plan` must be for a reduction without weights.
bool has_small_batch_items(const reduction_plan& plan) {
  const loop_nest<3>& group_nest = plan.group_nest;
  if (plan.has_contiguous_elements || plan.reduced_nest.rank != 1 || group_nest.rank < 2) return false;
  const auto& input_stride = group_nest.stride[input_operand];
  const auto& output_stride = group_nest.stride[output_operand];
  const size_t columns = group_nest.size[0], rows = plan.reduced_nest.run_count();
  const bool are_columns_adjacent = input_stride[0] == 1 && output_stride[0] == 1;
  const bool are_results_contiguous = output_stride[1] == static_cast<ptrdiff_t>(columns);
  if (!are_columns_adjacent || !are_results_contiguous || input_stride[1] <= 0) return false;

  // Larger items are reduced one by one: the call overhead is then negligible, and threads can split the groups of an
  // item.
  constexpr size_t max_rows = 4096, max_small_item_columns = 8, max_columns = max_groups / 2;
  constexpr size_t max_item_elements = 1 << 13;
  if (rows > max_rows) return false;
  return columns <= max_small_item_columns || (columns <= max_columns && rows * columns <= max_item_elements);
}

// --- Weights ---------------------------------------------------------------------------------------------------------

int32_t multiply_wrapping(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) * static_cast<uint32_t>(b));
}

template <class T> void round_values_to(float* x, size_t n) {
  for (size_t i = 0; i < n; ++i) x[i] = to_float(from_float<T>(x[i]));
}

// Sets products with a weight of 0 to 0. If the element is infinite or NaN, they are NaN.
template <class T> void clear_unweighted_products(T* products, const T* weights, size_t n) {
  for (size_t i = 0; i < n; ++i) products[i] = weights[i] == 0 ? 0 : products[i];
}

// Adds the number of nonzero weights in each column to `counts`.
template <class T> void count_nonzero_weights(uint64_t* counts, const T* weights, size_t columns, size_t rows) {
  if (columns == 1) {                                  // the loops below would add to the same count in memory
    *counts += rows - static_cast<size_t>(std::count(weights, weights + rows, T(0)));
    return;
  }
  for (size_t row = 0; row < rows; ++row)
    for (size_t i = 0; i < columns; ++i) counts[i] += weights[row * columns + i] != 0 ? 1 : 0;
}

// --- Samples ---------------------------------------------------------------------------------------------------------

// Finds groups whose fp32 sums would be inaccurate, because all elements are nearly equal and far from 0. Only compares
// four elements of each group, the samples.
class group_samples {
 public:
  // Chooses the samples, which are evenly spaced: of the elements 0 to 9, they are the elements 0, 3, 6 and 9.
  // `samples_[i]` points to sample i of the first group. The samples of other groups are at the offsets of these groups
  // from there. `element_nest` has the loops over the elements of a group.
  //
  // `rounding_mask_` excludes groups whose fp32 sums are exact anyway. Plain sums are exact if the samples have few
  // significant bits, like small integers. Other operations, such as sums of squares, change the elements first, so
  // only samples of 0 are excluded.
  group_samples(const reduction& args, const loop_nest<3>& element_nest, const strided_groups& groups, reduction_op op)
      : groups_(groups), groups_per_item_(groups.count / groups.batch_count),
        rounding_mask_(op == reduction_op::sum ? low_mantissa_bits : all_bits) {
    for (size_t i = 0; i < sample_count; ++i) {
      ptrdiff_t offset = groups.offset[input_operand];
      for (size_t k = 0; k < element_nest.rank; ++k) {
        const size_t position = (element_nest.size[k] - 1) * i / (sample_count - 1);
        offset += static_cast<ptrdiff_t>(position) * element_nest.stride[input_operand][k];
      }
      samples_[i] = static_cast<const float*>(args.input.data) + offset;
    }
  }

  bool are_samples_nearly_equal(size_t group) const {
    const size_t item = group / groups_per_item_, group_in_item = group % groups_per_item_;
    return are_samples_nearly_equal_at(static_cast<ptrdiff_t>(item) * groups_.batch_stride +
                                       static_cast<ptrdiff_t>(group_in_item) * groups_.stride[input_operand]);
  }

  // Returns the number of groups whose four samples are nearly equal. `expectation` only affects the speed: if few
  // matches are expected, two samples per group are compared first, which can rule out a whole chunk of groups.
  enum class expected_matches : uint8_t { many, few };
  size_t count_nearly_constant_groups(expected_matches expectation) const {
    // A constant stride allows the compiler to vectorize the loops.
    constexpr std::integral_constant<ptrdiff_t, 1> contiguous;
    const ptrdiff_t stride = groups_.stride[input_operand];
    return stride == 1 ? count_with_stride(contiguous, expectation) : count_with_stride(stride, expectation);
  }

 private:
  static constexpr size_t sample_count = 4;
  static constexpr uint32_t low_mantissa_bits = 0xfff, all_bits = ~0u;
  static constexpr float relative_tolerance = 0x1p-8f;

  // Returns the number of groups whose four samples are nearly equal. `stride` is the distance between two groups in
  // elements: an integer or a compile-time constant. With `expected_matches::few`, first compares only two samples of
  // each group, in chunks of 32 groups, and skips a chunk if these two differ in every group.
  template <class Stride> size_t count_with_stride(Stride stride, expected_matches expectation) const {
    constexpr size_t max_chunk_groups = 32;
    uint32_t match_count = 0;
    for (size_t item = 0; item < groups_.batch_count; ++item) {
      const ptrdiff_t item_offset = static_cast<ptrdiff_t>(item) * groups_.batch_stride;
      for (size_t first_group = 0; first_group < groups_per_item_; first_group += max_chunk_groups) {
        const size_t n = std::min(max_chunk_groups, groups_per_item_ - first_group);
        const ptrdiff_t offset = item_offset + static_cast<ptrdiff_t>(first_group) * stride;
        if (expectation == expected_matches::few && !may_have_matches(offset, stride, n)) continue;
        for (size_t i = 0; i < n; ++i)
          match_count += are_samples_nearly_equal_at(offset + static_cast<ptrdiff_t>(i) * stride) ? 1 : 0;
      }
    }
    return match_count;
  }

  // Whether the first two samples of any of n groups are nearly equal.
  template <class Stride> bool may_have_matches(ptrdiff_t offset, Stride stride, size_t n) const {
    uint32_t has_match = 0;                // not `bool`, and no early return, so that the compiler vectorizes the loop
    for (size_t i = 0; i < n; ++i)
      has_match |= are_first_two_samples_nearly_equal(offset + static_cast<ptrdiff_t>(i) * stride) ? 1 : 0;
    return has_match != 0;
  }

  bool are_first_two_samples_nearly_equal(ptrdiff_t offset) const {
    const float a = samples_[0][offset];
    return std::abs(a - samples_[1][offset]) < relative_tolerance * std::abs(a);
  }
  bool are_samples_nearly_equal_at(ptrdiff_t offset) const {
    const float a = samples_[0][offset], b = samples_[1][offset], c = samples_[2][offset], d = samples_[3][offset];
    const float tolerance = relative_tolerance * std::abs(a);
    const uint32_t bits = std::bit_cast<uint32_t>(a) | std::bit_cast<uint32_t>(b) | std::bit_cast<uint32_t>(c);
    return std::abs(a - b) < tolerance && std::abs(a - c) < tolerance && std::abs(a - d) < tolerance &&
           (bits & rounding_mask_) != 0;
  }

  const strided_groups& groups_;
  const size_t groups_per_item_;
  const float* samples_[sample_count];
  const uint32_t rounding_mask_;           // bit mask: the fp32 sum is exact if the masked bits of all samples are 0
};

constexpr size_t max_interleaved_sums = 9;

// Merges the partial results of a sum, a maximum or a minimum.
float merge_partial_results(const call_vector<float>& partial_results, reduction_op op, float initial_value) {
  if (is_sum(op)) return static_cast<float>(std::accumulate(partial_results.begin(), partial_results.end(), 0.0));
  float result = initial_value;
  for (const float x : partial_results) {
    const bool is_better = op == reduction_op::maximum ? x > result : x < result;
    if (is_better) result = x;
  }
  return result;
}

}  // namespace

// Plans two loop nests over the input, the output and the weights, in which dimension 0 is the innermost loop:
// - `group_nest` has an iteration for each group. A group has all elements that are reduced to one result.
// - `reduced_nest` has an iteration for each element of a group, in the order in which they are added (see
//   `summation_order`).
//
// If the middle axis of [100, 50, 3] is reduced, there are 300 groups of 50 elements. The three groups with adjacent
// elements are folded together (`adjacent_group_count`), so `group_nest` has only 100 iterations.
reduction_plan plan_reduction(const reduction& args) {
  view output = args.output;
  for (size_t axis = 0; axis < output.rank; ++axis) {
    const bool is_reduced = args.reduced_axes >> axis & 1;
    if (is_reduced) output.stride[axis] = 0;
  }
  // The plan always needs strides for the weights. Without weights, it gets the strides of the input, because equal
  // strides don't prevent the merging of dimensions.
  const bool is_weighted = has_weights(args);
  const view& weights = is_weighted ? args.weights : args.input;
  reduction_plan plan{plan_axes<3>({args.input, output, weights}, args.reduced_axes, args.innermost)};
  plan.has_contiguous_elements =
      !is_weighted && plan.reduced_nest.rank != 0 && plan.reduced_nest.stride[input_operand][0] == 1;
  // In graphs, the outermost reduced dimension becomes the innermost loop, but contiguous elements stay together.
  if (args.sum_order == summation_order::graph)
    reverse_dimensions(plan.reduced_nest, plan.has_contiguous_elements ? 1 : 0);

  // The groups of a small batch item are folded in one iteration, so the loop over them is removed.
  if (!is_weighted && has_small_batch_items(plan)) {
    plan.adjacent_group_count = plan.group_nest.size[0];
    plan.group_nest.remove_dimension(0);
  }
  // Groups with stride 1 stay in the innermost loop, because column kernels can fold them.
  if (plan.reduced_nest.rank > 1 && plan.group_nest.stride[input_operand][0] != 1)
    make_longest_dimension_innermost(plan);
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

// Returns the value that accumulators have before the first element is folded into them: 0 for sums, 1 for products,
// and the lowest finite value of the input type for maxima.
double group_fold::initial_value(reduction_op op) const {
  // Argmin returns index 0 if no element is less than the initial value. This is the largest finite value, but infinity
  // with uint16 indices. So for the elements infinity and FLT_MAX, argmin returns 1 as uint16, and 0 in all other
  // types. The results are defined like this. Argmax has no such exception.
  const bool starts_at_infinity =
      op == reduction_op::argmin && is_floating(type_) && args_.output.data_type == VELTDataTypeUInt16;
  if (starts_at_infinity) return std::numeric_limits<double>::infinity();
  switch (op) {
    case reduction_op::product:
    case reduction_op::all: return 1;
    case reduction_op::maximum:
    case reduction_op::argmax: return lowest_value(type_);
    case reduction_op::minimum:
    case reduction_op::argmin: return highest_value(type_);
    default: return 0;
  }
}

// Sets accumulators to the initial value of `op`, in the type in which `op` accumulates. Also sets the eight elements
// after them, because kernels process eight accumulators at a time.
void group_fold::initialize_accumulators(group_accumulators& accumulators, reduction_op op,
                                         size_t accumulator_count) const {
  const double value = initial_value(op);
  const size_t padded_count = accumulator_count + 8;
  switch (get_accumulator_type(op)) {
    case reduction_state::fp32:
      std::fill_n(accumulators.values_as<float>(), padded_count, static_cast<float>(value));
      break;
    case reduction_state::fp64: std::fill_n(accumulators.values_as<double>(), padded_count, value); break;
    case reduction_state::int32:
      std::fill_n(accumulators.values_as<int32_t>(), padded_count, static_cast<int32_t>(value));
      break;
  }
}

// Whether to use the row kernels, which fold each row of contiguous elements into several partial results. The rows
// must be long enough. If the order of additions affects the result, `args_.sum_order` must be the order of these
// kernels:
// - With `summation_order::graph`, only sums have a row kernel for this order, `sum_rows`.
// - With `summation_order::adjacent_axes`, rows from `min_fp32_row` elements on have eight partial sums, with three
//   exceptions whose terms are added one by one: results of another type, `VELTReductionMeanNonZero`, and products and
//   sums of logarithms in bf16.
bool group_fold::can_use_row_kernels(reduction_op op) const {
  if (!plan_.has_contiguous_elements) return false;
  // Shorter rows are left to the column kernels.
  constexpr size_t min_index_row = 20, min_fp32_row = 9, min_other_row = 32;
  const size_t row_length = plan_.reduced_nest.size[0];
  if (finds_index(op)) return row_length >= min_index_row;
  const reduction_state accumulator_type = get_accumulator_type(op);
  const bool can_use_any_order = !is_order_sensitive(op) || accumulator_type == reduction_state::fp64;
  if (can_use_any_order)
    return row_length >= (accumulator_type == reduction_state::fp32 ? min_fp32_row : min_other_row);
  if (args_.sum_order == summation_order::graph) return op == reduction_op::sum && row_length >= 2;

  const bool is_sequential_bf16 =
      type_ == VELTDataTypeBFloat16 && (op == reduction_op::sum_of_logs || op == reduction_op::product);
  return args_.sum_order == summation_order::adjacent_axes && plan_.reduced_nest.rank == 1 &&
         row_length >= min_fp32_row && args_.output.data_type == type_ &&
         args_.function != VELTReductionMeanNonZero && !is_sequential_bf16;
}

void group_fold::fold_groups(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                             const float* exp_shifts) const {
  if (!finds_index(op) && reduce_short_rows(accumulators.values_as<float>(), groups, op, {})) return;
  if (is_single_large_group(groups, op)) fold_single_group_in_parallel(accumulators, groups, op, exp_shifts);
  else fold_element_range(accumulators, groups, op, exp_shifts, {0, group_size_});
}

// Whether there is only one group, which is worth splitting into chunks for several threads, and `op` can merge the
// results of the chunks.
bool group_fold::is_single_large_group(const strided_groups& groups, reduction_op op) const {
  constexpr size_t min_parallel_elements = 1 << 17;
  if (group_size_ < min_parallel_elements || plan_.group_nest.run_count() != 1 || is_weighted_) return false;
  // Chunks could end inside a row, but `sum_rows` needs whole rows, unless there is only one.
  if (plan_.reduced_nest.rank != 1 && uses_sum_rows_kernel(op, groups)) return false;
  const bool can_merge_results = is_sum(op) || op == reduction_op::maximum || op == reduction_op::minimum;
  return can_merge_results && get_accumulator_type(op) == reduction_state::fp32;
}

// Folds a single group on several threads, in chunks of a constant size, so that results don't depend on the number of
// threads.
void group_fold::fold_single_group_in_parallel(group_accumulators& accumulators, const strided_groups& group,
                                               reduction_op op, const float* exp_shifts) const {
  constexpr size_t elements_per_chunk = 1 << 16;
  call_vector<float> partial_results((group_size_ - 1) / elements_per_chunk + 1);
  parallel_apply(partial_results.size(), args_.threads, [&](size_t chunk, size_t) {
    const size_t first_element = chunk * elements_per_chunk;
    const range chunk_elements{first_element, std::min(first_element + elements_per_chunk, group_size_)};
    group_accumulators partial_accumulators;
    fold_element_range(partial_accumulators, group, op, exp_shifts, chunk_elements);
    partial_results[chunk] = *partial_accumulators.values_as<float>();
  });
  constexpr size_t accumulator_count = 1;
  initialize_accumulators(accumulators, op, accumulator_count);
  float& result = *accumulators.values_as<float>();
  result = merge_partial_results(partial_results, op, result);
}

// Folds a range of the elements of each group into the group's accumulator. Sets the accumulators to their initial
// values first (`sum_in_fp32` does this itself). `exp_shifts` is null, or has a value for each group that is subtracted
// from its elements before the exponential.
void group_fold::fold_element_range(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                                    const float* exp_shifts, range element_range) const {
  // With several batch items, `indices_or_counts` is a scratch buffer for one item. Kernels may write eight elements
  // after the last group.
  if (is_weighted_ || finds_index(op))
    std::fill_n(accumulators.indices_or_counts, groups.count / groups.batch_count + 8, 0);
  if (get_accumulator_type(op) != reduction_state::fp32 || !is_sum(op)) {
    initialize_accumulators(accumulators, op, groups.count);
    return call_fold_kernels(accumulators, groups, op, exp_shifts, element_range);
  }
  // Up to this number of elements, fp32 sums are accurate enough. The row kernels use at least eight partial sums for
  // each row, so each of them has fewer terms.
  const bool has_partial_sums = !are_unweighted_columns(groups) && can_use_row_kernels(op);
  const size_t max_fp32_elements = has_partial_sums ? 512 : 64;
  if (type_ != VELTDataTypeFloat32 || element_range.size() <= max_fp32_elements)
    return sum_in_fp32(accumulators, groups, op, exp_shifts, element_range);
  sum_many_fp32_elements(accumulators, groups, op, exp_shifts, element_range);
}

// Sums elements in fp32 or, for groups whose elements are nearly constant, in double precision. If all elements of a
// group are close to each other and far from 0, such as coordinates or prices, each addition to an fp32 sum is rounded
// in the same direction, and the errors accumulate. Sums of small integers are exact in fp32.
void group_fold::sum_many_fp32_elements(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                                        const float* exp_shifts, range element_range) const {
  float* const sums = accumulators.values_as<float>();
  const group_samples samples(args_, plan_.reduced_nest, groups, op);
  const bool are_all_groups_nearly_constant =
      samples.are_samples_nearly_equal(0) &&
      samples.count_nearly_constant_groups(group_samples::expected_matches::many) == groups.count;
  if (are_all_groups_nearly_constant) {
    // With weights, this also counts the nonzero ones. The sums are replaced.
    if (is_weighted_) sum_in_fp32(accumulators, groups, op, exp_shifts, element_range);
    const auto replaces_every_sum = [](size_t) { return true; };
    return replace_with_precise_sums(sums, groups, op, exp_shifts, element_range, replaces_every_sum);
  }
  sum_in_fp32(accumulators, groups, op, exp_shifts, element_range);
  // This check reads a few samples of each group. It follows the summation in fp32, which has loaded the samples into
  // the cache. `expected_matches` only affects its speed.
  if (samples.count_nearly_constant_groups(group_samples::expected_matches::few) == 0) return;
  replace_with_precise_sums(sums, groups, op, exp_shifts, element_range,
                            [&](size_t group) { return samples.are_samples_nearly_equal(group); });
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

// Sums elements in fp32. With more than `max_fp32_terms` terms, such a sum would be inaccurate. `accumulate_sums` then
// splits the terms into ranges, and adds up the fp32 sums of the ranges in double precision. A term is an element or,
// for the kernels in `sum_rows`, a whole row, because these kernels are accurate for rows of any length.
void group_fold::sum_in_fp32(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                             const float* exp_shifts, range element_range) const {
  const size_t element_count = element_range.size();
  const size_t elements_per_term =
      uses_sum_rows_kernel(op, groups) ? std::min(element_count, plan_.reduced_nest.size[0]) : 1;
  const size_t term_count = elements_per_term == 0 ? 0 : element_count / elements_per_term;
  const size_t max_partial_sums = !exp_shifts && can_interleave_partial_sums(groups) ? max_interleaved_sums : 1;
  // Adds a range of terms to the accumulators. If this range is split into several partial sums, passes them to the
  // kernel as batch items, each with its own accumulators, which `accumulate_sums` adds up. For three partial sums over
  // the elements 0 to 3071, the first item begins at element 0, the second at element 1024, and the third at element
  // 2048.
  const auto add_terms = [&](range terms, size_t partial_sum_count) {
    const size_t first_element = element_range.begin + terms.begin * elements_per_term;
    const size_t elements_per_partial_sum = terms.size() / partial_sum_count * elements_per_term;
    strided_groups interleaved_groups = groups;
    interleaved_groups.count *= partial_sum_count;
    interleaved_groups.batch_count *= partial_sum_count;
    if (partial_sum_count > 1) {
      const ptrdiff_t stride = element_stride(input_operand);
      interleaved_groups.batch_stride = static_cast<ptrdiff_t>(elements_per_partial_sum) * stride;
    }
    call_fold_kernels(accumulators, interleaved_groups, op, exp_shifts,
                      {first_element, first_element + elements_per_partial_sum});
  };
  accumulate_sums(accumulators.values_as<float>(), groups.count, term_count, add_terms, max_partial_sums);
}

// With few columns, such as the three colours of an image, each addition waits for the previous one to the same sum. To
// hide this latency, up to `max_interleaved_sums` partial sums per column are interleaved: the kernel gets subranges of
// the elements as batch items.
bool group_fold::can_interleave_partial_sums(const strided_groups& groups) const {
  constexpr size_t max_few_columns = 8;
  static_assert(max_few_columns * max_interleaved_sums <= max_groups);     // each partial sum has an accumulator
  if (!are_unweighted_columns(groups) || groups.count > max_few_columns || groups.batch_count != 1) return false;
  // The stride must be positive, because kernels may read elements after the last column.
  return plan_.reduced_nest.rank == 1 && element_stride(input_operand) > 0;
}

bool group_fold::are_unweighted_columns(const strided_groups& groups) const {
  return !is_weighted_ && groups.stride[input_operand] == 1 && groups.count > 1;
}

// Whether to use `fold_weighted_columns`. A single group is a matrix with one column.
bool group_fold::are_weighted_columns(const strided_groups& groups) const {
  const bool are_adjacent = groups.stride[input_operand] == 1 && groups.stride[weights_operand] == 1;
  return is_weighted_ && (are_adjacent || groups.count == 1);
}

// Whether elements and weights are contiguous matrices with a column for each group.
bool group_fold::are_weighted_rows_contiguous(size_t columns) const {
  const auto row_length = static_cast<ptrdiff_t>(columns);
  return element_stride(input_operand) == row_length && element_stride(weights_operand) == row_length;
}

bool group_fold::uses_sum_rows_kernel(reduction_op op, const strided_groups& groups) const {
  return op == reduction_op::sum && args_.sum_order == summation_order::graph &&
         get_accumulator_type(op) == reduction_state::fp32 && !are_unweighted_columns(groups) &&
         can_use_row_kernels(op);
}

// --- Kernel calls ----------------------------------------------------------------------------------------------------

// Folds the elements in `element_range` of all groups into the accumulators, with the first kernels that support the
// layout:
// - Groups are columns if their first elements are adjacent in memory, then their second elements, and so on.
// - Groups are rows if the elements of each group are contiguous.
// - `fold_tiles` supports every layout: it copies the elements of eight groups at a time.
void group_fold::call_fold_kernels(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                                   const float* exp_shifts, range element_range) const {
  const fold_args args = {
      .epsilon = op == reduction_op::sum_of_logs ? args_.epsilon : 0,
      .indices = accumulators.indices_or_counts,
      .exp_shifts = exp_shifts,
      .batch_count = groups.batch_count,
      .batch_stride = groups.batch_stride};
  if (are_weighted_columns(groups)) return fold_weighted_columns(accumulators, groups, op, args, element_range);
  if (are_unweighted_columns(groups)) return fold_columns(accumulators, groups, op, args, element_range);
  if (can_use_row_kernels(op)) return fold_rows(accumulators, groups, op, args, element_range);
  if (has_short_rows(groups)) return fold_short_rows(accumulators, groups, op, args);
  fold_tiles(accumulators, groups, op, args, element_range);
}

// Folds groups that are columns. Each iteration folds the elements along the innermost reduced axis. They are a matrix
// with a row for each element and a column for each group.
void group_fold::fold_columns(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                              const fold_args& args, range element_range) const {
  const auto kernel = kernels_.columns[static_cast<size_t>(op)][element_type_index_];
  const size_t columns = groups.count / groups.batch_count;
  for_each_inner_loop(plan_.reduced_nest, element_range, [&](const operand_offsets& element_offset, size_t rows) {
    const std::byte* const in =
        element_ptr(args_.input, groups.offset[input_operand] + element_offset[input_operand]);
    kernel(accumulators.values, in, columns, rows, element_stride(input_operand), args);
  });
}

// Folds groups that are rows of contiguous elements. If several axes are reduced, a group consists of several rows, and
// each iteration folds one row of every group. `sum_rows` are the kernels for the summation order of graphs.
void group_fold::fold_rows(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                           const fold_args& args, range element_range) const {
  const bool uses_sum_rows = uses_sum_rows_kernel(op, groups);
  const ptrdiff_t row_stride = groups.stride[input_operand];
  for_each_inner_loop(plan_.reduced_nest, element_range, [&](const operand_offsets& element_offset, size_t row_length) {
    const std::byte* const in =
        element_ptr(args_.input, groups.offset[input_operand] + element_offset[input_operand]);
    if (uses_sum_rows)
      kernels_.sum_rows[element_type_index_](accumulators.values_as<float>(), in, row_length, groups.count, row_stride);
    else
      kernels_.rows[static_cast<size_t>(op)][element_type_index_](accumulators.values, in, row_length, groups.count,
                                                                  row_stride, args);
  });
}

// Returns the type in which elements are multiplied by weights.
VELTDataType group_fold::compute_type() const {
  return type_ == VELTDataTypeInt32 || type_ == VELTDataTypeBoolean ? VELTDataTypeInt32 : VELTDataTypeFloat32;
}
reduction_fold_kernels::fold_columns group_fold::get_column_kernel(reduction_op op) const {
  const bool is_precise = element_type_index_ == static_cast<size_t>(reduction_element_type::precise_fp32);
  const size_t type_index = is_precise ? element_type_index_ : element_types::index_of(compute_type());
  return kernels_.columns[static_cast<size_t>(op)][type_index];
}

// Folds adjacent groups with adjacent weights: multiplies several rows of elements by their weights, and folds the rows
// of products. A row has one element of each group.
void group_fold::fold_weighted_columns(group_accumulators& accumulators, const strided_groups& groups,
                                       reduction_op op, fold_args args, range element_range) const {
  constexpr size_t max_products = 8 * max_groups;
  const size_t columns = groups.count, max_rows = max_products / columns;
  // Longer rows are only multiplied together if they needn't be copied first.
  constexpr size_t max_copied_columns = 64;
  const bool multiplies_many_rows = columns <= max_copied_columns || are_weighted_rows_contiguous(columns);
  const size_t max_multiplied_rows = multiplies_many_rows ? max_groups / columns : 1;
  const auto kernel = get_column_kernel(op);
  for_each_inner_loop(plan_.reduced_nest, element_range, [&](operand_offsets element_offset, size_t remaining_rows) {
    while (remaining_rows != 0) {
      const size_t rows = std::min(remaining_rows, max_rows);
      float products[max_products];
      for (size_t row = 0; row < rows; row += max_multiplied_rows) {
        const size_t multiplied_rows = std::min(max_multiplied_rows, rows - row);
        compute_weighted_rows(products + row * columns, groups, element_offset, accumulators.indices_or_counts,
                              multiplied_rows);
        for (size_t i = 0; i < element_offset.size(); ++i)
          element_offset[i] += static_cast<ptrdiff_t>(multiplied_rows) * element_stride(i);
      }
      kernel(accumulators.values, products, columns, rows, static_cast<ptrdiff_t>(columns), args);
      // This is the index of the next element in its group, for argmax and argmin.
      args.first_index += rows;
      remaining_rows -= rows;
    }
  });
}

// Multiplies `rows` elements of each group by their weights, up to `max_groups` elements in total. The groups and their
// weights must be adjacent.
void group_fold::compute_weighted_rows(float* products, const strided_groups& groups,
                                       const operand_offsets& element_offset, uint64_t* nonzero_counts,
                                       size_t rows) const {
  // Returns the elements of an operand in fp32 or int32. Uses `buffer` if they are strided or have 16 bits.
  const auto load_rows = [&](reduction_operand operand, float* buffer) {
    if (type_ == compute_type())
      return static_cast<const float*>(pack_rows(buffer, operand, groups, element_offset, rows));
    uint16_t packed_rows[max_groups];
    const void* const elements = pack_rows(packed_rows, operand, groups, element_offset, rows);
    convert_elements(groups.count * rows, type_, elements, compute_type(), buffer);
    return static_cast<const float*>(buffer);
  };
  float weights_buffer[max_groups];
  const float* const elements = load_rows(input_operand, products);
  const float* const weights = load_rows(weights_operand, weights_buffer);
  multiply_by_weights(products, elements, weights, nonzero_counts, groups.count, rows);
}

// Returns a pointer to `rows` contiguous rows, each with one element of each group. Copies the rows to `buffer` if they
// aren't contiguous. The groups must be adjacent.
const void* group_fold::pack_rows(void* buffer, reduction_operand operand, const strided_groups& groups,
                                  const operand_offsets& element_offset, size_t rows) const {
  const view& tensor = operand == input_operand ? args_.input : args_.weights;
  const std::byte* const first_row =
      element_ptr(tensor.data, type_, groups.offset[operand] + element_offset[operand]);
  const auto row_length = static_cast<ptrdiff_t>(groups.count);
  if (rows == 1 || element_stride(operand) == row_length) return first_row;
  const size_t element_size = element_bytes(type_), row_size = groups.count * element_size;
  copy_segments({.bytes = row_size, .count = rows},
                {first_row, element_stride(operand) * static_cast<ptrdiff_t>(element_size)},
                {static_cast<std::byte*>(buffer), static_cast<ptrdiff_t>(row_size)});
  return buffer;
}

// Whether the groups are rows of up to `max_short_row_elements` elements, without gaps within or between the rows.
bool group_fold::has_short_rows(const strided_groups& groups) const {
  return has_short_rows_ &&
         (groups.count == 1 || groups.stride[input_operand] == static_cast<ptrdiff_t>(group_size_));
}

// Calls process_rows(first, rows) for chunks of short rows, where `first` is the index of the first row. 32-bit
// elements are read in place, up to `max_rows` rows at a time. Smaller elements are converted first, up to
// `short_rows_per_call` rows at a time.
template <class F>
void group_fold::for_each_short_row_chunk(const strided_groups& groups, size_t max_rows, F&& process_rows) const {
  const VELTDataType type = type_ == VELTDataTypeBoolean ? VELTDataType{VELTDataTypeUInt8} : type_;
  const size_t element_size = element_bytes(type);
  const bool needs_conversion = element_size != sizeof(float);
  const size_t max_chunk_rows = needs_conversion ? short_rows_per_call : max_rows;
  const std::byte* const in = element_ptr(args_.input, groups.offset[input_operand]);
  for (size_t first_row = 0; first_row < groups.count; first_row += max_chunk_rows) {
    const size_t row_count = std::min(max_chunk_rows, groups.count - first_row);
    const std::byte* const chunk_data = in + first_row * group_size_ * element_size;
    float converted[max_short_row_elements * short_rows_per_call];
    if (needs_conversion) convert_elements(row_count * group_size_, type, chunk_data, compute_type(), converted);
    const float* const elements = needs_conversion ? converted : reinterpret_cast<const float*>(chunk_data);
    process_rows(first_row, short_row_args{.elements = elements, .row_length = group_size_, .rows = row_count});
  }
}

// Writes one fp32 result for each group. The groups must be short rows, which kernels reduce sixteen at a time. `args`
// already has the last step of the reduction, a factor or a square root. Returns false and writes nothing if the groups
// aren't short rows, or if no kernel supports the type or the operation.
bool group_fold::reduce_short_rows(float* results, const strided_groups& groups, reduction_op op,
                                   short_row_args args) const {
  if (!has_short_rows(groups) || !is_floating(type_)) return false;
  const short_row_kernels& kernels = select_kernels_for_cpu(short_row_table);
  const auto reduce = uses_sum_rows_kernel(op, groups) ? kernels.sum : kernels.reduce[static_cast<size_t>(op)];
  if (!reduce) return false;
  args.initial_value = static_cast<float>(initial_value(op));
  for_each_short_row_chunk(groups, groups.count, [&](size_t first_row, const short_row_args& rows) {
    args.elements = rows.elements;
    args.row_length = rows.row_length;
    args.rows = rows.rows;
    reduce(results + first_row, args);
  });
  return true;
}

// Transposes short rows, so that each group becomes a column, and folds the columns.
void group_fold::fold_short_rows(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                                 const fold_args& args) const {
  const auto kernel = get_column_kernel(op);
  for_each_short_row_chunk(groups, short_rows_per_call, [&](size_t first_group, const short_row_args& rows) {
    float transposed_rows[max_short_row_elements * short_rows_per_call];
    select_kernels_for_cpu(short_row_table).transpose(transposed_rows, rows);
    kernel(accumulators.values + first_group * accumulator_size(op), transposed_rows, rows.rows, group_size_,
           short_rows_per_call, args.starting_at_group(first_group));
  });
}

// Folds groups with any strides, with or without weights, in tiles of up to eight groups and `max_tile_length` elements
// of each. `element_offset` is the offset of the next elements from the beginning of their group. `args.first_index` is
// their index in the group, for argmax and argmin.
void group_fold::fold_tiles(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                            fold_args args, range element_range) const {
  for_each_inner_loop(plan_.reduced_nest, element_range, [&](operand_offsets element_offset, size_t remaining_length) {
    while (remaining_length != 0) {
      const size_t tile_length = std::min(remaining_length, max_tile_length);
      for (size_t first_group = 0; first_group < groups.count; first_group += groups_per_tile)
        fold_tile(accumulators, groups, op, args, first_group, element_offset, tile_length);
      args.first_index += tile_length;
      for (size_t i = 0; i < element_offset.size(); ++i)
        element_offset[i] += static_cast<ptrdiff_t>(tile_length) * element_stride(i);
      remaining_length -= tile_length;
    }
  });
}

// Folds `tile_length` elements of up to eight groups, from `first_group` on. Copies them to a tile with the layout
// [element][group], in which each group is a column, so that a column kernel can fold it. `element_offset` is the
// offset of the first of these elements from the beginning of its group.
void group_fold::fold_tile(group_accumulators& accumulators, const strided_groups& groups, reduction_op op,
                           const fold_args& args, size_t first_group, const operand_offsets& element_offset,
                           size_t tile_length) const {
  tile elements;
  load_transposed_tile(elements, input_operand, groups, first_group, element_offset, tile_length);
  if (is_weighted_) {
    tile weights;
    load_transposed_tile(weights, weights_operand, groups, first_group, element_offset, tile_length);
    uint64_t* const nonzero_counts = accumulators.indices_or_counts + first_group;
    multiply_by_weights(elements, elements, weights, nonzero_counts, groups_per_tile, tile_length);
  }
  const size_t group_count = std::min(groups_per_tile, groups.count - first_group);
  get_column_kernel(op)(accumulators.values + first_group * accumulator_size(op), elements, group_count, tile_length,
                        groups_per_tile, args.starting_at_group(first_group));
}

// Copies `tile_length` elements of eight groups to a tile with the layout [element][group]. Strided elements are first
// copied to contiguous rows, `packed_rows`, because the kernel that transposes eight rows needs them. If fewer than
// eight groups are left, repeats the first one. `element_offset` is the offset of the first element from the beginning
// of its group.
void group_fold::load_transposed_tile(tile& out, reduction_operand operand, const strided_groups& groups,
                                      size_t first_group, const operand_offsets& element_offset,
                                      size_t tile_length) const {
  const view& tensor = operand == input_operand ? args_.input : args_.weights;
  const size_t element_size = element_bytes(type_);
  const auto packed_stride = static_cast<ptrdiff_t>(element_size);
  const bool are_elements_contiguous = element_stride(operand) == 1 || tile_length == 1;
  std::byte packed_rows[groups_per_tile][max_tile_length * sizeof(float)];
  const void* rows[groups_per_tile] = {};
  for (size_t k = 0; k < groups_per_tile; ++k) {
    const size_t group = first_group + k;
    if (group >= groups.count) {
      rows[k] = rows[0];
      continue;
    }
    const ptrdiff_t group_offset = groups.offset[operand] + static_cast<ptrdiff_t>(group) * groups.stride[operand];
    const std::byte* const row = element_ptr(tensor.data, type_, group_offset + element_offset[operand]);
    if (are_elements_contiguous) {
      rows[k] = row;
      continue;
    }
    copy_segments({.bytes = element_size, .count = tile_length}, {row, element_stride(operand) * packed_stride},
                  {packed_rows[k], packed_stride});
    rows[k] = packed_rows[k];
  }
  kernels_.transpose_eight_rows[element_type_index_](out, rows, tile_length);
}

// Multiplies elements by weights. All arrays are matrices with a column for each group. For `VELTReductionMeanNonZero`,
// also adds the number of nonzero weights in each column to `nonzero_counts`.
//
// Rounds bf16 products to bf16. Rounds fp16 products to fp16 only for reductions that neither add nor multiply their
// elements, such as a maximum. For int32 tensors, the pointers are to int32 values.
void group_fold::multiply_by_weights(float* products, const float* elements, const float* weights,
                                     uint64_t* nonzero_counts, size_t columns, size_t rows) const {
  const size_t n = rows * columns;
  const bool counts_nonzero = args_.function == VELTReductionMeanNonZero;
  // For tensors that aren't packed, infinite and NaN elements with a weight of 0 don't affect the mean.
  const bool skips_zero_weights = counts_nonzero && args_.sum_order == summation_order::strided;
  if (type_ == VELTDataTypeInt32) {
    auto* const int_products = reinterpret_cast<int32_t*>(products);
    const auto* const int_elements = reinterpret_cast<const int32_t*>(elements);
    const auto* const int_weights = reinterpret_cast<const int32_t*>(weights);
    for (size_t i = 0; i < n; ++i) int_products[i] = multiply_wrapping(int_elements[i], int_weights[i]);
    if (counts_nonzero) count_nonzero_weights(nonzero_counts, int_weights, columns, rows);
    return;
  }

  const void* const operands[] = {elements, weights};
  constexpr size_t no_broadcast = 0;                   // bit mask of operands that are a single element
  get_binary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticMul)
      ->compute_elements[no_broadcast](products, operands, n);
  if (skips_zero_weights) clear_unweighted_products(products, weights, n);
  if (counts_nonzero) count_nonzero_weights(nonzero_counts, weights, columns, rows);
  if (type_ == VELTDataTypeBFloat16) round_values_to<bf16>(products, n);
  if (type_ == VELTDataTypeFloat16 && !is_order_sensitive(find_reduction_function(args_.function)->op))
    round_values_to<half>(products, n);
}

}  // namespace velt
