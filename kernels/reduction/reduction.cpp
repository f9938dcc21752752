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
      : args_(args), fold_(args, plan), function_(*find_reduction_function(args.function)), step_(function_.step),
        counts_nonzero_weights_(args.function == VELTReductionMeanNonZero && fold_.is_weighted()) {
    if (step_ == reduction_step::squares && args.input.data_type == VELTDataTypeBFloat16 && !has_adjacent_axes())
      step_ = reduction_step::squares_in_bf16;
  }

  void execute() const {
    const loop_nest<3>& groups = fold_.plan().groups;
    const size_t adjacent_groups = fold_.plan().adjacent_groups;
    std::array<ptrdiff_t, 3> stride{};
    for (size_t i = 0; i < 3 && groups.rank; ++i) stride[i] = groups.stride[i][0];
    for_each_group_range(fold_.plan(), fold_.member_count() * adjacent_groups, args_.threads, [&](range chunk) {
      group_accumulators accumulators;
      for_each_inner_loop(groups, chunk, [&](std::array<ptrdiff_t, 3> offset, size_t n) {
        for (size_t count; n != 0; n -= count) {
          count = std::min(n, max_groups / adjacent_groups);
          reduce_groups(accumulators, adjacent_groups == 1
                                    ? strided_groups{offset, stride, count}
                                    : strided_groups{offset, {1, 1, 1}, count * adjacent_groups, count, stride[0]});
          for (size_t i = 0; i < 3; ++i) offset[i] += static_cast<ptrdiff_t>(count) * stride[i];
        }
      });
    }, fold_.groups_per_pass(step_));
  }

 private:
  bool has_adjacent_axes() const {
    return args_.order == reduction_order::graph || args_.order == reduction_order::adjacent_axes;
  }

  void reduce_groups(group_accumulators& accumulators, const strided_groups& groups) const {
    if (reduce_short_rows(accumulators, groups)) return;
    const reduction_state type = fold_.get_accumulator_type(step_);
    if (step_ == reduction_step::exponentials) {
      type == reduction_state::fp32 ? reduce_log_sum_exp<float>(accumulators, groups)
                                    : reduce_log_sum_exp<double>(accumulators, groups);
    } else {
      fold_.fold_groups(accumulators, groups, step_);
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
        epilogue == reduction_epilogue::mean && has_adjacent_axes() && !counts_nonzero_weights_;
    if (!multiplies_by_reciprocal &&
        (epilogue == reduction_epilogue::mean || epilogue == reduction_epilogue::logarithm))
      return false;
    short_row_args args;
    args.scale = multiplies_by_reciprocal ? 1 / static_cast<float>(fold_.member_count()) : 1;
    args.takes_square_root = epilogue == reduction_epilogue::square_root;
    const bool writes_output = args_.output.data_type == VELTDataTypeFloat32 && groups.stride[1] == 1;
    float* const results =
        writes_output ? static_cast<float*>(args_.output.data) + groups.offset[1] : accumulators.values_as<float>();
    if (!fold_.reduce_short_rows(results, groups, step_, args)) return false;
    if (!writes_output) store_results(accumulators, groups, true);
    return true;
  }

  // --- Epilogue ---

  float compute_mean(float sum, float n) const {
    if (counts_nonzero_weights_ && n == 0) return sum * 0;
    if (has_adjacent_axes() || (counts_nonzero_weights_ && args_.order == reduction_order::separate_axes))
      return sum * (1 / n);
    if (counts_nonzero_weights_ || args_.input.data_type != VELTDataTypeBFloat16) return sum / n;
    return to_float(to_bf16(sum)) / to_float(to_bf16(n));
  }

  void apply_epilogue(float* values, const group_accumulators& accumulators, size_t count) const {
    const auto n = static_cast<float>(fold_.member_count()), reciprocal = 1 / n;
    const void* const in[] = {values, &reciprocal};
    if (function_.epilogue == reduction_epilogue::mean && has_adjacent_axes() && !counts_nonzero_weights_)
      get_binary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticMul)->run_broadcasting[2](values, in, count);
    else if (function_.epilogue == reduction_epilogue::mean)
      for (size_t i = 0; i < count; ++i)
        values[i] = compute_mean(values[i],
                                 counts_nonzero_weights_ ? static_cast<float>(accumulators.indices_or_counts[i]) : n);
    // Computes whole blocks of eight values: the kernel could round the values of a partial block differently.
    for (const auto& [epilogue, function] : {std::pair(reduction_epilogue::square_root, VELTArithmeticSqrt),
                                             std::pair(reduction_epilogue::logarithm, VELTArithmeticLog)})
      if (function_.epilogue == epilogue)
        get_unary_arithmetic_kernel(VELTDataTypeFloat32, function)
            ->run_broadcasting[0](values, in, (count + 7) / 8 * 8);
  }

  void apply_epilogue(double* values, const group_accumulators& accumulators, size_t count) const {
    for (size_t i = 0; i < count; ++i) {
      if (function_.epilogue == reduction_epilogue::square_root) values[i] = std::sqrt(values[i]);
      if (function_.epilogue == reduction_epilogue::logarithm) values[i] = std::log(values[i]);
      if (function_.epilogue != reduction_epilogue::mean) continue;
      const auto n =
          static_cast<double>(counts_nonzero_weights_ ? accumulators.indices_or_counts[i] : fold_.member_count());
      values[i] = n == 0 ? 0 : values[i] / n;
    }
  }

  // Computes log(sum(exp(x))) of each group. If a sum of exponentials leaves the range of fp32, the groups are folded
  // again, after subtracting the maximum of the group from its elements. Integers always take this second pass: the
  // result is truncated to an integer, so a tiny error of a result slightly above an integer would change it by one.
  template <class T> void reduce_log_sum_exp(group_accumulators& accumulators, const strided_groups& groups) const {
    constexpr bool is_float = std::is_same_v<T, float>;
    const auto is_in_range = [](T sum) { return is_float && sum >= T(1e-30) && sum <= T(1e38); };
    T* const values = accumulators.values_as<T>();
    group_accumulators maxima;
    const auto maximum = [&](size_t i) {
      return is_float ? maxima.values_as<float>()[i] : static_cast<float>(maxima.values_as<int32_t>()[i]);
    };
    const bool finds_maxima_first = !is_float || is_first_element_large(groups);
    if (finds_maxima_first) fold_.fold_groups(maxima, groups, reduction_step::maximum);
    if (finds_maxima_first && (!is_float || are_sums_out_of_range(maxima.values_as<float>(), groups.count))) {
      std::fill_n(values, groups.count, T(0));
    } else {
      fold_.fold_groups(accumulators, groups, reduction_step::exponentials);
      if (std::all_of(values, values + groups.count, is_in_range))
        return apply_epilogue(values, accumulators, groups.count);
      if (!finds_maxima_first) fold_.fold_groups(maxima, groups, reduction_step::maximum);
    }
    float shifts[max_groups + 8];
    for (size_t i = 0; i < groups.count; ++i)
      shifts[i] = is_in_range(values[i]) || !std::isfinite(maximum(i)) ? 0 : maximum(i);
    std::fill_n(shifts + groups.count, 8, 0.0f);
    fold_.fold_groups(accumulators, groups, reduction_step::exponentials, shifts);
    apply_epilogue(values, accumulators, groups.count);
    for (size_t i = 0; i < groups.count; ++i) values[i] += shifts[i];
  }
  // Guesses from the first element whether the exponentials are likely to overflow, so that the maxima are needed.
  bool is_first_element_large(const strided_groups& groups) const {
    if (fold_.member_count() == 0) return false;
    float first;
    convert_elements(1, args_.input.data_type, element_ptr(args_.input, groups.offset[0]), VELTDataTypeFloat32, &first);
    return std::fabs(first) > 60;
  }
  // Whether every sum of exponentials is certainly out of range, judging by the maxima. The logarithms of sums in range
  // are between -69 and 87.5.
  bool are_sums_out_of_range(const float* maxima, size_t count) const {
    const float min_exponent = -70 - std::log(static_cast<float>(fold_.member_count()));
    return std::all_of(maxima, maxima + count,
                       [=](float x) { return std::isfinite(x) && (x > 88 || x < min_exponent); });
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
    const bool is_contiguous = groups.stride[1] == 1 || count == 1;
    std::byte packed[max_groups * sizeof(int64_t)];
    void* const results = is_contiguous ? out : packed;
    if (function_.epilogue == reduction_epilogue::index) {
      const VELTDataType accumulator_data_type =
          fold_.get_accumulator_type(step_) == reduction_state::fp32 ? VELTDataTypeFloat32 : VELTDataTypeInt32;
      if (are_results_in_accumulators)
        convert_elements(count, accumulator_data_type, accumulators.values, type, results);
      else convert_elements(count, VELTDataTypeInt64, accumulators.indices_or_counts, type, results);
    } else if (fold_.get_accumulator_type(step_) == reduction_state::fp32) {
      convert_elements(count, VELTDataTypeFloat32, accumulators.values, type, results);
    } else if (fold_.get_accumulator_type(step_) == reduction_state::fp64) {
      for (size_t i = 0; i < count; ++i)
        static_cast<int32_t*>(results)[i] = double_to_int32(accumulators.values_as<double>()[i]);
    } else if (step_ == reduction_step::any || step_ == reduction_step::all) {
      store_booleans(accumulators.values_as<int32_t>(), count, type, results);
    } else {
      std::memcpy(results, accumulators.values, count * sizeof(int32_t));
    }
    if (!is_contiguous)
      copy_segments(element_bytes(type), count, packed, element_size, out, groups.stride[1] * element_size);
  }

  // If the reduced axes are adjacent, only the lowest bit of input bytes counts. Otherwise, other bits affect the
  // result, too.
  void store_booleans(int32_t* values, size_t count, VELTDataType type, void* out) const {
    for (size_t i = 0; i < count; ++i)
      values[i] = args_.order == reduction_order::adjacent_axes ? values[i] & 1 : static_cast<int8_t>(values[i]);
    if (type == VELTDataTypeBoolean) type = VELTDataTypeInt8;
    convert_elements(count, VELTDataTypeInt32, values, type, out);
  }

  const reduction& args_;
  const group_fold fold_;
  const reduction_function& function_;
  reduction_step step_;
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
  if (entry->step == reduction_step::any || entry->step == reduction_step::all) {
    const auto is_supported = [](VELTDataType type) {
      return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16 || type == VELTDataTypeBoolean;
    };
    return is_supported(input_type) && is_supported(output_type) &&
           (input_type == output_type || input_type == VELTDataTypeBoolean || output_type == VELTDataTypeBoolean);
  }
  const bool is_fp16_to_fp32 =
      input_type == VELTDataTypeFloat16 && output_type == VELTDataTypeFloat32 && depends_on_order(entry->step);
  return is_number && (input_type == output_type || is_fp16_to_fp32);
}

reduction_order classic_layer_order(bool is_packed, const view& input, const view& output) {
  if (!is_packed) return reduction_order::strided;
  size_t reduced_count = 0, first = 0, last = 0;
  for (size_t k = 0; k < input.rank; ++k) {
    if (output.size[k] != 1 || input.size[k] == 1) continue;
    if (reduced_count++ == 0) first = k;
    last = k;
  }
  return reduced_count != 0 && last - first + 1 == reduced_count ? reduction_order::adjacent_axes
                                                                 : reduction_order::separate_axes;
}

void reduce(const reduction& args) { reduce(args, plan_reduction(args)); }

void reduce(const reduction& args, const reduction_plan& plan) { reducer(args, plan).execute(); }

}  // namespace velt
