// Gradients of arithmetic functions with broadcast operands, and norms of gradients.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <memory>
#include <numeric>

namespace velt::bench {
namespace {

using sizes = std::vector<size_t>;

// The layout value holds the number of dimensions above bit 16, so {512, 16384} gives 2 << 16 |
// 0x8000 = 0x28000. The first dimension is that of adjacent elements: the loops below read {512,
// 16384} as 16384 rows of 512. Without `data`, the descriptor states just a shape, as the layer
// parameters need it.
VELTNDArrayDescriptor packed_tensor(const sizes& shape, float* data = nullptr) {
  return tensor(static_cast<VELTDataLayout>(shape.size() << 16 | 0x8000), shape, data);
}

// The initial value also sets the type of the running product, so it has to be a size_t. An empty
// shape gives 1.
size_t element_count(const sizes& shape) {
  return std::accumulate(shape.begin(), shape.end(), size_t{1}, std::multiplies{});
}

// `parameters` holds only the pointer to `fields`, whose type has to match the function: unary or
// binary. The callers pass a local variable, which is gone by the time the task runs.
std::shared_ptr<void> make_layer(VELTArithmeticFunctionCode function, const void* fields, size_t threads) {
  const arithmetic_layer_parameters parameters{function, fields, {}};
  return make_filter(VELTFilterCreateLayerArithmetic, parameters, threads);
}

// The gradients of both operands of a binary function. The first operand has `batch` items, and the second one is the
// same for all items. `baseline` computes both gradients.
struct operands { float *a, *b, *da, *db, *dy; };
use_case binary_gradients(std::string name, VELTArithmeticFunctionCode function, size_t batch, sizes a_shape,
                          sizes b_shape, std::function<void(operands)> baseline) {
  // The arrays are allocated once for each run of this lambda, and the task and the baseline share
  // them, since both capture plain pointers.
  return layer_case(std::move(name), [=]() -> layer_calls {
    const size_t n = element_count(a_shape), m = element_count(b_shape);
    // The order is a, b, da, db, dy. The result has the shape of the first operand, so dy is as
    // long as a, and only the second operand can be broadcast.
    const operands data{random_floats(batch * n), random_floats(m), random_floats(batch * n), random_floats(m),
                        random_floats(batch * n)};
    const auto make = [=](size_t threads) -> task {
      const arithmetic_binary_fields fields{packed_tensor(a_shape), VELTSample, packed_tensor(b_shape), VELTTrainable,
                                            packed_tensor(a_shape), VELTSample};
      // The filter is created here, outside the returned task, so a call of the task runs just the
      // backward pass. The lambda is mutable because `deltas` takes non-const pointers to the
      // captured descriptors.
      return [=, filter = make_layer(function, &fields, threads), da_desc = packed_tensor(a_shape, data.da),
              db_desc = packed_tensor(b_shape, data.db), dy_desc = packed_tensor(a_shape, data.dy)]() mutable {
        const void* in[] = {data.a, data.b};
        // The distances between items, used for the operands and for their gradients. The 0 makes
        // all items read the same b and share one db. With 4 scales and inner = 1, item 10 begins
        // at a[40] but still at b[0].
        const size_t strides[] = {n, 0};
        VELTNDArrayDescriptor* deltas[] = {&da_desc, &db_desc};
        VELTArithmeticFilterApplyBackwardBatch(filter.get(), batch, 2, in, strides, deltas, strides, nullptr, 0,
                                               &dy_desc, n);
      };
    };
    // a, da and dy have batch * n elements each, b and db have m. The sum of two arrays of 65536
    // gives 5 * 65536 * 4 = 1310720 bytes.
    return {make, [=] { baseline(data); }, (3 * batch * n + 2 * m) * sizeof(float)};
  });
}

// The gradients of y = x * scale. All `batch` items have the same scales, one for each `inner` adjacent elements.
template <size_t scales, size_t inner> use_case scale_gradients(std::string name, size_t batch) {
  // The 1 in the second shape broadcasts each scale over `inner` adjacent elements.
  return binary_gradients(std::move(name), VELTArithmeticMul, batch, {inner, scales}, {1, scales}, [=](operands o) {
    // db is a sum over the whole batch, so it has to start at zero in each run, or the sums of the
    // previous run would remain in it.
    std::fill_n(o.db, scales, 0.0f);
    // i counts the groups of all items, and i % scales finds the scale of a group. With 512 scales
    // and inner = 49, group 513 is channel 1 of the second item: elements 25137 to 25185, with
    // b[1].
    for (size_t i = 0; i < batch * scales; ++i)
      for (size_t k = i * inner; k < (i + 1) * inner; ++k) {
        o.da[k] = o.dy[k] * o.b[i % scales];
        o.db[i % scales] += o.dy[k] * o.a[k];
      }
  });
}

// A unary function of 65536 elements, or its gradient.
enum class function_pass { forward, gradient };
use_case unary_function(std::string name, VELTArithmeticFunctionCode function, function_pass pass) {
  return layer_case(std::move(name), [=]() -> layer_calls {
    const sizes n{65536};
    float *const x = random_floats(n[0]), *const y = random_floats(n[0]), *const dy = random_floats(n[0]);
    // The logarithm of a negative number is NaN, so the functions get absolute values.
    std::transform(x, x + n[0], x, [](float a) { return std::abs(a); });
    const auto make = [=](size_t threads) -> task {
      const arithmetic_unary_fields fields{packed_tensor(n), VELTSample, packed_tensor(n), VELTSample};
      // y serves two purposes: it is the result of the forward pass and the memory for dx in the
      // gradient. A case runs only one of the two, so they don't collide.
      return [=, filter = make_layer(function, &fields, threads), dx_desc = packed_tensor(n, y),
              dy_desc = packed_tensor(n, dy)]() mutable {
        const void* in[] = {x};
        const size_t strides[] = {0};
        VELTNDArrayDescriptor* deltas[] = {&dx_desc};
        // There is a single item, so the distances between items are 0.
        if (pass == function_pass::forward) VELTArithmeticFilterApplyBatch(filter.get(), 1, 1, in, strides, y, 0);
        else
          VELTArithmeticFilterApplyBackwardBatch(filter.get(), 1, 1, in, strides, deltas, strides, nullptr, 0, &dy_desc,
                                                 0);
      };
    };
    // There is no baseline loop here. These cases get their comparison from relative_to_log(),
    // which sets them against another layer.
    return {make, {}, 3 * n[0] * sizeof(float)};
  });
}

// Computes y = a * b[stride * i], where b is one coordinate of many points.
use_case strided_product(std::string name, size_t n, size_t stride) {
  return layer_case(std::move(name), [=]() -> layer_calls {
    // b has room for n * stride elements, of which the last one read is (n - 1) * stride: 196605
    // of 196608 for a stride of 3.
    float *const a = random_floats(n), *const b = random_floats(n * stride), *const y = random_floats(n);
    const auto make = [=](size_t threads) -> task {
      VELTNDArrayDescriptor strided_desc = packed_tensor({n});
      // The stride counts elements, not bytes, to match b[i * stride] in the baseline. It has to
      // be set before the descriptor is copied into `fields`.
      strided_desc.stride[0] = stride;
      const arithmetic_binary_fields fields{packed_tensor({n}), VELTSample, strided_desc,
                                            VELTSample, packed_tensor({n}), VELTSample};
      return [=, filter = make_layer(VELTArithmeticMul, &fields, threads)] {
        const void* in[] = {a, b};
        VELTArithmeticFilterApplyBatch(filter.get(), 1, 2, in, nullptr, y, 0);
      };
    };
    const auto run_baseline = [=] {
      for (size_t i = 0; i < n; ++i) y[i] = a[i] * b[i * stride];
    };
    // This counts the n elements used from each array, although b takes up `stride` times as much
    // memory.
    return {make, run_baseline, 3 * n * sizeof(float)};
  });
}

// The L2 norms of all rows or of all columns.
enum class norm_axis { rows, columns };
use_case vector_norms(std::string name, size_t count, size_t n, norm_axis axis) {
  return layer_case(std::move(name), [=]() -> layer_calls {
    const bool is_row_norm = axis == norm_axis::rows;
    // One result for each row, or one for each column.
    const size_t size = is_row_norm ? count : n;
    float *const x = random_floats(count * n), *const result = random_floats(size);
    // The number of threads is ignored, as no filter is created that could take it.
    const auto make = [=](size_t) -> task {
      return [=, x_desc = packed_tensor({n, count}, x), result_desc = packed_tensor({size}, result)] {
        // The shape is {n, count}, adjacent elements first. 1 sums over the n elements of a row
        // and leaves `count` norms, while 2 sums over the rows and leaves n. This has to agree
        // with `size`.
        VELTComputeNorm(&result_desc, &x_desc, VELTL2Norm, is_row_norm ? 1 : 2);
      };
    };
    const auto run_baseline = [=] {
      std::fill_n(result, size, 0.0f);
      // Both cases go through x in memory order. For columns, each row is added to all running
      // sums at once, which is why `result` starts at zero and the roots are taken only after the
      // last row.
      for (size_t i = 0; i < count; ++i) {
        const float* const row = x + i * n;
        if (is_row_norm) result[i] = std::inner_product(row, row + n, row, 0.0f);
        else for (size_t k = 0; k < n; ++k) result[k] += row[k] * row[k];
      }
      for (size_t k = 0; k < size; ++k) result[k] = std::sqrt(result[k]);
    };
    return {make, run_baseline, count * n * sizeof(float)};
  });
}

use_case relative_to_log(std::string name, VELTArithmeticFunctionCode function, function_pass pass) {
  // The reference is the forward logarithm even when `pass` is the gradient, so such a ratio
  // compares two different kinds of pass.
  return relative_to(unary_function(std::move(name), function, pass), "log",
                     unary_function("", VELTArithmeticLog, function_pass::forward));
}

// For the bias, the 16384 rows are part of the shape of the first operand and the batch is 1, so
// {512, 1} is broadcast along the second dimension rather than through a batch stride of 0. The
// sizes in the loops repeat those of the shapes and have to change with them.
const use_case_list training_steps{
    scale_gradients<4, 1>("gradients of 65536 boxes times 4 scales", 65536),
    scale_gradients<512, 49>("gradients of a scale for each channel of 7 x 7, batch of 64", 64),
    scale_gradients<64, 56 * 56>("gradients of a scale for each channel of 56 x 56, batch of 8", 8),
    binary_gradients("gradients of a bias, 16384 x 512", VELTArithmeticAdd, 1, {512, 16384}, {512, 1},
                     [](operands o) {
                       // The derivative of a sum is 1 for both operands, so da is a copy of dy,
                       // while db adds up dy over all rows that share the bias.
                       std::copy_n(o.dy, 512 * 16384, o.da);
                       std::fill_n(o.db, 512, 0.0f);
                       for (size_t i = 0; i < 16384; ++i)
                         for (size_t k = 0; k < 512; ++k) o.db[k] += o.dy[i * 512 + k];
                     }),
    binary_gradients("gradients of a sum of 65536 numbers each", VELTArithmeticAdd, 1, {65536}, {65536},
                     [](operands o) {
                       // Nothing is broadcast here, so no sums are needed and both gradients equal
                       // dy.
                       for (size_t i = 0; i < 65536; ++i) o.da[i] = o.db[i] = o.dy[i];
                     }),
    binary_gradients("gradients of a product of 65536 numbers each", VELTArithmeticMul, 1, {65536}, {65536},
                     [](operands o) {
                       // Each operand's gradient is dy times the other operand.
                       for (size_t i = 0; i < 65536; ++i) o.da[i] = o.b[i] * o.dy[i], o.db[i] = o.a[i] * o.dy[i];
                     }),
    strided_product("65536 numbers times others that lie 3 apart", 65536, 3),
    relative_to_log("log2 of 65536 numbers", VELTArithmeticLog2, function_pass::forward),
    relative_to(graph_case("log with an epsilon of 65536 numbers", "x: fp32[65536]", "log(x: x, epsilon: 0.01)"), "log",
                graph_case("", "x: fp32[65536]", "log(x: x, epsilon: 0.0)")),
    relative_to_log("gradient of sinh of 65536 numbers", VELTArithmeticSinh, function_pass::gradient),
    relative_to_log("gradient of cosh of 65536 numbers", VELTArithmeticCosh, function_pass::gradient),
    relative_to_log("gradient of erf of 65536 numbers", VELTArithmeticErf, function_pass::gradient),
    vector_norms("the norm of each column, 2048 x 2048", 2048, 2048, norm_axis::columns),
    vector_norms("the norm of each row, 262144 x 4", 262144, 4, norm_axis::rows),
    vector_norms("the norm of each row, 16384 x 64", 16384, 64, norm_axis::rows),
};

}  // namespace
}  // namespace velt::bench
