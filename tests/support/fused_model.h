// Models whose operations are fused, beside the same models as they were written.
#pragma once

#include "tests/support/text_model.h"

#include <gtest/gtest.h>

#include <cmath>

namespace velt::test {

struct fused_model_check {
  model_settings settings = {};
  double tolerance = 1e-5;             // relative to 1 + the size of a result
  int64_t open_size = 3;               // in the place of sizes that the model leaves open
  float smallest = -2, largest = 2;    // inputs lie between
};

// Compiles the model twice, with and without rewrites, runs both on the same numbers and expects the same answers.
// The names of the kernels that the fused one runs.
inline std::string fused_kernels(const std::string& text, const fused_model_check& check = {}) {
  model_settings apart = check.settings;
  apart.skipped_passes.insert("repeat_until_no_change");
  apart.target = 10;
  text_model fused(text, check.settings), plain(text, apart);
  if (!fused.ready() || !plain.ready())
    return ADD_FAILURE() << text << fused.error << plain.error << fused.kernels(), "";
  text_model::arguments inputs;
  uint32_t random = 1;
  const uint64_t count = VELTGraphGetArgumentCount(plain.graph(), "main"),
                 outputs = VELTGraphGetOutputCount(plain.graph(), "main");
  std::vector<const char*> names(count);
  VELTGraphGetArgumentNames(plain.graph(), "main", count, names.data());
  for (size_t i = outputs; i < count; ++i) {
    VELTTensor tensor{};
    VELTGraphGetTensor(plain.graph(), "main", names[i], false, &tensor);
    fp32_tensor& input = inputs[names[i]];
    for (size_t k = 0; k < tensor.rank; ++k) {
      const auto size = static_cast<int64_t>(tensor.size[k]);
      input.sizes.push_back(size < 0 ? check.open_size : size);
    }
    input.values.resize(
        size_t(std::accumulate(input.sizes.begin(), input.sizes.end(), int64_t{1}, std::multiplies<>())));
    for (float& value : input.values) {
      random = random * 1664525 + 1013904223;
      value = check.smallest + (check.largest - check.smallest) * float(random >> 8) / float(1 << 24);
    }
  }
  const text_model::arguments got = fused.run(inputs), expected = plain.run(inputs);
  if (expected.empty()) ADD_FAILURE() << text << plain.error;
  for (const auto& [name, tensor] : expected) {
    if (!got.contains(name) || got.at(name).sizes != tensor.sizes) return ADD_FAILURE() << text << fused.error, "";
    for (size_t i = 0; i < tensor.values.size(); ++i) {
      const float a = got.at(name).values[i], b = tensor.values[i];
      if (!(a == b || std::fabs(a - b) <= check.tolerance * (1 + std::fabs(b)))) {
        ADD_FAILURE() << text << "\n" << name << "[" << i << "] is " << a << ", not " << b;
        break;
      }
    }
  }
  return fused.kernels();
}

}  // namespace velt::test
