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

// A matrix with up to `most` blocks in a row, and a layer of it.
struct BlockLayer {
  uint32_t block_rows, block_cols;
  std::mt19937 random{7};
  std::vector<uint32_t> offsets{0};
  std::vector<uint16_t> columns;
  std::vector<half> values;
  sparse_fully_connected_layer_parameters p{};

  BlockLayer(uint32_t rows_of_block, uint32_t rows, uint32_t columns_of_blocks, uint32_t most)
      : block_rows(rows_of_block), block_cols(16 / rows_of_block) {
    for (uint32_t i = 0; i < rows; ++i) {
      for (uint32_t c = 0; c < columns_of_blocks; ++c)
        if (columns.size() - offsets.back() < i % (most + 1) && random() % 4)
          columns.push_back(static_cast<uint16_t>(c));
      offsets.push_back(static_cast<uint32_t>(columns.size()));
    }
    for (size_t i = 0; i < 16 * columns.size(); ++i) values.push_back(number());
    p.weights = {VELTDataLayoutBlockSparseMatrix, rows * block_rows,  columns_of_blocks * block_cols,
                 block_rows, block_cols, offsets.data(), columns.data(), values.data(), VELTDataTypeFloat16, {}};
    p.i_desc = describe(VELTDataTypeFloat16, nullptr);
    p.o_desc = describe(VELTDataTypeFloat32, nullptr);
    p.i_desc.size[0] = p.weights.columns, p.o_desc.size[0] = p.weights.rows;
  }
  half number() { return to_half(std::uniform_real_distribution<float>(-1, 1)(random)); }

  // What the stated order of sums gives.
  float output(size_t row, const half* x) const {
    const size_t first = offsets[row / block_rows], end = offsets[row / block_rows + 1];
    float sums[2][4] = {};
    const auto add = [&](float* to, size_t k) {
      for (size_t c = 0; c < block_cols; ++c)
        to[c] +=
            to_float(x[columns[k] * block_cols + c]) * to_float(values[16 * k + row % block_rows * block_cols + c]);
    };
    for (size_t k = first; k + 2 <= end; k += 2) add(sums[0], k), add(sums[1], k + 1);
    for (size_t c = 0; c < 4; ++c) sums[0][c] += sums[1][c];
    if ((end - first) % 2) add(sums[0], end - 1);
    return (sums[0][0] + sums[0][2]) + (sums[0][1] + sums[0][3]);
  }
};

TEST(BlockSparse, SumsInTheStatedOrder) {
  for (const uint32_t block_rows : {4u, 16u}) {
    const BlockLayer layer(block_rows, 7, 9, 5);
    std::vector<half> x(layer.p.weights.columns), by_columns(layer.values);
    std::vector<float> floats;
    BlockLayer numbers(4, 1, 1, 1);
    for (half& each : x) floats.push_back(to_float(each = numbers.number()));
    if (block_rows == 4)
      for (size_t i = 0; i < by_columns.size(); ++i) by_columns[i / 16 * 16 + i % 4 * 4 + i % 16 / 4] = layer.values[i];
    for (const block_matrix_kernels* build : each_build(block_matrix_table)) {
      std::vector<float> y(layer.p.weights.rows + 1, -5);
      (block_rows == 4 ? build->squares : build->columns)(
          {layer.offsets.data(), layer.columns.data(), by_columns.data()}, 7, floats.data(), y.data());
      for (size_t i = 0; i + 1 < y.size(); ++i) EXPECT_EQ(y[i], layer.output(i, x.data())) << block_rows << " " << i;
      EXPECT_EQ(y.back(), -5);
    }
  }
}

TEST(BlockSparse, ComputesEveryVectorWithBiasOnAnyNumberOfThreads) {
  for (const uint32_t block_rows : {4u, 16u}) {
    BlockLayer layer(block_rows, 10, 2000, 1500);
    const size_t inputs = layer.p.weights.columns, outputs = layer.p.weights.rows, gap = 3;
    std::vector<half> x(3 * inputs), y(3 * (outputs + gap), half{1});
    std::vector<float> bias(outputs);
    for (half& each : x) each = layer.number();
    for (float& each : bias) each = to_float(layer.number());
    for (size_t i = 0; i < 10; ++i) layer.offsets[i + 1] = static_cast<uint32_t>(layer.columns.size() * (i + 1) / 10);
    layer.p.o_desc.data_type = VELTDataTypeFloat16;
    layer.p.bias = describe(VELTDataTypeFloat32, bias.data());
    layer.p.bias.size[0] = outputs;
    layer.p.activation.function = VELTActivationFunctionReLU;
    const filter_parameters threads{0, 4, nullptr, nullptr};
    const VELTFilter filter = VELTFilterCreateLayerSparseFullyConnected(&layer.p, &threads);
    ASSERT_EQ(VELTFilterApplyBatch(filter, 3, x.data(), inputs, y.data(), outputs + gap), 0);
    VELTFilterDestroy(filter);
    for (size_t i = 0; i < y.size(); ++i) {
      const size_t row = i % (outputs + gap), b = i / (outputs + gap);
      const float sum = row < outputs ? layer.output(row, &x[b * inputs]) + bias[row] : 0;
      ASSERT_EQ(y[i].bits, row < outputs ? to_half(sum > 0 ? sum : 0).bits : 1) << i;
    }
  }
}

TEST(BlockSparse, WithoutBlocksTheBiasIsLeft) {
  for (const uint32_t block_rows : {4u, 16u}) {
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
    void (*change)(BlockLayer&);
    const char* says;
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
  for (const auto& each : cases) {
    BlockLayer layer(4, 7, 9, 5);
    each.change(layer);
    EXPECT_EQ(VELTFilterCreateLayerSparseFullyConnected(&layer.p, nullptr), nullptr) << each.says;
    EXPECT_THAT(log.take(), ::testing::HasSubstr(each.says));
  }
}

}  // namespace
}  // namespace velt::test
