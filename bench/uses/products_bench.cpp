// Matrix products with at least one small dimension.
#include "bench/uses/uses.h"

namespace velt::bench {

// Computes y = x w. All elements of w are 0.5 like the constants of the models, or w is the second input.
template <size_t count, size_t n, size_t m> static reference_loop matmul_loop(bool is_constant = true) {
  // The closure owns `weights`, so the pointer to them is taken inside the call. Taken out here,
  // it would dangle as soon as the closure is copied and the first vector is gone.
  return [=, weights = std::vector<float>(n * m, 0.5f)](float* y, inputs x) {
    // The second input is read only if `is_constant` is false, so a graph with a single input
    // never touches x[1].
    const float* const w = is_constant ? weights.data() : x[1];
    for (size_t i = 0; i < count; ++i) {
      for (size_t j = 0; j < m; ++j) y[i * m + j] = 0;
      // With k outside of j, the inner loop runs along one row of w and one row of y, both
      // contiguous. It adds to y, which is why the row is set to 0 first: otherwise a second run
      // would add to the results of the first.
      for (size_t k = 0; k < n; ++k)
        for (size_t j = 0; j < m; ++j) y[i * m + j] += x[0][i * n + k] * w[k * m + j];
    }
  };
}

// A classic layer, whose weights have a row for each neuron.
static use_case fully_connected_case(std::string name, size_t rows, size_t inputs, size_t neurons) {
  // The parameter `inputs` hides the type of the same name in this function. The buffers are
  // allocated when this lambda runs, and both closures below copy the pointers, so they work on
  // the same x, w and y.
  return layer_case(std::move(name), [=]() -> layer_calls {
    float *const x = random_floats(rows * inputs), *const w = random_floats(inputs * neurons),
                 *const y = random_floats(rows * neurons);
    const auto make = [=](size_t threads) -> task {
      const auto tensor = [](VELTDataLayout layout, size_t first, size_t second, float* data) {
        VELTNDArrayDescriptor d{};
        d.layout = layout, d.size[0] = first, d.size[1] = second, d.data = data, d.data_type = VELTDataTypeFloat32;
        return d;
      };
      // The input and output describe a single row and have no data, since the addresses come with
      // the call that applies the filter. The weights list `inputs` first because the elements of
      // one neuron are contiguous, as the index j * inputs + k of the baseline shows.
      const fully_connected_layer_parameters parameters{tensor(VELTDataLayoutVector, inputs, 0, nullptr),
                                                        tensor(VELTDataLayoutRowMajorMatrix, inputs, neurons, w),
                                                        tensor(VELTDataLayoutVector, neurons, 0, nullptr), {}, {}};
      const filter_parameters common_parameters{0, threads, nullptr, nullptr};
      const VELTFilter filter = VELTFilterCreateLayerFullyConnected(&parameters, &common_parameters);
      // The filter is created before this closure, so running the task only applies it. `inputs`
      // and `neurons` are the distances between rows in x and y.
      return [=] { VELTFilterApplyBatch(filter, rows, x, inputs, y, neurons); };
    };
    const auto run_baseline = [=] {
      for (size_t i = 0; i < rows; ++i)
        for (size_t j = 0; j < neurons; ++j) {
          float sum = 0;
          for (size_t k = 0; k < inputs; ++k) sum += x[i * inputs + k] * w[j * inputs + k];
          y[i * neurons + j] = sum;
        }
    };
    // The size counts x, y and the weights once: for 4096 rows, 3 inputs and 3 neurons it is (4096
    // * 6 + 9) * 4 = 98340 bytes.
    return {make, run_baseline, (rows * (inputs + neurons) + inputs * neurons) * sizeof(float)};
  });
}

// The sizes in the graph text and in the template arguments must agree, as nothing here derives
// one from the other. Leading dimensions are folded when the second matrix is shared: 4096
// products of 4 x 4 are 16384 rows. The outer products fold 64 x 128 into 8192, so i = 300 means
// row 2 and element 44, and i / 128 * 128 = 256 is where row 2 of the second table starts.
static const use_case_list products{
    fully_connected_case("points through a layer of 3 x 3, 4096", 4096, 3, 3),
    fully_connected_case("states through a layer of 16 x 3, 4096", 4096, 16, 3),
    fully_connected_case("features through a layer of 64 x 64, 1024", 1024, 64, 64),
    fully_connected_case("8 points beside 8192 others", 8, 3, 8192),
    graph_case("points turned, 4096 x 3 times 3 x 3", "x: fp32[4096, 3]", "matmul(x: x, y: fp32[3, 3]{0.5})",
               matmul_loop<4096, 3, 3>()),
    graph_case("points through a layer, 4096 x 3 to 3", "x: fp32[4096, 3]", "linear(x: x, weight: fp32[3, 3]{0.5})",
               matmul_loop<4096, 3, 3>()),
    graph_case("a head of one number, 64 x 512 times 512 x 1", "x: fp32[64, 512]", "matmul(x: x, y: fp32[512, 1]{0.5})",
               matmul_loop<64, 512, 1>()),
    graph_case("one row times 512 x 512", "x: fp32[1, 512]", "matmul(x: x, y: fp32[512, 512]{0.5})",
               matmul_loop<1, 512, 512>()),
    graph_case("a batch of 64 times 784 x 128", "x: fp32[64, 784]", "matmul(x: x, y: fp32[784, 128]{0.5})",
               matmul_loop<64, 784, 128>()),
    graph_case("4096 products of 4 x 4", "x: fp32[4096, 4, 4]", "matmul(x: x, y: fp32[4, 4]{0.5})",
               matmul_loop<16384, 4, 4>()),
    graph_case("4096 pairs of 3 x 3", "x: fp32[4096, 3, 3], z: fp32[4096, 3, 3]", "matmul(x: x, y: z)",
               [](float* y, inputs x) {
                 // Each product has its own second matrix, so the rows can't be folded into one
                 // `matmul_loop`. y advances by 9 elements per pair, while the inputs are indexed
                 // with 9 * i.
                 for (size_t i = 0; i < 4096; ++i, y += 9)
                   for (size_t r = 0; r < 3; ++r)
                     for (size_t c = 0; c < 3; ++c) {
                       y[3 * r + c] = 0;
                       for (size_t k = 0; k < 3; ++k) y[3 * r + c] += x[0][9 * i + 3 * r + k] * x[1][9 * i + 3 * k + c];
                     }
               }),
    graph_case("8 rows through a layer of 1024 x 1024", "x: fp32[8, 1024]",
               "linear(x: x, weight: fp32[1024, 1024]{0.5})", matmul_loop<8, 1024, 1024>()),
    graph_case("12 rows times 1024 x 1024", "x: fp32[12, 1024], z: fp32[1024, 1024]", "matmul(x: x, y: z)",
               matmul_loop<12, 1024, 1024>(false)),
    graph_case("dot products of the rows of two tables, 1000 x 256", "x: fp32[1000, 256], z: fp32[1000, 256]",
               "einsum(values: (x, z), equation: \"ij,ij->i\")",
               [](float* y, inputs x) {
                 for (size_t i = 0; i < 1000; ++i) {
                   y[i] = 0;
                   // The sum builds up in y[i] itself, so it has to be cleared for each row.
                   for (size_t k = 0; k < 256; ++k) y[i] += x[0][i * 256 + k] * x[1][i * 256 + k];
                 }
               }),
    graph_case("rows times a number each, as einsum, 1000 x 256", "x: fp32[1000, 256], z: fp32[1000]",
               "einsum(values: (x, z), equation: \"ij,i->ij\")",
               elementwise_loop<1000, 256>([](inputs x, size_t i, size_t k) { return x[0][i * 256 + k] * x[1][i]; })),
    graph_case(
        "outer products of the rows of two tables, 64 x 128 x 128", "x: fp32[64, 128], z: fp32[64, 128]",
        "einsum(values: (x, z), equation: \"ij,ik->ijk\")",
        elementwise_loop<8192, 128>([](inputs x, size_t i, size_t k) { return x[0][i] * x[1][i / 128 * 128 + k]; })),
};

}  // namespace velt::bench
