// The builds of the kernels for all instruction sets give the same bits.
#include "foundation/element.h"
#include "kernels/fully_connected/fully_connected_kernels.h"
#include "kernels/gemm/gemm_kernels.h"
#include "tests/support/each_build.h"

#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace velt {
namespace {

// GoogleTest creates a new fixture for each test, so the generator starts from the same seed in
// each one, whatever tests ran before.
class EveryBuild : public testing::Test {
 protected:
  // The values are steps of 0.001 from -1 to 1: a remainder of 0 gives -1 and 2000 gives 1.
  std::vector<float> random_values(size_t n) {
    std::vector<float> v(n);
    for (float& x : v) x = static_cast<float>(random_() % 2001) / 1000 - 1;
    return v;
  }
  // Runs a kernel of each build on an output of its own.
  template <class Run> void compare(const std::vector<float>& initial, Run&& run) {
    std::vector<float> expected;
    // One index is used for both lists and for the build names, so the lists must hold the same
    // builds in the same order.
    const auto gemm = test::get_runnable_tables(gemm_table);
    const auto fully_connected = test::get_runnable_tables(fully_connected_table);
    for (size_t i = 0; i < gemm.size(); ++i) {
      std::vector<float> result = initial;
      run(*gemm[i], *fully_connected[i], result.data());
      // The first runnable build sets the reference, and the others must match it in the whole
      // output, including elements that a kernel should leave alone.
      if (i == 0) expected = result;
      ASSERT_EQ(result, expected) << test::build_names[i];
      // `volatile` forces the multiplication to happen at run time. If a kernel left the register
      // stack occupied, the product would become NaN and differ from 4.
      volatile long double two = 2;                    // x87 registers, which kernels must leave usable
      ASSERT_EQ(two * two, 4) << test::build_names[i];
    }
  }

 private:
  std::mt19937 random_{17};
};

// The output has room for 80 rows and 32 columns, more than the largest product of 67 by 29. All
// calls of one run write to the same `c`, so with `old_c` set the later ones build on the earlier
// results.
TEST_F(EveryBuild, Products) {
  const auto a = random_values(5 * micropanel_stride), a_tail_rows = random_values(8 * k_block_size),
             b = random_values(32 * k_block_size), initial = random_values(80 * 32), bias = random_values(80);
  std::vector<half> halves;
  for (const float x : a) halves.push_back(to_half(x));
  for (const size_t depth : {1, 7, 66, 128})
    for (const size_t m : {8, 24, 67})
      for (const size_t n : {1, 8, 29})
        for (const bool has_old_c : {false, true})
          compare(initial, [&](const gemm_kernels& gemm, const auto&, float* c) {
            const gemm_output output{
                .c = c, .ldc = 80, .old_c = has_old_c ? c : nullptr, .old_ldc = 80, .beta = 0.7f, .bias = bias.data()};
            gemm_panel_batch block{
                {{.m = m, .n = n, .k = depth, .b = b.data(), .output = output}, a.data()}, {}, a_tail_rows.data()};
            gemm.multiply_panels(block);
            for (const size_t type : {0, 1}) {
              // Products of fewer than 8 columns skip the variants with an unpacked operand, for
              // both element types.
              if (n < 8) break;
              std::vector<float> panel(5 * micropanel_stride);
              gemm_panel_batch unpacked = block;
              unpacked.a = unpacked.packed_a = panel.data();
              unpacked.unpacked_a = unpacked.next_a = type == 0 ? static_cast<const void*>(a.data()) : halves.data();
              unpacked.unpacked_a_type = type;
              // The stride equals the largest m, so neighboring columns of the source do not
              // overlap for any m in the loop.
              unpacked.unpacked_a_k_stride = 67;
              gemm.multiply_panels(unpacked);
            }
            // This kernel is run on whole groups of 8 rows only: 67 becomes 64, while 8 and 24
            // stay.
            block.m = m / 8 * 8;
            gemm.accumulate_panel_product(block);
          });
}

TEST_F(EveryBuild, ShallowProducts) {
  // The buffers hold a batch of two products. The second one starts 3 elements later in `a`, hence
  // the extra 3, and 16 * 29 elements later in `b` and `c`.
  const auto a = random_values(16 * 16 + 3), b = random_values(2 * 16 * 29), initial = random_values(2 * 16 * 29),
             bias = random_values(16);
  for (const size_t depth : {2, 3, 4, 7, 16})
    for (const size_t m : {1, 2, 3, 4, 8, 13})
      for (const ptrdiff_t step : {1, 16})
        for (const auto& [has_old_c, packed] : {std::pair(false, false), {true, false}, {false, true}, {true, true}})
          compare(initial, [&](const gemm_kernels& gemm, const auto&, float* c) {
            // Packed operands have no gaps between columns. The bias is passed when exactly one of
            // the two flags is set, so it is tested with and without old values, and with and
            // without gaps.
            gemm.multiply_small_k({{.m = m,
                                    .n = 29,
                                    .k = depth,
                                    .b = b.data(),
                                    .ldb = packed ? depth : 16,
                                    .output = {.c = c,
                                               .ldc = packed ? m : 16,
                                               .old_c = has_old_c ? c : nullptr,
                                               .old_ldc = packed ? m : 16,
                                               .beta = 0.7f,
                                               .bias = has_old_c != packed ? bias.data() : nullptr}},
                                   {2, {16 * 29, 3, 16 * 29}},
                                   a.data(),
                                   step,
                                   17 - step});
          });
}

TEST_F(EveryBuild, ThinProducts) {
  const size_t m = 40, k = 331;
  const auto matrix = random_values(m * k + 8), b = random_values(7 * k), initial = random_values(m * 7);
  std::vector<half> halves;
  for (const float x : matrix) halves.push_back(to_half(x));
  for (const size_t type : {0, 1}) {
    const void* const a = type == 0 ? static_cast<const void*>(matrix.data()) : halves.data();
    compare(initial, [&](const gemm_kernels& gemm, const auto&, float* sums) {
      const gemm_output output = gemm_output::partial_sums(sums, {.accumulate = true});
      gemm.element_kernels[type].add_outer_products(
          {{{.m = m - 3, .n = 2, .k = 7, .b = b.data(), .output = output}, a, m}});
      // This has to follow the outer products, which leave their results as partial sums.
      gemm.add_four_partial_sums(sums, m);
    });
    compare(initial, [&](const gemm_kernels& gemm, const auto&, float* c) {
      gemm.element_kernels[type].compute_dot_products(
          {{.m = m - 3, .n = 3, .k = k, .b = b.data(), .ldb = k, .output = {.c = c, .ldc = m}}, a, k});
    });
    for (const auto kernel : {&fully_connected_element_kernels::compute_dot_products,
                              &fully_connected_element_kernels::compute_neuron_lanes}) {
      // Both kernels read the same memory in different ways: as 331 adjacent weights per neuron,
      // or as 40 adjacent neurons per input. Only the stride changes.
      const bool computes_dots = kernel == &fully_connected_element_kernels::compute_dot_products;
      // 29 and 37 each leave 5 neurons after the groups of 8, and 40 leaves none.
      for (const size_t neurons : {29, 37, 40})      // with and without an incomplete vector
        compare(initial, [&](const auto&, const fully_connected_kernels& kernels, float* y) {
          (kernels.for_type[type].*kernel)({.w = a,
                                            .w_stride = static_cast<ptrdiff_t>(computes_dots ? k : m),
                                            .neurons = neurons,
                                            .input_count = k,
                                            .input_rows = 3,
                                            .x = b.data(),
                                            .x_stride = static_cast<ptrdiff_t>(k),
                                            .out = y,
                                            .out_stride = m});
        });
    }
  }
}

}  // namespace
}  // namespace velt
