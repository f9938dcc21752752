// Batch, instance, layer, RMS and local response normalization, and their gradients.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace velt::bench {

// A normalization layer in training, with `plane_size` pixels in each channel.
struct training_norm {
  // The elements lie in this order in memory, with the pixels of a channel adjacent. The cases
  // below fill the members by position, so their order matters.
  size_t batch, channels, plane_size;
  // Cases that name no kind are batch normalization.
  int32_t kind = VELTBatchNorm;
  // Changes the elements that the layer works on. The loops below read and write floats
  // regardless.
  bool is_fp16 = false;

  // Also the distance between two images, as passed to the layer.
  size_t item_size() const { return channels * plane_size; }
  size_t size() const { return batch * item_size(); }

  // Calls f(channel, first image, end of images) for each group of elements that share a mean.
  template <class F> void for_each_group(F f) const {
    // Batch normalization has one group for each channel, across all images, and instance
    // normalization one for each channel of each image. With 32 x 512 x 49 elements, that is 512
    // groups of 1568 elements or 16384 groups of 49.
    const size_t images = kind == VELTBatchNorm ? batch : 1;
    for (size_t c = 0; c < channels; ++c)
      for (size_t b = 0; b < batch; b += images) f(c, b, b + images);
  }
  // Calls f(element) for all elements of a channel in the given images.
  template <class F> void for_each_element(size_t c, size_t first, size_t end, F f) const {
    // The elements of a channel are adjacent within an image, but item_size() apart from one image
    // to the next. With 512 channels of 49 pixels, channel 2 of image 1 starts at 25088 + 98 =
    // 25186.
    for (size_t b = first; b < end; ++b)
      for (size_t i = 0; i < plane_size; ++i) f(b * item_size() + c * plane_size + i);
  }
  // The two pointer types have no common type, so one of them has to become void* for the
  // conditional expression to compile.
  void* random_elements(size_t n) const { return is_fp16 ? static_cast<void*>(random_halves(n)) : random_floats(n); }
  VELTNDArrayDescriptor image(void* data) const {
    // The plane is described as a single row of plane_size pixels, since the sums run over all
    // pixels of a channel and don't depend on its width and height.
    return tensor(VELTDataLayoutImageCHW, {plane_size, 1, channels}, data,
                  is_fp16 ? VELTDataTypeFloat16 : VELTDataTypeFloat32);
  }
  // Returns a random scale or bias, or memory for its gradient. It has an element for each channel, or for each element
  // of an image with layer normalization.
  VELTNDArrayDescriptor random_parameters() const {
    // Each call allocates new memory, so two calls never share their elements.
    if (kind == VELTLayerNorm) return image(random_elements(item_size()));
    // image(nullptr) is used only for its data type, so that fp16 is chosen in one place.
    return tensor(VELTDataLayoutVector, {channels}, random_elements(channels), image(nullptr).data_type);
  }
  std::shared_ptr<void> make_layer(size_t threads) const {
    normalization_layer_parameters p{};
    // The input and output descriptors have no data, because the images are passed with each call.
    // Gamma and beta belong to this layer alone. The loops have their own random ones, so layer
    // and loop don't produce the same numbers.
    p.i_desc = p.o_desc = image(nullptr), p.gamma_desc = random_parameters(), p.beta_desc = random_parameters();
    // Keep epsilon equal to the 1e-5f in the loop of training_case().
    p.epsilon = 1e-5f, p.momentum = 0.9f;
    const filter_parameters parameters{0, threads, nullptr, nullptr};
    // The filter is destroyed with the last copy of this pointer, which the tasks hold.
    return {VELTFilterCreateLayerNormalization(kind, &p, &parameters), VELTFilterDestroy};
  }
};

static use_case training_case(std::string name, training_norm norm) {
  return layer_case(std::move(name), [=]() -> layer_calls {
    // Expects fp32 and one gamma and beta for each channel: x and y are floats here, while
    // make_layer() would describe fp16 or layer normalization differently.
    float *const x = random_floats(norm.size()), *const y = random_floats(norm.size()),
                 *const normalized = random_floats(norm.size()), *const gamma = random_floats(norm.channels),
                 *const beta = random_floats(norm.channels);
    const auto make = [=](size_t threads) -> task {
      return [=, filter = norm.make_layer(threads)] {
        VELTNormalizationFilterApplyBatch(filter.get(), norm.batch, x, norm.item_size(), y, norm.item_size(), true);
      };
    };
    const auto run_baseline = [=] {
      norm.for_each_group([=](size_t c, size_t first, size_t end) {
        // The number of elements that share a mean, 32 * 49 = 1568 for a batch norm of 32 images
        // of 7 x 7.
        const auto count = static_cast<float>((end - first) * norm.plane_size);
        float sum = 0, squares = 0;
        norm.for_each_element(c, first, end, [&](size_t i) { sum += x[i]; });
        const float mean = sum / count;
        // Needs a second pass over the group, because the mean has to be complete before the
        // squared differences can be added up.
        norm.for_each_element(c, first, end, [&](size_t i) { squares += (x[i] - mean) * (x[i] - mean); });
        // One root and one division for each group; the elements are only multiplied. Epsilon is
        // under the root, so a group of equal elements gives a factor of about 316 instead of
        // infinity, and its normalized elements are 0.
        const float inverse = 1 / std::sqrt(squares / count + 1e-5f), scale = gamma[c], shift = beta[c];
        norm.for_each_element(c, first, end, [=](size_t i) {
          // The normalized elements are stored along with y because gradients need them, as the
          // loop of gradient_case() shows.
          normalized[i] = (x[i] - mean) * inverse;
          y[i] = normalized[i] * scale + shift;
        });
      });
    };
    // Counts x, y and `normalized`, but not the small gamma and beta.
    return {make, run_baseline, 3 * norm.size() * sizeof(float)};
  });
}

static use_case gradient_case(std::string name, training_norm norm) {
  return layer_case(std::move(name), [=]() -> layer_calls {
    // x and y are for the layer, in its own type. The arrays below are floats for the loop, except
    // that the layer also writes its dx to the one here, which is large enough for fp16 too.
    void *const x = norm.random_elements(norm.size()), *const y = norm.random_elements(norm.size());
    // The loop takes `normalized` as a given input, like dy, and doesn't compute it from x.
    float *const normalized = random_floats(norm.size()), *const dx = random_floats(norm.size()),
                 *const dy = random_floats(norm.size()), *const gamma = random_floats(norm.channels),
                 *const dgamma = random_floats(norm.channels), *const dbeta = random_floats(norm.channels);
    const auto make = [=](size_t threads) -> task {
      const std::shared_ptr<void> filter = norm.make_layer(threads);
      // The backward call below gets y but not x, so a training pass has to come first, on the
      // same filter. It runs once for each new filter and isn't part of the returned task.
      VELTNormalizationFilterApplyBatch(filter.get(), norm.batch, x, norm.item_size(), y, norm.item_size(), true);
      // The layer gets its own dy, since the floats of the loop would have the wrong type with
      // fp16. The last two captures are memory for the gradients of the parameters.
      return [=, in = norm.image(dx), out = norm.image(norm.random_elements(norm.size())), b = norm.random_parameters(),
              g = norm.random_parameters()] {
        VELTNormalizationFilterApplyBackwardBatch(filter.get(), norm.batch, &in, norm.item_size(), y, norm.item_size(),
                                                  &out, norm.item_size(), &b, &g);
      };
    };
    const auto run_baseline = [=] {
      // With instance normalization, each image adds its own sum to the same channel, so both have
      // to start at zero in every run.
      std::fill_n(dgamma, norm.channels, 0.0f), std::fill_n(dbeta, norm.channels, 0.0f);
      norm.for_each_group([=](size_t c, size_t first, size_t end) {
        const auto count = static_cast<float>((end - first) * norm.plane_size);
        float sum = 0, weighted_sum = 0;
        // One pass collects both sums. They are the group's share of dbeta and dgamma, and divided
        // by the count, they also serve for dx.
        norm.for_each_element(c, first, end, [&](size_t i) { sum += dy[i], weighted_sum += dy[i] * normalized[i]; });
        dbeta[c] += sum, dgamma[c] += weighted_sum;
        const float mean = sum / count, slope = weighted_sum / count, scale = gamma[c];
        norm.for_each_element(c, first, end, [=](size_t i) { dx[i] = (dy[i] - mean - normalized[i] * slope) * scale; });
      });
    };
    return {make, run_baseline, 3 * norm.size() * sizeof(float)};
  });
}

// Computes (x - mean) / deviation for each row.
template <size_t count, size_t n> static reference_loop normalized_rows() {
  // The sizes are template arguments, so the loops have constant bounds. A row of 1, 2, 3 has mean
  // 2 and squares 2, so `inverse` is about 1.2247 and the result about -1.2247, 0, 1.2247.
  return [=](float* y, inputs x) {
    for (size_t i = 0; i < count; ++i) {
      const float* const row = x[0] + i * n;
      float sum = 0, squares = 0;
      for (size_t k = 0; k < n; ++k) sum += row[k];
      const float mean = sum / static_cast<float>(n);
      for (size_t k = 0; k < n; ++k) squares += (row[k] - mean) * (row[k] - mean);
      // Divides by n, not n - 1. A row of equal elements gives zeros, since epsilon keeps the root
      // above zero.
      const float inverse = 1 / std::sqrt(squares / static_cast<float>(n) + 1e-5f);
      for (size_t k = 0; k < n; ++k) y[i * n + k] = (row[k] - mean) * inverse;
    }
  };
}

// RMS normalization, as at the beginning of each block of a language model: x / sqrt(mean(x * x)) * scale.
static use_case rms_norm(std::string name, size_t count, size_t width, const std::string& operations) {
  // `operations` has to define `normal` and end with a line break, because the final
  // multiplication is appended to it. The 0.5 in that line and the 0.5f in `scale` have to be the
  // same.
  const std::string n = std::to_string(width);
  return graph_case(std::move(name), "x: fp32[" + std::to_string(count) + ", " + n + "]",
                    operations + "y = mul(x: normal, y: fp32[" + n + "]{0.5})",
                    [=, scale = std::vector<float>(width, 0.5f)](float* y, inputs x) {
                      for (size_t i = 0; i < count; ++i) {
                        const float* const row = x[0] + i * width;
                        float squares = 0;
                        for (size_t k = 0; k < width; ++k) squares += row[k] * row[k];
                        // A row of zeros gives a factor of 1e6 and so a result of 0. The graphs
                        // below use other small bounds, which matter only for rows that are almost
                        // zero.
                        const float factor = 1 / std::sqrt(squares / static_cast<float>(width) + 1e-12f);
                        for (size_t k = 0; k < width; ++k) y[i * width + k] = row[k] * factor * scale[k];
                      }
                    });
}
static use_case rms_norm(std::string name, size_t count, size_t width) {
  // Dividing by the length and multiplying by sqrt(width) equals dividing by the root of the mean
  // square. For a row of 4096 twos, the length is 128, `direction` 1 / 64 and `normal` 1, so y is
  // 0.5. The factor is written into the text as a constant, 64 for a width of 4096.
  return rms_norm(std::move(name), count, width,
                  "length = reduce_l2_norm(x: x, axes: [1], keep_dims: true)\n"
                  "bounded = maximum(x: length, y: 0.000001)\n"
                  "direction = real_div(x: x, y: bounded)\n"
                  "normal = mul(x: direction, y: " + std::to_string(std::sqrt(static_cast<float>(width))) + ")\n");
}
// The same normalization as x * rsqrt(mean(x * x) + epsilon) * scale.
static use_case decomposed_rms_norm(std::string name, size_t count, size_t width) {
  // Passes four arguments, so it calls the first overload and is compared with the same loop. For
  // a row of twos, `mean` is 4 and `inverse` about 0.5, which again gives `normal` = 1.
  return rms_norm(std::move(name), count, width,
                  "squares = mul(x: x, y: x)\n"
                  "mean = reduce_mean(x: squares, axes: [1], keep_dims: true)\n"
                  "inverse = rsqrt(x: mean, epsilon: 0.000001)\n"
                  "normal = mul(x: x, y: inverse)\n");
}

static use_case batch_norm(std::string name, size_t batch, size_t channels, size_t width) {
  const std::string c = std::to_string(channels), w = std::to_string(width);
  // The constants fold into one multiplication and one addition: (x - 0.5) / sqrt(4) * 3 + 0.25 =
  // 1.5 * x - 0.5. With an epsilon other than 0, the loop's 1.5 and -0.5 would no longer be exact.
  return graph_case(std::move(name), "x: fp32[" + std::to_string(batch) + ", " + c + ", " + w + ", " + w + "]",
                    "batch_norm(x: x, mean: fp32[" + c + "]{0.5}, variance: fp32[" + c + "]{4.0}, gamma: fp32[" + c +
                        "]{3.0}, beta: fp32[" + c + "]{0.25}, epsilon: 0.0)",
                    [=, scale = std::vector<float>(channels, 1.5f), shift = std::vector<float>(channels, -0.5f)](
                        float* y, inputs x) {
                      const size_t plane = width * width;
                      // i counts the planes of all images, and i % channels is the channel. With
                      // 512 channels, plane 513 is channel 1 of the second image.
                      for (size_t i = 0; i < batch * channels; ++i)
                        for (size_t k = i * plane; k < (i + 1) * plane; ++k)
                          y[k] = x[0][k] * scale[i % channels] + shift[i % channels];
                    });
}

// The last number of the training and gradient cases is the pixels of a whole plane, so 7 x 7 is
// written as 49. Instance normalization uses normalized_rows() with each plane of 49 pixels as a
// row, 64 * 64 of them.
static const use_case_list normalizations{
    batch_norm("batch norm, 64 x 512 x 7 x 7", 64, 512, 7),
    batch_norm("batch norm, 1 x 512 x 7 x 7", 1, 512, 7),
    batch_norm("batch norm, 16 x 64 x 56 x 56", 16, 64, 56),
    graph_case("layer norm of triples, 65536 x 3", "x: fp32[65536, 3]", "layer_norm(x: x, axes: [1])",
               normalized_rows<65536, 3>()),
    rms_norm("rms norm of one row of 4096", 1, 4096),
    rms_norm("rms norm of 64 rows of 4096", 64, 4096),
    rms_norm("rms norm of 1024 rows of 4096", 1024, 4096),
    rms_norm("rms norm of 512 rows of 1024", 512, 1024),
    decomposed_rms_norm("written-out rms norm of one row of 4096", 1, 4096),
    decomposed_rms_norm("written-out rms norm of 512 rows of 1024", 512, 1024),
    graph_case("local response norm, 8 x 96 x 27 x 27", "x: fp32[8, 96, 27, 27]", "local_response_norm(x: x, size: 5)",
               [](float* y, inputs x) {
                 // i runs over all elements, and 729 = 27 * 27 is the size of a plane.
                 for (size_t i = 0; i < 8 * 96 * 729; ++i) {
                   // The window reaches two channels to each side and is cut off at the ends:
                   // channels 0 to 2 for c = 0, and 93 to 95 for c = 95. Subtracting min(c, 2)
                   // rather than 2 keeps the unsigned index from wrapping around below zero.
                   const size_t c = i / 729 % 96, first = c - std::min<size_t>(c, 2), end = std::min<size_t>(96, c + 3);
                   float squares = 0;
                   // Steps through the same pixel in the neighbouring channels, 729 elements
                   // apart.
                   for (size_t k = first; k < end; ++k)
                     squares += x[0][i + k * 729 - c * 729] * x[0][i + k * 729 - c * 729];
                   // The sum is divided by 5 even where the window is cut off. The operation text
                   // gives only the size, so the other constants are written out here.
                   y[i] = x[0][i] * std::pow(1 + 1e-4f / 5 * squares, -0.75f);
                 }
               }),
    training_case("training batch norm, 32 x 512 x 7 x 7", {32, 512, 49}),
    training_case("training batch norm, 32 x 64 x 56 x 56", {32, 64, 56 * 56}),
    training_case("training instance norm, 32 x 512 x 7 x 7", {32, 512, 49, VELTInstanceNorm}),
    gradient_case("gradient of a batch norm, 32 x 512 x 7 x 7", {32, 512, 49}),
    gradient_case("gradient of a batch norm, 32 x 64 x 56 x 56", {32, 64, 56 * 56}),
    gradient_case("gradient of an instance norm, 32 x 512 x 7 x 7", {32, 512, 49, VELTInstanceNorm}),
    relative_to(gradient_case("gradient of an fp16 layer norm, 64 x 56 x 56", {1, 64, 56 * 56, VELTLayerNorm, true}),
                "fp32", gradient_case("", {1, 64, 56 * 56, VELTLayerNorm})),
    graph_case("batch norm of a table, 100000 x 3", "x: fp32[100000, 3]",
               "batch_norm(x: x, mean: fp32[3]{0.5}, variance: fp32[3]{4.0}, gamma: fp32[3]{3.0}, beta: fp32[3]{0.25}, "
               "epsilon: 0.0)",
               [](float* y, inputs x) {
                 // All three columns have the same parameters, so the loop needs no channel index.
                 // The factors follow as in batch_norm() above.
                 for (size_t i = 0; i < 300000; ++i) y[i] = x[0][i] * 1.5f - 0.5f;
               }),
    graph_case("layer norm over neighbours, 100000 x 16 x 3", "x: fp32[100000, 16, 3]", "layer_norm(x: x, axes: [1])",
               [](float* y, inputs x) {
                 // Normalizes over the 16 neighbours, separately for each of the 3 coordinates.
                 for (size_t i = 0; i < 100000; ++i)
                   for (size_t c = 0; c < 3; ++c) {
                     // The 16 elements of a coordinate lie 3 apart within the 48 floats of an
                     // item. For i = 1 and c = 2, they are x[50], x[53] and so on up to x[95].
                     const float* const column = x[0] + i * 48 + c;
                     float sum = 0, squares = 0;
                     for (size_t k = 0; k < 48; k += 3) sum += column[k];
                     // sum / 16 is the mean, so the sum has to be complete before this loop.
                     for (size_t k = 0; k < 48; k += 3) squares += (column[k] - sum / 16) * (column[k] - sum / 16);
                     const float inverse = 1 / std::sqrt(squares / 16 + 1e-5f);
                     for (size_t k = 0; k < 48; k += 3) y[i * 48 + c + k] = (column[k] - sum / 16) * inverse;
                   }
               }),
    graph_case("instance norm, 64 x 64 x 7 x 7", "x: fp32[64, 64, 7, 7]", "instance_norm(x: x)",
               normalized_rows<64 * 64, 49>()),
    graph_case("layer norm of a text, 512 x 768", "x: fp32[512, 768]", "layer_norm(x: x, axes: [1])",
               normalized_rows<512, 768>()),
    graph_case("layer norm of long rows, 512 x 8192", "x: fp32[512, 8192]", "layer_norm(x: x, axes: [1])",
               normalized_rows<512, 8192>()),
};

}  // namespace velt::bench
