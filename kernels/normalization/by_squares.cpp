/*
 * Scales elements by factors derived from sums of squares, taken either over whole groups or over
 * a window of neighbouring channels. The group path sums a chunk, turns the sums into factors and
 * multiplies the runs of x by them. The channel path cuts the columns into strips and walks the
 * channels of each strip in ascending order, reading x around the current channel and writing one
 * output line.
 */
#include "kernels/normalization/by_squares.h"

#include "foundation/axis_plan.h"
#include "foundation/element.h"
#include "kernels/normalization/input_elements.h"

#include <algorithm>
#include <cmath>

namespace velt {
void normalize_by_squares(const spatial_norm& how, const squares_plan& groups, VELTDataType type, const void* x,
                          void* out, const void* scale) {
  const float_tensor in(elements_of_type(type), x);
  const input_elements elements(in);
  const element_kernels& kernels = *find_element_kernels(type);
  const float count = static_cast<float>(groups.members()), root = how.divides_by_count ? std::sqrt(count) : 1;
  const squares_factor factor{how.rounds_each_step, 1 / count, how.epsilon, how.root_epsilon, root};
  // Starting sums at epsilon * count makes them count * (mean + epsilon), so that root cancels the
  // count: with 4 members and epsilon 0.5, root is 2 and sums start at 2. If each step is rounded,
  // epsilon is added to the mean instead, and must not be in the sum already.
  const float first = how.rounds_each_step ? 0 : (how.epsilon * root) * root;
  // With means of 0, squared distances from the mean are plain squares.
  static constexpr float no_means[squares_plan::most] = {};
  groups.for_each(how.threads, [&](const squares_plan::neighbours& some) {
    // Holds the sums first, which are then replaced by the factors in place.
    float factors[squares_plan::most];
    groups.sum(elements, some, no_means, factors, first);
    for_this_processor(normalizations).find_factors(factors, some.n, factor);
    groups.for_each_runs_of(some, [&](const auto& at, const auto& step, size_t n, size_t runs) {
      const normalization_operand by{scale ? element_ptr(scale, type, at[2]) : nullptr, groups.is_fixed(2)};
      kernels.scale({element_ptr(out, type, at[1]), element_ptr(x, type, at[0]), step[1], step[0], runs, n, by, factors,
                     how.is_packed});
    });
  });
}

// --- Neighbouring channels ------------------------------------------------------------------------------

namespace {

constexpr size_t columns_at_once = 64;         // of all channels, so that they stay in the cache
constexpr size_t longest_window = 32;          // that is summed anew for every channel

// Neighbouring positions of all channels, whose lines lie apart.
struct channel_lines {
  const view &x, &out;
  ptrdiff_t first_x, first_out, stride_x, stride_out;
  size_t channels, columns;

  const std::byte* line(size_t channel) const {
    return element_ptr(x, first_x + static_cast<ptrdiff_t>(channel) * stride_x);
  }
  std::byte* result(size_t channel) const {
    return element_ptr(out, first_out + static_cast<ptrdiff_t>(channel) * stride_out);
  }
};

// Windows of many channels share one sum, in which channels come and go.
class running_sum {
 public:
  running_sum(const channel_lines& lines, const element_kernels& kernels) : lines_(lines), kernels_(kernels) {}
  // A sign of -1 takes a channel out again. Its squares are recomputed from x, so they cancel what
  // was added, up to the rounding of the double sums.
  void add(size_t channel, double sign) {
    constexpr float zeros[columns_at_once] = {};
    float squares[columns_at_once] = {};
    kernels_.add_lines(squares, lines_.line(channel), lines_.columns, 1, 0, zeros);
    for (size_t c = 0; c < lines_.columns; ++c) sums_[c] += sign * squares[c];
  }
  void copy_to(float* sums) const { std::copy_n(sums_, lines_.columns, sums); }

 private:
  const channel_lines& lines_;
  const element_kernels& kernels_;
  double sums_[columns_at_once] = {};
};

void normalize_lines(const local_response& how, const channel_lines& lines, const element_kernels& kernels) {
  constexpr float zeros[columns_at_once] = {};
  const size_t half = static_cast<size_t>(how.size) / 2;
  const bool is_long = half > longest_window / 2;
  running_sum running(lines, kernels);
  for (size_t c = 0, added = 0; c < lines.channels; ++c) {
    // Clips the window at both ends, without letting the unsigned difference wrap. With 5 channels
    // and a half of 2, channel 1 sums channels 0 to 3, and channel 4 sums 2 to 4.
    const size_t first = c - std::min(c, half), end = std::min(lines.channels, c + half + 1);
    float sums[columns_at_once] = {};
    if (is_long) {
      for (; added < end; ++added) running.add(added, 1);
      // Channel 0 leaves first, at c = half + 1. This relies on c rising by one each time.
      if (c > half) running.add(c - half - 1, -1);
      running.copy_to(sums);
    } else {
      kernels.add_lines(sums, lines.line(first), lines.columns, end - first, lines.stride_x, zeros);
    }
    // Clipped windows are divided by the full size, too. Later windows still read this line of x,
    // so the result must not overwrite it.
    kernels.respond(lines.result(c), lines.line(c), sums, lines.columns, how.alpha, 1 / static_cast<float>(how.size),
                    how.k, how.beta);
  }
}

}  // namespace

void normalize_by_neighbours(const local_response& how, const view& x, const view& out) {
  const element_kernels& kernels = *find_element_kernels(x.data_type);
  axis_plan<2> plan = plan_axes<2>({x, out}, 1u << 1, fastest::last);
  plan.take_columns();
  if (plan.members.run_count() == 0 || plan.groups.run_count() == 0) return;
  const work_split split = split_groups(plan.groups.run_count(), plan.groups.run_length, x.size[1], how.threads == 1);
  for_each_chunk(split, plan.groups.run_length, how.threads, [&](range rows, size_t column, size_t n) {
    for_each_run(plan.groups, rows, [&](const auto& group, size_t) {
      // The sums of a strip are arrays of fixed length, so 150 columns become strips of 64, 64 and
      // 22.
      for (size_t done = column; done < column + n; done += columns_at_once) {
        const auto first = static_cast<ptrdiff_t>(done);
        normalize_lines(how, {x, out, group[0] + first, group[1] + first, x.stride[1], out.stride[1], x.size[1],
                              std::min(columns_at_once, column + n - done)}, kernels);
      }
    });
  });
}

}  // namespace velt
