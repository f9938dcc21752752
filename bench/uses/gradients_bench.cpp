// Training steps: gradients of operands that repeat, and norms of gradients.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>

namespace velt::bench {
namespace {

VELTNDArrayDescriptor describe(std::initializer_list<size_t> sizes, float* data = nullptr) {
  VELTNDArrayDescriptor d{};
  d.layout = static_cast<VELTDataLayout>(sizes.size() << 16 | 0x8000);         // the first size is the fastest
  d.data_type = VELTDataTypeFloat32;
  d.data = data;
  std::ranges::copy(sizes, d.size);
  return d;
}

// y = x * scale for `items` of scales.size() * inner numbers, with a scale for each `inner` neighbours.
use gradient_of_scale(std::string name, size_t items, size_t scales, size_t inner) {
  return layer(std::move(name), [=]() -> calls {
    const size_t n = scales * inner;
    float *const x = numbers(items * n), *const scale = numbers(scales), *const dx = numbers(items * n),
          *const dscale = numbers(scales), *const dy = numbers(items * n);
    const auto make = [=](size_t threads) -> work {
      const arithmetic_binary_fields fields{describe({inner, scales}), VELTSample, describe({1, scales}), VELTTrainable,
                                            describe({inner, scales}), VELTSample};
      const arithmetic_layer_parameters parameters{VELTArithmeticMul, &fields, {}};
      const filter_parameters resources{0, threads, nullptr, nullptr};
      const VELTFilter filter = VELTFilterCreateLayerArithmetic(&parameters, &resources);
      return [=, to_x = describe({inner, scales}, dx), to_scale = describe({1, scales}, dscale),
              from = describe({inner, scales}, dy)]() mutable {
        const void* in[] = {x, scale};
        const size_t strides[] = {n, 0};
        VELTNDArrayDescriptor* deltas[] = {&to_x, &to_scale};
        VELTArithmeticFilterApplyBackwardBatch(filter, items, 2, in, strides, deltas, strides, nullptr, 0, &from, n);
      };
    };
    const auto plain = [=] {
      std::fill_n(dscale, scales, 0.0f);
      for (size_t i = 0; i < items * scales; ++i)
        for (size_t k = i * inner; k < (i + 1) * inner; ++k) {
          dx[k] = dy[k] * scale[i % scales];
          dscale[i % scales] += dy[k] * x[k];
        }
    };
    return {make, plain, 3 * items * n * sizeof(float)};
  });
}

use norms_of_columns(std::string name, size_t size) {
  return layer(std::move(name), [=]() -> calls {
    float *const x = numbers(size * size), *const norms = numbers(size);
    const auto make = [=](size_t) -> work {
      return [from = describe({size, size}, x), to = describe({size}, norms)] {
        VELTComputeNorm(&to, &from, VELTL2Norm, 2);
      };
    };
    const auto plain = [=] {
      std::fill_n(norms, size, 0.0f);
      for (size_t i = 0; i < size; ++i)
        for (size_t k = 0; k < size; ++k) norms[k] += x[i * size + k] * x[i * size + k];
      for (size_t k = 0; k < size; ++k) norms[k] = std::sqrt(norms[k]);
    };
    return {make, plain, size * size * sizeof(float)};
  });
}

const uses training_steps{
    gradient_of_scale("gradients of 65536 boxes times 4 scales", 65536, 4, 1),
    gradient_of_scale("gradients of a scale for each channel of 7 x 7, batch of 64", 64, 512, 49),
    gradient_of_scale("gradients of a scale for each channel of 56 x 56, batch of 16", 16, 64, 56 * 56),
    norms_of_columns("the norm of each column, 2048 x 2048", 2048),
};

}  // namespace
}  // namespace velt::bench
