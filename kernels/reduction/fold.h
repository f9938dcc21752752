// The first half of a reduction: all elements of a group become one state.
#pragma once

#include "foundation/precise_sums.h"
#include "kernels/reduction/reduction.h"

namespace velt {

constexpr size_t most_groups = most_columns;           // whose states are formed at a time
static_assert(most_groups <= max_sums);

// What the kernels write. The room behind the last group belongs to them.
struct group_states {
  alignas(64) std::byte values[(most_groups + 8) * sizeof(double)];
  uint64_t numbers[most_groups + 8];       // the places of argmax and argmin; how many weights are not 0

  template <class T> T* as() { return reinterpret_cast<T*>(values); }
};

// Up to `most_groups` groups at equal distances, in elements of input, output and weights. Or those of several items,
// each of which has as many neighbours; their results are neighbours, too.
struct group_line {
  std::array<ptrdiff_t, 3> first, step;
  size_t count, items = 1;
  ptrdiff_t item_step = 0;                 // in the input
};

class group_fold {
 public:
  group_fold(const reduction& work, const reduction_plan& plan);

  const reduction_plan& plan() const { return plan_; }
  size_t members() const { return members_; }          // of each group
  bool weighted() const { return weighted_; }          // truth values have no weights
  // How many groups cost as much as one.
  size_t together(reduction_step step) const { return folds_rows(step) ? 1 : 8; }
  reduction_state state(reduction_step step) const { return state_of(step, static_cast<reduced_element>(element_)); }

  // Begins with the step's start value. `shifts` are those of `fold_details`, with room for eight more behind them.
  void fold(group_states& states, const group_line& groups, reduction_step step, const float* shifts = nullptr) const;

  // Whether groups are rows of a few elements that follow each other.
  bool has_short_rows(const group_line& groups) const;
  // Such rows become results at once, which `how` tells from states; places are numbers, too. Answers false, with
  // nothing done, for all other groups, and for steps that need more.
  bool reduce_short_rows(float* results, const group_line& groups, reduction_step step, short_rows how) const;

 private:
  using tile = float[64 * 8];              // lines of eight groups, in fp32 or int32

  group_fold(const reduction& work, const reduction_plan& plan, reduced_element element);

  double start_of(reduction_step step) const;
  void start(group_states& states, reduction_step step, size_t count) const;
  bool folds_rows(reduction_step step) const;
  bool takes_columns(const group_line& groups) const;
  bool adds_rows(reduction_step step, const group_line& groups) const;     // with the sums of a graph's rows
  void fold_shared(group_states& states, const group_line& group, reduction_step step, const float* shifts) const;
  void fold_part(group_states& states, const group_line& groups, reduction_step step, const float* shifts,
                 range members) const;
  void add_up(group_states& states, const group_line& groups, reduction_step step, const float* shifts,
              range members) const;
  template <class F>
  void add_up_exactly(float* sums, const group_line& groups, reduction_step step, const float* shifts, range members,
                      const F& is_wanted) const;
  void fold_some(group_states& states, const group_line& groups, reduction_step step, const float* shifts,
                 range members) const;
  VELTDataType wide_type() const;
  fold_table::fold_columns wide_columns(reduction_step step) const;           // of elements in that type
  void fold_weighted_columns(group_states& states, const group_line& groups, reduction_step step,
                             fold_details details, range members) const;
  template <class F> void each_short_rows(const group_line& groups, size_t most, F&& f) const;
  void fold_short_rows(group_states& states, const group_line& groups, reduction_step step,
                       fold_details details) const;
  void fold_tiles(group_states& states, const group_line& groups, reduction_step step, fold_details details,
                  range members) const;
  void gather(tile& lines, size_t operand, const group_line& groups, size_t group, ptrdiff_t member,
              size_t count) const;
  // `count` lines of `width` products; the elements may lie where these go.
  void weigh(float* out, const float* elements, const float* weights, uint64_t* present, size_t width,
             size_t count) const;
  ptrdiff_t member_step(size_t operand) const { return plan_.members.rank ? plan_.members.stride[operand][0] : 0; }

  const reduction& work_;
  const VELTDataType type_;
  const size_t element_;                   // its place in the tables
  const bool weighted_;
  const fold_table& kernels_;
  const reduction_plan& plan_;
  const size_t members_;
  const bool has_short_rows_;              // members are neighbours, and few
};

}  // namespace velt
