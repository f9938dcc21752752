// Normalizations of images and of rows.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace velt::bench {

// What a step of training asks of a normalization: images of small or large planes.
struct trained_norm {
  size_t batch, channels, plane;
  int32_t kind = VELTBatchNorm;
  bool is_half = false;

  size_t item() const { return channels * plane; }
  size_t size() const { return batch * item(); }

  // f(channel, first image, last image) for all that has a mean of its own.
  template <class F> void each_group(F f) const {
    const size_t images = kind == VELTBatchNorm ? batch : 1;
    for (size_t c = 0; c < channels; ++c)
      for (size_t b = 0; b < batch; b += images) f(c, b, b + images);
  }
  // f(element) for all elements of a channel in these images.
  template <class F> void each(size_t c, size_t first, size_t end, F f) const {
    for (size_t b = first; b < end; ++b)
      for (size_t i = 0; i < plane; ++i) f(b * item() + c * plane + i);
  }
  void* elements(size_t n) const { return is_half ? static_cast<void*>(halves(n)) : numbers(n); }
  VELTNDArrayDescriptor image(void* data) const {
    return tensor(VELTDataLayoutImageCHW, {plane, 1, channels}, data,
                  is_half ? VELTDataTypeFloat16 : VELTDataTypeFloat32);
  }
  // Of a scale, a bias and their gradients: a number for each channel, or for each element of an image.
  VELTNDArrayDescriptor factors() const {
    if (kind == VELTLayerNorm) return image(elements(item()));
    return tensor(VELTDataLayoutVector, {channels}, elements(channels), image(nullptr).data_type);
  }
  std::shared_ptr<void> make(size_t threads) const {
    normalization_layer_parameters p{};
    p.i_desc = p.o_desc = image(nullptr), p.gamma_desc = factors(), p.beta_desc = factors();
    p.epsilon = 1e-5f, p.momentum = 0.9f;
    const filter_parameters parameters{0, threads, nullptr, nullptr};
    return {VELTFilterCreateLayerNormalization(kind, &p, &parameters), VELTFilterDestroy};
  }
};

static use training(std::string name, trained_norm of) {
  return layer(std::move(name), [=]() -> calls {
    float *const x = numbers(of.size()), *const y = numbers(of.size()), *const normal = numbers(of.size()),
          *const gamma = numbers(of.channels), *const beta = numbers(of.channels);
    const auto make = [=](size_t threads) -> work {
      return [=, filter = of.make(threads)] {
        VELTNormalizationFilterApplyBatch(filter.get(), of.batch, x, of.item(), y, of.item(), true);
      };
    };
    const auto plain = [=] {
      of.each_group([=](size_t c, size_t first, size_t end) {
        const auto count = static_cast<float>((end - first) * of.plane);
        float sum = 0, squares = 0;
        of.each(c, first, end, [&](size_t i) { sum += x[i]; });
        const float mean = sum / count;
        of.each(c, first, end, [&](size_t i) { squares += (x[i] - mean) * (x[i] - mean); });
        const float inverse = 1 / std::sqrt(squares / count + 1e-5f), scale = gamma[c], shift = beta[c];
        of.each(c, first, end, [=](size_t i) {
          normal[i] = (x[i] - mean) * inverse;
          y[i] = normal[i] * scale + shift;
        });
      });
    };
    return {make, plain, 3 * of.size() * sizeof(float)};
  });
}

static use gradient(std::string name, trained_norm of) {
  return layer(std::move(name), [=]() -> calls {
    void *const x = of.elements(of.size()), *const y = of.elements(of.size());
    float *const normal = numbers(of.size()), *const dx = numbers(of.size()), *const dy = numbers(of.size()),
          *const gamma = numbers(of.channels), *const dgamma = numbers(of.channels),
          *const dbeta = numbers(of.channels);
    const auto make = [=](size_t threads) -> work {
      const std::shared_ptr<void> filter = of.make(threads);
      VELTNormalizationFilterApplyBatch(filter.get(), of.batch, x, of.item(), y, of.item(), true);
      return [=, in = of.image(dx), out = of.image(of.elements(of.size())), b = of.factors(), g = of.factors()] {
        VELTNormalizationFilterApplyBackwardBatch(filter.get(), of.batch, &in, of.item(), y, of.item(), &out, of.item(),
                                                  &b, &g);
      };
    };
    const auto plain = [=] {
      std::fill_n(dgamma, of.channels, 0.0f), std::fill_n(dbeta, of.channels, 0.0f);
      of.each_group([=](size_t c, size_t first, size_t end) {
        const auto count = static_cast<float>((end - first) * of.plane);
        float sum = 0, other = 0;
        of.each(c, first, end, [&](size_t i) { sum += dy[i], other += dy[i] * normal[i]; });
        dbeta[c] += sum, dgamma[c] += other;
        const float mean = sum / count, slope = other / count, factor = gamma[c];
        of.each(c, first, end, [=](size_t i) { dx[i] = (dy[i] - mean - normal[i] * slope) * factor; });
      });
    };
    return {make, plain, 3 * of.size() * sizeof(float)};
  });
}

// (x - mean) / deviation of each row.
template <size_t count, size_t n> static loop normal_rows() {
  return [=](float* y, inputs x) {
    for (size_t i = 0; i < count; ++i) {
      const float* const row = x[0] + i * n;
      float sum = 0, squares = 0;
      for (size_t k = 0; k < n; ++k) sum += row[k];
      const float mean = sum / static_cast<float>(n);
      for (size_t k = 0; k < n; ++k) squares += (row[k] - mean) * (row[k] - mean);
      const float inverse = 1 / std::sqrt(squares / static_cast<float>(n) + 1e-5f);
      for (size_t k = 0; k < n; ++k) y[i * n + k] = (row[k] - mean) * inverse;
    }
  };
}

// What language models have at the head of every block: x / (root of the mean of squares) * scale.
static use rms_norm(std::string name, size_t count, size_t width, const std::string& steps) {
  const std::string n = std::to_string(width);
  return graph(std::move(name), "x: fp32[" + std::to_string(count) + ", " + n + "]",
               steps + "y = mul(x: normal, y: fp32[" + n + "]{0.5})",
               [=, scale = std::vector<float>(width, 0.5f)](float* y, inputs x) {
                 for (size_t i = 0; i < count; ++i) {
                   const float* const row = x[0] + i * width;
                   float squares = 0;
                   for (size_t k = 0; k < width; ++k) squares += row[k] * row[k];
                   const float factor = 1 / std::sqrt(squares / static_cast<float>(width) + 1e-12f);
                   for (size_t k = 0; k < width; ++k) y[i * width + k] = row[k] * factor * scale[k];
                 }
               });
}
static use rms_norm(std::string name, size_t count, size_t width) {
  return rms_norm(std::move(name), count, width,
                  "length = reduce_l2_norm(x: x, axes: [1], keep_dims: true)\n"
                  "bounded = maximum(x: length, y: 0.000001)\n"
                  "direction = real_div(x: x, y: bounded)\n"
                  "normal = mul(x: direction, y: " + std::to_string(std::sqrt(static_cast<float>(width))) + ")\n");
}
// As x * rsqrt(mean(x * x) + epsilon) * scale.
static use written_rms_norm(std::string name, size_t count, size_t width) {
  return rms_norm(std::move(name), count, width,
                  "squares = mul(x: x, y: x)\n"
                  "mean = reduce_mean(x: squares, axes: [1], keep_dims: true)\n"
                  "inverse = rsqrt(x: mean, epsilon: 0.000001)\n"
                  "normal = mul(x: x, y: inverse)\n");
}

static use batch_norm_of(std::string name, size_t batch, size_t channels, size_t width) {
  const std::string c = std::to_string(channels), w = std::to_string(width);
  return graph(std::move(name), "x: fp32[" + std::to_string(batch) + ", " + c + ", " + w + ", " + w + "]",
               "batch_norm(x: x, mean: fp32[" + c + "]{0.5}, variance: fp32[" + c + "]{4.0}, gamma: fp32[" + c +
                   "]{3.0}, beta: fp32[" + c + "]{0.25}, epsilon: 0.0)",
               [=, scale = std::vector<float>(channels, 1.5f), shift = std::vector<float>(channels, -0.5f)](
                   float* y, inputs x) {
                 const size_t plane = width * width;
                 for (size_t i = 0; i < batch * channels; ++i)
                   for (size_t k = i * plane; k < (i + 1) * plane; ++k)
                     y[k] = x[0][k] * scale[i % channels] + shift[i % channels];
               });
}

static const uses normalizations{
    batch_norm_of("batch norm, 64 x 512 x 7 x 7", 64, 512, 7),
    batch_norm_of("batch norm, 1 x 512 x 7 x 7", 1, 512, 7),
    batch_norm_of("batch norm, 16 x 64 x 56 x 56", 16, 64, 56),
    graph("layer norm of triples, 65536 x 3", "x: fp32[65536, 3]", "layer_norm(x: x, axes: [1])",
          normal_rows<65536, 3>()),
    rms_norm("rms norm of one row of 4096", 1, 4096),
    rms_norm("rms norm of 64 rows of 4096", 64, 4096),
    rms_norm("rms norm of 1024 rows of 4096", 1024, 4096),
    rms_norm("rms norm of 512 rows of 1024", 512, 1024),
    written_rms_norm("written-out rms norm of one row of 4096", 1, 4096),
    written_rms_norm("written-out rms norm of 512 rows of 1024", 512, 1024),
    graph("local response norm, 8 x 96 x 27 x 27", "x: fp32[8, 96, 27, 27]", "local_response_norm(x: x, size: 5)",
          [](float* y, inputs x) {
            for (size_t i = 0; i < 8 * 96 * 729; ++i) {
              const size_t c = i / 729 % 96, first = c - std::min<size_t>(c, 2), end = std::min<size_t>(96, c + 3);
              float squares = 0;
              for (size_t k = first; k < end; ++k) squares += x[0][i + k * 729 - c * 729] * x[0][i + k * 729 - c * 729];
              y[i] = x[0][i] * std::pow(1 + 1e-4f / 5 * squares, -0.75f);
            }
          }),
    training("training batch norm, 32 x 512 x 7 x 7", {32, 512, 49}),
    training("training batch norm, 32 x 64 x 56 x 56", {32, 64, 56 * 56}),
    training("training instance norm, 32 x 512 x 7 x 7", {32, 512, 49, VELTInstanceNorm}),
    gradient("gradient of a batch norm, 32 x 512 x 7 x 7", {32, 512, 49}),
    gradient("gradient of a batch norm, 32 x 64 x 56 x 56", {32, 64, 56 * 56}),
    gradient("gradient of an instance norm, 32 x 512 x 7 x 7", {32, 512, 49, VELTInstanceNorm}),
    beside(gradient("gradient of an fp16 layer norm, 64 x 56 x 56", {1, 64, 56 * 56, VELTLayerNorm, true}), "fp32",
           gradient("", {1, 64, 56 * 56, VELTLayerNorm})),
    graph("batch norm of a table, 100000 x 3", "x: fp32[100000, 3]",
          "batch_norm(x: x, mean: fp32[3]{0.5}, variance: fp32[3]{4.0}, gamma: fp32[3]{3.0}, beta: fp32[3]{0.25}, "
          "epsilon: 0.0)",
          [](float* y, inputs x) {
            for (size_t i = 0; i < 300000; ++i) y[i] = x[0][i] * 1.5f - 0.5f;
          }),
    graph("layer norm over neighbours, 100000 x 16 x 3", "x: fp32[100000, 16, 3]", "layer_norm(x: x, axes: [1])",
          [](float* y, inputs x) {
            for (size_t i = 0; i < 100000; ++i)
              for (size_t c = 0; c < 3; ++c) {
                const float* const from = x[0] + i * 48 + c;
                float sum = 0, squares = 0;
                for (size_t k = 0; k < 48; k += 3) sum += from[k];
                for (size_t k = 0; k < 48; k += 3) squares += (from[k] - sum / 16) * (from[k] - sum / 16);
                const float inverse = 1 / std::sqrt(squares / 16 + 1e-5f);
                for (size_t k = 0; k < 48; k += 3) y[i * 48 + c + k] = (from[k] - sum / 16) * inverse;
              }
          }),
    graph("instance norm, 64 x 64 x 7 x 7", "x: fp32[64, 64, 7, 7]", "instance_norm(x: x)", normal_rows<64 * 64, 49>()),
    graph("layer norm of a text, 512 x 768", "x: fp32[512, 768]", "layer_norm(x: x, axes: [1])",
          normal_rows<512, 768>()),
    graph("layer norm of long rows, 512 x 8192", "x: fp32[512, 8192]", "layer_norm(x: x, axes: [1])",
          normal_rows<512, 8192>()),
};

}  // namespace velt::bench
