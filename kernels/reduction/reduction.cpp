#include "kernels/reduction/reduction.h"

#include "foundation/work_split.h"
#include "kernels/arithmetic/arithmetic.h"
#include "kernels/conversion/conversion.h"
#include "kernels/data_movement/lines.h"

#include <cstring>

namespace velt {
namespace {

constexpr size_t most_groups = 1024;       // whose states are kept at a time
constexpr size_t tile_lines = 64;

using element_types = type_list<float, half, bf16, int32_t, boolean>;
static_assert(element_types::size == reduced_elements);

// The states of some groups, as long as they are formed.
struct group_states {
  alignas(64) std::byte values[(most_groups + 8) * sizeof(double)];
  uint64_t numbers[most_groups + 8];       // the positions of argmax and argmin; how many weights are not 0

  template <class T> T* as() { return reinterpret_cast<T*>(values); }
};

// Groups at equal distances.
struct group_line {
  std::array<ptrdiff_t, 3> first, step;
  size_t count;
};

double lowest(VELTDataType type) {
  switch (type) {
    case VELTDataTypeFloat16: return -65504;
    case VELTDataTypeBFloat16: return to_float(bf16{0xff7f});
    case VELTDataTypeInt32: return std::numeric_limits<int32_t>::min();
    default: return std::numeric_limits<float>::lowest();
  }
}

int32_t truncated(double x) {
  return x > -2147483649.0 && x < 2147483648.0 ? static_cast<int32_t>(x) : std::numeric_limits<int32_t>::min();
}

class reducer {
 public:
  explicit reducer(const reduction& work)
      : work_(work), function_(*find_reduction_function(work.function)), step_(function_.step),
        type_(work.input.data_type), element_(element_types::index(type_)),
        weighted_(work.weights.data && type_ != VELTDataTypeBoolean), kernels_(for_this_processor(reductions)),
        plan_(make_plan()), members_(plan_.members.rows()) {
    const bool exact_squares = work.order == reduction_order::graph || work.order == reduction_order::block;
    if (step_ == reduction_step::squares && type_ == VELTDataTypeBFloat16 && !exact_squares)
      step_ = reduction_step::squares_in_bf16;
    has_rows_ = !weighted_ && plan_.members.rank != 0 && plan_.members.stride[0][0] == 1;
    // Rows come first in any case; then the other dimensions turn the other way round.
    if (work.order == reduction_order::graph) reverse_members(has_rows_ ? 1 : 0);
  }

  void run() {
    const loop_nest<3>& groups = plan_.groups;
    const size_t all = groups.rows();
    if (all == 0) return;
    const bool neighbours = groups.rank != 0 && groups.stride[0][0] == 1;
    const work_split split = neighbours ? split_groups(1, all, members_, work_.threads == 1)
                                        : split_groups(all, 1, members_, work_.threads == 1);
    for_each_piece(split, neighbours ? all : 1, work_.threads, [&](range rows, size_t column, size_t count) {
      group_states states;
      for_each_line(groups, neighbours ? range{column, column + count} : rows, [&](const auto& offset, size_t n) {
        group_line line{offset, {}, 0};
        for (size_t i = 0; i < 3; ++i) line.step[i] = groups.rank ? groups.stride[i][0] : 0;
        for (; n != 0; n -= line.count) {
          line.count = std::min(n, most_groups);
          reduce_line(states, line);
          for (size_t i = 0; i < 3; ++i) line.first[i] += static_cast<ptrdiff_t>(line.count) * line.step[i];
        }
      });
    });
  }

 private:
  axis_plan<3> make_plan() const {
    view output = work_.output;
    for (size_t k = 0; k < output.rank; ++k)
      if (work_.covered >> k & 1) output.stride[k] = 0;
    // Without weights, the input's own strides stand in the way of nothing.
    return plan_axes<3>({work_.input, output, weighted_ ? work_.weights : work_.input}, work_.covered, work_.innermost);
  }
  void reverse_members(size_t first) {
    loop_nest<3>& nest = plan_.members;
    for (size_t last = nest.rank; first + 1 < last; ++first) {
      std::swap(nest.size[first], nest.size[--last]);
      for (auto& s : nest.stride) std::swap(s[first], s[last]);
    }
  }

  const std::byte* input(ptrdiff_t at) const {
    return static_cast<const std::byte*>(work_.input.data) + at * static_cast<ptrdiff_t>(element_bytes(type_));
  }

  // --- Folding -------------------------------------------------------------------------------------------------

  reduction_state state(reduction_step step) const { return state_of(step, static_cast<reduced_element>(element_)); }

  void start(group_states& states, reduction_step step, size_t count) const {
    double value = step == reduction_step::product || step == reduction_step::all ? 1 : 0;
    if (step == reduction_step::maximum || step == reduction_step::argmax) value = lowest(type_);
    if (step == reduction_step::minimum || step == reduction_step::argmin)
      value = type_ == VELTDataTypeInt32 ? std::numeric_limits<int32_t>::max() : -lowest(type_);
    // Places of 16 bits are looked for from infinity on.
    if (step == reduction_step::argmin && is_floating(type_) && work_.output.data_type == VELTDataTypeUInt16)
      value = std::numeric_limits<double>::infinity();
    switch (state(step)) {
      case reduction_state::fp32: std::fill_n(states.as<float>(), count + 8, static_cast<float>(value)); break;
      case reduction_state::fp64: std::fill_n(states.as<double>(), count + 8, value); break;
      case reduction_state::int32: std::fill_n(states.as<int32_t>(), count + 8, static_cast<int32_t>(value)); break;
    }
    if (step == reduction_step::argmax || step == reduction_step::argmin) std::fill_n(states.numbers, count, 0);
  }

  // Whether rows may be taken in parts: where no order shows, or as the order says.
  bool folds_rows(reduction_step step) const {
    if (!has_rows_) return false;
    const size_t length = plan_.members.size[0];
    if (step >= reduction_step::maximum || state(step) == reduction_state::fp64) return length >= 32;
    if (work_.order == reduction_order::graph) return step == reduction_step::sum && length >= 2;
    return work_.order == reduction_order::block && plan_.members.rank == 1 && length >= 9 &&
           work_.output.data_type == type_ && work_.function != VELTReductionMeanNonZero &&
           !(type_ == VELTDataTypeBFloat16 &&
             (step == reduction_step::logarithms || step == reduction_step::product));
  }

  void fold(group_states& states, const group_line& groups, reduction_step step, float parameter) const {
    start(states, step, groups.count);
    const auto number = static_cast<size_t>(step);
    const fold_details details{parameter, states.numbers, 0};
    const bool columns = !weighted_ && groups.step[0] == 1 && groups.count > 1;
    if (!columns && !folds_rows(step)) return fold_tiles(states, groups, step, details);
    for_each_line(plan_.members, all_rows(plan_.members), [&](const auto& member, size_t length) {
      const std::byte* from = input(groups.first[0] + member[0]);
      if (columns)
        kernels_.columns[number][element_](states.values, from, groups.count, length, plan_.members.stride[0][0],
                                           details);
      else if (step == reduction_step::sum && work_.order == reduction_order::graph && is_floating(type_))
        kernels_.add_rows[element_](states.as<float>(), from, length, groups.count, groups.step[0]);
      else
        kernels_.rows[number][element_](states.values, from, length, groups.count, groups.step[0], details);
    });
  }

  // Eight groups at a time, whose members come as lines of eight: any strides, and weights.
  void fold_tiles(group_states& states, const group_line& groups, reduction_step step, fold_details details) const {
    if (work_.function == VELTReductionMeanNonZero && weighted_) std::fill_n(states.numbers, groups.count + 8, 0);
    const auto size = state(step) == reduction_state::fp64 ? sizeof(double) : sizeof(float);
    const auto number = static_cast<size_t>(step);
    uint64_t* const positions = details.positions;
    for_each_line(plan_.members, all_rows(plan_.members), [&](std::array<ptrdiff_t, 3> member, size_t length) {
      for (size_t n; length != 0; length -= n) {
        n = std::min(length, tile_lines);
        for (size_t group = 0; group < groups.count; group += 8) {
          const size_t width = std::min<size_t>(8, groups.count - group);
          tile elements;
          gather(elements, work_.input.data, 0, groups, group, width, member[0], n);
          if (weighted_) weigh(elements, states, groups, group, width, member[2], n);
          details.positions = positions + group;
          const size_t lines_of = type_ == VELTDataTypeInt32 ? 3 : 0;
          kernels_.columns[number][type_ == VELTDataTypeBoolean ? 3 : lines_of](states.values + group * size, elements,
                                                                              width, n, 8, details);
        }
        details.first += n;
        for (size_t i = 0; i < 3; ++i) member[i] += static_cast<ptrdiff_t>(n) * member_step(i);
      }
    });
  }

  ptrdiff_t member_step(size_t operand) const { return plan_.members.rank ? plan_.members.stride[operand][0] : 0; }

  using tile = float[tile_lines * 8];      // or int32

  // Members of an operand as lines of eight groups. Those that are missing repeat the first.
  void gather(tile& lines, const void* data, size_t operand, const group_line& groups, size_t group, size_t width,
              ptrdiff_t member, size_t count) const {
    const size_t size = element_bytes(type_);
    const auto bytes = static_cast<ptrdiff_t>(size);
    std::byte packed[8][tile_lines * sizeof(float)];
    const void* rows[8];
    for (size_t k = 0; k < 8; ++k) {
      const ptrdiff_t at = groups.first[operand] + static_cast<ptrdiff_t>(group + k) * groups.step[operand] + member;
      const std::byte* from = static_cast<const std::byte*>(data) + at * bytes;
      if (k >= width) {
        rows[k] = rows[0];
      } else if (member_step(operand) == 1 || count == 1) {
        rows[k] = from;
      } else {
        move_line(size, count, from, member_step(operand) * bytes, packed[k], bytes);
        rows[k] = packed[k];
      }
    }
    kernels_.turn[element_](lines, rows, count);
  }

  // --- Weights -------------------------------------------------------------------------------------------------

  template <class T> static T times(T a, T b) {
    if constexpr (std::is_same_v<T, int32_t>)
      return static_cast<int32_t>(static_cast<uint32_t>(a) * static_cast<uint32_t>(b));
    else return a * b;
  }

  // Products of bf16 are rounded, and those of fp16 where they are compared.
  void weigh(tile& lines, group_states& states, const group_line& groups, size_t group, size_t width, ptrdiff_t member,
             size_t count) const {
    tile weights;
    gather(weights, work_.weights.data, 2, groups, group, width, member, count);
    const auto all = [&]<class T>(T* x, const T* w) {
      const bool skip = work_.order == reduction_order::strided;
      for (size_t i = 0; i < count * 8; ++i) x[i] = times(x[i], w[i]);
      if (work_.function != VELTReductionMeanNonZero) return;
      for (size_t i = 0; i < count * 8; ++i) {
        states.numbers[group + i % 8] += w[i] != 0 ? 1 : 0;
        if (skip && w[i] == 0) x[i] = 0;
      }
    };
    if (type_ == VELTDataTypeInt32)
      return all(reinterpret_cast<int32_t*>(lines), reinterpret_cast<const int32_t*>(weights));
    all(lines, weights);
    const auto round = [&]<class T>(std::type_identity<T>) {
      for (float& x : lines) x = to_float(from_float<T>(x));
    };
    if (type_ == VELTDataTypeBFloat16) round(std::type_identity<bf16>{});
    if (type_ == VELTDataTypeFloat16 && step_ >= reduction_step::maximum) round(std::type_identity<half>{});
  }

  // --- Finishing -----------------------------------------------------------------------------------------------

  void reduce_line(group_states& states, const group_line& groups) const {
    fold(states, groups, step_, step_ == reduction_step::logarithms ? work_.epsilon : 0);
    if (step_ == reduction_step::exponentials) {
      if (state(step_) == reduction_state::fp32) repair_exponentials<float>(states, groups);
      else repair_exponentials<double>(states, groups);
    } else if (state(step_) == reduction_state::fp32) {
      finish(states.as<float>(), states, groups.count);
    } else if (state(step_) == reduction_state::fp64) {
      finish(states.as<double>(), states, groups.count);
    }
    store(states, groups);
  }

  void finish(float* values, const group_states& states, size_t count) const {
    const bool times_inverse = work_.order == reduction_order::graph || work_.order == reduction_order::block;
    const auto n = static_cast<float>(members_);
    switch (function_.finish) {
      case reduction_finish::mean:
        if (work_.function == VELTReductionMeanNonZero && weighted_) {
          for (size_t i = 0; i < count; ++i) {
            const auto c = static_cast<float>(states.numbers[i]);
            if (work_.order != reduction_order::strided) values[i] *= c != 0 ? 1 / c : 0;
            else if (c != 0) values[i] /= c;
          }
        } else if (times_inverse) {
          const float inverse = 1 / n;
          for (size_t i = 0; i < count; ++i) values[i] *= inverse;
        } else if (type_ == VELTDataTypeBFloat16) {
          for (size_t i = 0; i < count; ++i) values[i] = to_float(to_bf16(values[i])) / to_float(to_bf16(n));
        } else {
          for (size_t i = 0; i < count; ++i) values[i] /= n;
        }
        return;
      case reduction_finish::root:
        for (size_t i = 0; i < count; ++i) values[i] = std::sqrt(values[i]);
        return;
      case reduction_finish::logarithm: {
        const void* in[] = {values};
        // In whole blocks: a single element might be rounded otherwise.
        return get_unary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticLog)
            ->run[0](values, in, (count + 7) / 8 * 8);
      }
      default: return;
    }
  }

  void finish(double* values, const group_states& states, size_t count) const {
    for (size_t i = 0; i < count; ++i) {
      if (function_.finish == reduction_finish::root) values[i] = std::sqrt(values[i]);
      if (function_.finish == reduction_finish::logarithm) values[i] = std::log(values[i]);
      if (function_.finish != reduction_finish::mean) continue;
      const bool counted = work_.function == VELTReductionMeanNonZero && weighted_;
      const double n = counted ? states.numbers[i] : static_cast<double>(members_);
      values[i] = n == 0 ? 0 : values[i] / n;
    }
  }

  // Sums of exponentials that left the range of fp32 are formed again, less the group's largest element. Those of whole
  // numbers always are: the result is cut to a whole number too, and may lie just above one.
  template <class T> void repair_exponentials(group_states& states, const group_line& groups) const {
    bool in_range[most_groups];
    T* const values = states.as<T>();
    for (size_t i = 0; i < groups.count; ++i)
      in_range[i] = std::is_same_v<T, float> && values[i] >= T(1e-30) && values[i] <= T(1e38);
    finish(values, states, groups.count);
    for (size_t i = 0; i < groups.count; ++i) {
      if (in_range[i]) continue;
      group_line one = groups;
      for (size_t k = 0; k < 3; ++k) one.first[k] += static_cast<ptrdiff_t>(i) * one.step[k];
      one.count = 1;
      group_states again;
      fold(again, one, reduction_step::maximum, 0);
      const float largest =
          type_ == VELTDataTypeInt32 ? static_cast<float>(*again.as<int32_t>()) : *again.as<float>();
      if (!std::isfinite(largest)) continue;
      fold(again, one, reduction_step::exponentials, largest);
      finish(again.as<T>(), again, 1);
      values[i] = *again.as<T>() + largest;
    }
  }

  void store(group_states& states, const group_line& groups) const {
    const VELTDataType type = work_.output.data_type;
    const size_t count = groups.count, size = element_bytes(type);
    std::byte* const out =
        static_cast<std::byte*>(work_.output.data) + groups.first[1] * static_cast<ptrdiff_t>(size);
    const bool neighbours = groups.step[1] == 1 || count == 1;
    std::byte apart[most_groups * sizeof(int64_t)];
    void* const to = neighbours ? out : apart;
    if (function_.finish == reduction_finish::position) {
      convert_elements(count, VELTDataTypeInt64, states.numbers, type, to);
    } else if (state(step_) == reduction_state::fp32) {
      convert_elements(count, VELTDataTypeFloat32, states.values, type, to);
    } else if (state(step_) == reduction_state::fp64) {
      for (size_t i = 0; i < count; ++i) static_cast<int32_t*>(to)[i] = truncated(states.as<double>()[i]);
    } else if (step_ == reduction_step::any || step_ == reduction_step::all) {
      store_truths(states.as<int32_t>(), count, type, to);
    } else {
      std::memcpy(to, states.values, count * sizeof(int32_t));
    }
    if (!neighbours)
      move_line(size, count, apart, static_cast<ptrdiff_t>(size), out, groups.step[1] * static_cast<ptrdiff_t>(size));
  }

  // Bytes of other truth values than 0 and 1 show in the result, but for one block of dimensions.
  void store_truths(int32_t* values, size_t count, VELTDataType type, void* to) const {
    for (size_t i = 0; i < count; ++i)
      values[i] = work_.order == reduction_order::block ? values[i] & 1 : static_cast<int8_t>(values[i]);
    if (type == VELTDataTypeBoolean) type = VELTDataTypeInt8;
    convert_elements(count, VELTDataTypeInt32, values, type, to);
  }

  const reduction& work_;
  const reduction_function& function_;
  reduction_step step_;
  VELTDataType type_;
  size_t element_;                         // the type's place in the tables
  bool weighted_, has_rows_;
  const fold_table& kernels_;
  axis_plan<3> plan_;
  size_t members_;                         // of each group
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
  const bool widens = from == VELTDataTypeFloat16 && to == VELTDataTypeFloat32 && row->step < reduction_step::maximum;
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

void reduce(const reduction& work) { reducer(work).run(); }

}  // namespace velt
