#include "kernels/reduction/gradient.h"

#include "foundation/work_split.h"
#include "kernels/arithmetic/arithmetic.h"

namespace velt {
namespace {

using work = reduction_gradient;

constexpr size_t piece = 256;
using values = std::array<float, piece>;

// f(g, q, y) for every element: from the output's gradient, the weighted element and the output.
template <class F> void each(values& g, const values& q, const values& y, F f) {
  for (size_t i = 0; i < piece; ++i) g[i] = f(g[i], q[i], y[i]);
}

void exponentiate(values& x) {
  const void* in[] = {x.data()};
  get_unary_arithmetic_kernel(VELTDataTypeFloat32, VELTArithmeticExp)->run[0](x.data(), in, piece);
}

// Turns the output's gradient into that of the weighted elements.
void differentiate(const work& w, float count, values& g, const values& q, const values& y) {
  switch (w.function) {
    case VELTReductionMax:
    case VELTReductionMin: return each(g, q, y, [](float g, float q, float y) { return q == y ? g : 0; });
    case VELTReductionMean: return each(g, q, y, [=](float g, float, float) { return g / count; });
    case VELTReductionSumSquare: return each(g, q, y, [](float g, float q, float) { return g * (q + q); });
    case VELTReductionSumLog:
      return each(g, q, y, [e = w.epsilon](float g, float q, float) { return g / (q + e); });
    case VELTReductionL1Norm: return each(g, q, y, [](float g, float q, float) { return q >= 0 ? g : -g; });
    case VELTReductionL2Norm:
      return each(g, q, y, [](float g, float q, float y) { return y == 0 ? 0 : g * q / y; });
    case VELTReductionLogSumExp:
    case VELTReductionLogSum: {
      values e;
      for (size_t i = 0; i < piece; ++i) e[i] = w.function == VELTReductionLogSum ? -y[i] : q[i] - y[i];
      exponentiate(e);
      return each(g, e, y, [](float g, float e, float) { return g * e; });
    }
    // What a single 0 hides from the product is added later.
    case VELTReductionProd: return each(g, q, y, [](float g, float q, float y) { return y == 0 ? 0 : g * y / q; });
    default: return;
  }
}

class gradient_walk {
 public:
  explicit gradient_walk(const work& w) : work_(w) {
    const view& shape = w.tensors[work::input].shape;
    for (size_t k = 0; k < shape.rank; ++k) {
      std::array<ptrdiff_t, work::operands> strides;
      for (size_t i = 0; i < work::operands; ++i) strides[i] = stride(i, k);
      nest_.add(shape.size[k], strides);
      if (w.covered >> k & 1) count_ *= static_cast<float>(shape.size[k]);
    }
    drop_units(nest_);
    sort_by_output(nest_);
    merge(nest_);
  }

  void run() const {
    const size_t all = nest_.rows();
    if (all == 0) return;
    const size_t length = nest_.rank ? nest_.size[0] : 1;
    const work_split split = split_groups(all / length, 1, length * work_.batch, work_.threads == 1);
    for_each_piece(split, 1, work_.threads, [&](range lines, size_t, size_t) {
      // The items come in order: what they give to the weights adds up.
      for (size_t item = 0; item < work_.batch; ++item)
        for_each_line(nest_, {lines.begin * length, lines.end * length}, [&](const auto& offset, size_t n) {
          for (size_t done = 0; done < n; done += piece) run_piece(item, offset, done, std::min(piece, n - done));
        });
    });
    if (work_.function == VELTReductionProd) add_hidden_products();
  }

 private:
  ptrdiff_t stride(size_t i, size_t k) const {
    const bool is_reduced = work_.covered >> k & 1 && (i == work::output || i == work::output_delta);
    const gradient_operand& operand = work_.tensors[i];
    return is_reduced || (!operand.data && i != work::input) ? 0 : operand.shape.stride[k];
  }
  float* at(size_t operand, size_t item, ptrdiff_t offset) const {
    const gradient_operand& o = work_.tensors[operand];
    return o.data ? o.data + static_cast<ptrdiff_t>(item * o.batch_stride) + offset : nullptr;
  }

  void run_piece(size_t item, const std::array<ptrdiff_t, work::operands>& offset, size_t first, size_t n) const {
    std::array<float*, work::operands> data;
    std::array<ptrdiff_t, work::operands> step;
    for (size_t i = 0; i < work::operands; ++i) {
      step[i] = nest_.rank ? nest_.stride[i][0] : 0;
      data[i] = at(i, item, offset[i] + static_cast<ptrdiff_t>(first) * step[i]);
    }
    const auto read = [&](size_t operand, float absent) {
      values result;
      result.fill(absent);
      const float* from = data[operand];
      if (!from) return result;
      if (step[operand] == 1) std::copy_n(from, n, result.begin());
      else
        for (size_t i = 0; i < n; ++i) result[i] = from[static_cast<ptrdiff_t>(i) * step[operand]];
      return result;
    };
    const values x = read(work::input, 0), w = read(work::weights, 1), y = read(work::output, 0);
    values q, g = read(work::output_delta, 0);
    for (size_t i = 0; i < piece; ++i) q[i] = x[i] * w[i];
    differentiate(work_, count_, g, q, y);
    if (float* to = data[work::input_delta])
      for (size_t i = 0; i < n; ++i, to += step[work::input_delta]) *to = w[i] * g[i] + (work_.accumulate ? *to : 0);
    if (float* to = data[work::weights_delta])
      for (size_t i = 0; i < n; ++i, to += step[work::weights_delta]) *to += x[i] * g[i];
  }

  // Where one factor alone is 0, the product of the others is its gradient.
  void add_hidden_products() const {
    loop_nest<work::operands> groups, members;
    const view& shape = work_.tensors[work::input].shape;
    for (size_t k = 0; k < shape.rank; ++k) {
      std::array<ptrdiff_t, work::operands> strides;
      for (size_t i = 0; i < work::operands; ++i) strides[i] = stride(i, k);
      (work_.covered >> k & 1 ? members : groups).add(shape.size[k], strides);
    }
    for (size_t item = 0; item < work_.batch; ++item)
      for_each_run(groups, all_rows(groups), [&](const auto& group, size_t) {
        if (*at(work::output, item, group[work::output]) != 0) return;
        float others = *at(work::output_delta, item, group[work::output_delta]);
        size_t zeros = 0;
        std::array<ptrdiff_t, work::operands> lone{};
        for_each_run(members, all_rows(members), [&](const auto& member, size_t) {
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
  loop_nest<work::operands> nest_;
  float count_ = 1;
};

}  // namespace

void run_reduction_gradient(const reduction_gradient& work) { gradient_walk(work).run(); }

}  // namespace velt
