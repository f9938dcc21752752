// Training steps: gradients of operands that repeat, and norms of gradients.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <numeric>

namespace velt::bench {
namespace {

using sizes = std::vector<size_t>;

VELTNDArrayDescriptor packed(const sizes& of, float* data = nullptr) {
  return tensor(static_cast<VELTDataLayout>(of.size() << 16 | 0x8000), of, data);
}

size_t count(const sizes& of) { return std::accumulate(of.begin(), of.end(), size_t{1}, std::multiplies{}); }

std::shared_ptr<void> make_layer(VELTArithmeticFunctionCode function, const void* fields, size_t threads) {
  const arithmetic_layer_parameters parameters{function, fields, {}};
  return make_filter(VELTFilterCreateLayerArithmetic, parameters, threads);
}

// The gradients of both operands of a function, for `items` first ones and one second. `instead` computes them, too.
struct operands { float *a, *b, *da, *db, *dy; };
use gradients(std::string name, VELTArithmeticFunctionCode function, size_t items, sizes first, sizes second,
              std::function<void(operands)> instead) {
  return layer(std::move(name), [=]() -> calls {
    const size_t n = count(first), m = count(second);
    const operands all{numbers(items * n), numbers(m), numbers(items * n), numbers(m), numbers(items * n)};
    const auto make = [=](size_t threads) -> work {
      const arithmetic_binary_fields fields{packed(first), VELTSample, packed(second), VELTTrainable, packed(first),
                                            VELTSample};
      return [=, filter = make_layer(function, &fields, threads), to_a = packed(first, all.da),
              to_b = packed(second, all.db), from = packed(first, all.dy)]() mutable {
        const void* in[] = {all.a, all.b};
        const size_t strides[] = {n, 0};
        VELTNDArrayDescriptor* deltas[] = {&to_a, &to_b};
        VELTArithmeticFilterApplyBackwardBatch(filter.get(), items, 2, in, strides, deltas, strides, nullptr, 0, &from,
                                               n);
      };
    };
    return {make, [=] { instead(all); }, (3 * items * n + 2 * m) * sizeof(float)};
  });
}

// y = x * scale for `items` of scales * inner numbers, with a scale for each `inner` neighbours.
template <size_t scales, size_t inner> use gradient_of_scale(std::string name, size_t items) {
  return gradients(std::move(name), VELTArithmeticMul, items, {inner, scales}, {1, scales}, [=](operands o) {
    std::fill_n(o.db, scales, 0.0f);
    for (size_t i = 0; i < items * scales; ++i)
      for (size_t k = i * inner; k < (i + 1) * inner; ++k) {
        o.da[k] = o.dy[k] * o.b[i % scales];
        o.db[i % scales] += o.dy[k] * o.a[k];
      }
  });
}

// A function of 65536 numbers, or its gradient.
enum class part { forward, gradient };
use function_of(std::string name, VELTArithmeticFunctionCode function, part asked) {
  return layer(std::move(name), [=]() -> calls {
    const sizes n{65536};
    float *const x = numbers(n[0]), *const y = numbers(n[0]), *const dy = numbers(n[0]);
    std::transform(x, x + n[0], x, [](float a) { return std::abs(a); });
    const auto make = [=](size_t threads) -> work {
      const arithmetic_unary_fields fields{packed(n), VELTSample, packed(n), VELTSample};
      return [=, filter = make_layer(function, &fields, threads), to = packed(n, y), from = packed(n, dy)]() mutable {
        const void* in[] = {x};
        const size_t strides[] = {0};
        VELTNDArrayDescriptor* deltas[] = {&to};
        if (asked == part::forward) VELTArithmeticFilterApplyBatch(filter.get(), 1, 1, in, strides, y, 0);
        else VELTArithmeticFilterApplyBackwardBatch(filter.get(), 1, 1, in, strides, deltas, strides, nullptr, 0, &from,
                                                    0);
      };
    };
    return {make, {}, 3 * n[0] * sizeof(float)};
  });
}

// y = a * b[3 * i], as one coordinate of many points has it.
use product_with_gaps(std::string name, size_t n, size_t step) {
  return layer(std::move(name), [=]() -> calls {
    float *const a = numbers(n), *const b = numbers(n * step), *const y = numbers(n);
    const auto make = [=](size_t threads) -> work {
      VELTNDArrayDescriptor apart = packed({n});
      apart.stride[0] = step;
      const arithmetic_binary_fields fields{packed({n}), VELTSample, apart, VELTSample, packed({n}), VELTSample};
      return [=, filter = make_layer(VELTArithmeticMul, &fields, threads)] {
        const void* in[] = {a, b};
        VELTArithmeticFilterApplyBatch(filter.get(), 1, 2, in, nullptr, y, 0);
      };
    };
    const auto plain = [=] {
      for (size_t i = 0; i < n; ++i) y[i] = a[i] * b[i * step];
    };
    return {make, plain, 3 * n * sizeof(float)};
  });
}

// The L2 norms of all rows, or of all columns.
enum class along { rows, columns };
use norms(std::string name, size_t count, size_t n, along lines) {
  return layer(std::move(name), [=]() -> calls {
    const bool of_rows = lines == along::rows;
    const size_t size = of_rows ? count : n;
    float *const x = numbers(count * n), *const result = numbers(size);
    const auto make = [=](size_t) -> work {
      return [=, from = packed({n, count}, x), to = packed({size}, result)] {
        VELTComputeNorm(&to, &from, VELTL2Norm, of_rows ? 1 : 2);
      };
    };
    const auto plain = [=] {
      std::fill_n(result, size, 0.0f);
      for (size_t i = 0; i < count; ++i) {
        const float* const row = x + i * n;
        if (of_rows) result[i] = std::inner_product(row, row + n, row, 0.0f);
        else for (size_t k = 0; k < n; ++k) result[k] += row[k] * row[k];
      }
      for (size_t k = 0; k < size; ++k) result[k] = std::sqrt(result[k]);
    };
    return {make, plain, count * n * sizeof(float)};
  });
}

use beside_log(std::string name, VELTArithmeticFunctionCode function, part asked) {
  return beside(function_of(std::move(name), function, asked), "log",
                function_of("", VELTArithmeticLog, part::forward));
}

const uses training_steps{
    gradient_of_scale<4, 1>("gradients of 65536 boxes times 4 scales", 65536),
    gradient_of_scale<512, 49>("gradients of a scale for each channel of 7 x 7, batch of 64", 64),
    gradient_of_scale<64, 56 * 56>("gradients of a scale for each channel of 56 x 56, batch of 8", 8),
    gradients("gradients of a bias, 16384 x 512", VELTArithmeticAdd, 1, {512, 16384}, {512, 1},
              [](operands o) {
                std::copy_n(o.dy, 512 * 16384, o.da);
                std::fill_n(o.db, 512, 0.0f);
                for (size_t i = 0; i < 16384; ++i)
                  for (size_t k = 0; k < 512; ++k) o.db[k] += o.dy[i * 512 + k];
              }),
    gradients("gradients of a sum of 65536 numbers each", VELTArithmeticAdd, 1, {65536}, {65536},
              [](operands o) {
                for (size_t i = 0; i < 65536; ++i) o.da[i] = o.db[i] = o.dy[i];
              }),
    gradients("gradients of a product of 65536 numbers each", VELTArithmeticMul, 1, {65536}, {65536},
              [](operands o) {
                for (size_t i = 0; i < 65536; ++i) o.da[i] = o.b[i] * o.dy[i], o.db[i] = o.a[i] * o.dy[i];
              }),
    product_with_gaps("65536 numbers times others that lie 3 apart", 65536, 3),
    beside_log("log2 of 65536 numbers", VELTArithmeticLog2, part::forward),
    beside(graph("log with an epsilon of 65536 numbers", "x: fp32[65536]", "log(x: x, epsilon: 0.01)"), "log",
           graph("", "x: fp32[65536]", "log(x: x, epsilon: 0.0)")),
    beside_log("gradient of sinh of 65536 numbers", VELTArithmeticSinh, part::gradient),
    beside_log("gradient of cosh of 65536 numbers", VELTArithmeticCosh, part::gradient),
    beside_log("gradient of erf of 65536 numbers", VELTArithmeticErf, part::gradient),
    norms("the norm of each column, 2048 x 2048", 2048, 2048, along::columns),
    norms("the norm of each row, 262144 x 4", 262144, 4, along::rows),
    norms("the norm of each row, 16384 x 64", 16384, 64, along::rows),
};

}  // namespace
}  // namespace velt::bench
