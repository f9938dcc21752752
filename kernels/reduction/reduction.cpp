#include "kernels/reduction/reduction.h"

#include "kernels/arithmetic/arithmetic.h"
#include "kernels/conversion/conversion.h"
#include "kernels/data_movement/segment_copy.h"
#include "kernels/reduction/fold.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace velt {
namespace {

// Truncates x to an integer. NaN and values out of range become the minimum.
int32_t double_to_int32(double x) {
  constexpr double lower_bound = -2147483649.0, upper_bound = 2147483648.0;  // not included
  const bool is_in_range = x > lower_bound && x < upper_bound;
  return is_in_range ? static_cast<int32_t>(x) : std::numeric_limits<int32_t>::min();
}

class reducer {
 public:
  reducer(const reduction& args, const reduction_plan& plan)
      : args_(args), fold_(args, plan), function_(*find_reduction_function(args.function)), op_(function_.op),
        counts_nonzero_weights_(args.function == VELTReductionMeanNonZero && fold_.is_weighted()) {
    if (op_ == reduction_op::sum_of_squares && args.input.data_type == VELTDataTypeBFloat16 && !sums_adjacent_axes())
      op_ = reduction_op::sum_of_bf16_squares;
  }

  void reduce_all_groups() const {
    const reduction_plan& plan = fold_.plan();
    const size_t elements_per_iteration = fold_.group_size() * plan.adjacent_group_count;
    for_each_group_range(plan, elements_per_iteration, args_.threads, [&](range iterations) {
      group_accumulators accumulators;
      for_each_inner_loop(plan.group_nest, iterations, [&](const operand_offsets& offset, size_t iteration_count) {
        reduce_inner_loop(accumulators, offset, iteration_count);
      });
    }, fold_.groups_per_pass(op_));
  }

 private:
  // Where argmax and argmin have stored the indices that they found: in the accumulators, or in `indices_or_counts`.
  enum class index_storage : uint8_t { accumulators, separate };

  bool sums_adjacent_axes() const {
    return args_.sum_order == summation_order::graph || args_.sum_order == summation_order::adjacent_axes;
  }
  // Whether a mean is a sum times the reciprocal of the group size, instead of a sum that is divided by the group size.
  // This rounds differently.
  bool multiplies_by_reciprocal() const {
    return function_.epilogue == reduction_epilogue::mean && sums_adjacent_axes() && !counts_nonzero_weights_;
  }

  // Reduces the groups of successive iterations of the innermost loop over groups, as many at a time as there are
  // accumulators. `offset` is the offset of the first group. An iteration usually has a single group. For small batch
  // items, it has one item with `adjacent_group_count` groups, whose first elements and whose results are adjacent,
  // such as the coordinates x, y and z of a point. The results of successive items are contiguous, too.
  void reduce_inner_loop(group_accumulators& accumulators, operand_offsets offset, size_t iteration_count) const {
    const loop_nest<3>& group_nest = fold_.plan().group_nest;
    const size_t adjacent_group_count = fold_.plan().adjacent_group_count;
    const size_t max_iterations = max_groups / adjacent_group_count;
    operand_offsets stride{};
    for (size_t i = 0; i < stride.size() && group_nest.rank != 0; ++i) stride[i] = group_nest.stride[i][0];
    while (iteration_count != 0) {
      const size_t count = std::min(iteration_count, max_iterations);
      if (adjacent_group_count == 1) {
        reduce_groups(accumulators, {.offset = offset, .stride = stride, .count = count});
      } else {
        reduce_groups(accumulators, {.offset = offset,
                                     .stride = {1, 1, 1},
                                     .count = count * adjacent_group_count,
                                     .batch_count = count,
                                     .batch_stride = stride[input_operand]});
      }
      for (size_t i = 0; i < offset.size(); ++i) offset[i] += static_cast<ptrdiff_t>(count) * stride[i];
      iteration_count -= count;
    }
  }

  // Folds the elements of each group into an accumulator, applies the epilogue, which is the last step of the function,
  // such as a division or a square root, and stores the results. int32 accumulators have no epilogue.
  void reduce_groups(group_accumulators& accumulators, const strided_groups& groups) const {
    if (reduce_short_rows(accumulators, groups)) return;
    const reduction_state accumulator_type = fold_.get_accumulator_type(op_);
    if (op_ == reduction_op::sum_of_exps) {
      if (accumulator_type == reduction_state::fp32) reduce_fp32_log_sum_exp(accumulators, groups);
      else reduce_int32_log_sum_exp(accumulators, groups);
    } else {
      fold_.fold_groups(accumulators, groups, op_);
      if (accumulator_type == reduction_state::fp32)
        apply_epilogue(accumulators.values_as<float>(), accumulators, groups.count);
      if (accumulator_type == reduction_state::fp64)
        apply_epilogue(accumulators.values_as<double>(), accumulators, groups.count);
    }
    // For several batch items, the kernels of argmax and argmin store the indices in the accumulators.
    store_results(accumulators, groups, groups.batch_count > 1 ? index_storage::accumulators : index_storage::separate);
  }

  // Reduces groups that are short rows. Returns false, and does nothing, if the kernels for short rows don't support
  // the shape of the groups, the epilogue or the type.
  bool reduce_short_rows(group_accumulators& accumulators, const strided_groups& groups) const {
    if (!fold_.has_short_rows(groups)) return false;
    // The kernels can only multiply by a constant or compute a square root.
    const reduction_epilogue epilogue = function_.epilogue;
    if (epilogue == reduction_epilogue::logarithm) return false;
    if (epilogue == reduction_epilogue::mean && !multiplies_by_reciprocal()) return false;
    short_row_args args;
    if (epilogue == reduction_epilogue::mean) args.scale = 1 / static_cast<float>(fold_.group_size());
    args.takes_square_root = epilogue == reduction_epilogue::square_root;

    const bool writes_output = args_.output.data_type == VELTDataTypeFloat32 && groups.stride[output_operand] == 1;
    if (writes_output) {
      float* const results = static_cast<float*>(args_.output.data) + groups.offset[output_operand];
      return fold_.reduce_short_rows(results, groups, op_, args);
    }
    if (!fold_.reduce_short_rows(accumulators.values_as<float>(), groups, op_, args)) return false;
    // The kernels for short rows have written indices like other results, in fp32.
    store_results(accumulators, groups, index_storage::accumulators);
    return true;
  }

  // --- Epilogue ---

  void apply_epilogue(float* values, const group_accumulators& accumulators, size_t count) const {
    switch (function_.epilogue) {
      case reduction_epilogue::mean: return compute_means(values, accumulators, count);
      case reduction_epilogue::square_root: return apply_function(VELTArithmeticSqrt, values, count);
      case reduction_epilogue::logarithm: return apply_function(VELTArithmeticLog, values, count);
      case reduction_epilogue::none:
      case reduction_epilogue::index: return;
    }
  }

  // Divides the sums by the group size, or by the number of elements with nonzero weights. Graphs and packed tensors
  // with adjacent axes multiply by the reciprocal instead, which rounds differently. In bf16, the mean is the quotient
  // of two bf16 values.
  void compute_means(float* sums, const group_accumulators& accumulators, size_t count) const {
    const auto group_size = static_cast<float>(fold_.group_size());
    if (multiplies_by_reciprocal()) {
      const float reciprocal = 1 / group_size;
      const void* const operands[] = {sums, &reciprocal};
      constexpr size_t broadcasts_reciprocal = 2;      // bit mask: operand 1 is a single element
      get_binary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticMul)
          ->compute_elements[broadcasts_reciprocal](sums, operands, count);
      return;
    }
    for (size_t i = 0; i < count; ++i) {
      if (counts_nonzero_weights_)
        sums[i] = compute_mean_of_nonzero(sums[i], static_cast<float>(accumulators.indices_or_counts[i]));
      else if (args_.input.data_type == VELTDataTypeBFloat16)
        sums[i] = to_float(to_bf16(sums[i])) / to_float(to_bf16(group_size));
      else sums[i] /= group_size;
    }
  }

  // Returns the mean of the elements with nonzero weights. Without such elements, returns 0, or NaN if the sum isn't
  // finite.
  float compute_mean_of_nonzero(float sum, float element_count) const {
    if (element_count == 0) return sum * 0;
    if (args_.sum_order == summation_order::strided) return sum / element_count;
    return sum * (1 / element_count);
  }

  static void apply_function(VELTArithmeticFunctionCode function, float* values, size_t count) {
    // Passes whole blocks of eight values: the kernel could round the values of a partial block differently.
    const size_t padded_count = (count + 7) / 8 * 8;
    const void* const operands[] = {values};
    get_unary_arithmetic_kernel(VELTDataTypeFloat32, function)->compute_elements[0](values, operands, padded_count);
  }

  void apply_epilogue(double* values, const group_accumulators& accumulators, size_t count) const {
    for (size_t i = 0; i < count; ++i) {
      if (function_.epilogue == reduction_epilogue::square_root) values[i] = std::sqrt(values[i]);
      if (function_.epilogue == reduction_epilogue::logarithm) values[i] = std::log(values[i]);
      if (function_.epilogue != reduction_epilogue::mean) continue;
      const size_t element_count =
          counts_nonzero_weights_ ? accumulators.indices_or_counts[i] : fold_.group_size();
      values[i] = element_count == 0 ? 0 : values[i] / static_cast<double>(element_count);
    }
  }

  // --- Logarithms of sums of exponentials ---

  // Eight more floats than groups, which kernels may read.
  using group_exp_shifts = float[max_groups + 8];

  // Computes log(sum(exp(x))) of each group. If a sum of exponentials leaves the range of fp32, all groups are folded
  // again, and the maximum of each group that was out of range is first subtracted from its elements.
  //
  // Most sums stay in range, so the maxima are only computed when they are needed, or if the first element is large. In
  // that case, they may show that all sums would be out of range, and the first attempt is skipped.
  void reduce_fp32_log_sum_exp(group_accumulators& accumulators, const strided_groups& groups) const {
    constexpr float min_sum = 1e-30f, max_sum = 1e38f;
    const auto is_in_range = [](float sum) { return sum >= min_sum && sum <= max_sum; };
    float* const sums = accumulators.values_as<float>();
    group_accumulators maximum_accumulators;
    const float* const maxima = maximum_accumulators.values_as<float>();

    const bool computes_maxima_first = is_first_element_large(groups);
    if (computes_maxima_first) fold_.fold_groups(maximum_accumulators, groups, reduction_op::maximum);
    if (computes_maxima_first && are_sums_out_of_range(maxima, groups.count)) {
      std::fill_n(sums, groups.count, 0.0f);           // as if all sums had been computed and were out of range
    } else {
      fold_.fold_groups(accumulators, groups, reduction_op::sum_of_exps);
      if (std::all_of(sums, sums + groups.count, is_in_range)) return apply_epilogue(sums, accumulators, groups.count);
      if (!computes_maxima_first) fold_.fold_groups(maximum_accumulators, groups, reduction_op::maximum);
    }

    group_exp_shifts exp_shifts;
    for (size_t i = 0; i < groups.count; ++i) {
      const bool needs_shift = !is_in_range(sums[i]) && std::isfinite(maxima[i]);
      exp_shifts[i] = needs_shift ? maxima[i] : 0;
    }
    reduce_shifted_log_sum_exp<float>(accumulators, groups, exp_shifts);
  }

  // Does the same for integers. Always subtracts the maximum of each group: the result is truncated to an integer, so a
  // tiny error of a result slightly above an integer would change it by one.
  void reduce_int32_log_sum_exp(group_accumulators& accumulators, const strided_groups& groups) const {
    group_accumulators maxima;
    fold_.fold_groups(maxima, groups, reduction_op::maximum);
    group_exp_shifts exp_shifts;
    std::transform(maxima.values_as<int32_t>(), maxima.values_as<int32_t>() + groups.count, exp_shifts,
                   [](int32_t maximum) { return static_cast<float>(maximum); });
    reduce_shifted_log_sum_exp<double>(accumulators, groups, exp_shifts);
  }

  // Computes log(sum(exp(x - shift))) + shift of each group, with one shift for each group. T is the type of the
  // accumulators.
  template <class T>
  void reduce_shifted_log_sum_exp(group_accumulators& accumulators, const strided_groups& groups,
                                  group_exp_shifts& exp_shifts) const {
    std::fill_n(exp_shifts + groups.count, 8, 0.0f);
    fold_.fold_groups(accumulators, groups, reduction_op::sum_of_exps, exp_shifts);
    T* const values = accumulators.values_as<T>();
    apply_epilogue(values, accumulators, groups.count);
    for (size_t i = 0; i < groups.count; ++i) values[i] += exp_shifts[i];
  }

  // Guesses from the first element whether exponentials are likely to overflow. If so, the maximum of each group is
  // computed first.
  bool is_first_element_large(const strided_groups& groups) const {
    constexpr float min_large_magnitude = 60;          // exp(60) is 1e26
    if (fold_.group_size() == 0) return false;
    float first_element;
    convert_elements(1, args_.input.data_type, element_ptr(args_.input, groups.offset[input_operand]),
                     VELTDataTypeFloat32, &first_element);
    return std::fabs(first_element) > min_large_magnitude;
  }
  // Whether every sum of exponentials is certainly out of range, judging by the maxima. The logarithms of sums in range
  // are between -69 and 87.5.
  bool are_sums_out_of_range(const float* maxima, size_t count) const {
    // A sum is at least the largest exponential, and at most this value times the group size.
    const float max_small_maximum = -70 - std::log(static_cast<float>(fold_.group_size()));
    constexpr float min_large_maximum = 88;
    return std::all_of(maxima, maxima + count, [=](float maximum) {
      return std::isfinite(maximum) && (maximum > min_large_maximum || maximum < max_small_maximum);
    });
  }

  // --- Results ---

  // Converts the results to the output type and stores them.
  void store_results(group_accumulators& accumulators, const strided_groups& groups, index_storage indices) const {
    std::byte* const out = element_ptr(args_.output, groups.offset[output_operand]);
    const bool is_output_contiguous = groups.stride[output_operand] == 1 || groups.count == 1;
    if (is_output_contiguous) return convert_results(out, accumulators, groups.count, indices);
    std::byte packed[max_groups * sizeof(int64_t)];
    convert_results(packed, accumulators, groups.count, indices);
    const size_t element_size = element_bytes(args_.output.data_type);
    const auto packed_stride = static_cast<ptrdiff_t>(element_size);
    const ptrdiff_t out_stride = groups.stride[output_operand] * packed_stride;
    copy_segments({.bytes = element_size, .count = groups.count}, {packed, packed_stride}, {out, out_stride});
  }

  // Converts `count` results to the output type. `out` is contiguous. `indices` tells where argmax and argmin have
  // stored their results: `separate` means in `indices_or_counts`, as integers.
  void convert_results(void* out, group_accumulators& accumulators, size_t count, index_storage indices) const {
    const VELTDataType type = args_.output.data_type;
    if (function_.epilogue == reduction_epilogue::index && indices == index_storage::separate) {
      convert_elements(count, VELTDataTypeInt64, accumulators.indices_or_counts, type, out);
      return;
    }
    if (op_ == reduction_op::any || op_ == reduction_op::all)
      return store_booleans(accumulators.values_as<int32_t>(), count, type, out);
    switch (fold_.get_accumulator_type(op_)) {
      case reduction_state::fp32: convert_elements(count, VELTDataTypeFloat32, accumulators.values, type, out); break;
      case reduction_state::int32: convert_elements(count, VELTDataTypeInt32, accumulators.values, type, out); break;
      case reduction_state::fp64:                      // sums and products of int32 elements
        std::transform(accumulators.values_as<double>(), accumulators.values_as<double>() + count,
                       static_cast<int32_t*>(out), double_to_int32);
        break;
    }
  }

  // Stores the results of `any` and `all`. Boolean inputs may contain bytes other than 0 and 1: with the order
  // `summation_order::adjacent_axes`, only the lowest bit of a byte counts, and otherwise all eight bits.
  void store_booleans(int32_t* values, size_t count, VELTDataType type, void* out) const {
    const bool uses_lowest_bit = args_.sum_order == summation_order::adjacent_axes;
    for (size_t i = 0; i < count; ++i) values[i] = uses_lowest_bit ? values[i] & 1 : static_cast<int8_t>(values[i]);
    const VELTDataType stored_type = type == VELTDataTypeBoolean ? VELTDataType{VELTDataTypeInt8} : type;
    convert_elements(count, VELTDataTypeInt32, values, stored_type, out);
  }

  const reduction& args_;
  const group_fold fold_;
  const reduction_function& function_;
  reduction_op op_;
  const bool counts_nonzero_weights_;
};

bool supports_index_types(VELTDataType input_type, VELTDataType index_type) {
  if (index_type == VELTDataTypeInt32 || index_type == VELTDataTypeUInt16)
    return is_floating(input_type) || input_type == VELTDataTypeInt32;
  if (index_type == VELTDataTypeInt64 || index_type == VELTDataTypeFloat32)
    return input_type == VELTDataTypeFloat32 || input_type == VELTDataTypeFloat16;
  return false;
}

// Whether `any` and `all` support the types.
bool supports_logical_types(VELTDataType input_type, VELTDataType output_type) {
  const auto is_supported = [](VELTDataType type) {
    return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16 || type == VELTDataTypeBoolean;
  };
  if (!is_supported(input_type) || !is_supported(output_type)) return false;
  return input_type == output_type || input_type == VELTDataTypeBoolean || output_type == VELTDataTypeBoolean;
}

}  // namespace

bool supports_reduction(VELTReductionFunction function, VELTDataType input_type, VELTDataType output_type) {
  const reduction_function* entry = find_reduction_function(function);
  if (!entry) return false;
  if (returns_indices(function)) return supports_index_types(input_type, output_type);
  if (entry->op == reduction_op::any || entry->op == reduction_op::all)
    return supports_logical_types(input_type, output_type);
  if (!is_floating(input_type) && input_type != VELTDataTypeInt32) return false;
  const bool is_fp16_to_fp32 =
      input_type == VELTDataTypeFloat16 && output_type == VELTDataTypeFloat32 && is_order_sensitive(entry->op);
  return input_type == output_type || is_fp16_to_fp32;
}

// Returns the order in which a classic layer adds the elements. Classic layers run without a graph. Their order depends
// on the memory layout, and on whether the reduced axes are adjacent. `is_packed` tells whether both tensors have no
// gaps. The output has size 1 along the reduced axes.
summation_order classic_layer_sum_order(bool is_packed, const view& input, const view& output) {
  if (!is_packed) return summation_order::strided;
  size_t reduced_axis_count = 0, first_reduced = 0, last_reduced = 0;
  for (size_t axis = 0; axis < input.rank; ++axis) {
    const bool is_reduced = output.size[axis] == 1 && input.size[axis] != 1;
    if (!is_reduced) continue;
    if (reduced_axis_count == 0) first_reduced = axis;
    last_reduced = axis;
    ++reduced_axis_count;
  }
  const bool are_adjacent = reduced_axis_count != 0 && last_reduced - first_reduced + 1 == reduced_axis_count;
  return are_adjacent ? summation_order::adjacent_axes : summation_order::separate_axes;
}

void reduce(const reduction& args) { reduce(args, plan_reduction(args)); }

void reduce(const reduction& args, const reduction_plan& plan) { reducer(args, plan).reduce_all_groups(); }

}  // namespace velt
