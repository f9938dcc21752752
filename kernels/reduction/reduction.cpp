#include "kernels/reduction/reduction.h"

#include "kernels/arithmetic/arithmetic.h"
#include "kernels/conversion/conversion.h"
#include "kernels/data_movement/lines.h"
#include "kernels/reduction/fold.h"

#include <cmath>
#include <cstring>

namespace velt {
namespace {

int32_t truncated(double x) {
  return x > -2147483649.0 && x < 2147483648.0 ? static_cast<int32_t>(x) : std::numeric_limits<int32_t>::min();
}

class reducer {
 public:
  reducer(const reduction& work, const reduction_plan& plan)
      : work_(work), fold_(work, plan), function_(*find_reduction_function(work.function)), step_(function_.step),
        counts_weights_(work.function == VELTReductionMeanNonZero && fold_.weighted()) {
    if (step_ == reduction_step::squares && work.input.data_type == VELTDataTypeBFloat16 && !is_one_block())
      step_ = reduction_step::squares_in_bf16;
  }

  void run() const {
    const loop_nest<3>& groups = fold_.plan().groups;
    const size_t neighbours = fold_.plan().neighbours;
    std::array<ptrdiff_t, 3> step{};
    for (size_t i = 0; i < 3 && groups.rank; ++i) step[i] = groups.stride[i][0];
    for_each_group_range(fold_.plan(), fold_.members() * neighbours, work_.threads, [&](range piece) {
      group_states states;
      for_each_inner_loop(groups, piece, [&](std::array<ptrdiff_t, 3> first, size_t n) {
        for (size_t some; n != 0; n -= some) {
          some = std::min(n, most_groups / neighbours);
          reduce_line(states, neighbours == 1 ? group_line{first, step, some}
                                              : group_line{first, {1, 1, 1}, some * neighbours, some, step[0]});
          for (size_t i = 0; i < 3; ++i) first[i] += static_cast<ptrdiff_t>(some) * step[i];
        }
      });
    }, fold_.together(step_));
  }

 private:
  bool is_one_block() const { return work_.order == reduction_order::graph || work_.order == reduction_order::block; }

  void reduce_line(group_states& states, const group_line& groups) const {
    if (reduce_short_rows(states, groups)) return;
    const reduction_state state = fold_.state(step_);
    if (step_ == reduction_step::exponentials) {
      state == reduction_state::fp32 ? reduce_exponentials<float>(states, groups)
                                     : reduce_exponentials<double>(states, groups);
    } else {
      fold_.fold(states, groups, step_);
      if (state == reduction_state::fp32) finish(states.as<float>(), states, groups.count);
      if (state == reduction_state::fp64) finish(states.as<double>(), states, groups.count);
    }
    store(states, groups, groups.items > 1);
  }

  // Without a way through the states, where results are what kernels can make of them.
  bool reduce_short_rows(group_states& states, const group_line& groups) const {
    if (!fold_.has_short_rows(groups)) return false;
    const reduction_finish finish = function_.finish;
    const bool has_share = finish == reduction_finish::mean && is_one_block() && !counts_weights_;
    if (!has_share && (finish == reduction_finish::mean || finish == reduction_finish::logarithm)) return false;
    short_rows how;
    how.share = has_share ? 1 / static_cast<float>(fold_.members()) : 1;
    how.takes_root = finish == reduction_finish::root;
    const bool in_place = work_.output.data_type == VELTDataTypeFloat32 && groups.step[1] == 1;
    float* const results = in_place ? static_cast<float*>(work_.output.data) + groups.first[1] : states.as<float>();
    if (!fold_.reduce_short_rows(results, groups, step_, how)) return false;
    if (!in_place) store(states, groups, true);
    return true;
  }

  // --- What becomes of sums ---

  float mean(float sum, float n) const {
    if (counts_weights_ && n == 0) return sum * 0;
    if (is_one_block() || (counts_weights_ && work_.order == reduction_order::scattered)) return sum * (1 / n);
    if (counts_weights_ || work_.input.data_type != VELTDataTypeBFloat16) return sum / n;
    return to_float(to_bf16(sum)) / to_float(to_bf16(n));
  }

  void finish(float* values, const group_states& states, size_t count) const {
    const auto n = static_cast<float>(fold_.members()), share = 1 / n;
    const void* const in[] = {values, &share};
    if (function_.finish == reduction_finish::mean && is_one_block() && !counts_weights_)
      get_binary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticMul)->run[2](values, in, count);
    else if (function_.finish == reduction_finish::mean)
      for (size_t i = 0; i < count; ++i)
        values[i] = mean(values[i], counts_weights_ ? static_cast<float>(states.numbers[i]) : n);
    // In whole blocks: a single element might be rounded otherwise.
    for (const auto& [finish, function] : {std::pair(reduction_finish::root, VELTArithmeticSqrt),
                                           std::pair(reduction_finish::logarithm, VELTArithmeticLog)})
      if (function_.finish == finish)
        get_unary_arithmetic_kernel(VELTDataTypeFloat32, function)->run[0](values, in, (count + 7) / 8 * 8);
  }

  void finish(double* values, const group_states& states, size_t count) const {
    for (size_t i = 0; i < count; ++i) {
      if (function_.finish == reduction_finish::root) values[i] = std::sqrt(values[i]);
      if (function_.finish == reduction_finish::logarithm) values[i] = std::log(values[i]);
      if (function_.finish != reduction_finish::mean) continue;
      const auto n = static_cast<double>(counts_weights_ ? states.numbers[i] : fold_.members());
      values[i] = n == 0 ? 0 : values[i] / n;
    }
  }

  // Where sums of exponentials leave the range of fp32, all groups are folded again, these less their largest element.
  // Whole numbers always are: the result is cut to a whole number too, and may lie just above one.
  template <class T> void reduce_exponentials(group_states& states, const group_line& groups) const {
    constexpr bool is_float = std::is_same_v<T, float>;
    const auto is_in_range = [](T sum) { return is_float && sum >= T(1e-30) && sum <= T(1e38); };
    T* const values = states.as<T>();
    group_states most;
    const auto largest = [&](size_t i) {
      return is_float ? most.as<float>()[i] : static_cast<float>(most.as<int32_t>()[i]);
    };
    const bool looks_far = !is_float || begins_far_from_zero(groups);
    if (looks_far) fold_.fold(most, groups, reduction_step::maximum);
    if (looks_far && (!is_float || leave_range(most.as<float>(), groups.count))) {
      std::fill_n(values, groups.count, T(0));
    } else {
      fold_.fold(states, groups, reduction_step::exponentials);
      if (std::all_of(values, values + groups.count, is_in_range)) return finish(values, states, groups.count);
      if (!looks_far) fold_.fold(most, groups, reduction_step::maximum);
    }
    float shifts[most_groups + 8];
    for (size_t i = 0; i < groups.count; ++i)
      shifts[i] = is_in_range(values[i]) || !std::isfinite(largest(i)) ? 0 : largest(i);
    std::fill_n(shifts + groups.count, 8, 0.0f);
    fold_.fold(states, groups, reduction_step::exponentials, shifts);
    finish(values, states, groups.count);
    for (size_t i = 0; i < groups.count; ++i) values[i] += shifts[i];
  }
  // Whether it is worth looking for the largest elements first.
  bool begins_far_from_zero(const group_line& groups) const {
    if (fold_.members() == 0) return false;
    float first;
    convert_elements(1, work_.input.data_type, element_ptr(work_.input, groups.first[0]), VELTDataTypeFloat32, &first);
    return std::fabs(first) > 60;
  }
  // Whether sums of exponentials are too small or too large for certain, whose logarithms lie between -69 and 87.5.
  bool leave_range(const float* largest, size_t count) const {
    const float least = -70 - std::log(static_cast<float>(fold_.members()));
    return std::all_of(largest, largest + count, [=](float x) { return std::isfinite(x) && (x > 88 || x < least); });
  }

  // --- Results ---

  // Places are `numbers`, unless they are the states themselves.
  void store(group_states& states, const group_line& groups, bool are_states) const {
    const VELTDataType type = work_.output.data_type;
    const size_t count = groups.count;
    const auto size = static_cast<ptrdiff_t>(element_bytes(type));
    std::byte* const out = element_ptr(work_.output, groups.first[1]);
    const bool neighbours = groups.step[1] == 1 || count == 1;
    std::byte apart[most_groups * sizeof(int64_t)];
    void* const to = neighbours ? out : apart;
    if (function_.finish == reduction_finish::position) {
      const VELTDataType own = fold_.state(step_) == reduction_state::fp32 ? VELTDataTypeFloat32 : VELTDataTypeInt32;
      if (are_states) convert_elements(count, own, states.values, type, to);
      else convert_elements(count, VELTDataTypeInt64, states.numbers, type, to);
    } else if (fold_.state(step_) == reduction_state::fp32) {
      convert_elements(count, VELTDataTypeFloat32, states.values, type, to);
    } else if (fold_.state(step_) == reduction_state::fp64) {
      for (size_t i = 0; i < count; ++i) static_cast<int32_t*>(to)[i] = truncated(states.as<double>()[i]);
    } else if (step_ == reduction_step::any || step_ == reduction_step::all) {
      store_truths(states.as<int32_t>(), count, type, to);
    } else {
      std::memcpy(to, states.values, count * sizeof(int32_t));
    }
    if (!neighbours) move_line(element_bytes(type), count, apart, size, out, groups.step[1] * size);
  }

  // Bytes of other truth values than 0 and 1 show in the result, but for one block of dimensions.
  void store_truths(int32_t* values, size_t count, VELTDataType type, void* to) const {
    for (size_t i = 0; i < count; ++i)
      values[i] = work_.order == reduction_order::block ? values[i] & 1 : static_cast<int8_t>(values[i]);
    if (type == VELTDataTypeBoolean) type = VELTDataTypeInt8;
    convert_elements(count, VELTDataTypeInt32, values, type, to);
  }

  const reduction& work_;
  const group_fold fold_;
  const reduction_function& function_;
  reduction_step step_;
  const bool counts_weights_;
};

}  // namespace

bool has_reduction(VELTReductionFunction function, VELTDataType from, VELTDataType to) {
  const reduction_function* row = find_reduction_function(function);
  if (!row) return false;
  const bool number = is_floating(from) || from == VELTDataTypeInt32;
  if (finds_position(function)) {
    const bool any_place = from == VELTDataTypeFloat32 || from == VELTDataTypeFloat16;
    return number && (to == VELTDataTypeInt32 || to == VELTDataTypeUInt16 ||
                      (any_place && (to == VELTDataTypeInt64 || to == VELTDataTypeFloat32)));
  }
  if (row->step == reduction_step::any || row->step == reduction_step::all) {
    const auto fits = [](VELTDataType type) {
      return type == VELTDataTypeFloat32 || type == VELTDataTypeFloat16 || type == VELTDataTypeBoolean;
    };
    return fits(from) && fits(to) && (from == to || from == VELTDataTypeBoolean || to == VELTDataTypeBoolean);
  }
  const bool widens = from == VELTDataTypeFloat16 && to == VELTDataTypeFloat32 && shows_order(row->step);
  return number && (from == to || widens);
}

reduction_order order_of_layers(bool packed, const view& input, const view& output) {
  if (!packed) return reduction_order::strided;
  size_t reduced = 0, first = 0, last = 0;
  for (size_t k = 0; k < input.rank; ++k) {
    if (output.size[k] != 1 || input.size[k] == 1) continue;
    if (reduced++ == 0) first = k;
    last = k;
  }
  return reduced != 0 && last - first + 1 == reduced ? reduction_order::block : reduction_order::scattered;
}

void reduce(const reduction& work) { reduce(work, plan_reduction(work)); }

void reduce(const reduction& work, const reduction_plan& plan) { reducer(work, plan).run(); }

}  // namespace velt
