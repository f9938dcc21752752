#include "kernels/normalization/normalization.h"

#include "foundation/element.h"
#include "foundation/inner_loops.h"
#include "foundation/input_packer.h"
#include "kernels/activation/activation.h"
#include "kernels/arithmetic/arithmetic.h"
#include "kernels/data_movement/streaming.h"
#include "kernels/normalization/input_elements.h"
#include "kernels/normalization/layer.h"

#include <limits>

namespace velt {
namespace {

template <class T> T* moved(T* data, ptrdiff_t elements, size_t size) {
  using byte = std::conditional_t<std::is_const_v<T>, const std::byte, std::byte>;
  return data ? static_cast<byte*>(data) + elements * static_cast<ptrdiff_t>(size) : nullptr;
}

// The largest result of activations that only cut results off, at 0 and there; 0 for all others.
float bound_of(const VELTActivation& activation) {
  switch (activation.function) {
    case VELTActivationFunctionReLU: return std::numeric_limits<float>::infinity();
    case VELTActivationFunctionReLU6: return 6;
    default: return 0;
  }
}

constinit const normalization_layer no_layer;
using neighbours = normalized_groups::neighbours;

// Writes runs of results.
class result_writer {
 public:
  // The usual activations are done on the way where statistics have the type of all else (`has_one_type`): images may
  // have thousands of small planes. Otherwise they are fp32.
  result_writer(const normalization& how, const normalization_data& data, size_t elements, store_normalized store,
                bool has_one_type, const normalization_layer& layer = no_layer)
      : activation_(how.activation), type_(how.type), size_(element_bytes(how.type)),
        statistic_size_(has_one_type ? size_ : sizeof(float)),
        most_(has_one_type && !data[at_addend] ? bound_of(how.activation) : 0), store_(store), data_(data),
        streams_(how.threads != 1 && data[at_out] != data[at_x] && data[at_out] != data[at_addend] &&
                 leaves_caches(elements * size_, 0)),
        stream_(for_this_processor(stream_bytes)), layer_(layer), converts_(layer.converts()) {
    if (most_ > 0) activation_ = {};
  }

  // Runs of n elements whose operands are `step` apart; the statistics say their own steps.
  template <class Offsets, class IsFixed>
  void write(Offsets at, const Offsets& step, const IsFixed& is_fixed, normalization_operand mean,
             normalization_operand inverse, size_t n, size_t runs) const {
    const auto operand = [&](size_t i) {
      return normalization_operand{moved(data_[i], at[i], size_), is_fixed(i), step[i]};
    };
    const size_t together = stores_only(n) ? runs : converts_ ? converted_together(step, n) : 1;
    for (size_t some; runs != 0; runs -= some) {
      some = std::min(runs, together);
      normalized_runs all{moved(data_[at_out], at[at_out], size_), operand(at_x).data, mean, inverse, operand(at_gamma),
                          operand(at_beta), operand(at_addend), most_, some, step[at_out], step[at_x],
                          moved(data_[at_normal], at[at_normal], size_), step[at_normal]};
      converts_ ? convert(at, step, is_fixed, all, n) : write(all, n);
      const auto passed = static_cast<ptrdiff_t>(some);
      for (size_t i = 0; i < at.size(); ++i) at[i] += passed * step[i];
      for (normalization_operand* each : {&mean, &inverse})
        each->data = moved(each->data, passed * each->step, statistic_size_);
    }
  }
  // Of plain tensors, wherever the operands of one run lie; or of several runs, when they are only stored.
  void write(const normalized_runs& all, size_t n) const {
    if (stores_only(n)) return store_(all, n);       // not a copy: small planes would wait for that
    normalized_runs run = all;
    const bool streams = this->streams(n);
    for (size_t done = 0, some; done < n; done += some) {
      some = std::min(elements_to_line(run.out), n - done);
      alignas(64) std::byte results[block];
      void* const place = std::exchange(run.out, streams ? results : run.out);
      finish(run, some);
      if (streams) stream_(static_cast<std::byte*>(place), results, some * size_);
      run.out = place;
      advance(run, some);
    }
  }
  // Rows of a table with a few columns, as long runs. `fixed` tells what stands still during a row.
  void write_joined(const loop_nest<norm_operands>& nest, const std::array<bool, norm_operands>& fixed,
                    const normalization_data& data, range rows) const {
    const size_t run = nest.run_length;
    // Whole runs and whole registers, where only time depends on it: all operands stay aligned.
    constexpr size_t most = input_packer::max_elements;
    const size_t together = stores_only(most) ? most / (16 * run) * (16 * run) : most;
    input_packer inputs[norm_operands];
    for (size_t i = 0; i < norm_operands; ++i)
      if (data[i]) inputs[i].load(nest, i, fixed[i], data[i], i == at_mean || i == at_inverse ? statistic_size_ : size_);
    for (size_t at = rows.begin * run, n; at < rows.end * run; at += n) {
      n = std::min(rows.end * run - at, together);
      const auto operand = [&](size_t i) {
        return data[i] ? normalization_operand{inputs[i].at(at, n), false} : normalization_operand{};
      };
      write({moved(data[at_out], static_cast<ptrdiff_t>(at), size_), operand(at_x).data, operand(at_mean),
             operand(at_inverse), operand(at_gamma), operand(at_beta), operand(at_addend), most_}, n);
    }
  }
  bool joins(const loop_nest<norm_operands>& nest) const {
    return has_short_runs(nest, 128 / size_) && nest.stride[at_out] == nest.stride[at_x] && !converts_ &&
           !data_[at_normal];
  }
  // Whether nothing happens to runs of n results once they are stored.
  bool stores_only(size_t n) const {
    const bool is_near = !data_[at_normal] || n * size_ <= block;       // while the second result is written
    return !converts_ && activation_.function == 0 && !streams(n) && is_near;
  }
  // Makes sure that other threads see what was written.
  void publish() const {
    if (streams_) _mm_sfence();
  }

 private:
  // Bytes that are normalized, activated and added to while they are in the cache.
  static constexpr size_t block = 4096, shortest_stream = 512;

  bool streams(size_t n) const { return streams_ && n * size_ >= shortest_stream; }

  // The elements of a block that ends where a line of memory does.
  size_t elements_to_line(const void* out) const { return (block - reinterpret_cast<uintptr_t>(out) % 64) / size_; }

  void advance(normalized_runs& run, size_t n) const {
    const auto elements = static_cast<ptrdiff_t>(n);
    for (normalization_operand* each : {&run.mean, &run.inverse})
      if (!each->is_fixed) each->data = moved(each->data, elements, statistic_size_);
    for (normalization_operand* each : {&run.gamma, &run.beta, &run.addend})
      if (!each->is_fixed) each->data = moved(each->data, elements, size_);
    run.x = moved(run.x, elements, size_);
    for (void** each : {&run.out, &run.normal}) *each = moved(*each, elements, size_);
  }

  void finish(const normalized_runs& all, size_t n) const {
    if (activation_.function == 0) return store_(all, n);
    normalized_runs run = all;
    const normalization_operand addend = std::exchange(run.addend, {});
    store_(run, n);
    apply_bias_and_activation(type_, run.out, run.out, activation_, n * run.runs, 0);
    const void* const inputs[] = {run.out, addend.data};
    if (addend.data)
      get_binary_arithmetic_kernel(type_, VELTArithmeticAdd)->run[addend.is_fixed ? 2 : 0](run.out, inputs, n);
  }

  // How many runs fit into a block with all that they read. Results must follow each other.
  template <class Offsets> static size_t converted_together(const Offsets& step, size_t n) {
    if (n > float_tensor::block || step[at_out] != static_cast<ptrdiff_t>(n)) return 1;
    const ptrdiff_t most = std::max({step[at_out], step[at_x], step[at_gamma], step[at_beta]});
    return (float_tensor::block - n) / static_cast<size_t>(most) + 1;
  }
  // Types other than fp32 are converted, block by block.
  template <class Offsets, class IsFixed>
  void convert(const Offsets& run, const Offsets& step, const IsFixed& is_fixed, normalized_runs to, size_t n) const {
    const auto& [x, out, gamma, beta] = layer_.values;
    const size_t others = to.runs - 1;
    for (size_t done = 0, some; done < n; done += some) {
      some = std::min(n - done, float_tensor::block);
      const auto at = [&](size_t i) { return run[i] + static_cast<ptrdiff_t>(is_fixed(i) ? 0 : done); };
      const auto read = [&](const float_tensor& values, size_t i, size_t count, float_tensor::buffer& copies) {
        return values.read(at(i), others * static_cast<size_t>(step[i]) + count, copies);
      };
      const auto operand = [&](const float_tensor& values, size_t i, float_tensor::buffer& copies) {
        return !values ? normalization_operand{}
                       : normalization_operand{read(values, i, is_fixed(i) ? 1 : some, copies), is_fixed(i), step[i]};
      };
      float_tensor::buffer in, results, gammas, betas;
      normalized_runs block = to;
      block.out = out.place(at(at_out), results), block.x = read(x, at_x, some, in);
      block.gamma = operand(gamma, at_gamma, gammas), block.beta = operand(beta, at_beta, betas);
      finish(block, some);
      out.write(at(at_out), some * to.runs, static_cast<const float*>(block.out));
      advance(to, some);
    }
  }

  VELTActivation activation_;
  const VELTDataType type_;
  const size_t size_, statistic_size_;
  const float most_;                           // of results that are bounded by 0 below; 0 for others
  const store_normalized store_;
  const normalization_data& data_;
  const bool streams_;
  const stream_kernel stream_;
  const normalization_layer& layer_;
  const bool converts_;
};

// Groups that are rows, with nothing to do behind them but to bound the results.
void normalize_whole_rows(const normalization& how, const normalized_groups& groups, const normalization_data& data,
                          const group_statistics& statistics) {
  const auto normalize_rows = find_element_kernels(how.type)->normalize_rows;
  const size_t size = element_bytes(how.type);
  const bool streams = how.threads != 1 && data[at_out] != data[at_x] && leaves_caches(groups.elements() * size, 0);
  const auto normalize_some = [&](const neighbours& some) {
    const auto at = [&](size_t i) { return moved(data[i], some.first[i], size); };
    normalize_rows({at(at_out), at(at_x), groups.stride(at_out), groups.stride(at_x), some.n, groups.members(),
                    {at(at_gamma), groups.is_fixed(at_gamma)}, {at(at_beta), groups.is_fixed(at_beta)}, statistics,
                    streams, bound_of(how.activation)});
  };
  groups.for_each(how.threads, normalize_some, true);
}

// Numbers that lie close together, far from 0, differ by less than a running fp32 sum of many of them loses. But their
// squared distances from any place grow with its own from the mean, squared, and those from two places tell where that
// is. Answers whether there are such groups.
[[gnu::noinline]] bool mend_means(const normalized_groups& groups, const neighbours& some, const input_elements& x,
                                  const group_statistics& statistics, const float* variances, float* means) {
  const auto is_far = [=](size_t i) { return variances[i] > 0 && means[i] * means[i] > 0x1p16f * variances[i]; };
  size_t first = 0;
  while (first < some.n && !is_far(first)) ++first;
  if (first == some.n) return false;
  alignas(64) float places[normalized_groups::most] = {}, squares[normalized_groups::most];
  for (size_t i = 0; i < some.n; ++i) places[i] = means[i] + std::sqrt(variances[i]);
  groups.sum(x, some, places, squares);
  for (size_t i = first; i < some.n; ++i) {
    const double distance = double{places[i]} - double{means[i]},
                 nearer = (double{variances[i]} / statistics.variance_share - squares[i]) * statistics.mean_share;
    if (is_far(i) && distance > 0) means[i] += static_cast<float>((distance + nearer / distance) / 2);
  }
  return true;
}

// Means and inverse deviations of some groups: of x, or those that training has left. A layer that learns keeps the
// inverse ones.
void find_statistics(const normalized_groups& groups, const neighbours& some, const input_elements& x,
                     const group_statistics& statistics, const normalization_layer& layer, float* kept, float* means,
                     float* inverses) {
  const auto each = [&](auto&& f) {
    for (size_t i = 0; i < some.n; ++i) f(i);
  };
  const auto place = [&](size_t i, norm_operand of) { return groups.first_of(some, i)[of]; };
  float *const mean = layer.moving_mean, *const variance = layer.moving_variance;
  if (kept || !mean) {
    groups.sum(x, some, nullptr, means);
    each([&](size_t i) { means[i] = statistics.mean(means[i]); });
  } else {
    each([&](size_t i) { means[i] = mean[place(i, at_mean)]; });
  }
  if (kept || !variance) {
    const auto find_variances = [&] {
      groups.sum(x, some, means, inverses);
      each([&](size_t i) { inverses[i] = statistics.variance(inverses[i]); });
    };
    find_variances();
    if ((kept || !mean) && groups.members() > 64 && mend_means(groups, some, x, statistics, inverses, means))
      find_variances();
  } else {
    each([&](size_t i) { inverses[i] = variance[place(i, at_mean)]; });
  }
  if (kept) {
    const auto count = static_cast<float>(groups.members());
    const float fresh = 1 - layer.momentum, unbiased = groups.members() == 1 ? 0 : count / (count - 1);
    const auto move = [&](float& moving, float by) { moving = moving * layer.momentum + by; };
    if (mean) each([&](size_t i) { move(mean[place(i, at_mean)], means[i] * fresh); });
    if (variance) each([&](size_t i) { move(variance[place(i, at_mean)], inverses[i] * (fresh * unbiased)); });
  }
  each([&](size_t i) { inverses[i] = statistics.inverse_deviation(inverses[i]); });
  if (kept) each([&](size_t i) { kept[place(i, at_inverse)] = inverses[i] * statistics.mean_share; });
}

}  // namespace

void normalize(const normalization& how, const normalized_groups& groups, const normalization_data& data,
               const normalization_layer& layer) {
  const float share = 1 / static_cast<float>(groups.members());
  const group_statistics statistics{share, how.unbiased ? 1 / static_cast<float>(groups.members() - 1) : share,
                                    how.epsilon, how.adds_epsilon_to_deviation};
  float* const kept_inverses = data[at_normal] ? static_cast<float*>(data[at_inverse]) : nullptr;
  if (groups.are_single_rows() && groups.stride(at_gamma) == 0 && groups.stride(at_beta) == 0 && !data[at_addend] &&
      (how.activation.function == 0 || bound_of(how.activation) > 0) && !layer.converts() && !kept_inverses &&
      !layer.moving_mean && !layer.moving_variance)
    return normalize_whole_rows(how, groups, data, statistics);

  const normalization_kernels& kernels = for_this_processor(normalizations);
  const bool is_fp32 = how.type == VELTDataTypeFloat32;
  const store_normalized store_fp16 = how.rounds_before_addend ? kernels.store_fp16_in_steps : kernels.store_fp16;
  const result_writer results(how, data, groups.elements(), is_fp32 ? kernels.store_fp32 : store_fp16, is_fp32, layer);
  const float_tensor& own = layer.values[at_x];
  const float_tensor in = own ? own : float_tensor(elements_of_type(how.type), data[at_x]);
  const input_elements x(in);
  groups.for_each(how.threads, [&](const neighbours& some) {
    alignas(64) float means[normalized_groups::most], inverses[normalized_groups::most];
    find_statistics(groups, some, x, statistics, layer, kept_inverses, means, inverses);
    const bool is_fixed = groups.has_fixed_statistics();
    if (!is_fixed && results.joins(groups.lines_of(some))) {
      const loop_nest<norm_operands> lines = groups.lines_of(some);
      normalization_data first = data;
      std::array<bool, norm_operands> fixed{};
      for (size_t i = 0; i < norm_operands; ++i)
        first[i] = moved(data[i], some.first[i], element_bytes(how.type)), fixed[i] = groups.is_fixed(i);
      first[at_mean] = means, first[at_inverse] = inverses, fixed[at_mean] = fixed[at_inverse] = false;
      results.write_joined(lines, fixed, first, all_runs(lines));
      return results.publish();
    }
    if (groups.has_near_runs(some, layer.converts()))
      groups.for_each_near_runs_of(some, [&](const auto& at, const auto& step, size_t n, size_t runs, size_t group) {
        results.write(at, step, [&](size_t i) { return groups.is_fixed(i); }, {means + group}, {inverses + group}, n,
                      runs);
      });
    else
      groups.for_each_runs_of(some, [&](const auto& at, const auto& step, size_t n, size_t runs) {
        results.write(at, step, [&](size_t i) { return groups.is_fixed(i); }, {means, is_fixed, 1},
                      {inverses, is_fixed, 1}, n, runs);
      });
    results.publish();
  });
}

void normalize(const normalization& how, const normalized_groups& groups, const normalization_data& data) {
  normalize(how, groups, data, no_layer);
}
void normalize(const normalization& how, const normalization_tensors& tensors, uint32_t covered) {
  normalization_data data;
  std::ranges::transform(tensors, data.begin(), &view::data);
  normalize(how, {tensors, covered, how.sums_in_four_parts}, data);
}

normalized_lines plan_normalization_by(const normalization_tensors& tensors, size_t threads) {
  normalized_lines lines{plan_axes<norm_operands>(tensors, 0, fastest::last).groups, {}, {}};
  lines.broadcast = split_off_run(lines.nest);
  lines.split = undivided(lines.nest.run_count(), lines.nest.run_length);
  lines.split.single_thread = threads == 1;
  // Layers follow each other in small networks: half as many elements are worth sharing.
  lines.split.parallel = threads != 1 && lines.elements() >= min_parallel_elements / 2;
  return lines;
}

void normalize_by(const normalization& how, const normalized_lines& lines, const normalization_data& data) {
  if (lines.elements() == 0) return;
  const normalization_kernels& kernels = for_this_processor(normalizations);
  const store_normalized store = how.type == VELTDataTypeFloat32 ? kernels.store_fp32 : kernels.store_fp16_from_fp16;
  const result_writer results(how, data, lines.elements(), store, true);
  const loop_nest<norm_operands>& nest = lines.nest;
  const std::array<bool, norm_operands>& fixed = lines.broadcast;
  const size_t size = element_bytes(how.type);
  // Runs of one channel each need no parameters written out, unless they hardly fill a register.
  const bool stores_lines = nest.run_length > 8 && results.stores_only(nest.run_length) && fixed[at_gamma] &&
                            fixed[at_beta] && fixed[at_mean] && fixed[at_inverse];
  if (!stores_lines && results.joins(nest)) {
    work_split split = refined(lines.split, nest.run_length);
    split.columns_per_chunk = nest.run_length;
    return for_each_chunk(split, nest.run_length, 0, [&](range rows, size_t, size_t) {
      results.write_joined(nest, fixed, data, rows);
      results.publish();
    });
  }
  parallel_inner_loops(lines, [&](const auto& at, const auto& step, size_t n, size_t runs) {
    const auto statistic = [&](size_t i) {
      return normalization_operand{moved(data[i], at[i], size), fixed[i], step[i]};
    };
    results.write(at, step, [&](size_t i) { return fixed[i]; }, statistic(at_mean), statistic(at_inverse), n, runs);
    results.publish();
  });
}

void channel_normalization::apply(size_t channel, void* x, size_t n, ptrdiff_t first, size_t channels,
                                  ptrdiff_t plane) const {
  const normalization_kernels& kernels = for_this_processor(normalizations);
  const auto store = type == VELTDataTypeFloat32 ? kernels.store_fp32 : kernels.store_fp16_from_fp16;
  const float most = bound_of(activation);
  const size_t size = element_bytes(type);
  const auto own = [&](const void* values) {
    return normalization_operand{moved(values, static_cast<ptrdiff_t>(channel), size), true, 1};
  };
  store({x, x, own(mean), own(inverse), own(gamma), own(beta), {moved(addend, first, size), !addend, plane}, most,
         channels, plane, plane}, n);
  if (activation.function == 0 || most > 0) return;
  if (plane == static_cast<ptrdiff_t>(n)) n *= std::exchange(channels, 1);
  for (size_t i = 0; i < channels; ++i, x = moved(x, plane, size))
    apply_bias_and_activation(type, x, x, activation, n, 0);
}

}  // namespace velt
