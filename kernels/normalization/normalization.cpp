#include "kernels/normalization/normalization.h"

#include "foundation/axis_plan.h"
#include "foundation/element.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"
#include "kernels/arithmetic/arithmetic.h"
#include "kernels/normalization/kernel_tables.h"

#include <cmath>

namespace velt {
namespace {

// The places of operands in a nest.
enum operand : size_t { at_x, at_out, at_gamma, at_beta, at_addend, at_mean, at_inverse };

template <class T> T* moved(T* data, ptrdiff_t elements, size_t size) {
  using byte = std::conditional_t<std::is_const_v<T>, const std::byte, std::byte>;
  return data ? static_cast<byte*>(data) + elements * static_cast<ptrdiff_t>(size) : nullptr;
}

template <size_t N> std::array<ptrdiff_t, N> sum_of(std::array<ptrdiff_t, N> a, const std::array<ptrdiff_t, N>& b) {
  for (size_t i = 0; i < N; ++i) a[i] += b[i];
  return a;
}

// Elements that are normalized, activated and added to while they are in the cache.
constexpr size_t cached_elements = 2048;
// Sums of so many columns are kept at once.
constexpr size_t cached_columns = 1 << 16, most_columns = 1024, least_columns = 256;

class normalizer {
 public:
  normalizer(const normalization& how, const normalization_tensors& tensors)
      : how_(how), size_(element_bytes(how.type)),
        data_{tensors.x.data, tensors.out.data, tensors.gamma.data, tensors.beta.data, tensors.addend.data},
        kernels_(for_this_processor(normalizations)),
        statistics_(is_fp32() ? kernels_.fp32 : kernels_.fp16),
        store_(is_fp32() ? kernels_.store_fp32
                         : kernels_.store_fp16[static_cast<size_t>(how.rounds_before_addend
                                                                       ? normalization_rounding::each_step
                                                                       : normalization_rounding::normalized)]) {}

  void by_groups(const axis_plan<5>& plan) {
    auto [groups, members] = plan;
    count_ = members.rows();
    if (groups.rows() == 0 || count_ == 0) return;
    mean_factor_ = 1 / static_cast<float>(count_);
    variance_factor_ = how_.unbiased ? 1 / static_cast<float>(count_ - 1) : mean_factor_;
    fixed_ = take_run(members);
    if (members.run == 1 && groups.rank && groups.stride[at_x][0] == 1) {
      fixed_ = take_run(groups);
      return columns(groups, members);
    }
    for_each_piece(split_groups(groups.rows(), 1, count_, how_.single_thread), 1, 0, [&](range rows, size_t, size_t) {
      for_each_run(groups, rows, [&](const auto& group, size_t) { one_group(group, members); });
    });
  }

  void by_given(loop_nest<7> nest, const view& mean, const view& inverse) {
    const std::array<bool, 7> fixed = take_run(nest);
    if (nest.rows() == 0) return;
    std::copy_n(fixed.begin(), fixed_.size(), fixed_.begin());
    if (!is_fp32()) store_ = kernels_.store_fp16_from_fp16;
    const run_plan<7> plan{nest, fixed, split_elementwise(nest.rows(), nest.run, true, how_.single_thread)};
    run_elements(plan, [&](const auto& offset, size_t n) {
      std::array<ptrdiff_t, 5> at;
      std::copy_n(offset.begin(), at.size(), at.begin());
      store(at, {moved(mean.data, offset[at_mean], size_), fixed[at_mean]},
            {moved(inverse.data, offset[at_inverse], size_), fixed[at_inverse]}, n);
    });
  }

 private:
  using offsets = std::array<ptrdiff_t, 5>;

  bool is_fp32() const { return how_.type == VELTDataTypeFloat32; }
  const void* x_at(ptrdiff_t offset) const { return moved(data_[at_x], offset, size_); }

  float inverse_deviation(float squares) const {
    const float variance = squares * variance_factor_;
    return how_.adds_epsilon_to_deviation ? 1 / (std::sqrt(variance) + how_.epsilon)
                                          : 1 / std::sqrt(variance + how_.epsilon);
  }

  // --- Members in rows ---

  void one_group(const offsets& group, const loop_nest<5>& members) const {
    float sum = 0, squares = 0;
    for_each_run(members, all_rows(members), [&](const auto& at, size_t n) {
      sum += statistics_.sum(x_at(group[at_x] + at[at_x]), n);
    });
    const float mean = sum * mean_factor_;
    for_each_run(members, all_rows(members), [&](const auto& at, size_t n) {
      squares += statistics_.squares(x_at(group[at_x] + at[at_x]), n, mean);
    });
    const float inverse = inverse_deviation(squares);
    for_each_run(members, all_rows(members),
                 [&](const auto& at, size_t n) { store(sum_of(group, at), {&mean, true}, {&inverse, true}, n); });
  }

  // --- Groups side by side, their members in lines ---

  void columns(const loop_nest<5>& groups, const loop_nest<5>& members) const {
    // Few enough to stay in the cache with all their members.
    size_t width = std::clamp(cached_columns / count_ / 64 * 64, least_columns, most_columns);
    if (how_.sums_in_four_parts && groups.run == 5) width = 4;
    const work_split split = split_groups(groups.rows(), groups.run, count_, how_.single_thread);
    for_each_piece(split, groups.run, 0, [&](range rows, size_t column, size_t count) {
      for_each_run(groups, rows, [&](offsets group, size_t) {
        for (size_t i = 0; i < group.size(); ++i)
          if (!fixed_[i]) group[i] += static_cast<ptrdiff_t>(column);
        for (size_t done = 0, n; done < count; done += n) {
          n = std::min(width, count - done);
          some_columns(group, members, n, how_.sums_in_four_parts && groups.run >= 4 && (groups.run != 5 || n == 4));
          for (size_t i = 0; i < group.size(); ++i)
            if (!fixed_[i]) group[i] += static_cast<ptrdiff_t>(n);
        }
      });
    });
  }

  void some_columns(const offsets& group, const loop_nest<5>& members, size_t n, bool four_parts) const {
    alignas(64) float mean[most_columns], inverse[most_columns];
    add_up(mean, group, members, n, four_parts, [&](float* sums, const void* x, size_t lines, ptrdiff_t stride) {
      statistics_.add_lines(sums, x, n, lines, stride);
    });
    for (size_t c = 0; c < n; ++c) mean[c] *= mean_factor_;
    add_up(inverse, group, members, n, four_parts, [&](float* sums, const void* x, size_t lines, ptrdiff_t stride) {
      statistics_.add_squares(sums, x, n, lines, stride, mean);
    });
    for (size_t c = 0; c < n; ++c) inverse[c] = inverse_deviation(inverse[c]);
    for_each_run(members, all_rows(members),
                 [&](const auto& at, size_t) { store(sum_of(group, at), {mean, false}, {inverse, false}, n); });
  }

  // add(sums, first line, lines, stride) for all lines, in order; or for every fourth line, and then for those left.
  template <class Add>
  void add_up(float* sums, const offsets& group, const loop_nest<5>& members, size_t n, bool four_parts,
              const Add& add) const {
    const size_t padded = (n + 7) / 8 * 8;
    const ptrdiff_t stride = members.rank ? members.stride[at_x][0] : 0;
    std::fill_n(sums, padded, 0.0f);
    for_each_line(members, all_rows(members), [&](const auto& at, size_t lines) {
      ptrdiff_t first = group[at_x] + at[at_x];
      if (four_parts && lines >= 4) {
        alignas(64) float parts[4][most_columns];
        for (ptrdiff_t k = 0; k < 4; ++k) {
          std::fill_n(parts[k], padded, 0.0f);
          add(parts[k], x_at(first + k * stride), lines / 4, 4 * stride);
        }
        for (size_t c = 0; c < n; ++c) sums[c] += (parts[0][c] + parts[1][c]) + (parts[2][c] + parts[3][c]);
        first += static_cast<ptrdiff_t>(lines / 4 * 4) * stride;
        lines %= 4;
      }
      add(sums, x_at(first), lines, stride);
    });
  }

  // --- Results ---

  void store(const offsets& at, normalization_operand mean, normalization_operand inverse, size_t n) const {
    normalized_run run{moved(data_[at_out], at[at_out], size_), x_at(at[at_x]), mean, inverse,
                       operand_at(at_gamma, at), operand_at(at_beta, at), operand_at(at_addend, at)};
    if (how_.activation.function == 0) return store_(run, n);
    const normalization_operand addend = std::exchange(run.addend, {});
    for (size_t done = 0, some; done < n; done += some) {
      some = std::min(cached_elements, n - done);
      store_(run, some);
      apply_bias_and_activation(how_.type, run.out, run.out, how_.activation, some, 0);
      if (addend.data) add(run.out, addend, done, some);
      for (normalization_operand* each : {&run.mean, &run.inverse, &run.gamma, &run.beta}) *each = behind(*each, some);
      run.out = moved(run.out, static_cast<ptrdiff_t>(some), size_);
      run.x = moved(run.x, static_cast<ptrdiff_t>(some), size_);
    }
  }
  normalization_operand behind(const normalization_operand& operand, size_t n) const {
    if (operand.is_fixed) return operand;
    return {moved(operand.data, static_cast<ptrdiff_t>(n), size_), false};
  }
  void add(void* out, const normalization_operand& addend, size_t first, size_t n) const {
    const void* const inputs[] = {out, behind(addend, first).data};
    get_binary_arithmetic_kernel(how_.type, VELTArithmeticAdd)->run[addend.is_fixed ? 2 : 0](out, inputs, n);
  }
  normalization_operand operand_at(size_t i, const offsets& at) const {
    return {moved(data_[i], at[i], size_), fixed_[i]};
  }

  const normalization& how_;
  const size_t size_;
  const std::array<void*, 5> data_;
  const normalization_kernels& kernels_;
  const statistics_kernels& statistics_;
  store_normalized store_;
  std::array<bool, 5> fixed_{};
  size_t count_ = 0;                           // members of a group
  float mean_factor_ = 0, variance_factor_ = 0;
};

}  // namespace

void normalize(const normalization& how, const normalization_tensors& t, uint32_t covered) {
  normalizer(how, t).by_groups(plan_axes<5>({t.x, t.out, t.gamma, t.beta, t.addend}, covered, fastest::last));
}

void normalize_by(const normalization& how, const normalization_tensors& t, const view& mean,
                  const view& inverse) {
  const auto plan = plan_axes<7>({t.x, t.out, t.gamma, t.beta, t.addend, mean, inverse}, 0, fastest::last);
  normalizer(how, t).by_given(plan.groups, mean, inverse);
}

}  // namespace velt
