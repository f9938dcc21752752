// The functions of the C interface that crop and warp images without a layer object.
#include "foundation/element.h"
#include "foundation/layout.h"
#include "kernels/sampling/pixels.h"
#include "ops/sampling/classic/resize_filter.h"
#include "ops/sampling/crop.h"

#include <algorithm>
#include <vector>

namespace velt {
namespace {

// Whether a layout lists the innermost dimension first. Only the layout of the input is checked, and applies to all
// tensors of the call.
bool is_innermost_first(VELTDataLayout layout) {
  return layout == 0x18001 || ((layout & 0xffff) == 0x8000 && layout_rank(layout) >= 1 && layout_rank(layout) <= 8);
}

struct crop_views { view in, regions, out; };

// Converts the tensors of a crop to views. Returns false and logs an error if types, sizes or modes are invalid.
bool check_and_convert_crop(const crop_resize_parameters& crop, const VELTNDArrayDescriptor& in,
                            const VELTNDArrayDescriptor& regions, const VELTNDArrayDescriptor& out, crop_views& views) {
  if (in.data_type != regions.data_type || in.data_type != out.data_type)
    return log_error("VELT Crop Resize: data types do not match\n");
  const bool are_views_valid = ndarray_to_canonical(in, views.in) == 0 &&
                               ndarray_to_canonical(regions, views.regions) == 0 &&
                               ndarray_to_canonical(out, views.out) == 0;
  if (!are_views_valid || views.out.rank != 5 || views.in.rank != 4 || views.regions.rank != 2)
    return log_error("VELT Crop Resize: dimension of input, roi, or output is not correct\n");
  if (is_innermost_first(in.layout))
    for (view* tensor : {&views.in, &views.regions, &views.out}) *tensor = with_reversed_dimensions(*tensor);
  if (views.regions.size[1] != 4 && views.regions.size[1] != 5)
    return log_error("VELT Crop Resize: size of roi is not [N, 4] or [N, 5]");
  if (views.out.size[2] != views.in.size[1] || views.out.size[0] != views.regions.size[0] ||
      views.out.size[1] != (views.regions.size[1] == 5 ? 1 : views.in.size[0]))
    return log_error("VELT Crop Resize: size of output is not [N, B, C, OH, OW] or [N, 1, C, OH, OW]");
  if (crop.method != 1) return log_error("VELT Crop Resize: only linear method is supported now");
  if (!is_floating(in.data_type)) return log_error("VELT Crop Resize: Unsupported data type\n");
  if (crop.box_coordinate_mode > 3) return log_error("VELT Crop Resize: box coordinate mode not supported");
  if (!views.in.data || !views.regions.data || !views.out.data)
    return log_error("VELT Crop Resize: a tensor has no data");
  return true;
}

std::vector<crop_box> read_boxes(const crop_resize_parameters& crop, const crop_views& views) {
  return read_crop_boxes(crop, views.regions, static_cast<int64_t>(views.in.size[2]),
                         static_cast<int64_t>(views.in.size[3]));
}

}  // namespace

int crop_resize_forward(const crop_resize_parameters& crop, const VELTNDArrayDescriptor& in,
                        const VELTNDArrayDescriptor& regions, const VELTNDArrayDescriptor& out) {
  crop_views views;
  if (!check_and_convert_crop(crop, in, regions, out, views)) return -1;
  return crop_images(crop, read_boxes(crop, views), views.regions.size[1] == 5, views.in, views.out, true);
}

int crop_resize_backward(const crop_resize_parameters& crop, const VELTNDArrayDescriptor& in_delta,
                         const VELTNDArrayDescriptor& regions, const VELTNDArrayDescriptor& out_delta) {
  crop_views views;
  if (!check_and_convert_crop(crop, in_delta, regions, out_delta, views)) return -1;
  if (!is_accumulated_gradient(&in_delta)) canonical_zero_fill(views.in, views.in.data);
  return crop_images_backward(crop, read_boxes(crop, views), views.regions.size[1] == 5, views.in, views.out);
}

int affine_grid_sample(const affine_grid_sample_parameters& sampling, const VELTNDArrayDescriptor& in,
                       const VELTNDArrayDescriptor& transform, const VELTNDArrayDescriptor& out) {
  const auto is_fp32 = [](const VELTNDArrayDescriptor& descriptor) {
    return descriptor.data_type == VELTDataTypeFloat32 && descriptor.data;
  };
  const auto has_supported_size = [](const VELTNDArrayDescriptor& descriptor) {
    return descriptor.size[2] - 1 < 1u << 30 && descriptor.size[3] - 1 < 1u << 30;
  };
  if (sampling.grid_mode != 1 || sampling.sample_mode != 1)
    return report_failure_with_errno("VELT Affine Resize: layer parameter is not supported\n");
  if (!is_fp32(in) || in.size[0] != 1 || in.size[1] != 1 || !has_supported_size(in))
    return report_failure_with_errno("VELT Affine Resize: input data type or size is not supported\n");
  if (!is_fp32(transform) || transform.size[1] != 6)
    return report_failure_with_errno("VELT Affine Resize: affine data type or size is not supported\n");
  if (!is_fp32(out) || out.size[0] != transform.size[0] || out.size[1] != 1)
    return report_failure_with_errno("VELT Affine Resize: output data type or size is not supported\n");

  view image{};
  image.rank = 3, image.data = in.data, image.data_type = in.data_type;
  image.size[0] = 1, image.size[1] = in.size[2], image.size[2] = in.size[3];
  image.stride[1] = static_cast<ptrdiff_t>(in.size[3]), image.stride[2] = 1;
  view out_image = image;
  out_image.data = out.data, out_image.size[1] = out.size[2], out_image.size[2] = out.size[3];
  out_image.stride[1] = static_cast<ptrdiff_t>(out.size[3]);
  const sampled_image in_image(image, 0, 0);
  const size_t out_height = out.size[2], out_width = out.size[3];
  const auto make_normalized_coordinates = [](size_t count) {
    std::vector<float> positions(count, 0);
    const float step = 2 / (static_cast<float>(count) - 1);
    for (size_t i = 0; count > 1 && i < count; ++i)
      positions[i] = i + 1 == count ? 1 : static_cast<float>(i) * step + -1;
    return positions;
  };
  const std::vector<float> xs = make_normalized_coordinates(out_width), ys = make_normalized_coordinates(out_height);
  const float max_x = static_cast<float>(in_image.width - 1), max_y = static_cast<float>(in_image.height - 1);
  // Clamps a position to the image. Returns 0 for a NaN.
  const auto clamp_to_image = [](float x, float max_position) { return x > 0 ? std::min(x, max_position) : 0; };
  pixel_positions pixels;
  std::vector<float> x_positions(out_width), y_positions(out_width);
  for (size_t transform_index = 0; transform_index < transform.size[0]; ++transform_index) {
    const float* const matrix = static_cast<const float*>(transform.data) + 6 * transform_index;
    const sampled_image out_plane(out_image, 0, static_cast<ptrdiff_t>(transform_index * out_height * out_width));
    for (size_t row = 0; row < out_height; ++row) {
      for (size_t k = 0; k < out_width; ++k) {
        const float x = ((matrix[0] * xs[k] + matrix[1] * ys[row]) + matrix[2] + 1) * (max_x * 0.5f),
                    y = ((matrix[3] * xs[k] + matrix[4] * ys[row]) + matrix[5] + 1) * (max_y * 0.5f);
        x_positions[k] = clamp_to_image(x, max_x), y_positions[k] = clamp_to_image(y, max_y);
      }
      pixels.locate(in_image.make_sampled_plane(pixel_padding::border), x_positions, y_positions);
      sample_pixels(out_plane, static_cast<ptrdiff_t>(row) * out_plane.row_stride, out_width, in_image, pixels.data(),
                    {pixel_blend::lerps, false, 0});
    }
  }
  return 0;
}

}  // namespace velt
