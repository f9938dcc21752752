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

// The names of a tensor in error messages.
struct operand_message_names {
  const char *in_null_error, *in_shape_error, *in_type_error, *type_error_subject;
  const char* bf16_name = "Bfloat16";
};
constexpr operand_message_names parameter_names = {"parameter", "", "Parameter", "Parameter"},
                                gradient_names = {"gradient", "Gradient", "Gradient", "Gradient"},
                                velocity_names = {"accumulator", "Accumulator", "Accumulator", "Accumulator",
                                                  "BFloat16"};
constexpr operand_message_names moment_names[] = {{"accumulator1", "Accumulator1", "accumulator1", "Accumulator"},
                                                  {"accumulator2", "Accumulator2", "accumulator2", "Accumulator"},
                                                  {"accumulator3", "Accumulator3", "accumulator3", "Accumulator"}};
constexpr operand_message_names mean_square_names = {"accumulator_n", "Accumulator", "accumulator_n", "Accumulator"},
                                mean_gradient_names = {"accumulator_g", "Accumulator", "accumulator_g", "Accumulator"},
                                momentum_names = {"momentum", "Accumulator", "momentum", "Accumulator"};

constexpr size_t max_operands = 5;               // a gradient, a parameter, and up to three accumulators

bool is_first_major(VELTDataLayout layout) {
  return layout >> 12 == ((layout >> 16) << 4 | 8) && (layout & 0xfff) == 1;
}

// Converts a descriptor to a last-major layout, in which dimension 0 is the innermost one, with sizes and strides for
// at least five dimensions. Logs an error and returns false if the layout isn't supported. The order of the strides
// isn't changed, because first-major tensors either have no strides or list that of the innermost dimension first.
bool normalize_layout(VELTNDArrayDescriptor& d) {
  constexpr size_t min_rank = 5;
  const size_t rank = descriptor_size_count(d.layout);
  if (is_first_major(d.layout)) {
    if (rank > min_rank) return log_error("VELT Optimizer Init: Unsupported layout");
    std::reverse(d.size, d.size + rank);
    d.layout -= 1;
  }
  // Dimensions beyond the tensor's rank get the size 1, because the caller may not have set them. Strides of 0 are
  // replaced by those of a packed tensor.
  for (size_t k = rank; k < min_rank; ++k) d.size[k] = 1, d.stride[k] = 0;
  for (size_t k = 0; k < min_rank; ++k) {
    if (d.stride[k] == 0) d.stride[k] = k == 0 ? 1 : d.size[k - 1] * d.stride[k - 1];
    if (d.size[k] == 0) d.size[k] = 1;
  }
  return true;
}

bool have_same_shape(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
  const size_t rank = std::max<size_t>(5, clamped_layout_rank(a.layout));
  return std::equal(a.size, a.size + rank, b.size) && std::equal(a.stride, a.stride + rank, b.stride);
}

// Returns the number of elements of a tensor, or 0 if they aren't contiguous. `normalize_layout` must have been called
// for the descriptor.
size_t count_contiguous_elements(const VELTNDArrayDescriptor& d) {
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

bool has_data(const VELTNDArrayDescriptor* d) { return d && d->data; }

int report_strided_parameter(size_t parameter_index) {
  return report_failure(
      "VELT Optimizer Apply: Error in parameter %zu: parameter descriptor must be contiguous such that "
      "stride[0]=1 and for every N>0 stride[N]=stride[N-1]*size[N-1]",
      parameter_index);
}

constexpr size_t scratch_elements = 2048;

// Returns the sum of the squares of all elements. The sums of chunks are added in double precision, since small terms
// would be lost in a large fp32 sum.
double sum_squares(const VELTNDArrayDescriptor& d, size_t element_count) {
  const element_conversion to_fp32(d.data_type, VELTDataTypeFloat32);
  const auto sum_squares_kernel = select_kernels_for_cpu(optimizer_table).sum_squares;
  double total = 0;
  alignas(64) float scratch[scratch_elements];
  for (size_t position = 0, chunk_length; position < element_count; position += chunk_length) {
    chunk_length = std::min(scratch_elements, element_count - position);
    const void* elements = element_ptr(d, position);
    if (d.data_type != VELTDataTypeFloat32) to_fp32.convert(chunk_length, elements, scratch), elements = scratch;
    float chunk_sum;
    sum_squares_kernel(&chunk_sum, static_cast<const float*>(elements), chunk_length, 1, 0);
    total += chunk_sum;
  }
  return total;
}

// --- Optimizers ----------------------------------------------------------------------------------------------

struct clipping {
  int32_t clipping_kind = VELTOptimizerClippingNone;
  float max_norm = 0, global_norm = 0;
};

// The arrays of descriptors that the caller passes. `accumulators` contains the first accumulator of every parameter,
// then the second accumulator of every parameter, and so on.
struct optimizer_tensors {
  size_t count;
  VELTNDArrayDescriptor** parameters;
  const VELTNDArrayDescriptor** gradients;
  VELTNDArrayDescriptor** accumulators;
};

const operand_message_names* get_accumulator_names(optimizer_rule& rule, size_t accumulator) {
  if (rule.function().family == optimizer_family::sgd) return &velocity_names;
  if (rule.function().family == optimizer_family::adam) return &moment_names[accumulator];
  const bool is_mean_gradient = accumulator == 1 && rule.fields<optimizer_rmsprop_fields>().centered;
  return accumulator == 0 ? &mean_square_names : is_mean_gradient ? &mean_gradient_names : &momentum_names;
}

int check_accumulators(optimizer_rule& rule, const optimizer_tensors& tensors) {
  const optimizer_family family = rule.function().family;
  if (family == optimizer_family::adam && rule.fields<optimizer_adam_fields>().time_step < 1)
    return report_failure(
        "VELT Optimizer Apply: Error time_step is not valid for Adam optimizer. minimal time step value is 1");
  if (tensors.accumulators || rule.accumulator_count() == 0) return 0;
  if (family == optimizer_family::sgd) return report_failure("VELT Optimizer Apply: accumulator array pointer is NULL");
  return report_failure("VELT Optimizer Apply: %s optimizer require accumulators pointer to be valid",
                        family == optimizer_family::adam ? "Adam" : "RMSProp");
}

// --- Steps ---------------------------------------------------------------------------------------------------

class optimizer_step_runner {
 public:
  optimizer_step_runner(const optimizer_rule& rule, const optimizer_tensors& tensors)
      : rule_(rule), tensors_(tensors), operand_count_(2 + rule.accumulator_count()) {
    for (size_t k = 2; k < operand_count_; ++k) message_names_[k] = get_accumulator_names(rule_, k - 2);
  }

  int update_all_parameters(const clipping& clipping_options) {
    const float gradient_scale = rule_.gradient_scale();
    for (size_t i = 0; i < tensors_.count; ++i) {
      const size_t element_count = load_parameter_tensors(i);
      if (element_count == 0) return -1;
      if (clipping_options.clipping_kind == VELTOptimizerClippingByNorm) {
        const auto norm = static_cast<float>(std::sqrt(sum_squares(descriptors_[0], element_count)));
        rule_.gradient_scale() = norm > clipping_options.max_norm
                                     ? compute_clipped_scale(gradient_scale, clipping_options.max_norm, norm)
                                     : gradient_scale;
      }
      if (i == 0 && rule_.validate_and_prepare() != 0) return -1;
      update_parameter(element_count);
    }
    return 0;
  }

 private:
  float compute_clipped_scale(float scale, float max_norm, float norm) const {
    return rule_.function().family == optimizer_family::sgd ? max_norm * scale / norm : scale * (max_norm / norm);
  }

  // Copies and validates the descriptors of the i-th parameter, its gradient and its accumulators. Returns their number
  // of elements, or logs an error and returns 0.
  size_t load_parameter_tensors(size_t parameter_index) {
    const VELTNDArrayDescriptor* pointers[max_operands] = {tensors_.gradients[parameter_index],
                                                           tensors_.parameters[parameter_index]};
    for (size_t k = 2; k < operand_count_; ++k)
      pointers[k] = tensors_.accumulators[(k - 2) * tensors_.count + parameter_index];
    constexpr size_t check_order[] = {1, 0, 2, 3, 4};
    const auto all_operands_pass = [&](auto&& check) {
      return std::all_of(check_order, check_order + operand_count_, check);
    };
    const bool are_operands_valid =
        all_operands_pass([&](size_t k) {
          return has_data(pointers[k]) || report_failure<false>("VELT Optimizer Apply: %s pointer number %zu is NULL",
                                                                message_names_[k]->in_null_error, parameter_index);
        }) &&
        all_operands_pass([&](size_t k) { return normalize_layout(descriptors_[k] = *pointers[k]); }) &&
        all_operands_pass([&](size_t k) {
          return k == 1 || have_same_shape(descriptors_[1], descriptors_[k]) ||
                 report_failure<false>(
                     "VELT Optimizer Apply: Error in parameter %zu: Parameter and %s descriptors must have the same "
                     "sizes and strides",
                     parameter_index, message_names_[k]->in_shape_error);
        }) &&
        all_operands_pass([&](size_t k) {
          return is_floating(descriptors_[k].data_type) ||
                 report_failure<false>(
                     "VELT Optimizer Apply: Error in %s %zu: %s data type is not Float32 / Float16 / %s",
                     message_names_[k]->in_type_error, parameter_index, message_names_[k]->type_error_subject,
                     message_names_[k]->bf16_name);
        });
    if (!are_operands_valid) return 0;
    const size_t count = count_contiguous_elements(descriptors_[1]);
    if (count == 0) report_strided_parameter(parameter_index);
    return count;
  }

  // Updates the parameter whose descriptors were loaded last. Tensors that aren't fp32 are converted in chunks that fit
  // into the scratch buffer.
  void update_parameter(size_t count) const {
    const auto needs_conversion = [](const VELTNDArrayDescriptor& d) { return d.data_type != VELTDataTypeFloat32; };
    const auto converted_count =
        static_cast<size_t>(std::count_if(descriptors_, descriptors_ + operand_count_, needs_conversion));
    const size_t max_elements = converted_count == 0 ? count : scratch_elements / converted_count / 8 * 8;
    element_conversion to_fp32[max_operands], from_fp32[max_operands];
    for (size_t k = 0; k < operand_count_; ++k) {
      to_fp32[k] = {descriptors_[k].data_type, VELTDataTypeFloat32};
      from_fp32[k] = {VELTDataTypeFloat32, descriptors_[k].data_type};
    }
    alignas(64) float scratch[scratch_elements];
    for (size_t position = 0, chunk_length; position < count; position += chunk_length) {
      chunk_length = std::min(max_elements, count - position);
      float *fp32_operands[max_operands], *next_scratch = scratch;
      for (size_t k = 0; k < operand_count_; ++k) {
        void* const elements = element_ptr(descriptors_[k], position);
        fp32_operands[k] = needs_conversion(descriptors_[k]) ? std::exchange(next_scratch, next_scratch + max_elements)
                                                             : static_cast<float*>(elements);
        if (needs_conversion(descriptors_[k])) to_fp32[k].convert(chunk_length, elements, fp32_operands[k]);
      }
      rule_(chunk_length, fp32_operands[0], fp32_operands + 1);
      for (size_t k = 1; k < operand_count_; ++k)
        if (needs_conversion(descriptors_[k]))
          from_fp32[k].convert(chunk_length, fp32_operands[k], element_ptr(descriptors_[k], position));
    }
  }

  optimizer_rule rule_;
  const optimizer_tensors& tensors_;
  const operand_message_names* message_names_[max_operands] = {&gradient_names, &parameter_names};
  // Number of tensors for each parameter: the gradient, the parameter and the accumulators.
  const size_t operand_count_;
  VELTNDArrayDescriptor descriptors_[max_operands];
};

// Returns the norm of all gradients together: `known_norm` if that isn't 0, otherwise the norm is computed. Logs an
// error and returns nullopt if a gradient is invalid.
std::optional<float> compute_global_norm(const optimizer_tensors& tensors, float known_norm) {
  if (known_norm != 0) return known_norm;
  double sum = 0;
  for (size_t i = 0; i < tensors.count; ++i) {
    if (!has_data(tensors.gradients[i])) {
      report_failure("VELT Optimizer Apply: gradient pointer number %zu is NULL", i);
      return {};
    }
    VELTNDArrayDescriptor d = *tensors.gradients[i];
    if (!normalize_layout(d)) return {};
    const size_t count = is_floating(d.data_type) ? count_contiguous_elements(d) : 0;
    if (count == 0) {
      report_strided_parameter(i);
      return {};
    }
    sum += sum_squares(d, count);
  }
  return static_cast<float>(std::sqrt(sum));
}

int apply_global_clipping(optimizer_rule& rule, const clipping& clipping_options, const optimizer_tensors& tensors) {
  if (clipping_options.clipping_kind != VELTOptimizerClippingByGlobalNorm) return 0;
  const std::optional<float> norm = compute_global_norm(tensors, clipping_options.global_norm);
  if (!norm) return -1;
  if (*norm > clipping_options.max_norm) rule.gradient_scale() *= clipping_options.max_norm / *norm;
  return 0;
}

int run_optimizer(optimizer_rule rule, const clipping& clipping_options, const optimizer_tensors& tensors) {
  const auto has_valid_accumulators = [&] { return check_accumulators(rule, tensors) == 0; };
  const auto apply_clipping = [&] { return apply_global_clipping(rule, clipping_options, tensors) == 0; };
  // Clipping by the global norm computes the norm of all gradients, which fails if a gradient is invalid. SGD does this
  // before the accumulators are checked, and other optimizers do it afterwards. This only determines which error is
  // reported if both are invalid.
  const bool is_sgd = rule.function().family == optimizer_family::sgd;
  if (is_sgd ? !apply_clipping() || !has_valid_accumulators() : !has_valid_accumulators() || !apply_clipping())
    return -1;
  return optimizer_step_runner(rule, tensors).update_all_parameters(clipping_options);
}

bool is_clipped_by_value(int32_t kind) { return kind == VELTOptimizerClippingByValue; }

optimizer_sgd_fields remove_clipping_fields(const optimizer_sgd_clipping_fields& f) {
  return {f.learning_rate, f.momentum, f.gradient_scale, f.regularization_scale, is_clipped_by_value(f.clipping_kind),
          f.clip_min, f.clip_max, f.nesterov, f.regularization_kind, f.momentum_variant};
}
optimizer_adam_fields remove_clipping_fields(const optimizer_adam_clipping_fields& f) {
  return {f.learning_rate, f.beta1, f.beta2, f.time_step, f.epsilon, f.gradient_scale, f.regularization_scale,
          is_clipped_by_value(f.clipping_kind), f.clip_min, f.clip_max, f.regularization_kind};
}
optimizer_rmsprop_fields remove_clipping_fields(const optimizer_rmsprop_clipping_fields& f) {
  return {f.learning_rate, f.alpha, f.epsilon, f.centered, f.momentum, f.gradient_scale, f.regularization_scale,
          is_clipped_by_value(f.clipping_kind), f.clip_min, f.clip_max, f.regularization_kind};
}

template <class Fields>
int run_with_clipping(const optimizer_function& function, const void* fields, const optimizer_tensors& tensors) {
  const auto& options = *static_cast<const Fields*>(fields);
  const auto fields_without_clipping = remove_clipping_fields(options);
  clipping clipping_options = {options.clipping_kind, options.max_norm, options.global_norm};
  // With a single parameter, SGD computes the norm of its gradient, and ignores the global norm that the caller passes.
  if (function.family == optimizer_family::sgd && clipping_options.clipping_kind == VELTOptimizerClippingByGlobalNorm &&
      tensors.count < 2)
    clipping_options.clipping_kind = VELTOptimizerClippingByNorm;
  return run_optimizer({function, &fields_without_clipping}, clipping_options, tensors);
}

}  // namespace

int optimizer_step(uint32_t function, const void* fields, size_t count, VELTNDArrayDescriptor** parameters,
                   const VELTNDArrayDescriptor** gradients, VELTNDArrayDescriptor** accumulators) {
  const optimizer_function* const optimizer = find_optimizer_function(function);
  if (!optimizer) return report_failure("VELT Optimizer Apply: Error unsupported optimizer function");
  if (!fields) return report_failure("VELT Optimizer Apply: Error OptimizerAlgFields is NULL");
  if (!parameters) return report_failure("VELT Optimizer Apply: parameter array pointer is NULL");
  if (!gradients) return report_failure("VELT Optimizer Apply: gradient array pointer is NULL");
  const optimizer_tensors tensors = {count, parameters, gradients, accumulators};
  if (!optimizer->clips_gradients) return run_optimizer({*optimizer, fields}, {}, tensors);
  const auto run_function =
      optimizer->family == optimizer_family::sgd    ? run_with_clipping<optimizer_sgd_clipping_fields>
      : optimizer->family == optimizer_family::adam ? run_with_clipping<optimizer_adam_clipping_fields>
                                                    : run_with_clipping<optimizer_rmsprop_clipping_fields>;
  return run_function(*optimizer, fields, tensors);
}

}  // namespace velt
