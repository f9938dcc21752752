#include "ops/activation/classic/softmax_sets.h"

#include "foundation/memory.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "ops/activation/softmax.h"

#include <optional>

namespace velt {
namespace {

// Sets as kernels take them: fp32, some neighbours at a time. Those that aren't are brought into such a form, and the
// results back.
template <size_t N> class softmax_sets {
 public:
  // Kernels for rows want the elements of each set side by side.
  softmax_sets(uint32_t axes, const std::array<view, N>& operands, bool rows_only)
      : operands_(operands), plan_(plan_softmax<N>(operands, axes)), has_columns_(!rows_only && plan_.has_columns()) {
    const auto is_fp32 = [](const view& tensor) { return tensor.data_type == VELTDataTypeFloat32; };
    const bool overwrites = operands[0].data == operands[1].data && !views_equal(operands[0], operands[1]);
    const bool fits = plan_.has_rows() || (!rows_only && plan_.set.rank <= 1 &&
                                           (has_columns_ ? !overwrites : plan_.length() <= longest_short_row));
    if (fits && std::ranges::all_of(operands, is_fp32)) return;
    together_ = std::min(plan_.neighbours, std::clamp<size_t>(most_elements / plan_.length() / 16 * 16, 16, most_sets));
  }

  // change(sets, n, length) gets n sets of each operand and leaves its result in the first one, whose old elements are
  // there if `reads_result` is set.
  template <class F> int run(const filter_parameters& parameters, size_t threads, bool reads_result, F&& change) {
    const size_t length = plan_.length();
    plan_.divide(split_classic({plan_.sets(), 1, length, false}, true, threads).rows_per_chunk);
    if (together_ == 0) {
      run_softmax(plan_, threads, [&](const auto& first, size_t n, size_t) {
        std::array<softmax_rows_at<float>, N> sets;
        for (size_t i = 0; i < N; ++i)
          sets[i] = {static_cast<float*>(operands_[i].data) + first[i], static_cast<size_t>(plan_.step[i]),
                     plan_.set.rank ? static_cast<size_t>(plan_.set.stride[i][0]) : 1};
        change(sets, n, length);
      });
      return 0;
    }
    const work_split& split = plan_.split;
    const size_t pieces =
        ((split.rows - 1) / split.rows_per_chunk + 1) * ((plan_.neighbours - 1) / split.columns_per_chunk + 1);
    const size_t elements = together_ * length;
    const call_memory memory(parameters, pieces, N * elements * sizeof(float));
    if (!memory.data) return refuse("VELT Activation Apply: failed to allocate memory");
    run_softmax(plan_, threads, [&](std::array<ptrdiff_t, N> first, size_t n, size_t piece) {
      std::array<softmax_rows_at<float>, N> sets;
      for (size_t i = 0; i < N; ++i)
        sets[i] = {static_cast<float*>(memory.data) + (piece * N + i) * elements, has_columns_ ? 1 : length,
                   has_columns_ ? together_ : 1};
      for (size_t done = 0; done < n; done += together_) {
        const size_t some = std::min(together_, n - done);
        for (size_t i = reads_result ? 0 : 1; i < N; ++i) copy<false>(i, first[i], sets[i], some);
        change(sets, some, length);
        copy<true>(0, first[0], sets[0], some);
        for (size_t i = 0; i < N; ++i) first[i] += static_cast<ptrdiff_t>(together_) * plan_.step[i];
      }
    });
    return 0;
  }

 private:
  static constexpr size_t most_sets = 64, most_elements = 16384;      // of an operand, so that all stay in the cache

  // Between n neighbouring sets of an operand, the first of which begins there, and their place as fp32. What lies side
  // by side in the operand is converted at once.
  template <bool back> void copy(size_t i, ptrdiff_t first, const softmax_rows_at<float>& sets, size_t n) const {
    const view& tensor = operands_[i];
    const VELTNDArrayDescriptor values = values_of(tensor), fp32 = elements_of_type(VELTDataTypeFloat32);
    const auto convert = [&](ptrdiff_t place, float* floats, size_t count) {
      std::byte* const elements = element_ptr(tensor, place);
      if (back) convert_descriptor_elements(elements, values, floats, fp32, count);
      else convert_descriptor_elements(floats, fp32, elements, values, count);
    };
    loop_nest<N> places = plan_.set;
    size_t at = 0;
    if (plan_.step[i] != 1) {
      size_t run = 1;
      if (places.rank != 0 && places.stride[i][0] == 1) run = places.size[0], places.remove(0);
      const bool are_one = run == plan_.length() && plan_.step[i] == static_cast<ptrdiff_t>(run);
      if (are_one) run *= std::exchange(n, 1);
      return for_each_run(places, all_runs(places), [&](const auto& offset, size_t) {
        for (size_t r = 0; r < n; ++r)
          convert(first + offset[i] + static_cast<ptrdiff_t>(r) * plan_.step[i], sets.data + r * sets.row_stride + at,
                  run);
        at += run;
      });
    }
    if (!has_columns_ && places.rank == 1 && tensor.data_type == VELTDataTypeFloat32) {
      float* const columns = static_cast<float*>(tensor.data) + first;
      const auto stride = static_cast<size_t>(places.stride[i][0]);
      if (back) return transpose_2d(sizeof(float), plan_.length(), n, sets.data, sets.row_stride, columns, stride);
      return transpose_2d(sizeof(float), n, plan_.length(), columns, stride, sets.data, sets.row_stride);
    }
    // Columns that are to be rows are turned, a line of memory of each at a time.
    constexpr size_t line = 16;
    float turned[line][most_sets];
    for_each_run(places, all_runs(places), [&](const auto& offset, size_t) {
      const size_t k = at % line, all = std::min(line, plan_.length() - (at - k));
      float* const rows = sets.data + (at - k);
      if (back && !has_columns_ && k == 0)
        transpose_2d(sizeof(float), all, n, rows, sets.row_stride, turned, most_sets);
      convert(first + offset[i], has_columns_ ? sets.data + at * sets.stride : turned[k], n);
      if (!back && !has_columns_ && k + 1 == all)
        transpose_2d(sizeof(float), n, all, turned, most_sets, rows, sets.row_stride);
      ++at;
    });
  }

  const std::array<view, N> operands_;
  softmax_plan<N> plan_;
  const bool has_columns_;
  size_t together_ = 0;                        // sets that are brought into form at a time; 0: none has to be
};

softmax_kind kind_of(const VELTActivation& activation) {
  return activation.function == VELTActivationFunctionLogSoftmax ? softmax_kind::log_softmax : softmax_kind::softmax;
}

}  // namespace

int apply_softmax(const VELTActivation& activation, uint32_t axes, const std::array<view, 2>& operands,
                  const filter_parameters& parameters, size_t threads) {
  const softmax_kind kind = kind_of(activation);
  const auto change = [&](const auto& sets, size_t n, size_t length) {
    const auto& [out, in] = sets;
    softmax_each_row(VELTDataTypeFloat32, kind, {out.data, out.row_stride, out.stride},
                     {in.data, in.row_stride, in.stride}, n, length);
  };
  return softmax_sets<2>(axes, operands, false).run(parameters, threads, false, change);
}

int apply_softmax_backward(const VELTActivation& activation, uint32_t axes, const softmax_gradient& gradient,
                           const filter_parameters& parameters, size_t threads) {
  const auto change = [&](const auto& sets, size_t n, size_t length) {
    const auto step = [&](size_t i) { return static_cast<ptrdiff_t>(sets[i].row_stride); };
    activation_backward_operands first;
    first.in_delta = sets[0].data;
    first.out_delta = sets[1].data;
    (gradient.forward_is_input ? first.in : first.out) = sets[2].data;
    first.accumulate = gradient.accumulate;
    softmax_rows_backward(kind_of(activation), first, {n, step(2), step(1), step(0)}, length);
  };
  return softmax_sets<3>(axes, gradient.operands, true).run(parameters, threads, gradient.accumulate, change);
}

}  // namespace velt
