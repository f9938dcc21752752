#include "kernels/reduction/running_sum.h"

#include "foundation/axis_plan.h"
#include "foundation/element.h"
#include "foundation/precise_sums.h"
#include "kernels/data_movement/lines.h"
#include "kernels/reduction/kernel_tables.h"

#include <algorithm>

namespace velt {
namespace {

constexpr size_t in_double_precision = 3;            // the place of the first table of such sums
constexpr size_t gathered_length = 64;               // elements of a row that are gathered at a time

class runner {
 public:
  runner(const running_sum& work, const view& output, const view& input, size_t type)
      : work_(work), length_(input.size[work.axis]),
        is_long_(length_ > max_fp32_terms && input.data_type != VELTDataTypeInt32),
        kernels_(for_this_processor(running_sums)[type + (is_long_ ? in_double_precision : 0)]),
        out_(static_cast<std::byte*>(output.data)), in_(static_cast<const std::byte*>(input.data)),
        size_(element_bytes(input.data_type)),
        plan_(plan_axes<2>({input, output}, 1u << work.axis, fastest::last)) {}

  void run() const {
    const loop_nest<2>& groups = plan_.groups;
    const bool columns = groups.rank != 0 && groups.stride[0][0] == 1 && groups.stride[1][0] == 1;
    if (length_ == 0) return;
    const auto length = static_cast<ptrdiff_t>(length_);
    const bool short_rows = length_ <= most_split && step(0) == 1 && step(1) == 1 && group_step(0) == length &&
                            group_step(1) == length;
    // Eight rows take as long as two. Only where there are no more, each may have a thread of its own.
    const size_t together = groups.run_count() > 8 ? 8 : 1;
    for_each_group_range(plan_, length_, work_.threads, [&](range piece) {
      for_each_inner_loop(groups, piece, [&](const auto& first, size_t n) {
        if (short_rows)
          return kernels_.short_rows(out_ + bytes(first[1]), in_ + bytes(first[0]), length_, n, work_.exclusive,
                                     work_.reverse);
        for (size_t done = 0, width; done < n; done += width) {
          width = std::min(n - done, columns ? most_columns : 8);
          const auto at = [&](size_t i) { return first[i] + static_cast<ptrdiff_t>(done) * group_step(i); };
          columns ? run_columns(at(1), at(0), width) : run_rows(at(1), at(0), width);
        }
      });
    }, together);
  }

 private:
  ptrdiff_t bytes(ptrdiff_t elements) const { return elements * static_cast<ptrdiff_t>(size_); }
  ptrdiff_t group_step(size_t operand) const { return plan_.groups.rank ? plan_.groups.stride[operand][0] : 0; }
  ptrdiff_t step(size_t operand) const { return plan_.members.rank ? plan_.members.stride[operand][0] : 1; }

  void run_columns(ptrdiff_t out, ptrdiff_t in, size_t width) const {
    alignas(64) std::byte sums[(most_columns + 8) * sizeof(double)];
    std::fill_n(sums, (width + 8) * (is_long_ ? sizeof(double) : sizeof(float)), std::byte{0});        // few, mostly
    const ptrdiff_t last = work_.reverse ? static_cast<ptrdiff_t>(length_) - 1 : 0, sign = work_.reverse ? -1 : 1;
    kernels_.columns(sums, out_ + bytes(out + last * step(1)), in_ + bytes(in + last * step(0)), width, length_,
                     sign * step(1), sign * step(0), work_.exclusive);
  }

  // Up to eight rows; those that are missing repeat the first.
  void run_rows(ptrdiff_t out, ptrdiff_t in, size_t width) const {
    alignas(64) std::byte sums[8 * sizeof(double)] = {};
    const bool apart = step(0) != 1 || step(1) != 1;
    for (size_t done = 0, count; done < length_; done += count) {
      count = apart ? std::min(gathered_length, length_ - done) : length_;
      const auto first = static_cast<ptrdiff_t>(work_.reverse ? length_ - done - count : done);
      std::byte gathered[8][gathered_length * sizeof(float)];
      const void* from[8];
      void* to[8];
      for (size_t k = 0; k < 8; ++k) {
        const auto row = static_cast<ptrdiff_t>(k < width ? k : 0);
        const std::byte* source = in_ + bytes(in + row * group_step(0) + first * step(0));
        to[k] = out_ + bytes(out + row * group_step(1) + first * step(1));
        from[k] = source;
        if (!apart) continue;
        move_line(size_, count, source, bytes(step(0)), gathered[k], bytes(1));
        from[k] = to[k] = gathered[k];
      }
      kernels_.rows(sums, to, from, count, work_.exclusive, work_.reverse);
      for (size_t k = 0; apart && k < width; ++k)
        move_line(size_, count, gathered[k], bytes(1),
                  out_ + bytes(out + static_cast<ptrdiff_t>(k) * group_step(1) + first * step(1)), bytes(step(1)));
    }
  }

  const running_sum& work_;
  size_t length_;
  bool is_long_;
  const running_sum_kernels& kernels_;
  std::byte* out_;
  const std::byte* in_;
  size_t size_;
  axis_plan<2> plan_;
};

}  // namespace

bool run_running_sum(const running_sum& work, const view& output, const view& input) {
  const size_t type = type_list<float, half, int32_t>::index(input.data_type);
  if (type == 3 || output.data_type != input.data_type) return false;
  runner(work, output, input, type).run();
  return true;
}

}  // namespace velt
