#include "kernels/normalization/normalization.h"

#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/arithmetic/arithmetic.h"
#include "kernels/normalization/groups.h"

#include <cmath>

namespace velt {
namespace {

template <class T> T* moved(T* data, ptrdiff_t elements, size_t size) {
  using byte = std::conditional_t<std::is_const_v<T>, const std::byte, std::byte>;
  return data ? static_cast<byte*>(data) + elements * static_cast<ptrdiff_t>(size) : nullptr;
}

// What groups sum.
struct input_elements {
  const void* data;
  size_t size;
  const statistics_kernels& kernels;

  const void* at(ptrdiff_t first) const { return moved(data, first, size); }
  float sum(ptrdiff_t first, size_t n) const { return kernels.sum(at(first), n); }
  float squares(ptrdiff_t first, size_t n, float mean) const { return kernels.squares(at(first), n, mean); }
  void add_lines(float* sums, ptrdiff_t first, size_t columns, size_t lines, ptrdiff_t stride) const {
    kernels.add_lines(sums, at(first), columns, lines, stride);
  }
  void add_squares(float* sums, ptrdiff_t first, size_t columns, size_t lines, ptrdiff_t stride,
                   const float* means) const {
    kernels.add_squares(sums, at(first), columns, lines, stride, means);
  }
};

// Writes runs of results. The offsets are those of the operands in their order, then whatever else a plan has.
class result_writer {
 public:
  result_writer(const normalization& how, const normalization_tensors& t, store_normalized store)
      : how_(how), size_(element_bytes(how.type)), store_(store),
        data_{t.x.data, t.out.data, t.gamma.data, t.beta.data, t.addend.data} {}

  template <class Offsets, class IsFixed>
  void write(const Offsets& at, const IsFixed& is_fixed, normalization_operand mean, normalization_operand inverse,
             size_t n) const {
    const auto operand = [&](size_t i) { return normalization_operand{moved(data_[i], at[i], size_), is_fixed(i)}; };
    normalized_run run{moved(data_[1], at[1], size_), operand(0).data, mean, inverse, operand(2), operand(3),
                       operand(4)};
    if (how_.activation.function == 0) return store_(run, n);
    const normalization_operand addend = std::exchange(run.addend, {});
    for (size_t done = 0, some; done < n; done += some) {
      some = std::min(cached, n - done);
      store_(run, some);
      apply_bias_and_activation(how_.type, run.out, run.out, how_.activation, some, 0);
      if (addend.data) add(run.out, behind(addend, done), some);
      for (normalization_operand* each : {&run.mean, &run.inverse, &run.gamma, &run.beta}) *each = behind(*each, some);
      run.out = moved(run.out, static_cast<ptrdiff_t>(some), size_);
      run.x = moved(run.x, static_cast<ptrdiff_t>(some), size_);
    }
  }

 private:
  // Elements that are normalized, activated and added to while they are in the cache; no less than groups side by side.
  static constexpr size_t cached = 2048;

  normalization_operand behind(const normalization_operand& operand, size_t n) const {
    if (operand.is_fixed) return operand;
    return {moved(operand.data, static_cast<ptrdiff_t>(n), size_), false};
  }
  void add(void* out, const normalization_operand& addend, size_t n) const {
    const void* const inputs[] = {out, addend.data};
    get_binary_arithmetic_kernel(how_.type, VELTArithmeticAdd)->run[addend.is_fixed ? 2 : 0](out, inputs, n);
  }

  const normalization& how_;
  const size_t size_;
  const store_normalized store_;
  const std::array<void*, 5> data_;
};

}  // namespace

void normalize(const normalization& how, const normalization_tensors& t, uint32_t covered) {
  using groups_of_tensors = norm_groups<5>;
  const normalization_kernels& kernels = for_this_processor(normalizations);
  const bool is_fp32 = how.type == VELTDataTypeFloat32;
  const auto rounding = how.rounds_before_addend ? normalization_rounding::each_step
                                                 : normalization_rounding::normalized;
  const result_writer results(how, t, is_fp32 ? kernels.store_fp32 : kernels.store_fp16[size_t(rounding)]);
  const input_elements x{t.x.data, element_bytes(how.type), is_fp32 ? kernels.fp32 : kernels.fp16};
  const groups_of_tensors groups({t.x, t.out, t.gamma, t.beta, t.addend}, covered, fastest::last,
                                 how.sums_in_four_parts);
  const float share = 1 / static_cast<float>(groups.members()),
              variance_share = how.unbiased ? 1 / static_cast<float>(groups.members() - 1) : share;
  const auto inverse_deviation = [&](float squares) {
    const float variance = squares * variance_share;
    return 1 / (how.adds_epsilon_to_deviation ? std::sqrt(variance) + how.epsilon : std::sqrt(variance + how.epsilon));
  };
  groups.for_each(how.single_thread ? 1 : 0, [&](const groups_of_tensors::neighbours& some) {
    alignas(64) float means[groups_of_tensors::most], inverses[groups_of_tensors::most];
    groups.sum(x, some, means);
    for (size_t i = 0; i < some.n; ++i) means[i] *= share;
    groups.sum_squares(x, some, means, inverses);
    for (size_t i = 0; i < some.n; ++i) inverses[i] = inverse_deviation(inverses[i]);
    const bool is_fixed = groups.has_fixed_statistics();
    groups.for_each_run_of(some, [&](const auto& at, size_t n, size_t group) {
      results.write(at, [&](size_t i) { return groups.is_fixed(i); }, {means + group, is_fixed},
                    {inverses + group, is_fixed}, n);
    });
  });
}

void normalize_by(const normalization& how, const normalization_tensors& t, const view& mean, const view& inverse) {
  const normalization_kernels& kernels = for_this_processor(normalizations);
  const result_writer results(how, t,
                              how.type == VELTDataTypeFloat32 ? kernels.store_fp32 : kernels.store_fp16_from_fp16);
  loop_nest<7> nest = plan_axes<7>({t.x, t.out, t.gamma, t.beta, t.addend, mean, inverse}, 0, fastest::last).groups;
  const std::array<bool, 7> fixed = take_run(nest);
  if (nest.rows() == 0) return;
  const run_plan<7> plan{nest, fixed, split_elementwise(nest.rows(), nest.run, true, how.single_thread)};
  const size_t size = element_bytes(how.type);
  run_elements(plan, [&](const auto& at, size_t n) {
    results.write(at, [&](size_t i) { return fixed[i]; }, {moved(mean.data, at[5], size), fixed[5]},
                  {moved(inverse.data, at[6], size), fixed[6]}, n);
  });
}

}  // namespace velt
