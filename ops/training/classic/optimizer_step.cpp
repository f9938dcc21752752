#include "ops/training/classic/optimizer_step.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "kernels/training/optimizers.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace velt {
namespace {

// --- Tensors -------------------------------------------------------------------------------------------------

// How messages call the tensors of a parameter.
struct operand_names {
  const char *pointer, *shape, *type, *type_subject;
  const char* bf16 = "Bfloat16";
};
constexpr operand_names parameter_names = {"parameter", "", "Parameter", "Parameter"},
                        gradient_names = {"gradient", "Gradient", "Gradient", "Gradient"},
                        velocity_names = {"accumulator", "Accumulator", "Accumulator", "Accumulator", "BFloat16"};
constexpr operand_names moment_names[] = {{"accumulator1", "Accumulator1", "accumulator1", "Accumulator"},
                                          {"accumulator2", "Accumulator2", "accumulator2", "Accumulator"},
                                          {"accumulator3", "Accumulator3", "accumulator3", "Accumulator"}};
constexpr operand_names mean_square_names = {"accumulator_n", "Accumulator", "accumulator_n", "Accumulator"},
                        mean_gradient_names = {"accumulator_g", "Accumulator", "accumulator_g", "Accumulator"},
                        momentum_names = {"momentum", "Accumulator", "momentum", "Accumulator"};

constexpr size_t most_operands = 5;              // gradient, parameter and up to three accumulators

bool is_first_major(VELTDataLayout layout) {
  return layout >> 12 == ((layout >> 16) << 4 | 8) && (layout & 0xfff) == 1;
}

// Last-major, with every size and stride of the first five dimensions. Strides stay where they are: a first-major
// tensor is given without them, or with the fastest dimension's first.
bool normalize(VELTNDArrayDescriptor& d) {
  constexpr size_t sized = 5;
  const size_t rank = listed_rank(d.layout);
  if (is_first_major(d.layout)) {
    if (rank > sized) return log_error("VELT Optimizer Init: Unsupported layout");
    std::reverse(d.size, d.size + rank);
    d.layout -= 1;
  }
  for (size_t k = rank; k < sized; ++k) d.size[k] = 1, d.stride[k] = 0;      // whatever the caller has left there
  for (size_t k = 0; k < sized; ++k) {
    if (d.stride[k] == 0) d.stride[k] = k == 0 ? 1 : d.size[k - 1] * d.stride[k - 1];
    if (d.size[k] == 0) d.size[k] = 1;
  }
  return true;
}

bool have_one_shape(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
  const size_t rank = std::max<size_t>(5, descriptor_rank(a.layout));
  return std::equal(a.size, a.size + rank, b.size) && std::equal(a.stride, a.stride + rank, b.stride);
}

// Elements of a normalized descriptor; 0 when they don't lie in one run.
size_t count_packed(const VELTNDArrayDescriptor& d) {
  const size_t rank = layout_rank(d.layout);
  const bool is_known = d.layout == VELTDataLayoutVector || d.layout == VELTDataLayoutRowMajorMatrix ||
                        d.layout == VELTDataLayoutColumnMajorMatrix || d.layout == VELTDataLayoutImageCHW ||
                        d.layout == VELTDataLayoutConvolutionWeightsOIHW || (d.layout & 0xffff) == 0x8000;
  if (!is_known || rank == 0 || rank > max_rank) return 0;
  size_t count = 1;
  for (size_t k = 0; k < rank; ++k) {
    if (d.stride[k] != 0 && d.stride[k] != count) return 0;
    if (__builtin_mul_overflow(count, d.size[k], &count)) return 0;
  }
  return count;
}

bool has_memory(const VELTNDArrayDescriptor* d) { return d && d->data; }

int refuse_strides(size_t i) {
  return refuse(
      "VELT Optimizer Apply: Error in parameter %zu: parameter descriptor must be contiguous such that "
      "stride[0]=1 and for every N>0 stride[N]=stride[N-1]*size[N-1]",
      i);
}

constexpr size_t scratch_elements = 2048;

// In double over runs: a single running sum in fp32 stands still at 2^24.
double sum_squares(const VELTNDArrayDescriptor& d, size_t count) {
  const element_conversion widen(d.data_type, VELTDataTypeFloat32);
  const auto sum = for_this_processor(optimizer_table).sum_squares;
  double total = 0;
  alignas(64) float scratch[scratch_elements];
  for (size_t done = 0, n; done < count; done += n) {
    n = std::min(scratch_elements, count - done);
    const void* run = element_ptr(d, done);
    if (d.data_type != VELTDataTypeFloat32) widen.run(n, run, scratch), run = scratch;
    float of_run;
    sum(&of_run, static_cast<const float*>(run), n, 1, 0);
    total += of_run;
  }
  return total;
}

// --- Optimizers ----------------------------------------------------------------------------------------------

struct clipping {
  int32_t kind = VELTOptimizerClippingNone;
  float max_norm = 0, global_norm = 0;
};

// The caller's arrays of descriptors.
struct tensors {
  size_t count;
  VELTNDArrayDescriptor** parameters;
  const VELTNDArrayDescriptor** gradients;
  VELTNDArrayDescriptor** accumulators;
};

const operand_names* names_of(optimizer_rule& rule, size_t accumulator) {
  if (rule.function().family == optimizer_family::sgd) return &velocity_names;
  if (rule.function().family == optimizer_family::adam) return &moment_names[accumulator];
  const bool is_mean_gradient = accumulator == 1 && rule.fields<optimizer_rmsprop_fields>().centered;
  return accumulator == 0 ? &mean_square_names : is_mean_gradient ? &mean_gradient_names : &momentum_names;
}

int check_accumulators(optimizer_rule& rule, const tensors& t) {
  const optimizer_family family = rule.function().family;
  if (family == optimizer_family::adam && rule.fields<optimizer_adam_fields>().time_step < 1)
    return refuse(
        "VELT Optimizer Apply: Error time_step is not valid for Adam optimizer. minimal time step value is 1");
  if (t.accumulators || rule.accumulators() == 0) return 0;
  if (family == optimizer_family::sgd) return refuse("VELT Optimizer Apply: accumulator array pointer is NULL");
  return refuse("VELT Optimizer Apply: %s optimizer require accumulators pointer to be valid",
                family == optimizer_family::adam ? "Adam" : "RMSProp");
}

// --- Steps ---------------------------------------------------------------------------------------------------

class stepper {
 public:
  stepper(const optimizer_rule& rule, const tensors& t) : rule_(rule), t_(t), count_(2 + rule.accumulators()) {
    for (size_t k = 2; k < count_; ++k) names_[k] = names_of(rule_, k - 2);
  }

  int run(const clipping& how) {
    const float gradient_scale = rule_.gradient_scale();
    for (size_t i = 0; i < t_.count; ++i) {
      const size_t count = take(i);
      if (count == 0) return -1;
      if (how.kind == VELTOptimizerClippingByNorm) {
        const auto norm = static_cast<float>(std::sqrt(sum_squares(given_[0], count)));
        rule_.gradient_scale() = norm > how.max_norm ? clipped(gradient_scale, how.max_norm, norm) : gradient_scale;
      }
      if (i == 0 && rule_.prepare() != 0) return -1;
      update(count);
    }
    return 0;
  }

 private:
  float clipped(float scale, float max_norm, float norm) const {
    return rule_.function().family == optimizer_family::sgd ? max_norm * scale / norm : scale * (max_norm / norm);
  }

  // Checks the tensors of a parameter: their length, or 0 after a message.
  size_t take(size_t i) {
    const VELTNDArrayDescriptor* pointers[most_operands] = {t_.gradients[i], t_.parameters[i]};
    for (size_t k = 2; k < count_; ++k) pointers[k] = t_.accumulators[(k - 2) * t_.count + i];
    constexpr size_t parameter_first[] = {1, 0, 2, 3, 4};
    const auto each = [&](auto&& check) { return std::all_of(parameter_first, parameter_first + count_, check); };
    const bool fits =
        each([&](size_t k) {
          return has_memory(pointers[k]) ||
                 refuse<false>("VELT Optimizer Apply: %s pointer number %zu is NULL", names_[k]->pointer, i);
        }) &&
        each([&](size_t k) { return normalize(given_[k] = *pointers[k]); }) && each([&](size_t k) {
          return k == 1 || have_one_shape(given_[1], given_[k]) ||
                 refuse<false>(
                     "VELT Optimizer Apply: Error in parameter %zu: Parameter and %s descriptors must have the same "
                     "sizes and strides",
                     i, names_[k]->shape);
        }) &&
        each([&](size_t k) {
          return is_floating(given_[k].data_type) ||
                 refuse<false>("VELT Optimizer Apply: Error in %s %zu: %s data type is not Float32 / Float16 / %s",
                               names_[k]->type, i, names_[k]->type_subject, names_[k]->bf16);
        });
    if (!fits) return 0;
    const size_t count = count_packed(given_[1]);
    if (count == 0) refuse_strides(i);
    return count;
  }

  // In runs that fit the scratch memory, where something must be widened.
  void update(size_t count) const {
    const auto is_narrow = [](const VELTNDArrayDescriptor& d) { return d.data_type != VELTDataTypeFloat32; };
    const auto narrow = static_cast<size_t>(std::count_if(given_, given_ + count_, is_narrow));
    const size_t length = narrow == 0 ? count : scratch_elements / narrow / 8 * 8;
    element_conversion widen[most_operands], shrink[most_operands];
    for (size_t k = 0; k < count_; ++k) {
      widen[k] = {given_[k].data_type, VELTDataTypeFloat32};
      shrink[k] = {VELTDataTypeFloat32, given_[k].data_type};
    }
    alignas(64) float scratch[scratch_elements];
    for (size_t done = 0, n; done < count; done += n) {
      n = std::min(length, count - done);
      float *at[most_operands], *next = scratch;
      for (size_t k = 0; k < count_; ++k) {
        void* const run = element_ptr(given_[k], done);
        at[k] = is_narrow(given_[k]) ? std::exchange(next, next + length) : static_cast<float*>(run);
        if (is_narrow(given_[k])) widen[k].run(n, run, at[k]);
      }
      rule_(n, at[0], at + 1);
      for (size_t k = 1; k < count_; ++k)
        if (is_narrow(given_[k])) shrink[k].run(n, at[k], element_ptr(given_[k], done));
    }
  }

  optimizer_rule rule_;
  const tensors& t_;
  const operand_names* names_[most_operands] = {&gradient_names, &parameter_names};
  const size_t count_;                                      // tensors of a parameter, its gradient first
  VELTNDArrayDescriptor given_[most_operands];
};

// The norm of all gradients together; nothing after a message.
std::optional<float> find_global_norm(const tensors& t, float given) {
  if (given != 0) return given;
  double sum = 0;
  for (size_t i = 0; i < t.count; ++i) {
    if (!has_memory(t.gradients[i])) {
      refuse("VELT Optimizer Apply: gradient pointer number %zu is NULL", i);
      return {};
    }
    VELTNDArrayDescriptor d = *t.gradients[i];
    if (!normalize(d)) return {};
    const size_t count = is_floating(d.data_type) ? count_packed(d) : 0;
    if (count == 0) {
      refuse_strides(i);
      return {};
    }
    sum += sum_squares(d, count);
  }
  return static_cast<float>(std::sqrt(sum));
}

int clip_globally(optimizer_rule& rule, const clipping& how, const tensors& t) {
  if (how.kind != VELTOptimizerClippingByGlobalNorm) return 0;
  const std::optional<float> norm = find_global_norm(t, how.global_norm);
  if (!norm) return -1;
  if (*norm > how.max_norm) rule.gradient_scale() *= how.max_norm / *norm;
  return 0;
}

int run(optimizer_rule rule, const clipping& how, const tensors& t) {
  const auto check = [&] { return check_accumulators(rule, t) == 0; };
  const auto clip = [&] { return clip_globally(rule, how, t) == 0; };
  // The norm of all gradients comes before the accumulators' check there.
  const bool is_sgd = rule.function().family == optimizer_family::sgd;
  if (is_sgd ? !clip() || !check() : !check() || !clip()) return -1;
  return stepper(rule, t).run(how);
}

bool clips_values(int32_t kind) { return kind == VELTOptimizerClippingByValue; }

optimizer_sgd_fields without_clipping(const optimizer_sgd_clipping_fields& f) {
  return {f.learning_rate, f.momentum, f.gradient_scale, f.regularization_scale, clips_values(f.clipping_kind),
          f.clip_min, f.clip_max, f.nesterov, f.regularization_kind, f.momentum_variant};
}
optimizer_adam_fields without_clipping(const optimizer_adam_clipping_fields& f) {
  return {f.learning_rate, f.beta1, f.beta2, f.time_step, f.epsilon, f.gradient_scale, f.regularization_scale,
          clips_values(f.clipping_kind), f.clip_min, f.clip_max, f.regularization_kind};
}
optimizer_rmsprop_fields without_clipping(const optimizer_rmsprop_clipping_fields& f) {
  return {f.learning_rate, f.alpha, f.epsilon, f.centered, f.momentum, f.gradient_scale, f.regularization_scale,
          clips_values(f.clipping_kind), f.clip_min, f.clip_max, f.regularization_kind};
}

template <class Fields> int run_clipped(const optimizer_function& row, const void* fields, const tensors& t) {
  const auto& given = *static_cast<const Fields*>(fields);
  const auto plain = without_clipping(given);
  clipping how = {given.clipping_kind, given.max_norm, given.global_norm};
  // Its single gradient is clipped by its own norm.
  if (row.family == optimizer_family::sgd && how.kind == VELTOptimizerClippingByGlobalNorm && t.count < 2)
    how.kind = VELTOptimizerClippingByNorm;
  return run({row, &plain}, how, t);
}

}  // namespace

int optimizer_step(uint32_t function, const void* fields, size_t count, VELTNDArrayDescriptor** parameters,
                   const VELTNDArrayDescriptor** gradients, VELTNDArrayDescriptor** accumulators) {
  const optimizer_function* const row = find_optimizer_function(function);
  if (!row) return refuse("VELT Optimizer Apply: Error unsupported optimizer function");
  if (!fields) return refuse("VELT Optimizer Apply: Error OptimizerAlgFields is NULL");
  if (!parameters) return refuse("VELT Optimizer Apply: parameter array pointer is NULL");
  if (!gradients) return refuse("VELT Optimizer Apply: gradient array pointer is NULL");
  const tensors t = {count, parameters, gradients, accumulators};
  if (!row->clips) return run({*row, fields}, {}, t);
  const auto run_with = row->family == optimizer_family::sgd    ? run_clipped<optimizer_sgd_clipping_fields>
                        : row->family == optimizer_family::adam ? run_clipped<optimizer_adam_clipping_fields>
                                                                : run_clipped<optimizer_rmsprop_clipping_fields>;
  return run_with(*row, fields, t);
}

}  // namespace velt
