// Sums, means, norms, maxima and argmax over short and long dimensions.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>

namespace velt::bench {

// The running value comes first and the new element second, as in the lambda for the maximum
// below. The sums pass 0 as the start that goes with it.
static constexpr auto add = [](float sum, float x) { return sum + x; };

// The gradient of global average pooling, the mean of each plane.
static use_case mean_gradient(std::string name, size_t planes, size_t size) {
  return layer_case(std::move(name), [=]() -> layer_calls {
    float *const dx = random_floats(planes * size), *const dy = random_floats(planes),
                 *const x = random_floats(planes * size);
    // A plane is one row of n contiguous elements. The reduced side has n = 1 with the same number
    // of planes, which is how the shapes tell that the first dimension is reduced.
    const auto matrix = [=](size_t n, float* data) {
      return tensor(VELTDataLayoutRowMajorMatrix, {n, planes}, data);
    };
    const auto make = [=](size_t threads) -> task {
      reduction_layer_parameters p{};
      p.i_desc = matrix(size, nullptr), p.o_desc = matrix(1, nullptr);
      p.function = VELTReductionMean;
      const auto filter = make_filter(VELTFilterCreateLayerReduction, p, threads);
      // The call takes the addresses of both descriptors, so the task keeps its own copies. `in`
      // receives the gradient dx, and `out` supplies dy.
      return [=, in = matrix(size, dx), out = matrix(1, dy)] {
        VELTFilterApplyBackwardBatch(filter.get(), 1, x, 0, &in, 0, nullptr, 0, &out, 0, nullptr, nullptr);
      };
    };
    const auto run_baseline = [=] {
      // Each element has a share of 1 / size in the mean, so it gets that part of the gradient:
      // 9.8 for a plane of 49 gives 0.2 everywhere in the plane.
      for (size_t i = 0; i < planes; ++i)
        for (size_t k = 0; k < size; ++k) dx[i * size + k] = dy[i] / static_cast<float>(size);
    };
    // Counts dx and dy, which is 50 floats per plane of 49. x is left out, and the baseline
    // doesn't read it either.
    return {make, run_baseline, planes * (size + 1) * sizeof(float)};
  });
}

// Shifts its inputs away from 0, like logarithms of probabilities.
static use_case log_sum_exp(const char* name, const std::string& shift) {
  // Near -300 the exponential underflows to 0 in fp32, so adding up plain exponentials would end
  // in the logarithm of 0. The shift is text because it becomes a constant of the graph. Axis 0
  // leaves 4096 results of 256 elements each.
  return graph_case(name, "x: fp32[256, 4096]",
                    "far = sub(x: x, y: " + shift + ")\n  y = reduce_log_sum_exp(x: far, axes: [0])");
}

// Computes the argmax over the middle dimension, which has n elements.
template <size_t outer, size_t n, size_t inner> static reference_loop argmax_loop() {
  return [](float* y, inputs x) {
    // Static because it can be large: 512 * 512 floats are 1 MiB, a lot for a stack. Calls of the
    // same instantiation share it, so they must not overlap.
    static float max_values[inner];
    const float* in = x[0];
    // The results are 32-bit integers, written in place of the floats of y.
    int* index = reinterpret_cast<int*>(y);
    for (size_t a = 0; a < outer; ++a, in += n * inner, index += inner) {
      // The first slice is the best one so far, with index 0, so the search below starts at 1 and
      // needs no lowest value to begin with.
      for (size_t b = 0; b < inner; ++b) max_values[b] = in[b], index[b] = 0;
      for (size_t k = 1; k < n; ++k)
        for (size_t b = 0; b < inner; ++b) {
          const float value = in[k * inner + b];
          // The index has to be chosen before the maximum is updated, since afterwards the
          // comparison would never be true. With > the first of equal elements wins: 3, 5, 5 gives
          // 1. Both lines store in either case, so there is no branch that depends on the data,
          // and the loop over b can be vectorized.
          index[b] = value > max_values[b] ? static_cast<int>(k) : index[b];
          max_values[b] = value > max_values[b] ? value : max_values[b];
        }
    }
  };
}

// The template arguments of `reduction_loop` and `argmax_loop` are the elements before, in and
// after the reduced dimension. Dimensions on either side are folded: the image of 21 classes has
// 1, 21 and 512 * 512. A maximum starts from -INFINITY, so that negative elements count too.
static const use_case_list reductions{
    mean_gradient("gradient of the mean of planes of 7 x 7, batch of 64", 64 * 512, 49),
    graph_case("mean of planes of 7 x 7, batch of 64", "x: fp32[64, 512, 7, 7]", "reduce_mean(x: x, axes: [2, 3])",
               [](float* y, inputs x) {
                 // The two reduced dimensions are the last ones, so a plane is 49 contiguous
                 // floats, and batch and channels fold into one index.
                 for (size_t i = 0; i < 64 * 512; ++i) {
                   float sum = 0;
                   for (size_t k = 0; k < 49; ++k) sum += x[0][i * 49 + k];
                   y[i] = sum / 49;
                 }
               }),
    graph_case("sum of triples, 65536 x 3", "x: fp32[65536, 3]", "reduce_sum(x: x, axes: [1])",
               [](float* y, inputs x) {
                 // Written out without an inner loop, as a row has just three elements.
                 for (size_t i = 0; i < 65536; ++i) y[i] = x[0][i * 3] + x[0][i * 3 + 1] + x[0][i * 3 + 2];
               }),
    graph_case("lengths of triples, 65536 x 3", "x: fp32[65536, 3]", "reduce_l2_norm(x: x, axes: [1])",
               [](float* y, inputs x) {
                 for (size_t i = 0; i < 65536; ++i) {
                   const float* const p = x[0] + i * 3;
                   y[i] = std::sqrt(p[0] * p[0] + p[1] * p[1] + p[2] * p[2]);
                 }
               }),
    graph_case("squares of short rows, 4096 x 20", "x: fp32[4096, 20]", "reduce_sum_square(x: x, axes: [1])",
               [](float* y, inputs x) {
                 for (size_t i = 0; i < 4096; ++i) {
                   y[i] = 0;
                   for (size_t k = 0; k < 20; ++k) y[i] += x[0][i * 20 + k] * x[0][i * 20 + k];
                 }
               }),
    graph_case("running sum over a vocabulary, 1 x 50000", "x: fp32[1, 50000]",
               "cumsum(x: x, axis: 1, exclusive: false, reverse: false)",
               [](float* y, inputs x) {
                 float sum = 0;
                 // The sum is updated first and then stored, so y[k] includes x[k], in line with
                 // `exclusive: false`. Each result depends on the one before it.
                 for (size_t k = 0; k < 50000; ++k) y[k] = sum += x[0][k];
               }),
    graph_case("sum over the first dimension, 4096 x 64", "x: fp32[4096, 64]", "reduce_sum(x: x, axes: [0])",
               reduction_loop<1, 4096, 64>(0, add)),
    graph_case("sum over the middle dimension, 64 x 128 x 64", "x: fp32[64, 128, 64]", "reduce_sum(x: x, axes: [1])",
               reduction_loop<64, 128, 64>(0, add)),
    graph_case("sum over 16 neighbours, 10000 x 16 x 64", "x: fp32[10000, 16, 64]", "reduce_sum(x: x, axes: [1])",
               reduction_loop<10000, 16, 64>(0, add)),
    graph_case("sum of one column, 100000 x 1", "x: fp32[100000, 1]", "reduce_sum(x: x, axes: [0])",
               reduction_loop<1, 100000, 1>(0, add)),
    graph_case("most of 16 neighbours, 100000 x 16 x 3", "x: fp32[100000, 16, 3]", "reduce_max(x: x, axes: [1])",
               reduction_loop<100000, 16, 3>(-INFINITY,
                                             [](float max_value, float x) { return x > max_value ? x : max_value; })),
    relative_to(log_sum_exp("log-sum-exp of numbers near -300, 256 x 4096", "300.0"), "0", log_sum_exp("", "0.1")),
    graph_case("most of 21 classes of each pixel, 21 x 512 x 512", "x: fp32[1, 21, 512, 512]",
               "reduce_argmax(x: x, axis: 1)", argmax_loop<1, 21, 512 * 512>()),
    graph_case("most of 2 neighbours, 12501 x 2 x 16", "x: fp32[12501, 2, 16]", "reduce_argmax(x: x, axis: 1)",
               argmax_loop<12501, 2, 16>()),
    graph_case("most of 3 classes, 100000 x 3", "x: fp32[100000, 3]", "reduce_argmax(x: x, axis: 1)",
               argmax_loop<100000, 3, 1>()),
    graph_case("most of 10 classes, 10000 x 10", "x: fp32[10000, 10]", "reduce_argmax(x: x, axis: 1)",
               argmax_loop<10000, 10, 1>()),
    graph_case("most of 1000 classes, batch of 64", "x: fp32[64, 1000]", "reduce_argmax(x: x, axis: 1)",
               [](float* y, inputs x) {
                 for (size_t i = 0; i < 64; ++i) {
                   const float* const row = x[0] + i * 1000;
                   // `max_element` returns the first of equal maxima, the same choice as in
                   // `argmax_loop`. The distance from the start of the row is the class.
                   reinterpret_cast<int*>(y)[i] = static_cast<int>(std::max_element(row, row + 1000) - row);
                 }
               }),
};

}  // namespace velt::bench
