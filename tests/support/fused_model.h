// Compares models whose operations are fused with the same models without fusions.
#pragma once

#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>

namespace velt::test {

struct fused_model_check {
  model_settings settings = {};
  double tolerance = 1e-5;             // maximum of |a - b| / (1 + |b|)
  int64_t dynamic_size = 3;            // replaces dynamic sizes
  float min_input = -2, max_input = 2;  // range of random inputs
};

// Compiles a model with and without optimizations, executes both with the same random inputs, and compares the results.
// Returns the names of the optimized model's kernels.
inline std::string fused_kernels(const std::string& text, const fused_model_check& check = {}) {
  model_settings unfused_settings = check.settings;
  unfused_settings.skipped_passes.insert("repeat_until_no_change");
  unfused_settings.target = 10;
  text_model fused(text, check.settings), unfused(text, unfused_settings);
  if (!fused.ready() || !unfused.ready())
    return ADD_FAILURE() << text << fused.error << unfused.error << fused.kernels(), "";
  text_model::arguments inputs;
  uint32_t random = 1;
  const uint64_t count = VELTGraphGetArgumentCount(unfused.graph(), "main"),
                 outputs = VELTGraphGetOutputCount(unfused.graph(), "main");
  std::vector<const char*> names(count);
  VELTGraphGetArgumentNames(unfused.graph(), "main", count, names.data());
  for (size_t i = outputs; i < count; ++i) {
    VELTTensor tensor{};
    VELTGraphGetTensor(unfused.graph(), "main", names[i], false, &tensor);
    fp32_tensor& input = inputs[names[i]];
    for (size_t k = 0; k < tensor.rank; ++k) {
      const auto size = static_cast<int64_t>(tensor.size[k]);
      input.sizes.push_back(size < 0 ? check.dynamic_size : size);
    }
    input.values.resize(
        size_t(std::accumulate(input.sizes.begin(), input.sizes.end(), int64_t{1}, std::multiplies<>())));
    for (float& value : input.values) {
      random = random * 1664525 + 1013904223;
      value = check.min_input + (check.max_input - check.min_input) * float(random >> 8) / float(1 << 24);
    }
  }
  const text_model::arguments actual = fused.run(inputs), expected = unfused.run(inputs);
  if (expected.empty()) ADD_FAILURE() << text << unfused.error;
  for (const auto& [name, tensor] : expected) {
    if (!actual.contains(name) || actual.at(name).sizes != tensor.sizes)
      return ADD_FAILURE() << text << fused.error, "";
    for (size_t i = 0; i < tensor.values.size(); ++i) {
      const float a = actual.at(name).values[i], b = tensor.values[i];
      if (!(a == b || std::fabs(a - b) <= check.tolerance * (1 + std::fabs(b)))) {
        ADD_FAILURE() << text << "\n" << name << "[" << i << "] is " << a << ", not " << b;
        break;
      }
    }
  }
  return fused.kernels();
}

}  // namespace velt::test
