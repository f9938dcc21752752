// Crops and affine grids on descriptors, without a filter.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "kernels/sampling/pixels.h"
#include "ops/sampling/classic/resize_filter.h"
#include "ops/sampling/crop.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

// Layouts that list the fastest dimension first. That of the image decides for all tensors of a call.
bool is_last_major(VELTDataLayout layout) {
  return layout == 0x18001 || ((layout & 0xffff) == 0x8000 && layout_rank(layout) >= 1 && layout_rank(layout) <= 8);
}

struct crop_views { view in, regions, out; };

// False after a message.
bool read_crop(const crop_resize_parameters& crop, const VELTNDArrayDescriptor& in,
               const VELTNDArrayDescriptor& regions, const VELTNDArrayDescriptor& out, crop_views& v) {
  if (in.data_type != regions.data_type || in.data_type != out.data_type)
    return log_error("VELT Crop Resize: data types do not match\n");
  const bool readable = ndarray_to_canonical(in, v.in) == 0 && ndarray_to_canonical(regions, v.regions) == 0 &&
                        ndarray_to_canonical(out, v.out) == 0;
  if (!readable || v.out.rank != 5 || v.in.rank != 4 || v.regions.rank != 2)
    return log_error("VELT Crop Resize: dimension of input, roi, or output is not correct\n");
  if (is_last_major(in.layout))
    for (view* tensor : {&v.in, &v.regions, &v.out}) *tensor = reversed(*tensor);
  if (v.regions.size[1] != 4 && v.regions.size[1] != 5)
    return log_error("VELT Crop Resize: size of roi is not [N, 4] or [N, 5]");
  if (v.out.size[2] != v.in.size[1] || v.out.size[0] != v.regions.size[0] ||
      v.out.size[1] != (v.regions.size[1] == 5 ? 1 : v.in.size[0]))
    return log_error("VELT Crop Resize: size of output is not [N, B, C, OH, OW] or [N, 1, C, OH, OW]");
  if (crop.method != 1) return log_error("VELT Crop Resize: only linear method is supported now");
  if (!is_floating(in.data_type)) return log_error("VELT Crop Resize: Unsupported data type\n");
  if (crop.box_coordinate_mode > 3) return log_error("VELT Crop Resize: box coordinate mode not supported");
  if (!v.in.data || !v.regions.data || !v.out.data) return log_error("VELT Crop Resize: a tensor has no data");
  return true;
}

std::vector<crop_box> boxes_of(const crop_resize_parameters& crop, const crop_views& v) {
  return read_crop_boxes(crop, v.regions, static_cast<int64_t>(v.in.size[2]), static_cast<int64_t>(v.in.size[3]));
}

}  // namespace

int crop_resize_forward(const crop_resize_parameters& crop, const VELTNDArrayDescriptor& in,
                        const VELTNDArrayDescriptor& regions, const VELTNDArrayDescriptor& out) {
  crop_views v;
  if (!read_crop(crop, in, regions, out, v)) return -1;
  return crop_images(crop, boxes_of(crop, v), v.regions.size[1] == 5, v.in, v.out, true);
}

int crop_resize_backward(const crop_resize_parameters& crop, const VELTNDArrayDescriptor& in_delta,
                         const VELTNDArrayDescriptor& regions, const VELTNDArrayDescriptor& out_delta) {
  crop_views v;
  if (!read_crop(crop, in_delta, regions, out_delta, v)) return -1;
  if (!accumulates(&in_delta)) canonical_zero_fill(v.in, v.in.data);
  return crop_images_backward(crop, boxes_of(crop, v), v.regions.size[1] == 5, v.in, v.out);
}

int affine_grid_sample(const affine_grid_sample_parameters& sampling, const VELTNDArrayDescriptor& in,
                       const VELTNDArrayDescriptor& transform, const VELTNDArrayDescriptor& out) {
  const auto is_fp32 = [](const VELTNDArrayDescriptor& d) { return d.data_type == VELTDataTypeFloat32 && d.data; };
  const auto has_pixels = [](const VELTNDArrayDescriptor& d) {
    return d.size[2] - 1 < 1u << 30 && d.size[3] - 1 < 1u << 30;
  };
  if (sampling.grid_mode != 1 || sampling.sample_mode != 1)
    return refuse_with_errno("VELT Affine Resize: layer parameter is not supported\n");
  if (!is_fp32(in) || in.size[0] != 1 || in.size[1] != 1 || !has_pixels(in))
    return refuse_with_errno("VELT Affine Resize: input data type or size is not supported\n");
  if (!is_fp32(transform) || transform.size[1] != 6)
    return refuse_with_errno("VELT Affine Resize: affine data type or size is not supported\n");
  if (!is_fp32(out) || out.size[0] != transform.size[0] || out.size[1] != 1)
    return refuse_with_errno("VELT Affine Resize: output data type or size is not supported\n");

  view image{};
  image.rank = 3, image.data = in.data, image.data_type = in.data_type;
  image.size[0] = 1, image.size[1] = in.size[2], image.size[2] = in.size[3];
  image.stride[1] = static_cast<ptrdiff_t>(in.size[3]), image.stride[2] = 1;
  view warped = image;
  warped.data = out.data, warped.size[1] = out.size[2], warped.size[2] = out.size[3];
  warped.stride[1] = static_cast<ptrdiff_t>(out.size[3]);
  const pixel_planes from(image, 0, 0);
  const size_t rows = out.size[2], columns = out.size[3];
  const auto grid = [](size_t n) {
    std::vector<float> places(n, 0);
    const float step = 2 / (static_cast<float>(n) - 1);
    for (size_t i = 0; n > 1 && i < n; ++i) places[i] = i + 1 == n ? 1 : static_cast<float>(i) * step + -1;
    return places;
  };
  const std::vector<float> xs = grid(columns), ys = grid(rows);
  const float width = static_cast<float>(from.width - 1), height = static_cast<float>(from.height - 1);
  // A NaN is the first element.
  const auto inside = [](float x, float last) { return x > 0 ? std::min(x, last) : 0; };
  found_pixels pixels;
  std::vector<float> places_x(columns), places_y(columns);
  for (size_t n = 0; n < transform.size[0]; ++n) {
    const float* const t = static_cast<const float*>(transform.data) + 6 * n;
    const pixel_planes to(warped, 0, static_cast<ptrdiff_t>(n * rows * columns));
    for (size_t row = 0; row < rows; ++row) {
      for (size_t k = 0; k < columns; ++k) {
        const float x = ((t[0] * xs[k] + t[1] * ys[row]) + t[2] + 1) * (width * 0.5f),
                    y = ((t[3] * xs[k] + t[4] * ys[row]) + t[5] + 1) * (height * 0.5f);
        places_x[k] = inside(x, width), places_y[k] = inside(y, height);
      }
      pixels.find(from.plane(pixel_padding::border), places_x, places_y);
      sample_pixels(to, static_cast<ptrdiff_t>(row) * to.row, columns, from, pixels.data(),
                    {pixel_blend::steps, false, 0});
    }
  }
  return 0;
}

}  // namespace velt
