#include "foundation/element.h"
#include "foundation/message.h"
#include "kernels/conversion/conversion.h"
#include "kernels/random/values.h"
#include "ops/random/fill_rows.h"
#include "ops/random/generator.h"

#include <cmath>

namespace velt {
namespace {

struct float_rule {
  random_distribution kind;
  float first, second;                         // low and the width of 2^32 words; mean and deviation; probability
  bool is_halved;                              // the range is wider than fp32: half of it is drawn
  VELTDataType type;
  static constexpr bool must_run_in_order = false;

  uint64_t words(uint64_t n) const { return kind == random_distribution::normal ? n + n % 2 : n; }

  void write(random_stream& stream, size_t n, void* out) const {
    constexpr size_t most = 2048;
    const element_conversion narrow(VELTDataTypeFloat32, type);
    uint32_t drawn[most];
    float values[most];
    for (size_t done = 0, some; done < n; done += some) {
      some = std::min(most, n - done);
      void* const to = element_ptr(out, type, done);
      float* const result = type == VELTDataTypeFloat32 ? static_cast<float*>(to) : values;
      stream.draw(drawn, words(some));
      compute(drawn, some, result);
      if (result == values) narrow.run(some, values, to);
    }
  }

  void compute(const uint32_t* drawn, size_t n, float* out) const {
    const random_kernels& kernels = for_this_processor(random_table);
    switch (kind) {
      case random_distribution::normal: return kernels.normal(drawn, n, first, second, out);
      case random_distribution::bernoulli: return kernels.bernoulli(drawn, n, first, out);
      default: kernels.uniform(drawn, n, first, second, out);
    }
    if (is_halved)
      for (size_t i = 0; i < n; ++i) out[i] *= 2;
  }
};

float rounded(VELTDataType type, float value) {
  switch (type) {
    case VELTDataTypeFloat16: return to_float(to_half(std::clamp(value, -65504.0f, 65504.0f)));
    case VELTDataTypeBFloat16: return to_float(to_bf16(std::clamp(value, -0x1.fep127f, 0x1.fep127f)));
    default: return value;
  }
}

// What messages call them.
struct distribution_names { const char *name, *parameters; };
distribution_names names_of(random_distribution kind) {
  switch (kind) {
    case random_distribution::normal: return {"Normal", "Mean and standard deviation are"};
    case random_distribution::bernoulli: return {"Bernoulli", "probability is"};
    default: return {"Uniform", "Range bounds are"};
  }
}

bool check(const float_distribution& how, VELTDataType type) {
  const auto [name, parameters] = names_of(how.kind);
  const bool has_second = how.kind != random_distribution::bernoulli;
  if (type != VELTDataTypeFloat32 &&
      (rounded(type, how.first) != how.first || (has_second && rounded(type, how.second) != how.second)))
    return log_error("VELT Random Fill %s Float: %s not exactly representable as %s\n", name, parameters,
                    type == VELTDataTypeFloat16 ? "fp16" : "bf16");
  switch (how.kind) {
    case random_distribution::normal:
      return !(how.second < 0 || (how.second == 0 && !how.may_be_constant)) ||
             log_error("VELT Random Fill Normal Float: Standard deviation (%g) is not greater than zero\n",
                      static_cast<double>(how.second));
    case random_distribution::bernoulli:
      return !(how.first < 0 || how.first > 1) ||
             log_error("VELT Random Fill Bernoulli Float: probability (%g) is not within zero and one\n",
                      static_cast<double>(how.first));
    default:
      return !(how.first > how.second || (how.first == how.second && !how.may_be_constant)) ||
             log_error("VELT Random Fill Uniform Float: Range (%g, %g) is empty\n", static_cast<double>(how.first),
                      static_cast<double>(how.second));
  }
}

float_rule make_rule(const float_distribution& how, VELTDataType type) {
  float_rule rule = {how.kind, how.first, how.second, false, type};
  if (how.kind != random_distribution::uniform) return rule;
  const float width = how.second - how.first, narrow = type == VELTDataTypeFloat16 ? to_float(to_half(width)) : width;
  rule.is_halved = std::isinf(width) && std::isfinite(how.first) && std::isfinite(how.second);
  if (rule.is_halved) rule.first /= 2;
  rule.second = (rule.is_halved ? how.second / 2 - how.first / 2 : std::isinf(narrow) ? width : narrow) * 0x1p-32f;
  return rule;
}

}  // namespace

int fill_floats(random_stream& stream, const view& out, size_t threads, const float_distribution& how) {
  if (!is_floating(out.data_type)) return refuse_with_errno("VELT Random Fill Float: Unsupported data type");
  if (how.kind == random_distribution::categorical || how.kind > random_distribution::bernoulli)
    return refuse_with_errno("VELT Random Fill Float: Distribution type not supported\n");
  if (!check(how, out.data_type)) return -1;
  fill_rows(stream, out, threads, make_rule(how, out.data_type));
  return 0;
}

int random_fill_float(random_generator& generator, const VELTNDArrayDescriptor& out, const float_distribution& how) {
  view tensor;
  if (ndarray_to_canonical(out, tensor) != 0 || !tensor.data)
    return refuse_with_errno("VELT Random Fill Uniform Float: Invalid descriptor");
  const std::lock_guard held(generator.lock);
  return fill_floats(generator.stream, tensor, thread_count_of(generator.parameters), how);
}

}  // namespace velt
