// Tables of words: looked up, kept short, trained and stored in few bits.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>

namespace velt::bench {
namespace {

constexpr size_t words = 20000;

// What an embedding layer is asked for `count` words of a text, where some are frequent.
struct text {
  size_t count, width;
  float greatest_norm = 0;

  std::vector<int32_t> places() const {
    const float* const random = numbers(count);
    std::vector<int32_t> all(count);
    for (size_t i = 0; i < count; ++i)
      all[i] = static_cast<int32_t>(std::abs(random[i]) * static_cast<float>(i % 3 ? 500 : words - 1));
    return all;
  }
  embedding_layer_parameters layer(float* table, float* out) const {
    embedding_layer_parameters p{};
    p.padding_index = -1, p.max_item_norm = greatest_norm;
    p.i_desc = tensor(VELTDataLayoutVector, {count}, nullptr, VELTDataTypeInt32);
    p.o_desc = tensor(VELTDataLayout2DLastMajor, {width, count}, out);
    p.dictionary = tensor(VELTDataLayout2DLastMajor, {width, words}, table);
    return p;
  }
  size_t size() const { return count * width; }
};

use look_up(std::string name, text of) {
  return layer(std::move(name), [=]() -> calls {
    float *const table = numbers(words * of.width), *const y = numbers(of.size());
    const std::vector<int32_t> places = of.places();
    const auto library = [=](size_t threads) -> work {
      return [=, filter = make_filter(VELTFilterCreateLayerEmbedding, of.layer(table, y), threads)] {
        VELTFilterApplyBatch(filter.get(), 1, places.data(), of.count, y, of.size());
      };
    };
    const auto plain = [=] {
      for (size_t i = 0; i < of.count; ++i) {
        float* const item = table + static_cast<size_t>(places[i]) * of.width;
        if (of.greatest_norm > 0) {
          float squares = 0;
          for (size_t k = 0; k < of.width; ++k) squares += item[k] * item[k];
          const float norm = std::sqrt(squares);
          if (norm > of.greatest_norm)
            for (size_t k = 0; k < of.width; ++k) item[k] *= of.greatest_norm / norm;
        }
        std::copy_n(item, of.width, y + i * of.width);
      }
    };
    return {library, plain, 2 * of.size() * sizeof(float)};
  });
}

use mean_gradients(std::string name, text of) {
  return layer(std::move(name), [=]() -> calls {
    float *const dy = numbers(of.size()), *const gradient = numbers(words * of.width);
    const std::vector<int32_t> places = of.places();
    const auto library = [=](size_t threads) -> work {
      embedding_layer_parameters p = of.layer(numbers(words * of.width), dy);
      p.flags = VELTEmbeddingFlagScaleByFrequency;
      return [=, filter = make_filter(VELTFilterCreateLayerEmbedding, p, threads),
              to = tensor(p.dictionary.layout, {of.width, words}, gradient)] {
        VELTFilterApplyBackwardBatch(filter.get(), 1, places.data(), of.count, nullptr, 0, nullptr, 0, &p.o_desc,
                                     of.size(), &to, nullptr);
      };
    };
    const auto plain = [=, counts = std::vector<float>(words)]() mutable {
      std::fill_n(gradient, words * of.width, 0.0f);
      std::ranges::fill(counts, 0.0f);
      for (const int32_t place : places) ++counts[static_cast<size_t>(place)];
      for (size_t i = 0; i < of.count; ++i) {
        const auto place = static_cast<size_t>(places[i]);
        const float part = 1 / counts[place];
        for (size_t k = 0; k < of.width; ++k) gradient[place * of.width + k] += part * dy[i * of.width + k];
      }
    };
    return {library, plain, (of.size() + words * of.width) * sizeof(float)};
  });
}

const uses embeddings{
    look_up("embedding of 512 words, 768 wide", {512, 768}),
    look_up("embedding with a greatest norm, 8192 x 16", {8192, 16, 1000}),
    look_up("embedding with a greatest norm, 8192 x 64", {8192, 64, 1000}),
    look_up("embedding with a greatest norm, 8192 x 256", {8192, 256, 1000}),
    mean_gradients("mean gradients of an embedding, 8192 x 16", {8192, 16}),
    mean_gradients("mean gradients of an embedding, 8192 x 64", {8192, 64}),
    mean_gradients("mean gradients of an embedding, 8192 x 256", {8192, 256}),
    graph("512 words from a table in bytes, 30000 x 768", "x: fp32[512]",
          "place = mul(x: x, y: 29999.0)\n"
          "  i: int32[512] = cast(x: place)\n"
          "  table = constexpr_blockwise_shift_scale(data: int8[30000, 768]{4}, scale: fp32[30000, 1]{0.5})\n"
          "  y = gather(x: table, indices: i, axis: 0)",
          [](float* y, inputs x) {
            static const std::vector<int8_t> codes(30000 * 768, 4);
            static const std::vector<float> scales(30000, 0.5f);
            for (size_t i = 0; i < 512; ++i) {
              const int at = static_cast<int>(x[0][i] * 29999);
              const auto place = static_cast<size_t>(at < 0 ? at + 30000 : at);
              for (size_t k = 0; k < 768; ++k) y[i * 768 + k] = codes[place * 768 + k] * scales[place];
            }
          },
          true),
};

}  // namespace
}  // namespace velt::bench
