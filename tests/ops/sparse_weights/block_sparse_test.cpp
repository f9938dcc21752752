/*
 * Checks fully connected layers with block sparse fp16 weights, first the kernels alone and then
 * whole filters. BlockLayer generates a matrix and computes outputs with the same order of
 * additions as the kernels, so results are compared for equality and not within a tolerance. The
 * tests of filters change the generated layer in place before they create a filter from it: they
 * add a bias, an activation and threads, leave out all blocks, or spoil one parameter and expect a
 * message.
 */
#include "foundation/element.h"
#include "kernels/sparse_weights/block_matrix.h"
#include "tests/support/descriptors.h"
#include "tests/support/each_build.h"
#include "tests/support/messages.h"

#include <velt/filter.h>
#include <velt/sparse.h>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <vector>

namespace velt::test {
namespace {

// A random block sparse matrix, and the parameters of a layer with it.
struct BlockLayer {
  uint32_t block_rows, block_cols;
  std::mt19937 random{7};
  // Block row i has the blocks from offsets[i] up to, but without, offsets[i + 1]. The leading 0
  // makes this hold for the first row too.
  std::vector<uint32_t> offsets{0};
  std::vector<uint16_t> columns;
  std::vector<half> values;
  sparse_fully_connected_layer_parameters p{};

  // Block row i gets at most i % (max_blocks_per_row + 1) blocks, so that empty rows and odd and
  // even counts occur. With a maximum of 5, seven rows are limited to 0, 1, 2, 3, 4, 5 and 0
  // blocks. Blocks have 16 values in both shapes, 4 x 4 and 16 x 1.
  BlockLayer(uint32_t rows_per_block, uint32_t rows, uint32_t block_columns, uint32_t max_blocks_per_row)
      : block_rows(rows_per_block), block_cols(16 / rows_per_block) {
    for (uint32_t i = 0; i < rows; ++i) {
      for (uint32_t c = 0; c < block_columns; ++c)
        if (columns.size() - offsets.back() < i % (max_blocks_per_row + 1) && random() % 4)
          columns.push_back(static_cast<uint16_t>(c));
      offsets.push_back(static_cast<uint32_t>(columns.size()));
    }
    for (size_t i = 0; i < 16 * columns.size(); ++i) values.push_back(random_half());
    // These pointers lead into the vectors of this object. Elements may be changed later, but
    // after an append or in a copy of the object they could point to the wrong memory.
    p.weights = {VELTDataLayoutBlockSparseMatrix, rows * block_rows, block_columns * block_cols,
                 block_rows, block_cols, offsets.data(), columns.data(), values.data(), VELTDataTypeFloat16, {}};
    p.i_desc = describe(VELTDataTypeFloat16, nullptr);
    p.o_desc = describe(VELTDataTypeFloat32, nullptr);
    p.i_desc.size[0] = p.weights.columns, p.o_desc.size[0] = p.weights.rows;
  }
  half random_half() { return to_half(std::uniform_real_distribution<float>(-1, 1)(random)); }

  // Returns an output in fp32, with products added in the order that the kernels specify.
  float expected_output(size_t row, const half* x) const {
    const size_t first = offsets[row / block_rows], end = offsets[row / block_rows + 1];
    float sums[2][4] = {};
    // A product of two fp16 values has at most 22 significant bits and is therefore exact in fp32.
    // Only the additions round, so it doesn't matter whether a kernel fuses them with the
    // multiplications.
    const auto add_block = [&](float* column_sums, size_t k) {
      for (size_t c = 0; c < block_cols; ++c)
        column_sums[c] +=
            to_float(x[columns[k] * block_cols + c]) * to_float(values[16 * k + row % block_rows * block_cols + c]);
    };
    // Blocks are taken in pairs, with separate sums for the first and the second of each pair.
    // With three blocks, block 0 goes to sums[0] and block 1 to sums[1], both are added, and only
    // then block 2 is added to sums[0]. Another order could round differently.
    for (size_t k = first; k + 2 <= end; k += 2) add_block(sums[0], k), add_block(sums[1], k + 1);
    for (size_t c = 0; c < 4; ++c) sums[0][c] += sums[1][c];
    if ((end - first) % 2) add_block(sums[0], end - 1);
    return (sums[0][0] + sums[0][2]) + (sums[0][1] + sums[0][3]);
  }
};

TEST(BlockSparse, SumsInTheStatedOrder) {
  for (const uint32_t block_rows : {4u, 16u}) {
    const BlockLayer layer(block_rows, 7, 9, 5);
    std::vector<half> x(layer.p.weights.columns), column_major_values(layer.values);
    std::vector<float> fp32_x;
    // Serves only as a source of random numbers, because random_half() changes its object and
    // `layer` is const.
    BlockLayer generator(4, 1, 1, 1);
    for (half& value : x) fp32_x.push_back(to_float(value = generator.random_half()));
    // The 4 x 4 kernel gets the values of a block by columns, while BlockLayer stores them by
    // rows: value 6, in row 1 and column 2, moves to 2 * 4 + 1 = 9.
    if (block_rows == 4)
      for (size_t i = 0; i < column_major_values.size(); ++i)
        column_major_values[i / 16 * 16 + i % 4 * 4 + i % 16 / 4] = layer.values[i];
    for (const block_matrix_kernels* build : get_runnable_tables(block_matrix_table)) {
      // The additional element must still be -5 afterwards, or the kernel wrote past its last row.
      std::vector<float> y(layer.p.weights.rows + 1, -5);
      (block_rows == 4 ? build->multiply_4x4_blocks : build->multiply_16x1_blocks)(
          {layer.offsets.data(), layer.columns.data(), column_major_values.data()}, 7, fp32_x.data(), y.data());
      for (size_t i = 0; i + 1 < y.size(); ++i)
        EXPECT_EQ(y[i], layer.expected_output(i, x.data())) << block_rows << " " << i;
      EXPECT_EQ(y.back(), -5);
    }
  }
}

TEST(BlockSparse, ComputesEveryVectorWithBiasOnAnyNumberOfThreads) {
  for (const uint32_t block_rows : {4u, 16u}) {
    BlockLayer layer(block_rows, 10, 2000, 1500);
    const size_t inputs = layer.p.weights.columns, outputs = layer.p.weights.rows, output_gap = 3;
    std::vector<half> x(3 * inputs), y(3 * (outputs + output_gap), half{1});
    std::vector<float> bias(outputs);
    for (half& value : x) value = layer.random_half();
    for (float& value : bias) value = to_float(layer.random_half());
    // The generated rows are limited to 0 to 9 blocks. This spreads the blocks evenly: 45 of them
    // give the offsets 0, 4, 9, 13 and so on. A row can now combine blocks of several generated
    // rows, so its columns needn't ascend.
    for (size_t i = 0; i < 10; ++i) layer.offsets[i + 1] = static_cast<uint32_t>(layer.columns.size() * (i + 1) / 10);
    layer.p.o_desc.data_type = VELTDataTypeFloat16;
    layer.p.bias = describe(VELTDataTypeFloat32, bias.data());
    layer.p.bias.size[0] = outputs;
    layer.p.activation.function = VELTActivationFunctionReLU;
    const filter_parameters threads{0, 4, nullptr, nullptr};
    const VELTFilter filter = VELTFilterCreateLayerSparseFullyConnected(&layer.p, &threads);
    ASSERT_EQ(VELTFilterApplyBatch(filter, 3, x.data(), inputs, y.data(), outputs + output_gap), 0);
    VELTFilterDestroy(filter);
    for (size_t i = 0; i < y.size(); ++i) {
      const size_t row = i % (outputs + output_gap), b = i / (outputs + output_gap);
      const float sum = row < outputs ? layer.expected_output(row, &x[b * inputs]) + bias[row] : 0;
      // The bias is added in fp32, and the result is rounded to fp16 only after the activation.
      // Elements in the gaps between vectors must keep the bits 1 that they were filled with.
      ASSERT_EQ(y[i].bits, row < outputs ? to_half(sum > 0 ? sum : 0).bits : 1) << i;
    }
  }
}

TEST(BlockSparse, WithoutBlocksTheBiasIsLeft) {
  for (const uint32_t block_rows : {4u, 16u}) {
    // A maximum of 0 leaves all rows without blocks, so the arrays of columns and values are
    // empty.
    BlockLayer layer(block_rows, 100, 1, 0);
    std::vector<float> bias(layer.p.weights.rows, 3), y(bias.size() + 1, -5);
    layer.p.bias = describe(VELTDataTypeFloat32, bias.data());
    layer.p.bias.size[0] = bias.size();
    const std::vector<half> x(layer.p.weights.columns);
    const VELTFilter filter = VELTFilterCreateLayerSparseFullyConnected(&layer.p, nullptr);
    ASSERT_EQ(VELTFilterApplyBatch(filter, 1, x.data(), x.size(), y.data(), y.size()), 0);
    VELTFilterDestroy(filter);
    EXPECT_EQ(y.back(), -5);
    y.pop_back();
    EXPECT_EQ(y, bias);
  }
}

TEST(BlockSparse, RefusesWhatDoesNotFit) {
  const struct {
    void (*modify)(BlockLayer&);
    // Part of the message that is expected. The unmodified layer has 28 rows and 36 columns in 9
    // block columns, so an input of 35 is one too short and block column 9 is the first that
    // doesn't exist.
    const char* message;
  } cases[] = {{[](BlockLayer& l) { l.p.i_desc.layout = VELTDataLayoutRowMajorMatrix; }, "input must be a 1D array"},
               {[](BlockLayer& l) { l.p.weights.layout = VELTDataLayoutRowMajorMatrix; }, "invalid matrix layout"},
               {[](BlockLayer& l) { l.p.weights.block_rows = 0; }, "invalid block row count: 0"},
               {[](BlockLayer& l) { l.p.weights.block_cols = 5; }, "invalid block col count: 5"},
               {[](BlockLayer& l) { l.p.weights.block_rows = 1; }, "unsupported matrix block size 1 x 4"},
               {[](BlockLayer& l) { l.p.o_desc.data_type = VELTDataTypeInt8; }, "output data types supported"},
               {[](BlockLayer& l) { l.p.i_desc.size[0] = 35; }, "as long as the matrix"},
               {[](BlockLayer& l) { l.offsets[3] = 1000; }, "invalid row offsets"},
               {[](BlockLayer& l) { l.columns[2] = 9; }, "invalid row offsets or column indices"}};
  LogCapture log;
  for (const auto& c : cases) {
    BlockLayer layer(4, 7, 9, 5);
    c.modify(layer);
    EXPECT_EQ(VELTFilterCreateLayerSparseFullyConnected(&layer.p, nullptr), nullptr) << c.message;
    EXPECT_THAT(log.take(), ::testing::HasSubstr(c.message));
  }
}

}  // namespace
}  // namespace velt::test
