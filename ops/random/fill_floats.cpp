#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "kernels/random/random_kernels.h"
#include "ops/random/fill_rows.h"
#include "ops/random/generator.h"

#include <cmath>

namespace velt {
namespace {

struct float_filler {
  random_distribution kind;
  // Parameters of the distribution: low and (high - low) / 2^32 of a uniform one, mean and standard deviation of a
  // normal one, or the probability of a Bernoulli distribution.
  float first_parameter, second_parameter;
  // Whether values are drawn from half of the range and then doubled, because high - low overflows.
  bool doubles_values;
  VELTDataType type;
  static constexpr bool must_run_in_order = false;

  uint64_t count_words(uint64_t n) const { return kind == random_distribution::normal ? n + n % 2 : n; }

  void fill(random_stream& stream, size_t n, void* out) const {
    constexpr size_t max_chunk_size = 2048;
    const element_conversion from_fp32(VELTDataTypeFloat32, type);
    uint32_t words[max_chunk_size];
    float values[max_chunk_size];
    for (size_t begin = 0, chunk_size; begin < n; begin += chunk_size) {
      chunk_size = std::min(max_chunk_size, n - begin);
      void* const chunk_out = element_ptr(out, type, begin);
      float* const result = type == VELTDataTypeFloat32 ? static_cast<float*>(chunk_out) : values;
      stream.draw_words(words, count_words(chunk_size));
      fill_from_words(words, chunk_size, result);
      if (result == values) from_fp32.convert(chunk_size, values, chunk_out);
    }
  }

  void fill_from_words(const uint32_t* random_words, size_t n, float* out) const {
    const random_kernels& kernels = select_kernels_for_cpu(random_table);
    switch (kind) {
      case random_distribution::normal:
        return kernels.fill_normal(random_words, n, first_parameter, second_parameter, out);
      case random_distribution::bernoulli: return kernels.fill_bernoulli(random_words, n, first_parameter, out);
      default: kernels.fill_uniform(random_words, n, first_parameter, second_parameter, out);
    }
    if (doubles_values)
      for (size_t i = 0; i < n; ++i) out[i] *= 2;
  }
};

float round_to_type(VELTDataType type, float value) {
  switch (type) {
    case VELTDataTypeFloat16: return to_float(to_half(std::clamp(value, -65504.0f, 65504.0f)));
    case VELTDataTypeBFloat16: return to_float(to_bf16(std::clamp(value, -0x1.fep127f, 0x1.fep127f)));
    default: return value;
  }
}

// Names of a distribution and of its parameters, for messages.
struct distribution_names { const char *name, *parameters; };
distribution_names get_distribution_names(random_distribution kind) {
  switch (kind) {
    case random_distribution::normal: return {"Normal", "Mean and standard deviation are"};
    case random_distribution::bernoulli: return {"Bernoulli", "probability is"};
    default: return {"Uniform", "Range bounds are"};
  }
}

bool check_distribution(const float_distribution& distribution, VELTDataType type) {
  const auto [name, parameters] = get_distribution_names(distribution.kind);
  const bool has_second = distribution.kind != random_distribution::bernoulli;
  if (type != VELTDataTypeFloat32 &&
      (round_to_type(type, distribution.first_parameter) != distribution.first_parameter ||
       (has_second && round_to_type(type, distribution.second_parameter) != distribution.second_parameter)))
    return log_error("VELT Random Fill %s Float: %s not exactly representable as %s\n", name, parameters,
                    type == VELTDataTypeFloat16 ? "fp16" : "bf16");
  switch (distribution.kind) {
    case random_distribution::normal:
      return !(distribution.second_parameter < 0 ||
               (distribution.second_parameter == 0 && !distribution.allows_constant)) ||
             log_error("VELT Random Fill Normal Float: Standard deviation (%g) is not greater than zero\n",
                       static_cast<double>(distribution.second_parameter));
    case random_distribution::bernoulli:
      return !(distribution.first_parameter < 0 || distribution.first_parameter > 1) ||
             log_error("VELT Random Fill Bernoulli Float: probability (%g) is not within zero and one\n",
                      static_cast<double>(distribution.first_parameter));
    default:
      return !(distribution.first_parameter > distribution.second_parameter ||
               (distribution.first_parameter == distribution.second_parameter && !distribution.allows_constant)) ||
             log_error("VELT Random Fill Uniform Float: Range (%g, %g) is empty\n",
                       static_cast<double>(distribution.first_parameter),
                       static_cast<double>(distribution.second_parameter));
  }
}

float_filler make_float_filler(const float_distribution& distribution, VELTDataType type) {
  float_filler filler = {distribution.kind, distribution.first_parameter, distribution.second_parameter, false, type};
  if (distribution.kind != random_distribution::uniform) return filler;
  const float range_size = distribution.second_parameter - distribution.first_parameter,
              rounded_range_size = type == VELTDataTypeFloat16 ? to_float(to_half(range_size)) : range_size;
  filler.doubles_values = std::isinf(range_size) && std::isfinite(distribution.first_parameter) &&
                          std::isfinite(distribution.second_parameter);
  if (filler.doubles_values) filler.first_parameter /= 2;
  filler.second_parameter =
      (filler.doubles_values            ? distribution.second_parameter / 2 - distribution.first_parameter / 2
       : std::isinf(rounded_range_size) ? range_size
                                        : rounded_range_size) *
      0x1p-32f;
  return filler;
}

}  // namespace

int fill_floats(random_stream& stream, const view& out, size_t threads, const float_distribution& distribution) {
  if (!is_floating(out.data_type)) return report_failure_with_errno("VELT Random Fill Float: Unsupported data type");
  if (distribution.kind == random_distribution::categorical || distribution.kind > random_distribution::bernoulli)
    return report_failure_with_errno("VELT Random Fill Float: Distribution type not supported\n");
  if (!check_distribution(distribution, out.data_type)) return -1;
  fill_rows(stream, out, threads, make_float_filler(distribution, out.data_type));
  return 0;
}

int random_fill_float(random_generator& generator, const VELTNDArrayDescriptor& out,
                      const float_distribution& distribution) {
  view tensor;
  if (ndarray_to_canonical(out, tensor) != 0 || !tensor.data)
    return report_failure_with_errno("VELT Random Fill Uniform Float: Invalid descriptor");
  const std::lock_guard guard(generator.lock);
  return fill_floats(generator.stream, tensor, layer_thread_count(generator.parameters), distribution);
}

}  // namespace velt
