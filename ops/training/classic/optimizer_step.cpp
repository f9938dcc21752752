#include "ops/training/classic/optimizer_step.h"

#include "foundation/element.h"
#include "foundation/layout.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "kernels/training/optimizers.h"
#include "ops/training/classic/descriptors.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <optional>

namespace velt {
namespace {

// --- Tensors -------------------------------------------------------------------------------------------------

// The tensors that belong to a parameter, in the order in which they are checked.
enum operand : size_t { parameter_operand, gradient_operand, first_accumulator };
constexpr size_t max_operands = first_accumulator + 3;

// The names of a tensor in the error messages for a null pointer, for a different shape and for an unsupported type.
// The last one has two names.
struct operand_message_names {
  const char *in_null_error, *in_shape_error, *in_type_error, *type_error_subject;
  const char* bf16_name = "Bfloat16";
};
constexpr operand_message_names parameter_names = {"parameter", "", "Parameter", "Parameter"};
constexpr operand_message_names gradient_names = {"gradient", "Gradient", "Gradient", "Gradient"};
constexpr operand_message_names velocity_names = {
    "accumulator", "Accumulator", "Accumulator", "Accumulator", "BFloat16"};
constexpr operand_message_names moment_names[] = {
    {"accumulator1", "Accumulator1", "accumulator1", "Accumulator"},
    {"accumulator2", "Accumulator2", "accumulator2", "Accumulator"},
    {"accumulator3", "Accumulator3", "accumulator3", "Accumulator"}};
constexpr operand_message_names mean_square_names = {"accumulator_n", "Accumulator", "accumulator_n", "Accumulator"};
constexpr operand_message_names mean_gradient_names = {"accumulator_g", "Accumulator", "accumulator_g", "Accumulator"};
constexpr operand_message_names momentum_names = {"momentum", "Accumulator", "momentum", "Accumulator"};

// Converts a descriptor to a last-major layout, in which dimension 0 is the innermost one, with sizes and strides for
// at least `min_descriptor_rank` dimensions. Logs an error and returns false if the layout isn't supported. The order
// of the strides isn't changed, because first-major tensors either have no strides or list that of the innermost
// dimension first.
bool normalize_layout(VELTNDArrayDescriptor& d) {
  const size_t rank = descriptor_size_count(d.layout);
  if (is_first_major_layout(d.layout)) {
    if (rank > min_descriptor_rank) return log_error("VELT Optimizer Init: Unsupported layout");
    std::reverse(d.size, d.size + rank);
    constexpr VELTDataLayout first_to_last_major = VELTDataLayout1DFirstMajor - VELTDataLayout1DLastMajor;
    d.layout -= first_to_last_major;
  }
  // The caller may not have set the dimensions beyond the tensor's rank.
  for (size_t k = rank; k < min_descriptor_rank; ++k) {
    d.size[k] = 0;
    d.stride[k] = 0;
  }
  set_missing_sizes_and_strides(d);
  return true;
}

bool have_same_shape(const VELTNDArrayDescriptor& a, const VELTNDArrayDescriptor& b) {
  const size_t rank = std::max(min_descriptor_rank, clamped_layout_rank(a.layout));
  return std::equal(a.size, a.size + rank, b.size) && std::equal(a.stride, a.stride + rank, b.stride);
}

bool is_supported_layout(VELTDataLayout layout) {
  switch (layout) {
    case VELTDataLayoutVector:
    case VELTDataLayoutRowMajorMatrix:
    case VELTDataLayoutColumnMajorMatrix:
    case VELTDataLayoutImageCHW:
    case VELTDataLayoutConvolutionWeightsOIHW: return true;
    default: return is_last_major_layout(layout);
  }
}

// Returns the number of elements of a tensor, or 0 if they aren't contiguous. `normalize_layout` must have been called
// for the descriptor.
size_t count_contiguous_elements(const VELTNDArrayDescriptor& d) {
  const size_t rank = layout_rank(d.layout);
  if (!is_supported_layout(d.layout) || rank == 0 || rank > max_rank) return 0;
  size_t count = 1;
  for (size_t k = 0; k < rank; ++k) {
    if (d.stride[k] != 0 && d.stride[k] != count) return 0;
    const bool overflows = __builtin_mul_overflow(count, d.size[k], &count);
    if (overflows) return 0;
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

// All computations are in fp32. Other tensors are converted in chunks, in a scratch buffer with this number of floats.
constexpr size_t scratch_elements = 2048;
bool needs_conversion(const VELTNDArrayDescriptor& d) { return d.data_type != VELTDataTypeFloat32; }

// Returns the sum of the squares of all elements. The sums of chunks are added in double precision, since small terms
// would be lost in a large fp32 sum.
double sum_squares(const VELTNDArrayDescriptor& d, size_t element_count) {
  const element_conversion to_fp32(d.data_type, VELTDataTypeFloat32);
  const auto sum_squares_per_row = select_kernels_for_cpu(optimizer_table).sum_squares;
  constexpr size_t row_count = 1;
  constexpr ptrdiff_t row_stride = 0;
  double total = 0;
  alignas(64) float scratch[scratch_elements];
  for (size_t position = 0; position < element_count; position += scratch_elements) {
    const size_t chunk_length = std::min(scratch_elements, element_count - position);
    const void* elements = element_ptr(d, position);
    if (needs_conversion(d)) {
      to_fp32.convert(chunk_length, elements, scratch);
      elements = scratch;
    }
    float chunk_sum;
    sum_squares_per_row(&chunk_sum, static_cast<const float*>(elements), chunk_length, row_count, row_stride);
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

const operand_message_names& get_accumulator_names(const optimizer_rule& rule, size_t accumulator) {
  if (rule.function().family == optimizer_family::sgd) return velocity_names;
  if (rule.function().family == optimizer_family::adam) return moment_names[accumulator];
  if (accumulator == 0) return mean_square_names;
  const bool has_mean_gradient = rule.fields<optimizer_rmsprop_fields>().centered;
  return accumulator == 1 && has_mean_gradient ? mean_gradient_names : momentum_names;
}

// Returns 0 if the caller has passed the accumulators that the optimizer needs. Otherwise logs an error and returns -1.
int check_accumulators(const optimizer_rule& rule, const optimizer_tensors& tensors) {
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
      : rule_(rule), tensors_(tensors), operand_count_(first_accumulator + rule.accumulator_count()) {
    message_names_[parameter_operand] = &parameter_names;
    message_names_[gradient_operand] = &gradient_names;
    for (size_t k = first_accumulator; k < operand_count_; ++k)
      message_names_[k] = &get_accumulator_names(rule_, k - first_accumulator);
  }

  int update_all_parameters(const clipping& clipping_options) {
    const float gradient_scale = rule_.gradient_scale();
    for (size_t i = 0; i < tensors_.count; ++i) {
      const size_t element_count = load_parameter_tensors(i);
      if (element_count == 0) return -1;
      if (clipping_options.clipping_kind == VELTOptimizerClippingByNorm)
        rule_.gradient_scale() = compute_clipped_scale(gradient_scale, clipping_options.max_norm, element_count);
      if (i == 0 && rule_.validate_and_prepare() != 0) return -1;
      update_parameter(element_count);
    }
    return 0;
  }

 private:
  // Returns the factor for the loaded gradient. This is `scale`, or less if the gradient's norm exceeds `max_norm`.
  float compute_clipped_scale(float scale, float max_norm, size_t element_count) const {
    const auto norm = static_cast<float>(std::sqrt(sum_squares(descriptors_[gradient_operand], element_count)));
    if (!(norm > max_norm)) return scale;
    // Both orders of operations are part of the interface, since they round differently.
    const bool is_sgd = rule_.function().family == optimizer_family::sgd;
    return is_sgd ? max_norm * scale / norm : scale * (max_norm / norm);
  }

  // Copies and validates the descriptors of the i-th parameter, its gradient and its accumulators. Returns their number
  // of elements, or logs an error and returns 0.
  size_t load_parameter_tensors(size_t parameter_index) {
    if (!load_descriptors(parameter_index)) return 0;
    if (!check_shapes(parameter_index)) return 0;
    if (!check_types(parameter_index)) return 0;
    const size_t element_count = count_contiguous_elements(descriptors_[parameter_operand]);
    if (element_count == 0) report_strided_parameter(parameter_index);
    return element_count;
  }

  const VELTNDArrayDescriptor* find_descriptor(size_t parameter_index, size_t k) const {
    if (k == parameter_operand) return tensors_.parameters[parameter_index];
    if (k == gradient_operand) return tensors_.gradients[parameter_index];
    return tensors_.accumulators[(k - first_accumulator) * tensors_.count + parameter_index];
  }

  bool load_descriptors(size_t parameter_index) {
    for (size_t k = 0; k < operand_count_; ++k) {
      const VELTNDArrayDescriptor* const descriptor = find_descriptor(parameter_index, k);
      if (!has_data(descriptor))
        return report_failure<false>("VELT Optimizer Apply: %s pointer number %zu is NULL",
                                     message_names_[k]->in_null_error, parameter_index);
      descriptors_[k] = *descriptor;
    }
    return std::all_of(descriptors_, descriptors_ + operand_count_, normalize_layout);
  }

  bool check_shapes(size_t parameter_index) const {
    for (size_t k = gradient_operand; k < operand_count_; ++k)
      if (!have_same_shape(descriptors_[parameter_operand], descriptors_[k]))
        return report_failure<false>(
            "VELT Optimizer Apply: Error in parameter %zu: Parameter and %s descriptors must have the same "
            "sizes and strides",
            parameter_index, message_names_[k]->in_shape_error);
    return true;
  }

  bool check_types(size_t parameter_index) const {
    for (size_t k = 0; k < operand_count_; ++k)
      if (!is_floating(descriptors_[k].data_type))
        return report_failure<false>(
            "VELT Optimizer Apply: Error in %s %zu: %s data type is not Float32 / Float16 / %s",
            message_names_[k]->in_type_error, parameter_index, message_names_[k]->type_error_subject,
            message_names_[k]->bf16_name);
    return true;
  }

  // Updates the parameter whose descriptors were loaded last.
  void update_parameter(size_t element_count) const {
    const auto converted_operands =
        static_cast<size_t>(std::count_if(descriptors_, descriptors_ + operand_count_, needs_conversion));
    if (converted_operands != 0) {
      const size_t max_chunk_length = scratch_elements / converted_operands / 8 * 8;     // whole vectors
      return update_in_chunks(element_count, max_chunk_length);
    }
    float* fp32_operands[max_operands] = {};
    for (size_t k = 0; k < operand_count_; ++k) fp32_operands[k] = static_cast<float*>(descriptors_[k].data);
    update_elements(element_count, fp32_operands);
  }

  // Updates a parameter whose tensors aren't all fp32. The tensors are the parameter itself, its gradient, and the
  // accumulators of the optimizer. Converts a chunk of each tensor to fp32, updates the chunks, and converts them back,
  // except for the gradient. All converted chunks are in one scratch buffer, so `max_chunk_length` times the number of
  // converted tensors must not exceed `scratch_elements`.
  void update_in_chunks(size_t element_count, size_t max_chunk_length) const {
    element_conversion to_fp32[max_operands], from_fp32[max_operands];
    for (size_t k = 0; k < operand_count_; ++k) {
      to_fp32[k] = {descriptors_[k].data_type, VELTDataTypeFloat32};
      from_fp32[k] = {VELTDataTypeFloat32, descriptors_[k].data_type};
    }
    alignas(64) float scratch[scratch_elements];
    for (size_t position = 0; position < element_count; position += max_chunk_length) {
      const size_t chunk_length = std::min(max_chunk_length, element_count - position);
      float* fp32_operands[max_operands] = {};
      float* free_scratch = scratch;
      for (size_t k = 0; k < operand_count_; ++k) {
        void* const elements = element_ptr(descriptors_[k], position);
        if (needs_conversion(descriptors_[k])) {
          to_fp32[k].convert(chunk_length, elements, free_scratch);
          fp32_operands[k] = free_scratch;
          free_scratch += max_chunk_length;
        } else {
          fp32_operands[k] = static_cast<float*>(elements);
        }
      }
      update_elements(chunk_length, fp32_operands);
      for (size_t k = 0; k < operand_count_; ++k) {
        const bool is_updated = k != gradient_operand;
        if (is_updated && needs_conversion(descriptors_[k]))
          from_fp32[k].convert(chunk_length, fp32_operands[k], element_ptr(descriptors_[k], position));
      }
    }
  }

  void update_elements(size_t n, float* const (&fp32_operands)[max_operands]) const {
    float* parameter_and_state[max_operands - 1] = {fp32_operands[parameter_operand]};
    std::copy(fp32_operands + first_accumulator, fp32_operands + operand_count_, parameter_and_state + 1);
    rule_(n, fp32_operands[gradient_operand], parameter_and_state);
  }

  optimizer_rule rule_;
  const optimizer_tensors& tensors_;
  const operand_message_names* message_names_[max_operands];
  const size_t operand_count_;                   // the parameter, the gradient and the accumulators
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
      return std::nullopt;
    }
    VELTNDArrayDescriptor d = *tensors.gradients[i];
    if (!normalize_layout(d)) return std::nullopt;
    const size_t count = is_floating(d.data_type) ? count_contiguous_elements(d) : 0;
    if (count == 0) {
      report_strided_parameter(i);
      return std::nullopt;
    }
    sum += sum_squares(d, count);
  }
  return static_cast<float>(std::sqrt(sum));
}

// Reduces the rule's factor for gradients if they must be clipped by their global norm. Returns 0 on success. Logs an
// error and returns -1 if a gradient is invalid.
int apply_global_clipping(optimizer_rule& rule, const clipping& clipping_options, const optimizer_tensors& tensors) {
  if (clipping_options.clipping_kind != VELTOptimizerClippingByGlobalNorm) return 0;
  const std::optional<float> norm = compute_global_norm(tensors, clipping_options.global_norm);
  if (!norm) return -1;
  if (*norm > clipping_options.max_norm) rule.gradient_scale() *= clipping_options.max_norm / *norm;
  return 0;
}

int run_optimizer(optimizer_rule rule, const clipping& clipping_options, const optimizer_tensors& tensors) {
  // Clipping fails if a gradient is invalid. SGD clips before the accumulators are checked, and other optimizers do it
  // afterwards. This only determines which error is reported if both are invalid.
  const bool is_sgd = rule.function().family == optimizer_family::sgd;
  if (is_sgd && apply_global_clipping(rule, clipping_options, tensors) != 0) return -1;
  if (check_accumulators(rule, tensors) != 0) return -1;
  if (!is_sgd && apply_global_clipping(rule, clipping_options, tensors) != 0) return -1;
  return optimizer_step_runner(rule, tensors).update_all_parameters(clipping_options);
}

// --- Functions with clipping ---------------------------------------------------------------------------------

bool is_clipped_by_value(int32_t kind) { return kind == VELTOptimizerClippingByValue; }

optimizer_sgd_fields remove_clipping_fields(const optimizer_sgd_clipping_fields& f) {
  return {.learning_rate = f.learning_rate, .momentum = f.momentum, .gradient_scale = f.gradient_scale,
          .regularization_scale = f.regularization_scale, .clip_gradients = is_clipped_by_value(f.clipping_kind),
          .clip_min = f.clip_min, .clip_max = f.clip_max, .nesterov = f.nesterov,
          .regularization_kind = f.regularization_kind, .momentum_variant = f.momentum_variant};
}
optimizer_adam_fields remove_clipping_fields(const optimizer_adam_clipping_fields& f) {
  return {.learning_rate = f.learning_rate, .beta1 = f.beta1, .beta2 = f.beta2, .time_step = f.time_step,
          .epsilon = f.epsilon, .gradient_scale = f.gradient_scale, .regularization_scale = f.regularization_scale,
          .clip_gradients = is_clipped_by_value(f.clipping_kind), .clip_min = f.clip_min, .clip_max = f.clip_max,
          .regularization_kind = f.regularization_kind};
}
optimizer_rmsprop_fields remove_clipping_fields(const optimizer_rmsprop_clipping_fields& f) {
  return {.learning_rate = f.learning_rate, .alpha = f.alpha, .epsilon = f.epsilon, .centered = f.centered,
          .momentum = f.momentum, .gradient_scale = f.gradient_scale, .regularization_scale = f.regularization_scale,
          .clip_gradients = is_clipped_by_value(f.clipping_kind), .clip_min = f.clip_min, .clip_max = f.clip_max,
          .regularization_kind = f.regularization_kind};
}

template <class Fields>
int run_with_clipping(const optimizer_function& function, const void* fields, const optimizer_tensors& tensors) {
  Fields options;
  std::memcpy(&options, fields, sizeof options);           // the caller's record may be unaligned
  const auto fields_without_clipping = remove_clipping_fields(options);
  clipping clipping_options = {
      .clipping_kind = options.clipping_kind, .max_norm = options.max_norm, .global_norm = options.global_norm};
  // With a single parameter, SGD computes the norm of its gradient, and ignores the global norm that the caller passes.
  const bool is_sgd = function.family == optimizer_family::sgd;
  const bool clips_by_global_norm = options.clipping_kind == VELTOptimizerClippingByGlobalNorm;
  if (is_sgd && clips_by_global_norm && tensors.count < 2) clipping_options.clipping_kind = VELTOptimizerClippingByNorm;
  return run_optimizer({function, &fields_without_clipping}, clipping_options, tensors);
}

}  // namespace

// Updates `count` parameters by their gradients. `function` is the code of an optimizer, such as Adam. `fields` points
// to a struct with the learning rate and other settings, whose type depends on the function. Functions that clip
// gradients have structs with more settings.
int optimizer_step(uint32_t function, const void* fields, size_t count, VELTNDArrayDescriptor** parameters,
                   const VELTNDArrayDescriptor** gradients, VELTNDArrayDescriptor** accumulators) {
  const optimizer_function* const optimizer = find_optimizer_function(function);
  if (!optimizer) return report_failure("VELT Optimizer Apply: Error unsupported optimizer function");
  if (!fields) return report_failure("VELT Optimizer Apply: Error OptimizerAlgFields is NULL");
  if (!parameters) return report_failure("VELT Optimizer Apply: parameter array pointer is NULL");
  if (!gradients) return report_failure("VELT Optimizer Apply: gradient array pointer is NULL");
  const optimizer_tensors tensors = {
      .count = count, .parameters = parameters, .gradients = gradients, .accumulators = accumulators};
  if (!optimizer->clips_gradients) {
    const clipping no_clipping;
    return run_optimizer({*optimizer, fields}, no_clipping, tensors);
  }
  switch (optimizer->family) {
    case optimizer_family::sgd: return run_with_clipping<optimizer_sgd_clipping_fields>(*optimizer, fields, tensors);
    case optimizer_family::adam: return run_with_clipping<optimizer_adam_clipping_fields>(*optimizer, fields, tensors);
    default: return run_with_clipping<optimizer_rmsprop_clipping_fields>(*optimizer, fields, tensors);
  }
}

}  // namespace velt
