// Rotations, crops, resampling and resizing of images.
#include "bench/uses/uses.h"

#include <algorithm>
#include <cmath>

namespace velt::bench {

// Interpolates a plane bilinearly at (x, y). Pixels outside of the plane are 0.
static float sample_bilinear(const float* plane, size_t height, size_t width, float x, float y) {
  // `floor` rather than a cast, which would round towards 0: x = -0.5 must give left = -1 and dx =
  // 0.5, so that half of the pixel at column 0 is blended with the 0 outside.
  const float left = std::floor(x), top = std::floor(y), dx = x - left, dy = y - top;
  const auto load_pixel = [&](float row, float column) {
    // Tests the floats before they are cast, because converting a negative float to size_t is
    // undefined.
    const bool is_inside =
        row >= 0 && column >= 0 && row < static_cast<float>(height) && column < static_cast<float>(width);
    return is_inside ? plane[static_cast<size_t>(row) * width + static_cast<size_t>(column)] : 0;
  };
  // The four weights add up to 1. Exactly on the last column dx is 0, so the neighbour outside has
  // no effect and the pixel is returned unchanged.
  return (1 - dy) * ((1 - dx) * load_pixel(top, left) + dx * load_pixel(top, left + 1)) +
         dy * ((1 - dx) * load_pixel(top + 1, left) + dx * load_pixel(top + 1, left + 1));
}

static void rotate_image(float* y, inputs x) {
  constexpr size_t height = 1080, width = 1920;
  for (size_t c = 0; c < 3; ++c)
    for (size_t i = 0; i < height; ++i)
      for (size_t k = 0; k < width; ++k) {
        // Column 960 becomes u = 0 and column 0 becomes -1. The matrix is applied in these
        // normalized coordinates, and its factors repeat those of the graph. The way back to
        // pixels subtracts 0.5, as -1 is the outer edge of the first pixel and not its centre: u =
        // v = 0 reads at (959.5, 539.5).
        const float u = static_cast<float>(k) * (2.0f / width) - 1, v = static_cast<float>(i) * (2.0f / height) - 1;
        y[(c * height + i) * width + k] = sample_bilinear(x[0] + c * height * width, height, width,
                                                          (0.9f * u + 0.1f * v + 1) * (0.5f * width) - 0.5f,
                                                          (0.9f * v - 0.1f * u + 1) * (0.5f * height) - 0.5f);
      }
}

static void sample_at_coordinates(float* y, inputs x) {  // x[0] has the coordinates, and x[1] the image
  // Each pixel has a pair of coordinates, horizontal first, which all three colours share. A
  // coordinate of -1 lands at -0.5 and 1 at 959.5 in a row, so samples at the border blend with
  // the 0 outside.
  constexpr size_t height = 540, width = 960, pixels = height * width;
  for (size_t c = 0; c < 3; ++c)
    for (size_t i = 0; i < pixels; ++i)
      y[c * pixels + i] = sample_bilinear(x[1] + c * pixels, height, width, (x[0][2 * i] + 1) * (0.5f * width) - 0.5f,
                                          (x[0][2 * i + 1] + 1) * (0.5f * height) - 0.5f);
}

// Crops faces from an image and resizes them. The coordinates of the last pixels are part of the boxes.
static use_case crop_faces() {
  // Static, so the nested lambdas can use these without capturing them. The text of the graph
  // repeats 16, 112, 1080 and 1920 as literals, which have to change along with them.
  static constexpr size_t count = 16, height = 1080, width = 1920, size = 112, face_height = 151, face_width = 131;
  // The steps keep the boxes within the image: face 15 ends at row 825 + 150 = 975 and column 1650
  // + 130 = 1780.
  const auto top = [](size_t face) { return 55 * face; };
  const auto left = [](size_t face) { return 110 * face; };
  std::string boxes;
  // A box is top, left, bottom and right. The -1 makes the end the last pixel itself, so face 1 is
  // 55.0, 110.0, 205.0, 240.0.
  for (size_t face = 0; face < count; ++face)
    for (const size_t coordinate : {top(face), left(face), top(face) + face_height - 1, left(face) + face_width - 1})
      boxes += (boxes.empty() ? "" : ", ") + std::to_string(coordinate) + ".0";
  return graph_case("16 faces of 112 x 112 out of 3 x 1080 x 1920", "x: fp32[1, 3, 1080, 1920]",
                    "crop_resize(x: x, boxes: fp32[16, 4]{" + boxes +
                        "}, box_indices: int32[16]{0}, target_height: 112, target_width: 112, sampling_mode: "
                        "\"ALIGN_CORNERS\")",
                    elementwise_loop<count * 3 * size, size>([=](inputs x, size_t i, size_t k) {
                      // i counts the output rows of all faces and channels: i = 800 is plane 7, so
                      // face 2, channel 1, and row 800 % 112 = 16.
                      const size_t face = i / size / 3, channel = i / size % 3;
                      const auto source_coordinate = [](size_t index, size_t begin, size_t length) {
                        // Index 0 hits the first pixel of the box and index 111 exactly the last
                        // one: for a left edge of 110 it is 110 + 111 * 130 / 111 = 240.
                        return static_cast<float>(begin) +
                               static_cast<float>(index * (length - 1)) / static_cast<float>(size - 1);
                      };
                      return sample_bilinear(x[0] + channel * height * width, height, width,
                                             source_coordinate(k, left(face), face_width),
                                             source_coordinate(i % size, top(face), face_height));
                    }));
}

// The gradient of an image that was resized to twice its width and height.
static use_case resize_gradient(std::string name, int32_t method) {
  return layer_case(std::move(name), [=]() -> layer_calls {
    constexpr size_t planes = 64, in = 56, out = 2 * in;
    const auto image_desc = [](size_t size, float* data) {
      return tensor(VELTDataLayout3DLastMajor, {size, size, planes}, data);
    };
    float *const dx = random_floats(planes * in * in), *const dy = random_floats(planes * out * out);
    const auto make = [=](size_t threads) -> task {
      resize_layer_parameters p{};
      // The list below passes 0 for the nearest pixels and 1 for interpolation. The shapes have no
      // data here, since the gradients come with the call.
      p.method = method, p.i_desc = image_desc(in, nullptr), p.o_desc = image_desc(out, nullptr);
      const auto filter = make_filter(VELTFilterCreateLayerResize, p, threads);
      return [=, dx_desc = image_desc(in, dx), dy_desc = image_desc(out, dy)] {
        VELTFilterApplyBackwardBatch(filter.get(), 1, nullptr, 0, &dx_desc, 0, nullptr, 0, &dy_desc, 0, nullptr,
                                     nullptr);
      };
    };
    const auto run_baseline = [=] {                   // for nearest neighbors
      // Four output pixels add to each element of dx, so it has to be cleared before each run.
      std::fill_n(dx, planes * in * in, 0.0f);
      // i counts the output rows of all planes. For i = 231 the plane is 2, the row 7 and the
      // source row 3, and k / 2 halves the column in the same way.
      for (size_t i = 0; i < planes * out; ++i)
        for (size_t k = 0; k < out; ++k) dx[(i / out * in + i % out / 2) * in + k / 2] += dy[i * out + k];
    };
    return {make, run_baseline, (in * in + out * out) * planes * sizeof(float)};
  });
}

// A case without a loop as its last argument, such as the 64 crops, has no baseline from this
// table. In the case with each pixel four times, i / 2 needs no split into plane and row: a plane
// has 112 rows, an even number, so i / 2 is already plane * 56 + row / 2.
static const use_case_list samples{
    graph_case("an image turned, 3 x 1080 x 1920", "x: fp32[1, 3, 1080, 1920]",
               "affine(x: x, transform_matrix: fp32[1, 6]{0.9, 0.1, 0.0, -0.1, 0.9, 0.0}, coordinates_mode: "
               "\"normalized_minus_one_to_one\")",
               rotate_image),
    graph_case("an image sampled anywhere, 3 x 540 x 960", "c: fp32[1, 540, 960, 2], x: fp32[1, 3, 540, 960]",
               "resample(x: x, coordinates: c, coordinates_mode: \"normalized_minus_one_to_one\")",
               sample_at_coordinates),
    graph_case(
        "64 crops of 7 x 7, 256 channels", "b: fp32[64, 4], x: fp32[64, 256, 50, 50]",
        "crop_resize(x: x, boxes: b, target_height: 7, target_width: 7, spatial_scale: 20.0, box_coordinate_mode: "
        "\"CENTER_SIZE_HEIGHT_FIRST\", sampling_mode: \"ALIGN_CORNERS\")"),
    crop_faces(),
    graph_case("an image twice as large, 64 x 56 x 56", "x: fp32[1, 64, 56, 56]",
               "upsample_bilinear(x: x, scale_factor_height: 2.0, scale_factor_width: 2.0, align_corners: false)",
               elementwise_loop<64 * 112, 112>([](inputs x, size_t i, size_t k) {
                 const auto source_coordinate = [](size_t index) {
                   // Short for (index + 0.5) / 2 - 0.5, which aligns the centres of the pixels.
                   // Index 0 gives -0.25 and 111 gives 55.25. The clamp repeats the pixels at the
                   // edge, where `sample_bilinear` would otherwise blend in 0.
                   return std::clamp(static_cast<float>(index) * 0.5f - 0.25f, 0.0f, 55.0f);
                 };
                 return sample_bilinear(x[0] + i / 112 * 56 * 56, 56, 56, source_coordinate(k),
                                        source_coordinate(i % 112));
               })),
    graph_case("each pixel four times, 64 x 56 x 56", "x: fp32[1, 64, 56, 56]",
               "upsample_nearest_neighbor(x: x, scale_factor_height: 2.0, scale_factor_width: 2.0)",
               elementwise_loop<64 * 112, 112>([](inputs x, size_t i, size_t k) { return x[0][i / 2 * 56 + k / 2]; })),
    resize_gradient("gradient of the nearest pixels, 64 x 56 x 56", 0),
    resize_gradient("gradient of pixels in between, 64 x 56 x 56", 1),
};

}  // namespace velt::bench
