// Normalizations of images and of rows.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace velt::bench {

// What a step of training asks of a batch normalization: images of small or large planes.
struct batch_norm {
  size_t batch, channels, plane;
  size_t item() const { return channels * plane; }
  size_t size() const { return batch * item(); }

  // f(channel, element) for all elements of a channel.
  template <class F> void each(size_t c, F f) const {
    for (size_t b = 0; b < batch; ++b)
      for (size_t i = 0; i < plane; ++i) f(b * item() + c * plane + i);
  }
  VELTNDArrayDescriptor image(float* data) const {
    VELTNDArrayDescriptor d{};
    d.layout = VELTDataLayoutImageCHW, d.data_type = VELTDataTypeFloat32;
    d.size[0] = plane, d.size[1] = 1, d.size[2] = channels;
    d.data = data;
    return d;
  }
  VELTNDArrayDescriptor vector(float* data) const {
    VELTNDArrayDescriptor d{};
    d.layout = VELTDataLayoutVector, d.data_type = VELTDataTypeFloat32;
    d.size[0] = channels;
    d.data = data;
    return d;
  }
  std::shared_ptr<void> make(float* gamma, float* beta, size_t threads) const {
    normalization_layer_parameters p{};
    p.i_desc = p.o_desc = image(nullptr), p.gamma_desc = vector(gamma), p.beta_desc = vector(beta);
    p.epsilon = 1e-5f, p.momentum = 0.9f;
    filter_parameters parameters{};
    parameters.thread_count = threads;
    return {VELTFilterCreateLayerNormalization(VELTBatchNorm, &p, &parameters), VELTFilterDestroy};
  }
};

static use training(std::string name, batch_norm of) {
  return layer(std::move(name), [=]() -> calls {
    float *const x = numbers(of.size()), *const y = numbers(of.size()), *const normal = numbers(of.size()),
          *const gamma = numbers(of.channels), *const beta = numbers(of.channels);
    const auto make = [=](size_t threads) -> work {
      return [=, filter = of.make(gamma, beta, threads)] {
        VELTNormalizationFilterApplyBatch(filter.get(), of.batch, x, of.item(), y, of.item(), true);
      };
    };
    const auto plain = [=] {
      const auto count = static_cast<float>(of.batch * of.plane);
      for (size_t c = 0; c < of.channels; ++c) {
        float sum = 0, squares = 0;
        of.each(c, [&](size_t i) { sum += x[i]; });
        const float mean = sum / count;
        of.each(c, [&](size_t i) { squares += (x[i] - mean) * (x[i] - mean); });
        const float inverse = 1 / std::sqrt(squares / count + 1e-5f);
        of.each(c, [&](size_t i) { normal[i] = (x[i] - mean) * inverse, y[i] = normal[i] * gamma[c] + beta[c]; });
      }
    };
    return {make, plain, 3 * of.size() * sizeof(float)};
  });
}

static use gradient(std::string name, batch_norm of) {
  return layer(std::move(name), [=]() -> calls {
    float *const x = numbers(of.size()), *const y = numbers(of.size()), *const normal = numbers(of.size()),
          *const dx = numbers(of.size()), *const dy = numbers(of.size()), *const gamma = numbers(of.channels),
          *const beta = numbers(of.channels), *const dgamma = numbers(of.channels), *const dbeta = numbers(of.channels);
    const auto make = [=](size_t threads) -> work {
      const std::shared_ptr<void> filter = of.make(gamma, beta, threads);
      VELTNormalizationFilterApplyBatch(filter.get(), of.batch, x, of.item(), y, of.item(), true);
      return [=, in = of.image(dx), out = of.image(dy), b = of.vector(dbeta), g = of.vector(dgamma)] {
        VELTNormalizationFilterApplyBackwardBatch(filter.get(), of.batch, &in, of.item(), y, of.item(), &out, of.item(),
                                                  &b, &g);
      };
    };
    const auto plain = [=] {
      const auto count = static_cast<float>(of.batch * of.plane);
      for (size_t c = 0; c < of.channels; ++c) {
        float sum = 0, other = 0;
        of.each(c, [&](size_t i) { sum += dy[i], other += dy[i] * normal[i]; });
        dbeta[c] = sum, dgamma[c] = other;
        of.each(c, [&](size_t i) { dx[i] = (dy[i] * count - sum - normal[i] * other) * (gamma[c] / count); });
      }
    };
    return {make, plain, 3 * of.size() * sizeof(float)};
  });
}

// (x - mean) / deviation of each row.
static loop normal_rows(size_t count, size_t n) {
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
static use rms_norm(std::string name, size_t count) {
  return graph(std::move(name), "x: fp32[" + std::to_string(count) + ", 4096]",
               "length = reduce_l2_norm(x: x, axes: [1], keep_dims: true)\n"
               "bounded = maximum(x: length, y: 0.000001)\n"
               "direction = real_div(x: x, y: bounded)\n"
               "normal = mul(x: direction, y: 64.0)\n"
               "y = mul(x: normal, y: fp32[4096]{0.5})",
               [=](float* y, inputs x) {
                 for (size_t i = 0; i < count; ++i) {
                   const float* const row = x[0] + i * 4096;
                   float squares = 0;
                   for (size_t k = 0; k < 4096; ++k) squares += row[k] * row[k];
                   const float factor = 1 / std::sqrt(squares / 4096 + 1e-12f);
                   for (size_t k = 0; k < 4096; ++k) y[i * 4096 + k] = row[k] * factor * 0.5f;
                 }
               });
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
    graph("layer norm of triples, 65536 x 3", "x: fp32[65536, 3]", "layer_norm(x: x, axes: [1])", normal_rows(65536, 3)),
    rms_norm("rms norm of one row of 4096", 1),
    rms_norm("rms norm of 64 rows of 4096", 64),
    rms_norm("rms norm of 1024 rows of 4096", 1024),
    graph("local response norm, 8 x 96 x 27 x 27", "x: fp32[8, 96, 27, 27]", "local_response_norm(x: x, size: 5)",
          [](float* y, inputs x) {
            for (size_t i = 0; i < 8 * 96 * 729; ++i) {
              const size_t c = i / 729 % 96, first = c - std::min<size_t>(c, 2), end = std::min<size_t>(96, c + 3);
              float squares = 0;
              for (size_t k = first; k < end; ++k) squares += x[0][i + k * 729 - c * 729] * x[0][i + k * 729 - c * 729];
              y[i] = x[0][i] * std::pow(1 + 1e-4f / 5 * squares, -0.75f);
            }
          }),
    training("training batch norm, 16 x 512 x 7 x 7", {16, 512, 49}),
    gradient("gradient of a batch norm, 16 x 512 x 7 x 7", {16, 512, 49}),
    gradient("gradient of a batch norm, 16 x 64 x 56 x 56", {16, 64, 56 * 56}),
    graph("instance norm, 64 x 64 x 7 x 7", "x: fp32[64, 64, 7, 7]", "instance_norm(x: x)", normal_rows(64 * 64, 49)),
    graph("layer norm of a text, 512 x 768", "x: fp32[512, 768]", "layer_norm(x: x, axes: [1])",
          normal_rows(512, 768)),
    graph("layer norm of long rows, 512 x 8192", "x: fp32[512, 8192]", "layer_norm(x: x, axes: [1])",
          normal_rows(512, 8192)),
};

}  // namespace velt::bench
