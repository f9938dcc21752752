// Words of a dictionary: looked up, and given their gradients.
#include "bench/uses/uses.h"

#include <algorithm>

namespace velt::bench {

// `count` words, each a row of `width` numbers in a dictionary of `rows`.
static use words(std::string name, size_t count, size_t rows, size_t width, bool trains) {
  // With `trains`, `items` holds the gradients of the words and `table` receives their sums.
  // Otherwise rows of `table` are copied to `items`.
  return layer(std::move(name), [=]() -> calls {
    float *const table = numbers(rows * width), *const items = numbers(count * width);
    auto* const in = reinterpret_cast<int32_t*>(numbers(count));
    // The remainder keeps each index between 0 and rows - 1, so that the naive loop stays inside
    // the table. With 1000 rows, 2001234 becomes 234.
    for (size_t i = 0; i < count; ++i) in[i] = static_cast<int32_t>(static_cast<uint32_t>(in[i]) % rows);
    const auto make = [=](size_t threads) -> work {
      embedding_layer_parameters layer{};
      layer.padding_index = -1;
      layer.i_desc.layout = VELTDataLayoutVector, layer.i_desc.data_type = VELTDataTypeInt32;
      layer.i_desc.size[0] = count;
      for (VELTNDArrayDescriptor* each : {&layer.o_desc, &layer.dictionary}) {
        each->layout = VELTDataLayout2DLastMajor, each->data_type = VELTDataTypeFloat32;
        each->size[0] = width;
      }
      layer.o_desc.size[1] = count, layer.o_desc.data = items;
      layer.dictionary.size[1] = rows, layer.dictionary.data = table;
      const filter_parameters resources{0, threads, nullptr, nullptr};
      const VELTFilter filter = VELTFilterCreateLayerEmbedding(&layer, &resources);
      return [=, to = layer.dictionary]() mutable {
        if (!trains) return void(VELTFilterApplyBatch(filter, 1, in, 0, items, 0));
        VELTFilterApplyBackwardBatch(filter, 1, in, 0, nullptr, 0, nullptr, 0, &layer.o_desc, 0, &to, nullptr);
      };
    };
    const auto plain = [=] {
      // A word can occur repeatedly, here 20 times on average with 20000 words in 1000 rows, so
      // its gradients are added up. The table must therefore start at zero in each execution.
      if (trains) std::fill_n(table, rows * width, 0.0f);
      for (size_t i = 0; i < count; ++i) {
        float *const item = items + i * width, *const row = table + static_cast<size_t>(in[i]) * width;
        for (size_t k = 0; k < width; ++k) trains ? row[k] += item[k] : item[k] = row[k];
      }
    };
    // A lookup touches just the rows that it reads: (512 + 512) * 768 * 4 = 3145728 bytes.
    // Training writes the whole table: (1000 + 20000) * 64 * 4 = 5376000 bytes.
    return {make, plain, ((trains ? rows : count) + count) * width * sizeof(float)};
  });
}

static const uses of_words{
    words("512 words of 768 numbers, looked up", 512, 30000, 768, false),
    words("gradients of 20000 words of 64 numbers", 20000, 1000, 64, true),
};

}  // namespace velt::bench
