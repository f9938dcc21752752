#include "kernels/reduction/fold.h"

#include "kernels/arithmetic/arithmetic.h"
#include "kernels/conversion/conversion.h"
#include "kernels/data_movement/lines.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <vector>

namespace velt {
namespace {

using element_types = type_list<float, half, bf16, int32_t, boolean>;
static_assert(element_types::size == static_cast<size_t>(reduced_element::fp32_in_fp64));

double lowest(VELTDataType type) {
  switch (type) {
    case VELTDataTypeFloat16: return -65504;
    case VELTDataTypeBFloat16: return to_float(bf16{0xff7f});
    case VELTDataTypeInt32: return std::numeric_limits<int32_t>::min();
    default: return std::numeric_limits<float>::lowest();
  }
}

bool is_weighted(const reduction& work) {
  return work.weights.data && work.input.data_type != VELTDataTypeBoolean;
}

// The dimensions from `first` on turn the other way round.
void reverse(loop_nest<3>& nest, size_t first) {
  for (size_t last = nest.rank; first + 1 < last; ++first) {
    std::swap(nest.size[first], nest.size[--last]);
    for (auto& s : nest.stride) std::swap(s[first], s[last]);
  }
}

// Each line of groups is a call, which costs more than a few groups of a few members. Then another dimension comes
// first, if all elements stay in the cache while they are visited again.
void walk_longest_lines(reduction_plan& plan) {
  constexpr size_t few = 8, cached = 1 << 20;
  loop_nest<3>& groups = plan.groups;
  const size_t members = plan.members.run_count();
  if (groups.rank < 2 || groups.size[0] >= few || members > few * few || members * groups.run_count() > cached) return;
  const auto first = groups.size.begin(), longest = std::max_element(first, first + groups.rank);
  const auto k = static_cast<size_t>(longest - first);
  std::swap(groups.size[0], groups.size[k]);
  for (auto& s : groups.stride) std::swap(s[0], s[k]);
}

int32_t times(int32_t a, int32_t b) {      // wraps
  return static_cast<int32_t>(static_cast<uint32_t>(a) * static_cast<uint32_t>(b));
}

template <class T> void round_all(float* x, size_t n) {
  for (size_t i = 0; i < n; ++i) x[i] = to_float(from_float<T>(x[i]));
}

// Four members of each group, which tell whether all lie closely together, far from 0.
class sampled_members {
 public:
  sampled_members(const reduction& work, const loop_nest<3>& all, const group_line& groups, reduction_step step)
      : groups_(groups), neighbours_(groups.count / groups.items),
        last_bits_(step == reduction_step::sum ? 0xfff : ~0u) {
    for (size_t i = 0; i < 4; ++i) {
      ptrdiff_t at = groups.first[0];
      for (size_t k = 0; k < all.rank; ++k)
        at += static_cast<ptrdiff_t>((all.size[k] - 1) * i / 3) * all.stride[0][k];
      members_[i] = static_cast<const float*>(work.input.data) + at;
    }
  }
  bool are_close(size_t group) const {
    const size_t item = group / neighbours_, neighbour = group % neighbours_;
    return are_close_at(static_cast<ptrdiff_t>(item) * groups_.item_step +
                        static_cast<ptrdiff_t>(neighbour) * groups_.step[0]);
  }
  // In how many groups they are. Where hardly any is expected, two members of each tell that first.
  size_t count_close(bool are_expected) const {
    constexpr size_t some = 32;
    const auto count = [&](auto step) {
      uint32_t close = 0;
      for (size_t item = 0; item < groups_.items; ++item) {
        ptrdiff_t at = static_cast<ptrdiff_t>(item) * groups_.item_step;
        for (size_t done = 0, n; done < neighbours_; done += n, at += static_cast<ptrdiff_t>(n) * step) {
          n = std::min(some, neighbours_ - done);
          uint32_t any = are_expected;
          for (size_t i = 0; !are_expected && i < n; ++i) any |= begin_close_at(at + static_cast<ptrdiff_t>(i) * step);
          for (size_t i = 0; any != 0 && i < n; ++i) close += are_close_at(at + static_cast<ptrdiff_t>(i) * step);
        }
      }
      return close;
    };
    return groups_.step[0] == 1 ? count(std::integral_constant<ptrdiff_t, 1>{}) : count(groups_.step[0]);
  }

 private:
  bool begin_close_at(ptrdiff_t i) const {
    const float a = members_[0][i];
    return std::abs(a - members_[1][i]) < 0x1p-8f * std::abs(a);
  }
  bool are_close_at(ptrdiff_t i) const {
    const float a = members_[0][i], b = members_[1][i], c = members_[2][i], d = members_[3][i];
    const float near = 0x1p-8f * std::abs(a);
    const uint32_t bits = std::bit_cast<uint32_t>(a) | std::bit_cast<uint32_t>(b) | std::bit_cast<uint32_t>(c);
    return std::abs(a - b) < near && std::abs(a - c) < near && std::abs(a - d) < near && (bits & last_bits_) != 0;
  }

  const group_line& groups_;
  const size_t neighbours_;
  const float* members_[4];
  const uint32_t last_bits_;               // that some have where sums aren't exact
};

}  // namespace

reduction_plan plan_reduction(const reduction& work) {
  view output = work.output;
  for (size_t k = 0; k < output.rank; ++k)
    if (work.covered >> k & 1) output.stride[k] = 0;
  // Without weights, the input's own strides stand in the way of nothing.
  const bool weighted = is_weighted(work);
  const view& weights = weighted ? work.weights : work.input;
  reduction_plan plan{plan_axes<3>({work.input, output, weights}, work.covered, work.innermost)};
  plan.has_rows = !weighted && plan.members.rank != 0 && plan.members.stride[0][0] == 1;
  if (work.order == reduction_order::graph) reverse(plan.members, plan.has_rows ? 1 : 0);

  const auto& [in, out, of_weights] = plan.groups.stride;
  const size_t neighbours = plan.groups.size[0], lines = plan.members.run_count();
  // Longer items are worth a way of their own, and threads share their neighbours.
  constexpr size_t few = 8, most = most_groups / 2, short_item = 1 << 13;
  const bool are_short = neighbours <= few || (neighbours <= most && lines * neighbours <= short_item);
  if (!weighted && !plan.has_rows && plan.members.rank == 1 && lines <= 4096 && plan.groups.rank > 1 && are_short &&
      in[0] == 1 && in[1] > 0 && out[0] == 1 && out[1] == static_cast<ptrdiff_t>(neighbours)) {
    plan.neighbours = neighbours;
    plan.groups.remove(0);
  }
  if (plan.members.rank > 1 && in[0] != 1) walk_longest_lines(plan);
  return plan;
}

group_fold::group_fold(const reduction& work, const reduction_plan& plan)
    : group_fold(work, plan, static_cast<reduced_element>(element_types::index(work.input.data_type))) {}

group_fold::group_fold(const reduction& work, const reduction_plan& plan, reduced_element element)
    : work_(work), type_(work.input.data_type), element_(static_cast<size_t>(element)),
      weighted_(is_weighted(work)), kernels_(for_this_processor(reductions)), plan_(plan),
      members_(plan.members.run_count()),
      has_short_rows_(plan.has_rows && plan.members.rank == 1 && members_ != 0 && members_ <= most_split) {}

double group_fold::start_of(reduction_step step) const {
  double value = step == reduction_step::product || step == reduction_step::all ? 1 : 0;
  if (step == reduction_step::maximum || step == reduction_step::argmax) value = lowest(type_);
  if (step == reduction_step::minimum || step == reduction_step::argmin)
    value = type_ == VELTDataTypeInt32 ? std::numeric_limits<int32_t>::max() : -lowest(type_);
  // Places of 16 bits are looked for from infinity on.
  if (step == reduction_step::argmin && is_floating(type_) && work_.output.data_type == VELTDataTypeUInt16)
    value = std::numeric_limits<double>::infinity();
  return value;
}

void group_fold::start(group_states& states, reduction_step step, size_t count) const {
  const double value = start_of(step);
  switch (state(step)) {
    case reduction_state::fp32: std::fill_n(states.as<float>(), count + 8, static_cast<float>(value)); break;
    case reduction_state::fp64: std::fill_n(states.as<double>(), count + 8, value); break;
    case reduction_state::int32: std::fill_n(states.as<int32_t>(), count + 8, static_cast<int32_t>(value)); break;
  }
}

// Whether rows may be taken in parts: where no order shows, or as the order says.
bool group_fold::folds_rows(reduction_step step) const {
  if (!plan_.has_rows) return false;
  const size_t length = plan_.members.size[0];
  if (finds_place(step)) return length >= 20;
  if (!shows_order(step) || state(step) == reduction_state::fp64)
    return length >= (state(step) == reduction_state::fp32 ? 9 : 32);
  if (work_.order == reduction_order::graph) return step == reduction_step::sum && length >= 2;
  return work_.order == reduction_order::block && plan_.members.rank == 1 && length >= 9 &&
         work_.output.data_type == type_ && work_.function != VELTReductionMeanNonZero &&
         !(type_ == VELTDataTypeBFloat16 && (step == reduction_step::logarithms || step == reduction_step::product));
}

void group_fold::fold(group_states& states, const group_line& groups, reduction_step step, const float* shifts) const {
  constexpr size_t worth_sharing = 1 << 17;
  if (!finds_place(step) && reduce_short_rows(states.as<float>(), groups, step, {})) return;
  const bool is_alone = plan_.groups.run_count() == 1 && !weighted_ &&
                        (plan_.members.rank == 1 || !adds_rows(step, groups));
  const bool joins_parts = state(step) == reduction_state::fp32 &&
                           (is_sum(step) || step == reduction_step::maximum || step == reduction_step::minimum);
  if (is_alone && joins_parts && members_ >= worth_sharing) return fold_shared(states, groups, step, shifts);
  fold_part(states, groups, step, shifts, {0, members_});
}

// All threads take parts of the only group. How many there are doesn't depend on the threads.
void group_fold::fold_shared(group_states& states, const group_line& group, reduction_step step,
                             const float* shifts) const {
  constexpr size_t several = 1 << 16;
  std::vector<float> found((members_ - 1) / several + 1);
  parallel_apply(found.size(), work_.threads, [&](size_t part, size_t) {
    group_states own;
    fold_part(own, group, step, shifts, {part * several, std::min((part + 1) * several, members_)});
    found[part] = *own.as<float>();
  });
  start(states, step, 1);
  float& result = *states.as<float>();
  if (is_sum(step))
    result = static_cast<float>(std::accumulate(found.begin(), found.end(), 0.0));
  else
    for (const float x : found) result = (step == reduction_step::maximum ? x > result : x < result) ? x : result;
}

void group_fold::fold_part(group_states& states, const group_line& groups, reduction_step step, const float* shifts,
                           range members) const {
  if (weighted_ || finds_place(step)) std::fill_n(states.numbers, groups.count / groups.items + 8, 0);
  if (state(step) != reduction_state::fp32 || !is_sum(step)) {
    start(states, step, groups.count);
    return fold_some(states, groups, step, shifts, members);
  }
  // Eight or more sums share the elements of a row.
  const size_t few = !takes_columns(groups) && folds_rows(step) ? 512 : 64;
  if (type_ != VELTDataTypeFloat32 || members.end - members.begin <= few)
    return add_up(states, groups, step, shifts, members);

  // Terms that lie closely together, far from 0, such as places or prices, are all rounded in one direction by a
  // running sum, which loses them in the end. Theirs is kept in double precision. Whole numbers that are small enough
  // have exact sums.
  const sampled_members some(work_, plan_.members, groups, step);
  const bool are_close = some.are_close(0) && some.count_close(true) == groups.count;
  if (!are_close || weighted_) add_up(states, groups, step, shifts, members);
  // By now the others lie in the cache.
  if (!are_close && some.count_close(false) == 0) return;
  add_up_exactly(states.as<float>(), groups, step, shifts, members,
                 [&](size_t group) { return are_close || some.are_close(group); });
}

// The sums of the groups for which `is_wanted` answers true. Apart, since ordinary sums need no room for such states.
template <class F>
[[gnu::noinline]] void group_fold::add_up_exactly(float* sums, const group_line& groups, reduction_step step,
                                                  const float* shifts, range members, const F& is_wanted) const {
  group_states exact;
  group_fold(work_, plan_, reduced_element::fp32_in_fp64).fold_part(exact, groups, step, shifts, members);
  for (size_t i = 0; i < groups.count; ++i)
    if (is_wanted(i)) sums[i] = static_cast<float>(exact.as<double>()[i]);
}

// Sums of fp32, of very many terms by parts.
void group_fold::add_up(group_states& states, const group_line& groups, reduction_step step, const float* shifts,
                        range members) const {
  // Rows in a graph's order are one member each: their kernel takes any length.
  const size_t count = members.end - members.begin,
               length = adds_rows(step, groups) ? std::min(count, plan_.members.size[0]) : 1;
  // A few columns, such as the colours of an image, wait for every step of a sum: many parts are items side by side.
  // Those have to follow each other, as kernels read more than their columns.
  const bool are_few = takes_columns(groups) && groups.count <= 8 && groups.items == 1 && !shifts &&
                       plan_.members.rank == 1 && member_step(0) > 0;
  accumulate_sums(states.as<float>(), groups.count, length == 0 ? 0 : count / length, [&](range part, size_t parts) {
    const size_t lines = (part.end - part.begin) / parts * length, first = members.begin + part.begin * length;
    group_line some = groups;
    some.count *= parts, some.items *= parts;
    if (parts > 1) some.item_step = static_cast<ptrdiff_t>(lines) * member_step(0);
    fold_some(states, some, step, shifts, {first, first + lines});
  }, are_few ? 9 : 1);
}

bool group_fold::takes_columns(const group_line& groups) const {
  return !weighted_ && groups.step[0] == 1 && groups.count > 1;
}

bool group_fold::adds_rows(reduction_step step, const group_line& groups) const {
  return step == reduction_step::sum && work_.order == reduction_order::graph &&
         state(step) == reduction_state::fp32 && !takes_columns(groups) && folds_rows(step);
}

void group_fold::fold_some(group_states& states, const group_line& groups, reduction_step step, const float* shifts,
                           range members) const {
  const auto row = static_cast<size_t>(step);
  const float epsilon = step == reduction_step::logarithms ? work_.epsilon : 0;
  const fold_details details{epsilon, states.numbers, 0, shifts, groups.items, groups.item_step};
  const bool columns = takes_columns(groups);
  if (weighted_ && groups.step[0] == 1 && groups.step[2] == 1 && groups.count > 8)
    return fold_weighted_columns(states, groups, step, details, members);
  if (!columns && !folds_rows(step))
    return has_short_rows(groups) ? fold_short_rows(states, groups, step, details)
                                  : fold_tiles(states, groups, step, details, members);
  for_each_inner_loop(plan_.members, members, [&](const auto& member, size_t length) {
    const std::byte* from = element_ptr(work_.input, groups.first[0] + member[0]);
    if (columns)
      kernels_.columns[row][element_](states.values, from, groups.count / groups.items, length, member_step(0),
                                      details);
    else if (adds_rows(step, groups))
      kernels_.add_rows[element_](states.as<float>(), from, length, groups.count, groups.step[0]);
    else
      kernels_.rows[row][element_](states.values, from, length, groups.count, groups.step[0], details);
  });
}

// The type in which elements meet their weights.
VELTDataType group_fold::wide_type() const {
  return type_ == VELTDataTypeInt32 || type_ == VELTDataTypeBoolean ? VELTDataTypeInt32 : VELTDataTypeFloat32;
}
fold_table::fold_columns group_fold::wide_columns(reduction_step step) const {
  const bool is_exact = element_ == static_cast<size_t>(reduced_element::fp32_in_fp64);
  return kernels_.columns[static_cast<size_t>(step)][is_exact ? element_ : element_types::index(wide_type())];
}

// Groups and their weights that lie side by side, some lines at a time.
void group_fold::fold_weighted_columns(group_states& states, const group_line& groups, reduction_step step,
                                       fold_details details, range members) const {
  constexpr size_t room = 8 * most_groups;
  const auto kernel = wide_columns(step);
  for_each_inner_loop(plan_.members, members, [&](const std::array<ptrdiff_t, 3>& member, size_t length) {
    for (size_t done = 0, n; done < length; done += n) {
      n = std::min(length - done, room / groups.count);
      float lines[room], weights[most_groups];
      for (size_t k = 0; k < n; ++k) {
        float* const line = lines + k * groups.count;
        // Elements of 32 bits are read where they lie.
        const auto read = [&](size_t operand, const view& from, float* copy) -> const float* {
          const ptrdiff_t at =
              groups.first[operand] + member[operand] + static_cast<ptrdiff_t>(done + k) * member_step(operand);
          const std::byte* const data = element_ptr(from.data, type_, at);
          if (type_ == wide_type()) return reinterpret_cast<const float*>(data);
          convert_elements(groups.count, type_, data, wide_type(), copy);
          return copy;
        };
        weigh(line, read(0, work_.input, line), read(2, work_.weights, weights), states.numbers, groups.count, 1);
      }
      kernel(states.values, lines, groups.count, n, static_cast<ptrdiff_t>(groups.count), details);
      details.first += n;
    }
  });
}

bool group_fold::has_short_rows(const group_line& groups) const {
  return has_short_rows_ && (groups.count == 1 || groups.step[0] == static_cast<ptrdiff_t>(members_));
}

// f(first, rows) for up to `most` of them at a time. Elements of 32 bits are read where they lie.
template <class F> void group_fold::each_short_rows(const group_line& groups, size_t most, F&& f) const {
  const VELTDataType type = type_ == VELTDataTypeBoolean ? VELTDataType{VELTDataTypeUInt8} : type_;
  const size_t size = element_bytes(type);
  const std::byte* const from = element_ptr(work_.input, groups.first[0]);
  for (size_t done = 0, n; done < groups.count; done += n) {
    n = std::min(size == sizeof(float) ? most : rows_together, groups.count - done);
    float wide[most_split * rows_together];
    const std::byte* const x = from + done * members_ * size;
    if (size != sizeof(float)) convert_elements(n * members_, type, x, wide_type(), wide);
    f(done, short_rows{size == sizeof(float) ? reinterpret_cast<const float*>(x) : wide, members_, n});
  }
}

bool group_fold::reduce_short_rows(float* results, const group_line& groups, reduction_step step,
                                   short_rows how) const {
  if (!has_short_rows(groups)) return false;
  const short_row_kernels& kernels = for_this_processor(short_rows_of);
  const auto reduce = adds_rows(step, groups) ? kernels.add : kernels.reduce[static_cast<size_t>(step)];
  if (!reduce || !is_floating(type_)) return false;
  how.start = static_cast<float>(start_of(step));
  each_short_rows(groups, groups.count, [&](size_t first, const short_rows& some) {
    how.x = some.x, how.length = some.length, how.rows = some.rows;
    reduce(results + first, how);
  });
  return true;
}

void group_fold::fold_short_rows(group_states& states, const group_line& groups, reduction_step step,
                                 fold_details details) const {
  const size_t size = state(step) == reduction_state::fp64 ? sizeof(double) : sizeof(float);
  const auto kernel = wide_columns(step);
  each_short_rows(groups, rows_together, [&](size_t first, const short_rows& some) {
    float lines[most_split * rows_together];
    for_this_processor(short_rows_of).split(lines, some);
    kernel(states.values + first * size, lines, some.rows, members_, rows_together, details.from(first));
  });
}

// Eight groups at a time, whose members come as lines of eight: for any strides, and for weights.
void group_fold::fold_tiles(group_states& states, const group_line& groups, reduction_step step,
                            fold_details details, range members) const {
  const size_t size = state(step) == reduction_state::fp64 ? sizeof(double) : sizeof(float);
  const auto kernel = wide_columns(step);
  for_each_inner_loop(plan_.members, members, [&](std::array<ptrdiff_t, 3> member, size_t length) {
    for (size_t n; length != 0; length -= n) {
      n = std::min(length, sizeof(tile) / (8 * sizeof(float)));
      for (size_t group = 0; group < groups.count; group += 8) {
        tile lines, weights;
        gather(lines, 0, groups, group, member[0], n);
        if (weighted_) {
          gather(weights, 2, groups, group, member[2], n);
          weigh(lines, lines, weights, states.numbers + group, 8, n);
        }
        kernel(states.values + group * size, lines, std::min<size_t>(8, groups.count - group), n, 8,
               details.from(group));
      }
      details.first += n;
      for (size_t i = 0; i < 3; ++i) member[i] += static_cast<ptrdiff_t>(n) * member_step(i);
    }
  });
}

// Members of the input (operand 0) or of the weights (2) as lines of eight groups. Groups that are missing at the end
// repeat the first one.
void group_fold::gather(tile& lines, size_t operand, const group_line& groups, size_t group, ptrdiff_t member,
                        size_t count) const {
  const size_t size = element_bytes(type_);
  const auto bytes = static_cast<ptrdiff_t>(size);
  const auto* data = static_cast<const std::byte*>(operand == 0 ? work_.input.data : work_.weights.data);
  std::byte packed[8][sizeof(tile) / 8];
  const void* rows[8] = {};
  for (size_t k = 0; k < 8; ++k) {
    const ptrdiff_t at = groups.first[operand] + static_cast<ptrdiff_t>(group + k) * groups.step[operand] + member;
    if (group + k >= groups.count) {
      rows[k] = rows[0];
    } else if (member_step(operand) == 1 || count == 1) {
      rows[k] = data + at * bytes;
    } else {
      move_line(size, count, data + at * bytes, member_step(operand) * bytes, packed[k], bytes);
      rows[k] = packed[k];
    }
  }
  kernels_.turn[element_](lines, rows, count);
}

// Multiplies elements by their weights. Products of bf16 are rounded, and those of fp16 where they are compared.
void group_fold::weigh(float* out, const float* elements, const float* weights, uint64_t* present, size_t width,
                       size_t count) const {
  const bool counts = work_.function == VELTReductionMeanNonZero, skips = work_.order == reduction_order::strided;
  const auto multiply = [&]<class T>(T* to, const T* x, const T* w) {
    if constexpr (std::is_same_v<T, float>) {
      const void* const factors[] = {x, w};
      get_binary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticMul)->run[0](to, factors, count * width);
    } else {
      for (size_t i = 0; i < count * width; ++i) to[i] = times(x[i], w[i]);
    }
    if (!counts) return;
    for (size_t i = 0; skips && i < count * width; ++i) to[i] = w[i] == 0 ? 0 : to[i];
    for (size_t line = 0; line < count; ++line)
      for (size_t i = 0; i < width; ++i) present[i] += w[line * width + i] != 0 ? 1 : 0;
  };
  if (type_ == VELTDataTypeInt32)
    return multiply(reinterpret_cast<int32_t*>(out), reinterpret_cast<const int32_t*>(elements),
                    reinterpret_cast<const int32_t*>(weights));
  multiply(out, elements, weights);
  if (type_ == VELTDataTypeBFloat16) round_all<bf16>(out, count * width);
  if (type_ == VELTDataTypeFloat16 && !shows_order(find_reduction_function(work_.function)->step))
    round_all<half>(out, count * width);
}

}  // namespace velt
