// The groups of a normalization, some at a time. Where the elements of one group are neighbours in memory, each group
// is summed by itself. Where neighbouring elements belong to neighbouring groups, whole lines of elements are added to
// a line of sums, one for each group.
#pragma once

#include "foundation/axis_plan.h"
#include "foundation/precise_sums.h"
#include "foundation/work_split.h"
#include "kernels/normalization/kernel_tables.h"

#include <algorithm>

namespace velt {

// Operand 0 is the one whose elements are summed.
template <size_t N> class norm_groups {
 public:
  using offsets = std::array<ptrdiff_t, N>;
  // At most so many stand side by side; arrays for their statistics have this length, of which sums may use all.
  static constexpr size_t most = max_sums;
  struct neighbours { offsets first; size_t n; range runs; };    // `runs` of each, or lines where they lie side by side

  norm_groups() = default;
  // Without `by_lines` elements are added group by group, wherever they lie.
  norm_groups(const std::array<view, N>& operands, uint32_t covered, bool sums_in_four_parts = false,
              bool by_lines = true)
      : plan_(plan_axes<N>(operands, covered, fastest::last)), members_(plan_.members.run_count()),
        is_fixed_(plan_.take_rows()), four_parts_(sums_in_four_parts) {
    lie_densely_ = by_lines && plan_.members.run_length == 1 && plan_.groups.rank != 0 &&
                   plan_.groups.stride[0][0] == 1;
    if (lie_densely_) is_fixed_ = plan_.take_columns();
  }

  size_t members() const { return members_; }            // of one group; 0 when there is nothing to do
  size_t elements() const { return members_ * plan_.groups.run_count() * plan_.groups.run_length; }
  const axis_plan<N>& plan() const { return plan_; }     // members or groups that are neighbours are runs

  // f(neighbours) for all groups: so many that they stay in the cache, or whole rows of them.
  template <class F> void for_each(size_t threads, F&& f, bool whole_rows = false) const {
    if (members_ == 0 || plan_.groups.run_count() == 0) return;
    const size_t together = whole_rows ? ~size_t{0} : this->together();
    const loop_nest<N>& groups = plan_.groups;
    work_split split = split_groups(groups.run_count(), groups.run_length, members_, threads == 1);
    if (has_parted_groups()) split.rows_per_chunk = std::max(split.rows_per_chunk, 0x400 / plan_.members.run_length);
    for_each_chunk(split, groups.run_length, threads, [&](range rows, size_t column, size_t count) {
      if (lie_densely_)
        for_each_run(groups, rows, [&](const offsets& run, size_t) { cut(moved(run, column), count, together, f); });
      else
        for_each_inner_loop(groups, rows, [&](const offsets& line, size_t n) { cut(line, n, together, f); });
    });
  }

  // The sums of these groups; or with means, of the squares of their distances from them. `Elements` reads operand 0 as
  // `input_elements` does. Those of rows begin with `first`. Inlined by force: the compiler takes `means` for
  // uninitialized otherwise.
  template <class Elements>
  [[gnu::always_inline]] void sum(const Elements& elements, const neighbours& groups, const float* means, float* sums,
                                  float first = 0) const {
    if (!lie_densely_) {
      std::fill_n(sums, groups.n, first);
      const auto add = [&](range members) {
        const neighbours some{groups.first, groups.n, members};
        for_each_runs_of(some, [&](const offsets& at, const offsets& step, size_t n, size_t runs) {
          elements.add_rows(sums, at[0], n, runs, step[0], means);
        });
      };
      if (groups.runs.end <= max_fp32_terms) return add(groups.runs);
      double totals[most];
      return precise_sums(sums, groups.n, totals).add(groups.runs, 1024, add);
    }
    std::fill_n(sums + groups.n, std::min<size_t>(8, most - groups.n), 0.0f);      // kernels add whole blocks
    const size_t begin = groups.runs.begin;
    accumulate_sums(sums, groups.n, groups.runs.end - begin, [&](range part) {
      add_lines(elements, groups, means, sums, {begin + part.begin, begin + part.end});
    });
  }

  // f(offsets, n, group) for each run of elements. They belong to one group, or each to the next one from it on.
  template <class F> void for_each_run_of(const neighbours& groups, F&& f) const {
    for_each_runs_of(groups, [&](offsets at, const offsets& step, size_t n, size_t runs) {
      for (size_t group = 0; group < runs; ++group) {
        f(std::as_const(at), n, group);
        for (size_t i = 0; i < N; ++i) at[i] += step[i];
      }
    });
  }
  // f(offsets, steps, n, runs) for such runs together, one of each group: `steps` lie between them.
  template <class F> void for_each_runs_of(const neighbours& groups, F&& f) const {
    offsets steps{};
    for (size_t i = 0; i < N && !lie_densely_; ++i) steps[i] = plan_.groups.stride[i][0];
    for_each_member_run(groups, [&](const offsets& at, size_t n) {
      f(at, std::as_const(steps), lie_densely_ ? groups.n : n, lie_densely_ ? 1 : groups.n);
    });
  }
  // Whether groups with short runs are best walked one by one: f(offsets, steps, n, runs, group) takes neighbouring runs
  // of a group. Several groups only gain by that where such runs lie closer than those of neighbours and are converted
  // together, as the planes of group normalization are.
  bool has_near_runs(const neighbours& groups, bool converts) const {
    return has_parted_groups() && run() <= 512 &&
           (groups.n == 1 || (converts && plan_.members.stride[0][0] < stride(0)));
  }
  template <class F> void for_each_near_runs_of(const neighbours& groups, F&& f) const {
    offsets steps;
    for (size_t i = 0; i < N; ++i) steps[i] = plan_.members.stride[i][0];
    for (size_t group = 0; group < groups.n; ++group) {
      const offsets first = moved(groups.first, group);
      for_each_inner_loop(plan_.members, groups.runs, [&](offsets at, size_t runs) {
        for (size_t i = 0; i < N; ++i) at[i] += first[i];
        f(std::as_const(at), std::as_const(steps), run(), runs, group);
      });
    }
  }
  // The lines of groups that lie side by side.
  loop_nest<N> lines_of(const neighbours& groups) const {
    loop_nest<N> lines = plan_.members;
    lines.run_length = groups.n;
    return lines;
  }
  // The offsets of one of them.
  offsets first_of(const neighbours& groups, size_t group) const { return moved(groups.first, group); }

  // Whether each group is one run, and how far apart they are.
  bool are_single_rows() const { return !lie_densely_ && plan_.members.rank == 0; }
  ptrdiff_t stride(size_t operand) const { return plan_.groups.stride[operand][0]; }

  size_t run() const { return plan_.members.run_length; }

  // What stands still during a run: an operand, and what there is per group.
  bool is_fixed(size_t operand) const { return is_fixed_[operand]; }
  bool has_fixed_statistics() const { return !lie_densely_; }

 private:
  // Whether the members of a group are several runs, with those of its neighbours between them, as the channels of a
  // batch of images are. Memory is slow in small bits: many groups are read together, in the order of memory.
  bool has_parted_groups() const { return !lie_densely_ && plan_.members.rank != 0; }

  // So many that they stay in the cache with all their members, or that whole images are read.
  size_t together() const {
    if (has_parted_groups()) return std::clamp<size_t>(0x10000 / plan_.members.run_length, 1, most);
    if (!lie_densely_) return std::clamp<size_t>(4096 / members_, 1, 256);
    return std::clamp<size_t>(0x10000 / members_ / 64 * 64, 256, most);
  }

  // f(offsets, n) for the runs of the first group, in order.
  template <class F> void for_each_member_run(const neighbours& groups, F&& f) const {
    // Short rows notice the way around it.
    if (plan_.members.rank == 0) return f(groups.first, plan_.members.run_length);
    velt::for_each_run(plan_.members, groups.runs, [&](offsets at, size_t n) {
      for (size_t i = 0; i < N; ++i) at[i] += groups.first[i];
      f(std::as_const(at), n);
    });
  }
  // The offsets of a later group.
  offsets moved(offsets first, size_t groups) const {
    for (size_t i = 0; i < N; ++i)
      if (lie_densely_) first[i] += is_fixed_[i] ? 0 : static_cast<ptrdiff_t>(groups);
      else if (groups) first[i] += static_cast<ptrdiff_t>(groups) * plan_.groups.stride[i][0];
    return first;
  }
  template <class F> void cut(const offsets& first, size_t n, size_t together, F& f) const {
    for (size_t done = 0; done < n; done += together)
      f(neighbours{moved(first, done), std::min(together, n - done), all_runs(plan_.members)});
  }

  // In order, or the sums of every fourth line first. Of five columns, which are never cut apart, the last one is
  // always summed in order.
  template <class Elements>
  void add_lines(const Elements& elements, const neighbours& groups, const float* means, float* sums,
                 range members) const {
    const size_t run = plan_.groups.run_length, parted = !four_parts_ || run < 4 ? 0 : run == 5 ? 4 : groups.n;
    const ptrdiff_t stride = plan_.members.rank ? plan_.members.stride[0][0] : 0;
    for_each_inner_loop(plan_.members, members, [&](const offsets& at, size_t lines) {
      ptrdiff_t first = groups.first[0] + at[0];
      if (parted != 0 && lines >= 4) {
        alignas(64) float parts[4][most];
        for (ptrdiff_t k = 0; k < 4; ++k) {
          std::fill_n(parts[k], (parted + 7) / 8 * 8, 0.0f);
          elements.add_lines(parts[k], first + k * stride, parted, lines / 4, 4 * stride, means);
        }
        for (size_t c = 0; c < parted; ++c) sums[c] += (parts[0][c] + parts[1][c]) + (parts[2][c] + parts[3][c]);
        if (parted < groups.n)
          elements.add_lines(sums + parted, first + static_cast<ptrdiff_t>(parted), groups.n - parted, lines / 4 * 4,
                             stride, means ? means + parted : nullptr);
        first += static_cast<ptrdiff_t>(lines / 4 * 4) * stride;
        lines %= 4;
      }
      if (lines) elements.add_lines(sums, first, groups.n, lines, stride, means);
    });
  }

  axis_plan<N> plan_;
  size_t members_ = 0;
  std::array<bool, N> is_fixed_{};
  bool lie_densely_ = false, four_parts_ = false;
};

}  // namespace velt
