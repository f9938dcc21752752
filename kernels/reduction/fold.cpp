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
static_assert(element_types::size == static_cast<size_t>(reduction_element::precise_fp32));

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

// Reverses the order of the dimensions from `first` on.
void reverse_dimensions(loop_nest<3>& nest, size_t first) {
  for (size_t last = nest.rank; first + 1 < last; ++first) {
    std::swap(nest.size[first], nest.size[--last]);
    for (auto& s : nest.stride) std::swap(s[first], s[last]);
  }
}

// Makes the longest dimension of the groups the innermost loop if the current innermost dimension is short. Each pass
// through the innermost loop is a kernel call, whose overhead exceeds the time for a few groups with few members. The
// new order doesn't follow memory, so the dimensions are only swapped if all elements fit into the cache.
void make_longest_dimension_innermost(reduction_plan& plan) {
  constexpr size_t short_dimension = 8, max_cached_elements = 1 << 20;
  loop_nest<3>& groups = plan.groups;
  const size_t members = plan.members.run_count();
  if (groups.rank < 2 || groups.size[0] >= short_dimension || members > short_dimension * short_dimension ||
      members * groups.run_count() > max_cached_elements)
    return;
  const auto begin = groups.size.begin(), longest = std::max_element(begin, begin + groups.rank);
  const auto k = static_cast<size_t>(longest - begin);
  std::swap(groups.size[0], groups.size[k]);
  for (auto& s : groups.stride) std::swap(s[0], s[k]);
}

int32_t multiply_wrapping(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) * static_cast<uint32_t>(b));
}

template <class T> void round_values_to(float* x, size_t n) {
  for (size_t i = 0; i < n; ++i) x[i] = to_float(from_float<T>(x[i]));
}

// Samples four members of each group, to find the groups whose members are close to each other and far from 0. fp32
// sums of such groups are inaccurate.
class group_samples {
 public:
  group_samples(const reduction& args, const loop_nest<3>& members, const strided_groups& groups, reduction_step step)
      : groups_(groups), groups_per_item_(groups.count / groups.batch_count),
        inexact_bits_(step == reduction_step::sum ? 0xfff : ~0u) {
    for (size_t i = 0; i < 4; ++i) {
      ptrdiff_t offset = groups.offset[0];
      for (size_t k = 0; k < members.rank; ++k)
        offset += static_cast<ptrdiff_t>((members.size[k] - 1) * i / 3) * members.stride[0][k];
      samples_[i] = static_cast<const float*>(args.input.data) + offset;
    }
  }
  bool are_samples_close(size_t group) const {
    const size_t item = group / groups_per_item_, group_in_item = group % groups_per_item_;
    return are_samples_close_at(static_cast<ptrdiff_t>(item) * groups_.batch_stride +
                                static_cast<ptrdiff_t>(group_in_item) * groups_.stride[0]);
  }
  // Returns the number of groups whose samples are close to each other. `expects_close` only affects the speed: if
  // false, chunks of groups are skipped if the first two samples of every group in the chunk differ.
  size_t count_close_groups(bool expects_close) const {
    constexpr size_t chunk = 32;
    const auto count_with_stride = [&](auto stride) {
      uint32_t close = 0;
      for (size_t item = 0; item < groups_.batch_count; ++item) {
        ptrdiff_t offset = static_cast<ptrdiff_t>(item) * groups_.batch_stride;
        for (size_t done = 0, n; done < groups_per_item_; done += n, offset += static_cast<ptrdiff_t>(n) * stride) {
          n = std::min(chunk, groups_per_item_ - done);
          uint32_t may_be_close = expects_close;
          for (size_t i = 0; !expects_close && i < n; ++i)
            may_be_close |= are_first_two_samples_close(offset + static_cast<ptrdiff_t>(i) * stride);
          for (size_t i = 0; may_be_close != 0 && i < n; ++i)
            close += are_samples_close_at(offset + static_cast<ptrdiff_t>(i) * stride);
        }
      }
      return close;
    };
    return groups_.stride[0] == 1 ? count_with_stride(std::integral_constant<ptrdiff_t, 1>{})
                                  : count_with_stride(groups_.stride[0]);
  }

 private:
  bool are_first_two_samples_close(ptrdiff_t offset) const {
    const float a = samples_[0][offset];
    return std::abs(a - samples_[1][offset]) < 0x1p-8f * std::abs(a);
  }
  bool are_samples_close_at(ptrdiff_t offset) const {
    const float a = samples_[0][offset], b = samples_[1][offset], c = samples_[2][offset], d = samples_[3][offset];
    const float tolerance = 0x1p-8f * std::abs(a);
    const uint32_t bits = std::bit_cast<uint32_t>(a) | std::bit_cast<uint32_t>(b) | std::bit_cast<uint32_t>(c);
    return std::abs(a - b) < tolerance && std::abs(a - c) < tolerance && std::abs(a - d) < tolerance &&
           (bits & inexact_bits_) != 0;
  }

  const strided_groups& groups_;
  const size_t groups_per_item_;
  const float* samples_[4];
  const uint32_t inexact_bits_;            // if no sample has any of these bits set, the fp32 sum is exact
};

}  // namespace

reduction_plan plan_reduction(const reduction& args) {
  view output = args.output;
  for (size_t k = 0; k < output.rank; ++k)
    if (args.reduced_axes >> k & 1) output.stride[k] = 0;
  // Without weights, the input stands in for them: its strides let the same dimensions be merged.
  const bool is_weighted = has_weights(args);
  const view& weights = is_weighted ? args.weights : args.input;
  reduction_plan plan{plan_axes<3>({args.input, output, weights}, args.reduced_axes, args.innermost)};
  plan.has_contiguous_members = !is_weighted && plan.members.rank != 0 && plan.members.stride[0][0] == 1;
  if (args.order == reduction_order::graph) reverse_dimensions(plan.members, plan.has_contiguous_members ? 1 : 0);

  const auto& [in_stride, out_stride, weights_stride] = plan.groups.stride;
  const size_t columns = plan.groups.size[0], rows = plan.members.run_count();
  // Batch items that have only a few groups are reduced together, in one kernel call. Larger items are reduced one by
  // one: the call overhead is then negligible, and threads can split the groups of an item.
  constexpr size_t max_few_columns = 8, max_columns = max_groups / 2, max_item_elements = 1 << 13;
  const bool reduces_items_together =
      columns <= max_few_columns || (columns <= max_columns && rows * columns <= max_item_elements);
  if (!is_weighted && !plan.has_contiguous_members && plan.members.rank == 1 && rows <= 4096 &&
      plan.groups.rank > 1 && reduces_items_together && in_stride[0] == 1 && in_stride[1] > 0 && out_stride[0] == 1 &&
      out_stride[1] == static_cast<ptrdiff_t>(columns)) {
    plan.adjacent_groups = columns;
    plan.groups.remove_dimension(0);
  }
  if (plan.members.rank > 1 && in_stride[0] != 1) make_longest_dimension_innermost(plan);
  return plan;
}

group_fold::group_fold(const reduction& args, const reduction_plan& plan)
    : group_fold(args, plan, static_cast<reduction_element>(element_types::index_of(args.input.data_type))) {}

group_fold::group_fold(const reduction& args, const reduction_plan& plan, reduction_element element)
    : args_(args), type_(args.input.data_type), element_index_(static_cast<size_t>(element)),
      is_weighted_(has_weights(args)), kernels_(for_this_processor(reduction_fold_table)), plan_(plan),
      member_count_(plan.members.run_count()),
      has_short_rows_(plan.has_contiguous_members && plan.members.rank == 1 && member_count_ != 0 &&
                      member_count_ <= max_short_row_elements) {}

double group_fold::initial_value(reduction_step step) const {
  double value = step == reduction_step::product || step == reduction_step::all ? 1 : 0;
  if (step == reduction_step::maximum || step == reduction_step::argmax) value = lowest_value(type_);
  if (step == reduction_step::minimum || step == reduction_step::argmin)
    value = type_ == VELTDataTypeInt32 ? std::numeric_limits<int32_t>::max() : -lowest_value(type_);
  // For uint16 indices, argmin starts with infinity instead of the largest finite value.
  if (step == reduction_step::argmin && is_floating(type_) && args_.output.data_type == VELTDataTypeUInt16)
    value = std::numeric_limits<double>::infinity();
  return value;
}

void group_fold::initialize_accumulators(group_accumulators& accumulators, reduction_step step, size_t count) const {
  const double value = initial_value(step);
  switch (get_accumulator_type(step)) {
    case reduction_state::fp32:
      std::fill_n(accumulators.values_as<float>(), count + 8, static_cast<float>(value));
      break;
    case reduction_state::fp64: std::fill_n(accumulators.values_as<double>(), count + 8, value); break;
    case reduction_state::int32:
      std::fill_n(accumulators.values_as<int32_t>(), count + 8, static_cast<int32_t>(value));
      break;
  }
}

// Whether to fold the groups with the row kernels, which fold a row into several partial results. The rows must be long
// enough. The result must not depend on the order of the elements, or `args_.order` must ask for the order of these
// kernels.
bool group_fold::can_use_row_kernels(reduction_step step) const {
  if (!plan_.has_contiguous_members) return false;
  const size_t length = plan_.members.size[0];
  if (finds_index(step)) return length >= 20;
  if (!depends_on_order(step) || get_accumulator_type(step) == reduction_state::fp64)
    return length >= (get_accumulator_type(step) == reduction_state::fp32 ? 9 : 32);
  if (args_.order == reduction_order::graph) return step == reduction_step::sum && length >= 2;
  return args_.order == reduction_order::adjacent_axes && plan_.members.rank == 1 && length >= 9 &&
         args_.output.data_type == type_ && args_.function != VELTReductionMeanNonZero &&
         !(type_ == VELTDataTypeBFloat16 && (step == reduction_step::logarithms || step == reduction_step::product));
}

void group_fold::fold_groups(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
                             const float* shifts) const {
  constexpr size_t min_parallel_members = 1 << 17;
  if (!finds_index(step) && reduce_short_rows(accumulators.values_as<float>(), groups, step, {})) return;
  const bool is_single_group = plan_.groups.run_count() == 1 && !is_weighted_ &&
                               (plan_.members.rank == 1 || !uses_graph_row_sums(step, groups));
  const bool can_merge_partial_results =
      get_accumulator_type(step) == reduction_state::fp32 &&
      (is_sum(step) || step == reduction_step::maximum || step == reduction_step::minimum);
  if (is_single_group && can_merge_partial_results && member_count_ >= min_parallel_members)
    return fold_single_group_in_parallel(accumulators, groups, step, shifts);
  fold_members(accumulators, groups, step, shifts, {0, member_count_});
}

// Folds a single group in chunks, on several threads. The chunk size is constant, so that results don't depend on the
// number of threads.
void group_fold::fold_single_group_in_parallel(group_accumulators& accumulators, const strided_groups& group,
                                               reduction_step step, const float* shifts) const {
  constexpr size_t chunk_members = 1 << 16;
  std::vector<float> partial_results((member_count_ - 1) / chunk_members + 1);
  parallel_apply(partial_results.size(), args_.threads, [&](size_t chunk, size_t) {
    group_accumulators partial;
    fold_members(partial, group, step, shifts,
                 {chunk * chunk_members, std::min((chunk + 1) * chunk_members, member_count_)});
    partial_results[chunk] = *partial.values_as<float>();
  });
  initialize_accumulators(accumulators, step, 1);
  float& result = *accumulators.values_as<float>();
  if (is_sum(step))
    result = static_cast<float>(std::accumulate(partial_results.begin(), partial_results.end(), 0.0));
  else
    for (const float x : partial_results)
      result = (step == reduction_step::maximum ? x > result : x < result) ? x : result;
}

void group_fold::fold_members(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
                              const float* shifts, range members) const {
  if (is_weighted_ || finds_index(step))
    std::fill_n(accumulators.indices_or_counts, groups.count / groups.batch_count + 8, 0);
  if (get_accumulator_type(step) != reduction_state::fp32 || !is_sum(step)) {
    initialize_accumulators(accumulators, step, groups.count);
    return call_fold_kernels(accumulators, groups, step, shifts, members);
  }
  // The row kernels use at least eight partial sums for each row, so their fp32 sums are accurate for more terms than
  // those of the column kernels.
  const size_t max_fp32_members = !are_unweighted_columns(groups) && can_use_row_kernels(step) ? 512 : 64;
  if (type_ != VELTDataTypeFloat32 || members.end - members.begin <= max_fp32_members)
    return sum_members(accumulators, groups, step, shifts, members);

  // If members are close to each other and far from 0, such as coordinates or prices, each addition to an fp32 sum is
  // rounded in the same direction, and the errors accumulate. Groups with such members are summed in double precision.
  // Sums of small integers are exact in fp32.
  const group_samples samples(args_, plan_.members, groups, step);
  const bool are_close = samples.are_samples_close(0) && samples.count_close_groups(true) == groups.count;
  if (!are_close || is_weighted_) sum_members(accumulators, groups, step, shifts, members);
  // Looks at the samples of all groups only after the fp32 sums, which have brought the samples into the cache.
  if (!are_close && samples.count_close_groups(false) == 0) return;
  replace_with_precise_sums(accumulators.values_as<float>(), groups, step, shifts, members,
                            [&](size_t group) { return are_close || samples.are_samples_close(group); });
}

// Sums all groups in double precision, and replaces those elements of `sums` for which `needs_precise_sum` returns
// true. Not inlined, because its second set of accumulators would take stack space for ordinary sums, too.
template <class F>
[[gnu::noinline]] void group_fold::replace_with_precise_sums(float* sums, const strided_groups& groups,
                                                             reduction_step step, const float* shifts, range members,
                                                             const F& needs_precise_sum) const {
  group_accumulators precise;
  group_fold(args_, plan_, reduction_element::precise_fp32).fold_members(precise, groups, step, shifts, members);
  for (size_t i = 0; i < groups.count; ++i)
    if (needs_precise_sum(i)) sums[i] = static_cast<float>(precise.values_as<double>()[i]);
}

// Sums the members in fp32. If a group has more than `max_fp32_terms` terms, accumulates fp32 partial sums in double
// precision.
void group_fold::sum_members(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
                             const float* shifts, range members) const {
  // The kernels in `sum_rows` are accurate for rows of any length, so a whole row counts as one term.
  const size_t count = members.end - members.begin,
               members_per_row = uses_graph_row_sums(step, groups) ? std::min(count, plan_.members.size[0]) : 1;
  // With few columns, such as the three colours of an image, each addition waits for the previous one to the same sum.
  // To hide this latency, up to nine partial sums per column are interleaved: the kernel gets parts of the members as
  // batch items. The stride must be positive, because kernels may read elements after the last column.
  const bool interleaves_partial_sums = are_unweighted_columns(groups) && groups.count <= 8 &&
                                        groups.batch_count == 1 && !shifts && plan_.members.rank == 1 &&
                                        member_stride(0) > 0;
  accumulate_sums(
      accumulators.values_as<float>(), groups.count, members_per_row == 0 ? 0 : count / members_per_row,
      [&](range subrange, size_t part_count) {
        const size_t part_members = (subrange.end - subrange.begin) / part_count * members_per_row,
                     first = members.begin + subrange.begin * members_per_row;
        strided_groups part_groups = groups;
        part_groups.count *= part_count, part_groups.batch_count *= part_count;
        if (part_count > 1) part_groups.batch_stride = static_cast<ptrdiff_t>(part_members) * member_stride(0);
        call_fold_kernels(accumulators, part_groups, step, shifts, {first, first + part_members});
      },
      interleaves_partial_sums ? 9 : 1);
}

bool group_fold::are_unweighted_columns(const strided_groups& groups) const {
  return !is_weighted_ && groups.stride[0] == 1 && groups.count > 1;
}

bool group_fold::uses_graph_row_sums(reduction_step step, const strided_groups& groups) const {
  return step == reduction_step::sum && args_.order == reduction_order::graph &&
         get_accumulator_type(step) == reduction_state::fp32 && !are_unweighted_columns(groups) &&
         can_use_row_kernels(step);
}

void group_fold::call_fold_kernels(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
                                   const float* shifts, range members) const {
  const auto step_index = static_cast<size_t>(step);
  const float epsilon = step == reduction_step::logarithms ? args_.epsilon : 0;
  const fold_args args{epsilon, accumulators.indices_or_counts, 0, shifts, groups.batch_count, groups.batch_stride};
  const bool has_columns = are_unweighted_columns(groups);
  if (is_weighted_ && groups.stride[0] == 1 && groups.stride[2] == 1 && groups.count > 8)
    return fold_weighted_columns(accumulators, groups, step, args, members);
  if (!has_columns && !can_use_row_kernels(step))
    return has_short_rows(groups) ? fold_short_rows(accumulators, groups, step, args)
                                  : fold_tiles(accumulators, groups, step, args, members);
  for_each_inner_loop(plan_.members, members, [&](const auto& member, size_t count) {
    const std::byte* in = element_ptr(args_.input, groups.offset[0] + member[0]);
    if (has_columns)
      kernels_.columns[step_index][element_index_](accumulators.values, in, groups.count / groups.batch_count, count,
                                                   member_stride(0), args);
    else if (uses_graph_row_sums(step, groups))
      kernels_.sum_rows[element_index_](accumulators.values_as<float>(), in, count, groups.count, groups.stride[0]);
    else
      kernels_.rows[step_index][element_index_](accumulators.values, in, count, groups.count, groups.stride[0], args);
  });
}

// Returns the type in which elements are multiplied by weights.
VELTDataType group_fold::compute_type() const {
  return type_ == VELTDataTypeInt32 || type_ == VELTDataTypeBoolean ? VELTDataTypeInt32 : VELTDataTypeFloat32;
}
reduction_fold_kernels::fold_columns group_fold::get_column_kernel(reduction_step step) const {
  const bool is_precise = element_index_ == static_cast<size_t>(reduction_element::precise_fp32);
  return kernels_
      .columns[static_cast<size_t>(step)][is_precise ? element_index_ : element_types::index_of(compute_type())];
}

// Folds adjacent groups with adjacent weights. Multiplies several rows of elements by their weights, then folds the
// rows of products.
void group_fold::fold_weighted_columns(group_accumulators& accumulators, const strided_groups& groups,
                                       reduction_step step, fold_args args, range members) const {
  constexpr size_t capacity = 8 * max_groups;
  const auto kernel = get_column_kernel(step);
  for_each_inner_loop(plan_.members, members, [&](const std::array<ptrdiff_t, 3>& member, size_t length) {
    for (size_t done = 0, n; done < length; done += n) {
      n = std::min(length - done, capacity / groups.count);
      float products[capacity], weights[max_groups];
      for (size_t k = 0; k < n; ++k) {
        float* const row = products + k * groups.count;
        // Returns a pointer to the elements in fp32 or int32. Converts 16-bit elements to `buffer`.
        const auto load = [&](size_t operand_index, const view& operand_view, float* buffer) -> const float* {
          const ptrdiff_t offset = groups.offset[operand_index] + member[operand_index] +
                                   static_cast<ptrdiff_t>(done + k) * member_stride(operand_index);
          const std::byte* const data = element_ptr(operand_view.data, type_, offset);
          if (type_ == compute_type()) return reinterpret_cast<const float*>(data);
          convert_elements(groups.count, type_, data, compute_type(), buffer);
          return buffer;
        };
        multiply_by_weights(row, load(0, args_.input, row), load(2, args_.weights, weights),
                            accumulators.indices_or_counts, groups.count, 1);
      }
      kernel(accumulators.values, products, groups.count, n, static_cast<ptrdiff_t>(groups.count), args);
      args.first_index += n;
    }
  });
}

bool group_fold::has_short_rows(const strided_groups& groups) const {
  return has_short_rows_ && (groups.count == 1 || groups.stride[0] == static_cast<ptrdiff_t>(member_count_));
}

// Calls f(first, rows) for chunks of short rows, where `first` is the index of the first row. 32-bit elements are read
// in place, up to `max_rows` rows at a time. Smaller elements are converted first, up to `short_rows_per_call` rows at
// a time.
template <class F>
void group_fold::for_each_short_row_chunk(const strided_groups& groups, size_t max_rows, F&& f) const {
  const VELTDataType type = type_ == VELTDataTypeBoolean ? VELTDataType{VELTDataTypeUInt8} : type_;
  const size_t element_size = element_bytes(type);
  const std::byte* const in = element_ptr(args_.input, groups.offset[0]);
  for (size_t done = 0, n; done < groups.count; done += n) {
    n = std::min(element_size == sizeof(float) ? max_rows : short_rows_per_call, groups.count - done);
    float converted[max_short_row_elements * short_rows_per_call];
    const std::byte* const x = in + done * member_count_ * element_size;
    if (element_size != sizeof(float)) convert_elements(n * member_count_, type, x, compute_type(), converted);
    f(done,
      short_row_args{element_size == sizeof(float) ? reinterpret_cast<const float*>(x) : converted, member_count_, n});
  }
}

bool group_fold::reduce_short_rows(float* results, const strided_groups& groups, reduction_step step,
                                   short_row_args args) const {
  if (!has_short_rows(groups)) return false;
  const short_row_kernels& kernels = for_this_processor(short_row_table);
  const auto reduce = uses_graph_row_sums(step, groups) ? kernels.sum : kernels.reduce[static_cast<size_t>(step)];
  if (!reduce || !is_floating(type_)) return false;
  args.initial_value = static_cast<float>(initial_value(step));
  for_each_short_row_chunk(groups, groups.count, [&](size_t first, const short_row_args& rows) {
    args.x = rows.x, args.row_length = rows.row_length, args.rows = rows.rows;
    reduce(results + first, args);
  });
  return true;
}

void group_fold::fold_short_rows(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
                                 fold_args args) const {
  const size_t accumulator_size = get_accumulator_type(step) == reduction_state::fp64 ? sizeof(double) : sizeof(float);
  const auto kernel = get_column_kernel(step);
  for_each_short_row_chunk(groups, short_rows_per_call, [&](size_t first, const short_row_args& rows) {
    float columns[max_short_row_elements * short_rows_per_call];
    for_this_processor(short_row_table).transpose(columns, rows);
    kernel(accumulators.values + first * accumulator_size, columns, rows.rows, member_count_, short_rows_per_call,
           args.starting_at(first));
  });
}

// Folds groups with any strides, with or without weights. Transposes the members of eight groups at a time, so that
// each group becomes a column.
void group_fold::fold_tiles(group_accumulators& accumulators, const strided_groups& groups, reduction_step step,
                            fold_args args, range members) const {
  const size_t accumulator_size = get_accumulator_type(step) == reduction_state::fp64 ? sizeof(double) : sizeof(float);
  const auto kernel = get_column_kernel(step);
  for_each_inner_loop(plan_.members, members, [&](std::array<ptrdiff_t, 3> member, size_t length) {
    for (size_t n; length != 0; length -= n) {
      n = std::min(length, sizeof(tile) / (8 * sizeof(float)));
      for (size_t group = 0; group < groups.count; group += 8) {
        tile elements, weights;
        load_transposed_tile(elements, 0, groups, group, member[0], n);
        if (is_weighted_) {
          load_transposed_tile(weights, 2, groups, group, member[2], n);
          multiply_by_weights(elements, elements, weights, accumulators.indices_or_counts + group, 8, n);
        }
        kernel(accumulators.values + group * accumulator_size, elements, std::min<size_t>(8, groups.count - group), n,
               8, args.starting_at(group));
      }
      args.first_index += n;
      for (size_t i = 0; i < 3; ++i) member[i] += static_cast<ptrdiff_t>(n) * member_stride(i);
    }
  });
}

// Loads `count` members of eight groups, transposed so that each group is a column. `operand` is 0 for the input, and 2
// for the weights. If fewer than eight groups are left, the first of them is repeated.
void group_fold::load_transposed_tile(tile& out, size_t operand, const strided_groups& groups, size_t group,
                                      ptrdiff_t member, size_t count) const {
  const size_t element_size = element_bytes(type_);
  const auto byte_stride = static_cast<ptrdiff_t>(element_size);
  const auto* data = static_cast<const std::byte*>(operand == 0 ? args_.input.data : args_.weights.data);
  std::byte packed[8][sizeof(tile) / 8];
  const void* rows[8] = {};
  for (size_t k = 0; k < 8; ++k) {
    const ptrdiff_t offset =
        groups.offset[operand] + static_cast<ptrdiff_t>(group + k) * groups.stride[operand] + member;
    if (group + k >= groups.count) {
      rows[k] = rows[0];
    } else if (member_stride(operand) == 1 || count == 1) {
      rows[k] = data + offset * byte_stride;
    } else {
      copy_segments(element_size, count, data + offset * byte_stride, member_stride(operand) * byte_stride, packed[k],
                    byte_stride);
      rows[k] = packed[k];
    }
  }
  kernels_.transpose_eight_rows[element_index_](out, rows, count);
}

// Multiplies elements by weights. bf16 products are rounded to bf16. fp16 products are rounded to fp16 only if the
// reduction doesn't add or multiply them, as for a maximum.
void group_fold::multiply_by_weights(float* out, const float* elements, const float* weights, uint64_t* nonzero_counts,
                                     size_t width, size_t count) const {
  const bool counts_nonzero = args_.function == VELTReductionMeanNonZero,
             skips_zero_weights = args_.order == reduction_order::strided;
  const auto multiply = [&]<class T>(T* products, const T* x, const T* w) {
    if constexpr (std::is_same_v<T, float>) {
      const void* const operands[] = {x, w};
      get_binary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticMul)
          ->run_broadcasting[0](products, operands, count * width);
    } else {
      for (size_t i = 0; i < count * width; ++i) products[i] = multiply_wrapping(x[i], w[i]);
    }
    if (!counts_nonzero) return;
    for (size_t i = 0; skips_zero_weights && i < count * width; ++i) products[i] = w[i] == 0 ? 0 : products[i];
    for (size_t row = 0; row < count; ++row)
      for (size_t i = 0; i < width; ++i) nonzero_counts[i] += w[row * width + i] != 0 ? 1 : 0;
  };
  if (type_ == VELTDataTypeInt32)
    return multiply(reinterpret_cast<int32_t*>(out), reinterpret_cast<const int32_t*>(elements),
                    reinterpret_cast<const int32_t*>(weights));
  multiply(out, elements, weights);
  if (type_ == VELTDataTypeBFloat16) round_values_to<bf16>(out, count * width);
  if (type_ == VELTDataTypeFloat16 && !depends_on_order(find_reduction_function(args_.function)->step))
    round_values_to<half>(out, count * width);
}

}  // namespace velt
