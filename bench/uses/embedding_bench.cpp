// Embedding tables: lookups, norm limits, gradients, and quantized tables.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>

namespace velt::bench {
namespace {

// Times embedding layers against plain loops over a table with this many rows. lookup_shape draws
// the words and fills in the layer's parameters for both the lookups and the gradients. A case
// draws its indices once and gives copies to the task and the baseline, so both handle the same
// words and share the same buffers. The last case looks up rows through a graph instead, from a
// table of bytes with one scale per row.
constexpr size_t vocabulary_size = 20000;

// An embedding layer for `count` words of a text, some of which are frequent.
struct lookup_shape {
  size_t count, width;
  // The baseline takes 0 as no limit.
  float max_norm = 0;

  std::vector<int32_t> random_indices() const {
    const float* const random = random_floats(count);
    std::vector<int32_t> indices(count);
    // Two of three words come from the first 500 rows, which makes repeats frequent, and the
    // others from the whole table. The index stays in range for random numbers of magnitude up to
    // 1: -0.5 gives 9999 for i = 3 and 250 for i = 4.
    for (size_t i = 0; i < count; ++i)
      indices[i] = static_cast<int32_t>(std::abs(random[i]) * static_cast<float>(i % 3 ? 500 : vocabulary_size - 1));
    return indices;
  }
  embedding_layer_parameters make_parameters(float* table, float* out) const {
    embedding_layer_parameters p{};
    // No index is negative, so -1 means that no word counts as padding.
    p.padding_index = -1, p.max_item_norm = max_norm;
    // The indices are passed when the filter is applied, hence no data here.
    p.i_desc = tensor(VELTDataLayoutVector, {count}, nullptr, VELTDataTypeInt32);
    p.o_desc = tensor(VELTDataLayout2DLastMajor, {width, count}, out);
    p.dictionary = tensor(VELTDataLayout2DLastMajor, {width, vocabulary_size}, table);
    return p;
  }
  size_t size() const { return count * width; }
};

use_case lookup_case(std::string name, lookup_shape shape) {
  return layer_case(std::move(name), [=]() -> layer_calls {
    float *const table = random_floats(vocabulary_size * shape.width), *const y = random_floats(shape.size());
    const std::vector<int32_t> indices = shape.random_indices();
    const auto make_task = [=](size_t threads) -> task {
      return [=, filter = make_filter(VELTFilterCreateLayerEmbedding, shape.make_parameters(table, y), threads)] {
        VELTFilterApplyBatch(filter.get(), 1, indices.data(), shape.count, y, shape.size());
      };
    };
    const auto run_baseline = [=] {
      for (size_t i = 0; i < shape.count; ++i) {
        // Not const, because the limit shortens the row in the table itself, and a repeated word
        // then finds it already shortened.
        float* const row = table + static_cast<size_t>(indices[i]) * shape.width;
        if (shape.max_norm > 0) {
          float squares = 0;
          for (size_t k = 0; k < shape.width; ++k) squares += row[k] * row[k];
          const float norm = std::sqrt(squares);
          // The norm is computed for each word even if nothing is scaled. With numbers up to 1 in
          // magnitude, a row of 256 has a norm of at most 16, far below the 1000 used below.
          if (norm > shape.max_norm)
            for (size_t k = 0; k < shape.width; ++k) row[k] *= shape.max_norm / norm;
        }
        std::copy_n(row, shape.width, y + i * shape.width);
      }
    };
    return {make_task, run_baseline, 2 * shape.size() * sizeof(float)};
  });
}

use_case mean_gradient_case(std::string name, lookup_shape shape) {
  return layer_case(std::move(name), [=]() -> layer_calls {
    float *const dy = random_floats(shape.size()), *const gradient = random_floats(vocabulary_size * shape.width);
    const std::vector<int32_t> indices = shape.random_indices();
    const auto make_task = [=](size_t threads) -> task {
      // dy is passed as the output, so that o_desc can describe the outputs' gradient in the
      // backward call. The table's values don't affect this gradient, so the baseline has no use
      // for them.
      embedding_layer_parameters p = shape.make_parameters(random_floats(vocabulary_size * shape.width), dy);
      p.flags = VELTEmbeddingFlagScaleByFrequency;
      return [=, filter = make_filter(VELTFilterCreateLayerEmbedding, p, threads),
              gradient_desc = tensor(p.dictionary.layout, {shape.width, vocabulary_size}, gradient)] {
        // The indices have no gradient, so their descriptor is null and the table's gradient is
        // the one result.
        VELTFilterApplyBackwardBatch(filter.get(), 1, indices.data(), shape.count, nullptr, 0, nullptr, 0, &p.o_desc,
                                     shape.size(), &gradient_desc, nullptr);
      };
    };
    // The counts are kept between runs to avoid an allocation in each, so they must be cleared
    // every time.
    const auto run_baseline = [=, counts = std::vector<float>(vocabulary_size)]() mutable {
      std::fill_n(gradient, vocabulary_size * shape.width, 0.0f);
      std::ranges::fill(counts, 0.0f);
      // Counting has to finish before the next loop, which divides by the totals: a word that
      // occurs 4 times adds a quarter of each of its gradients. Rows without words stay zero and
      // cause no division.
      for (const int32_t index : indices) ++counts[static_cast<size_t>(index)];
      for (size_t i = 0; i < shape.count; ++i) {
        const auto index = static_cast<size_t>(indices[i]);
        const float weight = 1 / counts[index];
        for (size_t k = 0; k < shape.width; ++k) gradient[index * shape.width + k] += weight * dy[i * shape.width + k];
      }
    };
    return {make_task, run_baseline, (shape.size() + vocabulary_size * shape.width) * sizeof(float)};
  });
}

const use_case_list embeddings{
    lookup_case("embedding of 512 words, 768 wide", {512, 768}),
    lookup_case("embedding with a greatest norm, 8192 x 16", {8192, 16, 1000}),
    lookup_case("embedding with a greatest norm, 8192 x 64", {8192, 64, 1000}),
    lookup_case("embedding with a greatest norm, 8192 x 256", {8192, 256, 1000}),
    mean_gradient_case("mean gradients of an embedding, 8192 x 16", {8192, 16}),
    mean_gradient_case("mean gradients of an embedding, 8192 x 64", {8192, 64}),
    mean_gradient_case("mean gradients of an embedding, 8192 x 256", {8192, 256}),
    graph_case("512 words from a table in bytes, 30000 x 768", "x: fp32[512]",
               "place = mul(x: x, y: 29999.0)\n"
               "  i: int32[512] = cast(x: place)\n"
               "  table = constexpr_blockwise_shift_scale(data: int8[30000, 768]{4}, scale: fp32[30000, 1]{0.5})\n"
               "  y = gather(x: table, indices: i, axis: 0)",
               [](float* y, inputs x) {
            // Static, so the 23 million bytes are filled on the first call and not again.
            static const std::vector<int8_t> quantized_table(30000 * 768, 4);
            static const std::vector<float> scales(30000, 0.5f);
            for (size_t i = 0; i < 512; ++i) {
              // The conversion cuts towards zero, and negative indices count from the end of the
              // table: -0.5 gives -14999 and so row 15001.
              const int signed_index = static_cast<int>(x[0][i] * 29999);
              const auto index = static_cast<size_t>(signed_index < 0 ? signed_index + 30000 : signed_index);
              for (size_t k = 0; k < 768; ++k) y[i * 768 + k] = quantized_table[index * 768 + k] * scales[index];
            }
          },
          true),
};

}  // namespace
}  // namespace velt::bench
