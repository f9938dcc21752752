#include "foundation/layout.h"
#include "foundation/work_split.h"
#include "kernels/activation/activation.h"
#include "kernels/normalization/float_tensor.h"
#include "kernels/normalization/groups.h"
#include "ops/activation/classic/activation_tensor.h"
#include "ops/normalization/classic/normalization_filter.h"

#include <optional>

namespace velt {
namespace {

// --- The gradients --------------------------------------------------------------------------------------------

enum operand : size_t { at_out_delta, at_out, at_in_delta, at_x_hat, at_parameter, at_statistic, operands };
using groups_of_images = norm_groups<operands>;
using neighbours = groups_of_images::neighbours;
using offsets = groups_of_images::offsets;

struct deltas {
  float_tensor out, in, beta, gamma;
  size_t out_stride, in_stride;
  bool accumulate;
};

// Everything is computed in fp32, block by block. With g the gradient before the activation, x the normalized input, n
// the members of a group and k its 1 / (deviation * n), the input's gradient is
//   ((g * (gamma * n) - sum of gamma * g) - x * sum of gamma * g * x) * k.
// The sums of a group are complete before its gradients are written, which may take the place of the output's.
class backward_pass {
 public:
  backward_pass(const normalization_filter& filter, const filter_call& call, const deltas& d)
      : filter_(filter), d_(d), out_(filter.layer.o_desc, call.out), gamma_(filter.layer.gamma_desc),
        kernels_(for_this_processor(normalizations).gradients),
        images_(view_of_images(filter, packed_image(filter.layer.i_desc), call.batch_size, d.out_stride)),
        views_{images_,
               view_of_images(filter, filter.layer.o_desc, call.batch_size, call.out_stride),
               view_of_images(filter, packed_image(filter.layer.i_desc), call.batch_size, d.in_stride),
               count_along(images_, ~0u),
               count_along(images_, parameter_dimensions(filter)),
               count_along(images_, ~covered_dimensions(filter))} {}

  void run() const {
    const uint32_t all = (1u << norm_rank) - 1, covered = covered_dimensions(filter_),
                   beside_parameters = all & ~parameter_dimensions(filter_);
    if (d_.in && (d_.beta || d_.gamma) && filter_.type == filter_type::instance_normalization) {
      const groups_of_images channels = groups(beside_parameters);
      const size_t plane = filter_.layer.i_desc.size[0] * filter_.layer.i_desc.size[1];
      if (channels.has_fixed_statistics() && channels.run() == plane && plane <= float_tensor::block)
        return plane_deltas(channels);
    }
    if (!d_.in || covered != beside_parameters) parameter_deltas(groups(beside_parameters));
    if (d_.in) input_deltas(groups(covered), covered == beside_parameters);
  }

 private:
  static VELTNDArrayDescriptor packed_image(VELTNDArrayDescriptor image) {
    image.stride[1] = image.size[0];
    image.stride[2] = image.size[0] * image.size[1];
    return image;
  }
  groups_of_images groups(uint32_t covered) const { return {views_, covered}; }
  size_t threads() const { return thread_count_of(filter_.parameters); }

  // f(offsets, n, gradient, x) for blocks of a run; `done` elements of it lie before.
  template <class F> void for_blocks(const offsets& run, size_t n, F&& f) const {
    for (size_t done = 0, some; done < n; done += some) {
      some = std::min(n - done, float_tensor::block);
      offsets at = run;
      for (size_t i : {at_out_delta, at_out, at_in_delta, at_x_hat}) at[i] += static_cast<ptrdiff_t>(done);
      float_tensor::buffer given, out, before;
      const float* gradient = d_.out.read(at[at_out_delta], some, given);
      if (filter_.layer.activation.function != 0) {
        apply_activation_backward(activation_,
                                  {.out = out_.read(at[at_out], some, out), .out_delta = gradient, .in_delta = before},
                                  some);
        gradient = before;
      }
      f(at, some, done, gradient, filter_.x_hat + at[at_x_hat]);
    }
  }

  struct sums { alignas(64) float g[groups_of_images::most], gx[groups_of_images::most]; };

  // f(offsets, n, group) adds each run of some groups to the sums: in parts, where they are many.
  template <class F>
  static void add_runs(const groups_of_images& groups, const neighbours& some, sums& to, const F& f) {
    std::fill_n(to.g, (some.n + 7) / 8 * 8, 0.0f);
    std::fill_n(to.gx, (some.n + 7) / 8 * 8, 0.0f);
    const bool are_many = some.runs.end > max_fp32_terms;
    double totals[2][groups_of_images::most];
    std::optional<precise_sums> of_g, of_gx;
    if (are_many) of_g.emplace(to.g, some.n, totals[0]), of_gx.emplace(to.gx, some.n, totals[1]);
    for_each_subrange(some.runs, are_many ? 1024 : some.runs.end, [&](range runs) {
      groups.for_each_run_of({some.first, some.n, runs}, f);
      if (are_many) of_g->flush_sums(), of_gx->flush_sums();
    });
    if (are_many) of_g->finish(), of_gx->finish();
  }

  // Of g and of g * x for some groups; times gamma where it varies inside of them.
  void add_up(const groups_of_images& groups, const neighbours& some, bool with_gamma, sums& to) const {
    add_runs(groups, some, to, [&](const offsets& run, size_t n, size_t group) {
      for_blocks(run, n, [&](const offsets&, size_t count, size_t done, const float* g, const float* x) {
        if (!groups.has_fixed_statistics()) return kernels_.add_line(to.g + done, to.gx + done, g, x, count);
        float_tensor::buffer copies;
        const normalization_operand gamma =
            with_gamma ? gamma_at(groups, run, done, count, copies) : normalization_operand{};
        const auto [g_sum, gx_sum] = kernels_.sum(g, x, gamma, count);
        to.g[group] += g_sum;
        to.gx[group] += gx_sum;
      });
    });
  }

  normalization_operand gamma_at(const groups_of_images& groups, const offsets& run, size_t done, size_t n,
                                 float_tensor::buffer& copies) const {
    if (!gamma_) return {};
    const bool is_fixed = groups.is_fixed(at_parameter);
    return {gamma_.read(run[at_parameter] + (is_fixed ? 0 : static_cast<ptrdiff_t>(done)), is_fixed ? 1 : n, copies),
            is_fixed};
  }

  // There is a group for each element of a parameter: neighbours are neighbours there, too.
  void write(const neighbours& some, const sums& found) const {
    const ptrdiff_t place = some.first[at_parameter];
    if (d_.beta) d_.beta.write(place, some.n, found.g);
    if (d_.gamma) d_.gamma.write(place, some.n, found.gx);
  }

  void parameter_deltas(const groups_of_images& groups) const {
    if (!d_.beta && !d_.gamma) return;
    groups.for_each(threads(), [&](const neighbours& some) {
      sums found;
      add_up(groups, some, false, found);
      write(some, found);
    });
  }

  void input_deltas(const groups_of_images& groups, bool finds_parameter_deltas) const {
    // Inside of a group. One that has a single member also has a single gamma.
    const bool gamma_varies = groups.has_fixed_statistics() && (filter_.type == filter_type::layer_normalization ||
                                                                filter_.type == filter_type::group_normalization);
    const auto members = static_cast<float>(groups.members());
    groups.for_each(threads(), [&](const neighbours& some) {
      sums found;
      add_up(groups, some, gamma_varies, found);
      if (finds_parameter_deltas) write(some, found);
      alignas(64) float factors[groups_of_images::most];
      for (size_t i = 0; i < some.n; ++i) {
        const offsets first = groups.first_of(some, i);
        factors[i] = filter_.inverse_variance[first[at_statistic]];
        if (gamma_varies || !gamma_) continue;
        const float gamma = gamma_.read(first[at_parameter]);
        found.g[i] *= gamma;
        found.gx[i] *= gamma;
      }
      groups.for_each_run_of(some, [&](const offsets& run, size_t n, size_t group) {
        for_blocks(run, n, [&](const offsets& at, size_t count, size_t done, const float* g, const float* x) {
          const bool is_fixed = groups.has_fixed_statistics();
          const size_t first = is_fixed ? group : done;
          float_tensor::buffer gamma;
          write_input_deltas(at, {nullptr, g, x, gamma_at(groups, run, done, count, gamma), {found.g + first, is_fixed},
                                  {found.gx + first, is_fixed}, {factors + first, is_fixed}, {}},
                             members, count);
        });
      });
    });
  }

  // Small planes that are normalized each on its own: their sums also make up those of their channels.
  void plane_deltas(const groups_of_images& channels) const {
    channels.for_each(threads(), [&](const neighbours& some) {
      sums found;
      add_runs(channels, some, found, [&](const offsets& plane, size_t n, size_t channel) {
        for_blocks(plane, n, [&](const offsets& at, size_t, size_t, const float* g, const float* x) {
          const auto [g_sum, gx_sum] = kernels_.sum(g, x, {}, n);
          found.g[channel] += g_sum;
          found.gx[channel] += gx_sum;
          const float gamma = gamma_ ? gamma_.read(at[at_parameter]) : 1;
          const float sums[] = {(0 + g_sum) * gamma, (0 + gx_sum) * gamma};      // no sum is -0
          write_input_deltas(at, {nullptr, g, x, {&gamma}, {&sums[0]}, {&sums[1]},
                                  {filter_.inverse_variance + at[at_statistic]}, {}},
                             static_cast<float>(n), n);
        });
      });
      write(some, found);
    });
  }

  // `block` has all but the place of the results, and what they are added to.
  void write_input_deltas(const offsets& at, input_delta_run block, float members, size_t n) const {
    float_tensor::buffer old, fresh;
    block.out = d_.in.place(at[at_in_delta], fresh);
    if (d_.accumulate) block.addend = {d_.in.read(at[at_in_delta], n, old), false};
    kernels_.input_delta(block, members, n);
    d_.in.write(at[at_in_delta], n, block.out);
  }

  const normalization_filter& filter_;
  const VELTActivation activation_ = with_stored_bounds(filter_.layer.activation, filter_.layer.o_desc);
  const deltas& d_;
  const float_tensor out_, gamma_;
  const gradient_kernels& kernels_;
  const view images_;
  const std::array<view, operands> views_;
};

// --- What the caller gives --------------------------------------------------------------------------------------

template <class... T> int fail(format_for<T...> reason, T... values) {
  return refuse("VELT Normalization Apply Backward: %s", reason.with(values...).c_str());
}

// A parameter's gradient: the messages differ in the name and in two places more.
struct parameter_delta {
  const char* name;
  const VELTNDArrayDescriptor* delta;
  const VELTNDArrayDescriptor& parameter;
  const char* shape_message;
};

int check_missing(const parameter_delta& p) {
  if (p.delta || !p.parameter.data) return 0;
  return fail(
      "Normalization %s delta pointer is NULL. backward computation of all active parameters must be "
      "done in a single function call.",
      p.name);
}

int check_parameter_delta(const normalization_filter& filter, const parameter_delta& p) {
  if (!p.delta) return 0;
  if (!p.delta->data) return fail("cannot compute %s delta because %s delta data pointer is NULL", p.name, p.name);
  if (accumulates(p.delta)) return fail("VELTNDArrayFlagBackpropAccumulate is no supported for %s_delta.", p.name);
  VELTNDArrayDescriptor delta = ndarray_with_strides(*p.delta);
  if (p.parameter.data && !ndarray_shapes_compatible(delta, p.parameter))
    return fail("%s delta and %s must have the same sizes and strides", p.name, p.name);
  if (filter.type == filter_type::layer_normalization) {
    if (ndarray_matches_shape_up_to_axis(delta, filter.layer.i_desc, filter.layer.normalization_axis)) return 0;
    return refuse(p.shape_message);
  }
  if (ndarray_packed_count(delta) == filter.channels()) return 0;
  return fail("%s delta should be contiguous and same size as number of input channels", p.name);
}

// The same image as the layer's own, without gaps.
int check_image_delta(const normalization_filter& filter, const VELTNDArrayDescriptor& delta,
                      const VELTNDArrayDescriptor& image, const char* sizes_message, const char* gaps_message) {
  const VELTNDArrayDescriptor complete = ndarray_with_strides(delta);
  if (!ndarray_sizes_match(complete, image)) return fail(sizes_message);
  return ndarray_packed_count(complete) == filter.sample_count() ? 0 : fail(gaps_message);
}

int check(const normalization_filter& filter, const filter_call& call, const filter_gradients& g,
          const parameter_delta& beta, const parameter_delta& gamma) {
  if (check_missing(beta) != 0 || check_missing(gamma) != 0) return -1;
  if (!filter.x_hat || !filter.inverse_variance)
    return fail("make sure to run normalization forward with training flag enabled before running normalization "
                "backward");
  if (call.batch_size > filter.max_batch_size)
    return fail("batch_size is larger than that of the last forward call with training flag enabled");
  if (filter.layer.activation.function != 0) {
    if (!call.out) return fail("cannot compute activation backward, output is NULL");
    if (activation_backward_needs_input(filter.layer.activation, false))
      return fail("Fusion of normalization with activation is unsupported for given activation function");
  }
  if (g.in_delta) {
    if (!g.in_delta->data) return fail("cannot compute input delta because input delta data pointer is NULL");
    if (check_image_delta(filter, *g.in_delta, filter.layer.i_desc,
                          "Error normalization input delta and input must have the same sizes",
                          "in delta should be contiguous and same size as input size") != 0)
      return -1;
  }
  if (check_parameter_delta(filter, beta) != 0 || check_parameter_delta(filter, gamma) != 0) return -1;
  if (!g.out_delta || !g.out_delta->data) return fail("out delta data is NULL");
  for (const VELTNDArrayDescriptor* each : {g.in_delta, g.out_delta, beta.delta, gamma.delta})
    if (each && !with_type(each->data_type, [](auto) {})) return fail("the data type of a delta isn't supported");
  return check_image_delta(filter, *g.out_delta, filter.layer.o_desc,
                           "Error Normalization output delta and output must have the same sizes",
                           "out delta should be contiguous and same size as input size");
}

float_tensor tensor_of(const VELTNDArrayDescriptor* delta) {
  return delta ? float_tensor(ndarray_with_strides(*delta)) : float_tensor();
}

}  // namespace

int normalization_filter_apply_backward_batch(const normalization_filter& filter, const filter_call& call,
                                              const filter_gradients& g, const VELTNDArrayDescriptor* beta_delta,
                                              const VELTNDArrayDescriptor* gamma_delta) {
  if (call.batch_size == 0 || (!g.in_delta && !beta_delta && !gamma_delta)) return 0;
  const parameter_delta beta{"beta", beta_delta, filter.layer.beta_desc,
                             "VELT Normalization Apply Backward: Error beta_delta descriptor must match the shape of "
                             "input up to the normalizaton axis"},
      gamma{"gamma", gamma_delta, filter.layer.gamma_desc,
            "VELT Layer Normalization: Error gamma_delta descriptor must match the shape of input up to the "
            "normalizaton axis"};
  if (check(filter, call, g, beta, gamma) != 0) return -1;
  const deltas d{tensor_of(g.out_delta), tensor_of(g.in_delta), tensor_of(beta_delta), tensor_of(gamma_delta),
                 g.out_delta_stride,     g.in_delta_stride,     accumulates(g.in_delta)};
  backward_pass(filter, call, d).run();
  return 0;
}

}  // namespace velt
