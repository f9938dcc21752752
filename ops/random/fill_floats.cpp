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
  bool doubles_values = false;
  VELTDataType type;
  static constexpr bool must_run_in_order = false;

  uint64_t count_words(uint64_t n) const { return kind == random_distribution::normal ? n + n % 2 : n; }

  // Fills n elements of `out` with random values of the distribution. They are computed in fp32 from random words of 32
  // bits, and then converted to the type of the output.
  void fill(random_stream& stream, size_t n, void* out) const {
    constexpr size_t max_chunk_size = 2048;      // even, because `count_words` rounds up to pairs of words
    const element_conversion from_fp32(VELTDataTypeFloat32, type);
    uint32_t words[max_chunk_size];
    float values[max_chunk_size];
    for (size_t begin = 0; begin < n; begin += max_chunk_size) {
      const size_t chunk_size = std::min(max_chunk_size, n - begin);
      void* const chunk_out = element_ptr(out, type, begin);
      stream.draw_words(words, count_words(chunk_size));
      if (type == VELTDataTypeFloat32) {
        fill_from_words(words, chunk_size, static_cast<float*>(chunk_out));
      } else {
        fill_from_words(words, chunk_size, values);
        from_fp32.convert(chunk_size, values, chunk_out);
      }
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

// Whether a parameter can be used for this type. For 16-bit types, it must be finite, and the type must represent it
// exactly.
bool is_supported_parameter(VELTDataType type, float value) {
  switch (type) {
    case VELTDataTypeFloat16: return std::isfinite(value) && to_float(to_half(value)) == value;
    case VELTDataTypeBFloat16: return std::isfinite(value) && to_float(to_bf16(value)) == value;
    default: return true;
  }
}

// Returns whether the type can represent the parameters of the distribution. Logs an error if it can't.
bool check_precision(const float_distribution& distribution, VELTDataType type) {
  const bool has_second_parameter = distribution.kind != random_distribution::bernoulli;
  if (is_supported_parameter(type, distribution.first_parameter) &&
      (!has_second_parameter || is_supported_parameter(type, distribution.second_parameter)))
    return true;
  const char* const type_name = type == VELTDataTypeFloat16 ? "fp16" : "bf16";
  switch (distribution.kind) {
    case random_distribution::normal:
      return log_error(
          "VELT Random Fill Normal Float: Mean and standard deviation are not exactly representable as %s\n",
          type_name);
    case random_distribution::bernoulli:
      return log_error("VELT Random Fill Bernoulli Float: probability is not exactly representable as %s\n",
                       type_name);
    default:
      return log_error("VELT Random Fill Uniform Float: Range bounds are not exactly representable as %s\n", type_name);
  }
}

// Returns whether the parameters of the distribution are valid. Logs an error if they aren't. NaNs are valid.
bool check_parameters(const float_distribution& distribution) {
  const float first = distribution.first_parameter, second = distribution.second_parameter;
  switch (distribution.kind) {
    case random_distribution::normal: {
      const float deviation = second;
      const bool is_invalid = deviation < 0 || (deviation == 0 && !distribution.allows_constant);
      if (!is_invalid) return true;
      return log_error("VELT Random Fill Normal Float: Standard deviation (%g) is not greater than zero\n",
                       static_cast<double>(deviation));
    }
    case random_distribution::bernoulli: {
      const float probability = first;
      const bool is_invalid = probability < 0 || probability > 1;
      if (!is_invalid) return true;
      return log_error("VELT Random Fill Bernoulli Float: probability (%g) is not within zero and one\n",
                       static_cast<double>(probability));
    }
    default: {
      const float low = first, high = second;
      const bool is_empty = low > high || (low == high && !distribution.allows_constant);
      if (!is_empty) return true;
      return log_error("VELT Random Fill Uniform Float: Range (%g, %g) is empty\n", static_cast<double>(low),
                       static_cast<double>(high));
    }
  }
}

// Values are low + random word * (high - low) / 2^32. If high - low is too large for fp32, they are computed from half
// of each bound, and then doubled. For fp16, high - low is rounded to fp16. `low` and `high` already are fp16 values
// (see `check_precision`).
float_filler make_uniform_filler(float low, float high, VELTDataType type) {
  constexpr float words_to_unit_range = 0x1p-32f;
  float range_size = high - low;
  const bool overflows = std::isinf(range_size) && std::isfinite(low) && std::isfinite(high);
  if (overflows)
    return {.kind = random_distribution::uniform,
            .first_parameter = low / 2,
            .second_parameter = (high / 2 - low / 2) * words_to_unit_range,
            .doubles_values = true,
            .type = type};
  if (type == VELTDataTypeFloat16) {
    const float rounded_range_size = to_float(to_half(range_size));
    if (!std::isinf(rounded_range_size)) range_size = rounded_range_size;
  }
  return {.kind = random_distribution::uniform,
          .first_parameter = low,
          .second_parameter = range_size * words_to_unit_range,
          .type = type};
}

float_filler make_float_filler(const float_distribution& distribution, VELTDataType type) {
  if (distribution.kind == random_distribution::uniform)
    return make_uniform_filler(distribution.first_parameter, distribution.second_parameter, type);
  return {.kind = distribution.kind,
          .first_parameter = distribution.first_parameter,
          .second_parameter = distribution.second_parameter,
          .type = type};
}

}  // namespace

int fill_floats(random_stream& stream, const view& out, size_t threads, const float_distribution& distribution) {
  if (!is_floating(out.data_type)) return report_failure_with_errno("VELT Random Fill Float: Unsupported data type");
  if (distribution.kind == random_distribution::categorical || distribution.kind > random_distribution::bernoulli)
    return report_failure_with_errno("VELT Random Fill Float: Distribution type not supported\n");
  if (!check_precision(distribution, out.data_type) || !check_parameters(distribution)) return -1;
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
