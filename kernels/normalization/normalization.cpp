#include "kernels/normalization/normalization.h"

#include "foundation/element.h"
#include "kernels/activation/activation.h"
#include "kernels/arithmetic/arithmetic.h"
#include "kernels/data_movement/streaming.h"
#include "kernels/normalization/groups.h"
#include "kernels/normalization/input_elements.h"

#include <limits>

namespace velt {
namespace {

template <class T> T* moved(T* data, ptrdiff_t elements, size_t size) {
  using byte = std::conditional_t<std::is_const_v<T>, const std::byte, std::byte>;
  return data ? static_cast<byte*>(data) + elements * static_cast<ptrdiff_t>(size) : nullptr;
}

// Writes runs of results. The offsets are those of the operands in their order, then whatever else a plan has.
class result_writer {
 public:
  // `most`: of results that are bounded by 0 below.
  result_writer(const normalization& how, const normalization_tensors& t, store_normalized store, float most = 0)
      : how_(how), size_(element_bytes(how.type)), store_(store), most_(most),
        data_{t.x.data, t.out.data, t.gamma.data, t.beta.data, t.addend.data},
        streams_(!how.single_thread && t.out.data != t.x.data && t.out.data != t.addend.data &&
                 leaves_caches(element_count(t.out) * size_, 0)),
        stream_(for_this_processor(stream_bytes)) {}

  template <class Offsets, class IsFixed>
  void write(const Offsets& at, const IsFixed& is_fixed, normalization_operand mean, normalization_operand inverse,
             size_t n) const {
    const auto operand = [&](size_t i) { return normalization_operand{moved(data_[i], at[i], size_), is_fixed(i)}; };
    normalized_run run{moved(data_[1], at[1], size_), operand(0).data, mean, inverse, operand(2), operand(3),
                       operand(4), 0, most_};
    const bool streams = streams_ && n * size_ >= shortest_stream;
    if (how_.activation.function == 0 && !streams) return store_(run, n);
    for (size_t done = 0, some; done < n; done += some) {
      some = std::min(elements_to_line(run.out), n - done);
      alignas(64) std::byte results[block];
      void* const place = std::exchange(run.out, streams ? results : run.out);
      finish(run, some);
      if (streams) stream_(static_cast<std::byte*>(place), results, some * size_);
      for (normalization_operand* each : {&run.mean, &run.inverse, &run.gamma, &run.beta, &run.addend})
        if (!each->is_fixed) each->data = moved(each->data, static_cast<ptrdiff_t>(some), size_);
      run.out = moved(place, static_cast<ptrdiff_t>(some), size_);
      run.x = moved(run.x, static_cast<ptrdiff_t>(some), size_);
    }
  }
  // Makes sure that other threads see what was written.
  void publish() const {
    if (streams_) _mm_sfence();
  }

 private:
  // Bytes that are normalized, activated and added to while they are in the cache.
  static constexpr size_t block = 4096, shortest_stream = 512;

  // The elements of a block that ends where a line of memory does.
  size_t elements_to_line(const void* out) const { return (block - reinterpret_cast<uintptr_t>(out) % 64) / size_; }

  void finish(normalized_run run, size_t n) const {
    if (how_.activation.function == 0) return store_(run, n);
    const normalization_operand addend = std::exchange(run.addend, {});
    store_(run, n);
    apply_bias_and_activation(how_.type, run.out, run.out, how_.activation, n, 0);
    const void* const inputs[] = {run.out, addend.data};
    if (addend.data)
      get_binary_arithmetic_kernel(how_.type, VELTArithmeticAdd)->run[addend.is_fixed ? 2 : 0](run.out, inputs, n);
  }

  const normalization& how_;
  const size_t size_;
  const store_normalized store_;
  const float most_;
  const std::array<void*, 5> data_;
  const bool streams_;
  const stream_kernel stream_;
};

// The largest result of activations that only cut results off, at 0 and there; 0 for all others.
float bound_of(const VELTActivation& activation) {
  switch (activation.function) {
    case VELTActivationFunctionReLU: return std::numeric_limits<float>::infinity();
    case VELTActivationFunctionReLU6: return 6;
    default: return 0;
  }
}

using groups_of_tensors = norm_groups<5>;

// Groups that are rows, with nothing to do behind them.
void normalize_whole_rows(const normalization& how, const normalization_tensors& t, const groups_of_tensors& groups,
                          const group_statistics& statistics) {
  const row_kernels& kernels = for_this_processor(normalized_rows_of);
  const auto normalize_rows = how.type == VELTDataTypeFloat32 ? kernels.fp32 : kernels.fp16;
  const size_t size = element_bytes(how.type);
  const bool streams = !how.single_thread && t.out.data != t.x.data && leaves_caches(element_count(t.out) * size, 0);
  const auto normalize_some = [&](const groups_of_tensors::neighbours& some) {
    const auto at = [&](const view& tensor, size_t i) { return moved(tensor.data, some.first[i], size); };
    normalize_rows({at(t.out, 1), at(t.x, 0), groups.stride(1), groups.stride(0), some.n, groups.members(),
                    {at(t.gamma, 2), groups.is_fixed(2)}, {at(t.beta, 3), groups.is_fixed(3)}, statistics, streams});
  };
  groups.for_each(how.single_thread ? 1 : 0, normalize_some, true);
}

}  // namespace

void normalize(const normalization& how, const normalization_tensors& t, uint32_t covered) {
  const groups_of_tensors groups({t.x, t.out, t.gamma, t.beta, t.addend}, covered, fastest::last,
                                 how.sums_in_four_parts);
  const float share = 1 / static_cast<float>(groups.members());
  const group_statistics statistics{share, how.unbiased ? 1 / static_cast<float>(groups.members() - 1) : share,
                                    how.epsilon, how.adds_epsilon_to_deviation};
  if (groups.are_single_rows() && groups.stride(2) == 0 && groups.stride(3) == 0 && !t.addend.data &&
      how.activation.function == 0)
    return normalize_whole_rows(how, t, groups, statistics);

  const normalization_kernels& kernels = for_this_processor(normalizations);
  const bool is_fp32 = how.type == VELTDataTypeFloat32;
  const auto rounding = how.rounds_before_addend ? normalization_rounding::each_step
                                                 : normalization_rounding::normalized;
  const float most = is_fp32 && !t.addend.data ? bound_of(how.activation) : 0;
  normalization without_activation = how;
  without_activation.activation = {};
  const result_writer results(most > 0 ? without_activation : how, t,
                              most > 0  ? kernels.bounded_fp32
                              : is_fp32 ? kernels.store_fp32
                                        : kernels.store_fp16[size_t(rounding)],
                              most);
  const float_tensor in(elements_of_type(how.type), t.x.data);
  const input_elements x(in);
  groups.for_each(how.single_thread ? 1 : 0, [&](const groups_of_tensors::neighbours& some) {
    alignas(64) float means[groups_of_tensors::most], inverses[groups_of_tensors::most];
    groups.sum(x, some, means);
    for (size_t i = 0; i < some.n; ++i) means[i] = statistics.mean(means[i]);
    groups.sum_squares(x, some, means, inverses);
    for (size_t i = 0; i < some.n; ++i) inverses[i] = statistics.inverse_deviation(inverses[i]);
    const bool is_fixed = groups.has_fixed_statistics();
    groups.for_each_run_of(some, [&](const auto& at, size_t n, size_t group) {
      results.write(at, [&](size_t i) { return groups.is_fixed(i); }, {means + group, is_fixed},
                    {inverses + group, is_fixed}, n);
    });
    results.publish();
  });
}

void normalize_by(const normalization& given, const normalization_tensors& t, const view& mean, const view& inverse) {
  const normalization_kernels& kernels = for_this_processor(normalizations);
  const bool is_fp32 = given.type == VELTDataTypeFloat32;
  store_normalized store = is_fp32 ? kernels.store_fp32 : kernels.store_fp16_from_fp16;
  // The usual activations are done on the way: images may have thousands of small planes.
  normalization how = given;
  const float most = bound_of(given.activation);
  if (most > 0 && !t.addend.data) {
    store = is_fp32 ? kernels.bounded_fp32 : kernels.bounded_fp16_from_fp16;
    how.activation = {};
  }
  const result_writer results(how, t, store, most);
  loop_nest<7> nest = plan_axes<7>({t.x, t.out, t.gamma, t.beta, t.addend, mean, inverse}, 0, fastest::last).groups;
  const std::array<bool, 7> fixed = take_run(nest);
  if (nest.rows() == 0) return;
  work_split split = undivided(nest.rows(), nest.run);
  split.single_thread = how.single_thread;
  // Layers follow each other in small networks: half as many elements are worth sharing.
  split.parallel = !how.single_thread && nest.rows() * nest.run >= least_shared_elements / 2;
  const run_plan<7> plan{nest, fixed, split};
  const size_t size = element_bytes(how.type);
  run_elements(plan, [&](const auto& at, size_t n) {
    results.write(at, [&](size_t i) { return fixed[i]; }, {moved(mean.data, at[5], size), fixed[5]},
                  {moved(inverse.data, at[6], size), fixed[6]}, n);
    results.publish();
  });
}

void channel_normalization::apply(size_t channel, float* x, size_t n, ptrdiff_t first) const {
  const normalization_kernels& kernels = for_this_processor(normalizations);
  const float most = bound_of(activation);
  const auto own = [&](const float* values) { return normalization_operand{values ? values + channel : nullptr}; };
  (most > 0 ? kernels.bounded_fp32 : kernels.store_fp32)(
      {x, x, own(mean), own(inverse), own(gamma), own(beta), {addend ? addend + first : nullptr, !addend}, 0, most}, n);
  if (activation.function != 0 && most == 0) apply_bias_and_activation(VELTDataTypeFloat32, x, x, activation, n, 0);
}

}  // namespace velt
