#include "kernels/reduction/reduction.h"

#include "kernels/arithmetic/arithmetic.h"
#include "kernels/conversion/conversion.h"
#include "kernels/data_movement/segment_copy.h"
#include "kernels/reduction/fold.h"

#include <cmath>
#include <cstring>

namespace velt {
namespace {

int32_t double_to_int32(double x) {
  return x > -2147483649.0 && x < 2147483648.0 ? static_cast<int32_t>(x) : std::numeric_limits<int32_t>::min();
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
    const loop_nest<3>& groups = fold_.plan().group_nest;
    const size_t adjacent_group_count = fold_.plan().adjacent_group_count;
    std::array<ptrdiff_t, 3> group_stride{};
    for (size_t i = 0; i < 3 && groups.rank; ++i) group_stride[i] = groups.stride[i][0];
    for_each_group_range(fold_.plan(), fold_.group_size() * adjacent_group_count, args_.threads, [&](range chunk) {
      group_accumulators accumulators;
      for_each_inner_loop(groups, chunk, [&](std::array<ptrdiff_t, 3> offset, size_t remaining_groups) {
        for (size_t count; remaining_groups != 0; remaining_groups -= count) {
          count = std::min(remaining_groups, max_groups / adjacent_group_count);
          reduce_groups(accumulators,
                        adjacent_group_count == 1
                            ? strided_groups{offset, group_stride, count}
                            : strided_groups{offset, {1, 1, 1}, count * adjacent_group_count, count, group_stride[0]});
          for (size_t i = 0; i < 3; ++i) offset[i] += static_cast<ptrdiff_t>(count) * group_stride[i];
        }
      });
    }, fold_.groups_per_pass(op_));
  }

 private:
  bool sums_adjacent_axes() const {
    return args_.sum_order == summation_order::graph || args_.sum_order == summation_order::adjacent_axes;
  }

  void reduce_groups(group_accumulators& accumulators, const strided_groups& groups) const {
    if (reduce_short_rows(accumulators, groups)) return;
    const reduction_state type = fold_.get_accumulator_type(op_);
    if (op_ == reduction_op::sum_of_exps) {
      type == reduction_state::fp32 ? reduce_log_sum_exp<float>(accumulators, groups)
                                    : reduce_log_sum_exp<double>(accumulators, groups);
    } else {
      fold_.fold_groups(accumulators, groups, op_);
      if (type == reduction_state::fp32) apply_epilogue(accumulators.values_as<float>(), accumulators, groups.count);
      if (type == reduction_state::fp64) apply_epilogue(accumulators.values_as<double>(), accumulators, groups.count);
    }
    store_results(accumulators, groups, groups.batch_count > 1);
  }

  // Reduces groups that are short rows. Returns false, and does nothing, if the kernels for short rows don't support
  // the shape of the groups, the epilogue or the type.
  bool reduce_short_rows(group_accumulators& accumulators, const strided_groups& groups) const {
    if (!fold_.has_short_rows(groups)) return false;
    const reduction_epilogue epilogue = function_.epilogue;
    const bool multiplies_by_reciprocal =
        epilogue == reduction_epilogue::mean && sums_adjacent_axes() && !counts_nonzero_weights_;
    if (!multiplies_by_reciprocal &&
        (epilogue == reduction_epilogue::mean || epilogue == reduction_epilogue::logarithm))
      return false;
    short_row_args args;
    args.scale = multiplies_by_reciprocal ? 1 / static_cast<float>(fold_.group_size()) : 1;
    args.takes_square_root = epilogue == reduction_epilogue::square_root;
    const bool writes_output = args_.output.data_type == VELTDataTypeFloat32 && groups.stride[1] == 1;
    float* const results =
        writes_output ? static_cast<float*>(args_.output.data) + groups.offset[1] : accumulators.values_as<float>();
    if (!fold_.reduce_short_rows(results, groups, op_, args)) return false;
    if (!writes_output) store_results(accumulators, groups, true);
    return true;
  }

  // --- Epilogue ---

  float compute_mean(float sum, float element_count) const {
    if (counts_nonzero_weights_ && element_count == 0) return sum * 0;
    if (sums_adjacent_axes() || (counts_nonzero_weights_ && args_.sum_order == summation_order::separate_axes))
      return sum * (1 / element_count);
    if (counts_nonzero_weights_ || args_.input.data_type != VELTDataTypeBFloat16) return sum / element_count;
    return to_float(to_bf16(sum)) / to_float(to_bf16(element_count));
  }

  void apply_epilogue(float* values, const group_accumulators& accumulators, size_t count) const {
    const auto element_count = static_cast<float>(fold_.group_size()), reciprocal = 1 / element_count;
    const void* const operands[] = {values, &reciprocal};
    if (function_.epilogue == reduction_epilogue::mean && sums_adjacent_axes() && !counts_nonzero_weights_)
      get_binary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticMul)
          ->compute_elements[2](values, operands, count);
    else if (function_.epilogue == reduction_epilogue::mean)
      for (size_t i = 0; i < count; ++i)
        values[i] = compute_mean(
            values[i], counts_nonzero_weights_ ? static_cast<float>(accumulators.indices_or_counts[i]) : element_count);
    // Passes whole blocks of eight values: the kernel could round the values of a partial block differently.
    for (const auto& [epilogue, function] : {std::pair(reduction_epilogue::square_root, VELTArithmeticSqrt),
                                             std::pair(reduction_epilogue::logarithm, VELTArithmeticLog)})
      if (function_.epilogue == epilogue)
        get_unary_arithmetic_kernel(VELTDataTypeFloat32, function)
            ->compute_elements[0](values, operands, (count + 7) / 8 * 8);
  }

  void apply_epilogue(double* values, const group_accumulators& accumulators, size_t count) const {
    for (size_t i = 0; i < count; ++i) {
      if (function_.epilogue == reduction_epilogue::square_root) values[i] = std::sqrt(values[i]);
      if (function_.epilogue == reduction_epilogue::logarithm) values[i] = std::log(values[i]);
      if (function_.epilogue != reduction_epilogue::mean) continue;
      const auto element_count =
          static_cast<double>(counts_nonzero_weights_ ? accumulators.indices_or_counts[i] : fold_.group_size());
      values[i] = element_count == 0 ? 0 : values[i] / element_count;
    }
  }

  // Computes log(sum(exp(x))) of each group. If a sum of exponentials leaves the range of fp32, all groups are folded
  // again, and the maximum of each group that was out of range is first subtracted from its elements. Integers always
  // take this second pass: the result is truncated to an integer, so a tiny error of a result slightly above an integer
  // would change it by one.
  template <class T> void reduce_log_sum_exp(group_accumulators& accumulators, const strided_groups& groups) const {
    constexpr bool is_float = std::is_same_v<T, float>;
    const auto is_in_range = [](T sum) { return is_float && sum >= T(1e-30) && sum <= T(1e38); };
    T* const values = accumulators.values_as<T>();
    group_accumulators maxima;
    const auto get_maximum = [&](size_t i) {
      return is_float ? maxima.values_as<float>()[i] : static_cast<float>(maxima.values_as<int32_t>()[i]);
    };
    const bool computes_maxima_first = !is_float || is_first_element_large(groups);
    if (computes_maxima_first) fold_.fold_groups(maxima, groups, reduction_op::maximum);
    if (computes_maxima_first && (!is_float || are_sums_out_of_range(maxima.values_as<float>(), groups.count))) {
      std::fill_n(values, groups.count, T(0));
    } else {
      fold_.fold_groups(accumulators, groups, reduction_op::sum_of_exps);
      if (std::all_of(values, values + groups.count, is_in_range))
        return apply_epilogue(values, accumulators, groups.count);
      if (!computes_maxima_first) fold_.fold_groups(maxima, groups, reduction_op::maximum);
    }
    float exp_shifts[max_groups + 8];
    for (size_t i = 0; i < groups.count; ++i)
      exp_shifts[i] = is_in_range(values[i]) || !std::isfinite(get_maximum(i)) ? 0 : get_maximum(i);
    std::fill_n(exp_shifts + groups.count, 8, 0.0f);
    fold_.fold_groups(accumulators, groups, reduction_op::sum_of_exps, exp_shifts);
    apply_epilogue(values, accumulators, groups.count);
    for (size_t i = 0; i < groups.count; ++i) values[i] += exp_shifts[i];
  }
  // Guesses from the first element whether exponentials are likely to overflow. If so, the maximum of each group is
  // computed first.
  bool is_first_element_large(const strided_groups& groups) const {
    if (fold_.group_size() == 0) return false;
    float first_element;
    convert_elements(1, args_.input.data_type, element_ptr(args_.input, groups.offset[0]), VELTDataTypeFloat32,
                     &first_element);
    return std::fabs(first_element) > 60;
  }
  // Whether every sum of exponentials is certainly out of range, judging by the maxima. The logarithms of sums in range
  // are between -69 and 87.5.
  bool are_sums_out_of_range(const float* maxima, size_t count) const {
    const float min_maximum = -70 - std::log(static_cast<float>(fold_.group_size()));
    return std::all_of(maxima, maxima + count,
                       [=](float x) { return std::isfinite(x) && (x > 88 || x < min_maximum); });
  }

  // --- Results ---

  // Converts the results to the output type and stores them. The indices of argmax and argmin are read from
  // `indices_or_counts`, or from the accumulators if `are_results_in_accumulators`.
  void store_results(group_accumulators& accumulators, const strided_groups& groups,
                     bool are_results_in_accumulators) const {
    const VELTDataType type = args_.output.data_type;
    const size_t count = groups.count;
    const auto element_size = static_cast<ptrdiff_t>(element_bytes(type));
    std::byte* const out = element_ptr(args_.output, groups.offset[1]);
    const bool is_output_contiguous = groups.stride[1] == 1 || count == 1;
    std::byte packed[max_groups * sizeof(int64_t)];
    void* const results = is_output_contiguous ? out : packed;
    if (function_.epilogue == reduction_epilogue::index) {
      const VELTDataType accumulator_data_type =
          fold_.get_accumulator_type(op_) == reduction_state::fp32 ? VELTDataTypeFloat32 : VELTDataTypeInt32;
      if (are_results_in_accumulators)
        convert_elements(count, accumulator_data_type, accumulators.values, type, results);
      else convert_elements(count, VELTDataTypeInt64, accumulators.indices_or_counts, type, results);
    } else if (fold_.get_accumulator_type(op_) == reduction_state::fp32) {
      convert_elements(count, VELTDataTypeFloat32, accumulators.values, type, results);
    } else if (fold_.get_accumulator_type(op_) == reduction_state::fp64) {
      for (size_t i = 0; i < count; ++i)
        static_cast<int32_t*>(results)[i] = double_to_int32(accumulators.values_as<double>()[i]);
    } else if (op_ == reduction_op::any || op_ == reduction_op::all) {
      store_booleans(accumulators.values_as<int32_t>(), count, type, results);
    } else {
      std::memcpy(results, accumulators.values, count * sizeof(int32_t));
    }
    if (!is_output_contiguous)
      copy_segments(element_bytes(type), count, packed, element_size, out, groups.stride[1] * element_size);
  }

  // Stores the results of `any` and `all`. Boolean inputs may contain bytes other than 0 and 1: with the order
  // `summation_order::adjacent_axes`, only the lowest bit of a byte counts, and otherwise all eight bits.
  void store_booleans(int32_t* values, size_t count, VELTDataType type, void* out) const {
    for (size_t i = 0; i < count; ++i)
      values[i] = args_.sum_order == summation_order::adjacent_axes ? values[i] & 1 : static_cast<int8_t>(values[i]);
    if (type == VELTDataTypeBoolean) type = VELTDataTypeInt8;
    convert_elements(count, VELTDataTypeInt32, values, type, out);
  }

  const reduction& args_;
  const group_fold fold_;
  const reduction_function& function_;
  reduction_op op_;
  const bool counts_nonzero_weights_;
};

}  // namespace

bool supports_reduction(VELTReductionFunction function, VELTDataType input_type, VELTDataType output_type) {
  const reduction_function* entry = find_reduction_function(function);
  if (!entry) return false;
  const bool is_number = is_floating(input_type) || input_type == VELTDataTypeInt32;
  if (returns_indices(function)) {
    const bool supports_all_index_types = input_type == VELTDataTypeFloat32 || input_type == VELTDataTypeFloat16;
    return is_number &&
           (output_type == VELTDataTypeInt32 || output_type == VELTDataTypeUInt16 ||
            (supports_all_index_types && (output_type == VELTDataTypeInt64 || output_type == VELTDataTypeFloat32)));
  }
  if (entry->op == reduction_op::any || entry->op == reduction_op::all) {
    const auto is_supported = [](VELTDataType type) {
      return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16 || type == VELTDataTypeBoolean;
    };
    return is_supported(input_type) && is_supported(output_type) &&
           (input_type == output_type || input_type == VELTDataTypeBoolean || output_type == VELTDataTypeBoolean);
  }
  const bool is_fp16_to_fp32 =
      input_type == VELTDataTypeFloat16 && output_type == VELTDataTypeFloat32 && is_order_sensitive(entry->op);
  return is_number && (input_type == output_type || is_fp16_to_fp32);
}

summation_order classic_layer_sum_order(bool is_packed, const view& input, const view& output) {
  if (!is_packed) return summation_order::strided;
  size_t reduced_axis_count = 0, first_reduced = 0, last_reduced = 0;
  for (size_t k = 0; k < input.rank; ++k) {
    if (output.size[k] != 1 || input.size[k] == 1) continue;
    if (reduced_axis_count++ == 0) first_reduced = k;
    last_reduced = k;
  }
  return reduced_axis_count != 0 && last_reduced - first_reduced + 1 == reduced_axis_count
             ? summation_order::adjacent_axes
             : summation_order::separate_axes;
}

void reduce(const reduction& args) { reduce(args, plan_reduction(args)); }

void reduce(const reduction& args, const reduction_plan& plan) { reducer(args, plan).reduce_all_groups(); }

}  // namespace velt
