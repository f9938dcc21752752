#include "kernels/reduction/gradient.h"

#include "foundation/work_split.h"

namespace velt {
namespace {

using work = reduction_gradient;

class gradient_walk {
 public:
  explicit gradient_walk(const work& w)
      : work_(w), function_(*find_reduction_function(w.function)),
        run_lines_(for_this_processor(reduction_gradients_of).of[static_cast<size_t>(function_.slope)]) {
    const view& shape = w.tensors[work::input].shape;
    for (size_t k = 0; k < shape.rank; ++k) {
      lines_.add(shape.size[k], strides(k));
      if (w.covered >> k & 1) count_ *= static_cast<float>(shape.size[k]);
    }
    if (!w.tensors[work::weights_delta].data) {
      // Nothing adds up over the items: they are one more dimension.
      std::array<ptrdiff_t, work::operands> strides;
      for (size_t i = 0; i < work::operands; ++i)
        strides[i] = w.tensors[i].data ? static_cast<ptrdiff_t>(w.tensors[i].batch_stride) : 0;
      // The input tells the order, even where it isn't read.
      if (!w.tensors[work::input].data) strides[work::input] = strides[work::input_delta];
      lines_.add(std::exchange(items_, 1), strides);
    }
    drop_units(lines_);
    sort_by_output(lines_);
    merge(lines_);
    if (lines_.rank == 0) return;
    length_ = lines_.size[0];
    for (size_t i = 0; i < work::operands; ++i) step_[i] = lines_.stride[i][0];
    lines_.remove(0);
  }

  void run() const {
    if (lines_.run_count() == 0) return;
    const work_split split = split_groups(lines_.run_count(), length_, items_, work_.threads == 1);
    for_each_chunk(split, length_, work_.threads, [&](range rows, size_t column, size_t n) {
      // The items come in order: what they give to the weights adds up.
      for (size_t item = 0; item < items_; ++item)
        for_each_inner_loop(lines_, rows, [&](offsets at, size_t count) {
          for (size_t i = 0; i < work::operands; ++i) at[i] += static_cast<ptrdiff_t>(column) * step_[i];
          if (has_runs()) return run_lines(item, at, n, count);
          for (; count != 0; --count) {
            run_apart(item, at, n);
            for (size_t i = 0; i < work::operands; ++i) at[i] += line_step(i);
          }
        });
    });
    if (function_.slope == reduction_slope::other_factors) add_hidden_products();
  }

 private:
  using offsets = std::array<ptrdiff_t, work::operands>;

  // Of all operands along a dimension.
  offsets strides(size_t k) const {
    offsets found{};
    for (size_t i = 0; i < work::operands; ++i)
      if ((work_.tensors[i].data || i == work::input) && !(work_.covered >> k & 1 && is_result(i)))
        found[i] = work_.tensors[i].shape.stride[k];
    return found;
  }
  static bool is_result(size_t i) { return i == work::output || i == work::output_delta; }
  ptrdiff_t line_step(size_t i) const { return lines_.rank ? lines_.stride[i][0] : 0; }
  float* at(size_t operand, size_t item, ptrdiff_t offset) const {
    const gradient_operand& o = work_.tensors[operand];
    return o.data ? o.data + static_cast<ptrdiff_t>(item * o.batch_stride) + offset : nullptr;
  }

  // Whether lines are what the kernels want: neighbours, and results that follow each other or stand still.
  bool has_runs() const {
    for (size_t i = 0; i < work::operands; ++i)
      if (work_.tensors[i].data && length_ > 1 && step_[i] != 1 && !(is_result(i) && step_[work::output_delta] == 0))
        return false;
    return true;
  }

  void call(const std::array<gradient_lines::operand, work::operands>& o, bool results_vary, size_t n,
            size_t lines) const {
    run_lines_({o[work::input], o[work::weights], o[work::output], o[work::output_delta], o[work::input_delta],
                o[work::weights_delta], results_vary, work_.accumulate,
                function_.finish == reduction_finish::mean ? count_ : work_.epsilon, n, lines});
  }
  void run_lines(size_t item, const offsets& first, size_t n, size_t lines) const {
    std::array<gradient_lines::operand, work::operands> operands;
    for (size_t i = 0; i < work::operands; ++i) operands[i] = {at(i, item, first[i]), line_step(i)};
    call(operands, step_[work::output_delta] != 0, n, lines);
  }
  // A line whose elements lie apart, by copies of some of them.
  void run_apart(size_t item, const offsets& first, size_t n) const {
    constexpr size_t piece = 256;
    float copies[work::operands][piece];
    for (size_t done = 0, some; done < n; done += some) {
      some = std::min(piece, n - done);
      std::array<gradient_lines::operand, work::operands> operands;
      std::array<float*, work::operands> data;
      for (size_t i = 0; i < work::operands; ++i) {
        data[i] = at(i, item, first[i] + static_cast<ptrdiff_t>(done) * step_[i]);
        if (!data[i]) continue;
        operands[i].data = copies[i];
        for (size_t k = 0; k < some; ++k) copies[i][k] = data[i][static_cast<ptrdiff_t>(k) * step_[i]];
      }
      call(operands, true, some, 1);
      for (const size_t i : {work::input_delta, work::weights_delta})
        for (size_t k = 0; data[i] && k < some; ++k) data[i][static_cast<ptrdiff_t>(k) * step_[i]] = copies[i][k];
    }
  }

  // Where one factor alone is 0, the product of the others is its gradient.
  void add_hidden_products() const {
    loop_nest<work::operands> groups, members;
    const view& shape = work_.tensors[work::input].shape;
    for (size_t k = 0; k < shape.rank; ++k)
      (work_.covered >> k & 1 ? members : groups).add(shape.size[k], strides(k));
    for (size_t item = 0; item < work_.batch; ++item)
      for_each_run(groups, all_runs(groups), [&](const auto& group, size_t) {
        if (*at(work::output, item, group[work::output]) != 0) return;
        float others = *at(work::output_delta, item, group[work::output_delta]);
        size_t zeros = 0;
        std::array<ptrdiff_t, work::operands> lone{};
        for_each_run(members, all_runs(members), [&](const auto& member, size_t) {
          if (zeros > 1) return;
          const float* w = at(work::weights, item, group[work::weights] + member[work::weights]);
          const float q = *at(work::input, item, group[work::input] + member[work::input]) * (w ? *w : 1);
          if (q != 0) others *= q;
          else if (++zeros == 1)
            for (size_t i = 0; i < work::operands; ++i) lone[i] = group[i] + member[i];
        });
        if (zeros != 1) return;
        const float* w = at(work::weights, item, lone[work::weights]);
        if (float* dx = at(work::input_delta, item, lone[work::input_delta])) *dx += (w ? *w : 1) * others;
        if (float* dw = at(work::weights_delta, item, lone[work::weights_delta]))
          *dw += *at(work::input, item, lone[work::input]) * others;
      });
  }

  const work& work_;
  const reduction_function& function_;
  void (*const run_lines_)(const gradient_lines&);
  size_t items_ = work_.batch;     // that are walked one after another
  loop_nest<work::operands> lines_;
  size_t length_ = 1;              // of a line, whose elements lie `step_` apart
  offsets step_{};
  float count_ = 1;
};

}  // namespace

void run_reduction_gradient(const reduction_gradient& work) { gradient_walk(work).run(); }

}  // namespace velt
